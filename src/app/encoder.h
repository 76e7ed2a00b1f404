// Encoders: each writes one page, in a thread of its own, from bands that arrive in any order. Where the format allows
// it, a band is compressed by the thread that rendered it.
#pragma once

#include "app/renderoptions.h"
#include "app/renderqueue.h"

#include <map>
#include <optional>

namespace DIZ {
class IImageFrameWriter;
}

struct CPageImage {
    uint32_t width = 0, height = 0;
    double xres = 0, yres = 0; // pixels per inch
    bool alpha = false;
    DIZ::shared_ptr<DIZ::IDOMColorSpace> colorSpace;
    std::string fileName; // empty: nothing is written
    bool bigtiff = false;
    uint32_t bandHeight = 0; // of all bands but the last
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

    // Callable from any thread. Waits while too many bands wait to be written, unless this one is the next.
    void pushBuffer(uint32_t firstRow, const DIZ::CPlanarRows& rows);
    void fail(const CPageFailure& failure);
    bool hasFailed();

    // Waits for the page. The answer is empty when it was written.
    std::optional<CPageFailure> finish();

protected:
    CEncoder(const DIZ::shared_ptr<DrunVexa::IDrunVexa>& root, const CPageImage& image);

    // Called by render threads, several at a time.
    virtual DIZ::CPackedRows pack(const DIZ::CPlanarRows& rows) const = 0;
    // Called in this order by the encoder's thread. After a failure discard comes in place of end.
    virtual void begin() {}
    virtual void writeBand(DIZ::CPackedRows& /*band*/) {}
    virtual void end() {}
    virtual void discard() {}
    // What the user is told when one of these throws.
    virtual const char* getFailureLine() const = 0;
    virtual const char* getTimerName() const { return "Encoding..."; }

    const DIZ::shared_ptr<DrunVexa::IDrunVexa> m_root;
    const CPageImage m_image;

private:
    void run();
    std::optional<DIZ::CPackedRows> waitForNextBand();

    std::thread m_thread; // started by the first band; joined by finish

    std::mutex m_mutex; // guards what follows
    std::condition_variable m_changed;
    std::map<uint32_t, DIZ::CPackedRows> m_bands; // waiting, by their first row
    size_t m_waitingBytes = 0;
    uint32_t m_nextRow = 0; // of the band that the encoder's thread will take next
    bool m_started = false;
    bool m_done = false;
    std::optional<CPageFailure> m_failure;
};
