// Shortens the long paths beneath a picture. A map can have lines of a million points, of which each of its hundreds of
// translucent labels shows a few.
#pragma once

#include "dom/nodes/dompage.h"

namespace DrunVexa {

// Takes points out of the page's long paths that don't change how this rectangle of it looks.
void shortenLongPaths(DIZ::IEDLClassFactory* factory, DIZ::IDOMFixedPage& page, const DIZ::Rect& shown);

} // namespace DrunVexa
