// Tells whether a page has to be composited, or whether each of its marks simply covers what lies beneath it.
#pragma once

#include "controller/values/geometry.h"
#include "dom/domtypes.h"

#include <functional>

namespace DrunVexa {
class IOptionalContentDetails;
}

namespace DIZ {

// Compositing can change the colours of opaque marks, so it must not depend on translucent ones that nobody sees: those
// outside `shown` or their clips, and those in layers for which isVisible answers false. A mark shows if it touches a
// pixel that its clip touches, too. With showsOverprint, a page is also composited for marks that overprint within an
// isolated or knockout group, since otherwise they would overprint more than such a group shows them.
bool isCompositedPage(IEDLClassFactory* factory, IDOMFixedPage& page, const Rect& shown, const Matrix& toPixels,
                      const std::function<bool(const DrunVexa::IOptionalContentDetails&)>& isVisible = {},
                      bool showsOverprint = false);

} // namespace DIZ
