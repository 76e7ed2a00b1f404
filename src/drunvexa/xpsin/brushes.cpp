// The SolidColorBrush and ImageBrush elements.
#include "drunvexa/xpsin/resources.h"
#include "drunvexa/xpsin/tilebrush.h"

#include "common/xpspackage/packageparts.h"
#include "controller/hostservices.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domiccprofile.h"
#include "dom/resources/domimage.h"
#include "dom/paint/domimagebrush.h"

namespace DIZ {

namespace {

// Holds the data of a brush while its element is open. The image and the tile attributes are
// entered at the start and the transform comes from a child element, so the brush itself can't be
// made before finish.
class CImageBrushProcContext : public CRecordContext<IDOMImageBrush> {
public:
    using CRecordContext::CRecordContext;
    shared_ptr<IEDLObject> finish(CXPSProcessor& processor) override {
        return processor.make<IDOMImageBrush>(classid::CDOMImageBrush, &data);
    }
};

// The opacity is read before the colour, since it becomes part of the brush that convert_color_str
// makes or finds in its cache. It stays 1 if the attribute is absent.
XPSContext startSolidColorBrush(CXPSProcessor& processor, CAttributeReader& attributes) {
    float opacity = 1;
    attributes.optional(xpsNames().Opacity, attr_unit_float, opacity);
    const shared_ptr<IDOMSolidColorBrush> brush =
        convert_color_str(attributes.requiredText(xpsNames().Color), processor, opacity);
    // This is a colour of a known form with faulty contents. A text of unknown form has already
    // become a black brush.
    if (!brush)
        throwError(errColorSpecification, attributes.getElement()->text);
    XPSContext context = finishedWith(brush);
    processor.finishKeyedAttributes(attributes, *context);
    return context;
}

// The name of an image, or "{ColorConvertedBitmap image profile}".
void loadImageSource(const char* source, CXPSProcessor& processor, IDOMImageBrush::Data& data) {
    constexpr std::string_view converted = "{ColorConvertedBitmap";
    std::string_view image = source;
    if (image.starts_with(converted)) {
        // For "{ColorConvertedBitmap a.jpg p.icc}" the rest is "a.jpg p.icc}" and the gap is at 5.
        // The image is then "a.jpg", and the profile is the 6 characters from the gap up to the
        // brace, trimmed to "p.icc".
        const std::string_view rest = trimXMLSpace(image.substr(converted.size()));
        const size_t gap = rest.find_first_of(" \t\n\r");
        if (gap == rest.npos || !rest.ends_with('}'))
            throwExplained(errMissingAttribute, "DIZ::xps_ImageBrush_Start",
                           "xps_in: invalid attribute in ColorConvertedBitmap!", source, "ImageBrush");
        image = rest.substr(0, gap);
        const std::string_view profile = trimXMLSpace(rest.substr(gap, rest.size() - 1 - gap));
        // A profile that gives no colour space is left out without an error, and the image is used
        // without it.
        if (processor.job.resources.getColorSpace(xpsResolvePartName(processor.getPartName(), profile)))
            data.colorProfile = dynamicCast<IDOMICCProfile>(load_part_object(profile, processor));
    }
    // The two failures are told apart: no object under this name is a missing resource, while an
    // object of another type, such as a font, is an invalid image.
    const shared_ptr<IRCObject> object = load_part_object(image, processor);
    if (!object)
        throwExplained(errMissingResource, "DIZ::xps_ImageBrush_Start", "xps_in: unable to locate image resource!",
                       source);
    data.image = dynamicCast<IDOMImage>(object);
    if (!data.image)
        throwError(errInvalidImage, source);
}

XPSContext startImageBrush(CXPSProcessor& processor, CAttributeReader& attributes) {
    static const DizChildRules rules{.sequence = {xpsNames().ImageBrush_Transform}};
    auto brush = std::make_unique<CImageBrushProcContext>(rules);
    const char* source = attributes.requiredText(xpsNames().ImageSource);
    finishTileBrushAttributes(processor, attributes, *brush);
    // The image is loaded last, so an error in the tile attributes is thrown before any image is
    // looked up.
    loadImageSource(source, processor, brush->data);
    return brush;
}

} // namespace

// The entry for ImageBrush.Transform names the member of the brush's data that its child fills,
// which is why CImageBrushProcContext keeps the data until the element ends.
XPSElements brushElements() {
    const XPSNames& names = xpsNames();
    return {
        CXPSProcessor::element<startSolidColorBrush>(names.SolidColorBrush),
        CXPSProcessor::element<startImageBrush>(names.ImageBrush),
        propertyElement<IDOMImageBrush, &IDOMImageBrush::Data::transform>(names.ImageBrush_Transform),
    };
}

} // namespace DIZ
