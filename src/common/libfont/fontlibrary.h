// What glyphs look like and how far they advance: one service for each class factory.
#pragma once

#include "dom/resources/domfontsource.h"
#include "dom/nodes/domglyphs.h"

#include "common/libfont/glyphname.h"
#include "controller/values/edlbuffer.h"

namespace DIZ {

struct CPlainGlyphs;

struct CGlyphBitmap {
    CEDLBuffer bytes; // Each pixel is a bit, the leftmost being the highest. The rows run from the top down.
    uint32_t pitch = 0;
    int32_t left = 0; // The left column lies this far to the right of the origin.
    int32_t top = 0;  // The top row lies this far above the baseline.
    uint32_t width = 0;
    uint32_t rows = 0;
};

// Any thread may call it. A font is known by its source, or by itself for a Type 3 font; fonts with equal sources share
// what was read of them. Lengths are in font units, those of glyph records in ems.
// Type 3 fonts have metrics, a box and characters; the rest throws errUndefined for them.
class IFontLibrary : public IEDLObject {
public:
    static constexpr CClassID classID{0x46a0e2f1, 0x7b1d4c58, 0x93ce0a6d, 0x2f80b7d4};
    // Returns the factory's library, and throws if it has none.
    static shared_ptr<IFontLibrary> create(IEDLClassFactory* factory);

    virtual void clearFaceCache() = 0;

    // Returns a record for each glyph, in the order of the text. Plain glyphs stand for the run's two strings.
    virtual CEDLVector<IDOMGlyph::Data> makeFlattenedGlyphs(const IDOMGlyphs::Data& run,
                                                            const CPlainGlyphs* plain = nullptr) = 0;
    // Returns the bounds of the glyphs in the run's own space, without clip or transform.
    // If `glyphs` is given, it gets what makeFlattenedGlyphs would return.
    virtual Rect getGlyphsBounds(const IDOMGlyphs::Data& run, CEDLVector<IDOMGlyph::Data>* glyphs = nullptr,
                                 const CPlainGlyphs* plain = nullptr) = 0;
    // Throws errInvalidGlyphs when text, indices and font don't fit together.
    virtual void validateGlyphs(const IDOMGlyphs::Data& run) = 0;

    using Font = shared_ptr<IDOMFontSource>;
    virtual uint32_t getUnitsPerEm(const Font& font, uint32_t faceIndex) = 0;
    virtual uint16_t getNumGlyphs(const Font& font, uint32_t faceIndex) = 0;
    virtual CDOMIntRect getFontBBox(const Font& font, uint32_t faceIndex) = 0; // The box has y up.
    virtual int32_t getLineHeight(const Font& font, uint32_t faceIndex) = 0;
    virtual void getAscenderDescender(const Font& font, uint32_t faceIndex, int32_t& ascender, int32_t& descender) = 0;
    virtual IDOMGlyph::Data getGlyphMetrics(const Font& font, uint32_t faceIndex, uint16_t glyph) = 0;
    // Returns the metrics of a sideways run, with the offsets that put the glyph's top centre on the baseline.
    virtual IDOMGlyph::Data getSidewaysMetrics(const Font& font, uint32_t faceIndex, uint16_t glyph) = 0;
    // The outline is in ems with y up, and is filled by the nonzero rule. It is shared, so leave it as it is.
    virtual shared_ptr<IDOMPathGeometry> getGlyphOutline(const Font& font, uint32_t faceIndex, uint16_t glyph) = 0;
    virtual CGlyphBitmap getGlyphBitmap(const Font& font, uint32_t faceIndex, uint16_t glyph, double pixelWidth,
                                        double pixelHeight, double emboldening) = 0;
    virtual bool hasGlyphNames(const Font& font, uint32_t faceIndex) = 0;
    virtual void getFontNames(const Font& font, uint32_t faceIndex, CEDLString& postScriptName,
                              CEDLString& fullName) = 0;
    // Returns 0 if the font has no glyph for the character.
    virtual uint16_t getGlyphForUnicode(const Font& font, uint32_t faceIndex, uint32_t codePoint) = 0;
    virtual bool isGlyphHintable(const Font& font, uint32_t faceIndex, uint16_t glyph) = 0;

    // Returns the same object for the same name.
    virtual shared_ptr<IDOMGlyphName> getGlyphName(const CEDLString& name) = 0;
};

// Makes the font library known to the factory, which keeps one.
void registerFontLibrary(IEDLClassFactory& factory);

} // namespace DIZ
