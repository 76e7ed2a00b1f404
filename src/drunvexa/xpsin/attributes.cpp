/*
 * Turns attribute texts of page markup into matrices, colours, brushes and geometries. Matrices,
 * brushes and geometries may be given as a reference to a resource, so their converters test for
 * that first. They look the key up through the processor, in the context of the element that has
 * the attribute, and parse the text itself only if it is no reference. Solid colours pass through
 * a cache in the processor. Names of other parts are resolved against the part being read, so the
 * same reference can mean different parts in different places.
 */
#include "drunvexa/xpsin/attributes.h"

#include "drunvexa/xpsin/resources.h"

#include "controller/hostservices.h"
#include "controller/text/numbertext.h"
#include "controller/values/pvalue.h"
#include "dom/domproperties.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domiccprofile.h"
#include "dom/geometry/domgeometrybuilder.h"
#include "dom/geometry/dommatrix.h"
#include "dom/documents/dommetadata.h"
#include "dom/nodes/domnode.h"

#include <cstring>

namespace DIZ {

namespace {

constexpr CLossKind lossTransform{"transformation is faulty and was ignored",
                                  "transformations are faulty and were ignored"};
constexpr CLossKind lossColor{"colour is unknown and was drawn black", "colours are unknown and were drawn black"};

// Moves the text past the prefix only on a match, so that callers can try one prefix after another
// on the same text. The comparison ends at the text's closing null, so a text shorter than the
// prefix simply doesn't match.
bool skipPrefix(const char*& text, std::string_view prefix) {
    if (std::strncmp(text, prefix.data(), prefix.size()) != 0)
        return false;
    text += prefix.size();
    return true;
}

// Only the alpha is brought into 0 to 1; the colour values go on as they are. The caller must have
// at least as many values as the space has components, since no count is passed.
shared_ptr<IDOMColor> makeColor(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space, double alpha,
                                const double* values) {
    return IDOMColor::createFromValues(factory, space, std::clamp(alpha, 0.0, 1.0), values);
}

shared_ptr<IDOMColor> readHexColor(const char* text, IEDLClassFactory* factory) {
    float red = 0, green = 0, blue = 0, alpha = 1;
    if (!dizParseHexColor(text, red, green, blue, alpha))
        return nullptr;
    return IDOMColor::createThreeComponent(factory, IDOMColorSpacesRGB::create(factory), alpha, red, green, blue);
}

// Red, green and blue, with or without an alpha before them.
shared_ptr<IDOMColor> readScRgbColor(const char* text, IEDLClassFactory* factory) {
    // With "sc#0.5,1,0,0" the count is 4, the alpha is 0.5 and the colour starts at values[1].
    // With "sc#1,0,0" the count is 3, the alpha is 1 and the colour starts at values[0].
    double values[4];
    const int count = read_number_list(text, values, 4, false);
    if (count < 3)
        return nullptr;
    return makeColor(factory, IDOMColorSpacescRGB::create(factory), count == 4 ? values[0] : 1, values + count - 3);
}

// A profile, the alpha and up to eight channels.
shared_ptr<IDOMColor> readContextColor(const char* text, CXPSProcessor& processor) {
    // In "ContextColor p.icc 1,0.2,0.3,0.4" the profile ends at the white space, and four numbers
    // follow: the alpha 1 and three channels.
    skip_white_space(text);
    const std::string_view profile(text, std::strcspn(text, " \t\n\r"));
    text += profile.size();
    double values[9];
    const int count = read_number_list(text, values, 9, false);
    const CEDLString name = xpsResolvePartName(processor.getPartName(), profile);
    shared_ptr<IDOMColorSpace> space = processor.job.resources.getColorSpace(name);
    // The profile is there but gives no colour space, so the number of channels chooses a device
    // space instead: four numbers make three channels. A profile that is missing altogether leaves
    // the space null, and the colour is faulty.
    if (!space && dynamicCast<IDOMICCProfile>(processor.job.resources.getObject(name))) // a damaged one
        space = createDeviceSpace(processor.job.factory, count - 1);
    // The alpha takes one of the numbers, so a space of three components needs a count of at least
    // 4. Without this test, makeColor would hand on values that were never read.
    if (!space || count <= space->getNumComponents())
        return nullptr;
    return makeColor(processor.job.factory, space, values[0], values + 1);
}

shared_ptr<IDOMColor> readColor(const char* text, CXPSProcessor& processor) {
    IEDLClassFactory* factory = processor.job.factory;
    skip_white_space(text);
    if (*text == '#')
        return readHexColor(text, factory);
    if (skipPrefix(text, "sc#"))
        return readScRgbColor(text, factory);
    if (skipPrefix(text, "ContextColor"))
        return readContextColor(text, processor);
    // Only the first 40 characters go into the report, as the text can be of any length.
    reportLoss(lossColor, std::string_view(text).substr(0, 40));
    return readHexColor("#000000", factory);
}

} // namespace

// For "{StaticResource Red}" the rest is "Red}" after trimming, and the key is "Red". White space
// before the closing brace is trimmed too.
std::optional<CEDLString> parse_static_resource_str(const char* text) {
    if (!skipPrefix(text, "{StaticResource"))
        return std::nullopt;
    const std::string_view rest = trimXMLSpace(text);
    return CEDLString(rest.ends_with('}') ? trimXMLSpace(rest.substr(0, rest.size() - 1)) : "");
}

bool convert_matrix_str(const char* text, Matrix& matrix, CXPSProcessor& processor, CXPSProcContext& user) {
    if (const std::optional<CEDLString> key = parse_static_resource_str(text)) {
        // The result is null both for a key that isn't found and for a resource of another type,
        // such as a brush, so either one counts as a failure.
        const auto resource = dynamicCast<IDOMMatrix>(processor.findResource(*key, user));
        if (resource)
            matrix = resource->getMatrix();
        else
            dizDebugMessage("DIZ::convert_matrix_str", "xps_in: resource not found");
        return bool(resource);
    }
    // The numbers are gathered here first, so that a text which fails at its fifth number doesn't
    // leave the matrix half changed. Commas between them are optional: "1,0,0,1,10,20" and "1 0 0
    // 1 10 20" give the same.
    double values[6];
    for (double& value : values) {
        if (!read_number(text, value))
            return false;
        skip_white_space(text);
        skipPrefix(text, ",");
    }
    matrix = {values[0], values[1], values[2], values[3], values[4], values[5]};
    return true;
}

bool convertTransformAttribute(const char* text, Matrix& matrix, CXPSProcessor& processor, CXPSProcContext& user) {
    if (text && !convert_matrix_str(text, matrix, processor, user))
        reportLoss(lossTransform);
    // This tells that the attribute was there, not that it could be read: a faulty one also gives
    // true, with the matrix unchanged.
    return text;
}

shared_ptr<IDOMSolidColorBrush> convert_color_str(const char* text, CXPSProcessor& processor, float opacity) {
    // The opacity is part of the key because it is built into the brush. Elements with the same
    // text and opacity share one brush, so it mustn't be changed for one of them. A faulty colour
    // leaves null in the cache and is read again the next time.
    shared_ptr<IDOMSolidColorBrush>& brush = processor.colorBrushes[opacity][text];
    if (!brush)
        if (const shared_ptr<IDOMColor> color = readColor(text, processor))
            brush = IDOMSolidColorBrush::create(processor.job.factory, color, opacity);
    return brush;
}

shared_ptr<IDOMBrush> convert_brush_str(const char* text, DizName element, CXPSProcessor& processor,
                                        CXPSProcContext& user) {
    shared_ptr<IDOMBrush> brush;
    if (const std::optional<CEDLString> key = parse_static_resource_str(text))
        brush = dynamicCast<IDOMBrush>(processor.findResource(*key, user));
    else
        brush = convert_color_str(text, processor);
    // Three cases end here: a key that isn't found, a resource that is no brush, and a faulty
    // colour. A text of no known form doesn't, because readColor has made it black.
    if (!brush)
        throwError(errColorSpecification, element->text);
    return brush;
}

shared_ptr<IDOMPathGeometry> convert_geometry_str(const char* text, CXPSProcessor& processor, CXPSProcContext& user) {
    if (const std::optional<CEDLString> key = parse_static_resource_str(text))
        return dynamicCast<IDOMPathGeometry>(processor.findResource(*key, user));
    return convert_abbreviated_geometry_str(processor.job.factory, text, true);
}

shared_ptr<IRCObject> load_part_object(std::string_view reference, CXPSProcessor& processor) {
    return processor.job.resources.getObject(xpsResolvePartName(processor.getPartName(), reference));
}

void convert_ext_attributes(CXPSProcessor& processor, IDOMNode& node, const DizXMLAttributes& attributes) {
    shared_ptr<IDOMExtAttrContainer> container;
    for (const DizXMLAttribute& attribute : attributes) {
        if (!attribute.preserved)
            continue;
        // The container is made for the first preserved attribute, so a node that has none doesn't
        // get the property at all.
        if (!container)
            container = processor.make<IDOMExtAttrContainer>(classid::CDOMExtAttrContainer);
        IDOMExtAttr::Data data;
        data.namespaceURI = attribute.namespaceUri->text;
        data.name = attribute.localName->text;
        data.value = attribute.value;
        container->append(processor.make<IDOMExtAttr>(classid::CDOMExtAttr, &data));
    }
    if (container)
        node.setProperty(nodekey::extAttributes, PValue(shared_ptr<IEDLObject>(container)));
}

} // namespace DIZ
