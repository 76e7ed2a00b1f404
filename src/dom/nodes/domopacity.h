// Tests for content that lets others show through, or is wholly transparent.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

class IDOMBrush;
class IDOMGlyphs;

// Returns the alpha of the one colour that a solid brush or an uncoloured pattern paints with, and 1 for other brushes.
float getColorAlpha(const IDOMBrush& brush);
// Returns true if the brush paints one colour that hides what lies beneath it.
bool isOpaqueColor(const IDOMBrush& brush);
// Returns true if the brush is wholly transparent, and false for null.
bool isClear(const shared_ptr<IDOMBrush>& brush);
// Returns true if the run is wholly transparent. Programs that draw letters as paths or images lay such a run over
// them, so that the text can be searched.
bool isClear(const IDOMGlyphs& run);

} // namespace DIZ
