#include "rip/displaylist/groups.h"
#include "rip/graphics/graphicstest.h"

#include <gtest/gtest.h>

#include <string>
#include <type_traits>

namespace rip {
namespace {

class Groups : public testing::Test {
protected:
    template<control code> void tell(std::remove_const_t<control_record<code>> record) {
        groups.follow({code, &record, sizeof record});
    }
    uint32_t begin(int32_t flags = 0) {
        const uint32_t number = groups.next_number();
        tell<control::group_begin>({.flags = flags});
        return number;
    }
    void addMark(dl_rows rows) { groups.add_mark({0, 1, rows.y0, rows.y1}); }
    void seeThrough(int32_t mask) {
        tr_params params;
        params.soft_mask = mask;
        tell<control::transparency_params>(params);
    }
    std::string rowsOf(uint32_t group) const {
        const dl_rows rows = groups.rows_that_need(group);
        return rows.y0 > rows.y1 ? "none" : std::to_string(rows.y0) + "-" + std::to_string(rows.y1);
    }

    recorded_groups groups;
};

// A renderer needn't make its mask anew for marks behind the group in which it made it.
TEST_F(Groups, aMaskCountsForMarksBehindTheGroupThatHoldsIt) {
    begin(); // the page's own
    const uint32_t outer = begin();
    const uint32_t unused = begin(tr_group_softmask);
    addMark({0, 90});
    tell<control::group_end>(1);
    const uint32_t mask = begin(tr_group_softmask);
    addMark({0, 90});
    tell<control::group_end>(2);
    seeThrough(2);
    addMark({10, 20});
    EXPECT_EQ(rowsOf(mask), "10-20");
    tell<control::group_end>(no_mask);
    EXPECT_EQ(rowsOf(outer), "10-20");
    seeThrough(2);
    addMark({50, 60});
    EXPECT_EQ(rowsOf(mask), "10-60");
    EXPECT_EQ(rowsOf(outer), "10-60");
    EXPECT_EQ(rowsOf(unused), "none");
}

// A mask may be forgotten where a group begins behind the last mark that is seen through it. That mark may be a group.
TEST_F(Groups, aMaskIsOverBehindItsLastMark) {
    begin(); // the page's own
    const uint32_t mask = begin(tr_group_softmask);
    tell<control::group_end>(1);
    seeThrough(1);
    const uint32_t masked = begin();
    const uint32_t within = begin();
    tell<control::group_end>(no_mask);
    tell<control::group_end>(no_mask);
    const uint32_t behind = begin();
    EXPECT_FALSE(groups.is_mask_over(mask, masked));
    EXPECT_FALSE(groups.is_mask_over(mask, within));
    EXPECT_TRUE(groups.is_mask_over(mask, behind));
}

using PageSquares = GraphicsTest;

// The squares have three pixels on each side. Marks beyond the page may be seen in those at its edge.
TEST_F(PageSquares, haveThePixelsOfWhatTheyMeet) {
    const pixel_box page{0, 190, 0, 30};
    page_squares squares, others;
    squares.add(page, {4, 5, 5, 7});
    squares.add(page, {5, 5, 0, 30}); // has no pixels
    others.add(page, {17, 999, 0, 1});
    others.add(page, {-99, -98, -99, -98});
    packed_squares packed;
    for (const page_squares& part : {squares, page_squares(), others})
        packed.join(part);
    squares.join(others);
    for (const page_squares& all : {squares, packed.unpacked()}) {
        const ps_owner pixels(ctx, all.pixels(ctx, page, {1, 20, 1, 8}));
        ASSERT_TRUE(pixels);
        EXPECT_EQ(picture(pixels, 24, 9), "........................\n"
                                          "...###..................\n"
                                          "...###..................\n"
                                          "...###..................\n"
                                          "...###..................\n"
                                          "...###..................\n"
                                          ".##............#####....\n"
                                          ".##............#####....\n"
                                          "........................\n");
    }
}

} // namespace
} // namespace rip
