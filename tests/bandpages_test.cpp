// Pages drawn from their display lists look like pages that are painted at once, however many bands they take and
// wherever the list lies.
#include "psinstance.h"

#include "platform/testhost.h"
#include "rip/displaylist/list.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <map>
#include <numeric>
#include <random>
#include <string>
#include <vector>

namespace {

using Pixels = std::vector<uint8_t>;

// Two digits make a byte, so 3 bytes give 6 digits. With a fixed seed the generator yields the
// same digits in every run of the tests.
std::string randomHex(std::mt19937& random, int bytes) {
    std::string data;
    for (int digit = 0; digit < 2 * bytes; ++digit)
        data += "0123456789abcdef"[random() % 16];
    return data;
}

// Draws one program through several output types and compares the gray pixels. At 72 dpi a unit of
// PostScript is one pixel, so the numbers in the programs are pixels from the lower left corner,
// whereas the rows in Pixels begin at the top. Pages of one test go through the same instance, one
// after the other.
struct BandPages : testing::Test {
    static constexpr int width = 150, height = 211;
    PsInstance instance{PS_LIBRARY};

    // The last gray page. `options` are those of the output type.
    Pixels page(const std::string& type, const std::string& options, const std::string& program) {
        const std::string file = "bandpages_test.raw"; // in the folder of the instance's %os%
        // This text isn't a format string, so both percent signs reach the instance as they stand.
        // A showpage follows the program, so programs needn't end their last page themselves.
        instance.runJob("<< /OutputDevice (" + type + ";dpi=72;width=" + std::to_string(width) +
                        "p;height=" + std::to_string(height) + "p;bits=8;format=vexaraw;filename=%%os%%" + file +
                        options + ") >> setpagedevice\n" + program + "\nshowpage\n");
        EXPECT_EQ(instance.takeOutput(), "");
        const std::string bytes = platform::read_bytes(file);
        std::remove(file.c_str());
        constexpr size_t header = 48, size = size_t{width} * height;
        EXPECT_EQ(bytes.size(), header + size);
        // A missing or short file counts as a failure, but the test goes on. The smaller of the
        // two lengths keeps the iterator within the bytes, and the resize fills up with zeros, so
        // callers may index a full page.
        Pixels pixels(bytes.begin() + static_cast<std::ptrdiff_t>(std::min(header, bytes.size())), bytes.end());
        pixels.resize(size);
        return pixels;
    }

    // The page painted at once is the reference. It must have more than 100 pixels of pure black,
    // or two empty pages would pass as equal. Programs whose own marks are gray therefore add a
    // black rectangle.
    void expectSame(const std::string& program) {
        const Pixels plain = page("filepage", "", program);
        EXPECT_GT(std::count(plain.begin(), plain.end(), 0), 100) << program;
        // One band; many; and so little memory that the records are spilled.
        for (const char* options :
             {"", ";bandsize=1600", ";bandsize=1600;bufsize=5000", ";totalsize=8000;bandsize=3040"}) {
            const Pixels banded = page("fileband", options, program);
            size_t different = 0, first = 0;
            // Runs backwards, so that `first` ends up as the lowest index that differs, which the
            // message splits into column and row.
            for (size_t i = plain.size(); i-- > 0;)
                if (plain[i] != banded[i]) {
                    ++different;
                    first = i;
                }
            EXPECT_EQ(different, 0U) << "bands: '" << options << "', first at column " << first % width << " of row "
                                     << first / width << "\n"
                                     << program;
        }
    }
};

TEST_F(BandPages, PathsOfEveryKind) {
    expectSame("10 10 40 60 rectfill");
    expectSame("20 setlinewidth 1 setlinejoin 30 30 moveto 120 180 lineto 20 150 lineto stroke");
    // Line number i runs from (10i, 0) to (150, 10i). All 21 of them are subpaths of one path, and
    // so of a single stroke.
    expectSame("[7 3] 2 setdash 0 1 20 { 10 mul dup 0 moveto 150 exch lineto } for stroke");
    // Mitres and caps reach into bands that their subpaths and dashes stay clear of.
    expectSame("12 setlinewidth 20 setmiterlimit 0 37 111 { 20 exch moveto 6 30 rlineto 6 -30 rlineto } for stroke");
    // Projecting caps add half the line's width at both ends, which makes a dash of 3 units 27
    // long.
    expectSame("24 setlinewidth 2 setlinecap [3 50] 0 setdash 10 10 moveto 140 200 lineto stroke");
    expectSame("10 10 moveto 200 10 -40 190 120 200 curveto closepath eofill");
    expectSame("30 40 moveto 100 60 lineto 60 150 lineto closepath gsave fill grestore 9 setlinewidth stroke");
    // The operator rectfill leaves the current path alone, so eofill still finds the rectangle of
    // the whole page.
    expectSame("0 0 moveto 150 0 lineto 150 211 lineto 0 211 lineto closepath 40 40 70 120 rectfill eofill");
}

TEST_F(BandPages, Clips) {
    // Bars of one row at every third height, cut by a circle. The clip thus meets marks in nearly
    // every band it touches.
    expectSame("75 100 60 0 360 arc clip 0 3 211 { 0 exch 150 1 rectfill } for");
    // After clip the path is still there, so newpath must precede the next arc, or both circles
    // would be one path. The two clips intersect in a lens, since the centres lie 55 apart and the
    // radii are 60 and 50. What follows grestore must be free of them again.
    expectSame("gsave 75 100 60 0 360 arc clip newpath 20 100 50 0 360 arc clip newpath 0 0 150 211 rectfill grestore "
               "140 0 10 211 rectfill gsave 0 0 10 10 rectclip 0 0 99 99 rectfill grestore 0 200 150 3 rectfill");
    // Step i clips to a strip 3 wide at x = 5i and fills 10 rows from y = 5i. The pieces climb
    // across the page, and each has a clip of its own. The last one, at x = 150, lies beside the
    // page.
    expectSame("0 1 30 { 5 mul gsave dup 0 3 211 rectclip 0 exch 150 10 rectfill grestore } for");
    expectSame("10 50.6 130 100 rectclip 0 0 150 50.5 rectfill"); // they share a row of pixels, without meeting in it
}

// More marks, with states between them, than fit the small budget.
TEST_F(BandPages, ManyMarks) {
    // The seed is set within the program, so that the reference and the banded pages draw the same
    // random marks. The line width goes from 0.3 to 2.1 in steps of 0.3, and each mark has its own
    // matrix, so little state can be shared between neighbours.
    expectSame(
        "7 srand 0 1 1500 { 7 mod 1 add 0.3 mul setlinewidth gsave rand 150 mod rand 211 mod translate rand 360 mod "
        "rotate 0 0 moveto rand 40 mod 5 lineto 3 rand 30 mod lineto rand 2 mod 0 eq { fill } { closepath stroke } "
        "ifelse grestore } for");
}

TEST_F(BandPages, MarksThatEachHaveTheirOwnColourAndPlace) {
    // Red grows by 1/1500 with each mark, so no two marks have the same colour. The rectangle at
    // the start supplies the black pixels that expectSame asks for.
    expectSame(
        "7 srand 10 10 40 60 rectfill 1 1 1500 { gsave 1500 div rand 9 mod 9 div 0 setrgbcolor rand 150 mod rand "
        "211 mod translate 0 0 moveto rand 9 mod 5 lineto stroke 0 0 5 3 rectfill grestore } for");
}

TEST_F(BandPages, TransferFunctionsHoldForTheMarksBehindThem) {
    // The first square stays black, as it was painted before the function was set. The second one
    // is black turned to white, and the third has 1 - 0.8 = 0.2 as its gray.
    expectSame("10 10 50 50 rectfill { 1 exch sub } settransfer 80 80 50 50 rectfill 0.8 setgray 80 10 50 50 rectfill");
}

// The page read back is the last one, and marks of an earlier page or copy must not get into it.
// With the user parameter set to false, copypage keeps the marks: 50 columns from 10 and 50
// columns from 60 add up to the 100 by 100 square of the reference.
TEST_F(BandPages, CopiesAndPagesInTurn) {
    const std::string first = "10 10 100 100 rectfill";
    const Pixels expected = page("filepage", "", first);
    EXPECT_EQ(page("fileband", ";bandsize=1600", "0 0 50 211 rectfill showpage " + first), expected);
    EXPECT_EQ(page("fileband", ";bandsize=1600", "/#copies 3 def " + first), expected);
    EXPECT_EQ(page("fileband", ";bandsize=1600",
                   "<< /copypageL3 false >> setuserparams 10 10 50 100 rectfill copypage 60 10 50 100 rectfill"),
              expected);
}

// The cell paints nothing, so filling with it must leave the page as it was, and the black comes
// from `plain`. The order varies: the pattern after the marks, on the page before them, and as the
// current colour at showpage.
TEST_F(BandPages, PatternsEndWithTheirMarks) {
    const std::string plain = " 0 setgray 10 10 100 190 rectfill ";
    const std::string pattern =
        " /Pattern setcolorspace << /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 1 1] "
        "/XStep 2 /YStep 2 /PaintProc { pop } >> matrix makepattern setcolor 0 0 9 211 rectfill ";
    expectSame(plain + pattern);
    expectSame(pattern + "showpage" + plain);
    expectSame(pattern + "0 setgray showpage" + plain);
    // The restore takes the pattern and its colour space away before showpage, while the page is
    // still to be drawn from its list. The tint goes to all four inks, which makes the right side
    // black.
    expectSame("save /Pattern setcolorspace << /PatternType 2 /Shading << /ShadingType 2 /Coords [0 0 150 0] "
               "/ColorSpace [/Separation /Ink /DeviceCMYK { dup dup dup }] /Function << /FunctionType 2 /Domain [0 1] "
               "/N 1 >> >> >> matrix makepattern setcolor 0 0 150 211 rectfill restore");
}

// An image dictionary of gray samples on the unit square.
std::string grayImage(int width, int height, const std::string& data, const std::string& more = "") {
    // The matrix puts the first row of samples at the bottom, at y = 0. Spaces between the hex
    // digits have no effect. Data that is shorter than the image is used again from its start, so
    // `00ff` can fill 100 by 100 samples with alternating columns.
    const std::string w = std::to_string(width), h = std::to_string(height);
    return " << /ImageType 1 /Width " + w + " /Height " + h + " /BitsPerComponent 8 /Decode [0 1] /ImageMatrix [" + w +
           " 0 0 " + h + " 0 0] /DataSource <" + data + "> " + more + " >> ";
}

TEST_F(BandPages, patternProceduresMayUseNamesThatAreDefinedLater) {
    // The procedure needs `later`, which doesn't exist yet when makepattern runs. The mark and the
    // dictionary that it has put on the stacks by then are there to show whether a failed attempt
    // is undone.
    const std::string pattern = "/P << /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 10 10] /XStep 10 /YStep 10 "
                                "/PaintProc { begin mark later pop 0 0 5 10 rectfill end } >> "
                                "[1 0 0 1 2 0] makepattern def ",
                      fill = "[/Pattern] setcolorspace P setcolor 0 0 50 211 rectfill ";
    EXPECT_TRUE(page("fileband", "", pattern + "/later { 0.5 setgray } def " + fill) ==
                page("fileband", "", "/later { 0.5 setgray } def " + pattern + fill));
    // The cell that the first save covers goes with it. The next one serves all later marks.
    instance.runJob(pattern + "/later { (recorded ) print } def save " + fill + "restore " + fill + fill);
    EXPECT_EQ(instance.takeOutput(), "recorded recorded ");
    // If the name is still undefined at the fill, the job must end with the ordinary error, naming
    // `later`, rather than paint an empty cell.
    instance.runJob(pattern + "countdictstack count " + fill);
    EXPECT_EQ(instance.takeOutput(), "%%[ Error: undefined; OffendingCommand: later ]%%\n"
                                     "%%[ Flushing: rest of job (to end-of-file) will be ignored ]%%\n");
}

// Drawing programs fill with such patterns while they draw dashed outlines in another colour.
TEST_F(BandPages, patternsThatAreRecordedLaterKeepTheirStyle) {
    // A pattern draws with the graphics state that was current at makepattern. In the first page
    // `later` is missing at that moment, so the cell can't be drawn until the fill, when `other`
    // has set a line of 8, another dash, gray 0.9 and a font of size 9. None of these may show. In
    // the second page nothing stands between the style and the cell.
    const std::string font = "/F /T << /FontType 3 /FontMatrix matrix /FontBBox [0 0 1 1] /Encoding 256 array "
                             "/BuildGlyph { pop pop 2 0 0 0 1 1 setcachedevice 0 0 1 1 rectfill } >> definefont def F "
                             "3 scalefont setfont ",
                      pattern = "/P << /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 40 10] /XStep 40 /YStep 10 "
                                "/PaintProc { pop 0 5 later 40 5 lineto stroke 2 1 later /a glyphshow } >> "
                                "matrix makepattern def ",
                      later = "/later { moveto } def ",
                      other = "8 setlinewidth 1 setlinecap [2 9] 0 setdash 0.9 setgray F 9 scalefont setfont ",
                      fill = "[/Pattern] setcolorspace P setcolor 0 0 150 211 rectfill ";
    // Each style changes one thing that has to be kept: width and dash, or a colour in a gray,
    // RGB, separation or indexed space. The last two also need their colour space at the later
    // time.
    for (const std::string style : {"3 setlinewidth [5 4] 1 setdash ", "0.6 setgray ", "0 0.7 0.2 setrgbcolor ",
                                    "[/Separation /Ink /DeviceRGB { 0 exch 0.5 }] setcolorspace 0.4 setcolor ",
                                    "[/Indexed /DeviceRGB 1 <000000 40A0F0>] setcolorspace 1 setcolor "})
        EXPECT_TRUE(page("fileband", "", font + style + pattern + later + other + fill) ==
                    page("fileband", "", font + later + style + pattern + fill))
            << style;
}

TEST_F(BandPages, SlantedImagesEndAtTheirOutline) {
    // The unit square becomes a parallelogram with corners at (55, 35), (117, 29), (117, 75) and
    // (55, 81). Its single sample is black, so each pixel that differs is one at the outline.
    expectSame("[62 -6 0 46 55 35] concat" + grayImage(1, 1, "00") + "image");
}

// Bands keep such images turned. Here each pixel's centre lies between two samples.
TEST_F(BandPages, ImagesThatRunDownThePageShowTheSameSamples) {
    // Turned by 270 degrees, the eight columns run down over 4 pixels. The centre of the first
    // pixel is at 0.5 x 8 / 4 = 1, exactly between a black sample and a white one. Both ways of
    // drawing have to choose the same one.
    expectSame("0 100 translate 270 rotate 4 100 scale" + grayImage(8, 2, "00ff00ff00ff00ff 00ff00ff00ff00ff") +
               "image");
}

// Bands keep black and white samples as bits, as far as there are no others.
TEST_F(BandPages, ImagesAreBlackAndWhiteOrGrayInEachPart) {
    // One sample in the middle is gray, and the others are black or white. Its index, 65450, is
    // the start of row 350, so the parts without that row can do with bits. The odd number of
    // columns makes a row end within a byte: 187 = 23 x 8 + 3.
    constexpr int columns = 187, rows = 700;
    std::mt19937 random(5);
    std::string samples;
    for (int i = 0; i < columns * rows; ++i)
        samples += i == columns * rows / 2 ? "80" : random() % 3 ? "ff" : "00";
    const std::string image = grayImage(columns, rows, samples) + "image";
    expectSame("150 211 scale" + image);
    expectSame("0 211 translate 270 rotate 211 150 scale" + image);
}

TEST_F(BandPages, InterpolatedImagesAreSmoothInEveryBand) {
    const std::string smooth = "/Interpolate true";
    // The two samples have their centres at 37.5 and 112.5. Before and behind these the ends stay
    // flat, hence 0 at column 30 and 255 at column 120. Column 56 has its centre at 56.5, which
    // gives (56.5 - 37.5) / 75 x 255 = 65, within the tolerance of 64.
    const Pixels ramp = page("filepage", "", "150 211 scale" + grayImage(2, 1, "00ff", smooth) + "image");
    EXPECT_EQ(ramp[30], 0);
    EXPECT_NEAR(ramp[56], 64, 4);
    EXPECT_NEAR(ramp[75], 128, 4);
    EXPECT_EQ(ramp[120], 255);
    // Five rows of data serve 14 rows, as the string starts over after 15 bytes.
    expectSame("150 211 scale" + grayImage(3, 14, "000000 000000 ff2080 0040ff 10ff00", smooth) + "image");
    // Pages with opacity interpolate amounts of ink, others light, and both have to look the same.
    const auto gradient = [&](const std::string& data) {
        return page("filepage", "", "150 211 scale" + grayImage(8, 2, data, smooth) + "image");
    };
    // The second set is the negative of the first, sample by sample: 10 + ef = ff. The
    // interpolated pixels must therefore add up to exactly 255. A result that was cut off in both
    // pages would give 254 somewhere.
    const Pixels light = gradient("00102040ff804020 08182850f0904838"),
                 ink = gradient("ffefdfbf007fbfdf f7e7d7af0f6fb7c7");
    EXPECT_TRUE(std::ranges::equal(light, ink, [](uint8_t a, uint8_t b) { return a + b == 255; }));
    // A mask of another size, whose staircase becomes a slope.
    const std::string masked = "144 208 scale << /ImageType 3 /InterleaveType 3 /DataDict" +
                               grayImage(2, 2, "00000040", smooth) +
                               "/MaskDict << /ImageType 1 /Width 4 /Height 4 /BitsPerComponent 1 /Decode [1 0] "
                               "/ImageMatrix [4 0 0 4 0 0] /Interpolate true /DataSource <80c0e0f0> >> >> image";
    expectSame(masked);
    const Pixels slope = page("filepage", "", masked);
    // Counts the painted pixels of a row, with y from the bottom. The image's own grays are at
    // most 0x40, far below 200.
    const auto painted = [&](int y) {
        const auto row = slope.begin() + (height - 1 - y) * width;
        return std::count_if(row, row + width, [](uint8_t v) { return v < 200; });
    };
    // The centres of the lowest two rows of the mask are at heights 26 and 78. At 65.5 the edge
    // has moved by (65.5 - 26) / 52 = 0.76 of a step of 36 pixels: 36 + 27 = 63. Likewise 91.5
    // lies 0.26 of the way to the third row: 72 + 9 = 81.
    EXPECT_NEAR(static_cast<double>(painted(65)), 63, 2);
    EXPECT_NEAR(static_cast<double>(painted(91)), 81, 2);
}

TEST_F(BandPages, ImagesWithMasksOfTheirOwnSize) {
    // Image and mask have the same size here, so each sample has one bit: 64 x 96 / 8 = 768 bytes.
    // The program text is made once for all four places, so every page of a comparison has the
    // same samples.
    constexpr int columns = 64, rows = 96;
    std::mt19937 random(2);
    for (const std::string more : {"", "/Interpolate true"}) {
        const std::string image = " << /ImageType 3 /InterleaveType 3 /DataDict" +
                                  grayImage(columns, rows, randomHex(random, columns * rows), more) +
                                  "/MaskDict << /ImageType 1 /Width 64 /Height 96 /BitsPerComponent 1 /Decode [0 1] "
                                  "/ImageMatrix [64 0 0 96 0 0] /DataSource <" +
                                  randomHex(random, columns * rows / 8) + "> >> >> image ";
        // Its samples are larger or smaller than the device's pixels, or it lies on its side.
        for (const std::string place :
             {"144 208 scale", "3 2 translate 31 47 scale", "150 0 translate 90 rotate 211 150 scale",
              "30 -60 translate 20 rotate 400 600 scale"})
            expectSame("0 0 20 20 rectfill " + place + image);
    }
}

// Bands read only the rows that they show, of the samples as of the mask.
TEST_F(BandPages, ImagesWithFinerAndCoarserMasks) {
    // The mask is finer, coarser, or a mixture of both: 30 by 90 samples meet a mask with a single
    // row. A ratio such as 60 to 41 rows has no common divisor, so the rows of both rarely begin
    // together.
    struct {
        int columns, rows, mask_columns, mask_rows;
    } sizes[] = {{1, 1, 64, 200}, {8, 12, 32, 96}, {16, 40, 24, 60},
                 {32, 96, 8, 12}, {30, 90, 16, 1}, {24, 60, 40, 41}};
    std::mt19937 random(3);
    const std::string smooth = "/Interpolate true ";
    for (const auto& [columns, rows, mask_columns, mask_rows] : sizes) {
        // A row of the mask is filled up to whole bytes, so the length counts (columns + 7) / 8
        // bytes for each row.
        const std::string samples = randomHex(random, columns * rows),
                          bits = randomHex(random, (mask_columns + 7) / 8 * mask_rows);
        const std::string wide = std::to_string(mask_columns), high = std::to_string(mask_rows);
        // The two bits of the counter choose interpolation: the lower one for the image, the
        // higher one for its mask. The four passes thus cover neither, either one and both.
        for (int smoothed = 0; smoothed < 4; ++smoothed) {
            const std::string image = " << /ImageType 3 /InterleaveType 3 /DataDict" +
                                      grayImage(columns, rows, samples, smoothed & 1 ? smooth : "") +
                                      "/MaskDict << /ImageType 1 /BitsPerComponent 1 /Decode [0 1] /Width " + wide +
                                      " /Height " + high + " /ImageMatrix [" + wide + " 0 0 " + high + " 0 0] " +
                                      (smoothed & 2 ? smooth : "") + "/DataSource <" + bits + "> >> >> image ";
            for (const std::string place :
                 {"144 208 scale", "3 200 translate 131 -187 scale", "150 0 translate 90 rotate 211 150 scale",
                  "30 -60 translate 20 rotate 400 600 scale"})
                expectSame("gsave " + place + image + "grestore 0 0 20 20 rectfill");
        }
    }
}

// An image and a mask of different heights aren't cut to the clip, so nothing but the columns tells that they are
// hidden.
TEST_F(BandPages, HiddenImagesWithOtherMasksArePassedOver) {
    // A negative size lets rectclip extend to the left and down, from 50 to 100 on both axes. The
    // image begins at 100 + 0.2 x 50 = 110. What remains to be seen is the square of 60 by 60.
    expectSame("0 0 60 60 rectfill 100 100 translate 50 50 scale 0 0 -1 -1 rectclip << /ImageType 3 /InterleaveType 3 "
               "/DataDict << /ImageType 1 /Width 2 /Height 3 /ImageMatrix [2 0 0 3 0 0] /BitsPerComponent 8 "
               "/Decode [0 1] /Interpolate true /DataSource { <0080> } >> /MaskDict << /ImageType 1 /Width 2 /Height 5 "
               "/ImageMatrix [2 0 0 5 0 0] /BitsPerComponent 1 /Decode [1 0] /DataSource { <C0> } >> >> "
               "gsave 0.2 0 translate image grestore");
}

TEST_F(BandPages, MaskedRowsMeetWhereRoundingParts) {
    // Image and mask cover the same area of 10 by 180 units, with 5 rows of the mask for each row
    // of the image. The factors 1.11111 and 5.555556 are rounded differently, so the computed
    // edges of a row don't quite agree. The first two of the mask's four columns are painted,
    // which is x from 4 to 9.
    const Pixels drawn = page(
        "fileband", "",
        "4 5 translate << /ImageType 3 /InterleaveType 3 /DataDict << /ImageType 1 /Width 2 /Height 200 "
        "/BitsPerComponent 8 /Decode [0 1] /ImageMatrix [0.2 0 0 -1.11111 0 200] /DataSource {<0000>} >> /MaskDict "
        "<< /ImageType 1 /Width 4 /Height 1000 /BitsPerComponent 1 /Decode [0 1] "
        "/ImageMatrix [0.4 0 0 -5.555556 0 1000] /DataSource {<20>} >> >> image");
    // Column 5 lies well within the painted columns, and the rows from 30 to 199 within the image,
    // which covers rows 26 to 205. A white pixel would be a gap between two rows.
    for (size_t y = 30; y < 200; ++y)
        EXPECT_EQ(drawn[y * width + 5], 0) << y;
}

TEST_F(BandPages, AMaskMayHaveThousandsOfRowsForOneOfItsImage) {
    // With 3000 rows on 100 pixels, 30 rows of the mask share one pixel, and all of them belong to
    // the single row of the image. The whole mask is painted, so the page equals a plain
    // rectangle.
    EXPECT_EQ(page("fileband", "",
                   "10 10 translate 50 100 scale << /ImageType 3 /InterleaveType 3 /DataDict << /ImageType 1 /Width 1 "
                   "/Height 1 /BitsPerComponent 8 /Decode [0 1] /ImageMatrix [1 0 0 1 0 0] /DataSource {<00>} >> "
                   "/MaskDict << /ImageType 1 /Width 1 /Height 3000 /BitsPerComponent 1 /Decode [0 1] "
                   "/ImageMatrix [1 0 0 3000 0 0] /DataSource {<00>} >> >> image"),
              page("fileband", "", "10 10 50 100 rectfill"));
}

// The filter is read to its end of data after the image, and here there is none.
TEST_F(BandPages, AnImagesProcedureMayGiveTheSameTextForEver) {
    // The image needs four bytes, and the text holds thousands without the `>` that ends hex data.
    // As the procedure returns the same text at each call, reading on until that sign would not
    // come to an end.
    const std::string image = "gsave 50 50 scale 2 2 8 [2 0 0 2 0 0] ", rest = " image grestore 60 60 20 20 rectfill";
    std::string text;
    for (int i = 0; i < 4000; ++i)
        text += "00 80 ";
    EXPECT_EQ(page("fileband", "", image + "{ (" + text + ") } /ASCIIHexDecode filter" + rest),
              page("fileband", "", image + "{ <0080> }" + rest));
}

// What is left would be taken for the program.
TEST_F(BandPages, AnImageMayShowTheFirstRowsOfAMuchLargerPicture) {
    const std::string image = "gsave 50 50 scale 2 2 8 [2 0 0 2 0 0] ", rest = " image grestore 60 60 20 20 rectfill";
    // The image takes the first 4 bytes, 00 80 00 00, of about 10 million. The remaining digits
    // must be skipped up to the `>`, or the interpreter would read them as program text.
    const std::string samples = "0080" + std::string(size_t{20} << 20, '0') + ">";
    // The procedure reads 65536 characters at a time, so the piece with the `>` may also swallow
    // up to 65535 characters behind it. That many spaces make sure that grestore isn't among them.
    EXPECT_EQ(page("fileband", "",
                   "/line 65536 string def " + image + "{ currentfile line readstring pop } /ASCIIHexDecode filter" +
                       " image\n" + samples + std::string(65536, ' ') + "grestore 60 60 20 20 rectfill"),
              page("fileband", "", image + "{ <00800000> }" + rest));
}

// At this slope, the centres of many pixels lie on edges between rows of the mask, each of which begins elsewhere.
TEST_F(BandPages, SlantedRowsOfMasksLeaveNoPixelOut) {
    const std::string place = "[70 30 -30 70 40 10] concat ";
    // The first digit of a row masks out 0, 3, 2 or 1 columns in turn, and the other columns are
    // painted. With 26 digits a row has 104 bits, of which 100 are used.
    std::string bits;
    for (int row = 0; row < 100; ++row)
        bits += std::string(1, "08ce"[row * 7 % 4]) + std::string(25, '0');
    // The inner rectangle leaves a margin of 0.05, which is 5 columns of the mask. At most 3 are
    // masked out, so every pixel of this rectangle must be black in the image, too.
    const Pixels inner = page("filepage", "", place + "0.05 0.05 0.9 0.9 rectfill"),
                 drawn = page("filepage", "",
                              place + "<< /ImageType 3 /InterleaveType 3 /DataDict" +
                                  grayImage(10, 10, std::string(200, '0')) +
                                  "/MaskDict << /ImageType 1 /Width 100 /Height 100 /BitsPerComponent 1 /Decode [0 1] "
                                  "/ImageMatrix [100 0 0 100 0 0] /DataSource <" +
                                  bits + "> >> >> image");
    size_t left_out = 0;
    for (size_t i = 0; i < inner.size(); ++i)
        left_out += inner[i] == 0 && drawn[i] != 0 ? 1 : 0;
    EXPECT_EQ(left_out, 0U);
}

TEST_F(BandPages, DenseImagesAreAveragedWhenAskedFor) {
    // Ten samples fall on each pixel, black and white in turn, so their mean is 127. A subsampled
    // pixel takes one of them and is black or white. The pixel that is looked at is the fourth of
    // the second row, within the 10 by 10 pixels at the upper left corner.
    const std::string image = "0 201 translate 10 10 scale" + grayImage(100, 100, "00ff") + "image";
    EXPECT_EQ(page("fileband", "", "<< /GrayImageDownsampleType /Average >> setuserparams " + image)[width + 3], 127);
    EXPECT_NE(page("fileband", "", "<< /GrayImageDownsampleType /Subsample >> setuserparams " + image)[width + 3], 127);
    // The white columns are hidden by a mask that is twice as fine.
    const std::string masked =
        "0 201 translate 10 10 scale << /ImageType 3 /InterleaveType 3 /DataDict << /ImageType 1 /Width 120 /Height "
        "100 /BitsPerComponent 8 /Decode [0 1] /ImageMatrix [120 0 0 -100 0 100] /DataSource {<000000ff>} >> /MaskDict "
        "<< /ImageType 1 /Width 240 /Height 100 /BitsPerComponent 1 /Decode [0 1] "
        "/ImageMatrix [240 0 0 -100 0 100] /DataSource {<03>} >> >> image";
    EXPECT_EQ(page("fileband", "", "<< /GrayImageDownsampleType /Average >> setuserparams " + masked)[width + 3], 0);
    // A fine slope.
    std::string rows;
    // The rows go from 00 to f8 in steps of 8. These 32 values repeat 50 times over the 1600 rows,
    // and about 8 rows share a pixel.
    for (const char digit : std::string("0123456789abcdef"))
        rows += {digit, '0', digit, '8'};
    expectSame("<< /GrayImageDownsampleType /Average >> setuserparams 4 10 translate 20 190 scale" +
               grayImage(1, 1600, rows, "") + "image");
}

TEST_F(BandPages, MergedImagesLookLikeTheirPieces) {
    // The operands are width, height and then the place, since translate takes the last two first.
    // A piece has 4 by 2 samples, a strip 4 by 1, and a mask paints with the current colour.
    const std::string pieces = "/put { gsave translate scale" + grayImage(4, 2, "00306090 c0a02000") +
                               "image grestore } def /strip { gsave translate scale" + grayImage(4, 1, "00306090") +
                               "image grestore } def /mask { gsave translate scale 4 2 true [4 0 0 2 0 0] <a060> "
                               "imagemask grestore } def ";
    for (const char* program : {
             "40 20 0 40 put 40 20 0 0 put 40 20 0 20 put 40 20 40 0 put 40 20 20 60 put", // out of order, with holes
             "40 20 0 0 put -40 20 40 20 put 40 -20 0 60 put 40 20 10 10 put",             // mirrored, overlapping
             "40 20 0 0 mask -40 20 80 0 mask 0.5 setgray 40 20 0 20 mask 5 5 50 30 rectfill",
             "4 1 0 0 strip 4 1 4 1 strip", // rows of one pixel that are staggered
             "save 0 0 25 99 rectclip 40 20 0 0 put restore 40 20 0 20 put {1 exch sub} settransfer 40 20 0 40 put",
         }) {
        const auto drawn = [&](const char* params) {
            return page("fileband", "", std::string("<< ") + params + " >> setuserparams " + pieces + program);
        };
        // With a limit of 0 items nothing is merged, which gives the reference. The same pieces
        // must then look alike when they are joined, including those that are mirrored, overlap,
        // leave holes, or have a clip or transfer function of their own.
        const Pixels separate = drawn("/MaxImageMergeItem 0");
        for (const char* where : {"", " /ImageMergeDiskThreshold 10"}) // in memory, and soon in a file
            EXPECT_EQ(drawn((std::string("/MaxImageMergeItem 99 /MaxImageMergeCache 999") + where).c_str()), separate)
                << program << where;
    }
}

// A line's width is rounded, wherever its ends snap to.
TEST_F(BandPages, StrokesOfGlyphsHaveWholePixels) {
    // The font's matrix and size make a glyph unit half a pixel. The line of 5.2 units is 2.6
    // pixels wide, which rounds to 3. Its vertical parts lie at 10 and 30.5 pixels, so one is
    // centred on an edge between pixels and the other within one.
    const Pixels pixels = page("filepage", "", R"(
        /T << /FontType 3 /FontMatrix [.01 0 0 .01 0 0] /FontBBox [0 0 100 100] /Encoding 256 array
              /BuildGlyph { pop pop 100 0 0 0 100 100 setcachedevice newpath 5.2 setlinewidth
                            20 10 moveto 20 50 lineto 40 90 lineto stroke
                            61 10 moveto 61 50 lineto 80 90 lineto stroke } >> definefont
        50 scalefont setfont 0 0 moveto /a glyphshow)");
    for (const int from : {0, 20}) {
        // The tenth row from the bottom crosses both vertical parts, which reach from 5 to 25
        // pixels. The first 20 columns hold one line and the next 20 the other.
        const auto row = pixels.end() - 10 * width + from;
        EXPECT_EQ(std::count_if(row, row + 20, [](uint8_t value) { return value < 128; }), 3) << from;
    }
}

TEST_F(BandPages, OutlinesOfLinesWithoutWidthShowOnWholePixels) {
    for (const std::string scale : {"1", "0.05", "10"}) {
        // The procedure `s` divides by the scale, so the frame is the same 30 by 30 pixels each
        // time. What varies is the size of a unit, which a line without width must not depend on.
        const std::string frame = "/s {" + scale + " div} def " + scale +
                                  " dup scale 0 setlinewidth 10 s 10 s moveto " +
                                  "30 s 0 rlineto 0 30 s rlineto -30 s 0 rlineto closepath ";
        const Pixels filled = page("fileband", "", frame + "strokepath fill");
        // A ring one pixel wide around 30 by 30 pixels touches 31 x 31 - 29 x 29 = 120 of them,
        // which is 4 x 30.
        EXPECT_EQ(std::count(filled.begin(), filled.end(), 0), 4 * 30) << scale;
    }
}

// They would be twice as wide where they lie on the edge between two rows.
TEST_F(BandPages, DashedLinesWithoutWidthAreOneSampleWide) {
    for (const std::string scale : {"1", "10000"}) {
        // The line lies at a height of 40, right between two rows of pixels. Stroke adjustment is
        // off, so nothing else moves it away from there.
        const std::string line = "/s {" + scale + " div} def " + scale + " dup scale false setstrokeadjust " +
                                 "0 setlinewidth [10 s] 0 setdash 20 s 40 s moveto 120 s 40 s lineto stroke";
        const Pixels pixels = page("filebandseparationaa", ";aafactor=4", line);
        const double light = std::accumulate(pixels.begin(), pixels.end(), 0.0) / 255;
        // Dashes cover half of the 100 pixels from 20 to 120. One sample is a quarter of a pixel
        // high, so the ink amounts to 50 / 4 = 12.5 pixels.
        EXPECT_NEAR(double(pixels.size()) - light, 50.0 / 4, 0.5) << scale;
    }
}

TEST_F(BandPages, HairlinesOfGlyphsHaveNoGaps) {
    // The circle has a radius of 40 glyph units, or 20 pixels, around (35, 35). It spans rows and
    // columns 15 to 55.
    const Pixels pixels = page("filepage", "", R"(
        /T << /FontType 3 /FontMatrix [.01 0 0 .01 0 0] /FontBBox [0 0 100 100] /Encoding 256 array
              /BuildGlyph { pop pop 100 0 0 0 100 100 setcachedevice 0 setlinewidth
                            50 50 40 0 360 arc stroke } >> definefont
        50 scalefont setfont 10 10 moveto /a glyphshow)");
    // Tells whether the box has a black pixel. The ranges exclude their ends, and y counts from
    // the bottom.
    const auto isBlackIn = [&](int x0, int x1, int y0, int y1) {
        for (int y = y0; y < y1; ++y)
            if (const auto row = pixels.end() - (y + 1) * width; std::find(row + x0, row + x1, 0) != row + x1)
                return true;
        return false;
    };
    // Each row must meet the circle once to the left and once to the right of the centre, and each
    // column once below and once above it. A missing pixel in a flat or steep part shows in one of
    // the two checks.
    for (int i = 16; i < 54; ++i) {
        EXPECT_TRUE(isBlackIn(0, 35, i, i + 1) && isBlackIn(35, 70, i, i + 1)) << "row " << i;
        EXPECT_TRUE(isBlackIn(i, i + 1, 0, 35) && isBlackIn(i, i + 1, 35, 70)) << "column " << i;
    }
}

// A fill takes the pixels whose centres it holds, whether its path was begun before the glyph's metrics were known or
// after, and with or without a mask for the cache.
TEST_F(BandPages, FillsOfGlyphsAreAsWideAsThoseOfOutlines) {
    // Draws the same disc with another way to announce the glyph's width, and with a limit for the
    // cache, and counts the black pixels.
    const auto blackOf = [this](const std::string& metrics, const std::string& cache) {
        const Pixels pixels = page("filepage", "", "<< /MaxFontItem " + cache + R"( >> setuserparams
            /T << /FontType 3 /FontMatrix [.01 0 0 .01 0 0] /FontBBox [0 0 100 100] /Encoding 256 array
                  /BuildGlyph { pop pop )" + metrics + R"( 57 50 17 0 360 arc fill } >> definefont
            50 scalefont setfont 10 10 moveto /a glyphshow)");
        return std::count(pixels.begin(), pixels.end(), 0);
    };
    const auto black = blackOf("100 0 0 0 100 100 setcachedevice", "10000");
    // The radius of 17 units is 8.5 pixels, so the disc has an area of about 227 pixels. Covering
    // every pixel that it touches would give clearly more.
    EXPECT_NEAR(double(black), 3.1416 * 8.5 * 8.5, 6);
    EXPECT_EQ(blackOf("100 0 0 0 100 100 setcachedevice newpath", "10000"), black);
    // The arc starts at 57 + 17 = 74, so this moveto adds no line to the path. It merely makes the
    // path begin before the metrics.
    EXPECT_EQ(blackOf("newpath 74 50 moveto 100 0 0 0 100 100 setcachedevice", "10000"), black);
    EXPECT_EQ(blackOf("100 0 0 0 100 100 setcachedevice newpath", "0"), black);
    EXPECT_GT(blackOf("100 0 setcharwidth", "10000"), black + 10); // These are marks like any others.
}

TEST_F(BandPages, BlendsFromOperands) {
    const struct {
        // The expected grays are those at the third pixel from the left and from the right. An
        // array holds the first colour and then the change from step to step: six steps from 0 by
        // 0.1 end at 0.5, or 128.
        const char* operands;
        int left, right;
    } cases[] = {
        {"[0 0.1] 6 /linear 1", 0, 128},
        {"<ff20 00e0> 3 /custom2 1", 0x20, 0xE0},
        {"/Transspots << /Ink [0 0 0 0.5 (Ink)] >> def <00ff> 2 /custom (Ink)", 255, 128},
        // The job draws its magenta plate.
        {"/setcmykcolor { pop pop exch pop 1 exch sub setgray } def [1 0 1 1 0 0.5 0 0] 2 /linear 4", 255, 127},
    };
    for (const auto& c : cases) {
        // The replaced operator maps a tint t to the gray 1 - t / 2. The bytes 00 and ff thus show
        // as 255 and 128, which tells that the job's own definition was used.
        const Pixels pixels = page("filepage", "",
                                   std::string("/setcustomimagecolorspace { pop [/Separation /Ink /DeviceGray "
                                               "{ 2 div 1 exch sub }] setcolorspace } def ") +
                                       c.operands + " 0 [150 0 0 211 0 0] /linear ##_drunblend_##");
        EXPECT_NEAR(pixels[width + 2], c.left, 3) << c.operands;
        EXPECT_NEAR(pixels[2 * width - 3], c.right, 3) << c.operands;
    }
    // Data that doesn't fit has to raise an ordinary error that the job can catch. The name is
    // printed from $error.
    instance.runJob(
        "{ <fd20> 3 /custom2 1 0 [9 0 0 9 0 0] /linear ##_drunblend_## } stopped { $error /errorname get = } if");
    EXPECT_EQ(instance.takeOutput(), "rangecheck\n");
}

// From cyan to yellow: straight through a pale green, or around the circle of hues through green or magenta.
TEST_F(BandPages, BlendsOfInksMayGoThroughTheirHues) {
    // The grays follow from the weights 0.3, 0.59 and 0.11 of cyan, magenta and yellow. Half cyan
    // and half yellow give 1 - 0.15 - 0.055 = 0.795, or 203. Full cyan and yellow, which is green,
    // give 0.59, or 150, and magenta gives 0.41, or 105.
    for (const auto& [kind, middle] : {std::pair("linear", 203), {"hsb", 150}, {"hsbcounter", 105}}) {
        const Pixels pixels =
            page("filepage", "",
                 "[1 0 0 0 -0.5 0 0.5 0] 3 /" + std::string(kind) + " 4 0 [150 0 0 211 0 0] /linear ##_drunblend_##");
        // The ends are the same for all three kinds: cyan with 1 - 0.3 = 0.7, or 179, and yellow
        // with 0.89, or 227. The changes of -0.5 and 0.5 for each step reach it after two steps.
        EXPECT_NEAR(pixels[width + 2], 179, 2) << kind;
        EXPECT_NEAR(pixels[width + width / 2], middle, 2) << kind;
        EXPECT_NEAR(pixels[2 * width - 3], 227, 2) << kind;
    }
    // From red to the same red they pass all others.
    const Pixels pixels =
        page("filepage", "", "[0 1 1 0 0 0 0 0] 5 /hsb 4 0 [150 0 0 211 0 0] /linear ##_drunblend_##");
    EXPECT_NE(pixels[width + width / 2], pixels[width + 2]);
}

// They are drawn from the page's list, while the pattern is still the current colour.
TEST_F(BandPages, BlendsOfOneColourCoverPatterns) {
    // The change is 0, so all 20 steps have the gray 0.5, or 128. If the list drew with the job's
    // current colour, the pattern's squares would show instead.
    const std::string blend = "[0.5 0] 20 /linear 1 0 [150 0 0 211 0 0] /linear ##_drunblend_## ";
    const Pixels pixels = page("fileband", "",
                               "<< /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 9 9] /XStep 9 /YStep 9 "
                               "/PaintProc { pop 0 0 5 5 rectfill } >> matrix makepattern [/Pattern] setcolorspace "
                               "setcolor 0 0 99 99 rectfill " +
                                   blend + blend);
    EXPECT_NEAR(pixels[width + 2], 128, 3);
}

// A page without screens counts as one with two pixels to a line.
TEST_F(BandPages, ShapedBlendsAreAsFineAsTheScreens) {
    // Counts how often the gray changes along one row. The string holds 0, 2, 4 and so on up to
    // 198, so the data offers 100 different grays, and the device's resolution decides how many
    // steps are made of them.
    const auto countSteps = [&](const char* full) {
        const Pixels pixels = page("filepage", "",
                                   std::string("<< /UseFullResolutionForRadialBlend ") + full +
                                       " >> setuserparams 100 string 0 1 99 { 2 copy dup 2 mul put pop } for 100 "
                                       "/custom 1 0 [150 0 0 150 0 0] /radial ##_drunblend_##");
        int steps = 0;
        for (int x = 1; x < width; ++x)
            steps += pixels[size_t(100 * width + x)] != pixels[size_t(100 * width + x - 1)];
        return steps;
    };
    const int steps = countSteps("false");
    EXPECT_GT(steps, 30);
    EXPECT_EQ(countSteps("false"), steps); // on another device of the same kind
    // Without the limit that the screen sets, there must be more than one and a half times as many
    // steps.
    EXPECT_GT(countSteps("true"), steps * 3 / 2);
}

TEST_F(BandPages, DitheredBlendsDifferSlightlyAndAgreeInBands) {
    struct output {
        const char *type, *options;
    };
    constexpr output whole{"filepage", ""}, bands{"fileband", ";bandsize=1600"};
    constexpr output smoothed{"filebandseparationaa", ";aafactor=4"},
        smoothed_bands{"filebandseparationaa", ";aafactor=4;bandsize=9600"};
    const std::string radial = "<< /PatternType 2 /Shading << /ShadingType 3 /ColorSpace /DeviceGray "
                               "/Coords [70 90 0 70 90 60] /Extend [true true] /Function "
                               "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [0.502] /C1 [0.51] >> >> >> "
                               "matrix makepattern [/Pattern] setcolorspace setcolor 0 0 150 211 rectfill";
    // `most` is how far the noise goes below the gray of 0x80. The radial shading appears twice:
    // with 4 levels on a plain page, and with 1 on the smoothed one, where a pixel is the mean of
    // its samples.
    const struct {
        std::string program;
        int most;
        output one, other;
    } cases[] = {
        {"<808081> 3 /custom 1 0 [150 0 0 150 0 0] /linear ##_drunblend_##", 2, whole, bands},
        {"<808081> 3 /custom 1 0 [150 0 0 150 0 0] /radial ##_drunblend_##", 4, whole, bands},
        {radial, 4, whole, bands},
        {radial, 1, smoothed, smoothed_bands},
    };
    for (const auto& c : cases) {
        const auto drawn = [&](const output& to, const std::string& dither) {
            return page(to.type, to.options, "<< /DitherBlends " + dither + " >> setuserparams " + c.program);
        };
        const Pixels smooth = drawn(c.one, "false"), noisy = drawn(c.one, "true");
        ASSERT_EQ(noisy.size(), smooth.size());
        int darkest = 255;
        for (size_t i = 0; i < smooth.size(); ++i) {
            // The 2 on top of the noise leaves room for the gradient itself, which rises by about
            // two levels at most, from 0.502 to 0.51.
            ASSERT_NEAR(noisy[i], smooth[i], c.most + 2) << c.program;
            darkest = std::min<int>(darkest, noisy[i]);
        }
        // The noise has to reach its full depth somewhere, such as 128 - 4 = 124. This fails when
        // dithering is switched off.
        EXPECT_EQ(darkest, 0x80 - c.most) << c.program;
        // The comparison is exact, so the noise at a pixel must come from its place on the page
        // and not from the band that it is drawn in.
        EXPECT_EQ(drawn(c.other, "true"), noisy) << c.program;
    }
}

// A form looks the same when its procedure runs each time, and when its list is drawn again.
TEST_F(BandPages, Forms) {
    // The procedure adds to `runs` with store, so that the count is changed where it was defined.
    // The place for the case's own marks is filled in later.
    const std::string form =
        "/runs 0 def /f << /FormType 1 /BBox [2 3 60 50] /Matrix [1 0 0 1 1 2] /PaintProc { pop /runs runs 1 add store "
        "%s } >> def ";
    struct {
        const char *procedure, *use;
        int runs; // of the procedure, with the cache
    } cases[] = {
        // clipped by its box, and by the page's clip
        {"0 0 100 20 rectfill 30 30 moveto 50 49 lineto 5 setlinewidth stroke",
         "f execform 50 100 translate f execform 0 0 20 20 rectclip 10 3 translate f execform", 1},
        // clips of its own, one after the other, and the colour that the program had
        {"gsave 30 25 20 0 360 arc clip newpath 0 0 30 60 rectfill grestore gsave 10 10 8 30 rectclip 0 0 60 60 "
         "rectfill "
         "grestore 40 5 10 10 rectfill",
         "0.5 setgray f execform 70 80 translate 0.2 setgray f execform", 1},
        {"gsave 0.7 setgray 5 5 30 30 rectfill grestore 20 20 30 30 rectfill", "f execform 60 60 translate f execform",
         1},
        // another inherited colour, which the list would not follow
        {"gsave 0.7 setgray 5 5 30 30 rectfill grestore 20 20 30 30 rectfill",
         "f execform 60 60 translate 0.3 setgray f execform", 2},
        // other transfer functions, which the form's own gray has to go through
        {"gsave 0.7 setgray 5 5 30 30 rectfill grestore",
         "f execform 60 60 translate { dup mul } settransfer f execform", 2},
        // a pattern that the program had
        {"gsave 0.7 setgray 5 5 20 20 rectfill grestore 30 5 20 30 rectfill",
         "[/Pattern] setcolorspace << /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 5 5] /XStep 5 /YStep 5 "
         "/PaintProc { pop 0 setgray 0 0 3 4 rectfill } >> matrix makepattern setcolor f execform",
         1},
        // another scale: the list doesn't fit
        {"10 10 20 20 rectfill", "f execform 1.5 1.7 scale f execform f execform", 2},
        // a form in a form, which cuts its marks as well
        {"/g << /FormType 1 /BBox [0 0 10 10] /Matrix [2 0 0 2 0 0] /PaintProc { pop 1 1 5 50 rectfill } >> def g "
         "execform "
         "25 10 translate g execform",
         "f execform 50 100 translate f execform", 1},
        // an error that the program catches: what was painted before it shows
        {"5 5 20 20 rectfill 0.5 setgray 30 5 20 20 rectfill 1 0 div",
         "{ f execform } stopped { clear } if 50 100 translate { f execform } stopped { clear } if 0 0 9 9 rectfill",
         2},
    };
    for (const auto& c : cases) {
        std::string program = form + c.use;
        // Replaces the first `%s`, which is the one in the form, as that stands before the text
        // that uses it.
        program.replace(program.find("%s"), 2, c.procedure);
        // Without the cache the procedure runs for each use, which gives the reference. Both kinds
        // of output must then show the same with the cache.
        const Pixels plain = page("filepage", "", "<< /DisablePSFormCache true >> setuserparams " + program);
        const std::string cached = "<< /DisablePSFormCache false >> setuserparams " + program;
        EXPECT_EQ(page("filepage", "", cached), plain) << program;
        EXPECT_EQ(page("fileband", ";bandsize=1600", cached), plain) << program;
        EXPECT_GT(std::count_if(plain.begin(), plain.end(), [](uint8_t v) { return v < 200; }), 100) << program;
        // A small page that is thrown away is enough to count the runs. A list serves another use
        // that is merely moved. Another scale, another inherited colour, or other transfer
        // functions need a new run, and after an error nothing is reused.
        instance.runJob("<< /OutputDevice (fileband;width=9p;height=9p;bits=8;format=discard) >> setpagedevice " +
                        cached + " runs =");
        EXPECT_EQ(instance.takeOutput(), std::to_string(c.runs) + "\n") << program;
    }
}

// Entries of equal size can fill a cache to its last byte.
TEST_F(BandPages, FullCachesForgetTheirOldestEntries) {
    // Every `use` makes a new dictionary and leaves it on the stack, so that it counts as another
    // form or pattern. The array `kept` holds on to all 20, so entries must leave because the
    // cache is full and not because their owners are gone.
    const struct {
        std::string kind, use;
    } cases[] = {
        {"Form", "<< /FormType 1 /BBox [0 0 9 9] /Matrix matrix /PaintProc { pop 0 0 5 5 rectfill } >> dup execform"},
        {"Pattern", "<< /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 5 5] /XStep 5 /YStep 5 /PaintProc "
                    "{ pop 0 0 3 4 rectfill } >> matrix makepattern dup setcolor 0 0 9 9 rectfill"},
    };
    for (const auto& c : cases) {
        // The first use measures one entry, and the limit becomes three times that. After 20 more,
        // the cache must hold more than two entries and at most three. A limit that excluded its
        // last byte would leave just two.
        instance.runJob("<< /OutputDevice (fileband;width=9p;height=9p;bits=8;format=discard) >> setpagedevice "
                        "[/Pattern] setcolorspace /use { " +
                        c.use + " } def /cached { currentsystemparams /Cur" + c.kind +
                        "Cache get } def /first use def /one cached def << /Password () /Max" + c.kind +
                        "Cache one 3 mul >> setsystemparams /kept [ 20 { use } repeat ] def cached one div "
                        "dup 2 gt exch 3 le and =");
        EXPECT_EQ(instance.takeOutput(), "true\n") << c.kind;
    }
}

TEST_F(BandPages, FormsThatUndoTheirOwnRecordingLeaveTheServerAlone) {
    // The save is older than the recording of the form, so the restore would take away what is
    // being recorded. This job may end with an error, but the next one has to run as usual.
    instance.runJob("<< /OutputDevice (fileband;width=9p;height=9p;bits=8;format=discard) >> setpagedevice /f << "
                    "/FormType 1 /BBox [0 0 9 9] /Matrix matrix /PaintProc { pop s restore } >> def /s save def f "
                    "execform");
    EXPECT_NE(instance.takeOutput().find("limitcheck"), std::string::npos);
    EXPECT_TRUE(instance.runJob("save restore (next job) print"));
    EXPECT_EQ(instance.takeOutput(), "next job");
}

TEST_F(BandPages, FormsSpillToTheFileThatTheJobNames) {
    // The 2000 fills have random points, so the list can't shrink to a few equal entries. The job
    // prints whether the form failed: a file on a device that exists works, and one on an unknown
    // device gives an error that the job can catch.
    const auto draw = [&](const char* file) {
        instance.runJob(
            "<< /OutputDevice (fileband;width=9p;height=9p;bits=8;format=discard) >> setpagedevice "
            "<< /DispListSpillBytes -1 /DispListSpillFile (" +
            std::string(file) +
            ") >> setuserparams { << /FormType 1 /BBox [0 0 9 9] /Matrix matrix /PaintProc { pop 2000 { 0 0 "
            "moveto 9 rand 9 mod lineto 3 4 lineto fill } repeat } >> execform } stopped =");
        return instance.takeOutput();
    };
    EXPECT_EQ(draw("%ram%spilled"), "false\n");
    EXPECT_EQ(draw("%absent%spilled"), "true\n");
}

// The outlines of the thinnest lines have no area, and those of level ones may lie between two rows of pixels. The dots
// of stencils are seldom whole pixels.
TEST_F(BandPages, PatternsShowInThePixelsOfPlainMarks) {
    // The first mark consists of lines without width, partly dashed and level. The second is a
    // stencil of 8 by 8 dots, which are about 5.2 by 4.2 pixels large.
    const std::string marks[] = {
        "0 setlinewidth 10 20 80 80 rectstroke [5 3] 0 setdash 10 180 moveto 120 180 lineto stroke",
        "10.3 20.4 translate 41.7 33.3 scale 8 8 true [8 0 0 -8 0 8] { <AA55AA5533CC0FF0> } imagemask",
    };
    // The function goes from its default start of 0 to 0, and the shading is extended at both
    // ends, so it is black everywhere. Painted with it, marks must match those in plain black,
    // pixel by pixel.
    const std::string black =
        "/Pattern setcolorspace << /PatternType 2 /Shading << /ShadingType 2 /ColorSpace /DeviceGray /Coords [0 0 9 0] "
        "/Extend [true true] /Function << /FunctionType 2 /Domain [0 1] /C1 [0] /N 1 >> >> >> "
        "matrix makepattern setcolor ";
    for (const std::string& mark : marks) {
        const Pixels plain = page("filepage", "", mark);
        EXPECT_TRUE(page("filepage", "", black + mark) == plain) << mark;
        EXPECT_TRUE(page("fileband", ";bandsize=1600", black + mark) == plain) << mark;
    }
}

// A pattern shows what its cell would show if it were drawn at each step within the mark.
TEST_F(BandPages, TilingPatterns) {
    // A cell has a box and steps, which may be larger than the box (gaps) or smaller (overlaps).
    // Cells that aren't coloured get the gray 0.3 from outside. Each one is combined with a
    // rectangle, a disc and a wide line.
    struct {
        int x0, y0, x1, y1, x_step, y_step;
        const char* cell;
        bool coloured;
    } cases[] = {
        {0, 0, 12, 9, 12, 9, "0.5 setgray 1 1 moveto 11 2 lineto 6 8 lineto closepath fill", true},
        {0, 0, 12, 9, 17, 20, "2 setlinewidth 1 1 moveto 11 8 lineto stroke 0 0 4 4 rectfill", true},
        {0, 0, 12, 9, 12, 9, "gsave 2 2 4 4 rectclip 0 0 9 9 rectfill grestore 8 0 2 99 rectfill", false},
        {-3, -3, 20, 15, 12, 9, "0 0 5 5 rectfill 0.7 setgray 4 4 14 3 rectfill", true}, // cells overlap
        {0, 0, 3, 2, 3, 2, "0 0 1 1 rectfill", true},
        // These are drawn as one large image.
        {0, 0, 6, 4, 6, 4, "6 4 scale 3 2 8 [3 0 0 2 0 0] { <004080ff2060> } image", true},
        {0, 0, 6, 4, 6, 4, "6 4 scale 3 2 8 [-3 0 0 -2 3 2] { <004080ff2060> } image", true},
        {0, 0, 6, 4, 6, 4, "6 0 translate 90 rotate 4 6 scale 3 2 8 [3 0 0 2 0 0] { <004080ff2060> } image", true},
        {0, 0, 6, 4, 6, 4, "6 4 scale 3 2 true [3 0 0 -2 0 2] { <A040> } imagemask", false},
        {0, 0, 6, 4, 6, 4, "6 0 translate 90 rotate 4 6 scale 3 2 true [3 0 0 2 0 0] { <A040> } imagemask", false},
    };
    struct {
        const char* path;
        bool stroked;
    } marks[] = {
        {"10 10 moveto 110 10 lineto 110 160 lineto 10 160 lineto closepath", false},
        {"40 100 30 0 360 arc", false},
        {"9 setlinewidth 10 10 moveto 140 200 lineto", true},
    };
    for (const auto& c : cases)
        for (const auto& m : marks) {
            char text[1500];
            // Writes the program with the pattern, whose origin is moved to (5, 7). For an
            // uncoloured one the gray stands before the dictionary, as setcolor expects. The text
            // must stay below 1500 characters, or snprintf cuts it off.
            snprintf(text, sizeof text,
                     "%s << /PatternType 1 /PaintType %d /TilingType 1 /BBox [%d %d %d %d] /XStep %d /YStep %d "
                     "/PaintProc { pop %s } >> [1 0 0 1 5 7] makepattern setcolor %s %s",
                     c.coloured ? "/Pattern setcolorspace" : "[/Pattern /DeviceGray] setcolorspace 0.3",
                     c.coloured ? 1 : 2, c.x0, c.y0, c.x1, c.y1, c.x_step, c.y_step, c.cell, m.path,
                     m.stroked ? "stroke" : "fill");
            const std::string patterned = text;
            // The reference clips to the mark and draws the cells itself, from the highest row
            // down and from left to right, so that later cells lie on top where they overlap. The
            // ranges suit the smallest steps: 110 x 2 = 220 rows and 55 x 3 = 165 columns reach
            // past the page.
            snprintf(text, sizeof text,
                     "%s %s clip newpath %s 5 7 translate 110 -1 -5 { -5 1 55 { gsave %d mul 1 index %d mul translate "
                     "%d %d %d %d rectclip %s grestore } for pop } for",
                     m.path, m.stroked ? "strokepath" : "", c.coloured ? "" : "0.3 setgray", c.x_step, c.y_step, c.x0,
                     c.y0, c.x1 - c.x0, c.y1 - c.y0, c.cell);
            const std::string drawn = text;
            const Pixels expected = page("filepage", "", drawn);
            EXPECT_GT(std::count_if(expected.begin(), expected.end(), [](uint8_t v) { return v < 200; }), 100) << drawn;
            EXPECT_EQ(page("filepage", "", patterned), expected) << patterned;
            EXPECT_EQ(page("fileband", ";bandsize=1600", patterned), expected) << patterned;
        }
}

// Makes a pattern of black cells the current colour. The geometry is its box and its steps.
std::string tiling(const std::string& geometry, const std::string& cell, const std::string& matrix = "matrix") {
    // The cell sets its own black, so it doesn't depend on the colour at the time when it is
    // drawn.
    return "/Pattern setcolorspace << /PatternType 1 /PaintType 1 " + geometry + " /PaintProc { pop 0 setgray " + cell +
           " } >> " + matrix + " makepattern setcolor ";
}
std::string squares(const std::string& size, const std::string& type = "2") {
    // The steps equal the size of the box, so the cells touch without gaps or overlaps.
    return "/TilingType " + type + " /BBox [0 0 " + size + " " + size + "] /XStep " + size + " /YStep " + size;
}

// These lie over each other by the hundred, and in the cell of another pattern. Each pixel shows the cell that would be
// painted last, whether the steps are whole pixels or not.
TEST_F(BandPages, CellsThatOverlapManyTimesLieInTheirOrder) {
    // Five small rectangles in different grays and a black triangle. The grays tell which of the
    // overlapping cells was painted last.
    const std::string marks =
        " 0 1 4 { dup 5 div setgray dup 3 mul exch 7 mul 16 mod 4 3 rectfill } for 0 setgray 5 1 moveto 9 12 lineto 2 "
        "8 lineto fill ";
    for (const std::string step : {"1", "1.27", "0.66"}) {
        const std::string pattern =
            tiling("/TilingType 2 /BBox [0 0 16 16] /XStep " + step + " /YStep " + step, marks) + "0 0 90 70 rectfill";
        // Adding 0.5 and taking the floor puts each cell on whole pixels, as the pattern does.
        // With steps of 0.66, 110 of them reach 72.6 and 140 reach 92.4, just past the 70 rows and
        // 90 columns. At that step a box of 16 lies over about 24 x 24 others.
        const Pixels expected =
            page("filepage", "",
                 "0 0 90 70 rectclip 110 -1 -30 { -30 1 140 { gsave " + step + " mul 0.5 add floor 1 index " + step +
                     " mul 0.5 add floor translate 0 0 16 16 rectclip" + marks + "grestore } for pop } for");
        // The pattern is drawn inside the cell of another one, 300 units wide, which covers the
        // page once.
        EXPECT_EQ(page("filepage", "", tiling(squares("300"), pattern) + "0 0 150 211 rectfill"), expected) << step;
    }
}

// Neighbours of a cell that is 15.36 pixels wide lie 15 or 16 pixels apart.
TEST_F(BandPages, ImagesThatFillTheirCellsLeaveNoSeams) {
    const std::string area = "10 10 130 190 rectfill";
    const Pixels expected = page("filepage", "", area);
    // The image is as large as the cell and black throughout, so the area must be solid. With
    // 15.36, five cells take 76.8 pixels, and their widths have to vary to make up for it. With
    // 0.9, a cell is smaller than a pixel.
    for (const std::string size : {"15.36", "14.4", "0.9"}) {
        const std::string pattern =
            tiling(squares(size), size + " dup scale" + grayImage(2, 2, "00000000") + "image") + area;
        EXPECT_TRUE(page("filepage", "", pattern) == expected) << size;
        EXPECT_TRUE(page("fileband", ";bandsize=1600", pattern) == expected) << size;
    }
}

// Such turned cells are drawn in another way where they have much to draw, and get other pixels at their edges.
TEST_F(BandPages, PatternsAreAlikeInMemoryAndInFiles) {
    // The 9001 lines make the cell costly to draw. Their points stay within the cell, from 0 to 10
    // and from 0 to 11. The outer pattern has one cell of the page's size, so the turned pattern
    // is drawn from a list within a list.
    const std::string path = "0 0 moveto 0 1 9000 { dup 7 mul 11 mod exch 5 mul 12 mod lineto } for eofill",
                      inner = tiling(squares("11"), "0.5 setgray 0 0 11 11 rectfill 0 setgray " + path,
                                     "20 matrix rotate") +
                              "0 0 150 211 rectfill",
                      program = tiling("/TilingType 1 /BBox [0 0 150 211] /XStep 150 /YStep 211", inner) +
                                "0 0 150 211 rectfill";
    // The two pages differ just in the limit at which lists go to a file. The choice of how to
    // draw the cells must not depend on it.
    EXPECT_TRUE(page("filepage", "", program) ==
                page("filepage", "", "<< /DispListSpillBytes -1 >> setuserparams " + program));
}

// Even a speck fills a pixel, so cells of less than that would leave no paper.
TEST_F(BandPages, TinyCellsKeepTheirTone) {
    // Eight rows of four squares, shifted by one square in every other row, like a chessboard of 6
    // by 6 units. The squares are 0.75 wide, less than a pixel, and cover half of the area.
    const std::string dots = "0 1 7 { dup 2 mod 0.75 mul 1.5 5.9 { 1 index 0.75 mul 0.75 0.75 rectfill } for pop } for";
    // The tone is the share of black in a cell. A square of 1 by 1 in a cell of 2.3 by 2.3 gives 1
    // / 5.29 = 0.19, for example.
    const struct {
        std::string geometry, cell, matrix;
        double tone;
    } cases[] = {
        {squares("0.1"), "0 0 0.1 0.025 rectfill", "matrix", 0.25},
        {squares("0.0004"), "0 0 0.0002 0.0004 rectfill", "matrix", 0.5},
        {squares("1", "1"), "0 0 0.5 0.5 rectfill", "matrix", 0.25},
        {squares("0.2"), "0 0 0.1 0.2 rectfill", "[.7 .7 -.7 .7 3.3 1.7]", 0.5},
        {"/TilingType 2 /BBox [0 0 0.2 9] /XStep 0.2 /YStep 9", "0 0 0.05 9 rectfill", "[1 0 0 1 3.3 1.7]", 0.25},
        {squares("0.2"), "0 0 0.2 0.2 rectfill", "matrix", 1},
        // The cells are drawn a few pixels large, which these marks fill only in part.
        {squares("1"), "0 0 0.3 0.3 rectfill", "matrix", 0.09},
        {squares("1"), "0.5 0.5 0.15 0 360 arc fill", "matrix", 0.07},
        {squares("1"), "false setstrokeadjust 0.25 setlinewidth 0 0.5 moveto 1 0.5 lineto stroke", "matrix", 0.25},
        {squares("1"),
         "true setstrokeadjust 0.2 setlinewidth 0 0 moveto 1 1 lineto stroke 0 1 moveto 1 0 lineto stroke", "matrix",
         0.5},
        {squares("1"), "0.5 0.5 0.15 0 360 arc clip newpath 0 0 1 1 rectfill", "matrix", 0.07},
        {squares("1"), "0.1 0.1 0.3 0.3 rectclip 0 0 1 1 rectfill", "matrix", 0.09},
        {"/TilingType 2 /BBox [0 0 0.3 0.3] /XStep 1 /YStep 1", "0 0 1 1 rectfill", "matrix", 0.09},
        // Marks that got each pixel that they touch would fill these cells.
        {squares("2", "1"), "0.7 0.7 0.6 0.6 rectfill", "matrix", 0.09},
        {squares("3", "1"), "0.8 0.8 1.4 1.4 rectclip 0 0 3 3 rectfill", "matrix", 0.22},
        {squares("4", "1"), "1.8 setlinewidth 0 2 moveto 4 2 lineto stroke", "matrix", 0.5},
        {squares("2", "1"), "0.2 setlinewidth 0 1.4 moveto 2 1.1 lineto stroke", "matrix", 0.1},
        {squares("2"), "0.1 setlinewidth 0.2 0.4 1.8 { 0 moveto 0 2 rlineto stroke } for", "[.7 .7 -.7 .7 0 0]", 0.25},
        {squares("2.3"), "0.4 0.4 1 1 rectfill", "matrix", 0.19},
        // Eight rows of eight dots leave no paper between them, either.
        {squares("6", "1"), dots, "matrix", 0.5},
        {squares("6"), dots, "matrix", 0.5},
        {squares("6"), dots, "[.9 .5 -.5 .9 0 0]", 0.5},
        {squares("7"), "0.7 setlinewidth 0 3.5 moveto 7 3.5 lineto 3.5 0 moveto 3.5 7 lineto stroke",
         "30 matrix rotate", 0.22},
        // The line has room for its pixels, but the squares don't.
        {squares("6"),
         "0.4 setlinewidth 1 1 moveto 4 3 lineto stroke 0 2 5 { 0 2 5 { 1 index 1 1 rectfill } for pop } for",
         "20 matrix rotate", 0.29},
        {squares("6"), "1 1 3 3 rectclip 6 6 scale 1 1 8 matrix { <00> } image", "30 matrix rotate", 0.25},
        // These have room for all pixels, and would become scattered dots if they were drawn by their tone.
        {squares("8"), "0.3 setlinewidth 1 1 6 6 rectstroke 3 3 2 2 rectfill", "20 matrix rotate", 0.5},
        // Squares that are a little larger than the pixels lie side by side.
        {squares("10", "1"), "0 1.25 9 { 0 1.25 9 { 1 index 1.25 1.25 rectfill } for pop } for", "matrix", 1},
        // These lie on the edge, as much in the neighbour as in the cell, which may draw them at the other edge, too.
        {squares("1"), "0 setlinewidth 0 0 moveto 0 1 lineto stroke", "matrix", 0.13},
        {squares("4", "1"), "-1 -1 6 6 rectfill 1 setgray 0.3 0.3 3.4 3.4 rectfill", "matrix", 0.28},
        {squares("4", "1"), "0 setlinewidth 0 0 moveto 0 4 lineto stroke", "matrix", 0.25},
        {squares("4", "1"), "4 0 moveto 4 4 lineto 0 0 moveto 0 4 lineto stroke", "matrix", 0.25},
        {squares("4", "1"), "0 0 moveto 4 0 lineto stroke 0 4 moveto 4 4 lineto stroke", "[1 0 0 -1 0 0]", 0.25},
        {squares("4", "1"),
         "0 setlinewidth 0 0 moveto 0 4 lineto stroke 1 1 translate 1 1 true matrix { <80> } imagemask", "matrix",
         0.31},
        {squares("4", "1"), "0.5 setgray 0 0 2 4 rectfill 0 setgray 0 0 2 4 rectfill", "matrix", 0.5}, // one is hidden
        {squares("4", "1"), "-0.4 -0.4 0.8 0.8 rectfill", "matrix", 0.06},
        {squares("4", "1"), "-0.4 -0.4 0.8 0.8 rectclip 0 0 4 4 rectfill", "matrix", 0.06},
        // Far more pixels than a list could hold lie within this cell, so its marks get each that they touch.
        {squares("8300"), tiling(squares("4.4"), "0 0 2.2 4.4 rectfill") + "0 0 8300 8300 rectfill", "matrix", 0.69},
        // The marks of a pattern that the cell is painted with are as fine as its own.
        {squares("4"), tiling(squares("1"), "0 0 0.3 0.3 rectfill") + "0 0 4 4 rectfill", "20 matrix rotate", 0.09},
        // The box holds marks that can be seen.
        {"/TilingType 2 /BBox [0 0 9 9] /XStep 0.1 /YStep 18", "0 0 9 9 rectfill", "matrix", 0.5},
    };
    for (const auto& c : cases) {
        const std::string program = tiling(c.geometry, c.cell, c.matrix) + "0 0 144 180 rectfill";
        const Pixels pixels = page("fileband", ";bandsize=1600", program);
        // Counts pure black in the 144 by 180 pixels that are filled. Tones are made of whole
        // pixels, black or white, hence the tolerance of 0.06.
        EXPECT_NEAR(double(std::ranges::count(pixels, 0)) / (144 * 180), c.tone, 0.06) << program;
        EXPECT_TRUE(page("filepage", "", program) == pixels) << program;
    }
}

// Marks that got each pixel that they touch would leave little paper in these cells, and marks that were drawn by their
// tone would fall apart.
TEST_F(BandPages, ShapesInSmallCellsKeepTheirPixels) {
    // The pictures show `#` for black and `.` for other pixels, with a space between rows. Both
    // tiling types have to give the same picture.
    const struct {
        std::string size, cell, pixels; // These are the cell's rows, from its upper edge down.
    } cases[] = {
        {"6",
         "0.3 setlinewidth 0 0.1 moveto 6 0.1 lineto 0 3.1 moveto 6 3.1 lineto stroke 1.5 0 moveto 1.5 3 lineto stroke "
         "4.5 3 moveto 4.5 6 lineto stroke",
         "....#. ....#. ###### .#.... .#.... ######"},
        {"8", "0.5 setlinewidth 4 4 3 0 360 arc stroke",
         "........ ..####.. .#....#. .#....#. .#....#. .#....#. ..####.. ........"},
        {"5", "0.8 0.8 2.4 2.4 rectfill", "..... ..... .##.. .##.. ....."},
        // An area that reaches beyond the cell, and has a hole, leaves a line on its edge.
        {"5",
         "-1 -1 moveto 6 -1 lineto 6 6 lineto -1 6 lineto closepath 0.4 0.4 moveto 4.6 0.4 lineto 4.6 4.6 lineto 0.4 "
         "4.6 lineto closepath eofill",
         "#.... #.... #.... #.... #####"},
        // Holes of about a pixel stay, too, also between the middles of two rows.
        {"7",
         "1 1 moveto 6 1 lineto 6 6 lineto 1 6 lineto closepath 2 2 moveto 2 3.3 lineto 3.3 3.3 lineto 3.3 2 lineto "
         "closepath 4.4 4.6 moveto 4.4 5.3 lineto 5.1 5.3 lineto 5.1 4.6 lineto closepath fill",
         "....... .#####. .###.#. .#####. .#.###. .#####. ......."},
        // These holes have two edges in common with the area around them.
        {"6",
         "0 0 moveto 6 0 lineto 6 6 lineto 0 6 lineto closepath 0 0 moveto 3 0 lineto 3 3 lineto 0 3 lineto closepath "
         "eofill",
         "###### ###### ###### ...### ...### ...###"},
        {"6",
         "0 0 moveto 6 0 lineto 6 6 lineto 0 6 lineto closepath 0 0 moveto 0 3 lineto 3 3 lineto 3 0 lineto closepath "
         "fill",
         "###### ###### ###### ...### ...### ...###"},
    };
    for (const auto& c : cases)
        for (const std::string type : {"1", "2"}) {
            const std::string program = tiling(squares(c.size, type), c.cell) + "0 0 150 211 rectfill";
            const Pixels all = page("filepage", "", program);
            EXPECT_TRUE(page("fileband", ";bandsize=1600", program) == all) << program;
            const int size = std::stoi(c.size);
            std::string pixels;
            // Reads the eleventh cell from the left in the twentieth row of cells from the bottom,
            // away from the edges of the page. Its top row is y = 20 x size, so at size 8 it is
            // 160 pixels up. The text is put together in the order of `pixels`.
            for (int y = 20 * size; y > 19 * size; --y) {
                const auto row = all.begin() + (height - y) * width + 10 * size;
                pixels += y < 20 * size ? " " : "";
                std::transform(row, row + size, std::back_inserter(pixels), [](int v) { return v ? '.' : '#'; });
            }
            EXPECT_EQ(pixels, c.pixels) << program;
        }
}

// A thin mark that lies over the edge of such a cell shows at the opposite one. The cells are drawn one by one, because
// they hold a gradient.
TEST_F(BandPages, MarksOverTheEdgeOfSmallCellsShowInEveryBand) {
    // The small square with a gradient in each cell is there to keep the cells from being drawn as
    // one picture.
    const std::string gradient =
        "/Pattern setcolorspace << /PatternType 2 /Shading << /ShadingType 2 /ColorSpace /DeviceGray "
        "/Coords [0 0 150 0] /Function << /FunctionType 2 /Domain [0 1] /C0 [0.5] /C1 [0.7] /N 1 >> >> >> "
        "matrix makepattern setcolor 2 2 2 2 rectfill 0 setgray ";
    // The cell is 7 high, so the first mark reaches from 6.6 to 7.6 over the upper edge, and the
    // second from -0.6 to 0.4 over the lower one. Where such a mark falls into the next band, that
    // band has to draw the cell as well.
    for (const char* mark : {"0 6.6 3 1 rectfill", "0 -0.6 3 1 rectfill"})
        expectSame(tiling(squares("7"), gradient + mark) + "0 0 150 211 rectfill");
}

// After these clips, the cell's own one is in force again. The cells are drawn one by one, because they hold an image.
TEST_F(BandPages, SmallTurnedCellsWithManyClipsAreAlikeInEveryBand) {
    // The cell sets 25 clips in turn, each a strip of 0.25. The last rectangle reaches to 2 + 6 =
    // 8, beyond the cell's 7.3, so it shows whether the cell's box still cuts it.
    const std::string clips = "0 0.25 6 { gsave 0 exch 6 0.25 rectclip 0.5 setgray 0 0 6 6 rectfill grestore } for ",
                      image = "gsave 0.3 dup scale" + grayImage(2, 2, "00506090") + "image grestore ";
    expectSame(tiling(squares("7.3"), clips + image + "2 0 6 3 rectfill", "30 matrix rotate") + "0 0 150 211 rectfill");
}

// Both edges of this line pass through the centres of pixels.
TEST_F(BandPages, LinesOfSmallTurnedCellsHaveNoGaps) {
    // The line is 1 wide in a cell of 10, so a tenth of the area has to be black. The tolerance is
    // 0.01 here, as a gap or a doubled pixel along the edge changes the share by little.
    const std::string program =
        tiling(squares("10", "1"), "1 setlinewidth 0 0.5 moveto 10 0.5 lineto stroke", "20 matrix rotate") +
        "0 0 144 180 rectfill";
    const Pixels pixels = page("filepage", "", program);
    EXPECT_NEAR(double(std::ranges::count(pixels, 0)) / (144 * 180), 0.1, 0.01);
    EXPECT_TRUE(page("fileband", ";bandsize=1600", program) == pixels);
}

// These dots lie between the pixels, which cover them alike. Readers would see irregular grids as stains.
TEST_F(BandPages, CellsOfAFewPixelsLookAlikeWhereverTheyLie) {
    const std::string area = "0 0 150 211 rectfill";
    const struct {
        std::string size, cell;
    } cases[] = {
        {"4", "1.4 1.4 1.2 1.2 rectfill"},
        {"3", "0 0 1.5 1.5 rectfill"},
        {"3", "0.4 setlinewidth 0 1.5 moveto 3 1.5 lineto 1.5 0 moveto 1.5 3 lineto stroke"},
        {"4", "0.4 setlinewidth 0 0 moveto 4 4 lineto 4 0 moveto 0 4 lineto stroke"},
    };
    for (const auto& c : cases) {
        // The second page has the same pattern moved by one pixel to the right, so its dots must
        // be the same ones, one column further.
        const Pixels pixels = page("filepage", "", tiling(squares(c.size, "1"), c.cell) + area),
                     moved = page("filepage", "", tiling(squares(c.size, "1"), c.cell, "[1 0 0 1 1 0]") + area);
        const int size = std::stoi(c.size);
        int unlike = 0, unlike_moved = 0;
        for (int y = 0; y + size < height; ++y)
            for (int x = 0; x + size < width; ++x) {
                const auto at = [&](const Pixels& in, int column, int row) {
                    return in[static_cast<size_t>(row * width + column)];
                };
                // A pixel must equal the one a whole cell to the right and the one a whole cell
                // down, or the dots would differ from cell to cell. The loops stop one cell before
                // the edges, which also keeps x + 1 within the row.
                unlike += at(pixels, x, y) != at(pixels, x + size, y) || at(pixels, x, y) != at(pixels, x, y + size);
                unlike_moved += at(pixels, x, y) != at(moved, x + 1, y);
            }
        EXPECT_EQ(unlike, 0) << c.cell;
        EXPECT_EQ(unlike_moved, 0) << c.cell;
        EXPECT_NE(std::ranges::count(pixels, 0), 0) << c.cell;
    }
}

// Their tone would need a part of a pixel more, or less.
TEST_F(BandPages, FineStripesStayWholeInEachColour) {
    const std::string area = "0 0 150 211 rectfill";
    // The black stripe has 1.5001 of 3 units, between one pixel and two. The other pattern has
    // stripes of 0.6 in gray and in black, 2 units apart in a cell of 4.
    const Pixels half = page("filepage", "", tiling(squares("3", "1"), "0 0 1.5001 3 rectfill") + area),
                 two =
                     page("filepage", "",
                          tiling(squares("4", "1"), "0.5 setgray 0.7 0 0.6 4 rectfill 0 setgray 2.7 0 0.6 4 rectfill") +
                              area);
    // Stripes run straight down, so every row must repeat the first one. If rows took turns to
    // reach the exact tone, this would fail.
    for (const Pixels& pixels : {half, two})
        for (int y = 1; y < height; ++y)
            ASSERT_TRUE(std::equal(pixels.begin(), pixels.begin() + width, pixels.begin() + y * width)) << y;
    // One whole column of three is black, about 50 of 150. The thin stripes get one column each of
    // four, so each colour has a quarter of the page.
    EXPECT_NEAR(std::count(half.begin(), half.begin() + width, 0), width / 3, 1);
    for (const int gray : {0, 128})
        EXPECT_NEAR(std::ranges::count_if(two, [&](int pixel) { return std::abs(pixel - gray) < 2; }),
                    width * height / 4, height)
            << gray;
}

// The gray stripe is thinner than a pixel, and lies partly under the black one.
TEST_F(BandPages, ColoursInCellsOfAFewPixelsKeepTheirShare) {
    // Black covers 0.73 of 2 units, a share of 0.365. Gray reaches from 1.5 to 1.89, of which
    // black hides the part up to 1.59, so 0.3 of 2 remain: 0.15.
    const Pixels pixels = page("filepage", "",
                               tiling(squares("2", "1"), "0.5 setgray 1.5 0 0.39 2 rectfill 0 setgray 0.86 0 0.73 2 "
                                                         "rectfill") +
                                   "0 0 150 211 rectfill");
    const auto share_of = [&](int gray) {
        const auto is_like = [gray](int pixel) { return std::abs(pixel - gray) < 2; };
        return double(std::ranges::count_if(pixels, is_like)) / (width * height);
    };
    EXPECT_NEAR(share_of(0), 0.365, 0.06);
    EXPECT_NEAR(share_of(128), 0.15, 0.06);

    // Three squares that don't overlap, within one pixel: a quarter with the ink 0.4, a quarter in
    // black, and a sixteenth with the ink 0.7. Their inks add up to about 0.39.
    const Pixels smoothed = page("filebandseparationaa", ";aafactor=3",
                                 tiling(squares("1", "1"), "0.6 setgray 0 0 0.5 0.5 rectfill 0 setgray 0.5 0.5 0.5 0.5 "
                                                           "rectfill 0.3 setgray 0.1 0.6 0.25 0.25 rectfill") +
                                     "0 0 144 180 rectfill");
    const double light = std::accumulate(smoothed.begin(), smoothed.end(), 0.0) / 255;
    EXPECT_NEAR((double(smoothed.size()) - light) / (144 * 180), 0.25 * 0.4 + 0.25 * 1 + 0.0625 * 0.7, 0.02);
}

// A smoothed page is painted larger, and its dots can still be finer than the pixels that it gets.
TEST_F(BandPages, FineDotsKeepTheirToneOnAntiAliasedPages) {
    for (const std::string matrix : {"matrix", "[.7 .7 -.7 .7 3.3 1.7]"})
        for (const std::string type : {"1", "2"}) {
            // The square has a quarter of the cell's width and height, so its tone is 1/16. The
            // page is painted three times as large, and the square is still smaller than one of
            // those pixels: 0.275 x 3 = 0.825.
            const std::string program = tiling("/TilingType " + type + " /BBox [0 0 1.1 1.1] /XStep 1.1 /YStep 1.1",
                                               "0 0 0.275 0.275 rectfill", matrix) +
                                        "0 0 144 180 rectfill";
            const Pixels pixels = page("filebandseparationaa", ";aafactor=3", program);
            const double light = std::accumulate(pixels.begin(), pixels.end(), 0.0) / 255;
            EXPECT_NEAR((double(pixels.size()) - light) / (144 * 180), 1.0 / 16, 0.01) << program;
        }
}

// Printers' shades have 300 dots an inch, and a page may be painted with 450 pixels.
TEST_F(BandPages, DotsAboveAPixelKeepTheirToneOnAntiAliasedPages) {
    // The stencil puts 8 dots on 4 units, so a dot is half a pixel, or 1.5 of the finer pixels. Of
    // its 64 bits 28 are set, which is the expected tone.
    const std::string program =
        tiling(squares("4"), "4 4 scale 8 8 true [8 0 0 8 0 0] { <881CBE1C88C1EBC1> } imagemask") +
        "0 0 144 180 rectfill";
    const Pixels pixels = page("filebandseparationaa", ";aafactor=3", program);
    const double light = std::accumulate(pixels.begin(), pixels.end(), 0.0) / 255;
    EXPECT_NEAR((double(pixels.size()) - light) / (144 * 180), 28.0 / 64, 0.01);
}

// The edges of turned cells lie across the pixels, and a tiny cell may not hold the centre of any.
TEST_F(BandPages, TurnedCellsThatAreFilledLeaveNoGaps) {
    const std::string area = "10 10 130 190 rectfill";
    const Pixels expected = page("filepage", "", area);
    // Each cell is black all over, by one rectangle, a larger one, two halves, an image or a
    // stencil. A white pixel in the area is thus a gap between cells.
    const std::string cells[] = {
        "0 0 10 10 rectfill",
        "-1 -1 12 12 rectfill",
        "0 0 10 10 rectclip 0 0 5 10 rectfill 5 0 5 10 rectfill",
        "10 10 scale" + grayImage(2, 2, "00000000") + "image",
        "10 10 scale 2 2 true [2 0 0 2 0 0] { <C0C0> } imagemask",
    };
    // The first matrix leaves the cells about 10 pixels wide, the second about 1.1 and mirrored,
    // and the third about 4.2.
    for (const char* matrix : {"[.73 -.69 .69 .73 24.4 44.7]", "[.08 .075 .075 -.08 15.3 22.2]", "[.3 .3 -.3 .3 0 0]"})
        for (const std::string& cell : cells) {
            const std::string pattern = tiling(squares("10"), cell, matrix) + area;
            EXPECT_TRUE(page("filepage", "", pattern) == expected) << matrix << cell;
            EXPECT_TRUE(page("fileband", ";bandsize=1600", pattern) == expected) << matrix << cell;
        }
}

TEST_F(BandPages, TurnedCellsMayBeMuchLargerThanThePage) {
    const std::string area = "0 0 150 211 rectfill";
    // A cell is about 14 million pixels wide, and the page is a speck within it. Numbers of this
    // size must not overflow or lose the page.
    EXPECT_TRUE(page("filepage", "", tiling(squares("1"), "0 0 1 1 rectfill", "[1e7 1e7 -1e7 1e7 75 -200]") + area) ==
                page("filepage", "", area));
}

// Scanned pages often come in strips, and are turned upright as they are placed.
TEST_F(BandPages, TurnedImagesThatTouchLeaveNoGaps) {
    const std::string area = "10 10 130 190 ";
    const Pixels expected = page("filepage", "", area + "rectfill");
    const std::string strips[] = {
        grayImage(2, 2, "00000000") + "image",
        "2 2 true [2 0 0 2 0 0] { <C0C0> } imagemask",
    };
    for (const char* angle : {"1", "10", "45", "53.1301", "100", "-60"})
        for (const std::string& strip : strips) {
            // The loops step by exactly the size of a strip, 25 by 5, so neighbours share an edge.
            // They reach 150 to all sides of (75, 100), and the farthest corner of the area is
            // about 119 away, so it is covered at every angle.
            const std::string program = area + "rectclip 75 100 translate " + angle +
                                        " rotate -150 25 125 { -150 5 145 { gsave 1 index exch translate 25 5 scale " +
                                        strip + " grestore } for pop } for";
            EXPECT_TRUE(page("filepage", "", program) == expected) << program;
        }
    // Tiles have many corners in common, and a few of them always round apart.
    for (int tenths = 11; tenths < 890; tenths += 17) {
        const std::string program = area + "rectclip 75.3 100.7 translate " + std::to_string(tenths) +
                                    " 10 div rotate -150 7.3 145 { -150 5.9 145 { gsave 1 index exch translate 7.3 5.9 "
                                    "scale " +
                                    strips[0] + " grestore } for pop } for";
        EXPECT_TRUE(page("filepage", "", program) == expected) << tenths;
    }
}

// Printer drivers shade with patterns of a few dots. Where the pixels are larger than the dots, the tone stays.
TEST_F(BandPages, ImagesBelowAPixelKeepTheirTone) {
    // Half of the first image is black. In the second, 2 of 16 dots are set, which gives 0.125.
    // The nine shades have a mean of about 115, which is 0.549 of black.
    const std::string half = grayImage(2, 2, "00ffff00") + "image", white = "1 setgray 0 0 1 1 rectfill 0 setgray ";
    const std::string eighth = "4 4 true [4 0 0 4 0 0] { <80002000> } imagemask";
    const std::string shades = grayImage(3, 3, "07d3917f2cf86e800e") + "image";
    // All its copies together would be an image of 450 million dots.
    const std::string many_dots = "120 120 true [120 0 0 120 0 0] { <FFFFFFFC0000000000000000000000> } imagemask";
    struct {
        std::string size; // pixels
        std::string cell;
        double black;
    } cases[] = {
        {"0.3", half, 0.5},
        {"0.5", half, 0.5},
        {"1", half, 0.5},
        {"1.3", white + eighth, 0.125},
        {"0.2", white + eighth, 0.125},
        {"2", eighth, 0.125},
        {"2.56", eighth, 0.125},
        {"1", "1 0 translate 90 rotate " + eighth, 0.125},
        {"1.37", shades, 0.549},
        {"1.91", shades, 0.549},
        {"0.9", many_dots, 0.25},
        {"15", "64 64 true [64 0 0 64 0 0] { <FFFFFFFFFFFC0000> } imagemask", 46.0 / 64},
    };
    for (const auto& c : cases)
        for (const auto& [type, matrix] :
             std::map<std::string, std::string>{{"1", "matrix"}, {"2", "matrix"}, {"3", "15 matrix rotate"}}) {
            const std::string program =
                tiling(squares(c.size, type), c.size + " dup scale " + c.cell, matrix) + "0 0 150 211 rectfill";
            const Pixels pixels = page("filepage", "", program);
            // Adds up ink rather than black pixels, as an averaged cell may come out as a gray.
            double ink = 0;
            for (const uint8_t v : pixels)
                ink += 255 - v;
            EXPECT_NEAR(ink / 255 / static_cast<double>(pixels.size()), c.black, 0.01) << program;
            EXPECT_EQ(page("fileband", ";bandsize=1600", program), pixels) << program;
        }
}

// Each pixel and each cell would take the time of all 36 million samples, and so minutes for the page. The samples are
// averaged before, as colours: those between two indices of a palette may be quite others.
TEST_F(BandPages, HugeImagesInSmallCellsTakeLittleTime) {
    // Every other byte is 200 and the rest are 0, so the mean is 100. The same row serves all 6000
    // rows.
    const std::string row = "/row 6000 string def 0 2 5999 { row exch 200 put } for ";
    const std::string geometry = "/Width 6000 /Height 6000 /BitsPerComponent 8 /ImageMatrix [6000 0 0 6000 0 0] "
                                 "/DataSource { row } >> image";
    const struct {
        std::string image;
        double tone;
    } cases[] = {
        {"<< /ImageType 1 /Decode [0 1] " + geometry, 100.0 / 255},
        {"[/Indexed /DeviceGray 255 256 string dup 0 155 put dup 200 255 put] setcolorspace "
         "<< /ImageType 1 /Decode [0 255] " +
             geometry,
         205.0 / 255},
    };
    for (const auto& c : cases)
        for (const std::string size : {"0.9", "17"}) {
            const std::string program =
                tiling(squares(size), size + " dup scale " + row + c.image, "15 matrix rotate") +
                "0 0 150 211 rectfill";
            const Pixels pixels = page("filepage", "", program);
            // Both extremes have to be near the tone, so the page must be even, without a pattern
            // of its own.
            const auto [darkest, lightest] = std::ranges::minmax(pixels);
            EXPECT_NEAR(darkest / 255.0, c.tone, 0.01) << program;
            EXPECT_NEAR(lightest / 255.0, c.tone, 0.01) << program;
        }
}

// If each cell drew the cells within it anew, every level would take many times as long as the one before.
TEST_F(BandPages, PatternsInPatternsTakeLittleTime) {
    const std::string area = "10 10 130 190 rectfill", square = "0 0 5 5 rectfill", all = "0 0 10 10 rectfill";
    // Wraps the square into 12 levels of patterns and one more around them. Each level fills its
    // whole cell with the one before, so with the plain matrix the result looks like the innermost
    // pattern. Doubling the time at each level would already mean a factor of 4096.
    const auto nested = [&](const std::string& matrix) {
        std::string cell = square;
        for (int level = 0; level < 12; ++level)
            cell = tiling(squares("10"), cell, matrix) + all;
        return tiling(squares("10"), cell) + area;
    };
    const Pixels expected = page("filepage", "", tiling(squares("10"), square) + area);
    EXPECT_GT(std::count(expected.begin(), expected.end(), 0), 3000);
    EXPECT_TRUE(page("filepage", "", nested("matrix")) == expected);
    EXPECT_TRUE(page("fileband", ";bandsize=1600", nested("matrix")) == expected);
    // Turned cells have no simple counterpart, so here the page is compared with its bands.
    expectSame(nested("20 matrix rotate"));
}

// Each list may grow to its own limit, but not all of them together: every thread that renders has as many.
TEST_F(BandPages, PatternsInPatternsTakeLittleMemory) {
    const std::string geometry = "/TilingType 1 /BBox [0 0 150 150] /XStep 900 /YStep 900";
    // Squares of one pixel at every other place, 70 to a row. The 5000 marks take 72 rows and end
    // at a height of 143, within the box of 150. The steps of 900 leave one cell on the page.
    const std::string marks = "0 setgray 0 1 4999 { dup 70 mod 2 mul exch 70 idiv 2 mul 1 1 rectfill } for ";
    constexpr int levels = 20, limit = 1'000'000;
    std::string program = "<< /DispListSpillBytes " + std::to_string(limit) + " >> setuserparams ", cell;
    for (int level = 0; level < levels; ++level) {
        const std::string name = "/P" + std::to_string(level); // It keeps the pattern, and so its list.
        program += tiling(geometry, cell + marks) + "currentcolor " + name + " exch def ";
        // The next level paints with this pattern, and after the loop it is the last thing on the
        // page. So each list is needed while the one around it is drawn.
        cell = "/Pattern setcolorspace " + name + " load setcolor 0 0 100 100 rectfill ";
    }
    page("fileband", "", ""); // The next page has the same device.
    // With feed the job stays open, so that its page and patterns still exist when the bytes are
    // counted. The empty job at the end finishes it.
    instance.feed(program + cell + "\n");
    EXPECT_EQ(instance.takeOutput(), "");
    const int64_t bytes = rip::dl_total_bytes(instance.context);
    // The sum has to exceed one list's limit, or the test would show nothing. It must stay below
    // half of what 20 lists could take at a million bytes each.
    EXPECT_GT(bytes, limit);
    EXPECT_LT(bytes, levels * limit / 2);
    instance.runJob("");
}

// Taken literally, each of these patterns has many millions of cells. It looks like a harmless one.
TEST_F(BandPages, PatternsWithAbsurdNumbers) {
    const auto filled = [this](const std::string& type, const std::string& geometry, const std::string& cell) {
        return page(type, type == "fileband" ? ";bandsize=1600" : "",
                    tiling("/TilingType 1 " + geometry, cell) + "10 10 100 150 rectfill");
    };
    // The box is 2 million units wide and the step is 10, so 200,000 cells in each direction lie
    // over every point.
    const std::string boundless = "/BBox [-1e6 -1e6 1e6 1e6] /XStep 10 /YStep 10", square = "0 0 5 5 rectfill";
    const struct {
        std::string geometry, cell, harmlessCell;
    } cases[] = {
        {boundless, square, square},
        {boundless, "-1e5 -1e5 2e5 2e5 rectfill", "0 0 10 10 rectfill"},
        {"/BBox [0 0 10 10] /XStep 1e-6 /YStep 10", square, "0 0 10 5 rectfill"},
        {"/BBox [0 0 1e-3 1e-3] /XStep 1e-3 /YStep 1e-3", square, "0 0 10 10 rectfill"},
        {"/BBox [0 0 10 10] /XStep 1e-4 /YStep 1e-4", "1 1 true [0.2 0 0 0.2 0 0] {<80>} imagemask",
         "0 0 10 10 rectfill"},
    };
    for (const auto& c : cases) {
        const Pixels expected = filled("filepage", "/BBox [0 0 10 10] /XStep 10 /YStep 10", c.harmlessCell);
        EXPECT_GT(std::count(expected.begin(), expected.end(), 0), 3000);
        EXPECT_TRUE(filled("filepage", c.geometry, c.cell) == expected) << c.geometry << c.cell;
        EXPECT_TRUE(filled("fileband", c.geometry, c.cell) == expected) << c.geometry << c.cell;
    }
}

// Shadings of each type: some pixels, and the same page in bands.
TEST_F(BandPages, Shadings) {
    // For white the comparison is exact, so a shading that reaches a pixel too far is noticed.
    // Other levels may be off by 3.
    constexpr int none = 255;
    // Levels follow from the centres of pixels. For the axis from 20 to 120, column 70 has (70.5 -
    // 20) / 100 x 255 = 129, and column 21 has 4. Each shading has a pixel or two outside, where
    // it tells extended ends from others.
    struct {
        const char* shading;
        struct {
            int x, y, level; // y from the top
        } pixels[4];
    } cases[] = {
        {"/ShadingType 1 /Matrix [100 0 0 100 20 50] /Function << /FunctionType 0 /Domain [0 1 0 1] /Range [0 1] /Size "
         "[2 2] "
         "/BitsPerSample 8 /DataSource <00 FF 00 FF> >>",
         {{10, 100, none}, {21, 100, 4}, {70, 100, 129}, {70, 170, none}}},
        {"/ShadingType 2 /Coords [20 0 120 0] /Function f",
         {{10, 100, none}, {21, 5, 4}, {70, 200, 129}, {125, 100, none}}},
        {"/ShadingType 2 /Coords [20 0 120 0] /Function f /Extend [true true]",
         {{10, 100, 0}, {21, 5, 4}, {70, 200, 129}, {119, 100, 254}}},
        {"/ShadingType 2 /Coords [0 11 0 211] /Function f",
         {{10, 0, 254}, {100, 100, 127}, {3, 198, 2}, {3, 201, none}}},
        {"/ShadingType 3 /Coords [75 111 20 75 111 70] /Function f",
         {{75, 100, none}, {97, 99, 10}, {120, 99, 128}, {147, 99, none}}},
        {"/ShadingType 3 /Coords [75 111 0 75 111 70] /Function f /Extend [true false]",
         {{75, 99, 3}, {110, 99, 129}, {40, 99, 126}, {3, 3, none}}},
        {"/ShadingType 3 /Coords [75 111 30 75 111 30] /Function f /Extend [true true]",
         {{75, 99, 255}, {107, 99, 0}, {3, 3, 0}, {140, 200, 0}}},
        // The first circle is a point on the rim of the last one, but for a rounded number.
        {"/ShadingType 3 /Coords [75 50.99998 0 75 111 60] /Function f /Extend [true true]",
         {{75, 99, 128}, {75, 129, 64}, {75, 20, 255}, {75, 170, none}}},
        {"/ShadingType 4 /DataSource [0 10 11 0 0 140 11 1 0 10 201 0 1 140 201 1]",
         {{5, 100, none}, {10, 195, 1}, {75, 100, 128}, {138, 12, 253}}},
        {"/ShadingType 4 /ColorSpace [/Indexed /DeviceGray 1 { 0 exch { 1 add } repeat }] "
         "/DataSource [0 10 11 0 0 140 11 1 0 10 201 0 1 140 201 1]",
         {{5, 100, none}, {10, 195, 1}, {75, 100, 128}, {138, 12, 253}}},
        {"/ShadingType 5 /VerticesPerRow 2 /DataSource [10 11 0 140 11 1 10 201 0 140 201 1]",
         {{5, 100, none}, {10, 195, 1}, {75, 100, 128}, {138, 12, 253}}},
        {"/ShadingType 6 /Function f /DataSource [0 10 11 10 81 10 141 10 201 60 201 100 201 140 201 140 141 140 81 "
         "140 11 100 "
         "11 60 11 0 0 1 1]",
         {{5, 100, none}, {10, 195, 1}, {75, 100, 124}, {138, 12, 253}}},
        {"/ShadingType 4 /BitsPerCoordinate 8 /BitsPerComponent 8 /BitsPerFlag 8 /Decode [0 255 0 255 0 1] "
         "/DataSource <000A0B00 008C0BFF 000AC900 018CC9FF>",
         {{5, 100, none}, {10, 195, 1}, {75, 100, 128}, {138, 12, 253}}},
    };
    for (const auto& c : cases) {
        // The plain linear function `f` is there for the shadings that name it. The others have
        // their own, or give a gray directly.
        const std::string program =
            std::string("/f << /FunctionType 2 /Domain [0 1] /N 1 >> def /Pattern setcolorspace "
                        "<< /PatternType 2 /Shading << /ColorSpace /DeviceGray ") +
            c.shading + " >> >> matrix makepattern setcolor clippath fill";
        const Pixels plain = page("filepage", "", program);
        for (const auto& p : c.pixels)
            EXPECT_NEAR(plain[static_cast<size_t>(p.y * width + p.x)], p.level, p.level == none ? 0 : 3)
                << p.x << ", " << p.y << ": " << c.shading;
        EXPECT_EQ(page("fileband", ";bandsize=1600", program), plain) << c.shading;
    }
}

// The colours of a gradient that leads far beyond the page aren't kept for all of its length.
TEST_F(BandPages, LongGradientsHaveTheirColours) {
    // Both gradients are 50,000 pixels long, the first because 30000 and 40000 are the sides of a
    // right triangle. The function repeats 500 times, hence once every 100 pixels. Its thin line
    // is 0.015 x 100 = 1.5 pixels wide and would vanish in a table with too few colours.
    for (const std::string coords : {"2 /Coords [0 0 30000 40000]", "3 /Coords [0 0 0 0 0 50000]"}) {
        const std::string program = // Every 100 pixels it turns from black to gray, and is white with a thin line then.
            "/Pattern setcolorspace << /PatternType 2 /Shading << /ColorSpace /DeviceGray /Extend [true true] "
            "/Function << /FunctionType 4 /Domain [0 1] /Range [0 1] /DataSource { 500 mul dup truncate sub "
            "dup 0.5 gt { 0.73 sub abs 0.0075 lt { 0 } { 1 } ifelse } if } >> "
            "/ShadingType " +
            coords + " >> >> matrix makepattern setcolor clippath fill";
        const Pixels plain = page("filepage", "", program);
        for (int y = 0; y < height; ++y) // from the bottom
            for (int x = 0; x < width; ++x) {
                // Computes the same gradient from the centre of a pixel. The direction (0.6, 0.8)
                // is the axis divided by its length.
                const double px = x + 0.5, py = y + 0.5,
                             way = coords[0] == '2' ? px * 0.6 + py * 0.8 : std::hypot(px, py),
                             share = std::fmod(way, 100) / 100;
                // Pixels within about one pixel of a jump are left out, since a rounding may put
                // them on either side.
                const bool is_edge = share < 0.01 || share > 0.99 || std::abs(share - 0.5) < 0.01 ||
                                     std::abs(std::abs(share - 0.73) - 0.0075) < 0.004;
                const double level = share < 0.5 ? share : std::abs(share - 0.73) < 0.0075 ? 0 : 1;
                if (!is_edge)
                    ASSERT_NEAR(plain[static_cast<size_t>((height - 1 - y) * width + x)], level * 255, 2)
                        << x << ", " << y << ": " << coords;
            }
        EXPECT_EQ(page("fileband", ";bandsize=1600", program), plain) << coords;
    }
}

// Vertices may lie anywhere between the bytes. They are the same as in plain numbers.
TEST_F(BandPages, PackedMeshesLookLikeNumbers) {
    // The first three vertices make a triangle, and the flags 1 and 2 continue from an edge of the
    // one before.
    struct {
        int flag, x, y, tint; // from 0 to 15
    } const vertices[] = {{0, 5, 11, 0}, {0, 140, 9, 15}, {0, 70, 201, 3}, {1, 149, 190, 12}, {2, 20, 60, 6}};
    std::string numbers, packed;
    for (const auto& [flag, x, y, tint] : vertices) {
        numbers += std::to_string(flag) + " " + std::to_string(x) + " " + std::to_string(y) + " " +
                   std::to_string(tint / 15.0) + " ";
        char digits[9];
        // A vertex has 2 + 12 + 12 + 4 = 30 bits and 2 more to fill up the last byte, so it takes
        // 8 hex digits. The coordinates begin at bits 18 and 6 from the right, the tint at bit 2.
        std::snprintf(digits, sizeof digits, "%08X", static_cast<unsigned>(flag << 30 | x << 18 | y << 6 | tint << 2));
        packed += digits;
    }
    const auto draw = [this](const std::string& data) {
        return page("filepage", "",
                    "/Pattern setcolorspace << /PatternType 2 /Shading << /ShadingType 4 /ColorSpace /DeviceGray " +
                        data + " >> >> matrix makepattern setcolor clippath fill");
    };
    // The decode array maps 0 to 4095 onto itself, so coordinates keep their values, and a tint of
    // 15 becomes 1. This matches tint / 15 in the plain numbers.
    const Pixels found = draw("/BitsPerFlag 2 /BitsPerCoordinate 12 /BitsPerComponent 4 /Decode [0 4095 0 4095 0 1] "
                              "/DataSource <" +
                              packed + ">");
    // At least half of the page must be painted, or two empty pages would count as equal.
    EXPECT_LT(std::ranges::count(found, 255), width * height / 2);
    EXPECT_TRUE(found == draw("/DataSource [" + numbers + "]"));
}

// Once a mesh has painted the page several times over, it is drawn from its end.
TEST_F(BandPages, ShapesOfAMeshCoverThoseBefore) {
    uint32_t seed = 1;
    // A generator of its own, so that the shapes are the same with every library. The upper bits
    // are used, and the result lies from `from` to `to` - 1.
    const auto number = [&seed](int from, int to) {
        seed = seed * 1103515245 + 12345;
        return std::to_string(from + int(seed >> 16) % (to - from)) + " ";
    };
    const auto point = [&number](int x, int y) { return number(x - 60, x + 60) + number(y - 60, y + 60); };
    const auto gray = [&number] { return "0." + number(100, 999); };
    const auto paint = [](const std::string& type, const std::string& data) {
        return "<< /PatternType 2 /Shading << /ColorSpace /DeviceGray /ShadingType " + type + " /DataSource [" + data +
               "] >> >> matrix makepattern setcolor clippath fill ";
    };
    for (const std::string type : {"4", "5 /VerticesPerRow 2", "5 /VerticesPerRow 3", "6", "7"}) {
        std::string all, each, before;
        for (int i = 0; i < 40; ++i) {
            std::string shape;
            if (type == "4") {
                shape = "0 " + point(-60, -60) + gray() + "0 " + point(300, 0) + gray() + "0 " + point(0, 400) + gray();
            } else if (type[0] == '5') {
                // In a lattice a shape is one row of vertices. Rows lie at the left and the right
                // edge in turn, so each pair of them spans the page.
                const int x = i % 2 ? 150 : 0;
                shape = point(x, 0) + gray() + point(x, 200) + gray();
                if (type.back() == '3')
                    shape += point(75, 100) + gray();
            } else {
                // The twelve points run around the page's edge, each shifted by up to 60. Type 7
                // has four more within the patch.
                shape = "0 ";
                for (const auto& [x, y] : {std::pair{0, 0},
                                           {0, 70},
                                           {0, 140},
                                           {0, 211},
                                           {50, 211},
                                           {100, 211},
                                           {150, 211},
                                           {150, 140},
                                           {150, 70},
                                           {150, 0},
                                           {100, 0},
                                           {50, 0}})
                    shape += point(x, y);
                for (int inner = type == "7" ? 4 : 0; inner > 0; --inner)
                    shape += point(75, 100);
                shape += gray() + gray() + gray() + gray();
            }
            all += shape;
            // Builds the reference from single shapes, painted one after the other. A lattice
            // needs two rows for a strip, so row i is painted together with the row before it, and
            // the first one alone gives nothing. Both texts take the same `shape`, as another call
            // would yield other numbers.
            if (type[0] != '5')
                each += paint(type, shape);
            else if (i > 0)
                each += paint(type, before + shape);
            before = shape;
        }
        const Pixels expected = page("filepage", "", "/Pattern setcolorspace " + each);
        // One mesh with all 40 shapes must look like the separate ones, where later shapes cover
        // earlier ones. Drawing from the end must keep that order.
        EXPECT_TRUE(page("filepage", "", "/Pattern setcolorspace " + paint(type, all)) == expected) << type;
        EXPECT_TRUE(page("fileband", ";bandsize=1600", "/Pattern setcolorspace " + paint(type, all)) == expected)
            << type;
    }
}

// Bands leave out what lies beside them of a mesh, but need the shapes that share an edge with one inside. Some of
// these are higher than a band.
TEST_F(BandPages, EachBandHasItsPartOfAMesh) {
    // The numbers are computed by the program between the brackets, with `at` adding the current
    // height to a coordinate. Shapes with flag 1 or 2 take an edge from the one before: a patch
    // then has 8 points and 2 colours instead of 12 and 4. So a band can't drop a shape whose edge
    // the next one uses.
    const std::string meshes[] = {
        "/ShadingType 4 /DataSource [ 4 13 190 { /y exch def /at { y add } def "
        "0 10 0 at 0 0 140 0 at 0.5 0 10 12 at 1 1 140 12 at 0 2 75 9 at 0.8 } for ]",
        "/ShadingType 5 /VerticesPerRow 3 /DataSource [ 4 20 200 { /y exch def 10 y y 7 mod 7 div 75 y 3 add y 9 mod 9 "
        "div 140 y 0.3 } for ]",
        "/ShadingType 6 /DataSource [ 4 12 195 { /y exch def /at { y add } def "
        "0 10 0 at 10 1 at 10 3 at 10 4 at 60 4 at 100 4 at 140 4 at 140 3 at 140 1 at 140 0 at 100 0 at 60 0 at "
        "0 0.5 1 0 "
        "1 140 5 at 140 7 at 140 8 at 100 8 at 60 8 at 10 8 at 10 7 at 10 5 at 0 0 "
        "2 10 9 at 10 11 at 10 12 at 60 12 at 100 12 at 140 12 at 140 11 at 140 9 at 1 0.5 } for ]"};
    for (const std::string& mesh : meshes)
        expectSame("/Pattern setcolorspace << /PatternType 2 /Shading << /ColorSpace /DeviceGray " + mesh +
                   " >> >> matrix makepattern setcolor 0 0 150 211 rectfill 0 setgray 0 0 9 200 rectfill");
}

// The points within a patch are rounded, so triangles along its edge end a little before or behind it.
TEST_F(BandPages, PatchesWithEdgesBetweenPixelsHaveStraightEdges) {
    const Pixels found = page("filepage", "",
                              "/Pattern setcolorspace << /PatternType 2 /Shading << /ShadingType 6 /ColorSpace "
                              "/DeviceGray /DataSource [0 10 21 10 51 10 81 10 101 40 101 70 101 90 101 90 81 90 51 "
                              "90 21 70 21 40 21 0.2 0.8 0.1 0.5] >> >> matrix makepattern setcolor clippath fill");
    Pixels expected = found;
    for (size_t i = 0; i < found.size(); ++i) {
        // The row at the top has y = 211, and a row covers the unit below its y. The patch from 21
        // to 101 therefore takes the rows with y from 22 to 101.
        const size_t x = i % width, y = height - i / width;
        // Inside, white becomes 254, which can't match what was found, and outside everything has
        // to be white. The lightest corner is 0.8, or 204, so no pixel of the patch has a reason
        // to be white.
        expected[i] = x >= 10 && x < 90 && y > 21 && y <= 101 ? std::min<uint8_t>(found[i], 254) : 255;
    }
    // The result is the index of the first pixel that differs, or the number of pixels if there is
    // none, so a failure names its place.
    EXPECT_EQ(std::ranges::mismatch(found, expected).in1 - found.begin(), std::ssize(found));
}

// On an anti-aliased page a smooth gradient needs one colour for each output pixel, but edges need all its samples:
// those between two colours, and those of gradients that aren't extended.
TEST_F(BandPages, GradientsOnAntiAliasedPages) {
    // These give the position on the gradient for a point of the page. The axial one runs from
    // (16, 12) to (144, 108), a length of 160 in the direction (0.8, 0.6). At its start 0.8 x 16 +
    // 0.6 x 12 = 20, which is subtracted. The functions capture nothing, as the table takes plain
    // pointers.
    const auto radial = [](double x, double y) { return std::hypot(x, y) / 400; };
    const auto disc = [](double x, double y) { return 1 - std::hypot(x - 60, y - 80) / 55; };
    const auto axial = [](double x, double y) { return (0.8 * x + 0.6 * y - 20) / 160; };
    const auto ramp = [](double part) { return std::clamp(part, 0.0, 1.0); };
    const auto jump = [](double part) { return part < 0.25125 ? 0.0 : 1.0; };
    // Two ramps are joined at 0.25125, where the first has the encoding 0 to 0 and the second 1 to
    // 1. The result jumps from black to white there.
    const std::string ramp_text = "<< /FunctionType 2 /Domain [0 1] /N 1 >>",
                      jump_text = "<< /FunctionType 3 /Domain [0 1] /Bounds [0.25125] /Encode [0 0 1 1] /Functions [" +
                                  ramp_text + " " + ramp_text + "] >>",
                      radial_text = "/ShadingType 3 /Coords [0 0 0 0 0 400] ",
                      disc_text = "/ShadingType 3 /Coords [60 80 55 60 80 0] ",
                      axial_text = "/ShadingType 2 /Coords [16 12 144 108] ";
    const struct {
        std::string shading, function;
        double (*part)(double x, double y);
        double (*level)(double part);
        bool extended;
    } cases[] = {
        {radial_text, ramp_text, radial, ramp, true}, {radial_text, jump_text, radial, jump, true},
        {axial_text, ramp_text, axial, ramp, true},   {axial_text, ramp_text, axial, ramp, false},
        {axial_text, jump_text, axial, jump, true},   {disc_text, ramp_text, disc, ramp, false},
    };
    for (const auto& c : cases)
        for (const char* options : {";aafactor=4", ";aafactor=4;bandsize=9600"}) {
            const std::string shading = c.shading + (c.extended ? "/Extend [true true] /Function " : "/Function ");
            const Pixels pixels =
                page("filebandseparationaa", options,
                     "<< /DitherBlends false >> setuserparams /Pattern setcolorspace << /PatternType 2 "
                     "/Shading << /ColorSpace /DeviceGray " +
                         shading + c.function + " >> >> matrix makepattern setcolor clippath fill");
            for (size_t i = 0; i < pixels.size(); ++i) {
                const auto x = static_cast<double>(i % width), y = static_cast<double>(height - 1 - i / width);
                double sum = 0, least = 1, most = 0;
                // Computes what a pixel should be from its 4 by 4 samples, each taken at its
                // centre.
                for (int sample = 0; sample < 16; ++sample) {
                    const double middle = c.part(x + (sample % 4 + 0.5) / 4, y + (sample / 4 + 0.5) / 4);
                    constexpr double step = 0.0005; // The ramp is about as fine as this.
                    // The two neighbours show whether a jump lies close by, and they change just
                    // the least and the most level. The sample itself is the one that adds to the
                    // mean. Beyond the ends of a gradient that isn't extended, the paper counts as
                    // 1.
                    for (const double part : {middle - step, middle, middle + step}) {
                        const double level = c.extended || (part >= 0 && part <= 1) ? c.level(part) : 1;
                        sum += part == middle ? level / 16 : 0;
                        least = std::min(least, level);
                        most = std::max(most, level);
                    }
                }
                // At an edge, 65 of 255 is about four samples of 16, or one whole row of them.
                // Elsewhere the mean has to be right to 1.5 levels.
                const double rounding = most - least > 0.1 ? 65 : 1.5; // Samples may fall on either side of an edge.
                ASSERT_NEAR(pixels[i], sum * 255, rounding)
                    << shading << c.function << options << " " << x << ", " << y;
            }
        }
}

// Output pixels whose samples hardly differ share a colour. Where the function jumps, and at the end of its domain,
// each sample counts.
TEST_F(BandPages, FunctionShadingsOnAntiAliasedPages) {
    const auto draw = [this](const std::string& function, const std::string& options) {
        return page("filebandseparationaa", ";aafactor=4" + options,
                    "/Pattern setcolorspace << /PatternType 2 /Shading << /ShadingType 1 /ColorSpace /DeviceGray "
                    "/Matrix [100 0 0 100 20.5 50] /Function << /FunctionType 4 /Domain [0 1 0 1] /Range [0 1] "
                    "/DataSource { " +
                        function + " } >> >> >> matrix makepattern setcolor clippath fill");
    };
    // The origin at 20.5 puts the centre of pixel x at (x - 20) / 100, and the function halves it.
    // The limit of 0.505 lies at a height of 50 + 50.5 = 100.5, in the middle of row 100.
    const Pixels smooth = draw("pop 2 div", ""), edge = draw("0.505 gt { pop 1 } { 2 div } ifelse", ""),
                 line = draw("0.505 sub abs 0.0026 lt { pop 0 } { pop 1 } ifelse", "");
    const auto at = [](const Pixels& pixels, int x, int y) { // from the bottom
        return pixels[static_cast<size_t>((height - 1 - y) * width + x)];
    };
    for (const int x : {21, 70, 119}) {
        const double level = (x - 20) / 200.0 * 255;
        EXPECT_NEAR(at(smooth, x, 60), level, 1) << x;
        EXPECT_NEAR(at(edge, x, 99), level, 1) << x;
        // Half of this row's samples have the ramp and half are white, so the mean of the two is
        // expected.
        EXPECT_NEAR(at(edge, x, 100), (level + 255) / 2, 1) << x;
        EXPECT_EQ(at(edge, x, 101), 255) << x;
        // The line is 0.52 pixels high around the middle of the row. Two of the four rows of
        // samples have their centres in it, at 0.375 and 0.625, so half the pixel is black.
        EXPECT_NEAR(at(line, x, 100), 127, 1) << x;
        EXPECT_EQ(at(line, x, 101), 255) << x;
    }
    EXPECT_EQ(at(smooth, 19, 60), 255);
    // The shading begins at 20.5, so half of this column is black and the other half is paper.
    EXPECT_NEAR(at(smooth, 20, 60), 127, 1);
    EXPECT_EQ(at(smooth, 70, 49), 255);
    EXPECT_TRUE(draw("pop 2 div", ";bandsize=9600") == smooth);
    EXPECT_TRUE(draw("0.505 gt { pop 1 } { 2 div } ifelse", ";bandsize=9600") == edge);
}

// Where an output pixel's samples hardly differ, their inks are converted as one colour. Edges stay as they are.
TEST_F(BandPages, MeshesOfInksOnAntiAliasedPages) {
    const auto draw = [this](const std::string& space, const std::string& data, const std::string& options = "") {
        return page("filebandseparationaa", ";aafactor=4" + options,
                    "/Pattern setcolorspace << /PatternType 2 /Shading << /ShadingType 4 /ColorSpace " + space +
                        " /DataSource [" + data + "] >> >> matrix makepattern setcolor clippath fill");
    };
    // Each gray is 1 minus the tint at the same vertex, such as 0.4 and 0.6, and that is also how
    // the ink is converted. The two pages may differ by rounding alone.
    const std::string gold = "[/Separation /Gold /DeviceGray {1 exch sub}]",
                      inks = "0 5.3 6.1 0 0 140.2 10 0.4 0 70 200.7 1 0 40.5 40.5 1 0 90.1 30 0.9 0 60 80.3 0.95",
                      lights = "0 5.3 6.1 1 0 140.2 10 0.6 0 70 200.7 0 0 40.5 40.5 0 0 90.1 30 0.1 0 60 80.3 0.05";
    const Pixels golden = draw(gold, inks), gray = draw("/DeviceGray", lights);
    EXPECT_LT(*std::ranges::min_element(gray), 10);
    int most = 0;
    for (size_t i = 0; i < golden.size(); ++i)
        most = std::max(most, std::abs(golden[i] - gray[i]));
    EXPECT_LE(most, 1);
    EXPECT_TRUE(draw(gold, inks, ";bandsize=9600") == golden);

    // Little ink shows as white here, and much as black. They meet in the middle of column 70.
    const Pixels edge = draw("[/Separation /Gold /DeviceGray {0.6 gt {0} {1} ifelse}]",
                             "0 0 0 0.4 0 400 0 0.4 0 0 400 0.4 0 70.5 0 0.7 0 400 0 0.7 0 70.5 400 0.7");
    const uint8_t* row = &edge[size_t{100} * width];
    EXPECT_EQ(row[69], 255);
    EXPECT_NEAR(row[70], 127, 1);
    EXPECT_EQ(row[71], 0);
}

// The samples of inks without plates are mixed into other colours, equal neighbours and rows only once.
TEST_F(BandPages, ImagesOfInksHaveTheColoursOfMarks) {
    std::mt19937 random(1);
    constexpr int rows = 20;
    std::string samples, marks, row, row_of_marks;
    for (int y = 0; y < rows; ++y) {
        // The first pass has to take this branch, because there is no row before it that could be
        // repeated. Keep that in mind when the seed changes.
        if (random() % 3) { // Else the last row is repeated.
            row.clear();
            row_of_marks.clear();
            for (int x = 0; x < width;) {
                const unsigned gold = random() % 256, rust = random() % 256;
                char digits[5];
                std::snprintf(digits, sizeof digits, "%02X%02X", gold, rust);
                // The rectangle reaches past the right edge, and the next one covers it from its
                // own start. So the marks needn't know how long a run of equal samples is, which
                // is 1 to 6.
                row_of_marks += std::to_string(gold / 255.0) + " " + std::to_string(rust / 255.0) + " setcolor " +
                                std::to_string(x) + " 0 150 1 rectfill\n";
                for (int end = std::min<int>(width, x + 1 + static_cast<int>(random() % 6)); x < end; ++x)
                    row += digits;
            }
        }
        samples += row;
        // Moves up by a row, in step with the image, whose first row is the lowest.
        marks += row_of_marks + "0 1 translate\n";
    }
    // The gray is 1 - 0.6 x gold - 0.3 x rust, so the two inks have different weights and an
    // exchange of them would be noticed.
    const std::string inks =
        "[/DeviceN [/Gold /Rust] /DeviceGray {0.3 mul exch 0.6 mul add 1 exch sub}] setcolorspace ";
    const Pixels found = page("filepage", "",
                              inks +
                                  "150 20 scale << /ImageType 1 /Width 150 /Height 20 /BitsPerComponent 8 "
                                  "/Decode [0 1 0 1] /ImageMatrix [150 0 0 20 0 0] /DataSource <" +
                                  samples + "> >> image"),
                 expected = page("filepage", "", inks + marks);
    EXPECT_LT(*std::ranges::min_element(found), 50);
    for (size_t i = 0; i < found.size(); ++i)
        ASSERT_NEAR(found[i], expected[i], 1) << i % width << ", " << i / width;
}

// The job's text comes in pieces, which may end anywhere.
TEST_F(BandPages, MeshesInTheJobAreWaitedFor) {
    // The braces make the interpreter read the whole procedure before it runs, so currentfile
    // stands right at the data when makepattern asks for it. The first piece ends within the third
    // vertex of the hex data.
    instance.feed("{ << /PatternType 2 /Shading << /ShadingType 4 /ColorSpace /DeviceGray /BitsPerCoordinate 8 "
                  "/BitsPerComponent 8 /BitsPerFlag 8 /Decode [0 255 0 255 0 1] /DataSource currentfile "
                  "/ASCIIHexDecode filter >> >> matrix makepattern type = } exec\n000A0B00 008C0B");
    // The rest arrives as a second piece. `(next) =` stands behind the end of the data and must
    // run as program text, neither lost nor taken for samples.
    instance.runJob("FF 000AC900 018CC9FF> (next) =\n");
    EXPECT_EQ(instance.takeOutput(), "dicttype\nnext\n");
}

TEST_F(BandPages, MeshesMayLoseTheirPatternWhileTheyAreRead) {
    // The mesh's data comes from a procedure that removes the shading from the pattern's
    // dictionary and then returns an empty string, which ends the data. This must give an error
    // that the job can catch.
    instance.runJob("/p << /PatternType 2 /Shading << /ShadingType 4 /ColorSpace /DeviceGray /DataSource "
                    "{ p /Shading null put () } 0 () /SubFileDecode filter >> >> def "
                    "{ p matrix makepattern } stopped { $error /errorname get = } if\n");
    EXPECT_EQ(instance.takeOutput(), "typecheck\n");
}

// The text with which a host asks for a page in its own memory.
TEST_F(BandPages, PlanesInTheHostsMemory) {
    constexpr int w = 1240, h = 512;
    // The value 77 is neither ink nor paper, so bytes that the job leaves untouched count as
    // wrong.
    std::vector<Pixels> planes(3, Pixels(size_t{w} * h, 77));
    char text[1500];
    snprintf(text, sizeof text, R"([ 10.0 72.0 div 0 0 10.0 72 div 0 0 ] setmatrix
<< /Enable16BitTransparency true >> setuserparams
<< /ColorCorrectProcessSeparations false >> setuserparams
<<
   /OutputDevice
   (filebandseparationaa;cc;bits=8;totalsize=0;bandsize=0;parallel;format=mem;buffers=0,1,2;strides=%d,%d,%d;pstrides=1,1,1;inverts=0,0,0;dpi=96;width=%dp;height=%dp;aafactor=1)
   /SeparationColorNames [ <526564> cvn <477265656e> cvn <426c7565> cvn  ]
   /SeparationOrder [ <526564> cvn <477265656e> cvn <426c7565> cvn  ]
   /ProcessColorModel /DeviceRGB
   /Separations true
>> setpagedevice
<< /TSCIgnorePageGroupSpace true /Threshold 0 /MaxBlendSteps 1024 >> setuserparams
1 0 0 setrgbcolor 9 9 99 99 rectfill showpage
)",
             w, w, w, w, h);
    // The device string names the buffers by their index, 0 to 2, so they have to be set before
    // the job. The vectors must live until it has finished.
    instance.buffers = {planes[0].data(), planes[1].data(), planes[2].data()};
    instance.runJob(text);
    EXPECT_EQ(instance.takeOutput(), "");
    for (int plane = 0; plane < 3; ++plane) {
        size_t wrong = 0;
        for (int y = 0; y < h; ++y)
            for (int x = 0; x < w; ++x) {
                // At 96 dpi the square from 9 to 108 units covers 9 x 96 / 72 = 12 up to 144
                // pixels. Seen from the top, its rows are 512 - 144 = 368 to 499.
                const bool inside = x >= 12 && x <= 143 && y >= 368 && y <= 499;
                // Red is full in its own plane, so plane 0 is 255 throughout, and the square shows
                // as 0 in the green and the blue one.
                wrong +=
                    planes[static_cast<size_t>(plane)][static_cast<size_t>(y * w + x)] != (inside && plane ? 0 : 255);
            }
        EXPECT_EQ(wrong, 0U) << "plane " << plane;
    }
}

} // namespace
