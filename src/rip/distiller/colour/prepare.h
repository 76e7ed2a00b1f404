// Work that may have to run a job's procedures. Such a function returns `again` when it has pushed the frame that runs
// one; it is called anew when that frame has ended, and then finds the result.
#pragma once

#include "rip/distiller/state.h"

#include <functional>

// Hands on an error, and `again` too.
#define RETURN_UNLESS_OK(call)                                                                                         \
    if (const rip_status status_ = (call); status_ != rip_status::ok)                                                  \
    return status_

namespace rip {

// Calls `work` until it is done, and keeps `subject` alive for that long. Only an operator, or a device's operation
// that may return `again`, can call this.
rip_status dist_prepare(rip_context* ctx, ps_value subject, std::function<rip_status()> work);
// Does the same for the distiller, and has procedures run anew, since the names in them may have other values by now.
rip_status dist_prepare(dist_state& state, ps_value subject, std::function<rip_status()> work);

// A mark can't wait, so this turns `again` into an error and takes back the frame that was pushed. It doesn't happen
// for procedures that ran when they were set.
rip_status dist_without_waiting(rip_context* ctx, rip_status status);

} // namespace rip
