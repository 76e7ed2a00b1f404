/*
 * Turns pages of the page model into one PostScript program that goes to the caller's stream.
 * Starting a job starts the engine, binds the stream to a file name and selects the translator as
 * the page device; each page is then handed to the engine and processed, and endJob lets the
 * translator finish the program. The page context, with the image numbers and counts in its output
 * state, is shared with the engine and has to outlive it.
 */
#include "drun/postscriptjob.h"

#include "dom/paint/domcolorspace.h"
#include "drun/domadapter/outputstate.h"
#include "drun/domadapter/pagecontext.h"
#include "drun/domadapter/sdkobject.h"

#include "controller/edlerror.h"
#include "dom/nodes/dompage.h"

#include <sstream>

namespace DIZ {

namespace {

std::string makeDeviceSetUp(const CPostScriptOutputSettings& settings) {
    std::ostringstream text;
    // The engine parses these options, so a global locale with a decimal comma or digit grouping
    // mustn't shape them: a resolution of 600 has to read 600.000000.
    text.imbue(std::locale::classic());
    // Whoever makes a PDF of the pages finds the characters of composite fonts only through their ToUnicode data.
    // Without its transfer functions a page that a job draws as a negative would come out as the positive.
    text << std::fixed << "<< /OutputDevice (xlat;level3;type42;embedallfonts;tounicode;usebmask;preservetransfers;"
         << settings.monoCompression << "_m;" << settings.colorCompression << "_c;" << settings.grayCompression << "_g;"
         << settings.renderedCompression << "_s;jpegquality=" << int{settings.jpegQuality}
         << ";subsample_m;bicubic_c;bicubic_g;dpi=" << settings.resolution << ";res=" << settings.resolution << ';'
         << (settings.streamable ? "streamable;" : "") << (settings.reusableImages ? "reusableimages;" : "")
         << "filename=%diz%out.ps) >> setpagedevice\n";
    return text.str();
}

// The untyped pointer is the string that inject hands to createFromCallback, so that string has to
// outlive the stream.
int32_t appendToString(void* text, const void* bytes, uint32_t count) {
    static_cast<std::string*>(text)->append(static_cast<const char*>(bytes), count);
    return 0;
}

} // namespace

CPostScriptOutputJob::CPostScriptOutputJob(const shared_ptr<ISession>& session,
                                           const CPostScriptOutputSettings& settings)
    : m_settings(settings), m_pageContext(std::make_unique<CPageContext>()), m_engine(session) {}

// The body runs while the engine still exists. Members then go in reverse order, the engine before
// the page context that it points to. After endJob the output state is released here a second
// time.
CPostScriptOutputJob::~CPostScriptOutputJob() {
    rip::xlat_abandon(m_engine.getContext());
    releaseOutputState(m_engine.getContext());
}

std::unique_ptr<CPostScriptOutputJob>
CPostScriptOutputJob::beginPostScriptOutputJob(const shared_ptr<ISession>& session,
                                               const CPostScriptOutputSettings& settings,
                                               const shared_ptr<IOutputStream>& output) {
    std::unique_ptr<CPostScriptOutputJob> job(new CPostScriptOutputJob(session, settings));
    CPageContext& context = *job->m_pageContext;
    context.factory = session->getFactory();
    context.job_flags = rip::dom_postscript_output;
    context.allow_restricted_fonts = true;
    context.output = std::make_unique<COutputState>();

    CDrunInstance& engine = job->m_engine;
    engine.setProgressMonitor(settings.monitor);
    engine.startDrun({.startFile = "%lib%xlatinit.ps", .pageContext = &context});
    // makeDeviceSetUp names this file as %diz%out.ps, so the stream is bound before the device is
    // selected.
    engine.getFiles().setStreamForFile(output, "out.ps");
    engine.runPostScript(makeDeviceSetUp(settings));
    // A missing character leaves a box on the page, as it does when the page is drawn.
    engine.setTrueTypeNotDef(true);
    // The callback holds a plain pointer to the job, which stays valid when the unique_ptr is
    // moved.
    if (settings.injection &&
        !rip::xlat_set_injection(engine.getContext(), std::bind_front(&CPostScriptOutputJob::inject, job.get())))
        throwError(errUndefined);
    return job;
}

// No exception may pass through the engine.
bool CPostScriptOutputJob::inject(rip::xlat_point point, int32_t page, std::string& text) {
    try {
        const shared_ptr<IOutputStream> stream =
            IOutputStream::createFromCallback(m_pageContext->factory, appendToString, &text);
        stream->open();
        m_settings.injection(point, uint32_t(page), stream);
        stream->close();
        return true;
    } catch (...) {
        // Kept for run, which throws it again once control is back from the engine.
        m_injectionFailure = std::current_exception();
        return false;
    }
}

// The caller's own error tells more than the engine's account of it.
void CPostScriptOutputJob::run(std::string_view text) {
    const platform::work_scope scope(m_engine.getContext()->work);
    try {
        m_engine.runPostScript(text);
    } catch (const IEDLError&) {
        if (m_injectionFailure)
            std::rethrow_exception(m_injectionFailure);
        throw;
    }
}

void CPostScriptOutputJob::markReusableImage(const IDOMImageBrush& brush) {
    // A key of 0 isn't counted; it stands for reuse being off as well as for a hash of 0.
    if (const uint64_t key = m_settings.reusableImages ? domHashImageBrush(brush) : 0)
        ++m_pageContext->output->imageOccurrences[key];
}

void CPostScriptOutputJob::writePostScriptPage(const shared_ptr<IDOMFixedPage>& page) {
    if (!page)
        throwError(errUndefined);
    if (failed(pushSDKObject(m_engine.getContext(), page.get())))
        throwError(errOutOfMemory);
    m_engine.beginWork();
    run("domprocesspage\n");
    trimImageCache();
}

void CPostScriptOutputJob::trimImageCache() {
    // The limit is widened before the shift: 4096 MB are 4294967296 bytes, too many for 32 bits.
    if (!rip::xlat_trim_images(m_engine.getContext(), int64_t{m_settings.imageCacheSizeMB} << 20))
        return;
    m_pageContext->output->imageNumbers.clear();
    m_pageContext->output->imageOccurrences.clear();
}

void CPostScriptOutputJob::endJob() {
    // The output state has to last until the translator has ended the program, so it is released
    // after this run.
    m_engine.beginWork();
    run("xlatendjob\n");
    releaseOutputState(m_engine.getContext());
    m_engine.endJob();
}

} // namespace DIZ
