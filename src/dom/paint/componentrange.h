// The ranges of a colour space's components.
#pragma once

#include "dom/paint/domcolorspace.h"

#include <utility>

namespace DIZ {

// Returns the component's lowest and highest value: 0 and 1 if the space has no range of its own.
inline std::pair<float, float> componentRangeOf(const IDOMColorSpace& space, uint32_t component) {
    float min, max;
    return space.getComponentRange(component, min, max) ? std::pair(min, max) : std::pair(0.0F, 1.0F);
}

} // namespace DIZ
