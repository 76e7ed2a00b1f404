/*
 * Checks how screen cells are fitted to device pixels, and how the tiles for them are addressed
 * and turned into rows of bits. The fixture lends the graphics state a page just long enough to
 * fit one entry, so limits that a test sets in the page or the parameters hold for its later fits
 * too. The tile tests need no page: they make a tile and ask it for places or rows.
 */
#include "rip/colour/screens.h"
#include "rip/graphics/graphicstest.h"
#include "rip/graphics/pagerecord.h"

#include <cmath>
#include <array>
#include <set>

namespace rip {
namespace {

struct ScreensTest : GraphicsTest {
    page_params page;

    halftone_entry fit(float frequency, float angle, float resolution, bool accurate = false, float rows_per_inch = 0) {
        page.resolution[0] = resolution;
        page.resolution[1] = rows_per_inch > 0 ? rows_per_inch : resolution;
        ctx->gs->page_device = &page;
        ctx->params.oversample_screens = 4;
        halftone_entry entry{};
        entry.requested_frequency = frequency;
        entry.requested_angle = angle;
        entry.accurate = accurate;
        screen_fit_cell(ctx, entry);
        // The page is a member of this fixture, which is destroyed before its base class, so the
        // graphics state must not keep the pointer.
        ctx->gs->page_device = nullptr;
        return entry;
    }
};

TEST_F(ScreensTest, CellsOnTheDeviceGrid) {
    const halftone_entry diagonal = fit(60, 45, 600);
    EXPECT_EQ(diagonal.px, 7);
    EXPECT_EQ(diagonal.py, 7);
    // A cell side is 600 / 60 = 10 pixels, or 7.07 along both axes at 45 degrees. Rounded to (7,
    // 7), it is 9.9 pixels long, and 600 / 9.9 gives 60.6.
    EXPECT_NEAR(diagonal.frequency, 60.6, 0.05);
    const halftone_entry straight = fit(60, 0, 600);
    EXPECT_EQ(straight.px, 10);
    EXPECT_EQ(straight.py, 0);
    EXPECT_FLOAT_EQ(straight.frequency, 60);
    EXPECT_NEAR(fit(60, -30, 600).angle, 330, 2);
    const halftone_entry oblong = fit(45, 45, 600, false, 300);
    // With twice as many pixels per inch across as down, a 45 degree vector needs twice the pixel
    // count in x.
    EXPECT_EQ(oblong.px, 2 * oblong.py);
    EXPECT_FLOAT_EQ(oblong.angle, 45);
    // Several cells together come closer, so accurate screens take as many as they need.
    EXPECT_GT(std::fabs(fit(85, 20, 600).angle - 20), 1);
    const halftone_entry accurate = fit(85, 20, 600, true);
    EXPECT_NEAR(accurate.angle, 20, 0.05);
    EXPECT_NEAR(accurate.frequency, 85, 0.1);
}

TEST_F(ScreensTest, CellsAreDoubledWithinTheLimit) {
    page.super_cell_limit = 1000;
    ctx->params.max_super_screen = 1000;
    EXPECT_EQ(fit(60, 45, 600).cells, 2);
    ctx->params.max_screen_item = 200; // One cell takes 196 pixels.
    EXPECT_EQ(fit(60, 45, 600).cells, 1);
}

// A job that asks for huge cells would take gigabytes and minutes.
TEST_F(ScreensTest, OneScreenTakesNoMoreThanAllTogetherMay) {
    ctx->params.max_screen_item = INT32_MAX;
    const halftone_entry coarse = fit(0.1F, 45, 2400);
    // The cross product of the vectors is the cell's area in pixels. Unlimited, a side of 2400 /
    // 0.1 = 24000 pixels would make that 576 million.
    EXPECT_LE(coarse.px * coarse.qy - coarse.qx * coarse.py, 1 << 20);
}

// The page is covered without gaps, and the pattern repeats by both vectors.
TEST_F(ScreensTest, BricksFollowTheLattice) {
    for (const auto& [px, py, qx, qy] : {std::array{10, 3, -3, 10}, {7, 7, -7, 7}, {10, 0, 0, 8}, {14, 6, -6, 14}}) {
        const auto tile = screen_new_tile(1, px, py, qx, qy);
        const auto place = [&tile](int32_t x, int32_t y) {
            int32_t column, row;
            tile->locate(x, y, column, row);
            return std::pair(column, row);
        };
        std::set<std::pair<int32_t, int32_t>> places;
        // Starting below zero also tests coordinates where division that rounds toward zero would
        // break the repeat.
        for (int32_t y = -20; y < 20; ++y)
            for (int32_t x = -20; x < 20; ++x) {
                places.insert(place(x, y));
                EXPECT_EQ(place(x + px, y + py), place(x, y));
                EXPECT_EQ(place(x + qx, y + qy), place(x, y));
            }
        EXPECT_EQ(places.size(), static_cast<size_t>(px * qy - py * qx));
        EXPECT_EQ(tile->thresholds.size(), places.size());
    }
}

TEST_F(ScreensTest, LevelsTakeWholeWords) {
    halftone_tile tile;
    tile.width = 5;
    tile.height = 1;
    tile.row_words = 2;
    tile.thresholds = {1, 100, 128, 200, 255};
    // At level 128 the thresholds 1, 100 and 128 are reached, which sets bits 0 to 2. The pattern
    // starts again at bit 5, so ten bits read 0x07 + 0xE0 = 0xE7.
    EXPECT_EQ(tile.level_row(128, 0)[0] & 0x3FF, 0x0E7U);
    EXPECT_EQ(tile.level_row(0, 0)[1], 0U);
    EXPECT_EQ(tile.level_row(255, 0)[0], ~uint64_t{0});
}

} // namespace
} // namespace rip
