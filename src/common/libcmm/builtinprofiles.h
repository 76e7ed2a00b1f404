// The ICC profiles inside the program, whole files: colours are managed on machines without any.
#pragma once

#include <cstdint>
#include <span>

namespace DIZ {

std::span<const uint8_t> dizGetBuiltInCmykProfile();  // web offset printing on coated paper
std::span<const uint8_t> dizGetBuiltInSrgbProfile();
std::span<const uint8_t> dizGetBuiltInGrayProfile();  // with the tone curve of sRGB
std::span<const uint8_t> dizGetBuiltInScRgbProfile(); // the primaries of sRGB, linear light

} // namespace DIZ
