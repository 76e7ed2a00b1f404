// The end of a job: its last page, the page tree, the catalog and the file's trailer.
#include "rip/distiller/job/job.h"

#include "rip/distiller/device/device.h"
#include "rip/distiller/writer/writer.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/vm.h"

namespace rip {
namespace {

void put_viewer_preferences(dist_state& state, dist_dict& catalog) {
    const ps_dict* device = state.ctx->gs->page_dict;
    const char* duplex = "Simplex";
    if (dist_ps_get(state.ctx, device, "Duplex").is_true())
        duplex = dist_ps_get(state.ctx, device, "Tumble").is_true() ? "DuplexFlipShortEdge" : "DuplexFlipLongEdge";
    dist_value& entry = catalog["ViewerPreferences"];
    if (entry.is_null())
        entry = dist_dict();
    // What the job has put there stays.
    if (dist_dict* preferences = entry.object() ? &entry.object()->dict() : entry.as<dist_dict>()) {
        dist_dict all{{"NumCopies", std::max(dist_dsc_copies(state), 1)}, {"Duplex", dist_name{duplex}}};
        all.merge(*preferences);
        *preferences = std::move(all);
    }
}

rip_status write_structure(dist_state& state) {
    dist_array pages;
    pages.reserve(state.pages.size());
    for (const int32_t page : state.pages)
        pages.push_back(dist_page_obj(state, page));
    // References to pages that never came, or were left out, lead nowhere.
    for (auto& [number, page] : state.writer->pages)
        if (!state.page_index(number))
            dist_obj_discard(*page);
    RETURN_IF_FAILED(dist_pagetree_write(state, pages));

    dist_dict& catalog = dist_catalog_obj(state).dict();
    catalog.merge({{"Type", dist_name{"Catalog"}}, {"Pages", dist_pages_obj(state)}});
    if (state.params.emit_viewer_preferences)
        put_viewer_preferences(state, catalog);
    if (const std::string& trapped = state.params.pdfx_trapped; !trapped.empty())
        if (dist_dict& info = dist_info_obj(state).dict(); !info.has("Trapped"))
            info["Trapped"] = dist_name{trapped};
    return rip_status::ok;
}

rip_status write_document(dist_state& state) {
    RETURN_IF_FAILED(state.error);
    for (const dist_area* area : dist_areas())
        if (area->job_end)
            RETURN_IF_FAILED(area->job_end(state));
    if (!state.update)
        RETURN_IF_FAILED(write_structure(state));
    RETURN_IF_FAILED(dist_file_finish(state));
    return dist_output_close(state, true);
}

// A PostScript job without pages leaves no file, nor does a document that its host has given up.
rip_status dist_write_document_end(dist_state& state) {
    dist_page_reset(state);
    const bool wanted = !state.error_flagged && (state.host ? state.host_finished : !state.pages.empty());
    const rip_status status = wanted ? write_document(state) : rip_status::ok;
    dist_job_reset(state);
    return status;
}

// A job that has set a clip and drawn nothing has begun a page only if it wants every such page.
bool has_begun_page(const dist_state& state) {
    constexpr int32_t keeps_unmarked_pages = 0x80000; // This is a bit of OffDrunOptimizations.
    return state.page->marked ||
           (state.params.off_drun_optimizations & keeps_unmarked_pages && state.ctx->gs->clip->clip_shape);
}

// An EPS file needs neither `showpage` nor comments at its end. One that breaks off has mostly left a state open.
bool is_complete_eps(rip_context* ctx) {
    const ps_value sheet = dist_ps_get(ctx, ctx->userdict, ".sheetsave");
    const gstate* outer = ctx->gs->saved;
    return dist_ps_get(ctx, dist_system_dict(ctx, "distillerstuff"), "Trimmed").is_true() && outer &&
           sheet.is_object(type_save) && outer->owner == sheet.as<ps_save>();
}

struct end_job_frame {
    enum class step : uint8_t { last_page, last_call, document };
    step at;
    bool document_goes_on;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        dist_state* state = dist_state_of(ctx);
        if (!state || !ctx->gs->page_device)
            return rip_status::configurationerror;
        const int32_t count = ctx->gs->page_device->page_count;
        switch (at) {
        case step::last_page: {
            const bool open = has_begun_page(*state) && !state->error_flagged && !failed(state->error);
            if (open && !document_goes_on && dist_dsc_breaks_off(*state) && !is_complete_eps(ctx))
                rip_report_loss(ctx, {"The job ends within a page, which was drawn in part", nullptr});
            at = open && dist_has_end_page_procedure(ctx) ? step::last_call : step::document;
            const bool shown = dist_ps_get(ctx, dist_system_dict(ctx, "QuorinDict"), "DoImplicitEOJshowpage").is_true();
            ctx->gs->page_device->pd_flags &= ~PD_COPYPAGE_OUTPUT;
            return open && shown ? dist_showpage(*state, count, dist_page_reason::shown) : rip_status::again;
        }
        case step::last_call:
            at = step::document;
            return dist_showpage(*state, count, dist_page_reason::job_end);
        case step::document:
            return document_goes_on ? rip_status::ok : dist_write_document_end(*state);
        }
        return rip_status::ok;
    }
};

rip_status push_end(rip_context* ctx, bool document_goes_on) {
    auto* frame = ps_push_frame<end_job_frame>(ctx, 0, "showpage"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->document_goes_on = document_goes_on;
    return rip_status::again;
}

} // namespace

rip_status dist_end_last_page(dist_content& content) { return push_end(content.ctx, true); }

rip_status dist_end_job(dist_content& content) {
    return dist_system_dict(content.ctx, "QuorinDict") ? push_end(content.ctx, false) : rip_status::undefined;
}

} // namespace rip
