// Frames of the images that are made from other images, lie in memory, or came with PCL.
#pragma once

#include "common/libpack/imagecodec.h"
#include "dom/resources/domimage.h"

namespace DIZ {

// Each of these opens the image's first frame. An image whose parts don't fit together throws errImageDecode.
shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMTrivialImage::Data& image);
shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMCachedImage::Data& image);
shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMFilteredImage::Data& image);
shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMCompositeImage::Data& image);
shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMRecombineImage::Data& image);
shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMRecombineAlphaImage::Data& image);
shared_ptr<IImageFrame> openImageFrame(IEDLClassFactory* factory, const IDOMPCLImage::Data& image);

// Any thread may read these rows.
class ICachedImageRows : public IRCObject {
public:
    // The caller passed over so many rows right above this one. If they are damaged, it hears of that, too.
    virtual void readScanLine(uint32_t row, uint32_t passedOver, uint8_t* buffer) = 0;
};

// This cache keeps the rows of images that are drawn repeatedly. The SDK's root object implements it. With other
// factories, cached images decode their source each time.
class IImageRowCache {
public:
    virtual ~IImageRowCache() = default;
    // Returns null when the image isn't kept, or not yet. With immediate, it is kept from the first request on. The
    // frame is one of the source that nothing was read from. It belongs to the cache if that returns rows.
    virtual shared_ptr<ICachedImageRows> getCachedImage(uint64_t key, const shared_ptr<IDOMImage>& source,
                                                        const shared_ptr<IImageFrame>& frame, bool immediate) = 0;
};

// A frame implements this when, in a composite image, its first row is coded as the difference to the row above it.
class IContinuedFrame {
public:
    virtual ~IContinuedFrame() = default;
    virtual void setRowAbove(const CEDLVector<uint8_t>& row) = 0;
};

} // namespace DIZ
