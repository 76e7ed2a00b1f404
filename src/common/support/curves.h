// Conversions of curves: arcs and quadratic curves become cubic curves, and cubic curves become lines.
#pragma once

#include "controller/values/edlvector.h"
#include "controller/values/geometry.h"

#include <cstddef>

namespace DIZ {

// An elliptical arc as XPS and SVG describe it, without the point it starts at.
struct CEllipticalArc {
    Point end;
    double xRadius = 0;
    double yRadius = 0;
    double rotationAngle = 0; // degrees
    bool largeArc = false;
    bool clockwise = false;
};

// Appends three points for each cubic curve. For an arc that is a straight line, it appends only the end and returns
// false. Radii that are too small are enlarged until the arc reaches its end.
bool convertArcToBezierPoints(const Point& start, const CEllipticalArc& arc, CEDLVector<Point>& points);

void quadraticToCubicControlPoints(const Point& start, const Point& control, const Point& end, Point& control1,
                                   Point& control2);

// Approximates the curve by lines that stray no farther than the tolerance, and calls line(const Point&) with the end
// of each. Parts of the curve are halved until their control points lie close enough to their chord, or until
// matters(const Point part[4]) is false.
template<class F, class M> void flattenBezier(const Point curve[4], double tolerance, F&& line, M&& matters) {
    constexpr int maxDepth = 40; // A part that is halved this often is a point.
    Point stack[maxDepth + 1][4];
    int depth = 0;
    std::copy_n(curve, 4, stack[0]);
    auto square = [](double v) { return v * v; };
    auto getBend = [&square](const Point p[4]) {
        double dx = std::max(square(3 * p[1].x - 2 * p[0].x - p[3].x), square(3 * p[2].x - p[0].x - 2 * p[3].x));
        double dy = std::max(square(3 * p[1].y - 2 * p[0].y - p[3].y), square(3 * p[2].y - p[0].y - 2 * p[3].y));
        return dx + dy;
    };
    // A curve of astronomic size would become more lines than anybody can count, so its tolerance grows with it.
    constexpr double leastPart = 1e-10;
    const double limit = std::max(16 * square(tolerance), getBend(curve) * square(leastPart));
    while (depth >= 0) {
        Point* p = stack[depth];
        if (!(getBend(p) > limit) || depth == maxDepth || !matters(p)) {
            line(p[3]);
            --depth;
            continue;
        }
        // The first half goes on top of the second.
        auto middle = [](const Point& a, const Point& b) { return Point{(a.x + b.x) / 2, (a.y + b.y) / 2}; };
        Point* first = stack[++depth];
        Point ab = middle(p[0], p[1]), bc = middle(p[1], p[2]), cd = middle(p[2], p[3]);
        Point abc = middle(ab, bc), bcd = middle(bc, cd), centre = middle(abc, bcd);
        first[0] = p[0];
        first[1] = ab;
        first[2] = abc;
        first[3] = centre;
        p[0] = centre;
        p[1] = bcd;
        p[2] = cd;
    }
}
template<class F> void flattenBezier(const Point curve[4], double tolerance, F&& line) {
    flattenBezier(curve, tolerance, line, [](const Point*) { return true; });
}

} // namespace DIZ
