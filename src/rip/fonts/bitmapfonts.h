// Type 32 fonts, whose glyphs are bitmaps.
#pragma once

#include "rip/fonts/textrun.h"

namespace rip {

glyph_program* bitmap_program_new(); // The program has no glyphs until addglyph gives it some.
glyph_widths bitmap_glyph_widths(const font_record& font, uint32_t glyph);

} // namespace rip
