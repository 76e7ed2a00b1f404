// Gives every glyph of a TrueType font a PostScript name.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// Fonts that already have glyph names, symbol fonts, CJK fonts and very large fonts stay as they are.
class ITrueTypeGlyphNamerTransform : public ITransform {
public:
    static shared_ptr<ITrueTypeGlyphNamerTransform> create(const shared_ptr<IDrunVexa>& root,
                                                           const shared_ptr<IAbort>& abort = nullptr);
    // Leaves the fonts of PDF documents alone, so that they keep their kind and their descriptors when written.
    virtual void setKeepDocumentFonts(bool keep) = 0;
};

} // namespace DrunVexa
