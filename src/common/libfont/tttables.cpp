#include "common/libfont/tttables.h"

#include "common/libfont/fieldstream.h"
#include "controller/hostservices.h"

#include <algorithm>
#include <cstring>
#include <tuple>

namespace DIZ::Font {

// ---- Headers and metrics

template<class Stream, class Table> static void visitHeader(Stream&& stream, Table& t) {
    visitFields(stream, t.version, t.ascender, t.descender, t.lineGap, t.advanceMax, t.minFirstSideBearing,
                t.minSecondSideBearing, t.maxExtent, t.caretSlopeRise, t.caretSlopeRun, t.caretOffset);
    for (auto& value : t.reserved)
        visitFields(stream, value);
    visitFields(stream, t.metricDataFormat, t.numberOfMetrics);
}
static constexpr uint32_t headerSize = 36;

template<bool vertical> const uint8_t* TTHeaderTable<vertical>::pack(DizByteOrder order) {
    visitHeader(FieldWriter(this->store(headerSize), order), *this);
    return this->m_bytes.data();
}
template<bool vertical> bool TTHeaderTable<vertical>::unpack(DizByteOrder order, const uint8_t* data, uint32_t length) {
    if (!this->choose(data, length, headerSize))
        return false;
    visitHeader(FieldReader(data, order), *this);
    return true;
}
template<bool vertical> bool TTHeaderTable<vertical>::getTag(uint32_t& tag) const {
    tag = vertical ? tagOf("vhea") : tagOf("hhea");
    return true;
}
template class TTHeaderTable<false>;
template class TTHeaderTable<true>;

template<bool vertical> const uint8_t* TTMetricsTable<vertical>::pack(DizByteOrder order) {
    FieldWriter writer(this->store(uint32_t(4 * metrics.size() + 2 * extraSideBearings.size())), order);
    for (const TTMetric& metric : metrics)
        visitFields(writer, metric.advance, metric.sideBearing);
    for (int16_t bearing : extraSideBearings)
        visitFields(writer, bearing);
    return this->m_bytes.data();
}
template<bool vertical>
bool TTMetricsTable<vertical>::unpack(DizByteOrder order, const uint8_t* data, uint32_t length) {
    if (!this->choose(data, length, uint32_t(4 * metrics.size() + 2 * extraSideBearings.size())))
        return false;
    FieldReader reader(data, order);
    for (TTMetric& metric : metrics)
        visitFields(reader, metric.advance, metric.sideBearing);
    for (int16_t& bearing : extraSideBearings)
        visitFields(reader, bearing);
    return true;
}
template<bool vertical> bool TTMetricsTable<vertical>::getTag(uint32_t& tag) const {
    tag = vertical ? tagOf("vmtx") : tagOf("hmtx");
    return true;
}
template class TTMetricsTable<false>;
template class TTMetricsTable<true>;

// ---- Names

const uint8_t* TTNameTable::pack(DizByteOrder order) {
    std::stable_sort(records.begin(), records.end(), [](const NameRecord& a, const NameRecord& b) {
        return std::tie(a.platformID, a.encodingID, a.languageID, a.nameID) <
               std::tie(b.platformID, b.encodingID, b.languageID, b.nameID);
    });
    size_t start = 6 + 12 * records.size(), size = start;
    for (const NameRecord& record : records)
        size += record.text.size();
    // Offsets have 16 bits.
    if (size - start > 0xffff || start > 0xffff)
        return nullptr;
    uint8_t* bytes = store(uint32_t(size));
    FieldWriter writer(bytes, order);
    visitFields(writer, uint16_t(0), uint16_t(records.size()), uint16_t(start));
    size_t offset = 0;
    for (const NameRecord& record : records) {
        visitFields(writer, record.platformID, record.encodingID, record.languageID, record.nameID,
                    uint16_t(record.text.size()), uint16_t(offset));
        std::memcpy(bytes + start + offset, record.text.data(), record.text.size());
        offset += record.text.size();
    }
    return bytes;
}
bool TTNameTable::unpack(DizByteOrder order, const uint8_t* data, uint32_t length) {
    if (!choose(data, length, 6)) {
        dizDebugMessage("DIZ::Font::TTNameTable::unpack", "Nothing to unpack!");
        return false;
    }
    uint16_t format, count, start;
    FieldReader reader(data, order);
    visitFields(reader, format, count, start);
    if (format != 0)
        return false;
    for (uint32_t i = 0; i < count && 18 + 12 * i <= length; ++i) {
        NameRecord record;
        uint16_t size, offset;
        visitFields(reader, record.platformID, record.encodingID, record.languageID, record.nameID, size, offset);
        uint32_t at = uint32_t(start) + offset;
        if (at + size > length)
            continue; // The text lies outside the table.
        record.text.assign(reinterpret_cast<const char*>(data) + at, size);
        records.push_back(std::move(record));
    }
    return true;
}
bool TTNameTable::getTag(uint32_t& tag) const {
    tag = tagOf("name");
    return true;
}

// ---- OS/2

template<class Stream, class Table> static void visitOS2(Stream&& stream, Table& t) {
    visitFields(stream, t.xAvgCharWidth, t.usWeightClass, t.usWidthClass, t.fsType, t.ySubscriptXSize,
                t.ySubscriptYSize, t.ySubscriptXOffset, t.ySubscriptYOffset, t.ySuperscriptXSize, t.ySuperscriptYSize,
                t.ySuperscriptXOffset, t.ySuperscriptYOffset, t.yStrikeoutSize, t.yStrikeoutPosition, t.sFamilyClass);
    for (auto& value : t.panose)
        visitFields(stream, value);
    for (auto& value : t.ulUnicodeRange)
        visitFields(stream, value);
    for (auto& value : t.achVendID)
        visitFields(stream, value);
    visitFields(stream, t.fsSelection, t.usFirstCharIndex, t.usLastCharIndex, t.sTypoAscender, t.sTypoDescender,
                t.sTypoLineGap, t.usWinAscent, t.usWinDescent);
    if (t.version >= 1)
        visitFields(stream, t.ulCodePageRange[0], t.ulCodePageRange[1]);
    if (t.version >= 2)
        visitFields(stream, t.sxHeight, t.sCapHeight, t.usDefaultChar, t.usBreakChar, t.usMaxContext);
    if (t.version >= 5)
        visitFields(stream, t.usLowerOpticalPointSize, t.usUpperOpticalPointSize);
}
static uint32_t sizeOfOS2(uint16_t version) {
    constexpr uint32_t sizes[] = {78, 86, 96, 96, 96, 100};
    return sizes[std::min<uint16_t>(version, 5)];
}

const uint8_t* TTOS2Table::pack(DizByteOrder order) {
    FieldWriter writer(store(sizeOfOS2(version)), order);
    visitFields(writer, std::min<uint16_t>(version, 5));
    visitOS2(writer, *this);
    return m_bytes.data();
}
bool TTOS2Table::unpack(DizByteOrder order, const uint8_t* data, uint32_t length) {
    if (!choose(data, length, sizeOfOS2(0)))
        return false;
    FieldReader reader(data, order);
    visitFields(reader, version);
    if (version > 5)
        dizDebugMessage("DIZ::Font::TTOS2Table::unpack",
                        "TrueType OS2 table has version > 5. Needs audit of unpacker code.");
    // Some old fonts claim more than they have.
    while (version > 0 && sizeOfOS2(version) > length)
        --version;
    visitOS2(reader, *this);
    m_valid = true;
    return true;
}
bool TTOS2Table::getTag(uint32_t& tag) const {
    tag = tagOf("OS/2");
    return true;
}

// ---- Glyph names

namespace {

// The names that every 'post' table may refer to by number.
const std::vector<CEDLString>& macintoshGlyphNames() {
    static const std::vector<CEDLString> names = [] {
        std::vector<CEDLString> list;
        const char* next =
#include "../data/fonts/macglyphs.inc"
            ;
        while (*next) {
            size_t length = std::strcspn(next, " ");
            list.emplace_back(next, length);
            next += length + (next[length] != 0);
        }
        return list;
    }();
    return names;
}

template<class Stream, class Table> void visitPost(Stream&& stream, Table& t) {
    visitFields(stream, t.version, t.italicAngle, t.underlinePosition, t.underlineThickness, t.isFixedPitch,
                t.minMemType42, t.maxMemType42, t.minMemType1, t.maxMemType1);
}
constexpr uint32_t postSize = 32, withNames = 0x20000, withoutNames = 0x30000;

} // namespace

const uint8_t* TTPostTable::pack(DizByteOrder order) {
    if (version != withNames && version != withoutNames) {
        dizDebugMessage("DIZ::Font::TTPostTable::pack", "Only versions 2 and 3 of the post table is supported...");
        return nullptr;
    }
    // Every name but ".notdef" is written out.
    CEDLString strings;
    std::vector<uint16_t> indices;
    uint16_t next = 258;
    if (version == withNames) {
        for (const CEDLString& name : glyphNames) {
            if (name.size() > 255)
                dizDebugMessage("DIZ::Font::TTPostTable::pack", "Glyph name length out of range! Clampping...");
            const bool isOwn = name != ".notdef" && next != 0; // The last glyphs of a huge font go without names.
            indices.push_back(isOwn ? next++ : 0);
            if (isOwn)
                (strings += char(std::min<size_t>(name.size(), 255))).append(name, 0, 255);
        }
    }
    uint8_t* bytes = store(postSize + (version == withNames ? uint32_t(2 + 2 * indices.size() + strings.size()) : 0));
    FieldWriter writer(bytes, order);
    visitPost(writer, *this);
    if (version == withNames) {
        visitFields(writer, uint16_t(indices.size()));
        for (uint16_t index : indices)
            visitFields(writer, index);
        std::memcpy(bytes + postSize + 2 + 2 * indices.size(), strings.data(), strings.size());
    }
    return bytes;
}
bool TTPostTable::unpack(DizByteOrder order, const uint8_t* data, uint32_t length) {
    if (!choose(data, length, postSize)) {
        dizDebugMessage("DIZ::Font::TTPostTable::unpack", "Nothing to unpack!");
        return false;
    }
    FieldReader reader(data, order);
    visitPost(reader, *this);
    glyphNames.clear();
    if (version == withoutNames)
        return true;
    if (version != withNames || length < postSize + 2)
        return false;
    uint16_t count;
    visitFields(reader, count);
    uint32_t stringsAt = postSize + 2 + 2 * uint32_t(count);
    if (stringsAt > length)
        return false;
    std::vector<CEDLString> strings;
    for (uint32_t at = stringsAt; at < length && at + 1 + data[at] <= length; at += 1 + data[at])
        strings.emplace_back(reinterpret_cast<const char*>(data) + at + 1, data[at]);
    const std::vector<CEDLString>& standard = macintoshGlyphNames();
    for (uint32_t i = 0; i < count; ++i) {
        uint16_t index;
        visitFields(reader, index);
        // Every glyph keeps its place, whatever its name is.
        if (index < standard.size())
            glyphNames.push_back(standard[index]);
        else
            glyphNames.push_back(index - standard.size() < strings.size() ? strings[index - standard.size()]
                                                                          : standard[0]);
    }
    return true;
}
bool TTPostTable::getTag(uint32_t& tag) const {
    tag = tagOf("post");
    return true;
}

// ---- Places of glyphs

const uint8_t* TTLocaTable::pack(DizByteOrder order) {
    FieldWriter writer(store(uint32_t(offsets.size()) * (longFormat ? 4 : 2)), order);
    for (uint32_t offset : offsets) {
        if (longFormat)
            visitFields(writer, offset);
        else
            visitFields(writer, uint16_t(offset / 2));
    }
    return m_bytes.data();
}
bool TTLocaTable::unpack(DizByteOrder order, const uint8_t* data, uint32_t length) {
    if (!choose(data, length, uint32_t(offsets.size()) * (longFormat ? 4 : 2)))
        return false;
    FieldReader reader(data, order);
    for (uint32_t& offset : offsets) {
        uint16_t half;
        if (longFormat) {
            visitFields(reader, offset);
        } else {
            visitFields(reader, half);
            offset = half * 2u;
        }
    }
    return true;
}
bool TTLocaTable::getTag(uint32_t& tag) const {
    tag = tagOf("loca");
    return true;
}

const uint8_t* TTVORGTable::pack(DizByteOrder order) {
    if (version != 0x10000 || vertOriginY.size() > 0xffff) {
        dizDebugMessage("DIZ::Font::TTVORGTable::pack",
                        version != 0x10000 ? "Unsupported VORG Table version!" : "Too many vertical origins metrics!");
        return nullptr;
    }
    FieldWriter writer(store(uint32_t(8 + 4 * vertOriginY.size())), order);
    visitFields(writer, version, defaultVertOriginY, uint16_t(vertOriginY.size()));
    for (const auto& [glyph, y] : vertOriginY)
        visitFields(writer, glyph, y);
    return m_bytes.data();
}
bool TTVORGTable::unpack(DizByteOrder order, const uint8_t* data, uint32_t length) {
    if (!choose(data, length, 8)) {
        dizDebugMessage("DIZ::Font::TTVORGTable::unpack", "Bad size for packed VORG data!");
        return false;
    }
    uint16_t count;
    FieldReader reader(data, order);
    visitFields(reader, version, defaultVertOriginY, count);
    if (version != 0x10000) {
        dizDebugMessage("DIZ::Font::TTVORGTable::unpack", "Unsupported VORG table version!");
        return false;
    }
    if (8 + 4 * uint32_t(count) > length)
        return false;
    vertOriginY.clear();
    for (; count; --count) {
        uint16_t glyph;
        int16_t y;
        visitFields(reader, glyph, y);
        vertOriginY[glyph] = y;
    }
    return true;
}
bool TTVORGTable::getTag(uint32_t& tag) const {
    tag = tagOf("VORG");
    return true;
}

} // namespace DIZ::Font
