// The text of PDF pages that a job runs, as glyphs of fonts that have dictionaries.
#include "rip/distiller/text/fonts.h"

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
        glyph.code = font.codes ? -1 : static_cast<int32_t>(character.code);
        glyph.root_code = static_cast<int32_t>(character.code);
        glyph.nbytes = character.nbytes;
        glyph.pen = glyph.origin = shown.at;
        const device_point by = character.advance;
        glyph.advance = {em.a * by.x + em.c * by.y, em.b * by.x + em.d * by.y};
    }
    return rip_status::ok;
}

} // namespace rip
