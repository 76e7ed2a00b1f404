// These functions tell whether drawing needs compositing, or whether each mark simply covers what lies beneath it.
#pragma once

#include "dom/domtypes.h"

#include <functional>

namespace DrunVexa {
class IOptionalContentDetails;
}

namespace DIZ {

// Returns true if isVisible answers false for the node's layers. Neither it nor anything below it is drawn then.
bool isInHiddenLayer(IDOMNode& node, const std::function<bool(const DrunVexa::IOptionalContentDetails&)>& isVisible);
// Tells whether the node itself is composited, whatever it holds. An opacity of 0 counts only with `knockout`.
bool isCompositedNode(IEDLClassFactory* factory, IDOMNode& node, bool knockout);
// Tells whether the node itself lets something shine through. Other than isCompositedNode, it leaves out the groups
// that merely turn opaque colours gray.
bool isTranslucentNode(IEDLClassFactory* factory, IDOMNode& node, bool knockout);
// True for a path or a text run that overprints.
bool overprints(IDOMNode& node);
// Looks at the node and all that it is drawn with, but not at invisible text, nor at layers for which isVisible answers
// false. For a whole page, isCompositedPage gives a closer answer.
bool hasTransparency(IEDLClassFactory* factory, IDOMNode& node,
                     const std::function<bool(const DrunVexa::IOptionalContentDetails&)>& isVisible = {});
// This is the same test for writers: the glyphs of Type 3 fonts count, and an opacity of 0 counts only within a
// knockout group.
bool checkNodeForTransparency(IEDLClassFactory* factory, IDOMNode& node, bool knockout = false);
// True if painting with the brush lets something shine through.
bool checkBrushForTransparency(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush);
bool hasTransparentStops(const IDOMGradientBrush& brush);

} // namespace DIZ
