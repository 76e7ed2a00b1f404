// What the files of this folder share with each other and with the shadings.
#pragma once

#include "rip/colour/colour.h"
#include "rip/kernel/context.h"

#include <algorithm>

namespace rip {

inline bool is_separation(const colour_record& c) { return c.flags & cspace_separation; }
inline bool is_devicen(const colour_record& c) { return c.flags & cspace_devicen; }

// Takes the operands of setcolor from the top of the stack. They stay there after an error.
rip_status colour_set_components(rip_context* ctx, colour_record& colour, bool overprint, bool overprint_mode);
rip_status colour_set_indexed(rip_context* ctx, colour_record& colour, int64_t index, bool overprint,
                              bool overprint_mode);
rip_status colour_set_separation(rip_context* ctx, colour_record& colour, float tint, bool overprint,
                                 bool overprint_mode);

// Finds the array of the Indexed, Separation or DeviceN space that `bit` names, beneath the spaces that wrap it. A job
// can write to these arrays after it has set them, so this returns null when the lookup or tint transform is no longer
// sound. Callers return typecheck then.
ps_array* colour_special_space(const colour_record& colour, uint32_t bit);

// Tells the device chain that the colour has changed, if it is the current one.
rip_status colour_announce(rip_context* ctx, const colour_record& colour);
// Runs black generation and undercolour removal on an RGB colour, and leaves the four inks on the stack.
rip_status colour_push_separated(rip_context* ctx, colour_record& colour);
// Runs the transfer functions on the tints of a DeviceN colour that is painted as itself, and announces it.
rip_status colour_finish_devicen(rip_context* ctx, colour_record& colour, bool overprint);

// Makes a gray, RGB or CMYK colour whose levels are still to be set.
colour_record colour_plain(int32_t family, int32_t profile);
// Both convert the first three values in place.
void hsb_to_rgb(float (&v)[4]);
void rgb_to_hsb(float (&v)[3]);

rip_status pop_number(rip_context* ctx, float& value);

} // namespace rip
