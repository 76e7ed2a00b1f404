// Selecting fonts, and downloading them in each format.
#include "drunvexa/pcl5in/pcl5test.h"

#include "controller/losses.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domfonttype3.h"
#include "dom/nodes/domglyphs.h"
#include "drunvexa/pclfonts/builtinfonts.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {
namespace {

class Pcl5Fonts : public Pcl5Test {
protected:
    struct Header {
        int format = 0;
        int size = 64;
        int type = 2;
        int orientation = 0;
        bool proportional = true;
        int symbolSet = 341;
        int pitch = 120;  // 10 characters an inch for a bitmap font
        int height = 200; // 12 points
        int typeface = 4099;
    };
    static std::string header(const Header& fields, const std::string& rest = "") {
        std::string data = words({fields.size, fields.format << 8 | fields.type, 0, 0, 0, 0,
                                  fields.orientation << 8 | fields.proportional, fields.symbolSet, fields.pitch,
                                  fields.height, 0, 0, fields.typeface & 255, fields.typeface & 0xFF00});
        data.resize(64);
        return withData(")s", data + rest);
    }
    static std::string character(int code, const std::string& data) {
        return "\033*c" + std::to_string(code) + "E" + withData("(s", data);
    }
    // Three rows of four dots that stand on the baseline; it advances five dots.
    static std::string bitmap(int dataClass, const std::string& rows, int left = 0, int top = 3) {
        return words({0x400, 14 << 8 | dataClass, 0, left, top, 4, 3, 20}) + rows;
    }

    static std::string segment(const std::string& name, const std::string& data) {
        return name + words({int(data.size())}) + data;
    }
    static std::string trueTypeHeader(const CCutFont& cut, const std::string& segments = "") {
        return header({.format = 15, .size = 72, .pitch = 569},
                      words({2048, 0, 0, 0x100}) + segment("GT", cut.tables) + segments + words({0xFFFF, 0, 0}));
    }
    static std::string trueTypeCharacter(const CCutFont& cut, char letter, int code = 0) {
        const auto& [glyph, outline] = cut.glyphs.at(letter);
        return character(code ? code : letter,
                         words({0xF00, 0x20F, int(outline.size()) + 4, glyph}) + outline + words({0}));
    }

    shared_ptr<IDOMGlyphs> lastRun(const std::string& job) {
        CEDLVector<shared_ptr<IDOMNode>> runs;
        pagesOf(job).at(0)->findNodesOfType(eNodeGlyphs, runs, false);
        return dynamicCast<IDOMGlyphs>(runs.back());
    }
    // The name in the table of built-in fonts, or "drawn", and the size in points.
    std::string fontOf(const std::string& job) {
        const shared_ptr<IDOMGlyphs> run = lastRun(job);
        std::string name = "drawn";
        if (const auto font = dynamicCast<IDOMFontOpenType>(run->getFont()))
            name = font->getPostScriptName(factory, 0);
        return name + " " + std::to_string(std::lround(run->getRenderTransform().a * 72 / 96 * 100));
    }

    const std::string hook = bitmap(1, bytes({0xF0, 0x80, 0x80}));
};

TEST_F(Pcl5Fonts, characteristicsSelectTheClosestFace) {
    const std::string soft = "\033*c1D" + header({.typeface = 4500}) + character('A', hook);
    const std::string oddSet = "\033*c1D" + header({.symbolSet = 3210}) + character('A', hook);
    const struct {
        std::string job;
        const char* font;
    } cases[] = {
        {"", "NimbusMonoPS-Regular 1200"},
        {"\033(s20h3b1S", "NimbusMonoPS-BoldItalic 600"},
        {"\033(s1p10v4101T", "PrintRoman-Regular 1000"},
        {"\033(s1p10v3b4148T", "PrintGrotesque-Bold 1000"},
        {"\033(s1p10v8244T", "PrintGrotesque-Regular 1000"}, // the same family of another vendor
        {"\033(s1p10v4s4101T", "PrintGrotesqueNarrow-Regular 1000"},
        {"\033(s16.67h8.5v0T", "drawn 850"},
        {"\033(19U\033(s16.67h8.5v0T", "NimbusMonoPS-Regular 720"},
        {"\033(19M\033(s1p16686T", "StandardSymbolsPS 1200"},
        {"\033(579L", "PrintSigns-Regular 1200"},
        {"\033(999Z\033(s1p4101T", "PrintRoman-Regular 1200"},
        {"\033)s1p4101T\x0e", "PrintRoman-Regular 1200"},
        {"\033(s1p4101T\033(3@", "NimbusMonoPS-Regular 1200"},
        {"\033(s1p4101T\033*c4d6F\033(3@\033(4X\033(s20V", "PrintRoman-Regular 2000"},
        {"\033(s16.67h8.5v0T\033*c4d6F\033(3@\033(4X", "drawn 850"},
        {"\033*c4d6F\033(4X\033(s20H", "NimbusMonoPS-Regular 602"}, // in quarter points
        {soft + "\033(s1p4500T", "drawn 1200"},
        {soft + "\033(s1p13v4500T", "PrintRoman-Regular 1300"},
        {soft + "\033(1X", "drawn 1200"},
        {soft + "\033(1X\033*c2F", "PrintRoman-Regular 1200"},
        {soft + "\033*c6F\033(s1p4500T", "PrintRoman-Regular 1200"},
        {soft + "\033E\033(1X", "NimbusMonoPS-Regular 1200"},
        {soft + "\033*c5F\033E\033(1X", "drawn 1200"},
        {oddSet + "\033(100J", "drawn 1200"},
        {withData("&n", bytes({0, 'f'})) + header({}) + character('A', hook) + "\033*c9D" + withData("&n", "\1f") +
             "\033(9X",
         "drawn 1200"},
        {"@PJL SET PITCH=12\n@PJL ENTER LANGUAGE=PCL\n", "NimbusMonoPS-Regular 1000"},
        {"@PJL SET FONTNUMBER=5\n@PJL ENTER LANGUAGE=PCL\n\033(s4099T\033E", "PrintRoman-Bold 1200"},
        {"@PJL SET FONTNUMBER=79\n@PJL ENTER LANGUAGE=PCL\n", "StandardSymbolsPS 1200"},
        {"@PJL SET FONTNUMBER=80\n@PJL ENTER LANGUAGE=PCL\n", "drawn 850"},
        {"@PJL SET FONTNUMBER=81\n@PJL ENTER LANGUAGE=PCL\n", "NimbusMonoPS-Regular 1200"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(fontOf(c.job + "A"), c.font) << testing::PrintToString(c.job);

    // A label keeps the font that was the closest before the download, until it is asked for again.
    const std::string define = "\033%0BSB1;SD1,341,2,1,4,12,7,4500;", label = "\033%0BLBA\3";
    EXPECT_EQ(fontOf(define + "\033%0A" + soft + label), fontOf(define + "LBA\3"));
    EXPECT_EQ(fontOf(soft + define + "LBA\3").substr(0, 5), "drawn");
}

TEST_F(Pcl5Fonts, courierOfMediumWeightCanBeDark) {
    const auto countInkOf = [&](const std::string& settings, const std::string& text) {
        return countInk(render(pagesOf(settings + "@PJL ENTER LANGUAGE=PCL\n" + smallPage + text).at(0), 600.0 / 96));
    };
    const std::string dark = "@PJL SET COURIER=DARK\n", medium = "\033*p100YH", bold = "\033(s3B" + medium;
    EXPECT_GT(countInkOf(dark, medium), 1.3 * countInkOf("", medium));
    EXPECT_EQ(countInkOf(dark, bold), countInkOf("", bold));
}

TEST_F(Pcl5Fonts, boxesOfCourierHaveNoGaps) {
    const std::string box = "\033*p50Y\xDA\xC4\xBF\r\n\xC0\xC4\xD9";
    const CPicture picture = render(pagesOf(smallPage + box).at(0), 300.0 / 96);
    for (uint32_t x = 15; x <= 75; ++x)
        EXPECT_EQ(picture.at(x, 37)[0], 0) << x;
    for (uint32_t y = 37; y <= 87; ++y)
        EXPECT_EQ(picture.at(15, y)[0], 0) << y;
}

TEST_F(Pcl5Fonts, proportionalTextHasThePrintersWidths) {
    // In units of 1/1200 inch the printer's W is 188 wide at 12 points, its i 55 and its space 59.
    const std::string times = "\033&u1200D\033(s1p4101T";
    EXPECT_EQ(textOf(times + "Wi i"), "W@0,900 i@1128,900 i@1812,900");
    EXPECT_EQ(textOf(times + "\033&k10H i"), "i@600,900");
    EXPECT_EQ(textOf(times + "W\bii"), "W@0,900 i@399,900 i@1128,900");
}

TEST_F(Pcl5Fonts, aDownloadWithoutAPitchHasCouriersColumns) {
    const std::string font = header({.proportional = false, .pitch = 0, .typeface = 4500}) + character('A', hook);
    EXPECT_EQ(textOf(font + "\033(s4500TAA"), "A@0,900 A@720,900");
    EXPECT_EQ(textOf(font + "\033(0XAA"), "A@0,900 A@720,900");
}

TEST_F(Pcl5Fonts, symbolSetsMapCodes) {
    const std::string definition = words({18, 3210, 0x301, 65, 67, 0, 0, 0, 1, 0x20AC, 0xFFFF, 'x'});
    const std::string define = "\033*c3210R" + withData("(f", definition);
    EXPECT_EQ(textOf("\033(0N\xE9\033(8U\xC5\033(10U\x82"), "U233@0,900 U233@720,900 U233@1440,900");
    EXPECT_EQ(textOf("\033(s16.67h8.5v0T\x82"), "U233@0,900");
    EXPECT_EQ(textOf("\033(8U\xA9"), "U715@0,900"); // an accent that this face has as another character
    EXPECT_EQ(textOf("@PJL SET SYMSET=roman9\n@PJL ENTER LANGUAGE=PCL\n\xBA"), "U8364@0,900");
    EXPECT_EQ(textOf(define + "\033(100JABCD"), "U8364@0,900 x@1440,900");
    // This set has the characters 34 and 35 of the master symbol list, and names a collection of that.
    const std::string listed = words({18, 3210, 0x101, 65, 66, 0x8000, 0, 0, 0, 35, 34});
    EXPECT_EQ(textOf("\033*c3210R" + withData("(f", listed) + "\033(100JAB"), "B@0,900 A@720,900");
    // No face has all that this set requires, so the text is in the default one.
    const std::string demanding = words({18, 3210, 0x301, 65, 67, 0, 0, 0, 0xFF, 0x20AC, 0xFFFF, 'x'});
    EXPECT_EQ(textOf("\033*c3210R" + withData("(f", demanding) + "\033(100JA"), "A@0,900");
    EXPECT_EQ(textOf(define + "\033(100JA\033*c2SA"), "U8364@0,900 A@720,900");
    EXPECT_EQ(textOf("\033*c3210R" + withData("(f", definition.substr(0, 21)) + "\033(100JA"), "A@0,900");
}

TEST_F(Pcl5Fonts, aMissingSymbolSetIsToldWhereItMatters) {
    CLossReport losses;
    const CLossScope scope(&losses);
    EXPECT_EQ(textOf("\033(10RA"), "A@0,900");
    EXPECT_TRUE(losses.isEmpty());
    textOf("\033(10R\xC1");
    EXPECT_EQ(losses.describe(),
              std::vector<std::string>{"1 symbol set isn't available; some characters may be wrong (10R)"});
}

TEST_F(Pcl5Fonts, anUnboundDownloadIsIndexedByTheMasterSymbolList) {
    // The characters 34 and 35 of that list are A and B.
    const std::string outline = words({0xA00, 0x204, 2, 0});
    const std::string font =
        header({.format = 11, .size = 88, .type = 10, .symbolSet = 56, .pitch = 30, .typeface = 4500},
               words({50}) + std::string(22, '\0')) +
        character(34, outline);
    EXPECT_EQ(textOf(font + "\033(8U\033(s1p4500TAB"), "A@0,900");
    EXPECT_EQ(textOf(font + "\033(9N\033(s1p4500TAB"), "A@0,900"); // a set that is younger than the list
}

TEST_F(Pcl5Fonts, bitmapCharactersComeBackDotForDot) {
    const auto print = [&](const std::string& font, const std::string& text) {
        return pictureOf(smallPage + font + "\033(0X\033*p3Y" + text, 10, 3, 300);
    };
    const std::string font = header({});
    EXPECT_EQ(print(font + character('A', hook), "AA"), "####.####./#....#..../#....#....");
    EXPECT_EQ(print(font + character('A', bitmap(2, bytes({1, 1, 2, 1, 0, 0, 4}))), "A"),
              ".##......./.##......./####......");
    EXPECT_EQ(print(font + character('A', bitmap(1, "\xF0")) + withData("(s", "\4\1\x10"), "A"),
              "####....../...#....../..........");
    EXPECT_EQ(print(font + character(0, hook), withData("&p", bytes({0}), 'X')), "####....../#........./#.........");
    EXPECT_EQ(print(font + character('A', hook), "A" + character('A', bitmap(1, "\x10\x10\x10")) + "A"),
              "####....#./#.......#./#.......#.");
    EXPECT_EQ(print(font + character('A', hook), "A\033*c3FA"), "####....../#........./#.........");
    EXPECT_EQ(print(header({.orientation = 2}) + character('A', bitmap(1, bytes({0xF0, 0x80, 0x80}), -4, 0)), "A"),
              "...#....../...#....../####......");
    const std::string coarse = header({.format = 20, .size = 68, .height = 100}, words({150, 150}));
    const std::string coarseUniversal =
        header({.format = 16, .size = 72, .height = 100},
               words({0, 0, 0, 0xFE00}) + "BR" + words({0, 4, 150, 150}) + words({0xFFFF, 0, 0}));
    for (const std::string& coarseFont : {coarse, coarseUniversal})
        EXPECT_EQ(print(coarseFont + character('A', hook), "A"), "##......../##......../##........");
    // The glyphs are handed on in a space of at least 100 units.
    const Rect box =
        dynamicCast<IDOMType3Font>(lastRun(font + character('A', hook) + "\033(0XA")->getFont())->getBBox();
    EXPECT_NEAR(std::min(box.width, box.height), 100, 0.01);
}

TEST_F(Pcl5Fonts, damagedDownloadsAreToldAndTheJobGoesOn) {
    const std::string huge = words({0x400, 14 << 8 | 2, 0, 0, 0, 65535, 65535, 20, 0xFFFF});
    CLossReport losses;
    const CLossScope scope(&losses);
    EXPECT_EQ(textOf(header({}) + character('A', bitmap(2, bytes({0, 5}))) + character('B', huge) + "\033*c1D" +
                     header({.format = 5}) + withData(")s", std::string(26, '\0')) + "\033(1XZ"),
              "Z@0,900");
    EXPECT_EQ(losses.describe(),
              (std::vector<std::string>{"2 downloaded characters are damaged and were left out",
                                        "2 downloaded fonts are damaged; others are used in their place"}));
}

// The other characters are drawn, also where a plot shows only the outlines of its labels.
TEST_F(Pcl5Fonts, anOutlineThatBreaksOffCostsOnlyItsCharacter) {
    CCutFont cut = cutFont("Arial", "Rg");
    std::string& outline = cut.glyphs.at('R').outline;
    outline.resize(outline.size() / 4 * 2);
    const std::string font = trueTypeHeader(cut) + trueTypeCharacter(cut, 'R') + trueTypeCharacter(cut, 'g');
    for (const char* text : {"\033(0X\nRg", "\033*c720x720y0T\033%0BIN;SP1;FI0;SS;CF1;LBRg\3\033%0A"}) {
        SCOPED_TRACE(text);
        CLossReport losses;
        const CLossScope scope(&losses);
        EXPECT_GT(countInk(render(pagesOf(smallPage + font + text).at(0), 3)), 100u);
        EXPECT_EQ(losses.describe(),
                  std::vector<std::string>{"1 font is damaged; some of its characters could not be drawn"});
    }
}

TEST_F(Pcl5Fonts, intellifontContoursAreFilled) {
    // With 50 units in an em of 12 points, a unit is a dot. The hole runs the other way round.
    const auto square = [](int low, int high) {
        return words({4, 0, low, high, high, low, 5380 + low, 5380 + low, 5380 + high, 5380 + high});
    };
    const std::string metrics = words({0, 0, 0, 0, 0, 0, 4, 0, 0, 0});
    const std::string tree = words({2, 0, 50, 1, 42, 0xFFFF, 70, 0, 0xFFFF, 0xFFFF});
    const std::string ring = words({0xA00, 0x203, 90, 10, 0, 30, 50}) + metrics + tree + square(0, 3) + square(1, 2);
    const std::string pairAndItself = words({0xA00, 0x204, 8, 0x300, 'A', 0, 0, 'A', 4, 0, 'B', 0, 0});
    const std::string font = header({.format = 10, .size = 66, .pitch = 30}, words({50})) +
                             character('B', pairAndItself) + character('A', ring) + "\033(0X\033*p3Y";
    // Pixels that a fill only touches are painted too, so it is drawn finer and sampled in the dots' middles.
    const CPicture picture = render(pagesOf(smallPage + font + "BA").at(0), 1200.0 / 96);
    std::string middleRow;
    for (uint32_t x = 0; x < 12; ++x)
        middleRow += picture.at(4 * x + 2, 6)[0] == 0 ? '#' : '.';
    EXPECT_EQ(middleRow, "#.#.#.#.#.#.");
    // The original loses a character after it was copied.
    EXPECT_EQ(textOf(font + "\033*c1d6F\033*c0d65e3FA\r\033(1X\033*p0YA"), "A@0,0");
}

// The download is cut from a built-in face, and so must draw like it.
TEST_F(Pcl5Fonts, aTrueTypeDownloadDrawsLikeItsFile) {
    const CCutFont cut = cutFont("Arial", "Rg");
    const auto download = [&](char letter) { return trueTypeCharacter(cut, letter); };
    const std::string font = trueTypeHeader(cut, segment("GC", words({0, 'g', 0})));

    // The second page has a character that came after the first was finished, and one that the font lacks.
    const Pages soft = pagesOf(smallPage + font + download('R') + "\033(0X\nR\f\r\n" + download('g') + "Rgx");
    const Pages builtIn = pagesOf(smallPage + "\033(s1p16602T\nR\f\r\nRgg");
    for (size_t i = 0; i < 2; ++i) {
        const CPicture picture = render(soft.at(i), 3);
        EXPECT_GT(countInk(picture), 200u);
        EXPECT_EQ(picture.countDifferences(render(builtIn.at(i), 3)), 0u) << i;
    }

    // The codes are those of the font's own symbol set, which is PC-8 here.
    EXPECT_EQ(textOf(font + trueTypeCharacter(cut, 'R', 0x82) + "\033(0X\x82"), "U233@0,900");

    // Drivers that need few characters of a large font send few of its metrics.
    CCutFont shortened = cut;
    constexpr size_t sizeOfMetrics = 12 + 2 * 16 + 12; // in the third entry of the directory
    shortened.tables.replace(sizeOfMetrics, 4, words({0, 16}));
    const Pages few = pagesOf(smallPage + trueTypeHeader(shortened) + download('R') + "\033(0X\nR");
    EXPECT_EQ(render(few.at(0), 3).countDifferences(render(builtIn.at(0), 3)), 0u);

    // A copy keeps the character that the original loses, and a label is centred by the glyph's bounds.
    const std::string copied = trueTypeHeader(cut) + download('R') + "\033(0X\033*c1d6F\033*c0d82e3F";
    EXPECT_EQ(textOf(copied + "R\r\033(1X\nR"), "R@0,2100");
    const std::string label = "SP1;LO4;PA500,200;LBR\3";
    const CPicture ours = render(pagesOf(copied + "\033%0BSD4,12;FI1;" + label).at(0));
    const CPicture theirs = render(pagesOf("\033%0BSD2,1,4,12,7,16602;" + label).at(0));
    EXPECT_EQ(ours.countDifferences(theirs), 0u);
    EXPECT_GT(countInk(ours), 20u);

    // The download has no M to measure, but its labels are as large as they should be.
    const std::string large = "SP1;SI2,3;PA500,200;LBR\3";
    const double inkOfOurs = countInk(render(pagesOf(copied + "\033%0BFI1;" + large).at(0)));
    EXPECT_NEAR(inkOfOurs / countInk(render(pagesOf("\033%0BSD2,1,7,16602;" + large).at(0))), 1, 0.1);
}

// Some drivers send each glyph with the hints of another, which would garble it in a written document.
TEST_F(Pcl5Fonts, downloadedGlyphsLoseTheirHints) {
    CCutFont cut = cutFont("Arial", "R");
    std::string& outline = cut.glyphs.at('R').outline;
    const size_t lengthAt = 10 + 2 * size_t(outline[1]); // behind the last points of the contours
    const std::string program = "instructions";
    outline.replace(lengthAt, 2 + size_t(uint8_t(outline[lengthAt]) << 8 | uint8_t(outline[lengthAt + 1])),
                    words({int(program.size())}) + program);
    CEDLString file;
    IInputStream::readAllToString(
        lastRun(trueTypeHeader(cut) + trueTypeCharacter(cut, 'R') + "\033(0XR")->getFont()->getStream(), file);
    EXPECT_GT(file.size(), outline.size());
    EXPECT_EQ(file.find(program), CEDLString::npos);
}

TEST_F(Pcl5Fonts, verticalTextTurnsFullWidthGlyphs) {
    // The width of R becomes the em, so that R is as wide as an ideograph. It stands in for W in vertical text.
    constexpr size_t unitsPerEm = 76 + 18; // in the first table, behind the directory
    constexpr int widthOfR = 1479;
    CCutFont cut = cutFont("Arial", "RWi");
    cut.tables.replace(unitsPerEm, 2, words({widthOfR}));
    const int upright = cut.glyphs.at('W').index, vertical = cut.glyphs.at('R').index;
    std::string font = trueTypeHeader(cut, segment("VR", words({0, -400})) +
                                               segment("VT", words({upright, vertical, 0xFFFF, 0xFFFF})));
    for (const char letter : {'R', 'W', 'i'})
        font += trueTypeCharacter(cut, letter);
    font += "\033(0X";
    const struct {
        const char* text;
        bool sideways;
        int glyph;
    } cases[] = {
        {"W", false, upright},
        {"\033&c-1TW", true, vertical},
        {"\033&c-1Ti", false, cut.glyphs.at('i').index},
        {"\033&c-1TW\033&c0TW", false, upright},
    };
    for (const auto& c : cases) {
        const shared_ptr<IDOMGlyphs> run = lastRun(font + c.text);
        EXPECT_EQ(run->isSideways(), c.sideways) << c.text;
        EXPECT_EQ(run->getGlyphData()[0].glyphIndex, c.glyph) << c.text;
    }
}

} // namespace
} // namespace DrunVexa::pcl5
