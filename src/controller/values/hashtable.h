// CHashTable: a hash table with chained buckets, whose number is a power of two. Lookups of absent keys give a default
// value.
#pragma once

#include "controller/edlobject.h"
#include "controller/text/edlstring.h"

#include <memory>

namespace DIZ {

// A key type of another module supplies its hash as a function dizHash that is declared beside it.
inline uint32_t dizHash(std::string_view key) { return dizHashString(key); }
inline uint32_t dizHash(const CClassID& key) { return key.words[0]; }
inline uint32_t dizHash(const void* key) { return uint32_t(uintptr_t(key) >> 32 ^ uintptr_t(key)); }
template<class T> uint32_t dizHash(const shared_ptr<T>& key) { return dizHash(static_cast<const void*>(key.get())); }

// Iteration goes by buckets, so its order depends on the hashes and on earlier insertions and removals.
template<class K, class V> class CHashTable {
public:
    explicit CHashTable(V defaultValue = V()) : m_default(std::move(defaultValue)) {}
    CHashTable(const CHashTable& other) : m_default(other.m_default) {
        other.forEach([this](const K& key, const V& value) { set(key, value); });
    }
    CHashTable(CHashTable&& other) : CHashTable(other.m_default) { swap(other); }
    CHashTable& operator=(CHashTable other) {
        swap(other);
        return *this;
    }
    ~CHashTable() { clear(); }

    uint32_t size() const { return m_count; }
    uint32_t bucketCount() const { return m_mask + 1; }

    // Returns the value, or null. The pointer is valid until the key is removed.
    template<class Q> V* find(const Q& key) {
        Node** link = place(key, dizHash(key));
        return link && *link ? &(*link)->value : nullptr;
    }
    template<class Q> const V* find(const Q& key) const { return const_cast<CHashTable*>(this)->find(key); }
    template<class Q> const V& get(const Q& key) const {
        const V* value = find(key);
        return value ? *value : m_default;
    }

    void set(const K& key, V value) { (void)exchange(key, std::move(value)); }

    // Stores the value and returns the previous one, or the default for a new key.
    V exchange(const K& key, V value) {
        uint32_t hash = dizHash(key);
        Node** link = place(key, hash);
        if (link && *link)
            return std::exchange((*link)->value, std::move(value));
        if (!m_buckets)
            m_buckets.reset(new Node*[bucketCount()]());
        Node*& bucket = m_buckets[hash & m_mask];
        bucket = new Node{hash, bucket, key, std::move(value)};
        ++m_count;
        // The limit is three quarters of the buckets plus a fixed allowance. The order of iteration depends on it.
        if (m_count > (growAllowance / 2 + bucketCount()) * loadFactor / 32767.0)
            grow();
        return m_default;
    }

    template<class Q> V remove(const Q& key) {
        Node** link = place(key, dizHash(key));
        if (!link || !*link)
            return m_default;
        std::unique_ptr<Node> node(*link);
        *link = node->next;
        --m_count;
        return std::move(node->value);
    }

    void clear() {
        if (!m_buckets)
            return;
        for (uint32_t i = 0; i <= m_mask; ++i) {
            while (Node* node = m_buckets[i]) {
                m_buckets[i] = node->next;
                delete node;
            }
        }
        m_count = 0;
    }

    // Calls visit(key, value) for each entry. The visitor must not add or remove entries.
    template<class F> void forEach(F&& visit) const {
        if (!m_buckets)
            return;
        for (uint32_t i = 0; i <= m_mask; ++i)
            for (const Node* node = m_buckets[i]; node; node = node->next)
                visit(node->key, node->value);
    }

    void swap(CHashTable& other) noexcept {
        std::swap(m_buckets, other.m_buckets);
        std::swap(m_mask, other.m_mask);
        std::swap(m_count, other.m_count);
        std::swap(m_default, other.m_default);
    }

private:
    struct Node {
        uint32_t hash;
        Node* next;
        K key;
        V value;
    };
    static constexpr uint32_t firstBucketCount = 64;
    static constexpr uint32_t growAllowance = 64;
    static constexpr double loadFactor = 24575.0;

    // Returns the link that points to the key's node, or the null link that ends its chain. Returns null while there
    // are no buckets.
    template<class Q> Node** place(const Q& key, uint32_t hash) {
        if (!m_buckets)
            return nullptr;
        Node** link = &m_buckets[hash & m_mask];
        while (*link && !((*link)->hash == hash && (*link)->key == key))
            link = &(*link)->next;
        return link;
    }

    void grow() {
        uint32_t mask = m_mask * 2 + 1;
        std::unique_ptr<Node*[]> buckets(new Node*[size_t(mask) + 1]());
        for (uint32_t i = 0; i <= m_mask; ++i) {
            while (Node* node = m_buckets[i]) {
                m_buckets[i] = node->next;
                node->next = buckets[node->hash & mask];
                buckets[node->hash & mask] = node;
            }
        }
        m_buckets = std::move(buckets);
        m_mask = mask;
    }

    std::unique_ptr<Node*[]> m_buckets; // They are allocated with the first entry.
    uint32_t m_mask = firstBucketCount - 1;
    uint32_t m_count = 0;
    V m_default;
};

} // namespace DIZ
