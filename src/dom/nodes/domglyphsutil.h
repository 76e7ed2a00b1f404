// The placement of a run's glyphs, and what is told when some can't be drawn.
#pragma once

#include "dom/nodes/domglyphs.h"

#include "controller/losses.h"

namespace DIZ {

// It is reported of the font.
inline constexpr CLossKind lossDamagedGlyphs{"font has damaged characters, which were left out or drawn in part",
                                             "fonts have damaged characters, which were left out or drawn in part"};

// Returns the matrix that maps a glyph's outline (in ems, with y up) into the run's space, for the pen at that point.
Matrix getGlyphMatrix(const IDOMGlyph::Data& glyph, const Point& pen, double emSize, bool sideways,
                      IDOMGlyphs::eStyleSimulation styleSimulations);

} // namespace DIZ
