// Work that may have to run a job's procedures. Such a function answers `again` when it has pushed the frame that runs
// one; it is called anew when that frame has ended, and then finds the result.
#pragma once

#include "rip/distiller/state.h"

#include <functional>

// Hands on an error, and `again` too.
#define RETURN_UNLESS_OK(call)                                                                                         \
    if (const rip_status status_ = (call); status_ != rip_status::ok)                                                  \
    return status_

namespace rip {

// From an operator, or from a device's operation that may answer `again`: calls `work` until it is done. `subject` is
// kept alive for that long.
rip_status dist_prepare(rip_context* ctx, ps_value subject, std::function<rip_status()> work);
// The same for the distiller, whose procedures run anew for it: the names in them may have other values by now.
rip_status dist_prepare(dist_state& state, ps_value subject, std::function<rip_status()> work);

// From a mark, which can't wait: takes back what `status` has pushed. Its procedures have run when they were set.
rip_status dist_without_waiting(rip_context* ctx, rip_status status);

} // namespace rip
