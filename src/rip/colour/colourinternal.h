// Between the files of this folder.
#pragma once

#include "rip/colour/colour.h"
#include "rip/kernel/context.h"

namespace rip {

// The operands that setcolor takes, from the top of the stack; popped unless an error is answered.
rip_status colour_set_components(rip_context* ctx, colour_record& colour, bool overprint, bool overprint_mode);
rip_status colour_set_indexed(rip_context* ctx, colour_record& colour, int64_t index, bool overprint,
                              bool overprint_mode);
rip_status colour_set_separation(rip_context* ctx, colour_record& colour, float tint, bool overprint,
                                 bool overprint_mode);
// The array of an Indexed, Separation or DeviceN space, beneath a Pattern space and (for the last two) an Indexed one.
ps_array* colour_special_space(const colour_record& colour, uint32_t bit);
// Tells the chain that a colour has changed, when it is the current one.
rip_status colour_announce(rip_context* ctx, const colour_record& colour);
// Runs black generation and undercolour removal for currentcmykcolor, which gets four results on the stack.
rip_status colour_push_separated(rip_context* ctx, colour_record& colour);
// The tints of a DeviceN colour that is painted as itself are set.
rip_status colour_finish_devicen(rip_context* ctx, colour_record& colour, bool overprint);

// A colour of a process model, its levels still to be set.
colour_record colour_plain(int32_t family, int32_t profile);
void hsb_to_rgb(float (&v)[4]);
void rgb_to_hsb(float (&v)[3]);

rip_status pop_number(rip_context* ctx, float& value);

} // namespace rip
