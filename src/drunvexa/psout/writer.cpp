/*
 * Turns the pages of one or more documents into a single PostScript program. A caller opens a
 * document, hands over its pages, ends it, and calls `finish` after the last document. Pages are
 * cloned into a queue; when the queue is full, or at the end, each one has its annotations
 * printed, passes through a chain of transforms, is turned if need be, and goes to the job that
 * writes it. One lock covers each public call, and an error while pages are written closes the
 * writer for good.
 */
#include "drunvexa/psout/writer.h"

#include "drunvexa/annotationprinter.h"
#include "drunvexa/drunvexa.h"
#include "drunvexa/modules/outputtransforms.h"
#include "drunvexa/modules/patternenlarger.h"

#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "dom/paint/domimagebrush.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "drun/postscriptjob.h"
#include "platform/workbudget.h"
#include "transforms/colour/colourconverter.h"
#include "transforms/images/imagedownsampler.h"
#include "transforms/optionalcontentfixer.h"
#include "transforms/pagecropper.h"
#include "transforms/renderer/renderertransform.h"
#include "transforms/framework/transformchain.h"

#include <deque>

using namespace DIZ;

namespace DrunVexa {

namespace {

// ----- the transforms

// The text in these pictures can't be found later. PostScript has no invisible text, and converters drop what lies
// outside its clip; a clip that lets a single pixel through would leave dots on paper.
shared_ptr<ITransform> createRenderer(const shared_ptr<IDrunVexa>& root, const CPSOutputOptions& options) {
    const shared_ptr<IRendererTransform> renderer = IRendererTransform::create(root);
    renderer->setTargetColorSpace(options.targetColorSpace);
    renderer->setRenderNodeCallback(hasIntricateGradient, static_cast<IEDLClassFactory*>(root.get()));
    renderer->setFlattenTransparency(true);
    renderer->setRestrictToAffectedAreas(true);
    // The setter accepts any finite number from 1 up, and converting a float that doesn't fit into
    // `uint32_t` is undefined, so the value is capped first. A fraction is cut off: 600.5 gives
    // 600.
    renderer->setResolution(uint32_t(std::min(options.resolution, 1e6F)));
    renderer->setImageCacheSize(dizGetEnvCount("VEXA_PSOUTPUT_RASTER_IMAGE_REUSE_CACHE_SIZE", 0, 20));
    return renderer;
}

shared_ptr<ITransform> createColorConverter(const shared_ptr<IDrunVexa>& root, const CPSOutputOptions& options) {
    const shared_ptr<IColorConverterTransform> converter = IColorConverterTransform::create(root);
    converter->setTargetColorSpace(options.targetColorSpace);
    // The renderer runs earlier in the chain and was given the same target space, so its pictures
    // need no second conversion.
    converter->setSkipRenderedNodes(true);
    // A mark whose colour was no mix of inks covers what lies beneath it, also where it has become 0 of an ink.
    converter->setKeepOverprintMode(false);
    converter->setConvertColorSpaceKind(eColorSpaceIndexed, false);
    if (!options.convertAllObjects) {
        // What is left to convert are the profiles for which PostScript has no space.
        for (const eColorSpaceType kind :
             {eColorSpaceDeviceRGB, eColorSpaceDeviceGray, eColorSpaceDeviceCMYK, eColorSpacesRGB, eColorSpacesGray,
              eColorSpacescRGB, eColorSpaceDeviceN, eColorSpaceLAB})
            converter->setConvertColorSpaceKind(kind, false);
        // A profile with 3 components stays as it is, while one with 2 is still converted.
        for (const uint8_t components : {1, 3, 4})
            converter->setConvertICCComponents(components, false);
    } else if (options.ignoreDeviceGray) {
        // This option counts only when all objects are converted; the branch above already leaves
        // device gray alone.
        converter->setConvertColorSpaceKind(eColorSpaceDeviceGray, false);
    }
    return converter;
}

// PostScript has no pages that are turned only for the reader.
void turnPage(IEDLClassFactory* factory, IDOMFixedPage& page, int32_t degrees) {
    const int32_t quarters = countQuarterTurns(degrees);
    if (quarters == 0)
        return;
    // Both are read before the page changes, since each is needed again for the new size.
    const double width = page.getWidth(), height = page.getHeight();
    const shared_ptr<IDOMGroup> group = IDOMGroup::create(factory, getQuarterTurns(quarters, width, height));
    // The page must be emptied before the group is added to it. Otherwise the loop would extract
    // the group and try to put it into itself.
    while (page.hasChildren())
        group->appendChild(page.extractChild(nullptr));
    page.appendChild(group);
    // An odd number of quarter turns swaps the sides: a page of 612 by 792 turned by 90 degrees
    // becomes 792 by 612, and one turned by 180 keeps its size.
    page.setWidth(quarters % 2 ? height : width);
    page.setHeight(quarters % 2 ? width : height);
}

// ----- the job

void inject(IPSInjectionCallback* callback, rip::xlat_point point, uint32_t page,
            const shared_ptr<IOutputStream>& stream) {
    using enum rip::xlat_point;
    // Only the three points within a page pass the page number on.
    switch (point) {
    case before_header:
        return callback->beforeHeader(stream);
    case header:
        return callback->beginHeader(stream);
    case setup_begin:
        return callback->beginSetup(stream);
    case setup_end:
        return callback->endSetup(stream);
    case page_setup_begin:
        return callback->beginPageSetup(page, stream);
    case page_setup_end:
        return callback->endPageSetup(page, stream);
    case page_end:
        return callback->beforeShowpage(page, stream);
    case document_end:
        return callback->afterDocument(stream);
    }
}

CPostScriptOutputSettings makeJobSettings(const CPSOutputOptions& options,
                                          const shared_ptr<IProgressMonitor>& monitor) {
    // Indexed by the value of `ePSCompression`, so the order must match: dct is 1 and gives "dct".
    // The setters let no value outside the enum through.
    static constexpr std::string_view names[] = {"flate", "dct", "lzw", "ccitt"};
    CPostScriptOutputSettings settings;
    settings.monitor = monitor;
    settings.resolution = options.resolution;
    settings.colorCompression = names[size_t(options.colorImageCompression)];
    settings.grayCompression = names[size_t(options.grayImageCompression)];
    settings.monoCompression = names[size_t(options.monoImageCompression)];
    settings.renderedCompression = names[size_t(options.renderedImageCompression)];
    settings.imageCacheSizeMB = options.maxImageCacheMB;
    settings.jpegQuality = options.jpegQuality;
    settings.streamable = options.streamingOutput;
    settings.reusableImages = options.allowReusableImageStreams;
    // Without a callback nothing is bound, so `inject` never gets a null pointer.
    if (options.injectionCallback)
        settings.injection = std::bind_front(inject, options.injectionCallback);
    return settings;
}

// between documents -> in a document   beginDocument
// in a document -> between documents   endDocument
// between documents -> closed          finish
// any -> closed                        an error while pages are written
class CPSOutputWriter : public IOutputWriter {
public:
    CPSOutputWriter(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                    const CPSOutputOptions& options, const shared_ptr<IOutputStream>& stream);

    void beginDocument(const shared_ptr<IDocument>& document) override;
    void endDocument() override;
    void writePage(const shared_ptr<IPage>& page) override;
    void finish() override;

private:
    struct CPendingPage {
        shared_ptr<CPage> page; // a copy
        // Kept with the page because `endDocument` clears `m_document` while its pages may still
        // be waiting. The queue can hold pages of several documents.
        shared_ptr<IDocument> document;
        // The same budget covers both the preparing and the writing of the page.
        platform::work_budget work;
    };

    void requireState(bool inDocument) const;
    shared_ptr<IDOMFixedPage> preparePage(const CPendingPage& pending, CPostScriptOutputJob& job);
    void emitPages(CPostScriptOutputJob& job);

    const shared_ptr<IDrunVexa> m_root;
    const shared_ptr<IProgressMonitor> m_monitor;
    const CPSOutputOptions m_options;
    const shared_ptr<IOutputStream> m_stream;
    // Also part of `m_chain`. It is held separately because its layers have to be set anew for
    // each page.
    const shared_ptr<IOptionalContentFixerTransform> m_layerFixer;
    const shared_ptr<ITransformChain> m_chain;

    std::mutex m_lock;                           // held by each public call from its start to its end
    std::unique_ptr<CPostScriptOutputJob> m_job; // null: closed
    // This and `m_files` are built from `m_root`, so they must stay declared below it.
    CAnnotationPrinter m_annotationPrinter{m_root};
    shared_ptr<IDocument> m_document;
    // With a limit of 30, at most 29 pages are left here when `writePage` returns.
    std::deque<CPendingPage> m_pendingPages;
    CSourceFiles m_files{m_root};
    // Handed to `editForOutput` for each page, and consulted once in `finish`.
    CPageFaults m_faults;
};

CPSOutputWriter::CPSOutputWriter(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                                 const CPSOutputOptions& options, const shared_ptr<IOutputStream>& stream)
    : m_root(root), m_monitor(monitor), m_options(options), m_stream(stream),
      m_layerFixer(IOptionalContentFixerTransform::create(root)), m_chain(ITransformChain::create(root, monitor)) {
    m_layerFixer->setEvent(IOptionalContentFixerTransform::ePrint);
    m_layerFixer->setResolveAlternateImages(true);
    // The order of the chain matters: the colour converter skips what the renderer has made, so it
    // has to come after it.
    m_chain->append(m_layerFixer);
    m_chain->append(IPageCropperTransform::create(root));
    m_chain->append(createPatternEnlarger(root));
    // A null downsampler means that the chain simply goes without this step.
    if (const auto downsampler = createDownsampler(root, options.colorImages, options.grayImages, options.monoImages)) {
        downsampler->setKeepHardMasks(true);
        m_chain->append(downsampler);
    }
    m_chain->append(createRenderer(root, options));
    m_chain->append(createColorConverter(root, options));
    // The job begins last, so a failure to build the transforms comes before the job is given the
    // stream.
    m_job = CPostScriptOutputJob::beginPostScriptOutputJob(root, makeJobSettings(options, monitor), stream);
}

// The caller must hold `m_lock`. A closed writer fails for both values of `inDocument`. An abort
// noticed here leaves the job in place, whereas one noticed in `emitPages` closes the writer.
void CPSOutputWriter::requireState(bool inDocument) const {
    if (!m_job || (m_document != nullptr) != inDocument)
        throwError(errUndefined);
    throwIfAborted(m_monitor);
}

void CPSOutputWriter::beginDocument(const shared_ptr<IDocument>& document) {
    if (!document)
        throwError(errBadArguments);
    const std::lock_guard lock(m_lock);
    requireState(false);
    // A document of another class is accepted too, but adds no source to `m_files`.
    if (const auto own = dynamicCast<CDoc>(document))
        m_files.add(own->getSource());
    m_document = document;
}

void CPSOutputWriter::endDocument() {
    const std::lock_guard lock(m_lock);
    requireState(true);
    // Nothing is written here. Waiting pages keep their own reference to the document.
    m_document.reset();
}

void CPSOutputWriter::writePage(const shared_ptr<IPage>& page) {
    if (!page)
        throwError(errBadArguments);
    const std::lock_guard lock(m_lock);
    requireState(true);
    // The queue needs its own copy, because `preparePage` changes the page in place.
    const auto copy = dynamicCast<CPage>(page->clone());
    if (!copy)
        throwError(errUndefined);
    m_files.add(copy->getSource());
    m_pendingPages.push_back({copy, m_document, makePageBudget(copy->getSource())});
    // With a limit of 30, the thirtieth page sets off the writing of all 30. A limit of 0 or 1
    // writes each page at once.
    if (m_pendingPages.size() < m_options.maxAccumulatedPages)
        return;
    // An error takes the job with it: a program that has lost a page must never be finished.
    std::unique_ptr<CPostScriptOutputJob> job = std::move(m_job);
    m_files.watch([&] { emitPages(*job); });
    // Reached only if every page was written. After an exception `m_job` stays null, and
    // `requireState` refuses all later calls.
    m_job = std::move(job);
}

void CPSOutputWriter::finish() {
    const std::lock_guard lock(m_lock);
    requireState(false);
    // From here on the writer is closed, whether the rest succeeds or not, so a second `finish`
    // throws.
    const std::unique_ptr<CPostScriptOutputJob> job = std::move(m_job);
    // Writes the pages that never filled the queue.
    m_files.watch([&] { emitPages(*job); });
    // It has to follow the last page, since preparing the pages is what fills `m_faults`, and
    // precede `endJob`, so that an error leaves the program unfinished.
    m_faults.requireSoundPage();
    job->endJob();
    // Flushed and tested before closing, so that a failed write is reported.
    if (!m_stream->flush())
        throwError(errWrite);
    m_stream->close();
}

shared_ptr<IDOMFixedPage> CPSOutputWriter::preparePage(const CPendingPage& pending, CPostScriptOutputJob& job) {
    editForOutput(*pending.page, m_faults); // The copy is ours, so the transforms need make no other.
    // Done before the chain, so that whatever this adds to the page is transformed with the rest.
    m_annotationPrinter.print(*pending.document, *pending.page);
    // Set for each page, because neighbours in the queue may come from different documents.
    m_layerFixer->setOptionalContent(pending.document->getOptionalContent());
    m_chain->transformPage(pending.page, true, false);
    const shared_ptr<IDOMFixedPage> content = pending.page->editContent();
    // The turn comes after the chain, so the cropper still works in the page's own, unturned
    // coordinates.
    turnPage(m_root.get(), *content, pending.page->getRotate());
    // Looks for paths filled with an image. An image met twice is marked twice, which is how the
    // job learns of its reuse. Returning true keeps the walk going.
    const auto countImage = [&job](const shared_ptr<IDOMNode>& node) {
        const auto path = dynamicCast<IDOMPathNode>(node);
        if (const auto image = path ? dynamicCast<IDOMImageBrush>(path->getFill()) : nullptr)
            job.markReusableImage(*image);
        return true;
    };
    // Counting is pointless without a cache to hold the images, so a size of 0 skips the walk.
    if (m_options.allowReusableImageStreams && m_options.maxImageCacheMB > 0)
        content->walkTree(countImage, true, true);
    return content;
}

// Pages wait for each other in memory only when their images have to be counted first.
void CPSOutputWriter::emitPages(CPostScriptOutputJob& job) {
    struct CPreparedPage {
        shared_ptr<IDOMFixedPage> content;
        platform::work_budget work;
    };
    std::deque<CPreparedPage> prepared;
    while (!m_pendingPages.empty()) {
        CPendingPage& next = m_pendingPages.front();
        {
            const platform::work_scope scope(next.work);
            const shared_ptr<IDOMFixedPage> content = preparePage(next, job);
            prepared.push_back({content, next.work});
        }
        // `next` refers to this element and must not be used afterwards. Popping also lets go of
        // the cloned page.
        m_pendingPages.pop_front();
        // With reuse on, three waiting pages are prepared 1, 2, 3 and then written 1, 2, 3, so
        // every image is marked before the first page is written. With reuse off, page 1 is
        // written before page 2 is prepared, and only one prepared page is in memory.
        if (m_options.allowReusableImageStreams && !m_pendingPages.empty())
            continue;
        for (; !prepared.empty(); prepared.pop_front()) {
            throwIfAborted(m_monitor);
            const platform::work_scope scope(prepared.front().work);
            job.writePostScriptPage(prepared.front().content);
        }
    }
    // Catches an abort during the last page, or with an empty queue, so that `finish` doesn't go
    // on to end the job.
    throwIfAborted(m_monitor);
}

} // namespace

shared_ptr<IOutputWriter> openPSWriter(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                                       const shared_ptr<IDocumentAssembly>& assembly, const CPSOutputOptions& options,
                                       const shared_ptr<IOutputStream>& stream) {
    if (!assembly || !stream)
        throwError(errBadArguments);
    // Checked before the writer exists, because its constructor already begins the job on the
    // stream.
    checkOutputPermissions(assembly, options.allowedPermissions, root);
    return new CRCObjectSingle<CPSOutputWriter>(root, monitor, options, stream);
}

} // namespace DrunVexa
