// The source of a font that a document holds as a bare program: Type 1, CFF, or TrueType without its naming tables.
#pragma once

#include "dom/resources/domfontsource.h"

namespace DIZ {

// getStream gives a complete OpenType file, which is made when it is first asked for. Drawing needs none.
class IDOMFontSourceFromProgram : public IDOMFontSource {
public:
    // The bare program. Its glyphs have the same numbers as those of the complete file.
    virtual const shared_ptr<IDOMFontSource>& getProgram() const = 0;
    virtual bool hasTrueTypeOutlines() const = 0;
};

} // namespace DIZ
