// These functions tell whether drawing needs compositing, or whether each mark simply covers what lies beneath it.
#pragma once

#include "dom/domtypes.h"

#include <functional>

namespace DrunVexa {
class IOptionalContentDetails;
}

namespace DIZ {

// Looks at the node and all that it is drawn with, but not at invisible text, nor at layers for which isVisible answers
// false. This is done once for a page: see CPageContext::hasTransparency.
bool hasTransparency(IEDLClassFactory* factory, IDOMNode& node,
                     const std::function<bool(const DrunVexa::IOptionalContentDetails&)>& isVisible = {});
// This is the same test for writers: the glyphs of Type 3 fonts count, and an opacity of 0 counts only within a
// knockout group.
bool checkNodeForTransparency(IEDLClassFactory* factory, IDOMNode& node, bool knockout = false);
// True if painting with the brush lets something shine through.
bool checkBrushForTransparency(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush);
bool hasTransparentStops(const IDOMGradientBrush& brush);

} // namespace DIZ
