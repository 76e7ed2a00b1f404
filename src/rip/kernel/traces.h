// When a job ends, `restore` takes back what it has done in VM. This is about the rest, for hosts that let an instance
// run the programs of one stranger after another.
#pragma once

#include "rip/kernel/context.h"

#include <cstdint>
#include <vector>

namespace rip {

class job_traces {
public:
    // Call this once the host has set the instance up. Every job will find it as it is now.
    explicit job_traces(rip_context* ctx);

    // Call these two when the job server waits for a job, and after it has finished that.
    void begin_job();
    // Returns false when the job has changed what can't be put back. Then the instance must go.
    [[nodiscard]] bool wipe();

private:
    rip_context* const m_ctx;
    const system_params m_system;
    std::vector<ps_string*> m_strings; // They are counted, and go with the instance.
    std::vector<uint8_t> m_bytes;      // This is what they hold, one behind the other.
};

// Operators call this before they change files, the parameters of devices, or what the job server keeps for later jobs.
inline void note_trace(rip_context* ctx) { ctx->has_left_traces = true; }

} // namespace rip
