// Emboldened text. The page model has no such thing, so it is drawn from thickened bitmaps of a scalable font.
#pragma once

#include "drunvexa/pclxlin/pxlfonts.h"

#include "drunvexa/pclfonts/type3builder.h"

namespace DrunVexa {

// An object stands for one font at one size and bold value; its em is one user unit. Glyphs are made when they are
// first mapped.
class CPxlEmboldenedFont : public IPxlFont {
public:
    // The plain font must be complete, and must outlive this one.
    CPxlEmboldenedFont(const shared_ptr<IDrunVexa>& root, IPxlFont& font, double charSize, double boldValue);
    bool isMadeFrom(IPxlFont& font, double charSize, double boldValue) const;

    int32_t getSymbolSet() const override { return m_font.getSymbolSet(); }
    std::optional<CPxlGlyph> mapCharacter(uint16_t code, bool verticalSubstitution) override;
    shared_ptr<DIZ::IDOMFont> getDOMFont() override { return m_glyphs.getDOMFont(); }
    void complete() override { m_glyphs.complete(); }

private:
    shared_ptr<DIZ::IDOMGlyph> makeGlyph(const CPxlGlyph& plain) const;

    const shared_ptr<IDrunVexa> m_root;
    IPxlFont& m_font;
    const shared_ptr<DIZ::IDOMFont> m_outlines;
    const double m_charSize, m_boldValue;
    double m_ascent, m_descent; // Both are in user units.
    CType3Builder m_glyphs;     // The glyphs have the indices of the plain font.
};

} // namespace DrunVexa
