// Operators that set and tell transfer functions, black generation and undercolour removal.
#include "rip/colour/colour.h"
#include "rip/colour/operators.h"
#include "rip/colour/screens.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/kernel/vm.h"

#include <array>
#include <span>

namespace rip {
namespace {

// The procedure as it is kept: ps_no_value for null and empty ones. A status when it is none.
ps_value classify_procedure(ps_value v) {
    // The empty test comes first, so a zero-length array counts as none whether or not it would
    // pass as a procedure.
    if (v.is_null() || (ps_is_array(v) && v.as<ps_array>()->length == 0))
        return ps_no_value;
    return ps_is_procedure(v) ? v : ps_value(rip_status::typecheck);
}

// Runs after the new procedures are stored. The tables built from the old ones are invalidated
// before the colour chain is set up again, and a status other than ok from that step leaves both
// the count and the chain alone.
rip_status use_new_procedures(rip_context* ctx, uint32_t tables) {
    gstate* gs = ctx->gs;
    if (tables == transfer_tables)
        gs->state_flags |= state_spots_use_first_transfer;
    if (rip_status status = gs_params_invalidate(ctx, gs, tables); status != rip_status::ok)
        return status;
    ++ctx->colour->transfers_set;
    return colour_chain_setup(ctx);
}

// Common body of the setting operators. The operands are all classified before the first target
// changes, so a typecheck in the last one leaves the graphics state as it was. With more than one
// operand, their number has to match the targets, and four is the limit.
rip_status set_procedures(rip_context* ctx, int operands, std::span<ps_value* const> targets, uint32_t tables) {
    gstate* gs = ctx->gs;
    if (gs->device_flags & dev_no_transfer)
        return rip_status::undefined;
    if (!ps_has_operands(ctx, operands))
        return rip_status::stackunderflow;
    ps_value procedure[4];
    for (int i = 0; i < operands; ++i) {
        // ctx->op is the topmost operand. With four operands, i = 0 reads op[-3] and i = 3 reads
        // op[0], so the deepest one goes to the first target.
        procedure[i] = classify_procedure(ctx->op[i + 1 - operands]);
        if (procedure[i].is_error())
            return procedure[i].status();
    }
    // A single operand is shared out to every target, each with a reference of its own.
    for (size_t i = 0; i < targets.size(); ++i)
        ps_replace(ctx, *targets[i], ps_ref(procedure[operands == 1 ? 0 : i]));
    const rip_status status = use_new_procedures(ctx, tables);
    // A failure leaves the operands on the stack.
    if (!failed(status))
        ps_pop(ctx, operands);
    return status;
}

// The variant is the operand count from the table below: 1 spreads one procedure over the four
// slots, 4 fills them one by one.
rip_status op_settransfer(rip_context* ctx, ps_object* self) {
    gstate* gs = ctx->gs;
    ps_value* const all[] = {&gs->transfer[0], &gs->transfer[1], &gs->transfer[2], &gs->transfer[3]};
    return set_procedures(ctx, operator_variant(self), all, transfer_tables);
}

enum gray_procedure { transfer_procedure, generation_procedure, removal_procedure };

// Gives the slot itself, so a setter can replace what is in it. The gray transfer is the last of
// the four.
ps_value& procedure_of(gstate* gs, int which) {
    if (which == transfer_procedure)
        return gs->transfer[3];
    return which == generation_procedure ? gs->black_generation : gs->undercolor_removal;
}

rip_status op_set_black(rip_context* ctx, ps_object* self) {
    const int which = operator_variant(self);
    // The table sends only generation and removal here, so a choice of two is enough for the
    // parameter bit.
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
    // Without these attributes the program would get a plain array instead of a procedure.
    empty->attributes |= attr_exec | attr_procedure;
    return empty;
}

// The procedures, four at most, are all made before the first is pushed, so a failed allocation
// leaves the stack unchanged and the holders keep those already made.
rip_status push_procedures(rip_context* ctx, std::span<const ps_value> procedures) {
    if (rip_status status = ps_ostack_reserve(ctx, static_cast<int>(procedures.size())); status != rip_status::ok)
        return status;
    std::array<ps_holder, 4> made;
    for (size_t i = 0; i < procedures.size(); ++i) {
        made[i] = {ctx, readable_procedure(ctx, procedures[i])};
        if (made[i].get().is_error())
            return rip_status::VMerror;
    }
    // The first procedure ends up deepest, the order in which setcolortransfer reads them.
    // release() hands each reference over to the stack.
    for (size_t i = 0; i < procedures.size(); ++i)
        *++ctx->op = made[i].release();
    return rip_status::ok;
}

rip_status op_current_procedure(rip_context* ctx, ps_object* self) {
    return push_procedures(ctx, {&procedure_of(ctx->gs, operator_variant(self)), 1});
}
rip_status op_currentcolortransfer(rip_context* ctx, ps_object*) { return push_procedures(ctx, ctx->gs->transfer); }

} // namespace

// Sets the transfers without the operand stack. Equal procedures return early and so spare the
// tables, and a device that takes no transfers gives ok here, where the operators give undefined.
rip_status gs_put_transfers(rip_context* ctx, const std::array<ps_value, 4>& procedures) {
    gstate* gs = ctx->gs;
    if (gs->transfer == procedures || gs->device_flags & dev_no_transfer)
        return rip_status::ok;
    for (size_t i = 0; i < procedures.size(); ++i)
        ps_replace(ctx, gs->transfer[i], ps_ref(procedures[i]));
    return use_new_procedures(ctx, transfer_tables);
}

// The third column is the operand count for op_settransfer and a gray_procedure for the operators
// that share a function by slot.
const operator_row transfer_operators[] = {
    {"settransfer", op_settransfer, 1},
    {"setcolortransfer", op_settransfer, 4},
    {"currenttransfer", op_current_procedure, transfer_procedure},
    {"currentblackgeneration", op_current_procedure, generation_procedure},
    {"currentundercolorremoval", op_current_procedure, removal_procedure},
    {"currentcolortransfer", op_currentcolortransfer},
    {"setblackgeneration", op_set_black, generation_procedure},
    {"setundercolorremoval", op_set_black, removal_procedure},
    {},
};

} // namespace rip
