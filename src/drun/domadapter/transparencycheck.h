// Whether drawing needs compositing, or each mark simply covers what lies beneath it.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

// The node and all that it is drawn with. Found once for a page: see CPageContext::hasTransparency.
bool hasTransparency(IEDLClassFactory* factory, IDOMNode& node);
// The same for writers: the glyphs of Type 3 fonts count, invisible text doesn't, and an opacity of 0 only within a
// knockout group.
bool checkNodeForTransparency(IEDLClassFactory* factory, IDOMNode& node, bool knockout = false);
// Whether painting with the brush lets something shine through.
bool checkBrushForTransparency(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush);
bool hasTransparentStops(const IDOMGradientBrush& brush);
// Whether the node or anything below it blends otherwise than normally.
bool hasBlendModes(IDOMNode& node);

} // namespace DIZ
