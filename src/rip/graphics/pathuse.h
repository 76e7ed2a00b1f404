// What a path is written for, in a document of another language.
#pragma once

#include <cstdint>

namespace rip {

// In a dashed stroke each subpath keeps its starting point.
enum class path_use : uint8_t { fill, solid_stroke, dashed_stroke };

struct rip_path;
// True if the paths are one outline that has come into device space through two matrices: its points may differ by
// rounding.
bool path_alike(const rip_path* a, const rip_path* b);

} // namespace rip
