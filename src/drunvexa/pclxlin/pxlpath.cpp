#include "drunvexa/pclxlin/pxlpath.h"

#include "common/support/curves.h"
#include "dom/domclassid.h"

using namespace DIZ;

namespace DrunVexa {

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
    moveTo(offset, {ctm.a, ctm.b, ctm.c, ctm.d, m_current.x, m_current.y});
}

void CPxlPath::startFigure() {
    m_figureStart = m_current;
    m_elements.append(eMoveTo, true, m_current);
}

void CPxlPath::addSegmentPoint(eElementKind kind, const Point& point) {
    requireCurrentPoint();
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

void CPxlPath::addOutline(const IDOMPathGeometry& outline, const Matrix& toPage) {
    const Matrix transform = concat(outline.getTransform(), toPage);
    const CDOMPointsList elements = getSimpleElements(outline, true);
    for (uint32_t i = 0; i < elements.size() && elements.kind(i) != eEndPath; ++i)
        m_elements.append(elements.kind(i), true, transform.map(elements.point(i)));
    m_figure = eFigure::begun;
}

void CPxlPath::addPath(const CPxlPath& other) {
    CDOMPointsList elements = m_elements;
    for (uint32_t i = 0; i < other.m_elements.size(); ++i)
        elements.append(other.m_elements[i]);
    *this = other;
    m_elements = elements;
}

void CPxlPath::restart() {
    m_elements.clear();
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
    data.elements.append(eEndPath, true, {});
    return createFromRecord<IDOMPathGeometry>(factory, classid::CDOMPointsListPathGeometry, data);
}

} // namespace DrunVexa
