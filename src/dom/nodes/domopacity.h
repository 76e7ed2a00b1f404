// What is painted, but wholly transparent.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

class IDOMBrush;
class IDOMGlyphs;

// False for null.
bool isClear(const shared_ptr<IDOMBrush>& brush);
// Programs that draw letters as paths or pictures lay such a run over them, so that the text can be searched.
bool isClear(const IDOMGlyphs& run);

} // namespace DIZ
