// The dictionary Transfonts, the parts that all font programs have, resident fonts and fonts of procedures.
#include "rip/translator/fontwriter.h"

#include "rip/fonts/entries.h"
#include "rip/kernel/names.h"
#include "rip/translator/cmaps.h"
#include "rip/translator/job.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

// Writes the PostScript text that defines fonts in the output's dictionary Transfonts, or that
// adds glyphs to fonts already there. The entry point at the end opens that dictionary and hands
// over each font with unwritten glyphs. A dispatcher then picks a writer by the font's kind and by
// whether it has a collection, and binds a key made of F and the font's number. The count of
// written glyphs steers it all: at zero a whole font is written, and above zero the same methods
// write only the glyphs after that count. So the count may rise only after a font's text is out.
constexpr size_t longest_line = 66;

// The glyphs that the encoding of this name doesn't have at their codes, in the order of the codes.
std::vector<const xlat_glyph*> differences(rip_context* ctx, const xlat_font& font, std::string_view encoding) {
    const ps_value names = font_entry(ctx->systemdict, ps_name_intern(ctx, encoding));
    // The result points into font.glyphs and holds only as long as that container isn't changed.
    std::vector<const xlat_glyph*> differing;
    for (const xlat_glyph& glyph : font.glyphs)
        if (const ps_value name = numbered_entry(names, glyph.code);
            !name.is_name() || ps_name_chars(ctx, name) != glyph.name)
            differing.push_back(&glyph);
    // The glyphs needn't stand in the order of their codes, but write_resident_key relies on that
    // order to find runs of codes.
    std::ranges::sort(differing, {}, &xlat_glyph::code);
    return differing;
}

void write_resident_key(xlat_job& job, const xlat_font& font, xlat_text& out) {
    std::string_view base = "StandardEncoding";
    std::vector<const xlat_glyph*> differing = differences(job.ctx, font, base);
    // These two have encodings of their own, so the short form isn't used for them even if all
    // their glyphs agree with StandardEncoding.
    const bool has_own_encoding = font.name == "Symbol" || font.name == "ZapfDingbats";
    if (differing.empty() && !has_own_encoding) {
        out << '/' << font.name << " ff\n";
        return;
    }
    // ISOLatin1Encoding needs Level 2, and it must save something: with 5 differences from
    // StandardEncoding and 2 from this one it is taken, while a tie keeps StandardEncoding.
    if (auto latin = differences(job.ctx, font, "ISOLatin1Encoding");
        job.options.level > 1 && latin.size() < differing.size()) {
        base = "ISOLatin1Encoding";
        differing = std::move(latin);
    }
    if (differing.empty()) {
        out << ' ' << base;
    } else {
        out << '[';
        // A code is written only where a run begins, as the names after it take the codes that
        // follow. A at 65, B at 66 and D at 68 give 65 /A /B 68 /D.
        for (size_t i = 0; i < differing.size(); ++i) {
            out.wrap(longest_line);
            if (i == 0 || differing[i]->code != differing[i - 1]->code + 1)
                out << differing[i]->code << ' ';
            out << xlat_name{differing[i]->name} << ' ';
        }
        out << ']' << base << " E ";
    }
    out << '/' << font.name << " rf\n";
}

// This key shows the glyphs by their CIDs, wherever the job's CMap led.
void write_composite_key(const xlat_font& font, xlat_text& out) {
    // Both CMaps read two bytes as the CID itself; the vertical one also selects vertical writing.
    const std::string_view cmap = font.vertical ? "Identity-V" : "Identity-H";
    out << '/' << font.name << '-' << cmap << '/' << cmap << " /" << (font.has_serifs ? "Serif" : "SanSerif")
        << xlat_name{font.collection->ordering} << ' ' << xlat_name{font.collection->registry} << " [/" << font.name
        << (font.vertical ? "] composevfont ;\n" : "] composehfont ;\n");
}

void write_font(xlat_job& job, const xlat_font_writer& writer, xlat_written_fonts& written) {
    const xlat_font& font = writer.font;
    // A Type 0 font that the document already has matches no branch here, and the return below
    // then leaves it without any output.
    if (font.kind == xlat_font_kind::type0 && !writer.is_addition())
        xlat_write_type0_font(job.options, font, written, writer.out);
    else if (font.kind == xlat_font_kind::type1 && font.collection)
        writer.write_cid_type0();
    else if (font.kind == xlat_font_kind::type1)
        writer.write_type1();
    else if (font.kind == xlat_font_kind::type42 && font.collection)
        writer.write_cid_type2();
    else if (font.kind == xlat_font_kind::type42)
        writer.write_type42();
    else if (font.kind == xlat_font_kind::type3 && font.collection)
        writer.write_cid_type1();
    else if (font.kind == xlat_font_kind::type3)
        writer.write_type3();

    // New glyphs of other fonts go into the font that the key already names. A resident font gets
    // its glyphs through the encoding in its key, so the key is written again, with the
    // differences of all glyphs and not just the new ones.
    const bool is_reencoded = font.kind == xlat_font_kind::resident && !font.collection;
    if (writer.is_addition() && !is_reencoded)
        return;
    writer.out << "/F" << font.number;
    if (font.collection && font.kind != xlat_font_kind::type0)
        write_composite_key(font, writer.out);
    else if (is_reencoded)
        write_resident_key(job, font, writer.out);
    else
        writer.out << '/' << font.name << " ff\n";
}

} // namespace

// ----- parts of font programs

void xlat_font_writer::begin_font(std::string_view magic) const {
    if (options.comments)
        out << "%%BeginFont: " << font.name << '\n';
    out << magic << '\n';
}

void xlat_font_writer::end_font() const {
    if (options.comments)
        out << "%%EndFont\n";
}

void xlat_font_writer::write_encoding() const {
    // A new array starts with .notdef at all 256 codes, so that codes without a glyph have a name
    // too. An addition fetches the font's own array and overwrites only the codes of the new
    // glyphs.
    out << (is_addition() ? "Encoding\n" : "/Encoding 256 array\n0 1 255 {/.notdef ,,} for\n");
    for (const xlat_glyph& glyph : new_glyphs()) {
        out.wrap(longest_line);
        out << glyph.code << xlat_name{glyph.name} << " ,, ";
    }
    out << (is_addition() ? "p\n" : ";\n");
}

// The dictionary GlyphNames2Unicode lies on the stack.
void xlat_font_writer::add_unicode() const {
    for (const xlat_glyph& glyph : new_glyphs()) {
        if (glyph.unicode.empty())
            continue;
        // The key must be the one that the font finds its glyphs by, which is the CID in a font
        // with a collection and the name in others.
        if (font.collection)
            out << "_ " << glyph.code;
        else
            out << "_ " << xlat_name{glyph.name};
        out << " <" << xlat_hex{glyph.unicode} << "> ,\n";
    }
}

// Within the font's dictionary, also for an addition.
void xlat_font_writer::write_font_info() const {
    if (is_addition()) {
        // The dictionary fetched here exists, because with to_unicode set the count below is at
        // least 1 when the font is first written.
        if (options.to_unicode) {
            out << "FontInfo /GlyphNames2Unicode get\n";
            add_unicode();
            out << "p\n";
        }
        return;
    }
    const cff_build& about = font.description;
    const std::pair<const char*, const std::string&> texts[] = {{"/version", about.version},
                                                                {"/Notice", about.notice},
                                                                {"/FullName", about.full_name},
                                                                {"/FamilyName", about.family_name},
                                                                {"/Weight", about.weight}};
    // This must count just the entries written below, since it sizes the dictionary. A version, a
    // weight and to_unicode without a collection make 2 + 1 + 0 = 3.
    const auto count = std::ranges::count_if(texts, [](const auto& text) { return !text.second.empty(); }) +
                       options.to_unicode + font.collection.has_value();
    if (count == 0)
        return;
    out << "/FontInfo " << count << " ^\n";
    // Empty texts are left out, as they were in the count, and longer ones are cut to 65535 bytes,
    // the usual limit of a PostScript string.
    for (const auto& [key, text] : texts)
        if (!text.empty())
            out << key << xlat_string{std::string_view(text).substr(0, 0xFFFF)} << "R ;\n";
    if (font.collection)
        out << "/FSType " << font.embedding_rights << " ;\n";
    if (options.to_unicode) {
        out << "/GlyphNames2Unicode " << capacity() << " dict\n";
        add_unicode();
        out << ";\n";
    }
    out << "end\n";
}

void xlat_font_writer::write_box(bool whole_numbers) const {
    out << "/FontBBox {";
    for (size_t i = 0; i < 4; ++i) {
        const float side = font.description.top.bbox[i];
        // Rounding goes to the nearest whole number, so -12.6 becomes -13 and 10.4 becomes 10.
        out << (i > 0 ? " " : "") << xlat_real{whole_numbers ? std::round(side) : side};
    }
    out << "}R ;\n";
}

void xlat_font_writer::write_paint_type(float units_per_em) const {
    // Paint type 2 strokes the outlines. The stroke's width is kept in ems: 0.05 becomes 50 where
    // an em has 1000 units.
    out << "/PaintType " << (font.stroke_width ? 2 : 0) << " ;\n";
    if (font.stroke_width)
        out << "/StrokeWidth " << xlat_real{*font.stroke_width * units_per_em} << " ;\n";
}

// A font that may grow has room for every CID.
int32_t xlat_font_writer::cid_count() const {
    // Otherwise the count ends just past the highest code used, so 120 gives 121. This needs at
    // least one code.
    return may_grow() ? font.collection->most_cids() : *font.codes.rbegin() + 1;
}

void xlat_font_writer::write_cid_identity() const {
    const xlat_collection& collection = *font.collection;
    // The first end closes CIDSystemInfo, so that CIDCount lands in the font's dictionary.
    out << "/CIDFontName /" << font.name << " ;\n/CIDSystemInfo 3 ^\n/Registry" << xlat_string{collection.registry}
        << ";\n/Ordering" << xlat_string{collection.ordering} << ";\n/Supplement " << collection.supplement
        << " ;\nend\n/CIDCount " << cid_count() << " ;\n";
}

// Within the font's dictionary, also for an addition. Ghostscript 10.00 takes the vertical origins of a CIDFontType 0
// for a thousandth of what they are. So every glyph has its own at 0, and text is placed by the horizontal origins.
void xlat_font_writer::write_vertical_metrics() const {
    if (!font.vertical)
        return;
    // TrueType outlines are set up here with one unit to the em, the others with 1000, so a
    // downward advance of -1 is written as -1 or as -1000.
    const float em = font.kind == xlat_font_kind::type42 ? 1 : 1000;
    if (is_addition())
        out << "Metrics2 begin\n";
    else
        out << "/Metrics2 " << capacity() << " ^\n";
    for (const xlat_glyph& glyph : new_glyphs()) {
        const float metrics[] = {glyph.advance.x * em, glyph.advance.y * em, 0, 0};
        out << glyph.code << ' ' << xlat_reals{metrics} << ";\n";
    }
    out << "end\n";
}

// ----- Type 3 and CIDFontType 1

void xlat_font_writer::write_type3() const {
    if (is_addition()) {
        out << '/' << font.name << " findfont begin\n";
    } else {
        // An empty box stands for one that is not known.
        out << "10 dict begin\n/FontType 3 ;\n/FontBBox{0 0 0 0};\n/FontMatrix"
            << rip_matrix{font.unit, 0, 0, font.unit, 0, 0} << ";\n/CharProcs " << capacity()
            << " dict ;\nCharProcs /.notdef {0 0 cw},\n";
    }
    // The encoding and the font info are written while the font's dictionary is the current one,
    // as both look up or define entries there by name.
    write_encoding();
    write_font_info();
    out << "CharProcs\n";
    for (const xlat_glyph& glyph : new_glyphs())
        out << "_ " << xlat_name{glyph.name} << "{ms " << glyph.procedure << "mr},\n";
    out << "p\n";
    // An addition has stored into the array and dictionaries that the font already holds, so
    // closing the dictionary is enough. A new font still needs its build procedures and
    // definefont.
    if (is_addition())
        out << "end\n";
    else
        out << "/BuildGlyph{Transt3procs begin TransBuildGlyph end}!\n"
               "/BuildChar{1 index/Encoding get $ get 1 index/BuildGlyph get exec}!\ncurrentdict end\n/"
            << font.name << " $ definefont p\n";
}

void xlat_font_writer::write_cid_type1() const {
    if (is_addition()) {
        out << '/' << font.name << " /CIDFont findresource begin\n";
    } else {
        out << "12 dict begin\n/CIDFontType 1 ;\n/FontType 10 ;\n/FontBBox{0 0 0 0};\n/FontMatrix"
            << rip_matrix{font.unit, 0, 0, font.unit, 0, 0} << ";\n";
        write_cid_identity();
        // CID 0 stands for undefined glyphs, so it gets a procedure that paints nothing and has no
        // width.
        out << "/CharProcs " << capacity() << " ^\n0 {0 0 cw};\nend\n";
    }
    write_font_info();
    out << "CharProcs begin\n";
    for (const xlat_glyph& glyph : new_glyphs())
        out << glyph.code << "{ms " << glyph.procedure << "mr};\n";
    out << "end\n";
    if (is_addition())
        out << "end\n";
    else
        out << "/BuildGlyph{Transt3procs begin Trans10BuildGlyph end}!\ncurrentdict end\n/" << font.name
            << " $/CIDFont defineresource p\n";
}

// ----- Transfonts

void xlat_write_fonts(xlat_job& job, const std::set<size_t>& numbers, xlat_written_fonts& written, xlat_text& out) {
    // Glyphs are appended to a font, so comparing the two counts is enough to find new ones.
    const auto has_news = [&](size_t number) {
        return written.fonts[number].glyphs < job.fonts.all[number].glyphs.size();
    };
    // The first call creates the dictionary even if no font has news, with room for at least 50
    // fonts: 12 numbers give 50, and 80 give 80. Later calls reopen it, or write nothing at all.
    if (!std::exchange(written.has_dictionary, true))
        out << "/Transfonts " << std::max<size_t>(numbers.size(), 50) << " ^\n";
    else if (std::ranges::any_of(numbers, has_news))
        out << "Transfonts begin\n";
    else
        return;
    for (const size_t number : numbers | std::views::filter(has_news)) {
        write_font(job, {job.options, job.fonts.all[number], written.fonts[number], out}, written);
        // Raised any earlier, this would make is_addition true and new_glyphs empty for the font
        // being written.
        written.fonts[number].glyphs = job.fonts.all[number].glyphs.size();
    }
    out << "end\n";
}

} // namespace rip
