// Other folders use these parts of the stack, comparison and type operators.
#pragma once

#include "rip/kernel/context.h"

namespace rip {

// Compares as `eq` does: numbers by value, names and strings by their text, and arrays by the place of their elements.
bool ps_objects_equal(const rip_context* ctx, ps_value a, ps_value b);
bool ps_name_equals_string(const rip_context* ctx, ps_value name, ps_value string);

// Returns the number of operands above the nearest mark, or -1.
int ps_count_to_mark(const rip_context* ctx);
operator_fn psop_cleartomark, psop_mark;

// Returns the object with other attributes: either itself, or a new one over the same content. It takes over the
// caller's reference, unless it fails. Setting attr_exec makes an array a procedure.
ps_value ps_object_set_attrs(rip_context* ctx, ps_value object, uint32_t set, uint32_t clear);

} // namespace rip
