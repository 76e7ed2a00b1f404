// The fixed-point coordinates of scan conversion, which have 12 bits of fraction.
#pragma once

#include <cstdint>

namespace rip {

inline constexpr int64_t whole_pixel = 1 << 12, half_pixel = whole_pixel / 2;

// Matrices of floats leave an edge between two pixels a few thousandths beside its place, and a shape that ends there
// would touch one more row or column.
inline constexpr int64_t settling_distance = whole_pixel / 100;
// Returns the place of that edge for coordinates so close to it, and others as they are.
inline int64_t settled_on_edge(int64_t v) {
    const int64_t edge = (v + half_pixel) >> 12 << 12;
    return v - edge <= settling_distance && edge - v <= settling_distance ? edge : v;
}

// Returns the first pixel whose centre lies at or after a coordinate.
inline int64_t first_centre(int64_t v) { return (v + half_pixel - 1) >> 12; }

} // namespace rip
