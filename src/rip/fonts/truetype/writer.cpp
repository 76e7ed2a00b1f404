/*
 * Builds TrueType files from a subset of a font's glyphs, renumbered from 0 in the order of their
 * source numbers. tt_copy_tables fills `font.tables` with what the source can lend. Assembly works
 * on a copy of that set, appends outlines, offsets and metrics, adds maps, names and system
 * metrics if the font has codes, and lets join_tables write the directory and the checksums last.
 * Fields are patched in place at fixed offsets, so `head`, `maxp` and `hhea` must have their full
 * size before assembly begins. tt_with_metrics instead prepares single glyphs that carry their own
 * metrics.
 */
#include "rip/fonts/truetype/writer.h"

#include "rip/fonts/truetype/font.h"
#include "rip/fonts/truetype/sfnt.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace rip {
namespace {

using table_set = std::map<uint32_t, byte_buffer>;
using glyph_numbers = std::map<uint32_t, uint16_t>;

// Where the fields lie that a subset changes.
constexpr size_t head_adjustment = 8, head_em = 18, head_style = 44, head_loca_format = 50, hhea_metrics_count = 34,
                 maxp_glyph_count = 4;

// Each word keeps only its low 16 bits, high byte first, so a negative value that wrapped round as
// size_t still comes out right: -250 becomes 0xFF06.
void put_words(byte_buffer& out, std::initializer_list<size_t> words) {
    for (size_t word : words)
        out.insert(out.end(), {static_cast<uint8_t>(word >> 8), static_cast<uint8_t>(word)});
}
void put_long(byte_buffer& out, size_t value) { put_words(out, {value >> 16, value}); }
// Overwrites bytes and never extends the table, which must already reach to `at` + `width`.
void set_field(byte_buffer& table, size_t at, int width, size_t value) {
    store_be_n(static_cast<uint32_t>(value), &table[at], width, 0);
}
void pad_to_long(byte_buffer& out) { out.resize((out.size() + 3) & ~size_t{3}); }

// The three fields that guide a binary search among `count` records of `size` bytes.
void put_search_fields(byte_buffer& out, size_t count, size_t size) {
    // The count must not be 0, which has no highest bit. Ten records of 16 bytes give 128, 3 and
    // 32: the largest power of two is 8, which is 2 to the 3rd, and 2 records remain.
    const size_t power = std::bit_floor(count);
    put_words(out, {power * size, static_cast<size_t>(std::countr_zero(power)), (count - power) * size});
}

uint32_t checksum(font_bytes padded) {
    uint32_t sum = 0;
    for (size_t at = 0; at < padded.size(); at += 4)
        sum += be32_at(padded, at);
    return sum;
}

uint16_t new_number(const glyph_numbers& numbers, uint32_t glyph) {
    const auto found = numbers.find(glyph);
    return found == numbers.end() ? 0 : found->second;
}

std::vector<tt_component> parts_of(const exported_glyph& glyph) {
    std::vector<tt_component> parts;
    if (!glyph.components.empty())
        tt_read_components(glyph.data, parts);
    return parts;
}

void add_glyph_tables(const tt_build& font, const glyph_numbers& numbers, table_set& tables) {
    byte_buffer &glyf = tables[sfnt_tag("glyf")], &loca = tables[sfnt_tag("loca")];
    std::vector<size_t> offsets;
    for (const auto& [source, glyph] : font.glyphs) {
        const byte_buffer data = tt_renumbered(glyph, numbers);
        offsets.push_back(glyf.size());
        glyf.insert(glyf.end(), data.begin(), data.end());
        pad_to_long(glyf);
    }
    // There is one offset more than there are glyphs, since each glyph ends where the next begins.
    // Glyphs of 10 and 7 bytes, padded to 12 and 8, give 0, 12 and 20. The short form stores the
    // halves 0, 6 and 10, which loses nothing because the padding keeps every offset even.
    offsets.push_back(glyf.size());
    constexpr size_t largest_short_offset = 0xFFFF * 2;
    const bool is_long = glyf.size() > largest_short_offset;
    for (const size_t offset : offsets)
        if (is_long)
            put_long(loca, offset);
        else
            put_words(loca, {offset / 2});
    if (glyf.empty()) // Readers take an empty table for a missing one.
        glyf.resize(10);
    tt_put_metrics(font.glyphs, tables);
    set_field(tables[sfnt_tag("head")], head_loca_format, 2, is_long);
    set_field(tables[sfnt_tag("maxp")], maxp_glyph_count, 2, font.glyphs.size());
}

// ----- what the codes of a simple font add

constexpr size_t first_symbol = 0xF000, last_character = 0xFFFF;

// Lists the codes as they are, in format 0 where one byte can tell every glyph, and else in format 6.
byte_buffer macintosh_map(const tt_codes& codes, const glyph_numbers& numbers) {
    std::vector<size_t> glyphs;
    for (const uint32_t glyph : codes.glyphs)
        glyphs.push_back(new_number(numbers, glyph));
    byte_buffer out;
    // A list that is empty or holds only zeros also ends here, so format 6 below always finds a
    // used code.
    if (std::ranges::all_of(glyphs, [](size_t glyph) { return glyph < 256; })) {
        put_words(out, {0, 6 + glyphs.size(), 0});
        out.insert(out.end(), glyphs.begin(), glyphs.end());
        return out;
    }
    const auto is_used = [](size_t glyph) { return glyph != 0; };
    const auto first = std::ranges::find_if(glyphs, is_used);
    const auto end = std::find_if(glyphs.rbegin(), glyphs.rend(), is_used).base();
    const auto count = static_cast<size_t>(end - first);
    // Only the stretch from the first used code to the last is stored, and gaps within it stay 0.
    // Used codes from 65 to 90 give the first code 65, the count 26 and the length 62.
    put_words(out, {6, 10 + 2 * count, 0, static_cast<size_t>(first - glyphs.begin()), count});
    for (auto glyph = first; glyph != end; ++glyph)
        put_words(out, {*glyph});
    return out;
}

// Format 4 has segments of characters that follow each other, as their glyphs do.
byte_buffer windows_map(const tt_codes& codes, const glyph_numbers& numbers) {
    struct segment {
        size_t first, last, first_glyph;
    };
    std::vector<segment> segments;
    for (const auto& [character, source] : codes.characters) {
        const size_t glyph = new_number(numbers, source);
        if (glyph == 0)
            continue;
        // Characters must come in ascending order, both for segments to grow and for readers to
        // search them. Characters 65, 66 and 67 with the glyphs 3, 4 and 6 make two segments, 65
        // to 66 and 67 alone.
        if (!segments.empty() && character == segments.back().last + 1 &&
            glyph == segments.back().first_glyph + (character - segments.back().first))
            ++segments.back().last;
        else
            segments.push_back({character, character, glyph});
    }
    // Format 4 must end with a segment for 0xFFFF. Its difference, 0 - 0xFFFF, is 1 in 16 bits,
    // which leads that character to glyph 0.
    segments.push_back({last_character, last_character, 0});
    byte_buffer out;
    put_words(out, {4, 16 + 8 * segments.size(), 0, 2 * segments.size()});
    put_search_fields(out, segments.size(), 2);
    for (const segment& s : segments)
        put_words(out, {s.last});
    put_words(out, {0});
    for (const segment& s : segments)
        put_words(out, {s.first});
    // Readers add this difference to the character modulo 65536. Character 65 with glyph 3 stores
    // 0xFFC2, and 65 + 0xFFC2 is 3 again.
    for (const segment& s : segments)
        put_words(out, {s.first_glyph - s.first});
    out.resize(out.size() + 2 * segments.size()); // No segment refers to a list of glyphs.
    return out;
}

byte_buffer character_maps(const tt_codes& codes, const glyph_numbers& numbers) {
    const byte_buffer macintosh = macintosh_map(codes, numbers);
    const bool has_windows = !codes.characters.empty();
    const size_t start = has_windows ? 20 : 12;
    byte_buffer out;
    put_words(out, {0, size_t{1} + has_windows, 1, 0});
    put_long(out, start);
    if (has_windows) {
        put_words(out, {3, !codes.is_symbolic});
        put_long(out, start + macintosh.size());
    }
    out.insert(out.end(), macintosh.begin(), macintosh.end());
    if (has_windows) {
        const byte_buffer windows = windows_map(codes, numbers);
        out.insert(out.end(), windows.begin(), windows.end());
    }
    return out;
}

// Adds the names to the header of the table `post`.
void put_glyph_names(const tt_build& font, byte_buffer& post) {
    const std::vector<std::string_view>& standard = sfnt_standard_names();
    byte_buffer strings;
    // Numbers below 258 mean standard names, and higher ones count the strings behind the list, so
    // the first name of the font's own gets 258. The strings must therefore be stored in the order
    // in which `next` is handed out.
    size_t next = standard.size();
    set_field(post, 0, 4, 0x20000);
    put_words(post, {font.glyphs.size()});
    for (const auto& [source, glyph] : font.glyphs) {
        const auto found = font.codes->names.find(source);
        const std::string_view name = found == font.codes->names.end() ? ".notdef" : std::string_view(found->second);
        const auto known = std::ranges::find(standard, name);
        put_words(post, {known == standard.end() ? next++ : static_cast<size_t>(known - standard.begin())});
        if (known != standard.end())
            continue;
        strings.push_back(static_cast<uint8_t>(std::min<size_t>(name.size(), 255)));
        strings.insert(strings.end(), name.begin(), name.begin() + strings.back());
    }
    post.insert(post.end(), strings.begin(), strings.end());
}

// Type 42 fonts often lack this table, and that of a whole font isn't true of a few of its glyphs.
byte_buffer system_metrics(const tt_codes& codes, font_bytes source, size_t em) {
    constexpr size_t license_at = 8, editable_embedding = 8, regular = 0x40, bold = 700, medium = 500, normal_width = 5;
    // The embedding permission is all that is taken over from the source's table. A source that is
    // missing or too short to hold it gets the default.
    const size_t license = source.size() > license_at + 1 ? be16_at(source, license_at) : editable_embedding;
    const auto is_used = [](uint32_t glyph) { return glyph != 0; };
    const auto first = std::ranges::find_if(codes.glyphs, is_used);
    const auto end = std::find_if(codes.glyphs.rbegin(), codes.glyphs.rend(), is_used).base();
    const size_t first_code = std::min<size_t>(static_cast<size_t>(first - codes.glyphs.begin()), ' ');
    const size_t last_code = static_cast<size_t>(end - codes.glyphs.begin()) - 1;
    const size_t symbols = codes.is_symbolic ? first_symbol : 0;
    // Turns thousandths of the em into font units, and negative values into 0. With an em of 2048,
    // an ascent of 750 gives 1536, and a descent of -250, negated before the call, gives 512.
    const auto scaled = [em](float thousandths) {
        return static_cast<size_t>(std::lround(std::max(thousandths, 0.0F) * static_cast<float>(em) / 1000));
    };
    byte_buffer out;
    put_words(out, {0, em / 2, codes.bold ? bold : medium, normal_width, license});
    put_words(out, {em / 2, em / 2, 0, em / 2, em / 2, em / 2, 0, em / 2, em / 20, em / 4, 0});
    out.resize(out.size() + 10, 1); // Any Panose classification fits.
    out.resize(out.size() + 16);    // No ranges of Unicode are claimed.
    out.resize(out.size() + 4, '?');
    put_words(out, {regular, symbols + first_code, symbols + last_code, em, -(em / 4), em / 10, scaled(codes.ascent),
                    scaled(-codes.descent)});
    return out;
}

// Takes the next character of a name in UTF-8. Documents may have names in other encodings, whose bytes stay as they
// are.
uint32_t next_character(std::string_view text, size_t& at) {
    const auto lead = static_cast<uint8_t>(text[at++]);
    const size_t more = lead < 0xC0 || lead > 0xF4 ? 0 : lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
    uint32_t character = more ? lead & (0x3FU >> more) : lead;
    for (size_t i = 0; i < more; ++i) {
        // On a broken sequence only the lead byte is used up, because `at` moves past the others
        // only at the end. The bytes that follow are then read again as characters of their own.
        if (at + i >= text.size() || (text[at + i] & 0xC0) != 0x80)
            return lead;
        character = character << 6 | (text[at + i] & 0x3FU);
    }
    at += more;
    return character;
}

void put_utf16(byte_buffer& out, std::string_view text) {
    for (size_t at = 0; at < text.size();) {
        const uint32_t character = next_character(text, at);
        // The first half is 0xD800 plus the top bits of the character less 0x10000, drawn together
        // into one constant. U+1F600 becomes 0xD83D and 0xDE00.
        if (character > 0xFFFF)
            put_words(out, {0xD7C0 + (character >> 10), 0xDC00 + (character & 0x3FF)});
        else
            put_words(out, {character});
    }
}

byte_buffer naming_table(const std::string& name) {
    std::string family = name, style = "Regular";
    // A style is split off only if a known word follows the last hyphen: `Foo-BoldItalic` gives
    // `Foo` and `BoldItalic`, while `Foo-Bar` stays whole and counts as `Regular`.
    if (const size_t hyphen = name.rfind('-'); hyphen != name.npos && hyphen > 0)
        for (const char* word : {"Bold", "Italic", "Oblique", "Regular", "Semi", "Demi", "Light", "Book"})
            if (std::string_view(name).substr(hyphen + 1).starts_with(word)) {
                family = name.substr(0, hyphen);
                style = name.substr(hyphen + 1);
            }
    constexpr size_t macintosh = 1, windows = 3, american_english = 0x409;
    const struct {
        size_t platform, id;
        const std::string& text;
    } records[] = {{macintosh, 3, name}, {macintosh, 4, name}, {macintosh, 6, name}, {windows, 1, family},
                   {windows, 2, style},  {windows, 3, name},   {windows, 4, name},   {windows, 6, name}};
    byte_buffer out, strings;
    put_words(out, {0, std::size(records), 6 + 12 * std::size(records)});
    for (const auto& record : records) {
        const bool wide = record.platform == windows;
        const size_t start = strings.size();
        if (wide)
            put_utf16(strings, record.text);
        else
            strings.insert(strings.end(), record.text.begin(), record.text.end());
        put_words(out, {record.platform, 0, wide ? american_english : 0, record.id, strings.size() - start, start});
    }
    out.insert(out.end(), strings.begin(), strings.end());
    return out;
}

byte_buffer join_tables(table_set& tables) {
    // The adjustment must be 0 while the sums are made, both that of `head` and that of the whole
    // file.
    set_field(tables[sfnt_tag("head")], head_adjustment, 4, 0);
    byte_buffer out, body;
    put_words(out, {1, 0, tables.size()});
    put_search_fields(out, tables.size(), 16);
    const size_t body_at = out.size() + 16 * tables.size();
    size_t head_at = 0;
    for (const auto& [tag, table] : tables) {
        const size_t at = body.size();
        body.insert(body.end(), table.begin(), table.end());
        pad_to_long(body);
        // The map yields the tags in ascending order, as the directory needs them. Later tables
        // aren't appended yet, so the bytes from `at` to the end are just this table with its
        // padding. The sum covers the padding, but the length leaves it out.
        for (size_t field : {size_t{tag}, size_t{checksum(part_of(body, at))}, body_at + at, table.size()})
            put_long(out, field);
        if (tag == sfnt_tag("head"))
            head_at = body_at + at;
    }
    out.insert(out.end(), body.begin(), body.end());
    // This makes the sum of the whole file 0xB1B0AFBA, modulo 2^32. It must be the last step, as a
    // later change to the bytes would break the sum.
    set_field(out, head_at + head_adjustment, 4, 0xB1B0AFBA - checksum(out));
    return out;
}

} // namespace

bool tt_copy_tables(const sfnt_file& source, tt_build& font) {
    for (uint32_t tag : {sfnt_tag("OS/2"), sfnt_tag("cvt "), sfnt_tag("fpgm"), sfnt_tag("prep")})
        if (const font_bytes table = source.table(tag); !table.empty())
            font.tables[tag].assign(table.begin(), table.end());
    // Cuts a table to a fixed size or fills it up with zeros. The table is made even if the source
    // has none, and only the result tells of that.
    const auto copy_start = [&](uint32_t tag, size_t size) {
        const font_bytes table = part_of(source.table(tag), 0, size);
        font.tables[tag].assign(table.begin(), table.end());
        font.tables[tag].resize(size);
        return !table.empty();
    };
    copy_start(sfnt_tag("post"), 32); // This is the header, without the names of glyphs.
    const bool is_complete = copy_start(sfnt_tag("head"), 54) && copy_start(sfnt_tag("maxp"), 32);
    // Drivers leave it out where each glyph comes with its metrics.
    if (is_complete && !copy_start(sfnt_tag("hhea"), 36)) {
        byte_buffer &hhea = font.tables[sfnt_tag("hhea")], &head = font.tables[sfnt_tag("head")];
        constexpr size_t lowest = 38, highest = 42, ascent = 4, descent = 6;
        set_field(hhea, 0, 4, 0x10000);
        set_field(hhea, ascent, 2, be16_at(head, highest));
        set_field(hhea, descent, 2, be16_at(head, lowest));
    }
    return is_complete;
}

// The last entry with an advance also tells that of the glyphs which follow, so these need only their bearings.
void tt_put_metrics(const std::map<uint32_t, exported_glyph>& glyphs, table_set& tables) {
    const auto advance = [](const exported_glyph& glyph) { return static_cast<size_t>(std::lround(glyph.advance)); };
    // Walks back from the end while a rounded advance equals the one before it, and leaves at
    // least one full entry. Advances of 500, 600, 600 and 600 need two full entries.
    size_t full = glyphs.size();
    for (auto last = glyphs.rbegin(); full > 1 && advance(last->second) == advance(std::next(last)->second); ++last)
        --full;
    byte_buffer& hmtx = tables[sfnt_tag("hmtx")];
    for (size_t number = 0; const auto& [source, glyph] : glyphs) {
        if (number++ < full)
            put_words(hmtx, {advance(glyph)});
        put_words(hmtx, {static_cast<size_t>(glyph.left_bearing)});
    }
    set_field(tables[sfnt_tag("hhea")], hhea_metrics_count, 2, full);
}

// The map runs in ascending order, so the glyphs 0, 36 and 40 become 0, 1 and 2. Outlines, metrics
// and names are written in that same order, which keeps them in step with these numbers.
std::map<uint32_t, uint16_t> tt_new_numbers(const tt_build& font) {
    glyph_numbers numbers;
    for (const auto& [source, glyph] : font.glyphs)
        numbers.emplace_hint(numbers.end(), source, static_cast<uint16_t>(numbers.size()));
    return numbers;
}

byte_buffer tt_assemble(const tt_build& font) {
    if (font.glyphs.size() > 0xFFFF)
        return {};
    const glyph_numbers numbers = tt_new_numbers(font);
    table_set tables = font.tables;
    add_glyph_tables(font, numbers, tables);
    if (!font.keeps_style)
        set_field(tables[sfnt_tag("head")], head_style, 2, 0);
    if (!font.codes) {
        tables.erase(sfnt_tag("post"));
        return join_tables(tables);
    }
    byte_buffer& metrics = tables[sfnt_tag("OS/2")];
    // system_metrics reads the old table while it fills a buffer of its own, which replaces the
    // old one only after the call. If there was no table, the lookup above has made an empty one.
    metrics = system_metrics(*font.codes, metrics, be16_at(tables[sfnt_tag("head")], head_em));
    tables[sfnt_tag("cmap")] = character_maps(*font.codes, numbers);
    tables[sfnt_tag("name")] = naming_table(font.name);
    put_glyph_names(font, tables[sfnt_tag("post")]);
    return join_tables(tables);
}

byte_buffer tt_assemble_for_directory(const tt_build& font) {
    table_set tables = font.tables;
    // This is called for the metrics, the glyph count and the offset format. The outlines and
    // offsets that it also makes are dropped right after.
    if (!tables.contains(sfnt_tag("hmtx")))
        add_glyph_tables(font, tt_new_numbers(font), tables);
    for (uint32_t tag : {sfnt_tag("glyf"), sfnt_tag("loca"), sfnt_tag("OS/2"), sfnt_tag("post")})
        tables.erase(tag);
    tables[sfnt_tag("gdir")] = {};
    return join_tables(tables);
}

byte_buffer tt_renumbered(const exported_glyph& glyph, const std::map<uint32_t, uint16_t>& numbers) {
    byte_buffer data = glyph.data;
    for (const tt_component& part : parts_of(glyph))
        set_field(data, part.place + 2, 2, new_number(numbers, part.glyph));
    return data;
}

// Ghostscript 10.00 misplaces a composite glyph that takes its metrics from one of its parts when they stand in front of
// the data. So no part gives them, and the glyph's own bearing leads to the same origin.
byte_buffer tt_with_metrics(const exported_glyph& glyph) {
    byte_buffer data = glyph.data;
    for (const tt_component& part : parts_of(glyph))
        set_field(data, part.place, 2, part.flags & ~tt_component::metrics_flag);
    // The left edge at 2 must be read before four bytes go in front and move everything. For a
    // composite, a left edge of 50 and an origin of 20 give a bearing of 30.
    const int32_t bearing = glyph.components.empty() ? glyph.left_bearing : sbe16_at(data, 2) - glyph.origin;
    data.insert(data.begin(), 4, 0);
    set_field(data, 0, 2, static_cast<size_t>(std::lround(glyph.advance)));
    set_field(data, 2, 2, static_cast<size_t>(bearing));
    return data;
}

} // namespace rip
