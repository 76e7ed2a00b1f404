/*
 * Gathers the segments and glyphs of a downloaded TrueType font in m_content and packs them into
 * an OpenType font for the page model. The tables of "GT" have to come before any glyph, because
 * they set the glyph count against which glyphs are checked. getDOMFont hands out a font object
 * without data, and complete later fills it with a file built from all that was gathered by then.
 * A change that would alter a font already handed out first goes through retireDOMFont, which
 * completes that font and lets the next getDOMFont start another.
 */
#include "drunvexa/pclfonts/softtruetype.h"

#include "common/font/otfglyph.h"
#include "common/font/otfpackager.h"
#include "common/libfont/namerecords.h"
#include "controller/attempt.h"
#include "controller/values/byteorder.h"
#include "controller/edlerror.h"
#include "controller/streams/tempstore.h"
#include "controller/text/textencoding.h"
#include "controller/uniqueid.h"
#include "dom/domclassid.h"

using namespace DIZ;
using namespace DIZ::Font;

namespace DrunVexa {

namespace {

using CBytes = std::span<const uint8_t>;

constexpr size_t outlineHeaderSize = 10; // the number of contours and the box
constexpr uint16_t noCharacter = 0xFFFF;

// Packs the letters in the order in which longAt reads a tag from the table directory, so that
// both compare equal: "glyf" gives 0x676C7966.
constexpr uint32_t tableTag(const char (&name)[5]) {
    return uint32_t(name[0] << 24 | name[1] << 16 | name[2] << 8 | name[3]);
}

void requireOfFont(bool condition) {
    if (!condition)
        throwError(errFontProcessing);
}

// Subtracting after the offset check avoids the overflow that offset + length could have. With 10
// bytes, offset 8 and length 0xFFFFFFFF, the length is compared with 2 and the font is refused.
CBytes partOf(CBytes data, size_t offset, size_t length) {
    requireOfFont(offset <= data.size() && length <= data.size() - offset);
    return data.subspan(offset, length);
}
uint16_t wordAt(CBytes data, size_t offset) { return dizReadUInt16(partOf(data, offset, 2).data(), dizBigEndian); }
uint32_t longAt(CBytes data, size_t offset) { return dizReadUInt32(partOf(data, offset, 4).data(), dizBigEndian); }

void unpackTable(TTTable& table, CBytes data) {
    requireOfFont(!data.empty() && table.unpack(dizBigEndian, data.data(), uint32_t(data.size())));
}

std::unique_ptr<TTTable> makeBlobTable(uint32_t tag, CBytes data) {
    auto table = std::make_unique<TTBlobTable>(tag, uint32_t(data.size()));
    std::ranges::copy(data, table->getStorage());
    return table;
}

TTOS2Table makeOS2Table(const TTHeadTable& head, const TTHheaTable& hhea) {
    const auto ems = [&head](int numerator, int denominator) {
        // Multiplying first keeps the fraction, since 1 / 5 alone would be 0 in integers. With
        // 2048 units per em, ems(1, 5) is 409.
        return int16_t(head.unitsPerEm * numerator / denominator);
    };
    TTOS2Table os2;
    os2.version = 3;
    os2.usWeightClass = 400;
    os2.usWidthClass = 100;
    os2.fsType = 8;
    os2.ySubscriptXSize = os2.ySubscriptYSize = os2.ySubscriptYOffset = ems(1, 5);
    os2.ySuperscriptXSize = os2.ySuperscriptYSize = ems(1, 5);
    os2.ySuperscriptYOffset = ems(4, 5);
    os2.yStrikeoutSize = ems(1, 10);
    os2.yStrikeoutPosition = ems(1, 5);
    os2.fsSelection = 64;
    os2.sTypoAscender = hhea.ascender;
    os2.sTypoDescender = hhea.descender;
    os2.usWinAscent = uint16_t(hhea.ascender);
    // The box has y up, but this field counts downwards from the baseline: a yMin of -400 gives
    // 400, and a yMin of 50 gives 0.
    os2.usWinDescent = uint16_t(std::max(-head.yMin, 0));
    os2.sxHeight = ems(1, 2);
    os2.sCapHeight = ems(3, 2);
    os2.usBreakChar = ' ';
    return os2;
}

std::unique_ptr<TTTable> makeNameTable(CEDLString name) {
    constexpr size_t longestName = 127;
    // Without a NUL, find returns npos, which never wins the minimum. The UTF-8 check comes after
    // the cut, so it judges the name that is really written.
    name.resize(std::min({name.size(), name.find('\0'), longestName}));
    if (name.empty() || !dizIsValidUtf8(name))
        name = "Unnamed Font";
    auto table = std::make_unique<TTNameTable>();
    // The position sets the name identifier: the first text gets 1, the family, and the last gets
    // 6, the PostScript name. Keep the order.
    const CEDLString texts[] = {name, "Regular", "PCL/XL Font - " + name, name + "Regular", "1.0", name};
    for (uint16_t i = 0; i < std::size(texts); ++i)
        addNameRecords(*table, i + 1, texts[i]);
    return table;
}

// Printer drivers download glyphs with instructions that were made for others. These fonts are drawn without hints, and
// whoever reads them in a written document must not find any.
constexpr uint32_t hintTables[] = {tableTag("cvt "), tableTag("fpgm"), tableTag("prep")};

// Works on a copy. The outlines in m_content keep their instructions, and only the packed font
// goes without them.
CEDLString withoutInstructions(const std::vector<uint8_t>& outline) {
    const shared_ptr<COTFGlyph> glyph = new COTFGlyph(COTFGlyph::eTrueType);
    glyph->data.assign(outline.begin(), outline.end());
    attempt([&] { glyph->removeInstructions(); }); // A damaged glyph stays as it is.
    return glyph->data;
}

// Walks all glyph numbers in step with the ordered map, whose keys must be below glyphCount. Glyph
// n lies between offsets n and n + 1, so a glyph without an outline gets two equal offsets. If
// glyphs 1 and 3 of 4 have 13 and 20 bytes, the offsets are 0, 0, 16, 16 and 36.
void addOutlineTables(COTFPackager& packager, const std::map<uint16_t, std::vector<uint8_t>>& outlines,
                      uint16_t glyphCount) {
    auto loca = std::make_unique<TTLocaTable>(glyphCount, true);
    std::vector<uint8_t> glyf;
    auto next = outlines.begin();
    for (uint32_t glyph = 0; glyph < glyphCount; ++glyph) {
        if (next != outlines.end() && next->first == glyph) {
            const CEDLString outline = withoutInstructions(next->second);
            glyf.insert(glyf.end(), outline.begin(), outline.end());
            // Rounds up to a multiple of 4: 13 becomes 16, and 16 stays. The padding counts as
            // part of the glyph before it.
            glyf.resize((glyf.size() + 3) & ~size_t{3});
            ++next;
        }
        loca->offsets[glyph + 1] = uint32_t(glyf.size());
    }
    // Readers take a table without bytes for a missing one.
    if (glyf.empty())
        glyf.resize(outlineHeaderSize);
    packager.addTable(makeBlobTable(tableTag("glyf"), glyf));
    packager.addTable(std::move(loca));
}

// These fields depend on codes and advances that may arrive after the header, so they are worked
// out at packing time, even for an "OS/2" table that the job has brought.
void updateOS2Table(TTOS2Table& os2, const TTCmapTable& cmap, const std::vector<TTMetric>& metrics) {
    getUnicodeRanges(cmap.glyphs, os2.ulUnicodeRange);
    getCodePageRanges(cmap.glyphs, os2.ulCodePageRange);
    uint64_t sum = 0, count = 0;
    // Glyphs of zero width don't lower the average: advances of 500, 0 and 700 give 600. If all
    // are zero, the field keeps its value.
    for (const TTMetric& metric : metrics) {
        sum += metric.advance;
        count += metric.advance != 0;
    }
    if (count)
        os2.xAvgCharWidth = int16_t(sum / count);
}

} // namespace

CSoftTrueTypeFont::CSoftTrueTypeFont(const shared_ptr<IDrunVexa>& root, eLanguage language, const CEDLString& name)
    : m_root(root) {
    m_content.language = language;
    m_content.name = name;
}

void CSoftTrueTypeFont::readSegment(uint16_t id, CBytes data) {
    if (id == fontSegmentId("GT"))
        readTables(data);
    else if (id == fontSegmentId("GC"))
        readGalleyCharacters(data);
    else if (id == fontSegmentId("VT"))
        readVerticalGlyphs(data);
}

// The spans in `tables` point into data, which belongs to the caller, so whatever outlives this
// call has to be unpacked or copied. A font takes its tables only once. hasTables is set last, so
// a header that throws halfway leaves it false, and complete then refuses the font.
void CSoftTrueTypeFont::readTables(CBytes data) {
    constexpr size_t directoryStart = 12, entrySize = 16;
    requireOfFont(!m_content.hasTables);
    CTableData tables;
    size_t totalSize = 0;
    for (size_t i = 0, count = wordAt(data, 4); i < count; ++i) {
        // An entry has the tag at byte 0, the offset at 8 and the length at 12. Tables of length 0
        // are skipped and so count as missing. If a tag is repeated, the last entry wins, but all
        // lengths add to totalSize.
        const CBytes entry = partOf(data, directoryStart + i * entrySize, entrySize);
        if (const uint32_t length = longAt(entry, 12)) {
            tables[longAt(entry, 0)] = partOf(data, longAt(entry, 8), length);
            totalSize += length;
        }
    }
    // Tables that overlap again and again would take far more memory than the job has bytes.
    requireOfFont(totalSize <= 2 * data.size());

    // Taking a table removes it from the map. What is left at the end goes into otherTables, so a
    // table that complete builds itself must not stay behind, or the packed font would get it
    // twice.
    const auto take = [&tables](const char(&name)[5]) {
        const auto entry = tables.extract(tableTag(name));
        return entry ? entry.mapped() : CBytes();
    };
    unpackTable(m_content.head, take("head"));
    unpackTable(m_content.maxp, take("maxp"));
    requireOfFont(getUnitsPerEm() != 0 && getGlyphCount() != 0);
    // This has to come after "head" and "maxp", whose values it uses, and before "loca" and "glyf"
    // are taken, because their presence decides whether metrics are required.
    readMetrics(tables);
    if (const CBytes cmap = take("cmap"); !cmap.empty())
        unpackTable(m_content.cmap, cmap);
    // Along with the check in setGlyph, this keeps the rule that findGlyph returns only glyphs
    // below the glyph count.
    std::erase_if(m_content.cmap.glyphs, [this](const auto& entry) { return entry.second >= getGlyphCount(); });
    if (const CBytes os2 = take("OS/2"); !os2.empty())
        unpackTable(m_content.os2, os2);
    else
        m_content.os2 = makeOS2Table(m_content.head, m_content.hhea);
    // Both tables are taken in either language, so that they don't end up in otherTables, but only
    // PCL XL reads glyphs from them.
    const CBytes locations = take("loca"), outlines = take("glyf");
    if (m_content.language == eLanguage::pclxl && !locations.empty() && !outlines.empty())
        readOutlines(locations, outlines);
    // "hhea" and "hmtx" are still in the map because readMetrics only looks them up. complete
    // writes its own versions of them.
    for (const auto& [tag, bytes] : tables) {
        if (tag != tableTag("hhea") && tag != tableTag("hmtx") && tag != tableTag("gdir") &&
            std::ranges::find(hintTables, tag) == std::end(hintTables))
            m_content.otherTables[tag].assign(bytes.begin(), bytes.end());
    }
    // addOutlineTables writes long offsets, whatever the job used. This can't move up, since
    // readOutlines needs the job's own format to decode "loca".
    m_content.head.indexToLocFormat = 1;
    m_content.maxp.maxSizeOfInstructions = 0;
    m_content.hasTables = true;
}

// Fills hhea, givenMetrics and otherMetric. Where the tables may be absent, a missing "hhea" is
// made from the box in "head". Without both tables no metrics are given, and advances are 0 until
// glyphs bring their own.
void CSoftTrueTypeFont::readMetrics(const CTableData& tables) {
    const auto header = tables.find(tableTag("hhea")), given = tables.find(tableTag("hmtx"));
    const bool required =
        m_content.language == eLanguage::pcl5 || tables.contains(tableTag("glyf")) || tables.contains(tableTag("loca"));
    const bool present = header != tables.end() && given != tables.end();
    requireOfFont(present || !required);
    TTHheaTable& hhea = m_content.hhea;
    if (header != tables.end()) {
        unpackTable(hhea, header->second);
    } else {
        hhea.ascender = m_content.head.yMax;
        hhea.descender = m_content.head.yMin;
        hhea.maxExtent = m_content.head.xMax;
        hhea.caretSlopeRise = 0;
    }
    if (present) {
        // Some drivers cut a large font down to the few metrics that the job needs.
        const auto words = uint32_t(given->second.size() / 2);
        // A long metric takes two words, an extra side bearing one. With 100 glyphs and 10 words
        // of data, a claim of 3 long metrics gives 3 and leaves 4 words for side bearings, which
        // makes 7 given metrics. A claim of 8 is cut to 5, with nothing left over.
        const uint32_t longMetrics = std::min<uint32_t>({hhea.numberOfMetrics, getGlyphCount(), words / 2});
        requireOfFont(longMetrics != 0);
        TTHmtxTable hmtx(longMetrics, std::min(getGlyphCount() - longMetrics, words - 2 * longMetrics));
        unpackTable(hmtx, given->second);
        m_content.givenMetrics = hmtx.metrics;
        // Glyphs that have only a side bearing share the last advance, as the "hmtx" format wants.
        // otherMetric passes the same advance on to all glyphs after them.
        for (const int16_t sideBearing : hmtx.extraSideBearings)
            m_content.givenMetrics.push_back({hmtx.metrics.back().advance, sideBearing});
        m_content.otherMetric = {hmtx.metrics.back().advance, 0};
    }
    // complete writes a full metric for every glyph. The job's own number was needed above to
    // split the data, so it is replaced only now.
    hhea.numberOfMetrics = getGlyphCount();
}

void CSoftTrueTypeFont::readOutlines(CBytes locations, CBytes outlines) {
    const auto offsetOf = [&](size_t glyph) -> size_t {
        // The short format stores half the offset: a word of 16 means byte 32.
        return m_content.head.indexToLocFormat ? longAt(locations, 4 * glyph) : 2u * wordAt(locations, 2 * glyph);
    };
    for (uint16_t glyph = 0; glyph < getGlyphCount(); ++glyph) {
        // The end of a glyph is the start of the next, so "loca" must have one offset more than
        // there are glyphs. Empty outlines aren't stored, and isDefined stays false for them.
        const size_t start = offsetOf(glyph), end = offsetOf(glyph + 1u);
        requireOfFont(start <= end);
        if (const CBytes outline = partOf(outlines, start, end - start); !outline.empty())
            m_content.outlines[glyph].assign(outline.begin(), outline.end());
    }
}

// The segment has a header of 6 bytes, with the default character at byte 2 and the number of
// regions at byte 4, and then 6 bytes for each region. Two regions therefore need exactly 18
// bytes. A later segment replaces an earlier one.
void CSoftTrueTypeFont::readGalleyCharacters(CBytes data) {
    constexpr size_t recordSize = 6;
    requireOfFont(wordAt(data, 0) == 0 && data.size() == (wordAt(data, 4) + 1u) * recordSize);
    m_content.defaultGalleyCharacter = wordAt(data, 2);
    m_content.galleyRegions.clear();
    for (size_t at = recordSize; at < data.size(); at += recordSize)
        m_content.galleyRegions.push_back({wordAt(data, at), wordAt(data, at + 2), wordAt(data, at + 4)});
}

void CSoftTrueTypeFont::readVerticalGlyphs(CBytes data) {
    constexpr size_t pairSize = 4;
    // The list ends with a pair of 0xFFFF words, which the loop leaves out by asking for room for
    // two pairs: 12 bytes give the pairs at 0 and 4. Glyph numbers aren't checked until
    // findVerticalGlyph.
    requireOfFont(data.size() >= pairSize && longAt(data, data.size() - pairSize) == 0xFFFFFFFF);
    for (size_t at = 0; at + 2 * pairSize <= data.size(); at += pairSize)
        m_content.verticalGlyphs[wordAt(data, at)] = wordAt(data, at + 2);
}

void CSoftTrueTypeFont::setGlyph(uint16_t glyph, CBytes outline, std::optional<uint16_t> code,
                                 std::optional<TTMetric> metric) {
    requireOfFont(glyph < getGlyphCount());
    // A code moves only if it already leads to another glyph. If 65 leads to glyph 5, setting
    // glyph 9 with code 65 moves it; for an unknown code, value_or gives the glyph itself, so
    // nothing moves. This must be settled before m_content changes, because retireDOMFont packs
    // the old state.
    const bool movesCode = code && findGlyph(*code).value_or(glyph) != glyph;
    if (m_complete || isDefined(glyph) || movesCode)
        retireDOMFont();
    m_content.outlines[glyph].assign(outline.begin(), outline.end());
    if (code)
        m_content.cmap.glyphs[*code] = glyph;
    if (!metric && glyph >= m_content.givenMetrics.size() && outline.size() >= outlineHeaderSize)
        metric = {getAdvance(glyph), int16_t(wordAt(outline, 2))}; // Any other side bearing would move the glyph.
    if (metric)
        m_content.ownMetrics[glyph] = *metric;
}

// The outline is emptied, not erased, so the glyph still counts as defined and setting it again
// starts another font. Other codes that lead to this glyph lose their outline too.
void CSoftTrueTypeFont::removeCharacter(uint16_t code) {
    const std::optional<uint16_t> glyph = findGlyph(code);
    if (!glyph)
        return;
    retireDOMFont();
    m_content.outlines[*glyph].clear();
    m_content.cmap.glyphs.erase(code);
}

std::optional<uint16_t> CSoftTrueTypeFont::findGlyph(uint16_t code) const {
    const auto found = m_content.cmap.glyphs.find(code);
    return found == m_content.cmap.glyphs.end() ? std::nullopt : std::optional(found->second);
}

// The first region that contains the code wins, and the default serves codes outside all regions.
// The character found is itself a code, which goes through findGlyph. 0xFFFF means that there is
// none, so a region can also switch the default off.
std::optional<uint16_t> CSoftTrueTypeFont::findGalleyGlyph(uint16_t code) const {
    uint16_t character = m_content.defaultGalleyCharacter.value_or(noCharacter);
    for (const CGalleyRegion& region : m_content.galleyRegions) {
        if (code >= region.first && code <= region.last) {
            character = region.character;
            break;
        }
    }
    return character == noCharacter ? std::nullopt : findGlyph(character);
}

std::optional<uint16_t> CSoftTrueTypeFont::findVerticalGlyph(uint16_t glyph) const {
    const auto found = m_content.verticalGlyphs.find(glyph);
    if (found == m_content.verticalGlyphs.end() || found->second >= getGlyphCount())
        return std::nullopt;
    return found->second;
}

Rect CSoftTrueTypeFont::getBounds(uint16_t glyph) const {
    const auto found = m_content.outlines.find(glyph);
    // Composite glyphs have a negative number of contours, which reads as a nonzero word, so they
    // keep their box.
    if (found == m_content.outlines.end() || found->second.size() < outlineHeaderSize || wordAt(found->second, 0) == 0)
        return emptyRect;
    // The cast restores the sign: 0xFF38 is -200. With 1000 units per em, a box from (100, -200)
    // to (600, 700) gives the origin (0.1, -0.2) and the size 0.5 by 0.9.
    const auto ems = [&](size_t offset) { return double(int16_t(wordAt(found->second, offset))) / getUnitsPerEm(); };
    return {ems(2), ems(4), ems(6) - ems(2), ems(8) - ems(4)};
}

uint16_t CSoftTrueTypeFont::getAdvance(uint16_t glyph) const {
    if (const auto own = m_content.ownMetrics.find(glyph); own != m_content.ownMetrics.end())
        return own->second.advance;
    return (glyph < m_content.givenMetrics.size() ? m_content.givenMetrics[glyph] : m_content.otherMetric).advance;
}

const shared_ptr<IDOMFontOpenType>& CSoftTrueTypeFont::getDOMFont() {
    if (!m_font) {
        IDOMFontOpenType::Data data;
        data.embedded = true;
        data.typeCode = IDOMFontOpenType::typeCodePCLDownload;
        m_font = IDOMFontOpenType::createFromData(m_root.get(), data);
    }
    return m_font;
}

// The runs that have the font keep the glyphs that it has now.
void CSoftTrueTypeFont::retireDOMFont() {
    // This must run while m_content still has the old glyphs, so callers change it only
    // afterwards. If no font was handed out, there is nothing to pack.
    complete();
    m_font.reset();
    m_complete = false;
}

// Does nothing if nobody has asked for the font or if it already has its data, so repeated calls
// cost nothing.
void CSoftTrueTypeFont::complete() {
    if (!m_font || m_complete)
        return;
    requireOfFont(m_content.hasTables);
    COTFPackager packager;
    auto hmtx = std::make_unique<TTHmtxTable>(0, 0);
    hmtx->metrics = m_content.givenMetrics;
    // There are never more given metrics than glyphs, so this only adds entries. A glyph's own
    // metric then overrides both kinds, in the same order of precedence as in getAdvance.
    hmtx->metrics.resize(getGlyphCount(), m_content.otherMetric);
    for (const auto& [glyph, metric] : m_content.ownMetrics)
        hmtx->metrics[glyph] = metric;
    updateOS2Table(m_content.os2, m_content.cmap, hmtx->metrics);
    for (const TTTable* table :
         std::initializer_list<const TTTable*>{&m_content.head, &m_content.maxp, &m_content.hhea, &m_content.os2})
        packager.addTable(table->clone());
    auto cmap = std::make_unique<TTCmapTable>();
    cmap->glyphs = m_content.cmap.glyphs;
    // Keeps the table from being empty, and leaves a mapping of code 0 that the job has made. It
    // goes into the copy only, so findGlyph doesn't see it.
    cmap->glyphs.try_emplace(0, 0);
    packager.addTable(std::move(cmap));
    packager.addTable(std::move(hmtx));
    addOutlineTables(packager, m_content.outlines, getGlyphCount());
    for (const auto& [tag, bytes] : m_content.otherTables)
        packager.addTable(makeBlobTable(tag, bytes));
    if (!m_content.otherTables.contains(tableTag("name")))
        packager.addTable(makeNameTable(m_content.name));
    if (!m_content.otherTables.contains(tableTag("post"))) {
        auto post = std::make_unique<TTPostTable>();
        post->underlineThickness = 1;
        packager.addTable(std::move(post));
    }

    IDOMFontSourceFromStream::Data source;
    shared_ptr<IRAInputStream> reader;
    shared_ptr<IRAOutputStream> writer;
    m_root->getTempStore()->createReaderAndWriter(reader, writer);
    packager.write(writer);
    source.stream = reader;
    source.name = "softfont" + std::to_string(dizNewUniqueID()) + ".ttf";
    source.noHinting = true;
    m_font->setFontSource(
        createFromRecord<IDOMFontSourceFromStream>(m_root.get(), classid::CDOMFontSourceFromStream, source));
    // Set only after the source is in place, so that after an exception a later call packs the
    // font again.
    m_complete = true;
}

} // namespace DrunVexa
