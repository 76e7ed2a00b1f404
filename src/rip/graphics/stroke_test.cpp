// Strokes against their plain meaning: all points within half a line width of the path, and its caps, joins and dashes.
#include "rip/graphics/stroke.h"

#include "rip/graphics/graphicstest.h"

#include <cmath>
#include <random>

namespace rip {
namespace {

struct Stroke : GraphicsTest {
    void style(float width, line_cap cap, line_join join, float miter = 10) {
        gstate* gs = ctx->gs;
        gs->half_line_width = width / 2;
        gs->miter_limit = miter;
        gs->paint_flags = (gs->paint_flags & ~(paint_line_cap | paint_line_join)) | static_cast<uint32_t>(cap) << 4 |
                          static_cast<uint32_t>(join) << 6;
        gs_stroke_margin(gs);
    }
    void dashes(std::initializer_list<float> lengths, float offset) {
        ps_array* array = ps_array_new(ctx, lengths.size(), 0);
        std::transform(lengths.begin(), lengths.end(), array->items, [](float v) { return ps_value::of_real(v); });
        ASSERT_EQ(gs_setdash(ctx, array, offset), rip_status::ok);
        ps_unref(ctx, array);
    }
    std::string paint(const std::string& path, int width, int height) {
        build(path);
        region* r = regionOf(ctx->gs->path, fill_rule::stroke);
        const std::string text = picture(r, width, height);
        ps_unref(ctx, r);
        return text;
    }
    // Compares the rows of the current path's stroke, from 0 to 200, with those that are drawn 25 at a time.
    bool isSameInStrips() {
        const ps_owner whole(ctx, regionOf(ctx->gs->path, fill_rule::stroke));
        bool same = true;
        for (int32_t first = 0; first < 200; first += 25) {
            const ps_owner strip(ctx, region_new_rect(ctx, 0, first, 64, first + 25));
            ps_owner<region*> drawn;
            same &= path_to_region(ctx, ctx->gs->path, fill_rule::stroke, nullptr, strip, drawn) == rip_status::ok;
            const ps_owner expected(ctx, region_intersect(ctx, whole, strip, region_result::owned));
            const ps_owner found(ctx, region_intersect(ctx, drawn, strip, region_result::owned));
            same &= region_equal(expected, found);
        }
        return same;
    }
};

double distance(double px, double py, const path_slot& s) {
    const double dx = s.x1 - s.x0, dy = s.y1 - s.y0, n = dx * dx + dy * dy;
    const double t = n == 0 ? 0 : std::clamp(((px - s.x0) * dx + (py - s.y0) * dy) / n, 0.0, 1.0);
    return std::hypot(px - s.x0 - t * dx, py - s.y0 - t * dy);
}

TEST_F(Stroke, withRoundPensCoversWhatLiesWithinHalfItsWidth) {
    std::mt19937 random(3);
    const auto place = [&random] { return std::to_string(8 + static_cast<double>(random() % 480) / 10); };
    for (int round = 0; round < 300; ++round) {
        const float width = 1 + static_cast<float>(random() % 120) / 10;
        style(width, line_cap::round, line_join::round);
        std::string text = "m " + place() + " " + place();
        for (unsigned i = 0, n = 1 + random() % 5; i < n; ++i)
            text += " l " + place() + " " + place();
        if (random() % 2)
            text += " h";
        build(text);
        region* r = regionOf(ctx->gs->path, fill_rule::stroke);
        const std::string painted = picture(r, 64, 64);
        ps_unref(ctx, r);
        int wrong = 0;
        for (int y = 0; y < 64; ++y)
            for (int x = 0; x < 64; ++x) {
                double near = 1000;
                for (const path_slot& slot : ctx->gs->path->all_slots())
                    near = std::min(near, distance(x + 0.5, y + 0.5, slot));
                const bool inside = painted[static_cast<size_t>((63 - y) * 65 + x)] == '#';
                // Pixels that the stroke only touches are painted, too.
                if (inside ? near > width / 2 + 1 : near < width / 2 - 0.3)
                    ++wrong;
            }
        ASSERT_EQ(wrong, 0) << text << " width " << width << "\n" << painted;
    }
}

TEST_F(Stroke, capsAndJoinsHaveTheirShapes) {
    const struct {
        line_cap cap;
        line_join join;
        float miter;
        const char* path;
        const char* pixels;
    } cases[] = {
        {line_cap::butt, line_join::miter, 10, "m 2 2 l 6 2", "........\n........\n..####..\n..####..\n........\n"},
        {line_cap::square, line_join::miter, 10, "m 2 2 l 6 2", "........\n........\n.######.\n.######.\n........\n"},
        // A right angle needs a limit of 1.4142.
        {line_cap::butt, line_join::miter, 1.415F, "m 0 1 l 7 1 l 7 5",
         "......##\n......##\n......##\n########\n########\n"},
        {line_cap::butt, line_join::miter, 1.414F, "m 0 2 l 6 2 l 6 5",
         ".....##.\n.....##.\n#######.\n#######.\n........\n"},
        // A closed path has corners everywhere.
        {line_cap::butt, line_join::miter, 10, "m 1 1 l 7 1 l 7 4 l 1 4 h",
         "########\n########\n##....##\n########\n########\n"},
        // Without length: a dot for round caps, else nothing.
        {line_cap::butt, line_join::miter, 10, "m 4 2 h", "........\n........\n........\n........\n........\n"},
        {line_cap::round, line_join::miter, 10, "m 4 2 h", "........\n........\n...##...\n...##...\n........\n"},
        // Closing twice doesn't add such a dot, but a moveto in between begins another subpath.
        {line_cap::round, line_join::bevel, 10, "m 1 2 l 3 2 h h",
         "........\n........\n.##.....\n.##.....\n........\n"},
        {line_cap::round, line_join::bevel, 10, "m 1 2 l 3 2 h m 6 2 h",
         "........\n........\n.##..##.\n.##..##.\n........\n"},
    };
    for (const auto& c : cases) {
        style(2, c.cap, c.join, c.miter);
        EXPECT_EQ(paint(c.path, 8, 5), c.pixels) << c.path;
    }
}

TEST_F(Stroke, thatReturnsToItsStartButForRoundingHasAPlainCornerThere) {
    for (const bool dashed : {false, true}) {
        style(4, line_cap::butt, line_join::miter);
        if (dashed)
            dashes({11, 3}, 5);
        const std::string path = "m 10.3 5.2 l 30.4 6.3 l 20.7 25.6 l ", exact = paint(path + "10.3 5.2 h", 40, 35);
        for (const char* end : {"10.301 5.2", "10.299 5.201", "10.3 5.198", "10.302 5.203"})
            EXPECT_EQ(paint(path + end + " h", 40, 35), exact) << end;
    }
}

// Its outline has level sides that may end before the middle of a row, or lie between two rows.
TEST_F(Stroke, thinnerThanAPixelKeepsItsLevelSides) {
    const struct {
        float width;
        const char* path;
        const char* top_and_bottom;
    } cases[] = {
        {0, "m 1 1 l 5 1 l 5 4 l 1 4 h", ".####.."}, // the corner lies on the edge of a pixel
        {0, "m 1.2 1.2 l 5.2 1.2 l 5.2 4.2 l 1.2 4.2 h", ".#####."},
        {0.2F, "m 1.2 1.2 l 5.2 1.2 l 5.2 4.2 l 1.2 4.2 h", ".#####."},
        {0.2F, "m 1.7 1.7 l 5.7 1.7 l 5.7 4.7 l 1.7 4.7 h", ".#####."},
    };
    for (const auto& c : cases) {
        style(c.width, line_cap::butt, line_join::miter);
        const std::string side = c.top_and_bottom, between = ".#...#.\n", empty = ".......\n";
        EXPECT_EQ(paint(c.path, 7, 6), empty + side + "\n" + between + between + side + "\n" + empty)
            << c.path << ", width " << c.width;
    }
}

TEST_F(Stroke, shorterThanThePixelsItSnapsToIsStillPainted) {
    style(3, line_cap::butt, line_join::miter);
    ctx->gs->paint_flags |= paint_stroke_adjust;
    for (const char* path : {"m 4 4 l 4.2 4.2", "m 4 4 l 4.2 4.2 l 4.1 4.3", "m 4 4 l 4.2 4 l 4.2 4.2 l 4 4.2 h"})
        EXPECT_NE(paint(path, 9, 9).find('#'), std::string::npos) << path;
}

TEST_F(Stroke, aWidePenIsNotTurnedWhereShortLinesSnap) {
    style(40, line_cap::butt, line_join::miter);
    for (const char* path : {"m 31.2 31 c 32 31.4 32 31.4 33.1 31", "m 31.2 31.2 l 32.1 31.6"}) {
        ctx->gs->paint_flags &= ~paint_stroke_adjust;
        const std::string plain = paint(path, 64, 64);
        ctx->gs->paint_flags |= paint_stroke_adjust;
        EXPECT_EQ(paint(path, 64, 64), plain) << path;
    }
}

TEST_F(Stroke, linesOfAnOvalPenStayAsWideUpToTheirCorners) {
    gs_set_ctm(ctx, {2, 0, 0, 0.5F, 0, 0});
    style(3, line_cap::butt, line_join::miter);
    ctx->gs->paint_flags |= paint_stroke_adjust;
    const std::string painted = paint("m 15 120 l 24 8 l 1 76", 60, 60);
    const auto height = [&painted](size_t x) {
        int count = 0;
        for (size_t row = 0; row < 60; ++row)
            count += painted[row * 61 + x] == '#';
        return count;
    };
    for (size_t x = 6; x < 26; ++x)
        EXPECT_NEAR(height(x), 4, 1) << "column " << x << "\n" << painted;
}

// With its own direction, so short a line would stand out beside the dashes like a cross.
TEST_F(Stroke, aDashedLineDoesNotShowAShortStartThatSnapsAway) {
    style(20, line_cap::butt, line_join::miter);
    ctx->gs->paint_flags |= paint_stroke_adjust;
    dashes({8, 2}, 0);
    EXPECT_EQ(paint("m 15 15 l 15 15.2 l 35 15.2", 40, 30), paint("m 15 15.2 l 35 15.2", 40, 30));
    EXPECT_NE(paint("m 15 15 l 15 15.2", 40, 30).find('#'), std::string::npos);
    style(20, line_cap::round, line_join::miter);
    EXPECT_NE(paint("m 15 15 l 15 15", 40, 30).find('#'), std::string::npos);
}

TEST_F(Stroke, sweepsBothSidesOfABendThatIsTighterThanThePen) {
    style(60, line_cap::butt, line_join::miter);
    for (const char* path : {"m 31 31 c 32 32 32 32 33 31", "m 33 31 c 32 32 32 32 31 31"}) {
        const std::string painted = paint(path, 64, 64);
        for (int row : {8, 55})
            EXPECT_EQ(painted.substr(static_cast<size_t>(row * 65 + 22), 20), std::string(20, '#')) << painted;
        EXPECT_EQ(painted.substr(32 * 65, 20), std::string(20, '.')) << painted;
    }
}

// The tips of this ellipse, where its two curves meet, are tighter than the pen.
TEST_F(Stroke, curvesThatLeadOnIntoEachOtherHaveNoCorner) {
    const std::string ellipse = "m 8 20 c 8 22 32 22 32 20 c 32 18 8 18 8 20 h";
    style(12, line_cap::butt, line_join::round);
    const std::string rounded = paint(ellipse, 40, 40);
    for (const line_join join : {line_join::miter, line_join::bevel}) {
        style(12, line_cap::butt, join);
        EXPECT_EQ(paint(ellipse, 40, 40), rounded);
    }
}

// The curve turns sharply just before it ends, so the straight pieces at its end go elsewhere than its tangent does.
TEST_F(Stroke, aMiterFollowsTheTangentOfACurve) {
    style(8, line_cap::butt, line_join::miter);
    for (const float flatness : {0.1F, 1.0F, 3.0F}) {
        ctx->gs->flatness = flatness;
        const std::string painted = paint("m 29 19 l 58 19 c 58 24 29 24 34 28 h", 70, 70);
        const auto isTouched = [&](size_t row) { return painted.substr(row * 71, 70).find('#') != std::string::npos; };
        EXPECT_TRUE(isTouched(27)) << flatness << "\n" << painted;
        EXPECT_FALSE(isTouched(24)) << flatness << "\n" << painted;
    }
}

// In a sharp corner, even a slight turn of the last straight piece would move the tip by many pixels.
TEST_F(Stroke, aSharpMiterIsAsLongHoweverCoarseItsCurveIs) {
    style(20, line_cap::butt, line_join::miter);
    ctx->gs->flatness = 0.01F;
    const char* const path = "m 24.4 78.3 c 42.7 70 42.2 114.2 46.6 99.5 l 36 115.3";
    const auto tip = [&] { return static_cast<int>(paint(path, 160, 150).rfind('#') / 161); };
    const int exact = tip();
    for (const float flatness : {0.1F, 0.2F, 0.4F, 0.8F}) {
        ctx->gs->flatness = flatness;
        EXPECT_NEAR(tip(), exact, 4) << flatness;
    }
}

// Dashes begin and end within the last straight piece of a curve, and have its corners all the same.
TEST_F(Stroke, theMiterOfADashFollowsTheTangentOfACurve) {
    style(8, line_cap::butt, line_join::miter);
    for (const float flatness : {0.1F, 1.0F, 3.0F}) {
        dashes({20, 20}, 28);
        ctx->gs->flatness = flatness;
        EXPECT_EQ(paint("m 29 19 l 58 19 c 58 24 29 24 34 28 h", 70, 70).find('#') / 71, 26U) << flatness;
        const std::string painted = paint("m 60 30 c 40 30 20 31 10 20 c 20 31 30 40 60 50", 70, 70);
        for (size_t row = 0; row < 70; ++row)
            EXPECT_EQ(painted.substr(row * 71, 7), ".......") << flatness << "\n" << painted;
    }
}

// Coarse pieces of the two flat curves lie on one line, which would be too sharp for a miter.
TEST_F(Stroke, flatteningCutsNoMiterOff) {
    style(8, line_cap::butt, line_join::miter);
    for (const float flatness : {0.1F, 1.0F, 3.0F}) {
        ctx->gs->flatness = flatness;
        const std::string painted = paint("m 85 20 c 80 20 60 21.6 50 20 c 60 18.4 80 20 85 20", 90, 40);
        EXPECT_EQ(painted[20 * 91 + 30], '#') << flatness << "\n" << painted; // The tip reaches 25 units out.
    }
}

TEST_F(Stroke, dashesRepeatAndMeetAtCorners) {
    style(1, line_cap::butt, line_join::miter);
    const struct {
        std::vector<float> lengths;
        float offset;
        const char *path, *pixels;
    } cases[] = {
        {{2, 1}, 0, "m 0 0.5 l 12 0.5", "##.##.##.##.\n"},
        {{2, 1}, 1, "m 0 0.5 l 12 0.5", "#.##.##.##.#\n"},
        {{2, 1}, -1, "m 0 0.5 l 12 0.5", ".##.##.##.##\n"},
        {{3}, 0, "m 0 0.5 l 12 0.5", "###...###...\n"},
        {{3}, 10, "m 0 0.5 l 12 0.5", "..###...###.\n"},
        {{1, 1, 4, 1}, 0, "m 0 0.5 l 12 0.5", "#.####.#.###\n"},
        {{0.4F, 0.4F}, 0, "m 0 0.5 l 12 0.5", "############\n"}, // finer than a pixel
    };
    for (const auto& c : cases) {
        ps_array* array = ps_array_new(ctx, c.lengths.size(), 0);
        std::transform(c.lengths.begin(), c.lengths.end(), array->items, [](float v) { return ps_value::of_real(v); });
        ASSERT_EQ(gs_setdash(ctx, array, c.offset), rip_status::ok);
        ps_unref(ctx, array);
        EXPECT_EQ(paint(c.path, 12, 1), c.pixels) << c.offset;
    }
    // The offset leaves nothing of the first dash, so it has no caps at the start.
    style(2, line_cap::square, line_join::miter);
    dashes({4, 4}, 4);
    EXPECT_EQ(paint("m 2 1 l 14 1", 14, 1), ".....######...\n");
    // The dash that comes back to the start goes on round the corner: no notch there.
    style(2, line_cap::butt, line_join::miter);
    dashes({4, 2}, 2);
    EXPECT_EQ(paint("m 1 1 l 7 1 l 7 7 l 1 7 h", 2, 2), "##\n##\n");
    // Nor does either of the two have a cap there, which would fill the corner that the bevel cuts off.
    style(6, line_cap::square, line_join::bevel);
    EXPECT_EQ(paint("m 3 3 l 39 3 l 39 39 l 3 39 h", 1, 1), ".\n");
    dashes({1000, 2}, 2);
    EXPECT_EQ(paint("m 3 3 l 39 3 l 39 39 l 3 39 h", 1, 1), ".\n");
}

TEST_F(Stroke, squareDotsLieAlongTheLineWhateverTheUnits) {
    const auto paintDots = [this](float unit, float length, const char* path) {
        gs_set_ctm(ctx, {unit, 0, 0, unit, 0, 0});
        style(20 / unit, line_cap::square, line_join::miter);
        dashes({length, 40 / unit}, 0);
        return paint(path, 120, 80);
    };
    const std::string painted = paintDots(1, 0, "m 20 20 l 100 60");
    EXPECT_EQ(paintDots(1, 1e-5F, "m 20 20 l 100 60"), painted);
    EXPECT_EQ(paintDots(0.001F, 0, "m 20000 20000 l 100000 60000"), painted);
    EXPECT_EQ(paintDots(1000, 0, "m 0.02 0.02 l 0.1 0.06"), painted);
}

// Long banners have so many pixels that numbers tell few places within one apart.
TEST_F(Stroke, squareDotsLieAlongTheLineHoweverFarItIs) {
    constexpr float unit = 0.001F, width = 20;
    gs_set_ctm(ctx, {unit, 0, 0, unit, 0, 0});
    style(width / unit, line_cap::square, line_join::miter);
    dashes({0, 1000 / unit}, 0);
    for (const char* path : {"m 20000 20000 l 100000 50000", "m 300020000 20000 l 300100000 50000"}) {
        build(path);
        const ps_owner dot(ctx, regionOf(ctx->gs->path, fill_rule::stroke));
        EXPECT_NEAR(dot->y1 - dot->y0, width * (8 + 3) / std::hypot(8, 3), 1.5) << path;
    }
}

TEST_F(Stroke, aGapThatEndsWithTheLineIsFollowedByNoDot) {
    style(1, line_cap::butt, line_join::miter);
    for (float scale = 1; scale < 8; scale += 0.125F) {
        dashes({3 * scale, scale}, 0);
        const std::string row =
            paint("m " + std::to_string(0.7F * scale) + " 0.5 l " + std::to_string(16.7F * scale) + " 0.5", 140, 1);
        EXPECT_LE(row.rfind('#'), static_cast<size_t>(15.7F * scale + 0.01F)) << scale;
    }
}

// One dash in a million must not take a million steps to find.
TEST_F(Stroke, farLinesEndSoon) {
    style(1, line_cap::butt, line_join::miter);
    dashes({2, 1}, 0);
    ctx->gs->clip->box = {0, 12, 0, 1};
    EXPECT_EQ(paint("m -3000000 0.5 l 1e9 0.5", 12, 1), "##.##.##.##.\n");
    gs_set_ctm(ctx, {1e-12F, 0, 0, 1, 0, 0}); // Here the least part of a pixel has countless dashes.
    EXPECT_EQ(paint("m 0 0.5 l 1e-9 0.5", 12, 1), "#...........\n");
}

TEST_F(Stroke, dashesThatNobodySeesOrTellsApartAreNotMade) {
    const auto segments = [this](const char* path) {
        build(path);
        return stroke_to_path(ctx, ctx->gs->path)->count;
    };
    ctx->gs->clip->box = {0, 12, 0, 1};
    style(1, line_cap::butt, line_join::miter, 1e9F);
    dashes({2, 1}, 0);
    EXPECT_LT(segments("m 0 0.5 c 6e5 1e5 5e5 1e6 4e5 3e5"), 200'000U);
    // Distances of this size no longer grow by a dash.
    EXPECT_LT(segments("m 0 0.5 l 1e18 0.5"), 200U);
    EXPECT_LT(segments("m -1e18 0.5 l 12 0.5"), 200U);
    EXPECT_LT(segments("m -1e30 0.5 l 1e30 0.5"), 200U);
    // The last lines of this curve are too long for a number.
    EXPECT_LT(segments("m 0 0.5 c 20 90 10 10 1e20 40"), 200'000U);
    style(1e9F, line_cap::round, line_join::miter);
    EXPECT_LT(segments("m 0 0 l 1e5 1e5"), 20U);
}

TEST_F(Stroke, countlessDashesInViewMakeASolidLine) {
    style(1, line_cap::butt, line_join::miter);
    dashes({2, 1}, 0);
    ctx->gs->clip->box = {0, 3e6, 0, 1};
    EXPECT_EQ(paint("m 0 0.5 l 3e6 0.5", 12, 1), "############\n");
}

TEST_F(Stroke, isFilledOutlineOfTheSameShape) {
    std::mt19937 random(5);
    const auto place = [&random] { return std::to_string(static_cast<double>(random() % 600) / 10); };
    for (int round = 0; round < 50; ++round) {
        style(1 + static_cast<float>(random() % 6), static_cast<line_cap>(random() % 3),
              static_cast<line_join>(random() % 3));
        build("m " + place() + " " + place() + " c " + place() + " " + place() + " " + place() + " " + place() + " " +
              place() + " " + place() + " l " + place() + " " + place());
        region* stroked = regionOf(ctx->gs->path, fill_rule::stroke);
        const ps_owner outline = stroke_to_path(ctx, ctx->gs->path);
        region* filled = regionOf(outline, fill_rule::nonzero);
        // But for edges that were brought to the same phase
        const std::string a = picture(stroked, 64, 64), b = picture(filled, 64, 64);
        int different = 0;
        for (size_t i = 0; i < a.size(); ++i)
            different += a[i] != b[i];
        EXPECT_LT(different, 40) << a << b;
        ps_unref(ctx, stroked);
        ps_unref(ctx, filled);
    }
}

// A strip of the page draws only the parts of a long line that reach it, and these must meet the next strip's.
TEST_F(Stroke, hasTheSamePixelsInStrips) {
    std::mt19937 random(11);
    const auto between = [&random](double low, double high) {
        return low + (high - low) * static_cast<double>(random() % 10'000) / 10'000;
    };
    for (int round = 0; round < 200; ++round) {
        style(static_cast<float>(between(0, round % 2 ? 1 : 9)), static_cast<line_cap>(random() % 3),
              static_cast<line_join>(random() % 3));
        const double step = between(0.2, 12);
        double x = between(10, 50), y = between(10, 190), direction = 0;
        std::string text = "m " + std::to_string(x) + ' ' + std::to_string(y);
        for (int i = 0; i < 400; ++i) {
            direction += between(-1, 1);
            x = std::clamp(x + step * std::cos(direction), 5.0, 59.0);
            y = std::clamp(y + step * std::sin(direction), 5.0, 195.0);
            text += " l " + std::to_string(x) + ' ' + std::to_string(y);
        }
        build(text + (round % 3 ? "" : " h"));
        EXPECT_TRUE(isSameInStrips()) << round;
    }
    for (int round = 0; round < 800; ++round) { // Rings begin within a bend that is tighter than the pen.
        style(static_cast<float>(between(7, 9)), line_cap::butt, static_cast<line_join>(random() % 3));
        const double radius = between(0.5, 3), turn = between(0.05, 0.2), lean = between(-0.1, 0.1);
        const double start = between(3.2, 6.2);
        std::string text;
        for (double angle = start; angle < start + 6.2; angle += turn) {
            const double middle = std::sin(angle) > 0 ? 170 : 20;
            text += (text.empty() ? "m " : " l ") + std::to_string(32 + lean * middle + radius * std::cos(angle)) +
                    ' ' + std::to_string(middle + radius * std::sin(angle));
        }
        build(text + " h");
        EXPECT_TRUE(isSameInStrips()) << text;
    }
}

// Lines of 20,000 pieces and more are cut, and a stroke with many outlines is converted in parts. Nobody may see where.
TEST_F(Stroke, isTheSameInPartsWhenItIsVeryLong) {
    std::string turns; // 20,000 pieces, and the last ones go up in wide steps
    for (int i = 0; i < 9'990; ++i)
        turns += " l 4 8 l 4 12";
    for (int y = 12; y < 52; y += 4)
        turns += " l " + std::to_string(y % 8 ? 60 : 4) + ' ' + std::to_string(y) + " l " +
                 std::to_string(y % 8 ? 60 : 4) + ' ' + std::to_string(y + 4);
    std::string dots;
    for (int i = 0; i < 60'000; ++i)
        dots += " m " + std::to_string(i % 16 * 4) + ' ' + std::to_string(i / 16 % 16 * 4) + " l " +
                std::to_string(i % 16 * 4 + 1) + ' ' + std::to_string(i / 16 % 16 * 4);
    std::string rings = "m 2 2 l 2 6"; // This line makes the first part full between the two sides of a ring.
    for (int i = 0; i < 63'000; ++i) {
        const std::string x = std::to_string(i % 8 * 8 + 1), y = std::to_string(i / 8 % 7 * 8 + 9);
        const std::string right = std::to_string(i % 8 * 8 + 6), top = std::to_string(i / 8 % 7 * 8 + 14);
        rings +=
            " m " + x + ' ' + y + " l " + right + ' ' + y + " l " + right + ' ' + top + " l " + x + ' ' + top + " h";
    }
    const struct {
        const char* name;
        std::string path;
    } cases[] = {{"open", "m 60 4 l 4 4" + turns + " l 4 60 l 60 60"},
                 {"closed", "m 60 4 l 4 4" + turns + " l 4 60 l 60 60 h"},
                 {"many rings", rings},
                 {"many dots", dots}};
    for (const auto& c : cases) {
        style(2, line_cap::round, line_join::miter);
        build(c.path);
        region* stroked = regionOf(ctx->gs->path, fill_rule::stroke);
        EXPECT_LT(ctx->graphics->regions.scan.edges_capacity, 600'000U) << c.name;
        const ps_owner outline = stroke_to_path(ctx, ctx->gs->path);
        region* filled = regionOf(outline, fill_rule::nonzero);
        EXPECT_EQ(picture(stroked, 64, 64), picture(filled, 64, 64)) << c.name;
        ps_unref(ctx, stroked);
        ps_unref(ctx, filled);
    }
}

} // namespace
} // namespace rip
