// Outlines: a geometry holds figures, a figure segments. Compact geometries make them only when asked.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

// No lock, except in the points-list geometry.
class IDOMPathGeometry : public IEDLObject, public IDOMHashable {
public:
    using Figures = CEDLVector<shared_ptr<IDOMPathFigure>>;

    struct Data : CClassParams {
        DOM_RECORD(Data);
        eFillRule fillRule = eFillEvenOdd;
        Matrix transform;
        Figures figures; // none null
    };

    static shared_ptr<IDOMPathGeometry> create(IEDLClassFactory* factory, const Figures& figures,
                                               const Matrix& transform = Matrix(), eFillRule fillRule = eFillEvenOdd);
    // A compact one, filled non-zero.
    static shared_ptr<IDOMPathGeometry> createFromRect(IEDLClassFactory* factory, const Rect& rect, bool closed = true,
                                                       const Matrix& transform = Matrix());
    // An empty rectangle gives the ellipse in the unit square.
    static shared_ptr<IDOMPathGeometry> createEllipse(IEDLClassFactory* factory, const Rect& rect,
                                                      const Matrix& transform = Matrix());
    // From XPS's path syntax, such as "F1 M 0,0 L 10,0 10,10 Z".
    static shared_ptr<IDOMPathGeometry> createFromAbbreviatedString(IEDLClassFactory* factory, const CEDLString& text,
                                                                    const Matrix& transform = Matrix());

    virtual eFillRule getFillRule() const = 0;
    virtual void setFillRule(eFillRule rule) = 0;
    virtual Matrix getTransform() const = 0;
    virtual void setTransform(const Matrix& transform) = 0;

    // A compact geometry makes new figures each time; they can't be edited, nor can its list.
    virtual Figures getFigures() const = 0;
    virtual uint32_t getNumFigures() const = 0;
    virtual void clearFigures() = 0;
    virtual void addFigure(const shared_ptr<IDOMPathFigure>& figure) = 0;
    virtual bool isCompact() const = 0;
    // The same outline with figures that can be edited; a full geometry gives itself.
    virtual shared_ptr<IDOMPathGeometry> getExpandedGeometry(IEDLClassFactory* factory) = 0;

    // Control points of curves count.
    virtual Rect getBounds(bool applyTransform) const = 0;
    // Whether the transformed outline is one upright rectangle: its first corner and the one opposite.
    virtual bool isRectangle(Point& corner, Point& opposite, bool& firstEdgeHorizontal, bool& closed) const = 0;
    virtual bool getRect(Rect& rect) const = 0;

    // Pixels covered at a resolution, under the given transform after the geometry's own.
    virtual shared_ptr<IDOMShape> getShape(IEDLClassFactory* factory, const Matrix& transform, float resolution) = 0;
    // Replaces arcs, and quadratic curves, by lines and cubic curves.
    virtual shared_ptr<IDOMPathGeometry> convertToSimpleSegments(IEDLClassFactory* factory, bool arcs,
                                                                 bool quadratics) = 0;
    // Only lines, fine enough for the resolution.
    virtual shared_ptr<IDOMPathGeometry> flatten(IEDLClassFactory* factory, const Matrix& transform,
                                                 float resolution) = 0;
};

// Immutable ones refuse every change (errImmutableGeometry); their clones take changes again.
class IDOMPathFigure : public IEDLObject, public IDOMHashable {
public:
    using Segments = CEDLVector<shared_ptr<IDOMPathSegment>>;

    struct Data : CClassParams {
        DOM_RECORD(Data);
        bool immutable = false;
        Point startPoint;
        bool closed = false;
        bool filled = true;
        Segments segments; // none null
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

// Continues from where the one before ended.
class IDOMPathSegment : public IEDLObject, public IDOMHashable {
public:
    using Points = CEDLVector<Point>;

    // The record of the three kinds that hold points.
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

// One point for each line's end.
class IDOMPolyLineSegment : public IDOMPathSegment {
public:
    struct Data : PointsData {};
    static shared_ptr<IDOMPolyLineSegment> create(IEDLClassFactory* factory, bool stroked, const Points& points = {});
    virtual const Points& getPoints() const = 0;
    virtual uint32_t getNumPoints() const = 0;
    virtual void clearPoints() = 0;
    virtual void addPoint(const Point& point) = 0;
};

// Two control points and the end for each curve; reading another number of points throws.
class IDOMPolyBezierSegment : public IDOMPathSegment {
public:
    struct Data : PointsData {};
    static shared_ptr<IDOMPolyBezierSegment> create(IEDLClassFactory* factory, bool stroked, const Points& points = {});
    virtual const Points& getPoints() const = 0;
    virtual uint32_t getNumPoints() const = 0;
    virtual void clearPoints() = 0;
    virtual void addPoint(const Point& point) = 0;
};

// One control point and the end for each curve.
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

class IDOMArcSegment : public IDOMPathSegment {
public:
    struct Data : CClassParams {
        bool immutable = false;
        Point point;
        double xRadius = 0;
        double yRadius = 0;
        double rotationAngle = 0; // degrees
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
    virtual void setXRadius(double radius) = 0; // not negative
    virtual double getYRadius() const = 0;
    virtual void setYRadius(double radius) = 0;
    virtual double getRotationAngle() const = 0;
    virtual void setRotationAngle(double degrees) = 0;
    virtual bool isLargeArc() const = 0;
    virtual void setLargeArc(bool large) = 0;
    virtual eSweepDirection getSweepDirection() const = 0;
    virtual void setSweepDirection(eSweepDirection direction) = 0;
    // Lines or cubic curves.
    virtual shared_ptr<IDOMPathSegment> convertToSimpleSegment(IEDLClassFactory* factory, const Point& startPoint) = 0;
};

} // namespace DIZ
