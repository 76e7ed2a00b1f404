// Changes of whole paths, judged by the pixels that they fill.
#include "rip/graphics/curve.h"
#include "rip/graphics/graphicstest.h"
#include "rip/graphics/upathcache.h"

#include <random>

namespace rip {
namespace {

// The tests run path functions on small shapes that build makes from text, and mostly judge the
// outcome by comparing the regions filled before and after. Randomly drawn shapes are used where a
// rule must hold for shapes of many kinds, plain ones where the exact slots matter. Regions are
// counted, so a test gives back with ps_unref what it got from regionOf and the region functions,
// or holds it in a ps_owner. A new build replaces the current path, so whatever is still needed
// from the old one must be taken first.
struct Path : GraphicsTest {
    // The seed is fixed, so a round that fails will fail again in the next run.
    std::mt19937 random{11};
    // Odd fractions: no edge runs exactly through the centres of pixels.
    std::string place(int range) {
        // With a range of 90 the numbers run from -30 to just below 60. That is well past both
        // sides of the boxes used here, so outlines leave and come back often.
        return std::to_string(static_cast<double>(random() % 1000003) * range / 1000003 - range / 3.0);
    }
    void buildRandom() {
        std::string text;
        // This gives one to three subpaths of two to six segments, and about one segment in three
        // is a curve.
        for (unsigned s = 0, n = 1 + random() % 3; s < n; ++s) {
            text += " m " + place(90) + " " + place(90);
            for (unsigned i = 0, m = 2 + random() % 5; i < m; ++i) {
                const int points = random() % 3 ? 1 : 3;
                text += points == 1 ? " l" : " c";
                for (int k = 0; k < 2 * points; ++k)
                    text += " " + place(90);
            }
            // About half of the subpaths stay open, so the line that a fill adds to close them is
            // tested too.
            text += random() % 2 ? " h" : "";
        }
        build(text);
    }
};

TEST_F(Path, cutToABoxFillsTheSameInsideIt) {
    for (int round = 0; round < 300; ++round) {
        buildRandom();
        // Any detail above 1 makes path_clip_to_box halve curves at the edge, and 1.01 does so
        // while leaving the flatness nearly as it was. Odd rounds thus test the halving and even
        // rounds the plain lines.
        const bool halvesCurves = round % 2;
        const float detail = halvesCurves ? 1.01F : 1;
        const ps_owner cut = path_clip_to_box(ctx, ctx->gs->path, {5, 25, 8, 28}, true, detail);
        ASSERT_TRUE(cut);
        for (uint32_t i = 0; i < cut->count; ++i) {
            const path_slot& s = cut->slots[i];
            // The cut leaves a margin of 2 around the box, so x may run from 3 to 27 and y from 6
            // to 30. A break is skipped because path_builder::begin appends its slot without
            // filling it in.
            if (cut->ops[i] != path_op::move)
                ASSERT_TRUE(s.x0 >= 3 && s.x0 <= 27 && s.y1 >= 6 && s.y1 <= 30);
        }
        // The order differs from that of device_box: here both minimums come first, then both
        // maximums.
        region* box = region_new_rect(ctx, 5, 8, 25, 28);
        // The lines that the cut adds along the edges must keep the winding number as well as its
        // parity, so both rules are tried.
        for (fill_rule rule : {fill_rule::nonzero, fill_rule::evenodd}) {
            region *a = regionOf(ctx->gs->path, rule), *b = regionOf(cut, rule);
            region* inside_a = region_intersect(ctx, a, box, region_result::owned);
            region* inside_b = region_intersect(ctx, b, box, region_result::owned);
            // A line that is cut is computed anew: one pixel may fall on its other side. The halves of a curve have
            // many.
            const int32_t most = halvesCurves ? 12 : 2;
            // Lost and added pixels are counted apart. Both regions were narrowed to the box
            // before, since outside it the cut path may fill what it likes.
            region* less = region_subtract(ctx, inside_a, inside_b, region_result::owned);
            region* more = region_subtract(ctx, inside_b, inside_a, region_result::owned);
            EXPECT_TRUE(less->x_count <= most && more->x_count <= most)
                << picture(inside_a, 30, 30) << picture(inside_b, 30, 30);
            for (region* r : {a, b, inside_a, inside_b, less, more})
                ps_unref(ctx, r);
        }
        ps_unref(ctx, box);
    }
}

// Written documents are enlarged, and lines in place of curves would show.
TEST_F(Path, cutToABoxKeepsTheCurvesInsideIt) {
    build("m 10 10 c 10 20 20 20 10 10 h m 10 10 l 90 90");
    const ps_owner cut = path_clip_to_box(ctx, ctx->gs->path, {5, 25, 5, 25}, false);
    ASSERT_TRUE(cut);
    // The curve takes two slots, hence two ops. The close after it has no length but is kept, and
    // no break follows, because a close already lets the next subpath begin. The last line is cut
    // at (27, 27).
    EXPECT_EQ(std::vector(cut->ops, cut->ops + cut->count),
              (std::vector{path_op::curve, path_op::curve, path_op::close, path_op::line}));
}

// As fine lines, a few kilobytes of such curves became gigabytes.
TEST_F(Path, curvesThatLeaveTheBoxTakeLittleRoom) {
    build("m 0 0 c 1e7 0 0 1e7 600 600 c -1e7 0 0 1e7 0 0");
    const ps_owner cut = path_clip_to_box(ctx, ctx->gs->path, {-1e5, 1e5, -1e5, 1e5}, false, 16);
    ASSERT_TRUE(cut);
    // Halving finds the part near the start that fits. Up to t = 1/256 the first curve reaches x =
    // 116,000, which is too far, but up to t = 1/512 it ends near 58,400, so the ninth halving
    // keeps it as a curve.
    EXPECT_EQ(cut->ops[0], path_op::curve);
    EXPECT_LT(cut->count, 200U);
}

TEST_F(Path, aQuadrilateralEnclosesAllSubpathsOrNone) {
    const ps_owner quad = path_seg_alloc(ctx, 10, 10, 30, 30);
    build("m 11 11 l 20 11 l 15 20 m 20 20 l 30 20 l 25 30");
    // The second triangle touches the edges x = 30 and y = 30: points on the edge count as
    // enclosed.
    EXPECT_TRUE(quad_encloses(*quad, *ctx->gs->path));
    // Only one point of the second subpath has moved, from x = 30 to 31, so a check that stopped
    // after the first subpath would miss it.
    build("m 11 11 l 20 11 l 15 20 m 20 20 l 31 20 l 25 30");
    EXPECT_FALSE(quad_encloses(*quad, *ctx->gs->path));
}

// The upper corner of this shape reaches a little into a row, next to the edge of the rectangle.
TEST_F(Path, clipsInClipsAddNoPixels) {
    const ps_owner outer(ctx, region_new_rect(ctx, 10, 10, 12, 14));
    outer->rule = fill_rule::any;
    // path_of_region takes over a reference, so it gets one of its own here and `outer` stays
    // usable for the comparison below.
    const ps_owner clip = path_of_region(ctx, region_share(ctx, outer));
    for (int shift = 0; shift < 20; ++shift) {
        ASSERT_EQ(gs_clip_set_path(ctx, clip, fill_rule::nonzero), rip_status::ok);
        const std::string right = std::to_string(11.98 + shift * 0.001);
        build("m 10.95 11.2 l 11.95 11.4 l " + right + " 13.0126 l 10.98 12.8 h");
        ASSERT_EQ(gs_clip(ctx, fill_rule::nonzero), rip_status::ok);
        // What is left after taking the outer region away are pixels that the inner clip has
        // added, and there must be none.
        const ps_owner added(ctx, region_subtract(ctx, ctx->gs->clip->region, outer, region_result::owned));
        EXPECT_TRUE(added->empty()) << right;
    }
}

// Text becomes a path letter by letter, and a page may have a hundred thousand of them.
TEST_F(Path, growsWithoutBeingCopiedForEachAppendedPart) {
    build("m 1 1 l 9 1 l 9 9 h");
    const ps_owner part = path_copy(ctx, ctx->gs->path, false), whole = path_copy(ctx, part, false);
    int copies = 0;
    for (int i = 0; i < 20'000; ++i) {
        const uint32_t before = whole->capacity;
        ASSERT_EQ(path_append(ctx, whole, part), rip_status::ok);
        // A new capacity means that the slots have moved to a larger block. The appended parts
        // come to at least 60,000 slots, so fewer than 100 moves are possible only if the room
        // grows by much more than one part at a time.
        copies += whole->capacity != before;
    }
    EXPECT_LT(copies, 100);
}

TEST_F(Path, reversedTwiceIsItself) {
    for (int round = 0; round < 200; ++round) {
        buildRandom();
        rip_path* path = ctx->gs->path;
        region* before = regionOf(path, fill_rule::nonzero);
        // Reversing works in place, so it is done on a copy, and the current path stays as it was
        // built.
        const ps_owner twice = path_copy(ctx, path, false);
        ASSERT_EQ(path_reverse(ctx, twice), rip_status::ok);
        region* once = regionOf(twice, fill_rule::nonzero);
        // Going round the other way changes the sign of the winding number but not whether it is
        // zero, so even a single reversal must fill the same pixels.
        EXPECT_TRUE(region_equal(before, once));
        ASSERT_EQ(path_reverse(ctx, twice), rip_status::ok);
        region* after = regionOf(twice, fill_rule::nonzero);
        EXPECT_TRUE(region_equal(before, after));
        for (region* r : {before, once, after})
            ps_unref(ctx, r);
    }
}

// Strokes of a clip that is made of pixels depend on this: no line may run through the region.
TEST_F(Path, aRegionBecomesItsOutline) {
    const auto outline = [this](region* shape) {
        ps_owner path = path_new(ctx, 0);
        // The path takes over the caller's reference to the region. The lambda returns a plain
        // pointer to the current path, which is good only until that is replaced.
        path->region = shape;
        EXPECT_EQ(path_set_current(ctx, std::move(path)), rip_status::ok);
        EXPECT_EQ(path_from_region(ctx), rip_status::ok);
        return ctx->gs->path;
    };
    build("m 0 0 l 2 0 l 2 5 l 6 5 l 6 9 l 0 9 h");
    EXPECT_EQ(outline(regionOf(ctx->gs->path, fill_rule::nonzero))->count, 6U); // an L has six sides
    for (int round = 0; round < 200; ++round) {
        buildRandom();
        region* shape = regionOf(ctx->gs->path, fill_rule::evenodd);
        // The path gets a copy, so that `shape` stays here for the comparison, whatever becomes of
        // the region when the outline is made.
        rip_path* path = outline(region_copy(ctx, shape));
        // Holes must run against the outer contour for the nonzero rule to leave them empty. Under
        // the even-odd rule alone, a wrong direction would go unnoticed.
        for (fill_rule rule : {fill_rule::nonzero, fill_rule::evenodd}) {
            region* again = regionOf(path, rule);
            EXPECT_TRUE(region_equal(again, shape)) << picture(shape, 90, 90) << picture(again, 90, 90);
            ps_unref(ctx, again);
        }
        ps_unref(ctx, shape);
    }
}

TEST_F(Path, anArchCrossesAWindowTwice) {
    const cubic arch{{0, 0}, {0, 4000}, {900, 4000}, {900, 0}};
    // Here y is 12000 t (1 - t), which peaks at 3000. It lies between 1000 and 2000 for t from
    // about 0.092 to 0.211 on the way up, and from about 0.789 to 0.908 on the way down.
    const curve_intervals inside = curve_window_params(arch, {1000, 2000});
    ASSERT_EQ(inside.count, 2);
    const cubic rising = curve_subdivide(arch, inside.part[0].t0, inside.part[0].t1);
    EXPECT_NEAR(rising.p0.y, 1000, 25);
    EXPECT_NEAR(rising.p3.y, 2000, 25);
    EXPECT_EQ(curve_segment_count(arch, 0.2F), 100);
    // Evenly spaced control points on a straight line need no more than one segment.
    EXPECT_EQ(curve_segment_count({{0, 0}, {1, 1}, {2, 2}, {3, 3}}, 0.2F), 1);
}

TEST_F(Path, curvesThatReachFarAwayAreSmoothWhereTheyBend) {
    // Both directions are tried, because the bend lies near one end and the far reach near the
    // other.
    constexpr cubic far{{408, 143}, {387, 452}, {-4309, 655}, {-12929, 750}}, back{far.p3, far.c2, far.c1, far.p0};
    constexpr float flatness = 1, step = 1e-4F;
    for (const cubic& curve : {far, back}) {
        float farthest = 0;
        // This takes the middle of a line, where it tends to be farthest from the curve, and
        // searches 10,000 points of the curve for the nearest one.
        const auto measure = [&](device_point from, device_point to) {
            const device_point middle{(from.x + to.x) / 2, (from.y + to.y) / 2};
            float nearest = 1e6F;
            for (float t = 0; t < 1; t += step) {
                // The part from t to 1 starts at the curve's point for t.
                const device_point p = curve_subdivide(curve, t, 1).p0;
                nearest = std::min(nearest, std::hypot(p.x - middle.x, p.y - middle.y));
            }
            if (middle.x > 0) // The points that are measured lie too far apart elsewhere.
                farthest = std::max(farthest, nearest);
            return true;
        };
        EXPECT_TRUE(curve_flatten(curve, flatness, measure));
        EXPECT_LE(farthest, 2 * flatness);
    }
}

TEST_F(Path, cachedRegionsMoveWithTheirPath) {
    system.max_upath_cache = 10000;
    ctx->params.max_upath_item = 1000;
    build("m 0 0 l 6 0 l 3 6 h");
    region* made = regionOf(ctx->gs->path, fill_rule::nonzero);
    path_region_cache_store(ctx, ctx->gs->path, made);
    gs_translate_device(ctx, 10.3F, 2);
    // The path now lies 10 pixels further right rather than 10.3, so the cached region fits after
    // a move by whole pixels.
    ctx->gs->ctm.tx = 10; // as user paths have it
    build("m 0 0 l 6 0 l 3 6 h");
    region* found = path_region_cache_lookup(ctx, ctx->gs->path, fill_rule::nonzero);
    ASSERT_NE(found, nullptr);
    EXPECT_EQ(found->x0, made->x0 + 10);
    EXPECT_EQ(found->y0, made->y0 + 2);
    // The region was made by the nonzero rule, and it must not be handed out for the other one.
    EXPECT_EQ(path_region_cache_lookup(ctx, ctx->gs->path, fill_rule::evenodd), nullptr);
    ps_unref(ctx, made);
    // The lookup gave a reference of its own, besides that of `made`.
    ps_unref(ctx, found);
}

} // namespace
} // namespace rip
