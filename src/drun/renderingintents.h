// The engine's names for the page model's rendering intents.
#pragma once

#include "dom/domtypes.h"
#include "rip/kernel/names.h"

#include <algorithm>
#include <array>

namespace DIZ {

// The names stand in the order of eRenderingIntent.
inline constexpr std::array engineIntents = [] {
    using rip::operator""_n;
    return std::array{"Perceptual"_n, "RelativeColorimetric"_n, "Saturation"_n, "AbsoluteColorimetric"_n};
}();

// Returns eIntentNone for other names.
inline eRenderingIntent intentNamed(rip::ps_value name) {
    const auto* found = std::ranges::find(engineIntents, name);
    return found == engineIntents.end() ? eIntentNone : eRenderingIntent(found - engineIntents.begin());
}

} // namespace DIZ
