// The font of a glyph run.
#pragma once

#include "dom/resources/domfontsource.h"

namespace DIZ {

enum eFontType : int32_t { eFontOpenType = 1, eFontType3 = 2 };

// A font is also a font source, which delivers the font's own data.
class IDOMFont : public IDOMFontSource {
public:
    virtual eFontType getFontType() const = 0;
    // Throws errBadFont if the font has no source.
    virtual shared_ptr<IDOMFontSource> getFontSource() const = 0;
    virtual void setFontSource(const shared_ptr<IDOMFontSource>& source) = 0;
};

} // namespace DIZ
