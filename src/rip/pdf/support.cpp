// Small things that several operators need.
#include "rip/kernel/scanner.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <string>
#include <utility>

namespace rip {

// Sets the line state with which a PDF page begins: width 1, kept as its half, miter limit 10,
// butt caps, mitred joins and no dash.
void pdf_plain_lines(rip_context* ctx) {
    gstate* gs = ctx->gs;
    gs->half_line_width = 0.5F;
    gs->miter_limit = 10;
    gs->paint_flags &= ~uint32_t{paint_line_cap | paint_line_join};
    // Devices that write the page have it drawn later, like any page of a PDF file, whose lines begin without
    // adjustment.
    if (ctx->distiller || gs->device_flags & dev_keeps_geometry)
        gs->paint_flags &= ~uint32_t{paint_stroke_adjust};
    // The field is emptied before the release, so the graphics state doesn't point to a dash that
    // is gone.
    if (gs->dash)
        gs_dash_release(ctx, std::exchange(gs->dash, nullptr));
    gs->dash_serial = 0;
    // Comes last, when the width, limit and flags have their new values.
    gs_stroke_margin(gs);
}

// Refuses only if both hold: a text object is open and the strict flag is set. Otherwise the
// operator may go on.
rip_status pdf_refuse_in_text(rip_context* ctx, const pdf_exec_state& state, std::string_view what) {
    if (!state.in_text() || !(state.flags & exec_strict_text))
        return rip_status::ok;
    rip_tell(ctx, "Error: " + std::string(what) + " encountered within a text object ");
    return rip_status::invalidcontext;
}

// The operand stays on the stack, so the caller pops it once its own work has succeeded.
rip_status pdf_named_resource(const rip_context* ctx, const pdf_exec_state& state, resource_category category,
                              ps_value& found) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_name())
        return rip_status::typecheck;
    found = pdf_resource_lookup(state.resources, category, *ctx->op);
    return found == ps_no_value ? rip_status::undefined : rip_status::ok;
}

// The context and the scanner both hold these settings and must change together.
void pdf_set_syntax(rip_context* ctx, bool ignore_dos_chars, uint8_t object_format) {
    ctx->params.ignore_dos_chars = ignore_dos_chars;
    ctx->object_format = object_format;
    scanner_set_mode(ctx, ignore_dos_chars, object_format);
}

// A box may name any two opposite corners: [200 300 0 0] is clipped as 0 0 200 300. The graphics
// state is clipped first, and the device is told only if that changed something.
rip_status pdf_clip_to_box(rip_context* ctx, const float (&box)[4]) {
    ps_owner<rip_path*> path;
    RETURN_IF_FAILED(path_make_rect(ctx, ctx->gs->ctm, std::min(box[0], box[2]), std::min(box[1], box[3]),
                                    std::max(box[0], box[2]), std::max(box[1], box[3]), path));
    const rip_status status = gs_clip_with_path(ctx, path, fill_rule::nonzero);
    if (status == rip_status::handled) // it takes nothing away
        return rip_status::ok;
    return failed(status) ? status : accepted(send_clip_path(ctx, path, fill_rule::nonzero));
}

} // namespace rip
