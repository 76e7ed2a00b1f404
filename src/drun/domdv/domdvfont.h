// A font of the document as runs of glyphs in the page model need it.
#pragma once

#include "drun/domdv/domdvtounicode.h"

#include "controller/geometry.h"
#include "dom/domglyph.h"
#include "rip/kernel/value.h"

#include <array>
#include <bitset>

namespace rip {
class pdf_font_data;
struct ps_dict;
} // namespace rip

namespace DrunVexa {

using DIZ::IEDLClassFactory;
using DIZ::shared_ptr;

class CDomDevice;

class CDomDvFont : public DIZ::IRCObject {
public:
    CDomDvFont(CDomDevice& device, const rip::pdf_font_data& font, rip::ps_value dictionary);
    ~CDomDvFont() override;

    // Null: there is no program that the page model could take over.
    const shared_ptr<DIZ::IDOMFont>& getDOMFont() const { return m_font; }
    // For the characters that a substitute lacks.
    const shared_ptr<DIZ::IDOMFont>& getFallbackFont(CDomDevice& device, const rip::pdf_font_data& font);
    // ----- Type 3
    const DIZ::Matrix& getFontMatrix() const { return m_matrix; }
    // True the first time: the glyph is to be captured. Coloured ones are never added.
    bool needsGlyph(uint32_t code);
    void addGlyph(uint32_t code, DIZ::IDOMGlyph::Data data, const shared_ptr<DIZ::IDOMNode>& content);
    // Whether the page model can show the character.
    bool hasGlyph(const rip::pdf_font_data& font, uint32_t code);

    // Empty when nobody knows.
    CEDLU32String getUnicode(uint32_t code) const;

private:
    void readEncoding(CDomDevice& device, const rip::pdf_font_data& font, const rip::ps_dict* dictionary);

    void readDifferences(CDomDevice& device, const rip::ps_dict& encoding);
    void makeType3Font(CDomDevice& device, const rip::pdf_font_data& font, const rip::ps_dict* dictionary);

    IEDLClassFactory* const m_factory;
    shared_ptr<DIZ::IDOMFont> m_font, m_fallback;
    shared_ptr<DIZ::IDOMType3Font> m_type3; // the same font, or null
    DIZ::Matrix m_matrix;
    std::bitset<256> m_captured, m_known;     // codes: their glyph was asked for; the font has it
    shared_ptr<CDomDvToUnicode> m_toUnicode;  // or null
    std::array<char32_t, 256> m_characters{}; // of simple fonts, by their glyphs' names; 0: unknown
};

} // namespace DrunVexa
