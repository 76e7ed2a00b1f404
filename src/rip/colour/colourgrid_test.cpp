/*
 * Checks colour_grid against a made-up transform that is cheap to call, so that results can be
 * held against the exact ones. One test measures the resident memory that grids take after a
 * single colour. The other sends random colours as bytes and as 16-bit samples, and wants results
 * that are near the exact ones and stay the same when the colours come in another order.
 */
#include "rip/colour/colourgrid.h"

#include "platform/memory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <fstream>
#include <memory>
#include <random>
#include <vector>

namespace rip {
namespace {

constexpr int32_t outputs = 4;

// Colours that leave the destination's range at a slant, so that cells are cut by the edge. The last one has a bend
// amid its range.
colour_grid::samples convert(const colour_grid::samples& from) {
    const auto part = [&](size_t i) { return from[i] / 65535.0; };
    // With all inputs at 65535 the terms are 1, 0.5, 1.3 and 1.2, and the last two are clamped to
    // 1. With three inputs the fourth sample is 0, which leaves the second term undimmed.
    const double values[] = {1.3 * part(0) - 0.3 * part(1), part(1) * part(1) * (1 - 0.5 * part(3)),
                             1.2 * part(2) + 0.2 * part(0) - 0.1, 0.2 + std::abs(part(0) + part(1) - 1)};
    colour_grid::samples to{};
    for (size_t i = 0; i < outputs; ++i)
        to[i] = static_cast<uint16_t>(std::lround(65535 * std::clamp(values[i], 0.0, 1.0)));
    return to;
}

// Each picture of a page may have a profile of its own.
TEST(ColourGrid, TakesLittleMemoryForFewColours) {
    const auto resident = [] {
        size_t all = 0, pages = 0;
        std::ifstream("/proc/self/statm") >> all >> pages;
        return pages * platform::page_size();
    };
    platform::keep_heap_memory(); // Programs that draw do so.
    constexpr size_t count = 100;
    const size_t before = resident();
    std::vector<std::unique_ptr<colour_grid>> grids;
    for (size_t i = 0; i < count; ++i) {
        grids.push_back(std::make_unique<colour_grid>(4, outputs, convert));
        const uint8_t colour[] = {16, 128, 32, 5};
        uint8_t found[outputs];
        grids.back()->run(colour, found, 1);
    }
    // The points of a four-channel grid alone are 17^4 = 83521 words of 8 bytes, or 668168 bytes,
    // so a grid that touched its whole tables would exceed the half million allowed for each.
    EXPECT_LT(resident(), before + count * 500'000);
}

TEST(ColourGrid, ColoursAreNearlyExactAndDontDependOnOthers) {
    std::mt19937 random(1);
    for (const int32_t inputs : {3, 4}) {
        const auto channels = static_cast<size_t>(inputs);
        constexpr size_t pixels = 20000;
        std::vector<uint8_t> colours(pixels * channels);
        // Every fourth value or so lies at an end of the range.
        std::ranges::generate(colours,
                              [&] { return static_cast<uint8_t>(std::clamp<int>(random() % 340 - 42, 0, 255)); });
        const std::vector<uint16_t> wide = [&] {
            std::vector<uint16_t> all;
            for (const uint8_t byte : colours)
                all.push_back(static_cast<uint16_t>(byte * 257));
            return all;
        }();
        const colour_grid grid(inputs, outputs, convert);
        std::vector<uint8_t> found(pixels * outputs), again(found.size());
        std::vector<uint16_t> found_wide(found.size());
        grid.run(colours.data(), found.data(), pixels);
        grid.run(wide.data(), found_wide.data(), pixels);
        std::vector<uint16_t> again_wide(found.size());
        grid.run(wide.data(), again_wide.data(), pixels);
        EXPECT_EQ(found_wide, again_wide);
        const colour_grid other(inputs, outputs, convert);
        // Backwards and one at a time, the colours fill an empty grid in another order, and the
        // shortcut for a pixel like the one before it never applies.
        for (size_t i = pixels; i-- > 0;)
            other.run(&colours[i * channels], &again[i * outputs], 1);
        EXPECT_EQ(found, again);
        for (size_t i = 0; i < pixels; ++i) {
            colour_grid::samples from{};
            std::copy_n(&wide[i * channels], channels, from.begin());
            const colour_grid::samples exact = convert(from);
            for (size_t c = 0; c < outputs; ++c) {
                ASSERT_NEAR(found[i * outputs + c], exact[c] / 257.0, 2.5) << inputs << " " << i;
                ASSERT_NEAR(found_wide[i * outputs + c], exact[c], 2.5 * 257) << inputs << " " << i;
            }
        }
    }
}

} // namespace
} // namespace rip
