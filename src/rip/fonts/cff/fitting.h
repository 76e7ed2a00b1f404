// Type 1 fonts that imitate others: four masters on an axis of weight and one of width, blended anew for each glyph so
// that it gets the width of the font that is imitated. Their OtherSubrs 14 to 20 have meanings of their own.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

namespace rip {

struct t1_width_fitting {
    static bool knows(int number) { return number >= 14 && number <= 20; }
    // Returns the results in the order in which `pop` takes them, or nothing if the arguments don't fit.
    std::optional<std::vector<double>> call(int number, std::span<const double> arguments);

    std::array<double, 3> weights{};  // These weigh masters 1 to 3. Each fitting of a width changes them.
    std::vector<float> widths;        // The imitated font has these widths, by character code.
    double boldness = 0;              // This is the coordinate on the axis of weight.
    int letter_case = 0, figures = 0; // These choose among the arguments of OtherSubrs 18 and 19.

private:
    std::optional<std::vector<double>> fit_width(std::span<const double> arguments);
};

} // namespace rip
