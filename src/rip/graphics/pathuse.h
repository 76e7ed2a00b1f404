// What a path is written for, in a document of another language.
#pragma once

#include <cstdint>

namespace rip {

// In a dashed stroke each subpath keeps its starting point.
enum class path_use : uint8_t { fill, solid_stroke, dashed_stroke };

} // namespace rip
