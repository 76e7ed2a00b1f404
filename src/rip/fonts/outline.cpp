#include "rip/fonts/program.h"
#include "rip/graphics/path.h"

namespace rip {

void outline_builder::segment(device_point to) {
    if (path_slot* slot = path_seg_append_to(context, target, path_op::line))
        *slot = {at.x, at.y, to.x, to.y};
    else
        failed = true;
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

void outline_builder::quad(float x1, float y1, float x2, float y2) {
    const device_point c = through(x1, y1), to = through(x2, y2), from = at;
    constexpr float t = 2.0F / 3;
    if (path_slot* slot = path_seg_append_to(context, target, path_op::curve)) {
        slot[0] = {from.x, from.y, from.x + (c.x - from.x) * t, from.y + (c.y - from.y) * t};
        slot[1] = {to.x + (c.x - to.x) * t, to.y + (c.y - to.y) * t, to.x, to.y};
    } else {
        failed = true;
    }
    at = to;
}

void outline_builder::curve(float x1, float y1, float x2, float y2, float x3, float y3) {
    if (!open) {
        start = at;
        open = true;
    }
    const device_point c1 = through(x1, y1), c2 = through(x2, y2), to = through(x3, y3);
    if (path_slot* slot = path_seg_append_to(context, target, path_op::curve)) {
        slot[0] = {at.x, at.y, c1.x, c1.y};
        slot[1] = {c2.x, c2.y, to.x, to.y};
    } else {
        failed = true;
    }
    at = to;
}

void outline_builder::close() {
    if (!open)
        return;
    open = false;
    if (target->empty() || (target->last_op() != path_op::line && target->last_op() != path_op::curve))
        return; // a subpath of one point paints nothing
    if (path_slot* slot = path_seg_append_to(context, target, path_op::close))
        *slot = {at.x, at.y, start.x, start.y};
    else
        failed = true;
    at = start;
}

} // namespace rip
