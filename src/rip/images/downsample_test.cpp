/*
 * Checks the resamplers against values worked out by hand and against properties that must hold
 * over whole ranges of sizes. The helpers feed source rows one at a time and gather the output
 * rows that become ready in between, so that a test compares whole images as bytes. Small images
 * show which pixels a method picks or averages, with a mask and without. Loops over many sizes
 * then compare bits with bytes, a flat image with itself, and an enlarged row with its mirror
 * image.
 */
#include "rip/images/downsample.h"

#include "rip/graphics/bitrows.h"
#include "rip/images/interpolate.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <numeric>
#include <vector>

namespace rip {
namespace {

using Bytes = std::vector<uint8_t>;

// `samples` must hold whole rows, since the loop steps by `grid.row_bytes()`.
Bytes resample(row_resampler* sampler, const sample_grid& grid, const Bytes& samples, int32_t width, int32_t height) {
    const size_t row_bytes = grid.resized(width, height).row_bytes();
    Bytes result;
    for (size_t at = 0; at < samples.size(); at += grid.row_bytes()) {
        sampler->take(&samples[at], nullptr);
        // A source row may complete no output row, or several when the image is enlarged, so the
        // sampler is drained before it takes the next one.
        while (sampler->ready()) {
            const uint8_t* row = sampler->next();
            result.insert(result.end(), row, row + row_bytes);
        }
    }
    return result;
}

Bytes reduce(downsample_method method, const sample_grid& grid, const Bytes& samples, int32_t width, int32_t height) {
    return resample(downsampler_new(method, grid, width, height).get(), grid, samples, width, height);
}

Bytes counting(size_t n) {
    Bytes bytes(n);
    std::iota(bytes.begin(), bytes.end(), uint8_t{0});
    return bytes;
}

TEST(Downsample, PicksAndAveragesTheRightPixels) {
    using enum downsample_method;
    EXPECT_EQ(reduce(subsample, {1, 10}, counting(10), 1, 5), (Bytes{0, 2, 4, 6, 8}));
    EXPECT_EQ(reduce(subsample, {1, 9}, counting(9), 1, 3), (Bytes{1, 4, 7}));
    // Two samples a pixel: the pixels 0 and 2 are picked, and their samples stay together.
    EXPECT_EQ(reduce(subsample, {4, 1, 2}, counting(8), 2, 1), (Bytes{0, 1, 4, 5}));
    // The first block holds 0, 1, 4 and 5, whose mean of 2.5 comes out as 2.
    EXPECT_EQ(reduce(average, {4, 4}, counting(16), 2, 2), (Bytes{2, 4, 10, 12})); // the last row counts too
    // The blocks of 2 x 2 hold 4, 1, 3 and 0 set bits, so the first and the third have a majority.
    EXPECT_EQ(reduce(average, {8, 2, 1, 1}, {0b11101100, 0b11001000}, 4, 1), Bytes{0b10100000});
    // One set bit in any of the three rows is enough; the third pair of columns has none.
    EXPECT_EQ(reduce(cover, {8, 3, 1, 1}, {0b00010000, 0b00000001, 0b10000000}, 4, 1), Bytes{0b11010000});
    // The middle weight of a cubic B-spline is 4/6, which makes 40 of 60. Two pixels away the
    // weight is 0, so the neighbours stay black.
    EXPECT_EQ(reduce(bicubic, {8, 1}, {0, 0, 0, 60, 0, 0, 0, 0}, 4, 1), (Bytes{0, 40, 0, 0}));
}

TEST(Downsample, PixelsTakeNoColourFromHiddenOnes) {
    // The mask shows column 4 of the first row, and columns 1 and 5 of the second. The last block
    // thus averages 30 and 20, while the hidden one falls back to the mean of its four samples, 8
    // / 4.
    const Bytes samples{0, 0, 3, 0, 30, 0, 0, 10, 5, 0, 7, 20}, painted{0b00001000, 0b01000100};
    const struct {
        downsample_method method;
        Bytes expected;
    } cases[] = {
        {downsample_method::average, {10, 2, 25}}, // The block in the middle is hidden as a whole.
        {downsample_method::subsample, {10, 3, 30}},
    };
    for (const auto& c : cases) {
        const std::unique_ptr<row_resampler> sampler = downsampler_new(c.method, {6, 2}, 3, 1);
        for (size_t row = 0; row < 2; ++row)
            sampler->take(&samples[row * 6], &painted[row]);
        ASSERT_TRUE(sampler->ready());
        const uint8_t* pixels = sampler->next();
        EXPECT_EQ(Bytes(pixels, pixels + 3), c.expected);
    }
}

// Bits are counted by the byte, and other samples one by one.
TEST(Downsample, BitsBecomeWhatTheirMeanSays) {
    uint32_t state = 1;
    // The fixed seed makes a failure repeatable. The top byte is used because the low bits of such
    // a generator repeat after short periods.
    const auto random_byte = [&state] { return static_cast<uint8_t>((state = state * 1664525 + 1013904223) >> 24); };
    constexpr int32_t rows = 6;
    for (int32_t width = 1; width < 70; ++width)
        for (int32_t to = 1; to <= width; ++to)
            for (const bool masked : {false, true}) {
                const sample_grid bits{width, rows, 1, 1}, wide{width, rows};
                const auto of_bits = downsampler_new(downsample_method::average, bits, to, 2);
                const auto of_bytes = downsampler_new(downsample_method::average, wide, to, 2);
                for (int32_t y = 0; y < rows; ++y) {
                    Bytes row(bits.row_bytes()), painted(row.size()), bytes(static_cast<size_t>(width));
                    std::ranges::generate(row, random_byte);
                    std::ranges::generate(painted, random_byte);
                    // Set bits become 255 and clear ones 0, so a mean above 127 says that the set
                    // bits prevail.
                    bitrow_unpack(row.data(), 0, bytes.size(), 255, bytes.data());
                    of_bits->take(row.data(), masked ? painted.data() : nullptr);
                    of_bytes->take(bytes.data(), masked ? painted.data() : nullptr);
                    ASSERT_EQ(of_bits->ready(), of_bytes->ready());
                    if (!of_bits->ready())
                        continue;
                    const uint8_t *few = of_bits->next(), *means = of_bytes->next();
                    for (int32_t x = 0; x < to; ++x)
                        ASSERT_EQ(bitrow_get(few, x), means[x] > 127) << width << " to " << to << ", " << x;
                }
            }
}

TEST(Downsample, EverySizeComesOutWholeAndKeepsAFlatColour) {
    using enum downsample_method;
    for (const downsample_method method : {subsample, average, bicubic, catmull_rom})
        for (int32_t from = 1; from < 24; ++from)
            for (int32_t to = 1; to <= from; ++to)
                for (const int32_t bits : {8, 16}) {
                    const sample_grid grid{from, from, 3, bits};
                    // Weights that don't add up to one would show at 255, as a darker value or as
                    // one that wraps. Both bytes of a 16-bit sample are 255, so byte order plays
                    // no part.
                    const Bytes flat(grid.row_bytes() * static_cast<size_t>(from), 255);
                    ASSERT_EQ(reduce(method, grid, flat, to, to),
                              Bytes(static_cast<size_t>(to * to * 3 * bits / 8), 255))
                        << from << " to " << to;
                }
}

TEST(Interpolate, MirroredSamplesGiveMirroredRows) {
    const std::vector<uint16_t> samples{0, 65535, 1000, 40000};
    for (int32_t factor = 1; factor < 9; ++factor) {
        const auto enlarge = [&](std::vector<uint16_t> row) {
            const sample_grid grid{4, 1, 1, 16};
            Bytes bytes(8);
            std::memcpy(bytes.data(), row.data(), 8);
            const Bytes wide = resample(interpolator_new(grid, factor, 1).get(), grid, bytes, 4 * factor, 1);
            row.resize(wide.size() / 2);
            std::memcpy(row.data(), wide.data(), wide.size());
            return row;
        };
        // Enlarging the reversed row and turning the result round must give the same as enlarging
        // the row itself; a filter that sits off centre would fail here.
        std::vector<uint16_t> mirrored = enlarge({samples.rbegin(), samples.rend()});
        std::ranges::reverse(mirrored);
        EXPECT_EQ(enlarge(samples), mirrored) << factor;
    }
}

} // namespace
} // namespace rip
