// CIDs for TrueType fonts, which have none of their own: each CID of a collection stands for a character code, and the
// font's character map tells the glyph of that code.
#include "rip/fonts/cmap.h"
#include "rip/fonts/encodings.h"
#include "rip/fonts/sfntfonts.h"
#include "rip/fonts/truetype/cidmap.h"
#include "rip/fonts/truetype/vertical.h"

#include <algorithm>
#include <atomic>

namespace rip {

// ----- collections

collection_name collection_of_class(cmap_class cls) {
    // Classes that are different codes for one collection give the same ordering, which is what
    // agree() compares. Classes without a collection, such as the Unicode ones, give an empty
    // ordering.
    switch (cls) {
    case cmap_class::japanese:
    case cmap_class::shift_jis:
        return {"Japan1", 2};
    case cmap_class::traditional_chinese:
        return {"CNS1", 0};
    case cmap_class::simplified_chinese:
        return {"GB1", 1};
    case cmap_class::korean_wansung:
    case cmap_class::korean_johab:
    case cmap_class::korean:
        return {"Korea1", 1};
    default:
        return {};
    }
}

// Builds the name under which a remap resource is looked up, or an empty string if the class has
// no name here or the collection has no ordering. Adobe, Japan1 with supplement 6 and shift_jis
// give "Adobe-Japan1-2--90ms-RKSJ-H": the supplement asked for gives way to the one in
// collection_of_class.
std::string cid_remap_name(std::string_view registry, collection_name collection, cmap_class codes) {
    using enum cmap_class;
    constexpr std::pair<cmap_class, std::string_view> code_names[] = {
        {unicode, "Unicode"},
        {japanese, "90pv-RKSJ-H"},
        {shift_jis, "90ms-RKSJ-H"},
        {traditional_chinese, "B5pc-H"},
        {simplified_chinese, "GBpc-EUC-H"},
        {korean_wansung, "KSCms-UHC-H"},
        {korean_johab, "KSC-Johab-H"},
        {korean, "KSCpc-EUC-H"},
        {full_unicode, "Unicode4"},
    };
    // The resources of Adobe's collections exist for one supplement each.
    for (cmap_class cls : {japanese, traditional_chinese, simplified_chinese, korean})
        if (registry == "Adobe" && collection.ordering == collection_of_class(cls).ordering)
            collection = collection_of_class(cls);
    for (const auto& [cls, name] : code_names)
        if (cls == codes && !collection.ordering.empty())
            return std::string(registry) + '-' + std::string(collection.ordering) + '-' +
                   std::to_string(collection.supplement) + "--" + std::string(name);
    return {};
}

namespace {

// On platform 1 the encoding decides, on others the language. Encoding 0 of platform 1 is Roman
// and tells nothing about a collection, so it gives none, as do languages that aren't listed.
cmap_class class_of_name_record(uint32_t platform, uint32_t encoding, uint32_t language) {
    const bool is_mac = platform == 1;
    switch (is_mac ? encoding : language) {
    case 1028:
        return cmap_class::traditional_chinese;
    case 1041:
        return is_mac ? cmap_class::japanese : cmap_class::shift_jis;
    case 1042:
        return cmap_class::korean_wansung;
    case 2052:
        return cmap_class::simplified_chinese;
    default:
        return is_mac && encoding ? cmap_class_of(platform, encoding) : cmap_class::none;
    }
}

bool agree(cmap_class a, cmap_class b) { return collection_of_class(a).ordering == collection_of_class(b).ordering; }

} // namespace

// Guesses the font's character class from the languages that its names are written in. A name ID
// that occurs in languages of several collections is ignored; the remaining ones must agree on one
// collection, or the answer is none. Among classes of one collection, that of the lowest name ID
// wins.
cmap_class sfnt_name_class(const sfnt_file& file) {
    const font_bytes t = file.table(sfnt_tag("name"));
    std::map<uint32_t, cmap_class> by_id; // none: the name stands in the languages of several collections
    // Records of 12 bytes follow a header of 6. The second condition ends the loop where a table
    // is shorter than its count claims.
    for (size_t at = 6, i = 0; i < be16_at(t, 2) && at + 12 <= t.size(); ++i, at += 12)
        if (const cmap_class cls = class_of_name_record(be16_at(t, at), be16_at(t, at + 2), be16_at(t, at + 4));
            cls != cmap_class::none)
            if (cmap_class& known = by_id.try_emplace(be16_at(t, at + 6), cls).first->second; !agree(known, cls))
                known = cmap_class::none;
    cmap_class first = cmap_class::none;
    for (const auto& [id, cls] : by_id) {
        if (first == cmap_class::none)
            first = cls;
        if (cls != cmap_class::none && !agree(first, cls))
            return cmap_class::none;
    }
    return first;
}

// ----- CID maps

namespace {

// The highest bit of a byte comes first: index 9 is the bit 0x40 of byte 1.
bool bit_of(font_bytes bits, size_t i) { return byte_at(bits, i / 8) >> (7 - i % 8) & 1; }

// VerticalAlt is a bitmap, or an array of starting CIDs, answers and bitmaps.
bool is_vertical_alternate(ps_value marks, size_t cid) {
    if (!ps_is_array(marks))
        return bit_of(string_bytes(marks), cid);
    // An integer sets the CID where the next part begins, a boolean answers from there on, and a
    // string answers for 8 CIDs per byte. In [100 true 200 false], CID 150 passes 100, takes true
    // and stops at 200, so the answer is true. The starting CIDs therefore have to ascend.
    size_t base = 0;
    bool answer = false;
    for (ps_value v : *marks.as<ps_array>()) {
        if (v.is_int()) {
            base = static_cast<size_t>(std::max<int64_t>(v.integer(), 0));
            if (cid < base)
                break;
        } else if (v.is_bool()) {
            answer = v.is_true();
        } else if (cid - base < string_bytes(v).size() * 8) {
            return bit_of(string_bytes(v), cid - base);
        } else {
            base += string_bytes(v).size() * 8;
        }
    }
    return answer;
}

uint32_t tag_entry(rip_context* ctx, const ps_dict* dict, ps_value key) {
    const std::string_view text = font_text_entry(ctx, dict, key);
    return text.size() == 4 ? get_be_n(reinterpret_cast<const uint8_t*>(text.data()), 4) : 0;
}

// A Unicode font that names no vertical form of its punctuation may still have it as a character of its own.
std::map<uint32_t, uint32_t> presentation_forms(const sfnt_view& font) {
    // The keys are glyphs, not characters, because the map is asked after codes have become
    // glyphs. A pair is entered only if the font has both glyphs, and if two characters share a
    // glyph, the lower one decides.
    std::map<uint32_t, uint32_t> forms;
    if (font.choice.map < 0 || (font.choice.cls != cmap_class::unicode && font.choice.cls != cmap_class::full_unicode))
        return forms;
    const font_bytes table = font.file.cmaps()[static_cast<size_t>(font.choice.map)].table;
    for (uint32_t character = 0x2000; character < 0xff60; ++character)
        if (const uint32_t form = vertical_form(character))
            if (const uint32_t plain = tt_cmap_lookup(table, character), turned = tt_cmap_lookup(table, form);
                plain && turned)
                forms.emplace(plain, turned);
    return forms;
}

} // namespace

// Works in two steps: the font first lists the glyph of each character code, then each CID's code
// is replaced by its glyph from that list. `remap` is a dictionary with a CIDMap string, or that
// string alone, which is always read as uncompressed.
rip_status cid_map_from_remap(rip_context* ctx, const sfnt_view& font, ps_value remap, cid_map& map) {
    const ps_dict* details = ps_is_dict(remap) ? remap.as<ps_dict>() : nullptr;
    const ps_value source = details ? font_entry(details, "CIDMap"_n) : remap;
    if (!ps_is_string(source))
        return rip_status::typecheck;
    const font_bytes codes = string_bytes(source), entries = part_of(codes, 4);
    const uint32_t format = details ? be16_at(codes, 0) : 0;
    const bool compressed = format == 2;
    int64_t last_code = compressed ? cid_map_last_code(codes) : 0;
    // Compressed maps get the narrowest width that holds their codes, 2 or 4 bytes; others state
    // theirs in the fourth byte of the header. The width must pass the check below before anything
    // is divided by it or stepped with it.
    map.width = last_code < 0x10000 ? 2 : 4;
    if (!compressed)
        map.width = static_cast<int>(byte_at(codes, 3));
    if (format > 2 || last_code < 0 || map.width < 1 || map.width > 4)
        return rip_status::rangecheck;
    const auto width = static_cast<size_t>(map.width);
    // Finds the highest code in use, so that the list of glyphs is no longer than the map needs.
    for (size_t at = 0; !compressed && at + width <= entries.size(); at += width)
        last_code = std::max<int64_t>(last_code, get_be_n(&entries[at], map.width));
    constexpr int64_t last_character = 0x10ffff;
    // The cap keeps a stray code from setting the size: 0xffffffff at a width of 4 would ask for
    // 16 GB.
    std::vector<uint8_t> glyphs(static_cast<size_t>(std::min(last_code, last_character) + 1) * width);
    if (rip_status status = font.list_glyphs(ctx, glyphs, map.width); failed(status))
        return status;

    const vertical_substitution own(font.file, tag_entry(ctx, details, "GSUB_Script"_n),
                                    tag_entry(ctx, details, "GSUB_Language"_n));
    const std::map<uint32_t, uint32_t> forms = presentation_forms(font);
    // The font's own substitution comes first; the separate characters help only where it leaves
    // the glyph as it is.
    const auto vertical = [&](uint32_t glyph) {
        const uint32_t turned = own.apply(glyph);
        return turned == glyph && forms.contains(glyph) ? forms.at(glyph) : turned;
    };
    if (compressed) {
        cid_map_font source_font{glyphs, map.width, {}, vertical};
        if (font.choice.variations >= 0)
            source_font.variations =
                sfnt_variations(font.file.cmaps()[static_cast<size_t>(font.choice.variations)].table);
        map.glyphs = cid_map_expand(codes, source_font);
        if (map.glyphs.empty())
            return rip_status::rangecheck;
    } else {
        // An incomplete entry at the end is dropped: 7 bytes at a width of 2 give three CIDs. For
        // CID 5, bytes 10 and 11 may hold 0x3042; its glyph is then read at offset 0x6084 of the
        // list and written to bytes 10 and 11 of the map.
        map.glyphs.assign(entries.size() / width * width, 0);
        for (size_t at = 0; at < map.glyphs.size(); at += width)
            std::ranges::copy(part_of(glyphs, get_be_n(&entries[at], map.width) * width, width), &map.glyphs[at]);
    }
    // This comes last because it replaces glyphs in the finished map, whichever format that was
    // made from.
    if (const ps_value marks = font_entry(details, "VerticalAlt"_n); marks != ps_no_value)
        for (size_t cid = 0; cid < map.count(); ++cid)
            if (is_vertical_alternate(marks, cid))
                store_be_n(vertical(get_be_n(&map.glyphs[cid * width], map.width)), map.glyphs.data(), map.width, cid);
    return rip_status::ok;
}

// ----- CMaps from character maps

namespace {

// Adds a code to the last range where it continues it; only the last byte of a range may vary.
void add_code(code_map& map, uint32_t code, uint8_t nbytes, uint32_t glyph) {
    // Callers add codes in ascending order, since only the last range can grow. Codes 0x20 and
    // 0x21 with glyphs 3 and 4 make one range; 0x22 with glyph 9 starts another, as does 0x100
    // after 0xff whatever its glyph is. Codes without a glyph are left out.
    code_map::range* last = map.cids.empty() ? nullptr : &map.cids.back();
    if (!glyph)
        return;
    if (last && last->nbytes == nbytes && last->high + 1 == code && code & 0xff &&
        last->first + (code - last->low) == glyph)
        last->high = code;
    else
        map.cids.push_back({code, code, glyph, 0, nbytes, rip_status::ok});
}

void add_space(code_map& map, uint32_t low, uint32_t high, uint8_t nbytes) {
    map.codespace.push_back({low, high, 0, 0, nbytes, rip_status::ok});
}

// In format 2 the first byte tells whether a second one follows.
void read_mixed_codes(font_bytes table, code_map& map) {
    for (uint32_t high = 0; high < 256; ++high) {
        // The 256 keys of 2 bytes begin at 6, so the subheaders begin at 518. A key is a multiple
        // of 8, and the division rounds it down to a whole subheader.
        const size_t header = 518 + size_t{be16_at(table, 6 + size_t{high} * 2)} / 8 * 8;
        // The limit of 256 keeps the low byte from running over into the high one. High byte 0x81
        // with first code 0x40 and count 0xbd gives the codes 0x8140 to 0x81fc.
        const uint32_t first = be16_at(table, header), end = std::min(first + be16_at(table, header + 2), 256U);
        if (first >= end)
            continue;
        // The first subheader stands for codes of a single byte, so `high` is itself the whole
        // code here.
        if (header == 518) {
            add_space(map, high, high, 1);
            add_code(map, high, 1, tt_cmap_lookup(table, high, 1));
            continue;
        }
        add_space(map, high << 8 | first, high << 8 | (end - 1), 2);
        for (uint32_t low = first; low < end; ++low)
            add_code(map, high << 8 | low, 2, tt_cmap_lookup(table, high << 8 | low));
    }
}

bool read_codes(font_bytes table, code_map& map) {
    const auto read_all = [&](uint32_t last, uint8_t nbytes) {
        // The shift gives the highest code of that many bytes: 0xff for 1, 0xffff for 2. It holds
        // for 1 to 4 bytes; 0 would shift by the full 32 bits, which is undefined.
        add_space(map, 0, UINT32_MAX >> (32 - 8 * nbytes), nbytes);
        for (uint32_t code = 0; code <= last; ++code)
            add_code(map, code, nbytes, tt_cmap_lookup(table, code));
        return true;
    };
    switch (be16_at(table, 0)) {
    case 0:
        return read_all(0xff, 1);
    case 2:
        read_mixed_codes(table, map);
        return true;
    case 4:
    case 6:
        return read_all(0xffff, 2);
    case 8:
    case 10:
    case 12:
        return read_all(0x10ffff, 4);
    default:
        return false;
    }
}

} // namespace

rip_status sfnt_cmap_extract(rip_context* ctx, const cmap_entry& subtable, ps_dict* dict) {
    auto map = std::make_shared<code_map>();
    // The codes are read before the dictionary is touched, so a subtable of an unsupported format
    // leaves it unchanged.
    if (!read_codes(subtable.table, *map))
        return rip_status::limitcheck;
    if (dict->represents || !dict->writable())
        return rip_status::invalidaccess;
    rip_status status = rip_status::ok;
    entry_writer out(ctx, dict, status);
    if (!ps_dict_find(dict, "CMapName"_n)) {
        // The counter is shared by all contexts of the process, hence atomic. It keeps names apart
        // when the same subtable is extracted twice: the first might be "cmap-3-1-1", the next
        // "cmap-3-1-2". A CMapName that the job has set is kept.
        static std::atomic<unsigned> made = 0;
        char name[48];
        status = rip_snprintf(name, sizeof name, "cmap-%u-%u-%x", subtable.platform, subtable.encoding, ++made);
        out.put("CMapName"_n, ps_name_intern(ctx, name));
    }
    const int32_t mode = font_int_entry(dict, "WMode"_n, 0);
    out.integer("WMode"_n, mode);
    out.integer("CMapVersion"_n, 1);
    out.integer("CMapType"_n, 1);
    // The CIDs in this map are the font's glyph indices, so it belongs to no character collection.
    out.system_info("Adobe", "Identity", 0);
    if (failed(status))
        return status;
    map->has_wmode = true;
    map->vertical = mode == 1;
    map->finish();
    dict->represents = cmap_record_new(ctx, std::move(map));
    return dict->represents ? rip_status::ok : rip_status::VMerror;
}

} // namespace rip
