/*
 * Tests the objects above the pages: documents, catalogue, event reader and writer, outline,
 * metadata, links, attributes and security records. The objects come from the fixture's factory,
 * either bare through make() and create(), or from a filled record through createFromRecord().
 * Within a test the steps build on each other: an id, a tree or a reader is changed and then
 * checked again, so their order matters. The tree test also feeds what the reader delivers
 * straight into the writer and compares the outcome.
 */
#include "dom/documents/domdocument.h"

#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolor.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/domroots.h"
#include "dom/resources/domimage.h"
#include "dom/documents/dommetadata.h"
#include "dom/documents/domoutline.h"
#include "dom/domproperties.h"
#include "dom/documents/domsecurity.h"
#include "dom/nodes/domsequence.h"
#include "dom/documents/domtarget.h"
#include "dom/domtest.h"

namespace DIZ {

namespace {

class DocumentTest : public DOMTest {
protected:
    // The tests use the result without a null check, so id has to name a class that implements T.
    template<class T> shared_ptr<T> make(const CClassID& id) { return createInstance<T>(factory, id); }
};

} // namespace

TEST_F(DocumentTest, aCopyKeepsOpenActionAndPageCount) {
    auto document = make<IDOMFixedDocument>(classid::CDOMFixedDocument);
    EXPECT_EQ(document->getClassFactory(), factory);
    auto target = make<IDOMTarget>(classid::CDOMPageTarget);
    EXPECT_TRUE(document->setOpenAction(target));
    // Null is accepted as an action. It takes the target's place, so the target is stored again
    // before the copy is made.
    EXPECT_TRUE(document->setOpenAction(nullptr));

    document->storeOpenAction(target);
    document->setPageCount(7);
    shared_ptr<IEDLObject> copy;
    ASSERT_TRUE(document->clone(copy, factory));
    // The copy shares the target: the same pointer is expected, not an equal object.
    EXPECT_EQ(dynamicCast<IDOMFixedDocument>(copy)->getOpenAction(), target);
    EXPECT_EQ(dynamicCast<IDOMFixedDocument>(copy)->getPageCount(), 7u);
    // A record of another node type is refused, although it converts to CClassParams without a
    // cast.
    IDOMDocumentSequence::Data foreign;
    EXPECT_FALSE(document->init(&foreign));
}

TEST_F(DocumentTest, catalogueGivesEachNameOneID) {
    auto catalog = make<IDOMCatalog>(classid::CDOMCatalog), other = make<IDOMCatalog>(classid::CDOMCatalog);
    DOMid id = catalog->registerReference(12, 0);
    EXPECT_NE(id, 0u);
    // A reference is registered under a URI made of its two numbers, so 12 and 0 already own this
    // text and no second id is given out.
    EXPECT_EQ(catalog->registerURI("EDLDOMid_12_0"), id);
    EXPECT_EQ(catalog->lookupReference(12, 0, false), id);
    // With false as the last argument a lookup adds nothing: the unknown reference gives 0, and
    // the count below is still 1.
    EXPECT_EQ(catalog->lookupReference(1, 0, false), 0u); // no prefixes
    EXPECT_EQ(catalog->getEntryCount(), 1u);
    EXPECT_EQ(catalog->getIDAt(0), id);
    EXPECT_EQ(catalog->getIDAt(1), 0u);
    EXPECT_NE(other->registerReference(12, 0), id);

    shared_ptr<IEDLObject> object, none;
    // The id is known but has no object yet. That counts as success, so a caller has to check the
    // object as well as the result.
    EXPECT_TRUE(catalog->getObject(id, object));
    EXPECT_FALSE(object);
    EXPECT_FALSE(catalog->setObject(id + 1000000, other));
    EXPECT_TRUE(catalog->setObject(id, other));

    // Another id for the same object: the first one lets go.
    DOMid chosen = catalog->registerURI("chosen");
    // Binding moves the reference from id to chosen. The first id stays known but loses its
    // object, and chosen now answers with the reference's URI instead of its own.
    EXPECT_TRUE(catalog->bindReference(chosen, 12, 0));
    EXPECT_EQ(catalog->lookupReference(12, 0, false), chosen);
    EXPECT_FALSE(catalog->bindReference(0, 13, 0));
    EXPECT_NE(catalog->lookupReference(13, 0, true), 0U);
    EXPECT_TRUE(catalog->getObject(id, object));
    EXPECT_FALSE(object);
    EXPECT_TRUE(catalog->setObject(chosen, other));
    // Releasing drops the object but keeps the id, so getObject() still succeeds afterwards.
    EXPECT_TRUE(catalog->releaseObject(chosen) && !catalog->releaseObject(chosen + 1000000));
    EXPECT_TRUE(catalog->getObject(chosen, object));
    EXPECT_FALSE(object);
    CEDLString uri;
    EXPECT_TRUE(catalog->getURI(chosen, uri));
    EXPECT_EQ(uri, "EDLDOMid_12_0");
}

// What a writer built from a reader's events is the same tree; what was read can be dropped on the way.
TEST_F(DocumentTest, treesPassAsEvents) {
    // Builds a root with one leaf and a middle group with two; middle stands twice in the list to
    // get both. Completion is marked last, because a reader waits at a node that may still grow.
    auto makeTree = [&] {
        auto root = IDOMGroup::create(factory), middle = IDOMGroup::create(factory);
        for (const auto& node : {root, middle, middle})
            node->appendChild(IDOMGroup::create(factory));
        root->appendChild(middle);
        root->markTreeComplete();
        return root;
    };
    auto root = makeTree();
    auto reader = make<IDOMSeqReader>(classid::CDOMSeqReader);
    auto writer = make<IDOMSeqWriter>(classid::CDOMSeqWriter);
    shared_ptr<IDOMNode> copy = IDOMGroup::create(factory), node;
    writer->setClassFactory(factory);
    EXPECT_EQ(writer->writeNode(root, eSeqLeaf, true), eSeqFailed);
    writer->setRoot(copy);
    reader->setRoot(root);
    reader->setOptions(3);
    EXPECT_EQ(reader->getOptions(), 3);
    EXPECT_TRUE(writer->getRoot() == copy && reader->getRoot() == root);
    std::vector<int32_t> events;
    eSeqEvent event;
    while (reader->readNext(node, event) == eSeqDone) {
        events.push_back(event);
        EXPECT_EQ(writer->writeNode(node, event, true), eSeqDone);
        // A started node still has children to be read, so only leaves and ended nodes are
        // released.
        if (event != eSeqStart)
            EXPECT_TRUE(reader->releaseNode(node));
    }
    // The root's own start isn't reported but its end is: its leaf, then start, two leaves and end
    // for the middle group, then the end of the root.
    EXPECT_EQ(events, (std::vector<int32_t>{eSeqLeaf, eSeqStart, eSeqLeaf, eSeqLeaf, eSeqEnd, eSeqEnd}));
    EXPECT_FALSE(root->hasChildren());
    EXPECT_EQ(copy->firstChild()->nextSibling()->firstChild()->nextSibling()->nextSibling(), nullptr);
    EXPECT_TRUE(copy->isComplete());
    // The root's end has closed the writer, so it reports that it is finished rather than a
    // failure.
    EXPECT_EQ(writer->writeNode(root, eSeqLeaf, true), eSeqFinished);

    // Who reads ahead may release everything after the last event. What lies above the root isn't touched.
    root = makeTree();
    const auto above = IDOMGroup::create(factory);
    // With a parent and a following sibling around the root, a reader that climbed too far would
    // deliver the sibling.
    above->appendChild(root);
    above->appendChild(IDOMGroup::create(factory));
    reader->setRoot(root);
    while (reader->readNext(node, event) == eSeqDone) {
    }
    EXPECT_TRUE(reader->releaseNode(root));
    while (root->hasChildren())
        EXPECT_TRUE(reader->releaseNode(root->getLastChild()));
    EXPECT_EQ(reader->readNext(node, event), eSeqFinished);
    EXPECT_EQ(root->getParentNode(), above);
    writer->setRoot(IDOMGroup::create(factory));
    EXPECT_EQ(writer->writeNode(nullptr, eSeqStart, true), eSeqFailed);

    // An unfinished node is waited for.
    auto open = IDOMGroup::create(factory);
    reader->setRoot(open);
    // Nothing has marked this group complete, so the reader can't tell whether it is empty or will
    // still get children.
    EXPECT_EQ(reader->readNext(node, event), eSeqWait);
    open->appendChild(IDOMGroup::create(factory));
    EXPECT_EQ(reader->readNext(node, event), eSeqDone);
    // The new child is unfinished too, so it comes as a start and not as a leaf, and it can't be
    // released yet.
    EXPECT_EQ(event, eSeqStart);
    EXPECT_FALSE(reader->releaseNode(node));
}

TEST_F(DocumentTest, closedOutlineEntriesKeepTheirChildren) {
    using Node = IEDLTreeNode<shared_ptr<IDOMOutlineEntry>>;
    auto outline = make<IDOMOutline>(classid::CDOMOutline);
    auto add = [&](const shared_ptr<Node>& parent, const char16_t* title) {
        auto node = make<Node>(classid::CDOMOutlineTreeNode);
        auto entry = make<IDOMOutlineEntry>(classid::CDOMOutlineEntry);
        entry->setTitle(title);
        node->setValue(entry);
        EXPECT_TRUE(parent->appendChild(node));
        return node;
    };
    shared_ptr<Node> root = outline->getTree()->getRoot();
    auto chapter = add(root, u"1"), section = add(chapter, u"1.1"), part = add(section, u"1.1.1");
    EXPECT_EQ(chapter->getValue()->getLanguage(), u"und");
    EXPECT_TRUE(dynamicCast<IDOMOutlineTreeNode>(root)->isValid());
    // Closing the chapter blocks removal further down, not in the chapter itself, since only the
    // state of a node's ancestors counts.
    chapter->getValue()->setOpen(false);
    EXPECT_FALSE(section->removeChild(0)); // its parent is closed
    EXPECT_EQ(part->getParent(), section);
    EXPECT_FALSE(part->appendChild(chapter)) << "a ring";
    EXPECT_FALSE(part->appendChild(part));
    EXPECT_TRUE(chapter->removeChild(0)); // itself doesn't count
    EXPECT_FALSE(section->getParent());
    chapter->appendChild(section);
    EXPECT_EQ(root->extractChild(0), chapter);
    EXPECT_FALSE(chapter->getParent() || root->extractChild(0));
    root->appendChild(chapter);
    chapter->detach();
    EXPECT_EQ(root->getChildCount(), 0u);
    root->appendChild(chapter);

    shared_ptr<IEDLObject> copy;
    ASSERT_TRUE(outline->clone(copy, factory));
    auto copied = dynamicCast<IDOMOutline>(copy)->getTree()->getRoot()->getChild(0);
    // The closed state is copied along, but the entry is a new object, so later edits of one
    // outline don't show in the other.
    EXPECT_FALSE(copied->getValue()->isOpen());
    EXPECT_NE(copied->getValue(), chapter->getValue());
    EXPECT_EQ(copied->getChild(0)->getChild(0)->getValue()->getTitle(), u"1.1.1");

    // As deep as a file may nest them.
    for (int i = 0; i < 200000; ++i) {
        // Each node is childless when it is appended, so the ring check needs no walk to the root.
        // With that walk, 200000 levels would take about 20 billion steps.
        auto next = make<Node>(classid::CDOMOutlineTreeNode);
        next->setValue(chapter->getValue());
        part->appendChild(next);
        part = next;
    }
    EXPECT_TRUE(outline->clone(copy, factory));
}

TEST_F(DocumentTest, metadataAndLinks) {
    auto metadata = make<IDOMMetadata>(classid::CDOMMetadata);
    PValue value;
    EXPECT_FALSE(metadata->getValue(IDOMMetadata::ePDFInformation, "Title", value));
    EXPECT_FALSE(metadata->getKeyEnumerator(IDOMMetadata::ePDFInformation));
    EXPECT_FALSE(metadata->setValue(IDOMMetadata::eCategoryCount, "Title", value));
    EXPECT_TRUE(metadata->setValue(IDOMMetadata::ePDFInformation, "Title", PValue(int32_t(1))));
    EXPECT_TRUE(metadata->setValue(IDOMMetadata::ePDFInformation, "Title", PValue(int32_t(2))));
    shared_ptr<IEDLObject> copy;
    ASSERT_TRUE(metadata->clone(copy, factory));
    // The original loses the key after the copy was made. The copy still returns 2, the value set
    // last, so the two share no table.
    EXPECT_TRUE(metadata->removeValue(IDOMMetadata::ePDFInformation, "Title"));
    EXPECT_FALSE(metadata->getValue(IDOMMetadata::ePDFInformation, "Title", value));
    EXPECT_TRUE(dynamicCast<IDOMMetadata>(copy)->getValue(IDOMMetadata::ePDFInformation, "Title", value));
    EXPECT_EQ(value.getInt(), 2);

    auto links = make<IDOMPageLinkManager>(classid::CDOMPageLinkManager);
    EXPECT_TRUE(links->addLink(5) && links->addLink(6) && !links->addLink(5));
    EXPECT_TRUE(links->removeLink(5) && !links->removeLink(5));
    EXPECT_EQ(links->getCount(), 1u);

    // A foreign attribute is known by its name.
    auto makeAttribute = [&](const char* name, const char* value) {
        IDOMExtAttr::Data data;
        data.name = name;
        data.value = value;
        return createFromRecord<IDOMExtAttr>(factory, classid::CDOMExtAttr, data);
    };
    auto attributes = make<IDOMExtAttrContainer>(classid::CDOMExtAttrContainer);
    attributes->append(makeAttribute("a", "1"));
    EXPECT_FALSE(attributes->remove(makeAttribute("b", "1")));
    // The stored attribute has the value "1" and this one has "2", but only namespace and name are
    // compared.
    EXPECT_TRUE(attributes->remove(makeAttribute("a", "2")));
    attributes->append(makeAttribute("a", "1"));
    attributes->clear();
    EXPECT_EQ(attributes->getCount(), 0u);

    IDOMPublicKeyPDFSecurityInfo::Data data;
    data.permissions = 2;
    data.handlerName = "Certificates";
    data.parameterA = 4;
    const auto security = createFromRecord<IDOMSecurityInfo>(factory, classid::CDOMPublicKeyPDFSecurityInfo, data);
    EXPECT_TRUE(security->hasOwnerAccess());
    EXPECT_EQ(security->getHandlerName() + security->getPassword(), "Certificates");
    EXPECT_EQ(security->getParameterA(), 4u);
}

TEST_F(DocumentTest, aJobHoldsItsPageModelByARoot) {
    const auto dom = make<IDOM>(classid::CDOM);
    const auto root = make<IDOMContentRoot>(classid::CDOMContentRoot);
    const auto catalog = make<IDOMCatalog>(classid::CDOMCatalog);
    EXPECT_TRUE(dom->setContentRoot(root) && dom->setCatalog(catalog));
    // Null is refused, and the root and catalogue set before stay in place.
    EXPECT_FALSE(dom->setContentRoot(nullptr) || dom->setCatalog(nullptr));
    EXPECT_TRUE(dom->getContentRoot() == root && dom->getCatalog() == catalog);
    EXPECT_EQ(make<IDOMDocument>(classid::CDOMDocument)->getNodeType(), eNodeDocument);

    IDOMDocumentSequence::Data data;
    data.documentCount = 3;
    const auto sequence = createFromRecord<IDOMDocumentSequence>(factory, classid::CDOMDocumentSequence, data);
    // The count comes from the record alone; no child was ever added to this sequence.
    EXPECT_EQ(sequence->getDocumentCount(), 3u);
}

} // namespace DIZ
