#include "dom/domtest.h"

#include "dom/annotations/domannotation.h"
#include "dom/annotations/domappearances.h"
#include "dom/domclassid.h"
#include "dom/domhashing.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domroots.h"
#include "common/pdfobjects/pdfobject.h"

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

// Each class copies its state through templates or by itself; an object without content must survive that, too.
TEST_F(DOMTest, everyClassCopiesItself) {
    ListingFactory listing;
    registerDOMClasses(listing);
    IDOMAnnotationAppearance::Data drawn;
    drawn.form = IDOMForm::create(factory, Matrix(), {0, 0, 9, 9});
    drawn.objectNumber = 7;
    const auto appearance =
        createFromRecord<IDOMAnnotationAppearance>(factory, classid::CDOMAnnotationAppearance, drawn);
    for (const CClassID& id : listing.ids) {
        if (id == classid::CDOMShape) // It is nothing before init.
            continue;
        SCOPED_TRACE(id.toString());
        const shared_ptr<IEDLObject> object = factory->createObject(id);
        const auto annotation = dynamicCast<IDOMAnnotation>(object);
        if (annotation) {
            annotation->setContents(u"contents");
            annotation->setBorder(createInstance<IDOMAnnotationBorder>(factory, classid::CDOMAnnotationBorder));
            annotation->getAppearanceManager()->addAppearance(eAppearanceNormal, {appearance, "On"});
        }
        shared_ptr<IEDLObject> copy;
        if (!object->clone(copy, factory)) {
            EXPECT_FALSE(annotation);
            continue;
        }
        ASSERT_TRUE(copy);
        EXPECT_EQ(copy->getClassID(), id);
        auto* const hashable = dynamic_cast<IDOMHashable*>(object.get());
        if (hashable && id != classid::CDOMType3Font) { // Each such font is known by a number of its own.
            uint64_t hash = 0, copiedHash = 0;
            const bool isHashed = hashHashable(*hashable, hash);
            EXPECT_EQ(hashHashable(dynamic_cast<IDOMHashable&>(*copy), copiedHash), isHashed);
            EXPECT_EQ(copiedHash, hash);
        }
        if (const auto copied = dynamicCast<IDOMAnnotation>(copy)) {
            EXPECT_EQ(copied->getContents(), u"contents");
            EXPECT_NE(copied->getBorder(), annotation->getBorder());
            EXPECT_EQ(copied->getAppearance(eAppearanceNormal, "On"), appearance);
        }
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
