/*
 * Compares the shares that find_slanted_shares gives for the samples of a slanted mask with a
 * plain count over the offsets of find_samples_around, for random masks in cells from 1 * 1 to 70
 * * 9 samples.
 */
#include "rip/displaylist/finedots.h"

#include <gtest/gtest.h>

#include <random>

namespace rip {
namespace {

TEST(FineDots, sharesOfSlantedPixelsCountTheSamplesAround) {
    std::mt19937 random(1);
    const struct { int32_t width, height; } cells[] = {{1, 1}, {5, 3}, {64, 64}, {70, 9}};
    for (const auto& [width, height] : cells) {
        fine_dots dots;
        dots.across.count = width;
        dots.up.count = height;
        const double across[2] = {2.5, 1}, up[2] = {-1, 3};
        dots.slant.emplace(0.25, 0.5, across, up, width, height);
        for (int32_t i = 0; i < width * height; ++i)
            dots.mask.push_back(random() % 3 == 0);
        const std::vector<uint8_t> shares = dots.find_slanted_shares();
        for (int32_t i = 0; i < width * height; ++i) {
            int32_t painted = 0;
            for (const auto& [x, y] : dots.slant->find_samples_around()) {
                // The offsets may be negative, and in C++ a remainder takes the sign of the left
                // side. So 1000 cells are added first, which changes nothing else about the
                // result.
                const int64_t column = (i % width + x + 1000 * width) % width,
                              row = (i / width + y + 1000 * height) % height;
                painted += dots.mask[static_cast<size_t>(row * width + column)];
            }
            EXPECT_EQ(shares[static_cast<size_t>(i)], painted) << width << " * " << height << ", sample " << i;
        }
    }
}

} // namespace
} // namespace rip
