// PostScript and PDF marks become nodes of the page model.
#include "drun/domdv/domdvtest.h"

#include "common/libcmm/testprofiles.h"
#include "controller/hostservices.h"
#include "dom/paint/domdevicen.h"
#include "dom/paint/domfunction.h"
#include "dom/nodes/domsearch.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/paint/dommeshshading.h"
#include "dom/paint/domshading.h"
#include "rip/colour/profiles.h"

#include <set>

namespace DrunVexa {
namespace {

using namespace DIZ;

using DOMDeviceTest = CDOMDeviceTest;

TEST_F(DOMDeviceTest, makesPageOfItsSize) {
    const shared_ptr<IDOMFixedPage> page = draw("10 10 moveto 110 10 lineto 110 60 lineto 10 60 lineto closepath fill");
    ASSERT_TRUE(page) << m_messages;
    // The page is measured in units of 1/96 inch: 612 points * 96 / 72 = 816, and 792 points * 96
    // / 72 = 1056.
    EXPECT_EQ(page->getWidth(), 816);
    EXPECT_EQ(page->getHeight(), 1056);
    const auto group = dynamicCast<IDOMGroup>(page->getFirstChild());
    ASSERT_TRUE(group);
    // The group turns points with y upward into page units with y downward. A point at y = 60
    // lands at 1056 - 60 * 4 / 3 = 976.
    EXPECT_EQ(group->getRenderTransform(), (Matrix{96.0 / 72, 0, 0, -96.0 / 72, 0, 1056}));
    const auto path = dynamicCast<IDOMPathNode>(group->getFirstChild());
    ASSERT_TRUE(path);
    EXPECT_EQ(path->getEdgeMode(), eEdgeAliased);
    EXPECT_EQ(path->getRenderingIntent(), eIntentRelativeColorimetric);
    // The path keeps the program's own coordinates, since the group above it does the scaling. The
    // tolerance allows for rounding in the engine.
    Point corner, opposite;
    bool horizontal, closed;
    ASSERT_TRUE(path->getGeometry()->isRectangle(corner, opposite, horizontal, closed));
    EXPECT_NEAR(corner.x, 10, 1e-4);
    EXPECT_NEAR(opposite.y, 60, 1e-4);
    EXPECT_TRUE(horizontal && closed);
}

// Numbers are in points, y upward.
TEST_F(DOMDeviceTest, keepsWhatMarksSay) {
    // Rectangles are written as two corners, so "1 1 8 8 rectfill" becomes R1,1 9,9. Dashes are
    // given in line widths: with width 2, the dash [6 2] at 1 becomes 3 1 at 0.5. The numbers for
    // caps and joins are those of the DOM, not PostScript's, so setlinecap 1 reads cap 2 and
    // setlinejoin 2 reads join 1.
    const struct {
        // A stroke under a scaling matrix keeps its own coordinates and carries the matrix,
        // because the matrix also shapes the pen. Under a matrix of zeros the stroke leaves no
        // node. The strokepath case has a line of width 3 at y = 10, whose outline must run from
        // exactly 8.5 to 11.5. Clips nest as they are added and end with grestore, restore or
        // cliprestore.
        const char *program, *page;
    } cases[] = {
        {"0.5 setgray 1 1 moveto 9 1 lineto 5 9 lineto fill", "fill Gray(0.5) M1,1 L9,1 5,9"},
        {"1 1 moveto 9 1 lineto 5 9 lineto closepath eofill", "fill Gray(0) evenodd M1,1 L9,1 5,9 Z"},
        {"1 0 0 setrgbcolor 0 0 moveto 0 5 5 5 5 0 curveto fill", "fill RGB(1 0 0) M0,0 C0,5 5,5 5,0"},
        {"0 1 0 1 setcmykcolor 2 setlinewidth [6 2] 1 setdash 1 setlinecap 2 setlinejoin 3 setmiterlimit "
         "1 1 moveto 9 1 lineto stroke",
         "stroke CMYK(0 1 0 1) width 2 cap 2 join 1 miter 3 dash 3 1 at 0.5 M1,1 L9,1"},
        {"2 0 0 3 0 0 matrix astore concat 1 1 moveto 9 1 lineto stroke", "stroke Gray(0) [2 0 0 3 0 0] M1,1 L9,1"},
        {"0 0 moveto 1 0 lineto 0 1 lineto stroke 0 0 0 0 0 0 matrix astore concat 1 1 moveto 2 2 lineto stroke",
         "stroke Gray(0) M0,0 L1,0 0,1"},
        // The page may be drawn at any resolution, so an outline isn't adjusted to the pixels of this device.
        {"true setstrokeadjust 3 setlinewidth 10 10 moveto 20 10 lineto strokepath fill",
         "fill Gray(0) M10,8.5 L20,8.5 20,11.5 10,11.5 10,8.5 Z"},
        {"gsave 0 0 4 4 rectclip 1 1 8 8 rectfill grestore 2 2 1 1 rectfill",
         "clip R0,0 4,4 {fill Gray(0) R1,1 9,9} fill Gray(0) R2,2 3,3"},
        {"0 0 4 4 rectclip 1 1 moveto 5 1 lineto 1 5 lineto eoclip newpath 0 0 2 2 rectfill",
         "clip R0,0 4,4 {clip evenodd M1,1 L5,1 1,5 {fill Gray(0) R0,0 2,2}}"},
        // Clips without marks leave nothing, and neither do marks without a clip's area.
        {"gsave 0 0 4 4 rectclip grestore gsave newpath clip 0 0 9 9 rectfill grestore", ""},
        {"1 1 1 1 rectclip gsave 0 0 4 4 rectclip 1 1 8 8 rectfill grestore gsave 3 setlinewidth grestore",
         "clip R1,1 2,2 {fill Gray(0) R1,1 9,9}"},
        {"save 0.5 setgray 0 0 1 1 rectclip restore 2 2 1 1 rectfill", "fill Gray(0) R2,2 3,3"},
        {"clipsave 0 0 1 1 rectclip 0 0 5 5 rectfill cliprestore 2 2 1 1 rectfill",
         "clip R0,0 1,1 {fill Gray(0) R0,0 5,5} fill Gray(0) R2,2 3,3"},
    };
    for (const auto& c : cases) {
        const shared_ptr<IDOMFixedPage> page = draw(c.program);
        // If no page was made, the interpreter's messages take the place of the description, so a
        // failure shows what went wrong.
        EXPECT_EQ(page ? describe(*page) : m_messages, c.page) << c.program;
    }
}

TEST_F(DOMDeviceTest, sharesBrushesOfAColour) {
    const shared_ptr<IDOMFixedPage> page =
        draw("0.25 setgray 0 0 1 1 rectfill 1 setgray 0 0 1 1 rectfill 0.25 setgray 0 0 1 1 rectfill");
    ASSERT_TRUE(page) << m_messages;
    const auto first = dynamicCast<IDOMPathNode>(page->getFirstChild()->getFirstChild());
    const auto last = dynamicCast<IDOMPathNode>(page->getFirstChild()->getLastChild());
    // The pointers are compared, not the colours: the second 0.25 must get the very brush of the
    // first, although white was set in between.
    EXPECT_EQ(first->getFill(), last->getFill());
}

TEST_F(DOMDeviceTest, erasedPagesAreEmptyAndPagesFollowEachOther) {
    // The three drawings run one after another, so the last one also shows that no mark of the
    // second is left over.
    EXPECT_EQ(describe(*draw("")), "");
    EXPECT_EQ(describe(*draw("erasepage 0 0 1 1 rectfill")), "fill Gray(0) R0,0 1,1");
    EXPECT_EQ(describe(*draw("")), "");
}

TEST_F(DOMDeviceTest, takesColoursOfEverySpace) {
    const struct {
        // Colours must keep their own space and components instead of being converted. The indexed
        // colour stays index 1 and isn't looked up, and the spot colours keep their tints. The two
        // CIE-based spaces, CalGray and CalRGB, come out as ICC colours, while Lab remains Lab.
        const char *space, *colour, *expected;
    } cases[] = {
        {"/DeviceCMYK", "0 1 0 0.5 sc", "CMYK(0 1 0 0.5)"},
        {"[/Indexed /DeviceRGB 1 <000000ff8000>]", "1 sc", "Indexed(1)"},
        {"[/Separation /Spot /DeviceCMYK 6 0 R]", "0.25 scn", "DeviceN(0.25)"},
        {"[/DeviceN [/Cyan /Spot] /DeviceCMYK 7 0 R]", "0.5 1 scn", "DeviceN(0.5 1)"},
        {"[/CalGray <</WhitePoint [0.9505 1 1.089] /Gamma 2.2>>]", "0.5 sc", "ICC(0.5)"},
        {"[/CalRGB <</WhitePoint [0.9505 1 1.089] /Gamma [2.2 2.2 2.2]>>]", "0.5 0 1 sc", "ICC(0.5 0 1)"},
        {"[/Lab <</WhitePoint [0.9505 1 1.089] /Range [-50 50 -60 60]>>]", "50 10 -20 sc", "Lab(50 10 -20)"},
    };
    for (const auto& c : cases) {
        // The first string is the page's resource dictionary, and the following ones are objects
        // 6, 7 and so on, which is how the colour spaces refer to their tint functions.
        const shared_ptr<IDOMFixedPage> page =
            drawPdf(std::string("/C cs ") + c.colour + " 0 0 9 9 re f",
                    {std::string("<</ColorSpace<</C ") + c.space + ">>>>",
                     "<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/C1[0 1 1 0]/N 1>>",
                     "stream /FunctionType 4/Domain[0 1 0 1]/Range[0 1 0 1 0 1 0 1]/Filter/ASCIIHexDecode\n"
                     "7B20706F70203020302030207D>"});
        // Marks of a PDF page lie within a clip to the page's box, here 612 by 792 points, so that
        // clip surrounds each expected description.
        EXPECT_EQ(page ? describe(*page) : m_messages,
                  std::string("clip R0,0 612,792 {fill ") + c.expected + " R0,0 9,9}")
            << c.space;
    }
}

// A range without any width stopped every output that converts colours.
TEST_F(DOMDeviceTest, coloursOfOddLabSpacesCanBeConverted) {
    // Both colour ranges run from 0 to 0, and the white point is given on a scale to 100 instead
    // of 1. The conversion has to cope with both.
    const shared_ptr<IDOMFixedPage> page = drawPdf(
        "/C cs 50 0 0 sc 0 0 9 9 re f", {"<</ColorSpace<</C[/Lab<</WhitePoint[96.42 100 82.49]/Range[0 0 0 0]>>]>>>>"});
    ASSERT_TRUE(page) << m_messages;
    // The three steps lead from the page to the group that scales it, then to the clip of the
    // page's box, then to the mark.
    const auto mark = dynamicCast<IDOMPathNode>(page->getFirstChild()->getFirstChild()->getFirstChild());
    ASSERT_TRUE(mark) << describe(*page);
    const shared_ptr<IDOMColor> color = dynamicCast<IDOMSolidColorBrush>(mark->getFill())->getColor();
    IEDLClassFactory* const factory = m_root.get();
    color->convertToColorSpace(IDOMColorSpaceDeviceRGB::create(factory), eIntentRelativeColorimetric, eBPCDefault,
                               factory);
    // L* 50 without a* and b* is a neutral gray of luminance ((50 + 16) / 116)^3 = 0.184. The sRGB
    // curve turns this into 0.466, the same for red, green and blue.
    for (uint32_t i = 0; i < 3; ++i)
        EXPECT_NEAR(color->getComponentValue(i), 0.466, 0.01) << i;
}

TEST_F(DOMDeviceTest, colorantsKeepTheirMixingHints) {
    // Each of the last objects names the next one twice: together they would be 131,072 functions.
    std::vector<std::string> objects = {
        "<</ColorSpace<</C[/DeviceN[/A/B/None]/DeviceGray 6 0 R<</MixingHints<</Solidities<</A/Thick/B 0.25/Default "
        "0.5>>/DotGain<</A 8 0 R/Default 7 0 R>>>>>>]>>>>",
        "stream /FunctionType 4/Domain[0 1 0 1 0 1]/Range[0 1]\n{pop pop}",
        "<</FunctionType 2/Domain[0 1]/N 2>>",
    };
    // The loop adds objects 8 to 24, each of which names its successor twice. These 17 levels give
    // 2^17 = 131,072 functions if they are unfolded.
    for (int next = 9; next < 26; ++next) {
        const std::string reference = std::to_string(next) + " 0 R";
        objects.push_back("<</FunctionType 3/Domain[0 1]/Bounds[0.5]/Encode[0 1 0 1]/Functions[" + reference + " " +
                          reference + "]>>");
    }
    // The chain ends in object 25, a plain exponential function like object 7. What is wrong with
    // the chain is thus its size alone.
    objects.push_back(objects[2]);
    const shared_ptr<IDOMFixedPage> page = drawPdf("/C cs 1 1 1 scn 0 0 9 9 re f", objects);
    ASSERT_TRUE(page) << m_messages;
    const auto mark = dynamicCast<IDOMPathNode>(page->getFirstChild()->getFirstChild()->getFirstChild());
    ASSERT_TRUE(mark) << describe(*page);
    const auto space = dynamicCast<IDOMColorSpaceDeviceN>(
        dynamicCast<IDOMSolidColorBrush>(mark->getFill())->getColor()->getColorSpace());
    ASSERT_TRUE(space);
    // A has a name where a number belongs, so its solidity is the default 0.5; its dot gain is the
    // huge chain, which is dropped without taking the default instead. B has its own solidity of
    // 0.25 and the default dot gain, object 7. None has neither, although there are defaults.
    const struct {
        bool hasSolidity;
        float solidity;
        bool hasDotGain;
    } expected[] = {{true, 0.5F, false}, {true, 0.25F, true}, {false, 0, false}};
    for (uint8_t i = 0; i < std::size(expected); ++i) {
        // Starting from zero matters for None: getSolidity returns false there, and the value is
        // compared all the same.
        float solidity = 0;
        EXPECT_EQ(space->getColorant(i)->getSolidity(solidity), expected[i].hasSolidity) << int(i);
        EXPECT_EQ(solidity, expected[i].solidity) << int(i);
        EXPECT_EQ(bool(space->getColorant(i)->getDotGain()), expected[i].hasDotGain) << int(i);
    }
}

TEST_F(DOMDeviceTest, shadingsInUnknownSpacesAreGray) {
    // The shading dictionary is built first. When /Shading is pushed, it lies fifth from the top,
    // under the mark, /PatternType, 2 and /Shading itself, so "5 -1 roll" brings it up as the
    // value of that key.
    const shared_ptr<IDOMFixedPage> page =
        draw("<< /ShadingType 2 /ColorSpace [/CIEBasedDEF << /WhitePoint [0.95 1 1.09] /Table [2 2 2 [2 {12 string} "
             "repeat]] >>] /Coords [0 0 9 0] /Function << /FunctionType 2 /Domain [0 1] /N 1 /C0 [0 0 0] /C1 [1 1 1] "
             ">> >> << /PatternType 2 /Shading 5 -1 roll >> matrix makepattern setpattern 0 0 9 9 rectfill");
    // The gradient is replaced by one flat gray of 0.5, and the mark itself stays on the page.
    EXPECT_EQ(page ? describe(*page) : m_messages, "fill Gray(0.5) R0,0 9,9");
}

TEST_F(DOMDeviceTest, aProfileForOtherComponentsIsPassedOver) {
    // An sRGB profile describes three components, but the stream declares one. The profile can't
    // be used, and the colours have to be read as gray, whether an alternate space says so or only
    // the number of components does.
    const std::span<const uint8_t> profile = rip::cms_srgb_data();
    for (const std::string entries : {"/N 1/Alternate/DeviceGray", "/N 1"}) {
        const shared_ptr<IDOMFixedPage> page =
            drawPdf("/C cs 0.5 sc 0 0 9 9 re f 5 0 0 5 0 0 cm /I Do",
                    {"<</ColorSpace<</C[/ICCBased 6 0 R]>>/XObject<</I 7 0 R>>>>",
                     "stream " + entries + "\n" + std::string(profile.begin(), profile.end()),
                     "stream /Type/XObject/Subtype/Image/Width 2/Height 1/BitsPerComponent 8/ColorSpace"
                     "[/ICCBased 6 0 R]\n0@"});
        // The image's two bytes are the characters 0 and @, hexadecimal 30 and 40, and must pass
        // unchanged. Its matrix has a negative height and starts at y = 5, because image rows run
        // from the top down.
        EXPECT_EQ(page ? describe(*page) : m_messages,
                  "clip R0,0 612,792 {fill Gray(0.5) R0,0 9,9 fill image <3040> [5 0 0 -5 0 5] R0,0 1,1}")
            << entries;
    }
}

TEST_F(DOMDeviceTest, aProfileOfAKindThatPDFLacksIsPassedOver) {
    const std::span<const uint8_t> bytes = rip::cms_srgb_data();
    // Offset 12 of an ICC header holds the profile's class, and offset 16 its colour space. The
    // spaces tried here have three components like /N 3, so comparing the numbers of components
    // wouldn't reveal them.
    const struct {
        size_t place; // in the profile's header
        const char* signature;
    } cases[] = {{12, "link"}, {12, "nmcl"}, {16, "3CLR"}, {16, "HSV "}};
    for (const auto& c : cases) {
        // Each signature has four characters, which is why HSV ends in a space. The replacement
        // keeps the length, so the rest of the profile stays in place.
        const std::string profile = std::string(bytes.begin(), bytes.end()).replace(c.place, 4, c.signature);
        const shared_ptr<IDOMFixedPage> page =
            drawPdf("/C cs 1 0.5 0 sc 0 0 9 9 re f",
                    {"<</ColorSpace<</C[/ICCBased 6 0 R]>>>>", "stream /N 3/Alternate/DeviceRGB\n" + profile});
        // The components must come through as they were, in the alternate space DeviceRGB.
        EXPECT_EQ(page ? describe(*page) : m_messages, "clip R0,0 612,792 {fill RGB(1 0.5 0) R0,0 9,9}") << c.signature;
    }
}

TEST_F(DOMDeviceTest, tellsWhatIsWrongWithCalibratedSpaces) {
    const struct {
        // The first space has a number instead of its dictionary. The second has a black point of
        // two numbers where three are needed; the complaint names a Lab dictionary although the
        // space is written as CIEBasedABC. In the third, DecodeABC holds numbers instead of
        // procedures.
        const char *space, *complaint;
    } cases[] = {
        {"[/Lab 5]", "Unable to retrieve Lab color space dictionary"},
        {"[/CIEBasedABC <</WhitePoint[1 1 1]/BlackPoint[0 0]/MatrixABC[1 1 1 1 0 0 0 0 -1]>>]",
         "Invalid BlackPoint in Lab dictionary"},
        {"[/CIEBasedABC <</WhitePoint[1 1 1]/DecodeABC[1 2]/MatrixABC[1 1 1 1 0 0 0 0 -1]>>]", "Invalid CIE Encode"},
    };
    for (const auto& c : cases) {
        drawPdf("/I Do", {"<</XObject<</I 6 0 R>>>>",
                          "stream /Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace" +
                              std::string(c.space) + "\n012"});
        // Only the message is checked, and it may stand among others. Whether the image is still
        // painted is left open.
        EXPECT_NE(m_messages.find(c.complaint), std::string::npos) << m_messages;
    }
}

TEST_F(DOMDeviceTest, takesShadingFunctionsAsPostScriptWritesThem) {
    // The calculator squares inputs up to 0.5 and returns 1 above that: 0.25 gives 0.25 * 0.25 =
    // 0.0625, and 0.75 gives 1.
    const std::string calculator = "/ColorSpace /DeviceGray /Function << /FunctionType 4 /Domain [0 1] /Range [0 1] "
                                   "/DataSource { dup 0.5 gt { pop 1 } { dup mul } ifelse } >>";
    // The array holds a single function with three outputs, instead of three functions with one
    // output each. At the input 1 it must return C1, which is 0, 0.5 and 1.
    const std::string oneForAllComponents =
        "/ColorSpace /DeviceRGB /Function [<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [1 0 0] /C1 [0 0.5 1] >>]";
    const struct {
        std::string shading;
        float in;
        std::vector<float> expected;
    } cases[] = {{calculator, 0.25F, {0.0625F}}, {calculator, 0.75F, {1}}, {oneForAllComponents, 1, {0, 0.5F, 1}}};
    for (const auto& c : cases) {
        const shared_ptr<IDOMFixedPage> page = draw("<< /ShadingType 2 /Coords [0 0 9 0] " + c.shading + " >> shfill");
        ASSERT_TRUE(page) << m_messages;
        const auto mark = dynamicCast<IDOMPathNode>(page->getFirstChild()->getFirstChild());
        ASSERT_TRUE(mark);
        const auto shading = dynamicCast<IDOMShadingPatternBrush>(mark->getFill());
        ASSERT_TRUE(shading) << describe(*page);
        // The buffer takes its size from the expected values, so evaluate must write exactly as
        // many outputs as the case lists.
        std::vector<float> out(c.expected.size());
        shading->getFunction()->evaluate(&c.in, out.data());
        EXPECT_EQ(out, c.expected) << c.shading << c.in;
    }
}

TEST_F(DOMDeviceTest, sampledFunctionsMayHaveMillionsOfSamples) {
    // The value is 16,777,219. Above 2^24 a float holds only even integers, so a size that passed
    // through a float on its way would come out changed.
    constexpr uint32_t size = (1 << 24) + 3; // No float has this value.
    // With one bit for each sample the data needs 16,777,219 / 8 bytes. The division rounds down
    // to 2,097,152, and the added byte holds the last three samples.
    const shared_ptr<IDOMFixedPage> page =
        drawPdf("/S sh", {"<</Shading<</S<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 9 0]/Function 6 0 R>>>>>>",
                          "stream /FunctionType 0/Domain[0 1]/Range[0 1]/BitsPerSample 1/Size[" + std::to_string(size) +
                              "]\n" + std::string(size / 8 + 1, '\0')});
    // A missing page or an empty one gives null here, so the assertion prints the messages instead
    // of the test following a null pointer.
    const shared_ptr<IDOMNode> clip = page && page->getFirstChild() ? page->getFirstChild()->getFirstChild() : nullptr;
    ASSERT_TRUE(clip) << m_messages;
    const auto mark = dynamicCast<IDOMPathNode>(clip->getFirstChild());
    ASSERT_TRUE(mark) << describe(*page);
    const auto shading = dynamicCast<IDOMShadingPatternBrush>(mark->getFill());
    ASSERT_TRUE(shading) << describe(*page);
    const auto function = dynamicCast<IDOMSampledFunction>(shading->getFunction());
    ASSERT_TRUE(function);
    EXPECT_EQ(function->getSize(0), size);
}

TEST_F(DOMDeviceTest, unknownIntentsAreRelativeColorimetric) {
    // The valid intent comes first to show that the unknown name resets it. Were the name merely
    // skipped, Saturation would still be in force.
    const shared_ptr<IDOMFixedPage> page = drawPdf("/Saturation ri /Nonsense ri 0 0 5 5 re f");
    const auto path =
        page ? dynamicCast<IDOMPathNode>(page->getFirstChild()->getFirstChild()->getFirstChild()) : nullptr;
    ASSERT_TRUE(path) << m_messages;
    EXPECT_EQ(path->getRenderingIntent(), eIntentRelativeColorimetric);
}

// A developer's callback hears what the page goes without.
TEST_F(DOMDeviceTest, reportsWhatItIgnores) {
    // The callback has no captures, so it can only write to a variable of static storage. That
    // variable survives the test, hence the clearing before use.
    static std::string heard;
    heard.clear();
    setDebugCallback(
        [](void*, const char* function, const char* text) {
            heard += std::string(function) + ": " + text + "\n";
            return 0;
        },
        nullptr);
    // Each complaint has its own cause: a name that UseBlackPtComp doesn't know, and codes of two
    // bytes in the CMap of a simple font, whose codes have one byte. The text has to be shown for
    // the CMap to be read.
    drawPdf("/G gs BT /F 10 Tf (A) Tj ET",
            {"<</Font<</F 6 0 R>>/ExtGState<</G<</UseBlackPtComp/Maybe>>>>>>",
             "<</Type/Font/Subtype/Type1/BaseFont/Courier/ToUnicode 7 0 R>>",
             "stream \n1 beginbfchar <0141> <0042> endbfchar 1 beginbfrange <0143> <0144> <0045> endbfrange"});
    // The callback is removed before the comparison, so later tests don't report to it, whatever
    // the outcome here.
    setDebugCallback(nullptr, nullptr);
    // The comparison is exact, so order and number count too. The range is reported twice, once
    // for its start code and once for its end code.
    EXPECT_EQ(heard, "DrunVexa::CDomDevice::setBlackPointCompensation: Ignoring unsupported or bad rendering intent\n"
                     "DrunVexa::CDomDvToUnicode::handleBfChar: 2 byte code 0141 invalid for a simple font! Ignoring.\n"
                     "DrunVexa::CDomDvToUnicode::handleBfRange: 2 byte start code 0143 invalid for a simple font! "
                     "Ignoring.\n"
                     "DrunVexa::CDomDvToUnicode::handleBfRange: 2 byte end code 0144 invalid for a simple font! "
                     "Ignoring.\n");
}

TEST_F(DOMDeviceTest, keepsTransparency) {
    // A sets alpha for fills and strokes, B a blend mode, and M a soft mask, which N removes
    // again. G is a knockout group, F a plain form with a matrix, and L an isolated group whose
    // blending space is Lab.
    const std::string resources =
        "<</ExtGState<</A <</ca 0.5/CA 0.25>>/B <</BM/Multiply>>/M <</SMask<</S/Luminosity/G 7 0 R>>>>/N "
        "<</SMask/None>>>>/XObject<</G 6 0 R/F 8 0 R/L 9 0 R>>>>";
    const std::vector<std::string> objects = {
        resources, "stream /Type/XObject/Subtype/Form/BBox[0 0 9 9]/Group<</S/Transparency/K true>>\n0 0 5 5 re f",
        "stream /Type/XObject/Subtype/Form/BBox[0 0 9 9]/Group<</S/Transparency/CS/DeviceGray>>\n1 g 0 0 5 5 re f",
        "stream /Type/XObject/Subtype/Form/BBox[0 0 9 9]/Matrix[1 0 0 1 10 20]\n0 0 5 5 re f",
        "stream /Type/XObject/Subtype/Form/BBox[0 0 9 9]/Group<</S/Transparency/I true/CS[/Lab<</WhitePoint[1 1 "
        "1]>>]>>\n0 0 5 5 re f"};
    // Filling and stroking in one operator with alpha needs a knockout group, or the fill would
    // show through the stroke; opaque paint needs none. The alpha in force at Do belongs to the
    // group, so the marks inside carry none. A form's matrix is combined with the page's: an
    // offset of 10, 20 under a scale of 2 becomes 20, 40.
    const struct {
        const char *content, *expected;
    } cases[] = {
        {"/A gs 0 0 9 9 re f", "fill Gray(0) alpha 0.5 R0,0 9,9"},
        {"/B gs 0 0 9 9 re f", "fill Gray(0) blend 2 R0,0 9,9"},
        {"/A gs 0 0 9 9 re B", "knockout {fill Gray(0) alpha 0.5 R0,0 9,9 stroke Gray(0) alpha 0.25 R0,0 9,9}"},
        {"0 0 9 9 re B", "fill Gray(0) R0,0 9,9 stroke Gray(0) R0,0 9,9"},
        {"/A gs /G Do", "knockout alpha 0.5 {clip R0,0 9,9 {fill Gray(0) R0,0 5,5}}"},
        {"/A gs /L Do", "group alpha 0.5 {clip R0,0 9,9 {fill Gray(0) R0,0 5,5}}"},
        {"/M gs 0 0 9 9 re f /N gs 0 0 1 1 re f",
         "mask {clip R0,0 9,9 {fill Gray(1) R0,0 5,5}} fill Gray(0) R0,0 9,9 fill Gray(0) R0,0 1,1"},
        {"/F Do 2 0 0 2 0 0 cm /F Do",
         "form [1 0 0 1 10 20] {fill Gray(0) R0,0 5,5} form [2 0 0 2 20 40] {fill Gray(0) R0,0 5,5}"},
    };
    for (const auto& c : cases) {
        const shared_ptr<IDOMFixedPage> page = drawPdf(c.content, objects);
        EXPECT_EQ(page ? describe(*page) : m_messages, std::string("clip R0,0 612,792 {") + c.expected + "}")
            << c.content;
    }
}

TEST_F(DOMDeviceTest, aSoftMaskThatIsChosenAgainIsShared) {
    const std::vector<std::string> objects = {
        "<</ExtGState<</M <</SMask<</S/Luminosity/G 6 0 R>>>>>>>>",
        "stream /Type/XObject/Subtype/Form/BBox[0 0 9 9]/Group<</S/Transparency/CS/DeviceGray>>\n1 g 0 0 5 5 re f"};
    const std::string marks = "/M gs 0 0 9 9 re f ";
    // Choosing the mask twice under the same matrix must give one group. After a shift by one unit
    // the mask lies elsewhere on the page, so a second group is right.
    for (const auto& [content, masks] : {std::pair{marks + marks, 1U}, {marks + "1 0 0 1 1 0 cm " + marks, 2U}}) {
        const shared_ptr<IDOMFixedPage> page = drawPdf(content, objects);
        ASSERT_TRUE(page) << m_messages;
        std::set<shared_ptr<IDOMNode>> groups;
        // The function returns false for each node, so the search never ends early and visits the
        // tree as a whole. The set holds pointers, so a shared group counts once.
        containsNode(*page, [&groups](IDOMNode& node) {
            if (const auto mask = dynamicCast<IDOMSoftMaskBrush>(getOpacityMaskOf(node)))
                groups.insert(mask->getTransparencyGroup());
            return false;
        });
        EXPECT_EQ(groups.size(), masks) << content;
    }
}

TEST_F(DOMDeviceTest, nothingIsBlendedInASpaceThatColoursCannotBeConvertedTo) {
    // The profile is made with the table from device colours to the connection space. Blending in
    // a group needs the opposite direction as well.
    CEDLString profile;
    IInputStream::readAllToString(createWhiteInkProfile(m_root.get(), cmsSigAToB0Tag)->getStream(), profile);
    const std::string form = "stream /Type/XObject/Subtype/Form/BBox[0 0 9 9]/Group<</S/Transparency/I true/CS";
    const shared_ptr<IDOMFixedPage> page = drawPdf(
        "/G Do", {"<</XObject<</G 6 0 R>>>>", form + "[/ICCBased 7 0 R]>>\n0 0 5 5 re f", "stream /N 4\n" + profile});
    ASSERT_TRUE(page) << m_messages;
    shared_ptr<IDOMNode> node = page->getFirstChild();
    // The walk follows first children only, past the scaling group and the clip, and ends with
    // null if there is no transparency group on the way.
    while (node && node->getNodeType() != eNodeTransparencyGroup)
        node = node->getFirstChild();
    ASSERT_TRUE(node) << describe(*page);
    // The profile is passed over in favour of the device space with the same number of components:
    // /N 4 leads to DeviceCMYK.
    EXPECT_EQ(static_cast<IDOMTransparencyGroup&>(*node).getColorSpace()->getColorSpaceType(), eColorSpaceDeviceCMYK);
}

TEST_F(DOMDeviceTest, paintsWithPatterns) {
    // After the resources follow objects 6 to 13: the tiles T and U, the gradient pattern A, the
    // mesh pattern M, the gradient, the form F, the mesh and the tile V. The mesh has vertices of
    // four bytes: flag, x, y and colour. Its data contains zero bytes, so the string's length of
    // 12 must be given explicitly.
    const std::vector<std::string> objects = {
        "<</ColorSpace<</U[/Pattern/DeviceGray]/I[/Indexed/DeviceGray 1.0<00ff>]>>/Pattern<</T 6 0 R/U 7 0 R/A 8 0 R/M "
        "9 0 R/V 13 0 R>>/Shading<</S 10 "
        "0 "
        "R>>/XObject"
        "<</F 11 0 R>>>>",
        "stream /PatternType 1/PaintType 1/TilingType 1/BBox[0 0 5 5]/XStep 5/YStep 5.01/Matrix[1 0 0 1 3 "
        "0]/Resources<<>>\n0.5 g 0 0 2 2 re f",
        "stream /PatternType 1/PaintType 2/TilingType 1/BBox[0 0 5 5]/XStep 5/YStep 5/Resources<<>>\n0 0 2 2 re f",
        "<</PatternType 2/Matrix[2 0 0 2 0 0]/Shading 10 0 R>>",
        "<</PatternType 2.0/Shading 12 0 R>>", // Some writers give all their numbers as reals.
        "<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 9 0]/Function<</FunctionType 2/Domain[0 1]/N 1>>>>",
        "stream /Type/XObject/Subtype/Form/BBox[0 0 99 99]/Resources<</Pattern<</T 6 0 R>>>>\n/Pattern cs /T scn 0 0 9 "
        "9 re f",
        "stream /ShadingType 4/ColorSpace/DeviceGray/BitsPerCoordinate 8/BitsPerComponent 8/BitsPerFlag "
        "8/Decode[0 9 0 9 0 1]\n" +
            std::string("\0\0\0\0\0\377\0\0\0\0\377\0", 12),
        "stream /PatternType 1/PaintType 2/TilingType 1/BBox[0 0 5 5]/XStep 5/YStep 5/Resources<</Shading<</S 10 0 "
        "R>>>>\n/S sh 0 0 2 2 re f",
    };
    // A pattern's matrix relates to the page, not to the matrix at the time of painting: under a
    // scale of 2 the rectangle grows to 18,18, while the tile keeps [1 0 0 1 3 0]. Inside a form,
    // the pattern and the rectangle stay in the form's coordinates, and the form carries the
    // scale.
    const struct {
        // Uncoloured tiles carry the colour given with them, Gray(0.25), and the marks inside
        // refer to it through a brush of their own kind. A gradient inside such a tile can't bring
        // colours, so it becomes a mask. The sh operator fills the clip with a margin around it: 0
        // to 27 becomes -2 to 29.
        const char *content, *expected;
    } cases[] = {
        {"2 0 0 2 0 0 cm /Pattern cs /T scn 0 0 9 9 re f",
         "fill tiles [1 0 0 1 3 0] {fill Gray(0.5) R0,0 2,2} R0,0 18,18"},
        {"/U cs 0.25 /U scn 0 0 9 9 re f", "fill tiles [1 0 0 1 0 0] Gray(0.25) {fill brush12 R0,0 2,2} R0,0 9,9"},
        {"/U cs 0.25 /V scn 0 0 9 9 re f",
         "fill tiles [1 0 0 1 0 0] Gray(0.25) {group mask {fill brush9[1 0 0 1 0 0] R-1.984,-1.984 6.984,6.984} "
         "{fill brush12 R-1.984,-1.984 6.984,6.984} fill brush12 R0,0 2,2} R0,0 9,9"},
        {"/Pattern cs /A scn 0 0 9 9 re f 0 g 0 0 1 1 re f", "fill brush9[2 0 0 2 0 0] R0,0 9,9 fill Gray(0) R0,0 1,1"},
        {"3 0 0 3 0 0 cm 0 0 9 9 re W n /S sh", "clip R0,0 27,27 {fill brush9[3 0 0 3 0 0] R-2,-2 29,29}"},
        {"/I cs 1 sc 0 0 9 9 re f", "fill Indexed(1) R0,0 9,9"},
        {"/Pattern cs /M scn 0 0 9 9 re f", "fill brush11[1 0 0 1 0 0] R0,0 9,9"},
        {"2 0 0 2 0 0 cm /F Do", "form [2 0 0 2 0 0] {fill tiles [1 0 0 1 3 0] {fill Gray(0.5) R0,0 2,2} R0,0 9,9}"},
    };
    for (const auto& c : cases) {
        const shared_ptr<IDOMFixedPage> page = drawPdf(c.content, objects);
        EXPECT_EQ(page ? describe(*page) : m_messages, std::string("clip R0,0 612,792 {") + c.expected + "}")
            << c.content;
    }
}

// Some writers count the line end behind a stream's data as data.
TEST_F(DOMDeviceTest, meshesEndWithTheirLastVertex) {
    // The data has 12 bytes for three vertices of four bytes each, then a carriage return and a
    // line feed. Those two bytes can't fill another vertex and must not count as one.
    const shared_ptr<IDOMFixedPage> page =
        drawPdf("/Pattern cs /M scn 0 0 9 9 re f",
                {"<</Pattern<</M<</PatternType 2/Shading 6 0 R>>>>>>",
                 "stream /ShadingType 4/ColorSpace/DeviceGray/BitsPerCoordinate 8/BitsPerComponent 8/BitsPerFlag "
                 "8/Decode[0 9 0 9 0 1]\n" +
                     std::string("\0\0\0\0\0\377\0\0\0\0\377\0\r\n", 14)});
    ASSERT_TRUE(page) << m_messages;
    const auto mark = dynamicCast<IDOMPathNode>(page->getFirstChild()->getFirstChild()->getFirstChild());
    // A mark of another kind gives null instead of a crash, and the assertion below then prints
    // the page.
    const auto mesh = dynamicCast<IDOMShadingPatternType4567Brush>(mark ? mark->getFill() : nullptr);
    ASSERT_TRUE(mesh) << describe(*page);
    EXPECT_EQ(mesh->getMeshEntries().size(), 3u);
}

// Each group places the next one twice. Without sharing, every level would double the page.
TEST_F(DOMDeviceTest, groupsThatComeAgainAndAgainAreShared) {
    // The last group would be reached 2^13 = 8192 times if every placement were unfolded, each
    // time with one path.
    constexpr int levels = 14;
    std::vector<std::string> objects{"<</XObject<</F 6 0 R>>>>"};
    // Group i is object i + 5, because the resources come first as object 5; its successor is
    // therefore object i + 6. Only the last group paints.
    for (int i = 1; i <= levels; ++i)
        objects.push_back("stream /Subtype/Form/BBox[0 0 9 9]/Group<</S/Transparency>>/Resources<</XObject<</F " +
                          std::to_string(i + 6) + " 0 R>>>>\n" + (i == levels ? "0 0 9 9 re f" : "/F Do /F Do"));
    const shared_ptr<IDOMFixedPage> page = drawPdf("/F Do", objects);
    ASSERT_TRUE(page) << m_messages;
    size_t paths = 0;
    // A lambda can't name itself, so it receives itself as its first argument in order to recurse.
    const auto count = [&](auto&& self, IDOMNode& parent) -> void {
        for (IDOMNode* node = parent.firstChild(); node; node = node->nextSibling()) {
            paths += node->getNodeType() == eNodePath;
            self(self, *node);
        }
    };
    count(count, *page);
    // The lower bound makes sure that the rectangle wasn't lost. The upper one lies well below
    // 8192, so it fails if the groups are unfolded, yet leaves open at which level sharing begins.
    EXPECT_GT(paths, 0u);
    EXPECT_LT(paths, 2000u);
}

TEST_F(DOMDeviceTest, showsText) {
    // F renames three codes, U has a ToUnicode map with good and bad entries, D is a Type 3 font,
    // V is vertical, and Z is a symbol font. D's glyphs a, c and e begin with d1 and so take the
    // text's colour, while b and d begin with d0 and bring their own. Glyph e also sets an alpha,
    // which text alone can't express.
    const std::vector<std::string> objects = {
        "<</Font<</F 6 0 R/U 7 0 R/D 9 0 R/V 12 0 R/Z<</Subtype/Type1/BaseFont/ZapfDingbats>>>>/ExtGState<</G<</ca "
        "0.5>>/H<</CA 0.5>>>>>>",
        "<</Type/Font/Subtype/Type1/BaseFont/Courier/Encoding<</Differences[65/alpha 70/oneoldstyle 90/f_f_i]>>>>",
        "<</Type/Font/Subtype/Type1/BaseFont/Courier/ToUnicode 8 0 R>>",
        "stream \n2 beginbfchar %\n <41> <00660069>% a ligature\n<47> <1d400> endbfchar 3 beginbfrange <30> <31> "
        "<d800> <42> <44> "
        "<0058> "
        "<70> <72> <d7ff> endbfrange 1 begincidchar <46> 90 endcidchar 4 beginbfchar <5> <0070> <5 1> <71> <zz> <0041> "
        "<53> /s endbfchar 3 beginbfrange <61> <6f> <d835dc4e> <55> <54> <0041> <55> <57> [<0075> <0 076>] endbfrange "
        "3 beginbfchar <0041> <005a> <004a> <002d> <014b> <005a> endbfchar",
        "<</Type/Font/Subtype/Type3/FontBBox[0 0 0 0]/FontMatrix[0.1 0 0 0.1 0 0]/CharProcs<</a 10 0 R/b 11 0 R"
        "/c 13 0 R/d 14 0 R/e 15 0 R>>/Encoding<</Differences[97/a/b/c/d/e]>>/FirstChar 97/LastChar 101/Widths[10 10 "
        "10 10 10]/Resources<</Shading<</S<</ShadingType 2/ColorSpace"
        "/DeviceGray/Coords[0 0 9 0]/Function<</FunctionType 2/Domain[0 1]/N 1>>>>>>>>>>",
        "stream \n10 0 0 0 8 8 d1 1 0 0 rg 0 0 8 8 re f /S sh",
        "stream \n10 0 d0 1 0 0 rg 0 0 8 8 re f",
        "<</Type/Font/Subtype/Type0/Encoding/Identity-V/DescendantFonts[<</Subtype/CIDFontType0/BaseFont/Mincho"
        "/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)/Supplement 2>>>>]>>",
        "stream \n10 0 0 0 8 8 d1 0 0 8 8 re f 0 0 4 4 re f",
        "stream \n10 0 d0 1 0 0 rg 0 0 8 8 re f 0 0 4 4 re f",
        "stream \n10 0 0 0 8 8 d1 /G gs 0 0 8 8 re f 0 0 4 4 re f",
    };
    // Strings that continue in the same style merge into one text node; a new line or colour
    // starts another. The glyphs of F are 0.6 em wide, so after B at size 10 the next text starts
    // at x = 6, and after the four glyphs of ACEF at 24. Characters come from glyph names or the
    // ToUnicode map; where an entry is unusable, as for K, q and r, the code's own character
    // remains.
    const struct {
        // In U, <61> maps to d835 dc4e, so g, six codes on, gives d835 dc54, which is U+1D454. The
        // code after it would reach U+1D455, which Unicode leaves unassigned in favour of U+210E.
        // Glyphs with colours of their own leave hidden text for searching, followed by their
        // marks. With alpha, several pieces in one text object share a knockout group, so
        // overlapping glyphs don't darken each other.
        const char *content, *expected;
    } cases[] = {
        {"BT /F 10 Tf 20 30 Td (Hello) Tj ( t) Tj [(he) 5 (re)] TJ ET",
         "text Gray(0) [10 0 0 -10 20 30] 'Hello there'"},
        {"BT /F 10 Tf (A) Tj 0 12 Td (B) Tj 1 g (C) Tj ET",
         "text Gray(0) [10 0 0 -10 0 0] '\u03b1' text Gray(0) [10 0 0 -10 0 12] 'B' "
         "text Gray(1) [10 0 0 -10 6 12] 'C'"},
        {"BT /F 10 Tf (Z) Tj ET", "text Gray(0) [10 0 0 -10 0 0] 'ffi'"},
        {"BT /U 10 Tf (G) Tj ET", "text Gray(0) [10 0 0 -10 0 0] '\U0001d400'"},
        {"BT /F 10 Tf (F) Tj ET", "text Gray(0) [10 0 0 -10 0 0] '1'"},
        // Codes that are longer than they need to be, beside one that isn't, and one that is of no simple font
        {"BT /U 10 Tf (JAK) Tj ET", "text Gray(0) [10 0 0 -10 0 0] '-fiK'"},
        {"BT /U 10 Tf (qr) Tj ET", "text Gray(0) [10 0 0 -10 0 0] 'qr'"},
        {"BT /U 10 Tf (ghi) Tj ET", "text Gray(0) [10 0 0 -10 0 0] '\U0001d454\u210e\U0001d456'"},
        {"BT /U 10 Tf (ACEF) Tj 3 Tr (B) Tj ET",
         "text Gray(0) [10 0 0 -10 0 0] 'fiYEZ' hidden text [10 0 0 -10 24 0] 'X'"},
        // A CMap with entries that are cut short, or can't be read
        {"BT /U 10 Tf (PQSUVW) Tj ET", "text Gray(0) [10 0 0 -10 0 0] 'pqSuvW'"},
        {"BT /Z 10 Tf (4) Tj ET", "text Gray(0) [10 0 0 -10 0 0] '\u2714'"},
        // Glyphs that are drawn: with the text's colour, and with their own
        {"BT /D 10 Tf (aa) Tj (ab) Tj ET",
         "text Gray(0) [10 0 0 -10 0 0] 'aaa' hidden text [10 0 0 -10 30 0] 'b' fill RGB(1 0 0) R30,0 38,8"},
        {"BT /D 10 Tf 3 Tr (ab) Tj ET", "hidden text [10 0 0 -10 0 0] 'ab'"},
        {"/G gs BT /D 10 Tf (a) Tj ET", "text Gray(0) alpha 0.5 [10 0 0 -10 0 0] 'a'"},
        // A shape is painted once, whatever it consists of; a drawing's marks show through each other. Shapes stay text
        // unless they need what only the page has.
        {"/G gs BT /D 10 Tf (cd) Tj ET",
         "knockout {text Gray(0) alpha 0.5 [10 0 0 -10 0 0] 'c' hidden text [10 0 0 -10 10 0] 'd' "
         "group {fill RGB(1 0 0) alpha 0.5 R10,0 18,8 fill RGB(1 0 0) alpha 0.5 R10,0 14,4}}"},
        {"/G gs BT /D 10 Tf (ab) Tj ET", "knockout {text Gray(0) alpha 0.5 [10 0 0 -10 0 0] 'a' "
                                         "hidden text [10 0 0 -10 10 0] 'b' fill RGB(1 0 0) alpha 0.5 R10,0 18,8}"},
        {"/G gs BT /D 10 Tf (e) Tj ET", "knockout {hidden text [10 0 0 -10 0 0] 'e' "
                                        "knockout {fill Gray(0) alpha 0.5 R0,0 8,8 fill Gray(0) alpha 0.5 R0,0 4,4}}"},
        // Text that is stroked, or clips
        {"BT /F 10 Tf 2 Tr [(a) -100 (b)] TJ ET 0 0 5 5 re S",
         "text Gray(0) [10 0 0 -10 0 0] 'ab' stroke Gray(0) {outlines [10 0 0 -10 0 0] 'ab'} "
         "stroke Gray(0) R0,0 5,5"},
        {"1 0 0 RG BT /F 10 Tf 2 Tr (ab) Tj ET", // in two colours it matters which glyph covers which
         "text Gray(0) [10 0 0 -10 0 0] 'a' stroke RGB(1 0 0) {outlines [10 0 0 -10 0 0] 'a'} "
         "text Gray(0) [10 0 0 -10 6 0] 'b' stroke RGB(1 0 0) {outlines [10 0 0 -10 6 0] 'b'}"},
        {"q BT /F 10 Tf 7 Tr (a) Tj 0 9 Td (b) Tj ET 0 0 5 5 re f Q 0 0 6 6 re f",
         "clip {outlines [10 0 0 -10 0 0] 'a' outlines [10 0 0 -10 0 9] 'b'} {fill Gray(0) R0,0 5,5} "
         "fill Gray(0) R0,0 6,6"},
        {"BT /F 10 Tf 7 Tr ( ) Tj ET 0 0 9 9 re W n 0 0 5 5 re f", "clip R0,0 9,9 {fill Gray(0) R0,0 5,5}"},
        {"/H gs BT /F 10 Tf 1 Tr (a) Tj ET", "group alpha 0.5 {stroke Gray(0) {outlines [10 0 0 -10 0 0] 'a'}}"},
        // Columns; the collection tells the characters
        {"BT /V 10 Tf 50 90 Td <034b034d> Tj ET", "text Gray(0) sideways [0 -10 -10 0 50 90] '\u3042\u3044'"},
        {"/G gs BT /F 10 Tf (a) Tj ET BT (a) Tj 0 9 Td (b) Tj ET",
         "text Gray(0) alpha 0.5 [10 0 0 -10 0 0] 'a' knockout {text Gray(0) alpha 0.5 [10 0 0 -10 0 0] 'a' "
         "text Gray(0) alpha 0.5 [10 0 0 -10 0 9] 'b'}"},
    };
    for (const auto& c : cases) {
        const shared_ptr<IDOMFixedPage> page = drawPdf(c.content, objects);
        // Clips to the page's box surround these cases too, while a clip made from text appears
        // inside that clip with the glyph outlines.
        EXPECT_EQ(page ? describe(*page) : m_messages, std::string("clip R0,0 612,792 {") + c.expected + "}")
            << c.content;
    }
}

TEST_F(DOMDeviceTest, damagedContentCostsOnlyItself) {
    // The image declares 77 bits for each component, a depth that PDF doesn't have. It serves the
    // case /I Do.
    const std::vector<std::string> objects = {
        "<</XObject<</I 6 0 R>>>>",
        "stream /Type/XObject/Subtype/Image/Width 2/Height 2/BitsPerComponent 77/ColorSpace/DeviceGray\n0123",
    };
    // The cases cover missing resources, operators with too few or wrong operands, an unknown
    // operator, a bad image and stray delimiters. None may swallow the rectangle that follows.
    for (const char* damage :
         {"/Missing gs", "(x) w", "1 2 re", "3 nonsense", "/I Do", "/Missing Do", "/Missing cs", "> ]"}) {
        const shared_ptr<IDOMFixedPage> page =
            drawPdf("0 0 1 1 re f " + std::string(damage) + " 2 0 1 1 re f", objects);
        EXPECT_EQ(page ? describe(*page) : m_messages,
                  "clip R0,0 612,792 {fill Gray(0) R0,0 1,1 fill Gray(0) R2,0 3,1}")
            << damage;
        // Damage must not pass in silence: besides both rectangles, there has to be some message.
        EXPECT_NE(m_messages, "") << damage;
    }
}

TEST_F(DOMDeviceTest, placesImages) {
    const std::vector<std::string> objects = {
        "<</XObject<</G 6 0 R/S 7 0 R/M 8 0 R/E 10 0 R/I 11 0 R>>>>",
        "stream /Type/XObject/Subtype/Image/Width 2/Height 2/BitsPerComponent 8/ColorSpace/DeviceGray"
        "/Filter/ASCIIHexDecode\n01020304>",
        "stream /Type/XObject/Subtype/Image/Width 8/Height 1/ImageMask true/BitsPerComponent 8/Filter/ASCIIHexDecode"
        "\nF0>",
        "stream /Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB/SMask 9 0 R"
        "/Filter/ASCIIHexDecode\nAABBCC>",
        "stream /Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray"
        "/Filter/ASCIIHexDecode\n80>",
        "stream /Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/Mask 7 0 R"
        "/Filter[/ASCIIHexDecode/RunLengthDecode]\n007780>",
        "stream /Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace[/Indexed/DeviceGray "
        "99999<00>]"
        "/Filter/ASCIIHexDecode\n07>",
    };
    // Each image fills the unit square, and its matrix turns it over because rows start at the
    // top: a height of 20 becomes -20 with an offset of 20. A stencil paints where its bits are 0,
    // so F0 arrives inverted as a mask of 0f; the soft mask's 80 stays as it is.
    const struct {
        // The indexed image claims 99,999 as its highest index but has a table of one byte; its
        // sample 07 must still come through as it is. The last two cases repeat the plain image
        // and the stencil as inline images with abbreviated keys.
        const char *content, *expected;
    } cases[] = {
        {"10 0 0 20 0 0 cm /G Do", "fill image <0102 0304> [10 0 0 -20 0 20] R0,0 1,1"},
        {"0.5 g 10 0 0 20 0 0 cm /S Do", "fill masked <0f> Gray(0.5) [10 0 0 -20 0 20] R0,0 1,1"},
        {"10 0 0 20 0 0 cm /M Do", "fill masked <80> image <aabbcc> [10 0 0 -20 0 20] R0,0 1,1"},
        {"10 0 0 20 0 0 cm /E Do", "fill masked <0f> image <77> [10 0 0 -20 0 20] R0,0 1,1"},
        {"10 0 0 20 0 0 cm /I Do", "fill image <07> [10 0 0 -20 0 20] R0,0 1,1"},
        {"10 0 0 20 0 0 cm BI /W 2 /H 1 /BPC 4 /CS /G /F /AHx ID 0F> EI", "fill image <0f> [10 0 0 -20 0 20] R0,0 1,1"},
        {"0.5 g 10 0 0 20 0 0 cm BI /W 8 /H 1 /IM true /BPC 8 /F /AHx ID F0> EI",
         "fill masked <0f> Gray(0.5) [10 0 0 -20 0 20] R0,0 1,1"},
    };
    for (const auto& c : cases) {
        const shared_ptr<IDOMFixedPage> page = drawPdf(c.content, objects);
        EXPECT_EQ(page ? describe(*page) : m_messages, std::string("clip R0,0 612,792 {") + c.expected + "}")
            << c.content;
    }
}

} // namespace
} // namespace DrunVexa
