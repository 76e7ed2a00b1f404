// Reads a number whose low byte comes first, as in the headers that DOS programs put before PostScript.
#pragma once

#include <cstdint>

namespace rip {

inline int64_t get_le32(const uint8_t* p) {
    return p[0] | int64_t{p[1]} << 8 | int64_t{p[2]} << 16 | int64_t{p[3]} << 24;
}

} // namespace rip
