#include "rip/colour/profilespace.h"

#include <lcms2.h>

#include <algorithm>
#include <memory>

namespace rip {

std::string cms_postscript_space(std::string_view profile, size_t components) {
    const std::unique_ptr<void, decltype(&cmsCloseProfile)> handle(
        cmsOpenProfileFromMem(profile.data(), static_cast<cmsUInt32Number>(profile.size())), cmsCloseProfile);
    cmsColorSpaceSignature wanted = cmsSigCmykData;
    if (components == 1)
        wanted = cmsSigGrayData;
    else if (components == 3)
        wanted = cmsSigRgbData;
    if (!handle || cmsGetColorSpace(handle.get()) != wanted || cmsGetDeviceClass(handle.get()) == cmsSigNamedColorClass)
        return {};
    const cmsUInt32Number intent =
        std::min<cmsUInt32Number>(cmsGetHeaderRenderingIntent(handle.get()), INTENT_ABSOLUTE_COLORIMETRIC);
    std::string text(cmsGetPostScriptCSA(nullptr, handle.get(), intent, 0, nullptr, 0), '\0');
    if (text.empty() ||
        !cmsGetPostScriptCSA(nullptr, handle.get(), intent, 0, text.data(), static_cast<cmsUInt32Number>(text.size())))
        return {};
    // Little CMS 2.14 calls curves by these names, also the straight ones that it doesn't define.
    return "8 dict "
           "begin\n[/lcms2gammaproc/lcms2gammaproc0/lcms2gammaproc1/lcms2gammaproc2/lcms2gammaproc3]{{}def}forall\n" +
           text + "\nend";
}

} // namespace rip
