// Encoders: each writes one page, in a thread of its own, from bands that arrive in any order.
#pragma once

#include "app/renderoptions.h"
#include "app/renderqueue.h"

#include <map>
#include <optional>

namespace DIZ {
class IImageFrameWriter;
}

struct CPageImage {
    uint32_t page = 0; // number in the document, from 1
    uint32_t width = 0, height = 0;
    double xres = 0, yres = 0; // pixels per inch
    bool alpha = false;
    DIZ::shared_ptr<DIZ::IDOMColorSpace> colorSpace;
    std::string fileName; // empty: nothing is written
    bool bigtiff = false;
};

struct CPageFailure {
    std::string origin; // the line that tells which thread failed; empty for the main thread
    std::string reason;
};

class CEncoder {
public:
    static std::shared_ptr<CEncoder> create(const DIZ::shared_ptr<DrunVexa::IDrunVexa>& root, OutputType type,
                                            const CPageImage& image);
    virtual ~CEncoder();

    // Callable from any thread.
    void pushBuffer(std::unique_ptr<CRenderedBuffer> buffer);
    void fail(const CPageFailure& failure);
    bool hasFailed();

    // Waits for the page. The answer is empty when it was written.
    std::optional<CPageFailure> finish();

protected:
    CEncoder(const DIZ::shared_ptr<DrunVexa::IDrunVexa>& root, const CPageImage& image);

    // Called in this order by the encoder's thread. After a failure discard comes in place of end.
    virtual void begin() {}
    virtual void writeRow(const uint8_t* /*pixels*/) {}
    virtual void end() {}
    virtual void discard() {}
    // What the user is told when one of these throws.
    virtual const char* getFailureLine() const = 0;
    // Whether writeRow wants the pixels.
    virtual bool wantsRows() const { return true; }

    const DIZ::shared_ptr<DrunVexa::IDrunVexa> m_root;
    const CPageImage m_image;

private:
    void run();
    std::unique_ptr<CRenderedBuffer> waitForBuffer(uint32_t firstRow);
    void writeBand(const CRenderedBuffer& buffer, std::vector<uint8_t>& row);

    std::thread m_thread; // started by the first band; joined by finish

    std::mutex m_mutex; // guards what follows
    std::condition_variable m_changed;
    std::map<uint32_t, std::unique_ptr<CRenderedBuffer>> m_bands; // waiting, by their first row
    bool m_started = false;
    bool m_done = false;
    std::optional<CPageFailure> m_failure;
};
