// The placement of a run's glyphs.
#pragma once

#include "dom/nodes/domglyphs.h"

namespace DIZ {

// Returns the matrix that maps a glyph's outline (in ems, with y up) into the run's space, for the pen at that point.
Matrix getGlyphMatrix(const IDOMGlyph::Data& glyph, const Point& pen, double emSize, bool sideways,
                      IDOMGlyphs::eStyleSimulation styleSimulations);

} // namespace DIZ
