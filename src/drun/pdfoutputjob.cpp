/*
 * Drives one run of the distiller, from the set-up text to the end of the job. Starting the job
 * fills the page context before the engine gets its address; prepareMetadata then creates the
 * host, without which the later steps throw. Pages and appearances reach the engine as an operand
 * with a line of PostScript, through run, while the document's own structure goes through
 * callDistiller. Both turn a failure into an exception for the caller.
 */
#include "drun/pdfoutputjob.h"

#include "drun/distillerhost/document.h"
#include "drun/domadapter/outputstate.h"
#include "drun/domadapter/pagecontext.h"
#include "drun/domadapter/painttask.h"
#include "drun/domadapter/sdkobject.h"
#include "drun/pdfoutputtext.h"

#include "controller/edlerror.h"
#include "dom/documents/domcatalog.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/dompage.h"

namespace DIZ {

using namespace DrunVexa;

CPDFOutputJob::CPDFOutputJob(const shared_ptr<ISession>& session)
    : m_pageContext(std::make_unique<CPageContext>()), m_engine(session) {}

// This runs before the members are destroyed, so the engine's context still exists here. After
// endJob it is the second release.
CPDFOutputJob::~CPDFOutputJob() { releaseOutputState(m_engine.getContext()); }

std::unique_ptr<CPDFOutputJob> CPDFOutputJob::beginPDFOutputJob(const shared_ptr<ISession>& session,
                                                                const CPDFOutputSettings& settings, const CSetUp& setUp,
                                                                const shared_ptr<IOutputStream>& output) {
    // The text is made first, so that settings it can't express throw before an engine is started.
    const CEDLString parameters = makePDFOutputSetUp(settings);
    std::unique_ptr<CPDFOutputJob> job(new CPDFOutputJob(session));
    job->m_lengthOfUpdatedFile = setUp.lengthOfUpdatedFile;
    CPageContext& context = *job->m_pageContext;
    context.factory = session->getFactory();
    context.job_flags = getPDFJobFlags(settings);
    context.allow_restricted_fonts = settings.allowRestrictedFonts;
    context.retain_clipped_content = settings.retainClippedContent;
    context.output = std::make_unique<COutputState>();
    context.output->unicodeRequired = settings.version == ePDFA2u || settings.version == ePDFUA;
    context.output->dilateMaskedImages = settings.dilateMaskedImages;
    context.output->graySpace = setUp.graySpace;

    CDrunInstance& engine = job->m_engine;
    engine.setProgressMonitor(setUp.monitor);
    engine.startDrun({.startFile = "%lib%distinit.ps", .pageContext = &context});
    engine.getFiles().setStreamForFile(output, "out.pdf");
    engine.runPostScript(parameters);
    return job;
}

// The SDK's own error tells more than the engine's account of it.
void CPDFOutputJob::run(IRCObject* operand, std::string_view text) {
    // The operand goes on the stack before the text runs, as the procedure named there takes it
    // from the stack. A failed push is reported as lack of memory, whatever its cause.
    if (operand && failed(pushSDKObject(m_engine.getContext(), operand)))
        throwError(errOutOfMemory);
    const platform::work_scope scope(m_engine.getContext()->work);
    try {
        m_engine.runPostScript(text);
    } catch (const IEDLError&) {
        // This returns when the host has no failure of its own, and then the engine's error goes
        // on. The host exists here, because run is reached only after callDistiller has checked
        // for it.
        m_host->rethrowFailure();
        throw;
    }
}

// A failure is left with the distiller, which tells of it like any other when it is asked to end the job.
template<class F> void CPDFOutputJob::callDistiller(F&& action) {
    if (!m_host)
        throwError(errUndefined);
    try {
        action();
    } catch (const domadapter::CEngineFailure& failure) {
        // The failure must be in the state before distendjob runs, since that is what reports it.
        // The throw below is reached only if distendjob returns normally, so the caller gets an
        // exception either way.
        m_host->getState().fail(failure.status);
        m_host->getState().host_finished = true;
        run(nullptr, "distendjob\n");
        throwError(errPDFOut);
    }
}

void CPDFOutputJob::prepareMetadata(const shared_ptr<CPDFDocumentStorage>& storage) {
    rip::dist_state* state = rip::dist_state_of(m_engine.getContext());
    // The host also marks that the metadata was prepared: a second call is refused.
    if (!storage || !state || m_host)
        throwError(errUndefined);
    m_host = std::make_unique<CDistillerHost>(*state, storage);
    // The state gets a plain pointer, and must have it before the document is begun. The job owns
    // the host.
    state->host = m_host.get();
    callDistiller([this] { beginDistilledDocument(*m_host, m_lengthOfUpdatedFile); });
}

void CPDFOutputJob::writeAppearance(const shared_ptr<IDOMForm>& form, const CPDFReference& reference) {
    // Not what the host has under the reference: that may be a changed copy of the stream, which tagged content names.
    if (!form || !m_writtenAppearances.insert(reference).second)
        return;
    // For object 12 of generation 0, the text is "12 0 VexaDOMPresentAppearance", with the form
    // lying below the two numbers.
    run(form.get(), std::to_string(reference.objectNumber) + " " + std::to_string(reference.generation) +
                        " VexaDOMPresentAppearance\n");
    bindDistilledAppearance(*m_host, reference);
}

// The streams lie one or two dictionaries below the entry /AP.
void CPDFOutputJob::writeAppearancesIn(const shared_ptr<IPDFObject>& entry, int depth) {
    // The entry /AP has depth 0, its values such as /N have depth 1, and the streams for single
    // states have depth 2. Nothing below that is visited, which also ends circles of references. A
    // reference to something other than a form gives a null form, which writeAppearance passes
    // over without marking the reference as written.
    const CPDFDocumentStorage& storage = m_host->getStorage();
    if (const auto reference = dynamicCast<IPDFReference>(entry)) {
        IDOMCatalog& catalog = *storage.getDOMCatalog();
        const auto [number, generation] = reference->getValue();
        shared_ptr<IEDLObject> form;
        catalog.getObject(catalog.lookupReference(number, generation, false), form);
        writeAppearance(dynamicCast<IDOMForm>(form), reference->getValue());
    }
    const auto holder = dynamicCast<IPDFDictionary>(storage.resolve(entry));
    for (uint32_t i = 0; holder && holder->getType() == ePDFDictionary && depth < 2 && i < holder->getLength(); ++i) {
        if (holder->getKeyAt(i))
            writeAppearancesIn(holder->getValueAt(i), depth + 1);
    }
}

void CPDFOutputJob::writePDFPage(const shared_ptr<IDOMFixedPage>& page) {
    if (!page)
        throwError(errUndefined);
    m_engine.beginWork();
    callDistiller([this] { beginDistilledPage(*m_host); });
    run(page.get(), "domprocesspage\n");
    // An update leaves the old file's appearances alone.
    if (m_lengthOfUpdatedFile > 0)
        return;
    const CPDFDocumentStorage& storage = m_host->getStorage();
    const CPDFDocumentStorage::Array annotations = storage.getPageAnnots(storage.getPageList().back());
    for (uint32_t i = 0; annotations && i < annotations->getLength(); ++i) {
        if (const auto annotation = dynamicCast<IPDFDictionary>(storage.resolve(annotations->get(i))))
            writeAppearancesIn(annotation->get("AP"), 0);
    }
    callDistiller([this] { finishDistilledPage(*m_host); });
}

void CPDFOutputJob::emitForms(CJKLanguage preferredLanguage) {
    m_engine.beginWork();
    callDistiller([&] {
        const shared_ptr<CPDFDocumentStorage> storage(&m_host->getStorage());
        // The new forms are listed only after this preparation. Those already written with a page
        // are skipped by their references.
        prepareForFormFonts(storage, preferredLanguage);
        for (const CPDFDocumentStorage::CNewForm& appearance : storage->getNewForms())
            writeAppearance(appearance.form, appearance.reference);
        finishDistilledDocument(*m_host);
    });
}

void CPDFOutputJob::endJob() {
    m_engine.beginWork(); // What the pages share isn't work of the last one.
    callDistiller([this] { run(nullptr, "distendjob\n"); });
    releaseOutputState(m_engine.getContext());
    m_engine.endJob();
}

} // namespace DIZ
