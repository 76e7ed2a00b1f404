// What the markup of a page becomes in the page model, and what is refused.
#include "drunvexa/xpsin/xpstest.h"

#include "common/libcmm/testprofiles.h"
#include "common/support/xmlattributes.h"
#include "controller/losses.h"
#include "dom/paint/dombrush.h"
#include "dom/nodes/domcanvas.h"
#include "dom/geometry/domgeometry.h"
#include "dom/documents/dommetadata.h"
#include "dom/nodes/dompath.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using XPSMarkup = XPSTest;

// The owner must be the element that the result is put into, and the result must come before that
// element's other content. The default suits markup that stands directly in the page.
CEDLString resources(const CEDLString& content, const CEDLString& owner = "FixedPage") {
    return "<" + owner + ".Resources><ResourceDictionary>" + content + "</ResourceDictionary></" + owner +
           ".Resources>";
}

// The brush may also be empty or several brushes, which is how the table below tests the number of
// sub-elements.
CEDLString filled(const CEDLString& brush) { return "<Path><Path.Fill>" + brush + "</Path.Fill></Path>"; }

// The boxes and units are fixed so that a brush lacks nothing but what a test leaves out. An empty
// visual drops the whole VisualBrush.Visual element, not just its content.
CEDLString visualBrush(const CEDLString& attributes, const CEDLString& visual = "") {
    return "<VisualBrush Viewbox='0,0,1,1' Viewport='0,0,1,1' ViewboxUnits='Absolute' ViewportUnits='Absolute' " +
           attributes + ">" + (visual.empty() ? "" : "<VisualBrush.Visual>" + visual + "</VisualBrush.Visual>") +
           "</VisualBrush>";
}

// Brushes whose visuals each use the one before so many times.
CEDLString visualChain(int length, int uses) {
    // The chain ends in a plain colour, so it has length + 1 entries. Each brush refers to the key
    // just before its own, which is already defined at that point.
    CEDLString chain = "<SolidColorBrush x:Key='0' Color='#000000'/>";
    for (int i = 1; i <= length; ++i) {
        CEDLString paths;
        for (int use = 0; use < uses; ++use)
            paths += "<Path Fill='{StaticResource " + std::to_string(i - 1) + "}'/>";
        // The markup grows with length times uses, but the drawing grows with uses to the power of
        // length: 40 brushes with 2 uses each are 80 paths in the markup and 2^40 uses of the
        // colour when expanded.
        chain += visualBrush("x:Key='" + std::to_string(i) + "'", "<Canvas>" + paths + "</Canvas>");
    }
    return resources(chain);
}

// The cast is unchecked, so the node must be a path.
Rect boundsOf(IDOMNode* path) { return static_cast<IDOMPathNode*>(path)->getGeometry()->getBounds(true); }

} // namespace

TEST(XMLAttributes, numbersAreDecimalAndFinite) {
    // A missing value stands for a refused text. Reading stops at the first character that doesn't
    // fit, so "1E" gives 1 and "0x10" gives 0. A number that is finite but very large is cut to
    // 1e38, while one too large for a double, such as "1e999", is refused.
    const struct {
        const char* text;
        std::optional<double> value;
    } cases[] = {{"  -1.5e+2", -150}, {".5", 0.5},     {"1.", 1},     {"1E", 1},   {"+-3", -3},
                 {"0.1", 0.1},        {"1e300", 1e38}, {"1e-999", 0}, {"0x10", 0}, {"1e999", {}},
                 {"inf", {}},         {"nan", {}},     {"- 3", {}}};
    for (const auto& [text, expected] : cases) {
        double value = 0;
        // The result of attr_double decides, not the value: "0x10" must give a 0 that was read,
        // which differs from nothing.
        EXPECT_EQ(attr_double(text, value) ? std::optional(value) : std::nullopt, expected) << text;
    }
}

TEST_F(XPSMarkup, whatBreaksTheRulesIsAnErrorOfItsOwnKind) {
    const CEDLString solid = "<SolidColorBrush Color='#000000'/>";
    // The element is left open, so that each row can close it with no list of stops or with an
    // empty one.
    const CEDLString gradient = "<LinearGradientBrush MappingMode='Absolute' StartPoint='0,0' EndPoint='1,0'>";
    // Each row breaks one rule, and the error 0 stands for content that is accepted. The chains of
    // 64 and 65 brushes mark the two sides of the limit on nesting.
    const struct {
        CEDLString content;
        int32_t error;
    } cases[] = {
        {"<Path Opacity='1.5'/>", errInvalidAttribute},
        {"<Path StrokeLineJoin='round'/>", errInvalidAttribute},
        {"<Path StrokeDashArray='1 2 3'/>", errInvalidAttribute},
        {"<Path Colour='1'/>", errInvalidAttribute},
        {"<Path Fill='#FFF'/>", errColorSpecification},
        {"<Path Fill='{StaticResource none}'/>", errColorSpecification},
        {"<Path x:Key='a'/>", errMisplacedKey},
        {"<Path><Path/></Path>", errInvalidElement},
        {"<u:Path/>", errNamespace},
        {"<Path>", errXMLParser},
        {"<Glyphs OriginX='0' OriginY='0' FontRenderingEmSize='1'/>", errMissingAttribute},
        {"<Glyphs OriginX='0' OriginY='0' FontRenderingEmSize='1' FontUri='../../../etc/a.otf'/>", errMissingResource},
        {"<Path Fill='#000000'><Path.Fill>" + solid + "</Path.Fill></Path>", errPropertySetTwice},
        {"<Canvas><Path/><Canvas.Resources/></Canvas>", errBrokenSequence},
        {"<Canvas><Canvas.Resources/><Canvas.Resources/></Canvas>", errRepeatedElement},
        {"<Canvas><Canvas.RenderTransform/></Canvas>", errMissingElement},
        {"<Path><Path.Data><PathGeometry Figures='F1 M0,0'/></Path.Data></Path>", errAbbreviatedPath},
        {filled(""), errMissingSubElement},
        {filled(solid + solid), errSeveralSubElements},
        {filled(gradient + "</LinearGradientBrush>"), errMissingElement},
        {filled(gradient + "<LinearGradientBrush.GradientStops/></LinearGradientBrush>"), errTooFewElements},
        {resources("<Path/>"), errMissingKey},
        {resources("<Path x:Key='a'/><Path x:Key='a'/>"), errDuplicateKey},
        {"<mc:AlternateContent><mc:Fallback/><mc:Choice Requires='k'/></mc:AlternateContent>", errFallbackBeforeChoice},
        {"<mc:AlternateContent><mc:Choice Requires='no'/></mc:AlternateContent>", errPrefixUndefined},
        {"<Path><mc:AlternateContent><mc:Choice Requires='k'><Path/></mc:Choice></mc:AlternateContent></Path>",
         errInvalidElement},
        {resources(visualBrush("x:Key='me'", "<Path Fill='{StaticResource me}'/>")), errColorSpecification},
        {visualChain(64, 1), 0},
        {visualChain(65, 1), errGeneral},
        {visualChain(40, 2), 0}, // Such a page is read quickly. Whoever draws it has a limit.
    };
    // The page is only read here, not drawn, which is why the chain with two uses per brush can
    // pass. The message is cut because the chains are long.
    for (const auto& [content, error] : cases)
        EXPECT_EQ(errorOf([&] { firstPage(TestPackage::ofPage(content)); }), error) << content.substr(0, 200);
}

// Faults in the value of one element are reported as losses while the scope lives. The test before
// opens no such scope and expects errors.
TEST_F(XPSMarkup, aFaultyElementIsLeftOutAndTold) {
    CLossReport losses;
    const CLossScope scope(&losses);
    // Five of the six elements are to go: a path that starts without a move, one with an infinite
    // coordinate, a canvas whose clip is missing, together with the path in it, and two Glyphs
    // with faulty Indices. The last path has a bad dash pattern and an unknown colour, which cost
    // only the dashes and the colour.
    const auto page = firstPage(TestPackage::ofPage("<Path Data='L 1,1'/><Path Data='M 0,0 L inf,1'/>"
                                                    "<Canvas Clip='{StaticResource none}'><Path/></Canvas>"
                                                    "<Glyphs OriginX='0' OriginY='0' FontRenderingEmSize='9' "
                                                    "FontUri='/a.ttf' UnicodeString='a' Indices='1;,50'/>"
                                                    "<Glyphs OriginX='0' OriginY='0' FontRenderingEmSize='9' "
                                                    "FontUri='/a.ttf' UnicodeString='a' Indices='(0)1'/>"
                                                    "<Path Data='m 1,2 h 3 v 4' Fill='Red' StrokeDashArray='-3 1'/>"));
    ASSERT_EQ(page->firstChild(), page->lastChild());
    // The path starts at 1,2 and goes 3 to the right and 4 down, so its bounds show that the right
    // element was kept.
    EXPECT_EQ(boundsOf(page->firstChild()), (Rect{1, 2, 3, 4}));
    EXPECT_EQ(losses.describe(), (std::vector<std::string>{"5 elements are faulty and were left out",
                                                           "1 dash pattern is faulty and was ignored",
                                                           "1 colour is unknown and was drawn black (Red)"}));
}

TEST_F(XPSMarkup, aDamagedFontCostsOnlyItsText) {
    CLossReport losses;
    const CLossScope scope(&losses);
    TestPackage package = TestPackage::ofPage(
        "<Canvas Opacity='0.5'><Glyphs OriginX='0' OriginY='0' FontRenderingEmSize='9' FontUri='/a.otf' "
        "UnicodeString='a' Fill='#000000'/><Path Data='M0,0 H40 V40 H0 Z' Fill='#000000'/></Canvas>");
    package.parts["/a.otf"] = "no font";
    // Drawing must come before the report is read, since the loss arises in drawing. Black at half
    // opacity on white gives 127, or 7f, in each channel, so the canvas kept its opacity although
    // its text failed.
    EXPECT_EQ(draw(firstPage(package)).at(20, 20), 0x7f7f7fu);
    EXPECT_EQ(losses.describe(),
              std::vector<std::string>{"Something could not be drawn as it should be (text without a usable font)"});
}

TEST_F(XPSMarkup, aProfileWithoutColoursOfItsOwnIsIgnored) {
    CEDLString link;
    IInputStream::readAllToString(createInvertingLink(root.get())->getStream(), link);
    // The first bytes are no profile at all. The second are a real one, but a link that leads from
    // one set of colorants to another and so can't tell what a colour looks like. Both must end
    // alike.
    for (const CEDLString& bytes : {CEDLString("no profile"), link}) {
        // The report is made anew in each round, or the second would count two profiles.
        CLossReport losses;
        const CLossScope scope(&losses);
        TestPackage package =
            TestPackage::ofPage("<Path Data='M0,0 H40 V40 H0 Z' Fill='ContextColor /a.icc 1,1,0,0'/>");
        package.parts["/a.icc"] = bytes;
        // The first of the four numbers is the opacity. Without a usable profile the other three,
        // 1,0,0, are taken as red, green and blue.
        EXPECT_EQ(draw(firstPage(package)).at(20, 20), 0xff0000u);
        EXPECT_EQ(losses.describe(), std::vector<std::string>{"1 colour profile is damaged and was ignored (/a.icc)"});
    }
}

TEST_F(XPSMarkup, damageInTheArchiveCostsOnlyThePartThatItHits) {
    CLossReport losses;
    const CLossScope scope(&losses);
    TestPackage package = TestPackage::ofPage("<Path Data='M0,0 H40 V40 H0 Z' Fill='ContextColor /a.icc 1,1,0,0'/>");
    package.parts["/a.icc"] = "no profile, but some text";
    package.relate("/1/1.fpage", package.flavour.printTicket->text, "/a.ticket");
    // The package is packed first, because the damage is done to the bytes of the finished
    // archive.
    CEDLString file = pack(package);
    // Names in a ZIP archive have no leading slash. The first match is the entry's own header, as
    // the central directory comes last. Six bytes replace six, so the offsets in that directory
    // still hold.
    for (const CEDLString name : {"a.icc", "1/_rels/1.fpage.rels"})
        file.replace(file.find(name) + name.size() + 9, 6, 6, '\xff'); // within the compressed data
    const auto assembly = input()->open(shared_ptr<IInputStream>(memory(file)));
    EXPECT_EQ(draw(assembly->getDocument(0)->getPage(0)->getContent()).at(20, 20), 0xff0000u);
    // The profile is told twice, as a damaged entry of the archive and as a profile that can't be
    // used. The damaged list of relations doesn't keep the page from being drawn.
    EXPECT_EQ(
        losses.describe(),
        (std::vector<std::string>{"1 font, image or profile is damaged and was used as far as it can be read (/a.icc)",
                                  "1 colour profile is damaged and was ignored (/a.icc)",
                                  "1 list of related parts is damaged and was read in part (/1/_rels/1.fpage.rels)"}));
}

TEST_F(XPSMarkup, aGeometryNamesItsFillRule) {
    // Both squares run the same way round, so the point 20,20 is enclosed twice. Two is even,
    // which makes it a hole under EvenOdd, and it isn't zero, which fills it under NonZero.
    // Without the attribute EvenOdd holds.
    for (const auto& [attribute, inside] :
         {std::pair{"", 0xffffffu}, {"FillRule='EvenOdd'", 0xffffffu}, {"FillRule='NonZero'", 0u}}) {
        const auto page =
            firstPage(TestPackage::ofPage(CEDLString("<Path Fill='#000000'><Path.Data><PathGeometry ") + attribute +
                                          " Figures='M0,0 H40 V40 H0 Z M10,10 H30 V30 H10 Z'/></Path.Data></Path>"));
        EXPECT_EQ(draw(page).at(20, 20), inside) << attribute;
    }
}

TEST_F(XPSMarkup, theInnermostResourceOfAKeyCounts) {
    // The factor stretches a shape of width 1, so the width of the result tells which dictionary
    // it came from.
    const auto square = [](const char* size) {
        return CEDLString("<PathGeometry x:Key='g' Figures='M0,0 H1 V1 Z' Transform='") + size + " 0 0 1 0 0'/>";
    };
    // The blank after the key is deliberate: it must not count as part of the key.
    const CEDLString user = "<Path Data='{StaticResource g }'/>";
    // The page refers to the dictionary with a plain blank and a small letter, while the part's
    // name has an escape and a capital. They must be found to be the same part.
    TestPackage package = TestPackage::ofPage(
        "<FixedPage.Resources><ResourceDictionary Source='../shared one.dict'/></FixedPage.Resources><Canvas>" +
        resources(square("3"), "Canvas") + user + "</Canvas>" + user);
    package.parts["/Shared%20one.dict"] =
        "<ResourceDictionary" + package.namespaces() + ">" + square("2") + "</ResourceDictionary>";
    const auto page = firstPage(package);
    // The path within the canvas gets the canvas's own entry of width 3, the one after it the
    // page's entry of width 2.
    EXPECT_EQ(boundsOf(page->firstChild()->firstChild()).width, 3);
    EXPECT_EQ(boundsOf(page->lastChild()).width, 2);

    package.parts["/Shared%20one.dict"] =
        "<ResourceDictionary" + package.namespaces() + "><Canvas x:Key='c'><Canvas.Resources>" +
        "<ResourceDictionary Source='shared%20one.dict'/></Canvas.Resources></Canvas></ResourceDictionary>";
    // A dictionary in a part of its own may not draw on another such part, not even deep within a
    // canvas. Here it names itself, so following the reference would never end.
    EXPECT_EQ(errorOf([&] { firstPage(package); }), errRemoteDictionary);
}

TEST_F(XPSMarkup, theChosenAlternativeStandsInItsPlace) {
    // The prefix u is ignorable but not understood, so the choice that requires "k u" is passed
    // over and the fallback taken. Within it the choice that requires only k wins.
    const auto page = firstPage(TestPackage::ofPage(R"(
        <Path mc:Ignorable='u' mc:PreserveAttributes='u:kept' u:kept='1' u:dropped='2' Data='M0,0 H40 V40 H0 Z'>
          <u:note/>
          <mc:AlternateContent>
            <mc:Choice Requires='k u'><Path.Fill><SolidColorBrush Color='#FF0000'/></Path.Fill></mc:Choice>
            <mc:Fallback><Path.Fill><mc:AlternateContent>
              <mc:Choice Requires='k'><SolidColorBrush Color='#00FF00'/></mc:Choice>
              <mc:Fallback><SolidColorBrush Color='#0000FF'/></mc:Fallback>
            </mc:AlternateContent></Path.Fill></mc:Fallback>
          </mc:AlternateContent>
        </Path>)"));
    // Each branch has its own colour: red would mean the outer choice, blue the inner fallback.
    EXPECT_EQ(draw(page).at(20, 20), 0x00ff00u);
    PValue kept;
    ASSERT_TRUE(page->firstChild()->getProperty("ExtAttributes", kept));
    // Only u:kept is listed in PreserveAttributes, so u:dropped must be gone.
    EXPECT_EQ(dynamicCast<IDOMExtAttrContainer>(kept.getObject())->getCount(), 1u);
}

TEST_F(XPSMarkup, aPageHasItsBoxes) {
    TestPackage package = TestPackage::ofPage("");
    // Each call replaces the markup of the only page, which measures 100 by 200, and opens the
    // package again.
    const auto pageWith = [&](const CEDLString& attributes, const CEDLString& content = "") {
        package.parts["/1/1.fpage"] = package.page(content, "Width='100' Height='200' " + attributes);
        return open(package)->getDocument(0)->getPage(0);
    };
    // The content box ends at 10 + 90.00005, a trifle beyond the width of 100, which is to be
    // tolerated as rounding.
    const auto page = pageWith("ContentBox='10,10,90.00005,20' BleedBox='-10,-10,120,220'");
    // The media box is in points: 200 units of 1/96 inch are 150 points. The other boxes keep the
    // units of the markup.
    EXPECT_EQ(page->getMediaBox().top, 150);
    EXPECT_EQ(page->getBleedBox(), (Rect{-10, -10, 120, 220}));
    EXPECT_EQ(page->getContentBox().x, 10);
    // In turn, the box is empty, ends at 10 + 91 = 101 beyond the page, or ends at -10 + 105 = 95
    // and so doesn't cover the page.
    for (const char* wrong : {"ContentBox='100,0,0,0'", "ContentBox='10,0,91,1'", "BleedBox='-10,0,105,200'"})
        EXPECT_EQ(errorOf([&] { pageWith(wrong)->getWidth(); }), errInvalidAttribute) << wrong;

    const CEDLString crop = CEDLString("xmlns:v='") + xpsnamespace::extensions +
                            "' mc:Ignorable='v' mc:PreserveAttributes='v:*' v:CropBox='1,2,3,4'";
    // The clip is the same rectangle as the crop box, from 1,2 with width 3 and height 4. The
    // canvas then adds nothing, and its path stands directly in the page.
    const auto cropped = pageWith(crop, "<Canvas Clip='M1,2 h3 v4 h-3 Z'><Path/></Canvas>")->getContent();
    EXPECT_EQ(cropped->getCropBox(), (Rect{1, 2, 3, 4}));
    EXPECT_EQ(cropped->firstChild()->getNodeType(), eNodePath);
    // With an opacity the canvas has an effect of its own and must stay, though its clip is still
    // the crop box.
    const auto faded = pageWith(crop, "<Canvas Clip='M1,2 h3 v4 h-3 Z' Opacity='0.5'><Path/></Canvas>")->getContent();
    EXPECT_EQ(faded->firstChild()->getNodeType(), eNodeCanvas);
}

TEST_F(XPSMarkup, canvasesNestWithoutLimit) {
    // At this depth, code that calls itself for each level while reading, drawing or freeing the
    // page would risk using up the stack.
    CEDLString opening, closing;
    for (int i = 0; i < 100'000; ++i) {
        opening += "<Canvas>";
        closing += "</Canvas>";
    }
    const auto page =
        firstPage(TestPackage::ofPage(opening + "<Path Data='M0,0 H9 V9 H0' Fill='#80000000'/>" + closing));
    // The fill has the opacity 80, which is 128 of 255, so white becomes 255 - 128 = 127, or 7f.
    // The canvases around it must not change that.
    EXPECT_EQ(draw(page).at(5, 5), 0x7f7f7fu);
}

} // namespace DrunVexa
