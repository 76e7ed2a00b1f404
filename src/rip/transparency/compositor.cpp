#include "rip/transparency/compositor.h"

#include "platform/vectorclones.h"
#include "rip/colour/cms.h"
#include "rip/graphics/device.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/shortage.h"
#include "rip/raster/image_rows.h"
#include "rip/raster/levels.h"
#include "rip/raster/pageoutput.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <functional>
#include <numeric>
#include <utility>

namespace rip {
namespace {

constexpr size_t most_kept_bytes = size_t{64} << 20; // by a thread, between pages
constexpr size_t most_mask_bytes = size_t{256} << 20;
constexpr size_t most_layer_bytes = size_t{256} << 20; // Sixty groups across a page of 12,500 pixels take half of it.

uint16_t unit16(float v) { return static_cast<uint16_t>(std::lround(std::clamp(v, 0.0F, 1.0F) * blend_one)); }

pixel_box common(const pixel_box& a, const pixel_box& b) {
    const pixel_box c{std::max(a.x0, b.x0), std::min(a.x1, b.x1), std::max(a.y0, b.y0), std::min(a.y1, b.y1)};
    return c.x0 < c.x1 && c.y0 < c.y1 ? c : pixel_box{};
}
pixel_box box_around(const pixel_box& a, const pixel_box& b) { // the first may be empty
    if (a.x0 >= a.x1)
        return b;
    return {std::min(a.x0, b.x0), std::max(a.x1, b.x1), std::min(a.y0, b.y0), std::max(a.y1, b.y1)};
}
pixel_box pixel_box_of(const region* r) {
    return r && !r->empty() ? pixel_box{r->x0, r->x1, r->y0, r->y1} : pixel_box{};
}

// Levels that come from 8 bits have the same byte twice, and the C library fills those the fastest.
void fill_levels(uint16_t* levels, int32_t count, uint16_t level) {
    if (count > 32 && level >> 8 == (level & 0xFF))
        std::memset(levels, level & 0xFF, static_cast<size_t>(count) * sizeof level);
    else
        std::fill_n(levels, count, level);
}

bool has_byte_planes(const page_output& page) {
    const int bits = page.writers.front()->bpp;
    return bits <= 8 || bits == 24 || bits == 32;
}
constexpr auto high_byte_twice = [](uint16_t level) { return static_cast<uint16_t>((level >> 8) * 257); };

VEXA_VECTOR_CLONES void multiply(uint16_t* __restrict values, const uint16_t* __restrict factors, int32_t count) {
    for (int32_t i = 0; i < count; ++i)
        values[i] = blend_times(values[i], factors[i]);
}
VEXA_VECTOR_CLONES void multiply(uint16_t* values, uint16_t factor, int32_t count) {
    for (int32_t i = 0; i < count; ++i)
        values[i] = blend_times(values[i], factor);
}

bool all_clear(const uint16_t* alphas, int32_t count) {
    return std::accumulate(alphas, alphas + count, uint16_t{0}, std::bit_or<uint16_t>()) == 0;
}

// The alphas become the luminosity that the pixels have when they are composited with black.
void to_luminosity_on_black(const blend_layout& layout, layer_pixels at, int32_t count) {
    const uint16_t* colours[4];
    for (int c = 0; c < std::min(layout.count, 4); ++c)
        colours[c] = at.colour(c);
    uint16_t light[blend_run];
    blend_luminosity(layout, colours, light, count);
    multiply(at.alpha(), light, count);
}

// What it takes to composite a pixel of a group with what lies beneath, in units of work.
uint64_t work_of_pixel(blend_mode mode, bool knocks_out) {
    const auto blending = [mode]() -> uint64_t {
        switch (mode) {
        case blend_mode::normal:
            return 3;
        case blend_mode::color_dodge:
        case blend_mode::color_burn:
        case blend_mode::soft_light:
        case blend_mode::luminosity:
        case blend_mode::color:
            return 10;
        case blend_mode::hue:
        case blend_mode::saturation:
            return 15;
        default:
            return 5;
        }
    };
    return blending() + (knocks_out ? 7 : 0);
}

// Returns in how many pixels' time the compositor paints a run: each needs some by itself.
constexpr int32_t at_once(int32_t pixels) { return std::max(pixels, 2); }

bool has_opacity_plate(const page_output& page) {
    return std::ranges::any_of(page.writers, [](const band_writer* w) { return w->colorant == alpha_plate; });
}

// Lays pixels on white paper. Where there is nothing, the page's own paper stays.
VEXA_VECTOR_CLONES [[gnu::flatten]] void lay_on_paper(const blend_layout& layout, layer_pixels at, int32_t count) {
    uint16_t* __restrict alpha = at.alpha();
    for (int c = 0; c < layout.count; ++c) {
        uint16_t* __restrict colour = at.colour(c);
        for (int32_t i = 0; i < count; ++i)
            colour[i] = static_cast<uint16_t>(blend_times(colour[i], alpha[i]) + (blend_one - alpha[i]));
    }
    for (int32_t i = 0; i < count; ++i)
        alpha[i] = alpha[i] ? blend_one : uint16_t{0};
}

// Calls run(x0, x1, y) for all spans inside the box, from the top down.
template<class Run> void each_span(const region& r, const pixel_box& box, Run&& run) {
    for (int32_t i = r.band_count(); i-- > 0;) {
        const std::span<const int32_t> xs = r.band(i);
        const int32_t low = std::max(r.rows[i].y, box.y0);
        if (xs.empty())
            continue;
        for (int32_t y = std::min(r.rows[i + 1].y, box.y1) - 1; y >= low; --y)
            for (size_t k = 0; k < xs.size(); k += 2) {
                const int32_t x0 = std::max(xs[k], box.x0), x1 = std::min(xs[k + 1], box.x1);
                if (x0 < x1)
                    run(x0, x1, y);
            }
    }
}

// The colours of a run, without those that are the same as before. Clear pixels have none, and go with those before
// them.
struct run_colours {
    int32_t count = 0;
    uint16_t first[blend_run + 1]; // The first pixel of each colour. The run's end follows.

    void find(const blend_source& source, size_t channels, int32_t pixels);
    // Calls fill(number, from, end) with the pixels of each colour.
    template<class Fill> void each(Fill&& fill) const {
        for (int32_t i = 0; i < count; ++i)
            fill(static_cast<size_t>(i), i ? first[i] : 0, first[i + 1]);
    }
};

// Marks the pixels that differ from the one before.
VEXA_VECTOR_CLONES void find_changes(const uint16_t* __restrict plane, int32_t pixels, uint16_t* __restrict changes) {
    for (int32_t i = 1; i < pixels; ++i)
        changes[i] |= plane[i] ^ plane[i - 1];
}

void run_colours::find(const blend_source& source, size_t channels, int32_t pixels) {
    uint16_t changes[blend_run + 4] = {1}; // The run's end is one, too.
    for (int32_t i = 1; i < pixels; ++i)
        changes[i] = (source.alpha[i] != 0) != (source.alpha[i - 1] != 0);
    for (size_t c = 0; c < channels; ++c)
        find_changes(source.colour[c], pixels, changes);
    changes[pixels] = 1;
    const auto next_change = [&changes](int32_t i) {
        constexpr uint16_t none[4] = {};
        while (std::memcmp(changes + i, none, sizeof none) == 0)
            i += 4;
        while (!changes[i])
            ++i;
        return i;
    };
    const auto same = [&](uint16_t a, int32_t b) {
        return std::all_of(source.colour, source.colour + channels, [=](const uint16_t* c) { return c[a] == c[b]; });
    };
    count = 0;
    for (int32_t i = 0; i < pixels; i = next_change(i + 1))
        if (source.alpha[i] && !(count && same(first[count - 1], i)))
            first[count++] = static_cast<uint16_t>(i);
    if (count == 0)
        first[count++] = 0;
    first[count] = static_cast<uint16_t>(pixels);
}

struct process_space {
    int first_colorant;
    uint8_t model;
    control usual_profile; // The request that asks for the profile of groups that name none.
};

process_space process_space_of(int32_t components) {
    if (components == 1)
        return {colorant_gray, model_gray, control::blend_profile_grey};
    if (components == 3)
        return {colorant_red, model_rgb, control::blend_profile_rgb};
    return {colorant_cyan, model_cmyk, control::blend_profile_cmyk};
}

std::span<const ps_value> colorants_of(int32_t family) {
    return {process_colorant_names + process_space_of(family).first_colorant, static_cast<size_t>(family)};
}

// Returns the output's colorants if a profile leads to them, in place of a process model.
std::span<const ps_value> profiled_colorants(rip_context* ctx) {
    const page_params* page = ctx->gs->page_device;
    profile_query output{0, 0, -1};
    if (!page || failed(dev_ask<control::final_profile>(ctx, output)) || output.index <= 0 ||
        page->separation_names.size() < static_cast<size_t>(output.family))
        return {};
    return {page->separation_names.data(), static_cast<size_t>(output.family)};
}

// Is the page composited in the output's colours, whatever its group asks for?
bool output_space_rules(rip_context* ctx) {
    return ctx->params.tsc_ignore_page_group_space ||
           (ctx->params.override_job_blend_space && !profiled_colorants(ctx).empty());
}

// What is opaque looks the same in every space. It goes into that of the group around it at once, so that it is rounded
// as in bands where nothing is composited.
bool has_own_space(rip_context* ctx, const tr_group_params& group, bool is_page) {
    return group.flags & (tr_group_isolated | tr_group_softmask) && group.space > 0 &&
           !(group.flags & tr_group_opaque) && !(is_page && output_space_rules(ctx));
}

// ----- writers for the samples of an image: a plane of 16 bits for each channel

template<class Value>
rip_status store_row(band_writer* w, region* clip, const image_row_place& place, int32_t count, Value&& value) {
    *static_cast<bool*>(w->priv) = true;
    paint_image_row<uint16_t>(*w, *clip, place, count, value, plain_put{});
    return rip_status::ok;
}
rip_status store_row8(rip_context*, band_writer* w, region* clip, const image_row_place& place, const uint8_t* samples,
                      int32_t count) {
    return store_row(w, clip, place, count, [samples](int32_t i) { return static_cast<uint16_t>(samples[i] * 257); });
}
rip_status store_row16(rip_context*, band_writer* w, region* clip, const image_row_place& place,
                       const uint16_t* samples, int32_t count) {
    return store_row(w, clip, place, count, [samples](int32_t i) { return samples[i]; });
}
constexpr bw_ops image_ops = {
    .fill_region = nullptr,
    .draw_hairlines = nullptr,
    .fill_glyphs = nullptr,
    .begin_image = nullptr,
    .image_row = store_row8,
    .image_row16 = store_row16,
    .imagemask_row = nullptr,
    .release = nullptr,
    .close = nullptr,
};

} // namespace

bool tr_has_foreign_colours(rip_context* ctx, const tr_group_params& group) {
    const int32_t family = group.space & cspace_ncomps;
    if (group.profile <= 0 || (family != 1 && family != 3 && family != 4))
        return false;
    constexpr int32_t steps = 5;
    constexpr uint16_t most_difference = 2 * 257;
    std::vector<uint16_t> levels, converted;
    int32_t points = 1;
    for (int32_t c = 0; c < family; ++c)
        points *= steps;
    for (int32_t i = 0; i < points; ++i)
        for (int32_t c = 0, rest = i; c < family; ++c, rest /= steps)
            levels.push_back(static_cast<uint16_t>(rest % steps * 65535 / (steps - 1)));
    converted.resize(levels.size());
    cms_convert_request request{};
    request.source_family = request.output_family = family;
    request.source_profile = group.profile;
    request.intent = "RelativeColorimetric"_n;
    request.source = levels.data();
    request.output = converted.data();
    request.source_bits = request.output_bits = 16;
    request.count = points;
    if (failed(dev_ask<control::colour_convert>(ctx, request)) || !request.chosen_output_family)
        return false;
    return !std::ranges::equal(levels, converted,
                               [](uint16_t a, uint16_t b) { return std::abs(a - b) <= most_difference; });
}

void tr_open_spaces::follow(rip_context* ctx, const control_request& request) {
    if (const auto* params = request.as<control::transparency_params>())
        is_translucent = !tr_is_plain(*params);
    if (const auto* step = request.as<control::softmasked_image>())
        has_masked_image = *step != tr_image_step::end;
    if (request.code == control::group_end && !groups.empty()) {
        is_translucent = groups.back().had_translucent_marks;
        groups.pop_back();
    }
    const auto* begun = request.as<control::group_begin>();
    if (!begun)
        return;
    const bool is_mask = begun->flags & tr_group_softmask;
    const bool is_page = groups.empty() && !is_mask && !std::exchange(page_group_seen, true);
    const bool own = has_own_space(ctx, *begun, is_page);
    const bool composited = composites_marks() || begun->flags & tr_group_converts;
    const bool blended = blends_marks() || (begun->flags & tr_group_converts && !is_page);
    groups.push_back({composited, blended, std::exchange(is_translucent, false), is_page, own,
                      own && !(process_space_of(begun->space & cspace_ncomps).model & ctx->gs->process_models),
                      draws_mask() || is_mask});
    page_was_composited |= composites_page();
}

rip_status tr_open_spaces::answer(rip_context* ctx, const colorant_query& query) const {
    const bool differs = in_foreign_space();
    if (!differs && !draws_mask())
        return rip_status::ok;
    const int index = colorant_process_index(query.name);
    const std::span<const ps_value> own = profiled_colorants(ctx);
    if ((index >= 0 && index < process_colorant_count) || std::ranges::find(own, query.name) != own.end())
        return differs ? rip_status::rangecheck : rip_status::ok;
    const bool is_spot = query.name != "All"_n && query.name != "None"_n;
    return draws_mask() && is_spot ? rip_status::rangecheck : rip_status::ok;
}

// The colorants that a group is composited in.
struct compositor::channels {
    blend_layout layout;
    int32_t family, profile;
    bool is_device = true;    // The group names no profile, and this one is what the device takes for it.
    tr_light_inks light_inks; // of the output's own channels
    struct channel {
        ps_value name;
        int8_t index; // among the process colorants, or negative
        uint8_t model;
        uint32_t format;
        size_t component = 0; // Its place among the family's colorants. Spots lie behind them.
    };
    std::vector<channel> all; // in the order of blend_layout

    // The output may lack plates for some of the family's colorants.
    void set_family(std::span<const ps_value> colorants);
    bool is_spot(const channel& c) const { return c.component >= static_cast<size_t>(family); }
    std::ptrdiff_t first_spot() const {
        return std::ranges::find_if(all, [this](const channel& c) { return is_spot(c); }) - all.begin();
    }
};

void compositor::channels::set_family(std::span<const ps_value> colorants) {
    family = static_cast<int32_t>(colorants.size());
    for (channel& c : all) {
        const ps_value name = c.index < 0 ? c.name : process_colorant_names[c.index];
        c.component = static_cast<size_t>(std::ranges::find(colorants, name) - colorants.begin());
    }
    std::ranges::stable_sort(all, {}, &channel::component);
}

struct compositor::layer : tiled_layer {
    using tiled_layer::tiled_layer;

    const channels* space = nullptr;
    bool knockout = false;
    bool is_mask = false, by_alpha = false, has_transfer = false;
    bool is_in_mask = false;  // It is a soft mask, or a group in one.
    bool is_on_paper = false; // It is the page's own group, in a space of its own.
    uint16_t transfer[257];
    // These channels of a pattern have been painted, see tr_group_of_pattern. In other groups this is empty.
    std::vector<bool> painted;
    void note_painted(const uint16_t* const* planes) { // Null stands for all channels.
        for (size_t c = 0; c < painted.size(); ++c)
            painted[c] = painted[c] || !planes || planes[c];
    }

    // The transfer functions that await each pixel: first the sets, then the shares, in rows of the box's width. There
    // is no memory for them until a mark brings some.
    std::vector<uint16_t> awaited;
    awaited_transfers awaited_at(int32_t x, int32_t y) const {
        if (awaited.empty())
            return {};
        const uint16_t* const sets =
            awaited.data() + static_cast<size_t>(y - box.y0) * static_cast<size_t>(box.x1 - box.x0) + (x - box.x0);
        return {sets, sets + awaited.size() / 2};
    }
    // An opaque mark brings its own functions. A translucent one is painted without any, and so it reduces the share
    // of what lies beneath. `alpha` and `present` tell how opaque the mark is and what was there before it. Null stands
    // for an opaque mark.
    void take_transfers(int32_t x, int32_t y, int32_t count, awaited_transfers source, uint16_t set_of_mark,
                        const uint16_t* alpha = nullptr, const uint16_t* present = nullptr);
};

void compositor::layer::take_transfers(int32_t x, int32_t y, int32_t count, awaited_transfers source,
                                       uint16_t set_of_mark, const uint16_t* alpha, const uint16_t* present) {
    if (awaited.empty()) {
        if (!source.sets && !set_of_mark)
            return;
        awaited.resize(2 * static_cast<size_t>(box.x1 - box.x0) * static_cast<size_t>(box.y1 - box.y0));
    }
    const auto place = static_cast<size_t>(awaited_at(x, y).sets - awaited.data());
    uint16_t *const sets = awaited.data() + place, *const shares = sets + awaited.size() / 2;
    for (int32_t i = 0; i < count; ++i) {
        if (!alpha || alpha[i] == blend_one || (alpha[i] && (knockout || !present[i]))) {
            sets[i] = source.sets ? source.sets[i] : set_of_mark;
            shares[i] = source.sets ? source.shares[i] : blend_one;
        } else {
            shares[i] = blend_times(shares[i], static_cast<uint16_t>(blend_one - alpha[i]));
        }
    }
}

// The transfer functions of the output's process colorants, sampled. Where a group is composited in colorants of
// another kind, they have to wait until its colours are converted to the output's.
struct compositor::transfer_set {
    std::array<std::optional<std::array<uint8_t, 256>>, 4> tables; // one for each colorant of the output's family

    bool operator==(const transfer_set&) const = default;
};

// A mask is cut into the same tiles as the layers. Of each, only the run of values is kept that begins and ends with
// another one than there is outside the mask.
struct compositor::soft_mask {
    struct run {
        int32_t x0 = 0, x1 = 0;
        uint32_t place = 0; // of its first value
    };
    pixel_box box{}; // around all runs
    size_t columns = 0;
    std::vector<run> runs; // in rows of this many
    std::vector<uint16_t> values;
    uint16_t outside = 0;

    size_t bytes() const { return values.size() * sizeof values[0] + runs.size() * sizeof runs[0]; }
    size_t index_of(int32_t x, int32_t y) const {
        const int32_t column = tiled_layer::column_of(x) - tiled_layer::column_of(box.x0);
        return static_cast<size_t>(y - box.y0) * columns + static_cast<size_t>(column);
    }
    // Returns the run in the tile of this pixel, which may be empty.
    run run_at(int32_t x, int32_t y) const {
        const bool is_inside =
            y >= box.y0 && y < box.y1 && x < box.x1 && tiled_layer::column_of(x) >= tiled_layer::column_of(box.x0);
        const size_t index = is_inside ? index_of(x, y) : runs.size();
        return index < runs.size() ? runs[index] : run{};
    }
};

// ----- life

compositor::compositor(rip_context* ctx, page_output& output) : cover{}, page(output) {
    spare.swap(kept_buffers());
    auto own = std::make_unique<channels>();
    for (const band_writer* w : page.writers) {
        if (w->format & bw_separation) {
            if (!(w->colorant == alpha_plate))
                own->all.push_back({w->colorant, w->comp_index[0], w->model, w->format});
            continue;
        }
        const bool inks = w->format & bw_composite_cmyk;
        for (int i = 0; i < (inks ? 4 : 3); ++i) {
            const int index = (inks ? colorant_cyan : colorant_red) + i;
            own->all.push_back({ctx->gs->page_device->plate_order[w->chan_pos[i]], static_cast<int8_t>(index), w->model,
                                bw_separation | bw_band | static_cast<uint32_t>(index) << 19});
        }
    }
    std::span<const ps_value> colorants = profiled_colorants(ctx);
    if (colorants.empty()) {
        const uint32_t model = ctx->gs->page_device->process_models;
        const int32_t components = model & (model_rgb | model_rgb_as_cmyk) ? 3 : 4;
        colorants = colorants_of(model & model_gray ? 1 : components);
    }
    own->set_family(colorants);
    own->layout.count = static_cast<int>(own->all.size());
    own->layout.process = static_cast<int>(
        std::ranges::find_if(own->all, [&own](const auto& c) { return own->is_spot(c) || c.index < 0; }) -
        own->all.begin());
    own->profile = -1;
    static_cast<void>(dev_ask<control::light_inks>(ctx, own->light_inks));
    colours_come_in = own.get();
    spaces.push_back(std::move(own));
}

void compositor::start(rip_context* ctx, bool over_marks, bool only_colours) {
    active = true;
    paints_at_once = only_colours;
    groups.clear();
    masks.clear();
    newest_mask = {};
    transfer_sets.clear();
    mask_bytes = 0;
    set_params({});
    open_spaces = {};
    image_step = tr_image_step::end;
    while (!layers.empty())
        spare.push_back(std::move(pop_layer()->memory));
    colours_come_in = spaces.front().get();
    come_by_formula = false;
    static_cast<void>(dev_ask<control::front_converter_off>(ctx)); // the last page may have broken off

    outer_areas.clear();
    pictures.clear();
    shown_picture = {};
    const band_writer* first = page.writers.front();
    use_area({first->x0, first->x1, first->y0, first->y1});
    push_layer(band, true, false, *spaces[0]);
    if (over_marks)
        take_painted_marks();
}

void compositor::use_area(const pixel_box& area) {
    band = area;
    const auto width = static_cast<size_t>(band.x1 - band.x0), height = static_cast<size_t>(band.y1 - band.y0);
    cover.x0 = band.x0;
    cover.x1 = band.x1;
    cover.y0 = band.y0;
    cover.y1 = band.y1;
    cover.x_bias = -band.x0;
    cover.row_bias = 1 - band.y1;
    cover.bpp = 8;
    cover.log2_bpp = 3;
    cover.stride = static_cast<int64_t>((width + 7) / 8 * 8);
    cover_pixels.resize(static_cast<size_t>(cover.stride) * height + 8); // marks leave zeros behind
    cover.buffer = cover_pixels.data();
}

namespace {

// What a plane holds at a pixel, in 16 bits. `place` tells the component of a composite plane.
uint16_t stored_level(const band_writer& w, size_t place, int32_t x, int32_t y) {
    const bool composite = w.bpp >= 24;
    const int composite_bits = w.bpp <= 32 ? 8 : 16, bits = composite ? composite_bits : w.bpp;
    const auto column = static_cast<size_t>(x - w.x0);
    const size_t at = (composite ? 4 * column + place : column) * static_cast<size_t>(bits);
    const uint8_t* bytes = w.row(y) + at / 8;
    const uint32_t most = (1U << bits) - 1,
                   stored = bits == 16 ? uint32_t{bytes[1]} << 8 | bytes[0] : bytes[0] >> at % 8;
    return static_cast<uint16_t>(((stored ^ static_cast<uint32_t>(w.invert[0])) & most) * (blend_one / most));
}

} // namespace

// What was painted without a compositor is opaque, but white is taken for the bare paper.
void compositor::take_painted_marks() {
    layer& root = *top();
    for (size_t c = 0; c < spaces[0]->all.size(); ++c)
        for (const band_writer* w : page.writers) {
            const bool separation = w->format & bw_separation;
            if (separation ? w->colorant != spaces[0]->all[c].name : c >= std::size(w->chan_pos))
                continue;
            const size_t place = separation ? 0 : w->chan_pos[c];
            for (int32_t y = band.y0; y < band.y1; ++y)
                for (int32_t x = band.x0; x < band.x1; ++x) {
                    const uint16_t level = stored_level(*w, place, x, y);
                    const layer_pixels at = root.make(x, y);
                    *at.colour(static_cast<int>(c)) = level;
                    if (level != blend_one)
                        *at.alpha() = blend_one;
                }
        }
}

// The next page's compositor takes over the memory: pages come in many parts, each with a device of its own.
compositor::~compositor() {
    try {
        while (!layers.empty())
            spare.push_back(std::move(pop_layer()->memory));
        spare.push_back(std::move(image_pixels));
        size_t bytes = 0;
        std::vector<level_buffer>& kept = kept_buffers();
        for (level_buffer& buffer : spare)
            if (buffer.size && (bytes += buffer.size * sizeof(uint16_t)) <= most_kept_bytes)
                kept.push_back(std::move(buffer));
    } catch (const std::bad_alloc&) {
        // What isn't kept is freed.
    }
}

std::vector<level_buffer>& compositor::kept_buffers() {
    static thread_local std::vector<level_buffer> buffers;
    return buffers;
}

// ----- groups

const compositor::channels& compositor::space_of(rip_context* ctx, int32_t family, int32_t profile, bool exact) {
    const channels& own = *spaces.front();
    if ((family != 1 && family != 3 && family != 4) || (family == own.family && !exact))
        return own;
    const process_space process = process_space_of(family);
    const bool is_device = profile <= 0;
    if (is_device) {
        profile_query query{0, 0, -1};
        if (!failed(send_control(ctx, {process.usual_profile, &query, sizeof query})))
            profile = query.index;
    }
    for (const auto& s : spaces)
        if (s->family == family && s->profile == profile && s->is_device == is_device)
            return *s;
    auto made = std::make_unique<channels>();
    const auto components = static_cast<size_t>(family);
    for (size_t c = 0; c < components; ++c) {
        const int index = process.first_colorant + static_cast<int>(c);
        made->all.push_back({process_colorant_names[index], static_cast<int8_t>(index), process.model,
                             bw_separation | bw_band | uint32_t{process.model}, c});
    }
    for (auto spot = own.all.begin() + own.first_spot(); spot != own.all.end(); ++spot)
        made->all.emplace_back(*spot).component = components;
    made->family = family;
    made->layout = {static_cast<int>(made->all.size()), family};
    made->profile = profile;
    made->is_device = is_device;
    spaces.push_back(std::move(made));
    return *spaces.back();
}

// Tells the colour devices in which space the marks of the innermost group are wanted.
rip_status compositor::use_space(rip_context* ctx) {
    const channels* wanted = top()->space;
    const bool by_formula = top()->is_in_mask;
    const bool was_by_formula = std::exchange(come_by_formula, by_formula);
    if (wanted == std::exchange(colours_come_in, wanted) && by_formula == was_by_formula)
        return rip_status::ok;
    if (wanted == spaces.front().get() && !by_formula)
        return dev_ask<control::front_converter_off>(ctx);
    tr_blend_space space{wanted->family, wanted->profile, by_formula};
    return dev_ask<control::front_converter_on>(ctx, space);
}

void compositor::push_layer(const pixel_box& box, bool isolated, bool knockout, const channels& space) {
    layer* const outer = layers.empty() ? nullptr : top();
    tiled_layer* beneath = nullptr;
    if (!isolated && outer)
        beneath = outer->knockout ? outer->start : outer;
    const bool needs_shape = outer && (outer->knockout || outer->has_shape);
    layers.push_back(std::make_unique<layer>(box, space.layout.count, beneath, needs_shape, spare));
    top()->knockout = knockout;
    top()->space = &space;
    top()->is_in_mask = outer && outer->is_in_mask;
}

std::unique_ptr<compositor::layer> compositor::pop_layer() {
    std::unique_ptr<layer> last = std::move(layers.back());
    layers.pop_back();
    return last;
}

void compositor::set_params(const tr_params& p) {
    params = p;
    mask = nullptr;
    if (p.soft_mask)
        if (const auto found = masks.find(p.soft_mask); found != masks.end())
            mask = found->second;
}

rip_status compositor::begin_group(rip_context* ctx, const tr_group_params& group, bool is_page, bool has_own_space) {
    const bool isolated = group.flags & tr_group_isolated, knockout = group.flags & tr_group_knockout;
    const bool is_mask = group.flags & tr_group_softmask;
    const bool plain = tr_is_plain(params);
    open_group opened{params, true, (group.flags & tr_group_stroke) != 0};
    layer& outer = *top();
    const channels& space =
        has_own_space ? space_of(ctx, group.space & cspace_ncomps, group.profile, group.flags & tr_group_exact_space)
                      : *outer.space;
    size_t bytes = 0;
    for (const auto& l : layers)
        bytes += l->used_bytes();
    if (bytes > most_layer_bytes) { // Each thread has a band of its own, with as many.
        mem_note_excess(ctx);
        return rip_status::VMerror;
    }
    if (is_page && plain && &space == outer.space && outer.tiles().empty()) {
        outer.knockout = knockout; // the page's own group
        opened.has_layer = false;
    } else if (!is_mask && plain && !outer.knockout && !knockout && (!isolated || group.flags & tr_group_opaque)) {
        opened.has_layer = false; // it makes no difference
    }
    if (opened.has_layer) {
        push_layer(common(pixel_box_of(clip_now()), outer.box), isolated || is_mask, knockout, space);
        top()->is_mask = is_mask;
        top()->is_in_mask |= is_mask;
        top()->by_alpha = is_mask && group.space == 0;
        top()->is_on_paper = is_page && plain && outer.tiles().empty() && !has_opacity_plate(page);
        if (group.flags & tr_group_of_pattern)
            top()->painted.resize(space.all.size());
    }
    groups.push_back(opened);
    set_params(tr_made_plain(params));
    return use_space(ctx);
}

rip_status compositor::end_group(rip_context* ctx, int32_t id) {
    if (groups.empty())
        return rip_status::ok;
    const open_group ended = groups.back();
    groups.pop_back();
    set_params(ended.params);
    if (!ended.has_layer)
        return rip_status::ok;
    const std::unique_ptr<layer> group = pop_layer();
    // Even a group of one pixel takes its time, and each place for a tile was made ready.
    constexpr uint64_t per_group = 5 * platform::work_budget::per_mark, per_place = 4, per_tile = 100;
    const pixel_box& box = group->box;
    const auto places = static_cast<uint64_t>((int64_t{box.x1} - box.x0) / blend_run + 1) *
                        static_cast<uint64_t>(std::max(box.y1 - box.y0, 0));
    RETURN_IF_FAILED(rip_spend(ctx, per_group + per_place * places + per_tile * group->tiles().size()));
    rip_status status = use_space(ctx);
    if (failed(status))
        return status;
    if (group->is_mask)
        keep_mask(*group, id);
    else
        status = merge(ctx, *group, ended.is_stroke);
    if (!failed(status))
        status = rip_spend(ctx, static_cast<uint64_t>(pixels_painted) * work_of_pixel(params.mode, top()->knockout));
    spare.push_back(std::move(group->memory));
    return status;
}

// The memory of `convert`, which its callers keep from run to run.
struct compositor::conversion {
    struct {
        run_colours colours;
        std::vector<uint16_t> in, out;
        std::vector<uint16_t> last_in; // `out` is what these have become.
    } different;
    // `last_converted` is what these planes have become: the colours of the last run, and its alphas.
    std::vector<uint16_t> last_source, last_converted;
    std::vector<uint16_t> converted, lightened;
    std::vector<const uint16_t*> planes;

    // Answers whether these planes are the last ones. From now on they are.
    bool repeats(std::span<const uint16_t* const> source, size_t count) {
        const size_t bytes = count * sizeof(uint16_t);
        bool repeated = last_source.size() == source.size() * count;
        last_source.resize(source.size() * count);
        for (uint16_t* last = last_source.data(); const uint16_t* plane : source) {
            repeated = repeated && std::memcmp(last, plane, bytes) == 0;
            if (!repeated)
                std::memcpy(last, plane, bytes);
            last += count;
        }
        return repeated;
    }
};

// Gives small amounts of the inks that have just been converted to the light inks.
void compositor::lighten(const channels& to, size_t count, conversion& room) {
    const auto channel_of = [&to](ps_value name) {
        return static_cast<size_t>(std::ranges::find(to.all, name, &channels::channel::name) - to.all.begin());
    };
    room.lightened.resize(count * std::size(to.light_inks.pairs));
    uint16_t* lightened = room.lightened.data();
    for (const auto& [full_name, light_name] : to.light_inks.pairs) {
        const size_t full = channel_of(full_name), light = channel_of(light_name);
        if (full == to.all.size() || light == to.all.size() || to.is_spot(to.all[full]))
            continue;
        uint16_t* const levels = room.converted.data() + to.all[full].component * count;
        std::copy_n(room.planes[light], count, lightened);
        for (size_t i = 0; i < count; ++i) {
            const uint32_t ink = uint32_t{blend_one} - levels[i];
            if (ink >= to.light_inks.below)
                continue;
            levels[i] = blend_one;
            const uint32_t light_ink = std::min(ink * tr_light_inks::strength, uint32_t{blend_one});
            lightened[i] = std::min(lightened[i], static_cast<uint16_t>(blend_one - light_ink));
        }
        room.planes[light] = lightened;
        lightened += count;
    }
}

// Converts this many colours of a group to the space of the one around it.
rip_status compositor::convert_colours(rip_context* ctx, const layer& group, const layer& into, int32_t count,
                                       const uint16_t* colours, uint16_t* converted) {
    const channels &from = *group.space, &to = *into.space;
    cms_convert_request request{};
    request.source_family = from.family;
    request.source_profile = from.profile;
    request.intent = ctx->gs->rendering_intent;
    request.source = colours;
    request.source_bits = request.output_bits = 16;
    request.output_family = to.family;
    request.output_profile = to.profile;
    request.output = converted;
    request.count = count;
    // On the output's own inks, gray comes out of the group as it does from marks outside it.
    if (ctx->params.ignore_colour_correction_gray_to_cmyk && from.is_device && from.family == 1 && to.family == 4 &&
        to.profile <= 0)
        request.source_profile = -1;
    rip_status status = rip_status::ok;
    if (!into.is_in_mask)
        status = dev_ask<control::colour_convert>(ctx, request);
    if (!failed(status) && !request.chosen_output_family) { // nobody manages colours
        cms_profile_table none;
        status = cms_convert(ctx, none, request);
    }
    for (uint16_t& level : std::span(converted, static_cast<size_t>(count * to.family)))
        level = static_cast<uint16_t>(level + (level >= 32768 && level < blend_one));
    return status;
}

// Gives a run of a group's pixels their colours in the space of the one around it.
rip_status compositor::convert(rip_context* ctx, const layer& group, const layer& into, blend_source& source, int32_t n,
                               conversion& room) {
    const channels &from = *group.space, &to = *into.space;
    const auto a = static_cast<size_t>(from.family), b = static_cast<size_t>(to.family), count = static_cast<size_t>(n);
    const auto spots = static_cast<size_t>(from.first_spot());
    std::vector<const uint16_t*>& planes = room.planes;
    planes.assign(source.colour, source.colour + spots);
    planes.push_back(source.alpha);
    if (!room.repeats(planes, count)) {
        auto& [colours, in, out, last_in] = room.different;
        colours.find(source, spots, n);
        const auto different = static_cast<size_t>(colours.count);
        in.assign(different * a, level_full_light);
        for (size_t c = 0; c < spots; ++c)
            for (size_t i = 0; i < different; ++i)
                in[i * a + from.all[c].component] = std::min(source.colour[c][colours.first[i]], level_full_light);
        if (in != last_in) { // Most parts of a page are white.
            last_in.clear();
            out.resize(different * b);
            RETURN_IF_FAILED(convert_colours(ctx, group, into, colours.count, in.data(), out.data()));
            last_in = in;
        }
        room.last_converted.resize(count * b);
        for (size_t c = 0; c < b; ++c)
            colours.each([&](size_t colour, int32_t from_pixel, int32_t end) {
                uint16_t* const plane = &room.last_converted[c * count];
                std::fill(plane + from_pixel, plane + end, out[colour * b + c]);
            });
    }
    std::vector<uint16_t>& converted = room.converted;
    converted = room.last_converted;
    planes.assign(to.all.size(), nullptr);
    for (size_t c = 0; c < to.all.size() && !to.is_spot(to.all[c]); ++c)
        planes[c] = converted.data() + to.all[c].component * count;
    std::copy(source.colour + spots, source.colour + from.all.size(), planes.begin() + to.first_spot());
    if (to.light_inks.below)
        lighten(to, count, room);
    source.colour = planes.data();
    return rip_status::ok;
}

bool compositor::is_own_family(const channels& space) const { return space.family == spaces.front()->family; }

// Finds the transfer functions that the next mark's colours have not gone through yet.
void compositor::find_transfers(const rip_context* ctx) {
    transfers = 0;
    const param_cache* params_now = ctx->gs->params;
    if (!params_now || is_own_family(*top()->space))
        return;
    transfer_set found;
    bool has_any = false;
    const channels& own = *spaces.front();
    for (const auto& c : own.all) {
        if (c.index < 0 || own.is_spot(c) || c.component >= found.tables.size())
            continue;
        if (const slot_table* table = params_now->entries[param_transfer_red + c.index]) {
            std::copy_n(table->bytes(), found.tables[c.component].emplace().size(), found.tables[c.component]->begin());
            has_any = true;
        }
    }
    if (!has_any)
        return;
    // The marks of a page have few different functions, and the last ones mostly go on.
    auto known = std::find(transfer_sets.rbegin(), transfer_sets.rend(), found);
    if (known == transfer_sets.rend() && transfer_sets.size() < UINT16_MAX) {
        transfer_sets.push_back(found);
        known = transfer_sets.rbegin();
    }
    transfers = static_cast<uint16_t>(transfer_sets.rend() - known);
}

// Takes colours that have just been converted to the output's colorants through the functions that await them.
void compositor::apply_transfers(awaited_transfers awaited, int32_t count, conversion& room) const {
    const auto n = static_cast<size_t>(count);
    for (size_t i = 0; i < n; ++i) {
        if (!awaited.sets[i])
            continue;
        const transfer_set& set = transfer_sets[awaited.sets[i] - 1U];
        const uint16_t share = awaited.shares[i], rest = static_cast<uint16_t>(blend_one - share);
        for (size_t c = 0; c < set.tables.size(); ++c)
            if (set.tables[c]) {
                uint16_t& level = room.converted[c * n + i];
                const auto changed = static_cast<uint16_t>((*set.tables[c])[blend_to_byte(level)] * 257);
                level = static_cast<uint16_t>(blend_times(changed, share) + blend_times(level, rest));
            }
    }
}

// Paints a finished group as one mark.
rip_status compositor::merge(rip_context* ctx, layer& group, bool is_stroke) {
    layer& into = *top();
    const channels &from = *group.space, &to = *into.space;
    // Each column of tiles has its own: on anti-aliased pages, gradients repeat the colours of the row before.
    std::vector<conversion> rooms(group.columns());
    std::vector<const uint16_t*> planes(from.all.size());
    set_opacity(is_stroke);
    transfers = 0; // those of its marks count
    uint16_t own[blend_run], shapes[blend_run];
    const bool simply_covers = !mask && params.mode == blend_mode::normal && group.painted.empty();
    pixels_painted = 0;
    for (const auto [x, y, count] : group.tiles()) {
        conversion& room = rooms[group.column_at(x)];
        const layer_pixels all = group.find_even(x, y);
        const bool is_even = all && simply_covers && !group.group_alpha(all, y) &&
                             may_paint_evenly(into, y, group.awaited_at(x, y)) && into.make_even(x, y, count, false);
        const int32_t n = is_even ? 1 : count;
        const layer_pixels at = is_even ? all : group.find(x, y);
        const uint16_t* const alpha = group.group_alpha(at, y) ? group.group_alpha(at, y) : at.alpha();
        const uint16_t* const shape = group.shape(at);
        if (all_clear(alpha, n) && (!shape || all_clear(shape, n)))
            continue;
        blend_source source{};
        source.mode = params.mode;
        source.colour = planes.data();
        const layer_pixels beneath = group.backdrop(x, y);
        for (int c = 0; c < from.layout.count; ++c) {
            if (beneath)
                blend_remove_backdrop(at.colour(c), alpha, beneath.colour(c), beneath.alpha(), n);
            if (group.painted.empty() || group.painted[static_cast<size_t>(c)])
                planes[static_cast<size_t>(c)] = at.colour(c);
        }
        // White is part of what the page blends, and so a translucent mark looks the same on paper and on a white
        // shape.
        if (group.is_on_paper)
            lay_on_paper(from.layout, at, n);
        source.alpha = alphas(x, y, n, alpha, own);
        if (&from != &to)
            RETURN_IF_FAILED(convert(ctx, group, into, source, n, room));
        awaited_transfers awaited = group.awaited_at(x, y);
        if (awaited.sets && is_own_family(to))
            apply_transfers(std::exchange(awaited, {}), n, room);
        source.shape = shape && params.alpha_is_shape ? alphas(x, y, n, shape, shapes) : shape;
        blend_run_at(into, x, y, count, source, awaited, is_even);
    }
    return rip_status::ok;
}

// Nothing that follows in the band asks for the group's own colours.
rip_status compositor::end_mark(rip_context* ctx) {
    if (!paints_at_once || layers.size() != 2 || !top()->is_on_paper || top()->tiles().empty())
        return rip_status::ok;
    const std::unique_ptr<layer> group = pop_layer();
    const tr_params kept = params;
    set_params({});
    const rip_status status = merge(ctx, *group, false);
    set_params(kept);
    RETURN_IF_FAILED(status);
    RETURN_IF_FAILED(put_page(ctx));
    spare.push_back(std::move(group->memory));
    spare.push_back(std::move(pop_layer()->memory));
    push_layer(band, true, false, *spaces.front());
    push_layer(group->box, !group->start, group->knockout, *group->space);
    top()->is_on_paper = true;
    return rip_status::ok;
}

// The cells go into a group of their own, which isn't limited to what the groups around it show.
rip_status compositor::begin_cells() {
    push_layer(common(pixel_box_of(clip_now()), band), true, false, *top()->space);
    groups.push_back({params, true});
    set_params(tr_made_plain(params));
    return rip_status::handled;
}

// A row of the cells. The runs of pixels that show them take their colours, alpha, shape and transfer functions from
// it.
class compositor::cell_row {
public:
    explicit cell_row(layer& group)
        : cells(group), colours(group.space->layout.count),
          width(static_cast<size_t>(std::max(group.box.x1 - group.box.x0, 0))),
          row(width * static_cast<size_t>(colours + 4)), run(size_t{blend_run} * static_cast<size_t>(colours + 4)),
          changes(width), alike(width) {}

    // Returns false if no mark lies in the row.
    bool read(int32_t y) {
        if (std::exchange(row_read, y) != y)
            read_planes(y);
        return !is_clear;
    }
    // The next run of pixels shows these columns.
    void choose(std::span<const int32_t> chosen) {
        columns = chosen;
        first = static_cast<size_t>(columns.front() - cells.box.x0);
        is_one_piece = columns.back() - columns.front() == static_cast<int32_t>(columns.size()) - 1 && first < width &&
                       columns.size() <= width - first;
    }
    bool is_even() const { return is_one_piece && alike[first] >= columns.size(); } // All pixels of the run are alike.
    const uint16_t* colour(int channel) { return plane(channel); }
    const uint16_t* alpha() { return plane(colours); }
    const uint16_t* shape() { return cells.has_shape ? plane(colours + 1) : nullptr; }
    awaited_transfers awaited() {
        return cells.awaited.empty() ? awaited_transfers{} : awaited_transfers{plane(colours + 2), plane(colours + 3)};
    }

private:
    void read_planes(int32_t y) {
        const pixel_box& box = cells.box;
        std::ranges::fill(row, uint16_t{0});
        is_clear = true;
        each_tile_run(box.x0, box.x1, [&](int32_t x, int32_t n) {
            const layer_pixels at = cells.find(x, y);
            if (!at)
                return;
            is_clear = false;
            const auto copy = [&](const uint16_t* from, int plane) {
                std::copy_n(from, n, row.data() + static_cast<size_t>(plane) * width + (x - box.x0));
            };
            for (int c = 0; c < colours; ++c)
                copy(at.colour(c), c);
            copy(at.alpha(), colours);
            if (const uint16_t* const shape = cells.shape(at))
                copy(shape, colours + 1);
            if (const awaited_transfers awaited = cells.awaited_at(x, y); awaited.sets) {
                copy(awaited.sets, colours + 2);
                copy(awaited.shares, colours + 3);
            }
        });
        std::ranges::fill(changes, uint16_t{0});
        for (size_t plane = 0; plane * width < row.size(); ++plane)
            find_changes(row.data() + plane * width, static_cast<int32_t>(width), changes.data());
        uint32_t length = 0;
        for (size_t i = width; i-- > 0;) {
            alike[i] = ++length;
            if (changes[i])
                length = 0;
        }
    }
    const uint16_t* plane(int index) {
        const uint16_t* const from = row.data() + static_cast<size_t>(index) * width;
        if (is_one_piece)
            return from + first;
        uint16_t* const to = run.data() + ptrdiff_t{index} * blend_run;
        for (size_t i = 0; i < columns.size(); ++i) {
            const auto column = static_cast<size_t>(columns[i] - cells.box.x0);
            to[i] = column < width ? from[column] : uint16_t{0};
        }
        return to;
    }

    layer& cells;
    const int colours;
    const size_t width;
    std::vector<uint16_t> row, run; // all planes of the row, and of a run that is put together from several pieces
    std::vector<uint16_t> changes;
    std::vector<uint32_t> alike; // So many pixels of the row, from each one on, are alike.
    std::optional<int32_t> row_read;
    bool is_clear = true;
    std::span<const int32_t> columns;
    size_t first = 0;          // where the run's first column lies in the row
    bool is_one_piece = false; // The run's columns follow each other in the row.
};

void compositor::end_cells(const tr_repeated_cells& cells) {
    const open_group ended = groups.back();
    groups.pop_back();
    set_params(ended.params);
    const std::unique_ptr<layer> group = pop_layer();
    layer& into = *top();
    set_opacity(cells.is_stroke);
    transfers = 0; // those of the cells' marks count
    cell_row row(*group);
    std::vector<const uint16_t*> planes(static_cast<size_t>(group->space->layout.count));
    blend_source source{};
    source.mode = params.mode;
    source.colour = planes.data();
    uint16_t own[blend_run], shapes[blend_run];
    const auto paint = [&](int32_t x, int32_t y, int32_t n) {
        row.choose(cells.columns.subspan(static_cast<size_t>(x - cells.x0), static_cast<size_t>(n)));
        for (size_t c = 0; c < planes.size(); ++c)
            planes[c] = row.colour(static_cast<int>(c));
        source.alpha = alphas(x, y, n, row.alpha(), own);
        const uint16_t* const shape = row.shape();
        source.shape = shape && params.alpha_is_shape ? alphas(x, y, n, shape, shapes) : shape;
        blend_run_at(into, x, y, n, source, row.awaited(), !mask && row.is_even());
    };
    const int32_t end = cells.x0 + static_cast<int32_t>(cells.columns.size());
    each_span(*clip_now(), common(into.box, {cells.x0, end, group->box.y0, group->box.y1}),
              [&](int32_t x0, int32_t x1, int32_t y) {
                  if (row.read(y))
                      each_tile_run(x0, x1, [&](int32_t x, int32_t n) { paint(x, y, n); });
              });
    spare.push_back(std::move(group->memory));
}

static int64_t pixels_in(const pixel_box& b) { return (int64_t{b.x1} - b.x0) * (int64_t{b.y1} - b.y0); }

// Patterns within patterns are as deep as the document likes, and each picture that is being drawn takes memory.
bool compositor::may_have_picture(const tr_cell_picture& wanted) const {
    constexpr int64_t most_pixels = 1 << 23;
    if (outer_areas.empty())
        return !wanted.only_nested;
    int64_t pixels = pixels_in(wanted.box);
    for (const outer_area& outer : outer_areas)
        pixels += pixels_in(outer.cell);
    return pixels <= most_pixels;
}

rip_status compositor::begin_picture(rip_context* ctx, tr_cell_picture& wanted) {
    constexpr int64_t most_kept = 1 << 22; // pixels
    const layer& outer = *top();
    cell_picture made{
        ps_share(ctx, wanted.cell), ctx->gs->colour, outer.is_in_mask, outer.knockout || outer.has_shape, {}};
    const auto known = std::ranges::find_if(pictures, [&](const cell_picture& p) {
        return p.cell == made.cell && p.pixels->space == outer.space && p.is_in_mask == made.is_in_mask &&
               p.has_shape == made.has_shape && std::memcmp(&p.colour, &made.colour, sizeof made.colour) == 0;
    });
    if (known != pictures.end()) {
        const pixel_box& drawn = known->pixels->box;
        wanted.is_known = drawn.y0 <= wanted.shown.y0 && drawn.y1 >= wanted.shown.y1;
        if (wanted.is_known) {
            shown_picture = known->pixels;
            return rip_status::ok;
        }
        wanted.shown = wanted.box; // Other marks may show yet other rows.
        pictures.erase(known);
    }
    const pixel_box& box = wanted.shown;
    int64_t kept = pixels_in(box);
    for (const cell_picture& p : pictures)
        kept += pixels_in(p.pixels->box);
    if (kept > most_kept)
        pictures.clear();
    const ps_owner area(ctx, region_new_rect(ctx, box.x0, box.y0, box.x1, box.y1));
    if (!area)
        return rip_status::VMerror;
    outer_areas.push_back({std::move(made), wanted.box, layers.size(), groups.size(), band, cover,
                           std::move(cover_pixels), std::exchange(page.band_region, area),
                           std::exchange(ctx->graphics->extent, {box.y0, box.y1, true})});
    cover_pixels = {};
    use_area(box);
    push_layer(box, true, false, *outer.space);
    groups.push_back({params, true});
    set_params(tr_made_plain(params));
    return rip_status::ok;
}

void compositor::end_picture(rip_context* ctx) {
    outer_area outer = std::move(outer_areas.back());
    outer_areas.pop_back();
    while (layers.size() > outer.layers + 1) // The cell broke off.
        spare.push_back(std::move(pop_layer()->memory));
    if (groups.size() > outer.groups) {
        set_params(groups[outer.groups].params);
        groups.resize(outer.groups);
    }
    if (layers.size() > outer.layers) {
        outer.drawn.pixels = pop_layer();
        shown_picture = outer.drawn.pixels;
        pictures.push_back(std::move(outer.drawn));
    }
    band = outer.band;
    cover = outer.cover;
    cover_pixels = std::move(outer.cover_pixels);
    page.band_region = std::move(outer.band_region);
    ctx->graphics->extent = outer.rows;
}

rip_status compositor::paint_picture(rip_context* ctx, const tr_placed_cell& place) {
    layer &cell = *shown_picture, &into = *top();
    const auto [dx, dy, within] = place;
    ps_owner<region*> clip = page.page_clip;
    if (within) {
        region* const copy = region_copy(ctx, within);
        const ps_owner moved(ctx, copy ? region_translate(ctx, copy, dx, dy) : nullptr);
        clip = {ctx, moved ? region_intersect(ctx, clip, moved, region_result::owned) : nullptr};
        if (!clip)
            return rip_status::VMerror;
    }
    set_opacity(false);
    transfers = 0; // those of the cell's marks count
    pixels_painted = 0;
    std::vector<const uint16_t*> planes(static_cast<size_t>(cell.space->layout.count));
    blend_source source{};
    source.mode = params.mode;
    source.colour = planes.data();
    uint16_t own[blend_run], shapes[blend_run];
    const auto paint = [&](layer_pixels pixels, int32_t first, int32_t x, int32_t y, int32_t n) {
        for (size_t c = 0; c < planes.size(); ++c)
            planes[c] = pixels.colour(static_cast<int>(c)) + first;
        source.alpha = alphas(x, y, n, pixels.alpha() + first, own);
        const uint16_t* const shape = cell.shape(pixels) ? cell.shape(pixels) + first : nullptr;
        source.shape = shape && params.alpha_is_shape ? alphas(x, y, n, shape, shapes) : shape;
        blend_run_at(into, x, y, n, source, cell.awaited_at(x - dx, y - dy));
    };
    const pixel_box& box = cell.box;
    each_span(*clip, common(into.box, {box.x0 + dx, box.x1 + dx, box.y0 + dy, box.y1 + dy}),
              [&](int32_t x0, int32_t x1, int32_t y) {
                  each_tile_run(x0 - dx, x1 - dx, [&](int32_t from, int32_t count) {
                      if (const layer_pixels pixels = cell.find(from, y - dy))
                          each_tile_run(from + dx, from + dx + count,
                                        [&](int32_t x, int32_t n) { paint(pixels, x - dx - from, x, y, n); });
                  });
              });
    constexpr uint64_t per_place = 300;
    return rip_spend(ctx,
                     per_place + static_cast<uint64_t>(pixels_painted) * work_of_pixel(params.mode, into.knockout));
}

void compositor::keep_mask(layer& group, int32_t id) {
    auto made = std::make_shared<soft_mask>();
    const uint16_t opacity_of_group = unit16(params.fill_alpha);
    const auto transfer = [&group](uint16_t v) {
        const uint32_t at = v + (v >> 15); // 65536 for 1
        const uint32_t i = at >> 8, part = at & 255;
        const uint32_t low = group.transfer[i], high = group.transfer[std::min(i + 1, 256U)];
        return static_cast<uint16_t>(std::min((low * (256 - part) + high * part) >> 7, 65535U));
    };
    const uint16_t outside = made->outside = group.has_transfer ? transfer(0) : uint16_t{0};
    // The mask's values take the place of the group's alphas.
    pixel_box& box = made->box;
    std::vector<tiled_layer::tile> parts; // These differ from the outside.
    size_t count = 0;
    pixels_painted = 0;
    for (const auto [x, y, n] : group.tiles()) {
        pixels_painted += n;
        const layer_pixels at = group.find(x, y);
        uint16_t* const values = at.alpha();
        if (!group.by_alpha)
            to_luminosity_on_black(group.space->layout, at, n);
        if (opacity_of_group != blend_one)
            multiply(values, opacity_of_group, n);
        if (group.has_transfer)
            std::transform(values, values + n, values, transfer);
        int32_t from = 0, to = n;
        while (from < to && values[from] == outside)
            ++from;
        while (from < to && values[to - 1] == outside)
            --to;
        if (from == to)
            continue;
        box = box_around(box, {x + from, x + to, y, y + 1});
        parts.push_back({x + from, y, to - from});
        count += static_cast<size_t>(to - from);
    }
    if (!parts.empty())
        made->columns = made->index_of(box.x1 - 1, box.y0) + 1;
    made->runs.resize(made->columns * static_cast<size_t>(box.y1 - box.y0));
    made->values.reserve(count);
    for (const auto [x, y, n] : parts) {
        made->runs[made->index_of(x, y)] = {x, x + n, static_cast<uint32_t>(made->values.size())};
        const uint16_t* const values = group.find(x, y).alpha();
        made->values.insert(made->values.end(), values, values + n);
    }
    // Masks are used by what follows them, then those from before count again: when there are too many, the ones in
    // between go first. The newest serves until the next one is made, whatever the cells of patterns make meanwhile.
    if (id >= newest_mask.first)
        newest_mask = {id, made};
    mask_bytes += made->bytes();
    for (auto old = masks.end(); mask_bytes > most_mask_bytes && old != masks.begin();)
        if (--old; old->second.use_count() == 1) {
            mask_bytes -= old->second->bytes();
            old = masks.erase(old);
        }
    std::shared_ptr<soft_mask>& place = masks[id]; // cells of a pattern make theirs anew
    if (place)
        mask_bytes -= place->bytes();
    place = std::move(made);
}

void compositor::drop_mask(int32_t id) {
    if (const auto found = masks.find(id); found != masks.end()) {
        mask_bytes -= found->second->bytes();
        masks.erase(found);
    }
}

// The image's mask is a luminosity group, and stands in for the mask that is in force.
rip_status compositor::masked_image(rip_context* ctx, tr_image_step step) {
    constexpr int32_t id = -1; // no job's mask has it
    const tr_image_step last = std::exchange(image_step, step);
    tr_params next = params;
    if (last == tr_image_step::mask) {
        if (const rip_status status = end_group(ctx, id); failed(status))
            return status;
        next = params_of_image;
    } else if (last == tr_image_step::image) {
        next.soft_mask = params_of_image.soft_mask;
    }
    if (step == tr_image_step::mask) {
        params_of_image = next;
        set_params({});
        return begin_group(ctx, {1, -1, tr_group_softmask}, false, true);
    }
    if (step == tr_image_step::image)
        next.soft_mask = id;
    set_params(next);
    return rip_status::ok;
}

rip_status compositor::control(rip_context* ctx, const control_request& request) {
    open_spaces.follow(ctx, request);
    switch (request.code) {
    case control::transparency_params:
        set_params(*request.as<control::transparency_params>());
        break;
    case control::group_begin:
        return begin_group(ctx, *request.as<control::group_begin>(), open_spaces.innermost().is_page,
                           open_spaces.innermost().has_own_space);
    case control::group_end:
        RETURN_IF_FAILED(end_group(ctx, *request.as<control::group_end>()));
        return end_mark(ctx);
    case control::softmasked_image:
        return masked_image(ctx, *request.as<control::softmasked_image>());
    case control::cells_begin:
        return begin_cells();
    case control::cells_end:
        end_cells(*request.as<control::cells_end>());
        return end_mark(ctx);
    case control::cell_picture_query:
        return may_have_picture(*request.as<control::cell_picture_query>()) ? rip_status::handled : rip_status::ok;
    case control::cell_picture_begin:
        return begin_picture(ctx, *request.as<control::cell_picture_begin>());
    case control::cell_picture_end:
        if (!outer_areas.empty())
            end_picture(ctx);
        break;
    case control::cell_picture_paint:
        RETURN_IF_FAILED(paint_picture(ctx, *request.as<control::cell_picture_paint>()));
        return end_mark(ctx);
    case control::cell_picture_box:
        if (!outer_areas.empty())
            *request.as<control::cell_picture_box>() = outer_areas.back().cell;
        break;
    case control::softmask_over:
        drop_mask(*request.as<control::softmask_over>());
        break;
    case control::softmask_transfer:
        std::ranges::copy(*request.as<control::softmask_transfer>(), top()->transfer);
        top()->has_transfer = true;
        break;
    default:
        break;
    }
    return rip_status::ok;
}

// ----- marks

void compositor::set_opacity(bool stroke) {
    const float alpha = stroke ? params.stroke_alpha : params.fill_alpha;
    opacity = unit16(alpha);
    is_clear = std::lround(alpha * 32768) == 0;
}

void compositor::set_colour(rip_context* ctx, bool stroke) {
    const channels& space = *top()->space;
    const bool bytes = has_byte_planes(page);
    paints_any = false;
    paints_all = true;
    colour.resize(space.all.size());
    for (size_t c = 0; c < space.all.size(); ++c) {
        const uint16_t level = colorant_value(ctx, space.all[c].index, space.all[c].name);
        const bool paints = level != level_unpainted;
        paints_any |= paints;
        paints_all &= paints;
        colour[c].reset();
        // An opaque mark looks the same on pages with and without transparency.
        if (paints)
            colour[c] = static_cast<uint16_t>(bytes ? high_byte_twice(level) : level + (level >= 32768));
    }
    flat_length = 0;
    set_opacity(stroke);
    find_transfers(ctx);
    find_plane_levels(ctx);
}

void compositor::find_plane_levels(rip_context* ctx) {
    plane_levels.clear();
    if (!paints_at_once || layers.size() != 2 || !top()->is_on_paper || !paints_any || transfers ||
        !tr_is_plain(params))
        return;
    std::vector<const uint16_t*> planes; // What overprints in such a band does so on bare paper.
    for (const std::optional<uint16_t>& level : colour)
        planes.push_back(level ? &*level : &blend_one);
    blend_source source{planes.data(), &blend_one, nullptr, blend_mode::normal};
    conversion room;
    if (failed(convert(ctx, *top(), *layers.front(), source, 1, room)))
        return;
    for (size_t c = 0; c < spaces.front()->all.size(); ++c)
        plane_levels.push_back(*source.colour[c]);
}

solid_paint compositor::paint_of(const band_writer& plane) const {
    const auto& own = spaces.front()->all;
    const auto channel = std::ranges::find(own, plane.colorant, &channels::channel::name) - own.begin();
    const uint64_t byte = blend_to_byte(plane_levels[static_cast<size_t>(channel)]);
    return {byte * 0x0101010101010101 ^ plane.invert[0], ~uint64_t{0}, false};
}

// The alphas of a run that lies in one tile: the mark's own times its opacity and the soft mask.
const uint16_t* compositor::alphas(int32_t x, int32_t y, int32_t n, const uint16_t* own, uint16_t* out) const {
    if (own && opacity == blend_one && !mask)
        return own;
    if (own)
        std::copy_n(own, n, out);
    else
        std::fill_n(out, n, opacity);
    if (own && opacity != blend_one)
        multiply(out, opacity, n);
    if (!mask)
        return out;
    const soft_mask::run run = mask->run_at(x, y);
    const int32_t from = std::clamp(run.x0 - x, 0, n), to = std::clamp(run.x1 - x, from, n);
    multiply(out, mask->outside, from);
    if (from < to)
        multiply(out + from, mask->values.data() + run.place + (x + from - run.x0), to - from);
    multiply(out + to, mask->outside, n - to);
    return out;
}

bool compositor::may_paint_evenly(const layer& l, int32_t y, awaited_transfers awaited) const {
    return !(l.knockout && l.sees_backdrop(y)) && !transfers && !awaited.sets && l.awaited.empty();
}

// The run lies in one tile.
void compositor::blend_run_at(layer& l, int32_t x, int32_t y, int32_t n, const blend_source& source,
                              awaited_transfers awaited, bool is_even) {
    if (!l.knockout && !l.has_shape && all_clear(source.alpha, is_even ? 1 : n))
        return;
    if (source.mode != blend_mode::normal ||
        std::any_of(source.colour, source.colour + l.space->layout.count, [](auto* c) { return !c; }))
        l.see_backdrop(y);
    l.note_painted(source.colour);
    layer_pixels at;
    if (is_even && may_paint_evenly(l, y, awaited))
        at = l.make_even(x, y, n, false);
    if (at)
        n = 1;
    else
        at = l.make(x, y);
    pixels_painted += at_once(n);
    blend_target target{};
    target.colour = at.colour(0);
    target.alpha = at.alpha();
    target.group_alpha = l.group_alpha(at, y);
    target.shape = l.shape(at);
    target.knockout = l.knockout;
    l.take_transfers(x, y, n, awaited, transfers, source.alpha, target.group_alpha ? target.group_alpha : target.alpha);
    if (const layer_pixels beneath = l.knockout ? l.backdrop(x, y) : layer_pixels{}) {
        target.first_colour = beneath.colour(0);
        target.first_alpha = beneath.alpha();
    }
    blend_pixels(l.space->layout, target, source, n);
}

// Pixels [x0, x1) in the current colour.
void compositor::flat_run(int32_t x0, int32_t x1, int32_t y) {
    layer& l = *top();
    const size_t count = colour.size();
    if (opacity == blend_one && !mask && params.mode == blend_mode::normal && paints_all) {
        l.note_painted(nullptr);
        const bool evenly = may_paint_evenly(l, y, {});
        each_tile_run(x0, x1, [&](int32_t x, int32_t n) {
            const layer_pixels all = evenly ? l.make_even(x, y, n, true) : layer_pixels{};
            pixels_painted += at_once(all ? 1 : n);
            if (all) {
                l.set_opaque(all, y, 1);
                for (size_t c = 0; c < count; ++c)
                    *all.colour(static_cast<int>(c)) = *colour[c];
                return;
            }
            const layer_pixels at = l.make_opaque(x, y, n);
            for (size_t c = 0; c < count; ++c)
                fill_levels(at.colour(static_cast<int>(c)), n, *colour[c]);
            l.take_transfers(x, y, n, {}, transfers);
        });
        return;
    }
    blend_source source{};
    source.mode = params.mode;
    mark_planes.assign(count, nullptr);
    source.colour = mark_planes.data();
    flat_planes.resize((count + 1) * blend_run);
    // The loops over pixels take whole vectors at a time, and what is left one by one. So the run becomes longer at
    // both ends, by clear pixels, which change nothing.
    constexpr int32_t vector = 32;
    const bool extends = !mask && !l.knockout && !l.has_shape && params.mode == blend_mode::normal && paints_all &&
                         may_paint_evenly(l, y, {});
    const int32_t longest = std::min(x1 - x0 + (extends ? 2 * vector : 0), blend_run);
    for (size_t c = 0; c < count; ++c)
        if (colour[c]) {
            uint16_t* const plane = flat_planes.data() + c * blend_run;
            mark_planes[c] = plane;
            if (flat_length < longest)
                std::fill(plane + flat_length, plane + longest, *colour[c]);
        }
    uint16_t* const flat_alphas = flat_planes.data() + count * blend_run;
    if (flat_length < longest)
        std::fill(flat_alphas + flat_length, flat_alphas + longest, opacity);
    flat_length = std::max(flat_length, longest);
    uint16_t own[blend_run];
    each_tile_run(x0, x1, [&](int32_t x, int32_t n) {
        const int32_t before = x & (vector - 1), whole = (before + n + vector - 1) / vector * vector;
        if (extends && whole != n && n > blend_few) {
            std::memset(own, 0, static_cast<size_t>(whole) * sizeof *own);
            std::memcpy(own + before, flat_alphas, static_cast<size_t>(n) * sizeof *own);
            source.alpha = own;
            return blend_run_at(l, x - before, y, whole, source);
        }
        source.alpha = mask ? alphas(x, y, n, nullptr, own) : flat_alphas;
        source.shape = params.alpha_is_shape ? source.alpha : nullptr;
        blend_run_at(l, x, y, n, source, {}, !mask);
    });
}

// Clear marks matter only where their shape knocks out what lies beneath.
bool compositor::changes_pixels() const {
    const layer& l = *layers.back();
    return paints_any && (opacity || l.knockout || l.has_shape);
}

uint64_t compositor::fill(const region& shape) {
    pixels_painted = 0;
    if (changes_pixels())
        each_span(shape, top()->box, [this](int32_t x0, int32_t x1, int32_t y) { flat_run(x0, x1, y); });
    return static_cast<uint64_t>(pixels_painted) * work_of_pixel(params.mode, top()->knockout);
}

namespace {

// Calls run(x0, x1, y) for the covered pixels, and clears them.
template<class Run> void take_cover(band_writer& cover, const region& within, const pixel_box& box, Run&& run) {
    const pixel_box area = common({cover.x0, cover.x1, cover.y0, cover.y1}, pixel_box_of(&within));
    for (int32_t y = area.y1 - 1; y >= area.y0; --y) {
        uint8_t* line = cover.row(y) - cover.x0;
        for (int32_t x = area.x0; x < area.x1;) {
            auto* found = static_cast<uint8_t*>(std::memchr(line + x, 255, static_cast<size_t>(area.x1 - x)));
            if (!found)
                break;
            const auto from = static_cast<int32_t>(found - line);
            auto* end = static_cast<uint8_t*>(std::memchr(found, 0, static_cast<size_t>(area.x1 - from)));
            x = end ? static_cast<int32_t>(end - line) : area.x1;
            std::memset(line + from, 0, static_cast<size_t>(x - from));
            const int32_t x0 = std::max(from, box.x0), x1 = std::min(x, box.x1);
            if (x0 < x1 && y >= box.y0 && y < box.y1)
                run(x0, x1, y);
        }
    }
}

} // namespace

void compositor::fill_cover(const region& within, cover_of kind) {
    if (paints_planes())
        return;
    const bool paints = changes_pixels() && !(kind == cover_of::stencil && is_clear);
    take_cover(cover, within, top()->box, [this, paints](int32_t x0, int32_t x1, int32_t y) {
        if (paints)
            flat_run(x0, x1, y);
    });
}

std::vector<band_writer>& compositor::begin_image(const rip_context* ctx) {
    const channels& space = *top()->space;
    const size_t width = static_cast<size_t>(band.x1 - band.x0 + 3) / 4 * 4,
                 plane = width * static_cast<size_t>(band.y1 - band.y0);
    if (const size_t needed = plane * space.all.size() + 4; image_pixels.size < needed)
        image_pixels = take_best_buffer(spare, needed);
    image_writers.assign(space.all.size(), {});
    for (size_t c = 0; c < space.all.size(); ++c) {
        band_writer& w = image_writers[c];
        w = cover;
        w.ops = &image_ops;
        w.format = (space.all[c].format & ~uint32_t{bw_composite | bw_composite_cmyk}) | bw_separation;
        w.colorant = space.all[c].name;
        w.comp_index[0] = space.all[c].index;
        w.model = space.all[c].model;
        w.image_lanes = ~uint64_t{0};
        w.bpp = 16;
        w.log2_bpp = 4;
        w.stride = static_cast<int64_t>(width * 2);
        w.buffer = reinterpret_cast<uint8_t*>(image_pixels.values.get() + plane * c);
        w.priv = &w.halftoned; // set by the first row: the image paints this channel
    }
    set_opacity(false);
    find_transfers(ctx);
    return image_writers;
}

void compositor::cover_image_row(const region& clip, const image_row_place& place, int32_t count) {
    walk_image_row(clip, place, count, [this](int32_t x0, int32_t x1, int32_t y0, int32_t y1, const sample_walk&) {
        for (int32_t y = y0; y < y1; ++y)
            std::memset(cover.row(y) + cover.x_bias + x0, 255, static_cast<size_t>(x1 - x0));
    });
}

// A run of the image's pixels that lies in one tile.
void compositor::image_run(int32_t x, int32_t y, int32_t n) {
    layer& l = *top();
    const int count = l.space->layout.count;
    const auto samples = [&](int c) {
        const band_writer& w = image_writers[static_cast<size_t>(c)];
        return reinterpret_cast<uint16_t*>(w.row(y)) + (x - w.x0);
    };
    const bool is_opaque = opacity == blend_one && !mask && params.mode == blend_mode::normal;
    // Planes of bytes keep the high byte of deep samples, and so it must be in a band with transparency.
    if (is_opaque && has_byte_planes(page) && l.space == spaces.front().get() && !l.is_mask)
        for (int c = 0; c < count; ++c)
            if (image_writers[static_cast<size_t>(c)].halftoned)
                std::transform(samples(c), samples(c) + n, samples(c), high_byte_twice);
    if (is_opaque && std::ranges::all_of(image_writers, &band_writer::halftoned)) {
        l.note_painted(nullptr);
        const layer_pixels at = l.make_opaque(x, y, n);
        l.take_transfers(x, y, n, {}, transfers);
        for (int c = 0; c < count; ++c)
            std::copy_n(samples(c), n, at.colour(c));
        return;
    }
    blend_source source{};
    source.mode = params.mode;
    mark_planes.assign(static_cast<size_t>(count), nullptr);
    source.colour = mark_planes.data();
    for (int c = 0; c < count; ++c)
        if (image_writers[static_cast<size_t>(c)].halftoned)
            mark_planes[static_cast<size_t>(c)] = samples(c);
    uint16_t own[blend_run];
    source.alpha = alphas(x, y, n, nullptr, own);
    source.shape = params.alpha_is_shape ? source.alpha : nullptr;
    blend_run_at(l, x, y, n, source);
}

void compositor::fill_image(const region& within) {
    // An image in the ink None has samples for no channel, and leaves no mark.
    const bool paints = !is_clear && std::ranges::any_of(image_writers, &band_writer::halftoned);
    take_cover(cover, within, top()->box, [this, paints](int32_t x0, int32_t x1, int32_t y) {
        if (paints)
            each_tile_run(x0, x1, [&](int32_t x, int32_t n) { image_run(x, y, n); });
    });
    image_writers.clear();
}

// ----- the end of a band

namespace {

// One formula for every pixel, without branches, so that the compiler does many at once. Where alpha is 0 the paper
// comes out as it was, whatever the colour.
template<class Pixel, class Colour>
void put_pixels(uint8_t* __restrict row, size_t step, Pixel invert, Colour&& colour, const uint16_t* alpha,
                int32_t count) {
    for (int32_t i = 0; i < count; ++i) {
        uint8_t* const at = row + static_cast<size_t>(i) * step;
        Pixel old;
        std::memcpy(&old, at, sizeof old);
        const uint16_t a = alpha[i], rest = static_cast<uint16_t>(blend_one - a);
        const auto paper = static_cast<uint16_t>(static_cast<Pixel>(old ^ invert) * (sizeof(Pixel) == 1 ? 257U : 1U));
        // The two parts are at most `a` and `rest`, so their sum fits.
        const auto value = static_cast<uint16_t>(blend_times(colour(i), a) + blend_times(paper, rest));
        const auto stored = static_cast<Pixel>((sizeof(Pixel) == 1 ? blend_to_byte(value) : value) ^ invert);
        std::memcpy(at, &stored, sizeof stored);
    }
}

// The same for opaque pixels of 8 bits: the paper doesn't count.
inline void narrow_pixels(uint8_t* __restrict row, uint8_t invert, const uint16_t* __restrict colour, int32_t count) {
    for (int32_t i = 0; i < count; ++i)
        row[i] = blend_to_byte(colour[i]) ^ invert;
}

// Composites a row of the page with what its plane holds: the paper.
template<class Pixel>
VEXA_VECTOR_CLONES [[gnu::flatten]] void put_row(uint8_t* row, size_t step, Pixel invert, const uint16_t* colour,
                                                 const uint16_t* alpha, int32_t count) {
    if (!colour)
        put_pixels(
            row, step, invert, [](int32_t) { return blend_one; }, alpha, count);
    else if (step != sizeof(Pixel))
        put_pixels(
            row, step, invert, [colour](int32_t i) { return colour[i]; }, alpha, count);
    else if (sizeof(Pixel) == 1 &&
             std::accumulate(alpha, alpha + count, blend_one, std::bit_and<uint16_t>()) == blend_one)
        narrow_pixels(row, static_cast<uint8_t>(invert), colour, count);
    else
        put_pixels(
            row, sizeof(Pixel), invert, [colour](int32_t i) { return colour[i]; }, alpha, count);
}

// Leaves 8 bits of what was composited in a deep plane.
void coarsen_row(uint8_t* row, size_t step, uint16_t invert, int32_t count) {
    for (int32_t i = 0; i < count; ++i, row += step) {
        uint16_t stored;
        std::memcpy(&stored, row, sizeof stored);
        stored = high_byte_twice(stored ^ invert) ^ invert;
        std::memcpy(row, &stored, sizeof stored);
    }
}

} // namespace

rip_status compositor::put_tile(rip_context* ctx, band_writer& w, const tiled_layer::tile& tile) const {
    const auto [x, y, count] = tile;
    const auto& own = spaces.front()->all;
    const auto column = static_cast<size_t>(x - w.x0);
    const auto invert8 = static_cast<uint8_t>(w.invert[0]);
    const bool is_byte_plane = w.format & bw_separation && w.bpp == 8;
    uint8_t* const bytes = w.row(y) + column; // of a byte plane
    // One pixel is enough where those of the tile and of the paper are alike.
    layer_pixels at = is_byte_plane ? layers.front()->find_even(x, y) : layer_pixels{};
    const bool is_even = at && std::memcmp(bytes, bytes + 1, static_cast<size_t>(count - 1)) == 0;
    if (!is_even)
        at = layers.front()->find(x, y);
    const auto put_deep = [&, invert = static_cast<uint16_t>(w.invert[0])](uint8_t* row, size_t step,
                                                                           const uint16_t* levels) {
        put_row<uint16_t>(row, step, invert, levels, at.alpha(), count);
        if (!ctx->params.enable_16bit_transparency)
            coarsen_row(row, step, invert, count);
    };
    if (w.bpp >= 24) {
        for (size_t c = 0; c < own.size() && c < 4; ++c) {
            const size_t place = 4 * column + w.chan_pos[c];
            const uint16_t* levels = at.colour(static_cast<int>(c));
            if (w.bpp <= 32)
                put_row<uint8_t>(w.row(y) + place, 4, invert8, levels, at.alpha(), count);
            else
                put_deep(w.row(y) + 2 * place, 8, levels);
        }
        return rip_status::ok;
    }
    const auto channel = std::find_if(own.begin(), own.end(), [&w](const auto& c) { return c.name == w.colorant; });
    // The plate of opacity has no channel.
    const uint16_t* levels = channel == own.end() ? nullptr : at.colour(static_cast<int>(channel - own.begin()));
    if (is_byte_plane) {
        put_row<uint8_t>(bytes, 1, invert8, levels, at.alpha(), is_even ? 1 : count);
        if (is_even)
            std::memset(bytes + 1, *bytes, static_cast<size_t>(count - 1));
    } else if (w.format & bw_separation && w.bpp == 16) {
        put_deep(w.row(y) + 2 * column, 2, levels);
    } else { // screened: as an image
        uint8_t samples[blend_run];
        std::fill_n(samples, count, uint8_t{255});
        put_row<uint8_t>(samples, 1, 0, levels, at.alpha(), count);
        const rip_matrix m{1, 0, 0, 1, static_cast<float>(x), static_cast<float>(y)};
        return w.ops->image_row(ctx, &w, page.band_region, {image_orientation::rows, m}, samples, count);
    }
    return rip_status::ok;
}

rip_status compositor::finish(rip_context* ctx) {
    active = false;
    pictures.clear();
    shown_picture = {};
    while (!groups.empty()) // left open: the page broke off
        RETURN_IF_FAILED(end_group(ctx, 0));
    return put_page(ctx);
}

rip_status compositor::put_page(rip_context* ctx) const {
    for (const tiled_layer::tile& tile : layers.front()->tiles())
        for (band_writer* w : page.writers)
            RETURN_IF_FAILED(put_tile(ctx, *w, tile));
    return rip_status::ok;
}

} // namespace rip
