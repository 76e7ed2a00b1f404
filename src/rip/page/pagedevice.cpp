// setpagedevice, showpage and their kin. Both run procedures of the page-device dictionary between their steps, so each
// is a task.
#include "rip/page/pagedevice.h"

#include "rip/page/page.h"

#include "rip/colour/colour.h"
#include "rip/colour/halftone.h"
#include "rip/fonts/font.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/kernel/file.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/task.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <optional>
#include <utility>

namespace rip {
namespace {

// A procedure of a page-device dictionary, or ok if it has none.
ps_value procedure_of(const ps_dict* dict, ps_value name) {
    const ps_value v = dict ? ps_dict_get(dict, name) : ps_no_value;
    return ps_is_procedure(v) ? v : rip_status::ok;
}

int32_t copies_of(rip_context* ctx, const ps_dict* dict) {
    float copies = 1;
    if (!ps_get_float(ps_dict_get(dict, "NumCopies"_n), &copies) && !ps_get_float(ps_load(ctx, "#copies"_n), &copies))
        copies = 1;
    return static_cast<int32_t>(std::clamp(copies, 0.0F, 1e6F));
}

// Sends the finished page to the output.
rip_status output_page(rip_context* ctx, page_params* page, bool is_copy) {
    page->pd_flags = is_copy ? page->pd_flags | PD_COPYPAGE_OUTPUT : page->pd_flags & ~PD_COPYPAGE_OUTPUT;
    page->copies = copies_of(ctx, ctx->gs->page_dict);
    ++ctx->graphics->pages_output;
    if (page->copies <= 0)
        return rip_status::ok;
    rip_set_job_state(ctx, job_state::page_output);
    return dev_ask<control::page_output>(ctx, page->copies);
}

rip_status output_done(rip_context* ctx, page_params* page, bool turns) {
    const rip_status status = dev_ask<control::output_over>(ctx);
    rip_set_job_state(ctx, job_state::running);
    if (turns && page->pd_flags & PD_DUPLEX)
        page->pd_flags ^= PD_FIRST_SIDE;
    return status;
}

// What the host wants to be executed before a page is output.
ps_value host_page_step(rip_context* ctx) {
    const auto step = ctx->config->page_output_step;
    return step ? step(ctx) : rip_status::ok;
}

// A job may have an initgraphics of its own, as those that put several pages on a sheet do.
ps_value initgraphics_of_job(const rip_context* ctx) { return ps_dict_get(ctx->systemdict, "initgraphics"_n); }

// What BeginPage draws is on every page. The distiller must not take it for a page that the job has begun.
rip_status page_begun(rip_context* ctx) {
    if (!ctx->distiller)
        return rip_status::ok;
    ps_value request = ps_name_intern(ctx, "dist_page_begun");
    return request.is_error() ? request.status() : accepted(dev_ask<control::operator_override>(ctx, request));
}

// What both tasks share. The procedures that they run may change the graphics state, so a task reads it anew after each
// of its steps. It goes on behind a step that has failed when the error's handler comes back.
class page_task {
protected:
    using step = ps_step;

    explicit page_task(rip_context* context) : ctx(context), gs(*context->gs) {}

    // EndPage tells whether the page is wanted. Without it the answer stays as it is. The reason is 0 for showpage, 1
    // for copypage, and 2 when the device goes.
    ps_task end_page(int32_t reason, bool& is_wanted) {
        const ps_value procedure = start(procedure_of(gs.page_dict, "EndPage"_n), reason);
        if (!procedure)
            co_return;
        co_await step(procedure);
        co_await step(ps_pop_bool(ctx, is_wanted));
    }
    ps_task begin_page() {
        co_await step(start(procedure_of(gs.page_dict, "BeginPage"_n)));
        co_await step(page_begun(ctx));
    }

    rip_context* const ctx;
    gstate& gs;

private:
    // Pushes the operands of a procedure. The page's number is the first.
    ps_value start(ps_value procedure, std::optional<int32_t> second = {}) const {
        if (!procedure)
            return procedure;
        RETURN_IF_FAILED(ps_ostack_reserve(ctx, 2));
        *++ctx->op = ps_value::of_int(gs.page_device->page_count);
        if (second)
            *++ctx->op = ps_value::of_int(*second);
        return procedure;
    }
};

// ----- setpagedevice, and saved states whose page device comes back

// The null device, which `nulldevice` puts in front, swallows finished pages and the marks of new ones.
rip_status leave_null_device(rip_context* ctx) {
    while (ctx->gs->device_flags & dev_null && ctx->gs->device_chain->next)
        RETURN_IF_FAILED(dev_pop(ctx));
    return rip_status::ok;
}

rip_status op_nulldevice(rip_context* ctx, ps_object* self);

class device_change : page_task {
public:
    // `reinstate` is set when the device of a saved state comes back.
    device_change(rip_context* context, device_install* function, ps_object* given, bool reinstate, bool force_output)
        : page_task(context), install(function), argument(ps_share(context, given)), reinstates(reinstate),
          forces_output(force_output) {}
    ~device_change() { static_cast<void>(dev_release(ctx, old_chain)); }
    device_change(const device_change&) = delete;
    device_change& operator=(const device_change&) = delete;

    ps_task run() {
        if (gs.page_dict)
            co_await end_device();
        if (gs.page_device)
            std::copy_n(gs.page_device->resolution, 2, old_resolution);
        old_dict = ps_share(ctx, gs.page_dict);
        old_chain = gs.device_chain;
        ++old_chain->refs;
        co_await step(install(ctx, argument));
        if (!reinstates) {
            co_await set_up_device();
        } else {
            if (!gs.page_device || gs.device_flags & dev_null)
                co_return;
            co_await step(dev_ask<control::device_keys>(ctx));
            gs.page_device->page_count = 0;
            if (!has_old_resolution())
                co_await step(halftone_refresh_device(ctx, reason_setup, gs.device_chain));
            co_await step(dev_ask<control::page_start>(ctx, 1));
        }
        co_await begin_page();
        is_settled = true;
        co_await step(report_policies());
    }

    // After an error on the way the former device is in force again.
    void leave() {
        if (reinstates || is_settled)
            return;
        if (old_chain)
            put_back();
        if (left_null_device)
            static_cast<void>(op_nulldevice(ctx, nullptr));
    }
    bool survives_restore() const { return !argument || vm_object_survives_restore(ctx, argument.get()); }

private:
    ps_task end_device();
    ps_task set_up_device();
    rip_status open_request();
    rip_status apply(page_params* page, const page_params* old);
    rip_status offer_device_keys(const page_params* page, bool resolution_refused);
    rip_status settle_state();
    rip_status make_bottom_state();
    ps_value report_policies();
    void put_back();
    bool has_old_resolution() const { return std::ranges::equal(old_resolution, gs.page_device->resolution); }

    device_install* const install;
    const ps_owner<ps_object*> argument;
    const bool reinstates, forces_output;
    ps_owner<ps_dict*> old_dict;
    dev_node* old_chain = nullptr; // counted
    float old_resolution[2] = {};
    ps_owner<ps_dict*> report;     // the policies that were applied
    bool left_null_device = false; // It comes back when the request fails.
    bool is_settled = false;
};

void device_change::put_back() {
    dev_node* failed_chain = std::exchange(gs.device_chain, std::exchange(old_chain, nullptr));
    gs.device_flags = gs.device_chain->flags;
    const ps_owner failed_dict(ctx, std::exchange(gs.page_dict, old_dict.release()));
    gs.page_device = gs.page_dict ? page_params_of(gs.page_dict) : nullptr;
    static_cast<void>(dev_release(ctx, failed_chain));
    if (gs.page_device)
        gs_set_ctm_of(ctx, &gs, gs.page_device->default_matrix);
    static_cast<void>(pd_initclip(ctx));
}

// The current device puts out what is left, and goes.
ps_task device_change::end_device() {
    if (!reinstates && gs.device_flags & dev_null) {
        left_null_device = true;
        co_await step(leave_null_device(ctx));
    }
    bool is_wanted = false;
    co_await end_page(2, is_wanted);
    const page_params& page = *gs.page_device;
    const bool half_sheet = (page.pd_flags & PD_DUPLEX && !(page.pd_flags & PD_FIRST_SIDE)) ||
                            (page.pd_flags & PD_SIGNATURE && page.signature_cell != 0);
    if (is_wanted || forces_output || half_sheet) {
        co_await step(host_page_step(ctx));
        if (gs.device_flags & dev_has_page && gs.page_device->pd_flags & PD_OUTPUT_PAGE) {
            gs.page_device->signature_cell = 0; // A sheet that can't be written must not hold up every later device.
            co_await step(output_page(ctx, gs.page_device, true));
            co_await step(output_done(ctx, gs.page_device, true));
        }
    }
    rip_set_job_state(ctx, job_state::running);
    co_await step(dev_ask<control::marks_end>(ctx, 0));
    co_await step(dev_ask<control::deactivate>(ctx));
}

ps_task device_change::set_up_device() {
    co_await step(open_request());
    co_await step(settle_state());
    // Another device of the same resolution doesn't know yet how fine the screens are.
    if (!has_old_resolution() || gs.page_device->screen_frequency == 0)
        co_await step(halftone_refresh_device(ctx, reason_setup, gs.device_chain));
    if (const ps_value server = ps_dict_get(ctx->systemdict, "serverdict"_n); ps_is_dict(server))
        co_await step(procedure_of(server.as<ps_dict>(), "defaultgraphicsstate"_n));
    co_await step(procedure_of(gs.page_dict, "Install"_n));
    gs.page_device->default_matrix = gs.user_ctm;
    co_await step(make_bottom_state());
    co_await step(colour_chain_setup(ctx));
    co_await step(dev_ask<control::page_start>(ctx, 1));
    co_await step(dev_ask<control::marks_end>(ctx, 1));
    if (halftone_lacks_tiles(ctx)) // Only now is it known whether the new device is screened.
        co_await step(halftone_refresh_device(ctx, reason_setup, gs.device_chain));
    co_await step(initgraphics_of_job(ctx));
}

// The state that grestoreall comes back to is this one.
rip_status device_change::make_bottom_state() {
    if (!gs.saved || gs.saved->kind != saved_kind::bottom)
        return rip_status::ok;
    // The new state takes the old one's place and level. Otherwise the levels would run out after 65,535 page devices.
    gstate* bottom = std::exchange(gs.saved, nullptr);
    const uint32_t level = std::exchange(gs.save_counts, bottom->save_counts);
    if (rip_status status = gs_push(ctx); failed(status)) {
        gs.saved = bottom;
        gs.save_counts = level;
        return status;
    }
    gs.saved->kind = saved_kind::bottom;
    gs_free_saved(ctx, bottom);
    return rip_status::ok;
}

// The procedure that hears of them is a step of the task.
ps_value device_change::report_policies() {
    const ps_value policies = ps_dict_get(gs.page_dict, "Policies"_n);
    if (!report || report->count == 0 || !ps_is_dict(policies))
        return rip_status::ok;
    const ps_value procedure = procedure_of(policies.as<ps_dict>(), "PolicyReport"_n);
    if (procedure)
        RETURN_IF_FAILED(ps_push(ctx, report.release()));
    return procedure;
}

// The merged dictionary becomes a page: medium, boxes, matrices, and the keys that only the device knows.
rip_status device_change::open_request() {
    ps_dict* dict = gs.page_dict;
    page_params* page = page_params_of(dict);
    const ps_value policies = ps_dict_get(dict, "Policies"_n);
    if (!ps_is_dict(policies))
        return rip_status::typecheck;
    if (procedure_of(policies.as<ps_dict>(), "PolicyReport"_n)) {
        report = {ctx, ps_dict_new(ctx, 16, ctx->vm_mode)};
        if (!report)
            return rip_status::VMerror;
    }
    page->size_policy = pd_policy(dict, "PageSize"_n);
    RETURN_IF_FAILED(pd_parse_request(ctx, dict, page));
    if (page->size_policy == 7)
        page->size_policy = 0;
    if (page->pd_flags & PD_DEFERRED_MEDIA && page->size_policy >= 3) {
        page->size_policy = 0;
        page->media_position = INT32_MIN;
    }
    if (page->large_pages_follow_policy_3 && std::max(page->requested_size[0], page->requested_size[1]) > 14400)
        page->size_policy = 3;
    const page_params* old = old_dict ? page_params_of(old_dict) : nullptr;
    RETURN_IF_FAILED(pd_select_medium(ctx, dict, page, old, report));
    RETURN_IF_FAILED(pd_select_output(ctx, dict, report));
    return apply(page, old);
}

// Keys that this code interprets; all others are the output device's.
bool is_device_key(ps_value key, const page_params* page) {
    static constexpr ps_value own[] = {"Policies"_n,
                                       "Install"_n,
                                       "BeginPage"_n,
                                       "EndPage"_n,
                                       "OutputType"_n,
                                       "OutputAttributes"_n,
                                       "OutputDevice"_n,
                                       "PageDeviceName"_n,
                                       "NumCopies"_n,
                                       "ImagingBBox"_n,
                                       "Margins"_n,
                                       "PageOffset"_n,
                                       "InputAttributes"_n,
                                       "MediaType"_n,
                                       "MediaWeight"_n,
                                       "MediaColor"_n,
                                       "PageSize"_n,
                                       "Orientation"_n,
                                       "OutputPage"_n,
                                       "MirrorPrint"_n,
                                       "NegativePrint"_n,
                                       "ManualFeed"_n,
                                       "Separations"_n,
                                       "ProcessColorModel"_n,
                                       "SeparationColorNames"_n,
                                       "SeparationOrder"_n,
                                       "FirstSide"_n,
                                       "ImageShift"_n,
                                       "Signature"_n,
                                       "SignatureDetails"_n,
                                       "MediaPosition"_n,
                                       "LeadingEdge"_n,
                                       "InsertSheet"_n,
                                       "MediaClass"_n,
                                       "RollFedMedia"_n,
                                       "MaxSeparations"_n,
                                       "UseCIEColor"_n,
                                       "DeferredMediaSelection"_n};
    if (page->pd_flags & PD_DUPLEX_CAPABLE && (key == "Duplex"_n || key == "Tumble"_n))
        return false;
    return std::find(std::begin(own), std::end(own), key) == std::end(own);
}

// The device removes the keys that it accepts. Their policies decide on the others.
rip_status device_change::offer_device_keys(const page_params* page, bool resolution_refused) {
    ps_dict* dict = gs.page_dict;
    const ps_owner keys(ctx, ps_dict_new(ctx, 8, ctx->vm_mode));
    if (!keys)
        return rip_status::VMerror;
    for (const dict_entry& entry : *dict)
        if (entry.used() && is_device_key(entry.key, page) && (resolution_refused || entry.key != "HWResolution"_n))
            RETURN_IF_FAILED(ps_dict_put(ctx, keys, entry.key, ps_ref(entry.value)));
    RETURN_IF_FAILED(dev_ask<control::device_keys>(ctx, *keys));
    for (const dict_entry& entry : *keys) {
        if (!entry.used())
            continue;
        if (!pd_may_ignore(ctx, dict, entry.key, entry.value))
            return page_key_error(ctx, entry.key, entry.value);
        ps_dict_remove(ctx, dict, entry.key);
        if (report)
            RETURN_IF_FAILED(ps_dict_put(ctx, report, entry.key, ps_value::of_int(1)));
    }
    return rip_status::ok;
}

rip_status device_change::apply(page_params* page, const page_params* old) {
    ps_dict* dict = gs.page_dict;
    RETURN_IF_FAILED(pd_parse_output_keys(ctx, dict, page));

    const std::array before = {page->resolution[0], page->resolution[1]}; // A new device has none yet.
    const media_source* medium = &page->manual_source;
    if (!(page->pd_flags & PD_MANUAL_FEED))
        for (const media_source& source : page->sources)
            if (source.position == page->media_position)
                medium = &source;
    if (page->leading_edge == 255 && medium->leading_edge >= 0)
        page->leading_edge = static_cast<uint8_t>(medium->leading_edge);
    if (medium->source_resolution[0] > 0 &&
        (page->resolution[0] == 0 || !old || old->media_position != page->media_position))
        std::copy_n(medium->source_resolution, 2, page->resolution);
    const ps_value asked = ps_dict_get(dict, "HWResolution"_n);
    bool resolution_refused = false;
    if (float resolution[2]; !(asked == ps_no_value)) {
        if (!ps_get_float_array(asked, resolution, 2) || !(resolution[0] > 0 && resolution[1] > 0))
            return page_key_error(ctx, "HWResolution"_n, asked);
        if (!page->fixed_resolution && (page->pd_flags & PD_MEDIA_AT_LEAST || medium->source_resolution[0] == 0))
            std::copy_n(resolution, 2, page->resolution);
        resolution_refused = !std::ranges::equal(resolution, page->resolution);
    }
    if (!(page->resolution[0] > 0 && page->resolution[1] > 0))
        return rip_status::configurationerror;
    if (before[0] > 0 && !std::ranges::equal(before, page->resolution))
        page->screen_frequency = page->pixels_per_line = 0;
    for (int i = 0; i < 2; ++i)
        page->page_size[i] = std::round(page->page_size[i] / 72 * page->resolution[i]) * 72 / page->resolution[i];
    RETURN_IF_FAILED(pd_default_matrix(ctx, page));
    RETURN_IF_FAILED(pd_device_box(ctx, page));
    RETURN_IF_FAILED(offer_device_keys(page, resolution_refused));

    if (ps_dict_get(dict, "HWResolution"_n) == ps_no_value) {
        ps_array* pair = ps_array_new(ctx, 2, dict->attributes & attr_global);
        if (!pair)
            return rip_status::VMerror;
        for (int i = 0; i < 2; ++i)
            pair->items[i] = ps_value::of_real(page->resolution[i]);
        RETURN_IF_FAILED(ps_dict_put(ctx, dict, "HWResolution"_n, pair));
    }
    page->super_cell_limit = 256; // a cell of this area already shows every level
    RETURN_IF_FAILED(pd_placement(ctx, page));
    const auto rect = [this](const pixel_box& box, rip_path*& path) {
        ps_replace(ctx, path,
                   path_seg_alloc(ctx, static_cast<float>(box.x0), static_cast<float>(box.y0),
                                  static_cast<float>(box.x1), static_cast<float>(box.y1)));
        return path ? rip_status::ok : rip_status::VMerror;
    };
    RETURN_IF_FAILED(rect(page->device_box, page->device_rect));
    return page->pd_flags & PD_SIGNATURE ? pd_clip_to_cell(ctx, page) : rect(page->imageable_box, page->imaging_clip);
}

// A page begins with a fresh state.
rip_status device_change::settle_state() {
    RETURN_IF_FAILED(pd_initclip(ctx));
    param_cache* params = gs_alloc(ctx, 0);
    if (!params)
        return rip_status::VMerror;
    gs_free(ctx, std::exchange(gs.params, params));
    gs.params_serial = params->serial;
    RETURN_IF_FAILED(gs_newpath(ctx));
    gs_set_ctm_of(ctx, &gs, gs.page_device->default_matrix);
    gs.paint_flags = (gs.paint_flags & ~(paint_line_cap | paint_line_join)) | paint_stroke_adjust;
    gs.half_line_width = 0.5F;
    gs.miter_limit = 10;
    gs.flatness = default_flatness;
    gs.smoothness = 0.01F;
    if (gs.dash)
        gs_dash_release(ctx, std::exchange(gs.dash, nullptr));
    gs.dash_serial = 0;
    for (ps_value* procedure : {&gs.transfer[0], &gs.transfer[1], &gs.transfer[2], &gs.transfer[3],
                                &gs.black_generation, &gs.undercolor_removal})
        ps_replace(ctx, *procedure, ps_no_value);
    gs.state_flags |= state_default_transfer;
    const page_params* page = gs.page_device;
    gs.process_models = page->model_override & model_fixed ? page->model_override : page->process_models;
    gs_stroke_margin(&gs);
    colour_reset_default_spaces(ctx);
    return rip_status::ok;
}

// The request laid over the current dictionary, or over that of a new output device.
rip_status merge_request(rip_context* ctx, ps_object* argument) {
    auto* request = static_cast<ps_dict*>(argument);
    gstate* gs = ctx->gs;
    RETURN_IF_FAILED(leave_null_device(ctx));
    // A job can't leave the distiller: the file that it is writing would be lost.
    if (!(ps_dict_get(request, "OutputDevice"_n) == ps_no_value) && !ctx->distiller)
        RETURN_IF_FAILED(pd_install_device(ctx, request));
    ps_owner copy = page_dict_copy(ctx, gs->page_dict);
    if (!copy)
        return rip_status::VMerror;
    ps_replace(ctx, gs->page_dict, std::move(copy));
    ps_dict* dict = gs->page_dict;
    page_params* page = gs->page_device = page_params_of(dict);

    const auto has = [request](ps_value key) { return !(ps_dict_get(request, key) == ps_no_value); };
    if (has("ProcessColorModel"_n) || has("Separations"_n))
        for (ps_value key : {"SeparationOrder"_n, "SeparationColorNames"_n, "Separations"_n})
            if (!has(key))
                ps_dict_remove(ctx, dict, key);
    if (const ps_value names = ps_dict_get(request, "SeparationColorNames"_n);
        !(names == ps_no_value) && !has("SeparationOrder"_n) && pd_names_void_order(ctx, *page, names))
        ps_dict_remove(ctx, dict, "SeparationOrder"_n);
    ps_dict_remove(ctx, dict, "HWResolution"_n);

    for (const dict_entry& entry : *request) {
        if (!entry.used())
            continue;
        const ps_value key = entry.key;
        if (key == "SeparationOrder"_n && !(page->pd_flags & PD_HONOUR_ORDER))
            continue;
        const bool attributes = key == "InputAttributes"_n;
        const bool merges = key == "Policies"_n || key == "OutputAttributes"_n ||
                            (attributes && page->pd_flags & (PD_SOURCES_MERGE | PD_SOURCES_BY_KEY));
        if (!merges || !ps_is_dict(entry.value)) {
            if (!attributes) // media that the device doesn't have can't be asked for
                RETURN_IF_FAILED(ps_dict_put(ctx, dict, key, ps_ref(entry.value)));
            continue;
        }
        const ps_value old = ps_dict_get(dict, key);
        ps_owner merged(ctx, ps_dict_new(ctx, entry.value.as<ps_dict>()->count + 4, dict->attributes & attr_global));
        if (!merged)
            return rip_status::VMerror;
        if (ps_is_dict(old))
            RETURN_IF_FAILED(ps_dict_copy_into(ctx, old.as<ps_dict>(), merged));
        for (const dict_entry& item : *entry.value.as<ps_dict>()) {
            const bool known = !(ps_dict_get(merged, item.key) == ps_no_value);
            if (item.used() && (!attributes || page->pd_flags & PD_SOURCES_MERGE || !item.key.is_int() || known))
                RETURN_IF_FAILED(ps_dict_put(ctx, merged, item.key, ps_ref(item.value)));
        }
        if (attributes)
            RETURN_IF_FAILED(pd_read_sources(ctx, merged, page));
        RETURN_IF_FAILED(ps_dict_put(ctx, dict, key, merged.release()));
    }
    return rip_status::ok;
}

rip_status change_device(rip_context* ctx, device_install* install, ps_object* argument, bool reinstate,
                         bool force_output) {
    return ps_push_task(ctx, "@setdevice"_n,
                        std::make_unique<device_change>(ctx, install, argument, reinstate, force_output),
                        &device_change::run);
}

rip_status op_setpagedevice(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_dict(*ctx->op))
        return rip_status::typecheck;
    auto* request = ctx->op->as<ps_dict>();
    if (!ctx->gs->page_dict && ps_dict_get(request, "OutputDevice"_n) == ps_no_value)
        return rip_status::configurationerror;
    // The exec loop ends a job that has spent its budget. The server still needs a device to output its last sheet.
    static_cast<void>(rip_spend(ctx, 100 * platform::work_budget::per_mark));
    const rip_status status = change_device(ctx, merge_request, request, false, false);
    if (!failed(status))
        ps_pop(ctx);
    return status;
}

rip_status op_currentpagedevice(rip_context* ctx, ps_object*) {
    const gstate* gs = ctx->gs;
    ps_dict* dict = gs->page_dict;
    if (!dict) {
        dict = ps_dict_new(ctx, 1, ctx->vm_mode);
        return dict ? ps_push(ctx, dict) : rip_status::VMerror;
    }
    const page_params* page = gs->page_device;
    if (page->pd_flags & PD_DUPLEX)
        RETURN_IF_FAILED(ps_dict_put(ctx, dict, "FirstSide"_n, ps_value::of_bool(page->pd_flags & PD_FIRST_SIDE)));
    if (page->hw_page_count > 0)
        RETURN_IF_FAILED(ps_dict_put(ctx, dict, "HWPageCount"_n, ps_value::of_int(page->hw_page_count)));
    return ps_push_ref(ctx, dict);
}

// ----- showpage and copypage

class page_end : page_task {
public:
    enum mode_t : int32_t { showpage, copypage, copypage_with_erase };

    page_end(rip_context* context, mode_t which) : page_task(context), mode(which) {}

    ps_task run() {
        bool is_wanted = true;
        co_await end_page(mode == copypage, is_wanted);
        co_await step(host_page_step(ctx));
        ++gs.page_device->page_count;
        co_await step(dev_ask<control::marks_end>(ctx, 0));
        if (is_wanted) {
            const bool is_output = gs.page_device->pd_flags & PD_OUTPUT_PAGE;
            if (!is_output || !has_room_on_sheet())
                co_await end_sheet(is_output);
            co_await step(place_next_page());
        }
        if (mode == showpage) {
            font_page_end(ctx);
            co_await step(initgraphics_of_job(ctx));
        }
        co_await begin_page();
    }
    void leave() { rip_set_job_state(ctx, job_state::running); }

private:
    // Goes on to the next cell of a signature. Returns true if the sheet has one.
    bool has_room_on_sheet() {
        page_params& page = *gs.page_device;
        if (!(page.pd_flags & PD_SIGNATURE) || mode == copypage)
            return false;
        page.signature_cell = (page.signature_cell + 1) % static_cast<int32_t>(page.signature_matrices.size());
        return page.signature_cell != 0;
    }
    // A program of one line can show pages for ever. Those that it shows without reading on have ten budgets together.
    void begin_next_work() {
        if (ctx->dom) { // The host begins the work of each page.
            static_cast<void>(ctx->work.settle());
            return;
        }
        constexpr uint64_t per_page = 5'000 * platform::work_budget::per_mark, most_budgets = 10;
        const uint64_t left = ctx->work.left();
        pd_begin_work(ctx);
        const uint64_t budget = ctx->work.left(), spent = budget - std::min(left, budget);
        const int64_t position = ps_is_file(ctx->std_in) ? ps_file_tell(ps_as_file(ctx->std_in)) : 0;
        const bool reads_on = std::exchange(ctx->input_before_page, position) != position;
        ctx->work_of_repeated = reads_on ? 0 : ctx->work_of_repeated + per_page + spent;
        if (ctx->work_of_repeated / most_budgets >= budget) // The exec loop ends a job that has spent its budget.
            static_cast<void>(rip_spend(ctx, budget));
    }
    ps_task end_sheet(bool is_output) {
        if (is_output) {
            co_await step(output_page(ctx, gs.page_device, mode == copypage));
            begin_next_work();
            co_await step(output_done(ctx, gs.page_device, mode != copypage));
        }
        if (mode != copypage)
            co_await step(dev_ask<control::page_start>(ctx, 0));
    }
    rip_status place_next_page() {
        page_params* page = gs.page_device;
        if (page->pd_flags & (PD_DUPLEX | PD_SIGNATURE))
            RETURN_IF_FAILED(pd_placement(ctx, page));
        return page->pd_flags & PD_SIGNATURE && mode != copypage ? pd_clip_to_cell(ctx, page) : rip_status::ok;
    }

    const mode_t mode;
};

rip_status op_showpage(rip_context* ctx, ps_object* self) {
    const gstate* gs = ctx->gs;
    if (gs->device_flags & dev_null)
        return rip_status::ok;
    if (!(gs->device_flags & dev_has_page) || !gs->page_device)
        return rip_status::invalidaccess;
    page_end::mode_t mode = page_end::showpage;
    if (operator_variant(self))
        mode = ctx->params.copypage_l3 ? page_end::copypage_with_erase : page_end::copypage;
    return ps_push_task(ctx, "showpage"_n, std::make_unique<page_end>(ctx, mode), &page_end::run);
}

rip_status op_erasepage(rip_context* ctx, ps_object*) {
    gstate* gs = ctx->gs;
    if (!(gs->device_flags & dev_has_page))
        return rip_status::ok;
    const page_params* page = gs->page_device;
    if (page && page->pd_flags & PD_SIGNATURE && page->signature_cell != 0)
        return dev_erase_page(ctx); // only this cell
    constexpr uint64_t per_start = 150;
    static_cast<void>(rip_spend(ctx, per_start)); // The exec loop ends a job that has spent its budget.
    const rip_status status = dev_ask<control::page_start>(ctx, 1);
    font_page_end(ctx);
    return accepted(status);
}

rip_status op_nulldevice(rip_context* ctx, ps_object*) {
    gstate* gs = ctx->gs;
    RETURN_IF_FAILED(dev_push(ctx, null_device));
    gs_set_ctm_of(ctx, gs, gs->page_device ? gs->page_device->default_matrix : identity_matrix);
    ps_owner clip = path_new(ctx, 0);
    if (!clip)
        return rip_status::VMerror;
    clip->region = region_empty(ctx);
    if (!clip->region)
        return rip_status::VMerror;
    clip->flags |= path_box_valid;
    ps_replace(ctx, gs->clip, std::move(clip));
    return rip_status::ok;
}

} // namespace

void pd_begin_work(rip_context* ctx, int64_t input_bytes, uint64_t pixels) {
    if (!ctx->work.settle()) // The host hasn't seen it yet: a procedure may have caught the error.
        return;
    // A page that becomes a page model or is distilled has fine coordinates, but nobody writes its pixels.
    const page_params* page = ctx->capture || ctx->distiller ? nullptr : ctx->gs->page_device;
    const pixel_box area = page ? page->device_box : pixel_box{};
    const int64_t width = std::max<int64_t>(int64_t{area.x1} - area.x0, 0);
    const int64_t height = std::max<int64_t>(int64_t{area.y1} - area.y0, 0);
    ctx->work = platform::work_budget(static_cast<uint64_t>(std::max<int64_t>(input_bytes, 0)),
                                      pixels > 0 ? pixels : static_cast<uint64_t>(width * height));
}

// Tells whether leaving the page device would lose a half-made sheet.
static bool is_page_pending(const gstate& current, const gstate& target) {
    const page_params *page = current.page_device, *next = target.page_device;
    if (!page)
        return false;
    return (page->pd_flags & PD_DUPLEX && !(page->pd_flags & PD_FIRST_SIDE)) ||
           (page->pd_flags & PD_SIGNATURE && page->signature_cell != 0 && !(next && next->pd_flags & PD_SIGNATURE));
}

rip_status pd_leave(rip_context* ctx, device_install* install, ps_object* argument, const gstate& target) {
    return change_device(ctx, install, argument, true, is_page_pending(*ctx->gs, target));
}

const operator_row page_operators[] = {
    {"setpagedevice", op_setpagedevice},
    {"currentpagedevice", op_currentpagedevice},
    {"showpage", op_showpage, 0},
    {"copypage", op_showpage, 1},
    {"erasepage", op_erasepage},
    {"nulldevice", op_nulldevice},
    {".leavenulldevice", [](rip_context* ctx, ps_object*) { return leave_null_device(ctx); }},
    {},
};

} // namespace rip
