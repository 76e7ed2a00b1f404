// The transforms that collect what an output has to know about the pages.
#include "transforms/transformtest.h"

#include "transforms/scanners/linkscanner.h"
#include "transforms/scanners/markedcontentscanner.h"

#include "controller/values/pvalue.h"
#include "dom/domclassid.h"
#include "dom/nodes/domcanvas.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/domsearch.h"
#include "dom/documents/domtarget.h"
#include "drunvexa/annotation.h"
#include "drunvexa/structure.h"

using namespace DIZ;
using namespace DrunVexa;

namespace {

// Turns results into strings and numbers, so a failed comparison shows both sides in full.
class Scanners : public TransformTest {
protected:
    static std::vector<double> numbers(const Rect& rect) { return {rect.x, rect.y, rect.width, rect.height}; }

    // A heading and a paragraph whose content comes in the other order, an artifact, and a link that the heading owns.
    shared_ptr<IDocument> openTaggedPDF() {
        // The objects given last are numbered from 10: the tree's root, the heading, the paragraph
        // and the link. Key 0 of the parent tree holds an array indexed by MCID, so MCID 0 belongs
        // to object 12, the paragraph, and MCID 1 to object 11, the heading. Key 1 holds a single
        // element, the owner of the link.
        return openPDF({"/P <</MCID 0>> BDC 0 0 9 9 re f EMC /Artifact BMC 9 9 9 9 re f EMC "
                        "/H1 <</MCID 1>> BDC 20 20 9 9 re f EMC"},
                       "",
                       {"<</Type/StructTreeRoot/K[11 0 R 12 0 R]/ParentTreeNextKey 2"
                        "/ParentTree<</Nums[0[12 0 R 11 0 R]1 11 0 R]>>>>",
                        "<</S/H1/P 10 0 R/K[1<</Type/OBJR/Obj 13 0 R>>]>>", "<</S/P/P 10 0 R/K 0>>",
                        "<</Subtype/Link/Rect[0 0 9 9]/StructParent 1>>"},
                       "/StructParents 0/Annots[13 0 R]", "/StructTreeRoot 10 0 R");
    }
    // The types of the elements that the parent tree has for the page's content; "-" for a gap.
    static std::string listOwners(IStructure& structure, IPage& page) {
        // A page without the key has no entry to look up, which is told apart from an entry that
        // is empty.
        PValue key;
        if (!page.getContent()->getProperty("StructParents", key))
            return "none";
        std::string types;
        for (const shared_ptr<IStructureElement>& element : structure.getParentTreeElements(key.getInt()))
            types += (element ? element->getStructureType() : "-") + " ";
        return types;
    }
    static int countMarks(IPage& page) {
        int count = 0;
        // The predicate returns false for each node, so the search doesn't end early and the
        // lambda sees them all. Artifacts count too.
        containsNode(*page.getContent(), [&](IDOMNode& node) {
            const auto* group = dynamic_cast<IDOMGroup*>(&node);
            count += group && group->getMarkedContentDetails();
            return false;
        });
        return count;
    }
};

} // namespace

// One form is shown three times: as it is, in a group that doubles and shifts it, and in a canvas
// that is a link itself. That makes four links, three from the form and one from the canvas.
TEST_F(Scanners, linksAreFoundWhereverTheirFormIsShown) {
    const auto target = createInstance<IDOMExternalTarget>(factory, classid::CDOMExternalTarget);
    target->setURI("http://example.org/");
    const shared_ptr<IDOMPathNode> link = rectangle({1, 2, 3, 4}, solid(0, 0, 0));
    link->setTarget(target);
    const shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), {0, 0, 50, 50});
    form->appendChild(link);

    const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 100, 100);
    const shared_ptr<IDOMGroup> doubled = IDOMGroup::create(factory, {2, 0, 0, 2, 10, 0});
    const shared_ptr<IDOMPathNode> named = rectangle({5, 5, 1, 1}, solid(0, 0, 0));
    named->setUserData(77);
    page->appendChild(IDOMFormInstance::create(factory, form));
    doubled->appendChild(IDOMFormInstance::create(factory, form));
    doubled->appendChild(named);
    page->appendChild(doubled);
    const auto canvas = createInstance<IDOMCanvas>(factory, classid::CDOMCanvas);
    canvas->setTarget(target);
    canvas->appendChild(IDOMFormInstance::create(factory, form));
    page->appendChild(canvas);

    const auto scanner = ILinkScannerTransform::create(root);
    // The skipped page takes index 0 and gets an empty list, so the page below has index 1.
    scanner->skipPage();
    bool changed = false;
    scanner->transform(page, changed);
    EXPECT_FALSE(changed);
    const ILinkScannerTransform::Links links = scanner->getLinks();
    ASSERT_EQ(links.size(), 2u);
    EXPECT_TRUE(links[0].empty());
    ASSERT_EQ(links[1].size(), 4u);
    // The canvas comes after the link it contains, so it is the last of the four and counts one
    // link inside.
    EXPECT_EQ(links[1][3].linksInside, 1u);
    EXPECT_EQ(links[1][0].uri, "http://example.org/");
    EXPECT_EQ(numbers(links[1][0].bounds), numbers({1, 2, 3, 4}));
    // The group maps x to 2x + 10 and y to 2y, so {1, 2, 3, 4} becomes {12, 4, 6, 8}.
    EXPECT_EQ(numbers(links[1][1].bounds), numbers({12, 4, 6, 8}));
    const ILinkScannerTransform::CTargetInfo place = scanner->getTargets().at(77);
    EXPECT_EQ(place.pageIndex, 1);
    EXPECT_EQ(numbers(place.bounds), numbers({20, 10, 2, 2}));
}

TEST_F(Scanners, markedContentKeepsItsOwners) {
    const shared_ptr<IDocument> document = openTaggedPDF();
    const shared_ptr<IPage> page = document->getPage(0);
    const shared_ptr<IStructure> structure = document->getStructure();
    IMarkedContentScanner::create(root, structure)->transformPage(page);
    // The order is that of the MCIDs, not that of the tree, where the heading comes first.
    EXPECT_EQ(listOwners(*structure, *page), "P H1 ");
    EXPECT_EQ(countMarks(*page), 3);
    EXPECT_EQ(page->getAnnotations().at(0)->getStructParent(), 1);
}

TEST_F(Scanners, whatTheTreeDoesNotKnowLosesItsPlace) {
    const shared_ptr<IDocument> document = openTaggedPDF();
    const shared_ptr<IPage> page = document->getPage(0);
    const shared_ptr<IStructure> structure = document->getStructure();
    // The content is read while the tree still has the heading, so the scanner meets a mark whose
    // owner is gone.
    page->getContent();
    structure->removeChild(0);
    IMarkedContentScanner::create(root, structure)->transformPage(page);
    EXPECT_EQ(listOwners(*structure, *page), "P ");
    EXPECT_EQ(countMarks(*page), 2);
    // The link belonged to the removed heading; a negative number stands for no entry.
    EXPECT_LT(page->getAnnotations().at(0)->getStructParent(), 0);

    // Without a structure the paragraph loses its mark as well, and just the artifact, which needs
    // no owner, remains.
    IMarkedContentScanner::create(root, nullptr)->transformPage(page);
    EXPECT_EQ(listOwners(*structure, *page), "none");
    EXPECT_EQ(countMarks(*page), 1);
}
