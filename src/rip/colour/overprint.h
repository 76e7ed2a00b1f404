// Which plates a colour leaves as they are under overprint.
#pragma once

#include "rip/graphics/colour.h"

namespace rip {

// ----- every job (overprintops.cpp)

// Marks the plates that the colour leaves untouched under these overprint settings.
void gs_overprint_setup(rip_context* ctx, colour_record& colour, bool overprint, bool mode);
// Changes how the marks that follow overprint, the current colour included. `again`: a frame has the rest to do.
rip_status gs_set_overprint(rip_context* ctx, bool overprint, bool mode);
// Overprint mode leaves inks alone only for colours that are amounts of the output's own inks. This tells whether that
// holds for a CMYK colour with this profile: it is the output's, or the colour has none (0 or less).
bool gs_colorant_count_matches(rip_context* ctx, int32_t profile);

// ----- jobs that simulate overprint (SimulateOverprint; overprint.cpp)

// Returns the plates that stay untouched, as the bits of colour_flags from colour_overprint_mask on. It returns 0 when
// the colour is painted as usual.
uint32_t sep_overprint_mask(rip_context* ctx, const colour_record& colour, bool painting, bool overprint, bool mode);
// Does the same with the current state's overprint settings. It returns 0 unless overprint is simulated.
uint32_t sep_current_overprint_mask(rip_context* ctx, const colour_record& colour, bool painting);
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
