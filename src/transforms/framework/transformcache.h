// What a transform has made of the forms, brushes, images and fonts that pages share.
#pragma once

#include "controller/values/edlcache.h"
#include "controller/ircobject.h"

#include <atomic>
#include <memory>

namespace DrunVexa {

// Any thread may call the cache. Besides keeping to its limit in bytes, it forgets what the last pages haven't used, so
// that a long document takes the memory of a short one.
class CTransformCache {
public:
    struct CResult {
        bool unchanged = false;
        DIZ::shared_ptr<DIZ::IRCObject> object; // This is the result if something has changed. Null paints nothing.
        uint32_t faceIndex = 0;                 // If the result is a font, this is its face.
    };
    struct CKeeping {
        // This is an object whose address is part of the key. The entry keeps it alive so that no other object gets
        // that address.
        DIZ::shared_ptr<DIZ::IRCObject> source;
        uint64_t bytes = 0;   // The entry keeps this many bytes alive.
        bool forGood = false; // The entry stays, however long it isn't used.
    };

    static constexpr uint64_t defaultLimit = uint64_t(100) << 20;
    explicit CTransformCache(uint64_t limit = defaultLimit) : m_entries(limit) {}

    bool find(uint64_t key, CResult& result);
    void insert(uint64_t key, const CResult& result, const CKeeping& keeping);
    void pageDone();
    void clear() { m_entries.clear(); }

private:
    struct CEntry {
        CResult result;
        CKeeping keeping;
        std::atomic<uint64_t> lastPage;
    };

    DIZ::CEDLCache<std::shared_ptr<CEntry>> m_entries;
    std::atomic<uint64_t> m_page{0};
};

} // namespace DrunVexa
