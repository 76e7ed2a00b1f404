// A halftone as the graphics state has it: the screens and transfer functions of a halftone dictionary.
#pragma once

#include "rip/kernel/value.h"

#include <array>
#include <cstdint>
#include <span>

namespace rip {

struct gstate;

enum class screen_kind : uint8_t {
    spot_function = 1,
    threshold_string = 3,
    threshold_file = 6,
    two_squares = 10,
    threshold_16 = 16,
    stochastic = 99,
};

// One screen of a halftone.
struct halftone_entry {
    int32_t id; // The cache has the screen's tile under this key.
    screen_kind kind;
    bool accurate;          // AccurateScreens was asked for.
    bool has_effects;       // The spot function does more than compute.
    int32_t cells;          // A tile's side has this many cells. More of them fit the request better.
    ps_value colorant;      // This is a name, or 0 for all colorants.
    ps_value transfer;      // This is a procedure or ps_no_value.
    float frequency, angle; // These are fitted to the device's pixels.
    float requested_frequency, requested_angle;
    int32_t quarter_turns;                  // The rest of the angle, below 90 degrees, is that of the tile's vectors.
    ps_value spot;                          // The spot function is counted.
    int32_t px, py, qx, qy;                 // The tile of a spot function repeats by these two vectors.
    int32_t width, height, width2, height2; // These are the sizes of the one or two threshold arrays.
    ps_value source;                        // The string with the thresholds is counted.
};

// The screens of one halftone dictionary. Only their cells change later, when the resolution does.
struct halftone_set : ps_object {
    int32_t type; // HalftoneType, 1 to 99
    int32_t count;
    halftone_entry* entries; // They lie in the same block, after this record.

    std::span<halftone_entry> all() const { return {entries, static_cast<size_t>(count)}; }
};

// Finds the screen for a colorant. Returns null when the halftone has none.
const halftone_entry* halftone_find_entry(const halftone_set* set, ps_value colorant);
// These find a colorant's transfer function, or return ps_no_value. The halftone's own has priority over the state's.
ps_value halftone_transfer_for_process(const gstate& gs, int process_index);
ps_value halftone_transfer_for_colorant(const gstate& gs, ps_value colorant);
// Returns those for red, green, blue and gray. A halftone for printers names the inks in place of the lights.
std::array<ps_value, 4> halftone_transfers_in_force(const gstate& gs);

} // namespace rip
