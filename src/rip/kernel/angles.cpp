/*
 * Computes the sine by folding the angle into the first quarter circle, and builds cosine and
 * tangent on it. The arc tangent works on absolute values and puts the quadrant back afterwards.
 */
#include "rip/kernel/angles.h"

#include <cmath>
#include <numbers>
#include <utility>

namespace rip {

static constexpr double radian = std::numbers::pi / 180;

// Takes an angle from 0 to 90 degrees, and keeps within 45 of where the series are exact.
static double quarter_sin(double x) { return x <= 45 ? std::sin(x * radian) : std::cos((90 - x) * radian); }

static float sin_of(double x) {
    x = std::fmod(x, 360);
    if (x < 0)
        x += 360;
    double sign = 1;
    if (x > 180) {
        x -= 180;
        sign = -1;
    }
    if (x > 90)
        x = 180 - x;
    // 270 arrives here as 90 with a negative sign, and gives exactly -1.
    return static_cast<float>(sign * quarter_sin(x));
}

float sin_deg(float x) { return sin_of(x); }
float cos_deg(float x) { return sin_of(double{x} + 90); }
float tan_deg(float x) { return sin_deg(x) / cos_deg(x); }

float atan2_deg(float y, float x, bool full_circle) {
    double ax = std::fabs(x), ay = std::fabs(y);
    if (ax == 0 && ay == 0)
        return 0;
    // Dividing the smaller side by the larger keeps the quotient within 1.
    double angle = ax < ay ? 90 - std::atan(ax / ay) / radian : std::atan(ay / ax) / radian;
    if (x < 0)
        angle = 180 - angle;
    if (y < 0)
        angle = full_circle ? 360 - angle : -angle;
    return static_cast<float>(angle);
}

} // namespace rip
