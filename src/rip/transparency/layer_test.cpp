/*
 * Checks what tiles hold when they are made, how they change between even and ordinary, how much
 * memory they take, and how a group sees a page through the group between them. The tests go
 * through the same calls as a painter would: make a tile or an even pixel, set its colours, then
 * look it up again. The expected numbers rest on tiles of 256 columns.
 */
#include "rip/transparency/layer.h"

#include <gtest/gtest.h>

namespace rip {
namespace {

// The box begins left of 0, and begins and ends inside a tile.
constexpr pixel_box layer_box{-10, 600, 5, 9};

TEST(TiledLayer, hasCleanTilesOnlyWhereMarksAre) {
    std::vector<level_buffer> spare(1);
    // The layer has 4 columns and 4 rows, so it needs 17 parts of 3 planes, or 17 * 768 = 13056
    // values. This buffer is therefore taken as it is, and its old values would show in any plane
    // that isn't set.
    spare[0].need(100000);
    std::fill_n(spare[0].values.get(), spare[0].size, uint16_t{0xABCD}); // what an earlier group has left
    tiled_layer layer(layer_box, 1, nullptr, true, spare);
    // Column 0 begins a tile, so the run is cut into 3 pixels from -3 and 2 from 0.
    each_tile_run(-3, 2,
                  [&](int32_t x, int32_t count) { std::fill_n(layer.make_opaque(x, 6, count).colour(0), count, 7); });
    layer.make(599, 8);

    std::vector<int32_t> places;
    for (const auto [x, y, count] : layer.tiles()) {
        places.insert(places.end(), {x, y, count});
        const layer_pixels at = layer.find(x, y);
        for (int32_t i = 0; i < count; ++i) {
            const bool marked = x + i >= -3 && x + i < 2;
            ASSERT_EQ(at.colour(0)[i], marked ? 7 : 0) << x + i;
            ASSERT_EQ(at.alpha()[i], marked ? blend_one : 0) << x + i;
            ASSERT_EQ(layer.shape(at)[i], marked ? blend_one : 0) << x + i;
        }
    }
    EXPECT_EQ(places, (std::vector<int32_t>{-10, 6, 10, 0, 6, 256, 512, 8, 88}));
    EXPECT_FALSE(layer.find(256, 6));
}

TEST(TiledLayer, onePixelStandsForAllUntilOneDiffers) {
    std::vector<level_buffer> spare;
    tiled_layer layer(layer_box, 1, nullptr, false, spare);
    EXPECT_FALSE(layer.make_even(0, 6, 255, true)); // One pixel would keep what it was.
    const layer_pixels all = layer.make_even(0, 6, 256, false);
    ASSERT_TRUE(all);
    EXPECT_EQ(*all.alpha(), 0);
    *all.colour(0) = 7;
    EXPECT_TRUE(layer.find_even(255, 6));
    *layer.make(100, 6).colour(0) = 8;
    // Nobody compares the pixels of an ordinary tile, so it only becomes even again when a run
    // hides all of it.
    EXPECT_FALSE(layer.make_even(0, 6, 256, false));
    for (int32_t x = 0; x < 256; ++x)
        ASSERT_EQ(*layer.find(x, 6).colour(0), x == 100 ? 8 : 7) << x;
    EXPECT_TRUE(layer.make_even(0, 6, 256, true));
}

// Groups that are nested deeply are mostly plain areas.
TEST(TiledLayer, evenTilesTakeTheMemoryOfOne) {
    std::vector<level_buffer> spare;
    constexpr int32_t rows = 700;
    tiled_layer layer({0, 256, 0, rows}, 1, nullptr, false, spare);
    for (int32_t y = 0; y < rows; ++y)
        *layer.make_even(0, y, 256, false).colour(0) = static_cast<uint16_t>(y);
    // The 700 pixels fit into 3 shared parts of 1024 bytes. With 12 bytes for each tile in the
    // list that makes 11472, against a limit of 22400.
    EXPECT_LT(layer.used_bytes(), size_t{rows} * 256 / 8);
    // Every second tile moves out of its shared part; the pixels of its neighbours there must stay
    // as they are.
    for (int32_t y = 0; y < rows; y += 2)
        *layer.make(100, y).colour(0) = 9999;
    for (int32_t y = 0; y < rows; ++y)
        for (const int32_t x : {0, 100, 255})
            ASSERT_EQ(*layer.find(x, y).colour(0), x == 100 && y % 2 == 0 ? 9999 : y) << x << ' ' << y;
}

TEST(TiledLayer, seesItsBackdropThroughAGroupWithoutMarks) {
    std::vector<level_buffer> spare;
    tiled_layer page(layer_box, 1, nullptr, false, spare);
    tiled_layer between(layer_box, 1, &page, false, spare);
    tiled_layer group({290, 600, 5, 9}, 1, &between, false, spare);
    for (const int32_t y : {6, 7})
        *page.make_opaque(300, y, 1).colour(0) = 1234;
    group.make(310, 6); // One tile is made before the group sees the backdrop, and one after.
    // Row 6 has a tile already, so the backdrop is blended into it; row 7 has none, and its tile
    // later starts as a copy of the backdrop. Both ways must give the same pixels.
    group.see_backdrop(6);
    group.see_backdrop(7);
    group.make(310, 7);
    for (const int32_t y : {6, 7}) {
        const layer_pixels at = group.find(300, y);
        EXPECT_EQ(*at.colour(0), 1234) << y;
        EXPECT_EQ(*at.alpha(), blend_one) << y;
        EXPECT_EQ(at.alpha()[1], 0) << y;
        EXPECT_EQ(*group.group_alpha(at, y), 0) << y;
    }
    EXPECT_FALSE(group.backdrop(300, 8));
    EXPECT_FALSE(group.group_alpha(group.make(300, 8), 8)); // Another mark may decide that for this row.
}

} // namespace
} // namespace rip
