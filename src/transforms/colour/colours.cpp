// Converts single colours.
#include "transforms/colour/route.h"

#include "dom/paint/dombrush.h"
#include "dom/domclone.h"
#include "dom/paint/domcolor.h"

using namespace DIZ;

namespace DrunVexa {

// Null means nothing is to be painted; the same pointer comes back when no conversion is needed. A
// spot route is tried first and settles the result alone, so the hops are searched only when none
// matches.
shared_ptr<IDOMColor> convertColor(const CColorRouter& router, const shared_ptr<IDOMColor>& color,
                                   const CTransformState& state) {
    IEDLClassFactory* const factory = router.getFactory();
    const CColorConversionSettings& settings = router.getSettings();
    const CConversionContext::eKind kind = CColorRouter::getContext(state).kind;
    const bool keepsBlack = (kind == CConversionContext::eText && settings.preserveBlackText) ||
                            (kind == CConversionContext::eGraphics && settings.preserveBlackGraphics);
    const shared_ptr<IDOMColorSpace> space = color->getColorSpace();

    if (const auto route = router.findSpotRoute(space, state, keepsBlack)) {
        if (!route->converter.needsProcessing())
            return color;
        if (route->converter.hasTargetSpace())
            return route->converter.convertColor(deindexColor(factory, color));
        // Without a target space the colour is dropped, unless the router knocks out in this
        // state. Then gray 1, which is white, is painted with the source alpha.
        if (!router.knocksOut(state))
            return nullptr;
        const shared_ptr<IDOMColor> white = createDeviceGrayColor(factory, 1);
        white->setAlpha(color->getAlpha());
        return white;
    }

    if (router.paintsNothing(space))
        return nullptr;
    const std::vector<CColorRouter::CHop> hops = router.findHops(space, state);
    if (hops.empty())
        return color;
    // Each hop changes the result in place, so work on a clone to leave the caller's colour
    // untouched.
    shared_ptr<IDOMColor> result = cloneObject(*deindexColor(factory, color), factory);
    for (const CColorRouter::CHop& hop : hops) {
        // Black preservation is tried only on the first step; if preserveBlack returns false, that
        // hop is converted normally.
        if (hop.keepsValues)
            result->setColorSpace(hop.space, false);
        else if (!(keepsBlack && hop.isFirstStep && preserveBlack(factory, result, hop)))
            result->convertToColorSpace(hop.space, hop.intent, hop.blackPointCompensation, factory);
    }
    return result;
}

} // namespace DrunVexa
