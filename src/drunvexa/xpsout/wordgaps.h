// Blanks for text whose words are parted by gaps only, as TeX sets it.
#pragma once

#include "common/support/glyphsclusters.h"

namespace DIZ {
class IDOMGlyphs;
class IFontLibrary;
} // namespace DIZ

namespace DrunVexa {

// Returns the run's clusters with a blank glyph in each gap between two words, so that a search of its characters finds
// phrases. The other glyphs stay where they are. Returns null if there is nothing to add.
DIZ::shared_ptr<DIZ::IGlyphsClusters> fillWordGaps(DIZ::IFontLibrary& library, const DIZ::IDOMGlyphs& run);

} // namespace DrunVexa
