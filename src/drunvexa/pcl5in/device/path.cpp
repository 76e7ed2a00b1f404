/*
 * Builds a path from drawing operations and turns it into a geometry for the page model. Points
 * are mapped to device space on arrival, so the matrix may change between two operations without
 * moving what is already there. Moves go through moveTo and segments through draw, which together
 * keep the element list, the current point and the start of the subpath in step. A path must begin
 * with an absolute move, since the other operations need a current point.
 */
#include "drunvexa/pcl5in/device/path.h"

#include "dom/domclassid.h"
#include "dom/domregister.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {

const Point& CPcl5Path::getCurrent() const {
    if (!m_current)
        throwError(errUndefined);
    return *m_current;
}

// A relative point takes only the matrix's scale and skew, with the current point as its origin.
// At (100, 50) and a scale of 2, a step of (10, 0) leads to (120, 50).
Point CPcl5Path::toDevice(const Point& point, const Matrix& matrix, bool absolute) const {
    if (absolute)
        return matrix.map(point);
    return Matrix{matrix.a, matrix.b, matrix.c, matrix.d, getCurrent().x, getCurrent().y}.map(point);
}

bool CPcl5Path::endsWith(eElementKind kind) const {
    return !m_elements.empty() && m_elements.kind(m_elements.size() - 1) == kind;
}

void CPcl5Path::draw(eElementKind kind, const Point& point, bool stroked) {
    const Point from = getCurrent();
    // A segment right after a close opens a new subpath, which gets a move of its own. The
    // subpath's start needs no update, because a close ends exactly there.
    if (endsWith(eClosePath))
        m_elements.append(eMoveTo, true, from);
    m_elements.append(kind, stroked, point);
    m_current = point;
}

void CPcl5Path::moveTo(const Point& point, const Matrix& matrix, bool absolute) {
    m_subpathStart = toDevice(point, matrix, absolute);
    m_current = m_subpathStart;
    if (endsWith(eMoveTo))
        m_elements.setPoint(m_elements.size() - 1, m_subpathStart);
    else
        m_elements.append(eMoveTo, true, m_subpathStart);
}

void CPcl5Path::lineTo(const Point& point, const Matrix& matrix, bool absolute, bool penDown) {
    if (penDown)
        draw(eLineTo, toDevice(point, matrix, absolute), true);
    else
        moveTo(point, matrix, absolute);
}

void CPcl5Path::hiddenLineTo(const Point& point, const Matrix& matrix) { draw(eLineTo, matrix.map(point), false); }

void CPcl5Path::curveTo(const Point& control1, const Point& control2, const Point& end, const Matrix& matrix,
                        bool absolute, bool penDown) {
    if (!penDown) {
        moveTo(end, matrix, absolute);
        return;
    }
    // The three points are mapped before the first is drawn, since draw moves the current point
    // and relative points count from the curve's start. From (10, 10), steps of 1, 2 and 3 to the
    // right end at x = 13; mapped one by one they would end at 16.
    for (const Point& point :
         {toDevice(control1, matrix, absolute), toDevice(control2, matrix, absolute), toDevice(end, matrix, absolute)})
        draw(eCurveTo, point, true);
}

void CPcl5Path::rectangle(const Point& corner, const Point& opposite, const Matrix& matrix) {
    moveTo(corner, matrix);
    lineTo({opposite.x, corner.y}, matrix);
    lineTo(opposite, matrix);
    lineTo({corner.x, opposite.y}, matrix);
    closePath();
}

// A second close in a row does nothing. The current point returns to the subpath's start.
void CPcl5Path::closePath(bool stroked) {
    if (!endsWith(eClosePath))
        draw(eClosePath, m_subpathStart, stroked);
}

// The closing edge leads to the start tracked here, not to the point stored with the element. End
// marks are dropped because createGeometry adds its own.
void CPcl5Path::append(const CDOMPointsList& elements, const Matrix& matrix) {
    for (uint32_t i = 0; i < elements.size(); ++i) {
        const eElementKind kind = elements.kind(i);
        if (kind == eMoveTo)
            moveTo(elements.point(i), matrix);
        else if (kind == eClosePath)
            closePath(elements.flag(i));
        else if (kind != eEndPath)
            draw(kind, matrix.map(elements.point(i)), elements.flag(i));
    }
}

Point CPcl5Path::getCurrentPoint(const Matrix& matrix) const {
    const Point& current = getCurrent();
    Matrix fromDevice;
    return invertMatrix(matrix, fromDevice) ? fromDevice.map(current) : Point{};
}

// This is also true right after a move, and false without a current point.
bool CPcl5Path::isAtSubpathStart() const {
    constexpr double tolerance = 1e-5;
    return m_current && std::abs(m_current->x - m_subpathStart.x) < tolerance &&
           std::abs(m_current->y - m_subpathStart.y) < tolerance;
}

Rect CPcl5Path::getBounds(bool ignoreLoneMoves) const {
    Rect bounds = emptyRect;
    for (uint32_t i = 0; i < m_elements.size(); ++i) {
        const eElementKind kind = m_elements.kind(i);
        const bool isLast = i + 1 == m_elements.size();
        // A move right before a close counts as lone, too. The close itself adds no point, as it
        // only returns to the start.
        const bool isLoneMove = kind == eMoveTo && (isLast || m_elements.kind(i + 1) == eClosePath);
        if (kind != eClosePath && !(isLoneMove && ignoreLoneMoves))
            uniteRect(bounds, {m_elements.point(i).x, m_elements.point(i).y, 0, 0});
    }
    return bounds;
}

shared_ptr<IDOMPathGeometry> CPcl5Path::createGeometry(IEDLClassFactory* factory, const Matrix& fromDevice,
                                                       eFillRule fillRule, bool snap) const {
    // A point that should lie on a pixel's edge may have missed it by a rounding error.
    constexpr double tolerance = 1.0 / 16384;
    CDOMPointsListPathGeometryData data;
    data.factory = factory;
    data.fillRule = fillRule;
    data.dropEmptyFigures = true;
    data.elements.reserve(m_elements.size() + 1);
    uint32_t curvePoints = 0;
    for (uint32_t i = 0; i < m_elements.size(); ++i) {
        CDOMPointsListElement element = m_elements[i];
        // A curve is three elements in a row, the third of which is its end. Control points aren't
        // snapped, and the count holds only if curve elements come in threes.
        const bool isControlPoint = element.kind == eCurveTo && ++curvePoints % 3 != 0;
        // Snapping comes before the mapping, as pixels have whole coordinates only in device
        // space. The tolerance takes 9.99999 to 10, while 9.9 still goes to 9.
        if (snap && !isControlPoint)
            element.point = {std::floor(element.point.x + tolerance), std::floor(element.point.y + tolerance)};
        element.point = fromDevice.map(element.point);
        data.elements.append(element);
    }
    data.elements.append(eEndPath, true, {});
    return createPointsListGeometry(data);
}

} // namespace DrunVexa::pcl5
