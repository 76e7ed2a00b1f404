#include "app/renderdocument.h"

#include "app/encoder.h"
#include "app/messages.h"

#include "common/libcmm/colormanager.h"
#include "controller/edlerror.h"
#include "controller/edlstream.h"
#include "dom/domcolorspace.h"
#include "dom/domiccprofile.h"
#include "dom/domgeometry.h"
#include "dom/domgroup.h"
#include "dom/dompage.h"
#include "drunvexa/input.h"
#include "transforms/optionalcontentfixer.h"
#include "transforms/spotinks.h"

#include <cmath>
#include <cstdio>
#include <deque>

using namespace DIZ;
using namespace DrunVexa;

namespace {

// What a page image and the formats it is written in can hold.
constexpr double largestSide = 65500;
constexpr double largestArea = 2e9;

shared_ptr<IDOMColorSpace> createDeviceSpace(IEDLClassFactory* factory, TargetSpace space) {
    switch (space) {
    case TargetSpace::gray:
        return IDOMColorSpaceDeviceGray::create(factory);
    case TargetSpace::rgb:
        return IDOMColorSpaceDeviceRGB::create(factory);
    default:
        return IDOMColorSpaceDeviceCMYK::create(factory);
    }
}

// A page that shows the box of another one, turned clockwise. It takes the other page's content.
shared_ptr<IDOMFixedPage> turnPage(IEDLClassFactory* factory, IDOMFixedPage& page, const Rect& box, int32_t degrees) {
    const bool lies = degrees % 180;
    const shared_ptr<IDOMFixedPage> turned =
        IDOMFixedPage::create(factory, lies ? box.height : box.width, lies ? box.width : box.height);
    turned->setPageGroup(page.getPageGroup());
    Matrix matrix(1, 0, 0, 1, -box.x, -box.y);
    if (degrees == 90)
        matrix = concat(matrix, Matrix(0, 1, -1, 0, box.height, 0));
    else if (degrees == 180)
        matrix = concat(matrix, Matrix(-1, 0, 0, -1, box.width, box.height));
    else
        matrix = concat(matrix, Matrix(0, -1, 1, 0, 0, box.width));
    const shared_ptr<IDOMGroup> group = IDOMGroup::create(factory, matrix);
    while (page.hasChildren())
        group->appendChild(page.extractChild(nullptr));
    turned->appendChild(group);
    turned->markTreeComplete();
    return turned;
}

class CRun {
public:
    explicit CRun(const CRenderOptions& options) : m_options(options) {}
    int run();

private:
    void openDocument();
    void chooseTarget();
    void renderPage(uint32_t page);
    void reportOldest();

    const CRenderOptions& m_options;
    shared_ptr<IDrunVexa> m_root = IDrunVexa::create();
    shared_ptr<IDocumentAssembly> m_assembly;
    shared_ptr<IDocument> m_document;
    shared_ptr<IOptionalContent> m_optionalContent; // null: layers are as the document has them
    shared_ptr<IOptionalContentFixerTransform> m_layerFixer;
    shared_ptr<IDOMColorSpace> m_target;

    struct CPendingPage {
        uint32_t page;
        std::shared_ptr<CEncoder> encoder;
    };
    std::deque<CPendingPage> m_pending; // in page order
    CRenderQueue m_queue;
    bool m_failed = false;
};

void CRun::openDocument() {
    const shared_ptr<IInput> input = IInput::create(m_root, int32_t(m_options.inputFormat));
    input->setMode(true);
    m_assembly = input->open(m_options.sourcePath);
    m_document = m_assembly->getDocument(0);
}

void CRun::chooseTarget() {
    const shared_ptr<IColorManager> colorManager = IColorManager::create(m_root.get());
    colorManager->setConvertGrayToBlack(true);
    // Without it black ink is a dark grey on the screen.
    colorManager->setDefaultBlackPointCompensation(eBPCOn);
    if (m_options.targetSpace == TargetSpace::profile) {
        const shared_ptr<IInputStream> stream = IInputStream::createFromFile(m_root.get(), m_options.targetProfile);
        m_target = IDOMColorSpaceICCBased::create(m_root.get(), IDOMICCProfile::create(m_root.get(), stream));
    } else {
        m_target = createDeviceSpace(m_root.get(), m_options.targetSpace);
    }
    if (m_options.overprintpreview && m_target->getNumComponents() != 4)
        m_target = createDeviceSpace(m_root.get(), TargetSpace::cmyk);
    if (m_options.useoutputintent) {
        for (const shared_ptr<IOutputIntent>& intent : m_document->getOutputIntents()) {
            if (!intent->getDestOutputProfile())
                continue;
            const shared_ptr<IDOMColorSpace> space =
                IDOMColorSpaceICCBased::create(m_root.get(), intent->getDestOutputProfile());
            if (space->getNumComponents() == 4) {
                m_target = space;
                colorManager->setDefaultCMYKSpace(space);
                break;
            }
        }
    }
    if (m_options.outputType == OutputType::png && m_target->getNumComponents() == 4)
        m_target = createDeviceSpace(m_root.get(), TargetSpace::rgb);
}

// Waits for the first page that isn't reported yet.
void CRun::reportOldest() {
    const CPendingPage pending = std::move(m_pending.front());
    m_pending.pop_front();
    std::string reason;
    if (pending.encoder->finish(reason))
        return;
    m_failed = true;
    printMessage("Page " + std::to_string(pending.page) + ": " + reason);
}

void CRun::renderPage(uint32_t number) {
    const shared_ptr<IPage> page = m_document->getPage(number - 1);
    shared_ptr<IDOMFixedPage> content = page->getContent();
    Rect box = page->getCropBox();
    const int32_t rotate = (page->getRotate() % 360 + 360) % 360;
    // Once for the page: bands needn't ask what is seen.
    bool changed = false;
    if (m_layerFixer)
        content = dynamicCast<IDOMFixedPage>(m_layerFixer->transform(content, changed, true));
    if (changed)
        std::puts("OCG transformation necessary");
    // From here on the bands alone hold the content.
    page->revert();
    page->releaseContent();
    if (rotate && rotate % 90 == 0) {
        content = turnPage(m_root.get(), *content, box, rotate);
        box = {0, 0, content->getWidth(), content->getHeight()};
    }

    const double pixelWidth = std::round(box.width / 96 * m_options.xres);
    const double pixelHeight = std::round(box.height / 96 * m_options.yres);
    if (!(pixelWidth <= largestSide && pixelHeight <= largestSide && pixelWidth * pixelHeight <= largestArea))
        throwError(errPageTooLarge);
    CPageImage image;
    image.page = number;
    image.width = uint32_t(std::max(pixelWidth, 1.0));
    image.height = uint32_t(std::max(pixelHeight, 1.0));
    image.xres = m_options.xres;
    image.yres = m_options.yres;
    image.alpha = m_options.alpha && m_options.outputType != OutputType::jpeg;
    image.colorSpace = m_target;
    image.bigtiff = m_options.bigtiff;
    if (m_options.outputType != OutputType::none)
        image.fileName = m_options.outputPattern.getFileName(number);

    CBandJob job;
    job.page = content;
    job.encoder = CEncoder::create(m_root, m_options.outputType, image);
    job.parameters.width = image.width;
    job.parameters.antiAliasing = uint8_t(m_options.aafactor);
    job.parameters.colorSpace = m_target;
    job.parameters.alpha = image.alpha;
    job.parameters.optionalContent = m_optionalContent;
    job.parameters.optionalContentEvent = m_optionalContent ? int32_t(m_options.optionalContentEvent) : 0;
    if (m_options.overprintpreview && !image.alpha && m_target->getNumComponents() == 4) {
        for (const auto& ink :
             findSpotInks(m_root.get(), *content, createDeviceSpace(m_root.get(), TargetSpace::cmyk))) {
            std::array<float, 4> color{};
            for (uint32_t i = 0; i < 4; ++i)
                color[i] = ink.components[i];
            job.parameters.retainedSpots.push_back(ink.name);
            job.spotColors.push_back(color);
        }
    }
    m_pending.push_back({number, job.encoder});
    for (uint32_t row = 0; row < image.height; row += m_options.bandheight) {
        const uint32_t rows = std::min(m_options.bandheight, image.height - row);
        job.firstRow = row;
        job.parameters.height = rows;
        job.parameters.rectangle = {box.x, box.y + box.height * row / image.height, box.width,
                                    box.height * rows / image.height};
        m_queue.push(job);
    }
}

int CRun::run() {
    openDocument();
    const std::vector<uint32_t> pages = buildPageList(m_options.pageRanges, m_document->getNumPages());
    const bool writesPages = m_options.outputType != OutputType::none && m_options.outputType != OutputType::pdf;
    if (writesPages && pages.size() > 1 && !m_options.outputPattern.hasPageNumber())
        throw std::invalid_argument("The output name " + m_options.outputPath + " needs a %u to name " +
                                    std::to_string(pages.size()) + " pages");
    chooseTarget();
    if (m_options.optionalContentEvent != OptionalContentEvent::none)
        m_optionalContent = m_document->getOptionalContent();
    if (m_optionalContent) {
        m_layerFixer = IOptionalContentFixerTransform::create(m_root.get());
        m_layerFixer->setOptionalContent(m_optionalContent);
        m_layerFixer->setEvent(int32_t(m_options.optionalContentEvent) - 1);
    }

    if (m_options.overprintpreview && m_target->getNumComponents() != 4)
        printMessage("PNG images can't show overprinting inks: use TIFF or JPEG");
    printMessage("Using " + std::to_string(m_options.threads) + " threads");
    CElapsedTimer timer("Rendering...");
    {
        CRenderThreads threads(m_root, m_queue, m_options.threads);
        // Encoders may be slower than everything before them: their pages must not pile up.
        const size_t mostPending = m_options.threads * 2 + 2;
        for (const uint32_t page : pages) {
            while (m_pending.size() >= mostPending)
                reportOldest();
            try {
                renderPage(page);
            } catch (...) {
                m_failed = true;
                printMessage("Page " + std::to_string(page) + ": " + describeException());
            }
        }
        while (!m_pending.empty())
            reportOldest();
    }
    timer.stop();
    return m_failed ? 1 : 0;
}

} // namespace

int renderDocument(const CRenderOptions& options) { return CRun(options).run(); }
