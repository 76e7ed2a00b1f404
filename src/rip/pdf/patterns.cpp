// Patterns are made when content first paints with them. Each lies in the space of the stream that names it, whatever
// has been done to the CTM since, so every stream has its own.
#include "rip/colour/colour.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/patterns/patterns.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <utility>

namespace rip {
namespace {

// What writers leave out has an obvious meaning.
rip_status complete_tiling(rip_context* ctx, pdf_document* doc, ps_dict* dict) {
    // A type that is missing, isn't an integer or lies outside its range becomes 1. TilingType may
    // go up to 3 and PaintType up to 2, so a PaintType of 3 turns into 1.
    const std::pair<ps_value, int32_t> types[] = {{"TilingType"_n, 3}, {"PaintType"_n, 2}};
    for (const auto& [key, last] : types)
        if (const ps_value given = ps_dict_get(dict, key);
            !given.is_int() || given.integer() < 1 || given.integer() > last)
            RETURN_IF_FAILED(ps_dict_give(ctx, dict, key, ps_value::of_int(1)));
    float box[4];
    // Nothing can stand in for a missing box, and the usual steps are computed from it, so this
    // fails even when repairing.
    if (!pdf_get_numbers(ctx, doc, ps_dict_get(dict, "BBox"_n), box))
        return rip_status::typecheck;
    // A missing or zero step becomes the size of the box, which lays the cells edge to edge: BBox
    // [0 0 10 20] gives an XStep of 10 and a YStep of 20.
    const std::pair<ps_value, float> steps[] = {{"XStep"_n, box[2] - box[0]}, {"YStep"_n, box[3] - box[1]}};
    for (const auto& [key, usual] : steps)
        if (float step; !ps_get_float(ps_dict_get(dict, key), &step) || step == 0)
            RETURN_IF_FAILED(ps_dict_give(ctx, dict, key, ps_value::of_real(usual)));
    return rip_status::ok;
}

// Fills the dictionary that makepattern wants.
rip_status describe(rip_context* ctx, pdf_exec_state& state, ps_value pattern, ps_dict* dict) {
    pdf_document* doc = state.document;
    // Everything below changes this copy, so the pattern's own dictionary stays as the document
    // gave it.
    RETURN_IF_FAILED(ps_dict_copy_into(ctx, pdf_dict_of(pattern), dict));
    pdf_dict_complete(ctx, doc, dict,
                      {"PatternType"_n, "XStep"_n, "YStep"_n, "BBox"_n, "Matrix"_n, "TilingType"_n, "PaintType"_n});
    int32_t type;
    if (!ps_get_int(ps_dict_get(dict, "PatternType"_n), &type))
        return rip_status::typecheck;
    if (type == 2) {
        // The prepared shading is shared through the document's cache. pdf_shading_in_content then
        // gives either that one or a copy in this content's default colour space.
        const ps_holder shading(ctx, pdf_shading_prepare(ctx, state, ps_dict_get(dict, "Shading"_n)));
        if (!ps_is_dict(shading.get()))
            return shading.get() == ps_no_value ? rip_status::undefined : shading.get().status();
        return ps_dict_give(ctx, dict, "Shading"_n, pdf_shading_in_content(ctx, state, shading.get().as<ps_dict>()));
    }
    if (type != 1 || !pdf_is_stream(pattern))
        return rip_status::typecheck;
    auto* stream = pattern.as<pdf_stream>();
    // A cell whose content leads back to the same stream would nest without end.
    if (pdf_runs_itself(ctx, state, *stream))
        return rip_status::limitcheck;
    if (ctx->params.repair_broken_pdf)
        RETURN_IF_FAILED(complete_tiling(ctx, doc, dict));
    const ps_value resources = pdf_dict_resolve_in_place(ctx, doc, dict, "Resources"_n);
    return ps_dict_give(ctx, dict, "PaintProc"_n, pdf_form_paintproc_new(ctx, doc, stream, resources, ps_null, true));
}

// The name of the pattern lies on the operand stack.
struct make_pattern_frame {
    pdf_exec_state* state;
    ps_holder description, instance;
    // It is set to the following step before the current one starts. A step that returns something
    // other than ok ends this call of run, and the next call goes on from there.
    enum : uint8_t { begin, make, finish } next;
    bool was_in_cell;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        if (next == begin) {
            next = make;
            if (rip_status status = begin_state(ctx); status != rip_status::ok)
                return status;
        }
        if (next == make) {
            next = finish;
            if (rip_status status = make_instance(ctx); status != rip_status::ok)
                return status;
        }
        state->sent_any = false; // What the cell has sent went into its list.
        // This undoes the gs_push of begin_state before the result is judged, so a cell that
        // yields no dictionary gives back the graphics state too.
        RETURN_IF_FAILED(gs_pop(ctx));
        if (!ps_is_dict(instance))
            return rip_status::typecheck;
        // The name is still on top of the operand stack here and serves as the key, so the
        // instance may replace it only afterwards.
        RETURN_IF_FAILED(ps_dict_give(ctx, state->patterns.get().as<ps_dict>(), *ctx->op, ps_ref(instance)));
        *ctx->op = ps_ref(instance);
        return rip_status::ok;
    }
    ~make_pattern_frame() {
        // The flag goes back when the frame goes away, also after an error, so it can't stay set
        // for the content that follows.
        if (state)
            state->gs->in_cell = was_in_cell;
    }

private:
    // A cell begins with the graphics state that the stream began with.
    rip_status begin_state(rip_context* ctx) {
        state->gs->in_cell = true;
        state->sent_any = false; // The cell's list hasn't been told anything yet.
        RETURN_IF_FAILED(gs_push(ctx));
        pdf_plain_lines(ctx);
        // Overprint is turned off after gs_push, so the outer setting comes back with gs_pop.
        if (ctx->gs->overprint()) {
            ctx->gs->set_overprint(false, false);
            RETURN_IF_FAILED(accepted(send_overprint(ctx, reason_setup)));
        }
        return gs_put_transfers(ctx, state->pattern_transfer);
    }
    rip_status make_instance(rip_context* ctx) {
        auto* dict = description.get().as<ps_dict>();
        // The space starts from pattern_ctm, not from the CTM in force. Without a Matrix of six
        // numbers it stays just that.
        rip_matrix space = state->pattern_ctm;
        if (float m[6]; ps_get_float_array(ps_dict_get(dict, "Matrix"_n), m, 6))
            mtx_concat(space, {m[0], m[1], m[2], m[3], m[4], m[5]}, space);
        gs_set_ctm(ctx, space);
        return pattern_make(ctx, dict, ps_no_value, instance);
    }
};

} // namespace

// Expects the pattern's name on top of the operand stack and puts the made pattern in its place.
// With ok this has already happened; with `again` the pushed frame does it when the exec loop runs
// it.
rip_status pdf_pattern_find(rip_context* ctx, pdf_exec_state& state) {
    const vm_mode_guard mode(ctx, 0);
    if (!state.patterns) {
        ps_dict* none = ps_dict_new(ctx, 4, 0);
        if (!none)
            return rip_status::VMerror;
        state.patterns = {ctx, none};
    }
    const ps_value name = *ctx->op;
    if (const ps_value known = ps_dict_get(state.patterns.get().as<ps_dict>(), name); known != ps_no_value) {
        *ctx->op = ps_ref(known);
        return rip_status::ok;
    }
    const ps_value named = pdf_resource_lookup(state.resources, resource_category::pattern, name);
    const ps_holder pattern(ctx, pdf_resolve(ctx, state.document, named));
    if (!pdf_dict_of(pattern.get()))
        return pattern.get() == ps_no_value ? rip_status::undefined : rip_status::typecheck;
    ps_dict* dict = ps_dict_new(ctx, 12, 0);
    if (!dict)
        return rip_status::VMerror;
    ps_holder held(ctx, dict);
    // The description is finished before the frame is pushed, so an error here leaves no frame
    // behind.
    RETURN_IF_FAILED(describe(ctx, state, pattern.get(), dict));
    auto* frame = ps_push_frame<make_pattern_frame>(ctx, 0, "@PDFopexec"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    // The frame keeps a pointer, so the state must outlive it.
    frame->state = &state;
    // This must be read before the frame first runs, as begin_state sets the flag.
    frame->was_in_cell = state.gs->in_cell;
    frame->description = std::move(held);
    return rip_status::again;
}

} // namespace rip
