// Names of glyphs: the standard encodings, and the characters that names stand for. They come from the resource files.
#pragma once

#include "rip/kernel/names.h"

#include <array>
#include <string>
#include <string_view>

namespace rip {

class face_program;

using encoding = std::array<ps_value, 256>; // The entries are literal names.

// Returns an encoding such as StandardEncoding or WinAnsiEncoding, or null if there is none of this name.
const encoding* encoding_named(rip_context* ctx, ps_value name);
// True for the installed symbol font, which knows the names of its glyphs but not their codes.
bool is_symbol_face(const face_program& face);
// Returns the font's built-in encoding, which is empty for TrueType fonts.
encoding encoding_of_face(rip_context* ctx, face_program& face);
// Returns the character of a name in the glyph list, or of one like uniXXXX or uXXXXX. Returns 0 for other names.
uint32_t unicode_of_glyph(rip_context* ctx, ps_value name);
// Appends the character as UTF-16, unless it is 0.
void append_character(std::u16string& text, uint32_t c);
// Returns the text that a glyph of this name stands for, as UTF-16. A ligature's name joins those of its parts by
// underscores, or lists them after "uni".
std::u16string text_of_glyph_name(rip_context* ctx, std::string_view name);
// Returns the plain letter of a Latin letter with accents from beyond Latin-1, or 0 for other characters.
uint32_t letter_without_accents(uint32_t character);
// The glyph list has private characters for small capitals and old-style figures. This returns the small letter or the
// ordinary figure of one of them, or 0 for other characters.
uint32_t plain_form(uint32_t character);
// Returns the form that a punctuation mark has in vertical text, or 0 if it has no such form.
uint32_t vertical_form(uint32_t character);

} // namespace rip
