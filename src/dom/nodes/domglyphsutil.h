// The placement of a run's glyphs, and what is told when some can't be drawn.
#pragma once

#include "dom/nodes/domglyphs.h"

namespace DIZ {

// Reports that some characters of the font are damaged. Each font counts once, also if the engine has told of it when
// it read the page.
void reportDamagedGlyphs(const IDOMFont& font);

// Returns the matrix that maps a glyph's outline (in ems, with y up) into the run's space, for the pen at that point.
Matrix getGlyphMatrix(const IDOMGlyph::Data& glyph, const Point& pen, double emSize, bool sideways,
                      IDOMGlyphs::eStyleSimulation styleSimulations);

} // namespace DIZ
