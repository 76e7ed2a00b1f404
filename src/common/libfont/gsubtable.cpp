/*
 * Parses and packs the GSUB table of a font and uses its single substitutions to find vertical and
 * half-width forms of a glyph. Unpacking follows offsets from scripts, features and lookups
 * through a reader that checks each access and throws, which unpack turns into false. Packing
 * collects 16-bit words, leaves zeros for the offsets and fills them in when their targets are
 * reached. To substitute, a script's default language system leads by index to features, these to
 * lookups, and these to maps from glyph to glyph.
 */
#include "common/libfont/gsubtable.h"

#include "common/libfont/fieldstream.h"
#include "controller/edlerror.h"
#include "controller/hostservices.h"

#include <algorithm>
#include <initializer_list>
#include <utility>

namespace DIZ::Font {

namespace {

// With this bit in the lookup flag, one more word follows the subtable offsets. Reading and
// writing both have to allow for it.
constexpr uint16_t useMarkFilteringSet = 0x10;

// Places are byte offsets from the start of the table. The count of reads lasts as long as the
// reader, so the limit holds for a whole unpack and not for a single list.
class Reader {
public:
    Reader(const uint8_t* data, uint32_t length, DizByteOrder order) : m_data(data), m_length(length), m_order(order) {}
    uint16_t get(size_t at) {
        // Tables may share their parts, and a bad one could share them without end.
        if (at + 2 > m_length || ++m_reads > 4'000'000) {
            dizDebugMessage("DIZ::Font::CEndianBoundedReader::checkBounds", "Out of bounds read on a TTF/OTF table!");
            fail({"Exception reading GSUB table!"});
        }
        return dizReadUInt16(m_data + at, m_order);
    }
    uint32_t getTag(size_t at) {
        get(at + 2);
        // The check of the second word covers the first as well, since it asks for four bytes from
        // `at` on.
        return dizReadUInt32(m_data + at, m_order);
    }
    std::vector<uint16_t> getList(size_t at) {
        std::vector<uint16_t> list;
        // Counting from 1 steps over the count itself, which stands in front of the entries.
        for (size_t count = get(at), i = 1; i <= count; ++i)
            list.push_back(get(at + 2 * i));
        return list;
    }
    // Calls visit(tag, place of the table) for the records of a list.
    template<class F> void visitRecords(size_t count, size_t base, F&& visit) {
        // A record has six bytes: a tag of four and an offset of two. The offset is counted from
        // `base`, which isn't always the place of the count: the language records of a script have
        // their count two bytes into it.
        for (size_t i = 0, at = count + 2; i < get(count); ++i, at += 6)
            visit(getTag(at), base + get(at + 4));
    }
    // The messages lead from what is wrong to the list that can't be read because of it.
    [[noreturn]] static void fail(std::initializer_list<const char*> messages) {
        for (const char* message : messages)
            dizDebugMessage("DIZ::Font::TTGSUBTable::unpack", message);
        throwError(errFontProcessing);
    }

private:
    const uint8_t* m_data;
    size_t m_length;
    DizByteOrder m_order;
    uint32_t m_reads = 0;
};

constexpr auto badLookup = "Failed to read lookup!", badLookupList = "Could not read lookup list!",
               badSubstitution = "Subtable init failed for singl substitution in GSUB",
               badCoverage = "Could not read coverage information!";

// Returns the covered glyphs in coverage order. The position matters, because substitutes are
// matched to glyphs by it.
std::vector<uint16_t> readCoverage(Reader& in, size_t at) {
    uint16_t format = in.get(at);
    if (format == 1)
        return in.getList(at + 2);
    if (format != 2)
        Reader::fail({"Bad coverage format!", badCoverage, badSubstitution, badLookup, badLookupList});
    std::vector<uint16_t> glyphs;
    for (size_t count = in.get(at + 2), i = 0; i < count; ++i) {
        size_t record = at + 4 + 6 * i;
        // These are wider than the 16 bits stored so that the loop below can end: with `last` at
        // 0xffff, a 16-bit counter would wrap to 0 and go on.
        uint32_t first = in.get(record), last = in.get(record + 2);
        // Each range states the index of its first glyph, which has to be the number of glyphs so
        // far. Ranges 10 to 12 and 20 to 21 have to say 0 and 3, and give 10, 11, 12, 20, 21.
        if (last < first || in.get(record + 4) != glyphs.size() || glyphs.size() > 0xffff)
            Reader::fail({"Bad format 2 coverage data!", badCoverage, badSubstitution, badLookup, badLookupList});
        for (; first <= last; ++first)
            glyphs.push_back(uint16_t(first));
    }
    return glyphs;
}

TTGSUBTable::CSingleSubstitution readSubstitution(Reader& in, size_t at) {
    uint16_t format = in.get(at);
    if (format != 1 && format != 2)
        Reader::fail({"Unsupported lookup subtable!", badLookup, badLookupList});
    std::vector<uint16_t> glyphs = readCoverage(in, at + in.get(at + 2));
    TTGSUBTable::CSingleSubstitution map;
    // In format 1 this is the difference added to each glyph, in format 2 the number of
    // substitutes that follow.
    uint16_t value = in.get(at + 4);
    if (format == 2 && value != glyphs.size())
        Reader::fail(
            {"Incorrect number of glyphs in format 2 SubstututionTable", badSubstitution, badLookup, badLookupList});
    // The sum in format 1 wraps at 16 bits, which is how negative differences work: glyph 100 with
    // 0xffff becomes 99.
    for (size_t i = 0; i < glyphs.size(); ++i)
        map[glyphs[i]] = format == 1 ? uint16_t(glyphs[i] + value) : in.get(at + 6 + 2 * i);
    return map;
}

// The first word is reserved and skipped; writeLangSys puts a 0 there.
TTGSUBTable::CLangSys readLangSys(Reader& in, size_t at) { return {in.get(at + 2), in.getList(at + 4)}; }

// All fields but tags are 16-bit words.
class Writer {
public:
    explicit Writer(DizByteOrder order) : m_order(order) {}
    // A word that is too large is cut but remembered, so the writing functions needn't check
    // anything and pack asks once at the end.
    void put(size_t word) {
        m_fits &= word <= 0xffff;
        m_words.push_back(uint16_t(word));
    }
    // The words are put into byte order one by one later, so the halves of a 32-bit value have to
    // be in the right order already. In little-endian order 0x10000 is put as 0 and then 1, which
    // gives the bytes 00 00 01 00.
    void putTag(uint32_t tag) {
        bool swapped = m_order == dizLittleEndian;
        put(swapped ? tag & 0xffff : tag >> 16);
        put(swapped ? tag >> 16 : tag & 0xffff);
    }
    void putList(const std::vector<uint16_t>& list) {
        put(list.size());
        m_words.insert(m_words.end(), list.begin(), list.end());
    }
    size_t place() const { return m_words.size(); }
    // Offsets are counted from the table they stand in, and known when what they lead to begins.
    void point(size_t word, size_t base) {
        // Places count words and offsets count bytes, hence the factor 2.
        size_t offset = 2 * (place() - base);
        m_fits &= offset <= 0xffff;
        m_words[word] = uint16_t(offset);
    }
    bool fits() const { return m_fits; }
    const std::vector<uint16_t>& words() const { return m_words; }

private:
    std::vector<uint16_t> m_words;
    DizByteOrder m_order;
    bool m_fits = true;
};

void writeLangSys(Writer& out, const TTGSUBTable::CLangSys& langSys) {
    out.put(0);
    out.put(langSys.requiredFeatureIndex);
    out.putList(langSys.featureIndices);
}

void writeScript(Writer& out, const TTGSUBTable::CScript& script) {
    size_t start = out.place();
    out.put(0);
    out.put(script.langSysRecords.size());
    for (const auto& record : script.langSysRecords) {
        out.putTag(record.tag);
        out.put(0);
    }
    for (size_t i = 0; i < script.langSysRecords.size(); ++i) {
        // Two words of header come first, then three for each record, of which the third is the
        // offset. For the second record that is word 2 + 3 + 2 = 7 of the script, or 4 + 3 * 1.
        out.point(start + 4 + 3 * i, start);
        writeLangSys(out, script.langSysRecords[i].langSys);
    }
    // Without a default the first word stays 0, which unpack takes for absent.
    if (script.hasDefaultLangSys) {
        out.point(start, start);
        writeLangSys(out, script.defaultLangSys);
    }
}

void writeFeature(Writer& out, const TTGSUBTable::CFeature& feature) {
    out.put(0);
    out.putList(feature.lookupListIndices);
}

void writeLookup(Writer& out, const TTGSUBTable::CLookupTable& lookup) {
    size_t start = out.place();
    out.put(lookup.lookupType);
    out.put(lookup.lookupFlag);
    // Puts the count and a zero for each offset, which the loop below replaces. They start at the
    // fourth word, behind type, flag and count.
    out.putList(std::vector<uint16_t>(lookup.subTables.size()));
    if (lookup.lookupFlag & useMarkFilteringSet)
        out.put(lookup.markFilteringSet);
    for (size_t i = 0; i < lookup.subTables.size(); ++i) {
        const auto& map = lookup.subTables[i];
        out.point(start + 3 + i, start);
        // Substitutions are written in format 2 whichever format they were read from. The coverage
        // follows right behind the substitutes, so with 3 glyphs its offset is 6 + 2 * 3 = 12.
        // Both loops go through the same map in the same order, which keeps each glyph at the
        // position of its substitute.
        out.put(2);
        out.put(6 + 2 * map.size());
        out.put(map.size());
        for (const auto& [from, to] : map)
            out.put(to);
        out.put(1);
        out.put(map.size());
        for (const auto& [from, to] : map)
            out.put(from);
    }
}

// Tells which list has more entries than its count can say, or that a part lies too far behind its list.
void tellWhyTooLarge(const TTGSUBTable& table) {
    const auto tell = [](const char* message) { dizDebugMessage("DIZ::Font::TTGSUBTable::pack", message); };
    constexpr size_t most = 0xffff;
    if (table.scripts.size() > most)
        tell("Too many scripts!");
    else if (table.features.size() > most)
        tell("Too many features!");
    else if (table.lookups.size() > most)
        tell("Too many lookups!");
    else if (std::ranges::any_of(table.scripts, [](const TTGSUBTable::CScript& script) {
                 return script.defaultLangSys.featureIndices.size() > most;
             }))
        tell("Too many feature indexes!");
    else
        tell("Too much for 16-bit offsets");
}

// A list of tables behind their count and records: tag and offset, or only the offset.
template<class T, class F> void writeList(Writer& out, size_t offset, const std::vector<T>& list, F&& write) {
    constexpr bool hasTags = requires(T table) { table.tag; };
    // The offset in the header then stays 0, and unpack reads the list as empty.
    if (list.empty())
        return;
    out.point(offset, 0);
    size_t start = out.place();
    out.put(list.size());
    for (const T& table : list) {
        if constexpr (hasTags)
            out.putTag(table.tag);
        out.put(0);
    }
    for (size_t i = 0; i < list.size(); ++i) {
        // Behind the count, a record with a tag has its offset in the third word; without tags
        // each word is an offset. The offset for the second feature is therefore at start + 1 + 3
        // + 2 = start + 6.
        out.point(start + 1 + (hasTags ? 3 * i + 2 : i), start);
        write(out, list[i]);
    }
}

} // namespace

const uint8_t* TTGSUBTable::pack(DizByteOrder order) {
    Writer out(order);
    // The header has five words: two for the version, then the offsets of scripts, features and
    // lookups in words 2, 3 and 4. Those are the bytes 4, 6 and 8 where unpack looks for them.
    out.putTag(0x10000);
    for (int i = 0; i < 3; ++i)
        out.put(0);
    writeList(out, 2, scripts, writeScript);
    writeList(out, 3, features, writeFeature);
    writeList(out, 4, lookups, writeLookup);
    if (!out.fits()) {
        tellWhyTooLarge(*this);
        // After a failure no bytes of an earlier pack are left to be taken for the result.
        m_bytes.resize(0);
        return nullptr;
    }
    FieldWriter writer(store(uint32_t(2 * out.words().size())), order);
    for (uint16_t word : out.words())
        visitFields(writer, word);
    return m_bytes.data();
}

bool TTGSUBTable::unpack(DizByteOrder order, const uint8_t* data, uint32_t length) {
    // Ten bytes are the header: the version and three offsets.
    if (!choose(data, length, 10)) {
        dizDebugMessage("DIZ::Font::TTGSUBTable::unpack", "Nothing to unpack!");
        return false;
    }
    // From here on the old content is gone. If parsing fails later, the lists may hold the part
    // that was read before.
    scripts.clear();
    features.clear();
    lookups.clear();
    try {
        Reader in(data, length, order);
        uint32_t version = in.getTag(0);
        if (version != 0x10000 && version != 0x1000) {
            dizDebugMessagef("DIZ::Font::TTGSUBTable::unpack", "Unsupported GSUB table version :%x", version);
            return false;
        }
        if (size_t list = in.get(4))
            in.visitRecords(list, list, [&](uint32_t tag, size_t at) {
                // The reference stays good while the languages are read, because nothing is added
                // to `scripts` in the meantime.
                CScript& script = scripts.emplace_back();
                script.tag = tag;
                if (uint16_t offset = in.get(at)) {
                    script.hasDefaultLangSys = true;
                    script.defaultLangSys = readLangSys(in, at + offset);
                }
                in.visitRecords(at + 2, at, [&](uint32_t language, size_t place) {
                    script.langSysRecords.push_back({language, readLangSys(in, place)});
                });
            });
        if (size_t list = in.get(6))
            in.visitRecords(list, list, [&](uint32_t tag, size_t at) {
                features.push_back({tag, in.getList(at + 2)});
            });
        if (size_t list = in.get(8))
            for (uint16_t offset : in.getList(list)) {
                size_t at = list + offset;
                CLookupTable& lookup = lookups.emplace_back();
                lookup.lookupType = in.get(at);
                lookup.lookupFlag = in.get(at + 2);
                std::vector<uint16_t> subTables = in.getList(at + 4);
                if (lookup.lookupFlag & useMarkFilteringSet)
                    lookup.markFilteringSet = in.get(at + 6 + 2 * subTables.size());
                // Subtables are read only for single substitutions. Lookups of other types still
                // get an entry, as features refer to lookups by their place in the list.
                if (lookup.lookupType == 1)
                    for (uint16_t subTable : subTables)
                        lookup.subTables.push_back(readSubstitution(in, at + subTable));
            }
    } catch (const IEDLError& error) {
        // This is the error that the reader throws for bad data. Others, such as those from the
        // library below, are passed on.
        if (error.getErrorCode() == errFontProcessing)
            return false;
        throw;
    }
    return true;
}

bool TTGSUBTable::getTag(uint32_t& tag) const {
    tag = tagOf("GSUB");
    return true;
}

// Only the default language system is searched, and the first feature with the tag counts. The
// result points into `table`, so it holds only while the features stay unchanged. Null means that
// there is no such feature or that an index is bad.
const std::vector<uint16_t>* findLookupsForScript(uint32_t featureTag, const TTGSUBTable::CScript& script,
                                                  const TTGSUBTable& table) {
    if (!script.hasDefaultLangSys)
        return nullptr;
    for (uint16_t index : script.defaultLangSys.featureIndices) {
        if (index >= table.features.size()) {
            dizDebugMessage("DIZ::Font::findLookupsForScript", "Feature index out of range!");
            return nullptr;
        }
        if (table.features[index].tag == featureTag)
            return &table.features[index].lookupListIndices;
    }
    return nullptr;
}

// Each lookup works on the result of the one before, and all have to match: with 5 to 8 in the
// first and 8 to 12 in the second, 5 becomes 12. If the second lacks 8, the answer is false
// although `result` is already 8, so use it only after true. An empty list counts as no
// substitution.
bool applyLookups(uint16_t glyph, uint16_t& result, const std::vector<uint16_t>& lookups, const TTGSUBTable& table) {
    result = glyph;
    for (uint16_t index : lookups) {
        if (index >= table.lookups.size() || table.lookups[index].lookupType != 1) {
            dizDebugMessage("DIZ::Font::applyLookups", index >= table.lookups.size()
                                                           ? "Lookup index out of range!"
                                                           : "Unsupported lookup table type!");
            return false;
        }
        bool found = false;
        // Within a lookup the first subtable that has the glyph decides.
        for (const auto& map : table.lookups[index].subTables)
            if (auto entry = map.find(result); entry != map.end()) {
                result = entry->second;
                found = true;
                break;
            }
        if (!found)
            return false;
    }
    return !lookups.empty();
}

// `wanted` asks on the way in and answers on the way out: it stays set only for forms that were
// asked for and found. The first script that gives a form settles it. Look at `wanted` before
// `glyph`, which may hold a half-finished result.
void applyVerticalAndHalfWidthSubstitutions(uint16_t glyph, CGlyphForm& vertical, CGlyphForm& halfWidth,
                                            CGlyphForm& both, const TTGSUBTable& table) {
    CGlyphForm* forms[] = {&vertical, &halfWidth, &both};
    bool pending[3];
    for (int i = 0; i < 3; ++i)
        pending[i] = std::exchange(forms[i]->wanted, false);
    for (const auto& script : table.scripts) {
        const auto* upright = findLookupsForScript(tagOf("vert"), script, table);
        const auto* narrow = findLookupsForScript(tagOf("hwid"), script, table);
        for (int i = 0; i < 3; ++i) {
            CGlyphForm& form = *forms[i];
            // The vertical form needs "vert", the half-width form "hwid", and the third needs both
            // features in the same script.
            if (!pending[i] || form.wanted || (i != 1 && !upright) || (i != 0 && !narrow))
                continue;
            // Starts again from the plain glyph, since a script tried before may have changed it
            // and then failed.
            form.glyph = glyph;
            // For the combined form the glyph is narrowed first, and "vert" is then applied to the
            // narrow glyph. Passing the same variable in and out works because the input is taken
            // by value.
            form.wanted = (i == 0 || applyLookups(form.glyph, form.glyph, *narrow, table)) &&
                          (i == 1 || applyLookups(form.glyph, form.glyph, *upright, table));
        }
    }
}

} // namespace DIZ::Font
