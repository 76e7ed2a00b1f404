// Overprint: channels that are combined with what the plane holds, not replaced. Writers come here only while the
// graphics state's paint_merge is set.
#pragma once

#include "rip/graphics/gstate.h"

#include <bit>
#include <cstdint>

namespace rip {

struct merge_mode {
    merge_rule rule;
    uint64_t lanes;       // the channels of a word that are combined, not replaced; 0 for all
    bool nibbles = false; // each byte holds two pixels of 4 bits
};
inline bool merging(const gstate* gs) { return gs->paint_flags & paint_merge; }
inline merge_mode merge_mode_of(const gstate* gs, int log2_bpp = 3) {
    return {gs->merging_rule(), gs->merge_lanes, log2_bpp == 2};
}

// Combines the new value of a channel with the old one. Channel is uint8_t or uint16_t.
template<class Channel> constexpr Channel merge_channel(merge_rule rule, Channel fresh, Channel old) {
    constexpr uint32_t full = static_cast<Channel>(~0);
    constexpr int bits = 8 * sizeof(Channel);
    switch (rule) {
    case merge_rule::add_ink:
        if (fresh == 0)
            return old;
        if constexpr (bits == 8)
            return static_cast<Channel>((255 * (fresh + old) - fresh * old) / 255);
        else
            return static_cast<Channel>(full - static_cast<uint32_t>(uint64_t{full - old} * (full - fresh) >> bits));
    case merge_rule::multiply:
        return fresh == full ? old : static_cast<Channel>(uint64_t{old} * fresh >> bits);
    case merge_rule::join_bits: {
        if (fresh == 0 || fresh == old)
            return old;
        if (old == 0)
            return fresh;
        const uint32_t joined = fresh | old;
        return static_cast<Channel>(joined == full ? joined : joined | (joined + 1));
    }
    case merge_rule::replace:
        break;
    }
    return fresh;
}

// Combines a whole word of channels. Only the bits of `mask` change.
template<class Channel> constexpr uint64_t merge_word(merge_mode mode, uint64_t fresh, uint64_t old, uint64_t mask) {
    constexpr int bits = 8 * sizeof(Channel);
    if (mode.nibbles) {
        const auto merged = [&](int shift) {
            const auto as_bytes = [shift](uint64_t pixels) { return (pixels >> shift & 0x0F0F0F0F0F0F0F0F) * 17; };
            return merge_word<uint8_t>({mode.rule, mode.lanes}, as_bytes(fresh), as_bytes(old), as_bytes(mask)) >> 4 &
                   0x0F0F0F0F0F0F0F0F;
        };
        return merged(0) | merged(4) << 4;
    }
    uint64_t word = 0;
    fresh &= mask;
    const uint64_t inside = old & mask;
    for (int shift = 0; shift < 64; shift += bits) {
        const auto a = static_cast<Channel>(fresh >> shift), b = static_cast<Channel>(inside >> shift);
        const bool combine = mode.lanes == 0 || static_cast<Channel>(mode.lanes >> shift);
        word |= uint64_t{combine ? merge_channel(mode.rule, a, b) : a} << shift;
    }
    return (old & ~mask) | (word & mask); // Joined bits may reach beyond the mask.
}

} // namespace rip
