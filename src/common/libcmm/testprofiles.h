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

// Five inks without names, of which only the first shows. It darkens the paper steeply at first.
inline shared_ptr<IDOMICCProfile> createFiveInkProfile(IEDLClassFactory* factory) {
    const cmsHPROFILE handle = cmsCreateProfilePlaceholder(nullptr);
    cmsSetDeviceClass(handle, cmsSigOutputClass);
    cmsSetColorSpace(handle, cmsSig5colorData);
    cmsSetPCS(handle, cmsSigLabData);
    std::vector<cmsUInt16Number> colours;
    for (int corner = 0; corner < 32; ++corner)
        colours.insert(colours.end(), {cmsUInt16Number(corner < 16 ? 0xFFFF : 0), 0x8080, 0x8080});
    cmsToneCurve* const steep = cmsBuildGamma(nullptr, 0.4);
    cmsToneCurve* curves[] = {steep, steep, steep, steep, steep};
    cmsPipeline* const toLab = cmsPipelineAlloc(nullptr, 5, 3);
    for (cmsStage* stage :
         {cmsStageAllocToneCurves(nullptr, 5, curves), cmsStageAllocCLut16bit(nullptr, 2, 5, 3, colours.data()),
          cmsStageAllocToneCurves(nullptr, 3, nullptr)})
        cmsPipelineInsertStage(toLab, cmsAT_END, stage);
    cmsWriteTag(handle, cmsSigAToB0Tag, toLab);
    cmsPipelineFree(toLab);
    cmsFreeToneCurve(steep);
    return takeProfile(factory, handle);
}

// Four inks as white as the paper. The profile has nothing but this table, which leads from the inks to Lab.
inline shared_ptr<IDOMICCProfile> createWhiteInkProfile(IEDLClassFactory* factory, cmsTagSignature table) {
    const cmsHPROFILE handle = cmsCreateProfilePlaceholder(nullptr);
    cmsSetDeviceClass(handle, cmsSigOutputClass);
    cmsSetColorSpace(handle, cmsSigCmykData);
    cmsSetPCS(handle, cmsSigLabData);
    std::vector<cmsUInt16Number> white;
    for (int corner = 0; corner < 16; ++corner)
        white.insert(white.end(), {0xFFFF, 0x8080, 0x8080});
    cmsPipeline* const toLab = cmsPipelineAlloc(nullptr, 4, 3);
    for (cmsStage* stage :
         {cmsStageAllocToneCurves(nullptr, 4, nullptr), cmsStageAllocCLut16bit(nullptr, 2, 4, 3, white.data()),
          cmsStageAllocToneCurves(nullptr, 3, nullptr)})
        cmsPipelineInsertStage(toLab, cmsAT_END, stage);
    cmsWriteTag(handle, table, toLab);
    cmsPipelineFree(toLab);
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
