// Reads the numbers of font files, which are big-endian.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

namespace rip {

using font_bytes = std::span<const uint8_t>;

inline uint32_t get_be16(const uint8_t* p) { return uint32_t{p[0]} << 8 | p[1]; }
inline int32_t get_be32(const uint8_t* p) { return static_cast<int32_t>(get_be16(p) << 16 | get_be16(p + 2)); }
inline uint32_t get_be_n(const uint8_t* p, int width) {
    uint32_t v = 0;
    while (width-- > 0)
        v = v << 8 | *p++;
    return v;
}
// Stores the low `width` bytes of a value as entry `index` of a list.
inline void store_be_n(uint32_t value, uint8_t* list, int width, size_t index) {
    if (width < 1 || width > 4)
        return;
    for (uint8_t* p = list + (index + 1) * static_cast<size_t>(width); width--; value >>= 8)
        *--p = static_cast<uint8_t>(value);
}

// These readers are safe on damaged data: what lies beyond the end reads as 0.
inline uint32_t be16_at(font_bytes data, size_t at) { return at + 2 <= data.size() ? get_be16(&data[at]) : 0; }
inline int32_t sbe16_at(font_bytes data, size_t at) { return static_cast<int16_t>(be16_at(data, at)); }
inline uint32_t be32_at(font_bytes data, size_t at) {
    return at + 4 <= data.size() ? static_cast<uint32_t>(get_be32(&data[at])) : 0;
}
inline uint32_t byte_at(font_bytes data, size_t at) { return at < data.size() ? data[at] : 0; }
// Returns a part of the data, cut short where the data ends.
inline font_bytes part_of(font_bytes data, size_t at, size_t length = SIZE_MAX) {
    return at < data.size() ? data.subspan(at, std::min(length, data.size() - at)) : font_bytes();
}

} // namespace rip
