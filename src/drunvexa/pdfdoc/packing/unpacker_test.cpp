// Objects copied out of a file: documents and pages as they are read.
#include "drunvexa/pdfdoc/packing/documentunpacker.h"
#include "drunvexa/pdfdoc/packing/pageunpacker.h"
#include "drunvexa/pdfdoc/testobjects.h"

#include "drunvexa/annotation.h"
#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/pagelevelmetadata.h"
#include "drunvexa/pdfdoc/objectstoredict.h"

#include "controller/losses.h"
#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolor.h"
#include "dom/documents/domoutline.h"
#include "dom/documents/domtarget.h"

#include <array>

using namespace DIZ;
using namespace DrunVexa;

namespace {

// Goes to the document's and the page's unpacker alike, so that far references made by one match
// the objects in the stores of the other.
constexpr int64_t identity = 77;

// Reads small PDF texts into document metadata. The members live as long as one test, so a test
// that opens several texts in a loop fills the same document and catalogue again.
class Unpacker : public PDFObjectTest {
protected:
    // Stays open after the document has been read, because the tests of pages read from it again.
    shared_ptr<TestObjectSource> source;
    shared_ptr<IDOMCatalog> catalog = createInstance<IDOMCatalog>(factory, classid::CDOMCatalog);
    shared_ptr<CDocumentLevelMetadata> document = CDocumentLevelMetadata::create(root);
    shared_ptr<IPageLabels> labels;

    // Runs both steps on the same unpacker, what drawing needs and then the rest. The page labels
    // are fetched from the unpacker itself, which ends with this function.
    void open(std::string_view text) {
        source = new CRCObjectSingle<TestObjectSource>(factory, text);
        CDocumentObjectUnpacker unpacker(root, nullptr, catalog, identity);
        unpacker.unpackForDrawing(*document, source);
        unpacker.unpackRest(*document, source);
        labels = unpacker.getPageLabels();
    }
    shared_ptr<IPDFDictionary> catalogCopy() { return asDictionary(document->objectStore->getRoot()); }
    // Groups are identified by far references, so the bare object number is completed with the
    // identity that the unpacker was given.
    bool isVisible(uint32_t group, eOptionalContentEvent event = eOptionalContentView) {
        return document->optionalContent->isVisible(
            IOptionalContentGroupReference::create({identity, identity, ref(group)}), event);
    }
};

} // namespace

TEST_F(Unpacker, copyRules) {
    // Spaces before a key don't matter. The key y can be reached only by way of D and then x, and
    // x means nothing at the top level.
    const CIndependentCopyDescriptor rules("A;  B;+C;*;-C;+D;+x;y;-x;-D;");
    EXPECT_TRUE(rules.copiesIndependently("B"));
    EXPECT_FALSE(rules.copiesIndependently("x"));
    // A is a plain key without a block of its own, so there are no rules for what lies below it.
    EXPECT_EQ(rules.getKeyDescriptor("A"), nullptr);
    EXPECT_TRUE(rules.getKeyDescriptor("C")->copiesIndependently("any"));
    // A single star covers one level and no more, unlike the double star below, whose descriptor
    // returns itself for any key.
    EXPECT_EQ(rules.getKeyDescriptor("C")->getKeyDescriptor("any"), nullptr);
    EXPECT_TRUE(rules.getKeyDescriptor("D")->getKeyDescriptor("x")->copiesIndependently("y"));
    const CIndependentCopyDescriptor deep("**;");
    EXPECT_EQ(deep.getKeyDescriptor("any"), &deep);
    // In turn: a key without its semicolon, a block closed under another name, a block never
    // closed, the same block opened twice, and a closing key without its semicolon.
    for (const char* wrong : {"A", "+A;x;-B;", "+A;x;", "+A;x;-A;+A;y;-A;", "+A;x;-A"})
        EXPECT_EQ(errorOf([&] { CIndependentCopyDescriptor{wrong}; }), errUndefined) << wrong;
}

// Object 8 can't be read and object 9 doesn't exist. File a has a stream, c has at least one of
// its two, and b, d and e have none, so two of the five files remain.
TEST_F(Unpacker, unreadableFileHidesNoOther) {
    class CDamagedSource : public TestObjectSource {
    public:
        using TestObjectSource::TestObjectSource;
        shared_ptr<IPDFObject> getObject(const CPDFReference& reference) override {
            return reference == ref(8) ? nullptr : TestObjectSource::getObject(reference);
        }
        bool isPage(const CPDFReference&) override { return false; }
    };
    // The source is made here instead of by open, which would create one that can read object 8.
    source = new CRCObjectSingle<CDamagedSource>(
        factory,
        "1 0 obj << /Names << /EmbeddedFiles << /Kids [2 0 R 3 0 R] >> >> /Rights << /EF [/Import] >> >> endobj "
        "2 0 obj << /Limits [(a) (e)] /Names [(a) << /UF (a.txt) /EF << /F 7 0 R >> >> "
        "(b) << /UF (b.txt) /EF << /F 8 0 R /UF 8 0 R >> >> (c) << /UF (c.txt) /EF << /F 7 0 R /UF 8 0 R >> >> "
        "(d) 9 0 R (e) << /UF (e.txt) /EF 9 0 R >>] >> endobj "
        "7 0 obj << >> stream(text) endobj trailer << /Root 1 0 R >>");
    CLossReport losses;
    // Must exist before the unpacking, whose losses it collects. It is declared after the report
    // it points to and so ends before it.
    const CLossScope scope(&losses);
    CDocumentObjectUnpacker unpacker(root, nullptr, catalog, identity);
    unpacker.unpackForDrawing(*document, source);
    unpacker.unpackRest(*document, source);
    ASSERT_TRUE(document->embeddedFiles);
    CEDLString names;
    for (const auto& file : document->embeddedFiles->getEmbeddedFiles())
        names += file->getFileName() + ' ';
    EXPECT_EQ(names, "a.txt c.txt ");
    const auto leaf = asDictionary(document->embeddedFiles->getUpdatedObjectStore()->resolve(object(2)));
    // Keys and values alternate in a name tree's leaf, so the two remaining files make four
    // elements.
    EXPECT_EQ(dynamicCast<IPDFArray>(leaf->get("Names"))->getLength(), 4u);
    EXPECT_EQ(losses.describe(), (std::vector<std::string>{"3 attached files were left out (b.txt, d, e.txt)",
                                                           "Some attached files can't be read and were left out"}));
    document->embeddedFiles->normalizeFileSpecifications(); // which refuses entries that lead nowhere
}

// The array Extra tries four kinds of target in one go: an ordinary shared object, an annotation,
// a page, and a number that the file lacks.
TEST_F(Unpacker, catalogueWithoutItsPages) {
    open("1 0 obj << /Type /Catalog /Pages 2 0 R /ViewerPreferences 5 0 R /Extra [5 0 R 6 0 R 3 0 R 9 0 R] >> endobj "
         "2 0 obj << /Type /Pages /Kids [3 0 R] /Count 1 >> endobj 3 0 obj << /Type /Page >> endobj "
         "5 0 obj << /Self 5 0 R /Deep << /List [1 (two) 3.5] >> >> endobj "
         "6 0 obj << /Subtype /Widget /P 3 0 R /Other 5 0 R /Again 6 0 R >> endobj "
         "trailer << /Root 1 0 R /ID [(abc) (def)] >>");
    const shared_ptr<IPDFDictionary> copy = catalogCopy();
    EXPECT_FALSE(copy->get("Pages"));
    const shared_ptr<IPDFObjectStore>& store = document->objectStore;
    const shared_ptr<IPDFDictionary> shared = asDictionary(store->resolve(copy->get("ViewerPreferences")));
    // The object refers to itself, and its copy must do the same instead of leading to a second
    // copy.
    EXPECT_EQ(store->resolve(shared->get("Self")), shared);
    EXPECT_EQ(asDictionary(shared->get("Deep"))->get("List")->hash(), parse("[1 (two) 3.5]")->hash());

    const auto extra = dynamicCast<IPDFArray>(copy->get("Extra"));
    EXPECT_EQ(store->resolve(extra->get(0)), shared);
    // An annotation has a store of its own, and pages stay where they are.
    const auto annotation = dynamicCast<IPDFFarReference>(extra->get(1));
    ASSERT_EQ(document->furtherObjectStores.size(), 1u);
    const shared_ptr<IPDFObjectStore>& own = document->furtherObjectStores[0];
    EXPECT_EQ(own->getRootReference()->getValue(), annotation->getValue());
    const shared_ptr<IPDFDictionary> widget = asDictionary(own->getRoot());
    // The widget's page isn't copied; only a far reference with its number remains.
    EXPECT_EQ(dynamicCast<IPDFFarReference>(widget->get("P"))->getValue().reference, ref(3));
    // Object 6 names itself, and this has to lead back to the root of its own store.
    EXPECT_EQ(own->resolve(widget->get("Again")), widget);
    // Object 5 belongs to the catalogue's store, so the widget refers to it there and gets no copy
    // of its own.
    EXPECT_TRUE(store->hasObject(widget->get("Other")));
    EXPECT_EQ(extra->getType(2), ePDFFarReference);
    EXPECT_EQ(store->resolve(extra->get(3))->getType(), ePDFNull); // the file doesn't have it

    EXPECT_EQ(document->fileInformation->fields.secondId, "def");
    // The number of the page tree is remembered although the copied catalogue has no Pages entry.
    EXPECT_EQ(document->fileInformation->fields.pages, ref(2));
    EXPECT_EQ(document->fileInformation->fields.firstFreeObject, 50);
}

// Group 3 has a usage that turns it off for printing, group 4 is off by default, and group 5 has
// the same usage as 3 but is meant for design only.
TEST_F(Unpacker, layers) {
    open("1 0 obj << /OCProperties 2 0 R >> endobj "
         "2 0 obj << /OCGs [3 0 R 4 0 R 5 0 R 4 0 R 99 0 R] /D << /OFF [4 0 R] /AS 8 0 R >> /Configs [7 0 R 7 0 R] >> "
         "endobj "
         "3 0 obj << /Type /OCG /Name (on) /Usage 6 0 R >> endobj 4 0 obj << /Type /OCG /Name (off) >> endobj "
         "5 0 obj << /Type /OCG /Name (design) /Intent [/Design] /Usage 6 0 R >> endobj "
         "6 0 obj << /Print << /PrintState /OFF >> >> endobj "
         "7 0 obj << /BaseState /OFF /ON 9 0 R >> endobj 9 0 obj [5 0 R] endobj "
         "8 0 obj [<< /Event /Print /OCGs [3 0 R] /Category [/Print] >>] endobj trailer << /Root 1 0 R >>");
    ASSERT_TRUE(document->optionalContent);
    const IOptionalContent::Groups groups = document->optionalContent->getGroups();
    // Five references give three groups, because 4 is listed twice and 99 doesn't exist.
    ASSERT_EQ(groups.size(), 3u);
    EXPECT_EQ(groups[1]->getName(), "off");
    EXPECT_TRUE(isVisible(3));
    // The AS entry applies the usage of group 3 when printing, and only then, so the same group is
    // visible on screen.
    EXPECT_FALSE(isVisible(3, eOptionalContentPrint));
    EXPECT_FALSE(isVisible(4));
    EXPECT_TRUE(isVisible(5, eOptionalContentPrint)); // isn't the default configuration's business
    const IOptionalContent::Configurations configurations = document->optionalContent->getConfigurations();
    // The default configuration and one more: the second mention of object 7 adds nothing.
    ASSERT_EQ(configurations.size(), 2u);
    // This configuration starts with all groups off, and its ON list, itself a separate object,
    // names object 5, which is the third group.
    EXPECT_TRUE(configurations[1]->isOn(groups[2]->getReference()));
}

// Nearly every entry of the catalogue has a wrong type or leads nowhere. None of them may stop the
// unpacking or cost the one good entry, Lang.
TEST_F(Unpacker, damagedPartsAreLeftOut) {
    open("1 0 obj << /OCProperties << /OCGs 5 /D 7 >> /OutputIntents 3 /Outlines 4 0 R /Names 12 /Dests [1 2] "
         "/PageLabels 99 0 R /Threads (no) /Lang (en) /AcroForm << /Fields [7] >> >> endobj trailer << /Root 1 0 R >>");
    EXPECT_TRUE(document->optionalContent); // without groups
    EXPECT_TRUE(document->outputIntents.empty());
    EXPECT_FALSE(document->outline);
    EXPECT_TRUE(catalogCopy()->get("Lang"));
    ASSERT_TRUE(document->form);
    EXPECT_TRUE(document->form->getFields().empty());
    // The number 7 makes no field, yet the array is kept in the form's store just as the file has
    // it.
    const auto fields = asDictionary(document->form->getObjectStore()->getRoot())->get("Fields");
    EXPECT_EQ(fields->hash(), parse("[7]")->hash());
}

// One text holds several traps: a page box with its corners swapped, a user unit of 2, a name tree
// whose nodes contain each other, and a bookmark whose Next leads back to its parent.
TEST_F(Unpacker, bookmarksAndDestinations) {
    open("1 0 obj << /Outlines 10 0 R /Dests << /old << /D [3 0 R /FitH 700] >> >> "
         "/Names << /Dests << /Kids [20 0 R 21 0 R 20 0 R] >> /Other 5 >> "
         "/PageLabels << /Nums [0 << /S /r >> 2 << /S /D /P (A-) /St 5 >> 4 << /S /X >>] >> >> endobj "
         "3 0 obj << /Type /Page /MediaBox [612 792 0 0] /UserUnit 2 >> endobj "
         "20 0 obj << /Names [(one) [3 0 R /XYZ 72 720 2] (two) << /D [3 0 R /FitR 0 0 612 792] >> (odd)] >> endobj "
         "21 0 obj << /Names [(bad) [1 0 R /Fit]] /Kids [20 0 R 21 0 R] >> endobj "
         "10 0 obj << /First 11 0 R >> endobj "
         "11 0 obj << /Title (Chapter) /Dest (one) /First 12 0 R /Next 13 0 R /Count -1 /C [1 0.5 0] /F 2 >> endobj "
         "12 0 obj << /Title (Section) /A << /S /GoTo /D (old) >> /Next 11 0 R >> endobj "
         "13 0 obj << /Title (Link) /A << /S /URI /URI (example.org) /Next << /S /GoTo /D (two) >> >> >> endobj "
         "trailer << /Root 1 0 R >>");
    const auto top = document->outline->getTree()->getRoot();
    ASSERT_EQ(top->getChildCount(), 2u);
    EXPECT_TRUE(top->getValue()); // so that a walk over the tree needs no exception for its root
    const shared_ptr<IDOMOutlineEntry> chapter = top->getChild(0)->getValue();
    EXPECT_EQ(chapter->getTitle(), u"Chapter");
    // A negative Count means that the entry's children are hidden at first.
    EXPECT_FALSE(chapter->isOpen());
    EXPECT_EQ(chapter->getColor()->getComponentValue(1), 0.5f);
    const auto target = dynamicCast<IDOMPageRectTarget>(chapter->getTarget());
    EXPECT_EQ(target->getPageID(), catalog->lookupReference(3, 0, false));
    // Targets are measured from the top left in units of 1/96 inch. The left edge is 72 * 2 * 96 /
    // 72 = 192, with the user unit of 2. The top is (792 - 720) * 2 * 96 / 72, which is 192 again.
    // The zoom isn't scaled.
    EXPECT_EQ(target->getLeft(), 192);
    EXPECT_EQ(target->getTop(), 192);
    EXPECT_EQ(target->getZoom(), 2);
    ASSERT_EQ(top->getChild(0)->getChildCount(), 1u); // the next would be its parent
    // The action names its destination by a string, which is found in the catalogue's old Dests
    // dictionary. FitH gives only a top, so the left edge stays unset.
    const auto old = dynamicCast<IDOMPageRectTarget>(top->getChild(0)->getChild(0)->getValue()->getTarget());
    EXPECT_EQ(old->getFitType(), IDOMPageRectTarget::eFitH);
    EXPECT_FALSE(old->getLeft());
    // An action with a Next entry becomes an array of targets, here the link followed by the jump
    // to the destination two.
    const auto actions = dynamicCast<IDOMActionArray>(top->getChild(1)->getValue()->getTarget());
    ASSERT_TRUE(actions);
    shared_ptr<IDOMTarget> first;
    actions->getTargets()->getNext(&first);
    // An address without a scheme gets one.
    EXPECT_EQ(dynamicCast<IDOMExternalTarget>(first)->getURI(), "http://example.org");

    // These are old, one and two. The name odd has no value, bad leads to the catalogue instead of
    // a page, and nodes that are met again add nothing.
    EXPECT_EQ(document->namedDestinations.size(), 3u);
    EXPECT_EQ(document->namedDestinations[0]->getName(), "old");
    // The right edge of the rectangle is 612 * 2 * 96 / 72 = 1632.
    EXPECT_EQ(document->namedDestinations[2]->getTarget()->getRight(), 1632);

    // Page 1 has no entry of its own and belongs to the range that starts at page 0.
    EXPECT_EQ(labels->getPageLabel(1)->getStyle(), ePageLabelLowerRoman);
    const shared_ptr<IPageLabel> label = labels->getPageLabel(7);
    // The range at page 4 has an unknown style and doesn't count, so page 7 still belongs to the
    // one that starts at page 2 with the number 5: 7 - 2 + 5 = 10.
    EXPECT_EQ(label->getPrefix() + std::to_string(label->getStartValue()), "A-10");
}

TEST_F(Unpacker, bookmarksThatAreNestedTooDeeplyAreTold) {
    // The limit lies at 500 levels: that many are read without a word, and one more is reported as
    // a loss.
    for (const auto& [levels, expected] : {std::pair{500, 0U}, {501, 1U}}) {
        CEDLString item = "<< /Title (x) >>";
        // Starts at 1 because the innermost bookmark is already there; each round wraps another
        // level around it.
        for (int level = 1; level < levels; ++level)
            item = "<< /Title (x) /First " + item + " >>";
        CLossReport losses;
        const CLossScope scope(&losses);
        open("1 0 obj << /Outlines << /First " + item + " >> >> endobj trailer << /Root 1 0 R >>");
        EXPECT_EQ(losses.describe().size(), expected) << levels;
    }
}

TEST_F(Unpacker, bookmarksWithoutAKnownViewLeadToTheirPage) {
    // The page may be followed by nothing, by a null in place of the view's name, or by a name
    // that isn't a view. Each gives a view without a position, and the bookmark keeps its page.
    for (const char* view : {"", "null 5", "/Foo 1 2"}) {
        open("1 0 obj << /Outlines << /First << /Title (x) /Dest [3 0 R " + CEDLString(view) +
             "] >> >> >> endobj 3 0 obj << /Type /Page /MediaBox [0 0 9 9] >> endobj trailer << /Root 1 0 R >>");
        const auto target = dynamicCast<IDOMPageRectTarget>(
            document->outline->getTree()->getRoot()->getChild(0)->getValue()->getTarget());
        ASSERT_TRUE(target) << view;
        EXPECT_EQ(target->getPageID(), catalog->lookupReference(3, 0, false));
        EXPECT_EQ(target->getFitType(), IDOMPageRectTarget::eFitXYZ);
        EXPECT_FALSE(target->getLeft() || target->getTop()) << view;
    }
}

TEST_F(Unpacker, actionsThatFollowThemselvesArePerformedOnce) {
    open("1 0 obj << /Outlines << /First << /Title (x) /A << /S /URI /URI (http://a) /Next 2 0 R >> >> >> >> endobj "
         "2 0 obj << /S /URI /URI (http://b) /Next 2 0 R >> endobj trailer << /Root 1 0 R >>");
    const auto actions =
        dynamicCast<IDOMActionArray>(document->outline->getTree()->getRoot()->getChild(0)->getValue()->getTarget());
    ASSERT_TRUE(actions);
    // The first action leads to object 2, which names itself as its successor. It is performed
    // once, which makes two targets in all.
    EXPECT_EQ(actions->getTargetCount(), 2u);
}

// Scripts and named actions give no target, wherever they stand in the chain. The numbers tell how
// many targets remain, with Next as a single action or as an array.
TEST_F(Unpacker, actionsWithoutATargetDontStopTheirChain) {
    const std::pair<const char*, uint32_t> cases[] = {
        {"/S /URI /URI (http://a) /Next << /S /JavaScript >>", 1},
        {"/S /Named /Next [<< /S /URI /URI (http://a) >> << /S /GoTo /D [0 /Fit] >>]", 2},
        {"/S /JavaScript /Next << /S /Named >>", 0},
    };
    for (const auto& [action, count] : cases) {
        // The page is there for the destination that names it by its index, 0; without a page this
        // action would have no target either.
        open("1 0 obj << /Outlines << /First << /Title (x) /A << " + std::string(action) +
             " >> >> >> >> endobj 3 0 obj << /Type /Page /MediaBox [0 0 9 9] >> endobj trailer << /Root 1 0 R >>");
        const auto targets =
            dynamicCast<IDOMActionArray>(document->outline->getTree()->getRoot()->getChild(0)->getValue()->getTarget());
        // A chain without any target needn't give an array, so its absence counts as zero. A
        // single target must still come in an array, or the first case would fail.
        EXPECT_EQ(targets ? targets->getTargetCount() : 0, count) << action;
    }
}

// UF is preferred to F, and a dictionary is read like a string. Page indices start at 0 in the
// file and at 1 in the address, so 4 becomes page=5. A view whose numbers are all null is left
// out. The last three names are UTF-8, a single-byte encoding and UTF-16 with its byte order mark,
// and all end as escaped UTF-8.
TEST_F(Unpacker, bookmarksOpenFilesNamedByStringsAndDictionaries) {
    const std::pair<const char*, const char*> cases[] = {
        {"Launch /F (a.pdf)", "a.pdf"},
        {"Launch /F (a.pdf) /UF (b.pdf)", "b.pdf"},
        {"Launch /F << /F (c.pdf) >>", "c.pdf"},
        {"Launch /F 5", ""},
        {"GoToR /F (d.pdf) /D [4 /XYZ null null null]", "d.pdf#page=5"},
        {"GoToR /F (d.pdf) /D [4 /FitB]", "d.pdf#page=5&view=FitB"},
        {"GoToR /F (d.pdf) /D [0 /XYZ null 100.25]", "d.pdf#page=1&view=XYZ,null,100.25,null"},
        {"GoToR /F (d.pdf) /D (a&b #1)", "d.pdf#nameddest=a%26b%20%231"},
        {"GoToR /F (d.pdf)", "d.pdf"},
        {"Launch /F (\xc3\xa9.pdf)", "%c3%a9.pdf"},
        {"Launch /F (\xe9.pdf)", "%c3%a9.pdf"},
        {"Launch /F (\xfe\xff\x4e\x2d)", "%e4%b8%ad"},
    };
    for (const auto& [file, uri] : cases) {
        open("1 0 obj << /Outlines << /First << /Title (x) /A << /S /" + std::string(file) +
             " >> >> >> >> endobj trailer << /Root 1 0 R >>");
        const shared_ptr<IDOMTarget> target =
            document->outline->getTree()->getRoot()->getChild(0)->getValue()->getTarget();
        const auto external = dynamicCast<IDOMExternalTarget>(target);
        // A file entry of the wrong type gives no external target, which stands for the empty
        // string in the table.
        EXPECT_EQ(external ? external->getURI() : "", uri) << file;
    }
}

TEST_F(Unpacker, bookmarksCountFromTheBaseOfTheDocument) {
    // A relative address replaces the last part of the base. One that begins like a host name or
    // has its own scheme ignores the base, and a base without a scheme can't serve, so the result
    // is the same as with none.
    const std::array<const char*, 3> cases[] = {
        {"(http://host/a/b.pdf)", "c.html#d", "http://host/a/c.html#d"},
        {"(http://host/a/b.pdf)", "www.c.org", "http://www.c.org"},
        {"(http://host)", "mailto:me@c.org", "mailto:me@c.org"},
        {"(a/)", "c.org", "http://c.org"},
        {"null", "c.org", "http://c.org"},
    };
    for (const auto& [base, uri, expected] : cases) {
        open("1 0 obj << /URI << /Base " + std::string(base) +
             " >> /Outlines << /First << /Title (x) /A << /S /URI /URI (" + uri +
             ") >> >> >> >> endobj trailer << /Root 1 0 R >>");
        const shared_ptr<IDOMTarget> target =
            document->outline->getTree()->getRoot()->getChild(0)->getValue()->getTarget();
        EXPECT_EQ(dynamicCast<IDOMExternalTarget>(target)->getURI(), expected);
    }
}

// The page refers to objects that must be copied, to some that must stay in the file, and to a
// thread that the document has already copied. Form 7 and image 12 both refer to themselves, so
// this also shows that the search ends.
TEST_F(Unpacker, pagesWithoutTheirDrawing) {
    open("1 0 obj << /Threads [30 0 R] >> endobj 30 0 obj << /T (thread) >> endobj "
         "3 0 obj << /Type /Page /Parent 2 0 R /Contents 4 0 R /Annots 5 0 R /B [30 0 R] /PieceInfo 31 0 R "
         "/Resources << /XObject << /F 7 0 R /I 12 0 R >> /Properties << /P 10 0 R >> >> >> endobj "
         "4 0 obj << /Length 3 >> stream(q Q) endobj 31 0 obj << /X 1 >> endobj "
         "5 0 obj [8 0 R 9 0 R null << /Subtype /Link >>] endobj "
         "7 0 obj << /Subtype /Form /Metadata 11 0 R /Resources << /XObject << /Again 7 0 R >> >> >> stream(x) endobj "
         "8 0 obj << /Subtype /Text /Rect [0 0 1 1] /Popup 9 0 R /P 3 0 R /AP << /N 14 0 R >> >> endobj "
         "14 0 obj << >> stream(x) endobj 9 0 obj << /Subtype /Popup /Parent 8 0 R >> endobj "
         "10 0 obj << /Ref 31 0 R >> endobj 11 0 obj << >> stream(xmp) endobj "
         "12 0 obj << /Subtype /Image /SMask 12 0 R /ColorSpace 13 0 R >> stream(x) endobj 13 0 obj /DeviceRGB endobj "
         "trailer << /Root 1 0 R >>");
    CPageObjectUnpacker unpacker(root, nullptr, source, document, identity);
    const shared_ptr<CPageLevelMetadata> page = CPageLevelMetadata::create(root);
    // No loader is given, so the annotations are made without appearances.
    unpacker.unpack(0, *page);
    const shared_ptr<IPDFObjectStore>& store = page->objectStore;
    const shared_ptr<IPDFDictionary> copy = asDictionary(store->getRoot());
    EXPECT_FALSE(copy->get("Parent"));
    // The entry is still there, but the stream it names hasn't come into the store.
    EXPECT_EQ(store->resolve(copy->get("Contents"))->getType(), ePDFNull);
    EXPECT_EQ(store->resolve(object(7))->getType(), ePDFNull);
    EXPECT_EQ(store->resolve(object(11))->getType(), ePDFStream); // what the form's metadata entry names
    // The colour space is one of the keys that describe the drawing, so it isn't followed, unlike
    // the metadata.
    EXPECT_FALSE(store->hasObject(object(13)));
    EXPECT_EQ(store->resolve(object(31))->getType(), ePDFDictionary); // The list of threads got this number, too.
    // The thread lies with the document.
    const auto bead = dynamicCast<IPDFFarReference>(dynamicCast<IPDFArray>(copy->get("B"))->get(0));
    EXPECT_TRUE(document->threads->getObjectStore()->hasObject(bead));

    ASSERT_FALSE(page->annotations.empty());
    // The list has four entries in the file, and the null among them is dropped. The link counts
    // although it is a direct dictionary.
    EXPECT_EQ(dynamicCast<IPDFArray>(store->resolve(copy->get("Annots")))->getLength(), 3u);
    const shared_ptr<IPDFObjectStore>& text = page->annotations[0]->getObjectStore();
    const shared_ptr<IPDFDictionary> annotation = asDictionary(text->getRoot());
    // The popup is listed by the page too and has its own store, so the text annotation only
    // points to it.
    EXPECT_EQ(dynamicCast<IPDFFarReference>(annotation->get("Popup"))->getValue().reference, ref(9));
    // The appearance belongs to the annotation, whoever else draws it.
    EXPECT_EQ(text->resolve(asDictionary(annotation->get("AP"))->get("N"))->getType(), ePDFStream);
}

// Otherwise each page would copy them anew, and a thousand pages would take minutes.
TEST_F(Unpacker, pagesShareThousandsOfObjectsButNotTheirChanges) {
    // Object 9 lists a thousand objects and each of them leads back to it, so whoever reaches one
    // reaches all. That is just enough for the page's unpacker to keep the annotation's store for
    // later pages.
    std::string list, objects;
    for (int i = 100; i < 1100; ++i) {
        list += std::to_string(i) + " 0 R ";
        objects += std::to_string(i) + " 0 obj << /Up 9 0 R >> endobj ";
    }
    open("1 0 obj << >> endobj 3 0 obj << /Type /Page /Annots [7 0 R] >> endobj "
         "4 0 obj << /Type /Page /Annots [8 0 R] >> endobj "
         "7 0 obj << /Subtype /Text /Rect [0 0 1 1] /Own 9 0 R >> endobj "
         "8 0 obj << /Subtype /Text /Rect [0 0 1 1] /Own 9 0 R >> endobj 9 0 obj << /All [" +
         list + "] >> endobj " + objects + "trailer << /Root 1 0 R >>");
    // Declared outside the loop, because it hands the blocks from the first page's unpacker to the
    // second and must outlive both.
    CPageObjectUnpacker::SharedObjects shared;
    shared_ptr<IPDFObjectStore> stores[2];
    for (uint32_t i = 0; i < 2; ++i) {
        CPageObjectUnpacker unpacker(root, nullptr, source, document, identity);
        unpacker.shareObjects(shared);
        const shared_ptr<CPageLevelMetadata> page = CPageLevelMetadata::create(root);
        unpacker.unpack(i, *page);
        stores[i] = page->annotations.at(0)->getObjectStore();
        // This holds for the first page too: after its objects have gone into a shared block, its
        // store counts only the annotation as its own.
        EXPECT_EQ(static_cast<CObjectStore&>(*stores[i]).countOwnObjects(), 1U) << "the annotation";
    }
    const auto entriesIn = [&](int store) { return asDictionary(stores[store]->resolve(object(500))); };
    // Object 500 is one of the thousand shared ones. Changing it through the second page must give
    // that page a version of its own and leave the first page's as it was.
    entriesIn(1)->put("Changed", IPDFInteger::create(1));
    EXPECT_TRUE(entriesIn(1)->get("Changed"));
    EXPECT_FALSE(entriesIn(0)->get("Changed"));
    EXPECT_TRUE(entriesIn(0)->get("Up"));
}

// Object 3 contains itself twice, so following it without a limit would not only never end but
// also double the work at each level.
TEST_F(Unpacker, anOrderOfLayersThatContainsItselfIsCutOff) {
    open("trailer << /Root 1 0 R >> 1 0 obj << /OCProperties << /OCGs [2 0 R] /D << /Order 3 0 R >> >> >> endobj "
         "2 0 obj << /Type /OCG /Name (A) >> endobj 3 0 obj [2 0 R 3 0 R 3 0 R] endobj");
    const auto order = document->optionalContent->getDefaultConfiguration()->getOrder();
    ASSERT_FALSE(order.empty());
    // The group before the cycle must survive the cut.
    EXPECT_EQ(order[0].group->getIdentity().reference, ref(2));
}
