// Plots are drawn in a frame of one inch that is scaled to 100 by 100 user units, and measured in those units.
#include "drunvexa/pcl5in/pcl5test.h"

#include "controller/losses.h"
#include "controller/streams/teststreams.h"

#include <numbers>

using namespace DIZ;

namespace DrunVexa::pcl5 {
namespace {

class Hpgl2Plots : public Pcl5Test {
protected:
    // The pen is 10 units wide.
    const std::string start = smallPage + "\033*c720x720y0T\033%0BIN;SC0,100,0,100;SP1;PW2.54;";

    // The limits start crossed over, so the first dark pixel sets all four; an empty picture keeps
    // left 100, right 0 and area 0. The tables of the tests fill in the members in this order.
    struct CInk {
        double left = 100, bottom = 100, right = 0, top = 0, area = 0;
    };
    CInk measure(const std::string& plot) {
        constexpr double pixelsPerUnit = 6, pixel = 1 / pixelsPerUnit;
        // An inch has 96 units on the page and 100 in the frame, so a scale of 600 / 96 gives 6
        // pixels to a user unit.
        const CPicture picture = render(pagesOf(start + plot).at(0), 100 * pixelsPerUnit / 96);
        CInk ink;
        for (uint32_t row = 0; row < picture.height; ++row) {
            for (uint32_t column = 0; column < picture.width; ++column) {
                if (picture.samples[(row * picture.width + column) * picture.components] >= 128)
                    continue;
                // Rows run downwards but user units upwards, so row 0 spans 100 down to 99.83. The
                // far edge of a pixel counts too, or each mark would measure a pixel short.
                const double x = column * pixel, y = 100 - row * pixel;
                ink = {std::min(ink.left, x), std::min(ink.bottom, y - pixel), std::max(ink.right, x + pixel),
                       std::max(ink.top, y), ink.area + pixel * pixel};
            }
        }
        return ink;
    }
};

// The boxes and areas follow from the pen's 10 units. A line from 20,30 to 80,30 reaches from 25
// to 35 in height and covers 60 * 10 = 600. A circle of radius 30 is a ring between the radii 25
// and 35, thus (1225 - 625) * pi = 600 pi. A hatch with a spacing of 20 has four lines of 80 by 10
// in its rectangle, thus 3200.
TEST_F(Hpgl2Plots, marksHaveTheirPlacesAndAreas) {
    constexpr double pi = std::numbers::pi;
    // A square with sides of 80 holds one with sides of 40. FP leaves the inner one open, 6400 -
    // 1600 = 4800, while FP1 fills both, 6400.
    const std::string frame = "PA10,10;PM0;PD90,10,90,90,10,90;PM1;PU30,30;PD70,30,70,70,30,70;PM2;";
    const struct {
        std::string plot;
        CInk ink;
    } cases[] = {
        {"PA20,30;PD80,30;", {20, 25, 80, 35, 600}},
        {"pu 20 30 pr pd+30,0 30,0", {20, 25, 80, 35, 600}},
        {"BP1,\"ALBUM\",5,1;PA20,30;PD80,30;", {20, 25, 80, 35, 600}},
        {"BP1,\"AL;PA20,30;PD80,30;", {20, 25, 80, 35, 600}},
        {"ECRO90IP;PA10,20;RR30,40;", {40, 10, 80, 40, 1200}},
        {"PA10,20BPECFRMGNRRPSTVSRR30,40", {10, 20, 40, 60, 1200}},
        {"LA1,4;PA20,30;PD80,30;", {15, 25, 85, 35, 600 + 25 * pi}},
        {"PA20,30;PD60,30;PD60,70;", {20, 25, 65, 70, 800}},
        {"LT2,5.08,1;PA10,50;PD90,50;", {10, 45, 80, 55, 400}},
        {"PA50,50;CI30,1;", {15, 15, 85, 85, 600 * pi}},
        {"PA80,50;PD;AA50,50,180,1;", {15, 50, 85, 85, 300 * pi}},
        {"PA20,50;PD;AT50,20,80,50,1;", {15, 15, 85, 50, 300 * pi}},
        {"PA50,50;WG40,0,90,1;", {50, 50, 90, 90, 400 * pi}},
        {"PA10,20;RR30,40;", {10, 20, 40, 60, 1200}},
        {"RO90;IP;PA10,20;RR30,40;", {40, 10, 80, 40, 1200}},
        {"IW20,20,50,40;PA0,0;RA100,100;", {20, 20, 50, 40, 600}},
        {frame + "FP;", {10, 10, 90, 90, 4800}},
        {frame + "FP1;", {10, 10, 90, 90, 6400}},
        {"FT3,20,0;PA10,10;RA90,90;", {10, 15, 90, 85, 3200}},
        // A spacing that isn't given again counts in the new units.
        {"SC;FT3,20,0;SC0,100,0,100;FT3;PA10,10;RA90,90;", {10, 15, 90, 85, 3200}},
        // A pen-up move to 20,30 and a line of 30,0; a number is 191 plus its double.
        {"PE<=\xE7\xFB\xFB\xBF;", {20, 25, 50, 35, 300}},
        {"PW5.08,3;PE<=\xE7\xFB\xFB\xBF:\xC5\xFB\xBF;", {20, 20, 80, 40, 900}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.plot);
        const CInk ink = measure(c.plot);
        for (const auto side : {&CInk::left, &CInk::bottom, &CInk::right, &CInk::top})
            EXPECT_NEAR(ink.*side, c.ink.*side, 0.5);
        EXPECT_NEAR(ink.area, c.ink.area, c.ink.area * 0.05);
    }
}

TEST_F(Hpgl2Plots, labelsFollowTheirSizeOriginAndDirection) {
    for (const std::string font : {"", "SD2,1;", "SD2,1,7,4148;"}) {
        SCOPED_TRACE(font);
        const auto label = [&](const std::string& settings) {
            return measure(font + "SR10,20;PA50,50;" + settings + "LBHH\003");
        };
        // The upward label is the plain one turned by 90 degrees about the pen at 50,50, which
        // takes a point x,y to 100 - y,x. So its top is the plain label's right side, and its left
        // side is 100 less the plain top.
        const CInk plain = label(""), centred = label("LO5;"), upwards = label("DI0,1;");
        EXPECT_NEAR(plain.left, 50, 3);
        EXPECT_NEAR(plain.bottom, 50, 2);
        EXPECT_NEAR(plain.top, 70, 2);
        EXPECT_NEAR(centred.left + centred.right, 100, 6);
        EXPECT_NEAR(centred.bottom + centred.top, 100, 3);
        EXPECT_NEAR(upwards.top, plain.right, 0.5);
        EXPECT_NEAR(upwards.left, 100 - plain.top, 0.5);
    }
}

TEST_F(Hpgl2Plots, aLabelHangsByItsTallestFont) {
    // The code \016 changes to the font of AD, so only the second H is tall. If the label hung by
    // its first font, that H would rise above 50.
    EXPECT_NEAR(measure("SD2,1,4,10;AD2,1,4,40;LO3;PA10,50;LBH\016H\003").top, 50, 2);
}

// The stick font gives every letter the same cell and has no curves; the arc font is proportional and round.
TEST_F(Hpgl2Plots, strokeFontsDiffer) {
    const std::string stick = "SR10,20;PA10,50;", arc = "SD2,1;" + stick;
    const auto widthOf = [&](const std::string& label) { return measure(label).right - 10; };
    // Both labels end with an H, so their right edges are those of the same letter and differ only
    // by the cells before it.
    EXPECT_NEAR(widthOf(stick + "LBIIIH\003"), widthOf(stick + "LBHHHH\003"), 1);
    EXPECT_LT(widthOf(arc + "LBIIIH\003"), widthOf(arc + "LBHHHH\003") - 10);
    const auto areaOf = [&](const std::string& font) { return measure(font + "SR40,80;PA30,10;SD6,-7;LBO\003").area; };
    EXPECT_GT(std::abs(areaOf("") - areaOf("SD2,1;")), 1);
}

TEST_F(Hpgl2Plots, impossibleParametersEndTheJob) {
    // The first two break the limits in rasterFillDefinition: a width of 300 is above 255, and a
    // height of 0 is below 1.
    for (const std::string plot :
         {"RF1,300,2;", "RF1,2,0;", "MC1,300;", "PW-1;PA10,10;PD20,20;", "CR5,5,0,9,0,9;PC1,5,5,5;"})
        EXPECT_EQ(errorOf([&] { pagesOf(start + plot); }), errPCL5) << testing::PrintToString(plot);
}

// The numbers are too many bits for a fraction, a coordinate beyond 32 bits, and one without its last digit.
TEST_F(Hpgl2Plots, aDamagedPolylineIsToldAndCostsOnlyItself) {
    for (const std::string polyline : {"PE>\xF9\xBF\xBF;", "PE?????C\xBF;", "PE\xBF\xBF\xBF?;"}) {
        SCOPED_TRACE(testing::PrintToString(polyline));
        CLossReport losses;
        const CLossScope scope(&losses);
        // The second PA20,30 puts the pen back wherever the damaged polyline left it, so the line
        // behind it must cover its usual 600.
        EXPECT_NEAR(measure("PA20,30;" + polyline + "PA20,30;PD80,30;").area, 600, 30);
        EXPECT_EQ(losses.describe(), std::vector<std::string>{"1 line of a plot is damaged and was drawn in part"});
    }
}

TEST_F(Hpgl2Plots, aPolylineWithoutItsTerminatorEndsBeforeTheNextCommand) {
    CLossReport losses;
    const CLossScope scope(&losses);
    // Each of the two lines covers 60 * 10 = 600, so 1200 shows that the polyline was drawn and
    // that the PU behind it was still run as a command.
    EXPECT_NEAR(measure("PA20,30;PEw\xC0\xBFPU20,60PD80,60;").area, 1200, 60);
    EXPECT_TRUE(losses.describe().empty());
}

TEST_F(Hpgl2Plots, penAndCursorAreHandedOverOnRequest) {
    // An odd number before A hands the pen's place to the cursor, so the rule begins at 20; with 0
    // the cursor stays at the left edge. In the third plot the cursor goes 150 dots down, half an
    // inch at 300 to the inch, and the pen takes it over at a height of 50.
    EXPECT_NEAR(measure("PA20,70;\033%1A\033*c30a30b0P").left, 20, 0.5);
    EXPECT_NEAR(measure("PA20,70;\033%0A\033*c30a30b0P").left, 0, 0.5);
    EXPECT_NEAR(measure("\033%0A\033*p90x150Y\033%1BRR10,10;").bottom, 50, 0.5);
}

// Such jobs stay in HP-GL/2 after a reset, and end their pages without PCL.
TEST_F(Hpgl2Plots, aPlottersJobHasPagesOfItsOwn) {
    const std::string plot = "IN;SP1;PA0,0;RR9000,9000;", inPcl = "\033%0A";
    // The second reset ends the first page, PG1 the second, and the two later PG commands with
    // marks before them the third and fourth. The PG right behind PG1 finds an empty page and must
    // not add a fifth.
    const Pages pages = pagesOf(pjlJob(
        "", "HPGL2", "\033E" + plot + inPcl + "\033E" + plot + "PG1;PG;" + plot + inPcl + "\033%0BPG;" + plot + "PG;"));
    ASSERT_EQ(pages.size(), 4u);
    for (const auto& content : pages) {
        EXPECT_EQ(textOf(content), "");
        EXPECT_GT(countInk(render(content, 0.25)), 10000u);
    }
    // In a job that began in PCL, PG doesn't end the page.
    EXPECT_EQ(pagesOf(start + plot + "PG;" + plot).size(), 1u);
}

TEST_F(Hpgl2Plots, aPlotThatIsLargerThanItsSheetIsTold) {
    // Only the first row names std::pair, from which the type of the other rows is deduced. PS
    // counts 1016 units to the inch, so 8400 by 11880 is about 8.27 by 11.69 inches, the size of
    // A4. The flag says whether a loss has to be told.
    for (const auto& [marks, isTold] : {std::pair("PS8400,11880;PD100,100;", false),
                                        {"PS8400;PD100,100;", false},
                                        {"PS11880,8400;PD100,100;", true},
                                        {"PS11880,8400;PA0,0;\033%0A\033*r1A\033*b1W\377\033*rB", false},
                                        {"PS11880,8400;PA0,0;\033%1A\033*r1A\033*b1W\377\033*rB", false},
                                        {"PS16800,11880;PA0,0;\033%1A\033*r1A\033*b1W\377\033*rB", false},
                                        {"PD100,55000;", false},
                                        {"PA0,55000;PD100,55000;", true},
                                        {"PA100,-5000;RR100,100;", true}}) {
        SCOPED_TRACE(marks);
        CLossReport losses;
        const CLossScope scope(&losses);
        pagesOf(pjlJob("", "HPGL2", std::string("IN;SP1;") + marks));
        EXPECT_EQ(!losses.isEmpty(), isTold);
    }
}

// Drivers leave the pen at the origin, which is the foot of a printer's page, but the head of a plotter's sheet. Others
// leave the cursor alone.
TEST_F(Hpgl2Plots, rasterImagesForPlottersHaveASheetWithRoomForThem) {
    // The sheet of 16256 by 12192 plotter units is 16 by 12 inches, at 1016 to the inch. The
    // header below asks for the same in 720ths of an inch: 8640 / 720 = 12 and 11520 / 720 = 16.
    const std::string setup = "\033*t75R\033%0BBP5,1PS16256,12192PUPA0,0\033%",
                      image = "A\033*r8s1A" + withData("*b", "\xFF") + "\033*rB\033E\033%0BPG;",
                      atPen = setup + "1" + image, atCursor = setup + "0" + image;
    const std::string header = "@PJL SET PAPERWIDTH=8640\n@PJL SET PAPERLENGTH=11520\n";
    for (const std::string& job :
         {atPen + atPen, atCursor, pjlJob("", "HPGL2", atCursor), pjlJob(header, "HPGL2", atPen)}) {
        for (const auto& content : pagesOf(job)) {
            EXPECT_NEAR(content->getWidth(), 12 * 96, 0.5);
            EXPECT_NEAR(content->getHeight(), 16 * 96, 0.5);
            // At this scale one dot of the image, 75 to the inch, is one pixel, so the single byte
            // of data gives 8 dark ones.
            EXPECT_EQ(countInk(render(content, 75. / 96)), 8u);
        }
    }
}

// A page may be a printer's, and an earlier plot may have asked for its own sheet alone.
TEST_F(Hpgl2Plots, rasterImagesLeaveOtherSheetsAsTheyAre) {
    const std::string plot = "\033%0BPS16256,12192;", toPcl = "\033%0A",
                      image = "\033*r8s1A" + withData("*b", "\xFF") + "\033*rB", letter = "\033&l2A";
    constexpr double letterWidth = 8.5 * 96, a4Width = 793.7;
    // In the last row the pen stands away from the origin when PCL takes over. The cursor is then
    // within the text length, so hpgl2_run drops the plot's size and the image goes on A4.
    for (const auto& [job, width] : {std::pair(letter + plot + toPcl + image, letterWidth),
                                     {pjlJob("@PJL SET PAPER=LETTER\n", "PCL", plot + toPcl + image), letterWidth},
                                     {letter + "\033&l1O" + plot + toPcl + image, letterWidth},
                                     {plot + "SP1;PD100,100;" + toPcl + "\f" + image, a4Width},
                                     {plot + "\033E" + image, a4Width},
                                     {plot + "PA2000,3000;\033%1A" + image, a4Width}}) {
        SCOPED_TRACE(job);
        const Pages pages = pagesOf(job);
        ASSERT_FALSE(pages.empty());
        // The shorter side is compared, so that the landscape page passes with the same width as
        // the upright ones.
        EXPECT_NEAR(std::min(pages.back()->getWidth(), pages.back()->getHeight()), width, 0.5);
    }
}

TEST_F(Hpgl2Plots, rasterImagesThatAreLargerThanTheSheetOfTheirHeaderAreTold) {
    CLossReport losses;
    const CLossScope scope(&losses);
    // The header's sheet is about 8.27 by 11.69 inches, while the plot asks for 16 by 12.
    pagesOf(pjlJob("@PJL SET PAPERWIDTH=5953\n@PJL SET PAPERLENGTH=8419\n", "HPGL2",
                   "PS16256,12192;\033%0A\033*r1A" + withData("*b", "\xFF")));
    EXPECT_FALSE(losses.isEmpty());
}

// A pen that is only lowered leaves a dot of almost no width, also as the last thing that a plot does.
TEST_F(Hpgl2Plots, aLastDotStaysOnItsPage) {
    const std::string dot = "PW5.08;PU50,50;PD;\033%0A";
    // The pen is 20 units wide here, so the dot at 50,50 reaches 10 above it. It has no cap before
    // its start, which keeps its left edge at 50. Nothing follows PD in the plot, so hpgl2_run
    // itself has to draw the dot on leaving.
    EXPECT_NEAR(measure(dot).top, 60, 0.5);
    EXPECT_NEAR(measure(dot).left, 50, 0.5);
    // The x gives the second page something to show. No path may be on it, as the PU there would
    // otherwise release a dot left over from the first page.
    const Pages pages = pagesOf(start + dot + "\f\033%0BPU;\033%0Ax");
    ASSERT_EQ(pages.size(), 2u);
    CEDLVector<shared_ptr<IDOMNode>> paths;
    pages[1]->findNodesOfType(eNodePath, paths, false);
    EXPECT_EQ(paths.size(), 0u);
}

// The hatch lines stand 20 user units apart. In a frame of half the size they still pass through the anchor.
TEST_F(Hpgl2Plots, theAnchorFollowsTheFrame) {
    const std::string hatch = "PW0.635;AC10,0;FT3,20,90;", fill = "PA0,0;RA100,100;";
    // A hatch line runs through the anchor at x = 10 and is 2.5 units wide, so its left edge is at
    // 10 - 1.25 = 8.75.
    EXPECT_NEAR(measure(hatch + fill).left, 8.75, 0.5);
    // In the half-size frame the anchor lies at 5 of the measured units. The pen's width is in
    // millimetres and doesn't shrink, so the edge is at 5 - 1.25 = 3.75.
    EXPECT_NEAR(measure(hatch + "\033%0A\033*c360x360Y\033%0B" + fill).left, 3.75, 0.5);
}

TEST_F(Hpgl2Plots, randomPlotsDoNoHarm) {
    const std::string commands =
        "AAACADARATBRBZCFCICPCRDFDIDRDTDVEAEPERESEWFIFNFPFTINIPIRIWLALBLMLOLTMCNPPAPCPDPEPMPRPU"
        "PWRARFRORRRTSASBSCSDSISLSMSPSRSSSVTDTRULWGWU";
    const char* const values[] = {"0", "1", "2", "3", "4", "-1", "0.00001", "21", "90", "999", "32767", "1073741823"};
    // The fixed seed gives the same plots each time, so the run number in a failure is enough to
    // find its plot again.
    std::mt19937 random(7);
    input->setFlattenRops(false);
    for (int run = 0; run < 200; ++run) {
        std::string plot;
        for (int i = 0; i < 100; ++i) {
            // The offset is always even, so the two letters taken are one whole command of the
            // list.
            plot += commands.substr(random() % (commands.size() / 2) * 2, 2);
            for (auto count = random() % 7; count > 0; --count)
                plot += std::string(values[random() % std::size(values)]) + ",";
            // The code \003 ends a label, so that an LB doesn't swallow the commands behind it.
            plot += ";\003";
        }
        const int32_t error = errorOf([&] { pagesOf(start + plot); });
        EXPECT_TRUE(error == 0 || error == errPCL5) << "run " << run << ": " << error;
    }
}

} // namespace
} // namespace DrunVexa::pcl5
