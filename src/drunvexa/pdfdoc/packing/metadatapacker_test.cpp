// Documents that are unpacked from text and packed again.
#include "drunvexa/pdfdoc/packing/metadatapacker.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/optionalcontent.h"
#include "drunvexa/pagelevelmetadata.h"
#include "drunvexa/pdfdoc/packing/documentunpacker.h"
#include "drunvexa/pdfdoc/packing/objectpacker.h"
#include "drunvexa/pdfdoc/packing/pageunpacker.h"
#include "drunvexa/pdfmeta/storagetest.h"

#include "common/pdfobjects/pdfobjectstore.h"
#include "controller/values/pvalue.h"
#include "controller/uniqueid.h"
#include "dom/annotations/domannotation.h"
#include "dom/nodes/domform.h"
#include "dom/documents/dommetadata.h"
#include "dom/documents/domoutline.h"
#include "dom/nodes/dompage.h"
#include "dom/documents/domtarget.h"

using namespace DIZ;
using namespace DrunVexa;

namespace {

// Objects 1 to 4 are the catalogue, the page tree and two pages. New objects are numbered from 50.
class Packer : public StorageTest {
protected:
    // The pages follow the order of the text that read() builds: index 0 is object 3 and index 1
    // is object 4.
    struct Source {
        shared_ptr<CDocumentLevelMetadata> document;
        std::vector<shared_ptr<CPageLevelMetadata>> pages;
    };
    CMetadataPacker packer;
    shared_ptr<IDOMMetadata> information;
    CMetadataPacker::COptions options;

    // Builds a small file as text, unpacks it and returns its metadata. A test's own objects start
    // at 5, since 1 to 4 are taken. Only the first page accepts extra entries; the second has
    // nothing but its box.
    Source read(const CEDLString& catalogEntries, const CEDLString& firstPage = "", const CEDLString& objects = "") {
        const auto source = shared_ptr<TestObjectSource>(new CRCObjectSingle<TestObjectSource>(
            factory, "1 0 obj << /Pages 2 0 R " + catalogEntries + " >> endobj 2 0 obj << /Type /Pages >> endobj " +
                         "3 0 obj << /Type /Page /MediaBox [0 0 612 792] " + firstPage + " >> endobj " +
                         "4 0 obj << /Type /Page /MediaBox [0 0 612 792] >> endobj " + objects +
                         " trailer << /Root 1 0 R >>"));
        const auto ids = createInstance<IDOMCatalog>(factory, classid::CDOMCatalog);
        // The document and both of its pages get the same identity, and each call makes a new one.
        // Two reads of the very same text therefore count as two documents, which the tests with
        // own and foreign pages depend on.
        const auto identity = int64_t(dizNewUniqueID());
        Source result{CDocumentLevelMetadata::create(root), {}};
        CDocumentObjectUnpacker unpacker(root, nullptr, ids, identity);
        unpacker.unpackForDrawing(*result.document, source);
        unpacker.unpackRest(*result.document, source);
        for (uint32_t i = 0; i < 2; ++i) {
            result.pages.push_back(CPageLevelMetadata::create(root));
            result.pages[i]->boxes.mediaBox = {0, 0, 612, 792};
            result.pages[i]->domId = ids->registerReference(3 + i, 0);
            CPageObjectUnpacker(root, nullptr, source, result.document, identity).unpack(i, *result.pages[i]);
        }
        return result;
    }
    // Takes the packer through its whole course: begin, the pages in output order, end. The packed
    // storage then replaces the fixture's, so that the checks read the result. A page may be given
    // twice or come from another Source, but the catalogue is that of the first argument.
    void pack(const Source& source, std::initializer_list<shared_ptr<CPageLevelMetadata>> pages) {
        packer.beginDocument(factory, source.document, information, nullptr, options);
        for (const shared_ptr<CPageLevelMetadata>& page : pages)
            packer.addPage(*page, true);
        packer.endDocument();
        storage = packer.getStorage();
    }
    // Follows the keys from the packed catalogue and prints what they lead to, resolved if it is a
    // reference. An empty list prints the whole catalogue, and a missing entry prints as a dash.
    CEDLString inCatalog(std::initializer_list<const char*> keys) { return at(storage->getCatalog(), keys); }
    // Pages count from 1 here, but annotations from 0. The entry comes back unresolved, so showing
    // it prints a reference, by which the tests tell one copy from another.
    shared_ptr<IPDFObject> annotation(int32_t page, uint32_t index) {
        return storage->getPageAnnots(storage->getPageReference(page)->getValue())->get(index);
    }
};

// Holds two loops and a link to a page: 5 and 6 name each other, 7 names itself, and 7 also names
// object 4, the second page. Copying has to end in spite of the loops and keep each link within
// its own copy.
const CEDLString noteWithPopup = "5 0 obj << /Subtype /Text /Rect [0 0 9 9] /Popup 6 0 R /Own 7 0 R >> endobj "
                                 "6 0 obj << /Subtype /Popup /Rect [0 0 9 9] /Parent 5 0 R >> endobj "
                                 "7 0 obj << /Self 7 0 R /Page 4 0 R >> endobj ";

} // namespace

// Both documents use the numbers 5 to 7 for different objects. Those of the document being packed
// stay where they are, even though a foreign page comes first, and the foreign ones have to move.
TEST_F(Packer, theDocumentsOwnObjectsKeepTheirNumbersAndOthersGetNewOnes) {
    const Source own = read("/Loop 8 0 R /Metadata 9 0 R", "/Annots [5 0 R 6 0 R]",
                            noteWithPopup + "8 0 obj [8 0 R 1 0 R] endobj 9 0 obj << >> stream(x) endobj");
    // The foreign text has no object 8, but the other document does. If /B were copied with its
    // number, it would suddenly lead to that document's /Loop array, so the entry has to go.
    const Source foreign = read("", "/Annots [5 0 R 6 0 R] /B [8 0 R]", noteWithPopup);
    pack(own, {foreign.pages[0], own.pages[0], own.pages[0], foreign.pages[1]});
    EXPECT_EQ(at(storage->getPageReference(1), {"B"}), "-");
    // An entry the packer has no special knowledge of, such as /Loop, survives, while the source's
    // /Metadata stream isn't carried over.
    EXPECT_EQ(inCatalog({}), "<</Loop 8 0 R /Pages 2 0 R>>");
    EXPECT_EQ(at(object(8)), "[8 0 R 1 0 R]");
    // The array names itself and the catalogue, yet its text stays the same, so it must not count
    // as changed.
    EXPECT_FALSE(isChanged(8));
    EXPECT_EQ(at(object(3), {"Annots"}), "[5 0 R 6 0 R]");

    // Each copy of the page has a note and a popup of its own.
    std::set<CEDLString> references;
    // The foreign page and the two copies of the document's own page are output pages 1 to 3; the
    // fourth has no annotations.
    for (int32_t page = 1; page <= 3; ++page) {
        const auto note = annotation(page, 0), popup = annotation(page, 1);
        references.insert({show(note), show(popup), show(storage->getPageReference(page))});
        EXPECT_EQ(show(find(note, {"Popup"})), show(popup));
        EXPECT_EQ(show(find(popup, {"Parent"})), show(note));
        // The source gives the popup no /P. The packer adds it, and it has to name the copy's
        // page, not the first page made from the same source.
        EXPECT_EQ(show(find(popup, {"P"})), show(storage->getPageReference(page)));
    }
    // Three pages, each with a note, a popup and a page object, make 3 * 3 = 9 references if
    // nothing is shared between the copies.
    EXPECT_EQ(references.size(), 9u);
    // The path runs from the note to the copy of object 7, through /Self back to that copy, and on
    // to the foreign object 4. That page is added last, as output page 4, so a reference packed
    // early must still find a page that comes later.
    EXPECT_EQ(show(find(annotation(1, 0), {"Own", "Self", "Page"})), show(storage->getPageReference(4)));
    // A copied foreign object is new to this storage, so it has to be listed among the changed
    // ones.
    EXPECT_TRUE(
        storage->getChangedObjects().contains(dynamicCast<IPDFReference>(find(annotation(1, 0), {"Own"}))->getValue()));
}

// The note has no /Popup here, so the link exists in one direction only and has to survive from
// the popup's side.
TEST_F(Packer, aPopupMayNameItsNoteAlone) {
    const Source source = read("", "/Annots [5 0 R 6 0 R]",
                               "5 0 obj << /Subtype /Text /Rect [0 0 9 9] >> endobj "
                               "6 0 obj << /Subtype /Popup /Rect [0 0 9 9] /Parent 5 0 R >> endobj ");
    pack(source, {source.pages[0]});
    EXPECT_EQ(show(find(annotation(1, 1), {"Parent"})), "5 0 R");
}

// The foreign object 8 hangs from both the foreign catalogue and the foreign page. Only the page
// is packed, so its object must be found although the catalogue that shares it is not written.
TEST_F(Packer, pagesOfOtherDocumentsKeepWhatTheyShareWithTheirCatalogues) {
    const Source own = read(""), foreign = read("/Own 8 0 R", "/Own 8 0 R", "8 0 obj << /A (b) >> endobj ");
    pack(own, {own.pages[0], foreign.pages[0]});
    EXPECT_EQ(at(storage->getPageReference(2), {"Own", "A"}), "(b)");
}

TEST_F(Packer, aReferenceToNothingDoesNotFindANewObject) {
    // New numbers start at 50, which is just the number that /Lost names in vain. Were it handed
    // out, the dead reference would come to life. The destination is there to make the packer
    // create an object, which has to become 51.
    pack(read("/Lost 50 0 R /Names << /Dests << /Names [(a) [3 0 R /Fit]] >> >>"), {});
    EXPECT_EQ(inCatalog({"Lost"}), "-");
    EXPECT_EQ(at(object(51), {"Names"}), "[(a) null]"); // 50 stays empty, and the page is left out
}

// The names of the other document would mean nothing here, or another place.
TEST_F(Packer, namedLinksOfOtherDocumentsPagesLeadWhereTheyDid) {
    // The name /n and the string (n) belong to separate tables and lead to different pages, 3 and
    // 4, so mixing them up shows. The fit tells which document a destination came from. Action 9
    // is used twice by one link and its chain leads back to itself, so following /Next has to end.
    const auto readLinks = [&](const CEDLString& fit) {
        return read("/Dests << /n [3 0 R /" + fit + "] >> /Names << /Dests << /Names [(n) [4 0 R /" + fit + "]] >> >>",
                    "/Annots [5 0 R 6 0 R 7 0 R 8 0 R] /AA << /O << /S /GoTo /D (n) >> >>",
                    "5 0 obj << /Subtype /Link /Rect [0 0 9 9] /Dest /n >> endobj "
                    "6 0 obj << /Subtype /Link /Rect [0 0 9 9] /A << /S /GoTo /D (n) >> >> endobj "
                    "7 0 obj << /Subtype /Link /Rect [0 0 9 9] /Dest (unknown) >> endobj "
                    "8 0 obj << /Subtype /Link /Rect [0 0 9 9] /A 9 0 R /AA << /E 9 0 R >> >> endobj "
                    "9 0 obj << /S /Named /Next [<< /S /GoTo /D /n /Next 9 0 R >>] >> endobj");
    };
    const Source own = readLinks("Fit"), foreign = readLinks("FitB");
    // Foreign object 3 becomes output page 2 and foreign object 4 becomes output page 3, which the
    // expected destinations below rely on.
    pack(own, {own.pages[0], foreign.pages[0], foreign.pages[1], own.pages[1]});
    // Links of the document's own pages keep their names, because the packed catalogue still
    // defines them.
    EXPECT_EQ(at(annotation(1, 0), {"Dest"}), "/n");
    EXPECT_EQ(at(annotation(1, 1), {"A", "D"}), "(n)");
    EXPECT_EQ(at(annotation(2, 0), {"Dest"}), "[" + show(storage->getPageReference(2)) + " /FitB]");
    EXPECT_EQ(at(annotation(2, 1), {"A", "D"}), "[" + show(storage->getPageReference(3)) + " /FitB]");
    // A name that its document doesn't define has no destination to be replaced with, so it stays.
    EXPECT_EQ(at(annotation(2, 2), {"Dest"}), "(unknown)");
    EXPECT_EQ(at(storage->getPageReference(2), {"AA", "O", "D"}), "[" + show(storage->getPageReference(3)) + " /FitB]");
    // The second action of the loop has to be converted as well: its /D /n means foreign object 3,
    // hence output page 2.
    const auto chain = dynamicCast<IPDFArray>(find(annotation(2, 3), {"A", "Next"}));
    EXPECT_EQ(at(chain->get(0), {"D"}), "[" + show(storage->getPageReference(2)) + " /FitB]");
}

// Two documents have a field of the same name with different values. The document being packed
// keeps the name even though a foreign page comes first. Both copies of the foreign page must get
// the same new name, or one field would fall apart into two.
TEST_F(Packer, copiesOfAFieldThatIsRenamedStayOneField) {
    const auto readField = [&](const CEDLString& value) {
        return read("/AcroForm << /Fields [5 0 R] >>", "/Annots [5 0 R]",
                    "5 0 obj << /Subtype /Widget /Rect [0 0 9 9] /FT /Tx /T (name) /V (" + value + ") >> endobj");
    };
    const Source own = readField("Ann"), foreign = readField("Bob");
    pack(own, {foreign.pages[0], own.pages[0], foreign.pages[0]});
    EXPECT_EQ(show(find(annotation(2, 0), {"T"})), "(name)");
    EXPECT_NE(show(find(annotation(1, 0), {"T"})), "(name)");
    EXPECT_EQ(show(find(annotation(1, 0), {"T"})), show(find(annotation(3, 0), {"T"})));
}

// The page has no source, so its objects are made from the metadata alone. The media box is in
// points and as x, y, width and height; the crop box and link areas are in 96ths of an inch from
// its top left corner. All are divided by the user unit of 2.
TEST_F(Packer, aPageFromNowhereGetsItsBoxesLabelAndLinks) {
    const auto page = CPageLevelMetadata::create(root);
    page->boxes.mediaBox = {20, 0, 600, 800};
    page->boxes.cropBox = {0, 0, 96, 96};
    page->boxes.userUnit = 2;
    page->boxes.rotate = 90;
    page->pageLabel = IPageLabel::create();
    page->pageLabel->setStyle(ePageLabelLowerRoman);
    page->domIds = {7, 8}; // No element has the second.
    using Link = ILinkScannerTransform::CLinkInfo;
    const Rect area{0, 0, 96, 96};
    // Five links go in and three come out. The second leads to a page that this document of one
    // page doesn't have, and the third has an empty address, so both are dropped. The map at the
    // end places element 7 on the first page at (96, 192).
    packer.setLinkInfo({{{Link::eInternal, area, 7, 0, "", false},
                         {Link::ePage, area, 0, 2, "", false},
                         {Link::eExternal, area, 0, 0, "", false},
                         {Link::eExternal, area, 0, 0, "http://a", true},
                         {Link::eInternal, area, 8, 0, "", false}}},
                       {{7, {0, {96, 192, 5, 5}}}});
    pack({CDocumentLevelMetadata::create(root), {}}, {page});
    // The media box gives 20 / 2 = 10, (20 + 600) / 2 = 310 and 800 / 2 = 400. For the crop box 96
    // units are 72 points, or 36 after the division: it runs from 10 to 46 and from 400 down to
    // 364.
    EXPECT_EQ(
        at(object(1)),
        "<</Annots [2 0 R 3 0 R 4 0 R] /CropBox [10 364 46 400] /MediaBox [10 0 310 400] /Rotate 90 /UserUnit 2>>");
    // The target at (96, 192) becomes 10 + 36 = 46 across and 400 - 72 = 328 up, with the vertical
    // axis turned over.
    EXPECT_EQ(
        at(object(2)),
        "<</C [] /Dest [1 0 R /XYZ 46 328 null] /F 4 /P 1 0 R /Rect [10 364 46 400] /Subtype /Link /Type /Annot>>");
    EXPECT_EQ(at(object(3), {"A"}), "<</IsMap true /S /URI /Type /Action /URI (http://a)>>");
    // Element 8 belongs to the page but has no known place on it, so the link shows the whole
    // page.
    EXPECT_EQ(at(object(4), {"Dest"}), "[1 0 R /Fit]");
    EXPECT_NE(inCatalog({"PageLabels"}).find("/S /r"), CEDLString::npos);

    const shared_ptr<IDOMFixedPage> standIn = packer.getDOMPage(0);
    EXPECT_DOUBLE_EQ(standIn->getWidth(), 800);
    shared_ptr<IDOMAnnotation> link;
    ASSERT_TRUE(standIn->getAnnotationManager()->getAnnotations()->getNext(&link));
    EXPECT_EQ(link->getRect(), area);
    EXPECT_EQ(dynamicCast<IDOMPageRectTarget>(dynamicCast<IDOMAnnotationLink>(link)->getTarget())->getTop(), 192);
}

// Without a label of their own, foreign pages would carry on the Roman numerals. A decimal range
// has to start at index 2, the third page, and counts from 3 so that its labels match the position
// in the output.
TEST_F(Packer, labelsEndWithThePagesOfTheirFile) {
    const Source own = read(""), foreign = read("");
    own.pages[0]->pageLabel = IPageLabel::create();
    own.pages[0]->pageLabel->setStyle(ePageLabelLowerRoman);
    pack(own, {own.pages[0], own.pages[1], foreign.pages[0], foreign.pages[1]});
    EXPECT_EQ(inCatalog({"PageLabels"}), "<</Nums [0 <</S /r>> 2 <</S /D /St 3>>]>>");
}

// The list gives inner links before the one around them: c follows d with a count of 1, and b
// follows d, c and e with a count of 3. The order has to turn round to b, c, d, e, since later
// annotations lie on top. Links beside them, a and f, keep their places.
TEST_F(Packer, linksLieAboveThoseAroundThem) {
    using Link = ILinkScannerTransform::CLinkInfo;
    const auto link = [](const char* uri, size_t linksInside) {
        return Link{Link::eExternal, {0, 0, 9, 9}, 0, 0, uri, false, linksInside};
    };
    packer.setLinkInfo(
        {{link("x:a", 0), link("x:d", 0), link("x:c", 1), link("x:e", 0), link("x:b", 3), link("x:f", 0)}}, {});
    pack({CDocumentLevelMetadata::create(root), {}}, {CPageLevelMetadata::create(root)});
    CEDLString order;
    // The page is object 1, so its six links are objects 2 to 7 in the order of writing.
    for (int number = 2; number < 8; ++number)
        order += at(object(number), {"A", "URI"});
    EXPECT_EQ(order, "(x:a)(x:b)(x:c)(x:d)(x:e)(x:f)");
}

TEST_F(Packer, bookmarksBelowASkippedLevelMoveUp) {
    const Source source = read("/Outlines << /First << /Title (one) /Next << /Title (gap) /First << /Title (two) >> "
                               "/Next << /Title (three) >> >> >> >>");
    // Child 1 is the bookmark "gap". Its node stays in the tree with its child but without a
    // value, so "two" has to move up between "one" and "three".
    source.document->outline->getTree()->getRoot()->getChild(1)->setValue(nullptr);
    pack(source, {source.pages[0]});
    EXPECT_EQ(inCatalog({"Outlines", "Count"}), "3");
    EXPECT_EQ(inCatalog({"Outlines", "First", "Next", "Title"}), "(two)");
    EXPECT_EQ(inCatalog({"Outlines", "Last", "Title"}), "(three)");
}

// Only object 4 is packed, so whatever leads to object 3 has to lose its destination without
// vanishing itself, apart from the opening action. The name /a stays with null, and the bookmark
// that used it keeps its title and children.
TEST_F(Packer, whatLeadsToADroppedPageLosesItsDestination) {
    const Source source =
        read("/OpenAction << /S /GoTo /D [3 0 R /Fit] >> /Dests << /a [3 0 R /Fit] /b << /D [4 0 R /FitH 5] /X 1 >> >> "
             "/Outlines << /First << /Title (shut) /Count -2 /Dest /a /First << /Title (in) /Dest /b /C [1 0 0] "
             "/Next << /Title (on) >> >> /Next << /Title (web) /A << /S /URI /URI (a:) >> >> >> >>");
    pack(source, {source.pages[1]});
    EXPECT_EQ(inCatalog({"OpenAction"}), "-");
    EXPECT_EQ(inCatalog({"Dests", "a"}), "null");
    EXPECT_EQ(inCatalog({"Dests", "b"}), "<</D [4 0 R /FitH 5] /X 1>>");
    // The count covers visible entries only: "shut" is closed, so its two children don't add to
    // the two at the top. Numbers go level by level, 51 and 52 for the top, then 53 and 54 below
    // "shut".
    EXPECT_EQ(inCatalog({"Outlines"}), "<</Count 2 /First 51 0 R /Last 52 0 R /Type /Outlines>>");
    EXPECT_EQ(at(object(51)),
              "<</Count -2 /F 0 /First 53 0 R /Last 54 0 R /Next 52 0 R /Parent 50 0 R /Title (shut)>>");
    EXPECT_EQ(at(object(52)),
              "<</A <</S /URI /Type /Action /URI (a:)>> /F 0 /Parent 50 0 R /Prev 51 0 R /Title (web)>>");
    // The bookmark named /b in the source, but the output holds the destination itself.
    EXPECT_EQ(at(object(53)), "<</C [1 0 0] /Dest [4 0 R /FitH 5] /F 0 /Next 54 0 R /Parent 51 0 R /Title (in)>>");
}

TEST_F(Packer, manyNamesMakeATreeOfSeveralLevels) {
    // With 64 entries to a node, 4160 names fill 65 leaves. That is one more than a single node
    // takes, so a level with 2 nodes is needed below the root.
    constexpr int count = 64 * 65;
    // The name 7 comes twice. The later one must win: this first one leads to the dropped page,
    // and the lookup below expects /FitV 7.
    CEDLString pairs = "(7) [3 0 R /Fit] ";
    for (int i = 0; i < count; ++i)
        pairs += "(" + std::to_string(i) + ") [4 0 R /FitV " + std::to_string(i) + "] ";
    const Source source = read("/Names << /Dests << /Names [" + pairs + "] >> >>");
    ASSERT_EQ(source.document->namedDestinations.size(), size_t(count));
    // Names are sorted as text, not as numbers, so 0 and 1 are followed by 10.
    EXPECT_EQ(source.document->namedDestinations[2]->getName(), "10");
    pack(source, {source.pages[1]});
    const auto tree = storage->getNameTree("Dests");
    EXPECT_EQ(storage->get<IPDFArray>(*tree, "Kids")->getLength(), 2u);
    for (int i = 0; i < count; ++i)
        ASSERT_EQ(show(storage->lookupNameTree(std::to_string(i), tree)), "[4 0 R /FitV " + std::to_string(i) + "]");
}

// Field a (5) holds field b (6) with the widget 7, and 8, which is a field and its widget in one
// object. The layer 9 is named by the list of groups, the /OFF array and a widget, and must remain
// a single group.
TEST_F(Packer, fieldsWidgetsAndLayersStayLinked) {
    const Source source =
        read("/AcroForm << /Fields [5 0 R] >> /OCProperties << /OCGs [9 0 R] /D << /OFF [9 0 R] >> >>",
             "/Annots [7 0 R 8 0 R]",
             "5 0 obj << /T (a) /Kids [6 0 R 8 0 R] >> endobj 6 0 obj << /T (b) /FT /Tx /Parent 5 0 R /Kids [7 0 R] >> "
             "endobj "
             "7 0 obj << /Subtype /Widget /Rect [0 0 9 9] /Parent 6 0 R /OC 9 0 R >> endobj "
             "8 0 obj << /Subtype /Widget /Rect [0 0 9 9] /Parent 5 0 R /T (c) /FT /Tx >> endobj "
             "9 0 obj << /Type /OCG /Name (layer) >> endobj");
    // This is field b. Its new value belongs in object 6, not in the widget, so 6 has to count as
    // changed.
    source.document->form->getFields()[0]->getFields()[0]->setValue({"set"});
    const shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), {0, 0, 1, 1});
    source.pages[0]->annotations[0]->addAppearance(IAnnotationAppearance::create(factory, form));
    pack(source, {source.pages[0]});
    EXPECT_EQ(at(object(7), {"Parent", "V"}), "(set)");
    EXPECT_TRUE(isChanged(6));
    EXPECT_EQ(at(object(8), {"Parent", "Kids"}), "[6 0 R 8 0 R]");
    EXPECT_EQ(at(object(7), {"OC", "Name"}), "(layer)");
    EXPECT_EQ(inCatalog({"OCProperties", "D", "OFF"}), "[9 0 R]");
    EXPECT_EQ(storage->optionalContentGroups.size(), 1u);
    ASSERT_EQ(storage->getNewForms().size(), 1u);
    // The form of the new appearance is only listed in the storage with its reference, and the
    // widget has to name that same reference.
    EXPECT_EQ(show(find(object(7), {"AP", "N"})), show(IPDFReference::create(storage->getNewForms()[0].reference)));
}

// The widget 10 is on a page that isn't written, and the fields 12 and 13 lie below each other. The form's field 11 has
// never listed its widget 15, and loses 9.
TEST_F(Packer, widgetsKeepFieldsThatNoFormLists) {
    // Fields 5 and 6 are reached through their widgets alone, because /Fields lists just 11.
    const Source source =
        read("/AcroForm << /Fields [11 0 R] >>", "/Annots [7 0 R 8 0 R 9 0 R 14 0 R 15 0 R]",
             "5 0 obj << /T (a) /DA (x) /Kids [6 0 R 10 0 R] >> endobj "
             "6 0 obj << /T (b) /FT /Tx /V (v) /Parent 5 0 R /Kids [7 0 R 8 0 R] >> endobj "
             "7 0 obj << /Subtype /Widget /Rect [0 0 9 9] /Parent 6 0 R >> endobj "
             "8 0 obj << /Subtype /Widget /Rect [0 0 9 9] /Parent 6 0 R >> endobj "
             "9 0 obj << /Subtype /Widget /Rect [0 0 9 9] /Parent 11 0 R >> endobj "
             "10 0 obj << /Subtype /Widget /Rect [0 0 9 9] /Parent 5 0 R >> endobj "
             "11 0 obj << /T (listed) /Kids [9 0 R] >> endobj "
             "12 0 obj << /T (c) /Parent 13 0 R >> endobj 13 0 obj << /T (d) /Parent 12 0 R >> endobj "
             "14 0 obj << /Subtype /Widget /Rect [0 0 9 9] /Parent 12 0 R >> endobj "
             "15 0 obj << /Subtype /Widget /Rect [0 0 9 9] /Parent 11 0 R >> endobj");
    const shared_ptr<IFormField> listed = source.document->form->getFields()[0];
    listed->removeWidget(listed->getWidgets()[0]);
    pack(source, {source.pages[0]});
    EXPECT_EQ(at(object(7), {"Parent"}), at(object(8), {"Parent"}));
    EXPECT_EQ(at(object(6)), "<</FT /Tx /Kids [7 0 R 8 0 R] /Parent 5 0 R /T (b) /V (v)>>");
    // Widget 10 isn't written, so field 5 must drop it from its /Kids, or the array would name an
    // empty object.
    EXPECT_EQ(at(object(5)), "<</DA (x) /Kids [6 0 R] /T (a)>>");
    EXPECT_EQ(at(object(9), {"Parent"}), "-");
    // Widget 15 names 11 as its parent, so 11 gains it in /Kids, in place of the removed 9.
    EXPECT_EQ(at(object(15), {"Parent"}), "<</Kids [15 0 R] /T (listed)>>");
    // The loop is cut at 13: it loses its /Parent and becomes the top, with 12 as its child and
    // the widget 14 below that.
    EXPECT_EQ(at(object(14), {"Parent", "Parent"}), "<</Kids [12 0 R] /T (d)>>");
    EXPECT_EQ(at(object(10)), "-");
}

// The layer is missing when the document begins and is back before the page is added, so the
// helper that packs in one go can't be used. The groups have to be read late enough to include it,
// and it keeps its old number 9.
TEST_F(Packer, aLayerThatComesBackWhileWritingIsWritten) {
    const Source source =
        read("/OCProperties << /OCGs [9 0 R] /D << >> >>", "", "9 0 obj << /Type /OCG /Name (layer) >> endobj");
    const shared_ptr<IOptionalContentGroup> layer = source.document->optionalContent->getGroups()[0];
    source.document->optionalContent->removeGroup(layer);
    packer.beginDocument(factory, source.document, information, nullptr, options);
    source.document->optionalContent->addGroup(layer);
    packer.addPage(*source.pages[0], true);
    packer.endDocument();
    storage = packer.getStorage();
    EXPECT_EQ(inCatalog({"OCProperties", "OCGs"}), "[9 0 R]");
    EXPECT_EQ(at(object(9), {"Name"}), "(layer)");
}

// The first note holds the object that both name, and no longer names it itself.
TEST_F(Packer, anObjectIsTakenFromWhicheverStoreHasIt) {
    const Source source = read("", "/Annots [5 0 R 6 0 R] /Resources << /Font 7 0 R >>",
                               "5 0 obj << /Subtype /Text /Rect [0 0 9 9] /X 7 0 R >> endobj "
                               "6 0 obj << /Subtype /Text /Rect [0 0 9 9] /X 7 0 R >> endobj 7 0 obj [(kept)] endobj");
    // Otherwise the first note would pack the object through its own entry, and the second would
    // merely find it done.
    dynamicCast<IPDFDictionary>(source.pages[0]->annotations[0]->getObjectStore()->getRoot())->remove("X");
    pack(source, {source.pages[0]});
    EXPECT_EQ(at(object(6), {"X"}), "[(kept)]");
}

// Stores come and go with their pages, so their objects may lie where those of an earlier page lay.
TEST_F(Packer, sharedObjectsAreNotTakenForThoseOfStoresThatAreGone) {
    CObjectPacker objects(storage, 1, 1000, false);
    // The store is local and goes away when the call ends, so the next one may get the same
    // memory. It holds two objects; the first is then replaced by the root, and the second is left
    // for the root, or a later store, to name.
    const auto packStore = [&](uint32_t number, const char* text) {
        const shared_ptr<IPDFObjectStore> store = IPDFObjectStore::create(factory, 1);
        auto& entries = static_cast<CObjectStore&>(*store);
        for (const uint32_t each : {number, number + 1}) {
            shared_ptr<IPDFReference> reference = object(each);
            entries.addReference(reference);
            store->setObject(parse("<< /V 1 >>"), reference, false);
        }
        entries.setRoot(parse(text), object(number));
        entries.shareObjects();
        objects.packStore(store, true);
    };
    CEDLString names;
    // With 10, the first store packs 11 through its root. The second store's root, 12, doesn't
    // name 13, which stays shared and unwritten. If 13 lay where 11 used to lie and were known by
    // its address, it would be taken for written. Twenty rounds make such reuse likely.
    for (uint32_t number = 10; number < 90; number += 4) {
        packStore(number, ("<< /Own " + std::to_string(number + 1) + " 0 R >>").c_str());
        packStore(number + 2, "<< >>");
        names += std::to_string(number + 3) + " 0 R ";
    }
    // The last root names all the objects left over, 13, 17 and so on, long after their stores
    // were packed.
    packStore(100, ("[" + names + "]").c_str());
    objects.writeDeferredObjects();
    for (uint32_t number = 10; number < 90; number += 4)
        EXPECT_EQ(at(object(number + 3)), "<</V 1>>") << number;
}

TEST_F(Packer, aLongChainOfObjectsIsPackedWhole) {
    // Objects 100 to 99,999 each hold only the next one. A packer that called itself for each link
    // would go 99,900 calls deep.
    constexpr uint32_t last = 100'000;
    CEDLString chain;
    for (uint32_t i = 100; i < last; ++i)
        chain += std::to_string(i) + " 0 obj [" + std::to_string(i + 1) + " 0 R] endobj ";
    pack(read("/Chain 100 0 R", "", chain + std::to_string(last) + " 0 obj [(end)] endobj"), {});
    EXPECT_EQ(at(object(last)), "[(end)]");
}

TEST_F(Packer, informationAndViewerSettingsComeFromTheMetadata) {
    const Source source = read("/MarkInfo << /Marked true >> /ViewerPreferences << /PrintPageRange [0 1] /Old true >>");
    // A UTF-8 mark followed by an é. As text in /Opt it is expected as the single byte e9, both
    // times although the array holds the same object twice, while the bytes of /URI have to stay
    // as they are.
    const auto utf8 = IPDFString::create("\xef\xbb\xbf\xc3\xa9", false, true);
    const auto sourceCatalog = dynamicCast<IPDFDictionary>(source.document->objectStore->getRoot());
    sourceCatalog->put("Opt", IPDFArray::create({utf8, utf8}));
    sourceCatalog->put("URI", utf8);
    information = createInstance<IDOMMetadata>(factory, classid::CDOMMetadata);
    information->setValue(IDOMMetadata::ePDFInformation, "Title", PValue(u"T"));
    information->setValue(IDOMMetadata::ePDFInformation, "Trapped", PValue(u"True"));
    information->setValue(IDOMMetadata::eViewerPreferences, "Duplex", PValue(u"Simplex"));
    information->setValue(IDOMMetadata::ePageView, "PageMode", PValue(u"UseOutlines"));
    pack(source, {});
    EXPECT_EQ(at(storage->trailer.info), "<</Title (T) /Trapped /True>>");
    // /Old and /MarkInfo are gone because the metadata doesn't have them, but the array
    // /PrintPageRange stays.
    EXPECT_EQ(inCatalog({}), "<</Opt [(\xe9) (\xe9)] /PageMode /UseOutlines /Pages 2 0 R /URI (\xef\xbb\xbf\xc3\xa9) "
                             "/ViewerPreferences <</Duplex /Simplex /PrintPageRange [0 1]>>>>");
}

TEST_F(Packer, embeddedFilesBecomeAssociatedOnesOnce) {
    // Both kids are the same node, so each file is met twice and must still be added once. File 5
    // is associated already.
    const Source source = read("/AF [5 0 R] /Names << /EmbeddedFiles << /Kids [8 0 R 8 0 R] >> >>", "",
                               "5 0 obj << /F (a) >> endobj 6 0 obj << /F (b) >> endobj 7 0 obj << /F (c) >> endobj "
                               "8 0 obj << /Names [(a) 5 0 R (b) 6 0 R (c) 7 0 R] >> endobj");
    const shared_ptr<IPDFObjectStore> placed = IPDFObjectStore::create(factory, 1);
    shared_ptr<IPDFReference> sixth = object(6);
    static_cast<CObjectStore&>(*placed).addReference(sixth);
    // File 6 counts as placed elsewhere because this store refers to it, so only 7 is added to
    // /AF. The tree of embedded files itself stays unchanged.
    packer.setAssociatedFilesStore(placed);
    pack(source, {});
    EXPECT_EQ(inCatalog({"AF"}), "[5 0 R 7 0 R]");
    EXPECT_EQ(inCatalog({"Names", "EmbeddedFiles"}), "<</Kids [8 0 R 8 0 R]>>");
}
