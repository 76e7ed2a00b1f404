/*
 * Turns ICC profiles into PostScript colour spaces, and calibrated gray or RGB spaces into ICC
 * profiles. Each public function wraps an inner one that does the work and gives an empty result
 * on failure. The wrapper watches the library's memory meanwhile and checks for a refusal before
 * it returns, so that running out of memory isn't taken for an unusable profile.
 */
#include "rip/colour/profilespace.h"

#include "platform/lcmsmemory.h"
#include "platform/lcmsspace.h"

#include <lcms2.h>

#include <algorithm>
#include <memory>

namespace rip {
namespace {

struct profile_closer {
    void operator()(void* profile) const { cmsCloseProfile(profile); }
};
using profile_handle = std::unique_ptr<void, profile_closer>;

std::string postscript_space(std::string_view profile, size_t components) {
    const profile_handle handle(cmsOpenProfileFromMem(profile.data(), static_cast<cmsUInt32Number>(profile.size())));
    // Any number of components other than 1 or 3 is taken to mean CMYK, and a profile of another
    // space is then turned down below.
    cmsColorSpaceSignature wanted = cmsSigCmykData;
    if (components == 1)
        wanted = cmsSigGrayData;
    else if (components == 3)
        wanted = cmsSigRgbData;
    if (!handle || cmsGetColorSpace(handle.get()) != wanted || cmsGetDeviceClass(handle.get()) == cmsSigNamedColorClass)
        return {};
    // The header can hold any number, so those above 3, the last of ICC's intents, are lowered to
    // 3.
    const cmsUInt32Number intent =
        std::min<cmsUInt32Number>(cmsGetHeaderRenderingIntent(handle.get()), INTENT_ABSOLUTE_COLORIMETRIC);
    const std::string text = platform::lcms_postscript_space(handle.get(), intent);
    // Otherwise the text is put inside a dictionary of its own, so that the five names are gone
    // after "end". Each is an empty procedure, which leaves the number on the stack as it was.
    if (text.empty())
        return {};
    // Little CMS 2.14 calls curves by these names, also the straight ones that it doesn't define.
    return "8 dict "
           "begin\n[/lcms2gammaproc/lcms2gammaproc0/lcms2gammaproc1/lcms2gammaproc2/lcms2gammaproc3]{{}def}forall\n" +
           text + "\nend";
}

// Expects one curve for gray, or three curves with three colorants for RGB.
std::vector<uint8_t> calibrated_data(const cms_calibrated_space& space) {
    constexpr size_t date_at = 24, date_size = 12; // in the header of every profile
    const bool is_gray = space.curves.size() == 1;
    // These own the curves, while borrowed holds plain pointers in the form that the library
    // takes. They must live until the profile has been created.
    std::vector<std::unique_ptr<cmsToneCurve, decltype(&cmsFreeToneCurve)>> curves;
    cmsToneCurve* borrowed[3] = {};
    for (const std::vector<float>& samples : space.curves) {
        curves.emplace_back(
            cmsBuildTabulatedToneCurveFloat(nullptr, static_cast<cmsUInt32Number>(samples.size()), samples.data()),
            cmsFreeToneCurve);
        if (!curves.back())
            return {};
        borrowed[curves.size() - 1] = curves.back().get();
    }
    // The library would make any primaries add up to white. The right ones are written after it.
    constexpr cmsCIExyYTRIPLE some_primaries = {{0.64, 0.33, 1}, {0.3, 0.6, 1}, {0.15, 0.06, 1}};
    const profile_handle profile(is_gray ? cmsCreateGrayProfile(cmsD50_xyY(), borrowed[0])
                                         : cmsCreateRGBProfile(cmsD50_xyY(), &some_primaries, borrowed));
    constexpr cmsTagSignature tags[] = {cmsSigRedColorantTag, cmsSigGreenColorantTag, cmsSigBlueColorantTag};
    // Gray has no colorants, and a profile that could not be created is skipped here and turned
    // down below.
    for (size_t i = 0; profile && !is_gray && i < std::size(tags); ++i) {
        const auto [x, y, z] = space.colorants[i];
        const cmsCIEXYZ colorant{x, y, z};
        if (!cmsWriteTag(profile.get(), tags[i], &colorant))
            return {};
    }
    cmsUInt32Number size = 0;
    if (!profile || !cmsSaveProfileToMem(profile.get(), nullptr, &size))
        return {};
    std::vector<uint8_t> bytes(size);
    // The size is checked so that the date lies within the bytes.
    if (!cmsSaveProfileToMem(profile.get(), bytes.data(), &size) || size < date_at + date_size)
        return {};
    // The library writes the time of creation there. Without the zeros, the same space made a
    // second later would have other bytes, and cms_open_profile would take it for another profile.
    std::fill_n(bytes.begin() + date_at, date_size, uint8_t{0});
    return bytes;
}

} // namespace

std::string cms_postscript_space(std::string_view profile, size_t components) {
    // The watch begins before the first call to the library. By the time it is asked, the inner
    // function has closed its profile.
    const platform::lcms_memory_watch memory;
    std::string space = postscript_space(profile, components);
    memory.throw_if_refused();
    return space;
}

std::vector<uint8_t> cms_calibrated_data(const cms_calibrated_space& space) {
    const platform::lcms_memory_watch memory;
    std::vector<uint8_t> data = calibrated_data(space);
    memory.throw_if_refused();
    return data;
}

} // namespace rip
