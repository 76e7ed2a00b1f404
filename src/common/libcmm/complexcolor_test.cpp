/*
 * Checks the reductions of DeviceN and Indexed colours by comparing component values with ones
 * worked out by hand or by converting step by step. The fixture builds small ink spaces over a
 * shared CMYK alternate, in which an ink other than Cyan and Black is defined as a mix of full
 * magenta and yellow. The tests make colours in these spaces, pass them to the converter or to the
 * free functions, and read the results back through one comparing helper.
 */
#include "common/libcmm/complexcolor.h"

#include "dom/domclassid.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domfunction.h"
#include "dom/nodes/dompath.h"
#include "dom/domtest.h"

using namespace DIZ;

namespace {

class ComplexColors : public DOMTest {
protected:
    using Settings = IDOMImageSpotMergerFilter::Data;

    shared_ptr<IDOMColorSpaceDeviceN> space(const CEDLVector<CEDLString>& names) {
        CEDLVector<IDOMColorSpaceDeviceN::CColorantInfo> colorants(names.size());
        for (uint32_t i = 0; i < names.size(); ++i) {
            colorants[i].name = names[i];
            // This is the default look of a full tint, so "Red", "Blue" and even "Magenta" get it.
            // Expected values of 0, 1, 1, 0 below come from here.
            colorants[i].components = {0, 1, 1, 0};
            if (names[i] == "Cyan")
                colorants[i].components = {1, 0, 0, 0};
            if (names[i] == "Black")
                colorants[i].components = {0, 0, 0, 1};
        }
        return IDOMColorSpaceDeviceN::createFromColorantInfo(factory, colorants, cmyk);
    }
    static Settings settings(bool mergeSpots) {
        Settings settings;
        settings.useColorantList = mergeSpots;
        // The single conversion keeps its default space, and so stands for the alternate, which is
        // CMYK here.
        settings.conversions.resize(1);
        return settings;
    }
    static CEDLVector<float> values(const shared_ptr<IDOMColor>& color) {
        CEDLVector<float> values;
        for (uint32_t i = 0; i < color->getColorSpace()->getNumComponents(); ++i)
            values.push_back(color->getComponentValue(i));
        return values;
    }
    static void expectValues(const shared_ptr<IDOMColor>& color, const CEDLVector<float>& expected) {
        const auto found = values(color);
        // A fatal failure leaves just this helper, before the loop could read past the shorter
        // list. The calling test goes on.
        ASSERT_EQ(found.size(), expected.size());
        for (uint32_t i = 0; i < found.size(); ++i)
            EXPECT_NEAR(found[i], expected[i], 0.001) << "component " << i;
    }
    shared_ptr<IDOMColor> color(const shared_ptr<IDOMColorSpace>& space, const CEDLVector<float>& values) {
        return IDOMColor::createFromVector(factory, space, 1, values);
    }

    // These initialisers run while the fixture is constructed, so the factory has to be there by
    // then; SetUp would be too late.
    shared_ptr<IDOMColorSpace> cmyk = IDOMColorSpaceDeviceCMYK::create(factory);
    shared_ptr<IDOMColorSpace> rgb = IDOMColorSpaceDeviceRGB::create(factory);
};

TEST_F(ComplexColors, converter) {
    EXPECT_FALSE(CComplexColorConverter(factory, space({"Cyan", "Red"}), settings(false)).needsProcessing());

    CComplexColorConverter withoutNone(factory, space({"Cyan", "None"}), settings(false));
    // The tint of 0.9 belongs to "None" and vanishes, which leaves a space of one component.
    expectValues(withoutNone.convertColor(color(space({"Cyan", "None"}), {0.4f, 0.9f})), {0.4f});

    auto spot = space({"Cyan", "Red"});
    CComplexColorConverter merging(factory, spot, settings(true));
    // Half of Cyan gives 0.5, 0, 0, 0 and half of Red gives 0, 0.5, 0.5, 0, which are mixed into
    // one CMYK colour.
    expectValues(merging.convertColor(color(spot, {0.5f, 0.5f})), {0.5f, 0.5f, 0.5f, 0});

    // Merging is on, but the one spot is on the list of names to keep. So the space keeps its two
    // components, and converting is an error instead of a plain copy.
    Settings keep = settings(true);
    keep.keepNames = {"Red"};
    CComplexColorConverter keeping(factory, spot, keep);
    EXPECT_FALSE(keeping.needsProcessing());
    EXPECT_EQ(keeping.getTargetSpace()->getNumComponents(), 2);
    EXPECT_EQ(errorOf([&] { keeping.convertColor(color(spot, {0, 0})); }), errGeneral);
}

TEST_F(ComplexColors, processInksTakeEachStep) {
    const auto inks = space({"Cyan", "Magenta", "Yellow", "Black"});
    Settings steps = settings(false);
    steps.conversions.resize(2);
    steps.conversions[0].space = rgb;
    steps.conversions[1].space = cmyk;
    const CComplexColorConverter converter(factory, inks, steps);
    // These are the same tints as the floats below, for example 51 / 255 = 0.2.
    const uint8_t bytes[] = {51, 102, 153, 26};
    // The reference starts as plain CMYK and takes the steps one by one, so the converter has to
    // treat the four inks as process channels, whatever components the fixture gave them.
    auto expected = color(cmyk, {0.2F, 0.4F, 0.6F, 26 / 255.0F});
    for (const auto& step : steps.conversions)
        expected->convertToColorSpace(step.space, step.intent, step.blackPointCompensation, factory);
    expectValues(converter.convertColor(color(inks, {0.2F, 0.4F, 0.6F, 26 / 255.0F})), values(expected));
    uint8_t converted[4];
    converter.convertPixels8(1, bytes, converted, false);
    // A difference of one level is accepted, because the bytes are rounded.
    for (uint32_t i = 0; i < 4; ++i)
        EXPECT_NEAR(converted[i], expected->getComponentValue(i) * 255, 1) << i;
}

TEST_F(ComplexColors, reductions) {
    auto spot = space({"Cyan", "Red"});
    expectValues(simplifyComplexColor(factory, color(spot, {0, 1})), {0, 1, 1, 0});
    // With two inks an entry takes two bytes, so entry 0 is 0, 0 and entry 1 is 0, 255, or full
    // Red.
    auto palette = IDOMColorSpaceIndexed::createFromTable(factory, spot, {0, 0, 0, 255});
    // Removing the index stops at the DeviceN space, while simplifying goes on to its alternate.
    expectValues(deindexColor(factory, color(palette, {1})), {0, 1});
    expectValues(simplifyComplexColor(factory, color(palette, {1})), {0, 1, 1, 0});
    EXPECT_FALSE(simplifyComplexColor(factory, color(space({"None"}), {1})));
    EXPECT_TRUE(isAllNoneColorSpace(space({"None"})));
    EXPECT_FALSE(isAllNoneColorSpace(palette));
    EXPECT_FALSE(deviceNHasIneffectiveColorant(space({"Cyan", "None"})));
}

TEST_F(ComplexColors, blackStaysBlack) {
    IDOMImageSpotMergerFilter::CProcessConversion toCMYK, toRGB;
    toCMYK.space = cmyk;
    toRGB.space = rgb;
    auto black = color(rgb, {0, 0, 0});
    // The colour is replaced through the reference, so it has to be set anew before the next case.
    EXPECT_TRUE(preserveBlack(factory, black, toCMYK));
    expectValues(black, {0, 0, 0, 1});
    EXPECT_EQ(black->getComponentValue(2), 0); // Not even a trace of yellow is added.
    black = color(cmyk, {0, 0, 0, 1});
    EXPECT_TRUE(preserveBlack(factory, black, toRGB));
    expectValues(black, {0, 0, 0});
    // Black at full tint counts as pure as long as the other ink is at zero; a tint of 0.2 is
    // enough to spoil it.
    auto ink = color(space({"Black", "Red"}), {1, 0});
    EXPECT_TRUE(preserveBlack(factory, ink, toCMYK));
    expectValues(ink, {0, 0, 0, 1});
    auto dirty = color(space({"Black", "Red"}), {1, 0.2f});
    EXPECT_FALSE(preserveBlack(factory, dirty, toCMYK));
}

TEST_F(ComplexColors, spotsThatNobodyUsesPaintNothing) {
    auto path = createInstance<IDOMPathNode>(factory, classid::CDOMPathNode);
    EXPECT_TRUE(findSpotColours(factory, path).empty());
    auto output = createProcessAndSpotColorSpace(factory, cmyk, {"Red"}, path);
    EXPECT_EQ(output->getColorantName(0), "Cyan");
    EXPECT_EQ(output->getColorantName(4), "Red");
    // Red is in the space, but the tree gives it no look, so even a full tint adds no ink.
    expectValues(simplifyComplexColor(factory, color(output, {0, 0, 0, 0, 1})), {0, 0, 0, 0});
}

TEST_F(ComplexColors, spotsLookAsTheyDoOnThePage) {
    auto path = createInstance<IDOMPathNode>(factory, classid::CDOMPathNode);
    const auto spot = space({"Cyan", "Red"});
    path->setFill(IDOMSolidColorBrush::create(factory, color(rgb, {1, 1, 1})));
    // The spot space is reached through the palette of the stroke. The RGB fill adds nothing to
    // the list, hence the count of one.
    path->setStroke(IDOMSolidColorBrush::create(
        factory, color(IDOMColorSpaceIndexed::createFromTable(factory, spot, {0, 0, 0, 255}), {1})));
    ASSERT_EQ(findSpotColours(factory, path).size(), 1u);
    const auto output = createProcessAndSpotColorSpace(factory, cmyk, {"Blue", "Red"}, path);
    // Blue takes component 4 though the tree lacks it, so Red is component 5 and still has its
    // look from the stroke.
    expectValues(simplifyComplexColor(factory, color(output, {0, 0, 0, 0, 0, 1})), {0, 1, 1, 0});
}

} // namespace
