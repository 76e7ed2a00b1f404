// What the files of the device share.
#pragma once

#include "rip/distiller/device/content.h"
#include "rip/page/page.h"

namespace rip {

extern const output_type distiller_output_types[];

// ----- device.cpp

// Pushes "@dist", which owns the state from then on.
rip_status dist_device_push(rip_context* ctx, std::unique_ptr<dist_state> state);
// Takes the places of the engine's devices that the distiller replaces, or leaves them for a page that another device
// draws. The job goes on when its page device comes back.
void dist_stand_in(dist_state& state, bool wanted);
// Returns where the page's marks go now: into the page, or into the innermost form that a pdfmark has begun.
dist_content& dist_innermost(dist_content& content);

// ----- paths.cpp

// These two paint the path with the current graphics state. A fill is held back until dist_paint_pending writes it.
rip_status dist_fill(dist_content& content, rip_path* path, fill_rule rule);
rip_status dist_stroke(dist_content& content, rip_path* path);
void dist_paint_pending(dist_content& content);

// ----- gstate.cpp

// Returns the rendering intent in the form that dist_ext_state keeps.
ps_value dist_rendering_intent(const gstate& gs);
// Makes the ExtGState that leads from the one set of rendering entries to the other. Either may be null.
rip_status dist_rendering_change(dist_state& state, const dist_dict* in_force, const dist_dict* wanted,
                                 dist_object*& result);
// Tells whether one operator may both fill a shape and stroke it. It paints one object, which two marks are only where
// they are opaque or knock each other out. The stroke's opacity need not be in force yet.
bool dist_stroke_joins_fill(dist_content& content);
// Defines a soft mask that transparency parameters can name from now on. It lies where `to_device` puts its form.
rip_status dist_soft_mask_define(dist_state& state, int32_t id, dist_dict mask, const rip_matrix& to_device);
void dist_soft_mask_define(dist_state& state, int32_t id, dist_object& mask, const rip_matrix& to_device);
rip_status dist_transparency_params(dist_content& content, const tr_params& params);

// ----- pageend.cpp

// What the SDK says about the page.
struct dist_page_hints {
    int32_t rotation = -1;      // It is given in degrees, and holds without AutoRotatePages.
    int32_t quarter_turns = -1; // This holds with AutoRotatePages.
    device_point origin;        // This is the lower left corner of the media box.
};

// Notes how `erasepage` leaves the page: a transfer function may turn white into another gray.
void dist_page_erased(dist_state& state);
// Drops the page's marks, and begins a page of the page device's size.
void dist_page_reset(dist_state& state);
rip_status dist_page_offset(dist_state& state, device_point offset);

// Converts the attributes of a transparency group to their PDF form.
rip_status dist_group_value(dist_content& content, const ps_dict& group, dist_value& result);

enum class dist_page_reason : int32_t { shown = 0, job_end = 2 };
// Pushes the frame that asks DistEndPage and ends the page. `count` is the number of pages that were shown before.
rip_status dist_showpage(dist_state& state, int32_t count, dist_page_reason reason);
bool dist_has_end_page_procedure(rip_context* ctx);

} // namespace rip
