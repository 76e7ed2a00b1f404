// Shadings made of functions: by position, along an axis, between two circles.
#include "platform/vectorclones.h"
#include "rip/colour/blend.h"
#include "rip/displaylist/store.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/patterns/rows.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <limits>
#include <utility>

namespace rip {

// ----- colours

sample_maker::sample_maker(const shading_record& s, int bits)
    : shading(s), comps(s.colour.flags & cspace_indexed ? colour_ncomps(s.base_colour) : s.ncomps),
      bytes(bits == 16 ? 2 : 1), has_unit_ranges(std::ranges::all_of(
                                     s.ranges, [](const float_scale& r) { return r.offset == 0 && r.scale == 1; })) {}

void sample_maker::put_scaled(const float* values, uint8_t* to) const {
    for (int i = 0; i < comps; ++i) {
        const float_scale& r = shading.ranges[static_cast<size_t>(i)];
        put_value(r.scale != 0 ? (values[i] - r.offset) / r.scale : 0, i, to);
    }
}

// Evaluates the shading's functions at one point.
static rip_status shading_colour(const shading_record& s, const float* in, float* out) {
    for (const auto& f : s.functions) {
        const rip_status status = (*f)(in, out);
        if (status != rip_status::ok)
            return status;
        out += f->outputs;
    }
    return rip_status::ok;
}

colour_ramp::colour_ramp(const sample_maker& maker, int count)
    : size(maker.size()), last(last_of(count)), samples(static_cast<size_t>(is_kept() ? last + 1 : 1) * size) {}

rip_status colour_ramp::make(const sample_maker& maker, float t0, float t1, double from, double to) {
    start = t0;
    length = t1 - t0;
    std::vector<float> values(static_cast<size_t>(maker.comps));
    const auto make_steps = [&](int first, int end, int stride) -> rip_status {
        for (int i = first; i < end; i += stride)
            RETURN_IF_FAILED(
                evaluate(maker, i, values, samples.data() + (is_kept() ? static_cast<size_t>(i) * size : 0)));
        return rip_status::ok;
    };
    // Two more steps on both sides make up for rounding.
    const auto step_of = [&](double part) { return static_cast<int>(part > 0 ? std::min(part, 1.0) * last : 0); };
    int first = std::max(step_of(from) - 2, 0), end = std::min(step_of(to) + 2, last) + 1;
    if (made_from > made_to) {
        // Some steps are made in any case: a function that fails does so in all bands of a page.
        RETURN_IF_FAILED(make_steps(0, last, std::max(last / 64, 1)));
        RETURN_IF_FAILED(make_steps(last, last + 1, 1));
        if (!is_kept())
            return rip_status::ok;
        RETURN_IF_FAILED(make_steps(first, end, 1));
    } else {
        RETURN_IF_FAILED(make_steps(first, made_from, 1));
        RETURN_IF_FAILED(make_steps(made_to + 1, end, 1));
        first = std::min(first, made_from);
        end = std::max(end, made_to + 1);
    }
    made_from = first;
    made_to = end - 1;
    return rip_status::ok;
}

rip_status colour_ramp::evaluate(const sample_maker& maker, int step, std::vector<float>& values, uint8_t* to) const {
    const float t = start + length * static_cast<float>(step) / static_cast<float>(last);
    RETURN_IF_FAILED(shading_colour(maker.shading, &t, values.data()));
    maker.put(values.data(), to);
    return rip_status::ok;
}

rip_status colour_ramp::put(const sample_maker& maker, const int32_t* steps, int32_t count, uint8_t* to) {
    if (is_kept()) {
        copy(steps, count, to);
        return rip_status::ok;
    }
    // The ramp has two steps for each pixel along it, so this is room for all that lie between the ends of a row. The
    // next rows show mostly the same ones.
    const size_t room = std::bit_ceil(2 * static_cast<size_t>(count) / stretch_steps + 1);
    if (remembered.size() < room) {
        remembered.assign(room, -1);
        samples.resize(room * stretch_steps * size);
    }
    for (int32_t i = 0; i < count; ++i, to += size) {
        const int32_t stretch = steps[i] / stretch_steps;
        const size_t place = static_cast<size_t>(stretch) & (remembered.size() - 1);
        uint8_t* const first = samples.data() + place * stretch_steps * size;
        if (remembered[place] != stretch) {
            remembered[place] = -1;
            RETURN_IF_FAILED(make_stretch(maker, stretch, first));
            remembered[place] = stretch;
        }
        std::memcpy(to, first + static_cast<size_t>(steps[i] % stretch_steps) * size, size);
    }
    return rip_status::ok;
}

rip_status colour_ramp::make_stretch(const sample_maker& maker, int32_t stretch, uint8_t* to) const {
    std::vector<float> values(static_cast<size_t>(maker.comps));
    const auto sample = [&](int i) { return to + static_cast<size_t>(i) * size; };
    for (int i = 0; i < stretch_steps; ++i)
        RETURN_IF_FAILED(evaluate(maker, std::min(stretch * stretch_steps + i, last), values, sample(i)));
    for (size_t c = 0; c < static_cast<size_t>(maker.comps); ++c) {
        int32_t least = maker.value(sample(0), c), most = least;
        for (int i = 1; i < stretch_steps; ++i) {
            least = std::min(least, maker.value(sample(i), c));
            most = std::max(most, maker.value(sample(i), c));
        }
        if (most - least > (maker.bytes == 2 ? 257 : 1))
            return rip_status::ok;
    }
    constexpr int middle = stretch_steps / 2;
    for (int i = 0; i < stretch_steps; ++i)
        if (i != middle)
            std::memcpy(sample(i), sample(middle), size);
    return rip_status::ok;
}

void colour_ramp::copy(const int32_t* steps, int32_t count, uint8_t* to) const {
    with_pixel_size(size, [=, from = samples.data()](auto bytes) {
        uint8_t* sample = to;
        for (int32_t i = 0; i < count; ++i, sample += bytes)
            std::memcpy(sample, from + static_cast<size_t>(steps[i]) * bytes, bytes);
    });
}

bool colour_ramp::is_smooth(const sample_maker& maker, int distance) {
    if (!is_kept())
        return false;
    if (std::exchange(smooth_distance, distance) == distance)
        return smooth;
    constexpr int32_t most_levels = 4; // A jump of this many makes the middle differ from the average by two at most.
    const auto differ = [&](size_t apart) {
        const size_t values = samples.size() / static_cast<size_t>(maker.bytes),
                     shift = apart * static_cast<size_t>(maker.comps);
        int32_t most = 0;
        for (size_t i = shift; i < values; ++i)
            most = std::max(most, std::abs(maker.value(samples.data(), i) - maker.value(samples.data(), i - shift)));
        return most > most_levels * (maker.bytes == 2 ? 257 : 1);
    };
    // The neighbours tell of stripes that repeat at this very distance.
    smooth = !differ(1) && !differ(static_cast<size_t>(std::clamp(distance, 1, last)));
    return smooth;
}

rip_status shading_ramp(rip_context* ctx, const sample_maker& maker, float t0, float t1, int count,
                        std::shared_ptr<colour_ramp>& ramp, double from, double to) {
    constexpr size_t most_bytes = size_t{32} << 20; // of all shadings together
    const shading_record& s = maker.shading;
    ramp = s.ramp;
    if (!ramp || !ramp->has(maker, count)) {
        ramp.reset();
        shading_forget_ramp(ctx, s);
        // A page may have thousands of marks whose gradients only lie in different places.
        const bool may_share = s.functions.size() == 1 && maker.has_unit_ranges;
        std::weak_ptr<colour_ramp> none;
        std::weak_ptr<colour_ramp>& known = may_share ? ctx->lists->ramps[s.functions.front().get()] : none;
        ramp = known.lock();
        if (!ramp || !ramp->has(maker, count) || !ramp->runs(t0, t1))
            known = ramp = std::make_shared<colour_ramp>(maker, count);
    }
    RETURN_IF_FAILED(ramp->make(maker, t0, t1, from, to));
    size_t& kept = ctx->lists->ramp_bytes;
    const size_t more = ramp.use_count() == 1 ? ramp->bytes() : 0;
    if (!s.ramp && ramp->is_kept() && kept + more <= most_bytes) {
        s.ramp = ramp;
        kept += more;
    }
    return rip_status::ok;
}

// ----- rows

shading_rows::shading_rows(rip_context* context, const shading_record& s, const pixel_box& shown, dev_node* target,
                           int bits, bool whole)
    : ctx(context), shading(s), visible(shown), maker(s, bits), covers_all(whole), node(target) {}

shading_rows::~shading_rows() {
    ps_unref(ctx, image.outline);
    colour_release(ctx, colour);
}

void shading_rows::paint_run(uint8_t* mask, int32_t from, int32_t to) {
    while (from < to && from & 7) {
        mask[from >> 3] = static_cast<uint8_t>(mask[from >> 3] | 0x80 >> (from & 7));
        ++from;
    }
    if (const int32_t whole = (to - from) / 8; whole > 0) {
        std::memset(mask + (from >> 3), 0xFF, static_cast<size_t>(whole));
        from += whole * 8;
    }
    for (; from < to; ++from)
        mask[from >> 3] = static_cast<uint8_t>(mask[from >> 3] | 0x80 >> (from & 7));
}

void shading_rows::align_to_cells(int32_t side) {
    const page_params* page = ctx->gs->page_device;
    const pixel_box paper = page ? page->device_box : pixel_box{};
    visible.x0 = paper.x0 + static_cast<int32_t>(round_down_to_multiple(visible.x0 - paper.x0, side));
    visible.x1 = paper.x0 + static_cast<int32_t>(round_up_to_multiple(visible.x1 - paper.x0, side));
    visible.y0 = paper.y1 + static_cast<int32_t>(round_down_to_multiple(visible.y0 - paper.y1, side));
    visible.y1 = paper.y1 + static_cast<int32_t>(round_up_to_multiple(visible.y1 - paper.y1, side));
}

void shading_rows::use_cells(int32_t side) {
    align_to_cells(side);
    cell_width = cell_height = side;
}

rip_status shading_rows::begin_image() {
    const int32_t width = columns(), height = rows();
    const bool indexed = shading.colour.flags & cspace_indexed;
    RETURN_IF_FAILED(colour_copy(ctx, colour, false, indexed ? shading.base_colour : shading.colour));
    image.kind = covers_all ? image_kind::image : image_kind::masked;
    image.orientation = image_orientation::rows;

    image.bits = maker.bytes * 8;
    image.ncomps = maker.comps;
    image.matrix = {
        static_cast<float>(cell_width), 0, 0, static_cast<float>(cell_height), static_cast<float>(visible.x0),
        static_cast<float>(visible.y0)};
    image.width = image.width0 = width;
    image.height = image.height0 = height;
    if (!covers_all) {
        image.mask_width = image.mask_width0 = masks_pixels ? width * cell_width : width;
        image.mask_height = image.mask_height0 = masks_pixels ? height * cell_height : height;
    }
    image.colour = &colour;
    image.intent = ctx->gs->rendering_intent;
    image.shading = &shading;
    if (!maker.has_unit_ranges) {
        for (const float_scale& r : shading.ranges)
            decode.insert(decode.end(), {r.offset, r.scale});
        decode.insert(decode.end(), {0, 1});
        image.decode = decode.data();
    }
    ps_owner<rip_path*> outline;
    RETURN_IF_FAILED(
        path_make_rect(ctx, image.matrix, 0, 0, static_cast<float>(width), static_cast<float>(height), outline));
    image.outline = outline.release();
    if (ctx->gs->device_flags & dev_no_transfer) { // An uncoloured cell takes the shape alone.
        image.kind = image_kind::stencil;
        image.bits = image.source_bits = 1;
        image.ncomps = 0;
        image.mask_width = image.mask_width0 = width;
        image.mask_height = image.mask_height0 = height;
        image.decode = nullptr;
        image.colour = nullptr;
    }
    samples.resize(static_cast<size_t>(width) * maker.size() + 8);
    mask.resize(static_cast<size_t>(std::max(width, image.mask_width)) / 8 + 9);
    return send_image_begin(ctx, &image, node);
}

rip_status shading_rows::send_row() {
    const int32_t mask_rows = mask_rows_in_row(), row = next / mask_rows,
                  y = visible.y0 + next * cell_height / mask_rows;
    const bool begins = next % mask_rows == 0, is_stencil = image.kind == image_kind::stencil;
    std::fill(mask.begin(), mask.end(), uint8_t{0});
    if (begins)
        RETURN_IF_FAILED(shading_tolerate(ctx, fill_row(y, samples.data(), mask.data())));
    if (masks_pixels && !covers_all)
        mask_pixels(y, mask.data());
    image.width = image.width0;
    if (is_stencil && covers_all)
        paint_run(mask.data(), 0, image.width0);
    image.has_row = begins && !is_stencil;
    image.row = image.row_count = row;
    image.row_data = samples.data();
    if (is_stencil || !covers_all) {
        image.has_mask_row = true;
        image.mask_width = image.mask_width0;
        image.mask_row = image.mask_row_count = next;
        image.mask_row_data = mask.data();
    }
    ++next;
    return send_image_data(ctx, &image, node);
}

rip_status shading_rows::run() {
    if (at == stage::begin) {
        rip_status status = shading_tolerate(ctx, prepare(), rip_status::handled);
        if (status == rip_status::ok) {
            at = stage::rows;
            status = begin_image();
        }
        if (status == rip_status::handled) {
            at = stage::finished;
            return rip_status::ok;
        }
        if (status != rip_status::ok)
            return status;
    }
    if (at == stage::finished)
        return rip_status::ok;
    while (next < rows() * mask_rows_in_row() && !image.skip_data) {
        const rip_status status = send_row();
        if (status == rip_status::again || failed(status))
            return status;
        rip_host_long_poll(ctx);
        if (ctx->pending_interrupt.load(std::memory_order_relaxed) != rip_status::ok)
            return rip_status::interrupt;
    }
    at = stage::finished;
    return send_image_end(ctx, node);
}

namespace {

struct rows_frame {
    shading_rows* rows; // owned

    ps_value run(cont_frame&) { return rows->run(); }
    bool cleanup(cont_frame&, cleanup_reason reason) {
        if (reason != cleanup_reason::restore)
            delete std::exchange(rows, nullptr);
        return true;
    }
};

// Where a point of a row lies in the shading's own space, and how far it is from there to the next sample. A row is a
// straight line there.
struct row_line {
    double x, y, dx, dy;
};
row_line line_of(const rip_matrix& inverse, double x, double y, int32_t cell_width = 1) {
    return {x * inverse.a + y * inverse.c + inverse.tx, x * inverse.b + y * inverse.d + inverse.ty,
            cell_width * double{inverse.a}, cell_width * double{inverse.b}};
}

bool invert(const rip_matrix& m, rip_matrix& inverse) {
    const double det = static_cast<double>(m.a) * m.d - static_cast<double>(m.b) * m.c;
    if (!(std::fabs(det) > 0))
        return false;
    mtx_invert(inverse, m);
    return true;
}

// Samples for a ramp of this length in pixels: enough that steps can't be seen, also where functions jump.
int ramp_length(double pixels) {
    constexpr double least = 256, most = colour_ramp::most_kept, widest = 4; // pixels that one step may cover
    constexpr double longest = 1 << 24;                                      // A float counts no further.
    return static_cast<int>(pixels > most * widest ? std::min(pixels * 2, longest)
                                                   : std::clamp(pixels * 2, least, most));
}

// MaxBlendSteps has this value unless somebody wants fewer steps. It doesn't limit a ramp then: more steps can't be
// told apart, but they let a function jump at the right place.
constexpr int32_t usual_blend_steps = 1024;

// Returns how many pixels a side an output pixel of an anti-aliased page averages. A shape has no colours, and so none
// that could be shared.
int32_t output_pixel_side(const gstate& gs) {
    return gs.page_device && !(gs.device_flags & dev_no_transfer) ? gs.page_device->band_granule : 1;
}

// ----- type 1

class function_rows final : public shading_rows {
public:
    function_rows(rip_context* context, const shading_record& s, const pixel_box& shown, dev_node* target, int bits,
                  const rip_matrix& to_domain)
        : shading_rows(context, s, shown, target, bits, false), box(shown), inverse(to_domain),
          stride(static_cast<size_t>(s.ncomps)) {
        // An output pixel of an anti-aliased page can have one colour, and so can pixels above 300 an inch. A shape has
        // none that could be shared.
        const page_params* page = context->gs->page_device;
        if (page && !(context->gs->device_flags & dev_no_transfer))
            side = page->band_granule > 1 ? page->band_granule
                                          : std::clamp(static_cast<int32_t>(page->resolution[0] / 300), 1, 8);
        align_to_cells(side);
    }

private:
    struct run {
        int32_t from, to;
    };

    // Functions are slow, but most of them hardly change from one pixel to the next. So the pixels are seen as square
    // cells. The function is first evaluated at a few pixels of each cell: one in each of its rows and columns, which
    // no line along them can pass, and few slanted ones do.
    //
    //     . . # .      The pixels of a cell share their average, unless those of this cell and the ones
    //     # . . .      around it differ. There something may jump, and each pixel has its own colour.
    //     . . . #
    //     . # . .
    //
    // Without such places the image has one sample for each cell, and only its mask has all pixels.
    rip_status prepare() override {
        if (side == 1)
            return rip_status::ok;
        cells_across = (columns() + side - 1) / side + 2;
        const int32_t cells_down = (rows() + side - 1) / side + 2;
        const size_t count = static_cast<size_t>(cells_across) * static_cast<size_t>(cells_down);
        cells.assign(count, is_even | like_next | like_upper | is_outside);
        averages.resize(count * maker.size());
        for (int32_t row = 0; row < cells_down; ++row) {
            sample_cells(row);
            rip_host_long_poll(ctx);
            if (ctx->pending_interrupt.load(std::memory_order_relaxed) != rip_status::ok)
                return rip_status::interrupt;
        }
        compare_cells();
        bool all_share = true;
        for (int32_t row = 1; all_share && row < cells_down - 1; ++row)
            for (int32_t cell = 1; all_share && cell < cells_across - 1; ++cell)
                all_share = shares_colour(row, cell);
        if (all_share) {
            const int32_t left = box.x0 - visible.x0, right = box.x1 - visible.x0;
            covers_all = std::ranges::all_of(std::array{box.y0, box.y1 - 1}, [&](int32_t y) { // The domain is convex.
                const run inside = columns_inside(y, left, right);
                return inside.from == left && inside.to == right;
            });
            use_cells(side);
            masks_pixels = true;
        }
        return rip_status::ok;
    }

    rip_status fill_row(int32_t y, uint8_t* to, uint8_t* mask) override {
        const size_t size = maker.size();
        if (masks_pixels) {
            const size_t row = static_cast<size_t>((y - visible.y0) / side + 1) * static_cast<size_t>(cells_across);
            std::memcpy(to, &averages[(row + 1) * size], static_cast<size_t>(columns()) * size);
            return rip_status::ok;
        }
        const run inside = columns_inside(y, 0, columns());
        if (inside.from >= inside.to)
            return rip_status::ok;
        if (side > 1) {
            share_cells((y - visible.y0) / side + 1);
            std::memcpy(to, shared_row.data(), static_cast<size_t>(columns()) * size);
        }
        places.clear();
        painted.clear();
        for (int32_t cell = inside.from / side; cell * side < inside.to; ++cell) {
            if (side > 1 && is_shared[static_cast<size_t>(cell)])
                continue;
            const int32_t end = std::min((cell + 1) * side, inside.to);
            for (int32_t x = std::max(cell * side, inside.from); x < end; ++x) {
                add_place(middle_of(x, y));
                painted.push_back(x);
            }
        }
        RETURN_IF_FAILED(evaluate_places());
        for (size_t i = 0; i < painted.size(); ++i)
            maker.put(&values[i * stride], to + static_cast<size_t>(painted[i]) * size);
        paint_run(mask, inside.from, inside.to);
        return rip_status::ok;
    }

    void mask_pixels(int32_t y, uint8_t* mask) override {
        const run inside = columns_inside(y, 0, columns() * side);
        paint_run(mask, inside.from, inside.to);
    }

    row_line middle_of(int32_t column, int32_t y) const { return line_of(inverse, visible.x0 + column + 0.5, y + 0.5); }
    void add_place(const row_line& at) {
        places.push_back(static_cast<float>(at.x));
        places.push_back(static_cast<float>(at.y));
    }

    // Finds the columns between these two that lie in the domain. It is convex, so they follow each other.
    run columns_inside(int32_t y, int32_t from, int32_t to) const {
        const float* d = shading.data->domain;
        const auto cut = [&](auto&& is_inside) {
            if (from >= to)
                return;
            const bool begins = is_inside(middle_of(from, y)), ends = is_inside(middle_of(to - 1, y));
            if (begins && ends)
                return;
            if (!begins && !ends) {
                to = from;
                return;
            }
            int32_t low = from, high = to - 1; // The domain ends between these two.
            while (high - low > 1) {
                const int32_t middle = low + (high - low) / 2;
                (is_inside(middle_of(middle, y)) == begins ? low : high) = middle;
            }
            (begins ? to : from) = high;
        };
        cut([d](const row_line& at) { return at.x - d[0] >= 0; });
        cut([d](const row_line& at) { return at.x - d[0] <= d[1]; });
        cut([d](const row_line& at) { return at.y - d[2] >= 0; });
        cut([d](const row_line& at) { return at.y - d[2] <= d[3]; });
        return {from, to};
    }

    // Finds the averages of a row's cells, as far as they meet the domain, and whether their pixels differ. The first
    // row and column of cells lie outside the visible pixels, and so do the last ones.
    void sample_cells(int32_t row) {
        const int32_t y0 = visible.y0 + (row - 1) * side, width = cells_across * side;
        run inside{width, 0};
        for (int32_t y = y0; y < y0 + side; ++y)
            if (const run line = columns_inside(y, -side, width - side); line.from < line.to)
                inside = {std::min(inside.from, line.from + side), std::max(inside.to, line.to + side)};
        if (inside.from >= inside.to)
            return;
        const int32_t first = inside.from / side, end = (inside.to + side - 1) / side;
        const float* d = shading.data->domain;
        places.clear();
        for (int32_t cell = first; cell < end; ++cell)
            for (int32_t i = 0; i < side; ++i) {
                row_line at = middle_of((cell - 1) * side + i, y0 + (2 * i + 1) % (side | 1));
                at.x = std::clamp<double>(at.x, d[0], double{d[0]} + d[1]);
                at.y = std::clamp<double>(at.y, d[2], double{d[2]} + d[3]);
                add_place(at);
            }
        const auto at = static_cast<size_t>(row) * static_cast<size_t>(cells_across);
        if (failed(evaluate_places())) { // Each row of pixels finds out for itself whether the function fails there.
            std::fill_n(&cells[at], cells_across, uint8_t{0});
            return;
        }
        const auto comps = static_cast<size_t>(maker.comps), samples = static_cast<size_t>(side);
        std::vector<float> average(comps);
        const float* value = values.data();
        for (size_t cell = at + static_cast<size_t>(first); cell < at + static_cast<size_t>(end); ++cell) {
            cells[cell] = is_even;
            for (size_t k = 0; k < comps; ++k) {
                constexpr float most = most_levels / 255.0F;
                float low = value[k], high = low, sum = 0;
                for (size_t i = 0; i < samples; ++i) {
                    const float v = value[i * stride + k];
                    low = std::min(low, v);
                    high = std::max(high, v);
                    sum += v;
                }
                if (!(high - low <= most * std::fabs(shading.ranges[k].scale)) || std::isnan(sum))
                    cells[cell] = 0;
                average[k] = sum / static_cast<float>(side);
            }
            maker.put(average.data(), &averages[cell * maker.size()]);
            value += samples * stride;
        }
    }

    // Finds the cells whose averages are close to those of the next cell and of the one above.
    void compare_cells() {
        const auto comps = static_cast<size_t>(maker.comps), across = static_cast<size_t>(cells_across);
        const int32_t most = 2 * most_levels * (maker.bytes == 2 ? 257 : 1);
        const auto are_close = [&](size_t a, size_t b) {
            if (b >= cells.size() || cells[b] & is_outside)
                return true;
            for (size_t k = 0; k < comps; ++k)
                if (std::abs(maker.value(averages.data(), a * comps + k) -
                             maker.value(averages.data(), b * comps + k)) > most)
                    return false;
            return true;
        };
        for (size_t cell = 0; cell < cells.size(); ++cell)
            if (!(cells[cell] & is_outside))
                cells[cell] = static_cast<uint8_t>(cells[cell] | (are_close(cell, cell + 1) ? like_next : 0) |
                                                   (are_close(cell, cell + across) ? like_upper : 0));
    }
    bool shares_colour(int32_t row, int32_t cell) const {
        const auto across = static_cast<size_t>(cells_across);
        const uint8_t* const lower = &cells[static_cast<size_t>(row - 1) * across + static_cast<size_t>(cell - 1)];
        const uint8_t *const middle = lower + across, *const upper = middle + across;
        const int next = lower[0] & lower[1] & middle[0] & middle[1] & upper[0] & upper[1];
        const int above = lower[0] & lower[1] & lower[2] & middle[0] & middle[1] & middle[2];
        return next & like_next && above & like_upper && next & above & lower[2] & middle[2] & upper[2] & is_even;
    }

    // Finds the cells of a row whose pixels share a colour, and makes a row of pixels with these colours.
    void share_cells(int32_t row) {
        if (std::exchange(shared_number, row) == row)
            return;
        const size_t size = maker.size(), across = static_cast<size_t>(cells_across), count = across - 2;
        is_shared.resize(count);
        shared_row.resize(count * static_cast<size_t>(side) * size);
        uint8_t* to = shared_row.data();
        for (size_t i = 0; i < count; ++i) {
            const size_t here = static_cast<size_t>(row) * across + i + 1;
            is_shared[i] = shares_colour(row, static_cast<int32_t>(i) + 1);
            for (int32_t x = 0; x < side; ++x, to += size)
                std::memcpy(to, &averages[here * size], size);
        }
    }

    // Functions are faster for many places at once than for one after another. A shading has one for all components, or
    // one for each.
    rip_status evaluate_places() {
        const size_t count = places.size() / 2;
        values.resize(count * stride);
        for (const auto& f : shading.functions)
            RETURN_IF_FAILED(rip_spend(ctx, count * f->work()));
        if (shading.functions.size() == 1)
            return shading.functions.front()->evaluate_all(count, places.data(), values.data());
        results.resize(count);
        for (size_t k = 0; k < shading.functions.size(); ++k) {
            RETURN_IF_FAILED(shading.functions[k]->evaluate_all(count, places.data(), results.data()));
            for (size_t i = 0; i < count; ++i)
                values[i * stride + k] = results[i];
        }
        return rip_status::ok;
    }

    pixel_box box; // It holds the visible pixels, without those that complete a cell.
    rip_matrix inverse;
    size_t stride;                // This many values belong to a place.
    std::vector<int32_t> painted; // the row's pixels that have a colour of their own
    std::vector<float> places, results, values;

    int32_t side = 1; // A cell has this many pixels a side.
    int32_t cells_across = 0;
    enum : uint8_t { is_even = 1, like_next = 2, like_upper = 4, is_outside = 8 };
    static constexpr int32_t most_levels = 4; // A jump of this many makes an average wrong by one at most.
    std::vector<uint8_t> cells;               // These flags tell what is known of each cell.
    std::vector<uint8_t> averages;

    int32_t shared_number = -1; // The next two are for this row of cells.
    std::vector<uint8_t> is_shared, shared_row;
};

// ----- type 2

VEXA_VECTOR_CLONES void steps_along_row(double first, double by_x, int32_t x0, int32_t count, int32_t last_step,
                                        int32_t* __restrict steps) {
    for (int32_t i = 0; i < count; ++i)
        steps[i] = colour_ramp::step_at(static_cast<float>(first + (x0 + i) * by_x), last_step);
}

class axial_rows final : public shading_rows {
public:
    using shading_rows::shading_rows;
    rip_status make_ramp(const rip_matrix& inverse) {
        const shading_data& d = *shading.data;
        double vx = d.coords[2] - d.coords[0], vy = d.coords[3] - d.coords[1];
        if (!d.extend[0] && !d.extend[1]) {
            // A band thinner than a pixel would show only where it happens to meet the centres of pixels.
            const double squared = vx * vx + vy * vy, pixels = squared / std::hypot(inverse.a * vx + inverse.b * vy,
                                                                                    inverse.c * vx + inverse.d * vy);
            const double widened = std::max(1 / pixels, 1.0);
            vx *= widened;
            vy *= widened;
        }
        const double length = vx * vx + vy * vy;
        // The part of the way from the first point to the second: linear in the pixel's place.
        by_x = (inverse.a * vx + inverse.b * vy) / length;
        by_y = (inverse.c * vx + inverse.d * vy) / length;
        start = ((inverse.tx - d.coords[0]) * vx + (inverse.ty - d.coords[1]) * vy) / length;
        // Most gradients run along a side of the page: their rows, or the pixels of a row, are all alike.
        if (by_x == 0)
            cell_width = visible.x1 - visible.x0;
        if (by_y == 0)
            cell_height = visible.y1 - visible.y0;
        int steps = ramp_length(1 / std::hypot(by_x, by_y));
        if (ctx->params.max_blend_steps < usual_blend_steps)
            steps = std::clamp(ctx->params.max_blend_steps, 2, steps);
        // The average of an output pixel is the colour of its middle if its samples hardly differ.
        const int32_t side = output_pixel_side(*ctx->gs);
        if (by_x != 0 && by_y != 0 && side > 1) {
            RETURN_IF_FAILED(shading_ramp(ctx, maker, d.domain[0], d.domain[0] + d.domain[1], steps, ramp));
            const double to_corner = 0.5 * (side - 1) * (std::fabs(by_x) + std::fabs(by_y));
            if (to_corner < 1 && ramp->is_smooth(maker, static_cast<int>(std::ceil(to_corner * ramp->last_step())))) {
                use_cells(side);
                masks_pixels = true;
            }
            return rip_status::ok;
        }
        // The visible pixels need only a part of the ramp, which lies between two of their corners.
        const auto [from, to] = std::minmax({part_at(visible.x0, visible.y0), part_at(visible.x1, visible.y0),
                                             part_at(visible.x0, visible.y1), part_at(visible.x1, visible.y1)});
        return shading_ramp(ctx, maker, d.domain[0], d.domain[0] + d.domain[1], steps, ramp, from, to);
    }

private:
    struct run {
        int32_t from, to;
    };

    rip_status fill_row(int32_t y, uint8_t* to, uint8_t* mask) override {
        run painted{0, columns()};
        if (!masks_pixels && !covers_all) {
            painted = painted_columns(y);
            paint_run(mask, painted.from, painted.to);
        }
        const int32_t count = painted.to - painted.from;
        if (count <= 0)
            return rip_status::ok;
        steps.resize(static_cast<size_t>(count));
        // Positions count from column 0, so that they round in the same way under every clip.
        const double first = part_at(visible.x0 % cell_width + 0.5 * cell_width, y + 0.5 * cell_height);
        steps_along_row(first, by_x * cell_width, visible.x0 / cell_width + painted.from, count, ramp->last_step(),
                        steps.data());
        return ramp->put(maker, steps.data(), count, to + static_cast<size_t>(painted.from) * maker.size());
    }

    void mask_pixels(int32_t y, uint8_t* mask) override {
        const run painted = painted_columns(y);
        paint_run(mask, painted.from, painted.to);
    }

    // Without extension only the pixels between the two points are painted.
    run painted_columns(int32_t y) const {
        const bool* extend = shading.data->extend;
        const double first = part_at(0.5, y + 0.5);
        if (by_x == 0)
            return {0, (first < 0 && !extend[0]) || (first > 1 && !extend[1]) ? 0 : 1};
        const int32_t x0 = visible.x0, x1 = x0 + columns() * cell_width;
        int32_t from = x0, end = x1;
        const auto cut = [&](bool extended, double limit, bool above) {
            if (extended)
                return;
            const double at = std::clamp<double>((limit - first) / by_x, x0 - 1, x1);
            if (above == (by_x > 0))
                end = std::min(end, static_cast<int32_t>(std::floor(at)) + 1);
            else
                from = std::max(from, static_cast<int32_t>(std::ceil(at)));
        };
        cut(extend[0], 0, false);
        cut(extend[1], 1, true);
        return {from - x0, end - x0};
    }

    double part_at(double x, double y) const { return start + x * by_x + y * by_y; }

    double by_x = 0, by_y = 0, start = 0;
    std::shared_ptr<colour_ramp> ramp;
    std::vector<int32_t> steps; // the ramp's, for the pixels of a row
};

// ----- type 3

// The circles between the two, and beyond them where they are extended, cover a point several times: the last one
// shows.
struct circle_family {
    double r0, dr, cx, cy, a;
    double first, last; // The circles between these parts of the way are painted.
};

constexpr int32_t no_step = -1;

// Finds the ramp's step for each pixel of a row, or no_step where no circle is painted. The loops are so plain that the
// compiler does several pixels at once. They keep apart what it would otherwise turn into branches.
VEXA_VECTOR_CLONES [[gnu::flatten]] void steps_of_circles(const circle_family& family, const row_line& line, int32_t x0,
                                                          int32_t count, int32_t last_step, int32_t* __restrict steps) {
    constexpr int32_t run = 256;
    constexpr double none = std::numeric_limits<double>::quiet_NaN();
    const auto [r0, dr, cx, cy, a, first, last] = family;
    const auto [line_x, line_y, dx, dy] = line;
    const auto least = [](double v, double w) { return w < v ? w : v; };
    // A circle is painted unless this is negative or a NaN.
    const auto reserve = [=](double part) { return least(least(r0 + part * dr, part - first), last - part); };
    const auto end = static_cast<float>(last_step);
    double later[run], earlier[run], reserves[run]; // the two circles that go through a point
    float parts[run];
    for (int32_t done = 0; done < count; done += run) {
        const int32_t n = std::min(count - done, run);
        for (int32_t i = 0; i < n; ++i) {
            const int32_t x = x0 + done + i;
            const double px = line_x + x * dx, py = line_y + x * dy;
            later[i] = px * cx + py * cy + r0 * dr;
            earlier[i] = px * px + py * py - r0 * r0;
        }
        if (a == 0)
            for (int32_t i = 0; i < n; ++i) {
                const double part = earlier[i] / (2 * later[i]);
                later[i] = earlier[i] = later[i] != 0 ? part : none;
            }
        else
            for (int32_t i = 0; i < n; ++i) {
                const double b = later[i], w = std::sqrt(b * b - a * earlier[i]); // a NaN where there is none
                const double one = (b + w) / a, other = (b - w) / a;
                later[i] = one < other ? other : one;
                earlier[i] = one < other ? one : other;
            }
        for (int32_t i = 0; i < n; ++i) {
            const double of_later = reserve(later[i]), of_earlier = reserve(earlier[i]);
            later[i] = of_later >= 0 ? later[i] : earlier[i];
            reserves[i] = of_later >= 0 ? of_later : of_earlier;
        }
        for (int32_t i = 0; i < n; ++i) {
            const double part = std::min(std::max(later[i], 0.0), 1.0);
            parts[i] = static_cast<float>(reserves[i] >= 0 ? part : -1);
        }
        for (int32_t i = 0; i < n; ++i) {
            const auto step = static_cast<int32_t>(std::min(parts[i] * end + 0.5F, end));
            steps[done + i] = parts[i] >= 0 ? step : no_step;
        }
    }
}

// Returns the squared distance of two centres less the squared difference of the radii. It is negative if one circle
// lies within the other, and 0 if it touches that from inside. Documents write their numbers with some six digits,
// which leaves a tiny gap between such circles. Taken for real, it would let circles that are far away cover the
// gradient.
double gap_of_circles(double cx, double cy, double dr) {
    const double gap = cx * cx + cy * cy - dr * dr;
    return std::fabs(gap) < 1e-6 * (cx * cx + cy * cy + dr * dr) ? 0 : gap;
}

class radial_rows final : public shading_rows {
public:
    using shading_rows::shading_rows;
    rip_status make_ramp(const rip_matrix& to_shading, double scale) {
        inverse = to_shading;
        const shading_data& d = *shading.data;
        double r0 = d.coords[2], r1 = d.coords[5];
        const double cx = d.coords[3] - d.coords[0], cy = d.coords[4] - d.coords[1];
        if (cx == 0 && cy == 0 && std::fabs(r1 - r0) * scale < 1) {
            // A ring thinner than a pixel would show only where it happens to meet the centres of pixels.
            const double inner = std::max(std::max(r0, r1) - 1 / scale, 0.0), outer = inner + 1 / scale;
            r1 = r0 < r1 ? outer : inner;
            r0 = r0 < r1 ? inner : outer;
        }
        const double dr = r1 - r0;
        const double a = gap_of_circles(cx, cy, dr);
        constexpr double far = std::numeric_limits<double>::infinity();
        circles = {r0, dr, cx, cy, a, d.extend[0] ? -far : 0, d.extend[1] ? far : 1};
        const double length = std::max(std::hypot(cx, cy) + std::fabs(dr), std::max<double>(r0, r0 + dr)) * scale;
        RETURN_IF_FAILED(shading_ramp(ctx, maker, d.domain[0], d.domain[0] + d.domain[1], ramp_length(length), ramp));
        // Circles that shrink to a point, or go on inside the smaller one, cover a disc.
        const bool grows = r0 < r1;
        const bool makes_disc = a < 0 && (d.extend[grows ? 0 : 1] || std::min(r0, r1) == 0);
        // The average of an output pixel is the colour of its middle if its samples hardly differ.
        if (const int32_t side = output_pixel_side(*ctx->gs); side > 1 && makes_disc) {
            const auto [ax, ay, bx, by] = std::array{inverse.a, inverse.b, inverse.c, inverse.d};
            const double to_corner =
                0.5 * (side - 1) * std::max(std::hypot(ax + bx, ay + by), std::hypot(ax - bx, ay - by));
            const double part = to_corner / (std::fabs(dr) - std::hypot(cx, cy));
            if (part < 1 && ramp->is_smooth(maker, static_cast<int>(std::ceil(part * ramp->last_step())))) {
                use_cells(side);
                masks_pixels = true;
                rim_x = d.coords[grows ? 3 : 0];
                rim_y = d.coords[grows ? 4 : 1];
                rim_radius = d.extend[grows ? 1 : 0] ? far : std::max(r0, r1);
                circles.first = -far; // Cells on the rim have its colour, even if their middle lies outside.
                circles.last = far;
            }
        }
        return rip_status::ok;
    }

    int32_t noise = 0; // This is the most that dithering changes a pixel by.

private:
    rip_status fill_row(int32_t y, uint8_t* to, uint8_t* mask) override {
        const size_t size = maker.size();
        row_line p = line_of(inverse, visible.x0 % cell_width + 0.5 * cell_width, y + 0.5 * cell_height, cell_width);
        p.x -= shading.data->coords[0];
        p.y -= shading.data->coords[1];
        const int32_t width = columns();
        steps.resize(static_cast<size_t>(width));
        steps_of_circles(circles, p, visible.x0 / cell_width, width, ramp->last_step(), steps.data());
        const auto end = steps.end();
        for (auto from = steps.begin(); from != end;) {
            from = std::find_if(from, end, [](int32_t step) { return step != no_step; });
            const auto next = std::find(from, end, no_step);
            const auto x0 = static_cast<int32_t>(from - steps.begin()), x1 = static_cast<int32_t>(next - steps.begin());
            RETURN_IF_FAILED(ramp->put(maker, steps.data() + x0, x1 - x0, to + static_cast<size_t>(x0) * size));
            if (!masks_pixels)
                paint_run(mask, x0, x1);
            from = next;
        }
        if (noise)
            // The noise of a cell's pixels would mostly cancel out.
            blend_add_noise({to, to + static_cast<size_t>(width) * size}, maker.comps, maker.bytes * 8,
                            visible.x0 / cell_width, y / cell_height, std::max(noise / cell_width, 1));
        return rip_status::ok;
    }

    // A row crosses the rim at the two roots of a square equation.
    void mask_pixels(int32_t y, uint8_t* mask) override {
        const row_line p = line_of(inverse, visible.x0 + 0.5, y + 0.5);
        const double x = p.x - rim_x, y0 = p.y - rim_y, a = p.dx * p.dx + p.dy * p.dy, b = x * p.dx + y0 * p.dy;
        const double w = std::sqrt(b * b - a * (x * x + y0 * y0 - rim_radius * rim_radius));
        const auto column = [width = columns() * cell_width](double at) {
            return static_cast<int32_t>(std::clamp<double>(std::ceil(at), 0, width));
        };
        if (w >= 0) // It is a NaN where the row passes by.
            paint_run(mask, column((-b - w) / a), column((-b + w) / a));
    }

    rip_matrix inverse;
    circle_family circles;
    double rim_x = 0, rim_y = 0, rim_radius = 0; // of the disc that is painted, where masks_pixels is set
    std::shared_ptr<colour_ramp> ramp;
    std::vector<int32_t> steps; // the ramp's, for the pixels of a row
};

rip_status paint_function(rip_context* ctx, pattern_record* pattern, const pixel_box& visible, dev_node* node,
                          int bits) {
    const shading_record& s = *pattern->shading;
    rip_matrix to_device, inverse;
    mtx_concat(to_device, s.data->matrix, s.matrix);
    if (!invert(to_device, inverse))
        return rip_status::ok;
    const float(&d)[4] = s.data->domain;
    device_box marks{d[0], d[0] + d[1], d[2], d[2] + d[3]};
    const bool is_finite = mtx_transform_rect(to_device, marks.x0, marks.y0, marks.x1, marks.y1);
    const pixel_box reached = is_finite ? shading_reach(visible, marks) : visible;
    if (reached.x0 >= reached.x1 || reached.y0 >= reached.y1)
        return rip_status::ok;
    return shading_start(ctx, std::make_unique<function_rows>(ctx, s, reached, node, bits, inverse));
}

rip_status paint_axial(rip_context* ctx, pattern_record* pattern, const pixel_box& visible, dev_node* node, int bits) {
    const shading_record& s = *pattern->shading;
    const shading_data& d = *s.data;
    rip_matrix inverse;
    if ((d.coords[0] == d.coords[2] && d.coords[1] == d.coords[3]) || !invert(s.matrix, inverse))
        return rip_status::ok;
    auto rows = std::make_unique<axial_rows>(ctx, s, visible, node, bits, d.extend[0] && d.extend[1]);
    RETURN_IF_FAILED(rows->make_ramp(inverse));
    return shading_start(ctx, std::move(rows));
}

// Returns the part of a box that the circles can reach. An end that is extended reaches far, unless its circle is the
// smaller one and lies within the other. Of two equal circles the first counts as the outer one.
pixel_box reach_of_circles(const shading_record& s, const pixel_box& box) {
    const shading_data& d = *s.data;
    const float x0 = d.coords[0], y0 = d.coords[1], r0 = d.coords[2], x1 = d.coords[3], y1 = d.coords[4],
                r1 = d.coords[5];
    const float distance = std::hypot(x1 - x0, y1 - y0);
    float left = std::min(x0 - r0, x1 - r1), right = std::max(x0 + r0, x1 + r1);
    float bottom = std::min(y0 - r0, y1 - r1), top = std::max(y0 + r0, y1 + r1);
    if ((d.extend[0] && distance >= r1 - r0) || (d.extend[1] && distance > r0 - r1) ||
        !mtx_transform_rect(s.matrix, left, bottom, right, top))
        return box;
    return shading_reach(box, {left, right, bottom, top});
}

rip_status paint_radial(rip_context* ctx, pattern_record* pattern, const pixel_box& visible, dev_node* node, int bits) {
    const shading_record& s = *pattern->shading;
    const shading_data& d = *s.data;
    rip_matrix inverse;
    if ((d.coords[2] == 0 && d.coords[5] == 0) || !invert(s.matrix, inverse))
        return rip_status::ok;
    const rip_matrix& m = s.matrix;
    // Both extended and one circle within the other: every point is covered.
    const bool inside =
        gap_of_circles(d.coords[3] - d.coords[0], d.coords[4] - d.coords[1], d.coords[5] - d.coords[2]) < 0;
    const pixel_box reached = reach_of_circles(s, visible);
    if (reached.x0 >= reached.x1 || reached.y0 >= reached.y1)
        return rip_status::ok;
    auto rows = std::make_unique<radial_rows>(ctx, s, reached, node, bits, d.extend[0] && d.extend[1] && inside);
    // Concentric circles in the device's own colours are a blend, and are dithered as one.
    const bool concentric = d.coords[0] == d.coords[3] && d.coords[1] == d.coords[4];
    if (concentric && !(s.colour.flags & (cspace_cie | cspace_indexed | cspace_devicen)))
        rows->noise = blend_shaped_noise(ctx, node);
    RETURN_IF_FAILED(rows->make_ramp(
        inverse, std::sqrt(std::fabs(static_cast<double>(m.a) * m.d - static_cast<double>(m.b) * m.c))));
    return shading_start(ctx, std::move(rows));
}

} // namespace

rip_status shading_tolerate(rip_context* ctx, rip_status status, rip_status otherwise) {
    constexpr rip_loss loss{"A shading is damaged and was drawn in part", nullptr};
    switch (status) {
    case rip_status::ioerror:
    case rip_status::limitcheck:
    case rip_status::rangecheck:
    case rip_status::stackoverflow:
    case rip_status::stackunderflow:
    case rip_status::typecheck:
    case rip_status::undefined:
    case rip_status::undefinedresult:
        rip_report_loss(ctx, loss);
        return otherwise;
    default:
        return status;
    }
}

pixel_box shading_reach(const pixel_box& box, const device_box& marks) {
    constexpr float margin = 8; // pixels, for thin rings, rounding, and cells of several pixels
    const auto within = [](float v, int32_t low, int32_t high) {
        return static_cast<int32_t>(std::clamp<double>(v, low, high));
    };
    return {within(std::floor(marks.x0 - margin), box.x0, box.x1), within(std::ceil(marks.x1 + margin), box.x0, box.x1),
            within(std::floor(marks.y0 - margin), box.y0, box.y1),
            within(std::ceil(marks.y1 + margin), box.y0, box.y1)};
}

rip_status shading_start(rip_context* ctx, std::unique_ptr<shading_rows> rows) {
    auto* frame = ps_push_frame<rows_frame>(ctx, 0, "@painttype2pattern"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->rows = rows.release();
    return rip_status::again;
}

shading_painter* const shading_painters[8] = {nullptr,    paint_function, paint_axial, paint_radial,
                                              paint_mesh, paint_mesh,     paint_mesh,  paint_mesh};

} // namespace rip
