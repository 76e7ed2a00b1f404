// Whatever is written here is read again by our own reader, which is strict.
#include "drunvexa/xpsout/xpsoutput.h"

#include "drunvexa/annotation.h"
#include "drunvexa/annotationprinter.h"
#include "drunvexa/form.h"
#include "drunvexa/pdfdoc/annotations/annotationvalues.h"
#include "drunvexa/pdfin/pdftest.h"
#include "drunvexa/textrun.h"
#include "drunvexa/xpsin/xpstest.h"
#include "drunvexa/xpsout/annotations.h"

#include "common/libcmm/colormanager.h"
#include "common/libcmm/testprofiles.h"
#include "common/pdfobjects/pdfobjectstore.h"
#include "common/support/xmlwriter.h"
#include "common/xpspackage/xpspackage.h"
#include "controller/values/filespec.h"
#include "dom/domclassid.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/documents/domoutline.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domimagebrush.h"
#include "dom/resources/domfontopentype.h"
#include "dom/nodes/domsearch.h"
#include "dom/documents/domtarget.h"
#include "platform/testhost.h"
#include "transforms/colour/colourconverter.h"
#include "transforms/images/imageencoder.h"
#include "transforms/scanners/linkscanner.h"

#include <malloc.h>

using namespace DIZ;

namespace DrunVexa {

namespace {

using Assembly = shared_ptr<IDocumentAssembly>;
using Settings = std::vector<std::pair<const char*, const char*>>;
using pdftest::stream;

// The fixture takes documents through memory from one format to another and compares what comes
// out. A test builds its source, as PDF objects through openPDF or as XPS parts through
// TestPackage, passes it to write, and then reads the bytes again with read or looks into a single
// part with getPart. Pictures are compared by countDifferences, which draws both pages; markup is
// searched as text. The root object comes from the base class and serves the inputs, outputs and
// streams alike.
class XPSOutput : public XPSTest {
protected:
    // A fresh output is made per call, so no setting reaches the next write. The settings are
    // applied in the order of the list. That matters: as the header says, setters turn the copying
    // of parts off, so a test that wants copying together with another setting has to name copying
    // last.
    CEDLString write(const Assembly& assembly, const Settings& settings = {}, eFormat format = eFormatXPS) {
        const shared_ptr<IOutput> output = IOutput::create(root, format);
        for (const auto& [key, value] : settings)
            output->setParameter(key, value);
        return write(*output, assembly);
    }
    // Takes an output that the caller has set up, so that one output can write several times, as
    // in settingsChangeThePackage. The stream is open for both directions: the output sees it as
    // an IOutputStream, and once writeAssembly has returned the bytes are read from the same
    // object.
    CEDLString write(IOutput& output, const Assembly& assembly) {
        CIORAMemoryStreamClassParams params;
        const auto file = makeStream<IRAInputOutputStream>(root.get(), params);
        file->open();
        output.writeAssembly(assembly, shared_ptr<IOutputStream>(file));
        CEDLString bytes;
        IInputStream::readAllToString(file, bytes);
        return bytes;
    }
    // The bytes are parsed by a new input of the given format. It has to be the format that they
    // were written in; the default is XPS, so callers that wrote PDF, PostScript or OpenXPS pass
    // it here a second time.
    Assembly read(const CEDLString& bytes, eFormat format = eFormatXPS) {
        return IInput::create(root, format)->open(shared_ptr<IInputStream>(memory(bytes)));
    }
    // Its page is 72 by 144 points, and object 3.
    Assembly openPDF(const pdftest::Objects& changes) {
        // The changes are laid over a document of one page by object number. Number 1 is the
        // catalogue, 2 the page tree, 3 the page and 4 its contents; objects that a test adds
        // mostly start at 10. Pictures have one pixel per XPS unit, which is 1/96 inch, so this
        // page is 96 by 192 pixels. The PDF point (36, 108) is at pixel (48, 48), since pictures
        // count from the top.
        return read(pdftest::makePDF(pdftest::with(pdftest::onePage, changes)), eFormatPDF);
    }
    // Both indexes start at 0. The page index comes before that of the document although the
    // document is looked up first, so pageOf(source, 0, 1) is the first page of the second
    // document.
    static shared_ptr<IPage> pageOf(const Assembly& assembly, uint32_t page = 0, uint32_t document = 0) {
        return assembly->getDocument(document)->getPage(page);
    }
    // The first page's paths count, and those that its annotations add in print.
    int countPrintedPaths(const Assembly& source) {
        const auto content = CAnnotationPrinter(root).takeContent(*source->getDocument(0), *pageOf(source));
        int paths = 0;
        // The callback returns false at each node, so the search finds nothing and goes through
        // the whole tree. If it returned true at a path, the walk would end there with a count of
        // 1.
        containsNode(*content, [&paths](IDOMNode& node) {
            paths += node.getNodeType() == eNodePath;
            return false;
        });
        return paths;
    }
    // Empty when there is no such part.
    CEDLString getPart(const CEDLString& package, const CEDLString& name) {
        // Names may have a leading slash or none; callers use both forms. An absent part gives an
        // empty string, in which no search finds anything, so a check that some markup is missing
        // proves something only beside another check that shows the part itself.
        const shared_ptr<IZip> zip = IZip::open(root, memory(package), nullptr);
        CEDLString text;
        if (uint32_t pieces; zip->partExists(name, pieces))
            IInputStream::readAllToString(zip->getPartStream(name), text);
        return text;
    }
    // Returns the width and height of the first image, which must be a PNG file.
    std::pair<int, int> getImageSize(const CEDLString& package) {
        // In a PNG file the signature takes 8 bytes, and the length and name of the header chunk 8
        // more. The width follows at byte 16 and the height at byte 20, in four bytes each with
        // the highest first. Hence 24 bytes are needed; a shorter or absent image gives a size of
        // 0 by 0, which the callers' expectations then reject.
        const CEDLString image = getPart(package, "Resources/image1.png");
        if (image.size() < 24)
            return {0, 0};
        // Only the lower two of the four bytes are read, which is enough up to 65,535 pixels. A
        // width of 320 has the bytes 1 and 64 at 18 and 19, and 1 * 256 + 64 is 320. The casts
        // keep bytes above 127 from counting as negative.
        const auto read = [&](size_t at) { return uint8_t(image[at]) * 256 + uint8_t(image[at + 1]); };
        return {read(18), read(22)};
    }
    // Counts samples, of which a pixel has three, so one pixel that turns from black to white
    // counts as 3. A sample counts if it is off by more than the tolerance, not if it is off by
    // just that much. The first page of the first document is drawn on both sides. A page of 72 by
    // 144 points has 96 * 192 * 3 = 55,296 samples, against which the limits in the tests are to
    // be seen.
    uint32_t countDifferences(const Assembly& a, const Assembly& b, int tolerance) {
        const Picture first = draw(pageOf(a)->getContent()), second = draw(pageOf(b)->getContent());
        EXPECT_EQ(first.samples.size(), second.samples.size());
        uint32_t count = 0;
        // The expectation above doesn't end the function, so with pictures of different sizes the
        // loop still runs and must stay within the shorter one.
        for (size_t i = 0; i < std::min(first.samples.size(), second.samples.size()); ++i)
            count += std::abs(first.samples[i] - second.samples[i]) > tolerance;
        return count;
    }
    // Rectangles go through a change of units and are written as decimal text, so they come back
    // with small errors. Whole numbers make them comparable, and a vector of them is printed by
    // the test library when a comparison fails.
    static std::vector<long> rounded(const Rect& rect) {
        return {std::lround(rect.x), std::lround(rect.y), std::lround(rect.width), std::lround(rect.height)};
    }
};

} // namespace

// Each drawing brings one feature that XPS expresses in another way or not at all, such as dashes,
// escaped characters, clipping by text, tilings, blend modes, soft masks, sheared gradients and
// transfer functions. The resources are the same for all, so a new drawing needs only a new string
// unless it wants a new resource.
TEST_F(XPSOutput, pagesOfPDFLookTheSame) {
    // The exponent 2 makes the colour change unevenly: in the middle of the ramp only 0.5 * 0.5 =
    // 0.25 of the way to blue is done. Two gradient stops alone would show half of it there, so a
    // correct result needs more stops between them.
    const CEDLString ramp = "/ColorSpace/DeviceRGB/Function<</FunctionType 2/Domain[0 1]/N 2/C0[1 0 0]/C1[0 0 1]>>";
    // The numbers 10, 11 and 12 in here are the tiling, the group of the soft mask and the image
    // that are added with the page below. The graphics states are named in the drawings by what
    // they switch on.
    const CEDLString resources =
        "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>/Pattern<</P 10 0 R>>/XObject<</I 12 0 R>>"
        "/ExtGState<</Half<</ca 0.5>>/Through<</ca 0.5/TK false>>/Times<</BM/Multiply>>/Mask<</SMask<</S/Luminosity/G "
        "11 0 R>>>>"
        "/Negative<</TR<</FunctionType 2/Domain[0 1]/N 1/C0[1]/C1[0]>>>>>>"
        "/Shading<</Axial<</ShadingType 2/Coords[9 0 63 0]" +
        ramp + ">>/Cone<</ShadingType 3/Coords[60 72 0 24 72 18]" + ramp + ">>>>";
    // The first text contains &, < and a quotation mark, which markup must escape. In that drawing
    // mode 7 adds the last letters to the clip, so the green rectangle after it shows only inside
    // of them. The matrix before the axial shading shears it, and the last line but one is a
    // hairline whose matrix stretches x by 18 and leaves y alone.
    const char* const drawings[] = {
        "1 0 0 rg 9 9 36 36 re f 6 w [9 3] 0 d 18 18 36 90 re S",
        "BT /F 36 Tf 3 30 Td (a&<\") Tj 0 45 Td 1 Tr (bc) Tj 0 36 Td 7 Tr (de) Tj ET 0 1 0 rg 0 0 72 144 re f",
        "/Pattern cs /P scn 0 0 72 72 re f",
        "1 1 0 rg 0 0 36 144 re f /Half gs 0 0 1 rg 18 18 36 36 re f /Times gs 18 72 36 36 re f",
        "/Mask gs 0 0 72 144 re f",
        "1 0.5 -0.3 2 9 0 cm /Axial sh",
        "/Cone sh",
        "36 0 0 72 18 18 cm /I Do",
        "/Negative gs 1 0.2 0 rg 9 9 54 36 re f 0.7 g BT /F 60 Tf 3 72 Td (ab) Tj ET",
        "/Negative gs 36 0 0 72 18 18 cm /I Do",
        "0 w 18 0 0 1 0 0 cm 1 9 m 1 135 l S",
        "/Through gs BT /F 144 Tf -100 Tc 0 20 Td (HH) Tj ET", // one shows through the other
    };
    for (const char* drawing : drawings) {
        const Assembly source = openPDF(
            {{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + resources + ">>>>"},
             {4, stream(drawing)},
             {10, stream("0 1 0 rg 0 0 6 6 re f",
                         "/PatternType 1/PaintType 1/TilingType 2/BBox[0 0 9 9]/XStep 12/YStep 12/Resources<<>>")},
             {11,
              stream("0.5 g 9 9 45 45 re f", "/Subtype/Form/BBox[0 0 72 144]/Group<</S/Transparency/CS/DeviceGray>>")},
             {12, stream("z000z0", "/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB")}});
        // The format goes to both write and read, as the two flavours use different namespaces. Of
        // the 55,296 samples of the page, fewer than 700 may be off by more than 12, which is
        // about 1.3 percent and leaves room for the edges of shapes and letters.
        for (const eFormat format : {eFormatXPS, eFormatOpenXPS})
            EXPECT_LT(countDifferences(source, read(write(source, {}, format), format), 12), 700u) << drawing;
    }
}

TEST_F(XPSOutput, linesKeepTheirWeightInPictures) {
    // Writes the drawing with pictures of the given resolution and returns the page as it is read
    // again. The graphics state Times multiplies, which XPS has no means for, so what is drawn
    // under it has to become part of a picture.
    const auto convert = [this](const CEDLString& drawing, const char* resolution) {
        const Assembly source = openPDF({
            {3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</ExtGState<</Times<</BM/Multiply>>>>>>>>"},
            {4, stream(drawing)},
        });
        return pageOf(read(write(source, {{"renderresolution", resolution}})))->getContent();
    };
    const auto findDarkest = [&](const CEDLString& width) {
        // The yellow rectangle covers the page after the line has been drawn, so the line takes
        // part in the blending and has to go into the picture with it.
        const CEDLString drawing = width + " w 0 20.1 m 72 20.1 l S /Times gs 1 1 0 rg 0 0 72 144 re f";
        const std::vector<uint8_t> samples = draw(convert(drawing, "150")).samples;
        int darkest = 255;
        // Only the red samples are looked at. Multiplying by yellow leaves red and green as they
        // are and takes blue to 0 everywhere, so blue would say nothing about the line, while red
        // is 255 wherever there is none.
        for (size_t i = 0; i < samples.size(); i += 3)
            darkest = std::min<int>(darkest, samples[i]);
        return darkest;
    };
    const int fine = findDarkest("0.05");
    // A line of 0.05 points covers 0.05 * 150 / 72, or about a tenth, of a pixel in the picture.
    // It should darken its row by about that share, to some 230 of 255. Below 150 it would have
    // been made thicker, and at 250 or above it would have been lost.
    EXPECT_GT(fine, 150);
    EXPECT_LT(fine, 250);
    EXPECT_LT(findDarkest("0"), 100) << "XPS has no hairlines; beside a picture, too, they are one unit wide";

    // At 1200 dots per inch one pixel of a picture is only 96 / 1200 = 0.08 units high. A hairline
    // that was drawn one pixel thick would thus give a path far lower than the one unit that is
    // asked for here.
    const auto isWhole = [](IDOMNode& node) {
        return node.getNodeType() == eNodePath && node.getBounds(true, true).height >= 1;
    };
    EXPECT_TRUE(containsNode(*convert("/Times gs 0 w 0 20.1 m 72 20.1 l S", "1200"), isWhole))
        << "the picture of a hairline alone";
}

// A sharp corner needs room for its tip. Otherwise the picture would only take in the text around the stroke.
TEST_F(XPSOutput, picturesOfStrokesAreAsLargeAsTheirInk) {
    // Returns the width and height in pixels of the picture that replaces the stroke. The stroke
    // is 9 points wide and multiplied, so it can't stay a path.
    const auto convert = [this](const char* line) {
        return getImageSize(write(openPDF(
            {{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</ExtGState<</Times<</BM/Multiply>>>>>>>>"},
             {4, stream(CEDLString("/Times gs 1 0.5 0 RG 9 w ") + line)}})));
    };
    // Pictures have 150 dots per inch by default and a point is 1/72 inch, so 40 points are about
    // 83 pixels.
    constexpr double pixelsPerPoint = 150 / 72.0;
    // The ink of this line is 18 points long, since its ends are flat. The limit of 40 leaves some
    // room around it, but not room for a mitre at the default limit of 10, which could reach 45
    // points to either side.
    EXPECT_LT(convert("27 60 m 45 60 l S").first, 40 * pixelsPerPoint);
    // The square measures 18 points along its middle line and 18 + 9 = 27 with the stroke. Its
    // right angles have short tips, which add nothing beyond that.
    EXPECT_LT(convert("27 60 18 18 re S").first, 40 * pixelsPerPoint);
    // The sides rise 80 points over 16, so half the angle at the top has a sine of about 0.196.
    // The tip then reaches 4.5 / 0.196, or about 23 points, beyond the corner at 100, hence the
    // 123. The ratio of mitre to width is about 5.1, below the default limit of 10, so the tip
    // isn't cut off. The second path has curves that arrive at the corner in the same directions,
    // so its tip is as long.
    for (const char* corner : {"20 20 m 36 100 l 52 20 l S", "20 20 m 28 60 36 100 y 44 60 52 20 v S"})
        EXPECT_GT(convert(corner).second, (123 - 20) * pixelsPerPoint) << corner;
}

// XPS has no hairlines, so they become one unit thick, which is 0.75 points.
TEST_F(XPSOutput, hairlinesAreEquallyThickWhateverTheirMatrix) {
    // These are what the hairlines below should look like: the same places with a width of 0.75
    // points and no matrix. The dashes are 18 points long and as far apart.
    const CEDLString thickLines = "0.75 w 0 36 m 72 36 l 0 72 m 72 72 l 36 0 m 36 144 l S",
                     thickDashes = "0.75 w [18] 0 d 0 36 m 72 36 l 0 72 m 72 72 l S 36 0 m 36 144 l S";
    // The matrices put the ends of each line at the same places as in its partner: with 360 and
    // 0.36, x = 0.2 becomes 72 and y = 100 becomes 36. The dashes are scaled along with them, so
    // they have to be 0.05 long across and 50 long down to become 18. In the last two pairs the
    // text matrix makes up for the uneven scale: 2 * 36 and 200 * 0.36 are both 72. A dash of 9999
    // is longer than the letter's outline, so it leaves no gap but still takes the way of dashed
    // lines.
    const struct {
        CEDLString hairlines, thickLines;
    } cases[] = {
        {"36 0 0 36 0 0 cm 0 w 0 1 m 2 1 l 0 2 m 2 2 l 1 0 m 1 4 l S", thickLines},
        {"0.1 0 0 0.1 0 0 cm 0 w [180] 0 d 0 360 m 720 360 l S", "0.75 w [18] 0 d 0 36 m 72 36 l S"},
        {"360 0 0 0.36 0 0 cm 0 w 0 100 m 0.2 100 l 0 200 m 0.2 200 l 0.1 0 m 0.1 400 l S", thickLines},
        {"360 0 0 0.36 0 0 cm 0 w [0.05] 0 d 0 100 m 0.2 100 l 0 200 m 0.2 200 l S [50] 0 d 0.1 0 m 0.1 400 l S",
         thickDashes},
        {"360 0 0 0.36 0 0 cm /Form Do", thickLines},
        {"/Times gs 360 0 0 0.36 0 0 cm /Form Do", "/Times gs " + thickLines},
        {"/Times gs 0 w 36 0 0 0.36 0 0 cm BT 1 Tr 2 0 0 200 0 100 Tm /F 1 Tf (H) Tj ET",
         "/Times gs 0.75 w BT 1 Tr 0 36 Td /F 72 Tf (H) Tj ET"},
        {"/Times gs 0 w [9999] 0 d 36 0 0 0.36 0 0 cm BT 1 Tr 2 0 0 200 0 100 Tm /F 1 Tf (H) Tj ET",
         "/Times gs 0.75 w [9999] 0 d BT 1 Tr 0 36 Td /F 72 Tf (H) Tj ET"},
    };
    // The fine resolution is for the cases that multiply and so become pictures. There one unit is
    // 1200 / 96 = 12.5 pixels, so the thickness of a line can be rounded without a visible
    // difference. Form has its hairlines inside, where the matrix of the page has to be taken into
    // account too.
    const auto convert = [this](const CEDLString& drawing) {
        return read(write(
            openPDF(
                {{3,
                  "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</Form 10 0 R>>/ExtGState<</Times<</BM"
                  "/Multiply>>>>/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>>>"},
                 {4, stream(drawing)},
                 {10, stream("0 w 0 100 m 0.2 100 l 0 200 m 0.2 200 l 0.1 0 m 0.1 400 l S",
                             "/Subtype/Form/BBox[0 0 1 400]")}}),
            {{"renderresolution", "1200"}}));
    };
    // Fewer than one means that no sample at all may be off by more than 12. The same conversion
    // is done to both sides, so that pictures are compared with pictures.
    for (const auto& [hairlines, thickLines] : cases)
        EXPECT_LT(countDifferences(convert(hairlines), convert(thickLines), 12), 1u) << hairlines;
}

TEST_F(XPSOutput, aHairlineAroundFilledLettersDoesNotHideThem) {
    // Returns the first stroke thickness in the page, or 0 if nothing is stroked. That 0 fails
    // each of the expectations, since they ask for at least about 0.1.
    const auto getThickness = [this](const CEDLString& text) {
        const CEDLString page = getPart(
            write(openPDF({{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Type/Font/Subtype/Type1"
                               "/BaseFont/Helvetica>>>>>>>>"},
                           {4, stream("0 w BT 9 36 Td " + text + " ET")}})),
            "/Documents/1/Pages/1.fpage");
        constexpr std::string_view name = "StrokeThickness=\"";
        const size_t at = page.find(name);
        return at == page.npos ? 0 : std::atof(page.c_str() + at + name.size());
    };
    // Mode 2 fills and strokes. At 10 points a stroke of 0.75 would fill the small openings of the
    // letter, and 0.1, a hundredth of the size, is expected instead. At 100 points a hundredth
    // would be 1, which is more than a hairline gets, so it stays at 0.75. Mode 1 has no filling
    // that could be hidden, and there 0.75 is right at 10 points as well.
    EXPECT_NEAR(getThickness("2 Tr /F 10 Tf (a) Tj"), 0.1, 0.001);
    EXPECT_NEAR(getThickness("2 Tr /F 100 Tf (a) Tj"), 0.75, 0.001);
    EXPECT_NEAR(getThickness("1 Tr /F 10 Tf (a) Tj"), 0.75, 0.001);
}

// The viewport is 1200 units on each side on a page of 40, and the viewbox is just as large, so
// nothing is scaled. Without tiling the brush can be written without a picture, while the tiling
// one is expected as an image brush.
TEST_F(XPSOutput, visualBrushesStayAsLargeAsTheyAreUnlessTheyTile) {
    for (const bool tiles : {false, true}) {
        // This is the rest of the Viewport attribute together with the whole TileMode attribute.
        // The quotation mark in the middle closes the one that is opened just before it is
        // inserted.
        const CEDLString size = "0,0,1200,1200' TileMode='" + CEDLString(tiles ? "Tile" : "None") + "'";
        const TestPackage source = TestPackage::ofPage(
            "<Path Data='M 0,0 L 40,0 40,40 0,40 Z'><Path.Fill><VisualBrush ViewboxUnits='Absolute' "
            "ViewportUnits='Absolute' Viewbox='0,0,1200,1200' Viewport='" +
            size +
            "><VisualBrush.Visual><Path Fill='#123456' Data='M 9,9 L 30,9 30,30 Z'/></VisualBrush.Visual>"
            "</VisualBrush></Path.Fill></Path>");
        // Setting renamefonts has a side effect that is needed here: it ends the copying of parts,
        // so the page is really written anew and gets a name of the output's own. A copied page
        // would keep its bytes and its old name.
        const CEDLString page = getPart(write(open(source), {{"renamefonts", "true"}}), "/Documents/1/Pages/1.fpage");
        EXPECT_EQ(page.find("ImageBrush") != page.npos, tiles) << page;
    }
}

// A map has thousands of marks in a few patterns.
TEST_F(XPSOutput, marksSharePatterns) {
    // The expected number of patterns is that of the visual brushes in the page. X is drawn at two
    // sizes, and one brush does for both as long as the cell only scales with it. A hairline is
    // one unit thick at either size, so the two cells differ and two brushes are right. Q contains
    // P, so it needs a brush for each of them.
    struct {
        const char *drawing, *cell;
        int patterns;
        uint32_t differences = 100; // samples of the picture
    } cases[] = {
        {"/Pattern cs /P scn 0 0 m 72 0 l 36 72 l f /P scn 0 90 m 72 90 l 36 144 l f", "0 0 m 6 6 l S", 1},
        {"/Pattern cs /P scn 0 0 72 72 re f 0 90 m 72 90 l 36 144 l f", "0 0 9 9 re f", 1}, // no gaps between the tiles
        {"/X Do 2 0 0 2 0 72 cm /X Do", "0 0 m 6 6 l S", 1},
        {"/X Do 2 0 0 2 0 72 cm /X Do", "0 w 0 0 m 6 6 l S", 2, 2000}, // XPS has no hairlines.
        {"/Pattern cs /Q scn 0 0 m 72 0 l 36 72 l f 0 90 m 72 90 l 36 144 l f", "0 0 m 6 6 l S", 2},
    };
    // The dictionary of resources is left open at the end, so that one cell can close it at once
    // and the other can add the pattern that it uses.
    const CEDLString pattern = "/PatternType 1/PaintType 1/TilingType 2/BBox[0 0 9 9]/XStep 9/YStep 9/Resources<<",
                     resources = "/Pattern<</P 10 0 R/Q 12 0 R>>";
    for (const auto& c : cases) {
        const Assembly source = openPDF(
            {{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + resources + "/XObject<</X 11 0 R>>>>>>"},
             {4, stream(c.drawing)},
             {10, stream(c.cell, pattern + ">>")},
             {11, stream("/Pattern cs /P scn 0 0 m 36 0 l 18 36 l f",
                         "/Subtype/Form/BBox[0 0 36 36]/Resources<<" + resources + ">>")},
             {12, stream("/Pattern cs /P scn 0 0 m 7 0 l 7 7 l f", pattern + "/Pattern<</P 10 0 R>>>>")}});
        const CEDLString package = write(source), page = getPart(package, "/Documents/1/Pages/1.fpage");
        int patterns = 0;
        // The blank after the name matters. Without it the search would also count the property
        // element VisualBrush.Visual inside of each brush.
        for (size_t at = 0; (at = page.find("<VisualBrush ", at)) != page.npos; ++at)
            ++patterns;
        EXPECT_EQ(patterns, c.patterns) << c.drawing << c.cell << page;
        EXPECT_LT(countDifferences(source, read(package), 12), c.differences) << c.drawing << c.cell;
    }
}

// libgxps 0.3 draws a tile at the origin first, where the clip of the page would hide it.
TEST_F(XPSOutput, aClippedPathHasATileOfItsPatternAtItsOrigin) {
    // The first area begins 9 points to the left of and below the clip, and the second is far
    // larger than the page. In both cases the writer has to choose a tile near the clip as the
    // origin, not the corner of the area.
    for (const CEDLString area : {"27 63 40 40", "-900 -900 2000 1900"}) {
        const Assembly source = openPDF(
            {{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Pattern<</P 10 0 R>>>>>>"},
             {4, stream("36 72 36 36 re W n /Pattern cs /P scn " + area + " re f")},
             {10, stream("1 0 0 rg 0 0 6 3 re f", "/PatternType 1/PaintType 1/TilingType 2/BBox[0 0 9 9]/XStep 9"
                                                  "/YStep 9/Matrix[1 0 0 1 36 72]/Resources<<>>")}});
        const CEDLString package = write(source), page = getPart(package, "/Documents/1/Pages/1.fpage");
        const size_t brush = page.find("<VisualBrush ");
        ASSERT_NE(brush, page.npos) << page;
        // The cut at the first > leaves just the attributes of the brush. A transform there would
        // shift the tiles against the path, where the shift is wanted on the path itself.
        EXPECT_EQ(page.substr(brush, page.find('>', brush) - brush).find("Transform"), page.npos) << page;
        // This matches a transform that only moves. What follows it is the distance to the right,
        // which is read below.
        constexpr std::string_view move = "RenderTransform=\"1,0,0,1,";
        const size_t place = page.find(move);
        ASSERT_NE(place, page.npos) << page;
        const double x = std::atof(page.c_str() + place + move.size());
        // The clip reaches from 36 to 72, and the tiles begin at 36, 45, 54 and 63. The origin has
        // to be one of these for a tile to lie inside the clip; the tenth on either side allows
        // for rounding.
        EXPECT_TRUE(x > 35.9 && x < 63.1) << page; // The tile is 9 wide.
        EXPECT_EQ(countDifferences(source, read(package), 12), 0u);
    }
}

// In the hole of a ring, libgxps 0.3 would lose the whole tile.
TEST_F(XPSOutput, aPatternFillsTheShapeThatItIsClippedTo) {
    // The two rectangles leave a ring if every second area counts, which is what the star in f*
    // and W* asks for. The marks decide whether the ring is filled itself or serves as the clip
    // for something larger.
    const auto openRing = [this](const CEDLString& marks) {
        return openPDF({{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Pattern<</P 10 0 R>>>>>>"},
                        {4, stream("q 20 20 60 60 re 35 35 30 30 re " + marks + " Q")},
                        {10, stream("1 0 0 rg 0 0 6 3 re f", "/PatternType 1/PaintType 1/TilingType 2/BBox[0 0 9 9]"
                                                             "/XStep 9/YStep 9/Resources<<>>")}});
    };
    // Counts the clips on the page but not those inside the patterns, which stand in the resources
    // before it. If the page has no resources the first search fails, the second one then starts
    // behind the end, and the count is 0.
    const auto countClips = [this](const CEDLString& package) {
        const CEDLString page = getPart(package, "/Documents/1/Pages/1.fpage");
        uint32_t count = 0;
        // The position is moved on by one before the next search, which would otherwise find the
        // same attribute for ever.
        for (size_t place = page.find("</FixedPage.Resources>"); (place = page.find(" Clip=", place)) != page.npos;)
            ++place, ++count;
        return count;
    };
    // Here the pattern fills the ring directly, without any clip in the source. A clipped
    // rectangle with the same pattern must need no more clips than this, so the output has to fill
    // the shape of the clip in its place. The yellow ground, if there is one, has to do the same.
    const uint32_t clipsOfPage = countClips(write(openRing("/Pattern cs /P scn f*")));
    for (const CEDLString ground : {"", "1 1 0 rg 0 0 100 100 re f "}) {
        const Assembly source = openRing("W* n " + ground + "/Pattern cs /P scn 0 0 100 100 re f");
        const CEDLString package = write(source);
        EXPECT_EQ(countClips(package), clipsOfPage) << ground;
        EXPECT_EQ(countDifferences(source, read(package), 12), 0u) << ground;
    }
}

// libgxps 0.3 draws others elsewhere, and ellipses as circles. MuPDF 1.21 sees no opacity but that of the stops.
TEST_F(XPSOutput, radialGradientsBecomeCirclesWithoutTransformation) {
    // The four matrices move, turn with uneven scales, mirror and shear. Together with the radii
    // of 20 and 15 each gives an ellipse on the page, or a circle only by chance of the matrix,
    // and the path's own transform is slanted as well.
    for (const CEDLString transform : {"1,0,0,1,30,40", "0,2,-1,0,50,40", "0.6,0.8,0.8,-0.6,40,40", "1,1,0,1,30,40"}) {
        const Assembly source = open(TestPackage::ofPage(
            "<Path Data='M 0,0 H 90 V 90 H 0 Z' Clip='M 5,5 H 90 V 70 Z' RenderTransform='0.9,0.1,0,1,2,3'><Path.Fill>"
            "<RadialGradientBrush MappingMode='Absolute' Center='5,0' GradientOrigin='9,3' RadiusX='20' RadiusY='15' "
            "Opacity='0.5' "
            "Transform='" +
            transform +
            "'><RadialGradientBrush.GradientStops><GradientStop Color='#ff0000' Offset='0'/><GradientStop "
            "Color='#0000ff' "
            "Offset='1'/></RadialGradientBrush.GradientStops></RadialGradientBrush></Path.Fill></Path>"));
        // The setting makes the writer produce the page itself; a copied page would still have the
        // old brush.
        const CEDLString package = write(source, {{"renamefonts", "true"}}),
                         page = getPart(package, "/Documents/1/Pages/1.fpage");
        const size_t start = page.find("<RadialGradientBrush ");
        ASSERT_NE(start, page.npos) << page;
        // Only the attributes of the brush are taken, up to the end of its start tag. The path
        // around it may have a transform, and has to have one if the circle is to appear as an
        // ellipse.
        const CEDLString brush = page.substr(start, page.find('>', start) - start);
        const auto getRadius = [&](std::string_view name) {
            return std::atof(brush.c_str() + brush.find(name) + name.size());
        };
        // Circles without a transform of the brush mean that the whole distortion has moved to the
        // element that is painted, whose outline must then be turned back to stay in place. The
        // comparison of pictures at the end proves that it did.
        EXPECT_EQ(brush.find("Transform"), brush.npos) << brush;
        EXPECT_EQ(brush.find("Opacity"), brush.npos) << brush;
        // The opacity of the brush goes into its stops: 0.5 of 255 is 127.5, which is rounded to
        // 128, or 80 in hexadecimal, in front of the red.
        EXPECT_NE(page.find("\"#80ff0000\""), page.npos) << page;
        // Without this the next line could be satisfied by two radii of 0.
        EXPECT_GT(getRadius("RadiusX=\""), 0) << brush;
        EXPECT_EQ(getRadius("RadiusX=\""), getRadius("RadiusY=\"")) << brush;
        EXPECT_EQ(countDifferences(source, read(package), 12), 0u) << transform;
    }
}

// libgxps 0.3 would show the first page's patterns on all others.
TEST_F(XPSOutput, pagesNeverShareTheKeysOfPatterns) {
    // The two pages share their contents, object 4, and their pattern, object 10. So everything
    // about them is equal, and a writer that names brushes by what they contain would give both
    // the same key.
    const CEDLString page = "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Pattern<</P 10 0 R>>>>>>";
    const CEDLString package = write(
        openPDF({{2, "<</Type/Pages/MediaBox[0 0 72 144]/Count 2/Kids[3 0 R 5 0 R]>>"},
                 {3, page},
                 {4, stream("/Pattern cs /P scn 0 0 72 72 re f")},
                 {5, page},
                 {10, stream("0 0 6 6 re f",
                             "/PatternType 1/PaintType 1/TilingType 2/BBox[0 0 9 9]/XStep 9/YStep 9/Resources<<>>")}}));
    std::set<CEDLString> keys;
    for (const char* part : {"/Documents/1/Pages/1.fpage", "/Documents/1/Pages/2.fpage"}) {
        const CEDLString markup = getPart(package, part);
        const size_t key = markup.find("x:Key=");
        ASSERT_NE(key, markup.npos) << part;
        // Twelve characters hold x:Key= with its quotation mark and the first five of the key. The
        // keys have to differ within these, or else the set has one entry.
        keys.insert(markup.substr(key, 12));
    }
    EXPECT_EQ(keys.size(), 2u);
}

// libgxps 0.3 strokes nothing where a PathGeometry element has a scaling transform.
TEST_F(XPSOutput, theCurvesOfAScaledGeometryAreWrittenInPlace) {
    // The circle has the flag 4, for print, and no appearance of its own, so its shape is made
    // from the rectangle and the colour. The letter C between blanks is a curve in the short
    // syntax of paths.
    const CEDLString page =
        getPart(write(openPDF({{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[<</Subtype/Circle/Rect[9 9 60 60]"
                                   "/C[1 0 0]/F 4>>]>>"}})),
                "/Documents/1/Pages/1.fpage");
    EXPECT_PRED_FORMAT2(testing::IsSubstring, " C ", page);
    EXPECT_EQ(page.find("PathGeometry"), page.npos) << page;
}

// MuPDF 1.21 leaves out a point that has no line.
TEST_F(XPSOutput, aRoundDotIsWrittenAsALine) {
    // The path moves to a point and closes there, so it has no length. With round caps, set by 1
    // J, PDF paints a disc of 9 points. The search starts at the first path, so that no L in the
    // markup before it is taken for the line.
    const CEDLString page = getPart(write(openPDF({{4, stream("1 J 9 w 36 36 m h S")}})), "/Documents/1/Pages/1.fpage");
    EXPECT_PRED_FORMAT2(testing::IsSubstring, " L ", page.substr(page.find("<Path")));
}

// With a limit of 1, PDF bevels every corner. XPS would only cut off the tips.
TEST_F(XPSOutput, aMiterLimitOfOneIsWrittenAsABevel) {
    // The limit is the greatest ratio of the length of a mitre to the width of the line. A right
    // angle such as this one has about 1.41, and only a line that goes straight on has 1, so under
    // a limit of 1 no real corner keeps its tip.
    const CEDLString page =
        getPart(write(openPDF({{4, stream("1 M 9 w 36 36 m 60 36 l 60 60 l S")}})), "/Documents/1/Pages/1.fpage");
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "StrokeLineJoin=\"Bevel\"", page);
}

// PNG allows less in a profile than the source may have, and XPS has no Lab.
TEST_F(XPSOutput, coloursStayWithUnusualProfiles) {
    // Gives the raw bytes of a profile, so that the cases can alter them before they are put into
    // the PDF as a stream.
    const auto bytesOf = [](const shared_ptr<IDOMICCProfile>& profile) {
        CEDLString bytes;
        IInputStream::readAllToString(profile->getStream(), bytes);
        return bytes;
    };
    const CEDLString linear = bytesOf(IColorManager::create(root.get())->getScRGBProfile());
    const CEDLString lab = bytesOf(takeProfile(root.get(), cmsCreateLab4Profile(nullptr)));
    CEDLString daylight = linear;
    // The header of an ICC profile has 12 bytes at 68 for the illuminant, as three numbers of four
    // bytes. The replacement keeps the length, so all the tags stay where the profile's table says
    // they are.
    daylight.replace(68, 12, 12, '\1'); // the illuminant
    const struct {
        // isKept says whether the markup still names colours by their profile. The first profile
        // is one byte longer than its header says. Lab has to be converted, so no such colour may
        // be left, but the look has to stay in each case.
        const char* what;
        CEDLString profile;
        bool isKept;
    } cases[] = {
        {"a line end after it", linear + "\n", true}, {"another illuminant", daylight, true}, {"Lab", lab, false}};
    for (const auto& [what, profile, isKept] : cases) {
        // The same colour space is used for a filled area and for an image, since the two are
        // written in different ways: one in the markup, the other with the profile inside of the
        // image file. Three channels fit both RGB and Lab, so the page is the same in all cases.
        const Assembly source = openPDF(
            {{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 10 0 R>>/ColorSpace<</C[/ICCBased "
                 "11 0 R]>>>>>>"},
             {4, stream("/C cs 60 0.5 -40 scn 0 72 72 72 re f 72 0 0 72 0 0 cm /I Do")},
             {10, stream("z00z@p", "/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace[/ICCBased 11 0 R]")},
             {11, stream(profile, "/N 3/Range[0 100 -128 127 -128 127]")}});
        const CEDLString package = write(source);
        // The tolerance of 3 is for rounding in the conversions; beyond that no sample may differ,
        // whether the profile was kept or not.
        EXPECT_EQ(countDifferences(source, read(package), 3), 0u) << what;
        const CEDLString markup = getPart(package, "/Documents/1/Pages/1.fpage");
        EXPECT_EQ(markup.find("ContextColor") != CEDLString::npos, isKept) << what;
    }
}

// The profiles that cameras and programs write for sRGB differ in their last digits.
TEST_F(XPSOutput, photographsInSRGBAreNotCompressedAgain) {
    // The photograph is made here by our own encoder into memory, so that its bytes are known. The
    // stream serves the writer as output first and is read in full after the flush.
    CIORAMemoryStreamClassParams params;
    const auto file = makeStream<IRAInputOutputStream>(root.get(), params);
    shared_ptr<IImageFrameWriter> writer;
    const auto photograph =
        IDOMJPEGImage::createWriterAndImage(root.get(), writer, IDOMColorSpaceDeviceRGB::create(root.get()), 16, 16, 8,
                                            300, 300, 4, file, shared_ptr<IOutputStream>(file));
    // The colours change by one step per pixel. Such soft content is stored by JPEG with little
    // loss, which keeps the comparison of pictures below meaningful.
    for (int y = 0; y < 16; ++y) {
        std::vector<uint8_t> row;
        for (int x = 0; x < 16; ++x)
            row.insert(row.end(), {uint8_t(200 - x), uint8_t(40 + y), 90});
        writer->writeScanLine(row.data(), row.size());
    }
    writer->flush();
    CEDLString data;
    IInputStream::readAllToString(file, data);
    // The bytes ff da begin the compressed scan of a JPEG file. The parts before it, such as the
    // profile, may be rewritten without any loss, but if the picture were compressed again the
    // scan would change. So this tail tells the two apart.
    const CEDLString scan = data.substr(data.find("\xff\xda"));

    // A shift of 0.0002 in the red primary is about what rounding does, and the profile still
    // counts as sRGB; 0.02 is a different colour. The first Decode array changes nothing, while
    // the second inverts the samples. ColorTransform 0 says that the channels are to be taken as
    // they are. In these last cases the same scan would be shown with other colours, so it can't
    // be passed on.
    const struct {
        double redShift;
        const char* entries;
        bool isKept;
    } cases[] = {
        {0.0002, "", true},
        {0.0002, "/Decode[0 1 0 1 0 1]", true},
        {0.0002, "/Decode[1 0 1 0 1 0]", false},
        {0.0002, "/DecodeParms<</ColorTransform 0>>", false},
        {0.02, "", false},
    };
    for (const auto& [redShift, entries, isKept] : cases) {
        // A profile in the manner of sRGB is built, and its red primary is moved before the bytes
        // are taken. The tag is copied into a value first, so what the library returned isn't
        // written to.
        const cmsHPROFILE handle = cmsCreate_sRGBProfile();
        cmsCIEXYZ red = *static_cast<const cmsCIEXYZ*>(cmsReadTag(handle, cmsSigRedColorantTag));
        red.X -= redShift;
        cmsWriteTag(handle, cmsSigRedColorantTag, &red);
        CEDLString profile;
        IInputStream::readAllToString(takeProfile(root.get(), handle)->getStream(), profile);
        const Assembly source =
            openPDF({{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 10 0 R>>>>>>"},
                     {4, stream("72 0 0 72 0 0 cm /I Do")},
                     {10, stream(data, CEDLString("/Subtype/Image/Width 16/Height 16/BitsPerComponent 8/Filter"
                                                  "/DCTDecode/ColorSpace[/ICCBased 11 0 R]") +
                                           entries)},
                     {11, stream(profile, "/N 3")}});
        // With sRGB as the target an image in this profile would have to be converted, unless the
        // writer sees that the two spaces are the same for practical purposes.
        const CEDLString package = write(source, {{"targetcolorspace", "sRGB"}});
        EXPECT_EQ(getPart(package, "/Resources/image1.jpg").ends_with(scan), isKept) << redShift << entries;
        // The pictures are compared only where the file was kept. There it is the use of plain
        // sRGB for the nearly equal profile that has to stay invisible.
        if (isKept)
            EXPECT_EQ(countDifferences(source, read(package), 4), 0u) << entries;
    }
}

// Plans and imposed sheets repeat millions of marks.
TEST_F(XPSOutput, repeatedFormsAreWhole) {
    const Assembly source = openPDF({});
    IEDLClassFactory* const factory = root.get();
    // The form holds 10,001 paths and is shown 600 times, which makes 6,000,600 paths if each is
    // counted at each place. A limit that counted them so might refuse the page or cut it short.
    const Rect box{0, 0, 9, 9};
    const auto square = IDOMPathGeometry::createFromRect(factory, box);
    const shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), box);
    for (int i = 0; i < 10'000; ++i) // These paint nothing, and so are written quickly.
        form->appendChild(IDOMPathNode::create(factory, square, nullptr));
    // The one path that paints is the last child. A form that was broken off early would have lost
    // just this one.
    form->appendChild(
        IDOMPathNode::create(factory, square, IDOMSolidColorBrush::create(factory, createDeviceGrayColor(factory, 0))));
    for (int i = 0; i < 600; ++i)
        pageOf(source)->editContent()->appendChild(IDOMFormInstance::create(factory, form));
    // The scope covers both writing and reading, so the empty report means that neither side left
    // something out.
    CLossReport losses;
    const CLossScope scope(&losses);
    const Assembly written = read(write(source));
    // At least one path per instance has to be there after the journey. There may be more, since
    // the unpainted ones may or may not be written.
    EXPECT_GE(countPrintedPaths(written), 600);
    EXPECT_TRUE(losses.isEmpty());
}

TEST_F(XPSOutput, whatRepeatsWithoutEndIsRefused) {
    // The budget is fixed here, so that the outcome doesn't depend on the default or on the
    // environment in which the tests run. It has to be set before the first write.
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "200000000");
    // Each form shows the next one twice, and nowhere in the same size.
    pdftest::Objects forms = {{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</X 10 0 R>>>>>>"},
                              {4, stream("/X Do")}};
    const CEDLString form = "/Subtype/Form/BBox[0 0 72 144]";
    // The forms 10 to 39 each show the next one twice, so the plain form 40 would appear 2 to the
    // power of 30 times, more than a billion. The scales 0.9 and 0.8 keep copies from being shared
    // by size.
    for (int number = 10; number < 40; ++number)
        forms[number] = stream("0 0 9 9 re f q .9 0 0 .9 1 2 cm /X Do Q .8 0 0 .8 3 9 cm /X Do",
                               form + "/Resources<</XObject<</X " + std::to_string(number + 1) + " 0 R>>>>");
    forms[40] = stream("0 0 9 9 re f", form);
    const Assembly nested = openPDF(forms);
    // The error has to come from the count of work and not from memory or time running out, so its
    // exact number is expected.
    EXPECT_EQ(errorOf([&] { write(nested); }), errTooMuchWork);

    CEDLString annotations, marks, area;
    // One loop prepares the three cases that follow: a thousand references to the same stamp, a
    // thousand marks, and a thousand rectangles that serve as a clip.
    for (int i = 0; i < 1000; ++i) {
        annotations += "10 0 R ";
        marks += "0 0 9 9 re f ";
        area += std::to_string(i % 50) + " 0 9 9 re ";
    }
    // A thousand annotations with an appearance of a thousand marks make a million marks out of a
    // file of some kilobytes. Appearances are drawn into the page, so their content has to be
    // counted in the budget too.
    const Assembly stamped = openPDF({{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[" + annotations + "]>>"},
                                      {10, "<</Type/Annot/Subtype/Stamp/F 4/Rect[0 0 72 144]/AP<</N 11 0 R>>>>"},
                                      {11, stream(marks, form)}});
    EXPECT_EQ(errorOf([&] { write(stamped); }), errTooMuchWork);

    // Each colour of a pattern gets a copy of the cell.
    CEDLString colors = "/C cs ";
    // The colours run from .10 to .29, so the 20 are all different. PaintType 2 is a pattern
    // without a colour of its own, which gets it where it is used. Hence the cell of a thousand
    // marks is needed 20 times.
    for (int i = 0; i < 20; ++i)
        colors += "." + std::to_string(10 + i) + " 0 0 /P scn 0 0 72 72 re f ";
    const Assembly colored =
        openPDF({{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Pattern<</P 10 0 R>>"
                     "/ColorSpace<</C[/Pattern/DeviceRGB]>>>>>>"},
                 {4, stream(colors)},
                 {10, stream(marks, "/PatternType 1/PaintType 2/TilingType 1/BBox[0 0 72 72]/XStep 72"
                                    "/YStep 72/Resources<<>>")}});
    EXPECT_EQ(errorOf([&] { write(colored); }), errTooMuchWork);

    // A few marks can hold megabytes of points.
    CEDLString places;
    for (int i = 0; i < 1000; ++i)
        places += "/X Do ";
    // The form has one mark, but its clip is made of the thousand rectangles, and it is shown a
    // thousand times. Counting marks alone would find about a thousand, while a million rectangles
    // would have to be written.
    const Assembly outlined =
        openPDF({{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</X 10 0 R>>>>>>"},
                 {4, stream(places)},
                 {10, stream(area + "W n 0 0 9 9 re f", form)}});
    EXPECT_EQ(errorOf([&] { write(outlined); }), errTooMuchWork);
}

// A page may have a million marks with hard edges, and each canvas around them takes as much memory as the mark.
TEST_F(XPSOutput, marksWithHardEdgesShareACanvas) {
    const Assembly source = openPDF({});
    IEDLClassFactory* const factory = root.get();
    const Rect box{0, 0, 9, 9};
    // The paths are equal but for their edge mode, so the grouping that is looked for below can
    // come from nothing else.
    const auto add = [&](const shared_ptr<IDOMNode>& parent, eEdgeMode edges) {
        parent->appendChild(
            IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, box),
                                 IDOMSolidColorBrush::create(factory, createDeviceGrayColor(factory, 0)), {}, nullptr,
                                 1, eBlendNormal, edges));
    };
    // The order of the edge modes is hard, hard, soft, hard, hard. So there are two runs of hard
    // edges which mustn't be joined, since the soft one has its place between them in the painting
    // order.
    const shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(2, 0, 0, 2, 0, 0), box);
    for (const eEdgeMode edges : {eEdgeAliased, eEdgeAliased, eEdgeNormal, eEdgeAliased, eEdgeAliased})
        add(form, edges);
    pageOf(source)->editContent()->appendChild(IDOMFormInstance::create(factory, form, Matrix(1, 0, 0, 1, 5, 7)));
    const CEDLString page = getPart(write(source), "/Documents/1/Pages/1.fpage");
    // The form scales by 2 and its instance moves by 5 and 7. One canvas should carry both, as the
    // product 2,0,0,2,5,7, which also makes the form easy to find.
    const size_t start = page.find("<Canvas RenderTransform=\"2,0,0,2,5,7\"");
    ASSERT_NE(start, page.npos) << page;
    CEDLString order; // of the elements in the form
    // Turns the markup into a short string: a bracket for the start and end of a canvas and a p
    // for a path. Other tags add nothing. The end tag is tested first, though the order doesn't
    // matter here, as the three patterns exclude each other.
    for (size_t at = start; (at = page.find('<', at)) != page.npos; ++at)
        order += page.compare(at, 8, "</Canvas") == 0  ? ")"
                 : page.compare(at, 7, "<Canvas") == 0 ? "("
                 : page.compare(at, 5, "<Path") == 0   ? "p"
                                                       : "";
    // The outer bracket is the form, and the inner ones each hold a run of two hard edges. With a
    // canvas per mark it would begin with ((p)(p). Only the start is compared, because the rest of
    // the page follows.
    EXPECT_TRUE(order.starts_with("((pp)p(pp))")) << order << page;
}

// Readers would refuse the whole page for a curve that lacks a point.
TEST_F(XPSOutput, aPathWithHalfACurveIsRefused) {
    // An element holds a single point, and a curve takes three of the kind eCurveTo: two for
    // control and one for its end. With just two of them after the starting point the last curve
    // is incomplete. Such a path can't come from a file here, so it is put together by hand.
    const Assembly source = openPDF({});
    CDOMPointsListPathGeometryData data;
    data.factory = root.get();
    for (const eElementKind kind : {eMoveTo, eCurveTo, eCurveTo})
        data.elements.append(kind, true, {});
    const auto half = createPointsListGeometry(data);
    pageOf(source)->editContent()->appendChild(IDOMPathNode::create(
        data.factory, half, IDOMSolidColorBrush::create(data.factory, createDeviceGrayColor(data.factory, 0))));
    // The whole write fails with errBadPath instead of leaving the path out, so the caller learns
    // of it.
    EXPECT_EQ(errorOf([&] { write(source); }), errBadPath);
}

TEST_F(XPSOutput, settingsChangeThePackage) {
    // The image has 64 by 64 pixels on an inch.
    CEDLString samples;
    // The image needs 3 * 64 * 64 = 12,288 bytes. The values repeat after 71, which doesn't divide
    // a row of 192, so the rows differ and the picture isn't one flat colour.
    for (int i = 0; i < 3 * 64 * 64; ++i)
        samples += char('0' + i % 71);
    const Assembly source =
        openPDF({{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 12 0 R>>>>>>"},
                 {4, stream("0 1 1 0 k 0 72 72 72 re f 72 0 0 72 0 0 cm /I Do")},
                 {12, stream(samples, "/Subtype/Image/Width 64/Height 64/BitsPerComponent 8/ColorSpace/DeviceRGB")}});
    // The expected text is searched in what the loop collects from the pages and images. The first
    // case shows the default: CMYK stays as it is and is named by a profile, where a target of
    // sRGB gives plain colours with a #. The key with capitals shows that case doesn't matter. In
    // the last one 64 pixels per inch are above the threshold of 20 and go down to 16, so the
    // image of one inch gets 16 pixels.
    const struct {
        Settings settings;
        const char* expected;
    } cases[] = {
        {{}, "ContextColor"},
        {{{"targetcolorspace", "sRGB"}}, "Fill=\"#"},
        {{{"colorimageformat", "jpeg"}, {"jpegquality", "1"}}, ".jp"},
        {{{"ColorImageFormat", "tiff"}}, ".tif"},
        {{{"colorimagedownsamplingresolution", "16"},
          {"colorimagedownsamplingthreshold", "20"},
          {"colorimagedownsamplingmethod", "average"}},
         "a PNG of width 16"},
    };
    for (const auto& [settings, expected] : cases) {
        const CEDLString package = write(source, settings);
        CEDLString found;
        // Pages add their markup, where the names of JPEG and TIFF images occur as references. PNG
        // images add a phrase with their width, so that a change of size can be found as text as
        // well.
        for (const CEDLString& name : IZip::open(root, memory(package))->getEntryNames()) {
            // The last byte of the width is enough, since the widths expected here are below 128
            // and char may be signed.
            constexpr size_t lowByteOfWidth = 19;
            if (name.ends_with(".fpage"))
                found += getPart(package, name);
            else if (name.ends_with(".png"))
                found += "a PNG of width " + std::to_string(getPart(package, name)[lowByteOfWidth]);
        }
        EXPECT_PRED_FORMAT2(testing::IsSubstring, expected, found);
    }

    // An output's own transforms can be replaced.
    const shared_ptr<IXPSOutput> output = IXPSOutput::create(root, false, nullptr);
    // The encoder gets its format before it is handed over. Later calls such as
    // setColorImageFormat reach the one that is in use by then, which is this one.
    const auto encoder = IImageEncoderTransform::create(root);
    encoder->setImageFormat(IImageEncoderTransform::ePNG);
    output->setImageEncoder(encoder);
    output->setColorConverter(IColorConverterTransform::create(root));
    output->setTargetColorSpace(IDOMColorSpaceDeviceGray::create(root.get()));
    // The image has 64 pixels per inch, so all three thresholds are exceeded. As a colour image it
    // goes to 32 pixels, as a gray one it would go to 8. The width therefore tells which came
    // first, downsampling or the conversion to gray.
    output->setColorImageDownsampling(32, 33, eDownsampleMethod::average);
    output->setGrayImageDownsampling(8, 9, eDownsampleMethod::average);
    output->setMonoImageDownsampling(8, 9, eDownsampleMethod::average);
    output->setCopyExistingParts(false);
    const CEDLString package = write(*output, source);
    CEDLString widths;
    for (const CEDLString& name : IZip::open(root, memory(package))->getEntryNames())
        if (name.ends_with(".png"))
            widths += std::to_string(getPart(package, name)[19]) + ";";
    EXPECT_EQ(widths, "32;") << "colour images are made smaller before they turn gray";
    // Formats are changed in the transform that the output has by now.
    output->setColorImageFormat(IXPSOutput::eJPEG);
    // The target is still DeviceGray, so the image arrives at the encoder as gray. The format for
    // gray decides, which is TIFF, although the source was in colour.
    output->setGrayImageFormat(IXPSOutput::eTIFF);
    output->setMonoImageFormat(IXPSOutput::ePNG);
    CEDLString names;
    // The same output writes a second time here, so its settings have to outlast a write and its
    // transforms have to be usable again.
    for (const CEDLString& name : IZip::open(root, memory(write(*output, source)))->getEntryNames())
        names += name.starts_with("Resources/image") ? name : "";
    EXPECT_TRUE(names.ends_with(".tif")) << names;

    // The quality ends at 5, gif isn't among the formats, and colour is no key at all. Each has to
    // fail with an error, so a misspelled setting isn't ignored in silence.
    for (const Settings& refused : {Settings{{"jpegquality", "6"}}, {{"colorimageformat", "gif"}}, {{"colour", "1"}}})
        EXPECT_NE(errorOf([&] { write(source, refused); }), 0) << refused[0].first;
}

// As three channels of eight bits, a scanned page would be thirty times as large.
TEST_F(XPSOutput, scansKeepTheirBitsAndPalettes) {
    // The two bytes are the depth and the colour type in the PNG header: one bit and type 0 for
    // gray, or one bit and type 3 for a palette. The first needs its length of 2 spelled out,
    // because a plain string would end at the zero byte.
    const struct {
        const char* space;
        std::string_view bitsAndType; // as the header of a PNG file gives them
    } cases[] = {{"/DeviceGray", {"\x01\x00", 2}}, {"[/Indexed/DeviceRGB 1<000080ffffff>]", "\x01\x03"}};
    for (const auto& [space, bitsAndType] : cases) {
        const CEDLString entries = "/Subtype/Image/Width 64/Height 64/BitsPerComponent 1/ColorSpace";
        // A row of 64 pixels with one bit each takes 8 bytes, so 64 rows are 512 bytes. The same
        // data serves both spaces.
        const Assembly source =
            openPDF({{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 12 0 R>>>>>>"},
                     {4, stream("72 0 0 72 0 0 cm /I Do")},
                     {12, stream(CEDLString(8 * 64, 'Z'), entries + space)}});
        // A target space is set, so the colours have to pass through a conversion. It may change
        // the entries of the palette but mustn't turn the image into one of full colour.
        const CEDLString package = write(source, {{"targetcolorspace", "sRGB"}});
        EXPECT_EQ(countDifferences(source, read(package), 1), 0u) << space;
        // Depth and colour type follow the width and height, which end at byte 24.
        EXPECT_EQ(getPart(package, "Resources/image1.png").substr(24, 2), bitsAndType) << space;
    }
}

// Readers of XPS smooth whatever they enlarge, which would blur a barcode whose bars are a pixel wide.
TEST_F(XPSOutput, thePixelsOfCoarseImagesBecomeBlocks) {
    // The image of 64 pixels is shown on sides of 72, 190 or 36 points. On 72 it has 64 pixels per
    // inch, and 5 is the least whole factor that brings it to 300. On 190 it has about 24.3, which
    // takes 13. On 36 it has 128, and stays as it is. It also stays if the source asks for
    // interpolation, or if downsampling to 70 would undo the enlargement at once.
    const struct {
        const char *size, *entries;
        Settings settings;
        int width; // of the written image
        eTileMode tileMode = eTileNone;
    } cases[] = {
        {"72", "/ColorSpace/DeviceGray/BitsPerComponent 1", {}, 64 * 5},
        {"72", "/ColorSpace/DeviceGray/BitsPerComponent 1", {}, 64 * 5, eTileTile},
        {"72", "/ImageMask true", {}, 64 * 5},
        {"72", "/ColorSpace/DeviceGray/BitsPerComponent 1/SMask 13 0 R", {}, 64 * 5},
        {"72", "/ColorSpace/DeviceGray/BitsPerComponent 1/Interpolate true", {}, 64},
        {"72", "/ColorSpace/DeviceGray/BitsPerComponent 1/Interpolate true/SMask 13 0 R", {}, 64},
        {"72", "/ColorSpace/DeviceGray/BitsPerComponent 8", {{"grayimageformat", "png"}}, 64},
        {"190", "/ColorSpace/DeviceGray/BitsPerComponent 8", {}, 64 * 13},
        {"36", "/ColorSpace/DeviceGray/BitsPerComponent 1", {}, 64},
        {"72", "/ColorSpace/DeviceGray/BitsPerComponent 1", {{"monoimagedownsamplingresolution", "70"}}, 64},
        {"72", "/ColorSpace/DeviceGray/BitsPerComponent 1", {{"monoimagedownsamplingresolution", "300"}}, 64 * 5},
    };
    const CEDLString size = "/Subtype/Image/Width 64/Height 64";
    // The first 512 bytes are a complete image of one bit per pixel. Together with the 3,584 that
    // follow they are 4,096, which an image of eight bits needs. The images of one bit ignore the
    // surplus.
    CEDLString rows(8 * 64, 'Z');
    for (int i = 0; i < 56 * 64; ++i)
        rows += char(i); // Only the image of eight bits has so many.
    for (const auto& [side, entries, settings, width, tileMode] : cases) {
        const Assembly source =
            openPDF({{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 12 0 R>>>>>>"},
                     {4, stream(CEDLString(side) + " 0 0 " + side + " 0 0 cm /I Do")},
                     {12, stream(rows, size + entries)},
                     {13, stream(rows, size + "/ColorSpace/DeviceGray/BitsPerComponent 1")}});
        // PDF gives no way to tile an image here, so the mode is set in the tree after reading.
        // The callback expects each path to be painted with an image, which holds as the page
        // shows nothing but that image.
        containsNode(*pageOf(source)->editContent(), [mode = tileMode](IDOMNode& node) {
            if (node.getNodeType() == eNodePath)
                dynamicCast<IDOMImageBrush>(static_cast<IDOMPathNode&>(node).getFill())->setTileMode(mode);
            return false;
        });
        const CEDLString package = write(source, settings);
        EXPECT_EQ(getImageSize(package).first, width) << side << entries;
        // Where interpolation is asked for the picture is meant to be smoothed, so only the others
        // have to come back sample by sample. Whole factors make that possible, since each pixel
        // becomes a block of equal ones.
        if (std::string_view(entries).find("Interpolate") == std::string_view::npos)
            EXPECT_EQ(countDifferences(source, read(package), 1), 0u) << side << entries;
    }
}

// The cells of a heat map become a million pixels.
TEST_F(XPSOutput, enlargedImagesOfFourInksStaySmall) {
    CEDLString cells;
    // The bytes are as good as random, so compression can't make them smaller: only the repetition
    // in the enlarged image can. The generator starts at a fixed value and wraps at 32 bits, which
    // gives the same bytes in each run. Its highest byte is taken, as the low bits of such a
    // generator repeat soon.
    for (uint32_t i = 0, random = 1; i < 60 * 60 * 4; ++i) {
        // In RunLengthDecode a length byte below 128 announces one byte more than it says, so 63
        // stands for 64. The 60 * 60 * 4 = 14,400 bytes make 225 such runs.
        if (i % 64 == 0)
            cells += char(63); // A run of 64 different bytes follows.
        cells += char((random = random * 1664525 + 1013904223) >> 24);
    }
    const Assembly source = openPDF(
        {{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 12 0 R>>>>>>"},
         {4, stream("500 0 0 500 0 0 cm /I Do")},
         {12,
          stream(
              cells,
              "/Filter/RunLengthDecode/Subtype/Image/Width 60/Height 60/BitsPerComponent 8/ColorSpace/DeviceCMYK")}});
    for (const Settings& settings : {Settings(), Settings{{"targetcolorspace", "sRGB"}}}) {
        const CEDLString package = write(source, settings);
        // The cells alone are 14,400 bytes. At 500 points a side they have about 8.6 pixels per
        // inch and are enlarged a lot; a million pixels of four inks would take 4 MB without good
        // compression. The limit has to hold with the inks kept and with a conversion to sRGB.
        EXPECT_LT(package.size(), 400'000u) << settings.size();
        EXPECT_EQ(countDifferences(source, read(package), 5), 0u) << settings.size();
    }
}

TEST_F(XPSOutput, hugeMasksFarFinerThanPrintersBecomeCoarser) {
    // The written width is a quarter of the source's for the two finest large masks. The third has
    // 3200 pixels per inch and keeps its size, and so does the last one: it is as fine as the
    // first, but with 64 pixels there is nothing to gain.
    const struct {
        const char* side;
        int pixels, written;
    } cases[] = {// These have 6400, 7200, 3200 and 6400 pixels per inch. Nearly equal sizes share one new image.
                 {"46.08", 4096, 1024},
                 {"40.96", 4096, 1024},
                 {"92.16", 4096, 4096},
                 {"0.72", 64, 64}};
    for (const auto& [side, pixels, written] : cases) {
        // The size is needed as text for the dictionary, while the number gives the bytes: one bit
        // per pixel, so 4096 * 4096 / 8 is 2 MB.
        const CEDLString size = std::to_string(pixels).c_str();
        const Assembly source =
            openPDF({{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 12 0 R>>>>>>"},
                     {4, stream(CEDLString(side) + " 0 0 " + side + " 36 36 cm /I Do")},
                     {12, stream(CEDLString(size_t(pixels) * pixels / 8, 'Z'),
                                 "/Subtype/Image/ImageMask true/Width " + size + "/Height " + size)}});
        EXPECT_EQ(getImageSize(write(source)).first, written) << side;
    }
}

TEST_F(XPSOutput, registrationColoursAreNeutralInRGB) {
    // The space All puts its tint on every ink. A tint of 0.5 is thus half of each of the four,
    // and an ordinary conversion of that to RGB can give a tinted and very dark colour, where a
    // neutral one is wanted.
    const CEDLString all = "[/Separation/All/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[1 1 1 1]>>]";
    // The space is used in three places that are converted on different ways: filled areas on the
    // page, an image, and a group that blends in CMYK with a translucent mark in it. They have to
    // agree, as registration marks may be made of any of them.
    const Assembly source =
        openPDF({{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</ColorSpace<</A " + all +
                         ">>/XObject<</I 12 0 R/InInk 13 0 R>>>>>>"},
                 {4, stream("/A cs 0.5 scn 0 0 72 72 re f 1 scn 0 0 36 36 re f /InInk Do 72 0 0 72 0 72 cm /I Do")},
                 {12, stream("@", "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace" + all)},
                 {13, stream("/A cs 0.5 scn 36 0 36 36 re f /Half gs 36 0 18 18 re f",
                             "/Subtype/Form/BBox[0 0 72 72]/Group<</S/Transparency/I true/CS/DeviceCMYK>>"
                             "/Resources<</ExtGState<</Half<</ca 0.5>>>>/ColorSpace<</A " +
                                 all + ">>>>")}});
    // The source as we draw it ourselves is the measure, so drawing and writing have to treat this
    // space alike. One step of rounding is allowed.
    EXPECT_EQ(countDifferences(source, read(write(source, {{"targetcolorspace", "sRGB"}})), 1), 0u);
    // What stays CMYK is still printed with every ink.
    const CEDLString package = write(source);
    // The first number is the opacity and the other four are the inks, here all at the tint of
    // 0.5. The colour must not have been reduced to black ink on the way.
    for (const CEDLString& name : IZip::open(root, memory(package))->getEntryNames())
        if (name.ends_with(".fpage"))
            EXPECT_PRED_FORMAT2(testing::IsSubstring, " 1.000000000,0.500000000,0.500000000,0.500000000,0.500000000\"",
                                getPart(package, name));
}

// The spot colour Black is given with an RGB substitute. When the target is CMYK it should become
// pure black ink, which prints sharply, and not a mix that looks as dark. A translucent use in a
// page group of RGB is another matter: blending there works on light and can't keep the inks
// apart.
TEST_F(XPSOutput, blackInkStaysAloneUnlessItIsBlendedInLight) {
    const CEDLString resources = "/Resources<</ExtGState<</Half<</ca 0.5>>>>/ColorSpace<</B[/Separation/Black/DeviceRGB"
                                 "<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[0 0 0]>>]>>>>";
    for (const bool blends : {false, true}) {
        const CEDLString package =
            write(openPDF({{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Group<</S/Transparency/CS/DeviceRGB>>" +
                                   resources + ">>"},
                           {4, stream(CEDLString(blends ? "/Half gs " : "") + "/B cs 1 scn 0 0 72 72 re f")}}),
                  {{"targetcolorspace", "DeviceCMYK"}});
        // These are no cyan, magenta or yellow and the full black. The comma in front stands
        // between them and the opacity, so the search doesn't depend on that.
        const char* const blackAlone = ",0.000000000,0.000000000,0.000000000,1.000000000\"";
        for (const CEDLString& name : IZip::open(root, memory(package))->getEntryNames())
            if (name.ends_with(".fpage"))
                EXPECT_EQ(getPart(package, name).find(blackAlone) != CEDLString::npos, !blends);
    }
}

TEST_F(XPSOutput, textUnderATransferFunctionStaysText) {
    // The transfer function has the exponent 2 and the default ends 0 and 1, so the gray of 0.5
    // becomes 0.25. As the text has a single colour the function can be applied to that colour,
    // and there is no need for a picture.
    const Assembly written = read(write(openPDF({
        {3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Subtype/Type1/BaseFont/Helvetica>>>>"
            "/ExtGState<</Darker<</TR<</FunctionType 2/Domain[0 1]/N 2>>>>>>>>>>"},
        {4, stream("/Darker gs 0.5 g BT /F 36 Tf 3 30 Td (a) Tj ET")},
    })));
    // Looks for a real glyph run in the page that was read again. The search ends at the first
    // one.
    EXPECT_TRUE(
        containsNode(*pageOf(written)->getContent(), [](IDOMNode& node) { return node.getNodeType() == eNodeGlyphs; }));
}

TEST_F(XPSOutput, transferFunctionsGetWhatTheGroupsMakeOfAColour) {
    // The page and the group inside of it blend in different spaces. The function has to be
    // applied to the colour as it is in the group's space: in a gray group the fill of 0.8 0.5 0.3
    // is first turned gray and then inverted, which isn't the same as inverting its three channels
    // first.
    const struct {
        const char *page, *group;
    } cases[] = {{"RGB", "Gray"}, {"RGB", "CMYK"}, {"Gray", "RGB"}, {"Gray", "Gray"}};
    for (const auto& c : cases) {
        // Both groups are isolated and differ only in their colour space, so the same text serves
        // for the page and the form.
        const auto space = [](const char* name) {
            return "/Group<</S/Transparency/I true/CS/Device" + CEDLString(name) + ">>";
        };
        // Page and form each bring these resources. The page uses both entries, and the form uses
        // just the transfer function.
        const CEDLString negative = "/Resources<</ExtGState<</Negative<</TR<</FunctionType 2/Domain[0 1]/C0[1]/C1[0]"
                                    "/N 1>>>>>>/XObject<</G 10 0 R>>>>";
        const Assembly source =
            openPDF({{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R" + space(c.page) + negative + ">>"},
                     {4, stream("/Negative gs 0.8 0.2 0 rg 0 0 72 72 re f /G Do")},
                     {10, stream("/Negative gs 0.2 g 0 0 36 36 re f 0.8 0.5 0.3 rg 36 0 36 36 re f",
                                 "/Subtype/Form/BBox[0 0 72 36]" + space(c.group) + negative)}});
        EXPECT_EQ(countDifferences(source, read(write(source)), 3), 0u) << c.page << ' ' << c.group;
    }
}

TEST_F(XPSOutput, resultsOfTransferFunctionsStayAsBrightInGroupsOfInks) {
    // XPS blends in RGB, so only white may be translucent here.
    const Assembly source = openPDF(
        {{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Group<</S/Transparency/CS/DeviceCMYK>>/Resources<<"
             "/ExtGState<</Half<</ca 0.5>>/Negative<</TR<</FunctionType 2/Domain[0 1]/C0[1]/C1[0]/N 1>>>>>>>>>>"},
         {4,
          stream("q /Half gs 1 g 0 72 36 36 re f Q /Negative gs 1 0 0 rg 0 0 36 36 re f 0 1 1 0 k 36 0 36 36 re f")}});
    // With a target of sRGB the results have to leave the space of inks again. Their brightness
    // mustn't change on that way by more than the three steps that rounding may cause.
    EXPECT_EQ(countDifferences(source, read(write(source, {{"targetcolorspace", "sRGB"}})), 3), 0u);
}

// Some programs let a gradient repeat far beyond the page.
TEST_F(XPSOutput, gradientsOfThousandsOfPartsAreShown) {
    // Builds a gradient along the page's width from the given number of parts, 12 points each. The
    // same two colours are used by each part, so two gradients with different numbers of parts
    // look the same as far as both reach.
    const auto repeat = [&](const CEDLString& space, const CEDLString& ends, int parts) {
        CEDLString functions, bounds, encode;
        for (int i = 0; i < parts; ++i) {
            functions += "10 0 R ";
            // A function made of n parts has n - 1 bounds between them, so the first part adds
            // none.
            bounds += i > 0 ? std::to_string(i) + " " : "";
            // Odd parts run backwards. The end colour of one is then the start colour of the next,
            // so the gradient goes back and forth without jumps.
            encode += i % 2 ? "1 0 " : "0 1 ";
        }
        return openPDF({{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Shading<</S 11 0 R>>>>>>"},
                        {4, stream("/S sh")},
                        {10, "<</FunctionType 2/Domain[0 1]/N 1" + ends + ">>"},
                        {11, "<</ShadingType 2/ColorSpace" + space + "/Coords[0 0 " + std::to_string(12 * parts) +
                                 " 0]/Domain[0 " + std::to_string(parts) + "]/Function<</FunctionType 3/Domain[0 " +
                                 std::to_string(parts) + "]/Functions[" + functions + "]/Bounds[" + bounds +
                                 "]/Encode[" + encode + "]>>>>"}});
    };
    // In the second case only black changes, from 0 to 0.2, and the other inks are 0 throughout.
    const std::pair<const char*, const char*> cases[] = {
        {"/DeviceRGB", "/C0[1 0.8 0]/C1[0.2 0 0.5]"},
        {"/DeviceCMYK", "/C0[0 0 0 0]/C1[0 0 0 0.2]"}, // Most inks don't change at all.
    };
    for (const auto& [space, ends] : cases) {
        // With 5000 parts the gradient is 60,000 points long on a page of 72. A writer that only
        // keeps so many stops for the whole length would lose the six parts that can be seen.
        const Assembly source = repeat(space, ends, 5000);
        // Twelve parts are 144 points and cover the page already, so this is the reference for our
        // own drawing of the long gradient. The next line allows more, as stops and their rounding
        // come in.
        EXPECT_EQ(countDifferences(repeat(space, ends, 12), source, 5), 0u) << space;
        EXPECT_EQ(countDifferences(source, read(write(source)), 24), 0u) << space;
    }
}

// XPS has no fonts whose glyphs are drawn, but it has what they draw.
TEST_F(XPSOutput, drawnGlyphsStayOutlines) {
    // The font draws its glyph by a stream, a bar half as wide as the em. At 30 points it is 15 by
    // 30 points, in the red of the text, since d1 leaves the colour to the place of use.
    const Assembly source = openPDF({
        {3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Subtype/Type3/FontBBox[0 0 0 0]"
            "/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 97/Widths[1]/Encoding<</Differences[97/a]>>"
            "/CharProcs<</a 10 0 R>>>>>>>>>>"},
        {4, stream("1 0 0 rg BT /F 30 Tf 3 30 Td (aa) Tj ET")},
        {10, stream("1 0 0 0 1 1 d1 0 0 0.5 1 re f")},
    });
    const CEDLString package = write(source), markup = getPart(package, "Documents/1/Pages/1.fpage");
    // The absence of an image brush shows that the letters weren't turned into a picture. That the
    // page isn't just empty follows from the comparison after it.
    EXPECT_EQ(markup.find("ImageBrush"), CEDLString::npos);
    EXPECT_LT(countDifferences(source, read(package), 12), 50u);
}

// In a knockout group, a translucent letter lets more or less of what lies beneath it shine through.
TEST_F(XPSOutput, drawnGlyphsKeepTheMeaningOfTheirOpacity) {
    // With AIS true the opacity of 0.5 counts as shape: half of the red below stays, and the blue
    // letter becomes purple, about 128 0 128. With AIS false the shape is full and replaces the
    // red entirely, and the group itself is half open there, so the white page shows through and
    // gives about 128 128 255. The letters stand side by side over the same red square, so a
    // writer that mixes up the two is seen at once.
    const Assembly source = openPDF({
        {3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</G 11 0 R>>>>>>"},
        {4, stream("/G Do")},
        {10, stream("1 0 0 0 1 1 d1 0 0 1 1 re f")},
        {11,
         stream(
             "1 0 0 rg 0 0 60 60 re f /S gs BT /F 30 Tf 0 0 1 rg (a) Tj /A gs 0 0 1 rg (a) Tj ET",
             "/Subtype/Form/BBox[0 0 60 60]/Group<</S/Transparency/I true/K true/CS/DeviceRGB>>/Resources<</ExtGState"
             "<</S<</ca 0.5/AIS true>>/A<</ca 0.5/AIS false>>>>/Font<</F<</Subtype/Type3/FontBBox[0 0 0 0]"
             "/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 97/Widths[1]/Encoding<</Differences[97/a]>>"
             "/CharProcs<</a 10 0 R>>>>>>>>")},
    });
    EXPECT_LT(countDifferences(source, read(write(source)), 12), 50u);
}

// Office programs write translucent shapes so. The text above them must stay sharp.
TEST_F(XPSOutput, aTranslucentShapeInAKnockoutGroupStaysAShape) {
    // The group knocks out but isn't isolated, and the page shows it with half opacity.
    const char group[] = "/Subtype/Form/BBox[0 0 60 60]/Group<</S/Transparency/K true/CS/DeviceRGB>>";
    // The first group has one mark under a clip, so there is nothing that it could knock out and
    // it can stay a shape. In the second the marks overlap, and the later one has to remove the
    // earlier before both become translucent, for which a picture is needed.
    const struct {
        const char* marks;
        bool becomesPicture;
    } cases[] = {{"0 0 1 rg q 9 9 40 40 re W n 0 0 60 30 re f Q", false},
                 {"0 0 1 rg 0 0 60 30 re f 1 0 0 rg 0 0 30 60 re f", true}};
    for (const auto& c : cases) {
        const Assembly source = openPDF({
            {3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</G 10 0 R>>/ExtGState<</A<</ca 0.5>>>>"
                "/Font<</H<</Subtype/Type1/BaseFont/Helvetica>>>>>>>>"},
            {4, stream("0 1 0 rg 20 0 9 60 re f q /A gs /G Do Q 0 g BT /H 12 Tf 3 15 Td (text) Tj ET")},
            {10, stream(c.marks, group)},
        });
        const CEDLString package = write(source), markup = getPart(package, "Documents/1/Pages/1.fpage");
        // The green bar and the text are outside of the group, so an image brush in the page can
        // only come from the group.
        EXPECT_EQ(markup.find("ImageBrush") != CEDLString::npos, c.becomesPicture) << c.marks;
        if (!c.becomesPicture)
            EXPECT_LT(countDifferences(source, read(package), 12), 50u) << c.marks;
    }
}

// The letters become shapes and pictures. A font may also forbid to be embedded for invisible text.
TEST_F(XPSOutput, textThatXPSCannotHaveIsStillFound) {
    // The font is read from the system, which has to have it at this place. It is changed in
    // memory only.
    CEDLString restricted = platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf");
    size_t rights = 0;
    // Each entry in the font's table directory has the name, a checksum, the offset and the
    // length, of four bytes each. So the offset of the table OS/2 is in the bytes 8 to 11 behind
    // the name, with the highest first.
    for (size_t i = 8; i < 12; ++i)
        rights = rights << 8 | uint8_t(restricted[restricted.find("OS/2") + i]);
    // In that table the permission to embed is the two-byte number at offset 8. Setting its lower
    // byte to 2 forbids embedding. The checksum isn't brought up to date, which doesn't matter for
    // this test.
    restricted[rights + 9] = 2;
    const Assembly source = openPDF({
        {3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</ExtGState<</B<</BM/Multiply>>>>/Font<</F<</Subtype"
            "/Type3/FontBBox[0 0 0 0]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 98/Widths[1 1]/Encoding"
            "<</Differences[97/a/b]>>/CharProcs<</a 10 0 R/b 10 0 R>>>>/G<</Subtype/TrueType/BaseFont/Mono/Encoding"
            "/WinAnsiEncoding/FirstChar 97/LastChar 102/Widths[602 602 602 602 602 602]/FontDescriptor<</Flags 32"
            "/FontFile2 11 0 R>>>>/H<</Subtype/Type1/BaseFont/Helvetica>>>>>>>>"},
        {4,
         stream("BT /F 9 Tf 3 90 Td (ab) Tj /G 9 Tf 0 -20 Td (cd) Tj 0 -20 Td 3 Tr (ef) Tj ET BT /H 9 Tf 1 Tr 3 110 Td "
                "(a) Tj 2 Tr 30 0 Td (b  c) Tj 0 Tr (d) Tj 2 Tr (e) Tj ET q BT 5 Tr 3 30 Td (out) Tj ( lined) Tj 7 "
                "Tr (clip) Tj 0 Tr (f) Tj ET 0 0 9 99 re f Q /B gs 1 0 0 rg BT /G 9 Tf 3 9 Td 0 Tr (fade) Tj ET")},
        {10, stream("1 0 0 0 1 1 d1 0 0 0.5 1 re f")},
        {11, stream(restricted)},
    });
    const Assembly written = read(write(source));
    CEDLWString text;
    // A blank is added after each run, so the runs can be told apart in the expected text. The two
    // blanks after out come about so: one ends the run and the other is the first character of the
    // next. Those between b and c are in one run.
    for (const shared_ptr<ITextRun>& run : extractTextRuns(root.get(), pageOf(written)->getContent()))
        text += run->getText() + u' ';
    // The order is that of the drawing, but for the clipping letters: these follow the f, though
    // they were shown before it, because such a clip is finished only at the end of the text.
    // Invisible, stroked and faded text is all there, and nothing is there twice.
    EXPECT_EQ(text, u"ab cd ef a b  c de out  lined f clip fade ");
}

TEST_F(XPSOutput, textInType1FontsIsDrawnAndFound) {
    const Assembly source = openPDF({});
    // This is a Type 1 font behind an OpenType interface, and XPS can't embed such a file. It is
    // read from the system as well.
    const auto font = IDOMFontOpenType::create(
        root.get(),
        IInputStream::createFromFile(root.get(), CEDLString("/usr/share/fonts/type1/urw-base35/C059-Roman.t1")));
    const auto black = IDOMSolidColorBrush::create(root.get(), createDeviceGrayColor(root.get(), 0));
    pageOf(source)->editContent()->appendChild(IDOMGlyphs::create(root.get(), u"Type", 40, {3, 90}, black, font));
    // The text takes two ways in the package: as shapes that are seen, and as characters that can
    // be found.
    const Assembly written = read(write(source));
    // Shapes are a little bolder than glyphs.
    EXPECT_LT(countDifferences(source, written, 60), countDifferences(source, openPDF({}), 60) / 2);
    // There has to be exactly one run. If the shapes and the searchable text both counted as text,
    // the word would be found twice.
    const auto runs = extractTextRuns(root.get(), pageOf(written)->getContent());
    ASSERT_EQ(runs.size(), 1u);
    EXPECT_EQ(runs[0]->getText(), u"Type");
}

// Viewers search the characters of a run. Not every font has a blank glyph for the gap.
TEST_F(XPSOutput, wordsPartedByGapsAreFoundAsPhrases) {
    const CEDLString whole = platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf");
    CEDLString withoutBlank = whole;
    // The first occurrence of each name is in the table directory at the start. With a changed
    // first letter the tables can't be found any more, so the font no longer tells which glyph is
    // the blank. All offsets stay valid, as the length is the same.
    for (const char* table : {"cmap", "post"})
        withoutBlank[withoutBlank.find(table)] = '_';
    // The numbers between the strings move the next glyph in thousandths of the font size, to the
    // right if negative: -300 at 12 points is a gap of 3.6 points. Such a gap parts words if its
    // neighbours are closer together, but not where the letters are all spread. Dots in a row get
    // one blank before the first, and none is put before ideographs.
    const struct {
        const char *name, *text; // The codes 1 to 5 are a to e, 6 is a full stop, and 7 an ideograph.
        const char16_t* found;
    } cases[] = {
        {"words", "<0102>-300<03>-30<0405>", u"ab cde"},
        {"letterspacing", "<01>-300<02>-310<03>", u"abc"},
        {"boxes for letters", "<01>-300<02>-20<03>-480<04>-250<05>", u"abcde"},
        {"leaders", "<0102>-300<06>-300<06>-300<06>", u"ab ..."},
        {"ideographs", "<0102>-300<07>10<07>", u"ab\u4e00\u4e00"},
    };
    // The whole table is run with either font. The text that is found has to be the same, so the
    // blank can't depend on a glyph for it.
    for (const bool hasBlank : {true, false})
        for (const auto& c : cases) {
            SCOPED_TRACE(c.name);
            const Assembly source = openPDF({
                {3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Subtype/Type0/Encoding 10 0 R"
                    "/BaseFont/Mono/ToUnicode 11 0 R/DescendantFonts[<</Subtype/CIDFontType2/BaseFont/Mono/DW 602"
                    "/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>/FontDescriptor<</Flags 4"
                    "/FontFile2 12 0 R>>>>]>>>>>>>>"},
                {4, stream(CEDLString("BT /F 12 Tf 3 90 Td [") + c.text + "] TJ ET")},
                {10, stream("begincmap 1 begincodespacerange <00> <ff> endcodespacerange 3 begincidrange <01> <05> 68 "
                            "<06> <06> 17 <07> <07> 100 endcidrange endcmap",
                            "/Type/CMap/CMapName/Some/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0"
                            ">>")},
                {11, stream("begincmap 1 begincodespacerange <00> <ff> endcodespacerange 3 beginbfrange <01> <05> "
                            "<0061> <06> <06> <002e> <07> <07> <4e00> endbfrange endcmap")},
                {12, stream(hasBlank ? whole : withoutBlank)},
            });
            const Assembly written = read(write(source));
            const auto runs = extractTextRuns(root.get(), pageOf(written)->getContent());
            ASSERT_EQ(runs.size(), 1u);
            // The blank stands in the characters of the one run. If the gap had split the run, a
            // search for the phrase would fail in viewers that look at runs one by one.
            EXPECT_EQ(runs[0]->getText(), c.found);
            // The added blank mustn't move what follows: the advance before it has to be shortened
            // by the width of the blank. No sample may differ.
            EXPECT_EQ(countDifferences(source, written, 12), 0u);
            if (hasBlank)
                continue;
            // Readers of PDF find the gap by themselves, so there the next letter is only itself.
            CEDLWString letters(c.found);
            // The font without a blank glyph has to carry the blank together with the next letter
            // in XPS. On the way back to PDF that letter must have just its own character, so the
            // expected text has no blanks.
            std::erase(letters, u' ');
            const Assembly again = read(write(written, {}, eFormatPDF), eFormatPDF);
            EXPECT_EQ(extractTextRuns(root.get(), pageOf(again)->getContent()).at(0)->getText(), letters);
        }
}

// The subset of the font has no blank glyph, and the text doesn't name its glyphs.
TEST_F(XPSOutput, wordsPartedByGapsNeedNoGlyphNumbers) {
    // Indices gives only the advances, in hundredths of the font size, and leaves the glyph
    // numbers out. The glyphs are 60 wide, so the advance of 150 behind b leaves a gap of 0.9
    // times the size, which is 10.8 units at 12. That is where the blank belongs.
    TestPackage package =
        TestPackage::ofPage("<Glyphs FontUri='/font.otf' FontRenderingEmSize='12' OriginX='3' "
                            "OriginY='30' UnicodeString='abc' Indices=',60;,150;,60' Fill='#000000'/>");
    package.parts["/font.otf"] = platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf");
    package.relate("/1/1.fpage", package.flavour.requiredResource->text, "/font.otf");
    const Assembly source = open(package);
    // With copying the page would keep its old markup, in which the string is still abc, so
    // copying is turned off.
    const Assembly written = read(write(source, {{"copyexistingxpspartswherepossible", "false"}}));
    EXPECT_EQ(extractTextRuns(root.get(), pageOf(written)->getContent()).at(0)->getText(), u"ab c");
    EXPECT_EQ(countDifferences(source, written, 12), 0u);
}

TEST_F(XPSOutput, nothingFillsStrokedText) {
    // Mode 1 only strokes, so the letter is hollow.
    const Assembly source = openPDF({
        {3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Subtype/Type1/BaseFont/Helvetica>>>>>>>>"},
        {4, stream("BT 1 Tr /F 99 Tf 9 30 Td (I) Tj ET")},
    });
    // This is the page before the change to the tree, and what the second write has to match to
    // the last byte.
    const CEDLString hollow = getPart(write(source), "Documents/1/Pages/1.fpage");
    bool isStroked = false;
    pageOf(source)->editContent()->walkTree(
        [&](const shared_ptr<IDOMNode>& node) {
            if (const auto text = dynamicCast<IDOMCharPathGroup>(node)) {
                // The path used for stroking gets a black filling, which has no meaning for text
                // that is only stroked. The writer has to ignore it.
                text->getStrokePath()->setFill(
                    IDOMSolidColorBrush::create(root.get(), createDeviceGrayColor(root.get(), 0)));
                isStroked = true;
            }
            return true;
        },
        true, true);
    // Proves that the walk came upon a stroked text. Without it the last check would compare two
    // writes of an unchanged page and prove nothing.
    EXPECT_TRUE(isStroked);
    EXPECT_EQ(getPart(write(source), "Documents/1/Pages/1.fpage"), hollow);
}

// Readers don't agree on where the glyphs of a sideways run hang when the font doesn't tell.
TEST_F(XPSOutput, placedSidewaysGlyphsAreWrittenUpright) {
    // An entry of Indices has the glyph, its advance and two offsets. The second glyph in the
    // first case lacks the last of them, which then counts as 0. In the last case the size is 0,
    // so nothing can be seen, but the run has to be written without trouble.
    const struct {
        const char* indices;
        bool hasSize;
    } cases[] = {{"1,100,3,5;2,90,8", true}, {"1,100,3,5", true}, {"1,100,3,5", false}};
    for (const auto& [indices, hasSize] : cases) {
        const Assembly source = openPDF(
            {{3,
              "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Subtype/Type1/BaseFont/Helvetica>>>>>>"
              ">>"},
             {4, stream("0 9 60 120 re W n BT /F 50 Tf 9 60 Td (ab) Tj ET")}});
        pageOf(source)->editContent()->walkTree(
            [&](const shared_ptr<IDOMNode>& node) {
                // The run is changed in the tree, because PDF has no such entries. The indices
                // replace what the letters ab had selected, and each glyph now lies on its side.
                if (const auto run = dynamicCast<IDOMGlyphs>(node)) {
                    run->setIndices(indices);
                    run->setSideways(true);
                    if (!hasSize)
                        run->setFontRenderingEmSize(0);
                }
                return true;
            },
            true, true);
        const CEDLString package = write(source);
        const CEDLString markup = getPart(package, "Documents/1/Pages/1.fpage");
        // The text has to remain text, and the turn has to be in the transform of the run instead
        // of in the attribute. Both checks are needed, as a page without any run would pass the
        // second alone.
        EXPECT_NE(markup.find("<Glyphs"), CEDLString::npos);
        EXPECT_EQ(markup.find("IsSideways"), CEDLString::npos);
        // The limit of 100 samples lets the edges differ a little, since the glyphs are now placed
        // by another calculation.
        EXPECT_LT(countDifferences(source, read(package), 12), 100u) << indices;
    }
}

// The abbreviated syntax of geometries can't say which sides have no stroke, and which figures no fill.
TEST_F(XPSOutput, sidesWithoutStrokeAndFiguresWithoutFillStay) {
    const CEDLString paint = "<Path Fill='#FF0000' Stroke='#0000FF' StrokeThickness='4'><Path.Data><PathGeometry>",
                     end = "</PathGeometry></Path.Data></Path>";
    // The first figure is a square whose lower side has no stroke, and the second a triangle
    // without a filling. The arc and the quadratic curve below them are closed by the filling
    // only, so they test that curves are carried over by the same way of writing.
    const Assembly source = open(TestPackage::ofPage(
        paint +
        "<PathFigure StartPoint='4,4' IsClosed='true'><PolyLineSegment Points='16,4 16,16'/>"
        "<PolyLineSegment Points='4,16' IsStroked='false'/></PathFigure>"
        "<PathFigure StartPoint='24,4' IsFilled='false'><PolyLineSegment Points='36,4 36,16'/></PathFigure>" +
        end + paint +
        "<PathFigure StartPoint='4,36'><ArcSegment Point='16,36' Size='6,6' RotationAngle='0' IsLargeArc='false' "
        "SweepDirection='Clockwise'/></PathFigure><PathFigure StartPoint='24,36'>"
        "<PolyQuadraticBezierSegment Points='30,24 36,36'/></PathFigure>" +
        end));
    const Assembly written = read(write(source, {{"copyexistingxpspartswherepossible", "false"}}));
    const Picture picture = draw(pageOf(written)->getContent());
    // These are single pixels with their colour as red, green and blue. The stroke is 4 wide and
    // so covers 2 on either side. At the lower side of the square, y = 16, it would reach from 14
    // to 18: that (10, 15) is red and (10, 17) white shows that it is missing. The arc and the
    // curve have their highest points at y = 30, 6 above their ends.
    struct {
        uint32_t x, y, colour;
    } cases[] = {
        {10, 4, 0x0000ff}, {10, 10, 0xff0000}, {10, 15, 0xff0000}, {10, 17, 0xffffff}, {30, 4, 0x0000ff},
        {32, 8, 0xffffff}, {10, 30, 0x0000ff}, {10, 34, 0xff0000}, {30, 30, 0x0000ff}, {30, 34, 0xff0000},
    };
    for (const auto& c : cases)
        EXPECT_EQ(picture.at(c.x, c.y), c.colour) << c.x << ' ' << c.y;
}

TEST_F(XPSOutput, aGradientWithoutStopsStaysUnpainted) {
    // Both stops lack a colour and an offset, so nothing is left to paint with. The page has to be
    // written all the same, in a form that the reader takes, and to stay white at this place.
    const Assembly source = open(TestPackage::ofPage(
        "<Path Data='M 0,0 H 9 V 9 H 0 Z'><Path.Fill><LinearGradientBrush MappingMode='Absolute' StartPoint='0,0' "
        "EndPoint='9,0'><LinearGradientBrush.GradientStops><GradientStop/><GradientStop/>"
        "</LinearGradientBrush.GradientStops></LinearGradientBrush></Path.Fill></Path>"));
    const Assembly written = read(write(source, {{"copyexistingxpspartswherepossible", "false"}}));
    EXPECT_EQ(draw(pageOf(written)->getContent()).at(4, 4), 0xffffffu);
}

TEST_F(XPSOutput, aVendorsElementsInATicketKeepTheirContent) {
    TestPackage package = TestPackage::ofPage("");
    package.relate("/seq.fdseq", package.flavour.printTicket->text, "/job.ticket");
    package.parts["/job.ticket"] = CEDLString("<f:PrintTicket xmlns:f='") + printSchemaFramework +
                                   "' xmlns:v='uri'><v:Tray size='1' v:size='2'/><v:Note>a &lt; ]]&gt; b</v:Note>"
                                   "<f:ParameterInit name='v:Empty'><f:Value/></f:ParameterInit></f:PrintTicket>";
    // The ticket has to be built anew from the tree, hence no copying. It belongs to the whole
    // job, being related to the document sequence.
    const CEDLString bytes = write(open(package), {{"copyexistingxpspartswherepossible", "false"}});
    const CEDLString ticket = getPart(bytes, "/printticket0.xml");
    EXPECT_PRED_FORMAT2(testing::IsSubstring, R"(<v:Tray size="1" v:size="2"/>)", ticket);
    // The text contains ]]>, which would end a CDATA section. It is therefore cut behind the two
    // brackets: the first section holds a < ]] and the second one > b, and a parser puts them
    // together again.
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "<v:Note><![CDATA[a < ]]]]><![CDATA[> b]]></v:Note>", ticket);
    // The value was empty and had no type. It comes back as an empty string and with that type
    // written out.
    EXPECT_PRED_FORMAT2(testing::IsSubstring, ":string\"></f:Value>", ticket);
}

TEST_F(XPSOutput, attributesOfOtherNamespacesStay) {
    TestPackage package = TestPackage::ofPage("");
    package.parts["/1/1.fpage"] = package.page(
        "<Canvas u:id='&lt;1'><Path u:kept='2' u:dropped='3' Data='M 0,0 H 9 V 9 Z' Fill='#000000'/></Canvas>",
        "Width='40' Height='40' mc:Ignorable='u' mc:PreserveAttributes='u:kept u:id'");
    // The first write has to declare the namespace and name the attributes to be preserved once
    // more. If it left out either, the reader of the second round would refuse the page or drop
    // them.
    const CEDLString once = write(open(package), {{"copyexistingxpspartswherepossible", "false"}});
    // Reading it again proves the declarations.
    const CEDLString page =
        getPart(write(read(once), {{"copyexistingxpspartswherepossible", "false"}}), "/Documents/1/Pages/1.fpage");
    // The prefix is left open, as the writer may choose another one. What counts is the namespace,
    // the local names and the escaped value.
    for (const char* expected : {"=\"urn:unknown\"", ":id=\"&lt;1\"", ":kept=\"2\""})
        EXPECT_PRED_FORMAT2(testing::IsSubstring, expected, page);
    // The attribute wasn't listed under PreserveAttributes, and its namespace may be ignored, so
    // it has no right to come through.
    EXPECT_PRED_FORMAT2(testing::IsNotSubstring, "dropped", page);
}

TEST_F(XPSOutput, titleAndAuthorOfAPDFGoThereAndBack) {
    const auto information = createInstance<IDOMMetadata>(root.get(), classid::CDOMMetadata);
    // Packs two texts into one value, as it comes from metadata with several languages or several
    // authors.
    const auto listOf = [](const char16_t* first, const char16_t* second) {
        return PValue(CEDLVector<CEDLWString>{first, second});
    };
    // The title and the author are set among the entries of PDF, but the category among the core
    // properties of the package. The writer has to bring both groups together in one part.
    information->setValue(IDOMMetadata::ePDFInformation, "Title", listOf(u"The title", u"Der Titel"));
    information->setValue(IDOMMetadata::ePDFInformation, "Author", listOf(u"Ann", u"Bob"));
    information->setValue(IDOMMetadata::eCoreProperties, "category", listOf(u"Form", u"Plan"));
    const Assembly source = open(TestPackage::ofPage(""));
    source->setCoreProperties(information);
    const CEDLString bytes = write(source);
    const CEDLString core = getPart(bytes, "/docProps/core0.xml");
    // Of the two titles only the first is written, as this element can hold one.
    EXPECT_NE(core.find("<dc:title>The title</dc:title>"), CEDLString::npos) << core;
    EXPECT_EQ(core.find("(Vexa"), CEDLString::npos) << core;
    PValue author;
    read(bytes)->getCoreProperties()->getValue(IDOMMetadata::ePDFInformation, "Author", author);
    // Several authors are joined by a semicolon, and reading the package gives them back under the
    // PDF name Author. So they survive a round trip as one text, not as a list.
    EXPECT_EQ(author.getWideString(), u"Ann; Bob");
}

TEST_F(XPSOutput, alternativeTextsStay) {
    // The same attributes are used as input and as what is searched for later, so order and
    // escaping have to come out as they went in. With copying that would prove nothing.
    const CEDLString texts = "AutomationProperties.Name=\"A &amp; B\" AutomationProperties.HelpText=\"C\"";
    const CEDLString path = "<Path " + texts + " Data='M 0,0 H 9 V 9 Z' Fill='#000000'/>";
    const CEDLString bytes = write(open(TestPackage::ofPage("<Canvas " + texts + ">" + path + "</Canvas>")),
                                   {{"copyexistingxpspartswherepossible", "false"}});
    const CEDLString page = getPart(bytes, "/Documents/1/Pages/1.fpage");
    EXPECT_NE(page.find("<Canvas " + texts), CEDLString::npos) << page;
    EXPECT_NE(page.find("<Path " + texts), CEDLString::npos) << page;
}

TEST_F(XPSOutput, aTurnedPageIsWrittenAsItIsSeen) {
    // The page is 72 by 144 points and is turned clockwise by 90 degrees, so it is seen as 144 by
    // 72, or 192 by 96 pixels. Its lower left corner is then at the top left, which is where the
    // black is expected.
    const Assembly written = read(write(openPDF({{3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Rotate 90>>"}})));
    const Picture picture = draw(pageOf(written)->getContent());
    ASSERT_EQ(picture.width, 192u);
    EXPECT_EQ(picture.at(5, 5), 0u);
    EXPECT_EQ(picture.at(5, 90), 0xffffffu);
}

TEST_F(XPSOutput, pagesAreScaledToTheSizeThatTheyRequire) {
    const Assembly source = openPDF({{4, stream("0 0 72 144 re f")}});
    // The content is a black rectangle over the whole page, 96 by 192 units, so its new edges can
    // be read from single pixels.
    const shared_ptr<IDOMFixedPage> page = pageOf(source)->getContent();
    page->setProperty("PlatformSDKRequiredWidth", PValue(384.0));
    page->setProperty("PlatformSDKRequiredHeight", PValue(384.0));
    const Picture picture = draw(pageOf(read(write(source)))->getContent());
    // The page has to fit into 384 by 384 without being distorted. The height allows a factor of
    // 384 / 192 = 2, so it becomes 192 wide and has margins of 96 on both sides: black from 96 to
    // 288. The four probes are 6 pixels beside these edges.
    ASSERT_EQ(picture.width, 384u);
    EXPECT_EQ(picture.at(90, 192), 0xffffffu);
    EXPECT_EQ(picture.at(102, 2), 0u);
    EXPECT_EQ(picture.at(282, 382), 0u);
    EXPECT_EQ(picture.at(294, 192), 0xffffffu);
}

TEST_F(XPSOutput, whatDescribesAJobComesBackWithAndWithoutCopying) {
    // There are two documents of two pages each. The first page links to a place in the second
    // document, the second one to the outside. The target There is an element on the last page.
    TestPackage package(
        {{"<Path Data='M 0,0 H 9 V 9 Z' FixedPage.NavigateUri='/2/doc.fdoc#There'/>",
          "<Path Data='M 0,0 H 9 V 9 Z' Fill='#00000000' FixedPage.NavigateUri='http://host/?a&amp;b'/>"},
         {"", "<Path Name='There'/>"}});
    // The last PageContent element in the second document is opened, so both names are assigned to
    // its second page. NoElement is listed, but no element of the page has that name.
    CEDLString& second = package.parts["/2/doc.fdoc"];
    second.replace(second.rfind("/>"), 2,
                   "><PageContent.LinkTargets><LinkTarget Name='There'/><LinkTarget Name='NoElement'/>"
                   "</PageContent.LinkTargets></PageContent>");
    // The sequence, the first document and its second page get a ticket, whose value is the name
    // of the owner behind an escaped <. So it can be told later where a ticket came from.
    for (const CEDLString owner : {"/seq.fdseq", "/1/doc.fdoc", "/1/2.fpage"}) {
        package.relate(owner, package.flavour.printTicket->text, owner + ".ticket");
        package.parts[owner + ".ticket"] = CEDLString("<PrintTicket xmlns='") + printSchemaFramework +
                                           "' xmlns:k='uri'><ParameterInit name='k:N'><Value>&lt;" + owner +
                                           "</Value></ParameterInit></PrintTicket>";
    }
    package.relate("/", xpsrelationship::coreProperties, "p.core");
    package.parts["/p.core"] = CEDLString("<coreProperties xmlns='") + xpsnamespace::coreProperties +
                               "'><title xmlns='" + xpsnamespace::dublinCoreElements +
                               "'>&amp;&lt;\"</title></coreProperties>";
    package.relate("/1/doc.fdoc", package.flavour.documentStructure->text, "doc.struct");
    package.parts["/1/doc.struct"] = "<DocumentStructure xmlns='" + package.flavour.documentStructure->text +
                                     "'><DocumentStructure.Outline><DocumentOutline xml:lang='en'>"
                                     "<OutlineEntry Description='&amp;&lt;\"' OutlineTarget='/2/doc.fdoc#NoElement'/>"
                                     "</DocumentOutline></DocumentStructure.Outline></DocumentStructure>";

    for (const bool copy : {true, false}) {
        SCOPED_TRACE(copy);
        const Assembly source = open(package);
        // The first page goes to the end of its document. Links and tickets have to follow the
        // pages instead of their positions. The pointer keeps the page alive while it belongs to
        // no document.
        const shared_ptr<IPage> moved = pageOf(source);
        source->getDocument(0)->removePageAt(0);
        source->getDocument(0)->appendPage(moved);
        const CEDLString bytes = write(source, {{"copyexistingxpspartswherepossible", copy ? "true" : "false"}});
        // With copying even the moved page has the very bytes of the source, because its link is
        // still right. Without copying there is no part of that name with those bytes.
        EXPECT_EQ(getPart(bytes, "/1/1.fpage") == package.parts["/1/1.fpage"], copy);

        const Assembly result = read(bytes);
        const auto valueIn = [](const shared_ptr<IDOMJobTk>& ticket) -> CEDLWString {
            const auto parameter = ticket->findNodeByName(IDOMJobTkNode::eKindParameterInit, u"N", "uri");
            return parameter ? parameter->getValue()->getValue().getWideString() : u"none";
        };
        // Each ticket has to be back at its owner. The page with a ticket is the first one now,
        // and the one that was moved behind it still has none.
        EXPECT_EQ(valueIn(result->getJobTicket()), u"</seq.fdseq");
        EXPECT_EQ(valueIn(result->getDocument(0)->getJobTicket()), u"</1/doc.fdoc");
        EXPECT_EQ(valueIn(pageOf(result, 0)->getJobTicket()), u"</1/2.fpage");
        EXPECT_EQ(valueIn(pageOf(result, 1)->getJobTicket()), u"none");
        PValue title;
        result->getCoreProperties()->getValue(IDOMMetadata::eCoreProperties, "title", title);
        EXPECT_EQ(title.getWideString(), u"&<\"");

        const auto linkOf = [&](uint32_t page) {
            shared_ptr<IDOMTarget> target;
            // The assignment is intended: the search stops at the first path with a target and
            // leaves that in the variable. If there is none it stays null.
            containsNode(*pageOf(result, page)->getContent(), [&](IDOMNode& node) {
                const auto* path = dynamic_cast<IDOMPathNode*>(&node);
                return path && (target = path->getTarget());
            });
            return target;
        };
        const auto placeOf = [&](const shared_ptr<IDOMTarget>& target) {
            // The 9s remain if the target isn't internal or its page isn't found, and they match
            // neither of the expected places.
            uint32_t document = 9, page = 9;
            if (const auto internal = dynamicCast<IDOMInternalTarget>(target))
                result->findPageByDOMid(internal->getTargetID(), document, page);
            return std::pair(document, page);
        };
        // After the move the first page is the one with the outside link. Its address comes back
        // with a plain &, as the escaping belongs to the markup.
        const auto external = dynamicCast<IDOMExternalTarget>(linkOf(0));
        ASSERT_TRUE(external);
        EXPECT_EQ(external->getURI(), "http://host/?a&b");
        // The link still leads to the second document and its second page, both counted from 0.
        EXPECT_EQ(placeOf(linkOf(1)), std::pair(1u, 1u));
        const auto entry = result->getDocument(0)->getOutline()->getTree()->getRoot()->getChild(0)->getValue();
        EXPECT_EQ(entry->getTitle(), u"&<\"");
        // The entry of the outline names the target without an element. It can be resolved only by
        // the list in the document, so it has to come back as the page that had listed it.
        EXPECT_EQ(placeOf(entry->getTarget()), std::pair(1u, 1u));
    }
}

TEST_F(XPSOutput, linksFollowPagesThatAreMergedIntoOneDocument) {
    const TestPackage::Pages first{"<Path Data='M 0,0 H 9 V 9 Z' FixedPage.NavigateUri='/2/doc.fdoc#There'/>", ""};
    // The second document has the single page with the name There, and the list is added to its
    // PageContent as that is the only one.
    TestPackage package({first, TestPackage::Pages{"<Path Name='There' Data='M 0,0 H 9 V 9 Z' Fill='#000000'/>"}});
    CEDLString& second = package.parts["/2/doc.fdoc"];
    second.replace(second.rfind("/>"), 2,
                   "><PageContent.LinkTargets><LinkTarget Name='There'/></PageContent.LinkTargets></PageContent>");
    const Assembly source = open(package);
    // The page is appended with the document that it comes from as the second argument, and that
    // document is removed afterwards. Its page now is the third one of the first document.
    source->getDocument(0)->appendPage(pageOf(source, 0, 1), source->getDocument(1));
    source->removeDocumentAt(1);
    const CEDLString bytes = write(source);
    EXPECT_EQ(getPart(bytes, "/1/2.fpage"), package.parts["/1/2.fpage"]); // It has no link.
    // The first page can't keep its bytes: its link named a document that is gone and has to name
    // the one that holds the page now. It is therefore written anew, under another name.
    EXPECT_NE(getPart(bytes, "/1/Pages/1.fpage").find("/1/DOC.fdoc#There"), CEDLString::npos);
}

// The name isn't listed as a link target, though it should be.
TEST_F(XPSOutput, addedPagesTakeNoNameOfACopiedPage) {
    const CEDLString named = "<Path Name='There' Data='M 0,0 H 9 V 9 Z' Fill='#000000'/>";
    // The link on the first page leads to the name on the second. Both pages are copied as they
    // are, so that name is taken, though no list says so.
    const TestPackage package({TestPackage::Pages{
        "<Path Data='M 0,0 H 9 V 9 Z' Fill='#000000' FixedPage.NavigateUri='/1/doc.fdoc#There'/>", named}});
    TestPackage added({TestPackage::Pages{named}});
    CEDLString& document = added.parts["/1/doc.fdoc"];
    // The second pass changes the added package for good, so the pass without the list has to come
    // first.
    for (const bool listed : {false, true}) {
        if (listed)
            document.replace(
                document.rfind("/>"), 2,
                "><PageContent.LinkTargets><LinkTarget Name='There'/></PageContent.LinkTargets></PageContent>");
        const Assembly source = open(package), other = open(added);
        source->getDocument(0)->appendPage(pageOf(other), other->getDocument(0));
        const CEDLString bytes = write(source);
        // The copied page is unchanged, which means that the new page is the one that has to give
        // way.
        EXPECT_EQ(getPart(bytes, "/1/2.fpage"), package.parts.at("/1/2.fpage"));
        const CEDLString page = getPart(bytes, "/1/Pages/3.fpage");
        // The element of the added page has the same name There, and gets another one that begins
        // with an underscore. If it kept it, the link could lead to the wrong page.
        EXPECT_PRED_FORMAT2(testing::IsSubstring, "Name=\"_", page);
    }
}

// Links would lead to the second copy, as it would be listed.
TEST_F(XPSOutput, namesStayOnTheFirstCopyOfAPage) {
    const TestPackage package({TestPackage::Pages{"<Path Name='There' Data='M 0,0 H 9 V 9 Z' Fill='#000000'/>"}});
    // The same page is in the document twice after this, so its name would be too.
    const Assembly source = open(package);
    source->getDocument(0)->appendPage(pageOf(source), source->getDocument(0));
    const CEDLString page = getPart(write(source), "/1/Pages/2.fpage");
    // First it is shown that the second copy was written with its path; only then does the lack of
    // a name mean something.
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "<Path", page);
    EXPECT_PRED_FORMAT2(testing::IsNotSubstring, "Name=", page);
}

TEST_F(XPSOutput, linksByNumberFollowTheirPage) {
    // The links on the first page and in the outline name their page by its number in the whole
    // sequence, counted from 1. So they mean the third page, and must change when a page before it
    // is removed.
    TestPackage package({TestPackage::Pages{
        "<Path Data='M 0,0 H 9 V 9 Z' Fill='#000000' FixedPage.NavigateUri='/seq.fdseq#3'/>", "", ""}});
    package.relate("/1/doc.fdoc", package.flavour.documentStructure->text, "doc.struct");
    package.parts["/1/doc.struct"] = "<DocumentStructure xmlns='" + package.flavour.documentStructure->text +
                                     "'><DocumentStructure.Outline><DocumentOutline xml:lang='en'>"
                                     "<OutlineEntry Description='a' OutlineTarget='/seq.fdseq#3'/>"
                                     "</DocumentOutline></DocumentStructure.Outline></DocumentStructure>";
    const auto targetOf = [](const Assembly& assembly) {
        return assembly->getDocument(0)->getOutline()->getTree()->getRoot()->getChild(0)->getValue()->getTarget();
    };
    for (const char* copy : {"true", "false"}) {
        const Assembly source = open(package);
        const auto rewrite = [&] { return read(write(source, {{"copyexistingxpspartswherepossible", copy}})); };
        // A new scanner is made for each call, so the first entry of its list belongs to the page
        // that was just given to it.
        const auto linksOf = [&](const Assembly& assembly) {
            const auto scanner = ILinkScannerTransform::create(root);
            scanner->transformPage(pageOf(assembly), true, false);
            return scanner->getLinks().at(0);
        };
        // The second page goes, and the third one takes its place. A link that kept its number
        // would lead behind the end.
        source->getDocument(0)->removePageAt(1);
        const Assembly written = rewrite();
        const auto links = linksOf(written);
        ASSERT_EQ(links.size(), 1u) << copy;
        // The number is 2 in both places, again counted from 1. The page with the link has to be
        // written anew for that even if copying is on.
        EXPECT_EQ(links[0].pageIndex, 2) << copy;
        EXPECT_EQ(dynamicCast<IDOMPageTarget>(targetOf(written))->getPageIndex(), 2u) << copy;

        const Assembly pdf = read(write(source, {}, eFormatPDF), eFormatPDF);
        // In PDF places are given by the page's object and not by a number. The page is taken by
        // its index here, where 1 is the second one.
        EXPECT_EQ(dynamicCast<IDOMPageRectTarget>(targetOf(pdf))->getPageID(), pageOf(pdf, 1)->getDOMid());
        const auto link = dynamicCast<ILinkAnnotation>(pageOf(pdf)->getAnnotations().at(0));
        const auto place = dynamicCast<IPDFArray>(link->getAction());
        ASSERT_TRUE(place);
        // The link's place is an array whose first entry refers to the page. It is compared with
        // the object number of the second page itself.
        EXPECT_EQ(dynamicCast<IPDFFarReference>(place->get(0))->getValue(),
                  static_cast<CPage&>(*pageOf(pdf, 1)).getObjectStoreRoot()->getValue());

        // Now the target itself is removed. The link has nowhere to lead to and has to disappear,
        // instead of pointing to whatever page comes to that number.
        source->getDocument(0)->removePageAt(1);
        EXPECT_TRUE(linksOf(rewrite()).empty()) << copy;
    }
}

// The copy has other relationships, so readers would call its signature broken.
TEST_F(XPSOutput, signaturesStayBehind) {
    TestPackage package = TestPackage::ofPage("");
    package.relate("/", xpsrelationship::signatureOrigin, "origin.sigs");
    package.parts["/origin.sigs"] = " ";
    package.relate("/origin.sigs", CEDLString(xpsnamespace::relationships) + "/digital-signature/signature", "a.sig");
    package.parts["/a.sig"] = "<Signature xmlns='http://www.w3.org/2000/09/xmldsig#'/>";
    CLossReport losses;
    const CLossScope scope(&losses);
    const CEDLString bytes = write(open(package));
    // The page itself is still copied byte by byte. Only the package around it is new.
    EXPECT_EQ(getPart(bytes, "/1/1.fpage"), package.parts["/1/1.fpage"]);
    // The names of parts stand in a package uncompressed, so the search over all its bytes also
    // finds a signature that no relationship leads to.
    EXPECT_EQ(bytes.find(".sig"), bytes.npos);
    // The loss of the signature is reported, and nothing else is.
    EXPECT_EQ(losses.describe().size(), 1u);
}

TEST_F(XPSOutput, partsWithBlanksInTheirNamesAreCopied) {
    TestPackage package = TestPackage::ofPage("");
    // Each pair has the part that refers to a file and the file itself, which gets the prefix a
    // and a blank. The reference is changed along with the name, or the package would be broken
    // before the test begins.
    for (const auto& [owner, name] :
         {std::pair("/_rels/.rels", "/seq.fdseq"), std::pair("/1/doc.fdoc", "/1/1.fpage")}) {
        const CEDLString file = CEDLString(name).substr(CEDLString(name).rfind('/') + 1);
        package.parts[owner].replace(package.parts[owner].find(file), file.size(), "a " + file);
        package.parts[CEDLString(name).insert(CEDLString(name).rfind('/') + 1, "a ")] =
            package.parts.extract(name).mapped();
    }
    const CEDLString bytes = write(open(package));
    // In the written package the blank is spelled %20, so %201 is that and the 1 of the name. The
    // content is found under the name with the blank in the source.
    EXPECT_EQ(getPart(bytes, "/1/a%201.fpage"), package.parts["/1/a 1.fpage"]);
    EXPECT_TRUE(read(bytes)->getDocument(0)->pageExists(0));
}

TEST_F(XPSOutput, partsInPiecesAreCopiedWhole) {
    TestPackage package = TestPackage::ofPage("<Path Data='M 0,0 L 1,1' Stroke='#000000'/>");
    // The page is taken out and put back in two pieces, cut within the markup at byte 20, so
    // neither piece is of use alone. Their names have capitals where the references have small
    // letters, which means the same in a package. The result has to be one part.
    const CEDLString page = package.parts.extract("/1/1.fpage").mapped();
    package.parts["/1/1.FPAGE/[0].PIECE"] = page.substr(0, 20);
    package.parts["/1/1.FPAGE/[1].LAST.PIECE"] = page.substr(20);
    EXPECT_EQ(getPart(write(open(package)), "/1/1.fpage"), page);
}

// Reading makes the best of a damaged package, and so must saving it.
TEST_F(XPSOutput, packagesThatCannotBeCopiedAreWrittenAnew) {
    TestPackage package = TestPackage::ofPage("<Path Data='M 0,0 H 9 V 9 Z' Fill='#000000'/>");
    // The sound package is packed before the damage is added below, as it is needed for the second
    // case.
    const CEDLString whole = pack(package);
    package.parts["/1/_rels/1.fpage.rels"] = "<cut";
    // The first package has a broken relationship part for its page. The second one ends before
    // the zip file's directory, which begins with these four bytes. Both can be read with some
    // effort, but not copied part by part.
    for (const CEDLString& bytes : {pack(package), whole.substr(0, whole.find("PK\1\2"))}) {
        const Assembly source = input()->open(shared_ptr<IInputStream>(memory(bytes)));
        EXPECT_EQ(draw(pageOf(read(write(source)))->getContent()).at(5, 3), 0u);
    }
}

TEST_F(XPSOutput, aLostPageCostsNoOther) {
    TestPackage package({TestPackage::Pages{"", "<Path Data='M 0,0 H 9 V 9 Z' Fill='#000000'/>"}});
    CEDLString encrypted = pack(package);
    // The last mention of the page's name is in the zip file's directory, and the signature before
    // it begins its entry. The flags are at byte 8 of that, and the lowest bit means encrypted. So
    // the page can't be read, though its data is untouched.
    encrypted[encrypted.rfind("PK\1\2", encrypted.rfind("1/1.fpage")) + 8] |= 1;
    package.parts["/1/1.fpage"] = "<FixedPage";
    const CEDLString cut = pack(package);
    package.parts["/1/1.fpage"] = package.page("", "Height='40'");
    const CEDLString withoutWidth = pack(package);
    package.parts.erase("/1/1.fpage");
    // The four ways to lose the first page are encryption, broken markup, a missing width and a
    // missing part. All have to end alike.
    for (const CEDLString& bytes : {encrypted, cut, withoutWidth, pack(package)}) {
        CLossReport losses;
        const CLossScope scope(&losses);
        const Assembly source = input()->open(shared_ptr<IInputStream>(memory(bytes)));
        const Assembly written = read(write(source, {{"copyexistingxpspartswherepossible", "false"}}));
        // The damaged page is left out, so the sound one, the second of the source, is now at
        // index 0 and shows its triangle.
        EXPECT_EQ(written->getDocument(0)->getNumPages(), 1u);
        EXPECT_EQ(draw(pageOf(written)->getContent()).at(5, 3), 0u);
        EXPECT_EQ(losses.describe(), std::vector<std::string>{"1 page is missing or damaged and was left out (1)"});
    }
    TestPackage only = TestPackage::ofPage("");
    only.parts["/1/1.fpage"] = "<FixedPage";
    // If the lost page was the only one there is nothing to write. Then the error of that page is
    // passed on.
    EXPECT_EQ(errorOf([&] { write(open(only)); }), errXMLParser);
}

TEST_F(XPSOutput, aPageWithFaultyContentStaysBlankAndCostsNoOther) {
    // An opacity has to be from 0 to 1, so this markup is well formed but its value is refused.
    // Unlike a lost page this one has a size and can be written blank.
    const CEDLString sound = "<Path Data='M 0,0 H 9 V 9 Z' Fill='#000000'/>", faulty = "<Path Opacity='2'/>";
    for (const eFormat format : {eFormatXPS, eFormatPDF, eFormatPostScript}) {
        CLossReport losses;
        const CLossScope scope(&losses);
        // Copying is turned off for XPS, since a copied page would keep its fault and show none of
        // what is tested. The key belongs to the XPS output, so the other formats get no settings.
        const Settings settings =
            format == eFormatXPS ? Settings{{"copyexistingxpspartswherepossible", "false"}} : Settings();
        const Assembly source =
            open(TestPackage({TestPackage::Pages{sound, faulty}, TestPackage::Pages{faulty, sound}}));
        const Assembly written = read(write(source, settings, format), format);
        std::vector<shared_ptr<IPage>> pages;
        // The pages of all documents are put into one list, because PDF and PostScript come back
        // as one document where XPS has two.
        for (uint32_t document = 0; document < written->getNumDocuments(); ++document)
            for (uint32_t page = 0; page < written->getDocument(document)->getNumPages(); ++page)
                pages.push_back(pageOf(written, page, document));
        ASSERT_EQ(pages.size(), 4u);
        for (size_t i = 0; i < pages.size(); ++i) {
            // The sound pages are the first and the last of the four. The faulty ones are numbered
            // 2 and 3 in the report, which counts from 1 and across the documents.
            const bool isSound = i == 0 || i == 3;
            // The blank pages keep their size as well. Small errors are allowed, since PDF counts
            // in points and 40 units are 30 of them.
            EXPECT_NEAR(pages[i]->getWidth(), 40, 0.01);
            EXPECT_NE(draw(pages[i]->getContent()).at(5, 3) == 0xffffffu, isSound) << format << ' ' << i;
        }
        EXPECT_EQ(losses.describe(),
                  std::vector<std::string>{"2 pages of the output are blank, since their content is damaged (2, 3)"});
        // With no sound page at all a blank file would be of no use, so the error is thrown.
        EXPECT_EQ(errorOf([&] { write(open(TestPackage::ofPage(faulty)), settings, format); }), errInvalidAttribute);
    }
}

TEST_F(XPSOutput, resourcesWithoutAUsefulTypeAreCopied) {
    TestPackage package = TestPackage::ofPage("");
    CEDLString& types = package.parts[xpsContentTypesPartName];
    // The type says nothing about the content of these files, so the writer has to look at their
    // first bytes. One begins as a PNG file does and is copied; the other is unknown and stays
    // out.
    types.insert(types.find("</Types>"), "<Default Extension='bin' ContentType='application/octet-stream'/>");
    package.parts["/a.bin"] = "\x89PNG";
    package.parts["/b.bin"] = "other data";
    const CEDLString bytes = write(open(package));
    EXPECT_EQ(getPart(bytes, "/a.bin"), "\x89PNG");
    EXPECT_EQ(bytes.find("b.bin"), bytes.npos);
}

TEST_F(XPSOutput, aBookmarkWithSeveralActionsLeadsToTheFirstPlace) {
    for (const char* pageLinks : {"false", "true"}) {
        // The action leads to a page first and to an address on the web after that. An outline
        // entry has room for one target, so the first place is taken.
        const Assembly written = read(write(
            openPDF({{1, "<</Type/Catalog/Pages 2 0 R/Outlines 10 0 R>>"},
                     {10, "<</First 11 0 R/Last 11 0 R>>"},
                     {11, "<</Title(Here)/Parent 10 0 R/A<</S/GoTo/D[3 0 R/Fit]/Next<</S/URI/URI(http://a)>>>>>>"}}),
            {{"usepagelinksforoutlines", pageLinks}}));
        const auto outline = written->getDocument(0)->getOutline();
        ASSERT_TRUE(outline && outline->getTree()->getRoot()->getChildCount()) << pageLinks;
        // With the setting the target is a page by its number, without it a named place on the
        // page. This is the one effect of the setting that is looked at here.
        EXPECT_EQ(outline->getTree()->getRoot()->getChild(0)->getValue()->getTarget()->getTargetType(),
                  std::string_view(pageLinks) == "true" ? eTargetPage : eTargetInternal);
    }
}

TEST_F(XPSOutput, aBookmarkLeadsToTheSamePlaceOfATurnedPage) {
    // The place is 10 from the left and 100 from the bottom, so 144 - 100 = 44 from the top of the
    // page as it is. Turned by 90 degrees it is seen at 100 across and 10 down. By 180 degrees it
    // is at 72 - 10 = 62 and 100, by 270 degrees at 44 and 62.
    const struct {
        const char* rotation;
        Point expected; // in points from the top left corner
    } cases[] = {{"0", {10, 44}}, {"90", {100, 10}}, {"180", {62, 100}}, {"270", {44, 62}}};
    for (const auto& [rotation, expected] : cases) {
        const Assembly written =
            read(write(openPDF({{1, "<</Type/Catalog/Pages 2 0 R/Outlines 10 0 R>>"},
                                {3, CEDLString("<</Type/Page/Parent 2 0 R/Rotate ") + rotation + ">>"},
                                {10, "<</First 11 0 R/Last 11 0 R>>"},
                                {11, "<</Title(Here)/Parent 10 0 R/Dest[3 0 R/XYZ 10 100 0]>>"}})));
        const auto bookmark = written->getDocument(0)->getOutline()->getTree()->getRoot()->getChild(0)->getValue();
        const auto place = dynamicCast<IDOMInternalTarget>(bookmark->getTarget());
        ASSERT_TRUE(place);
        // The target is an element in the page's markup. The scanner collects such elements with
        // their bounds, and the identifier in the bookmark finds the right one.
        const auto scanner = ILinkScannerTransform::create(root);
        scanner->transformPage(pageOf(written), true, false);
        const Rect bounds = scanner->getTargets().at(place->getTargetID()).bounds;
        // One unit is 1/96 inch and one point 1/72, so a unit is 0.75 points.
        EXPECT_NEAR(bounds.x * 0.75, expected.x, 0.1) << rotation;
        EXPECT_NEAR(bounds.y * 0.75, expected.y, 0.1) << rotation;
    }
}

TEST_F(XPSOutput, theVisibleAlternateOfAHiddenImageIsDrawn) {
    // Makes an image of one pixel from a colour in hexadecimal digits. The > ends the data for
    // that filter.
    const auto image = [](const CEDLString& color, const CEDLString& entries) {
        return stream(color + ">", "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB"
                                   "/Filter/ASCIIHexDecode" +
                                       entries);
    };
    const Assembly source = openPDF({
        {1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[10 0 R 11 0 R]/D<</OFF[10 0 R]>>>>>>"},
        {3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 12 0 R>>>>>>"},
        {4, stream("72 0 0 72 0 0 cm /I Do")},
        {10, "<</Type/OCG/Name(hidden)>>"},
        {11, "<</Type/OCG/Name(seen)>>"},
        {12, image("ff0000", "/OC 10 0 R/Alternates[<</Image 13 0 R/OC 11 0 R>>]")},
        {13, image("0000ff", "")},
    });
    // The layer of the image itself is switched off and that of its alternate is on. The blue of
    // the alternate has to be seen; neither red nor an empty page would be right.
    EXPECT_EQ(draw(pageOf(read(write(source)))->getContent()).at(9, 180), 0x0000ffu);
}

TEST_F(XPSOutput, annotationsAreDrawnOrComeBack) {
    const Assembly source = openPDF({
        {1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[15 0 R]>>>>"},
        {3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[10 0 R 11 0 R 12 0 R 13 0 R 14 0 R 16 0 R]>>"},
        {10, "<</Subtype/Link/Rect[9 9 36 18]/QuadPoints[9 9 36 9 36 18 9 18]/Dest[3 0 R/Fit]>>"},
        {11, "<</Subtype/Text/Rect[36 72 72 144]/Contents(&<\"\\351)/RC 23 0 R/Popup 12 0 R/AP<</N 20 0 R>>>>"},
        {12, "<</Subtype/Popup/Rect[0 0 9 9]/Parent 11 0 R>>"},
        {13,
         "<</Subtype/FileAttachment/Rect[0 36 9 45]/FS<</Type/Filespec/F(a b/&\\351.)/Desc(text)/EF<</F 21 0 R>>>>>>"},
        {14, "<</Subtype/Widget/Rect[0 108 18 144]/Parent 15 0 R/F 2/AP<</N 20 0 R>>>>"},
        {15, "<</FT/Tx/T(name)/V(value)/Kids[14 0 R]>>"},
        {16, "<</Subtype/Sound/Rect[0 0 9 9]/F 2/Sound 22 0 R>>"},
        {20, stream("1 0 0 rg 0 0 1 1 re f", "/Subtype/Form/BBox[0 0 1 2]")},
        {21, stream("6174746163686564>", "/Subtype/text#2Fa#20b/Filter/ASCIIHexDecode/Params<</ModDate(D:2020)>>")},
        {22, stream("abcd", "/R 8000/B 16/E/Signed")},
        {23, stream("")},
    });
    CLossReport losses;
    // The lambda is called at once and limits the scope of the report to this one conversion. What
    // the later ones lose isn't added to it.
    const Picture flattened = [&] {
        const CLossScope scope(&losses);
        return draw(pageOf(read(write(source)))->getContent());
    }();
    EXPECT_EQ(losses.describe(),
              (std::vector<std::string>{"1 link leads nowhere in the file", "1 attached file was left out (a b/&é.)",
                                        "1 annotation has no appearance and was left out"}));
    // The note covers the right half of the page at the top, 48 to 96 across and 0 to 96 down in
    // pixels. Its appearance is 1 by 2 units large and red in the lower half, so it is red below
    // 48 and open above. The hidden field would be red at (10, 40) if it were drawn.
    EXPECT_EQ(flattened.at(70, 70), 0xff0000u);
    EXPECT_EQ(flattened.at(70, 20), 0xffffffu);
    EXPECT_EQ(flattened.at(10, 40), 0xffffffu); // hidden

    // The name of the part carries the name of the file. Signs that a part name can't have are
    // encoded as UTF-8 bytes; the slash and the full stop at the end become underscores, since a
    // slash would make a folder and no name may end in a full stop.
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "-a%20b_%26%C3%A9_\"",
                        getPart(write(source, {{"generateannotations", "true"}}),
                                CEDLString(xpsAnnotationsFolder) + "annotations_1.xml"));
    // The type of the attached file has a blank in it, which no content type may have. Readers
    // would refuse the whole package for it, so it mustn't get into that part.
    EXPECT_PRED_FORMAT2(testing::IsNotSubstring, "text/a b",
                        getPart(write(source, {{"generateannotations", "true"}}), xpsContentTypesPartName));
    // From PDF, then from XPS with its parts copied, and then without.
    Assembly result = source;
    for (const char* copy : {"true", "true", "false"}) {
        // Each round starts from the result of the one before, so a small change in any of them
        // would add up. Copying is named last, because a setting after it may turn it off again.
        result = read(write(result, {{"generateannotations", "true"}, {"copyexistingxpspartswherepossible", copy}}));
        const std::vector<shared_ptr<IAnnotation>> annotations = pageOf(result)->getAnnotations();
        ASSERT_EQ(annotations.size(), 6u);
        const auto link = dynamicCast<ILinkAnnotation>(annotations[0]);
        // The rectangle goes from 9 to 36 and from 9 to 18 in points, counted from the bottom. In
        // units it begins at 12, is 36 wide and 12 high, and its top is at 192 - 18 * 4 / 3 = 168.
        EXPECT_EQ(rounded(link->getRect()), rounded({12, 168, 36, 12}));
        const auto entryOf = [](IAnnotation& annotation, const char* key) {
            return dynamicCast<IPDFDictionary>(annotation.getObjectStore()->getRoot())->get(key);
        };
        CEDLVector<double> corners;
        dynamicCast<IPDFArray>(entryOf(*link, "QuadPoints"))->getNumbers(corners);
        // Entries inside of an annotation stay in points and count from the bottom, in contrast to
        // getRect. The numbers used are the first and the third corner; the rectangle merely
        // serves to hold four values.
        EXPECT_EQ(rounded({corners[0], corners[1], corners[4], corners[5]}), rounded({9, 9, 36, 18}));
        const auto page = dynamicCast<IPDFFarReference>(dynamicCast<IPDFArray>(entryOf(*link, "Dest"))->get(0));
        ASSERT_TRUE(page);
        // The place has to refer to the page object of this result, not to that of the source,
        // which has another store.
        EXPECT_EQ(page->getValue(), pageOf(result)->getObjectStore()->getRootReference()->getValue());

        const auto note = dynamicCast<ITextAnnotation>(annotations[1]);
        EXPECT_EQ(note->getContents(), "&<\"é");
        EXPECT_TRUE(annotations[2]->matchesReference(note->getPopup()));
        // The appearance is added to a copy of the page, so the page that goes into the next round
        // stays as it was.
        const auto content = dynamicCast<IDOMFixedPage>(pageOf(result)->getContent()->cloneTree(root.get()));
        EXPECT_EQ(draw(content).at(70, 70), 0xffffffu);
        content->appendChild(note->getAppearances().at(0)->createPlacedGroup(note->getRect()));
        // The page alone is white at the note. With the appearance placed on it, it has to equal
        // the page onto which the annotations had been drawn, sample by sample.
        EXPECT_EQ(draw(content).samples, flattened.samples);

        // An annotation's entries may be references. They can only be followed in the store of
        // that same annotation.
        const auto resolve = [&](const shared_ptr<IPDFObject>& value) {
            return annotations[3]->getObjectStore()->resolve(value);
        };
        const auto file = readEmbeddedFile(root.get(), entryOf(*annotations[3], "FS"), resolve);
        CEDLString attached;
        IInputStream::readAllToString(dynamicCast<IInputStream>(file->getStream()), attached);
        EXPECT_EQ(attached, "attached");
        EXPECT_EQ(file->getFileName(), "a b/&\u00e9.");
        EXPECT_EQ(file->getDescription(), "text");
        EXPECT_EQ(file->getModDate(), "D:2020");

        const auto sound =
            dynamicCast<IPDFStream>(annotations[5]->getObjectStore()->resolve(entryOf(*annotations[5], "Sound")));
        CEDLString samples;
        IInputStream::readAllToString(sound->getInputStream(), samples);
        EXPECT_EQ(samples, "abcd");
        EXPECT_EQ(dynamicCast<IPDFInteger>(sound->get("R"))->getValue(), 8000);

        const shared_ptr<IForm> form = result->getDocument(0)->getForm();
        ASSERT_TRUE(form);
        const auto widget = dynamicCast<IWidgetAnnotation>(annotations[4]);
        // The value belongs to the parent field and not to the widget. So the tree of fields has
        // to come through as well, or the widget would have no value to find.
        EXPECT_EQ(form->getParentFields(widget->getReference()).size(), 1u);
        EXPECT_EQ(form->getValue(widget).at(0), "value");
    }
}

TEST_F(XPSOutput, markedTextIsDrawnAndPrintedThoughItsRectangleIsTooSmall) {
    // The first rectangle is empty, and the second lies inside of the marked quadrilateral but is
    // much smaller. Clipping to either would hide the mark.
    for (const char* rect : {"[9 9 9 9]", "[13 22 15 24]"}) {
        const Assembly source = openPDF({
            {3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[10 0 R]>>"},
            {10,
             std::string("<</Subtype/Highlight/F 4/C[1 1 0]/QuadPoints[12 30 42 30 12 21 42 21]/Rect") + rect + ">>"},
        });
        // The pixel (30, 158) is at 22.5 points across and 25.5 from the bottom. That is within
        // the quadrilateral, which goes from 12 to 42 and from 21 to 30, and outside of both
        // rectangles.
        EXPECT_EQ(draw(pageOf(read(write(source)))->getContent()).at(30, 158), 0xffff00u) << rect;
        EXPECT_EQ(draw(CAnnotationPrinter(root).takeContent(*source->getDocument(0), *pageOf(source))).at(30, 158),
                  0xffff00u)
            << rect;
    }
}

TEST_F(XPSOutput, linksLeadToTheSamePlaceOfACroppedAndTurnedPage) {
    // The visible part is 52 by 130 points with its corner at (4, 10). After the turn by 90
    // degrees a point x, y is at y - 10 across and 56 - x from the bottom, so 10, 100 becomes 90,
    // 46. Across and down change places: FitH becomes FitV, and a null for x becomes one for y. A
    // magnification such as the 2 isn't touched.
    const struct {
        const char *view, *expected;
    } cases[] = {{"XYZ 10 100 0", "XYZ 90 46 0"},
                 {"XYZ null 100 2", "XYZ 90 null 2"},
                 {"FitR 10 20 30 60", "FitR 10 26 50 46"},
                 {"FitH 100", "FitV 90"},
                 {"FitBV 10", "FitBH 46"},
                 {"Fit", "Fit"}};
    for (const auto& [view, expected] : cases) {
        // The same place is given in three ways: directly, by a name in the catalogue and by the
        // page's number instead of a reference. All have to come back as the same array.
        const CEDLString place = CEDLString("[3 0 R/") + view + "]";
        const Assembly source = openPDF({
            {1, "<</Type/Catalog/Pages 2 0 R/Names<</Dests<</Names[(name)" + place + "]>>>>>>"},
            {3, "<</Type/Page/Parent 2 0 R/CropBox[4 10 56 140]/Rotate 90/Annots[10 0 R 11 0 R 12 0 R]>>"},
            {10, "<</Subtype/Link/Rect[9 9 36 18]/Dest" + place + ">>"},
            {11, "<</Subtype/Link/Rect[9 9 36 18]/Dest(name)>>"},
            {12, CEDLString("<</Subtype/Link/Rect[9 9 36 18]/Dest[0/") + view + "]>>"},
        });
        const Assembly written = read(write(source, {{"generateannotations", "true"}}));
        ASSERT_EQ(pageOf(written)->getAnnotations().size(), 3u);
        for (const shared_ptr<IAnnotation>& annotation : pageOf(written)->getAnnotations()) {
            const auto link = dynamicCast<IPDFDictionary>(annotation->getObjectStore()->getRoot());
            const auto destination = dynamicCast<IPDFArray>(link->get("Dest"));
            CEDLString text = dynamicCast<IPDFName>(destination->get(1))->getValue();
            // Entry 0 is the page and entry 1 the kind of view, so the numbers begin at 2. Entries
            // that are no number are shown as null.
            for (uint32_t i = 2; i < destination->getLength(); ++i) {
                double number = 0;
                text += destination->get(i)->getDouble(number) ? " " + std::to_string(std::lround(number)) : " null";
            }
            EXPECT_EQ(text, expected) << view;
        }
    }
}

// The part has one spelling for each kind of value. Real numbers get six decimals, but smaller
// ones have to keep their digits, or 0.000352778 would lose most of them. An array of numbers
// alone is one list in an attribute, also when it is empty, and a mixed one gets elements. An
// annotation without a subtype is written as Unknown.
TEST_F(XPSOutput, entriesOfAnnotationsAreSpelledInOneWay) {
    const Assembly source = openPDF({
        {3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[10 0 R]>>"},
        {10,
         "<</Subtype/Square/Rect[9 9 36 18]/Real .5/Small .000352778/None[]/Numbers[1 2.5]/Mixed[1/a]/Other 11 0 R>>"},
        {11, "<</Type/Annot/Rect[0 0 9 9]>>"},
    });
    const CEDLString part = getPart(write(source, {{"generateannotations", "true"}}),
                                    CEDLString(xpsAnnotationsFolder) + "annotations_1.xml");
    for (const char* text :
         {R"(name="Real" type="real" value="0.500000")", R"(name="Small" type="real" value="0.000352778)",
          R"(name="None" type="numarray" value="")", R"(name="Numbers" type="numarray" value="1,2.500000")",
          R"(name="Mixed" type="array")", R"(Annotation Type="Unknown")"})
        EXPECT_PRED_FORMAT2(testing::IsSubstring, text, part);
}

TEST_F(XPSOutput, aPageThatComesTwiceHasItsAnnotationsBothTimes) {
    const Assembly source = openPDF({
        {2, "<</Type/Pages/Kids[3 0 R 3 0 R]/Count 2/MediaBox[0 0 72 72]>>"},
        {3, "<</Type/Page/Parent 2 0 R/Annots[10 0 R]>>"},
        {10, "<</Subtype/Square/Rect[9 9 36 18]>>"},
    });
    // The second time it has another one, which was made by a clone.
    const shared_ptr<IPage> second = source->getDocument(0)->getPage(1);
    // The clone is added to the second occurrence alone. Both have the same page object in the
    // file, so the writer can't tell their annotations apart by that object.
    const shared_ptr<IAnnotation> clone = second->getAnnotations()[0]->clone();
    clone->setRect({0, 0, 20, 20});
    second->addAnnotation(clone);
    const Assembly written = read(write(source, {{"generateannotations", "true"}}));
    for (const uint32_t page : {0U, 1U}) {
        const auto annotations = written->getDocument(0)->getPage(page)->getAnnotations();
        // The first page has one annotation and the second two, which is its index plus one. The
        // same index then picks the last one: the square of 27 points, or 36 units, on the first
        // page and the clone with a width of 20 on the second.
        ASSERT_EQ(annotations.size(), page + 1) << page;
        EXPECT_NEAR(annotations[0]->getRect().width, 36, 0.1);
        EXPECT_NEAR(annotations[page]->getRect().width, page ? 20 : 36, 0.1);
    }
}

TEST_F(XPSOutput, shapesKeepTheirDistancesFromTheSidesOfTurnedRectangles) {
    // The distances 3, 6, 9 and 12 points are 4, 8, 12 and 16 units, for the left, top, right and
    // bottom. A turn by 90 degrees makes the bottom the left side, so the 16 comes first and the
    // others move on by one place.
    const struct {
        const char* rotation;
        CRectDifferences expected;
    } cases[] = {{"0", {4, 8, 12, 16}}, {"90", {16, 4, 8, 12}}, {"180", {12, 16, 4, 8}}, {"270", {8, 12, 16, 4}}};
    for (const auto& [rotation, expected] : cases) {
        const Assembly source = openPDF({
            {3, CEDLString("<</Type/Page/Parent 2 0 R/Annots[10 0 R]/Rotate ") + rotation + ">>"},
            {10, "<</Subtype/Square/Rect[9 9 36 45]/RD[3 6 9 12]>>"},
        });
        const Assembly written = read(write(source, {{"generateannotations", "true"}}));
        const auto square = dynamicCast<IShapeAnnotation>(pageOf(written)->getAnnotations().at(0));
        EXPECT_EQ(square->getRectDifferences(), expected) << rotation;
    }
}

TEST_F(XPSOutput, measuresFollowPagesWithAUnitOfTheirOwn) {
    // One unit of this page is 2 points. Units of a page's own are lost in XPS, so the page
    // becomes twice as large in numbers.
    const Assembly source = openPDF({
        {3, "<</Type/Page/Parent 2 0 R/UserUnit 2/Annots[10 0 R]>>"},
        {10, "<</Subtype/Line/Rect[9 9 36 18]/L[9 9 36 18]/Measure<</O[5 10]/X[<</C 5/U(m)>>]>>>>"},
    });
    const Assembly written = read(write(source, {{"generateannotations", "true"}}));
    const auto store = pageOf(written)->getAnnotations().at(0)->getObjectStore();
    // Follows references on both sides, of the holder and of what it holds, so it works whether an
    // entry is stored directly or as an object of its own.
    const auto get = [&](const shared_ptr<IPDFObject>& holder, const char* key) {
        return store->resolve(dynamicCast<IPDFDictionary>(store->resolve(holder))->get(key));
    };
    const shared_ptr<IPDFObject> measure = get(store->getRoot(), "Measure");
    CEDLVector<double> origin;
    dynamicCast<IPDFArray>(get(measure, "O"))->getNumbers(origin);
    // Places double, but the factor of a measure halves. A length of 10 used to give 10 * 5 = 50
    // metres; it is 20 now, and 20 * 2.5 is 50 again.
    EXPECT_EQ(origin, (CEDLVector<double>{10, 20}));
    double factor = 0;
    get(dynamicCast<IPDFArray>(get(measure, "X"))->get(0), "C")->getDouble(factor);
    EXPECT_EQ(factor, 2.5);
}

// A package holds them as WAV files, or as they are when WAV knows no such samples.
TEST_F(XPSOutput, soundsKeepTheirSamples) {
    // The six bytes are a whole number of samples in each format: six of 8 bits, three of 16, two
    // of 24 or four of 12. So nothing has to be filled up or cut off, and the bytes have to come
    // back as they were, including their order.
    for (const char* format : {"", "/B 16/E/Signed", "/B 24/E/Signed", "/B 12", "/E/ALaw", "/E/muLaw"}) {
        const Assembly source = openPDF({
            {3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Annots[10 0 R]>>"},
            {10, "<</Subtype/Sound/Rect[0 0 9 9]/Sound 11 0 R>>"},
            {11, stream("abcdef", CEDLString("/R 8000") + format)},
        });
        const Assembly result = read(write(source, {{"generateannotations", "true"}}));
        const shared_ptr<IAnnotation> annotation = pageOf(result)->getAnnotations().at(0);
        const auto store = annotation->getObjectStore();
        const auto sound =
            dynamicCast<IPDFStream>(store->resolve(dynamicCast<IPDFDictionary>(store->getRoot())->get("Sound")));
        CEDLString samples;
        IInputStream::readAllToString(sound->getInputStream(), samples);
        EXPECT_EQ(samples, "abcdef") << format;
    }
}

TEST_F(XPSOutput, aCheckedBoxStaysCheckedWhateverTheEncodingOfItsState) {
    // The state is a name in PDF, and its bytes may be in any encoding: here one byte, two bytes
    // of UTF-8, and two escaped bytes of which the last is an &. It has to match the key of its
    // appearance after the journey through XML, or the box would be drawn as if it weren't
    // checked.
    for (const char* state : {"J\xE4", "J\xC3\xA4", "J#E4#26"}) {
        const Assembly source = openPDF({
            {3, "<</Type/Page/Parent 2 0 R/Annots[10 0 R]>>"},
            {10, CEDLString("<</Subtype/Widget/FT/Btn/Rect[0 0 72 144]/F 4/AS/") + state + "/AP<</N<</" + state +
                     " 20 0 R>>>>>>"},
            {20, stream("1 0 0 rg 0 0 9 9 re f", "/Subtype/Form/BBox[0 0 9 9]")},
        });
        const Assembly kept = read(write(source, {{"generateannotations", "true"}}));
        const auto page = CAnnotationPrinter(root).takeContent(*kept->getDocument(0), *pageOf(kept));
        EXPECT_EQ(draw(page).at(40, 40), 0xff0000u) << state;
    }
}

TEST_F(XPSOutput, fieldsOfTurnedPagesMayHaveLostAnEntryOfTheirLook) {
    // The look says how the field's content is turned against the page. CA is kept, so the
    // dictionary isn't empty when the colour has gone.
    const Assembly source = openPDF({
        {3, "<</Type/Page/Parent 2 0 R/Rotate 90/Annots[10 0 R]>>"},
        {10, "<</Subtype/Widget/FT/Tx/Rect[9 9 36 18]/MK<</BG[1]/CA(x)/R 180>>>>"},
    });
    const auto getLook = [](const Assembly& assembly) {
        const auto store = pageOf(assembly)->getAnnotations().at(0)->getObjectStore();
        return dynamicCast<IPDFDictionary>(store->resolve(dynamicCast<IPDFDictionary>(store->getRoot())->get("MK")));
    };
    // The entry is removed after reading, so the tree differs from the file. What was read before
    // mustn't bring the colour back.
    getLook(source)->remove("BG");
    const auto look = getLook(read(write(source, {{"generateannotations", "true"}})));
    EXPECT_FALSE(look->get("BG"));
    int32_t rotation = 0;
    look->get("R")->getInt(rotation);
    // The written page is already turned by 90 degrees, so the rotation of the field is less by
    // that much: 180 - 90 = 90.
    EXPECT_EQ(rotation, 90);
}

TEST_F(XPSOutput, aFieldWithoutAppearanceShowsItsValue) {
    // The flags go into the widget only. The field has no appearance, but a size and font for its
    // text are in the form, from which one can be made. The free text has its own.
    const auto openForm = [this](const CEDLString& flags) {
        return openPDF({
            {1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[11 0 R]/DA(/Helv 12 Tf)>>>>"},
            {3, "<</Type/Page/Parent 2 0 R/Rotate 90/UserUnit 2/Annots[10 0 R 12 0 R]>>"},
            {10, "<</Subtype/Widget/Rect[0 0 72 18]/Parent 11 0 R/MK<</BG[1 0 0]>>" + flags + ">>"},
            {11, "<</FT/Tx/T(name)/V(value)/Kids[10 0 R]>>"},
            {12, "<</Subtype/FreeText/Rect[0 0 72 18]/DA(1 g /Helv 4.5 Tf)>>"},
        });
    };
    const Assembly source = openForm("/F 4");
    const auto hasText = [&](const shared_ptr<IDOMFixedPage>& content) {
        return containsNode(*content, [](IDOMNode& node) { return node.getNodeType() == eNodeGlyphs; });
    };
    // The flag 4 means print and 32 not to be shown on a screen, so 36 is both. A field without
    // any flag is drawn, as it can be seen on a screen, and one with 36, as it can be seen on
    // paper. With 32 alone it is seen nowhere.
    EXPECT_TRUE(hasText(pageOf(read(write(source)))->getContent()));
    EXPECT_TRUE(hasText(pageOf(read(write(openForm(""))))->getContent())) << "although it wouldn't be printed";
    EXPECT_TRUE(hasText(pageOf(read(write(openForm("/F 36"))))->getContent())) << "although only paper shows it";
    EXPECT_FALSE(hasText(pageOf(read(write(openForm("/F 32"))))->getContent()));

    // The field stays one, and is drawn by whoever prints the page.
    const Assembly kept = read(write(source, {{"generateannotations", "true"}}));
    EXPECT_FALSE(hasText(pageOf(kept)->getContent()));
    EXPECT_TRUE(hasText(CAnnotationPrinter(root).takeContent(*kept->getDocument(0), *pageOf(kept))));
    const auto field = dynamicCast<IWidgetAnnotation>(pageOf(kept)->getAnnotations().at(0));
    // The field had no rotation of its own. The page's 90 degrees are taken off, and 0 - 90 is 270
    // in a full turn.
    EXPECT_EQ(field->getAppearanceCharacteristics()->getRotation(), 270);
    EXPECT_EQ(field->getDefaultAppearance(), "/Helv 24 Tf") << "XPS has no units of a page's own";
    const auto note = pageOf(kept)->getAnnotations().at(1)->getObjectStore()->getRoot();
    // The unit of the page is 2 points, so the font sizes double: 12 becomes 24 and 4.5 becomes 9.
    // The colour in front, 1 g, isn't a length and stays.
    EXPECT_EQ(readText(dynamicCast<IPDFDictionary>(note)->get("DA")), "1 g /Helv 9 Tf");
}

// Programs that fill in forms leave the drawing of the values to viewers.
TEST_F(XPSOutput, aFieldWithABlankAppearanceShowsItsValueWhenItsFormNeedsAppearances) {
    const auto hasText = [&](const shared_ptr<IDOMFixedPage>& content) {
        return containsNode(*content, [](IDOMNode& node) { return node.getNodeType() == eNodeGlyphs; });
    };
    // The appearance that the field has shows a frame and no text. Without the flag in the form it
    // is taken as it is. With the flag it has to be replaced by one that shows the value, in XPS
    // as well as in print.
    for (const bool need : {false, true}) {
        const Assembly source = openPDF({
            {1, CEDLString("<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[11 0 R]/DA(/Helv 12 Tf)/NeedAppearances ") +
                    (need ? "true>>>>" : "false>>>>")},
            {3, "<</Type/Page/Parent 2 0 R/Annots[10 0 R]>>"},
            {10, "<</Subtype/Widget/Rect[0 0 72 18]/F 4/Parent 11 0 R/AP<</N 20 0 R>>>>"},
            {11, "<</FT/Tx/T(name)/V(value)/Kids[10 0 R]>>"},
            {20, stream("0 0 72 18 re S", "/Subtype/Form/BBox[0 0 72 18]")},
        });
        EXPECT_EQ(hasText(pageOf(read(write(source)))->getContent()), need);
        EXPECT_EQ(hasText(CAnnotationPrinter(root).takeContent(*source->getDocument(0), *pageOf(source))), need);
    }
}

// Some writers only name the states of a check box.
TEST_F(XPSOutput, aBoxWithoutPicturesOfItsStatesIsDrawnWhenItsFormNeedsAppearances) {
    // The page has no contents, so the paths that are counted come from the field alone. State is
    // used for both the value and the state of the appearance, as the two agree in a proper file.
    const auto countPaths = [&](const CEDLString& state, const CEDLString& need) {
        const Assembly source = openPDF({
            {1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[10 0 R]/NeedAppearances " + need + ">>>>"},
            {3, "<</Type/Page/Parent 2 0 R/Annots[10 0 R]>>"},
            {10, "<</Subtype/Widget/FT/Btn/Rect[0 0 20 20]/F 4/T(a)/V/" + state + "/AS/" + state +
                     "/MK<</BC[1 0 0]>>/AP<</N<</Yes<<>>>>>>>>"},
        });
        return countPrintedPaths(source);
    };
    // Without the flag the given appearance counts, and it is empty. With it the border of the box
    // is one path, and a chosen box has its mark as a second.
    EXPECT_EQ(countPaths("Yes", "false"), 0);
    EXPECT_EQ(countPaths("Off", "true"), 1) << "the box";
    EXPECT_EQ(countPaths("Yes", "true"), 2) << "the box and its mark";
}

// Typesetting programs give radio buttons no state, and a picture of the chosen one that isn't meant to be seen.
TEST_F(XPSOutput, radioButtonsWithoutAStateAreDrawnWhenTheirFormNeedsAppearances) {
    // This is shared with the lambda, which reads it at each call, so the loops below change the
    // appearance by assigning to it.
    CEDLString pictures;
    // The picture in object 20 has three paths, and a button drawn by us has one for the ring and
    // one more for the dot. So the count tells whose drawing was used. The flags 49152 make the
    // field a radio button that can't be switched off by a click.
    const auto countPaths = [&](const CEDLString& value, const CEDLString& need, bool isFormRead) {
        const Assembly source = openPDF({
            {1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[10 0 R]/NeedAppearances " + need + ">>>>"},
            {3, "<</Type/Page/Parent 2 0 R/Annots[10 0 R]>>"},
            {10, "<</Subtype/Widget/FT/Btn/Ff 49152/Rect[0 0 20 20]/F 4/T(a)/V" + value + "/MK<</BC[1 0 0]>>/AP<</N " +
                     pictures + ">>>>"},
            {20, stream("0 0 9 9 re f 0 0 4 4 re f 0 0 5 5 re f", "/Subtype/Form/BBox[0 0 9 9]")},
        });
        // Reading the form builds its fields and may fill in what they lack. The result mustn't
        // depend on whether that was done before printing.
        if (isFormRead)
            source->getDocument(0)->getForm();
        return countPrintedPaths(source);
    };
    for (const bool isFormRead : {false, true}) {
        pictures = "<</x 20 0 R>>";
        EXPECT_EQ(countPaths("/x", "false", isFormRead), 3) << "its own picture";
        // These appearances are complete: one has a picture for off as well, and the other is a
        // single one for all states. Nothing has to be drawn anew for them, so the three paths
        // stay.
        for (const char* complete : {"<</x 20 0 R/Off 20 0 R>>", "20 0 R"}) {
            pictures = complete;
            EXPECT_EQ(countPaths("/y", "true", isFormRead), 3) << complete;
        }
        for (const char* any : {"<</x 20 0 R>>", "<</x/null>>"}) {
            pictures = any;
            EXPECT_EQ(countPaths("/x", "true", isFormRead), 2) << "the ring and its dot";
            EXPECT_EQ(countPaths("(x)", "true", isFormRead), 2) << "although the value should be a name";
            EXPECT_EQ(countPaths("/y", "true", isFormRead), 1) << "the ring";
        }
    }
}

// The old appearance of this list box has all its options, and highlights none.
TEST_F(XPSOutput, listBoxesHighlightWhatIsChosenWhenTheirFormNeedsAppearances) {
    const CEDLString font = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
    // The old appearance consists of text alone, so a path can only be the highlight behind the
    // chosen option. It has to be there just if the form asks for new appearances.
    for (const bool need : {false, true}) {
        const Assembly source = openPDF({
            {1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[10 0 R]/DA(/F 9 Tf)/DR<<" + font +
                    ">>/NeedAppearances " + (need ? "true>>>>" : "false>>>>")},
            {3, "<</Type/Page/Parent 2 0 R/Annots[10 0 R]>>"},
            {10, "<</Subtype/Widget/FT/Ch/Rect[0 0 72 36]/F 4/T(a)/Opt[(one)(two)]/V(two)/AP<</N 20 0 R>>>>"},
            {20, stream("BT /F 9 Tf 2 20 Td (one) Tj 0 -9 Td (two) Tj ET",
                        "/Subtype/Form/BBox[0 0 72 36]/Resources<<" + font + ">>")},
        });
        const auto content = CAnnotationPrinter(root).takeContent(*source->getDocument(0), *pageOf(source));
        EXPECT_EQ(containsNode(*content, [](IDOMNode& node) { return node.getNodeType() == eNodePath; }), need);
    }
}

TEST_F(XPSOutput, keptFieldsPrintAsTheirFormSays) {
    // The font, its size and the alignment to the right are given by the form, and the widget has
    // none of them. They have to be carried over for the kept field to look the same.
    const Assembly source = openPDF({
        {1, "<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[10 0 R]/DA(/Helv 5 Tf)/Q 2>>>>"},
        {3, "<</Type/Page/Parent 2 0 R/Annots[10 0 R]>>"},
        {10, "<</Subtype/Widget/Rect[0 0 72 18]/F 4/FT/Tx/T(name)/V(value)>>"},
    });
    const auto placeOfText = [&](const Assembly& assembly) {
        // The place of the text is taken from what would be printed. Wrong alignment or size would
        // move or change its bounds.
        const auto content = CAnnotationPrinter(root).takeContent(*assembly->getDocument(0), *pageOf(assembly));
        return rounded(extractTextRuns(root.get(), content).at(0)->getBounds(false));
    };
    EXPECT_EQ(placeOfText(read(write(source, {{"generateannotations", "true"}}))), placeOfText(source));
}

TEST_F(XPSOutput, keptFieldsHaveTheirNamesThoughNoFormListsThem) {
    // The document has either no form at all or one with an empty list. The field can then be
    // found only from the widget by way of its parent.
    for (const char* form : {"", "/AcroForm<</Fields[]>>"}) {
        const Assembly source = openPDF({
            {1, CEDLString("<</Type/Catalog/Pages 2 0 R") + form + ">>"},
            {3, "<</Type/Page/Parent 2 0 R/Annots[10 0 R]>>"},
            {10, "<</Subtype/Widget/Rect[0 0 72 18]/Parent 11 0 R>>"},
            {11, "<</FT/Tx/T(name)/V(value)/Kids[10 0 R]>>"},
        });
        const Assembly written = read(write(source, {{"generateannotations", "true"}}));
        const auto widget = dynamicCast<IWidgetAnnotation>(pageOf(written)->getAnnotations().at(0));
        const shared_ptr<IForm> kept = written->getDocument(0)->getForm();
        // The written document has to have a form in both cases, with the field in its list, its
        // value and its own name.
        ASSERT_TRUE(kept);
        EXPECT_EQ(kept->getValue(widget), IFieldEntries::Texts{"value"});
        EXPECT_EQ(kept->getFields().at(0)->getPartialName(), "name");
    }
}

TEST_F(XPSOutput, faultyAnnotationsCostNoPage) {
    TestPackage package = TestPackage::ofPage("");
    package.relate("/1/doc.fdoc", xpsrelationship::ownAnnotations, "/a.xml");
    CEDLString& types = package.parts[xpsContentTypesPartName];
    types.insert(types.rfind('<'),
                 CEDLString("<Default Extension='xml' ContentType='") + xpscontenttype::ownAnnotations + "'/>");
    // Puts the markup into the part with the annotations, opens the package again and counts what
    // the first page has. The page has to open whatever the markup is.
    const auto countWith = [&](const CEDLString& markup) {
        package.parts["/a.xml"] =
            CEDLString("<Annotations xmlns='") + xpsnamespace::annotations + "'>" + markup + "</Annotations>";
        return pageOf(open(package))->getAnnotations().size();
    };
    const CEDLString square = "<Annotation Type='Square' PageNumber='1' BBox='1,2'/>";
    // The square is kept though its box has two numbers instead of four. The second annotation is
    // for a page that doesn't exist and the third has no file, so both are dropped alone.
    EXPECT_EQ(countWith(square + "<Annotation Type='Square' PageNumber='2000000000'/>"
                                 "<Annotation Type='FileAttachment' PageNumber='1'/>"),
              1u);
    EXPECT_EQ(countWith("<DocumentForms><Field name='Fields' type='array'><Field type='string' value='w'/></Field>"
                        "</DocumentForms><Annotation Type='Widget' PageNumber='1'>"
                        "<Field name='NM' type='b64string' value='d'>w\n==</Field>"
                        "<Field name='Kids' type='array'><Field type='string' value='w'/></Field></Annotation>"),
              1u);
    // Unknown elements are passed over, beside an annotation as well as within it.
    EXPECT_EQ(countWith("<Unknown/><Annotation Type='Square' PageNumber='1'><Unknown/></Annotation>"), 1u);
    package.parts["/attachment1-%E9.xml"] = "named in another encoding than UTF-8";
    // The byte E9 alone isn't valid UTF-8, so the name has to be compared as it stands. The
    // attachment is found, which makes two annotations.
    EXPECT_EQ(countWith(square +
                        "<Annotation Type='FileAttachment' PageNumber='1' BBox='1,2'><Field name='FS' type='uri' "
                        "value='pack://application:,,,/attachment1-%E9.xml'/></Annotation>"),
              2u);
    CLossReport losses;
    const CLossScope scope(&losses);
    // This time the part doesn't exist. The annotation is dropped, and the report names the file
    // without the prefix that its part name has.
    EXPECT_EQ(countWith(square +
                        "<Annotation Type='FileAttachment' PageNumber='1' BBox='1,2'><Field name='FS' type='uri' "
                        "value='pack://application:,,,/attachment2-gone.txt'/></Annotation>"),
              1u);
    EXPECT_EQ(losses.describe(), std::vector<std::string>{"1 attached file was left out (gone.txt)"});
    CEDLString deep;
    for (int i = 0; i < 10'000; ++i)
        deep += "<Field type='array'>";
    // Ten thousand open elements, one in another and without an end, are no valid file. All its
    // annotations are lost then, even the sound one before, but the reader returns instead of
    // running out of stack.
    EXPECT_EQ(countWith(square + "<Annotation>" + deep), 0u);
}

TEST_F(XPSOutput, endlessNestingIsCopiedOrRefused) {
    CEDLString markup;
    // Each canvas is inside the one before, 100,000 deep. Code that calls itself for each level
    // would use up the stack, so what goes through the tree must do without that or count the
    // depth.
    for (int i = 0; i < 100'000; ++i)
        markup += "<Canvas>";
    markup += "<Path Fill='#ff0000' Data='M 0,0 H 9 V 9 H 0 Z'/>";
    for (int i = 0; i < 100'000; ++i)
        markup += "</Canvas>";
    const Assembly source = open(TestPackage::ofPage(markup));
    // A copied page isn't built from the tree, so it can be saved at this depth, and reading and
    // drawing cope with it too. The path in the middle proves that they got to the bottom.
    EXPECT_EQ(draw(pageOf(read(write(source)))->getContent()).at(4, 4), 0xff0000u);
    // Written anew, the page may be refused, but by an error that the caller can catch.
    EXPECT_NE(errorOf([&] { write(source, {{"copyexistingxpspartswherepossible", "false"}}); }), 0);
}

// Mailings have documents by the hundred thousand.
TEST_F(XPSOutput, aWrittenPageNeedsLittleMemoryUntilTheEnd) {
    constexpr size_t count = 10'000;
    const std::unique_ptr<CXPSPackage> package = CXPSPackage::create(root, false);
    // This is the number of bytes that the C library has given out so far. The package already
    // exists, so only what the loop leaves behind is measured.
    const size_t before = mallinfo2().uordblks;
    // Each turn adds a document with one page and writes it at once. The package stays open, as
    // its list of parts has to be written at the end; what it keeps per page is the point of the
    // test.
    for (size_t i = 0; i < count; ++i)
        writeXMLPart(package->getDocumentSequence().addDocument().addPage(),
                     [](CXMLWriter& xml) { xml.startElement("FixedPage"); });
    // The mean over 10,000 documents hides what is allocated once. At 800 bytes each, 100,000
    // documents would need 80 MB.
    EXPECT_LT((mallinfo2().uordblks - before) / count, 800u);
}

TEST_F(XPSOutput, badSettingsAreRefused) {
    // One output is enough for the three, since each is expected to be refused. Cut to eight bits
    // 257 would be 1, a valid quality, and -1 would become a huge number without a sign, so the
    // values have to be checked before they are narrowed. The last begins as a number but is
    // neither true nor false.
    const shared_ptr<IOutput> output = IOutput::create(root, eFormatXPS);
    for (const auto& [key, value] :
         Settings{{"jpegquality", "257"}, {"allowedpermissions", "-1"}, {"subsetfonts", "2x"}})
        EXPECT_NE(errorOf([&] { output->setParameter(key, value); }), 0) << key;
}

} // namespace DrunVexa
