// Fonts of Type 1 charstrings: Type 1 fonts and CIDFontType 0.
#include "rip/fonts/cff/type1.h"
#include "rip/fonts/cff/type1writer.h"
#include "rip/fonts/entries.h"
#include "rip/translator/fontwriter.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

// Only the last one, which changes hints, is ever called.
constexpr std::string_view other_subroutines =
    "/OtherSubrs[{}{}{}\n{systemdict/internaldict known not{pop 3}{1183615869\n"
    "systemdict/internaldict get exec dup/startlock known{/startlock get exec}{\n"
    "dup/strtlck known{/strtlck get exec}{pop 3}ifelse}ifelse}ifelse}\n];\n";

// A `shift` of 16 turns 16.16 fixed numbers into whole ones, rounding down. The loop must run by
// reference, because the first number, which gets no space before it, is told by its address.
template<class Numbers> void put_list(xlat_text& out, const char* key, const Numbers& numbers, int shift = 0) {
    out << key << '[';
    for (const int32_t& number : numbers)
        out << (&number == numbers.begin() ? "" : " ") << (number >> shift);
    out << "];\n";
}

// Ghostscript 10.00 refuses a font with half an alignment zone, or with a BlueFuzz that is negative or very large.
void put_hint_values(cff_private values, xlat_text& out) {
    // `values` is a copy, so the adjustments below leave the font's own record alone. Most entries
    // that equal their default are left out.
    const cff_private usual;
    for (int* count : {&values.blue_values.count, &values.other_blues.count, &values.family_blues.count,
                       &values.family_other_blues.count})
        *count -= *count % 2;
    values.blue_fuzz = std::clamp(values.blue_fuzz, 0, 1000);
    // A Private dictionary must have BlueValues, so this list is written even when it is empty,
    // unlike the others.
    put_list(out, "/BlueValues", values.blue_values);
    if (values.other_blues.count > 0)
        put_list(out, "/OtherBlues", values.other_blues);
    if (values.family_blues.count > 0)
        put_list(out, "/FamilyBlues", values.family_blues);
    if (values.family_other_blues.count > 0)
        put_list(out, "/FamilyOtherBlues", values.family_other_blues);
    if (const float scale = values.sound_blue_scale(); scale != usual.blue_scale && scale > 0)
        out.format("/BlueScale %8.6f ;\n", double{scale});
    if (values.blue_shift != usual.blue_shift)
        out << "/BlueShift " << values.blue_shift << " ;\n";
    if (values.blue_fuzz != usual.blue_fuzz)
        out << "/BlueFuzz " << values.blue_fuzz << " ;\n";
    // Stem widths are 16.16 fixed numbers: 0x00328000, which is 50.5, comes out as 50. Zero counts
    // as not given.
    if (values.std_hw != 0)
        out << "/StdHW[" << (values.std_hw >> 16) << "];\n";
    if (values.std_vw != 0)
        out << "/StdVW[" << (values.std_vw >> 16) << "];\n";
    if (values.stem_snap_h.count > 0)
        put_list(out, "/StemSnapH", values.stem_snap_h, 16);
    if (values.stem_snap_v.count > 0)
        put_list(out, "/StemSnapV", values.stem_snap_v, 16);
    if (values.force_bold)
        out << "/ForceBold true ;\n";
    if (values.language_group == 1)
        out << "/LanguageGroup 1 ;\n/RndStemUp false ;\n";
    // lenIV 0 says that no extra bytes lead the encrypted charstrings and subroutines, so it has
    // to agree with what t1_encrypt makes of them.
    out << "/MinFeature {16 16} ;\n/password 5839 ;\n/lenIV 0 ;\n";
}

// The scale applies to all six elements, the translation too. write_cid_type0 uses this to split a
// matrix: 0.001 in a dict is written as 1, and the CIDFont's own matrix brings the 0.001 back.
void put_font_matrix(const rip_matrix& m, float scale, xlat_text& out) {
    const float elements[] = {m.a * scale, m.b * scale, m.c * scale, m.d * scale, m.tx * scale, m.ty * scale};
    out << "/FontMatrix" << xlat_reals{elements} << "R ;\n";
}

// The units of a charstring that make an em.
float units_of(const rip_matrix& m) { return 1 / std::sqrt(std::fabs(m.a * m.d - m.b * m.c)); }

// It is encrypted here because put_charstring and put_cid_glyph write their bytes as they get
// them.
byte_buffer blank_charstring() { return t1_encrypt(t1_writer().finish(0)); }

// ----- Type 1

void put_charstring(xlat_text& out, std::string_view name, font_bytes charstring) {
    // The size counts encrypted bytes: `-|` reads exactly that many from the file, starting after
    // the single space, so a wrong count or a second space would derail the rest of the section.
    out << '/' << name << ' ' << charstring.size() << " -| " << as_text(charstring) << " |-\n";
}

// The section's first four bytes are the random ones.
void put_eexec_section(const xlat_options& options, const xlat_text& section, xlat_text& out) {
    // This is the standard key of eexec; charstrings within the section are encrypted before, with
    // the default key of t1_encrypt.
    constexpr uint16_t key = 55665;
    const std::string_view plain = section.view();
    const byte_buffer text = t1_encrypt({reinterpret_cast<const uint8_t*>(plain.data()), plain.size()}, key);
    out << "currentfile eexec\n";
    if (options.binary)
        out << as_text(text);
    else
        out << xlat_hex{as_text(text)};
    out << '\n';
    // These 512 zeros are the usual trailer. The mark that the section leaves on the stack lets
    // cleartomark remove whatever they put there.
    for (int line = 0; line < 8; ++line)
        out << std::string(64, '0') << '\n';
    out << "cleartomark\n";
}

// The private part uses no abbreviations, so that programs which take fonts apart can read it.
void put_private_part(const cff_private& values, xlat_text& out) {
    // The entries are gathered apart so that each `;` in them can be spelled out as ` def`.
    // Subroutines must not pass through that loop, since their encrypted bytes may contain a
    // semicolon by chance.
    xlat_text entries;
    put_hint_values(values, entries);
    entries << other_subroutines;
    out << "dup /Private 23 dict dup begin\n/-|{string currentfile exch readstring pop}bind executeonly def\n"
           "/|-{noaccess def}bind executeonly def\n/|{noaccess put}bind executeonly def\n";
    for (const char c : entries.view())
        out << (c == ';' ? std::string_view(" def") : std::string_view(&c, 1));
    out << "/Subrs " << t1_standard_subroutines().size() << " array\n";
    // The index is the distance from the start of the array, so t1_standard_subroutines has to
    // return the same storage at each call.
    for (const byte_buffer& subroutine : t1_standard_subroutines())
        out << "dup " << &subroutine - t1_standard_subroutines().data() << ' ' << subroutine.size() << " -| "
            << as_text(t1_encrypt(subroutine)) << " |\n";
    out << "|-\n";
}

// ----- CIDFontType 0

// The map of the subroutines, with offsets of one byte, and the subroutines behind it.
byte_buffer subroutine_section() {
    const std::span<const byte_buffer> subroutines = t1_standard_subroutines();
    // There is one offset more than there are subroutines, since the last one marks the end. With
    // four subroutines the map takes five bytes, and the first offset is 5. One-byte offsets limit
    // the section to 255 bytes.
    byte_buffer section(subroutines.size() + 1);
    for (size_t i = 0; i < subroutines.size(); ++i) {
        const byte_buffer text = t1_encrypt(subroutines[i]);
        // The offset has to be taken before the insertion, while the size is still the place where
        // this subroutine will begin.
        section[i] = static_cast<uint8_t>(section.size());
        section.insert(section.end(), text.begin(), text.end());
    }
    section[subroutines.size()] = static_cast<uint8_t>(section.size());
    return section;
}

void put_cid_glyph(const xlat_font& font, uint16_t cid, uint8_t dict, font_bytes charstring, xlat_text& out) {
    // The leading byte chooses the entry of FDArray. It is there only with several dicts, by the
    // same test that sets FDBytes in write_cid_type0.
    std::string data(font.description.dicts.size() > 1 ? 1 : 0, static_cast<char>(dict));
    data += as_text(charstring);
    out << cid << " <" << xlat_hex{data} << ">;\n";
}

} // namespace

// Writes a whole font, or for an addition only the new glyphs, into the font the interpreter
// already has. Public entries go straight to `out`, while `section` gathers the part that is
// encrypted as a whole at the end.
void xlat_font_writer::write_type1() const {
    xlat_text section;
    // The interpreter drops these four bytes after decryption. The first becomes 0xA1 (0x78 xor
    // 0xD9), which is no hexadecimal digit, so a binary section is recognized as one.
    section << "xxxx";
    if (is_addition()) {
        out << '/' << font.name << " findfont begin\n";
        write_encoding();
        write_font_info();
        out << "end\n";
        // Private has to be open here, because `-|` and `|-` are defined in it.
        section << "\n/" << font.name << " findfont begin Private begin CharStrings begin\n";
    } else {
        begin_font("%!PS-AdobeFont-1.0");
        out << "14 dict begin\n/FontName /" << font.name << " ;\n/FontType 1 ;\n";
        const rip_matrix& m = font.description.dicts[0].font_matrix;
        // For a matrix of 0.001 0 0 0.001 this gives 1000 units.
        write_paint_type(units_of(m));
        put_font_matrix(m, 1, out);
        write_box(true);
        write_font_info();
        write_encoding();
        out << "currentdict end\n";
        put_private_part(font.description.dicts[0].priv, section);
        // The stack holds the font twice, then /Private and its dictionary, so `2 index` fetches
        // the font. The two `put`s at the end store CharStrings first and Private after it.
        section << "2 index /CharStrings " << capacity() << " dict dup begin\n";
        put_charstring(section, ".notdef", blank_charstring());
    }
    for (const xlat_glyph& glyph : new_glyphs())
        put_charstring(section, glyph.name, glyph.charstring);
    section << (is_addition() ? "end end end " : "end end put put\ndup /FontName get exch definefont pop\n");
    put_eexec_section(options, section << "mark currentfile closefile\n", out);
    if (!is_addition())
        end_font();
}

void xlat_font_writer::write_cid_type0() const {
    constexpr float units_per_em = 1000;
    const std::vector<cff_record>& dicts = font.description.dicts;
    if (is_addition()) {
        out << '/' << font.name << " /CIDFont findresource begin\n";
        write_font_info();
        write_vertical_metrics();
        out << "GlyphDirectory begin\n";
    } else {
        begin_font("%!PS-Adobe-3.0 Resource-CIDFont");
        out << "/CIDInit/ProcSet findresource begin\n30 dict begin\n/CIDFontType 0 ;/FontType 9 ;\n";
        write_cid_identity();
        write_box(true);
        put_font_matrix(identity_matrix, 1 / units_per_em, out);
        write_font_info();
        write_vertical_metrics();
        out << "/FDBytes " << (dicts.size() > 1 ? 1 : 0) << " ;\n/GDBytes 3 ;\n/CIDMapOffset 0 ;\n/FDArray "
            << dicts.size() << " array ;\n";
        for (size_t i = 0; i < dicts.size(); ++i) {
            out << "FDArray " << i << " 25 dict _ begin ,\n/FontName /" << font.name << '-' << i
                << " ;\n/FontType 1 ;\n";
            write_paint_type(units_of(dicts[i].font_matrix));
            put_font_matrix(dicts[i].font_matrix, units_per_em, out);
            // The header is written while the arguments are evaluated, so it comes before the
            // values. Here `;` stays as it is, unlike in put_private_part.
            put_hint_values(dicts[i].priv, out << "/Private 25 ^\n");
            out << "/SubrCount " << t1_standard_subroutines().size() << " ;\n/SDBytes 1 ;\n/SubrMapOffset 0 ;\n"
                << other_subroutines << "end end\n";
        }
        out << "/GlyphDirectory " << capacity() << " ^\n";
        // CID 0 is what an interpreter falls back on for a missing glyph, so the font gets a blank
        // one if it has none of its own.
        if (!font.codes.contains(0))
            put_cid_glyph(font, 0, 0, blank_charstring(), out);
    }
    for (const xlat_glyph& glyph : new_glyphs())
        put_cid_glyph(font, glyph.code, glyph.dict, glyph.charstring, out);
    if (is_addition()) {
        out << "end end\n";
        return;
    }
    const byte_buffer subroutines = subroutine_section();
    // The glyphs are in GlyphDirectory already, so the data holds just the subroutines. The length
    // counts bytes, not hexadecimal digits.
    out << "end\n(Hex) " << subroutines.size() << " StartData " << xlat_hex{as_text(subroutines)} << ">\n";
    end_font();
}

} // namespace rip
