// The engine's distiller under its real start-up files: pages, the forms of the file, and what a job can tell it.
#include "distilled.h"
#include "psinstance.h"

#include <gtest/gtest.h>

#include <cmath>
#include <malloc.h>
#include <sstream>

namespace {

using testing::IsSubstring;

// The page is 8 by 2 points, so picture() gives two rows of eight characters. `all` fills that
// area from the current origin and in the current scale, and is black until a job sets a colour.
const std::string smallPage = "<< /PageSize [8 2] >> setpagedevice false setstrokeadjust /all { 0 0 8 2 rectfill } def "
                              "/red { 1 0 0 setrgbcolor } def /blue { 0 0 1 setrgbcolor } def ";

// Compares the whole content stream, so one needless operator makes a case fail. `v` leaves out a
// first control point that equals the current point, `y` a second one that equals the end, and `B`
// joins a fill and a stroke of the same path.
TEST(DistillerContent, pathsAreWrittenShortly) {
    // Line widths and dashes are converted along with the coordinates. At `4 1 scale` no single
    // width fits both directions: the root of 4 * 1 gives the width 2, and the matrix [2 0 0 0.5]
    // holds the rest. The end point 2 2 then lands on 4 1, and the pen is 4 wide and 1 high. At `3
    // 3 scale` the width 3 is enough, and the dash phase 1 becomes 3.
    const struct {
        const char *job, *content;
    } cases[] = {
        {"gsave gsave grestore grestore 0 0 moveto 9 0 lineto 9 9 lineto 0 0 lineto closepath stroke",
         "0 0 m 9 0 l 9 9 l s"},
        {"1 2 3 4 rectfill", "1 2 3 4 re f"},
        // Readers can't calculate with the numbers of the job.
        {"0 0 moveto 1e9 1e9 lineto stroke", "0 0 m 131072.5 131072.5 l S"},
        // But the dashes on the page depend on where the line begins.
        {"[3] 0 setdash -2e5 1 moveto 9 1 lineto stroke", "[3]0 d -200000 1 m 9 1 l S"},
        {"0 0 moveto 0 0 5 5 9 0 curveto 9 9 0 9 0 9 curveto eofill", "0 0 m 5 5 9 0 v 9 9 0 9 y f*"},
        {"1 1 moveto 5 1 lineto 5 5 lineto gsave 0.5 setgray fill grestore stroke", "0.5 g 1 1 m 5 1 l 5 5 l B"},
        // A round pen needs no matrix; the dashes of a rectangle start where the job has started it.
        {"3 3 scale [1 0] 1 setdash 0 0 moveto 0 1 lineto 1 1 lineto 1 0 lineto closepath stroke",
         "[3 0.0001]3 d 3 w 0 0 m 0 3 l 3 3 l 3 0 l s"},
        {"1 1 moveto closepath 1 setlinecap stroke", "1 J 1 1 m 1 1 l s"},
        {"4 1 scale 0 0 moveto 1 1 lineto stroke", "2 w q 2 0 0 0.5 0 0 cm 0 0 m 2 2 l S Q"},
        // What lies outside the clip is left out, and a clip that comes again stays.
        {"2 { gsave 0 0 5 5 rectclip 20 20 1 1 rectfill 1 1 1 1 rectfill grestore } repeat",
         "q 0 0 5 5 re W n 1 1 1 1 re f 1 1 1 1 re f Q"},
        // A clip is filled without a step from pixel to pixel.
        {"0 0 moveto 9 0 lineto 0 9 lineto eoclip clippath initclip fill", "0 0 m 9 0 l 0 9 l f"},
        {"0 0 moveto 9 0 lineto 0 9 lineto clip newpath 0 0 moveto 9 0 lineto 9 9 lineto clip clippath fill",
         "q 0 0 m 9 0 l 0 9 l W n q 0 0 m 9 0 l 9 9 l W n 0 0 9 9 re f Q Q"},
        {"0 0 9 9 rectfill erasepage 0.00001 12.00001 1 1 rectfill", "0.00001 12 1 1 re f"},
        // An outline isn't adjusted to the pixels of this device.
        {"true setstrokeadjust 3 setlinewidth 10 10 moveto 20 10 lineto strokepath fill", "/GS0 gs 10 8.5 10 3 re f"},
        {"<< /FormType 1 /BBox [0 0 9 9] /Matrix [0.8027 0.154 0.2334 1.064 40.24 32.9] /PaintProc { pop } >> execform",
         "/Fm0 Do"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(distil(std::string("false setstrokeadjust ") + c.job).content(), c.content) << c.job;
}

// A film or a plate is much finer than this device, and would show the corners.
TEST(DistillerContent, flattenedCurvesStayRound) {
    std::istringstream content(
        distil("false setstrokeadjust 100 100 translate 0 0 60 0 360 arc flattenpath fill").content());
    double x = 0, y = 0, fromX = 0, fromY = 0;
    int lines = 0;
    // A step reads two numbers and an operator, which fits `m` and `l`. The fill operator has no
    // numbers before it, so reading x fails there and ends the loop.
    for (std::string op; content >> x >> y >> op; fromX = x, fromY = y)
        if (op == "l") {
            // The middle of a chord is its nearest point to the centre. At radius 60 this limit
            // allows chords of about 4.9 units, so a full circle takes at least 77 of them.
            EXPECT_GT(std::hypot((fromX + x) / 2 - 100, (fromY + y) / 2 - 100), 59.95);
            ++lines;
        }
    // Without this count the test would also pass if the loop compared nothing.
    EXPECT_GT(lines, 50);
}

// The shapes are as high as the page, so the top row is enough. The cases with clipsave and save
// differ in the last pixel: cliprestore brings back just the clip and the red stays, while restore
// brings back the black too.
TEST(DistillerContent, clipsFollowEveryWayOfChangingThem) {
    // The loop's rectangles begin at 0, 1/40 and so on up to 1 and are 6 wide, so their common
    // part runs from 1 to 6. In the last case 0 to 2 and 4 to 7 meet 1 to 5 and 6 to 8, which
    // leaves the pixels 1, 4 and 6.
    const struct {
        const char *job, *row;
    } cases[] = {
        {"0 0 6 2 rectclip red all gsave 4 0 4 2 rectclip blue all grestore 0 0 1 2 rectfill", "RRRRBB.."},
        {"0 0 2 2 rectclip red all initclip blue 6 0 2 2 rectfill", "RR....BB"},
        {"clipsave 0 0 2 2 rectclip red all cliprestore 7 0 1 2 rectfill", "RR.....R"},
        {"gsave 0 0 2 2 rectclip gstate grestore 4 0 2 2 rectclip red all setgstate all", "##..RR.."},
        {"save 0 0 2 2 rectclip red all restore 7 0 1 2 rectfill", "RR.....#"},
        {"newpath clip all initclip 0 0 1 2 rectfill", "#......."},
        {"0 1 40 { 40 div 0 6 2 rectclip } for all", ".#####.."},
        // clippath is exact for rectangles and for one shape inside them, and made of pixels otherwise.
        {"1 0 5 2 rectclip 3 0 5 2 rectclip clippath initclip fill", "...###.."},
        {"[0 0 2 2 4 0 3 2] rectclip [1 0 4 2 6 0 2 2] rectclip clippath initclip fill", ".#..#.#."},
    };
    for (const auto& c : cases)
        EXPECT_EQ(distil(smallPage + c.job).picture().substr(0, 8), c.row) << c.job;
}

// An array with an odd number of entries repeats after two rounds, since dashes and gaps swap
// places in the second. [1 1 2] is on 1, off 1, on 2, off 1, on 1, off 2, with a period of 8. The
// phase 5 begins at the last dash, which gives `#..`, and then `#.##.` starts anew. The phase -1
// of [3] is the same as 5, because its period is 6.
TEST(DistillerContent, patternsOfAnOddNumberOfDashesBeginWhereTheJobSays) {
    const std::pair<const char*, const char*> cases[] = {
        {"[3] 1", "##...###"},
        {"[3] 4", "..###..."},
        {"[3] -1", ".###...#"},
        {"[1 1 2] 5", "#..#.##."},
    };
    for (const auto& [dashes, row] : cases)
        EXPECT_EQ(distil(smallPage + "2 setlinewidth 0 1 moveto 8 1 lineto " + dashes + " setdash stroke")
                      .picture()
                      .substr(0, 8),
                  row)
            << dashes;
}

// A form that sets no colour takes that of its caller, so red and blue need separate copies. `own`
// sets green before it paints, so its calls under blue and under red share one copy, and so do the
// red ones at another place or scale.
TEST(DistillerContent, aFormIsWrittenOnceForEachStateThatItInherits) {
    const PDFFile file = distil(smallPage + R"(
        /form { << exch /PaintProc exch /FormType 1 /BBox [0 0 1 2] /Matrix matrix >> } def
        /inherits { pop 0 0 5 2 rectfill } form def
        /own { pop 0 1 0 setrgbcolor inherits execform } form def
        /step { execform 1 0 translate } def
        red inherits step inherits step blue inherits step own step red own step 2 1 scale inherits step)");
    EXPECT_EQ(file.picture(), "RRBGGRR./RRBGGRR.");
    EXPECT_EQ(countOf(file.text(), "/Subtype /Form"), 4); // red, blue, green, and the one around the green one
}

// The first call runs under a matrix that shrinks the form to nothing, exactly or nearly, and off
// the page. Whatever was lost at that size must not be missing from the second call.
TEST(DistillerContent, aFormThatFirstHasNoSizeIsWholeElsewhere) {
    for (const std::string first : {"0 0 scale", "1e-7 dup scale"}) {
        const PDFFile file = distil(smallPage + R"(
            /F << /FormType 1 /BBox [0 0 8 2] /Matrix matrix /PaintProc { pop red 1 0 2 2 rectfill } >> def
            gsave 9 9 translate )" + first +
                                    " F execform grestore F execform");
        EXPECT_EQ(file.picture(), ".RR...../.RR.....") << first;
    }
}

// A pattern is fixed to the page by the matrix at makepattern and doesn't move with a form that
// uses it. Its cell is red from 0 to 4 and blue from 4 to 8, so the form shows red at 0 and blue
// at 5. A pattern that the form makes itself moves along and is red at both places.
TEST(DistillerContent, aFormMovesOverPatternsThatItDoesNotMake) {
    const std::string job = smallPage + R"(
        /P << /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 8 2] /XStep 8 /YStep 2
              /PaintProc { pop red 0 0 4 2 rectfill blue 4 0 4 2 rectfill } >> def
        /Q P matrix makepattern def Q setpattern
        /F << /FormType 1 /BBox [0 0 2 2] /Matrix matrix /PaintProc { pop choose 0 0 2 2 rectfill } >> def
        F execform F execform 5 0 translate F execform)";
    // With the outer pattern the two calls at 0 share a form and the call at 5 needs another; with
    // a pattern of its own, one form serves all three calls.
    const struct {
        const char *choose, *picture;
        int forms;
    } cases[] = {
        {"/choose {} def", "RR...BB./RR...BB.", 2},
        {"/choose { Q setpattern } def", "RR...BB./RR...BB.", 2},
        {"/choose { P matrix makepattern setpattern } def", "RR...RR./RR...RR.", 1},
    };
    for (const auto& c : cases) {
        // The parentheses make a std::string first; c.choose + ' ' would only move the pointer.
        // `choose` is defined before the job but runs inside the form, so it may use P and Q,
        // which the job defines later.
        const PDFFile file = distil(c.choose + (' ' + job));
        EXPECT_EQ(file.picture(), c.picture) << c.choose;
        EXPECT_EQ(countOf(file.text(), "/Subtype /Form"), c.forms) << c.choose;
    }
}

// The PaintProc calls `later`, which is defined after makepattern, so the cell can't be painted
// before the form first uses it. The pattern still keeps to the page, and the second form is blue.
TEST(DistillerContent, aFormMovesOverAnEarlierPatternWhoseCellIsMadeInIt) {
    const PDFFile file = distil(smallPage + R"(
        /P << /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 8 2] /XStep 8 /YStep 2 /PaintProc { later } >>
        matrix makepattern def /later { pop red 0 0 4 2 rectfill blue 4 0 4 2 rectfill } def
        /F << /FormType 1 /BBox [0 0 2 2] /Matrix matrix /PaintProc { pop P setpattern 0 0 2 2 rectfill } >> def
        F execform 5 0 translate F execform)");
    EXPECT_EQ(file.picture(), "RR...BB./RR...BB.");
}

// The inner form is the lower left pixel, and picture() puts the top row first, so its blue shows
// in the second row. At 5 it can't be told from the blue of the pattern.
TEST(DistillerContent, aFormWithAnotherFormMovesOverAnEarlierPattern) {
    const PDFFile file = distil(smallPage + R"(
        /P << /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 8 2] /XStep 8 /YStep 2
              /PaintProc { pop red 0 0 4 2 rectfill blue 4 0 4 2 rectfill } >> matrix makepattern def
        /I << /FormType 1 /BBox [0 0 1 1] /Matrix matrix /PaintProc { pop blue 0 0 1 1 rectfill } >> def
        /F << /FormType 1 /BBox [0 0 2 2] /Matrix matrix /PaintProc { pop P setpattern 0 0 2 2 rectfill I execform } >>
        def F execform 5 0 translate F execform)");
    EXPECT_EQ(file.picture(), "RR...BB./BR...BB.");
}

// qpdf writes the keys of a dictionary in alphabetical order, so an expected text may span
// neighbouring keys, such as /OP and /OPM.
TEST(DistillerPages, theirDictionariesFollowTheJob) {
    // The landscape page of 10 by 20 maps x y to 20 - y and x, so the crop box 1 2 9 5 becomes 15
    // 1 18 9. Of 44 pages DistEndPage refuses the one with the count 1. With two pages to a sheet,
    // 3 pages take two sheets, because the empty setpagedevice gives out the half full one, and
    // the last page makes the third.
    const struct {
        const char *parameters, *job, *expected;
    } cases[] = {
        {"", "<< /PageSize [595.28 841.89] /Staple 3 /MediaType (x) >> setpagedevice showpage",
         "[ 0 0 595.28 841.89 ]"},
        {"/CompatibilityLevel 1.7", "<< /PageSize [20000 10000] >> setpagedevice showpage", "/UserUnit 2"},
        {"", "%%ViewingOrientation: 0 1 -1 0\nshowpage", "/Rotate 90"},
        {"", "[/CropBox [1 2 9 5] /PAGES pdfmark << /PageSize [10 20] /Orientation 1 >> setpagedevice showpage",
         "/CropBox [ 15 1 18 9 ]"},
        {"/ParseDSCCommentsForOrientation 7",
         "%%Orientation: Landscape\n%%BeginDocument: x\n%%Orientation: Portrait\n%%EndDocument\nshowpage",
         "/Rotate 90"},
        {"", "<< /Orientation 1 >> setpagedevice showpage", "/Rotate 90"},
        {"/AutoRotatePages true", "/Courier 9 selectfont << /Orientation 3 >> setpagedevice 0 0 moveto (A) show",
         "/Rotate 270"},
        {"/EmitViewerPreferences true",
         "%%RBIBeginNonPPDFeature: *NumCopies 3\n<< /Duplex true >> setpagedevice showpage",
         "/Duplex /DuplexFlipLongEdge /NumCopies 3"},
        {"/CreateJobTicket true", "a4 3 { showpage } repeat letter showpage", "/MB [ 0 0 612 792 ] /R"},
        {"/CreateJobTicket true", "a4 3 { showpage } repeat letter showpage", "/W [ 0 2 ]"},
        {"/PreserveOverprintSettings true", "true setoverprint 0 0 1 1 rectfill", "/OP true /OPM 1"},
        {"/PreserveOverprintSettings true",
         "true setoverprint 0 0 1 1 rectfill false setoverprintmode 0 0 1 1 rectfill", "/OPM 0"},
        {"/ForceEmitPageGroup true", "/PageGroupDict << /CS /DeviceRGB >> def showpage",
         "/CS /DeviceRGB /S /Transparency"},
        {"", "<< /DistEndPage { pop 1 ne } >> setpagedevice 44 { showpage } repeat", "/Count 43"},
        {"", "<< /OutputDevice (filepage;filename=%os%/tmp/x) >> setpagedevice showpage", "/Count 1"},
        {"", "0 0 1 1 rectfill nulldevice", "/Count 1"},
        {"", "<< /BeginPage { pop 0 0 1 1 rectfill } >> setpagedevice showpage", "/Count 1"},
        {"",
         "<< /Signature true /SignatureDetails << /Type 99 /MediaSize [9 9] /Matrices [matrix matrix] >> >> "
         "setpagedevice 3 { showpage } repeat << >> setpagedevice showpage",
         "/Count 3"},
    };
    for (const auto& c : cases) {
        const PDFFile file = distil(c.job, c.parameters);
        EXPECT_EQ(file.messages + file.complaints(), "") << c.job;
        EXPECT_PRED_FORMAT2(IsSubstring, c.expected, file.text()) << c.job;
    }
}

// The first page goes to the right half of the sheet, the second to the left, and both paint far
// beyond their cells. The second clips to one column before erasepage, which must clear its whole
// cell of black despite the clip, but spare the red neighbour.
TEST(DistillerPages, severalShareASheetAndKeepToTheirCells) {
    const PDFFile file = distil(smallPage + R"(
        << /PageSize [2 2] /Signature true
           /SignatureDetails << /Type 99 /MediaSize [4 2] /Matrices [[1 0 0 1 2 0] matrix] >> >> setpagedevice
        save red 0 0 9 9 rectfill showpage restore
        save 0 0 9 9 rectfill 0 0 1 9 rectclip erasepage blue 0 0 9 9 rectfill showpage restore)");
    EXPECT_EQ(file.picture(), "B.RR/B.RR");
}

// EndPage gets the number of earlier pages and a reason, which is 0 for showpage and 2 when the
// device is given up; its answer says whether the sheet is written. The counts 0, 1, 2 give false,
// true, false, and at the end the count 3 gives true, so three pages make two sheets. After four
// pages the last answer is false, and no empty sheet follows.
TEST(DistillerPages, endPageDecidesWhetherTheLastSheetIsWrittenWhenItIsHalfFull) {
    // `2 copy` leaves operands behind and `clear` removes what lies below, yet the answer must be
    // taken without an error. A nulldevice or setpagedevice after the last page must neither lose
    // the half full sheet nor write it twice.
    const struct {
        const char *endPage, *job, *sheets;
    } cases[] = {
        {"2 eq { 2 mod 0 ne } { 2 mod 1 eq } ifelse", "3 { red all showpage } repeat save", "/Count 2"},
        {"2 eq { 2 mod 0 ne } { 2 mod 1 eq } ifelse", "4 { red all showpage } repeat", "/Count 2"},
        {"2 eq { 2 mod 0 ne } { 2 mod 1 eq } ifelse", "3 { showpage } repeat", "/Count 2"},
        {"2 copy 2 eq { 2 mod 0 ne } { 2 mod 1 eq } ifelse", "3 { showpage } repeat", "/Count 2"},
        {"2 eq { clear true } { 2 mod 1 eq } ifelse", "3 { showpage } repeat", "/Count 2"},
        {"2 eq { 2 mod 0 ne } { 2 mod 1 eq } ifelse", "3 { red all showpage } repeat nulldevice all", "/Count 2"},
        {"2 eq { 2 mod 0 ne } { 2 mod 1 eq } ifelse", "3 { red all showpage } repeat nulldevice << >> setpagedevice",
         "/Count 2"},
        {"2 ne exch 2 mod 1 eq and", "3 { red all showpage } repeat", "/Count 1"},
        {"pop pop true", "red all showpage", "/Count 1"}, // and no empty sheet behind it
    };
    for (const auto& c : cases) {
        const PDFFile file = distil(smallPage + "<< /EndPage { " + c.endPage + " } >> setpagedevice " + c.job);
        EXPECT_EQ(file.messages, "") << c.endPage;
        EXPECT_PRED_FORMAT2(IsSubstring, c.sheets, file.text()) << c.endPage << c.job;
    }
}

// BeginPage clips even pages to the left half and odd ones to the right. After three pages the
// next one has begun on the right of the second sheet, so the blue of EndPage can't reach the
// finished red half. After nulldevice the blue goes nowhere.
TEST(DistillerPages, endPageSparesTheFinishedPagesOfTheLastSheet) {
    const struct { const char *ending, *row; } cases[] = {{"", "RRRRBBBB"}, {"nulldevice", "RRRR...."}};
    for (const auto& c : cases) {
        const PDFFile file = distil(smallPage +
                                    "<< /BeginPage { 2 mod 4 mul 0 4 2 rectclip } "
                                    "/EndPage { 2 eq { blue all 2 mod 0 ne } { 2 mod 1 eq } ifelse } >> setpagedevice "
                                    "3 { red all showpage } repeat " +
                                    c.ending);
        EXPECT_EQ(file.picture(2).substr(0, 8), c.row) << c.ending;
    }
}

// The third page was finished before the error, so its half full sheet is written too. If EndPage
// itself fails, there is no answer for that sheet and the full one remains. The message names page
// 2 after three calls of showpage, since it counts sheets.
TEST(DistillerPages, anErrorCostsNoPageThatWasFinishedOnTheSameSheet) {
    const struct {
        const char *lastAnswer, *ending, *sheets;
    } cases[] = {
        {"2 mod 0 ne", "blue 0 0 1 1 rectfill oops", "/Count 2"},
        {"2 mod 0 ne", "gsave nulldevice oops", "/Count 2"},
        {"oops", "", "/Count 1"}, // EndPage itself fails, and the full sheet is left.
    };
    for (const auto& c : cases) {
        const PDFFile file =
            distil(smallPage + "<< /EndPage { 2 eq { " + c.lastAnswer +
                   " } { 2 mod 1 eq } ifelse } >> setpagedevice 3 { red all showpage } repeat " + c.ending);
        EXPECT_EQ(file.messages, "%%[ Error: undefined; OffendingCommand: oops ]%%\n%%[ Page: 2 ]%%\n");
        EXPECT_PRED_FORMAT2(IsSubstring, c.sheets, file.text());
    }
}

// Definitions made after exitserver stay for later jobs, so the second job can call `dot`. Both
// must run in the same instance, which distil() doesn't offer.
TEST(DistillerPages, aJobThatChangesTheServerLeavesTheNextItsDevice) {
    PsInstance instance("", "%lib%distinit.ps");
    instance.runJob("serverdict begin 0 exitserver /dot { 0 0 9 9 rectfill } def");
    instance.runJob("dot showpage");
    EXPECT_NE(instance.readFile("%diz%out.pdf"), "");
}

// The error handler calls showpage itself, but that third page is unfinished and must not be in
// the file, so qpdf counts two. The message still speaks of page 3.
TEST(DistillerPages, thoseBeforeAnErrorMakeAFileAndAJobWithoutAnyMakesNone) {
    const PDFFile file =
        distil("errordict /handleerror { showpage } put showpage showpage 0 0 9 9 rectfill 1 /oops load");
    EXPECT_EQ(file.messages, "%%[ Error: undefined; OffendingCommand: /oops load ]%%\n%%[ Page: 3 ]%%\n");
    EXPECT_EQ(file.run("qpdf --show-npages $F"), "2\n");
    // No file comes when the marks were erased before a page was shown, nor after distflagerror,
    // even with a finished page.
    EXPECT_EQ(distil("0 0 9 9 rectfill erasepage").bytes, "");
    EXPECT_EQ(distil("showpage distflagerror").bytes, "");
}

// An empty picture stands for no file: a clip alone makes no page, unless the parameter in the
// second case is set. /ImagingBBox cuts at 2 and 7, so blue from 4 to 8 ends at 7. Mirrored on a
// width of 8, 4 to 7 becomes 1 to 4.
TEST(DistillerPages, theJobDecidesWhatAPageIs) {
    const struct {
        const char *job, *picture;
    } cases[] = {
        {"0 0 2 2 rectclip", ""},
        {"<< /OffDrunOptimizations 16#80000 >> setdistillerparams 0 0 2 2 rectclip", "......../........"},
        {"<< /ImagingBBox [2 0 7 2] >> setpagedevice red 0 0 2 2 rectfill blue 4 0 4 2 rectfill", "....BBB./....BBB."},
        {"<< /Margins [5 1] >> setpagedevice red 0 0 2 2 rectfill", "RR....../RR......"},
        // The file keeps colours as they are, whatever colour model a printer was asked for.
        {"<< /ProcessColorModel /DeviceGray >> setpagedevice red all << /Separations true >> setpagedevice red all",
         "RRRRRRRR/RRRRRRRR"},
        {"<< /ImagingBBox [2 0 7 2] /MirrorPrint true >> setpagedevice red 0 0 2 2 rectfill blue 4 0 4 2 rectfill",
         ".BBB..../.BBB...."},
    };
    for (const auto& c : cases) {
        const PDFFile file = distil(smallPage + c.job);
        // Without a file picture() would return an error text instead. Seventeen characters are
        // both rows and the '/' between them.
        EXPECT_EQ(file.bytes.empty() ? "" : file.picture().substr(0, 17), c.picture) << c.job;
    }
}

// Mailings have pages by the hundred thousand.
TEST(DistillerPages, theyNeedLittleMemoryUntilTheEnd) {
    constexpr size_t count = 1000;
    PsInstance instance("", "%lib%distinit.ps");
    const auto showPages = [&instance] {
        instance.feed(std::to_string(count) + " { 1 2 3 4 rectfill showpage } repeat\n");
        return mallinfo2().uordblks;
    };
    // The first round pays for what is allocated once, so the difference to the second is the
    // lasting cost of 1000 more pages.
    const size_t before = showPages();
    EXPECT_LT((showPages() - before) / count, 700u);
}

// Pages that share some forms and graphics states, and a stream that is too long for memory.
const std::string manyPages = smallPage + R"(
    /forms [ 1 1 4 { [ exch /pop cvx exch 0 1 2 /rectfill cvx ] cvx
                     << exch /PaintProc exch /FormType 1 /BBox [0 0 8 2] /Matrix matrix >> } for ] def
    0 1 249 { dup 4 mod forms exch get execform 250 div 0.2 add setflat 7 0 1 2 rectfill showpage } for
    90000 { 0 0 moveto rand 8 mod 2 lineto stroke } repeat showpage)";

// The job gives 251 pages: 250 take turns with four forms and have a flatness of their own, and
// the last has 90000 lines. So there are shared and unshared objects to arrange, and one very long
// stream.
TEST(DistillerFile, everyFormOfItIsSoundAndShowsTheSame) {
    const struct {
        const char *parameters, *expected;
    } cases[] = {
        {"/CompressPages false /ASCII85EncodePages false", "PDF Version: 1.3"},
        {"/CompatibilityLevel 1.5 /CompressObjects /All", "PDF Version: 1.5"},
        {"/Optimize true", "File is linearized"},
        {"/Optimize true /CompatibilityLevel 1.7 /CompressObjects /All /Security << /OwnerPassword (o) >>",
         "File is linearized"},
    };
    for (const auto& c : cases) {
        const PDFFile file = distil(manyPages, c.parameters);
        EXPECT_EQ(file.messages + file.complaints(), "") << c.parameters;
        EXPECT_PRED_FORMAT2(IsSubstring, c.expected, file.run("qpdf --check $F"));
        // Page 247 has the loop value 246, and 246 mod 4 is 2, so it uses the third form, which
        // paints column 3. The page itself adds column 7.
        EXPECT_EQ(file.picture(247), "...#...#/...#...#") << c.parameters;
        // The dictionary of an object stream isn't compressed itself, so its type can be found in
        // the raw bytes.
        EXPECT_EQ(countOf(file.bytes, "/ObjStm") > 0, countOf(c.parameters, "/All") > 0) << c.parameters;
    }
}

TEST(DistillerFile, aLinearisedOneTellsWhereItsArticlesAreListed) {
    for (const char* form : {"", "/CompatibilityLevel 1.5 /CompressObjects /All"}) {
        // The objects that nobody defines must not count among those of their pages.
        const PDFFile file = distil(smallPage + R"(3 { [/Span << /X {never} >> /DP pdfmark all
            [{ThisPage} << /X {a} /Y {b} >> /PUT pdfmark [/Title (A) /Rect [0 0 1 1] /ARTICLE pdfmark
            [/Title (B) /Rect [0 0 1 1] /ARTICLE pdfmark showpage } repeat)",
                                    std::string("/Optimize true ") + form);
        EXPECT_EQ(file.messages + file.complaints(), "") << form;
        EXPECT_EQ(countOf(file.text(), "/Threads"), 1);
        // The hint stream's dictionary gives the places of its tables: the pages come first, then what they share.
        EXPECT_PRED_FORMAT2(IsSubstring, "/A ", file.run("grep -a -o '/S [0-9]*/A [0-9]*' $F")) << form;
    }
}

// The media type is a string in the job ticket and the rectangle is in a content stream, so
// strings and streams are both covered. Page compression and ASCII85 are off, or the rectangle
// would be missing from the bytes even without encryption.
TEST(DistillerFile, encryptionIsWhatTheLevelAndTheSettingsAskFor) {
    // -3904 has just the bits that the format wants set, and printing adds 4, which makes -3900. A
    // key of 40 bits gives revision 2 even at level 1.7, and 256 bits give revision 6 even at
    // level 1.4.
    const struct {
        const char *level, *settings, *expected;
    } cases[] = {
        {"1.3", "", "R = 2\nP = -4"},
        {"1.4", "/Permissions [/CanPrint]", "R = 3\nP = -3900"},
        {"1.4", "/KeyLength 56", "R = 3"},
        {"1.7", "/KeyLength 40", "R = 2"},
        {"1.5", "/EncryptMetadata false", "stream encryption method: RC4"},
        {"1.6", "", "stream encryption method: AESv2"},
        {"1.4", "/KeyLength 256", "R = 6"},
    };
    for (const auto& c : cases) {
        const PDFFile file = distil("<< /MediaType (secret) >> setpagedevice 1 2 3 4 rectfill",
                                    std::string("/CompressPages false /ASCII85EncodePages false /CreateJobTicket true "
                                                "/Security << /UserPassword (u) /OwnerPassword (o) ") +
                                        c.settings + " >> /CompatibilityLevel " + c.level);
        EXPECT_PRED_FORMAT2(IsSubstring, c.expected, file.run("qpdf --password=u --show-encryption $F"));
        EXPECT_NE(file.complaints("--password=x"), "");
        // Missing from the raw bytes but found once after decryption, a text was encrypted and not
        // simply lost.
        for (const char* hidden : {"(secret)", "1 2 3 4 re"}) {
            EXPECT_EQ(countOf(file.bytes, hidden), 0) << c.expected;
            EXPECT_EQ(countOf(file.text("--password=o"), hidden), 1) << c.expected;
        }
    }
}

// Programs that know nothing of PDF look for the packet in the file, and readers must not take it for encrypted.
TEST(DistillerFile, metadataStayReadableUnlessTheyAreToBeEncrypted) {
    // The stream can reach the catalog by its own mark or through a dictionary that is put there.
    // Both ways must be recognised as metadata.
    const struct {
        const char *encrypted, *mark;
    } cases[] = {{"false", "[{Catalog} {m} /Metadata pdfmark"},
                 {"false", "[{Catalog} << /Metadata {m} >> /PUT pdfmark"},
                 {"true", "[{Catalog} {m} /Metadata pdfmark"}};
    for (const auto& c : cases) {
        const PDFFile file =
            distil(std::string("[/_objdef {m} /type /stream /OBJ pdfmark [{m} (<?xpacket?>) /PUT pdfmark ") + c.mark +
                   " << /CompatibilityLevel 1.7 /Security << /OwnerPassword (o) /EncryptMetadata " + c.encrypted +
                   " >> >> setdistillerparams showpage");
        EXPECT_EQ(file.messages + file.complaints(), "") << c.mark;
        // The comparison counts as 1 or 0 packets. The std::string makes it compare characters and
        // not pointers.
        EXPECT_EQ(countOf(file.bytes, "<?xpacket?>"), c.encrypted == std::string("false")) << c.mark;
        EXPECT_EQ(countOf(file.text(), "<?xpacket?>"), 1) << c.mark;
    }
}

// `ask` prints a parameter as it is after the checks, so a case sees whether a value was kept,
// moved into its range or refused: the level 1.2 becomes 1.3, but 1.8 is an error.
TEST(DistillerParameters, areCheckedAndReadBack) {
    // A list that begins with true adds names and one with false takes them away: A and B, plus B
    // and C, minus A, leaves B and C. A dictionary with one bad entry changes nothing, so
    // /EmbedAllFonts stays true when /Optimize has the wrong type. restore doesn't undo
    // parameters. After a page has been shown, a new level is ignored and new security is an
    // error.
    const struct {
        const char *job, *output;
    } cases[] = {
        {"<< /CompatibilityLevel 1.2 >> set /CompatibilityLevel ask", "1.3 \n"},
        {"<< /CompatibilityLevel 1.8 >> set", "invalidaccess"},
        {"showpage << /CompatibilityLevel 1.5 >> set /CompatibilityLevel ask", "1.3 \n"},
        {"<< /PreserveHalftoneInfo true >> set << /CompatibilityLevel 1.6 >> set /CompatibilityLevel ask", "1.6 \n"},
        {"<< /CoreDistVersion 1 /Other { a b } >> set /CoreDistVersion ask currentdistillerparams /Other known ==",
         "8000 \nfalse"},
        {"<< /AlwaysEmbed [/A /B] >> set << /AlwaysEmbed [true /B /C] >> set << /AlwaysEmbed [false /A] >> set "
         "/AlwaysEmbed ask",
         "[ /B /C ]"},
        {"save << /ColorImageDict << /QFactor 0.5 >> >> set restore currentdistillerparams /ColorImageDict get "
         "/QFactor get ==",
         "0.5"},
        {"<< /CompressPages (yes) >> set", "typecheck"},
        {"{ << /EmbedAllFonts false /Optimize 1 >> set } stopped == /EmbedAllFonts ask", "true \ntrue"},
        {"<< /ColorImageDownsampleType /Nearest >> set", "undefined"},
        {"<< /Security << /UserPassword (u) >> >> set currentdistillerparams /Security known ==", "false"},
        {"showpage << /Security << /UserPassword (u) >> >> set", "invalidaccess"},
        {"<< /PageSize [20000 100] >> setpagedevice", "configurationerror"},
        {"<< /HWResolution [50 5000] >> setpagedevice currentpagedevice /HWResolution get ==", "[ 72 2400 ]"},
        {"{ (run) = } /x dist_makeoperator dup type == exec", "operatortype \nrun"},
        {"1.5 9 string /realcvs distillerstuff /dist_request get exec ==", "(1.5)"},
    };
    for (const auto& c : cases)
        EXPECT_PRED_FORMAT2(
            IsSubstring, c.output,
            distil(std::string("/set /setdistillerparams load def /ask { currentdistillerparams exch get == } def ") +
                   c.job)
                .messages);
}

// The raw string keeps its line breaks because the comments must begin their lines. The tint is a
// procedure that must not run: `quit` would end the job before the squares are painted.
TEST(DistillerOPI, proxiesBecomeFormsThatNameTheirPictures) {
    const PDFFile file = distil(smallPage + R"(distillerstuff begin diststartOPI end
%ALDImageFileName: Disk:first picture.tif
%ALDImageDimensions: 100 200
%ALDImageTint: {quit}
%%BeginObject: image
red 0 0 2 2 rectfill
%%EndObject
gsave 4 0 translate 2 2 scale
%%ImageFileName: (second.tif)
%%ImageInks: monochrome 1 (Gold) 0.5
%%BeginIncludedImage
%%IncludedImageDimensions: 4 5
%%IncludedImageQuality: 1
blue 0 0 1 1 rectfill
%%EndIncludedImage
grestore)");
    // Both proxies stay visible: the blue unit square, doubled and moved by 4, covers 4 to 6.
    EXPECT_EQ(file.messages + file.picture(), "RR..BB../RR..BB..");
    const std::string text = file.text();
    EXPECT_PRED_FORMAT2(IsSubstring, "/1.3 << /F (Disk:first picture.tif) /Size [ 100 200 ] /Type /OPI /Version 1.3",
                        text);
    EXPECT_PRED_FORMAT2(IsSubstring,
                        "/2.0 << /F (second.tif) /IncludedImageDimensions [ 4 5 ] /IncludedImageQuality 1 "
                        "/Inks [ /monochrome (Gold) 0.5 ]",
                        text);
}

// Coordinates go through the matrix: at `2 2 scale` the rectangle 0 0 1 1 becomes 0 0 2 2 and the
// border 0 1 2 becomes 0 2 4, but its dashes 3 4 stay. Page 3 of another file is written as 2,
// since those are counted from 0.
TEST(DistillerMarks, buildTheDocument) {
    // Of two valid titles the first stays. The label (iv) breaks the run i, ii, so a range begins
    // at page index 2 with the value 4, and (A-09) splits into the prefix A-0 and the number 9. An
    // array grows to reach an index, and the gaps become null. Two openings with one /EMC need
    // another at the end of the page, hence `f EMC`. The outline count 2 leaves out the children
    // of the closed entry.
    const struct {
        const char *job, *expected;
    } cases[] = {
        {"2 2 scale [/Rect [0 0 1 1] /Title (t) /Color [1 0 0] /Border [0 1 2 [3 4]] /ANN pdfmark",
         "/Border [ 0 2 4 [ 3 4 ] ] /C [ 1 0 0 ] /Rect [ 0 0 2 2 ] /Subtype /Text /T (t) /Type /Annot"},
        {"[/Rect [0 0 1 1] /Action /GoToR /File (f) /Page 3 /View [/Fit] /LNK pdfmark",
         "/A << /D [ 2 /Fit ] /F (f) /S /GoToR"},
        {"[/Rect [0 0 1 1] /Action << /Subtype /URI /URI (u) >> /LNK pdfmark", "/A << /S /URI /URI (u) >>"},
        {"[/Dest /b /View [/Fit] /DEST pdfmark [/Dest /a /DEST pdfmark", "0 R /XYZ null null null ] (b) ["},
        {"[/Title (A) /Count -2 /OUT pdfmark 3 { [/Title (B) /OUT pdfmark } repeat", "<< /Count 2 /First"},
        {"2 { [/Title (A) /Rect [0 0 1 1] /ARTICLE pdfmark } repeat", "<< /Title (A) >>"},
        {"[/Title (one) /DOCINFO pdfmark [/Title (two) /DOCINFO pdfmark", "/Title (one)"},
        {"{ [/Title (one) /Pages 1 /DOCINFO pdfmark } stopped cleartomark [/Title (two) /DOCINFO pdfmark",
         "/Title (two)"},
        {"[/CropBox [1 0 3 2] /PAGES pdfmark showpage", "/CropBox [ 1 0 3 2 ]"},
        {"[(i) (ii) (iv) (A-09) (Cover)] { [/Label 3 -1 roll /PAGELABEL pdfmark showpage } forall",
         "/Nums [ 0 << /S /r >> 2 << /S /r /St 4 >> 3 << /P (A-0) /S /D /St 9 >> 4 << /P (Cover) >> ]"},
        {"[{Catalog} << /X {a} >> /PUT pdfmark [/_objdef {a} /type /array /OBJ pdfmark [{a} 2 7 /PUT pdfmark "
         "[/NamespacePush pdfmark [/_objdef {a} /type /dict /OBJ pdfmark [/NamespacePop pdfmark [{a} 8 /APPEND pdfmark",
         "[ null null 7 8 ]"},
        {"[/_objdef {s} /type /stream /OBJ pdfmark [{s} currentfile /ASCIIHexDecode filter /PUT pdfmark 414243>\n"
         "[/Name (n) /FS << /EF << /F {s} >> >> /EMBED pdfmark",
         "stream ABC"},
        {"[/_objdef {s} /type /stream /OBJ pdfmark /d [(41) (42>)] def /i -1 def [{s} { /i i 1 add def d i get } "
         "/ASCIIHexDecode filter /PUT pdfmark [{Catalog} {s} /Metadata pdfmark",
         "stream AB"},
        {"[/_objdef {d} /type /dict /OBJ pdfmark [{d} << 3 (x) >> /PUT pdfmark [{Catalog} << /X {d} >> /PUT pdfmark",
         "<< /i3 (x) >>"},
        {"showpage [{PrevPage} << /X (late) >> /PUT pdfmark",
         "/Resources << /ProcSet [ /PDF ] >> /Type /Page /X (late) >>"},
        {"[/Span << /Lang (en) >> /BDC pdfmark [/StBMC pdfmark [/EMC pdfmark", "f EMC"},
        {"[/_objdef {a} /type /array /OBJ pdfmark [{a} 1 [7 8] /PUTINTERVAL pdfmark [{a} 2 [9 9] /PUTINTERVAL pdfmark "
         "[{Catalog} << /X {a} >> /PUT pdfmark",
         "[ null 7 9 9 ]"},
        {"[/_objdef {s} /type /stream /OBJ pdfmark [{s} (ABC) /PUT pdfmark [{s} /CLOSE pdfmark "
         "[{Catalog} << /X {s} >> /PUT pdfmark",
         "stream ABC"},
        {"[/PageMode /UseOutlines /Page 1 /View [/FitH 2] /DOCVIEW pdfmark", "/FitH 2 ] /PageMode /UseOutlines"},
        {"<< /AllowPSXObjects true >> setdistillerparams [/DataSource (new) /Level1 (old) /PS pdfmark",
         "/Subtype /PS /Type /XObject /Length 7 0 R >> stream new"},
        {"<< /CreateJobTicket true >> setdistillerparams << /Duplex true /Tumble true >> setpagedevice",
         "/CTM [ -1 0 0 -1 8 2 ] /O 1"},
        {"/tint { pop 0 0 0 0 } def /tint load <00000000 FF000000> [0 1] [0 1 0 1 0 1 0 1] 2 0 distmakeTTfunction "
         "[/Separation /A /DeviceCMYK /tint load] setcolorspace",
         "/FunctionType 0 /Range [ 0 1 0 1 0 1 0 1 ] /Size [ 2 ]"},
    };
    // The added page has marks on it, so a file comes even from a job that paints nothing.
    for (const auto& c : cases) {
        const PDFFile file = distil(smallPage + c.job + " all showpage");
        EXPECT_EQ(file.complaints(), "") << c.job << file.messages;
        EXPECT_PRED_FORMAT2(IsSubstring, c.expected, file.text()) << c.job;
    }
}

// Orientation 1 maps x y to 200 - y and x, so 10 30 becomes 170 10, and the horizontal /FitH 30
// turns into the vertical /FitV 170. A null moves with its axis: null 30 becomes 170 null. The
// page of 20000 is written at half size, so 10 30 becomes 5 15, while the zoom 2 stays.
TEST(DistillerMarks, destinationsLeadToTheirPlaceOnPagesThatTheDeviceTurnsMovesOrScales) {
    const struct {
        const char *device, *view, *expected;
    } cases[] = {
        {"/Orientation 1", "/XYZ 10 30 2", "/XYZ 170 10 2 ]"},
        {"/Orientation 1", "/XYZ null 30 0", "/XYZ 170 null 0 ]"},
        {"/Orientation 1", "/FitR 10 20 40 30", "/FitR 170 10 180 40 ]"},
        {"/Orientation 1", "/FitH 30", "/FitV 170 ]"},
        {"/Install { -10 -20 translate }", "/FitBV 30", "/FitBV 20 ]"},
        {"/Install { -10 -20 translate }", "/Fit", "/Fit ]"},
        {"/PageSize [20000 200]", "/XYZ 10 30 2", "/XYZ 5 15 2 ]"},
    };
    for (const auto& c : cases) {
        // Only the end of the job knows the page of the first and the last one.
        const std::string view = std::string(" /View [") + c.view + "] ";
        const PDFFile file =
            distil("[/Title (t) /Page 1" + view + "/OUT pdfmark [/Page 1" + view + "/DOCVIEW pdfmark << " + c.device +
                       " /PageSize [100 200] >> setpagedevice " + "[/Dest /a" + view + "/DEST pdfmark [/Dest /b /X 1" +
                       view + "/DEST pdfmark [/Rect [0 0 1 1]" + view + "/LNK pdfmark showpage",
                   "/CompatibilityLevel 1.7");
        EXPECT_EQ(file.messages + file.complaints(), "") << c.device;
        // The view is used by an outline entry, the opening view, two named destinations and a
        // link.
        EXPECT_EQ(countOf(file.text(), c.expected), 5) << c.device << c.view;
    }
}

// The page maps x y to 200 - y and x. The rectangle 10 20 30 50 becomes 150 10 180 30, with its
// smaller numbers first again, but points keep their order: the first one, 10 50, becomes 150 10
// and stays first.
TEST(DistillerMarks, shapesOfAnnotationsStayInTheirRectangles) {
    const PDFFile file =
        distil("<< /PageSize [100 200] /Orientation 1 >> setpagedevice [/Rect [10 20 30 50] /Subtype /Highlight "
               "/QuadPoints [10 50 30 50 10 20 30 20] /ANN pdfmark [/Rect [10 20 30 50] /Subtype /Ink "
               "/InkList [[10 20] [30 50 10 50]] /ANN pdfmark showpage");
    EXPECT_EQ(countOf(file.text(), "/Rect [ 150 10 180 30 ]"), 2);
    EXPECT_PRED_FORMAT2(IsSubstring, "/QuadPoints [ 150 10 150 30 180 10 180 30 ]", file.text());
    EXPECT_PRED_FORMAT2(IsSubstring, "/InkList [ [ 180 10 ] [ 150 30 150 10 ] ]", file.text());
}

// The annotation flags are bits: 4 prints, 2 hides and 32 keeps the note off the screen, so 6 and
// 36 don't look as they print. An archive also drops the note without flags, the half transparent
// one and the one with a /D appearance, but accepts a /CA of 1.
TEST(DistillerMarks, archivesKeepOnlyAnnotationsThatPrintAsTheyLook) {
    const char* job =
        R"([ /_objdef {f} /BBox [0 0 1 1] /BP pdfmark all [/EP pdfmark /note { /Contents exch /ANN pdfmark } def
        [/Rect [0 0 1 1] /F 4 (kept) note [/Rect [0 0 1 1] /F 4 /CA 1 /AP << /N {f} >> (kept) note
        [/Rect [0 0 1 1] (unprinted) note [/Rect [0 0 1 1] /F 6 (hidden) note [/Rect [0 0 1 1] /F 36 (unseen) note
        [/Rect [0 0 1 1] /F 4 /CA 0.5 (pale) note [/Rect [0 0 1 1] /F 4 /AP << /N {f} /D {f} >> (changing) note showpage)";
    for (const bool isArchival : {false, true}) {
        const PDFFile file = distil(smallPage + job, {}, isArchival);
        EXPECT_EQ(file.messages + file.complaints(), "");
        EXPECT_EQ(countOf(file.text(), "/Contents (kept)"), 2);
        // The parenthesis keeps the /Contents of the page out of the count, since that is a
        // reference.
        EXPECT_EQ(countOf(file.text(), "/Contents ("), isArchival ? 2 : 7);
    }
}

// Its start-up files and other programs ask by names that no dictionary has.
TEST(DistillerMarks, requestsAreNames) {
    // The last `true` shows that an unknown name is still an error. The squares stay red, so
    // distreset and distrefreshparams neither change the colour nor lose what was painted before.
    const PDFFile file = distil(smallPage + R"(dist_get_userunit = dist_currenttextrendermode = dist_active =
true setoverprintmode currentoverprintmode = { dist_nothing } stopped =
red 0 0 1 2 rectfill gsave distreset 2 0 1 2 rectfill grestore distrefreshparams 4 0 1 2 rectfill)");
    EXPECT_EQ(file.messages, "1\n0\ntrue\ntrue\ntrue\n");
    EXPECT_EQ(file.complaints() + file.picture(), "R.R.R.../R.R.R...");
}

// What is painted between /BP and /EP goes into the form, so pixel 0 stays white and red shows at
// 1, where /SP places it. The surplus /EP must pass without a message. Half transparent blue on
// white has red and green near 127, which picture() shows as '?'.
TEST(DistillerMarks, paintFormsAndTransparency) {
    const PDFFile file =
        distil(smallPage + R"([/_objdef {f} /BBox [0 0 1 2] /BP pdfmark red all 2 { [/EP pdfmark } repeat
[{/f} << /Later true >> /PUT pdfmark gsave 1 0 translate [{f} /SP pdfmark grestore
gsave [/ca 0.5 /TK false /SetTransparency pdfmark blue 3 0 1 2 rectfill grestore blue 5 0 1 2 rectfill showpage)",
               "/AllowTransparency true /CompatibilityLevel 1.4");
    EXPECT_EQ(file.messages + file.picture(), ".R.?.B../.R.?.B..");
    EXPECT_EQ(countOf(file.text(), "/TK false"), 1);

    // Plotting programs set the mode of every figure, whatever the printer is.
    const std::string modes = smallPage + R"(/Compatible .setblendmode red 0 0 5 2 rectfill
gsave /Multiply .setblendmode blue 1 0 1 2 rectfill grestore blue 3 0 1 2 rectfill)";
    // Red multiplied by blue is black, since each channel is 0 in one of them.
    EXPECT_EQ(distil(modes, "/AllowTransparency true /CompatibilityLevel 1.4").picture(), "R#RBR.../R#RBR...");
    // Without the parameter the blue simply covers the red, and the job goes on with a warning.
    const PDFFile plain = distil(modes);
    EXPECT_EQ(plain.messages + plain.picture(),
              "%%[ Warning: A page has lost its transparency, which the file may not have ]%%\nRBRBR.../RBRBR...");

    // A form keeps the clip inside which it was begun.
    EXPECT_EQ(distil(smallPage + R"(gsave 0 0 1 2 rectclip [/_objdef {f} /BBox [0 0 3 2] /BP pdfmark
red 0 0 3 2 rectfill [/EP pdfmark grestore gsave 4 0 translate [{f} /SP pdfmark)")
                  .picture(),
              "....R.../....R...");

    // One that was begun within another is painted there, unless the job places it itself.
    for (const std::string placing : {"", "gsave 2 0 translate [{g} /SP pdfmark grestore"})
        EXPECT_EQ(distil(smallPage +
                         R"([/_objdef {f} /BBox [0 0 9 2] /BP pdfmark [/_objdef {g} /BBox [0 0 1 2] /BP pdfmark
red 0 0 1 2 rectfill [/EP pdfmark )" +
                         placing + " [/EP pdfmark gsave 4 0 translate [{f} /SP pdfmark")
                      .picture(),
                  placing.empty() ? "....R.../....R..." : "......R./......R.");
}

} // namespace
