// Takes the outlines out of an OpenType font as a CFF font of their own.
#pragma once

#include "rip/fonts/cff/writer.h"

namespace rip {

class sfnt_file;

enum class contour_direction : uint8_t { as_given, reversed };

// Returns nothing if the font has no CFF outlines. Glyphs take the widths that `hmtx` gives where their charstrings
// have others, as in the base fonts' .notdef; those of fonts with CIDs stay as they are.
//
// The direction of contours counts when a glyph and another shape are filled as one path. Reversed ones lose their stem
// hints, since these may change in the middle of a contour.
byte_buffer cff_of_opentype(const sfnt_file& file, contour_direction direction = contour_direction::as_given);

} // namespace rip
