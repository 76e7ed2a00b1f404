// What the files of the interpreter share about running programs.
#pragma once

#include "rip/kernel/context.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

namespace rip {

// The local area of a procedure's frame (frame_procedure). These frames have no run function: the exec loop runs them.
struct procedure_frame {
    ps_array* procedure;    // counted; null once the last element runs
    const ps_value* cursor; // the next element
    const ps_value* end;
};

// Frees the segments; all frames have been cleaned up.
void exec_stack_free(rip_context* ctx);

// The operand stack: a block with two words beneath the first slot, so that operators may look at two operands before
// they know how many there are.
inline constexpr int ostack_sentinels = 2;
bool ps_ostack_init(rip_context* ctx, int slots);
void ps_ostack_free(rip_context* ctx);
// MaxOpStack has changed.
void ps_ostack_limit(rip_context* ctx);

rip_status user_params_init(rip_context* ctx);
void system_params_init(rip_context* ctx);

extern const operator_row exec_operators[], control_operators[], stack_operators[], type_operators[], math_operators[],
    state_operators[], system_operators[], scanner_operators[], binary_operators[], bind_operators[],
    resource_operators[], device_operators[], object_output_operators[];

} // namespace rip
