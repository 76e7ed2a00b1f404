/*
 * Takes points through the matrix as they come and keeps just the current one and the subpath's
 * first, because a slot holds a segment's start as well as its end. A move writes nothing; a
 * subpath enters the path with its first segment. When a slot can't be had, a flag stays set while
 * drawing goes on, so one question to out_of_memory at the end is enough. The metrics of a program
 * come from the same calls, run without a path.
 */
#include "rip/fonts/program.h"
#include "rip/graphics/path.h"

#include <algorithm>
#include <cmath>

namespace rip {

// Larger letters have no need of hints, and in smaller ones nothing is to be seen.
bool outline_builder::worth_fitting(float units) const {
    const rip_matrix& m = matrix;
    // This is the length of the em's upright side in pixels: with d = 0.012, c = 0 and an em of
    // 1000 units it is 12. The tolerance below grows with the matrix, so small rounding errors in
    // a quarter turn don't rule out fitting.
    const float height = std::hypot(m.c, m.d) * units;
    const float tiny = 1e-4F * (std::abs(m.a) + std::abs(m.b));
    const bool upright = std::abs(m.b) <= tiny && std::abs(m.c) <= tiny,
               sideways = std::abs(m.a) <= tiny && std::abs(m.d) <= tiny;
    return for_pixels && height >= 5 && height <= 200 && (upright || sideways);
}

void outline_builder::note_language_group(uint8_t group) {
    if (for_pixels && target && group == 1)
        target->flags |= path_ideographic;
}

void outline_builder::include(device_point p) {
    const glyph_box old = bounds.value_or(glyph_box{p.x, p.y, p.x, p.y});
    bounds = {std::min(old.x0, p.x), std::min(old.y0, p.y), std::max(old.x1, p.x), std::max(old.y1, p.y)};
}

void outline_builder::bend(device_point c1, device_point c2, device_point to) {
    if (!target) {
        // Control points count too, so the box can be larger than the curve itself.
        for (const device_point p : {at, c1, c2, to})
            include(p);
    } else if (path_slot* slot = path_seg_append_to(context, target, path_op::curve)) {
        slot[0] = {at.x, at.y, c1.x, c1.y};
        slot[1] = {c2.x, c2.y, to.x, to.y};
    } else {
        failed = true;
    }
    at = to;
}

void outline_builder::segment(device_point to) {
    if (!target) {
        include(at);
        include(to);
    } else if (path_slot* slot = path_seg_append_to(context, target, path_op::line)) {
        *slot = {at.x, at.y, to.x, to.y};
    } else {
        failed = true;
    }
    at = to;
}

void outline_builder::move(float x, float y) {
    close();
    at = start = through(x, y);
    open = true;
}

void outline_builder::line(float x, float y) {
    if (!open) {
        start = at;
        open = true;
    }
    if (const device_point to = through(x, y); !(to == at))
        segment(to);
}

// Raises the curve to a cubic: each new control point lies two thirds of the way from its end to
// the old one. From 0 by way of 3 to 6 gives 2 and 4.
void outline_builder::quad(float x1, float y1, float x2, float y2) {
    const device_point c = through(x1, y1), to = through(x2, y2), from = at;
    constexpr float t = 2.0F / 3;
    bend({from.x + (c.x - from.x) * t, from.y + (c.y - from.y) * t}, {to.x + (c.x - to.x) * t, to.y + (c.y - to.y) * t},
         to);
}

void outline_builder::curve(float x1, float y1, float x2, float y2, float x3, float y3) {
    if (!open) {
        start = at;
        open = true;
    }
    bend(through(x1, y1), through(x2, y2), through(x3, y3));
}

void outline_builder::close() {
    if (!open)
        return;
    open = false;
    if (!target || target->empty() || (target->last_op() != path_op::line && target->last_op() != path_op::curve))
        return; // a subpath of one point paints nothing
    if (path_slot* slot = path_seg_append_to(context, target, path_op::close))
        *slot = {at.x, at.y, start.x, start.y};
    else
        failed = true;
    at = start;
}

glyph_metrics glyph_program::metrics(rip_context* ctx, uint32_t glyph) {
    if (const auto known = measured.find(glyph); known != measured.end())
        return known->second;
    outline_builder out(ctx, nullptr, identity_matrix);
    glyph_metrics found;
    found.is_damaged = !draw(ctx, glyph, out, found.advance);
    found.box = out.box();
    // A blank glyph of a program that grows isn't remembered, so the next call measures it again.
    if (!grows || !found.box.empty())
        measured.emplace(glyph, found);
    return found;
}

} // namespace rip
