// This job writes pages of the page model as one PostScript program, through the engine's translator.
#pragma once

#include "drun/druninstance.h"

#include "controller/messages/progressmonitor.h"
#include "dom/domtypes.h"
#include "rip/translator/translator.h"

#include <memory>

namespace DIZ {

struct CPostScriptOutputSettings {
    shared_ptr<DrunVexa::IProgressMonitor> monitor;
    float resolution = 600;
    // Each of these is "flate", "dct", "lzw" or "ccitt".
    std::string_view colorCompression, grayCompression, monoCompression, renderedCompression;
    uint32_t imageCacheSizeMB = 0;
    uint8_t jpegQuality = 3;
    bool streamable = false, reusableImages = false;
    // The caller can write PostScript of its own at each injection point. If this throws, the job's operation ends with
    // that error.
    std::function<void(rip::xlat_point point, uint32_t page, const shared_ptr<IOutputStream>& stream)> injection;
};

// One thread at a time uses the job. A job that is dropped before endJob leaves its program without an end.
class CPostScriptOutputJob {
public:
    // The stream is opened unless it is open, and left open.
    static std::unique_ptr<CPostScriptOutputJob> beginPostScriptOutputJob(const shared_ptr<ISession>& session,
                                                                          const CPostScriptOutputSettings& settings,
                                                                          const shared_ptr<IOutputStream>& output);
    ~CPostScriptOutputJob();

    // Counts one use of the image on a page that is still to be written.
    void markReusableImage(const IDOMImageBrush& brush);
    void writePostScriptPage(const shared_ptr<IDOMFixedPage>& page);
    void endJob();

private:
    CPostScriptOutputJob(const shared_ptr<ISession>& session, const CPostScriptOutputSettings& settings);

    void run(std::string_view text);
    bool inject(rip::xlat_point point, int32_t page, std::string& text);
    void trimImageCache();

    const CPostScriptOutputSettings m_settings;
    std::unique_ptr<CPageContext> m_pageContext;
    std::exception_ptr m_injectionFailure;
    CDrunInstance m_engine;
};

} // namespace DIZ
