/*
 * Converts font tables between their bytes and C++ fields, and reads them from a font through a
 * table accessor. Tables of fixed fields use one field list for both directions, blobs keep their
 * bytes untouched, and the character map is rebuilt from a map of codes to glyphs. A table's
 * m_bytes holds its packed form. Callers either pass bytes to unpack, or fill getStorage and pass
 * null, which the blob table doesn't support. The pointers from pack and getStorage lead into
 * m_bytes, so they last until it is resized or replaced. The read functions at the end turn
 * failures into exceptions.
 */
#include "dom/resources/domsfnt.h"

#include "dom/resources/domfontopentype.h"

#include "common/libfont/fieldstream.h"
#include "controller/edlerror.h"
#include "controller/hostservices.h"

#include <bit>
#include <vector>

namespace DIZ {

namespace Font {

// ---- Tables of fixed fields

namespace {

// The reader and the writer share this list, so its order must be that of the file. The forwarding
// reference lets callers pass a temporary stream.
template<class Stream> void visitHead(Stream&& stream, TTHeadTable& t) {
    visitFields(stream, t.version, t.fontRevision, t.checkSumAdjustment, t.magicNumber, t.flags, t.unitsPerEm,
                t.created, t.modified, t.xMin, t.yMin, t.xMax, t.yMax, t.macStyle, t.lowestRecPPEM, t.fontDirectionHint,
                t.indexToLocFormat, t.glyphDataFormat);
}

template<class Stream> void visitMaxpLimits(Stream& stream, TTMaxpTable& t) {
    visitFields(stream, t.maxPoints, t.maxContours, t.maxCompositePoints, t.maxCompositeContours, t.maxZones,
                t.maxTwilightPoints, t.maxStorage, t.maxFunctionDefs, t.maxInstructionDefs, t.maxStackElements,
                t.maxSizeOfInstructions, t.maxComponentElements, t.maxComponentDepth);
}

// The longer maxp table is the 6 bytes of version and glyph count, followed by 13 limits of 2
// bytes.
constexpr uint32_t headSize = 54, maxpSize = 32, shortMaxpSize = 6;

// What is to be parsed: the given bytes, or those in the table's storage.
bool choose(const CEDLBuffer& storage, const uint8_t*& data, uint32_t& length) {
    // With null data the caller's length is ignored and replaced by that of the storage.
    if (!data) {
        data = storage.data();
        length = storage.length();
    }
    return data && length;
}

} // namespace

const uint8_t* TTHeadTable::pack(DizByteOrder order) {
    m_bytes.resize(headSize);
    visitHead(FieldWriter(m_bytes.data(), order), *this);
    return m_bytes.data();
}
bool TTHeadTable::unpack(DizByteOrder order, const uint8_t* data, uint32_t length) {
    // Extra bytes after the fields are accepted. Given bytes are parsed where they are and not
    // copied to m_bytes, so getStorage doesn't show them.
    if (!choose(m_bytes, data, length) || length < headSize)
        return false;
    visitHead(FieldReader(data, order), *this);
    return true;
}
// unpack doesn't look at the magic number, so a caller who wants it checked has to ask here.
bool TTHeadTable::isValid() const { return magicNumber == 0x5f0f3cf5; }
uint8_t* TTHeadTable::getStorage() {
    m_bytes.resize(headSize);
    return m_bytes.data();
}
int32_t TTHeadTable::getPackedSize() const { return headSize; }
bool TTHeadTable::getTag(uint32_t& tag) const {
    tag = tagOf("head");
    return true;
}
std::unique_ptr<TTTable> TTHeadTable::clone() const { return std::make_unique<TTHeadTable>(*this); }

const uint8_t* TTMaxpTable::pack(DizByteOrder order) {
    // The size depends on the version, so the version must be set before packing. Anything but 1.0
    // is packed in the 6-byte form.
    m_bytes.resize(uint32_t(getPackedSize()));
    FieldWriter writer(m_bytes.data(), order);
    visitFields(writer, version, numGlyphs);
    if (version == 0x10000)
        visitMaxpLimits(writer, *this);
    return m_bytes.data();
}
bool TTMaxpTable::unpack(DizByteOrder order, const uint8_t* data, uint32_t length) {
    if (!choose(m_bytes, data, length) || length < shortMaxpSize)
        return false;
    FieldReader reader(data, order);
    // These two fields are overwritten even if the version is refused afterwards.
    visitFields(reader, version, numGlyphs);
    // Version 0.5 ends after the glyph count. The limits keep the values they had.
    if (version == 0x5000)
        return true;
    if (version != 0x10000 || length < maxpSize)
        return false;
    visitMaxpLimits(reader, *this);
    return true;
}
bool TTMaxpTable::isValid() const { return version == 0x10000 || version == 0x5000; }
uint8_t* TTMaxpTable::getStorage() {
    // The version isn't known before the bytes are there, so the storage has room for the longer
    // form.
    m_bytes.resize(maxpSize);
    return m_bytes.data();
}
int32_t TTMaxpTable::getPackedSize() const { return version == 0x10000 ? maxpSize : shortMaxpSize; }
bool TTMaxpTable::getTag(uint32_t& tag) const {
    tag = tagOf("maxp");
    return true;
}
std::unique_ptr<TTTable> TTMaxpTable::clone() const { return std::make_unique<TTMaxpTable>(*this); }

const uint8_t* TTBlobTable::pack(DizByteOrder) { return m_bytes.data(); }
bool TTBlobTable::unpack(DizByteOrder, const uint8_t* data, uint32_t length) {
    // The storage sets the size and doesn't grow: longer input is cut, and shorter input leaves
    // the rest of the old bytes.
    if (data && m_bytes.length())
        std::memcpy(m_bytes.data(), data, std::min(length, m_bytes.length()));
    return data;
}
bool TTBlobTable::isValid() const { return m_bytes.length(); }
uint8_t* TTBlobTable::getStorage() { return m_bytes.data(); }
int32_t TTBlobTable::getPackedSize() const { return int32_t(m_bytes.length()); }
bool TTBlobTable::getTag(uint32_t& tag) const {
    tag = m_tag;
    return true;
}
std::unique_ptr<TTTable> TTBlobTable::clone() const { return std::make_unique<TTBlobTable>(*this); }
// A negative size counts as 0, which would otherwise become a huge unsigned number.
void TTBlobTable::resize(int32_t size) { m_bytes.resize(uint32_t(std::max(size, 0))); }

// ---- Characters

namespace {

// The header is followed by four arrays of 2-byte entries: end codes, start codes, deltas and
// range offsets, with 2 bytes of padding after the end codes. With two segments they begin at 14,
// 20, 24 and 28.
constexpr uint32_t segmentsAt = 14; // in format 4

// Twice as many codes as there are: segments that overlap more than that are there to keep us busy.
constexpr uint32_t mostFormat4Codes = 2 * 0x10000, mostFormat12Codes = 2 * 0x110000;

// False for one that is cut short.
bool unpackFormat4(const uint8_t* table, uint32_t length, DizByteOrder order, uint16_t glyphLimit,
                   std::map<uint32_t, uint16_t>& glyphs) {
    auto at = [&](uint32_t offset) { return dizReadUInt16(table + offset, order); };
    if (length < 16)
        return false;
    // The subtable's own length may be smaller than the space that is left, so the minimum of 16
    // is checked again below.
    length = std::min(length, uint32_t(at(2)));
    // The field holds twice the number of segments, which is also the size of each array in bytes.
    uint32_t doubled = at(6);
    if (doubled % 2) {
        dizDebugMessage("DIZ::Font::TTCmapTable::unpackFormat4", "odd segcountx2?");
        return false;
    }
    if (length < 16)
        return false;
    uint32_t codes = 0;
    for (uint32_t i = 0; i < doubled; i += 2) {
        uint32_t rangeAt = 16 + 3 * doubled + i;
        // The range offset is the last of the segment's four entries, so this one check covers the
        // reads of the other three.
        if (rangeAt + 2 > length)
            return false;
        uint32_t end = at(segmentsAt + i), start = at(16 + doubled + i);
        uint16_t delta = at(16 + 2 * doubled + i), range = at(rangeAt);
        // Code 0xffff marks the end of the table and isn't a character. The counter has 32 bits,
        // so it can pass an end of 0xffff without wrapping.
        for (uint32_t code = start; code <= end && code < 0xffff; ++code) {
            if (++codes > mostFormat4Codes)
                return false;
            // The sum is meant to wrap at 16 bits: code 0x41 with delta 0xffc4 gives 0x10005,
            // which is glyph 5.
            uint16_t glyph = uint16_t(code + delta);
            if (range) {
                // A range offset counts in bytes from its own place in the table. With rangeAt 28,
                // range 4 and the third code of the segment, the glyph is at 28 + 4 + 4 = 36.
                uint32_t place = rangeAt + range + 2 * (code - start);
                if (place + 2 > length)
                    return false;
                glyph = at(place);
                // Glyph 0 means that the character is missing, so the delta must not turn it into
                // a real glyph.
                if (glyph)
                    glyph = uint16_t(glyph + delta);
            }
            // A glyph beyond the limit ends this segment, but the following segments are still
            // read.
            if (glyph > glyphLimit)
                break;
            // Where segments overlap, the later one wins.
            glyphs[code] = glyph;
        }
    }
    return true;
}

bool unpackFormat12(const uint8_t* table, uint32_t length, DizByteOrder order, std::map<uint32_t, uint16_t>& glyphs) {
    if (length < 16)
        return false;
    // If the table claims fewer than 16 bytes, the first group fails the check below. With no
    // groups at all the result is true and empty.
    length = std::min(length, dizReadUInt32(table + 4, order));
    uint32_t groups = dizReadUInt32(table + 12, order), codes = 0;
    for (uint32_t i = 0; i < groups; ++i) {
        // With 64 bits, a huge number of groups can't make the place wrap round and pass the
        // length check.
        uint64_t place = 16 + uint64_t(i) * 12;
        if (place + 12 > length)
            return false;
        uint32_t start = dizReadUInt32(table + place, order), end = dizReadUInt32(table + place + 4, order);
        uint32_t glyph = dizReadUInt32(table + place + 8, order);
        // There are no characters beyond Unicode, and no glyphs beyond 16 bits.
        for (uint32_t code = start; code <= end && code <= 0x10ffff && glyph + (code - start) <= 0xffff; ++code) {
            // The count includes codes that are set again, so overlapping groups can't prolong the
            // work without limit.
            if (++codes > mostFormat12Codes)
                return false;
            // Groups normally come in ascending order, so the end is the right hint and makes
            // inserting cheap. Another order still works, and a later group replaces the glyph of
            // an earlier one.
            glyphs.insert_or_assign(glyphs.end(), code, uint16_t(glyph + (code - start)));
        }
    }
    return true;
}

// Both ends are inclusive, and glyph belongs to start. Code start + n has the glyph glyph + n.
struct Run {
    uint32_t start, end;
    uint16_t glyph;
};

// Codes in a row whose glyphs are in a row, below the limit.
std::vector<Run> makeRuns(const std::map<uint32_t, uint16_t>& glyphs, uint64_t limit) {
    std::vector<Run> runs;
    for (const auto& [code, glyph] : glyphs) {
        // The map is sorted, so no later code can be below the limit.
        if (code >= limit)
            break;
        Run* last = runs.empty() ? nullptr : &runs.back();
        // Both the code and the glyph must go on by one. The codes 65, 66 and 67 with the glyphs
        // 5, 6 and 9 give the runs 65 to 66 from glyph 5, and 67 alone with glyph 9.
        if (last && code == last->end + 1 && glyph == last->glyph + (code - last->start))
            last->end = code;
        else
            runs.push_back({code, code, glyph});
    }
    return runs;
}

} // namespace

bool TTCmapTable::buildFormat4Subtable(const std::map<uint32_t, uint16_t>& glyphs, CEDLBuffer& bytes,
                                       DizByteOrder order, bool& dropped) {
    // Code 0xffff is left out because the closing segment takes it.
    std::vector<Run> runs = makeRuns(glyphs, 0xffff);
    // A code without a segment maps to glyph 0 anyway, so these runs would just take space. A
    // longer run that begins with glyph 0 has to stay for its other codes.
    std::erase_if(runs, [](const Run& run) { return run.start == run.end && run.glyph == 0; });
    // The last segment ends the table.
    constexpr size_t mostRuns = (0xffff - 16) / 8 - 1;
    // The limit is 8188 runs. With the closing segment they take 16 + 8 * 8189 = 65528 bytes,
    // which still fits the 16-bit length field. The runs are sorted, so the highest codes are the
    // ones dropped.
    dropped = runs.size() > mostRuns;
    if (dropped)
        runs.resize(mostRuns);
    runs.push_back({0xffff, 0xffff, 0});

    auto count = uint32_t(runs.size());
    // The count is at least 1 thanks to the closing segment, so power is never 0. The three search
    // fields below derive from it: 3 segments give a power of 2 and the values 4, 1 and 2.
    uint32_t length = 16 + 8 * count, power = std::bit_floor(count);
    bytes = CEDLBuffer(length, true);
    auto put = [&](uint32_t offset, uint32_t value) { dizWriteUInt16(bytes.data() + offset, uint16_t(value), order); };
    put(0, 4);
    put(2, length);
    put(6, 2 * count);
    put(8, 2 * power);
    put(10, uint32_t(std::countr_zero(power)));
    put(12, 2 * (count - power));
    for (uint32_t i = 0; i < count; ++i) {
        put(segmentsAt + 2 * i, runs[i].end);
        put(16 + 2 * count + 2 * i, runs[i].start);
        // The delta is cut to 16 bits, so it may be negative. For the closing segment, 0xffff + 1
        // wraps to glyph 0. The range offsets aren't written, because glyphs in a row need none,
        // and must be 0 from the new buffer.
        put(16 + 4 * count + 2 * i, i + 1 == count ? 1 : runs[i].glyph - runs[i].start);
    }
    return true;
}

bool TTCmapTable::buildFormat12Subtable(const std::map<uint32_t, uint16_t>& glyphs, CEDLBuffer& bytes,
                                        DizByteOrder order, bool& needed) {
    std::vector<Run> runs = makeRuns(glyphs, uint64_t(1) << 32);
    // The runs are sorted, so the last end is the highest code. The subtable is built even if this
    // is false, as pack may want it for dropped runs.
    needed = !runs.empty() && runs.back().end > 0xffff;
    auto count = uint32_t(runs.size());
    bytes = CEDLBuffer(16 + 12 * count, true);
    auto put = [&](uint32_t offset, uint32_t value) { dizWriteUInt32(bytes.data() + offset, value, order); };
    // The format is a 16-bit field with 2 reserved bytes after it, while the other fields written
    // here have 32 bits.
    dizWriteUInt16(bytes.data(), 12, order);
    put(4, bytes.length());
    put(12, count);
    for (uint32_t i = 0; i < count; ++i) {
        put(16 + 12 * i, runs[i].start);
        put(20 + 12 * i, runs[i].end);
        put(24 + 12 * i, runs[i].glyph);
    }
    return true;
}

const uint8_t* TTCmapTable::pack(DizByteOrder order) {
    CEDLBuffer small, large;
    // The build functions set these flags, and they are read only after both calls have succeeded.
    bool dropped, needsLarge;
    if (!buildFormat4Subtable(glyphs, small, order, dropped) ||
        !buildFormat12Subtable(glyphs, large, order, needsLarge))
        return nullptr;
    // What format 4 had to drop is in the other table, too.
    uint32_t tables = needsLarge || dropped ? 2 : 1, offset = 4 + 8 * tables;
    // The first subtable begins after the header and the records, at 12 with one table and at 20
    // with two.
    m_bytes = CEDLBuffer(offset + small.length() + (tables == 2 ? large.length() : 0), true);
    uint8_t* bytes = m_bytes.data();
    dizWriteUInt16(bytes + 2, uint16_t(tables), order);
    // Each call appends its subtable and moves offset on, so the calls must come in the order of
    // the subtables.
    auto addTable = [&](uint32_t index, uint16_t encoding, const CEDLBuffer& table) {
        uint8_t* record = bytes + 4 + 8 * index;
        dizWriteUInt16(record, 3, order);
        dizWriteUInt16(record + 2, encoding, order);
        dizWriteUInt32(record + 4, offset, order);
        std::memcpy(bytes + offset, table.data(), table.length());
        offset += table.length();
    };
    // Platform 3 has encoding 1 for the 16-bit characters and 10 for the whole of Unicode. The
    // records have to be sorted by encoding, so the small table comes first.
    addTable(0, 1, small);
    if (tables == 2)
        addTable(1, 10, large);
    return bytes;
}

bool TTCmapTable::unpack(DizByteOrder order, const uint8_t* data, uint32_t length) {
    // This limit lets every 16-bit glyph through.
    return unpack(order, 0xffff, data, length);
}

bool TTCmapTable::unpack(DizByteOrder order, uint16_t glyphLimit, const uint8_t* data, uint32_t length) {
    auto refuse = [](const char* reason) {
        dizDebugMessage("DIZ::Font::TTCmapTable::unpack", reason);
        return false;
    };
    // choose points data at the storage if it was null, so this has to be noted before.
    bool given = data;
    if (!choose(m_bytes, data, length))
        return refuse("Nothing to unpack!");
    if (length < 4 || dizReadUInt16(data, order) != 0 || dizReadUInt16(data + 2, order) == 0)
        return refuse("Unknown CMap version!");

    // The most useful first.
    constexpr struct {
        uint16_t platform, encoding;
    } wanted[] = {{3, 10}, {3, 1}, {3, 0}, {0, 4}, {0, 3}, {0, 2}, {0, 1}};
    // This is the index of the pair 3, 0 above and must follow it if the list changes.
    constexpr size_t symbol = 2;
    size_t best = std::size(wanted);
    uint32_t offset = 0;
    // A record ends at 12 + 8 * i, so a count that is too high just ends the search at the last
    // whole record.
    for (uint32_t i = 0; i < dizReadUInt16(data + 2, order) && 12 + 8 * i <= length; ++i) {
        const uint8_t* record = data + 4 + 8 * i;
        // Just the pairs better than the best one so far are tried. A later record can therefore
        // improve the choice but not repeat it, and the first of two equal records stays.
        for (size_t j = 0; j < best; ++j) {
            if (wanted[j].platform == dizReadUInt16(record, order) &&
                wanted[j].encoding == dizReadUInt16(record + 2, order)) {
                best = j;
                offset = dizReadUInt32(record + 4, order);
            }
        }
    }
    // The offset is compared first, so that the subtraction can't wrap. Two bytes are needed for
    // the format.
    if (best == std::size(wanted) || offset > length || length - offset < 2)
        return false;

    const uint8_t* table = data + offset;
    uint16_t format = dizReadUInt16(table, order);
    // Failures up to here leave the old characters in place. After this line a failure can leave
    // the map empty or partly filled.
    glyphs.clear();
    // There is no second try with a less useful subtable if the chosen one has another format.
    if (format != 4 && format != 12) {
        dizDebugMessage("DIZ::Font::TTCmapTable::unpackSubTable", "Cannot unpack cmap subtable of this format");
        return false;
    }
    const bool unpacked = format == 4 ? unpackFormat4(table, length - offset, order, glyphLimit, glyphs)
                                      : unpackFormat12(table, length - offset, order, glyphs);
    if (!unpacked)
        return false;
    // The characters of symbol fonts are known by their plain codes, too.
    if (best == symbol) {
        // For example, the glyph of 0xf041 is also entered for 0x41, unless that code has a glyph
        // of its own.
        for (uint32_t code = 0xf000; code < 0xf0ff; ++code)
            if (auto found = glyphs.find(code); found != glyphs.end())
                glyphs.try_emplace(code & 0xff, found->second);
    }
    // Given bytes don't reach m_bytes by themselves, so packing fills it with a new table built
    // from the characters. Bytes that came from the storage are there already.
    return !given || pack(order) || refuse("Could not repack cmap!");
}

bool TTCmapTable::isValid() const { return !glyphs.empty() || m_bytes.length(); }
uint8_t* TTCmapTable::getStorage() { return m_bytes.data(); }
// This is the size of the last packed or stored bytes. After a change to glyphs it is right again
// once pack has run.
int32_t TTCmapTable::getPackedSize() const { return int32_t(m_bytes.length()); }
bool TTCmapTable::getTag(uint32_t& tag) const {
    tag = tagOf("cmap");
    return true;
}
std::unique_ptr<TTTable> TTCmapTable::clone() const { return std::make_unique<TTCmapTable>(*this); }
// getStorage doesn't make room in this class, so this has to be called before the storage is
// filled.
void TTCmapTable::resize(int32_t size) { m_bytes.resize(uint32_t(std::max(size, 0))); }

} // namespace Font

std::unique_ptr<Font::TTBlobTable> readTableBlob(const shared_ptr<IFontOpenTypeTableAccessor>& accessor, uint32_t tag) {
    if (!accessor)
        throwError(errBadArguments, "No font table accessor");
    // An absent table is a normal answer and gives null, while a table that is there but empty or
    // unreadable throws.
    if (!accessor->hasTable(tag))
        return nullptr;
    int32_t size = accessor->getTableLength(tag);
    if (size <= 0)
        throwError(errBadFont, "Invalid font table size");
    auto blob = std::make_unique<Font::TTBlobTable>(tag, uint32_t(size));
    // The copy must deliver exactly the announced size, or the blob would end in bytes that aren't
    // from the font.
    if (accessor->tableCopy(blob->getStorage(), uint32_t(size), tag) != size)
        throwExplained(errBadFont, "DIZ::getTable", "Could not copy table data?", "Failed to copy font table data");
    return blob;
}

std::unique_ptr<Font::TTCmapTable> readCmapTable(const shared_ptr<IFontOpenTypeTableAccessor>& accessor,
                                                 uint16_t glyphLimit) {
    auto blob = readTableBlob(accessor, Font::tagOf("cmap"));
    // Unlike readTableBlob, this function treats an absent table as an error, so its result is
    // never null.
    if (!blob)
        throwError(errBadFont, "Failed to read cmap table");
    auto table = std::make_unique<Font::TTCmapTable>();
    // Font files have the high byte first. The bytes are passed in explicitly, so the table also
    // repacks itself in that order and doesn't need the blob afterwards.
    if (!table->unpack(dizBigEndian, glyphLimit, blob->getStorage(), uint32_t(blob->getPackedSize())))
        throwError(errBadFont, "Failed to unpack cmap table");
    return table;
}

} // namespace DIZ
