// Names of glyphs: the standard encodings, and the characters that names stand for. They come from the resource files.
#pragma once

#include "rip/kernel/names.h"

#include <array>

namespace rip {

class face_program;

using encoding = std::array<ps_value, 256>; // literal names

// StandardEncoding, WinAnsiEncoding ... Null: there is none of the name.
const encoding* encoding_named(rip_context* ctx, ps_value name);
// The machine's symbol font knows the names of its glyphs, but not their codes.
bool is_symbol_face(const face_program& face);
// The names by a font's own codes; empty for TrueType fonts.
encoding encoding_of_face(rip_context* ctx, face_program& face);
// By the glyph list, or from uniXXXX, uXXXXX; 0 when the name tells none.
uint32_t unicode_of_glyph(rip_context* ctx, ps_value name);
// The form of punctuation in vertical text; 0: none of its own.
uint32_t vertical_form(uint32_t character);

} // namespace rip
