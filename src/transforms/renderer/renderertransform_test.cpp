/*
 * These tests flatten small PDF pages with the renderer transform and compare them with what they
 * showed before. The usual path is to open a page from a content string, draw it, transform it in
 * place, then compare a second drawing and the kinds of marks that are left. Other tests set a
 * work budget in the environment and check that heavy pages end in an error while lighter ones of
 * the same form pass. The drawing before must come first, since the transform edits the page
 * itself. A few tests call helpers of the renderer directly, such as the copying of hidden text or
 * of parts of a form.
 */
#include "platform/workbudget.h"
#include "transforms/renderer/renderertransform.h"
#include "transforms/renderer/parts.h"
#include "transforms/fonts/hiddentext.h"
#include "transforms/scanners/spotinks.h"
#include "transforms/transformtest.h"

#include "common/libcmm/colormanager.h"
#include "common/libpack/imagecodec.h"
#include "controller/losses.h"
#include "controller/testerrors.h"
#include "controller/values/pvalue.h"
#include "dom/domhashing.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domiccprofile.h"
#include "dom/resources/domimage.h"
#include "dom/paint/domimagebrush.h"
#include "dom/nodes/domsearch.h"
#include "platform/testhost.h"

using namespace DIZ;
using namespace DrunVexa;

namespace {

// GoogleTest builds this fixture anew for each test, so settings made on its renderer never reach
// another test. Within one test they pile up from case to case, which is why tests that compare
// settings create a renderer of their own in each round.
class RendererTransform : public TransformTest {
protected:
    // The page is 72 points wide, which is 96 pixels at scale 1. At a resolution of 192 a picture
    // on it is 192 pixels wide, so in a drawing at scale 2 one pixel of the picture falls on one
    // pixel of the drawing.
    RendererTransform() {
        renderer->setResolution(192);
        renderer->setFlattenTransparency(true);
    }

    // Opens a page with this content and a fixed set of resources. The objects in the last list
    // are numbered from 10 in their order: the forms are 10, 11, 12 and 15, the drawn font is 13
    // and its letter is 14. An object put in between would shift the numbers that the resources
    // refer to.
    shared_ptr<IPage> open(const std::string& content) {
        // The dictionary of the group is left open here, so that each form can add its own
        // entries, such as /K true, before it closes it.
        const std::string group = "/Subtype/Form/BBox[0 0 72 72]/Group<</S/Transparency";
        // The two squares overlap from 18 to 36 in both directions. There an ordinary group shows
        // a mixture, while a knockout group shows just the upper square over what lies beneath the
        // group.
        const std::string marks = "/Half gs 1 0 0 rg 6 6 30 30 re f 0 0 1 rg 18 18 30 30 re f";
        return openPDF(
                   {content},
                   "/ExtGState<</Half<</ca 0.5/CA 0.5>>/Clear<</ca 0>>/Multiply<</BM/Multiply>>/Over<</op "
                   "true>>/Through<</ca 0.5/TK false>>>>"
                   "/XObject<</Plain 10 0 R/Knockout 11 0 R/Isolated 12 0 R/Mixed 15 0 R>>"
                   "/Font<</F<</Subtype/Type1/BaseFont/Helvetica>>/Drawn 13 0 R>>"
                   "/ColorSpace<</Gold[/Separation/Gold/DeviceCMYK"
                   "<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 0.2 1 0]>>]/Register[/Separation/All/DeviceCMYK"
                   "<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[1 1 1 1]>>]>>",
                   {stream("/Subtype/Form/BBox[0 0 72 72]", "0 1 0 rg 0 0 72 12 re f q " + marks + " Q 0 24 72 3 re f"),
                    stream(group + "/K true>>", marks), stream(group + "/I true>>", "/Multiply gs " + marks),
                    "<</Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 97/Widths[1]"
                    "/Encoding<</Differences[97/a]>>/CharProcs<</a 14 0 R>>>>",
                    stream("", "1 0 d0 /Half gs 1 0 0 rg 0 0 1 1 re f"),
                    stream(group + "/I true>>", "BT /F 9 Tf 6 60 Td (far) Tj ET /Half gs 6 6 12 12 re f")})
            ->getPage(0);
    }

    static bool has(const IDOMNode& node, std::string_view property) {
        PValue value;
        return node.getProperty(property, value);
    }
    // The marks in painting order: R for what is rendered, T for text, P for other paths.
    static std::string describe(const shared_ptr<IDOMNode>& page) {
        // Fragments carry the property "Rendered" as pictures do, so R stands for both. Tests that
        // must tell them apart look at the fill.
        std::string text;
        containsNode(*page, [&](IDOMNode& node) {
            if (node.getNodeType() == eNodePath)
                text += has(node, "Rendered") ? "R" : "P";
            else if (node.getNodeType() == eNodeGlyphs)
                text += "T";
            // A true result would end the walk at this node, and the marks behind it would be
            // missing from the text.
            return false;
        });
        return text;
    }
    // Gives the image of the first rendered path that is filled with one, or null when there is
    // none, as on a page of plain fragments.
    static shared_ptr<IDOMImage> findPicture(const shared_ptr<IPage>& page) {
        shared_ptr<IDOMImage> image;
        containsNode(*page->getContent(), [&](IDOMNode& node) {
            const auto brush = has(node, "Rendered")
                                   ? dynamicCast<IDOMImageBrush>(static_cast<IDOMPathNode&>(node).getFill())
                                   : nullptr;
            // This is assigned anew at each node, also with null. The walk therefore has to stop
            // at the first hit, or the next node would wipe out the image that was found.
            image = brush ? brush->getImageSource() : nullptr;
            return bool(image);
        });
        return image;
    }

    const shared_ptr<IRendererTransform> renderer = IRendererTransform::create(root);
    // This yellow band from 12 to 24 points lies beneath the marks of the cases, so a picture that
    // forgot what is under it would show. It also puts a P at the front of each description.
    const std::string backdrop = "1 1 0 rg 0 12 72 12 re f ";
};

} // namespace

TEST_F(RendererTransform, flattenedPagesLookTheSame) {
    const struct {
        std::string content;
        const char* marks;
        // The default reads the member before it, so this one must stay behind `marks`. A case
        // names a second description just where the restriction to affected areas changes the
        // order of the marks.
        const char* ofAffectedAreas = marks;
    } cases[] = {
        {"q /Half gs 1 0 0 rg 6 6 12 12 re f 48 6 12 12 re f Q 0 g BT /F 9 Tf 6 6 Td (top) Tj ET", "PRRT"},
        {"q 3 3 60 60 re W n q /Half gs 6 6 24 24 re f Q 0 g 12 12 24 3 re f q /Multiply gs 0 1 1 rg 18 18 24 24 re f "
         "Q "
         "0 g 0 30 72 3 re f Q",
         "PPRP", "PRPP"}, // A line that nothing translucent covers comes to lie above the picture.
        {"/Plain Do", "PPRP"},
        {"/Knockout Do", "PR"},
        {"/Isolated Do", "PR"},
        {"/Mixed Do", "PTR"},                         // Only the translucent square becomes a picture.
        {"BT /Drawn 24 Tf 6 6 Td (aa) Tj ET", "PTR"}, // its characters stay, unseen
        {"BT /Drawn 24 Tf 6 6 Td (a) Tj 3 Tr (a) Tj ET", "PTRT"},
        {"/Half gs 0 0 1 RG BT /F 40 Tf 1 Tr 6 6 Td (O) Tj ET", "PR"},
        {"BT /F 9 Tf 3 Tr (found) Tj ET /Clear gs 0 0 9 9 re f", "PT"},
        {"/Half gs 100 100 9 9 re f", "P"},
    };
    // The second round changes two settings at once, the restriction and the thread pool. The same
    // cases thus also show that pictures made in parallel come out in the right places.
    for (const bool restricted : {false, true}) {
        renderer->setRestrictToAffectedAreas(restricted);
        renderer->setUseThreadPool(restricted);
        for (const auto& c : cases) {
            // The page is opened afresh in each round, since the transform has replaced the nodes
            // of the earlier one. In the first case the squares at 6 and 48 lie apart, so the
            // band, two pictures and the text give PRRT.
            const shared_ptr<IPage> page = open(backdrop + c.content);
            const CPicture before = render(page->getContent(), 2);
            renderer->transformPage(page);
            EXPECT_EQ(describe(page->getContent()), restricted ? c.ofAffectedAreas : c.marks) << c.content;
            EXPECT_FALSE(renderer->checkForTransparency(page->getContent())) << c.content;
            EXPECT_FALSE(contains(page->getContent(), eNodeTransparencyGroup)) << c.content;
            EXPECT_EQ(render(page->getContent(), 2).countDifferences(before, 2), 0u) << c.content;
        }
    }
}

// On a screen that is coarser than the pictures, paper could show between letters and the picture around them.
TEST_F(RendererTransform, textAndLinesOnTranslucentMarksHaveNoPaperAroundThem) {
    const auto page = open("q /Half gs 0 0 1 rg 0 0 72 72 re f Q .4 w 4 48 m 70 47 l S 4 16 m 70 15 l S 4 9 66 .4 re f "
                           "BT /F 7 Tf 4 50 Td (whole line) Tj 0 -32 Td (half beneath) Tj ET "
                           "/Half gs 1 0 0 rg 36 6 30 20 re f");
    renderer->setRestrictToAffectedAreas(true);
    renderer->setResolution(600);
    renderer->transformPage(page);
    // The blue square makes the picture as large as the page. The red one covers parts of the line
    // at 16, the bar at 9 and the lower text, so these three stay beneath as PPT. Nothing
    // translucent covers the line at 48 and the upper text, so they are raised above the picture
    // as PT.
    EXPECT_EQ(describe(page->getContent()), "PPTRPT");
    const CPicture picture = render(page->getContent(), 1.2);
    int lightest = 0;
    // The page is 96 × 1.2 = 115.2 pixels wide here, so pixels at its rim are covered in part and
    // are left out.
    for (uint32_t y = 2; y < picture.height - 2; ++y)
        for (uint32_t x = 2; x < picture.width - 2; ++x)
            lightest = std::max<int>(lightest, picture.at(x, y).at(1));
    // This is the green channel. Blue at half strength on white paper has about 128 there, and the
    // red and black marks make it darker. Bare paper would have 255, so even a faint seam around a
    // letter lifts the value above the limit.
    EXPECT_LE(lightest, 128);
}

// The outline of a map has thousands of corners, and each label may have a clip of its own within it.
TEST_F(RendererTransform, labelsOnTranslucentMarksGoOnSharingAClip) {
    std::string labels;
    // Each round adds a label within a clip of its own and a line outside that clip, but inside
    // the large one. The raised marks thus switch between two depths of groups, and the large clip
    // must survive each switch.
    for (const char* line : {"12", "24", "36", "48"})
        labels += CEDLString("q 9 ") + line + " 30 9 re W n BT /F 7 Tf 9 " + line + " Td (label) Tj ET Q 9 " + line +
                  " 30 1 re f ";
    const auto page = open("q 3 3 60 60 re W n q /Half gs 6 6 54 54 re f Q " + labels + "Q /Half gs 66 66 3 3 re f");
    renderer->setRestrictToAffectedAreas(true);
    renderer->transformPage(page);
    // The two translucent squares lie apart and give two pictures. No opaque mark lies beneath
    // another translucent one, so the four labels and their lines are raised together and follow
    // the last picture in their old order.
    EXPECT_EQ(describe(page->getContent()), "RRTPTPTPTP");
    uint32_t outlines = 0;
    containsNode(*page->getContent(), [&](IDOMNode& node) {
        const auto clip = node.getNodeType() == eNodeGroup ? static_cast<IDOMGroup&>(node).getClip() : nullptr;
        // The large clip is 60 high and those of the labels are 9, so the height tells them apart.
        outlines += clip && std::abs(clip->getBounds(true).height - 60) < 1;
        return false;
    });
    // The three are the group up to its cut, the rest that `cutBehind` splits off, and one copy
    // that the raised marks share in `placeRaisedUnits`. A copy for each of the eight raised marks
    // would go far beyond this.
    EXPECT_LE(outlines, 3u);
}

TEST_F(RendererTransform, marksOfAnIsolatedGroupOverprintOnlyEachOther) {
    const auto cmyk = IDOMColorSpaceDeviceCMYK::create(factory);
    const std::string form = "/Subtype/Form/BBox[0 0 72 72]",
                      overprint = "/ExtGState<</Over<</op true/OP true/OPM 1>>>>";
    // With overprint mode 1, a CMYK mark leaves the inks alone for which it has 0. This magenta
    // therefore keeps the cyan or yellow under it, as long as both belong to the same group.
    const std::string marks = "/Over gs 0 1 0 0 k 0 0 18 36 re f 48 0 9 36 re f";
    std::string page = "0 0 1 0 k 0 0 72 72 re f /First Do /Second Do 1 0 0 1 20 0 cm /Marks Do";
    for (int i = 0; i < 12; ++i) // The form is well known before it comes in a group.
        page.insert(0, "/Marks Do ");
    const struct {
        std::string content;
        size_t copiedMarks; // The page keeps its form, and both groups share one copy.
    } cases[] = {
        {marks, 0},
        {"/Marks Do", 2},
        {"/Outer Do", 2},
        {"/Pattern cs /Cell scn 0 0 18 36 re f 48 0 9 36 re f", 2},
        {"BT /Drawn 18 Tf (a) Tj 48 0 Td (a) Tj ET", 0},
        {"/Over gs 0 1 0 0 K 1 j 18 w BT /F 36 Tf 1 Tr (I) Tj ET BT 48 0 Td (I) Tj ET", 0},
    };
    for (const auto& c : cases) {
        const std::string group = form + "/Group<</S/Transparency/I true>>",
                          content = "1 0 0 0 k 42 0 30 36 re f " + c.content;
        const auto opened =
            openPDF({page},
                    overprint + "/Pattern<</Cell 14 0 R>>/Font<</F<</Subtype/Type1/BaseFont/Helvetica>>/Drawn 15 0 R>>"
                                "/XObject<</First 10 0 R/Second 11 0 R/Marks 12 0 R/Outer 13 0 R>>",
                    {stream(group, content), stream(group, content),
                     stream(form + "/Resources<<" + overprint + ">>", marks), stream(form, "/Marks Do"),
                     stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9",
                            "/Over gs 0 1 0 0 k 0 0 9 9 re f"),
                     "<</Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 97/Widths[1]"
                     "/Encoding<</Differences[97/a]>>/CharProcs<</a 16 0 R>>>>",
                     stream("", "1 0 d0 /Over gs 0 1 0 0 k 0 0 1 1 re f")})
                ->getPage(0);
        const size_t markCount = describe(opened->getContent()).size();
        for (const bool flattened : {false, true}) {
            const CPicture picture = render(opened->getContent(), 1, cmyk);
            // The samples lie 4.5 points above the lower edge. At 6.75 points across, the group's
            // magenta has nothing of its own group beneath it and must hide the page's yellow. At
            // 52.5 it lies on the group's cyan and keeps it. At 30 the form placed straight on the
            // page keeps the yellow.
            EXPECT_EQ(picture.at(9, 90), (std::vector{0, 255, 0, 0})) << c.content << flattened;
            EXPECT_EQ(picture.at(70, 90), (std::vector{255, 255, 0, 0})) << c.content << flattened;
            EXPECT_EQ(picture.at(40, 90), (std::vector{0, 255, 255, 0})) << c.content << flattened;
            // The first round looks at the page as it was read and the second at the flattened
            // one. The transform also runs after the second round, on a page that is flat already,
            // and the checks below the loop hold only if it adds no further marks.
            renderer->transformPage(opened);
        }
        EXPECT_FALSE(contains(opened->getContent(), eNodeTransparencyGroup));
        EXPECT_EQ(describe(opened->getContent()).size(), markCount + c.copiedMarks) << c.content;
    }
}

// The rest of such a mark lies on the page, whose colour must not show through.
TEST_F(RendererTransform, marksOfAnIsolatedGroupMayLieOnOthersInPart) {
    const auto cmyk = IDOMColorSpaceDeviceCMYK::create(factory);
    const std::string form = "/Subtype/Form/BBox[0 0 72 72]", over = "/ExtGState<</Over<</op true/OP true/OPM 1>>>>",
                      mark = "/Over gs 0 1 0 0 k 18 0 36 36 re f ",
                      corner = "q 0 0 m 0 72 l 72 72 l h W n 0 g 0 0 72 72 re f Q ",
                      text = "BT /F 72 Tf 18 0 Td (H) Tj ET";
    // Each content paints magenta that lies partly on the group's cyan, by a different route. The
    // two shifts by 9 cancel each other, the black corner stays clear of the samples, and the
    // image masks out the value 65, which is the code of its one sample "A". It covers the whole
    // group and yet paints nothing.
    for (const std::string& content :
         {mark, "q 1 0 0 1 9 0 cm 1 0 0 1 -9 0 cm " + mark + " Q", std::string("/Mark Do"),
          "/Over gs 0 1 0 0 k " + text, std::string("/Pattern cs /Cell scn 18 0 36 36 re f"), corner + mark,
          "q 72 0 0 72 0 0 cm /Clear Do Q " + mark}) {
        // At 60 pixels, or 45 points, the samples would fall between the stems of the H. The right
        // stem is met at 79 pixels, or about 59 points, where the cyan lies beneath it too.
        const bool isText = content.ends_with("ET");
        const auto opened =
            openPDF(
                {"0 0 1 0 k 0 0 72 72 re f /Group Do"},
                over + "/Font<</F<</Subtype/Type1/BaseFont/Helvetica-Bold>>>>/XObject<</Group 10 0 R/Mark 11 0 "
                       "R/Clear 13 0 R>>/Pattern<</Cell 12 0 R>>",
                {stream(form + "/Group<</S/Transparency/I true>>", "1 0 0 0 k 36 0 36 36 re f " + content),
                 stream(form + "/Resources<<" + over + ">>", mark),
                 stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 9 9]/XStep 9/YStep 9",
                        "/Over gs 0 1 0 0 k 0 0 9 9 re f"),
                 stream("/Subtype/Image/Width 1/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8/Mask[65 65]", "A")})
                ->getPage(0);
        for (const bool flattened : {false, true}) {
            const CPicture picture = render(opened->getContent(), 1, cmyk);
            // From left to right the samples meet the page's yellow, magenta alone, magenta on
            // cyan, and cyan alone. The second must have no yellow and the third must keep its
            // cyan, so the mark can be neither overprinted nor knocked out as a whole.
            EXPECT_EQ(picture.at(12, 90), (std::vector{0, 0, 255, 0})) << content << flattened;
            EXPECT_EQ(picture.at(36, 90), (std::vector{0, 255, 0, 0})) << content << flattened;
            EXPECT_EQ(picture.at(isText ? 79 : 60, 90), (std::vector{255, 255, 0, 0})) << content << flattened;
            EXPECT_EQ(picture.at(93, 90), (std::vector{255, 0, 0, 0})) << content << flattened;
            renderer->transformPage(opened);
        }
        EXPECT_FALSE(contains(opened->getContent(), eNodeTransparencyGroup));
    }
}

// The bars lie 16.27 pixels of the picture apart, and 81.33 of the finer ones in which they are compared.
TEST_F(RendererTransform, aPatternGoesOnInThePicture) {
    const auto page = openPDF({"/Pattern cs /Bars scn 0 0 72 72 re f /Half gs 1 0 0 rg 48 0 24 72 re f"},
                              "/ExtGState<</Half<</ca 0.5>>>>/Pattern<</Bars 10 0 R>>",
                              {stream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 6.1 72]/XStep 6.1/YStep 72"
                                      "/Resources<<>>",
                                      "0 0 3 72 re f")})
                          ->getPage(0);
    constexpr double fine = 10;
    const CPicture before = render(page->getContent(), fine);
    renderer->transformPage(page);
    EXPECT_TRUE(findPicture(page));
    // The translucent rectangle covers the right third of the page, from 48 to 72 points, and only
    // there can the picture differ from the page.
    const uint32_t covered = before.width / 3 * before.height;
    // One pixel of the picture is 5 of the fine ones. If both edges of a bar were off by that
    // much, 10 of 81.33 pixels would differ, just under an eighth. Bars repeated every 16 pixels
    // instead of 16.27 would be off by about 2 pixels at the eighth bar, and fail.
    EXPECT_LT(render(page->getContent(), fine).countDifferences(before, 20), covered / 8);
}

TEST_F(RendererTransform, keptTextIsWhatThePictureShows) {
    const auto page =
        openPDF({"/Half gs /Group Do"}, "/ExtGState<</Half<</ca 0.5>>>>/XObject<</Group 10 0 R>>",
                {stream("/Subtype/Form/BBox[0 0 72 72]/Group<</S/Transparency>>/Resources<</Properties<</Off 11 0 R>>"
                        "/Font<</F<</Subtype/Type1/BaseFont/Helvetica>>>>>>",
                        "BT /F 9 Tf 6 6 Td (shown) Tj ET /OC /Off BDC BT /F 9 Tf 6 36 Td (hidden) Tj ET EMC"),
                 "<</Type/OCG/Name(Off)>>"},
                "", "/OCProperties<</OCGs[11 0 R]/D<</OFF[11 0 R]>>>>")
            ->getPage(0);
    // Without this setting `rebuild` gets no `CHiddenText` and simply removes the chosen nodes, so
    // no glyphs would be left to read.
    renderer->setKeepsText(true);
    renderer->transformPage(page);
    CEDLWString text;
    containsNode(*page->getContent(), [&text](IDOMNode& node) {
        if (node.getNodeType() == eNodeGlyphs)
            text += static_cast<IDOMGlyphs&>(node).getUnicodeString();
        return false;
    });
    // The second line belongs to a layer that is switched off. The picture doesn't show it, so a
    // search of the page must not find it either.
    EXPECT_EQ(text, u"shown");
}

TEST_F(RendererTransform, sharedContentAndOpaquePagesStay) {
    const shared_ptr<IDocument> document = openVariedPDF();
    // The hash covers the other page's tree, so it would also reveal a changed node that makes no
    // difference to the drawing.
    const uint64_t otherPage = hashOf(document->getPage(1)->getContent());
    const CPicture before = render(document->getPage(0)->getContent(), 2);
    renderer->transformPage(document->getPage(0));
    EXPECT_TRUE(has(*document->getPage(0)->getContent(), "HadTransparency"));
    EXPECT_EQ(render(document->getPage(0)->getContent(), 2).countDifferences(before, 2), 0u);
    EXPECT_EQ(hashOf(document->getPage(1)->getContent()), otherPage);

    const shared_ptr<IPage> opaque = open(backdrop);
    renderer->transformPage(opaque);
    // An opaque page must come back without any edit, not merely look the same. `transform`
    // returns the same node and leaves `changed` false when nothing is to be rendered or
    // dissolved.
    EXPECT_FALSE(opaque->isEdited());
}

TEST_F(RendererTransform, eachSettingChoosesItsNodes) {
    const std::string content = "q /Half gs 0 0 6 6 re f Q q /Multiply gs 12 0 6 6 re f Q BT /F 6 Tf 24 0 Td (a) Tj ET";
    // The marks are a translucent square, a square that multiplies, and a letter. The brush
    // setting chooses the letter too, since it is filled with a plain colour. In the case with
    // bands, the square is 6 points or 8 pixels wide at 96 dpi, and its 64 pixels exceed the 50
    // allowed, so it is cut into two pictures.
    const std::pair<std::function<void(IRendererTransform&)>, const char*> cases[] = {
        {[](auto&) {}, "PPT"},
        {[](auto& r) { r.setFlattenBlendModes(true); }, "PRT"},
        {[](auto& r) { r.setAlwaysRenderBrushType(eSolidColorBrush, true); }, "RRR"},
        {[](auto& r) {
             // With a ratio this small, marks that lie far apart are joined into one picture. The
             // case above has the same nodes chosen and gives three.
             r.setAlwaysRenderBrushType(eSolidColorBrush, true);
             r.setWorkAreaRatio(0.001f);
         },
         "R"},
        {[](auto& r) { r.setFlattenBlendModes(true), r.setResolution(96), r.setMaxBandPixels(50); }, "PRRT"},
        {[](auto& r) { r.setFlattenTransparency(true), r.setProbingMode(true); }, "PPT"},
        {[](auto& r) {
             // The callback chooses nodes by itself: no flattening is switched on here, and the
             // two squares stay as they are.
             r.setRenderNodeCallback([](void*, const auto& node) { return node->getNodeType() == eNodeGlyphs; },
                                     nullptr);
         },
         "PPR"},
    };
    for (const auto& [configure, marks] : cases) {
        // The fixture's renderer flattens transparency from the start, which would hide the effect
        // of the single settings.
        const shared_ptr<IRendererTransform> own = IRendererTransform::create(root);
        configure(*own);
        const shared_ptr<IPage> page = open(content);
        own->transformPage(page);
        EXPECT_EQ(describe(page->getContent()), marks);
    }
}

TEST_F(RendererTransform, solidHairlinesStayWholeWhereAPictureIsCut) {
    for (const char* dashes : {"[] 0 d", "[0.1 0.02] 0 d"}) {
        // The white square multiplies, so it changes no colour, but it makes the whole page part
        // of a picture. The lines are drawn in units of 36 by 0.36 points, and their width of 0
        // asks for the thinnest line there is.
        std::string lines = "/Multiply gs 1 g 0 0 72 72 re f 36 0 0 0.36 0 0 cm 0 w ";
        lines += dashes;
        for (int height = 4; height < 200; height += 9)
            lines += " 0.1 " + std::to_string(height) + " m 1.9 " + std::to_string(height) + " l S";
        CPicture pictures[2];
        for (const bool cut : {false, true}) {
            const shared_ptr<IRendererTransform> own = IRendererTransform::create(root);
            own->setFlattenTransparency(true);
            own->setSolidHairlines(true);
            own->setResolution(8 * 96);
            // The page is 768 pixels wide at this resolution, so a band holds 7 rows. The lines
            // are 9 × 0.36 = 3.24 points or 34.56 pixels apart, so they meet the edges of the
            // bands at varying heights, and some are bound to lie close to a cut.
            if (cut)
                own->setMaxBandPixels(7 * 8 * 96);
            const shared_ptr<IPage> page = open(lines);
            own->transformPage(page);
            pictures[cut] = render(page->getContent(), 8);
        }
        EXPECT_EQ(pictures[0].countDifferences(pictures[1]), 0u) << dashes;
    }
}

TEST_F(RendererTransform, inksAreKeptOrMergedAndOverprint) {
    const shared_ptr<IDOMColorSpace> cmyk = IDOMColorSpaceDeviceCMYK::create(factory);
    renderer->setTargetColorSpace(cmyk);
    renderer->setMergeAllSpotInks(true);
    // /Half and /Over are both in force for the gold, so it is translucent and overprints the cyan
    // at the same time.
    const std::string content = "1 0 0 0 k 0 0 72 72 re f /Half gs /Over gs /Gold cs 1 scn 0 0 72 72 re f";
    shared_ptr<IPage> page = open(content);
    renderer->transformPage(page);
    EXPECT_TRUE(findPicture(page)->isRenderedImage());
    EXPECT_TRUE(findInks(factory, page->getContent()).empty());
    const std::vector<int> merged = render(page->getContent(), 1, cmyk).at(9, 9);
    // Gold stands for no cyan. With overprint the cyan keeps its 255, while a plain mixture at
    // half strength would bring it down to about 128. The yellow of the gold starts from none and
    // reaches half, which is 128.
    EXPECT_EQ(merged[0], 255);
    EXPECT_NEAR(merged[2], 128, 2);

    // Merging is still switched on, so this also shows that an ink named here is spared from it.
    renderer->setSpotInksToKeep({"Gold"});
    page = open(content);
    renderer->transformPage(page);
    // Colorants are counted from 0, so the four process inks are 0 to 3 and the first spot ink is
    // 4.
    EXPECT_EQ(findPicture(page)->getColorSpace(factory)->getColorantName(4), "Gold");
}

TEST_F(RendererTransform, registrationMarksInPicturesHaveTheInksOfTheWholePage) {
    renderer->setTargetColorSpace(IDOMColorSpaceDeviceCMYK::create(factory));
    renderer->setKeepAllSpotInks(true);
    // The gold square lies far from the translucent one, so the picture holds only the
    // registration mark and the black. A registration mark prints in every ink of the page.
    // `executeRenderWork` therefore looks for the inks in the whole root and adds them to the
    // content of each picture.
    const shared_ptr<IPage> page =
        open("/Gold cs 1 scn 60 60 9 9 re f /Register cs 1 scn 0 0 30 30 re f /Half gs 0 0 0 1 k 20 0 20 20 re f");
    renderer->transformPage(page);
    EXPECT_EQ(findPicture(page)->getColorSpace(factory)->getColorantName(4), "Gold");
}

TEST_F(RendererTransform, keptInksLookTheSameBesideLight) {
    const shared_ptr<IDOMColorSpace> spaces[] = {IDOMColorSpaceDeviceRGB::create(factory),
                                                 IDOMColorSpaceDeviceGray::create(factory)};
    for (const shared_ptr<IDOMColorSpace>& space : spaces) {
        const shared_ptr<IPage> page = open("0.5 0.5 1 rg 0 0 72 36 re f /Half gs /Gold cs 1 scn 12 12 48 48 re f");
        const CPicture before = render(page->getContent(), 2, space);
        renderer->setTargetColorSpace(space);
        renderer->setKeepAllSpotInks(true);
        renderer->transformPage(page);
        // The spot ink follows the process colours, so its index is 3 beside RGB and 1 beside
        // gray.
        const uint8_t processCount = space->getNumComponents();
        EXPECT_EQ(findPicture(page)->getColorSpace(factory)->getColorantName(processCount), "Gold");
        EXPECT_EQ(render(page->getContent(), 2, space).countDifferences(before, 4), 0u) << int(processCount);
    }
}

TEST_F(RendererTransform, grayPicturesAreHalftonedAndRepeatedOnesAreShared) {
    renderer->setGrayscaleOutput(true);
    renderer->setImageCacheSize(1);
    // Spot inks can't be kept in grayscale output, and the setter refuses at once instead of
    // leaving it to the transform.
    EXPECT_EQ(errorOf([&] { renderer->setKeepAllSpotInks(true); }), errUndefined);
    const shared_ptr<IPage> pages[] = {open("/Half gs 0 0 36 36 re f"), open("/Half gs 0 0 36 36 re f"),
                                       open("/Half gs 0.5 g 0 0 36 36 re f")};
    for (const shared_ptr<IPage>& page : pages)
        renderer->transformPage(page);
    EXPECT_EQ(findPicture(pages[0])->getImageFrame(factory)->getBitsPerComponent(), 1);
    // This compares the objects and not their pixels: equal content on two pages must lead to one
    // image from the cache. The third page differs only in its gray and must not be given the same
    // one.
    EXPECT_EQ(findPicture(pages[0]), findPicture(pages[1]));
    EXPECT_NE(findPicture(pages[0]), findPicture(pages[2]));
}

TEST_F(RendererTransform, anEvenPictureOfManyPixelsIsSharedInASmallCache) {
    renderer->setImageCacheSize(1);
    renderer->setResolution(1200);
    const shared_ptr<IPage> pages[] = {open("/Half gs 0 0 72 72 re f"), open("/Half gs 0 0 72 72 re f")};
    for (const shared_ptr<IPage>& page : pages)
        renderer->transformPage(page);
    // The page is one inch wide, so the picture has 1200 × 1200 = 1.44 million pixels. They all
    // have one colour, and the picture must fit into the small cache in spite of their number.
    EXPECT_EQ(findPicture(pages[0])->getImageFrame(factory)->getWidth(), 1200);
    EXPECT_EQ(findPicture(pages[0]), findPicture(pages[1]));
}

TEST_F(RendererTransform, theHalftoneChoosesTheDots) {
    renderer->setGrayscaleOutput(true);
    renderer->setResolution(96);
    // Draws a black square at half strength, a gray of about 128, and gives twelve pixels of one
    // row. At 96 dpi each dot of the halftone is one pixel of the drawing. The row starts at 24, a
    // multiple of both cell widths used below, so the text starts with the first column of a cell.
    const auto rowOf = [&] {
        const shared_ptr<IPage> page = open("/Half gs 0 g 0 0 72 72 re f");
        renderer->transformPage(page);
        const CPicture picture = render(page->getContent());
        std::string row;
        for (int x = 24; x < 36; ++x)
            row += picture.at(x, 30)[0] > 128 ? '.' : '#';
        return row;
    };
    // The gray of about 128 lies above the threshold 40 and below 200 and 220. One light pixel is
    // thus followed by two dark ones, over and over.
    renderer->setThresholdHalftone(3, 1, {40, 200, 220});
    EXPECT_EQ(rowOf(), ".##.##.##.##");
    renderer->setSpotHalftone(12, false);
    EXPECT_EQ(rowOf(), "###......###");
    // The number of values matches 256 × 256, so it is the size of the cell that is refused.
    EXPECT_EQ(errorOf([&] { renderer->setThresholdHalftone(256, 256, std::vector<uint8_t>(65536)); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { renderer->setSpotHalftone(0, false); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { renderer->setInkHandling(true); }), errUndefined);
}

TEST_F(RendererTransform, anAnnotationStateStandsInForThePage) {
    const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 40, 40);
    page->appendChild(rectangle({0, 0, 20, 20}, solid(1, 0, 0, 0.5f)));
    // The stage doubles its content and shifts it by 5, so its square covers 5 to 25 on the page
    // and overlaps the red one. `rebuild` has to undo this matrix in the picture's transform, or
    // the picture would be scaled and shifted twice.
    const shared_ptr<IDOMGroup> stage = IDOMGroup::create(factory, {2, 0, 0, 2, 5, 5});
    stage->setProperty("AnnotationState", PValue(true));
    stage->appendChild(rectangle({0, 0, 10, 10}, solid(0, 0, 1, 0.5f)));
    page->appendChild(stage);
    const CPicture before = render(page, 2);
    bool changed = false;
    renderer->transform(page, changed);
    // The red square lies outside the stage and stays a translucent path, although the settings
    // would otherwise have it rendered.
    EXPECT_EQ(describe(page), "PR");
    EXPECT_EQ(describe(stage), "R");
    EXPECT_EQ(render(page, 2).countDifferences(before, 2), 0u);
}

TEST_F(RendererTransform, pooledEnginesFollowTheDefaultSpaces) {
    const auto flattenGray = [&] {
        const shared_ptr<IPage> page = open("0.5 g /Multiply gs 0 0 72 72 re f");
        renderer->transformPage(page);
        return render(page->getContent()).at(48, 48).front();
    };
    // This first run matters for more than its value: it leaves behind whatever the renderer keeps
    // for later use, and the second run must not go on with the old gray space.
    const int before = flattenGray();
    const shared_ptr<IColorManager> manager = IColorManager::create(factory);
    const shared_ptr<IDOMColorSpace> usual = manager->getDefaultGraySpace();
    const shared_ptr<IDOMICCProfile> linear = manager->createCalGrayProfile({0.9642, 1, 0.8249}, 1, {});
    manager->setDefaultGraySpace(IDOMColorSpaceICCBased::create(factory, linear));
    // In a linear space the value 0.5 stands for half of the light, which is clearly lighter than
    // the same value in the usual one.
    EXPECT_GT(flattenGray(), before + 30);
    // The default reaches the renderer although this manager isn't handed to it, so it is shared
    // state. It has to be put back, or later tests would see other grays.
    manager->setDefaultGraySpace(usual);
}

// Forms are unpacked on their way into a picture, and yet they stand for no more marks there than on the page.
TEST_F(RendererTransform, formsThatDoubleEndInPictures) {
    const std::string form = "/Subtype/Form/BBox[0 0 72 72]";
    std::vector<std::string> forms;
    // These are the objects 10 to 31, and each places the next one twice. The square in object 32
    // therefore stands for 2 to the power of 22, or about four million marks, although the file is
    // tiny.
    for (int next = 11; next < 33; ++next)
        forms.push_back(stream(form + "/Resources<</XObject<</X " + std::to_string(next) + " 0 R>>>>", "/X Do /X Do"));
    forms.push_back(stream(form + "/Resources<</ExtGState<</Half<</ca 0.5>>>>>>", "/Half gs 0 0 9 9 re f"));
    const auto page = openPDF({"/X Do"}, "/XObject<</X 10 0 R>>", forms)->getPage(0);
    // The content is read before the budget is lowered, so that the error below can come only from
    // the transform.
    page->getContent();
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "200000000");
    EXPECT_EQ(errorOf([&] { renderer->transformPage(page); }), errTooMuchWork);
}

TEST_F(RendererTransform, groupsCostWhatTheirPixelsTake) {
    const std::string box = "/Subtype/Form/BBox[0 0 72 72]";
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "100000000");
    // Each group fills 96 × 96 = 9,216 pixels. 400 of them come to some 3.7 million, far below the
    // budget of 100 million, while 20,000 come to about 184 million.
    for (const int count : {400, 20'000}) {
        std::string marks = "/Multiply gs ";
        for (int i = 0; i < count; ++i)
            marks += "/G Do ";
        const auto page = openPDF({"/K Do"}, "/XObject<</K 10 0 R>>",
                                  {stream(box + "/Group<</S/Transparency/K true>>/Resources<</XObject<</G 11 0 R>>"
                                                "/ExtGState<</Multiply<</BM/Multiply>>>>>>",
                                          marks),
                                   stream(box + "/Group<</S/Transparency/I true>>", ".5 g 0 0 72 72 re f")})
                              ->getPage(0);
        const shared_ptr<IDOMFixedPage> content = page->getContent();
        EXPECT_EQ(errorOf([&] { render(content); }), count == 400 ? 0 : errTooMuchWork) << count;
    }
}

TEST_F(RendererTransform, fortyTranslucentLayersMayCoverAPage) {
    // At 192 dpi a layer has 36,864 pixels, so even forty come to about 1.5 million, more than
    // this budget. They pass because `executeRenderWork` grants pictures room by the number of
    // their samples and charges the page just for what goes beyond it. Four hundred layers use up
    // that room as well.
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "1000000");
    for (const int count : {40, 400}) {
        std::string marks = "/Half gs ";
        for (int i = 0; i < count; ++i)
            marks += "/S sh ";
        const auto page = openPDF({marks},
                                  "/ExtGState<</Half<</ca .5/BM/Multiply>>>>/Shading<</S<</ShadingType 2/ColorSpace"
                                  "/DeviceRGB/Coords[0 0 72 72]/Function<</FunctionType 2/Domain[0 1]/N 1"
                                  "/C0[1 0 0]/C1[0 0 1]>>>>>>",
                                  {})
                              ->getPage(0);
        page->getContent();
        EXPECT_EQ(errorOf([&] { renderer->transformPage(page); }), count == 40 ? 0 : errTooMuchWork) << count;
    }
}

// A page that is miles wide may have hundreds of them.
TEST_F(RendererTransform, aPageCountsThePixelsOfPlainPictures) {
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "1000000");
    // `executeRenderWork` counts 3 for each stored pixel. At 192 dpi these are 36,864 × 3, about
    // 110,000, and at 2400 dpi 5.76 million × 3, about 17 million against a budget of one million.
    for (const uint32_t resolution : {192, 2400}) {
        renderer->setResolution(resolution);
        const auto page = open("/Half gs 0 0 72 72 re f");
        page->getContent();
        platform::work_budget work;
        // The scope makes this the budget that the transform's counts are charged to, as it would
        // be for a page in real use.
        const platform::work_scope scope(work);
        EXPECT_EQ(errorOf([&] { renderer->transformPage(page); }), resolution == 192 ? 0 : errTooMuchWork);
    }
}

// Thousands of annotations may show one large form, and thousands of paths one long line.
TEST_F(RendererTransform, whatIsSearchedAgainAndAgainEndsWithThePagesBudget) {
    std::string marks, line = "0 0 m ";
    for (int i = 0; i < 1000; ++i)
        marks += "0 0 9 9 re f ", line += "9 " + std::to_string(i % 70) + " l ";
    const shared_ptr<IDOMNode> content = open(marks)->getContent(), path = open(line + "S")->getContent();
    // One budget spans all thousand searches, so it is their sum that must run out. With five
    // million to spend, that happens once a search costs more than 5,000, which is 5 for each of
    // the thousand marks or points.
    const auto repeat = [](const std::function<void()>& search) {
        platform::work_budget work;
        work.cut_to(5'000'000);
        const platform::work_scope scope(work);
        return errorOf([&] {
            for (int i = 0; i < 1000; ++i)
                search();
        });
    };
    uint64_t hash = 0;
    EXPECT_EQ(repeat([&] { renderer->needsRendering(content); }), errTooMuchWork);
    EXPECT_EQ(repeat([&] { hashNode(*path, true, true, hash); }), errTooMuchWork);
}

TEST_F(RendererTransform, lettersCostSomethingAtEachPlaceOfTheirForm) {
    const std::string font = "/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>";
    const std::string text = "BT /F .001 Tf 9 9 Td (" + std::string(20'000, 'a') + ") Tj ET";
    // The letters are a thousandth of a point high and cover next to no pixels, so their number
    // has to count. Five forms hold 100,000 letters and a hundred hold two million, which must
    // exceed the budget of 100 million: a letter has to cost more than 50.
    for (const int count : {5, 100}) {
        std::string marks;
        for (int i = 0; i < count; ++i)
            marks += "/X Do ";
        const auto page =
            openPDF({marks}, "/XObject<</X 10 0 R>>", {stream("/Subtype/Form/BBox[0 0 72 72]" + font, text)})
                ->getPage(0);
        const shared_ptr<IDOMFixedPage> content = page->getContent();
        const platform::scoped_environment budget("VEXA_WORK_BUDGET", "100000000");
        EXPECT_EQ(errorOf([&] { render(content); }), count == 5 ? 0 : errTooMuchWork) << count;
    }
}

// A sheet of labels shows a picture over and over, which often is far finer than the pixels.
TEST_F(RendererTransform, finePicturesCostTheRowsThatShow) {
    const std::string gray = "/Subtype/Image/Width 1000/Height 4000/ColorSpace/DeviceGray/BitsPerComponent 8";
    // The image has four million samples. Reading them in full at each of the 200 places would
    // take 800 million, four times the budget. Only about 96 of its rows can show on 96 rows of
    // pixels, and 96 × 1,000 samples × 200 places are some 19 million.
    std::string marks;
    for (int i = 0; i < 200; ++i)
        marks += "q 72 0 0 72 0 0 cm /X Do Q ";
    const auto page = openPDF({marks}, "/XObject<</X 10 0 R>>",
                              {stream(gray, std::string(2'000'000, '\0') + std::string(2'000'000, '\xFF'))})
                          ->getPage(0);
    const shared_ptr<IDOMFixedPage> content = page->getContent();
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "200000000");
    const CPicture picture = render(content);
    // The first 2,000 of the 4,000 rows are black, and they fill the upper 48 rows of the drawing.
    // Skipping rows must not move the edge between row 47 and row 48.
    EXPECT_EQ(picture.at(48, 47), (std::vector{0, 0, 0}));
    EXPECT_EQ(picture.at(48, 48), (std::vector{255, 255, 255}));
}

// Maps have thousands of parcels, each hatched.
TEST_F(RendererTransform, hatchesCostWhatTheirPixelsTake) {
    const std::string form = "/Subtype/Form/BBox[0 0 72 72]/Resources<</Pattern<</P 10 0 R>>/XObject<</X ";
    const struct {
        const char* cell;
        int doublings; // of a page that is filled once
    } cases[] = {{"/BBox[0 0 1 1]/XStep 1/YStep 1", 9}, {"/BBox[0 0 6 6]/XStep 6/YStep 6", 10}};
    // With 9 doublings the page is filled 512 times, so a fill may cost up to 1,953 of the
    // million. The small cells repeat 72 × 72 = 5,184 times in each fill, so the cost can't go by
    // the number of cells. Two more doublings quadruple the work and must fail.
    for (const auto& [cell, most] : cases)
        for (const int doublings : {most, most + 2}) {
            std::vector<std::string> objects{stream(std::string("/PatternType 1/PaintType 1/TilingType 1") + cell,
                                                    "0 0 .5 .5 re f .2 w 0 0 m 6 6 l 6 0 m 0 6 l S")};
            // The pattern is object 10 and the first form is 11. Each form places the object
            // behind it twice, so the last form, which is filled, stands for 2 to the power of
            // `doublings` fills.
            for (int i = 0; i < doublings; ++i)
                objects.push_back(stream(form + std::to_string(12 + i) + " 0 R>>>>", "/X Do /X Do"));
            // The shared beginning ends within the entry /X, which needs some reference to be
            // complete. The number of the pattern serves for that, as this content never places
            // /X.
            objects.push_back(stream(form + "10 0 R>>>>", "/Pattern cs /P scn 0 0 72 72 re f"));
            const auto page = openPDF({"/X Do"}, "/XObject<</X 11 0 R>>", objects)->getPage(0);
            const shared_ptr<IDOMFixedPage> content = page->getContent();
            const platform::scoped_environment budget("VEXA_WORK_BUDGET", "1000000");
            EXPECT_EQ(errorOf([&] { render(content, 2); }), doublings == most ? 0 : errTooMuchWork)
                << cell << doublings;
        }
}

TEST_F(RendererTransform, thePicturesOfAPageSpendOneBudget) {
    std::string beneath, marks = " /Half gs";
    for (int i = 0; i < 20'000; ++i)
        beneath += "0 0 72 72 re f ";
    // The squares are a point wide and 7 points apart, so they get pictures of their own, and each
    // picture has to draw the 20,000 rectangles beneath it again. If each started with a full
    // budget, ten would pass as easily as two.
    for (int count = 1; count <= 10; ++count) {
        marks += " " + std::to_string(count * 7 - 6) + " 9 1 1 re f";
        if (count == 2 || count == 10) {
            const auto page = open(beneath + marks);
            page->getContent();
            const platform::scoped_environment budget("VEXA_WORK_BUDGET", "200000000");
            EXPECT_EQ(errorOf([&] { renderer->transformPage(page); }), count == 2 ? 0 : errTooMuchWork) << count;
        }
    }
}

// Each picture shows a few of its points.
TEST_F(RendererTransform, aLongPathBeneathManyPicturesLooksTheSame) {
    std::string path = "1 1 0 rg 0 0 1 RG ", marks = " /Half gs 1 0 0 rg";
    const auto at = [](int i) {
        const double angle = i * 0.01, radius = 5 + i * 0.002;
        return std::to_string(36 + radius * std::cos(angle)) + " " + std::to_string(36 + radius * std::sin(angle));
    };
    for (int i = 0; i < 30'000; ++i) {
        // Three subpaths of 10,000 steps wind outwards, with a radius that grows from 5 to 65
        // points. Every hundredth step is a curve that runs ahead to the point 100 steps on, and
        // the line after it comes back, so curves and lines lie close to each other.
        if (i % 10'000 == 0)
            path += at(i) + " m ";
        else if (i % 100 == 0)
            path += at(i) + " " + at(i + 50) + " " + at(i + 100) + " c ";
        else
            path += at(i) + (i % 10'000 == 5'000 ? " l h " : " l ");
    }
    for (int i = 0; i < 50; ++i)
        marks += " " + std::to_string(i % 10 * 7 + 1) + " " + std::to_string(i / 10 * 14 + 1) + " 2 2 re f";
    renderer->setRestrictToAffectedAreas(true);
    // A fill depends also on parts of the path far from a picture, since they decide what is
    // inside. A stroke depends on the parts nearby. Points may thus be dropped in one case that
    // must be made up for in the other.
    for (const char* paint : {"B*", "S"}) {
        const auto page = open(path + paint + marks);
        const CPicture before = render(page->getContent(), 2);
        const platform::scoped_environment budget("VEXA_WORK_BUDGET", "200000000");
        renderer->transformPage(page);
        // The squares are 2 points wide in a grid of 7 by 14 points, so none of the fifty pictures
        // may be joined with another.
        EXPECT_TRUE(describe(page->getContent()).ends_with(std::string(50, 'R'))) << paint;
        EXPECT_EQ(render(page->getContent(), 2).countDifferences(before, 2), 0u) << paint;
    }
}

// Each picture shows a few of its marks.
TEST_F(RendererTransform, aFormBeneathManyPicturesLooksTheSame) {
    std::string beneath, marks = "/X Do /Half gs 0 1 0 rg";
    for (int i = 0; i < 10'000; ++i)
        beneath += std::to_string(i % 10 * 0.1) + " 0 .5 rg " + std::to_string(i % 100 * 0.7) + " " +
                   std::to_string(i / 100 * 0.4) + " .7 .4 re f ";
    for (int i = 0; i < 50; ++i)
        marks += " " + std::to_string(i % 10 * 7 + 1) + " " + std::to_string(i / 10 * 14 + 1) + " 2 2 re f";
    const std::string form = "/Subtype/Form/BBox[0 0 72 72]";
    for (const char* group : {"", "/Group<</S/Transparency>>"}) {
        const auto page =
            openPDF({marks}, "/XObject<</X 10 0 R>>/ExtGState<</Half<</ca .5>>>>",
                    {stream(form + "/Matrix[0 1 -1 0 72 0]/Resources<</XObject<</Y 11 0 R>>>>", "1 0 0 1 3 9 cm /Y Do"),
                     stream(form + group, beneath)})
                ->getPage(0);
        const CPicture before = render(page->getContent(), 2);
        const shared_ptr<IDOMNode> part = IDOMGroup::create(factory);
        // Asks for what shows in a single pixel in the middle of the page. The outer form turns
        // its content by a quarter and shifts it, so the area has to be taken through both
        // matrices before marks can be left out.
        copyParts(factory, *page->getContent()->firstChild(), Matrix(), {48, 48, 1, 1}, *part);
        CEDLVector<shared_ptr<IDOMNode>> copied;
        part->findNodesOfType(eNodePath, copied, true);
        EXPECT_GE(copied.size(), 1u) << group;
        // A mark is about 0.9 by 0.5 pixels large, so a handful of the 10,000 touch the pixel. The
        // limit leaves some margin around it, but would catch a copy of whole rows.
        EXPECT_LT(copied.size(), 30u) << group;
        renderer->transformPage(page);
        EXPECT_EQ(render(page->getContent(), 2).countDifferences(before, 2), 0u) << group;
    }
}

TEST_F(RendererTransform, translucentGroupsWithoutEndAreRefused) {
    shared_ptr<IDOMNode> nested = rectangle({0, 0, 9, 9}, solid(1, 0, 0, 1));
    // Each group takes in the one before it, so the square ends up 20,000 levels deep. A walk that
    // calls itself for each level would run out of stack, so the depth has to end in an error that
    // can be caught.
    for (int i = 0; i < 20'000; ++i) {
        const shared_ptr<IDOMNode> group = IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 0.5f, nullptr,
                                                                         eBlendNormal, nullptr, true, false);
        group->appendChild(nested);
        nested = group;
    }
    const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 9, 9);
    page->appendChild(nested);
    bool changed = false;
    EXPECT_EQ(errorOf([&] { renderer->transform(page, changed); }), errNode);
}

TEST_F(RendererTransform, aFormBehindManyMarksKeepsItsOpaqueOnes) {
    std::string marks;
    for (int i = 0; i < 100'000; ++i)
        marks += "0 0 1 1 re f ";
    const shared_ptr<IPage> page = open(marks + "/Plain Do");
    renderer->transformPage(page);
    // The last two marks of the long row come first. Then the form gives its green bar, one
    // picture for both overlapping squares, and its line. The form must be unpacked even behind so
    // many marks, or its bar and its line would vanish into the picture.
    EXPECT_TRUE(describe(page->getContent()).ends_with("PPPRP"));
}

TEST_F(RendererTransform, formsWithoutTextAreSearchedForItOnce) {
    shared_ptr<IDOMNode> top = rectangle({0, 0, 9, 9}, solid(1, 0, 0));
    // Each form holds the tree before it twice, as itself and as a copy, so the innermost square
    // has 2 to the power of 60 places. The search ends in reasonable time only if it remembers
    // which forms have no text.
    for (int i = 0; i < 60; ++i) {
        const shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), {0, 0, 9, 9});
        form->appendChild(top);
        form->appendChild(top->cloneNode(factory));
        top = IDOMFormInstance::create(factory, form);
    }
    // Null stands for "no text". `rebuild` relies on this and then removes the chosen node instead
    // of replacing it.
    EXPECT_FALSE(CHiddenText(factory).copyFrom(*top));
}

TEST_F(RendererTransform, filledAndStrokedLettersAreFoundOnce) {
    const auto findText = [&](const std::string& text) {
        const auto page = openPDF({"/Half gs BT /F 9 Tf 2 Tr 5 30 Td " + text + " ET"},
                                  "/ExtGState<</Half<</ca .5/CA .5>>>>/Font<</F<</Subtype/Type1/BaseFont/Helvetica>>>>")
                              ->getPage(0);
        CEDLVector<shared_ptr<IDOMNode>> runs;
        CHiddenText(factory).copyFrom(*page->getContent())->findNodesOfType(eNodeGlyphs, runs, false);
        std::u16string found;
        for (const shared_ptr<IDOMNode>& run : runs)
            found += static_cast<IDOMGlyphs&>(*run).getUnicodeString();
        return found;
    };
    // Mode 2 fills and strokes each letter, which must not double it in the text. The two spaces
    // in a row have to survive too.
    EXPECT_EQ(findText("(an  old book) Tj"), u"an  old book");
    // Equal letters count as one only where they lie on each other. These three stand at different
    // places, beside and above one another, so all of them are kept.
    EXPECT_EQ(findText("(a) Tj 9 0 Td (a) Tj 0 9 Td (a) Tj"), u"aaa");
}

TEST_F(RendererTransform, hiddenTextStandsWhereItsLettersAre) {
    const auto page =
        openPDF({"BT /F 9 Tf 5 30 Td (a) Tj ET"}, "/Font<</F<</Subtype/Type1/BaseFont/Helvetica>>>>")->getPage(0);
    const auto findRun = [](IDOMNode& content) {
        CEDLVector<shared_ptr<IDOMNode>> runs;
        content.findNodesOfType(eNodeGlyphs, runs, false);
        return runs[0];
    };
    const auto matrixOf = [](IDOMNode& run) { return static_cast<IDOMGlyphs&>(run).getRenderTransform(); };

    const shared_ptr<IDOMNode> run = findRun(*page->getContent());
    // The order of these matrices shows in the result. The inner one takes the origin to (7, 0)
    // and the outer one takes that to (64, 100). The other way round it would end at (-93, 50).
    const Matrix outer{2, 0, 0, 2, 50, 100}, inner{0, 1, -1, 0, 7, 0};
    const shared_ptr<IDOMGroup> group = IDOMGroup::create(factory, outer), within = IDOMGroup::create(factory, inner);
    within->appendChild(run->cloneNode(factory));
    group->appendChild(within);
    EXPECT_EQ(matrixOf(*findRun(*CHiddenText(factory).copyFrom(*group))), concat(concat(matrixOf(*run), inner), outer));
}

TEST_F(RendererTransform, aFormThatPlacesItselfIsAnError) {
    const shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), {0, 0, 1, 1});
    form->appendChild(IDOMFormInstance::create(factory, form));
    // The form is its own descendant, so a search that simply followed instances would never end.
    // It must be noticed while looking, before anything is drawn.
    EXPECT_EQ(errorOf([&] { renderer->needsRendering(form); }), errNode);
    form->extractChild(nullptr);
}

TEST_F(RendererTransform, aThinLineStaysOnTopOfItsNeighbourFragments) {
    renderer->setVectorFragments(true);
    // The black line reaches from 40.27 to 40.67 pixels and so lies within one column. A fragment
    // beside it that is widened to whole pixels and painted later would cover it.
    const shared_ptr<IPage> page = open("1 1 0 rg 0 0 72 72 re f 0 g 30.2 0 0.3 72 re f /Half gs 1 g 0 0 72 72 re f");
    const CPicture before = render(page->getContent());
    renderer->transformPage(page);
    EXPECT_EQ(render(page->getContent()).countDifferences(before, 2), 0u);
}

TEST_F(RendererTransform, plainColoursBecomeFragmentsAndTheRestPictures) {
    renderer->setVectorFragments(true);
    // The cases below expect fragments in spite of the 0, so it can't stand for a limit that
    // allows none.
    renderer->setMaxFragmentsPerSquareInch(0);
    renderer->setNodeCacheCount(10);
    const struct {
        std::string content;
        bool hasPicture;
    } cases[] = {
        {"/Plain Do", false},
        {"/Plain Do", false}, // from the cache
        {"/Knockout Do", false},
        {"/Isolated Do", false},
        {"/Half gs 1 0 0 rg 0 0 1 RG 6 w 9 9 24 24 re B BT /Drawn 12 Tf 42 6 Td (a) Tj /F 24 Tf (H) Tj ET", false},
        // Each letter shows through the other.
        {"/Through gs BT /F 60 Tf -42 Tc 6 6 Td (HH) Tj ET", false},
        {"q 12 0 0 12 6 6 cm BI/W 2/H 1/CS/G/BPC 8/F/AHx ID 40c0> EI Q /Half gs 1 0 0 rg 12 9 24 24 re f", true},
    };
    for (const auto& c : cases) {
        const shared_ptr<IPage> page = open(backdrop + c.content);
        const CPicture before = render(page->getContent(), 2);
        renderer->transformPage(page);
        // The transparency has to be gone, whether a case ends in fragments or in a picture.
        EXPECT_FALSE(renderer->checkForTransparency(page->getContent())) << c.content;
        // Edges may differ by a pixel, and letters that have become outlines are bolder.
        EXPECT_LT(render(page->getContent(), 2).countDifferences(before, 2), 600u) << c.content;
        // `describe` gives R for fragments too, so the brush has to tell whether a picture was
        // made.
        const bool hasPicture = containsNode(*page->getContent(), [](IDOMNode& node) {
            return has(node, "Rendered") && static_cast<IDOMPathNode&>(node).getFill()->getBrushType() == eImageBrush;
        });
        EXPECT_EQ(hasPicture, c.hasPicture) << c.content;
    }
}

TEST_F(RendererTransform, crowdedPagesAreCutIntoTilesForTheirFragments) {
    renderer->setVectorFragments(true);
    renderer->setMaxFragmentsPerSquareInch(0);
    renderer->setFragmentResolution(600);
    std::string content = backdrop + "/Half gs 0 0 1 rg ";
    // The squares are 10 points wide and 8 apart, so neighbours share strips of 2 points, and four
    // of them meet at most corners. This yields far more pieces than marks. The comparison below
    // would show a seam or a gap wherever the page is cut.
    for (int i = 0; i < 80; ++i)
        content += std::to_string(i % 9 * 8) + " " + std::to_string(i / 9 * 8) + " 10 10 re f ";
    const shared_ptr<IPage> page = open(content);
    const CPicture before = render(page->getContent());
    renderer->transformPage(page);
    EXPECT_FALSE(renderer->checkForTransparency(page->getContent()));
    EXPECT_EQ(render(page->getContent()).countDifferences(before, 2), 0u);
}

TEST_F(RendererTransform, manyPiecesOfAnImageAreDrawnTogether) {
    renderer->setVectorFragments(true);
    renderer->setMaxFragmentsPerSquareInch(0);
    std::string content = "q 72 0 0 72 0 0 cm BI/W 2/H 1/CS/G/BPC 8/F/AHx ID 40c0> EI Q /Half gs 0 0 1 rg ";
    constexpr int columns = 15;
    // The 225 squares are 4.5 points wide and 3 apart, so they overlap by 1.5 and break the image
    // beneath them into hundreds of pieces. Fewer than ten paths may come out, so pieces can't
    // each have a path with the image.
    for (int i = 0; i < columns * columns; ++i)
        content += std::to_string(i % columns * 3) + " " + std::to_string(i / columns * 3) + " 4.5 4.5 re f ";
    const shared_ptr<IPage> page = open(content);
    const CPicture before = render(page->getContent());
    renderer->transformPage(page);
    EXPECT_FALSE(renderer->checkForTransparency(page->getContent()));
    EXPECT_EQ(render(page->getContent()).countDifferences(before, 2), 0u);
    CEDLVector<shared_ptr<IDOMNode>> marks;
    page->getContent()->findNodesOfType(eNodePath, marks, false);
    EXPECT_LT(marks.size(), 10u);
}

TEST_F(RendererTransform, pagesThatBlendInAnotherSpaceAreFlattened) {
    // Flattening is not switched on by itself. `getSettingsFor` turns it on when the page group's
    // RGB isn't equivalent to the target, so the square becomes a picture for CMYK and stays a
    // path for RGB.
    for (const bool mismatch : {false, true}) {
        const shared_ptr<IRendererTransform> own = IRendererTransform::create(root);
        own->setFlattenOnBlendSpaceMismatch(true);
        own->setTargetToDefaultCMYK();
        if (!mismatch)
            own->setTargetColorSpace(IDOMColorSpaceDeviceRGB::create(factory));
        const shared_ptr<IPage> page = openPDF({"/Half gs 1 0 0 rg 6 6 30 30 re f"}, "/ExtGState<</Half<</ca 0.5>>>>",
                                               {}, "/Group<</S/Transparency/CS/DeviceRGB>>")
                                           ->getPage(0);
        own->transformPage(page);
        EXPECT_EQ(describe(page->getContent()), mismatch ? "R" : "P");
    }
}

TEST_F(RendererTransform, opaquePartsOfAPageGoThroughItsBlendingSpaceToo) {
    // The green lies far from the translucent square and would stay a plain mark. This setting has
    // it rendered nevertheless, in a picture that holds nothing translucent.
    renderer->setAlwaysRenderBrushType(eShadingPatternType2Brush, true);
    const auto page = openPDF({"/Half gs 0 0 6 6 re f q 36 36 36 36 re W n /Green sh Q"},
                              "/ExtGState<</Half<</ca 0.5>>>>/Shading<</Green<</ShadingType 2/ColorSpace/DeviceRGB"
                              "/Coords[0 0 72 0]/Function<</FunctionType 2/Domain[0 1]/N 1/C0[0 1 0]/C1[0 1 0]>>>>>>",
                              {}, "/Group<</S/Transparency/CS/DeviceCMYK>>")
                          ->getPage(0);
    const std::vector<int> before = render(page->getContent()).at(72, 24);
    // The page blends in CMYK, where pure RGB green can't be reached, so some red comes in.
    // Without this check the comparison below could also pass if both drawings ignored the
    // blending space.
    EXPECT_GT(before[0], 50) << "the inks' green";
    renderer->transformPage(page);
    const std::vector<int> after = render(page->getContent()).at(72, 24);
    for (size_t i = 0; i < 3; ++i)
        EXPECT_NEAR(after[i], before[i], 2);
}

TEST_F(RendererTransform, aFragmentOverAnImageKeepsItsSamples) {
    renderer->setVectorFragments(true);
    renderer->setImageBrushCacheSize(1);
    renderer->setFormCacheCount(10);
    const auto contentAt = [](const char* place) {
        return "q 1 0 0 1 " + std::string(place) +
               " cm q 12 12 -12 12 18 6 cm BI/W 2/H 1/CS/G/BPC 8/F/AHx ID 40c0> EI Q "
               "/Half gs 1 0 0 rg 0 0 40 40 re f Q";
    };
    shared_ptr<IDOMImage> pictures[2];
    for (int i = 0; i < 2; ++i) {
        // The content is the same but shifted, so the second round finds the cached picture only
        // if its key leaves out the place on the page.
        const shared_ptr<IPage> page = open(contentAt(i ? "20 10" : "0 0"));
        const CPicture before = render(page->getContent(), 2);
        renderer->transformPage(page);
        EXPECT_LT(render(page->getContent(), 2).countDifferences(before, 2), 200u);
        pictures[i] = findPicture(page);
        ASSERT_TRUE(pictures[i]);
    }
    // The image is 2 samples wide and turned by 45 degrees. A width of 2 shows that the fragment
    // recolours the samples and keeps their matrix instead of drawing the turned image anew.
    EXPECT_EQ(pictures[0]->getImageFrame(factory)->getWidth(), 2u);
    EXPECT_EQ(pictures[0], pictures[1]) << "The place on the page makes no difference.";

    renderer->setKeepFragmentBrushMatrix(false);
    const shared_ptr<IPage> page = open(contentAt("0 0"));
    renderer->transformPage(page);
    // Without the matrix the turned image has to be drawn upright. It spans 24 points, which is 64
    // pixels at 192 dpi.
    EXPECT_GT(findPicture(page)->getImageFrame(factory)->getWidth(), 40u);
}

TEST_F(RendererTransform, theResolutionMayDifferDownThePage) {
    renderer->setSecondResolution(48);
    const shared_ptr<IPage> page = open("/Half gs 1 0 0 rg 0 12 36 36 re f 0 0 1 rg 36 12 12 36 re f");
    const CPicture before = render(page->getContent());
    renderer->transformPage(page);
    const shared_ptr<IImageFrame> frame = findPicture(page)->getImageFrame(factory);
    // The two shapes touch and form a picture of 48 by 36 points: 128 pixels across at 192 dpi and
    // 24 down at 48 dpi. The formula gives 4 × 24 × 48 / 36 = 128. One row more or less shifts it
    // by 5.33, which the margin of 6 allows.
    EXPECT_NEAR(frame->getWidth(), 4.0 * frame->getHeight() * 48 / 36, 6);
    EXPECT_LT(render(page->getContent()).countDifferences(before, 2), 200u);
}
