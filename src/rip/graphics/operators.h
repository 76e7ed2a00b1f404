// The operator tables of this folder, and small helpers for its operators.
#pragma once

#include "rip/graphics/device.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

namespace rip {

extern const operator_row matrix_operators[];
extern const operator_row gstate_operators[];
extern const operator_row path_operators[];
extern const operator_row paint_operators[];
extern const operator_row upath_operators[];
// These two belong to upath_operators.
operator_fn op_pathforall, op_upath;
// These are the operators of PDF content that share their code.
extern const operator_row gstate_pdf_operators[], path_pdf_operators[];
extern const rip_module graphics_module;
extern const save_graphics graphics_save_hooks;
extern const dev_class null_device, nullfilter_device;

// Takes a step that changes the whole graphics state. Devices that ask for it hear of the event before and after.
rip_status gs_run_with_events(rip_context* ctx, int32_t event, ps_value marker, state_step* step, int32_t operation);

inline int operator_variant(const ps_object* self) {
    return static_cast<int>(static_cast<const ps_operator*>(self)->variant);
}

// Makes an operand of a coordinate. Programs expect whole numbers as integers.
rip_status coordinate_value(float v, ps_value& result);
// Pushes a device point as two numbers in user space. The caller has made room for them.
rip_status ps_push_user_point(rip_context* ctx, device_point p);

} // namespace rip
