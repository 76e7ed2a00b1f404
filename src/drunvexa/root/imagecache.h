// Decoded images that everything under one root object shares.
#pragma once

#include "drunvexa/idrunvexa.h"

#include "common/libpack/derivedimages.h"
#include "common/libpack/pdfimage.h"
#include "controller/values/edlcache.h"
#include "controller/edllock.h"

#include <map>
#include <memory>

namespace DIZ {
class CDecompressionJob;
template<class Job> class CDrunPool;
} // namespace DIZ

namespace DrunVexa {

// Callable from any thread. Belongs to the session's factory, which outlives it and all it hands out.
class CImageCache {
public:
    explicit CImageCache(const shared_ptr<DIZ::ISession>& session);
    ~CImageCache();

    // Null until the image was asked for several times, unless immediate.
    shared_ptr<DIZ::ICachedImageRows> getCachedImage(uint64_t key, const shared_ptr<DIZ::IDOMImage>& source,
                                                     bool immediate);
    shared_ptr<DIZ::IPDFImageDecompressor> getImageDecompressor(const DIZ::IDOMPDFImage::Data& image);

    // The source goes away, and its file with it.
    void evictSourceImages(uint64_t sourceSerial);
    void clear();

private:
    const shared_ptr<DIZ::ISession> m_session;
    const std::unique_ptr<DIZ::CDrunPool<DIZ::CDecompressionJob>> m_engines;

    DIZ::CEDLCriticalSection m_lock; // held from the look into the cache until what was missing is in it
    DIZ::CEDLCache<shared_ptr<DIZ::IRCObject>> m_images;
    std::map<uint64_t, uint64_t> m_requests; // by key, of images that aren't kept yet
    uint64_t m_requestsBeforeCaching;
    uint64_t m_costLimit;
};

} // namespace DrunVexa
