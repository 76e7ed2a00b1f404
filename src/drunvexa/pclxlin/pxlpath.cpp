/*
 * Collects the current path as a list of elements in page units, with points mapped as they
 * arrive. A move is only remembered at first: the first segment or a close writes it, and m_figure
 * tells which stage the figure has reached. Lines, curves and arcs go through addSegmentPoint,
 * which needs the current point that moveTo has set. Outlines and glyphs go through addElements
 * and leave that point alone. makeGeometry works on a copy of the list, so the path can still grow
 * afterwards.
 */
#include "drunvexa/pclxlin/pxlpath.h"

#include "common/support/curves.h"
#include "dom/domclassid.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// Calls visit(first, end) for the elements of each figure, which begins with a move.
template<class F> void forEachFigure(const CDOMPointsList& elements, F&& visit) {
    uint32_t first = 0;
    // The loop goes one past the end to finish the last figure, too, and doesn't touch an empty
    // list. For move, line, close, move, line, end it visits (0, 3) and (3, 5); what begins at 5
    // has no move and is passed over.
    for (uint32_t i = 1; i <= elements.size(); ++i) {
        if (i < elements.size() && elements.kind(i) != eMoveTo && elements.kind(i) != eEndPath)
            continue;
        if (elements.kind(first) == eMoveTo)
            visit(first, i);
        first = i;
    }
}

// Tells how the outer contours of glyphs run, as seen with y down: they enclose more than the inner ones. The polygon
// of all points is close enough to the curves.
bool isCounterclockwise(const CDOMPointsList& elements) {
    double area = 0;
    forEachFigure(elements, [&](uint32_t first, uint32_t end) {
        // A close has no point of its own, so it must not count as a corner.
        if (elements.kind(end - 1) == eClosePath)
            --end;
        Point before = elements.point(end - 1);
        for (uint32_t i = first; i < end; ++i) {
            const Point& point = elements.point(i);
            // Each edge adds twice the signed area between it and the origin. The points (0, 0),
            // (1, 0), (1, 1) run clockwise with y down and give 1, so a negative sum means
            // counterclockwise.
            area += before.x * point.y - point.x * before.y;
            before = point;
        }
    });
    return area < 0;
}

// Each figure begins at its last point then. The kind of an element is that of the segment that ends there, so the
// kinds move on by one.
CDOMPointsList reverseFigures(const CDOMPointsList& elements) {
    CDOMPointsList reversed;
    forEachFigure(elements, [&](uint32_t first, uint32_t end) {
        const bool isClosed = elements.kind(end - 1) == eClosePath;
        const uint32_t last = end - 1 - isClosed;
        reversed.append(eMoveTo, true, elements.point(last));
        // Move A, line B, curve C D E becomes move E, curve D C B, line A: the line that ended at
        // B now ends at A.
        for (uint32_t i = last; i > first; --i)
            reversed.append(elements.kind(i), true, elements.point(i - 1));
        if (isClosed)
            reversed.append(eClosePath, true, {});
    });
    return reversed;
}

} // namespace

void CPxlPath::requireCurrentPoint() const {
    if (!m_hasCurrentPoint)
        throwError(errPCLXL, "CurrentCursorUndefined", 0);
}

Point CPxlPath::getUserCurrentPoint(const Matrix& ctm) const {
    requireCurrentPoint();
    Matrix inverse;
    invertMatrix(ctm, inverse);
    return inverse.map(m_current);
}

void CPxlPath::moveTo(const Point& point, const Matrix& ctm) {
    m_current = ctm.map(point);
    m_hasCurrentPoint = true;
    m_figure = eFigure::begun;
}

void CPxlPath::moveBy(const Point& offset, const Matrix& ctm) {
    requireCurrentPoint();
    // The current point replaces the transform's own shift, so the offset is only scaled and
    // turned. With a scale of 0.16 and the current point (10, 20), an offset of (100, 0) leads to
    // (26, 20).
    moveTo(offset, {ctm.a, ctm.b, ctm.c, ctm.d, m_current.x, m_current.y});
}

void CPxlPath::startFigure() {
    m_figureStart = m_current;
    m_elements.append(eMoveTo, true, m_current);
}

void CPxlPath::addSegmentPoint(eElementKind kind, const Point& point) {
    requireCurrentPoint();
    // After a close, m_current is the start of the closed figure, so a segment that follows
    // without a move begins a new figure there.
    if (std::exchange(m_figure, eFigure::open) != eFigure::open)
        startFigure();
    m_elements.append(kind, true, point);
    m_current = point;
}

void CPxlPath::lineTo(const Point& point, const Matrix& ctm) { addSegmentPoint(eLineTo, ctm.map(point)); }

void CPxlPath::curveTo(const Point& control1, const Point& control2, const Point& end, const Matrix& ctm) {
    for (const Point& point : {control1, control2, end})
        addSegmentPoint(eCurveTo, ctm.map(point));
}

// The curves are made in user space, where the ellipse is upright whatever the transform is.
void CPxlPath::arcTo(const Point& start, const Point& end, const Point& radii, bool clockwise, const Matrix& ctm) {
    CEDLVector<Point> points;
    const bool curved = convertArcToBezierPoints(start, {end, radii.x, radii.y, 0, false, clockwise}, points);
    for (const Point& point : points)
        addSegmentPoint(curved ? eCurveTo : eLineTo, ctm.map(point));
}

void CPxlPath::closeFigure() {
    requireCurrentPoint();
    const eFigure figure = std::exchange(m_figure, eFigure::closed);
    // A second close in a row adds nothing.
    if (figure == eFigure::closed)
        return;
    if (figure == eFigure::begun)
        startFigure();
    m_elements.append(eClosePath, true, {});
    m_current = m_figureStart;
}

void CPxlPath::addRectangle(const Point& corner, const Point& opposite, const Matrix& ctm) {
    moveTo(corner, ctm);
    lineTo({corner.x, opposite.y}, ctm);
    lineTo(opposite, ctm);
    lineTo({opposite.x, corner.y}, ctm);
    closeFigure();
}

void CPxlPath::addElements(const CDOMPointsList& elements, const Matrix& transform) {
    for (uint32_t i = 0; i < elements.size() && elements.kind(i) != eEndPath; ++i)
        m_elements.append(elements.kind(i), true, transform.map(elements.point(i)));
    // The last element now belongs to a foreign figure. The next segment must therefore write its
    // own move from the current point, or it would continue that figure.
    m_figure = eFigure::begun;
}

void CPxlPath::addOutline(const IDOMPathGeometry& outline, const Matrix& toPage) {
    addElements(getSimpleElements(outline, true), concat(outline.getTransform(), toPage));
}

void CPxlPath::addGlyphs(const IDOMPathGeometry& outline, const Matrix& toPage) {
    const CDOMPointsList elements = getSimpleElements(outline, true);
    // The direction is judged for the whole outline, and all its figures are reversed together, so
    // holes stay opposite to their outer contours.
    addElements(isCounterclockwise(elements) ? reverseFigures(elements) : elements,
                concat(outline.getTransform(), toPage));
}

void CPxlPath::addPath(const CPxlPath& other) {
    CDOMPointsList elements = m_elements;
    // The other path's elements go behind the present ones, while its current point and figure
    // state take over, so that further segments continue its last figure. The list is built apart
    // because the assignment replaces m_elements.
    for (uint32_t i = 0; i < other.m_elements.size(); ++i)
        elements.append(other.m_elements[i]);
    *this = other;
    m_elements = elements;
}

void CPxlPath::restart() {
    m_elements.clear();
    // Without this, the next segment would be added to an empty list with no move before it.
    m_figure = eFigure::begun;
}

shared_ptr<IDOMPathGeometry> CPxlPath::makeGeometry(IEDLClassFactory* factory, eFillRule rule,
                                                    const Matrix& transform) const {
    CDOMPointsListPathGeometryData data;
    data.factory = factory;
    data.transform = transform;
    data.fillRule = rule;
    data.elements = m_elements;
    data.elements.reserve(m_elements.size() + 1);
    // The end mark goes only into the copy, as m_elements must stay open for more segments.
    data.elements.append(eEndPath, true, {});
    return createPointsListGeometry(data);
}

} // namespace DrunVexa
