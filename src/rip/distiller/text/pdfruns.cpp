// The text of PDF pages that a job runs, as glyphs of fonts that have dictionaries.
#include "rip/distiller/text/fonts.h"

#include "rip/fonts/entries.h"
#include "rip/kernel/dict.h"
#include "rip/pdf/fonts.h"

#include <algorithm>

namespace rip {

// Answers a new dictionary with what the file is to tell of the font, or null when memory is short.
static ps_dict* describe_pdf_font(rip_context* ctx, const pdf_font_data& font, font_instance& shown) {
    ps_dict* dict = ps_dict_new(ctx, 2, ctx->vm_mode);
    if (!dict)
        return nullptr;
    ps_ref(&shown);
    dict->represents = &shown;
    const ps_value name = ps_name_intern(ctx, font.name);
    if (failed(ps_dict_give(ctx, dict, "Embedded"_n, ps_value::of_bool(font.embedded && !font.damaged))) ||
        (name.is_name() && failed(ps_dict_give(ctx, dict, "FontName"_n, name)))) {
        ps_unref(ctx, dict);
        return nullptr;
    }
    return dict;
}

// Notes the text that the page's font gives a glyph without a name. A ToUnicode map keeps no more than two units of
// UTF-16, so a name that tells of a ligature is better.
static rip_status note_text(rip_context* ctx, ps_dict* font, ps_value selector, uint32_t units) {
    if (units == 0)
        return rip_status::ok;
    rip_status status = rip_status::ok;
    ps_dict* texts = font_dict_entry(font_dict_entry(font, "FontInfo"_n), "GlyphNames2Unicode"_n);
    if (!texts) {
        entry_writer out(ctx, font, status);
        texts = entry_writer(ctx, out.dictionary("FontInfo"_n, 1), status).dictionary("GlyphNames2Unicode"_n, 8);
    }
    uint8_t bytes[4];
    store_be_n(units, bytes, 4, 0);
    entry_writer(ctx, texts, status).text(selector, as_text(bytes).substr(units > 0xFFFF ? 0 : 2));
    return status;
}

dist_pdf_glyphs::~dist_pdf_glyphs() {
    for (ps_dict* dict : dictionaries)
        ps_unref(context, dict);
}

rip_status dist_pdf_glyphs::take(const pdf_text_run& run) {
    const pdf_font_data& font = *run.font;
    const rip_matrix& em = run.matrix;
    std::span<const uint8_t> rest = run.text;
    for (const shown_glyph& shown : run.glyphs) {
        if (rest.empty())
            break;
        const pdf_font_data::character character = font.next(rest);
        const std::span<const uint8_t> code = rest.first(character.nbytes);
        rest = rest.subspan(character.nbytes);
        auto known = std::ranges::find(dictionaries, shown.font, font_of_dict);
        if (known == dictionaries.end()) {
            ps_dict* dict = describe_pdf_font(context, font, *shown.font);
            if (!dict)
                return rip_status::VMerror;
            known = dictionaries.insert(known, dict);
        }
        text_glyph& glyph = glyphs.emplace_back();
        glyph.font = *known;
        glyph.matrix = shown.font->matrix;
        glyph.glyph = shown.glyph;
        // The glyphs have the names that their program gives them.
        auto* face = dynamic_cast<face_program*>(glyph.record()->program);
        const std::string_view name = face ? face->glyph_name(shown.glyph) : std::string_view();
        glyph.selector =
            name.empty() ? ps_value::of_int(static_cast<int32_t>(shown.glyph)) : ps_name_intern(context, name);
        if (const code_map* to_unicode = name.empty() ? pdf_text_to_unicode(context, run) : nullptr)
            RETURN_IF_FAILED(note_text(context, *known, glyph.selector, to_unicode->next(code).cid));
        glyph.code = font.codes ? -1 : static_cast<int32_t>(character.code);
        glyph.root_code = static_cast<int32_t>(character.code);
        glyph.nbytes = character.nbytes;
        glyph.pen = glyph.origin = shown.at;
        glyph.advance = mtx_distance(em, character.advance);
    }
    return rip_status::ok;
}

} // namespace rip
