// The job's halftones and transfer functions, where the options ask to preserve them.
#pragma once

#include "rip/translator/options.h"
#include "rip/translator/resources.h"

#include <memory>

namespace rip {

struct xlat_job;

// The halftone and the transfer functions in force. Null stands for those that the printer has by itself.
struct xlat_screening {
    const xlat_resource *halftone = nullptr, *transfer = nullptr;

    bool operator==(const xlat_screening&) const = default;
};

// What a job remembers of halftones and transfer functions.
struct xlat_rendering {
    std::optional<ps_holder> default_halftone; // The page device began with this halftone.
    // These are the halftone and the four transfer procedures that were seen last; `current` is what they have become.
    std::vector<ps_holder> sources;
    xlat_screening current;
};

// Called when the page device has been set up: the halftone in force then is the device's, not the job's.
void xlat_note_default_halftone(xlat_job& job);
// Called when the job has set transfer procedures. Those that need the interpreter are sampled now, so it may return
// `again`.
rip_status xlat_prepare_transfer(xlat_job& job);

rip_status xlat_current_screening(xlat_job& job, xlat_screening& screening);
// Writes the operators that lead from one screening to the other.
void xlat_select_screening(const xlat_screening& from, const xlat_screening& to, xlat_text& out, xlat_uses& uses);
// Writes the entries that a new dictionary of halftones or transfer functions begins with.
void xlat_write_rendering_defaults(const xlat_options& options, xlat_kind kind, xlat_text& out);

// Returns the colorant's screen angle, if the current halftone has a screen for each colorant.
std::optional<float> xlat_screen_angle(rip_context* ctx, std::string_view colorant);

} // namespace rip
