// The PathGeometry element with its figures and their segments.
#include "drunvexa/xpsin/attributes.h"
#include "drunvexa/xpsin/properties.h"

#include "dom/geometry/domgeometrybuilder.h"

namespace DIZ {

namespace {

// Gathers the figures of child elements. The geometry is settled in finish, because a Transform
// element may still change the data after the attributes were read.
class CPathGeometryContext : public CRecordContext<IDOMPathGeometry> {
public:
    using CRecordContext::CRecordContext;

    void accept(const shared_ptr<IEDLObject>& figure) override {
        data.figures.push_back(dynamicCast<IDOMPathFigure>(figure));
    }
    shared_ptr<IEDLObject> finish(CXPSProcessor& processor) override {
        // Without the attribute Figures the geometry is built from the gathered figures. Otherwise
        // the parsed one is complete except for the fill rule and the transform, which it gets
        // here.
        if (!abbreviated)
            return IDOMPathGeometry::create(processor.job.factory, data.figures, data.transform, data.fillRule);
        abbreviated->setFillRule(data.fillRule);
        abbreviated->setTransform(data.transform);
        return abbreviated;
    }

    // While this is set, startPathFigure refuses child figures, so a geometry has one source of
    // figures.
    shared_ptr<IDOMPathGeometry> abbreviated; // from the attribute Figures
};

// Gathers the segments in the order of the markup. The figure is made at its end tag, when its
// data are complete.
class CPathFigureContext : public CRecordContext<IDOMPathFigure> {
public:
    using CRecordContext::CRecordContext;

    void accept(const shared_ptr<IEDLObject>& segment) override {
        data.segments.push_back(dynamicCast<IDOMPathSegment>(segment));
    }
    shared_ptr<IEDLObject> finish(CXPSProcessor& processor) override {
        return processor.make<IDOMPathFigure>(classid::CDOMPathFigure, &data);
    }
};

// The place in the list gives the value, so the names must stand in the order of eFillRule.
bool attr_fill_rule(const char* text, eFillRule& rule) { return attr_one_of(text, {"EvenOdd", "NonZero"}, rule); }

bool attr_sweep_direction(const char* text, eSweepDirection& direction) {
    return attr_one_of(text, {"Clockwise", "Counterclockwise"}, direction);
}

XPSContext startPathGeometry(CXPSProcessor& processor, CAttributeReader& attributes) {
    const XPSNames& names = xpsNames();
    static const DizChildRules rules{.sequence = {names.PathGeometry_Transform}, .group = {names.PathFigure}};
    auto geometry = std::make_unique<CPathGeometryContext>(rules);
    attributes.optional(names.FillRule, attr_fill_rule, geometry->data.fillRule);
    const char* transform = attributes.text(names.Transform);
    const char* figures = attributes.text(names.Figures);
    // The texts of Transform and Figures are fetched before this call ends the reading of
    // attributes, and converted after it.
    processor.finishKeyedAttributes(attributes, *geometry);

    geometry->transformSet = convertTransformAttribute(transform, geometry->data.transform, processor, *geometry);
    if (figures) {
        geometry->abbreviated = convert_abbreviated_geometry_str(processor.job.factory, figures, false);
        // A null must not get through: finish would take it for an absent attribute and build a
        // geometry from no figures.
        if (!geometry->abbreviated)
            throwError(errAbbreviatedPath);
    }
    return geometry;
}

XPSContext startPathFigure(CXPSProcessor& processor, CAttributeReader& attributes) {
    const XPSNames& names = xpsNames();
    static const DizChildRules rules{
        .group = {names.PolyLineSegment, names.PolyBezierSegment, names.PolyQuadraticBezierSegment, names.ArcSegment},
        .count = DizChildRules::Count::oneOrMore};
    // A figure belongs in a PathGeometry. Under another parent it gets no context.
    const auto* geometry = processor.getParent<CPathGeometryContext>();
    if (!geometry)
        return nullptr;
    // Figures and PathFigure elements exclude each other, since finish would return the parsed
    // geometry and drop the gathered figures.
    if (geometry->abbreviated)
        throwError(errPropertySetTwice, "PathGeometry.PathFigure");
    auto figure = std::make_unique<CPathFigureContext>(rules);
    attributes.optional(names.IsClosed, attr_boolean, figure->data.closed);
    attributes.optional(names.IsFilled, attr_boolean, figure->data.filled);
    attributes.required(names.StartPoint, attr_point, figure->data.startPoint);
    attributes.finish();
    return figure;
}

// An arc has no children, so the finished segment is returned at once instead of a context that
// waits for the end tag.
XPSContext startArcSegment(CXPSProcessor& processor, CAttributeReader& attributes) {
    const XPSNames& names = xpsNames();
    IDOMArcSegment::Data arc;
    Point size;
    attributes.required(names.Point, attr_point, arc.point);
    // The two radii travel in a Point: a size of 20,10 gives size.x = 20 and size.y = 10.
    attributes.required(names.Size, attr_size, size);
    attributes.required(names.IsLargeArc, attr_boolean, arc.largeArc);
    attributes.optional(names.IsStroked, attr_boolean, arc.stroked);
    attributes.required(names.RotationAngle, attr_double, arc.rotationAngle);
    attributes.required(names.SweepDirection, attr_sweep_direction, arc.sweepDirection);
    attributes.finish();
    return finishedWith(IDOMArcSegment::create(processor.job.factory, arc.stroked, arc.point, size.x, size.y,
                                               arc.rotationAngle, arc.largeArc, arc.sweepDirection));
}

// A segment of lines or curves, each of which takes that many points.
template<class Segment, uint32_t pointsEach>
XPSContext startPolySegment(CXPSProcessor& processor, CAttributeReader& attributes) {
    // The text is required, but it may hold no points, which is dealt with at the end.
    const char* text = attributes.requiredText(xpsNames().Points);
    bool stroked = true;
    attributes.optional(xpsNames().IsStroked, attr_boolean, stroked);
    attributes.finish();
    IDOMPathSegment::Points points;
    // Each call takes one point off the front of the text, until it finds none.
    for (Point point; read_point(text, point);)
        points.push_back(point);
    // Five points in a PolyBezierSegment leave a remainder of 2, and the segment is refused as a
    // whole, while six make two curves. Lines take one point each, so their count fits whatever it
    // is, and so does a count of zero for each kind.
    if (points.size() % pointsEach != 0)
        return nullptr;
    // Without points it draws nothing, and has no end for the next segment to start from.
    return finishedWith(points.empty() ? nullptr : Segment::create(processor.job.factory, stroked, points));
}

} // namespace

// The number beside each segment class is how many points one line or curve of it takes. It must
// fit the class, as startPolySegment checks the count by it.
XPSElements geometryElements() {
    const XPSNames& names = xpsNames();
    return {
        CXPSProcessor::element<startPathGeometry>(names.PathGeometry),
        propertyElement<IDOMPathGeometry, &IDOMPathGeometry::Data::transform>(names.PathGeometry_Transform),
        CXPSProcessor::element<startPathFigure>(names.PathFigure),
        CXPSProcessor::element<startArcSegment>(names.ArcSegment),
        CXPSProcessor::element<startPolySegment<IDOMPolyLineSegment, 1>>(names.PolyLineSegment),
        CXPSProcessor::element<startPolySegment<IDOMPolyQuadraticBezierSegment, 2>>(names.PolyQuadraticBezierSegment),
        CXPSProcessor::element<startPolySegment<IDOMPolyBezierSegment, 3>>(names.PolyBezierSegment),
    };
}

} // namespace DIZ
