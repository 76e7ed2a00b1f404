#include "rip/graphics/bitrows.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace rip {
namespace {

// Eight pixels are one word of bytes, the first one lowest. These are the lowest bit of each, and the bit that each has
// in a row of bits.
constexpr uint64_t each_byte = 0x0101010101010101, own_bits = 0x0102040810204080;

} // namespace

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

void bitrow_unpack(const uint8_t* bits, size_t first, size_t count, uint8_t one, uint8_t* bytes) {
    size_t i = 0;
    const auto unpack_until = [&](size_t end) {
        for (; i < end; ++i)
            bytes[i] = bits[(first + i) / 8] & 0x80 >> (first + i) % 8 ? one : 0;
    };
    unpack_until(std::min(count, (8 - first % 8) % 8));
    for (; i + 8 <= count; i += 8) {
        const uint64_t pixels = bits[(first + i) / 8] * each_byte & own_bits;
        const uint64_t unpacked = ((pixels + 0x7F * each_byte) >> 7 & each_byte) * one;
        std::memcpy(bytes + i, &unpacked, 8);
    }
    unpack_until(count);
}

bool bitrow_pack(const uint8_t* bytes, size_t count, uint8_t* bits) {
    const auto pack = [bits](uint64_t pixels, size_t first) {
        bits[first / 8] = static_cast<uint8_t>((pixels & own_bits) * each_byte >> 56);
        return (pixels & each_byte) * 0xFF == pixels;
    };
    size_t i = 0;
    uint64_t pixels = 0;
    for (; i + 8 <= count; i += 8) {
        std::memcpy(&pixels, bytes + i, 8);
        if (!pack(pixels, i))
            return false;
    }
    pixels = 0;
    std::memcpy(&pixels, bytes + i, count - i);
    return i == count || pack(pixels, i);
}

} // namespace rip
