#include "dom/domtest.h"

#include "dom/domclassid.h"

#include <fstream>
#include <set>

namespace DIZ {
namespace {

// Only notes what is registered.
class ListingFactory : public IEDLClassFactory {
public:
    bool registerClassName(const CEDLString&, const CClassID&, bool) override { return false; }
    bool lookupClassID(const CEDLString&, CClassID&) override { return false; }
    bool registerCreateFunction(const CClassID& classID, CreateFunction) override {
        ids.push_back(classID);
        return true;
    }
    shared_ptr<IEDLObject> createObject(const CClassID&, CClassParams*) override { return nullptr; }
    shared_ptr<IEDLObject> createObject(const CClassID&, CClassParams*, IEDLClassFactory*) override { return nullptr; }
    void registerSingleton(const CClassID&) override {}
    shared_ptr<IEDLObject> getSingleton(const CClassID&) override { return nullptr; }
    std::vector<CClassID> ids;
};

TEST_F(DOMTest, everyClassAnswersTheIDItIsMadeBy) {
    ListingFactory listing;
    registerDOMClasses(listing);
    std::set<std::array<uint32_t, 4>> seen;
    for (const CClassID& id : listing.ids) {
        EXPECT_TRUE(seen.insert({id.words[0], id.words[1], id.words[2], id.words[3]}).second) << id.toString();
        shared_ptr<IEDLObject> object = factory->createObject(id);
        ASSERT_NE(object, nullptr) << id.toString();
        EXPECT_EQ(object->getClassID(), id) << id.toString();
    }
}

TEST_F(DOMTest, noIDIsLeftWithoutAClass) {
    ListingFactory listing;
    registerDOMClasses(listing);
    std::set<CEDLString> registered;
    for (const CClassID& id : listing.ids)
        registered.insert(id.toString());
    std::ifstream header("src/dom/domclassid.h");
    ASSERT_TRUE(header);
    for (std::string line; std::getline(header, line);) {
        if (!line.starts_with("inline constexpr CClassID "))
            continue;
        const size_t start = line.find('"') + 1;
        const std::string text = line.substr(start, line.rfind('"') - start);
        const bool isOwn = line.find("ownID") != line.npos;
        EXPECT_TRUE(registered.contains(isOwn ? classid::ownID(text.c_str()).toString() : text)) << line;
    }
}

} // namespace
} // namespace DIZ
