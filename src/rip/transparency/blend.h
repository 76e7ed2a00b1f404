// This is the arithmetic of compositing: runs of pixels are painted into the planes of a group, by the formulas of
// PDF's transparency model.
//
// Colours, alphas and shapes are 16-bit values, with 65535 for 1. Colours are additive in all spaces (65535 is no ink)
// and are not premultiplied by their alpha. Each pixel's result follows from its own values alone, so that neither
// bands nor the way a mark is cut into runs change the picture.
#pragma once

#include "rip/graphics/transparency.h"

#include <cstdint>

namespace rip {

inline constexpr int blend_run = 256; // At most this many pixels are composited at once.
inline constexpr int blend_few = 4;   // Up to this many are cheaper one by one than as vectors.
inline constexpr uint16_t blend_one = 65535;

// The layout tells what the channels of a group stand for.
struct blend_layout {
    int count = 0;
    // This many of the first channels are process colorants: gray, RGB or CMYK. The others are spots.
    int process = 0;
};

// The colours of a target lie in planes that follow each other, as those of a layer's tile do.
struct blend_target {
    uint16_t* colour;
    uint16_t* alpha; // This is the alpha of all that lies there, the group's backdrop included.
    // This one leaves the backdrop out. It is null in an isolated group, where both are the same.
    uint16_t* group_alpha;
    uint16_t* shape; // It is null when no knockout group needs the shape.
    // The marks of a knockout group are composited with its initial backdrop. A null `first_alpha` means that it has
    // none.
    bool knockout;
    const uint16_t* first_colour;
    const uint16_t* first_alpha;

    uint16_t* plane(int channel) const { return colour + channel * blend_run; }
    const uint16_t* first_plane(int channel) const { return first_colour + channel * blend_run; }
};

struct blend_source {
    // Each channel has a plane with one value for each pixel, or null when the mark doesn't paint it (overprint).
    const uint16_t* const* colour;
    const uint16_t* alpha;
    const uint16_t* shape; // Null stands for a shape of 1 everywhere.
    blend_mode mode;
};

// Composites at most blend_run pixels of the source into the target.
void blend_pixels(const blend_layout& layout, const blend_target& target, const blend_source& source, int count);

// Composites the colours of a group with its backdrop. It is the inverse of blend_remove_backdrop.
void blend_add_backdrop(uint16_t* colour, const uint16_t* group_alpha, const uint16_t* first_colour,
                        const uint16_t* first_alpha, int count);

// Takes the backdrop that a finished non-isolated group was composited with out of its colours.
void blend_remove_backdrop(uint16_t* colour, const uint16_t* group_alpha, const uint16_t* first_colour,
                           const uint16_t* first_alpha, int count);

// Computes the luminosity of colours, which is what luminosity masks are made of.
void blend_luminosity(const blend_layout& layout, const uint16_t* const* colour, uint16_t* light, int count);

// The following functions keep to numbers of 16 bits and the halves of their products, because a vector register holds
// twice as many of those as of whole products.
constexpr uint16_t blend_high_half(uint16_t a, uint16_t b) { return static_cast<uint16_t>(uint32_t{a} * b >> 16); }

// Returns a * b / 65535, rounded. With t = a * b + 32768, that is the high half of t plus the carry of the sum of its
// halves.
constexpr uint16_t blend_times(uint16_t a, uint16_t b) {
    const auto product = static_cast<uint16_t>(uint32_t{a} * b), low = static_cast<uint16_t>(product + 32768);
    const auto high = static_cast<uint16_t>(blend_high_half(a, b) + (product >> 15));
    return static_cast<uint16_t>(high + (static_cast<uint16_t>(low + high) < low));
}

// Returns (below * (65535 - weight) + above * weight) / 65535, rounded. This is the same sum, with the carries of its
// halves.
constexpr uint16_t blend_mix(uint16_t below, uint16_t above, uint16_t weight) {
    const auto rest = static_cast<uint16_t>(blend_one - weight);
    const auto first = static_cast<uint16_t>(uint32_t{below} * rest);
    const auto both = static_cast<uint16_t>(first + static_cast<uint16_t>(uint32_t{above} * weight));
    const auto low = static_cast<uint16_t>(both + 32768);
    const auto high = static_cast<uint16_t>(blend_high_half(below, rest) + blend_high_half(above, weight) +
                                            (both < first) + (both >> 15));
    return static_cast<uint16_t>(high + (static_cast<uint16_t>(low + high) < low));
}

// Returns level / 257, rounded.
constexpr uint8_t blend_to_byte(uint16_t level) {
    return static_cast<uint8_t>(static_cast<uint16_t>(blend_high_half(level, 65281) + 128) >> 8);
}

} // namespace rip
