// Paints content that has no colours of its own: the cell of an uncoloured pattern, an uncoloured Type 3 glyph.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// Every fill and stroke becomes one brush; a stencil keeps its mask and is painted with that brush.
class IUncolouredTilingColourApplicator : public ITransform {
public:
    static shared_ptr<IUncolouredTilingColourApplicator> create(const shared_ptr<IDrunVexa>& root,
                                                                const shared_ptr<DIZ::IDOMColor>& color,
                                                                const shared_ptr<IAbort>& abort = nullptr);
    // The brush lies in the space that the state's matrix maps to, wherever the marks are.
    static shared_ptr<IUncolouredTilingColourApplicator> createForBrush(const shared_ptr<IDrunVexa>& root,
                                                                        const shared_ptr<DIZ::IDOMBrush>& brush,
                                                                        const shared_ptr<IAbort>& abort = nullptr);
};

} // namespace DrunVexa
