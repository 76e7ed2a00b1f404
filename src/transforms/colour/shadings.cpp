// Converts shadings: their functions, or the colours of their vertices.
#include "transforms/colour/route.h"

#include "dom/domclone.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domshading.h"
#include "dom/paint/functiontable.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Has three outcomes: the same brush where the converter has nothing to do, null where there is
// neither a target space nor anything to knock out, or a converted clone. The caller's brush is
// not written to.
shared_ptr<IDOMBrush> processDeviceNShading(const CColorRouter& router,
                                            const shared_ptr<IDOMShadingPatternBrush>& brush,
                                            const CComplexColorConverter& converter, const CTransformState& state) {
    IEDLClassFactory* const factory = router.getFactory();
    if (!converter.needsProcessing())
        return brush;
    // A shading may cover only a part of its mark, so what knocks out is the same shading in white.
    const bool isWhite = !converter.hasTargetSpace();
    if (isWhite && !router.knocksOut(state))
        return nullptr;
    const shared_ptr<IDOMShadingPatternBrush> result = cloneObject(*brush, factory);
    // The tints are counted and read per component of the DeviceN space itself, so an Indexed
    // space around it has to go first.
    if (!isDeviceN(result->getColorSpace()))
        result->removeIndexedColorSpace(factory);
    const shared_ptr<IDOMColorSpace> target =
        isWhite ? IDOMColorSpaceDeviceGray::create(factory) : converter.getTargetSpace();
    const uint32_t tints = result->getColorSpace()->getNumComponents(), components = target->getNumComponents();
    // Colours lie packed one after the other. With 2 tints and 4 components, the colour with i = 3
    // is read from offset 6 and written at offset 12.
    const ConvertColorValues convert = [&](uint32_t count, const float* colors, float* converted) {
        if (isWhite) {
            // The target is DeviceGray here, so one value for each colour fills the whole output,
            // and 1 is white.
            std::fill_n(converted, count, 1.0f);
            return;
        }
        for (uint32_t i = 0; i < count; ++i)
            converter.convertValues(colors + i * tints, converted + i * components);
    };
    convertShading(factory, *result, target, convert);
    return result;
}

// Changes the space and leaves the numbers alone. The background is a colour with a space of its
// own, so it has to follow; a copy is changed, so that other holders of the old colour notice
// nothing.
void relabel(IEDLClassFactory* factory, IDOMShadingPatternBrush& brush, const shared_ptr<IDOMColorSpace>& space) {
    brush.setColorSpace(space);
    if (const shared_ptr<IDOMColor> background = brush.getBackground()) {
        const shared_ptr<IDOMColor> copy = cloneObject(*background, factory);
        copy->setColorSpace(space, false);
        brush.setBackground(copy);
    }
}

} // namespace

// A spot route takes precedence over the hops. A null result means that the shading paints
// nothing, while a brush that needs no change comes back uncloned.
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
    // Each hop starts from the space that the one before has left, so the current space is read
    // again every time and the order of the hops matters.
    for (const CColorRouter::CHop& hop : hops) {
        const shared_ptr<IDOMColorSpace> current = result->getColorSpace();
        // A hop between equivalent spaces only changes the label. DeviceN spaces are excluded from
        // this shortcut, and forceIndexedConversion turns it off, but a hop with keepsValues is
        // relabelled in any case.
        if (hop.keepsValues ||
            (!settings.forceIndexedConversion && !isDeviceN(current) && router.isEquivalent(current, hop)))
            relabel(factory, *result, hop.space);
        else
            result->convertToColorSpace(factory, hop.space, hop.intent, hop.blackPointCompensation);
    }
    return result;
}

} // namespace DrunVexa
