// PostScript jobs and PDF pages that are run on the translator's devices. Ghostscript and our own interpreter draw what
// comes out.
#include "distilled.h"
#include "pdftext.h"
#include "psinstance.h"

#include "platform/testhost.h"
#include "rip/colour/cms.h"
#include "rip/graphics/device.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <regex>
#include <sstream>

using testing::IsNotSubstring;
using testing::IsSubstring;

namespace {

// In points and in pixels alike, since pages are drawn at 72 dpi. The size is written out again in
// the Ghostscript options, in the device of `drawnByUs` and in the page size of `Translation`, so
// they have to change together.
constexpr int side = 100;
// Ends with a space because callers append the device and the file. `-q` keeps messages off the
// standard output, where the samples go, and the fixed medium holds the page at 100 by 100
// whatever size the program asks for.
const std::string ghostscript = "gs -q -dBATCH -dNOPAUSE -dUseFastColor -r72 -g100x100 -dFIXEDMEDIA ";

bool has(const std::string& text, const char* part) { return text.find(part) != text.npos; }

// What the job has printed, but for the fonts that were replaced.
std::string takeComplaints(PsInstance& instance) {
    // The pattern takes whole lines, up to and including the line feed. Whatever else was printed
    // stays, so callers can compare the rest with exactly what they expect.
    return std::regex_replace(instance.takeOutput(), std::regex("%%\\[ \\S+ CIDFont resource not found.*\n"), "");
}

// The files that a job has written.
class Translation {
public:
    // Runs the job at once. A device without a file name of its own writes to out.ps, and `keys`
    // are further entries for the page device. Anything that the job prints makes the test fail
    // here, so jobs that print on purpose need a `PsInstance` of their own.
    Translation(const std::string& device, const std::string& job, const std::string& keys = {}) {
        m_instance.runJob("<< /OutputDevice (" + device + (has(device, "filename=") ? "" : ";filename=%diz%out.ps") +
                          ") /PageSize [100 100] " + keys + " >> setpagedevice\n" + job + "\n");
        EXPECT_EQ(takeComplaints(m_instance), "") << device;
    }
    // Jobs that write several files, or choose another name, are read by that name without the
    // %diz% in front.
    std::string text(const std::string& name = "out.ps") { return m_instance.readFile(("%diz%" + name).c_str()); }

private:
    PsInstance m_instance{"", "%lib%xlatinit.ps"};
};

std::string translate(const std::string& options, const std::string& job) {
    return Translation("xlat;" + options, job).text();
}

// The command finds the program's file as $F. The class serves PostScript just as well as PDF,
// since the text is only handed to the command.
std::string runOn(const std::string& program, const std::string& command) { return PDFFile(program).run(command); }

// ----- pictures

using Pages = std::vector<std::string>; // of RGB samples
constexpr size_t pageBytes = 3 * side * side;

Pages drawnByGhostscript(const std::string& program) {
    // The device writes bare RGB samples, page after page, with nothing between them. A length
    // that is no multiple of 30,000 bytes therefore means that a message got in. The failure shows
    // 400 characters from the first "Error", or nothing when that word does not occur.
    const std::string samples = runOn(program, ghostscript + "-sDEVICE=bitrgb -dGrayValues=256 -o - $F");
    EXPECT_EQ(samples.size() % pageBytes, 0U) << samples.substr(std::min(samples.find("Error"), samples.size()), 400);
    Pages pages;
    for (size_t at = 0; at + pageBytes <= samples.size(); at += pageBytes)
        pages.push_back(samples.substr(at, pageBytes));
    return pages;
}

// The program must leave the stacks as it found them.
Pages drawnByUs(const std::string& program) {
    // Each file begins with 48 bytes that are no samples.
    constexpr size_t header = 48;
    PsInstance instance("");
    // The percent signs of the device name are doubled because the name is a pattern for numbers:
    // %%diz%%%d becomes %diz%1, %diz%2 and so on.
    instance.runJob("<< /OutputDevice (fileband;dpi=72;width=100p;height=100p;bits=24;format=vexaraw;"
                    "filename=%%diz%%%d) >> setpagedevice\n" +
                    program + "\ncount = countdictstack =\n");
    // An empty operand stack, and the three dictionaries that a job starts with. The comparison is
    // exact, so an error message or any other output of the program fails as well.
    EXPECT_EQ(takeComplaints(instance), "0\n3\n");
    Pages pages;
    // Pages are counted from 1, and the first number without a file ends the loop.
    for (std::string file; !(file = instance.readFile(("%diz%" + std::to_string(pages.size() + 1)).c_str())).empty();)
        pages.push_back(file.substr(header));
    return pages;
}

// The pixels of `a` whose colour `b` has nowhere near them.
int strayPixels(const std::string& a, const std::string& b) {
    // For each of the three colour components, out of 255.
    constexpr int tolerance = 24;
    const auto alike = [&](int here, int there) {
        return std::ranges::all_of(std::array{0, 1, 2}, [&](int i) {
            return std::abs(uint8_t(a[size_t(3 * here + i)]) - uint8_t(b[size_t(3 * there + i)])) <= tolerance;
        });
    };
    int count = 0;
    // The outermost pixels are left out because they lack some of the nine neighbours.
    for (int y = 1; y < side - 1; ++y)
        for (int x = 1; x < side - 1; ++x) {
            bool found = false;
            // The nine values walk through the square around the pixel: 0 is one up and one left,
            // 4 the pixel itself, 8 one down and one right. An edge that is off by one pixel thus
            // counts for nothing.
            for (int near = 0; near < 9; ++near)
                found |= alike(y * side + x, (y + near / 3 - 1) * side + x + near % 3 - 1);
            count += !found;
        }
    return count;
}

// The comparison has to go both ways. A thin line that `found` lacks goes unnoticed from its side,
// since each of its pixels finds background nearby, but the pixels of the line in `expected` find
// no match. Both counts together may reach 60, of 9,604 pixels that are looked at each way. The
// assertion leaves only this function, so a caller goes on after a wrong number of pages.
void expectAlike(const Pages& found, const Pages& expected, const char* renderer) {
    ASSERT_EQ(found.size(), expected.size()) << renderer;
    for (size_t i = 0; i < found.size(); ++i)
        EXPECT_LE(strayPixels(found[i], expected[i]) + strayPixels(expected[i], found[i]), 60)
            << renderer << ", page " << i + 1;
}

// The font comes first because the scenes use it by name. The path is relative, so the tests have
// to be started from the directory that holds `tests`.
std::string scenes() { return trueTypeFont() + platform::read_bytes("tests/translatorscenes.ps"); }

const Pages& pagesOfScenes() {
    // Drawn once and then shared by the tests that compare with it, as drawing the scenes takes an
    // interpreter of its own.
    static const Pages pages = drawnByUs(scenes());
    return pages;
}

class TranslatorScenes : public testing::TestWithParam<const char*> {};

// Each set of options is checked with two interpreters against the same pages. Turning the pages
// round is left out for `nocomments` as well, because `psselect` finds the pages by their
// comments.
TEST_P(TranslatorScenes, lookAsTheJobDoes) {
    const std::string options = GetParam(), program = translate(options, scenes());
    // Without this a job that broke off early would pass, as both sides would lack the same pages.
    ASSERT_GT(pagesOfScenes().size(), 10U);
    expectAlike(drawnByGhostscript(program), pagesOfScenes(), "Ghostscript");
    expectAlike(drawnByUs(program), pagesOfScenes(), "our interpreter");
    // The cast is needed where `char` is signed, or bytes from 128 on would be negative and never
    // found. The check works in both directions: binary options must really lead to such bytes.
    EXPECT_EQ(std::ranges::any_of(program, [](uint8_t c) { return c > 126; }), has(options, "binary"));
    // In a streamed document a page uses what the pages before it have defined.
    if (!has(options, "streamable") && !has(options, "nocomments"))
        expectAlike(drawnByGhostscript(runOn(program, "psselect -q -r $F")),
                    Pages(pagesOfScenes().rbegin(), pagesOfScenes().rend()), "backwards");
}

INSTANTIATE_TEST_SUITE_P(, TranslatorScenes,
                         testing::Values("level1", "level1;binary;allfonts", "level2;lzw;predictor;type42",
                                         "level2;binary;dct;ccitt_m;nocomments", "level3;flate;allfonts",
                                         "level3;type42;streamable;usebmask;allfonts;rle_fallback",
                                         "level3;type42;binary;nomasks;dct;preservehalftones;preservetransfers"));

// The prolog is made to believe that the interpreter has level 1, and none of the operators that it can stand in for.
TEST(Translator, level1NeedsNoLaterOperators) {
    // The edits turn the definitions of `l2` and `l3` into false, make the tests with `where`
    // fail, take `setcmykcolor` out of the list that names it, and put `p3` in place of the final
    // `stpg`. They match the wording of the prolog: when that changes and a pattern no longer
    // fits, sed leaves the line alone and the test quietly checks less.
    const std::string program =
        runOn(translate("level1", scenes()), "sed -E 's,^/(l[23]) .*,/\\1 false ;,; s/1 index where.p p p/false{/; "
                                             "s,^[[]/setcmykcolor,[/unused,; s/ stpg$/ p3/' $F");
    expectAlike(drawnByGhostscript(program), pagesOfScenes(), "Ghostscript");
}

TEST(Translator, pagesBecomeFilesOfTheirOwn) {
    for (const std::string options : {"multiple;level3;type42", "eps;level2"}) {
        // The files are numbered from 0. Each is drawn by an interpreter of its own, so a page
        // that relied on definitions in another file would fail.
        Translation job("xlat;" + options + ";filename=%diz%page%d.ps", scenes());
        Pages pages;
        for (size_t i = 0; i < pagesOfScenes().size(); ++i)
            std::ranges::copy(drawnByGhostscript(job.text("page" + std::to_string(i) + ".ps")),
                              std::back_inserter(pages));
        expectAlike(pages, pagesOfScenes(), options.c_str());
        EXPECT_EQ(job.text("page0.ps").starts_with("%!PS-Adobe-3.0 EPSF-3.0\n"), options.starts_with("eps"));
    }
    // The directory is put in front of the name as it is, with no slash added, so it can also be a
    // mere prefix.
    EXPECT_NE(Translation("xlat;eps;epsdir=%diz%own-;filename=page%d.ps", "showpage").text("own-page0.ps"), "");
}

TEST(Translator, endPageDecidesWhetherTheLastSheetIsWrittenWhenItIsHalfFull) {
    // EndPage gets the number of pages so far and a reason, which is 2 when the device is given
    // up. For three pages `pairs` sees 0, 1 and 2, and prints at 1. At the end it sees 3, which is
    // odd, so the second sheet goes out half full. After four pages the last number is even and
    // nothing is left to print.
    const std::string pairs = "2 eq { 2 mod 0 ne } { 2 mod 1 eq } ifelse",
                      dots = "{ 1 1 9 9 rectfill showpage } repeat ";
    const struct {
        std::string endPage, job, sheets;
    } cases[] = {
        {pairs, "3 " + dots, "%%Pages: 2\n"},
        {pairs, "save 4 " + dots + "restore", "%%Pages: 2\n"},
        {pairs, "3 " + dots + "nulldevice", "%%Pages: 2\n"},
        {"2 ne exch 2 mod 1 eq and", "3 " + dots, "%%Pages: 1\n"},
        {"pop pop true", "1 " + dots, "%%Pages: 1\n"}, // and no empty sheet behind it
    };
    for (const auto& c : cases) {
        PsInstance instance{"", "%lib%xlatinit.ps"};
        // The procedure is left open here, for the two jobs below to fill it in and close it.
        const std::string device = "<< /OutputDevice (xlat;filename=%diz%out.ps) /EndPage { ";
        instance.runJob(device + c.endPage + " } >> setpagedevice " + c.job);
        EXPECT_PRED_FORMAT2(IsSubstring, c.sheets, instance.readFile("%diz%out.ps")) << c.endPage << c.job;
        // The same interpreter and file again, now with a procedure that prints each page. Three
        // sheets show that neither the count nor a half-full sheet of the job before has been
        // carried over.
        instance.runJob(device + "pop 2 ne } >> setpagedevice 3 " + dots);
        EXPECT_PRED_FORMAT2(IsSubstring, "%%Pages: 3\n", instance.readFile("%diz%out.ps")) << "after " << c.endPage;
        EXPECT_EQ(instance.takeOutput(), "");
    }
}

// A line of 1.4 points covers two pixels or three, but one when its ends are adjusted.
TEST(Translator, linesKeepTheirWidthWhereTheyAreRead) {
    // The pages are compared exactly, because `expectAlike` would forgive the one pixel that makes
    // the difference. Level 1 has no `setstrokeadjust`, so its output must do without the
    // operator; at level 2 it is left out as long as the job keeps the default.
    const std::string line = "1.4 setlinewidth 10 50 moveto 90 50 lineto stroke ",
                      job = "false setstrokeadjust " + line;
    EXPECT_EQ(drawnByUs(translate("level2", job + "showpage")), drawnByUs(job + "showpage"));
    EXPECT_PRED_FORMAT2(IsNotSubstring, "setstrokeadjust", translate("level1", job + "showpage"));
    EXPECT_PRED_FORMAT2(IsNotSubstring, "setstrokeadjust", translate("level2", line + "showpage"));
}

TEST(Translator, linesThatEndFarAwayKeepTheirSlopes) {
    // Both lines climb by one for every two units across. If the coordinates were merely cut off
    // at a limit, each by itself, 2e12 and 1e12 would both end there and the slope of one half
    // would become one. With 1e5 the job draws the same within the page.
    const auto job = [](const std::string& far) {
        return far + " 0 0 moveto dup 2 mul 1 index lineto 0 1 index lineto fill "
                     "400 0 moveto dup 2 mul exch rlineto stroke showpage";
    };
    expectAlike(drawnByGhostscript(translate("level2", job("1e12"))), drawnByGhostscript(job("1e5")), "Ghostscript");
}

// A coarser mask would show samples that it hid.
TEST(Translator, onlyStencilsAreDownsampled) {
    // The mask covers 36 points, which is half an inch, so at 24 dpi a stencil has 12 samples left
    // a side. The mask of the masked image keeps its 36 by 36 beside the 2 by 2 samples of the
    // picture.
    const std::string options = "level3;subsample_m;res_m=24", mask = " /Width 36 /Height 36 /BitsPerComponent 1 "
                                                                      "/Decode [0 1] /ImageMatrix [36 0 0 36 0 0] "
                                                                      "/DataSource { <A55A> } >> ";
    EXPECT_PRED_FORMAT2(IsSubstring, " 12 12\n",
                        translate(options, "36 36 scale << /ImageType 1" + mask + "imagemask showpage"));
    EXPECT_PRED_FORMAT2(IsSubstring, " 2 2 36 36 1\n",
                        translate(options, "36 36 scale << /ImageType 3 /InterleaveType 3 /MaskDict << /ImageType 1" +
                                               mask +
                                               "/DataDict << /ImageType 1 /Width 2 /Height 2 /BitsPerComponent 8 "
                                               "/Decode [0 1] /ImageMatrix [2 0 0 2 0 0] /DataSource { <20A0> } >> >> "
                                               "image showpage"));
}

// Jobs that name no page size would fill several square metres.
TEST(Translator, hugeShadingsBecomeImagesOfBoundedSize) {
    const std::string shading =
        "<< /ShadingType 3 /ColorSpace /DeviceRGB /Coords [50 50 5 50 50 20] /Extend [true true] "
        "/Function << /FunctionType 2 /Domain [0 1] /C0 [1 0 0] /C1 [0 0 1] /N 1 >> >> shfill "
        "showpage";
    const std::string program = translate("level1;dpi=4320", shading); // 6000 by 6000 pixels
    // The image would have 36 million pixels. 5656 is the largest side whose square, 31,990,336,
    // stays under 32 million. The shading keeps its shape, since the image is only scaled up a
    // little more.
    EXPECT_PRED_FORMAT2(IsSubstring, "\n5656 5656 3 /rdhenc\n", program);
    expectAlike(drawnByGhostscript(program), drawnByGhostscript(shading), "Ghostscript");
}

// PostScript has no calculator functions, so they are sampled: where the shading shows them, and finely at edges.
TEST(Translator, calculatorsOfShadingsLookAlike) {
    // A board of ten by ten fields over the unit square: both inputs are turned into field
    // numbers, and an even sum is red, an odd one blue.
    const std::string squares = "{ 10 mul cvi exch 10 mul cvi add 2 mod 0 eq { 1 0 0 } { 0 0 1 } ifelse }";
    const std::string plane = "/ShadingType 1 /Matrix [100 0 0 100 0 0]";
    const struct {
        std::string options, shading, domain, program;
    } cases[] = {
        {"level3", plane, "0 1000 0 1000", squares},
        {"level3;binary", plane, "0 1 0 1", "{ 0 }"},
        {"level3", "/ShadingType 2 /Coords [0 0 100 0] /Domain [1 0]", "0 1000", "{ 0 " + squares.substr(1)},
    };
    for (const auto& [options, shading, domain, program] : cases) {
        const std::string pdf =
            PdfText(onePage("/S sh", "/Shading << /S << /ColorSpace /DeviceRGB /Function 5 0 R " + shading + " >> >>",
                            "/MediaBox [0 0 100 100]",
                            {stream("/FunctionType 4 /Range [0 1 0 1 0 1] /Domain [" + domain + "]", program)}))
                .withTable();
        const Pages expected = drawnByUs(jobOfPDF(pdf));
        const std::string translated = translate(options, jobOfPDF(pdf));
        // Makes sure that samples were written, since the pictures could also agree by some other
        // way of drawing.
        EXPECT_PRED_FORMAT2(IsSubstring, "/FunctionType 0", translated);
        expectAlike(drawnByGhostscript(translated), expected, (shading + domain).c_str());
        expectAlike(drawnByUs(translated), expected, (shading + domain).c_str());
    }
}

// Web pages have gradients that are defined for much more than their marks show. The last mark lies beyond the others.
TEST(Translator, marksShowFineStripesOfAWidePlane) {
    // The function makes diagonal stripes, each 5 units of x + y wide, on a plane of 1800 by 1800
    // units. The three marks together reach only from 5 to 95 both ways. The samples have to cover
    // that area and no more to be fine enough, and the third mark makes sure that the area grows
    // with marks that come later.
    const std::string pdf =
        PdfText(onePage("/Pattern cs /P scn 40 40 20 20 re f 5 5 10 90 re f 80 45 15 15 re f",
                        "/Pattern << /P << /PatternType 2 /Matrix [1 0 0 1 50 50] /Shading << /ShadingType 1 "
                        "/ColorSpace /DeviceRGB /Domain [-900 900 -900 900] /Function 5 0 R >> >> >>",
                        "/MediaBox [0 0 100 100]",
                        {stream("/FunctionType 4 /Range [0 1 0 1 0 1] /Domain [-900 900 -900 900]",
                                "{ add 0.5 add 5 div floor cvi 2 mod 0 eq { 1 0 0 } { 0 0 1 } ifelse }")}))
            .withTable();
    // Ghostscript 10.00 loses stripes of any function.
    expectAlike(drawnByUs(translate("level3;dpi=300", jobOfPDF(pdf))), drawnByUs(jobOfPDF(pdf)), "our interpreter");
}

// The matrix maps the whole plane to a line and has no inverse, so there is no way back from a
// place on the page to the function's inputs. The rectangle that follows shows whether the job
// went on.
TEST(Translator, shadingsWithAFlatMatrixEndNoJob) {
    const std::string job = "<< /ShadingType 1 /ColorSpace /DeviceGray /Matrix [100 0 0 0 0 0] "
                            "/Function << /FunctionType 0 /Domain [0 1 0 1] /Range [0 1] /Size [1 1] /BitsPerSample 8 "
                            "/DataSource (0) >> >> shfill 0 0 50 50 rectfill showpage";
    const std::string translated = translate("level3", job);
    expectAlike(drawnByGhostscript(translated), drawnByUs(job), "Ghostscript");
}

// Two vertices make a row, and the data holds five: 15 values, three for each. The last vertex is
// alone in its row and can't form a cell. The data comes once as numbers and once as bytes,
// because these are read differently. The small rectangle afterwards shows that the job has
// survived.
TEST(Translator, latticesThatEndWithinARowEndNoJob) {
    for (const std::string data : {"[20 20 0 80 20 1 20 80 1 80 80 0 20 90 0]", "<33330033CC00CC33FFCCCCFFE63380>"}) {
        const std::string job = "<< /ShadingType 5 /VerticesPerRow 2 /ColorSpace /DeviceGray /BitsPerCoordinate 8 "
                                "/BitsPerComponent 8 /Decode [0 100 0 100 0 1] /DataSource " +
                                data + " >> shfill 0 0 10 10 rectfill showpage";
        const std::string translated = translate("level3", job);
        expectAlike(drawnByGhostscript(translated), drawnByUs(job), data.c_str());
    }
}

// Of the two pages only the first has a transparent mark. It becomes a picture of 200 by 200
// pixels, which is 100 points at 144 dpi, while the text of the second page has to stay text.
TEST(Translator, transparentPDFPagesBecomePictures) {
    const std::string pdf =
        distil("<< /PageSize [100 100] >> setpagedevice 0 0 1 setrgbcolor 0 0 60 60 rectfill "
               "[/ca 0.5 /SetTransparency pdfmark 1 0 0 setrgbcolor 30 30 60 60 rectfill showpage "
               "[/ca 1 /SetTransparency pdfmark /Courier 40 selectfont 9 9 moveto (ab) show showpage",
               "/AllowTransparency true /CompatibilityLevel 1.4")
            .bytes;
    const std::string program = translate("level3;dpi=144;flate_s;prefspace=DeviceRGB", jobOfPDF(pdf));
    for (const std::string& found : {program, translate("level3", jobOfPDF(pdf))}) // the second in CMYK
        expectAlike(drawnByGhostscript(found), drawnByGhostscript(pdf), "Ghostscript");
    EXPECT_PRED_FORMAT2(IsSubstring, " 200 200 3\n", program);
    EXPECT_PRED_FORMAT2(IsSubstring, "(ab)T", program);
}

// Shading patterns belong to level 3, so at the lower levels the letters need another way to get
// their colours. The three outputs have to look like the PDF itself.
TEST(Translator, textOfAPDFCanBeShadedBelowLevel3) {
    const std::string pdf = distil(R"(<< /PageSize [100 100] >> setpagedevice
        << /PatternType 2 /Shading << /ShadingType 2 /ColorSpace /DeviceRGB /Coords [0 0 100 0]
           /Function << /FunctionType 2 /Domain [0 1] /C0 [1 0 0] /C1 [0 0 1] /N 1 >> >> >> matrix makepattern setpattern
        /Helvetica-Bold 70 selectfont 5 20 moveto (AB) show showpage)")
                                .bytes;
    for (const std::string options : {"level1", "level2", "level3"})
        expectAlike(drawnByGhostscript(translate(options, jobOfPDF(pdf))), drawnByGhostscript(pdf), options.c_str());
}

// Each fails for a few tints, so other interpreters get samples.
TEST(Translator, tintTransformsThatFailSomewhereStillColourTheirMarks) {
    // For the tint 0.5 all three programs give 0.5 1 0.5. The first, for instance, computes 1 /
    // 0.5 * 0.25 = 0.5 and puts a 1 between two copies. It divides by zero at tint 0, while the
    // others reach below their single operand for tints between 0.2 and 0.3.
    const std::string green = drawnByUs("0.5 1 0.5 setrgbcolor 0 0 100 100 rectfill showpage").at(0);
    for (const std::string program :
         {"1 exch div 0.25 mul dup 1 exch", "dup 0.2 gt 1 index 0.3 lt and {5 1 roll} if 1 0.5",
          "dup 0.2 gt 1 index 0.3 lt and {3 index pop} if 1 0.5"}) {
        const std::string pdf =
            PdfText(onePage("/A cs 0.5 scn 0 0 100 100 re f",
                            "/ColorSpace << /A [/Separation /Gold /DeviceRGB 5 0 R] >>", "/MediaBox [0 0 100 100]",
                            {stream("/FunctionType 4 /Domain [0 1] /Range [0 1 0 1 0 1]", "{" + program + "}")}))
                .withTable();
        const std::string translated = translate("level3", jobOfPDF(pdf));
        // The program's own text must not be handed on, as an interpreter would stop at the
        // failing tints.
        EXPECT_FALSE(has(translated, program.c_str()));
        expectAlike(drawnByGhostscript(translated), {green}, program.c_str());
    }
}

TEST(Translator, runsOfAMaskedImageAreOneImageForOurOwnInterpreter) {
    const PDFFile pdf =
        distil(translate("level3;usebmask", R"(100 100 scale << /ImageType 4 /MaskColor [0] /Width 2 /Height 2
        /BitsPerComponent 8 /Decode [0 1] /ImageMatrix [2 0 0 2 0 0] /DataSource <00808000> >> image showpage)"));
    // The list would have a line for each image. A single line with the full size of 2 by 2 shows
    // that the runs between masked samples were put together again.
    EXPECT_EQ(pdf.run("pdfimages -list $F | awk '$3 == \"image\" {print $4, $5}'"), "2 2\n");
}

// At this resolution the clip lets whole pixels of the page through, and most of the image there is hidden.
TEST(Translator, clippedImagesHaveNoWhiteFringe) {
    const std::string red = "1 0 0 setrgbcolor 0 0 100 100 rectfill ";
    // A row has 800 pixels of three bytes, eight pixels to each point of the page. Every 120th
    // byte is set, so one pixel in 40 is red and the others are black, the colour that is masked.
    // Red shows on red, and a trace of black or white betrays samples that ought to be hidden.
    const std::string program = translate("level1", red + R"(100 100 scale /DeviceRGB setcolorspace /row 2400 string def
            0 120 2399 { row exch 255 put } for
            << /ImageType 4 /MaskColor [0 0 0] /Width 800 /Height 1 /BitsPerComponent 8 /Decode [0 1 0 1 0 1]
            /ImageMatrix [800 0 0 1 0 0] /DataSource row >> image showpage)");
    expectAlike(drawnByUs(program), drawnByUs(red + "showpage"), "level1");
    // The same with a mask that is twice as fine as the image.
    const std::string fine = translate("level1", red + R"(100 100 scale /DeviceRGB setcolorspace
            /row 1200 string def 0 1 1199 { row exch 255 put } for /bits 100 string def
            0 20 399 { dup 3 mul dup 1 add row exch 0 put 2 add row exch 0 put
                       4 idiv bits exch 16#c0 put } for
            << /ImageType 3 /InterleaveType 3
               /DataDict << /ImageType 1 /Width 400 /Height 1 /BitsPerComponent 8 /Decode [0 1 0 1 0 1]
                            /ImageMatrix [400 0 0 1 0 0] /DataSource row >>
               /MaskDict << /ImageType 1 /Width 800 /Height 2 /BitsPerComponent 1 /Decode [1 0]
                            /ImageMatrix [800 0 0 2 0 0] /DataSource { bits } >> >> image showpage)");
    expectAlike(drawnByUs(fine), drawnByUs(red + "showpage"), "fine mask");
    // An image of bits has no fringe of the other value, whatever that means. Of three rows only the one in the middle
    // shows.
    const std::pair<const char*, std::string> spaces[] = {{"/DeviceGray", ""},
                                                          {"[/Indexed /DeviceRGB 1 <000000ff0000>]", red}};
    for (const auto& [space, page] : spaces) {
        // The string holds three rows of 100 bytes, and the loop fills only the second. 16#80
        // shows one sample in eight, so there is one for each point across.
        const std::string image = translate("level1", page + "100 100 scale " + space + R"( setcolorspace
            /row 300 string def 100 1 199 { row exch 16#80 put } for
            << /ImageType 4 /MaskColor [0] /Width 800 /Height 3 /BitsPerComponent 1 /Decode [0 1]
               /ImageMatrix [800 0 0 3 0 0] /DataSource row >> image showpage)");
        expectAlike(drawnByUs(image), drawnByUs(page + "showpage"), space);
    }
}

// JPEG data would blur the dots of a halftone, and take many times the room.
TEST(Translator, grayPicturesOfTwoLevelsBecomeBits) {
    // Of every seven samples three are 200 and four are 0, so the picture has two levels though it
    // comes with 8 bits.
    const std::string start =
        R"(/data 40000 string def 0 1 39999 { dup 7 mod 3 lt { data exch 200 put } { pop } ifelse } for
        100 100 scale )";
    const std::string picture = "200 200 8 [200 0 0 200 0 0] data image showpage";
    for (const std::string options : {"level2;dct;ccitt_m", "level3;dct;ccitt_m"}) {
        const std::string bits = translate(options, start + picture);
        EXPECT_TRUE(has(bits, "/CCITTFaxDecode")) << options;
        // Bits lose nothing, so the pages have to be equal pixel by pixel.
        EXPECT_EQ(drawnByUs(bits), drawnByUs(start + picture)) << options;
        // A single sample of a third value is enough to make it a real picture again, which goes
        // out as JPEG data.
        EXPECT_TRUE(has(translate(options, start + "data 39999 100 put " + picture), "/DCTDecode")) << options;
    }
}

// Damaged files may claim any number of rows, which must not all be written.
TEST(Translator, anImageThatEndsEarlyLeavesTheRestOfItsPlaceAsItWas) {
    // Four bytes make two rows of two samples. The matrix always maps four rows to the square, so
    // the image ends halfway whatever height it claims, and the black page has to remain where no
    // data came. With the larger height a translation that wrote out all rows would not come to an
    // end in useful time.
    const std::string data = " 8 [2 0 0 4 0 0] (zzaa) 0 () /SubFileDecode filter image showpage";
    for (const std::string height : {"4", "1000000000"}) {
        const std::string job = "0 0 100 100 rectfill 20 20 translate 40 40 scale 2 " + height + data;
        for (const std::string options : {"level1", "level3"})
            EXPECT_EQ(drawnByUs(translate(options, job)), drawnByUs(job)) << options << ' ' << height;
    }
}

// The image's only sample is 1, which is red in the second table, and it fills the lower half. In
// the upper half the transform turns the tints 0 and 1 into the inks 1 0 0 0, a cyan. Its first
// step is `not` on the operand beneath them, so running it on bare tints would fail.
TEST(Translator, duotonesKeepTheirInksAndShowTheirOwnColours) {
    // The image takes its red from the second table. The transform of `inks` wants a boolean beneath the tints.
    const std::string job = R"(/PhotoshopDuotoneList [/Black /Gold] def
        /inks [/DeviceN PhotoshopDuotoneList /DeviceCMYK { 3 -1 roll not 3 1 roll 0 0 4 -1 roll }] def
        /PhotoshopDuotoneColorSpace [/Indexed [/DeviceN PhotoshopDuotoneList /DeviceGray { pop }] 1 <0000 00ff>] def
        /PhotoshopDuotoneAltColorSpace [/Indexed /DeviceRGB 1 <ffffff ff0000>] def
        100 50 scale PhotoshopDuotoneColorSpace setcolorspace
        << /ImageType 1 /Width 1 /Height 1 /BitsPerComponent 8 /Decode [0 255] /ImageMatrix matrix /DataSource <01> >> image
        inks setcolorspace false 0 1 setcolor clear 0 1 1 1 rectfill showpage)";
    const Pages expected =
        drawnByUs("1 0 0 setrgbcolor 0 0 100 50 rectfill 1 0 0 0 setcmykcolor 0 50 100 50 rectfill showpage");
    for (const std::string options : {"level3", "level1"}) {
        const std::string program = translate(options, job);
        expectAlike(drawnByUs(program), expected, options.c_str());
        // The names are filled up with None to five. Level 1 has no such spaces, so there the
        // job's colours have to come out without them.
        EXPECT_EQ(has(program, "[/DeviceN [(Black)(Gold)(None)(None)(None)] /DeviceRGB"), options == "level3");
        // Silence from the interpreter shows that the program raised no error, which a comparison
        // of pictures alone might not reveal.
        EXPECT_EQ(runOn(program, ghostscript + "-sDEVICE=nullpage $F"), "");
    }
}

// A screen for each stripe. On a device of one bit the output must be screened just as the job is.
TEST(Translator, halftonesArePreserved) {
    // `squares` is a procedure, not a dictionary, because it is used twice and each use makes a
    // stream of its own. The six screens fill stripes of 16 points, 96 together, so each of them
    // leaves its dots on the page.
    const std::string job = R"(/data { /ReusableStreamDecode filter } def
        /lines << /HalftoneType 1 /Frequency 8 /Angle 15 /SpotFunction { exch pop } >> def
        /squares { << /HalftoneType 6 /Width 2 /Height 2 /Thresholds <20e060a0> data >> } def
        0.5 setgray [ lines squares << /HalftoneType 3 /Width 2 /Height 2 /Thresholds <2060e0a0> >>
          << /HalftoneType 5 /Default squares /Cyan lines >>
          << /HalftoneType 10 /Xsquare 2 /Ysquare 1 /Thresholds <20e060a080> data >>
          << /HalftoneType 16 /Width 2 /Height 1 /Thresholds <2000e000> data >>
        ] { sethalftone 0 0 16 100 rectfill 16 0 translate } forall showpage)";
    const std::string screen = ghostscript + "-sDEVICE=bit -o - $F";
    const std::string expected = runOn(job, screen);
    // Dots are compared bit by bit, as a tolerance would hide another screen of the same gray.
    EXPECT_TRUE(runOn(translate("level3;preservehalftones", job), screen) == expected);
    // Without the option the result has to differ; otherwise the line above would prove nothing.
    EXPECT_FALSE(runOn(translate("level3", job), screen) == expected);
}

// In inches, or points when they are negative. The job's own size comes first.
TEST(Translator, pagesHaveTheSizeThatTheOptionsGive) {
    // `Translation` is not used here because it sets a page size, which would win over the
    // options. 3 inches are 216 points, and -100 stands for 100 points.
    PsInstance instance{"", "%lib%xlatinit.ps"};
    instance.runJob("<< /OutputDevice (xlat;filename=%diz%out.ps;width=3;height=-100) >> setpagedevice "
                    "0 0 9 9 rectfill showpage\n");
    EXPECT_PRED_FORMAT2(IsSubstring, "216 100 0 stpg", instance.readFile("%diz%out.ps"));
}

// The tint transform leads to the colours that the alternate space stands for, or to the inks that comments declare.
TEST(Translator, spotsKeepTheirColoursWithoutTheirAlternateSpace) {
    // For Gold 0 and Silver 1 the transform leaves 1 1 0 in the alternate space. The comments say
    // something else about Silver, namely 1 0 0 0, and so the second output has to be cyan.
    // Telling the two apart shows which source was taken.
    const std::string job = R"([/DeviceN [/Gold /Silver]
        [/CIEBasedABC << /WhitePoint [0.95 1 1.09] /MatrixABC [0.41 0.21 0.02 0.36 0.72 0.12 0.18 0.07 0.95] >>]
        { 1 exch sub exch 1 exch sub dup 3 -1 roll }] setcolorspace
        0 1 setcolor 0 0 700 900 rectfill showpage)";
    // The samples end the file, so the last three bytes are the colour of a pixel and the header
    // need not be read. They are printed as numbers, which makes a failure readable.
    const auto colour = [](const std::string& program) {
        return runOn(program, ghostscript + "-sDEVICE=ppmraw -r1 -o - $F | tail -c 3 | od -An -tu1");
    };
    const std::string comments = "\n%%CMYKCustomColor: 0 0.2 0.8 0 (Gold)\n%%CMYKCustomColor: 1 0 0 0 (Silver)\n";
    EXPECT_EQ(colour(translate("level3;nocie", job)), colour(job));
    EXPECT_EQ(colour(translate("level3;nocie", comments + job)),
              colour("1 0 0 0 setcmykcolor 0 0 700 900 rectfill showpage"));
}

TEST(Translator, UseCIEColorHoldsBeneathIndexedAndSpotColours) {
    const std::string device = R"(/DefaultRGB [/CIEBasedABC << /WhitePoint [0.95 1 1.09]
        /MatrixABC [0.41 0.21 0.02 0.36 0.72 0.12 0.18 0.07 0.95] >>] /ColorSpace defineresource pop
        << /UseCIEColor true >> setpagedevice )";
    const auto colour = [&device](const std::string& space) {
        const std::string program = translate("level3", device + space + " 0 0 100 100 rectfill showpage");
        return runOn(program, ghostscript + "-sDEVICE=ppmraw -o - $F | tail -c 3 | od -An -tu1");
    };
    const std::string expected = colour("1 0.2 0.4 setrgbcolor");
    // A guard against outputs that agree only because nothing was painted or all colours came out
    // alike.
    EXPECT_NE(expected, colour("[/DeviceRGB] setcolorspace 1 0 0 setcolor"));
    EXPECT_EQ(colour("[/Indexed /DeviceRGB 1 <000000 FF3366>] setcolorspace 1 setcolor"), expected);
    EXPECT_EQ(colour("[/Separation /Rose /DeviceRGB { dup 0.8 mul 1 exch sub exch 0.6 mul 1 exch sub 1 3 1 roll }] "
                     "setcolorspace 1 setcolor"),
              expected);
}

// At level 1 these have no spaces of their own, and a mark may still be on the plate of its ink.
TEST(Translator, spotsOfOneNameKeepTheirOwnColoursAtLevel1) {
    // `gold` puts the transform that lies on the stack into a new space, always under the same
    // name. The first turns a full tint into 0 1 1 0, the second into 1 1 0 0, so the two stripes
    // differ though the ink has one name.
    const std::string job = R"(/gold { [/Separation /Gold /DeviceCMYK 5 -1 roll] setcolorspace } def
        {0 exch dup 0} gold 0 0 30 100 rectfill {dup 0 0} gold 30 0 30 100 rectfill
        60 0 translate 40 100 scale 1 1 8 matrix {<ff>} image showpage)";
    const std::string program = translate("level1", job);
    expectAlike(drawnByGhostscript(program), drawnByGhostscript(job), "Ghostscript");
    // The ink is declared once, with the colour of the space that came first. The start of the
    // next comment belongs to the text that is looked for, to show that no second declaration
    // follows.
    EXPECT_PRED_FORMAT2(IsSubstring, "\n%%DocumentCustomColors: (Gold)\n%%CMYKCustomColor: 0 1 1 0 (Gold)\n%%Document",
                        program);
}

TEST(Translator, spotsWithoutANameColourImagesAtLevel1) {
    const std::string job = "[/Separation () cvn /DeviceCMYK {0 exch dup 0}] setcolorspace 99 99 scale "
                            "<< /ImageType 1 /Width 1 /Height 1 /BitsPerComponent 8 /Decode [0 1] /ImageMatrix matrix "
                            "/DataSource <ff> >> image showpage";
    expectAlike(drawnByUs(translate("level1", job)), drawnByUs(job), "our interpreter");
}

// The pattern is made before the job sets its functions, and is still the colour when the image comes.
TEST(Translator, transferFunctionsOfPatternsAreNotThoseOfImages) {
    // Both halves begin with a gray of 0.2, as 33 is 51 of 255. The pattern keeps it, because its
    // cell belongs to the time before `settransfer`. The image is inverted and comes out at 0.8.
    // If the function were written only once for both, one half would be wrong.
    const std::string job = R"(
        << /PaintType 1 /PatternType 1 /TilingType 1 /BBox [0 0 20 20] /XStep 20 /YStep 20
           /PaintProc { pop 0.2 setgray 0 0 20 20 rectfill } >> matrix makepattern
        { 1 exch sub } settransfer setpattern 0 0 50 100 rectfill
        50 0 translate 50 100 scale 1 1 8 matrix { <33> } image showpage)";
    expectAlike(drawnByUs(translate("level3;preservetransfers", job)), drawnByUs(job), "our interpreter");
}

TEST(Translator, aPatternIsMadeAnewUnderOtherTransferFunctions) {
    // The same dictionary and matrix are made into a pattern twice, but the second time under an
    // inverting function: the left half is 0.2 and the right 0.8. A translator that recognised the
    // pattern by its dictionary and matrix alone would paint both halves alike.
    const std::string job = R"(
        /cell << /PaintType 1 /PatternType 1 /TilingType 1 /BBox [0 0 20 20] /XStep 20 /YStep 20
                 /PaintProc { pop 0.2 setgray 0 0 20 20 rectfill } >> def
        cell matrix makepattern setpattern 0 0 50 100 rectfill
        { 1 exch sub } settransfer cell matrix makepattern setpattern 50 0 50 100 rectfill showpage)";
    const std::string program = translate("level3;preservetransfers", job);
    expectAlike(drawnByUs(program), drawnByUs(job), "our interpreter");
    expectAlike(drawnByGhostscript(program), drawnByGhostscript(job), "Ghostscript");
}

// Interpreters draw the cell for each pattern that is made, and a map has thousands of marks in a few.
TEST(Translator, marksWithOnePatternMakeItOnce) {
    // `stripes` is set four times with a gray mark after each, `moved` has the same cell at
    // another place, and `plain` is used in two colours. That makes three patterns. A pattern
    // without colours of its own takes them when it is set, so another colour needs no new one.
    const std::string job = R"(
        /cell { << /PaintType 3 -1 roll /PatternType 1 /TilingType 1 /BBox [0 0 20 20] /XStep 20 /YStep 20
                   /PaintProc { pop 0 0 10 20 rectfill } >> exch makepattern } def
        /stripes matrix 1 cell def /moved [1 0 0 1 5 0] 1 cell def /plain matrix 2 cell def
        0 20 60 { stripes setpattern 0 exch 50 10 rectfill 0.5 setgray 50 0 9 99 rectfill } for
        moved setpattern 0 80 50 10 rectfill
        /DeviceRGB setcolorspace 1 0 0 plain setpattern 60 0 40 20 rectfill 0 0 1 plain setpattern 60 40 40 20 rectfill
        showpage)";
    const std::string program = translate("level3", job);
    expectAlike(drawnByUs(program), drawnByUs(job), "our interpreter");
    expectAlike(drawnByGhostscript(program), drawnByGhostscript(job), "Ghostscript");
    // The program sees this `makepattern` instead of the real one, which it still calls after
    // printing a word. The words count how often a pattern was made.
    EXPECT_EQ(runOn("/makepattern { (made ) print systemdict /makepattern get exec } def " + program,
                    ghostscript + "-sDEVICE=nullpage $F"),
              "made made made ");
}

TEST(Translator, aPatternInACellOfAnotherIsNotThatOfThePage) {
    // The inner pattern is made while the cell of `outer` is being painted, under a matrix that
    // halves its width. The page then makes one from the same dictionary and matrix. What was
    // defined within the cell has neither the page's scale nor need it still exist there.
    const std::string job = R"(
        /cell << /PaintType 1 /PatternType 1 /TilingType 1 /BBox [0 0 20 20] /XStep 20 /YStep 20
                 /PaintProc { pop 0 setgray 0 0 10 20 rectfill } >> def
        /outer << /PaintType 1 /PatternType 1 /TilingType 1 /BBox [0 0 40 40] /XStep 40 /YStep 40
                  /PaintProc { pop cell matrix makepattern setpattern 0 0 40 30 rectfill } >> [0.5 0 0 1 0 0] makepattern def
        outer setpattern 0 0 40 90 rectfill cell matrix makepattern setpattern 50 0 40 90 rectfill showpage)";
    const std::string program = translate("level3", job);
    expectAlike(drawnByUs(program), drawnByUs(job), "our interpreter");
    expectAlike(drawnByGhostscript(program), drawnByGhostscript(job), "Ghostscript");
}

TEST(Translator, shadingsWithMuchDataCanBeUsedAgain) {
    // These are 6000 triangles, all alike.
    const std::string job = R"(
        /mesh << /PatternType 2 /Shading << /ShadingType 4 /ColorSpace /DeviceGray /BitsPerFlag 8
                 /BitsPerCoordinate 8 /BitsPerComponent 8 /Decode [0 50 0 50 0 1]
                 /DataSource { <0000000000FF00800000FF40> } << /EODCount 72000 /EODString () >> /SubFileDecode filter
                             << >> /ReusableStreamDecode filter >> >> def
        mesh matrix makepattern setpattern 0 0 100 100 rectfill
        mesh [1 0 0 1 50 50] makepattern setpattern 0 0 100 100 rectfill showpage)";
    const std::string program = translate("level3", job);
    EXPECT_PRED_FORMAT2(IsSubstring, "/ReusableStreamDecode", program);
    expectAlike(drawnByUs(program), drawnByUs(job), "our interpreter");
    expectAlike(drawnByGhostscript(program), drawnByUs(job), "Ghostscript");
}

TEST(Translator, patternsOutliveTheDeviceThatTheyWereMadeOn) {
    // The step of 25 is wider than the cell of 20, and the matrix moves the pattern by 3 points. A
    // pattern that was placed or scaled for the resolution of its first device would show it in
    // the gaps.
    const std::string make = R"(
        /cell { << /PaintType 3 -1 roll /PatternType 1 /TilingType 1 /BBox [0 0 20 20] /XStep 25 /YStep 25
                   /PaintProc { pop 0 0 20 10 rectfill } >> [1 0 0 1 3 3] makepattern } def
        /coloured 1 cell def /plain 2 cell def )";
    const std::string use = "coloured setpattern 0 0 50 100 rectfill /DeviceRGB setcolorspace "
                            "1 0 0 plain setpattern 50 0 50 100 rectfill showpage";
    const auto device = [](const std::string& name) {
        return "<< /OutputDevice (" + name + ") /PageSize [100 100] >> setpagedevice ";
    };
    const Pages expected = drawnByUs(make + use);
    const std::string first = "xlat;dpi=300;filename=%diz%first.ps";
    // The first job makes its patterns at 300 dpi and paints at 600; the second makes them on the
    // null device, within `gsave`. Both end up in out.ps, which is what `text` reads, not in the
    // first device's file.
    for (const std::string& job :
         {make + device("xlat;level2;dpi=600;filename=%diz%out.ps") + use,
          device("xlat;filename=%diz%out.ps") + "gsave nulldevice " + make + "grestore " + use})
        expectAlike(drawnByUs(Translation(first, job).text()), expected, job.c_str());
    const std::string raster = "fileband;dpi=72;width=100p;height=100p;bits=24;format=vexaraw;filename=%%diz%%%d";
    // Here the last device is no translator. It names its files as `drawnByUs` does, so that the
    // page is found.
    expectAlike(drawnByUs(device(first) + make + device(raster) + use), expected, "on a raster");
}

// ----- fonts

TEST(TranslatorFonts, textCanBeFoundAndFontsGrowWithThePages) {
    // `page` shows the string on top first, so the words come before the single letters. The
    // second page needs letters that the first did not have, which the fonts must get without
    // becoming new fonts.
    const std::string job = trueTypeFont() + R"(
        /page { /Times-Italic 9 selectfont 5 80 moveto show /Serif 9 selectfont 5 40 moveto show showpage } def
        (A) (one) page (B) (two) page)";
    for (const std::string options : {"level3;type42;streamable", "level3;type42", "level1"}) {
        const PDFFile pdf(runOn(translate("allfonts;" + options, job), "ps2pdf $F -"));
        EXPECT_EQ(pdf.run("pdftotext -raw $F - | tr -s '\\n\\f' '  '"), "one A two B ") << options;
        // The two words mean embedded and subset. A count of two is one font for each face; a new
        // font for every page would give four.
        EXPECT_EQ(pdf.run("pdffonts $F | grep -c 'yes yes'"), "2\n") << options;
    }
}

TEST(TranslatorFonts, tellTheirCharactersWhenAsked) {
    // The codes are numbers of glyphs and tell nothing of the characters. The text can be read
    // back only if the translation has passed the characters on, both from the font itself and
    // from the PDF that was made with it.
    const std::string job = trueTypeFont() + "/C /Identity-H [/SerifCID] composefont 9 scalefont setfont 9 9 moveto "
                                             "<00020001> show showpage";
    for (const std::string& source : {job, jobOfPDF(distil(job).bytes)})
        EXPECT_EQ(runOn(translate("level3;type42;tounicode", source), "ps2pdf $F - | pdftotext - - | head -1"), "ÄB\n");
}

TEST(TranslatorFonts, haveOnlyTheGlyphsThatAreUsed) {
    const std::string job = "/Times-Roman 9 selectfont 5 5 moveto (ab) show showpage";
    // Of the two options with similar names, only `allfonts` puts a font into the file that the
    // printer is expected to have.
    EXPECT_PRED_FORMAT2(IsNotSubstring, "%%BeginFont", translate("level3;embedallfonts", job));
    // The command cuts the font out of the program, decrypts it and lists the names of its
    // charstrings. `.notdef` has to be there besides the two letters.
    EXPECT_EQ(
        runOn(translate("level3;allfonts", job),
              "sed -n '/^%!FontType1\\|^%!PS-AdobeFont/,/^%%EndFont/p' $F | t1disasm | grep -o '^/[.a-z]* {' | xargs"),
        "/.notdef { /a { /b {\n");
}

TEST(TranslatorFonts, aCopyOfAPrintersFontIsAskedOfItByTheFirstName) {
    // Another name and another encoding change none of the letters, so the printer can supply the
    // font under the name that the original has. Changed charstrings, as further down, rule that
    // out.
    const std::string job = "/Times-Roman findfont dup length dict copy dup /FID undef dup /FontName /Own put "
                            "dup /Encoding ISOLatin1Encoding put /Own exch definefont 9 scalefont setfont "
                            "5 5 moveto (ab) show showpage";
    EXPECT_PRED_FORMAT2(IsSubstring, "/F0/Times-Roman ff\n", translate("level3", job));
    // Here the a looks like a b, which no printer's font would do.
    const std::string changed = "/Times-Roman findfont dup length dict copy dup /FID undef dup /CharStrings get "
                                "dup length dict copy dup /a 2 index /b get put 1 index /CharStrings 3 -1 roll put "
                                "/Own exch definefont 99 scalefont setfont 5 5 moveto (a) show showpage";
    expectAlike(drawnByGhostscript(translate("level3", changed)), drawnByUs(changed), "changed letter");
}

TEST(TranslatorFonts, missingFontsWithOneSubstituteAreAskedOfThePrinterByTheirOwnNames) {
    // Neither font is installed. If they were told apart only by the font that replaces them, both
    // texts might ask for one name, and a printer that has the real ones could not use them.
    const std::string program =
        translate("level3", "5 5 moveto /Univers 9 selectfont (a) show /Frutiger 9 selectfont (a) show showpage");
    EXPECT_PRED_FORMAT2(IsSubstring, "/F0/Univers ff\n/F1/Frutiger ff\n", program);
}

// An interpreter that refuses a font or a string ends the job, and all that follows is lost.
TEST(TranslatorFonts, holdNothingThatInterpretersRefuse) {
    const struct {
        const char *what, *text;
    } cases[] = {
        {"half an alignment zone",
         "/Own << /FontType 1 /PaintType 0 /FontMatrix [0.001 0 0 0.001 0 0] /FontBBox [0 0 0 0] "
         "/Encoding StandardEncoding /Private << /lenIV -1 /BlueValues [-10 0 450] /BlueFuzz -1 >> "
         "/CharStrings << /.notdef <8b8b0d0e> /a <8bf8ec0dbd16f82406f88807fc2406090e> >> >> definefont "
         "60 scalefont setfont 5 5 moveto (a) show"},
        {"letters far apart", "/Times-Roman 60 selectfont 5 5 moveto 5e7 0 (aaa) ashow"},
        {"letters without a width", "/Times-Roman findfont [0.0005 0 0 30 0 0] makefont setfont 5 5 moveto (a) show"},
        {"more ink than there is",
         "[/Separation /Own /DeviceCMYK {255 mul 0 0 0}] setcolorspace 1 setcolor 5 5 9 9 rectfill"},
    };
    for (const auto& [what, text] : cases) {
        // Each case is followed by the same square. An interpreter that stops at the text before
        // never paints it, which shows even where the text itself is hardly visible.
        const std::string job = text + std::string(" 50 50 40 40 rectfill showpage");
        expectAlike(drawnByGhostscript(translate("level3;allfonts", job)), drawnByUs(job), what);
    }
}

TEST(TranslatorFonts, strokedLettersStayText) {
    // The width lies beneath the font's name and is in units of the letters. 30 of 1,000 units in
    // the first font and 0.03 of the em in the second are the same share, 1.2 points at a size of
    // 40.
    const std::string outlined = " findfont dup length 2 add dict copy dup /PaintType 2 put dup /StrokeWidth 4 -1 roll "
                                 "put /Own exch definefont 40 scalefont setfont 9 50 moveto (AB) show showpage";
    for (const std::string font : {"30 /Palatino-Roman", "0.03 /Serif"}) {
        const std::string job = trueTypeFont() + font + outlined, program = translate("level3;type42", job);
        EXPECT_PRED_FORMAT2(IsSubstring, "(AB)T\n", program);
        expectAlike(drawnByUs(program), drawnByUs(job), font.c_str());
    }
    // The same for a composite font. Here the outline is asked for in the CIDFont itself, and 0.04
    // at 50 points makes a line of 2 points.
    const std::string job = trueTypeFont() + R"(
        /Outlined /SerifCID /CIDFont findresource dup length 3 add dict copy dup /FID undef dup /PaintType 2 put
        dup /StrokeWidth 0.04 put /CIDFont defineresource pop
        /Own /Identity-H [/Outlined] composefont 50 scalefont setfont 9 50 moveto <00010002> show showpage)";
    for (const std::string options : {"level3", "level3;type42", "level3;type42;streamable"}) {
        const std::string program = translate(options, job);
        EXPECT_PRED_FORMAT2(IsSubstring, "<00010002>T\n", program);
        expectAlike(drawnByUs(program), drawnByUs(job), options.c_str());
    }
}

TEST(TranslatorFonts, drawnLettersInAPatternStayText) {
    // `setcachedevice` says that the letters bring no colour, so the pattern shows within them.
    // The output must set the pattern and show text; drawing each letter as a mark would look the
    // same, but would not contain the string.
    const std::string job = R"(
        /Box << /FontType 3 /FontMatrix [0.1 0 0 0.1 0 0] /FontBBox [0 0 9 9] /Encoding StandardEncoding
                /BuildChar { pop pop 10 0 0 0 9 9 setcachedevice 1 1 7 7 rectfill } >> definefont 29 scalefont setfont
        << /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 9 9] /XStep 13 /YStep 11
           /PaintProc { pop 1 0 0 setrgbcolor 0 0 5 9 rectfill 0 0 1 setrgbcolor 5 0 4 9 rectfill } >>
        matrix makepattern setpattern 9 50 moveto (AB) show showpage)";
    const std::string program = translate("level2", job);
    EXPECT_PRED_FORMAT2(IsSubstring, "(AB)T\n", program);
    expectAlike(drawnByUs(program), drawnByUs(job), "our interpreter");
    expectAlike(drawnByGhostscript(program), drawnByUs(job), "Ghostscript");
}

TEST(TranslatorFonts, tellOfGlyphsThatAreDrawnInPlace) {
    // `setcharwidth` allows the letters to choose colours, so they can't be kept as shapes and are
    // drawn in place. The first font paints boxes, red for a and blue for the rest. The second
    // shows a letter of another font within its own. Reading the text back must give each letter
    // once: the inner one may not count a second time.
    const std::string job = R"(
        /letter { /P exch def /Font3 << /FontType 3 /FontMatrix [0.001 0 0 0.001 0 0] /FontBBox [0 0 700 700]
                  /Encoding StandardEncoding /BuildChar /P load >> definefont pop } def
        { exch pop 600 0 setcharwidth 97 eq { 1 0 0 } { 0 0 1 } ifelse setrgbcolor 0 0 500 700 rectfill } letter
        /Font3 20 selectfont 20 50 moveto (ab) show
        { exch pop 600 0 setcharwidth /Helvetica 1000 selectfont 0 0 moveto ( ) dup 0 4 -1 roll put show } letter
        /Font3 20 selectfont 20 20 moveto (cd) show showpage)";
    const std::string program = translate("level3", job);
    EXPECT_EQ(runOn(program, "ps2pdf $F - | pdftotext -raw - - | tr -s '\\n\\f' '  '"), "ab cd ");
    expectAlike(drawnByUs(program), drawnByUs(job), "our interpreter");
}

TEST(TranslatorFonts, keepTheCodesOfTheJobsCMap) {
    // Codes of one, two and three bytes for two fonts; the second page adds a glyph that the parent has.
    const std::string job = trueTypeFont() + R"(
        /cmap { /CIDInit /ProcSet findresource begin 12 dict begin begincmap /CMapName 3 -1 roll def /CMapType 1 def
                /CIDSystemInfo << /Registry (Adobe) /Ordering (Identity) /Supplement 0 >> def exec
                endcmap CMapName currentdict /CMap defineresource pop end end } def
        /Plain { 3 begincodespacerange <00> <7f> <8000> <80ff> <900000> <9000ff> endcodespacerange
                 1 begincidrange <42> <43> 1 endcidrange } cmap
        /Mixed { /Plain usecmap 1 begincidchar <8001> 2 endcidchar 1 usefont 1 begincidchar <900007> 2 endcidchar } cmap
        /C /Mixed [ /SerifCID /SerifCID /CIDFont findresource 0.5 scalefont ] composefont 30 scalefont setfont
        2 10 moveto <8001 900007 8001> show showpage 2 50 moveto <42 8001 42> show showpage)";
    // On the first page both two and three bytes lead to glyph 2, in the second case from the font
    // at half size. On the second page 42 leads to glyph 1 through the CMap that `usecmap` brings
    // in, so this glyph has to be added later.
    const Pages expected = drawnByUs(job);
    for (const std::string options : {"level3", "level3;type42", "level3;type42;streamable"}) {
        const std::string program = translate(options, job);
        expectAlike(drawnByGhostscript(program), expected, options.c_str());
        expectAlike(drawnByUs(program), expected, options.c_str());
        // Once for both pages, though each of them shows other codes.
        EXPECT_EQ(countOf(program, "%%BeginResource: CMap (Mixed)\n"), 1);
        EXPECT_PRED_FORMAT2(IsSubstring, "1 usefont\n1 begincidrange\n   <900007> <900007> 2\n", program);
        EXPECT_PRED_FORMAT2(IsSubstring, "<42800142>", program);
    }
    // A page in a file of its own can't lean on the first, so it has to bring the CMap and the
    // glyphs again.
    expectAlike(drawnByGhostscript(Translation("xlat;level3;multiple;filename=%diz%page%d.ps", job).text("page1.ps")),
                {expected[1]}, "a page alone");
}

TEST(TranslatorFonts, verticalTextKeepsItsWritingModeAndMetrics) {
    // The two glyphs hang from different origins, and the second page adds one of them. Boxes draws by procedure.
    const std::string job = trueTypeFont() + R"(
        /identity << /Registry (Adobe) /Ordering (Identity) /Supplement 0 >> def
        /CIDInit /ProcSet findresource begin 12 dict begin begincmap /CMapName /Down def /CMapType 1 def /WMode 1 def
        /CIDSystemInfo identity def 1 begincodespacerange <00> <ff> endcodespacerange 1 begincidrange <42> <43> 1 endcidrange
        endcmap CMapName currentdict /CMap defineresource pop end end
        /Tall /SerifCID /CIDFont findresource dup length dict copy dup /FID undef dup /CDevProc undef
        dup /Metrics2 << 1 [0 -0.8 0.1 0.7] 2 [0 -1.2 0.6 1.1] >> put /CIDFont defineresource pop
        /Boxes << /CIDFontType 1 /CIDFontName /Boxes /CIDSystemInfo identity /FontMatrix [0.1 0 0 0.1 0 0] /FontBBox [0 0 9 9]
                  /BuildGlyph { exch pop 9 0 0 0 9 9 0 -10 4 9 setcachedevice2 0 0 3 -1 roll 4 mul 7 rectfill }
               >> /CIDFont defineresource pop
        /column { /C 3 1 roll 1 array astore composefont 25 scalefont setfont 95 moveto show } def
        (BB) 20 /Down /Tall column (B) 50 /Down /Boxes column showpage
        (BCB) 15 /Down /Tall column (CBC) 40 /Down /Boxes column <00020001> 65 /Identity-V /Tall column
        <00010002> 88 /Identity-V /Boxes column <00020001> 5 0 -85 translate /Identity-H /Boxes column showpage)";
    // One drawing of the job serves for all options, and each output is compared with it in two
    // interpreters and in two forms.
    const Pages expected = drawnByUs(job);
    for (const std::string options :
         {"level3", "level3;streamable", "level3;type42", "level3;type42;streamable", "level2"}) {
        const std::string program = translate(options, job);
        // Where an interpreter lacks the Identity CMaps, the prolog defines them.
        for (const std::string& each :
             {program, std::regex_replace(program, std::regex("Identity-([HV])"), "Own-$1")}) {
            expectAlike(drawnByGhostscript(each), expected, options.c_str());
            expectAlike(drawnByUs(each), expected, options.c_str());
        }
        // At level 2 there are no such fonts, and the output has to reach the same picture by
        // other means.
        for (const char* part : {"/WMode 1 def\n1 begincodespacerange", "<4242>T\n", "<424342>$ xyshow",
                                 "/Identity-V /Serif", "/CIDFontType 1 ;"})
            EXPECT_EQ(has(program, part), options != "level2") << options << ": " << part;
    }
}

TEST(TranslatorFonts, accentedLettersStandAsFarFromTheirOriginAsPlainOnes) {
    // The size is large on purpose: at 120 points a shift by a hundredth of the em is 1.2 pixels,
    // more than the comparison forgives along the edges.
    const std::string job = trueTypeFont() + R"(
        /Accents /SerifCID /CIDFont findresource dup length dict copy dup /FID undef dup /CIDMap <00000028008d> put
        /CIDFont defineresource pop % E and the same with two dots, which takes its metrics from the E
        /C /Identity-H [/Accents] composefont 120 scalefont setfont 0 5 moveto <0002> show showpage)";
    const Pages expected = drawnByUs(job);
    for (const std::string options : {"level3;type42", "level3;type42;streamable"})
        expectAlike(drawnByGhostscript(translate(options, job)), expected, options.c_str());
}

// Each letter is a square of 1,000 units. The second page brings another one, which is wider.
TEST(TranslatorFonts, trueTypeLettersKeepTheWidthsThatCameWithThem) {
    // `square` writes the given width over the first bytes of a copy, so the outline stays while
    // the width changes. The widths are 3,000 and 4,000 units. The second glyph is put into the
    // font's dictionary after the first page has been shown, and then stands between two letters
    // of the old width, so a wrong advance of either moves what follows.
    const std::string job = trueTypeFont() + R"(
        /square { % width square glyph
            <00000000 0001 0000 0000 03e8 03e8 0003 0000 01010101 0000 03e8 0000 fc18 0000 0000 03e8 0000>
            38 string copy dup 0 4 -1 roll putinterval } def
        /T /Serif findfont dup length 3 add dict copy dup /FID undef dup /MetricsCount 2 put
            dup /GlyphDirectory 9 dict dup 0 <00000000> put dup 36 <0bb8> square put put definefont pop
        /T 20.48 selectfont 5 50 moveto (AA) show showpage
        /T findfont /GlyphDirectory get 37 <0fa0> square put /T 20.48 selectfont 5 50 moveto (BAB) show showpage)";
    expectAlike(drawnByGhostscript(translate("level3;type42;streamable", job)), drawnByUs(job), "Ghostscript");
}

TEST(TranslatorFonts, aMissingCIDFontIsAskedOfThePrinterByItsOwnName) {
    // The substitute is installed under the name by hand, so that the job runs although the font
    // does not exist. The output has to ask for the name that the job used, together with its
    // collection.
    const std::string job =
        "/Mincho /NimbusSansFallback-Japan1 /CIDFont /Category findresource begin SubstituteMissingResource end "
        "/C /90ms-RKSJ-V [/Mincho] composefont 30 scalefont setfont 50 90 moveto <93fa967b> show showpage";
    const std::string program = translate("level3", job);
    EXPECT_PRED_FORMAT2(IsSubstring, "/Japan1 /Adobe [/Mincho] composehfont", program);
    // A printer that lacks it too learns the collection, so that its substitute shows the same characters.
    PsInstance printer("");
    printer.runJob(program);
    // The message is read directly, as `takeComplaints` would remove just this line.
    EXPECT_PRED_FORMAT2(IsSubstring, "-Japan1 ]%%", printer.takeOutput());
}

TEST(TranslatorFonts, compositeFontsOfAPDFKeepTheirCMapsAndCollections) {
    // The file has no table of its objects; qpdf adds one. The two fonts share a descendant that
    // is not embedded and differ only in their writing direction, so both CMaps have to be named
    // in the output. The page's widths come from the PDF, with 500 for the glyphs from 231 to 389.
    const std::string pdf = runOn(R"(%PDF-1.4
        1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj
        2 0 obj << /Type /Pages /Count 1 /Kids [3 0 R] >> endobj
        3 0 obj << /Type /Page /Parent 2 0 R /MediaBox [0 0 100 100] /Contents 5 0 R /Resources << /Font <<
            /H << /Type /Font /Subtype /Type0 /BaseFont /Mincho /Encoding /90ms-RKSJ-H /DescendantFonts [4 0 R] >>
            /V << /Type /Font /Subtype /Type0 /BaseFont /Mincho /Encoding /90ms-RKSJ-V /DescendantFonts [4 0 R] >>
        >> >> >> endobj
        4 0 obj << /Type /Font /Subtype /CIDFontType0 /BaseFont /Mincho /W [231 389 500]
                   /CIDSystemInfo << /Registry (Adobe) /Ordering (Japan1) /Supplement 2 >> >> endobj
        5 0 obj << /Length 0 >> stream
        BT /H 30 Tf 2 5 Td (ABC) Tj /V 30 Tf 70 90 Td (DE) Tj ET
        endstream endobj
        trailer << /Root 1 0 R /Size 6 >>)",
                                  "qpdf --no-warn $F -");
    const Pages expected = drawnByUs(jobOfPDF(pdf));
    const std::string program = translate("level3", jobOfPDF(pdf));
    expectAlike(drawnByGhostscript(program), expected, "Ghostscript");
    expectAlike(drawnByUs(program), expected, "our interpreter");
    for (const char* part : {"/Ordering(Japan1);", "CMap (90ms-RKSJ-H)", "CMap (90ms-RKSJ-V)", "<414243>", "<4445>"})
        EXPECT_TRUE(has(program, part)) << part;
}

// Injected text may call what no mark does.
TEST(Translator, streamedPrologsHaveEveryProcedure) {
    const std::string program = translate("level3;type42;streamable", "showpage");
    // `at` prints the current point without its fractions. The widths 3 and 4 end at 7 0. The
    // spaced blank ends at 6 + 10.5 = 16.5 and 1.5 + 1 = 2.5, printed as 16 2. Half of `Warm`,
    // which is 0 1 0.5 0, gives the inks 0 0.5 0.25 0. The last 0 shows that no call left an
    // operand behind.
    const std::string calls = R"(Transdict begin /Courier 10 selectfont /at { currentpoint exch cvi = cvi = } def
        0 0 m [3 4] (ab) TX at 0 0 m [1 2] (a) TY at 0 0 m 10.5 1.5 32 0 1 ( ) Ty at 0.5 0 m /a Tg at
        /Transhifis 1 ^ 0 1 0.5 0 (Orange) 1 1 (Warm) fhc end (Warm) 0.5 hfc [ currentcmykcolor ] ==
        1 1 8 matrix {<80>} Transhifis (Warm) get hificolorimage count = end)";
    EXPECT_EQ(runOn(program + calls, ghostscript + "-sDEVICE=nullpage $F | xargs"),
              "7 0 1 2 16 2 6 0 [0.0 0.5 0.25 0.0] 0\n");
}

TEST(Translator, level1PrologPaintsEveryMarkWithPatterns) {
    // The translated job only serves to define the two patterns, in small squares on a first page.
    // The calls behind it then paint a second page with the prolog's own procedures, including
    // marks that the job did not have.
    const std::string cells = R"(
        /cell { << /PaintType 3 -1 roll /PatternType 1 /TilingType 1 /BBox [0 0 20 20] /XStep 20 /YStep 20
                   /PaintProc { pop 0 0 10 20 rectfill } >> matrix makepattern } def
        /stripes 1 cell def /plain 2 cell def /blue { /DeviceRGB setcolorspace 0 0 1 plain setpattern } def
        /Helvetica-Bold 30 selectfont )";
    const Pages expected = drawnByUs(cells + R"(stripes setpattern 10 setlinewidth 5 7 moveto 95 7 lineto stroke
        blue 0 20 90 15 rectfill 0.5 setgray 90 20 10 15 rectfill blue 5 40 moveto (AB) show 2 0 (CD) ashow
        5 70 moveto 0 0 32 5 0 (E F) awidthshow (GH) [20 -5 25 0] xyshow showpage)");
    const std::string program =
        translate("level1", cells + "stripes setpattern 0 0 9 9 rectfill blue 0 0 9 9 rectfill showpage");
    const std::string calls = R"(Transdict begin ps [1 0 0 1 0 0]/P0 msp1 10 w 5 7 m 95 7 l s
        0 0 1 /r[1 0 0 1 0 0]/P1 msp2 0 20 90 35 rea f q 0.5 g 90 20 100 35 rea f* Q /Helvetica-Bold findfont 30 scalefont
        setfont 5 40 m (AB)T 2 (CD)Tj 5 70 m 0 32 5 (E F)Tx [20 -5 25 0] (GH)TY pr shpg end )";
    for (const Pages& found : {drawnByGhostscript(program + calls), drawnByUs(program + calls)}) {
        // The page to compare is the second. The assertion keeps the index below within bounds.
        ASSERT_EQ(found.size(), 2U);
        expectAlike({found[1]}, expected, "level 1");
    }
}

TEST(Translator, interpretersMayDrawBlendsByThemselves) {
    // The blend has seven operands. The procedure that is defined beforehand prints the top one
    // and pops six, so `/linear` as the whole output shows that the program handed over all seven
    // in order, and that the interpreter's procedure was called.
    const std::string program = translate("level3", "[0 0.1] 10 /linear 1 0 [99 0 0 99 0 0] /linear "
                                                    "(##_drunblend_##) cvn load exec showpage");
    EXPECT_EQ(
        runOn("(##_xdrunblend_##) cvn { == 6 { pop } repeat } def " + program, ghostscript + "-sDEVICE=nullpage $F"),
        "/linear\n");
}

// ----- separations

TEST(TranslatorSeparations, noPlateTakesTheFileOfAnother) {
    const std::string pages = "1 0 0 0 setcmykcolor 0 0 9 9 rectfill showpage 0 0 9 9 rectfill showpage";
    // Two pages of four plates make eight files. They are counted from 1 across the pages, so file
    // 8 is the black of the second page. With %%s in the pattern the ink's name distinguishes the
    // files and the number is that of the page: Magenta2 is the second page's.
    Translation numbered("xlatsep;multiple;filename=%diz%plate%d.ps", pages),
        named("xlatsep;multiple;filename=%diz%%s%d.ps", pages);
    EXPECT_PRED_FORMAT2(IsSubstring, "%%PlateColor: Cyan\n", numbered.text("plate1.ps"));
    EXPECT_PRED_FORMAT2(IsSubstring, "%%PlateColor: Black\n", numbered.text("plate8.ps"));
    EXPECT_PRED_FORMAT2(IsSubstring, "%%PlateColor: Magenta\n", named.text("Magenta2.ps"));
}

TEST(TranslatorSeparations, eachPlateHasItsInk) {
    // A column for each colour, the last two over a cyan one.
    const std::string program = Translation("xlatsep;level2", R"(
        /column { 20 mul 0 20 100 rectfill } def /ink { [ /Separation 3 -1 roll /DeviceGray {} ] setcolorspace setcolor } def
        0.2 0.4 0.6 0.8 setcmykcolor 0 column 0.5 /Black ink 1 column
        gsave 40 0 translate 20 100 scale 1 1 8 matrix {<ff0000ff>} false 4 colorimage grestore
        1 0 0 0 setcmykcolor 3 column 4 column 1 /Gold ink 3 column true setoverprint 4 column showpage)",
                                            "/Separations true /SeparationColorNames [/Gold] "
                                            "/SeparationOrder [/Cyan /Magenta /Yellow /Black /Gold]")
                                    .text();
    // A line of digits for each plate, one for each column, in tenths of full ink.
    std::ostringstream found;
    for (const std::string& plate : drawnByGhostscript(program)) {
        // Samples the middle of each column at half height and rounds to tenths: 0.2 of an ink is
        // a gray of 204, and (255 - 204 + 12) * 10 / 255 gives 2.
        for (size_t column = 0; column < 5; ++column)
            found << (255 - uint8_t(plate[3 * (50 * side + 20 * column + 10)]) + 12) * 10 / 255 << ' ';
        found << '|';
    }
    // The third column is the image's sample, full cyan and black. In the fourth the gold has
    // removed the cyan beneath it, in the fifth `setoverprint` has kept it, which is the
    // difference between 0 and 10 at the end of the first plate.
    EXPECT_EQ(found.str(), "2 0 10 0 10 |4 0 0 0 0 |6 0 0 0 0 |8 5 10 0 0 |0 0 0 10 10 |");
    EXPECT_PRED_FORMAT2(IsSubstring, "%%Page: 1 5\n%%PlateColor: Gold\n", program);
}

// The engine's own plates have the same.
TEST(TranslatorSeparations, whatInksHaveInCommonIsOnlyInBlack) {
    const std::string job = "0.5 0.25 0 setrgbcolor 0 0 9 9 rectfill showpage";
    // The inks would be 0.5, 0.75 and 1. The 0.5 that they share moves to black, which leaves 0,
    // 0.25 and 0.5. A plate writes gray, the opposite of ink, so the four lines are 1, 0.75, 0.5
    // and 0.5.
    EXPECT_EQ(runOn(Translation("xlatsep;level2", job).text(), "grep ' g$' $F | tr '\\n' ' '"),
              "1 g 0.75 g 0.5 g 0.5 g ");
}

// ----- what a job says about itself

TEST(TranslatorComments, tellOfTheJob) {
    // Jobs whose comments matter begin with a line feed, as a comment counts only at the start of
    // a line. Of several titles the first is taken, and those of an included document are passed
    // over. A bounding box has to be made of numbers and have some extent, so only the fourth one
    // counts. Colours from the job's comments go before those that its transforms would give.
    const struct {
        const char *options, *job, *expected;
    } cases[] = {
        {"level3", "10 20 30 40 rectfill", "%%LanguageLevel: 1\n%%BoundingBox: 10 20 40 60 \n"},
        {"processdsc", "\n%%Title: first\n%%Title: second\n%%For: me\n", "%%Title: first\n%%For: me\n"},
        {"processdsc", "\n%%BeginDocument: x\n%%Title: inner\n%%EndDocument\n%%Title: outer\n", "%%Title: outer\n"},
        {"processdsc;preservebbox",
         "\n%%BoundingBox: (atend)\n%%BoundingBox: quit\n%%BoundingBox: 0 0 0 0\n%%BoundingBox: 1 2 3 4\n",
         "%%BoundingBox: 1 2 3 4\n"},
        {"level2", "[/Separation (Gold) /DeviceCMYK {0 exch dup 0}] setcolorspace 0 0 9 9 rectfill",
         "%%DocumentCustomColors: (Gold)\n%%CMYKCustomColor: 0 1 1 0 (Gold)\n"},
        {"level2",
         "\n%%CMYKCustomColor: 1 0 0 0.5 (Ink)\n[/Separation (Ink) /DeviceGray {}] setcolorspace 0 0 9 9 rectfill",
         "%%CMYKCustomColor: 1 0 0 0.5 (Ink)\n"},
        {"level3",
         "\n%%CMYKCustomColor: 1 0 0 0.5 (Ink)\n[/Separation (Ink) /DeviceCMYK {0 exch dup 0}] setcolorspace 0 0 9 9 "
         "rectfill",
         "%%CMYKCustomColor: 1 0 0 0.5 (Ink)\n"},
        {"level3",
         "[/DeviceN [/Ink /Other] /DeviceCMYK {0 0} << /Colorants << /Ink [/Separation /Ink /DeviceCMYK "
         "{dup 0 exch 0.5 mul 0}] >> >>] setcolorspace 0 0 9 9 rectfill",
         "%%CMYKCustomColor: 1 0 0.5 0 (Ink)\n%%CMYKCustomColor: 0 1 0 0 (Other)\n"},
        {"level2", "<< /ImagingBBox [20 30 80 60] >> setpagedevice 0 0 99 99 rectfill", "20 30 80 60 rea W\n"},
        {"level2", "<< /NumCopies 2 >> setpagedevice", "pr\n/#copies 2 def\nshpg\n"},
        {"level2;preservehalftones", "50 30 {pop} setscreen 0 0 9 9 rectfill", "/Frequency 50"},
        {"level1;preservehalftones", "50 30 {pop} setscreen 0 0 9 9 rectfill", "{ 50 30\n{pop}bind \n setscreen }"},
        {"level2;preservetransfers", "{dup mul} settransfer 0 0 9 9 rectfill", "dup mul"},
        {"level1", // The red must not become paler where black ink joins the others.
         "[/CIEBasedABC << /WhitePoint [0.9505 1 1.089] /MatrixABC [0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 "
         "0.0722 0.9505] >>] setcolorspace 0.25 0 0 setcolor 0 0 9 9 rectfill",
         "0 1 1 0.463 k\n"},
        {"level2;subsample;res=72", "10 10 scale 40 40 8 [40 0 0 40 0 0] {<00>} image", " 10 10 1\n"},
    };
    for (const auto& [options, job, expected] : cases) {
        // The page is shown here, for all cases, after a line feed that ends the job's last
        // comment.
        const std::string program = translate(options, job + std::string("\nshowpage"));
        EXPECT_PRED_FORMAT2(IsSubstring, expected, program) << job;
        EXPECT_EQ(runOn(program, ghostscript + "-sDEVICE=nullpage $F"), "") << job;
    }
}

TEST(TranslatorComments, boxesLieCloseAroundStrokes) {
    // The line is 20 wide, which is 10 to each side. A square from 20 to 60 thus covers 10 to 70.
    // A line with plain ends grows only upwards and downwards, one with square caps lengthwise
    // too. Lines of no or hardly any width still mark pixels, so they get a point on each side.
    const std::pair<const char*, const char*> cases[] = {
        {"20 20 40 40 rectstroke", "10 10 70 70"},
        {"20 20 moveto 60 20 lineto", "20 10 60 30"},
        {"2 setlinecap [5] 0 setdash 20 20 moveto 60 20 lineto", "10 10 70 30"},
        {"0 setlinewidth 20 20 moveto 60 20 lineto", "19 19 61 21"},
        {"0.001 setlinewidth 20 20 moveto 60 20 lineto", "19 19 61 21"},
    };
    for (const auto& [stroke, box] : cases)
        EXPECT_PRED_FORMAT2(IsSubstring, "%%BoundingBox: " + std::string(box),
                            translate("level2", "20 setlinewidth " + std::string(stroke) + " stroke showpage"));
}

TEST(Translator, spotsCanBecomeProcessColours) {
    // The names to be transformed may be strings or names. A tint of 0.5 in Gold becomes the inks
    // 0 0.5 0.5 0. The space of two inks contains one of them, so it is turned into process
    // colours as a whole, with 1 0.5 0 0 for its tints. Rose by itself is not in the list and
    // remains the one spot colour that is declared.
    const std::string job = R"(/spot { [ /Separation 3 -1 roll /DeviceCMYK { 0 exch dup 0 } ] setcolorspace } def
        (Gold) spot 0.5 setcolor 0 0 9 9 rectfill (Teal) spot 9 9 scale 1 1 8 matrix {<80>} image
        [ /DeviceN [ /Gold /Rose ] /DeviceCMYK { 0 0 } ] setcolorspace 1 0.5 setcolor 0 0 9 9 rectfill
        (Rose) spot 0 0 9 9 rectfill showpage)";
    const std::string program = Translation("xlat;level3", job, "/TransformSpots [ (Gold) /Teal /Cyan ]").text();
    EXPECT_PRED_FORMAT2(IsSubstring, "%%DocumentCustomColors: (Rose)\n%%CMYK", program);
    EXPECT_PRED_FORMAT2(IsSubstring, "0 0.5 0.5 0 k\n", program);
    EXPECT_PRED_FORMAT2(IsSubstring, "1 0.5 0 0 k\n", program);
}

TEST(Translator, spotsGetTheirOwnInksOnceTheyAreKnown) {
    // No tint is set, so each square has the full one that `setcolorspace` starts with. The first
    // transform makes 0.5 0.5 0.5 0 of it, the second 0 0 1 0. Both share a name, and the later
    // colour has to hold for the whole program: the first must not appear anywhere, not even where
    // its own square is painted.
    const auto square = [](const std::string& inks, const char* place) {
        return "[/Separation (Moss) /DeviceCMYK {" + inks + "}] setcolorspace " + place + " 0 40 40 rectfill ";
    };
    const std::string program =
        translate("level3", square("0.5 mul dup dup 0", "0") + square("0 exch 0 exch 0", "50") + "showpage");
    EXPECT_PRED_FORMAT2(IsSubstring, "%%CMYKCustomColor: 0 0 1 0 (Moss)", program);
    EXPECT_PRED_FORMAT2(IsNotSubstring, "0.5 0.5 0.5", program);
}

TEST(Translator, highFidelityColoursKeepTheirInks) {
    // The inks lie at the head of the transform as plain data, and the two `pop` remove them
    // again. An interpreter that knows nothing of them thus sees an ordinary transform from a tint
    // to 0 t t/2 0, which is also what `tint` below paints.
    const std::string job = R"([ /Separation (HCI) /DeviceCMYK [ /HIFI [ 0 1 0.5 0 [ (Orange) 0.8 ] (Warm) ]
            { pop pop 0 exch dup 0.5 mul 0 } aload pop ] cvx ] setcolorspace
        1 setcolor 0 0 50 50 rectfill 0.5 setcolor 50 0 50 50 rectfill xlathifiimage
        gsave 0 50 translate 50 50 scale << /ImageType 1 /Width 2 /Height 1 /BitsPerComponent 8 /Decode [0 1]
            /ImageMatrix [2 0 0 1 0 0] /DataSource <40ff> >> image grestore
        0.2 xlathifitint 50 50 50 50 rectfill showpage)";
    const Pages expected = drawnByUs(R"(/tint { 0 exch dup 0.5 mul 0 setcmykcolor } def
        1 tint 0 0 50 50 rectfill 0.5 tint 50 0 50 50 rectfill 0.25 tint 0 50 25 50 rectfill 1 tint 25 50 25 50 rectfill
        0.2 tint 50 50 50 50 rectfill showpage)");
    for (const std::string options : {"level1", "level2"}) {
        const std::string program = translate(options, job);
        expectAlike(drawnByGhostscript(program), expected, options.c_str());
        expectAlike(drawnByUs(program), expected, options.c_str());
        // Orange keeps the amount that the job gives, while Warm has none and gets 1.
        EXPECT_PRED_FORMAT2(IsSubstring, "0 1 0.5 0 (Orange)0.8 1(Warm)fhc\n", program);
    }
}

// What the start-up files define, and what the device answers.
TEST(Translator, programsCanAskTheTranslator) {
    const struct {
        const char *job, *answer;
    } cases[] = {
        {"<< /ImageType 3 /DataDict << /BitsPerComponent 12 >> >> xlat_is_12bit_image =", "true\n"},
        {"<< /ImageType 1 /BitsPerComponent 8 /Decode [0 1 0] >> { xlat_get_image_decode_bpc } stopped = "
         "$error /errorname get = $error /newerror false put",
         "true\nrangecheck\n"},
        {"[ /DeviceN [ /A /B ] /DeviceCMYK { 0 0 } ] xlat_patterncolorspace count =", "0\n"},
        {"[ /Indexed [ /DeviceN [ /A /B ] /DeviceCMYK { 0 0 } ] 0 <0000> ] setcolorspace "
         "[ /Indexed /DeviceRGB 0 <ff0000> ] xlat_capture_duotone_alt_colour_space xlat_is_photoshop_duotone = "
         "null xlat_capture_duotone_alt_colour_space xlat_is_photoshop_duotone =",
         "true\nfalse\n"},
        {"/half 0.5 def { half mul } xlatsettransfer currenttransfer /half 0 def 1 exch exec =", "0.5\n"},
        {"xlatstuff begin 3 dict dup (%Key: (a b)) /F 3 -1 roll xlatOPIstring /F get = (Key: 1 2) xlatcvarray length =",
         "a b\n2\n"},
        {"/Own << /FontType 3 /FontMatrix matrix /FontBBox [0 0 1 1] /Encoding [/a] /BuildGlyph {} >> definefont "
         "/FontName get =",
         "Own\n"},
    };
    for (const auto& [job, answer] : cases) {
        // A new interpreter for each case, since the jobs define names and change the graphics
        // state. No device is set here.
        PsInstance instance("", "%lib%xlatinit.ps");
        instance.runJob(std::string(job) + "\n");
        EXPECT_EQ(instance.takeOutput(), answer) << job;
    }
}

// The page model's adapter registers profiles, and names them in the spaces that stand for them.
TEST(TranslatorComments, holdProfilesWhenAsked) {
    PsInstance instance("", "%lib%xlatinit.ps");
    // `feed` leaves the job open, so that the profile is registered with the device while it is in
    // use; `runJob` then carries on with the same device.
    instance.feed("<< /OutputDevice (xlat;level3;profiles;filename=%diz%out.ps) >> setpagedevice\n");
    const std::vector<uint8_t> bytes(51, 0xAB);
    // The -1 is replaced by the number that the device gives to the profile, and the job names it
    // by this number.
    rip::icc_registration profile{bytes.data(), int32_t(bytes.size()), 3, -1};
    ASSERT_FALSE(failed(rip::dev_ask<rip::control::icc_register>(instance.context, profile)));
    instance.runJob("[/CIEBasedABC << /WhitePoint [0.95 1 1.09] /ICCIndex " + std::to_string(profile.index) +
                    " >>] setcolorspace 0 0 9 9 rectfill showpage\n");
    const std::string program = instance.readFile("%diz%out.ps");
    // The 51 bytes do not fill their lines of hexadecimal digits evenly. The end of the text shows
    // that the rest has been written as well.
    EXPECT_PRED_FORMAT2(IsSubstring, "AB\n% ABAB\n%%EndICCProfile\n", program);
    EXPECT_PRED_FORMAT2(IsSubstring, " iccscs\n%%EndSetColorSpace\n", program);
    EXPECT_EQ(runOn(program, ghostscript + "-sDEVICE=nullpage $F"), "");
}

// A fill, a palette, an image and a shading, each a quarter of the page and 0.3 in a profile's gray.
std::string pdfInGrayProfile(const std::string& profile) {
    // The pieces that hold data follow as objects 5 to 7, so their numbers are fixed by the order
    // of the calls below. The palette's entry 4c is 76 of 255, as near to 0.3 as a byte comes to
    // it from below.
    std::string pdf = R"(%PDF-1.4
        1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj
        2 0 obj << /Type /Pages /Count 1 /Kids [3 0 R] >> endobj
        3 0 obj << /Type /Page /Parent 2 0 R /MediaBox [0 0 100 100] /Contents 5 0 R /Resources <<
            /ColorSpace << /A 4 0 R /B [/Indexed 4 0 R 0 <4c>] >> /XObject << /I 7 0 R >>
            /Shading << /S << /ShadingType 2 /ColorSpace 4 0 R /Coords [0 0 100 0]
                              /Function << /FunctionType 2 /Domain [0 1] /N 1 /C0 [0.3] /C1 [0.31] >> >> >> >> >> endobj
        4 0 obj [/ICCBased 6 0 R] endobj
    )";
    const auto addStream = [&pdf](const std::string& head, const std::string& data) {
        // The head is an open dictionary, which gets its length and its end here. The length is
        // counted from the data, so binary profiles may be passed.
        pdf += head + " /Length " + std::to_string(data.size()) + " >> stream\n" + data + "\nendstream endobj\n";
    };
    addStream("5 0 obj <<", "/A cs 0.3 sc 0 0 50 50 re f /B cs 0 sc 50 0 50 50 re f "
                            "q 50 0 0 50 0 50 cm /I Do Q 50 50 50 50 re W n /S sh");
    addStream("6 0 obj << /N 1", profile);
    // The letter L is the byte 76, the same gray as in the palette.
    addStream("7 0 obj << /Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace 4 0 R", "L");
    return runOn(pdf + "trailer << /Root 1 0 R /Size 8 >>\n", "qpdf --no-warn $F -");
}

TEST(Translator, profilesOfAPDFBecomeCIEBasedSpaces) {
    // Its grays are linear, and so much lighter than the alternate space's.
    const std::string pdf = pdfInGrayProfile(platform::read_bytes("/usr/share/color/icc/ghostscript/ps_gray.icc"));
    for (const std::string options : {"level3;profiles", "level3;noicc"}) {
        const std::string program = translate(options, jobOfPDF(pdf));
        const Pages pages = drawnByUs(program);
        ASSERT_EQ(pages.size(), 1U);
        const bool managed = has(options, "profiles");
        // The pixels lie in the middle of the four quarters: 2525 is row 25, column 25. A gray of
        // 0.3 is 77 when it is taken as it stands, and 120 separates this from the lighter one of
        // the profile. All four must fall on the same side, so none of the ways to paint may
        // forget the profile.
        EXPECT_TRUE(std::ranges::all_of(std::array{2525, 2575, 7525, 7575}, [&](size_t pixel) {
            return (uint8_t(pages[0][3 * pixel]) > 120) == managed;
        })) << options;
        EXPECT_EQ(countOf(program, "%%BeginICCProfile"), managed);
        EXPECT_EQ(runOn(program, ghostscript + "-sDEVICE=nullpage $F"), "");
    }
}

// Such text lies behind scanned pages. The pattern that happens to be the colour could be one that text can't have.
TEST(Translator, invisibleTextIsKeptWhereItIsWanted) {
    // Mode 3 neither fills nor strokes. The rectangle behind the text uses the same pattern, so
    // the colour still has to be right after text that was left out.
    const std::string content = "/Pattern cs /P scn BT /F 20 Tf 3 Tr 10 40 Td (found) Tj ET 0 0 10 10 re f";
    const std::string pdf =
        PdfText(onePage(content,
                        "/Font <</F <</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>>> /Pattern <</P <<"
                        "/PatternType 2 /Shading <</ShadingType 2 /ColorSpace /DeviceGray /Coords [0 0 100 0] "
                        "/Function <</FunctionType 2 /Domain [0 1] /N 1>>>>>>>>",
                        "/MediaBox [0 0 100 100]"))
            .withTable();
    for (const bool wanted : {false, true}) {
        const std::string program = translate(wanted ? "invisibletext" : "level3", jobOfPDF(pdf));
        // This device writes the text that it finds, including what can't be seen.
        EXPECT_EQ(has(runOn(program, ghostscript + "-sDEVICE=txtwrite -o - $F"), "found"), wanted);
        expectAlike(drawnByGhostscript(program), drawnByGhostscript(pdf), "invisible text");
    }
}

TEST(TranslatorComments, proxiesKeepTheirOPIComments) {
    // The lines of the comments start at the margin even within the literal, as they would not be
    // recognised further in. The first proxy uses the older form of comments, the second the newer
    // one, and each form has its own way to end.
    const std::string job = R"(/proxy { 1 1 8 matrix {<80>} image } def 50 50 scale
%ALDImageFileName: first picture.tif
%ALDImageDimensions: 100 200
%ALDImageCropRect: 0 0 100 200
%ALDImagePosition: 0 0 0 50 50 50 50 0
%%BeginObject: image
proxy
%%EndObject
%%ImageFileName: (second.tif)
%%ImageDimensions: 10 20
%%BeginIncludedImage
%%IncludedImageQuality: 2
proxy
%%EndIncludedImage
showpage)";
    // Everything before the first page is skipped, because the prolog may contain the same words.
    // Only names, quality, brackets and the images themselves remain, so the order can be
    // compared.
    EXPECT_EQ(runOn(translate("level2;opi", job),
                    "sed -n '/^%%Page:/,$p' $F | grep -o '^img$\\|^%*.*\\(Name\\|Quality\\): .*\\|"
                    "^%%[A-Za-z]*\\(OPI\\|Object\\|dImage\\)\\b'"),
              "%ALDImageFileName: first picture.tif\n%%BeginObject\nimg\n%%EndObject\n%%BeginOPI\n"
              "%%ImageFileName: (second.tif)\n%%BeginIncludedImage\n"
              "%%IncludedImageQuality: 2\nimg\n%%EndIncludedImage\n%%EndOPI\n");
    EXPECT_PRED_FORMAT2(IsNotSubstring, "picture.tif", translate("level2", job));
}

TEST(TranslatorComments, proxiesMayStandInsideOthers) {
    // The object called note belongs to no picture, so its end must not close the outer proxy. The
    // newer comments have an included image with nothing in it, and the mark after them belongs to
    // the outer picture again.
    const std::string job = R"(/proxy { 1 1 8 matrix {<80>} image } def 50 50 scale
%ALDImageFileName: outer.tif
%%BeginObject: image
%%BeginObject: note
%%EndObject
%ALDImageFileName: inner.tif
%%BeginObject: image
proxy
%%EndObject
%%ImageFileName: (second.tif)
%%BeginIncludedImage
%%EndIncludedImage
proxy
%%EndObject
%%EndObject
showpage)";
    const auto comments = [](const std::string& program) {
        return runOn(program,
                     "sed -n '/^%%Page:/,$p' $F | grep -o '^img$\\|[a-z]*\\.tif\\|^%%End\\(Object\\|OPI\\)' | xargs");
    };
    EXPECT_EQ(comments(translate("level2;opi", job)),
              "outer.tif inner.tif img %%EndObject second.tif %%EndOPI img %%EndObject\n");
    // Switched off, only the two images are left. Switching off and on again has to lead back to
    // the full output, as the last comparison checks.
    EXPECT_EQ(comments(translate("level2;opi", "xlatstuff begin xlatstopOPI end " + job)), "img img\n");
    EXPECT_EQ(comments(translate("level2;opi", "xlatstuff begin xlatstopOPI xlatstartOPI end " + job)),
              comments(translate("level2;opi", job)));
}

TEST(TranslatorComments, programsCanWriteOPICommentsThemselves) {
    // The corners run from 30 to 90, and the red square begins at 7.2 and is 14.4 wide: a factor
    // of 0.24 both times. The black square comes after the matrix has been restored, so it has its
    // plain size of 9 points.
    const std::string program = translate("level2;opi", R"(
        xlatstuff begin /OPI1.3 xlat_push_opi_state () xlatOPIendobject end
        mark (BeginOPI: 2.0) drunemitascomment mark (x.tif) /ImageFileName drunemitopi2comment
        mark [ /monochrome 1 (Black) 0.5 ] [ 30 30 30 90 90 90 90 30 ] drunsetupopi2ctm
        1 0 0 setrgbcolor 0 0 100 100 rectfill drunrestoreopi2ctm 0 setgray 0 0 9 9 rectfill showpage)");
    EXPECT_EQ(runOn(program, "grep -o '^%%[A-Za-z]*\\(OPI\\|Object\\|dImage\\|leName\\)\\b' $F | xargs"),
              "%%EndObject %%BeginOPI %%ImageFileName %%BeginIncludedImage %%EndIncludedImage %%EndOPI\n");
    expectAlike(drawnByGhostscript(program),
                drawnByUs("1 0 0 setrgbcolor 7.2 7.2 14.4 14.4 rectfill 0 setgray 0 0 9 9 rectfill showpage"),
                "Ghostscript");
}

TEST(TranslatorComments, formsOfAPdfNameTheirPicturesAndInks) {
    // The form is 2 by 1 and its matrix halves the width, which makes a unit square. The page then
    // scales it to 30 by 10 and moves it by 5, so the red rectangle is known beforehand.
    const std::string form =
        stream("/Subtype /Form /BBox [0 0 2 1] /Matrix [.5 0 0 1 0 0] /OPI << /2.0 << /Version 2.0 "
               "/F (pic.tif) /Inks [/monochrome (Gold) .5 (Sky) 1] >> >>",
               "1 0 0 rg 0 0 2 1 re f");
    const std::string program =
        translate("level3;opi", jobOfPDF(PdfText(onePage("30 0 0 10 5 0 cm /A Do", "/XObject << /A 5 0 R >>",
                                                         "/MediaBox [0 0 100 100]", {form}))
                                             .withTable()));
    // The number after `monochrome` counts the inks that follow, and .5 is written out as 0.5.
    EXPECT_PRED_FORMAT2(IsSubstring, "%%ImageFileName: (pic.tif)\n%%ImageInks: monochrome 2 (Gold) 0.5 (Sky) 1\n",
                        program);
    // A server paints a gray picture with this procedure.
    EXPECT_PRED_FORMAT2(IsSubstring, "[/Indexed [ /DeviceN [ (Gold) (Sky) ]", program);
    expectAlike(drawnByGhostscript(program), drawnByUs("1 0 0 setrgbcolor 5 0 30 10 rectfill showpage"), "the form");
}

TEST(Translator, aJobMayWriteEPSFilesThatItsPagesInclude) {
    // Of the path that the job gives only the last part is used, below the directory from the
    // options, and its blank is kept. The page includes the file with the matrix that held at
    // `xlatepsfile`, half size and moved by 20.
    Translation job("xlat;level2;epsdir=%diz%own", R"(gsave 20 20 translate .5 .5 scale (folder/in ner.eps) xlatepsfile
        0 0 1 setrgbcolor 0 0 50 50 rectfill showpage xlatendepsfile grestore 0 0 9 9 rectfill showpage)");
    EXPECT_PRED_FORMAT2(IsSubstring, "\n(%diz%own/in ner.eps)[0.5 0 0 0.5 20 20 ]eps\n", job.text());
    const std::string included = job.text("own/in ner.eps");
    EXPECT_TRUE(included.starts_with("%!PS-Adobe-3.0 EPSF-3.0\n"));
    EXPECT_PRED_FORMAT2(IsSubstring, "\n%%BoundingBox: 0 0 50 50", included);
    // On its own the file has the coordinates in which the job drew it, from 0 to 50, without the
    // page's scale.
    expectAlike(drawnByGhostscript(included), drawnByUs("0 0 1 setrgbcolor 0 0 50 50 rectfill showpage"), "alone");
}

TEST(Translator, namesOfAJobNeverBecomeCode) {
    // The name holds parentheses, line ends, a percent sign and operators, so it ends a string, a
    // comment or a name wherever it is written without care. The names `end` and `load` are plain,
    // but mean something as soon as they are run. The inks, the font and the glyph all bear such
    // names.
    const std::string job = R"(/evil (a\) (hacked) print quit \(\nquit\r%) cvn def
        [ /Separation evil /DeviceCMYK { dup dup 0 } ] setcolorspace 0 0 9 9 rectfill
        [ /DeviceN [ evil /Cyan ] /DeviceCMYK { 0 0 } ] setcolorspace 0 0 9 9 rectfill
        [ /end /fcc /Gold ] { [ /Separation 3 -1 roll /DeviceCMYK { dup dup 0 } ] setcolorspace 0 0 9 9 rectfill } forall
        /Courier findfont dup length dict copy dup /FID undef dup /FontName evil put
        evil exch definefont 9 scalefont setfont 9 9 moveto (a\)\\) show
        evil << /FontType 3 /FontMatrix matrix /FontBBox [0 0 1 1] /Encoding [ evil ]
                /BuildGlyph { pop pop 1 0 0 0 1 1 setcachedevice 0 0 1 1 rectfill } >> definefont setfont <00> show
        showpage)";
    for (const std::string device :
         {"xlat;level1;allfonts", "xlat;level3;type42;streamable;injectioncallback=0x1", "xlatsep"}) {
        const char* inks = device == "xlatsep" ? "/Separations true /SeparationColorNames [/end /load /Gold]" : "";
        const std::string program = Translation(device, job, inks).text();
        // The figures are printed from the top: three dictionaries and no operands. A name that
        // was run would print something, end the program before this line or disturb one of the
        // stacks.
        EXPECT_EQ(runOn(program + "count countdictstack = =", ghostscript + "-sDEVICE=nullpage $F"), "3\n0\n")
            << device;
    }
}

} // namespace
