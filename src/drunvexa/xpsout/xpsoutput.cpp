/*
 * Holds the settings of an XPS or OpenXPS output and starts the writing. Settings arrive through
 * typed setters or as pairs of text through setParameter(), and both ways end in the same
 * m_options under one lock. A change that affects the content of pages also turns off
 * copyExistingParts, so the order of calls matters. writeAssembly() checks the permissions, then
 * hands the options to writeXPSPackage() and keeps the lock until that returns.
 */
#include "drunvexa/xpsout/xpsoutput.h"

#include "drunvexa/drunvexa.h"
#include "drunvexa/xpsout/options.h"
#include "drunvexa/xpsout/writer.h"

#include "controller/edlerror.h"
#include "controller/text/numbertext.h"
#include "dom/resources/domiccprofile.h"
#include "transforms/colour/colourconverter.h"
#include "transforms/images/imagedownsampler.h"
#include "transforms/images/imageencoder.h"
#include "transforms/renderer/renderertransform.h"
#include "transforms/softmaskconverter.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using Options = CXPSOutputOptions;

// The image kinds of downsampler and encoder, in the order of their numbers.
enum eKind : uint32_t { eColor = 0, eGray, eMono };
// Indexed by eKind, so both have to keep the same order.
constexpr std::string_view kindNames[] = {"color", "gray", "mono"};

// The settings that are plain flags. Keys have to be in lower case, since setParameter() lowers
// the given key before it compares. With changesContent set, using the key also ends the copying
// of existing parts, whichever value is given.
constexpr struct {
    std::string_view key;
    bool Options::*option;
    bool changesContent;
} switches[] = {
    {"copyexistingxpspartswherepossible", &Options::copyExistingParts, false},
    {"generateannotations", &Options::generateAnnotations, false},
    {"usepagelinksforoutlines", &Options::usePageLinksForOutlines, false},
    {"subsetfonts", &Options::subsetFonts, true},
    {"mergefonts", &Options::mergeFonts, true},
    {"renamefonts", &Options::renameFonts, true},
    {"stripunicode", &Options::stripUnicode, true},
    {"mergeadjacentimages", &Options::mergeAdjacentImages, true},
};

class CXPSOutput : public IXPSOutput {
public:
    // getAbort() reads m_monitor, which therefore has to be declared before m_options.
    CXPSOutput(const shared_ptr<IDrunVexa>& root, bool openXPS, const shared_ptr<IProgressMonitor>& monitor)
        : m_root(root), m_monitor(monitor), m_openXPS(openXPS), m_options(root, getAbort()) {}

    void setPreset(const CEDLString& name) override {
        // The one name that is accepted, and its case matters here, unlike that of the keys in
        // setParameter().
        requireSetting(name == "Preserve");
        CEDLLock lock(m_lock);
        Options preset(m_root, getAbort());
        // The downsampler and what was set on it survive the preset, while the other options go
        // back to their defaults.
        preset.imageDownsampler = m_options.imageDownsampler;
        m_options = std::move(preset);
    }
    void setParameter(const CEDLString& key, const CEDLString& value) override;
    void setAllowedPermissions(uint32_t permissions) override { m_allowedPermissions = permissions; }

    void writeAssembly(const shared_ptr<IDocumentAssembly>& assembly,
                       const shared_ptr<IOutputStream>& stream) override {
        if (!assembly)
            throwError(errUndefined);
        if (!stream)
            throwError(errBadArguments);
        // Done before the lock is taken and before anything is written; the permissions are atomic
        // and need no lock.
        checkOutputPermissions(assembly, m_allowedPermissions, m_root);
        // The writer refers to the options and doesn't copy them, so setters called from other
        // threads have to wait until the package is done.
        CEDLLock lock(m_lock);
        writeXPSPackage(m_root, m_monitor, m_options, m_openXPS, assembly, stream);
    }
    void writeAssembly(const shared_ptr<IDocumentAssembly>& assembly, const CEDLString& path) override {
        // If the writing throws, commit() isn't reached.
        COutputFile file(m_root, path);
        writeAssembly(assembly, file.getStream());
        file.commit();
    }
    shared_ptr<IOutputWriter> openWriter(const shared_ptr<IDocumentAssembly>&,
                                         const shared_ptr<IOutputStream>&) override {
        throwError(errUnsupported);
    }
    shared_ptr<IOutputWriter> openWriter(const shared_ptr<IDocumentAssembly>&, const CEDLString&) override {
        throwError(errUnsupported);
    }

    // Belongs after the settings for content. setSubsetFonts(true) followed by this with true
    // leaves both on; the other way round, copying is off again.
    void setCopyExistingParts(bool copy) override {
        CEDLLock lock(m_lock);
        m_options.copyExistingParts = copy;
    }
    // These four turn off copying even if the value stays the same.
    void setSubsetFonts(bool subset) override { setForContent(&Options::subsetFonts, subset); }
    void setMergeFonts(bool merge) override { setForContent(&Options::mergeFonts, merge); }
    void setMergeAdjacentImages(bool merge) override { setForContent(&Options::mergeAdjacentImages, merge); }
    void setRenameFonts(bool rename) override { setForContent(&Options::renameFonts, rename); }

    void setColorImageDownsampling(float resolution, float threshold, eDownsampleMethod method) override {
        setDownsampling(eColor, resolution, threshold, method);
    }
    void setGrayImageDownsampling(float resolution, float threshold, eDownsampleMethod method) override {
        setDownsampling(eGray, resolution, threshold, method);
    }
    void setMonoImageDownsampling(float resolution, float threshold, eDownsampleMethod method) override {
        setDownsampling(eMono, resolution, threshold, method);
    }

    // The renderer comes first in both: it refuses more than the converter does.
    void setTargetColorSpace(const shared_ptr<IDOMColorSpace>& space) override {
        // A null space throws before either transform is touched, and copying then stays as it
        // was.
        changeContent([&] {
            m_options.renderer->setTargetColorSpace(required(space));
            m_options.colorConverter->setTargetColorSpace(space);
            // Walks the enumeration by number, so every kind from DeviceRGB up to LAB is
            // converted, including those that lie between.
            for (int32_t kind = eColorSpaceDeviceRGB; kind <= eColorSpaceLAB; ++kind)
                m_options.colorConverter->setConvertColorSpaceKind(eColorSpaceType(kind), true);
        });
    }
    void setTargetProfile(const shared_ptr<IDOMICCProfile>& profile) override {
        changeContent([&] {
            m_options.renderer->setTargetICCProfile(required(profile));
            m_options.colorConverter->setTargetProfile(profile);
            // The range ends at ICCBased here. The flag for DeviceCMYK isn't touched and keeps
            // what was set before.
            for (int32_t kind = eColorSpaceDeviceRGB; kind <= eColorSpaceICCBased; ++kind)
                if (kind != eColorSpaceDeviceCMYK)
                    m_options.colorConverter->setConvertColorSpaceKind(eColorSpaceType(kind), true);
        });
    }
    // A target set earlier stays with the old converter, so targets have to be set after this
    // call. The same goes for setRendererTransform().
    void setColorConverter(const shared_ptr<IColorConverterTransform>& converter) override {
        setForContent(&Options::colorConverter, required(converter));
    }

    void setRenderResolution(uint32_t resolution) override {
        // The lock spans comparison and change. changeContent() takes it again in the same thread,
        // as do the setters that setParameter() calls, so it has to allow that.
        CEDLLock lock(m_lock);
        // The value that is already set changes nothing, and so leaves copying on.
        if (resolution != m_options.renderer->getResolution())
            changeContent([&] {
                // Both transforms render, and are given the same resolution.
                m_options.renderer->setResolution(resolution);
                m_options.softMaskConverter->setResolution(int32_t(resolution));
            });
    }
    void setRendererTransform(const shared_ptr<IRendererTransform>& renderer) override {
        setForContent(&Options::renderer, required(renderer));
    }

    void setColorImageFormat(eImageFormat format) override { setImageFormat(eColor, format); }
    void setGrayImageFormat(eImageFormat format) override { setImageFormat(eGray, format); }
    void setMonoImageFormat(eImageFormat format) override { setImageFormat(eMono, format); }
    void setJpegQuality(uint8_t quality) override {
        CEDLLock lock(m_lock);
        // As with the resolution, giving the present quality again doesn't end copying.
        if (quality != m_options.imageEncoder->getJPEGQuality())
            changeContent([&] { m_options.imageEncoder->setJPEGQuality(quality); });
    }
    void setImageEncoder(const shared_ptr<IImageEncoderTransform>& encoder) override {
        setForContent(&Options::imageEncoder, required(encoder));
    }

private:
    // Null if there is no monitor.
    shared_ptr<IAbort> getAbort() const { return m_monitor ? m_monitor->getAbort() : nullptr; }

    // Hands back its own argument, so that the check can stand inside a call. The reference lasts
    // no longer than the object that was passed.
    template<class T> static const shared_ptr<T>& required(const shared_ptr<T>& object) {
        if (!object)
            throwError(errBadArguments);
        return object;
    }

    // Pages that are copied would pass the change by.
    template<class F> void changeContent(F&& change) {
        // The flag is cleared after the change. If the change throws, copying stays as it was.
        CEDLLock lock(m_lock);
        change();
        m_options.copyExistingParts = false;
    }
    template<class T> void setForContent(T Options::*option, const T& value) {
        changeContent([&] { m_options.*option = value; });
    }
    template<class F> void changeDownsampler(eKind kind, F&& change) {
        changeContent([&] {
            // Created by the first setting that needs it; until then the options may hold none.
            if (!m_options.imageDownsampler)
                m_options.imageDownsampler = IImageDownsamplerTransform::create(m_root, getAbort());
            // The cast goes by number, which is why eKind has to match the kinds of the
            // downsampler. setImageFormat() relies on the same for the encoder.
            change(*m_options.imageDownsampler, IImageDownsamplerTransform::eImageKind(kind));
        });
    }

    void setDownsampling(eKind kind, float resolution, float threshold, eDownsampleMethod method) {
        changeDownsampler(kind, [&](IImageDownsamplerTransform& downsampler, auto own) {
            downsampler.setDownsamplingResolution(own, resolution);
            downsampler.setDownsamplingThreshold(own, threshold);
            downsampler.setDownsamplingMethod(own, IImageDownsamplerTransform::eMethod(method));
        });
    }
    void setImageFormat(eKind kind, eImageFormat format) {
        changeContent([&] {
            m_options.imageEncoder->setImageFormat(IImageEncoderTransform::eImageKind(kind),
                                                   IImageEncoderTransform::eFormat(format));
        });
    }
    bool setImageParameter(eKind kind, std::string_view key, const CEDLString& value);

    const shared_ptr<IDrunVexa> m_root;
    const shared_ptr<IProgressMonitor> m_monitor;
    const bool m_openXPS;
    // Atomic because it is set and read outside m_lock.
    std::atomic<uint32_t> m_allowedPermissions = 0;
    CEDLCriticalSection m_lock; // for the options, and the transforms among them
    Options m_options;
};

// The key is what follows the kind. Returns false when it is unknown.
bool CXPSOutput::setImageParameter(eKind kind, std::string_view key, const CEDLString& value) {
    if (key == "imageformat") {
        // The choice is cast to the enumeration, so the names have to stay in the order of its
        // numbers.
        setImageFormat(kind, eImageFormat(configStringToChoice(value, {"auto", "jpeg", "png", "tiff"})));
    } else if (key == "imagedownsamplingresolution") {
        changeDownsampler(kind,
                          [&](auto& d, auto own) { d.setDownsamplingResolution(own, configStringToFloat(value)); });
    } else if (key == "imagedownsamplingthreshold") {
        changeDownsampler(kind,
                          [&](auto& d, auto own) { d.setDownsamplingThreshold(own, configStringToFloat(value)); });
    } else if (key == "imagedownsamplingmethod") {
        // Converted first, so that a bad value throws before a downsampler is created.
        const auto method = IImageDownsamplerTransform::eMethod(configStringToDownsampleMethod(value));
        changeDownsampler(kind, [&](auto& d, auto own) { d.setDownsamplingMethod(own, method); });
    } else {
        return false;
    }
    return true;
}

// Looks in three places in turn: the table of flags, the keys that start with a kind of image, and
// the single keys at the end. A key found in none of them is an error.
void CXPSOutput::setParameter(const CEDLString& givenKey, const CEDLString& value) {
    CEDLString key;
    dizStringToLower(givenKey, key);
    CEDLLock lock(m_lock);
    for (const auto& row : switches)
        if (key == row.key) {
            m_options.*row.option = configStringToBool(value);
            // For "SubsetFonts" the result is false. For the key of copyExistingParts itself
            // changesContent is false, so the value just stored stands.
            m_options.copyExistingParts = m_options.copyExistingParts && !row.changesContent;
            return;
        }
    // "GrayImageFormat" is lowered to "grayimageformat", matches "gray", and goes on as
    // "imageformat" for eGray. If the rest is unknown, the search continues below.
    for (const eKind kind : {eColor, eGray, eMono})
        if (key.starts_with(kindNames[kind]) && setImageParameter(kind, key.substr(kindNames[kind].size()), value))
            return;

    IEDLClassFactory* const factory = m_root.get();
    if (key == "allowedpermissions") {
        setAllowedPermissions(configStringToUInt32(value));
    } else if (key == "targetcolorspace") {
        setTargetColorSpace(configStringToColorSpace(factory, value));
    } else if (key == "targetprofile") {
        setTargetProfile(IDOMICCProfile::create(factory, IInputStream::createFromFile(factory, value)));
    } else if (key == "renderresolution") {
        setRenderResolution(configStringToResolution(value));
    } else if (key == "jpegquality") {
        const int32_t quality = configStringToInt32(value);
        // Checked before the cast, which would turn 256 into 0.
        requireSetting(quality >= 0 && quality <= UINT8_MAX);
        setJpegQuality(uint8_t(quality));
    } else {
        throwError(errGeneralConfiguration);
    }
}

} // namespace

shared_ptr<IXPSOutput> IXPSOutput::create(const shared_ptr<IDrunVexa>& root, bool openXPS,
                                          const shared_ptr<IProgressMonitor>& monitor) {
    getRoot(root);
    return new CRCObjectSingle<CXPSOutput>(root, openXPS, monitor);
}

} // namespace DrunVexa
