// Paths as the construction operators of Translator_basic.
#pragma once

#include "rip/graphics/matrix.h"

#include <cstdint>

namespace rip {

class xlat_canvas;
class xlat_text;
struct rip_path;
struct xlat_uses;

// In a dashed stroke each subpath keeps its starting point.
enum class xlat_path_use : uint8_t { fill, solid_stroke, dashed_stroke };

// `space` is the matrix in force, relative to the canvas.
// Each line of the text is complete in itself, so a long procedure may be split between any two.
void xlat_put_path(xlat_canvas& canvas, const rip_path* path, const rip_matrix& space, xlat_path_use use,
                   xlat_text& out, xlat_uses& uses);

} // namespace rip
