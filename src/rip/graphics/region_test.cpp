// Regions against plain sets of pixels.
#include "rip/graphics/graphicstest.h"

#include <random>
#include <set>
#include <utility>

namespace rip {
namespace {

using pixels = std::set<std::pair<int, int>>; // y, x

// Each test starts the generator from the same seed, so a failure comes back with the same shapes.
// expectCanonical checks what read can't show, since differently cut bands can give equal sets.
struct Region : GraphicsTest {
    std::mt19937 random{7};

    int number(int n) { return static_cast<int>(random() % static_cast<unsigned>(n)); }

    // Few columns and rows, so that spans often touch and bands often repeat.
    pixels randomPixels() {
        // No coordinate exceeds 9 + 5 - 1 = 13, and with 0 boxes the set stays empty, so empty
        // operands occur too.
        pixels set;
        const int boxes = number(6);
        for (int i = 0; i < boxes; ++i) {
            const int x0 = number(10), y0 = number(10), w = 1 + number(5), h = 1 + number(5);
            for (int y = y0; y < y0 + h; ++y)
                for (int x = x0; x < x0 + w; ++x)
                    set.emplace(y, x);
        }
        return set;
    }

    // Unites one-pixel regions row by row, from left to right. Each owned sum has a reference of
    // its own, so both operands are released at once; the caller releases the last sum.
    region* make(const pixels& set) {
        region* r = region_empty(ctx);
        for (auto [y, x] : set) {
            region* pixel = region_new_rect(ctx, x, y, x + 1, y + 1);
            region* sum = region_union(ctx, r, pixel, region_result::owned);
            ps_unref(ctx, pixel);
            ps_unref(ctx, r);
            r = sum;
        }
        return r;
    }

    static pixels read(const region* r) {
        pixels set;
        for (int32_t i = 0; i < r->band_count(); ++i)
            for (int32_t y = r->rows[i].y; y < r->rows[i + 1].y; ++y)
                for (size_t k = 0; k < r->band(i).size(); k += 2)
                    for (int32_t x = r->band(i)[k]; x < r->band(i)[k + 1]; ++x)
                        set.emplace(y, x);
        return set;
    }

    // What every user relies on: no span touches the next, no band repeats the one before, no gap at the ends, exact
    // box.
    static void expectCanonical(const region* r) {
        const pixels set = read(r);
        ASSERT_EQ(r->empty(), set.empty());
        if (set.empty())
            return;
        int x0 = 1000, x1 = -1000;
        for (auto [y, x] : set)
            x0 = std::min(x0, x), x1 = std::max(x1, x + 1);
        EXPECT_EQ(std::tuple(r->x0, r->x1, r->y0, r->y1),
                  std::tuple(x0, x1, set.begin()->first, set.rbegin()->first + 1));
        bool single = true;
        for (int32_t i = 0; i < r->band_count(); ++i) {
            const auto xs = r->band(i);
            // Strictly rising values rule out empty spans and touching ones alike: 0 2 2 4 fails
            // at 2 < 2.
            for (size_t k = 1; k < xs.size(); ++k)
                EXPECT_LT(xs[k - 1], xs[k]);
            if (i > 0)
                EXPECT_FALSE(std::equal(xs.begin(), xs.end(), r->band(i - 1).begin(), r->band(i - 1).end()));
            // A gap between bands has no values, so it clears this flag too.
            single = single && xs.size() == 2;
        }
        EXPECT_EQ(r->one_span_per_band, single);
        EXPECT_EQ(r->single_rect, r->band_count() == 1 && r->x_count == 2);
        EXPECT_FALSE(r->band(0).empty());
        EXPECT_FALSE(r->band(r->band_count() - 1).empty());
    }
};

TEST_F(Region, operationsAreThoseOfSets) {
    for (int round = 0; round < 400; ++round) {
        const pixels a = randomPixels(), b = randomPixels(), c = randomPixels();
        region *ra = make(a), *rb = make(b), *rc = make(c);
        pixels both, either = a, less;
        either.insert(b.begin(), b.end());
        for (auto p : a)
            (b.count(p) ? both : less).insert(p);
        for (region_result kind : {region_result::owned, region_result::borrowed}) {
            // Braced initializers run in order, so the subtraction comes last. Its operands are
            // owned, which leaves it free to overwrite the scratch arrays of the two results
            // before it.
            const std::pair<region*, const pixels*> results[] = {{region_intersect(ctx, ra, rb, kind), &both},
                                                                 {region_union(ctx, ra, rb, kind), &either},
                                                                 {region_subtract(ctx, ra, rb, kind), &less}};
            if (kind == region_result::borrowed) { // only the last one still holds
                EXPECT_EQ(read(results[2].first), less);
                // Borrowed results carry no reference, so they must not reach the ps_unref below.
                continue;
            }
            for (auto [r, expected] : results) {
                EXPECT_EQ(read(r), *expected);
                expectCanonical(r);
                ps_unref(ctx, r);
            }
        }
        // Borrowed results may be combined: (a and b) without (a or c).
        region* left = region_intersect(ctx, ra, rb, region_result::borrowed);
        region* right = region_union(ctx, left, rc, region_result::borrowed);
        region* rest = region_subtract(ctx, right, left, region_result::borrowed);
        pixels only;
        // Uniting c with the intersection and then taking the intersection away leaves the pixels
        // of c outside it.
        for (auto p : c)
            if (!both.count(p))
                only.insert(p);
        EXPECT_EQ(read(rest), only);

        for (region* r : {ra, rb, rc})
            ps_unref(ctx, r);
    }
}

TEST_F(Region, sharedRegionsAreNeverMoved) {
    region* r = region_new_rect(ctx, 10, 20, 30, 40);
    // With a second reference, r may not be changed in place. The translation takes over one of
    // the two, and the other keeps r alive for the checks.
    ps_ref(r);
    region* moved = region_translate(ctx, r, 5, -3);
    ASSERT_NE(moved, r);
    EXPECT_EQ(r->x0, 10);
    // Spans and rows move with the box: 10 + 5 = 15, 20 - 3 = 17, and the terminator goes from 40
    // to 37.
    EXPECT_EQ(std::tuple(moved->x0, moved->xs[0], moved->y0, moved->rows[1].y), std::tuple(15, 15, 17, 37));
    // Here the only reference is handed over, so the same region comes back with it.
    EXPECT_EQ(region_translate(ctx, moved, 1, 0), moved);
    ps_unref(ctx, moved);
    ps_unref(ctx, r);
}

} // namespace
} // namespace rip
