// Geometries as the engine's paths, matrices and clips.
#include "dom/geometry/domcompactgeometry.h"
#include "drun/domadapter/painter.h"

#include "drun/domadapter/enginevalues.h"
#include "rip/graphics/path.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>

namespace DIZ::domadapter {
namespace {

// The members of a device_box come in the order x0, x1, y0, y1. Both points of a slot count, so a
// curve's box takes in its control points and can be larger than the curve. Without slots the
// result is inverted, from infinity down to minus infinity, and adds nothing when join() merges it
// with another.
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

} // namespace

// Saves the user matrix before it changes, so that leave() can put back the very same numbers. The
// transform comes first because the clip geometry lies in the new space. The graphics state is
// pushed only for a clip that may take something away. A null path stands for a clip that shows
// nothing.
CPainter::CPlace CPainter::enter(const Matrix& transform, const shared_ptr<IDOMPathGeometry>& clipGeometry) {
    CPlace place{state().user_ctm};
    concatTransform(transform);
    if (clipGeometry) {
        rip_path* path = isBesidePaper(clipGeometry->getBounds(true)) ? nullptr : makePath(*clipGeometry, true);
        // The display list flattens all clips alike. This one has the same edges as marks with its own flatness.
        if (path && !m_page.output && state().flatness != m_usualFlatness)
            path = flattened(path);
        const ps_holder held(m_ctx, path);
        if (!path || clipChanges(*path)) {
            check(gs_push(m_ctx));
            place.saved = true;
            clip(path, clipGeometry->getFillRule());
        }
    }
    return place;
}

// Takes over the reference.
rip_path* CPainter::flattened(rip_path* path) const {
    const ps_holder held(m_ctx, path);
    rip_path* const result = path_flattened(m_ctx, path, state().flatness);
    if (!result)
        throw CEngineFailure{rip_status::VMerror};
    return result;
}

// The pushed state already had the inner matrix, since enter() pushes after concatTransform(). So
// the pop alone doesn't bring back the outer one, and the matrix must be set after it.
CPaintTask CPainter::leave(CPlace place) {
    if (place.saved)
        co_await engine(gs_pop(m_ctx));
    setTransform(place.outside);
}

void CPainter::concatTransform(const Matrix& m) {
    if (m == Matrix())
        return;
    const rip_matrix& old = state().user_ctm;
    const Matrix combined = concat(m, toMatrix(old));
    setTransform(engineMatrix(combined));
}

void CPainter::setTransform(const rip_matrix& m) { gs_set_ctm_of(m_ctx, m_ctx->gs, m); }

// Returns a path in device space, with a reference that the caller owns. It returns null if
// nothing is left to draw: for a geometry without elements, for one with a coordinate that isn't a
// number, and when all figures were left out because of the clip.
rip_path* CPainter::makePath(const IDOMPathGeometry& geometry, bool filledOnly) {
    const CDOMPointsList elements = getSimpleElements(geometry, filledOnly);
    if (elements.empty())
        return nullptr;
    const rip_matrix& ctm = state().ctm;
    const Matrix toDevice = concat(geometry.getTransform(), toMatrix(ctm));
    bool hasPlace = true;
    const auto place = [&](const Point& p) {
        constexpr double farthest = 1e15; // The engine can't calculate with much larger numbers.
        const Point q = toDevice.map(p);
        // NaN passes through std::clamp() unchanged, so it is noted here and the whole path is
        // given up at the end.
        hasPlace &= !std::isnan(q.x) && !std::isnan(q.y);
        return device_point{static_cast<float>(std::clamp(q.x, -farthest, farthest)),
                            static_cast<float>(std::clamp(q.y, -farthest, farthest))};
    };

    rip_path* path = path_new(m_ctx, elements.size() + 4);
    if (!path)
        throw CEngineFailure{rip_status::VMerror};
    ps_holder held(m_ctx, path);
    const auto append = [&](path_op op) {
        path_slot* slot = path_seg_append_to(m_ctx, path, op);
        if (!slot)
            throw CEngineFailure{rip_status::VMerror};
        return slot;
    };
    // A map can be one path of millions of figures, of which each band fills a few.
    constexpr uint32_t longPath = 1000;
    const rip_path* clip = state().clip;
    // Strokes are excluded since their lines can reach farther into the clip than the figure's
    // box. Output, repeats, cells and letters also keep the whole path, whatever the clip.
    const bool leavesOut = filledOnly && elements.size() > longPath && clip && clip->flags & path_box_valid &&
                           !m_page.output && !m_page.repeats && !m_around.isInCell && !paintsLetter();
    uint32_t figure = 0; // where the subpath begins
    device_box dropped = boxOf({});
    // Takes the slots since `figure` off the end of the path again if they lie outside the clip's
    // box, and tells whether it did. With a clip from x 100 to 200, a figure that ends at 97 goes
    // and one that ends at 98 stays.
    const auto dropFigure = [&] { // unless the clip shows some of it
        if (!leavesOut)
            return false;
        constexpr float margin = 2; // Marks take in the pixels that they touch.
        const device_box box = boxOf(path->all_slots().subspan(figure)), &seen = clip->box;
        if (box.x0 <= seen.x1 + margin && box.x1 >= seen.x0 - margin && box.y0 <= seen.y1 + margin &&
            box.y1 >= seen.y0 - margin)
            return false;
        path->count = figure;
        join(dropped, box);
        return true;
    };
    device_point start, at;
    bool open = false; // the subpath has segments
    for (uint32_t i = 0; i < elements.size(); ++i)
        switch (elements.kind(i)) {
        case eMoveTo:
            // An unclosed subpath that stays gets a move slot to part it from the next. One that
            // was closed, dropped or left without segments needs none.
            if (open && !dropFigure())
                append(path_op::move);
            figure = path->count;
            open = false;
            start = at = place(elements.point(i));
            break;
        case eLineTo: {
            const device_point to = place(elements.point(i));
            // Points are compared as floats in device space. A line of no length is left out after
            // other segments, but kept as the first one, so that a subpath of a single point still
            // has a segment.
            if (to == at && open)
                break;
            *append(path_op::line) = {at.x, at.y, to.x, to.y};
            at = to;
            open = true;
            break;
        }
        case eCurveTo: {
            const device_point c1 = place(elements.point(i)), c2 = place(elements.point(i + 1)),
                               to = place(elements.point(i + 2));
            i += 2;
            path_slot* slot = append(path_op::curve);
            slot[0] = {at.x, at.y, c1.x, c1.y};
            slot[1] = {c2.x, c2.y, to.x, to.y};
            at = to;
            open = true;
            break;
        }
        case eClosePath:
            if (!open && !filledOnly) { // a point: round caps make a dot of it
                *append(path_op::line) = {at.x, at.y, at.x, at.y};
                open = true;
            }
            if (open) {
                *append(path_op::close) = {at.x, at.y, start.x, start.y};
                dropFigure();
                figure = path->count;
            }
            // Segments that follow without a move start where the closed subpath did.
            at = start;
            open = false;
            break;
        default:
            break;
        }
    if (open)
        dropFigure();
    if (path->empty() || !hasPlace)
        return nullptr;
    path_stroke_outline(m_ctx, path);
    join(path->box, dropped); // The box stays that of the whole path, whatever the band.
    if (paintsLetter())
        path->flags |= path_glyph_outline;
    // The holder gives up its reference on return, so the caller's is added here.
    ps_ref(path);
    return path;
}

bool CPainter::clipIsEmpty() const {
    const rip_path* clip = state().clip;
    return clip && clip->region && clip->region->empty() && !m_page.retain_clipped_content;
}

// Answers true in doubt. Only a rectangle that covers the box of the present clip is sure to take
// nothing away, whatever the clip's shape: with a box from x 0 to 100, one from 0 to 120 changes
// nothing and one from 0 to 90 does.
bool CPainter::clipChanges(const rip_path& path) const {
    const rip_path* clip = state().clip;
    if (!clip || !(clip->flags & path_box_valid) || !path_is_rect(&path))
        return true;
    if (m_page.output && isClipToPaper(path))
        return false;
    return path.box.x0 > clip->box.x0 || path.box.x1 < clip->box.x1 || path.box.y0 > clip->box.y0 ||
           path.box.y1 < clip->box.y1;
}

void CPainter::clip(rip_path* path, eFillRule fillRule) {
    const fill_rule rule = fillRule == eFillEvenOdd ? rip::fill_rule::evenodd : rip::fill_rule::nonzero;
    if (!path) { // nothing remains
        path = path_seg_alloc(m_ctx, 0, 0, 0, 0);
        if (!path)
            throw CEngineFailure{rip_status::VMerror};
        // A rectangle of no size could still take in the pixel that it touches, so its region is
        // replaced by an empty one.
        ps_unref(m_ctx, path->region);
        path->region = region_empty(m_ctx);
    } else {
        ps_ref(path);
    }
    const ps_holder held(m_ctx, path);
    const rip_status status = gs_clip_with_path(m_ctx, path, rule);
    check(status);
    if (status != rip_status::handled)
        check(dev_fwd_shape_current(m_ctx, path, rule));
}

// Both edges are rounded, not the width: x 10.4 and width 20 become 7 and 26, for edges at 7 and
// 33. The limit of 2^23 keeps them whole numbers that a float holds exactly, so the casts in
// clipTo() lose nothing.
Rect CPainter::areaAround(const Rect& bounds) const {
    static constexpr double margin = 3, farthest = 1 << 23;
    const auto edge = [](double v) { return std::clamp(std::round(v), -farthest, farthest); };
    Rect box = bounds;
    transformRectBounds(toMatrix(state().ctm), box);
    const double x = edge(box.x - margin), y = edge(box.y - margin);
    return {x, y, edge(box.x + box.width + margin) - x, edge(box.y + box.height + margin) - y};
}

void CPainter::clipTo(const Rect& area) {
    rip_path* path = path_seg_alloc(m_ctx, static_cast<float>(area.x), static_cast<float>(area.y),
                                    static_cast<float>(area.x + area.width), static_cast<float>(area.y + area.height));
    if (!path)
        throw CEngineFailure{rip_status::VMerror};
    const ps_holder held(m_ctx, path);
    clip(path, eFillNonZero);
}

// Empty bounds leave the clip as it is instead of hiding everything.
void CPainter::clipAround(const Rect& bounds) {
    if (!bounds.isEmpty())
        clipTo(areaAround(bounds));
}

// Compares boxes, so false doesn't promise that anything shows. Without a valid clip box, or where
// clipped content is retained, nothing counts as outside unless its bounds are empty.
bool CPainter::isOutsideClip(const Rect& bounds) const {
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
    // At x 1e15 the precision adds 10 pixels. If a unit is two pixels wide, the determinant is
    // 0.25 and the margin is 3.
    const double marginX = margin + std::abs(box.x) * precision, marginY = margin + std::abs(box.y) * precision;
    return box.x > clip->box.x1 + marginX || box.y > clip->box.y1 + marginY ||
           box.x + box.width < clip->box.x0 - marginX || box.y + box.height < clip->box.y0 - marginY;
}

// Fills and clips take in each pixel that they touch. Rounding alone must not let one that ends at the edge of the
// paper touch the outermost pixels.
bool CPainter::isBesidePaper(const Rect& bounds) const {
    if (!m_paper || m_page.output || m_around.isInCell || m_page.retain_clipped_content || bounds.isEmpty())
        return false;
    Rect box = bounds;
    transformRectBounds(toMatrix(state().ctm), box);
    const auto isBeside = [](double start, double length, double paper, double paperLength) {
        // Matrices and points have the 24 bits of a float, and each step on their way may change the last one.
        constexpr double precision = 1.0 / (1 << 21);
        // For paper from 0 to 8192 the error is about 0.0049, so a mark that starts at 8191.996
        // counts as beside it.
        const double first = std::round(paper), end = std::round(paper + paperLength), error = 0.001 + end * precision;
        return length > error &&
               (start > end - error || start + length < first + error); // Thin ones fill whole pixels.
    };
    return isBeside(box.x, box.width, m_paper->x, m_paper->width) ||
           isBeside(box.y, box.height, m_paper->y, m_paper->height);
}

// Returns a default Rect if there is no clip or if the matrix has no inverse, which
// boundsInUserSpace() takes for granted.
Rect CPainter::clipBounds() const {
    const rip_path* clip = state().clip;
    if (!clip || state().ctm_inv_det == 0)
        return {};
    return boundsInUserSpace({clip->box.x0, clip->box.y0, clip->box.x1 - clip->box.x0, clip->box.y1 - clip->box.y0});
}

Rect CPainter::boundsInUserSpace(Rect device) const {
    rip_matrix toUser;
    mtx_invert(toUser, state().ctm);
    transformRectBounds(toMatrix(toUser), device);
    return device;
}

} // namespace DIZ::domadapter
