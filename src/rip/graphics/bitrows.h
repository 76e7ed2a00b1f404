// Single bits and runs in the rows of masks. Bit 0 is the highest of the first byte.
#pragma once

#include <cstddef>
#include <cstdint>

namespace rip {

inline bool bitrow_get(const uint8_t* bits, int32_t i) { return bits[i / 8] & 0x80 >> i % 8; }
inline void bitrow_set(uint8_t* bits, int32_t i) { bits[i / 8] |= static_cast<uint8_t>(0x80 >> i % 8); }

// Sets the bits from `start` up to, but without, `end`.
inline void bitrow_fill(uint8_t* bits, int32_t start, int32_t end) {
    for (; start < end && start % 8; ++start)
        bitrow_set(bits, start);
    for (; start + 8 <= end; start += 8)
        bits[start / 8] = 0xFF;
    for (; start < end; ++start)
        bitrow_set(bits, start);
}

// Finds the next run of set bits at or after `from`. Returns false when there is none.
bool bitrow_find_run(const uint8_t* bits, int32_t from, int32_t end, int32_t& run_start, int32_t& run_end);

// Makes each of the `count` bits from `first` on a byte: `one` where it is set, else 0.
void bitrow_unpack(const uint8_t* bits, size_t first, size_t count, uint8_t one, uint8_t* bytes);
// The opposite, for bytes that are 0 or 255. The last byte of the bits is filled up with zeros. Returns false when
// there are other bytes; the bits then mean nothing.
bool bitrow_pack(const uint8_t* bytes, size_t count, uint8_t* bits);

} // namespace rip
