// The pixels of paths, as pictures and against a plain, slow twin.
#include "rip/graphics/dropout.h"
#include "rip/graphics/scan.h"

#include "rip/graphics/graphicstest.h"
#include "rip/graphics/path.h"

#include <chrono>
#include <random>
#include <vector>

namespace rip {
namespace {

struct ScanTest : GraphicsTest {
    std::string paint(const std::string& path, fill_rule rule, int width, int height) {
        build(path);
        region* r = regionOf(ctx->gs->path, rule);
        const std::string text = picture(r, width, height);
        ps_unref(ctx, r);
        return text;
    }
};

TEST_F(ScanTest, fillsPaintWhatTheyTouch) {
    struct {
        const char *name, *path, *picture;
    } cases[] = {
        {"rectangle", "m .3 .3 l 2.7 .3 l 2.7 2.7 l .3 2.7 h", "......\n###...\n###...\n###...\n"},
        {"inside one pixel", "m 1.6 1.6 l 1.7 1.6 l 1.7 1.7 l 1.6 1.7 h", "......\n......\n.#....\n......\n"},
        {"edges on pixel edges", "m 1 1 l 3 1 l 3 2 l 5 2 l 5 3 l 1 3 h", "......\n.####.\n.##...\n......\n"},
        {"a rectangle a hair beside pixel edges", "m .996 1.004 l 3.004 1.004 l 3.004 2.004 l .996 2.004 h",
         "......\n......\n.##...\n......\n"},
        {"edges a hair beside pixel edges",
         "m .996 1.004 l 3.004 .997 l 3.003 2.004 l 5.004 2.004 l 5 2.996 l 1 3.004 h",
         "......\n.####.\n.##...\n......\n"},
        {"steps through pixels", "m .3 .7 l 2.7 .7 l 2.7 1.7 l 4.2 1.7 l 4.2 2.2 l .3 2.2 h",
         "......\n#####.\n#####.\n###...\n"},
        {"a triangle inside one pixel", "m 2.6 2.6 l 2.8 2.6 l 2.7 2.7 h", "......\n..#...\n......\n......\n"},
        {"a sliver", "m .5 .2 l .6 .2 l 3.6 3.8 l 3.5 3.8 h", "...#..\n..#...\n.#....\n#.....\n"},
        {"a line back and forth", "m 2 .5 l 2 3.5 h", "..#...\n..#...\n..#...\n..#...\n"},
        {"a level line", "m .5 2.5 l 4.5 2.5 h", "......\n#####.\n......\n......\n"},
        {"a hole that ends within a row", "m 0 0 l 6 0 l 6 4 l 0 4 h m 1.2 .8 l 1.2 3.8 l 4.8 3.8 l 4.8 .8 h",
         "######\n##..##\n##..##\n######\n"},
        {"slivers on pixel edges between larger parts",
         "m 0 1 l 1 1 l 1 1.995 l 4 1.995 l 4 1 l 6 1 l 6 3 l 5 3 l 5 2 l 1 2 l 1 3 l 0 3 h",
         "......\n#....#\n######\n......\n"},
        {"a tip just inside a row", "m 1 0 l 3 0 l 2.6 2.2 h", "......\n..#...\n..#...\n.##...\n"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(paint(c.path, fill_rule::nonzero, 6, 4), c.picture) << c.name;
}

TEST_F(ScanTest, framesKeepSidesThinnerThanAHair) {
    for (const char* hole : {"m 2 .005 l 4 .005 l 4 3.995 l 2 3.995 h", "m 1.005 1 l 4.995 1 l 4.995 3 l 1.005 3 h"})
        EXPECT_EQ(paint(std::string("m 1 0 l 5 0 l 5 4 l 1 4 h ") + hole, fill_rule::evenodd, 6, 4),
                  ".####.\n.#..#.\n.#..#.\n.####.\n")
            << hole;
}

TEST_F(ScanTest, holesThatReachTheSideOfTheirShapeLeaveNoLine) {
    const std::string shape = "m 1 1 l 4 1 l 4 4 l 1 4 h ";
    const struct {
        const char *hole, *picture;
    } cases[] = {
        {"m 3 2 l 4 2 l 4 3 l 3 3 h", ".....\n.###.\n.##..\n.###.\n.....\n"},
        {"m 1 2 l 2 2 l 2 3 l 1 3 h", ".....\n.###.\n..##.\n.###.\n.....\n"},
        {"m 2 3 l 3 3 l 3 4 l 2 4 h", ".....\n.#.#.\n.###.\n.###.\n.....\n"},
        {"m 1 2 l 4 2 l 4 3 l 1 3 h", ".....\n.###.\n.....\n.###.\n.....\n"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(paint(shape + c.hole, fill_rule::evenodd, 5, 5), c.picture) << c.hole;
        std::string many = shape + c.hole; // more lines than columns
        for (int i = 0; i < 10; ++i)
            many += " m 9 0 l 9 5 l 9 0 h";
        EXPECT_EQ(paint(many, fill_rule::evenodd, 5, 5), c.picture) << c.hole;
    }
}

TEST_F(ScanTest, holesThatReachALeaningSideLeaveItInPlace) {
    EXPECT_EQ(paint("m .5 0 l 4.5 4 l 6 4 l 6 0 h m 1.5 1 l 3.5 3 l 5 3 l 5 1 h", fill_rule::evenodd, 6, 4),
              "....##\n...#.#\n..#..#\n.#####\n");
}

TEST_F(ScanTest, linesOfHardlyAnyWidthShowOnPixelEdges) {
    for (const float width : {0.0F, 0.002F, 0.018F}) {
        ctx->gs->half_line_width = width / 2;
        gs_stroke_margin(ctx->gs);
        EXPECT_EQ(paint("m 1 1 l 4 1 l 4 3 l 1 3 h", fill_rule::stroke, 6, 4), ".###..\n.#..#.\n.###..\n......\n")
            << width;
    }
}

TEST_F(ScanTest, rulesDecideAboutOverlaps) {
    const std::string star = "m 10 20 l 16 2 l 1 13 l 19 13 l 4 2 h";
    const std::string filled = paint(star, fill_rule::nonzero, 20, 20), holed = paint(star, fill_rule::evenodd, 20, 20);
    const auto at = [](const std::string& text, int x, int y) { return text[static_cast<size_t>((19 - y) * 21 + x)]; };
    EXPECT_EQ(at(filled, 10, 9), '#');
    EXPECT_EQ(at(holed, 10, 9), '.');
    EXPECT_EQ(at(holed, 10, 17), '#');
    EXPECT_EQ(paint("m 0 0 l 6 0 l 6 4 l 0 4 h m 2 1 l 2 3 l 4 3 l 4 1 h", fill_rule::nonzero, 6, 4),
              "######\n##..##\n##..##\n######\n");
    EXPECT_EQ(paint("m 0 0 l 6 0 l 6 4 l 0 4 h m 2 1 l 4 1 l 4 3 l 2 3 h", fill_rule::nonzero, 6, 4),
              "######\n######\n######\n######\n");
}

TEST_F(ScanTest, rectanglesDontFillALargerBoxOfSetbbox) {
    for (const char* path : {"m 1 1 l 4 1 l 4 2 l 1 2 h", "m 1 2 l 1 1 l 4 1 l 4 2 h"}) {
        build(path);
        path_stroke_outline(ctx, ctx->gs->path);
        ctx->gs->path->box = {1, 4, 1, 4};
        region* r = regionOf(ctx->gs->path, fill_rule::nonzero);
        EXPECT_EQ(picture(r, 5, 4), ".....\n.....\n.###.\n.....\n") << path;
        ps_unref(ctx, r);
    }
}

TEST_F(ScanTest, centresDecideForMadeRegions) {
    build("m 0 0 l 4 0 l 0 4 h");
    ASSERT_EQ(path_make_region(ctx, ctx->gs->path), rip_status::ok);
    EXPECT_EQ(picture(ctx->gs->path->region, 5, 4), ".....\n#....\n##...\n###..\n");
}

TEST_F(ScanTest, glyphsKeepTheirThinStrokes) {
    const struct {
        const char *name, *path, *picture;
        uint16_t flags = 0;
    } cases[] = {
        {"a stem", "m 3.2 0 l 3.3 0 l 3.3 3 l 3.2 3 h", "......\n...#..\n...#..\n...#..\n"},
        {"a large glyph's stem", "m 3.2 1 l 3.4 1 l 3.4 60 l 3.2 60 h", "...#..\n...#..\n...#..\n......\n"},
        {"a bar", "m 1 1.6 l 5 1.6 l 5 1.8 l 1 1.8 h", "......\n......\n.####.\n......\n"},
        {"a bar too thin", "m 1 1.6 l 5 1.6 l 5 1.7 l 1 1.7 h", "......\n......\n......\n......\n"},
        {"a bar that instructions have flattened", "m 1 2 l 5 2 l 5 2 l 1 2 h", "......\n.####.\n......\n......\n",
         path_instructed},
        {"the tip of a bow", "m 1.45 1 l 4 0 l 4 2 h", "......\n......\n..##..\n...#..\n", path_instructed},
        {"centres", "m 0.6 0 l 3.4 0 l 3.4 2.4 l 0.6 2.4 h", "......\n......\n.##...\n.##...\n"},
        {"paper between stems", "m 0 0 l 1.8 0 l 1.8 2 l 0 2 h m 2.4 0 l 5 0 l 5 2 l 2.4 2 h",
         "......\n......\n##.##.\n##.##.\n"},
        {"the bow of an n and its stem", "m 0 0 l 1.8 0 l 1.8 2 l 0 2 h m 2.1 0 l 5 0 l 5 2 l 2.1 2 h",
         "......\n......\n#####.\n#####.\n"},
    };
    for (const auto& c : cases) {
        build(c.path);
        ctx->gs->path->flags |= path_glyph_outline | c.flags;
        region* r = regionOf(ctx->gs->path, fill_rule::nonzero);
        EXPECT_EQ(picture(r, 6, 4), c.picture) << c.name;
        ps_unref(ctx, r);
    }
}

// Damaged and malicious fonts have glyphs that go to and fro thousands of times.
TEST_F(ScanTest, tangledGlyphsTakeLittleMemory) {
    const std::string once = "m 1 0 l 5 0 l 5 3000 l 1 3000 h ";
    std::string path;
    for (int i = 0; i < 1000; ++i)
        path += once;
    build(path);
    ctx->gs->path->flags |= path_glyph_outline;
    region* r = regionOf(ctx->gs->path, fill_rule::nonzero);
    EXPECT_EQ(picture(r, 6, 2), ".####.\n.####.\n");
    EXPECT_EQ(r->y1, 3000);
    ps_unref(ctx, r);

    dropout_converter converter(ctx, fill_rule::nonzero, false, 0, 3000);
    for (int i = 0; i < 1000 && !converter.is_tangled(); ++i) {
        converter.begin({1, 0});
        converter.line_to({1, 3000});
        converter.close();
    }
    EXPECT_TRUE(converter.is_tangled());
}

TEST_F(ScanTest, rectanglesOfGlyphsAreFoundAsOtherOutlinesAre) {
    std::mt19937 random(7);
    for (int round = 0; round < 500; ++round) {
        const auto place = [&random](float from) { return from + static_cast<float>(random() % 160) / 32; };
        const std::string x0 = std::to_string(place(-2)), x1 = std::to_string(place(3)), y0 = std::to_string(place(-2)),
                          y1 = std::to_string(place(3));
        const std::string corners[] = {x0 + ' ' + y0, x1 + ' ' + y0, x1 + ' ' + y1, x0 + ' ' + y1};
        const auto corner = [&](int i) { // begins anywhere, and runs both ways round
            return corners[static_cast<size_t>(round + (round & 4 ? i : 4 - i)) & 3];
        };
        const ps_owner rows(ctx, region_new_rect(ctx, -100, round & 8 ? 1 : -100, 100, round & 16 ? 3 : 100));
        ps_owner<region*> found[2];
        for (const bool has_more_points : {false, true}) {
            build("m " + corner(0) + " l " + corner(1) + (has_more_points ? " l " + corner(1) : "") + " l " +
                  corner(2) + " l " + corner(3) + " h");
            ctx->gs->path->flags |= path_glyph_outline;
            ASSERT_EQ(path_to_region(ctx, ctx->gs->path, fill_rule::evenodd, nullptr, rows, found[has_more_points]),
                      rip_status::ok);
        }
        EXPECT_TRUE(region_equal(found[0], found[1])) << x0 << ' ' << y0 << ' ' << x1 << ' ' << y1;
    }
}

// ----- the plain twin: what a shape touches of the two lines through each pixel's centre

struct polygon {
    std::vector<std::vector<device_point>> contours;

    // Where the line y = at (or x = at) runs inside.
    std::vector<std::pair<double, double>> inside(double at, bool level, bool evenodd) const {
        std::vector<std::pair<double, int>> crossings;
        for (const auto& c : contours)
            for (size_t i = 0; i < c.size(); ++i) {
                device_point a = c[i], b = c[(i + 1) % c.size()];
                if (!level) {
                    std::swap(a.x, a.y);
                    std::swap(b.x, b.y);
                }
                if ((a.y <= at) != (b.y <= at))
                    crossings.emplace_back(a.x + (at - a.y) * (double{b.x} - a.x) / (double{b.y} - a.y),
                                           a.y < b.y ? 1 : -1);
            }
        std::sort(crossings.begin(), crossings.end());
        std::vector<std::pair<double, double>> spans;
        int winding = 0;
        for (size_t i = 0; i + 1 < crossings.size(); ++i) {
            winding += crossings[i].second;
            if (evenodd ? winding % 2 : winding)
                spans.emplace_back(crossings[i].first, crossings[i + 1].first);
        }
        return spans;
    }
};

TEST_F(ScanTest, agreesWithThePlainTwin) {
    std::mt19937 random(3);
    constexpr int size = 24;
    for (int round = 0; round < 400; ++round) {
        const bool evenodd = round % 2, dense = round % 20 > 17; // more lines than columns
        polygon shape;
        std::string text;
        for (int k = 0; k < 1 + round % 3; ++k) {
            auto& contour = shape.contours.emplace_back();
            const float reach = round % 5 ? 24 : 3;
            const float x = static_cast<float>(random() % 20), y = static_cast<float>(random() % 20);
            for (int i = 0; i < (dense ? 100 : 3 + round % 5); ++i) {
                // On the grid of the fixed point, never on the lines that decide, and not too close to pixel edges
                const auto place = [&](float from) {
                    const float v = from + static_cast<float>(random() % 1000) / 1000 * reach, pixel = std::floor(v);
                    return pixel + static_cast<float>(static_cast<int>(16 + (v - pixel) * 992) | 1) / 1024;
                };
                contour.push_back({place(round % 5 ? 0 : x), place(round % 5 ? 0 : y)});
                text += (i ? " l " : " m ") + std::to_string(contour.back().x) + ' ' + std::to_string(contour.back().y);
            }
            text += " h";
        }
        std::vector<std::string> rows(size, std::string(size, '.'));
        const auto mark = [&](int x, int y) {
            if (x >= 0 && y >= 0 && x < size && y < size)
                rows[static_cast<size_t>(size - 1 - y)][static_cast<size_t>(x)] = '#';
        };
        for (int i = 0; i < size; ++i) {
            for (auto [from, to] : shape.inside(i + 0.5, true, evenodd))
                for (int x = static_cast<int>(std::floor(from)); x < to; ++x)
                    mark(x, i);
            for (auto [from, to] : shape.inside(i + 0.5, false, evenodd))
                for (int y = static_cast<int>(std::floor(from)); y < to; ++y)
                    mark(i, y);
        }
        build(text);
        region* r = regionOf(ctx->gs->path, evenodd ? fill_rule::evenodd : fill_rule::nonzero);
        const std::string got = picture(r, size, size);
        ps_unref(ctx, r);
        std::string expected;
        for (const std::string& row : rows)
            expected += row + "\n";
        // Tips are painted beyond that: each in the pixel that holds it.
        for (const auto& contour : shape.contours)
            for (device_point p : contour) {
                const size_t at =
                    static_cast<size_t>((size - 1 - static_cast<int>(p.y)) * (size + 1) + static_cast<int>(p.x));
                if (p.x < size && p.y < size && got[at] == '#')
                    expected[at] = '#';
            }
        ASSERT_EQ(got, expected) << round << text;
    }
}

// ----- bands

TEST_F(ScanTest, bandsAreCutFromOnePicture) {
    std::mt19937 random(5);
    for (int round = 0; round < 400; ++round) {
        const bool letter = round % 2; // Its corners often touch the middles of rows and columns.
        std::string text = "m 50 50";
        for (int i = 0; i < 8; ++i) {
            text += i % 3 ? " l" : " c";
            for (int k = 0; k < (i % 3 ? 2 : 6); ++k)
                text += ' ' + std::to_string(letter ? static_cast<int>(random() % 80) / 2.0 + 20
                                                    : static_cast<int>(random() % 4000) / 20.0 - 50);
        }
        build(text + " h");
        if (letter)
            ctx->gs->path->flags |= path_glyph_outline;
        const fill_rule rule = round % 3 == 0   ? fill_rule::stroke
                               : round % 3 == 1 ? fill_rule::evenodd
                                                : fill_rule::nonzero;
        const ps_owner whole(ctx, regionOf(ctx->gs->path, rule));
        ps_owner sum(ctx, region_empty(ctx));
        for (int y = -60; y < 160; y += 1 + round % 40) {
            const ps_owner rows(ctx, region_new_rect(ctx, -1000, y, 1000, y + 1 + round % 40));
            ps_owner<region*> part;
            ASSERT_EQ(path_to_region(ctx, ctx->gs->path, rule, nullptr, rows, part), rip_status::ok);
            sum = {ctx, region_union(ctx, sum, part, region_result::owned)};
        }
        EXPECT_TRUE(region_equal(whole, sum)) << round;
    }
}

TEST_F(ScanTest, aMillionFiguresPaintWhatOneOfEachDoes) {
    build("m 0.5 0.5 l 9 3 l 4 7.5 h m 2 7 l 8 7 l 8 9 l 2 9 m 3 0.2 c 3 9 4 9 4 0.2 m 0 4 l 2 4 l 2 5 h");
    region* once = regionOf(ctx->gs->path, fill_rule::nonzero);
    const ps_owner path = path_copy(ctx, ctx->gs->path, false);
    ASSERT_TRUE(path_seg_append_to(ctx, path, path_op::move));
    while (path->count <= 1 << 20)
        ASSERT_EQ(path_append(ctx, path, path_copy(ctx, path, false).get()), rip_status::ok);
    region* often = regionOf(path, fill_rule::nonzero);
    EXPECT_EQ(picture(often, 10, 10), picture(once, 10, 10));
    for (region* r : {once, often})
        ps_unref(ctx, r);
}

TEST_F(ScanTest, hugePathsAreCutToTheClip) {
    build("m -3e9 1 l 3e9 1 l 3e9 3 l 2 3 l 2 2 l -3e9 2 h");
    const ps_owner clip(ctx, region_new_rect(ctx, 0, 0, 5, 5));
    ps_owner<region*> r;
    ASSERT_EQ(path_to_region(ctx, ctx->gs->path, fill_rule::nonzero, clip, nullptr, r), rip_status::ok);
    EXPECT_EQ(picture(r, 5, 5), ".....\n.....\n..###\n#####\n.....\n");
    EXPECT_EQ(path_to_region(ctx, ctx->gs->path, fill_rule::nonzero, nullptr, nullptr, r), rip_status::limitcheck);
}

// Coordinates of damaged files: nothing may overflow, and what lies on the page stays in place.
TEST_F(ScanTest, wildCoordinatesDoNoHarm) {
    std::mt19937 random(11);
    region* clip = region_new_rect(ctx, 0, 0, 60, 60);
    for (int round = 0; round < 200; ++round) {
        std::string text = "m 5 5";
        for (int i = 0; i < 5; ++i) {
            text += random() % 3 ? " l" : " c 1 1 30 30";
            for (int k = 0; k < 2; ++k) {
                const double v = static_cast<double>(random() % 2000) / 1000 - 1;
                text += ' ' + std::to_string(v * std::pow(10, random() % 25));
            }
        }
        build(text + " h");
        ctx->gs->half_line_width = std::pow(10.0F, static_cast<float>(random() % 8) - 3);
        gs_stroke_margin(ctx->gs);
        for (fill_rule rule : {fill_rule::nonzero, fill_rule::evenodd, fill_rule::stroke}) {
            ctx->gs->device_flags ^= dev_culls;
            ps_owner<region*> r;
            const rip_status status = path_to_region(ctx, ctx->gs->path, rule, clip, clip, r);
            ASSERT_EQ(status, rip_status::ok) << text;
            EXPECT_TRUE(r->empty() || (r->y0 >= 0 && r->y1 <= 60));
        }
    }
    ps_unref(ctx, clip);
}

TEST_F(ScanTest, memoryThatRunsOutIsAnError) {
    build("m 1 1 l 300 2 l 200 300 c 1 2 3 4 5 600 h");
    for (uint64_t nth = 1;; ++nth) {
        region_scratch_release(ctx);
        mem_fail_after(ctx, nth);
        ps_owner<region*> r;
        const rip_status status = path_to_region(ctx, ctx->gs->path, fill_rule::nonzero, nullptr, nullptr, r);
        mem_fail_after(ctx, 0);
        if (status == rip_status::ok)
            break;
        ASSERT_EQ(status, rip_status::VMerror);
    }
}

} // namespace
} // namespace rip
