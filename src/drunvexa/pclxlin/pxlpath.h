// The current path and point of PCL XL. Points are given in user units and kept in page units, so a later change of the
// transform doesn't move them.
#pragma once

#include "dom/geometry/domcompactgeometry.h"

namespace DrunVexa {

using DIZ::Matrix;
using DIZ::Point;
using DIZ::shared_ptr;

// Whatever needs a current point fails with "CurrentCursorUndefined" without one. Copies are cheap.
class CPxlPath {
public:
    bool hasCurrentPoint() const { return m_hasCurrentPoint; }
    // Tells whether the path has more than a current point.
    bool hasSegments() const { return !m_elements.empty(); }
    uint32_t countElements() const { return m_elements.size(); }
    Point getUserCurrentPoint(const Matrix& ctm) const;

    void moveTo(const Point& point, const Matrix& ctm);
    void moveBy(const Point& offset, const Matrix& ctm);
    void lineTo(const Point& point, const Matrix& ctm);
    void curveTo(const Point& control1, const Point& control2, const Point& end, const Matrix& ctm);
    // Adds at most half of an upright ellipse, from the current point, which is `start`. Clockwise is as seen with y
    // down.
    void arcTo(const Point& start, const Point& end, const Point& radii, bool clockwise, const Matrix& ctm);
    void closeFigure();
    void addRectangle(const Point& corner, const Point& opposite, const Matrix& ctm);
    // Adds the outline's figures and leaves the current point as it is.
    void addOutline(const DIZ::IDOMPathGeometry& outline, const Matrix& toPage);
    // Does the same for glyphs. Some fonts draw the outer contours clockwise, and others draw them counterclockwise.
    // Here all are clockwise, as in TrueType fonts, so that glyphs of several fonts may overlap under the non-zero
    // rule.
    void addGlyphs(const DIZ::IDOMPathGeometry& outline, const Matrix& toPage);
    void addPath(const CPxlPath& other);
    // Drops the segments and keeps the current point.
    void restart();

    // The transform takes the geometry from page units to those of the node that gets it.
    shared_ptr<DIZ::IDOMPathGeometry> makeGeometry(DIZ::IEDLClassFactory* factory, DIZ::eFillRule rule,
                                                   const Matrix& transform = Matrix()) const;

private:
    void requireCurrentPoint() const;
    void addSegmentPoint(DIZ::eElementKind kind, const Point& point);
    void addElements(const DIZ::CDOMPointsList& elements, const Matrix& transform);

    // A figure gets its move with its first segment, or when it is closed as a mere point, which round caps make a dot.
    //   begun -> open             addSegmentPoint
    //   begun or open -> closed   closeFigure
    //   any -> begun              moveTo, restart, addElements
    enum class eFigure : uint8_t { begun, open, closed };
    void startFigure();

    DIZ::CDOMPointsList m_elements;
    bool m_hasCurrentPoint = false;
    eFigure m_figure = eFigure::begun;
    Point m_current, m_figureStart;
};

} // namespace DrunVexa
