#include "common/support/curves.h"

#include "dom/geometry/domgeometry.h"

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
    double dx = (start.x - end.x) / 2, dy = (start.y - end.y) / 2;
    double x = cosine * dx + sine * dy, y = cosine * dy - sine * dx;
    double q = rx * rx * ry * ry - rx * rx * y * y - ry * ry * x * x;
    double factor = 0;
    if (q < 0) {
        double growth = std::sqrt(x * x / (rx * rx) + y * y / (ry * ry));
        rx *= growth;
        ry *= growth;
    } else {
        factor = std::sqrt(q / (rx * rx * y * y + ry * ry * x * x));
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
    double step = sweep / pieces, reach = 4.0 / 3 * std::tan(step / 4);
    for (int i = 0; i < pieces; ++i) {
        double a = from + i * step, b = a + step;
        Point p0{std::cos(a), std::sin(a)}, p3{std::cos(b), std::sin(b)};
        points.push_back(toPage.map(p0.x - reach * p0.y, p0.y + reach * p0.x));
        points.push_back(toPage.map(p3.x + reach * p3.y, p3.y - reach * p3.x));
        points.push_back(i + 1 == pieces ? end : toPage.map(p3));
    }
    return true;
}

void quadraticToCubicControlPoints(const Point& start, const Point& control, const Point& end, Point& control1,
                                   Point& control2) {
    control1 = {start.x + 2.0 / 3 * (control.x - start.x), start.y + 2.0 / 3 * (control.y - start.y)};
    control2 = {control1.x + 1.0 / 3 * (end.x - start.x), control1.y + 1.0 / 3 * (end.y - start.y)};
}

namespace {

// This is a cubic curve as a polynomial in t.
struct PowerCubic {
    explicit PowerCubic(const Point p[4]) {
        c0 = p[0];
        c1 = {3 * (p[1].x - p[0].x), 3 * (p[1].y - p[0].y)};
        c2 = {3 * (p[2].x - p[1].x) - c1.x, 3 * (p[2].y - p[1].y) - c1.y};
        c3 = {p[3].x - p[0].x - c2.x - c1.x, p[3].y - p[0].y - c2.y - c1.y};
    }
    Point at(double t) const {
        return {c0.x + t * (c1.x + t * (c2.x + t * c3.x)), c0.y + t * (c1.y + t * (c2.y + t * c3.y))};
    }
    Point direction(double t) const {
        return {c1.x + t * (2 * c2.x + 3 * t * c3.x), c1.y + t * (2 * c2.y + 3 * t * c3.y)};
    }
    Point c0, c1, c2, c3;
};

void approximate(const PowerCubic& curve, double from, double to, int depth, CEDLVector<Point>& points) {
    Point a = curve.at(from), b = curve.at(to);
    if (depth == 0) {
        points.push_back({(a.x + b.x) / 2, (a.y + b.y) / 2});
        points.push_back(b);
        return;
    }
    // The control point is where the tangents meet, unless that is farther away than the curve is long.
    Point u = curve.direction(from), v = curve.direction(to);
    double cross = u.x * v.y - u.y * v.x;
    if (cross != 0) {
        double s = ((b.x - a.x) * v.y - (b.y - a.y) * v.x) / cross;
        Point control{a.x + s * u.x, a.y + s * u.y};
        double chord = std::hypot(b.x - a.x, b.y - a.y);
        if (std::hypot(control.x - a.x, control.y - a.y) <= chord &&
            std::hypot(control.x - b.x, control.y - b.y) <= chord) {
            points.push_back(control);
            points.push_back(b);
            return;
        }
    }
    double middle = (from + to) / 2;
    approximate(curve, from, middle, depth - 1, points);
    approximate(curve, middle, to, depth - 1, points);
}

} // namespace

void cubicToQuadratics(const Point cubic[4], CEDLVector<Point>& points) {
    PowerCubic curve(cubic);
    for (double from : {0.0, 0.25, 0.5, 0.75})
        approximate(curve, from, from + 0.25, 5, points);
    points.back() = cubic[3];
}

static shared_ptr<IDOMPathSegment> toQuadratics(IEDLClassFactory* factory, Point start,
                                                const IDOMPolyBezierSegment& segment) {
    const auto& cubics = segment.getPoints();
    CEDLVector<Point> points;
    for (uint32_t i = 0; i + 3 <= cubics.size(); i += 3) {
        const Point cubic[4] = {start, cubics[i], cubics[i + 1], cubics[i + 2]};
        cubicToQuadratics(cubic, points);
        start = cubic[3];
    }
    return IDOMPolyQuadraticBezierSegment::create(factory, segment.isStroked(), points);
}

bool convertCubicSegmentsToQuadratic(IEDLClassFactory* factory, shared_ptr<IDOMPathGeometry>& geometry) {
    if (!factory || !geometry)
        return false;
    const auto result = IDOMPathGeometry::create(factory, {}, geometry->getTransform(), geometry->getFillRule());
    for (const shared_ptr<IDOMPathFigure>& figure : geometry->getFigures()) {
        Point current = figure->getStartPoint();
        const auto converted = IDOMPathFigure::create(factory, current, figure->isClosed(), figure->isFilled());
        for (const shared_ptr<IDOMPathSegment>& segment : figure->getSegments()) {
            const auto* cubics = dynamic_cast<const IDOMPolyBezierSegment*>(segment.get());
            converted->addSegment(cubics ? toQuadratics(factory, current, *cubics) : segment);
            current = segment->getEndPoint();
        }
        result->addFigure(converted);
    }
    geometry = result;
    return true;
}

} // namespace DIZ
