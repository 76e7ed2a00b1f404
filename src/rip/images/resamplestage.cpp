#include "rip/images/resamplestage.h"

#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/graphics/pagerecord.h"
#include "rip/images/downsample.h"
#include "rip/images/interpolate.h"
#include "rip/images/maskpairing.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>

namespace rip {
namespace {

// The samples of the image, or of its mask, on their way through a stage.
struct channel {
    sample_grid source, target; // no rows: the image has no such part
    bool interpolates = false;
    downsample_method method = downsample_method::average;
    std::unique_ptr<row_resampler> resampler; // made at the first row: a band's replay leaves out the rows before it
    int32_t next_row = 0;                     // of the target
    column_range needed{};                    // of the source; only masks are interpolated in parts

    // Where a source sample begins in the target. Interpolation enlarges by whole factors.
    sample_position enlarged(sample_position at) const {
        if (!interpolates)
            return at;
        return {at.column * (target.width / source.width), at.row * (target.height / source.height)};
    }
    bool changes_size() const { return target.width != source.width || target.height != source.height; }
    bool averages() const { return !interpolates && changes_size(); }
    bool complete() const { return next_row >= target.height; }
    bool ready() const { return resampler && resampler->ready(); }

    void take(int32_t row, const uint8_t* data, const uint8_t* painted = nullptr) {
        if (!resampler && interpolates) {
            const int32_t down = target.height / source.height;
            resampler = interpolator_new(source.resized(source.width, source.height - row), target.width / source.width,
                                         down, needed);
            next_row = row * down;
        } else if (!resampler && !averages()) {
            const int32_t rows = source.height - row;
            resampler =
                downsampler_new(downsample_method::none, source.resized(source.width, rows), source.width, rows);
            next_row = row;
        } else if (!resampler) {
            resampler = downsampler_new(method, source, target.width, target.height);
        }
        resampler->take(data, painted);
    }
};

struct resample_state {
    channel samples, mask;
    image_record out;                    // as the next device sees it
    std::optional<mask_pairing> pairing; // brings the samples when the mask has another size

    explicit resample_state(const image_record& image) : out(image) {
        if (image.kind != image_kind::stencil)
            samples.source = samples.target = {image.width, image.height, image.ncomps, image.bits};
        if (image.kind != image_kind::image)
            mask.source = mask.target = {image.mask_width, image.mask_height, 1, 1};
    }

    // The channel whose pixels the image's matrix counts.
    const channel& placed() const { return out.kind == image_kind::stencil ? mask : samples; }
    // The device pixels that a source pixel of the channel spans, along its rows and across them.
    float pixel_width(const channel& c) const {
        return std::hypot(out.matrix.a, out.matrix.b) * ratio(placed().source.width, c.source.width);
    }
    float pixel_height(const channel& c) const {
        return std::hypot(out.matrix.c, out.matrix.d) * ratio(placed().source.height, c.source.height);
    }
    bool changes_anything() const { return samples.changes_size() || mask.changes_size(); }
    static float ratio(int32_t a, int32_t b) { return static_cast<float>(a) / static_cast<float>(b); }
};

// ----- the new sizes

// Finer steps than these could not be told apart, and a pixel as large as the page must not take for ever.
constexpr float most_steps = 256;
constexpr float most_samples = 1 << 28; // along one side

void plan_interpolation(const resample_state& state, channel& c, sample_position origin, float finest) {
    if (c.source.height == 0)
        return;
    const auto factor = [finest](float pixel, int32_t first, int32_t size) {
        constexpr float rounding_error = 0.001F;
        const float wanted = std::min(
            {std::ceil(pixel / finest - rounding_error), most_steps, most_samples / static_cast<float>(first + size)});
        return size > 1 && wanted > 1 ? static_cast<int32_t>(wanted) : 1;
    };
    c.interpolates = true;
    c.target = c.source.resized(c.source.width * factor(state.pixel_width(c), origin.column, c.source.width),
                                c.source.height * factor(state.pixel_height(c), origin.row, c.source.height));
}

resample_state plan_interpolation(const rip_context* ctx, const image_record& image) {
    resample_state state(image);
    constexpr float invisible_block = 2; // device pixels
    if (image.interpolate)
        plan_interpolation(state, state.samples, image.origin,
                           invisible_block * std::max(ctx->params.interpolation_smoothness, 1.0F));
    if (image.mask_interpolate && image.mask_height > 0 &&
        std::max(state.pixel_width(state.mask), state.pixel_height(state.mask)) > invisible_block)
        plan_interpolation(state, state.mask, image.mask_origin, 1);
    state.out.origin = state.samples.enlarged(image.origin);
    state.out.mask_origin = state.mask.enlarged(image.mask_origin);
    state.out.interpolate = state.out.mask_interpolate = false;
    // What was made finer for the pixels isn't made coarser again. A band couldn't: it leaves out the rows before it.
    state.out.downsampled = true;
    return state;
}

struct downsample_params {
    ps_value type;
    float threshold, resolution; // in samples for each device pixel

    bool is_sound() const { return resolution >= 1 && threshold >= resolution; }
};

downsample_params downsample_params_of(const user_params& p, const image_record& image) {
    if (image.kind == image_kind::stencil || image.source_bits == 1)
        return {p.mono_image_downsample_type, p.mono_image_downsample_threshold, p.mono_image_resolution};
    if (image.ncomps == 1)
        return {p.gray_image_downsample_type, p.gray_image_downsample_threshold, p.gray_image_resolution};
    return {p.color_image_downsample_type, p.color_image_downsample_threshold, p.color_image_resolution};
}

bool may_downsample(const user_params& user, const image_record& image) {
    return user.enable_downsampling &&
           (image.orientation != image_orientation::general || user.enable_rotated_downsampling);
}

// Every cell of a pattern takes the time and memory of all its samples. An image so large that this counts gets no more
// of them than a pixel can show.
bool is_too_large_for_cell(const image_record& image) {
    constexpr int64_t most_samples = 1 << 20, most_bits = 1 << 24;
    return image.in_cell && (int64_t{image.width} * image.height * image.ncomps > most_samples ||
                             int64_t{image.mask_width} * image.mask_height > most_bits);
}

// The finest resolution that the image may have, whatever the user parameters say. It is infinite where nothing limits
// the image.
float finest_resolution(const rip_context* ctx, const image_record& image) {
    constexpr float finest_in_cell = 16;
    const page_params* page = ctx->gs->page_device;
    const auto limit = static_cast<float>(ctx->params.max_transparency_image_resolution);
    const float device = page ? std::max(page->resolution[0], page->resolution[1]) : 0;
    if (image.composited && limit > 0 && device > limit)
        return limit / device;
    return is_too_large_for_cell(image) ? finest_in_cell : std::numeric_limits<float>::infinity();
}

resample_state plan_downsampling(const rip_context* ctx, const image_record& image) {
    resample_state state(image);
    // The coarser grid begins at the first visible sample.
    state.out.matrix = image_matrix_from(image.matrix, image.placed_origin());
    state.out.origin = state.out.mask_origin = {};
    downsample_params params = downsample_params_of(ctx->params, image);
    const float finest = finest_resolution(ctx, image);
    const bool is_limited = std::isfinite(finest), is_sound = params.is_sound();
    const bool averages = may_downsample(ctx->params, image) && (params.type == "Average"_n || !is_sound);
    if (ctx->gs->device_flags & dev_takes_regions && image.has_mask_of_other_size()) {
        state.mask.target = needed_mask_size(state.out.matrix, state.placed().source, state.mask.source);
        if (state.mask.changes_size())
            state.mask.method = downsample_method::cover;
    }
    if (!averages && !is_limited)
        return state;
    if (is_limited && !(averages && is_sound)) // The limit is all there is to keep to.
        params.threshold = params.resolution = finest;
    params.threshold = std::min(params.threshold, finest);
    params.resolution = std::min(params.resolution, finest);
    for (channel* c : {&state.samples, &state.mask}) {
        if (c->source.height == 0 || c->changes_size())
            continue;
        const float width = state.pixel_width(*c), height = state.pixel_height(*c);
        if (!(std::max(width, height) * params.threshold < 1))
            continue;
        const auto reduced = [&params](int32_t size, float pixel) {
            const float wanted = std::round(static_cast<float>(size) * pixel * params.resolution);
            return std::clamp(static_cast<int32_t>(std::min(wanted, most_samples)), 1, size);
        };
        c->target = c->source.resized(reduced(c->source.width, width), reduced(c->source.height, height));
    }
    return state;
}

// ----- the devices

// Bands have every row of an image that lies on its side, but show few of its columns.
column_range visible_mask_columns(rip_context* ctx, const image_record& image) {
    constexpr int32_t margin = 4; // for rounding, and ends that move
    const rip_matrix m = image.kind == image_kind::stencil ? image.matrix : image.mask_matrix();
    const image_window seen =
        image_visible_part(ctx, image_matrix_from(m, image.mask_origin), image.mask_width, image.mask_height, margin);
    return {seen.x0, seen.x1};
}

rip_status begin_resampled(rip_context* ctx, resample_state planned, image_record* image, dev_node* node) {
    auto* state = new resample_state(std::move(planned));
    node->data = state;
    if (image->has_mask_of_other_size() && state->samples.averages())
        state->pairing.emplace(*image, [state](const uint8_t* samples, const uint8_t* painted) {
            state->samples.take(0, samples, painted);
            return rip_status::ok;
        });
    if (state->mask.interpolates)
        state->mask.needed = visible_mask_columns(ctx, *image);
    image_record& out = state->out;
    const channel& placed = state->placed();
    const float across = resample_state::ratio(placed.source.width, placed.target.width);
    const float down = resample_state::ratio(placed.source.height, placed.target.height);
    mtx_concat(out.matrix, {across, 0, 0, down, 0, 0}, out.matrix);
    out.width = out.width0 = state->samples.target.width;
    out.height = out.height0 = state->samples.target.height;
    out.mask_width = out.mask_width0 = state->mask.target.width;
    out.mask_height = out.mask_height0 = state->mask.target.height;
    out.key_low = out.key_range = nullptr; // the mask tells it, and blended samples no longer do

    const rip_status status = send_image_begin(ctx, &out, node->next);
    image->skip_data |= out.skip_data;
    if (status == rip_status::handled || failed(status))
        static_cast<void>(dev_node_free(ctx, node));
    return status;
}

// A few bytes can be a picture of any size, and each of thousands of pattern cells may show it. Each thread makes the
// cells for itself.
rip_status spend_on_rows(rip_context* ctx, const image_record& image, const sample_grid& samples,
                         const sample_grid& mask) {
    constexpr uint64_t per_byte = 2;
    const uint64_t work =
        per_byte * ((image.has_row ? samples.row_bytes() : 0) + (image.has_mask_row ? mask.row_bytes() : 0));
    return image.in_cell ? rip_spend_on_shared(ctx, work) : rip_spend(ctx, work);
}

// Of an image and a mask of different heights, the one whose next row begins first goes first.
rip_status resample_rows(rip_context* ctx, image_record* image, dev_node* node) {
    auto& [samples, mask, out, pairing] = node->state<resample_state>();
    RETURN_IF_FAILED(spend_on_rows(ctx, *image, samples.source, mask.source));
    if (pairing)
        RETURN_IF_FAILED(pairing->add(*image));
    else if (image->has_row && samples.source.height > 0)
        samples.take(image->row, image->row_data, image->painted_samples());
    if (image->has_mask_row && mask.source.height > 0)
        mask.take(image->mask_row, image->mask_row_data);
    while (!samples.complete() || !mask.complete()) {
        const int64_t lead =
            int64_t{samples.next_row} * mask.target.height - int64_t{mask.next_row} * samples.target.height;
        out.has_row = !samples.complete() && lead <= 0;
        out.has_mask_row = !mask.complete() && lead >= 0;
        if ((out.has_row && !samples.ready()) || (out.has_mask_row && !mask.ready()))
            break;
        if (out.has_row) {
            out.row = out.row_count = samples.next_row++;
            out.row_data = samples.resampler->next();
        }
        if (out.has_mask_row) {
            out.mask_row = out.mask_row_count = mask.next_row++;
            out.mask_row_data = mask.resampler->next();
        }
        out.width = out.width0;
        out.mask_width = out.mask_width0;
        RETURN_IF_FAILED(send_image_data(ctx, &out, node->next));
    }
    return rip_status::ok;
}

template<resample_state plan(const rip_context*, const image_record&)>
constexpr dev_class resampling_device(const char* name) {
    return {
        .name = name,
        .flags = dev_filter,
        .state = 0,
        .image_begin = [](rip_context* ctx, image_record* image,
                          dev_node* node) { return begin_resampled(ctx, plan(ctx, *image), image, node); },
        .image_end = dev_end_image_stage,
        .image_data = resample_rows,
        .close = dev_delete_state<resample_state>,
    };
}

constexpr dev_class interp_device = resampling_device<plan_interpolation>("@interp");
constexpr dev_class downsample_device = resampling_device<plan_downsampling>("@downsample");

} // namespace

bool interp_wanted(const rip_context* ctx, const image_record& image) {
    return (image.interpolate || image.mask_interpolate) && plan_interpolation(ctx, image).changes_anything();
}

rip_status interp_insert(rip_context* ctx, dev_node* node) { return dev_push_before(ctx, interp_device, node); }

rip_status downsample_insert(rip_context* ctx, image_record& image, dev_node* node) {
    const bool is_limited = std::isfinite(finest_resolution(ctx, image));
    const bool may_average = may_downsample(ctx->params, image);
    if (image.downsampled || !(is_limited || may_average || image.has_mask_of_other_size()) ||
        !plan_downsampling(ctx, image).changes_anything())
        return rip_status::ok;
    const bool sound = is_limited || !may_average || downsample_params_of(ctx->params, image).is_sound();
    image.downsampled = true;
    return sound ? dev_push_before(ctx, downsample_device, node) : rip_status::rangecheck;
}

} // namespace rip
