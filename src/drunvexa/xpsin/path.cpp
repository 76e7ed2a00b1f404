// The Path element.
#include "drunvexa/xpsin/nodecontext.h"

#include "controller/values/pvalue.h"
#include "dom/nodes/dompath.h"

#include <algorithm>

namespace DIZ {

namespace {

constexpr CLossKind lossDashes{"dash pattern is faulty and was ignored", "dash patterns are faulty and were ignored"};

// attr_one_of gets only the words and the target, so a word's position alone can decide the value:
// the list must keep the order of eLineCap.
bool attr_line_cap(const char* text, eLineCap& cap) {
    return attr_one_of(text, {"Flat", "Square", "Round", "Triangle"}, cap);
}

bool attr_line_join(const char* text, eLineJoin& join) { return attr_one_of(text, {"Miter", "Bevel", "Round"}, join); }

// Pairs of a dash and a gap.
bool attr_dash_array(const char* text, CEDLVector<double>& lengths) {
    // read_number moves text past the number it has read, and the loop ends at the first thing
    // that isn't a number.
    for (double length = 0; read_number(text, length);)
        lengths.push_back(length);
    skip_white_space(text);
    // Leftover text, an empty list or an odd count fails the attribute: "4 2 1 2" gives two pairs,
    // "4 2 1" is refused.
    return !*text && !lengths.empty() && lengths.size() % 2 == 0;
}

void readPen(CAttributeReader& attributes, IDOMPathNode::Data& data, IDOMPathNode& node) {
    const XPSNames& names = xpsNames();
    attributes.optional(names.StrokeThickness, attr_double_non_negative, data.strokeThickness);
    attributes.optional(names.StrokeLineJoin, attr_line_join, data.strokeLineJoin);
    attributes.optional(names.StrokeMiterLimit, attr_double_min_one, data.strokeMiterLimit);
    attributes.optional(names.StrokeStartLineCap, attr_line_cap, data.strokeStartLineCap);
    attributes.optional(names.StrokeEndLineCap, attr_line_cap, data.strokeEndLineCap);
    attributes.optional(names.StrokeDashCap, attr_line_cap, data.strokeDashCap);
    attributes.optional(names.StrokeDashOffset, attr_double, data.strokeDashOffset);
    CEDLVector<double> dashes;
    if (!attributes.optional(names.StrokeDashArray, attr_dash_array, dashes))
        return;
    // Negative lengths get through attr_dash_array, which checks only the count. So "4 -2" arrives
    // here as two lengths, is reported as a loss, and the path goes on without the pattern.
    if (std::ranges::any_of(dashes, [](double length) { return length < 0; }))
        reportLoss(lossDashes);
    else
        node.setStrokeDashArray(dashes);
}

XPSContext startPath(CXPSProcessor& processor, CAttributeReader& attributes) {
    const XPSNames& names = xpsNames();
    static const DizChildRules rules{.sequence = {names.Path_RenderTransform, names.Path_Clip, names.Path_OpacityMask,
                                                  names.Path_Fill, names.Path_Stroke, names.Path_Data}};
    // The node has to exist this early because readPen and the geometry step below set values on
    // it directly. The other values gather in path->data, which the property elements fill further
    // after this function has returned.
    auto path =
        std::make_unique<CNodeContext<IDOMPathNode>>(rules, processor.make<IDOMPathNode>(classid::CDOMPathNode));
    IDOMPathNode::Data& data = path->data;
    readPen(attributes, data, *path->node);
    readAutomationProperties(attributes, data);
    attributes.optional(names.SnapsToDevicePixels, attr_boolean, data.snapsToDevicePixels);
    // These texts are only picked up here. They are converted once finishAttributes has succeeded,
    // so a path that it turns down converts no brush or geometry.
    const char* fill = attributes.text(names.Fill);
    const char* stroke = attributes.text(names.Stroke);
    const char* geometry = attributes.text(names.Data);
    if (!path->finishAttributes(processor, attributes))
        return nullptr;

    // A brush stored here makes the field non-null, so a Path.Fill child that follows throws
    // errPropertySetTwice.
    if (fill)
        data.fill = convert_brush_str(fill, names.Path, processor, *path);
    if (stroke)
        data.stroke = convert_brush_str(stroke, names.Path, processor, *path);
    if (geometry) {
        data.geometry = convert_geometry_str(geometry, processor, *path);
        // A geometry that can't be converted gives up the whole path, whereas a null fill or
        // stroke is simply stored.
        if (!data.geometry)
            return nullptr;
        // Marks a geometry that was named by reference, as in "{StaticResource outline}", rather
        // than spelled out in the attribute.
        if (parse_static_resource_str(geometry))
            path->node->setProperty("ResourcedGeometry", PValue(true));
    }
    return path;
}

} // namespace

// The property rows work only inside a Path: startPropertyOf looks for a parent context that holds
// an IDOMPathNode record and hands on a reference to the field named in the row.
XPSElements pathElements() {
    using Data = IDOMPathNode::Data;
    const XPSNames& names = xpsNames();
    return {
        CXPSProcessor::element<startPath>(names.Path),
        propertyElement<IDOMPathNode, &Data::renderTransform>(names.Path_RenderTransform),
        propertyElement<IDOMPathNode, &Data::clip>(names.Path_Clip),
        propertyElement<IDOMPathNode, &Data::opacityMask>(names.Path_OpacityMask),
        propertyElement<IDOMPathNode, &Data::fill>(names.Path_Fill),
        propertyElement<IDOMPathNode, &Data::stroke>(names.Path_Stroke),
        propertyElement<IDOMPathNode, &Data::geometry>(names.Path_Data),
    };
}

} // namespace DIZ
