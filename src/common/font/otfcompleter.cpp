/*
 * Turns a font program that may lack tables, or have damaged ones, into a complete OpenType font
 * file. The caller hands over the raw tables, the extent of each glyph and what it knows of the
 * characters, names and style. Tables that can be read serve as a base, and their fields are then
 * overwritten where they must agree with the glyphs; others are made up from the extents. The
 * outlines come first because they settle a field of the head, and the metrics and characters come
 * before the tables that are derived from them. All tables end up in one packager, which writes
 * the file.
 */
#include "common/font/otfcompleter.h"

#include "common/font/cfffont.h"
#include "common/font/otfpackager.h"
#include "common/libfont/fieldstream.h"
#include "common/libfont/glyphnames.h"
#include "common/libfont/namerecords.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "dom/resources/domsfnt.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <set>

namespace DIZ {

namespace {

using Font::tagOf;

// What a PostScript name may hold.
CEDLString asPostScriptName(const CEDLString& name) {
    // For example, "My Font (1)" becomes "MyFont1". The lower bound also keeps out the zero byte,
    // which strchr would find at the end of its list. The result is never empty, and nameGlyphs
    // relies on that to spot glyphs without a name.
    constexpr size_t longest = 63;
    CEDLString result;
    for (const char c : name)
        if (c > ' ' && c <= '~' && !std::strchr("[](){}<>/%", c) && result.size() < longest)
            result += c;
    return result.empty() ? "Untitled" : result;
}

// Builds one font from one set of parts. It keeps only a reference to the parts, which must
// outlive it, and complete() is meant to be called once, since the packager gathers the tables.
class CFontCompleter {
public:
    // The count is checked here, so getNumGlyphs() can narrow it to 16 bits and others can count
    // on a glyph 0.
    explicit CFontCompleter(const CFontParts& parts) : m_parts(parts), m_name(asPostScriptName(parts.name)) {
        if (parts.glyphs.empty() || parts.glyphs.size() > UINT16_MAX)
            throwError(errFontProcessing);
        for (const CGlyphExtent& glyph : parts.glyphs)
            m_all = {std::max(m_all.advance, glyph.advance), 0,
                     std::min(m_all.xMin, glyph.xMin),       std::min(m_all.yMin, glyph.yMin),
                     std::max(m_all.xMax, glyph.xMax),       std::max(m_all.yMax, glyph.yMax)};
    }

    // The head is made first but added only after the outlines, which set its indexToLocFormat.
    // The hhea and the filtered characters are passed on to OS/2 and post. Layout tables are
    // copied as they are, and only for a whole font.
    CEDLString complete() {
        Font::TTHeadTable head = makeHead();
        if (isCFF())
            addCharStrings();
        else
            addTrueTypeOutlines(head);
        add(head);
        const Font::TTHheaTable hhea = addHorizontalMetrics();
        addVerticalMetrics();
        const Font::TTCmapTable cmap = makeCmap();
        add(cmap);
        add(makeOS2(hhea, cmap.glyphs));
        add(makeName());
        add(makePost(cmap.glyphs));
        if (m_parts.isWhole)
            for (const uint32_t tag : {tagOf("GDEF"), tagOf("GPOS"), tagOf("GSUB"), tagOf("gasp"), tagOf("kern")})
                addBytes(tag, own(tag));
        return m_packager.write();
    }

private:
    // An empty 'CFF ' table counts as none, and the font is then treated as a TrueType one.
    bool isCFF() const { return !own(tagOf("CFF ")).empty(); }
    uint16_t getNumGlyphs() const { return uint16_t(m_parts.glyphs.size()); }
    // The fraction is cut off towards zero: with 2048 units, -0.1 gives -204.
    int16_t inUnits(double ems) const { return int16_t(ems * m_parts.unitsPerEm); }

    // Returns a view of the caller's bytes. It is empty for an absent table, so callers needn't
    // tell absent from empty.
    std::span<const uint8_t> own(uint32_t tag) const {
        const auto table = m_parts.tables.find(tag);
        return table == m_parts.tables.end() ? std::span<const uint8_t>() : table->second;
    }
    // Returns false when the program has no such table, or a damaged one.
    bool read(Font::TTTable& table) const {
        uint32_t tag = 0;
        return table.getTag(tag) && !own(tag).empty() &&
               table.unpack(dizBigEndian, own(tag).data(), uint32_t(own(tag).size()));
    }
    // Packs a copy, so the caller can still use its own table afterwards, as complete() does with
    // hhea and cmap. The packager owns the copy.
    void add(const Font::TTTable& table) {
        std::unique_ptr<Font::TTTable> copy = table.clone();
        if (!copy->pack(dizBigEndian))
            throwError(errFontProcessing);
        m_packager.addTable(std::move(copy));
    }
    // Empty input adds nothing, so optional tables can be passed straight from own(). The bytes
    // are copied.
    void addBytes(uint32_t tag, std::span<const uint8_t> bytes) {
        if (bytes.empty())
            return;
        auto table = std::make_unique<Font::TTBlobTable>(tag, uint32_t(bytes.size()));
        std::ranges::copy(bytes, table->getStorage());
        m_packager.addTable(std::move(table));
    }

    // ----- outlines

    Font::TTHeadTable makeHead() const {
        // A CFF font can do without a head of its own, but a TrueType one is refused if its head
        // can't be read. The box, the style and the units always come from the parts, even if the
        // head was read.
        constexpr uint16_t originAtBaseline = 3, boldStyle = 1, italicStyle = 2;
        Font::TTHeadTable head;
        if (!read(head)) {
            if (!isCFF())
                throwError(errFontProcessing);
            head.fontRevision = 0x10000;
            head.flags = originAtBaseline;
            head.lowestRecPPEM = 8;
            head.fontDirectionHint = 2;
        }
        head.version = 0x10000;
        head.magicNumber = 0x5f0f3cf5;
        head.unitsPerEm = m_parts.unitsPerEm;
        head.xMin = m_all.xMin;
        head.yMin = m_all.yMin;
        head.xMax = m_all.xMax;
        head.yMax = m_all.yMax;
        // The style bits must agree with fsSelection in OS/2, which is set from the same two
        // flags.
        head.macStyle = (m_parts.bold ? boldStyle : 0) | (m_parts.italic ? italicStyle : 0);
        head.glyphDataFormat = 0;
        return head;
    }

    void addCharStrings() {
        const std::span<const uint8_t> bytes = own(tagOf("CFF "));
        CCFFFont font;
        font.initFromData({bytes.begin(), bytes.end()});
        // The metrics are indexed by the same glyph numbers as the charstrings, so the counts must
        // match.
        if (font.getNumGlyphs() != getNumGlyphs())
            throwError(errFontProcessing);
        font.setFontName(m_name);
        // The false keeps the Top DICT's matrix, which a CID-keyed font then moves into its Font
        // DICTs.
        font.normaliseTopDict(false);
        if (font.isCIDFont())
            font.pushFontMatrixToFDs();
        if (!m_parts.postScript.empty())
            font.setPostScript(m_parts.postScript);
        const CEDLString written = font.write();
        addBytes(tagOf("CFF "), {reinterpret_cast<const uint8_t*>(written.data()), written.size()});
        // Version 0.5, written 0x5000, goes with CFF outlines and holds nothing but the number of
        // glyphs.
        Font::TTMaxpTable maxp;
        maxp.version = 0x5000;
        maxp.numGlyphs = getNumGlyphs();
        add(maxp);
    }

    // For fonts that don't tell their limits. They only say how much memory a reader needs.
    static Font::TTMaxpTable makeGenerousLimits() {
        Font::TTMaxpTable limits;
        limits.version = 0x10000;
        limits.maxPoints = limits.maxContours = limits.maxCompositePoints = limits.maxCompositeContours = INT16_MAX;
        limits.maxZones = 2;
        limits.maxTwilightPoints = limits.maxStorage = limits.maxFunctionDefs = limits.maxInstructionDefs = 1024;
        limits.maxStackElements = 4096;
        limits.maxSizeOfInstructions = INT16_MAX;
        limits.maxComponentElements = 256;
        limits.maxComponentDepth = 16;
        return limits;
    }

    // Some glyphs have contours of a single point. They show nothing, but accented letters are put together at them,
    // and instructions count them.
    static bool hasPoints(std::span<const uint8_t> outline) {
        // An outline starts with its number of contours, a signed big-endian number. 00 01 passes,
        // 00 00 has no contours, and ff ff is negative, which marks a glyph composed of others.
        return outline.size() > 1 && outline[0] < 0x80 && (outline[0] | outline[1]);
    }

    // The index is made anew, since those who cut subsets leave it short, out of order or pointing past the outlines.
    void addTrueTypeOutlines(Font::TTHeadTable& head) {
        if (m_parts.outlines.size() != getNumGlyphs())
            throwError(errFontProcessing);
        // A maxp of version 0.5 has no limits, so it is no use for TrueType outlines.
        Font::TTMaxpTable maxp;
        if (!read(maxp) || maxp.version != 0x10000)
            maxp = makeGenerousLimits();
        maxp.numGlyphs = getNumGlyphs();
        maxp.maxZones = std::clamp<uint16_t>(maxp.maxZones, 1, 2);
        add(maxp);

        // Glyphs that overlap must not make a huge table of a small one.
        const size_t largest = 4 * own(tagOf("glyf")).size();
        Font::TTLocaTable loca(getNumGlyphs(), true);
        std::vector<uint8_t> kept;
        for (size_t glyph = 0; glyph < getNumGlyphs(); ++glyph) {
            const std::span<const uint8_t> outline = m_parts.outlines[glyph];
            // Extents alone would drop the single-point glyphs, and hasPoints() alone the composed
            // ones.
            const bool isKept = m_parts.glyphs[glyph].hasOutline() || hasPoints(outline);
            // With a glyf table of 1000 bytes, at most 4000 bytes of outlines are taken, not
            // counting padding. An outline that would go beyond that is left out, and its glyph
            // becomes blank.
            if (isKept && kept.size() + outline.size() <= largest)
                kept.insert(kept.end(), outline.begin(), outline.end());
            // Each outline is padded to four bytes, so 10 becomes 12. A glyph left out adds
            // nothing, and its two offsets are then equal, which is how loca marks a blank glyph.
            kept.resize((kept.size() + 3) & ~size_t(3));
            loca.offsets[glyph + 1] = uint32_t(kept.size());
        }
        kept.resize(std::max<size_t>(kept.size(), 4)); // No table may be empty.
        // The value 1 says that loca has 32-bit offsets, and must match the true passed to its
        // constructor.
        head.indexToLocFormat = 1;
        add(loca);
        addBytes(tagOf("glyf"), kept);
        // The entries of 'cvt ' have two bytes, so an odd last byte is dropped: 7 becomes 6.
        addBytes(tagOf("cvt "), own(tagOf("cvt ")).first(own(tagOf("cvt ")).size() & ~size_t(1)));
        addBytes(tagOf("fpgm"), own(tagOf("fpgm")));
        addBytes(tagOf("prep"), own(tagOf("prep")));
    }

    // ----- metrics

    Font::TTHheaTable addHorizontalMetrics() {
        Font::TTHheaTable hhea;
        // The line heights of a readable hhea are kept. Otherwise the box around all glyphs stands
        // in for them.
        if (!read(hhea)) {
            hhea.ascender = m_all.yMax;
            hhea.descender = m_all.yMin;
            hhea.minFirstSideBearing = m_all.xMin;
            hhea.maxExtent = m_all.xMax;
        }
        // Each glyph gets a full metric with none shortened to a bearing, so numberOfMetrics below
        // must be the number of glyphs.
        Font::TTHmtxTable hmtx(getNumGlyphs(), 0);
        std::ranges::transform(m_parts.glyphs, hmtx.metrics.begin(), [](const CGlyphExtent& glyph) {
            return Font::TTMetric{glyph.advance, glyph.leftBearing};
        });
        hhea.version = 0x10000;
        hhea.metricDataFormat = 0;
        hhea.advanceMax = m_all.advance;
        hhea.numberOfMetrics = getNumGlyphs();
        add(hhea);
        add(hmtx);
        return hhea;
    }

    void addVerticalMetrics() {
        Font::TTVheaTable vhea;
        // Vertical metrics are optional and never made up. Without a usable vhea and a vmtx the
        // font gets none of the three tables.
        if (!read(vhea) || vhea.numberOfMetrics == 0 || vhea.numberOfMetrics > getNumGlyphs())
            return;
        std::vector<uint8_t> metrics(own(tagOf("vmtx")).begin(), own(tagOf("vmtx")).end());
        if (metrics.empty())
            return;
        // The first m glyphs take 4 bytes and the other n - m take 2, which makes 2 * (m + n): 22
        // bytes for m = 1 and n = 10. A short table is filled up with zeros and a long one is cut.
        metrics.resize(2 * (size_t(vhea.numberOfMetrics) + getNumGlyphs()));
        add(vhea);
        addBytes(tagOf("vmtx"), metrics);
        addBytes(tagOf("VORG"), own(tagOf("VORG")));
    }

    // ----- characters and names

    Font::TTCmapTable makeCmap() const {
        Font::TTCmapTable cmap;
        // Only a whole font starts from its own cmap. The characters given by the caller are added
        // after it, so they win where both have an entry.
        if (!m_parts.isWhole || !read(cmap))
            cmap.glyphs.clear();
        for (const auto& [character, glyph] : m_parts.characters)
            cmap.glyphs[character] = glyph;
        // A subset has left out the glyphs that are blank without reason.
        std::erase_if(cmap.glyphs, [this](const auto& entry) {
            const auto [character, glyph] = entry;
            // These three are blank by nature, so they stay even in a subset.
            const bool isSpace = character == ' ' || character == 0xa0 || character == 0x3000;
            // Glyph 0 means that a character is missing, and 0xffff ends the segments of a cmap.
            // The range check must come before the glyph is looked up in the parts. nameGlyphs()
            // also uses these numbers as indexes without another check.
            return glyph == 0 || glyph >= getNumGlyphs() || character == 0xffff || character > 0x10ffff ||
                   (!m_parts.isWhole && !isSpace && !m_parts.glyphs[glyph].hasOutline());
        });
        return cmap;
    }

    Font::TTOS2Table makeOS2(const Font::TTHheaTable& hhea, const std::map<uint32_t, uint16_t>& characters) const {
        constexpr uint16_t selectItalic = 1, selectBold = 0x20, selectRegular = 0x40, weightNormal = 400,
                           weightBold = 700, widthMedium = 5;
        Font::TTOS2Table os2;
        // A version above 5 is treated like an unreadable table, and everything read from it is
        // reset.
        if (!read(os2) || os2.version > 5) {
            os2 = {};
            os2.version = 3;
            os2.xAvgCharWidth = inUnits(0.5);
            os2.usWeightClass = m_parts.bold ? weightBold : weightNormal;
            os2.usWidthClass = widthMedium;
            os2.ySubscriptXSize = os2.ySubscriptYSize = os2.ySuperscriptXSize = os2.ySuperscriptYSize = inUnits(0.65);
            os2.ySubscriptYOffset = inUnits(0.14);
            os2.ySuperscriptYOffset = inUnits(0.48);
            os2.yStrikeoutSize = inUnits(0.05);
            os2.yStrikeoutPosition = inUnits(0.25);
            // Sideways glyphs are placed by these where there are no vertical metrics, and without them by the
            // header's.
            os2.sTypoAscender = hhea.ascender;
            os2.sTypoDescender = hhea.descender;
            os2.usWinAscent = uint16_t(m_all.yMax);
            // This one counts downwards from the baseline, so a yMin of -212 becomes 212.
            os2.usWinDescent = uint16_t(-m_all.yMin);
            os2.usBreakChar = ' ';
            std::ranges::fill(os2.achVendID, ' ');
            Font::getCodePageRanges(characters, os2.ulCodePageRange);
        }
        // This replaces the bits read from the font. Regular is set only when the font is neither
        // bold nor italic; one that is both gets 0x21.
        os2.fsSelection = (m_parts.italic ? selectItalic : 0) | (m_parts.bold ? selectBold : 0);
        if (!os2.fsSelection)
            os2.fsSelection = selectRegular;
        Font::getUnicodeRanges(characters, os2.ulUnicodeRange);
        // The map is sorted, so its ends are the lowest and highest characters. The fields have 16
        // bits, so U+1F600 is given as 0xffff.
        os2.usFirstCharIndex = characters.empty() ? 0 : uint16_t(std::min(characters.begin()->first, 0xffffU));
        os2.usLastCharIndex = characters.empty() ? 0 : uint16_t(std::min(characters.rbegin()->first, 0xffffU));
        return os2;
    }

    Font::TTNameTable makeName() const {
        enum eNameID : uint16_t { eFamily = 1, eStyle, eUnique, eFull, eVersion, ePostScript };
        static constexpr const char* styles[2][2] = {{"Regular", "Italic"}, {"Bold", "Bold Italic"}};
        Font::TTNameTable table;
        // The names all come from m_name, which is also the name set in the CFF table. The flags
        // pick the style by row and column.
        for (const eNameID id : {eFamily, eUnique, eFull, ePostScript})
            DrunVexa::addNameRecords(table, id, m_name);
        DrunVexa::addNameRecords(table, eStyle, styles[m_parts.bold][m_parts.italic]);
        DrunVexa::addNameRecords(table, eVersion, "Version 1.00");
        return table;
    }

    Font::TTPostTable makePost(const std::map<uint32_t, uint16_t>& characters) const {
        Font::TTPostTable post;
        if (!read(post)) {
            post = {};
            post.underlinePosition = inUnits(-0.1);
            post.underlineThickness = inUnits(0.05);
            post.isFixedPitch = m_parts.fixedPitch;
        }
        // A CFF table can carry its own glyph names, so post gets none. Version 3 says that there
        // are no names, version 2 has them.
        post.glyphNames = isCFF() ? std::vector<CEDLString>() : nameGlyphs(characters);
        post.version = post.glyphNames.empty() ? 0x30000 : 0x20000;
        return post;
    }

    // Each glyph gets a name that no other one has.
    std::vector<CEDLString> nameGlyphs(const std::map<uint32_t, uint16_t>& characters) const {
        constexpr size_t mostNames = 32767 - 258; // that the table can number
        std::vector<CEDLString> names = m_parts.glyphNames;
        if (names.empty() || getNumGlyphs() > mostNames)
            return {};
        // The caller's list may be shorter or longer than the number of glyphs.
        names.resize(getNumGlyphs());
        names[0] = ".notdef";
        // Characters name only glyphs that have no name, or are wrongly called .notdef. They come
        // in ascending order, so the lowest one of a glyph is tried first.
        for (const auto& [character, glyph] : characters)
            if (names[glyph].empty() || names[glyph] == ".notdef")
                getGlyphNameForUnicode(character, names[glyph], false);
        std::set<CEDLString> taken;
        for (size_t glyph = 0; glyph < names.size(); ++glyph) {
            // An empty name is caught here too, since asPostScriptName() turns it into "Untitled".
            // Of several glyphs with one name, the first keeps it.
            if (names[glyph] != asPostScriptName(names[glyph]) || taken.contains(names[glyph]))
                names[glyph] = inventName(glyph);
            // Glyphs with the same outline get the same invented name, so the second one becomes
            // that name with "_" added, the third with "__".
            while (!taken.insert(names[glyph]).second)
                names[glyph] += '_';
        }
        return names;
    }

    // Subsets of one font number a glyph differently, but give it the same outline. With the same name it stays the
    // same glyph when they are merged, and so do the accented letters that it is a part of.
    CEDLString inventName(size_t glyph) const {
        // Only TrueType fonts come here, and addTrueTypeOutlines() has already checked that there
        // is an outline for each glyph.
        const std::span<const uint8_t> outline = m_parts.outlines[glyph];
        if (outline.empty())
            return "gid" + std::to_string(glyph);
        char name[16];
        // The starting value of the hash is fixed, so the same bytes give the same name in any
        // font. The name takes 5 + 8 characters and the final zero, which fits in 16.
        std::snprintf(name, sizeof name, "shape%08x", hashlittle(outline.data(), outline.size(), 0));
        return name;
    }

    const CFontParts& m_parts;
    const CEDLString m_name;
    CGlyphExtent m_all; // the widest advance, and the box around all glyphs
    COTFPackager m_packager;
};

} // namespace

CEDLString completeOpenTypeFont(const CFontParts& parts) { return CFontCompleter(parts).complete(); }

// Makes a TrueType font whose glyphs are all blank. A count of 0 throws errFontProcessing, as the
// completer needs at least one glyph.
CEDLString makeBlankFont(uint16_t glyphCount) {
    Font::TTHeadTable head;
    Font::TTMaxpTable maxp;
    // With this version the completer accepts the table instead of putting in its generous limits.
    maxp.version = 0x10000;
    CFontParts parts;
    parts.glyphs.resize(glyphCount);
    parts.outlines.resize(glyphCount);
    // The parts only refer to the packed bytes, which belong to head and maxp, so both must live
    // until the font is complete. Without a head, a font that isn't CFF would be refused.
    parts.tables[tagOf("head")] = {head.pack(dizBigEndian), size_t(head.getPackedSize())};
    parts.tables[tagOf("maxp")] = {maxp.pack(dizBigEndian), size_t(maxp.getPackedSize())};
    return completeOpenTypeFont(parts);
}

} // namespace DIZ
