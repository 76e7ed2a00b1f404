/*
 * Checks the class factories that a meta factory hands out: what they create, and which names and
 * singletons they know. Each test makes its own meta factory in a local variable, because a second
 * one can't be made while the first lives. CThing keeps the arguments its create function got, so
 * a test can see which function ran and which factory was passed on.
 */
#include "controller/edlclassfactory.h"

#include "controller/edlerror.h"
#include "controller/messages/threadpool.h"

#include <gtest/gtest.h>

using namespace DIZ;

namespace {

class CThing : public IEDLObject {
public:
    static constexpr CClassID classID{1, 2, 3, 4};
    const CClassID& getClassID() const override { return classID; }
    IEDLClassFactory* madeBy = nullptr;
    CClassParams* madeFrom = nullptr;
};

shared_ptr<IEDLObject> createThing(CClassParams* params, IEDLClassFactory* factory) {
    shared_ptr<CThing> thing = new CRCObjectSingle<CThing>;
    thing->madeBy = factory;
    thing->madeFrom = params;
    return thing;
}

// Differs from CThing::classID in the last word alone, so a lookup that compared less than the
// whole ID would find the wrong class.
constexpr CClassID otherID{1, 2, 3, 5}; // the same bucket

} // namespace

TEST(ClassFactory, createsWhatWasRegisteredLast) {
    auto metaFactory = createMetaFactory();
    IEDLClassFactory* factory = metaFactory->getClassFactory(1, 0, 0, false);
    ASSERT_NE(factory, nullptr);
    // With false as the last argument an unknown factory is only looked for and gives null; with
    // true it is made, and later lookups find the same one.
    EXPECT_EQ(metaFactory->getClassFactory(2, 0, 0, false), nullptr);
    IEDLClassFactory* second = metaFactory->getClassFactory(2, 0, 0, true);
    EXPECT_NE(second, factory);
    EXPECT_EQ(metaFactory->getClassFactory(2, 0, 0, false), second);

    EXPECT_EQ(factory->createObject(CThing::classID), nullptr);
    factory->registerCreateFunction(CThing::classID, createClass<CThing>);
    // The later function wins. Had createClass been used, madeBy would still be null below.
    factory->registerCreateFunction(CThing::classID, createThing);
    CClassParams params;
    auto thing = createInstance<CThing>(factory, CThing::classID, &params);
    ASSERT_TRUE(thing);
    EXPECT_EQ(thing->madeBy, factory);
    EXPECT_EQ(thing->madeFrom, &params);
    // The caller is the only holder: the factory keeps no reference to what it created.
    EXPECT_EQ(thing->getRefCount(), 1);
    // The third argument replaces the factory that the create function is given, while the
    // function itself is still found in the first factory.
    thing = dynamicCast<CThing>(factory->createObject(CThing::classID, nullptr, second));
    EXPECT_EQ(thing->madeBy, second);
    EXPECT_EQ(factory->createObject(otherID), nullptr);
}

TEST(ClassFactory, knowsNames) {
    auto metaFactory = createMetaFactory();
    IEDLClassFactory* factory = metaFactory->getClassFactory(1, 0, 0, false);
    // A value other than the expected one shows that a failed lookup leaves the variable alone.
    CClassID found = otherID;
    EXPECT_FALSE(factory->lookupClassID("X", found));
    EXPECT_EQ(found, otherID);
    EXPECT_TRUE(factory->registerClassName("X", CThing::classID, false));
    // A name that is taken can be given another ID only when the last argument is true.
    EXPECT_FALSE(factory->registerClassName("X", otherID, false));
    EXPECT_TRUE(factory->lookupClassID("X", found));
    EXPECT_EQ(found, CThing::classID);
    EXPECT_TRUE(factory->registerClassName("X", otherID, true));
    EXPECT_TRUE(factory->lookupClassID("X", found));
    EXPECT_EQ(found, otherID);
    // A name that stands for the zero ID counts as unknown.
    factory->registerClassName("nothing", CClassID(), false);
    EXPECT_FALSE(factory->lookupClassID("nothing", found));
}

TEST(ClassFactory, keepsItsSingletons) {
    auto metaFactory = createMetaFactory();
    IEDLClassFactory* factory = metaFactory->getClassFactory(1, 0, 0, false);
    factory->registerSingleton(CThing::classID);
    // The class is marked as a singleton before it can be created. This early failure isn't
    // remembered, so the call after the registration succeeds.
    EXPECT_EQ(factory->getSingleton(CThing::classID), nullptr);
    factory->registerCreateFunction(CThing::classID, createThing);
    auto thing = factory->getSingleton(CThing::classID);
    ASSERT_TRUE(thing);
    EXPECT_EQ(factory->getSingleton(CThing::classID), thing);
    EXPECT_EQ(factory->getSingleton(otherID), nullptr);
}

TEST(MetaFactory, isOneAtATime) {
    auto metaFactory = createMetaFactory();
    EXPECT_THROW(createMetaFactory(), CEDLError);
    EXPECT_TRUE(CThreadPool::getInstance());
    metaFactory.reset();
    // The thread pool can be had only while a meta factory lives.
    EXPECT_THROW(CThreadPool::getInstance(), CEDLError);
    EXPECT_TRUE(createMetaFactory());
}
