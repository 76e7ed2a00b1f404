// Searches through everything that a node is drawn with.
#pragma once

#include "dom/domtypes.h"

#include <functional>

namespace DIZ {

// Returns true if the test holds for the node or for one below it: among its descendants, in forms, in the content of
// brushes or in the glyphs of Type 3 fonts. The search stops at the first match.
bool containsNode(IDOMNode& root, const std::function<bool(IDOMNode&)>& test);

// Returns the node's opacity mask, or null if it has none or is of a kind that can't have one.
shared_ptr<IDOMBrush> getOpacityMaskOf(const IDOMNode& node);

// Returns true if something in the tree is painted with more than one plain colour: an image, a shading or a pattern.
bool showsPictures(IDOMNode& root);

} // namespace DIZ
