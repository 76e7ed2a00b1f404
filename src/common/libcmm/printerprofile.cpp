/*
 * Rebuilds a gray or RGB profile as one of the output class. A gray profile only gets another
 * class, while an RGB profile is replaced by a new one whose tables are sampled from transforms
 * between the old profile and Lab. Three samplers fill these tables: device to Lab, Lab to device,
 * and a gamut test that chains both. A CLibraryUse holds the library's lock throughout and turns
 * failures into exceptions.
 */
#include "common/libcmm/printerprofile.h"

#include "common/libcmm/libraryuse.h"

#include <algorithm>
#include <cmath>
#include <lcms2.h>
#include <memory>
#include <vector>

namespace DIZ {

namespace {

struct CloseLcmsProfile {
    void operator()(void* profile) const { cmsCloseProfile(profile); }
};
struct DeleteTransform {
    void operator()(void* transform) const { cmsDeleteTransform(transform); }
};
struct FreePipeline {
    void operator()(cmsPipeline* pipeline) const { cmsPipelineFree(pipeline); }
};
using LcmsProfile = std::unique_ptr<void, CloseLcmsProfile>;
using Transform = std::unique_ptr<void, DeleteTransform>;
using Pipeline = std::unique_ptr<cmsPipeline, FreePipeline>;
using Sampler = cmsInt32Number(const cmsUInt16Number* in, cmsUInt16Number* out, void* transforms);

// The samplers get this through the library's untyped pointer, so it must live until the tables
// are filled.
struct CTransforms {
    Transform toLab, fromLab;
};

cmsInt32Number sampleToLab(const cmsUInt16Number* in, cmsUInt16Number* out, void* transforms) {
    cmsDoTransform(static_cast<CTransforms*>(transforms)->toLab.get(), in, out, 1);
    // Any sampler that returned false would stop the sampling and make it fail.
    return true;
}

// The grays of Lab lie just beside the middle of the tables. Curves move them onto the middle points, so that no gray
// is mixed with the colours next to it.
constexpr uint32_t neutralStep = 128, lastStep = 255;
// In 16 bits, neutral is 128 * 257 = 32896 and middle is 32768. A table with an odd number of
// points has its middle one there.
constexpr double neutral = double(neutralStep) / lastStep * 0xFFFF, middle = 0x8000;

// Two straight pieces meet at neutral: 0 stays 0, 32896 becomes 32768 and 0xFFFF stays 0xFFFF.
cmsUInt16Number moveToMiddle(double value) {
    return cmsUInt16Number(std::lround(value <= neutral
                                           ? value / neutral * middle
                                           : 0xFFFF - (0xFFFF - value) / (0xFFFF - neutral) * (0xFFFF - middle)));
}
// The inverse of moveToMiddle but for rounding: 32768 becomes 32896 again.
cmsUInt16Number moveBack(double value) {
    return cmsUInt16Number(std::lround(value <= middle
                                           ? value / middle * neutral
                                           : 0xFFFF - (0xFFFF - value) / (0xFFFF - middle) * (0xFFFF - neutral)));
}

cmsInt32Number sampleFromLab(const cmsUInt16Number* in, cmsUInt16Number* out, void* transforms) {
    // The table is entered after the curves, so a node's a and b are moved values and must be
    // moved back to real Lab. Lightness has a straight curve and needs nothing.
    const cmsUInt16Number lab[] = {in[0], moveBack(in[1]), moveBack(in[2])};
    cmsDoTransform(static_cast<CTransforms*>(transforms)->fromLab.get(), lab, out, 1);
    return true;
}

cmsStage* makeLabCurves() {
    cmsUInt16Number steps[lastStep + 1];
    // With 256 entries, entry 128 is exactly neutral, so a gray's a and b aren't interpolated.
    for (uint32_t i = 0; i <= lastStep; ++i)
        steps[i] = moveToMiddle(double(i) / lastStep * 0xFFFF);
    cmsToneCurve* straight = cmsBuildGamma(nullptr, 1);
    cmsToneCurve* moving = cmsBuildTabulatedToneCurve16(nullptr, lastStep + 1, steps);
    cmsToneCurve* const curves[] = {straight, moving, moving};
    // The stage copies its curves, so they can be freed below. If one is missing the stage is
    // null, and inserting it in writeTable fails.
    cmsStage* stage = straight && moving ? cmsStageAllocToneCurves(nullptr, 3, curves) : nullptr;
    cmsFreeToneCurve(straight);
    cmsFreeToneCurve(moving);
    return stage;
}

// Gives 0 for colours within the gamut, which come back from the device as they were.
cmsInt32Number sampleGamut(const cmsUInt16Number* in, cmsUInt16Number* out, void* transforms) {
    // This is 1310, about 2 units of lightness or 5 of a and b. The largest of the three
    // differences decides: 2000 is outside, 1000 inside.
    constexpr int tolerance = 0xFFFF / 50;
    cmsUInt16Number device[3], back[3];
    // This moves a and b back by itself, so it gets the untouched input, while the comparison
    // below needs them moved back too.
    sampleFromLab(in, device, transforms);
    sampleToLab(device, back, transforms);
    const int wanted[] = {in[0], moveBack(in[1]), moveBack(in[2])};
    int error = 0;
    for (int i = 0; i < 3; ++i)
        error = std::max(error, std::abs(wanted[i] - back[i]));
    out[0] = error > tolerance ? 0xFFFF : 0;
    return true;
}

// The form that such a table has in a profile asks for curves on both sides.
void writeTable(const CLibraryUse& library, const LcmsProfile& profile, cmsTagSignature tag, uint32_t outputs,
                uint32_t points, Sampler* sampler, CTransforms& transforms) {
    const Pipeline pipeline(cmsPipelineAlloc(nullptr, 3, outputs));
    cmsStage* table = cmsStageAllocCLut16bit(nullptr, points, 3, outputs, nullptr);
    // The sampler runs for every node, so 33 points make 33^3 = 35937 calls.
    library.checkMade(pipeline && table && cmsStageSampleCLut16bit(table, sampler, &transforms, 0));
    // Stages run in the order in which they are inserted. Curves given as null leave values as
    // they are; only tables that start from Lab need the moving ones. The pipeline owns the stages
    // that it takes.
    library.checkMade(
        cmsPipelineInsertStage(pipeline.get(), cmsAT_END,
                               sampler == sampleToLab ? cmsStageAllocToneCurves(nullptr, 3, nullptr)
                                                      : makeLabCurves()) &&
        cmsPipelineInsertStage(pipeline.get(), cmsAT_END, table) &&
        cmsPipelineInsertStage(pipeline.get(), cmsAT_END, cmsStageAllocToneCurves(nullptr, outputs, nullptr)) &&
        cmsWriteTag(profile.get(), tag, pipeline.get()));
}

// Printers' profiles have tables where monitors' have three curves and a matrix.
LcmsProfile makeTables(const CLibraryUse& library, const LcmsProfile& source) {
    // The grids entered from Lab must have odd numbers of points, or no node would lie on the
    // middle that the curves aim at.
    constexpr uint32_t deviceGrid = 17, labGrid = 33, gamutGrid = 17;
    const LcmsProfile lab(cmsCreateLab4Profile(nullptr));
    constexpr cmsUInt32Number flags = cmsFLAGS_NOCACHE | cmsFLAGS_NOOPTIMIZE;
    CTransforms transforms{Transform(cmsCreateTransform(source.get(), TYPE_RGB_16, lab.get(), TYPE_Lab_16,
                                                        INTENT_RELATIVE_COLORIMETRIC, flags)),
                           Transform(cmsCreateTransform(lab.get(), TYPE_Lab_16, source.get(), TYPE_RGB_16,
                                                        INTENT_RELATIVE_COLORIMETRIC, flags))};
    LcmsProfile profile(cmsCreateProfilePlaceholder(nullptr));
    library.checkMade(profile && transforms.toLab && transforms.fromLab);
    // The version must be set before the tables are written, because the library chooses their
    // form by it.
    cmsSetProfileVersion(profile.get(), 4.0);
    cmsSetColorSpace(profile.get(), cmsSigRgbData);
    cmsSetPCS(profile.get(), cmsSigLabData);
    for (const cmsTagSignature tag : {cmsSigProfileDescriptionTag, cmsSigCopyrightTag})
        library.checkMade(cmsWriteTag(profile.get(), tag, cmsReadTag(source.get(), tag)));
    library.checkMade(cmsWriteTag(profile.get(), cmsSigMediaWhitePointTag, cmsD50_XYZ()));
    writeTable(library, profile, cmsSigAToB0Tag, 3, deviceGrid, sampleToLab, transforms);
    writeTable(library, profile, cmsSigBToA0Tag, 3, labGrid, sampleFromLab, transforms);
    writeTable(library, profile, cmsSigGamutTag, 1, gamutGrid, sampleGamut, transforms);
    // The other intents share the one table as links, so they give the same colours.
    library.checkMade(cmsLinkTag(profile.get(), cmsSigAToB1Tag, cmsSigAToB0Tag) &&
                      cmsLinkTag(profile.get(), cmsSigAToB2Tag, cmsSigAToB0Tag) &&
                      cmsLinkTag(profile.get(), cmsSigBToA1Tag, cmsSigBToA0Tag) &&
                      cmsLinkTag(profile.get(), cmsSigBToA2Tag, cmsSigBToA0Tag));
    return profile;
}

} // namespace

// A null profile or an unreadable stream throws errBadArguments. The stream is read before the
// library is locked.
shared_ptr<IDOMICCProfile> createPrinterProfile(IEDLClassFactory* factory, const shared_ptr<IDOMICCProfile>& profile) {
    CEDLString bytes;
    if (!profile || !IInputStream::readAllToString(profile->getStream(), bytes))
        throwError(errBadArguments);
    // This is declared before the profile, which is therefore closed while the lock is still held.
    const CLibraryUse library;
    LcmsProfile made(cmsOpenProfileFromMem(bytes.data(), cmsUInt32Number(bytes.size())));
    library.checkMade(bool(made));
    const cmsColorSpaceSignature space = cmsGetColorSpace(made.get());
    library.checkMade(space == cmsSigGrayData || space == cmsSigRgbData);
    if (space == cmsSigRgbData)
        made = makeTables(library, made);
    cmsSetDeviceClass(made.get(), cmsSigOutputClass);
    // The first call only asks for the length, the second one fills the buffer.
    cmsUInt32Number length = 0;
    library.checkMade(cmsSaveProfileToMem(made.get(), nullptr, &length) && length);
    std::vector<uint8_t> result(length);
    library.checkMade(cmsSaveProfileToMem(made.get(), result.data(), &length));
    return IDOMICCProfile::create(factory, IInputStream::createFromMemory(factory, result.data(), length, true, false));
}

} // namespace DIZ
