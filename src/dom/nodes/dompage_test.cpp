/*
 * Checks pages and several other node types through their public interfaces: what creation and
 * setters reject, how bounds and tile areas are derived, and what a copy shares, duplicates or
 * leaves behind. A small job ticket class records its owner, so that a test can follow how pages
 * claim a ticket and let go of it. The order of steps matters in the longer tests, since later
 * checks rely on the state that earlier ones left.
 */
#include "dom/annotations/domannotation.h"
#include "dom/domclassid.h"
#include "dom/documents/domdocument.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domimage.h"
#include "dom/nodes/dompage.h"
#include "dom/domproperties.h"
#include "dom/nodes/domroots.h"
#include "dom/documents/domtarget.h"
#include "dom/domtest.h"
#include "dom/nodes/domtile.h"

#include "common/pdfobjects/pdfobject.h"

namespace DIZ {
namespace {

class PageTest : public DOMTest {};

// Holds one number, so that a test can tell a duplicated ticket from the original by address and
// still see that the content came along.
class Ticket : public IDOMJobTk {
public:
    const CClassID& getClassID() const override { return classid::CDOMJobTk; }
    // The owner isn't copied: the new ticket has none until a page takes it with setOwner.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory*) override {
        auto* ticket = new CRCObjectSingle<Ticket>;
        ticket->content = content;
        copy = ticket;
        return true;
    }
    void setOwner(IDOMJobTkOwner* owner) override { m_owner = owner; }
    void forgetOwner(IDOMJobTkOwner* owner) override {
        // Only the current owner can clear the pointer. If a ticket has moved from page A to page
        // B, the end of A must not cut its tie to B.
        if (m_owner == owner)
            m_owner = nullptr;
    }
    shared_ptr<IDOMJobTkOwner> getOwner() const override { return m_owner; }
    void setContent(const shared_ptr<IDOMJobTkContent>&) override {}
    shared_ptr<IDOMJobTkContent> getContent() const override { return nullptr; }
    int content = 0;

private:
    // This is a plain pointer because the page already holds a counted reference to its ticket. A
    // counted one here would close a cycle, and neither object would be freed.
    IDOMJobTkOwner* m_owner = nullptr;
};

TEST_F(PageTest, sizesAreChecked) {
    // NaN belongs with 0 and -1 because it isn't above 0 either.
    for (auto [width, height] : {std::pair{0.0, 1.0}, {1.0, -1.0}, {1.0, double(NAN)}})
        EXPECT_EQ(errorOf([&] { IDOMFixedPage::create(factory, width, height); }), 501);
    // The sizes are valid here, so the error can come only from the null factory.
    EXPECT_EQ(errorOf([&] { IDOMFixedPage::create(nullptr, 1, 1); }), errBadArguments);
    shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 100, 200);
    EXPECT_EQ(errorOf([&] { page->setWidth(-1); }), errBadArguments);
    EXPECT_EQ(page->getWidth(), 100);
    // The setter accepts 0, although create refuses it.
    page->setWidth(0);
    EXPECT_EQ(page->getWidth(), 0);
    EXPECT_EQ(page->getCropBox(), emptyRect);
}

TEST_F(PageTest, contentBeyondThePageCountsUnlessClipped) {
    shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 100, 100);
    EXPECT_EQ(page->getBounds(true, true), emptyRect);
    page->appendChild(IDOMForm::create(factory, Matrix(), Rect{-10, -10, 50, 50}));
    // The form spans -10 to 40 on both axes. Clipped to the page, which starts at 0, that leaves
    // 40 by 40.
    EXPECT_EQ(page->getBounds(true, true), (Rect{0, 0, 40, 40}));
    EXPECT_EQ(page->getBounds(true, false), (Rect{-10, -10, 50, 50}));
}

TEST_F(PageTest, aCopyHasATicketOfItsOwn) {
    shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 100, 100);
    shared_ptr<Ticket> ticket = new CRCObjectSingle<Ticket>;
    ticket->content = 7;
    page->setJobTicket(ticket);
    page->setTrimBox({1, 2, 3, 4});
    page->setLanguage(u"fr");
    page->setContentSkipped(true);
    // The ID is stored as user data even though the reference is null, and the copy below must
    // carry it.
    page->setPDFReference(nullptr, 77);
    EXPECT_EQ(ticket->getOwner(), page);

    auto copy = dynamicCast<IDOMFixedPage>(page->cloneNode(factory));
    auto copiedTicket = dynamicCast<Ticket>(copy->getJobTicket());
    ASSERT_NE(copiedTicket, nullptr);
    EXPECT_NE(copiedTicket, ticket);
    EXPECT_EQ(copiedTicket->content, 7);
    EXPECT_EQ(copiedTicket->getOwner(), copy);
    EXPECT_EQ(copy->getTrimBox(), (Rect{1, 2, 3, 4}));
    EXPECT_EQ(copy->getLanguage(), u"fr");
    // The copy doesn't inherit the mark that content was skipped.
    EXPECT_FALSE(copy->isContentSkipped());
    EXPECT_EQ(copy->getUserData(), 77u);

    // A ticket outlives its owner without pointing there, and a later owner isn't forgotten with the earlier.
    copy->setJobTicket(ticket);
    // Taking another ticket must release the one that the copy held before.
    EXPECT_EQ(copiedTicket->getOwner(), nullptr);
    page.reset();
    EXPECT_EQ(ticket->getOwner(), copy);
    copy.reset();
    EXPECT_EQ(ticket->getOwner(), nullptr);
}

TEST_F(PageTest, rootsAndReferences) {
    shared_ptr<IDOMVisualRoot> root = IDOMVisualRoot::create(factory);
    root->setProperty("key", PValue(1));
    EXPECT_TRUE(root->cloneNode(factory)->hasProperties());
    EXPECT_FALSE(root->init(nullptr));

    auto reference = createInstance<IDOMRefNode>(factory, classid::CDOMRefNode);
    reference->setReferent(root);
    reference->setProperty("key", PValue(1));
    auto copy = dynamicCast<IDOMRefNode>(reference->cloneNode(factory));
    // A copied reference node points to the same root; the target isn't cloned. Its properties
    // stay behind, while a copied root keeps its own.
    EXPECT_EQ(copy->getReferent(), root);
    EXPECT_FALSE(copy->hasProperties());

    auto appearance = createInstance<IDOMAnnotationAppearance>(factory, classid::CDOMAnnotationAppearance);
    IDOMAnnotationAppearance::Data data;
    data.objectNumber = 12;
    // Without a form init reports failure, yet the object number and the factory are kept, as the
    // next checks show.
    EXPECT_FALSE(appearance->init(&data)) << "no form";
    EXPECT_EQ(appearance->getObjectNumber(), 12);
    EXPECT_EQ(appearance->getClassFactory(), factory);
    shared_ptr<IEDLObject> failed;
    // This must run before getForm, which supplies the form that a copy needs.
    EXPECT_FALSE(appearance->clone(failed, factory));
    shared_ptr<IDOMForm> form = appearance->getForm();
    EXPECT_NE(form, nullptr);
    EXPECT_EQ(appearance->getForm(), form);
    EXPECT_EQ(dynamicCast<IDOMAnnotationAppearance>(appearance->cloneNode(factory))->getForm(), form);
}

TEST_F(PageTest, aTileGrowsWithItsNodes) {
    auto tile = createInstance<IDOMTile>(factory, classid::CDOMTile);
    auto box = [&](Rect rect) { return IDOMForm::create(factory, Matrix(), rect); };
    EXPECT_FALSE(tile->addNode(nullptr));
    EXPECT_TRUE(tile->addNode(box({1.9, 2.9, 3.9, 4.9})));
    // Each of the four numbers loses its fraction by itself: the width 3.9 becomes 3.
    EXPECT_EQ(tile->getArea(), (CDOMIntRect{1, 2, 3, 4}));
    EXPECT_TRUE(tile->addNode(IDOMGroup::create(factory))); // covers nothing
    EXPECT_EQ(tile->getArea(), (CDOMIntRect{1, 2, 3, 4}));
    EXPECT_TRUE(tile->addNode(box({-1, 3, 1, 10})));
    // The old area spans 1 to 4 across and 2 to 6 down, the new box -1 to 0 and 3 to 13. Together
    // they span -1 to 4 and 2 to 13, hence 5 by 11.
    EXPECT_EQ(tile->getArea(), (CDOMIntRect{-1, 2, 5, 11}));
    EXPECT_EQ(dynamicCast<IDOMTile>(tile->cloneNode(factory))->getNodes().size(), 3u);
    EXPECT_TRUE(tile->addNode(box({0, 0, 1e300, 1}))) << "beyond whole numbers";
    EXPECT_EQ(tile->getArea().width, INT32_MAX);

    const shared_ptr<IDOMForm> endless = IDOMForm::create(factory, Matrix(), emptyRect);
    const shared_ptr<IDOMNode> instance = IDOMFormInstance::create(factory, endless);
    endless->appendChild(instance);
    EXPECT_FALSE(tile->addNode(instance)) << "a form that places itself has no bounds";
    // The three nodes from before and the very wide box count; the null node and the endless
    // instance were refused.
    EXPECT_EQ(tile->getNodes().size(), 4u);
    // The form and its instance hold each other, so the cycle must be broken for them to be freed.
    endless->extractChild(instance);
}

TEST_F(PageTest, aFragmentKeepsWhatItIsMadeOf) {
    IDOMFragment::Data data;
    data.spans = {{{1, 2, 3, 4}}};
    data.integers = {5, 6};
    data.area = {7, 8, 9, 10};
    data.reference = IDOMGroup::create(factory);
    const auto fragment = createFromRecord<IDOMFragment>(factory, classid::CDOMFragment, data);
    const auto copy = dynamicCast<IDOMFragment>(fragment->cloneNode(factory));
    ASSERT_EQ(copy->getSpans().size(), 1u);
    EXPECT_EQ(copy->getSpans()[0].values[3], 4);
    EXPECT_EQ(copy->getIntegers(), data.integers);
    EXPECT_EQ(copy->getArea(), data.area);
    // The referenced node is shared with the copy, not cloned.
    EXPECT_EQ(copy->getReference(), data.reference);
}

} // namespace
} // namespace DIZ
