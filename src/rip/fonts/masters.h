// Multiple-master fonts as dictionaries. An instance is the same charstrings with other weights.
#pragma once

#include "rip/fonts/entries.h"

#include <vector>

namespace rip {

std::vector<float> font_weight_vector(const ps_dict* font); // The result is empty if the font has no WeightVector.

// Returns the name of an instance: the font's own name up to its first "_", then the coordinate and the kind of each
// axis. A font without axes keeps its name.
ps_value font_weight_name(rip_context* ctx, ps_value name, const ps_dict* font);

// Where WeightVector isn't that of the program under /CFF, puts a program of these weights there and writes the entries
// that depend on them anew (cffsets.cpp).
rip_status cff_font_follow_weights(rip_context* ctx, ps_dict* font);

// Blends the entries of a Type 1 font that was copied from a defined one and then got other weights.
rip_status mm_follow_weights(rip_context* ctx, ps_dict* font);

// This operator stands in internaldict: font weights setweightvector -
rip_status op_setweightvector(rip_context* ctx, ps_object* self);

} // namespace rip
