// The output device "dist": its options, and "@distpage", the base device that holds the page's size.
#include "rip/distiller/device/device.h"

#include "rip/distiller/job/job.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/domjob.h"
#include "rip/kernel/scanner.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace rip {
namespace {

constexpr float resolution = 288;
constexpr float largest_page = 14400; // This is in units of the page.

struct dist_options {
    float size[2] = {largest_page, largest_page}; // The medium is that wide and high, in points.
    std::string file_name = "drun.pdf", temp_prefix;
};

bool dist_parse_options(rip_context* ctx, std::string_view text, dist_options& options) {
    for (size_t at = text.find(';'); at < text.size();) {
        const size_t end = text.find(';', at + 1);
        const std::string_view option = text.substr(at + 1, end - at - 1);
        const size_t equals = std::min(option.find('='), option.size());
        const std::string_view key = option.substr(0, equals);
        const std::string value(option.substr(std::min(equals + 1, option.size())));
        if (key == "width" || key == "height") {
            // The length is in inches, or in pixels when it is negative. Anything else leaves the default.
            double length = 0;
            if (ps_parse_option_length(ctx, value.c_str(), &length) && length != 0) {
                const double pixels = length > 0 ? std::round(length * resolution) : -length;
                options.size[key == "height"] = static_cast<float>(std::floor(pixels * 72 / resolution));
            }
        } else if (key == "filename") {
            if (!value.empty())
                options.file_name = value;
        } else if (key == "temp") {
            options.temp_prefix = value;
        } else if (!option.empty()) {
            return false;
        }
        at = end;
    }
    return true;
}

int32_t environment_number(const char* name, int32_t otherwise) {
    const char* text = std::getenv(name);
    return text ? std::atoi(text) : otherwise;
}

dist_kerning sdk_kerning() {
    int32_t digits = environment_number("D_KERN_PRECISION_DIGITS", 2);
    digits = digits < 0 ? 2 : std::min(digits, 8);
    const double scale = std::pow(10.0, digits);
    return {digits, scale, 0.5 / scale};
}

// ----- "@distpage"

struct medium {
    float size[2];
};

ps_owner<ps_dict*> dist_make_params(rip_context* ctx, const medium& sheet) {
    ps_owner dict = page_dict_new(ctx, 16);
    if (!dict)
        return {};
    page_params& page = *page_params_of(dict);
    media_source source;
    std::copy_n(sheet.size, 2, source.size);
    source.source_resolution[0] = source.source_resolution[1] = resolution;
    page.sources.push_back(source);
    page.composite_models = page.process_models = model_rgb_as_cmyk;
    page.model_override = model_fixed | model_rgb | model_gray | model_cmyk;
    // PageOffset moves the marks on the page: LaTeX's preview pages are cut out of their sheets in this way.
    page.pd_flags |=
        PD_OWN_SOURCES | PD_FIXED_PLANES | PD_MEDIA_AT_LEAST | PD_NO_MARGIN_SHIFT | PD_ROLL_FED | PD_OUTPUT_PAGE;
    page.large_pages_follow_policy_3 = true;
    return dict;
}

// The keys are those of a request that only the device knows. They are null when a saved page device comes back.
rip_status dist_params_hook(dist_state& state, const medium& sheet, ps_dict* keys) {
    rip_context* ctx = state.ctx;
    page_params& page = *ctx->gs->page_device;
    // A signature's sheet has a size of its own, and room for several pages.
    const float(&asked)[2] = page.pd_flags & PD_SIGNATURE ? page.page_size : page.requested_size;
    const float longest = std::max(asked[0], asked[1]);
    if (longest > largest_page && (ctx->dom || state.latched_params.value_or(state.params.file).level < 16))
        return rip_status::configurationerror;
    state.user_unit = std::max(1, static_cast<int32_t>(std::ceil(std::min(longest / largest_page, 75000.0F))));
    if (!keys)
        return rip_status::ok;
    // A file has every feature that a printer might have; the page device's dictionary keeps them for the job ticket.
    ps_dict_clear(ctx, keys);

    for (float& pixels_per_inch : page.resolution)
        pixels_per_inch = std::clamp(pixels_per_inch, 72.0F, 2400.0F);
    // Margins make up for a printer's paper path, which a file doesn't have.
    std::ranges::fill(page.margins, 0.0F);
    // The page device writes the resolution that is in force in place of the one that was asked for.
    ps_dict_remove(ctx, ctx->gs->page_dict, "HWResolution"_n);
    // The page is exactly as large as was asked, not a whole number of pixels, and is not scaled to fit them.
    const bool turned = page.orientation & 1;
    const float width = asked[turned], height = asked[!turned];
    if (state.user_unit > 1 || (width <= sheet.size[0] && height <= sheet.size[1])) {
        page.page_size[0] = width;
        page.page_size[1] = height;
        page.size_policy = 0;
    }
    RETURN_IF_FAILED(pd_default_matrix(ctx, &page));
    return pd_device_box(ctx, &page);
}

rip_status distpage_control(rip_context* ctx, const control_request& request, dev_node* node) {
    switch (request.code) {
    case control::make_page_params:
        *request.as<control::make_page_params>() = dist_make_params(ctx, node->state<medium>());
        return *request.as<control::make_page_params>() ? rip_status::ok : rip_status::VMerror;
    case control::device_keys:
        if (dist_content* content = ctx->distiller ? nullptr : dist_chain_content(ctx->gs->device_chain))
            dist_stand_in(content->state, true);
        return ctx->distiller
                   ? dist_params_hook(*dist_state_of(ctx), node->state<medium>(), request.as<control::device_keys>())
                   : rip_status::configurationerror;
    default:
        return rip_status::ok;
    }
}

const dev_class distpage_device = {
    .name = "@distpage",
    .flags = dev_base | dev_has_page | dev_keeps_geometry,
    .state = 0,
    .control = distpage_control,
};

rip_status dist_open(rip_context* ctx, const char* text) {
    dist_options options;
    if (!dist_parse_options(ctx, text, options))
        return rip_status::configurationerror;
    auto state = std::make_unique<dist_state>(ctx);
    state->file_name = options.file_name;
    state->temp_prefix = options.temp_prefix;
    if (ctx->dom) {
        state->kerning = sdk_kerning();
        state->keeps_clipped_marks = ctx->dom->retain_clipped_content;
    }
    RETURN_IF_FAILED(dist_set_params(*state, dist_default_params()));

    RETURN_IF_FAILED(dev_set_base(ctx, distpage_device));
    ctx->gs->device_chain->data = mem_new<medium>(ctx, medium{{options.size[0], options.size[1]}});
    if (!ctx->gs->device_chain->data)
        return rip_status::VMerror;
    return dist_device_push(ctx, std::move(state));
}

} // namespace

const output_type distiller_output_types[] = {
    {"dist", dist_open},
    {},
};

} // namespace rip
