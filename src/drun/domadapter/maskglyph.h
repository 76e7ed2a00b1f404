// Type 3 glyphs that are one bitmap, as most text from printer drivers is. Their outlines follow the edges of their
// dots, so the engine can draw and keep them like the glyphs of any other font.
#pragma once

#include "dom/domcompactgeometry.h"

#include <optional>

namespace DIZ {
class IDOMGlyph;
}

namespace DIZ::domadapter {

// Moves, lines and closes in glyph space, to be filled by the non-zero rule; none for a blank glyph. No list at all for
// a glyph that has colours or other content, or whose bitmap is damaged or very large.
std::optional<CDOMPointsList> traceMaskGlyph(IEDLClassFactory* factory, const IDOMGlyph& glyph);

} // namespace DIZ::domadapter
