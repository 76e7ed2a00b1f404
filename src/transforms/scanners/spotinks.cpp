/*
 * Gathers the colorants of DeviceN spaces into one list and looks up their colours in a target
 * space. Each space goes through addInks, which keeps one entry per name and lets a better
 * description replace a poorer one. An entry refers to its colorant by space and index, from which
 * inksToColorants gets the colour. findSpotInks runs the whole chain for a page and drops process
 * colorants before the conversion.
 */
#include "transforms/scanners/spotinks.h"

#include "common/libcmm/complexcolor.h"
#include "controller/edlerror.h"
#include "dom/paint/componentrange.h"
#include "dom/paint/domfunction.h"

#include <algorithm>
#include <string_view>

using namespace DIZ;

namespace DrunVexa {

namespace {

using CColorantInfo = IDOMColorSpaceDeviceN::CColorantInfo;

void addInks(const shared_ptr<IDOMColorSpaceDeviceN>& space, CInks& inks) {
    CInkInfo::eKind ofSpace = CInkInfo::eAlone;
    if (space->getNumComponents() > 1)
        ofSpace = deviceNHasIneffectiveColorant(space) ? CInkInfo::eUndefined : CInkInfo::eAmongOthers;
    for (uint8_t i = 0; i < space->getNumComponents(); ++i) {
        const CInkInfo ink{space->getColorantName(i),
                           space->getColorant(i)->getTintTransform() ? CInkInfo::eOwnDefinition : ofSpace, space, i};
        // A better entry is overwritten where it stands, so the order of first use holds, and a
        // tie keeps the earlier space. An ink first seen as eAmongOthers gives way to a later
        // space that is eAlone, but not the other way round.
        const auto known = std::ranges::find(inks, ink.name, &CInkInfo::name);
        if (known == inks.end() && ink.name != "None")
            inks.push_back(ink);
        else if (known != inks.end() && known->kind < ink.kind)
            *known = ink;
    }
}

} // namespace

CInks collectColorSpaceInks(const shared_ptr<IDOMColorSpaceDeviceN>& space) {
    if (!space)
        throwError(errBadArguments);
    CInks inks;
    addInks(space, inks);
    return inks;
}

CInks findInks(IEDLClassFactory* factory, const shared_ptr<IDOMNode>& node) {
    CInks inks;
    for (const shared_ptr<IDOMColorSpaceDeviceN>& space : findSpotColours(factory, node))
        addInks(space, inks);
    return inks;
}

void removeUndefinedInks(CInks& inks) {
    std::erase_if(inks, [](const CInkInfo& ink) { return ink.kind == CInkInfo::eUndefined; });
}

CEDLVector<CColorantInfo> inksToColorants(IEDLClassFactory* factory, const CInks& inks,
                                          const shared_ptr<IDOMColorSpace>& target) {
    if (!target)
        throwError(errBadArguments);
    CEDLVector<CColorantInfo> colorants;
    // getColorantInfo describes the whole space, so the index picks out this ink. Result i belongs
    // to inks[i].
    for (const CInkInfo& ink : inks)
        colorants.push_back(ink.space->getColorantInfo(factory, target)[ink.index]);
    return colorants;
}

std::vector<CColorantInfo> findSpotInks(IEDLClassFactory* factory, const shared_ptr<IDOMNode>& page,
                                        const shared_ptr<IDOMColorSpace>& target) {
    constexpr std::string_view noSpots[] = {"Cyan", "Magenta", "Yellow", "Black", "All"};
    constexpr std::string_view primaries[] = {"Red", "Green", "Blue"};
    CInks inks = findInks(factory, page);
    // Red, green and blue stay if the target has four components and the ink's alternate space
    // isn't additive.
    std::erase_if(inks, [&](const CInkInfo& ink) {
        // Presses with more than four process inks have a green or a blue one, too.
        return std::ranges::count(noSpots, ink.name) ||
               (std::ranges::count(primaries, ink.name) &&
                (target->getNumComponents() != 4 || isAdditive(*ink.space->getAlternateSpace())));
    });
    const CEDLVector<CColorantInfo> colorants = inksToColorants(factory, inks, target);
    return {colorants.begin(), colorants.end()};
}

} // namespace DrunVexa
