// Splits the triangles and patches of a mesh whose colours are about to be converted.
#pragma once

#include "dom/paint/dommeshshading.h"

namespace DIZ {

// Between its vertices a mesh blends colours along straight lines, and a conversion bends these. So triangles and
// patches are split where the converted corners alone would show other colours in between. Their colours stay those of
// the source. Data and entries are left alone if nothing needs to be split.
void refineMesh(IDOMShadingPatternType4567Brush::Data& data, IDOMShadingPatternType4567Brush::MeshEntries& entries,
                const IDOMColorSpace& target, const ConvertColorValues& convert);

} // namespace DIZ
