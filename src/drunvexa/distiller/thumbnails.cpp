#include "drunvexa/distiller/thumbnails.h"

#include "drunvexa/drunrender.h"
#include "drunvexa/drunvexa.h"
#include "drunvexa/pdfin/pdfinput.h"

#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/streams/tempstore.h"
#include "dom/paint/domcolorspace.h"
#include "dom/nodes/dompage.h"
#include "drun/distillerjob.h"

#include <future>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Answers null when the job has no pages. Whatever is wrong with it is told by the run that counts.
shared_ptr<IDocument> distillDraft(const shared_ptr<CDrunVexa>& root, const shared_ptr<IInputStream>& job,
                                   const DistillerSettings& settings) {
    const shared_ptr<IEDLTempStoreObject> file = root->getTempStore()->createTempObject();
    const shared_ptr<IOutputStream> output = file->createWriter();
    try {
        root->getDistillerJobs().convert(job, output, settings);
    } catch (const IEDLError& error) {
        if (error.getErrorCode() != errRIP && error.getErrorCode() != errGeneral)
            throw;
    }
    if (!output->isOpen())
        return nullptr;
    output->close();
    return IPDFInput::create(root, nullptr)->open(shared_ptr<IInputStream>(file->createReader(false)))->getDocument(0);
}

std::vector<uint8_t> drawPage(IEDLClassFactory* factory, IDrunRenderer& renderer, IPage& page, int32_t width,
                              int32_t height, int32_t components) {
    CRenderParameters parameters;
    parameters.rectangle = {0, 0, page.getWidth(), page.getHeight()};
    parameters.width = uint32_t(width);
    parameters.height = uint32_t(height);
    parameters.antiAliasing = 4;
    if (components == 1)
        parameters.colorSpace = IDOMColorSpaceDeviceGray::create(factory);
    std::vector<uint8_t> samples(size_t(width * height * components));
    renderer.renderToBuffer(page.getContent(), parameters, samples.data(), width * components);
    page.releaseContent();
    return samples;
}

class CThumbnails {
public:
    CThumbnails(const shared_ptr<CDrunVexa>& root, const shared_ptr<IInputStream>& job,
                const DistillerSettings& settings)
        : m_root(root), m_job(job), m_settings(settings) {}

    std::vector<uint8_t> draw(int32_t page, int32_t width, int32_t height, int32_t components) {
        if (!std::exchange(m_hasBegun, true)) {
            m_draft = distillDraft(m_root, m_job, m_settings);
            m_renderer = IDrunRenderer::create(m_root);
        }
        return m_draft
                   ? drawPage(m_root.get(), *m_renderer, *m_draft->getPage(uint32_t(page)), width, height, components)
                   : std::vector<uint8_t>();
    }

private:
    const shared_ptr<CDrunVexa> m_root;
    const shared_ptr<IInputStream> m_job;
    const DistillerSettings m_settings;
    bool m_hasBegun = false;
    shared_ptr<IDocument> m_draft;
    shared_ptr<IDrunRenderer> m_renderer;
};

} // namespace

ThumbnailSource makeThumbnailSource(const shared_ptr<CDrunVexa>& root, const shared_ptr<IInputStream>& job,
                                    DistillerSettings settings) {
    settings.thumbnails = eThumbnailsNone;
    // Neither the caller nor the job encrypts a draft that is only drawn.
    settings.forReading = true;
    settings.userPassword.clear();
    settings.ownerPassword.clear();
    settings.commentHandler = nullptr;
    if (settings.progressMonitor)
        settings.progressMonitor = IProgressMonitor::create(settings.progressMonitor->getAbort());
    const auto thumbnails = std::make_shared<CThumbnails>(root, job, settings);
    return [thumbnails](int32_t page, int32_t width, int32_t height, int32_t components) {
        // The caller is in the middle of its own engine's work, and a thread runs one engine at a time.
        const auto draw = [&] { return thumbnails->draw(page, width, height, components); };
        try {
            return std::async(std::launch::async, draw).get();
        } catch (const std::exception&) { // The page is whole without it.
            reportLoss(
                {"thumbnail could not be drawn and was left out", "thumbnails could not be drawn and were left out"});
            return std::vector<uint8_t>();
        }
    };
}

} // namespace DrunVexa
