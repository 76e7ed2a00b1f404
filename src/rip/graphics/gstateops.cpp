// Operators that read and set the graphics state, save and restore it, and keep it in gstate objects; and their
// counterparts in PDF content.
#include "rip/colour/cms.h"
#include "rip/colour/screens.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {

// ----- dashes

void gs_dash_release(rip_context* ctx, dash_record* dash) {
    if (--dash->refs == 0)
        mem_free(ctx, dash);
}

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
            if (!ps_get_float(array->items[i], &dash->lengths[i]))
                status = rip_status::typecheck;
            else if (!(dash->lengths[i] >= 0))
                status = rip_status::rangecheck;
            sum += dash->lengths[i];
        }
        if (status == rip_status::ok && !(sum > 0 && std::isfinite(sum * 2) && std::isfinite(offset)))
            status = rip_status::rangecheck;
        if (status != rip_status::ok) {
            mem_free(ctx, dash);
            return status;
        }
        // Only negative offsets are brought into the pattern: `currentdash` gives others back as they were.
        const float period = array->length % 2 ? sum * 2 : sum;
        if (offset < 0)
            offset = std::fmod(offset, period);
        if (offset < 0)
            offset += period;
        dash->offset = offset;
    }
    gstate* gs = ctx->gs;
    if (gs->dash)
        gs_dash_release(ctx, gs->dash);
    gs->dash = dash;
    gs->dash_serial = dash ? ctx->graphics->next_dash_serial++ : 0;
    return rip_status::ok;
}

// ----- overprint

bool gs_colorant_count_matches(rip_context* ctx, int32_t profile) {
    if (profile <= 0)
        return true;
    profile_query query{0, 0, -1};
    static_cast<void>(dev_control(ctx, control::output_profile_cmyk, &query));
    return query.index == profile;
}

namespace {

constexpr uint16_t no_ink = level_full_light, untouched = level_unpainted;

bool paints_nothing(const colour_record& colour) {
    const auto none = [](const uint16_t* level, int n) {
        return std::all_of(level, level + n, [](uint16_t v) { return v >= no_ink; });
    };
    if (colour.flags & cspace_devicen)
        return none(colour.dn_levels, colour.dn_count);
    if (colour.flags & cspace_separation)
        return colour.tint() == 0;
    const uint32_t family = colour.flags & 0xFF;
    return (family == cspace_cmyk || family == cspace_rgb || family == cspace_gray) &&
           none(colour.levels, static_cast<int>(family));
}

} // namespace

// `derived` has a level for each process plate, where `untouched` leaves the plate as it is and `no_ink` erases it.
// Under overprint, a DeviceN colour or the separation of a process ink leaves the plates alone that it doesn't name.
// Overprint mode 1 also leaves those alone of which a CMYK colour has no ink. Without overprint every plate is painted,
// so what an earlier call has left alone becomes `no_ink` again.
void gs_overprint_setup(rip_context* ctx, colour_record& colour, bool overprint, bool mode) {
    const bool separating = ctx->params.simulate_overprint;
    if (separating && !ctx->overprint_simulated)
        return;
    mode = mode && ctx->gs->process_models & model_cmyk;
    if (overprint && ctx->params.white_knockout && paints_nothing(colour))
        overprint = false;

    uint16_t* const code = colour.derived + colorant_cyan; // of cyan, magenta, yellow, black
    const uint16_t* const value = colour.levels;
    const uint32_t family = colour.flags & cspace_ncomps;
    const bool is_cmyk = family == cspace_cmyk;
    const auto replace = [code](uint16_t from, uint16_t to) {
        for (int i = 0; i < 4; ++i)
            if (code[i] == from)
                code[i] = to;
    };

    if (colour.flags & cspace_devicen && !colour.dn_not_rendered) {
        std::fill_n(colour.derived, process_colorant_count, overprint ? untouched : no_ink);
        for (int i = 0; i < colour.dn_count; ++i) {
            const process_colorant colorant = colorant_process_index(colour.dn_names[i]);
            if (colorant < 0)
                continue;
            colour.derived[colorant] = colour.dn_levels_out[i];
            if (colorant == colorant_black && (family == cspace_gray || colour.dn_count == 1))
                colour.derived[colorant_gray] = colour.dn_levels_out[i];
        }
        return;
    }

    if (colour.flags & (cspace_devicen | cspace_indexed)) {
        if (!is_cmyk || (overprint && !mode))
            return;
        if (overprint) {
            if (colour.flags & cspace_devicen) {
                for (int i = 0; i < colour.dn_count; ++i)
                    if (colorant_process_index(colour.dn_names[i]) >= 0)
                        return;
            } else if (!gs_colorant_count_matches(ctx, colour.icc_index)) {
                return;
            }
            for (int i = 0; i < 4; ++i)
                if (value[i] == no_ink)
                    code[i] = untouched;
        } else {
            for (int i = 0; i < 4; ++i)
                if (value[i] >= no_ink)
                    code[i] = no_ink;
        }
        return;
    }

    const bool separation = colour.flags & cspace_separation;
    if (!is_cmyk && !(family == cspace_gray && separating && !separation))
        return;
    const process_colorant own = separation ? colorant_process_index(colour.colorant) : colorant_other;
    const bool own_ink =
        own >= colorant_cyan && own <= colorant_yellow && colour_colorant_renderable(ctx, colour.colorant);
    if ((mode && gs_colorant_count_matches(ctx, colour.icc_index)) || own_ink) {
        if (overprint) {
            for (int i = 0; i < 4; ++i)
                if (code[i] == no_ink && colorant_cyan + i != own)
                    code[i] = untouched;
            return;
        }
        if (!separating) {
            for (int i = 0; i < 4; ++i)
                if (value[i] == no_ink)
                    code[i] = no_ink;
            return;
        }
    }
    replace(untouched, no_ink);
}

rip_status gs_set_overprint(rip_context* ctx, bool overprint, bool mode) {
    gstate* gs = ctx->gs;
    gs->set_overprint(overprint, mode);
    if (gs->colour.is_pattern() || gs->device_flags & dev_no_transfer) {
        gs_overprint_setup(ctx, gs->colour, overprint, mode);
        return dev_fwd_slot1_current(ctx, reason_setup);
    }
    // The levels of the inks that were left alone have to be found again, through their transfer functions.
    RETURN_IF_FAILED(dev_fwd_slot1_current(ctx, reason_setup));
    return colour_derive_again(ctx, gs->colour, overprint, mode);
}

namespace {

rip_status set_overprint(rip_context* ctx, uint32_t bit, bool on) {
    gstate* gs = ctx->gs;
    if (((gs->paint_flags & bit) != 0) == on)
        return rip_status::ok;
    const bool overprint = bit == paint_overprint ? on : gs->overprint();
    return gs_set_overprint(ctx, overprint, bit == paint_overprint_mode ? on : gs->overprint_mode());
}

// ----- numbers and flags

enum number {
    number_width,
    number_miter,
    number_flat,
    number_smooth,
};

rip_status op_set_number(rip_context* ctx, ps_object* self) {
    float v;
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_get_float(*ctx->op, &v))
        return rip_status::typecheck;
    gstate* gs = ctx->gs;
    switch (operator_variant(self)) {
    case number_width:
        gs->half_line_width = std::fabs(v) * 0.5F;
        break;
    case number_miter:
        // PDF files do have limits below 1. They bevel every corner, as 1 does.
        if (!(v >= 1) && !(gs->state_flags & state_document_content && ctx->in_pdf_job))
            return rip_status::rangecheck;
        gs->miter_limit = std::max(1.0F, v);
        break;
    case number_flat:
        gs->flatness = std::clamp(v, 0.2F, 100.0F);
        break;
    default:
        gs->smoothness = std::clamp(v, 0.001F, 1.0F);
        break;
    }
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
    if (style < 0 || style > 2)
        return rip_status::rangecheck;
    gstate* gs = ctx->gs;
    const int shift = operator_variant(self);
    gs->paint_flags = (gs->paint_flags & ~(3U << shift)) | static_cast<uint32_t>(style) << shift;
    gs_stroke_margin(gs);
    ps_pop(ctx);
    return rip_status::ok;
}

// Some producers write all numbers with decimals, as in 1.0 J.
rip_status op_pdf_line_style(rip_context* ctx, ps_object* self) {
    int32_t whole;
    if (ctx->params.repair_broken_pdf && ps_has_operands(ctx, 1) && ctx->op->is_real() &&
        ps_get_int_exact(*ctx->op, &whole))
        *ctx->op = ps_value::of_int(whole);
    return op_set_line_style(ctx, self);
}

rip_status op_current_line_style(rip_context* ctx, ps_object* self) {
    return ps_push(ctx, ps_value::of_int(ctx->gs->paint_flags >> operator_variant(self) & 3));
}

rip_status op_set_flag(rip_context* ctx, ps_object* self) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_bool())
        return rip_status::typecheck;
    const bool on = ctx->op->is_true();
    ps_pop(ctx);
    gstate* gs = ctx->gs;
    const auto bit = static_cast<uint32_t>(operator_variant(self));
    if (bit == paint_stroke_adjust) {
        gs->paint_flags = on ? gs->paint_flags | bit : gs->paint_flags & ~bit;
        return rip_status::ok;
    }
    if (bit == paint_overprint && gs->procedure_use & 0x1)
        gs->procedure_use |= 0x2;
    return set_overprint(ctx, bit, on);
}

rip_status op_current_flag(rip_context* ctx, ps_object* self) {
    return ps_push(ctx, ps_value::of_bool(ctx->gs->paint_flags & static_cast<uint32_t>(operator_variant(self))));
}

rip_status op_setdash(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    float offset;
    if (!ps_has_operands(ctx, 2) || !ps_is_array(ctx->op[-1]) || !ps_get_float(*ctx->op, &offset))
        return rip_status::typecheck;
    const rip_status status = gs_setdash(ctx, ctx->op[-1], offset);
    if (status == rip_status::ok)
        ps_pop(ctx, 2);
    return status;
}

rip_status op_currentdash(rip_context* ctx, ps_object*) {
    if (rip_status status = ps_ostack_reserve(ctx, 2); status != rip_status::ok)
        return status;
    const dash_record* dash = ctx->gs->dash;
    ps_array* array = ps_array_new(ctx, dash ? static_cast<size_t>(dash->count) : 0, ctx->vm_mode);
    if (!array)
        return rip_status::VMerror;
    for (uint32_t i = 0; i < array->length; ++i)
        array->items[i] = ps_value::of_real(dash->lengths[i]);
    *++ctx->op = array;
    *++ctx->op = dash ? ps_value::of_real(dash->offset) : ps_value::of_int(0);
    return rip_status::ok;
}

// ----- transfer functions

// The procedure as it is kept: ps_no_value for null and empty ones. A status when it is none.
ps_value classify_procedure(ps_value v) {
    if (v.is_null() || (ps_is_array(v) && v.as<ps_array>()->length == 0))
        return ps_no_value;
    return ps_is_procedure(v) ? v : ps_value(rip_status::typecheck);
}

constexpr uint32_t transfer_tables = 0x1FF000;

rip_status use_new_procedures(rip_context* ctx, uint32_t tables) {
    gstate* gs = ctx->gs;
    if (tables == transfer_tables)
        gs->state_flags |= state_spots_use_first_transfer;
    if (rip_status status = gs_params_invalidate(ctx, gs, tables); status != rip_status::ok)
        return status;
    ++ctx->colour->transfers_set;
    return colour_chain_setup(ctx);
}

rip_status set_procedures(rip_context* ctx, int operands, std::span<ps_value* const> targets, uint32_t tables) {
    gstate* gs = ctx->gs;
    if (gs->device_flags & dev_no_transfer)
        return rip_status::undefined;
    if (!ps_has_operands(ctx, operands))
        return rip_status::stackunderflow;
    ps_value procedure[4];
    for (int i = 0; i < operands; ++i) {
        procedure[i] = classify_procedure(ctx->op[i + 1 - operands]);
        if (procedure[i].is_error())
            return procedure[i].status();
    }
    for (size_t i = 0; i < targets.size(); ++i)
        ps_replace(ctx, *targets[i], ps_ref(procedure[operands == 1 ? 0 : i]));
    const rip_status status = use_new_procedures(ctx, tables);
    if (!failed(status))
        ps_pop(ctx, operands);
    return status;
}

rip_status op_settransfer(rip_context* ctx, ps_object* self) {
    gstate* gs = ctx->gs;
    ps_value* const all[] = {&gs->transfer[0], &gs->transfer[1], &gs->transfer[2], &gs->transfer[3]};
    return set_procedures(ctx, operator_variant(self), all, transfer_tables);
}

enum gray_procedure { transfer_procedure, generation_procedure, removal_procedure };

ps_value& procedure_of(gstate* gs, int which) {
    if (which == transfer_procedure)
        return gs->transfer[3];
    return which == generation_procedure ? gs->black_generation : gs->undercolor_removal;
}

rip_status op_set_black(rip_context* ctx, ps_object* self) {
    const int which = operator_variant(self);
    ps_value* const target[] = {&procedure_of(ctx->gs, which)};
    return set_procedures(ctx, 1, target,
                          1U << (which == generation_procedure ? param_black_generation : param_undercolor_removal));
}

// A new reference; "none" reads back as {}.
ps_value readable_procedure(rip_context* ctx, ps_value v) {
    if (!(v == ps_no_value))
        return ps_ref(v);
    ps_array* empty = ps_array_new(ctx, 0, ctx->vm_mode);
    if (!empty)
        return rip_status::VMerror;
    empty->attributes |= attr_exec | attr_procedure;
    return empty;
}

rip_status push_procedures(rip_context* ctx, std::span<const ps_value> procedures) {
    if (rip_status status = ps_ostack_reserve(ctx, static_cast<int>(procedures.size())); status != rip_status::ok)
        return status;
    ps_value made[4];
    for (size_t i = 0; i < procedures.size(); ++i) {
        made[i] = readable_procedure(ctx, procedures[i]);
        if (made[i].is_error()) {
            while (i-- > 0)
                ps_unref(ctx, made[i]);
            return rip_status::VMerror;
        }
    }
    for (size_t i = 0; i < procedures.size(); ++i)
        *++ctx->op = made[i];
    return rip_status::ok;
}

rip_status op_current_procedure(rip_context* ctx, ps_object* self) {
    return push_procedures(ctx, {&procedure_of(ctx->gs, operator_variant(self)), 1});
}
rip_status op_currentcolortransfer(rip_context* ctx, ps_object*) { return push_procedures(ctx, ctx->gs->transfer); }

// ----- gsave and its family

enum state_operation { do_gsave, do_grestore, do_grestoreall, do_setgstate };

rip_status setgstate(rip_context* ctx);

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

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        switch (stage++) {
        case 0:
            return then(dev_gstate_event_current(ctx, event + event_before));
        case 1:
            return then(step(ctx, operation));
        case 2:
            return then(dev_gstate_event_current(ctx, event));
        default:
            return rip_status::ok;
        }
    }
    static ps_value then(rip_status status) { return failed(status) ? status : rip_status::again; }
    static bool cleanup(cont_frame&, cleanup_reason) { return true; }
};

rip_status op_state(rip_context* ctx, ps_object* self) {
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
    gs_set_ctm_of(ctx, gs, gs->page_device ? gs->page_device->default_matrix : identity_matrix);
    const rip_status clip = gs_initclip(ctx);
    if (failed(clip))
        return clip;
    gs->paint_flags &= ~(paint_line_cap | paint_line_join);
    gs->half_line_width = 0.5F;
    gs->miter_limit = 10;
    gs_stroke_margin(gs);
    if (gs->dash)
        gs_dash_release(ctx, std::exchange(gs->dash, nullptr));
    gs->dash_serial = 0;
    const rip_status colour = colour_set_initial_gray(ctx, gs->colour, gs->overprint(), gs->overprint_mode());
    return colour == rip_status::ok ? clip : colour;
}

// ----- gstate objects

// The record of an object after a change of the whole state: private, and without the tables that only the current
// state uses.
rip_status settle(rip_context* ctx, ps_gstate* object) {
    gstate* record = object->record;
    if (record->params)
        gs_free(ctx, std::exchange(record->params, nullptr));
    record->saved = nullptr;
    record->owner = object;
    record->serial = gs_new_serial(ctx);
    rip_path* path = path_copy(ctx, record->path, false);
    if (!path)
        return rip_status::VMerror;
    ps_unref(ctx, record->path);
    record->path = path;
    return rip_status::ok;
}

rip_status fill_object(rip_context* ctx, const gstate* source, ps_gstate* object) {
    auto* record = mem_new<gstate>(ctx);
    if (!record)
        return rip_status::VMerror;
    if (rip_status status = gs_copy(ctx, source, record, object->global(), true, reason_setgstate, nullptr);
        status != rip_status::ok) {
        mem_free(ctx, record);
        return status;
    }
    if (rip_status status = vm_gstate_prepare_write(ctx, object); failed(status)) {
        gs_free_saved(ctx, record);
        return status;
    }
    if (object->record)
        gs_free_saved(ctx, object->record);
    object->record = record;
    return settle(ctx, object);
}

rip_status op_gstate(rip_context* ctx, ps_object*) {
    if (rip_status status = ps_ostack_reserve(ctx, 1); status != rip_status::ok)
        return status;
    auto* object = vm_new<ps_gstate>(ctx, type_gstate, ctx->vm_mode);
    if (!object)
        return rip_status::VMerror;
    if (rip_status status = fill_object(ctx, ctx->gs, object); status != rip_status::ok) {
        ps_unref(ctx, object);
        return status;
    }
    return ps_push(ctx, object);
}

rip_status op_currentgstate(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_object(type_gstate))
        return rip_status::typecheck;
    if (!ctx->op->object()->writable())
        return rip_status::invalidaccess;
    return fill_object(ctx, ctx->gs, ctx->op->as<ps_gstate>());
}

rip_status install_gstate(rip_context* ctx, ps_object* object) {
    gstate* gs = ctx->gs;
    const rip_status status =
        gs_copy(ctx, static_cast<ps_gstate*>(object)->record, gs, false, false, reason_setgstate, nullptr);
    if (failed(status))
        return status;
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
    if (!ctx->op->is_object(type_gstate) || !ctx->op->as<ps_gstate>()->record)
        return rip_status::typecheck;
    auto* object = ctx->op->as<ps_gstate>();
    const gstate* target = object->record;
    const rip_status status = gs->device_flags & dev_has_page && target->page_dict != gs->page_dict
                                  ? pd_change(ctx, install_gstate, object, true, pd_page_pending(*gs, *target))
                                  : install_gstate(ctx, object);
    if (!failed(status))
        ps_pop(ctx);
    return status;
}

} // namespace

rip_status gs_run_with_events(rip_context* ctx, int32_t event, ps_value marker, state_step* step, int32_t operation) {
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

rip_status gs_put_transfers(rip_context* ctx, const std::array<ps_value, 4>& procedures) {
    gstate* gs = ctx->gs;
    if (gs->transfer == procedures || gs->device_flags & dev_no_transfer)
        return rip_status::ok;
    for (size_t i = 0; i < procedures.size(); ++i)
        ps_replace(ctx, gs->transfer[i], ps_ref(procedures[i]));
    return use_new_procedures(ctx, transfer_tables);
}

rip_status gs_object_copy(rip_context* ctx, ps_gstate* source, ps_gstate* target) {
    if (!source->record)
        return rip_status::typecheck;
    return source == target ? rip_status::ok : fill_object(ctx, source->record, target);
}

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
    {"setstrokeadjust", op_set_flag, paint_stroke_adjust},
    {"setoverprint", op_set_flag, paint_overprint},
    {"setoverprintmode", op_set_flag, paint_overprint_mode},
    {"currentstrokeadjust", op_current_flag, paint_stroke_adjust},
    {"currentoverprint", op_current_flag, paint_overprint},
    {"currentoverprintmode", op_current_flag, paint_overprint_mode},
    {"setdash", op_setdash},
    {"currentdash", op_currentdash},
    {"settransfer", op_settransfer, 1},
    {"setcolortransfer", op_settransfer, 4},
    {"currenttransfer", op_current_procedure, transfer_procedure},
    {"currentblackgeneration", op_current_procedure, generation_procedure},
    {"currentundercolorremoval", op_current_procedure, removal_procedure},
    {"currentcolortransfer", op_currentcolortransfer},
    {"setblackgeneration", op_set_black, generation_procedure},
    {"setundercolorremoval", op_set_black, removal_procedure},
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

const operator_row gstate_pdf_operators[] = {
    {"w", op_set_number, number_width},
    {"M", op_set_number, number_miter},
    {"J", op_pdf_line_style, 4},
    {"j", op_pdf_line_style, 6},
    {"d", op_setdash},
    {},
};

} // namespace rip
