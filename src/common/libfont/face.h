// Faces: what the font library has open of a font.
#pragma once

#include "common/libfont/fontlibrary.h"

#include <ft2build.h>
#include FT_FREETYPE_H

#include <mutex>

namespace DIZ {

class IDOMType3Font;

// Any thread may call a face, and it caches its answers. The operations are those of the font library; the ones that a
// kind of face lacks throw errUndefined.
class CFace : public IRCObject {
public:
    virtual bool hasGlyphNames() { return true; }
    virtual uint32_t getUnitsPerEm() const = 0;
    virtual uint16_t getNumGlyphs() = 0;
    virtual CDOMIntRect getFontBBox() = 0;
    virtual int32_t getLineHeight();
    virtual void getAscenderDescender(int32_t& ascender, int32_t& descender);
    virtual IDOMGlyph::Data getGlyphMetrics(uint16_t glyph, bool sideways) = 0;
    virtual shared_ptr<IDOMPathGeometry> getGlyphOutline(uint16_t glyph);
    virtual CGlyphBitmap getGlyphBitmap(uint16_t glyph, double pixelWidth, double pixelHeight, double emboldening);
    virtual uint16_t getGlyphForUnicode(uint32_t codePoint) = 0;
    virtual void getFontNames(CEDLString& postScriptName, CEDLString& fullName);
    virtual bool isGlyphHintable(uint16_t glyph);
};

// FreeType's own rule: faces are opened and closed one at a time, each face is used by one thread at a time.
struct CFreeTypeLibrary : IRCObject {
    CFreeTypeLibrary();
    ~CFreeTypeLibrary() override;
    std::mutex lock;
    FT_Library handle = nullptr;
};

// Throws when the source holds no font, or no such face.
shared_ptr<CFace> openFreeTypeFace(IEDLClassFactory* factory, const shared_ptr<CFreeTypeLibrary>& library,
                                   const shared_ptr<IDOMFontSource>& source, uint32_t faceIndex);
shared_ptr<CFace> openType3Face(const shared_ptr<IDOMType3Font>& font);

} // namespace DIZ
