/*
 * Writes regions to raw bytes with put_region, reads them back with get_region at another place,
 * and checks the size, the rule and each row and x.
 */
#include "rip/displaylist/records.h"
#include "rip/graphics/graphicstest.h"
#include "rip/graphics/region.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace rip {
namespace {

using Shapes = GraphicsTest;

// A list keeps a region in few bytes, whatever its size and place, and gives it back moved.
TEST_F(Shapes, regionsComeBackFromTheirBytes) {
    // The spans of x differ on purpose in size: 255 in the first case, 256 in the second, and
    // 2,200,000,000 in the last, more than an int32_t can hold.
    const struct {
        // The second number of a row is an index into xs: row 5 has -3 and 252. The last row's
        // index equals the number of xs, so it has none.
        std::vector<region_row> rows;
        std::vector<int32_t> xs;
        size_t most_bytes;
    } cases[] = {
        {{{5, 0}, {6, 2}, {7, 6}}, {-3, 252, -3, 0, 2, 9}, 32},
        {{{-300, 0}, {-200, 2}, {-150, 2}, {100, 4}}, {1000, 1256, 1001, 1002}, 44},
        {{{-70000, 0}, {0, 2}}, {0, 1}, 40},
        {{{0, 0}, {1, 2}}, {-1'100'000'000, 1'100'000'000}, 40},
    };
    for (const auto& c : cases) {
        const ps_owner given(ctx,
                             region_alloc(ctx, static_cast<int32_t>(c.rows.size()), static_cast<int32_t>(c.xs.size())));
        ASSERT_TRUE(given);
        std::ranges::copy(c.rows, given->rows);
        std::ranges::copy(c.xs, given->xs);
        given->rule = fill_rule::evenodd;
        region_update_bbox(given);
        // The extra word covers the remainder of the division: 30 bytes take 30 / 8 + 1 = 4 words.
        std::vector<uint64_t> bytes(region_bytes(given) / 8 + 1);
        EXPECT_LE(region_bytes(given), c.most_bytes) << c.rows[0].y;
        auto* const at = reinterpret_cast<uint8_t*>(bytes.data());
        put_region(at, given);
        const ps_owner read(ctx, get_region(ctx, at, 7, -2));
        ASSERT_TRUE(read);
        EXPECT_EQ(read->rule, fill_rule::evenodd);
        for (size_t i = 0; i < c.rows.size(); ++i)
            EXPECT_EQ(read->rows[i], (region_row{c.rows[i].y - 2, c.rows[i].first})) << i;
        for (size_t i = 0; i < c.xs.size(); ++i)
            EXPECT_EQ(read->xs[i], c.xs[i] + 7) << i;
    }
}

} // namespace
} // namespace rip
