// What the current colour means for a plane: the level of its colorant, or a whole pixel of several channels.
#pragma once

#include "rip/kernel/names.h"
#include "rip/raster/band_writer.h"

#include <cstdint>

namespace rip {

// The separation of this name holds the page's opacity.
inline constexpr ps_value alpha_plate = "VEXAAlphaAsSpot"_n;

// Looks a colorant up in the colorant_levels of the graphics state. Returns level_full_light when no entry applies.
uint16_t colorant_value_by_name(const rip_context* ctx, ps_value name);
// Returns the level of a colorant in the current colour, or level_unpainted when the colour leaves it alone. `index` is
// its place among the process colorants, or negative.
uint16_t colorant_value(rip_context* ctx, int index, ps_value name);
inline uint16_t band_colour_value(rip_context* ctx, const band_writer* writer) {
    return colorant_value(ctx, writer->comp_index[0], writer->colorant);
}

// This is a pixel of four channels of 8 or 16 bits, placed by the writer's chan_pos. The writer's `invert` has not been
// applied.
struct pixel_paint {
    uint64_t pixel;
    uint64_t painted; // all bits of the channels that are written
    uint64_t merged;  // all bits of the channels that are combined with what is there
};
// Makes the pixel of the current colour. Returns false when that paints nothing.
template<class Channel> bool pixel_word(rip_context* ctx, const band_writer* writer, pixel_paint& paint);
extern template bool pixel_word<uint8_t>(rip_context*, const band_writer*, pixel_paint&);
extern template bool pixel_word<uint16_t>(rip_context*, const band_writer*, pixel_paint&);

} // namespace rip
