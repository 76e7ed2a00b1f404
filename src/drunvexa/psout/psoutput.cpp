/*
 * Keeps the settings of the PostScript output and opens the writers that use them. A value arrives
 * through a typed setter or as text through `setParameter`, which for nearly every key converts it
 * and calls the same setter, so both ways share the checks. A setter checks first and takes the
 * lock only to store. Opening a writer copies the options under that lock, so later changes don't
 * reach a writer that is already open.
 */
#include "drunvexa/psout/psoutput.h"

#include "drunvexa/psout/writer.h"

#include "drunvexa/drunvexa.h"

#include "controller/edlerror.h"
#include "controller/text/numbertext.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domiccprofile.h"

#include <algorithm>
#include <cmath>

using namespace DIZ;

namespace DrunVexa {

namespace {

// The four kinds named here are refused whatever their number of components. Any other space is
// judged by that number: an ICC profile with 3 passes, one with 2 or 6 doesn't.
bool canBeTarget(IDOMColorSpace& space) {
    switch (space.getColorSpaceType()) {
    case eColorSpacescRGB:
    case eColorSpaceIndexed:
    case eColorSpaceDeviceN:
    case eColorSpaceLAB:
        return false;
    default:
        return space.getNumComponents() != 2 && space.getNumComponents() <= 4;
    }
}

// The position in the list becomes the enum value, so the list must keep the order of
// `ePSCompression`: "lzw" is at index 2, which is `ePSCompression::lzw`.
ePSCompression toCompression(const CEDLString& value) {
    return ePSCompression(configStringToChoice(value, {"flate", "dct", "lzw", "ccitt"}));
}

class CPSOutput : public IPSOutput {
public:
    CPSOutput(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor)
        : IPSOutput(root), m_monitor(monitor) {}

    void writeAssembly(const shared_ptr<IDocumentAssembly>& assembly,
                       const shared_ptr<IOutputStream>& stream) override {
        // The options are read when the lambda runs, not when this method is entered.
        writeDocuments(assembly, m_monitor, [&] { return openWriter(assembly, stream); });
    }
    void writeAssembly(const shared_ptr<IDocumentAssembly>& assembly, const CEDLString& path) override {
        writeDocuments(assembly, m_monitor, [&] { return openWriter(assembly, path); });
    }
    shared_ptr<IOutputWriter> openWriter(const shared_ptr<IDocumentAssembly>& assembly,
                                         const shared_ptr<IOutputStream>& stream) override {
        return openPSWriter(m_root, m_monitor, assembly, getOptions(), stream);
    }
    shared_ptr<IOutputWriter> openWriter(const shared_ptr<IDocumentAssembly>& assembly,
                                         const CEDLString& path) override {
        return openFileWriter(m_root, assembly, path);
    }

private:
    // It may be null, and it never changes after construction, so it is read without the lock.
    const shared_ptr<IProgressMonitor> m_monitor;
};

} // namespace

shared_ptr<IPSOutput> IPSOutput::create(const shared_ptr<IDrunVexa>& root,
                                        const shared_ptr<IProgressMonitor>& monitor) {
    getRoot(root);
    return new CRCObjectSingle<CPSOutput>(root, monitor);
}

// `m_root` is set by the time the body runs, and the preset needs it to make the target colour
// space. The qualified call shows that no override can run from a constructor.
IPSOutput::IPSOutput(const shared_ptr<IDrunVexa>& root) : m_root(root) { IPSOutput::setPreset("Preserve"); }

// The copy is made under the lock, so a caller never sees a half-changed set. Pointers in it still
// refer to the same colour space and callback.
IPSOutput::Options IPSOutput::getOptions() const {
    const std::lock_guard lock(m_lock);
    return m_options;
}

void IPSOutput::setPreset(const CEDLString& name) {
    // The comparison is exact, unlike that of the keys in `setParameter`, and it comes before any
    // change.
    requireSetting(name == "Preserve");
    // Made before the lock is taken, so a failure here leaves the old options whole.
    const shared_ptr<IDOMColorSpace> target = configStringToColorSpace(m_root.get(), "DeviceCMYK");
    const std::lock_guard lock(m_lock);
    // This resets everything, also the injection callback and the permissions, so a preset has to
    // come before the settings that should survive it. The initial target space is null; it is
    // filled in under the same lock, so no reader meets the null.
    m_options = {};
    m_options.targetColorSpace = target;
}

// ----- setters that check

void IPSOutput::setResolution(float resolution) {
    // NaN fails the first test. Infinity passes that one and is stopped by the second.
    requireSetting(resolution >= 1 && std::isfinite(resolution));
    set(&Options::resolution, resolution);
}

void IPSOutput::setTargetColorSpace(const shared_ptr<IDOMColorSpace>& space) {
    // The null test must stand first, because `canBeTarget` takes a reference.
    requireSetting(space && canBeTarget(*space));
    set(&Options::targetColorSpace, space);
}

void IPSOutput::setTargetProfile(const shared_ptr<IDOMICCProfile>& profile) {
    // Only null is refused here. The number of components is checked by `setTargetColorSpace`,
    // once the profile has been wrapped in a space.
    requireSetting(profile != nullptr);
    setTargetColorSpace(IDOMColorSpaceICCBased::create(m_root.get(), profile));
}

void IPSOutput::setCompression(ePSCompression Options::*kind, ePSCompression compression,
                               std::initializer_list<ePSCompression> allowed) {
    // A number cast to the enum from outside its range isn't in the list either, so it fails too.
    // The writer relies on this when it uses the value as an index.
    requireSetting(std::ranges::find(allowed, compression) != allowed.end());
    set(kind, compression);
}

using enum ePSCompression;

void IPSOutput::setColorImageCompression(ePSCompression compression) {
    setCompression(&Options::colorImageCompression, compression, {flate, dct, lzw});
}

void IPSOutput::setGrayImageCompression(ePSCompression compression) {
    setCompression(&Options::grayImageCompression, compression, {flate, dct, lzw});
}

void IPSOutput::setMonoImageCompression(ePSCompression compression) {
    setCompression(&Options::monoImageCompression, compression, {flate, lzw, ccitt});
}

void IPSOutput::setRenderedImageCompression(ePSCompression compression) {
    setCompression(&Options::renderedImageCompression, compression, {flate, lzw});
}

void IPSOutput::setJpegQuality(uint32_t quality) {
    // The test is made on the 32-bit value, since the cast below would turn 257 into 1.
    requireSetting(quality >= 1 && quality <= 5);
    set(&Options::jpegQuality, uint8_t(quality));
}

void IPSOutput::setDownsampling(CDownsampling Options::*kind, const CDownsampling& downsampling) {
    // NaN is refused as well, because its comparisons are false. 0 is allowed and switches
    // downsampling off.
    requireSetting(downsampling.resolution >= 0 && downsampling.threshold >= 0);
    set(kind, downsampling);
}

void IPSOutput::setColorImageDownsampling(float resolution, float threshold, eDownsampleMethod method) {
    setDownsampling(&Options::colorImages, {resolution, threshold, method});
}

void IPSOutput::setGrayImageDownsampling(float resolution, float threshold, eDownsampleMethod method) {
    setDownsampling(&Options::grayImages, {resolution, threshold, method});
}

void IPSOutput::setMonoImageDownsampling(float resolution, float threshold, eDownsampleMethod method) {
    setDownsampling(&Options::monoImages, {resolution, threshold, method});
}

// ----- parameters

bool IPSOutput::setImageParameter(std::string_view key, const CEDLString& value) {
    // Compression goes through the public setters to keep their checks. Rendered images have no
    // downsampling options, hence the null.
    static constexpr struct {
        std::string_view prefix;
        void (IPSOutput::*setCompression)(ePSCompression);
        CDownsampling Options::*downsampling;
    } kinds[] = {
        {"colorimage", &IPSOutput::setColorImageCompression, &Options::colorImages},
        {"grayimage", &IPSOutput::setGrayImageCompression, &Options::grayImages},
        {"monoimage", &IPSOutput::setMonoImageCompression, &Options::monoImages},
        {"renderedimage", &IPSOutput::setRenderedImageCompression, nullptr},
    };
    // The key is already in lower case. No prefix is the beginning of another, so the order of the
    // rows doesn't matter.
    const auto kind = std::ranges::find_if(kinds, [key](const auto& row) { return key.starts_with(row.prefix); });
    if (kind == std::end(kinds))
        return false;
    // "grayimagedownsamplingthreshold" leaves "downsamplingthreshold" here, which sets `threshold`
    // in `grayImages`.
    key.remove_prefix(kind->prefix.size());
    // This has to be dealt with before the lock below: the setter takes `m_lock` itself, and a
    // `std::mutex` must not be locked twice by one thread.
    if (key == "compression") {
        (this->*kind->setCompression)(toCompression(value));
        return true;
    }
    if (!kind->downsampling)
        return false;
    // The fields are written directly and not through `set`, so the lock is taken here. If a
    // conversion throws, the field keeps its value and the lock is released.
    const std::lock_guard lock(m_lock);
    // Unlike the setters, this takes any number. A negative resolution switches downsampling off, as 0 does.
    CDownsampling& downsampling = m_options.*kind->downsampling;
    if (key == "downsamplingresolution")
        downsampling.resolution = configStringToFloat(value);
    else if (key == "downsamplingthreshold")
        downsampling.threshold = configStringToFloat(value);
    else if (key == "downsamplingmethod")
        downsampling.method = configStringToDownsampleMethod(value);
    else
        return false;
    return true;
}

// `maxaccumulatedpages` and `maximagecachemb` have no setter of their own and take any number that
// converts. A key that matches nothing, here or among the image keys, is refused at the end.
void IPSOutput::setParameter(const CEDLString& anyCaseKey, const CEDLString& value) {
    CEDLString key;
    dizStringToLower(anyCaseKey, key);
    if (key == "streamingoutput")
        setStreamingOutput(configStringToBool(value));
    else if (key == "resolution")
        setResolution(configStringToFloat(value));
    else if (key == "targetcolorspace")
        setTargetColorSpace(configStringToColorSpace(m_root.get(), value));
    else if (key == "targetprofile")
        setTargetProfile(IDOMICCProfile::create(m_root.get(), IInputStream::createFromFile(m_root.get(), value)));
    else if (key == "convertallobjectstotargetcolorspace")
        setConvertAllObjectsToTargetColorSpace(configStringToBool(value));
    else if (key == "ignoredevicegrayduringcolorconversion")
        setIgnoreDeviceGrayDuringColorConversion(configStringToBool(value));
    else if (key == "allowedpermissions")
        setAllowedPermissions(configStringToUInt32(value));
    else if (key == "jpegquality")
        setJpegQuality(configStringToUInt32(value));
    else if (key == "maxaccumulatedpages")
        set(&Options::maxAccumulatedPages, configStringToUInt32(value));
    else if (key == "maximagecachemb")
        set(&Options::maxImageCacheMB, configStringToUInt32(value));
    else if (key == "allowreusableimagestreams")
        setAllowReusableImageStreams(configStringToBool(value));
    else
        requireSetting(setImageParameter(key, value));
}

} // namespace DrunVexa
