/*
 * Checks the embedded profiles with Little CMS. The first test compares their headers with what
 * each profile should be, and the second converts sample colours to 8-bit sRGB through toSRGB and
 * allows for small differences.
 */
#include "common/libcmm/builtinprofiles.h"

#include <cmath>
#include <gtest/gtest.h>
#include <lcms2.h>

using namespace DIZ;

namespace {

// Owns the handle and closes it at the end of the scope. A copy would close it a second time, so
// pass it by reference.
struct Profile {
    explicit Profile(std::span<const uint8_t> data)
        : handle(cmsOpenProfileFromMem(data.data(), cmsUInt32Number(data.size()))) {}
    ~Profile() { cmsCloseProfile(handle); }
    cmsHPROFILE handle;
};

// Converts to 8-bit sRGB.
void toSRGB(const Profile& from, cmsUInt32Number format, const void* color, uint8_t rgb[3]) {
    const Profile srgb(dizGetBuiltInSrgbProfile());
    cmsHTRANSFORM transform = cmsCreateTransform(from.handle, format, srgb.handle, TYPE_RGB_8,
                                                 INTENT_RELATIVE_COLORIMETRIC, cmsFLAGS_BLACKPOINTCOMPENSATION);
    // A failure here leaves only this function. The caller goes on and compares whatever rgb held
    // before.
    ASSERT_TRUE(transform);
    cmsDoTransform(transform, color, rgb, 1);
    cmsDeleteTransform(transform);
}

} // namespace

TEST(BuiltInProfiles, whole) {
    const struct {
        std::span<const uint8_t> data;
        cmsColorSpaceSignature space, connection;
        cmsProfileClassSignature kind;
    } cases[] = {
        {dizGetBuiltInCmykProfile(), cmsSigCmykData, cmsSigLabData, cmsSigOutputClass},
        {dizGetBuiltInSrgbProfile(), cmsSigRgbData, cmsSigXYZData, cmsSigDisplayClass},
        {dizGetBuiltInGrayProfile(), cmsSigGrayData, cmsSigXYZData, cmsSigDisplayClass},
        {dizGetBuiltInScRgbProfile(), cmsSigRgbData, cmsSigXYZData, cmsSigDisplayClass},
    };
    for (const auto& c : cases) {
        // An ICC header has 128 bytes, so this also covers the reads of the size field below.
        ASSERT_GT(c.data.size(), 128u);
        const uint8_t* size = c.data.data();
        // The header starts with the size of the whole profile in big-endian order, which reveals
        // a file that was cut short.
        EXPECT_EQ(uint32_t(size[0] << 24 | size[1] << 16 | size[2] << 8 | size[3]), c.data.size());
        const Profile profile(c.data);
        ASSERT_TRUE(profile.handle);
        EXPECT_EQ(cmsGetColorSpace(profile.handle), c.space);
        EXPECT_EQ(cmsGetPCS(profile.handle), c.connection);
        EXPECT_EQ(cmsGetDeviceClass(profile.handle), c.kind);
        // Zero is the perceptual intent.
        EXPECT_EQ(cmsGetHeaderRenderingIntent(profile.handle), 0u);
    }
}

TEST(BuiltInProfiles, colors) {
    const Profile gray(dizGetBuiltInGrayProfile()), scRGB(dizGetBuiltInScRgbProfile()),
        cmyk(dizGetBuiltInCmykProfile());
    uint8_t rgb[3];
    for (int level : {0, 20, 128, 255}) {
        const auto value = uint8_t(level);
        // Gray has the curve of sRGB, so each level should come back unchanged in all three
        // channels.
        toSRGB(gray, TYPE_GRAY_8, &value, rgb);
        for (int part : rgb)
            EXPECT_NEAR(part, level, 1);
    }
    // Linear light of one fifth is bright on the curve of sRGB.
    const float light[3] = {1, 0.2140f, 0};
    toSRGB(scRGB, TYPE_RGB_FLT, light, rgb);
    EXPECT_NEAR(rgb[0], 255, 1);
    // sRGB encodes the linear value 0.2140 as about 0.5, and 0.5 * 255 is 127.5.
    EXPECT_NEAR(rgb[1], 127, 2);
    EXPECT_NEAR(rgb[2], 0, 2);
    // Full inks, as printers expect them on a screen.
    const struct {
        uint8_t cmyk[4], rgb[3];
    } inks[] = {{{0, 0, 0, 0}, {255, 255, 255}},
                {{255, 0, 0, 0}, {0, 174, 239}},
                {{0, 255, 0, 0}, {236, 0, 140}},
                {{0, 0, 255, 0}, {255, 242, 0}},
                {{0, 0, 0, 255}, {35, 31, 32}}};
    for (const auto& ink : inks) {
        toSRGB(cmyk, TYPE_CMYK_8, ink.cmyk, rgb);
        // The message shows the expected red of the ink that failed. White and yellow both have
        // 255 there.
        for (int i = 0; i < 3; ++i)
            EXPECT_NEAR(rgb[i], ink.rgb[i], 12) << int(ink.rgb[0]);
    }
}
