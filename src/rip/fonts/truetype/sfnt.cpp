/*
 * Reads the table directory of an sfnt font, alone or in a collection, and answers questions from
 * its tables: metrics, names, and which glyph belongs to a code. sfnt_file::open must come first,
 * as the free functions work on the rows and character maps that it collects. For codes,
 * sfnt_cmap_choose picks one map, and sfnt_cmap_to_array then spreads it over a flat array, while
 * tt_cmap_lookup answers for a single code. Results are mostly slices of the font's own bytes, so
 * those bytes have to outlive them. Damaged directories and maps are expected: counts are cut to
 * what fits in the table or the file.
 */
#include "rip/fonts/truetype/sfnt.h"

#include <iterator>
#include <numeric>

namespace rip {

bool sfnt_file::open(font_bytes file, int font) {
    data = file;
    rows.clear();
    maps.clear();
    size_t at = 0;
    // In a collection, the offsets of the fonts start at byte 12 with 4 bytes each, so font 2 has
    // its offset at byte 20. A file that isn't a collection has only font 0.
    if (be32_at(file, 0) == sfnt_tag("ttcf")) {
        if (font < 0 || static_cast<uint32_t>(font) >= be32_at(file, 8))
            return false;
        at = be32_at(file, 12 + static_cast<size_t>(font) * 4);
    } else if (font) {
        return false;
    }
    const uint32_t version = be32_at(file, at), count = be16_at(file, at + 4);
    if (version != 0x10000 && version != 0x20000 && version != sfnt_tag("true") && version != sfnt_tag("OTTO") &&
        version != 0x100 && version != sfnt_tag("eurt")) // Some makers write it little-endian.
        return false;
    // A row takes 16 bytes after a header of 12, so row i ends at at + 28 + i * 16. Rows that the
    // end of the file cuts off are dropped, and the complete ones before them still count.
    for (size_t i = 0; i < count && at + 28 + i * 16 <= file.size(); ++i) {
        const size_t place = at + 12 + i * 16;
        rows.push_back(
            {be32_at(file, place), be32_at(file, place + 8), be32_at(file, place + 12), be32_at(file, place + 4)});
    }
    // This has to come before the first call of table(), which cuts its slices by the lengths in
    // the rows.
    mend_lengths();
    const font_bytes cmap = table(sfnt_tag("cmap"));
    for (size_t i = 0; i < be16_at(cmap, 2) && 12 + i * 8 <= cmap.size(); ++i)
        maps.push_back({be16_at(cmap, 4 + i * 8), be16_at(cmap, 6 + i * 8), part_of(cmap, be32_at(cmap, 8 + i * 8))});
    return !rows.empty();
}

// Some directories give a table fewer bytes than it must have, and has. It then reaches up to the next one at most.
void sfnt_file::mend_lengths() {
    // A length is only ever raised, and only if the longer table still ends within the file.
    const auto mend = [this](uint32_t tag, size_t needed) {
        const auto table = std::ranges::find(rows, tag, &row::tag);
        if (table == rows.end() || table->length >= needed || table->offset + needed > data.size())
            return;
        // Another table may begin exactly where the longer one would end, but not inside it. One
        // that shares the offset doesn't count as an obstacle.
        const bool has_room = std::ranges::none_of(rows, [&](const row& other) {
            return other.offset > table->offset && other.offset < table->offset + needed;
        });
        if (has_room)
            table->length = static_cast<uint32_t>(needed);
    };
    constexpr size_t head_size = 54, hhea_size = 36, maxp_size = 32, short_maxp_size = 6;
    mend(sfnt_tag("head"), head_size);
    mend(sfnt_tag("hhea"), hhea_size);
    // The order matters from here on. The first 6 bytes of maxp hold its version and the number of
    // glyphs; the version tells whether the table needs 32 bytes, and the number of glyphs gives
    // the size of loca.
    mend(sfnt_tag("maxp"), short_maxp_size);
    const font_bytes maxp = table(sfnt_tag("maxp"));
    if (be32_at(maxp, 0) == 0x10000)
        mend(sfnt_tag("maxp"), maxp_size);
    const bool long_loca = be16_at(table(sfnt_tag("head")), 50) != 0;
    // loca has one entry more than there are glyphs, so that the last glyph has an end too. For
    // 100 glyphs that makes 404 bytes with long entries and 202 with short ones.
    mend(sfnt_tag("loca"), (size_t{be16_at(maxp, 4)} + 1) * (long_loca ? 4 : 2));
}

// If a tag occurs twice, the first row wins, here as in the searches for checksums and lengths. A
// missing table gives an empty slice.
font_bytes sfnt_file::table(uint32_t tag) const {
    for (const row& r : rows)
        if (r.tag == tag)
            return part_of(data, r.offset, r.length);
    return {};
}

std::vector<uint32_t> sfnt_file::tags() const {
    std::vector<uint32_t> all;
    for (const row& table : rows)
        all.push_back(table.tag);
    return all;
}

uint32_t sfnt_file::checksum(uint32_t tag) const {
    const auto found = std::ranges::find(rows, tag, &row::tag);
    return found == rows.end() ? 0 : found->checksum;
}

// Adds up the table as big-endian 32-bit words. The shift goes 24, 16, 8, 0 and then 24 again, so
// a last word that is incomplete counts as if zeros filled it. A missing table passes, because its
// sum and its checksum are both 0.
bool sfnt_file::has_checksum(uint32_t tag) const {
    uint32_t sum = 0;
    int shift = 24;
    for (const uint8_t byte : table(tag)) {
        sum += uint32_t{byte} << shift;
        shift = (shift + 24) % 32;
    }
    return sum == checksum(tag);
}

bool sfnt_file::is_cut_off(uint32_t tag) const {
    const auto found = std::ranges::find(rows, tag, &row::tag);
    // The sum is made in size_t because offset and length are 32-bit values whose sum could wrap
    // around.
    return found != rows.end() && size_t{found->offset} + found->length > data.size();
}

// The pointer leads into `maps`, so the next open() makes it invalid.
const cmap_entry* sfnt_file::find_cmap(uint32_t platform, uint32_t encoding) const {
    for (const cmap_entry& e : maps)
        if (e.platform == platform && e.encoding == encoding)
            return &e;
    return nullptr;
}

void sfnt_metrics::open(const sfnt_file& file) {
    table = file.table(sfnt_tag("hmtx"));
    // A full entry of hmtx has 4 bytes, an advance and a bearing. The count from hhea is lowered
    // to the entries that the table has room for.
    count = std::min(be16_at(file.table(sfnt_tag("hhea")), 34), static_cast<uint32_t>(table.size() / 4));
    units = static_cast<int32_t>(be16_at(file.table(sfnt_tag("head")), 18));
}

// ----- names

static void append_utf8(std::string& text, uint32_t character) {
    if (character < 0x80) {
        text += static_cast<char>(character);
        return;
    }
    const int more = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    // The shifted mask gives the leading byte its mark: 0xC0, 0xE0 or 0xF0 for 1, 2 or 3 more
    // bytes. For U+20AC, `more` is 2, and the bytes become E2 82 AC.
    text += static_cast<char>((0xFF00U >> (more + 1) & 0xFF) | character >> (6 * more));
    for (int i = more - 1; i >= 0; --i)
        text += static_cast<char>(0x80 | (character >> (6 * i) & 0x3F));
}

// Blanks and control characters are left out.
static std::string name_of_utf16(font_bytes text) {
    std::string name;
    for (size_t k = 0; k + 1 < text.size(); k += 2) {
        uint32_t character = be16_at(text, k);
        // A high half followed by a low half makes one character: D83D DE00 gives 0x10000 + (0x3D
        // << 10 | 0x200) = U+1F600. The second half is then skipped.
        if (const uint32_t low = be16_at(text, k + 2); character >> 10 == 0x36 && low >> 10 == 0x37) {
            character = 0x10000 + ((character & 0x3FF) << 10 | (low & 0x3FF));
            k += 2;
        }
        // Halves without a partner are left out, since UTF-8 can't hold them.
        const bool is_half = character >> 11 == 0x1B;
        if (character > 32 && (character < 127 || character > 160) && !is_half)
            append_utf8(name, character);
    }
    return name;
}

// A Windows name (platform 3) is returned as soon as it is found. A Macintosh name is only kept in
// reserve while the search goes on, and a later one replaces it.
std::string sfnt_name(const sfnt_file& file) {
    constexpr uint32_t postscript_name = 6;
    const font_bytes t = file.table(sfnt_tag("name"));
    std::string found;
    for (size_t at = 6, i = 0; i < be16_at(t, 2); ++i, at += 12) {
        const uint32_t platform = be16_at(t, at);
        if (be16_at(t, at + 6) != postscript_name || (platform != 1 && platform != 3))
            continue;
        const font_bytes text = part_of(t, size_t{be16_at(t, 4)} + be16_at(t, at + 10), be16_at(t, at + 8));
        if (platform == 3)
            return name_of_utf16(text);
        found.clear();
        for (const uint8_t c : text)
            if (c > 32 && c < 127)
                found += static_cast<char>(c);
    }
    return found;
}

std::string sfnt_text(const sfnt_file& file, sfnt_text_id id, bool any_language) {
    const font_bytes t = file.table(sfnt_tag("name"));
    std::string found;
    // A record must beat `best` to be taken. Starting at 1 therefore shuts out Windows texts in
    // languages other than US English (1033), which rank 1. Among records of the same rank, the
    // first that isn't empty stays.
    int best = any_language ? 0 : 1;
    for (size_t at = 6, i = 0; i < be16_at(t, 2); ++i, at += 12) {
        const uint32_t platform = be16_at(t, at), language = be16_at(t, at + 4);
        int rank = 0;
        if (platform == 1 && language == 0)
            rank = 3;
        else if (platform == 3)
            rank = language == 1033 ? 2 : 1;
        const font_bytes text = part_of(t, size_t{be16_at(t, 4)} + be16_at(t, at + 10), be16_at(t, at + 8));
        if (be16_at(t, at + 6) != static_cast<uint32_t>(id) || rank <= best || text.empty())
            continue;
        best = rank;
        // Macintosh text has one byte for each character, unless it begins with a zero byte; then
        // it is read like the two-byte text of Windows. Of two bytes only the low one is kept, so
        // 00 41 00 42 gives "AB", and characters above 0xFF lose their high byte.
        const size_t width = platform == 1 && text[0] ? 1 : 2;
        found.clear();
        for (size_t k = width - 1; k < text.size(); k += width)
            found += static_cast<char>(text[k]);
    }
    return found;
}

const std::vector<std::string_view>& sfnt_standard_names() {
    static const std::vector<std::string_view> usual = [] {
        std::vector<std::string_view> all;
        std::string_view text =
#include "../data/fonts/macglyphs.inc"
            ;
        // `end` is limited to the size of the text because find() gives npos for the last name,
        // and the prefix is limited because no blank may follow that name.
        for (size_t end = 0; !text.empty(); text.remove_prefix(std::min(end + 1, text.size()))) {
            end = std::min(text.find(' '), text.size());
            all.push_back(text.substr(0, end));
        }
        return all;
    }();
    return usual;
}

// The result is indexed by glyph number. Version 1 of the table means the standard names in their
// standard order, version 2 brings its own list, and other versions give no names. The font's own
// names are views into its bytes.
std::vector<std::string_view> sfnt_glyph_names(const sfnt_file& file) {
    const std::vector<std::string_view>& usual = sfnt_standard_names();
    const font_bytes t = file.table(sfnt_tag("post"));
    if (be32_at(t, 0) == 0x10000)
        return usual;
    std::vector<std::string_view> names;
    if (be32_at(t, 0) != 0x20000)
        return names;
    const size_t count = std::min<size_t>(be16_at(t, 32), t.size() / 2);
    std::vector<std::string_view> own;
    // The font's own names follow the numbers, each with its length in the byte before it, so they
    // can only be found by walking from one to the next.
    for (size_t at = 34 + count * 2; at < t.size(); at += size_t{1} + t[at]) {
        const font_bytes name = part_of(t, at + 1, t[at]);
        own.emplace_back(reinterpret_cast<const char*>(name.data()), name.size());
    }
    // Numbers below the size of the standard list mean a standard name, and the rest count on into
    // the font's own. A number beyond both gives an empty name, so that later glyphs keep their
    // places.
    for (size_t glyph = 0; glyph < count; ++glyph) {
        const size_t number = be16_at(t, 34 + glyph * 2);
        if (number < usual.size())
            names.push_back(usual[number]);
        else
            names.push_back(number - usual.size() < own.size() ? own[number - usual.size()] : std::string_view());
    }
    return names;
}

// ----- single codes

namespace {

// Looks up a code in a map that mixes codes of one and two bytes (format 2). For each high byte, a
// list at byte 6 leads to a header that describes a range of low bytes. Header 0 is the one for
// single bytes.
uint32_t lookup_mixed(font_bytes t, uint32_t code, int bytes) {
    const uint32_t high = bytes == 1 ? 0 : code >> 8 & 0xff, low = code & 0xff;
    if (code > 0xffff)
        return 0;
    // The list holds header numbers times 8, so a value of 16 means header 2, which is at 518 + 16
    // = 534. The headers begin at 518, after the 6 bytes at the front and 256 entries of 2 bytes.
    const uint32_t header = bytes == 1 ? 0 : be16_at(t, 6 + size_t{high} * 2) / 8;
    // A single byte whose entry isn't 0 is the first half of a longer code and has no glyph alone.
    // The other way round, a high byte that leads to header 0 can't begin a code of two bytes.
    if (bytes == 1 ? be16_at(t, 6 + size_t{low} * 2) != 0 : !header && high)
        return 0;
    const size_t at = 518 + size_t{header} * 8;
    const uint32_t first = be16_at(t, at), count = be16_at(t, at + 2);
    if (low < first || low - first >= count)
        return 0;
    // The offset counts from the place of the offset field itself, hence at + 6 twice over. A
    // glyph of 0 means none, so the delta mustn't be added to it.
    const uint32_t glyph = be16_at(t, at + 6 + be16_at(t, at + 6) + size_t{low - first} * 2);
    return glyph ? (glyph + be16_at(t, at + 4)) & 0xffff : 0;
}

// Returns how many of the entries, which begin at a place in the table, aren't cut off.
size_t complete_entries(font_bytes t, size_t at, size_t size, size_t count) {
    // The comparison comes first because the unsigned difference would wrap around if the entries
    // began behind the end. With 50 bytes, entries from 16 on and 12 bytes for each, two are
    // complete.
    return at < t.size() ? std::min(count, (t.size() - at) / size) : 0;
}

uint32_t lookup_segments(font_bytes t, uint32_t code) {
    const size_t twice = be16_at(t, 6) & ~1U;
    // Four arrays follow one another, with 2 spare bytes after the first. Because the offsets come
    // last, counting the complete entries there ensures that the other three arrays are complete
    // as well.
    const size_t ends = 14, starts = ends + twice + 2, deltas = starts + twice, offsets = deltas + twice;
    const size_t segments = complete_entries(t, offsets, 2, twice / 2);
    if (code > 0xffff)
        return 0;
    size_t low = 0, high = segments;
    // Finds the first segment that ends at or after the code. This is right only if the ends are
    // sorted, so a miss isn't final.
    while (low < high) {
        const size_t middle = (low + high) / 2;
        if (be16_at(t, ends + middle * 2) < code)
            low = middle + 1;
        else
            high = middle;
    }
    const auto in_segment = [&](size_t i) {
        const uint32_t start = be16_at(t, starts + i * 2), delta = be16_at(t, deltas + i * 2);
        const uint32_t offset = be16_at(t, offsets + i * 2);
        // Without an offset, the delta alone gives the glyph, modulo 65536: code 0x41 with delta
        // 0xFFE3 gives 0x10024, which is cut to glyph 36.
        if (!offset || offset == 0xffff)
            return (code + delta) & 0xffff;
        const uint32_t glyph = be16_at(t, offsets + i * 2 + offset + size_t{code - start} * 2);
        return glyph ? (glyph + delta) & 0xffff : 0;
    };
    if (low < segments && be16_at(t, starts + low * 2) <= code)
        return in_segment(low);
    // Some fonts don't sort their segments.
    for (size_t i = 0; i < segments; ++i)
        if (be16_at(t, ends + i * 2) >= code && be16_at(t, starts + i * 2) <= code)
            return in_segment(i);
    return 0;
}

// Groups have 12 bytes: first code, last code, glyph. With a group from 0x100 that has glyph 50,
// code 0x105 gives 55, or 50 if `one_glyph` is set, as then the whole group shares one glyph.
uint32_t lookup_groups(font_bytes t, uint32_t code, bool one_glyph) {
    size_t low = 0, high = complete_entries(t, 16, 12, be32_at(t, 12));
    while (low < high) {
        const size_t middle = (low + high) / 2, at = 16 + middle * 12;
        const uint32_t first = be32_at(t, at);
        if (code < first)
            high = middle;
        else if (code > be32_at(t, at + 4))
            low = middle + 1;
        else
            return be32_at(t, at + 8) + (one_glyph ? 0 : code - first);
    }
    return 0;
}

} // namespace

// Returns 0 for codes without a glyph and for formats that aren't handled here. `bytes`, the
// length of the code, matters only to format 2.
uint32_t tt_cmap_lookup(font_bytes t, uint32_t code, int bytes) {
    switch (be16_at(t, 0)) {
    case 0:
        return code < 256 ? byte_at(t, 6 + size_t{code}) : 0;
    case 2:
        return lookup_mixed(t, code, bytes);
    case 4:
        return lookup_segments(t, code);
    case 6: {
        const uint32_t first = be16_at(t, 6);
        // code >= first is tested before the subtraction, which would otherwise wrap around. The
        // same goes for format 10.
        return code >= first && code - first < be16_at(t, 8) ? be16_at(t, 10 + size_t{code - first} * 2) : 0;
    }
    case 10: {
        const uint32_t first = be32_at(t, 12);
        return code >= first && code - first < be32_at(t, 16) ? be16_at(t, 20 + size_t{code - first} * 2) : 0;
    }
    case 12:
        return lookup_groups(t, code, false);
    case 13:
        return lookup_groups(t, code, true);
    default:
        return 0;
    }
}

uint32_t tt_cmap_symbol_lookup(font_bytes subtable, uint32_t code) {
    // Symbol fonts often put their 256 codes into the private range from 0xF000. The plain code is
    // tried first, and the first range that has a glyph wins; only the low byte of the code is
    // used.
    for (const uint32_t range : {0x0000U, 0xf000U, 0xf100U, 0xf200U})
        if (const uint32_t glyph = tt_cmap_lookup(subtable, range | (code & 0xff)))
            return glyph;
    return 0;
}

// ----- whole maps

cmap_class cmap_class_of(uint32_t platform, uint32_t encoding) {
    using enum cmap_class;
    // The encoding is capped so that it can't spill into the bits of the platform: without this,
    // platform 0 with encoding 0x301 would pass for Windows Unicode.
    switch (platform << 8 | std::min(encoding, 0xffU)) {
    case 0x000:
    case 0x001:
    case 0x002:
    case 0x003:
        return unicode;
    case 0x004:
        return full_unicode;
    case 0x100:
        return mac_roman;
    case 0x101:
        return japanese;
    case 0x102:
        return traditional_chinese;
    case 0x103:
        return korean;
    case 0x119:
        return simplified_chinese;
    case 0x300:
        return symbol;
    case 0x301:
        return unicode;
    case 0x302:
        return shift_jis;
    case 0x303:
        return simplified_chinese;
    case 0x304:
        return traditional_chinese;
    case 0x305:
        return korean_wansung;
    case 0x306:
        return korean_johab;
    case 0x308:
    case 0x30a:
    case 0x30c:
        return full_unicode;
    default:
        return none;
    }
}

cmap_choice sfnt_cmap_choose(const sfnt_file& file, bool prefer_unicode, cmap_class preset) {
    using enum cmap_class;
    cmap_choice choice;

    // A font made for one code page says so.
    const font_bytes os2 = file.table(sfnt_tag("OS/2"));
    cmap_class page = none;
    if (be16_at(os2, 0)) {
        constexpr std::pair<int, cmap_class> bits[] = {{17, japanese},       {18, simplified_chinese},
                                                       {19, korean_wansung}, {20, traditional_chinese},
                                                       {21, korean_johab},   {31, symbol}};
        int set = 0;
        for (const auto& [bit, cls] : bits)
            if (be32_at(os2, 78) >> bit & 1) {
                ++set;
                page = cls;
            }
        // Only a single bit is evidence. A font that claims several of these code pages wasn't
        // made for one of them.
        if (set != 1)
            page = none;
        if (preset == none && page != symbol)
            preset = page;
    }
    if (page != none)
        choice.code_page = page;
    else if (preset != none)
        choice.code_page = preset;

    const auto is_unicode = [](cmap_class c) { return c == unicode || c == full_unicode; };
    const std::span<const cmap_entry> maps = file.cmaps();
    for (size_t i = 0; i < maps.size(); ++i) {
        const auto [platform, encoding, table] = maps[i];
        const cmap_class c = cmap_class_of(platform, encoding);
        bool taken = false, stop = false;
        if (platform == 3) {
            // A later Windows map replaces an earlier choice, except that symbol and Mac Roman
            // maps are taken only while there is none.
            taken = c != none && (choice.cls == none || (c != mac_roman && c != symbol));
            stop = taken && !prefer_unicode && !is_unicode(c);
        } else if (platform == 1) {
            taken = c != none && (choice.cls == none || (c != mac_roman && c != symbol) || is_unicode(choice.cls));
            const cmap_class now = taken ? c : choice.cls;
            // This compares by the order in which cmap_class declares its values, so moving them
            // around would change which map is chosen.
            stop = encoding < 33 && !prefer_unicode && now > unicode && now != full_unicode;
        } else if (platform == 0 && encoding == 5) {
            // This map holds variation sequences and can't serve as the main map, so only its
            // index is noted.
            choice.variations = static_cast<int>(i);
        } else if (platform == 0) {
            taken = c != none && choice.cls == none;
        }
        if (taken) {
            choice.cls = c;
            choice.map = static_cast<int>(i);
        }
        if (stop || (prefer_unicode && is_unicode(choice.cls)))
            break;
    }
    // Variations are kept only beside a Unicode map. The loop above may have stopped before it
    // reached theirs, so they are searched for again.
    if (!is_unicode(choice.cls))
        choice.variations = -1;
    else if (choice.variations < 0)
        for (size_t i = 0; i < maps.size(); ++i)
            if (maps[i].platform == 0 && maps[i].encoding == 5)
                choice.variations = static_cast<int>(i);
    if (maps.empty())
        choice.cls = mac_roman;
    return choice;
}

namespace {

// Visits ranges of codes, but no code twice: a damaged map can have thousands of ranges with the same ones.
class code_visitor {
public:
    // There is one slot more than there are codes. It is never visited and always leads to itself,
    // which ends every search.
    explicit code_visitor(uint32_t count) : next(size_t{count} + 1) { std::iota(next.begin(), next.end(), 0); }
    template<class F> void visit(uint32_t first, uint32_t last, F&& use) {
        const uint32_t end = static_cast<uint32_t>(next.size()) - 1;
        // After visit(2, 4), slots 2 to 4 lead on to 5, so visit(3, 6) uses only 5 and 6. Both
        // bounds may lie beyond the codes.
        for (uint32_t code = find(std::min(first, end)); code <= last && code < end; code = find(code + 1)) {
            next[code] = code + 1;
            use(code);
        }
    }

private:
    uint32_t find(uint32_t code) {
        // Each step also shortens the path behind it, so that long runs of visited codes stay
        // cheap to cross.
        while (next[code] != code)
            code = next[code] = next[next[code]];
        return code;
    }

    // Following this from any code leads to the first one from there that hasn't been visited, which is its own next.
    std::vector<uint32_t> next;
};

} // namespace

bool sfnt_cmap_to_array(const sfnt_file& file, const cmap_choice& choice, std::span<uint8_t> out, int width,
                        bool windows_punctuation) {
    // `width` is the number of bytes for each glyph number in the array and must not be 0.
    const uint32_t count = static_cast<uint32_t>(out.size() / static_cast<size_t>(width));
    const auto set = [&](uint32_t code, uint32_t glyph) {
        if (code < count)
            store_be_n(glyph, out.data(), width, code);
    };
    if (choice.map < 0) { // a font without maps: codes are glyph numbers
        for (uint32_t code = 0; code < count; ++code)
            set(code, code);
        return true;
    }
    const font_bytes t = file.cmaps()[static_cast<size_t>(choice.map)].table;
    const uint32_t format = be16_at(t, 0);
    switch (format) {
    case 0:
    case 6:
    case 10:
        // These formats write every entry, with 0 where there is no glyph. Formats 4, 8 and 12
        // write only the codes in their ranges and leave the other entries as the caller had them.
        for (uint32_t code = 0; code < count; ++code)
            set(code, tt_cmap_lookup(t, code));
        return true;
    case 2:
        for (uint32_t code = 0; code < std::min(count, 0x10000U); ++code)
            set(code, tt_cmap_lookup(t, code, code < 256 ? 1 : 2));
        return true;
    case 4: {
        static constexpr uint16_t windows[32] = {0x20ac, 0,      0x201a, 0x0192, 0x201e, 0x2026, 0x2020, 0x2021,
                                                 0x02c6, 0x2030, 0x0160, 0x2039, 0x0152, 0,      0,      0,
                                                 0,      0x2018, 0x2019, 0x201c, 0x201d, 0x2022, 0x2013, 0x2014,
                                                 0x02dc, 0x2122, 0x0161, 0x203a, 0x0153, 0,      0,      0x0178};
        const bool symbol = choice.cls == cmap_class::symbol || choice.code_page == cmap_class::symbol;
        const size_t twice = be16_at(t, 6) & ~1U;
        // Codes are kept apart by how they are stored, so a plain range that runs across 0xF000
        // doesn't keep a symbol range from filling the low codes.
        code_visitor plain(0xffff), symbols(0xffff);
        // The last segment is left out, as the format ends its list with one for 0xFFFF, which is
        // no character.
        for (size_t i = 0; i + 2 < twice; i += 2) {
            const uint32_t first = be16_at(t, 16 + twice + i), last = be16_at(t, 14 + i);
            const bool in_symbols = symbol && first >> 8 == 0xf0;
            (in_symbols ? symbols : plain).visit(first, last, [&](uint32_t code) {
                const uint32_t glyph = tt_cmap_lookup(t, code);
                uint32_t to = in_symbols ? code & 0xff : code;
                // Only codes that don't fit into the array are moved to their places in the
                // Windows code page. U+2019 is entry 18 of the list and goes to 0x92. Whatever
                // still doesn't fit is dropped by `set`.
                if (to >= count && windows_punctuation)
                    if (const auto* found = std::find(std::begin(windows), std::end(windows), to);
                        found != std::end(windows))
                        to = 0x80 + static_cast<uint32_t>(found - windows);
                set(to, glyph);
            });
        }
        return true;
    }
    case 8:
    case 12: {
        // Format 8 has 8192 more bytes before its groups, which otherwise look like those of
        // format 12.
        const size_t groups = format == 8 ? 8204 : 12;
        code_visitor codes(count);
        // The last group that has a code counts.
        for (size_t i = complete_entries(t, groups + 4, 12, be32_at(t, groups)); i-- > 0;) {
            const size_t at = groups + 4 + i * 12;
            const uint32_t first = be32_at(t, at);
            codes.visit(first, be32_at(t, at + 4),
                        [&](uint32_t code) { set(code, be32_at(t, at + 8) + code - first); });
        }
        return true;
    }
    default:
        return false;
    }
}

std::map<uint32_t, font_bytes> sfnt_variations(font_bytes t) {
    std::map<uint32_t, font_bytes> all;
    if (be16_at(t, 0) != 14)
        return all;
    // A record has 11 bytes: the selector in 3, then two offsets of 4. The second offset, at + 7,
    // leads to the sequences that have a glyph of their own; where it is 0, the selector gets no
    // entry.
    for (size_t i = 0, n = be32_at(t, 6); i < n && 21 + i * 11 <= t.size(); ++i) {
        const size_t at = 10 + i * 11;
        const uint32_t own = be32_at(t, at + 7);
        // The slice begins after the 4 bytes of the count and has 5 bytes for each sequence. If a
        // selector occurs twice, the later record replaces the earlier one.
        if (own)
            all[get_be_n(&t[at], 3)] = part_of(t, size_t{own} + 4, size_t{be32_at(t, own)} * 5);
    }
    return all;
}

} // namespace rip
