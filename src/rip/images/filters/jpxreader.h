// Reads the big-endian numbers of JPEG 2000 boxes and marker segments.
#pragma once

#include "rip/images/filters/jpx.h"

namespace rip {

// Every read moves the start of `data` on. Reading beyond its end throws jpx_trouble.
struct jpx_reader {
    std::span<const uint8_t> data;

    uint32_t number(size_t bytes) {
        uint32_t value = 0;
        for (uint8_t byte : take(bytes))
            value = value << 8 | byte;
        return value;
    }
    std::span<const uint8_t> take(size_t count) {
        if (data.size() < count)
            throw jpx_trouble{"Data end too early"};
        const auto taken = data.first(count);
        data = data.subspan(count);
        return taken;
    }
};

// Both divisions round upwards, as the standard does when it maps coordinates to a coarser grid.
inline int32_t jpx_divide_up(int64_t value, int64_t by) { return static_cast<int32_t>((value + by - 1) / by); }
inline int32_t jpx_shift_up(int64_t value, int by) {
    return static_cast<int32_t>((value + (int64_t{1} << by) - 1) >> by);
}

} // namespace rip
