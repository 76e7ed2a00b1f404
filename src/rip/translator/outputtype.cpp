// The page device of the output types "xlat" and "xlatsep": its media, the cycle of its pages, and its end.
#include "rip/fonts/entries.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/transparency.h"
#include "rip/kernel/names.h"
#include "rip/page/page.h"
#include "rip/patterns/patterns.h"
#include "rip/translator/captures.h"
#include "rip/translator/device.h"
#include "rip/translator/job.h"

#include <algorithm>

namespace rip {
namespace {

// Both output types use this one name for their device.
constexpr const char* device_name = "@xlatsep";

// ----- the medium

ps_owner<ps_dict*> make_page_params(rip_context* ctx, const xlat_options& options) {
    // The side is in points and comes to 7128, which is 99 inches. It is used for each side that
    // the options don't limit.
    constexpr int32_t usual_side = 99 * 72;
    ps_owner dict = page_dict_new(ctx, 16);
    // The empty owner is turned into a VMerror by page_control.
    if (!dict)
        return {};
    page_params& page = *page_params_of(dict);
    media_source& source = page.sources.emplace_back();
    source.size[0] = static_cast<float>(options.width.value_or(usual_side));
    source.size[1] = static_cast<float>(options.height.value_or(usual_side));
    source.source_resolution[0] = source.source_resolution[1] = options.resolution;
    page.process_models = model_cmyk;
    page.model_override = model_fixed | model_rgb | model_gray | model_cmyk;
    page.pd_flags |=
        PD_OWN_SOURCES | PD_FIXED_PLANES | PD_MEDIA_AT_LEAST | PD_ROLL_FED | PD_NO_IMAGING_BBOX | PD_OUTPUT_PAGE;
    // Separated output gets its colour models in sep_models, composite output in composite_models.
    // The field of the other kind is left as page_dict_new made it.
    if (options.separations) {
        page.sep_models = model_cmyk;
        page.pd_flags |= PD_ANY_SEPARATION_NAMES | PD_CHECK_ORDER | PD_HONOUR_ORDER;
    } else {
        page.composite_models = model_rgb | model_gray | model_cmyk;
    }
    return dict;
}

// The key TransformSpots names spot inks that the output is not to have: their colours become process colours.
rip_status take_transformed_spots(rip_context* ctx, ps_value given, xlat_spaces& spaces) {
    // Without the key the earlier list stays in force, while an empty array clears it. A value of
    // the wrong type is refused before the list is touched.
    if (given == ps_no_value)
        return rip_status::ok;
    if (!ps_is_array(given))
        return rip_status::typecheck;
    constexpr std::string_view never_spots[] = {"Cyan", "Magenta", "Yellow", "Black", "Red", "Green", "Blue", "Gray"};
    spaces.transformed_spots.clear();
    for (const ps_value spot : *given.as<ps_array>()) {
        // Entries that don't become names are skipped without an error, and so are the process
        // colour names above, which can't be transformed.
        const ps_value name = ps_to_name(ctx, spot);
        if (name.is_name() && std::ranges::find(never_spots, ps_name_chars(ctx, name)) == std::end(never_spots))
            spaces.transformed_spots.emplace(ps_name_chars(ctx, name));
    }
    return rip_status::ok;
}

// The page is exactly as large as was asked, not a whole number of pixels, unless the options limit the medium.
rip_status take_device_keys(rip_context* ctx, xlat_job& job, ps_dict* keys) {
    const xlat_options& options = job.options;
    // Has to come before the dictionary is cleared, which removes this key with the others.
    RETURN_IF_FAILED(take_transformed_spots(ctx, font_entry(keys, ps_name_intern(ctx, "TransformSpots")), job.spaces));
    ps_dict_clear(ctx, keys);
    page_params& page = *ctx->gs->page_device;
    // An odd orientation swaps the sides: a request of 612 by 792 is then taken as 792 wide and
    // 612 high.
    const bool turned = page.orientation & 1;
    const float width = page.requested_size[turned], height = page.requested_size[!turned];
    // If one side exceeds its limit, the page keeps the size it already had, and that is no error.
    // INT32_MAX stands for a side without a limit.
    if (width > static_cast<float>(options.width.value_or(INT32_MAX)) ||
        height > static_cast<float>(options.height.value_or(INT32_MAX)))
        return rip_status::ok;
    page.page_size[0] = width;
    page.page_size[1] = height;
    page.size_policy = 0;
    // The new size has to be in place before the matrix and the device box are set up.
    RETURN_IF_FAILED(pd_default_matrix(ctx, &page));
    return pd_device_box(ctx, &page);
}

// ----- the devices that stand in for the engine's, while this one is the page device

rip_status stand_in(rip_context* ctx, xlat_node& own, bool wanted) {
    // A repeated call with the same wish does nothing, so each page start may ask again. The flag
    // changes before the devices are registered. If one of them fails, the next call with false
    // still unregisters the names that were already taken.
    if (std::exchange(own.stands_in, wanted) == wanted)
        return rip_status::ok;
    // With the last three a PDF page tells of its transparency.
    const std::pair<const char*, dev_class> devices[] = {
        {"@formdisplaylist", xlat_form_device()},  {"@patterndisplaylist", xlat_pattern_device()},
        {"@transparencyfront", nullfilter_device}, {"@transparencyfront2", nullfilter_device},
        {"@transparency", nullfilter_device},
    };
    for (const auto& [name, device] : devices) {
        if (!wanted)
            dev_unregister(ctx, name);
        else
            RETURN_IF_FAILED(dev_register(ctx, name, device));
    }
    return rip_status::ok;
}

// ----- operations

rip_status page_control(rip_context* ctx, const control_request& request, dev_node* node) {
    xlat_node& own = xlat_node_of(node);
    xlat_job& job = *own.job;
    switch (request.code) {
    case control::make_page_params:
        *request.as<control::make_page_params>() = make_page_params(ctx, job.options);
        return *request.as<control::make_page_params>() ? rip_status::ok : rip_status::VMerror;
    case control::device_keys:
        return request.data ? take_device_keys(ctx, job, request.as<control::device_keys>()) : rip_status::ok;
    case control::deactivate:
        return stand_in(ctx, own, false);
    case control::page_start:
        job.holds_pages = false;
        xlat_discard_page(job);
        return stand_in(ctx, own, true);
    case control::marks_end:
        // The value 0 means that the pages are held. The flag falls again at the next page_start
        // or page_output.
        job.holds_pages = *request.as<control::marks_end>() == 0;
        if (!job.holds_pages) // from setpagedevice
            xlat_note_default_halftone(job);
        return rip_status::ok;
    case control::page_output:
        job.holds_pages = false;
        return xlat_showpage(job, *request.as<control::page_output>());
    case control::pdf_permissions:
        // A value other than -1 marks the whole job. The flag is only ever added to here, so a
        // later file with -1 doesn't clear it.
        job.encrypted_source |= *request.as<control::pdf_permissions>() != -1;
        return rip_status::ok;
    case control::transparency_params:
        job.page_is_transparent |= !tr_is_plain(*request.as<control::transparency_params>());
        return rip_status::ok;
    case control::softmask_handled:
        job.page_is_transparent = true;
        return rip_status::ok;
    default:
        return xlat_dev_control(ctx, request, node);
    }
}

rip_status close_page_device(rip_context* ctx, dev_node* node) {
    // A node without data has no job to finish.
    if (!node->data)
        return rip_status::ok;
    xlat_node& own = xlat_node_of(node);
    // The cleanup below runs even if finishing fails. The caller gets the status of the finish,
    // and failures of the cleanup are dropped.
    const rip_status status = xlat_finish(*own.job);
    static_cast<void>(stand_in(ctx, own, false));
    pattern_expire_cells(ctx);
    static_cast<void>(xlat_dev_close(ctx, node));
    return status;
}

// The template argument makes two plain functions for the table of output types. It reaches the
// rest of the code as `options.separations`. Bad options are refused before the current device is
// touched.
template<bool separations> rip_status open_translator(rip_context* ctx, const char* text) {
    std::optional<xlat_options> options = xlat_parse_options(ctx, text, separations);
    if (!options)
        return rip_status::configurationerror;
    // The page device is the marking device with its own close and control functions, and with the
    // flags of a base device.
    dev_class device = xlat_marking_device(device_name);
    device.flags |= dev_base | dev_has_page;
    device.close = close_page_device;
    device.control = page_control;
    RETURN_IF_FAILED(dev_set_base(ctx, device));
    auto* own = new xlat_node;
    // The node is at the head of the chain only once dev_set_base has succeeded, so the data can't
    // be attached earlier.
    ctx->gs->device_chain->data = own;
    own->job = std::make_shared<xlat_job>(ctx, std::move(*options));
    pattern_expire_cells(ctx);
    return rip_status::ok;
}

xlat_job* current_job(const rip_context* ctx) {
    // The result is null without a graphics state, or when no translator node is found in the
    // chain. The functions below then return false.
    const dev_node* node = ctx->gs ? xlat_chain_node(ctx->gs->device_chain) : nullptr;
    return node ? xlat_node_of(node).job.get() : nullptr;
}

} // namespace

rip_status xlat_end_job(dev_node* page_device) {
    // A reference to the node's own pointer, so the assignment below replaces the job in the node.
    // The new job is built from the old one's context and options before the old one is let go. It
    // takes the place even if finishing failed, and the status of the old job is returned.
    std::shared_ptr<xlat_job>& job = xlat_node_of(page_device).job;
    const rip_status status = xlat_finish(*job);
    job = std::make_shared<xlat_job>(job->ctx, job->options);
    xlat_note_default_halftone(*job);
    pattern_expire_cells(job->ctx);
    return status;
}

bool xlat_set_injection(rip_context* ctx, xlat_injection injection) {
    xlat_job* job = current_job(ctx);
    if (job)
        job->injection = std::move(injection);
    return job;
}

bool xlat_abandon(rip_context* ctx) {
    xlat_job* job = current_job(ctx);
    // Only sets the flag, and nothing is stopped here.
    if (job)
        job->abandoned = true;
    return job;
}

bool xlat_trim_images(rip_context* ctx, int64_t most_bytes) {
    xlat_job* job = current_job(ctx);
    // The images go all together or not at all. True means that they were dropped; with a total at
    // or below the limit, or without a job, nothing changes.
    if (!job || job->image_bytes <= most_bytes)
        return false;
    job->images.clear();
    // The total has to follow the container, or the next call would compare a stale number.
    job->image_bytes = 0;
    return true;
}

const output_type translator_output_types[] = {
    {"xlat", open_translator<false>},
    {"xlatsep", open_translator<true>},
    {},
};

} // namespace rip
