/*
 * Builds ICC profiles from the numbers that describe calibrated gray, RGB and XYZ colour spaces,
 * and returns them as the bytes of a file. Each maker checks its arguments, lets Little CMS create
 * the profile from the white point and any curves, and hands it to finish, which adds the
 * remaining tags and saves it. The gray space with a gamma and the RGB space also carry a
 * PostScript colour space array, made from the same numbers. Wrong arguments throw
 * errBadArguments, and results of the library go through checkMade.
 */
#include "common/libcmm/calibratedprofiles.h"

#include "common/libcmm/libraryuse.h"
#include "controller/edlerror.h"
#include "controller/text/numbertext.h"

#include <cmath>
#include <lcms2.h>
#include <memory>

namespace DIZ {

namespace {

using Numbers = CEDLVector<double>;

struct CloseProfile {
    void operator()(void* profile) const { cmsCloseProfile(profile); }
};
struct FreeCurve {
    void operator()(cmsToneCurve* curve) const { cmsFreeToneCurve(curve); }
};
using Profile = std::unique_ptr<void, CloseProfile>;
using Curve = std::unique_ptr<cmsToneCurve, FreeCurve>;

void check(bool right) {
    if (!right)
        throwError(errBadArguments);
}
// The white point is required, while an empty black point means that there is none.
void checkPoints(const Numbers& whitePoint, const Numbers& blackPoint) {
    check(whitePoint.size() == 3 && (blackPoint.empty() || blackPoint.size() == 3));
}

// The library wants white points and primaries as chromaticities: XYZ 0.9505, 1, 1.089 adds up to
// 3.0395 and gives x = 0.3127 and y = 0.3290, with Y kept as 1.
cmsCIExyY toxyY(const double* xyz) {
    cmsCIEXYZ value{xyz[0], xyz[1], xyz[2]};
    cmsCIExyY result;
    cmsXYZ2xyY(&result, &value);
    return result;
}

// The format is used once for each number, so it must have exactly one conversion and bring its
// own separator.
CEDLString text(const double* numbers, uint32_t count, const char* format) {
    CEDLString result;
    char number[64];
    for (uint32_t i = 0; i < count; ++i) {
        dizSprintf(number, sizeof number, format, numbers[i]);
        result += number;
    }
    return result;
}
CEDLString point(const char* name, const Numbers& xyz) {
    CEDLString numbers = text(xyz.data(), 3, "%f ");
    // The format leaves a space after the last number, and the closing bracket brings its own. A
    // white point becomes "/WhitePoint [ 0.950500 1.000000 1.089000 ] ".
    numbers.pop_back();
    return CEDLString(name) + "[ " + numbers + " ] ";
}

// Adds the black point and the PostScript form of the space, and returns the file.
CEDLVector<uint8_t> finish(const CLibraryUse& library, const Profile& profile, const Numbers& blackPoint,
                           const CEDLString& postScript) {
    // The makers may pass an empty profile, since this comes before any use of it.
    library.checkMade(bool(profile));
    if (!blackPoint.empty()) {
        cmsCIEXYZ black{blackPoint[0], blackPoint[1], blackPoint[2]};
        library.checkMade(cmsWriteTag(profile.get(), cmsSigMediaBlackPointTag, &black));
    }
    if (!postScript.empty()) {
        // The length is given because the head contains zero bytes, at the first of which a plain
        // C string would end.
        CEDLString tag("data\0\0\0\0\0\0\0\0", 12); // This head announces text.
        tag += postScript;
        // The extra byte is the zero that ends the text.
        library.checkMade(cmsWriteRawTag(profile.get(), cmsSigPs2CSATag, tag.c_str(), uint32_t(tag.size() + 1)));
    }
    cmsUInt32Number size = 0;
    // Without a buffer the library only reports the size that the second call needs.
    library.checkMade(cmsSaveProfileToMem(profile.get(), nullptr, &size) && size);
    CEDLVector<uint8_t> bytes(size);
    library.checkMade(cmsSaveProfileToMem(profile.get(), bytes.data(), &size));
    return bytes;
}

// Of the primaries, cmsCreateRGBProfile takes only the hues: it makes them add up to the white point. That removes what
// rounding has left, but a matrix that doesn't lead there at all means other colours.
bool missesWhite(const double* matrix, const Numbers& whitePoint) {
    constexpr double rounding = 0.05;
    // The matrix has three numbers for each primary, so this adds up X, then Y, then Z of red,
    // green and blue. The unit matrix gives 1, 1, 1. For the white point 0.9505, 1, 1.089 the Z
    // differs by 0.089, which is more than rounding.
    for (size_t i = 0; i < 3; ++i)
        if (std::fabs(matrix[i] + matrix[i + 3] + matrix[i + 6] - whitePoint[i]) > rounding)
            return true;
    return false;
}

void writePrimaries(const CLibraryUse& library, const Profile& profile, const double* primary,
                    const Numbers& whitePoint) {
    const cmsCIEXYZ white{whitePoint[0], whitePoint[1], whitePoint[2]};
    for (const cmsTagSignature tag : {cmsSigRedColorantTag, cmsSigGreenColorantTag, cmsSigBlueColorantTag}) {
        const cmsCIEXYZ given{primary[0], primary[1], primary[2]};
        cmsCIEXYZ adapted;
        // ICC profiles relate colours to D50, so the primaries are adapted from the space's own
        // white point before they replace the tags that cmsCreateRGBProfile has written.
        library.checkMade(cmsAdaptToIlluminant(&adapted, &white, cmsD50_XYZ(), &given) &&
                          cmsWriteTag(profile.get(), tag, &adapted));
        primary += 3;
    }
}

Profile grayProfile(const CLibraryUse& library, const Numbers& whitePoint, const Curve& curve) {
    library.checkMade(bool(curve));
    cmsCIExyY white = toxyY(whitePoint.data());
    Profile profile(cmsCreateGrayProfile(&white, curve.get()));
    // Little CMS creates version 4 profiles unless told otherwise, so the version is set before
    // finish saves the profile.
    if (profile)
        cmsSetProfileVersion(profile.get(), 2.1);
    return profile;
}

} // namespace

CEDLVector<uint8_t> makeCalGrayProfile(const Numbers& whitePoint, double gamma, const Numbers& blackPoint) {
    checkPoints(whitePoint, blackPoint);
    // This form of the test also refuses NaN.
    check(gamma >= 0);
    const CLibraryUse library;
    // A is raised to the gamma and then multiplied by the white point, so 1 gives white. With a
    // gamma of 2.2, 0.5 gives about 0.218 of it.
    CEDLString csa = "[ /CIEBasedA << /DecodeA " + text(&gamma, 1, "{ %f exp } bind ") +
                     point("/WhitePoint ", whitePoint) + point("/MatrixA ", whitePoint);
    if (!blackPoint.empty())
        csa += point("/BlackPoint ", blackPoint);
    csa += "/RangeLMN [ 0 100 0 100 0 100 ]  >> ]";
    return finish(library, grayProfile(library, whitePoint, Curve(cmsBuildGamma(nullptr, gamma))), blackPoint, csa);
}

CEDLVector<uint8_t> makeGrayProfileFromCurve(const Numbers& whitePoint, const CEDLVector<float>& curve,
                                             const Numbers& blackPoint) {
    checkPoints(whitePoint, blackPoint);
    // A table needs at least its two ends to interpolate between.
    check(curve.size() > 1);
    const CLibraryUse library;
    Curve tone(cmsBuildTabulatedToneCurveFloat(nullptr, curve.size(), curve.data()));
    // The tone curve is a table without a gamma, and the empty text makes finish leave out the
    // PostScript tag.
    return finish(library, grayProfile(library, whitePoint, tone), blackPoint, {});
}

CEDLVector<uint8_t> makeCalRGBProfile(const Numbers& whitePoint, const Numbers& gamma, const Numbers& matrix,
                                      const Numbers& blackPoint) {
    checkPoints(whitePoint, blackPoint);
    check((gamma.empty() || gamma.size() == 3) && (matrix.empty() || matrix.size() == 9));
    CEDLString csa = "[ /CIEBasedABC << ";
    // PostScript takes a missing DecodeLMN or MatrixLMN as the identity. The profile does the same
    // below with a gamma of 1 and the unit matrix, so both forms agree when an argument is empty.
    if (!gamma.empty())
        csa += "/DecodeLMN [ " + text(gamma.data(), 3, "{ %f exp } bind ") + "] ";
    csa += point("/WhitePoint ", whitePoint);
    if (!blackPoint.empty())
        csa += point("/BlackPoint ", blackPoint);
    if (!matrix.empty())
        csa += "/MatrixLMN [ " + text(matrix.data(), 9, "%f ") + "] ";
    csa += " >> ]";

    static const double unit[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
    const double* columns = matrix.empty() ? unit : matrix.data();
    cmsCIExyY white = toxyY(whitePoint.data());
    cmsCIExyYTRIPLE primaries{toxyY(columns), toxyY(columns + 3), toxyY(columns + 6)};
    const CLibraryUse library;
    // The tones own the curves, while the library takes an array of bare pointers. They must
    // therefore live until the profile has been created.
    Curve tones[3];
    cmsToneCurve* curves[3];
    for (uint32_t i = 0; i < 3; ++i) {
        tones[i].reset(cmsBuildGamma(nullptr, gamma.empty() ? 1 : gamma[i]));
        curves[i] = tones[i].get();
        library.checkMade(curves[i]);
    }
    Profile profile(cmsCreateRGBProfile(&white, &primaries, curves));
    if (profile) {
        cmsSetProfileVersion(profile.get(), 2.1);
        // This has to follow the creation, which writes primaries of its own. If the matrix does
        // lead to the white point, those are kept.
        if (missesWhite(columns, whitePoint))
            writePrimaries(library, profile, columns, whitePoint);
    }
    return finish(library, profile, blackPoint, csa);
}

CEDLVector<uint8_t> makeXYZProfile(const Numbers& whitePoint, const Numbers& blackPoint) {
    checkPoints(whitePoint, blackPoint);
    const CLibraryUse library;
    Profile profile(cmsCreateXYZProfile());
    cmsCIEXYZ white{whitePoint[0], whitePoint[1], whitePoint[2]};
    // The library's XYZ profile comes with its own white point, which this replaces. The profile
    // is tested first, so that nothing is written to an empty one.
    library.checkMade(profile && cmsWriteTag(profile.get(), cmsSigMediaWhitePointTag, &white));
    return finish(library, profile, blackPoint, {});
}

} // namespace DIZ
