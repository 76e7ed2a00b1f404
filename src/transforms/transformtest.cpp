/*
 * Gives the transform tests their documents, pictures and comparisons. A test passes page contents
 * and objects as PDF text; openPDF numbers them, wraps them in a complete file and opens it like
 * any other input. Pages are then rendered into pictures with interleaved samples, which can be
 * compared pixel by pixel, while trees can be hashed or searched by node type. Tests refer to
 * their own objects by number, so the numbering in openPDF is a contract with them.
 */
#include "transforms/transformtest.h"

#include "controller/streams/edlstream.h"
#include "dom/domhashing.h"
#include "dom/nodes/domsearch.h"
#include "drunvexa/input.h"

#include <cmath>

using namespace DIZ;

namespace DrunVexa {

// Rows follow each other without gaps: in an RGB picture 72 pixels wide, the pixel at x 5 and y 2
// starts at sample (2 * 72 + 5) * 3 = 447. x has to be less than the width, or the pixel comes
// from a later row.
std::vector<int> TransformTest::CPicture::at(uint32_t x, uint32_t y) const {
    const uint8_t* pixel = &samples.at((size_t(y) * width + x) * components);
    return {pixel, pixel + components};
}

uint32_t TransformTest::CPicture::countDifferences(const CPicture& other, int tolerance) const {
    // Pictures of different sizes get the largest count, so that a test for an upper limit fails.
    if (samples.size() != other.samples.size())
        return UINT32_MAX;
    uint32_t count = 0;
    for (size_t pixel = 0; pixel < samples.size(); pixel += components) {
        bool differs = false;
        // A pixel counts once, however many of its components differ. With a tolerance of 2, 100
        // and 102 are equal, but 100 and 103 are not.
        for (size_t i = pixel; i < pixel + components; ++i)
            differs = differs || std::abs(samples[i] - other.samples[i]) > tolerance;
        count += differs;
    }
    return count;
}

std::string TransformTest::stream(const std::string& entries, const std::string& data) {
    // The length covers the data alone, without the line breaks around it.
    return "<<" + entries + "/Length " + std::to_string(data.size()) + ">>\nstream\n" + data + "\nendstream";
}

shared_ptr<IDocument> TransformTest::openPDF(const std::vector<std::string>& contents, const std::string& resources,
                                             const std::vector<std::string>& objects, const std::string& pageEntries,
                                             const std::string& catalogEntries) {
    // Objects 1 to 3 are the catalog, the page tree and the resources, and 4 to 9 stay null. A
    // test's own objects therefore start at 10, however many pages there are.
    std::vector<std::string> all(9, "null");
    all.insert(all.end(), objects.begin(), objects.end());
    std::string kids;
    for (const std::string& content : contents) {
        all.push_back(stream("", content));
        // The size is read before the page is added, so it is the number of the content just
        // stored. With one object from the test, the first content is 11 and its page 12.
        all.push_back("<</Type/Page/Parent 2 0 R/MediaBox[0 0 72 72]/Resources 3 0 R/Contents " +
                      std::to_string(all.size()) + " 0 R" + pageEntries + ">>");
        kids += std::to_string(all.size()) + " 0 R ";
    }
    // These come last, because the page tree needs the numbers of all pages.
    all[0] = "<</Type/Catalog/Pages 2 0 R" + catalogEntries + ">>";
    all[1] = "<</Type/Pages/Kids[" + kids + "]/Count " + std::to_string(contents.size()) + ">>";
    all[2] = "<<" + resources + ">>";

    std::string file = "%PDF-1.7\n", table = "xref\n0 " + std::to_string(all.size() + 1) + "\n0000000000 65535 f \n";
    for (size_t i = 0; i < all.size(); ++i) {
        // The offset must be taken before the object is appended. Entries of the table have a
        // fixed length of 20 bytes, hence the zeros up to ten digits and the blank before the line
        // break.
        const std::string offset = std::to_string(file.size());
        table += std::string(10 - offset.size(), '0') + offset + " 00000 n \n";
        file += std::to_string(i + 1) + " 0 obj\n" + all[i] + "\nendobj\n";
    }
    // The right side is evaluated before anything is appended, so the size written after startxref
    // is the offset at which the table begins.
    file += table + "trailer\n<</Root 1 0 R/Size " + std::to_string(all.size() + 1) + ">>\nstartxref\n" +
            std::to_string(file.size()) + "\n%%EOF\n";
    const shared_ptr<IInputStream> data =
        IInputStream::createFromMemory(factory, file.data(), int64_t(file.size()), true, false);
    return IInput::create(root, eFormatPDF)->open(data)->getDocument(0);
}

shared_ptr<IDocument> TransformTest::openVariedPDF() {
    // The marks lie on a grid of 18 points, and most are 14 points wide, so that they stay apart.
    // The last line clips to a letter, through which the green rectangle shows.
    const std::string content = "1 0 0 rg 0 0 1 RG 2 2 14 14 re B "
                                "q 1 0 0 1 18 0 cm /Form Do Q q /Half gs 0.5 0 0 1 36 0 cm /Form Do Q "
                                "/Pattern cs /Colored scn 56 2 14 14 re f "
                                "/Stencils cs 0 0.5 0 /Uncolored scn 2 20 14 14 re f "
                                "q 20 20 14 14 re W n /Axial sh Q "
                                "q 14 0 0 14 38 20 cm /Image Do Q q 0 0.5 1 rg 14 0 0 14 56 20 cm /Stencil Do Q "
                                "q /Masked gs 1 0 1 rg 2 38 14 14 re f Q "
                                "BT 0.5 0 1 rg /Drawn 8 Tf 20 40 Td (ab) Tj /Pattern cs /Shaded scn (a) Tj ET "
                                "BT 0 0 1 rg /Sans 16 Tf 2 56 Td (Fi) Tj 1 0 0 RG 1 Tr (S) Tj ET "
                                "q BT /Sans 20 Tf 7 Tr 40 54 Td (W) Tj ET 0 1 0 rg 36 54 36 18 re f Q";
    const std::string tile = "/PatternType 1/TilingType 1/BBox[0 0 6 6]/XStep 6/YStep 6/Resources<<>>";
    // Both pages have the same content and share the resources. The numbers in the strings follow
    // the order of the list, from 10 for the form to 19 for the glyph b, so a new object belongs
    // at the end. Glyph a takes the colour of the text, while b brings its own.
    return openPDF(
        {content, content},
        "/XObject<</Form 10 0 R/Image 14 0 R/Stencil 15 0 R>>/Shading<</Axial 13 0 R>>"
        "/Pattern<</Colored 11 0 R/Uncolored 12 0 R/Shaded<</PatternType 2/Shading 13 0 R>>>>"
        "/ColorSpace<</Stencils[/Pattern/DeviceRGB]>>"
        "/ExtGState<</Half<</ca 0.5>>/Masked<</SMask<</S/Luminosity/G 16 0 R>>>>>>"
        "/Font<</Drawn 17 0 R/Sans<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>",
        {stream("/Subtype/Form/BBox[2 2 16 16]/Matrix[1 0 0 0.9 0 0]", "0 1 1 rg 0 0 30 9 re f 1 1 0 rg 4 6 6 30 re f"),
         stream(tile + "/PaintType 1", "1 0.5 0 rg 0 0 3 3 re f"), stream(tile + "/PaintType 2", "0 0 3 3 re f"),
         "<</ShadingType 2/ColorSpace/DeviceRGB/Coords[20 0 44 0]/Extend[true true]"
         "/Function<</FunctionType 2/Domain[0 1]/N 1/C0[1 0 0]/C1[0 0 1]>>>>",
         stream("/Subtype/Image/Width 2/Height 2/BitsPerComponent 8/ColorSpace/DeviceRGB/Filter/ASCIIHexDecode",
                "ff0000 00ff00 0000ff 808080>"),
         stream("/Subtype/Image/Width 2/Height 2/ImageMask true/Filter/ASCIIHexDecode", "40 80>"),
         stream("/Subtype/Form/BBox[0 0 72 72]/Group<</S/Transparency/CS/DeviceGray>>", "0.5 g 0 36 9 18 re f"),
         "<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 98/Widths[1 1]"
         "/Encoding<</Differences[97/a/b]>>/CharProcs<</a 18 0 R/b 19 0 R>>>>",
         stream("", "1 0 0 0 1 1 d1 0 0 0.75 0.75 re f"), stream("", "1 0 d0 0 0.75 0.25 rg 0 0 0.75 0.75 re f")});
}

TransformTest::CPicture TransformTest::render(const shared_ptr<IDOMFixedPage>& page, double scale,
                                              const shared_ptr<IDOMColorSpace>& space) {
    CRenderParameters parameters;
    parameters.colorSpace = space ? space : IDOMColorSpaceDeviceRGB::create(factory);
    parameters.width = uint32_t(std::lround(page->getWidth() * scale));
    parameters.height = uint32_t(std::lround(page->getHeight() * scale));
    CPicture picture{parameters.width, parameters.height, parameters.colorSpace->getNumComponents(), {}};
    // The samples get their final size before the planes point into them, since a later resize
    // could move them.
    picture.samples.resize(size_t(picture.width) * picture.height * picture.components);
    std::vector<CFrameBufferInfo> planes;
    // All planes share one buffer, each starting at its own component. For RGB, the step is 3 from
    // pixel to pixel and three times the width from row to row.
    for (uint32_t i = 0; i < picture.components; ++i)
        planes.push_back(
            {picture.samples.data(), i, int32_t(picture.width * picture.components), int32_t(picture.components)});
    // The renderer is created at the first call and kept for later ones.
    if (!m_renderer)
        m_renderer = IDrunRenderer::create(root);
    m_renderer->renderToFrameBuffers(page, parameters, planes);
    return picture;
}

uint64_t TransformTest::hashOf(const shared_ptr<IDOMNode>& node) {
    uint64_t hash = 0;
    // A failure is recorded here, but the test goes on with the hash as it stands.
    EXPECT_TRUE(hashNode(*node, true, true, hash));
    return hash;
}

bool TransformTest::contains(const shared_ptr<IDOMNode>& tree, eDOMNodeType type) {
    return containsNode(*tree, [type](IDOMNode& node) { return node.getNodeType() == type; });
}

shared_ptr<IDOMBrush> TransformTest::solid(float red, float green, float blue, float opacity) {
    // The order has to be that of the DeviceRGB components, and the opacity is passed separately
    // from them.
    const float values[] = {red, green, blue};
    return IDOMSolidColorBrush::createFromValues(factory, IDOMColorSpaceDeviceRGB::create(factory), opacity, values);
}

shared_ptr<IDOMPathNode> TransformTest::rectangle(const Rect& rect, const shared_ptr<IDOMBrush>& fill) {
    return IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, rect), fill);
}

} // namespace DrunVexa
