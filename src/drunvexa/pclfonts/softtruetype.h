// A downloaded TrueType font: the tables of its header and the glyphs that follow, as OpenType fonts of the page model.
#pragma once

#include "drunvexa/idrunvexa.h"

#include "common/libfont/tttables.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domsfnt.h"

#include <optional>
#include <span>

namespace DrunVexa {

// Returns the identifier of a segment in a font header.
constexpr uint16_t fontSegmentId(const char (&letters)[3]) { return uint16_t(letters[0] << 8 | letters[1]); }
inline constexpr uint16_t lastFontSegmentId = 0xFFFF;

// getDOMFont returns a font that has no data until `complete` is called, and that takes new glyphs until then. After
// that, and when a glyph or code is replaced or removed, the next getDOMFont starts another font. Bad data throws
// errFontProcessing. The class isn't thread-safe.
class CSoftTrueTypeFont {
public:
    // PCL5 wants "hhea" and "hmtx" and takes glyphs from downloads only. PCL XL may leave both tables out, or bring
    // glyphs in its header.
    enum class eLanguage { pcl5, pclxl };

    CSoftTrueTypeFont(const shared_ptr<IDrunVexa>& root, eLanguage language, const CEDLString& name);
    // The copy shares no font of the page model with the original.
    CSoftTrueTypeFont(const CSoftTrueTypeFont& other) : m_root(other.m_root), m_content(other.m_content) {}
    CSoftTrueTypeFont& operator=(const CSoftTrueTypeFont&) = delete;

    // Reads the segments "GT", "GC" and "VT", and ignores the others. All functions below need the tables of "GT".
    void readSegment(uint16_t id, std::span<const uint8_t> data);
    bool hasTables() const { return m_content.hasTables; }

    // Without a code the glyph is reached through others only; without a metric it keeps that of the header.
    void setGlyph(uint16_t glyph, std::span<const uint8_t> outline, std::optional<uint16_t> code,
                  std::optional<DIZ::Font::TTMetric> metric = {});
    void removeCharacter(uint16_t code);

    std::optional<uint16_t> findGlyph(uint16_t code) const;
    // Returns the glyph of the galley character, which stands in for a code that the font lacks.
    std::optional<uint16_t> findGalleyGlyph(uint16_t code) const;
    bool hasGalleyTable() const { return m_content.defaultGalleyCharacter.has_value(); }
    std::optional<uint16_t> findVerticalGlyph(uint16_t glyph) const;

    // Tells whether the job has sent the glyph, even an empty one.
    bool isDefined(uint16_t glyph) const { return m_content.outlines.contains(glyph); }
    // The bounds are in ems with y up. A glyph without contours gives emptyRect.
    DIZ::Rect getBounds(uint16_t glyph) const;
    uint16_t getGlyphCount() const { return m_content.maxp.numGlyphs; }
    // These three values are in font units.
    uint16_t getAdvance(uint16_t glyph) const;
    uint16_t getUnitsPerEm() const { return m_content.head.unitsPerEm; } // never 0
    int16_t getTypoDescender() const { return m_content.os2.sTypoDescender; }

    const shared_ptr<DIZ::IDOMFontOpenType>& getDOMFont();
    // Call this before anything reads the font's data, and before a page that uses the font is handed out.
    void complete();

private:
    using CTableData = std::map<uint32_t, std::span<const uint8_t>>; // The keys are the tables' tags.
    void readTables(std::span<const uint8_t> data);
    void readMetrics(const CTableData& tables);
    void readOutlines(std::span<const uint8_t> locations, std::span<const uint8_t> outlines);
    void readGalleyCharacters(std::span<const uint8_t> data);
    void readVerticalGlyphs(std::span<const uint8_t> data);
    void retireDOMFont();

    struct CGalleyRegion {
        uint16_t first, last, character;
    };
    struct CContent {
        eLanguage language = eLanguage::pcl5;
        CEDLString name;
        bool hasTables = false;
        DIZ::Font::TTHeadTable head;
        DIZ::Font::TTMaxpTable maxp;
        DIZ::Font::TTHheaTable hhea;
        DIZ::Font::TTOS2Table os2;
        DIZ::Font::TTCmapTable cmap;
        // A job can have thousands of fonts, each of which claims to have 65535 glyphs. So only these are kept: those
        // of the first glyphs, which the header has brought, those that came with a glyph, and one for all the others.
        std::vector<DIZ::Font::TTMetric> givenMetrics;
        std::map<uint16_t, DIZ::Font::TTMetric> ownMetrics;
        DIZ::Font::TTMetric otherMetric{};
        std::map<uint32_t, std::vector<uint8_t>> otherTables;
        std::map<uint16_t, std::vector<uint8_t>> outlines;
        std::optional<uint16_t> defaultGalleyCharacter;
        std::vector<CGalleyRegion> galleyRegions;
        std::map<uint16_t, uint16_t> verticalGlyphs;
    };

    shared_ptr<IDrunVexa> m_root;
    CContent m_content;
    shared_ptr<DIZ::IDOMFontOpenType> m_font; // It is null until somebody asks.
    bool m_complete = false;                  // The font has its data.
};

} // namespace DrunVexa
