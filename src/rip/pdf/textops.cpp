// Text objects: BT ... ET, the text state, and the position of the next glyph.
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/kernel/numbers.h"
#include "rip/pdf/operators.h"
#include "rip/kernel/vm.h"

#include <cstdlib>
#include <utility>

namespace rip {

namespace {

// The operands are popped only after all n have been converted, so a failed conversion skips the
// pop. The first one pushed lies deepest, at op - n + 1, and lands in out[0].
rip_status numbers(rip_context* ctx, float* out, int n) {
    if (!ps_has_operands(ctx, n))
        return rip_status::stackunderflow;
    const rip_status status = ps_pop_floats(ctx, ctx->op - n + 1, out, n);
    if (!failed(status))
        ps_pop(ctx, n);
    return status;
}

// Position goes back to zero with every new line matrix, so the next glyph starts at the line's
// own origin and not where the last string ended.
void start_line(pdf_text_object& text, const rip_matrix& matrix) {
    text.line_matrix = matrix;
    text.position = {};
}

// The offset is applied before the old line matrix, so it counts in that line's units. With a line
// matrix of {2, 0, 0, 2, 100, 700}, moving by 10 and -5 gives an origin of 120, 690.
void start_line(pdf_text_object& text, float tx, float ty) {
    rip_matrix line;
    mtx_concat(line, {1, 0, 0, 1, tx, ty}, text.line_matrix);
    start_line(text, line);
}

rip_status op_begin_text(rip_context* ctx, ps_object*) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    // A BT inside a text object mostly means that an ET is missing.
    if (!state->in_text() || ctx->params.repair_broken_pdf || std::getenv("D_HONOUR_NESTED_BT_ET"))
        start_line(state->text_object, identity_matrix);
    // A nested BT sends no second notification and sets no flag, so a single ET ends both.
    if (state->in_text())
        return rip_status::ok;
    state->flags |= exec_in_text;
    RETURN_IF_FAILED(pdf_transparency_state_flush(ctx, *state, pdf_paints::nothing));
    return accepted(pdf_op_notify(ctx, *state, "BT"_n));
}

rip_status op_end_text(rip_context* ctx, ps_object*) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    // The outlines must be taken before pdf_text_end, which drops the clip of the text object.
    ps_owner outlines = std::exchange(state->text_object.clip, {});
    if (rip_status status = pdf_text_end(ctx, *state); failed(status) || !outlines || outlines->empty())
        return status;
    // Clipping works on the current path, so the outlines replace it, and gs_newpath then keeps
    // them from being painted or extended by later path operators.
    ps_replace(ctx, ctx->gs->path, std::move(outlines));
    RETURN_IF_FAILED(accepted(gs_clip(ctx, fill_rule::nonzero)));
    return gs_newpath(ctx);
}

// These are the variants in the operator table below, by which op_number picks the field to set.
enum text_number { character_spacing, leading, word_spacing, scale, rise };

rip_status op_number(rip_context* ctx, ps_object* self) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    float value;
    RETURN_IF_FAILED(numbers(ctx, &value, 1));
    pdf_text_state& text = state->gs->text;
    switch (operator_variant(self)) {
    case character_spacing:
        text.character_spacing = value;
        break;
    case leading:
        // Leading is kept as the vertical move to the next line: 12 TL stores -12, just as 0 -12
        // TD does.
        text.leading = -value;
        break;
    case word_spacing:
        text.word_spacing = value;
        break;
    case scale:
        text.scale = value;
        break;
    case rise:
        text.rise = value;
        break;
    default:
        break;
    }
    return rip_status::ok;
}

rip_status op_render_mode(rip_context* ctx, ps_object*) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    // The operand stays on the stack until both its type and its range have been checked.
    int32_t mode;
    if (!ps_get_int(*ctx->op, &mode))
        return rip_status::typecheck;
    if (mode < 0 || mode > 7)
        return rip_status::rangecheck;
    ps_pop(ctx);
    state->gs->text.render_mode = mode;
    return rip_status::ok;
}

rip_status op_move(rip_context* ctx, ps_object* self) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    float v[2];
    RETURN_IF_FAILED(numbers(ctx, v, 2));
    // TD differs from Td only here: it keeps its vertical move, sign and all, for later T*
    // operators.
    if (operator_variant(self) == 1)
        state->gs->text.leading = v[1];
    start_line(state->text_object, v[0], v[1]);
    return rip_status::ok;
}

rip_status op_matrix(rip_context* ctx, ps_object*) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    float v[6];
    RETURN_IF_FAILED(numbers(ctx, v, 6));
    // Tm replaces the line matrix, whereas Td and T* build on it.
    start_line(state->text_object, {v[0], v[1], v[2], v[3], v[4], v[5]});
    return rip_status::ok;
}

rip_status op_next_line(rip_context* ctx, ps_object*) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!state)
        return rip_status::invalidcontext;
    pdf_text_next_line(*state);
    return rip_status::ok;
}

} // namespace

// Leading already has its sign, so it is added as it stands.
void pdf_text_next_line(pdf_exec_state& state) { start_line(state.text_object, 0, state.gs->text.leading); }

rip_status pdf_text_end(rip_context* ctx, pdf_exec_state& state) {
    state.text_object.clip = {};
    // The text matrix stays: strings that follow without a new BT go on from here, as in other renderers.
    if (!state.in_text())
        return rip_status::ok;
    // This is read before the flags are cleared, since pdf_end_mark_group has to know whether the
    // strings shared a group.
    bool grouped = state.flags & exec_text_group;
    // Both flags go first, so the text object counts as ended even if closing the group fails.
    state.flags &= ~(exec_in_text | exec_text_group);
    RETURN_IF_FAILED(pdf_end_mark_group(ctx, state, grouped));
    return accepted(pdf_op_notify(ctx, state, "ET"_n));
}

// The third column is the variant that op_number and op_move read to tell apart the operators they
// share.
const operator_row pdf_text_operators[] = {
    {"BT", op_begin_text},
    {"ET", op_end_text},
    {"Tc", op_number, character_spacing},
    {"TL", op_number, leading},
    {"Tw", op_number, word_spacing},
    {"Tz", op_number, scale},
    {"Ts", op_number, rise},
    {"Tr", op_render_mode},
    {"Td", op_move, 0},
    {"TD", op_move, 1},
    {"Tm", op_matrix},
    {"T*", op_next_line},
    {},
};

} // namespace rip
