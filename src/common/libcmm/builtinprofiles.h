// The ICC profiles that are built into the program, so that colours are managed on machines that have none installed.
#pragma once

#include <cstdint>
#include <span>

namespace DIZ {

std::span<const uint8_t> dizGetBuiltInCmykProfile(); // It describes web offset printing on coated paper.
std::span<const uint8_t> dizGetBuiltInSrgbProfile();
std::span<const uint8_t> dizGetBuiltInGrayProfile();  // It has the tone curve of sRGB.
std::span<const uint8_t> dizGetBuiltInScRgbProfile(); // It has the primaries of sRGB and linear light.

} // namespace DIZ
