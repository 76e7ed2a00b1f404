// PDF images, whose data lie behind PDF filters.
#pragma once

#include "common/libpack/imagecodec.h"
#include "dom/resources/domimage.h"

namespace DIZ {

// The decoded data of one image. For any thread.
class IPDFImageDecompressor : public IRCObject {
public:
    // As the image says; a JPEG 2000 image may leave it to its data.
    virtual uint8_t getBitsPerComponent() = 0;
    virtual shared_ptr<IDOMColorSpace> getColorSpace() = 0;
    // New, unopened streams over all rows, each row in whole bytes. The mask: what a JPEG 2000 image has for alpha.
    virtual shared_ptr<IInputStream> getDecompressedStream() = 0;
    virtual shared_ptr<IInputStream> getSMaskInDataStream() = 0;
};

// Decodes PDF images and keeps what is costly. The SDK's root object is one; other factories can't open PDF images.
class IPDFImageCache {
public:
    virtual ~IPDFImageCache() = default;
    virtual shared_ptr<IPDFImageDecompressor> getImageDecompressor(const IDOMPDFImage::Data& image) = 0;
};

// With the colour keys and the decode array applied. Missing data are rows of zeros.
shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMPDFImage::Data& image);

} // namespace DIZ
