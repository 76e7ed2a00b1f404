// The XPS and OpenXPS output.
#pragma once

#include "drunvexa/output.h"

namespace DIZ {
class IDOMColorSpace;
class IDOMICCProfile;
} // namespace DIZ

namespace DrunVexa {

class IColorConverterTransform;
class IImageEncoderTransform;
class IRendererTransform;

// It starts with the preset "Preserve", which is the only one. It writes whole assemblies: openWriter throws
// errUnsupported. Callable from any thread; a call waits for a write that is under way.
//
// The keys of setParameter, in any case:
//     copyexistingxpspartswherepossible  subsetfonts  mergefonts  renamefonts  stripunicode  mergeadjacentimages
//     generateannotations  usepagelinksforoutlines                                  true or false
//     {color,gray,mono}imagedownsampling{resolution,threshold}                      numbers
//     {color,gray,mono}imagedownsamplingmethod                                      subsample, average or bicubic
//     {color,gray,mono}imageformat                                                  auto, jpeg, png or tiff
//     jpegquality  renderresolution  targetcolorspace  targetprofile  allowedpermissions
class IXPSOutput : public IOutput {
public:
    enum eImageFormat : int32_t { eAutomatic = 0, eJPEG, ePNG, eTIFF };

    static shared_ptr<IXPSOutput> create(const shared_ptr<IDrunVexa>& root, bool openXPS,
                                         const shared_ptr<IProgressMonitor>& monitor = nullptr);

    // If on, the pages of a package of the same flavour keep their bytes unless they were edited. It is on at first;
    // every setter below turns it off, since it would keep that setter from having any effect.
    virtual void setCopyExistingParts(bool copy) = 0;

    // These three are on at first.
    virtual void setSubsetFonts(bool subset) = 0;
    virtual void setMergeFonts(bool merge) = 0;
    virtual void setMergeAdjacentImages(bool merge) = 0;
    virtual void setRenameFonts(bool rename) = 0;

    // Images whose resolution is above the threshold are downsampled to `resolution`.
    virtual void setColorImageDownsampling(float resolution, float threshold, eDownsampleMethod method) = 0;
    virtual void setGrayImageDownsampling(float resolution, float threshold, eDownsampleMethod method) = 0;
    virtual void setMonoImageDownsampling(float resolution, float threshold, eDownsampleMethod method) = 0;

    // At first only the colours that XPS can't express are converted, to sRGB. With a target space all colours are
    // converted, and with a target profile all but those of DeviceCMYK.
    virtual void setTargetColorSpace(const shared_ptr<DIZ::IDOMColorSpace>& space) = 0;
    virtual void setTargetProfile(const shared_ptr<DIZ::IDOMICCProfile>& profile) = 0;
    virtual void setColorConverter(const shared_ptr<IColorConverterTransform>& converter) = 0;

    // Sets the resolution of the pictures that replace what XPS can't express. It is 150 dots per inch at first.
    virtual void setRenderResolution(uint32_t resolution) = 0;
    // A renderer of the caller's keeps its own settings, so it has to replace all that XPS can't express.
    virtual void setRendererTransform(const shared_ptr<IRendererTransform>& renderer) = 0;

    virtual void setColorImageFormat(eImageFormat format) = 0;
    virtual void setGrayImageFormat(eImageFormat format) = 0;
    virtual void setMonoImageFormat(eImageFormat format) = 0;
    // The quality runs from 1, the coarsest, to 5.
    virtual void setJpegQuality(uint8_t quality) = 0;
    virtual void setImageEncoder(const shared_ptr<IImageEncoderTransform>& encoder) = 0;
};

} // namespace DrunVexa
