#include "transforms/framework/transformcache.h"

namespace DrunVexa {

namespace {

constexpr uint64_t entryBytes = 256;
// An entry is kept for between once and twice this many pages after its last use.
constexpr uint64_t pagesKept = 16;

} // namespace

bool CTransformCache::find(uint64_t key, CResult& result) {
    const std::shared_ptr<CEntry> entry = m_entries.get(key);
    if (!entry)
        return false;
    entry->lastPage = m_page.load();
    result = entry->result;
    return true;
}

void CTransformCache::insert(uint64_t key, const CResult& result, const CKeeping& keeping) {
    m_entries.insert(key, std::make_shared<CEntry>(result, keeping, m_page.load()), entryBytes + keeping.bytes);
}

void CTransformCache::pageDone() {
    const uint64_t page = ++m_page;
    if (page % pagesKept != 0)
        return;
    m_entries.removeIf([page](uint64_t, const std::shared_ptr<CEntry>& entry) {
        return !entry->keeping.forGood && entry->lastPage + pagesKept < page;
    });
}

} // namespace DrunVexa
