// What other folders ask of all display lists of a context. The record of a list is in rip/graphics/displaylist.h.
#pragma once

#include "rip/graphics/pattern.h"

#include <cstdint>

namespace rip {

// Returns the bytes that all lists of the context keep in memory: those of forms, cells and pages.
int64_t dl_total_bytes(const rip_context* ctx);
// Marks the glyphs that forms and pattern cells name as used, before the glyph cache ages.
void dl_mark_glyphs(rip_context* ctx);
bool display_list_release(rip_context* ctx, ps_object* object);

// Starts recording a form or a pattern cell. It does a gsave, pushes the device and makes `clip` the clip.
rip_status dev_push_display_list(rip_context* ctx, const char* device, ps_owner<rip_path*> clip, bool uncoloured,
                                 const rip_matrix& m);

// Tells whether the form is large enough under this matrix for the numbers of device space. Otherwise what is recorded
// there lacks the details that other places show.
bool form_keeps_details(const form_record& form, const rip_matrix& ctm);
bool form_record_release(rip_context* ctx, ps_object* object);

} // namespace rip
