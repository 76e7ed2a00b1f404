// Runs of colours as the pixels of planes: rows of images, samples of blends, single colours.
//
// Components have 8 or 16 bits (as the machine stores them). Those of gray and RGB are light; those of CMYK, Separation
// and DeviceN are ink. Pixels always are light. The transfer functions, black generation and undercolour removal of the
// current graphics state apply; 16-bit values pass through their tables byte by byte.
#pragma once

#include "rip/colour/colour.h"

#include <cstdint>

namespace rip {

enum class plane_values : uint8_t {
    written,
    same_as_input, // one component: copy it
    untouched,     // the colour leaves the plane alone
};

// Values for the plane of one colorant. `colorant` may be 0; `model` is the plane's model code (process_model).
plane_values colour_to_device_values(rip_context* ctx, const colour_record& colour, const void* values, int32_t count,
                                     void* plane, ps_value colorant, int model, int bits);

// Pixels of four channels of `bits` each: channel i goes to place order[i]. CMYK for most models, red green blue and a
// pad for model_rgb, cyan magenta yellow and a pad for model_rgb_as_cmyk. `painted` has the bytes of the channels that
// the colour paints (places of 8-bit pixels), in both halves. VMerror.
rip_status colour_pack_pixels(rip_context* ctx, const colour_record& colour, const void* values, int32_t count,
                              void* pixels, const uint8_t (&order)[4], int model, int bits, uint64_t& painted);

} // namespace rip
