/*
 * Draws nodes of the page model through a render job, into images, into the caller's memory or as
 * screened planes. Each drawing method wraps its call of the job in a lambda and gives that to one
 * shared routine, which takes the lock, makes sure of a job, completes a copy of the parameters
 * and turns a loose node into a page. The job is kept from call to call. It is replaced after a
 * drawing has failed, or when a setting has changed that a job takes only at its start. The
 * setters take the same lock, so a setting changes between drawings and not during one.
 */
#include "drunvexa/drunrender.h"

#include "drunvexa/documentobjects.h"
#include "drunvexa/drunvexa.h"

#include "common/libcmm/colormanager.h"
#include "controller/edlerror.h"
#include "dom/paint/domcolorspace.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domimage.h"
#include "dom/nodes/dompage.h"
#include "drun/renderjob.h"
#include "transforms/maskpage.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CDrunRenderer : public IDrunRenderer {
public:
    CDrunRenderer(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor)
        : m_root(root), m_monitor(monitor) {
        // The manager is asked here only. Later changes to it don't reach this renderer, but
        // setPreserveBlack does.
        const shared_ptr<IColorManager> colorManager = IColorManager::create(root.get());
        m_preserveBlackText = colorManager->getPreserveBlackForText();
        m_preserveBlackGraphics = colorManager->getPreserveBlackForGraphics();
    }
    ~CDrunRenderer() override { dropInstance(); }

    void renderToFrameBuffers(const shared_ptr<IDOMNode>& content, const CRenderParameters& parameters,
                              const std::vector<CFrameBufferInfo>& planes) override {
        // No default space here: if the caller sets none, the job gets a null one.
        run(content, parameters, nullptr, [&](const Page& page, CRenderParameters& own) {
            m_instance->renderSeparatedPageToFrameBuffers(m_monitor, page, planes, own);
        });
    }

    shared_ptr<IDOMImage> render(const shared_ptr<IDOMNode>& content, const CRenderParameters& parameters,
                                 uint32_t resolution) override {
        // Checked before run, which would report a null node as errBadArguments instead.
        if (!content)
            throwError(errUndefined);
        shared_ptr<IDOMImage> image;
        run(content, parameters, rgb(), [&](const Page& page, CRenderParameters& own) {
            setSizeForResolution(own, *page, resolution);
            own.antiAliasing = 0;
            own.droppedSpots.clear();
            // The mask page is made only if alpha is wanted and some node is masked; otherwise the
            // job gets null.
            const Page mask = own.alpha && hasMaskedNode(*page) ? makeMaskPage(m_root, *page) : nullptr;
            image = m_instance->renderPageToImage(m_monitor, page, own, resolution, mask);
        });
        return image;
    }

    Images renderSeparations(const shared_ptr<IDOMNode>& content, const CRenderParameters& parameters) override {
        Images images;
        run(content, parameters, rgb(), [&](const Page& page, CRenderParameters& own) {
            setSizeForResolution(own, *page, 96);
            // Each size the caller gives replaces the one for 96, width and height separately.
            // Zero means not given.
            own.width = parameters.width ? parameters.width : own.width;
            own.height = parameters.height ? parameters.height : own.height;
            images = m_instance->renderSeparatedPage(m_monitor, page, own);
        });
        return images;
    }

    void renderToBuffer(const shared_ptr<IDOMNode>& content, const CRenderParameters& parameters, uint8_t* buffer,
                        int32_t rowStride, int32_t pixelStride, bool reverseComponents) override {
        if (!content)
            throwError(errUndefined);
        run(content, parameters, rgb(), [&](const Page& page, CRenderParameters& own) {
            // A stride of zero means tightly packed pixels: RGB with alpha gives 3 + 1 = 4. The
            // space can't be missing, as run has put in RGB by now.
            const int32_t step = pixelStride ? pixelStride : own.colorSpace->getNumComponents() + own.alpha;
            m_instance->renderPageToBuffer(m_monitor, page, {buffer, 0, rowStride, step}, reverseComponents, own);
        });
    }

    shared_ptr<IDOMImage> renderAntiAliased(const shared_ptr<IDOMNode>& content, uint32_t resolution, uint8_t factor,
                                            const Rect& rectangle) override {
        if (!content)
            throwError(errUndefined);
        CRenderParameters parameters;
        parameters.rectangle = rectangle;
        shared_ptr<IDOMImage> image;
        run(content, parameters, rgb(), [&](const Page& page, CRenderParameters& own) {
            setSizeForResolution(own, *page, resolution);
            // The sum is an unsigned int, so a factor of 255 becomes 256 and doesn't wrap to 0.
            image = m_instance->renderAntiAliasedPage(m_monitor, page, own, resolution, factor + 1u);
        });
        return image;
    }

    Images renderScreened(const shared_ptr<IDOMNode>& content, const CRenderParameters& parameters, uint32_t resolution,
                          const IHalftone& halftone, bool colorConversion) override {
        Images images;
        run(content, parameters, gray(), [&](const Page& page, CRenderParameters& own) {
            setSizeForResolution(own, *page, resolution);
            images = m_instance->renderScreenedPage(m_monitor, page, own, resolution, {halftone, colorConversion});
        });
        return images;
    }

    void renderScreenedToBuffers(const shared_ptr<IDOMNode>& content, const CRenderParameters& parameters,
                                 const std::vector<CFrameBufferInfo>& planes, const IHalftone& halftone,
                                 bool colorConversion) override {
        run(content, parameters, gray(), [&](const Page& page, CRenderParameters& own) {
            m_instance->renderScreenedPageToBuffers(m_monitor, page, planes, own, {halftone, colorConversion});
        });
    }

    void prepare() override {
        CEDLLock lock(m_lock);
        ensureDrunInstanceCreated();
    }

    void setCompressBandFiles(bool compress) override {
        CEDLLock lock(m_lock);
        // No new job is needed, since run hands this to the job before each drawing.
        m_compressBandFiles = compress;
    }
    void setTrueTypeNotDef(bool show) override {
        CEDLLock lock(m_lock);
        // With |=, setting the same value again doesn't cancel a replacement that is still due.
        m_instanceOutOfDate |= show != m_trueTypeNotDef;
        m_trueTypeNotDef = show;
    }
    void setPreserveBlack(bool text, bool graphics) override {
        CEDLLock lock(m_lock);
        m_preserveBlackText = text;
        m_preserveBlackGraphics = graphics;
    }
    void setProcessColorPassThrough(bool pass) override {
        CEDLLock lock(m_lock);
        m_processColorPassThrough = pass;
    }

private:
    using Page = shared_ptr<IDOMFixedPage>;

    shared_ptr<IDOMColorSpace> rgb() const { return IDOMColorSpaceDeviceRGB::create(m_root.get()); }
    shared_ptr<IDOMColorSpace> gray() const { return IDOMColorSpaceDeviceGray::create(m_root.get()); }

    // Calls the operation with the content as a page, and with the parameters completed.
    template<class F>
    void run(const shared_ptr<IDOMNode>& content, CRenderParameters own, const shared_ptr<IDOMColorSpace>& defaultSpace,
             F&& operation) {
        if (!content)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        ensureDrunInstanceCreated();
        m_instance->setCompressTemporaryFiles(m_compressBandFiles);
        if (!own.colorSpace)
            own.colorSpace = defaultSpace;
        // These three overwrite what the caller put into the parameters. Only the copy changes.
        own.preserveBlackText = m_preserveBlackText;
        own.preserveBlackGraphics = m_preserveBlackGraphics;
        own.processColorPassThrough = m_processColorPassThrough;
        Page page = dynamicCast<IDOMFixedPage>(content);
        // A negative width or height stands for the whole content. Zero and NaN are not less than
        // 0, so they go on to the job as they are.
        if (own.rectangle.width < 0 || own.rectangle.height < 0)
            own.rectangle = page ? Rect{0, 0, page->getWidth(), page->getHeight()} : content->getBounds(true, true);
        // This must follow the choice of the rectangle, whose size becomes that of the page.
        if (!page)
            page = makeRenderPage(*content, own.rectangle);
        try {
            operation(page, own);
        } catch (...) {
            // An engine that an error has stopped only skips input. The error may be that of a full disk, too.
            dropInstance();
            throw;
        }
    }

    void ensureDrunInstanceCreated() {
        if (m_instanceOutOfDate)
            dropInstance();
        if (m_instance)
            return;
        // The job is stored only once it is set up. If a step throws, m_instance stays empty and
        // the next call tries again.
        const shared_ptr<CRenderJob> instance = CRenderJob::beginRenderJob(m_root);
        instance->setTrueTypeNotDef(m_trueTypeNotDef);
        m_instance = instance;
        m_instanceOutOfDate = false;
    }

    void dropInstance() {
        if (!m_instance)
            return;
        try {
            m_instance->endJob();
        } catch (const std::exception&) {
            // Its errors were thrown when they came.
        }
        // Reached also when endJob has thrown a standard exception, so a failed job is never kept.
        m_instance.reset();
    }

    // A page with a copy of a node that is drawn by itself.
    shared_ptr<IDOMFixedPage> makeRenderPage(IDOMNode& content, const Rect& rectangle) {
        const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(m_root.get(), rectangle.width, rectangle.height);
        // A copy is drawn, so the caller's node stays where it is in its own tree.
        content.cloneTreeInto(m_root.get(), page);
        page->markTreeComplete();
        return page;
    }

    const shared_ptr<CDrunVexa> m_root;
    const shared_ptr<IProgressMonitor> m_monitor;

    CEDLCriticalSection m_lock; // guards what follows
    shared_ptr<CRenderJob> m_instance;
    // Set when the job was begun with another m_trueTypeNotDef; the next drawing or prepare then
    // replaces it.
    bool m_instanceOutOfDate = false;
    bool m_trueTypeNotDef = true;
    bool m_compressBandFiles = true;
    bool m_preserveBlackText = false;
    bool m_preserveBlackGraphics = false;
    bool m_processColorPassThrough = false;
};

} // namespace

shared_ptr<IDrunRenderer> IDrunRenderer::create(const shared_ptr<IDrunVexa>& root,
                                                const shared_ptr<IProgressMonitor>& monitor) {
    // The renderer needs the concrete class, so any other implementation of the interface is
    // refused.
    const auto own = dynamicCast<CDrunVexa>(root);
    if (!own)
        throwError(errUndefined);
    return new CRCObjectSingle<CDrunRenderer>(own, monitor);
}

} // namespace DrunVexa
