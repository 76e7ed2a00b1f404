#include "rip/graphics/bitrows.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace rip {
namespace {

// Eight pixels are one word of bytes, the first one lowest. These are the lowest bit of each, and the bit that each has
// in a row of bits.
constexpr uint64_t each_byte = 0x0101010101010101, own_bits = 0x0102040810204080;

// The compiler makes vectors of this plain loop.
void unpack_whole_bytes(const uint8_t* __restrict bits, size_t count, uint8_t one, uint8_t* __restrict bytes) {
    for (size_t at = 0; at < count; ++at)
        for (int i = 0; i < 8; ++i)
            bytes[8 * at + static_cast<size_t>(i)] = bits[at] & 0x80 >> i ? one : 0;
}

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
    unpack_whole_bytes(bits + (first + i) / 8, (count - i) / 8, one, bytes + i);
    i += (count - i) / 8 * 8;
    unpack_until(count);
}

bool bitrow_pack(const uint8_t* __restrict bytes, size_t count, uint8_t* __restrict bits) {
    uint64_t others = 0; // These bits are set where the neighbours in a byte differ.
    const auto pack = [&](uint64_t pixels, size_t at) {
        others |= (pixels ^ pixels >> 1) & 0x7F * each_byte;
        pixels &= own_bits;
        pixels |= pixels >> 32;
        pixels |= pixels >> 16;
        bits[at] = static_cast<uint8_t>(pixels | pixels >> 8);
    };
    uint64_t pixels = 0;
    for (size_t at = 0; at < count / 8; ++at) {
        std::memcpy(&pixels, bytes + at * 8, 8);
        pack(pixels, at);
    }
    if (count % 8) {
        pixels = 0;
        std::memcpy(&pixels, bytes + count / 8 * 8, count % 8);
        pack(pixels, count / 8);
    }
    return others == 0;
}

} // namespace rip
