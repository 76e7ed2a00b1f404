/*
 * Creates, starts, feeds, reboots and destroys interpreter instances behind a process-wide switch,
 * which must be on before an instance is made and can't go off while one is counted. rip_start
 * wraps the start file in PostScript text and marks the instance as running. The text itself runs
 * with the first rip_feed or rip_end_input, before their own input. Reboot and destruction share
 * one teardown, which ends the job before it shuts down memory. Configuration and system
 * parameters are separate heap objects, so they outlive a reboot.
 */
#include "rip/kernel/engine.h"

#include "platform/environment.h"
#include "rip/kernel/exec.h"
#include "rip/kernel/file.h"
#include "rip/kernel/filesystem.h"
#include "rip/kernel/memory.h"

#include <atomic>
#include <mutex>
#include <new>
#include <string>

namespace rip {

namespace {
// The two atomics are used without the lock while instances are being built.
struct {
    std::mutex lock; // of the two below
    bool started = false;
    int instances = 0;
    std::atomic<bool> reports_memory{false};
    std::atomic<uint32_t> numbers{0};
} engine;
} // namespace

rip_status rip_init(const rip_startup& settings) {
    std::lock_guard guard(engine.lock);
    if (engine.started)
        return rip_status::unregistered;
    engine.reports_memory = settings.reports_memory;
    engine.started = true;
    return rip_status::ok;
}

rip_status rip_shutdown() {
    std::lock_guard guard(engine.lock);
    // An instance still under construction counts too, because rip_instance_new raises the count
    // before it builds anything.
    if (!engine.started || engine.instances)
        return rip_status::unregistered;
    engine.started = false;
    return rip_status::ok;
}

// ----- instances

static rip_status memory_create(rip_context* ctx) {
    const rip_config& config = *ctx->config;
    uint64_t reserve = config.reserve_size ? config.reserve_size() : 0;
    if (rip_status status = mem_init(ctx, reserve); failed(status))
        return status;
    if (engine.reports_memory)
        rip_printf(ctx, "Mem reserved for Drun = %ld MBytes\n", static_cast<long>(mem_reserved(ctx) >> 20));
    constexpr uint64_t usual_raster_memory = 156866048;
    // This must follow mem_init, since the host's callback is given the size of the reserve.
    ctx->raster_memory = config.raster_memory ? config.raster_memory(ctx, mem_reserved(ctx)) : usual_raster_memory;
    system_params_init(ctx);
    return rip_status::ok;
}

static void context_clear(rip_context* ctx) {
    ctx->refs = 1;
    ctx->type = type_context;
    ctx->result = run_result::not_started;
    ctx->job = job_state::started;
}

static void instance_free(rip_context* ctx) {
    delete ctx->system;
    delete ctx->config;
    delete ctx;
}

rip_context* rip_instance_new(configure_fn* configure, void* user_data) {
    {
        std::lock_guard guard(engine.lock);
        if (!engine.started)
            return nullptr;
        // Counting first keeps rip_shutdown from succeeding while the instance is built outside
        // the lock. The failure path at the end takes the count back.
        ++engine.instances;
    }
    auto* ctx = new (std::nothrow) rip_context();
    if (ctx) {
        context_clear(ctx);
        ctx->number = ++engine.numbers;
        ctx->config = new (std::nothrow) rip_config;
        ctx->system = new (std::nothrow) system_params;
        // The host fills in the configuration before memory_create, which reads reserve_size and
        // raster_memory from it.
        if (ctx->config && configure)
            configure(*ctx->config, user_data);
        if (ctx->config && ctx->system && !failed(memory_create(ctx)))
            return ctx;
        instance_free(ctx);
    }
    std::lock_guard guard(engine.lock);
    --engine.instances;
    return nullptr;
}

int rip_start(rip_context* ctx, const fs_device* devices) {
    if (!ctx || ctx->result != run_result::not_started)
        return -1;
    if (ctx->exec_top) // its start-up procedure has ended
        rip_instance_reboot(ctx);
    // After a reboot the context is blank, so memory is made anew from the configuration that was
    // kept.
    if (!ctx->mem && failed(memory_create(ctx)))
        return -1;
    // A reboot would wipe these fields, so they are set after it.
    ctx->host_devices = devices;
    ctx->result = run_result::running;
    ctx->job = job_state::started;
    rip_host_job_state(ctx, job_state::started);

    const char* named = ctx->config->start_file ? ctx->config->start_file(ctx) : nullptr;
    // The environment counts only when the callback is absent or returns null. An empty name from
    // the callback leads straight to the default file.
    std::string file = named ? named : platform::environment("DRUNINIT").value_or("");
    if (file.empty())
        file = "%lib%init.ps";
    std::string escaped;
    // Escaping keeps the name a single PostScript string: a(b.ps becomes (a\(b.ps).
    for (char c : file) {
        if (c == '(' || c == ')' || c == '\\')
            escaped += '\\';
        escaped += c;
    }
    std::string text =
        "{(" + escaped + ") run} stopped { errordict begin {handleerror} stopped {errorbackstop} if end } if";
    if (!failed(rip_context_start(ctx, text.c_str())))
        return 0;
    rip_context_end(ctx);
    // With this state rip_start accepts the instance again.
    ctx->result = run_result::not_started;
    rip_set_job_state(ctx, job_state::finished);
    return -1;
}

bool rip_instance_alive(const rip_context* ctx) {
    return ctx && ctx->result != run_result::not_started && ctx->result != run_result::expired;
}

// The start-up text runs with the first call.
static bool first_run(rip_context* ctx) {
    if (rip_instance_alive(ctx) && ctx->job == job_state::started)
        rip_context_run(ctx);
    // The run may have ended the instance, so callers get its state from after the run.
    return rip_instance_alive(ctx);
}

void rip_feed(rip_context* ctx, const char* bytes, size_t length) {
    // The start-up text runs even when length is 0.
    if (!first_run(ctx) || !length || !ps_stdin_queue_data(ctx, bytes, length))
        return;
    rip_context_run(ctx);
    if (rip_instance_alive(ctx))
        ps_stdin_detach(ctx);
}

void rip_interrupt(rip_context* ctx, rip_status code) {
    if (ctx)
        ctx->pending_interrupt.store(code);
}

void rip_end_input(rip_context* ctx) {
    if (first_run(ctx) && ps_stdin_queue_end(ctx))
        rip_context_run(ctx);
}

void rip_quit_job_server(rip_context* ctx) {
    if (!rip_instance_alive(ctx))
        return;
    // A password goes in as a hexadecimal string, so no byte of it can upset the syntax: "a)"
    // gives <6129>. Then "true exch" puts the boolean beneath the password, the order startjob
    // takes them in.
    std::string text = "\n";
    if (const std::string& password = ctx->system->start_job_password; !password.empty()) {
        text += '<';
        for (unsigned char c : password) {
            text += "0123456789abcdef"[c >> 4];
            text += "0123456789abcdef"[c & 15];
        }
        text += '>';
    } else
        text += '0';
    text += " true exch startjob quit ";
    rip_feed(ctx, text.data(), text.size());
}

// Lets the job end as jobs do, then gives back everything but the configuration.
static void instance_end(rip_context* ctx) {
    if (ctx->exec_top) {
        try {
            if (rip_instance_alive(ctx)) {
                rip_end_input(ctx);
                rip_end_input(ctx);
                rip_quit_job_server(ctx);
            }
        } catch (...) {
            // Memory is short, or the host has thrown something. What the job holds is given back all the same.
        }
        rip_set_job_state(ctx, job_state::finished);
        rip_context_end(ctx);
    }
    // Memory exists from rip_instance_new on, so this is also needed for an instance that was
    // never started.
    mem_shutdown(ctx);
}

void rip_instance_reboot(rip_context* ctx) {
    instance_end(ctx);
    uint32_t number = ctx->number;
    rip_config* config = ctx->config;
    system_params* system = ctx->system;
    bool overprint = ctx->overprint_simulated;
    // The context is rebuilt at the same address, so the host's pointer stays good. A field not
    // saved above returns to its initial value.
    ctx->~rip_context();
    new (ctx) rip_context();
    context_clear(ctx);
    ctx->number = number;
    ctx->config = config;
    ctx->system = system;
    ctx->overprint_simulated = overprint;
}

void rip_instance_destroy(rip_context** instance) {
    if (!instance || !*instance)
        return;
    instance_end(*instance);
    instance_free(std::exchange(*instance, nullptr));
    std::lock_guard guard(engine.lock);
    // The count drops last, so rip_shutdown is refused until the teardown is over.
    --engine.instances;
}

} // namespace rip
