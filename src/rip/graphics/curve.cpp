// Cubic curves as straight lines.
#include "rip/graphics/curve.h"

#include "rip/kernel/numbers.h"

namespace rip {
namespace {

device_point between(device_point a, device_point b, float t) { return {a.x + (b.x - a.x) * t, a.y + (b.y - a.y) * t}; }

// How far a control point lies from the chord, or from the chord's nearer end when it lies beyond it.
float deviation(device_point end, device_point control, float along_x, float along_y, float length) {
    const float dx = control.x - end.x, dy = control.y - end.y;
    // A closed loop has no chord direction, and dividing by its length would fail.
    if (length == 0)
        return fast_hypot(dx, dy);
    // Without this case, a control point on the chord's line but outside the chord would count as
    // no deviation, although the curve overshoots there.
    const float projection = (dx * along_x + dy * along_y) / length;
    if (projection < 0 || projection > length)
        return fast_hypot(dx, dy);
    return std::fabs(dx * along_y - dy * along_x) / length;
}

// Small curves get finer lines; the favour fades out with size.
float refine(float v) {
    if (v < 20)
        return v * 2;
    // The factor falls from 2 at 20 to 1 at 150, so the result has no jump at either limit: 85
    // becomes 127.5.
    return v < 150 ? v * (2 - (v - 20) / 130) : v;
}

float y_at(const cubic& c, float t) {
    const float s = 1 - t;
    return s * s * s * c.p0.y + 3 * s * s * t * c.c1.y + 3 * s * t * t * c.c2.y + t * t * t * c.p3.y;
}

} // namespace

// The error of a chord falls with the square of the number of lines, hence the root. A deviation
// of 8 at flatness 0.5 gives 16, refined to 32, and so 6 lines.
int32_t curve_line_count(const cubic& curve, float flatness) {
    const float dx = curve.p3.x - curve.p0.x, dy = curve.p3.y - curve.p0.y, length = fast_hypot(dx, dy);
    const float far =
        std::max(deviation(curve.p0, curve.c1, dx, dy, length), deviation(curve.p3, curve.c2, -dx, -dy, length));
    const float v = refine(far / flatness);
    // Written as a negation so that NaN, as from 0 / 0, also ends in one line.
    if (!(v > 1))
        return 1;
    // The cap also keeps infinity and huge values away from the conversion to an integer.
    return v > 1e6F ? 1001 : static_cast<int32_t>(std::ceil(std::sqrt(v)));
}

bool curve_ends_stray(const cubic& curve, int32_t lines, float flatness) {
    const float most = 2 * flatness; // The count of lines is an estimate, and leaves this much to ordinary curves.
    const auto strays = [&](device_point end, device_point near, device_point far, device_point other_end) {
        // The line goes from the end to the point at t, and the curve is farthest from it about halfway.
        const auto from_end = [&](float t) {
            // The weight of the end itself is missing because all points are taken relative to it.
            // `lines` must be at least 1.
            const float s = 1 - t, b = 3 * s * s * t, c = 3 * s * t * t, d = t * t * t;
            return device_point{b * (near.x - end.x) + c * (far.x - end.x) + d * (other_end.x - end.x),
                                b * (near.y - end.y) + c * (far.y - end.y) + d * (other_end.y - end.y)};
        };
        const float t = 1 / static_cast<float>(lines);
        const device_point to = from_end(t), middle = from_end(t / 2);
        // The cross product is the distance times the line's length. Multiplying the limit by that
        // length avoids a division when the line has no length.
        return std::fabs(to.x * middle.y - to.y * middle.x) > most * fast_hypot(to.x, to.y);
    };
    // The second call walks the curve backwards, so its first line is the curve's last.
    return strays(curve.p0, curve.c1, curve.c2, curve.p3) || strays(curve.p3, curve.c2, curve.c1, curve.p0);
}

int32_t curve_segment_count(const cubic& c, float flatness) {
    // Measures how far each control point is from its place on an evenly traversed straight line,
    // a third of the way from its end. For ends at 0 and 30 these places are 10 and 20; controls
    // there give one segment.
    const float d1 = fast_hypot(c.c1.x - (2 * c.p0.x + c.p3.x) / 3, c.c1.y - (2 * c.p0.y + c.p3.y) / 3);
    const float d2 = fast_hypot(c.c2.x - (2 * c.p3.x + c.p0.x) / 3, c.c2.y - (2 * c.p3.y + c.p0.y) / 3);
    const float v = refine(std::max(d1, d2) / flatness);
    // The root of 9801 is 99, so the cap of 100 continues the formula without a jump.
    return v >= 9801 ? 100 : static_cast<int32_t>(std::ceil(std::sqrt(v))) + 1;
}

// Splits by repeated interpolation, first cutting off what precedes t0, then what follows t1. An
// end at 0 or 1 is not recomputed, so it keeps its exact point.
cubic curve_subdivide(const cubic& curve, float t0, float t1) {
    cubic c = curve;
    if (t0 > 0) {
        const device_point a = between(c.p0, c.c1, t0), b = between(c.c1, c.c2, t0), d = between(c.c2, c.p3, t0);
        const device_point e = between(a, b, t0), f = between(b, d, t0);
        c = {between(e, f, t0), f, d, c.p3};
    }
    if (t1 < 1) {
        // The curve now begins at t0, so t1 must be rescaled to what is left: 0.25 and 0.75 give
        // 2/3.
        const float t = (t1 - t0) / (1 - t0);
        const device_point a = between(c.p0, c.c1, t), b = between(c.c1, c.c2, t), d = between(c.c2, c.p3, t);
        const device_point e = between(a, b, t), f = between(b, d, t);
        c = {c.p0, a, e, between(e, f, t)};
    }
    return c;
}

curve_intervals curve_window_params(const cubic& curve, const curve_window& window) {
    // Where the curve turns back in y.
    float turn[4] = {0, 1, 1, 1};
    int pieces = 1;
    // a, b and c are the coefficients of the derivative of y, whose roots are the turns. Between
    // turns y runs one way, which the bisection below relies on.
    const double a = 3 * (double(curve.p3.y) - 3 * double(curve.c2.y) + 3 * double(curve.c1.y) - curve.p0.y);
    const double b = 6 * (double(curve.c2.y) - 2 * double(curve.c1.y) + curve.p0.y);
    const double c = 3 * (double(curve.c1.y) - curve.p0.y);
    // -1 lies outside the curve, and so stands for no root.
    double root[2] = {-1, -1};
    if (a == 0) {
        if (b != 0)
            root[0] = -c / b;
    } else if (const double d = b * b - 4 * a * c; d > 0) {
        root[0] = (-b - std::sqrt(d)) / (2 * a);
        root[1] = (-b + std::sqrt(d)) / (2 * a);
        // A negative `a` yields the roots in reverse, but the pieces need ascending ends.
        if (root[0] > root[1])
            std::swap(root[0], root[1]);
    }
    for (double t : root)
        if (t > 0 && t < 1)
            turn[pieces++] = static_cast<float>(t);
    turn[pieces] = 1;

    // The window reaches well beyond the rows that count: a rough cut will do.
    const auto crossing = [&](float from, float to, float y, bool rising, float tolerance) {
        // The count of halvings bounds the loop where the tolerance cannot be reached.
        for (int i = 0; i < 30 && std::fabs(y_at(curve, to) - y_at(curve, from)) >= tolerance; ++i) {
            const float middle = (from + to) / 2;
            ((y_at(curve, middle) < y) == rising ? from : to) = middle;
        }
        return (from + to) / 2;
    };
    curve_intervals inside;
    for (int i = 0; i < pieces; ++i) {
        float t0 = turn[i], t1 = turn[i + 1];
        const float y0 = y_at(curve, t0), y1 = y_at(curve, t1);
        const bool rising = y0 <= y1;
        if (std::min(y0, y1) > window.bottom || std::max(y0, y1) < window.top)
            continue;
        // y grows from top to bottom. With a window from 100 to 200, a piece falling from 300 to
        // 50 enters at 200 and leaves at 100.
        const float enters = rising ? window.top : window.bottom, leaves = rising ? window.bottom : window.top;
        // Both searches start from the whole piece, so the second does not depend on the rough
        // result of the first.
        const float start = t0, end = t1;
        if (rising ? y0 < enters : y0 > enters)
            t0 = crossing(start, end, enters, rising, 25);
        if (rising ? y1 > leaves : y1 < leaves)
            t1 = crossing(start, end, leaves, rising, 12);
        // Rough cuts may meet or cross, and such a piece is dropped.
        if (t1 > t0)
            inside.part[inside.count++] = {t0, t1};
    }
    return inside;
}

} // namespace rip
