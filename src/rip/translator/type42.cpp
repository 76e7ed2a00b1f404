// Fonts of TrueType glyphs: Type 42 fonts and CIDFontType 2. The glyphs lie in a GlyphDirectory, beside the other
// tables.
#include "rip/fonts/entries.h"
#include "rip/translator/fontwriter.h"

namespace rip {
namespace {

// Each string holds whole tables, and ends with a byte that doesn't count.
void put_sfnts(const tt_build& outlines, xlat_text& out) {
    // A PostScript string holds at most 65535 bytes, and one of them goes to the closing zero. The
    // other numbers describe the table directory: the offset of the first table is at byte 12 + 8
    // = 20, the next at 36.
    constexpr size_t longest = 65534, directory = 12, row = 16, offset_in_row = 8;
    const byte_buffer file = tt_assemble_for_directory(outlines);
    std::set<size_t> breaks{file.size()};
    for (size_t i = 0; i < be16_at(file, 4); ++i)
        breaks.insert(be32_at(file, directory + i * row + offset_in_row));
    out << "/sfnts[\n";
    for (size_t start = 0, end = 0; start < file.size(); start = end) {
        // Takes the last table boundary within reach. With boundaries at 60000 and 70000, the
        // first string ends at 60000 and the second at 70000.
        end = *std::prev(breaks.upper_bound(start + longest));
        out << '<' << xlat_hex{as_text(file).substr(start, end - start)} << "00>\n";
    }
    out << "];\n";
}

// In a font that may grow the glyphs keep the source's numbers.
class glyph_numbers {
public:
    // The choice is made once, so the directory, the CharStrings and the CIDMap of one font all
    // use the same numbers.
    explicit glyph_numbers(const xlat_font_writer& writer) : renumbers(!writer.may_grow()) {
        if (renumbers)
            numbers = tt_new_numbers(writer.font.outlines);
    }
    uint32_t operator()(uint32_t source) const {
        if (!renumbers)
            return source;
        // A glyph that has no new number falls back to 0, the number of .notdef.
        const auto found = numbers.find(source);
        return found == numbers.end() ? 0 : found->second;
    }
    // Composite glyphs name their components by number within the data, so the data has to follow
    // the same map as the keys.
    byte_buffer data_of(const exported_glyph& glyph) const {
        return renumbers ? tt_renumbered(glyph, numbers) : glyph.data;
    }

private:
    bool renumbers;
    std::map<uint32_t, uint16_t> numbers;
};

void put_glyph_directory(const xlat_font_writer& writer, const glyph_numbers& numbers) {
    xlat_text& out = writer.out;
    const std::map<uint32_t, exported_glyph>& glyphs = writer.font.outlines.glyphs;
    if (writer.is_addition())
        out << "GlyphDirectory begin\n";
    else
        out << "/GlyphDirectory " << glyphs.size() << " ^\n";
    for (const auto& [source, glyph] : glyphs) {
        // Inserting also records the outline as written, so a later addition writes only those
        // that the interpreter lacks.
        if (!writer.written.outlines.insert(source).second)
            continue;
        // The test is the same as the one for MetricsCount in write_cid_type2; the two must agree,
        // or the interpreter would misread the start of each glyph.
        const byte_buffer data =
            writer.font.has_metrics_in_glyphs(writer.options) ? tt_with_metrics(glyph) : numbers.data_of(glyph);
        out << numbers(source) << " <" << xlat_hex{as_text(data)} << ">;\n";
    }
    out << "end\n";
}

// The string is filled in pieces, one for each row of CIDs that follow each other.
void put_cid_map(const xlat_font_writer& writer, const glyph_numbers& numbers) {
    std::map<size_t, std::string> pieces; // by their places
    for (auto last = pieces.end(); const xlat_glyph& glyph : writer.new_glyphs()) {
        // Each CID takes two bytes, the high one first. CIDs 5, 6 and 9 give one piece of four
        // bytes at 10 and one of two bytes at 18.
        if (last == pieces.end() || last->first + last->second.size() != 2U * glyph.code)
            last = pieces.emplace(2U * glyph.code, "").first;
        last->second += {static_cast<char>(numbers(glyph.number) >> 8), static_cast<char>(numbers(glyph.number))};
    }
    for (const auto& [place, bytes] : pieces)
        writer.out << "CIDMap " << place << " <" << xlat_hex{bytes} << "> putinterval\n";
}

} // namespace

// A new font and an addition share the middle part: each opens the font dictionary first, so that
// the same calls can fill it.
void xlat_font_writer::write_type42() const {
    const glyph_numbers numbers(*this);
    if (is_addition()) {
        out << '/' << font.name << " findfont begin\n";
    } else {
        begin_font("%!PS-TrueTypeFont-1-1-1");
        // TrueType outlines are already scaled to an em of 1, hence the identity here and the 1
        // for write_paint_type.
        out << "14 dict begin\n/FontName /" << font.name << " ;\n/FontType 42 ;\n/FontMatrix[1 0 0 1 0 0]R ;\n";
        write_paint_type(1);
        write_box(false);
        put_sfnts(font.outlines, out);
    }
    write_font_info();
    write_encoding();
    put_glyph_directory(*this, numbers);
    if (is_addition())
        out << "CharStrings begin\n";
    else
        out << "/CharStrings " << capacity() << " ^\n/.notdef 0 ;";
    for (const xlat_glyph& glyph : new_glyphs())
        (out << '/' << glyph.name << ' ' << numbers(glyph.number) << " ;").wrap(64);
    if (is_addition()) {
        out << "\nend end\n";
        return;
    }
    out << "\nend\ncurrentdict end _/FontName get $ definefont p\n";
    end_font();
}

// Glyphs are reached in two steps: CIDMap turns a CID into a glyph number, and GlyphDirectory
// turns that into an outline.
void xlat_font_writer::write_cid_type2() const {
    const glyph_numbers numbers(*this);
    if (is_addition()) {
        out << '/' << font.name << " /CIDFont findresource begin\n";
    } else {
        begin_font("%!PS-Adobe-3.0 Resource-CIDFont");
        out << "/CIDInit/ProcSet findresource begin\n30 dict begin\n/CIDFontType 2 ;/FontType 42 ;\n";
        write_paint_type(1);
        out << "/FontMatrix[1 0 0 1 0 0]R ;\n";
        write_cid_identity();
        write_box(false);
        // GDBytes 2 is the width of an entry in CIDMap, as put_cid_map writes it.
        out << "/GDBytes 2 ;\n/Encoding[/.notdef];\n/CharStrings 1 ^ /.notdef 0 ; end\n"
            << (font.has_metrics_in_glyphs(options) ? "/MetricsCount 2 ;\n" : "");
        put_sfnts(font.outlines, out);
    }
    write_font_info();
    write_vertical_metrics();
    put_glyph_directory(*this, numbers);
    // A new string is filled with zeros, so CIDs without a glyph show glyph 0. An addition must
    // not make the string again, or the earlier entries would be lost; it only patches it.
    if (!is_addition())
        out << "/CIDMap " << 2 * cid_count() << " string ;\n";
    put_cid_map(*this, numbers);
    if (is_addition()) {
        out << "end\n";
        return;
    }
    out << "currentdict end end _/CIDFontName get $/CIDFont defineresource p\n";
    end_font();
}

} // namespace rip
