// Screen cells and the tiles made from them.
#pragma once

#include "rip/colour/halftone.h"
#include "rip/colour/procedures.h"
#include "rip/kernel/context.h"
#include "rip/tables.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace rip {

struct colour_globals {
    int32_t last_screen = 0;                           // the last id that a halftone entry was given
    std::vector<std::unique_ptr<halftone_tile>> tiles; // The most recently used one comes last.
    procedure_cache procedures;
    // Counts how often transfer functions were set, so that a device can tell when the same ones are set again.
    uint64_t transfers_set = 0;
    // The profile that was made last for a calibrated space, and what that space was made of. The groups of a page
    // mostly have the same space.
    std::string calibrated_space;
    std::vector<uint8_t> calibrated_profile;
};

// Finds the cell nearest to the requested frequency and angle whose corners lie on device pixels.
void screen_fit_cell(const rip_context* ctx, halftone_entry& entry);
// Makes the tile for a pattern that repeats by the vectors p and q; its thresholds are still to be set. The brick is as
// high as the greatest common divisor of the vectors' heights, and has the area of their parallelogram.
std::unique_ptr<halftone_tile> screen_new_tile(int32_t id, int32_t px, int32_t py, int32_t qx, int32_t qy);
// True for a spot function that does more than compute, such as one that counts the dots of its bitmap. It must run
// when it is set, whether or not the page is screened.
bool screen_spot_has_effects(rip_context* ctx, ps_value spot);
// The halftone that another one takes the place of, with the references of the graphics state.
struct former_halftone {
    ps_owner<halftone_set*> set;
    ps_owner<ps_dict*> dict;
    bool by_operator, is_default;
};
// Pushes a frame that makes the tiles which the current halftone lacks, and returns `again`. When a spot function
// fails, the former halftone comes back, so that a program that catches the error can still paint and show its pages.
rip_status screen_make_tiles(rip_context* ctx, const former_halftone& former = {});
// True for `defaultspot` itself, and for a procedure that only calls it.
bool screen_spot_is_default(const rip_context* ctx, ps_value spot);
// The default spot function at a point. Between its dots and its holes, fine ones have a third part.
float screen_default_spot(float x, float y, bool fine);
// True when the page's pixels are small enough for fine spots, or when the user wants them all the same.
bool screen_spots_are_fine(const rip_context* ctx);
bool halftone_release(rip_context* ctx, ps_object* object);

extern const rip_module colour_module;

} // namespace rip
