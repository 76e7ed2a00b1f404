// These walks find the pixels that hairlines and mask rows cover. Only marks.h includes this file.
#pragma once

#include "rip/kernel/numbers.h"

#include <algorithm>
#include <cmath>

namespace rip {

inline int64_t round_half_away(double x) { return static_cast<int64_t>(x < 0 ? x - 0.5 : x + 0.5); }

// There, a sample often ends just at the centre of a pixel, and rounding errors would decide whose pixel it is. So the
// pixel is looked at a little beside its centre, as image_row_edge does it.
inline constexpr double upright_centre = 0.5005;

// Returns the pixel at which a sample of a row begins.
inline int32_t image_sample_edge(int32_t sample, double step, double origin) {
    // Masks of many runs would feel a call of std::ceil. A number that can't be negative is simply cut off.
    constexpr int64_t range = int64_t{1} << 31;
    constexpr double shift = static_cast<double>(range) + 1 - upright_centre;
    return static_cast<int32_t>(static_cast<int64_t>(std::clamp(origin + step * sample, -2e9, 2e9) + shift) - range);
}

template<class Paint> void walk_hairline(const region& clip, hairline line, Paint&& paint) {
    if (clip.empty())
        return;
    if (line.y0 >= line.y1) { // with equal y the second end counts as the lower one
        std::swap(line.x0, line.x1);
        std::swap(line.y0, line.y1);
    }
    const int64_t xl = line.x0, yl = line.y0, xu = line.x1, yu = line.y1;
    const int64_t dx = std::abs(xu - xl), dy = yu - yl;
    const bool left = xu < xl;
    const int64_t r0 = yl >> 12, c0 = xl >> 12;
    const auto put = [&](int64_t x0, int64_t x1, int64_t y0, int64_t y1) {
        x0 = std::max<int64_t>(x0, clip.x0);
        x1 = std::min<int64_t>(x1, clip.x1);
        y0 = std::max<int64_t>(y0, clip.y0);
        y1 = std::min<int64_t>(y1, clip.y1);
        if (x0 < x1 && y0 < y1)
            clip_rect(clip, static_cast<int32_t>(x0), static_cast<int32_t>(x1), static_cast<int32_t>(y0),
                      static_cast<int32_t>(y1), paint);
    };
    if (dx == 0 && dy == 0)
        return put(c0, c0 + 1, r0, r0 + 1);

    // The line is followed in steps of one row (steep) or column, in 1/2^24 pixel. `room` is left until it enters the
    // next column or row; step k lies in the n-th one after the first. Each step follows from k alone, so that clips
    // and bands don't change the picture.
    constexpr int64_t one = 1 << 24;
    const auto entered = [&](int64_t k, int64_t slope, int64_t room) {
        const __int128 beyond = static_cast<__int128>(slope) * k - room;
        return beyond <= 0 ? 0 : static_cast<int64_t>((beyond + one - 1) >> 24);
    };
    const auto steps_until = [&](int64_t n, int64_t slope, int64_t room) { // the first step beyond the n-th
        return static_cast<int64_t>((static_cast<__int128>(n) * one + room) / slope) + 1;
    };
    if (dx < dy) {
        const float ratio = static_cast<float>(dx) / static_cast<float>(dy);
        const int64_t slope = round_half_away(double{ratio} * one), end = (yu + 4095) >> 12;
        if (slope == 0)
            return put(c0, c0 + 1, r0, end);
        const int64_t distance = round_half_away(static_cast<double>((yl & 4095) - 2048) * ratio) +
                                 (left ? (xl & 4095) : 4096 - (xl & 4095));
        const int64_t room = distance * 4096, last = std::min<int64_t>(end, clip.y1) - r0;
        for (int64_t k = std::max<int64_t>(clip.y0 - r0, 0); k < last;) {
            const int64_t n = entered(k, slope, room), next = std::min(steps_until(n, slope, room), last);
            const int64_t column = left ? c0 - n : c0 + n;
            put(column, column + 1, r0 + k, r0 + std::max(next, k + 1));
            k = std::max(next, k + 1);
        }
        return;
    }
    const float ratio = static_cast<float>(dy) / static_cast<float>(dx);
    const int64_t slope = round_half_away(double{ratio} * one);
    const int64_t first = left ? (xl - 1) >> 12 : c0;
    int64_t count = left ? first - (xu >> 12) + 1 : ((xu + 4095) >> 12) - c0;
    if (slope == 0)
        return left ? put(xu >> 12, (xl + 4095) >> 12, r0, r0 + 1) : put(c0, c0 + count, r0, r0 + 1);
    const int64_t rise = round_half_away(static_cast<double>(2048 - (xl & 4095)) * ratio);
    const int64_t distance = 4096 - (yl & 4095) + (left ? rise : -rise), room = distance * 4096;
    if (static_cast<double>(r0) - static_cast<double>(distance) / 4096 + static_cast<double>(count - 1) * ratio >
        static_cast<double>(yu >> 12))
        --count;
    // Only the columns inside the clip's box
    const int64_t begin = std::max<int64_t>(left ? first - clip.x1 + 1 : clip.x0 - first, 0);
    count = std::min<int64_t>(count, left ? first - clip.x0 + 1 : clip.x1 - first);
    for (int64_t k = begin; k < count;) {
        const int64_t n = entered(k, slope, room);
        const int64_t next = std::max(std::min(steps_until(n, slope, room), count), k + 1);
        if (r0 + n >= clip.y1)
            return;
        if (left)
            put(first - next + 1, first - k + 1, r0 + n, r0 + n + 1);
        else
            put(first + k, first + next, r0 + n, r0 + n + 1);
        k = next;
    }
}

// Returns a part of the row, which holds all samples between two columns of the whole mask. Bands have every row of an
// image that lies on its side, but show few of its columns.
inline mask_row part_of_mask_row(mask_row row, double from, double to) {
    const auto column = [&row](double at) {
        return static_cast<int32_t>(std::clamp<double>(at - row.place.first.column, 0, row.count));
    };
    const int32_t first = std::max(column(std::min(from, to)) - 1, 0) / 8 * 8;
    row.count = std::min(column(std::max(from, to)) + 2, row.count) - first;
    row.place.first.column += first;
    row.bits += first / 8;
    return row;
}

// The mask's rows must lie along device rows or columns. Each run of set samples is then a rectangle.
template<class Paint> void walk_mask_row(const region& clip, const mask_row& mask, Paint&& paint) {
    const rip_matrix& m = mask.place.matrix;
    const bool rows = mask.place.orientation == image_orientation::rows;
    const float step = rows ? m.a : m.b, origin = rows ? m.tx : m.ty;
    const float across = rows ? m.d : m.c, across_origin = rows ? m.ty : m.tx;
    const auto edge = [&](int32_t sample) { return image_sample_edge(sample, step, origin); };
    int32_t low = image_row_edge(mask.place.first.row, across, across_origin);
    int32_t high = image_row_edge(mask.place.first.row + 1, across, across_origin);
    if (low > high)
        std::swap(low, high);
    if (low >= high || low >= (rows ? clip.y1 : clip.x1) || high <= (rows ? clip.y0 : clip.x0))
        return;
    const double low_end = rows ? clip.x0 : clip.y0, high_end = rows ? clip.x1 : clip.y1;
    const mask_row shown =
        step != 0 ? part_of_mask_row(mask, (low_end - origin) / step, (high_end - origin) / step) : mask;
    for (mask_runs run(shown); run.next();) {
        const auto [from, to] = std::minmax({edge(run.from), edge(run.to)});
        if (rows)
            clip_rect(clip, from, to, low, high, paint);
        else
            clip_rect(clip, low, high, from, to, paint);
    }
}

} // namespace rip
