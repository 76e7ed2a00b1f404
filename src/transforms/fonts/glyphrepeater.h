// Gives invisible text a font in which no two characters share a glyph.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// Fonts for recognised text often map every character to one empty glyph, from which no reader could tell the text.
class IInvisibleTextUnicodeGlyphRepeater : public ITransform {
public:
    static shared_ptr<IInvisibleTextUnicodeGlyphRepeater> create(const shared_ptr<IDrunVexa>& root,
                                                                 const shared_ptr<IAbort>& abort = nullptr);
};

} // namespace DrunVexa
