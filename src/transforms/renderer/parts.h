// Copies of what a picture shows.
#pragma once

#include "dom/nodes/domnode.h"

namespace DrunVexa {

bool overlap(DIZ::Rect a, const DIZ::Rect& b);

// Appends a copy of the parts of the node that lie in the rectangle. All of a page is often in one group or form, and
// there may be thousands of pictures. toPage leads from the node's parent to the rectangle's space.
void copyParts(DIZ::IEDLClassFactory* factory, DIZ::IDOMNode& node, const DIZ::Matrix& toPage, const DIZ::Rect& rect,
               DIZ::IDOMNode& target);

} // namespace DrunVexa
