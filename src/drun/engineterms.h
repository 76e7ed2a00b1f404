// Matrices and rendering intents in the terms of the page model and of the engine.
#pragma once

#include "controller/values/geometry.h"
#include "dom/domtypes.h"
#include "rip/graphics/matrix.h"
#include "rip/kernel/names.h"

#include <algorithm>
#include <array>

namespace DIZ {

inline Matrix toMatrix(const rip::rip_matrix& m) { return {m.a, m.b, m.c, m.d, m.tx, m.ty}; }

inline rip::rip_matrix engineMatrix(const Matrix& m) {
    // The places that the engine works out with larger numbers could be infinite, and such marks are lost.
    const auto element = [](double v) { return static_cast<float>(std::clamp(v, -1e30, 1e30)); };
    return {element(m.a), element(m.b), element(m.c), element(m.d), element(m.e), element(m.f)};
}

// The engine's names of the intents stand in the order of eRenderingIntent.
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
