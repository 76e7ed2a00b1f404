#include "app/renderqueue.h"

#include <gtest/gtest.h>

TEST(OverprintPreview, eachInkLetsThroughWhatItDoesNotCover) {
    CRenderedBuffer buffer;
    buffer.resize(4, 1, 4, 1);
    std::fill_n(buffer.plane(0), 4 * 4, 0);
    const uint8_t magenta[] = {0, 0, 128, 255}, spot[] = {0, 255, 128, 255};
    std::copy(std::begin(magenta), std::end(magenta), buffer.plane(1));
    std::copy(std::begin(spot), std::end(spot), buffer.plane(4));
    overprintSpot(buffer, 4, {0, 1, 0, 0.5f});
    const uint8_t expected[4][4] = {{0, 0, 0, 0}, {0, 255, 192, 255}, {0, 0, 0, 0}, {0, 128, 64, 128}};
    for (int plane = 0; plane < 4; ++plane) {
        for (int x = 0; x < 4; ++x)
            EXPECT_EQ(buffer.plane(plane)[x], expected[plane][x]) << plane << ' ' << x;
    }
}
