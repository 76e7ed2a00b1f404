/*
 * Expands a compressed CIDMap into a plain table with one glyph number for each CID.
 * `cid_map_expand` lets `cid_map_last_code` check the header, and a `decoder` then finds the list
 * of each kind that the map has. For each CID a selector, read bit by bit, names the kind that
 * gives the next code, and the font's own table or variation sequences turn that code into a
 * glyph. The lists hold no CIDs, only values in order, so CIDs must be decoded from 0 upwards
 * without skipping any. One damaged entry makes the whole result empty.
 */
#include "rip/fonts/truetype/cidmap.h"

#include <array>
#include <bit>
#include <optional>

namespace rip {

namespace {

// A selector tells for each CID from which kind of list its code comes.
enum code_kind : uint32_t {
    default_code,
    short_code,
    short_vertical_code,
    long_code,
    long_vertical_code,
    variation_sequence,
    alternatives,
    kinds
};
constexpr size_t header = 12; // version, kinds, count of CIDs, largest code

// Most significant bit first.
class bit_reader {
public:
    explicit bit_reader(font_bytes bytes = {}) : data(bytes) {}
    uint32_t read(uint32_t width) {
        uint32_t v = 0;
        // A width of 0 reads nothing and gives 0. A map without any list has such selectors, so
        // its CIDs all get kind 0.
        for (; width--; ++at)
            v = v << 1 | (byte_at(data, at / 8) >> (7 - at % 8) & 1);
        return v;
    }

private:
    font_bytes data;
    size_t at = 0;
};

class decoder {
public:
    decoder(font_bytes m, const cid_map_font& f) : map(m), font(f) {}
    std::vector<uint8_t> expand();

private:
    // Each kind reads its own data, one value after the other. Nothing: they are damaged.
    struct source {
        font_bytes data;
        size_t at = 0;
        bit_reader bits;
        uint32_t index_width = 0;
    };
    uint32_t glyph_of(uint32_t code) const {
        // The product is taken in `size_t`, as a 32-bit code times the width could overflow. Codes
        // above the map's largest or behind the font's table give glyph 0.
        const size_t place = size_t{code} * static_cast<size_t>(font.width);
        return code <= last_code && place + static_cast<size_t>(font.width) <= font.glyphs.size()
                   ? get_be_n(&font.glyphs[place], font.width)
                   : 0;
    }
    // Takes the next code from a kind's list and moves only that list's position: four bytes for
    // the long kinds, two for the others.
    uint32_t next_code(uint32_t kind) {
        source& s = sources[kind];
        const bool wide = kind == long_code || kind == long_vertical_code;
        const uint32_t code = wide ? be32_at(s.data, s.at) : be16_at(s.data, s.at);
        s.at += wide ? 4 : 2;
        return code;
    }
    std::optional<uint32_t> next(uint32_t kind);
    std::optional<uint32_t> variation();
    std::optional<uint32_t> first_of_several();

    font_bytes map;
    const cid_map_font& font;
    // Bit k of `present` is set when kind k has a list. `usual` is the code for CIDs whose kind
    // has none.
    uint32_t last_code = 0, selector_width = 0, present = 0, usual = 0;
    std::array<source, kinds> sources;
};

std::optional<uint32_t> decoder::variation() {
    source& s = sources[variation_sequence];
    // The selector's number comes first, then the kind of the base character's code, both in the
    // same width.
    const uint32_t which = s.bits.read(s.index_width), kind = s.bits.read(s.index_width);
    if (kind != short_code && kind != long_code)
        return std::nullopt;
    const uint32_t code = next_code(kind), glyph = glyph_of(code);
    // Selectors are three bytes each behind a count byte: number 2 lies in bytes 7 to 9 and needs
    // 10 bytes of data. A number out of range looks up 0 instead.
    const auto own = font.variations.find(which < byte_at(s.data, 0) && 4 + size_t{which} * 3 <= s.data.size()
                                              ? get_be_n(&s.data[1 + size_t{which} * 3], 3)
                                              : 0);
    if (own != font.variations.end())
        for (size_t at = 0; at + 5 <= own->second.size(); at += 5)
            if (get_be_n(&own->second[at], 3) == code)
                return be16_at(own->second, at + 3);
    return glyph;
}

std::optional<uint32_t> decoder::first_of_several() {
    source& s = sources[alternatives];
    uint32_t found = 0, last_resort = 0;
    // The counts of alternatives start at byte 2, one byte for each CID that uses this list.
    for (uint32_t left = byte_at(s.data, 2 + s.at++); left--;) {
        const uint32_t kind = s.bits.read(selector_width);
        if (kind >= alternatives)
            return std::nullopt;                          // it can't ask itself
        const std::optional<uint32_t> glyph = next(kind); // all are read, so that each stays in step
        if (!glyph)
            return glyph;
        // A font without variation sequences has only the base character's glyph, which any other answer beats.
        if (kind == variation_sequence && font.variations.empty())
            last_resort = *glyph;
        else if (!found)
            found = *glyph;
    }
    return found ? found : last_resort;
}

std::optional<uint32_t> decoder::next(uint32_t kind) {
    if (!(present >> kind & 1))
        return glyph_of(usual);
    switch (kind) {
    case short_code:
    case long_code:
        return glyph_of(next_code(kind));
    case short_vertical_code:
    case long_vertical_code: {
        const uint32_t glyph = glyph_of(next_code(kind));
        return font.vertical ? font.vertical(glyph) : glyph;
    }
    case variation_sequence:
        return variation();
    case alternatives:
        return first_of_several();
    default:
        return glyph_of(usual);
    }
}

std::vector<uint8_t> decoder::expand() {
    present = be16_at(map, 2) & ((1U << kinds) - 1);
    const uint32_t count = be32_at(map, 4);
    last_code = be32_at(map, 8);
    const uint32_t highest = present ? static_cast<uint32_t>(std::bit_width(present)) : 0;
    // Selectors are 1, 2 or 4 bits wide. If kind 6 is the highest present, the bit width is 7 and
    // selectors take 4 bits; for kind 2 it is 3, and they take 2.
    selector_width = std::bit_floor(highest);
    size_t at = header;
    for (uint32_t kind = 0; kind < kinds; ++kind) {
        if (!(present >> kind & 1))
            continue;
        source& s = sources[kind];
        // Offsets are stored only for the kinds present, in rising order, so `at` stands still for
        // the others.
        s.data = part_of(map, be32_at(map, at));
        at += 4;
        if (kind == variation_sequence) {
            const uint32_t selectors = byte_at(s.data, 0);
            s.bits = bit_reader(part_of(s.data, 1 + size_t{selectors} * 3));
            // Finds the smallest of 1, 2, 4 and 8 bits that can count the selectors: 3 need 2
            // bits, 4 need 4. The same width also carries a kind, so it can't be less than a
            // selector's.
            for (s.index_width = 1; 1U << s.index_width <= selectors && s.index_width < 8;)
                s.index_width *= 2;
            s.index_width = std::max(s.index_width, selector_width);
        } else if (kind == alternatives) {
            s.bits = bit_reader(part_of(s.data, 2 + size_t{be16_at(s.data, 0)}));
        }
    }
    usual = be16_at(map, at);
    bit_reader selectors(part_of(map, at + 2));
    const int width = last_code < 0x10000 ? 2 : 4;
    // Every CID takes at least a bit, but where there is one kind only.
    if (usual > last_code || count > 0x10000U * 4 || count > std::max<size_t>(map.size() * 8, 0x10000))
        return {};
    std::vector<uint8_t> out(size_t{count} * static_cast<size_t>(width));
    for (uint32_t cid = 0; cid < count; ++cid) {
        const uint32_t kind = selectors.read(selector_width);
        // Four bits can name up to 15, so the kind is checked before it indexes `sources`.
        const std::optional<uint32_t> glyph = kind < kinds ? next(kind) : std::nullopt;
        if (!glyph)
            return {};
        store_be_n(*glyph, out.data(), width, cid);
    }
    return out;
}

} // namespace

// The result has 64 bits, so that no 32-bit code can be mistaken for -1.
int64_t cid_map_last_code(font_bytes map) {
    return map.size() >= header && be16_at(map, 0) == 2 ? int64_t{be32_at(map, 8)} : -1;
}

std::vector<uint8_t> cid_map_expand(font_bytes map, const cid_map_font& font) {
    return cid_map_last_code(map) < 0 ? std::vector<uint8_t>() : decoder(map, font).expand();
}

} // namespace rip
