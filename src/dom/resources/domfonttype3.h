// Fonts whose glyphs are drawn content.
#pragma once

#include "dom/resources/domfont.h"

namespace DIZ {

class IDOMType3Font : public IDOMFont {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<DrunVexa::IPDFDictionary> dictionary; // The dictionary has /FontMatrix and /FontBBox.
        IEDLClassFactory* factory = nullptr;
    };

    virtual void addGlyph(const shared_ptr<IDOMGlyph>& glyph) = 0;
    virtual CEDLVector<shared_ptr<IDOMGlyph>> getGlyphs() const = 0;
    virtual uint32_t getGlyphCount() const = 0;
    virtual void clearGlyphs() = 0;
    // The getters throw errType3GlyphNotFound for a glyph that the font doesn't have.
    virtual bool hasGlyphForID(uint16_t id) const = 0;
    virtual bool hasGlyphForCharacter(char32_t character) const = 0;
    virtual bool hasGlyphForName(const shared_ptr<IDOMGlyphName>& name) const = 0;
    virtual shared_ptr<IDOMGlyph> getGlyphForID(uint16_t id) const = 0;
    virtual shared_ptr<IDOMGlyph> getGlyphForCharacter(char32_t character) const = 0;
    virtual shared_ptr<IDOMGlyph> getGlyph(const CEDLString& name) const = 0;
    virtual shared_ptr<DrunVexa::IPDFDictionary> getDictionary() const = 0;
    virtual uint64_t getIdentity() const = 0;
    virtual Rect getBBox() const = 0;

    // Returns the font that has this identity, or null if it no longer exists. Engines keep identities rather than
    // fonts, because their caches outlive pages.
    static shared_ptr<IDOMType3Font> find(uint64_t identity);
};

} // namespace DIZ
