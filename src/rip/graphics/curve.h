// Cubic curves as straight lines.
#pragma once

#include "rip/graphics/matrix.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace rip {

struct cubic {
    device_point p0, c1, c2, p3;
};

// Returns how many lines the flatness asks for. A curve that needs more than 1000 is cut into ten parts first.
int32_t curve_line_count(const cubic& curve, float flatness);
// Says whether the first or the last of so many lines would leave the curve by far more than the flatness. This happens
// where a curve bends close to one end and then reaches far away: its points come there in great strides.
bool curve_ends_stray(const cubic& curve, int32_t lines, float flatness);
// Returns the part of the curve between two parameters.
cubic curve_subdivide(const cubic& curve, float t0, float t1);
// Returns how many pieces of equal parameter length follow the curve closely enough, from 1 to 100.
int32_t curve_segment_count(const cubic& curve, float flatness);

// A window is a range of heights. Curves outside it need no detail.
struct curve_window {
    float top, bottom; // top is the smaller one
};

// These are the parameters at which a curve enters and leaves a window. There are up to three intervals, in order.
struct curve_intervals {
    int count = 0;
    struct {
        float t0, t1;
    } part[3];
};
curve_intervals curve_window_params(const cubic& curve, const curve_window& window);

// Calls line(from, to) for each straight piece, until that returns false. Parts for which needs_detail(part) is false
// become one line.
template<class Line, class Needs>
bool curve_flatten(const cubic& curve, float flatness, Line&& line, Needs&& needs_detail, int cuts = 0) {
    // Curves of damaged files may reach so far that no float could tell the points of a closer line apart.
    constexpr int most_cuts = 2, most_lines = 1000;
    const int32_t wanted = needs_detail(curve) ? curve_line_count(curve, flatness) : 1;
    const int32_t n = cuts < most_cuts ? wanted : std::min(wanted, most_lines);
    if (n <= 1)
        return line(curve.p0, curve.p3);
    if (n > most_lines || (cuts < most_cuts && curve_ends_stray(curve, n, flatness))) {
        for (int i = 0; i < 10; ++i)
            if (!curve_flatten(curve_subdivide(curve, static_cast<float>(i) / 10, static_cast<float>(i + 1) / 10),
                               flatness, line, needs_detail, cuts + 1))
                return false;
        return true;
    }
    // Forward differences in double: after a thousand steps a float would have drifted by whole pixels on large pages.
    const double h = 1.0 / n;
    const auto differences = [h](double p0, double c1, double c2, double p3, double(&d)[3]) {
        const double a = p3 - 3 * c2 + 3 * c1 - p0, b = 3 * (c2 - 2 * c1 + p0), c = 3 * (c1 - p0);
        d[0] = a * h * h * h + b * h * h + c * h;
        d[1] = 6 * a * h * h * h + 2 * b * h * h;
        d[2] = 6 * a * h * h * h;
    };
    double dx[3], dy[3], x = curve.p0.x, y = curve.p0.y;
    differences(curve.p0.x, curve.c1.x, curve.c2.x, curve.p3.x, dx);
    differences(curve.p0.y, curve.c1.y, curve.c2.y, curve.p3.y, dy);
    device_point from = curve.p0;
    for (int32_t i = 1; i < n; ++i) {
        x += dx[0];
        y += dy[0];
        dx[0] += dx[1];
        dy[0] += dy[1];
        dx[1] += dx[2];
        dy[1] += dy[2];
        const device_point to{static_cast<float>(x), static_cast<float>(y)};
        if (!line(from, to))
            return false;
        from = to;
    }
    return line(from, curve.p3);
}
template<class Line> bool curve_flatten(const cubic& curve, float flatness, Line&& line) {
    return curve_flatten(curve, flatness, line, [](const cubic&) { return true; });
}

} // namespace rip
