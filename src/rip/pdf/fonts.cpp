// Fonts of PDF content, and what needs them.
#include "rip/graphics/operators.h"
#include "rip/pdf/operators.h"

namespace rip {

rip_status pdf_fonts_load(rip_context*, pdf_exec_state&, ps_dict*) { return rip_status::ok; }
void pdf_font_cache_purge(rip_context*, pdf_exec_state&) {}

// The engine has no fonts yet: the text is left out, and that is said once for each page.
static rip_status op_left_out(rip_context* ctx, ps_object* self) {
    const int operands = operator_variant(self);
    if (!ps_has_operands(ctx, operands))
        return rip_status::stackunderflow;
    ps_pop(ctx, operands);
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (state && !(state->flags & exec_text_missed)) {
        state->flags |= exec_text_missed;
        constexpr std::string_view text = "%%[ Warning: text is not drawn yet ]%%\n";
        rip_host_message(ctx, text.data(), text.size());
    }
    return rip_status::ok;
}

const operator_row pdf_show_operators[] = {
    {"Tf", op_left_out, 2}, {"Tj", op_left_out, 1}, {"TJ", op_left_out, 1}, {"'", op_left_out, 1},
    {"\"", op_left_out, 3}, {"d0", op_left_out, 2}, {"d1", op_left_out, 6}, {},
};

} // namespace rip
