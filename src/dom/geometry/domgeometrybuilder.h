// Records drawing operations and makes points-list geometries of them.
#pragma once

#include "dom/geometry/domgeometry.h"

namespace DIZ {

// Points that aren't absolute are offsets from the current point. Drawing before the first move throws errUndefined. A
// builder has no lock.
class IDOMPathGeometryBuilder : public IEDLObject {
public:
    static shared_ptr<IDOMPathGeometryBuilder> create();

    virtual void moveTo(const Point& point, bool absolute) = 0;
    virtual void lineTo(const Point& point, bool absolute, bool stroked) = 0;
    virtual void curveTo(const Point& control1, const Point& control2, const Point& end, bool absolute,
                         bool stroked) = 0;
    virtual void quadTo(const Point& control, const Point& end, bool absolute, bool stroked) = 0;
    virtual void arcTo(const Point& radii, double rotationAngle, bool largeArc, eSweepDirection sweepDirection,
                       const Point& end, bool absolute, bool stroked) = 0;
    virtual void close(bool closeFigure) = 0;
    // The builder keeps what it has recorded, so drawing may go on and further geometries can be made.
    virtual shared_ptr<IDOMPathGeometry> createGeometry(IEDLClassFactory* factory, eFillRule fillRule,
                                                        bool dropEmptyFigures = false,
                                                        const Matrix& transform = Matrix()) = 0;
    virtual Point getLastSubpathStart() const = 0;
};

// Parses XPS's abbreviated path syntax, and returns null for malformed text. allowFillRule permits the command "F".
shared_ptr<IDOMPathGeometry> convert_abbreviated_geometry_str(IEDLClassFactory* factory, const char* text,
                                                              bool allowFillRule);

} // namespace DIZ
