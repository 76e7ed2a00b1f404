#include "rip/fonts/truetype/writer.h"

#include "rip/fonts/truetype/sfnt.h"

#include <bit>
#include <cmath>

namespace rip {
namespace {

using table_set = std::map<uint32_t, byte_buffer>;
using glyph_numbers = std::map<uint32_t, uint16_t>;

// Where the fields lie that a subset changes.
constexpr size_t head_adjustment = 8, head_style = 44, head_loca_format = 50, hhea_metrics_count = 34,
                 maxp_glyph_count = 4;

void put_words(byte_buffer& out, std::initializer_list<size_t> words) {
    for (size_t word : words)
        out.insert(out.end(), {static_cast<uint8_t>(word >> 8), static_cast<uint8_t>(word)});
}
void put_long(byte_buffer& out, size_t value) { put_words(out, {value >> 16, value}); }
void set_field(byte_buffer& table, size_t at, int width, size_t value) {
    store_be_n(static_cast<uint32_t>(value), &table[at], width, 0);
}
void pad_to_long(byte_buffer& out) { out.resize((out.size() + 3) & ~size_t{3}); }

// The three fields that guide a binary search among `count` records of `size` bytes.
void put_search_fields(byte_buffer& out, size_t count, size_t size) {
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

void renumber_components(byte_buffer& glyph, const glyph_numbers& numbers) {
    enum : uint32_t { word_arguments = 1, one_scale = 8, more = 0x20, two_scales = 0x40, two_by_two = 0x80 };
    uint32_t flags = more;
    for (size_t at = 10; (flags & more) && at + 4 <= glyph.size();) {
        flags = be16_at(glyph, at);
        set_field(glyph, at + 2, 2, new_number(numbers, be16_at(glyph, at + 2)));
        at += flags & word_arguments ? 8 : 6;
        if (flags & one_scale)
            at += 2;
        else if (flags & two_scales)
            at += 4;
        else if (flags & two_by_two)
            at += 8;
    }
}

void add_glyph_tables(const tt_build& font, const glyph_numbers& numbers, table_set& tables) {
    byte_buffer &glyf = tables[sfnt_tag("glyf")], &loca = tables[sfnt_tag("loca")], &hmtx = tables[sfnt_tag("hmtx")];
    for (const auto& [source, glyph] : font.glyphs) {
        const byte_buffer data = tt_renumbered(glyph, numbers);
        put_long(loca, glyf.size());
        glyf.insert(glyf.end(), data.begin(), data.end());
        pad_to_long(glyf);
        put_words(hmtx, {static_cast<size_t>(std::lround(glyph.advance)), static_cast<size_t>(glyph.left_bearing)});
    }
    put_long(loca, glyf.size());
    if (glyf.empty()) // Readers take an empty table for a missing one.
        glyf.resize(10);
    set_field(tables[sfnt_tag("head")], head_loca_format, 2, 1);
    set_field(tables[sfnt_tag("hhea")], hhea_metrics_count, 2, font.glyphs.size());
    set_field(tables[sfnt_tag("maxp")], maxp_glyph_count, 2, font.glyphs.size());
}

// A Macintosh subtable by the codes themselves, and a Windows symbol subtable that has them from 0xF000 on.
byte_buffer character_map(const tt_build& font, const glyph_numbers& numbers) {
    constexpr size_t first_symbol = 0xF000, last_code = 0xFFFF, header_size = 20, record_size = 8;
    const size_t count = font.codes.size();
    byte_buffer glyphs;
    for (uint32_t glyph : font.codes)
        put_words(glyphs, {new_number(numbers, glyph)});

    byte_buffer out;
    const size_t macintosh_size = 10 + glyphs.size(), windows_size = 32 + glyphs.size();
    if (font.has_symbol_map)
        put_words(out, {0, 2, 1, 0, 0, header_size, 3, 0, 0, header_size + macintosh_size});
    else
        put_words(out, {0, 1, 1, 0, 0, header_size - record_size});
    put_words(out, {6, macintosh_size, 0, 0, count});
    out.insert(out.end(), glyphs.begin(), glyphs.end());
    if (!font.has_symbol_map)
        return out;

    // Format 4 with two segments: the codes, which lead into the list of glyphs, and the closing one.
    put_words(out, {4, windows_size, 0, 4});
    put_search_fields(out, 2, 2);
    put_words(out, {first_symbol + count - 1, last_code, 0}); // ends
    put_words(out, {first_symbol, last_code});                // starts
    put_words(out, {0, 1});                                   // deltas
    put_words(out, {4, 0});                                   // offsets
    out.insert(out.end(), glyphs.begin(), glyphs.end());
    return out;
}

byte_buffer naming_table(const std::string& name) {
    std::string family = name, style = "Regular";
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
        for (char c : record.text) {
            if (wide)
                strings.push_back(0);
            strings.push_back(static_cast<uint8_t>(c));
        }
        put_words(out, {record.platform, 0, wide ? american_english : 0, record.id, strings.size() - start, start});
    }
    out.insert(out.end(), strings.begin(), strings.end());
    return out;
}

byte_buffer join_tables(table_set& tables) {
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
        for (size_t field : {size_t{tag}, size_t{checksum(part_of(body, at))}, body_at + at, table.size()})
            put_long(out, field);
        if (tag == sfnt_tag("head"))
            head_at = body_at + at;
    }
    out.insert(out.end(), body.begin(), body.end());
    set_field(out, head_at + head_adjustment, 4, 0xB1B0AFBA - checksum(out));
    return out;
}

} // namespace

bool tt_copy_tables(const sfnt_file& source, tt_build& font) {
    for (uint32_t tag : {sfnt_tag("OS/2"), sfnt_tag("cvt "), sfnt_tag("fpgm"), sfnt_tag("prep")})
        if (const font_bytes table = source.table(tag); !table.empty())
            font.tables[tag].assign(table.begin(), table.end());
    const auto copy_start = [&](uint32_t tag, size_t size) {
        const font_bytes table = part_of(source.table(tag), 0, size);
        font.tables[tag].assign(table.begin(), table.end());
        font.tables[tag].resize(size);
        return !table.empty();
    };
    // Version 3 has only the header, and no names of glyphs.
    copy_start(sfnt_tag("post"), 32);
    set_field(font.tables[sfnt_tag("post")], 0, 4, 0x30000);
    return copy_start(sfnt_tag("head"), 54) && copy_start(sfnt_tag("hhea"), 36) && copy_start(sfnt_tag("maxp"), 32);
}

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
    if (!font.codes.empty())
        tables[sfnt_tag("cmap")] = character_map(font, numbers);
    tables[sfnt_tag("name")] = naming_table(font.name);
    return join_tables(tables);
}

byte_buffer tt_assemble_for_directory(const tt_build& font) {
    table_set tables = font.tables;
    if (!tables.contains(sfnt_tag("hmtx")))
        add_glyph_tables(font, tt_new_numbers(font), tables);
    for (uint32_t tag : {sfnt_tag("glyf"), sfnt_tag("loca"), sfnt_tag("OS/2"), sfnt_tag("post")})
        tables.erase(tag);
    tables[sfnt_tag("gdir")] = {};
    return join_tables(tables);
}

byte_buffer tt_renumbered(const exported_glyph& glyph, const std::map<uint32_t, uint16_t>& numbers) {
    byte_buffer data = glyph.data;
    if (!glyph.components.empty())
        renumber_components(data, numbers);
    return data;
}

} // namespace rip
