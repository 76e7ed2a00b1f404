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

// Copies a defined font of charstrings, or a whole TrueType font, so that it outlives its dictionary. The caller gets
// the reference. Returns null for a font of another kind.
face_program* font_of_dictionary(rip_context* ctx, const ps_dict* font);

// Runs a font program and returns what it defines as a CFF font; of several fonts, the one called `name`. The program
// runs in an instance of its own, which has no files of the host and little time and memory. The caller gets the
// reference. Returns null if the program defines no font.
face_program* font_of_postscript(std::span<const uint8_t> program, std::string_view name);

} // namespace rip
