// A font program in the Compact Font Format, loaded, asked, edited and written. Charstrings are bytes here.
#pragma once

#include "controller/text/edlstring.h"
#include "controller/values/geometry.h"
#include "controller/ircobject.h"

#include <map>
#include <span>
#include <unordered_map>
#include <vector>

namespace DIZ {

class CCFFCalls;
class IOutputStream;

// The keys of DICTs. A key of two bytes has the escape byte, 12, as its high byte.
enum eCFFKey : uint16_t {
    eCFFversion = 0,
    eCFFNotice,
    eCFFFullName,
    eCFFFamilyName,
    eCFFWeight,
    eCFFFontBBox,
    eCFFBlueValues,
    eCFFOtherBlues,
    eCFFFamilyBlues,
    eCFFFamilyOtherBlues,
    eCFFStdHW,
    eCFFStdVW,
    eCFFUniqueID = 13,
    eCFFXUID,
    eCFFcharset,
    eCFFEncoding,
    eCFFCharStrings,
    eCFFPrivate,
    eCFFSubrs,
    eCFFdefaultWidthX,
    eCFFnominalWidthX,
    eCFFCopyright = 0xc00,
    eCFFisFixedPitch,
    eCFFItalicAngle,
    eCFFUnderlinePosition,
    eCFFUnderlineThickness,
    eCFFPaintType,
    eCFFCharstringType,
    eCFFFontMatrix,
    eCFFStrokeWidth,
    eCFFBlueScale,
    eCFFBlueShift,
    eCFFBlueFuzz,
    eCFFStemSnapH,
    eCFFStemSnapV,
    eCFFForceBold,
    eCFFLanguageGroup = 0xc11,
    eCFFExpansionFactor,
    eCFFinitialRandomSeed,
    eCFFSyntheticBase,
    eCFFPostScript,
    eCFFROS = 0xc1e,
    eCFFCIDFontVersion,
    eCFFCIDFontRevision,
    eCFFCIDFontType,
    eCFFCIDCount,
    eCFFUIDBase,
    eCFFFDArray,
    eCFFFDSelect,
    eCFFFontName,
};

// Returns the glyph names of StandardEncoding. Accented characters are put together from these glyphs.
std::span<const char* const> getStandardEncodingGlyphs();

// A font is CID-keyed when it has Font DICTs, and name-keyed otherwise. An fd is the number of a Font DICT; a name-
// keyed font has only 0. Where topDict is allowed, it stands for the font as a whole.
//
// One thread uses a font at a time. Bad data throws errFontProcessing, and a number out of range errBadArguments. Until
// initFromData has succeeded, operations throw errUndefined.
class CCFFFont {
public:
    using Numbers = std::vector<double>;
    static constexpr int topDict = -1;

    void initFromData(const CEDLString& data);
    CEDLString write();
    void write(const shared_ptr<IOutputStream>& stream); // This opens and closes the stream.

    bool isCIDFont() const { return !m_fonts.empty(); }
    uint16_t getNumGlyphs() const;
    uint32_t getNumFDs() const { return uint32_t(m_fonts.size()); }

    // Nothing renumbers subroutines: whoever adds them chooses their places. Gaps are filled with ones that return.
    uint32_t getNumGlobalSubrs() const { return uint32_t(m_globalSubrs.size()); }
    uint32_t getNumLocalSubrs(uint32_t fd) const { return uint32_t(part(fd).subrs.size()); }
    const CEDLString& getGlobalSubr(uint32_t index) const { return at(m_globalSubrs, index); }
    const CEDLString& getLocalSubr(uint32_t index, uint32_t fd) const { return at(part(fd).subrs, index); }
    void addGlobalSubr(uint32_t index, const CEDLString& bytes) { addSubr(m_globalSubrs, index, bytes); }
    void addLocalSubr(uint32_t index, const CEDLString& bytes, uint32_t fd) { addSubr(part(fd).subrs, index, bytes); }
    void keepOnlySubrs(const CCFFCalls& called); // The others just return.

    const CEDLString& getCharString(uint16_t glyph) const { return at(m_charStrings, glyph); }
    const CEDLString& getGlyphName(uint16_t glyph) const; // Only name-keyed fonts have glyph names.
    uint16_t getCID(uint16_t glyph) const;                // Only CID-keyed fonts have CIDs and fds.
    uint8_t getFD(uint16_t glyph) const;
    const std::vector<uint16_t>& getCIDs() const { return m_cids; } // The list has the CID of each glyph.
    // New glyphs go at the end.
    void addGlyph(const CEDLString& charString, const CEDLString& name);
    void addCIDGlyph(const CEDLString& charString, uint16_t cid, uint8_t fd);
    void clearGlyphs();

    CEDLString getRegistry() const { return getROS(0); }
    CEDLString getOrdering() const { return getROS(1); }
    int32_t getSupplement() const;

    CEDLString getFontName() const;
    void setFontName(const CEDLString& name) { m_fontName = name; }
    void setPostScript(const CEDLString& text) { setString(eCFFPostScript, text); }
    CEDLString getString(eCFFKey key) const; // Returns a string of the Top DICT, which is empty when absent.
    void setString(eCFFKey key, const CEDLString& text);
    Rect getFontBBox(int fd = topDict) const; // The box is all 0 if the DICT has none.
    void setFontBBox(const Rect& box);
    Matrix getFontMatrix(int fd = topDict) const; // The matrix scales by 0.001 if the DICT has none.
    void setFontMatrix(const Matrix& matrix, int fd = topDict);
    bool hasFontMatrix(int fd = topDict) const { return dict(fd).contains(eCFFFontMatrix); }
    void removeFontMatrix(int fd = topDict) { dict(fd).erase(eCFFFontMatrix); }
    // Moves the Top DICT's matrix into each Font DICT's. Returns false if the Top DICT has none.
    bool pushFontMatrixToFDs();
    // Mends a senseless box and drops misplaced entries. Returns whether anything changed.
    bool normaliseTopDict(bool dropFontMatrix);

    // These return null for an absent entry. Blue values and stems are differences, as in the file.
    const Numbers* find(eCFFKey key, int fd = topDict) const;
    const Numbers* findPrivate(eCFFKey key, uint32_t fd) const;
    // Returns the format's default for an absent entry.
    double getPrivateNumber(eCFFKey key, uint32_t fd) const;

    // Makes the font name-keyed. All glyphs get the hints and subroutines of one Font DICT, and the names "gid1",
    // "gid2" and so on.
    void convertToNameKeyed(uint32_t fd);
    // Drops all other Font DICTs, whose glyphs become empty.
    void keepOnlyFD(uint32_t fd);

private:
    using Dict = std::map<uint16_t, Numbers>;
    using Index = std::vector<CEDLString>;
    struct Part { // A name-keyed font is one part, and so is each Font DICT.
        Dict dict;
        Dict privateDict;
        Index subrs;
    };
    class Reader;

    const Part& part(uint32_t fd) const;
    Part& part(uint32_t fd) { return const_cast<Part&>(std::as_const(*this).part(fd)); }
    const Dict& dict(int fd) const;
    Dict& dict(int fd) { return const_cast<Dict&>(std::as_const(*this).dict(fd)); }
    static const CEDLString& at(const Index& index, size_t place);
    static void addSubr(Index& subrs, uint32_t index, const CEDLString& bytes);
    void requireLoaded() const;
    CEDLString getROS(size_t place) const;

    CEDLString getStringForSID(double sid) const;
    uint16_t getSIDForString(const CEDLString& text);
    void readStrings(Index strings);
    void readEncoding(const Reader& file);
    void readCharset(const Reader& file);
    void readPart(const Reader& file, Part& part);
    void readFDSelect(const Reader& file);
    void renameDuplicates();
    CEDLString makeCharset();

    bool m_loaded = false;
    CEDLString m_fontName;
    Part m_top; // The dict of this part is the Top DICT.
    std::vector<Part> m_fonts;
    Index m_globalSubrs;
    Index m_charStrings;
    CEDLString m_encoding; // A custom encoding is kept as it was in the file. A predefined one leaves this empty.
    std::vector<CEDLString> m_glyphNames;
    std::vector<uint16_t> m_cids;
    std::vector<uint8_t> m_fdSelect;
    std::vector<CEDLString> m_strings; // These are the strings that aren't standard.
    std::unordered_map<CEDLString, uint16_t> m_sids;
};

} // namespace DIZ
