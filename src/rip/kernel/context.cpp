// The life of an interpreter context: made, started, run again and again, destroyed.
#include "rip/kernel/context.h"

#include "rip/kernel/exec.h"
#include "rip/kernel/file.h"
#include "rip/kernel/scanner.h"

#include <algorithm>
#include <cstring>

namespace rip {

// The operand stack starts with this much room; ps_ostack_grow makes more.
static constexpr int first_operands = 1024;

// ----- the bottom frame

// Executes the start-up text. When it is over, so is the job server.
struct start_frame {
    ps_holder text;
    // It must be false at the first run. rip_context_start sets only the text and relies on
    // ps_push_frame for this.
    bool started;

    // The exec loop comes here twice. The first time it gets the text to execute; the second time,
    // when the text is over, it gets finished, which rip_context_run turns into not_started.
    ps_value run(cont_frame&) {
        if (std::exchange(started, true))
            return rip_status::finished;
        return text.get();
    }
};

// ----- modules

static void modules_destroy(rip_context* ctx) {
    // Goes to the null at the end of the table and then backwards, so modules go in the reverse
    // order of their creation. After a start that failed half-way this also reaches modules whose
    // create never ran, and their destroy must cope with that.
    const rip_module* const* end = rip_modules;
    while (*end)
        ++end;
    while (end != rip_modules)
        if (auto* destroy = (*--end)->destroy)
            destroy(ctx);
}

// The step names a column of the module table, such as create or toplevel. A module with null
// there is passed over, and the first failure ends the walk.
static rip_status modules_each(rip_context* ctx, rip_status (*rip_module::*step)(rip_context*)) {
    for (const rip_module* const* module = rip_modules; *module; ++module)
        if (auto* call = (*module)->*step)
            if (rip_status status = call(ctx); failed(status))
                return status;
    return rip_status::ok;
}

// ----- making it

static rip_status parts_create(rip_context* ctx) {
    if (!ps_ostack_init(ctx, first_operands))
        return rip_status::VMerror;
    // Set before the first names and objects are made, so that they go to global VM unless a call
    // asks for something else.
    ctx->vm_mode = attr_global;
    if (rip_status status = ps_names_init(ctx); failed(status))
        return status;
    if (rip_status status = vm_init(ctx); failed(status))
        return status;
    if (rip_status status = user_params_init(ctx); failed(status))
        return status;
    if (rip_status status = scanner_init(ctx); failed(status))
        return status;
    ctx->object_format = 2; // Jobs may hold binary tokens without asking for them.
    // This needs the parameters from user_params_init and the scanner from scanner_init, so it
    // comes after both.
    scanner_set_mode(ctx, ctx->params.ignore_dos_chars, ctx->object_format);
    rip_elapsed_ms(ctx, true);
    return modules_each(ctx, &rip_module::create);
}

// Drops the exact status: the callers report any failure as VMerror.
static bool dict_put(rip_context* ctx, ps_dict* dict, ps_value key, ps_value value) {
    return !failed(ps_dict_put_raw(ctx, dict, key, value));
}

static rip_status dictionaries_create(rip_context* ctx) {
    if (rip_status status = ps_systemdict_init(ctx); failed(status))
        return status;
    if (rip_status status = ps_register_operators(ctx); failed(status))
        return status;
    // The attributes are 0 and not attr_global, which puts these five in local VM although vm_mode
    // is global here. After a failure the ones already made stay in the context, and
    // rip_context_end releases them.
    ctx->userdict = ps_dict_new(ctx, 128, 0);
    ctx->font_directory = ps_dict_new(ctx, 8, 0);
    ctx->errordict = ps_dict_new(ctx, 64, 0);
    ctx->statusdict = ps_dict_new(ctx, 10, 0);
    ctx->error_state = ps_dict_new(ctx, 10, 0);
    if (!ctx->userdict || !ctx->font_directory || !ctx->errordict || !ctx->statusdict || !ctx->error_state)
        return rip_status::VMerror;
    ctx->font_directory->attributes &= ~attr_write;
    if (!dict_put(ctx, ctx->userdict, "#copies"_n, ps_value::of_int(1)) ||
        !dict_put(ctx, ctx->error_state, "recordstacks"_n, ps_false) ||
        !dict_put(ctx, ctx->error_state, "binary"_n, ps_false) ||
        !dict_put(ctx, ctx->error_state, "newerror"_n, ps_false) ||
        !dict_put(ctx, ctx->error_state, "errorinfo"_n, ps_null))
        return rip_status::VMerror;

    if (const std::string& arguments = ctx->config->arguments; !arguments.empty())
        if (ps_string* text = ps_string_from(ctx, arguments, attr_global);
            !text || !dict_put(ctx, ctx->systemdict, "argv"_n, text))
            return rip_status::VMerror;

    ps_value globaldict = ps_dict_get(ctx->systemdict, "globaldict"_n);
    // The order decides the lookup of names: userdict ends on top and is searched first, then
    // globaldict, then systemdict.
    for (ps_dict* dict : {ctx->systemdict, globaldict.as<ps_dict>(), ctx->userdict}) {
        // A successful push takes over this reference. After a failed one it is still ours and
        // must be given back.
        ps_ref(dict);
        if (rip_status status = ps_dstack_push(ctx, dict); failed(status)) {
            ps_unref(ctx, dict);
            return status;
        }
    }
    return rip_status::ok;
}

// systemdict shows the running context's own dictionaries.
static rip_status dictionaries_show(rip_context* ctx) {
    struct {
        ps_value name;
        ps_dict* dict;
    } rows[] = {{"userdict"_n, ctx->userdict},
                {"errordict"_n, ctx->errordict},
                {"$error"_n, ctx->error_state},
                {"statusdict"_n, ctx->statusdict}};
    for (auto [name, dict] : rows) {
        // The context keeps its own reference, which rip_context_end drops, so systemdict needs a
        // second one.
        ps_ref(dict);
        if (rip_status status = ps_dict_put_raw(ctx, ctx->systemdict, name, dict); failed(status)) {
            ps_unref(ctx, dict);
            return status;
        }
    }
    return ps_setglobal(ctx, ctx->vm_mode);
}

static rip_status standard_files_open(rip_context* ctx) {
    ps_value file = ps_file_open(ctx, "%stderr%", mode_write);
    if (file.is_error())
        return file.status();
    // std_in takes over the reference from ps_file_open, and std_out gets one more, because
    // rip_context_end releases each slot by itself. Both hold the error file, opened for writing,
    // until something replaces them.
    ctx->std_in = file; // std_err is set by now
    ctx->std_out = ps_ref(file);
    return rip_status::ok;
}

// After a failure nothing is undone here; the caller leaves that to rip_context_end.
rip_status rip_context_start(rip_context* ctx, const char* start_text) {
    if (rip_status status = parts_create(ctx); failed(status))
        return status;
    if (rip_status status = dictionaries_create(ctx); failed(status))
        return status;
    // The owner frees the string on an early return, until release() hands the reference to the
    // frame.
    ps_owner text(ctx, ps_string_from(ctx, start_text, attr_global));
    if (!text)
        return rip_status::VMerror;
    // Without this attribute the loop would take the string as data and not run it as a program.
    text->attributes |= attr_exec;
    // Nothing has been pushed by this function before, so this frame lies beneath those of the
    // program, and the loop returns to it when they are done.
    auto* start = ps_push_frame<start_frame>(ctx, 0, "@fork"_n);
    if (!start)
        return rip_status::VMerror;
    start->text = {ctx, text.release()};
    if (rip_status status = dictionaries_show(ctx); failed(status))
        return status;
    if (rip_status status = standard_files_open(ctx); failed(status))
        return status;
    // The toplevel steps come last and find the dictionaries, the standard files and the start
    // frame in place.
    return modules_each(ctx, &rip_module::toplevel);
}

// ----- running it

void rip_set_job_state(rip_context* ctx, job_state state) {
    // While a job is flushed, even waiting or expired from rip_context_run is dropped here.
    // ctx->result still tells how the run ended.
    if (state == ctx->job || (ctx->job == job_state::flushing && state != job_state::input_closed))
        return;
    ctx->job = state;
    // The state is stored all the same, so a change from waiting to input_queued and back makes
    // the host hear waiting twice.
    if (state != job_state::input_queued)
        rip_host_job_state(ctx, state);
}

void rip_context_run(rip_context* ctx) {
    rip_set_job_state(ctx, job_state::running);
    if (ctx->config->activated)
        ctx->config->activated(ctx);
    ctx->user_ms_start = rip_user_time_ms(ctx);
    ctx->result = run_result::running;
    rip_status status;
    try {
        status = ps_exec_loop(ctx);
    } catch (...) {
        // A lack of memory, or what the host throws, has left things half done, and nothing may run on with them.
        ctx->result = run_result::expired;
        rip_set_job_state(ctx, job_state::expired);
        throw;
    }
    switch (status) {
    case rip_status::process_wait:
        ctx->result = run_result::process_wait;
        rip_set_job_state(ctx, job_state::waiting);
        break;
    case rip_status::expired:
        ctx->result = run_result::expired;
        rip_set_job_state(ctx, job_state::expired);
        break;
    // The start-up text is over. This isn't expired: the result goes back to not_started.
    case rip_status::finished:
        ctx->result = run_result::not_started;
        rip_set_job_state(ctx, job_state::finished);
        break;
    // The host hears of no new job state here, and ctx->job stays as the program left it.
    case rip_status::terminated:
        ctx->result = run_result::input_wait;
        break;
    // A status without a case of its own, input_wait among them, means that the context waits for
    // input.
    default:
        ctx->result = run_result::input_wait;
        rip_set_job_state(ctx, job_state::waiting);
    }
    // Only time spent inside runs is added up: runs of 30 and 20 ms give 50, however long the host
    // paused between them.
    ctx->user_ms_before += rip_user_time_ms(ctx) - ctx->user_ms_start;
    // The result and the job state are already set, so the host's poll function sees how the run
    // ended.
    rip_host_poll(ctx);
}

// ----- destroying it

// Everything that rip_context_start made, also half of it.
void rip_context_end(rip_context* ctx) {
    // The host is told first, while the context still has its contents.
    if (ctx->config->destroyed)
        ctx->config->destroyed(ctx);
    while (ctx->exec_top) {
        cont_frame* frame = ctx->exec_top;
        // The frame leaves the stack before its cleanup runs, so a cleanup that looks at exec_top
        // doesn't meet its own frame.
        ctx->exec_top = frame->next;
        if (frame->cleanup)
            frame->cleanup(frame, cleanup_reason::context_gone);
    }
    ctx->frame_count = 0;
    // The frames lie in these segments, so the memory may go only after the last cleanup.
    exec_stack_free(ctx);
    ps_ostack_free(ctx);
    // Each slot is emptied before its value is released, so nothing that the release sets off can
    // find a dead object there.
    for (ps_value* v : {&ctx->pending_object, &ctx->job_name, &ctx->std_out, &ctx->std_in, &ctx->std_err})
        ps_unref(ctx, std::exchange(*v, rip_status::ok));
    user_params_unref(ctx, ctx->params);
    ps_dstack_free(ctx);
    // A start that failed early leaves some of these null. systemdict goes last, after the context
    // has given up the dictionaries that it shows.
    for (ps_dict** dict :
         {&ctx->userdict, &ctx->errordict, &ctx->error_state, &ctx->statusdict, &ctx->font_directory, &ctx->systemdict})
        if (*dict)
            ps_unref(ctx, std::exchange(*dict, nullptr));
    scanner_free(ctx);
    // The objects go while the modules' records still exist. After that the order mirrors
    // parts_create: modules, then the memory, then the names.
    vm_empty(ctx);
    ps_free_spent_operators(ctx);
    modules_destroy(ctx);
    vm_destroy(ctx);
    ps_names_free(ctx);
}

// ----- operators

rip_status ps_def_op_in(rip_context* ctx, const char* name, operator_fn* run, int variant, ps_dict* dict) {
    ps_value key = ps_name_intern(ctx, name);
    if (key.is_error())
        return key.status();
    ps_operator* op = ps_operator_new(ctx, key, run, variant);
    if (!op)
        return rip_status::VMerror;
    return ps_dict_put_raw(ctx, dict, key, op);
}

rip_status ps_def_internal_op(rip_context* ctx, const char* name, operator_fn* run, int variant) {
    return ps_def_op_in(ctx, name, run, variant, ctx->systemdict);
}

// Two ends are marked differently: a null pointer closes the list of tables, and a row without a
// name closes a table. After a failure the operators defined so far stay in the dictionary.
static rip_status tables_register(rip_context* ctx, const operator_row* const* tables, ps_dict* dict) {
    for (; *tables; ++tables)
        for (const operator_row* row = *tables; row->name; ++row)
            if (rip_status status = ps_def_op_in(ctx, row->name, row->run, row->variant, dict); failed(status))
                return status;
    return rip_status::ok;
}

rip_status ps_register_operators(rip_context* ctx) {
    if (rip_status status = tables_register(ctx, operator_tables, ctx->systemdict); failed(status))
        return status;
    // The tables add only operators, so PDFDict must have been put into systemdict before this
    // function is called.
    ps_value pdf = ps_dict_get(ctx->systemdict, "PDFDict"_n);
    return tables_register(ctx, pdf_operator_tables, pdf.as<ps_dict>());
}

} // namespace rip
