// An OpenType font taken apart to be edited: glyphs added, left out or renumbered, fonts merged, renamed ...
#pragma once

#include "common/font/cfffont.h"
#include "common/font/otfglyph.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domsfnt.h"

#include <map>
#include <optional>

namespace DIZ {

class COTFPackager;
class ISession;

// With TrueType outlines, or with a 'CFF ' table that is name-keyed or CID-keyed. Used by one thread at a time. Bad
// fonts throw errFontProcessing; after an error the model may be half changed: drop it.
class COTFFont : public IRCObject {
public:
    using CGlyphMap = std::map<uint16_t, uint16_t>;
    using CGlyphSet = std::vector<bool>; // by glyph, no longer than the font has glyphs

    static shared_ptr<COTFFont> create(const shared_ptr<ISession>& session, const shared_ptr<IDOMFontOpenType>& font,
                                       uint32_t fontIndex = 0);

    // Brings the font that getFontStream gives up to date. Each batch of changes after it makes another one.
    void finalise();
    shared_ptr<IDOMFontOpenType> getFontStream() const;

    uint16_t getNumGlyphs() const { return uint16_t(m_glyphs.size()); }
    const COTFGlyph& getGlyph(uint16_t glyph) const;
    uint16_t countNonEmptyGlyphs() const;
    uint16_t getGlyphForCode(uint32_t code) const; // 0: none
    bool hasGlyphNames() const { return m_hasGlyphNames; }
    bool hasGlyphNamed(const CEDLString& name) const { return m_glyphByName.contains(name); }
    bool isModified() const { return m_modified; }
    void getCodePageRanges(uint32_t& range1, uint32_t& range2) const;
    const CGlyphMap& getVerticalSubstitutions() const { return m_verticalSubstitutions; }

    // New glyphs come last; these return them.
    uint16_t addEmptyGlyph(); // of plain TrueType fonts
    uint16_t addEmptyNamedGlyph(const CEDLString& name);
    uint16_t duplicateNamedGlyph(const CEDLString& existing, const CEDLString& name);
    // The outline of glyph 0, which becomes empty.
    uint16_t duplicateNotdefGlyph();
    // Gives each CID, or each character code, a glyph of its own, as long as there is room.
    bool makeCIDsUnique(CEDLVector<uint16_t>& glyphs);
    void makeCmapGlyphsUnique();

    // Both keep glyph 0 and what the wanted glyphs are composed of.
    void subsetGlyphs(const CGlyphSet& wanted); // the others become empty; those behind the last go
    void subsetAndRenumberGlyphs(const CGlyphSet& wanted, CGlyphMap& oldToNew);
    void addDependentGlyphs(CGlyphSet& wanted) const;
    // Of the given glyphs; null: of all.
    void removeHinting(const CEDLVector<uint16_t>* glyphs = nullptr);
    void setFontName(const CEDLString& name);

    bool isCIDKeyedCFF() const { return m_cff && m_cff->isCIDFont(); }
    uint32_t getNumFDs() const;
    void getFDIndexes(std::map<uint16_t, uint32_t>& fds) const;
    // Both empty the glyphs of other Font DICTs.
    void convertFDToNameKeyed(uint8_t fd);
    void reduceToFD(uint8_t fd);
    // Moves a CFF's scale into the font's units. matrix tells what became of the glyphs, y down.
    bool sanitiseCFF(Matrix& matrix);

    bool fontsAreCompatible(const COTFFont& other) const;
    // Equal for fonts that are compatible; merging doesn't change it.
    uint64_t getCompatibilityHash() const;
    // Adds what this font lacks. merged: the other's glyphs as they are numbered here.
    void mergeFont(const COTFFont& other, CGlyphMap& merged);

private:
    static constexpr size_t maxGlyphs = 0xffff;

    // Loading
    void initFromOpenTypeFont(const shared_ptr<ISession>& session, const shared_ptr<IDOMFontOpenType>& font,
                              uint32_t fontIndex);
    void loadCFFGlyphs(const std::vector<Font::TTMetric>& horizontal, const std::vector<Font::TTMetric>& vertical);
    void loadTrueTypeGlyphs(const std::vector<Font::TTMetric>& horizontal, const std::vector<Font::TTMetric>& vertical,
                            const CEDLString& outlines, const Font::TTLocaTable& places);
    void readSubstitutions(const CEDLString& table);

    // Building
    void createFontTablesAndAddToPackager(COTFPackager& packager);
    void addCFFOutlines(COTFPackager& packager);
    void addTrueTypeOutlines(COTFPackager& packager) const;
    std::unique_ptr<Font::TTTable> makeGSUBTable() const;

    void markModified();
    static void requireRoom(size_t glyphs, size_t limit);
    bool glyphNameHasUnicode(const CEDLString& name) const;
    void indexGlyph(uint16_t glyph);
    void rebuildIndexes();
    uint16_t appendGlyph(const shared_ptr<COTFGlyph>& glyph);
    void keepCodes(const CGlyphSet& wanted);
    void keepFD(uint8_t fd, COTFGlyph::eGlyphType type);

    // Merging. A budget bounds what comparing nested components may cost.
    bool glyphsEqual(const COTFFont& other, uint16_t own, uint16_t theirs) const;
    bool glyphsEqual(const COTFFont& other, const COTFGlyph& own, const COTFGlyph& theirs, int& budget) const;
    bool componentsEqual(const COTFFont& other, const COTFGlyph& own, const COTFGlyph& theirs, int& budget) const;
    bool cffFontsAreCompatible(const CCFFFont& other) const;
    uint16_t mergeGlyph(const COTFFont& other, uint16_t glyph, CGlyphMap& merged, int depth);
    void mergeSubrs(const CCFFFont& other);
    void mergeVerticalSubstitutions(const COTFFont& other, const CGlyphMap& merged);
    uint16_t allocateFreeCID() const;

    shared_ptr<ISession> m_session;
    IEDLClassFactory* m_factory = nullptr;
    shared_ptr<IDOMFontOpenType> m_sourceFont;
    IDOMFontOpenType::Data m_fontData; // the source font's, without its data
    shared_ptr<IDOMFontOpenType> m_domFont;
    bool m_domFontMade = false; // and waits for its data
    bool m_modified = false;

    // Counts, places and boxes in the tables are made when the font is built.
    Font::TTHeadTable m_head;
    Font::TTMaxpTable m_maxp;
    Font::TTCmapTable m_cmap;
    Font::TTHheaTable m_hhea;
    Font::TTOS2Table m_os2;
    std::unique_ptr<Font::TTTable> m_name;
    std::optional<Font::TTVheaTable> m_vhea; // all glyphs have vertical metrics then
    std::optional<Font::TTPostTable> m_post; // without names: the glyphs have them
    std::optional<Font::TTVORGTable> m_vorg;
    std::optional<Font::TTBlobTable> m_cvt, m_prep, m_fpgm;
    std::optional<CCFFFont> m_cff;
    Rect m_bbox;
    CGlyphMap m_verticalSubstitutions, m_halfWidthSubstitutions;

    bool m_hasGlyphNames = false;
    bool m_isCIDKeyed = false;
    CEDLString m_cidRegistry, m_cidOrdering;
    int32_t m_cidSupplement = -1;

    std::vector<shared_ptr<COTFGlyph>> m_glyphs;
    // Of the glyphs above. Of equal empty glyphs only the first is there.
    COTFGlyphIndexesByHash m_glyphsByHash;
    COTFGlyphIndexesByHash m_emptyGlyphsByHash; // those whose names mean no character, as if they had none
    std::map<CEDLString, uint16_t> m_glyphByName;
    CGlyphMap m_glyphByCID;
};

} // namespace DIZ
