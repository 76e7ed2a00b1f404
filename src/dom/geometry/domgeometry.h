// Outlines. A geometry holds figures, and a figure holds segments; compact geometries make them only on request.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

// Only the points-list geometry has a lock.
class IDOMPathGeometry : public IDOMHashable {
public:
    using Figures = CEDLVector<shared_ptr<IDOMPathFigure>>;

    struct Data : CClassParams {
        DOM_RECORD(Data);
        eFillRule fillRule = eFillEvenOdd;
        Matrix transform;
        Figures figures; // No figure may be null.
    };

    static shared_ptr<IDOMPathGeometry> create(IEDLClassFactory* factory, const Figures& figures,
                                               const Matrix& transform = Matrix(), eFillRule fillRule = eFillEvenOdd);
    // Makes a compact geometry with the non-zero fill rule.
    static shared_ptr<IDOMPathGeometry> createFromRect(IEDLClassFactory* factory, const Rect& rect, bool closed = true,
                                                       const Matrix& transform = Matrix());
    // Makes the ellipse that fills the rectangle. A rectangle of width or height 0 stands for the unit square.
    static shared_ptr<IDOMPathGeometry> createEllipse(IEDLClassFactory* factory, const Rect& rect,
                                                      const Matrix& transform = Matrix());
    // Parses XPS's abbreviated path syntax, such as "F1 M 0,0 L 10,0 10,10 Z".
    static shared_ptr<IDOMPathGeometry> createFromAbbreviatedString(IEDLClassFactory* factory, const CEDLString& text,
                                                                    const Matrix& transform = Matrix());

    virtual eFillRule getFillRule() const = 0;
    virtual void setFillRule(eFillRule rule) = 0;
    virtual Matrix getTransform() const = 0;
    virtual void setTransform(const Matrix& transform) = 0;

    // A compact geometry makes new, immutable figures for each call, and refuses clearFigures and addFigure.
    virtual Figures getFigures() const = 0;
    virtual uint32_t getNumFigures() const = 0;
    virtual void clearFigures() = 0;
    virtual void addFigure(const shared_ptr<IDOMPathFigure>& figure) = 0;
    virtual bool isCompact() const = 0;
    // Returns the same outline with figures that can be edited. A geometry that isn't compact returns itself.
    virtual shared_ptr<IDOMPathGeometry> getExpandedGeometry(IEDLClassFactory* factory) = 0;

    // The bounds include the control points of curves.
    virtual Rect getBounds(bool applyTransform) const = 0;
    // Returns true if the transformed outline is one axis-aligned rectangle, and gives its first corner and the
    // opposite one.
    virtual bool isRectangle(Point& corner, Point& opposite, bool& firstEdgeHorizontal, bool& closed) const = 0;
    virtual bool getRect(Rect& rect) const = 0;

    // Returns the pixels that the geometry covers at the resolution, transformed by its own matrix and then by the
    // given one.
    virtual shared_ptr<IDOMShape> getShape(IEDLClassFactory* factory, const Matrix& transform, float resolution) = 0;
    // Returns a geometry in which arcs, quadratic curves or both are replaced by lines and cubic curves.
    virtual shared_ptr<IDOMPathGeometry> convertToSimpleSegments(IEDLClassFactory* factory, bool arcs,
                                                                 bool quadratics) = 0;
    // Returns a geometry of straight lines only, which are short enough for the transform and resolution.
    virtual shared_ptr<IDOMPathGeometry> flatten(IEDLClassFactory* factory, const Matrix& transform,
                                                 float resolution) = 0;
};

// A figure is one connected subpath. An immutable figure or segment throws errImmutableGeometry for every change, but
// its clones are mutable again.
class IDOMPathFigure : public IDOMHashable {
public:
    using Segments = CEDLVector<shared_ptr<IDOMPathSegment>>;

    struct Data : CClassParams {
        DOM_RECORD(Data);
        bool immutable = false;
        Point startPoint;
        bool closed = false;
        bool filled = true;
        Segments segments; // No segment may be null.
    };

    static shared_ptr<IDOMPathFigure> create(IEDLClassFactory* factory, const Point& startPoint, bool closed,
                                             bool filled, const Segments& segments = {});

    virtual bool isClosed() const = 0;
    virtual void setClosed(bool closed) = 0;
    virtual Point getStartPoint() const = 0;
    virtual void setStartPoint(const Point& point) = 0;
    virtual bool isFilled() const = 0;
    virtual void setFilled(bool filled) = 0;
    virtual const Segments& getSegments() const = 0;
    virtual uint32_t getNumSegments() const = 0;
    virtual void clearSegments() = 0;
    virtual void addSegment(const shared_ptr<IDOMPathSegment>& segment) = 0;
    virtual Rect getBounds() const = 0;
    virtual bool isImmutable() const = 0;
    virtual void setImmutable() = 0;
};

enum eSegmentType : int32_t { eSegmentArc = 1, eSegmentPolyLine, eSegmentPolyBezier, eSegmentPolyQuadraticBezier };

// A segment starts where the previous one ended.
class IDOMPathSegment : public IDOMHashable {
public:
    using Points = CEDLVector<Point>;

    // The three kinds of segment that consist of points share this record.
    struct PointsData : CClassParams {
        bool immutable = false;
        bool stroked = true;
        Points points;
    };

    virtual eSegmentType getSegmentType() const = 0;
    virtual bool isStroked() const = 0;
    virtual void setStroked(bool stroked) = 0;
    virtual Rect getBounds(const Point& startPoint) const = 0;
    virtual Point getEndPoint() const = 0;
    virtual bool isImmutable() const = 0;
    virtual void setImmutable() = 0;
};

// A polyline has one point for the end of each line.
class IDOMPolyLineSegment : public IDOMPathSegment {
public:
    struct Data : PointsData {};
    static shared_ptr<IDOMPolyLineSegment> create(IEDLClassFactory* factory, bool stroked, const Points& points = {});
    virtual const Points& getPoints() const = 0;
    virtual uint32_t getNumPoints() const = 0;
    virtual void clearPoints() = 0;
    virtual void addPoint(const Point& point) = 0;
};

// Each cubic curve takes two control points and its end. Reading the points throws errBadPath while a curve is
// incomplete.
class IDOMPolyBezierSegment : public IDOMPathSegment {
public:
    struct Data : PointsData {};
    static shared_ptr<IDOMPolyBezierSegment> create(IEDLClassFactory* factory, bool stroked, const Points& points = {});
    virtual const Points& getPoints() const = 0;
    virtual uint32_t getNumPoints() const = 0;
    virtual void clearPoints() = 0;
    virtual void addPoint(const Point& point) = 0;
};

// Each quadratic curve takes one control point and its end.
class IDOMPolyQuadraticBezierSegment : public IDOMPathSegment {
public:
    struct Data : PointsData {};
    static shared_ptr<IDOMPolyQuadraticBezierSegment> create(IEDLClassFactory* factory, bool stroked,
                                                             const Points& points = {});
    virtual const Points& getPoints() const = 0;
    virtual uint32_t getNumPoints() const = 0;
    virtual void clearPoints() = 0;
    virtual void addPoint(const Point& point) = 0;
    virtual shared_ptr<IDOMPolyBezierSegment> convertToCubic(IEDLClassFactory* factory, const Point& startPoint) = 0;
};

enum eSweepDirection : int32_t { eSweepClockwise = 0, eSweepCounterclockwise = 1 };

// An elliptical arc, described as in XPS: by its end point, its radii and two choices among the four possible arcs.
class IDOMArcSegment : public IDOMPathSegment {
public:
    struct Data : CClassParams {
        bool immutable = false;
        Point point;
        double xRadius = 0;
        double yRadius = 0;
        double rotationAngle = 0; // The angle is in degrees.
        bool largeArc = false;
        bool stroked = true;
        eSweepDirection sweepDirection = eSweepClockwise;
    };
    static shared_ptr<IDOMArcSegment> create(IEDLClassFactory* factory, bool stroked, const Point& point,
                                             double xRadius, double yRadius, double rotationAngle, bool largeArc,
                                             eSweepDirection sweepDirection);
    virtual Point getPoint() const = 0;
    virtual void setPoint(const Point& point) = 0;
    virtual double getXRadius() const = 0;
    virtual void setXRadius(double radius) = 0; // Neither radius may be negative.
    virtual double getYRadius() const = 0;
    virtual void setYRadius(double radius) = 0;
    virtual double getRotationAngle() const = 0;
    virtual void setRotationAngle(double degrees) = 0;
    virtual bool isLargeArc() const = 0;
    virtual void setLargeArc(bool large) = 0;
    virtual eSweepDirection getSweepDirection() const = 0;
    virtual void setSweepDirection(eSweepDirection direction) = 0;
    // Returns the arc as cubic curves, or as a line if it is degenerate.
    virtual shared_ptr<IDOMPathSegment> convertToSimpleSegment(IEDLClassFactory* factory, const Point& startPoint) = 0;
};

} // namespace DIZ
