// The arithmetic decoder of JBIG2 and JPEG 2000 (ITU-T T.88 annex E, T.800 annex C).
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <functional>
#include <span>

namespace rip {

// A context holds what it has learned: its lowest bit is the more probable decision, and the others index mq_states.
using mq_context = uint8_t;

struct mq_state {
    uint16_t probability; // the probability of the less probable decision
    uint8_t after_more, after_less;
    bool swaps;
};
inline constexpr mq_state mq_states[47] = {
    {0x5601, 1, 1, true},    {0x3401, 2, 6, false},   {0x1801, 3, 9, false},   {0x0ac1, 4, 12, false},
    {0x0521, 5, 29, false},  {0x0221, 38, 33, false}, {0x5601, 7, 6, true},    {0x5401, 8, 14, false},
    {0x4801, 9, 14, false},  {0x3801, 10, 14, false}, {0x3001, 11, 17, false}, {0x2401, 12, 18, false},
    {0x1c01, 13, 20, false}, {0x1601, 29, 21, false}, {0x5601, 15, 14, true},  {0x5401, 16, 14, false},
    {0x5101, 17, 15, false}, {0x4801, 18, 16, false}, {0x3801, 19, 17, false}, {0x3401, 20, 18, false},
    {0x3001, 21, 19, false}, {0x2801, 22, 19, false}, {0x2401, 23, 20, false}, {0x2201, 24, 21, false},
    {0x1c01, 25, 22, false}, {0x1801, 26, 23, false}, {0x1601, 27, 24, false}, {0x1401, 28, 25, false},
    {0x1201, 29, 26, false}, {0x1101, 30, 27, false}, {0x0ac1, 31, 28, false}, {0x09c1, 32, 29, false},
    {0x08a1, 33, 30, false}, {0x0521, 34, 31, false}, {0x0441, 35, 32, false}, {0x02a1, 36, 33, false},
    {0x0221, 37, 34, false}, {0x0141, 38, 35, false}, {0x0111, 39, 36, false}, {0x0085, 40, 37, false},
    {0x0049, 41, 38, false}, {0x0025, 42, 39, false}, {0x0015, 43, 40, false}, {0x0009, 44, 41, false},
    {0x0005, 45, 42, false}, {0x0001, 45, 43, false}, {0x5601, 46, 46, false}};

// The registers have this many bits of fraction below the 16 that are compared, to hold input that was read ahead.
// Above the 16 there is room for the sum of a run of probabilities.
inline constexpr int mq_fraction = 44;

// This table is indexed by whole contexts, and tells what each kind of decision makes of them.
struct mq_step {
    int64_t probability; // It is shifted above the fraction.
    mq_context after_more, after_less;
};
inline constexpr auto mq_steps = [] {
    std::array<mq_step, 2 * std::size(mq_states)> steps{};
    for (unsigned i = 0; i < steps.size(); ++i) {
        const mq_state& state = mq_states[i / 2];
        const unsigned more = i & 1;
        steps[i] = {int64_t{state.probability} << mq_fraction, static_cast<mq_context>(state.after_more << 1 | more),
                    static_cast<mq_context>(state.after_less << 1 | (more ^ state.swaps))};
    }
    return steps;
}();

// This hears of the work that follows: about as much as decoding so many pixels of a plain bitmap.
using mq_listener = std::function<void(int64_t pixels)>;

// The decoder keeps an interval (`range`) and the code's position in it. Each decision splits the interval by the
// context's probability; when it has become less than half, both are shifted up and more input is read. Most decisions
// are the more probable one and only subtract the probability from both. So the amount that both can lose before
// anything else happens is kept apart in `spare`, and such a decision costs one subtraction and one test. Beyond the
// end of its data, the decoder reads as if a marker stood there.
class mq_decoder {
public:
    mq_decoder() = default;
    explicit mq_decoder(std::span<const uint8_t> data)
        : next(data.data()), end(data.data() + data.size()), given_end(end) {
        code = int64_t{byte(0)} << mq_fraction;
        read();
        code <<= 7;
        bits -= 7;
        stay_in_range();
        save();
    }

    [[gnu::always_inline]] int decode(mq_context& context) {
        const mq_step step = mq_steps[context];
        const int more = context & 1;
        spare -= step.probability;
        if (spare >= 0)
            return more;
        range += spare;
        code += spare;
        // These outcomes can't be predicted, so masks stand in place of branches.
        const int64_t below = code >> 63;
        const bool less = (range < step.probability) != (below != 0);
        code += step.probability & below;
        range ^= (range ^ step.probability) & below;
        context = less ? step.after_less : step.after_more;
        int shift = __builtin_clzll(static_cast<uint64_t>(range)) - (48 - mq_fraction);
        while (shift > bits) {
            range <<= bits;
            code <<= bits;
            shift -= bits;
            read();
        }
        range <<= shift;
        code <<= shift;
        bits -= shift;
        save();
        return more ^ less;
    }

    // Takes `count` more probable decisions at once and returns true, if they come and leave the context unchanged.
    [[gnu::always_inline]] bool decode_run(mq_context context, int count) {
        const int64_t needed = mq_steps[context].probability * count;
        if (spare < needed)
            return false;
        spare -= needed;
        return true;
    }

    // This guards against data that promise more pixels than they have. A long white rest needs no data, so `may_go_on`
    // returns false only when the data have ended and this allowance of pixels is used up as well.
    int64_t allowance = int64_t{1} << 24;
    bool may_go_on(int64_t pixels) { return end - next > 2 || (allowance -= pixels) >= 0; }

    // The number of bytes between the end of the data and the place, before or behind it, that decoding has come to.
    int64_t distance_from_end() const { return std::max<int64_t>(given_end - next, bytes_beyond); }
    // The number of bytes that decoding has left of the data. It is negative when it needed more than there are.
    int64_t bytes_left() const { return given_end - next - bytes_beyond + bits / 8; }

    // Whoever decodes rows calls this between them, if it is set. It may throw.
    const mq_listener* between_rows = nullptr;

private:
    // While there is some to spare, the more probable decisions take nothing but that.
    void save() {
        spare = std::min(code, range - half);
        range -= spare;
        code -= spare;
    }
    uint8_t byte(int offset) const { return end - next > offset ? next[offset] : 0xff; }
    // Reads four bytes at a time, except after an 0xff: the next byte's highest bit is a carry, which must not come
    // early.
    [[gnu::always_inline]] void read() {
        if (end - next > 4) {
            const uint32_t before = number(next);
            if (!((~before - 0x01010101) & before & 0x80808080)) { // none is 0xff
                code += int64_t{number(next + 1)} << (mq_fraction - 32);
                next += 4;
                bits = 32;
                return;
            }
        }
        bits = 8;
        if (byte(0) == 0xff) {
            if (byte(1) > 0x8f) {
                end = next; // The data end at a marker, whatever follows it.
                ++bytes_beyond;
                code += int64_t{0xff} << (mq_fraction - 8);
                return;
            }
            bits = 7;
        }
        ++next;
        code += int64_t{byte(0)} << (mq_fraction - bits);
        stay_in_range();
    }
    // Damaged data may have a carry that leads out of the interval.
    void stay_in_range() { code = std::min(code, range - (int64_t{1} << (mq_fraction - bits))); }
    static uint32_t number(const uint8_t* at) {
        return uint32_t{at[0]} << 24 | uint32_t{at[1]} << 16 | uint32_t{at[2]} << 8 | at[3];
    }

    const uint8_t *next = nullptr, *end = nullptr;
    const uint8_t* given_end = nullptr;
    int64_t bytes_beyond = 0; // These were read behind the end.
    static constexpr int64_t half = int64_t{0x8000} << mq_fraction;
    int64_t spare = 0, code = 0, range = half; // spare belongs to both of the others
    int bits = 0;                              // read ahead
};

} // namespace rip
