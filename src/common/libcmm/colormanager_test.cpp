/*
 * Checks the colour manager from outside: known colours, gamuts, sample depths, settings, what
 * profiles tell, calibrated spaces, PostScript arrays and device links. The fixture gets the
 * manager from its factory together with the common spaces, and the tests send values through it
 * and compare numbers or error codes. Profiles with special contents are built with Little CMS,
 * handed to takeProfile and wrapped in an ICCBased space, because conversions take spaces and not
 * profiles. Several tests change the manager's settings and don't put them back, so they count on
 * a manager that no other test shares.
 */
#include "common/libcmm/colormanager.h"
#include "common/libcmm/printerprofile.h"
#include "common/libcmm/testprofiles.h"

#include "common/support/bitscaler.h"
#include "dom/paint/domcolorspace.h"
#include "dom/domtest.h"
#include "platform/workbudget.h"

#include <random>

using namespace DIZ;

namespace {

// What the three device spaces convert to depends on the manager's defaults at the time of the
// call, so a test that changes a default changes the meaning of these members too.
class ColorManager : public DOMTest {
protected:
    shared_ptr<IColorManager> manager = IColorManager::create(factory);
    shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(factory);
    shared_ptr<IDOMColorSpace> rgb = IDOMColorSpaceDeviceRGB::create(factory);
    shared_ptr<IDOMColorSpace> cmyk = IDOMColorSpaceDeviceCMYK::create(factory);
    shared_ptr<IDOMColorSpace> sRGB = IDOMColorSpacesRGB::create(factory);
    // The white point is D50, that of the ICC connection space, so relative colorimetric results
    // can be held against Lab values without further adaptation.
    shared_ptr<IDOMColorSpace> d50Lab =
        IDOMColorSpaceLAB::create(factory, 0.9642f, 1, 0.8249f, 0, 0, 0, -128, 127, -128, 127);
};

// The tolerance belongs to the row. It is 0 from DeviceRGB to sRGB, because the one stands for the
// other and the values must come through untouched. The last row is the sRGB curve: ((0.5 + 0.055)
// / 1.055) ^ 2.4 = 0.214.
TEST_F(ColorManager, knownColorsArriveWhereTheyShould) {
    const struct {
        shared_ptr<IDOMColorSpace> from, to;
        std::vector<float> in, out;
        float tolerance;
    } cases[] = {
        {sRGB, d50Lab, {1, 1, 1}, {100, 0, 0}, 0.3f},
        {sRGB, d50Lab, {1, 0, 0}, {54.29f, 80.8f, 69.9f}, 0.5f},
        {sRGB, d50Lab, {0, 0, 1}, {29.57f, 68.3f, -112.0f}, 0.5f},
        {d50Lab, sRGB, {54.29f, 80.8f, 69.9f}, {1, 0, 0}, 0.02f},
        {rgb, sRGB, {0.3f, 0.6f, 0.9f}, {0.3f, 0.6f, 0.9f}, 0},
        {gray, rgb, {0.5f}, {0.5f, 0.5f, 0.5f}, 0.01f},
        {cmyk, d50Lab, {0, 0, 0, 0}, {100, 0, 0}, 6},
        {sRGB, IDOMColorSpacescRGB::create(factory), {0.5f, 0.5f, 0.5f}, {0.214f, 0.214f, 0.214f}, 0.002f},
    };
    for (const auto& c : cases) {
        // The expected colour gives the number of destination components, so a row must list all
        // of them or convertColors writes past the end.
        std::vector<float> out(c.out.size());
        manager->convertColors(1, false, c.from, c.to, eIntentRelativeColorimetric, eBPCDefault, c.in.data(),
                               out.data());
        for (size_t i = 0; i < out.size(); ++i)
            EXPECT_NEAR(out[i], c.out[i], c.tolerance) << c.from->getColorSpaceType() << c.to->getColorSpaceType() << i;
    }
}

// Printers print these with black ink alone.
TEST_F(ColorManager, graysStayNeutral) {
    for (int i = 0; i <= 100; ++i) {
        const float in = float(i) / 100;
        float out[3];
        manager->convertColors(1, false, gray, sRGB, eIntentRelativeColorimetric, eBPCDefault, &in, out);
        // The three values are compared exactly, because a difference in the last bit would
        // already make the gray a colour.
        EXPECT_TRUE(out[0] == out[1] && out[1] == out[2]) << in;
    }
}

TEST_F(ColorManager, profilesNameTheirColorants) {
    EXPECT_EQ(manager->getProfileColorantNames(sRGB), (CEDLVector<CEDLString>{"Red", "Green", "Blue"}));
    // The profile has five channels both times. A list of five names is returned as it stands, and
    // one of four leaves a channel without a name, which is an error.
    for (const uint32_t listed : {5U, 4U}) {
        const CEDLVector<CEDLString> names{"Cyan", "Magenta", "Yellow", "Black", "Orange"};
        cmsNAMEDCOLORLIST* const list = cmsAllocNamedColorList(nullptr, listed, 0, "", "");
        for (uint32_t i = 0; i < listed; ++i) {
            cmsUInt16Number lab[3] = {};
            cmsAppendNamedColor(list, names[i].c_str(), lab, nullptr);
        }
        const cmsHPROFILE handle = cmsCreateProfilePlaceholder(nullptr);
        cmsSetDeviceClass(handle, cmsSigOutputClass);
        // The header is filled in by hand because a placeholder profile starts out empty. The
        // channel count of the space comes from this signature.
        cmsSetColorSpace(handle, cmsSig5colorData);
        cmsSetPCS(handle, cmsSigLabData);
        cmsWriteTag(handle, cmsSigColorantTableTag, list);
        // Writing a tag stores a copy, so the list, and the pipeline below, are still owned here
        // and must be freed.
        cmsFreeNamedColorList(list);
        cmsPipeline* const toLab = cmsPipelineAlloc(nullptr, 5, 3);
        // Null curves are identities. The grid has 2 points along each of 5 axes, which makes 32
        // nodes, and without a table they are all zero. The colours don't matter here, but the
        // profile needs a table to be accepted as a colour space.
        for (cmsStage* stage :
             {cmsStageAllocToneCurves(nullptr, 5, nullptr), cmsStageAllocCLut16bit(nullptr, 2, 5, 3, nullptr),
              cmsStageAllocToneCurves(nullptr, 3, nullptr)})
            cmsPipelineInsertStage(toLab, cmsAT_END, stage);
        // The pipeline owns the stages that were inserted, so freeing it frees them as well.
        cmsWriteTag(handle, listed == 5 ? cmsSigAToB0Tag : cmsSigAToB1Tag, toLab); // Any intent is enough.
        cmsPipelineFree(toLab);
        const auto space = IDOMColorSpaceICCBased::create(factory, takeProfile(factory, handle));
        if (listed == 5)
            EXPECT_EQ(manager->getProfileColorantNames(space), names);
        else
            EXPECT_EQ(errorOf([&] { manager->getProfileColorantNames(space); }), errColorantName);
    }
}

TEST_F(ColorManager, oneTableOfAProfileServesAllIntents) {
    // The table is stored under the tag for relative colorimetric alone, so the perceptual and
    // saturation intents must fall back to it.
    const auto space = IDOMColorSpaceICCBased::create(factory, createWhiteInkProfile(factory, cmsSigAToB1Tag));
    const float black[] = {0, 0, 0, 1};
    for (const eRenderingIntent intent : {eIntentPerceptual, eIntentRelativeColorimetric, eIntentSaturation}) {
        float converted[3] = {};
        manager->convertColors(1, false, space, sRGB, intent, eBPCDefault, black, converted);
        // A full fourth component has to come out light. If the table were passed over and the
        // component taken for ordinary black ink, the value would be near 0.
        EXPECT_NEAR(converted[0], 1, 0.02) << intent;
    }
}

// Some of these were written with the bytes in the wrong order.
TEST_F(ColorManager, intentsOfProfilesAreInTheLowerHalfOfTheirField) {
    const cmsHPROFILE handle = cmsCreate_sRGBProfile();
    // The field becomes 0x01000002. Its lower 16 bits are 2, which is saturation, and the upper
    // ones must be ignored.
    cmsSetHeaderRenderingIntent(handle, 0x01000000 | INTENT_SATURATION);
    const auto space = IDOMColorSpaceICCBased::create(factory, takeProfile(factory, handle));
    EXPECT_EQ(manager->getProfileRenderingIntent(space), eIntentSaturation);
}

TEST_F(ColorManager, refusesProfilesThatConvertNothing) {
    const cmsHPROFILE handle = cmsCreate_sRGBProfile();
    // Writing null removes the tag, which leaves a matrix profile with curves for red and blue but
    // none for green.
    cmsWriteTag(handle, cmsSigGreenTRCTag, nullptr);
    const cmsHPROFILE ofNames = cmsCreate_sRGBProfile();
    // The class now promises a list of named colours, while the profile still holds a matrix and
    // curves. Both profiles must be refused when the space is created, before anything is
    // converted.
    cmsSetDeviceClass(ofNames, cmsSigNamedColorClass);
    for (const auto& profile : {takeProfile(factory, handle), takeProfile(factory, ofNames)})
        EXPECT_EQ(errorOf([&] { IDOMColorSpaceICCBased::create(factory, profile); }), errBadColorSpace);
}

TEST_F(ColorManager, gamuts) {
    // The number of colours follows from the length of the list, so six values in Lab are two
    // colours.
    const auto fits = [&](const shared_ptr<IDOMColorSpace>& from, const shared_ptr<IDOMColorSpace>& to,
                          const std::vector<float>& colors) {
        return manager->isInGamut(int32_t(colors.size()) / from->getNumComponents(), from, to,
                                  eIntentRelativeColorimetric, eBPCDefault, colors.data());
    };
    EXPECT_TRUE(fits(d50Lab, sRGB, {50, 10, 10, 90, 0, 0}));
    // The first colour fits and the second doesn't, so a single colour outside is enough for the
    // answer to be false.
    EXPECT_FALSE(fits(d50Lab, sRGB, {50, 10, 10, 50, 120, -120}));
    EXPECT_TRUE(fits(cmyk, d50Lab, {1, 0, 0, 0}));
    EXPECT_TRUE(fits(sRGB, cmyk, {0.6f, 0.5f, 0.4f}));
    // Pure blue of a monitor is beyond the inks of the default CMYK profile, while the muted
    // colour above is within them.
    EXPECT_FALSE(fits(sRGB, cmyk, {0, 0, 1}));
    EXPECT_TRUE(fits(rgb, sRGB, {0, 0, 1}));
}

TEST_F(ColorManager, samplesOfAllDepthsConvertAlike) {
    // Makes an sRGB profile whose three curves are replaced by a straight line between two values.
    // With 65535 first and 0 last, a sample of 0 gives full light and 255 gives none.
    const auto createRGB = [&](uint16_t first, uint16_t last) {
        const uint16_t values[] = {first, last};
        cmsToneCurve* const curve = cmsBuildTabulatedToneCurve16(nullptr, 2, values);
        const cmsHPROFILE profile = cmsCreate_sRGBProfile();
        for (const cmsTagSignature tag : {cmsSigRedTRCTag, cmsSigGreenTRCTag, cmsSigBlueTRCTag})
            cmsWriteTag(profile, tag, curve);
        cmsFreeToneCurve(curve);
        return IDOMColorSpaceICCBased::create(factory, takeProfile(factory, profile));
    };
    const auto negative = createRGB(65535, 0), linear = createRGB(0, 65535);
    // The fixed seed gives the same samples in each run, so a failure can be repeated.
    std::mt19937 random(1);
    const std::pair<shared_ptr<IDOMColorSpace>, shared_ptr<IDOMColorSpace>> ends[] = {
        {sRGB, cmyk}, {cmyk, sRGB},     {sRGB, d50Lab}, {d50Lab, sRGB},  {gray, rgb},
        {sRGB, rgb},  {negative, cmyk}, {linear, cmyk}, {linear, d50Lab}};
    constexpr uint32_t count = 50;
    for (const auto& [from, to] : ends) { // Tables make samples of 8 bits a little less exact.
        for (bool alpha : {false, true}) {
            // With alpha, each pixel has one sample more on both sides, and the buffers are sized
            // for that.
            uint32_t n = from->getNumComponents() + alpha, m = to->getNumComponents() + alpha;
            std::vector<uint8_t> in(count * n), out(count * m), out16(count * m * 2), in16(count * n * 2);
            // The first pixel is 255 throughout, so the top end of the range is covered. For 16
            // bits the byte is written twice, which keeps the value exact in either byte order:
            // 0x12 becomes 0x1212, and 4626 / 65535 = 18 / 255.
            for (uint32_t i = 0; i < in.size(); ++i) // Half of the pixels are dark.
                in[i] = in16[2 * i] = in16[2 * i + 1] = uint8_t(i < n               ? 255
                                                                : i < in.size() / 2 ? random()
                                                                                    : random() % 16);
            manager->convertSamples(count, alpha, from, to, eIntentRelativeColorimetric, eBPCOn, in.data(), out.data(),
                                    8, 8);
            manager->convertSamples(count, alpha, from, to, eIntentRelativeColorimetric, eBPCOn, in16.data(),
                                    out16.data(), 16, 16);
            for (uint32_t i = 0; i < out.size(); ++i) {
                // The first byte of each 16-bit result is compared, so it has to be the high one.
                EXPECT_NEAR(out[i], out16[2 * i], 10) << from->getColorSpaceType() << to->getColorSpaceType();
                // Alpha is the last sample of a pixel and must arrive unchanged. From sRGB to
                // CMYK, n is 4 and m is 5, so output sample 9 ends pixel 1 and is compared with
                // input sample 1 * 4 + 3 = 7.
                if (alpha && i % m == m - 1)
                    EXPECT_EQ(out[i], in[i / m * n + n - 1]);
            }
        }
    }
}

TEST_F(ColorManager, settingsChangeWhatDeviceSpacesMean) {
    manager->setConvertGrayToBlack(true);
    const uint8_t in[] = {0x40, 7};
    uint8_t out[5];
    manager->convertSamples(1, true, gray, cmyk, eIntentPerceptual, eBPCDefault, in, out, 8, 8);
    // Gray 0x40 is 64, and 255 - 64 = 191 = 0xBF goes to black alone, while the 7 is the alpha.
    // The length is given because the zeros would otherwise end the string.
    EXPECT_EQ(std::string(reinterpret_cast<char*>(out), 5), std::string("\0\0\0\xBF\7", 5));

    // A default must be a space that a device space can be resolved to, so DeviceRGB can't stand
    // for itself, and a gray space has the wrong number of components.
    EXPECT_EQ(errorOf([&] { manager->setDefaultRGBSpace(rgb); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { manager->setDefaultRGBSpace(gray); }), errBadArguments);
    EXPECT_EQ(manager->getEffectiveColorSpace(rgb)->getColorSpaceType(), eColorSpacesRGB);
    manager->setDefaultRGBSpace(IDOMColorSpacescRGB::create(factory));
    EXPECT_EQ(manager->getEffectiveColorSpace(rgb)->getColorSpaceType(), eColorSpacescRGB);
    // The pointers are compared, so the manager must hand out the same profile object both times.
    // Lab has no profile resource behind it and gives null.
    EXPECT_EQ(manager->getICCProfile(rgb), manager->getScRGBProfile());
    EXPECT_FALSE(manager->getICCProfile(d50Lab));
}

TEST_F(ColorManager, profilesTellWhatTheyAre) {
    // Signatures are four characters long and padded with spaces, so the three stand side by side
    // without separators: "GRAY", "XYZ " and "mntr" make "GRAYXYZ mntr".
    const struct {
        shared_ptr<IDOMColorSpace> space;
        const char* signatures; // the colour space, the connection space and the device class
        uint8_t components, major, minor;
        const char* colorants;
    } cases[] = {
        {sRGB, "RGB XYZ mntr", 3, 2, 0, "Red Green Blue "},
        {manager->getEffectiveColorSpace(gray), "GRAYXYZ mntr", 1, 2, 1, "Gray "},
        {manager->getEffectiveColorSpace(cmyk), "CMYKLab prtr", 4, 2, 0, "Cyan Magenta Yellow Black "},
        {IDOMColorSpacescRGB::create(factory), "RGB XYZ mntr", 3, 4, 2, "Red Green Blue "},
    };
    for (const auto& c : cases) {
        CEDLString signatures, colorants;
        // The highest byte of a signature is its first character, which is why the shift runs from
        // 24 down to 0.
        for (const uint32_t signature : {manager->getProfileColorSpace(c.space), manager->getProfilePCS(c.space),
                                         manager->getProfileDeviceClass(c.space)})
            for (int shift = 24; shift >= 0; shift -= 8)
                signatures += char(signature >> shift);
        EXPECT_EQ(signatures, c.signatures);
        for (const CEDLString& name : manager->getProfileColorantNames(c.space))
            colorants += name + " ";
        EXPECT_EQ(colorants, c.colorants);
        uint8_t major = 0, minor = 0;
        manager->getProfileVersion(c.space, major, minor);
        // Both parts are checked as one number, so version 2.1 is 21.
        EXPECT_EQ(major * 10 + minor, c.major * 10 + c.minor) << c.signatures;
        EXPECT_EQ(manager->getProfileNumComponents(c.space), c.components);
        EXPECT_EQ(manager->getProfileNumComponents(manager->getICCProfile(c.space)), c.components);
        EXPECT_EQ(manager->getProfileRenderingIntent(c.space), eIntentPerceptual);
        EXPECT_FALSE(manager->getProfileDescription(c.space).empty());
        EXPECT_TRUE(manager->isProfileIntentSupported(c.space, eIntentRelativeColorimetric, true));
    }
    // Device spaces have no profile until getEffectiveColorSpace has resolved them, as the gray
    // and CMYK rows above do.
    EXPECT_EQ(errorOf([&] { manager->getProfileNumComponents(rgb); }), errColorConversion);
}

// Towards a profile of version 4, the perceptual intent always compensates unless that is switched off.
TEST_F(ColorManager, compensationCanBeSwitchedOff) {
    const auto linear = IDOMColorSpacescRGB::create(factory);
    const float ink[] = {0, 0, 0, 1};
    // Returns how much light full black ink leaves. The destination is linear, so the small
    // difference that compensation makes in the dark can be measured.
    const auto getLight = [&](eBlackPointCompensation mode) {
        float light[3];
        manager->convertColors(1, false, cmyk, linear, eIntentPerceptual, mode, ink, light);
        return light[1];
    };
    EXPECT_EQ(getLight(eBPCDefault), getLight(eBPCOn));
    EXPECT_GT(getLight(eBPCOff), getLight(eBPCOn) + 0.002f);
    // The new default must change what eBPCDefault gives. Before this line it gave the same as
    // eBPCOn.
    manager->setDefaultBlackPointCompensation(eBPCOff);
    EXPECT_EQ(getLight(eBPCDefault), getLight(eBPCOff));
}

TEST_F(ColorManager, calibratedSpacesBecomeProfiles) {
    // The matrix lists X, Y and Z of red, then of green, then of blue. These add up to the white
    // point: 0.4124 + 0.3576 + 0.1805 = 0.9505 for X. Red must therefore land close to the red of
    // sRGB.
    auto profile = manager->createCalRGBProfile(
        {0.9505, 1, 1.089}, {2.2, 2.2, 2.2}, {0.4124, 0.2126, 0.0193, 0.3576, 0.7151, 0.1192, 0.1805, 0.0722, 0.9505},
        {0, 0, 0});
    auto space = IDOMColorSpaceICCBased::create(factory, profile);
    const float red[] = {1, 0, 0};
    float lab[3];
    manager->convertColors(1, false, space, d50Lab, eIntentRelativeColorimetric, eBPCDefault, red, lab);
    EXPECT_NEAR(lab[0], 54.3, 1);
    EXPECT_NEAR(lab[1], 80.8, 1.5);
    CEDLVector<uint8_t> text;
    EXPECT_TRUE(manager->getEmbeddedPostScriptCSA(text, space));
    // The first 55 characters are compared, which is as far as the exponent of the first
    // component. The built-in sRGB profile has no embedded array, but one can still be made for
    // it.
    EXPECT_EQ(CEDLString(text.begin(), text.begin() + 55), "[ /CIEBasedABC << /DecodeLMN [ { 2.200000 exp } bind { ");
    EXPECT_FALSE(manager->getEmbeddedPostScriptCSA(text, sRGB));
    EXPECT_FALSE(manager->getPostScriptCSA(sRGB, eIntentPerceptual).empty());

    // Primaries that don't add up to the white point are taken as they stand.
    space = IDOMColorSpaceICCBased::create(
        factory, manager->createCalRGBProfile({0.9642, 1, 0.8249}, {}, {0.2, 0.1, 0, 0, 0.1, 0, 0, 0, 0.1}, {}));
    // L* for Y 0.1 is 116 * 0.464 - 16 = 37.8. If the primaries were scaled to reach the white
    // point, Y would be 0.1 / 0.2 = 0.5 and L* about 76.
    manager->convertColors(1, false, space, d50Lab, eIntentRelativeColorimetric, eBPCDefault, red, lab);
    EXPECT_NEAR(lab[0], 37.8, 0.5); // of Y 0.1
    // Without a matrix, the components are X, Y and Z.
    space = IDOMColorSpaceICCBased::create(factory, manager->createCalRGBProfile({0.9642, 1, 0.8249}, {}, {}, {}));
    const float someZ[] = {0, 0, 0.2f};
    manager->convertColors(1, false, space, d50Lab, eIntentRelativeColorimetric, eBPCDefault, someZ, lab);
    // With Y 0, b* is 200 * (0.138 - 0.624) = -97.1, where 0.624 is the cube root of 0.2 / 0.8249.
    EXPECT_NEAR(lab[2], -97.1, 1);

    auto calGray = IDOMColorSpaceICCBased::create(factory, manager->createCalGrayProfile({0.9642, 1, 0.8249}, 1, {}));
    EXPECT_EQ(calGray->getNumComponents(), 1);
    // A white point needs three values, and a negative gamma is refused. An empty black point is
    // accepted throughout.
    EXPECT_EQ(errorOf([&] { manager->createCalGrayProfile({1, 1}, 1, {}); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { manager->createCalGrayProfile({1, 1, 1}, -1, {}); }), errBadArguments);
    EXPECT_TRUE(manager->createXYZProfile({0.9642, 1, 0.8249}, {}));
    EXPECT_TRUE(manager->createGrayProfileFromCurve({0.9642, 1, 0.8249}, {0, 0.2f, 1}, {}));
}

// A small file may bring thousands of profiles.
TEST_F(ColorManager, samplingAProfileForPostScriptCountsAsWork) {
    platform::work_budget budget;
    const uint64_t before = budget.left();
    // The scope has to be open before the array is made, or the work isn't charged to this budget.
    const platform::work_scope scope(budget);
    EXPECT_FALSE(manager->getPostScriptCSA(manager->getEffectiveColorSpace(cmyk), eIntentPerceptual).empty());
    constexpr uint64_t tenMilliseconds = 10'000'000;
    // The bound is a minimum: making one array must use up more than 10,000,000 units of the
    // budget.
    EXPECT_LT(budget.left(), before - tenMilliseconds);
}

TEST_F(ColorManager, aPrinterCanShowTheColoursOfAMonitor) {
    const auto profile = createPrinterProfile(factory, manager->getSRGBProfile());
    EXPECT_EQ(profile->getDeviceClass(), 0x70727472u); // 'prtr'
    EXPECT_EQ(createPrinterProfile(factory, manager->getSGrayProfile())->getDeviceClass(), 0x70727472u);
    // The function turns RGB and gray profiles into printer profiles, and a CMYK profile is
    // refused.
    EXPECT_EQ(errorOf([&] { createPrinterProfile(factory, manager->getDefaultCMYKProfile()); }), errUndefined);
    const auto printer = IDOMColorSpaceICCBased::create(factory, profile);
    // Six pixels: black, white, red, a green, a blue and a middle gray. They are converted in both
    // directions, and as the printer is made from sRGB, the numbers should stay as they are.
    const uint8_t colours[] = {0, 0, 0, 255, 255, 255, 255, 0, 0, 30, 200, 90, 50, 70, 200, 128, 128, 128};
    for (const auto& [from, to] :
         {std::pair<shared_ptr<IDOMColorSpace>, shared_ptr<IDOMColorSpace>>{printer, sRGB}, {sRGB, printer}}) {
        uint8_t out[sizeof colours];
        manager->convertSamples(sizeof colours / 3, false, from, to, eIntentRelativeColorimetric, eBPCOff, colours, out,
                                8, 8);
        for (size_t i = 0; i < sizeof colours; ++i) {
            // The first two pixels and the last one are neutral and may be off by 1. The colours
            // between them may be off by 12.
            const bool isNeutral = i < 6 || i >= 15;
            EXPECT_NEAR(out[i], colours[i], isNeutral ? 1 : 12) << i;
        }
    }
}

TEST_F(ColorManager, deviceLinksTakeOver) {
    const auto link = createInvertingLink(factory);
    auto scRGB = IDOMColorSpacescRGB::create(factory);
    // An ordinary profile is no link, and a link for RGB can't start from a space with four
    // components.
    EXPECT_EQ(errorOf([&] { manager->addDeviceLink(sRGB, scRGB, manager->getSRGBProfile()); }), errBadColorSpace);
    EXPECT_EQ(errorOf([&] { manager->addDeviceLink(cmyk, scRGB, link); }), errColorConversion);
    manager->addDeviceLink(sRGB, scRGB, link);
    // Registering the same pair again replaces the link, so the count stays at 1.
    manager->addDeviceLink(sRGB, scRGB, link);
    EXPECT_EQ(manager->getNumDeviceLinks(), 1u);
    const float in[] = {0.25f, 0.5f, 1};
    float out[3];
    // The link was registered for sRGB but is also found for DeviceRGB, because that is resolved
    // to its default space first. An inverted 0.25 is 0.75.
    manager->convertColors(1, false, rgb, scRGB, eIntentPerceptual, eBPCDefault, in, out);
    EXPECT_NEAR(out[0], 0.75, 0.01);
    EXPECT_NEAR(out[2], 0, 0.01);
    // A link by itself needs no destination.
    const auto linkSpace = IDOMColorSpaceICCBased::create(factory, link);
    const auto monitor = IDOMColorSpaceICCBased::create(factory, manager->getSRGBProfile());
    const uint8_t samples[] = {64, 128, 255, 9};
    uint8_t inverted[4];
    // The fourth sample is alpha, so it stays 9 while 64 becomes 255 - 64 = 191.
    manager->convertSamples(1, true, linkSpace, nullptr, eIntentPerceptual, eBPCDefault, samples, inverted, 8, 8);
    EXPECT_NEAR(inverted[0], 191, 1);
    EXPECT_EQ(inverted[3], 9);
    // Without a destination, the source has to be a link. An ordinary profile is refused, whether
    // it is given as an ICCBased space or as the built-in one.
    for (const shared_ptr<IDOMColorSpace>& space : {shared_ptr<IDOMColorSpace>(monitor), sRGB})
        EXPECT_EQ(
            errorOf([&] { manager->convertColors(1, false, space, nullptr, eIntentPerceptual, eBPCDefault, in, out); }),
            errBadArguments);
    shared_ptr<IDOMColorSpace> source, destination;
    shared_ptr<IDOMICCProfile> found;
    manager->getDeviceLink(0, source, destination, found);
    EXPECT_EQ(found, link);
    // One link is registered, so 0 is the last valid index.
    EXPECT_EQ(errorOf([&] { manager->getDeviceLink(1, source, destination, found); }), errBadArguments);
    manager->removeDeviceLink(sRGB, scRGB);
    EXPECT_EQ(manager->getNumDeviceLinks(), 0u);
    // Profiles name the same link as the spaces that stand for them.
    manager->addDeviceLink(manager->getSRGBProfile(), manager->getScRGBProfile(), link);
    manager->convertColors(1, false, sRGB, scRGB, eIntentPerceptual, eBPCDefault, in, out);
    EXPECT_NEAR(out[0], 0.75, 0.01);
    manager->removeDeviceLink(manager->getSRGBProfile(), manager->getScRGBProfile());
    EXPECT_EQ(manager->getNumDeviceLinks(), 0u);
}

} // namespace
