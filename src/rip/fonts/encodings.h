// Names of glyphs: the standard encodings, and the characters that names stand for. They come from the resource files.
#pragma once

#include "rip/kernel/names.h"

#include <array>

namespace rip {

using encoding = std::array<ps_value, 256>; // literal names

// StandardEncoding, WinAnsiEncoding ... Null: there is none of the name.
const encoding* encoding_named(rip_context* ctx, ps_value name);
// By the glyph list, or from uniXXXX, uXXXXX; 0 when the name tells none.
uint32_t unicode_of_glyph(rip_context* ctx, ps_value name);

} // namespace rip
