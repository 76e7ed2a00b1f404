// A glyph's outline on its way from a font program to a path. Readers keep one between glyphs, so that drawing
// allocates nothing.
#pragma once

#include "rip/graphics/matrix.h"

#include <cstdint>
#include <vector>

namespace rip {

struct glyph_shape {
    enum step : uint8_t { to_move, to_line, to_quad, to_curve, to_close };

    std::vector<step> steps;
    std::vector<device_point> points; // Each step has as many as points_of tells.

    static int points_of(step s) {
        constexpr int counts[] = {1, 1, 2, 3, 0};
        return counts[s];
    }

    void clear() {
        steps.clear();
        points.clear();
    }
    void move(device_point p) { add(to_move, p); }
    void line(device_point p) { add(to_line, p); }
    void quad(device_point c, device_point p) { add(to_quad, c, p); }
    void curve(device_point c, device_point d, device_point p) { add(to_curve, c, d, p); }
    void close() { steps.push_back(to_close); }

    // Draws the shape through move, line, quad, curve and close of `out`, which take coordinates.
    template<class Out> void replay(Out& out) const {
        const device_point* p = points.data();
        for (step s : steps) {
            switch (s) {
            case to_move:
                out.move(p->x, p->y);
                break;
            case to_line:
                out.line(p->x, p->y);
                break;
            case to_quad:
                out.quad(p->x, p->y, p[1].x, p[1].y);
                break;
            case to_curve:
                out.curve(p->x, p->y, p[1].x, p[1].y, p[2].x, p[2].y);
                break;
            case to_close:
                out.close();
                break;
            }
            p += points_of(s);
        }
    }

private:
    void add(step s, auto... more) {
        steps.push_back(s);
        (points.push_back(more), ...);
    }
};

} // namespace rip
