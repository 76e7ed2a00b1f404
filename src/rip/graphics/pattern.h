// These are the records that the dictionaries of patterns and forms carry.
#pragma once

#include "rip/graphics/gstate.h"
#include "rip/graphics/matrix.h"
#include "rip/graphics/path.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/numbers.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace rip {

class function;
struct display_list;

// Its object type is type_form.
struct form_record : ps_object {
    uint32_t id;
    rip_matrix matrix;
    ps_dict* dictionary; // The dictionary owns the record, so it isn't counted.
    float bbox[4];       // The box is x0, y0, x1, y1 in form space.
};

struct tiling_data {
    uint8_t paint_type;        // 1 is a coloured pattern, 2 an uncoloured one.
    uint8_t tiling_type;       // This is the TilingType, 1 to 3.
    line_state cell_state;     // This was the state at makepattern, with the cell's device matrix.
    dash_record* dash;         // These were the dashes at makepattern, or null. They are counted.
    ps_dict* font;             // This was the font at makepattern, or null. It is counted.
    ps_value colour_space;     // This was the colour space at makepattern. It is counted.
    std::vector<float> colour; // These were the components then. There are none if the colour was a pattern.
    float x_step, y_step;
    rip_matrix matrix; // This matrix was given to makepattern.
    // It leads from pattern space to the default user space of the device that the pattern was made on.
    rip_matrix to_page;
    display_list* cell; // The list is counted.
    // The pattern will be seen only within this box of device space. Without one it may be anywhere.
    std::optional<device_box> seen;
    bool waits; // The PaintProc used names that weren't defined yet, so there is no cell.
    // This counted instance takes the place of one that waits or has expired, as long as the page's default matrix is
    // `renewed_for`.
    ps_dict* renewed;
    rip_matrix renewed_for;
};

// It holds what each of the seven types has beyond the common part: see patterns/shading.h.
struct shading_data;

struct shading_record {
    uint8_t type; // This is the ShadingType, 1 to 7.
    bool anti_alias;
    bool has_background;
    bool background_transferred; // The background's colour went through the transfer functions of that time.
    int32_t ncomps;              // The shading's colour space has this many components.
    rip_matrix matrix;           // It leads from shading space to device space.
    std::vector<std::shared_ptr<const function>> functions;
    colour_record colour;            // The painters change this colour as they go.
    colour_record start_colour;      // This one stays as it was set up.
    colour_record base_colour;       // An Indexed space has a colour in its base space, too.
    std::vector<float_scale> ranges; // Each component has a minimum and a width.
    shading_data* data;              // The record owns the data.
    // The colours for the one input of the functions, once the shading has been painted. See shading_forget_ramp.
    mutable std::shared_ptr<class colour_ramp> ramp;
};

// Its object type is type_pattern.
struct pattern_record : ps_object {
    uint32_t id;
    int32_t pattern_type; // 1 is a tiling pattern, 2 a shading pattern.
    ps_dict* dictionary;  // The dictionary owns the record, so it isn't counted.
    rip_matrix matrix;    // It leads from pattern space to the base that patterns are painted relative to.
    rip_matrix base;      // This was that base when the pattern was made.
    float bbox[4];        // The box is x0, y0, x1, y1. A pattern without one has 0, 0, -1, -1.
    rip_path* box_path;   // This is the box in device space: a counted path, or null.
    int32_t bytes;
    tiling_data* tiling; // The record owns either this or `shading`.
    shading_record* shading;
};

// Whoever keeps a pattern keeps its dictionary, too, because `restore` may part the two. The pattern may be null.
inline void pattern_ref(pattern_record* pattern) {
    if (!pattern)
        return;
    ps_ref(pattern);
    if (pattern->dictionary)
        ps_ref(pattern->dictionary);
}
inline void pattern_unref(rip_context* ctx, pattern_record* pattern) {
    if (!pattern)
        return;
    ps_dict* dictionary = pattern->dictionary;
    ps_unref(ctx, pattern);
    ps_unref(ctx, dictionary);
}

} // namespace rip
