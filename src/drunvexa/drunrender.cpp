/*
 * Draws a page, or any other node, into the caller's planes through an engine job that is kept
 * from one call to the next. The first render begins the job; a change of the .notdef setting, or
 * an engine error or abort, makes a later render begin another. The remaining settings travel with
 * each call's parameters. One lock covers the job and the settings, so calls on one renderer run
 * one after another.
 */
#include "drunvexa/drunrender.h"

#include "drunvexa/documentobjects.h"
#include "drunvexa/drunvexa.h"

#include "common/libcmm/colormanager.h"
#include "controller/edlerror.h"
#include "dom/domgeometry.h"
#include "dom/domgroup.h"
#include "dom/dompage.h"
#include "drun/renderjob.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CDrunRenderer : public IDrunRenderer {
public:
    CDrunRenderer(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor)
        : m_root(root), m_monitor(monitor) {
        // The colour manager is asked only here, so later changes to its defaults don't reach this
        // renderer.
        const shared_ptr<IColorManager> colorManager = IColorManager::create(root.get());
        m_preserveBlackText = colorManager->getPreserveBlackForText();
        m_preserveBlackGraphics = colorManager->getPreserveBlackForGraphics();
    }
    ~CDrunRenderer() override { dropInstance(); }

    void renderToFrameBuffers(const shared_ptr<IDOMNode>& content, const CRenderParameters& parameters,
                              const std::vector<CFrameBufferInfo>& planes) override {
        if (!content)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        ensureDrunInstanceCreated();
        CRenderParameters own = parameters;
        own.preserveBlackText = m_preserveBlackText;
        own.preserveBlackGraphics = m_preserveBlackGraphics;
        own.processColorPassThrough = m_processColorPassThrough;
        shared_ptr<IDOMFixedPage> page = dynamicCast<IDOMFixedPage>(content);
        // A negative size stands for the whole page or the node's whole bounds; zero goes on as it
        // is. This comes before the next step, which sizes a temporary page from the rectangle.
        if (own.rectangle.width < 0 || own.rectangle.height < 0)
            own.rectangle = page ? Rect{0, 0, page->getWidth(), page->getHeight()} : content->getBounds(true, true);
        if (!page)
            page = makeRenderPage(*content, own.rectangle);
        try {
            m_instance->renderSeparatedPageToFrameBuffers(m_monitor, page, planes, own);
        } catch (const IEDLError& error) {
            // After an error of its own the engine only skips input.
            if (error.getErrorCode() == errRIP || error.getErrorCode() == errAborted)
                dropInstance();
            throw;
        }
    }

    void setTrueTypeNotDef(bool show) override {
        CEDLLock lock(m_lock);
        // The flag only gathers: going from true to false and back between two renders leaves it
        // set, and costs a new job.
        m_instanceOutOfDate |= show != m_trueTypeNotDef;
        m_trueTypeNotDef = show;
    }
    // The running job can stay, because the next render copies these into its parameters.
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
    void ensureDrunInstanceCreated() {
        if (m_instanceOutOfDate)
            dropInstance();
        if (m_instance)
            return;
        const shared_ptr<CRenderJob> instance = CRenderJob::beginRenderJob(m_root);
        instance->setTrueTypeNotDef(m_trueTypeNotDef);
        // The member is set last, so if a step above throws, it stays null and the next render
        // starts afresh.
        m_instance = instance;
        m_instanceOutOfDate = false;
    }

    // Callers hold the lock, except the destructor. The pointer is cleared even if endJob throws a
    // std::exception, so a failed job isn't used again.
    void dropInstance() {
        if (!m_instance)
            return;
        try {
            m_instance->endJob();
        } catch (const std::exception&) {
            // Its errors were thrown when they came.
        }
        m_instance.reset();
    }

    // A page with a copy of a node that is drawn by itself.
    shared_ptr<IDOMFixedPage> makeRenderPage(IDOMNode& content, const Rect& rectangle) {
        const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(m_root.get(), rectangle.width, rectangle.height);
        content.cloneTreeInto(m_root.get(), page);
        page->markTreeComplete();
        return page;
    }

    const shared_ptr<CDrunVexa> m_root;
    const shared_ptr<IProgressMonitor> m_monitor;

    CEDLCriticalSection m_lock; // guards what follows
    shared_ptr<CRenderJob> m_instance;
    bool m_instanceOutOfDate = false;
    bool m_trueTypeNotDef = true;
    bool m_preserveBlackText = false;
    bool m_preserveBlackGraphics = false;
    bool m_processColorPassThrough = false;
};

} // namespace

shared_ptr<IDrunRenderer> IDrunRenderer::create(const shared_ptr<IDrunVexa>& root,
                                                const shared_ptr<IProgressMonitor>& monitor) {
    return new CRCObjectSingle<CDrunRenderer>(getRoot(root), monitor);
}

} // namespace DrunVexa
