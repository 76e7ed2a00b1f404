// PDF images, whose data lie behind PDF filters.
#pragma once

#include "common/libpack/imagecodec.h"
#include "dom/resources/domimage.h"

namespace DIZ {

// A decompressor gives the decoded data of one image. Any thread may use it.
class IPDFImageDecompressor : public IRCObject {
public:
    // These come from the image's dictionary, or from the data of a JPEG 2000 image.
    virtual uint8_t getBitsPerComponent() = 0;
    // Colour keys are given for samples of this many bits. JPEG 2000 samples are decoded to 8 or 16.
    virtual uint8_t getBitsOfColorKeys() = 0;
    virtual shared_ptr<IDOMColorSpace> getColorSpace() = 0;
    virtual int32_t getWidth() = 0;
    virtual int32_t getHeight() = 0;
    // These return new, unopened streams over all rows, each of which starts at a new byte. The second gives the alpha
    // channel of a JPEG 2000 image, or null when it has none.
    virtual shared_ptr<IInputStream> getDecompressedStream() = 0;
    virtual shared_ptr<IInputStream> getSMaskInDataStream() = 0;
    // See IImageFrame::getWork. It is 0 until the data are decoded.
    virtual uint64_t getWork() = 0;
};

// This cache decodes PDF images and keeps what is costly. The SDK's root object implements it. Other factories can't
// open PDF images.
class IPDFImageCache {
public:
    virtual ~IPDFImageCache() = default;
    virtual shared_ptr<IPDFImageDecompressor> getImageDecompressor(const IDOMPDFImage::Data& image) = 0;
};

// The frame has the colour keys and the decode array applied. Missing data reads as rows of zeros.
shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMPDFImage::Data& image);

} // namespace DIZ
