// Going on after damage. Under RepairBrokenPDF one bad object costs that object, not the page: the operator that met
// it is undone, the loss is told, and the content goes on with the next one.
#include "rip/graphics/gstate.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <string>

namespace rip {
namespace {

constexpr rip_loss loss_object{"image or form is damaged or missing and was left out",
                               "images or forms are damaged or missing and were left out"};
constexpr rip_loss loss_shading{"shading is damaged or missing and was left out",
                                "shadings are damaged or missing and were left out"};
constexpr rip_loss loss_text{"piece of text is damaged and was left out",
                             "pieces of text are damaged and were left out"};
constexpr rip_loss loss_colour{"colour or pattern is damaged or missing and was ignored",
                               "colours or patterns are damaged or missing and were ignored"};
constexpr rip_loss loss_cycle{"A form, pattern or character draws itself; the repetition was left out", nullptr};

const rip_loss& loss_of_operator(std::string_view name) {
    const auto is = [name](auto... names) { return ((name == names) || ...); };
    if (is("Do", "ID"))
        return loss_object;
    if (is("sh"))
        return loss_shading;
    if (is("Tj", "TJ", "'", "\""))
        return loss_text;
    if (is("cs", "CS", "sc", "SC", "scn", "SCN", "g", "G", "rg", "RG", "k", "K"))
        return loss_colour;
    return is("gs") ? loss_setting : loss_command;
}

} // namespace

bool pdf_is_tolerated(const rip_context* ctx, rip_status status) {
    if (status == rip_status::invalidfont && ctx->params.block_font_fallback)
        return false;
    // Forms that are nested too deeply for the exec stack aren't damaged: nobody may leave them out and go on.
    return ctx->params.repair_broken_pdf && failed(status) && status < rip_status::input_wait &&
           status != rip_status::VMerror && status != rip_status::interrupt && status != rip_status::timeout &&
           status != rip_status::execstackoverflow;
}

rip_status pdf_tolerate(rip_context* ctx, rip_status status, const rip_loss& loss) {
    if (!pdf_is_tolerated(ctx, status))
        return status;
    rip_report_loss(ctx, loss);
    return rip_status::ok;
}

rip_status pdf_unwind_to(rip_context* ctx, const pdf_exec_state::stack_marks& marks) {
    ps_pop(ctx, std::max(ps_operand_count(ctx) - marks.operands, 0));
    while (ctx->gs->save_counts > marks.save_counts) {
        saved_kind& kind = ctx->gs->saved->kind;
        if (kind != saved_kind::gsave && kind != saved_kind::replay) // It is somebody else's, such as that of a `save`.
            break;
        kind = saved_kind::gsave;
        if (rip_status status = gs_pop(ctx); status != rip_status::ok)
            return status;
    }
    return rip_status::ok;
}

rip_status pdf_operator_failed(rip_context* ctx, pdf_exec_state& state, ps_value name, rip_status status) {
    if (!pdf_is_tolerated(ctx, status)) {
        ctx->error_object = name;
        return status;
    }
    const std::string_view text = ps_name_chars(ctx, name), reason = ps_name_chars(ctx, ps_error_name(status));
    rip_warn(ctx, "PDF operator " + std::string(text) + " ignored: " + std::string(reason));
    rip_report_loss(ctx, loss_of_operator(text));
    if (state.flags & exec_jpx_mask)
        static_cast<void>(pdf_tell_masked_image(ctx, tr_image_step::end));
    state.flags &= ~(exec_takes_matrix | exec_jpx_mask);
    state.image_dict = {};
    if (status = pdf_unwind_to(ctx, state.at_operator); failed(status))
        return status;
    if (text == "ID") {
        ps_pop(ctx, std::max(ps_operand_count(ctx) - state.at_start.operands, 0));
        return pdf_inline_image_skip(ctx, state);
    }
    const bool ends_path = text.size() <= 2 && std::string_view("fFsSbB").find(text[0]) != std::string_view::npos &&
                           (text.size() == 1 || text[1] == '*');
    return ends_path ? gs_newpath(ctx) : rip_status::ok;
}

bool pdf_runs_itself(rip_context* ctx, const pdf_exec_state& state, const pdf_stream& stream) {
    // Forms that all call each other would be drawn in every order. After this many cycles none calls another any more.
    constexpr int32_t most_cycles = 1000;
    bool running = ctx->pdf->cycles >= most_cycles && state.parent;
    for (const pdf_exec_state* outer = &state; outer && !running; outer = outer->parent)
        running = outer->kind != content_kind::page && stream.number > 0 && outer->stream_object == stream.number;
    if (running) {
        ctx->pdf->cycles = std::min(ctx->pdf->cycles + 1, most_cycles);
        rip_report_loss(ctx, loss_cycle);
    }
    return running;
}

} // namespace rip
