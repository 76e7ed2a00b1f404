// The logical structure of real files: read, edited, tied to page content and written into stores.
#include "drunvexa/pdfin/pdftest.h"

#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/structure.h"

#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "dom/domtest.h"

using namespace DIZ;
using namespace DrunVexa;
using namespace DrunVexa::pdftest;

namespace {

// Object 7 and object 8 share the attributes of object 10, and 8 takes its MCID from object 11.
// The array in object 9 is indexed by MCID: 0 gives the H1 and 3 the P. Slot 2 names object 13,
// which the section doesn't list as a child. The third square is painted outside marked content,
// so a test can still tag it.
const Objects tagged = with(
    onePage,
    {{1, "<< /Type /Catalog /Pages 2 0 R /MarkInfo << /Marked true >> /StructTreeRoot 5 0 R >>"},
     {3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /StructParents 0 >>"},
     {4, stream("/H1 <</MCID 0>> BDC 0 0 9 9 re f EMC /P <</MCID 3>> BDC 0 20 9 9 re f EMC 0 40 9 9 re f")},
     {5, "<< /Type /StructTreeRoot /K 6 0 R /ParentTree << /Nums [0 9 0 R] >> /ParentTreeNextKey 7 >>"},
     {6, "<< /S /Sect /P 5 0 R /T (Start) /K [7 0 R 8 0 R] >>"},
     {7, "<< /S /H1 /P 6 0 R /Pg 3 0 R /A 10 0 R /K 0 >>"},
     {8, "<< /S /P /P 6 0 R /A 10 0 R /K [<< /Type /MCR /Pg 3 0 R /MCID 11 0 R >> << /Type /OBJR /Obj 12 0 R >>] >>"},
     {9, "[7 0 R null 13 0 R 8 0 R]"},
     {10, "<< /O /Layout /Width 5 >>"},
     {11, "3"},
     {13, "<< /S /Orphan /P 6 0 R >>"}});

// "Sect(H1(0) P(3 obj))"
CEDLString outline(const IStructureElement& element) {
    // Recursion writes each child in its order, with a blank between siblings. An element without
    // children still shows as "Span()", so none vanishes from the text.
    CEDLString text;
    for (const shared_ptr<IStructureElementChild>& child : element.getChildren()) {
        text += text.empty() ? "" : " ";
        if (const auto below = dynamicCast<IStructureElementReferenceChild>(child))
            text += outline(*below->getElement());
        else if (const auto marked = dynamicCast<IStructureMarkedContentReferenceChild>(child))
            text += std::to_string(marked->getMCID());
        else
            text += "obj";
    }
    return element.getStructureType() + "(" + text + ")";
}

// Top elements are joined without a blank, unlike children.
CEDLString outline(const shared_ptr<IStructure>& structure) {
    CEDLString text;
    for (const shared_ptr<IStructureElement>& element : structure->getChildren())
        text += outline(*element);
    return text;
}

// The tests index this list in painting order: 0 is the heading's square, 2 the untagged one.
CEDLVector<shared_ptr<IDOMNode>> squaresOf(const shared_ptr<IDOMFixedPage>& page) {
    CEDLVector<shared_ptr<IDOMNode>> paths;
    page->findNodesOfType(eNodePath, paths, false);
    return paths;
}

class TaggedPDF : public PDFFileTest {
protected:
    // Goes through the stores alone, so whatever the writer leaves out is missing from the
    // structure it returns. The list is emptied first, so that a test's count of it concerns the
    // last write only.
    shared_ptr<IStructure> writeAndRead(const shared_ptr<IStructure>& structure) {
        shared_ptr<IPDFObjectStore> store;
        IStructure::Stores elements;
        referenced.clear();
        structure->writeToObjectStores(store, elements, referenced);
        return IStructure::create(root.get(), store, elements);
    }
    CEDLVector<shared_ptr<IPDFFarReference>> referenced;
};

// Walks from a painted square to its element and back, then from the page's key in the parent tree
// to the same element.
TEST_F(TaggedPDF, contentAndTreeNameEachOther) {
    // A file without a structure tree gives null, not an empty structure.
    EXPECT_FALSE(open(onePage)->getStructure());
    const shared_ptr<IDocument> document = open(tagged);
    const shared_ptr<IStructure> structure = document->getStructure();
    EXPECT_EQ(outline(structure), "Sect(H1(0) P(3 obj))");
    EXPECT_EQ(structure->getChildren()[0]->getTitle(), "Start");

    const shared_ptr<IDOMFixedPage> page = document->getPage(0)->getContent();
    // The parent of the first square is the group made from the marked content around it, and its
    // details name the owning element.
    const auto group = dynamicCast<IDOMGroup>(squaresOf(page)[0]->getParentNode());
    const auto details = dynamicCast<IMarkedContentStructureDetails>(group->getMarkedContentDetails());
    const shared_ptr<IStructureElement> heading = structure->findElement(details->getElementReference());
    EXPECT_TRUE(
        dynamicCast<IStructureMarkedContentReferenceChild>(heading->getChildren()[0])->matches(heading, details));
    EXPECT_EQ(structure->getChildren()[0]->findDescendant(heading->getReference()), heading);
    EXPECT_EQ(IStructureElement::create(root.get(), heading->getObjectStore(), {})->getStructureType(), "H1");
    // Its number may stand in an object of its own.
    const shared_ptr<IPDFObjectStore> store = IPDFObjectStore::create(root.get(), 1);
    // This reference has no /Pg and lives in a store of its own, yet it must match the heading's
    // content by its number.
    const shared_ptr<IPDFDictionary> entries = IPDFDictionary::create(root.get());
    entries->put("Type", IPDFName::create(root.get(), "MCR"));
    entries->put("MCID", store->addObject(IPDFInteger::create(0)));
    const auto child = IStructureMarkedContentReferenceChild::create(root.get(), entries, store);
    EXPECT_TRUE(child->matches(heading, details));

    // Key 0 is the page's /StructParents. Four slots are expected although just two have an owner,
    // since the position in the list is the MCID.
    const IStructure::Elements owners = structure->getParentTreeElements(0);
    ASSERT_EQ(owners.size(), 4u);
    EXPECT_EQ(owners[0], heading);
    EXPECT_FALSE(owners[1] || owners[2]);
    for (const uint32_t mcid : {0, 3}) // they share one object in the file
        EXPECT_TRUE(asDictionary(owners[mcid]->getAttributes())->get("Width"));
}

TEST_F(TaggedPDF, editsSurviveWritingAndLeaveCopiesAlone) {
    const shared_ptr<IDocument> document = open(tagged);
    // The copy is taken before the first edit and compared at the end, so an edit that reaches
    // shared objects would show there.
    const shared_ptr<IStructure> structure = document->getStructure(), copy = structure->clone();
    const shared_ptr<IStructureElement> section = structure->getChildren()[0];
    const shared_ptr<IStructureElement> figure = IStructureElement::create(root.get(), "Figure");
    const shared_ptr<IPage> page = document->getPage(0);
    const shared_ptr<IDOMNode> square = squaresOf(page->editContent())[2];
    const shared_ptr<IDOMNode> parent = square->getParentNode();
    // The figure has no place in the tree yet, so content can't be tied to it.
    EXPECT_EQ(errorOf([&] { structure->tagNode(figure, page, square); }), errBadArguments);
    // The section has two children, so position 3 lies beyond its end.
    EXPECT_EQ(errorOf([&] { section->insertChildElement(structure, figure, 3); }), errIndex);

    section->insertChildElement(structure, figure, 1);
    // An element has one place in the tree; a second is refused.
    EXPECT_EQ(errorOf([&] { structure->appendChild(figure); }), errBadArguments);
    figure->setAlternateDescription("Quadrat \xC3\xA4");
    figure->setTitle("Title");
    figure->setLanguage("de");
    figure->setActualText("A");
    // These attributes belong to the heading, which is removed below. The figure must still have
    // them after writing.
    figure->setAttributes(asDictionary(structure->getParentTreeElements(0)[0]->getAttributes()));
    // The square gets a new group around it, which takes its place in the old parent.
    const shared_ptr<IDOMNode> group = structure->tagNode(figure, page, square);
    EXPECT_EQ(square->getParentNode(), group);
    EXPECT_EQ(parent->getLastChild(), group);

    // A form's content counts its MCIDs apart from the page's.
    const shared_ptr<IDOMForm> form = IDOMForm::create(root.get(), Matrix(), emptyRect);
    form->appendChild(IDOMGroup::create(root.get()));
    // A node that is a group already is marked itself, with no second group around it.
    EXPECT_EQ(structure->tagNode(figure, page, form->getFirstChild()), form->getFirstChild());
    structure->tagNode(figure, page, form);
    EXPECT_TRUE(dynamicCast<IStructureObjectReferenceChild>(figure->getChildren()[2])->refersTo(form));

    // The reference is fetched while the heading is still in the tree, to show that it leads
    // nowhere afterwards.
    const shared_ptr<IStructureElementReference> heading = structure->getParentTreeElements(0)[0]->getReference();
    section->removeChild(structure, 0);
    EXPECT_FALSE(structure->findElement(heading));

    const shared_ptr<IStructure> written = writeAndRead(structure);
    // The page's parent tree entry covers MCIDs 0 to 3, so the square got 4. The form's group
    // started again at 0, and the form itself became "obj".
    EXPECT_EQ(outline(written), "Sect(Figure(4 0 obj) P(3 obj))");
    const shared_ptr<IStructureElement> read = written->findElement(figure->getReference());
    EXPECT_EQ(read->getAlternateDescription(), "Quadrat \xC3\xA4");
    EXPECT_EQ(read->getTitle() + read->getLanguage() + read->getActualText(), "TitledeA");
    EXPECT_TRUE(asDictionary(read->getAttributes())->get("Width"));
    EXPECT_EQ(referenced.size(), 2u);
    EXPECT_EQ(outline(copy), "Sect(H1(0) P(3 obj))");
}

TEST_F(TaggedPDF, theParentTreeGivesNewKeysOnlyForNewEntries) {
    const struct {
        const char* entries;
        // One more than the highest key in the tree, or /ParentTreeNextKey if that is larger: keys
        // 0 and 4 with a next key of 1 give 5. The key 2147483647 is passed over, as nothing can
        // follow it, so 3 leads to 4.
        int32_t firstNewKey;
    } cases[] = {
        {"/ParentTree << /Nums [0 9 0 R] >> /ParentTreeNextKey 7", 7},
        {"/ParentTree << /Kids [<< /Limits [0 4] /Nums [0 9 0 R 4 8 0 R] >>] >> /ParentTreeNextKey 1", 5},
        {"/ParentTree 14 0 R", 1},
        {"/ParentTree << /Nums [3 8 0 R 2147483647 9 0 R] >>", 4},
        {"", 0},
    };
    for (const auto& c : cases) {
        // Object 14 lists itself among its kids and ends in a key without a value; the third case
        // alone refers to it.
        const shared_ptr<IStructure> structure =
            open(with(tagged, {{5, CEDLString("<< /K 6 0 R ") + c.entries + " >>"},
                               {14, "<< /Kids [14 0 R << /Nums [0 9 0 R (odd)] >>] >>"}}))
                ->getStructure();
        const auto section = structure->getChildren()[0]->getReference();
        const int32_t key = structure->addPageParentTreeEntry({nullptr, section}, 0);
        EXPECT_EQ(key, c.firstNewKey) << c.entries;
        // The key offered holds a page's list, so a single element needs the next one.
        EXPECT_EQ(structure->addObjectParentTreeEntry(section, key), key + 1);

        const shared_ptr<IStructure> written = writeAndRead(structure);
        // An equal entry under the offered key is reused, even after writing; a different list
        // gets a fresh key, here key + 2.
        EXPECT_EQ(written->addPageParentTreeEntry({nullptr, section}, key), key) << c.entries;
        EXPECT_EQ(written->addObjectParentTreeEntry(section, key + 1), key + 1);
        EXPECT_EQ(written->addPageParentTreeEntry({section}, key), key + 2);
    }
}

TEST_F(TaggedPDF, damageCostsTheDamagedChildAlone) {
    const struct {
        // Dropped are links back to an ancestor or to the element itself, repeats, and objects
        // that are no structure child. A marked content reference with an unreadable number stays,
        // as -1.
        Objects changes;
        const char* outline;
    } cases[] = {
        {{{7, "<< /S /H1 /K [6 0 R 7 0 R 5 0 R 0] >>"}}, "Sect(H1(0) P(3 obj))"},
        {{{6, "<< /S /Sect /K [7 0 R (text) 7 0 R 4 0 R 99 0 R /Name [7 0 R] << /Type /Odd >> 8 0 R] >>"}},
         "Sect(H1(0) P(3 obj))"},
        {{{7, "<< /S /H1 /K 14 0 R >>"}, {14, "[0 << /S /Span /K 14 0 R >>]"}}, "Sect(H1(0 Span()) P(3 obj))"},
        {{{7, "<< /S /H1 /K [<< /MCID 0 >> << /Type /MCR /MCID (x) >>] >>"}}, "Sect(H1(0 -1) P(3 obj))"},
        {{{5, "<< /K [4 (text) 8 0 R] /ParentTree 5 0 R >>"}}, "P(3 obj)"},
    };
    // Read, written and read again, so the writer must cope with the damage too.
    for (const auto& c : cases)
        EXPECT_EQ(outline(writeAndRead(open(with(tagged, c.changes))->getStructure())), c.outline);
}

TEST_F(TaggedPDF, aBottomlessTreeIsCutOff) {
    Objects objects = tagged;
    objects[7] = "<< /S /H1 /K 20 0 R >>";
    // Every element names the next one twice. Following both would double the work at each level,
    // and the chain is 100,000 levels deep.
    for (int number = 20; number < 100'020; ++number) {
        const CEDLString next = std::to_string(number + 1) + " 0 R ";
        objects[number] = "<< /S /D /K [" + next + next + "] >>";
    }
    const CEDLString text = outline(writeAndRead(open(objects)->getStructure()->clone()));
    // The cut falls inside the heading; its sibling P must come through whole.
    EXPECT_TRUE(text.ends_with(")) P(3 obj))"));
    EXPECT_GT(std::ranges::count(text, 'D'), 512) << "the elements of a web page may nest so deep";
}

} // namespace
