// What the values of a colour space's components mean: their ranges, and whether they stand for light.
#pragma once

#include "dom/paint/domcolorspace.h"

#include <utility>

namespace DIZ {

// Returns the component's lowest and highest value: 0 and 1 if the space has no range of its own.
inline std::pair<float, float> componentRangeOf(const IDOMColorSpace& space, uint32_t component) {
    float min, max;
    return space.getComponentRange(component, min, max) ? std::pair(min, max) : std::pair(0.0F, 1.0F);
}

// Tells whether the components stand for light, from none to white, as those of gray and RGB do.
inline bool isAdditive(const IDOMColorSpace& space) {
    switch (space.getColorSpaceType()) {
    case eColorSpaceDeviceGray:
    case eColorSpaceDeviceRGB:
    case eColorSpacesGray:
    case eColorSpacesRGB:
    case eColorSpacescRGB:
        return true;
    case eColorSpaceICCBased:
        return (space.getNumComponents() == 1 || space.getNumComponents() == 3) &&
               !static_cast<const IDOMColorSpaceICCBased&>(space).isLab();
    default:
        return false;
    }
}

} // namespace DIZ
