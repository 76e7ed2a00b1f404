// ICC profiles that tests make with Little CMS.
#pragma once

#include "controller/streams/edlstream.h"
#include "dom/resources/domiccprofile.h"

#include <lcms2.h>

#include <vector>

namespace DIZ {

// Closes the handle.
inline shared_ptr<IDOMICCProfile> takeProfile(IEDLClassFactory* factory, cmsHPROFILE handle) {
    cmsUInt32Number size = 0;
    cmsSaveProfileToMem(handle, nullptr, &size);
    std::vector<uint8_t> bytes(size);
    cmsSaveProfileToMem(handle, bytes.data(), &size);
    cmsCloseProfile(handle);
    return IDOMICCProfile::create(factory, IInputStream::createFromMemory(factory, bytes.data(), size, true, false));
}

// Three inks without names. A full one alone looks red, green or blue.
inline shared_ptr<IDOMICCProfile> createThreeInkProfile(IEDLClassFactory* factory) {
    const cmsHPROFILE handle = cmsCreate_sRGBProfile();
    cmsSetColorSpace(handle, cmsSig3colorData);
    return takeProfile(factory, handle);
}

// A device link that turns light into dark.
inline shared_ptr<IDOMICCProfile> createInvertingLink(IEDLClassFactory* factory) {
    const uint16_t falling[] = {65535, 0};
    cmsToneCurve* curves[3];
    for (cmsToneCurve*& curve : curves)
        curve = cmsBuildTabulatedToneCurve16(nullptr, 2, falling);
    const cmsHPROFILE link = cmsCreateLinearizationDeviceLink(cmsSigRgbData, curves);
    cmsFreeToneCurveTriple(curves);
    return takeProfile(factory, link);
}

} // namespace DIZ
