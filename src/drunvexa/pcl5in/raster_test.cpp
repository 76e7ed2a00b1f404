/*
 * Runs small raster jobs through the interpreter and compares the drawn page with a picture in
 * characters, or counts marks and reported losses. In a picture, a slash separates rows, a full
 * stop is white, a number sign is black and letters are colours. The fixture's helpers build the
 * transfer commands, and its check method derives the size of the area to draw from the expected
 * picture. Many jobs end with a small black rectangle, which shows where the cursor was left.
 */
#include "drunvexa/pcl5in/pcl5test.h"

#include "controller/losses.h"

#include <random>

using namespace DIZ;

namespace DrunVexa::pcl5 {
namespace {

class Pcl5Raster : public Pcl5Test {
protected:
    struct Case {
        std::string job;
        std::string picture;
    };
    void check(std::initializer_list<Case> cases) {
        for (const Case& c : cases) {
            // The first slash gives the width, or the end of the string if there is only one row.
            // For "##./##." the width is 3 and the height is (7 + 1) / (3 + 1) = 2.
            const auto width = uint32_t(std::min(c.picture.find('/'), c.picture.size()));
            EXPECT_EQ(pictureOf(smallPage + c.job, width, uint32_t(c.picture.size() + 1) / (width + 1)), c.picture)
                << testing::PrintToString(c.job);
        }
    }
    // A row ends with the command's default letter, a plane with V. Planes collect until a row
    // command completes them.
    static std::string row(std::initializer_list<int> data) { return withData("*b", bytes(data)); }
    static std::string plane(std::initializer_list<int> data) { return withData("*b", bytes(data), 'V'); }
    static std::string configure(std::initializer_list<int> header) { return withData("*v", bytes(header)); }
};

TEST_F(Pcl5Raster, rowsAreDecompressed) {
    // Later rows build on this one. The delta bytes 1, 0xFF skip one byte and replace the next,
    // which makes F0 FF of F0 0F, and an empty delta row repeats that. After a Y offset the seed
    // is zeros. In the adaptive case, the unknown kind 9 ends the block, so its last row never
    // appears.
    const std::string seed = row({0xF0, 0x0F});
    check({
        {seed + row({0x81}) + row({}), "####........####/#......#......../................"},
        {"\033*b1M" + row({1, 0xAA, 0, 0xF0, 9}), "#.#.#.#.#.#.#.#.####....."},
        {"\033*b2M" + row({0x80, 0xFF, 0x11, 5, 0xC0}), "...#...#...#...###......."},
        {seed + "\033*b3M" + row({1, 0xFF}) + row({}), "####........####/####....########/####....########"},
        {seed + "\033*b3M" + row({0x1F, 255, 5, 7}), "####........####/####........####"},
        {seed + "\033*b3m1Y" + row({0, 0x80}), "####........####/................/#..............."},
        {seed + "\033*rB\033*b3M" + row({0, 0x80}), "####........####/#..............."},
        {"\033*b5M" + row({0, 0, 1, 0xC0, 5, 0, 1, 5, 0, 0, 4, 0, 2, 3, 0, 2, 0, 0x40, 9, 0, 0, 0, 0, 1, 0xFF}),
         "##./##./.../.../.#./..."},
        {"\033*b2M\033*rC" + row({0xC0}), "##."},
    });
}

TEST_F(Pcl5Raster, areasHaveTheirPlaceAndSize) {
    // The two rows differ in width, so that a picture shows which way they run and which comes
    // first.
    const std::string hook = row({0xC0}) + row({0x80});
    // This rectangle is one pixel wide and high. Four cursor units make a pixel here, so 8x4Y is
    // two pixels to the right and one down. For destination sizes, 9.6 decipoints make a pixel:
    // 38.4 gives four.
    const std::string dot = "\033*c4a4b0P";
    check({
        {"\033*p8x4Y\033*r1A" + hook + dot, "..../..##/..#./..#."},
        {"\033*p8x4Y\033*r0A" + hook + dot, "..../##../#.../#..."},
        {"\033*p8X\033*r0A\033*rB" + dot, "..#."},
        {"\033*p8X\033*r1A" + hook + "\033*p0X" + hook, "..##/..#./..##/..#."},
        {"\033*r1s1t1A" + hook + dot, "#./#./.."},
        {"\033*r3t1A" + row({0xC0}) + dot, "##/../../#."},
        {"\033*r0s1A" + hook + dot, "../../#."},
        {"\033*t38.4h19.2V\033*r2s2t3A" + hook, "####./##.../....."},
        {"\033*t38.4H\033*r2s2t3A" + hook, "####./####./##.../##.../....."},
        {"\033*p8x8Y\033&a90P\033*r0f1A" + hook, "..#./..##/...."},
        {"\033*p8x8Y\033&a180P\033*r1A" + hook, ".#./##./..."},
        {"\033*p8x8Y\033&a270P\033*r1A" + hook, ".#./##./..."},
        {"\033*p8x8Y\033&a90P\033*r1A" + hook, "..../..../..##/..#."},
    });
}

TEST_F(Pcl5Raster, pixelsComeInEveryEncoding) {
    // The first plane holds the lowest bit, so these bytes count upwards: the eight pixels have
    // the indices 0 to 7. The picture thus lists the palette in its order, from black to white.
    const std::string planes = plane({0x55}) + plane({0x33}) + row({0x0F});
    // This changes entry 2 of the palette. The byte 0x1B holds the two-bit indices 0, 1, 2 and 3,
    // so the third pixel has the new colour, which the picture shows as a question mark.
    const std::string orange = "\033*v255a128b2I";
    check({
        {"\033*r3u8S" + planes, "#rgybmc.."},
        {"\033*r3u4S" + plane({0x50}) + row({0x30}), "#rgy."},
        {"\033*r3u4S" + plane({0x50}) + "\033*rB", "#r#r."},
        {"\033*r3u8S" + planes + "\033*b3M" + row({}), "#rgybmc./#rgybmc."},
        {"\033*r8S" + configure({0, 2, 1, 1, 1, 1}) + planes, "#rgybmc.."},
        {"\033*r4S" + configure({0, 1, 2, 8, 8, 8}) + orange + row({0x1B}), "#r?.."},
        {"\033*r2S" + configure({0, 1, 8, 4, 4, 4}) + "\033*v15c200I" + row({200, 6}), "bc."},
        {"\033*r2S" + configure({0, 3, 8, 8, 8, 8}) + row({255, 0, 0, 0, 255, 255}), "rc."},
        {"\033*r2s2T" + configure({0, 3, 8, 8, 8, 8}) + row({255, 0, 0}), "r#./##./..."},
        {configure({0, 1, 3, 8, 8, 8}) + row({0xA0}), "#.#."},
        {"\033*r1A" + configure({0, 3, 8, 8, 8, 8}) + row({0xA0}), "#.#."},
    });
}

// Drivers of colour printers move down the page with palettes that begin with black.
TEST_F(Pcl5Raster, skippedRowsAreWhite) {
    // The dot lies where the skipped row comes. It stays visible while white is transparent, and
    // vanishes once 1N makes white cover it.
    const std::string dot = "\033*c4a4b0P";
    const std::string red = plane({0x80}) + plane({0}) + row({0});
    check({
        {dot + "\033*r3u1s0A\033*b1Y" + red + "\033*rB", "#./r./.."},
        {dot + "\033*v1N\033*r3u1s0A\033*b1Y" + red + "\033*rB", "../r./.."},
        {dot + "\033*r1S" + configure({0, 3, 8, 8, 8, 8}) + "\033*r0A\033*b1Y" + row({255, 0, 0}), "#./r./.."},
    });
}

// These are a printer's colours. Those of a press's inks would be duller, and black a dark grey.
TEST_F(Pcl5Raster, cyanMagentaAndYellowAreTheComplementsOfRgb) {
    // The first pixel has its bits in planes one and three, index 5. In this palette these are
    // cyan and yellow, which give green. The fourth pixel has all three bits and is black.
    const std::string planes = plane({0x9A}) + plane({0x59}) + row({0xD4});
    for (const std::string transparency : {"", "\033*v1N"})
        check({
            {transparency + "\033*r-3U" + planes, "gr.#bycm."},
            {transparency + "\033*r-3U\033*v7S" + planes, "gr.#bycm."},
            {transparency + configure({1, 2, 1, 1, 1, 1}) + planes, "gr.#bycm."},
            {transparency + configure({1, 3, 8, 8, 8, 8}) + row({255, 0, 255, 0, 255, 255, 255, 255, 255}), "gr#."},
        });
    // A filled rectangle takes the selected palette entry: 7 is black and 3, cyan with magenta, is
    // blue.
    check({{"\033*r-3U\033*v7S\033*c8a4b0P", "##."}, {"\033*r-3U\033*v3S\033*c8a4b0P", "bb."}});
}

TEST_F(Pcl5Raster, areasJoinOnlyWhereNothingTellsThemApart) {
    // The cursor move by zero ends the area without leaving a gap, so the next line starts
    // directly below.
    const std::string line = "\033*r1A" + row({0x80}) + "\033*p+0Y";
    const auto countMarks = [&](const std::string& job) {
        // Marks are counted as the children of the page's node, with the flattening of raster
        // operations turned off.
        input->setFlattenRops(false);
        size_t count = 0;
        const Pages pages = pagesOf(smallPage + job);
        for (const IDOMNode* node = pages.at(0)->firstChild(); node; node = node->nextSibling())
            ++count;
        return count;
    };
    EXPECT_EQ(countMarks(line + line + line), 1u);
    EXPECT_EQ(countMarks(line + "\033*p+1Y" + line), 2u);
    EXPECT_EQ(countMarks("\033*r8S" + line + "\033*p4X" + line), 2u);
    EXPECT_EQ(countMarks(line + "\033*l102O" + line), 2u);
    EXPECT_EQ(countMarks(line + "\033*c50G\033*v2T" + line), 2u);
}

TEST_F(Pcl5Raster, anImageOfManyStripsComesBackPixelForPixel) {
    constexpr uint32_t width = 296, height = 600;
    std::mt19937 random(5);
    std::string job = smallPage + "\033*t600R\033*r1A", expected;
    for (uint32_t y = 0; y < height; ++y) {
        // Rows have 0 to 36 bytes, always fewer than the 37 of the full width. The seed is fixed,
        // so each run draws the same image.
        std::string data(random() % (width / 8), 0);
        std::ranges::generate(data, random);
        job += withData("*b", data);
        // The job gets the short row, while the expected picture has it filled up with zeros,
        // which are white.
        data.resize(width / 8);
        expected += y ? "/" : "";
        for (uint32_t x = 0; x < width; ++x)
            expected += data[x / 8] & 0x80 >> x % 8 ? '#' : '.';
    }
    // A plain truth value keeps a failure from printing two strings of about 178,000 characters.
    EXPECT_TRUE(pictureOf(job, width, height, 600) == expected);
}

TEST_F(Pcl5Raster, rowsMayFollowAnOffsetOrAPlaneWithoutAnEscape) {
    // The strings are joined at run time because a hexadecimal escape takes in all hexadecimal
    // digits after it, here the 1 of the next command. The lower-case w and v keep the escape
    // sequence going.
    const std::string rows = "1w\x80" + std::string("1w\xC0"), planes = "1v\xB0" + std::string("1w\xB0");
    check({{"\033*r1A\033*b1Y" + rows + "\033*b1Y" + rows, "..../#.../##../..../#.../##.."},
           {"\033*r3U\033*r1A\033*b1V\xB0" + planes, ".#.."}});
}

TEST_F(Pcl5Raster, rowsThatEndWithinARunAreTold) {
    // In method 2, a leading 2 announces three bytes, and two are too few. In method 3, 0x20
    // replaces two bytes and 0x40 three. The second job has two short rows in one area, which make
    // one loss.
    const struct {
        std::string job;
        size_t losses;
    } cases[] = {{"\033*b2M" + row({1, 0xC0, 0xC0, 0xFF, 0xAA}), 0},
                 {"\033*b2M" + row({2, 0xC0, 0xC0}) + row({3, 0xC0}), 1},
                 {"\033*b3M" + row({0x20, 0xC0, 0xC0}), 0},
                 {"\033*b3M" + row({0x40, 0xC0, 0xC0}), 1},
                 {"\033*b5M" + row({0, 0, 1, 0xC0}), 0},
                 {"\033*b5M" + row({0, 0, 2, 0xC0}), 1}};
    for (const auto& c : cases) {
        // Each case has a report of its own, so losses don't add up across cases.
        CLossReport losses;
        const CLossScope scope(&losses);
        pictureOf(smallPage + c.job, 8, 1);
        EXPECT_EQ(losses.describe().size(), c.losses) << testing::PrintToString(c.job);
    }
}

// The first of the four planes is black, and covers the others.
TEST_F(Pcl5Raster, whatOnlyInkjetsKnowIsDrawnOrTold) {
    CLossReport losses;
    const CLossScope scope(&losses);
    // Black covers the first and last pixels. Between them, the cyan, magenta and yellow planes
    // count from 1 to 6, so the second pixel is cyan and the fourth, with cyan and magenta, blue.
    const std::string planes = plane({0x81}) + plane({0x55}) + plane({0x33}) + row({0x0F});
    check({{"\033*r8s-4U" + planes, "#cmbygr#."}});
    EXPECT_TRUE(losses.isEmpty());
    // Only the first plane of the unknown palette shows: 0xA0 gives the first and third pixels,
    // and the planes full of ones leave no trace.
    const std::string inkjet = withData("*g", "\2\4text") + "\033*r-6U" + plane({0xA0}) + plane({0xFF}) + row({0xFF});
    check({{inkjet + row({0xC0}), "#.#./##.."}});
    // The bytes of the configuration block must be consumed as data and not printed as text.
    EXPECT_EQ(textOf(smallPage + inkjet), "");
    EXPECT_EQ(losses.describe(),
              (std::vector<std::string>{"Raster configurations of inkjets are unknown; images may be wrong",
                                        "1 palette of inkjets is unknown; its images lack their colours (-6)"}));
}

} // namespace
} // namespace DrunVexa::pcl5
