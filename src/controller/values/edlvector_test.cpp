// Vectors, buffers, hash tables and tagged values.
#include "controller/values/edlbuffer.h"
#include "controller/testerrors.h"
#include "controller/values/hashtable.h"
#include "controller/values/pvalue.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <array>
#include <random>

using namespace DIZ;

// From 10 elements, growing by half gives 15, which is enough for 11 but not for 20, so the last
// step gets exactly 20. Going down to 3 keeps the 15, and only size 0 gives the storage back.
TEST(EDLVector, growsByHalfAndShrinksOnlyToNothing) {
    CEDLVector<float> v;
    struct {
        uint32_t size, capacity;
    } steps[] = {{0, 0}, {1, 1}, {2, 2}, {10, 10}, {11, 15}, {3, 15}, {0, 0}, {1, 1}, {10, 10}, {20, 20}};
    for (auto step : steps) {
        v.resize(step.size);
        EXPECT_EQ(v.size(), step.size);
        EXPECT_EQ(v.capacity(), step.capacity) << step.size;
    }
    EXPECT_EQ(v[19], 0.f);

    CEDLVector<unsigned, 5> small;
    small.setCapacity(3);
    EXPECT_EQ(small.capacity(), 5u);
    // The data must lie within the object itself, which shows that no heap block was used.
    EXPECT_GE(reinterpret_cast<char*>(small.data()), reinterpret_cast<char*>(&small));
    EXPECT_LT(reinterpret_cast<char*>(small.data()), reinterpret_cast<char*>(&small + 1));

    CEDLVector<int> five(5), three(3);
    // The counts differ, so the old storage is dropped and the new one fits the three elements.
    five = three;
    EXPECT_EQ(five.capacity(), 3u);
}

TEST(EDLVector, refusesBadIndexes) {
    CEDLVector<int> v{1, 2, 3};
    EXPECT_EQ(errorOf([&] { v[3] = 1; }), errVectorAccess);
    EXPECT_EQ(errorOf([&] { v.erase(3); }), errVectorAccess);
    EXPECT_EQ(errorOf([&] { v.insert(4, 1); }), errVectorAccess);
    // A capacity below the three elements present is refused rather than cutting them off.
    EXPECT_EQ(errorOf([&] { v.setCapacity(2); }), errVectorAccess);
    v.clear();
    EXPECT_EQ(errorOf([&] { v.back(); }), errVectorAccess);
    EXPECT_EQ(errorOf([&] { v.pop_back(); }), errVectorAccess);
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__) // These end the process instead.
// The request is for 2^31 elements of 2^16 bytes, 2^47 bytes in all. That passes the size check in
// allocate(), so it is malloc that fails and the cause has to be told apart.
TEST(EDLVector, aLackOfMemoryIsNoWrongIndex) {
    CEDLVector<std::array<char, 1 << 16>> v;
    const auto ask = [&v] { v.setCapacity(1u << 31); };
    EXPECT_EQ(errorOf(ask), errVectorAccess) << "as a damaged document may claim";
    rlimit unlimited{};
    ASSERT_EQ(getrlimit(RLIMIT_AS, &unlimited), 0);
    // The limit of 2^46 bytes is half the request. The hard limit is left alone, since an
    // unprivileged process couldn't raise it again.
    const rlimit limited{rlim_t{1} << 46, unlimited.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_AS, &limited), 0);
    EXPECT_THROW(ask(), std::bad_alloc);
    // A wrong index must still be reported as such while memory is limited.
    EXPECT_EQ(errorOf([&v] { v[3] = {}; }), errVectorAccess);
    ASSERT_EQ(setrlimit(RLIMIT_AS, &unlimited), 0);
}
#endif

// Every operation against std::vector, with elements that own memory and alias the vector.
TEST(EDLVector, doesAsStdVector) {
    // The fixed seed makes a failure repeat at the same step.
    std::mt19937 random(7);
    // With two inline elements, the vector passes between inline and heap storage during the run.
    CEDLVector<CEDLString, 2> v;
    std::vector<CEDLString> twin;
    for (int step = 0; step < 20000; ++step) {
        // An empty vector gets position 0, as a remainder by zero is undefined.
        uint32_t size = uint32_t(twin.size()), at = size ? random() % size : 0;
        CEDLString text = "element number " + std::to_string(step);
        switch (random() % 10) {
        case 0:
            v.resize(size / 2), twin.resize(size / 2);
            break;
        case 1:
            v.insert(at, text), twin.insert(twin.begin() + at, text);
            break;
        case 2:
            if (size)
                v.erase(at), twin.erase(twin.begin() + at);
            break;
        case 3:
            if (size) {
                CEDLString copy = twin[at];
                // The argument refers into the vector itself and must survive its growth.
                v.push_back(v[at]), twin.push_back(copy);
            }
            break;
        case 4: {
            // std::vector can't insert a range of its own elements, so the twin needs a copy,
            // while append() must manage without one.
            auto copy = twin;
            v.append(v.data(), v.size());
            twin.insert(twin.end(), copy.begin(), copy.end());
            break;
        }
        case 5: {
            auto moved = std::move(v);
            EXPECT_TRUE(v.empty());
            // Assigning back by copy also checks that a vector that was moved from can be used
            // again.
            v = moved;
            break;
        }
        // Four of the ten choices add an element, so the vector tends to grow.
        default:
            v.push_back(text), twin.push_back(text);
        }
        if (twin.size() > 500)
            v.clear(), twin.clear();
        ASSERT_TRUE(std::equal(v.begin(), v.end(), twin.begin(), twin.end())) << step;
    }
}

// Shrinking keeps the leading bytes, and size 0 leaves no storage. A bad offset raises
// errUndefined here, not the vector's error.
TEST(EDLBuffer, isAsLargeAsItsContent) {
    CEDLBuffer buffer(5, true);
    EXPECT_EQ(*buffer.at(4), 0);
    EXPECT_EQ(errorOf([&] { buffer.at(5); }), errUndefined);
    buffer.assign("0123456789", 10);
    buffer.resize(4);
    CEDLBuffer copy = buffer;
    EXPECT_EQ(std::string_view(reinterpret_cast<char*>(copy.data()), copy.size()), "0123");
    copy.resize(0);
    EXPECT_EQ(copy.data(), nullptr);
    EXPECT_EQ(errorOf([&] { copy.at(0); }), errUndefined);
}

TEST(HashTable, hashesStringsAsEver) {
    EXPECT_EQ(dizHashString(""), 0u);
    EXPECT_EQ(dizHashString("abc"), 2688637294u);
    // 0xE9 is 233, and 233 - 256 is -23. Taken as unsigned, the character would give another hash.
    uint32_t c = uint32_t(-23); // 0xE9 counts as negative
    EXPECT_EQ(dizHashString("\xe9"), (c ^ c << 6) * 514357u);
}

// The steps fit a limit of three quarters of the buckets plus 24: 64 buckets double at the 72nd
// entry, 128 at the 120th. The -1 given to the constructor is what comes back for a missing key.
TEST(HashTable, growsAtItsThresholds) {
    CHashTable<CEDLString, int> table(-1);
    struct {
        uint32_t entries, buckets;
    } steps[] = {{71, 64}, {72, 128}, {119, 128}, {120, 256}, {215, 256}, {216, 512}, {407, 512}, {408, 1024}};
    for (auto step : steps) {
        while (table.size() < step.entries) {
            int next = int(table.size());
            EXPECT_EQ(table.exchange("key " + std::to_string(next), next), -1);
        }
        EXPECT_EQ(table.bucketCount(), step.buckets) << step.entries;
    }
    for (int i = 0; i < 408; ++i)
        EXPECT_EQ(table.get("key " + std::to_string(i)), i);
    EXPECT_EQ(table.exchange("key 5", 50), 5);
    EXPECT_EQ(table.remove(std::string_view("key 5")), 50);
    EXPECT_EQ(table.remove(std::string_view("key 5")), -1);
    EXPECT_EQ(table.find("key 5"), nullptr);

    auto copy = table;
    int sum = 0;
    copy.forEach([&](const CEDLString&, int value) { sum += value; });
    // The values 0 to 407 add up to 83028. The removed key first counted as 5, so 83023 remain.
    EXPECT_EQ(sum, 407 * 408 / 2 - 5);
}

// Asking for another kind gives 0 or an empty text instead of an error. A copy keeps its text when
// the source is overwritten, and clearing twice does no harm.
TEST(PValue, keepsOneKind) {
    PValue value(CEDLWString(u"text"));
    EXPECT_EQ(value.kind(), PValue::text);
    EXPECT_EQ(value.getInt(), 0);
    value.extra = 7;
    PValue copy = value;
    EXPECT_EQ(copy, value);
    value = PValue(3);
    EXPECT_EQ(value.kind(), 2);
    EXPECT_EQ(value.getWideString(), u"");
    EXPECT_EQ(copy.getWideString(), u"text");
    copy.clear();
    copy.clear();
    EXPECT_EQ(copy.kind(), PValue::empty);
    EXPECT_EQ(PValue(CEDLVector<CEDLWString>{u"a", u"b"}).getTextList()[1], u"b");
}
