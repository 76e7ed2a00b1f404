// What the current colour means for a plane: the level of its colorant, or a whole pixel of several channels.
#pragma once

#include "rip/kernel/names.h"
#include "rip/raster/band_writer.h"

#include <cstdint>

namespace rip {

// The separation that holds the page's opacity.
inline constexpr ps_value alpha_plate = "VEXAAlphaAsSpot"_n;

// gstate::transfer_samples: what colorants get where a colour says nothing about them.
struct colorant_levels : ps_object { // type_transfer
    struct row {
        ps_value name;
        uint16_t level;
    };
    int32_t count;
    row rows[1]; // count
};

// level_full_light when no entry applies.
uint16_t colorant_value_by_name(const rip_context* ctx, ps_value name);
// Level of a colorant in the current colour, level_unpainted when the colour leaves it alone. `index` is its place
// among the process colorants, or negative.
uint16_t colorant_value(rip_context* ctx, int index, ps_value name);
inline uint16_t band_colour_value(rip_context* ctx, const band_writer* writer) {
    return colorant_value(ctx, writer->comp_index[0], writer->colorant);
}

// A pixel of four channels of 8 or 16 bits, placed by the writer's chan_pos; `invert` is not applied.
struct pixel_paint {
    uint64_t pixel;
    uint64_t painted; // all bits of the channels that are written
    uint64_t merged;  // ... of those that are combined with what is there
};
// False: nothing is painted.
template<class Channel> bool pixel_word(rip_context* ctx, const band_writer* writer, pixel_paint& paint);
extern template bool pixel_word<uint8_t>(rip_context*, const band_writer*, pixel_paint&);
extern template bool pixel_word<uint16_t>(rip_context*, const band_writer*, pixel_paint&);

} // namespace rip
