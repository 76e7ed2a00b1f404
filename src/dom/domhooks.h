// What the page model calls in folders above it. Their set-up fills these in; until then a call throws errUnsupported.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

struct CDOMHooks {
    // Gives every colour in the content of an uncoloured pattern the pattern's colour. May answer the same node.
    shared_ptr<IDOMNode> (*applyPatternColor)(IEDLClassFactory* root, const shared_ptr<IDOMNode>& content,
                                              const shared_ptr<IDOMColor>& color, bool flag) = nullptr;
    // Whether painting with the brush lets something shine through.
    bool (*checkBrushForTransparency)(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush) = nullptr;
};
extern CDOMHooks domHooks;

} // namespace DIZ
