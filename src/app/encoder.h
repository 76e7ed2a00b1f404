// An encoder writes one page, in a thread of its own, from bands that arrive in any order. Where the format allows it,
// a band is compressed by the thread that rendered it.
#pragma once

#include "app/renderoptions.h"
#include "app/renderqueue.h"

#include <map>
#include <optional>

namespace DIZ {
class IImageFrameWriter;
}

// This describes the image that one page becomes.
struct CPageImage {
    uint32_t width = 0, height = 0;
    double xres = 0, yres = 0; // They are in pixels per inch.
    bool alpha = false;
    DIZ::shared_ptr<DIZ::IDOMColorSpace> colorSpace;
    std::string fileName; // It is empty unless each page gets a file.
    bool bigtiff = false;
    uint32_t bandHeight = 0; // All bands but the last have this many rows.
};

struct CPageFailure {
    std::string origin; // This line tells which thread failed; it is empty for the main thread.
    std::string reason;
};

class CEncoder {
public:
    static std::shared_ptr<CEncoder> create(const DIZ::shared_ptr<DrunVexa::IDrunVexa>& root, OutputType type,
                                            const CPageImage& image);
    virtual ~CEncoder() = default;

    // Hands a rendered band over, from any thread. The call waits while too many bands are waiting to be written,
    // unless this band is the next one in row order.
    void pushBuffer(uint32_t firstRow, const DIZ::CPlanarRows& rows);
    // Gives the page up. Only the first failure is kept.
    void fail(const CPageFailure& failure);
    bool hasFailed();

    // Waits until the page is written or has failed. The result is empty when it was written.
    std::optional<CPageFailure> finish();

protected:
    CEncoder(const DIZ::shared_ptr<DrunVexa::IDrunVexa>& root, const CPageImage& image);

    // Puts a band into the file's form. Several render threads call this at the same time.
    virtual DIZ::CPackedRows pack(const DIZ::CPlanarRows& rows) const = 0;
    // The encoder's thread calls these in this order. After a failure it calls discard in place of end.
    virtual void begin() {}
    virtual void writeBand(DIZ::CPackedRows& /*band*/) {}
    virtual void end() {}
    virtual void discard() {}
    // This line is printed when one of the functions above throws.
    virtual const char* getFailureLine() const = 0;
    virtual const char* getTimerName() const { return "Encoding..."; }

    const DIZ::shared_ptr<DrunVexa::IDrunVexa> m_root;
    const CPageImage m_image;

private:
    void run();
    std::optional<DIZ::CPackedRows> waitForNextBand();

    std::thread m_thread; // The first band starts it, and finish joins it.

    std::mutex m_mutex; // It guards the members below.
    std::condition_variable m_changed;
    std::map<uint32_t, DIZ::CPackedRows> m_bands; // The waiting bands are keyed by their first row.
    size_t m_waitingBytes = 0;
    uint32_t m_nextRow = 0; // The encoder's thread takes the band that starts at this row next.
    bool m_started = false;
    bool m_done = false;
    std::optional<CPageFailure> m_failure;
};
