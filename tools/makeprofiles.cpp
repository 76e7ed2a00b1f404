// Makes data/profiles/{srgb,gray,scrgb}.icc. Their bytes are committed; builds don't run this:
//   g++ -std=c++20 tools/makeprofiles.cpp -llcms2 -o /tmp/makeprofiles && /tmp/makeprofiles data/profiles
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <lcms2.h>
#include <string>
#include <vector>

namespace {

// The primaries of sRGB, adapted to D50.
const cmsCIEXYZ red{0.43605, 0.22244, 0.0139}, green{0.3851, 0.7169, 0.09706}, blue{0.14307, 0.06065, 0.71394};
// The black point of a screen that reflects a little light.
const cmsCIEXYZ blackPoint{0.0121, 0.0125, 0.0103};
// This matrix adapts colours from D65 to D50.
const double adaptation[9] = {1.04791, 0.02293, -0.0502, 0.0296, 0.99046, -0.01707, -0.00925, 0.01506, 0.75179};

// Takes and returns values from 0 to 1. The straight piece and the power piece meet at 0.04045,
// where both give about 0.00313, so the curve has no step there.
double fromSRGB(double v) { return v <= 0.04045 ? v / 12.92 : std::pow((v + 0.055) / 1.055, 2.4); }

// Samples the curve at i / (count - 1), so the first entry is 0 and the last 65535; count must be
// at least 2. With 1024 entries, entry 1 is 1 / 1023 / 12.92 * 65535 = 4.96, rounded to 5.
cmsToneCurve* makeSRGBCurve(unsigned count) {
    std::vector<cmsUInt16Number> values(count);
    for (unsigned i = 0; i < count; ++i)
        values[i] = cmsUInt16Number(std::lround(fromSRGB(double(i) / (count - 1)) * 65535));
    // Little CMS copies the table, so the vector may go when this returns.
    return cmsBuildTabulatedToneCurve16(nullptr, count, values.data());
}

// What data must point to depends on the tag: a cmsCIEXYZ for colours, a cmsToneCurve for curves,
// a cmsMLU for texts. A failure ends the program before save, so no incomplete profile reaches the
// disk.
void write(cmsHPROFILE profile, cmsTagSignature tag, const void* data) {
    if (!cmsWriteTag(profile, tag, data)) {
        std::fprintf(stderr, "Tag %08x can't be written\n", unsigned(tag));
        std::exit(1);
    }
}

void writeText(cmsHPROFILE profile, cmsTagSignature tag, const char* text) {
    cmsMLU* mlu = cmsMLUalloc(nullptr, 1);
    cmsMLUsetASCII(mlu, "en", "US", text);
    write(profile, tag, mlu);
    // The profile keeps its own copy of the text.
    cmsMLUfree(mlu);
}

cmsHPROFILE makeProfile(double version, cmsColorSpaceSignature space, const char* description) {
    cmsHPROFILE profile = cmsCreateProfilePlaceholder(nullptr);
    // The version has to be set before any tag is written, because Little CMS chooses by it how
    // texts and curves are stored.
    cmsSetProfileVersion(profile, version);
    cmsSetDeviceClass(profile, cmsSigDisplayClass);
    cmsSetColorSpace(profile, space);
    cmsSetPCS(profile, cmsSigXYZData);
    cmsSetHeaderRenderingIntent(profile, INTENT_PERCEPTUAL);
    writeText(profile, cmsSigProfileDescriptionTag, description);
    writeText(profile, cmsSigCopyrightTag, "No copyright, use freely");
    write(profile, cmsSigMediaWhitePointTag, cmsD50_XYZ());
    write(profile, cmsSigChromaticAdaptationTag, adaptation);
    return profile;
}

void writeRGB(cmsHPROFILE profile, cmsToneCurve* curve) {
    write(profile, cmsSigRedColorantTag, &red);
    write(profile, cmsSigGreenColorantTag, &green);
    write(profile, cmsSigBlueColorantTag, &blue);
    write(profile, cmsSigRedTRCTag, curve);
    // Green and blue are links to red's curve, so the file holds the table once.
    cmsLinkTag(profile, cmsSigGreenTRCTag, cmsSigRedTRCTag);
    cmsLinkTag(profile, cmsSigBlueTRCTag, cmsSigRedTRCTag);
}

// Also closes the profile, so the handle must not be used afterwards.
void save(cmsHPROFILE profile, const std::string& path) {
    if (!cmsSaveProfileToFile(profile, path.c_str())) {
        std::fprintf(stderr, "%s can't be written\n", path.c_str());
        std::exit(1);
    }
    cmsCloseProfile(profile);
}

} // namespace

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";

    cmsHPROFILE srgb = makeProfile(2.0, cmsSigRgbData, "sRGB IEC61966-2-1 withBPC");
    writeRGB(srgb, makeSRGBCurve(1024));
    write(srgb, cmsSigMediaBlackPointTag, &blackPoint);
    // Only Y counts here, in candelas per square metre.
    const cmsCIEXYZ luminance{0, 80, 0};
    write(srgb, cmsSigLuminanceTag, &luminance);
    const cmsICCMeasurementConditions measurement{1, {0, 0, 0}, 0, 0.01, cmsILLUMINANT_TYPE_D65};
    write(srgb, cmsSigMeasurementTag, &measurement);
    // First the light, then the surround, which has a fifth of it: 20.3718 / 5 = 4.0744.
    const cmsICCViewingConditions viewing{
        {19.6445, 20.3718, 16.8089}, {3.9289, 4.0744, 3.3618}, cmsILLUMINANT_TYPE_D50};
    write(srgb, cmsSigViewingConditionsTag, &viewing);
    save(srgb, folder + "/srgb.icc");

    cmsHPROFILE gray = makeProfile(2.1, cmsSigGrayData, "Gray sRGB analogue.");
    // Gray needs a single curve and no colorants.
    write(gray, cmsSigGrayTRCTag, makeSRGBCurve(4096));
    write(gray, cmsSigMediaBlackPointTag, &blackPoint);
    save(gray, folder + "/gray.icc");

    cmsHPROFILE scrgb = makeProfile(4.2, cmsSigRgbData, "scRGB, linear light");
    const double gamma = 1;
    // Type 1 is a plain power, so an exponent of 1 leaves values as they are. Under version 4 it
    // is stored as a formula, not as a table.
    writeRGB(scrgb, cmsBuildParametricToneCurve(nullptr, 1, &gamma));
    save(scrgb, folder + "/scrgb.icc");
}
