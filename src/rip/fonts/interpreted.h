// Font files made of what PostScript has defined: the fonts of a job, and Type 1 programs that have to be run to be
// read.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace rip {

class face_program;
struct ps_dict;
struct rip_context;

// A copy of a defined font of charstrings, or of a whole TrueType font, that outlives its dictionary. The caller's
// reference; null: it is of another kind.
face_program* font_of_dictionary(rip_context* ctx, const ps_dict* font);

// The font that the program defines, as a CFF font; of several, the one called `name`. The program runs in an instance
// of its own, which has no files of the host and little time and memory. The caller's reference; null: it defines none.
face_program* font_of_postscript(std::span<const uint8_t> program, std::string_view name);

} // namespace rip
