// PDF documents through the SDK's PostScript output.
#include "distilled.h"

#include "drunvexa/pdfin/pdftest.h"
#include "drunvexa/psout/psoutput.h"

#include "common/libcmm/colormanager.h"
#include "controller/hostservices.h"
#include "controller/testerrors.h"
#include "controller/values/edlbuffer.h"
#include "dom/domclassid.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domgradient.h"
#include "dom/paint/domimagebrush.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/resources/domiccprofile.h"
#include "drun/storedimage.h"
#include "platform/testhost.h"

using namespace DIZ;
using namespace DrunVexa;
using namespace DrunVexa::pdftest;
using testing::IsSubstring;

namespace {

// Pages of 4 by 2 points.
Objects document(const CEDLString& content, int pages = 1, const CEDLString& entries = {}) {
    // Returns the bodies of the objects by number, so that a test can replace or add some before
    // writing. The pages are numbered from 10 and share the content in object 3. Tests put their
    // own objects at 20 and above, which leaves room for ten pages beside them. The image in
    // object 4 has one red and one blue sample.
    Objects objects{{1, "<< /Type /Catalog /Pages 2 0 R >>"},
                    {3, stream(content)},
                    {4, stream("\xff\x01\x01\x01\x01\xff",
                               "/Subtype /Image /Width 2 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceRGB")},
                    {5, stream("0 1 0 rg 0 0 1 1 re f", "/Subtype /Form /BBox [0 0 1 1]")},
                    {6, stream("0 1 0 rg 0 0 1 1 re f", "/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 1 1] "
                                                        "/XStep 1 /YStep 1 /Resources << >>")}};
    CEDLString kids;
    for (int i = 10; i < 10 + pages; ++i) {
        // `entries` go into each page. If they contain /Resources, these replace the inherited
        // ones as a whole, so names such as /I and /M are then unknown to the page.
        objects[i] = "<< /Type /Page /Parent 2 0 R /Contents 3 0 R " + entries + " >>";
        kids += std::to_string(i) + " 0 R ";
    }
    // The transfer function /T runs from 1 down to 0 and so inverts what is painted: cyan comes
    // out red.
    objects[2] = "<< /Type /Pages /Kids [" + kids + "] /Count " + std::to_string(pages) +
                 " /MediaBox [0 0 4 2] /Resources << /XObject << /I 4 0 R >> /Pattern << /P 6 0 R >> /ExtGState << /M "
                 "<< /BM /Multiply >> /O << /op true /OPM 1 >> "
                 "/T << /TR << /FunctionType 2 /Domain [0 1] /C0 [1] /C1 [0] /N 1 >> >> >> >> >>";
    return objects;
}

class PSOutput : public PDFFileTest {
protected:
    // Settings stay in force for later calls of write() in the same test, so their order matters
    // there.
    shared_ptr<IPSOutput> output = dynamicCast<IPSOutput>(IOutput::create(root, eFormatPostScript));
    std::string written;
    // How many bytes the sink accepts before it reports a failure.
    size_t room = SIZE_MAX;

    shared_ptr<IOutputStream> sink() {
        // A new sink empties the result of the last run, so `written` holds one program at a time.
        written.clear();
        const auto take = [](void* test, const void* bytes, uint32_t count) {
            auto& self = *static_cast<PSOutput*>(test);
            self.written.append(static_cast<const char*>(bytes), count);
            // The bytes that go beyond the room are kept as well; just the return value tells the
            // writer that it failed.
            return self.written.size() > self.room ? -1 : 0;
        };
        return IOutputStream::createFromCallback(root.get(), take, this);
    }
    // The result refers to the member that the next call overwrites. Whoever needs it longer must
    // copy it.
    const std::string& write(const Objects& objects) {
        open(objects);
        output->writeAssembly(m_assembly, sink());
        return written;
    }
    std::string pictureOf(int page = 1) const {
        // Ghostscript turns the program into a PDF, which is then drawn with a letter for each
        // pixel and a slash between rows. Automatic rotation is off, as it would turn pages by the
        // direction of their text and hide errors in /Rotate.
        return PDFFile(PDFFile(written).run("ps2pdf -dAutoRotatePages=/None $F -")).picture(page);
    }
};

TEST_F(PSOutput, pagesLookAsTheyPrint) {
    // A crop box of 3 by 1 points leaves one row of three pixels, and /Rotate 90 gives four rows
    // of two. In the last two cases the annotation keeps upright on the turned page, by the flag
    // 16 in /F 20 or because it is of type /Text. Its upper left corner (1, 1) stays in place,
    // which is column 1 of row 1 after the turn. From there it goes 2 to the right and 1 down, so
    // one pixel of it lies on the page.
    const struct {
        const char *content, *entries, *expected;
    } cases[] = {
        {"1 0 0 rg 0 0 1 2 re f", "", "R.../R..."},
        {"1 0 0 rg 0 0 2 2 re f", "/CropBox [1 0 4 1]", "R.."},
        {"1 0 0 rg 0 0 1 1 re f", "/Rotate 90", "R./../../.."},
        {"q /T gs 0 1 1 rg 0 0 1 2 re f Q 0 1 0 rg 1 0 1 2 re f", "", "RG../RG.."},
        {"/T gs 0 1 1 rg 0 0 1 2 re f /Pattern cs /P scn 1 0 1 2 re f", "", "RG../RG.."},
        {"", "/Annots [<< /Subtype /Stamp /F 4 /Rect [3 0 4 2] /AP << /N 5 0 R >> >>]", "...G/...G"},
        {"", "/Annots [<< /Subtype /Stamp /F 4 /Rect [3 1 3 1] /AP << /N 5 0 R >> >>]", "..../...."}, // hidden
        {"", "/Rotate 90 /Annots [<< /Subtype /Stamp /F 20 /Rect [1 0 3 1] /AP << /N 5 0 R >> >>]", "../.G/../.."},
        {"", "/Rotate 90 /Annots [<< /Subtype /Text /F 4 /Rect [1 0 3 1] /AP << /N 5 0 R >> >>]", "../.G/../.."},
    };
    output->setParameter("TargetColorSpace", "DeviceRGB");
    for (const char* streaming : {"true", "false"})
        for (const auto& [content, entries, expected] : cases) {
            output->setParameter("streamingoutput", streaming);
            write(document(content, 1, entries));
            EXPECT_EQ(pictureOf(), expected) << entries;
            // A streamed program can't know the number of pages in its header and puts it off to
            // the end. The comparison gives 1 or 0, the number of such lines expected.
            EXPECT_EQ(countOf(written, "%%Pages: (atend)"), streaming[0] == 't');
        }
}

TEST_F(PSOutput, missingGlyphsLeaveTheirBoxes) {
    CEDLBuffer font;
    dizReadWholeFile("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", font);
    // The left side of glyph 0's box fills the page.
    Objects objects =
        document("1 0 0 rg BT /F 100 Tf -5.5 0 Td <0000> Tj ET", 1, "/Resources << /Font << /F 20 0 R >> >>");
    // Identity-H reads codes of two bytes as CIDs, and the identity map takes these as glyph
    // numbers, so <0000> shows glyph 0.
    objects[20] = "<< /Type /Font /Subtype /Type0 /BaseFont /Sans /Encoding /Identity-H /DescendantFonts [21 0 R] >>";
    objects[21] = "<< /Type /Font /Subtype /CIDFontType2 /BaseFont /Sans /FontDescriptor 22 0 R /CIDToGIDMap /Identity "
                  "/CIDSystemInfo << /Registry (Adobe) /Ordering (Identity) /Supplement 0 >> >>";
    objects[22] = "<< /Type /FontDescriptor /FontName /Sans /Flags 4 /FontFile2 23 0 R >>";
    objects[23] = stream(CEDLString(font.begin(), font.end()));
    output->setParameter("TargetColorSpace", "DeviceRGB");
    write(objects);
    EXPECT_EQ(pictureOf(), "RRRR/RRRR");
}

TEST_F(PSOutput, standardFontsKeepTheWidthsOfTheDocument) {
    Objects objects = document("1 0 0 rg BT /F 1.4 Tf ( n) Tj ET", 1, "/Resources << /Font << /F 20 0 R >> >>");
    output->setParameter("TargetColorSpace", "DeviceRGB");
    // The width of the space decides where the next mark stands. At a size of 1.4, 1429
    // thousandths make 2 points and 2143 make 3, so the mark moves from the third pixel to the
    // fourth.
    for (const auto& [width, expected] : {std::pair("1429", "..../..R."), std::pair("2143", "..../...R")}) {
        objects[20] = "<< /Type /Font /Subtype /Type1 /BaseFont /ZapfDingbats /FirstChar 32 /LastChar 32 /Widths [" +
                      CEDLString(width) + "] >>";
        write(objects);
        EXPECT_EQ(pictureOf(), expected);
    }
}

TEST_F(PSOutput, symbolsWithSeveralTextsAreShownForEach) {
    // Both fonts show the code of `n`, one by the font's own encoding and one by WinAnsiEncoding.
    // The second mark stands 2 points to the right, so each of the two can be seen to be there.
    Objects objects = document("1 0 0 rg BT /F 1.4 Tf (n) Tj 2 0 Td /G 1.4 Tf (n) Tj ET", 1,
                               "/Resources << /Font << /F 20 0 R /G 21 0 R >> >>");
    objects[20] = "<< /Type /Font /Subtype /Type1 /BaseFont /ZapfDingbats >>";
    objects[21] = "<< /Type /Font /Subtype /Type1 /BaseFont /ZapfDingbats /Encoding /WinAnsiEncoding >>";
    output->setParameter("TargetColorSpace", "DeviceRGB");
    write(objects);
    EXPECT_EQ(pictureOf(), "..../R.R.");
}

TEST_F(PSOutput, wordsOfWideSetFontsStayWhole) {
    CEDLBuffer font;
    dizReadWholeFile("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", font);
    // Both fonts get widths of 900, far more than their letters need, once as a simple font and
    // once as a composite one. The gaps between the letters must not be taken for spaces when the
    // text is extracted.
    const struct {
        const char *entries, *text;
    } cases[] = {
        {"/Subtype /TrueType /Encoding /WinAnsiEncoding /FirstChar 97 /LastChar 99 /Widths [900 900 900] "
         "/FontDescriptor 22 0 R",
         "(cab)"},
        {"/Subtype /Type0 /Encoding /Identity-H /DescendantFonts [21 0 R] /ToUnicode 24 0 R", "<004600440045>"},
    };
    for (const auto& [entries, text] : cases) {
        Objects objects =
            document("BT /F 1 Tf " + CEDLString(text) + " Tj ET", 1, "/Resources << /Font << /F 20 0 R >> >>");
        objects[20] = "<< /Type /Font /BaseFont /Sans " + CEDLString(entries) + " >>";
        objects[21] = "<< /Type /Font /Subtype /CIDFontType2 /BaseFont /Sans /FontDescriptor 22 0 R /DW 900 "
                      "/CIDSystemInfo << /Registry (Adobe) /Ordering (Identity) /Supplement 0 >> >>";
        objects[22] = "<< /Type /FontDescriptor /FontName /Sans /Flags 32 /FontFile2 23 0 R >>";
        objects[23] = stream(CEDLString(font.begin(), font.end()));
        // The range maps 0044 to `a`, 0045 to `b` and 0046 to `c`, so the codes 0046, 0044 and
        // 0045 read `cab`.
        objects[24] = stream("1 begincodespacerange <0000> <FFFF> endcodespacerange "
                             "1 beginbfrange <0044> <0046> <0061> endbfrange");
        write(objects);
        EXPECT_EQ(PDFFile(written).run("ps2pdf $F - | pdftotext - - | head -1"), "cab\n") << entries;
    }
}

TEST_F(PSOutput, thousandsOfGradientsTakeLittleMemory) {
    // The limit must be set before the document is written, and it is lifted when the test ends.
    const platform::scoped_environment memory("D3_RESERVESIZE_MB", "60");
    CEDLString marks;
    // 40000 steps of .0001 add up to 4 points, the width of the page. Each form has another
    // matrix, so no gradient is an exact repetition of the one before.
    for (int i = 0; i < 40000; ++i)
        marks += "1 0 0 1 .0001 0 cm /F Do "; // The gradient moves with the form.
    Objects objects = document(marks, 1, "/Resources << /XObject << /F 20 0 R >> >>");
    objects[20] = stream("/Pattern cs /G scn 0 0 1 1 re f",
                         "/Subtype /Form /BBox [0 0 1 1] /Resources << /Pattern << /G 21 0 R >> >>");
    objects[21] = "<< /PatternType 2 /Shading << /ShadingType 2 /ColorSpace /DeviceRGB /Coords [0 0 1 0] /Function "
                  "<< /FunctionType 2 /Domain [0 1] /C0 [1 0 0] /C1 [0 0 1] /N 1 >> >> >>";
    EXPECT_NO_THROW(write(objects));
}

TEST_F(PSOutput, transparencyIsFlattened) {
    output->setParameter("targetcolorspace", "DeviceRGB");
    // At 72 dots per inch a pixel is a point, which makes the bytes below easy to foresee.
    output->setParameter("resolution", "72");
    write(document("1 1 0 rg 0 0 2 2 re f /M gs 0 1 1 rg 1 0 2 2 re f"));
    // Twelve bytes are the upper row of four RGB pixels: yellow, the overlap, cyan and paper.
    // Multiplying yellow (1 1 0) by cyan (0 1 1) leaves green (0 1 0).
    EXPECT_EQ(PDFFile(written).run("gs -q -r72 -sDEVICE=bitrgb -dGrayValues=256 -o - $F | od -An -tx1 -N12"),
              " ff ff 00 00 ff 00 00 ff ff ff ff ff\n");
}

TEST_F(PSOutput, picturesOfTransparencyPackTheSamplesThatTheyRepeat) {
    Objects objects = document("q 3 0 0 2 0 0 cm /M gs /I Do Q 1 0 0 rg 0 0 1 1 re f 0 1 0 rg 3 0 1 2 re f");
    CEDLString samples;
    // The shift leaves 0 to 63 and the OR adds 64, so samples lie between 64 and 127. They look
    // random, so compression gains little on the samples themselves and must come from their
    // repetition.
    for (uint32_t i = 0, random = 1; i < 64 * 64 * 3; ++i, random = random * 1664525 + 1013904223)
        samples += char(64 | random >> 26);
    objects[4] = stream(samples, "/Subtype /Image /Width 64 /Height 64 /BitsPerComponent 8 /ColorSpace /DeviceRGB");
    output->setParameter("targetcolorspace", "DeviceRGB");
    output->setParameter("resolution", "14400"); // Each sample has 9 columns and 6 rows.
    write(objects);
    // The image covers 600 by 400 pixels here, 720000 bytes if written plainly. The limit is 5 *
    // 12288 = 61440 bytes.
    EXPECT_LT(written.size(), 5 * samples.size());
    EXPECT_EQ(pictureOf(), "???G/R??G");
}

// These images have 64 by 64 samples on an inch.
TEST_F(PSOutput, imagesOfEachKindHaveTheirOwnResolution) {
    CEDLString samples;
    // The values run from 48 to 118, so the colour key of 48 below hits one grey sample in 71.
    for (int i = 0; i < 3 * 64 * 64; ++i)
        samples += char('0' + i % 71);
    const CEDLString size = "/Subtype /Image /Width 64 /Height 64 /BitsPerComponent ";
    Objects objects = document("72 0 0 72 0 0 cm /C Do /G Do /M Do", 1,
                               "/MediaBox [0 0 72 72] /Resources << /XObject << /C 20 0 R /G 21 0 R /M 22 0 R >> >>");
    objects[20] = stream(samples, size + "8 /ColorSpace /DeviceRGB");
    // A colour key must not make the image and the page beneath one picture.
    objects[21] = stream(samples.substr(0, 64 * 64), size + "8 /ColorSpace /DeviceGray /Mask [48 48]");
    // One bit for each sample makes rows of 8 bytes.
    objects[22] = stream(samples.substr(0, 64 * 8), size + "1 /ColorSpace /DeviceGray");
    // Without this the images would be brought to one colour space and might not count as
    // different kinds.
    output->setConvertAllObjectsToTargetColorSpace(false);
    output->setColorImageDownsampling(32, 4, eDownsampleMethod::average);
    output->setGrayImageDownsampling(16, 4, eDownsampleMethod::bicubic);
    output->setMonoImageDownsampling(8, 4, eDownsampleMethod::subsample);
    // The images are one inch wide, so the number of samples in a row equals the resolution. The
    // fourth column of the list is that width, and `uniq` joins the lines of an image that was
    // written in several parts.
    write(objects);
    EXPECT_EQ(PDFFile(PDFFile(written).run("ps2pdf $F -")).run("pdfimages -list $F | awk 'NR > 2 { print $4 }' | uniq"),
              "32\n16\n8\n");
}

TEST_F(PSOutput, missingRowsOfAnImageLeaveWhatIsBeneath) {
    Objects objects = document("0 1 0 rg 0 0 1 4 re f 1 0 0 4 0 0 cm /Short Do", 1,
                               "/MediaBox [0 0 1 4] /Resources << /XObject << /Short 20 0 R >> >>");
    // Four rows need 12 bytes, but there are 3. The decode array makes any sample red, even one of
    // zeros, so rows that were merely filled up would show as red over the green.
    objects[20] = stream(
        "z00", "/Subtype /Image /Width 1 /Height 4 /BitsPerComponent 8 /ColorSpace /DeviceRGB /Decode [1 1 0 0 0 0]");
    output->setParameter("TargetColorSpace", "DeviceRGB");
    write(objects);
    EXPECT_EQ(pictureOf(), "R/G/G/G");
}

TEST_F(PSOutput, anEllipseWithoutWidthLeavesTheLastColour) {
    IDOMRadialGradientBrush::Data gradient;
    // Only the vertical radius is set, which leaves an ellipse without width.
    gradient.radiusY = 1;
    const shared_ptr<IDOMColorSpace> space = IDOMColorSpacesRGB::create(root.get());
    // The stops are blue at 0 and red at 1, so a page that is red throughout shows the last one.
    for (const float red : {0.F, 1.F})
        gradient.stops.push_back(IDOMGradientStop::create(
            root.get(), IDOMColor::createThreeComponent(root.get(), space, 1, red, 0, 1 - red), red));
    const auto brush = createInstance<IDOMRadialGradientBrush>(root.get(), classid::CDOMRadialGradientBrush);
    brush->init(&gradient);
    open(document(""));
    // The node is put into the open document directly. Its square of 6 units, at three quarters of
    // a point each, is 4.5 points wide and covers the page.
    m_assembly->getDocument(0)->getPage(0)->editContent()->appendChild(
        IDOMPathNode::create(root.get(), IDOMPathGeometry::createFromRect(root.get(), {0, 0, 6, 6}), brush));
    output->setParameter("TargetColorSpace", "DeviceRGB");
    output->writeAssembly(m_assembly, sink());
    EXPECT_EQ(pictureOf(), "RRRR/RRRR");
}

TEST_F(PSOutput, marksMayReachAsFarAsNumbersGo) {
    const Rect area{2, 0, 1e38, 1e38};
    CStoredImageWriter writer(*root, IDOMColorSpacesRGB::create(root.get()), 2, 1, 8);
    writer.writeRow(std::array<uint8_t, 6>{255, 0, 0, 0, 255, 0}.data());
    // The matrix mirrors the unit square and stretches it to nearly the largest float. It reaches
    // from x = 1 far to the left, so the first column of the page must become black.
    const shared_ptr<IDOMGroup> huge = IDOMGroup::create(root.get(), {-3e38, 0, 0, 3e38, 1, 0});
    huge->appendChild(
        IDOMPathNode::create(root.get(), IDOMPathGeometry::createFromRect(root.get(), {0, 0, 1, 1}),
                             IDOMSolidColorBrush::create(root.get(), createDeviceGrayColor(root.get(), 0))));
    open(document(""));
    const auto content = m_assembly->getDocument(0)->getPage(0)->editContent();
    content->appendChild(huge);
    content->appendChild(IDOMPathNode::create(root.get(), IDOMPathGeometry::createFromRect(root.get(), area),
                                              IDOMImageBrush::create(root.get(), writer.finish(), emptyRect, area)));
    output->setParameter("TargetColorSpace", "DeviceRGB");
    output->writeAssembly(m_assembly, sink());
    // The size of the image is cut to the largest signed number of 32 bits, while its corner keeps
    // its exact place: 2 units are 1.5 points, and 2 is the top of the page.
    EXPECT_PRED_FORMAT2(IsSubstring, "[2147483647 0 0 -2147483647 1.5 2 ]rm", written);
    EXPECT_TRUE(pictureOf().starts_with("#."));
}

TEST_F(PSOutput, linesThatEndFarAwayKeepTheirSlopes) {
    // Opens a fresh document for each outline, so that the two pictures don't add up.
    const auto picture = [this](const char* outline) {
        open(document(""));
        m_assembly->getDocument(0)->getPage(0)->editContent()->appendChild(
            IDOMPathNode::create(root.get(), IDOMPathGeometry::createFromAbbreviatedString(root.get(), outline),
                                 IDOMSolidColorBrush::create(root.get(), createDeviceGrayColor(root.get(), 0))));
        output->writeAssembly(m_assembly, sink());
        return pictureOf();
    };
    // Both lines fall by half of what they go to the right. Cutting 8e12 and 4e12 to one limit
    // separately would make the two equal, and the edge would run at 45 degrees across the page.
    EXPECT_EQ(picture("M 0,0 L 8e12,4e12 0,4e12 Z"), picture("M 0,0 L 80,40 0,40 Z"));
}

TEST_F(PSOutput, theLargestPagesKeepAllTheirMarks) {
    write(document("0 0 m 14400 14400 l 0 14400 l f", 1, "/MediaBox [0 0 14400 14400] /UserUnit 75"));
    // 14400 units of 75 points each are 1080000 points. The coordinate must be written in full and
    // not be cut to a smaller limit.
    EXPECT_EQ(countOf(written, "\n1080000.0"), 1);
}

// The engine has no such caps, so the dashes are written as outlines.
TEST_F(PSOutput, linesInPatternsMayHaveDashesWithoutEnd) {
    const auto picture = [this](const char* outline) {
        open(document(""));
        const auto black = IDOMSolidColorBrush::create(root.get(), createDeviceGrayColor(root.get(), 0));
        const auto line = IDOMPathNode::createStroked(
            root.get(), IDOMPathGeometry::createFromAbbreviatedString(root.get(), outline), black);
        line->setStrokeThickness(4);
        line->setStrokeDashArray({2, 2});
        line->setStrokeDashCap(eCapTriangle);
        const auto cell =
            IDOMTilingPatternBrush::create(root.get(), line, {0, 0, 50, 20}, IDOMTilingPatternBrush::eColored, nullptr,
                                           50, 20, IDOMTilingPatternBrush::eConstantSpacing, Matrix());
        m_assembly->getDocument(0)->getPage(0)->editContent()->appendChild(IDOMPathNode::create(
            root.get(), IDOMPathGeometry::createFromAbbreviatedString(root.get(), "M 0,0 L 80,0 80,40 0,40 Z"), cell));
        output->writeAssembly(m_assembly, sink());
        return pictureOf();
    };
    // The cell shows no more than the first 50 units of the line, so both lengths must look the
    // same. Writing outlines for a billion units of dashes would take far too long, so the part
    // out of sight has to be left out.
    EXPECT_EQ(picture("M 0,10 L 1e9,10"), picture("M 0,10 L 99,10"));
}

TEST_F(PSOutput, coloursAreConvertedAsAsked) {
    const Objects page = document("1 0 0 rg 0 0 1 1 re f 0.5 g 1 0 1 1 re f");
    // By default the red is converted to CMYK while DeviceGray is left as it is, so one colour is
    // set with `k`. The next setting adds the grey, and the last one turns the conversion off.
    EXPECT_EQ(countOf(write(page), " k\n"), 1);
    output->setIgnoreDeviceGrayDuringColorConversion(false);
    EXPECT_EQ(countOf(write(page), " k\n"), 2);
    output->setConvertAllObjectsToTargetColorSpace(false);
    EXPECT_PRED_FORMAT2(IsSubstring, "1 0 0 r\n", write(page));
}

// With the absolute intent paper has its own colour, which is darker than white.
TEST_F(PSOutput, absoluteColoursShowThePaper) {
    const auto manager = IColorManager::create(root.get());
    CEDLBuffer profile;
    // The default CMYK profile becomes the document's own, so that the colours depend on an intent
    // and on a paper.
    ASSERT_TRUE(
        IInputStream::readAllToBuffer(manager->getICCProfile(manager->getDefaultCMYKSpace())->getStream(), profile));
    output->setConvertAllObjectsToTargetColorSpace(false);
    Objects objects = document("/C cs /AbsoluteColorimetric ri 0 0 0 0 sc 0 0 1 2 re f "
                               "/RelativeColorimetric ri 0 0 0 0 sc 1 0 1 2 re f",
                               1, "/Resources << /ColorSpace << /C [/ICCBased 20 0 R] >> >>");
    // The length is given because the profile contains zero bytes, at which a plain C string would
    // end.
    objects[20] = stream({reinterpret_cast<const char*>(profile.data()), profile.length()}, "/N 4");
    write(objects);
    // Two pixels of three bytes each: the left one painted with the absolute intent, the right one
    // with the relative intent.
    const std::string pixels =
        PDFFile(written).run("gs -q -r72 -sDEVICE=bitrgb -dGrayValues=256 -o - $F | od -An -tu1 -N6");
    int paper = 0, white = 0;
    // Reads the third and the sixth number, the blue of each pixel. Skipped numbers don't count in
    // the result of sscanf, so 2 is complete.
    ASSERT_EQ(std::sscanf(pixels.c_str(), "%*d %*d %d %*d %*d %d", &paper, &white), 2) << pixels;
    EXPECT_LT(paper, 240);
    EXPECT_GT(white, 250);
}

TEST_F(PSOutput, fontsHaveTheSameNamesInEachRun) {
    Objects objects = document("BT /F 1 Tf (a) Tj ET", 1, "/Resources << /Font << /F 20 0 R >> >>");
    objects[20] =
        "<< /Type /Font /Subtype /Type3 /FontBBox [0 0 1 1] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 /LastChar "
        "97 /Widths [1] /Encoding << /Differences [97 /a] >> /CharProcs << /a 21 0 R >> >>";
    objects[21] = stream("1 0 0 0 1 1 d1 0 0 1 1 re f");
    // Writes the document anew and returns the font's name from the plus sign to the next space or
    // line end. What stands before the plus isn't compared.
    const auto name = [&] {
        const size_t at = write(objects).find("+Type3_");
        return at == std::string::npos ? "" : written.substr(at, written.find_first_of(" \n", at) - at);
    };
    const std::string first = name();
    // Without this check two runs that don't name the font at all would pass as equal.
    EXPECT_FALSE(first.empty());
    EXPECT_EQ(name(), first);
}

// Jobs of thousands of pages may bring a new font for each.
TEST_F(PSOutput, aFontThatWasLetGoIsWrittenAgain) {
    CEDLBuffer font;
    dizReadWholeFile("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", font);
    Objects objects = document("1 0 0 rg BT /F 100 Tf -12 0 Td (I) Tj ET", 4, "/Resources << /Font << /F 20 0 R >> >>");
    // The second and third page are made blank, so the font is used on page 1, rests for two pages
    // and is needed again on page 4.
    objects[11] = objects[12] = "<< /Type /Page /Parent 2 0 R >>";
    objects[20] =
        "<< /Type /Font /Subtype /TrueType /BaseFont /Sans /Encoding /WinAnsiEncoding /FontDescriptor 22 0 R >>";
    objects[22] = "<< /Type /FontDescriptor /FontName /Sans /Flags 32 /FontFile2 23 0 R >>";
    objects[23] = stream(CEDLString(font.begin(), font.end()));
    output->setParameter("TargetColorSpace", "DeviceRGB");
    // With a limit of 100 pages the font is kept and written once. With a limit of 1 it is dropped
    // during the blank pages, so page 4 needs a second copy, and must look the same with it.
    for (const auto& [pages, fonts] : {std::pair("100", 1), std::pair("1", 2)}) {
        const platform::scoped_environment setting("D_STALE_FONT_DISCARD_THRESH", pages);
        write(objects);
        EXPECT_EQ(countOf(written, "%%BeginFont: "), fonts);
        EXPECT_EQ(pictureOf(1), "RRRR/RRRR");
        EXPECT_EQ(pictureOf(4), "RRRR/RRRR");
    }
}

// White paper shows where no ink is printed; white that is a mix of inks lets overprinted ones through.
TEST_F(PSOutput, overprintedColoursWithoutInksCoverTheInksBeneath) {
    // Everything is magenta at first, then overprinting is turned on. The white from RGB hides the
    // magenta in the first column. The white of four zero inks leaves it in the second, since with
    // /OPM 1 a zero means that the ink isn't touched.
    write(document("0 1 0 0 k 0 0 4 2 re f /O gs 1 1 1 rg 0 0 1 2 re f 0 0 0 0 k 1 0 1 2 re f"));
    // Eight bytes are two CMYK pixels, so the second byte of the second pixel is the magenta that
    // stays.
    EXPECT_EQ(PDFFile(written).run("gs -q -r72 -sDEVICE=bitcmyk -dGrayValues=256 -o - $F | od -An -tx1 -N8"),
              " 00 00 00 00 00 ff 00 00\n");
}

// Other interpreters end the job when a tint transform fails, or leaves more than the colour.
TEST_F(PSOutput, faultyTintTransformsDoNotEndTheJob) {
    output->setConvertAllObjectsToTargetColorSpace(false);
    // The transform must leave three numbers: the tint, 0 and 0, which is black for 0 and red for
    // 1. The first program does that. The second leaves a 9 beneath them, the third does so for
    // tint 0 only, and the last divides by zero there. All four must look alike.
    for (const char* program : {"{0 0}", "{9 exch 0 0}", "{dup 0 gt {0 0} {9 exch 0 0} ifelse}", "{1 exch div 0 0}"}) {
        Objects objects = document("/S cs 0 scn 0 0 1 2 re f 1 scn 1 0 1 2 re f", 1,
                                   "/Resources << /ColorSpace << /S [/Separation /Ink /DeviceRGB 20 0 R] >> >>");
        objects[20] = stream(program, "/FunctionType 4 /Domain [0 1] /Range [0 1 0 1 0 1]");
        write(objects);
        EXPECT_EQ(pictureOf(), "#R../#R..") << program;
    }
}

// The colour library opens a table that leads from XYZ to Lab, but can't convert by it.
TEST_F(PSOutput, coloursWithAProfileOfNoUseAreThoseOfTheDevice) {
    // Writes four bytes, the highest first, as ICC profiles have them. It is right for values
    // below 65536.
    const auto number = [](size_t value) { return std::string{'\0', '\0', char(value >> 8), char(value)}; };
    // The length is explicit because the text contains zero bytes.
    std::string table("mft1\0\0\0\0\3\3\2\0", 12);
    table.append(9 * 4 + 3 * 256 + 8 * 3 + 3 * 256, '\0'); // a matrix, curves, two steps for each colour, curves
    std::string profile(128, '\0');
    profile.replace(8, 2, "\2\x40").replace(12, 12, "scnrXYZ Lab ").replace(36, 4, "acsp");
    // The header of 128 bytes, the count of 4 and one entry of 12 put the table at offset 144.
    profile += number(1) + "A2B0" + number(144) + number(table.size()) + table;
    // The total size stands in the first four bytes and is known only now: 144 + 12 + 1596 = 1752.
    profile.replace(0, 4, number(profile.size()));

    output->setConvertAllObjectsToTargetColorSpace(false);
    Objects objects =
        document("/C cs 1 0 0 sc 0 0 1 2 re f", 1, "/Resources << /ColorSpace << /C [/ICCBased 20 0 R] >> >>");
    objects[20] = stream(profile, "/N 3");
    write(objects);
    EXPECT_EQ(pictureOf(), "R.../R...");
}

TEST_F(PSOutput, anImageThatComesAgainIsWrittenOnce) {
    const Objects pages = document("4 0 0 2 0 0 cm /I Do", 35);
    output->setParameter("targetcolorspace", "DeviceRGB");
    // Without reuse each of the 35 pages has its own copy of the image.
    EXPECT_EQ(countOf(write(pages), "%%BeginData"), 35);
    output->setParameter("allowreusableimagestreams", "true");
    EXPECT_EQ(countOf(write(pages), "%%BeginData"), 1);
    // The last page must still get its picture from the data that came with the first, and show
    // both samples of it.
    EXPECT_EQ(pictureOf(35), pictureOf(1));
    EXPECT_TRUE(pictureOf(35).ends_with("BB"));
    // With no room in the cache, reuse has no effect even though it is still allowed.
    output->setParameter("maximagecachemb", "0");
    EXPECT_EQ(countOf(write(pages), "%%BeginData"), 35);
}

// Its samples are kept, but read anew for each place.
TEST_F(PSOutput, aLargeImageMayNotComeAgainForHours) {
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "1000000000");
    // The image has a million samples. 120 places read 120 million of them and stay below the
    // budget of 1000 million, while 3000 places would read 3000 million.
    for (const int places : {120, 3000}) {
        CEDLString marks;
        for (int i = 0; i < places; ++i)
            marks += "q 4 0 0 2 0 0 cm /I Do Q ";
        Objects objects = document(marks);
        CEDLString runs; // of 128 equal bytes
        // 1000000 / 128 is 7812 and a rest, so one more run is added to fill the last row.
        for (int i = 0; i < 1000 * 1000 / 128 + 1; ++i)
            runs += "\x81x";
        objects[4] = stream(runs + "\x80", "/Subtype /Image /Width 1000 /Height 1000 /BitsPerComponent 8"
                                           "/ColorSpace /DeviceGray /Filter /RunLengthDecode");
        // errorOf() gives 0 when nothing was thrown.
        EXPECT_EQ(errorOf([&] { write(objects); }), places == 120 ? 0 : errTooMuchWork);
    }
}

// This page has a two-thousandth of a banner's area, and of the usual budget.
TEST_F(PSOutput, aWholePageMayBeFlattened) {
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "60000000");
    output->setParameter("targetcolorspace", "DeviceRGB");
    // The image is multiplied with the yellow across the page, so no part of it can be left out of
    // the flattening. The test passes when nothing is thrown.
    write(document("1 1 0 rg 0 0 200 200 re f /M gs 200 0 0 200 0 0 cm /I Do", 1, "/MediaBox [0 0 200 200]"));
}

// A byte of it stands for hundreds of samples, which two filters unpack.
TEST_F(PSOutput, aBannerOfPlainColourCanBeReadAgain) {
    output->setParameter("targetcolorspace", "DeviceRGB");
    write(document("1 1 0 rg 0 0 800 800 re f /M gs 0 1 1 rg 0 0 800 800 re f", 1, "/MediaBox [0 0 800 800]"));
    // Set after the writing, so that the small budget applies to reading alone.
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "1000000");
    const auto program = IInputStream::createFromMemory(root.get(), written.data(), std::ssize(written), true, false);
    // Asking for the content makes sure that the page was really read.
    EXPECT_TRUE(IInput::create(root, eFormatPostScript)->open(program)->getDocument(0)->getPage(0)->getContent());
}

TEST_F(PSOutput, aMaskedPictureThatComesAgainIsWrittenOnceAndSmall) {
    Objects pages = document("2 0 0 2 1 0 cm /I Do", 3);
    pages[4] = stream("\xff\x01\x01\x01\x01\xff", "/Subtype /Image /Width 2 /Height 1 /BitsPerComponent 8 /ColorSpace "
                                                  "/DeviceRGB /SMask 7 0 R");
    // The mask has twice as many samples in a row as the image, and its decode array is inverted:
    // 01 is almost opaque and ff is transparent.
    pages[7] = stream("\x01\xff\x01\xff", "/Subtype /Image /Width 4 /Height 1 /BitsPerComponent 8 /ColorSpace "
                                          "/DeviceGray /Decode [1 0]");
    output->setParameter("targetcolorspace", "DeviceRGB");
    write(pages);
    // Taken before reuse is allowed, as the measure for the picture with reuse.
    const std::string picture = pictureOf(3);
    output->setParameter("allowreusableimagestreams", "true");
    EXPECT_EQ(countOf(write(pages), "%%BeginData"), 2) << "The mask has data of its own.";
    // The predictor is one of the PNG filters, which make rows easier to compress.
    EXPECT_PRED_FORMAT2(IsSubstring, "/Predictor 14", written);
    EXPECT_EQ(pictureOf(3), picture);
}

TEST_F(PSOutput, injectedTextStandsAtItsPlaces) {
    struct Marker : IPSInjectionCallback {
        void beforeHeader(const Stream& out) override { out->writeString("%@0\n"); }
        void beginHeader(const Stream& out) override { out->writeString("%@1\n"); }
        void beginSetup(const Stream& out) override { out->writeString("%@2\n"); }
        void endSetup(const Stream& out) override { out->writeString("%@3\n"); }
        // A formatted text needs two percent signs to write one, unlike the plain strings above.
        void beginPageSetup(uint32_t page, const Stream& out) override { out->writeFormatted("%%@4.%u\n", page); }
        void endPageSetup(uint32_t page, const Stream& out) override { out->writeFormatted("%%@5.%u\n", page); }
        void beforeShowpage(uint32_t page, const Stream& out) override { out->writeFormatted("%%@6.%u\n", page); }
        void afterDocument(const Stream& out) override {
            if (fails)
                throwError(errWrite);
            out->writeString("%@7\n");
        }
        bool fails = false;
    } marker;
    // The output is given the address of a local object, which has to exist for as long as
    // documents are written here.
    output->setInjectionCallback(&marker);
    for (const bool streaming : {true, false}) {
        output->setStreamingOutput(streaming);
        // Picks the markers and the structure comments out of the program and joins them into one
        // line, which shows their order. Pages are counted from 0 here, and both ways of writing
        // must give the same order.
        EXPECT_EQ(PDFFile(write(document("", 2))).run("grep -o '^%@.*\\|^%!\\|^%%.*Setup\\|^shpg\\|^%%EOF' $F | xargs"),
                  "%@0 %@1 %! %%BeginSetup %@2 %@3 %%EndSetup %%BeginPageSetup %@4.0 %@5.0 %%EndPageSetup %@6.0 shpg "
                  "%%BeginPageSetup %@4.1 %@5.1 %%EndPageSetup %@6.1 shpg %%EOF %@7\n");
    }
    // The error is thrown at the last call, when the program itself is complete, and must still
    // reach the caller.
    marker.fails = true;
    EXPECT_EQ(errorOf([&] { write(document("")); }), errWrite);
}

TEST_F(PSOutput, aFailedWriteReachesTheCaller) {
    for (const bool streaming : {true, false}) {
        output->setStreamingOutput(streaming);
        // The rounds below leave little room behind, so it is lifted before the full size is
        // measured.
        room = SIZE_MAX;
        const size_t whole = write(document("")).size();
        // One failure comes in the header and one in the last bytes, where a writer that checks
        // too early would miss it.
        for (const size_t given : {size_t{10}, whole - 3}) {
            room = given;
            EXPECT_EQ(errorOf([&] { write(document("")); }), errWrite) << given;
        }
    }
}

TEST_F(PSOutput, aWriterEmitsPagesInBatchesAndKeepsItsOrder) {
    const shared_ptr<IDocument> source = open(document(""));
    output->setParameter("maxaccumulatedpages", "2");
    shared_ptr<IOutputWriter> writer = output->openWriter(m_assembly, sink());
    // A page needs an open document.
    EXPECT_EQ(errorOf([&] { writer->writePage(source->getPage(0)); }), errUndefined);
    writer->beginDocument(source);
    // Finishing is refused while a document is still open.
    EXPECT_EQ(errorOf([&] { writer->finish(); }), errUndefined);
    // The first page is held back, the second completes a batch of two and both are written, and
    // the third waits again.
    for (const int emitted : {0, 2, 2}) {
        writer->writePage(source->getPage(0));
        EXPECT_EQ(countOf(written, "%%Page: "), emitted);
    }
    // The writer is given up with a page still waiting and without finish().
    writer.reset();
    EXPECT_EQ(countOf(written, "%%EOF"), 0) << "A program that lacks pages must not look complete.";
}

TEST_F(PSOutput, refusesWhatItCannotDo) {
    // Some values would suit other settings: DCT compresses continuous tones and not images of one
    // bit, while CCITT is for one bit only.
    const std::pair<const char*, const char*> refused[] = {
        {"targetcolorspace", "devicecmyk"},
        {"monoimagecompression", "dct"},
        {"renderedimagecompression", "dct"},
        {"colorimagecompression", "ccitt"},
        {"jpegquality", "6"},
        {"resolution", "0.5"},
        {"injectioncallback", "1"},
        {"renderedimagedownsamplingmethod", "average"},
    };
    for (const auto& setting : refused)
        EXPECT_EQ(errorOf([&] { output->setParameter(setting.first, setting.second); }), errGeneralConfiguration)
            << setting.first;
    EXPECT_EQ(errorOf([&] { output->setPreset("preserve"); }), errGeneralConfiguration);
    EXPECT_EQ(errorOf([&] { IOutput::create(root, eFormatEPS); }), errUnsupported);
}

} // namespace
