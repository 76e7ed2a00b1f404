// The job's halftones and transfer functions, where the options ask to preserve them.
#pragma once

#include "rip/translator/options.h"
#include "rip/translator/resources.h"

#include <memory>

namespace rip {

struct xlat_job;

// Null: what the output device has by itself.
struct xlat_screening {
    const xlat_resource *halftone = nullptr, *transfer = nullptr;

    bool operator==(const xlat_screening&) const = default;
};

// A part of the job.
struct xlat_rendering {
    std::unique_ptr<ps_holder> default_halftone; // that the page device began with
    // The halftone and the four transfer procedures that were seen last, and what they have become.
    std::deque<ps_holder> sources;
    xlat_screening current;
};

// The page device has been set up: its halftone is not the job's.
void xlat_note_default_halftone(xlat_job& job);
// The job has set transfer procedures. Those that need the interpreter are sampled now: may answer `again`.
rip_status xlat_prepare_transfer(xlat_job& job);

rip_status xlat_current_screening(xlat_job& job, xlat_screening& screening);
void xlat_select_screening(const xlat_screening& from, const xlat_screening& to, xlat_text& out, xlat_uses& uses);
// The entries that a new dictionary of this kind begins with.
void xlat_write_rendering_defaults(const xlat_options& options, xlat_kind kind, xlat_text& out);

// What the current halftone has for the colorant, if it has a screen for each.
std::optional<float> xlat_screen_angle(rip_context* ctx, std::string_view colorant);

} // namespace rip
