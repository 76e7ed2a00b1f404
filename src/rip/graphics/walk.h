// One walk over a path's segments for everybody who turns paths into something else.
#pragma once

#include "rip/graphics/path.h"

namespace rip {

// Calls the visitor for each subpath:
//     bool begin(device_point start)
//     bool line(device_point from, device_point to)
//     bool curve(device_point from, device_point c1, device_point c2, device_point to)
//     bool close(device_point from, device_point start)   also for open subpaths that are to be closed
//     bool end()                                          an open subpath ends
// Segments follow each other without gaps: lines are added where the path has any. The visitor ends the walk by
// returning false. The slots [first, end) hold whole subpaths.
template<class Visitor>
bool path_walk_slots(const rip_path* path, uint32_t first, uint32_t end, open_subpaths open, Visitor& visitor) {
    bool inside = false;
    device_point start, last;
    const auto reach = [&](device_point p) {
        if (!inside) {
            inside = true;
            start = p;
            return visitor.begin(p);
        }
        return p == last || visitor.line(last, p);
    };
    const auto finish = [&] {
        if (!inside)
            return true;
        inside = false;
        return open == open_subpaths::close ? visitor.close(last, start) : visitor.end();
    };
    for (uint32_t i = first; i < end; ++i) {
        const path_slot& slot = path->slots[i];
        const device_point from{slot.x0, slot.y0}, to{slot.x1, slot.y1};
        switch (path->ops[i]) {
        case path_op::line:
            if (!reach(from) || !visitor.line(from, to))
                return false;
            last = to;
            break;
        case path_op::curve: {
            const path_slot& second = path->slots[++i];
            const device_point arrival{second.x1, second.y1};
            if (!reach(from) || !visitor.curve(from, to, {second.x0, second.y0}, arrival))
                return false;
            last = arrival;
            break;
        }
        case path_op::close:
            if (!reach(from) || !visitor.close(from, start))
                return false;
            inside = false;
            break;
        case path_op::move:
        case path_op::glyph:
            if (!finish())
                return false;
            break;
        }
    }
    return finish();
}

template<class Visitor> bool path_walk(const rip_path* path, open_subpaths open, Visitor& visitor) {
    return path_walk_slots(path, 0, path->count, open, visitor);
}

// Calls `begin`, `line` and `close` of such a visitor for each of the rectangles that a region consists of.
template<class Visitor> void region_walk(const region& shape, Visitor& visitor) {
    for (int32_t band = 0; band < shape.band_count(); ++band) {
        const auto y0 = static_cast<float>(shape.rows[band].y), y1 = static_cast<float>(shape.rows[band + 1].y);
        const std::span<const int32_t> xs = shape.band(band);
        for (size_t i = 0; i < xs.size(); i += 2) {
            const auto x0 = static_cast<float>(xs[i]), x1 = static_cast<float>(xs[i + 1]);
            visitor.begin({x0, y0});
            visitor.line({x0, y0}, {x1, y0});
            visitor.line({x1, y0}, {x1, y1});
            visitor.line({x1, y1}, {x0, y1});
            visitor.close({x0, y1}, {x0, y0});
        }
    }
}

} // namespace rip
