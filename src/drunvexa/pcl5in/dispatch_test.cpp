// Where text lands: the grammar of commands, the cursor, margins, page control and macros.
#include "drunvexa/pcl5in/pcl5test.h"

#include "platform/testhost.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {
namespace {

class Pcl5Layout : public Pcl5Test {
protected:
    // Positions are in 7200ths of an inch, and bars part the pages. Ten characters to the inch
    // make a column 720 wide, six lines to the inch a row 1200 high; the first baseline lies three
    // quarters of a row down, at 900.
    struct Case {
        std::string job;
        const char* text;
    };
    void check(std::initializer_list<Case> cases) {
        // A failed case doesn't stop the later ones, and PrintToString makes the job's escape
        // bytes readable.
        for (const Case& c : cases)
            EXPECT_EQ(textOf(c.job), c.text) << testing::PrintToString(c.job);
    }
};

TEST_F(Pcl5Layout, sequencesAreScannedForgivingly) {
    // A lower-case letter lets the sequence go on and an upper-case one ends it, so the second
    // case prints 1R as text. The huge column stops at the page's right edge, 56120, and one
    // column back from there is 55400.
    check({
        {"\033&a2c1RA", "A@1440,2100"},
        {"\033&a2C1RA", "1@1440,900 R@2160,900 A@2880,900"},
        {"\033&a1.5.5CA", "A@1080,900"},
        {"\033&a2C\033&a-0.75CA", "A@900,900"},
        {"\033&a+ 2CA", "A@1440,900"},
        {"\033&a--5CA", "A@0,900"},
        {"\033&a12x3CA", "A@2160,900"},
        {"\033&a99999999999C\033&a-1CA", "A@55400,900"},
        {"\033\nA", "A@0,2100"},
        {"\033&a5\nA", "A@0,2100"},
        {"\033!x5YA\033&a", "A@0,900"},
        {"\033*m3WxyzA\033*z1WB", "A@0,900 B@720,900"}, // only a known command has data
    });
}

TEST_F(Pcl5Layout, cursorMoves) {
    // A unit is 1/300 inch by default, or 24 steps: (300 - 10) * 24 = 6960. 601 units per inch act
    // as 600, so 300 of them are 3600.
    check({
        {"\033*p300x-10x50YA", "A@6960,1200"},
        {"\033&u601D\033*p300x+50YA", "A@3600,1500"},
        {"\033&a720.5h100VA", "A@7205,1000"},
        {"\033*p-9999x-9999YA", "A@0,-3600"},
        {"A\tB\033=C", "A@0,900 B@5760,900 C@6480,1500"},
        {"\033&a2LA\b\bB", "A@1440,900 B@1440,900"},
        {"A\nB\rC", "A@0,900 B@720,2100 C@0,2100"},
        {"\033&k1GA\rB\nC", "A@0,900 B@0,2100 C@720,3300"},
        {"\033&k2GA\nB\fC", "A@0,900 B@0,2100 | C@0,900"},
        {"A\033&f0S\033&a9c9R\033&f1S\033&f1SB", "A@0,900 B@720,900"},
        {"\033&k6H\033&l12DA B\nC", "A@0,450 B@720,450 C@1080,1050"},
    });
}

TEST_F(Pcl5Layout, marginsWrapAndEndPages) {
    // The margin lies behind column 1, at 1440, so C is lost unless lines wrap. With the
    // perforation skip off, a line feed from 80000 passes the end of the sheet and lands at 81200
    // - 84189 = -2989 on the next one.
    check({
        {"\033&a1MABC", "A@0,900 B@720,900"},
        {"\033&a1M\033&a5CA", "A@3600,900"},
        {"\033&a1l2M\033&s0CABC", "A@720,900 B@1440,900 C@720,2100"},
        {"\033&a1l2M\0339\rABCD", "A@0,900 B@720,900 C@1440,900 D@2160,900"},
        {"\033&l1EA", "A@0,-1500"},
        {"\033&l8DA\033&l4D\nB", "A@0,675 B@720,2475"},
        {"A\033&l1EB", "A@0,900 B@720,900"},
        {"\033&l2FA\nB\nC", "A@0,900 B@720,2100 | C@1440,900"},
        {"\033&l0L\033&a8000VA\nB", "A@0,80000 | B@720,-2989"},
        {"\033&l0C\033&l1e1FA\nB", "A@0,0 B@720,0"},
        {"\f\033E\033EA\033&l0HB", " | A@0,900 | B@0,900"},
        {"A\033&r0FB\033&r1FC", "A@0,900 B@720,900 | C@1440,900"},
    });
}

// Positions count from a corner 1704 right of the sheet's and 3600 below it. In landscape the
// first baseline is 3600 + 900 from the edge, so x = 4500 - 1704 = 2796, and y starts at 84189 -
// 1416 - 3600 = 79173. On the back of a sheet the registration changes its sign, along x in duplex
// mode 1 and along y in mode 2.
TEST_F(Pcl5Layout, theLogicalPageTurnsAndMoves) {
    // The sheet is 59528 by 84189, and its logical page 1704 from each side, or 1416 in landscape.
    check({
        {"\033&l1OAB", "A@2796,79173 B@2796,78453"},
        {"\033&l2OAB", "A@56120,76089 B@55400,76089"},
        {"\033&l3OAB", "A@53324,-2184 B@53324,-1464"},
        {"\033*p300x300Y\033&a90PAB\033&a180PCD\033&a0PE",
         "A@7200,7200 B@7200,6480 C@7200,5760 D@6480,5760 E@5760,5760"},
        {"\033&l2AA", "A@96,900"},
        {"\033&l1s10u20ZA\f\rB\f\rC", "A@100,1100 | B@-100,1100 | C@100,1100"},
        {"\033&l2s10u20ZA\f\rB", "A@100,1100 | B@100,700"},
        {"\033&l1SA\033&l1SB", "A@0,900 |  | B@0,900"},
        {"\033&l1S\033&a2GA\033&a2GB\033&a1GC", " | A@0,900 |  | B@0,900 | C@0,900"},
    });
}

TEST_F(Pcl5Layout, controlCodesPrintOnlyWhenAsked) {
    // Under display functions a carriage return is printed and also starts a new line, unless an
    // escape comes right before it. With parsing method 21, 0x20 stands alone while 0x21 and 0x22
    // form one code, 0x2122 or 8482.
    check({
        {"\033(8U\x01\x90Z", "Z@0,900"},
        {"\033&p2X\r\x01Z", "U9834@0,900 U9786@720,900 Z@1440,900"},
        {"\033YA\r\033Z\rB", "A@0,900 U9834@720,900 U8592@0,2100 Z@720,2100 B@0,2100"},
        {"\033YA\033\r\033ZB", "A@0,900 U8592@720,900 U9834@1440,900 U8592@2160,900 Z@2880,900 B@3600,900"},
        {"\033(18N\033&t21P\x20\x21\x22", "U8482@720,900"},
        // The data ends within a code of two bytes, which must not take the next command's first byte.
        {"\033&t31P\033&p2XA\x82\033&a9CB", "A@0,900 B@6480,900"},
    });
}

TEST_F(Pcl5Layout, macrosRunInPlaceAsCallsAndAsOverlays) {
    // Macro 5 prints M and leaves columns 1440 wide. Run with 2X, it keeps that width, so B is at
    // 2880; called with 3X, it gives back the old one, so B is at 2160, but the cursor stays moved
    // either way.
    const std::string spaced = "\033&f5y0X\033&k24HM\033&f1X";
    const std::string named = withData("&n", "\4form") + "\033&f0XN\033&f1X";
    check({
        {spaced + "\033&f2XAB", "M@0,900 A@1440,900 B@2880,900"},
        {spaced + "\033&f3XAB", "M@0,900 A@1440,900 B@2160,900"},
        {spaced + "\033&f4X\nA\fB", "A@0,2100 M@0,900 | B@720,900 M@0,900"},
        {spaced + "\033&f4X\033&l2AA", "A@96,900"},
        {spaced + "\033&f4X\033&l10u20ZA", "A@100,1100 M@100,1100"},
        {spaced + "\033&f8x2XA", "A@0,900"},
        // An overlay's plot lies in the default picture frame, but has the job's scaling points.
        {"\033&f5y0X\033%0BSC0,10,0,10;SD2,1,7,4148;LO21;PA10,0;LBP\003\033%0A\033&f1X\033*c720x720Y\033&f4XA",
         "A@0,900 P@7200,76989"},
        {spaced + "\033E\033&f5y2XA", "A@0,900"},
        {spaced + "\033&f10X\033E\033&f5y2X", "M@0,900"},
        {"\033&f1y0XR\033&f2X\033&f1X\033&f2X", "R@0,900 R@720,900 R@1440,900"},
        {"\033&f1y0XA\033E\033&f1y2XB", "B@0,900"},
        {"\033&f1y0X\033E\033&f1y0x2YA\033&f1x1y2X", "A@0,900"},
        {"\033&f1y0X" + withData("&p", "\033&f1X", 'X') + "\033&f1XA", "A@0,900"},
        {spaced + "\033&f6y0X\033&f5y3XO\033&f1X\033&f4XA", "A@0,900 M@0,900 O@1440,900"},
        {"\033&f0X\033&l1E\033&a90P\033&f1XA\033&f3XB", "A@0,900 B@720,900"},
        {"\033&f0X\033&l2AM\033&f1XA\033&f3XB", "A@0,900 | M@96,900 | B@0,900"},
        {named + "\033&f2X", "N@0,900"},
        {named + "\033&f7Y" + withData("&n", "\5form") + "\033&f2X" + withData("&n", "\25") + "\033&f2X", "N@0,900"},
    });
}

TEST_F(Pcl5Layout, macrosCannotRunForEver) {
    std::string job;
    for (int level = 1; level <= 3; ++level) {
        // The second number is recorded, not obeyed, so it picks the next macro only when this one
        // runs. Nesting thus multiplies the work of a short job.
        job += "\033&f" + std::to_string(level) + "y0X\033&f" + std::to_string(level + 1) + "Y";
        for (int i = 0; i < 5000; ++i)
            job += "\033&f2X";
        job += "\033&f1X";
    }
    const platform::scoped_environment second("VEXA_WORK_BUDGET", "1000000000");
    EXPECT_EQ(errorOf([&] { pagesOf(job + "\033&f1y2X"); }), errTooMuchWork);
}

TEST_F(Pcl5Layout, macrosCannotPrintPagesForEver) {
    const platform::scoped_environment second("VEXA_WORK_BUDGET", "1000000000");
    const std::string job = "first\f\033&f1y0X" + std::string(130, '\f') + "\033&f1X";
    // One page and two runs of 130 form feeds make 1 + 2 * 130 = 261. The job's end adds none, as
    // it ejects only a marked page.
    EXPECT_EQ(pagesOf(job + "\033&f2X\033&f2X").size(), 261u);
    const auto endless = open(job + "\033&f2X\033&f2X\033&f2X\033&f2X\033&f2X");
    EXPECT_EQ(errorOf([&] { endless->throwInputError(); }), errTooMuchWork);
    EXPECT_TRUE(endless->getDocument(0)->getPage(0)->getContent()); // The pages before it stay.
}

// The page keeps the polygon each time, though `FP` has two letters.
TEST_F(Pcl5Layout, aLargePolygonCannotBeFilledForEver) {
    std::string polygon = "\033%0BIN;SP1;PM0;PD", fills;
    for (int i = 0; i < 3000; ++i) {
        polygon += std::to_string(i % 7) + "," + std::to_string(i % 5) + ",";
        // Each fill takes three bytes but goes over some 3000 points, about nine million in all.
        fills += "FP;";
    }
    polygon += "9,9;PM2;";
    const platform::scoped_environment second("VEXA_WORK_BUDGET", "1000000000");
    EXPECT_EQ(pagesOf(polygon + "FP;EP;\033%0A").size(), 1u);
    // Only its own page is lost.
    const auto document = open(polygon + fills + "\033%0A\fnext")->getDocument(0);
    // Opening and counting succeed; the error comes up only when the first page's content is asked
    // for.
    EXPECT_EQ(document->getNumPages(), 2u);
    EXPECT_EQ(errorOf([&] { document->getPage(0)->getContent(); }), errTooMuchWork);
    EXPECT_TRUE(document->getPage(1)->getContent());
}

// A row is repeated over the whole page by one command.
TEST_F(Pcl5Layout, aLargePictureCannotBeRepeatedForEver) {
    // The length must be given, as the data hold zero bytes. The first four bytes make one row,
    // and the last three repeat it up to 65535 times, far beyond the 6000 rows of the picture.
    const std::string picture = "\033*p0x0Y\033*t600R\033*r5000s6000t1A\033*b5M" +
                                withData("*b", std::string("\0\0\1\1\5\xff\xff", 7), 'W') + "\033*rC";
    std::string job = "\033&u600D\033&f1y0X" + picture + "\033&f1X";
    for (int i = 0; i < 300; ++i)
        job += "\033&f2X";
    const platform::scoped_environment second("VEXA_WORK_BUDGET", "1000000000");
    EXPECT_EQ(pagesOf(picture + picture).size(), 1u);
    EXPECT_EQ(errorOf([&] { pagesOf(job); }), errTooMuchWork);
}

// Ten business cards, whose picture is large and stands in a macro that the sheet's macro runs.
TEST_F(Pcl5Layout, macrosMayShowALargePictureManyTimes) {
    std::string job = "\033&f1y0X\033*r1A";
    // Macro 1 holds 32 * 30000 = 960000 bytes of rows, so ten runs read 9.6 million from a job of
    // about one million.
    for (int row = 0; row < 32; ++row)
        job += withData("*b", std::string(30'000, '\1'), 'W');
    // The last command is recorded into macro 2, so that its ten runs are of macro 1 and not of
    // itself.
    job += "\033*rC\033&f1X\033&f2y0X\033&f1Y";
    for (int card = 0; card < 10; ++card)
        job += "\033&f2X";
    EXPECT_EQ(pagesOf(job + "\033&f1X\033&f2y2XA").size(), 1u);
}

} // namespace
} // namespace DrunVexa::pcl5
