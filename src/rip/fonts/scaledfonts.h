// What a font that was made by scalefont or makefont has from the one that was defined.
#pragma once

#include "rip/graphics/matrix.h"

namespace rip {

struct ps_dict;

// Returns the matrix that the font was defined with, before it got its size. The dictionary must be a defined font's.
const rip_matrix& font_defined_matrix(const ps_dict* font);
// Returns the unit of glyph space for a Type 3 font that is written into a document: the power of ten next to the scale
// of that matrix. Readers judge the size of text by the FontMatrix, and a power of ten is written without error.
double font_unit_for_type3(const ps_dict* font);

} // namespace rip
