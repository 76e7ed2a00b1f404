// The LinearGradientBrush and RadialGradientBrush elements with their stops.
#include "drunvexa/xpsin/attributes.h"
#include "drunvexa/xpsin/properties.h"

#include "dom/paint/domcolor.h"
#include "dom/paint/domgradient.h"

#include "controller/attempt.h"

namespace DIZ {

namespace {

// Holds the data of either brush while its attributes and stops are read. The brush itself is made
// in finish, since the stops come as children after the attributes.
template<class T> class CGradientContext : public CRecordContext<T> {
public:
    CGradientContext(const DizChildRules& rules, const CClassID& classID)
        : CRecordContext<T>(rules), m_classID(classID) {}

    // With all its stops left out, a gradient paints nothing.
    shared_ptr<IEDLObject> finish(CXPSProcessor& processor) override {
        // A transparent solid brush is returned rather than null, so that the parent still gets a
        // brush.
        if (this->data.stops.empty())
            return convert_color_str("#00000000", processor);
        return processor.make<T>(m_classID, &this->data);
    }

private:
    // A reference, so the ID must outlive the context.
    const CClassID& m_classID;
};

// Stands for the element around the stops. It makes no object of its own but puts each stop
// straight into the data of the brush, in the order of the markup.
class CAddGradientStopProcContext : public CXPSProcContext {
public:
    CAddGradientStopProcContext(const DizChildRules& rules, IDOMGradientBrush::Stops& stops)
        : CXPSProcContext(rules), m_stops(stops) {}
    void accept(const shared_ptr<IEDLObject>& stop) override { m_stops.push_back(dynamicCast<IDOMGradientStop>(stop)); }

private:
    // Belongs to the context of the brush, which encloses this one and must outlive it.
    IDOMGradientBrush::Stops& m_stops;
};

// The names must stand in the order of eSpreadMethod, because their place gives the value.
bool attr_spread_method(const char* text, IDOMGradientBrush::eSpreadMethod& method) {
    return attr_one_of(text, {"Pad", "Reflect", "Repeat"}, method);
}

// Here too the order must be that of the enumeration, eInterpolationMode.
bool attr_color_interpolation_mode(const char* text, IDOMGradientBrush::eInterpolationMode& mode) {
    return attr_one_of(text, {"SRgbLinearInterpolation", "ScRgbLinearInterpolation"}, mode);
}

// Call it after the element has asked for its own attributes. A Transform element may overrule the attribute.
template<class T>
void finishGradientAttributes(CXPSProcessor& processor, CAttributeReader& attributes, CGradientContext<T>& brush) {
    const XPSNames& names = xpsNames();
    attributes.optional(names.Opacity, attr_unit_float, brush.data.opacity);
    attributes.optional(names.SpreadMethod, attr_spread_method, brush.data.spreadMethod);
    attributes.optional(names.ColorInterpolationMode, attr_color_interpolation_mode, brush.data.colorInterpolationMode);
    // The attribute must be present, but its value is not used.
    attributes.requiredText(names.MappingMode);
    // The text is fetched before the attributes are finished and converted only after that, with
    // the brush's own context at hand.
    const char* transform = attributes.text(names.Transform);
    processor.finishKeyedAttributes(attributes, brush);
    convertTransformAttribute(transform, brush.data.transform, processor, brush);
}

// The points are asked for first, because finishGradientAttributes ends the reading of attributes.
// An attribute asked for after it would come too late.
XPSContext startLinearGradientBrush(CXPSProcessor& processor, CAttributeReader& attributes) {
    const XPSNames& names = xpsNames();
    // The transform must stand before the stops, and the stops may not be absent.
    static const DizChildRules rules{
        .sequence = {names.LinearGradientBrush_Transform, names.LinearGradientBrush_GradientStops},
        .required = names.LinearGradientBrush_GradientStops};
    auto brush = std::make_unique<CGradientContext<IDOMLinearGradientBrush>>(rules, classid::CDOMLinearGradientBrush);
    attributes.required(names.StartPoint, attr_point, brush->data.startPoint);
    attributes.required(names.EndPoint, attr_point, brush->data.endPoint);
    finishGradientAttributes(processor, attributes, *brush);
    return brush;
}

// Works like the linear brush, with a centre, an origin and two radii in place of the two points.
// A radius may be zero but not negative.
XPSContext startRadialGradientBrush(CXPSProcessor& processor, CAttributeReader& attributes) {
    const XPSNames& names = xpsNames();
    static const DizChildRules rules{
        .sequence = {names.RadialGradientBrush_Transform, names.RadialGradientBrush_GradientStops},
        .required = names.RadialGradientBrush_GradientStops};
    auto brush = std::make_unique<CGradientContext<IDOMRadialGradientBrush>>(rules, classid::CDOMRadialGradientBrush);
    attributes.required(names.GradientOrigin, attr_point, brush->data.gradientOrigin);
    attributes.required(names.Center, attr_point, brush->data.center);
    attributes.required(names.RadiusX, attr_double_non_negative, brush->data.radiusX);
    attributes.required(names.RadiusY, attr_double_non_negative, brush->data.radiusY);
    finishGradientAttributes(processor, attributes, *brush);
    return brush;
}

// The type parameter says which brush the parent must be. Stops of a linear gradient inside a
// radial one find no matching context, and null is returned.
template<class T> XPSContext startGradientStops(CXPSProcessor& processor, CAttributeReader&) {
    // The rule counts elements in the markup. As a faulty stop yields nothing, the brush may still
    // end up with fewer stops, even none, which its finish allows for.
    static const DizChildRules rules{.group = {xpsNames().GradientStop}, .count = DizChildRules::Count::twoOrMore};
    auto* brush = processor.getParent<CGradientContext<T>>();
    return brush ? std::make_unique<CAddGradientStopProcContext>(rules, brush->data.stops) : nullptr;
}

// A faulty stop costs only itself.
XPSContext startGradientStop(CXPSProcessor& processor, CAttributeReader& attributes) try {
    // The handler covers the whole body, so an absent colour, a faulty offset or an unknown
    // attribute all end in it and give null.
    double offset = 0;
    const char* color = attributes.requiredText(xpsNames().Color);
    attributes.required(xpsNames().Offset, attr_double, offset);
    attributes.finish();
    // The colour is converted by way of a solid brush, of which only the colour is used. If there
    // is no brush, the stop is left out.
    const shared_ptr<IDOMSolidColorBrush> brush = convert_color_str(color, processor);
    return brush ? finishedWith(IDOMGradientStop::create(processor.job.factory, brush->getColor(), offset)) : nullptr;
} catch (const IEDLError& error) {
    // Fatal errors are not the fault of the stop and must end the job.
    if (isFatal(error))
        throw;
    return nullptr;
}

} // namespace

// Both brushes share one entry for GradientStop. Its handler does not look at the parent, and the
// stop goes to whichever list of stops is open.
XPSElements gradientElements() {
    using Linear = IDOMLinearGradientBrush;
    using Radial = IDOMRadialGradientBrush;
    const XPSNames& names = xpsNames();
    return {
        CXPSProcessor::element<startLinearGradientBrush>(names.LinearGradientBrush),
        propertyElement<Linear, &Linear::Data::transform>(names.LinearGradientBrush_Transform),
        CXPSProcessor::element<startGradientStops<Linear>>(names.LinearGradientBrush_GradientStops),
        CXPSProcessor::element<startRadialGradientBrush>(names.RadialGradientBrush),
        propertyElement<Radial, &Radial::Data::transform>(names.RadialGradientBrush_Transform),
        CXPSProcessor::element<startGradientStops<Radial>>(names.RadialGradientBrush_GradientStops),
        CXPSProcessor::element<startGradientStop>(names.GradientStop),
    };
}

} // namespace DIZ
