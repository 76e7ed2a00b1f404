/*
 * Implements line, cubic, quadratic and arc segments, the figures that chain them, and the
 * geometry that measures, converts and flattens those figures. A segment doesn't store its start
 * point, so code that walks a figure carries a current point: it begins at the figure's start and
 * moves to each segment's end. Objects are made by filling a Data record and passing it to the
 * class factory, which finds the class by the IDs listed in geometryClasses. Clones also pass a
 * copied record through the factory. Changes to segments and figures go through edit(), which
 * throws once the object is immutable.
 */
#include "dom/geometry/domgeometry.h"

#include "dom/domclone.h"
#include "dom/geometry/domgeometryimpl.h"
#include "dom/domhashing.h"
#include "dom/domrecord.h"
#include "dom/domregister.h"

#include "common/support/curves.h"
#include "controller/values/edlhash.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMPathGeometry::Data, Data);
DOM_RECORD_BODY(IDOMPathFigure::Data, Data);

namespace {

// Hashing the count first keeps lists of different lengths apart. The walk stops at the first part
// that can't be hashed, so after a false result the state holds only some of the parts and must
// not be used. Parts are dereferenced unchecked, which relies on the null checks in init and the
// add methods.
template<class T> bool hashAll(const CEDLVector<shared_ptr<T>>& parts, uint64_t& state) {
    hashValue(parts.size(), state);
    return std::all_of(parts.begin(), parts.end(), [&](const auto& part) { return hashHashable(*part, state); });
}

// Both init methods refuse a record for which this returns true, because the loops over figures
// and segments dereference each pointer without a check.
template<class T> bool haveNull(const CEDLVector<shared_ptr<T>>& parts) {
    return std::any_of(parts.begin(), parts.end(), [](const shared_ptr<T>& part) { return !part; });
}

} // namespace

// ---- Segments

namespace {

// The Kind structs supply everything that differs between the three point-based segments, so that
// CDOMPolySegment can be written once. The group drives the check for complete pieces, the name
// appears in the error for immutable objects, and the tag starts the hash so that equal points in
// different kinds of segment give different input.
struct LineKind {
    using Interface = IDOMPolyLineSegment;
    static constexpr eSegmentType type = eSegmentPolyLine;
    static constexpr uint32_t group = 1; // Each piece takes this many points.
    // badCount can stay empty here, because a count modulo 1 is 0 and the check in getPoints can't
    // fail for lines.
    static constexpr const char *name = "IDOMPolyLineSegment", *tag = "LineSeg", *badCount = "";
    static const CClassID& classID() { return classid::CDOMPolyLineSegment; }
};
struct BezierKind {
    using Interface = IDOMPolyBezierSegment;
    static constexpr eSegmentType type = eSegmentPolyBezier;
    static constexpr uint32_t group = 3;
    static constexpr const char *name = "IDOMPolyBezierSegment", *tag = "BezSeg",
                                *badCount = "Invalid number of points in a poly bezier";
    static const CClassID& classID() { return classid::CDOMPolyBezierSegment; }
};
struct QuadraticKind {
    using Interface = IDOMPolyQuadraticBezierSegment;
    static constexpr eSegmentType type = eSegmentPolyQuadraticBezier;
    static constexpr uint32_t group = 2;
    static constexpr const char *name = "IDOMPolyQuadraticBezierSegment", *tag = "QuadSeg",
                                *badCount = "Invalid number of points in a quadratic bezier";
    static const CClassID& classID() { return classid::CDOMPolyQuadraticBezierSegment; }
};

} // namespace

// Holds the points of one segment kind. Points may be added one at a time, so the list can be
// incomplete for a while; getPoints checks it when it is read, not when it is changed.
template<class Kind> class CDOMPolySegment : public Kind::Interface {
public:
    using Interface = typename Kind::Interface;
    using Data = typename Interface::Data;

    const CClassID& getClassID() const override { return Kind::classID(); }
    bool init(CClassParams* params) override { return takeRecord(m_data, params); }
    // The lock is cleared in the copied record, not in the original, so a clone of an immutable
    // segment can be edited while its source stays locked.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        Data data = m_data;
        data.immutable = false;
        return cloneFromRecord(getClassID(), data, copy, factory);
    }
    // Reads the record directly instead of calling getPoints, so a segment with an incomplete
    // curve can be hashed without an exception. The immutable flag is left out, so locking a
    // segment doesn't change its hash.
    bool hash(uint64_t& state) override {
        hashText(Kind::tag, state);
        hashValue(m_data.stroked, state);
        hashBytes(m_data.points.data(), m_data.points.size() * uint32_t(sizeof(Point)), state);
        return true;
    }

    eSegmentType getSegmentType() const override { return Kind::type; }
    bool isStroked() const override { return m_data.stroked; }
    void setStroked(bool stroked) override { edit().stroked = stroked; }
    // The start point has to be added because it isn't among the stored points. Control points
    // count too: a Bezier curve lies within the hull of its control points, so the box contains
    // the curve but may be larger than it.
    Rect getBounds(const Point& startPoint) const override {
        CDOMExtent extent;
        extent.add(startPoint);
        for (const Point& point : getPoints())
            extent.add(point);
        return extent.getRect();
    }
    // This doesn't check for complete pieces. While a curve is being built, the result is simply
    // the last point added, which may be a control point.
    Point getEndPoint() const override {
        if (m_data.points.empty())
            throwError(errBadPath, "Cannot get end point of a segment that has no points");
        return m_data.points.back();
    }
    bool isImmutable() const override { return m_data.immutable; }
    void setImmutable() override { m_data.immutable = true; }

    // Throws unless the points form whole pieces. For cubic curves, 6 points pass (6 % 3 = 0) and
    // 4 points throw (4 % 3 = 1); an empty list passes. Callers depend on this when they step
    // through the list by 2 or 3 and read ahead without checking the range.
    const CEDLVector<Point>& getPoints() const override {
        if (m_data.points.size() % Kind::group)
            throwError(errBadPath, Kind::badCount);
        return m_data.points;
    }
    uint32_t getNumPoints() const override { return getPoints().size(); }
    void clearPoints() override { edit().points.clear(); }
    void addPoint(const Point& point) override { edit().points.push_back(point); }

    // Accepts only whole pieces, including none at all, and reports a bad count as
    // errBadArguments, whereas getPoints reports it as errBadPath.
    static shared_ptr<Interface> make(IEDLClassFactory* factory, bool stroked, const CEDLVector<Point>& points) {
        if (!factory || points.size() % Kind::group)
            throwError(errBadArguments);
        Data data;
        data.stroked = stroked;
        data.points = points;
        return createFromRecord<Interface>(factory, Kind::classID(), data);
    }

protected:
    // Every change except setImmutable must get the record here, so that a locked segment throws
    // before anything is modified.
    Data& edit() {
        if (m_data.immutable)
            throwError(errImmutableGeometry, Kind::name);
        return m_data;
    }
    Data m_data;
};

class CDOMPolyLineSegment : public CDOMPolySegment<LineKind> {};
class CDOMPolyBezierSegment : public CDOMPolySegment<BezierKind> {};
class CDOMPolyQuadraticBezierSegment : public CDOMPolySegment<QuadraticKind> {
public:
    // Each pair of control point and end becomes two control points and the same end, so 4 points
    // give 6. Because getPoints has verified an even count, points[i + 1] is in range. The start
    // point is needed since the first curve's control points depend on it.
    shared_ptr<IDOMPolyBezierSegment> convertToCubic(IEDLClassFactory* factory, const Point& startPoint) override {
        const CEDLVector<Point>& points = getPoints();
        CEDLVector<Point> cubics;
        cubics.setCapacity(points.size() / 2 * 3);
        Point current = startPoint, control1, control2;
        for (uint32_t i = 0; i < points.size(); i += 2) {
            quadraticToCubicControlPoints(current, points[i], points[i + 1], control1, control2);
            // The current point may move only after the control points are computed, because they
            // are derived from where this curve starts. It then serves as this curve's end and the
            // next one's start.
            current = points[i + 1];
            cubics.push_back(control1);
            cubics.push_back(control2);
            cubics.push_back(current);
        }
        return IDOMPolyBezierSegment::create(factory, m_data.stroked, cubics);
    }
};

shared_ptr<IDOMPolyLineSegment> IDOMPolyLineSegment::create(IEDLClassFactory* factory, bool stroked,
                                                            const Points& points) {
    return CDOMPolyLineSegment::make(factory, stroked, points);
}
shared_ptr<IDOMPolyBezierSegment> IDOMPolyBezierSegment::create(IEDLClassFactory* factory, bool stroked,
                                                                const Points& points) {
    return CDOMPolyBezierSegment::make(factory, stroked, points);
}
shared_ptr<IDOMPolyQuadraticBezierSegment> IDOMPolyQuadraticBezierSegment::create(IEDLClassFactory* factory,
                                                                                  bool stroked, const Points& points) {
    return CDOMPolyQuadraticBezierSegment::make(factory, stroked, points);
}

// Stores the arc as its parameters and computes points only on request, because they depend on a
// start point that the segment doesn't know.
class CDOMArcSegment : public IDOMArcSegment {
public:
    const CClassID& getClassID() const override { return classid::CDOMArcSegment; }
    bool init(CClassParams* params) override { return takeRecord(m_data, params); }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        Data data = m_data;
        data.immutable = false;
        return cloneFromRecord(getClassID(), data, copy, factory);
    }
    // Copying the fields to an array of doubles gives them one fixed layout, so padding bytes in
    // the record can't affect the hash. The immutable flag is left out, as for the other segments.
    bool hash(uint64_t& state) override {
        hashText("ArcSeg", state);
        double values[] = {
            m_data.point.x,       m_data.point.y,          m_data.xRadius,         m_data.yRadius,
            m_data.rotationAngle, double(m_data.largeArc), double(m_data.stroked), double(m_data.sweepDirection)};
        hashBytes(values, sizeof values, state);
        return true;
    }

    eSegmentType getSegmentType() const override { return eSegmentArc; }
    bool isStroked() const override { return m_data.stroked; }
    void setStroked(bool stroked) override { edit().stroked = stroked; }
    Rect getBounds(const Point& startPoint) const override {
        CDOMExtent extent;
        extent.add(startPoint);
        CEDLVector<Point> points;
        // The return value, which tells curves from lines, doesn't matter here: the points are
        // added to the box in both cases. For curves they include control points, so the box may
        // be larger than the arc.
        convertArcToBezierPoints(startPoint, getArc(), points);
        for (const Point& point : points)
            extent.add(point);
        return extent.getRect();
    }
    Point getEndPoint() const override { return m_data.point; }
    bool isImmutable() const override { return m_data.immutable; }
    void setImmutable() override { m_data.immutable = true; }

    Point getPoint() const override { return m_data.point; }
    void setPoint(const Point& point) override { edit().point = point; }
    // The radius setters refuse negative values, but create and init store what the record holds,
    // so a negative radius is reported on reading, as errBadPath.
    double getXRadius() const override {
        if (m_data.xRadius < 0)
            throwError(errBadPath, "Arc segment has negative X radius");
        return m_data.xRadius;
    }
    void setXRadius(double radius) override { editRadius(radius).xRadius = radius; }
    double getYRadius() const override {
        if (m_data.yRadius < 0)
            throwError(errBadPath, "Arc segment has negative Y radius");
        return m_data.yRadius;
    }
    void setYRadius(double radius) override { editRadius(radius).yRadius = radius; }
    double getRotationAngle() const override { return m_data.rotationAngle; }
    void setRotationAngle(double degrees) override { edit().rotationAngle = degrees; }
    bool isLargeArc() const override { return m_data.largeArc; }
    void setLargeArc(bool large) override { edit().largeArc = large; }
    eSweepDirection getSweepDirection() const override { return m_data.sweepDirection; }
    void setSweepDirection(eSweepDirection direction) override { edit().sweepDirection = direction; }

    // The result of the conversion tells how to read the points: true means groups of three for
    // cubic curves, false means the ends of lines. Either way the new segment keeps the stroked
    // flag.
    shared_ptr<IDOMPathSegment> convertToSimpleSegment(IEDLClassFactory* factory, const Point& startPoint) override {
        CEDLVector<Point> points;
        if (convertArcToBezierPoints(startPoint, getArc(), points))
            return IDOMPolyBezierSegment::create(factory, m_data.stroked, points);
        return IDOMPolyLineSegment::create(factory, m_data.stroked, points);
    }

private:
    // Uses the radius getters rather than the fields, so a negative radius throws before the arc
    // is converted. Thus getBounds and convertToSimpleSegment can both throw errBadPath.
    CEllipticalArc getArc() const {
        return {m_data.point,         getXRadius(),    getYRadius(),
                m_data.rotationAngle, m_data.largeArc, m_data.sweepDirection == eSweepClockwise};
    }
    Data& edit() {
        if (m_data.immutable)
            throwError(errImmutableGeometry, "IDOMArcSegment");
        return m_data;
    }
    // Checks the radius before the lock, so a negative radius on an immutable arc throws
    // errBadArguments, not errImmutableGeometry.
    Data& editRadius(double radius) {
        if (radius < 0)
            throwError(errBadArguments);
        return edit();
    }
    Data m_data;
};

shared_ptr<IDOMArcSegment> IDOMArcSegment::create(IEDLClassFactory* factory, bool stroked, const Point& point,
                                                  double xRadius, double yRadius, double rotationAngle, bool largeArc,
                                                  eSweepDirection sweepDirection) {
    if (!factory)
        throwError(errBadArguments);
    Data data;
    data.point = point;
    data.xRadius = xRadius;
    data.yRadius = yRadius;
    data.rotationAngle = rotationAngle;
    data.largeArc = largeArc;
    data.stroked = stroked;
    data.sweepDirection = sweepDirection;
    return createFromRecord<IDOMArcSegment>(factory, classid::CDOMArcSegment, data);
}

// ---- Figures

class CDOMPathFigure : public IDOMPathFigure {
public:
    const CClassID& getClassID() const override { return classid::CDOMPathFigure; }
    // A null pointer or a record of another type makes the cast give null. The checks come before
    // the assignment, so a refused record leaves the figure as it was.
    bool init(CClassParams* params) override {
        auto* record = dynamic_cast<Data*>(params);
        if (!record || haveNull(record->segments))
            return false;
        m_data = *record;
        return true;
    }
    // Makes a deep copy, so that editing the clone's segments can't change the original's.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? factory->createObject(getClassID()) : nullptr;
        if (!copy)
            return false;
        // The copied record still points to the original's segments until the loop replaces each
        // pointer with a clone. init then checks the new pointers for null.
        Data data = m_data;
        data.immutable = false;
        for (shared_ptr<IDOMPathSegment>& segment : data.segments)
            segment = cloneObject(*segment, factory);
        return copy->init(&data);
    }
    bool hash(uint64_t& state) override {
        hashText("Figure", state);
        hashBytes(&m_data.startPoint, sizeof(Point), state);
        // Packs both flags into one byte with distinct values: 1 is closed only, 2 is filled only,
        // 3 is both and 0 is neither.
        hashValue(uint8_t(m_data.closed + 2 * m_data.filled), state);
        return hashAll(m_data.segments, state);
    }

    bool isClosed() const override { return m_data.closed; }
    void setClosed(bool closed) override { edit().closed = closed; }
    Point getStartPoint() const override { return m_data.startPoint; }
    void setStartPoint(const Point& point) override { edit().startPoint = point; }
    bool isFilled() const override { return m_data.filled; }
    void setFilled(bool filled) override { edit().filled = filled; }
    const Segments& getSegments() const override { return m_data.segments; }
    uint32_t getNumSegments() const override { return m_data.segments.size(); }
    void clearSegments() override { edit().segments.clear(); }
    // The segment is shared, not cloned: a later change to it through another pointer also changes
    // this figure. Refusing null keeps the rule that init enforces.
    void addSegment(const shared_ptr<IDOMPathSegment>& segment) override {
        if (!segment)
            throwError(errBadArguments);
        edit().segments.push_back(segment);
    }
    // Measures each segment from the end of the one before. With a start of (0,0) and lines to
    // (10,0) and (10,5) in two segments, the second is measured from (10,0). A figure without
    // segments gives emptyRect, whatever its start point.
    Rect getBounds() const override {
        Rect bounds = emptyRect;
        Point current = m_data.startPoint;
        for (const shared_ptr<IDOMPathSegment>& segment : m_data.segments) {
            uniteRect(bounds, segment->getBounds(current));
            // getEndPoint throws for a segment without points, so one such segment makes the
            // bounds of the whole figure fail, even if it comes last.
            current = segment->getEndPoint();
        }
        return bounds;
    }
    bool isImmutable() const override { return m_data.immutable; }
    // Locks only the figure's own record. Its segments keep their own flags and have to be locked
    // one by one.
    void setImmutable() override { m_data.immutable = true; }

private:
    Data& edit() {
        if (m_data.immutable)
            throwError(errImmutableGeometry, "IDOMPathFigure");
        return m_data;
    }
    Data m_data;
};

shared_ptr<IDOMPathFigure> IDOMPathFigure::create(IEDLClassFactory* factory, const Point& startPoint, bool closed,
                                                  bool filled, const Segments& segments) {
    if (!factory)
        throwError(errBadArguments);
    Data data;
    data.startPoint = startPoint;
    data.closed = closed;
    data.filled = filled;
    data.segments = segments;
    return createFromRecord<IDOMPathFigure>(factory, classid::CDOMPathFigure, data);
}

// ---- The geometry with figures

class CDOMPathGeometry : public CDOMGeometryImpl {
public:
    const CClassID& getClassID() const override { return classid::CDOMPathGeometry; }
    // As for figures, the record is checked in full before it is stored, so a refused one leaves
    // the geometry unchanged.
    bool init(CClassParams* params) override {
        auto* record = dynamic_cast<Data*>(params);
        if (!record || haveNull(record->figures))
            return false;
        m_data = *record;
        return true;
    }
    // Cloning each figure also clones its segments, so the copy shares no part of the outline with
    // the original. The geometry's record has no immutable flag to clear.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? factory->createObject(getClassID()) : nullptr;
        if (!copy)
            return false;
        Data data = m_data;
        for (shared_ptr<IDOMPathFigure>& figure : data.figures)
            figure = cloneObject(*figure, factory);
        return copy->init(&data);
    }
    // The transform is hashed apart from the figures, whose points aren't transformed. Two
    // geometries that describe the same final outline with different transforms therefore feed
    // different data to the hash.
    bool hash(uint64_t& state) override {
        hashText("PathGeometry", state);
        hashValue(m_data.fillRule, state);
        hashMatrix(m_data.transform, state);
        return hashAll(m_data.figures, state);
    }

    eFillRule getFillRule() const override { return m_data.fillRule; }
    void setFillRule(eFillRule rule) override { m_data.fillRule = rule; }
    Matrix getTransform() const override { return m_data.transform; }
    void setTransform(const Matrix& transform) override { m_data.transform = transform; }
    // The list is returned by value, but its pointers lead to the geometry's own figures, so
    // editing one of them changes this geometry.
    Figures getFigures() const override { return m_data.figures; }
    uint32_t getNumFigures() const override { return m_data.figures.size(); }
    void clearFigures() override { m_data.figures.clear(); }
    void addFigure(const shared_ptr<IDOMPathFigure>& figure) override {
        if (!figure)
            throwError(errBadArguments);
        m_data.figures.push_back(figure);
    }
    bool isCompact() const override { return false; }
    // The caller gets this same object, so edits to the result are edits to this geometry.
    // Building the pointer directly from this requires a reference count that belongs to the
    // object.
    shared_ptr<IDOMPathGeometry> getExpandedGeometry(IEDLClassFactory*) override { return this; }

    Rect getBounds(bool applyTransform) const override {
        Rect bounds = emptyRect;
        for (const shared_ptr<IDOMPathFigure>& figure : m_data.figures)
            uniteRect(bounds, figure->getBounds());
        // The finished box is transformed, not the points, so under a rotation the result may be
        // larger than the bounds of the transformed outline.
        if (applyTransform)
            transformRectBounds(m_data.transform, bounds);
        return bounds;
    }
    // Collects up to five transformed points and leaves the decision to isUprightRectangle. The
    // outline 0,0 10,0 10,5 0,5 gives four points, and a line back to 0,0 gives the fifth. The
    // closed output can be true even if the function returns false, so callers must look at the
    // result first.
    bool isRectangle(Point& corner, Point& opposite, bool& firstEdgeHorizontal, bool& closed) const override {
        closed = firstEdgeHorizontal = false;
        if (m_data.figures.size() != 1)
            return false;
        const IDOMPathFigure& figure = *m_data.figures[0];
        closed = figure.isClosed();
        Point points[5] = {m_data.transform.map(figure.getStartPoint())};
        uint32_t count = 1;
        for (const shared_ptr<IDOMPathSegment>& segment : figure.getSegments()) {
            if (segment->getSegmentType() != eSegmentPolyLine)
                return false;
            for (const Point& point : static_cast<const IDOMPolyLineSegment&>(*segment).getPoints()) {
                // A sixth point can't belong to a plain rectangle, and this check also keeps the
                // write below inside the array.
                if (count == 5)
                    return false;
                points[count++] = m_data.transform.map(point);
            }
        }
        return isUprightRectangle(points, count, corner, opposite, firstEdgeHorizontal);
    }

    // The points stay in the geometry's own coordinates, hence the identity matrix for the start
    // points and the unchanged transform on the result. Segments that need no conversion are
    // shared with the new geometry.
    shared_ptr<IDOMPathGeometry> convertToSimpleSegments(IEDLClassFactory* factory, bool arcs,
                                                         bool quadratics) override {
        return convert(factory, Matrix(), m_data.transform, [&](IDOMPathSegment& segment, const Point& start) {
            return simplify(factory, segment, start, arcs, quadratics);
        });
    }
    shared_ptr<IDOMPathGeometry> flatten(IEDLClassFactory* factory, const Matrix& transform,
                                         float resolution) override {
        // Written as a negated comparison so that NaN is refused along with zero and negative
        // values.
        if (!(resolution > 0))
            throwError(errBadArguments);
        if (!factory)
            throwError(errUndefined);
        const CDOMFlatteningSpace space(transform, resolution);
        // The mapped points already include the geometry's own transform. The result therefore
        // gets fromDevice as its transform in place of the original one; keeping both would apply
        // the original twice.
        const Matrix m = concat(m_data.transform, space.toDevice);
        bool flattened = false;
        auto result = convert(factory, m, space.fromDevice, [&](IDOMPathSegment& segment, const Point& start) {
            // Conversion comes before mapping, because an arc's radii and angle are given in the
            // figure's coordinates. Afterwards only cubic curves and polylines are left, which is
            // what makes the two casts below valid.
            shared_ptr<IDOMPathSegment> simple = simplify(factory, segment, start, true, true);
            CEDLVector<Point> points;
            if (simple->getSegmentType() == eSegmentPolyBezier) {
                const CEDLVector<Point>& curve = static_cast<IDOMPolyBezierSegment&>(*simple).getPoints();
                // The start arrives in the figure's coordinates and has to be mapped once. Later
                // curves take their start from cubic[3], which is already mapped.
                Point current = m.map(start);
                for (uint32_t i = 0; i < curve.size(); i += 3) {
                    Point cubic[4] = {current, m.map(curve[i]), m.map(curve[i + 1]), m.map(curve[i + 2])};
                    flattenBezier(cubic, 1, [&](const Point& point) { points.push_back(point); });
                    current = cubic[3];
                    flattened = true;
                }
            } else {
                for (const Point& point : static_cast<IDOMPolyLineSegment&>(*simple).getPoints())
                    points.push_back(m.map(point));
            }
            return IDOMPolyLineSegment::create(factory, simple->isStroked(), points);
        });
        // Without a single cubic curve there was nothing to flatten, so the mapped result is
        // dropped and the geometry is converted in its own coordinates with its own transform.
        // Arcs that turned into lines are still replaced this way.
        return flattened ? result : convertToSimpleSegments(factory, true, true);
    }

private:
    // Returns the given segment itself if its type isn't selected for conversion. The new geometry
    // then shares it with the old one, including its immutable flag.
    static shared_ptr<IDOMPathSegment> simplify(IEDLClassFactory* factory, IDOMPathSegment& segment, const Point& start,
                                                bool arcs, bool quadratics) {
        if (arcs && segment.getSegmentType() == eSegmentArc)
            return static_cast<IDOMArcSegment&>(segment).convertToSimpleSegment(factory, start);
        if (quadratics && segment.getSegmentType() == eSegmentPolyQuadraticBezier)
            return static_cast<IDOMPolyQuadraticBezierSegment&>(segment).convertToCubic(factory, start);
        return &segment;
    }
    // Makes a geometry of new figures. `points` maps their start points, and change(segment, its start point) returns
    // their segments.
    template<class F>
    shared_ptr<IDOMPathGeometry> convert(IEDLClassFactory* factory, const Matrix& points, const Matrix& transform,
                                         F change) const {
        if (!factory)
            throwError(errBadArguments);
        Figures figures;
        for (const shared_ptr<IDOMPathFigure>& figure : m_data.figures) {
            IDOMPathFigure::Segments segments;
            Point current = figure->getStartPoint();
            for (const shared_ptr<IDOMPathSegment>& segment : figure->getSegments()) {
                segments.push_back(change(*segment, current));
                // The end comes from the original segment, not from the converted one. During
                // flattening the converted points are in device space, while the next call of
                // change expects a start in the figure's coordinates.
                current = segment->getEndPoint();
            }
            // The new figure keeps the closed and filled flags but not the lock, so it can be
            // edited even if its source is immutable.
            figures.push_back(IDOMPathFigure::create(factory, points.map(figure->getStartPoint()), figure->isClosed(),
                                                     figure->isFilled(), segments));
        }
        return create(factory, figures, transform, m_data.fillRule);
    }

    Data m_data;
};

shared_ptr<IDOMPathGeometry> IDOMPathGeometry::create(IEDLClassFactory* factory, const Figures& figures,
                                                      const Matrix& transform, eFillRule fillRule) {
    if (!factory)
        throwError(errBadArguments);
    Data data;
    data.fillRule = fillRule;
    data.transform = transform;
    data.figures = figures;
    return createFromRecord<IDOMPathGeometry>(factory, classid::CDOMPathGeometry, data);
}

shared_ptr<IDOMPathGeometry> IDOMPathGeometry::createEllipse(IEDLClassFactory* factory, const Rect& rect,
                                                             const Matrix& transform) {
    if (!factory || rect.isEmpty())
        throwError(errBadArguments);
    // If the width or height isn't positive, the whole rectangle is replaced, including its
    // position: one at (5,5) with width 0 becomes the unit square at the origin.
    auto [x, y, w, h] = rect.width > 0 && rect.height > 0 ? rect : Rect{0, 0, 1, 1};
    // The control points of a quarter lie at these fractions of the width and height.
    constexpr double far = 0.7761423749333334, near = 0.22385762506666662;
    // Four cubic curves of three points each, running from the top middle through the right,
    // bottom and left middles back to the top. For a rectangle of 200 by 100 at the origin, the
    // first curve starts at (100,0), has control points near (155.2,0) and (200,22.4), and ends at
    // (200,50).
    const Point parts[] = {{far, 0},  {1, near}, {1, 0.5}, {1, far},  {far, 1},  {0.5, 1},
                           {near, 1}, {0, far},  {0, 0.5}, {0, near}, {near, 0}, {0.5, 0}};
    CEDLVector<Point> points;
    for (const Point& part : parts)
        points.push_back({x + part.x * w, y + part.y * h});
    // The start must equal the last point of the list, (0.5,0) in fractions, or the closed figure
    // would get an extra line.
    auto figure = IDOMPathFigure::create(factory, {x + 0.5 * w, y}, true, true,
                                         {IDOMPolyBezierSegment::create(factory, true, points)});
    return create(factory, {figure}, transform);
}

// Each ID must be paired with the class whose getClassID returns it, because clone asks the
// factory for an object by that ID and then fills it with its own kind of record. The rows are
// static, so they outlive the call.
CDOMClasses geometryClasses() {
    static constexpr CClassRow rows[] = {
        {classid::CDOMArcSegment, createClass<CDOMArcSegment>},
        {classid::CDOMPathFigure, createClass<CDOMPathFigure>},
        {classid::CDOMPathGeometry, createClass<CDOMPathGeometry>},
        {classid::CDOMPolyBezierSegment, createClass<CDOMPolyBezierSegment>},
        {classid::CDOMPolyLineSegment, createClass<CDOMPolyLineSegment>},
        {classid::CDOMPolyQuadraticBezierSegment, createClass<CDOMPolyQuadraticBezierSegment>},
    };
    return rows;
}

} // namespace DIZ
