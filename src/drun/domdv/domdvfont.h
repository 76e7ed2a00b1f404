// A font of the document as runs of glyphs in the page model need it.
#pragma once

#include "drun/domdv/domdvopentype.h"
#include "drun/domdv/domdvtounicode.h"

#include "controller/values/geometry.h"
#include "dom/nodes/domglyph.h"
#include "dom/resources/domfontopentype.h"
#include "rip/pdf/fonts.h"

#include <array>
#include <bitset>
#include <map>

namespace DrunVexa {

using DIZ::IEDLClassFactory;

class CDomDevice;

class CDomDvFont : public DIZ::IRCObject {
public:
    using Character = rip::pdf_font_data::character;
    static constexpr const char32_t* zeroWidthSpace = U"\u200b";

    CDomDvFont(CDomDevice& device, const rip::pdf_font_data& font, rip::ps_value dictionary);
    ~CDomDvFont() override;

    // Returns null if there is no program that the page model could take over.
    const shared_ptr<DIZ::IDOMFont>& getDOMFont() const { return m_own.font; }
    // Returns the DOM font that shows a character. Those that a substitute lacks are in another one.
    const shared_ptr<DIZ::IDOMFont>& getFaceOf(CDomDevice& device, const rip::pdf_font_data& font,
                                               const Character& character);
    // Returns the glyph that shows a character in that font. There may be none, not even a blank one.
    std::optional<uint16_t> useGlyph(const rip::pdf_font_data& font, const Character& character);
    // Returns how far a glyph's marks reach from its origin, in ems. The face is one that getFaceOf has returned.
    double getReach(const shared_ptr<DIZ::IDOMFont>& face, uint16_t glyph);
    // Returns the text that a character stands for, which is empty if nothing in the file tells. Its code has so many
    // bytes.
    CEDLU32String getUnicode(uint32_t code, uint32_t cid, uint8_t bytes);
    // Returns what stands for a character without text: what a substitute shows for it, or where the text of others is
    // known, a blank if it makes no mark, and U+FFFD for a letter of an embedded font, as a blank would part the word,
    // or a zero-width space if the document says that the letter adds nothing to the text. Otherwise returns nothing.
    CEDLU32String getPlaceholder(const rip::pdf_font_data& font, const Character& character);

    // ----- Type 3
    const DIZ::Matrix& getFontMatrix() const { return m_matrix; }
    // Returns true the first time that a code is asked for: its glyph is to be captured then.
    bool needsGlyph(uint32_t code);
    void addGlyph(uint32_t code, DIZ::IDOMGlyph::Data data, const shared_ptr<DIZ::IDOMNode>& content,
                  bool dependsOnPage);
    // Tells whether the page model has a glyph for the code.
    bool hasGlyph(const rip::pdf_font_data& font, uint32_t code);
    // Colours and transparency that a glyph sets take the place of the text's from there on, and one that uses the
    // page's resources may look different on each page. A run can't say that, so the engine draws such a glyph where it
    // stands.
    bool isDrawnInPlace(uint8_t code) const { return m_drawnInPlace[code]; }

private:
    struct CFace {
        shared_ptr<DIZ::IDOMFont> font;
        shared_ptr<CDocumentFontSource> source;
        std::vector<bool> used; // It marks the glyphs that the source has been told of.
    };

    void readDescription(CDomDevice& device, const rip::ps_dict& dictionary);
    void readWidths(const rip::pdf_font_data& font);
    void readEncoding(CDomDevice& device, const rip::pdf_font_data& font, const rip::ps_dict* dictionary);
    using Characters = std::array<char32_t, 256>; // The codes that tell no character have 0.
    void readDifferences(CDomDevice& device, const rip::ps_dict& encoding, const Characters& ofProgram);
    char32_t characterOf(rip::ps_value name) const;
    CEDLU32String getSubstituteText(const rip::pdf_font_data& font, const Character& character) const;
    void setCharacters(size_t code, rip::ps_value name);
    void nameCode(size_t code, rip::ps_value name, char32_t ofProgram);
    CFace makeFace(CDomDevice& device, const rip::pdf_font_data& font, const rip::font_record& record);
    CFace makeFace(CDomDevice& device, const shared_ptr<DIZ::IDOMFontSource>& bare, CFontDescription description,
                   const shared_ptr<DIZ::IDOMFontOpenType::CCIDMap>& cidMap,
                   CDocumentFontSource::ListCharacters listCharacters);
    CFace& chooseFace(const rip::pdf_font_data& font, const Character& character);
    bool lacksGlyph(const rip::pdf_font_data& font, const Character& character);
    uint64_t hashWidthsAndTexts(const rip::pdf_font_data& font) const;
    CDocumentFontSource::ListCharacters makeCharacterList(const rip::pdf_font_data& font);
    void makeType3Font(CDomDevice& device, const rip::pdf_font_data& font, const rip::ps_dict* dictionary);

    rip::rip_context* const m_context;
    IEDLClassFactory* const m_factory;
    CFontDescription m_description;
    CFace m_own, m_fallback;
    // The characters that no font can show are blanks of their own here, which are numbered by their CIDs.
    // In a substitute they would all be its space, an embedded font has nothing for them, and a document that is
    // written anew would lose them.
    CFace m_unknown;
    bool m_keepsUnknown = false;
    std::map<std::pair<const DIZ::IDOMFont*, uint16_t>, double> m_reaches; // getReach has measured these.

    shared_ptr<CDomDvToUnicode> m_toUnicode; // It may be null.
    // This map leads from CIDs to Unicode, and may be null. It is read when ToUnicode first has no answer.
    std::optional<std::shared_ptr<const rip::code_map>> m_collection;
    // The glyph names of a simple font give these characters; 0 stands for an unknown one.
    Characters m_characters{};
    std::map<uint32_t, CEDLU32String> m_ligatures; // Names like f_f_i tell of several characters.

    shared_ptr<DIZ::IDOMType3Font> m_type3; // It is null unless the font is of Type 3.
    DIZ::Matrix m_matrix;
    std::vector<DIZ::CEDLString> m_glyphNames; // They are indexed by code.
    bool m_codesNameGlyphs = false;            // The document's own names tell no character.
    // A bit for each code tells whether its glyph was asked for, is in the DOM font, or is drawn in place.
    std::bitset<256> m_captured, m_known, m_drawnInPlace;
};

} // namespace DrunVexa
