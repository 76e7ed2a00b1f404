// An ICC profile as a CIE-based colour space of PostScript.
#pragma once

#include <string>
#include <string_view>

namespace rip {

// A program that leaves the space on the stack, with components from 0 to 1. It is made from the profile's numbers, and
// holds none of its texts. Empty: the bytes are no profile of a gray, RGB or CMYK space with so many components.
std::string cms_postscript_space(std::string_view profile, size_t components);

} // namespace rip
