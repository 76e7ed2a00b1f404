// Turns images into JPEG, PNG or TIFF files, for outputs that can carry no others.
#pragma once

#include "transforms/framework/transform.h"

#include "dom/resources/domimage.h"

namespace DrunVexa {

// A format that can't hold an image gives way to one that can; where there is none, the image is converted to RGB. A
// stencil with its paint becomes one image where it can. The images of a page are encoded in parallel.
class IImageEncoderTransform : public ITransform {
public:
    using eCompression = DIZ::IDOMTIFFImage::eCompression;
    enum eImageKind : uint32_t { eColor = 0, eGray, eMono };
    // Automatic: lossy only for what came in a lossy format.
    enum eFormat : int32_t { eAutomatic = 0, eJPEG, ePNG, eTIFF };

    static shared_ptr<IImageEncoderTransform> create(const shared_ptr<IDrunVexa>& root,
                                                     const shared_ptr<IAbort>& abort = nullptr);

    // Also images that are files of the three formats already. Off at first.
    virtual void setAlwaysEncode(bool always) = 0;
    // On at first. Switching it off makes the choice automatic where it was TIFF.
    virtual void setAllowTIFF(bool allow) = 0;
    // For outputs that can only refer to the first page of a TIFF file. On at first.
    virtual void setReencodeTIFFPages(bool reencode) = 0;

    // Here and below, unknown values are errEncoderRange, and those that don't suit the kind errEncoderParameter.
    virtual void setImageFormat(eImageKind kind, eFormat format) = 0;
    virtual eFormat getImageFormat(eImageKind kind) const = 0;
    // See IDOMTIFFImage::eCompression. LZW at first, and Group 4 for one bit.
    virtual void setTIFFCompression(eImageKind kind, eCompression compression) = 0;
    // For all kinds; those that the value doesn't suit get their default.
    virtual void setImageFormat(eFormat format) = 0;
    virtual void setTIFFCompression(eCompression compression) = 0;
    // 1 to 5; 3 at first.
    virtual void setJPEGQuality(uint8_t quality) = 0;
    virtual uint8_t getJPEGQuality() const = 0;

    // The same by the name of the kind.
    void setColorImageFormat(eFormat format) { setImageFormat(eColor, format); }
    eFormat getColorImageFormat() const { return getImageFormat(eColor); }
    void setColorTIFFCompression(eCompression compression) { setTIFFCompression(eColor, compression); }
    void setGrayImageFormat(eFormat format) { setImageFormat(eGray, format); }
    eFormat getGrayImageFormat() const { return getImageFormat(eGray); }
    void setGrayTIFFCompression(eCompression compression) { setTIFFCompression(eGray, compression); }
    void setMonoImageFormat(eFormat format) { setImageFormat(eMono, format); }
    eFormat getMonoImageFormat() const { return getImageFormat(eMono); }
    void setMonoTIFFCompression(eCompression compression) { setTIFFCompression(eMono, compression); }
};

} // namespace DrunVexa
