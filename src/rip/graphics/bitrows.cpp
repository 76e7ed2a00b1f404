#include "rip/graphics/bitrows.h"

#include <algorithm>
#include <bit>

namespace rip {

bool bitrow_find_run(const uint8_t* bits, int32_t from, int32_t end, int32_t& run_start, int32_t& run_end) {
    // The first bit from `at` on that equals `set`.
    const auto find = [&](int32_t at, bool set) {
        const uint8_t flip = set ? 0 : 0xFF;
        for (; at < end; at = (at | 7) + 1) {
            const auto rest = static_cast<uint8_t>((bits[at >> 3] ^ flip) & 0xFF >> (at & 7));
            if (rest)
                return std::min((at & ~7) + std::countl_zero(rest), end);
        }
        return end;
    };
    run_start = find(from, true);
    if (run_start >= end)
        return false;
    run_end = find(run_start, false);
    return true;
}

} // namespace rip
