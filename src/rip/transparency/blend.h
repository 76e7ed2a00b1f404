// The arithmetic of compositing: runs of pixels painted into the planes of a group, by the formulas of PDF's
// transparency model.
//
// Colours, alphas and shapes are 16-bit values, 65535 for 1. Colours are light in all spaces (65535: no ink) and not
// multiplied by their alpha. Each pixel's result follows from its own values alone, so that neither bands nor the way a
// mark is cut into runs change the picture.
#pragma once

#include "rip/transparency/marks.h"

#include <array>
#include <cstdint>

namespace rip {

inline constexpr int blend_run = 256; // pixels composited at once
inline constexpr int blend_channels = 64;
inline constexpr uint16_t blend_one = 65535;

// What the channels of a group stand for.
struct blend_layout {
    int count = 0;
    int process = 0; // the first ones: gray; red, green and blue; or cyan, magenta, yellow and black. Others are spots.
};

struct blend_target {
    std::array<uint16_t*, blend_channels> colour;
    uint16_t* alpha;       // of all that lies there, the group's backdrop included
    uint16_t* group_alpha; // without it; null: the group is isolated, both are the same
    uint16_t* shape;       // null: nobody asks for it
    // A knockout group's marks are composited with what it started from; a null alpha: nothing.
    bool knockout;
    std::array<const uint16_t*, blend_channels> first_colour;
    const uint16_t* first_alpha;
};

struct blend_source {
    std::array<const uint16_t*, blend_channels> colour; // one value for each pixel; null: not painted
    const uint16_t* alpha;
    const uint16_t* shape; // null: 1 everywhere
    blend_mode mode;
};

// At most blend_run pixels.
void blend_pixels(const blend_layout& layout, const blend_target& target, const blend_source& source, int count);

// The other way round: colours of a group with what lies behind it.
void blend_add_backdrop(uint16_t* colour, const uint16_t* group_alpha, const uint16_t* first_colour,
                        const uint16_t* first_alpha, int count);

// The colours of a finished group without the backdrop that it was composited with.
void blend_remove_backdrop(uint16_t* colour, const uint16_t* group_alpha, const uint16_t* first_colour,
                           const uint16_t* first_alpha, int count);

// How light a colour is: what luminosity masks are made of.
void blend_luminosity(const blend_layout& layout, const uint16_t* const* colour, uint16_t* light, int count);

// The following keep to numbers of 16 bits and the halves of their products, of which a vector holds twice as many as
// of whole products.
constexpr uint16_t blend_high_half(uint16_t a, uint16_t b) { return static_cast<uint16_t>(uint32_t{a} * b >> 16); }

// a * b / 65535, rounded: with t = a * b + 32768, that is the high half of t plus the carry of the sum of its halves.
constexpr uint16_t blend_times(uint16_t a, uint16_t b) {
    const auto product = static_cast<uint16_t>(uint32_t{a} * b), low = static_cast<uint16_t>(product + 32768);
    const auto high = static_cast<uint16_t>(blend_high_half(a, b) + (product >> 15));
    return static_cast<uint16_t>(high + (static_cast<uint16_t>(low + high) < low));
}

// level / 257, rounded.
constexpr uint8_t blend_to_byte(uint16_t level) {
    return static_cast<uint8_t>(static_cast<uint16_t>(blend_high_half(level, 65281) + 128) >> 8);
}

} // namespace rip
