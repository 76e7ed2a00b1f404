// An OpenType font taken apart to be edited: glyphs added, left out or renumbered, fonts merged, renamed ...
#pragma once

#include "common/font/cffcalls.h"
#include "common/font/cfffont.h"
#include "common/font/otfglyph.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domsfnt.h"

#include <map>
#include <optional>

namespace DIZ {

class COTFPackager;
class ISession;

// The font has TrueType outlines, or a 'CFF ' table that is name-keyed or CID-keyed. One thread uses it at a time. Bad
// fonts throw errFontProcessing; after an error the model may be half changed, so drop it.
class COTFFont : public IRCObject {
public:
    using CGlyphMap = std::map<uint16_t, uint16_t>;
    using CGlyphSet = std::vector<bool>; // A set has a flag for each glyph, and may be shorter than the font.

    static shared_ptr<COTFFont> create(const shared_ptr<ISession>& session, const shared_ptr<IDOMFontOpenType>& font,
                                       uint32_t fontIndex = 0);

    // Builds the font that getFontStream returns. Later changes go into a new font and leave that one as it is.
    void finalise();
    shared_ptr<IDOMFontOpenType> getFontStream() const;
    // Returns the font that the model was made of.
    const shared_ptr<IDOMFontOpenType>& getSourceFont() const { return m_sourceFont; }

    uint16_t getNumGlyphs() const { return uint16_t(m_glyphs.size()); }
    const COTFGlyph& getGlyph(uint16_t glyph) const;
    uint16_t countNonEmptyGlyphs() const;
    uint16_t getGlyphForCode(uint32_t code) const; // Returns 0 if the code has no glyph.
    bool hasGlyphNames() const { return m_hasGlyphNames; }
    bool hasGlyphNamed(const CEDLString& name) const { return m_glyphByName.contains(name); }
    bool isModified() const { return m_modified; }
    void getCodePageRanges(uint32_t& range1, uint32_t& range2) const;
    const CGlyphMap& getVerticalSubstitutions() const { return m_verticalSubstitutions; }

    // These append a glyph and return its number.
    uint16_t addEmptyGlyph(); // The font must be a TrueType font without names or CIDs.
    uint16_t addEmptyNamedGlyph(const CEDLString& name);
    uint16_t duplicateNamedGlyph(const CEDLString& existing, const CEDLString& name);
    // Moves the outline of glyph 0 to a new glyph, and leaves glyph 0 empty.
    uint16_t duplicateNotdefGlyph();
    // These give each CID, or each character code, a glyph of its own, as long as there is room.
    bool makeCIDsUnique(CEDLVector<uint16_t>& glyphs);
    void makeCmapGlyphsUnique();

    // Both kinds of subset keep glyph 0 and the glyphs that the wanted ones are composed of.
    void subsetGlyphs(const CGlyphSet& wanted); // Other glyphs become empty, and those after the last wanted one go.
    void subsetAndRenumberGlyphs(const CGlyphSet& wanted, CGlyphMap& oldToNew);
    void addDependentGlyphs(CGlyphSet& wanted) const;
    // Removes the TrueType instructions of the given glyphs, or of all glyphs if the list is null.
    void removeHinting(const CEDLVector<uint16_t>* glyphs = nullptr);
    void setFontName(const CEDLString& name);

    bool isCIDKeyedCFF() const { return m_cff && m_cff->isCIDFont(); }
    uint32_t getNumFDs() const;
    void getFDIndexes(std::map<uint16_t, uint32_t>& fds) const;
    // Both empty the glyphs of other Font DICTs.
    void convertFDToNameKeyed(uint8_t fd);
    void reduceToFD(uint8_t fd);
    // Moves a CFF font's scale into its units per em, and returns whether anything changed. `matrix`, with y down,
    // makes the new glyphs look as the old ones did.
    bool sanitiseCFF(Matrix& matrix);

    // True when both are subsets of one font: their shared tables and hints agree, and so do the glyphs that both have.
    bool fontsAreCompatible(const COTFFont& other) const;
    // Compatible fonts have the same hash, and merging doesn't change it.
    uint64_t getCompatibilityHash() const;
    // Adds what this font lacks of a compatible one. `merged` receives the number that each of the other's glyphs has
    // here.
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
    void changeUnitsPerEm(double units); // The metrics follow, and the outlines don't.

    // Merging. A budget bounds what comparing nested components may cost.
    bool glyphsEqual(const COTFFont& other, uint16_t own, uint16_t theirs) const;
    bool componentsEqual(const COTFFont& other, const COTFGlyph& own, const COTFGlyph& theirs, int& budget) const;
    bool cffFontsAreCompatible(const COTFFont& other) const;
    bool accentsKeepTheirParts(const COTFFont& other) const;
    const CCFFCalls& getCalledSubrs() const;
    void renameGlyph(uint16_t id, const CEDLString& name);
    uint16_t mergeGlyph(const COTFFont& other, uint16_t glyph, CGlyphMap& merged, int depth);
    void mergeSubrs(const COTFFont& other);
    void mergeVerticalSubstitutions(const COTFFont& other, const CGlyphMap& merged);
    uint16_t allocateFreeCID() const;

    shared_ptr<ISession> m_session;
    IEDLClassFactory* m_factory = nullptr;
    shared_ptr<IDOMFontOpenType> m_sourceFont;
    IDOMFontOpenType::Data m_fontData; // These are the source font's values, without its font program.
    shared_ptr<IDOMFontOpenType> m_domFont;
    bool m_domFontMade = false; // True while m_domFont waits for finalise to give it its data.
    bool m_modified = false;

    // Counts, places and boxes in the tables are made when the font is built.
    Font::TTHeadTable m_head;
    Font::TTMaxpTable m_maxp;
    Font::TTCmapTable m_cmap;
    Font::TTHheaTable m_hhea;
    Font::TTOS2Table m_os2;
    std::unique_ptr<Font::TTTable> m_name;
    std::optional<Font::TTVheaTable> m_vhea; // If the font has this table, all glyphs have vertical metrics.
    std::optional<Font::TTPostTable> m_post; // The table is kept without its names, which the glyphs have.
    std::optional<Font::TTVORGTable> m_vorg;
    std::optional<Font::TTBlobTable> m_cvt, m_prep, m_fpgm;
    std::optional<CCFFFont> m_cff;
    mutable std::optional<CCFFCalls> m_calledSubrs; // They are found when needed, until the next change.
    Rect m_bbox;
    CGlyphMap m_verticalSubstitutions, m_halfWidthSubstitutions;

    bool m_hasGlyphNames = false;
    bool m_isCIDKeyed = false;
    CEDLString m_cidRegistry, m_cidOrdering;
    int32_t m_cidSupplement = -1;

    std::vector<shared_ptr<COTFGlyph>> m_glyphs;
    // These index the glyphs above. Only the first of several equal empty glyphs is indexed.
    COTFGlyphIndexesByHash m_glyphsByHash;
    // Empty glyphs whose names mean no character are also indexed as if they had no name.
    COTFGlyphIndexesByHash m_emptyGlyphsByHash;
    std::map<CEDLString, uint16_t> m_glyphByName;
    CGlyphMap m_glyphByCID;
};

} // namespace DIZ
