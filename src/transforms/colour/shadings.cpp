// Converts shadings: their functions, or the colours of their vertices.
#include "transforms/colour/route.h"

#include "dom/domclone.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domfunction.h"
#include "dom/paint/dommeshshading.h"
#include "dom/paint/functiontable.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

shared_ptr<IDOMBrush> processDeviceNShading(const CColorRouter& router,
                                            const shared_ptr<IDOMShadingPatternBrush>& brush,
                                            const CComplexColorConverter& converter, const CTransformState& state) {
    IEDLClassFactory* const factory = router.getFactory();
    if (!converter.needsProcessing())
        return brush;
    if (!converter.hasTargetSpace()) {
        if (!router.knocksOut(state))
            return nullptr;
        return IDOMSolidColorBrush::create(factory, createDeviceGrayColor(factory, 1), brush->getOpacity());
    }
    const shared_ptr<IDOMShadingPatternBrush> result = cloneObject(*brush, factory);
    if (!isDeviceN(result->getColorSpace()))
        result->removeIndexedColorSpace(factory);
    const shared_ptr<IDOMColor> background = result->getBackground();
    const shared_ptr<IDOMColorSpace> target = converter.getTargetSpace();
    const uint32_t tints = result->getColorSpace()->getNumComponents(), components = target->getNumComponents();
    const ConvertColorValues convert = [&](uint32_t count, const float* colors, float* converted) {
        for (uint32_t i = 0; i < count; ++i)
            converter.convertValues(colors + i * tints, converted + i * components);
    };
    if (const shared_ptr<IDOMFunction> function = result->getFunction()) {
        if (function->getNumOutputs() != tints)
            throwError(errBadColorSpace, "Invalid number of color components in shading function color space");
        result->setFunction(tabulateFunction(factory, *result, *target, convert));
        result->setColorSpace(target);
    } else {
        dynamic_cast<IDOMShadingPatternType4567Brush&>(*result).convertVertices(target, convert);
    }
    if (background)
        result->setBackground(converter.convertColor(background));
    return result;
}

void relabel(IEDLClassFactory* factory, IDOMShadingPatternBrush& brush, const shared_ptr<IDOMColorSpace>& space) {
    brush.setColorSpace(space);
    if (const shared_ptr<IDOMColor> background = brush.getBackground()) {
        const shared_ptr<IDOMColor> copy = cloneObject(*background, factory);
        copy->setColorSpace(space, false);
        brush.setBackground(copy);
    }
}

} // namespace

shared_ptr<IDOMBrush> convertShadingBrush(const CColorRouter& router, const shared_ptr<IDOMShadingPatternBrush>& brush,
                                          const CTransformState& state) {
    const CColorConversionSettings& settings = router.getSettings();
    const shared_ptr<IDOMColorSpace> space = brush->getColorSpace();
    if (const auto route = settings.changesSpots() ? router.findSpotRoute(space, state) : nullptr)
        return processDeviceNShading(router, brush, route->converter, state);
    if (router.paintsNothing(space))
        return nullptr;
    const std::vector<CColorRouter::CHop> hops = router.findHops(space, state);
    if (hops.empty())
        return brush;

    IEDLClassFactory* const factory = router.getFactory();
    const shared_ptr<IDOMShadingPatternBrush> result = cloneObject(*brush, factory);
    if (space->getColorSpaceType() == eColorSpaceIndexed)
        result->removeIndexedColorSpace(factory);
    for (const CColorRouter::CHop& hop : hops) {
        const shared_ptr<IDOMColorSpace> current = result->getColorSpace();
        if (hop.keepsValues ||
            (!settings.forceIndexedConversion && !isDeviceN(current) && router.isEquivalent(current, hop)))
            relabel(factory, *result, hop.space);
        else
            result->convertToColorSpace(factory, hop.space, hop.intent, hop.blackPointCompensation);
    }
    return result;
}

} // namespace DrunVexa
