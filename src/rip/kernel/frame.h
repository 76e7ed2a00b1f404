// Continuation frames: how the interpreter comes back to what it has begun without recursing on the machine's stack.
#pragma once

#include "rip/kernel/value.h"

#include <cstddef>
#include <cstdint>
#include <new>
#include <type_traits>

namespace rip {

struct rip_context;
struct cont_frame;

// One word of flags for frames of every folder.
enum frame_flags : uint32_t {
    frame_procedure = 0x1,        // runs a procedure; once finished it serves the next one (tail call)
    frame_string = 0x2,           // executes a string
    frame_tokens = 0x4,           // reads tokens from a file
    frame_stop = 0x8,             // `stop` ends here
    frame_exit_barrier = 0x10,    // `exit` may not pass
    frame_loop = 0x20,            // `exit` ends here
    frame_show = 0x80,            // a text-showing operator
    frame_band_loop = 0x100,      // paints a page band after band
    frame_segment = 0x800,        // opened a new exec-stack segment
    frame_inherited = 0x1000,     // taken over from the frame beneath
    frame_replay = 0x2000,        // another pass over a display list
    frame_image_pump = 0x4000,    // feeds an image's rows
    frame_beneath = 0x8000,       // was put beneath the top frame
    frame_covers = 0x40000,       // the next frame was put beneath this one, so it lies above it in memory
    frame_wants_object = 0x10000, // is given the object that made the interpreter wait
    frame_closes_file = 0x20000,  // closes its file when it is discarded
    // An error of the frames above ends them and is taken here, with no handler run: the frame is called again with
    // this flag cleared and the error in ctx->last_error.
    frame_catches = 0x80000,
};

enum class cleanup_reason {
    popped,       // release what the frame holds
    context_gone, // the same, while the whole context goes
    restore,      // release nothing: may the frame stay? false when something it refers to does not survive
};

// Called by the exec loop while the frame is on top. Answers ok (finished: pop me), again (call the top frame
// again), an error or control code, or an object to execute before the frame is called again.
using frame_run = ps_value(cont_frame*);
using frame_cleanup = bool(cont_frame*, cleanup_reason);

struct cont_frame {
    frame_run* run;
    frame_cleanup* cleanup; // may be null
    uint32_t flags;
    uint32_t local_size;
    ps_value marker; // the name that `execstack` shows
    rip_context* ctx;
    cont_frame* next; // the next older one

    void* local() { return this + 1; }
    template<class Local> Local& as() { return *static_cast<Local*>(local()); }
};

// Both give null when the exec stack is full: return execstackoverflow then. The local area is zeroed.
cont_frame* ps_push_continuation(rip_context* ctx, frame_run* run, frame_cleanup* cleanup, uint32_t flags,
                                 ps_value marker, size_t local_size);
// Puts the frame between the top frame and the one beneath it.
cont_frame* ps_insert_continuation(rip_context* ctx, frame_run* run, frame_cleanup* cleanup, uint32_t flags,
                                   ps_value marker, size_t local_size);
// Calls the top frame's cleanup and removes it.
void ps_pop_frame(rip_context* ctx);

// Typed frames. Local is a plain record with `ps_value run(cont_frame &)` and `bool cleanup(cont_frame &,
// cleanup_reason)`; it starts zeroed:
//
//     struct countdown {
//         ps_value procedure;
//         int left;
//         ps_value run(cont_frame &frame);
//         bool cleanup(cont_frame &frame, cleanup_reason reason);
//     };
//     countdown *loop = ps_push_frame<countdown>(ctx, frame_loop, sysname(...));
template<class Local> ps_value frame_run_of(cont_frame* frame) { return frame->as<Local>().run(*frame); }
template<class Local> bool frame_cleanup_of(cont_frame* frame, cleanup_reason reason) {
    return frame->as<Local>().cleanup(*frame, reason);
}

template<class Local> Local* ps_push_frame(rip_context* ctx, uint32_t flags, ps_value marker) {
    static_assert(std::is_trivially_destructible_v<Local> && alignof(Local) <= 8);
    cont_frame* frame =
        ps_push_continuation(ctx, frame_run_of<Local>, frame_cleanup_of<Local>, flags, marker, sizeof(Local));
    return frame ? &frame->as<Local>() : nullptr;
}

} // namespace rip
