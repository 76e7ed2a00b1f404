// `bind` replaces the names in a procedure by the operators that they mean now.
#pragma once

#include "rip/kernel/context.h"

namespace rip {

// Changes the procedure and those in it in place.
rip_status ps_bind_procedure(rip_context* ctx, ps_array* procedure);

// True for the spot functions of well-known prologs that read a bitmap: they answer 1 where a bit is set, and else 0.
bool ps_is_bitmap_spot(const rip_context* ctx, ps_value procedure);
// The string of 8 bytes that such a spot function reads, or null when it is another function or reads something else.
ps_string* ps_bit_pattern_of(rip_context* ctx, ps_value procedure);

} // namespace rip
