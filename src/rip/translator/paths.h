// Paths as the construction operators of Translator_basic.
#pragma once

#include "rip/graphics/matrix.h"

namespace rip {

class xlat_canvas;
class xlat_text;
struct rip_path;
struct xlat_uses;

// `space`: the matrix in force, relative to the canvas. `dashed`: it matters where subpaths begin. Each line of the
// text is complete in itself.
void xlat_put_path(xlat_canvas& canvas, const rip_path* path, const rip_matrix& space, bool dashed, xlat_text& out,
                   xlat_uses& uses);

} // namespace rip
