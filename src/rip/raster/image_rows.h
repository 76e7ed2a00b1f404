// Sampled image rows as pixels: each pixel takes the sample that its centre falls into.
//
// A row's samples come through `value(i)`, already as the plane stores them; `put(pixel*, value)` stores one. Positions
// along the row are computed from the pixel's place alone, so that neither clips nor bands change the picture.
#pragma once

#include "rip/raster/marks.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>

namespace rip {

// Other code sees a plane as 64-bit words, so the types of its pixels must be allowed to alias them.
template<class Pixel> struct plane_pixel { using type = Pixel; };
template<> struct plane_pixel<uint16_t> { using type = uint16_t __attribute__((may_alias)); };
template<> struct plane_pixel<uint32_t> { using type = uint32_t __attribute__((may_alias)); };
template<> struct plane_pixel<uint64_t> { using type = uint64_t __attribute__((may_alias)); };

struct plain_put {
    template<class Pixel> void operator()(Pixel* at, std::remove_cv_t<Pixel> value) const { *at = value; }
};

// Where the parallelogram of samples [first, end) lies, in one row or in several that follow each other. It reaches a
// hair beyond that, so that rounding leaves no gaps to the next rows, nor to the image's outline, which is the clip.
struct image_row_outline {
    // Two images that share an edge, such as the tiles of a brush, round it differently. A pixel whose centre lies just
    // there must still go to one of them, so it is looked at a little beside its centre. The two distances differ, lest
    // the point moves along a diagonal edge.
    static constexpr double centre_x = 0.5 + 1.0 / 256, centre_y = 0.5 + 1.0 / 320;

    int32_t y0 = 0, y1 = 0; // the device rows whose centres it may cover
    double u_x, u_y, u_0;   // sample position at the centre of pixel (x, y)
    double v_x, v_y, v_0;   // row position
    double rows[2], first, end;
    double u_margin = 0; // The margin reaches over this many samples.

    // With a margin, which is given in pixels, it also covers the centres that lie so close to it.
    image_row_outline(const image_row_place& place, int32_t samples, const region& clip, double margin = 0,
                      int32_t row_count = 1) {
        const rip_matrix& m = place.matrix;
        const double det = double{m.a} * m.d - double{m.b} * m.c;
        if (!(std::fabs(det) > 1e-30) || samples <= 0 || clip.empty())
            return;
        constexpr double hair = 1.0 / 128; // pixels
        const double beside_row = std::min(0.05, hair * std::hypot(m.a, m.b) / std::fabs(det));
        const double beside_column = std::min(0.05, hair * std::hypot(m.c, m.d) / std::fabs(det));
        rows[0] = place.first.row - beside_row;
        rows[1] = place.first.row + row_count + beside_row;
        first = place.first.column - beside_column;
        end = place.first.column + samples + beside_column;
        u_x = m.d / det;
        u_y = -m.c / det;
        u_0 = (double{m.c} * m.ty - double{m.d} * m.tx) / det + u_x * centre_x + u_y * centre_y;
        v_x = -m.b / det;
        v_y = m.a / det;
        v_0 = (double{m.b} * m.tx - double{m.a} * m.ty) / det + v_x * centre_x + v_y * centre_y;
        double low = INFINITY, high = -INFINITY;
        for (double u : {first, end})
            for (double v : rows) {
                const double y = u * m.b + v * m.d + m.ty;
                low = std::min(low, y);
                high = std::max(high, y);
            }
        y0 = static_cast<int32_t>(std::clamp<double>(std::ceil(low - margin - centre_y), clip.y0, clip.y1));
        y1 = static_cast<int32_t>(std::clamp<double>(std::ceil(high + margin - centre_y), clip.y0, clip.y1));
        u_margin = margin * (std::fabs(u_x) + std::fabs(u_y));
        const double v_margin = margin * (std::fabs(v_x) + std::fabs(v_y));
        first -= u_margin;
        end += u_margin;
        rows[0] -= v_margin;
        rows[1] += v_margin;
    }

    // Finds the columns [x0, x1) that it covers in a device row, and returns false when there are none.
    bool columns(int32_t y, const region& clip, int32_t& x0, int32_t& x1) const {
        double low = clip.x0, high = clip.x1;
        const auto limit = [&](double slope, double at, double from, double to) {
            if (slope == 0) {
                if (at < from || at >= to)
                    high = low;
                return;
            }
            double a = (from - at) / slope, b = (to - at) / slope;
            if (a > b)
                std::swap(a, b);
            low = std::max(low, a);
            high = std::min(high, b);
        };
        limit(u_x, y * u_y + u_0, first, end);
        limit(v_x, y * v_y + v_0, rows[0], rows[1]);
        if (!(low < high))
            return false;
        x0 = static_cast<int32_t>(std::ceil(low));
        x1 = static_cast<int32_t>(std::ceil(high));
        return x0 < x1;
    }
};

// A position along the row with 32 fraction bits, for pixel x: base + x * step. It counts from the first sample that
// was delivered, which is subtracted after rounding.
struct sample_walk {
    int64_t base, step;
    int32_t last;

    sample_walk(double position_at_0, double per_pixel, int32_t first, int32_t count)
        : base(
              static_cast<int64_t>(static_cast<uint64_t>(fixed(position_at_0)) - (static_cast<uint64_t>(first) << 32))),
          step(fixed(per_pixel)), last(count - 1) {}
    explicit sample_walk(int32_t sample) : base(int64_t{sample} << 32), step(0), last(sample) {} // everywhere
    static int64_t fixed(double v) {
        const double scaled = std::clamp(v, -2e9, 2e9) * 4294967296.0;
        const auto whole =
            static_cast<int64_t>(scaled); // Slanted images have many short runs, which would feel a call.
        return whole - (static_cast<double>(whole) > scaled);
    }
    uint64_t position(int32_t x) const { // The sum may wrap on its way; the result doesn't.
        return static_cast<uint64_t>(base) + static_cast<uint64_t>(step) * static_cast<uint64_t>(int64_t{x});
    }
    int32_t without_limits(int32_t x) const { return static_cast<int32_t>(static_cast<int64_t>(position(x)) >> 32); }
    bool needs_limits(int32_t x) const { return position(x) >> 32 > static_cast<uint64_t>(last); }
    int32_t operator()(int32_t x) const { return std::clamp(without_limits(x), 0, last); }
    // Calls use(x, sample) for each pixel from x0 up to x1. Only those at the ends can lie a hair beside the samples,
    // and need the limits.
    template<class Use> void each(int32_t x0, int32_t x1, Use&& use) const {
        int32_t x = x0, end = x1;
        for (; x < end && needs_limits(x); ++x)
            use(x, (*this)(x));
        while (end > x && needs_limits(end - 1))
            --end;
        for (uint64_t at = position(x); x < end; ++x, at += static_cast<uint64_t>(step))
            use(x, static_cast<int32_t>(at >> 32));
        for (; x < x1; ++x)
            use(x, (*this)(x));
    }
    // If each pixel from x0 up to x1 shows the sample after that of the pixel before, returns the first one, else -1.
    int32_t first_of_run(int32_t x0, int32_t x1) const {
        if (step != int64_t{1} << 32)
            return -1;
        const int64_t first = (base >> 32) + x0;
        return first >= 0 && first + (x1 - x0) <= int64_t{last} + 1 ? static_cast<int32_t>(first) : -1;
    }
};

// Returns the samples that the pixels of a row show, in an image that lies along the axes.
inline sample_walk walk_upright_samples(double step, double origin, int32_t first, int32_t count) {
    return {(upright_centre - origin) / step, 1 / step, first, count};
}

// Calls run(x0, x1, y0, y1, walk) for rectangles inside the clip: in each of their rows, pixel x takes sample walk(x).
// The image lies along the axes. Others become such ones in slantedimage.h.
template<class Run> void walk_image_row(const region& clip, const image_row_place& place, int32_t count, Run&& run) {
    if (count <= 0 || clip.empty())
        return;
    const rip_matrix& m = place.matrix;
    const int32_t first = place.first.column, row = place.first.row;
    const bool rows = place.orientation == image_orientation::rows;
    const float across = rows ? m.d : m.c, across_origin = rows ? m.ty : m.tx;
    const double step = rows ? m.a : m.b, origin = rows ? m.tx : m.ty;
    int32_t low = image_row_edge(row, across, across_origin), high = image_row_edge(row + 1, across, across_origin);
    if (low > high)
        std::swap(low, high);
    const auto [from, to] =
        std::minmax({image_sample_edge(first, step, origin), image_sample_edge(first + count, step, origin)});
    if (low >= high || from >= to)
        return;
    const sample_walk walk = walk_upright_samples(step, origin, first, count);
    if (rows) {
        clip_rect(clip, from, to, low, high,
                  [&](int32_t x0, int32_t x1, int32_t y0, int32_t y1) { run(x0, x1, y0, y1, walk); });
        return;
    }
    clip_rect(clip, low, high, from, to, [&](int32_t x0, int32_t x1, int32_t y0, int32_t y1) {
        for (int32_t y = y1 - 1; y >= y0;) { // rows of the same sample
            const int32_t sample = walk(y);
            int32_t end = y - 1;
            while (end >= y0 && walk(end) == sample)
                --end;
            run(x0, x1, end + 1, y + 1, sample_walk(sample));
            y = end;
        }
    });
}

// Paints an image row into a plane whose pixels are whole bytes. The copies are other planes of the same band that get
// the same pixels.
template<class Pixel, class Value, class Put>
void paint_image_row(const band_writer& w, const region& clip, const image_row_place& place, int32_t count,
                     Value&& value, Put&& put, std::span<const band_writer* const> copies = {}) {
    using pixel = typename plane_pixel<Pixel>::type;
    constexpr bool plain = std::is_same_v<std::remove_cvref_t<Put>, plain_put>;
    const auto line_of = [&](int32_t y) { return reinterpret_cast<pixel*>(w.row(y)) + w.x_bias; };
    walk_image_row(clip, place, count, [&](int32_t x0, int32_t x1, int32_t y0, int32_t y1, const sample_walk& walk) {
        pixel* line = line_of(y1 - 1);
        // Bytes may alias everything, and so the compiler would read what these hold again for each pixel.
        const auto own_value = value;
        const sample_walk own_walk = walk;
        if (const int32_t first = walk.first_of_run(x0, x1); first >= 0)
            for (int32_t i = 0; i < x1 - x0; ++i)
                put(line + x0 + i, own_value(first + i));
        else if (const int32_t sample = walk(x0); sample == walk(x1 - 1))
            for (int32_t x = x0; x < x1; ++x)
                put(line + x, own_value(sample));
        else
            own_walk.each(x0, x1, [&](int32_t x, int32_t i) { put(line + x, own_value(i)); });
        for (int32_t y = y1 - 2; y >= y0; --y) {
            pixel* next = line_of(y);
            if (plain && x1 - x0 == 1) // Rows that run up the page are often so narrow.
                next[x0] = line[x0];
            else if constexpr (plain)
                std::memcpy(next + x0, line + x0, static_cast<size_t>(x1 - x0) * sizeof(Pixel));
            else
                for (int32_t x = x0; x < x1; ++x)
                    put(next + x, value(walk(x)));
        }
        for (const band_writer* copy : copies)
            for (int32_t y = y0; y < y1; ++y)
                std::memcpy(copy->row(y) + (copy->x_bias + x0) * sizeof(Pixel), line + x0,
                            static_cast<size_t>(x1 - x0) * sizeof(Pixel));
    });
}

} // namespace rip
