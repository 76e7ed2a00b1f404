/*
 * Runs the tree beside a map of unmarked rectangles and a set of marked ids. Each round inserts
 * items, marks some by a search and removes a batch, and both sides must agree throughout.
 */
#include "rip/graphics/rtree.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>

namespace rip {
namespace {

TEST(RTree, findsAndRemovesWhatAPlainListWould) {
    std::mt19937 random(1);
    const auto some_rect = [&](uint32_t largest) {
        const auto x = int32_t(random() % 500), y = int32_t(random() % 500);
        return rtree_rect{x, y, x + int32_t(random() % largest), y + int32_t(random() % largest)};
    };
    rtree<int> tree;
    std::map<int, rtree_rect> unmarked;
    std::set<int> marked;
    for (int round = 0, next = 0; round < 60; ++round) {
        for (int i = 0; i < 100; ++i, ++next)
            tree.insert(unmarked[next] = some_rect(20), next);
        const rtree_rect wanted = some_rect(200);
        std::set<int> found, expected;
        const int32_t count = tree.search(wanted, [&](int item) { return found.insert(item).second; });
        std::erase_if(unmarked, [&](const auto& item) {
            return item.second.overlaps(wanted) && expected.insert(item.first).second;
        });
        ASSERT_EQ(found, expected);
        ASSERT_EQ(size_t(count), found.size());
        marked.merge(found);
        const size_t due = std::min<size_t>(marked.size(), 50);
        ASSERT_EQ(size_t(tree.remove_marked(50, [&](int item) { EXPECT_TRUE(marked.erase(item)); })), due);
    }
    // At most 50 of 100 new items leave per round, so at least 3000 remain, while two levels hold
    // no more than 20 * 20 = 400.
    EXPECT_GT(tree.levels(), 2);
    size_t seen = 0;
    tree.visit([&](int item) { seen += unmarked.contains(item); });
    EXPECT_EQ(seen, unmarked.size());
    // No rectangle reaches past 499 + 19 = 518, so this marks all that were still unmarked, and
    // the removal empties the tree.
    tree.search(rtree_rect_from_box(0, 0, 999, 999), [](int) { return true; });
    EXPECT_EQ(size_t(tree.remove_marked(INT32_MAX, [](int) {})), unmarked.size() + marked.size());
    EXPECT_EQ(tree.levels(), 1);
}

} // namespace
} // namespace rip
