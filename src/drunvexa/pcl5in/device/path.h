// A path under construction. Points come in any space, with the matrix that maps it, and are kept in device space.
#pragma once

#include "drunvexa/pcl5in/basics.h"

#include "dom/geometry/domcompactgeometry.h"

#include <optional>

namespace DrunVexa::pcl5 {

// Copies are cheap: they share the points until one of them changes. Whatever needs a current point throws
// errUndefined without one. A relative point counts from the current point.
class CPcl5Path {
public:
    // A move replaces a move that comes right before it. With the pen up, the drawing operations are moves.
    void moveTo(const Point& point, const Matrix& matrix, bool absolute = true);
    void lineTo(const Point& point, const Matrix& matrix, bool absolute = true, bool penDown = true);
    void curveTo(const Point& control1, const Point& control2, const Point& end, const Matrix& matrix,
                 bool absolute = true, bool penDown = true);
    void rectangle(const Point& corner, const Point& opposite, const Matrix& matrix);
    // Adds an edge that bounds a fill but isn't stroked.
    void hiddenLineTo(const Point& point, const Matrix& matrix);
    // Without `stroked` the closing edge is hidden in the same way.
    void closePath(bool stroked = true);
    // Appends elements of the kinds move, line, curve and close.
    void append(const DIZ::CDOMPointsList& elements, const Matrix& matrix);

    bool hasCurrentPoint() const { return m_current.has_value(); }
    // Returns the current point, mapped back through the matrix. It is (0, 0) if the matrix has no inverse.
    Point getCurrentPoint(const Matrix& matrix) const;
    bool isAtSubpathStart() const;
    // The bounds are in device space and include the control points. A lone move is one that no line or curve follows.
    Rect getBounds(bool ignoreLoneMoves) const;
    const DIZ::CDOMPointsList& getElements() const { return m_elements; }

    // Maps the points from device space by the matrix. With `snap` they first move to the corner of their pixel.
    shared_ptr<DIZ::IDOMPathGeometry> createGeometry(DIZ::IEDLClassFactory* factory, const Matrix& fromDevice,
                                                     DIZ::eFillRule fillRule, bool snap) const;

private:
    const Point& getCurrent() const;
    Point toDevice(const Point& point, const Matrix& matrix, bool absolute) const;
    bool endsWith(DIZ::eElementKind kind) const;
    void draw(DIZ::eElementKind kind, const Point& point, bool stroked);

    DIZ::CDOMPointsList m_elements;
    std::optional<Point> m_current;
    Point m_subpathStart;
};

} // namespace DrunVexa::pcl5
