// Making patterns, and renewing those whose cells have expired.
#pragma once

#include "rip/graphics/path.h"
#include "rip/kernel/value.h"

#include <optional>

namespace rip {

struct operator_row;
struct ps_dict;

// Makes the pattern of a dictionary and a matrix, which may be ps_no_value. A counted reference to the instance
// dictionary is written to `instance`. When the answer is `again`, the pattern is complete only after the pushed frames
// have ended, and `instance` has to stay in place until then. With `seen`, the pattern will show only there in device
// space.
rip_status pattern_make(rip_context* ctx, ps_dict* dictionary, ps_value matrix, ps_holder& instance,
                        const std::optional<device_box>& seen = {});

// A device that writes a page description keeps cells in a form of its own, which no other device or job can use. It
// calls this function when it opens, when it closes and between its jobs.
void pattern_expire_cells(rip_context* ctx);
// If the instance on top of the operand stack belongs to a tiling pattern whose cell has expired or waits to be
// recorded, replaces it by one that is made anew, in the same place on the page, and then executes `next`. That returns
// `again`, unless it fails. Any other operand stays as it is, and the answer is `ok`.
rip_status pattern_renew(rip_context* ctx, ps_value next);

bool pattern_record_release(rip_context* ctx, ps_object* object);

extern const operator_row pattern_operators[]; // makepattern

} // namespace rip
