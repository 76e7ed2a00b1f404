#include "rip/distiller/text/fonts.h"

#include "rip/fonts/cff/flatten.h"
#include "rip/fonts/operators.h"
#include "rip/fonts/truetype/sfnt.h"
#include "rip/kernel/dict.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {
namespace {

// ----- Unicode values

const ps_dict* dict_entry(rip_context* ctx, const ps_dict* dict, std::string_view key) {
    const ps_value value = dist_ps_get(ctx, dict, key);
    return ps_is_dict(value) ? value.as<ps_dict>() : nullptr;
}

// Returns what a TrueType file's own character map says of a glyph. Readers of the PDF file can't look it up, since the
// font programs of its CIDFonts have no such map.
std::u16string text_in_program(rip_context* ctx, dist_face& face, uint32_t glyph) {
    constexpr uint32_t last_ideograph = 0x323AF;
    std::u16string text;
    auto* const program = dynamic_cast<face_program*>(face.program.get());
    if (!glyph || !program || !program->truetype() || program->tables()->cmaps().empty())
        return text;
    // The first of several characters is the usual one, such as the space before the one that doesn't break.
    if (face.characters.empty())
        for (uint32_t character = last_ideograph; character >= ' '; --character)
            face.characters[program->glyph_of_unicode(ctx, character)] = character;
    if (const auto found = face.characters.find(glyph); found != face.characters.end())
        append_character(text, found->second);
    return text;
}

// A driver's font may tell what text its glyphs stand for. Returns null for other fonts.
const ps_dict* texts_of_names(rip_context* ctx, const ps_dict* font) {
    return dict_entry(ctx, dict_entry(ctx, font, "FontInfo"), "GlyphNames2Unicode");
}

std::u16string dist_glyph_unicode(dist_state& state, dist_face& face, const text_code& shown) {
    rip_context* ctx = state.ctx;
    if (const dist_host_font* host = dist_host_font_of(state, shown); host && host->character_of(shown))
        return {host->character_of(shown)};
    const int32_t options = state.params.off_drun_optimizations;
    const int32_t unread =
        face.kind == dist_face_kind::truetype ? font_no_truetype_unicode : font_no_charstring_unicode;
    const ps_dict* given = texts_of_names(ctx, shown.font);
    if (given && !(options & unread))
        if (const ps_value value = ps_dict_get(given, shown.selector); ps_is_string(value)) {
            const std::string_view bytes = value.as<ps_string>()->text();
            std::u16string text;
            for (size_t at = 0; at + 1 < bytes.size(); at += 2)
                text += static_cast<char16_t>(get_be16(reinterpret_cast<const uint8_t*>(&bytes[at])));
            return text;
        }
    if (!given && shown.selector.is_int() && face.collection.ordering == "Identity" && !(options & unread))
        return text_in_program(ctx, face, shown.glyph);
    if (!shown.selector.is_name() || (options & font_no_unicode_from_names))
        return {};
    return text_of_glyph_name(ctx, ps_name_chars(ctx, shown.selector));
}

// ----- faces

dist_collection collection_of(rip_context* ctx, const text_code& shown) {
    const ps_dict* info = shown.record()->by_cid() ? dict_entry(ctx, shown.font, "CIDSystemInfo") : nullptr;
    const ps_value registry = dist_ps_get(ctx, info, "Registry"), ordering = dist_ps_get(ctx, info, "Ordering"),
                   supplement = dist_ps_get(ctx, info, "Supplement");
    if (!ps_is_string(registry) || !ps_is_string(ordering))
        return {};
    // A font whose own tables tell the collection says so by this name, which readers don't know.
    const std::string_view name = registry.as<ps_string>()->text();
    return {std::string(name == "Auto" ? "Adobe" : name), std::string(ordering.as<ps_string>()->text()),
            supplement.is_int() ? static_cast<int32_t>(supplement.integer()) : 0};
}

// A damaged glyph that leaves no marks is written as a blank one, so that the text around it stays text.
bool make_blank_outline(rip_context* ctx, const dist_face& face, uint32_t number, exported_glyph& blank) {
    const glyph_metrics own = face.program->metrics(ctx, number);
    if (!own.box.empty() || face.program->grows)
        return false;
    blank = {};
    blank.advance = own.advance.x;
    if (face.kind != dist_face_kind::truetype) {
        const cff_build& font = face.description.font;
        blank.data = t2_writer().finish(blank.advance, (font.dicts.empty() ? font.top : font.dicts[0]).priv);
    }
    return true;
}

bool copy_outline(rip_context* ctx, dist_face& face, uint32_t number) {
    if (export_with_components(ctx, *face.program, number, face.outlines.glyphs))
        return true;
    exported_glyph blank;
    if (!make_blank_outline(ctx, face, number, blank))
        return false;
    face.outlines.glyphs.insert_or_assign(number, std::move(blank));
    return true;
}

void copy_whole_font(rip_context* ctx, dist_face& face, ps_dict* font) {
    if (face.kind == dist_face_kind::truetype) {
        const uint32_t count = be16_at(face.outlines.tables[sfnt_tag("maxp")], 4);
        for (uint32_t number = 0; number < count; ++number)
            copy_outline(ctx, face, number);
        return;
    }
    const font_record& record = *font_of_dict(font)->record;
    copy_encoding(ctx, record, face.description.font);
    const ps_value char_strings = record.char_strings;
    if (!ps_is_dict(char_strings))
        return;
    for (const auto& entry : *char_strings.as<ps_dict>()) {
        std::vector<text_code> codes;
        if (entry.key.is_name() && !failed(text_select(ctx, font, entry.key, codes)) && !codes[0].procedure &&
            !codes[0].notdef && copy_outline(ctx, face, codes[0].glyph))
            face.numbers.emplace(ps_name_chars(ctx, entry.key), codes[0].glyph);
    }
}

// Takes what a font's dictionary says itself about its descriptor.
void take_descriptor_entries(rip_context* ctx, const ps_dict* font, dist_face& face) {
    const auto take = [&](const ps_dict* from, const char* key) {
        dist_value value;
        if (const ps_value given = dist_ps_get(ctx, from, key);
            given != ps_no_value && !failed(dist_value_from(ctx, given, value)))
            return value;
        return dist_value();
    };
    const ps_dict* given = dict_entry(ctx, font, "FontDescriptor");
    for (const char* key : {"ItalicAngle", "Ascent", "Descent", "CapHeight", "XHeight", "StemV", "StemH", "FontWeight"})
        if (const dist_value value = take(given, key); value.is_number())
            face.descriptor[key] = value;
    const dist_value given_box = take(given, "FontBBox");
    if (const auto box = dist_four_numbers(given_box); box && (*box)[0] < (*box)[2] && (*box)[1] < (*box)[3])
        face.descriptor["FontBBox"] = given_box;
    if (const dist_value style = take(font, "Style"); style.as<dist_dict>())
        face.descriptor["Style"] = style;
    if (const ps_dict* widths = dict_entry(ctx, font, "DocumentWidths"); widths && !face.embedded)
        for (const auto& entry : *widths)
            if (float ems; entry.used() && entry.key.is_name() && ps_get_float(entry.value, &ems))
                face.usual_widths.emplace(ps_name_chars(ctx, entry.key), std::round(double{ems} * 10000) / 10);
    for (const ps_dict* from : {given, font})
        if (const ps_value flags = dist_ps_get(ctx, from, "Flags"); flags.is_int())
            face.flags = static_cast<int>(flags.integer());
}

// Where no document tells them, the widths of a font that isn't embedded are those that the job has seen. Readers know
// the standard fonts.
void take_usual_widths(rip_context* ctx, ps_dict* font, dist_face& face) {
    const encoding* const names = encoding_named(ctx, "WinAnsiEncoding"_n);
    if (face.embedded || face.by_cid || !face.usual_widths.empty() || dist_is_base14_name(face.name) || !names)
        return;
    for (const ps_value name : *names) {
        std::vector<text_code> codes;
        if (name != ".notdef"_n && !failed(text_select(ctx, font, name, codes)) && !codes[0].procedure &&
            !codes[0].notdef) {
            const float own = face.program->metrics(ctx, codes[0].glyph).advance.x;
            face.usual_widths.emplace(ps_name_chars(ctx, name), std::round(own * 1000 / face.units_per_em));
        }
    }
}

// Some jobs download their fonts anew for each page.
void release_dropped_programs(dist_font_table& table) {
    for (auto next = table.by_program.begin(); next != table.by_program.end();) {
        const auto [first, end] = table.by_program.equal_range(next->first);
        next = end;
        if (first->first->uses > std::distance(first, end))
            continue;
        for (auto held = first; held != end; ++held)
            held->second->program.reset();
        table.by_program.erase(first, end);
    }
}

// Returns null when the program can't be written.
dist_face* dist_font_entry_create(dist_state& state, const text_code& shown, dist_face face) {
    rip_context* ctx = state.ctx;
    glyph_program* program = shown.record()->program;
    ++program->uses;
    face.program.reset(program);
    face.description = *program->describe(ctx);
    face.edition = program->edition;
    face.units_per_em = program->units_per_em();
    face.kind = program->kind() == program_kind::truetype ? dist_face_kind::truetype : dist_face_kind::charstrings;
    // An instance of a multiple-master font has its own outlines under a name that others may have, too.
    face.subset = face.embedded && (state.params.subset_fonts || face.by_cid ||
                                    dist_ps_get(ctx, shown.font, "WeightVector") != ps_no_value ||
                                    dist_ps_get(ctx, dict_entry(ctx, shown.font, "FontInfo"), "IsSubset").is_true());
    if (face.embedded && face.kind == dist_face_kind::truetype) {
        if (!program->tables() || !tt_copy_tables(*program->tables(), face.outlines))
            return nullptr;
        if (!copy_outline(ctx, face, 0))
            face.outlines.glyphs[0] = {};
    }
    std::string_view name = dist_font_name(ctx, shown.font);
    // The job's own name is lost only where a reader has to look for the missing font.
    if (const ps_value own = ps_dict_get(shown.font, "FontName"_n);
        face.embedded && !ctx->dom && own.is_name() && ps_dict_get(shown.font, "NewSubstFontName"_n) != ps_no_value)
        name = ps_name_chars(ctx, own);
    face.host = dist_host_font_of(state, shown);
    if (face.host && !face.host->name.empty() && !(state.params.off_drun_optimizations & font_keeps_driver_name))
        name = face.host->name;
    if (name.empty())
        name = face.description.font.name;
    if (face.subset && font_name_has_subset_tag(name))
        face.tag = name.substr(0, subset_tag_length);
    face.name = dist_font_base_name(state, name, face);
    take_descriptor_entries(ctx, shown.font, face);
    take_usual_widths(ctx, shown.font, face);
    // The job has told the user that the font is missing. Reading the file back must not tell it once more.
    if (!face.embedded && dist_is_for_reading(ctx) && dist_ps_get(ctx, shown.font, "Substituted").is_true())
        face.descriptor["DrunSubstituted"] = true;
    if (face.embedded && !face.subset)
        copy_whole_font(ctx, face, shown.font);

    dist_font_table& table = state.part<dist_font_table>();
    release_dropped_programs(table);
    return table.by_program.emplace(program, &table.faces.emplace_back(std::move(face)))->second;
}

using glyph_key = decltype(dist_face::glyphs)::key_type;

// Fonts over one program may lead the same CID to different glyphs, or tell different text for a glyph. Then they need
// a face each. The page model's fonts see to that themselves.
bool has_room_for(dist_state& state, dist_face& face, const glyph_key& key, const text_code& shown) {
    const auto found = face.glyphs.find(key);
    return found == face.glyphs.end() ||
           (found->second.number == shown.glyph &&
            (state.ctx->dom || found->second.unicode == dist_glyph_unicode(state, face, shown)));
}

// A restore may have taken a glyph away that the face has a copy of, and the job may have put another one in its place.
bool is_up_to_date(rip_context* ctx, dist_face& face, uint32_t number) {
    if (face.edition != face.program->edition) {
        face.edition = face.program->edition;
        for (const auto& [copied, outline] : face.outlines.glyphs)
            face.outdated.insert(copied);
    }
    if (!face.outdated.contains(number))
        return true;
    const exported_glyph& copy = face.outlines.glyphs[number];
    exported_glyph now;
    const bool is_same =
        copy.data.empty() ||
        ((face.program->export_glyph(ctx, number, now) || make_blank_outline(ctx, face, number, now)) &&
         now.data == copy.data && now.dict == copy.dict && now.advance == copy.advance);
    if (is_same)
        face.outdated.erase(number);
    return is_same;
}

dist_face* dist_font_find_or_create(dist_state& state, const text_code& shown, bool by_cid, const glyph_key& key) {
    const bool embedded = (by_cid && !shown.record()->by_cid()) || dist_glyph_is_embedded(state, shown);
    const dist_collection collection = collection_of(state.ctx, shown);
    // One program may stand in for several missing fonts.
    const std::string_view wanted = embedded ? std::string_view() : dist_font_name(state.ctx, shown.font);
    const auto [first, end] = state.part<dist_font_table>().by_program.equal_range(shown.record()->program);
    for (auto known = first; known != end; ++known)
        if (dist_face& face = *known->second; face.embedded == embedded && face.by_cid == by_cid &&
                                              face.collection == collection && face.wanted == wanted &&
                                              has_room_for(state, face, key, shown) &&
                                              is_up_to_date(state.ctx, face, shown.glyph))
            return &face;
    dist_face face;
    face.embedded = embedded;
    face.by_cid = by_cid;
    face.collection = collection;
    face.wanted = wanted;
    return dist_font_entry_create(state, shown, std::move(face));
}

// All pieces of one of the host's fonts become one CIDFont without a program. The first piece describes it.
dist_face* dist_cid_font_wrap(dist_state& state, const text_code& shown, const dist_host_font& host) {
    dist_face*& known = state.part<dist_font_table>().by_host_name[host.styled_name()];
    if (known)
        return known;
    dist_face face;
    face.embedded = false;
    face.by_cid = true;
    face.collection = *host.collection;
    known = dist_font_entry_create(state, shown, std::move(face));
    known->kind = dist_face_kind::truetype;
    known->name = dist_font_base_name(state, host.styled_name(), *known);
    return known;
}

// ----- codes

// The control characters and the space come last: pdftotext 22.12, MuPDF 1.21 and Ghostscript 10.00 take the code of a
// glyph whose name tells nothing for its character.
std::optional<uint16_t> free_code(const dist_font& font, int32_t own) {
    if (own >= 0 && own < 256 && !font.codes[static_cast<size_t>(own)])
        return static_cast<uint16_t>(own);
    for (size_t code = 255; code > 0; --code)
        if (!font.codes[code])
            return static_cast<uint16_t>(code);
    return std::nullopt;
}

// Where the tables of a TrueType font have no glyph for a code, readers show the character that Windows has for it. A
// control character stands for none, so that they show the font's own sign for a missing glyph. Spaces keep their code,
// since searches find them.
int32_t code_without_character(const dist_font& font, int32_t own) {
    constexpr int32_t no_break_space = 0xA0;
    if ((own >= 0 && own <= ' ') || own == no_break_space)
        return own;
    for (int32_t code = 1; code < ' '; ++code)
        if (!font.codes[static_cast<size_t>(code)] && code != '\t' && code != '\n' && code != '\r')
            return code;
    return own;
}

std::string unique_name(rip_context* ctx, dist_face& face, const text_code& shown, uint32_t number) {
    constexpr size_t longest = 100;
    std::string stem = shown.selector.is_name() ? std::string(ps_name_chars(ctx, shown.selector).substr(0, longest))
                                                : std::to_string(shown.selector.integer());
    if (!shown.selector.is_name() && face.kind != dist_face_kind::procedures)
        stem = 'a' + stem; // Font programs can't have numbers as names.
    // The PDF file and the font program must agree on the name, and some PDF standards allow only UTF-8 in the file.
    const auto is_ascii = [](char c) { return c != 0 && static_cast<uint8_t>(c) < 0x80; };
    if (stem.empty() || shown.notdef || !std::ranges::all_of(stem, is_ascii))
        stem = "missing";
    if (!face.embedded) {
        // The reader's font knows the usual names only. A number marks a glyph that stands for several texts.
        const size_t number_start = stem.find_last_not_of("0123456789") + 1;
        if (number_start > 1 && number_start < stem.size() && stem[number_start - 1] == '.')
            stem.resize(number_start - 1);
        return stem;
    }
    std::string name = stem;
    for (int copy = 1; face.numbers.try_emplace(name, number).first->second != number; ++copy)
        name = stem + '.' + std::to_string(copy);
    return name;
}

// PostScript's Metrics differ from size to size, so the program's own width is written and they become kerning. Those
// of the page model are the source document's widths, which readers go by when they look for words.
double take_width(dist_state& state, dist_face& face, const text_glyph& shown) {
    rip_context* ctx = state.ctx;
    glyph_program& program = *shown.record()->program;
    const float per_unit = 1000 / program.units_per_em(), own = program.metrics(ctx, shown.glyph).advance.x;
    if (!ctx->dom)
        return std::round(own * per_unit);
    const bool is_archive = dist_pdfa_part(state), is_truetype = face.kind == dist_face_kind::truetype;
    float wanted = shown.width.x / shown.record()->unit;
    if (is_archive && is_truetype)
        wanted = std::round(wanted); // The program can't have it otherwise.
    const double written = std::round(double{wanted} * per_unit * 10) / 10;
    const auto kept = face.outlines.glyphs.find(shown.glyph);
    if (kept == face.outlines.glyphs.end())
        return written;
    const bool differs = std::fabs(wanted - own) * per_unit > 0.5F;
    if (is_truetype) {
        if (differs)
            kept->second.advance = wanted;
        return written;
    }
    // Validators of archives drop the fractions of a program's widths before they compare them with those in the file.
    if (is_archive)
        wanted = static_cast<float>(written / per_unit);
    exported_glyph changed;
    if ((differs || is_archive) && program.export_glyph(ctx, shown.glyph, changed)) {
        // A charstring counts in the units of its own Font DICT.
        const float width = own != 0 ? wanted * changed.advance / own : wanted;
        if (program.export_glyph(ctx, shown.glyph, changed, is_archive ? std::round(width * 100) / 100 : width))
            kept->second = std::move(changed);
    }
    return written;
}

void take_vertical_metrics(const text_glyph& shown, dist_glyph& glyph) {
    const float scale = 1000 / (shown.record()->program->units_per_em() * shown.record()->unit);
    glyph.has_vertical = true;
    glyph.vertical_origin = {std::round(shown.vertical_origin.x * scale), std::round(shown.vertical_origin.y * scale)};
    glyph.vertical_advance = std::round(shown.vertical_advance.y * scale);
}

} // namespace

dist_font& dist_font_add(dist_state& state, dist_face& face, bool vertical) {
    return face.fonts.emplace_back(dist_font{.face = face, .object = dist_obj_new(state), .vertical = vertical});
}

void dist_code_for_glyph(dist_state& state, dist_face& face, const text_code& shown, dist_glyph& glyph) {
    glyph.name = unique_name(state.ctx, face, shown, glyph.number);
    glyph.unicode = dist_glyph_unicode(state, face, shown);
    const int32_t own_code = dist_original_code(state.ctx, shown);
    dist_font* font = face.fonts.empty() ? nullptr : &face.fonts.back();
    if (face.kind == dist_face_kind::procedures && glyph.unicode.empty() && own_code > 0 && own_code < 256) {
        // The code is taken for a character, as free_code tells. So the glyph keeps it, even if that takes another
        // font.
        constexpr size_t most_fonts = 16;
        const auto found = std::ranges::find_if(
            face.fonts, [own_code](const dist_font& f) { return !f.codes[static_cast<size_t>(own_code)]; });
        if (found != face.fonts.end())
            font = &*found;
        else if (face.fonts.size() < most_fonts)
            font = nullptr;
    }
    if (!font || !free_code(*font, own_code))
        font = &dist_font_add(state, face, false);
    const bool is_missing = face.kind == dist_face_kind::truetype && glyph.number == 0;
    glyph.font = font;
    glyph.code = *free_code(*font, is_missing ? code_without_character(*font, own_code) : own_code);
    glyph.font->codes[glyph.code] = &glyph;
}

void dist_glyph_run_begin(dist_state& state) {
    dist_font_table& table = state.part<dist_font_table>();
    const bool is_other_page = std::exchange(table.pages_before, state.pages_shown) != state.pages_shown;
    if (std::exchange(table.shown_may_change, false) || is_other_page)
        table.shown.clear();
}

void dist_forget_shown_glyphs(dist_state& state) {
    if (auto* table = state.find_part<dist_font_table>())
        table->shown.clear();
}

dist_coded_glyph dist_glyph_capture(dist_state& state, const text_glyph& shown) {
    rip_context* ctx = state.ctx;
    const font_record& record = *shown.record();
    glyph_program& program = *record.program;
    if (program.kind() == program_kind::outlines)
        return {};
    const dist_glyph_request request{&record,     record.serial,   shown.selector.bits,
                                     shown.glyph, program.edition, shown.notdef};
    dist_font_table& table = state.part<dist_font_table>();
    if (!program.grows)
        if (const auto known = table.shown.find(request); known != table.shown.end())
            return known->second;
    const dist_host_font* host = dist_host_font_of(state, shown);
    const uint32_t host_cid = host && !dist_glyph_is_embedded(state, shown) ? host->cid_of(ctx, shown) : 0;
    // A program with several font dictionaries can only be a CIDFont.
    const bool by_cid = host_cid || record.by_cid() || !program.describe(ctx)->font.dicts.empty();
    const int64_t own_cid = record.by_cid() && shown.selector.is_int() ? shown.selector.integer() : shown.glyph;
    const int64_t cid = host_cid ? host_cid : own_cid;
    if (by_cid && (cid < 0 || cid > 0xFFFF || dist_compat_level(state) < 13))
        return {};
    const auto key = by_cid ? std::pair{static_cast<uint64_t>(cid), 0U} : std::pair{shown.selector.bits, shown.glyph};
    dist_face* face =
        host_cid ? dist_cid_font_wrap(state, shown, *host) : dist_font_find_or_create(state, shown, by_cid, key);
    if (!face || (face->embedded ? dist_font_is_restricted(state, shown.font) : shown.notdef))
        return {};

    auto found = face->glyphs.find(key);
    if (face->embedded && (found == face->glyphs.end() || program.grows) && !copy_outline(ctx, *face, shown.glyph))
        return {};
    if (found == face->glyphs.end()) {
        found = face->glyphs.try_emplace(key).first;
        dist_glyph& glyph = found->second;
        glyph.number = shown.glyph;
        glyph.width = take_width(state, *face, shown);
        if (by_cid) {
            glyph.code = static_cast<uint16_t>(cid);
            glyph.unicode = dist_glyph_unicode(state, *face, shown);
        } else {
            dist_code_for_glyph(state, *face, shown, glyph);
        }
    }
    dist_glyph& glyph = found->second;
    if (!by_cid) {
        const dist_coded_glyph coded{glyph.font, &glyph};
        if (!program.grows) {
            table.shown.emplace(request, coded);
            table.shown_may_change |= !ctx->dom && (host || texts_of_names(ctx, shown.font));
        }
        return coded;
    }
    if (shown.vertical && !glyph.has_vertical)
        take_vertical_metrics(shown, glyph);
    return {&dist_cid_font_of(state, *face, shown, glyph.code), &glyph};
}

std::vector<const dist_glyph*> dist_glyphs_of(const dist_font& font) {
    std::vector<const dist_glyph*> glyphs;
    if (font.face.by_cid)
        for (const auto& [key, glyph] : font.face.glyphs)
            glyphs.push_back(&glyph);
    else
        std::ranges::copy_if(font.codes, std::back_inserter(glyphs), [](const dist_glyph* glyph) { return glyph; });
    return glyphs;
}

} // namespace rip
