// Frames of the images that are made from other images, lie in memory, or came with PCL.
#pragma once

#include "common/libpack/imagecodec.h"
#include "dom/resources/domimage.h"

namespace DIZ {

// Each opens the image's first frame. What doesn't fit together throws errImageDecode.
shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMTrivialImage::Data& image);
shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMCachedImage::Data& image);
shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMFilteredImage::Data& image);
shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMCompositeImage::Data& image);
shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMRecombineImage::Data& image);
shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMRecombineAlphaImage::Data& image);
shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMPCLImage::Data& image);

// For any thread.
class ICachedImageRows : public IRCObject {
public:
    virtual void readScanLine(uint32_t row, uint8_t* buffer) = 0;
};

// Keeps the rows of images that are drawn again and again. The SDK's root object is one; without it cached images
// decode their source each time.
class IImageRowCache {
public:
    virtual ~IImageRowCache() = default;
    // Null: not kept, or not yet. immediate: at the first request.
    virtual shared_ptr<ICachedImageRows> getCachedImage(uint64_t key, const shared_ptr<IDOMImage>& source,
                                                        bool immediate) = 0;
};

// Implemented by frames whose first row is coded as the difference to the row above it in a composite image.
class IContinuedFrame {
public:
    virtual ~IContinuedFrame() = default;
    virtual void setRowAbove(const CEDLVector<uint8_t>& row) = 0;
};

} // namespace DIZ
