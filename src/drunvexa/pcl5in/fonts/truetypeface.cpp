// Downloaded TrueType fonts.
#include "drunvexa/pcl5in/fonts/faces.h"

#include "drunvexa/pclfonts/softtruetype.h"

namespace DrunVexa::pcl5 {

namespace {

// The name ends at the first zero byte, or fills all 16 bytes if there is none.
CEDLString readFontName(const CDownload& header) {
    const ByteSpan field = header.bytes(48, 16);
    return {field.begin(), std::ranges::find(field, 0)};
}

class CPcl5TrueTypeFont : public IPcl5UnderlyingFont {
public:
    // The order matters: the segments bring the font's tables, and only then can toEms divide by
    // the units per em and the descender be read. The members that readSegment sets have their
    // defaults before this body runs.
    CPcl5TrueTypeFont(const shared_ptr<IDrunVexa>& root, const SoftFontHeader& header)
        : IPcl5UnderlyingFont(header.info),
          m_font(root, CSoftTrueTypeFont::eLanguage::pcl5, readFontName(header.bytes)) {
        if (header.getScalingTechnology() != SoftFontHeader::trueTypeScaling)
            refuseDownload();
        header.forEachSegment([this](uint16_t id, const CDownload& data) { readSegment(id, data); });
        if (!m_font.hasTables())
            refuseDownload();
        // Types beyond everyCode are unbound, and their characters are numbered by Unicode. For
        // the others, the symbol set is looked up only to find the text of a code.
        if (m_info.symbolSetType > eSymbolSetType::everyCode)
            m_info.indexing = eIndexing::unicode;
        else
            m_ownSet = IBuiltInSymbolSet::find(m_info.symbolSet);
        setColumnWidth(toEms(header.pitch));
        m_info.underlineDistance = toEms(std::abs(header.bytes.s16(66)));
        // An offset of 0 counts as not given, so the descender also replaces one that a segment
        // sets to 0.
        if (m_rotationOffset == 0)
            m_rotationOffset = m_font.getTypoDescender();
    }

    FacePtr clone() const override { return std::make_shared<CPcl5TrueTypeFont>(*this); }

    Pcl5Character mapCharacter(uint16_t code, eTextPath path) override {
        std::optional<uint16_t> glyph = m_font.findGlyph(code);
        // The galley table is a second chance for codes that the font itself doesn't map.
        if (!glyph)
            glyph = m_font.findGalleyGlyph(code);
        // A code without a glyph and one that maps to glyph 0 are treated alike. Both advance by
        // the width of glyph 0, which is drawn only if m_drawsGlyphZero is set.
        if (glyph.value_or(0) == 0)
            return {.hasGlyph = m_drawsGlyphZero, .advance = toEms(m_font.getAdvance(0))};

        if (path == eTextPath::vertical)
            glyph = m_font.findVerticalGlyph(*glyph).value_or(*glyph);
        // The advance is read after the vertical form is chosen, because that glyph decides
        // whether the text is turned.
        const uint16_t advance = m_font.getAdvance(*glyph);
        Pcl5Character character{*glyph < m_font.getGlyphCount(), *glyph, getText(code), toEms(advance)};
        // Vertical text turns the glyphs that are a full em wide.
        if (path == eTextPath::vertical && advance == m_font.getUnitsPerEm()) {
            character.sideways = true;
            // With 1000 units per em, a full advance and an offset of -200, the shift is (500 -
            // 200) / 1000 = 0.3 em.
            character.sidewaysShift = toEms(advance / 2.0 + m_rotationOffset);
        }
        return character;
    }
    Rect getGlyphBounds(uint16_t glyph) override { return m_font.getBounds(glyph); }
    shared_ptr<DIZ::IDOMFont> getDOMFont() override { return m_font.getDOMFont(); }
    void completeDOMFont() override { m_font.complete(); }

    void downloadCharacter(uint16_t code, ByteSpan bytes) override {
        constexpr uint8_t trueTypeFormat = 15, trueTypeClass = 15;
        constexpr size_t fieldsSize = 4, checksumSize = 2;
        const CDownload character(bytes);
        // The data's size counts itself and the glyph's index.
        const CDownload data = character.from(character.u8(2) + 2u);
        // For a size of 104, the glyph has 100 bytes from 4 on, and the data needs at least 106
        // bytes to have room for the checksum.
        const uint16_t size = data.u16(0), glyph = data.u16(2);
        if (character.u8(0) != trueTypeFormat || character.u8(1) != 0 || character.u8(3) != trueTypeClass ||
            size < fieldsSize || data.size() < size + checksumSize || glyph >= m_font.getGlyphCount())
            refuseDownload();
        // The undefined code means that the glyph is stored by its index alone, with no code
        // leading to it.
        m_font.setGlyph(glyph, data.bytes(fieldsSize, size - fieldsSize),
                        code == undefinedCharacter ? std::nullopt : std::optional(code));
        // This is decided anew whenever glyph 0 arrives, so an empty one turns the drawing off
        // again.
        if (glyph == 0 && m_font.hasGalleyTable())
            m_drawsGlyphZero = !m_font.getBounds(0).isEmpty();
    }
    void deleteCharacter(uint16_t code) override { m_font.removeCharacter(code); }

private:
    double toEms(double designUnits) const { return designUnits / m_font.getUnitsPerEm(); }
    char32_t getText(uint16_t code) const {
        // A code that the set doesn't list stands for itself. An unbound face has no set, and its
        // codes are Unicode already.
        const uint16_t listed = m_ownSet ? m_ownSet->mapToUnicode(code) : 0;
        return toTextCharacter(listed != 0 && listed != undefinedCharacter ? listed : code);
    }

    // The constructor calls this for each segment of the header. The three kinds handled here
    // describe the face, and the rest go to the font whole.
    void readSegment(uint16_t id, const CDownload& data) {
        switch (id) {
        case fontSegmentId("CC"): // character complement
            m_info.complement = data.u64(0);
            break;
        case fontSegmentId("CE"): // character enhancements
            // The size has to match exactly. Only the word at 4 is used.
            if (data.size() != 8)
                refuseDownload();
            m_info.furtherWeights = data.u16(4);
            break;
        case fontSegmentId("VR"): // vertical rotation
            // The segment is two words, of which the first must be 0 and the second is the signed
            // offset in design units.
            if (data.size() != 4 || data.u16(0) != 0)
                refuseDownload();
            m_rotationOffset = data.s16(2);
            break;
        default:
            m_font.readSegment(id, data.from(0));
        }
    }

    CSoftTrueTypeFont m_font;
    shared_ptr<IBuiltInSymbolSet> m_ownSet; // It is null for an unbound face, and for a set that isn't built in.
    int16_t m_rotationOffset = 0;           // design units
    bool m_drawsGlyphZero = false;          // for the characters that the font lacks
};

} // namespace

FacePtr createTrueTypeFace(const shared_ptr<IDrunVexa>& root, const CDownload& header) {
    return std::make_shared<CPcl5TrueTypeFont>(root, SoftFontHeader(header));
}

} // namespace DrunVexa::pcl5
