#include "drun/domadapter/paths.h"

#include "common/libstroker/stroker.h"
#include "controller/values/edlhash.h"
#include "dom/domhashing.h"
#include "dom/domproperties.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domopacity.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/pathlook.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domimagebrush.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/paint/domvisualbrush.h"
#include "drun/domadapter/brushmasks.h"
#include "drun/domadapter/enginevalues.h"
#include "drun/domadapter/outputstate.h"
#include "drun/domadapter/printerpixels.h"
#include "drun/domdv/formcomparison.h"
#include "drun/engineterms.h"
#include "rip/graphics/path.h"
#include "rip/graphics/pathuse.h"
#include "rip/graphics/transparency.h"
#include "rip/page/pagerender.h"

#include <algorithm>
#include <cmath>

namespace DIZ::domadapter {
namespace {

// With flat caps, nothing shows of a dash without a length, but the engine draws a hair across the line there. This
// makes one gap of those around it. Some dash must have a length.
void leaveOutDots(CEDLVector<double>& dashes, double& offset) {
    const size_t count = dashes.size() % 2 ? dashes.size() * 2 : dashes.size();
    const auto length = [&](size_t i) { return dashes[static_cast<uint32_t>(i % dashes.size())]; };
    size_t first = 0;
    for (; !(length(first) > 0); first += 2)
        offset -= length(first + 1);
    CEDLVector<double> joined;
    for (size_t i = first; i < first + count; i += 2) {
        if (length(i) > 0) {
            joined.push_back(length(i));
            joined.push_back(length(i + 1));
        } else {
            joined.back() += length(i + 1);
        }
    }
    dashes = joined;
}

// Keeps the stroke parameters out of what follows.
void setStrokeParameters(rip_context* ctx, const IDOMPathNode& path, int32_t cap) {
    const CDOMPathStyle& style = path.getLook().style.get();
    gstate& gs = *ctx->gs;
    static constexpr uint32_t caps[] = {0, 2, 1}, joins[] = {0, 2, 1}; // flat, square, round; miter, bevel, round
    const int32_t join = style.lineJoin;
    gs.paint_flags &= ~uint32_t{paint_line_cap | paint_line_join | paint_stroke_adjust};
    gs.paint_flags |= caps[std::clamp(cap, 0, 2)] << 4 | joins[std::clamp(join, 0, 2)] << 6;
    if (style.adjusted)
        gs.paint_flags |= paint_stroke_adjust;
    const double thickness = style.thickness;
    gs.half_line_width = static_cast<float>(thickness / 2);
    if (const std::optional<Matrix>& toUnits = getPageContext(ctx)->pixelsToUnits; toUnits && thickness == 0)
        gs.half_line_width = static_cast<float>(getSolidHairlineThickness(concat(toMatrix(gs.ctm), *toUnits)) / 2);
    gs.miter_limit = static_cast<float>(std::max(style.miterLimit, 1.0));

    const double unit = thickness > 0 ? thickness : 1;
    CEDLVector<double> dashes = style.isDashed() ? style.dashes : CEDLVector<double>();
    // The engine refuses a dash pattern of no length, which stands for a solid line.
    if (std::ranges::none_of(dashes, [unit](double length) { return static_cast<float>(length * unit) > 0; }))
        dashes.clear();
    double start = style.dashOffset;
    if (cap == eCapFlat && style.miterStyle != eMiterBeveled && !dashes.empty() && !areDots(dashes))
        leaveOutDots(dashes, start);
    if (dashes.empty() && !gs.dash) {
        gs_stroke_margin(&gs);
        return;
    }
    ps_array* lengths = ps_array_new(ctx, dashes.size(), 0);
    if (!lengths)
        throw CEngineFailure{rip_status::VMerror};
    const ps_holder held(ctx, lengths);
    // A dash of this length never ends on a page. The engine refuses lengths and offsets that are no finite floats.
    constexpr double longest = 1e30;
    for (size_t i = 0; i < dashes.size(); ++i)
        lengths->items[i] = ps_value::of_real(static_cast<float>(std::min(dashes[i] * unit, longest)));
    const double offset = std::clamp(start * unit, -longest, longest);
    check(gs_setdash(ctx, lengths, static_cast<float>(offset)));
    gs_stroke_margin(&gs);
}

// The engine knows one kind of cap for a stroke. XPS clips mitres where the engine bevels them, and a line without a
// length is a square there if its caps are, where the engine draws nothing.
bool engineCanStroke(const IDOMPathNode& path, const CDOMPointsList& elements, bool draws) {
    const CDOMPathStyle& style = path.getLook().style.get();
    const int32_t cap = style.startLineCap;
    if (cap != style.endLineCap || cap == eCapTriangle || (style.isDashed() && style.dashCap != cap))
        return false;
    if (hasUnstrokedSegments(elements))
        return false;
    if (style.miterStyle == eMiterBeveled)
        return true;
    if ((cap == eCapSquare && hasPoints(elements)) || (cap == eCapFlat && areDots(style.dashes)))
        return false;
    // The engine draws curves as lines, which may form a sharper corner. It would then bevel one that is within the
    // limit.
    constexpr double lineStraysFromCurve = 0.2; // radians
    return !strokeAffectedByMiterLimit(path, draws ? lineStraysFromCurve : 0);
}

// The space of the second mask lies within that of the first.
bool isSameMask(const shared_ptr<IDOMBrush>& first, const shared_ptr<IDOMBrush>& second, const Matrix& secondSpace) {
    if (!first || !second)
        return first == second;
    const auto* a = dynamic_cast<const IDOMSoftMaskBrush*>(first.get());
    const auto* b = dynamic_cast<const IDOMSoftMaskBrush*>(second.get());
    return a && b && a->getTransparencyGroup() == b->getTransparencyGroup() && a->getMaskType() == b->getMaskType() &&
           a->getTransferFunction() == b->getTransferFunction() && a->getBackdropColor() == b->getBackdropColor() &&
           a->getOpacity() == b->getOpacity() &&
           DrunVexa::isNear(a->getTransform(), concat(b->getTransform(), secondSpace));
}

// Ghostscript 10.0 paints with one opacity where one operator fills and strokes. But pdftocairo 22.12 and Firefox 153
// forget the blend modes of marks in groups, which shows more.
bool isOneObject(const IDOMPathNode& filled, const IDOMPathNode& stroked) {
    const shared_ptr<IDOMBrush> fill = filled.getFill(), stroke = stroked.getStroke();
    if (!fill || !stroke || filled.getStroke() || stroked.getFill() || fill->getBrushType() != eSolidColorBrush ||
        stroke->getBrushType() != eSolidColorBrush)
        return false;
    const float fillOpacity = fill->getOpacity() * getColorAlpha(*fill);
    const float strokeOpacity = stroke->getOpacity() * getColorAlpha(*stroke);
    return fillOpacity > 0 && strokeOpacity > 0 &&
           (fillOpacity == strokeOpacity || filled.getBlendMode() != eBlendNormal) && filled.getOpacity() > 0 &&
           filled.getOpacity() == stroked.getOpacity() &&
           (stroked.getStrokeThickness() != 0 || stroked.getThinStroke()) && !filled.getClip() && !stroked.getClip() &&
           !filled.getFillOverprint() && !stroked.getStrokeOverprint() && filled.getRenderTransform() == Matrix() &&
           filled.getBlendMode() == stroked.getBlendMode() && filled.getRenderingIntent() != eIntentNone &&
           filled.getRenderingIntent() == stroked.getRenderingIntent() &&
           filled.getBlackPointCompensation() == stroked.getBlackPointCompensation() &&
           isPropertySet(filled, "AlphaIsShape", false) == isPropertySet(stroked, "AlphaIsShape", false) &&
           isSameMask(filled.getOpacityMask(), stroked.getOpacityMask(), stroked.getRenderTransform());
}

// A line of more elements counts as long.
constexpr uint32_t longLine = 3000;

// Returns whole figures of a long line, and moves `next` from the first of them to the one behind them.
CDOMPointsList takeFigures(const CDOMPointsList& elements, uint32_t& next) {
    CDOMPointsList figures;
    do
        figures.append(elements[next++]);
    while (next < elements.size() && (figures.size() < longLine || elements.kind(next) != eMoveTo));
    return figures;
}

} // namespace

ps_owner<rip_path*> CPaths::outlineOfObject(IDOMTransparencyGroup& group) {
    IDOMNode *const first = group.firstChild(), *const second = first ? first->nextSibling() : nullptr;
    if (!m_page.writesPDF() || m_around.keepsColor || m_space.clipIsEmpty() || !group.getKnockout() ||
        group.getIsolated() || group.getOpacity() != 1 || group.getBlendMode() != eBlendNormal ||
        group.getOpacityMask() || !second || second->nextSibling() || first->getNodeType() != eNodePath ||
        second->getNodeType() != eNodePath || m_colors.hasDeviceFunctions(*first) ||
        m_colors.hasDeviceFunctions(*second))
        return {};
    // pdftocairo 22.12 draws a knockout group rightly, but not such an operator. What the source has as a group stays
    // one.
    if (PValue source; group.hasProperties() && group.getProperty(nodekey::objectRef, source))
        return {};
    auto &filled = static_cast<IDOMPathNode&>(*first), &stroked = static_cast<IDOMPathNode&>(*second);
    const shared_ptr<IDOMPathGeometry> filledShape = filled.getGeometry(), strokedShape = stroked.getGeometry();
    if (!filledShape || !strokedShape || !isOneObject(filled, stroked) ||
        !engineCanStroke(stroked, getSimpleElements(*strokedShape, false), false))
        return {};
    ps_owner fill = m_space.makePath(*filledShape, true);
    const rip_matrix outside = state().user_ctm;
    m_space.concatTransform(stroked.getRenderTransform());
    const ps_owner line = m_space.makePath(*strokedShape, false);
    m_space.setTransform(outside);
    if (!fill || !line || !path_alike(fill, line))
        return {};
    return fill;
}

// The stroke follows the outline of the fill and shares its transparency, so that the two become one operator.
CPaintTask CPaths::writeObject(IDOMTransparencyGroup& group, rip_path* outline) {
    auto& filled = static_cast<IDOMPathNode&>(*group.firstChild());
    auto& stroked = static_cast<IDOMPathNode&>(*filled.nextSibling());
    const tr_params outside = m_around.transparency;
    m_space.setTolerances(filled);
    co_await m_compositing.setNodeTransparency(filled.getOpacity(), filled.getBlendMode(), filled.getOpacityMask(),
                                               group.getBounds(false, true), &filled);
    const tr_params marks = m_around.transparency;
    tr_group_params object{.flags = tr_group_of_object};
    check(dev_ask<control::group_begin>(m_ctx, object));
    co_await m_colors.setOverprint(false, false);
    eBrushUse use = eBrushUse::paint;
    co_await m_brushes.setBrush(*filled.getFill(), colorManagementOf(filled), use);
    sendTransparency();
    const bool isEvenOdd = filled.getGeometry()->getFillRule() == eFillEvenOdd;
    co_await engine(send_filled_path(m_ctx, outline, isEvenOdd ? fill_rule::evenodd : fill_rule::nonzero));
    m_around.transparency = marks;
    const CPlace place = m_space.enter(stroked.getRenderTransform(), nullptr);
    co_await strokeOutline(stroked, *stroked.getStroke(), outline);
    co_await m_space.leave(place);
    check(dev_ask<control::group_end>(m_ctx, no_mask));
    restoreTransparency(outside);
}

shared_ptr<IDOMNode> CPaths::evenOut(IDOMPathNode& path) {
    if (!m_page.pixelsToUnits || state().ctm_inv_det == 0)
        return nullptr;
    const Matrix toPage = concat(toMatrix(state().ctm), *m_page.pixelsToUnits);
    const bool isBounded = state().clip && state().clip->flags & path_box_valid;
    Rect seen = m_space.clipBounds();
    transformRectBounds(toPage, seen);
    return evenOutHairline(m_page.factory, path, toPage, isBounded ? &seen : nullptr);
}

CPaintTask CPaths::paintPath(IDOMPathNode& path) { return isResource(path) ? writeResource(path) : paintShape(path); }

CPaintTask CPaths::paintShape(IDOMPathNode& path) {
    if (m_space.clipIsEmpty())
        co_return;
    // A band leaves most paths out, so this comes first.
    const Rect bounds = path.getBounds(false, true);
    Rect placed = bounds;
    const CDOMPathLook& look = path.getLook();
    transformRectBounds(look.renderTransform.get(), placed);
    if (m_space.isOutsideClip(placed))
        co_return;
    const CDOMPathStyle& style = look.style.get();
    const float opacity = style.opacity;
    if (opacity == 0 && m_around.dropsClearMarks())
        co_return;
    IDOMPathGeometry* const geometry = look.geometry.get();
    // Threads that count references to one brush hold each other up. So those of the path are borrowed, and only what
    // takes their place is kept here.
    IDOMBrush *fill = look.fill.get(), *stroke = look.stroke.get();
    shared_ptr<IDOMBrush> otherFill, otherStroke;
    if (fill && m_brushes.leavesOut(*fill))
        fill = nullptr;
    const bool hasPen = style.thickness != 0 || style.thin;
    if (stroke && (!hasPen || m_brushes.leavesOut(*stroke)))
        stroke = nullptr;
    if (!geometry || (!fill && !stroke))
        co_return;
    if (const shared_ptr<IDOMNode> even = evenOut(path)) {
        co_await m_nodes.paintNode(*even);
        co_return;
    }

    const CPlace place = m_space.enter(look.renderTransform.get(), style.clip);
    if (!m_space.clipIsEmpty() && (stroke || !m_space.isBesidePaper(bounds))) {
        if (!m_page.output && hasPrinterPixels(path)) {
            const Matrix toDevice = toMatrix(state().ctm);
            otherFill = averagePrinterPixels(m_page.factory, fill, toDevice, m_space.clipBounds());
            otherStroke = averagePrinterPixels(m_page.factory, stroke, toDevice, m_space.clipBounds());
            fill = otherFill.get();
            stroke = otherStroke.get();
        }
        const shared_ptr<IDOMBrush>& mask = style.opacityMask;
        const tr_params outside = m_around.transparency;
        co_await m_compositing.setNodeTransparency(opacity, style.blendMode, mask, bounds, &path);
        // Fill and stroke are composited as one.
        const bool plain = opacity == 1 && style.blendMode == eBlendNormal && !mask && !m_around.knockout;
        const auto splits = [&](IDOMBrush* brush) {
            if (!brush || !mask)
                return false;
            // PDF would let the mask of an image, too, replace the node's.
            return brushNeedsMask(m_page.factory, *brush) ||
                   (m_page.writesPDF() && isMaskedImage(m_page.factory, *brush));
        };
        const bool grouped =
            m_page.pageHasTransparency && ((fill && stroke && !plain) || splits(fill) || splits(stroke) ||
                                           m_compositing.masksGroup(mask, stroke ? nullptr : fill));
        if (grouped)
            m_compositing.beginGroup({}, bounds);
        const tr_params marks = m_around.transparency;
        const bool hardEdges = m_around.hardEdges;
        // Returns whether the shape needs a clip. The marks that a brush shows have edges of their own.
        const auto setEdges = [&](const IDOMBrush& brush) {
            m_around.hardEdges = hardEdges && brush.getBrushType() != eVisualBrush;
            sendHardEdges();
            return hardEdges && !m_around.isInCell && brush.getBrushType() != eSolidColorBrush &&
                   state().ctm_inv_det != 0;
        };
        if (fill) {
            if (fill->getBrushType() != eSolidColorBrush) {
                otherFill = fill;
                co_await m_compositing.splitBrush(otherFill, bounds);
                fill = otherFill.get();
            }
            co_await fillPath(path, *fill, *geometry, setEdges(*fill));
            m_around.transparency = marks;
        }
        if (stroke) {
            if (stroke->getBrushType() != eSolidColorBrush) {
                otherStroke = stroke;
                co_await m_compositing.splitBrush(otherStroke, bounds);
                otherStroke = m_brushes.fitToMark(otherStroke, bounds);
                stroke = otherStroke.get();
            }
            co_await strokePath(path, *stroke, *geometry, setEdges(*stroke));
        }
        m_around.hardEdges = hardEdges;
        sendHardEdges();
        if (grouped)
            co_await m_compositing.endGroup();
        restoreTransparency(outside);
    }
    co_await m_space.leave(place);
}

CPaintTask CPaths::fillPath(IDOMPathNode& path, IDOMBrush& brush, IDOMPathGeometry& geometry, bool hardens) {
    const ps_owner outline = m_space.makePath(geometry, true);
    if (!outline)
        co_return;
    if (const shared_ptr<IDOMBrush> single = m_brushes.singleTileOf(*outline, brush)) {
        co_await fillPath(path, *single, geometry, hardens);
        co_return;
    }
    if (hardens && !m_space.enclosesImage(*outline, brush)) {
        co_await fillHardShape(path, brush, outline,
                               geometry.getFillRule() == eFillEvenOdd ? fill_rule::evenodd : fill_rule::nonzero);
        co_return;
    }
    if (showsOnce(brush)) { // it is drawn into the shape
        if (isDegenerate(brush))
            co_return;
        const bool cuts = m_space.clipChanges(*outline) && !m_space.enclosesImage(*outline, brush);
        if (cuts || brush.getBrushType() == eVisualBrush) {
            check(gs_push(m_ctx));
            m_space.clip(outline, geometry.getFillRule());
        }
        m_around.transparency.fill_alpha *= brush.getOpacity();
        m_around.transparency.stroke_alpha *= brush.getOpacity();
        co_await m_colors.setOverprint(path.getFillOverprint(), path.getOverprintMode());
        if (brush.getBrushType() == eVisualBrush)
            co_await paintVisual(static_cast<IDOMVisualBrush&>(brush));
        else if (!m_space.clipIsEmpty())
            co_await m_images.paintImage(static_cast<IDOMImageBrush&>(brush), colorManagementOf(path));
        if (cuts || brush.getBrushType() == eVisualBrush)
            co_await engine(gs_pop(m_ctx));
        co_return;
    }
    co_await sendOutline(path, brush, outline,
                         geometry.getFillRule() == eFillEvenOdd ? fill_rule::evenodd : fill_rule::nonzero, true);
}

CPaintTask CPaths::sendOutline(IDOMPathNode& path, IDOMBrush& brush, rip_path* outline, fill_rule rule, bool isFill,
                               rip_path* beyondPen) {
    const CDOMPathStyle& style = path.getLook().style.get();
    co_await m_colors.setOverprint(isFill ? style.fillOverprint : style.strokeOverprint, style.overprintMode);
    eBrushUse use = eBrushUse::paint;
    const bool isStroked = rule == fill_rule::stroke;
    const device_box& box = outline->box;
    const double reachX = isStroked ? state().stroke_margin_x : 0, reachY = isStroked ? state().stroke_margin_y : 0;
    Rect area{box.x0 - reachX, box.y0 - reachY, box.x1 - box.x0 + 2 * reachX, box.y1 - box.y0 + 2 * reachY};
    if (beyondPen) {
        const device_box& more = beyondPen->box;
        uniteRect(area, {more.x0, more.y0, more.x1 - more.x0, more.y1 - more.y0});
    }
    co_await m_brushes.setBrush(brush, colorManagementOf(path), use, area);
    if (use == eBrushUse::nothing)
        co_return;
    sendTransparency();
    // The two parts of a stroke would show through each other, also where only the brush is translucent.
    const bool knocksOut = beyondPen && m_page.pageHasTransparency && brush.getBrushType() != eSolidColorBrush;
    const bool grouped = m_compositing.isWrittenAsGroup(brush, isFill) || knocksOut || (beyondPen && isComposited());
    if (grouped) // The stroked outline may be that of a text, which the path knows nothing of.
        m_compositing.beginGroup({.flags = knocksOut ? tr_group_knockout : 0},
                                 isStroked ? emptyRect : path.getBounds(false, true));
    const rip_status status =
        isStroked ? send_stroked_path(m_ctx, outline, fill_rule::nonzero) : send_filled_path(m_ctx, outline, rule);
    co_await engine(status);
    if (beyondPen)
        co_await engine(send_filled_path(m_ctx, beyondPen, fill_rule::nonzero));
    if (grouped)
        co_await m_compositing.endGroup();
}

CPaintTask CPaths::fillHardShape(IDOMPathNode& path, IDOMBrush& brush, rip_path* outline, fill_rule rule) {
    // A picture may end where its shape does. It must not be cut, or neighbours would part.
    const ps_owner shape = page_hard_shape(m_ctx, outline, rule, showsOnce(brush));
    if (!shape)
        throw CEngineFailure{rip_status::VMerror};
    const device_box& box = shape->box;
    const Rect covered = m_space.boundsInUserSpace({box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0});
    check(gs_push(m_ctx));
    m_space.clip(shape, eFillNonZero);
    if (!m_space.clipIsEmpty())
        co_await fillPath(path, brush, *IDOMPathGeometry::createFromRect(m_page.factory, covered), false);
    co_await engine(gs_pop(m_ctx));
}

CPaintTask CPaths::strokePath(IDOMPathNode& path, IDOMBrush& brush, IDOMPathGeometry& geometry, bool hardens) {
    if (const shared_ptr<IDOMPathGeometry> parts = cutAtGaps(m_page.factory, geometry, getStrokeStyle(path))) {
        co_await strokePath(path, brush, *parts, hardens);
        co_return;
    }
    CDOMPointsList elements = getSimpleElements(geometry, false);
    const bool byEngine = engineCanStroke(path, elements, !m_page.output);
    if (byEngine) {
        const ps_owner line = m_space.makePath(elements, geometry.getTransform(), false);
        if (!line)
            co_return;
        elements.clear(); // These can be a hundred megabytes.
        if (hardens) {
            setStrokeParameters(m_ctx, path, path.getStrokeStartLineCap());
            co_await fillHardShape(path, brush, line, fill_rule::stroke);
        } else {
            co_await strokeOutline(path, brush, line);
        }
        co_return;
    }

    const bool isSolid = brush.getBrushType() == eSolidColorBrush;
    const bool isPlain = !isComposited() && isOpaqueColor(brush);
    if (!hardens && path.getStrokeThickness() > 0 && !hasUnstrokedSegments(elements)) {
        // Outlines have hundreds of points for a curve. But of a short line that is translucent or shows a pattern, a
        // file's readers draw one outline better than two parts.
        const std::optional<eLineCap> cap = findPenCap(getStrokeStyle(path));
        // To draw a pattern, the engine would outline the line itself.
        const bool isLong = elements.size() > longLine && (m_page.output || isSolid);
        if (cap && (isLong || (m_page.output && isPlain))) {
            elements.clear();
            co_await strokeWithPen(path, brush, geometry, *cap);
            co_return;
        }
    }
    if (isPlain && !hardens && elements.size() > longLine) {
        // A plot of a hundred thousand dashed curves can be one path. All outlines at once would take gigabytes.
        CDOMPointsListPathGeometryData data;
        data.factory = m_page.factory;
        data.transform = geometry.getTransform();
        for (uint32_t next = 0; next < elements.size();) {
            data.elements = takeFigures(elements, next);
            if (const ps_owner outline = outlineStroke(path, *createPointsListGeometry(data)))
                co_await sendOutline(path, brush, outline, fill_rule::nonzero, false);
        }
        co_return;
    }
    elements.clear();
    const ps_owner outline = outlineStroke(path, geometry);
    if (!outline)
        co_return;
    if (hardens) {
        setStrokeParameters(m_ctx, path, path.getStrokeStartLineCap());
        co_await fillHardShape(path, brush, outline, fill_rule::nonzero);
    } else {
        co_await sendOutline(path, brush, outline, fill_rule::nonzero, false);
    }
}

ps_owner<rip_path*> CPaths::outlineStroke(const IDOMPathNode& path, IDOMPathGeometry& geometry) {
    // A dashed line may go on for ever. A written page keeps what lies around it, too, but forms and cells are cut.
    constexpr double pagesAround = 10;
    const rip_path* clip = state().clip;
    const std::optional<Rect>& paper = m_space.paper();
    const bool keepsMore = m_page.output && paper && m_page.output->captures.empty();
    const bool isBounded = state().ctm_inv_det != 0 && (keepsMore || (clip && clip->flags & path_box_valid));
    Rect seen;
    if (isBounded && keepsMore) {
        const double marginX = pagesAround * paper->width, marginY = pagesAround * paper->height;
        seen = m_space.boundsInUserSpace(
            {paper->x - marginX, paper->y - marginY, paper->width + 2 * marginX, paper->height + 2 * marginY});
    } else if (isBounded) {
        seen = m_space.clipBounds();
    }
    const shared_ptr<IDOMPathGeometry> area = strokeGeometry(m_page.factory, geometry, toMatrix(state().ctm),
                                                             getStrokeStyle(path), isBounded ? &seen : nullptr);
    ps_owner outline = m_space.makePath(*area, false);
    if (outline) { // A short page can have a long line stroked thousands of times.
        constexpr uint64_t perOutlinePoint = 300;
        check(rip_spend(m_ctx, outline->count * perOutlinePoint));
    }
    return outline;
}

CPaintTask CPaths::strokeWithPen(IDOMPathNode& path, IDOMBrush& brush, IDOMPathGeometry& geometry, eLineCap cap) {
    const ps_owner line = m_space.makePath(geometry, false);
    if (!line)
        co_return;
    const ps_owner rest = m_space.makePath(
        *strokeBeyondPen(m_page.factory, geometry, toMatrix(state().ctm), getStrokeStyle(path)), false);
    const bool hasRest = rest && !rest->empty();
    constexpr uint64_t perPoint = 300;
    co_await engine(rip_spend(m_ctx, (line->count + (hasRest ? rest->count : 0)) * perPoint));
    setStrokeParameters(m_ctx, path, cap);
    co_await sendOutline(path, brush, line, fill_rule::stroke, false, hasRest ? rest.get() : nullptr);
}

CPaintTask CPaths::strokeOutline(IDOMPathNode& pen, IDOMBrush& brush, rip_path* outline) {
    setStrokeParameters(m_ctx, pen, pen.getStrokeStartLineCap());
    return sendOutline(pen, brush, outline, fill_rule::stroke, false);
}

// The clip is the shape to fill; the caller keeps the graphics state.
CPaintTask CPaths::paintVisual(IDOMVisualBrush& brush) {
    const Rect from = brush.getViewbox(), to = brush.getViewport();
    const shared_ptr<IDOMNode> visual = brush.getVisual();
    if (!visual || from.width == 0 || from.height == 0)
        co_return;
    const double sx = to.width / from.width, sy = to.height / from.height;
    const rip_matrix before = state().user_ctm;
    m_space.concatTransform(concat(Matrix{sx, 0, 0, sy, to.x - sx * from.x, to.y - sy * from.y}, brush.getTransform()));
    const ps_owner frame = m_space.makePath(*IDOMPathGeometry::createFromRect(m_page.factory, from), true);
    m_space.clip(frame, eFillNonZero);
    if (!m_space.clipIsEmpty()) {
        // Each node sets its own transparency: that of the brush and its path needs a group.
        const bool grouped = isComposited();
        if (grouped) {
            sendTransparency();
            m_compositing.beginGroup({}, from);
        }
        co_await m_nodes.paintNodes(visual.get());
        if (grouped)
            co_await m_compositing.endGroup();
    }
    m_space.setTransform(before);
}

bool CPaths::isResource(const IDOMPathNode& path) const {
    PValue value;
    return m_page.writesPDF() && path.hasProperties() && path.getProperty("ResourcedGeometry", value) &&
           value.getBool() && !m_colors.hasDeviceFunctions(path) && !m_around.keepsColor && !m_around.knockout &&
           !(state().device_flags & dev_no_transfer) && isSolidOrAbsent(path.getFill()) &&
           isSolidOrAbsent(path.getStroke()) && isSolidOrAbsent(path.getOpacityMask());
}

CPaintTask CPaths::writeResource(IDOMPathNode& path) {
    if (m_space.clipIsEmpty() || m_space.isOutsideClip(path.getBounds(true, true)))
        co_return;
    const auto unplaced = dynamicCast<IDOMPathNode>(path.cloneNode(m_page.factory));
    unplaced->setRenderTransform(Matrix());
    unplaced->setProperty("ResourcedGeometry", PValue(false));
    const CPlace place = m_space.enter(path.getRenderTransform(), nullptr);
    uint64_t key = 0;
    // The hash of a node's look need not tell these apart.
    hashValue(std::array{path.getFillOverprint(), path.getStrokeOverprint(), path.getOverprintMode()}, key);
    if (state().ctm_inv_det == 0 || !hashNode(*unplaced, false, false, key)) {
        co_await m_nodes.paintNodes(unplaced.get());
        co_await m_space.leave(place);
        co_return;
    }
    const tr_params outside = m_around.transparency;
    resetTransparency();
    m_colors.setRenderingIntent({}, nullptr);
    auto& captured = m_page.output->geometryForms;
    if (!captured.contains(key)) {
        // The same form may be placed at any size, so its margin for hairlines is a share of its own.
        const Rect bounds = unplaced->getBounds(true, true);
        const double margin = std::max(bounds.width, bounds.height) / 8;
        const CDictBuilder entries(m_ctx, 0);
        dist_form* const written = m_captures.beginCapture(
            entries.dict, {bounds.x - margin, bounds.y - margin, bounds.width + 2 * margin, bounds.height + 2 * margin},
            Matrix(), state().ctm);
        co_await m_nodes.paintNodes(unplaced.get());
        co_await m_captures.endCapture(false);
        captured[key] = written;
    }
    co_await m_captures.placeCapture(captured[key], state().ctm);
    restoreTransparency(outside);
    co_await m_space.leave(place);
}

} // namespace DIZ::domadapter
