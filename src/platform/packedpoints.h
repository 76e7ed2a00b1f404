// The points of an outline in few bytes. Only what is new in a point is written: many return to where their subpath
// began, or share a coordinate with the point before. The others are steps from there.
//
// Coordinates are whole numbers here. Those that are floats are taken as their bits, which are similar for floats that
// lie close to each other, unless their signs differ. So a step mostly fits into 2 or 3 bytes.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <type_traits>

namespace platform {

template<class Word> struct packed_point {
    Word x, y;
    bool operator==(const packed_point&) const = default;
};

// The steps that lead to a point. Without any it lies at the start of its subpath.
enum : uint8_t { steps_in_x = 1, steps_in_y = 2 };

// Passes on the steps from the last point to the next, and returns which they are.
template<class Word, class PutStep>
uint8_t code_point(packed_point<Word> start, packed_point<Word> last, packed_point<Word> next, PutStep&& put_step) {
    if (next == start)
        return 0;
    if (next.x == last.x) {
        put_step(next.y - last.y);
        return steps_in_y;
    }
    put_step(next.x - last.x);
    if (next.y == last.y)
        return steps_in_x;
    put_step(next.y - last.y);
    return steps_in_x | steps_in_y;
}

// Finds how many bytes the widest of some steps needs, at least 2.
template<class Word> class step_width {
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
template<class Word> Word take_step(const uint8_t*& from, int bytes) {
    from += bytes;
    std::make_signed_t<Word> step;
    std::memcpy(&step, from - sizeof step, sizeof step);
    return static_cast<Word>(step >> 8 * (static_cast<int>(sizeof step) - bytes));
}

// Moves `at` from the last point to the next, by the steps that code_point returned.
template<class Word>
void take_point(packed_point<Word>& at, packed_point<Word> start, uint8_t steps, const uint8_t*& from, int bytes) {
    if (!steps)
        at = start;
    if (steps & steps_in_x)
        at.x += take_step<Word>(from, bytes);
    if (steps & steps_in_y)
        at.y += take_step<Word>(from, bytes);
}

} // namespace platform
