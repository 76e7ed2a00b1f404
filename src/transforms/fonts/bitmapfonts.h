// Real fonts in place of those whose glyphs are bitmaps.
#pragma once

#include "controller/text/edlstring.h"
#include "controller/values/edlcache.h"
#include "dom/domtypes.h"

#include <map>

namespace DIZ {
class IDOMFont;
class IDOMGlyphs;
class IDOMType3Font;
class IEDLClassFactory;
} // namespace DIZ

namespace DrunVexa {

using DIZ::shared_ptr;

// Much text from printer drivers and of older TeX documents has such fonts. As a picture, each letter would be moved to
// whole pixels and grow by a part of one. So the font gets outlines that follow the edges of the dots. Any thread may
// call it.
class CBitmapFonts {
public:
    explicit CBitmapFonts(DIZ::IEDLClassFactory* factory) : m_factory(factory) {}

    // Returns the run with a font of outlines, or null if one of its glyphs is anything else than a bitmap.
    shared_ptr<DIZ::IDOMGlyphs> convert(DIZ::IDOMGlyphs& run);

private:
    struct CFont {
        shared_ptr<DIZ::IDOMFont> font; // It is null if no glyph is a bitmap.
        double em = 1;                  // in ems of the Type 3 font
        std::map<uint16_t, uint16_t> glyphs;
    };

    CFont findFont(const DIZ::IDOMType3Font& font);
    CFont makeFont(const DIZ::IDOMType3Font& font) const;

    DIZ::IEDLClassFactory* const m_factory;
    DIZ::CEDLCache<CFont> m_fonts{0, 200};
};

} // namespace DrunVexa
