// The exec loop: runs the frames of the exec stack, executes what they hand back, and turns errors into calls of the
// handlers in errordict.
#include "rip/kernel/exec.h"

#include "rip/kernel/engine.h"
#include "rip/kernel/file.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/names.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace rip {

// ----- the exec stack

// Frames lie one behind the other in segments, the newest one last.
struct exec_segment {
    exec_segment* previous;
    char* end;
};

static constexpr size_t segment_size = size_t{64} * 1024;
static constexpr int steps_per_poll = 64;
static constexpr uint32_t elements_per_step = 4; // in a procedure that is longer than one step

static char* frame_end(cont_frame* frame) { return static_cast<char*>(frame->local()) + frame->local_size; }

[[gnu::noinline]] static bool segment_add(rip_context* ctx, size_t frame_size) {
    size_t size = std::max(segment_size, frame_size + sizeof(exec_segment));
    exec_segment* segment = std::exchange(ctx->exec_spare, nullptr);
    if (segment && static_cast<size_t>(segment->end - reinterpret_cast<char*>(segment)) < size) {
        mem_free(ctx, segment);
        segment = nullptr;
    }
    if (!segment) {
        segment = static_cast<exec_segment*>(mem_alloc(ctx, size));
        if (!segment)
            return false;
        segment->end = reinterpret_cast<char*>(segment) + size;
    }
    segment->previous = ctx->exec_segments;
    ctx->exec_segments = segment;
    ctx->exec_free = reinterpret_cast<char*>(segment + 1);
    return true;
}

[[gnu::noinline]] static void segment_release(rip_context* ctx) {
    exec_segment* segment = ctx->exec_segments;
    ctx->exec_segments = segment->previous;
    if (ctx->exec_spare)
        mem_free(ctx, segment);
    else
        ctx->exec_spare = segment;
}

void exec_stack_free(rip_context* ctx) {
    while (ctx->exec_segments)
        segment_release(ctx);
    mem_free(ctx, std::exchange(ctx->exec_spare, nullptr));
}

// A frame above all others in memory, not yet linked.
static inline cont_frame* frame_place(rip_context* ctx, uint32_t local_size) {
    // While an overflow is handled there may be twice as many.
    uint32_t limit = static_cast<uint32_t>(ctx->params.max_exec_stack) << ctx->limit_lifted;
    if (limit && ctx->frame_count >= limit)
        return nullptr;
    size_t size = sizeof(cont_frame) + local_size;
    uint32_t flags = 0;
    if (!ctx->exec_segments || static_cast<size_t>(ctx->exec_segments->end - ctx->exec_free) < size) {
        if (!segment_add(ctx, size))
            return nullptr;
        flags = frame_segment;
    }
    auto* frame = reinterpret_cast<cont_frame*>(ctx->exec_free);
    ctx->exec_free += size;
    frame->flags = flags;
    frame->local_size = local_size;
    frame->ctx = ctx;
    ++ctx->frame_count;
    ctx->error_object = rip_status::ok;
    return frame;
}

static cont_frame* frame_make(rip_context* ctx, frame_run* run, frame_cleanup* cleanup, uint32_t flags, ps_value marker,
                              size_t local_size) {
    cont_frame* frame = frame_place(ctx, static_cast<uint32_t>((local_size + 7) & ~size_t{7}));
    if (!frame)
        return nullptr;
    frame->run = run;
    frame->cleanup = cleanup;
    frame->flags |= flags;
    frame->marker = marker;
    memset(frame->local(), 0, frame->local_size);
    return frame;
}

cont_frame* ps_push_continuation(rip_context* ctx, frame_run* run, frame_cleanup* cleanup, uint32_t flags,
                                 ps_value marker, size_t local_size) {
    cont_frame* frame = frame_make(ctx, run, cleanup, flags, marker, local_size);
    if (!frame)
        return nullptr;
    frame->next = ctx->exec_top;
    ctx->exec_top = frame;
    return frame;
}

cont_frame* ps_insert_continuation(rip_context* ctx, frame_run* run, frame_cleanup* cleanup, uint32_t flags,
                                   ps_value marker, size_t local_size) {
    cont_frame* frame = frame_make(ctx, run, cleanup, flags | frame_beneath, marker, local_size);
    if (!frame)
        return nullptr;
    cont_frame* top = ctx->exec_top;
    frame->next = top->next;
    top->next = frame;
    top->flags |= frame_covers;
    return frame;
}

// Takes the top frame off; its cleanup has run.
static inline void frame_unlink(rip_context* ctx) {
    cont_frame* frame = ctx->exec_top;
    cont_frame* top = frame->next;
    ctx->exec_top = top;
    --ctx->frame_count;
    ctx->error_object = rip_status::ok;
    if (ctx->limit_lifted && ctx->frame_count < static_cast<uint32_t>(ctx->params.max_exec_stack))
        ctx->limit_lifted = false;
    if (!top)
        return;
    cont_frame* highest = top->flags & frame_covers ? top->next : top;
    ctx->exec_free = frame_end(highest);
    if (frame->flags & (frame_segment | frame_beneath | frame_covers)) {
        char* place = reinterpret_cast<char*>(highest);
        while (place < reinterpret_cast<char*>(ctx->exec_segments) || place >= ctx->exec_segments->end)
            segment_release(ctx);
    }
}

void ps_pop_frame(rip_context* ctx) {
    cont_frame* frame = ctx->exec_top;
    if (frame->cleanup)
        frame->cleanup(frame, cleanup_reason::popped);
    frame_unlink(ctx);
}

// ----- procedures

static bool procedure_cleanup(cont_frame* frame, cleanup_reason reason) {
    auto& running = frame->as<procedure_frame>();
    if (reason == cleanup_reason::restore)
        return !running.procedure || vm_object_survives_restore(frame->ctx, running.procedure);
    ps_unref(frame->ctx, running.procedure);
    return true;
}

// Asks the host now and then, and delivers what it or another thread wants to interrupt. True: a frame was pushed.
[[gnu::noinline]] static bool interrupted(rip_context* ctx) {
    if (ctx->until_poll <= 0) {
        constexpr uint64_t per_step = 20;
        const int steps = steps_per_poll - std::exchange(ctx->until_poll, steps_per_poll);
        rip_host_poll(ctx);
        // A program of one line may run for ever.
        if (failed(rip_spend(ctx, static_cast<uint64_t>(steps) * per_step)))
            rip_interrupt(ctx, rip_status::timeout);
    }
    cont_frame* top = ctx->exec_top;
    if (ctx->pending_interrupt.load(std::memory_order_relaxed) != rip_status::ok)
        ps_deliver_interrupt(ctx);
    return ctx->exec_top != top;
}
static inline bool poll_due(rip_context* ctx) {
    return --ctx->until_poll <= 0 || ctx->pending_interrupt.load(std::memory_order_relaxed) != rip_status::ok;
}

// Starts a procedure that has elements.
static inline rip_status procedure_start(rip_context* ctx, ps_array* procedure) {
    cont_frame* frame = ctx->exec_top;
    if (frame->flags != frame_procedure || frame->as<procedure_frame>().procedure) {
        cont_frame* next = frame;
        frame = frame_place(ctx, sizeof(procedure_frame));
        if (!frame)
            return rip_status::execstackoverflow;
        frame->run = nullptr;
        frame->cleanup = procedure_cleanup;
        frame->flags |= frame_procedure;
        frame->marker = "@arrayexec"_n;
        frame->next = next;
        ctx->exec_top = frame;
    }
    ps_ref(procedure);
    frame->as<procedure_frame>() = {procedure, procedure->begin(), procedure->end()};
    ctx->until_poll -= static_cast<int32_t>(procedure->length / elements_per_step);
    if (poll_due(ctx)) [[unlikely]]
        interrupted(ctx);
    return rip_status::again;
}

// ----- executing one value

static inline rip_status operator_call(rip_context* ctx, ps_object* object) {
    return static_cast<ps_operator*>(object)->run(ctx, object);
}

// A device may know what the dictionaries don't.
[[gnu::noinline]] static rip_status name_undefined(rip_context* ctx, ps_value name) {
    if (const rip_status answer = upcalls.undefined_name(ctx, name.literal()); answer != rip_status::ok)
        return accepted(answer);
    ctx->error_object = name;
    return rip_status::undefined;
}

// Strings and files are read as programs; everything else is an operand.
[[gnu::noinline]] static rip_status object_execute(rip_context* ctx, ps_object* object) {
    if (object->type == type_array && !(object->attributes & (attr_read | attr_write)))
        return rip_status::invalidaccess;
    if (object->attributes & attr_exec) {
        if (object->type == type_string)
            return static_cast<ps_string*>(object)->length ? scan_push_string(ctx, static_cast<ps_string*>(object))
                                                           : rip_status::ok;
        if (object->type == type_file)
            return scan_push_file(ctx, object);
        object->attributes &= ~(attr_exec | attr_procedure);
    }
    return ps_push_ref(ctx, object);
}

// ok: done, and the same frame is on top. Borrows the value, which must live until the call is over. When it fails,
// `offending` is what was executed in the end: the value, or the only element of a procedure.
static inline rip_status execute(rip_context* ctx, ps_value& offending) {
    ps_value v = offending;
    for (;;) {
        if (v.is_exec_name()) {
            const ps_value* value = ps_dstack_lookup(ctx->dstack, v);
            if (!value)
                return name_undefined(ctx, v);
            v = *value;
            if (!v.is_exec_name())
                continue;
        } else if (!v.is_object()) {
            if (v == ps_null.executable())
                return rip_status::ok;
            return ps_push(ctx, v.is_immediate() && v != ps_dict_mark ? v.literal() : v);
        } else {
            ps_object* object = v.object();
            if (object->attributes & attr_operator)
                return operator_call(ctx, object);
            if (!(object->attributes & attr_procedure))
                return object->attributes & attr_exec || !(object->attributes & attr_access)
                           ? object_execute(ctx, object)
                           : ps_push_ref(ctx, v);
            auto* procedure = static_cast<ps_array*>(object);
            if (procedure->length != 1)
                return procedure->length ? procedure_start(ctx, procedure) : rip_status::ok;
            // A single operator or name needs no frame. Neither goes when the procedure does.
            v = procedure->items[0];
            if (v.is_object() && !(v.object()->attributes & attr_operator))
                return procedure_start(ctx, procedure);
            offending = v;
        }
        // A name or procedure may lead back to itself.
        if (poll_due(ctx) && interrupted(ctx)) [[unlikely]]
            return rip_status::again;
    }
}

// An element of a running procedure. The usual kinds are dealt with here, the others by `execute`.
[[gnu::always_inline]] static inline rip_status element_execute(rip_context* ctx, ps_value& v) {
    if (v.is_object()) {
        ps_object* object = v.object();
        if (object->attributes & attr_operator)
            return operator_call(ctx, object);
        if (object->type == type_array || !(object->attributes & attr_exec)) // procedures in procedures are operands
            return ps_push_ref(ctx, v);
    } else if (v.is_exec_name()) {
        const ps_value* value = ps_dstack_lookup(ctx->dstack, v);
        if (value && value->is_object()) {
            ps_object* object = value->object();
            if (object->attributes & attr_operator)
                return operator_call(ctx, object);
            if (object->attributes & attr_procedure && static_cast<ps_array*>(object)->length > 1)
                return procedure_start(ctx, static_cast<ps_array*>(object));
            if (!(object->attributes & attr_exec) && object->attributes & attr_access)
                return ps_push_ref(ctx, *value);
        } else if (value && !value->is_executable_immediate())
            return ps_push(ctx, *value);
    } else if (!v.is_executable_immediate())
        return ps_push(ctx, v);
    return execute(ctx, v);
}

[[gnu::flatten]] rip_status ps_exec(rip_context* ctx, ps_value value) {
    ps_value offending = value;
    rip_status status = execute(ctx, offending);
    if (failed(status) && !ctx->error_object && offending != value)
        ctx->error_object = offending;
    return status;
}

// ----- errors

// The whole operand stack, as an array in its place.
static ps_value operands_to_array(rip_context* ctx) {
    int n = ps_operand_count(ctx);
    ps_array* array = ps_array_new(ctx, static_cast<size_t>(n), ctx->vm_mode);
    if (!array) {
        ps_pop(ctx, n);
        return ps_null;
    }
    std::copy_n(ctx->ostack, n, array->items);
    ctx->op = ctx->ostack - 1;
    return array;
}

static ps_value dictionaries_to_array(rip_context* ctx) {
    ps_array* array = ps_array_new(ctx, ctx->dstack.count, ctx->vm_mode);
    if (!array)
        return ps_null;
    for (uint32_t i = 0; i < ctx->dstack.count; ++i) {
        array->items[i] = ctx->dstack.entries[i].dict;
        ps_ref(ctx->dstack.entries[i].dict);
    }
    return array;
}

// The errorinfo in $error stays for the handler of its error, and for whoever catches that. The next error has its own,
// or none.
static void forget_old_errorinfo(rip_context* ctx) {
    const ps_value info = ctx->error_state ? ps_dict_get(ctx->error_state, "errorinfo"_n) : ps_no_value;
    if (!ps_is_array(info))
        return;
    if (info.object()->sub_flags & array_is_old_errorinfo)
        static_cast<void>(ps_dict_put(ctx, ctx->error_state, "errorinfo"_n, ps_null));
    else
        info.object()->sub_flags |= array_is_old_errorinfo;
}

// While an error's handler runs, it stands on a frame of its own. A handler that causes the same error again and again
// thus comes to an end.
struct handler_frame {
    rip_status code;

    ps_value run(cont_frame&) { return rip_status::ok; }
};

// True when the handler of a lack of memory or frames lacks them itself.
static bool handler_is_helpless(rip_context* ctx, rip_status code) {
    if (code == rip_status::execstackoverflow)
        return std::exchange(ctx->limit_lifted, true);
    if (code != rip_status::VMerror)
        return false;
    for (cont_frame* frame = ctx->exec_top; frame; frame = frame->next)
        if (frame->run == frame_run_of<handler_frame> && frame->as<handler_frame>().code == code)
            return true;
    return false;
}

// Leaves the offending object on the operand stack and answers the handler, or 0 when there is none that works. With
// ps_no_value it lies there already.
static ps_value error_raise(rip_context* ctx, rip_status code, ps_value offending) {
    constexpr uint64_t per_error = 100; // A program may catch each of them.
    static_cast<void>(rip_spend(ctx, per_error));
    ps_value command = ctx->error_object ? ctx->error_object : offending;
    if (command.is_status() || (command == ps_no_value && !ps_has_operands(ctx, 1)))
        command = ps_null;
    ps_holder held(ctx, ps_ref(command)); // frames and operands that hold it may go now
    const bool is_helpless = handler_is_helpless(ctx, code);
    bool there =
        ps_has_operands(ctx, 1) && (command == ps_no_value || (code == rip_status::undefined && *ctx->op == command));
    rip_status room = there ? rip_status::ok : ps_ostack_reserve(ctx, 1);
    if (failed(room))
        code = room;
    if (failed(room) || code == rip_status::stackoverflow) { // the handler needs operands too
        there = false;
        *++ctx->op = operands_to_array(ctx);
    }
    if (code == rip_status::dictstackoverflow) {
        ps_value dictionaries = dictionaries_to_array(ctx);
        ps_dstack_clear(ctx);
        if (failed(ps_push(ctx, dictionaries)))
            ps_unref(ctx, dictionaries);
    }
    if (!there && failed(ps_push_ref(ctx, command))) { // a stack so small that not even this fits
        ps_unref(ctx, *ctx->op);
        *ctx->op = ps_ref(command);
    }
    ctx->error_object = rip_status::ok;
    ctx->last_error = code;
    forget_old_errorinfo(ctx);

    const ps_value handler = ctx->errordict ? ps_dict_get(ctx->errordict, ps_error_name(code)) : ps_no_value;
    return handler == ps_no_value || is_helpless ? ps_value(rip_status::ok) : handler;
}

// Answers the `stopped` in which the job server runs the job, or null between jobs. The outermost one is around the
// server itself.
static cont_frame* job_bracket(rip_context* ctx) {
    cont_frame *job = nullptr, *server = nullptr;
    for (cont_frame* frame = ctx->exec_top; frame; frame = frame->next)
        if (frame->flags & frame_stop)
            job = std::exchange(server, frame);
    return job;
}

// The job's own error handlers are gone or fail without end. Ends all that it runs, so that the job server can report
// the error and keep what was finished. False: no job runs.
static bool job_abandon(rip_context* ctx, rip_status code) {
    const cont_frame* job = job_bracket(ctx);
    if (!job || !ctx->error_state) {
        static const char text[] = "Error occurred before errordict set up.\nCheck your init files\n";
        rip_host_message(ctx, text, sizeof text - 1);
        return false;
    }
    while (ctx->exec_top != job)
        ps_pop_frame(ctx);
    const ps_value command = ps_has_operands(ctx, 1) ? *ctx->op : ps_null;
    const std::pair<ps_value, ps_value> entries[] = {
        {"newerror"_n, ps_true}, {"errorname"_n, ps_error_name(code)}, {"command"_n, command}};
    for (const auto& [key, value] : entries)
        if (failed(ps_dict_put(ctx, ctx->error_state, key, ps_ref(value))))
            ps_unref(ctx, value);
    ps_pop(ctx, ps_operand_count(ctx)); // They may have left no room for the answer of `stopped`.
    return psop_stop(ctx, nullptr) == rip_status::again;
}

// Ends the frames above the nearest one that catches errors. False: there is none inside the innermost `stopped`, or
// the job can't go on after this error.
static bool error_catch(rip_context* ctx, rip_status code) {
    if (code == rip_status::interrupt || code == rip_status::timeout || code == rip_status::VMerror)
        return false;
    cont_frame* catcher = ctx->exec_top;
    while (catcher && !(catcher->flags & (frame_catches | frame_stop)))
        catcher = catcher->next;
    if (!catcher || !(catcher->flags & frame_catches))
        return false;
    while (ctx->exec_top != catcher)
        ps_pop_frame(ctx);
    catcher->flags &= ~uint32_t{frame_catches};
    ctx->error_object = rip_status::ok;
    ctx->last_error = code;
    return true;
}

// True for an error that ends the job: the host has interrupted it, or a program that goes on after it would fail again
// and again without end.
static bool error_is_final(const rip_context* ctx, rip_status code) {
    return code == rip_status::interrupt || (code == rip_status::timeout && ctx->work.is_spent()) ||
           (code == rip_status::VMerror && mem_was_excessive(ctx));
}

// Takes care of anything but ok and again. True: the exec loop goes on.
[[gnu::noinline]] static bool failure_handle(rip_context* ctx, rip_status& status, ps_value offending) {
    if (error_is_final(ctx, status) && job_bracket(ctx)) {
        if (status == rip_status::interrupt) // Operators that have looked for it themselves leave it pending.
            ctx->pending_interrupt.store(rip_status::ok, std::memory_order_relaxed);
        if (job_abandon(ctx, status)) {
            // The job server still has to finish the job's output, and may run procedures of the job for that.
            ctx->work.make_room_for_end();
            mem_make_room_for_end(ctx);
            return true;
        }
    }
    while (failed(status) && status < rip_status::input_wait) {
        if (error_catch(ctx, status))
            return true;
        ps_value handler = error_raise(ctx, status, offending);
        if (!handler) {
            if (job_abandon(ctx, ctx->last_error))
                return true;
            status = rip_status::expired;
            return false;
        }
        offending = handler;
        auto* frame = ps_push_frame<handler_frame>(ctx, 0, "errordict"_n);
        if (frame)
            frame->code = ctx->last_error;
        status = frame ? execute(ctx, handler) : rip_status::execstackoverflow;
    }
    if (!failed(status))
        return true;

    // Control codes.
    cont_frame* top = ctx->exec_top;
    ps_value object = ctx->error_object ? ctx->error_object : offending;
    if (status < rip_status::suspend) {
        bool waits = status == rip_status::input_wait || status == rip_status::process_wait;
        if (waits && !ctx->input_waits) { // more input was queued meanwhile
            if (top->flags & frame_wants_object)
                top->as<ps_value>() = object;
            return true;
        }
        ps_unref(ctx,
                 std::exchange(ctx->pending_object, object.is_status() ? ps_value(rip_status::ok) : ps_ref(object)));
    }
    ctx->error_object = rip_status::ok;
    ctx->last_error = status;
    return false;
}

// ----- the loop

// The three functions below answer true when the exec loop goes on, and otherwise leave the reason in `status`.

static inline bool value_step(rip_context* ctx, ps_value v, rip_status& status) {
    status = execute(ctx, v);
    return status <= rip_status::again || failure_handle(ctx, status, v);
}

static inline bool frame_step(rip_context* ctx, cont_frame* frame, rip_status& status) {
    if (ctx->spent_operators) [[unlikely]]
        ps_free_spent_operators(ctx);
    if (poll_due(ctx) && interrupted(ctx)) [[unlikely]] // A loop may never start a procedure.
        return true;
    ps_value result = frame->run(frame);
    if (result == rip_status::ok) {
        ps_pop_frame(ctx);
        return true;
    }
    if (result == rip_status::again)
        return true;
    if (!result.is_status())
        return value_step(ctx, result, status);
    status = result.status();
    if (status == rip_status::leaves_object) {
        ps_value last = std::exchange(ctx->error_object, rip_status::ok);
        if (!last) {
            status = rip_status::terminated;
            return false;
        }
        ps_holder held(ctx, ps_ref(last));
        ps_pop_frame(ctx);
        return value_step(ctx, last, status);
    }
    if (status >= rip_status::input_wait)
        return failure_handle(ctx, status, rip_status::ok);
    // The scanner leaves the text of a syntax error on the operand stack.
    return failure_handle(ctx, status, status == rip_status::syntaxerror ? ps_no_value : frame->marker);
}

// Most of a program's time passes in this loop.
static inline bool procedure_step(rip_context* ctx, cont_frame* frame, rip_status& status) {
    auto& running = frame->as<procedure_frame>();
    const ps_value* cursor = running.cursor;
    while (running.procedure) {
        ps_value v = *cursor++;
        running.cursor = cursor;
        if (cursor != running.end) {
            const rip_status result = element_execute(ctx, v);
            if (result == rip_status::ok) [[likely]]
                continue;
            status = result;
            if (result != rip_status::again && !failure_handle(ctx, status, v))
                return false;
            break;
        }
        // The last element runs with the frame free for the next procedure: recursion at the end of a procedure
        // needs no more frames.
        ps_array* procedure = std::exchange(running.procedure, nullptr);
        ps_value kept =
            v.is_object() && !(v.object()->attributes & attr_operator) ? ps_ref(v) : ps_value(rip_status::ok);
        ps_unref(ctx, procedure);
        status = element_execute(ctx, v);
        if (status == rip_status::ok)
            frame_unlink(ctx);
        bool goes_on = status <= rip_status::again || failure_handle(ctx, status, v);
        ps_unref(ctx, kept);
        if (!goes_on)
            return false;
        break;
    }
    if (ctx->exec_top == frame && !running.procedure && !frame->run)
        frame_unlink(ctx);
    return true;
}

// In a large translation unit the compiler stops inlining, so the loop asks for it and its rare paths refuse it.
[[gnu::flatten]] rip_status ps_exec_loop(rip_context* ctx) {
    rip_status status = rip_status::ok;
    if (ctx->pending_object) {
        ps_holder pending(ctx, std::exchange(ctx->pending_object, rip_status::ok));
        if (!value_step(ctx, pending.get(), status))
            return status;
    }
    for (;;) {
        cont_frame* frame = ctx->exec_top;
        if (!(frame->run ? frame_step(ctx, frame, status) : procedure_step(ctx, frame, status)))
            return status;
    }
}

// ----- interrupts

struct interrupt_frame {
    rip_status code;
    ps_value run(cont_frame&) { return std::exchange(code, rip_status::ok); }
};

void ps_deliver_interrupt(rip_context* ctx) {
    rip_status code = ctx->pending_interrupt.exchange(rip_status::ok);
    if (code == rip_status::ok || ctx->interrupt_framed)
        return;
    if (!job_bracket(ctx)) // Between jobs nobody could handle it.
        return;
    auto* interrupt =
        ps_push_frame<interrupt_frame>(ctx, 0, code == rip_status::interrupt ? "@interrupt"_n : "@timeout"_n);
    if (interrupt) {
        interrupt->code = code;
        ctx->interrupt_framed = true;
    }
}

// ----- operand stack

bool ps_ostack_init(rip_context* ctx, int slots) {
    auto* block = mem_new_array<ps_value>(ctx, static_cast<size_t>(slots + ostack_sentinels));
    if (!block)
        return false;
    std::fill_n(block, ostack_sentinels, ps_no_value);
    ctx->ostack = block + ostack_sentinels;
    ctx->op = ctx->ostack - 1;
    ctx->olimit = ctx->ostack + slots - 1;
    return true;
}

void ps_ostack_free(rip_context* ctx) {
    if (!ctx->ostack)
        return;
    ps_pop(ctx, ps_operand_count(ctx));
    mem_free(ctx, ctx->ostack - ostack_sentinels);
    ctx->ostack = nullptr;
}

void ps_ostack_limit(rip_context* ctx) {
    int limit = ctx->params.max_op_stack;
    if (limit && limit > ps_operand_count(ctx) + 10)
        ctx->olimit = std::min(ctx->olimit, ctx->ostack + limit - 1);
}

[[gnu::noinline]] rip_status ps_ostack_grow(rip_context* ctx, int n) {
    int count = ps_operand_count(ctx);
    int64_t wanted = ctx->olimit - ctx->ostack + 1 + std::max({n, count / 2, 256});
    if (int64_t limit = ctx->params.max_op_stack)
        wanted = std::min(wanted, limit);
    if (wanted < int64_t{count} + n)
        return rip_status::stackoverflow;
    ps_value* block = ctx->ostack - ostack_sentinels;
    if (!mem_resize(ctx, block, static_cast<size_t>(wanted + ostack_sentinels)))
        return rip_status::VMerror;
    ctx->ostack = block + ostack_sentinels;
    ctx->op = ctx->ostack + count - 1;
    ctx->olimit = ctx->ostack + wanted - 1;
    return rip_status::ok;
}

// ----- errorinfo

void ps_set_errorinfo(rip_context* ctx, ps_value key, ps_value value) {
    if (!ctx->error_state)
        return;
    ps_array* info = ps_array_new(ctx, 2, attr_global);
    if (!info)
        return;
    info->items[0] = ps_ref(key);
    info->items[1] = value == ps_no_value ? ps_null : ps_ref(value);
    if (failed(ps_dict_put(ctx, ctx->error_state, "errorinfo"_n, info)))
        ps_unref(ctx, info);
}

void ps_set_errorinfo(rip_context* ctx, ps_value key, const char* text) {
    ps_string* string = ps_string_from(ctx, text, attr_global);
    if (!string)
        return;
    ps_set_errorinfo(ctx, key, string);
    ps_unref(ctx, string);
}

// ----- stop, stopped, exit

rip_status psop_stop(rip_context* ctx, ps_object*) {
    for (;;) {
        if (!ctx->exec_top->next)
            return rip_status::expired;
        bool found = ctx->exec_top->flags & frame_stop;
        ps_pop_frame(ctx);
        if (!ctx->exec_top->next && !found)
            return rip_status::expired;
        if (found)
            break;
    }
    ctx->interrupt_framed = false;
    ctx->last_error = rip_status::ok;
    if (rip_status error = ps_push(ctx, ps_true); failed(error))
        return error;
    return rip_status::again;
}

struct stopped_frame {
    ps_value object;
    int stage;

    ps_value run(cont_frame&) {
        if (stage == 0) {
            stage = 1;
            return object;
        }
        return stage++ == 1 ? ps_false : ps_value(rip_status::ok);
    }
    bool cleanup(cont_frame& frame, cleanup_reason reason) {
        // A started procedure has a frame that answers for it, which is gone if its last step is the `restore`.
        if (reason == cleanup_reason::restore)
            return stage > 0 || vm_object_survives_restore(frame.ctx, object);
        ps_unref(frame.ctx, object);
        return true;
    }
};

// Answers the `stopped` in which the job server runs the job's program, or null when no program runs. The server runs
// it as a file, and procedures of its own before and after it.
static cont_frame* program_bracket(rip_context* ctx) {
    cont_frame* job = job_bracket(ctx);
    return job && ps_is_file(job->as<stopped_frame>().object) ? job : nullptr;
}

void ps_interrupt_program(rip_context* ctx) {
    if (program_bracket(ctx))
        rip_interrupt(ctx, rip_status::interrupt);
}

// Ends the program, whatever it would catch. Procedures of the job that run behind it end as with `stop`.
static rip_status op_endprogram(rip_context* ctx, ps_object*) {
    if (const cont_frame* program = program_bracket(ctx))
        while (ctx->exec_top != program)
            ps_pop_frame(ctx);
    return psop_stop(ctx, nullptr);
}

static rip_status op_stopped(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    auto* frame = ps_push_frame<stopped_frame>(ctx, frame_stop | frame_exit_barrier, "@stopped"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->object = *ctx->op--;
    return rip_status::again;
}

static rip_status op_exit(rip_context* ctx, ps_object*) {
    for (;;) {
        cont_frame* frame = ctx->exec_top;
        if (frame->flags & frame_exit_barrier)
            return rip_status::invalidexit;
        if (!frame->next)
            return rip_status::expired;
        bool found = frame->flags & frame_loop;
        frame->flags &= ~frame_closes_file;
        ps_pop_frame(ctx);
        if (found)
            return rip_status::again;
    }
}

const operator_row exec_operators[] = {
    {"stop", psop_stop}, {"stopped", op_stopped}, {"exit", op_exit}, {".endprogram", op_endprogram}, {}};

} // namespace rip
