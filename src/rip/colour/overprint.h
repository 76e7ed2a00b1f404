// Which plates a colour leaves as they are under overprint. Only jobs that simulate overprint (SimulateOverprint) ask.
#pragma once

#include "rip/colour/colour.h"

namespace rip {

// Returns the plates that stay untouched, as the bits of colour_flags from colour_overprint_mask on. It returns 0 when
// the colour is painted as usual.
uint32_t sep_overprint_mask(rip_context* ctx, const colour_record& colour, bool painting, bool overprint, bool mode);
// Does the same with the current state's overprint settings. It returns 0 unless overprint is simulated.
uint32_t gs_separation_hook(rip_context* ctx, const colour_record& colour, bool painting);
// Tells whether the colour is a gray, or a CMYK colour with no ink but black.
bool sep_is_process_black(const colour_record& colour);
// Tells whether the colour paints spot colours for which the process plates stand in.
bool sep_has_spots(rip_context* ctx, const colour_record& colour);
// Lets a colour that was converted to process colorants remember the spot colours that it stands for. It then keeps the
// source's colour space without a reference.
void sep_keep_spots(rip_context* ctx, const colour_record& source, colour_record& converted);
// Tells whether the mark must not cover spot colours beneath it. That holds for an overprinting image in RGB or CMYK,
// and for an overprinting white.
bool sep_merges_with_spots(rip_context* ctx, const colour_record& colour, bool image);
// Tells whether a mark in this colour is to be dropped.
bool sep_knockout_test(rip_context* ctx, const colour_record& colour);

} // namespace rip
