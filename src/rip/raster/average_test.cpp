/*
 * Checks average_rows against a slow sum over each block, for block sizes 1 to 4, with a fixed
 * seed so that each run sees the same samples.
 */
#include "rip/raster/average.h"

#include <gtest/gtest.h>

#include <random>

namespace rip {

TEST(Average, isThePlainMeanOfEachBlock) {
    std::mt19937 random(1);
    // With AVX2, scales 3 and 4 make 64 of these in wide steps and leave 13 to average_rest.
    constexpr size_t count = 77;
    for (size_t scale = 1; scale <= 4; ++scale) {
        std::vector<uint8_t> samples(count * scale * scale), means(count);
        for (uint8_t& sample : samples)
            sample = random() % 3 ? 255 : static_cast<uint8_t>(random());
        std::vector<const uint8_t*> rows;
        for (size_t row = 0; row < scale; ++row)
            rows.push_back(&samples[row * count * scale]);
        average_rows(rows, count, means.data());
        for (size_t x = 0; x < count; ++x) {
            size_t sum = 0;
            for (size_t i = 0; i < scale * scale; ++i)
                sum += rows[i / scale][x * scale + i % scale];
            ASSERT_EQ(means[x], sum / (scale * scale)) << "scale " << scale << ", sample " << x;
        }
    }
}

} // namespace rip
