// An ICC profile as a CIE-based colour space of PostScript.
#pragma once

#include <string>
#include <string_view>

namespace rip {

// Writes a program that leaves the space on the stack, with components from 0 to 1. It is made from the profile's
// numbers and holds none of its texts. It is empty when the bytes are no gray, RGB or CMYK profile with so many
// components.
std::string cms_postscript_space(std::string_view profile, size_t components);

} // namespace rip
