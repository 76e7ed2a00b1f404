// How marks are painted: colours, patterns, logical operations and transparency.
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domtilingbrush.h"
#include "drunvexa/drunvexa.h"
#include "drunvexa/pcl5in/pcl5interpreter.h"
#include "drunvexa/pcl5in/pcl5test.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {
namespace {

// Results are compared as text, with one character for a pixel and '/' between rows: '.' is white,
// '#' black, and letters such as r, g and b are colours. At 300 pixels per inch, a pixel is one
// dot of a rule or pattern, so the expected strings can be worked out by hand.
class Pcl5Painting : public Pcl5Test {
protected:
    // Pixels of 1/300 inch.
    std::string paint(const std::string& job, uint32_t width, uint32_t height) {
        return pictureOf(smallPage + job, width, height, 300);
    }
    // The ID comes first, as the download takes the current one. It stays current for the fills
    // that follow.
    static std::string pattern(int id, const std::string& header, const std::string& rows) {
        return "\033*c" + std::to_string(id) + "G" + withData("*c", header + rows);
    }

    // The rows 0xE0 and 0x80 draw ###. and #..., with two empty rows below. A shape without
    // symmetry shows each shift and quarter turn.
    const std::string hook = pattern(7, words({0, 0x100, 4, 4}), bytes({0xE0, 0x80, 0, 0}));
    const std::string redGround = "\033*r3U\033*v1S\033*c20a20b0P\033*v0S";
};

// Each case leaves a foreground colour, which a rule of 2 by 2 dots then shows. Index 9 wraps to 1
// in a palette of eight, and the chosen red stays when the palette is replaced. The palette from
// *r3U can't be altered, so 255c1i leaves its entry 1 red, while a configured one takes 300 as
// 255. The components go back to 0 after each i, so 1i2i makes entry 2 black.
TEST_F(Pcl5Painting, palettesGiveTheForegroundColour) {
    const std::string configured = withData("*v", bytes({0, 0, 2, 8, 8, 8}));
    const struct {
        std::string job;
        const char* colour;
    } cases[] = {
        {"", "#"},
        {"\033*r3U\033*v3S", "y"},
        {"\033*r3U\033*v9S\033*r1U", "r"},
        {"\033*r3U\033*v255c1i1S", "r"},
        {configured + "\033*v300c1i1S", "b"},
        {configured + "\033*v255c1i2i2S", "#"},
        {"\033*r3U\033*p0P\033*r1U\033*p1p1P\033*v2S", "g"},
        {"\033*r3U\033&p5i6C\033*r1U\033&p5S\033*v4S", "b"},
        {"\033*r3U\033&p5i6c5s2C\033*v1S", "#"},
        {"\033&f0X\033*r3U\033*v1S\033&f1X\033&f3X\033*v3S", "#"},
        {"\033*c2a2b0P\033*v0S", "."},
    };
    for (const auto& c : cases)
        EXPECT_EQ(paint(c.job + "\033*c2a2b0P", 1, 1), c.colour) << testing::PrintToString(c.job);
}

// The form feed ends the first page, and the overlay runs there in an environment of its own.
// Palette 0 from *r3U must still be there behind it, so that entry 1 is red on the second page.
TEST_F(Pcl5Painting, anOverlayKeepsThePalettes) {
    const std::string overlay = "\033&f0X\033*v1S\033*c2a2b0P\033&f1x4X";
    const std::string job = overlay + "\033*r3U\033&p5i6C\033&p5S\f\033&p0S\033*v1S\033*p0x0Y\033*c20a20b0P";
    EXPECT_EQ(describe(render(pagesOf(smallPage + job).at(1)), 1, 1), "r");
}

TEST_F(Pcl5Painting, monochromeModeLastsUntilItIsEnded) {
    const std::string red = "\033*r3U\033*v1S\033*p0x0Y\033*c20a20b0P\f";
    std::string colours;
    for (const shared_ptr<IDOMFixedPage>& page : pagesOf(smallPage + "\033&b1M" + red + red + "\033&b0M" + red)) {
        const std::vector<int> pixel = render(page).at(1, 1);
        // Red has unequal components, and the bound of 200 keeps an unpainted white pixel from
        // passing as grey.
        colours += pixel[0] == pixel[1] && pixel[0] < 200 ? "grey " : "red ";
    }
    EXPECT_EQ(colours, "grey grey red ");
}

TEST_F(Pcl5Painting, aMonochromePrinterPassesOverColour) {
    const auto paintWith = [&](bool supportsColor, const std::string& commands) {
        const std::string job = smallPage + commands;
        const shared_ptr<IInputStream> stream =
            IInputStream::createFromMemory(factory, job.data(), int64_t(job.size()), false, false);
        // The interpreter is driven directly, because colour support is set in the job's
        // configuration and not by its commands.
        CPcl5Job description{dynamicCast<CDrunVexa>(root), CJobData::open(root, stream), 0, {}, {}};
        description.config.supportsColor = supportsColor;
        return describe(render(CPcl5Interpreter(description).parseNextPage()->content, 300.0 / 96), 8, 1);
    };
    // In the second case, the byte 1 is one pixel of colour 1. Without colour, the same byte is
    // eight pixels of one bit, of which the last is set. In the fourth, the fill's cells with pens
    // 0, 0, 2 and 2 span two pixels, so every second pixel is painted.
    const struct {
        std::string job;
        const char *inColour, *monochrome;
    } cases[] = {
        {"\033*r3U\033*v1S\033*c8a1b0P", "rrrrrrrr", "########"},
        {withData("*v", bytes({0, 1, 8, 8, 8, 8})) + "\033*t300R\033*r1A" + withData("*b", "\1"), "r.......",
         ".......#"},
        {"\033*c720x720y0T\033%0BIN;SP2;SC0,100,0,100;PA0,100;RR50,-50;", "rrrrrrrr", "########"},
        {"\033*c720x720y0T\033%0BIN;RF1,4,1,0,0,2,2;FT11,1;SC0,100,0,100;PA0,100;RR50,-50;", ".r.r.r.r", ".#.#.#.#"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(paintWith(true, c.job), c.inColour) << testing::PrintToString(c.job);
        EXPECT_EQ(paintWith(false, c.job), c.monochrome) << testing::PrintToString(c.job);
    }
}

TEST_F(Pcl5Painting, patternsTileFromTheirReferencePoint) {
    EXPECT_EQ(paint("\033*c8a4b15g2P", 9, 5), "........./........./.....##../.....##../.........");
    EXPECT_EQ(paint("\033*c10a1b2g3P", 11, 1), ".......##..");
    EXPECT_EQ(paint(hook + "\033*c8a2b4P", 8, 2), "###.###./#...#...");
    // The rule starts at 1, but the pattern still counts from the corner, so pixel 1 shows its
    // second column. After *p1x0R in the next line, the cursor is the reference point and the
    // pattern starts with the rule.
    EXPECT_EQ(paint(hook + "\033*p1X\033*c7a2b4P", 8, 2), ".##.###./....#...");
    EXPECT_EQ(paint(hook + "\033*p1x0R\033*c7a2b4P", 8, 2), ".###.###/.#...#..");
    // The hook turns with the print direction: its empty right column becomes the top row, and its
    // left one the bottom row, ##... With 1R, in the next line, it stays upright.
    EXPECT_EQ(paint(hook + "\033*p4Y\033&a90P\033*c4a4b4P", 4, 4), "..../#.../#.../##..");
    EXPECT_EQ(paint(hook + "\033*p1r4Y\033&a90P\033*c4a4b4P", 4, 4), "###./#.../..../....");
    EXPECT_EQ(paint(pattern(1, words({20 << 8, 0x100, 1, 2, 150, 150}), "\x80") + "\033*c8a1b4P", 8, 1), "##..##..");
    // A colour pattern's indices wrap around the palette.
    EXPECT_EQ(
        paint("\033*r3U\033*v1O" + pattern(1, words({0x100, 0x800, 1, 3}), bytes({1, 10, 4})) + "\033*c6a1b4P", 6, 1),
        "rgbrgb");
}

TEST_F(Pcl5Painting, whiteInAPatternPaintsOnlyWhenItIsOpaque) {
    EXPECT_EQ(paint(redGround + hook + "\033*c4a2b4P", 5, 2), "###rr/#rrrr");
    EXPECT_EQ(paint(redGround + hook + "\033*v1O\033*c4a2b4P", 5, 2), "###.r/#...r");
    // A white fill paints although white in a pattern is transparent here. So does the pattern
    // that *c2Q has deleted, in the next line.
    EXPECT_EQ(paint(redGround + "\033*c2a1b1P", 3, 1), "..r");
    EXPECT_EQ(paint(redGround + hook + "\033*c2q2a1b4P", 3, 1), "..r");
}

// Viewers that smooth edges would otherwise show the dark ground between the pattern's cells.
TEST_F(Pcl5Painting, opaquePatternsLieOnWhite) {
    const shared_ptr<IDOMFixedPage> page =
        pagesOf(smallPage + "\033*c20a20b0P" + hook + "\033*v1O\033*c12a12b4P").at(0);
    CEDLVector<shared_ptr<IDOMNode>> paths;
    page->findNodesOfType(eNodePath, paths, false);
    ASSERT_EQ(paths.size(), 3U);
    const auto white = dynamicCast<IDOMSolidColorBrush>(static_cast<IDOMPathNode&>(*paths[1]).getFill());
    ASSERT_TRUE(white);
    EXPECT_EQ(white->getColor()->getComponentValue(0), 1);
    EXPECT_EQ(paths[1]->getBounds(true, true), paths[2]->getBounds(true, true));
}

// Text is written only once, so its white can't lie below. An image covers all pixels that its cell touches.
TEST_F(Pcl5Painting, opaquePatternsOfTextHaveAnImageForTheirWhite) {
    const shared_ptr<IDOMFixedPage> page = pagesOf(smallPage + hook + "\033*v1O\033*c7G\033*v4TA").at(0);
    CEDLVector<shared_ptr<IDOMNode>> runs;
    page->findNodesOfType(eNodeGlyphs, runs, false);
    ASSERT_EQ(runs.size(), 1U);
    const auto pattern = dynamicCast<IDOMTilingPatternBrush>(static_cast<IDOMGlyphs&>(*runs[0]).getFill());
    ASSERT_TRUE(pattern);
    const auto* const ground = dynamic_cast<IDOMPathNode*>(pattern->getVisual()->firstChild());
    ASSERT_TRUE(ground);
    EXPECT_EQ(ground->getFill()->getBrushType(), eImageBrush);
}

// Where the page has larger pixels than the printer, colours mix, shades keep their tone and the lines of a hatch stay
// whole.
TEST_F(Pcl5Painting, finePatternsLookRightAtLowResolutions) {
    const std::string palette = "\033*r3U";
    const auto drawn = [&](const std::string& job, double resolution) {
        return render(pagesOf(smallPage + palette + job).at(0), resolution / 96);
    };
    // Half the dots are red, the others blue or white.
    const std::string header = words({0x100, 0x800, 2, 2}), fill = "\033*c200a200b4P";
    // A pixel at 150 per inch covers 2 by 2 dots, two of each colour, so red and blue each come to
    // 255 / 2, about 128.
    const CPicture mixed = drawn(pattern(1, header, bytes({1, 4, 4, 1})) + fill, 150);
    EXPECT_NEAR(mixed.at(5, 5)[0], 128, 1);
    EXPECT_NEAR(mixed.at(5, 5)[2], 128, 1);

    // White dots are transparent here, so a pixel must be either red or the green ground and not a
    // mixture: 512 of 1024 each.
    const CPicture clear = drawn("\033*v2S\033*c200a200b0P" + pattern(1, header, bytes({1, 7, 7, 1})) + fill, 75);
    int red = 0, ground = 0;
    for (uint32_t y = 0; y < 32; ++y)
        for (uint32_t x = 0; x < 32; ++x) {
            red += clear.at(x, y) == std::vector{255, 0, 0};
            ground += clear.at(x, y) == std::vector{0, 255, 0};
        }
    EXPECT_EQ(red, 32 * 32 / 2);
    EXPECT_EQ(ground, 32 * 32 / 2);

    // Squares of nine dots can be told apart, however small their cell is.
    std::string squares;
    for (const auto& [left, right] : {std::pair{1, 7}, {2, 4}})
        for (int row = 0; row < 9; ++row)
            squares += std::string(9, char(left)) + std::string(9, char(right));
    // Three dots make a pixel, so each square is 3 by 3 pixels: 1,1 lies in the first, 1,4 in the
    // one below it and 4,4 in the one diagonally opposite.
    const CPicture coloured = drawn(pattern(1, words({0x100, 0x800, 18, 18}), squares) + fill, 100);
    EXPECT_EQ(coloured.at(1, 1), (std::vector{255, 0, 0}));
    EXPECT_EQ(coloured.at(1, 4), (std::vector{0, 255, 0}));
    EXPECT_EQ(coloured.at(4, 4), (std::vector{0, 0, 255}));

    // A bitmap takes the shade that it is painted with: 5 % has two dots of 64.
    std::string bitmap = "\033*t300R\033*c5G\033*v2T\033*r1A";
    for (int row = 0; row < 140; ++row)
        bitmap += withData("*b", std::string(18, '\xFF'));
    const CPicture shade = render(pagesOf(smallPage + bitmap).at(0), 75.0 / 96);
    int black = 0;
    for (uint32_t y = 0; y < 32; ++y)
        for (uint32_t x = 0; x < 32; ++x)
            black += shade.at(x, y)[0] == 0;
    EXPECT_EQ(black, 32 * 32 / 32);

    // A cell with a line may hold other dots, too. With whole lines, two thirds of this shade would be black.
    const std::string wedge = pattern(1, words({0, 0x100, 8, 8}), bytes({0x81, 0x42, 0x24, 0x18, 0, 0, 0, 0xFF}));
    // The rows hold 2 + 2 + 2 + 2 + 8 = 16 black dots of 64, hence a quarter.
    const CPicture mixture = drawn(wedge + fill, 100);
    black = 0;
    for (uint32_t y = 0; y < 32; ++y)
        for (uint32_t x = 0; x < 32; ++x)
            black += mixture.at(x, y)[0] == 0;
    EXPECT_EQ(black, 32 * 32 / 4);

    // Lines stay whole beside large squares: most of this cell is white, whatever its corner looks like.
    const std::string square = std::string(8, '\xFF') + std::string(4, 0);
    std::string chart;
    for (int row = 0; row < 96; ++row)
        chart += row >= 36 ? square : std::string(12, row == 20 || row == 21 ? '\xFF' : 0);
    // 48 rows of pixels are 192 dots, or two cells. Each has one line, on dots 20 and 21, which
    // falls into its pixel row 5. The squares leave 32 of 96 columns white, so their rows aren't
    // black throughout.
    const CPicture charts = drawn(pattern(1, words({0, 0x100, 96, 96}), chart) + fill, 75);
    int blackRows = 0;
    for (uint32_t y = 0; y < 48; ++y) {
        uint32_t x = 0;
        while (x < 32 && charts.at(x, y)[0] == 0)
            ++x;
        blackRows += x == 32;
    }
    EXPECT_EQ(blackRows, 2);

    // The hatch repeats after 16 dots. At 75 per inch that is 4 pixels, so 32 rows hold 8 lines,
    // each one pixel thick. A row with two colours would be a broken line.
    for (const double resolution : {75, 100, 150, 210}) {
        const CPicture hatch = drawn("\033*c200a200b1g3P", resolution);
        int lines = 0;
        for (uint32_t y = 0; y < 32; ++y) {
            const std::vector<int> first = hatch.at(0, y);
            for (uint32_t x = 1; x < 32; ++x)
                ASSERT_EQ(hatch.at(x, y), first) << resolution << " " << x << " " << y;
            lines += first[0] == 0;
        }
        EXPECT_NEAR(lines, 32 / (16 * resolution / 300), 1) << resolution;
    }
}

TEST_F(Pcl5Painting, patternsOfWrittenFilesHaveLargeCells) {
    const std::string shade = "\033*c45G", colours = "\033*r3U" + pattern(1, words({0x100, 0x800, 2, 2}), "\1\2\7\4");
    for (const std::string& fill : {shade + "\033*c200a200b2P", shade + "\033*v1O\033*c200a200b2P",
                                    colours + "\033*c200a200b4P", colours + "\033*v1O\033*c200a200b4P"})
        expectWrittenCells(smallPage + fill, 128, 300);
}

TEST_F(Pcl5Painting, underlinesFollowTheCursor) {
    // Each column is 30 pixels wide; the line lies 6 to 8 pixels below the baseline.
    const auto lineOf = [&](const std::string& job) {
        // The x at row 100 puts a mark on the page even where no line is expected, and is too far
        // down to reach row 47.
        const CPicture picture = render(pagesOf(smallPage + "\033*p40Y" + job + "\033*p0x100Yx").at(0), 300.0 / 96);
        std::string line;
        for (uint32_t column = 0; column < 5; ++column)
            line += picture.at(column * 30 + 15, 47)[0] == 0 ? '_' : '.';
        return line;
    };
    EXPECT_EQ(lineOf(" \033&d0D  \033&d@ "), ".__..");
    // The cursor goes from column 1 to 4 and back to 2. The line must cover all that it passed and
    // not end at 2, where the cursor was last.
    EXPECT_EQ(lineOf("\033&a1C\033&dD\033&a+3C\033&a-2C\033&d@"), ".___.");
    EXPECT_EQ(lineOf("\033&dD \n\033&d@"), "_....");
    EXPECT_EQ(lineOf("\033&a3C\033&dD \033&a1C \033&d@"), "._._.");
    EXPECT_EQ(lineOf("\033&d3D  \033&d@"), ".....");
}

TEST_F(Pcl5Painting, opaqueTextClearsTheBoxOfEachGlyph) {
    const auto centreOfO = [&](const std::string& modes) {
        // Column 15 is the middle of a character 30 pixels wide, and row 36 lies 14 above the
        // baseline, inside the O. Only the glyph's white box can change the colour there.
        const std::string job = smallPage + "\033*r3U\033*v1S\033*c99a99b0P\033*v0S\033*p50Y" + modes + "O";
        return render(pagesOf(job).at(0), 300.0 / 96).at(15, 36);
    };
    EXPECT_EQ(centreOfO(""), (std::vector{255, 0, 0}));
    EXPECT_EQ(centreOfO("\033*v1N"), (std::vector{255, 255, 255}));
}

// Each character of such text is a node of its own. A pattern or an image for each would take gigabytes.
TEST_F(Pcl5Painting, opaqueTextSharesItsPattern) {
    const shared_ptr<IDOMFixedPage> page = pagesOf(smallPage + "\033*v1N\033*c15G\033*v2T\033*p50YAB\r\nC").at(0);
    CEDLVector<shared_ptr<IDOMNode>> runs;
    page->findNodesOfType(eNodeGlyphs, runs, false);
    ASSERT_EQ(runs.size(), 3u);
    for (const shared_ptr<IDOMNode>& run : runs)
        EXPECT_EQ(static_cast<IDOMGlyphs&>(*run).getFill(), static_cast<IDOMGlyphs&>(*runs[0]).getFill());
}

TEST_F(Pcl5Painting, whiteInAnOpaquePatternPaintsInTextToo) {
    const auto blockIn = [&](const std::string& modes) {
        // In symbol set 10U, 0xDB is a solid block, so the pixel is inside the glyph. The 1 %
        // shading has no dot there, and the pattern's white decides.
        const std::string job = smallPage + "\033*r3U\033*v1S\033*c99a99b0P\033*v0S\033*p50Y\033(10U\033*c1G\033*v2T";
        return render(pagesOf(job + modes + "\xDB").at(0), 300.0 / 96).at(13, 37);
    };
    EXPECT_EQ(blockIn(""), (std::vector{255, 0, 0}));
    EXPECT_EQ(blockIn("\033*v1O"), (std::vector{255, 255, 255}));
}

// An image with a white and a black half, through a pattern of white and green stripes, over a red ground.
TEST_F(Pcl5Painting, logicalOperationsEqualAModelOfEachPixel) {
    constexpr int black = 0, red = 1, green = 2, white = 7;
    const std::string stripes = pattern(1, words({0x100, 0x800, 1, 4}), bytes({white, white, green, green}));
    // At 75 per inch, each of the two image pixels is four dots wide, so x is white from 0 to 3
    // and black from 4 to 7.
    const std::string image = withData("*v", bytes({0, 1, 8, 8, 8, 8})) + "\033*t75R\033*r2s1A" +
                              withData("*b", bytes({white, black})) + "\033*rB";
    for (const int code : {252, 204, 240, 102, 184, 85, 136})
        for (const bool opaqueSource : {false, true})
            for (const bool opaquePattern : {false, true}) {
                std::string expected;
                for (int x = 0; x < 8; ++x) {
                    const int source = x < 4 ? white : black, texture = x % 4 < 2 ? white : green;
                    int result = 0;
                    // For each colour component, the bits of texture, source and ground together
                    // pick one bit of the code. With 252 at x = 6, the texture is green, the
                    // source black and the ground red: this picks bits 1, 4 and 0, which hold 0, 1
                    // and 0, so the result is green.
                    for (int bit = 0; bit < 3; ++bit)
                        result |= (code >> ((texture >> bit & 1) * 4 + (source >> bit & 1) * 2 + (red >> bit & 1)) & 1)
                                  << bit;
                    // Where the image is white, its own mode decides. Where it is black, white in
                    // the pattern does.
                    const bool isLeftAlone = source == white ? !opaqueSource : texture == white && !opaquePattern;
                    expected += "#rgybmc."[isLeftAlone ? red : result];
                }
                const std::string modes = "\033*l" + std::to_string(code) + "O\033*v" + std::to_string(opaqueSource) +
                                          "n" + std::to_string(opaquePattern) + "o4T";
                EXPECT_EQ(paint(redGround + stripes + modes + image, 8, 1), expected) << testing::PrintToString(modes);
            }
}

} // namespace
} // namespace DrunVexa::pcl5
