// Control operators: each loop is a frame that hands its procedure to the exec loop, once for every round.
#include "rip/kernel/exec.h"

#include "rip/kernel/dict.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/scanner.h"

#include <algorithm>
#include <cmath>

namespace rip {

// Runs the PostScript operators that execute, branch and loop, and those that report the execution
// stack. The conditionals pass the chosen operand straight to ps_exec. The loops check their
// operands, push a frame, move the operands into it and return `again`; from then on the frame's
// run() answers with the procedure for another round, or with ok when the loop is done. A frame
// owns what it took from the operand stack: cleanup() releases it, except when a restore merely
// asks whether those objects would survive.
static bool survives(rip_context* ctx, ps_value a, ps_value b = rip_status::ok) {
    return vm_object_survives_restore(ctx, a) && vm_object_survives_restore(ctx, b);
}

// ----- exec, if, ifelse

rip_status psop_exec(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    // The reference moves from the stack to v, so the object stays alive while it runs, even if
    // the code clears the stack.
    ps_value v = *ctx->op--;
    int below = ps_operand_count(ctx);
    rip_status status = ps_exec(ctx, v);
    // Puts the stack back for the error handler. With 5 operands at the start, `below` is 4; if
    // the failed code leaves 6, two are popped and v makes it 5 again. If it leaves fewer than 4,
    // nothing is popped. Statuses from input_wait on leave the stack alone.
    if (failed(status) && status < rip_status::input_wait) {
        ps_pop(ctx, std::max(ps_operand_count(ctx) - below, 0));
        if (v.is_object() && v.object()->attributes & attr_operator)
            ctx->error_object = v;
        else
            *++ctx->op = ps_ref(v); // its slot is still there
    }
    // Drops the reference taken off the stack; the copy pushed back above has its own.
    ps_unref(ctx, v);
    return status;
}

// Executes the procedure `chosen` (0: none) after the n operands are gone.
static rip_status exec_instead(rip_context* ctx, int n, ps_value chosen) {
    // op_if passes an ok status for a false condition, and that counts as zero here.
    if (!chosen) {
        ps_pop(ctx, n);
        return rip_status::ok;
    }
    // With n = 3 this is the slot two below the top.
    ps_value* first = ctx->op - n + 1;
    ps_value operands[3];
    std::copy_n(first, n, operands);
    // Lowers the stack without releasing anything, since `operands` now holds the references.
    // `chosen` is one of them, so they may go only after ps_exec has returned.
    ctx->op -= n;
    rip_status status = ps_exec(ctx, chosen);
    for (int i = 0; i < n; ++i)
        ps_unref(ctx, operands[i]);
    return status;
}

static rip_status op_if(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    if (!ctx->op[-1].is_bool())
        return rip_status::typecheck;
    // The condition lies under the procedure.
    return exec_instead(ctx, 2, ctx->op[-1].is_true() ? *ctx->op : ps_value(rip_status::ok));
}

static rip_status op_ifelse(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 3))
        return rip_status::stackunderflow;
    if (!ctx->op[-2].is_bool())
        return rip_status::typecheck;
    // In `true {a} {b} ifelse` the condition is op[-2], {a} is op[-1] and {b} is the top.
    return exec_instead(ctx, 3, ctx->op[-2].is_true() ? ctx->op[-1] : *ctx->op);
}

// ----- loops

struct loop_frame {
    ps_value procedure;

    // Never answers ok, so this loop has no end of its own: something else has to remove the
    // frame.
    ps_value run(cont_frame&) const { return procedure; }
    bool cleanup(cont_frame& frame, cleanup_reason reason) const {
        // A restore only asks here; the procedure must keep its reference, as the frame may go on.
        if (reason == cleanup_reason::restore)
            return survives(frame.ctx, procedure);
        ps_unref(frame.ctx, procedure);
        return true;
    }
};

static rip_status op_loop(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_procedure(*ctx->op))
        return rip_status::typecheck;
    // The frame comes before the operand is taken, so that on execstackoverflow the operand stack
    // is still as it was.
    auto* loop = ps_push_frame<loop_frame>(ctx, frame_loop, "@loop"_n);
    if (!loop)
        return rip_status::execstackoverflow;
    // Moves the stack's reference into the frame, so the count of references stays the same.
    loop->procedure = *ctx->op--;
    return rip_status::again;
}

struct repeat_frame : loop_frame {
    int64_t left;

    // With `left` at 3 the procedure is returned for 3, 2 and 1; the test at 0 ends the loop.
    ps_value run(cont_frame&) { return left-- > 0 ? procedure : ps_value(rip_status::ok); }
};

static rip_status op_repeat(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    int64_t count;
    if (!ps_get_int64_exact(ctx->op[-1], &count))
        return rip_status::typecheck;
    if (count < 0)
        return rip_status::rangecheck;
    // Nothing to run, so no frame is needed.
    if (count == 0) {
        ps_pop(ctx, 2);
        return rip_status::ok;
    }
    auto* loop = ps_push_frame<repeat_frame>(ctx, frame_loop, "@repeat"_n);
    if (!loop)
        return rip_status::execstackoverflow;
    loop->procedure = *ctx->op--;
    loop->left = count;
    ps_pop(ctx);
    return rip_status::again;
}

struct integer_for_frame : loop_frame {
    int64_t value, increment, limit;
    bool overflowed;

    ps_value run(cont_frame& frame) {
        // The limit itself is included: 1 2 6 gives 1, 3 and 5, and 7 ends the loop. An increment
        // of 0 takes the downward test, so it goes on without end if the value starts at or above
        // the limit.
        if (overflowed || (increment > 0 ? value > limit : value < limit))
            return rip_status::ok;
        ps_value control = ps_make_int(frame.ctx, value);
        if (control.is_error())
            return control;
        // The sum wraps on overflow, and a wrapped value could pass the limit test again. With a
        // limit of INT64_MAX and an increment of 1, the flag ends the loop after INT64_MAX itself
        // has been pushed.
        overflowed = __builtin_add_overflow(value, increment, &value);
        rip_status error = ps_push(frame.ctx, control);
        return failed(error) ? ps_value(error) : procedure;
    }
};

struct real_for_frame : loop_frame {
    float value, increment, limit;

    ps_value run(cont_frame& frame) {
        if (increment > 0 ? value > limit : value < limit)
            return rip_status::ok;
        float now = value;
        // Rounding errors add up in single precision. For 0 0.1 1 the tenth sum is slightly above
        // 1, so the loop runs ten times and never pushes 1.
        value += increment;
        rip_status error = ps_push(frame.ctx, ps_value::of_real(now));
        return failed(error) ? ps_value(error) : procedure;
    }
};

static rip_status op_for(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 4))
        return rip_status::stackunderflow;
    ps_value* first = ctx->op - 3;
    if (!first[0].is_number() || !first[1].is_number() || !first[2].is_number())
        return rip_status::typecheck;
    // One real among the three makes the whole loop count in reals.
    if (is_integer(first[0]) && is_integer(first[1]) && is_integer(first[2])) {
        auto* loop = ps_push_frame<integer_for_frame>(ctx, frame_loop, "@for"_n);
        if (!loop)
            return rip_status::execstackoverflow;
        ps_get_int64(ctx, first[0], &loop->value);
        ps_get_int64(ctx, first[1], &loop->increment);
        ps_get_int64(ctx, first[2], &loop->limit);
        loop->procedure = *ctx->op--;
    } else {
        auto* loop = ps_push_frame<real_for_frame>(ctx, frame_loop, "@for"_n);
        if (!loop)
            return rip_status::execstackoverflow;
        loop->value = ps_number_to_float(first[0]);
        loop->increment = ps_number_to_float(first[1]);
        loop->limit = ps_number_to_float(first[2]);
        loop->procedure = *ctx->op--;
    }
    // The procedure has moved into the frame, so these are the three numbers, which were read
    // before being released.
    ps_pop(ctx, 3);
    return rip_status::again;
}

struct forall_frame : loop_frame {
    ps_value object;
    // The next index of an array or string; for a dictionary the next slot of its table, used or
    // not.
    uint32_t position;

    ps_value run(cont_frame& frame);
    bool cleanup(cont_frame& frame, cleanup_reason reason) const {
        if (reason == cleanup_reason::restore)
            return survives(frame.ctx, procedure, object);
        // Only the object is released here; the base class releases the procedure.
        ps_unref(frame.ctx, object);
        return loop_frame::cleanup(frame, reason);
    }
};

ps_value forall_frame::run(cont_frame& frame) {
    rip_context* ctx = frame.ctx;
    rip_status error = rip_status::ok;
    if (ps_is_array(object)) {
        auto* array = object.as<ps_array>();
        if (position >= array->length)
            return rip_status::ok;
        error = ps_push_ref(ctx, array->items[position++]);
    } else if (ps_is_string(object)) {
        auto* string = object.as<ps_string>();
        if (position >= string->length)
            return rip_status::ok;
        error = ps_push(ctx, ps_value::of_int(string->bytes[position++]));
    } else {
        auto* dict = object.as<ps_dict>();
        // Skips free and removed slots. Slots run from 0 to mask, so with a mask of 7 the end is
        // at 8. Table and mask are read anew each round, because the procedure may store into the
        // dictionary and have its table replaced.
        while (position <= dict->mask && !dict->entries[position].used())
            ++position;
        if (position > dict->mask)
            return rip_status::ok;
        // Room for both comes first, so that key and value are pushed together or not at all.
        error = ps_ostack_reserve(ctx, 2);
        if (!failed(error)) {
            const dict_entry& entry = dict->entries[position++];
            *++ctx->op = ps_ref(entry.key);
            *++ctx->op = ps_ref(entry.value);
        }
    }
    return failed(error) ? ps_value(error) : procedure;
}

// Takes whatever is neither array nor string for a dictionary, so the caller must check the type
// first.
static uint32_t element_count(ps_value object) {
    if (ps_is_array(object))
        return object.as<ps_array>()->length;
    return ps_is_string(object) ? object.as<ps_string>()->length : object.as<ps_dict>()->count;
}

static rip_status op_forall(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    ps_value object = ctx->op[-1];
    if (!ps_is_array(object) && !ps_is_string(object) && !ps_is_dict(object))
        return rip_status::typecheck;
    if (!object.object()->readable())
        return rip_status::invalidaccess;
    if (element_count(object) == 0) {
        ps_pop(ctx, 2);
        return rip_status::ok;
    }
    auto* loop = ps_push_frame<forall_frame>(ctx, frame_loop, "@forall"_n);
    if (!loop)
        return rip_status::execstackoverflow;
    loop->procedure = *ctx->op--;
    loop->object = *ctx->op--;
    return rip_status::again;
}

// ----- execstack

// What a frame executes, with a reference.
static ps_value frame_object(rip_context* ctx, cont_frame* frame) {
    if (frame->flags & frame_procedure) {
        ps_array* procedure = frame->as<procedure_frame>().procedure;
        return procedure ? ps_ref(ps_value(procedure)) : frame->marker;
    }
    // Frames that hold neither a procedure nor tokens, such as the loops above, show up as their
    // marker.
    if (!(frame->flags & frame_tokens))
        return frame->marker;
    auto& local = frame->as<token_frame>();
    if (!local.string)
        return ps_ref(local.file);
    auto* string = local.string.as<ps_string>();
    // The unread part of the string is what its file still has available: with a length of 10 and
    // 4 bytes left, the tail starts at 6.
    auto rest = static_cast<size_t>(std::clamp<int64_t>(ps_as_file(local.file)->body->avail, 0, string->length));
    ps_string* tail = ps_string_subrange(ctx, string, string->length - rest, rest);
    return tail ? ps_value(tail) : ps_value(rip_status::VMerror);
}

static rip_status op_execstack(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_array(*ctx->op))
        return rip_status::typecheck;
    auto* array = ctx->op->as<ps_array>();
    if (!array->writable())
        return rip_status::invalidaccess;
    if (array->length < ctx->frame_count)
        return rip_status::rangecheck;
    // Has to come before the first change to the items.
    if (rip_status error = vm_array_prepare_write(ctx, array); failed(error))
        return error;
    uint32_t i = ctx->frame_count;
    // Goes from the top frame down and fills from the back, so the bottom frame lands at index 0.
    // With 3 frames the top one goes to items[2].
    for (cont_frame* frame = ctx->exec_top; frame && i; frame = frame->next) {
        ps_value object = frame_object(ctx, frame);
        if (object.is_error())
            return object.status();
        ps_unref(ctx, std::exchange(array->items[--i], object));
    }
    // The result covers just the filled part; later items of the operand keep their values.
    ps_array* part = ps_array_subrange(ctx, array, 0, ctx->frame_count);
    if (!part)
        return rip_status::VMerror;
    *ctx->op = part;
    ps_unref(ctx, array);
    return rip_status::ok;
}

static rip_status op_countexecstack(rip_context* ctx, ps_object*) {
    return ps_push(ctx, ps_value::of_int(ctx->frame_count));
}

const operator_row control_operators[] = {
    {"exec", psop_exec},
    {"if", op_if},
    {"ifelse", op_ifelse},
    {"loop", op_loop},
    {"repeat", op_repeat},
    {"for", op_for},
    {"forall", op_forall},
    {"execstack", op_execstack},
    {"countexecstack", op_countexecstack},
    {},
};

} // namespace rip
