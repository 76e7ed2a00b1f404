/*
 * Lets text keep the codes of the job's own CMaps, by writing each CMap and a Type 0 font that
 * joins it to a CIDFont. xlat_own_cmap picks out a CMap worth writing; xlat_glyph_by_code checks
 * that a code leads to the same CID through it, and on the first success creates the font and,
 * with it, the CMap's text. Both are kept in job.fonts, where later glyphs find them.
 * xlat_write_type0_font puts them into the output, each parent before the CMap that uses it and
 * the CMaps before the font.
 */
#include "rip/translator/cmaps.h"

#include "rip/fonts/cmap.h"
#include "rip/fonts/entries.h"
#include "rip/fonts/font.h"
#include "rip/kernel/names.h"
#include "rip/pdf/fonts.h"
#include "rip/translator/job.h"

#include <algorithm>

namespace rip {
namespace {

// Every interpreter has the Identity CMaps, and a rearranged font's CMap leads to other fonts' codes instead of CIDs.
xlat_job_cmap if_worth_writing(const xlat_job& job, const std::shared_ptr<const code_map>& codes,
                               std::string_view name) {
    if (!job.options.cid_fonts || !codes || codes->rearranged || name.empty() || name.starts_with("Identity-"))
        return {};
    // The name is only a view, so the string behind it must stay in place until type0_font has
    // used it.
    return {codes, name};
}

// The high byte comes first: 0x8140 with length 2 gives 81 40, and 0x41 gives 00 41. The length
// may be 4 at most, as shifting by 32 bits or more is undefined; 0 gives an empty string.
std::string bytes_of(uint32_t code, size_t length) {
    std::string bytes;
    while (length-- > 0)
        bytes += static_cast<char>(code >> 8 * length);
    return bytes;
}

// Goes by the highest font number, because FDepVector is indexed by it: ranges in fonts 0 and 2
// give 3. A map without ranges still needs one font, and the parent's fonts count too.
size_t font_count(const code_map& map) {
    size_t count = map.parent ? font_count(*map.parent) : 1;
    for (const auto* ranges : {&map.cids, &map.notdefs})
        for (const code_map::range& range : *ranges)
            count = std::max<size_t>(count, range.font + 1U);
    return count;
}

// ----- the text of a CMap

// `font` is the number that usefont has last given; null for the codespace, whose ranges have neither fonts nor CIDs.
void put_ranges(std::vector<code_map::range> ranges, std::string_view kind, uint16_t* font, xlat_text& out) {
    constexpr ptrdiff_t most_in_block = 100;
    std::erase_if(ranges, [](const code_map::range& range) { return range.name.is_name(); }); // No CIDFont has names.
    // Grouping by font keeps usefont rare, and the stable sort preserves the map's order within
    // each font. The vector is a copy, so the map itself is not rearranged.
    std::ranges::stable_sort(ranges, {}, &code_map::range::font);
    // Each turn takes a run of one font, cut at the 100 ranges that PostScript allows in a block:
    // 250 ranges of font 0 become blocks of 100, 100 and 50. The first range always matches
    // itself, so every turn advances.
    for (auto first = ranges.begin(), end = first; first != ranges.end(); first = end) {
        while (end != ranges.end() && end - first < most_in_block && end->font == first->font)
            ++end;
        if (font && std::exchange(*font, first->font) != first->font)
            out << first->font << " usefont\n";
        out << end - first << " begin" << kind << '\n';
        for (const code_map::range& range : std::span(first, end)) {
            out << "   <" << xlat_hex{bytes_of(range.low, range.nbytes)} << "> <"
                << xlat_hex{bytes_of(range.high, range.nbytes)} << '>';
            if (font)
                out << ' ' << range.first;
            out << '\n';
        }
        out << "end" << kind << '\n';
    }
}

// Several fonts need an array with an entry for each. The entries are alike because every font
// number leads to the same descendant.
void put_system_info(const xlat_collection& collection, size_t fonts, xlat_text& out) {
    out << (fonts > 1 ? "/CIDSystemInfo\n[\n" : "/CIDSystemInfo\n");
    for (size_t i = 0; i < fonts; ++i)
        out << "<<\n  /Registry " << xlat_string{collection.registry} << "\n  /Ordering "
            << xlat_string{collection.ordering} << "\n  /Supplement " << collection.supplement
            << (fonts > 1 ? "\n>>\n" : "\n>>");
    out << (fonts > 1 ? "] def\n" : " def\n");
}

// Equal CMaps are written once; different ones of one name get a number.
const xlat_cmap& define_cmap(xlat_job& job, const code_map& map, const std::string& name,
                             const xlat_collection& collection) {
    // The parent is defined first because its final name, possibly numbered, goes into this text
    // and so into the digest. Ancestors are named by depth: name-Base, then name-Base-Base.
    xlat_cmap cmap{name, map.parent ? &define_cmap(job, *map.parent, name + "-Base", collection) : nullptr,
                   font_count(map), xlat_text(job.spool)};
    xlat_text& out = cmap.entries;
    if (cmap.parent)
        out << '/' << cmap.parent->name << " usecmap\n";
    put_system_info(collection, cmap.fonts, out);
    out << "/CMapType 0 def\n/WMode " << (map.vertical ? 1 : 0) << " def\n";
    // Font 0 is in force when a CMap starts. The number then carries over from the notdef ranges
    // to the CID ranges: if the former end in font 1, a return to font 0 is written out.
    uint16_t font = 0;
    put_ranges(map.codespace, "codespacerange", nullptr, out);
    put_ranges(map.notdefs, "notdefrange", &font, out);
    put_ranges(map.cids, "cidrange", &font, out);

    // The CMap's own name is not part of the digest, so equal CMaps share the name of the first.
    // Searching before naming keeps a duplicate from using up a name.
    const xlat_digest digest = xlat_digest_of(out);
    if (const auto known = job.fonts.cmaps.find(digest); known != job.fonts.cmaps.end())
        return known->second;
    // The insertion both tests and reserves the name. A third CMap called X finds X and X-1 taken
    // and becomes X-2.
    for (int copy = 1; !job.fonts.names.insert(cmap.name).second; ++copy)
        cmap.name = name + '-' + std::to_string(copy);
    out.park();
    return job.fonts.cmaps.emplace(digest, std::move(cmap)).first->second;
}

void write_cmap(const xlat_options& options, const xlat_cmap& cmap, xlat_written_fonts& written, xlat_text& out) {
    // Fonts may share a CMap, so it is recorded as written before anything else. The parent then
    // goes out first, since usecmap needs it to be defined already.
    if (!written.cmaps.insert(&cmap).second)
        return;
    if (cmap.parent)
        write_cmap(options, *cmap.parent, written, out);
    if (options.comments)
        out << "%%BeginResource: CMap " << xlat_string{cmap.name} << '\n';
    out << "/CIDInit /ProcSet findresource begin 12 dict begin begincmap\n/CMapName /" << cmap.name << " def\n"
        << cmap.entries << "endcmap\nCMapName currentdict /CMap defineresource pop\nend\nend\n";
    if (options.comments)
        out << "%%EndResource\n";
}

// ----- Type 0 fonts

xlat_font& type0_font(xlat_job& job, const xlat_job_cmap& cmap, const xlat_font& descendant) {
    // This refers to the pointer in the table: a new pair of CMap and descendant starts as null,
    // and the assignment below fills the entry. Glyphs and the table keep the font's address, so
    // job.fonts.all must not move its elements as it grows.
    xlat_font*& font = job.fonts.type0[{cmap.codes, descendant.number}];
    if (font)
        return *font;
    font = &job.fonts.all.emplace_back();
    font->number = job.fonts.all.size() - 1;
    font->kind = xlat_font_kind::type0;
    font->collection = descendant.collection;
    font->descendant = &descendant;
    font->vertical = descendant.vertical;
    font->unit = descendant.unit;
    font->cmap = &define_cmap(job, *cmap.codes, xlat_plain_font_name(cmap.name), *descendant.collection);
    // With the hyphen this makes at most 60 + 1 + 60 = 121 characters, within PostScript's limit
    // of 127 for a name.
    font->name = descendant.name.substr(0, 60) + '-' + font->cmap->name.substr(0, 60);
    return *font;
}

} // namespace

xlat_job_cmap xlat_own_cmap(const xlat_job& job, const ps_dict* root) {
    const composite_record* composite = font_of_dict(root)->record->composite;
    if (!composite)
        return {};
    return if_worth_writing(job, composite->codes,
                            font_text_entry(job.ctx, font_dict_entry(root, "CMap"_n), "CMapName"_n));
}

xlat_job_cmap xlat_own_cmap(const xlat_job& job, const pdf_font_data& font) {
    return if_worth_writing(job, font.codes, font.cmap_name);
}

const xlat_glyph* xlat_glyph_by_code(xlat_job& job, const xlat_glyph& glyph, const xlat_job_cmap& cmap, uint32_t code,
                                     size_t length) {
    if (!cmap || !glyph.font->collection || length == 0 || length > sizeof code)
        return &glyph;
    const std::string bytes = bytes_of(code, length);
    // The code is decoded again by the CMap itself, and must use up all its bytes, reach the
    // glyph's CID and agree in writing direction. If 00 41 matches as a code of one byte, nbytes
    // is 1 instead of 2 and the glyph is returned unchanged.
    const mapped_code found = cmap.codes->next({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
    if (!found.mapped || found.nbytes != length || found.name.is_name() || found.cid != glyph.code ||
        cmap.codes->vertical != glyph.font->vertical)
        return &glyph;

    xlat_font& font = type0_font(job, cmap, *glyph.font);
    // The key is the bytes, not the number, which keeps 41 apart from 00 41. Two codes for one CID
    // become two glyphs, each with the bytes that show it.
    const xlat_glyph*& known = font.by_code[bytes];
    if (!known) {
        xlat_glyph& added = font.glyphs.emplace_back();
        added.font = &font;
        added.bytes = bytes;
        added.advance = glyph.advance;
        known = &added;
    }
    return known;
}

// Each descendant of the job's font has a Type 0 font of its own, in which it answers to all font numbers.
void xlat_write_type0_font(const xlat_options& options, const xlat_font& font, xlat_written_fonts& written,
                           xlat_text& out) {
    const xlat_font& descendant = *font.descendant;
    const size_t count = font.cmap->fonts;
    // The font looks up its CMap with findresource while it is being defined, so the CMap has to
    // come first.
    write_cmap(options, *font.cmap, written, out);
    if (options.comments)
        out << "%%BeginFont: " << font.name << '\n';
    out << "%!PS-AdobeFont-1.0\n14 dict begin\n/FontName /" << font.name
        << " ;\n/FontType 0 ;\n/FontMatrix[1 0 0 1 0 0]R ;\n/FMapType 9 ;\n/FDepVector";
    // Leaves a font on the stack for each number, and astore gathers them, so the count, the items
    // and Encoding must agree. With two fonts the same descendant is found twice and Encoding is
    // [0 1 ].
    for (size_t i = 0; i < count; ++i)
        out << "\n/" << descendant.name << (descendant.has_serifs ? " /Serif" : " /SanSerif")
            << xlat_name{font.collection->ordering} << " findnearestcidfontresource ";
    out << count << " array astore ;\n/Encoding [";
    for (size_t i = 0; i < count; ++i)
        out << i << ' ';
    out << "] ;\n/CMap /" << font.cmap->name << " /CMap findresource ;\n/WMode " << (font.vertical ? 1 : 0)
        << " ;\ncurrentdict end /" << font.name << " $ definefont p\n";
    if (options.comments)
        out << "%%EndFont\n";
}

} // namespace rip
