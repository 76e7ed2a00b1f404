// Tf, and the operators that show text: Tj, TJ, ' and ".
#include "rip/fonts/glyphdevices.h"
#include "rip/fonts/operators.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/devicetext.h"
#include "rip/pdf/fonts.h"
#include "rip/pdf/operators.h"

#include <cstdlib>
#include <utility>

namespace rip {
namespace {

constexpr rip_loss loss_unknown_font{"font is used but not defined; another one was used",
                                     "fonts are used but not defined; others were used"};

// True if the procedure of a glyph has led to this content.
bool is_within_glyph(const pdf_exec_state* state) {
    for (state = state ? state->parent : nullptr; state; state = state->parent)
        for (const ps_value shows : {"Tj"_xn, "TJ"_xn, "'"_xn, "\""_xn})
            if (state->running_operator == shows)
                return true;
    return false;
}

// For a font that the resources don't have, or that makes no sense.
rip_status choose_stand_in(rip_context* ctx, pdf_exec_state& state, ps_value name, float size) {
    const ps_holder font(ctx, pdf_font_stand_in(ctx, state.document, name));
    return font.get().is_error() ? font.get().status() : pdf_font_choose(ctx, state, font.get(), size);
}

// The appearances of fields often leave their fonts to the form's default resources. The caller's reference, or
// ps_no_value.
ps_value form_default_font(rip_context* ctx, pdf_document* doc, ps_value name) {
    ps_value found = ps_ref(doc->trailer);
    for (const ps_value key : {"Root"_n, "AcroForm"_n, "DR"_n, "Font"_n}) {
        const ps_holder above(ctx, found);
        if (!ps_is_dict(found))
            return ps_no_value;
        found = pdf_dict_get_resolved(ctx, doc, found.as<ps_dict>(), key);
    }
    const ps_holder fonts(ctx, found);
    return ps_ref(ps_dict_get(found, name));
}

rip_status op_font(rip_context* ctx, ps_object*) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    float size;
    if (!ctx->op[-1].is_name() || !ps_get_float(ctx->op[0], &size))
        return rip_status::typecheck;
    const ps_value name = ctx->op[-1].literal();
    const ps_value named = pdf_resource_lookup(state->resources, resource_category::font, name);
    if (named != ps_no_value)
        if (const rip_status asked =
                pdf_font_ask(ctx, state->document, named, [](rip_context* c) { return op_font(c, nullptr); });
            asked == rip_status::again)
            return asked;
    rip_status status = named == ps_no_value ? rip_status::undefined : pdf_font_choose(ctx, *state, named, size);
    if (named == ps_no_value && ctx->params.repair_broken_pdf) {
        if (const ps_holder font(ctx, form_default_font(ctx, state->document, name)); font.get() != ps_no_value)
            status = pdf_font_choose(ctx, *state, font.get(), size);
    }
    if (named == ps_no_value && failed(status) && std::getenv("D_ATTEMPT_TF_WITH_MISSING_FONT_RESOURCE"))
        status = choose_stand_in(ctx, *state, name, size);
    if (failed(status) && status != rip_status::VMerror && ctx->params.repair_broken_pdf) {
        if (ctx->params.block_font_fallback)
            return rip_status::invalidfont;
        rip_report_loss(ctx, loss_unknown_font, "/" + std::string(ps_name_chars(ctx, name)));
        status = choose_stand_in(ctx, *state, "Helvetica"_n, size);
    }
    if (!failed(status))
        ps_pop(ctx, 2);
    return status;
}

enum show_variant { string_alone, with_adjustments, next_line, next_line_spaced };

rip_status op_show(rip_context* ctx, ps_object* self) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    const int variant = operator_variant(self), operands = variant == next_line_spaced ? 3 : 1;
    if (!ps_has_operands(ctx, operands))
        return rip_status::stackunderflow;
    const ps_value text = *ctx->op;
    if (!(variant == with_adjustments ? ps_is_array(text) : ps_is_string(text)))
        return rip_status::typecheck;
    if (variant == next_line_spaced) {
        float word, character;
        if (!ps_get_float(ctx->op[-2], &word) || !ps_get_float(ctx->op[-1], &character))
            return rip_status::typecheck;
        state->gs->text.word_spacing = word;
        state->gs->text.character_spacing = character;
    }
    if (variant >= next_line)
        pdf_text_next_line(*state);
    const rip_status status = pdf_text_show(ctx, *state, text);
    if (!failed(status))
        ps_pop(ctx, operands);
    return status;
}

// d0 wx wy, d1 wx wy llx lly urx ury: what a glyph of a Type 3 font begins with. After d1 it has the colour of
// the text and no other.
rip_status op_glyph_metrics(rip_context* ctx, ps_object* self) {
    const int operands = operator_variant(self);
    if (!ps_has_operands(ctx, operands))
        return rip_status::stackunderflow;
    float metrics[6];
    for (int i = 0; i < operands; ++i)
        if (!ps_get_float(ctx->op[i + 1 - operands], &metrics[i]))
            return rip_status::typecheck;
    ps_pop(ctx, operands);
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!is_within_glyph(state))
        return ctx->params.repair_broken_pdf ? rip_status::ok : rip_status::undefined;
    // The mode is that of the text around. A glyph may be kept, and so looks the same in every mode.
    state->gs->text.render_mode = 0;
    RETURN_IF_FAILED(accepted(dev_ask<control::type3_capture_glyph>(ctx, {metrics, static_cast<size_t>(operands)})));
    if (pdf_kept_glyph* kept = state->parent->kept_glyph) {
        const dev_node* before = ctx->gs->device_chain;
        RETURN_IF_FAILED(kept->begin(ctx, {metrics, static_cast<size_t>(operands)}));
        // What a device keeps serves every text, so it is drawn without the transparency of this one.
        if (ctx->gs->device_chain != before)
            state->gs->transparency = tr_made_plain(state->gs->transparency);
    }
    // After d1 the marks of a glyph are parts of one shape, which is painted once. Others don't knock out each other,
    // as glyphs do.
    if (bool* in_group = std::exchange(state->parent->glyph_group, nullptr);
        in_group && (operands == 6 || state->parent->flags & exec_text_group))
        RETURN_IF_FAILED(pdf_begin_mark_group(ctx, *state, *in_group, pdf_paints::nothing, operands == 6));
    if (operands != 6)
        return rip_status::ok;
    state->flags |= exec_captures_glyph;
    state->gs->stroke.overprint = state->gs->fill.overprint;
    state->gs->transparency.stroke_alpha = state->gs->transparency.fill_alpha;
    if (!dev_text_possible(ctx) && !(ctx->gs->device_flags & dev_glyph_cache) &&
        !(state->parent->flags & exec_bitmap_letter)) { // Bitmaps keep their place.
        const rip_matrix& m = ctx->gs->ctm;
        const device_point pixel = text_pixel({m.tx, m.ty}); // At whole pixels, equal letters look alike.
        gs_set_ctm(ctx, {m.a, m.b, m.c, m.d, pixel.x, pixel.y});
        ctx->gs->flatness = glyph_flatness;
        RETURN_IF_FAILED(begin_letter(ctx));
    }
    return colour_copy(ctx, state->gs->stroke.colour, true, state->gs->fill.colour);
}

} // namespace

rip_status pdf_font_choose(rip_context* ctx, pdf_exec_state& state, ps_value font, float size) {
    const ps_value loaded = pdf_font_load(ctx, state.document, font);
    if (loaded.is_error())
        return loaded.status();
    ps_replace(ctx, state.gs->text.font, loaded);
    state.gs->text.size = size;
    return rip_status::ok;
}

const operator_row pdf_show_operators[] = {
    {"Tf", op_font},
    {"Tj", op_show, string_alone},
    {"TJ", op_show, with_adjustments},
    {"'", op_show, next_line},
    {"\"", op_show, next_line_spaced},
    {"d0", op_glyph_metrics, 2},
    {"d1", op_glyph_metrics, 6},
    {},
};

} // namespace rip
