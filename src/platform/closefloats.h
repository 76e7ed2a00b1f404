// Coordinates in few bytes. Floats that lie close to each other have similar bits, unless their signs differ. So the
// step from one coordinate of a shape to the next, taken between their bits, mostly fits into 2 or 3 bytes.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

namespace platform {

struct point_bits {
    uint32_t x, y;

    static point_bits of(float x, float y) { return {std::bit_cast<uint32_t>(x), std::bit_cast<uint32_t>(y)}; }
    bool operator==(const point_bits&) const = default;
};

// Finds how many bytes the widest of some steps needs: 2, 3 or 4.
class step_width {
public:
    void add(uint32_t step) { m_bits |= step ^ step << 1; } // The highest bit that is set here repeats the sign.
    int bytes() const { return m_bits < 1U << 16 ? 2 : m_bits < 1U << 24 ? 3 : 4; }

private:
    uint32_t m_bits = 0;
};

inline void put_step(uint8_t*& to, uint32_t step, int bytes) {
    for (int i = 0; i < bytes; ++i)
        *to++ = static_cast<uint8_t>(step >> 8 * i);
}

// This also reads the 4 - `bytes` bytes before the step, whatever they are.
inline uint32_t take_step(const uint8_t*& from, int bytes) {
    from += bytes;
    int32_t step;
    std::memcpy(&step, from - sizeof step, sizeof step);
    return static_cast<uint32_t>(step >> (32 - 8 * bytes));
}

} // namespace platform
