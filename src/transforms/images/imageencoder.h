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
    // With eAutomatic, a lossy format is used only for images that came in one.
    enum eFormat : int32_t { eAutomatic = 0, eJPEG, ePNG, eTIFF };

    static shared_ptr<IImageEncoderTransform> create(const shared_ptr<IDrunVexa>& root,
                                                     const shared_ptr<IAbort>& abort = nullptr);

    // Also encodes images that already are files of the three formats. This is off by default.
    virtual void setAlwaysEncode(bool always) = 0;
    // TIFF is allowed by default. Forbidding it makes the choice automatic wherever TIFF was chosen.
    virtual void setAllowTIFF(bool allow) = 0;
    // Encodes later pages of a TIFF file anew, for outputs that can only refer to the first. This is on by default.
    virtual void setReencodeTIFFPages(bool reencode) = 0;

    // Here and below, an unknown value throws errEncoderRange, and one that doesn't suit the kind of image throws
    // errEncoderParameter.
    virtual void setImageFormat(eImageKind kind, eFormat format) = 0;
    virtual eFormat getImageFormat(eImageKind kind) const = 0;
    // The default is LZW, but Group 4 for one-bit images.
    virtual void setTIFFCompression(eImageKind kind, eCompression compression) = 0;
    // These two set all kinds of image. A kind that the value doesn't suit gets its default.
    virtual void setImageFormat(eFormat format) = 0;
    virtual void setTIFFCompression(eCompression compression) = 0;
    // The quality ranges from 1 to 5, and is 3 by default.
    virtual void setJPEGQuality(uint8_t quality) = 0;
    virtual uint8_t getJPEGQuality() const = 0;
    // The flag is accepted from every caller, and has no effect.
    virtual void setReservedFlag(bool flag) = 0;

    // These are shorthands for each kind of image.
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
