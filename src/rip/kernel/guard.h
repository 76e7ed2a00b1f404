// An operator that fails leaves the stacks as they were. One that runs PostScript programs notes down how they were
// before it starts.
#pragma once

#include "rip/kernel/value.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace rip {

struct rip_context;
struct operator_row;

extern const operator_row guard_operators[];

struct stack_state {
    ptrdiff_t below; // the number of operands beneath the operator's own
    uint32_t dictionaries, vm_mode;
};
stack_state ps_note_stacks(const rip_context* ctx, int own_operands);
// Drops what has been added since, and pushes the operator's own operands again.
void ps_restore_stacks(rip_context* ctx, const stack_state& before, std::span<const ps_value> own_operands);

// Executes the program as an operator: when it fails or stops, the stacks are put back before the error goes on.
rip_status ps_exec_guarded(rip_context* ctx, ps_value program);

} // namespace rip
