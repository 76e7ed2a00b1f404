// Whether drawing needs compositing, or each mark simply covers what lies beneath it.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

// The node and all that it is drawn with. Found once for a page: see CPageContext::hasTransparency.
bool hasTransparency(IEDLClassFactory* factory, IDOMNode& node);
// Whether painting with the brush lets something shine through.
bool checkBrushForTransparency(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush);
bool hasTransparentStops(const IDOMGradientBrush& brush);

} // namespace DIZ
