/*
 * Collects the parts of a font that replace glyphs in vertical text, and then sends single glyphs
 * through them. The constructor picks one source, GSUB, `morx` or `mort`, and keeps views of the
 * fitting subtables in gsub_lookups or aat_lookups. apply runs a glyph through what was collected,
 * in order, each result being the input of the next step. A glyph that no subtable names comes
 * back unchanged.
 */
#include "rip/fonts/truetype/vertical.h"

#include <optional>
#include <set>

namespace rip {

namespace {

// No honest font comes near; a damaged one could make every glyph cost seconds.
constexpr size_t most_lookups = 64, most_subtables = 64;

// The table at the offset that stands at `at`; empty for the offset 0.
font_bytes table_at(font_bytes parent, size_t at) {
    return be16_at(parent, at) ? part_of(parent, be16_at(parent, at)) : font_bytes();
}

// The place of the first of `count` sorted records whose number at `key` isn't below the glyph; nothing: there is none.
std::optional<size_t> first_record(font_bytes table, size_t first, size_t size, size_t count, size_t key,
                                   uint32_t glyph) {
    // A damaged count may exceed the data, so only the records that fit whole are searched. The
    // result is a byte position in `table`, not an index.
    count = std::min(count, part_of(table, first).size() / size);
    size_t low = 0, high = count;
    while (low < high) {
        const size_t middle = (low + high) / 2;
        if (be16_at(table, first + middle * size + key) < glyph)
            low = middle + 1;
        else
            high = middle;
    }
    return low < count ? std::optional(first + low * size) : std::nullopt;
}

// ----- OpenType

// Records of a tag and an offset follow their count at `at`.
font_bytes tagged_table(font_bytes parent, size_t at, uint32_t tag) {
    for (size_t i = 0; i < be16_at(parent, at); ++i)
        if (be32_at(parent, at + 2 + i * 6) == tag)
            return table_at(parent, at + 6 + i * 6);
    return {};
}

// A script that the font doesn't list falls back to `DFLT`. A language that the script doesn't
// list gives an empty table instead, and read_gsub then adds nothing.
font_bytes language_system(font_bytes scripts, uint32_t script, uint32_t language) {
    font_bytes chosen = script ? tagged_table(scripts, 0, script) : font_bytes();
    if (chosen.empty())
        chosen = tagged_table(scripts, 0, sfnt_tag("DFLT"));
    return language ? tagged_table(chosen, 2, language) : table_at(chosen, 0);
}

std::optional<uint32_t> coverage_index(font_bytes coverage, uint32_t glyph) {
    const uint32_t format = be16_at(coverage, 0), count = be16_at(coverage, 2);
    if (format == 1) {
        if (const auto at = first_record(coverage, 4, 2, count, 0, glyph); at && be16_at(coverage, *at) == glyph)
            return static_cast<uint32_t>(*at - 4) / 2;
    } else if (format == 2) {
        // Ranges are searched by their last glyph, so the first one is still to be tested. With a
        // range from 100 to 110 whose indices start at 5, glyph 103 has the index 5 + 103 - 100 =
        // 8.
        if (const auto at = first_record(coverage, 4, 6, count, 2, glyph); at && be16_at(coverage, *at) <= glyph)
            return be16_at(coverage, *at + 4) + glyph - be16_at(coverage, *at);
    }
    return std::nullopt;
}

uint32_t substitute_single(const std::vector<font_bytes>& subtables, uint32_t glyph) {
    // The first subtable that covers the glyph decides, even if it then leaves the glyph as it is;
    // later ones aren't asked.
    for (font_bytes t : subtables)
        if (const auto index = coverage_index(table_at(t, 2), glyph)) {
            if (be16_at(t, 0) == 1)
                return (glyph + be16_at(t, 4)) & 0xffff;
            return be16_at(t, 0) == 2 && *index < be16_at(t, 4) ? be16_at(t, 6 + size_t{*index} * 2) : glyph;
        }
    return glyph;
}

// ----- Apple's tables

uint32_t aat_lookup_get(font_bytes t, uint32_t glyph) {
    constexpr size_t records = 12; // behind the format and the header of the binary search
    const auto value = [&](size_t at) { return at + 2 <= t.size() ? be16_at(t, at) : glyph; };
    const uint32_t format = be16_at(t, 0);
    if (format == 0)
        return value(2 + size_t{glyph} * 2);
    if (format == 8) {
        // A glyph below the first one wraps round to a huge index, so one comparison rejects both
        // sides of the array.
        const uint32_t index = glyph - be16_at(t, 2);
        return index < be16_at(t, 4) ? value(6 + size_t{index} * 2) : glyph;
    }
    const auto at = first_record(t, records, format == 6 ? 4 : 6, be16_at(t, 4), 0, glyph);
    if (!at)
        return glyph;
    if (format == 6)
        return be16_at(t, *at) == glyph ? value(*at + 2) : glyph;
    const uint32_t first = be16_at(t, *at + 2);
    if (glyph < first || (format != 2 && format != 4))
        return glyph;
    // Format 2 has one value for the whole segment, format 4 the offset of a list with a value for
    // each glyph. If a segment starts at 20 and its list at 100, glyph 23 reads byte 106.
    return format == 2 ? value(*at + 4) : value(be16_at(t, *at + 4) + size_t{glyph - first} * 2);
}

} // namespace

vertical_substitution::vertical_substitution(const sfnt_file& file, uint32_t script, uint32_t language) {
    if (file.has(sfnt_tag("GSUB")))
        read_gsub(file.table(sfnt_tag("GSUB")), script, language);
    else if (file.has(sfnt_tag("morx")))
        read_chains(file.table(sfnt_tag("morx")), true, 4);
    else
        read_chains(file.table(sfnt_tag("mort")), false, file.has(sfnt_tag("feat")) ? 4 : 3);
}

void vertical_substitution::read_gsub(font_bytes table, uint32_t script, uint32_t language) {
    if (be32_at(table, 0) != 0x10000 && be32_at(table, 0) != 0x1000)
        return;
    const font_bytes system = language_system(table_at(table, 4), script, language), features = table_at(table, 6),
                     lookups = table_at(table, 8);
    if (system.empty())
        return;
    // This is a set because features may share a lookup, which must run once, and because lookups
    // apply in the order of the lookup list, not in that of the features.
    std::set<uint32_t> marked;
    bool has_vrt2 = false;
    // The required feature comes first, then the listed ones.
    for (size_t i = 0; i <= be16_at(system, 4); ++i) {
        // The required feature stands at 2 and the list starts at 6, which is 4 + i * 2 for i = 1.
        // An index beyond the feature list, such as 0xFFFF for no required feature, gets the tag 0
        // and is passed over.
        const size_t index = be16_at(system, i ? 4 + i * 2 : 2);
        const uint32_t tag = index < be16_at(features, 0) ? be32_at(features, 2 + index * 6) : 0;
        has_vrt2 = has_vrt2 || tag == sfnt_tag("vrt2");
        if (tag != (has_vrt2 ? sfnt_tag("vrt2") : sfnt_tag("vert")))
            continue;
        const font_bytes feature = table_at(features, 6 + index * 6);
        for (size_t k = 0; k < std::min<size_t>(be16_at(feature, 2), most_lookups); ++k)
            marked.insert(be16_at(feature, 4 + k * 2));
    }
    for (uint32_t index : marked)
        if (index < be16_at(lookups, 0) && gsub_lookups.size() < most_lookups)
            read_gsub_lookup(table_at(lookups, 2 + size_t{index} * 2));
}

void vertical_substitution::read_gsub_lookup(font_bytes lookup) {
    constexpr uint32_t single = 1, extension = 7;
    const uint32_t type = be16_at(lookup, 0);
    std::vector<font_bytes>& subtables = gsub_lookups.emplace_back();
    for (size_t i = 0; i < std::min<size_t>(be16_at(lookup, 4), most_subtables); ++i) {
        const font_bytes t = table_at(lookup, 6 + i * 2);
        if (type == single)
            subtables.push_back(t);
        else if (type == extension && be16_at(t, 0) == 1 && be16_at(t, 2) == single)
            subtables.push_back(part_of(t, be32_at(t, 4)));
    }
}

// `morx` is `mort` with counts, lengths and coverages of 32 bits.
void vertical_substitution::read_chains(font_bytes table, bool extended, uint32_t feature_type) {
    if (be32_at(table, 0) != (extended ? 0x20000U : 0x10000U))
        return;
    const size_t word = extended ? 4 : 2;
    const auto number = [extended](font_bytes t, size_t at) { return extended ? be32_at(t, at) : be16_at(t, at); };
    const uint32_t vertical = extended ? 0x80000000U : 0x8000U, type_bits = extended ? 0xff : 7, noncontextual = 4;
    font_bytes chain = part_of(table, 8);
    for (uint32_t chains = be32_at(table, 4); chains && be32_at(chain, 4); --chains) {
        uint32_t flags = be32_at(chain, 0);
        font_bytes rest = part_of(chain, 8 + 2 * word);
        // Each entry of the wanted type with setting 0 is treated as switched on: the mask at 8
        // first clears bits of the chain's default flags, then the one at 4 sets some.
        for (uint32_t features = number(chain, 8); features && !rest.empty(); --features, rest = part_of(rest, 12))
            if (be16_at(rest, 0) == feature_type && be16_at(rest, 2) == 0)
                flags = (flags & be32_at(rest, 8)) | be32_at(rest, 4);
        for (uint32_t subtables = number(chain, 8 + word); subtables && number(rest, 0); --subtables) {
            const uint32_t length = number(rest, 0), coverage = number(rest, word);
            if (coverage & vertical && (coverage & type_bits) == noncontextual && flags & be32_at(rest, 2 * word) &&
                aat_lookups.size() < most_lookups)
                aat_lookups.push_back(part_of(part_of(rest, 0, length), 2 * word + 4));
            rest = part_of(rest, length);
        }
        // Lengths are rounded up to a multiple of 4, as 30 to 32. Where size_t has 64 bits, the
        // cast keeps a length near 2^32 from wrapping round to 0, which would leave the loop at
        // the same chain.
        chain = part_of(chain, (size_t{be32_at(chain, 4)} + 3) & ~size_t{3});
    }
}

uint32_t vertical_substitution::apply(uint32_t glyph) const {
    for (const std::vector<font_bytes>& subtables : gsub_lookups)
        glyph = substitute_single(subtables, glyph);
    for (font_bytes lookup : aat_lookups)
        glyph = aat_lookup_get(lookup, glyph);
    return glyph;
}

} // namespace rip
