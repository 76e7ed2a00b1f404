// The exec stack is made of frames. An operator that has to run a PostScript procedure, or to wait for data, never
// calls the interpreter recursively. It pushes a frame with its state and returns `again`. The exec loop calls the
// frame whenever it is on top, until the frame says that it has finished.
#pragma once

#include "rip/kernel/value.h"

#include <cstddef>
#include <cstdint>
#include <new>
#include <type_traits>

namespace rip {

struct rip_context;
struct cont_frame;

// The frames of all folders share this one word of flags.
enum frame_flags : uint32_t {
    frame_procedure = 0x1,        // The frame runs a procedure, and is used again for a tail call.
    frame_string = 0x2,           // The frame executes a string.
    frame_tokens = 0x4,           // The frame reads tokens from a file.
    frame_stop = 0x8,             // `stop` unwinds as far as this frame.
    frame_exit_barrier = 0x10,    // `exit` may not pass this frame.
    frame_loop = 0x20,            // `exit` unwinds as far as this frame.
    frame_segment = 0x800,        // The frame is the first in a segment of the exec stack.
    frame_beneath = 0x8000,       // The frame was inserted beneath the top frame.
    frame_covers = 0x40000,       // The next frame was inserted beneath this one, but lies above it in memory.
    frame_wants_object = 0x10000, // The frame is given the object that made the interpreter wait.
    frame_closes_file = 0x20000,  // The frame closes its file when it is discarded.
    // An error of the frames above ends them and is taken here, with no handler run: the frame is called again with
    // this flag cleared and the error in ctx->last_error.
    frame_catches = 0x80000,
};

enum class cleanup_reason {
    popped,       // The frame has left the stack and must release what it holds.
    context_gone, // The frame must do the same, because the whole context ends.
    restore,      // The frame releases nothing. It returns false if it refers to something newer than the save.
};

// The exec loop calls this while the frame is on top. With `ok` the frame has finished and is popped. With `again` the
// top frame is called once more. The frame may also return an error, a control code, or an object that is executed
// before the next call.
using frame_run = ps_value(cont_frame*);
using frame_cleanup = bool(cont_frame*, cleanup_reason);

struct cont_frame {
    frame_run* run;
    frame_cleanup* cleanup; // It may be null.
    uint32_t flags;
    uint32_t local_size;
    ps_value marker; // `execstack` shows this name.
    rip_context* ctx;
    cont_frame* next; // This is the next older frame.

    void* local() { return this + 1; }
    template<class Local> Local& as() { return *static_cast<Local*>(local()); }
};

// Both functions return null when the exec stack is full, and the caller then returns execstackoverflow. The frame's
// local area starts as zeros.
cont_frame* ps_push_continuation(rip_context* ctx, frame_run* run, frame_cleanup* cleanup, uint32_t flags,
                                 ps_value marker, size_t local_size);
// Puts the frame between the top frame and the one beneath it.
cont_frame* ps_insert_continuation(rip_context* ctx, frame_run* run, frame_cleanup* cleanup, uint32_t flags,
                                   ps_value marker, size_t local_size);
// Calls the top frame's cleanup and removes it.
void ps_pop_frame(rip_context* ctx);

// A typed frame keeps its state in a record, which starts as zeros and has the function `run`:
//
//     struct countdown {
//         ps_holder procedure;
//         int left;
//         ps_value run(cont_frame &frame);
//     };
//     countdown *loop = ps_push_frame<countdown>(ctx, frame_loop, sysname(...));
//
// The record's destructor runs when the frame leaves the stack. Before that `leave` is called, if the record has it,
// unless the whole context ends. A record that may refer to something newer than a save has `survives_restore`. A plain
// record can have `cleanup` in place of all three.
template<class Local> ps_value frame_run_of(cont_frame* frame) { return frame->as<Local>().run(*frame); }
template<class Local> bool frame_cleanup_of(cont_frame* frame, cleanup_reason reason) {
    auto& local = frame->as<Local>();
    if constexpr (requires { local.cleanup(*frame, reason); }) {
        static_assert(std::is_trivially_destructible_v<Local>);
        return local.cleanup(*frame, reason);
    } else {
        if (reason == cleanup_reason::restore) {
            if constexpr (requires { local.survives_restore(frame->ctx); })
                return local.survives_restore(frame->ctx);
            return true;
        }
        if constexpr (requires { local.leave(frame->ctx); })
            if (reason == cleanup_reason::popped)
                local.leave(frame->ctx);
        local.~Local();
        return true;
    }
}

// Puts the record into the frame. Returns null when there is no frame.
template<class Local> Local* ps_frame_begin(cont_frame* frame) {
    static_assert(alignof(Local) <= 8);
    if constexpr (std::is_trivially_destructible_v<Local>)
        return frame ? &frame->as<Local>() : nullptr;
    else
        return frame ? new (frame->local()) Local() : nullptr;
}
template<class Local> Local* ps_push_frame(rip_context* ctx, uint32_t flags, ps_value marker) {
    return ps_frame_begin<Local>(
        ps_push_continuation(ctx, frame_run_of<Local>, frame_cleanup_of<Local>, flags, marker, sizeof(Local)));
}
template<class Local> Local* ps_insert_frame(rip_context* ctx, uint32_t flags, ps_value marker) {
    return ps_frame_begin<Local>(
        ps_insert_continuation(ctx, frame_run_of<Local>, frame_cleanup_of<Local>, flags, marker, sizeof(Local)));
}

} // namespace rip
