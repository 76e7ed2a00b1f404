// Type 1 programs that have to be run to be read, such as those that compute their charstrings.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace rip {

class face_program;

// The font that the program defines, as a CFF font; of several, the one called `name`. The program runs in an instance
// of its own, which has no files of the host and little time and memory. The caller's reference; null: it defines none.
face_program* font_of_postscript(std::span<const uint8_t> program, std::string_view name);

} // namespace rip
