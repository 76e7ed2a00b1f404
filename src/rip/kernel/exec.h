// The kernel's files share these details of running programs.
#pragma once

#include "rip/kernel/context.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

namespace rip {

// This is the local area of a frame with frame_procedure. Such a frame has no run function, because the exec loop runs
// it directly.
struct procedure_frame {
    ps_array* procedure;    // It is counted, and null once the last element runs.
    const ps_value* cursor; // It points to the next element.
    const ps_value* end;
};

// Frees the segments of the exec stack. All frames must have been cleaned up.
void exec_stack_free(rip_context* ctx);

// The operand stack has two words beneath its first slot, so that an operator may look at two operands before it knows
// how many there are.
inline constexpr int ostack_sentinels = 2;
bool ps_ostack_init(rip_context* ctx, int slots);
void ps_ostack_free(rip_context* ctx);
// Applies a new value of MaxOpStack.
void ps_ostack_limit(rip_context* ctx);

rip_status user_params_init(rip_context* ctx);
void system_params_init(rip_context* ctx);

extern const operator_row exec_operators[], control_operators[], stack_operators[], type_operators[], math_operators[],
    state_operators[], system_operators[], scanner_operators[], binary_operators[], bind_operators[],
    resource_operators[], device_operators[], object_output_operators[];

} // namespace rip
