// Which plates a colour leaves as they are under overprint. Only jobs that simulate overprint (SimulateOverprint) ask.
#pragma once

#include "rip/colour/colour.h"

namespace rip {

// Of colour_flags, from colour_overprint_mask on: the plates that stay untouched. 0: paint as usual.
uint32_t sep_overprint_mask(rip_context* ctx, const colour_record& colour, bool painting, bool overprint, bool mode);
// The same for the current state's overprint settings; 0 unless overprint is simulated.
uint32_t gs_separation_hook(rip_context* ctx, const colour_record& colour, bool painting);
// Gray, or CMYK with no ink but black.
bool sep_is_process_black(const colour_record& colour);
// Does it paint spot colours, for which the process plates stand in?
bool sep_has_spots(rip_context* ctx, const colour_record& colour);
// An overprinting image in RGB or CMYK, or an overprinting white: it must not cover spot colours beneath it.
bool sep_merges_with_spots(rip_context* ctx, const colour_record& colour, bool image);
// True when a mark in this colour is to be dropped.
bool sep_knockout_test(rip_context* ctx, const colour_record& colour);

} // namespace rip
