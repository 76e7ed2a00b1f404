// Paths as the construction operators of Translator_basic.
#pragma once

#include "rip/graphics/matrix.h"

namespace rip {

class xlat_canvas;
class xlat_text;
struct rip_path;
struct xlat_uses;

// `space` is the matrix in force, relative to the canvas. For a `dashed` path each subpath keeps its starting point.
// Each line of the text is complete in itself, so a long procedure may be split between any two.
void xlat_put_path(xlat_canvas& canvas, const rip_path* path, const rip_matrix& space, bool dashed, xlat_text& out,
                   xlat_uses& uses);

} // namespace rip
