#include "app/renderdocument.h"

#include "app/encoder.h"
#include "app/messages.h"
#include "app/pdfencoder.h"
#include "app/pdfwriter.h"

#include "common/libcmm/colormanager.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/streams/filestream.h"
#include "controller/streams/tempstore.h"
#include "controller/text/textencoding.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domiccprofile.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "drunvexa/annotationprinter.h"
#include "drunvexa/input.h"
#include "platform/file.h"
#include "platform/memory.h"
#include "transforms/optionalcontentfixer.h"
#include "transforms/scanners/spotinks.h"

#include <cerrno>
#include <cmath>
#include <cstdio>
#include <deque>
#include <filesystem>
#include <map>
#include <optional>

using namespace DIZ;
using namespace DrunVexa;

namespace {

// The most pixels along a side that a JPEG file can hold, and that the engine's coordinates can when they are
// supersampled.
constexpr double largestJPEGSide = 65500;
constexpr double largestSampledSide = 1 << 22;
// The widest rolls are printed in 1.5 by 50 metres, which have this many pixels at 1,200 dpi. A false size of a page
// may ask for far more, which no run would finish.
constexpr double mostPixels = 2e11;
// A few kilobytes can list millions of pages that aren't there. Of those that fail for one reason, this many have a
// line each, and the others one together.
constexpr uint32_t mostFailuresShown = 1000;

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
shared_ptr<IDOMFixedPage> turnPage(IEDLClassFactory* factory, IDOMFixedPage& page, const Rect& box, int32_t quarters) {
    const bool sideways = quarters % 2;
    const shared_ptr<IDOMFixedPage> turned =
        IDOMFixedPage::create(factory, sideways ? box.height : box.width, sideways ? box.width : box.height);
    turned->setPageGroup(page.getPageGroup());
    const Matrix matrix = concat(Matrix(1, 0, 0, 1, -box.x, -box.y), getQuarterTurns(quarters, box.width, box.height));
    const shared_ptr<IDOMGroup> group = IDOMGroup::create(factory, matrix);
    while (page.hasChildren())
        group->appendChild(page.extractChild(nullptr));
    turned->appendChild(group);
    turned->markTreeComplete();
    return turned;
}

IOptionalContentFixerTransform::eEvent getFixerEvent(eOptionalContentEvent event) {
    switch (event) {
    case eOptionalContentPrint:
        return IOptionalContentFixerTransform::ePrint;
    case eOptionalContentExport:
        return IOptionalContentFixerTransform::eExport;
    default:
        return IOptionalContentFixerTransform::eView;
    }
}

class CRun {
public:
    explicit CRun(const CRenderOptions& options) : m_options(options) {}
    int run();
    // Throws if data were lost on their way from the file or through temporary ones. What else is wrong then follows
    // from that.
    void requireSoundData() {
        throwIfReadFailed(m_readState);
        m_root->getTempStore()->requireNoRefusalsSince(0);
    }
    void tellOfChange() {
        if (m_readState && m_readState->hasChanged())
            printMessage(lossOfChange.one);
    }

private:
    void openAssembly();
    // Mailings have hundreds of thousands of documents.
    void releaseDocument(uint32_t index) { dynamic_cast<CDocAssembly&>(*m_assembly).releaseDocument(index); }
    void enterDocument(const shared_ptr<IDocument>& document);
    void chooseTarget();
    shared_ptr<IDOMFixedPage> takeContent(IPage& page);
    CPageImage planImage(const Rect& box, uint32_t number) const;
    CBandJob planBands(const shared_ptr<IDOMFixedPage>& content, const Rect& box, const CPageImage& image) const;
    void renderPage(uint32_t index, uint32_t number);
    void reportOldest();
    void reportFailure(uint32_t page, const CPageFailure& failure);
    void reportOtherFailures();
    void finishBands();
    bool writesFileForEachPage() const {
        return m_options.outputType != OutputType::none && m_options.outputType != OutputType::pdf;
    }

    const CRenderOptions& m_options;
    shared_ptr<IDrunVexa> m_root = IDrunVexa::create();
    CAnnotationPrinter m_annotationPrinter{m_root};
    shared_ptr<IFileReadState> m_readState; // It is null for a pipe.
    uint64_t m_inputBytes = 0;
    shared_ptr<IDocumentAssembly> m_assembly;
    std::vector<uint32_t> m_pagesBefore; // for each document, and behind the last one: pages are numbered through

    // These belong to the document whose pages are being queued.
    shared_ptr<IDocument> m_document;
    shared_ptr<IOptionalContent> m_optionalContent; // With null, layers are as the document has them.
    shared_ptr<IOptionalContentFixerTransform> m_layerFixer;
    shared_ptr<IDOMColorSpace> m_target;
    shared_ptr<IDOMColorSpace> m_intentSpace; // This is its output intent, if that is used.
    shared_ptr<IDOMColorSpace> m_plainCMYK;   // This is the default CMYK space, used without an intent.

    struct CPendingPage {
        uint32_t page;
        std::shared_ptr<CEncoder> encoder;
        std::shared_ptr<CLossReport> losses;
    };
    std::deque<CPendingPage> m_pending; // in page order
    std::optional<CAsyncPdfWriter> m_pdfWriter;
    std::optional<CRenderThreads> m_threads;
    CElapsedTimer m_waiting{"Waiting for threads to complete..."};
    std::map<std::string, uint32_t, std::less<>> m_failures; // They are counted by their reason, without its details.
    bool m_hasPDFPages = false;
};

// A pipe gives its bytes once and in order, but most formats are read from their end.
shared_ptr<IRAInputStream> copyPipe(IEDLTempStore& store, const std::string& path) {
    platform::file pipe;
    if (!pipe.open(path, platform::open_read))
        throwError(errOpenForRead, repairUtf8(path + ": " + platform::system_error_text(errno)));
    shared_ptr<IRAInputStream> copy;
    shared_ptr<IRAOutputStream> writer;
    store.createReaderAndWriter(copy, writer);
    writer->open();
    std::vector<uint8_t> part(1 << 16);
    int64_t size;
    while ((size = pipe.read(part.data(), part.size())) > 0)
        writer->completeWriteOrThrow(part.data(), int32_t(size));
    if (size < 0)
        throwError(errIO, path + ": " + platform::system_error_text(errno));
    writer->close();
    return copy;
}

void CRun::openAssembly() {
    CLossReport losses;
    const CLossScope scope(&losses);
    std::error_code ignored;
    const bool isPipe = std::filesystem::is_fifo(m_options.sourcePath, ignored);
    const shared_ptr<IRAInputStream> file = isPipe ? copyPipe(*m_root->getTempStore(), m_options.sourcePath)
                                                   : IInputStream::createFromFile(m_root.get(), m_options.sourcePath);
    file->open(); // A file that can't be opened is the same error for all formats.
    m_inputBytes = uint64_t(std::max<int64_t>(file->getLength(), 0));
    file->close();
    if (!isPipe)
        m_readState = getReadState(file);
    const shared_ptr<IInput> input = IInput::create(m_root, m_options.inputFormat);
    input->setMode(true);
    input->setOnlyDraws(true);
    input->setLastPage(std::max(buildPageList(m_options.pageRanges, UINT32_MAX).last(), 1U));
    m_assembly = input->open(file);
    m_pagesBefore = {0};
    for (uint32_t i = 0, count = m_assembly->getNumDocuments(); i < count; ++i) {
        const uint64_t pages = uint64_t(m_pagesBefore.back()) + m_assembly->getDocument(i)->getNumPages();
        if (pages > UINT32_MAX)
            throwError(errGeneral, "The file has too many pages");
        m_pagesBefore.push_back(uint32_t(pages));
        if (count > 1) // A single document is drawn next.
            releaseDocument(i);
    }
    printLosses("", losses);
    if (m_pagesBefore.back() == 0) {
        m_assembly->throwInputError(); // it tells more
        throwError(errNoPages);
    }
}

// Device links, and profiles that only describe what a scanner sees, have no way from other colours to their own.
void requireWayInto(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space) {
    const float white[3] = {1, 1, 1};
    float result[4];
    IColorManager::create(factory)->convertColors(1, false, IDOMColorSpaceDeviceRGB::create(factory), space,
                                                  eIntentRelativeColorimetric, eBPCDefault, white, result);
}

// The space of the first output intent with four components, or null.
shared_ptr<IDOMColorSpace> findIntentSpace(IEDLClassFactory* factory, IDocument& document) {
    for (const shared_ptr<IOutputIntent>& intent : document.getOutputIntents()) {
        if (!intent->getDestOutputProfile())
            continue;
        try {
            const shared_ptr<IDOMColorSpace> space =
                IDOMColorSpaceICCBased::create(factory, intent->getDestOutputProfile());
            if (space->getNumComponents() != 4)
                continue;
            requireWayInto(factory, space);
            return space;
        } catch (const IEDLError& error) {
            if (isFatal(error))
                throw;
            printMessage("An output intent has an unusable profile and was ignored");
        }
    }
    return nullptr;
}

// Output intent and layers are each document's own.
void CRun::enterDocument(const shared_ptr<IDocument>& document) {
    CLossReport losses;
    const CLossScope scope(&losses);
    m_document = document;
    const shared_ptr<IDOMColorSpace> intentSpace =
        m_options.useoutputintent ? findIntentSpace(m_root.get(), *document) : nullptr;
    if (intentSpace || m_intentSpace) {
        // Renderers read the default CMYK space when they start, so it can change only while there are none.
        finishBands();
        const shared_ptr<IColorManager> colorManager = IColorManager::create(m_root.get());
        if (!m_plainCMYK)
            m_plainCMYK = colorManager->getDefaultCMYKSpace();
        colorManager->setDefaultCMYKSpace(intentSpace ? intentSpace : m_plainCMYK);
        m_intentSpace = intentSpace;
        chooseTarget();
    }
    if (!m_threads)
        m_threads.emplace(m_root, m_options.threads);

    m_layerFixer.reset();
    if (m_options.optionalContentEvent != eOptionalContentNone)
        m_optionalContent = document->getOptionalContent();
    if (m_optionalContent) {
        m_layerFixer = IOptionalContentFixerTransform::create(m_root);
        m_layerFixer->setOptionalContent(m_optionalContent);
        m_layerFixer->setEvent(getFixerEvent(m_options.optionalContentEvent));
        m_layerFixer->setResolveAlternateImages(true);
    }
    printLosses("", losses);
}

shared_ptr<IDOMColorSpace> createProfileSpace(IEDLClassFactory* factory, const std::string& path) {
    const shared_ptr<IInputStream> stream = IInputStream::createFromFile(factory, path);
    stream->open();
    char header[20]; // It ends with the space whose colours the profile describes.
    const std::string_view space(header + 16, 4);
    if (!stream->completeRead(header, sizeof header) || (space != "RGB " && space != "CMYK" && space != "GRAY"))
        throwError(errBadColorSpace, path + " is no ICC profile of RGB, CMYK or gray");
    stream->close();
    try {
        const shared_ptr<IDOMColorSpace> result =
            IDOMColorSpaceICCBased::create(factory, IDOMICCProfile::create(factory, stream));
        requireWayInto(factory, result);
        return result;
    } catch (const IEDLError& error) {
        if (isFatal(error))
            throw;
        throwError(errBadColorSpace, path + " is damaged, or no profile for output");
    }
}

void CRun::chooseTarget() {
    if (m_intentSpace) {
        m_target = m_intentSpace;
    } else if (m_options.targetSpace == TargetSpace::profile) {
        m_target = createProfileSpace(m_root.get(), m_options.targetProfile);
    } else {
        m_target = createDeviceSpace(m_root.get(), m_options.targetSpace);
    }
    if (m_options.overprintpreview && m_target->getNumComponents() != 4)
        m_target = createDeviceSpace(m_root.get(), TargetSpace::cmyk);
    if (m_options.outputType == OutputType::png && m_target->getNumComponents() == 4)
        m_target = createDeviceSpace(m_root.get(), TargetSpace::rgb);
}

// Waits for the first page that isn't reported yet.
void CRun::reportOldest() {
    const CPendingPage pending = std::move(m_pending.front());
    m_pending.pop_front();
    if (const std::optional<CPageFailure> failure = pending.encoder->finish()) {
        reportFailure(pending.page, *failure);
        return;
    }
    printLosses("Page " + std::to_string(pending.page) + ": ", *pending.losses);
    printMessage("Encoder completed");
    if (m_pdfWriter) {
        const auto& encoder = static_cast<const CPDFEncoder&>(*pending.encoder);
        m_pdfWriter->addPage(encoder.getPage(), encoder.getStoredBytes());
        m_hasPDFPages = true;
    }
    m_waiting.stop();
}

void CRun::reportFailure(uint32_t page, const CPageFailure& failure) {
    if (!failure.origin.empty())
        printMessage(failure.origin);
    printMessage("An error occurred during a render/encode");
    const std::string_view reason = std::string_view(failure.reason).substr(0, failure.reason.find_first_of(":("));
    auto found = m_failures.find(reason);
    if (found == m_failures.end())
        found = m_failures.emplace(reason, 0).first;
    if (++found->second <= mostFailuresShown)
        printMessage("Page " + std::to_string(page) + ": " + failure.reason);
}

void CRun::reportOtherFailures() {
    for (const auto& [reason, count] : m_failures)
        if (count > mostFailuresShown)
            printMessage(std::to_string(count - mostFailuresShown) +
                         " more pages: " + reason.substr(0, reason.find_last_not_of(' ') + 1));
}

// Waits for all pages that were queued, and ends the render threads.
void CRun::finishBands() {
    while (!m_pending.empty())
        reportOldest();
    m_threads.reset();
}

// Gives what is to be drawn of the page.
shared_ptr<IDOMFixedPage> CRun::takeContent(IPage& page) {
    shared_ptr<IDOMFixedPage> content = m_annotationPrinter.takeContent(*m_document, page);
    // The layers are settled once for the page, so that no band has to ask what is visible.
    bool changed = false;
    if (m_layerFixer)
        content = dynamicCast<IDOMFixedPage>(m_layerFixer->transform(content, changed, true));
    if (changed)
        std::puts("OCG transformation necessary");
    return content;
}

CPageImage CRun::planImage(const Rect& box, uint32_t number) const {
    const double pixelWidth = std::round(box.width / 96 * m_options.xres);
    const double pixelHeight = std::round(box.height / 96 * m_options.yres);
    const double largestSide =
        m_options.outputType == OutputType::jpeg ? largestJPEGSide : largestSampledSide / m_options.aafactor;
    if (!(pixelWidth <= largestSide && pixelHeight <= largestSide && pixelWidth * pixelHeight <= mostPixels))
        throwError(errPageTooLarge);
    CPageImage image;
    image.width = uint32_t(std::max(pixelWidth, 1.0));
    image.height = uint32_t(std::max(pixelHeight, 1.0));
    image.xres = m_options.xres;
    image.yres = m_options.yres;
    image.alpha = m_options.alpha && m_options.outputType != OutputType::jpeg;
    image.colorSpace = m_target;
    image.bigtiff = m_options.bigtiff;
    image.bandHeight = limitBandHeight(m_options.bandheight, image.width);
    if (writesFileForEachPage())
        image.fileName = m_options.outputPattern.getFileName(number);
    return image;
}

// Gives what all bands of the page have in common.
CBandJob CRun::planBands(const shared_ptr<IDOMFixedPage>& content, const Rect& box, const CPageImage& image) const {
    CBandJob job;
    job.page = content;
    job.encoder = CEncoder::create(m_root, m_options.outputType, image);
    job.parameters.rectangle = box;
    job.parameters.width = image.width;
    job.parameters.height = image.height;
    job.parameters.pageFacts = std::make_shared<CPageFacts>();
    job.parameters.pageFacts->work->inputBytes = m_inputBytes;
    job.parameters.antiAliasing = uint8_t(m_options.aafactor);
    job.parameters.colorSpace = m_target;
    job.parameters.alpha = image.alpha;
    job.parameters.optionalContent = m_optionalContent;
    job.parameters.optionalContentEvent = m_options.optionalContentEvent;
    if (m_options.overprintpreview && !image.alpha && m_target->getNumComponents() == 4) {
        for (const auto& ink : findSpotInks(m_root.get(), content, m_target)) {
            std::array<float, 4> color{};
            for (uint32_t i = 0; i < 4; ++i)
                color[i] = ink.components[i];
            job.parameters.retainedSpots.push_back(ink.name);
            job.spotColors.push_back(color);
        }
    }
    return job;
}

// `index` is the page's place in its document.
void CRun::renderPage(uint32_t index, uint32_t number) {
    const auto losses = std::make_shared<CLossReport>();
    const CLossScope scope(losses.get());
    const shared_ptr<IPage> page = m_document->getPage(index);
    Rect box = page->getCropBox();
    const int32_t quarters = countQuarterTurns(page->getRotate());
    const double bands = (quarters % 2 ? box.width : box.height) / 96 * m_options.yres / m_options.bandheight;
    m_threads->expectBands(bands < m_options.threads ? uint64_t(std::max(std::ceil(bands), 1.0)) : m_options.threads);
    shared_ptr<IDOMFixedPage> content = takeContent(*page);
    if (quarters) {
        content = turnPage(m_root.get(), *content, box, quarters);
        box = {0, 0, content->getWidth(), content->getHeight()};
    }

    const CPageImage image = planImage(box, number);
    CBandJob job = planBands(content, box, image);
    job.losses = losses;
    job.readState = m_readState;
    m_pending.push_back({number, job.encoder, losses});
    try {
        for (uint32_t row = 0; row < image.height; row += image.bandHeight) {
            job.parameters.firstRow = row;
            job.parameters.bandRows = std::min(image.bandHeight, image.height - row);
            m_threads->push(job);
        }
    } catch (...) { // The encoder would wait for the missing bands.
        job.encoder->fail({{}, describePageFailure(*m_root->getTempStore())});
    }
}

int CRun::run() {
    const shared_ptr<IColorManager> colorManager = IColorManager::create(m_root.get());
    colorManager->setConvertGrayToBlack(true);
    // Without it black ink is a dark grey on the screen.
    colorManager->setDefaultBlackPointCompensation(eBPCOn);
    // The first engine starts while the file is opened, unless the file may change the default CMYK space.
    if (!m_options.useoutputintent)
        m_threads.emplace(m_root, m_options.threads);
    openAssembly();
    const CPageList pages = buildPageList(m_options.pageRanges, m_pagesBefore.back());
    if (writesFileForEachPage() && pages.size() > 1 && !m_options.outputPattern.hasPageNumber())
        throw std::invalid_argument("The output name " + m_options.outputPath + " needs a %u to name " +
                                    std::to_string(pages.size()) + " pages");
    chooseTarget();
    if (m_options.outputType == OutputType::pdf)
        m_pdfWriter.emplace(m_root, m_options.outputPath);

    if (m_options.overprintpreview && m_target->getNumComponents() != 4)
        printMessage("PNG images can't show overprinting inks: use TIFF or JPEG");
    else if (m_options.overprintpreview && m_options.alpha && m_options.outputType != OutputType::jpeg)
        printMessage("Images with alpha can't show overprinting inks: leave alpha=true out");
    printMessage("Using " + std::to_string(m_options.threads) + " threads");
    CElapsedTimer timer("Rendering...");
    // Encoders may be slower than everything before them: their pages must not pile up. Each has a thread, too.
    const size_t mostPending = std::min(m_options.threads, platform::threads_with_room()) * 2 + 2;
    uint32_t document = 0;
    for (const uint32_t page : pages.numbers()) {
        if (!attempt([this] { throwIfReadFailed(m_readState); }))
            break; // All further pages would be refused.
        while (m_pending.size() >= mostPending)
            reportOldest();
        if (page > m_pagesBefore[document + 1]) {
            m_document.reset();
            releaseDocument(document);
        }
        while (page > m_pagesBefore[document + 1])
            ++document;
        if (!m_document)
            enterDocument(m_assembly->getDocument(document));
        try {
            renderPage(page - 1 - m_pagesBefore[document], page);
        } catch (...) {
            const CPageFailure failure{{}, describePageFailure(*m_root->getTempStore())};
            while (!m_pending.empty()) // pages are reported in their order
                reportOldest();
            reportFailure(page, failure);
        }
    }
    finishBands();
    reportOtherFailures();
    if (m_pdfWriter && (m_hasPDFPages || m_failures.empty())) {
        requireSoundData(); // Any number of pages may be missing.
        m_pdfWriter->finish();
    }
    timer.stop();
    printMessage("Threads shutdown complete.\n");
    m_assembly->throwInputError();
    tellOfChange();
    return m_failures.empty() ? 0 : 1;
}

} // namespace

int renderDocument(const CRenderOptions& options) {
    CRun run(options);
    try {
        return run.run();
    } catch (...) {
        run.tellOfChange();
        run.requireSoundData();
        throw;
    }
}
