// Fonts whose glyphs are bitmaps or other drawings, as Type 3 fonts of the page model.
#pragma once

#include "drunvexa/idrunvexa.h"

#include "dom/resources/domfonttype3.h"
#include "dom/nodes/domglyph.h"

#include <map>
#include <span>

namespace DrunVexa {

// A bitmap is measured in dots, as the job gives it.
struct CCharacterBitmap {
    int32_t left = 0; // This many dots lie between the origin and the first column.
    int32_t top = 0;  // The first row lies this many dots above the origin.
    uint16_t width = 0;
    uint16_t height = 0;
    // The rows come from the top down. Each has whole bytes, in which 1 is ink. They are borrowed.
    std::span<const uint8_t> rows;

    size_t getRowBytes() const { return (width + 7u) / 8; }
    size_t getByteCount() const { return getRowBytes() * height; }
};

struct CGlyphIdentity {
    uint16_t index = 0;
    char32_t character = ' ';
    CEDLString name = {}; // An empty name stands for "id" and the index.
};

// The content, which may be null, is in ems with y up and takes the colour of the text.
shared_ptr<DIZ::IDOMGlyph> createDrawnGlyph(DIZ::IEDLClassFactory* factory, const CGlyphIdentity& identity,
                                            double advance, const shared_ptr<DIZ::IDOMNode>& content);
// The orientation is that of the font's header, 0 to 3. A dot measures dotSize ems. Throws errFontProcessing when the
// bitmap has too few bytes.
shared_ptr<DIZ::IDOMGlyph> createBitmapGlyph(DIZ::IEDLClassFactory* factory, const CGlyphIdentity& identity,
                                             double advance, const CCharacterBitmap& bitmap, uint8_t orientation = 0,
                                             DIZ::Point dotSize = {1, 1});

// Keeps the glyphs of a font by their indices. getDOMFont returns a font of the glyphs that are there, which takes new
// glyphs until `complete` freezes it. After that, and when a glyph is replaced or removed, the next getDOMFont starts
// another font. Such a font always has a glyph 0, which is empty if none was set. The class isn't thread-safe.
class CType3Builder {
public:
    explicit CType3Builder(const shared_ptr<IDrunVexa>& root) : m_root(root) {}
    // The copy shares the glyphs with the original, but no font.
    CType3Builder(const CType3Builder& other) : m_root(other.m_root), m_glyphs(other.m_glyphs), m_box(other.m_box) {}
    CType3Builder& operator=(const CType3Builder&) = delete;

    void setGlyph(const shared_ptr<DIZ::IDOMGlyph>& glyph);
    void removeGlyph(uint16_t index);
    // Returns null if there is no such glyph.
    DIZ::IDOMGlyph* findGlyph(uint16_t index) const;

    const shared_ptr<DIZ::IDOMType3Font>& getDOMFont();
    // Call this before a page that uses the font is handed out.
    void complete() { m_frozen = true; }

private:
    void addToDOMFont(shared_ptr<DIZ::IDOMGlyph> glyph);
    void writeBox();

    shared_ptr<IDrunVexa> m_root;
    std::map<uint16_t, shared_ptr<DIZ::IDOMGlyph>> m_glyphs;
    DIZ::Rect m_box = DIZ::emptyRect; // The box holds all glyphs that were ever set.

    shared_ptr<DIZ::IDOMType3Font> m_font; // It is null until somebody asks.
    bool m_frozen = false;
    std::map<CEDLString, uint32_t> m_nameCounts; // These count the glyphs of m_font that share a name.
};

} // namespace DrunVexa
