/*
 * Turns arcs and quadratic curves into cubic ones. An arc is moved into a frame where its ellipse
 * is upright, its centre and angles are found there, and its pieces are built on the unit circle
 * and mapped back to the page.
 */
#include "common/support/curves.h"

#include <cmath>
#include <numbers>

namespace DIZ {

using std::numbers::pi;

bool convertArcToBezierPoints(const Point& start, const CEllipticalArc& arc, CEDLVector<Point>& points) {
    double rx = std::abs(arc.xRadius), ry = std::abs(arc.yRadius);
    const Point& end = arc.end;
    if (start == end || rx == 0 || ry == 0) {
        points.push_back(end);
        return false;
    }

    // The centre is found as in SVG's implementation notes, in a space where the ellipse is upright.
    double angle = arc.rotationAngle * pi / 180, sine = std::sin(angle), cosine = std::cos(angle);
    // In the upright frame, whose origin is the chord's midpoint, the start is (x, y) and the end
    // is (-x, -y).
    double dx = (start.x - end.x) / 2, dy = (start.y - end.y) / 2;
    double x = cosine * dx + sine * dy, y = cosine * dy - sine * dx;
    double q = rx * rx * ry * ry - rx * rx * y * y - ry * ry * x * x;
    double factor = 0;
    // No ellipse of this size reaches both points. It grows until the chord is a diameter, with
    // the centre at its midpoint: for a chord of 50 along x, radii 10 and 5 grow by 2.5.
    if (q < 0) {
        double growth = std::sqrt(x * x / (rx * rx) + y * y / (ry * ry));
        rx *= growth;
        ry *= growth;
    } else {
        factor = std::sqrt(q / (rx * rx * y * y + ry * ry * x * x));
        // Two centres are possible, and the flags choose between them.
        if (arc.largeArc == arc.clockwise)
            factor = -factor;
    }
    double cx = factor * rx * y / ry, cy = -factor * ry * x / rx;
    Matrix toPage{rx * cosine,
                  rx * sine,
                  -ry * sine,
                  ry * cosine,
                  cosine * cx - sine * cy + (start.x + end.x) / 2,
                  sine * cx + cosine * cy + (start.y + end.y) / 2};

    double from = std::atan2((y - cy) / ry, (x - cx) / rx);
    double sweep = std::atan2((-y - cy) / ry, (-x - cx) / rx) - from;
    // With y running down, clockwise means a rising angle. The same centre can yield a sweep of 90
    // degrees clockwise or -270 the other way.
    if (arc.clockwise && sweep < 0)
        sweep += 2 * pi;
    else if (!arc.clockwise && sweep > 0)
        sweep -= 2 * pi;
    if (!std::isfinite(sweep)) { // The radii are too large for a double.
        points.push_back(end);
        return false;
    }

    // Each cubic curve covers a quarter turn at most.
    int pieces = std::max(1, int(std::ceil(std::abs(sweep) / (pi / 2) - 1e-9)));
    // The reach has the sign of the sweep, so the control points lie along the direction of
    // travel. It is about 0.552 for a quarter turn.
    double step = sweep / pieces, reach = 4.0 / 3 * std::tan(step / 4);
    for (int i = 0; i < pieces; ++i) {
        double a = from + i * step, b = a + step;
        Point p0{std::cos(a), std::sin(a)}, p3{std::cos(b), std::sin(b)};
        points.push_back(toPage.map(p0.x - reach * p0.y, p0.y + reach * p0.x));
        points.push_back(toPage.map(p3.x + reach * p3.y, p3.y - reach * p3.x));
        // The last point is the given end itself, so rounding leaves no gap before whatever
        // follows.
        points.push_back(i + 1 == pieces ? end : toPage.map(p3));
    }
    return true;
}

// Each control point lies two thirds of the way from its end to the quadratic one: 0, 3, 3 gives 2
// and 3. control1 is written before start and end are read again, so it must not be the same
// object as either.
void quadraticToCubicControlPoints(const Point& start, const Point& control, const Point& end, Point& control1,
                                   Point& control2) {
    control1 = {start.x + 2.0 / 3 * (control.x - start.x), start.y + 2.0 / 3 * (control.y - start.y)};
    control2 = {control1.x + 1.0 / 3 * (end.x - start.x), control1.y + 1.0 / 3 * (end.y - start.y)};
}

} // namespace DIZ
