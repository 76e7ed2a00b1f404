// Counting, casts, class IDs and content hashes.
#include "controller/edlobject.h"

#include "controller/values/edlhash.h"
#include "controller/uniqueid.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

using namespace DIZ;

namespace {

// Counts the living animals, so a leak leaves it above 0 and a second destruction brings it below.
// A plain int will do, since the threads below copy only pointers, not animals.
int alive = 0;

class IAnimal : public IEDLObject {
public:
    static constexpr CClassID classID{1, 2, 3, 4};
    IAnimal() { ++alive; }
    ~IAnimal() override { --alive; }
    const CClassID& getClassID() const override { return classID; }
};
class ISwimmer {
public:
    virtual ~ISwimmer() = default;
};
// Fish and birds report the same class ID, so a cast that tells them apart must go by the type of
// the object.
class CFish : public IAnimal, public ISwimmer {};
class CBird : public IAnimal {};

} // namespace

TEST(SharedPtr, countsHolders) {
    {
        shared_ptr<CFish> fish = new CRCObjectSingle<CFish>;
        EXPECT_EQ(fish->getRefCount(), 1);
        shared_ptr<IAnimal> animal = fish;
        EXPECT_EQ(fish->getRefCount(), 2);
        fish.reset();
        // Assigning a pointer to itself must not drop the last reference on the way.
        animal = *&animal;
        EXPECT_EQ(animal->getRefCount(), 1);
        EXPECT_EQ(alive, 1);

        // detach() hands over the reference without lowering the count. The false below takes it
        // back without raising it; otherwise the count would be 2 and the object would never die.
        IAnimal* raw = animal.detach();
        EXPECT_EQ(animal, nullptr);
        animal = shared_ptr<IAnimal>(raw, false);
        EXPECT_EQ(animal->getRefCount(), 1);
        // The count is in the object, so the pointer needs no room for a control block.
        static_assert(sizeof animal == sizeof(void*));
    }
    EXPECT_EQ(alive, 0);
}

TEST(SharedPtr, castsToWhatTheObjectIs) {
    shared_ptr<IEDLObject> fish = new CRCObjectSingle<CFish>, bird = new CRCObjectSingle<CBird>;
    EXPECT_TRUE(dynamicCast<CFish>(fish));
    EXPECT_FALSE(dynamicCast<CFish>(bird));
    EXPECT_FALSE(dynamicCast<CFish>(shared_ptr<IEDLObject>()));
    // The failed cast has left no reference behind.
    EXPECT_EQ(bird->getRefCount(), 1);
    // The base class refuses init() and clone() unless a class replaces them.
    EXPECT_FALSE(bird->init(nullptr));
    shared_ptr<IEDLObject> copy;
    EXPECT_FALSE(bird->clone(copy, nullptr));
}

TEST(SharedPtr, countsFromManyThreads) {
    {
        shared_ptr<IAnimal> fish = new CRCObjectSingle<CFish>;
        std::vector<std::thread> threads;
        // Each thread holds a reference of its own through the captured copy, then takes and drops
        // another 100000 times. If counting weren't atomic, lost updates would leave a wrong count
        // or destroy the fish early.
        for (int i = 0; i < 4; ++i)
            threads.emplace_back([fish] {
                for (int n = 0; n < 100000; ++n)
                    shared_ptr<IAnimal> copy = fish;
            });
        for (auto& thread : threads)
            thread.join();
        threads.clear();
        EXPECT_EQ(fish->getRefCount(), 1);
    }
    EXPECT_EQ(alive, 0);
}

TEST(ClassID, readsItsText) {
    static constexpr CClassID id("a83c1dbe-ee46-6e6c-082d-ffa95530880c");
    // The text gives bytes in memory order and the first byte is the lowest of its word, so
    // "a83c1dbe" becomes 0xbe1d3ca8.
    EXPECT_EQ(id, CClassID(0xbe1d3ca8, 0x6c6e46ee, 0xa9ff2d08, 0x0c883055));
    EXPECT_FALSE(CClassID());
}

TEST(Hash, isThePublishedOne) {
    uint64_t state = 0;
    // Even an empty input moves the state away from 0.
    EXPECT_EQ(hashBytes("", 0, state), 0xdeadbeefu);
    EXPECT_EQ(state, 0xdeadbeefdeadbeef);
    state = 0;
    hashBytes("abc", 3, state);
    EXPECT_EQ(state, 0x4be13758492f708b);

    // From the function's publication.
    const char text[] = "xFour score and seven years ago";
    // The 'x' is skipped, so the 30 hashed characters start one byte into the array.
    EXPECT_EQ(hashlittle(text + 1, 30, 0), 0x17770551u);
    EXPECT_EQ(hashlittle(text + 1, 30, 1), 0xcd628161u);
    // Both variables are seeds on the way in and hashes on the way out. With a secondary seed of
    // 0, the primary result equals that of hashlittle with the same seed.
    uint32_t primary = 1, secondary = 0;
    hashlittle2(text + 1, 30, primary, secondary);
    EXPECT_EQ(primary, 0xcd628161u);
    EXPECT_EQ(secondary, 0x6cbea4b3u);
}

TEST(UniqueID, isNeverZeroAndNeverRepeats) {
    uint64_t first = dizNewUniqueID();
    EXPECT_GT(first, 0u);
    // This holds only while no other thread takes an ID between the two calls.
    EXPECT_EQ(dizNewUniqueID(), first + 1);
}
