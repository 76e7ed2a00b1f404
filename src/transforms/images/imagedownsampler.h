// Lowers the resolution of images that are finer on the page than an output needs.
#pragma once

#include "transforms/framework/transform.h"

#include "dom/resources/domimagefilter.h"

namespace DrunVexa {

// The horizontal and the vertical resolution are judged separately. The pixels are reduced only when the new image is
// read.
class IImageDownsamplerTransform : public ITransform {
public:
    using eMethod = DIZ::IDOMImageDownsamplerFilter::eMethod;
    enum eImageKind : uint32_t { eColor = 0, eGray, eMono };

    // The new transform changes nothing until a resolution is set.
    static shared_ptr<IImageDownsamplerTransform> create(const shared_ptr<IDrunVexa>& root,
                                                         const shared_ptr<IAbort>& abort = nullptr);

    // The default method is bicubic, but subsampling for one-bit images. Indexed images and those in uncoloured
    // patterns are always subsampled. Where an image is painted through a mask, both are averaged in place of bicubic.
    virtual void setDownsamplingMethod(eImageKind kind, eMethod method) = 0;
    virtual eMethod getDownsamplingMethod(eImageKind kind) const = 0;
    // The resolution is in pixels per inch of the page; 0 leaves images of this kind alone. This sets the threshold,
    // too.
    virtual void setDownsamplingResolution(eImageKind kind, float resolution) = 0;
    virtual float getDownsamplingResolution(eImageKind kind) const = 0;
    // Images up to this resolution stay as they are.
    virtual void setDownsamplingThreshold(eImageKind kind, float threshold) = 0;
    virtual float getDownsamplingThreshold(eImageKind kind) const = 0;

    // Images of fewer pixels stay as they are, however fine. This is 0 by default.
    virtual void setLeastPixels(uint64_t pixels) = 0;
    // Keeps up to twice the resolution, so that the uses of an image in many sizes share a few new ones. This is off by
    // default.
    virtual void setOnlyHalves(bool halves) = 0;

    // Says whether an image that is painted through a mask is downsampled. This is on by default. The mask never gets
    // coarser than its image, so nothing that it hid comes to light.
    virtual void setDownsampleMaskedImages(bool downsample) = 0;
    // Gives such an image the resolution and the threshold of its mask's kind. This is off by default.
    virtual void setUseMaskResolutionForMaskedImages(bool use) = 0;
    // Keeps the edges of colour-keyed images hard, for outputs without transparency. This is off by default.
    virtual void setKeepHardMasks(bool keep) = 0;

    // These are shorthands for each kind of image, and for all kinds together.
    void setColorImageDownsamplingMethod(eMethod method) { setDownsamplingMethod(eColor, method); }
    eMethod getColorImageDownsamplingMethod() const { return getDownsamplingMethod(eColor); }
    void setColorImageDownsamplingResolution(float resolution) { setDownsamplingResolution(eColor, resolution); }
    float getColorImageDownsamplingResolution() const { return getDownsamplingResolution(eColor); }
    void setColorImageDownsamplingThreshold(float threshold) { setDownsamplingThreshold(eColor, threshold); }
    float getColorImageDownsamplingThreshold() const { return getDownsamplingThreshold(eColor); }

    void setGrayImageDownsamplingMethod(eMethod method) { setDownsamplingMethod(eGray, method); }
    eMethod getGrayImageDownsamplingMethod() const { return getDownsamplingMethod(eGray); }
    void setGrayImageDownsamplingResolution(float resolution) { setDownsamplingResolution(eGray, resolution); }
    float getGrayImageDownsamplingResolution() const { return getDownsamplingResolution(eGray); }
    void setGrayImageDownsamplingThreshold(float threshold) { setDownsamplingThreshold(eGray, threshold); }
    float getGrayImageDownsamplingThreshold() const { return getDownsamplingThreshold(eGray); }

    void setMonoImageDownsamplingMethod(eMethod method) { setDownsamplingMethod(eMono, method); }
    eMethod getMonoImageDownsamplingMethod() const { return getDownsamplingMethod(eMono); }
    void setMonoImageDownsamplingResolution(float resolution) { setDownsamplingResolution(eMono, resolution); }
    float getMonoImageDownsamplingResolution() const { return getDownsamplingResolution(eMono); }
    void setMonoImageDownsamplingThreshold(float threshold) { setDownsamplingThreshold(eMono, threshold); }
    float getMonoImageDownsamplingThreshold() const { return getDownsamplingThreshold(eMono); }

    void setImageDownsamplingResolution(float resolution) {
        for (const eImageKind kind : {eColor, eGray, eMono})
            setDownsamplingResolution(kind, resolution);
    }
    void setImageDownsamplingThreshold(float threshold) {
        for (const eImageKind kind : {eColor, eGray, eMono})
            setDownsamplingThreshold(kind, threshold);
    }
};

} // namespace DrunVexa
