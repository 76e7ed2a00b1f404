// The fixed-point coordinates of scan conversion, which have 12 bits of fraction.
#pragma once

#include <cstdint>

namespace rip {

inline constexpr int64_t whole_pixel = 1 << 12, half_pixel = whole_pixel / 2;

// Returns the first pixel whose centre lies at or after a coordinate.
inline int64_t first_centre(int64_t v) { return (v + half_pixel - 1) >> 12; }

} // namespace rip
