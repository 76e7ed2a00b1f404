// Records drawing operations and makes points-list geometries of them.
#pragma once

#include "dom/geometry/domgeometry.h"

namespace DIZ {

// Relative points count from the current point. Drawing without one is errUndefined. No lock.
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
    // The recording stays: it can go on, and make further geometries.
    virtual shared_ptr<IDOMPathGeometry> createGeometry(IEDLClassFactory* factory, eFillRule fillRule,
                                                        bool dropEmptyFigures = false,
                                                        const Matrix& transform = Matrix()) = 0;
    virtual Point getLastSubpathStart() const = 0;
};

// From XPS's path syntax; null for a text that isn't. The fill rule is the command "F".
shared_ptr<IDOMPathGeometry> convert_abbreviated_geometry_str(IEDLClassFactory* factory, const char* text,
                                                              bool allowFillRule);

} // namespace DIZ
