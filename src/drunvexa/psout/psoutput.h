// The PostScript output: its options, and the ways to set them.
#pragma once

#include "drunvexa/output.h"

#include "dom/paint/domcolorspace.h"

#include <mutex>

namespace DrunVexa {

// Lets a caller add text to the output. What a method writes to its stream stands at that place of the program. Pages
// count from 0. An exception that a method throws ends the output.
class IPSInjectionCallback {
public:
    using Stream = shared_ptr<DIZ::IOutputStream>;

    virtual ~IPSInjectionCallback() = default;
    virtual void beforeHeader(const Stream&) {}
    virtual void beginHeader(const Stream&) {}
    virtual void beginSetup(const Stream&) {}
    virtual void endSetup(const Stream&) {}
    virtual void beginPageSetup(uint32_t /*page*/, const Stream&) {}
    virtual void endPageSetup(uint32_t /*page*/, const Stream&) {}
    virtual void beforeShowpage(uint32_t /*page*/, const Stream&) {}
    virtual void afterDocument(const Stream&) {}
};

enum class ePSCompression : int32_t { flate, dct, lzw, ccitt };

// The initial values are those of the preset "Preserve".
struct CPSOutputOptions {
    uint32_t allowedPermissions = ePermissionPrintWell;
    bool streamingOutput = true;
    IPSInjectionCallback* injectionCallback = nullptr;
    uint32_t maxAccumulatedPages = 30; // The images of this many pages are counted before the first is written.

    shared_ptr<DIZ::IDOMColorSpace> targetColorSpace;
    bool convertAllObjects = true, ignoreDeviceGray = true;

    float resolution = 600;
    ePSCompression colorImageCompression = ePSCompression::dct, grayImageCompression = ePSCompression::dct;
    ePSCompression monoImageCompression = ePSCompression::ccitt, renderedImageCompression = ePSCompression::lzw;
    uint8_t jpegQuality = 3;
    CDownsampling colorImages, grayImages, monoImages;
    bool allowReusableImageStreams = false;
    uint32_t maxImageCacheMB = 150;
};

// It may be called from any thread. A writer works with the options as they were when it was opened. A setter that
// refuses a value throws errGeneralConfiguration and changes nothing.
class IPSOutput : public IOutput {
public:
    using Options = CPSOutputOptions;

    static shared_ptr<IPSOutput> create(const shared_ptr<IDrunVexa>& root,
                                        const shared_ptr<IProgressMonitor>& monitor = nullptr);

    Options getOptions() const;
    void setPreset(const CEDLString& name) override;
    void setParameter(const CEDLString& key, const CEDLString& value) override;
    void setAllowedPermissions(uint32_t permissions) override { set(&Options::allowedPermissions, permissions); }

    // If on, each page is written as soon as it is drawn. Otherwise all are written at the end, behind a complete
    // header.
    void setStreamingOutput(bool on) { set(&Options::streamingOutput, on); }
    // The callback must outlive the writers. Null removes it.
    void setInjectionCallback(IPSInjectionCallback* callback) { set(&Options::injectionCallback, callback); }
    // Sets the resolution of the pictures that replace transparency. No image is written with a higher one.
    void setResolution(float resolution);

    // The space must not be scRGB, Indexed, DeviceN or Lab, and a profile must have 1, 3 or 4 components.
    void setTargetColorSpace(const shared_ptr<DIZ::IDOMColorSpace>& space);
    void setTargetProfile(const shared_ptr<DIZ::IDOMICCProfile>& profile);
    void setConvertAllObjectsToTargetColorSpace(bool on) { set(&Options::convertAllObjects, on); }
    void setIgnoreDeviceGrayDuringColorConversion(bool on) { set(&Options::ignoreDeviceGray, on); }

    // Colour and gray images refuse ccitt, and monochrome images refuse dct. Rendered images take only flate and lzw.
    void setColorImageCompression(ePSCompression compression);
    void setGrayImageCompression(ePSCompression compression);
    void setMonoImageCompression(ePSCompression compression);
    void setRenderedImageCompression(ePSCompression compression);
    // The quality runs from 1, the coarsest, to 5.
    void setJpegQuality(uint32_t quality);
    void setColorImageDownsampling(float resolution, float threshold, eDownsampleMethod method);
    void setGrayImageDownsampling(float resolution, float threshold, eDownsampleMethod method);
    void setMonoImageDownsampling(float resolution, float threshold, eDownsampleMethod method);
    // If on, an image that is used again is written once, and stays in the printer's memory.
    void setAllowReusableImageStreams(bool on) { set(&Options::allowReusableImageStreams, on); }

protected:
    explicit IPSOutput(const shared_ptr<IDrunVexa>& root);

    const shared_ptr<IDrunVexa> m_root;

private:
    template<class T> void set(T Options::*option, const std::type_identity_t<T>& value) {
        const std::lock_guard lock(m_lock);
        m_options.*option = value;
    }
    void setCompression(ePSCompression Options::*kind, ePSCompression compression,
                        std::initializer_list<ePSCompression> allowed);
    void setDownsampling(CDownsampling Options::*kind, const CDownsampling& downsampling);
    // Returns false if the key is not one of those for images.
    bool setImageParameter(std::string_view key, const CEDLString& value);

    mutable std::mutex m_lock; // It guards the options.
    Options m_options;
};

} // namespace DrunVexa
