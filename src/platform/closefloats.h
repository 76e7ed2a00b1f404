// Coordinates in few bytes. Floats that lie close to each other have similar bits, unless their signs differ. So the
// step from one coordinate of a shape to the next, taken between their bits, mostly fits into 2 or 3 bytes.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <type_traits>

namespace platform {

struct point_bits {
    uint32_t x, y;

    static point_bits of(float x, float y) { return {std::bit_cast<uint32_t>(x), std::bit_cast<uint32_t>(y)}; }
    bool operator==(const point_bits&) const = default;
};

// Finds how many bytes the widest of some steps needs, at least 2.
template<class Word = uint32_t> class step_width {
public:
    void add(Word step) { m_bits |= step ^ step << 1; } // The highest bit that is set here repeats the sign.
    int bytes() const { return std::max(2, int(std::bit_width(m_bits) + 7) / 8); }

private:
    Word m_bits = 0;
};

inline void put_step(uint8_t*& to, uint64_t step, int bytes) {
    for (int i = 0; i < bytes; ++i)
        *to++ = static_cast<uint8_t>(step >> 8 * i);
}

// This also reads the bytes before the step that would fill up a word, whatever they are.
template<class Word = uint32_t> Word take_step(const uint8_t*& from, int bytes) {
    from += bytes;
    std::make_signed_t<Word> step;
    std::memcpy(&step, from - sizeof step, sizeof step);
    return static_cast<Word>(step >> 8 * (static_cast<int>(sizeof step) - bytes));
}

} // namespace platform
