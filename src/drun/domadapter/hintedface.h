// The engine's own reading of a font, which fits glyphs to the pixels as the font's hints say.
#pragma once

#include "dom/domtypes.h"
#include "rip/fonts/program.h"

namespace DIZ::domadapter {

// Returns null for a font that must not be hinted, and for one that the engine can't read. Glyphs go by their indices.
rip::held_face openHintedFace(const shared_ptr<IDOMFont>& font, uint32_t faceIndex);

} // namespace DIZ::domadapter
