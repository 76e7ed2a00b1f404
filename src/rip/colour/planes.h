// Turns runs of colours, such as the rows of images and the samples of blends, into the pixels of the page's planes.
//
// Components have 8 or 16 bits (as the machine stores them). Those of gray and RGB are light; those of CMYK, Separation
// and DeviceN are ink. Pixels always are light. The transfer functions, black generation and undercolour removal of the
// current graphics state apply; 16-bit values pass through their tables byte by byte.
#pragma once

#include "rip/graphics/colour.h"

#include <cstdint>

namespace rip {

enum class plane_values : uint8_t {
    written,
    same_as_input, // The input has one component, which the caller copies.
    untouched,     // The colour leaves the plane alone.
};

// Writes the values for the plane of one colorant. `colorant` may be 0, and `model` is the plane's process_model.
plane_values colour_to_device_values(rip_context* ctx, const colour_record& colour, const void* values, int32_t count,
                                     void* plane, ps_value colorant, int model, int bits);

// Writes pixels of four channels with `bits` each, channel i at the place order[i]. The channels are RGB and a pad for
// model_rgb, CMY and a pad for model_rgb_as_cmyk, and CMYK for the other models. Both halves of `painted` become a mask
// over an 8-bit pixel, in which the channels that the colour paints are set.
rip_status colour_pack_pixels(rip_context* ctx, const colour_record& colour, const void* values, int32_t count,
                              void* pixels, const uint8_t (&order)[4], int model, int bits, uint64_t& painted);

// Derives the levels of a colour once more, under the current tables. This serves colours that were set under other
// transfer functions than those in force now, where no procedure can run any more.
void colour_derive_from_tables(rip_context* ctx, colour_record& colour);

} // namespace rip
