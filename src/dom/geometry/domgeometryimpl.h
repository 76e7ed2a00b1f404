// What the geometry classes share. Only their source files include this.
#pragma once

#include "dom/domclassid.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/geometry/domshape.h"

#include "common/support/drunshapes.h"
#include "controller/edlerror.h"

#include <limits>

namespace DIZ {

// Accumulates the bounding box of points.
class CDOMExtent {
public:
    void add(const Point& p) {
        m_left = std::min(m_left, p.x);
        m_top = std::min(m_top, p.y);
        m_right = std::max(m_right, p.x);
        m_bottom = std::max(m_bottom, p.y);
    }
    Rect getRect() const {
        return m_left <= m_right && m_top <= m_bottom ? Rect{m_left, m_top, m_right - m_left, m_bottom - m_top}
                                                      : emptyRect;
    }

private:
    static constexpr double infinite = std::numeric_limits<double>::infinity();
    double m_left = infinite, m_top = infinite, m_right = -infinite, m_bottom = -infinite;
};

// Returns true if the points are the corners of an axis-aligned rectangle, in order. There must be four, or five of
// which the last repeats the first.
inline bool isUprightRectangle(const Point* p, uint32_t count, Point& corner, Point& opposite,
                               bool& firstEdgeHorizontal) {
    if (count != 4 && !(count == 5 && p[4] == p[0]))
        return false;
    if (p[0].x != p[1].x) {
        if (p[0].y != p[1].y)
            return false;
        firstEdgeHorizontal = true;
        if (p[2].y != p[3].y || p[3].x != p[0].x || p[1].x != p[2].x)
            return false;
    } else if (p[0].y != p[3].y || p[1].y != p[2].y || p[2].x != p[3].x) {
        return false;
    }
    corner = p[0];
    opposite = p[2];
    return true;
}

// The space in which curves are flattened, where one unit is one pixel, and the way back from it.
struct CDOMFlatteningSpace {
    CDOMFlatteningSpace(const Matrix& transform, float resolution) {
        const double scale = resolution / 96.0;
        toDevice = concat(transform, Matrix{scale, 0, 0, scale, 0, 0});
        if (!invertMatrix(toDevice, fromDevice))
            fromDevice = toDevice;
    }
    Matrix toDevice, fromDevice;
};

// Implements the operations that are the same for all kinds of geometry.
class CDOMGeometryImpl : public IDOMPathGeometry {
public:
    bool getRect(Rect& rect) const override {
        Point corner, opposite;
        bool horizontal = false, closed = false;
        if (!isRectangle(corner, opposite, horizontal, closed))
            return false;
        CDOMExtent extent;
        extent.add(corner);
        extent.add(opposite);
        rect = extent.getRect();
        return true;
    }
    shared_ptr<IDOMShape> getShape(IEDLClassFactory* factory, const Matrix& transform, float resolution) override {
        IDOMShape::Data data;
        data.resolution = resolution;
        data.shape = makeShapeFromGeometry(*this, transform, resolution);
        if (!data.shape)
            throwError(errGeneral,
                       isCompact() ? "Failed to scan convert compact shape" : "Failed to scan convert path");
        return createFromRecord<IDOMShape>(factory, classid::CDOMShape, data);
    }
};

} // namespace DIZ
