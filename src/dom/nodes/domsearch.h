// Looks through all that a node is drawn with.
#pragma once

#include "dom/domtypes.h"

#include <functional>

namespace DIZ {

// Whether the test holds for the node or for one below it: among its children, in forms, in the content of brushes or
// in the glyphs of Type 3 fonts. Stops at the first.
bool containsNode(IDOMNode& root, const std::function<bool(IDOMNode&)>& test);

// Null also for the kinds of node that have none.
shared_ptr<IDOMBrush> getOpacityMaskOf(const IDOMNode& node);

} // namespace DIZ
