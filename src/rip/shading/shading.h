// What the seven kinds of shadings read from their dictionaries. The part that all share is shading_record.
#pragma once

#include "rip/displaylist/pattern.h"

#include <cstdint>
#include <vector>

namespace rip {

struct shading_data {
    // 1: x0, width, y0, height of the domain. 2 and 3: t0, t1 - t0.
    float domain[4] = {0, 1, 0, 1};
    rip_matrix matrix; // 1
    bool extend[2] = {false, false};
    float coords[6] = {}; // x0 y0 x1 y1, or x0 y0 r0 x1 y1 r1

    // 4 to 7: numbers as they stand, or bytes with vertices in bits. Both empty: the shading paints nothing.
    std::vector<float> numbers;
    std::vector<uint8_t> bytes;
    int32_t bits_per_coordinate = 0, bits_per_component = 0, bits_per_flag = 0;
    int32_t vertices_per_row = 0;    // 5
    int32_t values = 0;              // that each vertex has beside its point
    std::vector<float_scale> decode; // minimum and width: of x, y, then of the values; empty for numbers
};

// The record of a /Shading dictionary, its space's colour included. `again`: frames were pushed; the pattern is ready
// when they have ended. On failure $error tells the key.
rip_status shading_setup(rip_context* ctx, pattern_record* pattern, ps_dict* shading, const rip_matrix& to_device);
void shading_free(rip_context* ctx, shading_record* shading);

// Paints a shading of one type into the `visible` pixels through `node`, in samples of 8 or 16 bits.
using shading_painter = rip_status(rip_context*, pattern_record*, const pixel_box& visible,
                                   dev_node* node, int bits);
extern shading_painter* const shading_painters[8]; // The index is the ShadingType, 1 to 7.

// Paints the cells of a tiling pattern that meet the current clip. `again`: frames were pushed.
rip_status pattern_tiles_begin(rip_context* ctx, pattern_record* pattern, dev_node* node);

extern const dev_class pattern_device; // "@pattern"

} // namespace rip
