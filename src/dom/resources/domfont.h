// The font of a glyph run.
#pragma once

#include "dom/resources/domfontsource.h"

namespace DIZ {

enum eFontType : int32_t { eFontOpenType = 1, eFontType3 = 2 };

// A font is a source, too: of its own data.
class IDOMFont : public IDOMFontSource {
public:
    virtual eFontType getFontType() const = 0;
    virtual shared_ptr<IDOMFontSource> getFontSource() const = 0; // throws errBadFont without one
    virtual void setFontSource(const shared_ptr<IDOMFontSource>& source) = 0;
};

} // namespace DIZ
