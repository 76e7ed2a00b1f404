// `bind` replaces the names in a procedure by the operators that they mean now.
#pragma once

#include "rip/kernel/context.h"

namespace rip {

// Changes the procedure and those in it in place.
rip_status ps_bind_procedure(rip_context* ctx, ps_array* procedure);

} // namespace rip
