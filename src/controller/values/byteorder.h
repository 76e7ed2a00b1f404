// Integers in bytes of either order. Pointers need no alignment.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

namespace DIZ {

enum DizByteOrder : int32_t { dizBigEndian = 0, dizLittleEndian = 1 };

// The overloads let the templates below swap by the type of the value: 0x1234 becomes 0x3412.
constexpr uint16_t dizSwapBytes(uint16_t value) { return __builtin_bswap16(value); }
constexpr uint32_t dizSwapBytes(uint32_t value) { return __builtin_bswap32(value); }
constexpr uint64_t dizSwapBytes(uint64_t value) { return __builtin_bswap64(value); }

// T alone decides how many bytes are read, so sizeof(T) of them must be readable.
template<class T> T dizReadInteger(const void* bytes, DizByteOrder order) {
    T value;
    // Reading through a cast pointer would need alignment and break the aliasing rules.
    std::memcpy(&value, bytes, sizeof value);
    // Both comparisons agree exactly when the wanted order is the machine's own. Bytes 12 34 read
    // as big-endian on a little-endian machine are loaded as 0x3412 and swapped to 0x1234.
    return (order == dizLittleEndian) == (std::endian::native == std::endian::little) ? value : dizSwapBytes(value);
}

template<class T> void dizWriteInteger(void* bytes, T value, DizByteOrder order) {
    // The parameter is a copy, so swapping it leaves the caller's value alone.
    if ((order == dizLittleEndian) != (std::endian::native == std::endian::little))
        value = dizSwapBytes(value);
    std::memcpy(bytes, &value, sizeof value);
}

inline uint16_t dizReadUInt16(const void* bytes, DizByteOrder order) { return dizReadInteger<uint16_t>(bytes, order); }
inline uint32_t dizReadUInt32(const void* bytes, DizByteOrder order) { return dizReadInteger<uint32_t>(bytes, order); }
inline uint64_t dizReadUInt64(const void* bytes, DizByteOrder order) { return dizReadInteger<uint64_t>(bytes, order); }
inline void dizWriteUInt16(void* bytes, uint16_t value, DizByteOrder order) { dizWriteInteger(bytes, value, order); }
inline void dizWriteUInt32(void* bytes, uint32_t value, DizByteOrder order) { dizWriteInteger(bytes, value, order); }
inline void dizWriteUInt64(void* bytes, uint64_t value, DizByteOrder order) { dizWriteInteger(bytes, value, order); }

} // namespace DIZ
