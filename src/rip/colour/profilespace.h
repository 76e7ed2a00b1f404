// An ICC profile as a CIE-based colour space of PostScript, and the other way round.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

// Writes a program that leaves the space on the stack, with components from 0 to 1. It is made from the profile's
// numbers and holds none of its texts. It is empty when the bytes are no gray, RGB or CMYK profile with this many
// components.
std::string cms_postscript_space(std::string_view profile, size_t components);

// A gray or an RGB space of which each component has a curve of its own. XYZ values are relative to D50.
struct cms_calibrated_space {
    std::vector<std::vector<float>> curves;          // The samples of one curve run from 0 to 1, evenly spaced.
    std::array<std::array<float, 3>, 3> colorants{}; // Red, green and blue light at their fullest; unused for gray.
};
// Makes a profile. The same space always gives the same bytes, and there are none when it can't be described.
std::vector<uint8_t> cms_calibrated_data(const cms_calibrated_space& space);

} // namespace rip
