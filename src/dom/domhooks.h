// The services that the page model needs from the folders above it. The SDK's root installs them when it is created;
// until then an operation that needs one throws errUnsupported.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

struct CDOMHooks {
    // Repaints the content of an uncoloured pattern in the pattern's colour. It may change and return the same node.
    shared_ptr<IDOMNode> (*applyPatternColor)(IEDLClassFactory* root, const shared_ptr<IDOMNode>& content,
                                              const shared_ptr<IDOMColor>& color) = nullptr;
    // Returns true if the backdrop can show through what the brush paints.
    bool (*checkBrushForTransparency)(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush) = nullptr;
    shared_ptr<IDOMFontOpenType> (*findFontByName)(IEDLClassFactory* root, const CEDLString& name,
                                                   uint32_t& faceIndex) = nullptr;
};
extern CDOMHooks domHooks;

// Finds an installed font by its PostScript name or full name, and sets faceIndex to its place in a font collection.
// The factory must be the SDK's root. Throws errFontNotFound.
shared_ptr<IDOMFontOpenType> findFontByName(IEDLClassFactory* factory, const CEDLString& name, uint32_t& faceIndex);

} // namespace DIZ
