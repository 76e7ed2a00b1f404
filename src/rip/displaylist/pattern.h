// Patterns, shadings and forms, as their dictionaries carry them.
#pragma once

#include "rip/colour/colour.h"
#include "rip/displaylist/list.h"
#include "rip/graphics/matrix.h"
#include "rip/graphics/path.h"
#include "rip/kernel/dict.h"
#include "rip/shading/function.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace rip {

struct form_record : ps_object { // type_form
    uint32_t id;
    rip_matrix matrix;
    ps_dict* dictionary; // owns the record; not counted
    float bbox[4];       // x0, y0, x1, y1 in form space
};

struct tiling_data {
    uint8_t paint_type;  // 1 coloured, 2 uncoloured
    uint8_t tiling_type; // 1 to 3
    bool marks_inside_list_clip, marks_inside_clip;
    bool one_step;         // the steps are the box exactly
    line_state cell_state; // at makepattern, under the cell's device matrix
    float x_step, y_step;
    rip_matrix matrix;  // given to makepattern
    rip_matrix to_page; // from pattern space to the default user space of the device that it was made on
    display_list* cell; // counted
};

// What the painters of the seven types read from the dictionary beyond the common part; shading/shading.h.
struct shading_data;

struct shading_record {
    uint8_t type; // 1 to 7
    bool anti_alias;
    uint8_t background; // 0 none, 1 set, 2 being set
    int32_t ncomps;     // of the shading's space
    rip_matrix matrix;  // shading space to device space
    std::vector<std::shared_ptr<const function>> functions;
    colour_record colour;            // worked on
    colour_record start_colour;      // unchanged
    colour_record base_colour;       // of an Indexed space
    std::vector<float_scale> ranges; // minimum and width of each component
    shading_data* data;              // owned
};

struct pattern_record : ps_object { // type_pattern
    uint32_t id;
    int32_t pattern_type; // 1 tiling, 2 shading
    ps_dict* dictionary;  // owns the record; not counted
    rip_matrix matrix;    // pattern space to the base that patterns are painted relative to
    rip_matrix base;      // that base, when the pattern was made
    float bbox[4];        // x0, y0, x1, y1; 0, 0, -1, -1: none
    rip_path* box_path;   // in device space; counted, or null
    int32_t bytes;
    tiling_data* tiling; // one of the two; owned
    shading_record* shading;
};

// Who keeps a pattern keeps its dictionary, too: `restore` may part the two.
inline void pattern_ref(pattern_record* pattern) { // null is fine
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

// The pattern of a dictionary and a matrix (ps_no_value: none), as the instance dictionary that stands for it: counted,
// and written to `instance`, which has to stay in place. `again`: it is complete when the frames pushed have ended.
rip_status pattern_make(rip_context* ctx, ps_dict* dictionary, ps_value matrix, ps_value& instance);

// A device that writes a page description keeps cells in a form of its own, which no other device or job can use. It
// calls this function when it opens, when it closes and between its jobs.
void pattern_expire_cells(rip_context* ctx);
// True if the value is the instance of a tiling pattern whose cell has expired.
bool pattern_has_expired(const rip_context* ctx, ps_value instance);
// Replaces the expired instance on top of the operand stack by one that is made anew, in the same place on the page,
// and then executes `next`. Answers `again`, unless it fails.
rip_status pattern_renew(rip_context* ctx, ps_value next);

bool pattern_record_release(rip_context* ctx, ps_object* object);
bool form_record_release(rip_context* ctx, ps_object* object);

} // namespace rip
