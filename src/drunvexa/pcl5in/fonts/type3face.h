// The base of the faces whose glyphs are drawn content. A glyph has the number of its character.
#pragma once

#include "drunvexa/pcl5in/fonts/font.h"
#include "drunvexa/pclfonts/type3builder.h"

namespace DrunVexa::pcl5 {

// Answers every question about a glyph from one Type 3 builder, m_glyphs, which derived classes
// can reach. The number that mapCharacter returns as the glyph is the character itself, and
// getGlyphBounds takes the same number as its index. A character the builder doesn't know gives a
// default Pcl5Character or an empty rectangle, not an error. The text path plays no part.
class CPcl5Type3Face : public IPcl5UnderlyingFont {
public:
    CPcl5Type3Face(const shared_ptr<IDrunVexa>& root, const Pcl5FaceInfo& info)
        : IPcl5UnderlyingFont(info), m_root(root), m_glyphs(root) {}

    Pcl5Character mapCharacter(uint16_t character, eTextPath) override {
        const DIZ::IDOMGlyph* glyph = m_glyphs.findGlyph(character);
        if (!glyph)
            return {};
        Pcl5Character found{.hasGlyph = true, .glyph = character, .advance = glyph->getAdvance()};
        glyph->getSingleCharacter(found.text);
        return found;
    }
    Rect getGlyphBounds(uint16_t index) override {
        const DIZ::IDOMGlyph* glyph = m_glyphs.findGlyph(index);
        return glyph ? glyph->getGlyphBounds() : DIZ::emptyRect;
    }
    shared_ptr<DIZ::IDOMFont> getDOMFont() override { return m_glyphs.getDOMFont(); }
    void completeDOMFont() override { m_glyphs.complete(); }

protected:
    shared_ptr<IDrunVexa> m_root;
    CType3Builder m_glyphs;
};

} // namespace DrunVexa::pcl5
