#include "drun/domadapter/pixelpainter.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/dompage.h"
#include "drun/engineterms.h"

namespace DIZ::domadapter {
namespace {

// Other failures tell of the run: painting can't go on, or would do no better with the next mark.
bool isFaultOfContent(rip_status status) {
    return status == rip_status::limitcheck || status == rip_status::rangecheck || status == rip_status::typecheck ||
           status == rip_status::undefinedresult;
}

const char* describeFault(const IDOMNode& node) {
    switch (node.getNodeType()) {
    case eNodePath:
        return "a faulty shape";
    case eNodeGlyphs:
    case eNodeCharPathGroup:
        return "faulty text";
    default:
        return "a faulty group";
    }
}

} // namespace

CPaintTask CPixelPainter::paintPage(IDOMFixedPage& page) {
    releaseIdleFonts(m_ctx);
    ++m_page.drawingsBegun;
    m_page.usedImages.clear();
    const shared_ptr<IDOMTransparencyGroup> group = page.getPageGroup();
    const bool knockout = group && group->getKnockout();
    shared_ptr<IDOMColorSpace> blendingSpace = group ? m_colors.getBlendingSpace(*group) : nullptr;
    if (!blendingSpace)
        blendingSpace = m_page.defaultBlendingSpace;
    m_around = {.blendingSpace = blendingSpace.get(), .knockout = knockout && m_page.pageHasTransparency};
    m_page.sentHardEdges = false;
    m_page.blackPointCompensation = eBPCNone;
    sendTransparency(true);
    tr_group_params params{.flags = tr_group_isolated | (knockout ? tr_group_knockout : 0)};
    if (!m_page.pageHasTransparency)
        params.flags |= tr_group_opaque;
    if (m_around.knockout && m_compositing.confinesOverprint(page))
        params.flags |= tr_group_converts;
    if (blendingSpace && !m_page.keepsInks)
        co_await m_compositing.blendIn(blendingSpace, params, page);
    m_compositing.beginGroup(params);
    resetTransparency();
    const CPageView* view = m_page.view ? &*m_page.view : nullptr;
    m_space.setPaper(view ? view->width : page.getWidth(), view ? view->height : page.getHeight());
    const CPlace place = m_space.enter(
        Matrix(), view && view->window ? IDOMPathGeometry::createFromRect(m_page.factory, *view->window) : nullptr);
    m_space.setWindow();
    if (view)
        m_space.concatTransform(view->matrix);
    Matrix pixelsToUnits;
    const bool invertible = invertMatrix(toMatrix(state().ctm), pixelsToUnits);
    m_page.pixelsToUnits = m_page.solidHairlines && invertible ? std::optional(pixelsToUnits) : std::nullopt;
    co_await paintNodes(page.firstChild());
    co_await m_space.leave(place);
    m_colors.setRenderingIntent({}, nullptr); // The marks have left theirs, and the page's colours are converted now.
    co_await m_compositing.endGroup();
}

struct CPixelPainter::CEngineState {
    const gstate* saved;
    int operands;
    size_t openGroups;
    rip_matrix userToDevice;
};

// Closes what the node left open, the innermost first.
CPaintTask CPixelPainter::abandonNode(const CEngineState& before) {
    co_await m_compositing.abandonGroups(before.openGroups);
    while (state().saved != before.saved)
        co_await engine(gs_pop(m_ctx));
    if (const int left = ps_operand_count(m_ctx) - before.operands; left > 0)
        ps_pop(m_ctx, left);
    m_space.setTransform(before.userToDevice);
    sendHardEdges();
    sendTransparency(true);
}

CPaintTask CPixelPainter::paintRun(IDOMNode* node, IDOMNode* end) {
    for (; node != end; node = node->nextSibling()) {
        countNode();
        // A faulty node costs only itself. What lies in a group has its own turn here, so a group fails only if it
        // can't be set up or composited.
        const CEngineState before{state().saved, ps_operand_count(m_ctx), m_compositing.countOpenGroups(),
                                  state().user_ctm};
        bool isFaulty = false;
        try {
            const CSurroundingsGuard around(m_around);
            co_await paintNode(*node);
        } catch (const CEngineFailure& failure) {
            if (!isFaultOfContent(failure.status))
                throw;
            isFaulty = true;
        } catch (const IEDLError& error) {
            if (isFatal(error))
                throw;
            dizDebugMessage("paintNode", error.what());
            isFaulty = true;
        }
        if (isFaulty) {
            reportLoss(lossOfLook, describeFault(*node));
            co_await abandonNode(before);
        }
    }
}

// The cell is played once for each tile, and not at all where none is seen. So it leaves the devices as it found them.
CPaintTask CPixelPainter::paintCell(IDOMNode& cell) {
    const eBlackPointCompensation before = m_page.blackPointCompensation;
    co_await paintNodes(&cell);
    if (before != eBPCNone)
        m_colors.setRenderingIntent({eIntentNone, before}, nullptr);
}

} // namespace DIZ::domadapter
