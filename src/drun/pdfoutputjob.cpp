#include "drun/pdfoutputjob.h"

#include "drun/domadapter/outputstate.h"
#include "drun/domadapter/pagecontext.h"
#include "drun/domadapter/sdkobject.h"
#include "drun/pdfoutputtext.h"

#include "controller/edlerror.h"
#include "dom/dompage.h"
#include "rip/kernel/engine.h"

namespace DIZ {

using namespace DrunVexa;

CPDFOutputJob::CPDFOutputJob(const shared_ptr<ISession>& session)
    : m_pageContext(std::make_unique<CPageContext>()), m_engine(session) {}

CPDFOutputJob::~CPDFOutputJob() {
    if (rip::rip_bind_thread(m_engine.getContext()))
        releaseOutputState(m_engine.getContext());
}

std::unique_ptr<CPDFOutputJob> CPDFOutputJob::beginPDFOutputJob(const shared_ptr<ISession>& session,
                                                                const CPDFOutputSettings& settings,
                                                                const CEDLString& docInfoPdfmark,
                                                                const shared_ptr<IOutputStream>& output,
                                                                const shared_ptr<IProgressMonitor>& monitor) {
    const CEDLString setUp = makePDFOutputSetUp(settings) + docInfoPdfmark;
    std::unique_ptr<CPDFOutputJob> job(new CPDFOutputJob(session));
    CPageContext& context = *job->m_pageContext;
    context.factory = session->getFactory();
    context.job_flags = getPDFJobFlags(settings);
    context.allow_restricted_fonts = settings.allowRestrictedFonts;
    context.retain_clipped_content = settings.retainClippedContent;
    context.output = std::make_unique<COutputState>();
    context.output->unicodeRequired = settings.version == ePDFA2u || settings.version == ePDFUA;
    context.output->dilateMaskedImages = settings.dilateMaskedImages;

    CDrunInstance& engine = job->m_engine;
    engine.setProgressMonitor(monitor);
    engine.startDrun({.startFile = "%lib%distinit.ps", .pageContext = &context});
    engine.getFiles().setStreamForFile(output, "out.pdf");
    engine.runPostScript(setUp);
    return job;
}

void CPDFOutputJob::writePDFPage(const shared_ptr<IDOMFixedPage>& page) {
    if (!page)
        throwError(errUndefined);
    m_engine.claim();
    if (failed(pushSDKObject(m_engine.getContext(), page.get())))
        throwError(errOutOfMemory);
    m_engine.runPostScript("domprocesspage\n");
}

void CPDFOutputJob::endJob() {
    m_engine.claim();
    m_engine.runPostScript("distendjob\n");
    releaseOutputState(m_engine.getContext());
    m_engine.endJob();
}

} // namespace DIZ
