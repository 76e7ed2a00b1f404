/*
 * Checks CEDLCache through its public calls: which entries are dropped and in what order, how
 * costs add up, and whether destructors of values may call back into the cache. The order is read
 * with a removeIf that removes nothing.
 */
#include "controller/values/edlcache.h"

#include "controller/ircobject.h"

#include <gtest/gtest.h>

#include <string>

using namespace DIZ;

namespace {

// Lists the keys from the newest to the oldest without changing that order, which get would do.
// Keys must be single digits.
std::string keysIn(CEDLCache<int>& cache) {
    std::string keys;
    cache.removeIf([&](uint64_t key, int) {
        keys += char('0' + key);
        return false;
    });
    return keys;
}

} // namespace

TEST(EDLCache, keepsWhatWasUsedLast) {
    CEDLCache<int> cache(3);
    for (int key = 1; key <= 4; ++key)
        cache.insert(uint64_t(key), key * 10);
    EXPECT_EQ(keysIn(cache), "432");
    EXPECT_EQ(cache.get(2), 20);
    int value = 7;
    EXPECT_FALSE(cache.contains(1, value));
    EXPECT_EQ(value, 7);
    EXPECT_EQ(keysIn(cache), "243");
    // The cost would be 3 + 2, so 3 and then 4 are dropped, which leaves 1 + 2 = 3.
    cache.insert(5, 50, 2);
    EXPECT_EQ(keysIn(cache), "52");
    cache.insert(6, 60, 4); // too large by itself
    EXPECT_EQ(keysIn(cache), "52");
    cache.insert(5, 51, 1);
    EXPECT_EQ(cache.cost(), 2u);
    EXPECT_EQ(cache.get(5), 51);
    cache.insert(5, 52, 4); // The old value must not outlive a replacement that is too large.
    EXPECT_EQ(keysIn(cache), "2");
    cache.prune(0);
    // Shifted keys share their low three bits, so they crowd into an eighth of the buckets and
    // test chains as well as rebuilding.
    for (uint64_t key = 0; key < 5000; ++key)
        cache.insert(key << 3, int(key), 100);
    for (uint64_t key = 0; key < 5000; ++key)
        ASSERT_EQ(cache.get(key << 3), int(key));
    cache.prune(1000);
    // The loop above used the keys in rising order, so the last ten remain, at 100 each.
    EXPECT_EQ(cache.count(), 10u);
    cache.remove(4999 << 3);
    EXPECT_EQ(cache.cost(), 900u);
}

TEST(EDLCache, survivesValuesThatComeBackToIt) {
    // It is static because the local class below couldn't name an automatic variable in its
    // destructor.
    static CEDLCache<shared_ptr<IRCObject>> cache(2);
    class CGuest : public IRCObject {
    public:
        ~CGuest() override { cache.remove(2); }
    };
    for (uint64_t key = 1; key < 20; ++key)
        cache.insert(key, new CRCObjectSingle<CGuest>);
    cache.clear();
    EXPECT_EQ(cache.count(), 0u);
}
