#include "rip/pdf/devicetext.h"

#include "rip/fonts/entries.h"
#include "rip/graphics/device.h"
#include "rip/kernel/dict.h"
#include "rip/pdf/operators.h"
#include "rip/pdf/resources.h"

#include <algorithm>

namespace rip {
namespace {

// Returns the dictionary that stands for the font, or for its fallback, borrowed. It says what is to be told of the
// font; unlike those that PostScript defines, it has no FontType. Returns null when memory is short.
ps_dict* dictionary_of(rip_context* ctx, const pdf_font_data& font, font_instance* instance) {
    const auto known = std::ranges::find(font.dictionaries, instance->record,
                                         [](const ps_dict* dict) { return font_of_dict(dict)->record; });
    if (known != font.dictionaries.end())
        return *known;
    ps_owner dict(ctx, ps_dict_new(ctx, 3, attr_global));
    if (!dict)
        return nullptr;
    ps_ref(instance);
    dict->represents = instance;
    const ps_value name = ps_name_intern(ctx, font.name);
    if (failed(ps_dict_give(ctx, dict, "Embedded"_n, ps_value::of_bool(font.embedded && !font.damaged))) ||
        (name.is_name() && !font.type3 && failed(ps_dict_give(ctx, dict, "FontName"_n, name))))
        return nullptr;
    return font.dictionaries.emplace_back(std::move(dict));
}

ps_dict* texts_of(const text_code& shown) {
    return font_dict_entry(font_dict_entry(shown.font, "FontInfo"_n), "GlyphNames2Unicode"_n);
}

// Notes which text a glyph stands for, unless that is known. The document tells more than the names in its programs.
rip_status note_text_of(rip_context* ctx, pdf_document* doc, const pdf_font_data& font, const text_code& shown,
                        std::span<const uint8_t> code) {
    ps_dict* texts = texts_of(shown);
    if (font_entry(texts, shown.selector) != ps_no_value)
        return rip_status::ok;
    const std::string text = pdf_text_of(ctx, doc, font, code);
    if (text.empty())
        return rip_status::ok;
    rip_status status = rip_status::ok;
    if (!texts) {
        entry_writer out(ctx, shown.font, status);
        texts = entry_writer(ctx, out.dictionary("FontInfo"_n, 1), status).dictionary("GlyphNames2Unicode"_n, 8);
    }
    entry_writer(ctx, texts, status).text(shown.selector, text);
    return status;
}

// Glyphs have the names that their program gives them. A written font has one text for each name. So a glyph that
// stands for other text, too, as the blank ones of scanned pages do, gets more names.
rip_status name_glyph(rip_context* ctx, const pdf_text_run& run, const pdf_font_data::character& character,
                      std::span<const uint8_t> code, text_code& shown) {
    const pdf_font_data& font = *run.font;
    const auto [known, is_new] =
        font.told_names.try_emplace(uint64_t{character.nbytes} << 32 | character.code, ps_no_value);
    if (!is_new) {
        shown.selector = known->second;
        return rip_status::ok;
    }
    auto* face = dynamic_cast<face_program*>(shown.record()->program);
    std::string name(face ? face->glyph_name(shown.glyph) : std::string_view());
    shown.selector = name.empty() ? ps_value::of_int(static_cast<int32_t>(shown.glyph)) : ps_name_intern(ctx, name);
    if (const ps_value noted = font_entry(texts_of(shown), shown.selector); ps_is_string(noted) && font.embedded) {
        const std::string text = pdf_text_of(ctx, run.document, font, code);
        if (!text.empty() && text != noted.as<ps_string>()->text()) {
            name += ".text";
            for (const char byte : text)
                name += {"0123456789ABCDEF"[byte >> 4 & 15], "0123456789ABCDEF"[byte & 15]};
            shown.selector = ps_name_intern(ctx, name);
        }
    }
    known->second = shown.selector;
    return note_text_of(ctx, run.document, font, shown, code);
}

} // namespace

bool pdf_text_is_kept(const rip_context* ctx) { return dev_text_possible(ctx) && !ctx->capture; }

rip_status pdf_describe_glyphs(rip_context* ctx, const pdf_text_run& run, std::vector<text_glyph>& glyphs) {
    const pdf_font_data& font = *run.font;
    std::span<const uint8_t> rest = run.text;
    for (const shown_glyph& placed : run.glyphs) {
        if (rest.empty() || !placed.font->record->program)
            break;
        const pdf_font_data::character character = font.next(rest);
        const std::span<const uint8_t> code = rest.first(character.nbytes);
        rest = rest.subspan(character.nbytes);
        text_glyph& glyph = glyphs.emplace_back();
        glyph.font = dictionary_of(ctx, font, placed.font);
        if (!glyph.font)
            return rip_status::VMerror;
        glyph.matrix = placed.font->matrix;
        glyph.glyph = placed.glyph;
        RETURN_IF_FAILED(name_glyph(ctx, run, character, code, glyph));
        glyph.code = font.codes ? -1 : static_cast<int32_t>(character.code);
        glyph.root_code = static_cast<int32_t>(character.code);
        glyph.nbytes = character.nbytes;
        glyph.pen = glyph.origin = placed.at;
        glyph.advance = mtx_distance(run.matrix, character.advance);
    }
    return rip_status::ok;
}

// ----- Type 3

static constexpr size_t most_variants = 200; // With more, text is likely to look new each time.

rip_status pdf_kept_glyph::choose(rip_context* ctx, const pdf_exec_state& state, const pdf_font_data& shown_font,
                                  uint32_t code, const rip_matrix& to_device, bool is_invisible) {
    text = &state;
    font = &shown_font;
    start = to_device;
    lent_before = pdf_resources_lent(state.resources);
    invisible = is_invisible;
    began = false;
    can_be_kept = true;
    font_instance* instance = font_scaled(ctx, font->record, font->matrix);
    shown = {};
    shown.font = instance ? dictionary_of(ctx, *font, instance) : nullptr;
    if (!shown.font)
        return rip_status::VMerror;
    shown.matrix = {start.a, start.b, start.c, start.d, 0, 0};
    shown.selector = font->names[code].literal();
    shown.procedure = font->char_procs;
    shown.glyph = code;
    shown.code = shown.root_code = static_cast<int32_t>(code);
    shown.nbytes = 1;
    shown.pen = shown.origin = {start.tx, start.ty};
    // The document's own width counts, not that of d0 and d1.
    shown.width.x = font->matrix.a != 0 ? font->simple[code].advance / font->matrix.a : 0;
    shown.advance = {start.a * shown.width.x, start.b * shown.width.x};
    const bool varies = font->has_colours[code] || font->borrows[code];
    return varies ? choose_variant(ctx, most_variants) : note_text(ctx);
}

rip_status pdf_kept_glyph::note_text(rip_context* ctx) const {
    const uint8_t code[] = {static_cast<uint8_t>(shown.code)};
    return note_text_of(ctx, text->document, *font, shown, code);
}

// A glyph with colours of its own takes those of the text where it sets none, and a font may leave the resources to the
// content around it. So it is another glyph in text of another colour, or in other content.
rip_status pdf_kept_glyph::choose_variant(rip_context* ctx, size_t most) {
    const colour_record &fill = text->gs->fill.colour, &stroke = text->gs->stroke.colour;
    uint64_t resources = 0;
    for (const pdf_resources* r = text->resources; r && font->borrows[shown.glyph]; r = r->next)
        resources = resources * 31 + pdf_resources_hash(ctx, *r);
    auto& known = font->surroundings;
    const auto found = std::ranges::find_if(known, [&](const auto& other) {
        return other.resources == resources && !pdf_colours_differ(other.fill, fill) &&
               !pdf_colours_differ(other.stroke, stroke);
    });
    const auto number = found - known.begin();
    can_be_kept = found != known.end() || known.size() < most;
    if (!can_be_kept)
        return rip_status::ok;
    if (found == known.end()) {
        auto& added = known.emplace_back();
        added.resources = resources;
        RETURN_IF_FAILED(colour_copy(ctx, added.fill, false, fill));
        RETURN_IF_FAILED(colour_copy(ctx, added.stroke, false, stroke));
    }
    shown.selector = font->names[shown.glyph].literal();
    if (number > 0) {
        const std::string name(ps_name_chars(ctx, shown.selector));
        shown.selector = ps_name_intern(ctx, name + ".variant" + std::to_string(number));
    }
    return shown.selector.is_name() ? note_text(ctx) : rip_status::VMerror;
}

rip_status pdf_kept_glyph::offer(rip_context* ctx) const {
    if (!can_be_kept)
        return rip_status::ok;
    device_point kept_width;
    const text_run run{shown.font, {&shown, 1}, {}, true, &kept_width, invisible};
    text_frame frame{};
    frame.run = &run;
    return send_text(ctx, frame);
}

rip_status pdf_kept_glyph::begin(rip_context* ctx, std::span<const float> metrics) {
    if (began)
        return rip_status::ok;
    const bool is_cacheable = metrics.size() == 6;
    if (!is_cacheable && !std::exchange(font->has_colours[shown.glyph], true))
        RETURN_IF_FAILED(choose_variant(ctx, most_variants));
    bracket = {shown.font, &shown, {}, {}, is_cacheable, false, start, !is_cacheable && can_be_kept, invisible};
    bracket.widths.width = {shown.width.x != 0 ? shown.width.x : metrics[0], 0};
    if (is_cacheable)
        bracket.box = {metrics[2], metrics[3], metrics[4], metrics[5]};
    began = true;
    return accepted(dev_ask<control::glyph_begin>(ctx, bracket));
}

rip_status pdf_kept_glyph::end(rip_context* ctx, bool has_failed) {
    if (!std::exchange(began, false))
        return rip_status::ok;
    rip_status status = rip_status::ok;
    // The device already has the marks, so this variant is kept in any case.
    if (!has_failed && pdf_resources_lent(text->resources) != lent_before &&
        !std::exchange(font->borrows[shown.glyph], true))
        status = choose_variant(ctx, SIZE_MAX);
    bracket.failed = has_failed || failed(status);
    const rip_status ended = dev_ask<control::glyph_end>(ctx, bracket);
    return failed(status) ? status : ended;
}

} // namespace rip
