// What the graphics state says about the making of plates: transfer functions, black generation, undercolour removal
// and halftones. The job's parameters decide whether they are written, applied to the colours, or dropped.
#pragma once

#include "rip/distiller/colour/spaces.h"

#include <cmath>

namespace rip {

// The transfer functions for 8-bit samples of device spaces and of inks.
using dist_transfer_table = std::array<uint8_t, 256>;
struct dist_applied_transfer {
    std::array<dist_transfer_table, 4> lights; // The order is red, green, blue, gray.

    bool operator==(const dist_applied_transfer&) const = default;
    // Inks go through the function of the light that they take away.
    uint8_t operator()(const dist_space& space, size_t i, uint8_t sample) const {
        if (!space.lights.empty() || space.components() == 4)
            return static_cast<uint8_t>(255 - lights[space.lights.empty() ? i : space.lights[i]][255 - sample]);
        return lights[space.components() == 1 ? 3 : i][sample];
    }
    void apply(const dist_space& space, dist_components& values) const {
        for (size_t i = 0; i < space.components(); ++i) {
            const long sample = std::lround(float_range{0, 1}.share_of(values[i]) * 255);
            values[i] = static_cast<float>((*this)(space, i, static_cast<uint8_t>(sample))) / 255;
        }
    }
};

// Gives the transfer functions that colours of this space go through before they are written, or null for none. Equal
// functions have one record, which stays until the job ends.
rip_status dist_transfer_to_apply(dist_state& state, const dist_space& space, const dist_applied_transfer*& result);

// The graphics state has new such procedures: those that need the interpreter run now.
rip_status dist_rendering_prepare(dist_state& state);
// New parameters may ask for procedures that were set earlier: those run now.
rip_status dist_rendering_params_changed(dist_state& state);

// Puts a function in the place of the graphics state's until that changes. The kinds are "TR", "TR0" to "TR3", "BG"
// and "UCR".
rip_status dist_rendering_override(dist_state& state, std::string_view kind, const dist_value& function);

// Gives a sampled transfer function as a PDF function, or as the name Identity.
rip_status dist_transfer_value(dist_state& state, const dist_sampled_function& table, dist_value& result);

// ----- all of these may return `again`: see prepare.h

rip_status dist_capture_transfer_function(dist_state& state, ps_value procedure, dist_value& result);
// Captures a procedure of black generation or undercolour removal, whose results lie in `range`.
rip_status dist_capture_plate_function(dist_state& state, ps_value procedure, float_range range, dist_value& result);
// Gives the name of the standard spot function that the procedure computes, or else a sampled function.
rip_status dist_capture_spot_function(dist_state& state, ps_value procedure, dist_value& result);
// Gives the value of HT for the current halftone, or null when that has no form in PDF.
rip_status dist_capture_halftone(dist_state& state, dist_value& result);

} // namespace rip
