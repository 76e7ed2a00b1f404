/*
 * Reads a CFF font into dictionaries, strings, subroutines and glyphs, lets callers edit these,
 * and lays them out again as a new file. Reading follows the offsets in the Top DICT. An eCFFROS
 * entry there decides between a CID-keyed font, whose parts go to m_fonts, and a name-keyed one,
 * whose only part is m_top. The lists of names, CIDs and part numbers run parallel to
 * m_charStrings, so edits must change them together. Offsets kept in the dictionaries after
 * reading are stale as soon as something is edited; write() replaces them.
 */
#include "common/font/cfffont.h"

#include "common/font/cffcalls.h"
#include "controller/values/byteorder.h"
#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "controller/hostservices.h"
#include "controller/text/numbertext.h"

#include <algorithm>
#include <span>
#include <unordered_set>

namespace DIZ {

namespace {

constexpr const char* standardStrings[] = {
#include "../data/fonts/cffstrings.inc"
};
constexpr size_t standardCount = std::size(standardStrings);

const char* const blankSubr = "\x0b"; // It returns at once.

// A range of standard strings: the first and how many there are.
struct StringRange {
    uint16_t first, count;
};
// SIDs 0 to 228 in order, so in this charset the number of a glyph is also its SID.
constexpr StringRange isoAdobe[] = {{0, 229}};
constexpr StringRange expert[] = {
#include "../data/fonts/cffexpert.inc"
};
constexpr StringRange expertSubset[] = {
#include "../data/fonts/cffexpertsubset.inc"
};

[[noreturn]] void fail() { throwError(errFontProcessing); }
[[noreturn]] void fail(const char* function, const char* message) {
    dizDebugMessage(function, message);
    fail();
}

// Each comparison that holds adds a byte: 0xff fits in one, 0x100 needs two.
int offsetSize(size_t last) { return 1 + (last > 0xff) + (last > 0xffff) + (last > 0xffffff); }

// Writes the lowest bytes of the value, highest first. A negative number cast to uint64_t
// therefore comes out in two's complement.
void put(CEDLString& out, uint64_t value, int bytes) {
    while (bytes--)
        out += char(value >> 8 * bytes);
}

// Writes the count, the offset size, one offset more than there are objects, and then the objects.
// "ab" and "c" become 00 02, 01, 01 03 04, "abc". An empty INDEX is the count alone.
CEDLString packIndex(const std::vector<CEDLString>& index) {
    CEDLString out;
    if (index.size() > 0xffff)
        fail();
    put(out, index.size(), 2);
    if (index.empty())
        return out;
    // Offsets count from the byte before the objects, so the first is 1. The last one is the
    // largest and decides how wide they all are.
    size_t end = 1;
    for (const CEDLString& object : index)
        end += object.size();
    int size = offsetSize(end);
    put(out, uint64_t(size), 1);
    end = 1;
    put(out, end, size);
    for (const CEDLString& object : index) {
        end += object.size();
        put(out, end, size);
    }
    for (const CEDLString& object : index)
        out += object;
    return out;
}

void putLongInteger(CEDLString& out, int64_t value) {
    out += char(29);
    put(out, uint64_t(value), 4);
}

// Whole numbers take the shortest form that holds them, others are written as reals.
// Reader::dict() reads the same forms back.
void putNumber(CEDLString& out, double value) {
    if (value == std::floor(value) && std::abs(value) <= INT32_MAX) {
        auto v = int32_t(value);
        if (v >= -107 && v <= 107) {
            out += char(v + 139);
        } else if (v >= 108 && v <= 1131) {
            // 1000 becomes 892 + 0xf700 = 0xfa7c, the bytes 250 and 124. Adding 247 << 8 puts the
            // marker and the high bits of the number into one byte.
            put(out, uint64_t((v - 108) + (247 << 8)), 2);
        } else if (v <= -108 && v >= -1131) {
            put(out, uint64_t((-v - 108) + (251 << 8)), 2);
        } else if (v >= INT16_MIN && v <= INT16_MAX) {
            out += char(28);
            put(out, uint64_t(v), 2);
        } else {
            putLongInteger(out, v);
        }
        return;
    }
    // Infinity and NaN both fail the test for whole numbers and end here, since a DICT has no way
    // to write them.
    if (!std::isfinite(value))
        fail();
    // A real is written as nibbles: digits, a point, the exponent.
    char text[40];
    // 0.039625 gives the nibbles 0 a 0 3 9 6 2 5 f, padded with another f, and so the bytes 30, 0a
    // 03 96 25 ff.
    dizSnprintf(text, sizeof text, "%.9g", value);
    std::vector<uint8_t> nibbles;
    for (const char* next = text; *next; ++next) {
        if (*next >= '0' && *next <= '9')
            nibbles.push_back(uint8_t(*next - '0'));
        else if (*next == '.')
            nibbles.push_back(0xa);
        else if (*next == '-')
            nibbles.push_back(0xe);
        else if (*next == 'e') // A sign always follows, and goes with it.
            nibbles.push_back(*++next == '-' ? 0xc : 0xb);
    }
    nibbles.push_back(0xf);
    if (nibbles.size() % 2)
        nibbles.push_back(0xf);
    out += char(30);
    for (size_t i = 0; i < nibbles.size(); i += 2)
        out += char(nibbles[i] << 4 | nibbles[i + 1]);
}

// Other entries, such as those of multiple masters, are dropped: OTS 8.2, with which browsers check their fonts,
// refuses a font that has them.
bool isKnownKey(uint16_t key) {
    return key <= eCFFnominalWidthX || (key >= eCFFCopyright && key <= eCFFForceBold) ||
           (key >= eCFFLanguageGroup && key <= eCFFPostScript) || (key >= eCFFROS && key <= eCFFFontName);
}

// FreeType 2.12 refuses a font whose boxes or matrices lack numbers.
bool hasItsOperands(uint16_t key, size_t count) {
    // An entry that fails this is left out on reading, so getFontBBox() and getFontMatrix() fall
    // back to their defaults.
    return key == eCFFFontBBox ? count == 4 : key != eCFFFontMatrix || count == 6;
}

// NaN fails both comparisons too, so a number that passes can be cast to size_t.
bool isPlace(double value) { return value >= 0 && value <= INT32_MAX; }

// The number must be 0, 1 or 2; the caller has to check that. The span points into the constant
// tables and stays valid after the return.
std::span<const StringRange> predefinedCharset(size_t number) {
    const std::span<const StringRange> charsets[] = {isoAdobe, expert, expertSubset};
    return charsets[number];
}

// The first range relies on the order of the keys and includes eCFFPrivate, so its size is written
// in five bytes just like its offset.
bool isOffset(uint16_t key) {
    return (key >= eCFFcharset && key <= eCFFSubrs) || key == eCFFFDArray || key == eCFFFDSelect;
}

// Offsets always take five bytes, so that the file can be laid out before they are known.
CEDLString packDict(const std::map<uint16_t, std::vector<double>>& dict) {
    CEDLString out;
    auto add = [&](uint16_t key, const std::vector<double>& values) {
        if (values.empty())
            return;
        for (double value : values) {
            if (isOffset(key))
                putLongInteger(out, int64_t(value));
            else
                putNumber(out, value);
        }
        // A two-byte key holds the escape 12 in its upper byte, so writing the key also writes the
        // escape.
        put(out, key, key > 0xff ? 2 : 1);
    };
    // What makes a font CID-keyed comes first.
    if (auto ros = dict.find(eCFFROS); ros != dict.end())
        add(eCFFROS, ros->second);
    // The map sorts by key, which would put eCFFROS, a two-byte operator, behind all those of one
    // byte.
    for (const auto& [key, values] : dict)
        if (key != eCFFROS)
            add(key, values);
    return out;
}

bool hasThree(const std::vector<double>* numbers) { return numbers && numbers->size() == 3; }

} // namespace

// ---- Reading

class CCFFFont::Reader {
public:
    explicit Reader(const CEDLString& data) : m_data(data) {}
    size_t size() const { return m_data.size(); }
    uint32_t number(size_t at, int bytes) const {
        // The comparison subtracts instead of adding, so a huge offset cannot wrap round and pass.
        if (at > size() || size() - at < size_t(bytes))
            fail();
        uint32_t value = 0;
        for (int i = 0; i < bytes; ++i)
            value = value << 8 | uint8_t(m_data[at + size_t(i)]);
        return value;
    }
    CEDLString bytes(size_t at, size_t count) const {
        if (at > size() || size() - at < count)
            fail();
        return m_data.substr(at, count);
    }
    // Reads an INDEX and moves `at` to its end.
    Index index(size_t& at) const {
        Index objects;
        uint32_t count = number(at, 2);
        at += 2;
        if (count == 0)
            return objects;
        int size = int(number(at++, 1));
        if (size < 1 || size > 4)
            fail();
        // This is the byte before the objects, from which offsets count. With two objects and
        // one-byte offsets at 3, 4 and 5 it is 5, and offset 1 leads to byte 6.
        size_t data = at + size_t(count + 1) * size_t(size) - 1;
        uint32_t start = number(at, size);
        for (uint32_t i = 0; i < count; ++i) {
            at += size_t(size);
            uint32_t end = number(at, size);
            // Equal offsets are allowed and give an empty object. bytes() checks that each object
            // lies within the data.
            if (end < start)
                fail();
            objects.push_back(bytes(data + start, end - start));
            start = end;
        }
        at = data + start;
        return objects;
    }
    // Turns nibbles into text until nibble 15 ends the number: 0a 00 1f gives "0.001". The rest of
    // the last byte is ignored. If the end nibble is missing, number() fails at the end of the
    // data.
    double real(size_t& at) const {
        static constexpr const char* parts[] = {"0", "1", "2", "3", "4",  "5", "6", "7",
                                                "8", "9", ".", "E", "E-", "",  "-"};
        for (CEDLString text;;) {
            const uint32_t byte = number(at++, 1);
            for (const uint32_t nibble : {byte >> 4, byte & 15}) {
                if (nibble == std::size(parts))
                    return dizStrtod(text.c_str(), nullptr);
                text += parts[nibble];
            }
        }
    }
    static Dict dict(const CEDLString& text);

private:
    // Only a reference is kept, so the string must outlive the reader.
    const CEDLString& m_data;
};

// Numbers pile up until an operator takes them as its entry. If an operator comes twice, the later
// entry replaces the earlier one. Bytes that start neither a number nor an operator are skipped.
CCFFFont::Dict CCFFFont::Reader::dict(const CEDLString& text) {
    Reader in(text);
    Dict result;
    Numbers operands;
    for (size_t at = 0; at < text.size();) {
        uint32_t first = in.number(at++, 1);
        if (first <= 21) {
            auto key = uint16_t(first);
            if (first == 12)
                key = uint16_t(0xc00 | in.number(at++, 1));
            if (isKnownKey(key) && hasItsOperands(key, operands.size()))
                result[key] = operands;
            // This also happens when the entry was dropped; otherwise its numbers would go to the
            // next operator.
            operands.clear();
        } else if (first == 28) {
            operands.push_back(int16_t(in.number(at, 2)));
            at += 2;
        } else if (first == 29) {
            operands.push_back(int32_t(in.number(at, 4)));
            at += 4;
        } else if (first == 30) {
            operands.push_back(in.real(at));
        } else if (first >= 32 && first <= 246) {
            operands.push_back(int32_t(first) - 139);
        } else if (first >= 247 && first <= 250) {
            operands.push_back((first - 247) * 256 + in.number(at++, 1) + 108);
        } else if (first >= 251 && first <= 254) {
            // The sum is unsigned and must become signed before it is negated. The bytes 251 and 0
            // give -108.
            operands.push_back(-int32_t((first - 251) * 256 + in.number(at++, 1) + 108));
        }
    }
    return result;
}

namespace {

// Returns the offset that a DICT entry holds as its only number.
size_t offsetOf(const std::map<uint16_t, std::vector<double>>& dict, uint16_t key) {
    // A missing entry is an error here, so callers for which the entry is optional look for it
    // first.
    auto entry = dict.find(key);
    if (entry == dict.end() || entry->second.size() != 1 || !isPlace(entry->second[0]))
        fail();
    return size_t(entry->second[0]);
}

} // namespace

// Replaces the whole font. m_loaded is set at the very end, once every part has been read and
// checked.
void CCFFFont::initFromData(const CEDLString& data) {
    *this = CCFFFont();
    Reader file(data);
    // The third byte is the size of the header, and the names begin behind it. Each call of
    // index() moves `at` on, so names, Top DICTs, strings and global subroutines must be read in
    // this order.
    size_t at = file.number(2, 1);
    Index names = file.index(at);
    if (names.size() > 1)
        throwError(errUndefined); // A set of several fonts is not supported.
    if (!names.empty())
        m_fontName = names[0];
    Index topDicts = file.index(at);
    if (topDicts.empty() || topDicts[0].empty())
        fail();
    m_top.dict = Reader::dict(topDicts[0]);
    // The repair of eCFFROS below needs these strings, because getSIDForString() searches them and
    // may append to them.
    readStrings(file.index(at));
    // The damaged name of a collection costs only that name.
    if (const auto ros = m_top.dict.find(eCFFROS); ros != m_top.dict.end() && !hasThree(&ros->second))
        ros->second = {double(getSIDForString("Adobe")), double(getSIDForString("Identity")), 0};
    m_globalSubrs = file.index(at);
    size_t charStrings = offsetOf(m_top.dict, eCFFCharStrings);
    m_charStrings = file.index(charStrings);

    if (m_top.dict.contains(eCFFROS)) {
        size_t fonts = offsetOf(m_top.dict, eCFFFDArray);
        const Index dicts = file.index(fonts);
        if (dicts.empty() || dicts.size() > 256) // Thousands that share large subroutines would fill the memory.
            fail();
        for (const CEDLString& dict : dicts) {
            // The reference is good only until the next part is added, so each part is finished
            // within its own round.
            Part& font = m_fonts.emplace_back();
            font.dict = Reader::dict(dict);
            readPart(file, font);
        }
        readCharset(file);
        // This comes after the parts and the charstrings: it makes one entry per glyph and checks
        // each against the number of parts.
        readFDSelect(file);
    } else {
        readEncoding(file);
        readCharset(file);
        readPart(file, m_top);
    }
    m_loaded = true;
}

// The first string of the font has the SID standardCount. If a string occurs twice, m_sids keeps
// the later SID.
void CCFFFont::readStrings(Index strings) {
    m_strings = std::move(strings);
    for (size_t i = 0; i < m_strings.size(); ++i)
        m_sids[m_strings[i]] = uint16_t(standardCount + i);
}

// An offset up to 2 is not followed as a place in the file. m_encoding then stays empty, and
// write() leaves the entry as it was.
void CCFFFont::readEncoding(const Reader& file) {
    auto entry = m_top.dict.find(eCFFEncoding);
    if (entry == m_top.dict.end() || offsetOf(m_top.dict, eCFFEncoding) <= 2)
        return;
    size_t at = offsetOf(m_top.dict, eCFFEncoding);
    uint32_t format = file.number(at, 1), count = file.number(at + 1, 1);
    if ((format & 0x7f) > 1)
        fail("CCFFFont::readEncoding", "Encoding format out of range!");
    // Format 0 has one byte for each code, format 1 two for each range. The high bit announces a
    // supplement of three-byte entries: format 0x81 with 3 ranges and 2 supplements takes 2 + 6 +
    // 1 + 6 = 15 bytes.
    size_t size = 2 + count * (format & 0x7f ? 2 : 1);
    if (format & 0x80)
        size += 1 + 3 * file.number(at + size, 1);
    m_encoding = file.bytes(at, size);
}

void CCFFFont::readCharset(const Reader& file) {
    size_t count = m_charStrings.size();
    size_t at = m_top.dict.contains(eCFFcharset) ? offsetOf(m_top.dict, eCFFcharset) : 0;
    std::vector<uint16_t> values;
    // 0, 1 and 2 number predefined charsets, and a missing entry counts as 0. These hold SIDs,
    // which are of no use to a CID-keyed font.
    if (at <= 2) {
        if (isCIDFont())
            fail();
        for (const StringRange& range : predefinedCharset(at))
            for (uint16_t i = 0; i < range.count; ++i)
                values.push_back(uint16_t(range.first + i));
        if (count > values.size())
            fail();
        values.resize(count);
    } else {
        const char* const function = "CCFFFont::readCharSet";
        const uint32_t format = file.number(at++, 1);
        if (format > 2)
            fail(function, "Unknown charsets!");
        // The file has no entry for the first glyph, whose value is always 0.
        if (count)
            values.push_back(0);
        while (values.size() < count) {
            // A list of ranges may end early. The glyphs without an entry are numbered like the first.
            if (format && at + 2 + format > file.size()) {
                dizDebugMessagef(function, "Format %u CharSet incomplete!", format);
                values.resize(count);
                break;
            }
            // Format 0 lists single values. Formats 1 and 2 add how many more follow, in one byte
            // or two, so the format number is also the size of that field.
            uint32_t first = file.number(at, 2), further = format ? file.number(at + 2, int(format)) : 0;
            at += 2 + format;
            // A range adds `further` + 1 values. With 10 glyphs and one value so far, 8 further
            // ones fill the list exactly, 9 are one too many and get cut by the loop below, and 10
            // fail.
            if (values.size() + further >= count) {
                dizDebugMessagef(function, "Badly formatted format %u charsets!", format);
                // Some fonts claim a glyph too many.
                if (values.size() + further > count)
                    fail();
                dizDebugMessage(function, "Attempting to continue.");
            }
            for (uint32_t i = 0; i <= further && values.size() < count; ++i)
                values.push_back(uint16_t(first + i));
        }
    }
    // The same numbers are CIDs in this kind of font and SIDs of glyph names in the other.
    if (isCIDFont()) {
        m_cids = std::move(values);
        return;
    }
    // A glyph whose name the font lacks is shown all the same, under another one.
    for (uint16_t sid : values)
        m_glyphNames.push_back(sid < standardCount + m_strings.size() ? getStringForSID(sid) : ".notdef");
    renameDuplicates();
}

// Glyphs are told apart by their names: the later one gets a number.
void CCFFFont::renameDuplicates() {
    // All names are gathered before any is changed, so that a new name cannot collide with a later
    // glyph. For "a", "a", "a0" the second becomes "a1", since "a0" is taken.
    std::unordered_set<CEDLString> seen;
    std::vector<size_t> duplicates;
    for (size_t i = 0; i < m_glyphNames.size(); ++i)
        if (!seen.insert(m_glyphNames[i]).second)
            duplicates.push_back(i);
    // The counter goes on for each name, so many glyphs of the same name do not try the same
    // numbers again.
    std::unordered_map<CEDLString, uint32_t> next;
    for (size_t i : duplicates) {
        const CEDLString name = m_glyphNames[i];
        do
            m_glyphNames[i] = name + std::to_string(next[name]++);
        while (!seen.insert(m_glyphNames[i]).second);
    }
}

void CCFFFont::readPart(const Reader& file, Part& part) {
    auto entry = part.dict.find(eCFFPrivate);
    if (entry == part.dict.end() || entry->second.size() != 2 || !isPlace(entry->second[0]) ||
        !isPlace(entry->second[1]))
        fail();
    auto size = size_t(entry->second[0]), at = size_t(entry->second[1]);
    part.privateDict = Reader::dict(file.bytes(at, size));
    if (part.privateDict.contains(eCFFSubrs)) {
        // This offset counts from the start of the Private DICT: with the DICT at 1000 and an
        // entry of 50, the subroutines are at 1050.
        at += offsetOf(part.privateDict, eCFFSubrs);
        part.subrs = file.index(at);
    }
}

void CCFFFont::readFDSelect(const Reader& file) {
    size_t at = offsetOf(m_top.dict, eCFFFDSelect);
    uint32_t format = file.number(at++, 1);
    m_fdSelect.resize(m_charStrings.size());
    if (format == 0) {
        for (uint8_t& fd : m_fdSelect)
            fd = uint8_t(file.number(at++, 1));
    } else if (format == 3) {
        uint32_t ranges = file.number(at, 2);
        at += 2;
        for (; ranges; --ranges, at += 3) {
            // A range ends where the next one begins, so the end is read from the three bytes that
            // follow. After the last range a closing glyph number stands there.
            uint32_t first = file.number(at, 2), end = file.number(at + 3, 2);
            auto fd = uint8_t(file.number(at + 2, 1));
            // Glyphs that no range covers keep part 0 from the resize above.
            for (uint32_t i = first; i < end && i < m_fdSelect.size(); ++i)
                m_fdSelect[i] = fd;
        }
    } else {
        fail("CCFFFont::readFDSelect", "Unknown FDSelect format!");
    }
    for (uint8_t fd : m_fdSelect)
        if (fd >= m_fonts.size())
            fail();
}

// ---- Strings

std::span<const char* const> getStandardEncodingGlyphs() { return std::span(standardStrings).subspan(1, 149); }

// Takes a double because DICT entries hold their SIDs as such.
CEDLString CCFFFont::getStringForSID(double sid) const {
    if (sid >= 0 && sid < double(standardCount))
        return standardStrings[size_t(sid)];
    // For a negative SID the subtraction wraps round, which is why the next test looks at the sign
    // as well.
    auto place = size_t(std::max(sid, 0.0)) - standardCount;
    if (sid < 0 || place >= m_strings.size())
        throwExplained(errUndefined, "CCFFFont::getNameForSID", "No STRINGS index entry for non-standard SID!");
    return m_strings[place];
}

// Searches the standard strings, then those of the font, and appends the text if neither has it.
// Merely asking can therefore change the font.
uint16_t CCFFFont::getSIDForString(const CEDLString& text) {
    static const std::unordered_map<CEDLString, uint16_t> standard = [] {
        std::unordered_map<CEDLString, uint16_t> all;
        for (size_t i = 0; i < standardCount; ++i)
            all[standardStrings[i]] = uint16_t(i);
        return all;
    }();
    if (auto known = standard.find(text); known != standard.end())
        return known->second;
    if (auto known = m_sids.find(text); known != m_sids.end())
        return known->second;
    // The sum is the SID that the new string will get, so 0xffff itself is still allowed.
    if (m_strings.size() + standardCount > 0xffff)
        fail();
    m_strings.push_back(text);
    return m_sids[text] = uint16_t(standardCount + m_strings.size() - 1);
}

// ---- Asking and editing

void CCFFFont::requireLoaded() const {
    if (!m_loaded)
        throwError(errUndefined);
}
// A name-keyed font has a single part, number 0, which is m_top.
const CCFFFont::Part& CCFFFont::part(uint32_t fd) const {
    requireLoaded();
    if (fd >= (isCIDFont() ? m_fonts.size() : 1))
        throwError(errBadArguments);
    return isCIDFont() ? m_fonts[fd] : m_top;
}
const CCFFFont::Dict& CCFFFont::dict(int fd) const {
    requireLoaded();
    if (fd == topDict)
        return m_top.dict;
    if (fd < 0 || size_t(fd) >= m_fonts.size())
        throwError(errBadArguments);
    return m_fonts[size_t(fd)].dict;
}
const CEDLString& CCFFFont::at(const Index& index, size_t place) {
    if (place >= index.size())
        throwError(errBadArguments);
    return index[place];
}
// Gaps are filled: adding number 5 to three subroutines makes 3 and 4 return at once. When the
// count reaches 1240 or 33900, getSubrBias() changes, and with it the subroutine that a number in
// a charstring means.
void CCFFFont::addSubr(Index& subrs, uint32_t index, const CEDLString& bytes) {
    if (index > 0xfffe)
        throwError(errBadArguments);
    if (index >= subrs.size())
        subrs.resize(index + 1, blankSubr);
    subrs[index] = bytes;
}
// Unused subroutines are blanked and not removed, since calls depend on their places and their
// count. `called` must have been made when this font had as many subroutines as now, or its
// lookups throw.
void CCFFFont::keepOnlySubrs(const CCFFCalls& called) {
    for (uint32_t i = 0; i < getNumGlobalSubrs(); ++i)
        if (!called.callsGlobalSubr(i))
            m_globalSubrs[i] = blankSubr;
    for (uint32_t fd = 0; fd < std::max(getNumFDs(), 1u); ++fd)
        for (uint32_t i = 0; i < getNumLocalSubrs(fd); ++i)
            if (!called.callsLocalSubr(i, fd))
                part(fd).subrs[i] = blankSubr;
}

// The count fits: an INDEX is read with a 16-bit count, and adding glyphs stops at 0xffff.
uint16_t CCFFFont::getNumGlyphs() const {
    requireLoaded();
    return uint16_t(m_charStrings.size());
}
const CEDLString& CCFFFont::getGlyphName(uint16_t glyph) const { return at(m_glyphNames, glyph); }
// In a name-keyed font m_cids is empty, so this throws for every glyph.
uint16_t CCFFFont::getCID(uint16_t glyph) const {
    if (glyph >= m_cids.size())
        throwError(errBadArguments);
    return m_cids[glyph];
}
uint8_t CCFFFont::getFD(uint16_t glyph) const {
    if (glyph >= m_fdSelect.size())
        throwError(errBadArguments);
    return m_fdSelect[glyph];
}
// The name is stored as it is. makeCharset() later turns it into a SID and fails if there are not
// as many names as charstrings.
void CCFFFont::addGlyph(const CEDLString& charString, const CEDLString& name) {
    requireLoaded();
    if (isCIDFont() || m_charStrings.size() >= 0xffff)
        throwError(errUndefined);
    m_charStrings.push_back(charString);
    m_glyphNames.push_back(name);
}
void CCFFFont::addCIDGlyph(const CEDLString& charString, uint16_t cid, uint8_t fd) {
    if (!isCIDFont() || m_charStrings.size() >= 0xffff)
        fail();
    if (fd >= m_fonts.size())
        throwError(errBadArguments);
    m_charStrings.push_back(charString);
    m_cids.push_back(cid);
    m_fdSelect.push_back(fd);
}
// Dictionaries, strings and subroutines stay, so that glyphs can be added anew.
void CCFFFont::clearGlyphs() {
    requireLoaded();
    m_charStrings.clear();
    m_glyphNames.clear();
    m_cids.clear();
    m_fdSelect.clear();
    // The codes of the old encoding would lead to whichever glyphs get those numbers next.
    if (!m_encoding.empty())
        m_encoding.assign("\1\0", 2); // This encoding has no codes.
}

// The first two numbers, at places 0 and 1, are SIDs. The third is a plain number, which
// getSupplement() returns.
CEDLString CCFFFont::getROS(size_t place) const {
    const Numbers* ros = find(eCFFROS);
    if (!hasThree(ros))
        fail();
    return getStringForSID((*ros)[place]);
}
int32_t CCFFFont::getSupplement() const {
    const Numbers* ros = find(eCFFROS);
    if (!hasThree(ros))
        fail();
    return int32_t((*ros)[2]);
}

CEDLString CCFFFont::getFontName() const {
    requireLoaded();
    return m_fontName;
}
// An absent entry gives an empty string, but a SID that the font does not have throws.
CEDLString CCFFFont::getString(eCFFKey key) const {
    const Numbers* sid = find(key);
    return sid && sid->size() == 1 ? getStringForSID((*sid)[0]) : CEDLString();
}
void CCFFFont::setString(eCFFKey key, const CEDLString& text) { dict(topDict)[key] = {double(getSIDForString(text))}; }

Rect CCFFFont::getFontBBox(int fd) const {
    const Numbers* box = find(eCFFFontBBox, fd);
    if (!box)
        return {0, 0, 0, 0};
    if (box->size() != 4)
        fail();
    // The font stores two opposite corners, a Rect one corner and a size: -50 -200 1000 800
    // becomes x -50, y -200, width 1050, height 1000. setFontBBox() converts back.
    return {(*box)[0], (*box)[1], (*box)[2] - (*box)[0], (*box)[3] - (*box)[1]};
}
void CCFFFont::setFontBBox(const Rect& box) {
    dict(topDict)[eCFFFontBBox] = {box.x, box.y, box.x + box.width, box.y + box.height};
}
Matrix CCFFFont::getFontMatrix(int fd) const {
    const Numbers* m = find(eCFFFontMatrix, fd);
    if (!m)
        return {0.001, 0, 0, 0.001, 0, 0};
    if (m->size() != 6)
        fail();
    return {(*m)[0], (*m)[1], (*m)[2], (*m)[3], (*m)[4], (*m)[5]};
}
void CCFFFont::setFontMatrix(const Matrix& m, int fd) { dict(fd)[eCFFFontMatrix] = {m.a, m.b, m.c, m.d, m.e, m.f}; }

bool CCFFFont::pushFontMatrixToFDs() {
    if (!hasFontMatrix())
        return false;
    Matrix top = getFontMatrix();
    // A part without a matrix gets the top one alone. getFontMatrix() would return its default of
    // 0.001 for such a part, and the product would shrink the glyphs a thousandfold.
    for (int fd = 0; fd < int(m_fonts.size()); ++fd)
        setFontMatrix(hasFontMatrix(fd) ? concat(getFontMatrix(fd), top) : top, fd);
    removeFontMatrix();
    return true;
}

// Returns whether anything was changed.
bool CCFFFont::normaliseTopDict(bool dropFontMatrix) {
    bool changed = dropFontMatrix && dict(topDict).erase(eCFFFontMatrix);
    // Some makers copy the entries of the whole font into its parts, where OTS 8.2 refuses them.
    for (Part& font : m_fonts)
        changed |=
            std::erase_if(font.dict, [](const auto& e) { return e.first >= eCFFROS && e.first <= eCFFFDSelect; }) > 0;
    // The box is replaced by zeros if it is absent or empty, or if it lies wholly more than 2000
    // units to one side of the origin.
    Rect box = getFontBBox();
    constexpr double far = 2000;
    if (box.isEmpty() || box.x + box.width < -far || box.y + box.height < -far || box.x > far || box.y > far ||
        !find(eCFFFontBBox)) {
        setFontBBox({0, 0, 0, 0});
        changed = true;
    }
    return changed;
}

// The pointer leads into the dictionary and must not be used after that entry has been erased.
const CCFFFont::Numbers* CCFFFont::find(eCFFKey key, int fd) const {
    auto entry = dict(fd).find(key);
    return entry == dict(fd).end() ? nullptr : &entry->second;
}
const CCFFFont::Numbers* CCFFFont::findPrivate(eCFFKey key, uint32_t fd) const {
    auto entry = part(fd).privateDict.find(key);
    return entry == part(fd).privateDict.end() ? nullptr : &entry->second;
}
// An absent or empty entry gives the default of the CFF format, which is 0 for keys not listed
// here.
double CCFFFont::getPrivateNumber(eCFFKey key, uint32_t fd) const {
    if (const Numbers* value = findPrivate(key, fd); value && !value->empty())
        return (*value)[0];
    switch (key) {
    case eCFFBlueFuzz:
        return 1;
    case eCFFBlueScale:
        return 0.039625;
    case eCFFBlueShift:
        return 7;
    case eCFFExpansionFactor:
        return 0.06;
    default:
        return 0;
    }
}

// Makes one part the whole font. All glyphs then use its Private DICT and subroutines, so they
// should belong to that part beforehand.
void CCFFFont::convertToNameKeyed(uint32_t fd) {
    if (fd >= m_fonts.size())
        fail();
    // This comes first because the top matrix is erased below, and the part must have taken it in
    // by then.
    pushFontMatrixToFDs();
    for (uint16_t key : {eCFFROS, eCFFCIDFontVersion, eCFFCIDFontRevision, eCFFCIDFontType, eCFFCIDCount, eCFFUIDBase,
                         eCFFFDArray, eCFFFDSelect, eCFFFontName, eCFFFontMatrix})
        m_top.dict.erase(key);
    Part& font = m_fonts[fd];
    if (font.dict.contains(eCFFFontMatrix))
        m_top.dict[eCFFFontMatrix] = font.dict[eCFFFontMatrix];
    m_top.privateDict = std::move(font.privateDict);
    m_top.subrs = std::move(font.subrs);
    m_encoding.assign("\1\0", 2);
    m_glyphNames.clear();
    // The old numbers were CIDs, so names are made up: ".notdef", "gid1", "gid2" and so on. They
    // are unique and thus get different SIDs.
    for (size_t i = 0; i < m_charStrings.size(); ++i)
        m_glyphNames.push_back(i ? "gid" + std::to_string(i) : ".notdef");
    // `font` refers into this list, so it can be emptied only after everything needed has been
    // moved out.
    m_fonts.clear();
    m_cids.clear();
    m_fdSelect.clear();
}

void CCFFFont::keepOnlyFD(uint32_t fd) {
    if (fd >= m_fonts.size())
        throwError(errBadArguments);
    // The part is moved out first, because assign() destroys the list that holds it.
    Part kept = std::move(m_fonts[fd]);
    m_fonts.assign(1, std::move(kept));
    // Glyphs keep their numbers, but those of other parts become a lone endchar. For fd 2, the
    // parts 0 2 1 turn into 0 0 0, and the first and third glyph are blanked.
    for (size_t i = 0; i < m_fdSelect.size(); ++i)
        if (std::exchange(m_fdSelect[i], 0) != fd)
            m_charStrings[i] = "\x0e";
}

// ---- Writing

CEDLString CCFFFont::makeCharset() {
    std::vector<uint16_t> values;
    if (isCIDFont()) {
        values = m_cids;
    } else {
        for (const CEDLString& name : m_glyphNames)
            values.push_back(getSIDForString(name));
        if (values.size() != m_charStrings.size())
            fail();
    }
    // Runs of values, without the first glyph.
    CEDLString out("\2", 1);
    // The values 0 5 6 7 20 become the runs (5, 2) and (20, 0): a first value and how many follow
    // it.
    for (size_t i = 1; i < values.size();) {
        size_t end = i + 1;
        // The sum is made in size_t, so a run cannot wrap from 0xffff to 0.
        while (end < values.size() && values[end] == values[i] + (end - i))
            ++end;
        put(out, values[i], 2);
        put(out, end - i - 1, 2);
        i = end;
    }
    return out;
}

// Also changes the font: offsets and counts in its dictionaries are overwritten. They are computed
// afresh each time, so it can be called again after further edits.
CEDLString CCFFFont::write() {
    requireLoaded();
    // The charset comes first, because it may add strings.
    CEDLString charset = makeCharset(), fdSelect;
    if (isCIDFont()) {
        // Format 0, followed by one byte for each glyph.
        fdSelect.assign(1, 0);
        fdSelect.append(m_fdSelect.begin(), m_fdSelect.end());
    }
    // Version 1.0, a header of four bytes and four-byte offsets. The length is given because the
    // text contains a zero.
    CEDLString head("\1\0\4\4", 4);
    head += packIndex({m_fontName});
    CEDLString afterTop = packIndex(m_strings) + packIndex(m_globalSubrs), charStrings = packIndex(m_charStrings);

    Dict& top = m_top.dict;
    // Every offset entry must exist before the Top DICT is measured. One added later would
    // lengthen it and shift all that follows.
    for (uint16_t key : {eCFFcharset, eCFFCharStrings})
        top[key] = {0};
    if (isCIDFont()) {
        top[eCFFFDArray] = top[eCFFFDSelect] = {0};
        top.erase(eCFFPrivate);
        top.erase(eCFFEncoding);
        // Merging may have handed out CIDs beyond the count that the font came with.
        constexpr double usualCount = 8720;
        const Numbers* count = find(eCFFCIDCount);
        // With a highest CID of 9000 the count must be 9001, which is more than the 8720 that an
        // absent entry stands for. A sufficient count is left alone.
        const double needed = m_cids.empty() ? 0 : std::ranges::max(m_cids) + 1;
        if (needed > (count && !count->empty() ? count->front() : usualCount))
            top[eCFFCIDCount] = {needed};
    } else {
        top[eCFFPrivate] = {0, 0};
        if (!m_encoding.empty())
            top[eCFFEncoding] = {0};
    }

    // All sizes are known: offsets take the same room whatever they are.
    size_t at = head.size() + packIndex({packDict(top)}).size() + afterTop.size();
    CEDLString body;
    auto place = [&](const CEDLString& block) {
        // The offset is taken before the block is appended and counts from the start of the file.
        auto offset = double(at + body.size());
        body += block;
        return offset;
    };
    auto placePart = [&](Part& part) {
        part.privateDict.erase(eCFFSubrs);
        if (!part.subrs.empty()) {
            part.privateDict[eCFFSubrs] = {0};
            // The subroutines directly follow the Private DICT, so their offset is its own length.
            // The placeholder is there to be measured: the entry takes six bytes with either
            // value.
            part.privateDict[eCFFSubrs] = {double(packDict(part.privateDict).size())};
        }
        CEDLString dict = packDict(part.privateDict);
        part.dict[eCFFPrivate] = {double(dict.size()), place(dict)};
        if (!part.subrs.empty())
            place(packIndex(part.subrs));
    };
    if (!isCIDFont() && !m_encoding.empty())
        top[eCFFEncoding] = {place(m_encoding)};
    top[eCFFcharset] = {place(charset)};
    if (isCIDFont())
        top[eCFFFDSelect] = {place(fdSelect)};
    top[eCFFCharStrings] = {place(charStrings)};
    if (isCIDFont()) {
        Index fonts;
        for (Part& font : m_fonts) {
            // This must precede the packing of the Font DICT, which contains the place of the
            // Private DICT.
            placePart(font);
            fonts.push_back(packDict(font.dict));
        }
        top[eCFFFDArray] = {place(packIndex(fonts))};
    } else {
        placePart(m_top);
    }
    // The Top DICT is packed again with the real offsets and is as long as when it was measured,
    // so those offsets hold.
    return head + packIndex({packDict(top)}) + afterTop + body;
}

void CCFFFont::write(const shared_ptr<IOutputStream>& stream) {
    // The font is built in full before the stream is opened, so a failure in building leaves the
    // stream untouched.
    CEDLString data = write();
    stream->open();
    stream->completeWriteOrThrow(data.data(), int32_t(data.size()));
    stream->close();
}

} // namespace DIZ
