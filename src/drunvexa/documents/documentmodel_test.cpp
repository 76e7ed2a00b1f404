// Assemblies, documents and pages over a source that counts what it is asked.
#include "drunvexa/assembly.h"
#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/optionalcontent.h"
#include "drunvexa/output.h"
#include "drunvexa/structure.h"
#include "drunvexa/documentobjects.h"
#include "drunvexa/form.h"
#include "common/pdfobjects/pdfobjectstore.h"

#include "controller/streams/tempstore.h"
#include "controller/testerrors.h"
#include "controller/uniqueid.h"
#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/documents/domdocument.h"
#include "dom/geometry/domgeometry.h"
#include "dom/jobs/domjobtk.h"
#include "dom/nodes/domgroup.h"
#include "dom/documents/domoutline.h"
#include "dom/nodes/dompage.h"
#include "dom/documents/domtarget.h"
#include "dom/resources/domimage.h"
#include "platform/file.h"
#include "platform/testhost.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <thread>
#include <unistd.h>

using namespace DIZ;
using namespace DrunVexa;

namespace {

// Letter pages with a crop box. A streamed one doesn't know its end before complete.
class TestSource : public ISource {
public:
    // A source that isn't streamed is complete from the start; a streamed one becomes so when
    // somebody calls complete. The boxes are read once here, while missing still has its default,
    // so this call can't throw.
    TestSource(const shared_ptr<IDrunVexa>& root, uint32_t documents, uint32_t pages, bool streamed)
        : m_root(root), m_documents(documents), m_pages(pages), m_complete(!streamed) {
        m_catalog = createInstance<IDOMCatalog>(root.get(), classid::CDOMCatalog);
        m_sequence = createInstance<IDOMDocumentSequence>(root.get(), classid::CDOMDocumentSequence);
        m_metadata = CPageLevelMetadata::create(root);
        m_metadata->boxes = getPageBoxes(0, 0);
    }
    bool isComplete() override { return m_complete; }
    void complete() override { m_complete = true; }
    bool documentExists(uint32_t document) override { return document < m_documents; }
    bool pageExists(uint32_t document, uint32_t page) override { return document < m_documents && page < m_pages; }
    // Counts how often content is really fetched, which lets tests tell a cached answer from a new
    // one. The size is the media box in page units: 612 points * 96 / 72 = 816, and 792 * 96 / 72
    // = 1056. The empty group gives a change of the media box something to move.
    shared_ptr<IDOMFixedPage> getFixedPage(uint32_t, uint32_t) override {
        ++fetched;
        shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(m_root.get(), 816, 1056);
        page->setCropBox(getPageBoxes(0, 0).cropBox);
        page->appendChild(IDOMGroup::create(m_root.get()));
        page->markTreeComplete();
        return page;
    }
    // The document's index plays no part, so page 2 has the id 102 in each document of a source.
    // Tests that merge two sources have to give them different values of firstId.
    uint64_t getPageId(uint32_t, uint32_t page) override { return firstId + page; }
    // The media box is in points and the crop box in page units, both as x, y, width and height.
    // The other boxes stay unset, so a page has to find an answer for them itself.
    CPageBoxes getPageBoxes(uint32_t, uint32_t page) override {
        if (page == missing)
            throwError(errPageNotFound);
        CPageBoxes boxes;
        boxes.mediaBox = {0, 0, 612, 792};
        boxes.cropBox = {96, 96, 96, 192};
        return boxes;
    }
    // Hands out a new record per call, so a page that writes to its record can't change what the
    // next page gets. A lost page fails here and in getPageBoxes, while pageExists and getPageId
    // still answer for it.
    shared_ptr<CPageLevelMetadata> getPageLevelMetadata(uint32_t, uint32_t page) override {
        if (page == missing)
            throwError(errPageNotFound);
        shared_ptr<CPageLevelMetadata> metadata = m_metadata->clone();
        metadata->domId = getPageId(0, page);
        return metadata;
    }
    shared_ptr<CDocumentLevelMetadata> getDocumentLevelMetadata(uint32_t) override {
        return CDocumentLevelMetadata::create(m_root);
    }
    shared_ptr<ISession> getSession() override { return m_root; }
    shared_ptr<IDOMDocumentSequence> getDocumentSequence() override { return m_sequence; }
    shared_ptr<IDOMCatalog> getCatalog() override { return m_catalog; }
    uint64_t getSerial() override { return m_serial; }
    eFormat getFormat() override { return eFormatPDF; }
    shared_ptr<IFileReadState> getReadState() override { return readState; }

    // Calls of getFixedPage so far; questions about boxes, ids and metadata leave it alone.
    int fetched = 0;
    uint64_t firstId = 100;
    uint32_t missing = UINT32_MAX; // The file counts this page, but has lost it.
    // Null unless a test sets it; then the source has no state of its file to report.
    shared_ptr<IFileReadState> readState;

private:
    shared_ptr<IDrunVexa> m_root;
    uint32_t m_documents, m_pages;
    bool m_complete;
    shared_ptr<IDOMCatalog> m_catalog;
    shared_ptr<IDOMDocumentSequence> m_sequence;
    shared_ptr<CPageLevelMetadata> m_metadata;
    uint64_t m_serial = dizNewUniqueID();
};

class DocumentModel : public testing::Test {
protected:
    // Made anew for each test. A process can hold one root at a time, so a test that needs another
    // has to reset this one first.
    shared_ptr<IDrunVexa> root = IDrunVexa::create();
    shared_ptr<TestSource> source;

    // The member source is the one opened last. A test that opens several and wants to adjust them
    // has to do so before the next call; earlier assemblies go on with the source they were given.
    shared_ptr<IDocumentAssembly> open(uint32_t documents, uint32_t pages, bool streamed) {
        source = new CRCObjectSingle<TestSource>(root, documents, pages, streamed);
        shared_ptr<CDocAssembly> assembly(new CRCObjectSingle<CDocAssembly>);
        assembly->init(root, source, nullptr);
        return assembly;
    }

    using Node = IEDLTreeNode<shared_ptr<IDOMOutlineEntry>>;
    // The bookmark leads nowhere if the page is 0.
    shared_ptr<Node> addBookmark(const shared_ptr<Node>& parent, const char16_t* title, uint64_t page) {
        // The page is given by its id, not by its index: with the default firstId, 100 leads to
        // the first page. The new node goes behind its siblings.
        const auto entry = createInstance<IDOMOutlineEntry>(root.get(), classid::CDOMOutlineEntry);
        entry->setTitle(title);
        if (page) {
            const auto target = createInstance<IDOMPageRectTarget>(root.get(), classid::CDOMPageRectTarget);
            target->setPageID(page);
            entry->setTarget(target);
        }
        const auto node = createInstance<Node>(root.get(), classid::CDOMOutlineTreeNode);
        node->setValue(entry);
        parent->appendChild(node);
        return node;
    }
    // Joins the titles of the direct children in their order and doesn't descend, so a result such
    // as "12x3" also proves on which level the bookmarks lie. Each of these children needs an
    // entry, as its value is used unchecked.
    static CEDLWString getTitles(const Node& parent) {
        CEDLWString titles;
        for (uint32_t i = 0; i < parent.getChildCount(); ++i)
            titles += parent.getChild(i)->getValue()->getTitle();
        return titles;
    }
};

} // namespace

// The four documents differ in why they may be released or not: nothing was asked of the first, a
// page of the second is held outside, a page of the third is rotated, and the fourth has lost a
// page.
TEST_F(DocumentModel, onlyUntouchedDocumentsAreReleased) {
    const shared_ptr<IDocumentAssembly> assembly = open(4, 2, false);
    const shared_ptr<IPage> held = assembly->getDocument(1)->getPage(1);
    assembly->getDocument(2)->getPage(0)->setRotate(90);
    assembly->getDocument(3)->removePageAt(0);
    auto& own = static_cast<CDocAssembly&>(*assembly);
    for (uint32_t i = 0; i < 4; ++i)
        own.releaseDocument(i);
    // The first document can be made again from the source, so its page has the expected id. The
    // held page must come back as the same object, not as an equal one.
    EXPECT_EQ(assembly->getDocument(0)->getPage(1)->getDOMid(), source->firstId + 1);
    EXPECT_EQ(assembly->getDocument(1)->getPage(1), held);
    EXPECT_EQ(assembly->getDocument(2)->getPage(0)->getRotate(), 90);
    EXPECT_EQ(assembly->getDocument(3)->getNumPages(), 1u);
    // The later documents move down by one, so the held page is now found in document 0.
    assembly->removeDocumentAt(0);
    EXPECT_EQ(assembly->getDocument(0)->getPage(1), held);
}

TEST_F(DocumentModel, onlyOneRootInAProcess) {
    // The fixture's root is still alive here. Once it is released, the same call succeeds, so the
    // limit is on roots that exist together and not on how many were made.
    EXPECT_EQ(errorOf([] { IDrunVexa::create(); }), errPanic);
    root.reset();
    EXPECT_EQ(errorOf([&] { root = IDrunVexa::create(); }), 0);
}

// A kill would leave it behind.
TEST_F(DocumentModel, theTemporaryFolderIsMadeForWhoAsksForIt) {
    // The fixture's root has to go first: a second one can't be created beside it, and the new one
    // must be created after TMPDIR has been changed.
    root.reset();
    const CEDLString shared = testing::TempDir() + "vexa_root_" + std::to_string(getpid());
    ASSERT_TRUE(platform::make_directory(shared));
    const platform::scoped_environment temporary("TMPDIR", shared);
    std::vector<std::string> names;
    root = IDrunVexa::create({}, testing::TempDir());
    // A temp store alone must not make a folder below TMPDIR. The list stays empty until
    // getTempDirectory is called.
    EXPECT_TRUE(root->getTempStore());
    EXPECT_TRUE(platform::list_directory(shared, names) && names.empty());
    CEDLString own, again;
    // The second call has to return the folder that the first one made, not another.
    EXPECT_TRUE(root->getTempDirectory(own) && root->getTempDirectory(again));
    EXPECT_EQ(own, again);
    EXPECT_TRUE(own.starts_with(shared + "/") && platform::is_directory(own)) << own;
    // Releasing the root has to remove its folder. Otherwise the shared one still has an entry,
    // and removing it fails.
    root.reset();
    EXPECT_TRUE(platform::remove_directory(shared)) << "it isn't empty";
}

// Asking for a certain page must not read a streamed source to its end; asking for the number of
// pages must, as that isn't known earlier. Neither of them needs content, so nothing is fetched.
TEST_F(DocumentModel, readsNoFurtherThanAsked) {
    const shared_ptr<IDocumentAssembly> assembly = open(3, 4, true);
    const shared_ptr<IDocument> document = assembly->getDocument(1);
    EXPECT_TRUE(document->pageExists(3));
    document->getPage(2);
    EXPECT_FALSE(source->isComplete());
    EXPECT_EQ(document->getNumPages(), 4u);
    EXPECT_TRUE(source->isComplete());
    EXPECT_EQ(source->fetched, 0);
    // Both indices are one past the end: the pages are 0 to 3, the documents 0 to 2.
    EXPECT_EQ(errorOf([&] { document->getPage(4); }), errPageNotFound);
    EXPECT_EQ(errorOf([&] { assembly->getDocument(3); }), errDocumentNotFound);
}

// The document has a page of its own, and one that was taken from the file.
TEST_F(DocumentModel, aPageIsNotLeftOutWhenItsFileCannotBeRead) {
    // Stands for a file that can no longer be read, which has to end the output with an error.
    class CFailedFile : public IFileReadState {
        void throwIfReadFailed() const override { throwError(errRead); }
    };
    // Stands for a file that can be read but is no longer as it was when opened. Output goes on,
    // and the change is reported as a loss.
    class CGrowingFile : public IFileReadState {
        void throwIfReadFailed() const override {}
        bool hasChanged() const override { return true; }
    };
    const shared_ptr<IDocument> document = IDocument::create(root);
    document->appendPage(IPage::create(root));
    const shared_ptr<IPage> page = open(1, 1, false)->getDocument(0)->getPage(0);
    // The page object was taken before its data are lost. Setting this earlier could make the page
    // fail before the output gets to see it.
    source->missing = 0;
    document->appendPage(page);
    const shared_ptr<IDocumentAssembly> assembly = IDocumentAssembly::create(root);
    assembly->appendDocument(document);
    const shared_ptr<IEDLTempStoreObject> file = root->getTempStore()->createTempObject();
    // Three states of the file are tried per format. With no state, the lost page is left out and
    // reported. With a changed file, the change is reported too. With a failed read, the output
    // ends with errRead, since a missing page could then be due to the failure.
    for (const eFormat format : {eFormatPDF, eFormatXPS, eFormatPostScript}) {
        const auto write = [&] { IOutput::create(root, format)->writeAssembly(assembly, file->createWriter()); };
        // Declared within the loop, so that losses of one format aren't counted for the next.
        // Within a format they add up over the writes.
        CLossReport losses;
        const CLossScope scope(&losses);
        source->readState.reset();
        EXPECT_EQ(errorOf(write), 0) << format;
        EXPECT_EQ(losses.describe().size(), 1u) << format;
        source->readState = new CRCObjectSingle<CGrowingFile>;
        EXPECT_EQ(errorOf(write), 0) << format;
        EXPECT_EQ(std::ranges::count(losses.describe(), lossOfChange.one), 1) << format;
        source->readState = new CRCObjectSingle<CFailedFile>;
        EXPECT_EQ(errorOf(write), errRead) << format;
    }
}

TEST_F(DocumentModel, contentIsACacheUntilEdited) {
    const shared_ptr<IPage> page = open(1, 1, false)->getDocument(0)->getPage(0);
    // The boxes come from the source's records. The trim box isn't set there and falls back to the
    // crop box, and none of this fetches content.
    EXPECT_EQ(page->getCropBox(), (Rect{96, 96, 96, 192}));
    EXPECT_EQ(page->getTrimBox(), page->getCropBox());
    EXPECT_EQ(source->fetched, 0);

    // A quarter turn back is stored as 270. The content doesn't exist yet, so getContent has to
    // pass the rotation on when it arrives, which is the first fetch.
    page->setRotate(-90);
    page->getContent();
    EXPECT_EQ(page->getRotate(), 270); // also in content that came later
    // Content that wasn't edited may go in two ways, by releaseContent and by clearing the caches
    // of the root. The getContent between them is the second fetch.
    page->releaseContent();
    page->getContent();
    root->clearCaches();
    EXPECT_FALSE(page->hasContent());

    // The third and last fetch. From here on the content is the sole copy of the edit, so
    // releaseContent has to leave it. A width of 400 page units is 400 * 72 / 96 = 300 points in
    // the media box.
    page->editContent()->setWidth(400);
    page->releaseContent();
    EXPECT_EQ(page->getWidth(), 400);
    EXPECT_EQ(page->getMediaBox().right, 300);
    EXPECT_EQ(page->clone()->getWidth(), 400);
    // Drops the edited content and the page's own record together. Width and rotation then come
    // from the source's record, without a fourth fetch.
    page->revert();
    EXPECT_EQ(page->getWidth(), 816);
    EXPECT_EQ(page->getRotate(), 0);
    EXPECT_EQ(source->fetched, 3);
}

// The ticket is set beside content that wasn't edited. Its boxes still equal those of the source,
// so revert keeps the content object and takes back the ticket alone.
TEST_F(DocumentModel, aRevertedPageKeepsItsContentButNotTheTicketThatWasSet) {
    const shared_ptr<IPage> page = open(1, 1, false)->getDocument(0)->getPage(0);
    const shared_ptr<IDOMFixedPage> content = page->getContent();
    page->setJobTicket(createInstance<IDOMJobTk>(root.get(), classid::CDOMJobTk));
    page->revert();
    EXPECT_EQ(page->editContent(), content);
    EXPECT_FALSE(page->getJobTicket());
}

TEST_F(DocumentModel, aNewMediaBoxMovesTheContent) {
    // The box may change while the content is there, or before it is fetched. In the second case
    // getContent has to make up for it, and both must end alike.
    for (const bool contentFirst : {true, false}) {
        const shared_ptr<IPage> page = open(1, 1, false)->getDocument(0)->getPage(0);
        if (contentFirst)
            page->getContent();
        // The values are left, bottom, top and right. The left edge moves out by 72 points, or 96
        // page units, so the page becomes 684 points or 912 units wide. The content and the crop
        // box move right by 96, and not down, as the top stays.
        page->setMediaBox({-72, 0, 792, 612});
        EXPECT_EQ(page->getCropBox(), (Rect{192, 96, 96, 192})) << contentFirst;
        const shared_ptr<IDOMFixedPage> content = page->getContent();
        EXPECT_EQ(content->getWidth(), 912) << contentFirst;
        const auto group = dynamicCast<IDOMGroup>(content->getFirstChild());
        EXPECT_EQ(group->getRenderTransform(), Matrix(1, 0, 0, 1, 96, 0)) << contentFirst;
        // A box without width and height is refused.
        EXPECT_EQ(errorOf([&] { page->setMediaBox({5, 5, 5, 5}); }), errBadArguments);
    }
}

// Taking a page doesn't remove it from the document it came from: from still answers for pages 0
// and 1 at the end.
TEST_F(DocumentModel, pagesMoveBetweenDocuments) {
    const shared_ptr<IDocument> from = open(1, 3, false)->getDocument(0);
    const shared_ptr<IDocument> to = IDocument::create(root);
    EXPECT_FALSE(to->pageExists(0));
    // Page 2 is appended first, then page 0 is put before it, so index 1 holds the page with the
    // id 102.
    to->appendPage(from->getPage(2));
    to->insertPage(from->getPage(0), 0);
    EXPECT_EQ(to->getPage(1)->getDOMid(), 102u);
    EXPECT_EQ(to->clone()->getNumPages(), 2u);
    to->removePage(from->getPage(0));
    EXPECT_EQ(to->getNumPages(), 1u);
    // One page is left, so 1 would still be the end, and 2 lies beyond it.
    EXPECT_EQ(errorOf([&] { to->insertPage(from->getPage(0), 2); }), errIndex);
    EXPECT_EQ(from->clone()->getPage(1)->getDOMid(), 101u);
}

TEST_F(DocumentModel, missingPagesMoveBetweenDocumentsToo) {
    const shared_ptr<IDocument> theirs = open(1, 3, false)->getDocument(0);
    // From now on the boxes and the record of the middle page can't be had. The outline makes the
    // document one with bookmarks to look through when its pages are taken.
    source->missing = 1;
    theirs->setOutline(createInstance<IDOMOutline>(root.get(), classid::CDOMOutline));
    const shared_ptr<IDocument> own = IDocument::create(root);
    for (uint32_t i = 0; i < 3; ++i)
        own->appendPage(theirs->getPage(i), theirs);
    // Neither taking nor cloning may drop the lost page or fail because of it.
    EXPECT_EQ(own->clone()->getNumPages(), 3u);
    // With a form, removing a page may involve more than the list of pages. It has to succeed
    // although nothing can be read of the page that goes.
    own->setForm(IForm::create(root.get()));
    own->removePageAt(1);
    EXPECT_EQ(own->getNumPages(), 2u);
}

// The page has a changed record but no content. The copy has to get a record of its own: turning
// the original to 180 later must leave the copy at 90, and its neighbour at 0.
TEST_F(DocumentModel, aCloneKeepsWhatWasChangedBesideTheContent) {
    const shared_ptr<IDocumentAssembly> assembly = open(1, 3, true);
    const shared_ptr<IPage> page = assembly->getDocument(0)->getPage(1);
    page->setRotate(90);
    const shared_ptr<IDocument> copy = assembly->clone()->getDocument(0);
    page->setRotate(180);
    ASSERT_EQ(copy->getNumPages(), 3u);
    EXPECT_EQ(copy->getPage(1)->getRotate(), 90);
    EXPECT_EQ(copy->getPage(2)->getRotate(), 0);
}

TEST_F(DocumentModel, aPageWithoutASourceAnswersFromItsContent) {
    const shared_ptr<IPage> page = IPage::create(root);
    page->setContent(IDOMFixedPage::create(root.get(), 96, 96));
    // The size goes from 72 by 72 points to 144 by 72, which makes the content 144 * 96 / 72 = 192
    // units wide.
    page->setMediaBox({.left = 0, .bottom = 0, .top = 72, .right = 144});
    EXPECT_EQ(page->getWidth(), 192);
    EXPECT_FALSE(page->getContent()->hasChildren()) << "the top left corner stays, so nothing has to be moved";
    // There is no source to go back to, so revert has to fail instead of leaving the page empty.
    EXPECT_EQ(errorOf([&] { page->revert(); }), errRevertPage);
    page->setContent(nullptr);
    // A page without source and content is cloned as a blank page, and a blank page comes with
    // content.
    EXPECT_TRUE(page->clone()->hasContent());
}

// The user unit is the smallest whole number that brings the width within the limit: 21600 / 14400
// = 1.5 gives 2, and 2.5 gives 3. A width of exactly 14400 still needs none.
TEST_F(DocumentModel, userUnitsBringLargePagesWithinTheLimitOfPDF) {
    constexpr double limit = 14400;
    const struct {
        double width;
        float unit; // 0: a file without user units can't have the page
        float plain;
    } cases[] = {{612, 1, 1}, {limit, 1, 1}, {limit * 1.5, 2, 0}, {limit * 2.5, 3, 0}};
    const shared_ptr<IPage> page = IPage::create(root);
    for (const auto& c : cases) {
        page->setMediaBox({.left = 0, .bottom = 0, .top = 792, .right = c.width});
        EXPECT_EQ(page->getUserUnit(false), c.unit) << c.width;
        // When getUserUnit throws, the inner comparison isn't reached. The 0 in the table
        // therefore just selects the expected error and is not compared with a result.
        EXPECT_EQ(errorOf([&] { EXPECT_EQ(page->getUserUnit(true), c.plain); }), c.plain != 0 ? 0 : errPageTooLarge);
    }
}

// The first rotation gives the page its own record, which is then held here. Without the mark,
// getEditablePageLevelMetadata would hand out that same record for the next change, and the holder
// would see 180.
TEST_F(DocumentModel, metadataThatSomebodyElseHoldsStayAsTheyAre) {
    const auto page = dynamicCast<CPage>(open(1, 1, false)->getDocument(0)->getPage(0));
    page->setRotate(90);
    const shared_ptr<CPageLevelMetadata> held = page->getPageLevelMetadata();
    page->markMetadataShared();
    page->setRotate(180);
    EXPECT_EQ(held->boxes.rotate, 90);
    EXPECT_EQ(page->getRotate(), 180);
}

TEST_F(DocumentModel, objectsAreFoundInTheDocumentAndItsPages) {
    const shared_ptr<IDocument> document = open(1, 2, false)->getDocument(0);
    const shared_ptr<IPage> first = document->getPage(0), second = document->getPage(1);
    shared_ptr<IPDFObjectStore> store;
    // One object lies in the document's store and one in that of the second page. The first page
    // finds neither in its own store, so it depends on the document, which looks in its own store
    // and in those of its pages.
    for (const auto& owner : {document->getObjectStore(), second->getObjectStore()}) {
        const auto object = owner->getFarReference(owner->addObject(IPDFInteger::create(7)));
        EXPECT_TRUE(document->resolveObject(object, store));
        EXPECT_EQ(store, owner);
        // Cleared so that the store found by the document can't pass for the one the page finds.
        store = nullptr;
        EXPECT_TRUE(first->resolveObject(object, store, document));
        EXPECT_EQ(store, owner);
        // Without a document to turn to, the page returns null and doesn't throw.
        EXPECT_FALSE(first->resolveObject(object, store, nullptr));
    }
}

TEST_F(DocumentModel, ticketsAndThumbnailsStayWithWhatTheyWereGivenTo) {
    const shared_ptr<IDocumentAssembly> assembly = open(1, 1, false);
    const auto ticket = createInstance<IDOMJobTk>(root.get(), classid::CDOMJobTk);
    const shared_ptr<IPage> page = assembly->getDocument(0)->getPage(0);
    // The content is there before the ticket is set, so setJobTicket has to update the content as
    // well as the record.
    page->getContent();
    page->setJobTicket(ticket);
    EXPECT_EQ(page->getJobTicket(), ticket);
    EXPECT_FALSE(page->getPageRaster()) << "only some inputs deliver pixels";
    // Three bytes are enough, as the image is passed on and compared by identity, not decoded.
    const shared_ptr<IDOMImage> image =
        IDOMPNGImage::create(root.get(), IInputStream::createFromMemory(root.get(), "PNG", 3, true, false));
    assembly->setThumbnail(image);
    EXPECT_EQ(assembly->getThumbnail(), image);
    EXPECT_EQ(assembly->clone()->getThumbnail(), image);
    // This assembly was made without a source, and refuses the thumbnail.
    EXPECT_EQ(errorOf([&] { IDocumentAssembly::create(root)->setThumbnail(image); }), errUndefined);
}

// What is set has to come back as the same object, what was not set as null or empty, and an empty
// list of destinations has to replace the former one.
TEST_F(DocumentModel, documentsKeepWhatTheyAreGiven) {
    const shared_ptr<IDocumentAssembly> assembly = open(1, 1, false);
    const shared_ptr<IDocument> document = assembly->getDocument(0);
    const auto target = createInstance<IDOMPageRectTarget>(root.get(), classid::CDOMPageRectTarget);
    document->setNamedDestinations({INamedDestination::createFromText(root.get(), "there", nullptr, target, false)});
    const shared_ptr<IStructure> structure = IStructure::create(root.get());
    document->setStructure(structure);
    const auto ticket = createInstance<IDOMJobTk>(root.get(), classid::CDOMJobTk);
    assembly->setJobTicket(ticket);
    const shared_ptr<IInputStream> packet = IInputStream::createFromMemory(root.get(), "<x/>", 4, true, false);
    assembly->setMetadataStream(packet);

    ASSERT_EQ(document->getNamedDestinations().size(), 1u);
    EXPECT_EQ(document->getNamedDestinations()[0]->getName(), "there");
    EXPECT_EQ(document->getStructure(), structure);
    EXPECT_EQ(assembly->getJobTicket(), ticket);
    EXPECT_EQ(assembly->getMetadataStream(), packet);
    EXPECT_FALSE(document->getThreads() || document->getTrailer());
    EXPECT_TRUE(document->getPage(0)->getOutputIntents().empty());
    document->setNamedDestinations({});
    EXPECT_TRUE(document->getNamedDestinations().empty());
}

TEST_F(DocumentModel, documentsLeaveAnAssembly) {
    const shared_ptr<IDocumentAssembly> assembly = open(3, 1, true);
    const shared_ptr<IDocument> first = assembly->getDocument(0), second = assembly->getDocument(1);
    // The first document is now in the list twice, at 0 and 3. Removing it takes out both places
    // and leaves two documents. Removing index 1 then leaves just the second one.
    assembly->appendDocument(first);
    assembly->removeDocument(first);
    assembly->removeDocumentAt(1);
    ASSERT_EQ(assembly->getNumDocuments(), 1u);
    EXPECT_EQ(assembly->getDocument(0), second);
    EXPECT_EQ(errorOf([&] { assembly->removeDocument(first); }), errDocumentNotFound);
    EXPECT_EQ(errorOf([&] { assembly->removeDocumentAt(1); }), errIndex);
}

TEST_F(DocumentModel, objectStoresKeepTheirReferencesApart) {
    const shared_ptr<IPDFObjectStore> store = IPDFObjectStore::createWithRoot(root.get());
    const shared_ptr<IPDFArray> inner = IPDFArray::create(1);
    const shared_ptr<IPDFReference> reference = store->addObject(IPDFArray::create({shared_ptr<IPDFObject>(inner)}));
    // Reserves the number 2, as the array above took 1. The store knows the reference from now on,
    // but resolving it fails until an object is set.
    const shared_ptr<IPDFReference> reserved = store->newReference();
    EXPECT_EQ(reserved->getValue(), (CPDFReference{2, 0}));
    EXPECT_TRUE(store->hasObject(reserved));
    EXPECT_EQ(errorOf([&] { store->resolve(reserved); }), errPDFObjectNotFound);
    store->setObject(IPDFInteger::create(7), reserved, false);

    shared_ptr<IPDFArray> resolved = IPDFArray::create({shared_ptr<IPDFObject>(reserved), IPDFInteger::create(8)});
    const shared_ptr<IPDFArray> given = resolved;
    // The argument is replaced by a resolved copy: 7 from the reference plus 8 makes 15. The array
    // that was passed in keeps its reference, so other holders don't see a change.
    store->resolveArray(resolved);
    EXPECT_EQ(resolved->getInteger(0) + resolved->getInteger(1), 15);
    EXPECT_EQ(given->getType(0), ePDFReference);

    // References from before the copy are valid in both stores. Afterwards each adds an object of
    // its own, and the far reference has to tell them apart even if their numbers are equal.
    const shared_ptr<IPDFObjectStore> copy = store->clone();
    EXPECT_TRUE(copy->hasObject(store->getFarReference(reference)));
    const shared_ptr<IPDFReference> added = copy->addObject(IPDFInteger::create(1));
    store->addObject(IPDFInteger::create(2));
    EXPECT_FALSE(store->hasObject(copy->getFarReference(added)));

    auto& own = static_cast<CObjectStore&>(*store);
    store->setObject(store->resolve(reference), reference, false);
    // The inner array has no reference; it lies within the object at reference. Marking it has to
    // reach that object, and must not mark the root.
    store->markDirty(inner);
    EXPECT_TRUE(own.isDirty(reference));
    EXPECT_FALSE(own.isRootDirty());
}

// Each thread adds to its own document and reads the other one. If appendPage held one document's
// lock while waiting for that of the other, the two could block each other, and the test would
// hang rather than fail.
TEST_F(DocumentModel, documentsTakePagesOfEachOtherAtOnce) {
    const shared_ptr<IDocument> documents[] = {open(1, 1, false)->getDocument(0), open(1, 1, false)->getDocument(0)};
    const shared_ptr<IPage> pages[] = {documents[0]->getPage(0), documents[1]->getPage(0)};
    const auto take = [&](int own) {
        for (int i = 0; i < 20000; ++i)
            documents[own]->appendPage(pages[1 - own], documents[1 - own]);
    };
    std::thread other(take, 1);
    take(0);
    other.join();
    // Two documents with one page at first and 20000 added: 2 * 20001 = 40002.
    EXPECT_EQ(documents[0]->getNumPages() + documents[1]->getNumPages(), 40002U);
}

// A copy is known to the root before it is marked as edited. If the caches could be cleared in
// between, the copy would lose its content and answer 816 from the source.
TEST_F(DocumentModel, copiesKeepTheirEditsWhileCachesAreCleared) {
    const shared_ptr<IPage> page = open(1, 1, false)->getDocument(0)->getPage(0);
    page->editContent()->setWidth(400);
    // A jthread asks for the stop and joins when it is destroyed, so the loop also ends when a
    // failed ASSERT leaves the test early.
    const std::jthread other([this](const std::stop_token& stop) {
        while (!stop.stop_requested())
            root->clearCaches();
    });
    for (int i = 0; i < 200000; ++i)
        ASSERT_EQ(page->clone()->getWidth(), 400);
}

// The chapter has no target of its own; its sections lead to pages, and lie two levels below it.
TEST_F(DocumentModel, bookmarksAndLayersComeAlongWithTheirPages) {
    const shared_ptr<IDocument> theirs = open(1, 4, false)->getDocument(0);
    const auto outline = createInstance<IDOMOutline>(root.get(), classid::CDOMOutline);
    const shared_ptr<Node> chapter = addBookmark(outline->getTree()->getRoot(), u"Chapter", 0);
    // A node without an entry stands for the level that was skipped. It must not turn up in the
    // other document, where the sections lie directly below the chapter.
    const auto skippedLevel = createInstance<Node>(root.get(), classid::CDOMOutlineTreeNode);
    chapter->appendChild(skippedLevel);
    for (uint64_t page = 0; page < 4; ++page)
        addBookmark(skippedLevel, CEDLWString(1, char16_t('0' + page)).c_str(), 100 + page);
    theirs->setOutline(outline);
    const auto configuration = IOptionalContentConfiguration::create(root.get(), nullptr, {});
    theirs->setOptionalContent(IOptionalContent::create(root.get(), nullptr, {}, configuration, {configuration}));
    // The layer is created hidden. Its state has to come along with the page, and is asked for at
    // the end by the layer's reference.
    const auto layer = theirs->getOptionalContent()->createGroup("Layer", false);

    const shared_ptr<IDocument> own = IDocument::create(root);
    own->appendPage(theirs->getPage(3), theirs);
    // A bookmark that the user added to the merged outline. Its target belongs to no page, so it
    // says nothing about where the others go. It is put before section 3, and sections 1 and 2
    // have to be placed before it.
    const auto lost = createInstance<Node>(root.get(), classid::CDOMOutlineTreeNode);
    lost->setValue(createInstance<IDOMOutlineEntry>(root.get(), classid::CDOMOutlineEntry));
    lost->getValue()->setTitle(u"x");
    const auto removedPlace = createInstance<IDOMInternalTarget>(root.get(), classid::CDOMInternalTarget);
    removedPlace->setTargetID(7);
    lost->getValue()->setTarget(removedPlace);
    own->getOutline()->getTree()->getRoot()->getChild(0)->insertChild(0, lost);
    own->insertPage(theirs->getPage(1), 0, theirs);
    own->insertPage(theirs->getPage(2), 1, theirs);
    // Taken without its document, so its bookmark stays behind and there is no 0 among the titles.
    own->appendPage(theirs->getPage(0));
    own->appendPage(theirs->getPage(2), theirs); // Its bookmark is there already.
    const auto top = own->getOutline()->getTree()->getRoot();
    ASSERT_EQ(top->getChildCount(), 1u);
    EXPECT_EQ(getTitles(*top->getChild(0)), u"12x3");
    EXPECT_FALSE(own->getOptionalContent()->isVisible(layer->getReference(), eOptionalContentView));
}

TEST_F(DocumentModel, bookmarksMayChangeFromOneMergedPageToTheNext) {
    const shared_ptr<IDocument> theirs = open(1, 4, false)->getDocument(0), own = IDocument::create(root);
    theirs->setOutline(createInstance<IDOMOutline>(root.get(), classid::CDOMOutline));
    const shared_ptr<Node> from = theirs->getOutline()->getTree()->getRoot(), part = addBookmark(from, u"A", 0);
    for (uint64_t page = 0; page < 3; ++page)
        addBookmark(part, u"x", 100 + page);
    own->appendPage(theirs->getPage(0), theirs);
    const shared_ptr<Node> to = own->getOutline()->getTree()->getRoot();
    // The user takes the merged part out of the outline and keeps it. The next page has to get a
    // new part A before B, and must not add to the removed one, which still has one child.
    const shared_ptr<Node> removed = to->extractChild(0);
    addBookmark(to, u"B", 0);
    own->appendPage(theirs->getPage(1), theirs);
    EXPECT_EQ(getTitles(*to), u"AB");
    EXPECT_EQ(removed->getChildCount(), 1u);

    // In the source C follows A, so it goes between A and B. B has no counterpart there and stays
    // at the end.
    addBookmark(from, u"C", 103);
    own->appendPage(theirs->getPage(3), theirs);
    EXPECT_EQ(getTitles(*to), u"ACB");
    // The third bookmark of the part no longer leads to page 102. When that page is taken, nothing
    // may be added for it, so the new part A keeps the one bookmark of page 101.
    part->getChild(2)->getValue()->setTarget(nullptr);
    own->removePageAt(2);
    own->appendPage(theirs->getPage(2), theirs);
    EXPECT_EQ(to->getChild(0)->getChildCount(), 1u);

    // The target is changed in place, without touching the outline. Page 1 is taken while D still
    // leads to 102; whatever that merge learned about D is out of date when page 0 is taken, and D
    // has to come along with it.
    const shared_ptr<IDOMTarget> target = addBookmark(from, u"D", 102)->getValue()->getTarget();
    own->appendPage(theirs->getPage(1), theirs);
    dynamicCast<IDOMPageRectTarget>(target)->setPageID(100);
    own->appendPage(theirs->getPage(0), theirs);
    EXPECT_EQ(getTitles(*to), u"ADCB");
}

TEST_F(DocumentModel, documentsThatAreMergedInTurnKeepTheirBookmarksApart) {
    const shared_ptr<IDocument> own = IDocument::create(root);
    // The ids are set right after opening, while source still refers to this document's source.
    // The two ranges, 100 and 200, keep the pages of both documents distinct.
    const auto openWithPart = [this](const char16_t* title, uint64_t firstId) {
        const shared_ptr<IDocument> document = open(1, 2, false)->getDocument(0);
        source->firstId = firstId;
        document->setOutline(createInstance<IDOMOutline>(root.get(), classid::CDOMOutline));
        const shared_ptr<Node> part = addBookmark(document->getOutline()->getTree()->getRoot(), title, 0);
        addBookmark(part, u"x", firstId);
        addBookmark(part, u"y", firstId + 1);
        return document;
    };
    const shared_ptr<IDocument> sources[] = {openWithPart(u"A", 100), openWithPart(u"B", 200)};
    // Goes through the pages first and the documents second, so pages arrive as A, B, A, B. The
    // second page of A has to find its part again although B was merged in between.
    for (uint32_t page = 0; page < 2; ++page)
        for (const shared_ptr<IDocument>& document : sources)
            own->appendPage(document->getPage(page), document);
    const shared_ptr<Node> top = own->getOutline()->getTree()->getRoot();
    ASSERT_EQ(getTitles(*top), u"AB");
    EXPECT_EQ(getTitles(*top->getChild(0)), u"xy");
    EXPECT_EQ(getTitles(*top->getChild(1)), u"xy");
}
