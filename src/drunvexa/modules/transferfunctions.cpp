#include "drunvexa/modules/transferfunctions.h"

#include "drunvexa/idrunvexa.h"

#include "common/libcmm/colormanager.h"
#include "common/libcmm/complexcolor.h"
#include "controller/attempt.h"
#include "controller/values/edlhash.h"
#include "controller/values/pvalue.h"
#include "dom/nodes/devicefunctions.h"
#include "dom/domclone.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/paint/domimagebrush.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/paint/domshading.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/functiontable.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domimagefilter.h"
#include "drun/domadapter/transparencycheck.h"
#include "transforms/colour/route.h"
#include "transforms/framework/transformcommon.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <optional>
#include <string_view>
#include <vector>

using namespace DIZ;

namespace DrunVexa {

namespace {

// A difference that isn't worth a new colour, let alone a picture.
constexpr float negligible = 2.0F / 255;

shared_ptr<IDOMFunction> findFunction(const IDOMNode& node, size_t index) {
    PValue value;
    if (!node.hasProperties() || !node.getProperty(nodekey::deviceFunctions[index], value))
        return nullptr;
    const auto function = dynamicCast<IDOMFunction>(value.getObject());
    return function && function->getNumInputs() == 1 && function->getNumOutputs() == 1 ? function : nullptr;
}

// Tells whether a space holds shades of gray.
bool isGray(const IDOMColorSpace& space) {
    const eColorSpaceType type = space.getColorSpaceType();
    return space.getNumComponents() == 1 && type != eColorSpaceDeviceN && type != eColorSpaceIndexed;
}

// Tells whether colours are light, as the functions take them, and not inks.
bool isLight(const IDOMColorSpace& space) { return isGray(space) || space.getColorSpaceType() == eColorSpaceDeviceRGB; }

// Returns the place of the function for a component. Inks that are no process inks have the first one.
size_t findPlaceOfFunction(const IDOMColorSpace& space, uint8_t component) {
    if (space.getColorSpaceType() == eColorSpaceDeviceRGB)
        return component;
    constexpr std::string_view inks[] = {"Cyan", "Magenta", "Yellow", "Black"};
    if (isGray(space))
        return std::size(inks) - 1;
    const auto* const ink = std::ranges::find(inks, std::string_view(space.getColorantName(component)));
    return ink == std::end(inks) ? 0 : size_t(ink - inks);
}

// The functions of one mark for red, green, blue and gray.
class CTransfer {
public:
    CTransfer(IDOMNode& node, eTransferTarget target, const CConversionStep* groupSpaces,
              const shared_ptr<IDOMColorSpace>& finalSpace)
        : m_target(target), m_groupSpaces(groupSpaces) {
        if (groupSpaces && groupSpaces->colorSpace->getNumComponents() != 3)
            m_finalSpace = finalSpace;
        for (size_t i = 0; i < m_functions.size(); ++i)
            if (!(m_functions[i] = findFunction(node, i)))
                m_functions[i] = m_functions[0];
    }

    bool isNegligible() const {
        constexpr int steps = 32;
        const size_t channels = m_target == eTransferTarget::press ? m_functions.size() : 3;
        for (size_t channel = 0; channel < channels; ++channel)
            for (int step = 0; step <= steps; ++step)
                if (const float value = float(step) / steps; std::abs(apply(channel, value) - value) > negligible)
                    return false;
        return true;
    }

    // Tells whether the results have been through the groups and must not go there again.
    bool isFinal() const { return bool(m_finalSpace); }

    // Replaces a colour by the result, for a press also an image, a gradient or a pattern, and a stencil in one of
    // these. Returns false for any other brush. With `sparesInks`, as in overprint mode 1, the result has none of the
    // inks that a CMYK colour has none of.
    bool apply(IEDLClassFactory* factory, shared_ptr<IDOMBrush>& brush, bool sparesInks) const {
        if (!brush || brush->getBrushType() == eNullBrush)
            return true;
        if (brush->getBrushType() == eSolidColorBrush) {
            const shared_ptr<IDOMColor> color =
                apply(factory, static_cast<IDOMSolidColorBrush&>(*brush).getColor(), sparesInks);
            brush = IDOMSolidColorBrush::create(factory, color, brush->getOpacity());
            return true;
        }
        const auto stencil = dynamicCast<IDOMMaskedBrush>(brush);
        if (!stencil)
            return m_target == eTransferTarget::press &&
                   (applyToGradient(factory, brush) || applyToImage(factory, brush) ||
                    applyToPattern(factory, brush, sparesInks));
        shared_ptr<IDOMBrush> paint = stencil->getSubBrush();
        if (!paint || !apply(factory, paint, sparesInks))
            return false;
        const shared_ptr<IDOMMaskedBrush> copy = cloneObject(*stencil, factory);
        copy->setSubBrush(paint);
        brush = copy;
        return true;
    }

private:
    float apply(size_t channel, float value) const {
        float result = value;
        m_functions[channel]->evaluate(&value, &result);
        return std::clamp(result, 0.0F, 1.0F);
    }

    bool isBlendedInLight() const {
        for (const CConversionStep* step = m_groupSpaces; step; step = step->next)
            if (step->colorSpace->getNumComponents() == 3)
                return true;
        return false;
    }

    // Tells whether a press mixes no other inks for the colours of a space.
    bool isPrintedAsItIs(const IDOMColorSpace& space) const {
        return space.getColorSpaceType() == eColorSpaceDeviceN ||
               (!isBlendedInLight() && (isGray(space) || space.getNumComponents() == 4));
    }

    // Returns what applies the functions to colours in inks, gray or DeviceRGB. The functions take light, and so the
    // paper that an ink leaves bare.
    ConvertColorValues createConversion(const IDOMColorSpace& space) const {
        std::vector<size_t> places;
        for (uint8_t i = 0; i < space.getNumComponents(); ++i)
            places.push_back(findPlaceOfFunction(space, i));
        return [this, places, isLight = isLight(space)](uint32_t count, const float* colors, float* converted) {
            for (uint32_t i = 0; i < count; ++i)
                for (const size_t place : places) {
                    const float value = *colors++;
                    *converted++ = isLight ? apply(place, value) : 1 - apply(place, 1 - value);
                }
        };
    }

    // Like a colour, a gradient stays in its own inks. In a picture of the page, a function that inks bare paper would
    // fill the plates of the spot inks around it.
    bool applyToGradient(IEDLClassFactory* factory, shared_ptr<IDOMBrush>& brush) const {
        const auto shading = dynamicCast<IDOMShadingPatternBrush>(brush);
        if (!shading)
            return false;
        const shared_ptr<IDOMShadingPatternBrush> copy = cloneObject(*shading, factory);
        if (copy->getColorSpace()->getColorSpaceType() == eColorSpaceIndexed)
            copy->removeIndexedColorSpace(factory);
        for (const CConversionStep& step : findWay(factory, *copy->getColorSpace()))
            copy->convertToColorSpace(factory, step.colorSpace, step.renderingIntent, step.blackPointCompensation);
        convertShading(factory, *copy, copy->getColorSpace(), createConversion(*copy->getColorSpace()));
        brush = copy;
        return true;
    }

    // For the same reason, an image stays in its own inks, and a gray one black alone.
    bool applyToImage(IEDLClassFactory* factory, shared_ptr<IDOMBrush>& brush) const {
        const auto image = dynamicCast<IDOMImageBrush>(brush);
        if (!image)
            return false;
        const shared_ptr<IDOMImage> source = image->getImageSource();
        shared_ptr<IDOMColorSpace> space = attempt([&] { return source->getColorSpace(factory); });
        if (!space)
            return true; // An image that can't be read isn't painted.
        space = getBaseOf(space);
        IDOMFilteredImage::Filters filters;
        filters.push_back(IDOMImageDeindexerFilter::create(factory));
        for (const CConversionStep& step : findWay(factory, *space)) {
            filters.push_back(IDOMImageColorConverterFilter::create(factory, step.colorSpace, step.renderingIntent,
                                                                    step.blackPointCompensation));
            space = step.colorSpace;
        }
        IDOMImageCurveFilter::Functions functions;
        for (uint8_t i = 0; i < space->getNumComponents(); ++i)
            functions.push_back(m_functions[findPlaceOfFunction(*space, i)]);
        if (!isLight(*space))
            filters.push_back(IDOMImageInverterFilter::create(factory));
        filters.push_back(IDOMImageCurveFilter::create(factory, functions));
        if (!isLight(*space))
            filters.push_back(IDOMImageInverterFilter::create(factory));
        const shared_ptr<IDOMImageBrush> copy = cloneObject(*image, factory);
        copy->setImageSource(IDOMFilteredImage::createWithFilters(factory, source, filters));
        brush = copy;
        return true;
    }

    // The marks of a coloured cell bring their own functions.
    bool applyToPattern(IEDLClassFactory* factory, shared_ptr<IDOMBrush>& brush, bool sparesInks) const {
        const auto pattern = dynamicCast<IDOMTilingPatternBrush>(brush);
        if (!pattern || !pattern->getPatternColor())
            return bool(pattern);
        const shared_ptr<IDOMTilingPatternBrush> copy = cloneObject(*pattern, factory);
        copy->setPatternColor(apply(factory, pattern->getPatternColor(), sparesInks));
        brush = copy;
        return true;
    }

    // A colour that stays as it is keeps its space.
    shared_ptr<IDOMColor> apply(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color, bool sparesInks) const {
        const shared_ptr<IDOMColor> device = cloneObject(*deindexColor(factory, color), factory);
        for (const CConversionStep& step : findWay(factory, *device->getColorSpace()))
            device->convertToColorSpace(step.colorSpace, step.renderingIntent, step.blackPointCompensation, factory);
        const shared_ptr<IDOMColorSpace> space = device->getColorSpace();
        std::vector<float> values(space->getNumComponents()), results(values.size());
        for (uint32_t i = 0; i < values.size(); ++i)
            values[i] = device->getComponentValue(i);
        const ConvertColorValues convert = createConversion(*space);
        convert(1, values.data(), results.data());
        if (sparesInks && space->getColorSpaceType() == eColorSpaceDeviceCMYK)
            std::ranges::transform(values, results, results.begin(),
                                   [](float value, float result) { return value == 0 ? 0 : result; });
        const auto isNear = [](float a, float b) { return std::abs(a - b) <= negligible; };
        if (!m_finalSpace && std::ranges::equal(values, results, isNear))
            return color;
        const shared_ptr<IDOMColor> result =
            IDOMColor::createFromArray(factory, space, color->getAlpha(), results.data());
        if (m_finalSpace)
            result->convertToColorSpace(m_finalSpace, eIntentRelativeColorimetric, eBPCDefault, factory);
        return result;
    }

    // Returns the spaces that colours go through before the functions get them.
    std::vector<CConversionStep> findWay(IEDLClassFactory* factory, const IDOMColorSpace& space) const {
        std::vector<CConversionStep> way;
        const auto add = [&way](const shared_ptr<IDOMColorSpace>& device) {
            way.emplace_back(device, eIntentRelativeColorimetric, eBPCDefault, nullptr);
        };
        if (m_target == eTransferTarget::press && isPrintedAsItIs(space)) {
            if (isGray(space) && space.getColorSpaceType() != eColorSpaceDeviceGray)
                add(IDOMColorSpaceDeviceGray::create(factory));
            return way;
        }
        const shared_ptr<IColorManager> manager = IColorManager::create(factory);
        bool arrived = false;
        for (const CConversionStep* step = m_groupSpaces; step && !arrived; step = step->next) {
            // By its profile, a group of inks keeps the brightness of gray. Black ink alone wouldn't.
            way.emplace_back(manager->getEffectiveColorSpace(step->colorSpace), step->renderingIntent,
                             step->blackPointCompensation, nullptr);
            arrived = step->colorSpace->getNumComponents() == 3;
        }
        add(IDOMColorSpaceDeviceRGB::create(factory));
        return way;
    }

    std::array<shared_ptr<IDOMFunction>, nodekey::transferFunctionCount> m_functions;
    const eTransferTarget m_target;
    // On a screen, and for colours that a press has to mix, the functions for red, green and blue get what the groups
    // make of a colour, up to the first group that is composited in these.
    const CConversionStep* m_groupSpaces;
    shared_ptr<IDOMColorSpace> m_finalSpace; // It is null where the innermost group has these.
};

// Tells how the marks in a place are composited.
struct CSurroundings {
    bool isTranslucent = false; // A node around them lets something shine through, or they draw a mask.
    const CConversionStep* groupSpaces = nullptr; // The innermost group's comes first, and the page's last.
};

// A mark that keeps its functions is left alone with all that is in its brushes, which would get them twice.
class CTransferFunctionApplier : public CTransform<ITransform> {
public:
    CTransferFunctionApplier(Ref<IDrunVexa> root, eTransferTarget target, const shared_ptr<IDOMColorSpace>& finalSpace)
        : CTransform(root, nullptr, {.type3Fonts = true, .stateInCacheKey = true}), m_target(target),
          m_finalSpace(finalSpace) {}

    Node transform(Ref<IDOMNode> node, bool& changed, bool descend, const State& state) override {
        CSurroundings inside = getSurroundings(state);
        inside.isTranslucent = inside.isTranslucent || (node && isTranslucentNode(getFactory(), *node, false));
        std::optional<CConversionStep> step;
        if (const shared_ptr<IDOMColorSpace> space = node ? findGroupSpace(*node) : nullptr)
            inside.groupSpaces =
                &step.emplace(space, eIntentRelativeColorimetric, eBPCDefault, getSurroundings(state).groupSpaces);
        State scope = state;
        scope.note = &inside;
        return CTransform::transform(node, changed, descend, scope);
    }

    Node transformPathNode(Ref<IDOMPathNode> path, bool& changed, const State& state) override {
        const bool sparesInks = path->getOverprintMode();
        CPaint fill{path->getFill(), sparesInks && path->getFillOverprint()};
        CPaint stroke{path->getStroke(), sparesInks && path->getStrokeOverprint()};
        if (takeFunctionsOff(*path, fill, stroke, state)) {
            path->setFill(fill.brush);
            path->setStroke(stroke.brush);
            changed = true;
        }
        return hasTransferFunctions(*path) ? Node(path) : CTransform::transformPathNode(path, changed, state);
    }

    Node transformGlyphs(Ref<IDOMGlyphs> glyphs, bool& changed, const State& state) override {
        CPaint fill{glyphs->getFill(), glyphs->getOverprintMode() && glyphs->getOverprint()}, stroke;
        if (takeFunctionsOff(*glyphs, fill, stroke, state)) {
            glyphs->setFill(fill.brush);
            changed = true;
        }
        return hasTransferFunctions(*glyphs) ? Node(glyphs) : CTransform::transformGlyphs(glyphs, changed, state);
    }

    // A mask is drawn without transfer functions. Left there, they would have the masked mark rendered.
    Brush transformSoftMaskBrush(Ref<IDOMSoftMaskBrush> brush, const State& state) override {
        CSurroundings inside = getSurroundings(state);
        inside.isTranslucent = true;
        State scope = state;
        scope.note = &inside;
        return CTransform::transformSoftMaskBrush(brush, scope);
    }

    void hashState(uint64_t& key, const State& state) override {
        const CSurroundings around = getSurroundings(state);
        hashValue(around.isTranslucent, key);
        hashValue(around.groupSpaces ? around.groupSpaces->hash : 0, key);
    }

private:
    struct CPaint {
        Brush brush;
        bool sparesInks = false; // as CTransfer::apply takes it
    };

    static CSurroundings getSurroundings(const State& state) {
        const CSurroundings* const around = state.note.get<CSurroundings>();
        return around ? *around : CSurroundings();
    }

    // Without transparency nothing is blended in the space of the page.
    shared_ptr<IDOMColorSpace> findGroupSpace(IDOMNode& node) const {
        const eDOMNodeType type = node.getNodeType();
        if (type == eNodeFixedPage) {
            const shared_ptr<IDOMTransparencyGroup> group = static_cast<IDOMFixedPage&>(node).getPageGroup();
            return group && checkNodeForTransparency(getFactory(), node) ? group->getColorSpace() : nullptr;
        }
        const bool isGroup = type == eNodeTransparencyGroup || type == eNodeCanvas;
        return isGroup && static_cast<IDOMTransparencyGroup&>(node).getIsolated()
                   ? static_cast<IDOMTransparencyGroup&>(node).getColorSpace()
                   : nullptr;
    }

    // Returns true when it has changed the mark, which must then be given these brushes.
    bool takeFunctionsOff(IDOMNode& mark, CPaint& fill, CPaint& stroke, const State& state) const {
        if (!hasTransferFunctions(mark))
            return false;
        const CSurroundings around = getSurroundings(state);
        const CTransfer transfer(mark, m_target, around.groupSpaces, m_finalSpace);
        // What isn't opaque is printed with the functions of the page, and not with its own.
        const bool isOpaque = !around.isTranslucent && !checkNodeForTransparency(getFactory(), mark);
        if (isOpaque && !transfer.isNegligible()) {
            Brush newFill = fill.brush, newStroke = stroke.brush;
            if (!transfer.apply(getFactory(), newFill, fill.sparesInks) ||
                !transfer.apply(getFactory(), newStroke, stroke.sparesInks))
                return false;
            fill.brush = newFill;
            stroke.brush = newStroke;
            if (transfer.isFinal())
                mark.setProperty("Rendered", PValue(true));
        }
        for (size_t i = 0; i < nodekey::transferFunctionCount; ++i)
            mark.removeProperty(nodekey::deviceFunctions[i]);
        return true;
    }

    const eTransferTarget m_target;
    const shared_ptr<IDOMColorSpace> m_finalSpace;
};

} // namespace

shared_ptr<ITransform> createTransferFunctionApplier(const shared_ptr<IDrunVexa>& root, eTransferTarget target,
                                                     const shared_ptr<IDOMColorSpace>& finalSpace) {
    return new CRCObjectSingle<CTransferFunctionApplier>(root, target, finalSpace);
}

bool hasTransferFunctions(const IDOMNode& node) { return bool(findFunction(node, 0)); }

} // namespace DrunVexa
