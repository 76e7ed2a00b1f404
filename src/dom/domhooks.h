// What the page model calls in folders above it. Their set-up fills these in; until then a call throws errUnsupported.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

struct CDOMHooks {
    // Gives every colour in the content of an uncoloured pattern the pattern's colour. May answer the same node.
    shared_ptr<IDOMNode> (*applyPatternColor)(IEDLClassFactory* root, const shared_ptr<IDOMNode>& content,
                                              const shared_ptr<IDOMColor>& color) = nullptr;
    // Whether painting with the brush lets something shine through.
    bool (*checkBrushForTransparency)(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush) = nullptr;
    shared_ptr<IDOMFontOpenType> (*findFontByName)(IEDLClassFactory* root, const CEDLString& name,
                                                   uint32_t& faceIndex) = nullptr;
};
extern CDOMHooks domHooks;

// An installed font, by its PostScript name or its full name. The factory must be the SDK's root. Throws
// errFontNotFound; faceIndex is the font's place in a collection.
shared_ptr<IDOMFontOpenType> findFontByName(IEDLClassFactory* factory, const CEDLString& name, uint32_t& faceIndex);

} // namespace DIZ
