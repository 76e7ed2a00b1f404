#include "dom/annotations/appearanceshapes.h"

#include "dom/geometry/domgeometrybuilder.h"

namespace DIZ {

namespace {

// A hair-thin quadrilateral would otherwise ask for millions of swings.
constexpr double mostZigzagSteps = 4000;

double distanceBetween(const Point& a, const Point& b) { return std::hypot(b.x - a.x, b.y - a.y); }

Point pointBetween(const Point& from, const Point& to, double fraction) {
    return {from.x + (to.x - from.x) * fraction, from.y + (to.y - from.y) * fraction};
}

// Returns the corners in the order that nearly all files use. Some follow the letter of the standard instead and go
// around the text, from the start of its lower edge. Others go around from the start of its upper edge.
std::array<Point, 4> sortCorners(const std::array<Point, 4>& c) {
    const auto side = [](const Point& from, const Point& to, const Point& p) {
        return (to.x - from.x) * (p.y - from.y) - (to.y - from.y) * (p.x - from.x);
    };
    // The first and third corner then lie opposite each other, and so do the others: the lines between them cross.
    const bool goAround =
        side(c[0], c[2], c[1]) * side(c[0], c[2], c[3]) < 0 && side(c[1], c[3], c[0]) * side(c[1], c[3], c[2]) < 0;
    if (!goAround)
        return c;
    const bool clockwise = side(c[0], c[1], c[2]) > 0;
    return clockwise ? std::array{c[0], c[1], c[3], c[2]} : std::array{c[3], c[2], c[0], c[1]};
}

void insetSide(double& start, double& length, double inset) {
    const double step = std::min(inset, length / 2);
    start += step;
    length -= 2 * step;
}

} // namespace

Rect insetRect(Rect rect, double dx, double dy) {
    if (!rect.isEmpty()) {
        insetSide(rect.x, rect.width, dx);
        insetSide(rect.y, rect.height, dy);
    }
    return rect;
}

shared_ptr<IDOMPathGeometry> createPolylines(IEDLClassFactory* factory, std::span<const std::vector<Point>> figures,
                                             bool closed) {
    const shared_ptr<IDOMPathGeometryBuilder> builder = IDOMPathGeometryBuilder::create();
    for (const std::vector<Point>& points : figures) {
        if (points.empty())
            continue;
        builder->moveTo(points.front(), true);
        for (const Point& point : std::span(points).subspan(1))
            builder->lineTo(point, true, true);
        if (closed)
            builder->close(true);
    }
    return builder->createGeometry(factory, eFillNonZero);
}

shared_ptr<IDOMPathGeometry> createPolyline(IEDLClassFactory* factory, const std::vector<Point>& points) {
    return createPolylines(factory, {&points, 1}, false);
}

CTextQuad::CTextQuad(const std::array<Point, 4>& given) : CTextQuad(sortCorners(given), Sorted()) {}

CTextQuad::CTextQuad(const std::array<Point, 4>& corners, Sorted)
    : m_upperLeft(corners[0]), m_upperRight(corners[1]), m_lowerLeft(corners[2]), m_lowerRight(corners[3]),
      m_length(distanceBetween(m_lowerLeft, m_lowerRight)),
      m_height(distanceBetween(m_lowerLeft, m_upperLeft)), m_frame{1, 0, 0, 1, m_lowerLeft.x, m_lowerLeft.y} {
    rotateMatrix(m_frame, std::atan2(m_lowerRight.y - m_lowerLeft.y, m_lowerRight.x - m_lowerLeft.x));
}

std::vector<Point> CTextQuad::getOutline() const { return {m_lowerLeft, m_lowerRight, m_upperRight, m_upperLeft}; }

std::vector<Point> CTextQuad::getLineAcross(double fraction) const {
    return {pointBetween(m_lowerLeft, m_upperLeft, fraction), pointBetween(m_lowerRight, m_upperRight, fraction)};
}

std::vector<Point> CTextQuad::getLineAbove(double distance) const {
    return {m_frame.map(0, -distance), m_frame.map(m_length, -distance)};
}

std::vector<Point> CTextQuad::getZigzagAbove(double distance, double amplitude) const {
    std::vector<Point> points{m_frame.map(0, -distance)};
    if (!(amplitude > 0) || !std::isfinite(m_length))
        return points;
    const auto steps = uint32_t(std::min(m_length / amplitude + 0.5, mostZigzagSteps));
    constexpr double swings[] = {0, 1, 0, -1};
    for (uint32_t i = 1; i <= steps; ++i)
        points.push_back(m_frame.map(i * (m_length / steps), swings[i % 4] * amplitude - distance));
    return points;
}

shared_ptr<IDOMPathGeometry> createShapeInBox(IEDLClassFactory* factory, const Rect& box, bool ellipse) {
    if (!(box.width > 0 && box.height > 0))
        return nullptr;
    const Rect unit{0, 0, 1, 1};
    const Matrix toBox{box.width, 0, 0, box.height, box.x, box.y};
    return ellipse ? IDOMPathGeometry::createEllipse(factory, unit, toBox)
                   : IDOMPathGeometry::createFromRect(factory, unit, true, toBox);
}

} // namespace DIZ
