// Colours and the elements of brushes.
#include "drunvexa/xpsout/serializer.h"

#include "drunvexa/xpsout/geometry.h"
#include "drunvexa/xpsout/resources.h"

#include "common/libcmm/colormanager.h"
#include "common/support/numberformat.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/streams/tempstore.h"
#include "dom/domclone.h"
#include "dom/domhashing.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domgradient.h"
#include "dom/resources/domiccprofile.h"
#include "dom/resources/domimage.h"
#include "dom/paint/domimagebrushimpl.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domnode.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domshading.h"
#include "dom/paint/domvisualbrush.h"
#include "transforms/framework/transformstate.h"

#include <cmath>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Into how many stops the function of a shading may be sampled.
constexpr uint32_t shadingStops = 255;

// Appends two digits. The comparison sends negative values and NaN to 00, and min sends values
// above 1 to ff; 0.5 is rounded from 127.5 to 128 and gives 80.
void appendHex(CEDLString& text, float value) {
    const long byte = value > 0 ? std::lround(std::min(value, 1.0F) * 255) : 0;
    text += "0123456789abcdef"[byte >> 4];
    text += "0123456789abcdef"[byte & 15];
}

// Infinity and NaN would spoil the list of numbers in a colour, so they become 0.
CEDLString toFixed(float value) {
    CEDLString text;
    dizDoubleToFixedString(std::isfinite(value) ? value : 0, 9, text);
    return text;
}

// Writes the attributes that image and visual brushes have in common. The viewbox is a parameter
// because an image brush may lack one and then gets it from its image.
template<class Brush> void writeTile(CXMLWriter& xml, const Brush& brush, const Rect& viewbox) {
    constexpr const char* modes[] = {"None", "Tile", "FlipX", "FlipY", "FlipXY"};
    writeRectAttribute(xml, "Viewbox", viewbox);
    writeRectAttribute(xml, "Viewport", brush.getViewport());
    // The cast turns a negative mode into a large number, so one comparison covers both ends of
    // the table. An unknown mode leaves the attribute out.
    if (uint32_t(brush.getTileMode()) < std::size(modes))
        xml.attribute("TileMode", modes[brush.getTileMode()]);
    xml.attribute("ViewboxUnits", "Absolute");
    xml.attribute("ViewportUnits", "Absolute");
}

} // namespace

void CXPSDOMNodeSerializer::writeColorAttribute(std::string_view name, const IDOMColor& color) {
    // A device space stands for one with the same components.
    const shared_ptr<IDOMColorSpace> space = m_colorManager->getEffectiveColorSpace(color.getColorSpace());
    const uint32_t components = space->getNumComponents();
    const float alpha = color.getAlpha();
    CEDLString text;
    switch (space->getColorSpaceType()) {
    case eColorSpacesRGB:
    case eColorSpacesGray:
        text = "#";
        if (alpha < 1)
            appendHex(text, alpha);
        // The remainder repeats the one component of grey three times and leaves RGB as it is. Red
        // at an alpha of 0.5 gives "#80ff0000"; without transparency the first pair is missing.
        for (uint32_t i = 0; i < 3; ++i)
            appendHex(text, color.getComponentValue(i % components));
        break;
    case eColorSpacescRGB:
        // The alpha comes first, as in the hexadecimal form, and is left out when it is 1 or more.
        text = alpha < 1 ? "sc#" + toFixed(alpha) + "," : "sc#";
        for (uint32_t i = 0; i < 3; ++i)
            text += (i ? "," : "") + toFixed(color.getComponentValue(i));
        break;
    case eColorSpaceICCBased:
        text = "ContextColor " +
               m_context.resources.addProfile(static_cast<IDOMColorSpaceICCBased&>(*space).getProfile()) + " " +
               toFixed(alpha);
        // At least three channels are written, so a profile with one component gets "0.0" twice
        // behind its value. Four components are written as they are.
        for (uint32_t i = 0; i < std::max(components, 3u); ++i)
            text += "," + (i < components ? toFixed(color.getComponentValue(i)) : "0.0");
        break;
    default:
        throwError(errBadColorSpace, "Currently unsupported colorspace for XPS serialization");
    }
    m_xml.attribute(name, text);
}

// An attribute can hold a colour but not the opacity of a brush. False means that nothing was
// written, so the caller can still write the brush as an element.
bool CXPSDOMNodeSerializer::writeBrushAttribute(std::string_view name, const IDOMBrush& brush) {
    if (brush.getBrushType() != eSolidColorBrush || brush.getOpacity() != 1)
        return false;
    writeColorAttribute(name, *static_cast<const IDOMSolidColorBrush&>(brush).getColor());
    return true;
}

// False means that nothing was written. Without m_store there is nowhere to write a pattern apart
// from the page, and an empty viewbox or viewport gives no tile to share.
bool CXPSDOMNodeSerializer::writeSharedFill(const IDOMBrush& brush, const CState& state) {
    if (brush.getBrushType() != eVisualBrush || !m_store)
        return false;
    const auto& pattern = static_cast<const IDOMVisualBrush&>(brush);
    if (pattern.getViewbox().isEmpty() || pattern.getViewport().isEmpty())
        return false;
    // The pattern is written while the start tag of the path is still open. This works because
    // definePattern directs m_xml elsewhere and restores it before the attribute is added.
    m_xml.attribute("Fill", "{StaticResource " + definePattern(pattern, state) + "}");
    return true;
}

// Copies of one content count as one.
uint64_t CXPSDOMNodeSerializer::hashVisual(const shared_ptr<IDOMNode>& visual) {
    // The entry holds the visual itself as well as its hash. That keeps the node alive, so its
    // address can't come to stand for another one.
    const auto [known, isNew] = m_visuals.try_emplace(visual.get(), visual, 0);
    uint64_t& hash = known->second.second;
    // A visual that can't be hashed is known by its address, and so equals nothing but itself.
    if (isNew && !hashNode(*visual, true, true, hash))
        hashValue(visual.get(), hash);
    return hash;
}

// Returns the key of a pattern that looks the same, or writes a new one into m_patternElements.
// All that serializeVisualBrush takes from the brush goes into the hash, so anything added there
// must be added here too.
CEDLString CXPSDOMNodeSerializer::definePattern(const IDOMVisualBrush& brush, const CState& state) {
    uint64_t look = hashVisual(brush.getVisual());
    hashRect(brush.getViewbox(), look);
    hashRect(brush.getViewport(), look);
    hashMatrix(brush.getTransform(), look);
    hashValue(brush.getTileMode(), look);
    hashValue(brush.getOpacity(), look);
    // The thickness of hairlines depends on the scale, so a pattern with some is another one for each scale.
    uint64_t scaledLook = look;
    // The shift is left out, because it doesn't change the thickness of a line.
    for (const double factor : {state.matrix.a, state.matrix.b, state.matrix.c, state.matrix.d})
        hashValue(factor, scaledLook);
    for (const uint64_t hash : {look, scaledLook})
        if (const auto known = m_patterns.find(hash); known != m_patterns.end()) {
            // A match by the scaled hash means that the known pattern has hairlines. The pattern
            // around this one must learn of it, because it then depends on the scale as well.
            m_hasHairlines |= hash == scaledLook;
            return known->second;
        }

    // The patterns within this one are defined while it is written, and so come before it, as they have to.
    shared_ptr<IRAInputStream> written;
    shared_ptr<IRAOutputStream> writer;
    m_store->createReaderAndWriter(written, writer);
    CXMLWriter elements(writer, 3);
    const CEDLString key = m_context.resources.createPatternKey();
    // Cleared so that it tells of this pattern alone once the content is written. The old value is
    // joined in again at the end, for the pattern around this one.
    const bool hadHairlines = std::exchange(m_hasHairlines, false);
    // All the methods for nodes and brushes write to m_xml, so exchanging the writers sends the
    // whole content of the pattern to the temporary store.
    std::swap(m_xml, elements);
    // Of the state, just the matrix and the repetition are passed on. The rest belongs to the
    // place of this use, while the pattern serves other places too.
    serializeVisualBrush(brush, {.matrix = state.matrix, .isRepeated = state.isRepeated}, key);
    m_xml.finish();
    std::swap(m_xml, elements);
    IInputStream::copyToOpen(written, m_patternElements);
    // Whether there are hairlines is known only now. A pattern without any is filed for all
    // scales; one with some, used at the scales 1 and 2, gets two keys.
    m_patterns[m_hasHairlines ? scaledLook : look] = key;
    m_hasHairlines |= hadHairlines;
    return key;
}

void CXPSDOMNodeSerializer::writeBrushProperty(std::string_view name, const shared_ptr<IDOMBrush>& brush,
                                               const IDOMNode& node, const CState& state) {
    m_xml.startElement(name);
    serializeBrush(brush, node, state);
    m_xml.endElement();
}

void CXPSDOMNodeSerializer::writePlainBrush(const char* color) {
    m_xml.startElement("SolidColorBrush");
    m_xml.attribute("Color", color);
    m_xml.endElement();
}

// Leaves the element open, so that the caller can add attributes and must end it.
void CXPSDOMNodeSerializer::startBrush(std::string_view name, const IDOMTransformableBrush& brush) {
    m_xml.startElement(name);
    writeMatrixAttribute(m_xml, "Transform", brush.getTransform());
    writeOpacity(brush.getOpacity());
}

// ----- gradients

void CXPSDOMNodeSerializer::finishGradient(const CEDLString& name, const IDOMGradientBrush& brush,
                                           float opacityOfStops) {
    constexpr const char* spreads[] = {"Pad", "Reflect", "Repeat"};
    m_xml.attribute("MappingMode", "Absolute");
    if (uint32_t(brush.getSpreadMethod()) < std::size(spreads))
        m_xml.attribute("SpreadMethod", spreads[brush.getSpreadMethod()]);
    // Any mode other than the linear one is written as interpolation in sRGB.
    const bool linearLight = brush.getColorInterpolationMode() == IDOMGradientBrush::eScRgbLinear;
    m_xml.attribute("ColorInterpolationMode", linearLight ? "ScRgbLinearInterpolation" : "SRgbLinearInterpolation");

    // A copy, so that doubling a single stop doesn't change the brush.
    IDOMGradientBrush::Stops stops = brush.getStops();
    // XPS wants two at least.
    if (stops.size() == 1)
        stops.push_back(shared_ptr(stops[0]));
    m_xml.startElement(name + ".GradientStops");
    for (const shared_ptr<IDOMGradientStop>& stop : stops) {
        m_xml.startElement("GradientStop");
        shared_ptr<IDOMColor> color = stop->getColor();
        // The colour belongs to the stop, so a clone takes the new alpha. An alpha of 0.5 under an
        // opacity of 0.5 gives 0.25.
        if (opacityOfStops != 1) {
            color = cloneObject(*color, m_context.factory);
            color->setAlpha(color->getAlpha() * opacityOfStops);
        }
        writeColorAttribute("Color", *color);
        m_xml.attribute("Offset", stop->getOffset());
        m_xml.endElement();
    }
    // The first call ends the list of stops, the second the gradient element that the caller
    // started.
    m_xml.endElement();
    m_xml.endElement();
}

void CXPSDOMNodeSerializer::serializeLinearGradient(const IDOMLinearGradientBrush& brush) {
    Point start = brush.getStartPoint(), end = brush.getEndPoint();
    const double dx = end.x - start.x, dy = end.y - start.y, squaredLength = dx * dx + dy * dy;
    // Without a length or an inverse the slope can't be computed, and the brush keeps its
    // transformation.
    if (Matrix inverse; squaredLength > 0 && invertMatrix(brush.getTransform(), inverse)) {
        // Two other points say the same without a transformation, which libgxps 0.3 gets wrong.
        const double slopeX = (inverse.a * dx + inverse.b * dy) / squaredLength;
        // The slope says how fast the offset grows along each axis after the transformation. The
        // new end lies along it, where the offset has grown by 1. Mapping the old end would be
        // wrong under a shear, which doesn't keep right angles: with a, c and d at 1 and b at 0, a
        // gradient from (0, 0) to (10, 0) must end at (5, -5), while its end is mapped to (10, 0).
        const double slopeY = (inverse.c * dx + inverse.d * dy) / squaredLength;
        const double squaredSlope = slopeX * slopeX + slopeY * slopeY;
        start = brush.getTransform().map(start);
        end = {start.x + slopeX / squaredSlope, start.y + slopeY / squaredSlope};
        m_xml.startElement("LinearGradientBrush");
        writeOpacity(brush.getOpacity());
    } else {
        startBrush("LinearGradientBrush", brush);
    }
    m_xml.attribute("StartPoint", {start.x, start.y});
    m_xml.attribute("EndPoint", {end.x, end.y});
    finishGradient("LinearGradientBrush", brush);
}

void CXPSDOMNodeSerializer::serializeRadialGradient(const IDOMRadialGradientBrush& brush) {
    Point center = brush.getCenter(), origin = brush.getGradientOrigin();
    double radiusX = brush.getRadiusX(), radiusY = brush.getRadiusY();
    const Matrix place = brush.getTransform();
    // These are half the width and height of the box round the transformed ellipse. The slant is 0
    // when its axes are upright. A quarter turn of the radii 30 and 10 gives the width 10, the
    // height 30 and no slant, so it needs no transformation.
    const double width = std::hypot(place.a * radiusX, place.c * radiusY);
    const double height = std::hypot(place.b * radiusX, place.d * radiusY);
    const double slant = place.a * place.b * radiusX * radiusX + place.c * place.d * radiusY * radiusY;
    m_xml.startElement("RadialGradientBrush");
    // The tolerance grows with the ellipse. If a radius is 0, so is the product, the comparison
    // fails and the transformation is kept.
    if (Matrix inverse; std::abs(slant) < 1e-6 * width * height && invertMatrix(place, inverse)) {
        // An upright ellipse says the same without a transformation, which libgxps 0.3 gets wrong.
        center = place.map(center);
        origin = place.map(origin);
        radiusX = width;
        radiusY = height;
    } else {
        writeMatrixAttribute(m_xml, "Transform", place);
    }
    m_xml.attribute("Center", {center.x, center.y});
    m_xml.attribute("GradientOrigin", {origin.x, origin.y});
    m_xml.attribute("RadiusX", radiusX);
    m_xml.attribute("RadiusY", radiusY);
    // MuPDF 1.21 ignores the opacity of the brush here, but not that of its stops.
    finishGradient("RadialGradientBrush", brush, brush.getOpacity());
}

// Moves the distortion of an elliptical gradient from the brush to the path, whose fill then is a
// plain circle. Null means that the path should be used as it is. The given path isn't changed,
// since all changes are made to clones.
shared_ptr<IDOMPathNode> CXPSDOMNodeSerializer::makeGradientRound(IDOMPathNode& path) const {
    IEDLClassFactory* const factory = m_context.factory;
    shared_ptr<IDOMBrush> fill = path.getFill();
    // The new render transformation would distort a stroke or a mask as well, so such paths are
    // left alone.
    if (!fill || path.getStroke() || path.getOpacityMask())
        return nullptr;
    if (fill->getBrushType() == eShadingPatternType3Brush)
        fill = static_cast<IDOMShadingPatternType3Brush&>(*fill).getEquivalentGradientBrush(factory, shadingStops);
    if (!fill || fill->getBrushType() != eRadialGradientBrush)
        return nullptr;
    auto& gradient = static_cast<IDOMRadialGradientBrush&>(*fill);
    const Matrix place = gradient.getTransform();
    const Point center = place.map(gradient.getCenter());
    // This maps the unit circle to the ellipse, and its axes to two half diameters.
    Matrix ellipse = concat({gradient.getRadiusX(), 0, 0, gradient.getRadiusY(), 0, 0}, place);
    // The ellipse is a circle if the images of the two axes are equally long and at right angles.
    // The first operand of the comparison below is the difference between the squares of the real
    // half axes, the second their sum, so the tolerance doesn't depend on the size.
    const double squaredX = ellipse.a * ellipse.a + ellipse.b * ellipse.b;
    const double squaredY = ellipse.c * ellipse.c + ellipse.d * ellipse.d;
    const double slant = ellipse.a * ellipse.c + ellipse.b * ellipse.d;
    // The circle has the same area as the ellipse: half axes of 40 and 10 give a radius of 20. The
    // matrix then stretches by 2 one way and by 0.5 the other.
    const double radius = std::sqrt(std::abs(ellipse.a * ellipse.d - ellipse.b * ellipse.c));
    const bool isLong = std::hypot(squaredX - squaredY, 2 * slant) > 1e-6 * (squaredX + squaredY);
    if (!isLong || !(radius > 0))
        return nullptr;
    // From here on the matrix takes a circle of this radius around the origin to the ellipse
    // around its centre, and toCircle leads back.
    ellipse = {ellipse.a / radius, ellipse.b / radius, ellipse.c / radius, ellipse.d / radius, center.x, center.y};
    Matrix toCircle;
    if (!invertMatrix(ellipse, toCircle))
        return nullptr;

    const shared_ptr<IDOMRadialGradientBrush> circle = cloneObject(gradient, factory);
    circle->setTransform(Matrix());
    circle->setCenter({0, 0});
    // The origin is first placed with the brush's old transformation, then taken into the space of
    // the circle, where the brush has none.
    circle->setGradientOrigin(toCircle.map(place.map(gradient.getGradientOrigin())));
    circle->setRadiusX(radius);
    circle->setRadiusY(radius);
    const auto reshape = [&](const shared_ptr<IDOMPathGeometry>& geometry) {
        const shared_ptr<IDOMPathGeometry> copy = cloneObject(*geometry, factory);
        copy->setTransform(concat(geometry->getTransform(), toCircle));
        return copy;
    };
    const shared_ptr<IDOMPathNode> result = cloneObject(path, factory);
    result->setFill(circle);
    result->setGeometry(reshape(path.getGeometry()));
    if (path.getClip())
        result->setClip(reshape(path.getClip()));
    // The ellipse undoes what toCircle did to the geometry and the clip, so the outline stays
    // where it was. It must come before the path's own transformation, which applies outside it.
    result->setRenderTransform(concat(ellipse, path.getRenderTransform()));
    return result;
}

// ----- tiles

void CXPSDOMNodeSerializer::serializeImageBrush(const IDOMImageBrush& brush) {
    const shared_ptr<IDOMImage> image = brush.getImageSource();
    CEDLString source = m_context.resources.addImage(image);
    // The place of the brush still needs an element, so a fully transparent colour is written when
    // the image can't be read or the viewport is empty.
    if (source.empty() || brush.getViewport().isEmpty())
        return writePlainBrush("#00000000");
    // The profile becomes a part of its own, and the markup names both parts in one expression.
    if (const shared_ptr<IDOMICCProfile> profile = brush.getColorProfile())
        source = "{ColorConvertedBitmap " + source + " " + m_context.resources.addProfile(profile) + "}";
    startBrush("ImageBrush", brush);
    writeTile(m_xml, brush,
              brush.getViewbox().isEmpty() ? getImageViewbox(m_context.factory, *image) : brush.getViewbox());
    m_xml.attribute("ImageSource", source);
    m_xml.endElement();
}

// The key is given when definePattern writes a shared resource, and is empty when the brush stands
// directly in its property.
void CXPSDOMNodeSerializer::serializeVisualBrush(const IDOMVisualBrush& brush, CState state, const CEDLString& key) {
    if (brush.getViewbox().isEmpty() || brush.getViewport().isEmpty())
        return writePlainBrush("#00000000");
    // A visual may hold brushes with visuals of their own, which lead back here. The count limits
    // that recursion and is lowered again at the end.
    if (++m_visualDepth > CTransformState::deepestNesting)
        throwError(errNode, "The content is nested too deeply");
    startBrush("VisualBrush", brush);
    if (!key.empty())
        m_xml.attribute("x:Key", key);
    writeTile(m_xml, brush, brush.getViewbox());
    // The order runs from the inside out: viewbox to viewport, then the brush, then what surrounds
    // it. A viewbox of 10 by 10 on a viewport of 20 by 20 doubles the scale for the content, on
    // which the thickness of hairlines depends.
    state.matrix = concat(concat(mapViewboxToViewport(brush.getViewbox(), brush.getViewport()), brush.getTransform()),
                          state.matrix);
    state.aliased = true; // Paths with hard edges would leave gaps between the tiles, so none gets a canvas for them.
    // The property takes exactly one element, while a visual may come to none or several.
    m_xml.startElement("VisualBrush.Visual");
    m_xml.startElement("Canvas");
    const shared_ptr<IDOMNode> visual = brush.getVisual();
    // The insertion fails for a visual that was written before. The mark then holds for all that
    // is nested in it, and one from outside is kept.
    state.isRepeated |= !m_writtenContents.insert(visual.get()).second;
    if (const std::optional<CLevel> content = startNode(*visual, state))
        serializeNodes(*content);
    m_xml.endElement();
    m_xml.endElement();
    m_xml.endElement();
    --m_visualDepth;
}

// Writes exactly one element for the brush. Kinds that XPS lacks are first turned into one that it
// has. The node is needed for its bounds, which limit the area of a masked brush.
void CXPSDOMNodeSerializer::serializeBrush(const shared_ptr<IDOMBrush>& brush, const IDOMNode& node,
                                           const CState& state) {
    IEDLClassFactory* const factory = m_context.factory;
    shared_ptr<IDOMBrush> equivalent;
    switch (brush->getBrushType()) {
    case eSolidColorBrush:
        m_xml.startElement("SolidColorBrush");
        writeOpacity(brush->getOpacity());
        writeColorAttribute("Color", *static_cast<IDOMSolidColorBrush&>(*brush).getColor());
        return m_xml.endElement();
    case eNullBrush:
        // It stands for the colour that a stencil is painted in, and only its shape and opacity count there.
        m_xml.startElement("SolidColorBrush");
        writeOpacity(brush->getOpacity());
        m_xml.attribute("Color", "#000000");
        return m_xml.endElement();
    case eLinearGradientBrush:
        return serializeLinearGradient(static_cast<IDOMLinearGradientBrush&>(*brush));
    case eRadialGradientBrush:
        return serializeRadialGradient(static_cast<IDOMRadialGradientBrush&>(*brush));
    case eImageBrush:
        return serializeImageBrush(static_cast<IDOMImageBrush&>(*brush));
    case eVisualBrush:
        return serializeVisualBrush(static_cast<IDOMVisualBrush&>(*brush), state, {});
    case eMaskedBrush:
        equivalent = attempt([&] {
            return static_cast<IDOMMaskedBrush&>(*brush).getVisualBrushForArea(factory, node.getBounds(false, false));
        });
        // A mask that can't be turned into a visual brush costs just this fill: the loss is
        // reported and the page goes on. A shading without an equivalent throws below instead.
        if (!equivalent) {
            reportLossOf(lossImageLeftOut, static_cast<IDOMMaskedBrush&>(*brush).getImageSource().get());
            return writePlainBrush("#00000000");
        }
        break;
    case eShadingPatternType2Brush:
        equivalent =
            static_cast<IDOMShadingPatternType2Brush&>(*brush).getEquivalentGradientBrush(factory, shadingStops);
        break;
    case eShadingPatternType3Brush:
        equivalent =
            static_cast<IDOMShadingPatternType3Brush&>(*brush).getEquivalentGradientBrush(factory, shadingStops);
        break;
    default:
        throwError(errGeneral, "Unsupported brush type!");
    }
    if (!equivalent)
        throwError(errGeneral, "Could not simplify shading brush!");
    // The equivalent is a gradient or a visual brush, so this second call ends in one of the cases
    // above.
    serializeBrush(equivalent, node, state);
}

} // namespace DrunVexa
