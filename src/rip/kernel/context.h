// The interpreter context holds everything that one engine instance owns. Nearly every function of the engine gets it
// as `ctx`. This file also has the operations on the operand stack.
#pragma once

#include "rip/kernel/config.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/frame.h"
#include "rip/kernel/names.h"
#include "rip/kernel/params.h"
#include "rip/kernel/value.h"

#include "platform/workbudget.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string>

namespace rip {

// These records are the kernel's.
struct vm_space;
struct mem_state;
struct ps_scanner;
struct exec_segment;
struct fs_device;
struct file_globals;
// Each of the other folders makes its own record when the context is created; see rip/tables.h.
struct gstate;
struct graphics_globals;
struct colour_globals;
struct font_globals;
struct display_list_globals;
struct pdf_globals;
struct distiller_globals;
struct dom_globals;     // This one belongs to the page adapter.
struct capture_globals; // This one belongs to the DOM device.

// These passwords, names and cache sizes stand behind `currentsystemparams`.
struct system_params {
    std::string system_params_password, start_job_password, printer_name;
    std::string font_resource_dir, generic_resource_dir, resource_path_separator;
    int32_t job_timeout = 0, wait_timeout = 0;
    int32_t max_font_cache = 0, max_form_cache = 0, max_pattern_cache = 0, max_screen_storage = 0, max_upath_cache = 0;
    int32_t cur_font_cache = 0, cur_form_cache = 0, cur_pattern_cache = 0, cur_screen_storage = 0, cur_upath_cache = 0;
};

// This tells why the exec loop last came back to the host.
enum class run_result : uint8_t {
    running = 0,
    not_started = 1, // It is also the result after the start-up procedure has ended.
    expired = 2,     // `quit` or an error that nothing handled has ended the instance.
    input_wait = 3,
    process_wait = 4,
};

struct rip_context : ps_object {
    // ----- what the exec loop and the operators touch all the time
    ps_value* op;     // It points to the top operand, or to the sentinel beneath an empty stack.
    ps_value* olimit; // This is the last slot that may be used.
    ps_value* ostack; // This is the first slot.
    cont_frame* exec_top;
    ps_value error_object; // This is the `command` of the error that is being raised, or 0.
    // The host may set it from another thread. It is ok when none is pending.
    std::atomic<rip_status> pending_interrupt;
    uint32_t vm_mode; // New objects go to local VM (0) or to global VM (attr_global).
    name_table names;
    dict_stack dstack;

    // ----- exec stack
    uint32_t frame_count;
    int32_t until_poll; // The host is polled after this many more procedures, of which long ones count as several.
    char* exec_free;    // The next frame goes here.
    exec_segment *exec_segments, *exec_spare;
    ps_value pending_object;      // It is executed first when the loop is entered again.
    ps_operator* spent_operators; // These operators of programs are freed between two frames.
    rip_status last_error;
    bool limit_lifted;     // The exec stack may grow further while an execstackoverflow is handled.
    bool interrupt_framed; // An interrupt frame is on the stack.
    bool input_waits;      // The status input_wait may leave the exec loop.
    bool packing;
    bool in_pdf_job;
    bool overprint_simulated;
    bool has_left_traces;  // See traces.h.
    uint8_t object_format; // This is the value of `setobjectformat`, from 0 to 4.
    run_result result;
    job_state job;

    // ----- dictionaries
    ps_dict* systemdict;
    // These lie in local VM.
    ps_dict *userdict, *errordict, *error_state /* $error */, *statusdict, *font_directory;

    // ----- files
    ps_value std_in, std_out, std_err;
    const fs_device* host_devices; // The host gave this table to rip_start.
    file_globals* files;

    // ----- settings
    rip_config* config;
    user_params params;
    system_params* system;
    ps_value job_name; // It is a string, or 0.

    // ----- memory
    vm_space *lvm, *gvm;
    mem_state* mem;
    uint64_t raster_memory; // This is the host's budget for rasters, in bytes.

    platform::work_budget work; // This is what the page may still take: see rip_spend.
    int64_t input_before_page;  // So much of its input had been read when the last page was shown.
    uint64_t work_of_repeated;  // The pages that its program has shown since then took so much work.
    int64_t original_size;      // The host made the PDF file from a job of so many bytes. 0: it is the original.

    // ----- clock and random numbers
    int64_t clock_base; // The clock counts milliseconds from here.
    uint32_t user_ms_start, user_ms_before;
    uint32_t rand_seed;

    ps_scanner* scanner;
    uint32_t number; // `currentcontext` returns this.

    // ----- the records of the other folders
    gstate* gs; // This is the current graphics state.
    graphics_globals* graphics;
    colour_globals* colour;
    font_globals* fonts;
    display_list_globals* lists;
    pdf_globals* pdf;
    distiller_globals* distiller;
    dom_globals* dom;
    capture_globals* capture;
};

// ----- operand stack

inline int ps_operand_count(const rip_context* ctx) { return static_cast<int>(ctx->op - ctx->ostack) + 1; }
inline bool ps_has_operands(const rip_context* ctx, int n) { return ctx->op - ctx->ostack + 1 >= n; }

// These two make room for n more operands, or fail with stackoverflow or VMerror. The operands may move in memory.
rip_status ps_ostack_grow(rip_context* ctx, int n);
inline rip_status ps_ostack_reserve(rip_context* ctx, int n) {
    return ctx->olimit - ctx->op >= n ? rip_status::ok : ps_ostack_grow(ctx, n);
}

// Pushes the value and takes over the caller's reference. After an error the caller keeps it.
inline rip_status ps_push(rip_context* ctx, ps_value value) {
    if (ctx->op == ctx->olimit)
        if (rip_status error = ps_ostack_grow(ctx, 1); error != rip_status::ok)
            return error;
    *++ctx->op = value;
    return rip_status::ok;
}
// Pushes the value with a new reference.
inline rip_status ps_push_ref(rip_context* ctx, ps_value value) {
    if (ctx->op == ctx->olimit)
        if (rip_status error = ps_ostack_grow(ctx, 1); error != rip_status::ok)
            return error;
    ps_ref(value);
    *++ctx->op = value;
    return rip_status::ok;
}
// Drops and releases the n top operands.
inline void ps_pop(rip_context* ctx, int n = 1) {
    for (; n > 0; --n)
        ps_unref(ctx, *ctx->op--);
}

// ----- work

// Counts work of the current page where it is done. Once the page has spent its budget, this fails with `timeout`,
// which no repair of the document and no `stopped` context may hide: the host finds the budget spent, and tells so.
inline rip_status rip_spend(rip_context* ctx, uint64_t units) {
    return ctx->work.spend(units) ? rip_status::ok : rip_status::timeout;
}
inline rip_status rip_spend_on_shared(rip_context* ctx, uint64_t units) {
    return ctx->work.spend_on_shared(units) ? rip_status::ok : rip_status::timeout;
}
inline rip_status rip_spend_on_kept(rip_context* ctx, uint64_t units) {
    return ctx->work.spend_on_kept(units) ? rip_status::ok : rip_status::timeout;
}

// Counts the items or bytes of an operand that an operator goes through at once: a program of one line may repeat it
// for ever. Short ones take no longer than the operator itself, and what ends a job must do so when the budget is
// spent.
inline rip_status ps_spend_on_items(rip_context* ctx, uint64_t count) {
    constexpr uint64_t free_items = 256;
    return count <= free_items ? rip_status::ok : rip_spend(ctx, count * platform::work_budget::per_byte);
}

// ----- executing

rip_status ps_exec(rip_context* ctx, ps_value value);
// Runs until a control code ends it, and returns that code.
rip_status ps_exec_loop(rip_context* ctx);
// Turns a pending interrupt into a frame that raises it.
void ps_deliver_interrupt(rip_context* ctx);
// Interrupts the program of the running job, unless that has ended and the job server is finishing the job.
void ps_interrupt_program(rip_context* ctx);
// These two set errorinfo in $error to [key value].
void ps_set_errorinfo(rip_context* ctx, ps_value key, ps_value value);
void ps_set_errorinfo(rip_context* ctx, ps_value key, const char* text);

// ----- operators

using operator_fn = rip_status(rip_context*, ps_object* self);
// These two define an operator in `dict` and in systemdict.
rip_status ps_def_op_in(rip_context* ctx, const char* name, operator_fn* run, int variant, ps_dict* dict);
rip_status ps_def_internal_op(rip_context* ctx, const char* name, operator_fn* run, int variant);
rip_status ps_register_operators(rip_context* ctx);
// Other folders call these two operators directly.
operator_fn psop_exec, psop_stop;

// ----- the context's life

// Makes everything but the memory and the configuration, and leaves the text for the first run to execute.
rip_status rip_context_start(rip_context* ctx, const char* start_text);
// Runs until the context waits or ends. ctx->result tells which.
void rip_context_run(rip_context* ctx);
void rip_context_end(rip_context* ctx); // It undoes rip_context_start, also after that has failed half-way.
void rip_set_job_state(rip_context* ctx, job_state state);

// ----- clock and parameters

uint32_t rip_elapsed_ms(rip_context* ctx, bool reset = false);
uint32_t rip_user_time_ms(rip_context* ctx);
rip_status ps_check_dict_password(rip_context* ctx, ps_value dictionary);
rip_status ps_set_job_name(rip_context* ctx, ps_value name); // A string sets it, and ps_no_value takes it away.

} // namespace rip
