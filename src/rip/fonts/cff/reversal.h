// Reverses the direction of a CFF font's contours. The direction counts when a glyph and another shape are filled as
// one path.
#pragma once

#include "rip/fonts/cff/writer.h"

namespace rip {

// Returns the same font with each contour drawn from its end to its start, or nothing if the data is no CFF font
// without CIDs. Stem hints are left out, since they may change in the middle of a contour.
byte_buffer cff_with_reversed_contours(font_bytes data);

} // namespace rip
