// The seven types of shadings read this data from their dictionaries. The part that they share is shading_record.
#pragma once

#include "rip/functions/function.h"
#include "rip/graphics/device.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/pattern.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace rip {

// Some triangles or patches of a mesh that follow each other in the data.
struct mesh_run {
    size_t start; // A reader that begins here needs nothing of what lies before.
    size_t shapes;
    device_box bounds;
};

struct shading_data {
    // Type 1 has x0, the width, y0 and the height of its domain here. Types 2 and 3 have t0 and t1 - t0.
    float domain[4] = {0, 1, 0, 1};
    rip_matrix matrix; // Only type 1 has it.
    bool extend[2] = {false, false};
    float coords[6] = {}; // Type 2 has x0 y0 x1 y1, and type 3 has x0 y0 r0 x1 y1 r1.

    // Types 4 to 7 have either plain numbers or bytes with packed vertices.
    std::vector<float> numbers;
    std::span<const uint8_t> bytes;
    std::shared_ptr<const void> owner_of_bytes;
    int32_t bits_per_coordinate = 0, bits_per_component = 0, bits_per_flag = 0;
    int32_t vertices_per_row = 0; // Only type 5 has it.
    int32_t values = 0;           // Each vertex has this many values beside its point.
    // Packed vertices have a minimum and a width for x, for y and for each value.
    std::vector<float_scale> decode;
    std::optional<device_box> bounds; // of the mesh in device space, once it has been painted
    std::vector<mesh_run> runs;       // They are found along with the bounds.
};

// True for a mesh without data. All that it paints is its background, if it has one.
inline bool is_empty_mesh(const shading_record& s) {
    return s.type >= 4 && s.data->numbers.empty() && s.data->bytes.empty();
}

// The ranges of the inputs that the shading gives its functions, of which it has some. They may be a small part of the
// functions' domains, so a table of colours should cover only them.
std::vector<float_range> shading_inputs(const shading_record& s);

// Reads a /Shading dictionary and its colour space into the pattern. After `again` it has pushed frames, and the
// pattern is ready when they have ended. After a failure, $error names the key.
rip_status shading_setup(rip_context* ctx, pattern_record* pattern, ps_dict* shading, const rip_matrix& to_device);
void shading_free(rip_context* ctx, shading_record* shading);
void shading_forget_ramp(rip_context* ctx, const shading_record& shading);

// Paints a shading of one type into the `visible` pixels through `node`, in samples of 8 or 16 bits.
using shading_painter = rip_status(rip_context*, pattern_record*, const pixel_box& visible, dev_node* node, int bits);
extern shading_painter* const shading_painters[8]; // The index is the ShadingType, 1 to 7.

// Marks are painted long after the operator that made them. There an error of a shading would cost the page, so it
// becomes a loss, and `otherwise` takes its place. Other failures tell of the run and stay.
rip_status shading_tolerate(rip_context* ctx, rip_status status, rip_status otherwise = rip_status::ok);

extern const dev_class pattern_device; // Its name is "@pattern".

} // namespace rip
