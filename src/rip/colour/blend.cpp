/*
 * Turns a blend between colours into samples and paints them. The senders at the end first look
 * for a device that draws blends itself; without one, `draw` builds a ramp with a sample for each
 * step. A ramp of one step is filled as a plain shape where the colour allows it. Otherwise `draw`
 * pushes a frame and returns `again`, and the frame's job then sends the beginning, the rows and
 * the end of an image to the devices. The job owns all that the image points to until the frame is
 * cleaned up.
 */
#include "rip/colour/blend.h"

#include "rip/colour/colour.h"
#include "rip/colour/colourinternal.h"
#include "rip/colour/sampleconverter.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/frame.h"
#include "rip/kernel/numbers.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace rip {

// ----- the colours

namespace {

// Stores colours with components from 0 to 1 as samples of 8 or 16 bits. Values outside that range
// are cut off, and adding 0.5 rounds: 0.5 becomes 128 in 8 bits. The ramp must have its component
// count and its full buffer beforehand, as `put` doesn't make room.
class ramp_writer {
public:
    ramp_writer(blend_ramp& target, int sample_bits)
        : ramp(target), bits(sample_bits), full(sample_bits == 16 ? 65535.0F : 255.0F) {}

    void put(int32_t step, const float* v) {
        const auto n = static_cast<size_t>(ramp.ncomps);
        for (size_t i = 0; i < n; ++i) {
            const auto sample = static_cast<uint16_t>(std::clamp(v[i], 0.0F, 1.0F) * full + 0.5F);
            const size_t at = static_cast<size_t>(step) * n + i;
            if (bits == 16)
                std::memcpy(&ramp.samples[2 * at], &sample, 2);
            else
                ramp.samples[at] = static_cast<uint8_t>(sample);
        }
    }

private:
    blend_ramp& ramp;
    const int bits;
    const float full;
};

void cmyk_to_hsb(const float (&cmyk)[4], float (&hsb)[3]) {
    // Black counts on top of each ink, and more than full coverage is cut off: cyan 0.2 with black
    // 0.9 leaves no red, not -0.1.
    for (size_t i = 0; i < 3; ++i)
        hsb[i] = std::max(0.0F, 1 - (cmyk[i] + cmyk[3]));
    rgb_to_hsb(hsb);
}

// The colour at the fraction `t` of the way between two others, with the hue going up or down.
void through_hue(const float (&from)[3], const float (&to)[3], bool up, float t, float (&cmyk)[4]) {
    // The difference gets the sign of the wanted direction. Going up from 0.9 to 0.1 gives -0.8 +
    // 1 = 0.2, so the hue runs on to 1.1. The conversion to RGB thus gets hues outside 0 to 1.
    float hue = to[0] - from[0];
    if (hue == 0) // Equal hues are joined the long way round.
        hue = up ? 0.99F : -0.99F;
    else if (up && hue < 0)
        hue += 1;
    else if (!up && hue > 0)
        hue -= 1;
    float rgb[4] = {from[0] + t * hue, from[1] + t * (to[1] - from[1]), from[2] + t * (to[2] - from[2]), 0};
    hsb_to_rgb(rgb);
    // What the three inks have in common goes into black, so at least one ink is zero: RGB 0.2,
    // 0.5, 0.7 becomes cyan 0.5, magenta 0.2, yellow 0 and black 0.3.
    cmyk[3] = 1 - std::max({rgb[0], rgb[1], rgb[2]});
    for (size_t i = 0; i < 3; ++i)
        cmyk[i] = 1 - rgb[i] - cmyk[3];
}

} // namespace

blend_ramp blend_build_ramp(const blend_params& params) {
    blend_ramp ramp;
    ramp.ncomps = colour_ncomps(*params.colour);
    ramp.steps = std::max(params.steps, 1);
    const auto n = static_cast<size_t>(ramp.ncomps);
    ramp.samples.resize(static_cast<size_t>(ramp.steps) * n * static_cast<size_t>(params.bits / 8));
    if (params.kind == blend_sampled) {
        // The data are taken as they are, so they must hold `steps` colours in the sample size
        // that `bits` gives.
        std::memcpy(ramp.samples.data(), params.data, ramp.samples.size());
        return ramp;
    }
    // For calculated blends the data are floats: the first colour, and behind it what each
    // component changes by from step to step.
    const auto *start = static_cast<const float*>(params.data), *increment = start + n;
    ramp_writer writer(ramp, params.bits);
    std::vector<float> v(start, start + n);
    // The test relies on the hue kinds being neighbours in their enumeration. With other than four
    // components these kinds are calculated component by component, like a linear blend.
    const bool by_hue = n == 4 && params.kind >= blend_hue_down && params.kind <= blend_hue_down_padded_too;
    // A colour that doesn't change needs one step, which lets `draw` fill the shape at once. Hue
    // blends are left out, because equal hues still go round the circle.
    if (!by_hue && std::all_of(increment, increment + n, [](float step) { return step == 0; })) {
        ramp.steps = 1;
        writer.put(0, v.data());
        return ramp;
    }
    const int32_t steps = ramp.steps;
    // There is one interval less than there are steps. The lower limit of 1 keeps a single step
    // from dividing by zero.
    const auto total = static_cast<float>(std::max(steps - 1, 1));
    const bool padded = params.kind == blend_linear_padded || params.kind == blend_hue_down_padded ||
                        params.kind == blend_hue_down_padded_too;
    // A positive pad holds both ends still, a negative one just the last. Of 100 steps, a pad of
    // 10 makes `before` and `after` 10, and `i` runs from 0 to 79; with -10 they are 0 and 10, and
    // `i` runs from 0 to 89. The limits leave at least one step between the ends.
    const int32_t before = padded ? std::clamp(params.pad, 0, steps / 2) : 0;
    const int32_t after = padded ? std::clamp(std::abs(params.pad), 0, steps - before - 1) : 0;
    float from[3], to[3], cmyk[4];
    if (by_hue) {
        std::copy_n(start, 4, cmyk);
        cmyk_to_hsb(cmyk, from);
        // The last colour is found in CMYK, where the increments apply, and both ends are then
        // converted so that the steps between them follow the hue.
        for (size_t i = 0; i < 4; ++i)
            cmyk[i] += increment[i] * total;
        cmyk_to_hsb(cmyk, to);
    }
    for (int32_t step = 0; step < steps; ++step) {
        int32_t i = std::clamp(step - before, 0, steps - before - after - 1);
        // The colours go to the middle and back: five steps use 0, 1, 2, 1, 0.
        if (params.kind == blend_mirrored)
            i = std::min(step, steps - 1 - step);
        const auto at = static_cast<float>(i);
        if (by_hue) {
            through_hue(from, to, params.kind == blend_hue_up, at / total, cmyk);
            writer.put(step, cmyk);
            continue;
        }
        // The logarithm runs from log10(1) = 0 to log10(10) = 1, so both ends stay exact while the
        // change comes early: halfway, log10(5.5) gives 74 percent of it.
        const float share = params.kind == blend_logarithmic ? total * std::log10(1 + 9 * at / total) : at;
        for (size_t k = 0; k < n; ++k)
            v[k] = start[k] + increment[k] * share;
        writer.put(step, v.data());
    }
    return ramp;
}

// ----- as an image

namespace {

// Noise that hides the steps between neighbouring samples; the same wherever and whenever the page is drawn.
int32_t noise_at(uint32_t x, uint32_t y, uint32_t component, int32_t most) {
    // Unsigned products wrap around by definition, so the hash depends on nothing but the position
    // and the component.
    uint32_t h = x * 0x9E3779B1U ^ y * 0x85EBCA77U ^ component * 0xC2B2AE3DU;
    h = (h ^ h >> 15) * 0x2C1B3C6DU;
    // The result lies between -most and most - 1, such as -2 to 1 for weak noise. `most` must be
    // above 0, or the remainder would divide by zero.
    return static_cast<int32_t>((h ^ h >> 13) % static_cast<uint32_t>(2 * most)) - most;
}

constexpr int32_t weak_noise = 2, strong_noise = 4;

// Takes distances from the middle without their signs. Points of equal distance form a square, a
// diamond or a circle.
float distance_in(blend_shape shape, float dx, float dy) {
    if (shape == blend_shape::square)
        return std::max(dx, dy);
    return shape == blend_shape::diamond ? dx + dy : std::hypot(dx, dy);
}

// What a blend needs between two calls of `run`. The image's colour pointer leads to the `colour`
// in this same object, so a job must not be moved or copied once it is set up.
struct blend_job {
    image_record image{};
    colour_record colour{};
    blend_ramp ramp;
    dev_node* node = nullptr;
    int32_t bits = 8, rows = 1, row = 0;
    int32_t noise = 0; // the most that dithering changes a sample of 8 bits by; 0 without dithering
    std::vector<uint8_t> line;
    // Only shaped blends have these.
    bool shaped = false;
    blend_shape shape = blend_shape::radial;
    // `size` is the side of the whole square in samples; the other two say where the visible part
    // begins in it.
    int32_t size = 0, first_column = 0, first_row = 0;
    int64_t first_step = 0;
    bool sampled = false;
    enum { begin, data, end, done } stage = begin;

    void make_shaped_line();
    ps_value run(rip_context* ctx);
};

// The edge of the shape has the first colour, its middle the last one.
void blend_job::make_shaped_line() {
    const size_t pixel = static_cast<size_t>(ramp.ncomps * bits / 8);
    line.resize(static_cast<size_t>(image.width) * pixel);
    // Distances count from the middle of the whole square to the middle of a sample. With a size
    // of 100 and 50 steps, a sample beside the middle is 0.7 away and gets index 49, and one at
    // the middle of an edge is 49.5 away and gets 0.
    const float half = static_cast<float>(size) / 2, per_pixel = static_cast<float>(ramp.steps) / half;
    const float dy = std::fabs(half - (static_cast<float>(first_row + row) + 0.5F));
    for (int32_t x = 0; x < image.width; ++x) {
        const float dx = std::fabs(half - (static_cast<float>(first_column + x) + 0.5F));
        const float distance = distance_in(shape, dx, dy);
        const auto last = static_cast<float>(ramp.steps - 1);
        float index = last - std::floor(distance * per_pixel);
        if (shape == blend_shape::radial && sampled && first_step > 0)
            index = std::round((last - distance * per_pixel) *
                               (static_cast<float>(ramp.steps) + static_cast<float>(first_step)) /
                               static_cast<float>(ramp.steps));
        // Corners outside a circle or diamond have negative indices and get the first colour.
        // Without these limits the copy below would read outside the ramp.
        index = std::clamp(std::min(index, last) - static_cast<float>(first_step), 0.0F, last);
        std::memcpy(&line[static_cast<size_t>(x) * pixel], ramp.at(static_cast<int32_t>(index), bits), pixel);
    }
}

// Each stage is left before its call to the device, and a row is counted before it is sent. So
// after `again` the next call goes on with what follows and sends nothing twice.
ps_value blend_job::run(rip_context* ctx) {
    for (;;) {
        rip_status status = rip_status::ok;
        switch (stage) {
        case begin:
            stage = data;
            status = send_image_begin(ctx, &image, node);
            // A device that has handled the whole image gets neither rows nor an end.
            if (status == rip_status::handled) {
                stage = done;
                status = rip_status::ok;
            }
            break;
        case data:
            // skip_data ends the rows early, but the end is still sent.
            if (row == rows || image.skip_data) {
                stage = end;
                break;
            }
            if (shaped)
                make_shaped_line();
            else if (noise)
                line = ramp.samples;
            if (noise)
                blend_add_noise(line, ramp.ncomps, bits, first_column, first_row + row, noise);
            image.row = image.row_count = row++;
            image.has_row = true;
            image.row_data = shaped || noise ? line.data() : ramp.samples.data();
            status = send_image_data(ctx, &image, node);
            break;
        case end:
            stage = done;
            status = send_image_end(ctx, node);
            break;
        case done:
            return rip_status::ok;
        }
        if (status == rip_status::again || failed(status))
            return status;
    }
}

struct blend_frame {
    blend_job* job; // owned

    ps_value run(cont_frame& frame) const { return job->run(frame.ctx); }
    bool cleanup(cont_frame& frame, cleanup_reason reason) const {
        // A restore leaves the job alone. For other reasons the references that it holds are given
        // up before it is deleted.
        if (reason == cleanup_reason::restore || !job)
            return true;
        colour_release(frame.ctx, job->colour);
        ps_unref(frame.ctx, job->image.outline);
        delete job;
        return true;
    }
};

// Only samples pass through lookups, colour rendering and the tables of transfer functions on their way to the device.
// While a pattern is the current colour, its device would fill the shape with it.
bool can_be_filled(const gstate& gs, const colour_record& space) {
    return !gs.colour.is_pattern() && !(space.flags & (cspace_indexed | cspace_devicen | cspace_cie)) &&
           gs.state_flags & state_default_transfer;
}

// Fills the whole shape with one colour.
rip_status fill(rip_context* ctx, rip_path* outline, const colour_record& space, const uint8_t* samples, int bits,
                dev_node* node) {
    gstate* gs = ctx->gs;
    colour_record c = space;
    c.handled = 0;
    const bool named = c.flags & cspace_separation;
    // A named colour has one tint, whatever number of components its flags give.
    const auto n = static_cast<size_t>(named ? 1 : c.flags & cspace_ncomps);
    for (size_t i = 0; i < n; ++i) {
        // The factor 257 spreads 8 bits over 16 exactly: 255 becomes 65535.
        uint16_t v = static_cast<uint16_t>(samples[i] * 257);
        if (bits == 16)
            std::memcpy(&v, samples + 2 * i, 2);
        const float unit = static_cast<float>(v) / 65535;
        // For tints and four components the level runs against the sample: a full ink of 1 gives
        // the level of 0.
        const uint16_t level = level_of(named || n == 4 ? 1 - unit : unit);
        c.values[i] = unit;
        if (named)
            c.sep_level = c.tint_level = level;
        else
            c.levels[i] = level;
    }
    static_cast<void>(colour_derive_levels(ctx, c, (c.flags & cspace_ncomps) | colour_derive_only, false, false));
    // The blend's colour is the current one just for this fill. It is put back after a failure
    // too, and the devices are told once more, or later marks would be painted with it. An error
    // of the fill goes before one of putting back.
    const colour_record before = std::exchange(gs->colour, c);
    rip_status status = send_colour(ctx, reason_before_fill, node);
    if (!failed(status))
        status = send_filled_path(ctx, outline, fill_rule::nonzero, node);
    gs->colour = before;
    const rip_status again = send_colour(ctx, reason_setup, node);
    return failed(status) ? status : again;
}

// A blend is painted as an image, whose rows a frame hands to the device. For a linear blend one row is enough, with a
// sample for each step, but for dithering it takes several, so that the noise differs. A shaped blend becomes a square
// of samples, each found by its distance from the middle; only the part that the clip shows is made.
rip_status draw(rip_context* ctx, const blend_params& params, float resolution_factor, bool shaped, dev_node* node) {
    ps_owner<rip_path*> outline;
    RETURN_IF_FAILED(path_make_rect(ctx, params.matrix, 0, 0, 1, 1, outline));
    blend_ramp ramp = blend_build_ramp(params);
    if (ramp.steps == 1 && can_be_filled(*ctx->gs, *params.colour))
        return fill(ctx, outline, *params.colour, ramp.samples.data(), params.bits, node);

    auto* frame = ps_push_frame<blend_frame>(ctx, 0, "@blend"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    // The frame is on the stack and owns the job from here on, so a way out that leaves nothing to
    // run must pop it.
    blend_job& job = *(frame->job = new blend_job);
    if (const rip_status status = colour_copy(ctx, job.colour, false, *params.colour); failed(status)) {
        ps_pop_frame(ctx);
        return status;
    }
    job.ramp = std::move(ramp);
    job.node = node;
    job.bits = params.bits;
    image_record& image = job.image;
    image.kind = image_kind::image;
    image.bits = params.bits;
    image.ncomps = job.ramp.ncomps;
    image.colour = &job.colour;
    image.outline = outline.release();

    int32_t width = job.ramp.steps, height = 1;
    const page_params* page = ctx->gs->page_device;
    if (shaped) {
        const rip_matrix& m = params.matrix;
        // This is the length of the square's side in device pixels even when it is turned: at 45
        // degrees, a side of 100 has `a` and `c` of about 71, and their hypotenuse is 100.
        const float reach = std::max(std::hypot(m.a, m.c), std::hypot(m.b, m.d));
        float pixels = reach * resolution_factor;
        if (page && page->pixels_per_line > 0 && !ctx->params.use_full_resolution_for_radial_blend)
            pixels /= page->pixels_per_line; // The screen couldn't show more.
        // Ten samples for a step are enough without noise: 100 steps on a side of 3000 pixels make
        // a square of 1000 samples. With noise it has all 3000.
        auto most = static_cast<float>(10 * width);
        job.noise = blend_shaped_noise(ctx, node);
        if (job.noise) {
            // Each pixel gets a sample, and so a noise, of its own.
            constexpr float widest_page = 1 << 20;
            pixels = reach;
            most = widest_page;
        }
        job.size = width = height =
            static_cast<int32_t>(std::clamp(std::round(std::min(pixels, reach)), 2.0F, std::max(most, 2.0F)));
        job.shaped = true;
        job.shape = params.shape;
        job.first_step = params.first_step;
        job.sampled = params.kind == blend_sampled;
    } else if (ctx->params.dither_blends) {
        job.noise = page && page->pd_flags & PD_HALFTONED ? strong_noise : weak_noise;
        // Here 256 steps get 192 rows. Short ramps still get 8, so that the noise differs down the
        // shape.
        height = std::max(8, static_cast<int32_t>(std::lround(0.75 * width)));
    }
    rip_matrix unit{};
    // Scales the grid of samples to the unit square, which the blend's matrix then puts in its
    // place.
    mtx_set(unit, 1 / static_cast<float>(width), 0, 0, 1 / static_cast<float>(height), 0, 0);
    mtx_concat(image.matrix, unit, params.matrix);

    if (shaped) {
        // From here width and height are those of the visible part, while job.size keeps that of
        // the whole square, from which distances are measured.
        const image_window seen = image_visible_part(ctx, image.matrix, width, height, 1);
        job.first_column = seen.x0;
        job.first_row = seen.y0;
        width = seen.x1 - seen.x0;
        height = seen.y1 - seen.y0;
        if (width <= 0 || height <= 0) {
            ps_pop_frame(ctx);
            return rip_status::ok;
        }
        const auto dx = static_cast<float>(seen.x0), dy = static_cast<float>(seen.y0);
        // The first sample of the part must land where it lay in the whole square, so the origin
        // moves by the columns and rows left out.
        image.matrix.tx += dx * image.matrix.a + dy * image.matrix.c;
        image.matrix.ty += dx * image.matrix.b + dy * image.matrix.d;
    }
    job.rows = height;
    image.width = image.width0 = width;
    image.height = image.height0 = height;
    const rip_matrix& m = image.matrix;
    if (m.b == 0 && m.c == 0)
        image.orientation = image_orientation::rows;
    else if (m.a == 0 && m.d == 0)
        image.orientation = image_orientation::columns;
    // Nothing is painted yet: that happens when the frame runs.
    return rip_status::again;
}

} // namespace

int32_t blend_shaped_noise(const rip_context* ctx, const dev_node* node) {
    if (!ctx->params.dither_blends)
        return 0;
    // Looks from this node onwards for the page's device. A chain without one, or a null node,
    // gets no noise.
    while (node && !node->dev.is("@page"))
        node = node->next;
    return node ? strong_noise : 0;
}

void blend_add_noise(std::span<uint8_t> samples, int32_t ncomps, int bits, int32_t x, int32_t y, int32_t noise) {
    const auto n = static_cast<size_t>(ncomps), count = bits == 16 ? samples.size() / 2 : samples.size();
    for (size_t i = 0; i < count; ++i) {
        // Neighbouring components belong to one pixel but get different noise: with three of them,
        // sample 7 is component 1 of the pixel at x + 2.
        const int32_t change = noise_at(static_cast<uint32_t>(x) + static_cast<uint32_t>(i / n),
                                        static_cast<uint32_t>(y), static_cast<uint32_t>(i % n), noise);
        if (bits == 16) {
            uint16_t v;
            std::memcpy(&v, &samples[2 * i], 2);
            // The factor 257 makes the change as strong as in 8 bits, and the limits keep light
            // and dark samples from wrapping round.
            v = static_cast<uint16_t>(std::clamp(v + change * 257, 0, 65535));
            std::memcpy(&samples[2 * i], &v, 2);
        } else {
            samples[i] = static_cast<uint8_t>(std::clamp(samples[i] + change, 0, 255));
        }
    }
}

rip_status blend_render(rip_context* ctx, const blend_params& params, dev_node* node) {
    return draw(ctx, params, 1, false, node);
}

rip_status blend_render_shaped(rip_context* ctx, const blend_params& params, float resolution_factor, dev_node* node) {
    return draw(ctx, params, resolution_factor, true, node);
}

// ----- the way to a device that draws blends

namespace {

rip_status blend(rip_context* ctx, const blend_params& params, dev_node* node, bool shaped) {
    const auto slot = shaped ? &dev_class::blend_shaped : &dev_class::blend;
    if (dev_node* taker = dev_find_taker(node, slot)) {
        // This image is never drawn. It tells the choice of converters the colour space and sample
        // size of the blend.
        image_record operation{};
        operation.kind = image_kind::image;
        operation.colour = params.colour;
        operation.bits = params.bits;
        if (rip_status status = dev_colour_converters(ctx, &operation, taker); failed(status))
            return status;
        taker = dev_find_taker(taker, slot); // perhaps a converter now
        if (taker)
            return (taker->dev.*slot)(ctx, params, taker);
    }
    // No device takes the blend, so it is painted from samples, beginning at the node that was
    // given.
    return shaped ? blend_render_shaped(ctx, params, 1.0F, node) : blend_render(ctx, params, node);
}

} // namespace

rip_status send_blend(rip_context* ctx, const blend_params& params, dev_node* node) {
    return blend(ctx, params, node, false);
}
rip_status send_blend_shaped(rip_context* ctx, const blend_params& params, dev_node* node) {
    return blend(ctx, params, node, true);
}
rip_status send_blend(rip_context* ctx, const blend_params& params) {
    return send_blend(ctx, params, ctx->gs->device_chain);
}
rip_status send_blend_shaped(rip_context* ctx, const blend_params& params) {
    return send_blend_shaped(ctx, params, ctx->gs->device_chain);
}

} // namespace rip
