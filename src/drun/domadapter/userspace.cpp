#include "drun/domadapter/userspace.h"

#include "controller/values/pvalue.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domimagebrush.h"
#include "drun/domadapter/enginevalues.h"
#include "drun/domadapter/glyphplaces.h"
#include "drun/domadapter/outputstate.h"
#include "drun/engineterms.h"
#include "rip/displaylist/tiles.h"
#include "rip/graphics/path.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <span>

namespace DIZ::domadapter {
namespace {

device_box boxOf(std::span<const path_slot> slots) {
    constexpr float far = std::numeric_limits<float>::infinity();
    device_box box{far, -far, far, -far};
    for (const path_slot& s : slots)
        box = {std::min({box.x0, s.x0, s.x1}), std::max({box.x1, s.x0, s.x1}), std::min({box.y0, s.y0, s.y1}),
               std::max({box.y1, s.y0, s.y1})};
    return box;
}

void join(device_box& box, const device_box& other) {
    box = {std::min(box.x0, other.x0), std::max(box.x1, other.x1), std::min(box.y0, other.y0),
           std::max(box.y1, other.y1)};
}

// Makes a path of the engine from the elements of an outline. A figure is one of its subpaths.
class CPathMaker {
public:
    // With `seen`, figures beside that box are left out.
    CPathMaker(rip_context* ctx, const Matrix& toDevice, uint32_t elements, const device_box* seen)
        : m_ctx(ctx), m_toDevice(toDevice), m_seen(seen), m_path(path_new(ctx, elements + 4)) {
        if (!m_path)
            throw CEngineFailure{rip_status::VMerror};
    }

    void moveTo(const Point& point) {
        if (m_hasSegments && !leaveOutUnseen())
            append(path_op::move);
        beginFigure();
        m_start = m_last = place(point);
    }
    void lineTo(const Point& point) {
        const device_point to = place(point);
        if (to == m_last && m_hasSegments)
            return;
        *append(path_op::line) = {m_last.x, m_last.y, to.x, to.y};
        m_last = to;
    }
    void curveTo(const Point& control1, const Point& control2, const Point& end) {
        const device_point c1 = place(control1), c2 = place(control2), to = place(end);
        path_slot* slot = append(path_op::curve);
        slot[0] = {m_last.x, m_last.y, c1.x, c1.y};
        slot[1] = {c2.x, c2.y, to.x, to.y};
        m_last = to;
    }
    void close() {
        if (m_hasSegments) {
            *append(path_op::close) = {m_last.x, m_last.y, m_start.x, m_start.y};
            leaveOutUnseen();
        }
        beginFigure();
        m_last = m_start;
    }
    // Closes the figure even if it is a point, of which round caps make a dot.
    void closeAsStroked() {
        if (!m_hasSegments)
            *append(path_op::line) = {m_last.x, m_last.y, m_last.x, m_last.y};
        close();
    }
    // Returns null if nothing is left, or if a point has no place on the device.
    ps_owner<rip_path*> finish() {
        if (m_hasSegments)
            leaveOutUnseen();
        if (m_path->empty() || !m_hasPlace)
            return {};
        path_stroke_outline(m_ctx, m_path);
        join(m_path->box, m_leftOut); // The box stays that of the whole path, whatever the band.
        return std::move(m_path);
    }

private:
    device_point place(const Point& point) {
        constexpr double farthest = 1e15; // The engine can't calculate with much larger numbers.
        const Point q = m_toDevice.map(point);
        m_hasPlace &= !std::isnan(q.x) && !std::isnan(q.y);
        return {static_cast<float>(std::clamp(q.x, -farthest, farthest)),
                static_cast<float>(std::clamp(q.y, -farthest, farthest))};
    }
    path_slot* append(path_op op) {
        path_slot* slot = path_seg_append_to(m_ctx, m_path, op);
        if (!slot)
            throw CEngineFailure{rip_status::VMerror};
        m_hasSegments = true;
        return slot;
    }
    void beginFigure() {
        m_figure = m_path->count;
        m_hasSegments = false;
    }
    bool leaveOutUnseen() {
        if (!m_seen)
            return false;
        constexpr float margin = 2; // Marks take in the pixels that they touch.
        const device_box box = boxOf(m_path->all_slots().subspan(m_figure));
        if (box.x0 <= m_seen->x1 + margin && box.x1 >= m_seen->x0 - margin && box.y0 <= m_seen->y1 + margin &&
            box.y1 >= m_seen->y0 - margin)
            return false;
        m_path->count = m_figure;
        join(m_leftOut, box);
        return true;
    }

    rip_context* const m_ctx;
    const Matrix m_toDevice;
    const device_box* const m_seen;
    ps_owner<rip_path*> m_path;
    device_box m_leftOut = boxOf({});
    bool m_hasPlace = true;
    // The figure that is being made:
    uint32_t m_figure = 0; // the number of its first slot
    bool m_hasSegments = false;
    device_point m_start, m_last;
};

} // namespace

Rect withMargin(const Rect& area) {
    constexpr double margin = 4; // pixels
    return {area.x - margin, area.y - margin, area.width + 2 * margin, area.height + 2 * margin};
}

CUserSpace::CUserSpace(rip_context* ctx, CPageContext& page)
    : CPainterPart(ctx, page), m_usualFlatness(ctx->gs->flatness), m_usualSmoothness(ctx->gs->smoothness) {
    setWindow();
}

void CUserSpace::setWindow() {
    const rip_path* const clip = state().clip;
    if (!clip)
        return;
    device_box box = clip->box;
    dl_narrow_to_seen(state().device_chain, box);
    // The clip of a cell may lie beside all that is seen of it.
    m_window = {box.x0, box.y0, std::max(box.x1 - box.x0, 0.0F), std::max(box.y1 - box.y0, 0.0F)};
}

void CUserSpace::setPaper(double width, double height) {
    m_paper = Rect{0, 0, width, height};
    transformRectBounds(toMatrix(state().ctm), *m_paper);
}

CPlace CUserSpace::enter(const Matrix& transform, const shared_ptr<IDOMPathGeometry>& clipGeometry) {
    CPlace place{state().user_ctm};
    concatTransform(transform);
    if (clipGeometry) {
        ps_owner<rip_path*> path;
        if (!isBesidePaper(clipGeometry->getBounds(true)))
            path = makePath(*clipGeometry, true);
        // The display list flattens all clips alike. This one has the same edges as marks with its own flatness.
        if (path && !m_page.output && state().flatness != m_usualFlatness) {
            path = path_flattened(m_ctx, path, state().flatness);
            if (!path)
                throw CEngineFailure{rip_status::VMerror};
        }
        if (!path || clipChanges(*path)) {
            check(gs_push(m_ctx));
            place.saved = true;
            clip(path, clipGeometry->getFillRule());
        }
    }
    return place;
}

CPaintTask CUserSpace::leave(CPlace place) {
    if (place.saved)
        co_await engine(gs_pop(m_ctx));
    setTransform(place.outside);
}

void CUserSpace::concatTransform(const Matrix& m) {
    if (m == Matrix())
        return;
    const rip_matrix& old = state().user_ctm;
    const Matrix combined = concat(m, toMatrix(old));
    setTransform(engineMatrix(combined));
}

void CUserSpace::setTransform(const rip_matrix& m) { gs_set_ctm_of(m_ctx, m_ctx->gs, m); }

ps_owner<rip_path*> CUserSpace::makePath(const IDOMPathGeometry& geometry, bool filledOnly) {
    return makePath(getSimpleElements(geometry, filledOnly), geometry.getTransform(), filledOnly);
}

ps_owner<rip_path*> CUserSpace::makePath(const CDOMPointsList& elements, const Matrix& transform, bool filledOnly) {
    if (elements.empty())
        return {};
    // Bands leave out most points, and count the edges of the others.
    constexpr uint64_t perPoint = 50;
    if (m_page.output)
        check(rip_spend(m_ctx, elements.size() * perPoint));
    // A map can be one path of millions of figures, of which each band fills a few.
    constexpr uint32_t longPath = 1000;
    const rip_path* clip = state().clip;
    const bool leavesOut = filledOnly && elements.size() > longPath && clip && clip->flags & path_box_valid &&
                           !m_page.output && !m_around.isInCell && !paintsLetter();
    CPathMaker maker(m_ctx, concat(transform, toMatrix(state().ctm)), elements.size(),
                     leavesOut ? &clip->box : nullptr);
    for (uint32_t i = 0; i < elements.size(); ++i)
        switch (elements.kind(i)) {
        case eMoveTo:
            maker.moveTo(elements.point(i));
            break;
        case eLineTo:
            maker.lineTo(elements.point(i));
            break;
        case eCurveTo:
            maker.curveTo(elements.point(i), elements.point(i + 1), elements.point(i + 2));
            i += 2;
            break;
        case eClosePath:
            if (filledOnly)
                maker.close();
            else
                maker.closeAsStroked();
            break;
        default:
            break;
        }
    ps_owner<rip_path*> path = maker.finish();
    if (!path)
        return {};
    if (paintsLetter())
        path->flags |= path_glyph_outline;
    return path;
}

bool CUserSpace::clipIsEmpty() const {
    const rip_path* clip = state().clip;
    return clip && clip->region && clip->region->empty() && !m_page.retain_clipped_content;
}

bool CUserSpace::clipChanges(const rip_path& path) const {
    const rip_path* clip = state().clip;
    if (!clip || !(clip->flags & path_box_valid) || !path_is_rect(&path))
        return true;
    if (m_page.output && isClipToPaper(path))
        return false;
    return path.box.x0 > clip->box.x0 || path.box.x1 < clip->box.x1 || path.box.y0 > clip->box.y0 ||
           path.box.y1 < clip->box.y1;
}

// Pages repeat symbols by the hundred thousand, and a clip takes longer than their marks. It would leave these as they
// are.
bool CUserSpace::isLooseBox(const IDOMForm& form, const Rect& box) const {
    if (m_page.output || m_around.isInCell || paintsLetter() || m_page.pixelsToUnits || state().ctm_inv_det == 0 ||
        form.getMatrix() != Matrix())
        return false;
    const auto [known, isNew] = m_page.findings.symbols.try_emplace(&form, emptyRect);
    Rect& marks = known->second;
    if (isNew) {
        int left = 100; // Longer forms gain nothing.
        const IDOMNode* node = form.firstChild();
        for (; node && node->getNodeType() == eNodePath && left; node = node->nextSibling(), --left)
            uniteRect(marks, node->getBounds(true, true));
        if (node)
            marks = emptyRect;
    }
    constexpr double margin = 1; // pixels: the thinnest lines are as wide
    const Rect pixel = boundsInUserSpace({0, 0, margin, margin});
    return !marks.isEmpty() && marks.x - pixel.width >= box.x && marks.y - pixel.height >= box.y &&
           marks.x + marks.width + pixel.width <= box.x + box.width &&
           marks.y + marks.height + pixel.height <= box.y + box.height;
}

void CUserSpace::clip(rip_path* given, eFillRule fillRule) {
    const fill_rule rule = fillRule == eFillEvenOdd ? rip::fill_rule::evenodd : rip::fill_rule::nonzero;
    ps_owner path = ps_share(m_ctx, given);
    if (!path) { // nothing remains
        path = path_seg_alloc(m_ctx, 0, 0, 0, 0);
        if (!path)
            throw CEngineFailure{rip_status::VMerror};
        ps_unref(m_ctx, std::exchange(path->region, region_empty(m_ctx)));
    }
    const rip_status status = gs_clip_with_path(m_ctx, path, rule);
    check(status);
    if (status != rip_status::handled)
        check(send_clip_path(m_ctx, path, rule));
}

Rect CUserSpace::areaAround(const Rect& bounds) const {
    static constexpr double margin = 3, farthest = 1 << 23;
    const auto edge = [](double v) { return std::clamp(std::round(v), -farthest, farthest); };
    Rect box = bounds;
    transformRectBounds(toMatrix(state().ctm), box);
    const double x = edge(box.x - margin), y = edge(box.y - margin);
    return {x, y, edge(box.x + box.width + margin) - x, edge(box.y + box.height + margin) - y};
}

void CUserSpace::clipTo(const Rect& area) {
    const ps_owner path =
        path_seg_alloc(m_ctx, static_cast<float>(area.x), static_cast<float>(area.y),
                       static_cast<float>(area.x + area.width), static_cast<float>(area.y + area.height));
    if (!path)
        throw CEngineFailure{rip_status::VMerror};
    clip(path, eFillNonZero);
}

void CUserSpace::clipAround(const Rect& bounds) {
    if (!bounds.isEmpty())
        clipTo(areaAround(bounds));
}

bool CUserSpace::isOutsideClip(const Rect& bounds) const {
    if (bounds.isEmpty())
        return true;
    const rip_path* clip = state().clip;
    if (!clip || !(clip->flags & path_box_valid) || m_page.retain_clipped_content)
        return false;
    const rip_matrix& m = state().ctm;
    Rect box = bounds;
    transformRectBounds(toMatrix(m), box);
    // The far edge of a huge box is known less exactly than to a pixel.
    constexpr double precision = 1e-14;
    // Solid hairlines are a unit thick, which their bounds don't tell.
    const double margin = m_page.pixelsToUnits ? 1 + 1 / std::sqrt(std::abs(m_page.pixelsToUnits->determinant())) : 1;
    const double marginX = margin + std::abs(box.x) * precision, marginY = margin + std::abs(box.y) * precision;
    return box.x > clip->box.x1 + marginX || box.y > clip->box.y1 + marginY ||
           box.x + box.width < clip->box.x0 - marginX || box.y + box.height < clip->box.y0 - marginY;
}

// Fills and clips take in each pixel that they touch. Rounding alone must not let one that ends at the edge of the
// paper touch the outermost pixels.
bool CUserSpace::isBesidePaper(const Rect& bounds) const {
    if (!m_paper || m_page.output || m_around.isInCell || m_page.retain_clipped_content || bounds.isEmpty())
        return false;
    Rect box = bounds;
    transformRectBounds(toMatrix(state().ctm), box);
    const auto isBeside = [](double start, double length, double paper, double paperLength) {
        // Matrices and points have the 24 bits of a float, and each step on their way may change the last one.
        constexpr double precision = 1.0 / (1 << 21);
        const double first = std::round(paper), end = std::round(paper + paperLength), error = 0.001 + end * precision;
        return length > error &&
               (start > end - error || start + length < first + error); // Thin ones fill whole pixels.
    };
    return isBeside(box.x, box.width, m_paper->x, m_paper->width) ||
           isBeside(box.y, box.height, m_paper->y, m_paper->height);
}

Rect CUserSpace::clipBounds() const {
    const rip_path* clip = state().clip;
    if (!clip || state().ctm_inv_det == 0)
        return {};
    return boundsInUserSpace({clip->box.x0, clip->box.y0, clip->box.x1 - clip->box.x0, clip->box.y1 - clip->box.y0});
}

Rect CUserSpace::boundsInUserSpace(Rect device) const {
    rip_matrix toUser;
    mtx_invert(toUser, state().ctm);
    transformRectBounds(toMatrix(toUser), device);
    return device;
}

void CUserSpace::setTolerances(const IDOMNode& node) {
    const auto real = [&node](std::string_view key, float usual) {
        PValue value;
        const bool given = node.hasProperties() && node.getProperty(key, value) && value.kind() == PValue::real;
        return given && value.getDouble() > 0 ? static_cast<float>(value.getDouble()) : usual;
    };
    state().flatness = real("Flatness", paintsLetter() ? glyph_flatness : m_usualFlatness);
    state().smoothness = real("Smoothness", m_usualSmoothness);
}

void CUserSpace::setBoldPen(double emSize) {
    gstate& gs = state();
    gs.half_line_width = static_cast<float>(boldLineWidth / 2 * emSize);
    gs.miter_limit = 10;
    gs.paint_flags &= ~uint32_t{paint_line_cap | paint_line_join | paint_stroke_adjust};
    if (gs.dash)
        check(gs_setdash(m_ctx, ps_holder(m_ctx, numberArray(m_ctx, {})).get(), 0));
    gs_stroke_margin(&gs);
}

Rect CUserSpace::strokedArea(const IDOMPathNode& pen, const rip_path& outline) const {
    if (state().ctm_inv_det == 0 || !(outline.flags & path_box_valid))
        return emptyRect;
    const device_box& box = outline.box;
    const Rect area = boundsInUserSpace({box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0});
    const double reach = pen.getStrokeThickness() / 2 * std::max(pen.getStrokeMiterLimit(), std::numbers::sqrt2);
    return {area.x - reach, area.y - reach, area.width + 2 * reach, area.height + 2 * reach};
}

Rect CUserSpace::visibleArea(const Rect& bounds) const {
    const device_box& box = state().clip->box;
    const Rect clipped = withMargin({box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0});
    if (bounds.isEmpty())
        return clipped;
    Rect area = bounds;
    transformRectBounds(toMatrix(state().ctm), area);
    area = withMargin(area);
    if (!m_page.retain_clipped_content)
        intersectRect(area, clipped);
    return area;
}

// Most pages have one; a form that is being captured may be placed elsewhere, too.
bool CUserSpace::isClipToPaper(const rip_path& path) const {
    constexpr double tolerance = 0.01; // pixels
    return m_paper && m_page.output->captures.empty() && path.box.x0 <= m_paper->x + tolerance &&
           path.box.y0 <= m_paper->y + tolerance && path.box.x1 >= m_paper->x + m_paper->width - tolerance &&
           path.box.y1 >= m_paper->y + m_paper->height - tolerance;
}

ps_owner<rip_path*> CUserSpace::makeTilePath(const IDOMImageBrush& image) {
    return makePath(*IDOMPathGeometry::createFromRect(m_page.factory, image.getViewport(), true, image.getTransform()),
                    true);
}

// Then the image needs no clip. In a turned pattern cell, it wouldn't lie exactly in its place with one.
bool CUserSpace::enclosesImage(const rip_path& outline, const IDOMBrush& brush) {
    const auto* image = dynamic_cast<const IDOMImageBrush*>(&brush);
    if (!image)
        return false;
    const ps_owner area = makeTilePath(*image);
    return area && quad_encloses(outline, *area);
}

} // namespace DIZ::domadapter
