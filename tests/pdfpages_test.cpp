// PDF pages from the file through the page model to pixels: features that meet, sloppy content, and what is told of
// damage. Each page is a row of eight cells, and each cell becomes the letter of its colour.
#include "pdftext.h"
#include "psinstance.h"

#include "common/libcmm/colormanager.h"
#include "common/libpack/imagecodec.h"
#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "controller/losses.h"
#include "controller/testerrors.h"
#include "dom/paint/domcolorspace.h"
#include "dom/nodes/dompage.h"
#include "dom/resources/domiccprofile.h"
#include "dom/resources/domimage.h"
#include "drunvexa/assembly.h"
#include "drunvexa/document.h"
#include "drunvexa/drunrender.h"
#include "drunvexa/input.h"
#include "drunvexa/page.h"
#include "drunvexa/pdfin/pdfinput.h"
#include "platform/testhost.h"
#include "rip/fonts/bytes.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <numeric>
#include <set>

using namespace DIZ;
using namespace DrunVexa;

namespace {

using Objects = std::vector<std::string>;

// One row of a table of pages. check() builds a page from content and objects and compares its
// eight letters with cells. A loss is compared as a prefix of all that was told, so further lines
// may follow the expected one, while an empty loss demands that nothing at all was told.
struct Case {
    const char* what;
    std::string content;
    Objects objects; // numbered from 6; each is /A, /B ... in every category of the resources
    std::string cells;
    std::string loss = {}; // how the line that is told begins; empty: none is
};

// Names the palette entry that lies within the tolerance in all three channels. Two entries differ
// by at least 127 in some channel and the tolerance reaches 55 to either side, so no colour can
// match two of them and the order of the palette doesn't matter.
char letterOf(int red, int green, int blue) {
    constexpr struct {
        char letter;
        int red, green, blue;
    } palette[] = {{'.', 255, 255, 255}, {'K', 0, 0, 0},       {'R', 255, 0, 0},
                   {'G', 0, 255, 0},     {'B', 0, 0, 255},     {'C', 0, 255, 255},
                   {'Y', 255, 255, 0},   {'k', 128, 128, 128}, {'r', 255, 128, 128}};
    // Wide enough for rounding and for conversions between colour spaces, yet narrow enough to
    // tell a colour that was laid on twice. Black at half opacity gives about 128, which is k. A
    // second layer gives about 64, which is 64 away from both k and K and so fits neither.
    constexpr int near = 56;
    for (const auto& c : palette)
        if (std::abs(red - c.red) < near && std::abs(green - c.green) < near && std::abs(blue - c.blue) < near)
            return c.letter;
    // Tests expect this letter, too, where a tone between the named ones is right, such as the
    // overlap of two translucent glyphs.
    return '?';
}

// PROFILES has to be a string literal that the build defines, since it is joined with the slash at
// compile time. The name is that of a file in the folder.
std::string readProfile(const std::string& name) { return platform::read_bytes(PROFILES "/" + name); }

// The fixture of all tests here. A page can take two roads: render() and renderInks() go through
// the page model to buffers in memory, and renderDirectly() sends the same PDF text as a job to a
// PostScript instance and reads the file it makes. Googletest builds a new fixture for each test,
// so a password, a font replacement or another renderer set on these members ends with the test
// that set it.
class PdfPages : public testing::Test {
protected:
    // It has to stay the first member, because members are initialised in the order of their
    // declaration and the renderer and the input are made from it.
    shared_ptr<IDrunVexa> root = IDrunVexa::create();
    shared_ptr<IDrunRenderer> renderer = IDrunRenderer::create(root);
    shared_ptr<IPDFInput> input = dynamicCast<IPDFInput>(IInput::create(root, eFormatPDF));
    // open() stores the assembly here, so that it stays alive while a test works with the document
    // and the pages it got from it. The next call of open() replaces it.
    shared_ptr<IDocumentAssembly> assembly;
    // The losses of the last render() that returned, each with a line end. renderInks(),
    // renderDirectly() and a render() that throws leave the older text in place, so a test must
    // read this right after the rendering it asks about.
    std::string told;

    // Builds the objects of a file with one page. Five fixed ones come first, and index 0 is
    // object 1: catalog, page tree, page, content and resources. The caller's own begin at object
    // 6. Tests rely on these places when they patch the result, such as objects[0] for the
    // catalog, objects[1] for the page tree and objects[4] for the resources. Text given as page
    // goes into the page dictionary itself.
    static Objects onePage(const std::string& content, const Objects& objects, const std::string& page = "") {
        std::string names;
        // The first object is /A with number 6, the second /B with number 7. Inserting an object
        // in the middle of a list therefore shifts both the letters and the numbers of those
        // behind it, which other objects may refer to.
        for (size_t i = 0; i < objects.size(); ++i)
            names += std::string("/") + char('A' + i) + " " + std::to_string(6 + i) + " 0 R ";
        std::string resources;
        // The same names stand in all five categories. So /A can follow Do, gs, scn, sh or Tf, and
        // only the operator decides in which category it is looked up. Entries of the wrong kind
        // do no harm as long as the content doesn't use them that way.
        for (const char* category : {"XObject", "Pattern", "Shading", "ExtGState", "Font"})
            resources += std::string("/") + category + " << " + names + ">> ";
        // The colour spaces are there for all tests. /Inks takes object 6 as its tint transform,
        // so a page that uses it must have a function as its first object. /Blue paints red and
        // /Sky paints cyan, so that a result tells whether the name or the transform was followed.
        // /I is a palette of its own although inline images use that letter for Indexed. Tests
        // find /Sky and /Index in this text and change them.
        Objects all = {
            "<< /Type /Catalog /Pages 2 0 R >>", "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 80 10] >>",
            "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources 5 0 R " + page + " >>", stream("", content),
            "<< " + resources + " /ColorSpace << /Index [/Indexed /DeviceRGB 1 <FF0000 0000FF>] " +
                "/Tinted [/Pattern [/Indexed /DeviceRGB 1 <FF0000 0000FF>]] " +
                "/Inks [/DeviceN [/Ink] /DeviceRGB 6 0 R] " +
                "/Blue [/Separation /Blue /DeviceRGB << /FunctionType 2 /Domain [0 1] /N 1 "
                "/C0 [1 1 1] /C1 [1 0 0] >>] "
                "/Spot [/Separation /Sky /DeviceCMYK << /FunctionType 2 /Domain [0 1] /N 1 " +
                "/C0 [0 0 0 0] /C1 [1 0 0 0] >>] " +
                "/Lab [/Lab << /WhitePoint [0.9642 1 0.8249] /Range [-128 127 -128 127] >>] /I [/Indexed /DeviceRGB 1 "
                "<0000FFFF0000>] " +
                "/Palette [/Indexed [/Lab << /WhitePoint [0.9642 1 0.8249] /Range [-128 127 -128 127] >>] " +
                "1 <8AD1C6 E029D1>] >> >>"};
        // The callers' objects follow the five fixed ones without a gap, which is what makes the
        // first of them number 6.
        all.insert(all.end(), objects.begin(), objects.end());
        return all;
    }

    // Gives the first document of the file. A file that can't be read lets an error pass through
    // to the caller, which some tests expect. The assembly of an earlier call is given up here,
    // even if that call was made in the same test.
    shared_ptr<IDocument> open(const std::string& file) {
        assembly =
            input->open(IInputStream::createFromMemory(root.get(), file.data(), int64_t(file.size()), true, false));
        return assembly->getDocument(0);
    }

    // The page is 80 by 10 points, so a point is four pixels wide and high, which is 288 dpi, and
    // a cell is 40 pixels wide. renderToFile() asks for the same resolution and size, so that the
    // pixels of both roads can be compared one by one.
    static constexpr uint32_t width = 320, height = 40, planeSize = width * height;

    // Red, green and blue, one plane after another.
    std::vector<uint8_t> render(IPage& page, uint32_t scale = 1) {
        // The report collects what is lost while the scope below lives. The scope covers the call
        // of getContent() as well as the rendering, since damage may be noticed in either.
        CLossReport losses;
        const CLossScope scope(&losses);
        CRenderParameters parameters;
        parameters.colorSpace = IDOMColorSpaceDeviceRGB::create(root.get());
        parameters.width = width * scale;
        parameters.height = height * scale;
        // With a scale, both sides grow, so a plane has scale times scale as many pixels. At 10
        // that is 3200 by 400, or 1,280,000 bytes for each of the three planes.
        const size_t size = size_t{planeSize} * scale * scale;
        std::vector<uint8_t> pixels(3 * size);
        std::vector<CFrameBufferInfo> planes(3);
        // All three planes lie in one buffer, the second behind the first. A pixel's green is
        // found planeSize bytes behind its red, and its blue twice as far, which cellsOf() and
        // many tests count on.
        for (size_t i = 0; i < planes.size(); ++i)
            planes[i] = {pixels.data() + i * size, 0, int32_t(parameters.width), 0};
        renderer->renderToFrameBuffers(page.getContent(), parameters, planes);
        // The old text goes only after the rendering has succeeded. A page that throws therefore
        // leaves told as it was.
        told.clear();
        for (const std::string& line : losses.describe())
            told += line + "\n";
        return pixels;
    }
    // Opens the objects as a file with a table and renders its first page at the usual size. It
    // calls open(), so it also replaces the assembly.
    std::vector<uint8_t> render(const Objects& objects) {
        return render(*open(PdfText(objects).withTable())->getPage(0));
    }

    // The page would take years to draw. It fails, and no part of it is taken for the whole.
    void expectTooMuchWork(const Objects& objects, const char* what) {
        // The variable holds only until the end of this function, so the small budget can't reach
        // the renderings that follow in the same test. The page must fail with exactly this error:
        // finishing in part or with another error isn't enough.
        const platform::scoped_environment budget("VEXA_WORK_BUDGET", "200000000");
        EXPECT_EQ(errorOf([&] { render(objects); }), errTooMuchWork) << what;
    }

    // Cyan, magenta, yellow and black, with a pixel for each cell.
    // The parameters may ask for other planes than those of CMYK, but for four of them.
    std::array<std::array<uint8_t, 8>, 4> renderInks(const Objects& objects, CRenderParameters parameters = {}) {
        // A caller that wants other planes sets the colour space beforehand, such as RGB with one
        // retained spot. There must be four planes in all, because four rows are handed over
        // below.
        if (!parameters.colorSpace)
            parameters.colorSpace = IDOMColorSpaceDeviceCMYK::create(root.get());
        // One pixel for each cell of ten points, so an index into a row of the result is the
        // number of the cell. Any sizes that the caller has set are overwritten.
        parameters.width = 8;
        parameters.height = 1;
        // All values begin at zero. In the tests, 255 stands for full ink and 0 for none, and an
        // array with fewer numbers than eight is filled up with zeros when it is compared.
        std::array<std::array<uint8_t, 8>, 4> inks{};
        std::vector<CFrameBufferInfo> planes;
        for (auto& ink : inks)
            planes.push_back({ink.data(), 0, 8, 0});
        renderer->renderToFrameBuffers(open(PdfText(objects).withTable())->getPage(0)->getContent(), parameters,
                                       planes);
        return inks;
    }

    // Offsets into the pixels of such a file have to be counted from here.
    static constexpr size_t header = 48; // of a raw file

    // Prints the PDF as a job and returns the whole file that the device wrote, with its header.
    // The parameters in type are parted by semicolons and may add to the device, such as bands of
    // a given size. The trailer goes into the PDF file, for an /Encrypt or /Info entry.
    static std::string renderToFile(const Objects& objects, const std::string& setup, const std::string& type,
                                    const std::string& trailer = "") {
        PsInstance instance("");
        // An empty job runs first and its output is dropped, so that what the check below finds
        // was said by the real job alone.
        instance.runJob("");
        instance.takeOutput();
        // The order matters: first the device, then the caller's setup, then the PDF. Setup may
        // thus change the page device once more or set user parameters, and both hold when the
        // first page is read. The doubled percent signs give the name that is read back at the
        // end.
        instance.runJob("<< /OutputDevice (" + type +
                        ";dpi=288;width=320p;height=40p;format=vexaraw;filename=%%temp%%page) >> setpagedevice " +
                        setup + jobOfPDF(PdfText(objects).withTable(trailer)));
        // The job has to be silent. An error message of the interpreter would appear here, which
        // tells more than the wrong pixels that come of it.
        EXPECT_EQ(instance.takeOutput(), "");
        return instance.readFile("%temp%page");
    }
    // The engine's own road, without the page model. The planes are as those of `render`.
    static std::vector<uint8_t> renderDirectly(const Objects& objects, const std::string& setup = "",
                                               const std::string& type = "fileband", const std::string& trailer = "") {
        // Eight bits for each of three colours are asked for here, so callers give only the type
        // and options such as bands or colour management. Setup must leave the device with three
        // colours, or the size below doesn't fit.
        const std::string file = renderToFile(objects, setup, type + ";bits=24", trailer);
        std::vector<uint8_t> pixels(3 * planeSize);
        // This check doesn't end the test, so the loop below has its own limit and stays within a
        // file that is too short. What is absent remains zero.
        EXPECT_EQ(file.size(), header + pixels.size());
        // The file has the three colours of a pixel side by side, and they are sorted into planes
        // here. Byte 4 behind the header is the green of pixel 1, so it goes to plane 1, place 1.
        // After this the result can be compared with that of render() as a whole.
        for (size_t i = 0; i < pixels.size() && header + i < file.size(); ++i)
            pixels[i % 3 * planeSize + i / 3] = static_cast<uint8_t>(file[header + i]);
        return pixels;
    }

    // Looks at one pixel in the middle of each cell, so the edges of marks, where rounding may
    // differ, don't count. It fits only pictures of the usual size, since the offsets are those of
    // a row of 320 pixels.
    static std::string cellsOf(const std::vector<uint8_t>& pixels) {
        std::string cells;
        // Row 20 of 40 and column 20 give index 6420, and each further cell is 40 pixels to the
        // right, up to column 300.
        for (uint32_t at = height / 2 * width + 20; cells.size() < 8; at += 40)
            cells += letterOf(pixels[at], pixels[planeSize + at], pixels[2 * planeSize + at]);
        return cells;
    }

    // Renders each row of the table through the page model, and compares the letters and then what
    // was told. The checks don't end the loop, so one run shows all rows that fail, each with its
    // name.
    void check(const std::vector<Case>& cases) {
        for (const Case& c : cases) {
            EXPECT_EQ(cellsOf(render(onePage(c.content, c.objects))), c.cells) << c.what;
            // With an expected loss only the beginning is compared, which lets a row name the kind
            // of damage and leave out the rest of the sentence. The whole text is printed on
            // failure.
            EXPECT_EQ(c.loss.empty() ? told : told.substr(0, c.loss.size()), c.loss) << c.what << ": " << told;
        }
    }
    // Does all that check() does, then draws each page twice more without the page model, once in
    // bands and once as a whole page. Losses are compared only on the first of these roads.
    void checkBothRoads(const std::vector<Case>& cases) {
        check(cases);
        for (const Case& c : cases)
            for (const char* type : {"fileband", "filepage"})
                EXPECT_EQ(cellsOf(renderDirectly(onePage(c.content, c.objects), "", type)), c.cells)
                    << c.what << ", " << type;
    }
};

// Fills `count` cells from the first one on.
std::string cells(int first, int count = 1) {
    // The blanks on both sides let it be joined to other operators without care. cells(3, 2) gives
    // 30 0 20 10 re f, which covers the fourth and fifth cells. A first cell of 8 or more lies
    // beside the page, which some tests want.
    return " " + std::to_string(first * 10) + " 0 " + std::to_string(count * 10) + " 10 re f ";
}
// A form as large as the page that shares the page's resources. So the letters of the page's
// objects mean the same within it, and it can even name itself.
std::string form(const std::string& content, const std::string& more = "") {
    return stream("/Subtype /Form /BBox [0 0 80 10] /Resources 5 0 R " + more, content);
}
// Such a form blends as one object. Its attributes, such as /I true, /K true or a /CS, are given
// in more. Without a /CS the group takes the space of whatever surrounds it.
std::string group(const std::string& content, const std::string& more = "") {
    return form(content, "/Group << /S /Transparency " + more + " >>");
}
// Its cell is two of the page's wide.
std::string tiles(const std::string& content, int paintType = 1) {
    // The cell is 20 points wide and so are the steps, so content in cells(0) shows in every other
    // cell of the area that is filled. A paintType of 2 makes tiles without colours, which take
    // the colour that is given with scn.
    return stream("/PatternType 1 /TilingType 1 /BBox [0 0 20 10] /XStep 20 /YStep 10 /Resources 5 0 R /PaintType " +
                      std::to_string(paintType),
                  content);
}
// The samples are given as hexadecimal digits, in which blanks may stand, and the closing bracket
// that ends such data is added here. Nothing checks their number against the size, so a test can
// make an image that is too short.
std::string image(int columns, int rows, const std::string& more, const std::string& hex) {
    return stream("/Subtype /Image /Filter /ASCIIHexDecode /Width " + std::to_string(columns) + " /Height " +
                      std::to_string(rows) + " " + more,
                  hex + ">");
}
// A function that goes evenly from one colour to the other. The same values at both ends make it
// constant, which many tests use to get a gradient of one known colour.
std::string ramp(const std::string& from, const std::string& to) {
    return "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [" + from + "] /C1 [" + to + "] >>";
}
// An axial shading wrapped as a pattern. The caller has to give at least the /Coords and the
// /Function, and the colours have three components.
std::string gradient(const std::string& more) {
    return "<< /PatternType 2 /Shading << /ShadingType 2 /ColorSpace /DeviceRGB " + more + " >> >>";
}
// The number is that of the object in the file, so the first object of a test is 6. The group
// behind it shows marks where it is light and hides them where it is dark or empty.
std::string maskOf(int object) { return "<< /SMask << /S /Luminosity /G " + std::to_string(object) + " 0 R >> >>"; }
// A font whose "a" is the glyph procedure in that object, and as large as a cell at size 10.
std::string drawnFont(int object) {
    // The font matrix changes nothing, so a unit square at size 10 is ten points wide. The advance
    // is one unit, too, which puts the next letter into the next cell. Only the code 97 is
    // defined.
    return "<< /Type /Font /Subtype /Type3 /FontBBox [0 0 1 1] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 /Widths [1] "
           "/Encoding << /Differences [97 /a] >> /Resources 5 0 R /CharProcs << /a " +
           std::to_string(object) + " 0 R >> >>";
}

// The d1 operator makes it a glyph without colours of its own, so it shows the colour of the text.
const std::string square = stream("", "1 0 0 0 1 1 d1 0 0 1 1 re f");
const std::string redTiles = tiles("1 0 0 rg" + cells(0));
// Both end with a blank, so that further entries of an image's dictionary can follow directly.
const std::string rgb = "/ColorSpace /DeviceRGB /BitsPerComponent 8 ",
                  gray = "/ColorSpace /DeviceGray /BitsPerComponent 8 ";
// An image fills the unit square, and this matrix stretches that over the whole page. It has to
// stand between q and Q if marks follow whose numbers are meant in points.
const std::string overPage = " 80 0 0 10 0 0 cm ";
const std::string rowsAcross = " 0 10 -80 0 80 0 cm "; // an image's first row is the left one
// Turns light around: red 1 0 0 comes out as cyan, and white as black.
const std::string inverting = "<< /TR " + ramp("1", "0") + " >>";
const std::string helvetica = "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >>";

// Returns up to 250 characters as LZW data of 9 bits each, without the end marker.
std::string lzwWithoutEnd(const std::string& text) {
    // The code size grows once the table has filled up, which is why the text must stay short:
    // each character after the first adds an entry to the table, and all codes have to keep nine
    // bits.
    constexpr size_t codeBits = 9;
    // One code more than there are characters, for the one that clears the table, rounded up to
    // whole bytes. For three characters that is 36 bits, or 5 bytes.
    std::string data((codeBits * (text.size() + 1) + 7) / 8, 0);
    data[0] = '\x80'; // the code that clears the table
    // Counts bits from the start of the data. The clearing code has taken the first nine.
    for (size_t at = codeBits; const char c : text) {
        // The first of the nine bits stays zero because a character is below 256, so the eight
        // bits of the character are written one place further on. Those of the first character
        // take bits 10 to 17.
        for (size_t bit = 0; bit < 8; ++bit)
            if (c >> (7 - bit) & 1)
                data[(at + bit + 1) / 8] |= char(0x80 >> (at + bit + 1) % 8);
        at += codeBits;
    }
    return data;
}

// Returns the text, so many times over, as Flate data.
std::string deflated(const std::string& text, size_t times) {
    // Feeds the same text to the compressor again and again, so that hundreds of megabytes can be
    // made from a piece of one. The result is a single zlib stream, not many joined ones.
    z_stream z{};
    EXPECT_EQ(deflateInit(&z, Z_BEST_SPEED), Z_OK);
    std::string data, part(1 << 16, 0);
    // There is one round more than there are repetitions. It brings no input and asks the
    // compressor to finish, which writes what was held back and the checksum.
    for (size_t i = 0; i <= times; ++i) {
        z.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(text.data()));
        z.avail_in = i < times ? uInt(text.size()) : 0;
        // A full output buffer means that there may be more to come, so the same round goes on
        // until some room is left. By then its input has been consumed, and the next round may
        // give the pointer anew.
        do {
            z.next_out = reinterpret_cast<Bytef*>(part.data());
            z.avail_out = uInt(part.size());
            static_cast<void>(deflate(&z, i < times ? Z_NO_FLUSH : Z_FINISH));
            data.append(part, 0, part.size() - z.avail_out);
        } while (z.avail_out == 0);
    }
    deflateEnd(&z);
    return data;
}

} // namespace

// Each colour of a gradient that turns around a point is tested for in the else branch of the one before it.
TEST_F(PdfPages, gradientsMayHaveManyBranches) {
    // The program is built from the inside out. The last wrapping has the smallest limit, 0.5 /
    // 95, and stands outermost. Each limit up to 0.5 answers black, and only what passes all 95
    // reaches the red in the middle. So the left half is black and the right half red, which shows
    // that the deepest branch is reached.
    std::string program = "pop 1 0 0";
    for (int i = 95; i > 0; --i)
        program = "dup " + std::to_string(0.5 * i / 95) + " le { pop 0 0 0 } { " + program + " } ifelse";
    // The matrix spreads the function's unit square over the page, so its first operand is x / 80.
    // The pop before the program removes y.
    checkBothRoads({{"95 branches",
                     "/Pattern cs /A scn 0 0 80 10 re f",
                     {"<< /PatternType 2 /Shading << /ShadingType 1 /ColorSpace /DeviceRGB /Matrix [80 0 0 10 0 0] "
                      "/Function 7 0 R >> >>",
                      stream("/FunctionType 4 /Domain [0 1 0 1] /Range [0 1 0 1 0 1]", "{ pop " + program + " }")},
                     "KKKKRRRR"}});
}

// The page is drawn when it ends, and what its resources were made of is gone by then.
TEST_F(PdfPages, gradientsInFormsKeepTheirSpaces) {
    // The text leaves its function open, so that the two cases below can close it differently: one
    // with a single tint for an ink, the other with white for a calibrated space.
    const std::string gradient = "/ShadingType 2 /Coords [0 0 80 0] /Function << /FunctionType 2 /Domain [0 1] /N 1 ";
    const auto page = [](const std::string& content, const std::string& resources, const std::string& shading,
                         const std::string& painting) {
        // This is the helper of the included header, which the fixture's own function of that name
        // would hide. Its first own object is number 5, so the form is 5 and the tint transform 6.
        return ::onePage(
            content, resources, "/MediaBox [0 0 80 10]",
            {stream("/Subtype /Form /BBox [0 0 80 10] /Group << /S /Transparency /CS /DeviceRGB >> /Resources << "
                    "/ExtGState << /G << /ca 0.5 >> >> /Shading << /S << " +
                        shading + " >> >> >>",
                    painting),
             stream("/FunctionType 4 /Domain [0 1] /Range [0 1 0 1 0 1]", "{ pop 1 0 0 }")});
    };
    // The tint transform drops its operand and answers red, whatever the tint is. The form's clip
    // from 10 to 30 points leaves the second and third cells.
    const Objects ink =
        page("/A Do", "/XObject << /A 5 0 R >>", gradient + ">> /ColorSpace [/Separation /Ink /DeviceRGB 6 0 R]",
             "10 0 20 10 re W n /S sh /G gs");
    // Here the gradient is white and stands in the group of a luminosity mask. The red fill of the
    // whole page shows only where the clipped gradient lies, so the picture is the same as with
    // the ink.
    const Objects mask =
        page("/M gs 1 0 0 rg" + cells(0, 8), "/ExtGState << /M " + maskOf(5) + " >>",
             gradient + "/C0 [1 1 1] /C1 [1 1 1] >> /ColorSpace [/CalRGB << /WhitePoint [0.95 1 1.09] >>]",
             "10 0 20 10 re W n /S sh");
    // Both forms name their colour space in their own resources. If it was gone when the page is
    // drawn at last, these cells would lose their red on one of the roads.
    for (const Objects& objects : {ink, mask}) {
        EXPECT_EQ(cellsOf(render(objects)), ".RR.....");
        EXPECT_EQ(cellsOf(renderDirectly(objects)), ".RR.....");
    }
}

// A shading by a function covers only its domain, and what lies beside it in the pattern's area
// must stay white.
TEST_F(PdfPages, shadingsByFunctionLeaveRowsFree) {
    // The matrix puts the unit square at 10 to 30 points across and 2 to 8 points up. So eight
    // pixel rows above and below it stay free, while the middle row, from which the letters are
    // read, crosses it.
    const auto shading = [](const std::string& domain) {
        return Objects{"<< /PatternType 2 /Shading << /ShadingType 1 /ColorSpace /DeviceRGB /Matrix [20 0 0 6 10 2] "
                       "/Function 7 0 R " +
                           domain + " >> >>",
                       stream("/FunctionType 4 /Domain [0 1 0 1] /Range [0 1 0 1 0 1]", "{ pop pop 1 0 0 }")};
    };
    const std::string fill = "/Pattern cs /A scn 0 0 80 10 re f";
    // A domain of 1.00001 reaches 0.0002 points further than 1 does, far less than a pixel.
    // Rounding its edge up in one place and down in another must not change which cells are
    // filled.
    checkBothRoads({{"a calculator in the middle of the page", fill, shading(""), ".RR....."},
                    {"one whose domain is rounded in two ways", fill, shading("/Domain [0 1.00001 0 1]"), ".RR....."}});
}

// Those that end are drawn through masks.
TEST_F(PdfPages, gradientsHaveTheSameColoursWhetherTheyEndOrNot) {
    // Both ends of the gradient have the same colour, so whatever differs between the two halves
    // comes from the way they are painted and not from the place.
    const std::string colour = "0.41 0.23 0.61", steady = "/Coords [0 0 80 0] /Function " + ramp(colour, colour);
    const auto inks = renderInks(onePage("/C gs /Pattern cs /A scn" + cells(0, 4) + "/B scn" + cells(4, 4),
                                         {gradient(steady), gradient(steady + " /Extend [true true]"), "<< /ca 0.5 >>"},
                                         "/Group << /S /Transparency /CS /DeviceRGB >>"));
    // Without this, a page on which nothing was painted would pass the comparison below. Pixel 1
    // lies in the gradient that ends and pixel 6 in the one that is extended.
    EXPECT_GT(inks[0][1], 0);
    for (const auto& ink : inks)
        EXPECT_EQ(ink[1], ink[6]);
}

// A form begins with the graphics state of its caller and gives it back unchanged at its end,
// while its patterns and masks are placed by the content that chose them.
TEST_F(PdfPages, formsInheritFromTheirCaller) {
    // In the first row the form is used three times. It draws black, then black at half opacity,
    // then black again, and the half opacity that it sets last doesn't leave it. The rows on
    // patterns show two anchors: a pattern that the form itself names begins at the form's origin,
    // 30 points along, and gives the fourth and sixth cells, whereas an inherited one stays on the
    // page's grid.
    checkBothRoads({
        {"the opacity of each use",
         "/A Do /B gs 1 0 0 1 10 0 cm /A Do /C gs 1 0 0 1 10 0 cm /A Do" + cells(2),
         {form("/D gs" + cells(0) + "/B gs"), "<< /ca 0.5 >>", "<< /ca 1 >>", "<< /BM /Darken >>"},
         "KkK.K..."},
        {"a red spot colour called Blue", "/Blue cs 1 scn /A Do", {form(cells(1))}, ".R......"},
        {"the caller's colour, set again", "1 0 0 rg /A Do", {form("1 0 0 rg" + cells(1))}, ".R......"},
        {"the font size",
         "/B 10 Tf /A Do /B 20 Tf 1 0 0 1 40 0 cm /A Do",
         {form("BT (a) Tj ET"), drawnFont(8), square},
         "K...KK.."},
        {"the text's colour, if the letter leaves it no other",
         "0 0 1 rg 0 0 1 RG BT /B 10 Tf (ab) Tj ET",
         {form("1 0 0 rg" + cells(0)),
          "<< /Type /Font /Subtype /Type3 /FontBBox [0 0 1 1] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 /Widths [1 1] "
          "/Encoding << /Differences [97 /a /b] >> /Resources 5 0 R /CharProcs << /a 8 0 R /b 9 0 R >> >>",
          stream("", "1 0 0 0 1 1 d1 0.1 0 0 0.1 0 0 cm /A Do"), stream("", "1 0 d0 0.1 0 0 0.1 0 0 cm /A Do")},
         "BR......"},
        {"a pattern that both name",
         "/Pattern cs /B scn" + cells(0, 2) + "1 0 0 1 30 0 cm /A Do",
         {form("/Pattern cs /B scn" + cells(0, 4)), redTiles},
         "R..R.R.."},
        {"a pattern stays where it was",
         "/Pattern cs /B scn /A Do 1 0 0 1 30 0 cm /A Do",
         {form(cells(0, 3)), redTiles},
         "R.R.R..."},
        {"so does a soft mask, two forms deep",
         "/C gs /A Do 1 0 0 1 40 0 cm /A Do",
         {form("1 0 0 1 10 0 cm /B Do"), form(cells(0, 3)), maskOf(9), group("1 g" + cells(2, 4), "/CS /DeviceGray")},
         "..KK.K.."},
    });
}

// Forms whose marks lie well within their boxes are drawn without a clip.
TEST_F(PdfPages, theBoxOfAFormCutsWhateverReachesBeyondIt) {
    // The box is given as x, y, width and height, which is [5 2 10 8] as corners. The first mark
    // lies within it, the second reaches to x = 11, and the last begins at y = 1.9, a tenth of a
    // point too low. The stroke of width 2 around 6 3 3 4 ends exactly on the box.
    const std::string box = "5 2 5 6", marks[] = {"6 3 3 4 re f",      "6 3 5 4 re f",     "2 w 6 3 3 4 re S",
                                                  "0 w 7 5 m 9 9 l S", "0 w 5 2 5 6 re S", "6 1.9 3 3 re f"};
    // The placements are one to one, made smaller, and turned with some growth. A turned box is no
    // longer a rectangle along the pixels, so whether a mark lies within it has to be judged in
    // the form's own coordinates or with care.
    for (const std::string& mark : marks)
        for (const std::string place : {"1 0 0 1 0 0 cm ", ".3 0 0 .3 20 1 cm ", ".7 .7 -.7 .7 30 -2 cm "}) {
            // The same mark under an explicit clip is the model. The pictures are compared whole,
            // as an error would concern only a few pixels along an edge, which the letters don't
            // show.
            const std::string cut = "q " + place + box + " re W n " + mark + " Q";
            const Objects form = {stream("/Subtype /Form /BBox [5 2 10 8]", mark)};
            EXPECT_TRUE(render(onePage(place + "/A Do", form)) == render(onePage(cut, {}))) << place << mark;
        }
}

// Neither may hold any by the standard, but such files exist.
TEST_F(PdfPages, imagesInWhatTakesOneColourCostNothingElse) {
    // The two rows end differently. In the tiles without colours the image appears in the blue of
    // the pattern. In the glyph it keeps its red, and the square behind it still has the blue of
    // the text. In both, the marks beside the image have to stay.
    const std::string red = image(1, 1, rgb, "FF0000");
    check({{"a pattern", "/Tinted cs 1 /A scn" + cells(0, 4), {tiles("10 0 0 10 0 0 cm /B Do", 2), red}, "B.B....."}});
    checkBothRoads({{"a letter",
                     "0 0 1 rg BT /A 10 Tf (a) Tj ET",
                     {drawnFont(7), stream("", "2 0 0 0 2 1 d1 /C Do 1 0 1 1 re f"), red},
                     "RB......"}});
}

// A stem takes the pixels whose centres it holds, as in other fonts, and the letter lies at a whole pixel.
TEST_F(PdfPages, drawnLettersAreNoBolderThanOthers) {
    // The stem begins at 2.6 points and is one point wide, which is 10.4 to 14.4 pixels. The
    // centres from 10.5 to 13.5 lie within it, so four pixels are painted. Moving the letter by
    // its 0.1 points, or 0.4 pixels, would shift them to pixels 11 to 14.
    const Objects objects =
        onePage("BT /A 10 Tf 0.1 0 Td (a) Tj ET", {drawnFont(7), stream("", "1 0 0 0 1 1 d1 0.26 0 0.1 1 re f")});
    for (const std::vector<uint8_t>& pixels : {render(objects), renderDirectly(objects)}) {
        // Only the middle row of the red plane is searched. Its first black pixel must be number
        // 10, which proves that the letter's origin went to a whole pixel.
        const auto row = pixels.begin() + height / 2 * width;
        EXPECT_EQ(std::count(row, row + width, 0), 4);
        EXPECT_EQ(std::find(row, row + width, 0) - row, 10);
    }
}

// Forms and glyphs without /Resources look names up in those of the page that shows them. A result
// that was kept from the first page must not be used on the second, where the same name stands for
// something else.
TEST_F(PdfPages, whatHasNoResourcesUsesThoseOfEachPage) {
    // This font has no /Resources, unlike that of drawnFont(), so its glyph has to find /C
    // elsewhere.
    const std::string font =
        "<< /Type /Font /Subtype /Type3 /FontBBox [0 0 1 1] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 "
        "/Widths [1] /Encoding << /Differences [97 /a] >> /CharProcs << /a 7 0 R >> >>";
    // In the first case /B is a tile in red on one page and in blue on the other. In the second
    // the gray 0.74 gives 189, which fits no letter, while the default space with a gamma of 20
    // makes it nearly black. In the third, the two bitmaps leave a different one of four columns
    // set.
    const struct {
        const char *what, *content;
        Objects objects;
        const char* resources; // of a second page with the same content
        const char *first, *second;
    } cases[] = {
        {"a form within another",
         "/A Do",
         {stream("/Subtype /Form /BBox [0 0 80 10] /Resources << /XObject << /D 9 0 R >> >>",
                 "/D Do 1 0 0 1 30 0 cm /D Do"),
          redTiles, tiles("0 0 1 rg" + cells(0)),
          stream("/Subtype /Form /BBox [0 0 80 10]", "/Pattern cs /B scn" + cells(0, 2))},
         "/XObject << /A 6 0 R >> /Pattern << /B 8 0 R >>",
         "R..R....",
         "B..B...."},
        {"a form in a default space",
         "/A Do",
         {stream("/Subtype /Form /BBox [0 0 80 10]", "0.74 g" + cells(0))},
         "/XObject << /A 6 0 R >> /ColorSpace << /DefaultGray [/CalGray << /WhitePoint [0.9505 1 1.089] /Gamma 20 >>] "
         ">>",
         "?.......",
         "K......."},
        {"a drawn glyph",
         "BT /A 40 Tf (a) Tj ET",
         {font, stream("", "1 0 0 0 1 1 d1 /C Do"), image(4, 1, "/ImageMask true /BitsPerComponent 1", "70"),
          image(4, 1, "/ImageMask true /BitsPerComponent 1", "B0")},
         "/Font << /A 6 0 R >> /XObject << /C 9 0 R >>",
         "K.......",
         ".K......"},
    };
    for (const auto& c : cases) {
        Objects objects = onePage(c.content, c.objects);
        // The second page is appended as the last object, so its number is the size of the list
        // after the call. Both pages share the content stream 4.
        objects.push_back("<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << " + std::string(c.resources) +
                          " >> >>");
        // The page tree has to name the new page, and only now is its number known.
        objects[1] = "<< /Type /Pages /Kids [3 0 R " + std::to_string(objects.size()) +
                     " 0 R] /Count 2 /MediaBox [0 0 80 10] >>";
        // Both pages come from one open document, because only then can anything be kept from the
        // first page to the second.
        const shared_ptr<IDocument> document = open(PdfText(objects).withTable());
        EXPECT_EQ(cellsOf(render(*document->getPage(0))), c.first) << c.what;
        EXPECT_EQ(cellsOf(render(*document->getPage(1))), c.second) << c.what;
    }
}

// The same letter shows another bitmap in each form.
TEST_F(PdfPages, glyphsWithoutResourcesUseThoseOfEachForm) {
    // The font is object 6 and its glyph 7. The glyph names /X, which neither the font nor the
    // glyph defines, so the form that shows the letter has to supply it.
    const std::string font = "<< /Subtype /Type3 /FontBBox [0 0 1 1] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 "
                             "/Widths [1] /Encoding << /Differences [97 /a] >> /CharProcs << /a 7 0 R >> >>";
    // The forms become objects 10 and 11, which are /E and /F on the page. Both use the same font
    // but give /X a different bitmap.
    const auto formWith = [](const std::string& bitmap) {
        return stream("/Subtype /Form /BBox [0 0 80 10] /Resources << /Font << /A 6 0 R >> /XObject << /X " + bitmap +
                          " 0 R >> >>",
                      "BT /A 40 Tf (a) Tj ET");
    };
    // The letter is four cells wide. The first bitmap paints its first quarter, which is the first
    // cell. The second form begins at 40 points and its bitmap paints the second quarter, which is
    // the sixth cell. A cached letter would paint the fifth instead.
    checkBothRoads(
        {{"a letter in the first cell, and in the second",
          "/E Do 1 0 0 1 40 0 cm /F Do",
          {font, stream("", "1 0 0 0 1 1 d1 /X Do"), image(4, 1, "/ImageMask true /BitsPerComponent 1", "70"),
           image(4, 1, "/ImageMask true /BitsPerComponent 1", "B0"), formWith("8"), formWith("9")},
          "K....K.."}});
}

TEST_F(PdfPages, theOriginDoesNotDriftOverManySmallMoves) {
    // So far out, each of the moves is too small for single precision.
    std::string moves = "1 0 0 1 65536 0 cm ";
    // Near 65536 single precision has steps of 1/128, about 0.0078. A move of 0.002 is less than
    // half of that and would be rounded away each time, whereas 10,000 of them should make 20
    // points.
    for (int i = 0; i < 10000; ++i)
        moves += "1 0 0 1 0.002 0 cm ";
    // Moving back by the same 65536 leaves the sum of the small moves, so a square for the first
    // cell must appear in the third.
    checkBothRoads({{"20 points in all", moves + "1 0 0 1 -65536 0 cm" + cells(0), {}, "..K....."}});
}

// Each row joins two or more features, since each of them may be right alone and wrong in company.
// A row needs little beyond its name: read its objects as /A, /B and so on from number 6, then
// follow the content. Most take the middle of a cell as proof, so shapes have to cover or spare
// whole cells.
TEST_F(PdfPages, featuresWorkTogether) {
    // Two rows worked out: with a matte of black, the stored 800000 at half opacity stands for
    // 800000 / 0.5, which is full red, and shows as light red. With a mask whose backdrop is 1,
    // the page shows except where the group is black, in the first two cells, and so the tiles in
    // cells 0, 2, 4 and 6 lose their first.
    checkBothRoads({
        {"a matte, and marks after the image",
         "q" + overPage + "/A Do Q" + cells(7),
         {image(2, 1, rgb + "/SMask 7 0 R", "FF0000 800000"), image(2, 1, gray + "/Matte [0 0 0]", "FF80")},
         "RRRRrrrK"},
        {"a matte for an image of another size",
         overPage + "/A Do",
         {image(1, 1, rgb + "/SMask 7 0 R", "FF0000"), image(2, 1, gray + "/Matte [0 0 0]", "FF00")},
         "RRRR...."},
        {"a matte of too many components",
         overPage + "/A Do",
         {image(1, 1, gray + "/SMask 7 0 R", "00"), image(1, 1, gray + "/Matte [0 0 0]", "FF")},
         "KKKKKKKK"},
        {"too few colour keys", overPage + "/A Do", {image(1, 1, rgb + "/Mask [255 255]", "FF0000")}, "RRRRRRRR"},
        {"too many colour keys",
         overPage + "/A Do",
         {image(2, 1, rgb + "/Mask [255 255 0 0 0 0 7 7]", "FF00000000FF")},
         "....BBBB"},
        {"a reversed palette that is smaller than the samples",
         overPage + "/A Do",
         {image(4, 1, "/BitsPerComponent 8 /ColorSpace [/Indexed /DeviceRGB 1 <FF00000000FF>] /Decode [1 0]",
                "004070FF")},
         "BBBBBBRR"},
        {"a matte among tints that darken slowly",
         overPage + "/A Do",
         {image(1, 1,
                "/BitsPerComponent 8 /ColorSpace [/Separation /Ink /DeviceRGB << /FunctionType 2 /Domain [0 1] /N 4 "
                "/C0 [1 1 1] /C1 [0 0 0] >>] /SMask 7 0 R",
                "80"),
          image(1, 1, gray + "/Matte [0]", "80")},
         "kkkkkkkk"},
        {"a default for gray, which is no concern of masks",
         overPage + "/A Do",
         {stream("/Subtype /Form /BBox [0 0 1 1] /Resources << /XObject << /I 7 0 R >> /ColorSpace << /DefaultGray "
                 "[/CalGray << /WhitePoint [0.9505 1 1.089] /Gamma 5 >>] >> >>",
                 "/I Do"),
          image(1, 1, rgb + "/SMask 8 0 R", "000000"), image(1, 1, gray, "80")},
         "kkkkkkkk"},
        {"inks with a sampled tint transform",
         "/Inks cs 1 scn" + cells(0),
         {stream(
             "/FunctionType 0 /Domain [0 1] /Range [0 1 0 1 0 1] /Size [2] /BitsPerSample 8 /Filter /ASCIIHexDecode",
             "FFFFFF 0000FF")},
         "B......."},
        {"a fill under its transparent stroke", "/A gs 1 0 0 RG 20 w 10 -20 50 50 re B", {"<< /CA 0.5 >>"}, "rrKKKrr."},
        {"text under its transparent outline",
         "/A gs 1 0 0 RG 20 w BT /B 72 Tf 2 Tr 16 -20 Td (I) Tj ET",
         {"<< /CA 0.5 >>", helvetica},
         ".rrr...."},
        {"an inline image in a space that is called like a short form",
         overPage + "BI /W 2 /H 1 /BPC 8 /CS /I /F /AHx ID 0001> EI",
         {},
         "BBBBRRRR"},
        {"an inline image's short keys before its long ones",
         overPage + "BI /W 2 /Width 1 /H 1 /BPC 8 /ColorSpace /DeviceRGB /CS /G /F /AHx ID 00FF> EI",
         {},
         "KKKK...."},
        {"an inline image whose data begin on a line of their own",
         overPage + "BI /W 2 /H 1 /BPC 1 /CS /G /F /Fl ID\r\n" +
             std::string("\170\234\163\000\000\000\101\000\101", 9) + "\nEI",
         {},
         "KKKK...."},
        {"multiplied colours of JPEG 2000, with parameters for another filter",
         overPage + "/A Do",
         {stream(
             "/Subtype /Image /Width 1 /Height 1 /ColorSpace /DeviceRGB /SMaskInData 2 /DecodeParms << >> "
             "/Filter [/ASCIIHexDecode /JPXDecode]",
             "ff4fff5100320000000000010000000100000000000000000000000100000001000000000000000000040701010701010701"
             "01070101ff52000c00000001010004040001ff5c00044040ff90000a0000000000180001ff93cfb4040880df80080480ffd9>")},
         "rrrrrrrr"},
        {"a soft mask of single bits that stand for nothing and for a half",
         overPage + "/A Do",
         {image(1, 1, rgb + "/SMask 7 0 R", "FF0000"),
          image(2, 1, "/ColorSpace /DeviceGray /BitsPerComponent 1 /Decode [0 .5]", "40")},
         "....rrrr"},
        {"a soft mask of an image that also claims to have one in its data",
         overPage + "/A Do",
         {image(1, 1, rgb + "/SMaskInData 1 /SMask 7 0 R", "FF0000"), image(1, 1, gray, "80")},
         "rrrrrrrr"},
        {"a string behind its text object", "BT /A 10 Tf 20 0 Td (a) Tj ET (a) Tj", {drawnFont(7), square}, "..KK...."},
        {"a soft mask with a palette",
         overPage + "/A Do",
         {image(1, 1, rgb + "/SMask 7 0 R", "FF0000"),
          image(2, 1, "/BitsPerComponent 8 /ColorSpace [/Indexed /DeviceGray 1 <FF00>]", "0001")},
         "RRRR...."},
        {"a soft mask in colour",
         overPage + "/A Do",
         {image(1, 1, rgb + "/SMask 7 0 R", "FF0000"), image(2, 1, rgb, "FFFFFF000000")},
         "RRRR...."},
        {"a number in the place of a mask", overPage + "/A Do", {image(1, 1, rgb + "/Mask 1", "FF0000")}, "RRRRRRRR"},
        {"a mask that doesn't say that it is one",
         overPage + "/A Do",
         {image(1, 1, rgb + "/Mask 7 0 R", "FF0000"), image(2, 1, "/BitsPerComponent 1", "40")},
         "RRRR...."},
        {"a soft mask in the place of a colour key",
         overPage + "/A Do",
         {image(1, 1, rgb + "/Mask [255 255 0 0 0 0] /SMask 7 0 R", "FF0000"), image(2, 1, gray, "FF00")},
         "RRRR...."},
        {"a mask in the place of the graphics state's soft mask, which holds for the next mark",
         "/A gs q" + overPage + "/B Do Q" + cells(5, 3),
         {maskOf(8), image(1, 1, rgb + "/Mask 9 0 R", "FF0000"), group("1 g" + cells(2, 4), "/CS /DeviceGray"),
          image(2, 1, "/ImageMask true", "40")},
         "RRRR.K.."},
        {"opacity on an image with a soft mask",
         "/A gs" + overPage + "/B Do",
         {"<< /ca 0.5 >>", image(1, 1, rgb + "/SMask 8 0 R", "FF0000"), image(2, 1, gray, "FF00")},
         "rrrr...."},
        {"opacity on all tiles",
         "/A gs /Pattern cs /B scn" + cells(0, 8),
         {"<< /ca 0.5 >>", tiles("1 0 0 rg" + cells(0) + "0 g" + cells(1))},
         "rkrkrkrk"},
        {"tiles whose corner holds other tiles, far from the origin",
         "/Pattern cs /A scn" + cells(0, 8),
         {stream("/PatternType 1 /PaintType 1 /TilingType 3 /Resources 5 0 R /BBox [0 0 10 10] /XStep 10 /YStep 10 "
                 "/Matrix [1 0 0 1 10 10]",
                 "/Pattern cs /B scn 0 0 3 3 re f 0 g 4 0 6 10 re f"),
          stream("/PatternType 1 /PaintType 1 /TilingType 2 /Resources 5 0 R /BBox [0 0 26 36] /XStep 30 /YStep 40 "
                 "/Matrix [-0.94 -0.33 0.33 -0.94 -12 43]",
                 "/C gs BT /D 10 Tf 2 2 Td (WWWWW) Tj ET"),
          "<< /BM /Screen >>", helvetica},
         "KKKKKKKK"},
        {"opacity of a stroke that shows tiles",
         "/A gs /Pattern CS /B SCN 20 w 0 5 m 40 5 l S /Pattern cs /B scn" + cells(4, 4),
         {"<< /CA 0.5 >>", tiles("1 0 0 rg" + cells(0) + "0 g" + cells(1))},
         "rkrkRKRK"},
        {"opacity of a stroke that shows a gradient",
         "/A gs /Pattern CS /B SCN 20 w 0 5 m 40 5 l S",
         {"<< /ca 0.5 >>", gradient("/Coords [0 0 80 0] /Function " + ramp("1 0 0", "1 0 0"))},
         "RRRR...."},
        {"opacity in a tile without colours",
         "/Tinted cs 0 /A scn" + cells(0, 4),
         {tiles("/B gs" + cells(0), 2), "<< /ca 0.5 >>"},
         "r.r....."},
        {"a letter made of a form that sets a colour",
         "BT /A 10 Tf (a) Tj ET" + cells(2),
         {drawnFont(7), stream("", "1 0 0 0 1 1 d1 /C Do"),
          stream("/Subtype /Form /BBox [0 0 1 1]", "1 0 0 rg 0 0 1 1 re f")},
         "K.K....."},
        {"a colour space of patterns before one is chosen",
         "q /Pattern cs q" + cells(0) + "Q" + cells(1) + "0 g" + cells(2) + "Q" + cells(4),
         {},
         "..K.K..."},
        {"letters with a colour of their own in such a space",
         "/Pattern cs BT /A 10 Tf (a) Tj ET",
         {drawnFont(7), stream("", "1 0 d0 1 0 0 rg 0 0 1 1 re f")},
         "R......."},
        {"a clip that reaches to the end of the world",
         "20 -50 m 99999999999 5 l 20 60 l W n" + cells(0, 8),
         {},
         "..KKKKKK"},
        {"a pattern that fills such a shape",
         "/Pattern cs /A scn 20 -50 m 3000000000 5 l 20 60 l f",
         {tiles("1 0 0 rg" + cells(0, 8))},
         "..RRRRRR"},
        {"resources that only a glyph has",
         "BT /A 10 Tf (a) Tj ET",
         {"<< /Subtype /Type3 /FontBBox [0 0 1 1] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 /Widths [1] "
          "/Encoding << /Differences [97 /a] >> /CharProcs << /a 7 0 R >> >>",
          stream("/Resources << /ExtGState << /Own << /ca 0.5 >> >> >>", "1 0 d0 /Own gs 0 0 1 1 re f")},
         "k......."},
        {"the first entry of a palette in Lab, at once and after another one",
         "/Palette cs 0 sc" + cells(0) + "1 sc" + cells(1) + "0 sc" + cells(2),
         {},
         "RGR....."},
        {"tiles in an Indexed colour", "/Tinted cs 1 /A scn" + cells(0, 4), {tiles(cells(0), 2)}, "B.B....."},
        {"opacity that a tile sets for its last mark, and then the page for its own",
         cells(7) + "/Pattern cs /A scn" + cells(0, 6) + "/B gs 1 0 0 rg" + cells(6),
         {tiles("1 0 0 rg" + cells(0) + "/B gs" + cells(1)), "<< /ca 0.5 >>"},
         "RrRrRrrK"},
        {"tiles with a solid line, after a dashed one",
         "/Pattern cs /A scn" + cells(0, 2) + "[1 99] 0 d 70 5 m 80 5 l S" + cells(2, 2),
         {tiles("1 0 0 RG 5 0 m 5 10 l S")},
         "R.R....."},
        {"uncoloured tiles while a shading is the current colour",
         "/Pattern cs /A scn" + cells(4, 4) + "/B Do",
         {gradient("/Coords [0 0 80 0] /Function " + ramp("1 0 0", "1 0 0")),
          form("/Tinted CS 1 /C SCN 10 w 0 5 m 40 5 l S"), tiles("q Q" + cells(0), 2)},
         "B.B.RRRR"},
        {"a Lab image in a tile",
         "/Pattern cs /A scn" + cells(0, 4),
         {tiles("10 0 0 10 0 0 cm BI /W 1 /H 1 /BPC 8 /CS /Lab /F /AHx ID 8AD1C6> EI")},
         "R.R....."},
        {"a shading's background",
         "/Pattern cs /A scn" + cells(0, 4),
         {gradient("/Coords [0 0 20 0] /Background [0 1 0] /Function " + ramp("1 0 0", "1 0 0"))},
         "RRGG...."},
        {"a mask that is put back before any mark",
         "/A gs q /C gs Q" + cells(0, 8),
         {maskOf(7), group("1 g" + cells(0, 2)), maskOf(9), group("1 g" + cells(4, 2))},
         "KK......"},
        {"a mask's backdrop, set in a pattern",
         "/Pattern cs /C scn /A gs" + cells(0, 8),
         {"<< /SMask << /S /Luminosity /G 7 0 R /BC [1] >> >>", group("0 g" + cells(0, 2), "/CS /DeviceGray"),
          redTiles},
         "..R.R.R."},
        {"a blend mode in a mask",
         "/A gs" + cells(0, 8),
         {maskOf(7), group("/C gs 1 g" + cells(0, 2), "/CS /DeviceRGB"), "<< /BM /Darken >>"},
         "KK......"},
        {"a glyph in a coloured glyph",
         "BT /A 10 Tf (aa) Tj ET",
         {drawnFont(7), stream("", "1 0 d0 1 0 0 rg BT /C 1 Tf (a) Tj ET"), drawnFont(9), square},
         "RR......"},
        {"a mask that a glyph sets",
         "BT /A 10 Tf (aa) Tj ET",
         {drawnFont(7), stream("", "1 0 0 0 1 1 d1 /C gs 0 0 1 1 re f"), "<< /SMask << /S /Alpha /G 9 0 R >> >>",
          group("0 0 1 1 re f")},
         "KK......"},
        {"the grays of a mask that a glyph sets",
         "BT /A 10 Tf (aa) Tj ET",
         {drawnFont(7), stream("", "1 0 0 0 1 1 d1 /C gs 0 0 1 1 re f"), maskOf(9), group("0.5 g 0 0 1 1 re f")},
         "kk......"},
        {"the grays of a mask in a tile without colours",
         "/Tinted cs 0 /A scn" + cells(0, 4),
         {tiles("q /B gs" + cells(0) + "Q" + cells(1), 2), maskOf(8), group("0.5 g" + cells(0))},
         "rRrR...."},
        {"a mask with more rows than its image",
         rowsAcross + "/A Do",
         {image(1, 3, rgb + "/Mask 7 0 R", "FF0000FF0000FF0000"), image(1, 4, "/ImageMask true", "00000000")},
         "RRRRRRRR"},
        {"a gray image in the place of a mask",
         rowsAcross + "/A Do",
         {image(1, 1, rgb + "/Mask 7 0 R", "FF0000"),
          image(1, 2, "/ColorSpace /DeviceGray /BitsPerComponent 1", "80 00")},
         "RRRR...."},
        {"a mask with fewer, under opacity",
         "/C gs" + rowsAcross + "/A Do",
         {image(1, 4, rgb + "/Mask 7 0 R", "FF0000FF0000FF0000FF0000"), image(1, 3, "/ImageMask true", "000000"),
          "<< /ca 0.5 >>"},
         "rrrrrrrr"},
        {"the visible part of a turned image with a mask, interpolated",
         "400 60 -60 400 -150 -30 cm /A Do",
         {image(8, 64, "/ColorSpace /DeviceGray /BitsPerComponent 8 /Interpolate true /Mask 7 0 R ",
                std::string(1024, '0')),
          image(8, 64, "/ImageMask true", std::string(128, '0'))},
         "KKKKKKKK"},
        {"the visible part of an interpolated image, whose mask is finer",
         "80 0 0 200 0 -95 cm /A Do",
         {image(2, 40, "/ColorSpace /DeviceGray /BitsPerComponent 8 /Interpolate true /Mask 7 0 R ",
                std::string(160, '0')),
          image(2, 80, "/ImageMask true", std::string(160, '0'))},
         "KKKKKKKK"},
        {"a gray group of opaque marks",
         "/A Do",
         {group("0 0.7 0.7 rg" + cells(0), "/I true /CS /DeviceGray")},
         "k......."},
        {"the backdrop of a group in a group",
         "1 1 0 rg" + cells(0, 2) + "/B gs /A Do",
         {group("/C Do"), "<< /BM /Darken >>", group("/D gs 1 g" + cells(0), "/K true"), "<< /BM /Difference >>"},
         "KY......"},
        {"a clear mark in a group within a knockout group",
         "/A Do",
         {group("1 0 0 rg" + cells(0, 2) + "/B Do", "/K true"), group("/C gs 0 g" + cells(0)), "<< /ca 0 >>"},
         ".R......"},
        {"clear marks in a pattern's cells, in a knockout group and in a stroke over its fill",
         "/A Do 1 0 0 rg /Pattern CS /B SCN /D gs 20 w 40 0 20 10 re B",
         {group("1 0 0 rg" + cells(0, 2) + "/Pattern cs /B scn" + cells(0, 2), "/K true"),
          tiles("/C gs 0 g" + cells(0)), "<< /ca 0 >>", "<< /ca .5 /CA .5 >>"},
         ".R...r.."},
        {"clear images, masks and letters in a knockout group",
         "/A Do",
         {group("1 0 0 rg" + cells(0, 4) + "/B gs 0 g" + cells(0) + "q 10 0 0 10 10 0 cm /C Do Q q 10 0 0 10 20 0 cm " +
                    "/D Do Q BT /E 9 Tf 31 1 Td (M) Tj ET",
                "/K true"),
          "<< /ca 0 >>", image(1, 1, "/ColorSpace /DeviceGray /BitsPerComponent 8 ", "00"),
          image(1, 1, "/ImageMask true", "00"), "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica-Bold >>"},
         ".RRR...."},
        {"the hue of a gray group",
         "1 1 0 rg" + cells(0, 2) + "/B gs /A Do",
         {group("0.5 g" + cells(0), "/I true /CS /DeviceGray"), "<< /BM /Hue >>"},
         ".Y......"},
        {"references among numbers",
         "/Pattern cs /A scn" + cells(0, 4),
         {gradient("/Coords [0 0 7 0 R 0] /Function " + ramp("8 0 R 0 0", "1 0 0")), "20", "1"},
         "RR......"},
        {"a gradient whose bounds end with the domain",
         "/Pattern cs /A scn" + cells(0, 8),
         {gradient("/Coords [0 0 80 0] /Function << /FunctionType 3 /Domain [0 1] /Bounds [.5 1] /Encode [0 1 0 1] "
                   "/Functions [" +
                   ramp("1 0 0", "1 0 0") + ramp("0 0 0", "0 0 0") + "] >>")},
         "RRRRKKKK"},
        {"a gradient whose last bound lies beyond the domain",
         "/Pattern cs /A scn" + cells(0, 8),
         {gradient(
             "/Coords [0 0 60 0] /Extend [true true] /Function << /FunctionType 3 /Domain [0 1] /Bounds [.5 1.001] "
             "/Encode [0 1 0 1 0 1] /Functions [" +
             ramp("1 0 0", "1 0 0") + ramp("0 0 0", "0 0 0") + ramp("0 1 0", "0 1 0") + "] >>")},
         "RRRKKKKK"},
        {"an image thinner than a pixel", "80 0 0 0.01 0 4.76 cm /A Do", {image(1, 1, gray, "00")}, "KKKKKKKK"},
    });
}

// The backdrop /BC only fills what the group leaves empty. It isn't a colour under the group's
// marks.
TEST_F(PdfPages, blendModesInAMaskDoNotSeeItsBackdrop) {
    // The group paints white in the mode Darken. If it saw the black backdrop, the darker of the
    // two would be black and the mask would hide everything. Here the white stays, so the first
    // two cells show.
    checkBothRoads({{"darkened on black",
                     "/A gs" + cells(0, 8),
                     {"<< /SMask << /S /Luminosity /G 7 0 R /BC [0] >> >>",
                      group("/C gs 1 g" + cells(0, 2), "/CS /DeviceGray"), "<< /BM /Darken >>"},
                     "KK......"}});
}

// Each of the large cells has half a million of the smallest, and thousands of them lie over each point.
TEST_F(PdfPages, overlappingCellsMayHoldAnyNumberOfTranslucentOnes) {
    // The tiling type, the resources and the paint type are the same for all three patterns, and
    // the callers give the size of the box apart from the steps, so that cells can overlap.
    const auto cell = [](const std::string& size, const std::string& step, const std::string& content) {
        return stream("/PatternType 1 /PaintType 1 /TilingType 2 /Resources 5 0 R /BBox [0 0 " + size + "] " + step,
                      content);
    };
    // The middle pattern has boxes of 1600 points at steps of 30, so about 53 by 53 of them lie
    // over a point, and the last one painted covers the rest with its white. The finest has ink in
    // the first half of each 20 points, counted from that cell. At 35 points the last cell began
    // at 30, so it is the place 5, which has ink. At 15 it began at 0 and the place has none.
    check({{"",
            "/Pattern cs /A scn" + cells(0, 8),
            {cell("40 10", "/XStep 40 /YStep 10", "/Pattern cs /B scn" + cells(0, 4)),
             cell("1600 1600", "/XStep 30 /YStep 30", "1 g 0 0 1600 1600 re f /Pattern cs /C scn 0 0 1600 1600 re f"),
             cell("20 .25", "/XStep 20 /YStep .25", "/D gs 10 0 0 .25 0 0 cm BI /W 1 /H 1 /IM true /F /AHx ID 00> EI"),
             "<< /ca 0.5 >>"},
            "k.kkk.kk"}});
}

// The gradient would fill the page, but next to nothing of it is seen.
TEST_F(PdfPages, gradientsInCellsOfCellsAreMadeWhereTheyShow) {
    // The budget is far too small for a radial gradient over a large page in each of the nested
    // cells. The page can only be finished if the gradient is made for the two by two points that
    // are filled.
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "200000000");
    // Both patterns have cells of the page's size. The first fills its cell with the second, and
    // that one paints the gradient, so neither of them says how little is wanted.
    const std::string cell =
        "/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 80 10] /XStep 80 /YStep 10 /Resources 5 0 R ";
    const Objects objects =
        onePage("/Pattern cs /A scn 40 4 2 2 re f",
                {stream(cell, "/Pattern cs /B scn" + cells(0, 8)), stream(cell, "/C sh"),
                 "<< /ShadingType 3 /ColorSpace /DeviceRGB /Coords [41 5 0 41 5 50] /Extend [true true] /Function " +
                     ramp("1 0 0", "0 0 1") + " >>"});
    // The page has 3200 by 400 pixels here, which makes the whole gradient a hundred times dearer
    // than at the usual size.
    constexpr uint32_t scale = 10;
    const std::vector<uint8_t> pixels = render(*open(PdfText(objects).withTable())->getPage(0), scale);
    // The index of the point 41, 5 at 40 pixels to the point. It is the centre of the gradient,
    // where its radius is zero and its colour the pure red of the ramp's start.
    const size_t plane = pixels.size() / 3, middle = height * scale / 2 * (width * scale) + 41 * 4 * scale;
    EXPECT_GT(pixels[middle], 240);
    EXPECT_LT(pixels[plane + middle], 10);
    EXPECT_LT(pixels[2 * plane + middle], 10);
}

// Each of these cells overlaps the next and holds thousands of marks, and the page has hundreds of them.
TEST_F(PdfPages, cellsOfManyTranslucentMarksAreDrawnOnce) {
    // The area takes 48 by 8 cells of 1.25 points, and with 4000 marks in each there would be more
    // than 1.5 million to blend. Drawing one cell and repeating it stays within the budget.
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "200000000");
    std::string marks = "/B gs ";
    // The marks lie in the upper part of the box, at 0.75 to 1.25, and are 2 points wide, which is
    // more than a step. So a cell's marks reach into its neighbour. Four thousand layers of half
    // opacity are black for the eye.
    for (int i = 0; i < 4000; ++i)
        marks += "0 .75 2 .5 re f ";
    check({{"",
            "/Pattern cs /A scn" + cells(1, 6),
            {stream("/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 2 1.25] /XStep 1.25 /YStep 1.25 "
                    "/Resources 5 0 R",
                    marks),
             "<< /ca 0.5 >>"},
            ".KKKKKK."}});
}

// Nothing on this page is translucent. The marks around the pattern stay as they are.
TEST_F(PdfPages, cellsOfManyOpaqueMarksAndPicturesAreDrawnOnce) {
    // At 384 cells of 80,000 fills each there would be over 30 million marks, although none of
    // them needs blending. That a cell is drawn once must therefore not depend on translucency.
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "4000000000");
    std::string marks = "1 0 0 rg ";
    for (int i = 0; i < 80000; ++i)
        marks += "0 0 2 1.25 re f ";
    // The picture comes last and covers all the red of the cell. Blue thus proves that the order
    // within a cell is kept and that pictures take part as fills do.
    marks += "q 2 0 0 1.25 0 0 cm BI /W 1 /H 1 /CS /RGB /BPC 8 /F /AHx ID 0000FF> EI Q";
    // The squares at both ends stand directly on the page, one before the pattern and one after
    // it. Their colours show that the pattern's picture neither covers them nor changes the
    // current colour.
    check({{"",
            "1 0 0 rg" + cells(0) + "/Pattern cs /A scn" + cells(1, 6) + "0 1 0 rg" + cells(7),
            {stream("/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 2 1.25] /XStep 1.25 /YStep 1.25", marks)},
            "RBBBBBBG"}});
}

// The cells overlap, and each holds small ones of thousands of marks.
TEST_F(PdfPages, cellsOfManyTranslucentMarksShowInOtherCells) {
    // Both patterns have these entries in common. The outer one adds a matrix that moves it by 200
    // points, so that its cells don't begin at the page's corner.
    const std::string cell = "/PatternType 1 /PaintType 1 /TilingType 1 /Resources 5 0 R ";
    std::string marks = "/C gs 1 0 0 rg ";
    for (int i = 0; i < 5000; ++i)
        marks += "0 0 1.25 1.25 re f ";
    // The outer cells are 10 points wide at steps of 7.5, so they overlap by a quarter. Within
    // each stand small ones with 5000 layers of half red, which come out as full red. The last two
    // cells of the page lie beside the area and must stay white.
    check({{"",
            "/Pattern cs /A scn" + cells(0, 6),
            {stream(cell + "/BBox [0 0 10 10] /XStep 7.5 /YStep 7.5 /Matrix [1 0 0 1 200 0]",
                    "/Pattern cs /B scn" + cells(0)),
             stream(cell + "/BBox [0 0 1.25 1.25] /XStep 1.25 /YStep 1.25", marks), "<< /ca 0.5 >>"},
            "RRRRRR.."}});
}

// It would fill the page, but lies in a part of a cell that isn't painted.
TEST_F(PdfPages, gradientsThatNobodySeesAreNotMade) {
    // This budget is a twentieth of that in other tests, so even one gradient of the full page
    // can't be hidden in it.
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "10000000");
    const auto cell = [](const std::string& box, const std::string& steps, const std::string& marks) {
        return stream("/PatternType 1 /PaintType 1 /TilingType 1 /BBox [" + box + "] " + steps + " /Resources 5 0 R ",
                      marks);
    };
    // Patterns of the page's size repeat only beyond its edges, so the coordinates within a cell
    // are those of the page and the places below can be compared directly.
    const std::string page = "0 0 80 10", steps = "/XStep 80 /YStep 10";
    // The page asks only for a square from 2 to 4 points. The cell has red there, while its second
    // pattern is painted from 45 points on, and only that one leads to the gradient. Its six small
    // marks are separate, so each could ask for the gradient anew.
    const Objects objects = onePage(
        "/Pattern cs /A scn 2 2 2 2 re f",
        {cell(page, steps, "1 0 0 rg 0 0 9 9 re f /Pattern cs /B scn 45 5 35 5 re f"),
         cell("50 6 80 10", "/XStep 999 /YStep 999",
              "/Pattern cs /C scn 50 7 2 2 re f 53 7 2 2 re f 56 7 2 2 re f 59 7 2 2 re f 62 7 2 2 re f 65 7 2 2 re f"),
         cell(page, steps, "/D sh"),
         "<< /ShadingType 3 /ColorSpace /DeviceRGB /Coords [41 5 0 41 5 50] /Extend [true true] /Function " +
             ramp("1 0 0", "0 0 1") + " >>"});
    constexpr uint32_t scale = 10;
    const std::vector<uint8_t> pixels = render(*open(PdfText(objects).withTable())->getPage(0), scale);
    constexpr int64_t side = 2 * width * scale / 80; // pixels of the red square
    // The square is 80 pixels wide and high. Red has zero in the green and the blue plane and
    // white has it nowhere, so the count is 2 * 80 * 80. A gradient that did get painted would add
    // zeros.
    EXPECT_EQ(std::ranges::count(pixels, 0), 2 * side * side);
}

// Turned cells lie between whole pixels, to which the clips of the inner pattern's marks are rounded. Those may not
// reach beyond the group's clip.
TEST_F(PdfPages, groupsInTurnedCellsAreTheSameInAllBands) {
    // Cells are squares here, with steps as long as their sides. The matrix of the outer pattern
    // comes in more.
    const auto cell = [](const std::string& size, const std::string& more, const std::string& content) {
        return stream("/PatternType 1 /PaintType 1 /TilingType 2 /Resources 5 0 R /BBox [0 0 " + size + " " + size +
                          "] /XStep " + size + " /YStep " + size + more,
                      content);
    };
    // The outer cells are turned and clipped to a triangle, and fill that with small tiles at half
    // opacity. So the clip of each translucent part lies at fractions of pixels.
    const Objects objects = onePage("/Pattern cs /A scn" + cells(0, 8),
                                    {cell("18", "/Matrix [0.436 -0.245 0.245 0.436 0 0]",
                                          "/C gs 3 0 m 18 4 l 9 18 l h W n /Pattern cs /B scn 0 0 18 18 re f"),
                                     cell("4", "", "0 0 4 3 re f"), "<< /ca 0.5 >>"});
    // The first picture is made with bands of the default size. The count of half tones makes sure
    // that there is something to compare.
    const std::vector<uint8_t> whole = renderDirectly(objects);
    EXPECT_GT(std::ranges::count(whole, 127), 1000);
    // Small bands cut the cells in other places. Any pixel that a band computes differently at its
    // border makes the two pictures unequal.
    EXPECT_TRUE(renderDirectly(objects, "", "fileband;bandsize=2000") == whole);
}

// Each band leaves out the groups without marks in it, and the masks through which it shows nothing.
TEST_F(PdfPages, groupsAndMasksOfOtherBandsLeaveNoTrace) {
    // The numbers decide who refers to whom: /C and /D are masks by the groups 12 and 13, and the
    // last group sets /C itself. Marks lie in the lowest and the highest rows with nothing between
    // them, so with small bands some have a mask but no mark, or a group whose content lies
    // elsewhere.
    const Objects objects =
        onePage("/A gs 1 0 0 rg 0 0 10 4 re f /B Do 0 6 10 4 re f " // a group with an opacity of its own, between marks
                "/C gs 10 0 20 3 re f 10 7 20 3 re f "              // one mask for the lowest and the highest rows
                "/D gs /E Do /A gs 0 0 1 rg 20 4 60 2 re f",        // a mask around a group, with another one in it
                {"<< /ca 0.5 >>", group("/F gs 0 g 0 4 10 2 re f", "/I true"), maskOf(12), maskOf(13),
                 group("0 1 0 rg 30 1 20 2 re f /C gs 30 8 20 2 re f", "/K true"), "<< /ca 0.2 >>",
                 group("1 g 10 0 10 10 re f 0.5 g 20 0 30 10 re f", "/CS /DeviceGray"),
                 group("/C gs 1 g 30 0 50 10 re f", "/CS /DeviceGray")});
    // A page drawn as a whole can leave nothing out for a band and serves as the model.
    const std::vector<uint8_t> whole = renderDirectly(objects, "", "filepage");
    // More than four different values mean that the opacities and the grays of the masks do show.
    // A page with hardly any tones would be equal in both ways for the wrong reason.
    EXPECT_GT(std::set(whole.begin(), whole.end()).size(), 4U);
    EXPECT_TRUE(renderDirectly(objects, "", "fileband;bandsize=2000") == whole);
}

// A PostScript XObject has to take its transparency from the graphics state, separately for what
// it fills and what it strokes.
TEST_F(PdfPages, programsHaveTheOpacityOfFillsAndStrokes) {
    // The program fills the first cell and strokes a line from 20 to 40 points. With a fill
    // opacity of 0 and a stroke opacity of 0.5 only the line shows, in half black. The second kind
    // is a form whose own content isn't looked at, as its /PS entry names the program in object 8.
    const std::string program = "0 0 10 10 rectfill 10 setlinewidth 20 5 moveto 40 5 lineto stroke";
    for (const std::string kind : {"/Subtype /PS", "/Subtype /Form /BBox [0 0 80 10] /Subtype2 /PS /PS 8 0 R"})
        EXPECT_EQ(cellsOf(renderDirectly(
                      onePage("/A gs /B Do", {"<< /ca 0 /CA 0.5 >>", stream(kind, program), stream("", program)}))),
                  "..kk....")
            << kind;
}

TEST_F(PdfPages, aGlyphAndItsTextHaveEachTheirOwnTransparency) {
    // "a" sets what /D says, and "b" nothing.
    const auto font = [](const std::string& setting) -> Objects {
        // The objects are the font as /A, its two glyphs as /B and /C, the setting as /D and half
        // opacity as /E. Both glyphs are the same square, so only the setting makes a difference.
        return {"<< /Type /Font /Subtype /Type3 /FontBBox [0 0 1 1] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 "
                "/Widths [1 1] /Encoding << /Differences [97 /a /b] >> /Resources 5 0 R "
                "/CharProcs << /a 7 0 R /b 8 0 R >> >>",
                stream("", "1 0 0 0 1 1 d1 /D gs 0 0 1 1 re f"), square, "<< " + setting + " >>", "<< /ca 0.5 >>"};
    };
    // In the first row the letters are b, a, b, a, b, b, which gives RrRrRR, and then a square in
    // full red: what "a" sets ends with the letter. In the second row the text has half opacity
    // and "a" sets 0, which replaces it instead of multiplying, so "a" vanishes and "b" remains.
    checkBothRoads({
        {"opacity", "1 0 0 rg BT /A 10 Tf (b) Tj (ab) Tj [(a) (b)] TJ (b) Tj ET" + cells(6), font("/ca 0.5"),
         "RrRrRRR."},
        {"in place of the text's", "/E gs BT /A 10 Tf (abab) Tj ET" + cells(4), font("/ca 0"), ".k.kk..."},
        {"a blend mode", "1 1 0 rg" + cells(0, 4) + "0 1 1 rg BT /A 10 Tf (aba) Tj (b) Tj ET", font("/BM /Multiply"),
         "GCGC...."},
        {"under a mask",
         "/A gs BT /C 10 Tf (aa) Tj ET",
         {maskOf(7), group("1 g" + cells(0, 8)), drawnFont(9), stream("", "1 0 d0 /E gs 0 0 1 1 re f"),
          "<< /ca 0.5 >>"},
         "kk......"},
        {"marks within a glyph",
         "/A gs BT /B 10 Tf (a) Tj ET",
         {"<< /BM /Multiply >>", drawnFont(8), stream("", "1 0 d0 1 1 0 rg 0 0 1 1 re f 0 1 1 rg 0 0 1 1 re f")},
         "G......."},
        {"overlapping marks of one shape",
         "/C gs BT /A 10 Tf (aa) Tj /D gs (a) Tj ET",
         {drawnFont(7), stream("", "1 0 0 0 1 1 d1 0 0 1 1 re f 0 0 1 1 re f"), "<< /ca 0.5 >>",
          "<< /ca 0.5 /TK false >>"},
         "kkk....."},
        {"a shape that is stroked, which fills the text",
         "/C gs BT /A 10 Tf (a) Tj /D gs (a) Tj ET",
         {drawnFont(7), stream("", "1 0 0 0 1 1 d1 1 w 0 .5 m 1 .5 l S"), "<< /ca 0.5 /CA 1 >>", "<< /ca 1 /CA 0.5 >>"},
         "kK......"},
        {"a form that begins like a glyph, after a glyph that doesn't",
         "/E gs BT /A 10 Tf (a) Tj ET" + cells(4) + cells(4),
         {drawnFont(7), stream("", "1 0 d0 BT /C 1 Tf (a) Tj ET /F Do"), drawnFont(9), stream("", "0 0 0 0 re f"),
          "<< /ca 0.5 /TK false >>", form("1 0 0 0 1 1 d1 0 0 1 1 re f")},
         "k...?..."},
        {"a bitmap in text that happens to have the same",
         "q /C gs BT /A 10 Tf (a) Tj ET Q BT /A 10 Tf 10 0 Td (a) Tj ET",
         {drawnFont(7), stream("", "1 0 0 0 1 1 d1 /C gs BI /W 1 /H 1 /IM true /F /AHx ID 00> EI"), "<< /ca 0.5 >>"},
         "kk......"},
        {"transparent text over opaque text over transparent text",
         "BT /A 10 Tf /E gs (b) Tj /D gs 1 g (b) Tj /E gs 10 0 Td 1 0 0 rg (b) Tj ET", font("/ca 1"), "kr......"},
    });
}

// The text mode of the page must not reach text inside a glyph procedure.
TEST_F(PdfPages, textWithinAGlyphIsFilledInEveryMode) {
    // The inner text is set at size 2 and moved so that a filled letter covers the middle of the
    // cell.
    const Objects font = {drawnFont(7), stream("", "1 0 d0 BT /C 2 Tf -.3 -.1 Td (n) Tj ET"),
                          "<< /Type /Font /Subtype /Type1 /BaseFont /ZapfDingbats >>"};
    // The first letter is shown in mode 1, which strokes, and the second in mode 0. Both cells
    // must be black. If the inner letter was only outlined, the middle of the first cell would
    // stay white.
    checkBothRoads({{"stroked first", "BT /A 10 Tf 1 Tr (a) Tj 20 0 Td 0 Tr (a) Tj ET", font, "K.K....."}});
}

// Text knockout, which is on by default, makes the glyphs of a text object one shape. With /TK
// false each glyph is composited with those before it.
TEST_F(PdfPages, glyphsThatOverlapAreOneMarkUnlessToldOtherwise) {
    // The glyph is a black square, two cells wide.
    const std::string font = "<< /Type /Font /Subtype /Type1 /BaseFont /ZapfDingbats >>";
    // The spacing moves the second square back by one cell, so the two share the middle cell. As
    // one shape all three cells are half black. Composited, the middle has 0.5 * 0.5 = 0.25 of the
    // light, which is 64 and shows as a question mark.
    const std::string oneString = "/A gs BT /B 30 Tf -12.84 Tc 0 -5 Td (nn) Tj ET",
                      twoStrings = "/A gs BT /B 30 Tf 0 -5 Td (n) Tj 10 0 Td (n) Tj ET" + cells(7),
                      huge = "/A gs BT /B 100000 Tf -76100 Tc -30000 -30000 Td (nn) Tj ET",
                      drawn = "/A gs BT /B 20 Tf -10 Tc (aa) Tj ET";
    // The pen covers the square, and a cell on either side of it.
    const std::string wide = "/A gs BT 20 w /B 30 Tf -2.84 Tc 0 -5 Td ", stroked = wide + "1 Tr (nn) Tj ET",
                      filledToo = wide + "2 Tr (nn) Tj ET";
    // The rows go through the ways in which glyphs can be painted: from kept bitmaps, as outlines
    // when they are too large, with patterns, stroked, and by procedures. Each must follow the
    // same rule. Opacity as shape (/AIS) gives the same picture here, and a square in a later path
    // is no part of the text.
    checkBothRoads({
        {"in a string", oneString, {"<< /ca .5 >>", font}, "kkk....."},
        {"in a string, composited", oneString, {"<< /ca .5 /TK false >>", font}, "k?k....."},
        {"too large to be kept as pixels", huge, {"<< /ca .5 >>", font}, "kkkkkkkk"},
        {"too large to be kept as pixels, composited", huge, {"<< /ca .5 /TK false >>", font}, "????????"},
        {"filled with a pattern, composited",
         "/Pattern cs /C scn " + oneString,
         {"<< /ca .5 /TK false >>", font, tiles("1 0 0 rg" + cells(0, 2))},
         "r?r....."},
        {"in two strings", twoStrings, {"<< /ca .5 >>", font}, "kkk....k"},
        {"in a string whose opacity is shape", oneString, {"<< /ca .5 /AIS true >>", font}, "kkk....."},
        {"in two strings whose opacity is shape", twoStrings, {"<< /ca .5 /AIS true >>", font}, "kkk....k"},
        {"in two strings, composited", twoStrings, {"<< /ca .5 /TK false >>", font}, "k?k....k"},
        {"stroked", stroked, {"<< /CA .5 >>", font}, "kkkkk..."},
        {"stroked, composited", stroked, {"<< /CA .5 /TK false >>", font}, "k??kk..."},
        {"filled and stroked", filledToo, {"<< /ca .5 /CA .5 >>", font}, "kkkkk..."},
        {"filled and stroked, composited", filledToo, {"<< /ca .5 /CA .5 /TK false >>", font}, "k??kk..."},
        {"stroked with a pattern, composited",
         "/Pattern CS /C SCN " + filledToo,
         {"<< /ca .5 /CA .5 /TK false >>", font, tiles("1 0 0 rg" + cells(0, 2))},
         "r??rr..."},
        {"drawn by procedures", drawn, {"<< /ca .5 >>", drawnFont(8), square}, "kkk....."},
        {"drawn by procedures, and their opacity is shape",
         drawn,
         {"<< /ca .5 /AIS true >>", drawnFont(8), square},
         "kkk....."},
        {"drawn in several marks, and their opacity is shape",
         drawn,
         {"<< /ca .5 /AIS true >>", drawnFont(8), stream("", "1 0 d0 0 0 .5 1 re f .5 0 .5 1 re f")},
         "kkk....."},
        {"drawn by procedures, composited", drawn, {"<< /ca .5 /TK false >>", drawnFont(8), square}, "k?k....."},
    });
}

TEST_F(PdfPages, userParametersSetHowFinelyPagesAreComposited) {
    // The image has four samples, so the black one covers the first two cells. The blend mode
    // makes the page one that has to be composited.
    const auto page = onePage("/A gs" + overPage + "/B Do", {"<< /BM /Darken >>", image(4, 1, gray, "00FFFFFF")});
    for (const char* type : {"fileband", "filepage"}) {
        EXPECT_EQ(cellsOf(renderDirectly(page, "", type)), "KK......") << type;
        // Beside the limit, an impossible resolution doesn't count.
        for (const char* other :
             {"", "/EnableDownsampling true /GrayImageDownsampleType /Average /GrayImageResolution 0"})
            EXPECT_EQ(
                cellsOf(renderDirectly(
                    page, "<< /MaxTransparencyImageResolution 2 " + std::string(other) + " >> setuserparams ", type)),
                "kkkk....")
                << type << other;
    }

    // A band has only some of an image's rows. They keep their places when they are interpolated beyond the limit.
    const auto smooth = onePage("/A gs" + overPage + "/B Do",
                                {"<< /ca .5 >>", image(4, 13, gray + "/Interpolate true", std::string(104, '0'))});
    // Bands of 4000 bytes hold only a few pixel rows, and the image has 13 rows of one colour. So
    // each band must come out as the same half tone.
    EXPECT_EQ(cellsOf(renderDirectly(smooth, "<< /MaxTransparencyImageResolution 50 >> setuserparams ",
                                     "fileband;cc;bandsize=4000")),
              "kkkkkkkk");

    // The two bytes of a value are alike if it has only 8 bits.
    const auto hasFineValues = [](const char* parameter) {
        // The parameter is set before the page, and the file has 16 bits for each colour.
        const std::string setup = "<< /Enable16BitTransparency " + std::string(parameter) + " >> setuserparams ";
        const std::string file =
            renderToFile(onePage("/A gs" + cells(0, 8), {"<< /ca 0.3 >>"}), setup, "fileband;bits=48");
        bool fine = false;
        // A value of 8 bits that is widened to 16 has two equal bytes. A light of 0.7 in 16 bits
        // is about 45,875, or B333, whose bytes differ. One such value is enough as proof.
        for (size_t i = header; i + 1 < file.size(); i += 2)
            fine |= file[i] != file[i + 1];
        return fine;
    };
    EXPECT_TRUE(hasFineValues("true"));
    EXPECT_FALSE(hasFineValues("false"));
}

// The device has only red, green and blue, so overprinting can be shown only by computing how the
// inks would look on top of each other.
TEST_F(PdfPages, simulatedOverprintKeepsSpotColours) {
    // From here on both the fill and the stroke colour are the ink that prints as cyan, with
    // overprint on.
    const std::string spot = "/A gs /Spot cs /Spot CS 1 scn 1 SCN";
    const Objects overprint = {"<< /OP true /op true >>", image(1, 1, rgb, "FFFF00"),
                               "<< /TR << /FunctionType 2 /Domain [0 1] /N 1e-4 >> >>"}; // makes grays white
    // In the first row white is laid over a cyan and over a black cell: the spot stays beneath it
    // but the black, which isn't a spot, goes. In the second a yellow image over cyan gives green,
    // and plain yellow beside it. In the last two a stroke that puts down no ink must leave the
    // cyan of its own fill.
    const std::pair<std::string, std::string> cases[] = {
        {"0 g" + cells(3) + spot + cells(0, 2) + "1 1 1 rg" + cells(1, 3), "CC......"},
        {"0 g" + cells(3) + spot + cells(0, 2) + "30 0 0 10 10 0 cm /B Do", "CGYY...."},
        {spot + " 0 0 0 0 K 20 w 0 0 20 10 re B", "CC......"},
        {"/C gs" + spot + " 0.5 G 20 w 0 0 20 10 re B", "CC......"},
    };
    for (const auto& [content, expected] : cases)
        EXPECT_EQ(cellsOf(renderDirectly(onePage(content, overprint), "<< /SimulateOverprint true >> setuserparams ")),
                  expected)
            << content;
}

// The number of plates isn't limited to a few, and blending has to work on the last as on the
// first.
TEST_F(PdfPages, transparencyReachesEveryOneOfManyPlates) {
    const auto page =
        open(PdfText(onePage("/A gs /Spot cs 1 scn" + cells(0, 8), {"<< /ca 0.5 >>"})).withTable())->getPage(0);
    CRenderParameters parameters;
    parameters.colorSpace = IDOMColorSpaceDeviceCMYK::create(root.get());
    parameters.width = width;
    parameters.height = height;
    // A hundred names that the page doesn't use push the real spot to the very end of the planes.
    for (int i = 0; i < 100; ++i)
        parameters.retainedSpots.push_back("Unused" + std::to_string(i));
    parameters.retainedSpots.push_back("Sky");
    // Four process inks and 101 spots make 105 planes, each a full picture in one common buffer.
    // The spots come after the inks in the order of their names in the list.
    std::vector<CFrameBufferInfo> planes(4 + parameters.retainedSpots.size());
    std::vector<uint8_t> pixels(planes.size() * planeSize);
    for (size_t i = 0; i < planes.size(); ++i)
        planes[i] = {pixels.data() + i * planeSize, 0, int32_t(width), 0};
    renderer->renderToFrameBuffers(page->getContent(), parameters, planes);
    // The index counts back from the end by half a plane, and then adds half a row, which is the
    // centre of the last plane. Half opacity of a full ink is 128.
    EXPECT_NEAR(pixels[pixels.size() - planeSize / 2 + width / 2], 128, 1);

    // A dithered page has planes for its images.
    const std::string dots =
        renderToFile(onePage("/A gs" + overPage + "/B Do", {"<< /ca 0.5 >>", image(2, 1, gray, "FF40")}),
                     "<< /Separations false /ProcessColorModel /DeviceGray >> setpagedevice ", "dither")
            .substr(header);
    size_t light = 0, dark = 0;
    // A row has 40 bytes of eight dots each. The first 20 belong to the white half and the others
    // to the gray one, and the set bits of each are counted.
    for (size_t i = 0; i < dots.size(); ++i)
        (i % (width / 8) < width / 16 ? light : dark) += static_cast<size_t>(std::popcount(uint8_t(dots[i])));
    EXPECT_EQ(light, 0);
    // The right half has planeSize / 2 dots. The gray has (255 - 64) / 255 = 0.75 of the ink, and
    // half opacity leaves 0.37 of the dots set.
    EXPECT_NEAR(double(dark) / (planeSize / 2), (255 - 0x40) / 255.0 / 2, 0.02);
}

// The spot /Spot prints as cyan, here under the name of one of the page's own colorants.
TEST_F(PdfPages, aSpotMayBeCalledLikeAProcessColour) {
    // The ink of /Spot is renamed in the text of the resources. Both names have the same kind of
    // entry, so nothing else of the colour space changes.
    Objects objects = onePage("/Spot cs 1 scn" + cells(0, 8), {});
    std::string& resources = objects[4];
    resources.replace(resources.find("/Sky"), 4, "/Red");
    const auto page = open(PdfText(objects).withTable())->getPage(0);
    // With keeps, the ink gets a plane of its own behind red, green and blue. Otherwise it is on
    // the list of dropped inks and leaves no trace. One pixel is enough, as the page has one
    // colour.
    const auto draw = [&](bool keeps) {
        CRenderParameters parameters;
        parameters.colorSpace = IDOMColorSpaceDeviceRGB::create(root.get());
        parameters.width = parameters.height = 1;
        (keeps ? parameters.retainedSpots : parameters.droppedSpots) = {"Red"};
        std::array<uint8_t, 4> pixel{};
        std::vector<CFrameBufferInfo> planes;
        for (size_t i = 0; i < (keeps ? 4 : 3); ++i)
            planes.push_back({&pixel[i], 0, 1, 0});
        renderer->renderToFrameBuffers(page->getContent(), parameters, planes);
        return pixel;
    };
    // Kept, the ink fills its plate and leaves the light white. Were it taken for the device's
    // red, or printed through its transform as cyan, one of the first three numbers would differ.
    EXPECT_EQ(draw(true), (std::array<uint8_t, 4>{255, 255, 255, 255}));
    // Dropped, it marks nothing. The fourth plane isn't handed over and so keeps the zero it began
    // with.
    EXPECT_EQ(draw(false), (std::array<uint8_t, 4>{255, 255, 255, 0}));
    // With this setting the ink is no longer told apart from the colorant. The renderer is made
    // anew under the variable, so that the setting holds for its whole life.
    const platform::scoped_environment setting("VEXA_DISABLE_SPOT_COLOR_RENAME", "1");
    renderer = IDrunRenderer::create(root);
    EXPECT_NE(draw(true), (std::array<uint8_t, 4>{255, 255, 255, 255}));
}

// The spot takes a plate of its own there, and prints as cyan where there is one for the opacity instead.
TEST_F(PdfPages, aSpotMayBeCalledLikeThePlateOfTheOpacity) {
    // The left half is black ink and the right half the spot, so that each of two pixels shows one
    // of them.
    Objects objects = onePage("0 0 0 1 k" + cells(0, 4) + "/Spot cs 1 scn" + cells(4, 4), {});
    std::string& resources = objects[4];
    resources.replace(resources.find("/Sky"), 4, "/VEXAAlphaAsSpot");
    const auto page = open(PdfText(objects).withTable())->getPage(0);
    using Planes = std::array<std::array<uint8_t, 2>, 5>;
    // The fifth plane is either the plate of the retained ink or the one for the opacity. Both
    // would go by the same name, which is why they are tried in turn and not together.
    const auto draw = [&](bool hasOpacity) {
        CRenderParameters parameters;
        parameters.colorSpace = IDOMColorSpaceDeviceCMYK::create(root.get());
        parameters.width = 2;
        parameters.height = 1;
        parameters.alpha = hasOpacity;
        if (!hasOpacity)
            parameters.retainedSpots = {"VEXAAlphaAsSpot"};
        Planes pixels{};
        std::vector<CFrameBufferInfo> planes;
        for (auto& plane : pixels)
            planes.push_back({plane.data(), 0, 1, 0});
        renderer->renderToFrameBuffers(page->getContent(), parameters, planes);
        return pixels;
    };
    // Without opacity the last plate has the ink: none on the left and all of it on the right.
    EXPECT_EQ(draw(false), (Planes{{{0, 0}, {0, 0}, {0, 0}, {255, 0}, {0, 255}}}));
    // With it, the right pixel turns to cyan in the first plane, and the last plane says that both
    // pixels are wholly covered.
    EXPECT_EQ(draw(true), (Planes{{{0, 255}, {0, 0}, {0, 0}, {255, 0}, {255, 255}}}));
}

TEST_F(PdfPages, thinLinesHaveAnOlderRule) {
    // The line is 1.45 pixels wide.
    const auto page =
        open(PdfText(onePage("/A gs .3625 w 5 1 m 75 9 l S", {"<< /SA true >>"})).withTable())->getPage(0);
    // Drawn by the present rule, before the variable exists. The page stays open, so that only the
    // renderer differs between the two pictures.
    const std::vector<uint8_t> now = render(*page);
    const platform::scoped_environment setting("VEXA_USE_OLD_THIN_LINE_RENDERING", "1");
    renderer = IDrunRenderer::create(root);
    // It is enough that the old rule gives another picture. What it gives isn't fixed here.
    EXPECT_TRUE(render(*page) != now);
}

TEST_F(PdfPages, preservedBlackInkStillOverprints) {
    // Cyan covers the page, and the spot is laid over it with overprint on.
    Objects objects = onePage("1 0 0 0 k" + cells(0, 8) + "/A gs /Spot cs 1 scn" + cells(0, 8), {"<< /op true >>"});
    std::string& resources = objects[4];
    // Now the spot has the name of the black ink, so it goes to the fourth plane instead of
    // turning into its alternate colour, which is cyan.
    resources.replace(resources.find("/Sky"), 4, "/Black");
    const auto page = open(PdfText(objects).withTable())->getPage(0);
    CRenderParameters parameters;
    parameters.colorSpace = IDOMColorSpaceDeviceCMYK::create(root.get());
    parameters.width = parameters.height = 1;
    uint8_t inks[4] = {};
    std::vector<CFrameBufferInfo> planes;
    for (uint8_t& ink : inks)
        planes.push_back({&ink, 0, 1, 0});
    // Preserving black treats that ink apart from the others. The two checks below show that this
    // doesn't turn the overprint into a knockout: the black is full and the cyan under it is still
    // there.
    renderer->setPreserveBlack(true, true);
    renderer->renderToFrameBuffers(page->getContent(), parameters, planes);
    EXPECT_EQ(inks[0], 255);
    EXPECT_EQ(inks[3], 255);
}

// A glyph without colours paints in the ink of its text and follows the overprint setting that
// holds when the letter is shown, although its procedure may be run or kept only once.
TEST_F(PdfPages, drawnLettersOverprintAsTheirTextDoes) {
    // Three letters in magenta stand on cyan, the first and third with overprint and the second
    // without. So the cyan has a gap in the second cell only, while magenta is in all three. A
    // glyph that kept the setting of its first use would leave no gap.
    const auto inks = renderInks(
        onePage("1 0 0 0 k" + cells(0, 8) + "0 1 0 0 k BT /A 10 Tf /C gs (a) Tj /D gs (a) Tj " + "/C gs (a) Tj ET",
                {drawnFont(7), square, "<< /op true /OPM 1 >>", "<< /op false >>"}));
    EXPECT_EQ(inks[0], (std::array<uint8_t, 8>{255, 0, 255, 255, 255, 255, 255, 255}));
    EXPECT_EQ(inks[1], (std::array<uint8_t, 8>{255, 255, 255}));
}

// What the mark before them did doesn't matter.
TEST_F(PdfPages, cellsInTheColourOfTheirMarkOverprintAsItDoes) {
    // The same three cells as with letters, but filled with a pattern without colours in a magenta
    // ink. Overprint is on, off and on again.
    Objects objects = onePage("1 0 0 0 k" + cells(0, 8) + "/Ink cs 1 /A scn /B gs" + cells(0) + "/C gs" + cells(1) +
                                  "/B gs" + cells(2),
                              {stream("/PatternType 1 /PaintType 2 /TilingType 1 /BBox [0 0 5 5] /XStep 5 /YStep 5 "
                                      "/Resources << >>",
                                      "0 0 5 5 re f"),
                               "<< /op true >>", "<< /op false >>"});
    // The page's usual spaces have no pattern space over this ink, so one is put in front of
    // /Index. The search must find that entry, which onePage() writes.
    std::string& resources = objects[4];
    resources.insert(resources.find("/Index "), "/Ink [/Pattern [/Separation /Magenta /DeviceCMYK << /FunctionType 2 "
                                                "/Domain [0 1] /N 1 /C0 [0 0 0 0] /C1 [0 1 0 0] >>]] ");
    const auto inks = renderInks(objects);
    // Only the second cell, which was filled without overprint, has lost its cyan. The cells are
    // drawn once and used for all three marks, so they can't carry the setting of the first.
    EXPECT_EQ(inks[0], (std::array<uint8_t, 8>{255, 0, 255, 255, 255, 255, 255, 255}));
    EXPECT_EQ(inks[1], (std::array<uint8_t, 8>{255, 255, 255}));
}

// The page has red, green and blue light, the group has inks. The functions are for the light.
TEST_F(PdfPages, transferFunctionsComeAfterTheInksOfGroups) {
    // The spot is given the name of the process ink below, so in the group that has inks it is one
    // of the four, while on the page it has to become light.
    const std::string cyan = "/Spot cs 1 scn";
    Objects objects =
        onePage("/A gs " + cyan + cells(0) + "/B Do",
                {inverting, form(cyan + cells(1), "/Group << /S /Transparency /CS /DeviceCMYK /I true >>")});
    // Renaming in the text keeps the tint transform, which gives the same cyan for devices without
    // that ink.
    std::string& resources = objects[4];
    resources.replace(resources.find("/Sky"), 4, "/Cyan");
    const std::vector<uint8_t> pixels = render(objects);
    // One pixel in the middle of the first cell, and one 40 pixels further in the second, which
    // the group has painted.
    const size_t first = height / 2 * width + 20, inGroup = first + 40;
    // Cyan has no red light, so the function that turns light around gives full red.
    EXPECT_GT(pixels[first], 200); // cyan is inverted
    // The group's cell has to look like the other one in all three planes. Had the function been
    // applied to the inks within the group, the conversion to light after it would give another
    // colour.
    for (size_t plane = 0; plane < 3; ++plane)
        EXPECT_NEAR(pixels[plane * planeSize + inGroup], pixels[plane * planeSize + first], 2);
}

// A transfer function belongs to the mark that is painted while it is set. It acts on the device's
// light and only where nothing is blended.
TEST_F(PdfPages, transferFunctionsReachEveryOpaqueMark) {
    // Red becomes cyan and white black where the function acts. Of four functions the third acts
    // on blue, so white loses its blue and is yellow. The last row shows both sides: marks in
    // Multiply and in the group stay red, and the normal marks between and after them become cyan.
    checkBothRoads({
        {"colours, until Q",
         "q /A gs 1 0 0 rg" + cells(0) + "0 0 0 0 k" + cells(1) + "Q 1 0 0 rg" + cells(2),
         {inverting},
         "CKR....."},
        {"one of four",
         "/A gs 1 g" + cells(0),
         {"<< /TR [/Identity /Identity " + ramp("1", "0") + " /Identity] >>"},
         "Y......."},
        {"a halftone's own before the others",
         "/A gs 1 0 0 rg" + cells(0) + "/B gs" + cells(1),
         {"<< /TR /Identity /HT << /HalftoneType 1 /Frequency 60 /Angle 45 /SpotFunction /SimpleDot "
          "/TransferFunction " +
              ramp("1", "0") + " >> >>",
          "<< /HT /Default >>"},
         "CR......"},
        {"images", "/A gs" + overPage + "/B Do", {inverting, image(2, 1, rgb, "FF0000 0000FF")}, "CCCCYYYY"},
        {"shadings",
         "/A gs /Pattern cs /B scn" + cells(0, 2),
         {inverting, gradient("/Coords [0 0 20 0] /Function " + ramp("1 0 0", "1 0 0"))},
         "CC......"},
        {"a shading's background",
         "/A gs /Pattern cs /B scn" + cells(0, 2),
         {inverting, gradient("/Background [1 0 0] /Coords [0 0 1 0] /Function " + ramp("0 1 0", "0 1 0"))},
         "CC......"},
        {"and without the functions that were in force before",
         "/A gs /B Do",
         {inverting, form("/D gs /Pattern cs /C scn" + cells(0, 2)),
          gradient("/Background [1 0 0] /Coords [0 0 1 0] /Function " + ramp("0 1 0", "0 1 0")), "<< /TR /Identity >>"},
         "RR......"},
        {"not the cells of a tiling pattern, which have their own",
         "/A gs /Pattern cs /B scn" + cells(0, 2) + "/C scn" + cells(2, 2),
         {inverting, tiles("1 0 0 rg" + cells(0, 2)), tiles("1 g" + cells(0, 2))},
         "RR......"},
        {"text", "/A gs 1 0 0 rg BT /B 10 Tf (a) Tj ET", {inverting, drawnFont(8), square}, "C......."},
        {"text that goes on",
         "1 0 0 rg BT /B 10 Tf (a) Tj /A gs (a) Tj ET",
         {inverting, drawnFont(8), square},
         "RC......"},
        {"nothing that a mask covers",
         "/A gs /B gs 1 0 0 rg" + cells(0, 8),
         {inverting, maskOf(8), group("1 g" + cells(0, 2))},
         "RR......"},
        {"the colour of a pattern that has none, also if it was set before",
         "/Tinted cs 0 /B scn /A gs" + cells(0, 2) + "/C gs" + cells(2, 2),
         {inverting, tiles(cells(0, 2), 2), "<< /BM /Multiply >>"},
         "CCRR...."},
        {"a group that blends in other colorants",
         "/A gs /B Do",
         {inverting, group("1 g" + cells(0) + "/C gs 0 g" + cells(7), "/I true /CS /DeviceCMYK"),
          "<< /BM /Multiply >>"},
         "K......K"},
        {"nor a mask's backdrop",
         "/A gs /B gs" + cells(0, 8),
         {inverting, "<< /SMask << /S /Luminosity /G 8 0 R /BC [0] >> >>", group("1 g" + cells(2), "/CS /DeviceGray")},
         "..K....."},
        {"nor what is blended, alone or in a group, but opaque marks after it",
         "/A gs 1 0 0 rg /B gs" + cells(0) + "q /C gs" + cells(1) + "Q" + cells(2) + "/B gs /D Do /C gs" + cells(4),
         {inverting, "<< /BM /Multiply >>", "<< /BM /Normal >>", group(cells(3))},
         "RCRRC..."},
    });
}

// Cells of 7.4 pixels, each a checkerboard of 2 by 2.
TEST_F(PdfPages, aMaskThatFillsItsCellsGoesOnFromCellToCell) {
    // The coloured pattern and the one that takes its colour from the mark go different ways to
    // the same picture, so both are tried.
    for (const bool coloured : {true, false}) {
        // The box is 1.85 points, which is 7.4 pixels, and the mask of two by two samples fills
        // it. A sample is thus 3.7 pixels wide.
        const std::string cell = stream("/PatternType 1 /TilingType 1 /BBox [0 0 1.85 1.85] /XStep 1.85 /YStep 1.85 "
                                        "/Resources << >> /PaintType " +
                                            std::string(coloured ? "1" : "2"),
                                        "1.85 0 0 1.85 0 0 cm BI /W 2 /H 2 /IM true /F /AHx ID 80 40> EI");
        const Objects objects =
            onePage((coloured ? "/Pattern cs /A scn" : "/Tinted cs 1 /A scn") + cells(0, 8), {cell});
        const std::vector<uint8_t> pixels = render(objects);
        int longest = 0, run = 0;
        // Looks through the first pixel row for the longest stretch of one colour. The count
        // starts again at 1 with each change.
        for (uint32_t x = 1; x < width; ++x)
            longest = std::max(longest, run = pixels[x] == pixels[x - 1] ? run + 1 : 1);
        // Samples of 3.7 pixels cover three or four pixels each. If cells were rounded one by one,
        // a gap or a doubled column at their seams would make a run of five or more, or of other
        // lengths.
        EXPECT_EQ(longest, 4) << coloured; // pixels of one colour in a row
        EXPECT_TRUE(renderDirectly(objects) == pixels) << coloured;
    }
}

// Each pixel covers two dots of the image, a black and a white one.
TEST_F(PdfPages, anImageOfFineDotsShowsItsToneWhateverElseIsInTheCell) {
    // These come behind the pattern in the list, so they are /B to /E. Apart from the image they
    // are one pixel large or not painted at all.
    const Objects others = {image(8, 1, gray, "00FF00FF00FF00FF"), group("0 0 .25 .25 re f"),
                            stream("/Subtype /Form /BBox [0 0 .5 .5]", "0 0 .25 .25 re f"),
                            gradient("/Coords [0 0 1 0] /Function " + ramp("1 0 0", "0 0 1"))};
    // The image alone, with a group, with a form, and with a gradient as the current colour that
    // nothing uses. Each may lead to another way of drawing the cell, but the tone must be the
    // same.
    for (const std::string content : {"/B Do", "/B Do /C Do", "/B Do /D Do", "/Pattern cs /E scn /B Do"}) {
        Objects objects = others;
        // The pattern goes to the front, which makes it /A and moves the others on by one letter.
        objects.insert(objects.begin(), stream("/PatternType 1 /PaintType 1 /TilingType 1 /Resources 5 0 R "
                                               "/BBox [0 0 1 1] /XStep 1 /YStep 1",
                                               content));
        const Objects page = onePage("/Pattern cs /A scn" + cells(0, 8), objects);
        // A cell is one point, or 4 by 4 pixels, and the image has eight samples across. So each
        // pixel averages one black and one white sample to 127 or 128. The additional mark takes
        // one of the sixteen pixels, so at least 15 / 16 must have that tone.
        for (const std::vector<uint8_t>& pixels : {render(page), renderDirectly(page)})
            EXPECT_GE(std::ranges::count_if(pixels, [](uint8_t v) { return v == 127 || v == 128; }),
                      std::ssize(pixels) * 15 / 16)
                << content;
    }
}

// In turned cells as small as these, the order of the marks decides what is seen of each.
TEST_F(PdfPages, overprintOutsideDoesNotReorderTheMarksOfCells) {
    // The cell is a third of a point wide, little more than a pixel, and holds a yellow triangle
    // and then a blue one that partly covers it. So nearly each pixel shows what remains of both.
    const std::string cell = stream("/PatternType 1 /PaintType 1 /TilingType 3 /BBox [0 0 .33 .33] /XStep .33 "
                                    "/YStep .33 /Matrix [.9 -.4 .1 .9 0 0]",
                                    "1 1 0 rg 0 .3 m .3 .1 l .1 .1 l h f 0 0 1 rg .2 .2 m .3 .2 l .1 0 l h f");
    const std::string fill = cells(0) + "/Pattern cs /A scn" + cells(0, 8);
    // The first picture has no overprint anywhere. It is the model for both roads below.
    const std::vector<uint8_t> plain = render(onePage(fill, {cell}));
    // The only change is that overprint is on when the page fills. Nothing lies beneath that it
    // could keep visible in these colours, so not one pixel may differ.
    const Objects overprinting = onePage("/B gs" + fill, {cell, "<< /op true >>"});
    EXPECT_TRUE(render(overprinting) == plain);
    EXPECT_TRUE(renderDirectly(overprinting) == plain);
}

// Each cell's content sets its own opacity, and this must be noticed even if the same setting was
// made before on the page.
TEST_F(PdfPages, cellsHaveTheirOwnTransparencyAlsoWhereAnEarlierMarkHadTheSame) {
    // The page draws a square at half opacity and restores its state. Then the tile sets the very
    // same graphics state. If it was taken to be still in force, the tiles would be black instead
    // of gray.
    checkBothRoads({{"",
                     "q /A gs" + cells(0) + "Q /Pattern cs /B scn" + cells(4, 2),
                     {"<< /ca 0.5 >>", tiles("/A gs" + cells(0))},
                     "k...k..."}});
}

// The engine draws the same cells, whether it gets them from the document or through the page model.
TEST_F(PdfPages, cellsAreTheSameOnBothRoads) {
    // The matrix turns or mirrors the cells, so that they lie at fractions of pixels. A paint type
    // of 2 is for a pattern that takes its colour from the page.
    const auto cell = [](const std::string& size, const std::string& step, const std::string& matrix,
                         const std::string& content, const std::string& paintType = "1") {
        return stream("/PatternType 1 /TilingType 2 /Resources 5 0 R /PaintType " + paintType + " /BBox [0 0 " + size +
                          "] " + step + " /Matrix [" + matrix + "]",
                      content);
    };
    // Four different lines, each repeated, give 160 hexadecimal bytes. They serve as an image of 2
    // by 40 samples and as one of 40 by 2.
    std::string dots;
    for (const char* two : {"00 ", "A0 ", "E0 ", "40 "})
        for (int i = 0; i < 20; ++i)
            dots += two;
    const std::string fill = "/Pattern cs /A scn" + cells(0, 8);
    // Each case has once more to do with a decision that the two roads could take differently:
    // where a turned clip ends, how a distance of 8.5 pixels or of 2.125 is rounded, or how small
    // a mask may become. The whole picture is compared, since the letters would be the same.
    const struct {
        const char* what;
        Objects objects;
    } cases[] = {
        {"a mask that is clipped, painted through a turned one",
         onePage("/Tinted cs 0 /A scn 60 8 -7 9 12 1 cm /C Do",
                 {cell("4.7 8.4", "/XStep 4.7 /YStep 8.4", "0 1 -1 0 1.3 .4",
                       "2 4.5 2 2 re W n 4.7 0 0 8.4 0 0 cm /B Do", "2"),
                  image(3, 8, "/ImageMask true", "40 A0 60 80 20 E0 40 20"), image(1, 1, "/ImageMask true", "00")})},
        {"dots whose distance is now two pixels, now three",
         onePage("/Pattern cs /A scn BT /B 60 Tf 8 -2 Td (ABWABW) Tj ET",
                 {cell("2.125 2.125", "/XStep 2.125 /YStep 2.125", "-1 0 0 1 0 0", ".3 1 .2 .7 re f"), helvetica},
                 "/MediaBox [0 0 320 40]")},
        {"letters through a clip in turned cells",
         onePage(fill, {cell("2.4 2.4", "/XStep 2.4 /YStep 2.4", "-.26 .97 -.97 -.26 .5 -5",
                             ".2 .2 1.4 1.3 re W n BT /B 1.4 Tf .1 .4 Td (Wg8) Tj ET"),
                        helvetica})},
        {"a mark that is much smaller than its soft mask",
         onePage(fill, {cell(".7 .9", "/XStep .7 /YStep .9", "0 1 -1 0 .3 .4", "/B gs .33 .07 .1 .1 re f"),
                        "<< /SMask << /S /Luminosity /G 8 0 R /BC [.7] >> >>",
                        group("1 g 0 0 1 1 re f", "/CS /DeviceGray")})},
        {"a turned image in turned cells", onePage(fill, {cell(".8 .8", "/XStep .8 /YStep .8", "-.14 .99 -1.3 -.14 2 3",
                                                               ".38 .33 -.3 .41 .18 -.1 cm /B Do"),
                                                          image(2, 40, gray, dots)})},
        {"a cell in a smaller one",
         onePage(fill, {cell("1.2 1.2", "/XStep 1.2 /YStep 1.2", "1 0 0 1 0 0", "/Pattern cs /B scn .2 .2 .9 .9 re f"),
                        cell("5.5 5.5", "/XStep 5.5 /YStep 5.5", "-.7 -.71 .65 -.7 5 1", "5.5 0 0 5.5 0 0 cm /C Do"),
                        image(40, 2, gray, dots)})},
    };
    for (const auto& c : cases) {
        const std::vector<uint8_t> pixels = render(c.objects);
        // Makes sure that the page isn't empty on the first road. Two white pages would be equal,
        // too.
        EXPECT_GT(std::ranges::count_if(pixels, [](uint8_t v) { return v < 255; }), 100) << c.what;
        EXPECT_TRUE(renderDirectly(c.objects) == pixels) << c.what;
    }
}

// The rule makes no difference to a rectangle.
TEST_F(PdfPages, clipsMoveWithTurnedCellsWhateverTheirRule) {
    // The two pictures are indexed by the rule: false for the nonzero one and true for the
    // even-odd one.
    std::vector<uint8_t> pictures[2];
    for (const bool evenOdd : {false, true})
        pictures[evenOdd] = render(
            onePage("/Tinted cs 0 /A scn" + cells(0, 8),
                    {stream("/PatternType 1 /TilingType 2 /PaintType 2 /BBox [0 0 2.4 2.4] /XStep 2.4 /YStep 2.4 "
                            "/Matrix [-.26 .97 -.97 -.26 .5 -5]",
                            std::string(".4 .9 .5 1.3 re ") + (evenOdd ? "W*" : "W") + " n .4 1.2 .9 1 re f")}));
    // The clip and the fill overlap only in part, so this makes sure that some black has remained
    // to be compared.
    EXPECT_NE(std::ranges::count(pictures[0], 0), 0);
    EXPECT_TRUE(pictures[0] == pictures[1]);
}

// Both clips touch pixels that lie outside the area which they have in common.
TEST_F(PdfPages, shadingsFillAllPixelsOfTwoClips) {
    // Two triangles that meet in a small area. The second W cuts the first clip further.
    const std::string clips = "9 1 m 5 2 l 4 8 l h W n 7 0 m 5 3 l 3 1 l h W n ";
    const auto painted = [](const std::vector<uint8_t>& pixels) { return std::ranges::count(pixels, 0); };
    // With this box a point is one pixel, so the triangles have just a few pixels and any one of
    // them counts.
    const char* const large = "/MediaBox [0 0 320 40]"; // Its pixels are as large as points.
    // The model is an ordinary fill that covers both clips.
    const auto expected = painted(render(onePage(clips + "0 0 9 9 re f", {}, large)));
    EXPECT_GT(expected, 0);
    // The same clips around a black gradient that is extended at both ends, so it would cover
    // everything. It stands in a form with resources of its own. It has to reach the same number
    // of pixels as the fill.
    const Objects objects =
        onePage("/A Do",
                {stream("/Subtype /Form /BBox [0 0 80 10] /Resources << /Shading << /A 7 0 R >> >>", clips + "/A sh"),
                 "<< /ShadingType 2 /ColorSpace /DeviceRGB /Coords [0 0 9 0] /Extend [true true] /Function " +
                     ramp("0 0 0", "0 0 0") + " >>"},
                large);
    EXPECT_EQ(painted(render(objects)), expected);
}

// Only a page that needs blending goes through the space of its page group, here gray. Red tells
// which happened: it stays red or becomes a gray of about 76, which is near enough to k.
TEST_F(PdfPages, aPageWithTransparencyIsCompositedInTheSpaceOfItsGroup) {
    // The first row makes the last cell translucent, and so the page is composited. In the others
    // a translucent state or pattern is at hand but has no part in what is painted: invisible
    // text, an image under a pattern colour, an opacity for strokes where nothing is stroked, or a
    // mark that is wholly clear.
    const std::pair<const char*, const char*> cases[] = {
        {"/A gs", "k."},
        {"BT 3 Tr /B 10 Tf (a) Tj ET", "R."},
        // An image shows nothing of the pattern that is the colour.
        {"q /Pattern cs /D scn BI /W 1 /H 1 /BPC 8 /CS /G /F /AHx ID FF> EI Q", "R."},
        // Nothing here is stroked.
        {"/E gs", "R."},
        {"/F gs", "R."}};
    for (const auto& [more, expected] : cases) {
        const Objects objects = onePage("1 0 0 rg" + cells(0) + more + cells(7),
                                        {"<< /ca .5 >>", drawnFont(8), stream("", "9 0 d0"), tiles("/A gs" + cells(0)),
                                         "<< /CA .5 >>", "<< /ca 0 >>"},
                                        "/Group << /S /Transparency /CS /DeviceGray >>");
        // Only the first two cells are compared, as the last one looks different in each case.
        EXPECT_EQ(cellsOf(render(objects)).substr(0, 2), expected) << more;
        EXPECT_EQ(cellsOf(renderDirectly(objects)).substr(0, 2), expected) << more << ", directly";
    }
}

// The right edge has a translucent mark, which reaches all bands or one of many.
TEST_F(PdfPages, opaqueMarksLookTheSameWhereverTheirPageBlends) {
    // The marks are of many kinds and in RGB, gray and CMYK, with fills, text, thin and wide
    // lines, an image, a gradient, a stencil and a group. All of them are opaque.
    const std::string marks =
        "0 0 1 rg" + cells(0) +
        ".2 .3 0 .1 k 2 1 m 9 3 l 5 8 l f 0 0 0 1 k 4 0 12 5 re f 12 6 3 3 re f "
        "BT /C 6 Tf 20 1 Td (Over) Tj ET 1 0 0 0 k 22 2 9 2 re f /D gs .5 G 0 w 33 0 m 38 8 l S 2 w 36 0 m 41 8 l S "
        "q 8 0 0 6 42 1 cm /E Do Q q 50 1 8 6 re W n /Pattern cs /F scn 50 1 8 6 re f Q "
        "1 0 0 rg q 6 0 0 6 60 1 cm BI /IM true /W 2 /H 2 /F /AHx ID 80 40> EI Q /G Do 0 .6 .2 0 k 44 2 30 1 re f ";
    const Objects objects = {"<< /ca .5 >>",
                             "<< /op true /OP true /OPM 1 >>",
                             helvetica,
                             "<< /op false /OP false >>",
                             image(2, 2, rgb, "FF8000 008040 4080C0 102030"),
                             gradient("/Coords [50 0 58 0] /Function " + ramp("1 0 0", "0 0 1")),
                             group("0 .5 0 rg 68 1 4 4 re f 1 .5 0 0 k 70 3 4 4 re f", "/I true /CS /DeviceRGB")};
    // The picture is 2560 pixels wide, and the comparison ends at column 2496, which is 78 points.
    // The translucent mark begins at 79, so it stays out of the comparison with some room to
    // spare.
    constexpr uint32_t scale = 8, seen = width * scale * 78 / 80;
    // The page group blends in inks, gray or light, and for inks overprint is tried, too, since
    // then marks depend on what lies beneath them.
    for (const auto& [space, overprint] : {std::pair<std::string, std::string>{"/DeviceCMYK", ""},
                                           {"/DeviceCMYK", "/B gs "},
                                           {"/DeviceGray", ""},
                                           {"/DeviceRGB", ""}}) {
        // The argument completes a rectangle that begins at x = 79. With it the caller decides how
        // high the translucent mark is.
        const auto paint = [&](const std::string& translucent) {
            const Objects page = onePage(overprint + marks + "/A gs 79 " + translucent + " re f", objects,
                                         "/Group << /S /Transparency /I true /CS " + space + " >>");
            return render(*open(PdfText(page).withTable())->getPage(0), scale);
        };
        // The first is a single square point at the top edge, the second as high as the page. If a
        // band without anything translucent skipped the blending space, its opaque colours could
        // come out differently from those of a band that has some.
        const std::vector<uint8_t> some = paint("9 1 1"), all = paint("0 1 10");
        size_t differences = 0;
        // The planes follow each other and have rows of the same length, so the remainder is the
        // column in any of them.
        for (size_t i = 0; i < all.size(); ++i)
            differences += i % (width * scale) < seen && some[i] != all[i];
        EXPECT_EQ(differences, 0U) << space << overprint;
    }
}

// A page that is composited in gray loses its colours.
TEST_F(PdfPages, whatIsNeverSeenDoesNotMakeAPageComposited) {
    // Each case sets something translucent that isn't seen: restored before any mark, in a layer
    // that is off, beside the page, outside the clip, or in a pattern that fills nothing visible.
    const std::string cases[] = {"q /A gs Q",
                                 "/OC /L BDC q /B gs" + cells(7) + "Q EMC",
                                 "q 10 0 0 10 70 0 cm /B gs /D Do Q",
                                 "q /B gs" + cells(9) + "Q",
                                 "q 0 0 9 9 re W n /B gs" + cells(7) + "Q",
                                 "q 1 0 0 1 90 0 cm /C Do Q",
                                 "q /B gs 1 0 0 1 90 0 cm /C Do Q",
                                 "q /Pattern cs /F scn" + cells(9) + "Q"};
    for (const std::string& more : cases) {
        // The page group is gray, so the red of the two real squares would be lost if the page was
        // composited. The group and the tiles in the list do contain translucent marks.
        Objects objects =
            onePage("1 0 0 rg" + cells(0) + more + cells(6),
                    {maskOf(8), "<< /ca .5 >>", group(".5 g /B gs" + cells(0, 8)),
                     image(1, 1, gray + "/OC 10 0 R", "00"), "<< /Type /OCG /Name (off) >>", tiles("/B gs" + cells(0))},
                    "/Group << /S /Transparency /CS /DeviceGray /I true >>");
        // Object 10 is a layer that is off by default. The image names it in its /OC entry, and
        // the content by way of the property /L.
        objects[0] = "<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [10 0 R] /D << /OFF [10 0 R] >> >> >>";
        // Puts the property list behind the two brackets that open the resources.
        objects[4].insert(2, " /Properties << /L 10 0 R >>");
        // Layers in a file of this version are only regarded with both parameters set. The page
        // model below needs no such setup for the same result.
        EXPECT_EQ(cellsOf(renderDirectly(objects,
                                         "<< /OptionalContent true /OptionalContentInOldPDF true >> setuserparams ")),
                  "R.....R.")
            << more;
        EXPECT_EQ(cellsOf(render(objects)), "R.....R.") << more << ", through the page model";
    }
}

// A clip shows each pixel that it touches.
TEST_F(PdfPages, aMarkThatSharesOnlyPixelsWithItsClipIsTranslucentToo) {
    // The clip ends at 10.1 points, or 40.4 pixels, and the fill begins at 10.15, or 40.6. They
    // have no area in common, but both touch pixel 40.
    const Objects objects = onePage("0 0 10.1 10 re W n /A gs 10.15 0 5 10 re f", {"<< /ca 0.5 >>"});
    // The set has just two values: white, and black at half opacity. Without the column of pixel
    // 40 there would be only white, and if the mark was taken for opaque there would be 0 instead
    // of 127.
    for (const std::vector<uint8_t>& pixels : {render(objects), renderDirectly(objects)})
        EXPECT_EQ(std::set(pixels.begin(), pixels.end()), std::set<uint8_t>({127, 255}));
}

// At a quarter of these sizes, one edge or another lands within the outermost pixels by rounding.
TEST_F(PdfPages, whatLiesBesideThePaperDoesNotShowAtItsEdge) {
    // One plane of gray is enough here, since only white or not white is asked for.
    CRenderParameters parameters;
    parameters.colorSpace = IDOMColorSpaceDeviceGray::create(root.get());
    // The lengths are tried one after another, because which edge is rounded inwards changes with
    // the scale. The other side has only 9 pixels, which keeps the many renderings short.
    for (uint32_t length = 2801; length < 2860; ++length) {
        // Four rectangles lie directly against the paper of 300 by 400 points, one on each side.
        // They touch it but have no area in common with it.
        const std::string around = "300 -9 99 999 re f -99 400 999 9 re f -9 -9 9 999 re f -9 -9 999 9 re f ";
        // The same for clips: the fill covers the paper but the clip lies beside it, once to the
        // right and once below.
        const std::string clips = "q 300 0 9 999 re W n 0 0 999 999 re f Q q 0 -9 999 9 re W n -9 -9 999 999 re f Q";
        const auto document = open(PdfText(onePage(around + clips, {}, "/MediaBox [0 0 300 400]")).withTable());
        // The length is taken as the width and then as the height, so that vertical and horizontal
        // edges are both tested.
        for (const bool wide : {true, false}) {
            parameters.width = wide ? length : 9;
            parameters.height = wide ? 9 : length;
            std::vector<uint8_t> pixels(size_t{9} * length);
            renderer->renderToFrameBuffers(document->getPage(0)->getContent(), parameters,
                                           {{pixels.data(), 0, int32_t(parameters.width), 0}});
            // The paper must be wholly white. A single dark pixel at an edge fails for this
            // length.
            EXPECT_EQ(std::count(pixels.begin(), pixels.end(), 255), ptrdiff_t(pixels.size())) << length << wide;
        }
    }
}

// The samples look like the end of the image, and content after it.
TEST_F(PdfPages, imagesInContentAreReadWholeThoughNobodySeesThem) {
    // Its length is used as the width of the image, so each of the two rows is this text. Read as
    // operators it would end the image and paint most of the page blue.
    const std::string samples = " EI 0 0 1 rg -9 0 99 9 re f ";
    // The image has no filter, so the number of its bytes follows from its size and the eight
    // bits. Whoever skips an unseen image has to count them and can't search for EI.
    const std::string drawn = " 10 0 0 10 20 0 cm BI /W " + std::to_string(samples.size()) + " /H 2 /BPC 8 /CS /G ID " +
                              samples + samples + " EI Q";
    // The image lies in the third cell, and either the clip of the first cell or an opacity of
    // zero hides it. The red square after it proves that reading went on at the right place, with
    // the colour from before the image.
    checkBothRoads({{"outside the clip", "1 0 0 rg q 0 0 10 10 re W n" + drawn + cells(3), {}, "...R...."},
                    {"wholly transparent", "1 0 0 rg q /A gs" + drawn + cells(3), {"<< /ca 0 >>"}, "...R...."}});
}

// Filters would take what follows such an image for its data.
TEST_F(PdfPages, imagesInContentMayLackTheEndMarkOfTheirFilter) {
    // Eight samples of one bit make a single byte of data, so the image needs very little before
    // its end is due.
    const std::string start = "q 10 0 0 10 20 0 cm BI /W 8 /H 1 /BPC 1 /CS /G ";
    const std::string red = "\nEI Q 1 0 0 rg" + cells(4);
    // Two characters in base 85 give one zero byte, and so does a run of length one. Neither has
    // its end mark. The black third cell shows that the data were enough, and the red fifth one
    // that the operators behind EI weren't swallowed.
    checkBothRoads({{"text in base 85", start + "/F /A85 ID !!" + red, {}, "..K.R..."},
                    {"runs", start + "/F /RL ID " + std::string(2, '\0') + red, {}, "..K.R..."}});
}

// An annotation is painted after the page's content but blends in the same page group.
TEST_F(PdfPages, annotationsAreCompositedWithThePage) {
    // The translucent square makes the page one that is composited in gray. The appearance of the
    // annotation is a red group over the first cell.
    const Objects objects = onePage("/A gs" + cells(7), {"<< /ca .5 >>", group("1 0 0 rg" + cells(0))},
                                    "/Group << /S /Transparency /CS /DeviceGray >> "
                                    "/Annots [<< /Subtype /Stamp /F 4 /Rect [0 0 80 10] /AP << /N 7 0 R >> >>]");
    // The red has become gray, so the annotation went through the page's space. Painted on top of
    // the finished page it would have stayed red.
    EXPECT_EQ(cellsOf(renderDirectly(objects)).substr(0, 2), "k.");
}

// The images lie on their side, with the first row on the left.
TEST_F(PdfPages, aMaskWithRowsOfItsOwnStaysInPlace) {
    // The image and its mask have different numbers of rows, and with this matrix rows become
    // columns on the page.
    const std::string lying = "0 10 -80 0 80 0 cm /A Do", masked = rgb + "/Mask 7 0 R",
                      mask = "/ImageMask true /BitsPerComponent 1";
    // In the first case the image changes from red to blue at 40 points, and the first of three
    // mask rows hides everything up to 26.7. The centre of the third cell is at 25 and is hidden,
    // that of the fourth at 35 is red. In the second case the lower mask row hides all beyond 40,
    // where the green ends early.
    checkBothRoads({
        {"two rows and three",
         lying,
         {image(1, 2, masked, "FF0000 0000FF"), image(1, 3, mask, "80 00 00")},
         "...RBBBB"},
        {"three and two", lying, {image(1, 3, masked, "FF0000 00FF00 0000FF"), image(1, 2, mask, "00 80")}, "RRRG...."},
    });
}

// The first row shows only its beginning.
TEST_F(PdfPages, aMaskedRowHasItsColoursWhereTheOneBeforeWasHidden) {
    // The image has a black row and a gray one and lies on its side. The mask shows of the first
    // row only the first third, which is at the edge of the page, so the left half is white in the
    // middle. The second row shows as a whole and must be gray there, not black or a remnant of
    // what was hidden.
    checkBothRoads({{"black and gray",
                     "0 10 -80 0 80 0 cm /A Do",
                     {image(100, 2, gray + "/Mask 7 0 R", std::string(200, '0') + std::string(200, '8')),
                      image(3, 2, "/ImageMask true /BitsPerComponent 1", "60 00")},
                     "....kkkk"}});
}

TEST_F(PdfPages, slantedRowsOfATranslucentMaskedImagePaintNoPixelTwice) {
    // A mask of 200 samples needs 50 digits in a row. Odd rows hide four samples close to the
    // start, so neighbouring rows differ and can't be joined into one large shape.
    std::string lines;
    for (int row = 0; row < 200; ++row)
        lines += (row % 2 ? "0F" : "00") + std::string(48, '0');
    const std::string mask = "/ImageMask true /BitsPerComponent 1";
    // The first mask has two rows for each row of the image, and the second fewer rows than the
    // image and a width that isn't a whole number of bytes.
    const std::string masks[] = {image(200, 200, mask, lines), image(101, 20, mask, std::string(520, '0'))};
    for (const std::string& masking : masks) {
        const Objects objects =
            onePage("/C gs 70 30 -30 70 30 -30 cm /A Do",
                    {image(100, 100, gray + "/Mask 7 0 R", std::string(20000, '0')), masking, "<< /ca .5 >>"});
        // Black at half opacity is 127. Where two slanted strips overlapped in a pixel, it would
        // be painted twice and come out near 64, so the darkest pixel of the page tells.
        for (const std::vector<uint8_t>& pixels : {render(objects), renderDirectly(objects)})
            EXPECT_NEAR(std::ranges::min(pixels), 127, 1);
    }
}

TEST_F(PdfPages, anInterpolatedMaskIsAsSmoothWithRowsOfItsOwn) {
    // An image of three rows under a mask of four, whose samples are to be smoothed. The rows of
    // the two don't coincide, so the picture has to be put together in strips.
    const Objects objects = onePage(
        overPage + "/A Do", {image(1, 3, gray + "/Mask 7 0 R", "000000"),
                             image(4, 4, "/ImageMask true /BitsPerComponent 1 /Interpolate true", "60 90 90 60")});
    const std::vector<uint8_t> pixels = render(objects);
    // Guards against an empty page. The comparison after it covers the smoothed edges as well.
    EXPECT_GT(std::count(pixels.begin(), pixels.end(), 0), 0);
    EXPECT_EQ(pixels, renderDirectly(objects));
}

// A third of the page's 320 pixels is shown. Those at its edges have their centres outside.
TEST_F(PdfPages, aMaskIsNoWiderWhereItShowsOnePartOnly) {
    // The mask has three samples and hides the first and the last, so the middle third of the page
    // shows.
    const Objects objects = onePage(overPage + "/A Do", {image(2, 1, gray + "/Mask 7 0 R", "0000"),
                                                         image(3, 1, "/ImageMask true /BitsPerComponent 1", "A0")});
    // The third runs from 106.67 to 213.33. Pixel 106 has its centre at 106.5, just outside, and
    // so has pixel 213, which leaves 107 to 212, or 106 pixels. Counting all pixels that are
    // touched would give 108.
    for (const std::vector<uint8_t>& pixels : {render(objects), renderDirectly(objects)})
        EXPECT_EQ(std::count(pixels.begin(), pixels.begin() + width, 0), 106);
}

// The mask has a single row of its thousand.
TEST_F(PdfPages, theThinnestLinesOfAFineMaskStay) {
    // A row of 1000 bits takes 250 digits. The row with number 500 is the only one that is set,
    // and 499 empty ones follow.
    constexpr int rows = 1000, rowDigits = 250;
    const std::string empty(500 * rowDigits, '0'), full(rowDigits, 'F'), rest((rows - 501) * rowDigits, '0');
    const Objects objects = onePage(
        overPage + "/A Do", {image(1, 1, gray + "/SMask 7 0 R", "00"),
                             image(1000, rows, "/ColorSpace /DeviceGray /BitsPerComponent 1", empty + full + rest)});
    const std::vector<uint8_t> pixels = render(objects);
    // The page has 40 pixel rows, so 25 rows of the mask fall on each. Picking one of them, or
    // averaging and rounding down, could lose the line. Some pixels have to be black.
    EXPECT_GT(std::ranges::count(pixels, 0), 0);
    EXPECT_TRUE(pixels == renderDirectly(objects));
}

// A smoothed pixel has eight samples of the mask in each direction, and any other four.
TEST_F(PdfPages, aScreenInAFineMaskKeepsItsTone) {
    // Each screen is four lines of eight samples. The first has 2 of 32 set, which is a tone of 1
    // / 16, and the other two have half of them. The smoothed value is what remains of 255: 239
    // and 127.
    const struct {
        const char* rows[4]; // They are repeated, and so are the eight samples of each.
        double tone;
        uint8_t smoothed;
    } screens[] = {
        {{"88", "00", "00", "00"}, 1.0 / 16, 239},
        {{"66", "66", "66", "66"}, 1.0 / 2, 127},
        {{"00", "FF", "FF", "00"}, 1.0 / 2, 127},
    };
    for (const auto& given : screens) {
        std::string rows;
        // There are 160 rows of 160 bytes, or 1280 samples. At 320 by 40 pixels each pixel gets 4
        // by 4 of them, and at half that resolution 8 by 8.
        for (int row = 0; row < 160; ++row)
            for (int byte = 0; byte < 160; ++byte)
                rows += given.rows[row % 4];
        const std::string screen = image(1280, 160, "/ImageMask true /BitsPerComponent 1 /Decode [1 0]", rows);
        const std::string dot = image(1, 1, gray + "/Mask 7 0 R", "00");
        const std::string picture = image(1280, 160, gray + "/Mask 7 0 R", std::string(size_t{2} * 1280 * 160, '0'));
        // The same screen is used in four ways: as a stencil, as the mask of a single black
        // sample, as the mask of an image of equal size, and as a stencil in tiles.
        const std::pair<std::string, Objects> uses[] = {
            {overPage + "/A Do", {screen}},
            {overPage + "/A Do", {dot, screen}},
            {overPage + "/A Do", {picture, screen}},
            {"/Pattern cs /B scn 0 0 80 10 re f", {screen, tiles(overPage + "/A Do")}},
        };
        for (const auto& [content, objects] : uses) {
            const Objects page = onePage(content, objects);
            const auto marks = open(PdfText(page).withTable())->getPage(0)->getContent();
            // The smoothed picture is made at 144 dpi. It is read line by line into a buffer of
            // the length that the frame gives.
            const auto frame = renderer->renderAntiAliased(marks, 144, 3)->getImageFrame(root.get());
            std::vector<uint8_t> row(frame->getRowBytes());
            for (uint32_t y = 0; y < frame->getHeight(); ++y) {
                frame->readScanLine(row.data(), row.size());
                // On a smoothed page a pixel shows the tone itself, and since the screen repeats
                // within it, all bytes of all lines are equal. The first line that differs ends
                // the test.
                ASSERT_EQ(std::ranges::count(row, given.smoothed), std::ssize(row)) << given.rows[1] << ' ' << y;
            }
            const std::vector<uint8_t> pixels = render(page);
            // A page without smoothing has only black and white pixels, so the tone is the share
            // of black ones. One per cent may be lost to the edges.
            EXPECT_NEAR(double(std::ranges::count(pixels, 0)) / double(pixels.size()), given.tone, 0.01)
                << given.rows[1];
        }
    }
}

// Each pixel has three samples in each direction. As every fourth is set, every fourth row and column of pixels is
// empty.
TEST_F(PdfPages, aScreenKeepsItsToneAcrossEmptyPixels) {
    // Of four samples in each direction only one is set, so the tone is 1 / 16. With three samples
    // to a pixel a whole pixel can have none, and its share mustn't be lost or spread wrongly.
    std::string rows;
    for (int row = 0; row < 120; ++row)
        rows += std::string(960 / 4, row % 4 ? '0' : '8');
    const std::vector<uint8_t> pixels = render(
        onePage(overPage + "/A Do", {image(960, 120, "/ImageMask true /BitsPerComponent 1 /Decode [1 0]", rows)}));
    // The black pixels together have to make up the tone, although single ones can't.
    EXPECT_NEAR(double(std::ranges::count(pixels, 0)) / double(pixels.size()), 1.0 / 16, 0.01);
}

// Each pixel has 8 by 16 samples.
TEST_F(PdfPages, aScreenInATurnedMaskKeepsItsTone) {
    // The picture is a little turned, and its mask has every second sample set, on average. The
    // digit 6 has two of its four bits set.
    const Objects objects =
        onePage("76 .5 -.5 8 2 1 cm /A Do", {image(1, 1, gray + "/Mask 7 0 R", "00"),
                                             image(2560, 512, "/ImageMask true /BitsPerComponent 1 /Decode [1 0]",
                                                   std::string(size_t{2560} / 4 * 512, '6'))});
    const std::vector<uint8_t> pixels = render(objects);
    // The area of a slanted picture is the determinant of its matrix: 76 * 8 + 0.5 * 0.5 square
    // points out of the page's 800, which is 0.76.
    constexpr double covered = (76 * 8 + .5 * .5) / (80 * 10);
    // Half of that area should be black, with a tolerance for the slanted edges.
    EXPECT_NEAR(double(std::ranges::count(pixels, 0)) / double(pixels.size()), covered / 2, 0.01);
}

// Each pixel has 5 by 5 samples. The picture's rows don't begin where rows of the mask do.
TEST_F(PdfPages, aScreenInATurnedMaskOfOtherRowsKeepsItsTone) {
    // The image has 24 rows and its mask 125, which have no common step, so a row of the image
    // ends within one of the mask.
    const Objects objects =
        onePage("60 3 -.4 6 10 1 cm /A Do", {image(1, 24, gray + "/Mask 7 0 R", std::string(size_t{24} * 2, '0')),
                                             image(1280, 125, "/ImageMask true /BitsPerComponent 1 /Decode [1 0]",
                                                   std::string(size_t{1280} / 4 * 125, '6'))});
    const std::vector<uint8_t> pixels = render(objects);
    // As for any slanted picture, the determinant gives the area, here 361.2 of 800 square points.
    // Half of it should be black.
    constexpr double covered = (60 * 6 + 3 * .4) / (80 * 10);
    EXPECT_NEAR(double(std::ranges::count(pixels, 0)) / double(pixels.size()), covered / 2, 0.01);
}

// Each pixel has 4,096 samples. The line rises by one of them after every 32, so it has more steps than pixels.
TEST_F(PdfPages, aSlantedLineInTheFinestMaskIsNoScreen) {
    // The picture is 8 points or 32 pixels wide, so 2048 samples give 64 in each direction of a
    // pixel.
    constexpr size_t side = 2048, thickness = 64;
    std::string rows;
    for (size_t row = 0; row < side; ++row)
        for (size_t step = 0; step < side / 32; ++step)
            rows += row + step >= 1000 && row + step < 1000 + thickness ? "FFFFFFFF" : "00000000";
    const Objects objects =
        onePage("8 0 0 8 0 0 cm /A Do", {image(side, side, "/ImageMask true /BitsPerComponent 1 /Decode [1 0]", rows)});
    // The line is solid and as thick as one pixel. Treated as a screen it would be broken up, and
    // the two roads would hardly do so alike.
    EXPECT_TRUE(render(objects) == renderDirectly(objects));
}

// The line covers two fifths of its pixels, which isn't a whole number of the sixteen that are painted for each. The
// block below it covers 119 pixels in each of two rows, and half of the one behind them.
TEST_F(PdfPages, linesAndBlocksOfAFineMaskAreEvenOnSmoothedPages) {
    // At 144 dpi the page has 20 pixel rows for these 150, which is 7.5 for each, and eight
    // samples across.
    constexpr size_t rowDigits = 1280 / 4;
    // The block begins after 40 digits, which are 160 samples or 20 pixels. Its 239 digits are 956
    // samples or 119.5 pixels, which is why its last pixel is only half covered.
    const std::string line(rowDigits, 'F'), none(rowDigits, '0'),
        block = std::string(40, '0') + std::string(239, 'F') + std::string(41, '0');
    std::string rows;
    // The line takes rows 60 to 62 and so lies in pixel row 8, as 60 / 7.5 is 8. The block takes
    // rows 75 to 89, which are exactly pixel rows 10 and 11.
    for (int row = 0; row < 150; ++row)
        rows += row >= 60 && row < 63 ? line : row >= 75 && row < 90 ? block : none;
    const Objects objects =
        onePage(overPage + "/A Do", {image(1280, 150, "/ImageMask true /BitsPerComponent 1 /Decode [1 0]", rows)});
    const auto content = open(PdfText(objects).withTable())->getPage(0)->getContent();
    const auto frame = renderer->renderAntiAliased(content, 144, 3)->getImageFrame(root.get());
    std::vector<uint8_t> row(frame->getRowBytes());
    // The lines are read one after another, and after the loop the buffer holds row 8.
    for (uint32_t y = 0; y <= 8; ++y)
        frame->readScanLine(row.data(), row.size());
    // The line covers 3 / 7.5 = 0.4 of its pixels. Six of the sixteen parts are the nearest share,
    // which leaves 10 / 16 of 255, or 159, in all bytes of the row.
    EXPECT_EQ(std::ranges::count(row, 159), std::ssize(row));
    std::vector<uint8_t> expected(row.size(), 255);
    // Three bytes for a pixel. Pixels 20 to 138 are black, and pixel 139, half covered, gets 127.
    std::fill_n(expected.begin() + 3 * 20, 3 * 119, uint8_t{0});
    std::fill_n(expected.begin() + 3 * 139, 3, uint8_t{127});
    for (uint32_t y = 9; y <= 11; ++y) {
        frame->readScanLine(row.data(), row.size());
        // Row 9 is empty and only read to get past it. Both rows of the block must be equal to the
        // expected one.
        EXPECT_TRUE(y == 9 || row == expected) << y;
    }
}

// Profiles have their own ideas of black, so these functions act where colours aren't managed.
TEST_F(PdfPages, blackIsGeneratedAndUndercolourRemovedAsThePageSays) {
    // Each function begins at 0 and ends at the given value. Its operand is the amount of black
    // that the three colours have in common, which is 1 for pure black.
    const auto functions = [](const std::string& black, const std::string& removed) {
        return "<< /BG " + ramp("0", black) + " /UCR " + ramp("0", removed) + " >>";
    };
    // The same black in three cells under three pairs of functions, and then an image, which has
    // to follow the functions that are set for it as a fill does.
    const Objects page =
        onePage("0 0 0 rg /A gs" + cells(0) + "/B gs" + cells(1) + "/C gs" + cells(2) + "/A gs 10 0 0 10 30 0 cm /D Do",
                {functions("0", "0"), functions("1", "0"), functions("1", "1"), image(1, 1, rgb, "000000")});
    CRenderParameters parameters;
    parameters.colorSpace = IDOMColorSpaceDeviceCMYK::create(root.get());
    parameters.width = width;
    parameters.height = height;
    // One bit for a pixel makes 40 bytes in a row and 5 in a cell.
    constexpr uint32_t rowBytes = width / 8, cellBytes = rowBytes / 8;
    std::vector<uint8_t> bits(4 * rowBytes * height);
    std::vector<CFrameBufferInfo> planes;
    // The four planes share one buffer and are told apart by their offsets.
    for (uint32_t ink = 0; ink < 4; ++ink)
        planes.push_back({bits.data(), ink * rowBytes * height, int32_t(rowBytes), 0});
    CColorSpotHalftone screen;
    screen.angles = {15, 75, 0, 45};
    // The result has only dots, so a solid black has to be used in the test: then a byte is either
    // full or empty.
    renderer->renderScreenedToBuffers(open(PdfText(page).withTable())->getPage(0)->getContent(), parameters, planes,
                                      screen, false);
    std::string inks;
    for (uint32_t cell = 0; cell < 4; ++cell) {
        // Looks at the third byte of the five of each cell in the middle row, and writes the
        // letter of each ink that has dots there.
        for (uint32_t ink = 0; ink < 4; ++ink)
            inks += bits[planes[ink].offset + height / 2 * rowBytes + cell * cellBytes + 2] ? "CMYK"[ink] : '.';
        inks += ' ';
    }
    // No black and nothing removed leaves three inks. Black added to them makes four, and with
    // full removal only black remains. The image has the first pair again.
    EXPECT_EQ(inks, "CMY. CMYK ...K CMY. ");
}

TEST_F(PdfPages, imagesAreSmoothedAndAlphaIsShapeOnRequest) {
    const std::string blackAndWhite = "00 FF";
    // Red in the first four cells, then black with the graphics state /B over the third to sixth.
    // In a knockout group the black replaces the red where they meet.
    const std::string knockingOut = "1 0 0 rg" + cells(0, 4) + "/B gs 0 g" + cells(2, 4);
    // With opacity the red under the black is gone, and the cells are half black over white paper.
    // With opacity as shape half of the red stays, and the mixture fits no letter. In the row with
    // a colour key, the smoothing mustn't let the hidden black samples darken the edges of the
    // red.
    check({
        {"blocks", overPage + "/A Do", {image(2, 1, gray, blackAndWhite)}, "KKKK...."},
        {"smoothed", overPage + "/A Do", {image(2, 1, gray + "/Interpolate true", blackAndWhite)}, "KKKkk..."},
        {"smoothed inline", overPage + "BI /W 2 /H 1 /BPC 8 /CS /G /I true /F /AHx ID 00 FF> EI", {}, "KKKkk..."},
        {"smoothed beside samples that a mask hides",
         overPage + "/A Do",
         {image(4, 1, rgb + "/Interpolate true /Mask [0 0 0 0 0 0]", "000000 FF0000 FF0000 000000")},
         "..RRRR.."},
        {"opacity knocks out", "/A Do", {group(knockingOut, "/K true"), "<< /ca .5 >>"}, "RRkkkk.."},
        // Half of the red stays beneath the black.
        {"shape doesn't", "/A Do", {group(knockingOut, "/K true"), "<< /ca .5 /AIS true >>"}, "RR??kk.."},
    });

    // The corners of a smoothed mask are rounded.
    const auto stencil = [this](const std::string& smoothed) {
        return render(onePage(overPage + "BI /W 2 /H 2 /IM true " + smoothed + " /F /AHx ID 80 40> EI", {}));
    };
    // First the two stencils must differ, which proves that smoothing has been asked for and was
    // done.
    EXPECT_FALSE(stencil("/I true") == stencil(""));
    // Then the inline form with its short key has to give the same picture as an image object with
    // the long one.
    EXPECT_TRUE(stencil("/I true") ==
                render(onePage(overPage + "/A Do", {image(2, 2, "/ImageMask true /Interpolate true", "80 40")})));
}

// A page's list keeps the samples of such images once, as far as they agree.
TEST_F(PdfPages, imagesThatBeginAlikeAreToldApart) {
    // The image is one cell wide but 30 points high, so the page shows only its lowest third,
    // which is its last row.
    const auto put = [](int cell, const char* name) {
        return " q 10 0 0 30 " + std::to_string(10 * cell) + " 0 cm /" + name + " Do Q";
    };
    // /A and /B differ in the last row only, and /C has the same last row as /A after another
    // middle one. If an image was recognised by its beginning, /B would appear in blue instead of
    // cyan. The calls are mixed so that each has to be found again.
    check({{"last rows",
            put(0, "A") + put(1, "B") + put(2, "B") + put(3, "A") + put(4, "C") + put(5, "A"),
            {image(1, 3, rgb, "FF0000 FF0000 0000FF"), image(1, 3, rgb, "FF0000 FF0000 00FFFF"),
             image(1, 3, rgb, "FF0000 00FFFF 0000FF")},
            "BCCBBB.."}});
}

TEST_F(PdfPages, palettesAndSpotsAreReadThroughTheProfileBeneathThem) {
    // The profile is linear, so that its 0.21 is a middle gray.
    const std::string profile = readProfile("scrgb.icc");
    // The form has to bring the spaces itself, since those of the page don't name the profile. 36
    // hexadecimal is 54, or 0.21 of 255, so the palette, the spot and the mesh stand for one
    // colour.
    const std::string spaces = "/ColorSpace << /X [/Indexed [/ICCBased 7 0 R] 0 <363636>] /S [/Separation /Ash "
                               "[/ICCBased 7 0 R] << /FunctionType 2 /Domain [0 1] /N 1 /C0 [1 1 1] "
                               "/C1 [.21 .21 .21] >>] >> /Shading << /M 8 0 R >>";
    // The first two cells are painted through the palette, the fifth and sixth through the spot,
    // and the mesh begins at 60 points.
    const std::string form = stream("/Subtype /Form /BBox [0 0 80 10] /Resources << " + spaces + " >>",
                                    "/X cs 0 scn" + cells(0, 2) + "/S cs" + cells(4, 2) + "/M sh");
    // A triangle mesh whose colours are indices into such a palette. The decode array puts it at
    // 60 to 120 points, so it covers the last two cells where the letters are read.
    const std::string mesh = stream("/ShadingType 4 /ColorSpace [/Indexed [/ICCBased 7 0 R] 0 <363636>] "
                                    "/BitsPerCoordinate 8 /BitsPerComponent 8 /BitsPerFlag 8 /Filter /ASCIIHexDecode "
                                    "/Decode [60 120 0 40 0 255]",
                                    "00000000 00FF0000 0000FF00>");
    // Another block has to follow the profile, but what follows is none.
    const auto brokenProfile = [&](const std::string& end) {
        // The two bytes of the zlib header come first, so this is the start of the first block.
        // Zero says that it isn't the last one. The last four bytes, where the checksum stood, are
        // replaced by the given end.
        std::string data = flate(profile);
        data[2] = 0;
        return stream("/N 3 /Filter /FlateDecode", data.replace(data.size() - 4, 4, end));
    };
    // A damaged stream is told once for its data and once more for the profile that was in it, in
    // this order.
    const char* const twice =
        "Compressed data is damaged; parts of it are wrong or missing\n1 colour profile is damaged";
    // Through the profile the value 54 is a middle gray and gives k. Without it, it is read as
    // plain RGB, and 54 is just near enough to black for K. So the letters tell whether a profile
    // was used. A damaged one must be left out as a whole, for fills as for images and default
    // spaces.
    check(
        {{"profile", "/A Do", {form, stream("/N 3", profile), mesh}, "kk..kkkk"},
         {"profile without data", "/A Do", {form, stream("/N 3", ""), mesh}, "KK..KKKK", "1 colour profile is damaged"},
         {"profile with an error behind it", "/A Do", {form, brokenProfile("\7"), mesh}, "KK..KKKK", twice},
         {"profile whose end was zeroed", "/A Do", {form, brokenProfile(std::string(9, 0)), mesh}, "KK..KKKK", twice},
         {"image with such a profile",
          overPage + "/A Do",
          {image(1, 1, "/BitsPerComponent 8 /ColorSpace [/ICCBased 7 0 R]", "363636"), brokenProfile("\7")},
          "KKKKKKKK",
          twice},
         {"image in a default space with such a profile",
          "/A Do",
          {stream("/Subtype /Form /BBox [0 0 80 10] /Resources << /ColorSpace << /DefaultRGB [/ICCBased 7 0 R] >> "
                  "/XObject << /I 8 0 R >> >>",
                  ".21 .21 .21 rg" + cells(0, 2) + "40 0 0 10 40 0 cm /I Do"),
           brokenProfile("\7"), image(1, 1, "/BitsPerComponent 8 /ColorSpace /DeviceRGB", "363636")},
          "KK..KKKK",
          twice}});
}

TEST_F(PdfPages, aPatternShowsEachColourByTheProfileOfItsSpace) {
    // The two pattern spaces differ in what lies beneath them: a profile, and the device's RGB.
    const std::string spaces = "/ColorSpace << /X [/Pattern [/ICCBased 7 0 R]] /Y [/Pattern /DeviceRGB] >>";
    // The numbers and the pattern are the same in both fills, and only the space changes between
    // them. A cell kept from the first fill would show the wrong tone in the second, which must be
    // K.
    const std::string form =
        stream("/Subtype /Form /BBox [0 0 80 10] /Resources << /Pattern << /P 8 0 R >> " + spaces + " >>",
               "/X cs .21 .21 .21 /P scn" + cells(0, 2) + "/Y cs .21 .21 .21 /P scn" + cells(4, 2));
    // The profile is linear, so that its 0.21 is a middle gray.
    check({{"one pattern",
            "/A Do",
            {form, stream("/N 3", readProfile("scrgb.icc")), tiles("0 0 20 10 re f", 2)},
            "kk..KK.."}});
}

// Returns PostScript that makes a file.
std::string writing(const std::string& name, const std::string& bytes) {
    // The bytes are written as decimal numbers in an array, so none of them needs an escape. The
    // loop keeps the file on the stack and writes one byte at a time, and closefile then takes the
    // file away.
    std::string text = "(" + name + ") (w) file [";
    for (const unsigned char byte : bytes)
        text += std::to_string(byte) + " ";
    return text + "] { 1 index exch write } forall closefile ";
}

// The first colour is that with L = 0 and the least a, which is a dark red.
TEST_F(PdfPages, theFirstColourOfACalibratedSpaceIsManagedToo) {
    // The profile for the calibrated space is made by the colour manager itself, from the white
    // point alone.
    CEDLString xyz;
    IColorManager::Numbers white;
    for (const double value : {0.9642, 1.0, 0.8249})
        white.push_back(value);
    const shared_ptr<IDOMICCProfile> profile = IColorManager::create(root.get())->createXYZProfile(white, {});
    ASSERT_TRUE(IInputStream::readAllToString(profile->getStream(), xyz));
    // The profiles are put into files in memory first, and only then does the page device name
    // them. The other order would refer to files that aren't there yet.
    const std::string setup =
        writing("%ram%srgb", readProfile("srgb.icc")) + writing("%ram%xyz", xyz) +
        "<< /ProfileSetup (InputRGB=%ram%srgb;OutputRGB=%ram%srgb;XYZ=%ram%xyz) >> setpagedevice ";
    // The resources are replaced by a Lab space whose first range begins at 90. Zero isn't allowed
    // there, so the first colour has to be moved to 90.
    const auto paint = [&](const std::string& colour) {
        Objects objects = onePage("/X cs " + colour + cells(0), {});
        objects[4] = "<< /ColorSpace << /X [/Lab << /WhitePoint [.9642 1 .8249] /Range [90 100 0 0] >>] >> >>";
        return renderDirectly(objects, setup, "fileband;cc");
    };
    // The colour that is expected is set explicitly, through the same profiles.
    const std::vector<uint8_t> expected = paint("0 90 0 sc");
    // Shows that this dark red can be told from black, so that the last comparison has a meaning.
    EXPECT_NE(expected, paint("0 90 0 sc 0 g"));
    // Nothing is set after the space is chosen, so the square has the space's first colour. It
    // must be converted like the explicit one.
    EXPECT_EQ(paint(""), expected);
}

// Mode 1 leaves inks alone that a DeviceCMYK colour has none of, and so does a colour in the output's own profile.
TEST_F(PdfPages, overprintModeKnowsTheProfileOfTheOutput) {
    // The same profile is the input, the output and the space in the file, so the device can see
    // that they are one.
    const std::string profile = readProfile("cmyk.icc");
    Objects objects =
        onePage("1 0 0 0 k" + cells(0, 2) + "/B gs 0 .5 0 0 k" + cells(0) + "/X cs 0 .5 0 0 scn" + cells(1),
                {stream("/N 4", profile), "<< /op true /OPM 1 >>"});
    // The resources are replaced as a whole. The space /X is the profile in object 6, and /B sets
    // overprint with mode 1.
    objects[4] = "<< /ColorSpace << /X [/ICCBased 6 0 R] >> /ExtGState << /B 7 0 R >> >>";
    const std::string setup =
        writing("%ram%cmyk", profile) + "<< /ProfileSetup (InputCMYK=%ram%cmyk;OutputCMYK=%ram%cmyk) >> setpagedevice ";
    // With 32 bits a pixel has four bytes, one for each ink, and this file isn't turned into
    // planes.
    const std::string pixels = renderToFile(objects, setup, "fileband;cc;bits=32");
    ASSERT_EQ(pixels.size(), header + 4 * planeSize);
    // Four bytes from the middle of the first cell, where half magenta in DeviceCMYK stands over
    // cyan.
    const std::string inks = pixels.substr(header + 4 * (height / 2 * width + 20), 4);
    // The cyan has stayed, because the magenta colour has none of it and mode 1 leaves such inks
    // alone.
    EXPECT_EQ(inks, std::string("\0\xff\x80\0", 4)); // black, cyan, magenta, yellow
    // The second cell has the same colour through the profile, and must have the same inks.
    EXPECT_EQ(pixels.substr(header + 4 * (height / 2 * width + 60), 4), inks);
}

// Inks that a mark leaves alone are those of its group's backdrop. No mark here is translucent.
TEST_F(PdfPages, overprintEndsAtIsolatedAndKnockoutGroups) {
    // Yellow replaces what is beneath it in the first cell, and magenta overprints the first two.
    // All this happens within the group.
    const std::string marks = "0 0 1 0 k" + cells(0) + "/B gs 0 1 0 0 k" + cells(0, 2);
    // The page has cyan in three cells. A plain group lets magenta add to that cyan in the second
    // cell. An isolated one begins empty, so the cyan there is hidden. In a knockout group each
    // mark sees only the backdrop of the group, so the magenta doesn't keep the yellow painted
    // before it.
    const struct {
        std::string attributes;
        std::vector<std::string> inks;           // of the first three cells
    } cases[] = {{"", {"0FF0", "FF00", "F000"}}, // Yellow hides the cyan beneath it.
                 {"/I true", {"0FF0", "0F00", "F000"}},
                 {"/K true", {"FF00", "FF00", "F000"}},
                 {"/I true /K true", {"0F00", "0F00", "F000"}}};
    for (const auto& c : cases) {
        const Objects objects =
            onePage("1 0 0 0 k" + cells(0, 3) + "/A Do", {group(marks, c.attributes), "<< /op true /OPM 1 >>"});
        // Bands with and without colour management, and a whole page, have to agree.
        for (const char* type : {"fileband;bits=32", "fileband;cc;bits=32", "filepage;bits=32"}) {
            const std::string pixels =
                renderToFile(objects, "<< /ProcessColorModel /DeviceCMYK >> setpagedevice ", type).substr(header);
            std::vector<std::string> found;
            // One pixel for each of the first three cells, 40 pixels apart.
            for (size_t at = height / 2 * width + 20; found.size() < c.inks.size(); at += 40) {
                const std::string pixel = pixels.substr(4 * at, 4); // black, cyan, magenta, yellow
                std::string& inks = found.emplace_back();
                // The file begins with black, so it is moved to the end to give the usual order of
                // the four letters.
                for (const size_t ink : {1, 2, 3, 0})
                    inks += pixel[ink] ? 'F' : '0';
            }
            EXPECT_EQ(found, c.inks) << c.attributes << ", " << type;
        }
    }
}

// The group blends in RGB, where black would be made of four inks. It must not when nothing on the page is translucent.
TEST_F(PdfPages, overprintingBlackStaysOneInkInGroupsOfAnotherSpace) {
    // This space is used for the page group and for the group on it, so that both would blend in
    // light if blending was needed.
    const std::string space = "/CS /DeviceRGB";
    const auto inks =
        renderInks(onePage("1 0 0 0 k" + cells(0, 2) + "/A Do",
                           {group("/B gs 0 0 0 1 k" + cells(1, 2), "/I true " + space), "<< /op true /OPM 1 >>"},
                           "/Group << /S /Transparency " + space + " >>"));
    // An array with one number has zeros in the others. Cyan remains only in the first cell, which
    // the group doesn't cover.
    EXPECT_EQ(inks[0], (std::array<uint8_t, 8>{255})); // Nor does the cyan show through an isolated group.
    EXPECT_EQ(inks[1], (std::array<uint8_t, 8>{}));
    EXPECT_EQ(inks[2], (std::array<uint8_t, 8>{}));
    // The black is in the fourth plane alone. If it had gone through RGB and back, the checks of
    // cyan, magenta and yellow above would find ink in these cells.
    EXPECT_EQ(inks[3], (std::array<uint8_t, 8>{0, 255, 255}));
}

// A spot's plate lies beside red, green and blue here, so overprinting concerns light and ink at
// once.
TEST_F(PdfPages, spotsOverprintWhatTheirGroupShowsAlsoBesideLight) {
    // RGB and one retained spot make four planes, which is the number that renderInks() hands
    // over.
    CRenderParameters parameters;
    parameters.colorSpace = IDOMColorSpaceDeviceRGB::create(root.get());
    parameters.retainedSpots = {"Sky"};
    const auto getPlanes = [&](const std::string& attributes) {
        const auto planes =
            renderInks(onePage("1 0 0 rg" + cells(0) + "/A Do",
                               {group("/B gs /Spot cs 1 scn" + cells(0), attributes), "<< /op true >>"}),
                       parameters);
        // Only the first cell is painted, so one number from each plane is enough.
        return std::array<uint8_t, 4>{planes[0][0], planes[1][0], planes[2][0], planes[3][0]};
    };
    // In a plain group the overprinting spot keeps the red of the page, which is 255, 0, 0, and
    // has its own plate full.
    EXPECT_EQ(getPlanes(""), (std::array<uint8_t, 4>{255, 0, 0, 255}));
    // An isolated group doesn't know the page's red. Its spot overprints white light, and so the
    // page shows white with the spot.
    EXPECT_EQ(getPlanes("/I true"), (std::array<uint8_t, 4>{255, 255, 255, 255}));
}

TEST_F(PdfPages, theInkNoneLeavesNoMark) {
    // The transform would give blue. So blue in a result would mean that the ink was painted
    // through its alternate space.
    const std::string space = "[/Separation /None /DeviceRGB " + ramp("1 1 1", "0 0 1") + "] ";
    const std::string none = "/ColorSpace " + space;
    // Red lies in three cells, then the ink is used for a gradient in the second and for an image
    // in the third.
    const std::string red = "1 0 0 rg" + cells(0, 3),
                      marks = "/Pattern cs /A scn" + cells(1) + "q 10 0 0 10 20 0 cm /B Do Q";
    const Objects objects = {"<< /PatternType 2 /Shading << /ShadingType 2 /Coords [0 0 80 0] " + none + "/Function " +
                                 ramp("1", "1") + " >> >>",
                             image(1, 1, none + "/BitsPerComponent 8", "FF"), "<< /ca 0.5 >>"};
    // Where cells are this small, only the marks that can be seen are drawn.
    const std::string dictionary = "/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 .5 .5] /XStep .5 /YStep .5 ";
    // The tile is half a point wide, which is two pixels. It paints red and then the ink over it.
    // A way of drawing that keeps only the uppermost mark of each pixel must not take the ink for
    // one that covers.
    const std::string fine =
        stream(dictionary + "/Resources << /ColorSpace << /None " + space + ">> >>", red + "/None cs" + cells(0, 3));
    // The red must stay as it was in all three rows, also with the opacity of half, where a white
    // or blue mark would show as a lighter or mixed colour.
    checkBothRoads({{"opaque", red + marks, objects, "RRR....."},
                    {"translucent", red + "/C gs " + marks, objects, "RRR....."},
                    {"over other marks of small cells", "/Pattern cs /A scn" + cells(0, 3), {fine}, "RRR....."}});
}

// Gradients and tiles in an ink overprint like a plain fill, also when their opacity makes
// blending necessary.
TEST_F(PdfPages, translucentPatternsOverprintAsFillsDo) {
    // A spot that is called like the process ink, so it goes to the first plane and nothing else.
    const std::string cyan = "[/Separation /Cyan /DeviceCMYK " + ramp("0 0 0 0", "1 0 0 0") + "]";
    // Magenta lies below in cells 0 and 1, half of it in 4, 5 and 7. A gradient at half opacity
    // overprints cells 1 and 2, and tiles in Multiply overprint 5 and 6. In the last cell the tile
    // has its own half opacity under that of the page.
    Objects objects =
        onePage("0 1 0 0 k" + cells(0, 2) + "0 .5 0 0 k" + cells(4, 2) + cells(7) + "/B gs /Pattern cs /A scn" +
                    cells(1, 2) + "/Tiles cs 1 /E scn" + cells(7) + "/C gs 1 /D scn" + cells(5, 2),
                {"<< /PatternType 2 /Shading << /ShadingType 2 /Coords [0 0 80 0] /ColorSpace " + cyan + " /Function " +
                     ramp("1", "1") + " >> >>",
                 "<< /op true /ca 0.5 >>", "<< /ca 1 /BM /Multiply >>",
                 stream("/PatternType 1 /TilingType 1 /PaintType 2 /BBox [0 0 90 90] /XStep 90 "
                        "/YStep 90 /Resources << >>",
                        "0 0 90 90 re f"),
                 stream("/PatternType 1 /TilingType 1 /PaintType 2 /BBox [0 0 10 10] /XStep 10 "
                        "/YStep 10 /Resources << /ExtGState << /A << /ca 0.5 >> >> >>",
                        "/A gs 0 0 10 10 re f")});
    const std::string place = "/ColorSpace << ";
    // The pattern space over this ink isn't among the usual ones and is put in at the start of the
    // list.
    objects[4].insert(objects[4].find(place) + place.size(), "/Tiles [/Pattern " + cyan + "] ");
    const auto inks = renderInks(objects);
    // Half opacity gives 128, and two of them on top of each other a quarter, 64. Cells in
    // Multiply at full opacity have all of the cyan.
    EXPECT_EQ(inks[0], (std::array<uint8_t, 8>{0, 128, 128, 0, 0, 255, 255, 64}));
    // The magenta is what the page had before. It hasn't been made weaker anywhere.
    EXPECT_EQ(inks[1], (std::array<uint8_t, 8>{255, 255, 0, 0, 128, 128, 0, 128}));
}

TEST_F(PdfPages, aGroupBlendsInItsOwnProfile) {
    // On the direct road the device manages colours with one profile for input and output, so that
    // only the group's own profile changes anything.
    const std::string setup = writing("%ram%srgb", readProfile("srgb.icc")) +
                              "<< /ProfileSetup (InputRGB=%ram%srgb;OutputRGB=%ram%srgb) >> setpagedevice ";
    // The profile is linear, so that the 0.21 of light that the black lets through is a middle gray.
    const std::string blend = "1 0 0 rg" + cells(0) + "1 g" + cells(1) + "/B gs 0 g" + cells(1),
                      space = " /I true /CS [/ICCBased 8 0 R]", black = "<< /ca 0.79 >>";
    const std::string profile = stream("/N 3", readProfile("scrgb.icc"));
    // The same marks once in a group on the page and once as the page itself with a page group. In
    // the second case the first object isn't needed and is null, which keeps the numbers of the
    // others.
    for (const Objects& objects :
         {onePage("/A Do", {group(blend, space), black, profile}),
          onePage(blend, {"null", black, profile}, "/Group << /S /Transparency" + space + " >>")}) {
        // Black with an opacity of 0.79 leaves 0.21 of the white. Blended as plain values that
        // would be 54 and read as K. Blended in linear light it is a middle gray.
        EXPECT_EQ(cellsOf(render(objects)), "Rk......");
        EXPECT_EQ(cellsOf(renderDirectly(objects, setup, "fileband;cc")), "Rk......");
    }
}

// On the way from another press, black text would take four inks. So a group that has some blends in the output's.
TEST_F(PdfPages, aGroupBlendsInTheProfileOfItsPressUnlessItHasOtherInks) {
    // The test needs these profiles to be installed on the system at that path.
    const std::string profile =
        stream("/N 4", platform::read_bytes("/usr/share/color/icc/ghostscript/default_cmyk.icc"));
    const std::string own = "/A gs /Press cs 0 0 0 1 sc" + cells(0), other = "0 0 0 1 k" + cells(1);
    // Renders the content in a page group whose space is the press's profile, and returns only the
    // plane of the black ink.
    const auto blackOf = [&](const std::string& content) {
        Objects objects =
            onePage(content, {"<< /ca 0.5 >>", profile}, "/Group << /S /Transparency /I true /CS [/ICCBased 7 0 R] >>");
        const std::string place = "/ColorSpace << ";
        // Gives the content the same profile as a space of its own, under the name /Press.
        objects[4].insert(objects[4].find(place) + place.size(), "/Press [/ICCBased 7 0 R] ");
        return renderInks(objects)[3];
    };
    // With colours of that press only, the half black is blended in its profile. The second number
    // belongs to blending in the output's inks, which gives more black here.
    EXPECT_NEAR(blackOf(own)[0], 103, 1);
    EXPECT_NEAR(blackOf(other + own)[0], 113, 1);
    // The plain black of the other mark has to stay one full ink.
    EXPECT_EQ(blackOf(other + own)[1], 255);
}

// A fill and an image with the same gray value in the same profile must give the same inks.
TEST_F(PdfPages, aGrayImageHasTheColoursOfMarks) {
    // The number 0.0196078 is 5 / 255, which is the sample 05 of the image. The fill takes the
    // left half and the image the right one.
    Objects objects = onePage("/Press cs .0196078 sc" + cells(0, 4) + "40 0 0 10 40 0 cm /B Do",
                              {stream("/N 1", platform::read_bytes("/usr/share/color/icc/ghostscript/ps_gray.icc")),
                               image(1, 1, "/BitsPerComponent 8 /ColorSpace [/ICCBased 6 0 R]", "05")});
    const std::string place = "/ColorSpace << ";
    objects[4].insert(objects[4].find(place) + place.size(), "/Press [/ICCBased 6 0 R] ");
    // The first cell belongs to the fill and the last to the image, and they are compared in all
    // four planes. So dark a gray lies where a coarser table or another rounding would show.
    for (const auto& ink : renderInks(objects))
        EXPECT_EQ(ink[0], ink[7]);
}

TEST_F(PdfPages, aDeviceThatManagesColourTakesTheFilesProfiles) {
    // Here the device has profiles for gray and RGB, and the file has one of its own. The values
    // 0.21 tell which is used.
    std::string setup = writing("%ram%srgb", readProfile("srgb.icc")) + writing("%ram%gray", readProfile("gray.icc"));
    setup += "<< /ProfileSetup (InputGrey=%ram%gray;InputRGB=%ram%srgb;OutputRGB=%ram%srgb) >> setpagedevice ";

    // The file's profile is linear, so that its 0.21 is a middle gray.
    Objects objects = onePage("/X cs .21 .21 .21 scn" + cells(0) + ".21 .21 .21 rg" + cells(2),
                              {stream("/N 3", readProfile("scrgb.icc")), "<< /GTS_PDFXVersion (PDF/X-3:2002) >>"});
    // The file says that it is PDF/X and names its profile as that of its intended output. The
    // same object is also the space /X.
    objects[0] = "<< /Type /Catalog /Pages 2 0 R /OutputIntents [<< /S /GTS_PDFX /DestOutputProfile 6 0 R >>] >>";
    objects[4] = "<< /ColorSpace << /X [/ICCBased 6 0 R] >> >>";
    // The colour in the file's space is converted and gives k. That in DeviceRGB is read by the
    // device's own profile and stays dark.
    EXPECT_EQ(cellsOf(renderDirectly(objects, setup, "fileband;cc", "/Info 7 0 R")), "k.K.....");
    // Transfer functions follow the conversion.
    EXPECT_EQ(
        cellsOf(renderDirectly(onePage("0 g" + cells(0) + "/A gs 1 g" + cells(1), {inverting}), setup, "fileband;cc")),
        "KK......");
    // The mask's group blends in its own space, where the backdrop is a middle gray.
    const Objects masked =
        onePage("/A gs" + cells(0), {"<< /SMask << /S /Luminosity /G 7 0 R /BC [.5] >> >>",
                                     group("", "/CS [/CalGray << /WhitePoint [.9505 1 1.089] /Gamma 8 >>]")});
    // The backdrop is 0.5 in a gray with a gamma of 8. Without a conversion to a space of light,
    // the mask would let through far too little or too much, and the cell wouldn't be a middle
    // gray.
    EXPECT_EQ(cellsOf(render(masked)), "k.......");
    EXPECT_EQ(cellsOf(renderDirectly(masked, setup, "fileband;cc")), "k.......");
    // Once the device is told to install the profile of the file's intent, plain RGB is read
    // through it, too, and the third cell changes from K to k.
    setup += "<< /InstallPDFXDestOutputProfile true >> setuserparams ";
    EXPECT_EQ(cellsOf(renderDirectly(objects, setup, "fileband;cc", "/Info 7 0 R")), "k.k.....");
}

TEST_F(PdfPages, calibratedColoursStayTheInksThatTheyWereRenderedTo) {
    // Everything becomes black ink.
    const std::string setup =
        "<< /ColorRenderingType 1 /WhitePoint [0.9505 1 1.089] /TransformPQR [{4 {exch pop} repeat} bind dup dup] "
        "/RenderTable [2 2 2 [<000000FF000000FF000000FF000000FF> dup] 4 {} {} {} {}] >> setcolorrendering ";
    // The calibrated colour is white, so the table can be the only reason for black in the first
    // cell. The transfer function that is set for the third changes no value and must not send the
    // colour on another way.
    Objects objects =
        onePage("/X cs 1 sc" + cells(0) + "/A gs" + cells(2), {"<< /TR << /FunctionType 2 /Domain [0 1] /N 1 >> >>"});
    // The resources are replaced, so that the calibrated gray has no other entries beside it.
    objects[4] = "<< /ColorSpace << /X [/CalGray << /WhitePoint [0.9505 1 1.089] >>] >> /ExtGState << /A 6 0 R >> >>";
    EXPECT_EQ(cellsOf(renderDirectly(objects, setup)), "K.K.....");
}

// The default space stands beneath the ink, whose tint transform is still that of the file.
TEST_F(PdfPages, imagesOfAnInkShowWhereTheDefaultSpaceHasAProfile) {
    // The image has the full tint of an ink that is made of DeviceRGB, and the page has a default
    // space for that.
    Objects objects = onePage(
        overPage + "/A Do",
        {image(1, 1, "/BitsPerComponent 8 /ColorSpace [/Separation /Ink /DeviceRGB " + ramp("1 1 1", "1 0 0") + "]",
               "FF"),
         stream("/N 3", readProfile("srgb.icc"))});
    // With the default the ink's alternate space is a profile. Its function still gives 1 0 0, and
    // the picture has to be red on both roads.
    objects[4] = "<< /XObject << /A 6 0 R >> /ColorSpace << /DefaultRGB [/ICCBased 7 0 R] >> >>";
    EXPECT_EQ(cellsOf(render(objects)), "RRRRRRRR");
    EXPECT_EQ(cellsOf(renderDirectly(objects)), "RRRRRRRR");
}

// The samples of such fonts are much smaller than the pixels of small text.
TEST_F(PdfPages, thinStrokesOfBitmapFontsStayVisible) {
    std::string rows;
    // At size 1 a letter is one point, or four pixels, for 32 columns.
    for (int row = 0; row < 32; ++row)
        rows += "10000000"; // One column of 32 is ink: an eighth of a pixel.
    const std::string letter =
        stream("", "1 0 0 0 1 1 d1 BI /W 32 /H 32 /IM true /D [1 0] /F /AHx ID " + rows + "> EI");
    // Counts the pixels of the red plane that aren't light. The tiles have no red light where they
    // paint, so the count works for them as well as for black and gray.
    const auto inkOf = [](const std::vector<uint8_t>& pixels) {
        return std::count_if(pixels.begin(), pixels.begin() + planeSize, [](uint8_t v) { return v < 200; });
    };
    // Plain text, text at half opacity, and text filled with a pattern are drawn in different
    // ways.
    for (const char* before : {"", "/C gs ", "/Pattern cs /D scn "}) {
        // Optional content in the catalog, even without a layer, may lead to yet another way, and
        // it must not change the stroke.
        for (const char* layers : {"", " /OCProperties << /OCGs [] /D << >> >>"}) {
            Objects objects = onePage(std::string(before) + "BT /A 1 Tf 3.1 3.1 Td (aaaaaaaa) Tj ET",
                                      {drawnFont(7), letter, "<< /ca 0.5 >>", tiles("0 0 1 rg" + cells(0, 2))});
            objects[0] = "<< /Type /Catalog /Pages 2 0 R" + std::string(layers) + " >>";
            // Eight letters of four pixels in height, and each stroke one pixel wide, give 32.
            // Fewer would be strokes that vanished, more would be strokes that grew.
            EXPECT_EQ(inkOf(render(objects)), 8 * 4) << before << layers;
            EXPECT_EQ(inkOf(renderDirectly(objects)), 8 * 4) << before << layers;
        }
    }
}

// TeX's bitmaps stand a tenth of a dot beside the pixels that they are made for.
TEST_F(PdfPages, bitmapFontsAreShownDotByDotAtTheirResolution) {
    // At size 10 a letter is 40 pixels wide, so each dot of the bitmap is one pixel.
    constexpr int dots = 40;
    std::string rows;
    for (int row = 0; row < dots; ++row)
        rows += "FFFFFFFFFF";
    // The matrix moves the bitmap by 0.0025 of the letter, which is 0.025 points or 0.1 pixels.
    const std::string letter = stream(
        "", "1 0 0 0 1 1 d1 1 0 0 1 .0025 -.0025 cm BI /W 40 /H 40 /IM true /D [1 0] /F /AHx ID " + rows + "> EI");
    const std::vector<uint8_t> pixels = render(onePage("BT /A 10 Tf 10 0 Td (a) Tj ET", {drawnFont(7), letter}));
    // The bitmap is full, so exactly 40 by 40 pixels are dark. Had the small shift been rounded
    // outwards, there would be 41 in one direction.
    EXPECT_EQ(std::count_if(pixels.begin(), pixels.begin() + planeSize, [](uint8_t v) { return v < 200; }),
              dots * dots);
}

// A profile's own first colour is black.
TEST_F(PdfPages, palettesOverProfilesBeginWithTheirFirstColour) {
    // The palette's first colour is red, in a form that has its own resources.
    const std::string space = "/Resources << /ColorSpace << /X [/Indexed [/ICCBased 7 0 R] 1 <FF0000 0000FF>] >> >>";
    // After cs alone the colour is index 0, which is red. If it was taken from the profile
    // beneath, the first cell would be black. The fourth cell checks index 0 again after another
    // one was used.
    checkBothRoads({{"the first colour, chosen or not, and the second",
                     "/A Do",
                     {stream("/Subtype /Form /BBox [0 0 80 10] " + space,
                             "/X cs" + cells(0) + "0 scn" + cells(1) + "1 scn" + cells(2) + "0 scn" + cells(3)),
                      stream("/N 3", readProfile("srgb.icc"))},
                     "RRBR...."}});
}

// Decode arrays count only for masks of such data. Its own size and number of components are always right.
TEST_F(PdfPages, jpeg2000ImagesAreWhatTheirDataSay) {
    // One image of a red row in JPEG 2000, which the cases describe wrongly in their dictionaries.
    const std::string red =
        "FF4FFF51002F00000000000800000001000000000000000000000008000000010000000000000000000307010107"
        "0101070101FF52000C00000001000004040001FF5C00044040FF90000A0000000000200001FF93CFB40C02923FDF"
        "801809667FDF801809667FFFD9";
    // The dictionary's entries are the part that varies. The data are the same, so all differences
    // come from how far the dictionary is believed.
    const auto drawn = [&red](const char* name, const std::string& entries, const char* cells) {
        return Case{name,
                    "q" + overPage + "/A Do Q",
                    {stream("/Subtype /Image /Filter [/ASCIIHexDecode /JPXDecode] /Height 1 " + entries, red + ">")},
                    cells};
    };
    // A Decode array that turns the values round, a width of 300 and a gray space change nothing.
    // A colour key does count, even without a space: red lies within its limits and vanishes. In
    // the last row the red image is a soft mask, whose light makes the black half strong.
    checkBothRoads({
        drawn("a Decode array", "/Width 8 " + rgb + "/Decode [1 0 1 0 1 0]", "RRRRRRRR"),
        drawn("a wrong width", "/Width 300 " + rgb, "RRRRRRRR"),
        drawn("a space for other samples", "/Width 8 " + gray, "RRRRRRRR"),
        drawn("a colour key without a space", "/Width 8 /Mask [200 255 0 0 0 0]", "........"),
        {"a coloured soft mask that says it is gray",
         overPage + "/A Do",
         {image(1, 1, gray + "/SMask 7 0 R", "00"),
          stream("/Subtype /Image /Filter [/ASCIIHexDecode /JPXDecode] /Width 8 /Height 1 " + gray, red + ">")},
         "kkkkkkkk"},
    });
}

// An opacity channel that nothing defines is no colour, whatever tells how many colours there are. Stencils have bits.
TEST_F(PdfPages, jpeg2000ImagesGiveTheSamplesThatAreAskedFor) {
    // These images have a further channel that no entry of the file explains, or samples of few
    // bits. Their names say what they hold.
    const std::string grayAndZero =
        "FF4FFF51002C000000000008000000010000000000000000000000080000000100000000000000000002070101070101FF52000C"
        "00000001000000000001FF5C00044040FF90000A0000000000190001FF9380EFE005FC008009470947FFD9>";
    const std::string redAndZero =
        "FF4FFF510032000000000008000000010000000000000000000000080000000100000000000000000004070101070101070101070101"
        "FF52000C00000001000000000001FF5C00044040FF90000A0000000000360001FF93E7ED02FDA040025B025BEFE005FC008009470947"
        "EFE005FC008009470947EFE005FC008009470947FFD9>";
    const std::string eightOfFifteen =
        "FF4FFF510029000000000008000000010000000000000000000000080000000100000000000000000001030101FF52000C"
        "00000001000000000001FF5C00044040FF90000A00000000000F0001FF9380FFD9>";
    const std::string white =
        "FF4FFF510029000000000008000000010000000000000000000000080000000100000000000000000001070101FF52000C"
        "00000001000000000001FF5C00044040FF90000A0000000000180001FF93E7ED02FDA040025B025BFFD9>";
    // The second object is a profile, for the case that names object 7. The others don't look at
    // it.
    const auto drawn = [](const char* name, const std::string& space, const std::string& data, const char* cells) {
        return Case{name,
                    "q" + overPage + "/A Do Q",
                    {stream("/Subtype /Image /Filter [/ASCIIHexDecode /JPXDecode] /Width 8 /Height 1 " + space, data),
                     stream("/N 3", readProfile("srgb.icc"))},
                    cells};
    };
    // The number of colours comes from no space, an ink, a profile or a palette, and in each case
    // the channel in excess has to be passed over. A colour key is compared with the samples as
    // they are stored, in four bits: the key 8 hides the image and the keys from 9 on don't.
    checkBothRoads({
        drawn("no space", "", grayAndZero, "kkkkkkkk"),
        drawn("one ink", "/ColorSpace [/Separation /Ink /DeviceGray << /FunctionType 2 /Domain [0 1] /N 1 >>]",
              grayAndZero, "kkkkkkkk"),
        drawn("a profile", "/ColorSpace [/ICCBased 7 0 R]", redAndZero, "RRRRRRRR"),
        drawn("a palette", "/ColorSpace [/Indexed /DeviceRGB 0 <0000FF>]", redAndZero, "BBBBBBBB"),
        drawn("a colour key for samples of four bits", gray + "/Mask [8 8]", eightOfFifteen, "........"),
        drawn("another key", gray + "/Mask [9 150]", eightOfFifteen, "kkkkkkkk"),
        drawn("a stencil that paints ones", "/ImageMask true /Decode [1 0]", white, "KKKKKKKK"),
        drawn("a stencil that paints zeros", "/ImageMask true", white, "........"),
    });
}

// The image has both a JFIF header, with which its colours would be YCbCr, and an Adobe marker.
TEST_F(PdfPages, theAdobeMarkerOfAJpegImageTellsItsColours) {
    // The header and the table are written out, and the marker says that the samples are plain
    // RGB. Read as luminance and colour differences they wouldn't be red.
    std::string red = "FFD8FFE000104A46494600010100000100010000FFEE000E41646F62650064000000000000FFDB004300";
    for (int i = 0; i < 64; ++i)
        red += "08";
    red += "FFC00011080008000803011100021100031100FFDA000C03010002000300003F00F7FAF9FEBE7FAFFFD9";
    // The dictionary names DeviceRGB, so it doesn't help to decide how the three components are
    // stored. Only the marker inside the data does.
    checkBothRoads(
        {{"an image of red samples",
          "q" + overPage + "/A Do Q",
          {stream("/Subtype /Image /Filter [/ASCIIHexDecode /DCTDecode] /Width 8 /Height 8 " + rgb, red + ">")},
          "RRRRRRRR"}});
}

// Every block of the image is white on its left and black on its right, and there is a pixel for each. An image without
// other filters is kept as a JPEG file, in which 300 samples make an inch.
TEST_F(PdfPages, photographsFinerThanThePixelsShowTheirMeans) {
    // The table has the largest values that a byte can hold, so that a single coefficient in a
    // block gives the full contrast.
    std::string halves = "FFD8FFE000104A46494600010101012C012C0000FFDB004300";
    for (int i = 0; i < 64; ++i)
        halves += "FF";
    halves += "FFC0000B080008004001011100FFDA0008010100003F0024A24A24A24A24A24A24A24AFFD9";
    std::string file;
    // Two digits at a time become one byte. The same file is then used with and without the
    // hexadecimal filter.
    for (size_t i = 0; i < halves.size(); i += 2)
        file += static_cast<char>(std::stoi(halves.substr(i, 2), nullptr, 16));
    // There are 64 samples for eight pixels, so each pixel has one block of eight columns.
    const std::string size = " /Subtype /Image /Width 64 /Height 8 " + gray;
    for (const std::string& image : {stream("/Filter [/ASCIIHexDecode /DCTDecode]" + size, halves + ">"),
                                     stream("/Filter /DCTDecode" + size, file)}) {
        const auto inks = renderInks(onePage("q" + overPage + "/A Do Q", {image}));
        // The mean of half white and half black is a middle gray, and in inks it comes out as 135.
        // A pixel that took only one sample would have nearly all of the ink or none.
        for (const uint8_t black : inks[3])
            EXPECT_NEAR(black, 135, 2); // A gray in the middle takes more than half of the ink.
    }
    // A soft mask often hides black, which must not get into the edges. So here each pixel shows a single sample.
    const auto masked =
        renderInks(onePage("q" + overPage + "/A Do Q", {stream("/SMask 7 0 R /Filter /DCTDecode" + size, file),
                                                        stream("/Subtype /Image /Width 1 /Height 1 " + gray, "\xfe")}));
    // With a soft mask no mean is made, so each pixel shows one of the samples from the dark side
    // and has much more ink than the mean.
    for (const uint8_t black : masked[3])
        EXPECT_GT(black, 160);
}

TEST_F(PdfPages, sloppyContentIsDrawn) {
    // A square letter for the rows on text, which are read by whole cells.
    const Objects font = {drawnFont(7), square};
    // These files break rules, but what they mean is clear, so they are drawn and most must be
    // silent. Two rows do tell of a damaged profile. The paths at the end show when a matrix
    // counts: points are fixed when they are added, so a later cm or Q doesn't move them, and only
    // points added after it are placed by the new one.
    check({
        {"a font whose encoding is an array",
         "BT /A 10 Tf (a) Tj ET",
         {"<< /Subtype /Type3 /FontBBox [0 0 1 1] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 /Widths [1] /Encoding [/b] "
          "/CharProcs << /a 7 0 R >> >>",
          square},
         "K......."},
        {"graphics between two strings", "BT /A 10 Tf (a) Tj q 1 0 0 rg" + cells(4) + "Q (a) Tj ET", font, "KK..R..."},
        {"streams joined without a blank", "q q" + cells(0) + "QQ" + cells(1), {}, "KK......"},
        {"a missing ET", "BT /A 10 Tf 20 0 Td (a) Tj BT 40 0 Td (a) Tj ET", font, "..K.K..."},
        {"a missing BT", "/A 10 Tf 20 0 Td (a) Tj", font, "..K....."},
        {"a mask's backdrop without its last component",
         "/A gs" + cells(0, 8),
         {"<< /SMask << /S /Luminosity /G 7 0 R /BC [0 0 0] >> >>", group("0 g" + cells(0, 2), "/CS /DeviceCMYK")},
         "..KKKKKK"},
        {"an image with the short names of inline ones",
         overPage + "/A Do",
         {stream("/Subtype /Image /Filter /ASCIIHexDecode /Width 2 /Height 1 /BitsPerComponent 8 "
                 "/ColorSpace [/I /RGB 1 <FF00000000FF>]",
                 "0001>")},
         "RRRRBBBB"},
        {"a mask's backdrop without the group's space",
         "/A gs" + cells(0, 8),
         {"<< /SMask << /S /Luminosity /G 7 0 R /BC [1] >> >>", group("0 g" + cells(0, 2))},
         "..KKKKKK"},
        {"a soft mask that doesn't say its kind",
         "/A gs" + cells(0, 2),
         {"<< /SMask << /G 7 0 R >> >>", group("1 g" + cells(1), "/CS /DeviceGray")},
         ".K......"},
        {"an odd element of TJ", "BT /A 10 Tf [(a) /x -1000 (a)] TJ ET", font, "K.K....."},
        {"a text clip whose mode was set back",
         "BT /A 90 Tf 7 Tr 2 -20 Td (I) Tj 0 Tr ET" + cells(0, 8),
         {helvetica},
         ".K......"},
        {"profiles for other numbers of components, and no white point",
         "/A Do",
         {stream("/Subtype /Form /BBox [0 0 80 10] /Resources << /ColorSpace << /DefaultCMYK [/ICCBased 7 0 R] "
                 "/X [/ICCBased 8 0 R] /Y [/CalRGB << >>] >> >>",
                 "0 0 0 1 k" + cells(0) + "/X cs 0 1 0 sc" + cells(1) + "/Y cs 0 0 1 sc" + cells(2)),
          stream("/N 3", "x"), stream("/N 3 /Alternate /DeviceCMYK", "x")},
         "KGB.....",
         "1 colour profile is damaged"},
        {"an image whose profile is none",
         overPage + "/A Do",
         {image(2, 1, "/BitsPerComponent 8 /ColorSpace [/ICCBased 7 0 R]", "FF000000FF00"), stream("/N 3", "x")},
         "RRRRGGGG",
         "1 colour profile is damaged"},
        {"a glyph's metrics outside a glyph", "1 0 0 0 1 1 d1 1 0 0 rg" + cells(0), {}, "R......."},
        {"PostScript, which isn't run", "({} loop) PS" + cells(0), {}, "K......."},
        {"a form without a box", "/A Do", {stream("/Subtype /Form", cells(3))}, "...K...."},
        {"a pattern without TilingType",
         "/Pattern cs /A scn" + cells(0, 4),
         {stream("/PatternType 1 /PaintType 1 /BBox [0 0 20 10] /XStep 20 /YStep 10", cells(0))},
         "K.K....."},
        {"a pattern whose box has no bounds",
         "/Pattern cs /A scn" + cells(0, 4),
         {stream("/PatternType 1 /BBox [-9999999 -9999999 9999999 9999999] /XStep 20 /YStep 10", cells(0))},
         "K.K....."},
        {"one with hardly any step",
         "/Pattern cs /A scn" + cells(0, 4),
         {stream("/PatternType 1 /BBox [0 0 20 10] /XStep 0.000001 /YStep 10", cells(0))},
         "KKKK...."},
        {"too long a Decode", overPage + "/A Do", {image(2, 1, gray + "/Decode [1 0 1 0 1 0]", "FF00")}, "KKKK...."},
        {"parameters for several filters that aren't a list",
         overPage + "/A Do",
         {stream("/Subtype /Image /Width 2 /Height 1 " + gray +
                     "/Filter [/ASCIIHexDecode /FlateDecode] /DecodeParms << /Predictor 15 /Columns 2 >>",
                 "789C6364F80F0001050101>")},
         "KKKK...."},
        {"parameters of a filter with decimal points",
         "/A Do",
         {stream("/Subtype /Form /BBox [0 0 80 10] /Filter [/ASCIIHexDecode /FlateDecode] "
                 "/DecodeParms [null << /Predictor 12.0 /Columns 8.0 >>]",
                 "78DA63325030503031503064626070727D63C6F01E001A5C03F2>")},
         "KKKK...."},
        {"a soft mask that says it is a stencil",
         overPage + "/A Do",
         {image(1, 1, gray + "/SMask 7 0 R", "00"), image(2, 1, gray + "/ImageMask true", "FF00")},
         "KKKK...."},
        {"a Lab space with its ranges the wrong way round",
         "/A Do" + overPage + "/B Do",
         {stream("/Subtype /Form /BBox [0 0 80 10] /Resources << /ColorSpace << /X [/Lab << /WhitePoint "
                 "[0.9642 1 0.8249] /Range [127 -128 127 -128] >>] >> >>",
                 "/X cs 54 81 70 sc" + cells(0)),
          image(8, 1,
                "/BitsPerComponent 8 /ColorSpace [/Lab << /WhitePoint [0.9642 1 0.8249] /Range [127 -128 127 -128] >>]"
                "/Mask [0 0 0 255 0 255]",
                "000000 E029D1 000000 000000 000000 000000 000000 000000")},
         "RG......"},
        {"one with ranges far beyond all colours",
         "/A Do",
         {stream("/Subtype /Form /BBox [0 0 80 10] /Resources << /ColorSpace << /X [/Lab << /WhitePoint "
                 "[0.9642 1 0.8249] /Range [-1000000000 1000000000 -1000000000 1000000000] >>] >> >>",
                 "/X cs 54 81 70 sc" + cells(0))},
         "R......."},
        {"calibrated spaces with entries that can't be",
         "/A Do",
         {stream(
             "/Subtype /Form /BBox [0 0 80 10] /Resources << /ColorSpace << /X [/CalRGB << /WhitePoint "
             "[0.9642 1 0.8249] /Gamma 2.2 /Matrix [1 0 0] /BlackPoint 0 >>] /Y [/CalGray << /WhitePoint "
             "[0.9642 1 0.8249] /Gamma /x >>] /Z [/Lab << /WhitePoint [0.9642 1 0.8249] /Range [-128 127] >>] >> >>",
             "/X cs 0 0 0 sc" + cells(0) + "/Y cs 0 sc" + cells(1) + "/Z cs 54 81 70 sc" + cells(2))},
         "KKR....."},
        {"a gray image as a mask",
         overPage + "/A Do",
         {image(1, 1, gray + "/Mask 7 0 R", "00"), image(2, 1, gray, "FF00")},
         "KKKK...."},
        {"a path that was begun before its matrix", "20 0 20 10 re q 2 0 0 1 0 0 cm f Q", {}, "....KKKK"},
        {"one that outlives its matrix", "q 2 0 0 1 0 0 cm 20 0 20 10 re Q f", {}, "..KK...."},
        {"one that goes on under another matrix", "10 0 m 20 0 l 2 0 0 1 0 0 cm 20 10 l 10 10 l f", {}, "..KK...."},
        {"a clip that was begun before its matrix", "10 0 10 10 re q 2 0 0 1 0 0 cm W n" + cells(0, 4), {}, "..KK...."},
    });
}

// A mask whose data are too short must not be filled by reading them from the start again.
TEST_F(PdfPages, aMaskDoesNotBeginAgainWhereItsDataEnd) {
    // The mask has four rows of 20 points, and data for two. The first shows the image, the second
    // hides it, and those that aren't there show nothing. Starting over would show the image again
    // at 40 points. That it was drawn in part has to be told.
    checkBothRoads({{"two rows of four",
                     rowsAcross + "/A Do",
                     {image(1, 1, gray + "/Mask 7 0 R", "00"), image(1, 4, "/ImageMask true", "0080")},
                     "KK......",
                     "1 image is damaged and was drawn in part"}});
}

// A second use of the resources finds the functions where the first one has put them.
TEST_F(PdfPages, gradientsOfManyEqualPartsShowWhereverTheirFormIsDrawn) {
    constexpr int count = 140'000;
    std::string bounds, encode, parts;
    // Each part has its share of the range and the same function, so the array names object 7 many
    // times. There is one bound fewer than there are parts, which is why the first round adds
    // none.
    for (int i = 0; i < count; ++i) {
        bounds += i ? std::to_string(double(i) / count) + " " : "";
        encode += "0 1 ";
        parts += "7 0 R ";
    }
    const std::string own = gradient("/Coords [0 0 80 0] /Function << /FunctionType 3 /Domain [0 1] /Bounds [" +
                                     bounds + "] /Encode [" + encode + "] /Functions [" + parts + "] >>");
    // The form is drawn at the left, then the fill colour changes, and it is drawn again 70 points
    // along. The second run looks the functions up afresh and must find the same gradient, so the
    // last cell is red, too, and not green.
    check({{"again after another colour, for which the form runs anew",
            "/A Do 0 1 0 rg 1 0 0 1 70 0 cm /A Do",
            {stream("/Subtype /Form /BBox [0 0 80 10] /Resources << /Pattern << /P " + own + " >> >>",
                    "/Pattern cs /P scn 0 0 10 10 re f"),
             ramp("1 0 0", "1 0 0")},
            "R......R"}});
}

TEST_F(PdfPages, damageCostsOnlyItselfAndIsTold) {
    // The coordinates are far outside of what a pixel number can hold. The white curves leave
    // nothing visible and must cost little time.
    std::string farCurves; // Each took a quarter of a second once.
    for (int i = 0; i < 1000; ++i)
        farCurves += "0 0 m 99999999999999999999 1 1 99999999999999999999 5 5 c f ";
    // More open levels than are kept, while the page should still be drawn after them.
    std::string tooManyLevels;
    for (int i = 0; i < 66'000; ++i)
        tooManyLevels += "q ";
    // Nearly all rows end with this red square. It shows that the page went on after the damage,
    // and with the right colour and matrix.
    const std::string then = " 1 0 0 rg" + cells(7);
    // Both kinds of mesh take coordinates of one byte and a gray of one byte. The type of the
    // shading follows at the end.
    const std::string mesh = "/Filter /ASCIIHexDecode /BitsPerFlag 8 /BitsPerCoordinate 8 /BitsPerComponent 8 "
                             "/ColorSpace /DeviceGray /Decode [0 255 0 255 0 1] /ShadingType ";
    // One complete triangle from the page's corner. A row adds a second one that breaks off.
    const std::string corners = "00000000 00FF0000 0000FF00 ";
    const std::string startOfPhotograph =
        "FFD8FFDB004300" + std::string(128, '1') + "FFC0000B080040000801011100FFDA0008010100003F0028A2BF>";
    // A hundred megabytes of zeros that take little room in the file. An image of one sample needs
    // only the first of them.
    const std::string endless = deflated(std::string(1 << 20, 0), 100);
    // What comes out behind a damaged bit, in short. It covers the page.
    const std::string jumble = then + " 7.08cc TD (su) 1 0 0.00u0 TD (ns) 5 y A0000 T6 0 g" + cells(0, 8);
    // Twelve functions, each of which names the next one twelve times.
    Objects unfolding;
    // Twelve levels with twelve references each would stand for 12 to the power of 12 functions,
    // nearly nine million million, if they were copied out. The objects are 6 to 17, and the last
    // refers to the simple function in 18.
    for (int next = 7; next < 19; ++next) {
        std::string bounds, encode, parts;
        for (int i = 0; i < 12; ++i) {
            bounds += i ? std::to_string(i / 12.0) + " " : "";
            encode += "0 1 ";
            parts += std::to_string(next) + " 0 R ";
        }
        unfolding.push_back("<< /FunctionType 3 /Domain [0 1] /Bounds [" + bounds + "] /Encode [" + encode +
                            "] /Functions [" + parts + "] >>");
    }
    unfolding.push_back(ramp("1 1 1", "0 0 1"));
    // A row states what remains of the picture and how the message begins. The letters show how
    // far the damage reaches: an unknown operator costs itself, an image whose data end early
    // keeps its rows, and a colour that can't be read takes its marks along but not the next ones.
    // The message tells the kind and the number, and rows with an empty text are cases that
    // readers accept in silence.
    check({
        {"an ink whose function unfolds without end", "/Inks cs 1 scn" + cells(0) + then, unfolding, ".......R",
         "1 colour or pattern is damaged"},
        {"an ink whose function is nonsense, around a form",
         "/Inks cs 1 scn" + cells(0) + "/B Do",
         {stream("/FunctionType 4 /Domain [0 1] /Range [0 1 0 1 0 1]", "{ nonsense }"), form(then)},
         ".......R",
         "Colours or patterns are damaged; what is painted in them was left out"},
        {"an ink of a form whose function breaks off, where the page has a space of that name",
         "/A Do",
         {stream("/Subtype /Form /BBox [0 0 80 10] "
                 "/Resources << /ColorSpace << /Index [/Separation /A /DeviceRGB 7 0 R] >> >>",
                 "/Index cs 0 sc" + cells(0) + then),
          stream("/FunctionType 4 /Domain [0 1] /Range [0 1 0 1 0 1]", "{ 1")},
         "K......R",
         "1 colour or pattern is damaged"},
        {"a colour without all of its inks",
         "1 0 0 rg 0.1 0 0.7 k" + cells(0),
         {},
         "R.......",
         "1 colour or pattern is damaged"},
        {"unknown operators", "1 x 2 y" + then, {}, ".......R", "2 drawing commands are damaged"},
        {"marked content without a tag", "BMC /P BDC 5 MP" + then, {}, ".......R", "3 drawing commands are damaged"},
        {"a stray bracket", ">> ] EI" + then, {}, ".......R", "2 drawing commands are damaged"},
        {"a missing form", "/Z Do" + then, {}, ".......R", "1 image or form is damaged"},
        {"a form in an unknown filter", "/A Do" + then, {form("x", "/Filter /Nothing")}, ".......R", "1 stream of"},
        {"a form that stands in another file", "/A Do" + then, {form("", "/F (b.pdf)")}, ".......R", "Some content"},
        {"a form whose compressed data ends early",
         "/A Do",
         {form(std::string("\x78\1\1\377\0\0\377", 7) + then, "/Filter /FlateDecode")},
         ".......R",
         "1 stream of"},
        {"a form whose LZW data end within a code",
         "/A Do",
         {form(lzwWithoutEnd(then + " 9 9").substr(0, 32), "/Filter /LZWDecode")},
         ".......R",
         "1 stream of"},
        {"one whose LZW data lack only the end marker",
         "/A Do",
         {form(lzwWithoutEnd(then), "/Filter /LZWDecode")},
         ".......R",
         ""},
        {"a form of which only the first bytes are left",
         "/A Do" + then,
         {form("\x78\1", "/Filter /FlateDecode")},
         ".......R",
         "1 stream of"},
        {"a form of whose compressed data only the header wasn't zeroed",
         "/A Do" + then,
         {form("\x78\1" + std::string(10, 0), "/Filter /FlateDecode")},
         ".......R",
         "1 stream of"},
        {"a profile of which no more is left",
         "q" + overPage + "/A Do Q",
         {image(1, 1, "/BitsPerComponent 8 /ColorSpace [/ICCBased 7 0 R]", "00"),
          stream("/N 1 /Filter /FlateDecode", "\x78\1" + std::string(10, 0))},
         "KKKKKKKK",
         "Compressed data is damaged"},
        {"a form whose compressed data become a jumble",
         "/A Do",
         {form(flate(jumble, false), "/Filter /FlateDecode")},
         ".......R",
         "Compressed data has a wrong checksum"},
        {"nonsense that was compressed so",
         "/A Do",
         {form(flate(jumble), "/Filter /FlateDecode")},
         "KKKKKKKK",
         "7 drawing commands"},
        {"a slip in a form with a damaged letter",
         "/A Do",
         {form(flate("1 x" + then, false), "/Filter /FlateDecode")},
         ".......R",
         "Compressed data has a wrong checksum"},
        {"an error in a form that leaves q open",
         "/A Do" + then,
         {group("q 0 0 10 10 re W n /Z sh" + cells(0, 2))},
         "K......R",
         "1 shading is damaged"},
        {"an inline image in no space",
         "BI /W 1 /H 1 /BPC 8 /CS /Z ID ( EI" + then,
         {},
         ".......R",
         "1 image or form is damaged"},
        {"an image in an unknown filter",
         "/A Do" + then,
         {stream("/Subtype /Image /Width 1 /Height 1 /Filter /Nothing " + gray, "x")},
         ".......R",
         "1 image is damaged and was left out"},
        {"an image in an ink that stands for another ink",
         "q" + overPage + "/A Do Q" + then,
         {image(1, 1,
                "/BitsPerComponent 8 /ColorSpace [/Separation /A [/Separation /B /DeviceGray 7 0 R] << /FunctionType 2 "
                "/Domain [0 1] /N 1 >>]",
                "FF"),
          "<< /FunctionType 2 /Domain [0 1] /N 1 >>"},
         ".......R",
         "1 image is damaged and was left out"},
        {"images whose white points can't be",
         "q" + overPage + "0.5 0 0 1 0 0 cm /A Do 1 0 0 1 1 0 cm /B Do Q",
         {image(1, 1, "/BitsPerComponent 8 /ColorSpace [/CalRGB << /WhitePoint [0 0 0] >>]", "FF0000"),
          image(1, 1, "/BitsPerComponent 8 /ColorSpace [/Lab << /WhitePoint [0 0 0] >>]", "008080")},
         "RRRRKKKK",
         ""},
        {"a JPEG 2000 image that is none",
         "q" + overPage + "/A Do Q" + then,
         {stream("/Subtype /Image /Width 1 /Height 1 /Filter /JPXDecode " + gray, "nonsense")},
         ".......R",
         "1 image is damaged and was left out"},
        {"an image whose palette was cut off",
         "q" + overPage + "/A Do Q",
         {image(2, 1, "/BitsPerComponent 8 /ColorSpace [/Indexed /DeviceRGB 1 <FF0000>]", "0001")},
         "RRRRKKKK",
         "1 palette is cut short"},
        {"a short image",
         "1 0 0 rg 0 0 999 999 re f " + rowsAcross + "/A Do",
         {image(1, 4, gray, "0080")},
         "KKkkRRRR",
         "1 image is damaged and was drawn in part"},
        {"a photograph that was cut off",
         rowsAcross + "/A Do",
         {stream("/Subtype /Image /Width 8 /Height 64 /Decode [1 0] /Filter [/ASCIIHexDecode /DCTDecode] " + gray,
                 startOfPhotograph)},
         "kkk.....",
         "1 image is damaged and was drawn in part"},
        {"an inline one",
         rowsAcross + "BI /W 8 /H 64 /BPC 8 /CS /G /F [/AHx /DCT] ID " + startOfPhotograph + " EI",
         {},
         "kkk.....",
         "1 image is damaged and was drawn in part"},
        {"one without any rows",
         "q" + overPage + "/A Do Q" + then,
         {image(1, 4, gray, "")},
         ".......R",
         "1 image is damaged and was left out"},
        {"an image whose compressed data has a wrong checksum",
         "q" + overPage + "/A Do Q",
         {stream("/Subtype /Image /Width 1 /Height 1 /Filter /FlateDecode " + gray,
                 std::string("\x78\1\1\1\0\376\377\0\0\1\0\2", 12))},
         "KKKKKKKK",
         "Compressed data has a wrong checksum"},
        {"one with the checksum of its compressed bytes, as some writers give it",
         "q" + overPage + "/A Do Q",
         {stream("/Subtype /Image /Width 1 /Height 1 /Filter /FlateDecode " + gray,
                 std::string("\x78\1\1\1\0\376\377\0\5\11\2\0", 12))},
         "KKKKKKKK",
         ""},
        {"one whose checksum is wrong and incomplete",
         "q" + overPage + "/A Do Q",
         {stream("/Subtype /Image /Width 1 /Height 1 /Filter /FlateDecode " + gray,
                 flate(std::string(1, 0), false).substr(0, 11))},
         "KKKKKKKK",
         "Compressed data has a wrong checksum"},
        {"one whose wrong data go on behind its rows",
         "q" + overPage + "/A Do Q",
         {stream("/Subtype /Image /Width 1 /Height 1 /Filter /FlateDecode " + gray, flate(std::string(9, 0), false))},
         "KKKKKKKK",
         "Compressed data has a wrong checksum"},
        {"one whose data go on behind its rows until they break off",
         "q" + overPage + "/A Do Q",
         {stream("/Subtype /Image /Width 1 /Height 1 /Filter /FlateDecode " + gray,
                 flate(std::string(9, 0)).substr(0, 12))},
         "KKKKKKKK",
         "Compressed data is damaged"},
        {"one whose data go on without end",
         "q" + overPage + "/A Do Q",
         {stream("/Subtype /Image /Width 1 /Height 1 /Filter /FlateDecode " + gray, endless)},
         "KKKKKKKK",
         "Compressed data is damaged"},
        {"one in two filters whose data go on without end",
         "q" + overPage + "/A Do Q",
         {stream("/Subtype /Image /Width 1 /Height 1 /Filter [/FlateDecode /FlateDecode] " + gray,
                 deflated(endless, 1))},
         "KKKKKKKK",
         "Compressed data is damaged"},
        {"an image whose compressed palette goes on until it breaks off",
         "q" + overPage + "/A Do Q",
         {image(1, 1, "/BitsPerComponent 8 /ColorSpace [/Indexed /DeviceRGB 1 7 0 R]", "00"),
          stream("/Filter /FlateDecode", flate(std::string(20, 0)).substr(0, 20))},
         "KKKKKKKK",
         "Compressed data is damaged"},
        {"an image without its last samples",
         "q" + overPage + "/A Do Q",
         {image(8, 1, gray, "00FF00FF00")},
         "K.K.KKKK",
         "1 image lacks some samples at its end"},
        {"an inline one",
         "q" + overPage + "BI /W 8 /H 1 /BPC 8 /CS /G /F /AHx ID 00FF00FF00> EI Q",
         {},
         "K.K.KKKK",
         "1 image lacks some samples at its end"},
        {"a mask without its last samples",
         "q" + overPage + "/A Do Q",
         {image(1, 1, "/BitsPerComponent 8 /ColorSpace /DeviceRGB /Mask 7 0 R", "FF0000"),
          image(64, 1, "/ImageMask true", "0000FF0000")},
         "RR.RRRRR",
         "1 image lacks some samples at its end"},
        {"an image that claims two billion rows",
         "q" + overPage + "/A Do Q" + then,
         {image(4, 2'000'000'000, gray, "FFFFFFFF")},
         ".......R",
         "1 image is damaged and was drawn in part"},
        {"a stencil that does",
         "q" + overPage + "/A Do Q" + then,
         {image(32, 2'000'000'000, "/ImageMask true", "FFFFFFFF")},
         ".......R",
         "1 image is damaged and was drawn in part"},
        {"a mask that does",
         "q" + overPage + "/A Do Q" + then,
         {image(1, 1, gray + "/Mask 7 0 R", "00"), image(64, 2'000'000'000, "/ImageMask true", "FF")},
         ".......R",
         "1 image is damaged and was drawn in part"},
        {"an image that claims two billion columns",
         "q" + overPage + "/A Do Q" + then,
         {image(2'000'000'000, 1, gray, "00")},
         ".......R",
         "1 image is damaged and was left out"},
        {"a masked one that claims four million",
         "q" + overPage + "/A Do Q" + then,
         {image(4'000'000, 999, gray + "/Mask 7 0 R", "00"), image(8, 1, "/ImageMask true", "00")},
         ".......R",
         "1 image is damaged and was left out"},
        {"a mesh whose last triangle lacks a corner",
         "/Pattern cs /A scn" + cells(0, 8) + then,
         {"<< /PatternType 2 /Shading 7 0 R >>", stream(mesh + "4", corners + "00000000 00FF0000>")},
         "KKKKKKKR",
         "A mesh shading is damaged and was drawn in part"},
        {"a lattice without a whole row",
         "/Pattern cs /A scn" + cells(0, 8) + then,
         {"<< /PatternType 2 /Shading 7 0 R >>", stream(mesh + "5 /VerticesPerRow 4", "000000 FF0000 00FF00>")},
         ".......R",
         "1 colour or pattern is damaged"},
        {"a short inline image",
         rowsAcross + "BI /W 1 /H 4 /BPC 8 /CS /G /F /AHx ID 0080> EI",
         {},
         "KKkk....",
         "1 image is damaged and was drawn in part"},
        {"an inline image that claims two billion rows",
         "q" + overPage + "BI /W 1 /H 2000000000 /BPC 8 /CS /G /F /AHx ID FF> EI Q" + then,
         {},
         ".......R",
         "1 image is damaged and was drawn in part"},
        {"an inline image without the end mark of its hexadecimal data",
         "q" + overPage + "BI /W 1 /H 1 /BPC 8 /CS /G /F /AHx ID FF\nEI Q" + then,
         {},
         ".......R",
         ""},
        {"the same, with nothing between the data and the end",
         "q" + overPage + "BI /W 1 /H 1 /BPC 8 /CS /G /F /AHx ID FFEI Q" + then,
         {},
         ".......R",
         ""},
        {"an inline image without its end",
         "q" + overPage + "BI /W 1 /H 1 /BPC 8 /CS /G /F /AHx ID 00> Q" + then,
         {},
         "KKKKKKKK",
         "1 stream of drawing commands is damaged"},
        {"curves that lead far away", "1 g " + farCurves + then, {}, ".......R", ""},
        {"one bad entry of gs",
         "/A gs 1 0 0 rg" + cells(0),
         {"<< /LW /x /LC 9 /ca 0.5 >>"},
         "r.......",
         "2 graphics settings"},
        {"a transfer function of two values",
         "/A gs 1 0 0 rg" + cells(0),
         {"<< /TR 7 0 R >>", stream("/FunctionType 4 /Domain [0 1 0 1] /Range [0 1]", "{ pop }")},
         "R.......",
         "1 graphics setting is damaged"},
        {"too many levels", tooManyLevels + cells(0), {}, "K.......", "4"}, // some 400 commands are ignored
        {"an unknown font",
         "BT /Z 90 Tf 2 -20 Td (I) Tj ET",
         {},
         ".K......",
         "1 font is used but not defined; another one was used (/Z)"},
        {"a font without the program that it names",
         "BT /A 90 Tf 2 -20 Td (I) Tj ET",
         {"<< /Subtype /TrueType /BaseFont /Lost /FontDescriptor << /FontFile2 99 0 R >> >>"},
         ".K......",
         "1 font is damaged; another one was used (Lost)"},
        {"a subset without its program, whose map tells the characters",
         "BT /A 90 Tf 2 -20 Td (\\1) Tj ET",
         {"<< /Subtype /TrueType /BaseFont /Lost /FontDescriptor << /Flags 4 /FontFile2 99 0 R >> /ToUnicode 7 0 R >>",
          stream("", "1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfchar <01> <0049> endbfchar")},
         ".K......",
         "1 font is damaged; another one was used (Lost)"},
        {"one whose map fills the codes up with zeros",
         "BT /A 90 Tf 2 -20 Td (\\1) Tj ET",
         {"<< /Subtype /TrueType /BaseFont /Lost /FontDescriptor << /Flags 4 /FontFile2 99 0 R >> /ToUnicode 7 0 R >>",
          stream("", "1 begincodespacerange <0000> <FFFF> endcodespacerange 1 beginbfchar <0001> <0049> endbfchar")},
         ".K......",
         "1 font is damaged; another one was used (Lost)"},
        {"a font whose character map can't be unpacked",
         "BT /A 90 Tf 2 -20 Td <0049> Tj ET" + then,
         {"<< /Subtype /Type0 /BaseFont /Lost /Encoding 7 0 R /DescendantFonts [<< /Subtype /CIDFontType2 >>] >>",
          stream("/Type /CMap /Filter /FlateDecode", "\x78\1\7")},
         ".K.....R",
         "1 font is damaged; another one was used"},
        {"an image without the mask that it names",
         "q" + overPage + "/A Do Q",
         {image(1, 1, gray + "/SMask 99 0 R", "00")},
         "KKKKKKKK",
         "1 image lacks its mask"},
        {"an image whose mask is an object without a value",
         "q" + overPage + "/A Do Q",
         {image(1, 1, gray + "/SMask 7 0 R", "00"), ""},
         "KKKKKKKK",
         "1 image lacks its mask"},
        {"an image without its profile",
         "q" + overPage + "/A Do Q",
         {image(1, 1, "/BitsPerComponent 8 /ColorSpace [/ICCBased 99 0 R]", "FF0000")},
         "RRRRRRRR"},
        {"an image whose profile can't be unpacked",
         "q" + overPage + "/A Do Q",
         {image(1, 1, "/BitsPerComponent 8 /ColorSpace [/ICCBased 7 0 R]", "FF0000"),
          stream("/N 3 /Filter /FlateDecode", "\x78\1\7")},
         "RRRRRRRR",
         "1 colour profile is damaged"},
        {"an image whose palette has lost its profile",
         "q" + overPage + "/A Do Q",
         {image(1, 1, "/BitsPerComponent 8 /ColorSpace [/Indexed [/ICCBased 99 0 R] 0 <FF0000>]", "00")},
         "RRRRRRRR"},
        {"a gradient in a colour space that is based on itself",
         "/Pattern cs /A scn" + cells(0) + then,
         {"<< /PatternType 2 /Shading << /ShadingType 2 /ColorSpace 7 0 R /Coords [0 0 80 0] >> >>",
          "[/Indexed 7 0 R 0 <00>]"},
         ".......R",
         "1 colour or pattern is damaged"},
        {"a glyph without its procedure",
         "BT /A 10 Tf (a) Tj ET" + then,
         {drawnFont(99)},
         ".......R",
         "1 font is damaged; some of its characters could not be drawn"},
        {"a form that runs itself", "/A Do" + then, {form(cells(0) + "/A Do /A Do")}, "K......R", "A form, pattern"},
        {"a glyph that does",
         "BT /A 10 Tf (a) Tj ET",
         {drawnFont(7), stream("", "1 0 d0 0 0 1 1 re f BT (a) Tj ET")},
         "K.......",
         "A form, pattern"},
        {"a tile that does",
         "/Pattern cs /A scn" + cells(0, 4),
         {tiles(cells(0) + "/Pattern cs /A scn" + cells(1))},
         "K.K.....",
         "A form, pattern"},
    });
}

TEST_F(PdfPages, objectsThatADamagedStreamHasLostAreTold) {
    // An object stream with one object. The first four characters are its number and its place,
    // and the dictionary follows, which is why /First is 4.
    const std::string held = flate("6 0 << /ca 0.5 >>");
    for (const auto& [data, cells, loss] :
         {std::tuple{held, "k.......", ""}, {held.substr(0, 18), "K.......", "Some objects"}}) {
        // Object 6 is only a placeholder here, and the real one is in the stream, object 7. The
        // table is made to say so below.
        const Objects objects =
            onePage("/A gs 0 0 10 10 re f", {"null", stream("/Type /ObjStm /N 1 /First 4 /Filter /FlateDecode", data)});
        // With the whole stream the square has half opacity. Cut off after 18 bytes, the
        // dictionary is lost, so the graphics state does nothing and the square is black.
        EXPECT_EQ(cellsOf(render(*open(PdfText(objects).withStream(7, {6}))->getPage(0))), cells);
        // For the whole stream the expected text is empty, and then this comparison says nothing.
        // For the other one the loss has to be told.
        EXPECT_EQ(told.substr(0, std::strlen(loss)), loss) << told;
    }
}

TEST_F(PdfPages, anImageShowsWhatHasArrivedOfAFileThatWasCutOff) {
    // The file has no table, as its end wouldn't have arrived either, so the objects have to be
    // found by searching.
    const std::string whole =
        PdfText(onePage("q" + overPage + "/A Do Q", {image(8, 1, gray, "00FF00FF00FF00FF")})).text;
    // The cut is made just behind the last samples, before the mark that ends the data and the
    // words that end the object. All eight samples are there.
    EXPECT_EQ(cellsOf(render(*open(whole.substr(0, whole.rfind(">\nendstream")))->getPage(0))), "K.K.K.K.") << told;

    // The rows that are there tell how many components the lost profile is for.
    for (const auto& [row, cells] :
         {std::pair{"00FF00FF00FF00FF", "K.K.K.K."},
          {"FF0000FF000000FF0000FF000000FF0000FF000000000000", "RRGGBBKK"},
          {"000000FF000000FF000000000000000000000000000000FF000000FF000000FF", "KK...KKK"}}) {
        // Four equal rows of eight samples. A row has 16 digits for one component, 48 for three
        // and 64 for four.
        std::string rows;
        for (int i = 0; i < 4; ++i)
            rows += row;
        const std::string noProfile = "/BitsPerComponent 8 /ColorSpace [/ICCBased 99 0 R]",
                          lacking = PdfText(onePage("q" + overPage + "/A Do Q", {image(8, 4, noProfile, rows)})).text;
        // The cut lies eight digits into the fourth row. The letters are still those of whole
        // rows, as the middle of the page is in the third.
        const size_t inLastRow = lacking.rfind(row) + 8;
        // The number of components can't be read from the profile, which is lost, so it follows
        // from how much data there is for three rows and a part. A wrong guess would shift the
        // colours along the row.
        EXPECT_EQ(cellsOf(render(*open(lacking.substr(0, inLastRow))->getPage(0))), cells) << told;
    }
    // Data of this filter have one component of one bit, whatever the space would say.
    const std::string facsimile = stream("/Subtype /Image /Width 8 /Height 1 /ColorSpace [/ICCBased 99 0 R] "
                                         "/Filter [/ASCIIHexDecode /CCITTFaxDecode] "
                                         "/DecodeParms [null << /K -1 /Columns 8 /Rows 1 >>]",
                                         "26AE>");
    EXPECT_EQ(cellsOf(render(*open(PdfText(onePage("q" + overPage + "/A Do Q", {facsimile})).text)->getPage(0))),
              "KKKK....")
        << told;
}

// Each glyph draws a cell and shows the next one twice, the first ones in the next cell.
TEST_F(PdfPages, glyphsWithinGlyphsEnd) {
    // The glyphs are either met for the first time from the outside, or have all been shown
    // before. The two take different ways, and neither may run on.
    for (const bool shownBefore : {false, true}) {
        std::string names, procedures, before;
        // The first place is kept for the font, which is object 6 but can be written only when the
        // numbers of all glyphs are known.
        Objects glyphs(1);
        for (char c = 'a'; c <= 'y'; ++c) {
            // In the first three glyphs the next one is moved by a cell, so these levels aren't
            // simply painted over themselves.
            const std::string next(1, char(c + 1)), place = c < 'd' ? "1 0" : "0 0";
            names += std::string(" /") + c;
            procedures += std::string(" /") + c + " " + std::to_string(glyphs.size() + 6) + " 0 R";
            // Later letters are put in front, so the innermost is shown first. This happens 99
            // points up, outside the page, and serves only to make the glyphs known.
            before = std::string("(") + c + ") Tj " + before;
            // Each shows the next one twice, so 25 levels would mean 2 to the power of 24 runs of
            // the innermost, almost 17 million.
            glyphs.push_back(stream("", "1 0 0 0 99 1 d1 0 0 1 1 re f BT /A 1 Tf " + place + " Td (" + next +
                                            ") Tj 0 0 Td (" + next + ") Tj ET"));
        }
        glyphs[0] = "<< /Type /Font /Subtype /Type3 /FontBBox [0 0 0 0] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 "
                    "/Widths [0] /Encoding << /Differences [97" +
                    names + "] >> /Resources 5 0 R /CharProcs <<" + procedures + " >> >>";
        // Without these the first letter on the page is the outermost, and none is known when it
        // is shown.
        if (!shownBefore)
            before.clear();
        expectTooMuchWork(onePage("BT /A 10 Tf 0 99 Td " + before + "0 -99 Td (a) Tj ET", glyphs),
                          shownBefore ? "all are known" : "none is known");
    }
}

// The mask shows every other cell. It is drawn for several marks at once, but not where it no longer holds.
TEST_F(PdfPages, aMaskIsChosenAgainForEachMark) {
    // A cell is painted in two strips of five points, and the mask is chosen again before each.
    // Choosing the same mask under the same matrix can be recognised, and then it is drawn once
    // for all of them.
    const auto marks = [](int first, int end) {
        std::string text;
        for (int strip = 2 * first; strip < 2 * end; ++strip)
            text += " /A gs " + std::to_string(5 * strip) + " 0 5 10 re f";
        return text;
    };
    const std::string gray = "/Subtype /Form /BBox [0 0 80 10] /Group << /S /Transparency /CS /DeviceGray >> ";
    // White squares in cells 0, 2, 4 and 6. Marks between them are hidden.
    std::string everyOther = "1 g";
    for (int cell = 0; cell < 8; cell += 2)
        everyOther += cells(cell);
    // The groups have no /Resources, as they only fill. The first mask shows every other cell, and
    // the second only the last.
    const Objects masks{maskOf(8), maskOf(9), stream(gray, everyOther), stream(gray, "1 g" + cells(7))};
    checkBothRoads(
        {{"in many places", marks(0, 8), masks, "K.K.K.K."},
         {"in another place", marks(0, 4) + " 1 0 0 1 10 0 cm" + marks(3, 7), masks, "K.K..K.K"},
         {"after another mask", marks(0, 4) + " /B gs" + cells(4) + cells(7) + marks(4, 6), masks, "K.K.K..K"},
         {"within a smaller clip at first", "q 0 0 10 10 re W n" + marks(0, 8) + " Q" + marks(2, 8), masks,
          "K.K.K.K."}});
}

// The same with forms between them. They are drawn from the innermost on, so all are known when others show them.
TEST_F(PdfPages, glyphsWithinFormsWithinGlyphsEnd) {
    // The first place is for the form that the page shows, which has to name all others and so is
    // written last.
    Objects objects(1);
    std::string names, content = "10 0 0 10 0 0 cm";
    for (int level = 0; level < 26; ++level) {
        const std::string number = std::to_string(level);
        // Gives the number that an object will have or has: 0 back is the one that is added next,
        // and 1 back the one that was added last. It looks at the size of the list at the moment
        // of the call, so the order of the calls and of push_back matters.
        const auto reference = [&objects](size_t back) { return std::to_string(objects.size() + 6 - back) + " 0 R "; };
        const std::string inner = level > 0 ? "/XObject << /X " + reference(1) + ">>" : "";
        // From the second level on, a glyph shows the form of the level before it twice. With 26
        // levels that is 2 to the power of 25 letters at the bottom.
        objects.push_back(stream("", std::string("1 0 0 0 1 1 d1 0 0 1 1 re f") + (level > 0 ? " /X Do /X Do" : "")));
        objects.push_back("<< /Type /Font /Subtype /Type3 /FontBBox [0 0 0 0] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 "
                          "/Widths [1] /Encoding << /Differences [97 /a] >> /Resources << " +
                          inner + " >> /CharProcs << /a " + reference(1) + ">> >>");
        const std::string font = "/Resources << /Font << /F " + reference(1) + ">> >>";
        names += "/X" + number + " " + reference(0);
        // The forms are shown from the innermost on, so each can use what is known of the one
        // before it.
        content += " /X" + number + " Do";
        objects.push_back(stream("/Subtype /Form /BBox [0 0 1 1] " + font, "BT /F 1 Tf (a) Tj ET"));
    }
    objects[0] = stream("/Subtype /Form /BBox [0 0 80 10] /Resources << /XObject << " + names + ">> >>", content);
    Objects page = onePage("/A Do", {objects[0]});
    // Only the first object goes through onePage(), and the others are appended with the numbers
    // that they were given here. The letters that onePage() hands out wouldn't be enough for all
    // of them.
    page.insert(page.end(), objects.begin() + 1, objects.end());
    expectTooMuchWork(page, "");
}

// A short list can name one content stream thousands of times. What it does takes long, but leaves few marks or none.
TEST_F(PdfPages, contentThatRepeatsWithoutMarksEnds) {
    const std::string letters(200, 'a'), font = "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>";
    // A thousand squares with their roots, which give back about the value that went in, so the
    // work has no visible effect.
    std::string program = "{";
    for (int i = 0; i < 1000; ++i)
        program += " dup mul sqrt";
    const std::string ink = stream("/FunctionType 4 /Domain [0 1] /Range [0 1 0 1 0 1]", program + " dup dup }");
    // Text as a clip leaves no marks, text beside the page can't be seen, and colours are set but
    // not used. Work must therefore be counted where it is done, not where something is painted.
    const struct {
        const char* what;
        std::string content, object;
    } cases[] = {
        {"clips", "q BT /A 9 Tf 7 Tr (" + letters + ") Tj ET Q", font},
        {"text beside the page", "BT /A 9 Tf 999 999 Td (" + letters + ") Tj ET", font},
        {"colours", "/Inks cs .1 sc .2 sc .3 sc .4 sc .5 sc .6 sc .7 sc .8 sc .9 sc", ink},
    };
    for (const auto& [what, content, object] : cases) {
        Objects page = onePage(content, {object});
        // The page's array names the same stream 3000 times. With nine colours in each and some
        // 3000 steps for one colour, the last case would take about 80 million steps.
        page[2] = "<< /Type /Page /Parent 2 0 R /Resources 5 0 R /Contents [";
        for (int i = 0; i < 3000; ++i)
            page[2] += "4 0 R ";
        page[2] += "] >>";
        expectTooMuchWork(page, what);
    }
}

// A gradient is read for each mark, and a mesh is gone through in each band, whether it shows or not.
TEST_F(PdfPages, shadingsThatRepeatWithoutEndAreTooMuch) {
    std::string marks, patches;
    // Painting the same shading 2000 times needs only six bytes each.
    for (int i = 0; i < 2000; ++i)
        marks += "/A sh ";
    for (int i = 0; i < 1000; ++i) // Each covers the left half of the page.
        patches += "00 0000 0055 00AA 00FF 2AFF 55FF 7FFF 7FAA 7F55 7F00 5500 2A00 00000000";
    // A patch mesh of a thousand patches, all in the same place. Each use has to go through all of
    // them.
    const Objects meshes{stream("/Filter /ASCIIHexDecode /ShadingType 6 /ColorSpace /DeviceGray /BitsPerCoordinate 8 "
                                "/BitsPerComponent 8 /BitsPerFlag 8 /Decode [0 80 0 10 0 1]",
                                patches)};
    // Each function has the next one twice, so that the first one stands for a hundred thousand.
    Objects gradients{"<< /ShadingType 2 /ColorSpace /DeviceGray /Coords [0 0 80 0] /Function 7 0 R >>"};
    // Object 7 is the first function and each has its follower as both halves. Sixteen levels make
    // 65,536 ends.
    for (int next = 8; next < 24; ++next) {
        const std::string part = std::to_string(next) + " 0 R ";
        gradients.push_back("<< /FunctionType 3 /Domain [0 1] /Bounds [.5] /Encode [0 1 0 1] /Functions [" + part +
                            part + "] >>");
    }
    gradients.push_back("<< /FunctionType 2 /Domain [0 1] /N 1 >>");
    expectTooMuchWork(onePage(marks, meshes), "meshes");
    expectTooMuchWork(onePage(marks, gradients), "gradients");
    // Converting their colours takes longer than painting them.
    const Objects converted{"<< /ShadingType 2 /ColorSpace /DeviceCMYK /Coords [0 0 80 10] /Function "
                            "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [1 0 0 0] /C1 [0 1 0 0] >> >>"};
    // Three fifths of the text are exactly 1200 whole operators. This gradient is simple, but its
    // colours are inks that have to be turned into light.
    expectTooMuchWork(onePage(marks.substr(0, marks.size() * 3 / 5), converted), "colours of gradients");
}

// The colour map of a plot may have thousands of parts, and stay in memory once for all of its marks.
TEST_F(PdfPages, gradientsShareFunctionsOfThousandsOfParts) {
    // Eight gradients with one function of 20,000 parts, which is the object behind them and so
    // has the number 14.
    constexpr int parts = 20'000, bars = 8;
    std::string bounds, encode, functions, marks;
    Objects objects;
    for (int i = 0; i < bars; ++i) {
        const std::string left = std::to_string(10 * i);
        // The start and the end of each gradient have another height, so the eight are different
        // objects and can't be recognised as one. For the colours this makes no difference, as
        // they change only across the page.
        objects.push_back("<< /ShadingType 2 /ColorSpace /DeviceRGB /Coords [0 " + std::to_string(i) + " 80 " +
                          std::to_string(i) + "] /Function " + std::to_string(6 + bars) + " 0 R >>");
        marks += "q " + left + " 0 10 10 re W n /" + char('A' + i) + " sh Q ";
    }
    for (int i = 0; i < parts; ++i) {
        const auto at = [](int part) { return std::to_string(double(part) / parts); };
        bounds += i ? at(i) + " " : "";
        encode += "0 1 ";
        // The parts together make an even change of red from 0 to 1, in steps of 1 / 20,000, with
        // blue at full strength.
        functions += "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [" + at(i) + " 0 1] /C1 [" + at(i + 1) + " 0 1] >> ";
    }
    objects.push_back("<< /FunctionType 3 /Domain [0 1] /Bounds [" + bounds + "] /Encode [" + encode +
                      "] /Functions [" + functions + "] >>");
    // If each mark had its own copy of the parts, the work would be a multiple of this.
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "1000000000");
    const std::vector<uint8_t> pixels = render(onePage(marks, objects));
    // Looks at the first pixel of each bar. At x = 160 of 320 half of the red is due, which is
    // 127.
    for (size_t x = 0; x < width; x += width / bars)
        EXPECT_NEAR(pixels[x], 255 * x / width, 2) << x;
    EXPECT_EQ(told, "");
}

// A sheet of labels reads the kept samples of its picture for each of them, which takes little time. But whoever shows
// the lowest rows of a picture decodes those above, too.
TEST_F(PdfPages, picturesTakeTheWorkOfDecodingOnce) {
    // Takes raw bytes instead of hexadecimal digits, since these pictures are large, and a filter
    // if one is needed. It hides the helper of the same name for this test.
    const auto image = [](int columns, int rows, const std::string& data, const std::string& filter = "") {
        return stream("/Subtype /Image /ColorSpace /DeviceGray /BitsPerComponent 8 /Width " + std::to_string(columns) +
                          " /Height " + std::to_string(rows) + filter,
                      data);
    };
    std::string labels, runs;
    // The labels stand on a grid of 80 by 10 points, one point apart, and begin again after 800.
    for (int i = 0; i < 3000; ++i)
        labels += " q 1 0 0 1 " + std::to_string(i % 80) + " " + std::to_string(i / 80 % 10) + " cm /A Do Q";
    const Objects sheet = onePage(labels, {image(2000, 100, std::string(200'000, 'a'))});
    {
        const platform::scoped_environment budget("VEXA_WORK_BUDGET", "1000000000");
        // The picture has 200,000 samples, and decoding it for each of 3000 labels would be 600
        // million. The budget holds if it is decoded once.
        EXPECT_NO_THROW(render(sheet));
    }
    // The length byte 81 hexadecimal is 129, and 257 - 129 repeats the next byte 128 times. So two
    // bytes of the file stand for 128 samples.
    for (int i = 0; i < 8000 * 8000 / 128 + 1; ++i)
        runs += "\x81z"; // 128 bytes
    // The picture is 80,000 points high, and the page sees only its last row. The 64 million
    // samples before that have to be unpacked all the same, and this must count.
    expectTooMuchWork(onePage("80 0 0 80000 0 0 cm /A Do", {image(8000, 8000, runs, " /Filter /RunLengthDecode")}), "");
}

// The same white samples take far more work out of a scan's arithmetic code than out of runs.
TEST_F(PdfPages, decodingTakesTheWorkOfItsCompression) {
    // Both numbers have four bytes, as width and height. The same size is used in the two parts of
    // the data below.
    const std::string size("\0\0\x17\x70\0\0\x1f\x40", 8), origin(8, '\0'); // 6000 by 8000 pixels
    const std::string scan = std::string("\0\0\0\1\x30\0\1\0\0\0\x13", 11) + size + origin + std::string(3, '\0') +
                             std::string("\0\0\0\2\x26\0\1\0\0\0\x1e", 11) + size + origin +
                             std::string("\0\0\3\xff\xfd\xff\2\xfe\xfe\xfe\xac\1\xff\xac", 14);
    std::string runs;
    // The byte 84 hexadecimal is 132, which repeats the next one 125 times. A row of 6000 bits has
    // 750 bytes, so six of these runs fill it.
    for (int i = 0; i < 750 * 8000 / 125; ++i)
        runs += "\x84z"; // 125 bytes
    const auto page = [](const std::string& filter, const std::string& data) {
        return onePage("80 0 0 10 0 0 cm /A Do",
                       {stream("/Subtype /Image /ColorSpace /DeviceGray /BitsPerComponent 1 /Width 6000 /Height 8000 "
                               "/Filter /" +
                                   filter,
                               data)});
    };
    // Without a small budget the scan is drawn and nothing is told, so its data are sound. That it
    // fails in the next check is due to the work alone.
    EXPECT_NO_THROW(render(page("JBIG2Decode", scan)));
    EXPECT_EQ(told, "");
    expectTooMuchWork(page("JBIG2Decode", scan), "");
    // The variable is set only now, after the call above that sets the same one for itself. The
    // runs stay within the same budget that was too small for the scan.
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "200000000");
    EXPECT_NO_THROW(render(page("RunLengthDecode", runs)));
    EXPECT_EQ(told, "");
}

// Each pixel takes as long as the program is. But programs work on many pixels at once, so those that a page may need
// are drawn.
TEST_F(PdfPages, shadingsWithLongProgramsEnd) {
    // The program multiplies both coordinates to one number and then repeats a step 300 times. The
    // number of shadings multiplies that again.
    const auto page = [](int shadings, const char* step) {
        std::string program = "{ mul", marks;
        for (int i = 0; i < 300; ++i)
            program += step;
        for (int i = 0; i < shadings; ++i)
            marks += "/A sh ";
        return onePage(marks,
                       {"<< /ShadingType 1 /ColorSpace /DeviceRGB /Matrix [80 0 0 10 0 0] /Function 7 0 R >>",
                        stream("/FunctionType 4 /Domain [0 1 0 1] /Range [0 1 0 1 0 1]", program + " dup dup }")});
    };
    const char *roots = " dup mul sqrt", *sines = " 360 mul sin";
    // At 12,800 pixels, 400 shadings and 300 steps there are about 1.5 billion steps to do.
    expectTooMuchWork(page(400, roots), "");
    // Thirty shadings are too much when the step is a sine, while the same number with roots is
    // accepted below. The cost of an operator is counted by its kind.
    expectTooMuchWork(page(30, sines), "sines");
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "200000000");
    EXPECT_NO_THROW(render(page(30, roots)));
}

// Each shows the next one twice in each of its cells, which takes no longer than their pixels do.
TEST_F(PdfPages, patternsWithinPatternsEnd) {
    Objects patterns;
    // Twenty patterns in a chain, and each fills two overlapping squares with the next. Written
    // out, the last would be painted more than a million times.
    for (int next = 7; next < 27; ++next)
        patterns.push_back(stream("/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 10 10] /XStep 10 /YStep 10 "
                                  "/Resources << /Pattern << /P " +
                                      std::to_string(next) + " 0 R >> >>",
                                  "/Pattern cs /P scn 0 0 6 6 re f 2 2 6 6 re f"));
    patterns.push_back(stream("/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 10 10] /XStep 10 /YStep 10 "
                              "/Resources << >>",
                              "0 0 6 6 re f"));
    {
        const platform::scoped_environment budget("VEXA_WORK_BUDGET", "200000000");
        // A pattern can be drawn once as a cell and then used again, so this page fits into the
        // budget. The squares reach from 0 to 8, so the middle of each cell is black.
        EXPECT_EQ(cellsOf(render(onePage("/Pattern cs /A scn 0 0 80 10 re f", patterns))), "KKKKKKKK");
    }

    // Each cell makes two others, which has no end even if they have hardly any marks.
    for (size_t i = 0; i < patterns.size(); ++i) {
        // Each pattern now has two names for the next one, and its cell is as large as the page.
        const std::string next = std::to_string(7 + i) + " 0 R ";
        // The two halves of the cell name the same follower as /P and /Q, so no cell repeats on
        // the page and each has to be asked for its own part. The last pattern only fills.
        patterns[i] = stream("/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 80 10] /XStep 80 /YStep 10 "
                             "/Resources << /Pattern << /P " +
                                 next + "/Q " + next + ">> >>",
                             i + 1 < patterns.size() ? "/Pattern cs /P scn 0 0 5 10 re f /Q scn 5 0 5 10 re f"
                                                     : "0 0 10 10 re f");
    }
    // What doubles here is the number of cells to be prepared, not the pixels, so that number has
    // to count as work, too.
    expectTooMuchWork(onePage("/Pattern cs /A scn 0 0 80 10 re f", patterns), "many cells");
}

// The outer cell sees a few pixels of a drawing whose marks lie on thousands of pixels, and which overlaps itself.
TEST_F(PdfPages, smallMarksKeepLittleOfTheirPattern) {
    // The size, the step and the number of the next pattern vary. A size larger than the step
    // makes cells overlap.
    const auto pattern = [](int size, int step, int next, const std::string& content) {
        const std::string box = std::to_string(size) + " " + std::to_string(size), by = std::to_string(step);
        return stream("/PatternType 1 /PaintType 1 /TilingType 2 /BBox [0 0 " + box + "] /XStep " + by + " /YStep " +
                          by + " /Resources << /Pattern << /P " + std::to_string(next) + " 0 R >> >>",
                      content);
    };
    // The middle pattern has boxes of 4200 points at steps of 200, so 21 by 21 of them lie over
    // each point. But the outer cell fills a square of 6 points, and only the part beneath that
    // has to be kept.
    const Objects patterns = {pattern(10, 10, 7, "/Pattern cs /P scn 0 0 6 6 re f"),
                              pattern(4200, 200, 8, "/Pattern cs /P scn 0 0 4200 4200 re f"),
                              pattern(30, 30, 0, "0 0 29 29 re f 0 0 1 1 re f")};
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "4000000000");
    // The outer squares reach from 0 to 6 in each ten points, which includes the middle of the
    // cell.
    EXPECT_EQ(cellsOf(render(onePage("/Pattern cs /A scn 0 0 80 10 re f", patterns))), "KKKKKKKK");
}

// Each is a form and a soft mask of the one before, whose resources so stand for twice as many objects.
TEST_F(PdfPages, masksThatShareTheirResourcesEnd) {
    Objects masks;
    // Thirty levels. Each form names the next as its soft mask and shows it twice, so the calls
    // grow by more than double with each level.
    for (int next = 7; next < 37; ++next) {
        const std::string form = std::to_string(next) + " 0 R ";
        masks.push_back(stream("/Subtype /Form /BBox [0 0 80 10] /Group << /S /Transparency /CS /DeviceRGB >> "
                               "/Resources << /XObject << /X " +
                                   form + ">> /ExtGState << /G << /SMask << /S /Alpha /G " + form + ">> >> >> >>",
                               "/G gs /X Do .9 0 0 .9 5 5 cm /X Do 0 0 50 10 re f"));
    }
    masks.push_back(stream("/Subtype /Form /BBox [0 0 80 10] /Group << /S /Transparency >>", "0 0 50 10 re f"));
    // The resources are only 31 small objects. The limit must act on what they stand for, before
    // all of it is built up.
    expectTooMuchWork(onePage("/A Do", masks), "");
}

// Each pattern shows a fair number of marks, but there are many patterns.
TEST_F(PdfPages, patternsThatShowTheSameFormsAddUp) {
    Objects patterns, forms;
    std::string content = "/Pattern cs";
    // Twenty patterns, named /A to /T, are objects 6 to 25. They show the same form, which has the
    // number 26.
    for (char name = 'A'; name < 'U'; ++name) {
        patterns.push_back(stream("/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 80 10] /XStep 80 /YStep 10 "
                                  "/Resources << /XObject << /X 26 0 R >> >>",
                                  "/X Do"));
        // Each pattern fills the page once, in the order of the letters.
        content.append(" /").append(1, name).append(" scn 0 0 80 10 re f");
    }
    const std::string box = "/Subtype /Form /BBox [0 0 80 10] ";
    // Sixteen levels of forms that show the next one twice. One pattern thus has 65,536 marks,
    // which may be accepted, but twenty have 1.3 million.
    for (int next = 27; next < 43; ++next)
        forms.push_back(
            stream(box + "/Resources << /XObject << /X " + std::to_string(next) + " 0 R >> >>", "/X Do /X Do"));
    forms.push_back(stream(box, "0 0 10 10 re f"));
    Objects page = onePage(content, patterns);
    // The forms come after the patterns and get no letters, as they are named only by each other
    // and by the patterns.
    page.insert(page.end(), forms.begin(), forms.end());
    expectTooMuchWork(page, "");
}

// Large marks take long, however few there are. These have their pixels in two corners, and so are drawn quickly.
TEST_F(PdfPages, largeMarksWithinOthersEnd) {
    // The clip consists of two small squares at opposite corners. Its bounds are the whole page,
    // but a mark through it paints hardly anything.
    const std::string corners = "0 0 1 1 re 79 9 1 1 re W n ",
                      cell = "/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 80 10] /XStep 80 /YStep 10 ";
    const auto next = [](const char* kind, int number) {
        return std::string("/Resources << /") + kind + " << /N " + std::to_string(number) + " 0 R >> >>";
    };
    std::string fills = "/Pattern cs /N scn";
    // A hundred fills of the whole page with the next pattern. On two levels that makes ten
    // thousand.
    for (int i = 0; i < 100; ++i)
        fills += " 0 0 80 10 re f";
    // The last of the three patterns paints at half opacity, so its cells can't simply be laid
    // over each other without blending.
    const Objects patterns{stream(cell + next("Pattern", 7), fills), stream(cell + next("Pattern", 8), fills),
                           stream(cell + next("ExtGState", 9), corners + "/N gs 0 0 80 10 re f"), "<< /ca .5 >>"};
    Objects translucent; // Each level fills all cells at once, but each pixel is blended.
    const std::string small = "/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 10 10] /XStep 10 /YStep 10 ";
    // Five levels with eight fills each, all translucent, so the innermost would be blended 8 to
    // the power of 5 times, about 33,000 for each pixel.
    for (int number = 7; number < 12; ++number)
        translucent.push_back(stream(
            small + "/Resources << /ExtGState << /T 12 0 R >> /Pattern << /N " + std::to_string(number) + " 0 R >> >>",
            "/T gs /Pattern cs /N scn 0 0 9 9 re f 1 1 9 9 re f 0 0 9 9 re f 1 1 9 9 re f 0 0 9 9 re f "
            "1 1 9 9 re f 0 0 9 9 re f 1 1 9 9 re f"));
    translucent.push_back(stream(small + "/Resources << /ExtGState << /T 12 0 R >> >>", "/T gs 0 0 5 5 re f"));
    translucent.push_back("<< /ca .5 >>");
    // Few marks, each as large as the page, and then small cells that are blended again and again.
    // Both have to be measured by the pixels that they touch.
    expectTooMuchWork(onePage("/Pattern cs /A scn 0 0 80 10 re f", patterns), "translucent cells");
    expectTooMuchWork(onePage("/Pattern cs /A scn 0 0 80 10 re f", translucent), "translucent patterns");
}

// Feathered pictures in feathered frames come by the hundred, each with masks of its own.
TEST_F(PdfPages, eachOfManyMasksWithinMasksHolds) {
    const std::string gray = "/Subtype /Form /BBox [0 0 80 10] /Resources 5 0 R /Group << /S /Transparency /CS "
                             "/DeviceGray >> ";
    std::string content;
    // Each square is moved up by another thousandth of a point, so the masks have 400 different
    // matrices and none can stand for another.
    for (int i = 0; i < 400; ++i)
        content += " q 1 0 0 1 0 " + std::to_string(i / 1000.0) + " cm /A gs 0 0 80 10 re f Q";
    // The first mask's group sets the second mask, and that one's group the third. Only the
    // innermost has a white square, in the fourth cell.
    const Objects masks{maskOf(9),
                        maskOf(10),
                        maskOf(11),
                        stream(gray, "/B gs 1 g 0 0 80 10 re f"),
                        stream(gray, "/C gs 1 g 0 0 80 10 re f"),
                        stream(gray, "1 g" + cells(3))};
    // The square shows only if all three masks hold for each of the 400 marks. Had one been left
    // out for lack of room, more cells would be black.
    EXPECT_EQ(cellsOf(render(onePage(content, masks))), "...K....");
    EXPECT_EQ(told, "");
}

// Some programs put each translucent object into a group of the page's size, and others place such pages in forms.
TEST_F(PdfPages, drawingsOfManyGroupsAreWhole) {
    // The groups are objects 9 to 508. Before them stand two forms that do nothing but show the
    // next one, and the drawing with its list of names.
    constexpr int first = 9, count = 500;
    std::string names, content;
    Objects groups;
    for (int number = first; number < first + count; ++number) {
        const std::string name = "/G" + std::to_string(number) + " ";
        names += name + std::to_string(number) + " 0 R ";
        content += name + "Do ";
        // All groups draw in the first cell, except the last, which draws in the fourth. So the
        // fourth cell proves that the drawing wasn't cut short.
        groups.push_back(group(cells(number + 1 == first + count ? 3 : 0)));
    }
    const std::string drawing =
        stream("/Subtype /Form /BBox [0 0 80 10] /Resources << /XObject << " + names + ">> >>", content);
    Objects page = onePage("/A Do", {form("/B Do"), form("/C Do"), drawing});
    page.insert(page.end(), groups.begin(), groups.end());
    EXPECT_EQ(cellsOf(render(page)), "K..K....");
    // A drawing of this kind is common, so it must be complete and without any message.
    EXPECT_EQ(told, "");
}

// Millions of dots take little time if they are filled at once.
TEST_F(PdfPages, aPatternIsFullOfFineDots) {
    // The resources name object 7 in both patterns, but only the first one uses it.
    const auto pattern = [](const std::string& box, const std::string& steps, const std::string& marks) {
        return stream("/PatternType 1 /PaintType 1 /TilingType 1 /Resources << /Pattern << /B 7 0 R >> >> /BBox [0 0 " +
                          box + "] " + steps,
                      marks);
    };
    std::string fills = "/Pattern cs /B scn";
    // Fifty fills with dots of a tenth of a point. Each fill takes 800 by 100 of them, so there
    // are four million.
    for (int i = 0; i < 50; ++i)
        fills += " 0 0 80 10 re f";
    // The dots touch each other, as their box, their step and their mark have the same size. The
    // area is therefore an even gray, and could be filled at once.
    const Objects page = onePage("/Pattern cs /A scn 0 0 80 10 re f",
                                 {pattern("80 10", "/XStep 80 /YStep 10", fills + " 0 g " + cells(7)),
                                  pattern(".1 .1", "/XStep .1 /YStep .1", ".5 g 0 0 .1 .1 re f")});
    const std::vector<uint8_t> pixels = render(*open(PdfText(page).withTable())->getPage(0), 10);
    EXPECT_EQ(told, "");
    // The first pixel is that gray of one half.
    EXPECT_EQ(pixels[0], 128);
}

// One mask lies over all marks, so it is no repetition, even where their clip is no rectangle.
TEST_F(PdfPages, manyLargeMarksShareAMask) {
    constexpr uint32_t scale = 10;
    // A corner of the clip is cut off, so it has a slanted edge. The mask is set once and holds
    // for all the following marks.
    std::string content = "0 0 m 80 0 l 80 10 l 5 10 l W n /A gs";
    for (int i = 0; i < 600; ++i)
        content += cells(0, 7);
    content += cells(7);
    // The mask's group is white over the whole page, so nothing is hidden by it. It only has to be
    // taken into account.
    const Objects page = onePage(content, {maskOf(7), group("1 g" + cells(0, 8), "/CS /DeviceGray")});
    const std::vector<uint8_t> pixels = render(*open(PdfText(page).withTable())->getPage(0), scale);
    EXPECT_EQ(told, "");
    // In a picture of ten times the size this is row 200 and column 3000, the middle of the last
    // cell. Its square was the last mark, so it shows that all were drawn.
    EXPECT_EQ(pixels[scale * (scale * height / 2 * width + width - 20)], 0);
}

// Printers put a drawing on a sheet twice. Its lines go far, but cover little of it.
TEST_F(PdfPages, aDrawingOfManyLongLinesShowsTwice) {
    // Six thousand diagonals of a hundredth of a point, each across the whole page. Their bounds
    // are the page, but the pixels that they touch are few.
    std::string lines = ".01 w";
    for (int i = 0; i < 6000; ++i)
        lines += " 0 0 m 80 10 l S";
    const Objects page = onePage("/A Do /A Do", {form(lines)});
    // Only the work matters here, so the picture itself isn't looked at. An error would end the
    // test.
    render(*open(PdfText(page).withTable())->getPage(0), 10);
    EXPECT_EQ(told, "");
}

// A mesh with no data has no triangles. That is different from one that breaks off within a
// triangle, which counts as damage.
TEST_F(PdfPages, aMeshWithoutDataIsNoDamage) {
    const std::string mesh = "/ShadingType 4 /ColorSpace /DeviceGray /BitsPerCoordinate 8 /BitsPerComponent 8 "
                             "/BitsPerFlag 8 /Decode [0 9 0 9 0 1] ";
    // The shading is a separate object because a mesh is a stream, and the pattern refers to it by
    // its number.
    const std::string content = "/Pattern cs /A scn" + cells(0, 4), pattern = "<< /PatternType 2 /Shading 7 0 R >>";
    // Two stray bytes, which are fewer than a corner needs, are passed over without a message. A
    // background fills the area although there is no mesh on it.
    checkBothRoads({
        {"nothing", content, {pattern, stream(mesh, "")}, "........"},
        {"a line end", content, {pattern, stream(mesh, "\r\n")}, "........"},
        {"a background", content, {pattern, stream(mesh + "/Background [0]", "")}, "KKKK...."},
    });
}

// What was found out about a form when the first page was read must be told for the second page as
// well.
TEST_F(PdfPages, everyPageTellsOfAFormThatTheyShare) {
    Objects objects = onePage("/A Do", {form("/Z Do")});
    objects[1] = "<< /Type /Pages /Kids [3 0 R 7 0 R] /Count 2 /MediaBox [0 0 80 10] >>";
    // The new page is a copy of object 3, so both pages have the same content and the same form,
    // whose own content names something that isn't there.
    objects.push_back(objects[2]);
    const shared_ptr<IDocument> document = open(PdfText(objects).withTable());
    for (uint32_t page = 0; page < 2; ++page) {
        render(*document->getPage(page));
        // The text is compared as a whole, so it must be told once for each page, not twice on the
        // second and not only on the first.
        EXPECT_EQ(told, "1 image or form is damaged or missing and was left out\n") << page;
    }
}

TEST_F(PdfPages, theTableMayGiveOtherGenerationsThanTheObjects) {
    std::string file = PdfText(onePage(cells(0), {})).withTable();
    const std::string entry = " 00000 n";
    // The last digit of each generation becomes 1, while the objects in the file still say 0. The
    // search can go on at the same place, since the changed entry no longer matches.
    for (size_t at = file.find(entry); at != file.npos; at = file.find(entry, at))
        file[at + 5] = '1';
    // The page is found and complete, and it isn't worth a message.
    EXPECT_EQ(cellsOf(render(*open(file)->getPage(0))), "K.......");
    EXPECT_EQ(told, "");
}

TEST_F(PdfPages, metadataMayBeLeftPlainInAnEncryptedFile) {
    // The path is relative, so the tests have to run in the folder that holds the tests directory.
    assembly = input->open(IInputStream::createFromFile(root.get(), "tests/pdf/plain-metadata.pdf"));
    const shared_ptr<IInputStream> packet = assembly->getMetadataStream();
    ASSERT_TRUE(packet);
    std::string text(9, ' ');
    packet->open();
    packet->read(text.data(), int32_t(text.size()));
    // The packet begins with readable text. If the stream had been decrypted like the others,
    // these nine bytes would be different.
    EXPECT_EQ(text, "<?xpacket");
}

// So the cover pages of secure letters are made. RC4 would turn the form's data into something without a key, too.
TEST_F(PdfPages, pagesNeedNoPasswordWhereOnlyTheAttachedFilesHaveOne) {
    // This filter says for a single stream which way of encryption it has, instead of the one that
    // holds for all.
    const std::string locked = "/Filter [/Crypt] /DecodeParms [<< /Name /StdCF >>]";
    const std::string text = std::string("(") + std::string(32, 'x') + ")";
    // The first square is in the page's own content, which isn't encrypted. The form /A and the
    // attached file 7 are, and need the password.
    Objects objects = onePage(cells(0) + "/A Do", {form(cells(1), locked), stream(locked, "secret"),
                                                   "<< /Type /Filespec /F (a.txt) /EF << /F 7 0 R >> >>"});
    objects[0] = "<< /Type /Catalog /Pages 2 0 R /Names << /EmbeddedFiles << /Names [(a) 8 0 R] >> >> >>";
    // The argument may add an entry for all streams. Without it only attached files, by /EFF, and
    // what names the filter itself are encrypted. The lambda hides the fixture's function, which
    // is why that is called with this.
    const auto open = [&](const std::string& usual) {
        return this->open(PdfText(objects).withTable(
            "/Encrypt << /Filter /Standard /V 4 /R 4 /Length 128 /P -4 /O " + text + " /U " + text + usual +
            " /EFF /StdCF /CF << /StdCF << /CFM /V2 /AuthEvent /EFOpen /Length 16 >> >> >>"));
    };
    const shared_ptr<IDocument> document = open("");
    // The page opens without a password. The form can't be read, so its cell stays white, and this
    // is told.
    EXPECT_EQ(cellsOf(render(*document->getPage(0))), "K.......");
    EXPECT_NE(told, "");

    CLossReport losses;
    const CLossScope scope(&losses);
    // The attached file is left out instead of handing over what can't be decrypted, and its name
    // is told.
    EXPECT_EQ(document->getEmbeddedFiles().size(), 0u);
    EXPECT_EQ(losses.describe(), std::vector<std::string>{"1 attached file was left out (a.txt)"});

    // If the usual streams have the same encryption, nothing can be read without a password, and
    // opening fails.
    EXPECT_THROW(open(" /StmF /StdCF"), IEDLError);
    // A password that was given is checked, so a wrong one is an error even where none would be
    // needed.
    input->setPassword("wrong");
    EXPECT_THROW(open(""), IEDLError);
}

TEST_F(PdfPages, theStreamsOfAPageAreOne) {
    // The content stops in the middle of a dictionary and the next stream begins with the value.
    // The string array is divided between the second and third streams in the same way.
    Objects objects = onePage("/P << /MCID", {drawnFont(7), square, stream("", "0 >> BDC BT /A 10 Tf [(a)"),
                                              stream("", "-1000 (a)] TJ ET EMC")});
    objects[2] = "<< /Type /Page /Parent 2 0 R /Contents [4 0 R 8 0 R 9 0 R] /Resources 5 0 R >>";
    // The number -1000 between the strings moves the second letter by one more width, so it stands
    // in the third cell.
    EXPECT_EQ(cellsOf(render(objects)), "K.K.....");
    EXPECT_EQ(told, "");

    // What damage has made of one costs none of the others.
    for (const char* damage :
         {"q 9 0 0 9 0 0 cm BT 7cc TD (su) 0.0.u0 TD (ns) 5 y A0 TD 0 0 80 10 re f 0 0 m", "(open", "<012"}) {
        // The middle one of three streams ends with damage and has a wrong checksum: operators
        // that were garbled, an open string, or open hexadecimal digits. Joined simply, the last
        // two would swallow the third stream.
        objects =
            onePage(cells(0), {stream("/Filter /FlateDecode", flate(cells(1) + damage, false)), stream("", cells(2))});
        objects[2] = "<< /Type /Page /Parent 2 0 R /Contents [4 0 R 6 0 R 7 0 R] /Resources 5 0 R >>";
        // The square before the damage and that of the next stream are both there, and the garbled
        // fill of the page isn't.
        EXPECT_EQ(cellsOf(render(objects)), "KKK.....") << damage;
        EXPECT_NE(told, "");
    }
}

TEST_F(PdfPages, rareObjectsAreRead) {
    const std::string white = "/WhitePoint [0.9505 1 1.089] ";
    // The name of the spot function follows, so the text is completed in different ways.
    const std::string screen = "<< /HalftoneType 1 /Frequency 60 /Angle 45 /SpotFunction ";
    // What has to be shown is mostly that the objects are accepted. The last row goes further: the
    // form is used under two line widths, so it may run twice, and its mask must move along with
    // it each time, from the second cell to the sixth.
    checkBothRoads({
        {"a CalGray image",
         overPage + "/A Do",
         {image(2, 1, "/BitsPerComponent 8 /ColorSpace [/CalGray << " + white + "/Gamma 2.2 >>]", "00FF")},
         "KKKK...."},
        {"a CalRGB image",
         overPage + "/A Do",
         {image(2, 1,
                "/BitsPerComponent 8 /ColorSpace [/CalRGB << " + white +
                    "/Matrix [0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 0.0722 0.9505] >>]",
                "FF0000 000000")},
         "RRRRKKKK"},
        {"a CalCMYK image",
         overPage + "/A Do",
         {image(2, 1, "/BitsPerComponent 8 /ColorSpace [/CalCMYK << " + white + ">>]", "000000FF 00000000")},
         "KKKK...."},
        {"a calibrated group", "/A Do", {group(cells(0), "/I true /CS [/CalRGB << " + white + ">>]")}, "K......."},
        {"halftones",
         "/A gs" + cells(0) + "/B gs" + cells(2),
         {"<< /HT " + screen + "[/Unknown /Round] >> >>",
          "<< /HT << /HalftoneType 5 /Default " + screen + "/Line /TransferFunction /Identity >> /Cyan 8 0 R >> >>",
          stream("/HalftoneType 6 /Width 2 /Height 1 /Filter /ASCIIHexDecode", "40C0>")},
         "K.K....."},
        {"line styles and an intent in a graphics state",
         "/A gs 10 w 25 5 m 25 5 l S",
         {"<< /LC 1 /LJ 2 /ML 4 /RI /Perceptual >>"},
         "..K....."},
        {"null entries, which are none, and a font size that is an object",
         "/A gs /Pattern cs /B scn" + cells(0, 2) + "0 g BT 40 0 Td (a) Tj ET",
         {"<< /LW null /TR null /HT " + screen + "/Round /TransferFunction null >> /Font [8 0 R 10 0 R] >>",
          gradient("/Coords [0 0 80 0] /Extend null /Domain null /Function " + ramp("1 0 0", "1 0 0")), drawnFont(9),
          square, "10"},
         "RR..K..."},
        {"a form with a mask, under two line widths",
         "/A Do 2 w 1 0 0 1 40 0 cm /A Do",
         {form("/B gs" + cells(0, 3)), maskOf(8), group("1 g" + cells(1), "/CS /DeviceGray")},
         ".K...K.."},
    });
}

TEST_F(PdfPages, membershipDictionariesHideEveryKindOfMark) {
    // Object 9 is a layer that is on, and object 10 one that is off. With no policy one visible
    // layer is enough. An expression is computed with on as true.
    const std::pair<const char*, bool> cases[] = {
        {"/OCGs [9 0 R 10 0 R]", true},           {"/OCGs [9 0 R 10 0 R] /P /AllOn", false},
        {"/OCGs 10 0 R /P /AllOff", true},        {"/VE [/And 9 0 R [/Not 10 0 R]]", true},
        {"/VE [/Or 10 0 R [/Not 9 0 R]]", false},
    };
    for (const auto& [rule, shows] : cases) {
        // Between BDC and EMC stand a fill, text, an inline image and a form, in the cells 0, 1, 3
        // and 5. The last square comes after them and belongs to no layer.
        Objects objects = onePage("/OC /M BDC" + cells(0) +
                                      "BT /A 90 Tf 2 -20 Td (I) Tj ET q 10 0 0 10 30 0 cm BI /W 1 /H 1 /BPC 8 /CS /G "
                                      "/F /AHx ID 00> EI Q /B Do EMC" +
                                      cells(7),
                                  {helvetica, form(cells(5)), std::string("<< /Type /OCMD ") + rule + " >>",
                                   "<< /Type /OCG /Name (on) >>", "<< /Type /OCG /Name (off) >>"});
        objects[0] =
            "<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [9 0 R 10 0 R] /D << /OFF [10 0 R] >> >> >>";
        objects[4].insert(2, " /Properties << /M 8 0 R >>");
        // Either all four marks are there or none. A kind of mark that ignored the layer would
        // leave one letter in the second string.
        EXPECT_EQ(cellsOf(renderDirectly(objects,
                                         "<< /OptionalContent true /OptionalContentInOldPDF true >> setuserparams ")),
                  shows ? "KK.K.K.K" : ".......K")
            << rule;
    }
}

TEST_F(PdfPages, layersDontLetColoursOutOfGroups) {
    // The group is shown directly or becomes a mask that is restored at once. In both cases it
    // sets blue within itself.
    for (const char* use : {"/A Do", "q /B gs Q"}) {
        Objects objects = onePage("1 0 0 rg" + cells(0) + use + cells(2),
                                  {group("0 0 1 rg 0 0 1 1 re f"), maskOf(6), "<< /Type /OCG /Name (a) >>"});
        // The file has a layer, although none of the content uses it. That alone can change how
        // groups are run.
        objects[0] = "<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [8 0 R] /D << >> >> >>";
        // The square after the group is red like the one before it.
        EXPECT_EQ(cellsOf(render(objects)), "R.R.....") << use;
        EXPECT_EQ(cellsOf(renderDirectly(objects)), "R.R.....") << use << ", directly";
    }
}

// An image with an /OC entry may be drawn apart from the content around it, but has to take the
// graphics state of the place where it is shown.
TEST_F(PdfPages, imagesInLayersTakeTheOpacityOfTheirPlace) {
    // The image is shown first after half opacity was restored to full, and then after half
    // opacity was set again. So it must be black the first time and gray the second.
    Objects objects = onePage("q /A gs" + cells(0) + "Q q 10 0 0 10 20 0 cm /B Do Q /A gs 10 0 0 10 40 0 cm /B Do",
                              {"<< /ca .5 >>", image(1, 1, gray + "/OC 8 0 R", "00"), "<< /Type /OCG /Name (a) >>"});
    objects[0] = "<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [8 0 R] /D << >> >> >>";
    EXPECT_EQ(cellsOf(render(objects)), "k.K.k...");
    EXPECT_EQ(cellsOf(renderDirectly(objects)), "k.K.k...") << "directly";
}

TEST_F(PdfPages, membershipsHideContentByPolicyOrExpression) {
    // Object 7 is a layer that is on, and object 8 one that is off.
    const auto pageWith = [](const std::string& membership) {
        // The first square is in the membership, and the third cell has a square after it that
        // must be seen in each case.
        Objects objects = onePage("/OC /A BDC" + cells(0) + " EMC" + cells(2),
                                  {"<< /Type /OCMD " + membership + " >>", "<< /Type /OCG >>", "<< /Type /OCG >>"});
        objects[0] = "<< /Type /Catalog /Pages 2 0 R /Version /1.7 "
                     "/OCProperties << /OCGs [7 0 R 8 0 R] /D << /OFF [8 0 R] >> >> >>";
        // The resources are replaced by the property list, since the page needs nothing else. /A
        // is object 6.
        objects[4] = "<< /Properties << /A 6 0 R >> >>";
        return objects;
    };
    // The first four rows go through the policies with one layer on and one off, and the others
    // use expressions, also one within another.
    const std::pair<const char*, bool> cases[] = {
        {"/OCGs [7 0 R 8 0 R]", true},
        {"/OCGs [7 0 R 8 0 R] /P /AllOn", false},
        {"/OCGs [7 0 R 8 0 R] /P /AnyOff", true},
        {"/OCGs [7 0 R 8 0 R] /P /AllOff", false},
        {"/VE [/And 7 0 R [/Not 8 0 R]]", true},
        {"/VE [/Not [/Or 8 0 R 7 0 R]]", false},
    };
    for (const auto& [membership, isShown] : cases) {
        const char* const expected = isShown ? "K.K....." : "..K.....";
        EXPECT_EQ(cellsOf(render(pageWith(membership))), expected) << membership;
        EXPECT_EQ(cellsOf(renderDirectly(pageWith(membership))), expected) << membership << ", directly";
    }

    // An expression of one operator with thousands of operands. All of them are off, so the square
    // is hidden, and the length mustn't be a problem.
    std::string offs;
    for (int i = 0; i < 20'000; ++i)
        offs += " 8 0 R";
    EXPECT_EQ(cellsOf(render(pageWith("/VE [/Or" + offs + "]"))), "..K.....") << "thousands of layers";

    // A mark without a tag still takes its own EMC.
    Objects tagless = pageWith("/OCGs 8 0 R");
    // The inner BMC lacks its tag but still opens a level. If its EMC closed the layer instead,
    // the first square would be shown.
    tagless[3] = stream("", "/OC /A BDC BMC EMC" + cells(0) + " EMC" + cells(2));
    EXPECT_EQ(cellsOf(render(tagless)), "..K.....");

    // Twenty small arrays stand for an expression of more than 10^12 operands.
    Objects hostile = pageWith("/VE 9 0 R");
    // Objects 9 to 28 each name the next one four times, and 4 to the power of 20 is about 1.1
    // million million.
    for (int number = 9; number < 29; ++number) {
        const std::string next = " " + std::to_string(number + 1) + " 0 R";
        hostile.push_back("[/And" + next + next + next + next + "]");
    }
    hostile.push_back("[/Or 7 0 R]");
    // The innermost names the layer that is on, and all the others join equal values, so the
    // content is shown. It has to be found without following each path.
    EXPECT_EQ(cellsOf(render(hostile)), "K.K.....");
}

// The first cell's mask is filled with a quarter of an ink that has a plate, the others hold images: in that ink, as a
// palette of it, and in gray.
TEST_F(PdfPages, softMasksTakeTheLuminosityOfInksAndImagesInAnySpace) {
    // An ink that gets darker with its tint. A tint of 0.25 leaves 0.75 of the light.
    const std::string ink = "[/Separation /Gold /DeviceGray " + ramp("1", "0") + "]";
    const auto picture = [](const std::string& space, const char* sample) {
        return image(1, 1, "/BitsPerComponent 8 /ColorSpace " + space, sample);
    };
    for (const char* blendSpace : {"/DeviceGray", "/DeviceRGB", "/DeviceCMYK"}) {
        // The fill and the three images stand in the first four cells. The ink, a palette over it
        // and plain gray all come to a light of about 0.75.
        const std::string mask = group("/Ink cs 0.25 scn" + cells(0) +
                                           "q 10 0 0 10 10 0 cm /C Do 1 0 0 1 1 0 cm /D Do 1 0 0 1 1 0 cm /E Do Q",
                                       std::string("/CS ") + blendSpace);
        // The page is black under the mask, so each cell shows directly how much the mask lets
        // through.
        Objects objects = onePage("/A gs 0 g" + cells(0, 8),
                                  {maskOf(7), mask, picture(ink, "40"), picture("[/Indexed " + ink + " 0 <40>]", "00"),
                                   picture("/DeviceGray", "BF")});
        objects[4].insert(objects[4].find("/Index"), "/Ink " + ink);
        // Both plates get the same name, so the last one stays.
        const std::string plate =
            renderToFile(objects, "<< /SeparationColorNames [/Gold] /SeparationOrder [/Gold /Black] >> setpagedevice ",
                         "filebandseparation;bits=8");
        ASSERT_EQ(plate.size(), header + planeSize);
        // A light of 0.75 lets three quarters of the black through, and 64 of 255 remain. The last
        // four cells have no mark in the mask's group, so the page's black is hidden there.
        for (size_t cell = 0; cell < 8; ++cell)
            EXPECT_NEAR(static_cast<uint8_t>(plate[header + height / 2 * width + 40 * cell + 20]), cell < 4 ? 64 : 255,
                        1)
                << blendSpace << ", " << cell;
    }
}

// The stroke ends just before its clip, and its bounds just behind it: the mask is recorded, and nobody needs it.
TEST_F(PdfPages, marksBehindAnUnseenMaskKeepTheirColours) {
    // This setting makes a conversion by profiles change black, so that a needless one would be
    // noticed in the comparison.
    IColorManager::create(root.get())->setDefaultBlackPointCompensation(eBPCOn);
    const std::string ink = "0 0 0 1 k" + cells(0, 8);
    // The line runs from 10 to 40 points with round ends, and the clip begins at 43. So the stroke
    // stays outside it, though a rough estimate of its bounds may reach in.
    const Objects masked = onePage("q /A gs 43 0 20 10 re W n 4 w 1 J 2 j 10 5 m 20 3 l 40 5 l s Q " + ink,
                                   {maskOf(7), group("0 g" + cells(0, 8))});
    // The page with the unseen stroke has to be equal to one that has only the black fill.
    EXPECT_TRUE(render(masked) == render(onePage(ink, {})));
}

// Profiles would give a red of half the light in one space, and of a third in another.
TEST_F(PdfPages, softMasksOfColoursAreTheSameInAnySpace) {
    const std::string redOfLab = "<< /PatternType 2 /Shading << /ShadingType 2 /Coords [0 0 80 0] /ColorSpace [/Lab << "
                                 "/WhitePoint [0.9642 1 0.8249] /Range [-128 127 -128 127] >>] /Function " +
                                 ramp("54.3 80.8 69.9", "54.3 80.8 69.9") + " >> >>";
    for (const char* blendSpace : {"/DeviceGray", "/DeviceRGB", "/DeviceCMYK"}) {
        // Pure red has a luminosity of 0.3, by the weights for device colours.
        const std::string red = "1 0 0 rg" + cells(0);
        // Red is given as a fill, as an image and as a group of its own, and the fourth cell is
        // half black. The next two have the same red in Lab, as a gradient and as a fill.
        const std::string mask = group(red + "q 10 0 0 10 10 0 cm /C Do Q 1 0 0 1 20 0 cm /D Do 0 0 0 .5 k" + cells(1) +
                                           "/Pattern cs /E scn" + cells(2) + "/Lab cs 54.3 80.8 69.9 scn" + cells(3),
                                       std::string("/CS ") + blendSpace);
        const std::vector<uint8_t> pixels =
            render(onePage("/A gs 0 g" + cells(0, 8),
                           {maskOf(7), mask, image(1, 1, "/BitsPerComponent 8 /ColorSpace /DeviceRGB", "FF0000"),
                            group(red, "/CS /DeviceRGB /I true"), redOfLab}));
        // The black shows with 0.3 of its strength, which leaves 0.7 of 255, or 178. Half gives
        // 128.
        const int expected[] = {178, 178, 178, 128};
        for (size_t cell = 0; cell < std::size(expected); ++cell)
            EXPECT_NEAR(pixels[height / 2 * width + 40 * cell + 20], expected[cell], 1) << blendSpace << ", " << cell;
        // The two Lab cells need only agree with each other, as their luminosity comes by another
        // way.
        EXPECT_NEAR(pixels[height / 2 * width + 180], pixels[height / 2 * width + 220], 1)
            << blendSpace << ", gradient";
    }
}

// Only those parts of a mask are drawn through which marks are seen. A clear mark over the whole page needs all of it,
// and changes nothing else.
TEST_F(PdfPages, aLargeMaskTakesNoMoreWorkThanItsMarks) {
    // The light of the mask rises from left to right, so a part that was drawn for the wrong place
    // would have a wrong tone.
    const std::string fade =
        "/Shading << /ShadingType 2 /ColorSpace /DeviceGray /Coords [0 0 80 0] /Function " + ramp(".3", "1") + " >> >>";
    // Marks that are small and far apart: a fill, a line, a form with three points, one that lies
    // half outside the page, and a letter.
    const std::string marks = "1 0 0 rg 11.3 4 .9 1 re f 0 0 1 RG .1 w 33 1 m 34.7 9 l S /E Do 0 g 79.5 -3 9 9 re f "
                              "BT /F 2 Tf 60 4 Td (a) Tj ET ";
    const auto draw = [&](const std::string& content) {
        // The first mask uses the alpha of a group that is itself under a second mask. /H is
        // wholly clear, and /I is a mask whose group is only 30 points wide.
        const Objects page =
            onePage(content, {"<< /SMask << /S /Alpha /G 7 0 R >> >>", group("/C gs /Pattern cs /D scn" + cells(0, 8)),
                              maskOf(12), "<< /PatternType 2 " + fade,
                              group("0 1 0 rg 2 1 .3 .4 re f 52 6 1 1 re f 77 9 1 1 re f"), helvetica,
                              group("/Pattern cs /D scn" + cells(0, 8), "/CS /DeviceGray"), "<< /ca 0 >>", maskOf(15),
                              stream("/Subtype /Form /BBox [0 0 30 10] /Group << /S /Transparency /CS /DeviceGray >>",
                                     "1 g" + cells(0, 8))});
        return render(*open(PdfText(page).withTable())->getPage(0), 8);
    };
    // With the clear mark the mask is needed for the whole page, and without it only around the
    // small marks. The pictures must be the same.
    EXPECT_TRUE(draw("/A gs " + marks) == draw("/A gs " + marks + "/H gs" + cells(0, 8)));
    EXPECT_FALSE(draw("/A gs " + marks) == draw(marks));
    // The seventh cell lies outside that group of 30 points, so nothing of the mark is seen.
    EXPECT_TRUE(draw("/I gs" + cells(6)) == draw("")) << "a mark beside its mask";

    std::string few, all;
    for (int i = 0; i < 1500; ++i) {
        // Each mask is moved a little, so that it has to be drawn again for each of 1500 uses.
        const std::string mask = " q 1 0 0 1 " + std::to_string(i / 250.0) + " 0 cm /A gs";
        few += mask + " /E Do Q";
        all += mask + cells(0, 8) + "Q";
    }
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "3000000000");
    // Three small points under each mask cost little. Marks over the whole page need the whole
    // mask and exceed the budget, which shows that the first result isn't for want of counting.
    EXPECT_NO_THROW(draw(few));
    EXPECT_EQ(errorOf([&] { draw(all); }), errTooMuchWork);
}

// A gray that was off by one level would get a hue here.
TEST_F(PdfPages, saturationLeavesGraysAlone) {
    // Saturation takes the hue and the brightness from what lies beneath. A gray has no hue, so
    // cyan over it changes nothing.
    const std::vector<uint8_t> pixels =
        render(onePage("0.7 g" + cells(0) + "/A gs 0 1 1 rg" + cells(0), {"<< /BM /Saturation >>"}));
    const size_t at = height / 2 * width + 20;
    // All three planes must be exactly equal, not only close to each other. The tone itself, 0.7
    // of 255, may be off by one.
    EXPECT_NEAR(pixels[at], 179, 1);
    EXPECT_EQ(pixels[at], pixels[at + planeSize]);
    EXPECT_EQ(pixels[at], pixels[at + 2 * planeSize]);
}

// The appearance of a field may name a font that neither it nor the page defines. Then the one of
// the form's default resources is meant.
TEST_F(PdfPages, aFieldFindsItsFontInTheFormsDefaults) {
    // The appearance takes the page's resources, where the font is /A and not /Field. So only the
    // catalog's entry can help.
    Objects objects = onePage("",
                              {drawnFont(7), square, form("BT /Field 10 Tf 20 0 Td (a) Tj ET"),
                               "<< /Subtype /Widget /FT /Tx /T (a) /F 4 /Rect [0 0 80 10] /AP << /N 8 0 R >> >>"},
                              "/Annots [9 0 R]");
    // Object 9 is both the field and its widget, and object 6 is the font.
    objects[0] = "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [9 0 R] /DR << /Font << /Field 6 0 R >> >> >> >>";
    EXPECT_EQ(cellsOf(renderDirectly(objects)), "..K.....");
}

TEST_F(PdfPages, oddPagesAreFound) {
    // A page with a square in the second cell. The changes below damage its description, and the
    // square has to be found each time.
    const Objects sound = onePage(cells(1), {});
    const std::pair<size_t, const char*> changes[] = {
        {1, "<< /Type /Page /MediaBox [0 0 80 10] /Contents 4 0 R >>"}, // the root of the tree is the page
        {2, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources 7 >>"},
        {2, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Group 7 /CropBox [-50 -50 500 500] >>"},
    };
    for (const auto& [index, text] : changes) {
        Objects objects = sound;
        objects[index] = text;
        const shared_ptr<IPage> page = open(PdfText(objects).withTable())->getPage(0);
        EXPECT_EQ(cellsOf(render(*page)), ".K......") << text;
        // The box is given in units of 1 / 96 inch, so 80 points are 106.67. In the last case the
        // crop box is much larger than the paper and is cut down to it.
        EXPECT_NEAR(page->getCropBox().width, 80 * 96 / 72.0, 0.01) << text;
        EXPECT_TRUE(page->getAnnotations().empty()) << text;
    }
    // The first line isn't the usual header, which must not matter.
    EXPECT_EQ(cellsOf(render(*open(PdfText(sound, "no header\n").withTable())->getPage(0))), ".K......");

    // Two nodes with two pages and one, whose numbers are wrong.
    for (const char* counts : {"11", "25", "52", "99"}) {
        // The two digits are the counts that the nodes claim. The right ones would be 2 and 1.
        Objects objects = sound;
        objects[1] = "<< /Type /Pages /Kids [6 0 R 7 0 R] /Count 2 /MediaBox [0 0 80 10] >>";
        // The first node has objects 3 and 8, and the second object 9. The text of the kids
        // decides which digit is used.
        for (const char* kids : {"3 0 R 8 0 R", "9 0 R"})
            objects.push_back(std::string("<< /Type /Pages /Parent 2 0 R /Kids [") + kids + "] /Count " +
                              counts[*kids == '9'] + " >>");
        // These become objects 8 and 9, with the contents in 10 and 11. They have no resources, as
        // they only fill.
        for (int cell : {2, 3})
            objects.push_back("<< /Type /Page /Parent 2 0 R /Contents " + std::to_string(cell + 8) + " 0 R >>");
        for (int cell : {2, 3})
            objects.push_back(stream("", cells(cell)));
        const shared_ptr<IDocument> document = open(PdfText(objects).withTable());
        // Page 1 is the second child of the first node and page 2 the child of the second one. A
        // search that trusted the counts would skip a node or look in the wrong one.
        EXPECT_EQ(cellsOf(render(*document->getPage(1))), "..K.....") << counts;
        EXPECT_EQ(cellsOf(render(*document->getPage(2))), "...K....") << counts;
    }
}

// Each way of telling what the codes mean must give the picture of the same word in a simple font.
TEST_F(PdfPages, compositeFontsWithoutProgramAreSubstituted) {
    // Shows one string in the font that is object 6. The objects behind it can be a character map.
    const auto show = [this](const std::string& text, const Objects& font) {
        return render(onePage("BT /A 9 Tf 2 2 Td " + text + " Tj ET", font));
    };
    // A font with codes of two bytes and no program. The entry that tells the meaning of the codes
    // comes in more.
    const auto composite = [](const std::string& name, const std::string& more) {
        return "<< /Type /Font /Subtype /Type0 /Encoding /Identity-H " + more +
               " /DescendantFonts [<< /Subtype /CIDFontType2 /DW 556 /BaseFont /" + name + " >>] >>";
    };
    // The map gives the codes 1 to 5 a meaning: a, b, an accented e, a Chinese character and the
    // two letters of a ligature.
    const std::string toUnicode = stream("", "1 begincodespacerange <0000> <FFFF> endcodespacerange 5 beginbfchar "
                                             "<0001> <0061> <0002> <0062> <0003> <00E9> <0004> <4E2D> "
                                             "<0005> <00660069> endbfchar");
    // The model for all cases, in a simple font with the same three characters.
    const std::vector<uint8_t> word = show("<6162E9>", {helvetica});
    // The codes mean characters by a map, by the name of an identity map, or by a map of the wrong
    // kind that is passed over. With no map they are glyph numbers in the usual order of this
    // font, where a is 44 hexadecimal.
    const std::pair<const char*, Objects> cases[] = {
        {"<000100020003>", {composite("Arial", "/ToUnicode 7 0 R"), toUnicode}},
        {"<0061006200E9>", {composite("Arial", "/ToUnicode /Identity-H")}},
        {"<0061006200E9>",
         {composite("Arial", "/ToUnicode 7 0 R"), stream("", "1 begincidrange <0000> <FFFF> 0 endcidrange")}},
        {"<004400450070>", {composite("Arial", "")}},
    };
    for (const auto& [text, font] : cases) {
        EXPECT_TRUE(show(text, font) == word) << font[0];
        EXPECT_EQ(told, "") << font[0];
    }
    // The code stands for the letters f and i, and the picture is that of the single character
    // FB01.
    EXPECT_TRUE(show("<0005>", cases[0].second) == show("<FB01>", cases[1].second)); // the ligature
    // What the substitute lacks comes from the fallback.
    EXPECT_FALSE(show("<0004>", cases[0].second) == show("<>", cases[0].second));
    // The Chinese character is drawn again alone, because told holds only the last rendering.
    // Taking it from another font isn't a loss.
    show("<0004>", cases[0].second);
    EXPECT_EQ(told, "");
    show("<0044>", {composite("Unusual", "")});
    // For an unknown name the order of the glyphs can't be known, so it is told that they were
    // guessed.
    EXPECT_EQ(told, "1 font is not embedded, and its characters were guessed (Unusual)\n");
    const auto simple = [](const std::string& name) {
        return Objects{"<< /Type /Font /Subtype /TrueType /Encoding /WinAnsiEncoding /BaseFont /" + name + " >>"};
    };
    // These names belong to installed fonts or to ones with a known equivalent, so nothing is
    // told.
    for (const char* name : {"TimesNewRomanPSMT", "LiberationSans", "LiberationSerif-Bold", "LiberationMono"}) {
        show("(ab)", simple(name));
        EXPECT_EQ(told, "") << name;
    }
    show("(ab)", simple("Unusual"));
    EXPECT_EQ(told, "1 font is not embedded; another one was used (Unusual)\n");

    // Without remapping the CIDs are glyph numbers, whatever text they stand for.
    input->setRemapIdentityFonts(false);
    // Now the numbers 44, 45 and 70 are taken as glyphs, although the map says that they are
    // characters. So the picture is that of the word again.
    EXPECT_TRUE(show("<004400450070>", {composite("Arial", "/ToUnicode /Identity-H")}) == word);
}

// Some writers number the letters as they come, and call the table that holds the numbers one of characters.
TEST_F(PdfPages, codesThatAreNoCharactersFindTheirGlyphs) {
    // The places within the character table of this particular font file: where the subtable
    // begins, and the glyph numbers behind its ten bytes of header. Another version of the font
    // would need others.
    constexpr size_t table = 5762, numbers = table + 10;
    std::string program = platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf");
    const std::span bytes(reinterpret_cast<const uint8_t*>(program.data()), program.size());
    // The directory of the font has an entry for each table, with the tag first and the offset
    // eight bytes on.
    const size_t cmap = rip::be32_at(bytes, program.find("cmap") + 8);
    // Two bytes for each code, so this is the glyph number of the letter H.
    const std::string letter = program.substr(cmap + numbers + size_t{2} * 'H', 2);
    program.replace(cmap, 12, std::string("\0\0\0\1\0\0\0\0\0\0\x16\x82", 12)); // Only this table is left.
    // The code 1 gets the same glyph. Only the entry in the table changes, not the length of the
    // file.
    program.replace(cmap + numbers + 2, 2, letter);
    const auto show = [&](const std::string& code) {
        return render(
            onePage("BT /A 9 Tf 2 2 Td <" + code + "> Tj ET",
                    {"<< /Type /Font /Subtype /TrueType /BaseFont /Mono /FontDescriptor << /Flags 4 /FontFile2 7 "
                     "0 R >> >>",
                     stream("", program)}));
    };
    // Both codes now lead to one glyph, so the pictures must be equal. Taken as a character, code
    // 1 has no picture.
    EXPECT_TRUE(show("01") == show("48"));
}

TEST_F(PdfPages, codesThatDifferencesLeaveOutHaveTheirUsualCharacters) {
    std::string program = platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf");
    // The two codes are beyond ASCII, where the encodings differ from each other. The flags say
    // whether the font has letters or symbols.
    const auto show = [&](const std::string& encoding, const char* flags = "32") {
        return render(
            onePage("BT /A 9 Tf 2 2 Td <AAD0> Tj ET",
                    {std::string("<< /Type /Font /Subtype /TrueType /BaseFont /Mono /FontDescriptor << /Flags ") +
                         flags + " /FontFile2 7 0 R >> /Encoding " + encoding + " >>",
                     stream("", program)}));
    };
    // The differences name only the code 66, and the two codes that are shown must keep their
    // meaning. With the other standard encoding they do look different, which proves that the
    // choice matters.
    const std::vector<uint8_t> usual = show("/WinAnsiEncoding");
    EXPECT_TRUE(show("<< /Differences [66 /C] >>") == usual);
    EXPECT_FALSE(show("/MacRomanEncoding") == usual);
    EXPECT_TRUE(show("/WinAnsiEncoding", "4") == usual); // the flag of symbol fonts
    // Renaming the table makes it invisible without moving anything. Then the glyphs have to be
    // found by their names.
    program.replace(program.find("cmap"), 4, "none");    // The glyphs still have names.
    EXPECT_TRUE(show("<< /Differences [66 /C] >>") == usual);
}

TEST_F(PdfPages, ligaturesThatAFontLacksByNameShowTheirCharacterOrFirstLetter) {
    const std::string program = platform::read_bytes("/usr/share/fonts/truetype/dejavu/DejaVuSerif.ttf");
    // The code 65 is given the name that is to be tested. The font has no glyph of such a name, so
    // its meaning has to be taken apart.
    const auto show = [&](const std::string& glyph) {
        return render(onePage("BT /A 9 Tf 2 2 Td (A) Tj ET",
                              {"<< /Type /Font /Subtype /TrueType /BaseFont /Serif /FontDescriptor << /Flags 32 "
                               "/FontFile2 7 0 R >> /Encoding << /Differences [65 /" +
                                   glyph + "] >> >>",
                               stream("", program)}));
    };
    const std::vector<uint8_t> f = show("f");
    // Three letters joined by underscores have a character of their own in Unicode, which the font
    // does have. For f and j there is none, so the first letter is shown.
    EXPECT_TRUE(show("f_f_i") == show("uniFB03"));
    EXPECT_TRUE(show("f_j") == f);
    EXPECT_FALSE(show("f_1") == f); // This is a made-up name, so its code tells.
}

TEST_F(PdfPages, symbolFontsKeepTheirCodesBesideAnEncodingOfLetters) {
    // The same three codes in a font of ornaments, with and without an encoding for text.
    const auto show = [&](const std::string& encoding) {
        return render(onePage("BT /A 9 Tf 2 2 Td (abc) Tj ET",
                              {"<< /Type /Font /Subtype /Type1 /BaseFont /ZapfDingbats " + encoding + " >>"}));
    };
    const std::vector<uint8_t> plain = show("");
    // The sum would be the largest possible if the page was white. So this makes sure that
    // ornaments were painted.
    EXPECT_LT(std::accumulate(plain.begin(), plain.end(), size_t{0}), 255 * plain.size());
    EXPECT_TRUE(show("/Encoding /WinAnsiEncoding") == plain);
}

TEST_F(PdfPages, fontsWithoutProgramAreInstalledOnesOrEmulated) {
    // The name and the entries of the descriptor vary, while the text and the encoding stay. So
    // two equal pictures mean that the same substitute was chosen.
    const auto show = [this](const std::string& name, const std::string& descriptor = "", const char* text = "(Hamn)") {
        return render(
            onePage(std::string("BT /A 9 Tf 2 2 Td ") + text + " Tj ET",
                    {"<< /Type /Font /Subtype /TrueType /BaseFont /" + name + " /FontDescriptor << " + descriptor +
                     " >> /Encoding << /BaseEncoding /WinAnsiEncoding /Differences [1 /uni0416] >> >>"}));
    };
    // Adds up all light of the page. A bolder font has more ink and so a smaller sum.
    const auto light = [](const std::vector<uint8_t>& pixels) {
        return std::accumulate(pixels.begin(), pixels.end(), 0);
    };
    // An installed font by its own name, and the substitute for Helvetica, which is also what an
    // unknown font gets.
    const std::vector<uint8_t> installed = show("DejaVuSerif"), plain = show("Helvetica");
    EXPECT_FALSE(installed == show("Times-Roman"));
    EXPECT_TRUE(show("DejaVuSansMono,Bold") == show("DejaVuSansMono-Bold"));
    // There is no bold cut of this font, so it has to be made bolder by itself.
    EXPECT_LT(light(show("Z003-MediumItalic,Bold")), light(show("Z003-MediumItalic")));

    // A stem of 44 contradicts a normal weight, and 506 is no width that a letter could have.
    // Neither may change the substitute.
    for (const char* mistaken : {"/StemV 44 /FontWeight 400", "/StemV 506"})
        EXPECT_TRUE(show("Unknown", mistaken) == plain) << mistaken;
    EXPECT_GT(light(show("Unknown-Light")), light(plain));
    // The weight in the name counts more than the stem in the descriptor.
    EXPECT_LT(light(show("Unknown-Black", "/StemV 70")), light(show("Helvetica-Bold")));
    EXPECT_TRUE(show("Unknown", "/FontName /CourierNew") == show("Courier"));
    EXPECT_TRUE(show("ArialMT", "/Flags 42") == plain);
    EXPECT_FALSE(show("Unknown", "/Flags 42") == show("Unknown", "/Flags 34"));
    {
        // This setting turns the order around: the stem of 84, which is a normal one, decides, and
        // the name is passed over. Outside the braces the name counts again.
        const platform::scoped_environment setting("D_EMUFONT_PREFER_FONTDESCRIPTOR_METRICS_OVER_FONTNAME_WEIGHT", "1");
        EXPECT_TRUE(show("Unknown-XB", "/StemV 84") == plain);
    }
    EXPECT_FALSE(show("Unknown-XB", "/StemV 84") == plain);
    // The flags are 65536 and 32, of which the first is for fonts that have capitals only. So
    // small letters show as capitals.
    EXPECT_TRUE(show("Unknown", "/Flags 65568") == show("Unknown", "/Flags 65568", "(HAMN)"));

    // From here on one of the standard fonts is replaced by an installed one, and the picture must
    // be that of the other.
    input->setBase35FontReplacement("Helvetica", "DejaVuSerif");
    EXPECT_TRUE(show("Helvetica") == installed);

    // With the fallback blocked an installed font still works, and so does one with a known
    // equivalent. An unknown one is an error, and so is a font whose program is there but can't be
    // read, even if its name is installed.
    input->setBlockFontFallback(true);
    EXPECT_TRUE(show("DejaVuSerif") == installed);
    EXPECT_NO_THROW(show("CourierNew,Bold"));
    EXPECT_THROW(show("Unknown"), IEDLError);
    EXPECT_THROW(show("DejaVuSerif", "/FontFile2 4 0 R"), IEDLError);
}

// The object is read while the operands of Tf and of the page's procedure lie on the stack.
TEST_F(PdfPages, unbalancedBracketsStayInsideTheirObject) {
    // A bracket too many, one too few, and a dictionary without its end. The font is useless, but
    // the square behind it has to be drawn, which needs the stack in order.
    for (const char* font : {"<< /Type /Font /Widths 1 2 ] >>", "<< /Type /Font /Widths [ 1 >>", "<< /Type /Font"})
        EXPECT_EQ(cellsOf(render(onePage("BT /A 9 Tf ET" + cells(1), {font}))), ".K......") << font;
}

// Made with qpdf: "1 0 0 rg 0 0 10 10 re f 70 0 10 10 re f", without compression, and 16 bytes that start the chain.
TEST_F(PdfPages, encryptedDataThatEndWithinABlockAreTold) {
    const std::string whole = platform::read_bytes("tests/pdf/aes-uncompressed.pdf");
    // These two texts enclose the stream. The second is the start of the object that follows, up
    // to which the place may be filled.
    const std::string head = "/Length 64 >>\nstream\n", next = "5 0 obj";
    const size_t start = whole.find(head), end = whole.find(next);
    ASSERT_TRUE(start != whole.npos && end != whole.npos);
    // Blocks have 16 bytes. Of 60 bytes the first is the start and two more are whole, which is
    // the text up to the beginning of the second rectangle. Of 21 none is left. The last case
    // sends the same through a filter, which gets nothing to unpack.
    const struct {
        size_t length;
        const char *cells, *loss, *filter = "";
    } cases[] = {
        {64, "R......R", ""},
        {65, "R......R", ""}, // The end of the line is counted, too.
        {60, "R.......", "1 stream of drawing commands is damaged"},
        {21, "........", "1 stream of drawing commands is damaged"},
        {21, "........", "1 stream of drawing commands is damaged", "/Filter /FlateDecode "},
    };
    for (const auto& c : cases) {
        // Writes the object anew with another length and only as many bytes. The line end is added
        // before the cut, so that a length of 65 includes it.
        std::string object = "/Length " + std::to_string(c.length) + ' ' + c.filter + ">>\nstream\n" +
                             (whole.substr(start + head.size(), 64) + "\n").substr(0, c.length) +
                             "\nendstream\nendobj\n";
        // Blanks fill the object up to its old size, so that what follows keeps its place and the
        // offsets in the table remain right.
        object.resize(end - start, ' ');
        EXPECT_EQ(cellsOf(render(*open(whole.substr(0, start) + object + whole.substr(end))->getPage(0))), c.cells)
            << c.length;
        EXPECT_EQ(told.substr(0, std::string(c.loss).size()), c.loss) << c.length;
        // A case that expects no loss must be wholly silent. The comparison above can't see that,
        // as an empty text is the beginning of any other.
        EXPECT_EQ(told.empty(), !*c.loss) << c.length;
    }
}

// Writers compress the contents of blank pages to nothing at all.
TEST_F(PdfPages, compressedStreamsMayBeEmpty) {
    // The stream has no bytes at all, not even a header of the format. This isn't damage, and the
    // page goes on after the form with its colour.
    const std::string form = "/Type /XObject /Subtype /Form /BBox [0 0 80 10] /Filter /FlateDecode";
    check({{"a form without content", "1 0 0 rg /A Do 0 0 10 10 re f", {stream(form, "")}, "R......."}});
}

// Returns a stream of a few hundred bytes that unpacks to so many megabytes.
static std::string packedTwice(std::string piece, size_t megabytes, const std::string& entries = "") {
    // Doubles the piece until it has at least a megabyte, so it must not be empty. Then the
    // compressor needs only as many rounds as megabytes are asked for.
    while (piece.size() < 1 << 20)
        piece += piece;
    // The output of the first pass is very regular, too, so the second makes it small once more.
    // The filters are named twice, in the order of unpacking.
    return stream("/Filter [/FlateDecode /FlateDecode] " + entries, deflated(deflated(piece, megabytes), 1));
}

TEST_F(PdfPages, aFewBytesThatUnpackWithoutEndCostOnlyTheirPage) {
    // In the last case each filter turns two bytes into 128, so eight of them multiply the data by
    // 64 eight times. The others unpack to operands that nothing uses, and to millions of small
    // lines.
    const struct {
        const char* what;
        std::string contents;
    } cases[] = {
        {"operands", packedTwice("1 ", 250)},
        {"marks", packedTwice("0 0 m 9 9 l S ", 30)},
        {"nested filters", stream("/Filter [/AHx /RL /RL /RL /RL /RL /RL /RL /RL]", "8181>")},
    };
    for (const auto& c : cases) {
        // A second page with its own content is added as objects 6 and 7. It fills itself with
        // red.
        Objects objects =
            onePage("", {"<< /Type /Page /Parent 2 0 R /Contents 7 0 R >>", stream("", "1 0 0 rg 0 0 80 10 re f")});
        objects[1] = "<< /Type /Pages /Kids [3 0 R 6 0 R] /Count 2 /MediaBox [0 0 80 10] >>";
        objects[3] = c.contents;
        const shared_ptr<IDocument> document = open(PdfText(objects).withTable());
        // The first page fails by its work. The document stays open.
        EXPECT_EQ(errorOf([&] { render(*document->getPage(0)); }), errTooMuchWork) << c.what;
        // The green of a pixel on the second page is zero, as it is red. So the failure hasn't
        // used up the budget of the others.
        EXPECT_EQ(render(*document->getPage(1))[planeSize + 1], 0) << c.what;
    }
}

// Thousands of them would fit in a small file.
TEST_F(PdfPages, colourProfilesOfManyMegabytesCountAsWork) {
    // The profile is in a stream that unpacks to so many megabytes of zeros. It isn't a valid one,
    // but it has to be read before that is known.
    const auto pageWith = [](size_t megabytes) {
        const std::string spaces = "/Resources << /ColorSpace << /P [/ICCBased 7 0 R] >> >>";
        return onePage("/A Do", {stream("/Subtype /Form /BBox [0 0 80 10] " + spaces, "/P cs 0 0 80 10 re f"),
                                 packedTwice(std::string(1, 0), megabytes, "/N 3")});
    };
    // The fill goes through a form that names the profile in its own resources, and the image
    // below names it directly. Both have to count what they unpack.
    expectTooMuchWork(pageWith(16), "a profile that is copied");
    expectTooMuchWork(onePage("/A Do", {stream("/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace "
                                               "[/ICCBased 7 0 R]",
                                               "abc"),
                                        packedTwice(std::string(1, 0), 16, "/N 3")}),
                      "an image's profile");
    // Nobody goes on with a part of it, as if it were damaged.
    CLossReport losses;
    // Collects what is told while the page is read, since this time render() isn't used.
    const CLossScope scope(&losses);
    // With 140 megabytes the error comes already when the content is read, without any budget set
    // for the test.
    EXPECT_EQ(errorOf([&] { open(PdfText(pageWith(140)).withTable())->getPage(0)->getContent(); }), errTooMuchWork);
    // The page failed as a whole, so no loss may be told in addition. A message would mean that
    // the profile was given up and the page continued.
    EXPECT_TRUE(losses.describe().empty());
}
