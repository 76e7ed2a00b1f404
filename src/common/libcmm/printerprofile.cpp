#include "common/libcmm/printerprofile.h"

#include "common/libcmm/lcmsprofile.h"
#include "controller/edlerror.h"

#include <algorithm>
#include <cmath>
#include <lcms2.h>
#include <memory>

namespace DIZ {

namespace {

struct CloseProfile {
    void operator()(void* profile) const { cmsCloseProfile(profile); }
};
struct DeleteTransform {
    void operator()(void* transform) const { cmsDeleteTransform(transform); }
};
struct FreePipeline {
    void operator()(cmsPipeline* pipeline) const { cmsPipelineFree(pipeline); }
};
using Profile = std::unique_ptr<void, CloseProfile>;
using Transform = std::unique_ptr<void, DeleteTransform>;
using Pipeline = std::unique_ptr<cmsPipeline, FreePipeline>;
using Sampler = cmsInt32Number(const cmsUInt16Number* in, cmsUInt16Number* out, void* transforms);

void check(bool right) {
    if (!right)
        throwError(errUndefined);
}

struct CTransforms {
    Transform toLab, fromLab;
};

cmsInt32Number sampleToLab(const cmsUInt16Number* in, cmsUInt16Number* out, void* transforms) {
    cmsDoTransform(static_cast<CTransforms*>(transforms)->toLab.get(), in, out, 1);
    return true;
}

cmsInt32Number sampleFromLab(const cmsUInt16Number* in, cmsUInt16Number* out, void* transforms) {
    cmsDoTransform(static_cast<CTransforms*>(transforms)->fromLab.get(), in, out, 1);
    return true;
}

// 0 within the gamut: the colour comes back from the device as it was.
cmsInt32Number sampleGamut(const cmsUInt16Number* in, cmsUInt16Number* out, void* transforms) {
    constexpr int tolerance = 0xFFFF / 50;
    cmsUInt16Number device[3], back[3];
    sampleFromLab(in, device, transforms);
    sampleToLab(device, back, transforms);
    int error = 0;
    for (int i = 0; i < 3; ++i)
        error = std::max(error, std::abs(int(in[i]) - back[i]));
    out[0] = error > tolerance ? 0xFFFF : 0;
    return true;
}

// The table stands between curves that change nothing, which its form in a profile asks for.
void writeTable(const Profile& profile, cmsTagSignature tag, uint32_t outputs, uint32_t points, Sampler* sampler,
                CTransforms& transforms) {
    const Pipeline pipeline(cmsPipelineAlloc(nullptr, 3, outputs));
    cmsStage* table = cmsStageAllocCLut16bit(nullptr, points, 3, outputs, nullptr);
    check(pipeline && table && cmsStageSampleCLut16bit(table, sampler, &transforms, 0));
    check(cmsPipelineInsertStage(pipeline.get(), cmsAT_END, cmsStageAllocToneCurves(nullptr, 3, nullptr)) &&
          cmsPipelineInsertStage(pipeline.get(), cmsAT_END, table) &&
          cmsPipelineInsertStage(pipeline.get(), cmsAT_END, cmsStageAllocToneCurves(nullptr, outputs, nullptr)) &&
          cmsWriteTag(profile.get(), tag, pipeline.get()));
}

// Printers' profiles have tables where monitors' have three curves and a matrix.
Profile makeTables(const Profile& source) {
    constexpr uint32_t deviceGrid = 17, labGrid = 33, gamutGrid = 17;
    const Profile lab(cmsCreateLab4Profile(nullptr));
    constexpr cmsUInt32Number flags = cmsFLAGS_NOCACHE | cmsFLAGS_NOOPTIMIZE;
    CTransforms transforms{Transform(cmsCreateTransform(source.get(), TYPE_RGB_16, lab.get(), TYPE_Lab_16,
                                                        INTENT_RELATIVE_COLORIMETRIC, flags)),
                           Transform(cmsCreateTransform(lab.get(), TYPE_Lab_16, source.get(), TYPE_RGB_16,
                                                        INTENT_RELATIVE_COLORIMETRIC, flags))};
    Profile profile(cmsCreateProfilePlaceholder(nullptr));
    check(profile && transforms.toLab && transforms.fromLab);
    cmsSetProfileVersion(profile.get(), 4.0);
    cmsSetColorSpace(profile.get(), cmsSigRgbData);
    cmsSetPCS(profile.get(), cmsSigLabData);
    for (const cmsTagSignature tag : {cmsSigProfileDescriptionTag, cmsSigCopyrightTag})
        check(cmsWriteTag(profile.get(), tag, cmsReadTag(source.get(), tag)));
    check(cmsWriteTag(profile.get(), cmsSigMediaWhitePointTag, cmsD50_XYZ()));
    writeTable(profile, cmsSigAToB0Tag, 3, deviceGrid, sampleToLab, transforms);
    writeTable(profile, cmsSigBToA0Tag, 3, labGrid, sampleFromLab, transforms);
    writeTable(profile, cmsSigGamutTag, 1, gamutGrid, sampleGamut, transforms);
    check(cmsLinkTag(profile.get(), cmsSigAToB1Tag, cmsSigAToB0Tag) &&
          cmsLinkTag(profile.get(), cmsSigAToB2Tag, cmsSigAToB0Tag) &&
          cmsLinkTag(profile.get(), cmsSigBToA1Tag, cmsSigBToA0Tag) &&
          cmsLinkTag(profile.get(), cmsSigBToA2Tag, cmsSigBToA0Tag));
    return profile;
}

} // namespace

CEDLVector<uint8_t> makePrinterProfile(const uint8_t* bytes, size_t size) {
    const CEDLLock lock(lcmsGlobalLock());
    Profile profile(cmsOpenProfileFromMem(bytes, cmsUInt32Number(size)));
    check(bool(profile));
    const cmsColorSpaceSignature space = cmsGetColorSpace(profile.get());
    check(space == cmsSigGrayData || space == cmsSigRgbData);
    if (space == cmsSigRgbData)
        profile = makeTables(profile);
    cmsSetDeviceClass(profile.get(), cmsSigOutputClass);
    cmsUInt32Number length = 0;
    check(cmsSaveProfileToMem(profile.get(), nullptr, &length) && length);
    CEDLVector<uint8_t> result(length);
    check(cmsSaveProfileToMem(profile.get(), result.data(), &length));
    return result;
}

} // namespace DIZ
