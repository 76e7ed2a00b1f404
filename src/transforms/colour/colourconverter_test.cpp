/*
 * Tests the colour converter on small PDF pages and on nodes made by hand, by looking at the
 * colours that are left and by comparing pictures from before and after. The fixture holds one
 * converter that aims at DeviceCMYK. GoogleTest makes a new fixture for each test, but within a
 * test the converter keeps its settings from one case to the next. Conversion changes pages and
 * nodes in place, so pictures, hashes and copies have to be taken first, and a case that needs the
 * old colours opens its page anew.
 */
#include "transforms/colour/colourconverter.h"
#include "transforms/colour/complexcoloursimplifier.h"
#include "transforms/framework/customtransform.h"
#include "transforms/scanners/spotinks.h"
#include "transforms/transformtest.h"

#include "common/libcmm/colormanager.h"
#include "controller/streams/edlstream.h"
#include "controller/values/edlbuffer.h"
#include "dom/domclassid.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/domroots.h"
#include "dom/nodes/domsearch.h"
#include "dom/resources/domiccprofile.h"

#include <set>

using namespace DIZ;
using namespace DrunVexa;

namespace {

using Kinds = std::set<eColorSpaceType>;

class ColorConverter : public TransformTest {
protected:
    // Both members are declared further down, but they are built before this body runs.
    ColorConverter() { converter->setTargetColorSpace(cmyk); }

    // Finds the spaces of all that is painted with. Masks and the spaces that groups blend in don't count.
    Kinds findKinds(const shared_ptr<IPage>& page) {
        // A transform that changes nothing. Its overrides return what they were given and only
        // take notes on the way.
        struct CSpy : ICustomTransform::IImplementation {
            shared_ptr<IDOMColorSpace> transformColorSpace(IImplementation*, Ref<IDOMColorSpace> space,
                                                           const State& state) override {
                // The use of the brush sorts out masks and the spaces of groups. The marks of an
                // uncoloured pattern are painted in the pattern's colour, so their own spaces
                // would mislead.
                if (!state.uncoloredPattern && (state.brushUse == eBrushUseFill || state.brushUse == eBrushUseStroke))
                    kinds.insert(space->getColorSpaceType());
                return space;
            }
            Brush transformMaskedBrush(IImplementation* generic, Ref<IDOMMaskedBrush> brush,
                                       const State& state) override {
                // The sub-brush is visited with the use of the whole brush, so that it counts as
                // fill or stroke. The mask beside it isn't visited.
                generic->transformBrush(nullptr, brush->getSubBrush(), state.brushUse, state);
                return brush;
            }
            // Returned without a visit, so the colours inside the mask aren't found.
            Brush transformSoftMaskBrush(IImplementation*, Ref<IDOMSoftMaskBrush> brush, const State&) override {
                return brush;
            }
            Kinds kinds;
        } spy;
        // The transform gets a bare pointer to the spy. It is a temporary and gone by the end of
        // this statement, before the spy is.
        ICustomTransform::create(root, &spy)->transformPage(page);
        return spy.kinds;
    }

    // Stripes: a spot colour, two spots in one colour, an Indexed spot image, a shading and a mesh of a spot.
    shared_ptr<IPage> openSpotPage() {
        const std::string gold =
            "[/Separation/Gold/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 0.2 1 0]>>]";
        // The stripes stand on a strip of half black, 6 points high, which shows whether they
        // knock out what is beneath. The function of Two gives teal, 0.2 gold, gold and 0 for cyan
        // to black, in accord with Gold's own 0 0.2 1 0 at full tint. The palette holds the tints
        // 80 and ff, about a half and 1. The mesh is a triangle with the corners (48, 0), (72, 0)
        // and (48, 72), as its Decode array takes bytes for points, so a part of its stripe stays
        // empty.
        return openPDF(
                   {"0 0 0 0.5 k 0 0 72 6 re f /Gold cs 1 scn 0 0 12 72 re f /Two cs 1 1 scn 12 0 12 72 re f "
                    "q 12 0 0 72 24 0 cm /I Do Q q 36 0 12 72 re W n /Axial sh Q /Mesh sh"},
                   "/ColorSpace<</Gold " + gold +
                       "/Two[/DeviceN[/Gold/Teal]/DeviceCMYK 10 0 R]>>/XObject<</I 11 0 R>>"
                       "/Shading<</Mesh 12 0 R/Axial<</ShadingType 2/ColorSpace " +
                       gold + "/Coords[0 0 0 72]/Function<</FunctionType 2/Domain[0 1]/N 1>>>>>>",
                   {stream("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1 0 1]", "{exch dup 0.2 mul exch 0}"),
                    stream("/Subtype/Image/Width 1/Height 2/BitsPerComponent 8/Filter/ASCIIHexDecode"
                           "/ColorSpace[/Indexed " +
                               gold + " 1<80ff>]",
                           "00 01>"),
                    stream("/ShadingType 4/BitsPerCoordinate 8/BitsPerComponent 8/BitsPerFlag 8/Filter/ASCIIHexDecode"
                           "/Decode[0 255 0 255 0 1]/ColorSpace " +
                               gold,
                           "003000ff 004800ff 00304840>")})
            ->getPage(0);
    }
    std::string getInks(const shared_ptr<IPage>& page) {
        std::string names;
        // Each name has a space behind it, so two inks read "Gold Teal " and a page without spots
        // gives an empty string.
        for (const auto& ink : findSpotInks(factory, page->getContent(), cmyk))
            names += ink.name + " ";
        return names;
    }
    // Converts the mark in place, then returns the values of the first fill in it, which must be a
    // solid colour. A page or a group will do as well, since the search goes down to the first
    // path or run of glyphs that has a fill. Values are rounded to three decimals, so that they
    // can be compared with plain numbers.
    std::vector<float> convertFill(const shared_ptr<IDOMNode>& mark) {
        bool changed = false;
        converter->transform(mark, changed);
        shared_ptr<IDOMBrush> fill;
        containsNode(*mark, [&](IDOMNode& node) {
            if (auto* path = dynamic_cast<IDOMPathNode*>(&node))
                fill = path->getFill();
            else if (auto* run = dynamic_cast<IDOMGlyphs*>(&node))
                fill = run->getFill();
            return bool(fill);
        });
        const shared_ptr<IDOMColor> color = dynamicCast<IDOMSolidColorBrush>(fill)->getColor();
        std::vector<float> values;
        for (uint32_t i = 0; i < color->getColorSpace()->getNumComponents(); ++i)
            values.push_back(std::round(color->getComponentValue(i) * 1000) / 1000);
        return values;
    }

    const shared_ptr<IDOMColorSpace> cmyk = IDOMColorSpaceDeviceCMYK::create(factory);
    const shared_ptr<IColorConverterTransform> converter = IColorConverterTransform::create(root);
};

} // namespace

// The number of components tells where a colour went. DeviceRGB keeps its 3, while sRGB, which
// isn't a device space, goes to the target and gets 4.
TEST_F(ColorConverter, deviceColoursAreLeftAloneOnRequest) {
    const auto componentsOf = [&](const shared_ptr<IDOMColorSpace>& space) {
        const float values[] = {0.5F, 0.5F, 0.5F};
        return convertFill(rectangle({0, 0, 9, 9}, IDOMSolidColorBrush::createFromValues(factory, space, 1, values)))
            .size();
    };
    converter->setLeaveDeviceColor(true);
    EXPECT_EQ(componentsOf(IDOMColorSpaceDeviceRGB::create(factory)), 3u);
    EXPECT_EQ(componentsOf(IDOMColorSpacesRGB::create(factory)), 4u);
    // Then the target follows the number of components.
    converter->setDeviceTargetByComponents(true);
    // Now sRGB stays with three components and becomes DeviceRGB, while a gray with one component
    // goes to DeviceCMYK.
    EXPECT_EQ(componentsOf(IDOMColorSpacesRGB::create(factory)), 3u);
    EXPECT_EQ(componentsOf(IDOMColorSpacesGray::create(factory)), 4u);
    // The number of components decides even against the target: with DeviceRGB set, gray still
    // goes to DeviceCMYK.
    converter->setTargetColorSpace(IDOMColorSpaceDeviceRGB::create(factory));
    EXPECT_EQ(converter->transformColorSpace(IDOMColorSpacesGray::create(factory))->getColorSpaceType(),
              eColorSpaceDeviceCMYK);
}

// The mark asks for absolute colorimetric conversion, which reproduces the tint of a white,
// whereas a relative one maps white to bare paper. So the inks of a converted white tell which
// intent was used.
TEST_F(ColorConverter, theIntentOfANodeYieldsToThatOfTheCaller) {
    const auto white = [&] {
        const auto mark = rectangle(
            {0, 0, 9, 9},
            IDOMSolidColorBrush::create(
                factory, IDOMColor::createThreeComponent(factory, IDOMColorSpacesRGB::create(factory), 1, 1, 1, 1)));
        mark->setRenderingIntent(eIntentAbsoluteColorimetric);
        return convertFill(mark);
    };
    const std::vector<float> paper{0, 0, 0, 0};
    converter->setTargetDefaultCMYK();
    EXPECT_NE(white(), paper) << "the colour of the screen's white is printed";
    // Without the intent of the node, that of the colour's space applies, and white becomes bare
    // paper.
    converter->setUseNodeRenderingIntent(false);
    EXPECT_EQ(white(), paper);
    converter->setUseNodeRenderingIntent(true);
    // The node's intent is in use again, but the one set here goes before it.
    converter->setRenderingIntent(eIntentRelativeColorimetric);
    EXPECT_EQ(white(), paper);
}

// The converter has to give the appearance a converted form without touching the one it was made
// from. The new form is therefore asked for through the appearance, while the old one is still
// held by the local variable.
TEST_F(ColorConverter, theAppearanceOfAnAnnotationIsConvertedWithItsPage) {
    IDOMAnnotationAppearance::Data data;
    const shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), {0, 0, 9, 9});
    form->appendChild(rectangle({0, 0, 9, 9}, solid(1, 0, 0)));
    data.form = form;
    // Any number that can be recognized again will do. It shows that the rest of the record
    // survives the change of its form.
    data.objectNumber = 7;
    const auto appearance =
        createFromRecord<IDOMAnnotationAppearance>(factory, classid::CDOMAnnotationAppearance, data);
    bool changed = false;
    converter->transform(appearance, changed);
    EXPECT_TRUE(changed);
    EXPECT_EQ(appearance->getObjectNumber(), 7);
    const auto spaceOf = [](IDOMForm& drawn) {
        const auto path = dynamicCast<IDOMPathNode>(drawn.getFirstChild());
        return dynamicCast<IDOMSolidColorBrush>(path->getFill())->getColor()->getColorSpace()->getColorSpaceType();
    };
    EXPECT_EQ(spaceOf(*appearance->getForm()), eColorSpaceDeviceCMYK);
    EXPECT_EQ(spaceOf(*form), eColorSpaceDeviceRGB) << "others may show the form, too";
}

TEST_F(ColorConverter, everythingEndsInTheTargetAndPrintsTheSame) {
    const shared_ptr<IDocument> document = openVariedPDF();
    // Taken before the conversion, to show that converting one page of a document leaves another
    // one as it was.
    const uint64_t otherPage = hashOf(document->getPage(1)->getContent());
    const CPicture before = render(document->getPage(0)->getContent(), 1, cmyk);
    // findKinds() doesn't look into masks, so what stays unconverted in them doesn't upset the
    // check below.
    converter->setConvertSoftMasks(false);
    converter->transformPage(document->getPage(0));
    EXPECT_EQ(findKinds(document->getPage(0)).count(eColorSpaceDeviceRGB), 0u);
    EXPECT_LT(render(document->getPage(0)->getContent(), 1, cmyk).countDifferences(before, 12), 60u);
    EXPECT_EQ(hashOf(document->getPage(1)->getContent()), otherPage);
}

// Stripes and squares of 4 points, from functions of which the shadings show a thousandth.
TEST_F(ColorConverter, shadingsKeepTheirEdges) {
    const std::string common = "/ColorSpace/DeviceRGB/Function ", colours = "add 2 mod 0 eq{1 0 0}{0 0 1}ifelse}";
    // The axial and the mesh shading use the same function and get stripes, while the plane adds
    // the numbers of column and row and gets squares. As the domains reach to 1000 and the
    // shadings only use 0 to 1, samples spread over a whole domain would miss nearly all of the
    // edges.
    const shared_ptr<IDocument> document = openPDF(
        {"q 0 0 72 24 re W n /Axial sh Q q 0 24 72 24 re W n /Plane sh Q /Mesh sh"},
        "/Shading<</Axial<</ShadingType 2/Coords[0 0 72 0]" + common + "10 0 R>>/Plane<</ShadingType 1/Matrix[72 0 0 " +
            "72 0 0]" + common + "11 0 R>>/Mesh 12 0 R>>",
        {stream("/FunctionType 4/Domain[0 1000]/Range[0 1 0 1 0 1]", "{18 mul cvi 0 " + colours),
         stream("/FunctionType 4/Domain[0 1000 0 1000]/Range[0 1 0 1 0 1]", "{18 mul cvi exch 18 mul cvi " + colours),
         stream("/ShadingType 4/BitsPerCoordinate 8/BitsPerComponent 8/BitsPerFlag 8/Filter/ASCIIHexDecode"
                "/Decode[0 72 0 72 0 1]" +
                    common + "10 0 R",
                "0000AA00 00FFAAFF 00FFFFFF>")});
    const auto content = document->getPage(0)->getContent();
    // One row for each shading, from the mesh at the top to the axial one at the bottom. A pixel
    // is 0.75 points wide, so x = 56 is at about 42 points, in stripe 10, which is even and red,
    // and x = 50 is at about 38, in stripe 9, which is blue. In the plane, y = 61 falls into row
    // 6, which is even and changes nothing.
    for (const int y : {29, 61, 93}) {
        EXPECT_EQ(render(content).at(56, y), (std::vector{255, 0, 0})) << y;
        EXPECT_EQ(render(content).at(50, y), (std::vector{0, 0, 255})) << y;
    }
    const CPicture before = render(content, 1, cmyk);
    converter->transformPage(document->getPage(0));
    EXPECT_EQ(findKinds(document->getPage(0)), Kinds{eColorSpaceDeviceCMYK});
    EXPECT_LT(render(document->getPage(0)->getContent(), 1, cmyk).countDifferences(before, 12), 30u);
}

// The corners are pure inks, and what lies between them in ink lies elsewhere in RGB.
TEST_F(ColorConverter, meshesKeepTheColoursBetweenTheirCorners) {
    // Patches for types 6 and 7. The first begins with flag 00 and lists 12 points and 4 colours.
    // Flag 02 lets the second take over the edge 80ff 80aa 8055 8000 with its two colours, so it
    // needs only 8 points and 2 colours of its own. Type 7 adds 4 inner points to each.
    const std::string left = "00 0000 0055 00aa 00ff 2aff 55ff 80ff 80aa 8055 8000 5500 2a00 ",
                      right = "02 aa00 d500 ff00 ff55 ffaa ffff d5ff aaff ",
                      inks = "ff000000 00ff0000 0000ff00 000000ff ", more = "ffff0000 00000000";
    // In the type 4 case, flag 01 adds a triangle on the side from 00ff to ff00, which completes
    // the square. The last vertex with flag 02 makes one of 00ff, ffff and 80ff, which has no
    // area, since all three lie on the upper edge.
    const struct {
        // Put right behind /ShadingType, so that the lattice can bring along its entry for the
        // length of a row.
        const char* type;
        std::string data;
    } cases[] = {
        {"4", "00 0000 ff000000 00 00ff 00ff0000 00 ff00 0000ff00 01 ffff 000000ff 02 80ff ffff0000"},
        {"5/VerticesPerRow 3", "0000 ff000000 8020 00ff0000 ff00 0000ff00 00ff 000000ff 80d0 ffff0000 ffff 00000000"},
        {"6", left + inks + right + more},
        {"7", left + "2a55 2aaa 55aa 5555 " + inks + right + "aa55 aaaa d5aa d555 " + more},
    };
    converter->setTargetColorSpace(IDOMColorSpacesRGB::create(factory));
    for (const auto& [type, data] : cases) {
        const auto page = openPDF({"/S sh"}, "/Shading<</S 10 0 R>>",
                                  {stream("/BitsPerCoordinate 8/BitsPerComponent 8/BitsPerFlag 8/ColorSpace/DeviceCMYK"
                                          "/Decode[0 72 0 72 0 1 0 1 0 1 0 1]/Filter/ASCIIHexDecode/ShadingType " +
                                              std::string(type),
                                          data + ">")})
                              ->getPage(0);
        const CPicture before = render(page->getContent());
        converter->transformPage(page);
        EXPECT_EQ(findKinds(page), Kinds{eColorSpacesRGB});
        EXPECT_LT(render(page->getContent()).countDifferences(before, 20), 100u) << type;
    }
}

// Colours turn sharply where they leave what a space can show.
TEST_F(ColorConverter, meshesKeepTheEdgesOfTheGamut) {
    // The colours are bytes that Decode spreads over the ranges of Lab. The first, 99 1c d0, is 60
    // for L, 28 - 128 = -100 for a and 208 - 128 = 80 for b, a green that sRGB can't show. Between
    // such corners, the converted colours run along the limit of sRGB for a while and then leave
    // it, which plain blending of converted corners would miss.
    converter->setTargetColorSpace(IDOMColorSpacesRGB::create(factory));
    const auto page = openPDF({"/S sh"}, "/Shading<</S 10 0 R>>",
                              {stream("/BitsPerCoordinate 8/BitsPerComponent 8/BitsPerFlag 8/ShadingType 6/ColorSpace"
                                      "[/Lab<</WhitePoint[.9642 1 .8249]/Range[-128 127 -128 127]>>]"
                                      "/Decode[0 72 0 72 0 100 -128 127 -128 127]/Filter/ASCIIHexDecode",
                                      "00 0000 0055 00aa 00ff 55ff aaff ffff ffaa ff55 ff00 aa00 5500 "
                                      "991cd0 4cbc1c e66cda 80dabc>")})
                          ->getPage(0);
    const CPicture before = render(page->getContent());
    converter->transformPage(page);
    EXPECT_EQ(findKinds(page), Kinds{eColorSpacesRGB});
    EXPECT_LT(render(page->getContent()).countDifferences(before, 15), 5u);
}

TEST_F(ColorConverter, kindsThatAreSwitchedOffStay) {
    // Of the page's spaces, only the DeviceN ones are converted outright. The gray strip stays
    // DeviceCMYK. The image stays Indexed, but its palette over Gold is converted, so no ink is
    // left in the end.
    converter->setTargetColorSpace(IDOMColorSpaceDeviceRGB::create(factory));
    converter->setConvertColorSpaceKind(eColorSpaceDeviceCMYK, false);
    converter->setConvertColorSpaceKind(eColorSpaceIndexed, false);
    shared_ptr<IPage> page = openSpotPage();
    const CPicture before = render(page->getContent());
    converter->transformPage(page);
    EXPECT_EQ(findKinds(page), (Kinds{eColorSpaceDeviceRGB, eColorSpaceDeviceCMYK, eColorSpaceIndexed}));
    EXPECT_EQ(getInks(page), "");
    EXPECT_LT(render(page->getContent()).countDifferences(before, 12), 20u);

    // Now the spots stay inks and only their alternate space changes. It becomes DeviceRGB
    // although conversion of DeviceCMYK itself is still switched off.
    converter->setPreserveDeviceN(true);
    page = openSpotPage();
    converter->transformPage(page);
    EXPECT_EQ(getInks(page), "Gold Teal ");
    for (const CInkInfo& ink : findInks(factory, page->getContent()))
        EXPECT_EQ(ink.space->getAlternateSpace()->getColorSpaceType(), eColorSpaceDeviceRGB);
}

// Each of the inks lets through a part of the light that the others leave.
TEST_F(ColorConverter, manyInksThatStayInksLookTheSameTogether) {
    converter->setPreserveDeviceN(true);
    // Takes the next tint t from the stack and multiplies the product so far by 1 - t. With five
    // tints of 0.3, red and green become 0.7 to the power of 5, about 0.168, while blue stays 1.
    // Adding up the five inks instead would come out much darker.
    const std::string next = " exch 1 exch sub mul";
    const shared_ptr<IPage> page =
        openPDF({"/N cs .3 .3 .3 .3 .3 scn 0 0 72 72 re f"}, "/ColorSpace<</N[/DeviceN[/A/B/C/D/E]/DeviceRGB 10 0 R]>>",
                {stream("/FunctionType 4/Domain[0 1 0 1 0 1 0 1 0 1]/Range[0 1 0 1 0 1]",
                        "{1 exch sub" + next + next + next + next + " dup 1}")})
            ->getPage(0);
    const CPicture before = render(page->getContent(), 1, cmyk);
    converter->transformPage(page);
    EXPECT_EQ(getInks(page), "A B C D E ");
    EXPECT_EQ(render(page->getContent(), 1, cmyk).countDifferences(before, 10), 0u);
}

// Nothing is converted here. The test is about getInks(), on which others rely: the same name
// counts as a spot or not depending on what the alternate space says about it.
TEST_F(ColorConverter, greenIsAnInkOfPressesButAlsoAPrimaryOfLight) {
    // The argument breaks off within the array C1, and the text behind it closes that array and
    // the function. It therefore has to end with the last number and no bracket.
    const auto inksOver = [this](const std::string& alternate) {
        return getInks(openPDF({"/Green cs 1 scn 0 0 9 9 re f"},
                               "/ColorSpace<</Green[/Separation/Green/Device" + alternate + "]/N 1>>]>>")
                           ->getPage(0));
    };
    // Full tint is cyan and yellow, so this is an ink. In the next line it is pure green light,
    // and no spot is found.
    EXPECT_EQ(inksOver("CMYK<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/C1[1 0 1 0"), "Green ");
    EXPECT_EQ(inksOver("RGB<</FunctionType 2/Domain[0 1]/C0[1 1 1]/C1[0 1 0"), "");
}

// The alternate space of N is DeviceCMYK, which is switched off like DeviceN itself, so it gives
// no cause for conversion. Only the description of the colorant Gold is in DeviceRGB. Whether that
// alone gets the space converted is up to the setting under test.
TEST_F(ColorConverter, colorantsAreDescribedInTheTargetToo) {
    const std::string gold = "[/Separation/Gold/DeviceRGB<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 0.8 0]>>]";
    converter->setTargetColorSpace(cmyk);
    converter->setPreserveDeviceN(true);
    converter->setCheckDeviceNAlternate(true);
    converter->setConvertColorSpaceKind(eColorSpaceDeviceN, false);
    converter->setConvertColorSpaceKind(eColorSpaceDeviceCMYK, false);
    // The page is opened anew in each round, since the second one must start from the unconverted
    // space.
    for (const bool check : {false, true}) {
        converter->setCheckDeviceNColorants(check);
        const shared_ptr<IPage> page =
            openPDF({"/N cs 1 0.5 scn 0 0 72 72 re f"},
                    "/ColorSpace<</N[/DeviceN[/Gold/Black]/DeviceCMYK 10 0 R<</Subtype/NChannel/Colorants<</Gold " +
                        gold + ">>/Process<</ColorSpace/DeviceCMYK/Components[/Cyan/Magenta/Yellow/Black]>>>>]>>",
                    {stream("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1 0 1]", "{0 3 1 roll 0.2 exch}")})
                ->getPage(0);
        converter->transformPage(page);
        CEDLVector<shared_ptr<IDOMNode>> marks;
        page->getContent()->findNodesOfType(eNodePath, marks, false);
        ASSERT_EQ(marks.size(), 1u);
        const auto path = dynamicCast<IDOMPathNode>(marks[0]);
        const auto space = dynamicCast<IDOMColorSpaceDeviceN>(
            dynamicCast<IDOMSolidColorBrush>(path->getFill())->getColor()->getColorSpace());
        ASSERT_TRUE(space);
        // Colorant 0 is Gold. Without the check its description is still in DeviceRGB, and with it
        // the description has moved to another space.
        const shared_ptr<IDOMColorSpace> own = space->getColorant(0)->getAlternateSpace();
        EXPECT_EQ(own && own->getColorSpaceType() == eColorSpaceDeviceRGB, !check);
    }
}

// Each row of the page has the tints 0, a half and 1: fills, an image, an Indexed image and a shading.
TEST_F(ColorConverter, registrationColoursBecomeNeutralGrays) {
    // The alternate puts all four inks on top of each other, yet the colour is expected to act as
    // a gray level and not as such a mix.
    const std::string all = "[/Separation/All/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[1 1 1 1]>>]";
    const std::string image = "/Subtype/Image/Width 3/Height 1/BitsPerComponent 8/Filter/ASCIIHexDecode/ColorSpace";
    const std::string resources = "/ColorSpace<</All " + all +
                                  ">>/XObject<</I 10 0 R/J 11 0 R>>/Shading<</S<</ShadingType 2/Coords[0 0 72 0]"
                                  "/Function<</FunctionType 2/Domain[0 1]/N 1>>/ColorSpace " +
                                  all + ">>>>";
    // Each target gets a page of its own, because the conversion of the first would leave nothing
    // to do for the second. Naming the base type lets both spaces stand in one list.
    for (const shared_ptr<IDOMColorSpace>& target :
         {shared_ptr<IDOMColorSpace>(IDOMColorSpaceDeviceRGB::create(factory)),
          shared_ptr<IDOMColorSpace>(IDOMColorSpacesGray::create(factory))}) {
        const shared_ptr<IPage> page =
            openPDF({"/All cs 0 scn 0 54 24 18 re f 0.5 scn 24 54 24 18 re f 1 scn 48 54 24 18 re f "
                     "q 72 0 0 18 0 36 cm /I Do Q q 72 0 0 18 0 18 cm /J Do Q q 0 0 72 18 re W n /S sh Q"},
                    resources,
                    {stream(image + all, "0080FF>"), stream(image + "[/Indexed" + all + " 2<0080FF>]", "000102>")})
                ->getPage(0);
        const CPicture before = render(page->getContent());
        // The middle of the upper row, with a tint of a half. That it is shown as 127 in all three
        // channels makes sure that the picture to compare with is neutral itself.
        EXPECT_EQ(before.at(36, 9), (std::vector{127, 127, 127}));
        converter->setTargetColorSpace(target);
        converter->transformPage(page);
        EXPECT_EQ(getInks(page), "");
        EXPECT_EQ(render(page->getContent()).countDifferences(before, 1), 0u) << target->getNumComponents();
    }
}

// Black, Cyan and All name plates that the target has, so tints go straight to these. The
// alternate yields 0.9 0.3 0 for any tint, and a converter that followed this description would
// give quite different inks. None paints nothing, so its tint of 1 leaves no trace.
TEST_F(ColorConverter, theInksOfThePrinterNeedNoDescription) {
    const struct {
        std::string colorants, tints;
        std::vector<float> inks;
    } cases[] = {{"/Separation/Black", "0.5", {0, 0, 0, 0.5F}},
                 {"/Separation/All", "1", {1, 1, 1, 1}},
                 {"/DeviceN[/Black/Cyan]", "1 0.5", {0.5F, 0, 0, 1}},
                 {"/DeviceN[/Black/None]", "1 1", {0, 0, 0, 1}}};
    for (const bool hasProfile : {false, true})
        for (const auto& [colorants, tints, inks] : cases) {
            // The plates are the same whether the target is DeviceCMYK or the profile of a
            // printer, so both have to give the same numbers.
            hasProfile ? converter->setTargetDefaultCMYK() : converter->setTargetColorSpace(cmyk);
            // A blank between the tints means two colorants. The function then needs a range for
            // each and has to pop both tints before it returns its constant colour.
            const std::string domain = tints.find(' ') == std::string::npos ? "0 1" : "0 1 0 1";
            const auto document = openPDF({"/C cs " + tints + " scn 0 0 9 9 re f"},
                                          "/ColorSpace<</C[" + colorants + "/DeviceRGB 10 0 R]>>",
                                          {stream("/FunctionType 4/Domain[" + domain + "]/Range[0 1 0 1 0 1]",
                                                  domain == "0 1" ? "{pop 0.9 0.3 0}" : "{pop pop 0.9 0.3 0}")});
            EXPECT_EQ(convertFill(document->getPage(0)->editContent()), inks) << colorants;
        }
    // A screen has no such plate, whatever the page blends in.
    const auto page = openPDF({"/C cs 1 scn /G gs 0 0 9 9 re f"},
                              "/ExtGState<</G<</ca .5>>>>/ColorSpace<</C[/Separation/Black/DeviceRGB"
                              "<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[.9 .3 0]>>]>>",
                              {}, "/Group<</S/Transparency/CS/DeviceCMYK>>")
                          ->getPage(0);
    // The page blends in DeviceCMYK, and its half opaque mark makes that count, as a page group is
    // disregarded where there is no transparency.
    converter->setTargetColorSpace(IDOMColorSpaceDeviceRGB::create(factory));
    converter->transformPage(page);
    // The description says 0.9 for red, which at half opacity over white gives about 0.95, or 242.
    // Real black ink would come out much lower than 200.
    EXPECT_GT(render(page->getContent(), 1, IDOMColorSpaceDeviceRGB::create(factory)).at(4, 4)[0], 200);
}

TEST_F(ColorConverter, spotsAreKeptMergedOrDropped) {
    // Comes from a page of its own, as those in the loop are converted.
    const CPicture before = render(openSpotPage()->getContent(), 1, cmyk);
    const struct {
        bool merge;
        // The names to keep as inks although all are merged, and those to remove. They only matter
        // to the cases that fill them in.
        IColorConverterTransform::Names retain, drop;
        bool white;
        const char* inks;
        std::vector<int> overGray; // the first stripe where it covers the gray
    } cases[] = {
        {false, {}, {}, false, "Gold Teal ", before.at(4, 94)}, {true, {}, {}, false, "", before.at(4, 94)},
        {true, {"Teal"}, {}, false, "Teal ", before.at(4, 94)}, {false, {}, {"Gold"}, false, "Teal ", {0, 0, 0, 128}},
        {false, {}, {"Gold"}, true, "Teal ", {0, 0, 0, 0}},
    };
    // The first case keeps both spots and the second merges both. The third merges Gold but
    // retains Teal. The last two drop Gold, and then the first stripe shows the half black
    // beneath, 128, or bare paper where removed spots are to knock out.
    for (const auto& c : cases) {
        const shared_ptr<IPage> page = openSpotPage();
        converter->setSpotColorHandling(true, c.merge, {}, c.retain, c.drop, c.white);
        converter->transformPage(page);
        // The distance from the start of the array is the number of the case, which tells the
        // cases apart when one fails.
        EXPECT_EQ(getInks(page), c.inks) << &c - cases;
        const CPicture after = render(page->getContent(), 1, cmyk);
        for (size_t i = 0; i < 4; ++i)
            EXPECT_NEAR(after.at(4, 94)[i], c.overGray[i], 1) << &c - cases;
        // Outside the triangle of the mesh, the strip has to show in each case, even where a
        // removed spot knocks out. The white must not fill more than the shape of the mark.
        EXPECT_NEAR(after.at(95, 90)[3], 128, 1) << &c - cases << ": the mesh doesn't reach this corner";
        // Where an ink was dropped the page has to look different, so pictures are compared only
        // without that.
        if (c.drop.empty())
            EXPECT_EQ(after.countDifferences(before, 3), 0u) << &c - cases;
    }
}

// A separation called None never marks the page, so the fill, the shading and the image leave the
// gray beneath visible from the start. They haven't lost an ink through the settings, and white
// for removed spots must not be applied to them. All three are drawn over the gray, where any
// white would show.
TEST_F(ColorConverter, marksWithoutAnyInkDontTurnWhite) {
    const auto page =
        openPDF({"0.5 g 0 0 72 72 re f /N cs 1 scn 0 0 20 72 re f /S sh "
                 "20 0 0 72 50 0 cm BI /W 1 /H 1 /BPC 8 /CS /N ID \xff EI"},
                "/ColorSpace<</N 10 0 R>>/Shading<</S<</ShadingType 2/ColorSpace 10 0 R"
                "/Coords[0 0 9 0]/BBox[25 0 45 72]/Extend[true true]/Function 11 0 R>>>>",
                {"[/Separation/None/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 0 0 1]>>]",
                 "<</FunctionType 2/Domain[0 1]/N 1/C0[1]/C1[1]>>"})
            ->getPage(0);
    const CPicture before = render(page->getContent(), 1, cmyk);
    converter->setSpotColorHandling(true, false, {}, {}, {}, true);
    converter->transformPage(page);
    EXPECT_EQ(render(page->getContent(), 1, cmyk).countDifferences(before, 1), 0u);
}

// Both inks contain magenta, of which their overprint has less than the sum.
TEST_F(ColorConverter, mergedSpotsOfAMeshOverprintBetweenItsCorners) {
    // For tints r and p the function gives a magenta of 1 - (1 - r)(1 - p) and a yellow of r. All
    // corners have one tint of 1 and the other 0, and so a magenta of 1. Halfway between Ruby and
    // Pink both are 0.5, which makes 0.75. Blending the converted corners would give 1 there, so
    // the mesh needs more points in between.
    const auto page =
        openPDF({"/S sh"}, "/Shading<</S 10 0 R>>",
                {stream("/ShadingType 4/BitsPerCoordinate 8/BitsPerComponent 8/BitsPerFlag 8/Filter/ASCIIHexDecode"
                        "/Decode[0 72 0 72 0 1 0 1]/ColorSpace[/DeviceN[/Ruby/Pink]/DeviceCMYK 11 0 R]",
                        "00 0000 ff00 00 ff00 00ff 00 00ff 00ff>"),
                 stream("/FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1 0 1]",
                        "{1 index 1 exch sub exch 1 exch sub mul 1 exch sub 0 3 1 roll exch 0}")})
            ->getPage(0);
    const CPicture before = render(page->getContent(), 1, cmyk);
    converter->setSpotColorHandling(true, true, {}, {}, {}, false);
    converter->transformPage(page);
    EXPECT_EQ(getInks(page), "");
    EXPECT_LT(render(page->getContent(), 1, cmyk).countDifferences(before, 5), 100u);
}

// Spots are normally looked up once for the whole page, by the outermost node. Here a colour is
// handed over with an empty state, so no node has done that, and the colour itself has to be
// enough.
TEST_F(ColorConverter, aColourWithoutItsPageBringsItsOwnInks) {
    shared_ptr<IDOMColor> gold;
    // The strip at the bottom comes first but is DeviceCMYK, so the search ends at the stripe of
    // Gold with a tint of 1. The shared pointer keeps the colour when the page is gone.
    containsNode(*openSpotPage()->getContent(), [&](IDOMNode& node) {
        const auto* path = dynamic_cast<IDOMPathNode*>(&node);
        const auto fill = path ? dynamicCast<IDOMSolidColorBrush>(path->getFill()) : nullptr;
        if (fill && fill->getColor()->getColorSpace()->getColorSpaceType() == eColorSpaceDeviceN)
            gold = fill->getColor();
        return bool(gold);
    });
    ASSERT_TRUE(gold);
    converter->setSpotColorHandling(true, true, {}, {}, {}, false);
    const shared_ptr<IDOMColor> merged = converter->transformColor(gold, CTransformState());
    ASSERT_EQ(merged->getColorSpace()->getColorSpaceType(), eColorSpaceDeviceCMYK);
    // The merged colour is Gold at full tint, 0 0.2 1 0 in its own description.
    EXPECT_NEAR(merged->getComponentValue(1), 0.2, 0.01);
    EXPECT_NEAR(merged->getComponentValue(2), 1, 0.01);
}

// Black in RGB normally becomes a mix of inks. More than 0.3 of cyan is the sign of this, and 0 0
// 0 1 that black was kept on its plate.
TEST_F(ColorConverter, pureBlackStaysOnItsPlateWhereAsked) {
    const auto getText = [&] {
        return openPDF({"BT 0 0 0 rg /F 9 Tf (a) Tj ET"}, "/Font<</F<</Subtype/Type1/BaseFont/Courier>>>>")
            ->getPage(0)
            ->editContent();
    };
    // Only text is included, so the rectangle of the same black is still converted to a mix.
    converter->setPreserveBlack(true, false);
    EXPECT_EQ(convertFill(getText()), (std::vector<float>{0, 0, 0, 1}));
    EXPECT_GT(convertFill(rectangle({0, 0, 1, 1}, solid(0, 0, 0)))[0], 0.3);
    converter->setPreserveBlack(false, false);
    EXPECT_GT(convertFill(getText())[0], 0.3);
    // New converters do as the colour manager says.
    IColorManager::create(factory)->setPreserveBlack(true, false);
    bool changed = false;
    const shared_ptr<IDOMNode> text = getText();
    // Has to be created after the colour manager was told, because the constructor reads the
    // defaults from there. The older converter isn't affected.
    const auto obedient = IColorConverterTransform::create(root);
    // Both converters share the very same target object, which the check at the end makes use of.
    obedient->setTargetColorSpace(converter->getTargetColorSpace());
    obedient->transform(text, changed);
    // The other converter has done the work. This call runs the text through the fixture's
    // converter as well, which finds the colour in its target space and leaves it alone, so the
    // values are those from before.
    EXPECT_EQ(convertFill(text), (std::vector<float>{0, 0, 0, 1}));
}

TEST_F(ColorConverter, grayTakesBlackInkAloneOnEveryPrinterWhereAsked) {
    // The samples follow in each stream as raw bytes: the character @ is 64, a gray of about 0.25.
    // The palette image needs a zero byte as its index, and a plain literal would end there, so
    // the string is built with its length.
    const std::string samples = "/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace";
    // Gold has DeviceGray as its alternate and covers the lower half of the first stripe, so that
    // a spot described by a gray is tried as well. The small square at the end is half opaque,
    // because the group of the page counts only if there is transparency.
    const std::string content = ".5 g 0 0 18 72 re f /Gold cs .5 scn 0 0 18 36 re f "
                                "q 18 0 0 72 18 0 cm /Gray Do 1 0 0 1 1 0 cm /Palette Do Q "
                                "q 54 0 18 72 re W n /S sh Q /G gs 0 0 9 9 re f";
    const std::string resources =
        "/XObject<</Gray 10 0 R/Palette 11 0 R>>/ExtGState<</G<</ca .5>>>>"
        "/ColorSpace<</Gold[/Separation/Gold/DeviceGray<</FunctionType 2/Domain[0 1]/N 1/C0[1]/C1[0]>>]>>"
        "/Shading<</S<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 0 72]/Function<</FunctionType 2/Domain[0 1]/N "
        "1>>>>>>";
    const std::vector<std::string> images{stream(samples + "/DeviceGray", "@"),
                                          stream(samples + "[/Indexed/DeviceGray 1<80ff>]", std::string(1, '\0'))};
    for (const std::string group : {"", "/Group<</S/Transparency/CS/DeviceCMYK>>"})
        for (const bool asked : {true, false}) {
            const auto page = openPDF({content}, resources, images, group)->getPage(0);
            // The manager is shared with the converter through the factory. Setting the target
            // after this also empties the converter's caches, so colours from the round before,
            // made under the other setting, can't come back.
            IColorManager::create(factory)->setConvertGrayToBlack(asked);
            converter->setTargetDefaultCMYK();
            converter->transformPage(page);
            EXPECT_EQ(findKinds(page), Kinds{eColorSpaceICCBased});
            const CPicture picture = render(page->getContent(), 1, converter->getTargetColorSpace());
            for (const uint32_t x : {9, 27, 45, 63})
                for (const uint32_t y : {18, 54}) {
                    const std::vector<int> inks = picture.at(x, y);
                    // Where it was asked for, cyan, magenta and yellow have to be exactly 0.
                    // Otherwise at least one of them takes part. The next line makes sure that the
                    // place isn't simply blank.
                    EXPECT_EQ(inks[0] + inks[1] + inks[2] == 0, asked) << x << group;
                    EXPECT_GT(inks[3], 50) << x << group;
                }
        }
    // On a screen, gray keeps its brightness.
    IColorManager::create(factory)->setConvertGrayToBlack(true);
    // With three components in the target, the isolated group in DeviceCMYK adds a step, so the
    // gray passes through inks on its way to the screen. Even as black ink alone it has to come
    // back as about 0.5.
    converter->setTargetColorSpace(IDOMColorSpaceDeviceRGB::create(factory));
    const auto group =
        IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 1, nullptr, eBlendNormal, cmyk, true, false);
    group->appendChild(
        rectangle({0, 0, 1, 1}, IDOMSolidColorBrush::create(factory, createDeviceGrayColor(factory, 0.5))));
    EXPECT_NEAR(convertFill(group)[0], 0.5, 0.02);
}

TEST_F(ColorConverter, invertedGrayGetsNoOtherInks) {
    IColorManager::create(factory)->setConvertGrayToBlack(true);
    // Swaps 0 and 1. The device applies it after the conversion, so a 0 in cyan, magenta or yellow
    // would become a full amount of that ink.
    const std::string invert = "<</FunctionType 2/Domain[0 1]/N 1/C0[1]/C1[0]>>";
    // The letter f is the only sample of the image, with the value 102, which is 0.4 like the gray
    // of the fills. Both the upper square and the image are drawn under the inverting function.
    const auto page = openPDF({".4 g 0 0 36 36 re f /Negative gs 0 36 36 36 re f q 36 0 0 72 36 0 cm /I Do Q"},
                              "/ExtGState<</Negative<</TR " + invert + ">>>>/XObject<</I 10 0 R>>",
                              {stream("/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "f")})
                          ->getPage(0);
    converter->transformPage(page);
    const CPicture after = render(page->getContent(), 1, cmyk);
    // A gray of 0.4 is 0.6 of black, or 153. Inverted it is a gray of 0.6 and so 0.4 of black, or
    // 102, as the next lines expect for the fill and the image.
    EXPECT_EQ(after.at(18, 72), (std::vector{0, 0, 0, 153}));
    for (const uint32_t x : {18, 72})
        EXPECT_EQ(after.at(x, 18), (std::vector{0, 0, 0, 102})) << x;
}

TEST_F(ColorConverter, groupsOfOtherInksKeepBlackAndWhite) {
    const shared_ptr<IDOMICCProfile> standard = IColorManager::create(factory)->getDefaultCMYKProfile();
    CEDLBuffer profile;
    ASSERT_TRUE(IInputStream::readAllToBuffer(standard->getStream(), profile));
    profile.data()[48] ^= 1; // The manufacturer makes it another profile.
    // The last byte of the rendering intent in the header. If the step of the group followed it,
    // white would take on the tint of the paper, and the last check would fail.
    profile.data()[67] = eIntentAbsoluteColorimetric;
    const auto inks = IDOMColorSpaceICCBased::create(
        factory,
        IDOMICCProfile::create(
            factory, IInputStream::createFromMemory(factory, profile.data(), int64_t(profile.length()), true, false),
            int64_t(profile.length())));
    const auto convertInGroup = [&](float black) {
        const auto group =
            IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 1, nullptr, eBlendNormal, inks, true, false);
        const float values[] = {0, 0, 0, black};
        group->appendChild(rectangle({0, 0, 1, 1}, IDOMSolidColorBrush::createFromValues(factory, cmyk, 1, values)));
        return convertFill(group);
    };
    // Group and target both have four inks, so the group is passed over. A detour through its
    // profile would make a mix out of black alone.
    EXPECT_EQ(convertInGroup(1), (std::vector<float>{0, 0, 0, 1}));
    converter->setTargetColorSpace(IDOMColorSpaceDeviceRGB::create(factory));
    // For a screen the group does count. No ink at all has to become white, and blue is checked
    // because a yellowish paper would lower it most.
    EXPECT_GT(convertInGroup(0)[2], 0.99) << "not the colour of the paper";
}

// Red in a gray group shows whether the group was taken into account: through gray, red and green
// end up equal, while directly they differ by 1. Only an isolated group blends in a space of its
// own.
TEST_F(ColorConverter, coloursGoThroughTheSpacesOfTheirGroups) {
    converter->setTargetColorSpace(IDOMColorSpaceDeviceRGB::create(factory));
    for (const bool isolated : {false, true}) {
        const auto group = IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 1, nullptr, eBlendNormal,
                                                         IDOMColorSpaceDeviceGray::create(factory), isolated, false);
        group->appendChild(rectangle({0, 0, 1, 1}, solid(1, 0, 0)));
        // Taken before convertFill() changes the group, since the second part needs the marks as
        // they were.
        const auto copy = group->cloneTree(factory);
        converter->setUseGroupColorSpaces(true);
        const std::vector<float> color = convertFill(group);
        EXPECT_NEAR(color[0] - color[1], isolated ? 0 : 1, 0.01);
        EXPECT_EQ(group->getColorSpace()->getColorSpaceType(), eColorSpaceDeviceRGB) << "as the marks in it";
        converter->setUseGroupColorSpaces(false);
        EXPECT_EQ(convertFill(copy), (std::vector<float>{1, 0, 0}));
    }
}

// RGB comes twice, so that the second round can draw on what was cached in the first. The mode has
// to go then, too, which is why the converter judges by the finished brush and not by having
// converted it just now.
TEST_F(ColorConverter, aConvertedColourCostsItsOverprintModeAlsoTheSecondTime) {
    converter->setKeepOverprintMode(false);
    const float values[] = {1, 0, 0, 0};
    const auto inks = IColorManager::create(factory)->getDefaultCMYKSpace();
    ASSERT_EQ(inks->getColorSpaceType(), eColorSpaceICCBased);
    const shared_ptr<IDOMColorSpace> rgb = IDOMColorSpaceDeviceRGB::create(factory);
    for (const auto& space : {rgb, rgb, cmyk, inks}) { // the last only gets another name
        const auto path = rectangle({0, 0, 1, 1}, IDOMSolidColorBrush::createFromValues(factory, space, 1, values));
        path->setOverprintMode(true);
        // A first value of 1 is red in RGB and changes to less than full cyan. In both spaces of
        // inks it is full cyan already and stays that.
        EXPECT_EQ(convertFill(path)[0] == 1, space != rgb);
        EXPECT_EQ(path->getOverprintMode(), space != rgb);
    }
}

// Yellow lies beneath and an overprinted ink above. Converted, the ink is 0 0 0 1, which would
// wipe out the yellow unless the converter turns the overprint mode on. With B, fill and stroke
// both have to keep their plates for that, and with f one paint is enough.
TEST_F(ColorConverter, overprintedInksLeaveTheOthersAlone) {
    converter->setKeepOverprintMode(false);
    for (const std::string ink : {"Black", "Varnish"})
        for (const std::string paint : {"f", "B"}) {
            const auto page = openPDF({"0 0 1 0 k 0 0 72 72 re f /G gs /C cs 1 scn /C CS 1 SCN 0 0 72 72 re " + paint},
                                      "/ExtGState<</G<</op true/OP true>>>>/ColorSpace<</C[/Separation/" + ink +
                                          "/DeviceCMYK<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[0 0 0 1]>>]>>")
                                  ->getPage(0);
            converter->transformPage(page);
            EXPECT_EQ(findKinds(page), Kinds{eColorSpaceDeviceCMYK});
            // Yellow from below and black from above, both in full.
            EXPECT_EQ(render(page->getContent(), 1, cmyk).at(9, 9), (std::vector{0, 0, 255, 255})) << ink << paint;
        }
}

// In the first round spots aren't handled and DeviceN is switched off, so the image keeps its inks
// and the path its mode. In the second the spots are merged into the process inks, and the mode
// has to go.
TEST_F(ColorConverter, mergedSpotsCostAnImageItsOverprintMode) {
    converter->setKeepOverprintMode(false);
    for (const bool merges : {false, true}) {
        converter->setSpotColorHandling(merges, merges, {}, {}, {}, false);
        converter->setConvertColorSpaceKind(eColorSpaceDeviceN, merges);
        const shared_ptr<IDOMFixedPage> page = openSpotPage()->editContent();
        // Points into the page and is used again after the conversion, so the test relies on the
        // path being changed in place and not replaced.
        IDOMPathNode* painted = nullptr;
        containsNode(*page, [&painted](IDOMNode& node) {
            painted = dynamic_cast<IDOMPathNode*>(&node);
            return painted && painted->getFill() && painted->getFill()->getBrushType() == eImageBrush;
        });
        ASSERT_TRUE(painted);
        painted->setOverprintMode(true);
        bool changed = false;
        converter->transform(page, changed);
        EXPECT_EQ(painted->getOverprintMode(), !merges);
    }
}

// Runs the other transform on the page of spots, with no help from the converter of the fixture.
// All its spots have DeviceCMYK as their alternate, and so has the palette, so that is the only
// kind that may be left.
TEST_F(ColorConverter, theSimplifierLeavesOnlyAlternates) {
    const shared_ptr<IPage> page = openSpotPage();
    const CPicture before = render(page->getContent(), 1, cmyk);
    IComplexColorSimplifierTransform::create(root)->transformPage(page);
    EXPECT_EQ(findKinds(page), Kinds{eColorSpaceDeviceCMYK});
    EXPECT_EQ(render(page->getContent(), 1, cmyk).countDifferences(before, 3), 0u);
}
