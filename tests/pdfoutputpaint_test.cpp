// What pages are painted with, on its way from one PDF through the page model into another.
#include "distilled.h"
#include "pdftext.h"

#include "common/libcmm/testprofiles.h"
#include "common/libpack/imagecodec.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/streams/tempstore.h"
#include "dom/nodes/contentdetails.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/geometry/domgeometry.h"
#include "dom/paint/domgradient.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domiccprofile.h"
#include "dom/resources/domimage.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domvisualbrush.h"
#include "drunvexa/document.h"
#include "drunvexa/drunvexa.h"
#include "drunvexa/output.h"
#include "drunvexa/page.h"
#include "drunvexa/pdfin/pdfinput.h"
#include "platform/testhost.h"

#include <gtest/gtest.h>
#include <lcms2.h>
#include <sstream>

using namespace DIZ;
using namespace DrunVexa;
using testing::IsSubstring;

namespace {

// Pages of 8 by 2 points that are all alike. Further objects are numbered from 5.
struct CSource {
    // The content becomes object 4, which all pages share. The resources are the inside of a
    // dictionary: bytes() adds the outer brackets, so a test passes only the entries.
    std::string content{}, resources{};
    std::vector<std::string> objects{};
    // Goes into the dictionary of every page as it stands, for example a /Group that tells in
    // which space the page blends.
    std::string pageEntries{};
    // The height is in points and goes into the MediaBox. The width is fixed at 8, which the
    // expected rows of eight letters rely on.
    int pages = 1, height = 2;

    // Puts the objects in the order of their numbers: the catalog is 1, the page tree 2, the first
    // page 3 and the content 4. Then come the test's own objects, and the other pages after these,
    // so that a reference such as "5 0 R" in a test holds for any count of pages.
    std::string bytes() const {
        const std::string page = "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 8 " + std::to_string(height) +
                                 "] /Contents 4 0 R /Resources << " + resources + " >> " + pageEntries + " >>";
        // The second entry stays empty for now, since the page tree has to name all pages and the
        // numbers of the later ones depend on how many objects the test adds.
        std::vector<std::string> all{"<< /Type /Catalog /Pages 2 0 R >>", "", page, stream("", content)};
        all.insert(all.end(), objects.begin(), objects.end());
        std::string kids = "3 0 R";
        // Objects count from 1, so the size of the list after an insertion is the number of the
        // page just added. With three objects and three pages the list has 7 entries before the
        // loop, and the kids become 3, 8 and 9.
        for (int i = 1; i < pages; ++i) {
            all.push_back(page);
            kids += " " + std::to_string(all.size()) + " 0 R";
        }
        // Fills the place that was kept for object 2, now that all kids are known.
        all[1] = "<< /Type /Pages /Count " + std::to_string(pages) + " /Kids [" + kids + "] >>";
        return PdfText(all).withTable();
    }
};

// The box is fixed to the size of the usual page, so whatever the content paints beyond 8 by 2 is
// cut off. The entries can add a group or resources.
std::string form(const std::string& entries, const std::string& content) {
    return stream("/Subtype /Form /BBox [0 0 8 2] " + entries, content);
}

// Its data is run-length encoded, as one literal run.
std::string image(const std::string& entries, const std::string& samples) {
    // In run-length encoding a first byte n below 128 announces n + 1 literal bytes, and 128 ends
    // the data. Four samples thus become 3, the samples and 128. One run holds 1 to 128 samples,
    // so a test must stay within that; an empty string would give a first byte that means
    // something else.
    return stream("/Subtype /Image /Filter /RunLengthDecode " + entries, char(samples.size() - 1) + samples + '\x80');
}

// The tests differ in how they make a page: open() reads one from PDF text, while writeNodes()
// builds it from nodes of the page model. Both end in write(), whose result is either a file to
// examine or the message of the error that stopped it.
class PDFOutputPaint : public testing::Test {
protected:
    using Settings = std::vector<std::pair<std::string, std::string>>;

    shared_ptr<IDocumentAssembly> open(const CSource& source) const { return openFile(source.bytes()); }

    // Other formats than PDF come in here too, such as the printer jobs of the PCL tests, and a
    // file that was just written can be read again.
    shared_ptr<IDocumentAssembly> openFile(const std::string& bytes, eFormat format = eFormatPDF) const {
        return IInput::create(root, format)
            ->open(IInputStream::createFromMemory(factory, bytes.data(), std::ssize(bytes), true, false));
    }

    // The file's messages are the text of the error, if one was thrown.
    PDFFile write(const shared_ptr<IDocumentAssembly>& assembly, const Settings& settings = {},
                  eFormat format = eFormatPDF) const {
        // Settings are applied in the order of the list, which is why it is no map: a preset can
        // come first and a parameter after it can then refine what it chose.
        const shared_ptr<IOutput> output = IOutput::create(root, format);
        // A preset has a call of its own, so the key "preset" is no parameter of the output but a
        // word of these tests.
        for (const auto& [key, value] : settings)
            key == "preset" ? output->setPreset(value) : output->setParameter(key, value);
        // The output writes into a temporary object, which is read back as a whole only after
        // writeAssembly() has returned.
        const shared_ptr<IEDLTempStoreObject> file = root->getTempStore()->createTempObject();
        // Only the writing is guarded. An error in creating the output or in its settings leaves
        // this method and fails the test, while one in writing comes back as text, so that tests
        // can expect it or compare it with the empty string.
        try {
            output->writeAssembly(assembly, file->createWriter());
        } catch (const IEDLError& error) {
            // There are no bytes in this case, not even those that had been written before the
            // error.
            return PDFFile({}, error.what());
        }
        CEDLString bytes;
        IInputStream::readAllToString(file->createReader(false), bytes);
        return PDFFile(bytes);
    }

    // A page of the same size, which the test fills in points.
    template<class Fill>
    PDFFile writeNodes(Fill fill, const Settings& settings = {}, int height = 2, eFormat format = eFormatPDF) const {
        // The page is read from an empty PDF, so that the nodes get a real page of the wanted
        // height to stand on, with the usual width of 8 points.
        const shared_ptr<IDocumentAssembly> assembly = open({.content = "", .height = height});
        // The page model measures in 1/96 inch. The group scales by 96/72, so a box that is 8 wide
        // in the test becomes 10.67 units, which are 8 points again. Nodes that a test appends to
        // the page without this group must be given in the smaller units.
        const auto group = IDOMGroup::create(factory, Matrix{96.0 / 72, 0, 0, 96.0 / 72, 0, 0});
        // The test fills the group before it becomes part of the page.
        fill(*group);
        assembly->getDocument(0)->getPage(0)->editContent()->appendChild(group);
        return write(assembly, settings, format);
    }

    // The brush may be null, as for paths that get nothing but a stroke afterwards.
    shared_ptr<IDOMPathNode> box(const Rect& area, const shared_ptr<IDOMBrush>& brush) const {
        return IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, area), brush);
    }

    shared_ptr<IDOMColor> rgb(float r, float g, float b) const {
        const float values[] = {r, g, b};
        return IDOMColor::createFromArray(factory, IDOMColorSpaceDeviceRGB::create(factory), 1, values);
    }

    // One row of RGB pixels.
    shared_ptr<IDOMImageBrush> picture(const std::vector<uint8_t>& row, eExtraChannelType extraChannel,
                                       const Rect& place) const {
        // The image hands out its writer through this argument, so the samples can only follow
        // once the image exists.
        shared_ptr<IImageFrameWriter> writer;
        // The width comes from the length of the row: 4 bytes for a pixel with an extra channel,
        // otherwise 3. Eight bytes with alpha are thus two pixels, and three bytes without it are
        // one.
        const auto made =
            IDOMRawImage::create(factory, writer, IDOMColorSpaceDeviceRGB::create(factory),
                                 uint32_t(row.size() / (extraChannel ? 4 : 3)), 1, 8, 96, 96, extraChannel);
        writer->writeScanLine(row.data(), row.size());
        // The row has to be complete before a brush shows the image, hence the flush comes first.
        writer->flush();
        // The view box stays empty here. A test that wants a part of the picture sets one on the
        // brush that it gets.
        return IDOMImageBrush::create(factory, made, emptyRect, place);
    }

    // Members are initialised in the order in which they are declared, and the factory is a plain
    // pointer taken from this one. The root must therefore stay above it and owns what it points
    // to.
    const shared_ptr<IDrunVexa> root = IDrunVexa::create();
    IEDLClassFactory* const factory = root.get();
};

// In full colour, so that shades count, too.
std::string pixelsOf(const PDFFile& file) {
    // At 72 dpi a point is a pixel, and without smoothing two files that paint the same give the
    // very same bytes, so the texts can be compared for equality. The header of the picture is
    // part of the text, hence a page of another size is noticed as well.
    return file.run("pdftoppm -r 72 -aa no -aaVector no \"$F\" | od -An -tu1");
}

// Expects every reader to draw the page with this mean level. The filter can cut a part out of the gray picture.
void expectMeanGray(const PDFFile& file, double level, int resolution = 360, const std::string& filter = "cat") {
    // At the usual 360 dpi a point is five pixels wide and the small page has 40 by 10, so that
    // smoothed edges weigh little in the mean. Larger pages and coarser details pass a resolution
    // of their own.
    const std::string start = "R=" + std::to_string(resolution) + "; (";
    // The readers' warnings are dropped for the whole pipe, because the output has to be a bare
    // number. If a reader draws nothing, there is no number, and std::stod throws, which fails the
    // test too.
    const std::string end = " | " + filter + " | pamsumm -mean -brief) 2>/dev/null";
    // Four independent readers are asked, since many tests are about something that just one of
    // them draws differently. The level may be off by 3 of 255 to allow for their rounding and
    // smoothing.
    for (const std::string reader :
         {"pdftoppm -r $R -gray $F", "pdftocairo -r $R -gray -png -singlefile $F - | pngtopnm",
          "mutool draw -q -r $R -F pgm -o - $F", "gs -q -r$R -dGraphicsAlphaBits=4 -sDEVICE=pgmraw -o - $F"})
        EXPECT_NEAR(std::stod(file.run(start + reader + end)), level, 3) << reader;
}

// An exponent of 1 makes the function linear from C0 to C1, so this one returns its input x and
// the next one 1 - x.
const std::string grayRamp = "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [0] /C1 [1] >>";
const std::string inverse = "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [1] /C1 [0] >>";
// One row of four samples with a byte each. The colour space is left out, because the tests add
// different ones, and further entries after it.
const std::string fourSamples = "/Width 4 /Height 1 /BitsPerComponent 8 ";

TEST_F(PDFOutputPaint, pagesLookAsBeforeAndKeepWhatTheyWereMadeOf) {
    using namespace std::string_literals;
    // The last field lists what must still be found in the text of the new file. In the case with
    // a palette, for example, the byte 1b holds the samples 0, 1, 2 and 3. The colour key hides
    // sample 1 before /Decode turns them round to 3, 2, 1 and 0, so the page shows black, a gap,
    // green and red.
    const struct {
        const char* name;
        CSource source;
        std::vector<const char*> kept;
    } cases[] = {
        {"a group is composited as one",
         {"/A gs /F Do",
          "/ExtGState << /A << /ca .5 /BM /Multiply >> >> /XObject << /F 5 0 R >>",
          {form("/Group << /S /Transparency /I true /CS /DeviceRGB >>",
                "1 0 0 rg 0 0 5 2 re f 0 0 1 rg 3 0 5 2 re f")}},
         {"/CS /DeviceRGB /I true", "/BM /Multiply", "/ca 0.5"}},
        {"knockout",
         {"/F Do",
          "/XObject << /F 5 0 R >>",
          {form("/Group << /S /Transparency /K true >> /Resources << /ExtGState << /A << /ca .5 >> >> >>",
                "/A gs 1 0 0 rg 0 0 5 2 re f 0 0 1 rg 3 0 5 2 re f")}},
         {"/K true"}},
        {"a knockout group of one path, which some readers draw better than one operator",
         {"/F Do",
          "/XObject << /F 5 0 R >>",
          {form("/Group << /S /Transparency /K true >> /Resources << /ExtGState << /A << /ca .5 /CA .5 >> >> >>",
                "/A gs 0 1 0 rg 1 0 0 RG 1 1 6 2 re B")}},
         {"/K true"}},
        {"a fill and its less opaque outline knock each other out in a group",
         {"/F Do",
          "/XObject << /F 5 0 R >>",
          {form("/Group << /S /Transparency >> /Resources << /ExtGState << /A << /CA .5 /BM /Difference >> >> >>",
                "0 0 1 rg 0 0 8 2 re f /A gs 0 1 0 rg 1 0 0 RG 2 w 2 0 4 2 re B")}},
         {" re B"}},
        {"two outlines in a form that is first placed tiny",
         {"q .0002 0 0 .0002 4 1 cm /F Do Q /F Do",
          "/XObject << /F 5 0 R >>",
          {form("", "0 1 0 rg 1 0 0 RG 1 w 0 0 8 2 re f .1 .1 7.8 1.8 re S")}},
         {" f ", " S "}},
        {"the page's group",
         {"0 1 0 0 k 0 0 4 2 re f", "", {}, "/Group << /S /Transparency /CS /DeviceCMYK >>"},
         {"/Group << /CS /DeviceCMYK"}},
        {"alpha as shape", {"/A gs 0 0 4 2 re f", "/ExtGState << /A << /ca .5 /AIS true >> >>"}, {"/AIS true"}},
        {"alpha as shape around marks whose alpha isn't",
         {"/S gs /F Do",
          "/ExtGState << /S << /AIS true >> >> /XObject << /F 5 0 R >>",
          {form("/Group << /S /Transparency /K true >> /Resources << /ExtGState << /A << /ca .5 /AIS false >> >> >>",
                "1 0 0 rg 0 0 5 2 re f /A gs 0 0 1 rg 3 0 5 2 re f")}},
         {"/AIS false"}},
        {"a soft mask stays where it was set",
         {"/A gs 2 0 0 1 0 0 cm 1 0 0 rg 0 0 4 2 re f",
          "/ExtGState << /A << /SMask << /S /Luminosity /G 5 0 R /BC [1] /TR " + inverse + " >> >> >>",
          {form("/Group << /S /Transparency /CS /DeviceGray >>", "0 g 0 0 2 2 re f .5 g 2 0 2 2 re f")}},
         {"/BC [ 1 ]", "/S /Luminosity /TR"}},
        {"a soft mask over a group with an image that has its own",
         {"/A gs /F Do",
          "/ExtGState << /A << /SMask << /S /Alpha /G 5 0 R >> >> >> /XObject << /F 6 0 R >>",
          {form("/Group << /S /Transparency >>", "0 0 4 2 re f"),
           form("/Group << /S /Transparency >> /Resources << /XObject << /I 7 0 R >> >>", "8 0 0 2 0 0 cm /I Do"),
           image(fourSamples + "/ColorSpace /DeviceGray /SMask 8 0 R", "\0\0\0\0"s),
           image(fourSamples + "/ColorSpace /DeviceGray", "\x40\xff\xff\xff")}},
         {"/S /Alpha"}},
        {"a pattern in a form that is placed twice",
         {"/F Do 1 0 0 1 3 0 cm /F Do",
          "/XObject << /F 5 0 R >>",
          {form("/Resources << /Pattern << /P 6 0 R >> /ColorSpace << /C [/Pattern /DeviceRGB] >> >>",
                "/C cs 1 0 0 /P scn 0 0 3 2 re f"),
           stream("/PatternType 1 /PaintType 2 /TilingType 1 /BBox [0 0 2 2] /XStep 2 /YStep 2 "
                  "/Resources << /ExtGState << /H << /ca 0.5 >> >> >>",
                  "0 0 1 1 re f /H gs 0 1 1 1 re f")}},
         {"/PaintType 2", "/ca 0.5"}},
        {"a translucent pattern of lines",
         {"/A gs /Pattern cs /P scn 0 0 8 2 re f",
          "/ExtGState << /A << /ca 0.5 /CA 0.5 >> >> /Pattern << /P 5 0 R >>",
          {stream("/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 4 2] /XStep 4 /YStep 2 /Resources << >>",
                  "2 w 1 0 m 1 2 l S")}},
         {"/CA 0.5 /Type /ExtGState /ca 0.5"}},
        {"a pattern whose cell is a unit square gets one in points, as readers handle it best",
         {"/Pattern cs /P scn 0 0 8 2 re f",
          "/Pattern << /P 5 0 R >>",
          {stream("/PatternType 1 /PaintType 1 /TilingType 2 /BBox [0 0 1 1] /XStep 1 /YStep 1 /Matrix [4 0 0 2 0 0] "
                  "/Resources << >>",
                  "1 0 0 rg 0 0 .5 1 re f 0 0 1 rg .5 0 .25 .5 re f")}},
         {"/BBox [ 0 0 4 2 ]", "/XStep 4 /YStep 2"}},
        {"a shading with a function for each component",
         {"/S sh",
          "/Shading << /S << /ShadingType 2 /ColorSpace /DeviceRGB /Coords [0 0 8 0] /AntiAlias true /Function [" +
              grayRamp + inverse + " 5 0 R] >> >>",
          {stream("/FunctionType 4 /Domain [0 1] /Range [0 1]", "{ dup mul }")}},
         {"/AntiAlias true", "/FunctionType 4", "/C0 [ 1 ] /C1 [ 0 ]"}},
        {"a ring has its background within, too",
         {"/Pattern cs /P scn 0 0 8 2 re f",
          "/Pattern << /P << /PatternType 2 /Shading << /ShadingType 3 /ColorSpace /DeviceGray /Coords [4 1 4 4 1 2] "
          "/Background [0] /Function " +
              grayRamp + " >> >> >>"},
         {"/Background [ 0 ]"}},
        {"two spots stay two, and overprint",
         {"/A gs /X cs 1 scn 0 0 4 2 re f /Y cs 1 scn 4 0 4 2 re f",
          "/ExtGState << /A << /op true /OPM 1 >> >> /ColorSpace << /X [/Separation /Gold /DeviceGray " + grayRamp +
              "] /Y [/Separation /All /DeviceGray " + inverse + "] >>"},
         {"/Separation /Gold", "/Separation /All", "/OP true /OPM 1"}},
        {"Lab",
         {"/L cs 50 60 -40 scn 0 0 8 2 re f", "/ColorSpace << /L [/Lab << /WhitePoint [.9642 1 .8249] >>] >>"},
         {"/Lab", "/Range [ -100 100 -100 100 ]", "50 60 -40 scn"}},
        {"a transfer function ends with its mark",
         {"q /A gs .2 g 0 0 4 2 re f Q .2 g 4 0 4 2 re f", "/ExtGState << /A << /TR " + inverse + " >> >>"},
         {"/TR "}},
        {"which a pattern's cells don't share",
         {"/A gs /Pattern cs /P scn 0 0 8 2 re f",
          "/ExtGState << /A << /TR " + inverse + " >> >> /Pattern << /P 5 0 R >>",
          {stream("/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 4 2] /XStep 4 /YStep 2 /Resources << >>",
                  "1 0 0 rg 0 0 2 2 re f")}},
         {"/TR "}},
        {"an image with a palette, a colour key and smoothing",
         {"8 0 0 2 0 0 cm /I Do",
          "/XObject << /I 5 0 R >>",
          {image("/Width 4 /Height 1 /BitsPerComponent 2 /Interpolate true /Mask [1 1] /Decode [3 0] "
                 "/ColorSpace [/Indexed /DeviceRGB 3 <ff0000 00ff00 0000ff 000000>]",
                 "\x1b")}},
         {"/Indexed /DeviceRGB 3", "/BitsPerComponent 2", "/Interpolate true", "/Mask [ 1 1 ]"}},
        {"stencils of both polarities",
         {"1 0 0 rg 8 0 0 1 0 0 cm /I Do 1 0 0 1 0 1 cm 0 0 1 rg /J Do",
          "/XObject << /I 5 0 R /J 6 0 R >>",
          {image("/Width 8 /Height 1 /ImageMask true", "\xf0"),
           image("/Width 8 /Height 1 /ImageMask true /Decode [1 0]", "\xf0")}},
         {"/ImageMask true"}},
        {"an image with a finer mask",
         {"8 0 0 2 0 0 cm /I Do",
          "/XObject << /I 5 0 R >>",
          {image(fourSamples + "/ColorSpace /DeviceGray /Mask 6 0 R", "\x10\x10\x10\x10"),
           image("/Width 8 /Height 1 /ImageMask true", "\x0f")}},
         {"/ImageMask true"}},
        {"one picture behind two masks",
         {"4 0 0 2 0 0 cm /I Do 1 0 0 1 1 0 cm /J Do",
          "/XObject << /I 5 0 R /J 6 0 R >>",
          {image(fourSamples + "/ColorSpace /DeviceGray /Mask 7 0 R", "\x10\x10\x10\x10"),
           image(fourSamples + "/ColorSpace /DeviceGray /Mask 8 0 R", "\x10\x10\x10\x10"),
           image("/Width 4 /Height 1 /ImageMask true", "\x30"), image("/Width 4 /Height 1 /ImageMask true", "\x60")}},
         {"/ImageMask true"}},
        {"an image and its mask keep their own entries",
         {"8 0 0 2 0 0 cm /I Do",
          "/XObject << /I 5 0 R >>",
          {image(fourSamples + "/ColorSpace /DeviceGray /Mask 6 0 R /ID (one)", "\x10\x10\x10\x10"),
           image("/Width 8 /Height 1 /ImageMask true /ID (two)", "\x0f")}},
         {"/ID (one)", "/ID (two)"}},
        {"an alternate is written, but not painted",
         {"8 0 0 2 0 0 cm /I Do",
          "/XObject << /I 5 0 R >>",
          {image(fourSamples + "/ColorSpace /DeviceGray /Alternates [<< /Image 6 0 R /DefaultForPrinting true >>]",
                 "\x10\x20\x30\x40"),
           image(fourSamples + "/ColorSpace /DeviceGray", "\xf0\xf0\xf0\xf0")}},
         {"/Alternates [ << /DefaultForPrinting true /Image"}},
    };
    // Each source is written twice, once with its image data copied where that is possible and
    // once with it decoded and encoded anew. Both files must look the same as the source.
    for (const auto& c : cases)
        for (const char* decodesImages : {"false", "true"}) {
            SCOPED_TRACE(std::string(c.name) + ", images decoded: " + decodesImages);
            // The source is opened again for each run, so that neither run can see what the other
            // did to the assembly.
            const PDFFile written = write(open(c.source), {{"reencodeimages", decodesImages}});
            // A failed assertion leaves the whole test, as there would be no page to draw and
            // compare. The checks below let the other cases go on.
            ASSERT_EQ(written.messages, "");
            EXPECT_EQ(written.complaints(), "");
            // The expected picture is the source itself as the same reader draws it. So a new case
            // needs no picture written down, but it must be something that this reader draws
            // properly.
            EXPECT_EQ(pixelsOf(written), pixelsOf(PDFFile(c.source.bytes())));
            // Encoding an image anew may replace its palette, depth or key, so these parts are
            // looked for only where the data is copied. The comparison needs a string_view,
            // because two plain pointers would be compared by address.
            if (decodesImages == std::string_view("false"))
                for (const char* part : c.kept)
                    EXPECT_PRED_FORMAT2(IsSubstring, part, written.text());
        }
}

TEST_F(PDFOutputPaint, compressedDataIsCopiedWhereTheVersionAllowsIt) {
    // None of these could be decoded, so any attempt would show.
    const auto sourceWith = [](const std::string& entries) {
        // The entries refer to the other objects by number: the globals are 6 and the stencil is
        // 7. An image that needs neither leaves them unused.
        return CSource{"8 0 0 2 0 0 cm /I Do",
                       "/XObject << /I 5 0 R >>",
                       {stream("/Subtype /Image /Width 8 /Height 1 " + entries, "the data"), stream("", "the globals"),
                        image("/Width 8 /Height 1 /ImageMask true", "\x0f")}};
    };
    // For the images with shades. The stencils leave it out, since /ImageMask takes the place of a
    // colour space and a depth.
    const std::string gray = "/ColorSpace /DeviceGray /BitsPerComponent 8 ";
    // The second part is an entry or piece of data that the file must have besides the image's
    // data, so that a copy without its parameters, mask or globals is noticed.
    const std::pair<std::string, const char*> cases[] = {
        {gray + "/Filter /DCTDecode", "/DCTDecode"},
        {gray + "/Filter /DCTDecode /Mask 7 0 R", "/ImageMask true"},
        {gray + "/Filter /FlateDecode /DecodeParms << /Predictor 15 /Columns 8 >>", "/Predictor 15"},
        {"/ImageMask true /Filter /CCITTFaxDecode /DecodeParms << /K -1 /Columns 8 /BlackIs1 true >>",
         "/BlackIs1 true"},
        {"/ImageMask true /Filter /JBIG2Decode /DecodeParms << /JBIG2Globals 6 0 R >>", "the globals"},
    };
    for (const auto& [entries, kept] : cases) {
        const PDFFile written = write(open(sourceWith(entries)));
        // The bytes of the file are searched as they stand, and the keyword before the data proves
        // that nothing was put in front of it.
        EXPECT_PRED_FORMAT2(IsSubstring, "stream\nthe data", written.bytes) << entries << written.messages;
        EXPECT_PRED_FORMAT2(IsSubstring, kept, written.bytes) << entries;
    }
    // Samples of 16 bits came with PDF 1.5. By default the depth is kept, while a file of version
    // 1.4 must do without it. The sample 0101 is 257 of 65535, which is exactly 1 of 255, so fewer
    // bits lose nothing here.
    const CSource deep{"8 0 0 2 0 0 cm /I Do",
                       "/XObject << /I 5 0 R >>",
                       {image("/Width 1 /Height 1 /BitsPerComponent 16 /ColorSpace /DeviceGray", "\x01\x01")}};
    EXPECT_PRED_FORMAT2(IsSubstring, "/BitsPerComponent 16", write(open(deep)).text());
    EXPECT_EQ(countOf(write(open(deep), {{"pdfversion", "1.4"}}).text(), "/BitsPerComponent 16"), 0);
}

// A stencil of 8 by 2 takes two bytes, one for each row. This one has none or just the first,
// which leaves open what the missing rows would show of the picture.
TEST_F(PDFOutputPaint, aMaskThatLacksDataUncoversNothing) {
    for (const std::string data : {"", "\x0f"}) {
        const CSource source{"8 0 0 2 0 0 cm /I Do",
                             "/XObject << /I 5 0 R >>",
                             {stream("/Subtype /Image /Width 8 /Height 1 /ColorSpace /DeviceGray /BitsPerComponent 8 "
                                     "/Filter /DCTDecode /Mask 6 0 R",
                                     "the data"),
                              stream("/Subtype /Image /Width 8 /Height 2 /ImageMask true", data)}};
        // The picture's own data must not get into the file in either case.
        EXPECT_EQ(countOf(write(open(source)).bytes, "the data"), 0) << data.size();
    }
}

TEST_F(PDFOutputPaint, otherReadersCanShowWhatIsCopied) {
    // Here the data varies together with its filter, unlike in the test before. The filter may be
    // an array, so that binary data can be written in hexadecimal digits.
    const auto sourceWith = [](const std::string& filter, const std::string& data) {
        return CSource{
            "8 0 0 2 0 0 cm /I Do",
            "/XObject << /I 5 0 R >>",
            {stream("/Subtype /Image /Width 8 /Height 1 /ColorSpace /DeviceRGB /BitsPerComponent 8 /Filter " + filter,
                    data)}};
    };
    // These may stand before the first table: nothing, a line break, the start mark once or twice,
    // or remains that end in fill bytes. In all cases the copy must begin with exactly one start
    // mark, directly followed by the table.
    for (const char* front : {"", "\r\n", "\xff\xd8", "\xff\xd8\xff\xd8", "rest of a table\xff\xff"}) {
        const PDFFile written = write(open(sourceWith("/DCTDecode", std::string(front) + "\xff\xdb tables")));
        EXPECT_PRED_FORMAT2(IsSubstring, "stream\n\xff\xd8\xff\xdb tables", written.bytes) << front;
    }
    // The height of this black one is only known at its end.
    const std::string endless = "FFD8FFC00011080000000803011100021100031100FFDA000C03010002110311003F00FF003FFA00FFD9";
    // The image fills the page, so both rows of the picture have to be black. In such pictures a
    // letter stands for a point and a slash parts the rows.
    EXPECT_EQ(write(open(sourceWith("[/ASCIIHexDecode /DCTDecode]", endless))).picture(), "########/########");

    // Data for this filter has only the segments within a PDF. The nine bytes before them are the
    // header of a file of its own, which must not be copied along.
    const PDFFile segments = write(open(sourceWith("/JBIG2Decode", "\x97JB2\r\n\x1a\n\3segments")));
    EXPECT_PRED_FORMAT2(IsSubstring, "stream\nsegments", segments.bytes);

    const std::string red =
        "FF4FFF51002F00000000000800000001000000000000000000000008000000010000000000000000000307010107"
        "0101070101FF52000C00000001000004040001FF5C00044040FF90000A0000000000200001FF93CFB40C02923FDF"
        "801809667FDF801809667FFFD9";
    // This one is a bare code stream without the boxes of an image file. It has to stay compressed
    // as it is, and the number of bits has to be told beside it.
    const PDFFile bare = write(open(sourceWith("[/ASCIIHexDecode /JPXDecode]", red)));
    EXPECT_PRED_FORMAT2(IsSubstring, "/JPXDecode", bare.text());
    EXPECT_PRED_FORMAT2(IsSubstring, "/BitsPerComponent 8", bare.text());
    // Four hexadecimal digits are two bytes, which is the mark at the end of the data. Without it
    // the image must still show in full.
    const std::string cutOff = red.substr(0, red.size() - 4);
    EXPECT_EQ(write(open(sourceWith("[/ASCIIHexDecode /JPXDecode]", cutOff))).picture(), "RRRRRRRR/RRRRRRRR");
}

TEST_F(PDFOutputPaint, whatACopiedImageLacksIsTold) {
    // Photographs of gray blocks, the first of which is "2B" and three are "28A2BF".
    const auto photograph = [](const std::string& height, const std::string& blocks) {
        // The table takes 128 digits, which are 64 bytes, one for each value of a block of 8 by 8.
        // The height has two bytes in the header, so it must be given as four digits: 0018 is 24
        // rows, or three blocks in an image that is one block wide.
        return "FFD8FFDB004300" + std::string(128, '1') + "FFC0000B08" + height + "000801011100FFDA0008010100003F00" +
               blocks;
    };
    // The last of these is a zlib stream with a stored block of eight zero bytes. Its checksum is
    // left out, as the cases add a right or a wrong one.
    const std::string jpeg = "/ColorSpace /DeviceGray /BitsPerComponent 8 /Filter [/ASCIIHexDecode /DCTDecode]",
                      fax = "/ImageMask true /Filter [/ASCIIHexDecode /CCITTFaxDecode] "
                            "/DecodeParms [null << /K -1 /Columns 8 >>]",
                      flate = "/ColorSpace /DeviceGray /BitsPerComponent 8 /Filter [/ASCIIHexDecode /FlateDecode]",
                      zeros = "7801 01 0800F7FF 0000000000000000 ";
    // For eight zeros the checksum has 1 in its low half and 8 in its high half, so 00080001 fits
    // and 00080002 doesn't. In the fax data a single 1 bit stands for a row like the one above, so
    // C0, which is 11000000, holds two rows: all of an image that is 2 high, but not of one with
    // 40.
    const struct {
        std::string entries, data;
        bool isTold;
    } cases[] = {
        {jpeg + "/Height 24", photograph("0018", "28A2BFFFD9"), false},
        {jpeg + "/Height 24", photograph("0018", "28A2BF"), false}, // It lacks no more than the mark at its end.
        {jpeg + "/Height 24", photograph("0018", "2B"), true},
        {fax + "/Height 2", "C0040040", false},
        {fax + "/Height 2", "C0", false},
        {fax + "/Height 40", "C0", true},
        {flate + "/Height 1", zeros + "00080001", false},
        {flate + "/Height 1", zeros + "00080002", true},
    };
    for (const auto& c : cases) {
        const CSource source{"8 0 0 2 0 0 cm /I Do",
                             "/XObject << /I 5 0 R >>",
                             {stream("/Subtype /Image /Width 8 " + c.entries, c.data)}};
        // Finds the name of the last filter: the last slash before the first closing bracket,
        // which ends the list of filters. For the photographs that is /DCTDecode. It must still be
        // in the file, since a damaged image is copied, too.
        const size_t filter = c.entries.rfind('/', c.entries.find(']'));
        CLossReport losses;
        // The report collects what is lost while the scope lives, so the scope has to begin before
        // the writing. Both are made anew for each case, lest one inherit the message of another.
        const CLossScope scope(&losses);
        EXPECT_PRED_FORMAT2(IsSubstring, c.entries.substr(filter, c.entries.find(']') - filter),
                            write(open(source)).bytes);
        // The damage is told but is no error: the file is written all the same. An image that
        // lacks nothing must leave the report empty.
        const std::vector<std::string> told{"1 image is damaged and was copied as it is"};
        EXPECT_EQ(losses.describe(), c.isTold ? told : std::vector<std::string>()) << c.entries << ' ' << c.data;
    }
}

// Other outputs can only take a JPEG file as it is when it is the image's own data.
TEST_F(PDFOutputPaint, aJPEGFileStaysWithoutTheCompressionAroundIt) {
    // The length byte 7 announces the eight letters of the data. The stream is spelled out because
    // image() would name run-length encoding as the only filter.
    const CSource source{"8 0 0 2 0 0 cm /I Do",
                         "/XObject << /I 5 0 R >>",
                         {stream("/Subtype /Image /Width 8 /Height 1 /ColorSpace /DeviceGray /BitsPerComponent 8 "
                                 "/Filter [/RunLengthDecode /DCTDecode]",
                                 "\7the data\x80")}};
    // The text right after the keyword shows that the outer compression is gone, while what it
    // held was not touched.
    EXPECT_PRED_FORMAT2(IsSubstring, "stream\nthe data", write(open(source)).bytes);
}

TEST_F(PDFOutputPaint, whatADamagedImageLacksIsWhite) {
    // The second part is the sample that means white in each space. A tint of 0 leaves the paper
    // bare, as /C0 is gray 1. In the palette 206 digits are the entries 0 to 102, so ff is entry
    // 103, which is the letter g. With 24 more entries there are 128, as the highest index of 127
    // asks for.
    const std::pair<std::string, const char*> cases[] = {
        {"/DeviceGray", "\xff\xff\xff\xff"},
        {"[/Separation /Gold /DeviceGray << /FunctionType 2 /Domain [0 1] /C0 [1] /C1 [0] /N 1 >>]", "\0\0\0\0"},
        {"[/Indexed /DeviceGray 127 <" + std::string(206, '0') + "ff" + std::string(48, '0') + ">]", "gggg"},
    };
    for (const auto& [space, white] : cases) {
        // Three rows of four samples take 12 bytes, and the data has 8. The last row is what has
        // to be filled.
        const CSource source{"8 0 0 2 0 0 cm /I Do",
                             "/XObject << /I 5 0 R >>",
                             {image("/Width 4 /Height 3 /BitsPerComponent 8 /ColorSpace " + space, "only one")}};
        // The image has to be decoded for this, as a copy would lack the row just as the source
        // does.
        const PDFFile written = write(open(source), {{"reencodeimages", "true"}});
        // The length is given, because the zeros of the second case would end a plain string at
        // once.
        EXPECT_PRED_FORMAT2(IsSubstring, "only one" + std::string(white, 4), written.text()) << written.messages;
    }
}

TEST_F(PDFOutputPaint, whatADamagedSoftMaskLacksIsHidden) {
    const std::string gray = "/Width 4 /Height 3 /BitsPerComponent 8 /ColorSpace /DeviceGray ";
    // The image has all its twelve samples and its mask only eight, so just the mask lacks its
    // last row.
    const CSource source{"8 0 0 2 0 0 cm /I Do",
                         "/XObject << /I 5 0 R >>",
                         {image(gray + "/SMask 6 0 R ", "twelve bytes"), image(gray, "only one")}};
    const PDFFile written = write(open(source), {{"reencodeimages", "true"}});
    // A level of 0 in a soft mask hides the image, so zeros have to follow the samples that are
    // there.
    EXPECT_PRED_FORMAT2(IsSubstring, "only one" + std::string(4, '\0'), written.text()) << written.messages;
}

TEST_F(PDFOutputPaint, anImageThatCannotBeReadCostsOnlyItself) {
    // Each name extends the one before: first the size alone, for images whose other entries
    // differ, then the size with eight bits of gray.
    const std::string size = "/Width 4 /Height 2 ", gray = size + "/BitsPerComponent 8 /ColorSpace /DeviceGray ";
    const std::string picture = image(gray, "12345678"), stencil = image(size + "/ImageMask true ", "\x50\x50");
    // The first part is object 5, the image, and the second is object 6, its mask. Either the
    // image or the mask can't be decoded, or the image has a depth of 5 bits, which PDF doesn't
    // know.
    const std::pair<std::string, std::string> cases[] = {
        {stream("/Subtype /Image /Filter /DCTDecode " + gray, "no photograph"), ""},
        {stream("/Subtype /Image /Filter /JPXDecode /SMaskInData 1 /Mask 6 0 R " + size, "no photograph"), stencil},
        {image(gray + "/SMask 6 0 R ", "12345678"), stream("/Subtype /Image /Filter /JPXDecode " + gray, "no mask")},
        {image(size + "/BitsPerComponent 5 /ColorSpace /DeviceGray /SMask 6 0 R ", "12345678"), picture},
    };
    for (const auto& [damaged, mask] : cases)
        for (const eFormat format : {eFormatPDF, eFormatPostScript, eFormatXPS}) {
            // An image without a mask gets a null object as number 6. The opacity of one half
            // sends the image through the handling of translucent marks in every format.
            const CSource source{"/G gs 8 0 0 2 0 0 cm /I Do",
                                 "/XObject << /I 5 0 R >> /ExtGState << /G << /ca 0.5 >> >>",
                                 {damaged, mask.empty() ? "null" : mask}};
            // A PDF could keep the data without ever looking at it, so it is told to encode the
            // images anew.
            const Settings settings = format == eFormatPDF ? Settings{{"reencodeimages", "true"}}
                                                           : Settings{{"targetcolorspace", "DeviceRGB"}};
            CLossReport losses;
            const CLossScope scope(&losses);
            EXPECT_EQ(write(open(source), settings, format).messages, "") << format << damaged;
            // This has to be an assertion, as the next line takes the first message, which an
            // empty report doesn't have.
            ASSERT_FALSE(losses.isEmpty()) << format << damaged;
            // Only the beginning is compared, since what becomes of the image needn't be the same
            // in the three formats.
            EXPECT_TRUE(losses.describe()[0].starts_with("1 image is damaged")) << format << damaged;
        }
}

// Each form, mask or pattern shows the next one twice. A PDF keeps them as they are. XPS has no forms, so each level
// doubles what has to be written, and the file would never end.
TEST_F(PDFOutputPaint, formsWithinFormsStayWhole) {
    const std::string pattern = "/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 4 2] /XStep 4 /YStep 2 ";
    // The content is that of each level, the entries belong to the dictionary of each level, and
    // the top is the content of the page, which starts the chain. The last field tells whether an
    // XPS file can be finished as well.
    const struct {
        std::string content, entries, top;
        bool endsInXPS;
    } cases[] = {
        {"/F Do 1 0 0 1 1 0 cm /F Do", "/Subtype /Form /BBox [0 0 8 2] ", "/F Do", false},
        {"/M gs 0 0 4 2 re f 4 0 4 2 re f",
         "/Subtype /Form /BBox [0 0 8 2] /Group << /S /Transparency /CS /DeviceGray >> ", "/M gs 0 0 8 2 re f", true},
        {"/Pattern cs /P scn 0 0 2 2 re f 1 0 2 2 re f", pattern, "/Pattern cs /P scn 0 0 8 2 re f", true},
    };
    // The refusals that the test expects come when this much work has been done. It has to be set
    // before the first file is written and holds for all of them.
    const platform::scoped_environment second("VEXA_WORK_BUDGET", "1000000000");
    for (const auto& c : cases) {
        // With two uses in each level, writing every use by itself would take 2 to the power of
        // 24, or about 16.8 million, copies of the innermost one.
        constexpr int levels = 24;
        // Offers the same object as a form, a pattern and a soft mask, so that one set of
        // resources serves all three cases. The page is level 0 and refers to object 5. Level 1 is
        // object 5 and refers to 6, and so on up to level 24, which is object 28 and refers to 29.
        const auto next = [](int level) {
            const std::string object = std::to_string(5 + level) + " 0 R";
            return "/XObject << /F " + object + " >> /Pattern << /P " + object +
                   " >> /ExtGState << /M << /SMask << /S /Luminosity /G " + object + " >> >> >>";
        };
        CSource source{c.top, next(0), {}};
        for (int level = 1; level <= levels; ++level)
            source.objects.push_back(stream(c.entries + "/Resources << " + next(level) + " >> ", c.content));
        // Object 29 ends the chain. It needs no resources, as it paints a plain rectangle.
        source.objects.push_back(stream(c.entries, "0 0 1 1 re f"));
        CLossReport losses;
        const CLossScope scope(&losses);
        const PDFFile written = write(open(source));
        EXPECT_EQ(written.messages, "") << c.content;
        // Each level must still be an object with a box of its own. That there aren't far more is
        // shown by the writing having come to its end.
        EXPECT_GE(countOf(written.text(), "/BBox"), levels) << c.content;
        const std::string error = write(open(source), {}, eFormatXPS).messages;
        EXPECT_EQ(error.empty(), c.endsInXPS) << error;
        EXPECT_TRUE(c.endsInXPS || error.find("repeats without end") != error.npos) << error;
        // True for the first case only, the one with forms: the array stands for the address of
        // its first element.
        if (&c == cases) { // PostScript gets each form where it is shown.
            const std::string inPostScript = write(open(source), {}, eFormatPostScript).messages;
            EXPECT_TRUE(inPostScript.find("repeats without end") != inPostScript.npos) << inPostScript;
        }
        // Neither the file that was written nor those that were refused may count as having lost
        // something.
        EXPECT_TRUE(losses.isEmpty()) << c.content;
    }
}

// Each function is made of the next one, twice. The file gets all of them for each gradient.
TEST_F(PDFOutputPaint, gradientsWhoseFunctionsNeverEndAreRefused) {
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "1000000000");
    // Every level doubles the functions, so a single gradient comes to 1024 of the innermost ones,
    // and 200 gradients to about 205,000.
    constexpr int levels = 10;
    CSource source{"", "/Shading << ", {}};
    // The function of level 1 is object 5, which all gradients use, and level 10 is object 14. The
    // loop therefore leaves number 15 for the plain function that follows it.
    for (int level = 1; level <= levels; ++level) {
        const std::string next = std::to_string(5 + level) + " 0 R ";
        source.objects.push_back("<< /FunctionType 3 /Domain [0 1] /Bounds [.5] /Encode [0 1 0 1] /Functions [" + next +
                                 next + "] >>");
    }
    source.objects.push_back("<< /FunctionType 2 /Domain [0 1] /N 1 >>");
    // The gradients differ in where they end, so that none of them is a repetition of another that
    // could be shared. What they have in common is the function.
    for (int i = 0; i < 200; ++i) {
        const std::string name = "/S" + std::to_string(i);
        source.content += name + " sh ";
        source.resources += name + " << /ShadingType 2 /ColorSpace /DeviceGray /Function 5 0 R /Coords [0 0 8 " +
                            std::to_string(i) + "] >> ";
    }
    // Closes the dictionary of shadings, which the initial value had opened.
    source.resources += ">>";
    const std::string error = write(open(source)).messages;
    // The text is compared in part, as in the other tests of endless content. An empty message
    // would mean that the file was written after all.
    EXPECT_TRUE(error.find("repeats without end") != error.npos) << error;
}

TEST_F(PDFOutputPaint, anOutlineCostsWhatItTakesWhereverAPageRepeatsIt) {
    // The outline gets 300 points. The coordinates repeat after 97 and 89 steps, which together
    // takes 8633, so no two points are the same and none could be left out as a repetition.
    CEDLString zigzag = "M 0,0 L";
    for (int i = 1; i < 300; ++i)
        zigzag += " " + std::to_string(i % 97 * 0.1) + "," + std::to_string(i % 89 * 0.03);
    // All paths of all the files share this one geometry, so whatever is spent on it again comes
    // from its being used, not from its being another one.
    const auto outline = IDOMPathGeometry::createFromAbbreviatedString(factory, zigzag);
    const auto black = IDOMSolidColorBrush::create(factory, rgb(0, 0, 0));
    // Small enough that 2000 places on one page exceed it, while ten pages with 100 places each
    // must stay below it, in all three formats.
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "50000000");
    for (const eFormat format : {eFormatPDF, eFormatXPS, eFormatPostScript})
        for (const auto& [pages, places] : {std::pair{10, 100}, {1, 2000}}) {
            const auto assembly = open({.pages = pages});
            for (int page = 0; page < pages; ++page)
                for (int i = 0; i < places; ++i) {
                    const auto path = IDOMPathNode::create(factory, outline, black);
                    // Each place of a page stretches the outline a little differently, from 1 in
                    // steps of 0.001. So the transformed outlines aren't equal, though the
                    // geometry is.
                    path->setRenderTransform({1 + i * 0.001, 0, 0, 1, 0, 0});
                    assembly->getDocument(0)->getPage(uint32_t(page))->editContent()->appendChild(path);
                }
            const std::string error = write(assembly, {}, format).messages;
            // The count of pages tells the two cases apart: ten pages have to be written without
            // an error, and the single crowded one has to be refused.
            EXPECT_EQ(error.empty(), pages == 10) << format << error;
            EXPECT_TRUE(pages == 10 || error.find("repeats without end") != error.npos) << format << error;
        }
}

TEST_F(PDFOutputPaint, whatIsUsedAgainStandsOnce) {
    // The three pages have the same content and resources. The mask is set once and then used by
    // two marks under different matrices, which must not make two masks of it, as it keeps the
    // place where it was set.
    const CSource source{
        .content = "/F Do q /A gs 0 0 1 1 re f 3 0 0 3 0 0 cm 1 0 1 1 re f Q 1 0 0 1 1 0 cm /F Do /I Do",
        .resources = "/XObject << /F 5 0 R /I 6 0 R >> /ExtGState << /A << /SMask << /S /Alpha /G 7 0 R >> >> >>",
        .objects = {form("", "0 0 1 1 re f"), image(fourSamples + "/ColorSpace /DeviceGray", "abcd"),
                    form("/Group << /S /Transparency >>", "0 0 4 2 re f")},
        .pages = 3};
    const std::string text = write(open(source)).text();
    EXPECT_EQ(countOf(text, "/Subtype /Image"), 1);
    // One is the form that is painted and the other is the group of the soft mask.
    EXPECT_EQ(countOf(text, "/Subtype /Form"), 2);
    // Each page paints the form twice and the image once, which makes three uses, or nine on all
    // pages. The uses stay, and what they use is shared.
    EXPECT_EQ(countOf(text, " Do"), 9);
}

TEST_F(PDFOutputPaint, filesDoNotGrowWhenTheyAreConvertedAgain) {
    const std::string cell = "/PatternType 1 /PaintType 1 /TilingType 1 ";
    // The sources have no form of their own: a pattern within a pattern, a fill and an outline of
    // different opacity, and outlined letters that overlap. The first conversion makes one form
    // for each of them.
    const CSource cases[] = {
        {.content = "/Pattern cs /P scn 0 0 8 2 re f",
         .resources = "/Pattern << /P 5 0 R >>",
         .objects = {stream(cell + "/BBox [0 0 4 2] /XStep 4 /YStep 2 /Resources << /Pattern << /Q 6 0 R >> >>",
                            "/Pattern cs /Q scn 0 0 3 2 re f"),
                     stream(cell + "/BBox [0 0 1 1] /XStep 2 /YStep 1 /Resources << >>", "1 0 0 rg 0 0 1 1 re f")}},
        {.content = "/A gs 1 0 0 rg 0 1 0 RG 2 w 1 1 6 2 re B",
         .resources = "/ExtGState << /A << /ca 0.5 /CA 0.25 >> >>"},
        {.content = "/A gs 1 0 0 rg 0 1 0 RG BT /F 4 Tf 2 Tr -1 Tc (WW) Tj ET",
         .resources = "/ExtGState << /A << /ca 0.5 /CA 0.5 >> >> "
                      "/Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >>"},
    };
    for (const CSource& source : cases) {
        // The second conversion starts from the bytes of the first, so it meets the form that the
        // first has made. It must take that one over rather than wrap it in another.
        const PDFFile once = write(open(source)), again = write(openFile(once.bytes));
        EXPECT_EQ(countOf(once.text(), "/Subtype /Form"), 1);
        EXPECT_EQ(countOf(again.text(), "/Subtype /Form"), 1);
        EXPECT_EQ(pixelsOf(again), pixelsOf(once));
    }
}

TEST_F(PDFOutputPaint, luminosityMasksKeepTheirShadesWhenAllColoursAreConverted) {
    // The page paints red through a mask of constant gray. Both the colour of the page and that of
    // the mask are candidates for the conversion.
    const CSource source{"/M gs 1 0 0 rg 0 0 8 2 re f",
                         "/ExtGState << /M << /SMask << /S /Luminosity /G 5 0 R >> >> >>",
                         {form("/Group << /S /Transparency /CS /DeviceGray >>", ".25 g 0 0 8 2 re f")}};
    const std::string text =
        write(open(source), {{"convertallcolors", "true"}, {"targetcolorspace", "DeviceCMYK"}}).text();
    // A luminosity mask takes its levels from the lightness of what it paints, so changing this
    // gray would change how opaque the page's mark is.
    EXPECT_PRED_FORMAT2(IsSubstring, "0.25 g", text);
    // The red of the page had to be converted to inks, so no colour is set in RGB any more.
    EXPECT_EQ(countOf(text, " rg"), 0);
}

TEST_F(PDFOutputPaint, marksThatBecomeInksOrGrayBlendAsTheyDidInLight) {
    // The row is what the page must show, and the last field counts the images in the file: 0
    // where the marks can stay marks, 1 where the blended result is written as a picture.
    const struct {
        const char *target, *row;
        std::string mode, color;
        int pictures;
    } cases[] = {
        {"DeviceCMYK", "YYYYYYYY", "Multiply", "1 1 0", 0},     {"DeviceCMYK", "YYYYYYYY", "Difference", "0 0 1", 1},
        {"DeviceCMYK", "YYYYYYYY", "Exclusion", "0 0 1", 1},    {"DeviceCMYK", "YYYYYYYY", "ColorBurn", "1 1 0", 1},
        {"DeviceCMYK", "????????", "HardLight", ".3 .2 .3", 1}, {"DeviceCMYK", "........", "Overlay", "1 1 0", 1},
        {"DeviceCMYK", "........", "Screen", "1 1 1", 0},       {"DeviceGray", "????????", "HardLight", "1 0 0", 1},
        {"DeviceGray", "########", "Difference", "1 1 1", 0},   {"DeviceGray", "........", "Color", "0 0 1", 1},
        {"DeviceGray", "........", "Hue", "0 0 1", 1},          {"DeviceGray", "########", "Luminosity", "0 0 0", 0}};
    for (const auto& [target, row, mode, color, pictures] : cases) {
        // The mark lies on a gray of 0.9. With Difference, blue gives 0.9, 0.9 and |0.9 - 1| =
        // 0.1, which is a yellow. With HardLight, 0.3 0.2 0.3 gives twice the product with 0.9, so
        // 0.54 0.36 0.54, a middling colour without a letter of its own.
        const CSource source{".9 g 0 0 8 2 re f /G gs " + color + " rg 0 0 8 2 re f",
                             "/ExtGState << /G << /BM /" + mode + " >> >>",
                             {},
                             "/Group << /S /Transparency /I true /CS /DeviceRGB >>"};
        // The colours go to the target space, and the blending has to be done before that, as the
        // page's group says RGB.
        const PDFFile written = write(open(source), {{"convertallcolors", "true"}, {"targetcolorspace", target}});
        EXPECT_EQ(written.picture(), row + std::string("/") + row) << mode;
        const std::string text = written.text();
        // This includes the space of the page's group, which has to change together with the
        // marks.
        EXPECT_EQ(countOf(text, "DeviceRGB"), 0) << mode;
        EXPECT_EQ(countOf(text, "/Subtype /Image"), pictures) << mode;
    }
}

TEST_F(PDFOutputPaint, formsStayFormsOnPagesThatBlendInInks) {
    // If the page blends in inks already, the conversion doesn't disturb the blending, and both
    // forms can stay. If it blends in RGB, the result of the Screen mode has to be worked out
    // first, which leaves one image and no form.
    for (const bool inInks : {true, false}) {
        const CSource source{
            "/Half gs /Outer Do",
            "/ExtGState << /Half << /ca .5 >> >> /XObject << /Outer 5 0 R >>",
            {form("/Resources << /XObject << /Inner 6 0 R >> >>", "/Inner Do"),
             form("/Resources << /ExtGState << /S << /BM /Screen >> >> >>", "/S gs 0 .5 1 0 k 0 0 8 2 re f")},
            std::string("/Group << /S /Transparency /CS /Device") + (inInks ? "CMYK >>" : "RGB >>")};
        const std::string text =
            write(open(source), {{"convertallcolors", "true"}, {"targetcolorspace", "DeviceCMYK"}}).text();
        EXPECT_EQ(countOf(text, "/Subtype /Form"), inInks ? 2 : 0);
        EXPECT_EQ(countOf(text, "/Subtype /Image"), inInks ? 0 : 1);
    }
}

// The gray gradient and the gray image lie on a red spot ink, whose plate an inverting function would fill.
TEST_F(PDFOutputPaint, standardsKeepTheLookOfInvertedMarks) {
    // On the left a cyan of 0 1 1 is painted as a fill, a shading along a line and an image.
    // Inverted, it is 1 0 0, so columns 0 to 2 are red. On the right a black shading and a black
    // image cover the spot ink in columns 4 to 7 and are inverted to white. Column 3 stays empty.
    const CSource source{
        .content = "/S cs 1 scn 4 0 4 3 re f /G gs 0 1 1 rg 0 0 1 3 re f /Pattern CS /P SCN 1.5 0 m 1.5 3 l S "
                   "q 1 0 0 3 2 0 cm /J Do Q /Pattern cs /B scn 4 0 2 3 re f q 2 0 0 3 6 0 cm /I Do Q",
        .resources =
            "/XObject << /I 5 0 R /J 6 0 R >> /ExtGState << /G << /TR << /FunctionType 2 /Domain [0 1] /N 1 /C0 [1] "
            "/C1 [0] >> >> /M << /BM /Multiply >> >> /ColorSpace << /S [/Separation /Spot /DeviceCMYK "
            "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [0 0 0 0] /C1 [0 1 1 0] >>] >> /Pattern << /P << /PatternType 2 "
            "/Shading << /ShadingType 2 /ColorSpace /DeviceRGB /Coords [0 0 8 0] /Function << /FunctionType 2 "
            "/Domain [0 1] /N 1 /C0 [0 1 1] /C1 [0 1 1] >> >> >> /B << /PatternType 2 /Shading << /ShadingType 2 "
            "/ColorSpace /DeviceGray /Coords [0 0 8 0] /Function << /FunctionType 2 /Domain [0 1] /N 1 /C0 [0] /C1 [0] "
            ">> >> >> >>",
        .objects = {image("/Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray", std::string(1, '\0')),
                    image("/Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceRGB",
                          std::string("\0\xff\xff", 3))},
        .height = 3};
    for (const std::string preset : {"PDF/A-1b", "PDF/A-2b", "PDF/X-1a", "PDF/X-4"}) {
        const PDFFile written = write(open(source), {{"preset", preset}});
        const std::string picture = written.picture();
        // The first row must begin with the three red columns. The messages are part of the
        // output, as an empty picture would have its reason there.
        EXPECT_TRUE(picture.starts_with("RRR")) << preset << picture << written.messages;
        // These are the last four columns of the last row. Red here would mean that the plate of
        // the spot ink was filled.
        EXPECT_TRUE(picture.ends_with("....")) << preset << picture;
        // Multiplying with white changes nothing in light, but the mark makes this a page that
        // blends, in RGB as its group says. The other marks must then come out white on the right
        // as before.
        CSource blendedInLight = source;
        blendedInLight.content += " /M gs 1 1 1 rg 3 0 1 3 re f";
        blendedInLight.pageEntries = "/Group << /S /Transparency /CS /DeviceRGB >>";
        const std::string inLight = write(open(blendedInLight), {{"preset", preset}}).picture();
        EXPECT_TRUE(inLight.ends_with("...")) << preset << inLight;
        // Blended marks are printed with the functions of the page, which has none.
        CSource blended = source;
        // With the function this red would turn into 0 1 1, a cyan. The page must stay red
        // instead.
        blended.content = "/G gs /M gs 1 0 0 rg 0 0 8 3 re f";
        EXPECT_EQ(write(open(blended), {{"preset", preset}}).picture(), "RRRRRRRR/RRRRRRRR/RRRRRRRR") << preset;
    }
}

// A picture of these marks in all inks would fill the plate of the red ink beneath them.
TEST_F(PDFOutputPaint, whatAPressPrintsAsItIsStaysInItsInksWhenInverted) {
    // Images of a single pixel are stretched over the page. The colour space is missing at the
    // end, so that each use can add its own.
    const std::string pixel = "/Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace ";
    // A full tint stands for 0 1 1 0, so the spot ink looks red wherever it is left on the page.
    const std::string separation = "[/Separation /Spot /DeviceCMYK << /FunctionType 2 /Domain [0 1] /N 1 "
                                   "/C0 [0 0 0 0] /C1 [0 1 1 0] >>]";
    // The cell is as large as the page, so one tile covers it and no seams can show.
    const std::string cell = "/PatternType 1 /TilingType 1 /BBox [0 0 8 2] /XStep 8 /YStep 2 /Resources << >> ";
    // Objects 5 and 6 are images in all inks and in the spot ink, 7 and 8 a coloured and an
    // uncoloured pattern. Object 9 is the group of a mask, which shows the white pixel of object
    // 10.
    CSource source{.resources = "/XObject << /I 5 0 R /J 6 0 R >> /Pattern << /P 7 0 R /Q 8 0 R >> /ColorSpace << /S " +
                                separation + " /U [/Pattern /DeviceCMYK] /X [/Indexed " + separation +
                                " 0 <ff>] /C [/CalGray << /WhitePoint [.95 1 1.09] >>] >> /ExtGState << /G << /TR " +
                                inverse + " >> /M << /SMask << /S /Luminosity /G 9 0 R >> >> >>",
                   .objects = {image(pixel + "/DeviceCMYK", "\xff\xff\xff\xff"), image(pixel + separation, "\xff"),
                               stream(cell + "/PaintType 1", "0 0 0 0 k 0 0 8 2 re f"),
                               stream(cell + "/PaintType 2", "0 0 8 2 re f"),
                               form("/Group << /S /Transparency /CS /DeviceRGB >> /Resources << /XObject << /I 10 0 R "
                                    ">> >>",
                                    "8 0 0 2 0 0 cm /I Do"),
                               image(pixel + "/DeviceRGB", "\xff\xff\xff")}};
    for (const std::string preset : {"PDF/X-1a", "PDF/X-4"})
        for (const std::string mark :
             {"8 0 0 2 0 0 cm /I Do", "8 0 0 2 0 0 cm /J Do", "/Pattern cs /P scn 0 0 8 2 re f",
              "/U cs 1 1 1 1 /Q scn 0 0 8 2 re f", "/X cs 0 scn 0 0 8 2 re f"}) {
            // The spot ink covers the page, and the mark on top has the inverting function. A full
            // tint becomes 1 - 1 = 0, so the mark leaves no ink and takes away what lies under it.
            // The coloured pattern paints no ink in its cell to begin with. Hence every page must
            // end up white.
            source.content = "/S cs 1 scn 0 0 8 2 re f /G gs " + mark;
            const PDFFile written = write(open(source), {{"preset", preset}});
            EXPECT_EQ(written.picture(), "......../........") << preset << mark << written.messages;
        }
    // A mask is drawn without the functions, and its image makes no picture of the mark. The functions take the gray as
    // a device does, for which this linear one is more than a half.
    source.content = "/G gs /C cs .25 scn 0 0 8 2 re f /M gs /S cs .5 scn 0 0 8 2 re f";
    const std::string text = write(open(source), {{"preset", "PDF/X-4"}}).text();
    // A linear 0.25 is about 0.537 on the curve of sRGB, and 1 - 0.537 is 0.463. Inverting the
    // linear value itself would have given 0.75.
    EXPECT_PRED_FORMAT2(IsSubstring, "0.463 g", text);
    EXPECT_PRED_FORMAT2(IsSubstring, "0.5 scn", text);
}

// These marks overprint a spot ink, whose plate must stay full.
TEST_F(PDFOutputPaint, imagesAndGradientsKeepTheInksThatTheyOverprintWhenInverted) {
    const std::string pixel = "/Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace ";
    // The spot ink fills the page first. An RGB image covers columns 0 and 1, one in inks columns
    // 2 and 3, and a shading columns 4 and 5, all with overprint on. The last two columns show the
    // spot ink alone. The state for multiplying is used only further down.
    CSource source{
        .content =
            "/S cs 1 scn 0 0 8 2 re f /G gs q 2 0 0 2 0 0 cm /I Do Q q 2 0 0 2 2 0 cm /J Do Q 4 0 2 2 re W n /A sh",
        .resources = "/XObject << /I 5 0 R /J 6 0 R >> /ColorSpace << /S [/Separation /Spot /DeviceCMYK " +
                     std::string("<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [0 0 0 0] /C1 [0 1 1 0] >>] >> /Shading << "
                                 "/A << /ShadingType 2 /ColorSpace /DeviceRGB /Coords [4 0 6 0] /Function << "
                                 "/FunctionType 2 /Domain [0 1] /N 1 /C0 [1 0 0] /C1 [0 0 1] >> >> >> /ExtGState << "
                                 "/M << /BM /Multiply >> /G << /OP true /op true /TR ") +
                     inverse + " >> >>",
        .objects = {image(pixel + "/DeviceRGB", "\x40\x80\xc0"), image(pixel + "/DeviceCMYK", "\x40\x80\xc0\x20")}};
    // Ghostscript writes a file for each ink. At 72 dpi a row of the page has eight pixels, so the
    // last eight bytes of the uncompressed plate are read, where 00 is full ink. The lambda refers
    // to the source itself, so later changes to it count, and it removes the plates at the end.
    const auto readSpotPlate = [&](const char* preset) {
        return write(open(source), {{"preset", preset}})
            .run("gs -q -r72 -sDEVICE=tiffsep -sCompression=none -o $F.tif $F; tail -c 8 \"$F(Spot).tif\" | "
                 "od -An -tx1; rm $F*.tif");
    };
    // The output of od for eight pixels of full ink, with the space and the line end that it adds.
    const std::string full = " 00 00 00 00 00 00 00 00\n";
    EXPECT_EQ(readSpotPlate("PDF/X-1a"), full);
    EXPECT_EQ(readSpotPlate("PDF/X-4"), full);
    // A mark with a blend mode on a page that blends in RGB. PDF/X-1a allows no transparency, so
    // the marks have to be blended before they are written, and the plate must stay full even
    // then.
    source.content += " /M gs 1 g 7 0 1 2 re f";
    source.pageEntries = "/Group << /S /Transparency /CS /DeviceRGB >>";
    EXPECT_EQ(readSpotPlate("PDF/X-1a"), full);
}

// The page ends a third of a pixel after the last whole one of the picture.
TEST_F(PDFOutputPaint, imagesThatBecomePicturesReachThePagesEdge) {
    // The image is black, and multiplying it with white leaves it so. The blend mode is there to
    // make the preset turn the marks into a picture.
    const CSource source{
        .content = "q 8 0 0 2 0 0 cm /I Do Q /M gs 1 g 0 0 8 2 re f",
        .resources = "/XObject << /I 5 0 R >> /ExtGState << /M << /BM /Multiply >> >>",
        .objects = {image("/Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray", std::string(1, '\0'))}};
    const PDFFile written = write(open(source), {{"preset", "PDF/X-1a"}});
    // 1440 dpi is 20 pixels for a point, so the page has 160 by 40 pixels with a byte each. Even a
    // small gap at the edge is then visible.
    const std::string pixels = written.run("pdftoppm -gray -r 1440 \"$F\"");
    // The next line counts back from the end, and with a shorter text the difference would wrap
    // around.
    ASSERT_GT(pixels.size(), 160 * 40) << written.messages;
    // The header has a varying length, so the pixels are taken from the end. All of them must
    // equal the last one, which lies in the corner where a gap would be.
    EXPECT_EQ(pixels.substr(pixels.size() - 160 * 40), std::string(160 * 40, pixels.back()));
    // That they are equal isn't enough, as an empty page is uniform, too. The cast is needed
    // because a char can be negative, and a light pixel would then pass as dark.
    EXPECT_LT(uint8_t(pixels.back()), 64);
}

TEST_F(PDFOutputPaint, aProfileStaysWithItsSpace) {
    const std::string profile = platform::read_bytes(PROFILES "/cmyk.icc") + "and a tail, which makes it another";
    const CSource source{
        "/C cs .1 .2 .3 .4 scn 0 0 8 2 re f", "/ColorSpace << /C [/ICCBased 5 0 R] >>", {stream("/N 4", profile)}};
    // The four numbers must be those of the source: a detour through another space would have
    // changed them.
    const std::string text = write(open(source)).text();
    EXPECT_PRED_FORMAT2(IsSubstring, "0.1 0.2 0.3 0.4 scn", text);
    EXPECT_PRED_FORMAT2(IsSubstring, "/Alternate /DeviceCMYK /N 4", text);
}

TEST_F(PDFOutputPaint, inksThatPDFHasNoSpaceForAreConverted) {
    // A space of three components based on a profile is read as RGB or Lab in PDF, so three inks
    // can't be written as one. Their colour has to be converted instead.
    const auto inks = IDOMColorSpaceICCBased::create(factory, createThreeInkProfile(factory));
    const float values[] = {1, 0, 0};
    const PDFFile written = writeNodes([&](IDOMGroup& page) {
        page.appendChild(box({0, 0, 8, 2}, IDOMSolidColorBrush::createFromValues(factory, inks, 1, values)));
    });
    EXPECT_EQ(countOf(written.text(), "/ICCBased"), 0);
    // The first ink of this profile is red when printed in full, so the page shows whether the
    // right colour came out.
    EXPECT_EQ(written.picture(), "RRRRRRRR/RRRRRRRR");
}

TEST_F(PDFOutputPaint, aLinearProfileBecomesASpaceOfPostScript) {
    const CSource source{"/C cs .5 .5 .5 scn 0 0 8 2 re f",
                         "/ColorSpace << /C [/ICCBased 5 0 R] >>",
                         {stream("/N 3", platform::read_bytes(PROFILES "/scrgb.icc"))}};
    // Without this setting the colours would go to the target space, and no space would be written
    // for the profile.
    const PDFFile written = write(open(source), {{"convertallobjectstotargetcolorspace", "false"}}, eFormatPostScript);
    EXPECT_PRED_FORMAT2(IsSubstring, "/CIEBasedABC", written.bytes) << written.messages;
}

TEST_F(PDFOutputPaint, palettesAndSpotsKeepTheirLabProfile) {
    // Little CMS makes this an abstract profile, a class that PDF doesn't take for a colour space.
    // The next line changes it to one that it takes.
    const cmsHPROFILE lab = cmsCreateLab2Profile(nullptr);
    cmsSetDeviceClass(lab, cmsSigColorSpaceClass);
    std::string profile(4096, '\0');
    // On the way in this is the room in the buffer, and on the way out the number of bytes used,
    // by which the string is cut below.
    auto length = cmsUInt32Number(profile.size());
    ASSERT_TRUE(cmsSaveProfileToMem(lab, profile.data(), &length));
    cmsCloseProfile(lab);
    // Object 5 is the space that the fill, the palette and the spot all build on. The palette's
    // bytes 8a d1 c6 are the same red as 54 81 70: 138 of 255 is 54 of 100, 209 - 128 is 81, and
    // 198 - 128 is 70.
    CSource source{
        .content = "/C cs 54 81 70 scn 0 0 2 4 re f /X cs 0 scn 2 0 3 4 re f /S cs 5 0 3 4 re f",
        .resources = "/ColorSpace << /C 5 0 R /X [/Indexed 5 0 R 0 <8ad1c6>] /S [/Separation /Ruby 5 0 R "
                     "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [100 0 0] /C1 [54 81 70] >>] >>",
        .objects = {"[/ICCBased 6 0 R]", stream("/N 3 /Range [0 100 -128 127 -128 127]", profile.substr(0, length))},
        .height = 4};
    const std::string text = write(open(source)).text();
    // The bytes of the palette have to be the same as in the source, which shows that its entries
    // were not converted.
    EXPECT_PRED_FORMAT2(IsSubstring, "\x8a\xd1\xc6", text);
    EXPECT_EQ(countOf(text, "/Ruby /DeviceRGB"), 0);
    // When all colours are converted, the fill, the palette and the spot must come out as the same
    // red, over all four rows.
    EXPECT_EQ(write(open(source), {{"convertallcolors", "true"}}).picture(), "RRRRRRRR/RRRRRRRR/RRRRRRRR/RRRRRRRR");

    // In PostScript the profile's colours go from 0 to 1, and so must those of a shading.
    source.content = "/A sh";
    // A function with the same colour at both ends, so each half of the shading is flat.
    const auto constant = [](const std::string& color) {
        return "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [" + color + "] /C1 [" + color + "] >> ";
    };
    // The shading is red up to the middle and green from there on, as the bound at 0.5 splits a
    // length of 8 points.
    source.resources = "/Shading << /A << /ShadingType 2 /ColorSpace 5 0 R /Coords [0 0 8 0] /Function "
                       "<< /FunctionType 3 /Domain [0 1] /Bounds [.5] /Encode [0 1 0 1] /Functions [" +
                       constant("54 81 70") + constant("88 -79 81") + "] >> >> >>";
    const PDFFile printed = write(open(source), {{"convertallobjectstotargetcolorspace", "false"}}, eFormatPostScript);
    // The PostScript is turned into a PDF again to be drawn. Automatic rotation is off, as it
    // could turn the page and mix up the columns. The first eight letters are the first row.
    const std::string row = PDFFile(printed.run("ps2pdf -dAutoRotatePages=/None $F -")).picture().substr(0, 8);
    // Columns 3 and 4 touch the border between the colours and are left out, which leaves three
    // letters on each side.
    EXPECT_EQ(row.substr(0, 3) + row.substr(5), "RRRGGG");
}

TEST_F(PDFOutputPaint, clippedContentIsRetainedOnRequest) {
    // The clip ends at 2 and the box begins at 6, so nothing of the box can be seen. Its colour in
    // the content tells whether it was written.
    const auto fill = [this](IDOMGroup& page) {
        page.setClip(IDOMPathGeometry::createFromRect(factory, {0, 0, 2, 2}));
        page.appendChild(box({6, 0, 2, 2}, IDOMSolidColorBrush::create(factory, rgb(1, 0, 0))));
    };
    EXPECT_EQ(countOf(writeNodes(fill, {{"retainclippedcontent", "false"}}).content(), "1 0 0 rg"), 0);
    const PDFFile retained = writeNodes(fill, {{"retainclippedcontent", "true"}});
    EXPECT_EQ(countOf(retained.content(), "1 0 0 rg"), 1);
    // Content that is kept must stay invisible, so the clip has to be kept with it.
    EXPECT_EQ(retained.picture(), "......../........");
}

TEST_F(PDFOutputPaint, alphaBecomesTheImagesSoftMask) {
    // The picture has an opaque red pixel on the left half and a transparent one on the right, and
    // the path's mask ends at 1.9. Both must hold: the first alone would show four columns, while
    // together they leave two.
    const PDFFile written = writeNodes([this](IDOMGroup& page) {
        const Rect all{0, 0, 8, 2};
        const auto path = box(all, picture({255, 0, 0, 255, 255, 0, 0, 0}, eECAlpha, all));
        // PDF would let the image's own mask replace this one.
        path->setOpacityMask(picture({0, 0, 0, 255}, eECAlpha, {0, 0, 1.9, 2}));
        page.appendChild(path);
    });
    EXPECT_EQ(written.picture(), "RR....../RR......");
    // A soft mask in the list of images shows that the alpha was written as such, and the picture
    // not merely cut or flattened.
    EXPECT_PRED_FORMAT2(IsSubstring, "smask", written.run("pdfimages -list \"$F\""));
}

// Each row of the page shows another part of the same eight blocks, and the last two rows parts that came before.
TEST_F(PDFOutputPaint, partsOfAPictureThatOverlapAreShownFromTheWhole) {
    // Eight blocks make a row of 32,000 pixels, or 96,000 bytes, so it matters whether the parts
    // are written one by one.
    constexpr int block = 4000;
    std::vector<uint8_t> row;
    // A pixel has full strength in the channel that its block is named after and none in the
    // others.
    for (const char colour : std::string("RGBRGBRG"))
        for (int i = 0; i < block; ++i)
            for (const char ink : {'R', 'G', 'B'})
                row.push_back(colour == ink ? 255 : 0);
    // The first and the end block of each part, where the end isn't included. The part {1, 6}
    // shows the blocks 1 to 5.
    const std::vector<std::pair<int, int>> parts{{0, 5}, {1, 6}, {2, 8}, {3, 8}, {0, 7}, {0, 5}, {3, 8}};
    const PDFFile written = writeNodes(
        [&](IDOMGroup& page) {
            for (size_t i = 0; i < parts.size(); ++i) {
                // The part number is also the row of the page, counted from the top, and the
                // blocks keep their columns.
                const auto [first, end] = parts[i];
                const Rect place{double(first), double(i), double(end - first), 1};
                // Every part has an image object of its own, made from the same samples. That they
                // are one picture has to be found out from their content.
                const auto part = picture(row, eECNone, place);
                // The view box is in pixels: for {1, 6} it begins at 4000 and is 20,000 wide.
                part->setViewbox({double(first) * block, 0, double(end - first) * block, 1});
                page.appendChild(box(place, part));
            }
        },
        {}, int(parts.size()));
    // The middle of each block tells its colour. Readers mix those at the edges.
    constexpr size_t dots = 10, width = 8 * dots;
    const std::string image = written.run("pdftoppm -r 720 \"$F\"");
    // The pixels are counted from the end, because the length of the header depends on the numbers
    // in it.
    const size_t start = image.size() - 3 * width * parts.size() * dots;
    std::string blocks;
    for (size_t y = 0; y < parts.size(); ++y)
        for (size_t x = 0; x < 8; ++x) {
            const std::string pixel =
                image.substr(start + 3 * ((y * dots + dots / 2) * width + x * dots + dots / 2), 3);
            // Adds the slash between rows in the manner of picture(), which can't be used here as
            // it doesn't take the middle of the blocks.
            blocks += x == 0 && y > 0 ? "/" : "";
            const auto level = [](char ink) { return static_cast<uint8_t>(ink); };
            const auto [weakest, strongest] = std::ranges::minmax_element(pixel, {}, level);
            // A pixel whose weakest channel is still light is paper. Otherwise the strongest
            // channel names the block, so the exact shade doesn't matter.
            blocks += level(*weakest) > 191 ? '.' : "RGB"[strongest - pixel.begin()];
        }
    EXPECT_EQ(blocks, "RGBRG.../.GBRGB../..BRGBRG/...RGBRG/RGBRGBR./RGBRG.../...RGBRG");
    // Three parts have images of their own, and one more image shows the whole for the other four.
    EXPECT_EQ(countOf(written.text(), "/Subtype /Image"), 4) << "The first three parts are written by themselves.";
}

// Decoding it for each place would take ten times as long as reading the samples again.
TEST_F(PDFOutputPaint, aPictureIsDecodedOnceForAllPlacesOfAPostScriptPage) {
    // The samples of the picture are three million bytes, and it is placed a hundred times.
    constexpr uint32_t side = 1000;
    const shared_ptr<IEDLTempStoreObject> file = root->getTempStore()->createTempObject();
    shared_ptr<IImageFrameWriter> writer;
    // The image reads from the same temporary object that the writer fills, so its samples really
    // are compressed and have to be decoded for use.
    const auto image =
        IDOMPNGImage::createWriterAndImage(factory, writer, IDOMColorSpacesRGB::create(factory), side, side, 8, 96, 96,
                                           false, file->createReader(true), file->createWriter());
    // All pixels of a row have the same gray, which begins anew after 256 rows, since the number
    // of the row is cut to a byte.
    for (uint32_t y = 0; y < side; ++y)
        writer->writeScanLine(std::vector<uint8_t>(3 * side, uint8_t(y)).data(), 3 * side);
    writer->flush();
    // If the work for the hundred places exceeds this, the writing stops with an error, which is
    // all that the test looks at.
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "300000000");
    const PDFFile written = writeNodes(
        [&](IDOMGroup& page) {
            // The places go through the eight columns of the page again and again. That they cover
            // each other doesn't matter, as the count of uses is what costs.
            for (int i = 0; i < 100; ++i) {
                const Rect place{i % 8 * 1.0, 0, 1, 2};
                page.appendChild(box(place, IDOMImageBrush::create(factory, image, emptyRect, place)));
            }
        },
        {}, 2, eFormatPostScript);
    EXPECT_EQ(written.messages, "");
}

// Each mask shows two marks through the one before. If every use had a mask of its own, the file would never end.
TEST_F(PDFOutputPaint, brushesThatMaskEachOthersMarksAreWrittenOnce) {
    const platform::scoped_environment second("VEXA_WORK_BUDGET", "1000000000");
    const Rect all{0, 0, 8, 2};
    // Two levels are few enough to draw, which checks the look. With 24 levels, a mask for each
    // use would come to about 16.8 million of them.
    for (const int levels : {2, 24}) {
        const PDFFile written = writeNodes([&](IDOMGroup& page) {
            const auto red = IDOMSolidColorBrush::create(factory, rgb(1, 0, 0));
            // A red box over columns 1 to 4. As every later level covers the whole page and is
            // masked by the level before, the picture stays that of this box, whatever the number
            // of levels.
            shared_ptr<IDOMNode> content = box({1, 0, 4, 2}, red);
            for (int i = 0; i < levels; ++i) {
                // The brush is made once and set on both marks, so it is the sharing of this
                // object that has to survive in the file.
                const auto mask = IDOMVisualBrush::create(factory, content, all, all);
                content = IDOMGroup::create(factory);
                // The two places meet at 3 and fill the page together, so no column is painted
                // twice.
                for (const Rect& place : {Rect{0, 0, 3, 2}, Rect{3, 0, 5, 2}}) {
                    const auto mark = box(place, red);
                    mark->setOpacityMask(mask);
                    content->appendChild(mark);
                }
            }
            page.appendChild(content);
        });
        EXPECT_EQ(written.messages, "") << levels;
        if (levels == 2) // Other readers draw each use.
            EXPECT_EQ(written.picture(), ".RRRR.../.RRRR...");
    }
}

TEST_F(PDFOutputPaint, aHardMaskLeavesTheOpacityMask) {
    const PDFFile written = writeNodes([this](IDOMGroup& page) {
        const Rect all{0, 0, 8, 2};
        shared_ptr<IImageFrameWriter> writer;
        const auto bits =
            IDOMRawImage::create(factory, writer, IDOMColorSpaceDeviceGray::create(factory), 4, 1, 1, 96, 96);
        // The two highest bits are set, which are the first two of four pixels. They show the left
        // half of the page, and the others hide the right half.
        const uint8_t row = 0xc0;
        writer->writeScanLine(&row, 1);
        writer->flush();
        const auto path =
            box(all, IDOMMaskedBrush::create(factory, bits, picture({255, 0, 0}, eECNone, all), emptyRect, all));
        // This mask ends at 1.9 and the hard one at 4. Two red columns mean that both are in
        // force, four that this one was lost.
        path->setOpacityMask(picture({0, 0, 0, 255}, eECAlpha, {0, 0, 1.9, 2}));
        page.appendChild(path);
    });
    EXPECT_EQ(written.picture(), "RR....../RR......");
    // The spaces matter, as "smask" would be found otherwise. The hard mask has to stay one of
    // single bits.
    EXPECT_PRED_FORMAT2(IsSubstring, " mask ", written.run("pdfimages -list \"$F\""));
}

// Some readers forget a soft mask when they have painted a group with it.
TEST_F(PDFOutputPaint, aSoftMaskHoldsAfterAGroupInAllReaders) {
    // The group paints the right half and the rectangle the left, both black through a mask of
    // 0.5. The whole page is then at half strength. A reader that forgot the mask after the group
    // would draw the left half black and come to a mean of about 64.
    const PDFFile written =
        write(open({"/Masked gs /F Do 0 0 4 2 re f",
                    "/ExtGState << /Masked << /SMask << /S /Luminosity /G 6 0 R >> >> >> /XObject << /F 5 0 R >>",
                    {form("/Group << /S /Transparency >>", "4 0 4 2 re f"),
                     form("/Group << /S /Transparency /CS /DeviceGray >>", ".5 g 0 0 8 2 re f")}}));
    for (const char* reader : {"pdftoppm -r 72 -gray $F", "pdftocairo -r 72 -gray -png -singlefile $F - | pngtopnm",
                               "mutool draw -q -r 72 -F pgm -o - $F", "gs -q -r72 -sDEVICE=pgmraw -o - $F"})
        EXPECT_NEAR(std::stod(written.run(reader + std::string(" 2>/dev/null | pamsumm -mean -brief"))), 127, 3)
            << reader;
}

// One of them draws the groups of a soft mask through the mask before it.
TEST_F(PDFOutputPaint, softMasksWithGroupsFollowEachOtherInAllReaders) {
    const std::string group = "/Group << /S /Transparency /I true >> ";
    // The masks uncover one half each, and the second one does so through a form within its group.
    // If the first mask still held while the second is made, nothing would be left of the second.
    const PDFFile written = write(open(
        {"/Left gs 0 0 4 2 re f /Right gs 4 0 4 2 re f",
         "/ExtGState << /Left << /SMask << /S /Alpha /G 5 0 R >> >> /Right << /SMask << /S /Alpha /G 6 0 R >> >> >>",
         {form(group, "0 0 4 2 re f"), form(group + "/Resources << /XObject << /F 7 0 R >> >>", "/F Do"),
          form(group, "4 0 4 2 re f")}}));
    for (const char* reader :
         {"pdftoppm -r 72 -gray $F", "mutool draw -q -r 72 -F pgm -o - $F", "gs -q -r72 -sDEVICE=pgmraw -o - $F"})
        EXPECT_EQ(written.run(std::string(reader) + " 2>/dev/null | pamsumm -max -brief"), "0\n") << reader;
}

// Each image is placed in a level of its own, and one of the readers would forget the mask at the end of the first.
TEST_F(PDFOutputPaint, imagesShareASoftMaskInAllReaders) {
    // Both images are black and one point high, one above the other, and the mask uncovers their
    // left half, for a mean of 127. If it held for the first image only, three quarters of the
    // page would be black and the mean about 64.
    const PDFFile written =
        write(open({"/Left gs 8 0 0 1 0 0 cm /Black Do 1 0 0 1 0 1 cm /Black Do",
                    "/ExtGState << /Left << /SMask << /S /Alpha /G 5 0 R >> >> >> /XObject << /Black 6 0 R >> ",
                    {form("/Group << /S /Transparency /I true >> ", "0 0 4 2 re f"),
                     image("/Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray", std::string(1, '\0'))}}));
    for (const char* reader :
         {"pdftoppm -r 360 -gray $F", "mutool draw -q -r 360 -F pgm -o - $F", "gs -q -r360 -sDEVICE=pgmraw -o - $F"})
        EXPECT_NEAR(std::stod(written.run(std::string(reader) + " 2>/dev/null | pamsumm -mean -brief")), 127, 3)
            << reader;
}

// Within a group, one of them applies the transfer function of a soft mask to the next one, too.
TEST_F(PDFOutputPaint, aTransferFunctionEndsWithItsMaskInAllReaders) {
    const std::string group = "/Group << /S /Transparency /I true >> ";
    // The first mask covers everything, and its inverting function turns that into nothing, so the
    // first mark is hidden. The second mask is plain and lets the second mark through. With the
    // function still in force this mark would be hidden, too, and the page would be white.
    const PDFFile file = write(
        open({"/F Do",
              "/XObject << /F 5 0 R >>",
              {form(group +
                        "/Resources << /XObject << /F 6 0 R >> /ExtGState << /Inverted << /SMask << /S /Alpha /G 7 0 R "
                        "/TR " +
                        inverse + " >> >> /Plain << /SMask << /S /Alpha /G 8 0 R >> >> >> >>",
                    "/Inverted gs /F Do /Plain gs /F Do"),
               form(group, "0 0 8 2 re f"), form(group, "0 0 9 9 re f"),
               form(group + "/Resources << /XObject << /F 9 0 R >> >>", "/F Do"), form(group, "0 0 7 7 re f")}}));
    // The second mask reaches to column 6, as its innermost form is 7 wide. The cut to four
    // columns stays well within it.
    for (const char* reader : {"mutool draw -q -r 72 -F pgm -o - $F", "gs -q -r72 -sDEVICE=pgmraw -o - $F"})
        EXPECT_EQ(file.run(std::string(reader) + " 2>/dev/null | pamcut -width 4 | pamsumm -max -brief"), "0\n")
            << reader;
}

// Some readers forget the opacity of an image that has a stencil as its mask, and others its blend mode.
TEST_F(PDFOutputPaint, partlyHiddenImagesAreTranslucentInAllReaders) {
    // The order matters, since a case names how many of them to ask, from the first on.
    const std::string readers[] = {"gs -q -r360 -sDEVICE=pgmraw -o - $F", "pdftoppm -r 360 -gray $F",
                                   "pdftocairo -r 360 -gray -png -singlefile $F - | pngtopnm",
                                   "mutool draw -q -r 360 -F pgm -o - $F"};
    // The stencil in object 5 has its left four bits set, which hide that half of the image. The
    // right half shows.
    const std::string bit = "/Width 8 /Height 1 /BitsPerComponent 1 /ColorSpace /DeviceGray /Mask 5 0 R";
    // The page, the knockout group and the pattern all get these, so that the names mean the same
    // objects everywhere.
    const std::string resources = "/ExtGState << /Half << /ca .5 >> /Multiply << /BM /Multiply >> >> "
                                  "/XObject << /Black 6 0 R /White 7 0 R /Knockout 8 0 R /Keyed 9 0 R >> "
                                  "/Pattern << /Tiles 10 0 R >> ";
    // An image in black at one half over half the page gives 255 on the left and 127 on the right,
    // so 191 in the mean. In the knockout group the translucent white replaces the black beneath
    // it on the right, where the white page shows through, and the left stays black, which makes
    // 127.
    const struct {
        const char* content;
        double mean;
        size_t readers;
    } cases[] = {
        {"/Half gs 8 0 0 2 0 0 cm /Black Do", 191, 4},
        {"/Multiply gs 8 0 0 2 0 0 cm /White Do", 255, 4},
        {"q 8 0 0 2 0 0 cm /Black Do Q 1 g 0 0 8 2 re f /Half gs 8 0 0 2 0 0 cm /Black Do", 191, 4},
        {"q 8 0 0 2 0 0 cm /Keyed Do Q 1 g 0 0 8 2 re f /Half gs 8 0 0 2 0 0 cm /Keyed Do", 191, 4},
        {"/Pattern cs /Tiles scn /Half gs 0 0 8 2 re f", 191, 4},
        // The hidden half leaves the black beneath it. Only the first reader knows such groups.
        {"/Knockout Do", 127, 1},
        {"q /Half gs 8 0 0 2 0 0 cm /White Do Q /Knockout Do", 127, 1},
    };
    for (const auto& [content, mean, count] : cases) {
        // The objects follow the names in the resources: 5 is the stencil, 6 and 7 the black and
        // the white image, 8 the knockout group, 9 the image with a colour key and 10 the tiles.
        const PDFFile written = write(open(
            {content,
             resources,
             {image("/Width 8 /Height 1 /ImageMask true", "\xf0"), image(bit, std::string(1, '\0')), image(bit, "\xff"),
              form("/Group << /S /Transparency /K true >> /Resources << " + resources + ">>",
                   "0 0 8 2 re f /Half gs 8 0 0 2 0 0 cm /White Do"),
              // Compressed data would be copied, together with its colour key.
              stream("/Subtype /Image /Width 8 /Height 1 /BitsPerComponent 1 /ColorSpace /DeviceGray /Mask [1 1]",
                     "\xf0"),
              stream("/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 4 2] /XStep 4 /YStep 2 /Resources << " +
                         resources + ">>",
                     "4 0 0 2 0 0 cm /Black Do")}}));
        for (const std::string& reader : std::span(readers).first(count))
            EXPECT_NEAR(std::stod(written.run(reader + " 2>/dev/null | pamsumm -mean -brief")), mean, 3)
                << content << " " << reader;
    }
}

TEST_F(PDFOutputPaint, aMaskedBrushMasksByItsLevelsInAnySpaceOfTheFile) {
    const auto gray = IDOMColorSpaceDeviceGray::create(factory);
    // Index 0 stands for the level 102, while the index itself would be taken for 0. So the sample
    // of the second image must go through the palette before it can serve as a level.
    const auto palette = IDOMColorSpaceIndexed::createFromTable(factory, gray, {102, 0});
    const auto fill = [&](IDOMGroup& page) {
        double x = 0;
        // The first pair is spelled out so that both spaces are held by a pointer to their common
        // base.
        for (const auto& [space, sample] : {std::pair<shared_ptr<IDOMColorSpace>, uint8_t>{gray, 102}, {palette, 0}}) {
            shared_ptr<IImageFrameWriter> writer;
            const auto levels = IDOMRawImage::create(factory, writer, space, 1, 1, 8, 96, 96);
            writer->writeScanLine(&sample, 1);
            writer->flush();
            // The marks cover columns 0 and 1 and columns 4 and 5, with as much white after each
            // of them.
            const Rect place{x, 0, 2, 2};
            const auto black = IDOMSolidColorBrush::create(factory, rgb(0, 0, 0));
            const auto path = box(place, black);
            path->setOpacityMask(IDOMMaskedBrush::create(factory, levels, black, emptyRect, place));
            page.appendChild(path);
            x += 4;
        }
    };
    // In the second run the preset comes first, so that the target space is set on top of what it
    // chose.
    for (const Settings& settings : {Settings{}, Settings{{"preset", "PDF/X-4"}, {"targetcolorspace", "DeviceRGB"}}}) {
        const PDFFile written = writeNodes(fill, settings);
        EXPECT_EQ(written.messages, "");
        // The last row has eight pixels of three bytes. The option -v keeps od from replacing
        // equal lines by a star, which couldn't be read as numbers.
        std::istringstream lastRow(written.run("pdftoppm -r 72 \"$F\" | tail -c 24 | od -An -v -tu1"));
        for (int i = 0; i < 24; ++i) {
            int value = 0;
            lastRow >> value;
            // Six bytes are two pixels, so i / 6 counts the pairs of columns, and the even ones
            // have the marks. The level 102 is 0.4 of 255, and black at 0.4 on white leaves 0.6 of
            // 255, which is 153.
            EXPECT_NEAR(value, i / 6 % 2 ? 255 : 153, 1) << i;
        }
    }
}

TEST_F(PDFOutputPaint, picturesWithOneProfileStayApart) {
    const std::string bytes = platform::read_bytes(PROFILES "/srgb.icc");
    const auto profile = IDOMICCProfile::create(
        factory, IInputStream::createFromMemory(factory, bytes.data(), std::ssize(bytes), true, false));
    // Both images are one pixel in size and have the very same profile object, so only their
    // samples tell them apart.
    const PDFFile written = writeNodes([&](IDOMGroup& page) {
        const Rect left{0, 0, 4, 2}, right{4, 0, 4, 2};
        for (const auto& [colour, place] : {std::pair{std::vector<uint8_t>{255, 0, 0}, left}, {{0, 0, 255}, right}}) {
            const auto image = picture(colour, eECNone, place);
            // The profile is set once the picture exists, for picture() makes its images in plain
            // RGB.
            image->setColorProfile(profile);
            page.appendChild(box(place, image));
        }
    });
    EXPECT_EQ(written.picture(), "RRRRBBBB/RRRRBBBB");
}

// Some readers leave gaps between turned tiles, and others lose the stripes of a shading that has several, or all of a
// stretched one. But a mark with few stripes needs no tile, which may be far larger than the mark.
TEST_F(PDFOutputPaint, stripesAreWholeInAllReaders) {
    constexpr int height = 400;
    const struct {
        double repetitions, stretch;
    } cases[] = {{2, 1}, {2, 1e6}, {3, 1}, {8, 1}, {30, 1}, {30, 1e6}, {10'000, 1}};
    // The gradient runs from the origin to (160/n, 320/n) for n repetitions. Along the left edge a
    // height of 400 is then exactly n times its length, as 320 · 400 is 160² + 320². A large
    // stretch makes the stripes all but level and leaves that count as it is.
    for (const auto& [repetitions, stretch] : cases) {
        const PDFFile written = writeNodes(
            [&](IDOMGroup& page) {
                IDOMLinearGradientBrush::Data data;
                data.endPoint = {0.4 * height / repetitions, 0.8 * height / repetitions};
                data.transform = {stretch, 0, 0, 1, 0, 0};
                data.spreadMethod = IDOMGradientBrush::eRepeat;
                // Two stops at 0.5 make a hard edge between black and half gray. The mean of both
                // is a quarter of white, or 64, for any number of repetitions.
                for (const auto& [gray, offset] : {std::pair{0.0F, 0.0}, {0.0F, 0.5}, {0.5F, 0.5}, {0.5F, 1.0}})
                    data.stops.push_back(IDOMGradientStop::create(factory, rgb(gray, gray, gray), offset));
                page.appendChild(box({0, 0, 8, height}, createFromRecord<IDOMLinearGradientBrush>(
                                                            factory, classid::CDOMLinearGradientBrush, data)));
            },
            {}, height);
        SCOPED_TRACE(std::to_string(repetitions) + " stretched by " + std::to_string(stretch));
        expectMeanGray(written, 64);
        // Two repetitions can be written as a single shading, so there must be no tiling pattern.
        if (repetitions == 2 && stretch == 1)
            EXPECT_EQ(countOf(written.text(), "/PatternType 1"), 0);
    }
}

// The gradient is black where it begins, and white where the clip ends, within a pixel.
TEST_F(PDFOutputPaint, clippedStripesDoNotBeginAgainAtTheirEdge) {
    constexpr int height = 75;
    const PDFFile written = writeNodes(
        [&](IDOMGroup& page) {
            // The gradient is as long as the page is high and turns white at a fifth. The clip
            // ends at 37.65 of 75, a little past the middle, where it has long been white.
            IDOMLinearGradientBrush::Data data;
            data.endPoint = {0, height};
            data.spreadMethod = IDOMGradientBrush::eRepeat;
            for (const auto& [gray, offset] : {std::pair{0.0F, 0.0}, {0.0F, 0.2}, {1.0F, 0.2}, {1.0F, 1.0}})
                data.stops.push_back(IDOMGradientStop::create(factory, rgb(gray, gray, gray), offset));
            page.setClip(IDOMPathGeometry::createFromRect(factory, {0, 0, 8, 37.65}));
            page.appendChild(box({0, 0, 8, height}, createFromRecord<IDOMLinearGradientBrush>(
                                                        factory, classid::CDOMLinearGradientBrush, data)));
        },
        {}, height);
    // At 144 dpi the clip ends at pixel 75.3. The rows 72 to 77 lie around that edge, with white
    // stripes above and white paper below, so any black in them would be a stripe that began
    // again.
    expectMeanGray(written, 255, 144, "pamcut -top 72 -height 6");
}

// The raster is 2 inches wide. It is painted in a shade with 28 black pixels of 64, between which the page shows.
TEST_F(PDFOutputPaint, shadedRastersKeepTheirToneInAllReaders) {
    // The raster has 75 dots to the inch, so 150 rows are 2 inches high, and 19 bytes are 152
    // dots.
    std::string job = "\x1b*p300x300Y\x1b*c50G\x1b*v2T\x1b*l240O\x1b*t75R\x1b*r1A";
    // The number in the command must match the bytes that follow, or the rest would be read as
    // commands.
    for (int row = 0; row < 150; ++row)
        job += "\x1b*b19W" + std::string(19, '\xff');
    const PDFFile written = write(openFile(job + "\x1b*rC", eFormatPCL5));
    // The part that is measured lies inside the raster, away from its edges. 36 of 64 pixels show
    // white paper, which makes a level of 143.
    expectMeanGray(written, 255 * 36 / 64, 60, "pamcut -left 90 -top 110 -width 60 -height 60");
}

// The pattern is a board of black and clear squares, which are a fifth of the reader's pixels wide.
TEST_F(PDFOutputPaint, fineColorPatternsKeepTheirToneWhenShownSmaller) {
    using namespace std::string_literals;
    // Eight bytes stand before the squares. The suffix is needed because the string has zeros
    // within, at which a plain literal would end.
    std::string board = "\1\0\10\0\0\10\0\10"s;
    for (int i = 0; i < 64; ++i)
        board += char((i / 8 + i) % 2);
    // The length of 72 in the command counts the eight bytes in front and the 64 squares.
    const std::string job =
        "\x1b*v6W\0\1\1\10\10\10\x1b*c1G\x1b*c72W"s + board + "\x1b*p300x300Y\x1b*v4T\x1b*c600a600b5P";
    const PDFFile written = write(openFile(job, eFormatPCL5));
    // Half of the squares are clear, so an area of the pattern has to show half of the white. A
    // reader that picks single squares for its pixels would get another mean.
    for (const std::string reader :
         {"pdftoppm -r 60 -gray $F", "pdftocairo -r 60 -gray -png -singlefile $F - | pngtopnm"})
        EXPECT_NEAR(
            std::stod(written.run(reader + " | pamcut -left 90 -top 110 -width 60 -height 60 | pamsumm -mean -brief")),
            128, 3)
            << reader;
}

// Some readers draw no function-based shading without a matrix, and no rings where only one end goes on.
TEST_F(PDFOutputPaint, shadingsShowInAllReaders) {
    // The rings shrink from a radius of 1 around the middle of the unit square to nothing. The
    // corners are 0.71 away from the middle, so the square is covered whichever end goes on.
    const std::string rings = "/ShadingType 3 /Coords [0.5 0.5 1 0.5 0.5 0] /Function "
                              "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [0.5] /C1 [0.5] >> /Extend ";
    // All three shadings have a constant gray of 0.5, so the mean tells whether the shading was
    // drawn at all.
    for (const std::string& shading :
         {std::string("/ShadingType 1 /Function 5 0 R"), rings + "[true false]", rings + "[false true]"}) {
        SCOPED_TRACE(shading);
        // The matrix stretches the unit square, in which the shadings are defined, over the page.
        expectMeanGray(write(open({"8 0 0 2 0 0 cm /S sh",
                                   "/Shading << /S << /ColorSpace /DeviceGray " + shading + " >> >>",
                                   {stream("/FunctionType 4 /Domain [0 1 0 1] /Range [0 1]", "{ pop pop 0.5 }")}})),
                       128);
    }
}

// Strict readers leave the shading out if its domain ends a digit beyond the function's.
TEST_F(PDFOutputPaint, aShadingAndItsFunctionHaveTheSameDomain) {
    // This end has more digits than are written. The shading and the function go through the same
    // rounding only if both are written the same way.
    const std::string domain = "/Domain [-90 59.798454 0 1]";
    const std::string text =
        write(open({"/S sh",
                    "/Shading << /S << /ShadingType 1 /ColorSpace /DeviceGray /Function 5 0 R " + domain + " >> >>",
                    {stream("/FunctionType 4 /Range [0 1] " + domain, "{ pop pop 0.5 }")}}))
            .text();
    // Once in the shading and once in its function. The space after the number makes sure that no
    // further digit follows.
    EXPECT_EQ(countOf(text, "59.79845 "), 2) << text;
}

// Some readers mix the outermost colours of a shading that begins with them, and fill all of the surroundings so.
TEST_F(PDFOutputPaint, theColourAroundARadialGradientIsTheSameInAllReaders) {
    constexpr int height = 400;
    const PDFFile written = writeNodes(
        [&](IDOMGroup& page) {
            IDOMRadialGradientBrush::Data data;
            // The circle has a radius of 100 in the middle of a page that is 400 high and 8 wide,
            // so it covers about half of it.
            data.center = data.gradientOrigin = {4, height / 2};
            data.radiusX = data.radiusY = height / 4;
            // There are two stops at the end: the gray belongs to the edge of the circle and the
            // white to all that lies outside. Half the page at 127 and half at 255 give a mean of
            // 191.
            for (const auto& [gray, offset] : {std::pair{0.5F, 0.0}, {0.5F, 1.0}, {1.0F, 1.0}})
                data.stops.push_back(IDOMGradientStop::create(factory, rgb(gray, gray, gray), offset));
            page.appendChild(box({0, 0, 8, height}, createFromRecord<IDOMRadialGradientBrush>(
                                                        factory, classid::CDOMRadialGradientBrush, data)));
        },
        {}, height);
    expectMeanGray(written, 191);
}

// Some readers paint an opaque line with the opacity of the fill that shares its operator.
TEST_F(PDFOutputPaint, anOpaqueLineAroundATranslucentFillIsOpaqueInAllReaders) {
    const auto black = rgb(0, 0, 0);
    const PDFFile written = writeNodes([&](IDOMGroup& page) {
        // The colour is black for the fill and the line, which differ only in opacity. The line is
        // 2 wide, half of it inside, so on a page that is 2 high it covers the whole fill, and
        // nothing lighter than black may be left.
        const auto path = box({0, 0, 8, 2}, IDOMSolidColorBrush::create(factory, black, 0.5));
        path->setStroke(IDOMSolidColorBrush::create(factory, black));
        path->setStrokeThickness(2);
        page.appendChild(path);
    });
    expectMeanGray(written, 0);
}

// Some readers forget a soft mask over lines and tiles, apply an opacity twice beside it, or let what a translucent
// tile hides show through.
TEST_F(PDFOutputPaint, maskedAndTranslucentMarksAreEquallyDarkInAllReaders) {
    // The path is put on the page directly, without the scaling group of writeNodes(). The page is
    // 10.67 by 2.67 of these units, so the area covers all of it.
    const Rect all{0, 0, 11, 3}; // in units of 1/96 inch
    const auto flat = [&](float level, float opacity = 1) {
        return IDOMSolidColorBrush::create(factory, rgb(level, level, level), opacity);
    };
    // The cell is white with black on top. Opacity must apply to the finished cell, where the
    // white is hidden; if each mark got it by itself, the white would lighten the result.
    const auto cell = IDOMGroup::create(factory);
    cell->appendChild(box(all, flat(1)));
    cell->appendChild(box(all, flat(0)));
    const auto tiles = IDOMVisualBrush::create(factory, cell, {0, 0, 1, 1}, {0, 0, 1, 1}, Matrix(), 1, eTileTile);
    shared_ptr<IImageFrameWriter> writer;
    const auto level =
        IDOMRawImage::create(factory, writer, IDOMColorSpaceDeviceGray::create(factory), 1, 1, 8, 96, 96);
    const uint8_t half = 128;
    writer->writeScanLine(&half, 1);
    writer->flush();
    // A black whose opacity is the level of a one-pixel image, 128 of 255.
    const auto levels = IDOMMaskedBrush::create(factory, level, flat(0), emptyRect, all);
    // One half alone leaves 128. Two halves, as of a mask and an opacity, multiply to a quarter of
    // black and leave 191. Applied twice, an opacity would give 223.
    const struct {
        const char* name;
        shared_ptr<IDOMBrush> fill, stroke, mask;
        float opacity;
        double level;
    } cases[] = {
        {"masked line", nullptr, flat(0), flat(0, 0.5), 1, 128},
        {"masked tiles", tiles, nullptr, flat(0, 0.5), 1, 128},
        {"translucent masked mark", flat(0), nullptr, flat(0, 0.5), 0.5, 191},
        {"masked mark of a translucent colour", flat(0, 0.5), nullptr, flat(0, 0.5), 1, 191},
        {"translucent tiles", tiles, nullptr, nullptr, 0.5, 128},
        {"translucent mark behind the levels of an image", flat(0), nullptr, levels, 0.5, 191},
        {"translucent levels of an image", levels, nullptr, nullptr, 0.5, 191},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto path = box(all, c.fill);
        path->setStroke(c.stroke);
        // The line has 2 units on the inner side of each edge, and the area is 3 high, so a line
        // without a fill covers everything. Paths without a stroke ignore this.
        path->setStrokeThickness(4);
        path->setOpacityMask(c.mask);
        path->setOpacity(c.opacity);
        // The page blends in RGB, so that the levels don't depend on a conversion to inks.
        const auto assembly = open({.pageEntries = "/Group << /S /Transparency /CS /DeviceRGB >>"});
        assembly->getDocument(0)->getPage(0)->editContent()->appendChild(path);
        expectMeanGray(write(assembly), c.level);
    }
}

// As a fill, the thin outline of a hair or leaf would look heavier than others.
TEST_F(PDFOutputPaint, theOutlineOfAHairStaysALine) {
    const auto hair = IDOMPathNode::createStroked(
        factory, IDOMPathGeometry::createFromAbbreviatedString(factory, "M0,1 C0,1 4,1 8,1 C8,1 4,1.2 0,1 Z"),
        IDOMSolidColorBrush::create(factory, rgb(0, 0, 0)));
    hair->setStrokeThickness(0.1);
    // Both curves begin with a control point at their start, for which PDF has the short operator
    // "v". The "s" closes and strokes the path, so an outline that was turned into a fill would
    // not match.
    EXPECT_EQ(countOf(writeNodes([&](IDOMGroup& page) { page.appendChild(hair); }).text(), " v s "), 1);
}

TEST_F(PDFOutputPaint, linesWithTwoKindsOfCapsStayLines) {
    const auto line =
        IDOMPathNode::createStroked(factory, IDOMPathGeometry::createFromAbbreviatedString(factory, "M2,1 L6,1"),
                                    IDOMSolidColorBrush::create(factory, rgb(1, 0, 0)));
    line->setStrokeThickness(2);
    // A square cap adds half of the thickness, so the line begins at 1 instead of 2. The other end
    // stays flat at 6, which makes columns 1 to 5 red.
    line->setStrokeStartLineCap(eCapSquare);
    const PDFFile written = writeNodes([&](IDOMGroup& page) { page.appendChild(line); });
    EXPECT_EQ(countOf(written.text(), " l S "), 1);
    EXPECT_EQ(written.picture(), ".RRRRR../.RRRRR..");
}

TEST_F(PDFOutputPaint, linesWithGapsStayLines) {
    // The second value tells whether a segment is stroked. The line runs from 1 to 2, jumps to 4
    // without a mark and goes on to 7, which makes column 1 and columns 4 to 6 red.
    const auto gap = IDOMPolyLineSegment::create(factory, false, {{4, 1}}),
               rest = IDOMPolyLineSegment::create(factory, true, {{7, 1}}),
               first = IDOMPolyLineSegment::create(factory, true, {{2, 1}});
    const auto line = IDOMPathNode::createStroked(
        factory,
        IDOMPathGeometry::create(factory, {IDOMPathFigure::create(factory, {1, 1}, false, false, {first, gap, rest})}),
        IDOMSolidColorBrush::create(factory, rgb(1, 0, 0)));
    line->setStrokeThickness(2);
    const PDFFile written = writeNodes([&](IDOMGroup& page) { page.appendChild(line); });
    // Both pieces have to share a single stroke operator.
    EXPECT_EQ(countOf(written.text(), " l S "), 1);
    EXPECT_EQ(written.picture(), ".R..RRR./.R..RRR.");
}

// The outlines of a hundred thousand curves at once would take gigabytes.
TEST_F(PDFOutputPaint, longLinesAreOutlinedInPartsUnlessTheseWouldShowThroughEachOther) {
    std::string figures;
    // All figures but the last lie on each other. The last is placed apart, so that the picture
    // shows whether the final part was written as well.
    for (int i = 0; i < 2000; ++i)
        figures += i == 1999 ? "M5,1 L7,1" : "M1,1 L3,1 ";
    // Within this test the name stands for the lambda, which hides the method of the fixture. It
    // makes a new line for each opacity.
    const auto write = [&](float opacity) {
        const auto line = IDOMPathNode::createStroked(
            factory, IDOMPathGeometry::createFromAbbreviatedString(factory, figures.c_str()),
            IDOMSolidColorBrush::create(factory, rgb(1, 0, 0)));
        line->setStrokeThickness(2);
        // A dash is longer than any of the figures, so no gap appears and the picture stays that
        // of whole lines.
        line->setStrokeDashArray({9, 1});
        line->setStrokeDashCap(eCapRound);
        line->setOpacity(opacity);
        return writeNodes([&](IDOMGroup& page) { page.appendChild(line); });
    };
    const PDFFile opaque = write(1), translucent = write(0.5);
    // The opaque line takes one fill more, as it is split. Where translucent parts overlap, the
    // colour would be applied twice, so that line must stay in one piece.
    EXPECT_EQ(countOf(opaque.text(), " f ") - countOf(translucent.text(), " f "), 1);
    EXPECT_EQ(opaque.picture(), ".RR..RR./.RR..RR.");
}

// Ghostscript 10.0 applies the soft mask before to a mark whose own mask contains groups.
TEST_F(PDFOutputPaint, allMarksBehindTranslucentTilesShow) {
    const Rect tile{0, 0, 4, 2}; // half the page
    const auto black = IDOMSolidColorBrush::create(factory, rgb(0, 0, 0));
    const auto cell = IDOMGroup::create(factory);
    cell->appendChild(box(tile, black));
    const PDFFile written = writeNodes([&](IDOMGroup& page) {
        // The two marks cover one half each and have masks of their own, made from the same cell.
        // If the first mask also applied to the second mark, the right half would stay white.
        for (const Rect& half : {tile, Rect{4, 0, 4, 2}}) {
            const auto path = box(half, black);
            path->setOpacityMask(IDOMVisualBrush::create(factory, cell, tile, tile, Matrix(), 0.5, eTileTile));
            page.appendChild(path);
        }
    });
    expectMeanGray(written, 128);
}

// Word processors place pictures as tiles that just fill their shape. Small parts of a picture are no such tiles.
TEST_F(PDFOutputPaint, aSingleTileIsAnImage) {
    // The tile is 4 wide. A shape of 1 shows a part of it and one of 4.5 needs a second tile, so
    // both stay patterns. Only the shape of exactly 4 becomes an image.
    for (const double width : {1.0, 4.0, 4.5}) {
        const auto image = picture({255, 0, 0}, eECNone, {0, 0, 4, 2});
        image->setTileMode(eTileTile);
        const PDFFile written = writeNodes([&](IDOMGroup& page) { page.appendChild(box({0, 0, width, 2}, image)); });
        EXPECT_EQ(countOf(written.text(), "/PatternType"), width == 4 ? 0 : 1) << width;
        EXPECT_EQ(written.picture().substr(0, 4), width < 4 ? "R..." : "RRRR") << width;
    }
}

// Many readers paint a shading's background first, each with the mark's opacity.
TEST_F(PDFOutputPaint, aBackgroundIsHiddenBehindATranslucentShading) {
    const std::string pattern = "<< /PatternType 2 /Shading << /ShadingType 2 /ColorSpace /DeviceGray /Background [0] "
                                "/Coords [0 0 8 0] /Extend [true true] /Function "
                                "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [0.5] /C1 [0.5] >> >> >>";
    const std::string resources = "/ExtGState << /A << /ca 0.5 /CA 0.5 >> >> /Pattern << /P " + pattern + " >>";
    // The gray 0.5 at an opacity of one half gives 191 on white. If the black background were
    // painted first with the same opacity, the page would go to 127 and stay there, as the shading
    // on top is just as gray.
    expectMeanGray(write(open({"/A gs /Pattern cs /P scn 0 0 8 2 re f", resources})), 191);
    const PDFFile outlined = write(open({"/A gs 0 g /Pattern CS /P SCN 0.1 w 0 0 8 2 re B", resources}));
    // The fill is black at one half, so 127. The part that is cut out lies inside the thin
    // outline, so this checks that the shading of the line leaves the fill as it is.
    expectMeanGray(outlined, 127, 360, "pamcut 10 3 20 4");
}

// Widespread readers get the shades of a soft mask wrong where its shading has a background.
TEST_F(PDFOutputPaint, aRadialGradientNeedsNoBackgroundAroundItsOrigin) {
    // The circle reaches from 1 to 7. The first origin is its centre, and the second lies outside
    // of it.
    for (const double origin : {4.0, 9.0}) {
        const PDFFile written = writeNodes([&](IDOMGroup& page) {
            IDOMRadialGradientBrush::Data data;
            data.center = {4, 1};
            data.gradientOrigin = {origin, 1};
            data.radiusX = data.radiusY = 3;
            for (const float offset : {0.0F, 1.0F}) {
                const auto color = rgb(1, 0, 0);
                // The colour is opaque at the origin and fades to nothing at the edge, so the
                // gradient needs a soft mask with a shading of its own beside the one for the
                // colour.
                color->setAlpha(1 - offset);
                data.stops.push_back(IDOMGradientStop::create(factory, color, offset));
            }
            const auto brush = dynamicCast<IDOMBrush>(factory->createObject(classid::CDOMRadialGradientBrush));
            brush->init(&data);
            page.appendChild(box({0, 0, 8, 2}, brush));
        });
        const bool isAround = origin == 4;
        // Both shadings are treated alike, hence 2 or 0. With the origin inside, extending the
        // shading covers the surroundings. Otherwise a background has to do it.
        EXPECT_EQ(countOf(written.text(), "/Background"), isAround ? 0 : 2) << origin;
        EXPECT_EQ(countOf(written.text(), "/Extend [ true true ]"), isAround ? 2 : 0) << origin;
    }
}

TEST_F(PDFOutputPaint, aRadialGradientOfTooManyStopsIsRendered) {
    const struct {
        int stops;
        const char *compression, *filter;
    } cases[] = {
        {100, "rle", "/RunLengthDecode"},
        {101, "rle", "/RunLengthDecode"},
        {101, "ccitt", "/FlateDecode"}, // for CCITT knows no colours
    };
    // A hundred stops still make a shading, and one more makes a picture. The third case asks for
    // a compression that can't hold the picture, so another one has to be taken.
    for (const auto& [stops, compression, filter] : cases) {
        const PDFFile written = writeNodes(
            [&, count = stops](IDOMGroup& page) {
                IDOMRadialGradientBrush::Data data;
                data.radiusX = data.radiusY = 8;
                // The blue part changes from stop to stop but stays below 0.1. So no stop can be
                // left out as a repetition, and yet the page counts as red everywhere.
                for (int i = 0; i < count; ++i)
                    data.stops.push_back(
                        IDOMGradientStop::create(factory, rgb(1, 0, float(i % 20) / 200), i / (count - 1.0)));
                const auto brush = dynamicCast<IDOMBrush>(factory->createObject(classid::CDOMRadialGradientBrush));
                brush->init(&data);
                page.appendChild(box({0, 0, 8, 2}, brush));
            },
            {{"renderedimagecompression", compression}, {"compresspages", "false"}, {"compressobjects", "false"}});
        EXPECT_EQ(written.picture(), "RRRRRRRR/RRRRRRRR");
        // The comparison gives 1 for the case with a shading and 0 for the others, which is the
        // count that is expected.
        EXPECT_EQ(countOf(written.text(), "/ShadingType 3"), stops == 100);
        // qpdf unpacks the structure of the file but leaves the streams as they are, so the
        // filter's name is still there. Pages and objects are written without compression, so that
        // only the picture can have it.
        EXPECT_EQ(countOf(written.run("qpdf --qdf --stream-data=preserve $F -"), filter), stops != 100);
    }
}

TEST_F(PDFOutputPaint, pathsThatAreResourcesShareAFormWhereTheyLookAlike) {
    const PDFFile written = writeNodes([this](IDOMGroup& page) {
        // The first three paths differ only in their place, which the matrix tells, and can share
        // a form. The last one also overprints, so it looks the same here but needs a form of its
        // own.
        for (int i = 0; i < 4; ++i) {
            const auto path = box({0, 0, 1, 2}, IDOMSolidColorBrush::create(factory, rgb(1, 0, 0)));
            path->setRenderTransform({1, 0, 0, 1, 2.0 * i, 0});
            path->setProperty("ResourcedGeometry", PValue(true));
            path->setFillOverprint(i == 3);
            page.appendChild(path);
        }
    });
    EXPECT_EQ(written.picture(), "R.R.R.R./R.R.R.R.");
    EXPECT_EQ(countOf(written.text(), "/Subtype /Form"), 2);
}

// Readers tend to paint the pattern of a stroke with the alpha of fills.
TEST_F(PDFOutputPaint, aStrokedPatternIsOpaqueBehindATranslucentFill) {
    const Rect right{4, 0, 4, 2};
    const PDFFile written = writeNodes([&](IDOMGroup& page) {
        page.appendChild(box({0, 0, 4, 2}, IDOMSolidColorBrush::create(factory, rgb(0, 0, 0))));
        const auto veil = box({0, 0, 4, 2}, IDOMSolidColorBrush::create(factory, rgb(1, 1, 1)));
        // This nearly clear veil comes right before the stroke. If its opacity were still in force
        // for the pattern, the red would hardly show.
        veil->setOpacity(0.1F);
        page.appendChild(veil);
        // The frame runs through the middle of its line, which is 1 wide, so it reaches from 4 to
        // 8 and from 0 to 2 and fills the right half without a gap.
        const auto frame = box({4.5, 0.5, 3, 1}, nullptr);
        frame->setStroke(picture({255, 0, 0}, eECNone, right));
        frame->setStrokeThickness(1);
        page.appendChild(frame);
    });
    EXPECT_EQ(written.picture().substr(4, 4), "RRRR");
}

// Some readers forget the opacity of a mark when the tiles that paint it have one of their own.
TEST_F(PDFOutputPaint, translucentTilesAreEquallyLightInAllReaders) {
    // The pattern is used at one half, and its cell paints at one half, too. Black at a quarter
    // leaves 191 of white; if one of them were forgotten, it would be 127.
    const PDFFile written =
        write(open({"/A gs /Pattern cs /P scn 0 0 8 2 re f",
                    "/ExtGState << /A << /ca .5 >> >> /Pattern << /P 5 0 R >>",
                    {stream("/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 4 2] /XStep 4 /YStep 2 /Resources << "
                            "/ExtGState << /A << /ca .5 >> >> >>",
                            "/A gs 0 0 4 2 re f")}}));
    for (const char* reader : {"mutool draw -q -r 72 -F pgm -o -", "gs -q -r72 -sDEVICE=pgmraw -o -"}) {
        // The last byte of the picture is its last pixel, which is enough, as the tiles cover the
        // page evenly.
        const int gray = std::stoi(written.run(reader + std::string(" $F 2>&1 | tail -c 1 | od -An -tu1")));
        EXPECT_NEAR(gray, 191, 2) << reader;
    }
}

// Plots have thousands of markers. Some readers forget the blend modes and soft masks of marks in groups.
TEST_F(PDFOutputPaint, oneOperatorFillsAndStrokesATranslucentPathAsBefore) {
    // The state is that of the path's graphics state, the paint is its operator with what must be
    // set before it, and the last field tells whether that one operator may stay.
    const struct {
        const char *state, *paint;
        bool isOneOperator;
    } cases[] = {
        {"/ca .5 /CA .5 /SA true", "B", true},
        {"/BM /Multiply", "B*", true},
        {"/BM /Multiply /ca .5 /CA .25", "B", true},
        {"/SMask << /S /Luminosity /G 5 0 R >>", "B", true},
        // Readers disagree about these.
        {"/ca .5 /CA .25", "B", false},
        {"/ca .5 /CA .5 /OP true", "B", false},
        {"/ca .5 /CA .5", "/Pattern CS /P SCN B", false},
    };
    // The dictionary is left open here and closed together with the pattern around it in the
    // resources.
    const std::string shading = "<< /ShadingType 2 /ColorSpace /DeviceGray /Coords [0 0 8 0] /Function " + grayRamp;
    for (const auto& [state, paint, isOneOperator] : cases) {
        const std::string resources = CEDLString("/ExtGState << /A << ") + state +
                                      " >> >> /Pattern << /P << /PatternType 2 /Shading " + shading + " >> >> >> ";
        const std::string mark = CEDLString("/A gs 0 1 0 rg 1 0 0 RG .3 0 0 .3 .1 .1 cm 2.2 w 3 2 19 3 re ") + paint;
        // The same mark is painted straight on the page and through a form, since some readers
        // treat marks in groups differently.
        for (const bool isForm : {false, true}) {
            SCOPED_TRACE(mark + (isForm ? " in a form, " : ", ") + state);
            // A blue strip lies under the lower half of the page, so that blending and opacity
            // have something to act on. The form and the page have the same resources.
            const CSource source{"0 0 1 rg 0 0 8 1 re f " + (isForm ? "/F Do" : mark),
                                 resources + "/XObject << /F 6 0 R >>",
                                 {form("/Group << /S /Transparency /CS /DeviceGray >>", ".5 g 0 0 8 2 re f"),
                                  form("/Resources << " + resources + " >>", mark)}};
            const PDFFile written = write(open(source));
            // Where one operator won't do, the fill and the line go into a knockout group, so
            // there must be exactly one such group or none.
            EXPECT_EQ(countOf(written.text(), "/K true"), !isOneOperator);
            // The other cases aren't compared by pixels, as there is no drawing of the source that
            // all readers would agree on.
            if (isOneOperator) {
                EXPECT_EQ(countOf(written.text(), std::string(" ") + paint + " "), 1);
                EXPECT_EQ(pixelsOf(written), pixelsOf(PDFFile(source.bytes())));
            }
        }
    }
}

// Some readers draw the later parts of a knockout group too light.
TEST_F(PDFOutputPaint, onlyLettersThatMeetAreAKnockoutGroup) {
    // A letter is a square of 2 points at this size. With a spacing of -1 the next one begins
    // after 1 point and overlaps it by half. With 0 the squares only touch and need no group.
    for (const bool meet : {false, true}) {
        const PDFFile written = write(open(
            {CEDLString("/A gs BT /F 2 Tf ") + (meet ? "-1" : "0") + " Tc (aaa) Tj ET",
             "/ExtGState << /A << /ca .5 >> >> /Font << /F 5 0 R >>",
             {"<< /Subtype /Type3 /FontBBox [0 0 1 1] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 /LastChar 97 /Widths "
              "[1] /Encoding << /Differences [97 /a] >> /CharProcs << /a 6 0 R >> /Resources << >> >>",
              stream("", "1 0 d0 1 0 0 rg 0 0 1 1 re f")}}));
        EXPECT_EQ(countOf(written.text(), "/K true"), meet);
    }
}

TEST_F(PDFOutputPaint, longRunsOfAnArchiveAreSplitIntoForms) {
    const auto fill = [this](IDOMGroup& page) {
        // The same brush serves all 3000 boxes, so the page's content is long though the file has
        // just one picture.
        const auto red = picture({255, 0, 0}, eECNone, {0, 0, 4, 2});
        for (int i = 0; i < 3000; ++i)
            page.appendChild(box({0, 0, 4, 2}, red));
    };
    // Without the preset the run stays in the content of the page.
    EXPECT_EQ(countOf(writeNodes(fill).content(), "/Fm"), 0);
    const PDFFile archive = writeNodes(fill, {{"preset", "PDF/A-1b"}}, 3); // the least that it allows
    ASSERT_EQ(archive.messages, "");
    // The archive's content calls two forms instead of holding all the marks itself.
    EXPECT_EQ(countOf(archive.content(), "/Fm"), 2);
    EXPECT_EQ(archive.picture().substr(0, 4), "RRRR");
}

} // namespace
