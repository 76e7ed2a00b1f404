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

// Finds how many bits the widest of some steps needs.
template<class Word> class step_width {
public:
    void add(Word step) { m_bits |= step ^ step << 1; } // The highest bit that is set here repeats the sign.
    int bits() const { return std::max(1, int(std::bit_width(m_bits))); }

private:
    Word m_bits = 0;
};

inline size_t bytes_of_steps(size_t count, int width) { return (count * static_cast<size_t>(width) + 7) / 8; }

// Writes steps of `width` bits, at most 56, one behind the other.
class step_writer {
public:
    step_writer(uint8_t* to, int width) : m_to(to), m_width(width) {}
    void put(uint64_t step) {
        m_pending |= (step & ((uint64_t{1} << m_width) - 1)) << m_bits;
        for (m_bits += m_width; m_bits >= 8; m_bits -= 8) {
            *m_to++ = static_cast<uint8_t>(m_pending);
            m_pending >>= 8;
        }
    }
    void end() {
        if (m_bits)
            *m_to = static_cast<uint8_t>(m_pending);
    }

private:
    uint8_t* m_to;
    const int m_width;
    uint64_t m_pending = 0;
    int m_bits = 0; // pending ones
};

class step_reader {
public:
    step_reader(const uint8_t* from, int width) : m_from(from), m_width(width) {}
    // This also reads the bytes before the step that would fill up a word, whatever they are.
    template<class Word> Word take() {
        m_bits += static_cast<size_t>(m_width);
        const uint8_t* const behind = end();
        int64_t step;
        std::memcpy(&step, behind - sizeof step, sizeof step);
        step <<= -m_bits % 8;
        return static_cast<Word>(step >> (64 - m_width));
    }
    const uint8_t* end() const { return m_from + (m_bits + 7) / 8; } // of the steps that were taken

private:
    const uint8_t* m_from;
    const int m_width;
    size_t m_bits = 0;
};

// Moves `at` from the last point to the next, by the steps that code_point returned.
template<class Word>
void take_point(packed_point<Word>& at, packed_point<Word> start, uint8_t steps, step_reader& from) {
    if (!steps)
        at = start;
    if (steps & steps_in_x)
        at.x += from.template take<Word>();
    if (steps & steps_in_y)
        at.y += from.template take<Word>();
}

} // namespace platform
