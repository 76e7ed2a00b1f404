// Where a run's glyphs lie.
#pragma once

#include "dom/nodes/domglyphs.h"

namespace DIZ {

// Maps a glyph's outline, in ems with y up, into the run's space. The pen stands at the point.
Matrix getGlyphMatrix(const IDOMGlyph::Data& glyph, const Point& pen, double emSize, bool sideways,
                      IDOMGlyphs::eStyleSimulation styleSimulations);

} // namespace DIZ
