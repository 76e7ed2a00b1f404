// A blend is a run of colours along a shape. Devices that can't draw one themselves get it as samples.
#pragma once

#include "rip/graphics/device.h"

#include <cstdint>
#include <span>
#include <vector>

namespace rip {

enum blend_kind : int32_t {
    blend_linear = 0,
    blend_logarithmic = 1,
    blend_linear_padded = 2, // The end colours are repeated `pad` times.
    blend_hue_down = 3,      // CMYK colours are blended by hue, saturation and brightness.
    blend_hue_down_padded = 4,
    blend_hue_up = 5,
    blend_hue_down_padded_too = 6,
    blend_mirrored = 7, // The ramp runs from both ends towards the middle.
    blend_sampled = 8,
};

// The colours of a blend as samples of blend_params::bits. There is only one step when all colours are the same.
struct blend_ramp {
    std::vector<uint8_t> samples;
    int32_t steps = 0, ncomps = 0;

    const uint8_t* at(int32_t step, int bits) const {
        return samples.data() + static_cast<size_t>(step) * static_cast<size_t>(ncomps * bits / 8);
    }
};
blend_ramp blend_build_ramp(const blend_params& params);

// These give a blend to the first device from `node` on that takes one, or else draw it as an image. Without a node
// they start at the head of the current chain.
rip_status send_blend(rip_context* ctx, const blend_params& blend, dev_node* node);
rip_status send_blend_shaped(rip_context* ctx, const blend_params& blend, dev_node* node);
rip_status send_blend(rip_context* ctx, const blend_params& blend);
rip_status send_blend_shaped(rip_context* ctx, const blend_params& blend);
// When no device takes a blend, these draw it as an image through `node`.
rip_status blend_render(rip_context* ctx, const blend_params& blend, dev_node* node);
rip_status blend_render_shaped(rip_context* ctx, const blend_params& blend, float resolution_factor, dev_node* node);

// Returns how many levels of 8 bits DitherBlends may move a sample of a shaped blend that goes to this chain. Only
// chains that end in pixels are dithered; for all others it is 0.
int32_t blend_shaped_noise(const rip_context* ctx, const dev_node* node);
// Dithers a row of samples whose first pixel is (x, y). The noise depends on the place alone, so bands fit together.
void blend_add_noise(std::span<uint8_t> samples, int32_t ncomps, int bits, int32_t x, int32_t y, int32_t noise);

} // namespace rip
