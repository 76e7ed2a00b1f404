/*
 * Sets up and clears the distiller's state for a job, and answers questions about it. Construction
 * and each new job share one reset, which closes the old output before it drops the page and the
 * parts. The PDF/A and PDF/X answers rest on the latched file parameters, so asking can fix these
 * until the next reset.
 */
#include "rip/distiller/state.h"

#include "rip/distiller/device/device.h"
#include "rip/distiller/writer/writer.h"
#include "rip/kernel/domjob.h"
#include "rip/patterns/patterns.h"

#include <algorithm>

namespace rip {

dist_state::dist_state(rip_context* context) : ctx(context) { dist_job_reset(*this); }

dist_state::~dist_state() {
    static_cast<void>(dist_output_close(*this, false));
    page.reset();
    // The base class clears the parts too, but only after the members here are gone, which a
    // record could still reach through its owner.
    clear_parts();
}

void dist_state::fail(rip_status status, const char* note) {
    // A later failure loses its note as well as its status.
    if (failed(error))
        return;
    error = status;
    if (note && ctx->dom)
        ctx->dom->compliance_note = note;
}

std::optional<int32_t> dist_state::page_index(int32_t number) const {
    // The search needs `pages` in ascending order: with {2, 5}, page 5 gives 1 and page 3 nothing.
    const auto found = std::ranges::lower_bound(pages, number);
    if (found == pages.end() || *found != number)
        return std::nullopt;
    return static_cast<int32_t>(found - pages.begin());
}

int dist_pdfa_part(dist_state& state) {
    if (!state.ctx->dom || !(state.ctx->dom->job_flags & dom_pdf_a))
        return 0;
    return dist_compat_level(state) == 17 ? 2 : 1;
}

int dist_pdfx_part(dist_state& state) {
    if (!state.ctx->dom || !(state.ctx->dom->job_flags & dom_pdf_x))
        return 0;
    return dist_compat_level(state) == 16 ? 4 : 1;
}

ps_value dist_ps_get(rip_context* ctx, const ps_dict* dict, std::string_view key) {
    const ps_value name = ps_name_find(ctx, key);
    return !dict || name == ps_no_value ? ps_no_value : ps_dict_get(dict, name);
}

ps_dict* dist_system_dict(rip_context* ctx, std::string_view name) {
    const ps_value found = dist_ps_get(ctx, ctx->systemdict, name);
    return ps_is_dict(found) ? found.as<ps_dict>() : nullptr;
}

bool dist_is_for_reading(rip_context* ctx) {
    return dist_ps_get(ctx, dist_system_dict(ctx, "QuorinDict"), "ForReading").is_true();
}

void dist_job_reset(dist_state& state) {
    // The constructor calls this before there is a writer.
    if (state.writer)
        static_cast<void>(dist_output_close(state, false));
    state.page.reset();
    state.clear_parts();
    pattern_expire_cells(state.ctx);
    state.writer = std::make_unique<dist_writer>();
    state.update.reset();
    state.host = nullptr;
    state.host_finished = false;
    state.latched_params.reset();
    state.has_content = false;
    state.pages_shown = state.pages_before_program = 0;
    state.pages.clear();
    state.crop_box = state.next_crop_box = {};
    state.error_flagged = false;
    state.error = rip_status::ok;
    // `page` is null from its reset above up to here.
    dist_page_reset(state);
}

} // namespace rip
