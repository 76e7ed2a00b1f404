// What other folders use of the stack, comparison and type operators.
#pragma once

#include "rip/kernel/context.h"

namespace rip {

// `eq`: numbers by value, names and strings by their text, arrays when they share the same elements.
bool ps_objects_equal(const rip_context* ctx, ps_value a, ps_value b);
bool ps_name_equals_string(const rip_context* ctx, ps_value name, ps_value string);

// Operands above the nearest mark, or -1.
int ps_count_to_mark(const rip_context* ctx);
operator_fn psop_cleartomark, psop_mark;

// The object with other attributes: itself, or a new one over the same content. Takes over the caller's reference; on
// an error the caller keeps it. Setting attr_exec makes arrays procedures.
ps_value ps_object_set_attrs(rip_context* ctx, ps_value object, uint32_t set, uint32_t clear);

} // namespace rip
