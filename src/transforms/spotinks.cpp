/*
 * Collects the colorants of a page's DeviceN spaces in the order found, without the process
 * colours and without repeats.
 */
#include "transforms/spotinks.h"

#include "common/libcmm/complexcolor.h"

#include <algorithm>
#include <string_view>

using namespace DIZ;

namespace DrunVexa {

std::vector<IDOMColorSpaceDeviceN::CColorantInfo>
findSpotInks(IEDLClassFactory* factory, const shared_ptr<IDOMNode>& page, const shared_ptr<IDOMColorSpace>& target) {
    using CColorantInfo = IDOMColorSpaceDeviceN::CColorantInfo;
    constexpr std::string_view noSpots[] = {"Cyan",  "Magenta", "Yellow", "Black", "Red",
                                            "Green", "Blue",    "All",    "None"};
    std::vector<CColorantInfo> inks;
    for (const shared_ptr<IDOMColorSpaceDeviceN>& space : findSpotColors(factory, page)) {
        for (const CColorantInfo& ink : space->getColorantInfo(factory, target)) {
            // Names are compared exactly, with their case. If two spaces define the same ink, the
            // first definition is kept and the colour of the later one is ignored.
            if (std::ranges::find(noSpots, ink.name) == std::end(noSpots) &&
                std::ranges::find(inks, ink.name, &CColorantInfo::name) == inks.end())
                inks.push_back(ink);
        }
    }
    return inks;
}

} // namespace DrunVexa
