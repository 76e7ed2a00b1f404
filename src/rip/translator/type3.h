// Glyphs that procedures draw. Those without colours of their own are captured once, for a Type 3 font of the output.
#pragma once

#include "rip/fonts/textrun.h"

namespace rip {

class xlat_canvas;
struct xlat_glyph;
struct xlat_job;

// Returns the glyph if it has been captured, and null otherwise. `root` is the current font of the text operator.
const xlat_glyph* xlat_type3_glyph(xlat_job& job, const ps_dict* root, const text_code& shown);

// These answer control::glyph_begin and control::glyph_end.
rip_status xlat_begin_glyph(xlat_canvas& canvas, const glyph_bracket& bracket);
rip_status xlat_end_glyph(xlat_canvas& canvas, const glyph_bracket& bracket);

} // namespace rip
