/*
 * Checks that exact transforms into RGB profiles with sampled curves give the same 16-bit results
 * as plain Little CMS. The helpers build profiles in memory from lists of samples, and one of them
 * converts colours with the library alone to get the expected values. The test then runs the same
 * random colours both ways for several shapes of curve, the four ICC intents and two settings of
 * black point compensation.
 */
#include "rip/colour/profiles.h"

#include <gtest/gtest.h>

#include <lcms2.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>
#include <vector>

namespace rip {
namespace {

// An RGB profile of version 2 with a curve for each channel.
std::vector<uint8_t> profile_with(const std::vector<std::vector<uint16_t>>& curves) {
    const cmsCIExyY white{0.3127, 0.3290, 1};
    const cmsCIExyYTRIPLE primaries{{0.64, 0.33, 1}, {0.30, 0.60, 1}, {0.15, 0.06, 1}};
    std::vector<cmsToneCurve*> made;
    // The profile gets copies of these curves, so they are still to be freed at the end, after it
    // has been saved.
    for (const std::vector<uint16_t>& curve : curves)
        made.push_back(cmsBuildTabulatedToneCurve16(nullptr, static_cast<uint32_t>(curve.size()), curve.data()));
    const cmsHPROFILE profile = cmsCreateRGBProfile(&white, &primaries, made.data());
    // The library creates profiles of version 4 unless told otherwise. The version matters here,
    // because black points are treated differently from version 4 on.
    cmsSetProfileVersion(profile, 2.1);
    cmsUInt32Number size = 0;
    cmsSaveProfileToMem(profile, nullptr, &size);
    std::vector<uint8_t> bytes(size);
    cmsSaveProfileToMem(profile, bytes.data(), &size);
    cmsCloseProfile(profile);
    std::ranges::for_each(made, cmsFreeToneCurve);
    return bytes;
}

// Takes evenly spaced values from 0 to 1, both ends included, so count must be at least 2. For
// three samples of the sRGB curve these are 0, 0.5 and 1, which give 0, 14027 and 65535.
std::vector<uint16_t> sampled(size_t count, const std::function<double(double)>& curve) {
    std::vector<uint16_t> samples;
    for (size_t i = 0; i < count; ++i)
        samples.push_back(
            static_cast<uint16_t>(std::lround(65535 * curve(static_cast<double>(i) / static_cast<double>(count - 1)))));
    return samples;
}

// The profiles are opened just as they are, with no table added, so here the library inverts the
// curves itself. Optimization is off, as in the exact transforms it is compared with, because
// interpolation in a table would change the results.
std::vector<uint16_t> converted_by_the_library(std::vector<uint8_t> source, std::vector<uint8_t> destination,
                                               uint32_t intent, cms_black_point black_point,
                                               const std::vector<uint16_t>& colours) {
    const cmsHPROFILE from = cmsOpenProfileFromMem(source.data(), static_cast<cmsUInt32Number>(source.size()));
    const cmsHPROFILE to = cmsOpenProfileFromMem(destination.data(), static_cast<cmsUInt32Number>(destination.size()));
    const cmsHTRANSFORM transform =
        cmsCreateTransform(from, TYPE_RGB_16, to, TYPE_RGB_16, intent,
                           cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE |
                               (black_point == cms_black_point::on ? cmsFLAGS_BLACKPOINTCOMPENSATION : 0));
    std::vector<uint16_t> results(colours.size());
    cmsDoTransform(transform, colours.data(), results.data(), static_cast<cmsUInt32Number>(colours.size() / 3));
    cmsDeleteTransform(transform);
    cmsCloseProfile(from);
    cmsCloseProfile(to);
    return results;
}

TEST(Profiles, SampledCurvesAreInvertedAsTheLibraryDoes) {
    const auto srgb = [](double v) { return v <= 0.04045 ? v / 12.92 : std::pow((v + 0.055) / 1.055, 2.4); };
    // With two samples this runs from 1311 to 60292, so the inverse also has to deal with levels
    // below and above all samples.
    const auto above_black = [](double v) { return 0.02 + 0.9 * v * v; };
    const auto plateau = [](double v) { return std::max(0.0, v - 0.1) / 0.9; };
    const auto falling = [](double v) { return 1 - v; };
    // Two samples of the sRGB curve are just 0 and 65535, so the source is linear.
    const std::vector<uint8_t> source = profile_with({sampled(2, srgb), sampled(2, srgb), sampled(2, srgb)});
    // In the coarse case every curve rises from sample to sample, so the table from XYZ is added.
    // The flat start of one curve, or curves that fall, prevent that for the whole profile and
    // leave the inversion to the library. The results must agree either way.
    const struct {
        const char* name;
        std::vector<std::vector<uint16_t>> curves;
    } cases[] = {
        {"fine", {sampled(1024, srgb), sampled(4096, srgb), sampled(1024, above_black)}},
        {"coarse", {sampled(3, srgb), sampled(16, srgb), sampled(2, above_black)}},
        {"partly flat", {sampled(1024, srgb), sampled(1024, plateau), sampled(1024, srgb)}},
        {"falling", {sampled(256, falling), sampled(256, falling), sampled(256, falling)}},
    };
    // The fixed seed gives the same colours in each run, so a failure can be repeated.
    std::mt19937 random(1);
    std::vector<uint16_t> colours(3 * 5000);
    std::ranges::generate(colours, [&] { return static_cast<uint16_t>(random() >> random() % 12); });
    for (const auto& c : cases)
        for (const uint32_t intent :
             {INTENT_PERCEPTUAL, INTENT_RELATIVE_COLORIMETRIC, INTENT_SATURATION, INTENT_ABSOLUTE_COLORIMETRIC})
            for (const cms_black_point black_point : {cms_black_point::by_profile, cms_black_point::on}) {
                const std::vector<uint8_t> destination = profile_with(c.curves);
                // The kind of samples is left at single colours, so the transform is exact and no
                // grid takes part.
                const auto transform =
                    cms_find_transform({cms_open_profile(source), cms_open_profile(destination), intent, black_point});
                ASSERT_TRUE(transform);
                std::vector<uint16_t> results(colours.size());
                transform->run(colours.data(), results.data(), colours.size() / 3);
                // The samples must be equal to the last bit, with no tolerance.
                EXPECT_TRUE(results == converted_by_the_library(source, destination, intent, black_point, colours))
                    << c.name << " curves, intent " << intent << ", compensation " << static_cast<int>(black_point);
            }
}

} // namespace
} // namespace rip
