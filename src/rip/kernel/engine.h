// The engine as its host sees it: start it once, make instances, feed them PostScript.
//
// An instance runs only inside these calls, on the caller's thread, and is driven by one thread at a time.
#pragma once

#include "rip/kernel/config.h"

#include <cstddef>
#include <cstdint>

namespace rip {

struct fs_device; // rip/kernel/filesystem.h

// The answer is unregistered when the engine runs already.
rip_status rip_init();
// Refused (unregistered) while instances live.
rip_status rip_shutdown();

// Null when the engine is not started or memory is short.
rip_context* rip_instance_new(configure_fn* configure, void* user_data);
// `devices` ends with a record without a name and lives as long as the instance. 0, or -1.
int rip_start(rip_context* ctx, const fs_device* devices);
// Runs the instance until it needs more input. The bytes are the caller's again afterwards.
void rip_feed(rip_context* ctx, const char* bytes, size_t length);
// Any thread: an error code, usually `interrupt`, to raise in the running job.
void rip_interrupt(rip_context* ctx, rip_status code);
void rip_end_input(rip_context* ctx);
void rip_quit_job_server(rip_context* ctx);
// Ends the job and clears *ctx.
void rip_instance_destroy(rip_context** ctx);
// The same, but number and configuration stay; it can be started again.
void rip_instance_reboot(rip_context* ctx);
bool rip_instance_alive(const rip_context* ctx);

} // namespace rip
