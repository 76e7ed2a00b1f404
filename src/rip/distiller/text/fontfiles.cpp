// The embedded font programs: CFF for charstrings of any origin, and TrueType.
#include "rip/distiller/text/fonts.h"

#include "rip/distiller/writer/serialise.h"
#include "rip/fonts/cff/flatten.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace rip {
namespace {

// The object is tied to `reference`, usually a slot in the descriptor or font dictionary, before
// it is written. A failed write therefore leaves the entry in place, and callers have to pass the
// status on.
rip_status write_stream(dist_state& state, dist_dict entries, font_bytes bytes, dist_value& reference) {
    dist_object& object = dist_obj_new_stream(state, std::move(entries));
    object.stream->write(bytes.data(), bytes.size());
    reference = object;
    return dist_obj_write(state, object);
}

// ----- CFF

cff_build::glyph blank_glyph(const cff_record& dict) { return {".notdef", 0, 0, t2_writer().finish(0, dict.priv)}; }

// Glyph 0 of a CFF font must be .notdef, so a blank one goes in front of the glyphs from the face.
// Each number needs an outline collected beforehand, because at() throws for one that is missing.
void add_named_glyphs(const dist_face& face, cff_build& font) {
    font.top.cid_keyed = false;
    font.glyphs.push_back(blank_glyph(font.top));
    for (const auto& [name, number] : face.numbers)
        font.glyphs.push_back({name, 0, 0, face.outlines.glyphs.at(number).data});
}

// MuPDF 1.21 only learns from the Top DICT how large the em is, and would take letters for twice as wide.
void state_em_on_top(cff_build& font) {
    const rip_matrix shared = font.dicts[0].font_matrix;
    // One matrix in the Top DICT can't stand for several different ones, so with mixed font dicts
    // everything stays as it was.
    if (!std::ranges::all_of(font.dicts, [&](const cff_record& dict) { return dict.font_matrix == shared; }))
        return;
    font.top.font_matrix = shared;
    // A reader multiplies the matrix of the Top DICT by that of the font dict, so the scale must
    // not stand in both. For an em of 2048 the top gets 1/2048 and the dicts the identity. For the
    // usual 0.001 the dicts' matrices are zeroed.
    const rip_matrix none{0, 0, 0, 0, 0, 0}, usual{0.001F, 0, 0, 0.001F, 0, 0};
    for (cff_record& dict : font.dicts)
        dict.font_matrix = shared == none || shared == usual ? none : identity_matrix;
}

void add_cid_glyphs(const dist_face& face, cff_build& font) {
    // A font keyed by names has its private values in the top record, while a CID-keyed one needs
    // them in a font dict. The copy must come before state_em_on_top, which reads dicts[0], and
    // before the top is marked as CID-keyed.
    if (font.dicts.empty())
        font.dicts.push_back(font.top);
    state_em_on_top(font);
    font.top.cid_keyed = true;
    font.registry = face.collection.registry;
    font.ordering = face.collection.ordering;
    font.top.supplement = face.collection.supplement;
    // Glyph 0 has to be CID 0, even if the text never shows it.
    if (!face.glyphs.contains({0, 0}))
        font.glyphs.push_back(blank_glyph(font.dicts[0]));
    for (const auto& [key, glyph] : face.glyphs) {
        // The outline brings the index of its font dict along, and its charstring must be read
        // with the private values of that dict.
        const exported_glyph& outline = face.outlines.glyphs.at(glyph.number);
        font.glyphs.push_back({{}, glyph.code, outline.dict, outline.data});
    }
    // This counts on face.glyphs being in the order of the CIDs, so that the last glyph has the
    // highest: a last CID of 633 gives 634. There is a last glyph even for an empty face, namely
    // the blank one.
    font.top.cid_count = font.glyphs.back().cid + 1;
}

// An alignment zone that is upside down makes a font invalid, though no renderer of Debian 12 refuses it.
void drop_inverted_zones(cff_private& values) {
    const auto is_inverted = [](const auto& zones) {
        // Zones are pairs of a lower and an upper edge. The pairs -15 0 and 700 715 pass, but 715
        // 700 does not. Equal edges pass too, and an odd value at the end is skipped.
        for (int i = 0; i + 1 < zones.count; i += 2)
            if (zones[i + 1] < zones[i])
                return true;
        return false;
    };
    // One bad pair in any of the four arrays clears them all.
    if (is_inverted(values.blue_values) || is_inverted(values.other_blues) || is_inverted(values.family_blues) ||
        is_inverted(values.family_other_blues)) {
        values.blue_values = values.family_blues = {};
        values.other_blues = values.family_other_blues = {};
    }
}

// A counter mask that repeats the one before it adds nothing to a glyph's hints.
void drop_repeated_counter_masks(cff_build& font) {
    for (cff_build::glyph& glyph : font.glyphs) {
        // The private values are needed both to read the width from the charstring and to write it
        // back, so they must be those of the glyph's own dict. If the walk fails, the glyph keeps
        // its old charstring.
        const cff_private& values = font.top.cid_keyed ? font.dicts.at(glyph.dict).priv : font.top.priv;
        t2_writer writer;
        writer.drops_repeated_counter_masks = true;
        if (const std::optional<float> width = t2_walk(glyph.charstring, values, writer))
            glyph.charstring = writer.finish(*width, values);
    }
}

// All simple fonts of a face share the program.
byte_buffer dist_cff_build(const dist_state& state, const dist_face& face, const std::string& name) {
    // The steps below change this copy, and the description in the face stays whole for the
    // descriptor.
    cff_build font = face.description.font;
    font.name = name;
    font.top.paint_type = 0;
    const int32_t options = state.params.off_drun_optimizations;
    if (!(options & font_keeps_copyright))
        font.copyright.clear();
    // A printer would take the subset for the whole font that it has cached under the same number.
    if (!(options & font_keeps_unique_id)) {
        font.top.has_unique_id = false;
        font.top.xuid.clear();
    }
    // This has to happen before the glyphs are added, since add_cid_glyphs may copy the top record
    // with its zones into a font dict.
    if (!(options & font_keeps_inverted_zones)) {
        drop_inverted_zones(font.top.priv);
        for (cff_record& dict : font.dicts)
            drop_inverted_zones(dict.priv);
    }
    if (face.by_cid)
        add_cid_glyphs(face, font);
    else
        add_named_glyphs(face, font);
    // It runs last because it needs the finished list of glyphs and the final value of cid_keyed.
    // A setting that is no number counts as 0 and leaves it off.
    if (const char* setting = std::getenv("D_REMOVE_DUPLICATE_CNTRMASK"); setting && std::atoi(setting) != 0)
        drop_repeated_counter_masks(font);
    return cff_assemble(font);
}

// ----- TrueType

// By the PDF standard a reader finds the glyphs of a named encoding by their characters, and those of any other font by
// its codes in the range for symbols.
tt_codes codes_of(const dist_state& state, const dist_font& font, const dist_dict& descriptor) {
    rip_context* ctx = state.ctx;
    // The font's encoding must have been chosen and the descriptor must have its Flags by now, as
    // both are read here.
    tt_codes codes{.is_symbolic = font.encoding.empty(),
                   .bold = (*descriptor.get("Flags").as<int64_t>() & flag_force_bold) != 0,
                   .ascent = font.face.description.ascent,
                   .descent = font.face.description.descent};
    for (const dist_glyph* glyph : dist_glyphs_of(font)) {
        codes.glyphs[glyph->code] = glyph->number;
        // If several codes show one glyph, the first name stays.
        codes.names.emplace(glyph->number, glyph->name);
        // In a symbolic font code 0x41 becomes character 0xF041. For MacRomanEncoding no
        // characters are entered, which also skips the step below.
        if (font.encoding == "WinAnsiEncoding")
            codes.characters.emplace(glyph->code, glyph->number);
        else if (codes.is_symbolic && !(state.params.off_drun_optimizations & font_no_symbol_cmap))
            codes.characters.emplace(0xF000 + glyph->code, glyph->number);
    }
    // WinAnsiEncoding gets the real characters on top of its codes: Euro at code 0x80 is also
    // entered as 0x20AC. Assignment lets the real character win over a code with the same number.
    // 0 stands for no character, and 0xFFFF is the end mark of a cmap's segments.
    if (!codes.is_symbolic && !codes.characters.empty())
        for (const dist_glyph* glyph : dist_glyphs_of(font))
            if (const uint32_t character = unicode_of_glyph(ctx, ps_name_intern(ctx, glyph->name));
                character > 0 && character < 0xFFFF)
                codes.characters[static_cast<uint16_t>(character)] = glyph->number;
    return codes;
}

byte_buffer dist_truetype_build(const dist_state& state, dist_face& face, const dist_font* font,
                                const std::string& name, const dist_dict& descriptor) {
    // This is a reference, so the name and codes set here stay in the face until its next font
    // replaces them.
    tt_build& build = face.outlines;
    build.name = name;
    build.keeps_style = state.params.off_drun_optimizations & font_keeps_mac_style;
    if (font)
        build.codes = codes_of(state, *font, descriptor);
    // A CIDFont, a full font or the sole font of a face takes the outlines as they are.
    if (!font || !face.subset || face.fonts.size() == 1)
        return tt_assemble(build);
    // The program holds the codes, so each font of the face has its own, and it needs no other glyphs.
    tt_build part{name, build.tables, {}, build.codes, build.keeps_style};
    std::vector<uint32_t> wanted(build.codes->glyphs.begin(), build.codes->glyphs.end());
    // Glyph 0 and the parts of composite glyphs are collected too: an eacute may bring e and
    // acute. Parts are queued just when their glyph is new, so shared parts are not followed twice
    // and the loop ends. Every part must be present in build.glyphs.
    for (wanted.push_back(0); !wanted.empty();) {
        const auto [glyph, added] = part.glyphs.insert(*build.glyphs.find(wanted.back()));
        // The number must go before its parts are appended, or one of those would be removed
        // instead.
        wanted.pop_back();
        if (added)
            wanted.insert(wanted.end(), glyph->second.components.begin(), glyph->second.components.end());
    }
    return tt_assemble(part);
}

byte_buffer cid_to_glyph_map(const dist_face& face) {
    // Assembling a subset may renumber the glyphs, so the map has to use the new numbers of the
    // same outlines that went into the program.
    const std::map<uint32_t, uint16_t> numbers = tt_new_numbers(face.outlines);
    // There are two bytes for each CID from 0 to the highest, so a highest CID of 5 takes 12
    // bytes. The face must have a glyph.
    byte_buffer map(2 * (size_t{face.glyphs.rbegin()->second.code} + 1));
    for (const auto& [key, glyph] : face.glyphs)
        store_be_n(numbers.at(glyph.number), map.data(), 2, glyph.code);
    return map;
}

// ----- what PDF/A asks for

byte_buffer cid_set(const dist_face& face) {
    byte_buffer bits(size_t{face.glyphs.rbegin()->second.code} / 8 + 1);
    // CID 0 is marked even if no text uses it, because the program has a .notdef anyway.
    bits[0] = 0x80;
    // The highest bit comes first: CID 10 is bit 0x20 of byte 1.
    for (const auto& [key, glyph] : face.glyphs)
        bits[glyph.code / 8] |= static_cast<uint8_t>(0x80 >> glyph.code % 8);
    return bits;
}

// Bytes that are no UTF-8 are taken for Latin-1.
std::string xml_escaped(std::string_view text) {
    // Cleaning leaves valid UTF-8 unchanged, so equality tells that the text was valid.
    const bool is_utf8 = dist_valid_utf8(text) == text;
    std::string out;
    for (char c : text) {
        const auto byte = static_cast<uint8_t>(c);
        if (is_utf8 && byte >= 0x80) {
            // Bytes of a longer UTF-8 character must stay together; as separate references they
            // would become several characters.
            out += c;
        } else if (byte >= 0x80 || std::string_view("\t\n\r\"&'<>").find(c) != std::string_view::npos) {
            // A reference such as &#xE9; takes six characters and the final zero. Latin-1 codes
            // equal those of Unicode, so the byte can be used directly.
            char reference[8];
            std::snprintf(reference, sizeof reference, "&#x%02X;", byte);
            out += reference;
        } else if (byte >= ' ') {
            // Other control characters match no branch and are dropped, since XML 1.0 forbids them
            // even as references.
            out += c;
        }
    }
    return out;
}

rip_status dist_font_metadata_stream(dist_state& state, const dist_face& face, dist_value& reference) {
    const auto property = [](const std::string& name, std::string_view text) {
        return '<' + name + "><rdf:Alt><rdf:li xml:lang=\"x-default\">" + xml_escaped(text) + "</rdf:li></rdf:Alt></" +
               name + ">\n";
    };
    const std::string& notice = face.description.font.notice;
    dist_object& object = dist_obj_new_stream(state, {{"Type", dist_name{"Metadata"}}, {"Subtype", dist_name{"XML"}}});
    // Metadata stays plain so that tools can find the packet without decoding the PDF.
    object.never_compress = object.never_ascii85 = true;
    object.stream->write("<?xpacket begin=\"\xEF\xBB\xBF\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>\n"
                         "<x:xmpmeta xmlns:x=\"adobe:ns:meta/\" x:xmptk=\"3.1-701\">\n"
                         "<rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\">\n"
                         "<rdf:Description rdf:about=\"\" xmlns:dc=\"http://purl.org/dc/elements/1.1/\" "
                         "xmlns:xmpRights=\"http://ns.adobe.com/xap/1.0/rights/\">\n" +
                         property("dc:title", face.name) + property("dc:rights", notice.empty() ? "\xA9" : notice) +
                         "<xmpRights:Marked>True</xmpRights:Marked>\n"
                         "</rdf:Description>\n</rdf:RDF>\n</x:xmpmeta>\n<?xpacket end=\"w\"?>");
    reference = object;
    return dist_obj_write(state, object);
}

} // namespace

// The caller writes the descriptor afterwards, so all entries must be added here. `font` is null
// for a CIDFont, and `dictionary` is then the one of the CIDFont itself.
rip_status dist_font_file_write(dist_state& state, dist_face& face, const dist_font* font, const std::string& name,
                                dist_dict& descriptor, dist_dict& dictionary) {
    const bool truetype = face.kind == dist_face_kind::truetype;
    const byte_buffer program =
        truetype ? dist_truetype_build(state, face, font, name, descriptor) : dist_cff_build(state, face, name);
    // An empty result means that no program could be built, and stopping here leaves no entry for
    // it.
    if (program.empty())
        return rip_status::invalidfont;
    dist_dict entries;
    if (truetype || !face.by_cid)
        entries["Length1"] = program.size();
    if (!truetype)
        entries["Subtype"] = dist_name{face.by_cid ? "CIDFontType0C" : "Type1C"};
    // The packet is optional, and validators that compare its title with the font's name cut that at every plus sign.
    if (dist_pdfa_part(state) && face.name.find('+') == std::string::npos)
        RETURN_IF_FAILED(dist_font_metadata_stream(state, face, entries["Metadata"]));
    RETURN_IF_FAILED(
        write_stream(state, std::move(entries), program, descriptor[truetype ? "FontFile2" : "FontFile3"]));

    // CIDs are not glyph numbers in a TrueType program, so it needs this map. A CFF program holds
    // the CIDs itself.
    if (face.by_cid && truetype)
        RETURN_IF_FAILED(write_stream(state, {}, cid_to_glyph_map(face), dictionary["CIDToGIDMap"]));
    // A part of 0 means no PDF/A, so ordinary files get the set as well.
    if (face.by_cid && dist_pdfa_part(state) < 2)
        RETURN_IF_FAILED(write_stream(state, {}, cid_set(face), descriptor["CIDSet"]));
    if (!face.by_cid && !truetype && dist_pdfa_part(state) == 1) {
        // The names are joined as in /A/B/space. The added .notdef is not among them.
        std::string names;
        for (const auto& [glyph_name, number] : face.numbers)
            names += '/' + glyph_name;
        descriptor["CharSet"] = dist_string{names};
    }
    return rip_status::ok;
}

} // namespace rip
