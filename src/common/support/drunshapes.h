// Sets of whole pixels, stored as bands of rows that have the same horizontal spans.
#pragma once

#include "controller/values/geometry.h"
#include "controller/ircobject.h"

#include <span>
#include <vector>

namespace DIZ {

class IDOMPathGeometry;
class IDOMPathNode;
class IEDLClassFactory;

// A shape never changes once it is made, so threads may share it. Equal areas have equal bands.
class DrunShape : public IRCObject {
public:
    // A band covers the rows from y up to the next band's y. The last band only marks the end.
    struct Band {
        int32_t y;
        uint32_t first; // This is the index of the band's first value in xs.
        bool operator==(const Band&) const = default;
    };

    bool isEmpty() const { return bands.empty(); }
    bool isRectangle() const { return bands.size() == 2 && xs.size() == 2; }
    // Returns the start and the end of each span. Ends are exclusive.
    std::span<const int32_t> spans(size_t band) const {
        return {xs.data() + bands[band].first, xs.data() + bands[band + 1].first};
    }

    std::vector<Band> bands;
    std::vector<int32_t> xs;
    int32_t x0 = 0, y0 = 0, x1 = 0, y1 = 0; // This is the bounding box; x1 and y1 are exclusive.
};

using DrunShapePtr = shared_ptr<const DrunShape>;

// Takes bands from the top down and joins those that are equal.
class DrunShapeBuilder {
public:
    DrunShapeBuilder();

    // The spans hold from row y on.
    void addBand(int32_t y, std::span<const int32_t> spans);
    // The last band ends above the row `end`.
    DrunShapePtr finish(int32_t end);

private:
    shared_ptr<DrunShape> m_shape;
};

DrunShapePtr dizShapeEmpty();
DrunShapePtr dizShapeFromRect(int32_t x0, int32_t y0, int32_t x1, int32_t y1);

DrunShapePtr dizShapeUnion(const DrunShapePtr& a, const DrunShapePtr& b);
DrunShapePtr dizShapeIntersect(const DrunShapePtr& a, const DrunShapePtr& b);
DrunShapePtr dizShapeSubtract(const DrunShapePtr& a, const DrunShapePtr& b);
DrunShapePtr dizShapeOffset(const DrunShapePtr& shape, int32_t dx, int32_t dy);
bool dizShapeEquals(const DrunShape& a, const DrunShape& b);
bool dizShapeContains(const DrunShape& a, const DrunShape& b); // Tells whether b lies inside a.
bool dizShapeIntersects(const DrunShape& a, const DrunShape& b);

enum ePixelCoverage {
    eTouchedPixels, // Each pixel that the area reaches into is covered.
    ePixelCentres,  // Only pixels whose centre is inside are covered, so areas that abut share none.
};

// The scan converter turns a path in pixel coordinates into a shape. It flattens curves into lines and sweeps down the
// rows with the list of lines that reach into each. Rows that only vertical lines cross are done in one step.
class DrunScanConverter {
public:
    // The shape will be right only in the rows from `first` up to `end`; the others cost no time. Call this first.
    void limitRows(int32_t first, int32_t end);
    void moveTo(const Point& point);
    void lineTo(const Point& point);
    void curveTo(const Point& control1, const Point& control2, const Point& end);
    // Closes the last subpath, as moveTo closes the one before it.
    DrunShapePtr makeShape(bool evenOdd, ePixelCoverage coverage = eTouchedPixels);

private:
    struct Line {
        Point top, bottom;
        int32_t winding; // It is 1 for a line that runs down, -1 for one that runs up and 0 for a horizontal one.
        int32_t firstRow, lastRow;
    };
    void close();
    void addLine(const Point& from, const Point& to);
    bool isRectangle(Rect& rect) const;

    std::vector<Line> m_lines;
    std::vector<Point> m_points; // The first few points of the subpath are kept to recognise a rectangle.
    Point m_start, m_current;
    int32_t m_firstRow = INT32_MIN, m_lastRow = INT32_MAX;
    uint32_t m_subpaths = 0;
    bool m_finite = true;
};

// Returns the filled area under the geometry's own transform and then the given one, at a resolution in pixels per
// inch. Returns null when the geometry can't be read.
DrunShapePtr makeShapeFromGeometry(const IDOMPathGeometry& geometry, const Matrix& transform, float resolution,
                                   ePixelCoverage coverage = eTouchedPixels);
// Returns the part of the filled area inside the clip, under a matrix that maps to pixels. Its cost doesn't grow
// with the rows outside the clip. A geometry that can't be read gives the empty shape.
DrunShapePtr makeClippedShape(const IDOMPathGeometry& geometry, const Matrix& toPixels, const DrunShapePtr& clip,
                              ePixelCoverage coverage = eTouchedPixels);
// Returns what the node paints, which is its fill and stroke within its clip, or null when a geometry can't be read.
DrunShapePtr makeShapeFromPath(IEDLClassFactory* factory, IDOMPathNode& path, const Matrix& transform,
                               float resolution);

} // namespace DIZ
