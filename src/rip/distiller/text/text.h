// Text and fonts, as the rest of the distiller sees them.
#pragma once

#include "rip/kernel/value.h"

namespace rip {

struct dist_area;
struct dist_content;
struct dist_state;
struct rip_path;

// A path that `charpath` alone has made can be painted as text. These return `handled` then, and `ok` when it has to be
// written as a path.
rip_status dist_fill_glyph_path(dist_content& content, const rip_path* path);
// The stroke's colour and line style must be in force.
rip_status dist_stroke_glyph_path(dist_content& content, const rip_path* path);
// Makes one mark of a stroke and of the text that was filled just before it, if both have the same glyphs. The stroke's
// state need not be in force.
rip_status dist_stroke_waiting_text(dist_content& content, const rip_path* path);
// Narrows the stream's clip, by the nonzero rule.
rip_status dist_clip_glyph_path(dist_content& content, const rip_path* path);

// Call this when the parameters change, which decide what becomes of a font.
void dist_forget_shown_glyphs(dist_state& state);

extern const dist_area dist_text_area;

} // namespace rip
