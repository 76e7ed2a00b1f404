// The text operators of a content stream.
#pragma once

#include "rip/distiller/text/fonts.h"

namespace rip {

// Shows a glyph with its origin where `text_to_device` has its own; the clip and the colours must be in force. Glyphs
// that follow each other on a line are held back, and become one string or one TJ array.
void dist_text_show(dist_content& content, dist_coded_glyph glyph, const rip_matrix& text_to_device);

} // namespace rip
