// Making patterns, and renewing those whose cells have expired.
#pragma once

namespace rip {

// Makes the pattern of a dictionary and a matrix, which may be ps_no_value. A counted reference to the instance
// dictionary is written to `instance`. When the answer is `again`, the pattern is complete only after the pushed frames
// have ended, and `instance` has to stay in place until then.
rip_status pattern_make(rip_context* ctx, ps_dict* dictionary, ps_value matrix, ps_value& instance);

// A device that writes a page description keeps cells in a form of its own, which no other device or job can use. It
// calls this function when it opens, when it closes and between its jobs.
void pattern_expire_cells(rip_context* ctx);
// True if the value is the instance of a tiling pattern whose cell has expired or waits to be recorded.
bool pattern_has_expired(const rip_context* ctx, ps_value instance);
// Replaces the expired instance on top of the operand stack by one that is made anew, in the same place on the page,
// and then executes `next`. Returns `again`, unless it fails.
rip_status pattern_renew(rip_context* ctx, ps_value next);

bool pattern_record_release(rip_context* ctx, ps_object* object);

} // namespace rip
