// Operators that read and set the graphics state, save and restore it, and keep it in gstate objects; and their
// counterparts in PDF content.
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {

// ----- dashes

void gs_dash_release(rip_context* ctx, dash_record* dash) {
    // The record and its lengths are one block, so the last holder frees both with this one call.
    if (--dash->refs == 0)
        mem_free(ctx, dash);
}

// The new record is built and checked in full before the state is touched, so an error leaves the
// current dash in force. An empty array leaves `dash` null, which means an unbroken line, and the
// given offset is then dropped.
rip_status gs_setdash(rip_context* ctx, ps_value lengths, float offset) {
    if (!ps_is_array(lengths))
        return rip_status::typecheck;
    const auto* array = lengths.as<ps_array>();
    dash_record* dash = nullptr;
    if (array->length) {
        dash = static_cast<dash_record*>(mem_calloc(ctx, sizeof(dash_record) + array->length * sizeof(float)));
        if (!dash)
            return rip_status::VMerror;
        dash->refs = 1;
        dash->count = static_cast<int32_t>(array->length);
        float sum = 0;
        rip_status status = rip_status::ok;
        for (uint32_t i = 0; i < array->length && status == rip_status::ok; ++i) {
            // The test is written as a negation so that a NaN, which fails any comparison, is
            // refused along with negative lengths. A zero length passes. The loop stops at the
            // first bad element, and the sum doesn't matter after that.
            if (!ps_get_float(array->items[i], &dash->lengths[i]))
                status = rip_status::typecheck;
            else if (!(dash->lengths[i] >= 0))
                status = rip_status::rangecheck;
            sum += dash->lengths[i];
        }
        // The sum divides the offset below, so it must not be zero: [0 0] is a rangecheck. It is
        // tested doubled because an odd number of lengths doubles the period, which has to stay
        // finite too.
        if (status == rip_status::ok && !(sum > 0 && std::isfinite(sum * 2) && std::isfinite(offset)))
            status = rip_status::rangecheck;
        if (status != rip_status::ok) {
            mem_free(ctx, dash);
            return status;
        }
        // Only negative offsets are brought into the pattern: `currentdash` gives others back as they were.
        const float period = array->length % 2 ? sum * 2 : sum;
        // With an odd count, dashes and gaps change places on the second pass, so the pattern
        // repeats after two passes. For [3] and an offset of -4 the period is 6; fmod leaves -4,
        // and adding 6 gives 2.
        if (offset < 0)
            offset = std::fmod(offset, period);
        // The result of fmod has the sign of its first argument, so it lies above -period and one
        // addition is enough. A negative multiple of the period has become zero and isn't moved.
        if (offset < 0)
            offset += period;
        dash->offset = offset;
    }
    gstate* gs = ctx->gs;
    // The state gives up its old record only here, where nothing can fail any more.
    if (gs->dash)
        gs_dash_release(ctx, gs->dash);
    gs->dash = dash;
    // Serial 0 stands for no dash. Any other dash gets a new serial, even if its lengths equal
    // those of the one before.
    gs->dash_serial = dash ? ctx->graphics->next_dash_serial++ : 0;
    return rip_status::ok;
}

namespace {

// ----- numbers and flags

enum number {
    number_width,
    number_miter,
    number_flat,
    number_smooth,
};

// The operand stays on the stack until the value has been accepted, so after an error it is still
// there.
rip_status op_set_number(rip_context* ctx, ps_object* self) {
    float v;
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_get_float(*ctx->op, &v))
        return rip_status::typecheck;
    gstate* gs = ctx->gs;
    switch (operator_variant(self)) {
    case number_width:
        // The state holds half the width, and the sign is dropped: -3 is stored as 1.5, and
        // `currentlinewidth` gives 3.
        gs->half_line_width = std::fabs(v) * 0.5F;
        break;
    case number_miter:
        // PDF files do have limits below 1. They bevel every corner, as 1 does.
        if (!(v >= 1) && !(gs->state_flags & state_document_content && ctx->in_pdf_job))
            return rip_status::rangecheck;
        // A limit of 0.5 that PDF content was allowed to give is stored as 1, so the state's limit
        // is never below 1.
        gs->miter_limit = std::max(1.0F, v);
        break;
    case number_flat:
        // Values out of range are moved to the nearest bound without an error, so 0 becomes 0.2
        // and is read back as such.
        gs->flatness = std::clamp(v, 0.2F, 100.0F);
        break;
    default:
        gs->smoothness = std::clamp(v, 0.001F, 1.0F);
        break;
    }
    // This works from the state, so it has to come after the new value is stored.
    gs_stroke_margin(gs);
    ps_pop(ctx);
    return rip_status::ok;
}

rip_status op_current_number(rip_context* ctx, ps_object* self) {
    const gstate* gs = ctx->gs;
    switch (operator_variant(self)) {
    case number_width:
        return ps_push(ctx, ps_value::of_real(gs->half_line_width * 2));
    case number_miter:
        return ps_push(ctx, ps_value::of_real(gs->miter_limit));
    case number_flat:
        return ps_push(ctx, ps_value::of_real(gs->flatness));
    default:
        return ps_push(ctx, ps_value::of_real(gs->smoothness));
    }
}

// The variant is the shift of the two bits: 4 cap, 6 join.
rip_status op_set_line_style(rip_context* ctx, ps_object* self) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_int())
        return rip_status::typecheck;
    const int64_t style = ctx->op->integer();
    // The field has two bits, and 3 would fit but names no style. A negative number must not get
    // as far as the shift, where its high bits would set other flags.
    if (style < 0 || style > 2)
        return rip_status::rangecheck;
    gstate* gs = ctx->gs;
    const int shift = operator_variant(self);
    // The old two bits are cleared before the new ones are put in. For join style 2 the shift is
    // 6: the mask clears 0xC0 and 0x80 is set.
    gs->paint_flags = (gs->paint_flags & ~(3U << shift)) | static_cast<uint32_t>(style) << shift;
    gs_stroke_margin(gs);
    ps_pop(ctx);
    return rip_status::ok;
}

// Some producers write all numbers with decimals, as in 1.0 J.
rip_status op_pdf_line_style(rip_context* ctx, ps_object* self) {
    int32_t whole;
    // The operand is replaced on the stack itself, since op_set_line_style reads it from there. A
    // real that has no exact integer stays as it is and gets the typecheck of that function.
    if (ctx->params.repair_broken_pdf && ps_has_operands(ctx, 1) && ctx->op->is_real() &&
        ps_get_int_exact(*ctx->op, &whole))
        *ctx->op = ps_value::of_int(whole);
    return op_set_line_style(ctx, self);
}

rip_status op_current_line_style(rip_context* ctx, ps_object* self) {
    // The shift binds tighter than the mask, so this takes the two bits that op_set_line_style
    // stored.
    return ps_push(ctx, ps_value::of_int(ctx->gs->paint_flags >> operator_variant(self) & 3));
}

rip_status op_setstrokeadjust(rip_context* ctx, ps_object*) {
    bool on;
    RETURN_IF_FAILED(ps_pop_bool(ctx, on));
    gstate* gs = ctx->gs;
    gs->paint_flags = on ? gs->paint_flags | paint_stroke_adjust : gs->paint_flags & ~paint_stroke_adjust;
    return rip_status::ok;
}

rip_status op_currentstrokeadjust(rip_context* ctx, ps_object*) {
    return ps_push(ctx, ps_value::of_bool(ctx->gs->stroke_adjust()));
}

rip_status op_setdash(rip_context* ctx, ps_object*) {
    // Only an empty stack is an underflow here. A single operand, whatever it is, gets a typecheck
    // from the next test.
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    float offset;
    if (!ps_has_operands(ctx, 2) || !ps_is_array(ctx->op[-1]) || !ps_get_float(*ctx->op, &offset))
        return rip_status::typecheck;
    const rip_status status = gs_setdash(ctx, ctx->op[-1], offset);
    // Both operands stay on the stack if gs_setdash refuses them.
    if (status == rip_status::ok)
        ps_pop(ctx, 2);
    return status;
}

rip_status op_currentdash(rip_context* ctx, ps_object*) {
    // Room for both results is made first, because they are stored below without a check of the
    // stack's limit.
    if (rip_status status = ps_ostack_reserve(ctx, 2); status != rip_status::ok)
        return status;
    const dash_record* dash = ctx->gs->dash;
    // The program gets a new array each time, so writing to it doesn't change the dash in force.
    // Without a dash it is empty and the offset is 0.
    ps_array* array = ps_array_new(ctx, dash ? static_cast<size_t>(dash->count) : 0, ctx->vm_mode);
    if (!array)
        return rip_status::VMerror;
    for (uint32_t i = 0; i < array->length; ++i)
        array->items[i] = ps_value::of_real(dash->lengths[i]);
    *++ctx->op = array;
    *++ctx->op = dash ? ps_value::of_real(dash->offset) : ps_value::of_int(0);
    return rip_status::ok;
}

// ----- gsave and its family

enum state_operation { do_gsave, do_grestore, do_grestoreall, do_setgstate };

rip_status setgstate(rip_context* ctx);

// This has the form of a state_step, so that it can be called at once or later from an
// event_frame.
rip_status run_operation(rip_context* ctx, int operation) {
    rip_status status;
    switch (operation) {
    case do_gsave:
        status = gs_push(ctx);
        break;
    case do_grestore:
        status = gs_pop(ctx);
        break;
    case do_grestoreall:
        status = gs_grestore(ctx, true);
        break;
    default:
        status = setgstate(ctx);
        break;
    }
    return accepted(status);
}

// Devices that ask for it hear of the operation before and after.
struct event_frame {
    state_step* step;
    int32_t operation, event;
    int32_t stage;

    // Each call does one stage and asks to be called again, until the fourth ends the frame. The
    // stage is advanced before its work is done, so no stage is run twice. A failure is returned
    // at once, and the stages after it are left out: if the step fails, the second event isn't
    // sent.
    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        switch (stage++) {
        case 0:
            return then(send_gstate_event(ctx, event + event_before));
        case 1:
            return then(step(ctx, operation));
        case 2:
            return then(send_gstate_event(ctx, event));
        default:
            return rip_status::ok;
        }
    }
    // Any status that isn't a failure becomes `again`, which keeps the frame running.
    static ps_value then(rip_status status) { return failed(status) ? status : rip_status::again; }
};

rip_status op_state(rip_context* ctx, ps_object* self) {
    // Both tables are indexed by state_operation and must keep its order. The two kinds of restore
    // send the same event.
    static constexpr state_event events[] = {event_save, event_restore, event_restore, event_replace};
    static constexpr ps_value markers[] = {"gsave"_n, "grestore"_n, "grestoreall"_n, "setgstate"_n};
    const int operation = operator_variant(self);
    return gs_run_with_events(ctx, events[operation], markers[operation], run_operation, operation);
}

rip_status op_clipsave(rip_context* ctx, ps_object*) { return gs_clipsave_core(ctx); }
rip_status op_cliprestore(rip_context* ctx, ps_object*) { return gs_cliprestore_core(ctx); }

rip_status op_initgraphics(rip_context* ctx, ps_object*) {
    gstate* gs = ctx->gs;
    if (rip_status status = gs_newpath(ctx); status != rip_status::ok)
        return status;
    // A state without a page device gets the identity matrix.
    gs_set_ctm_of(ctx, gs, gs->page_device ? gs->page_device->default_matrix : identity_matrix);
    // This status may be something other than ok without being a failure, so it is kept and
    // returned at the end, unless setting the colour has a status of its own to tell.
    const rip_status clip = gs_initclip(ctx);
    if (failed(clip))
        return clip;
    // Cap and join go back to style 0. The other paint flags, such as stroke adjustment, and the
    // flatness and smoothness are left alone.
    gs->paint_flags &= ~(paint_line_cap | paint_line_join);
    // Half of the initial line width of 1.
    gs->half_line_width = 0.5F;
    gs->miter_limit = 10;
    gs_stroke_margin(gs);
    // The field is cleared before the record is released, so the state never points to a freed
    // dash.
    if (gs->dash)
        gs_dash_release(ctx, std::exchange(gs->dash, nullptr));
    gs->dash_serial = 0;
    const rip_status colour = upcalls.set_initial_gray(ctx, gs->colour, gs->overprint(), gs->overprint_mode());
    return colour == rip_status::ok ? clip : colour;
}

// ----- gstate objects

// The record of an object after a change of the whole state: private, and without the tables that only the current
// state uses.
rip_status settle(rip_context* ctx, ps_gstate* object) {
    gstate* record = object->record;
    // install_gstate allocates new tables when a state that it has installed comes without them.
    if (record->params)
        gs_free(ctx, std::exchange(record->params, nullptr));
    // The record came from a copy of another state. It must not lead into that state's chain of
    // saved ones, nor pass for it by its serial.
    record->saved = nullptr;
    record->owner = object;
    record->serial = gs_new_serial(ctx);
    // The old path is replaced only when the copy exists. If there is no memory for it, the object
    // already has its new record, with the path that gs_copy gave it.
    ps_owner path = path_copy(ctx, record->path, false);
    if (!path)
        return rip_status::VMerror;
    ps_replace(ctx, record->path, std::move(path));
    return rip_status::ok;
}

// The copy is made in a new record, and the object changes hands only when that and the
// preparation for writing have succeeded. Until then a failure leaves the object with its old
// record.
rip_status fill_object(rip_context* ctx, const gstate* source, ps_gstate* object) {
    auto* record = mem_new<gstate>(ctx);
    if (!record)
        return rip_status::VMerror;
    if (rip_status status = gs_copy(ctx, source, record, object->global(), true, reason_setgstate, nullptr);
        status != rip_status::ok) {
        // A failed copy needs just its block freed. Once gs_copy has succeeded, the record must go
        // through gs_free_saved, as below.
        mem_free(ctx, record);
        return status;
    }
    if (rip_status status = vm_gstate_prepare_write(ctx, object); failed(status)) {
        gs_free_saved(ctx, record);
        return status;
    }
    // An object that op_gstate has just made has no record yet.
    if (object->record)
        gs_free_saved(ctx, object->record);
    object->record = record;
    return settle(ctx, object);
}

rip_status op_gstate(rip_context* ctx, ps_object*) {
    // The stack is checked before the object is made, so that a full stack costs no copy of the
    // state.
    if (rip_status status = ps_ostack_reserve(ctx, 1); status != rip_status::ok)
        return status;
    ps_owner object(ctx, vm_new<ps_gstate>(ctx, type_gstate, ctx->vm_mode));
    if (!object)
        return rip_status::VMerror;
    RETURN_IF_FAILED(fill_object(ctx, ctx->gs, object));
    return ps_push(ctx, object.release());
}

rip_status op_currentgstate(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_object(type_gstate))
        return rip_status::typecheck;
    if (!ctx->op->object()->writable())
        return rip_status::invalidaccess;
    // The object isn't popped, as it is also the operator's result.
    return fill_object(ctx, ctx->gs, ctx->op->as<ps_gstate>());
}

// It takes a plain ps_object so that leave_page_device can call it back. setgstate has checked the
// type and that there is a record.
rip_status install_gstate(rip_context* ctx, ps_object* object) {
    gstate* gs = ctx->gs;
    const rip_status status =
        gs_copy(ctx, static_cast<ps_gstate*>(object)->record, gs, false, false, reason_setgstate, nullptr);
    if (failed(status))
        return status;
    // Records of gstate objects have no tables of their own, since settle takes them away. The
    // current state can't do without, so it gets new ones here, and its transfer defaults are then
    // updated.
    if (!gs->params) {
        gs->params = gs_alloc(ctx, 0);
        if (!gs->params)
            return rip_status::VMerror;
        gs->params_serial = gs->params->serial;
        gs_transfer_default_update(ctx, gs);
    }
    return status;
}

rip_status setgstate(rip_context* ctx) {
    gstate* gs = ctx->gs;
    if (gs->device_flags & dev_no_transfer)
        return rip_status::undefined;
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    // An object that was never filled has no record and counts as the wrong type.
    if (!ctx->op->is_object(type_gstate) || !ctx->op->as<ps_gstate>()->record)
        return rip_status::typecheck;
    auto* object = ctx->op->as<ps_gstate>();
    const gstate* target = object->record;
    // If the current device has a page and the new state belongs to another page dictionary, that
    // page device has to be left first, and install_gstate is handed over to be run as part of
    // that. Otherwise the state is installed directly.
    const rip_status status = gs->device_flags & dev_has_page && target->page_dict != gs->page_dict
                                  ? upcalls.leave_page_device(ctx, install_gstate, object, *target)
                                  : install_gstate(ctx, object);
    // The object stays on the stack while its record is being copied, and after a failure.
    if (!failed(status))
        ps_pop(ctx);
    return status;
}

} // namespace

rip_status gs_run_with_events(rip_context* ctx, int32_t event, ps_value marker, state_step* step, int32_t operation) {
    // Without a device that wants events, the step runs here and its status is the result.
    // Otherwise it has not run yet when this returns `again`, so a caller must not count on its
    // effect.
    if (!ctx->gs || !(ctx->gs->device_flags & dev_gstate_events))
        return step(ctx, operation);
    auto* frame = ps_push_frame<event_frame>(ctx, 0, marker);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->step = step;
    frame->operation = operation;
    frame->event = event;
    return rip_status::again;
}

rip_status gs_object_copy(rip_context* ctx, ps_gstate* source, ps_gstate* target) {
    if (!source->record)
        return rip_status::typecheck;
    // Copying an object to itself is left out, as it would only replace the record by an equal
    // one. The target needs no record beforehand.
    return source == target ? rip_status::ok : fill_object(ctx, source->record, target);
}

// The third value is the variant that operator_variant returns: a `number`, a bit shift or a
// state_operation, depending on the function in the row. The empty row ends the table.
const operator_row gstate_operators[] = {
    {"setlinewidth", op_set_number, number_width},
    {"setmiterlimit", op_set_number, number_miter},
    {"setflat", op_set_number, number_flat},
    {"setsmoothness", op_set_number, number_smooth},
    {"currentlinewidth", op_current_number, number_width},
    {"currentmiterlimit", op_current_number, number_miter},
    {"currentflat", op_current_number, number_flat},
    {"currentsmoothness", op_current_number, number_smooth},
    {"setlinecap", op_set_line_style, 4},
    {"setlinejoin", op_set_line_style, 6},
    {"currentlinecap", op_current_line_style, 4},
    {"currentlinejoin", op_current_line_style, 6},
    {"setstrokeadjust", op_setstrokeadjust},
    {"currentstrokeadjust", op_currentstrokeadjust},
    {"setdash", op_setdash},
    {"currentdash", op_currentdash},
    {"gsave", op_state, do_gsave},
    {"grestore", op_state, do_grestore},
    {"grestoreall", op_state, do_grestoreall},
    {"setgstate", op_state, do_setgstate},
    {"clipsave", op_clipsave},
    {"cliprestore", op_cliprestore},
    {"initgraphics", op_initgraphics},
    {"gstate", op_gstate},
    {"currentgstate", op_currentgstate},
    {},
};

// These share the functions above. Just the two line styles have their own entry, which lets whole
// reals through.
const operator_row gstate_pdf_operators[] = {
    {"w", op_set_number, number_width},
    {"M", op_set_number, number_miter},
    {"J", op_pdf_line_style, 4},
    {"j", op_pdf_line_style, 6},
    {"d", op_setdash},
    {},
};

} // namespace rip
