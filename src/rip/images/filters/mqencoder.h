// The arithmetic encoder that belongs to mqdecoder.h. For tests and benchmarks: the engine writes no such images.
#pragma once

#include "rip/images/filters/mqdecoder.h"

#include <vector>

namespace rip {

// Turns decisions and their contexts into bytes that mq_decoder can read back. encode() narrows
// the interval that starts at `code` and is `range` wide, and shifts both up once `range` has
// fallen below 0x8000; put_byte() takes finished bits off the top of `code`. finish() comes once,
// after the last decision, because it changes the state that it works on.
class mq_encoder {
public:
    void encode(mq_context& context, int decision) {
        const mq_state& state = mq_states[context >> 1];
        const uint32_t probability = state.probability;
        const int more = context & 1;
        range -= probability;
        if (decision == more) {
            if (range & 0x8000) {
                code += probability;
                return;
            }
            if (range < probability)
                range = probability;
            else
                code += probability;
            context = static_cast<mq_context>(state.after_more << 1 | more);
        } else {
            if (range < probability)
                code += probability;
            else
                range = probability;
            context = static_cast<mq_context>(state.after_less << 1 | (more ^ state.swaps));
        }
        do {
            range <<= 1;
            code <<= 1;
            if (--count == 0)
                put_byte();
        } while (!(range & 0x8000));
    }
    std::vector<uint8_t> finish() {
        const uint32_t limit = code + range;
        // Picks a value inside the interval that ends in one bits: with code 0x12345 and range
        // 0x9000 the limit is 0x1b345, so 0x1ffff is too large and 0x17fff is taken.
        code |= 0xffff;
        if (code >= limit)
            code -= 0x8000;
        for (int i = 0; i < 2; ++i) {
            code <<= count;
            put_byte();
        }
        if (out.back() != 0xff)
            out.push_back(0xff);
        out.push_back(0xac);
        out.erase(out.begin()); // what stood before the first byte
        return out;
    }

private:
    void put_byte() {
        bool stuffed = out.back() == 0xff;
        if (!stuffed && code >= 0x8000000) {
            ++out.back();
            stuffed = out.back() == 0xff;
            code &= 0x7ffffff;
        }
        // After 0xff a byte takes only 7 bits, which leaves its highest bit for a carry.
        const int shift = stuffed ? 20 : 19;
        out.push_back(static_cast<uint8_t>(code >> shift));
        code &= (1u << shift) - 1;
        count = stuffed ? 7 : 8;
    }

    std::vector<uint8_t> out{0};
    uint32_t code = 0, range = 0x8000;
    int count = 12;
};

} // namespace rip
