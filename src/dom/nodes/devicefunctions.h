// The properties in which a path or a run of glyphs carries functions that are meant for the output device. Each value
// is an IDOMFunction of one input and one output.
#pragma once

#include <cstddef>
#include <string_view>

namespace DIZ::nodekey {

// The first four keys hold the transfer functions for red, green, blue and gray; if only the first is set, it serves
// for all. The last two hold undercolour removal and black generation.
inline constexpr std::string_view deviceFunctions[] = {"TR0", "TR1", "TR2", "TR3", "UCR", "BG"};
inline constexpr size_t transferFunctionCount = 4;

} // namespace DIZ::nodekey
