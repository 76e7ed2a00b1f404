// Paths as the construction operators of Translator_basic.
#pragma once

#include "rip/graphics/matrix.h"
#include "rip/graphics/pathuse.h"

namespace rip {

class xlat_canvas;
class xlat_text;
struct rip_path;
struct xlat_uses;

// `space` is the matrix in force, relative to the canvas.
// Each line of the text is complete in itself, so a long procedure may be split between any two.
void xlat_put_path(xlat_canvas& canvas, const rip_path* path, const rip_matrix& space, path_use use, xlat_text& out,
                   xlat_uses& uses);

} // namespace rip
