// Runs programs as if they were operators written in C++.
#include "rip/kernel/guard.h"

#include "rip/kernel/dict.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>

namespace rip {

stack_state ps_note_stacks(const rip_context* ctx, int own_operands) {
    return {ps_operand_count(ctx) - own_operands, ctx->dstack.count, ctx->vm_mode};
}

void ps_restore_stacks(rip_context* ctx, const stack_state& before, std::span<const ps_value> own_operands) {
    while (ps_operand_count(ctx) > before.below)
        ps_pop(ctx);
    while (ctx->dstack.count > before.dictionaries && !failed(ps_dstack_pop(ctx))) {
    }
    if (ctx->vm_mode != before.vm_mode)
        static_cast<void>(ps_setglobal(ctx, before.vm_mode != 0));
    if (!failed(ps_ostack_reserve(ctx, static_cast<int>(own_operands.size()))))
        for (ps_value v : own_operands)
            *++ctx->op = ps_ref(v);
}

namespace {

// The colour operators take the most operands, one for each ink. A job's stack may be very deep.
constexpr int most_operands = 64;

// start    -> running    `stopped` runs the program
// running  -> finished   it has ended, or the error is raised again
enum class guard_stage : int { start, running, finished };

struct guard_frame {
    ps_holder program;
    ps_owner<ps_array*> operands; // all that the program may take
    stack_state before;
    guard_stage stage;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        if (stage == guard_stage::start) {
            stage = guard_stage::running;
            const rip_status status = ps_push_ref(ctx, program.get());
            return failed(status) ? ps_value(status) : ps_dict_get(ctx->systemdict, "stopped"_n);
        }
        if (stage == guard_stage::finished)
            return rip_status::ok;
        stage = guard_stage::finished;
        const bool has_stopped = ps_has_operands(ctx, 1) && *ctx->op == ps_true;
        if (ps_has_operands(ctx, 1))
            ps_pop(ctx);
        if (!has_stopped)
            return rip_status::ok;
        ps_restore_stacks(ctx, before, {operands->items, operands->length});
        if (ps_dict_get(ctx->error_state, "newerror"_n) != ps_true) // a plain `stop`
            return ps_dict_get(ctx->systemdict, "stop"_n);
        // The handler has run for this error, so that only its second half is due.
        rip_status status = ps_push_ref(ctx, ps_dict_get(ctx->error_state, "command"_n));
        if (!failed(status))
            status = ps_push_ref(ctx, ps_dict_get(ctx->error_state, "errorname"_n));
        return failed(status) ? ps_value(status) : ps_dict_get(ctx->systemdict, ".error"_n);
    }

    bool survives_restore(rip_context* ctx) const {
        return vm_object_survives_restore(ctx, program.get()) && vm_object_survives_restore(ctx, operands.get());
    }
};

// count name program .guarded -: runs the program of that name, which takes at least `count` operands
rip_status op_guarded(rip_context* ctx, ps_object*) {
    int32_t count;
    if (!ps_has_operands(ctx, 3))
        return rip_status::stackunderflow;
    if (!ps_get_int(ctx->op[-2], &count) || !ps_is_procedure(*ctx->op))
        return rip_status::typecheck;
    const ps_value name = ctx->op[-1];
    const ps_holder program(ctx, *ctx->op--);
    ps_pop(ctx, 2);
    if (!ps_has_operands(ctx, count)) {
        ctx->error_object = name;
        return rip_status::stackunderflow;
    }
    return ps_exec_guarded(ctx, program.get());
}

rip_status run_written(rip_context* ctx, ps_object* self) {
    return ps_exec(ctx, static_cast<ps_operator*>(self)->data);
}

// name procedure .operator operator: makes an operator of the procedure. `bind` only knows operators, so that a job's
// own procedure of that name may call this one.
rip_status op_operator(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    if (!ctx->op[-1].is_name() || !ps_is_procedure(*ctx->op))
        return rip_status::typecheck;
    ps_operator* made = ps_operator_make(ctx, ctx->op[-1].literal(), run_written, -1, ps_ref(*ctx->op));
    if (!made)
        return rip_status::VMerror;
    ps_pop(ctx, 2);
    return ps_push(ctx, made);
}

} // namespace

rip_status ps_exec_guarded(rip_context* ctx, ps_value program) {
    const int count = std::min(ps_operand_count(ctx), most_operands);
    ps_owner operands(ctx, ps_array_new(ctx, static_cast<size_t>(count), 0));
    if (!operands)
        return rip_status::VMerror;
    for (int i = 0; i < count; ++i)
        operands->items[i] = ps_ref(ctx->op[i - count + 1]);
    auto* frame = ps_push_frame<guard_frame>(ctx, 0, "exec"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->program = ps_share(ctx, program);
    frame->operands = std::move(operands);
    frame->before = ps_note_stacks(ctx, count);
    return rip_status::again;
}

const operator_row guard_operators[] = {{".guarded", op_guarded}, {".operator", op_operator}, {}};

} // namespace rip
