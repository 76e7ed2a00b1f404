// Circular arcs, as curves of at most a quarter circle.
#include "rip/graphics/gstate.h"
#include "rip/graphics/path.h"
#include "rip/kernel/angles.h"

#include <cmath>

namespace rip {
namespace {

// Rounds to the nearest multiple of 1/steps, so that an angle a rounding error away from a round
// one becomes exact: with 1024 steps, 89.9999 gives 92160 / 1024 = 90.
float quantised(float angle, double steps) { return static_cast<float>(std::round(angle * steps) / steps); }

device_point on_circle(float cx, float cy, float r, float angle) {
    return {cx + r * cos_deg(angle), cy + r * sin_deg(angle)};
}

bool finite(device_point p) { return std::isfinite(p.x) && std::isfinite(p.y); }

// Whole turns further than anybody can draw.
constexpr float most_degrees = 360.0F * 1000;

// p3 is the arc's end, but for rounding errors.
rip_status arc_piece(rip_context* ctx, float cx, float cy, float r, float from, float to, device_point p3) {
    const device_point p0 = on_circle(cx, cy, r, from);
    if (!finite(p0) || !finite(p3))
        return rip_status::rangecheck;
    device_point c1, c2;
    // A quarter between two axes needs no trigonometry: each handle is parallel to an axis and
    // quarter_circle times the radius long. Only the end points are compared, so a piece must not
    // span much more than 90 degrees; one from 0 to 270 would be drawn the short way round.
    if (p0.y == cy && p3.x == cx) {
        c1 = {p0.x, cy + quarter_circle * (p3.y - cy)};
        c2 = {cx + quarter_circle * (p0.x - cx), p3.y};
    } else if (p0.x == cx && p3.y == cy) {
        c1 = {cx + quarter_circle * (p3.x - cx), p0.y};
        c2 = {p3.x, cy + quarter_circle * (p0.y - cy)};
    } else {
        const float d = to - from; // a negative one turns the handles round
        const double half_cos = cos_deg(d / 2), whole_cos = cos_deg(d);
        // This length puts the middle of the curve exactly on the circle. For d = 90 and r = 1 it
        // is (0.7071 - 0.5) * 8 / 3 = 0.5523. Where d is 0, the division gives no finite number,
        // and a straight line takes the curve's place.
        const auto handle = static_cast<float>((r * half_cos - (whole_cos + 1) * (r / 2)) * 8 / 3 / sin_deg(d));
        if (!std::isfinite(handle))
            return path_lineto_user(ctx, p3.x, p3.y);
        c1 = {p0.x - handle * sin_deg(from), p0.y + handle * cos_deg(from)};
        c2 = {p3.x + handle * sin_deg(to), p3.y - handle * cos_deg(to)};
    }
    return path_curveto_user(ctx, c1.x, c1.y, c2.x, c2.y, p3.x, p3.y);
}

// Draws the arc in pieces that end near multiples of 90 degrees. The last one ends exactly at `end`, where the path
// goes on: even the smallest gap would be a line in some direction, at which a stroke has corners. So would be a piece
// of next to no length, which its neighbour takes in.
rip_status sweep(rip_context* ctx, float cx, float cy, float r, float from, float to, device_point end) {
    // The negated comparison also refuses NaN. The limit bounds the number of pieces, too.
    if (!(std::fabs(to - from) <= most_degrees))
        return rip_status::rangecheck;
    // Taking the same whole turns off both angles keeps the sweep and leaves the smaller one
    // between 0 and 360. From 725 to 815 becomes 5 to 95, drawn as 5 to 90 and 90 to 95.
    const float turns = 360 * std::floor(std::min(from, to) / 360);
    from -= turns;
    to -= turns;
    while (from != to) {
        constexpr float shortest = 0.01F;
        float next;
        if (from < to) {
            // Looking a little ahead skips a multiple of 90 that is nearly reached: from 89.995
            // the next stop is 180, not 90. So each step but the last advances by about `shortest`
            // or more, and the loop ends.
            next = 90 * std::floor((from + shortest) / 90) + 90;
            next = next > to - shortest ? to : next;
        } else {
            next = 90 * std::ceil((from - shortest) / 90) - 90;
            next = next < to + shortest ? to : next;
        }
        const rip_status status =
            next == to ? arc_piece(ctx, cx, cy, r, from, next, end) : path_arc_piece(ctx, cx, cy, r, from, next);
        if (status != rip_status::ok)
            return status;
        from = next;
    }
    return rip_status::ok;
}

} // namespace

rip_status path_arc_piece(rip_context* ctx, float cx, float cy, float r, float from, float to) {
    return arc_piece(ctx, cx, cy, r, from, to, on_circle(cx, cy, r, to));
}

rip_status path_arc(rip_context* ctx, float x, float y, float r, float a1, float a2, bool clockwise) {
    gstate* gs = ctx->gs;
    // The end moves up by whole turns until it is no longer before the start: 90 to 0 becomes 90
    // to 360. Clockwise, the start moves up instead. Angles already in order keep their extra
    // turns.
    if (!clockwise && a1 > a2)
        a2 -= 360 * std::floor((a2 - a1) / 360);
    else if (clockwise && a2 > a1)
        a1 -= 360 * std::floor((a1 - a2) / 360);
    a1 = quantised(a1, 32768);
    a2 = quantised(a2, 32768);
    const device_point start = on_circle(x, y, r, a1), end = on_circle(x, y, r, a2);
    device_point p;
    if (!finite(start) || !finite(end) || !mtx_transform(gs->ctm, start.x, start.y, p.x, p.y))
        return rip_status::rangecheck;

    // This must be read before path_moveto_dev gives the path a point, because a dot is drawn only
    // where there was none.
    const bool had_point = gs->has_current_point();
    rip_status status = rip_status::ok;
    if (!had_point)
        status = path_moveto_dev(ctx, p.x, p.y);
    else if (!(p == gs->current_point))
        status = path_lineto_dev(ctx, p.x, p.y);
    if (status != rip_status::ok)
        return status;
    if (a1 == a2)
        return had_point ? rip_status::ok : path_lineto_dev(ctx, p.x, p.y); // a dot
    return sweep(ctx, x, y, r, a1, a2, end);
}

rip_status path_arct(rip_context* ctx, float x1, float y1, float x2, float y2, float r, device_point& t1,
                     device_point& t2) {
    gstate* gs = ctx->gs;
    device_point p0;
    // The tangents are constructed in user space, so the current point has to be taken back
    // through the matrix first.
    if (!mtx_itransform(gs->ctm, gs->current_point.x, gs->current_point.y, p0.x, p0.y))
        return rip_status::rangecheck;
    const float to_p0 = quantised(atan2_deg(p0.y - y1, p0.x - x1, true), 1024);
    const float to_p2 = quantised(atan2_deg(y2 - y1, x2 - x1, true), 1024);
    const float apart = std::fabs(to_p0 - to_p2);
    // When the lines coincide or continue each other, no circle fits between them, and the path
    // just goes to the corner. One step of the rounding, 1/1024, still counts as no angle.
    if (apart < 0.001F || (apart > 179.9F && apart < 180.1F)) {
        t1 = t2 = {x1, y1};
        return path_lineto_user(ctx, x1, y1);
    }

    float half = to_p2 - to_p0;
    // Half the angle at the corner, between 0 and 180; beyond 90 its tangent is negative, hence
    // the fabs below. For a right angle and r = 10, the tangent points lie 10 from the corner and
    // the centre 14.14.
    half = (half < 0 ? half + 360 : half) / 2;
    const float distance = r / std::fabs(tan_deg(half));
    t1 = {x1 + distance * cos_deg(to_p0), y1 + distance * sin_deg(to_p0)};
    t2 = {x1 + distance * cos_deg(to_p2), y1 + distance * sin_deg(to_p2)};
    // The centre lies between the lines, or opposite for a negative radius.
    const float flip = r < 0 ? 180 : 0, g = to_p0 + flip;
    float towards = (to_p2 + flip + g) / 2;
    // The mean of two directions more than 180 apart points away from the space between them: 10
    // and 350 give 180, which is turned to 360.
    if (std::fabs(towards - g) > 90)
        towards += 180;
    const float away = std::fabs(r / sin_deg(half));
    const device_point centre{x1 + away * cos_deg(towards), y1 + away * sin_deg(towards)};

    if (!(p0 == t1))
        if (rip_status status = path_lineto_user(ctx, t1.x, t1.y); status != rip_status::ok)
            return status;
    if (r == 0)
        return rip_status::ok;
    float from = atan2_deg(t1.y - centre.y, t1.x - centre.x, true);
    float to = atan2_deg(t2.y - centre.y, t2.x - centre.x, true);
    // The arc between the tangent points is always the shorter one. From 10 to 350 would go the
    // long way, so it becomes 370 to 350.
    if (to - from > 180)
        from += 360;
    else if (from - to > 180)
        to += 360;
    return sweep(ctx, centre.x, centre.y, std::fabs(r), from, to, t2);
}

} // namespace rip
