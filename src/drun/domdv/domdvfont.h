// A font of the document as runs of glyphs in the page model need it.
#pragma once

#include "drun/domdv/domdvopentype.h"
#include "drun/domdv/domdvtounicode.h"

#include "controller/values/geometry.h"
#include "dom/nodes/domglyph.h"
#include "rip/pdf/fonts.h"

#include <array>
#include <bitset>

namespace DrunVexa {

using DIZ::IEDLClassFactory;

class CDomDevice;

class CDomDvFont : public DIZ::IRCObject {
public:
    using Character = rip::pdf_font_data::character;

    CDomDvFont(CDomDevice& device, const rip::pdf_font_data& font, rip::ps_value dictionary);
    ~CDomDvFont() override;

    // Null: there is no program that the page model could take over.
    const shared_ptr<DIZ::IDOMFont>& getDOMFont() const { return m_own.font; }
    // For the characters that a substitute lacks.
    const shared_ptr<DIZ::IDOMFont>& getFallbackFont(CDomDevice& device, const rip::pdf_font_data& font);
    // The glyph that shows a character, in the DOM font or the fallback. Nothing: there is none, not even a blank one.
    std::optional<uint16_t> useGlyph(const rip::pdf_font_data& font, const Character& character);
    // Empty when nobody knows.
    CEDLU32String getUnicode(uint32_t code, uint32_t cid);

    // ----- Type 3
    const DIZ::Matrix& getFontMatrix() const { return m_matrix; }
    // True the first time: the glyph is to be captured.
    bool needsGlyph(uint32_t code);
    void addGlyph(uint32_t code, DIZ::IDOMGlyph::Data data, const shared_ptr<DIZ::IDOMNode>& content);
    // Whether the page model has the character.
    bool hasGlyph(const rip::pdf_font_data& font, uint32_t code);
    // Colours and transparency that a glyph sets take the place of the text's from there on. A run can't say that, so
    // the engine draws such a glyph where it stands.
    bool isDrawnInPlace(uint8_t code) const { return m_drawnInPlace[code]; }

private:
    struct CFace {
        shared_ptr<DIZ::IDOMFont> font;
        shared_ptr<CDocumentFontSource> source;
        std::vector<bool> used; // by glyph: the source knows of it
    };

    void readDescription(CDomDevice& device, const rip::ps_dict& dictionary);
    void readEncoding(CDomDevice& device, const rip::pdf_font_data& font, const rip::ps_dict* dictionary);
    void readDifferences(CDomDevice& device, const rip::ps_dict& encoding);
    char32_t characterOf(rip::ps_value name) const;
    void nameCode(size_t code, rip::ps_value name);
    CFace makeFace(CDomDevice& device, const rip::pdf_font_data& font, const rip::font_record& record);
    CDocumentFontSource::ListCharacters makeCharacterList(const rip::pdf_font_data& font);
    void makeType3Font(CDomDevice& device, const rip::pdf_font_data& font, const rip::ps_dict* dictionary);

    rip::rip_context* const m_context;
    IEDLClassFactory* const m_factory;
    CFontDescription m_description;
    CFace m_own, m_fallback;

    shared_ptr<CDomDvToUnicode> m_toUnicode; // or null
    // From CIDs to Unicode, or null. It is read when ToUnicode first has no answer.
    std::optional<std::shared_ptr<const rip::code_map>> m_collection;
    std::array<char32_t, 256> m_characters{}; // of simple fonts, by their glyphs' names; 0: unknown

    shared_ptr<DIZ::IDOMType3Font> m_type3; // the DOM font, or null
    DIZ::Matrix m_matrix;
    std::vector<DIZ::CEDLString> m_glyphNames;            // by code
    std::bitset<256> m_captured, m_known, m_drawnInPlace; // by code: the glyph was asked for, or is in the font
};

} // namespace DrunVexa
