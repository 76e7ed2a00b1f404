// CEDLCache: a least-recently-used cache with 64-bit keys, limited in total cost and in count. Any thread may call it.
#pragma once

#include "controller/edllock.h"

#include <cstdint>
#include <utility>
#include <vector>

namespace DIZ {

// Only keys are compared, so they must be good hashes or identifiers. A limit of 0 means no limit. An entry whose own
// cost is above the limit isn't kept at all.
template<class V> class CEDLCache {
public:
    explicit CEDLCache(uint64_t costLimit = 0, uint64_t countLimit = 0)
        : m_costLimit(costLimit), m_countLimit(countLimit), m_buckets(16) {}
    CEDLCache(const CEDLCache&) = delete;
    CEDLCache& operator=(const CEDLCache&) = delete;
    ~CEDLCache() { clear(); }

    // Copies the value out and marks it as the most recently used. Returns false for an unknown key.
    bool contains(uint64_t key, V& value) {
        CEDLLock lock(m_lock);
        Entry* entry = *place(key);
        if (!entry)
            return false;
        if (entry != m_newest) {
            unlinkRecency(entry);
            linkNewest(entry);
        }
        value = entry->value;
        return true;
    }
    // Returns the value, or an empty one for an unknown key.
    V get(uint64_t key) {
        V value{};
        contains(key, value);
        return value;
    }

    // Replaces what was under the key.
    void insert(uint64_t key, V value, uint64_t cost = 1) {
        Graveyard dead;
        CEDLLock lock(m_lock);
        if (*place(key))
            bury(*place(key), dead);
        if (m_costLimit && cost > m_costLimit)
            return;
        take(cost, dead);
        if (m_count > m_buckets.size() && m_buckets.size() < maxBuckets)
            rebuild(m_buckets.size() * 4);
        Entry** bucket = place(key);
        *bucket = new Entry{key, cost, std::move(value)};
        linkNewest(*bucket);
        m_cost += cost;
        ++m_count;
    }

    void remove(uint64_t key) {
        Graveyard dead;
        CEDLLock lock(m_lock);
        if (Entry* entry = *place(key))
            bury(entry, dead);
    }
    // Removes the entries for which matches(key, value) is true.
    template<class F> void removeIf(F&& matches) {
        Graveyard dead;
        CEDLLock lock(m_lock);
        for (Entry *entry = m_newest, *next; entry; entry = next) {
            next = entry->older;
            if (matches(entry->key, std::as_const(entry->value)))
                bury(entry, dead);
        }
    }
    void clear() {
        removeIf([](uint64_t, const V&) { return true; });
    }

    // Sets the cost limit and drops the least recently used entries until it is met.
    void prune(uint64_t costLimit) {
        Graveyard dead;
        CEDLLock lock(m_lock);
        m_costLimit = costLimit;
        while (m_oldest && isOver(0, 0))
            bury(m_oldest, dead);
    }

    uint64_t costLimit() const {
        CEDLLock lock(m_lock);
        return m_costLimit;
    }
    uint64_t cost() const {
        CEDLLock lock(m_lock);
        return m_cost;
    }
    uint64_t count() const {
        CEDLLock lock(m_lock);
        return m_count;
    }

private:
    struct Entry {
        uint64_t key;
        uint64_t cost;
        V value;
        Entry* newer = nullptr;
        Entry* older = nullptr;
        Entry* chain = nullptr; // This is the next entry in the same bucket.
    };
    // Removed values are destroyed after the lock is released, because their destructors may call this cache again.
    struct Graveyard {
        Entry* first = nullptr;
        ~Graveyard() {
            while (first)
                delete std::exchange(first, first->chain);
        }
    };
    static constexpr size_t maxBuckets = 65536;

    Entry** place(uint64_t key) {
        Entry** link = &m_buckets[key & (m_buckets.size() - 1)];
        while (*link && (*link)->key != key)
            link = &(*link)->chain;
        return link;
    }
    bool isOver(uint64_t extraCost, uint64_t extraCount) const {
        return (m_costLimit && m_cost + extraCost > m_costLimit) ||
               (m_countLimit && m_count + extraCount > m_countLimit);
    }
    // Makes room for an entry of this cost.
    void take(uint64_t cost, Graveyard& dead) {
        while (m_oldest && isOver(cost, 1))
            bury(m_oldest, dead);
    }
    void linkNewest(Entry* entry) {
        entry->newer = nullptr;
        entry->older = m_newest;
        (m_newest ? m_newest->newer : m_oldest) = entry;
        m_newest = entry;
    }
    void unlinkRecency(Entry* entry) {
        (entry->newer ? entry->newer->older : m_newest) = entry->older;
        (entry->older ? entry->older->newer : m_oldest) = entry->newer;
    }
    void bury(Entry* entry, Graveyard& dead) {
        *place(entry->key) = entry->chain;
        unlinkRecency(entry);
        m_cost -= entry->cost;
        --m_count;
        entry->chain = dead.first;
        dead.first = entry;
    }
    void rebuild(size_t bucketCount) {
        std::vector<Entry*>(bucketCount).swap(m_buckets);
        for (Entry* entry = m_newest; entry; entry = entry->older) {
            Entry*& bucket = m_buckets[entry->key & (bucketCount - 1)];
            entry->chain = bucket;
            bucket = entry;
        }
    }

    mutable CEDLCriticalSection m_lock;
    uint64_t m_costLimit;
    uint64_t m_countLimit;
    uint64_t m_cost = 0;
    uint64_t m_count = 0;
    std::vector<Entry*> m_buckets; // Their number is a power of two.
    Entry* m_newest = nullptr;
    Entry* m_oldest = nullptr;
};

} // namespace DIZ
