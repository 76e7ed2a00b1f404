// The usual case of anti-aliasing, made for speed: single channels of 8 bits, and blocks without overlap.
#pragma once

#include <cstdint>
#include <span>

namespace rip {

// Each of the `count` samples becomes the mean, rounded down, of a square of n by n samples from n = 1 to 4 rows.
void average_rows(std::span<const uint8_t* const> rows, int32_t count, uint8_t* out);

} // namespace rip
