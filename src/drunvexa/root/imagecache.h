// Everything under one root object shares this cache of decoded images.
#pragma once

#include "drunvexa/idrunvexa.h"

#include "common/libpack/derivedimages.h"
#include "common/libpack/pdfimage.h"
#include "controller/values/edlcache.h"
#include "controller/edllock.h"

#include <atomic>
#include <memory>

namespace DIZ {
class CDecompressionJob;
template<class Job> class CDrunPool;
} // namespace DIZ

namespace DrunVexa {

// Any thread may use the cache. It belongs to the session's factory, which outlives it and all that it hands out.
class CImageCache {
public:
    explicit CImageCache(const shared_ptr<DIZ::ISession>& session);
    ~CImageCache();

    // Returns null until the image has been asked for several times, so that images drawn once don't push others out.
    // With immediate, it is cached at once. An image that would take too much of the disk is always null. The frame is
    // one of the source that nothing was read from.
    shared_ptr<DIZ::ICachedImageRows> getCachedImage(uint64_t key, const shared_ptr<DIZ::IDOMImage>& source,
                                                     const shared_ptr<DIZ::IImageFrame>& frame, bool immediate);
    shared_ptr<DIZ::IPDFImageDecompressor> getImageDecompressor(const DIZ::IDOMPDFImage::Data& image);

    // Drops the images that may read the file of a source that is being destroyed.
    void evictSourceImages(uint64_t sourceSerial);
    void clear();

private:
    // A sheet may show more images in turn than the limit holds, and would decode each of them again for every label.
    // So an image that comes back after it was dropped raises the limit, while the disk has room.
    void insertImage(uint64_t key, const shared_ptr<DIZ::IRCObject>& image, uint64_t cost);
    uint64_t limitLargeImages(); // Returns the new limit for all of them together.

    const shared_ptr<DIZ::ISession> m_session;
    const std::unique_ptr<DIZ::CDrunPool<DIZ::CDecompressionJob>> m_engines;

    DIZ::CEDLCriticalSection m_lock; // It is held from a lookup until what was missing has been inserted.
    DIZ::CEDLCache<shared_ptr<DIZ::IRCObject>> m_images;
    // The last few images above the cost limit. A page is drawn in bands, and each would decode them anew.
    DIZ::CEDLCache<shared_ptr<DIZ::IRCObject>> m_largeImages;
    DIZ::CEDLCache<bool> m_seen;         // These images were inserted before.
    DIZ::CEDLCache<uint64_t> m_requests; // It counts the requests for each image key, and forgets the oldest.
    // Images that are still being decoded will take so many more bytes of the disk. They may outlive the cache.
    const std::shared_ptr<std::atomic<uint64_t>> m_promisedRoom = std::make_shared<std::atomic<uint64_t>>(0);
    uint64_t m_requestsBeforeCaching;
    uint64_t m_costLimit;
};

} // namespace DrunVexa
