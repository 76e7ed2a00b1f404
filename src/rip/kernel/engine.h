// This is the engine as its host sees it: the host starts it once, makes instances, and feeds them PostScript.
//
// An instance runs only inside these calls, on the caller's thread, and is driven by one thread at a time.
#pragma once

#include "rip/kernel/config.h"

#include <cstddef>
#include <cstdint>

namespace rip {

struct fs_device; // rip/kernel/filesystem.h

// These settings hold for all instances.
struct rip_startup {
    bool reports_memory = false; // Each instance tells how much memory it has reserved.
};
// The answer is unregistered when the engine runs already.
rip_status rip_init(const rip_startup& settings = {});
// The answer is unregistered while instances live.
rip_status rip_shutdown();

// Returns null when the engine is not started or memory is short.
rip_context* rip_instance_new(configure_fn* configure, void* user_data);
// Starts the instance and returns 0, or -1 after a failure. The table of devices ends with a record without a name, and
// must live as long as the instance.
int rip_start(rip_context* ctx, const fs_device* devices);
// Runs the instance until it needs more input. The bytes are the caller's again afterwards.
void rip_feed(rip_context* ctx, const char* bytes, size_t length);
// Raises an error, usually `interrupt`, in the running job. Any thread may call it.
void rip_interrupt(rip_context* ctx, rip_status code);
void rip_end_input(rip_context* ctx);
void rip_quit_job_server(rip_context* ctx);
// Ends the job and clears *ctx.
void rip_instance_destroy(rip_context** ctx);
// Ends the job too, but keeps the instance's number and configuration, so that it can be started again.
void rip_instance_reboot(rip_context* ctx);
bool rip_instance_alive(const rip_context* ctx);
// Returns how many bytes its memory has grown to. The system gets few of them back before the instance ends, unless the
// next function is called.
uint64_t rip_instance_memory(const rip_context* ctx);
// Gives the system back what the instance holds without use, if that is much. Call it when others will need memory
// before this instance does.
void rip_return_freed_memory(rip_context* ctx);

} // namespace rip
