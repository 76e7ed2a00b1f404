/*
 * Walks a tree of nodes and has it painted. paintNode sends paths and text to the parts m_paths
 * and m_text, and handles groups, canvases and forms itself. Such containers enter their transform
 * and clip in m_space, paint their children through paintNodes, and leave again, so places nest
 * like the nodes. What surrounds a node is kept in m_around, which guards put back when a
 * container is done; the devices must then be told again. Groups are composited where their look
 * needs it, and painted as plain groups otherwise.
 */
#include "drun/domadapter/painter.h"

#include "dom/geometry/domgeometry.h"
#include "dom/nodes/contentdetails.h"
#include "dom/nodes/domcanvas.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyph.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolorspace.h"
#include "drun/domadapter/outputpainter.h"
#include "drun/domadapter/pixelpainter.h"
#include "rip/graphics/pagerecord.h"

#include <algorithm>
#include <vector>

namespace DIZ::domadapter {
namespace {

// XPS has canvases by the thousand. Only those with an opacity or a mask are composited, though all are isolated.
bool standsAlone(const IDOMTransparencyGroup& group) {
    return group.getIsolated() && group.getNodeType() != eNodeCanvas;
}

// A group that holds nothing but one opaque stroke around letters looks like that stroke with the group's transparency.
bool isStrokedText(IDOMTransparencyGroup& group) {
    IDOMNode* only = group.firstChild();
    if (!only || only->nextSibling() || only->getNodeType() != eNodeCharPathGroup)
        return false;
    const auto& text = static_cast<IDOMCharPathGroup&>(*only);
    // The group's mask lies in the group's coordinates. A transform of the text would come between
    // the two when the text takes over the mask.
    if (group.getOpacityMask() && text.getRenderTransform() != Matrix{})
        return false;
    const shared_ptr<IDOMPathNode> pen = text.getKind() == IDOMCharPathGroup::eStroked ? text.getStrokePath() : nullptr;
    const shared_ptr<IDOMBrush> brush = pen ? pen->getStroke() : nullptr;
    if (!brush || pen->getOpacity() != 1 || pen->getBlendMode() != eBlendNormal)
        return false;
    const int type = brush->getBrushType();
    // The range test relies on the enum listing the tiling and shading brushes one after the
    // other.
    return type == eSolidColorBrush || (type >= eTilingPatternBrush && type <= eShadingPatternType4567Brush);
}

// The glyphs of one text knock each other out. Where they don't meet, the text is written without a group, since
// pdftocairo 22.12 forgets the blend modes of marks in groups.
bool isTextOfSeparateGlyphs(IDOMTransparencyGroup& group) {
    // Each box is compared with those before it, so the limit bounds the work: 100 boxes take at
    // most 0 + 1 + ... + 99 = 4950 comparisons. One more visible node makes the answer false
    // without comparing.
    constexpr size_t mostGlyphs = 100;
    if (!group.firstChild() || group.firstChild()->getNodeType() != eNodeGlyphs)
        return false;
    std::vector<Rect> boxes;
    for (IDOMNode* node = group.firstChild(); node; node = node->nextSibling()) {
        if (node->getNodeType() == eNodeGlyphs && static_cast<IDOMGlyphs&>(*node).isInvisible())
            continue;
        const Rect box = node->getBounds(true, true);
        // The stored box is passed by value because intersectRect overwrites its first argument.
        // Boxes that merely touch along an edge have no overlap of positive size and count as
        // separate.
        const auto meets = [&box](Rect other) {
            intersectRect(other, box);
            return other.width > 0 && other.height > 0;
        };
        if (boxes.size() == mostGlyphs || std::ranges::any_of(boxes, meets))
            return false;
        boxes.push_back(box);
    }
    return true;
}

} // namespace

std::unique_ptr<CPainter> CPainter::create(rip_context* ctx) {
    CPageContext& page = *getPageContext(ctx);
    // PDF must be asked for first, since a job that writes PDF has an output, too, and would
    // otherwise get the painter for PostScript.
    if (page.writesPDF())
        return std::make_unique<CPDFPainter>(ctx, page);
    if (page.output)
        return std::make_unique<COutputPainter>(ctx, page);
    return std::make_unique<CPixelPainter>(ctx, page);
}

// m_outside is declared before the parts, so it saves the surroundings before anything here
// changes them, and restores them after the parts are destroyed. The parts are built in the order
// of their declaration, which lets each take references to those before it.
CPainter::CPainter(rip_context* ctx, CPageContext& page)
    : CPainterPart(ctx, page), m_outside(page.around), m_space(ctx, page), m_colors(ctx, page),
      m_brushes(ctx, page, m_space, m_colors), m_images(ctx, page, m_space, m_colors, m_brushes),
      m_captures(ctx, page, m_space, m_colors),
      m_compositing(ctx, page, m_space, m_colors, m_brushes, m_captures, *this),
      m_paths(ctx, page, m_space, m_colors, m_brushes, m_images, m_captures, m_compositing, *this),
      m_text(ctx, page, m_space, m_colors, m_brushes, m_compositing, m_paths, *this) {
    m_around.keepsColor = m_around.isInTranslucentGroup = m_around.overprintIsSearched = false;
}

// Without an end, the run goes on to the last sibling. `first` may be null, too: childless
// containers and nodes that paint nothing come here with it.
CPaintTask CPainter::paintNodes(IDOMNode* first) { return paintRun(first, nullptr); }

CPaintTask CPainter::paintWithDeviceFunctions(IDOMNode& node) {
    // The device functions go into the graphics state, so a push and a pop around the mark keep
    // them from the marks that follow.
    check(gs_push(m_ctx));
    co_await m_colors.setDeviceFunctions(node);
    if (node.getNodeType() == eNodePath)
        co_await m_paths.paintPath(static_cast<IDOMPathNode&>(node));
    else
        co_await m_text.paintGlyphs(static_cast<IDOMGlyphs&>(node));
    co_await engine(gs_pop(m_ctx));
}

CPaintTask CPainter::paintMark(IDOMNode& node) {
    if (m_colors.hasDeviceFunctions(node))
        return paintWithDeviceFunctions(node);
    if (node.getNodeType() == eNodeGlyphs)
        return m_text.paintGlyphs(static_cast<IDOMGlyphs&>(node));
    return m_paths.paintPath(static_cast<IDOMPathNode&>(node));
}

// This is no coroutine: the tolerances are set when it is called, and the returned task does the
// painting. Await a task before calling this for the next node, or the first would be painted with
// the tolerances of the second.
CPaintTask CPainter::paintNode(IDOMNode& node) {
    switch (node.getNodeType()) {
    case eNodePath:
    case eNodeGlyphs:
        m_space.setTolerances(node);
        return paintMark(node);
    case eNodeCharPathGroup:
        m_space.setTolerances(node);
        return m_text.paintCharPathGroup(static_cast<IDOMCharPathGroup&>(node));
    case eNodeGroup:
        m_space.setTolerances(node); // for its clip
        return paintTagged(static_cast<IDOMGroup&>(node));
    case eNodeTransparencyGroup:
        m_space.setTolerances(node);
        return paintTransparencyGroup(static_cast<IDOMTransparencyGroup&>(node));
    case eNodeCanvas:
        m_space.setTolerances(node);
        return paintCanvas(static_cast<IDOMCanvas&>(node));
    case eNodeFormInstance:
        return paintFormInstance(static_cast<IDOMFormInstance&>(node));
    case eNodeGlyph:
        return m_text.paintGlyphContent(static_cast<IDOMGlyph&>(node));
    default: // a visual root, or a node that paints nothing
        return paintNodes(node.getNodeType() == eNodeVisualRoot ? node.firstChild() : nullptr);
    }
}

// ----- groups

bool CPainter::isHidden(IDOMGroup& group) const {
    if (!group.hasChildren() || m_space.clipIsEmpty())
        return true;
    // Printed tables clip each of their cells by itself, and a band shows few of them.
    if (const shared_ptr<IDOMPathGeometry> clip = m_page.output ? nullptr : group.getClip()) {
        // The group hasn't been entered yet, so its clip must be taken through its own transform
        // before it can be compared with the clip in force.
        Rect bounds = clip->getBounds(true);
        transformRectBounds(group.getRenderTransform(), bounds);
        if (m_space.isOutsideClip(bounds))
            return true;
    }
    if (!m_page.isVisible)
        return false;
    const shared_ptr<DrunVexa::IOptionalContentDetails> details = group.getOptionalContentDetails();
    return details && m_page.hides(*details);
}

// Plain groups come through here, so that a derived painter can put something around paintGroup.
// Transparency groups that aren't composited call paintGroup directly.
CPaintTask CPainter::paintTagged(IDOMGroup& group) { return paintGroup(group); }

CPaintTask CPainter::paintGroup(IDOMGroup& group) {
    if (isHidden(group))
        co_return;
    // Nothing may return between enter and leave, as no destructor undoes the place. The clip is
    // asked again because isHidden saw it without the group's own, and compared no more than
    // bounds.
    const CPlace place = m_space.enter(group.getRenderTransform(), group.getClip());
    if (!m_space.clipIsEmpty())
        co_await paintNodes(group.firstChild());
    co_await m_space.leave(place);
}

// The edges of marks are soft where an output averages several pixels, unless the canvas asks for others. Those of a
// pattern's cell stay soft, since hard ones would leave gaps between the tiles.
CPaintTask CPainter::paintCanvas(IDOMCanvas& canvas) {
    const page_params* device = state().page_device;
    const bool hardens = !m_page.output && !m_around.isInCell && canvas.getEdgeMode() == eEdgeAliased && device &&
                         device->band_granule > 1;
    {
        const CSurroundingsGuard around(m_around);
        // Hardness is only added, so a canvas within an aliased one can't soften its edges again.
        // The guard's block ends before the second sendHardEdges, which thus sends the setting
        // from outside the canvas.
        m_around.hardEdges |= hardens;
        sendHardEdges();
        co_await paintTransparencyGroup(canvas);
    }
    sendHardEdges();
}

CPaintTask CPainter::paintTransparencyGroup(IDOMTransparencyGroup& group) {
    const float opacity = group.getOpacity();
    if ((opacity == 0 && m_around.dropsClearMarks()) || isHidden(group))
        co_return;
    const bool isSeparateText = group.getKnockout() && m_page.writesPDF() && isTextOfSeparateGlyphs(group);
    const bool knockout = group.getKnockout() && !isSeparateText;
    // A canvas with opacity 1, normal blending and no mask is plain and goes to paintGroup; with
    // opacity 0.5 it is composited. Within a knockout group nothing counts as plain: without a
    // group of its own, its marks would knock out one another instead of acting as one.
    const bool plain = opacity == 1 && group.getBlendMode() == eBlendNormal && !knockout && !m_around.knockout &&
                       !group.getOpacityMask();
    const bool staysAGroup = m_page.writesPDF() && group.getNodeType() == eNodeTransparencyGroup && !isSeparateText;
    if (!m_page.pageHasTransparency || (plain && !standsAlone(group) && !staysAGroup)) {
        co_await paintGroup(group);
        co_return;
    }
    const CPlace place = m_space.enter(group.getRenderTransform(), group.getClip());
    // Plots have such objects by the thousand, and pdftocairo 22.12 forgets blend modes within groups.
    const ps_owner object = m_paths.outlineOfObject(group);
    if (m_page.writesPDF() && isStrokedText(group)) {
        // Readers that know text which is filled and stroked at once find it only without a group between the two.
        if (!m_space.clipIsEmpty()) {
            auto& text = static_cast<IDOMCharPathGroup&>(*group.firstChild());
            // The text is painted without going through paintNode, which would have set its
            // tolerances. The cast holds because isStrokedText has checked the only child.
            m_space.setTolerances(text);
            co_await m_text.paintCharPathGroup(text, &group);
        }
    } else if (object) {
        co_await m_paths.writeObject(group, object);
    } else if (!m_space.clipIsEmpty()) {
        co_await paintComposited(group, knockout);
        // The guard in paintComposited has restored the surroundings by now, so this sends the
        // transparency that holds for the next sibling.
        sendTransparency();
    }
    co_await m_space.leave(place);
}

CPaintTask CPainter::paintComposited(IDOMTransparencyGroup& group, bool knockout) {
    const CSurroundingsGuard around(m_around);
    const shared_ptr<IDOMBrush> mask = group.getOpacityMask();
    // The group is composited with these...
    const Rect bounds = group.getBounds(false, true);
    co_await m_compositing.setNodeTransparency(group.getOpacity(), group.getBlendMode(), mask, bounds, &group);
    const CColorManagement management{group.getRenderingIntent(), group.getBlackPointCompensation()};
    if (m_page.output)
        m_colors.setRenderingIntent(management, nullptr);
    // ... and its content among itself.
    tr_group_params params{.flags = (group.getIsolated() ? tr_group_isolated : 0) | (knockout ? tr_group_knockout : 0)};
    const shared_ptr<IDOMColorSpace> space = m_colors.getBlendingSpace(group);
    // A group that isn't isolated blends with what lies beneath it, and so stays in the space of
    // its surroundings.
    if (space && group.getIsolated() && !m_page.keepsInks) {
        co_await m_compositing.blendIn(space, params, group);
        // This is a plain pointer. The local `space` keeps the object alive while the content is
        // painted, and the guard then puts the former pointer back.
        m_around.blendingSpace = space.get();
        if (space->getNumComponents() == 1)
            params.flags |= tr_group_converts;
    }
    if ((standsAlone(group) || knockout) && m_compositing.confinesOverprint(group))
        params.flags |= tr_group_converts;
    m_compositing.beginGroup(params, bounds);
    // The flags are raised after the group has begun, since they describe what surrounds its
    // content, not the group itself. An inner group can't lower them; the guard does that at the
    // end.
    m_around.knockout |= knockout;
    m_around.isInTranslucentGroup |= group.getOpacity() != 1 || group.getBlendMode() != eBlendNormal || mask;
    co_await paintNodes(group.firstChild());
    // A finished group is converted to the space around it with its own intent, not with that of its last mark.
    if (!m_page.output && params.space >= 0)
        m_colors.setRenderingIntent(management, nullptr);
    co_await m_compositing.endGroup();
}

// ----- forms

CPaintTask CPainter::paintFormInstance(IDOMFormInstance& instance) {
    const shared_ptr<IDOMForm> form = instance.getForm();
    const float opacity = instance.getOpacity();
    if (!form || !form->hasChildren() || (opacity == 0 && m_around.dropsClearMarks()))
        co_return;
    const Rect bounds = form->getBounds(false, true);
    if (bounds.isEmpty())
        co_return;
    // `open` takes the form off the set when this instance is done. So a form may be placed many
    // times side by side, and just one met again inside its own content is left out.
    const COpenContent open(m_page.openContents, *form);
    if (open.isWithinItself()) {
        reportMissing("a form that places itself");
        co_return;
    }
    Rect placed = bounds;
    // The form's matrix applies first, then the instance's transform, as with the two places
    // entered below. If the matrix doubles and the transform moves by 100, a box from 0 to 10
    // lands at 100 to 120.
    transformRectBounds(concat(form->getMatrix(), instance.getRenderTransform()), placed);
    if (m_space.isOutsideClip(placed))
        co_return;
    const shared_ptr<IDOMBrush> mask = instance.getOpacityMask();
    // The opacity, blend mode and mask belong to the instance, so they are set up in its
    // coordinates, before the form's matrix is entered.
    const CPlace outer = m_space.enter(instance.getRenderTransform(), nullptr);
    const bool composited =
        m_page.pageHasTransparency && (opacity != 1 || instance.getBlendMode() != eBlendNormal || mask);
    {
        const CSurroundingsGuard around(m_around);
        if (composited) {
            co_await m_compositing.setNodeTransparency(opacity, instance.getBlendMode(), mask,
                                                       instance.getBounds(false, true), &instance);
            m_compositing.beginGroup({});
            m_around.isInTranslucentGroup = true;
        }
        // The form is clipped to its bounds. If the box is loose, it stays null, and the place is
        // entered without a clip.
        shared_ptr<IDOMPathGeometry> box;
        if (!m_space.isLooseBox(*form, bounds))
            box = IDOMPathGeometry::createFromRect(m_page.factory, bounds);
        const CPlace inner = m_space.enter(form->getMatrix(), box);
        if (!m_space.clipIsEmpty())
            co_await paintNodes(form->firstChild());
        // The inner place was entered within the group, so it is left before the group ends. The
        // outer one was entered before the group and is left last.
        co_await m_space.leave(inner);
        if (composited)
            co_await m_compositing.endGroup();
    }
    // This waits for the end of the block, where the guard restores the surroundings. Without a
    // group, no transparency was set here that would need replacing.
    if (composited)
        sendTransparency();
    co_await m_space.leave(outer);
}

} // namespace DIZ::domadapter
