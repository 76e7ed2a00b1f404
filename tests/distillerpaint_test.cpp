// Colours and images of PostScript jobs in the distiller's PDF files.
#include "distilled.h"
#include "pdftext.h"
#include "platform/testhost.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <ctime>
#include <vector>

namespace {

// One row of the tables that check() runs: parameters and a job go in, and the other members say
// what must come out. The tables fill the members by position, so their order can't change without
// changing the rows.
struct Case {
    std::string parameters, job;
    // It has one letter for a point, from left to right: "YG.." is a yellow and a green point and
    // then two white ones, and # is black. An empty string skips this check alone; messages,
    // complaints and parts are still looked at.
    std::string picture;                 // of a page of 4 x 1 points; empty: it isn't looked at
    // Each of these strings must occur at least once, with exactly the spacing given here. The
    // default lets a row stop after its picture.
    std::vector<std::string> parts = {}; // of the file's objects
};

// "width height bits decode data row" paints an image over the page; "box" fills it.
const std::string prologue = R"(
    << /PageSize [4 1] >> setpagedevice
    /box { 0 0 4 1 rectfill } def
    /samples { 8 dict begin [/DataSource /Decode /BitsPerComponent /Height /Width] { exch def } forall
               /ImageType 1 def /ImageMatrix [Width 4 div 0 0 Height neg 0 Height] def currentdict end } def
    /row { samples image } def
    /rgb { /DeviceRGB setcolorspace [0 1 0 1 0 1] } def
    /noise { 1 string dup 0 rand -16 bitshift 255 and put } def
    /ramp << /FunctionType 2 /Domain [0 1] /N 1 /C0 [1 0 0] /C1 [1 0 0] >> def
    /sRGB [/CIEBasedABC << /DecodeLMN [{dup 0.04 le {12.92 div} {0.055 add 1.055 div 2.4 exp} ifelse} dup dup]
           /MatrixLMN [0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 0.0722 0.9505]
           /WhitePoint [0.9505 1 1.089] >>] def
)";

// Jobs leave showpage to this function and can use what the prologue defines. The word is added on
// the line where the job ends, so a job that reads samples from its own file must close them
// itself, with a > or by reading exactly as many as there are. Otherwise showpage would be taken
// for data.
PDFFile page(const std::string& job, const std::string& parameters) {
    return distil(prologue + job + " showpage", parameters);
}

// The trace gives the parameters and the job with a failure. Without it the report would name just
// a line of this function, which is the same for all rows of all tables.
void check(const std::vector<Case>& cases) {
    for (const Case& c : cases) {
        SCOPED_TRACE(c.parameters + " " + c.job);
        const PDFFile file = page(c.job, c.parameters);
        // ASSERT leaves check() at the first job that reports an error, so the later rows of that
        // table don't run. The two checks after it use EXPECT, so a wrong picture doesn't hide a
        // missing part.
        ASSERT_EQ(countOf(file.messages, "Error"), 0) << file.messages;
        EXPECT_EQ(file.complaints(), "");
        if (!c.picture.empty()) {
            EXPECT_EQ(file.picture(), c.picture);
        }
        // Parts are searched in the file's bytes and in its text joined together, so it doesn't
        // matter which of the two shows them. The text is left out where a row has no parts.
        const std::string text = c.parts.empty() ? "" : file.text();
        for (const std::string& part : c.parts)
            EXPECT_GT(countOf(file.bytes + text, part), 0) << part;
    }
}

// Takes the name without its ending: filter("LZW") asks for /LZWEncode. Automatic choice has to be
// off, as the distiller would otherwise be free to pick another filter than the one named. The
// space at the end lets callers append further parameters.
std::string filter(const std::string& name) {
    return "/EncodeColorImages true /AutoFilterColorImages false /InlineImageThreshold 0 /ColorImageFilter /" + name +
           "Encode ";
}
const std::string flate = filter("Flate");

// The columns of Poppler's list that tell size, colour, components, bits and encoding.
std::string imagesOf(const PDFFile& file) {
    // The first two lines of the list are its headings, hence NR > 2. Each image becomes one entry
    // that ends in a semicolon, such as "64 64 gray 1 1 image;" for 64 x 64 samples of one bit. A
    // mask has "-" for its colour, and DCT data says "jpeg" where others say "image".
    return file.run(R"(pdfimages -list "$F" | awk 'NR > 2 { printf "%s %s %s %s %s %s;", $4, $5, $6, $7, $8, $9 }')");
}

// Rows without setcolor show the colour that a space starts with: full tint for Separation, so { 1
// exch sub 1 1 } gives 0 1 1, cyan, and zero for CIEBasedA, which is black here. A tint transform
// that PDF's calculator can express, such as { 0 }, must stay a function of type 4. One that uses
// def can't be, and becomes a table of type 0.
TEST(DistillerPaint, coloursKeepTheirSpaces) {
    // The saturated red is given as L 53.2, a 80.1, b 67.2. (53.2 + 16) / 116 is 0.597; adding
    // 80.1 / 500 and subtracting 67.2 / 200 gives 0.757 and 0.261. Their cubes, times the white
    // point, are about 0.412, 0.212 and 0.019, the red column of the matrix in sRGB. In the
    // duotone rows blue is found in the alternate palette alone, as the tint transform { 0 } would
    // make yellow of two full inks.
    check({
        {"", "[/Separation /Sky /DeviceRGB { 1 exch sub 1 1 }] setcolorspace box", "CCCC", {"/Separation /Sky"}},
        {"",
         "[/DeviceN [/A /B] /DeviceRGB { /b exch def /a exch def a b 0 }] setcolorspace 1 1 setcolor box",
         "YYYY",
         {"/DeviceN [ /A /B ]", "/FunctionType 0"}},
        {"/CompatibilityLevel 1.6",
         "/sky [/Separation /Sky /DeviceRGB { 1 exch sub 1 1 }] def [/DeviceN [/Sky /Red] /DeviceRGB { pop 1 exch sub "
         "1 1 }"
         "<< /Subtype /NChannel /Colorants << /Sky sky >> /Process << /ColorSpace /DeviceRGB /Components [/Red] >>"
         "/MixingHints << /Solidities << /Sky 0.5 >> /DotGain << /Sky ramp >> >> >>] setcolorspace 1 0 setcolor box",
         "CCCC",
         {"/Subtype /NChannel", "/Colorants << /Sky", "/Components [ /Red ]", "/Solidities << /Sky 0.5", "/DotGain"}},
        // What the job's comments say of an ink joins the attributes.
        {"",
         "\n%%RGBCustomColor: 0 1 1 (Sky)\n%%+ 1 0 0 (Fire) 0\n"
         "[/DeviceN [/Fire /Red] /DeviceRGB { pop 1 exch sub dup 1 3 1 roll }] setcolorspace 1 0 setcolor box",
         "RRRR",
         {"<< /Colorants << /Fire"}},
        {"", "[/Indexed /DeviceRGB 1 { dup 0 }] setcolorspace 1 setcolor box", "YYYY", {"/Indexed"}},
        {"", "0 0 0 0 (Clear) findcmykcustomcolor 1 setcustomcolor box", "....", {"/Separation /Clear"}},
        {"", "sRGB setcolorspace 0 0 1 setcolor box", "BBBB", {"/ICCBased"}},
        {"", "[/DeviceN [/A /B] /DeviceRGB { 0 }] setcolorspace 1 0 setcolor box", "RRRR", {"/FunctionType 4"}},
        {"",
         "[/CIEBasedA << /DecodeA { 2.2 exp } /MatrixA [0.9 1 0.8] /WhitePoint [0.9 1 0.8] >>] setcolorspace box",
         "####",
         {"/CalGray", "/Gamma 2.2"}},
        {"",
         "[/CIEBasedABC << /WhitePoint [0.95 1 1.09] /MatrixABC [0.41 0.21 0.02 0.36 0.72 0.12 0.18 0.07 0.95]"
         "/DecodeABC [{ 2.2 exp } dup dup] >>] setcolorspace 1 0 0 setcolor box",
         "RRRR",
         {"/CalRGB << /Gamma [ 2.2 2.2 2.2 ]"}},
        // Green is where red and blue meet, which only a profile with a table can say.
        {"",
         "[/CIEBasedDEF sRGB 1 get dup /Table [2 2 2 [<000000 000000 000000 000000> <000000 00FF00 000000 00FF00>]] put"
         "] setcolorspace 1 0 1 setcolor box",
         "GGGG"},
        // Readers would take the lowest components for black, which are light in these spaces, and darken all others.
        {"",
         "[/CIEBasedABC sRGB 1 get dup length 2 add dict copy dup /RangeABC [0 1 -0.5 0.5 -0.5 0.5] put "
         "dup /MatrixABC [1 1 1 0 -0.344 1.772 1.402 -0.714 0] put] setcolorspace 0.78 0 0 setcolor box",
         "....",
         {"/Lab"}},
        {flate,
         "[/CIEBasedA << /WhitePoint [0.9505 1 1.089] /MatrixA [0.9505 1 1.089] /RangeLMN [0 2 0 2 0 2] "
         "/DecodeA { 1 exch sub 2.2 exp } >>] setcolorspace 4 1 8 [0 1] <38383838> row",
         "....",
         {"/Lab"}},
        {flate,
         "/PSDuotoneList [(Black) (Red)] def /inks [/DeviceN PSDuotoneList /DeviceRGB { 0 }] def "
         "/PhotoshopDuotoneAltColorSpace [/Indexed /DeviceRGB 1 <00FFFF 0000FF>] def "
         "/PhotoshopDuotoneColorSpace [/Indexed inks 1 <0000 FFFF>] def "
         "PhotoshopDuotoneColorSpace setcolorspace 4 1 8 [0 255] <01010101> row",
         "BBBB",
         {"/Black /Red /None /None /None"}},
        // The same for samples that are inks. A tone between two steps takes the colour of the nearest.
        {flate,
         "/PSDuotoneList [(Black) (Red)] def /inks [/DeviceN PSDuotoneList /DeviceRGB { 0 }] def "
         "/PhotoshopDuotoneAltColorSpace [/Indexed /DeviceRGB 1 <00FFFF 0000FF>] def "
         "/PhotoshopDuotoneColorSpace [/Indexed inks 1 <0000 FFFF>] def "
         "inks setcolorspace 4 1 8 [0 1 0 1] <FFFF F0F0 FFFF F0F0> row",
         "BBBB",
         {"/Black /Red /None /None /None"}},
        {"",
         "/DefaultRGB sRGB /ColorSpace defineresource pop << /UseCIEColor true >> setpagedevice 0 0 1 setrgbcolor box",
         "BBBB",
         {"/ICCBased"}},
        {"",
         "/DefaultRGB sRGB /ColorSpace defineresource pop << /UseCIEColor true >> setpagedevice "
         "[/Separation /Sea /DeviceRGB { 0 exch 0 exch }] setcolorspace 1 setcolor box",
         "BBBB",
         {"/Separation", "/ICCBased"}},
        {"",
         "/DefaultRGB sRGB /ColorSpace defineresource pop << /UseCIEColor true >> setpagedevice "
         "[/Indexed /DeviceRGB 1 <FF00000000FF>] setcolorspace 1 setcolor box",
         "BBBB",
         {"/Indexed", "/ICCBased"}},
        {"/ColorConversionStrategy /UseDeviceDependentColor", "sRGB setcolorspace 0 0 0 setcolor box", "####"},
        // This is the most saturated red that the device has.
        {"/ColorConversionStrategy /UseDeviceDependentColor",
         "[/CIEBasedABC << /RangeABC [0 100 -128 127 -128 127] /WhitePoint [0.9505 1 1.089] "
         "/DecodeABC [{16 add 116 div} {500 div} {200 div}] /MatrixABC [1 1 1 1 0 0 0 0 -1] "
         "/DecodeLMN [{3 exp 0.9505 mul} {3 exp} {3 exp 1.089 mul}] >>] setcolorspace 53.2 80.1 67.2 setcolor box",
         "RRRR",
         {"1 0 0 rg"}},
        {"/ColorConversionStrategy /UseDeviceIndependentColor", "1 1 1 setrgbcolor box", "...."},
    });
}

// "run" makes a procedure one that only the interpreter can run. Each "cell" fills the next point of the page.
TEST(DistillerPaint, proceduresMeanWhatTheyDidWhenTheyWereSet) {
    // The trick of "run" is to turn a number into a string and back, for which PDF's calculator
    // functions have no operators. "spot" defines red before it sets the space, so the tint
    // transform depends on a variable that a later call changes. "others" sets a further space
    // twenty times between two uses of the first one.
    const std::string names = R"(
        /run { 20 string cvs cvr } def /cell { 0 0 1 1 rectfill 1 0 translate } def
        /spot { /red exch def [/Separation 3 -1 roll /DeviceRGB /tint load] setcolorspace } def
        /others { 20 { [/Separation /Other /DeviceGray {}] setcolorspace } repeat } def )";
    // With a tint transform that returns red 1 0, red 1 means yellow and red 0 green. The third
    // cell is painted after grestore has brought back the space of /A, while red is still 0 from
    // /B. It must be yellow all the same, which gives YGYG. The translate after grestore steps
    // over the cell of /B, because grestore also undoes that cell's own step.
    const std::string spots = "/A 1 spot cell gsave /B 0 spot cell others grestore 1 0 translate cell "
                              "/A 0 spot cell";
    // The highest index is 0, so this palette has a single colour, and it comes from the value
    // that red has when the space is set. The row uses the same text twice, with red 1 and then 0,
    // and expects yellow and green.
    const std::string palette = "[/Indexed /DeviceRGB 0 { run pop red 1 0 }] setcolorspace cell ";
    // With k 0 the decoding makes black of the component 1, with k 1 it leaves white. The text of
    // both spaces is the same, so a space that was recognised by its text alone would give four
    // black points. Each use fills two cells.
    const std::string gray = "[/CIEBasedA << /DecodeA { k mul } /WhitePoint [0.9505 1 1.089] /MatrixA [0.9505 1 1.089] "
                             "/RangeLMN [0 2 0 2 0 2] >>] setcolorspace 1 setcolor cell cell ";
    // In these rows the transfer function is applied to the colours, so the page shows which k it
    // was called with. The curve set while k is 0 turns white into black. It must still do so
    // after grestore, when k is 1, and becomes harmless only once it is loaded and set again: #.#.
    // in all.
    const std::string apply = "/TransferFunctionInfo /Apply";
    // The last row has 20 inks. A table with just two steps for each would need 2 to the power of
    // 20, over a million, entries, and the procedure calls a name of the job's own, so it can't be
    // a calculator function either. The 19 additions sum 20 full tints, which is cut to 1, and
    // "none" gives 0 twice: red.
    check({
        {"", names + "/tint { pop red 1 0 } def " + spots, "YGYG"},
        {"", names + "/tint { run pop red 1 0 } def " + spots, "YGYG"},
        {"", names + "/red 1 def " + palette + "/red 0 def " + palette, "YG.."},
        {"", names + "/k 0 def " + gray + "/k 1 def " + gray, "##.."},
        {apply,
         names + "/curve { run k mul } def 1 setgray /k 0 def /curve load settransfer cell gsave /k 1 def "
                 "{ k mul } settransfer cell grestore 1 0 translate cell /curve load settransfer cell",
         "#.#."},
        {apply,
         names + "/curve { k mul } def 1 setgray [0 1] { /k exch def /curve load settransfer cell } forall "
                 "0 setgray cell",
         "#.#."},
        {apply,
         "{ 1 exch sub } settransfer 40 10 { add 2 div } setscreen "
         "<< /PreserveHalftoneInfo true >> setdistillerparams 1 setgray box",
         "####",
         {"/HalftoneType 1"}},
        // No table could hold this tint transform, so the alternate space takes its place.
        {"",
         "/none 0 def [/DeviceN [1 1 20 { 2 string cvs } for] /DeviceRGB [19 { /add cvx } repeat /none cvx dup] cvx] "
         "setcolorspace box",
         "RRRR"},
    });
}

TEST(DistillerPaint, patternsAndShadingsAreKept) {
    // The dictionary is left open on purpose of its use: a row appends the paint type and the
    // procedure and then closes it. Cells are two points wide, so the page shows two of them.
    const std::string tile = "<< /PatternType 1 /TilingType 1 /BBox [0 0 2 1] /XStep 2 /YStep 1 /PaintType ";
    // Components run from 0 to 2 here and are halved by the decoding, so 2 0 0 is full red. The
    // spaces of PDF that are calibrated for RGB take components from 0 to 1, so values in shadings
    // have to be scaled along with the space.
    const std::string twice = "/ColorSpace [/CIEBasedABC << /RangeABC [0 2 0 2 0 2] /DecodeABC [{ 2 div } dup dup] "
                              "/MatrixABC [0.41 0.21 0.02 0.36 0.72 0.12 0.18 0.07 0.95] /WhitePoint [0.95 1 1.09] >>]";
    // The first number is the edge flag, and twelve points follow. They run round the patch from
    // -1 -1 by way of -1 2 and 5 2 to 5 -1, so it covers the whole page with a margin. The row
    // adds the four inner points that type 7 has, and then one value of the function for each
    // corner.
    const std::string patch = "0 -1 -1 -1 0 -1 1 -1 2 1 2 3 2 5 2 5 1 5 0 5 -1 3 -1 1 -1 ";
    // The lattice has two rows of two vertices with five bytes each: x, y and three components. In
    // 00 00 FF 00 00 the Decode array makes x 0, y 0 and red 2, which is full red in a space that
    // goes to 2. In the row with paint type 2, the numbers 1 0 0 before the dictionary are the
    // colour that setpattern gives to the cells.
    check({
        {"",
         tile + "1 /PaintProc { pop 0 1 0 setrgbcolor 0 0 2 1 rectfill } >> matrix makepattern setpattern box",
         "GGGG",
         {"/PatternType 1"}},
        {"",
         "1 0 0 setrgbcolor 1 0 0 " + tile +
             "2 /PaintProc { pop 0 0 2 1 rectfill } >> matrix makepattern setpattern box",
         "RRRR",
         {"/PaintType 2"}},
        {"",
         "<< /ShadingType 2 /ColorSpace /DeviceRGB /Coords [-1 0 5 0] /Function ramp >> shfill",
         "RRRR",
         {"/ShadingType 2"}},
        // Components from 0 to 2 become shares of their range, in functions and in packed vertices.
        {"",
         "<< /ShadingType 2 " + twice +
             " /Coords [0 0 4 0] /Function "
             "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [2 0 0] /C1 [2 0 0] >> >> shfill",
         "RRRR"},
        // A shading may run backwards through its function, but the function's domain may not.
        {"",
         "<< /ShadingType 2 /Domain [1 0] " + twice +
             " /Coords [0 0 4 0] /Function "
             "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [2 0 0] /C1 [2 0 0] >> >> shfill",
         "RRRR"},
        {"",
         "<< /ShadingType 5 /VerticesPerRow 2 " + twice +
             " /BitsPerCoordinate 8 /BitsPerComponent 8 "
             "/Decode [0 4 0 1 0 2 0 2 0 2] /DataSource <0000FF0000 FF00FF0000 00FFFF0000 FFFFFF0000> >> shfill",
         "RRRR",
         {"/VerticesPerRow 2"}},
        {"",
         "<< /ShadingType 7 /ColorSpace /DeviceRGB /Function ramp /DataSource [" + patch +
             "1 0 1 1 3 1 3 0  0 0 1 1] >> shfill",
         "RRRR",
         {"/ShadingType 7"}},
    });
}

// The shading runs from x 1 to x 2 and isn't extended, so it covers the right half of a cell that
// is two points wide. In a cell without colours of its own its grays don't count: where it paints,
// the red of setpattern must appear, and the left half has to stay blank.
TEST(DistillerPaint, uncolouredCellsTakeTheShapesOfTheirShadings) {
    const PDFFile file = page(R"(1 0 0 setrgbcolor 1 0 0
        << /PatternType 1 /PaintType 2 /TilingType 1 /BBox [0 0 2 1] /XStep 2 /YStep 1 /PaintProc {
            pop << /ShadingType 2 /ColorSpace /DeviceGray /Coords [1 0 2 0]
                   /Function << /FunctionType 2 /Domain [0 1] /N 1 >> >> shfill
        } >> matrix makepattern setpattern box)",
                              "");
    // At 72 dots per inch a point is a pixel, so the page's four pixels are the last 12 bytes of
    // the output. They must be white, red, white, red. Reading the bytes rather than picture()'s
    // letters makes sure that the red is exactly 255 0 0, with no gray mixed in.
    EXPECT_EQ(file.run("gs -q -sDEVICE=ppmraw -r72 -o - $F | tail -c 12 | od -An -tu1"),
              " 255 255 255 255   0   0 255 255 255 255   0   0\n");
}

// The functions of a PDF file may be streams, and its tables span the ranges of Lab.
TEST(DistillerPaint, coloursOfAPDFThatIsRunAreKept) {
    // The text has no cross-reference table, and two of its streams give a length of 0, so qpdf
    // has to rebuild it before it can be run. The four points use /A, /B, /C and /D in turn. In
    // the palette, 88 E6 D5 spans the ranges of Lab: 0x88 of 255 is L 53.3, and E6 and D5 between
    // -100 and 100 are 80.4 and 67.1, which is red.
    const PDFFile source(R"(%PDF-1.4
        1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj
        2 0 obj << /Type /Pages /Count 1 /Kids [3 0 R] >> endobj
        3 0 obj << /Type /Page /Parent 2 0 R /MediaBox [0 0 4 1] /Contents 4 0 R /Resources <<
            /ColorSpace << /A [/Separation /One /DeviceRGB 5 0 R] /B [/DeviceN [/One /Two] /DeviceRGB 6 0 R]
                           /C [/Indexed 7 0 R 1 <ff8080 88e6d5>] >>
            /Shading << /D << /ShadingType 2 /Coords [0 0 4 0] /ColorSpace [/Separation /Three 7 0 R
                << /FunctionType 2 /N 1 /Domain [0 1] /C0 [100 0 0] /C1 [53.2 80 67] >>]
                /Function << /FunctionType 2 /N 1 /Domain [0 1] /C0 [1] /C1 [1] >> >> >> >> >> endobj
        4 0 obj << /Length 0 >> stream
        /A cs 1 scn 0 0 1 1 re f /B cs 0 1 scn 1 0 1 1 re f /C cs 1 sc 2 0 1 1 re f 3 0 1 1 re W n /D sh
        endstream endobj
        5 0 obj << /FunctionType 0 /Domain [0 1] /Range [0 1 0 1 0 1] /Size [2] /BitsPerSample 8
                   /Filter /ASCIIHexDecode /Length 13 >> stream
        ffffff ff0000>
        endstream endobj
        6 0 obj << /FunctionType 4 /Domain [0 1 0 1] /Range [0 1 0 1 0 1] /Length 0 >> stream
        { 0 }
        endstream endobj
        7 0 obj [/Lab << /WhitePoint [0.9505 1 1.089] >>] endobj
        trailer << /Root 1 0 R /Size 8 >>)");
    // This path differs from page(): the prologue isn't there, and the spaces reach the distiller
    // from the PDF interpreter and not as PostScript arrays written in the job.
    const PDFFile file = distil(jobOfPDF(source.run("qpdf --no-warn $F -")));
    EXPECT_EQ(file.messages, "");
    // /A takes the last entry of its table, ff0000. /B leaves 0 1 on the stack and adds 0, which
    // is green. /C and /D both end in the red of Lab.
    EXPECT_EQ(file.picture(), "RGRR");
}

TEST(DistillerPaint, renderingSettingsFollowTheParameters) {
    // This turns black into white where the function is applied, and leaves black where it is
    // removed. The job is the same in the first rows, so only the parameter can make the
    // difference.
    const std::string inverted = "{ 1 exch sub } settransfer 0 setgray box", halftones = "/PreserveHalftoneInfo true";
    // In the row with two inks, both tints are 0. Inverting red light makes the tint of /Cyan 1,
    // and the procedure then gives 1 1 0, yellow; inverting gray light does so with /Sky and gives
    // 0 1 1, cyan. The fourth point is an image and must agree with the third. A palette of PDF
    // ends at index 255, so the mesh with index 299 can't keep its space. Rows with an empty
    // picture are judged by their parts alone.
    check({
        {"/TransferFunctionInfo /Remove", inverted, "####"},
        {"/TransferFunctionInfo /Apply", inverted, "...."},
        {"/TransferFunctionInfo /Apply", "{ 1 exch sub } settransfer 4 1 8 [0 1] <00000000> row", "...."},
        {"/TransferFunctionInfo /Apply", // Cyan ink takes red light away, and other inks gray light.
         "[/DeviceN [/Cyan /Sky] /DeviceRGB { 1 exch sub 1 3 -1 roll 1 exch sub }] setcolorspace "
         "{ 1 exch sub } {} {} {} setcolortransfer 0 0 setcolor 0 0 2 1 rectfill {} {} {} { 1 exch sub } "
         "setcolortransfer 2 0 1 1 rectfill 3 0 translate 1 1 8 [0 1 0 1] <0000> row",
         "YYCC"},
        {"/TransferFunctionInfo /Apply", // The same pattern is a different one under each function.
         "/Pattern setcolorspace << /PatternType 2 /Shading << /ShadingType 2 /ColorSpace /DeviceGray "
         "/Coords [0 0 4 0] /Function << /FunctionType 2 /Domain [0 1] /C0 [0] /C1 [0] /N 1 >> >> >> matrix "
         "makepattern setcolor "
         "0 0 1 1 rectfill { 1 exch sub } settransfer 1 0 1 1 rectfill {} settransfer 2 0 2 1 rectfill",
         "#.##"},
        // An erased page has the colour that white has become, and is still no page of its own.
        {"/TransferFunctionInfo /Apply", "{ 1 exch sub } settransfer erasepage 0 setgray 1 0 2 1 rectfill", "#..#"},
        {"/TransferFunctionInfo /Remove", "{ 1 exch sub } settransfer erasepage 0 setgray 1 0 2 1 rectfill", ".##."},
        {"/TransferFunctionInfo /Apply", // PDF has no palette this large.
         "{ 1 exch sub } settransfer << /ShadingType 4 /ColorSpace [/Indexed /DeviceRGB 299 { pop 0 1 1 }] "
         "/DataSource [0 0 0 299  0 0 9 299  0 9 0 299] >> shfill",
         "RRRR"},
        {"/TransferFunctionInfo /Apply", // The colours of an Indexed mesh are in its palette.
         "{ 1 exch sub } settransfer << /ShadingType 4 /ColorSpace [/Indexed /DeviceRGB 0 <00FFFF>] "
         "/DataSource [0 0 0 0  0 9 0 0  0 0 9 0] >> shfill",
         "RRRR"},
        {"/TransferFunctionInfo /Apply /PreserveHalftoneInfo true", // The halftone's function replaces the other one.
         "<< /HalftoneType 1 /Frequency 60 /Angle 0 /SpotFunction { pop } /TransferFunction { dup mul } >> "
         "sethalftone " +
             inverted,
         "####",
         {"/TransferFunction"}},
        {"/TransferFunctionInfo /Preserve", inverted, "....", {"/TR"}},
        {"/TransferFunctionInfo /Preserve",
         "<< /HalftoneType 1 /Frequency 60 /Angle 0 /SpotFunction { pop } /TransferFunction { 1 exch sub } >> "
         "sethalftone 0 setgray box",
         "....",
         {"/TR"}},
        {"/TransferFunctionInfo /Preserve", // Red light goes through what the halftone says of cyan ink.
         "/screen { << /HalftoneType 1 /Frequency 60 /Angle 0 /SpotFunction { pop } /TransferFunction 11 -1 roll >> } "
         "def << /HalftoneType 5 /Cyan { pop 0 } screen /Default {} screen >> sethalftone 1 1 0 setrgbcolor box",
         "",
         {"/Identity /Identity /Identity ]"}},
        // The cells were made without the function that is in force where the form begins.
        {"/TransferFunctionInfo /Preserve",
         "/Pattern setcolorspace << /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 9 9] /XStep 9 /YStep 9 "
         "/PaintProc { pop 0 setgray 0 0 9 9 rectfill } >> matrix makepattern setcolor { 1 exch sub } settransfer "
         "<< /FormType 1 /BBox [0 0 99 99] /Matrix matrix /PaintProc { pop box } >> execform",
         "####",
         {"/TR2 /Default"}},
        {"/TransferFunctionInfo /Preserve", // Readers paint a shading with what is in force where the stream begins.
         "{ 1 exch sub } settransfer << /PatternType 2 /Shading << /ShadingType 2 /ColorSpace /DeviceGray "
         "/Coords [0 0 4 0] /Function << /FunctionType 2 /Domain [0 1] /N 1 >> >> >> matrix makepattern setpattern "
         "0 0 1 1 rectfill",
         "",
         {"0 R/ExtGState "}},
        {"/UCRandBGInfo /Preserve",
         "{ 2 div } setblackgeneration { 3 div } setundercolorremoval box",
         "",
         {"/BG", "/UCR"}},
        {halftones, "50 15 { dup mul exch dup mul add 1 exch sub } setscreen box", "", {"/SimpleDot", "/Frequency 50"}},
        {halftones, "box", "", {"/SpotFunction /Diamond"}},
        {halftones, "4 { 50 15 { 2 div mul } } repeat setcolorscreen box", "", {"/HalftoneType 5", "/FunctionType"}},
        {halftones,
         "<< /HalftoneType 3 /Width 2 /Height 1 /Thresholds <40C0> >> sethalftone box",
         "",
         {"/HalftoneType 6"}},
        {halftones,
         "<< /HalftoneType 10 /Xsquare 1 /Ysquare 2 /Thresholds (abcde) 0 () /SubFileDecode filter >> sethalftone box",
         "",
         {"/Ysquare 2", "abcde"}},
        {halftones, // the thresholds outlive the file that is left in the dictionary
         "<< /HalftoneType 16 /Width 2 /Height 1 /Thresholds (abcd) 0 () /SubFileDecode filter >> dup sethalftone "
         "/Thresholds null put (wxyz) 50 15 { pop } gsave setscreen box grestore box",
         "",
         {"/HalftoneType 16", "abcd"}},
    });
}

// Prologues of image programs call these.
TEST(DistillerPaint, proceduresAskAboutSpacesAndHandOverFunctions) {
    // The space has the range 0 to 2 and halves it, so its original range and the one it gets in
    // the file differ: [ 0 2 ] and [ 0 1 ]. The loop over 256 bytes stores at each place its own
    // index, which is a table that changes nothing and must come back as the name Identity. The
    // table <00ff> has two entries, hence the size [ 2 ].
    const PDFFile file = page(R"(
        /tone [/CIEBasedA << /RangeA [0 2] /DecodeA { 2 div } /WhitePoint [0.95 1 1] /MatrixA [0.95 1 1] >>] def
        tone dist_have_colour_space = tone /CIEBasedA dist_capture_cie tone dist_have_colour_space =
        tone dist_get_csa_input_range == tone dist_get_csa_orig_input_range == tone dist_was_csa_input_range_remapped =
        { 1 exch sub } dist_capture_halftone_transfer { pop } dist_capture_spot_function
        tone setcolorspace dist_capture_colour_space_now 0 setgray
        256 string 0 1 255 { 1 index exch dup put } for /TR distmakefunction = <00ff> /TR distmakefunction /Size get ==
        << /RenderingIntent /Saturation >> distsetcolorrendering /TR null <ff00> distsetfunction
        tone dist_set_image_colour_space dist_get_image_colour_space tone eq = 4 1 8 [0 2] <FFFFFFFF> row
        null dist_set_image_colour_space count =)",
                              "/TransferFunctionInfo /Preserve");
    // The order of the lines is that of the calls. The 0 at the end is the count of the operand
    // stack: the procedures must have taken their operands and left nothing beyond the results
    // that were printed.
    EXPECT_EQ(file.messages, "false\ntrue\n[ 0 1 ] \n[ 0 2 ] \ntrue\nIdentity\n[ 2 ] \ntrue\n0\n");
    // Exactly one of each is expected, so setting the same space by name and again for the image
    // must not write a second profile.
    for (const char* part : {"/RI /Saturation", "/TR ", "/ICCBased"})
        EXPECT_EQ(countOf(file.text(), part), 1) << part;
}

TEST(DistillerPaint, deviceColoursGetTheProfileOfThatName) {
    // A written file holds a profile for sRGB.
    const std::string source = page("sRGB setcolorspace box", "").run("qpdf --qdf --object-streams=disable $F -");
    // In an ICC profile the signature "acsp" stands at byte 36 of the header, so the profile
    // begins 36 bytes before it. It can be found like this because qpdf's QDF form leaves streams
    // uncompressed.
    const size_t start = source.find("acsp") - 36;
    std::string profile;
    for (const char byte : source.substr(start, source.find("endstream", start) - start)) {
        char digits[3];
        // The cast is needed where char is signed: a byte such as 0xF0 would otherwise be passed
        // as a negative number and print as fffffff0, of which the buffer would keep "ff". Three
        // chars hold two digits and the terminating zero.
        std::snprintf(digits, sizeof digits, "%02x", static_cast<unsigned char>(byte));
        profile += digits;
    }
    // The profile goes into the job as a hexadecimal string, which needs no escapes for brackets
    // or binary bytes. The file is called x.icc while the parameter gives a different name, so the
    // profile has to be found by what it says of itself. The file must be closed before
    // setdistillerparams asks for it.
    const std::string job = "(%ram%/icc_profiles/x.icc) (w) file dup <" + profile + "> writestring closefile " +
                            "<< /ColorConversionStrategy /UseDeviceIndependentColor /CalRGBProfile "
                            "(PostScript CIEBasedABC CSA Profile) >> setdistillerparams 0 0 1 setrgbcolor box";
    const PDFFile file = page(job, "");
    // Messages and picture are compared as one string, so that a warning makes the test fail and
    // is printed with the result.
    EXPECT_EQ(file.messages + file.picture(), "BBBB");
    EXPECT_EQ(countOf(file.text(), "/ICCBased"), 1);
}

TEST(DistillerPaint, dataKeepsItsFilterOnRequest) {
    // 64 x 64 samples of one bit are 512 bytes, the length of the string that is written. The
    // filter is closed before the file beneath it, since closing it writes what it still holds.
    // The image then reads data that is run-length encoded already, which is what could be kept.
    const std::string job = R"(
        /x (%ram%x) def x (w) file dup 0 /RunLengthEncode filter dup 512 string writestring closefile closefile
        64 64 1 [0 1] x (r) file /RunLengthDecode filter row)";
    const std::string parameters = "/InlineImageThreshold 0 /EncodeMonoImages true /MonoImageFilter /FlateEncode";
    // Without the setting the samples are decoded and encoded anew with Flate, so no trace of the
    // run-length filter may be left.
    EXPECT_EQ(countOf(page(job, parameters).bytes, "/RunLengthDecode"), 0);
    // This has to come after the first job and must have a name: a temporary would be gone at the
    // end of the line, before the second job runs.
    const platform::scoped_environment setting("VEXA_ALLOW_PREFERRED_FOR_MONO", "1");
    EXPECT_EQ(countOf(page(job, parameters).bytes, "/RunLengthDecode"), 1);
}

TEST(DistillerPaint, imagesLookTheSameWithEveryFilter) {
    // "rgb" sets the space and leaves its Decode array on the stack, where "row" expects it
    // between the bits and the data. The procedures return a few bytes at a time and are called
    // until the image is full: four calls of three bytes for the red row.
    const std::string red = "4 1 8 rgb { <FF0000> } row", black = "64 64 1 [0 1] { <00> } row";
    // These are 12288 bytes in place of the 12 of the small row, all of one colour, so the filters
    // get long runs to work on.
    const std::string large = "64 64 8 rgb { <FF0000> } row";
    // The samples of colorimage come in the order FF 00 00 because its three procedures are called
    // in turn and share one file. Two jobs put the rows side by side, so that each becomes a point
    // of the page; where two of four are missing, their points stay white. In the last row, 10000
    // digits are 5000 bytes, one for each row of a mask that is one sample wide, and the image's
    // data begins right after them.
    check({
        {flate, large, "RRRR", {"/FlateDecode"}},
        {flate + "/ColorImagePredictor true", large, "RRRR"},
        {filter("LZW"), large, "RRRR", {"/LZWDecode"}},
        {filter("RunLength"), large, "RRRR", {"/RunLengthDecode"}},
        {"/InlineImageThreshold 4000", red, "RRRR"},
        {"/InlineImageThreshold 4000 /ASCII85EncodePages true", red, "RRRR"},
        {"/InlineImageThreshold 0 /EncodeMonoImages true /MonoImageFilter /CCITTFaxEncode",
         black,
         "####",
         {"/CCITTFaxDecode"}},
        {flate + "/ConvertCMYKImagesToRGB true",
         "/DeviceCMYK setcolorspace 1 1 8 [0 1 0 1 0 1 0 1] <00FFFF00> row",
         "RRRR",
         {"/DeviceRGB"}},
        {flate, // the mask has four rows to the image's three
         "<< /ImageType 3 /InterleaveType 3 /DataDict 1 3 8 rgb <FF0000 FF0000 FF0000> samples "
         "/MaskDict 1 4 1 [0 1] <00000000> samples >> image",
         "RRRR",
         {"/Mask"}},
        {flate, // one procedure for each component, all reading the job's file
         "1 4 8 [0 1 1 0 0 0] { currentfile 1 string readhexstring pop } dup dup true 3 colorimage\n"
         "FF 00 00 FF 00 00 FF 00 00 FF 00 00\n",
         "RRRR"},
        {flate, // the rows lie side by side, and two of the four are missing
         "[0 0.25 -4 0 4 0] concat 1 4 8 [0 1] <0000> 0 () /SubFileDecode filter row", "##.."},
        {flate, // both come from the job's file, the whole mask first
         "<< /ImageType 3 /InterleaveType 3 /DataDict 1 2 8 rgb currentfile /ASCIIHexDecode filter samples "
         "/MaskDict 1 2 1 [0 1] currentfile /ASCIIHexDecode filter samples >> image\n00 00> FF0000 FF0000>\n",
         "RRRR",
         {"/Mask"}},
        {flate, // the same, but a procedure reads the mask
         "<< /ImageType 3 /InterleaveType 3 /DataDict 1 2 8 rgb currentfile /ASCIIHexDecode filter samples "
         "/MaskDict 1 2 1 [0 1] { currentfile 1 string readhexstring pop } samples >> image\n00 00 FF0000 FF0000>\n",
         "RRRR",
         {"/Mask"}},
        {flate, // or the image, behind a mask that its filter doesn't read at once
         "/data currentfile /ASCIIHexDecode filter def << /ImageType 3 /InterleaveType 3 /DataDict 1 2 8 rgb "
         "{ data 3 string readstring pop } samples /MaskDict 1 5000 1 [0 1] currentfile /ASCIIHexDecode filter "
         "samples >> image\n" +
             std::string(10000, '0') + "> FF0000 FF0000>\n",
         "RRRR",
         {"/Mask"}},
    });
}

TEST(DistillerPaint, imagesAreNoLargerThanNeeded) {
    // Each call of "noise" returns one random byte, so a photo has far too many colours for a
    // palette, and the expected lists can say rgb.
    const std::string photo = "64 64 8 rgb /noise load row ";
    // Four strips of 64 x 4 samples, each a quarter as high as the page, are stacked by moving
    // strip n up by n / 4. If they are merged, one image of 64 x 16 is listed in place of four.
    // "rgb pop" sets the space and drops the Decode array, because every strip brings its own.
    const std::string strips =
        "rgb pop 0 1 3 { gsave 4 div 0 exch translate 1 0.25 scale 64 4 8 rgb /noise load row grestore } for";
    // For the downsampled photo, the page is scaled so that 64 samples lie on one point across and
    // one up. That is 64 times 72, or 4608 to the inch, four times the 1152 asked for, so 16 x 16
    // remain. The other rows must keep one bit for black and white and two bits for four colours:
    // here the list says 1 for the palette's single component, and then the bits.
    const struct {
        std::string parameters, job, images;
    } cases[] = {
        {flate, "64 64 1 [0 1] /noise load row", "64 64 gray 1 1 image;"},
        {flate, "[/Indexed /DeviceRGB 3 <FF0000 00FF00 0000FF 808080>] setcolorspace 64 64 2 [0 3] /noise load row",
         "64 64 index 1 4 image;"},
        {filter("DCT"), photo, "64 64 rgb 3 8 jpeg;"},
        {flate + "/DownsampleColorImages true /ColorImageDownsampleType /Average /ColorImageResolution 1152",
         "0.25 1 scale " + photo, "16 16 rgb 3 8 image;"},
        {flate, "<< /MaxImageMergeItem 999 /MaxImageMergeCache 9999 >> setuserparams " + strips,
         "64 16 rgb 3 8 image;"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(imagesOf(page(c.job, c.parameters)), c.images) << c.parameters << c.job;
    // Seeding inside the loop makes both rounds draw the same random bytes. The second image is
    // then equal to the first, and the file must hold it once.
    EXPECT_EQ(countOf(page("2 { 1 srand " + photo + "} repeat", flate).text(), "/Subtype /Image"), 1);
}

// The colour that the key hides is green; what shows is all of one brown.
TEST(DistillerPaint, downsampledImagesTakeNoColourFromWhatAKeyHides) {
    // The five pixels repeat while a row has 36, so the pattern moves on by one pixel from row to
    // row, and blocks of 3 x 3 pixels hold hidden and visible ones in changing places. The image
    // covers 36 points, so it has 72 pixels to the inch.
    const std::string image = R"(/DeviceRGB setcolorspace 36 36 scale
        << /ImageType 4 /Width 36 /Height 36 /BitsPerComponent 8 /Decode [0 1 0 1 0 1] /ImageMatrix [36 0 0 36 0 0]
           /MaskColor [0 255 0] /DataSource { <00FF00 C86432 C86432 00FF00 C86432> } >> image)";
    // The methods choose or mix pixels in different ways, and each could let in the hidden green
    // by a path of its own.
    for (const std::string method : {"Subsample", "Average", "Bicubic"}) {
        const PDFFile file = page(image, flate +
                                             "/DownsampleColorImages true /ColorImageResolution 24 "
                                             "/ColorImageDownsampleType /" +
                                             method);
        // From 72 to 24 pixels to the inch is a factor of 3, so the image shrinks to 12 x 12. The
        // key has become a mask of its own, which keeps the full 36 x 36. With one colour left,
        // the image can be a palette at one bit.
        EXPECT_EQ(imagesOf(file), "12 12 index 1 1 image;36 36 - 1 1 image;") << method;
    }
}

// Here the mask has other pixels than the image.
TEST(DistillerPaint, downsampledImagesTakeNoColourFromWhatAMaskHides) {
    // A 1 in the mask hides. AA AA 80 is 18 bits of 1 0 1 0, and each bit covers two of the 36
    // pixels: the green pair is hidden and the brown pair shows. In the last case two bits cover
    // one pixel, and EE is 11 10: green is hidden wholly, brown by half. The mask of height 1
    // spreads its row over the whole image.
    const struct {
        std::string samples, mask, images;
    } cases[] = {
        {"00FF00 00FF00 C86432 C86432", "/Width 18 /Height 18 /ImageMatrix [18 0 0 18 0 0] /DataSource { <AAAA80> }",
         "18 18 - 1 1 image;"},
        {"00FF00 00FF00 C86432 C86432", "/Width 18 /Height 1 /ImageMatrix [18 0 0 1 0 0] /DataSource { <AAAA80> }",
         "18 1 - 1 1 image;"},
        {"00FF00 C86432", "/Width 72 /Height 50 /ImageMatrix [72 0 0 50 0 0] /DataSource { <EE> }",
         "72 50 - 1 1 image;"},
    };
    for (const auto& c : cases)
        for (const std::string method : {"Subsample", "Average", "Bicubic"}) {
            // The string is put together from raw pieces, so the data of a case lands between <
            // and > inside a procedure. Both dictionaries map their own pixels to the same unit
            // square, which is how a mask of another size fits the image.
            const std::string image = R"(/DeviceRGB setcolorspace 36 36 scale << /ImageType 3 /InterleaveType 3
                /DataDict << /ImageType 1 /Width 36 /Height 36 /BitsPerComponent 8 /Decode [0 1 0 1 0 1]
                    /ImageMatrix [36 0 0 36 0 0] /DataSource { <)" +
                                      c.samples + R"(> } >>
                /MaskDict << /ImageType 1 /BitsPerComponent 1 /Decode [0 1] )" +
                                      c.mask + " >> >> image";
            const PDFFile file = page(image, flate +
                                                 "/DownsampleColorImages true /ColorImageResolution 24 "
                                                 "/ColorImageDownsampleType /" +
                                                 method);
            // The image is reduced to 12 x 12 as with a key, and the mask must come out in the
            // size that the case gave it.
            EXPECT_EQ(imagesOf(file), "12 12 index 1 1 image;" + c.images) << method;
        }
}

TEST(DistillerPaint, mergedPiecesShowNothingBesideThem) {
    // "row" paints 4 x 1 units, so at a scale of 6 and 7 a piece is 24 points wide and 7 high.
    // Each of the four lies 3 points further right and 7 higher than the one before, like stairs.
    // The samples are white, so on a white page nothing at all may be visible.
    const PDFFile file = page(R"(<< /PageSize [50 50] >> setpagedevice
        << /MaxImageMergeItem 999 /MaxImageMergeCache 9999 >> setuserparams rgb pop 10 10 translate
        0 1 3 { gsave dup 3 mul exch 7 mul translate 6 7 scale 64 4 8 rgb (\377) row grestore } for)",
                              flate);
    // 64 pixels on 24 points make 8 pixels for a step of 3 points. Four steps of pieces span 64 +
    // 3 * 8 = 88 pixels, and 4 * 4 = 16 rows. The mask of the same size is for the corners that
    // belong to no piece.
    EXPECT_EQ(imagesOf(file), "88 16 index 1 1 image;88 16 - 1 1 image;");
    // The search finds the first character that is neither a white point nor the slash that
    // picture() may contain, so npos means a blank page. Corners filled with black would be found
    // here.
    EXPECT_EQ(file.picture().find_first_not_of("./"), std::string::npos) << file.picture();
}

TEST(DistillerPaint, flateKeepsEverySample) {
    // The string has 48 bytes, 16 pixels, so four calls fill a row of 192 bytes and the image ends
    // with a whole copy of it.
    const PDFFile file = page("64 64 8 rgb { (any bytes, but not many of a kind: 0123456789ABC) } row", flate);
    // A PPM file has its samples at the end as plain bytes, so its last 48 must be the string
    // again. The braces of the shell name $F apart, and the picture that pdfimages writes beside
    // the file is removed afterwards.
    EXPECT_EQ(file.run(R"(pdfimages "$F" "$F" && tail -c 48 "$F-000.ppm"; rm -f "$F-000.ppm")"),
              "any bytes, but not many of a kind: 0123456789ABC");
}

// The page shows only the rows that came, but a pixel at their edge may take its colour from the next one.
TEST(DistillerPaint, missingRowsRepeatTheLastOne) {
    // A row has two pixels, six bytes, so the string holds the first two of four rows. All four
    // are the last 24 bytes of the PPM file: the rows that came, and then ABCDEF twice for those
    // that didn't.
    const PDFFile file = page("2 4 8 rgb (abcdefABCDEF) 0 () /SubFileDecode filter row", flate);
    EXPECT_EQ(file.run(R"(pdfimages "$F" "$F" && tail -c 24 "$F-000.ppm"; rm -f "$F-000.ppm")"),
              "abcdefABCDEFABCDEFABCDEF");
}

// The pages have eight columns of ten points.
std::string columnsOf(const PDFFile& file) {
    // This is the top row of a page that is 80 points wide. Marks that don't reach the top edge of
    // the page are therefore not seen by columnsOf().
    const std::string row = file.picture().substr(0, 80);
    std::string columns;
    for (size_t x = 5; x < row.size(); x += 10)
        columns += row[x];
    // The letter is taken from the middle of each ten points, 5, 15 and so on up to 75, so a soft
    // edge between two columns doesn't matter. A picture that is too short gives fewer letters,
    // and the comparison fails.
    return columns;
}

TEST(DistilledPDFPages, stayTransparent) {
    // The forms are 8 x 4 units, and the page's content is scaled by 10, so a unit is one column
    // of the result.
    const std::string cells = "/Type /XObject /Subtype /Form /BBox [0 0 8 4] ",
                      group = cells + "/Group << /S /Transparency >>";
    // The resources are the same in every case and name objects 5, 6, 7 and 9, though most cases
    // have fewer. PDF takes a reference to an object that isn't there for null, which does no harm
    // as long as the content doesn't use it. Cases that start with a later object fill the places
    // before it with "null".
    const std::string multiply = "/ExtGState << /M << /BM /Multiply >> /N << /BM /Normal >> /S << /SMask 6 0 R >> >> "
                                 "/XObject << /X 5 0 R /I 7 0 R >> /Pattern << /P 9 0 R >>";
    // The dictionary of the mask stays open, so that a case can add a backdrop or a transfer
    // function before it closes it. Yellow covers the left four columns only, which leaves the
    // cyan on the right for comparison.
    const std::string mask = "<< /S /Luminosity /G 5 0 R ", yellow = "1 1 0 rg 0 0 4 4 re f",
                      onCyan = "0 1 1 rg 0 0 8 4 re f ";
    const std::string gray = cells + "/Group << /S /Transparency /CS /DeviceGray >>", white = "1 g 0 0 4 4 re f";
    const std::string image = "/Type /XObject /Subtype /Image /Width 2 /Height 1 /BitsPerComponent 8 ";
    // Multiplying yellow, 1 1 0, with the cyan below, 0 1 1, gives 0 1 0, green. A luminosity mask
    // shows where its group is light: white on the left gives RRRR...., while black there with a
    // backdrop of 1 gives the opposite, and so does a function from 1 to 0. An alpha mask asks
    // just where something was painted, so black works like white. Strings with zero bytes are
    // given a length, as they would end at the first one otherwise.
    const struct {
        std::string content;
        std::vector<std::string> objects; // from 5
        std::string row;
    } cases[] = {
        {onCyan + "/M gs /X Do", {stream(group, yellow)}, "GGGGCCCC"},
        // The group is one object, and its own marks don't multiply each other.
        {onCyan + "/M gs /X Do", {stream(group, "1 0 0 rg 0 0 4 4 re f " + yellow)}, "GGGGCCCC"},
        // A form without a group takes over what is in force, each time anew.
        {onCyan + "/M gs /X Do /N gs 1 0 0 1 4 0 cm /X Do", {stream(cells, yellow)}, "GGGGYYYY"},
        {"/S gs 1 0 0 rg 0 0 8 4 re f", {stream(gray, white), mask + ">>"}, "RRRR...."},
        {"/S gs 1 0 0 rg 0 0 8 4 re f", {stream(gray, "0 g 0 0 4 4 re f"), mask + "/BC [1] >>"}, "....RRRR"},
        {"/S gs 1 0 0 rg 0 0 8 4 re f",
         {stream(gray, white), mask + "/TR << /FunctionType 2 /Domain [0 1] /C0 [1] /C1 [0] /N 1 >> >>"},
         "....RRRR"},
        {"/S gs 1 0 0 rg 0 0 8 4 re f", {stream(group, "0 g 0 0 4 4 re f"), "<< /S /Alpha /G 5 0 R >>"}, "RRRR...."},
        // The mask holds for the group as a whole, and ends with the graphics state.
        {onCyan + "q /S gs 1 0 0 1 2 0 cm /X Do Q 0 0 1 rg 7 0 1 4 re f",
         {stream(group, yellow), "<< /S /Alpha /G 5 0 R >>"},
         "CCYYCCCB"},
        // The marks of a cell multiply each other, and then the page.
        {"/M gs /Pattern cs /P scn 0 0 4 4 re f",
         {"null", "null", "null", "null",
          stream("/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 80 40] /XStep 80 /YStep 40 /Resources << "
                 "/ExtGState << /M << /BM /Multiply >> >> >>",
                 "/M gs 0 1 1 rg 0 0 80 40 re f 1 1 0 rg 0 0 80 40 re f")},
         "GGGG...."},
        {onCyan + "8 0 0 4 0 0 cm /I Do",
         {"null", "null", stream(image + "/ColorSpace /DeviceRGB /SMask 8 0 R", std::string("\xff\0\0\xff\0\0", 6)),
          stream(image + "/ColorSpace /DeviceGray", std::string("\xff\0", 2))},
         "RRRRCCCC"},
    };
    for (const auto& c : cases) {
        const std::string job =
            jobOfPDF(PdfText(onePage("10 0 0 10 0 0 cm " + c.content, multiply, "/MediaBox [0 0 80 40]", c.objects))
                         .withTable());
        // Without transparency in the file, the page becomes an image.
        for (const std::string parameters : {"/AllowTransparency true /CompatibilityLevel 1.4", ""}) {
            // The same job runs under both sets of parameters and must look the same, whether the
            // transparency is kept or painted into an image.
            const PDFFile file = distil(job, parameters);
            EXPECT_EQ(file.messages + file.complaints(), "") << c.content;
            EXPECT_EQ(columnsOf(file), c.row) << c.content << file.text();
            // Both sides are true or false: with no parameters the content may have no filled
            // rectangles left, and with them it must still have some. This is what tells a page
            // that was kept from one that merely looks right.
            EXPECT_EQ(countOf(file.content(), " re f") == 0, parameters.empty()) << c.content;
        }
    }
}

// In RGB, a formula would turn pure inks into the brightest lights.
TEST(DistilledPDFPages, keepTheirInksAsImages) {
    // All contents are painted at half opacity, set by /G gs in the loop below, so that the pages
    // have to become images. Cyan is given as CMYK, red as RGB and black as gray, which on its own
    // says nothing of inks.
    const std::string cyan = "1 0 0 0 k 0 0 4 4 re f ", red = "1 0 0 rg 4 0 4 4 re f ", black = "0 g 0 0 4 4 re f ",
                      pattern = "/Pattern cs /P scn 0 0 8 4 re f ", image = "4 0 0 4 0 0 cm /I Do ",
                      axial = "/Pattern cs /A scn 0 0 4 4 re f ";
    // A page with CMYK colours stays in CMYK, also if gray comes along or the inks sit in a
    // pattern, an image or a shading. A single RGB colour beside them is enough for DeviceRGB, and
    // gray alone takes that too.
    const struct {
        std::string content;
        const char* space;
    } cases[] = {
        {cyan, "DeviceCMYK"},    {black + cyan, "DeviceCMYK"}, {cyan + red, "DeviceRGB"}, {black, "DeviceRGB"},
        {pattern, "DeviceCMYK"}, {image, "DeviceCMYK"},        {axial, "DeviceCMYK"},     {"/A sh ", "DeviceCMYK"},
    };
    const std::string shading = "<< /ShadingType 2 /ColorSpace /DeviceCMYK /Coords [0 0 4 0] /Extend [true true] "
                                "/Function << /FunctionType 2 /Domain [0 1] /C0 [1 0 0 0] /C1 [0 1 0 0] /N 1 >> >>";
    for (const auto& c : cases) {
        const std::string pdf =
            PdfText(onePage("/G gs " + c.content,
                            "/ExtGState << /G << /ca 0.5 >> >> /XObject << /I 6 0 R >> /Shading << /A " + shading +
                                " >> /Pattern << /P 5 0 R /A << /PatternType 2 /Shading " + shading + " >> >>",
                            "",
                            {stream("/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 8 4] /XStep 8 /YStep 4 "
                                    "/Resources << >>",
                                    cyan),
                             stream("/Type /XObject /Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 "
                                    "/ColorSpace /DeviceCMYK",
                                    std::string("\xff\0\0\0", 4))}))
                .withTable();
        const PDFFile file = distil(jobOfPDF(pdf));
        EXPECT_EQ(file.messages, "") << c.content;
        // The image has few colours and so gets a palette; the space beneath the palette is the
        // one in which the page was composed.
        EXPECT_EQ(countOf(file.text(), std::string("/Indexed /") + c.space), 1) << c.content << file.text();
    }
}

// What was written for one use of an image must not stand for a use that looks different.
TEST(DistilledPDFPages, showARepeatedImageAsEachUseAsksFor) {
    // /I is a black and a white pixel. As the soft mask of the red /J it hides the left one and
    // shows the right one. /DefaultGray changes what gray means inside one of the two forms, while
    // black and white look alike in both.
    const std::string image = "/Type /XObject /Subtype /Image /Width 2 /Height 1 ",
                      form = "/Type /XObject /Subtype /Form /BBox [0 0 2 4] /Resources << /XObject << /I 5 0 R >> ",
                      calibrated =
                          "/ColorSpace << /DefaultGray [/CalGray << /WhitePoint [0.95 1 1.09] /Gamma 2 >>] >> ";
    // "size" makes an image two columns wide within its own q, and "next" closes that q and moves
    // two columns on. The uses thus stand side by side, and the last one needs a Q of its own.
    const std::string size = " q 2 0 0 4 0 0 cm ", next = " Q 1 0 0 1 2 0 cm ";
    const std::vector<std::string> objects = {
        stream(image + "/BitsPerComponent 8 /ColorSpace /DeviceGray", std::string("\0\xff", 2)),
        stream(image + "/BitsPerComponent 8 /ColorSpace /DeviceRGB /SMask 5 0 R", std::string("\xff\0\0\xff\0\0", 6)),
        stream(form + ">>", size + "/I Do Q"),
        stream(form + calibrated + ">>", size + "/I Do Q"),
        stream(image + "/ImageMask true", "\x40"),
        stream(image + "/BitsPerComponent 8 /ColorSpace /DeviceGray /Mask [255 255]", std::string("\0\xff", 2)),
    };
    // The second case has three images: /I, /J and the soft mask of /J. A stencil takes its colour
    // from the page, so red and blue uses share one. The two forms need two images, since the same
    // samples are in different spaces. As their pictures can't differ, the count is what shows it.
    const struct {
        std::string content, row;
        int images;
    } cases[] = {
        {size + "/I Do" + next + size + "/I Do" + next + size + "/I Do Q", "#.#.#...", 1},
        {size + "/I Do" + next + size + "/J Do" + next + size + "/I Do" + next + size + "/J Do Q", "#..R#..R", 3},
        {size + "1 0 0 rg /S Do" + next + size + "0 0 1 rg /S Do Q", "R.B.....", 1},
        // Some readers need a soft mask for the blend mode.
        {size + "/K Do" + next + size + "/Multiply gs /K Do" + next + size + "/K Do Q", "#.#.#...", 4},
        {"q /F Do" + next + "q /G Do" + next + "q /F Do" + next + "q /G Do Q", "#.#.#.#.", 2},
    };
    for (const auto& c : cases) {
        const PDFFile file =
            distil(jobOfPDF(PdfText(onePage("10 0 0 10 0 0 cm " + c.content,
                                            "/XObject << /I 5 0 R /J 6 0 R /F 7 0 R /G 8 0 R /S 9 0 R /K 10 0 R >> "
                                            "/ExtGState << /Multiply << /BM /Multiply >> >>",
                                            "/MediaBox [0 0 80 40]", objects))
                                .withTable()),
                   "/AllowTransparency true /CompatibilityLevel 1.4 /InlineImageThreshold 0");
        EXPECT_EQ(file.messages + file.complaints(), "") << c.content;
        EXPECT_EQ(columnsOf(file), c.row) << c.content;
        // The count covers masks as well, since they are image objects too.
        EXPECT_EQ(countOf(file.text(), "/Subtype /Image"), c.images) << file.text();
    }
}

// Formulas of office programs show one mask of many millions of samples again and again.
TEST(DistilledPDFPages, readARepeatedImageOnce) {
    // In run-length data a byte n above 128 repeats the next one 257 - n times, and 0x81 is 129,
    // so 128 times. 20000 such pairs make 2560000 bytes, just what 5120 x 4000 bits need, from a
    // stream of 40000 bytes.
    std::string samples;
    for (int i = 0; i < 20000; ++i) // 128 zeros each
        samples += std::string("\x81\0", 2);
    const std::string mask = "/Type /XObject /Subtype /Image /Width 5120 /Height 4000 /BitsPerComponent 1 /ColorSpace "
                             "/DeviceGray /Filter /RunLengthDecode",
                      image = "/Type /XObject /Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace "
                              "/DeviceGray /SMask 6 0 R";
    // The job is made before the clock starts, so only the distilling is timed. std::clock counts
    // processor time, which depends less on what else the machine does than the time on the wall.
    const auto secondsFor = [&](int uses) {
        std::string content;
        for (int i = 0; i < uses; ++i)
            content += "/I Do 1 0 0 1 0.1 0 cm ";
        const std::string job = jobOfPDF(
            PdfText(onePage(content, "/XObject << /I 5 0 R >>", "", {stream(image, "x"), stream(mask, samples)}))
                .withTable());
        const std::clock_t start = std::clock();
        const PDFFile file = distil(job, "/AllowTransparency true /CompatibilityLevel 1.4");
        const double seconds = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
        EXPECT_EQ(file.messages, "");
        // Each use must still be painted. Dropping repeated uses would make the job fast, too.
        EXPECT_EQ(countOf(file.content(), " Do"), uses);
        return seconds;
    };
    // Comparing two runs on the same machine needs no limit in seconds. If the mask were read at
    // each use, 60 uses would take up to 60 times as long as one; 8 leaves room for the work that
    // a use does need.
    EXPECT_LT(secondsFor(60), 8 * secondsFor(1));
}

// A mask can have hundreds of millions of bits, and as bytes it took seconds to read back. It may have no palette.
TEST(DistilledPDFPages, keepTheBitsOfSoftMasks) {
    // 64 bits make a row of 8 bytes: 32 ones, then 32 zeros. As a soft mask this shows the left
    // half of the image and hides the right.
    std::string bits;
    for (int row = 0; row < 64; ++row)
        bits += std::string("\xff\xff\xff\xff\0\0\0\0", 8);
    // Decode [1 0] swaps the halves and still needs one bit. With [0.05 1] a zero means an opacity
    // of 0.05, which one bit can't say without a Decode array, so eight bits are expected; so
    // little red over the cyan still counts as C.
    const struct {
        const char *decode, *written, *row;
    } cases[] = {
        {"", "/BitsPerComponent 1", "RRRRCCCC"},
        {"/Decode [1 0]", "/BitsPerComponent 1", "CCCCRRRR"},
        {"/Decode [0.05 1]", "/BitsPerComponent 8", "RRRRCCCC"},
    };
    for (const auto& c : cases) {
        const std::string image = "/Type /XObject /Subtype /Image /ColorSpace ";
        const std::vector<std::string> objects = {
            stream(image + "/DeviceRGB /Width 1 /Height 1 /BitsPerComponent 8 /SMask 6 0 R",
                   std::string("\xff\0\0", 3)),
            stream(image + "/DeviceGray /Width 64 /Height 64 /BitsPerComponent 1 " + c.decode, bits)};
        const PDFFile file =
            distil(jobOfPDF(PdfText(onePage("0 1 1 rg 0 0 80 40 re f 80 0 0 40 0 0 cm /I Do", "/XObject << /I 5 0 R >>",
                                            "/MediaBox [0 0 80 40]", objects))
                                .withTable()),
                   "/AllowTransparency true /CompatibilityLevel 1.4");
        EXPECT_EQ(file.messages + file.complaints(), "") << c.decode;
        EXPECT_EQ(columnsOf(file), c.row) << c.decode;
        const std::string text = file.text();
        // The visible image is one pixel wide, so a width of 64 can only belong to the mask.
        const size_t mask = text.find("/Width 64");
        ASSERT_NE(mask, std::string::npos) << text;
        // The mask's dictionary is cut out from the nearest << before the width to the first >>
        // after it. This holds as long as no dictionary is nested in it, and keeps the other
        // image's /BitsPerComponent out of the check.
        const size_t from = text.rfind("<<", mask), to = text.find(">>", mask);
        EXPECT_NE(text.substr(from, to - from).find(c.written), std::string::npos) << text.substr(from, to - from);
        EXPECT_EQ(countOf(text, "/Indexed"), 0) << c.decode;
    }
}

// The group paints two red columns and then fails, as cm finds a string where it needs numbers. It
// is run once as the mask of a graphics state and once as a form on the page.
TEST(DistilledPDFPages, loseNothingOfTheJobWhenAnErrorEndsThem) {
    const std::string group = "/Type /XObject /Subtype /Form /BBox [0 0 8 4] /Group << /S /Transparency >>";
    for (const std::string content : {"/S gs", "/X Do"}) {
        const std::string pdf =
            PdfText(onePage(content, "/ExtGState << /S << /SMask 6 0 R >> >> /XObject << /X 5 0 R >>", "",
                            {stream(group, "1 0 0 rg 0 0 2 4 re f (x) cm"), "<< /S /Alpha /G 5 0 R >>"}))
                .withTable();
        // Repair is switched off so that the error reaches the job, where "stopped" catches it. If
        // the page ran through, the undefined name "oops" would raise an error of its own and show
        // up in the messages. The blue rectangle is painted after grestore and proves that the job
        // goes on as before.
        const PDFFile file =
            distil("<< /PageSize [8 4] >> setpagedevice << /RepairBrokenPDF false >> setuserparams gsave " +
                       jobOfPDF(pdf, "PDFfile { 1 PDFpage } stopped not { oops } if grestore "
                                     "0 0 1 setrgbcolor 6 0 2 4 rectfill showpage"),
                   "/AllowTransparency true /CompatibilityLevel 1.4");
        // The red that was painted before the error must stay on the page. The mask's group, in
        // contrast, paints nothing that could be seen, so there just the blue is left.
        EXPECT_EQ(file.messages + file.picture().substr(0, 8), content == "/X Do" ? "RR....BB" : "......BB");
    }
}

TEST(DistilledPDFPages, keepTheirProfilesAndInks) {
    const std::string profile = platform::read_bytes("/usr/share/color/icc/ghostscript/ps_gray.icc");
    // /Magenta and /Gold are mapped by object 6, and the attributes in object 7 lead by way of 8
    // to object 9, which is null. Such a chain must neither end the job nor bring a message.
    const std::string ink = "[/DeviceN [/Magenta /Gold] /DeviceCMYK 6 0 R 7 0 R]";
    // With the tints 1 0 the function leaves 0 1 0 0, pure magenta: it puts a 0 below the two
    // tints and another on top, so they become the second and third ink.
    const PDFFile file =
        distil(jobOfPDF(PdfText(onePage("/P cs 0.5 sc 0 0 4 4 re f /I cs 1 0 sc 4 0 4 4 re f",
                                        "/ColorSpace << /P [/ICCBased 5 0 R] /I " + ink + " >>", "",
                                        {stream("/N 1", profile),
                                         stream("/FunctionType 4 /Domain [0 1 0 1] /Range [0 1 0 1 0 1 0 1]",
                                                "{ exch 0 exch 3 -1 roll 0 }"),
                                         "<< /Subtype /NChannel /Process 8 0 R >>", "<< /Components 9 0 R >>", "null"}))
                            .withTable()),
               "/CompatibilityLevel 1.6");
    EXPECT_EQ(file.messages + file.complaints(), "");
    EXPECT_EQ(countOf(file.text(), "/ICCBased"), 1);
    // The test leaves the exact colour open and asks just that the spot colour is visible in
    // columns 4 to 7.
    EXPECT_NE(file.picture().substr(4, 4), "....");
}

TEST(DistilledPDFPages, keepTheIntentsOfImages) {
    // An image's /Intent holds for that image alone, and the page's own is RelativeColorimetric
    // where nothing else is set. The data "abc" and "def" are one RGB pixel each, and differ so
    // that the images can't be taken for one.
    const std::string image = "/Type /XObject /Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace "
                              "/DeviceRGB ";
    const PDFFile file =
        distil(jobOfPDF(PdfText(onePage("/A Do /B Do", "/XObject << /A 5 0 R /B 6 0 R >>", "",
                                        {stream(image + "/Intent /Perceptual", "abc"), stream(image, "def")}))
                            .withTable()));
    EXPECT_EQ(file.messages + file.complaints(), "");
    EXPECT_EQ(countOf(file.text(), "/RI /Perceptual"), 1);
    EXPECT_EQ(countOf(file.text(), "/RI /RelativeColorimetric"), 1); // The next image has the page's own again.
}

TEST(DistilledPDFPages, keepTheirTextAndThePagesAroundThem) {
    // The page has visible text, invisible text (3 Tr) and a rectangle at half opacity, which is
    // what makes the page transparent.
    const std::string pdf = PdfText(onePage("BT /F 20 Tf 10 10 Td (a) Tj 3 Tr ( b) Tj ET /G gs 0 0 9 9 re f",
                                            "/Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Times-Roman >> >> "
                                            "/ExtGState << /G << /ca 0.5 >> >>",
                                            "/MediaBox [0 0 60 40]"))
                                .withTable();
    // The pages before and after show whether the PDF page leaves the job's own pages, fonts and
    // sizes as they were.
    const std::string
        before = "<< /PageSize [60 40] >> setpagedevice /Courier 9 selectfont 9 9 moveto (first) show showpage ",
        after = " /Courier 9 selectfont 9 9 moveto (last) show showpage";
    // pdftotext ends each page with a form feed, so the string also proves that there are three
    // pages in the right order. Invisible text must be found like any other.
    const PDFFile live = distil(before + jobOfPDF(pdf) + after, "/AllowTransparency true /CompatibilityLevel 1.4");
    EXPECT_EQ(live.messages + live.run("pdftotext $F - | tr -d '\\n'"), "first\fab\flast\f");
    // As an image the page has no text, but it must still be there: hence the two form feeds in a
    // row.
    const PDFFile flat = distil(before + jobOfPDF(pdf) + after);
    EXPECT_EQ(flat.messages + flat.run("pdftotext $F - | tr -d '\\n'"), "first\f\flast\f");
    // A job that runs the page in a way of its own is told what it loses.
    const PDFFile own = distil(jobOfPDF(pdf, "PDFfile 1 PDFpage showpage"));
    // Here the page is run with no preparation, so its text is kept and its opacity is lost. The
    // line feed after the warning stays, since tr works on the text of the page alone.
    EXPECT_EQ(own.messages + own.run("pdftotext $F - | tr -d '\\n'"),
              "%%[ Warning: A page has lost its transparency, which the file may not have ]%%\nab\f");
}

TEST(DistilledPDFPages, keepTheirProfilesBesideThatOfDeviceColours) {
    const std::string profile = platform::read_bytes("/usr/share/color/icc/ghostscript/a98.icc");
    // Green is set twice, once in the page's own profile and once as a device colour, which the
    // parameters give a profile as well. The palette is based on the page's profile.
    const PDFFile file = distil(
        jobOfPDF(PdfText(onePage("/P cs 0 1 0 sc 0 0 4 4 re f 0 1 0 rg 4 0 4 4 re f /I cs 0 sc 0 0 1 1 re f",
                                 "/ColorSpace << /P [/ICCBased 5 0 R] /I [/Indexed [/ICCBased 5 0 R] 0 <00FF00>] >>",
                                 "", {stream("/N 3", profile)}))
                     .withTable()),
        "/ColorConversionStrategy /UseDeviceIndependentColor /CalRGBProfile (Artifex PS RGB Profile)");
    EXPECT_EQ(file.messages + file.complaints(), "");
    // The device colour must have become a space too, so three cs operators are expected: the
    // profile, the device colour's profile and the palette.
    EXPECT_EQ(countOf(file.content(), " cs "), 3) << file.content();
    // There are two profiles for the three spaces, because the palette shares that of the page.
    EXPECT_EQ(countOf(file.text(), "/Alternate /DeviceRGB"), 2);
}

// What pdftotext finds on a distilled page whose TrueType font has codes of two bytes. Without a map, the codes are
// the numbers of the glyphs.
std::string textOfCodes(const std::string& content, const std::string& font, const std::string& characters,
                        const std::string& glyphs = "") {
    // The order of the objects matters, since they refer to each other by number: 5 is the font
    // file, 6 its descriptor, 7 the map to characters, 8 the font itself and 9 the map from codes
    // to glyphs. Object 9 is written in any case, but is used only if glyphs isn't empty.
    const std::string pdf =
        PdfText(onePage("BT /F 20 Tf 1 1 Td " + content + " ET",
                        "/Font << /F << /Type /Font /Subtype /Type0 /BaseFont /Sans /Encoding /Identity-H "
                        "/ToUnicode 7 0 R /DescendantFonts [8 0 R] >> >>",
                        "/MediaBox [0 0 60 40]",
                        {stream("", font), "<< /Type /FontDescriptor /FontName /Sans /Flags 4 /FontFile2 5 0 R >>",
                         stream("", "begincmap 1 begincodespacerange <0000> <FFFF> endcodespacerange " + characters +
                                        " endcmap"),
                         "<< /Type /Font /Subtype /CIDFontType2 /BaseFont /Sans /CIDSystemInfo << /Registry (Adobe) "
                         "/Ordering (Identity) /Supplement 0 >> /DW 700 /FontDescriptor 6 0 R /CIDToGIDMap " +
                             std::string(glyphs.empty() ? "/Identity >>" : "9 0 R >>"),
                         stream("", glyphs)}))
            .withTable();
    const PDFFile file = distil(jobOfPDF(pdf));
    // Messages come first in the result, so a warning makes the comparison fail in the tests that
    // use this.
    return file.messages + file.run("pdftotext $F - | tr -d '\\n\\f'");
}

TEST(DistilledPDFPages, keepTheTextOfGlyphsWithoutNames) {
    // The first "post" of the file is the entry in the font's table directory. Renaming it hides
    // the table with the glyph names; the new name has the same length, so all offsets stay right.
    std::string font = platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf");
    font.replace(font.find("post"), 4, "none");
    // Code 0024 is an A, and 0025 is three characters, ffi, so a code can't be mapped back to a
    // single character code. 0026 is shown by the test but has no entry here.
    const std::string characters = "2 beginbfchar <0024> <0041> <0025> <006600660069> endbfchar";
    EXPECT_EQ(textOfCodes("<002400250026> Tj", font, characters).substr(0, 4), "Affi"); // nobody knows the last one
}

// Scanned pages have their text in a font whose characters are all the same blank.
TEST(DistilledPDFPages, keepTheTextOfScannedPages) {
    const std::string font = platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf");
    // The map sends codes 0 to 3 to glyph 3, so the glyphs can't tell the characters apart and the
    // codes must survive. The range maps 1, 2, 3 to A, B, C, so the codes 2 1 3 and then 2 read
    // BACB.
    EXPECT_EQ(textOfCodes("3 Tr <000200010003> Tj <0002> Tj", font, "1 beginbfrange <0001> <0003> <0041> endbfrange",
                          std::string("\0\3\0\3\0\3\0\3", 8)),
              "BACB");
}

TEST(DistilledPDFPages, keepOutlinedTextAsText) {
    // The letter stands between 10 and about 25 points above the lower edge, so the top row that
    // columnsOf() reads stays white even where it is painted. In the third case the fill covers
    // the page but is clipped to the letter. In the last one there is no outline to clip to, and
    // the black reaches the top.
    const struct {
        const char *content, *text, *columns;
    } cases[] = {
        {"1 Tr (I) Tj", "I", "........"},
        {"2 Tr 1 0 0 rg (I) Tj", "I", "........"},
        {"7 Tr (I) Tj ET 0 0 80 40 re f BT", "I", "........"},
        {"7 Tr ( ) Tj ET 0 0 80 40 re f BT", "", "########"}, // Blanks don't clip.
    };
    for (const auto& c : cases) {
        // The first four characters of the content are its text mode, such as "1 Tr", which is
        // looked for in the distilled page.
        const std::string mode(c.content, 4), font = "<< /Type /Font /Subtype /Type1 /BaseFont /Times-Roman >>";
        const PDFFile file = distil(jobOfPDF(PdfText(onePage("BT /F 20 Tf 10 10 Td " + std::string(c.content) + " ET",
                                                             "/Font << /F " + font + " >>", "/MediaBox [0 0 80 40]"))
                                                 .withTable()));
        EXPECT_EQ(file.messages + file.complaints() + file.run("pdftotext $F - | tr -d '\\f\\n'"), c.text) << c.content;
        // Where text is expected, its mode must occur once, so it was neither turned into paths
        // nor shown in two steps. A blank on its own leaves no trace of the mode.
        EXPECT_EQ(countOf(file.content(), mode), *c.text ? 1 : 0) << c.content;
        EXPECT_EQ(columnsOf(file), c.columns) << c.content;
    }
}

TEST(DistilledPDFPages, haveTranslucentTextOnceThatAlsoClips) {
    // Mode 6 fills, strokes and clips. If the text were shown once to be painted and again to
    // clip, it would be found twice, and painting it twice would also make it darker at half
    // opacity.
    const PDFFile file =
        distil(jobOfPDF(PdfText(onePage("/A gs BT /F 20 Tf 10 10 Td 6 Tr (I) Tj ET 0 0 80 40 re f",
                                        "/Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Times-Roman >> >> "
                                        "/ExtGState << /A << /ca .5 /CA .5 >> >>",
                                        "/MediaBox [0 0 80 40]"))
                            .withTable()),
               "/AllowTransparency true /CompatibilityLevel 1.4");
    EXPECT_EQ(countOf(file.text(), "(I)Tj"), 1);
}

// The glyphs are squares of an em, with a blue one beside that of the code 2.
std::vector<std::string> drawnFont() {
    // The four objects are numbered from 5: the font, its two glyphs and the map to characters.
    // The first glyph begins with d1, which gives a shape only, so its blue is ignored and the
    // text's colour is used. The second begins with d0 and brings colours, but sets none before
    // its first square. D83D DE00 are two halves of one character, U+1F600.
    return {"<< /Type /Font /Subtype /Type3 /FontBBox [0 0 1 1] /FontMatrix [1 0 0 1 0 0] /FirstChar 1 /LastChar 2 "
            "/Widths [1 2] /Encoding << /Differences [1 /g1 /g2] >> /CharProcs << /g1 6 0 R /g2 7 0 R >> "
            "/ToUnicode 8 0 R >>",
            stream("", "1 0 0 0 1 1 d1 0 0 1 rg 0 0 1 1 re f"), stream("", "2 0 d0 0 0 1 1 re f 0 0 1 rg 1 0 1 1 re f"),
            stream("", "begincmap 1 begincodespacerange <00> <FF> endcodespacerange 2 beginbfchar "
                       "<01> <006600660069> <0002> <D83DDE00> endbfchar endcmap")};
}

TEST(DistilledPDFPages, keepDrawnGlyphsAsText) {
    // At a size of 10, a square of the font is one column. The second glyph is two wide, so red,
    // green and red text give RB, GB and RB. Drawn glyphs don't clip, so after 7 Tr the cyan fills
    // all columns. The last case changes from half to full opacity: a gray, which is shown as ?,
    // and then black.
    const struct {
        const char *content, *text, *columns;
    } cases[] = {
        {"1 0 0 rg <0101> Tj 0 1 0 rg <01> Tj", "ffiffiffi", "RRG....."},
        // A glyph with colours of its own takes that of the text where it sets none.
        {"1 0 0 rg <02> Tj 0 1 0 rg <02> Tj 1 0 0 rg <02> Tj", "\U0001F600\U0001F600\U0001F600", "RBGBRB.."},
        {"3 Tr <0102> Tj", "ffi\U0001F600", "........"},
        {"7 Tr <01> Tj ET 0 1 1 rg 0 0 80 10 re f BT", "ffi", "CCCCCCCC"},
        {"/A gs 0 g <01> Tj /B gs <01> Tj", "ffiffi", "?#......"},
    };
    for (const auto& c : cases) {
        const std::string content = std::string("BT /F 10 Tf ") + c.content + " ET";
        const PDFFile file = distil(
            jobOfPDF(PdfText(onePage(content, "/Font << /F 5 0 R >> /ExtGState << /A << /ca .5 >> /B << /ca 1 >> >>",
                                     "/MediaBox [0 0 80 10]", drawnFont()))
                         .withTable()),
            "/AllowTransparency true /CompatibilityLevel 1.4");
        EXPECT_EQ(file.messages + file.complaints() + file.run("pdftotext $F - | tr -d ' \\f\\n'"), c.text)
            << c.content;
        EXPECT_EQ(columnsOf(file), c.columns) << c.content << file.text();
    }
}

// The font leaves the resources to the forms that show it.
TEST(DistilledPDFPages, tellDrawnGlyphsOfTwoFormsApart) {
    // Each form has a /G of its own under the same name, with the opacity given. The text is
    // otherwise the same but for its place.
    const auto form = [](const std::string& place, const std::string& opacity) {
        return stream("/Subtype /Form /BBox [0 0 80 10] /Resources << /Font << /F 5 0 R >> /ExtGState << /G << /ca " +
                          opacity + " >> >> >>",
                      "BT /F 10 Tf " + place + " 0 Td <01> Tj ET");
    };
    std::vector<std::string> objects = drawnFont();
    // The glyph now uses /G, which the font doesn't define, so it means what the form around it
    // says. It replaces object 6, the first glyph.
    objects[1] = stream("", "1 0 0 0 1 1 d1 /G gs 0 0 1 1 re f");
    // The font takes objects 5 to 8, so the forms become 9, 10 and 11, as the page's resources
    // have them.
    objects.insert(objects.end(), {form("0", ".5"), form("10", "1"), form("20", ".5")});
    const PDFFile file =
        distil(jobOfPDF(PdfText(onePage("/A Do /B Do /C Do", "/XObject << /A 9 0 R /B 10 0 R /C 11 0 R >>",
                                        "/MediaBox [0 0 80 10] /Group << /S /Transparency /CS /DeviceRGB >>", objects))
                            .withTable()),
               "/AllowTransparency true /CompatibilityLevel 1.4");
    EXPECT_EQ(file.messages + file.complaints() + file.run("pdftotext $F - | tr -d ' \\f\\n'"), "ffiffiffi");
    // The glyph is half black, black, half black. Keeping one version of it for its code alone
    // would give three equal columns.
    EXPECT_EQ(columnsOf(file), "?#?.....") << file.text();
    EXPECT_EQ(countOf(file.text(), "/Transparency"), 1) << file.text(); // the page's own group
}

TEST(DistilledPDFPages, keepTheProfilesBeneathSpotColours) {
    const std::string profile = platform::read_bytes("/usr/share/color/icc/ghostscript/a98.icc");
    // Full tint gives 0 1 0 in the profile's space. The open string is used twice, for a
    // Separation and for a DeviceN space, and the Separation is also the base of a palette.
    const std::string tint = " << /FunctionType 2 /Domain [0 1] /C0 [1 1 1] /C1 [0 1 0] /N 1 >>]",
                      spot = "[/Separation /Leaf [/ICCBased 5 0 R]" + tint;
    const std::string page =
        jobOfPDF(PdfText(onePage("/S cs 1 sc 0 0 2 4 re f /N cs 1 sc 2 0 2 4 re f /I cs 0 sc 4 0 2 4 re f",
                                 "/ColorSpace << /S " + spot + " /N [/DeviceN [/Leaf] [/ICCBased 5 0 R]" + tint +
                                     " /I [/Indexed " + spot + " 0 <FF>] >>",
                                 "", {stream("/N 3", profile)}))
                     .withTable());
    const PDFFile file = distil(page);
    EXPECT_EQ(file.messages + file.complaints(), "");
    // If one of the three spaces had been put on device colours, the name would occur again.
    EXPECT_EQ(countOf(file.text(), "/DeviceRGB"), 1) << file.text(); // the profile's own alternate
}

// The job's default space turns red into blue.
TEST(DistilledPDFPages, keepTheirProfilesWhereDeviceColoursAreCIEBased) {
    const std::string profile = platform::read_bytes("/usr/share/color/icc/ghostscript/a98.icc");
    // The matrix sends the first component to Z alone, 1.089, and the third to X, so 1 0 0 is seen
    // as blue. The default space is set by the job around the page, before the PDF is run.
    const PDFFile file = distil(
        R"(/DefaultRGB [/CIEBasedABC << /WhitePoint [0.9505 1 1.089] /MatrixABC [0 0 1.089 0 1 0 0.9505 0 0] >>]
           /ColorSpace defineresource pop << /UseCIEColor true >> setpagedevice )" +
        jobOfPDF(PdfText(onePage("/P cs 1 0 0 sc 0 0 4 4 re f 1 0 0 rg 4 0 4 4 re f",
                                 "/ColorSpace << /P [/ICCBased 5 0 R] >>", "", {stream("/N 3", profile)}))
                     .withTable()));
    EXPECT_EQ(file.messages + file.complaints(), "");
    // Both halves are 1 0 0. The left one is in the page's profile and stays red; the right one is
    // a device colour, so it goes through the job's default space.
    EXPECT_EQ(file.picture().substr(0, 8), "RRRRBBBB");
}

} // namespace
