/*
 * Answers the OtherSubrs with which a font blends its masters to reach a wanted width. Fitting a
 * width stores three weights, and the blends called after it use them, so the fitting must come
 * first in each glyph. Two other calls merely pick one of their arguments.
 */
#include "rip/fonts/cff/fitting.h"

#include <cmath>

namespace rip {

// The arguments: the code, which may be missing; a value's three differences and the value; the change of the width
// along the axis of weight, and the width of master 0.
std::optional<std::vector<double>> t1_width_fitting::fit_width(std::span<const double> a) {
    double target = 0;
    if (a.size() == 7) {
        if (!(a[0] >= 0 && a[0] < static_cast<double>(widths.size())))
            return std::nullopt;
        target = widths[static_cast<size_t>(a[0])];
        a = a.subspan(1);
    }
    if (a.size() != 6)
        return std::nullopt;
    if (target == 0)
        target = 500;
    const double natural = a[5] + a[4] * boldness;
    // A natural width of 600 and a target of 500 give -100 / 300, a stretch of -1/3.
    const double stretch = natural == 0 ? 0 : (target - natural) / (natural / 2);
    weights = {(1 - stretch) * boldness, (1 - boldness) * stretch, boldness * stretch};
    return std::vector{a[3] + a[0] * weights[0] + a[1] * weights[1] + a[2] * weights[2], target};
}

std::optional<std::vector<double>> t1_width_fitting::call(int number, std::span<const double> a) {
    if (number == 20)
        return fit_width(a);
    if (number == 19)
        return a.size() < 2 ? std::nullopt : std::optional(std::vector{a[figures % 2 ? 0 : 1]});
    // letter_case 0, 1 and 2 choose arguments 2, 0 and 1.
    if (number == 18)
        return a.size() < 3 ? std::nullopt
                            : std::optional(std::vector{a[static_cast<size_t>(letter_case % 3 + 2) % 3]});
    // Numbers 14 to 17 give 1 to 4 results. All base values come first, then three differences for
    // each.
    const auto count = static_cast<size_t>(number - 13);
    if (a.size() < count * 4)
        return std::nullopt;
    std::vector<double> results;
    for (size_t i = 0; i < count; ++i) {
        double value = std::trunc(a[i]);
        for (size_t master = 0; master < 3; ++master)
            value += std::trunc(a[count + i * 3 + master]) * weights[master];
        results.push_back(std::trunc(value));
    }
    return results;
}

} // namespace rip
