// The dictionaries of the fonts and their descriptors, which are written when the job ends.
#include "rip/distiller/text/fonts.h"

#include "rip/kernel/digest.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

constexpr double default_cid_width = 1000;

// ----- names

// A font that came with a tag keeps it if no other font has the same name by now. A new tag follows from the name and
// the glyphs, so that one job always gives one file.
std::string dist_font_unique_tag(dist_state& state, const dist_face& face) {
    if (!face.subset)
        return face.name;
    std::set<std::string>& taken = state.part<dist_font_table>().base_names;
    if (!face.tag.empty() && taken.insert(face.tag + face.name).second)
        return face.tag + face.name;
    std::string seed = face.name;
    for (const auto& [number, outline] : face.outlines.glyphs)
        for (uint8_t byte : outline.data)
            seed += static_cast<char>(byte);
    for (;; seed += '+') {
        md5_ctx md5;
        dist_digest digest;
        md5_init(&md5);
        md5_update(&md5, seed.data(), seed.size());
        md5_final(&md5, digest.data());
        std::string name;
        for (size_t i = 0; i < 6; ++i)
            name += static_cast<char>('A' + digest[i] % 26);
        name += '+' + face.name;
        if (taken.insert(name).second)
            return name;
    }
}

// ----- descriptors

// `font` is null for a CIDFont.
int descriptor_flags(dist_state& state, const dist_face& face, const dist_font* font) {
    // A reader chooses its substitute by them.
    if (face.flags && !face.embedded && state.ctx->dom)
        return *face.flags;
    const program_description& d = face.description;
    const auto named = [&face](const char* word) { return face.name.find(word) != std::string::npos; };
    // An embedded TrueType font without a named encoding is read by its codes, and not by the names of its glyphs.
    const bool latin = !face.by_cid && (font && face.embedded && face.kind == dist_face_kind::truetype
                                            ? !font->encoding.empty()
                                            : std::ranges::all_of(face.glyphs, [&state](const auto& entry) {
                                                  return dist_is_latin_name(state, entry.second.name);
                                              }));
    int style = face.host ? face.host->style_flags() : 0;
    if (d.font.top.fixed_pitch)
        style |= flag_fixed_pitch;
    if (latin && !d.straight_letters)
        style |= flag_serif;
    if (d.font.top.italic_angle != 0 || named("Italic") || named("Oblique"))
        style |= flag_italic;
    if (d.bold || d.stem_v > 120 || named("Bold"))
        style |= flag_force_bold;
    return (latin ? flag_nonsymbolic : flag_symbolic) | (face.flags.value_or(style) & flags_of_style);
}

// Twelve bytes, or none.
std::string_view panose_of(const dist_panose_params& panose, const dist_face& face) {
    if (face.host && !face.host->panose.empty())
        return face.host->panose;
    const auto listed = [&panose](std::string_view wanted) -> std::string_view {
        for (const auto& [font, style] : panose.database)
            if (font == wanted)
                return style;
        return {};
    };
    if (!listed(face.name).empty())
        return listed(face.name);
    const bool has_default = panose.default_style.find_first_not_of('\0') != std::string::npos;
    return has_default ? std::string_view(panose.default_style) : listed("DefaultPanoseStyle");
}

dist_dict dist_font_descriptor_fill(dist_state& state, const dist_face& face, const dist_font* font,
                                    const std::string& name) {
    const program_description& d = face.description;
    std::array<float, 4> box = d.font.top.bbox;
    for (float& edge : box)
        edge = std::round(edge * 1000 / face.units_per_em);
    const float ascent = d.ascent != 0 ? d.ascent : box[3];
    dist_dict dict{{"Type", dist_name{"FontDescriptor"}},
                   {"FontName", dist_name{name}},
                   {"Flags", descriptor_flags(state, face, font)},
                   {"FontBBox", dist_numbers(box)},
                   {"ItalicAngle", d.font.top.italic_angle},
                   {"Ascent", std::round(ascent)},
                   {"Descent", std::round(d.descent != 0 ? d.descent : box[1])},
                   {"CapHeight", std::round(d.cap_height != 0 ? d.cap_height : ascent)},
                   {"StemV", std::round(d.stem_v)}};
    // The job may describe a font that is missing. What it leaves out isn't to be had from the substitute, whose bars
    // would make readers think of another weight.
    const bool is_described = !face.embedded && !face.descriptor.empty();
    if (face.embedded || (d.stem_h != 0 && !is_described))
        dict["StemH"] = std::round(d.stem_h);
    if (face.embedded || (d.x_height != 0 && !is_described))
        dict["XHeight"] = std::round(d.x_height);
    if (face.by_cid && state.params.panose.enabled)
        if (const std::string_view panose = panose_of(state.params.panose, face); !panose.empty())
            dict["Style"] = dist_dict{{"Panose", dist_string{std::string(panose)}}};
    dict.merge(face.descriptor);
    return dict;
}

// Adds BaseFont and FontDescriptor to the dictionary. `font` is null for a CIDFont.
rip_status write_descriptor(dist_state& state, dist_face& face, const dist_font* font, dist_dict& dictionary) {
    const std::string name = dist_font_unique_tag(state, face);
    dictionary["BaseFont"] = dist_name{name};
    if (!face.embedded && font && dist_is_base14_name(name))
        return rip_status::ok;
    dist_object& descriptor = dist_obj_new(state, dist_font_descriptor_fill(state, face, font, name));
    if (face.embedded)
        RETURN_IF_FAILED(dist_font_file_write(state, face, font, name, descriptor.dict(), dictionary));
    dictionary["FontDescriptor"] = descriptor;
    return dist_obj_write(state, descriptor);
}

// ----- simple fonts

// Readers fit their substitute for a missing font by the width of a letter that the text may not have.
void dist_font_widths(rip_context* ctx, const dist_font& font, dist_dict& dictionary) {
    std::map<size_t, double> known;
    const std::string_view usual = font.encoding.empty() ? "StandardEncoding" : font.encoding;
    if (const encoding* names = encoding_named(ctx, ps_name_intern(ctx, usual)))
        for (size_t code = 0; code < names->size() && !font.face.usual_widths.empty(); ++code)
            if (const auto width = font.face.usual_widths.find(ps_name_chars(ctx, (*names)[code]));
                width != font.face.usual_widths.end())
                known.emplace(code, width->second);
    const double scale = font.face.kind == dist_face_kind::procedures ? 1 / (1000 * font.face.unit) : 1;
    for (const dist_glyph* glyph : dist_glyphs_of(font))
        known[glyph->code] = glyph->width * scale;
    const size_t first = known.begin()->first, last = known.rbegin()->first;
    dist_array widths(last - first + 1, 0);
    for (const auto& [code, width] : known)
        widths[code - first] = width;
    dictionary.merge({{"FirstChar", first}, {"LastChar", last}, {"Widths", std::move(widths)}});
}

// Returns the encoding that PDF knows by name and that has all codes of the font, or nothing.
std::string_view dist_font_encoding_match(rip_context* ctx, const dist_font& font) {
    for (const char* name : {"WinAnsiEncoding", "MacRomanEncoding"}) {
        const encoding* names = encoding_named(ctx, ps_name_intern(ctx, name));
        if (names && std::ranges::all_of(dist_glyphs_of(font), [&](const dist_glyph* glyph) {
                return ps_name_chars(ctx, (*names)[glyph->code]) == glyph->name;
            }))
            return name;
    }
    return {};
}

dist_dict dist_encoding_differences(const dist_font& font) {
    dist_array differences;
    int next = -1;
    for (const dist_glyph* glyph : dist_glyphs_of(font)) {
        if (glyph->code != next)
            differences.push_back(glyph->code);
        differences.push_back(dist_name{glyph->name});
        next = glyph->code + 1;
    }
    return {{"Type", dist_name{"Encoding"}}, {"Differences", std::move(differences)}};
}

// Tells whether a reader finds the right characters by the names of the glyphs alone.
bool names_tell_characters(dist_state& state, const dist_font& font) {
    return std::ranges::all_of(dist_glyphs_of(font), [&state](const dist_glyph* glyph) {
        return glyph->unicode.empty() ||
               (dist_is_latin_name(state, glyph->name) && glyph->unicode.size() == 1 &&
                glyph->unicode[0] == unicode_of_glyph(state.ctx, ps_name_intern(state.ctx, glyph->name)));
    });
}

rip_status dist_type3_font_write(dist_state& state, dist_font& font) {
    const dist_face& face = font.face;
    dist_dict procedures;
    for (const dist_glyph* glyph : dist_glyphs_of(font))
        procedures.append(glyph->name, glyph->procedure);
    dist_content all_glyphs(state, dist_content_kind::page, identity_matrix);
    all_glyphs.resources = face.resources;
    font.object.dict().merge({{"Subtype", dist_name{"Type3"}},
                              {"FontBBox", dist_array{face.box.x0, face.box.y0, face.box.x1, face.box.y1}},
                              {"FontMatrix", dist_array{face.unit, 0, 0, face.unit, 0, 0}},
                              {"Resources", dist_resources_build(all_glyphs)},
                              {"Encoding", dist_encoding_differences(font)},
                              {"CharProcs", std::move(procedures)}});
    dist_font_widths(state.ctx, font, font.object.dict());
    return dist_tounicode_write(state, font);
}

// `shared` holds the name and the descriptor, for the next font of the same face.
rip_status dist_simple_font_emit(dist_state& state, dist_font& font, dist_dict& shared) {
    dist_face& face = font.face;
    const bool truetype = face.kind == dist_face_kind::truetype, by_codes = truetype && face.embedded;
    const bool standard = !face.embedded && dist_is_base14_name(face.name);
    if (truetype || !face.embedded)
        font.encoding = dist_font_encoding_match(state.ctx, font);
    // A TrueType program holds the codes, so each font needs its own.
    if (shared.empty() || by_codes)
        RETURN_IF_FAILED(write_descriptor(state, face, &font, shared));
    dist_dict& dictionary = font.object.dict();
    dictionary["Subtype"] = dist_name{truetype && !standard ? "TrueType" : "Type1"};
    dictionary.merge(shared);
    if (!font.encoding.empty())
        dictionary["Encoding"] = dist_name{std::string(font.encoding)};
    else if (!by_codes)
        dictionary["Encoding"] = dist_encoding_differences(font);
    dist_font_widths(state.ctx, font, dictionary);
    return (by_codes && font.encoding.empty()) || !names_tell_characters(state, font)
               ? dist_tounicode_write(state, font)
               : rip_status::ok;
}

// ----- composite fonts

// The form of W and W2. With ranges, CIDs with the same numbers are written as the first one, the last one and the
// numbers; other CIDs that follow each other are written as the first one and a list. `numbers_of` returns none for a
// glyph that has the defaults.
template<class F> dist_array dist_cid_widths_array(const dist_face& face, bool with_ranges, F numbers_of) {
    std::vector<std::pair<uint16_t, dist_array>> glyphs;
    for (const auto& [key, glyph] : face.glyphs)
        glyphs.emplace_back(glyph.code, numbers_of(glyph));
    const auto count_alike = [&glyphs, with_ranges](size_t first) {
        size_t end = first + 1;
        while (with_ranges && end < glyphs.size() && glyphs[end].second == glyphs[first].second)
            ++end;
        return end - first;
    };
    constexpr size_t worth_a_range = 3; // A list takes two glyphs more cheaply than it takes to begin anew.
    dist_array runs;
    for (size_t i = 0; i < glyphs.size();) {
        const size_t first = i, alike = count_alike(i);
        if (glyphs[i].second.empty()) {
            i += alike;
        } else if (alike > 1) {
            i += alike;
            runs.insert(runs.end(), {glyphs[first].first, glyphs[i - 1].first});
            runs.insert(runs.end(), glyphs[first].second.begin(), glyphs[first].second.end());
        } else {
            dist_array list;
            do {
                list.insert(list.end(), glyphs[i].second.begin(), glyphs[i].second.end());
                ++i;
            } while (i < glyphs.size() && glyphs[i].first == glyphs[i - 1].first + 1 && !glyphs[i].second.empty() &&
                     count_alike(i) < worth_a_range);
            runs.insert(runs.end(), {glyphs[first].first, std::move(list)});
        }
    }
    return runs;
}

rip_status write_cid_font(dist_state& state, dist_face& face, dist_object& object) {
    const dist_collection& collection = face.collection;
    dist_dict& dictionary = object.dict();
    dictionary = {{"Type", dist_name{"Font"}},
                  {"Subtype", dist_name{face.kind == dist_face_kind::truetype ? "CIDFontType2" : "CIDFontType0"}},
                  {"CIDSystemInfo", dist_dict{{"Registry", dist_string{collection.registry}},
                                              {"Ordering", dist_string{collection.ordering}},
                                              {"Supplement", collection.supplement}}},
                  {"DW", default_cid_width}};
    dist_array widths = dist_cid_widths_array(face, true, [](const dist_glyph& g) {
        return g.width == default_cid_width ? dist_array() : dist_array(1, g.width);
    });
    // Ghostscript 10.0 puts the glyphs of a range in W2 on top of each other, so each has its own entry.
    dist_array vertical = dist_cid_widths_array(face, false, [](const dist_glyph& g) {
        const device_point origin = g.vertical_origin;
        const bool usual = g.vertical_advance == -1000 && origin.y == 880 && origin.x == g.width / 2;
        return !g.has_vertical || usual ? dist_array() : dist_array{g.vertical_advance, origin.x, origin.y};
    });
    if (!widths.empty())
        dictionary["W"] = std::move(widths);
    if (!vertical.empty())
        dictionary["W2"] = std::move(vertical);
    RETURN_IF_FAILED(write_descriptor(state, face, nullptr, dictionary));
    return dist_obj_write_keep(state, object);
}

// `descendant` is made for the first font of a face.
rip_status dist_type0_font_write(dist_state& state, dist_font& font, dist_object*& descendant) {
    dist_face& face = font.face;
    if (!descendant) {
        descendant = &dist_obj_new(state);
        RETURN_IF_FAILED(write_cid_font(state, face, *descendant));
    }
    const std::string identity = font.vertical ? "Identity-V" : "Identity-H";
    const std::string& cmap = font.cmap.empty() ? identity : font.cmap;
    std::string name(descendant->dict().get("BaseFont").text());
    if (face.kind == dist_face_kind::charstrings)
        name = (state.params.off_drun_optimizations & font_type0_name_keeps_tag ? name : face.name) + '-' + cmap;
    font.object.dict().merge({{"Subtype", dist_name{"Type0"}},
                              {"BaseFont", dist_name{name}},
                              {"Encoding", dist_name{cmap}},
                              {"DescendantFonts", dist_array(1, descendant)}});
    return dist_tounicode_write(state, font);
}

} // namespace

rip_status dist_fonts_emit(dist_state& state) {
    for (dist_face& face : state.part<dist_font_table>().faces) {
        dist_dict shared;
        dist_object* descendant = nullptr;
        for (dist_font& font : face.fonts) {
            if (!font.used)
                continue;
            font.object.dict()["Type"] = dist_name{"Font"};
            if (face.by_cid) {
                RETURN_IF_FAILED(dist_type0_font_write(state, font, descendant));
            } else {
                font.object.dict()["Name"] = dist_name{dist_obj_resource_name(state, font.object, "F")};
                RETURN_IF_FAILED(face.kind == dist_face_kind::procedures ? dist_type3_font_write(state, font)
                                                                         : dist_simple_font_emit(state, font, shared));
            }
            RETURN_IF_FAILED(dist_obj_write(state, font.object));
        }
    }
    return rip_status::ok;
}

} // namespace rip
