// Marks, tags and forms: what the device keeps of a page besides its look.
#include "drun/domdv/domdvtest.h"

#include "controller/losses.h"
#include "controller/values/pvalue.h"
#include "dom/nodes/contentdetails.h"

using namespace DIZ;
using namespace DrunVexa;

namespace {

// Gives the tests a short way to draw marks and to read back what became of them. drawTagged
// builds a file from a content string, contentOf steps past the clip of the media box, and outline
// writes the tree below as one string, so that a whole nesting can be expected in a single line.
class MarkedContent : public CDOMDeviceTest {
protected:
    // Within the clip of the media box.
    static const IDOMNode& contentOf(const IDOMFixedPage& page) { return *page.firstChild()->firstChild(); }

    // Paths are their left edges, owned marks have their element's object number: "P#20{clip{1} 2}".
    static std::string outline(const IDOMNode& parent) {
        std::string text;
        for (const IDOMNode* node = parent.firstChild(); node; node = node->nextSibling()) {
            text += node == parent.firstChild() ? "" : " ";
            // The form's own children are written, since the instance only refers to them. A form
            // that two instances share therefore appears in full at both places.
            if (const auto* instance = dynamic_cast<const IDOMFormInstance*>(node))
                text += "form" + ownerOf(instance->getForm()->getStructureElementReference()) + "{" +
                        outline(*instance->getForm()) + "}";
            else if (const auto* group = dynamic_cast<const IDOMGroup*>(node))
                text += nameOf(*group) + "{" + outline(*group) + "}";
            else
                text += node->getNodeType() == eNodeGlyphs ? "text" : number(node->getBounds(true, false).x);
        }
        return text;
    }
    static std::string ownerOf(const shared_ptr<IStructureElementReference>& element) {
        return element ? "#" + std::to_string(element->getIdentity().reference.objectNumber) : "";
    }
    static std::string nameOf(const IDOMGroup& group) {
        const shared_ptr<IMarkedContentDetails> details = group.getMarkedContentDetails();
        if (!details)
            return group.getOptionalContentDetails() ? "layer" : group.getClip() ? "clip" : "group";
        std::string name = details->getTag() + (details->isPoint() ? "." : "");
        if (const auto owned = dynamicCast<IMarkedContentStructureDetails>(details))
            name += ownerOf(owned->getElementReference());
        if (const auto artifact = dynamicCast<IMarkedContentArtifactDetails>(details))
            name += ":" + artifact->getArtifactType();
        return name;
    }

    // In the content, a digit after @ is a square at that place, and "clip" a clip. `form` is XObject /X.
    shared_ptr<IDOMFixedPage> drawTagged(const std::string& content, const std::string& formEntries = {},
                                         const std::string& form = {}) {
        // The strings become objects from 5 on: /X is 6, /Foot 7, /L 8, /I 9, the parent tree 10
        // with its leaf 11, and the figure 12. In the tree, key 0 belongs to the page and gives
        // MCID 0 and 2 to the elements 20 and 22, and MCID 1 to none. Key 1 gives MCID 0 of a form
        // to element 30, and key 2 is for a whole object, owned by 12.
        std::string pdf = makePdf(
            expand(content),
            {"<</XObject<</X 6 0 R/I 9 0 R>>/Properties<</Foot 7 0 R/L 8 0 R>>/ExtGState<</Half<</ca 0.5>>>>"
             "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>",
             "stream /Subtype/Form/BBox[0 0 99 99]" + formEntries + "\n" + expand(form), "<</Type/Pagination>>",
             "<</Type/OCG>>",
             "stream /Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray/StructParent 2\nx",
             "<</Kids[10 0 R 11 0 R]>>", "<</Nums[0[20 0 R null 22 0 R]1[30 0 R]2 12 0 R]>>", "<</S/Figure>>"},
            "/StructTreeRoot<</ParentTree 10 0 R>>", "/StructParents 0");
        const shared_ptr<IDOMFixedPage> page = drawPdfFile(pdf);
        if (!page)
            throw std::runtime_error(m_messages);
        return page;
    }
    static std::string expand(std::string text) {
        // Exactly two characters are replaced, so only one digit fits: @2 becomes "2 0 9 9 re f",
        // a square from 2 to 11 whose left edge outline then writes as 2.
        for (size_t at; (at = text.find('@')) != text.npos;)
            text.replace(at, 2, text.substr(at + 1, 1) + " 0 9 9 re f");
        for (size_t at; (at = text.find("clip")) != text.npos;)
            text.replace(at, 4, "0 0 50 50 re W n");
        return text;
    }
    static CEDLVector<shared_ptr<IDOMForm>> formsOf(IDOMNode& page) {
        CEDLVector<shared_ptr<IDOMNode>> instances;
        page.findNodesOfType(eNodeFormInstance, instances, false);
        CEDLVector<shared_ptr<IDOMForm>> forms;
        for (const shared_ptr<IDOMNode>& instance : instances)
            forms.push_back(dynamicCast<IDOMFormInstance>(instance)->getForm());
        return forms;
    }
};

// In "q clip /A BMC @1 Q /B BMC @2 EMC @3 EMC" the tree is clip{A{1}} until Q. A outlives the
// clip, so drawing 2 turns it inside out, and A{clip{1} B{2} 3} comes of it. Only clips can be
// turned like that: the two runs of text at half opacity share a group, so their A stays in it and
// the square after them gets a second A.
TEST_F(MarkedContent, eachMarkIsOneGroupHoweverClipsCrossIt) {
    // An empty mark leaves no group, like C in the first case, unless an element owns it, like
    // MCID 0 in the last case but one.
    const struct {
        const char *content, *outline;
    } cases[] = {
        {"/A BMC @1 /B BMC @2 EMC EMC /C BMC EMC @3 EMC", "A{1 B{2}} 3"},
        {"/A BMC q clip @1 Q q clip @2 Q EMC", "A{clip{1} clip{2}}"},
        {"q clip /A BMC @1 EMC /B BMC @2 EMC Q", "clip{A{1} B{2}}"},
        {"q clip @1 /A BMC @2 Q @3 EMC", "clip{1} A{clip{2} 3}"},
        {"q clip 1 1 70 70 re W n /A BMC /B BMC @1 Q @2 EMC EMC", "A{B{clip{clip{1}} 2}}"},
        {"/A BMC q clip @1 EMC @2 Q", "A{clip{1}} clip{2}"},
        {"/OC/L BDC /A BMC q clip @1 EMC EMC @2 Q", "layer{A{clip{1}}} clip{2}"},
        {"/OC/L BDC @1 q clip @2 Q @3 q /A BMC @4 EMC @5 Q EMC @6", "layer{1 clip{2} 3 A{4} 5} 6"},
        {"q clip /A BMC @1 Q /B BMC @2 EMC @3 EMC", "A{clip{1} B{2} 3}"},
        {"/Half gs BT /F 9 Tf /A BMC (a) Tj 0 9 Td (b) Tj ET @1 EMC", "group{A{text text}} A{1}"},
        {"/A BMC /Here MP @1 /There<</K 1>> DP", "A{Here.{} 1 There.{}}"},
        {"/Artifact/Foot BDC @1 EMC /Artifact BMC @2 EMC", "Artifact:Pagination{1} Artifact:{2}"},
        {"/P<</MCID 2>> BDC @1 EMC /P<</MCID 1>> BDC @2 EMC /P<</MCID 9>> BDC @3 EMC", "P#22{1} P{2} P{3}"},
        {"BT /F 9 Tf (a) Tj /A BMC (b) Tj ET EMC @1", "text A{text} 1"},
        {"/Half gs BT /F 9 Tf /A BMC (a) Tj 0 9 Td (b) Tj EMC ET", "group{A{text text}}"},
        {"/Half gs BT /F 9 Tf /A BMC (a) Tj EMC ET", "A{text}"},
        {"/A BMC BT /F 9 Tf 7 Tr (a) Tj ET EMC @1", "A{group{text}} clip{1}"},
        {"/P<</MCID 0>> BDC EMC /P<</MCID 1>> BDC EMC", "P#20{}"},
        {"/I Do", "form#12{0}"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(outline(contentOf(*drawTagged(c.content))), c.outline) << c.content;
}

TEST_F(MarkedContent, marksThatNeverEndDoNotNestWithoutBound) {
    std::string content;
    for (int i = 0; i < 20'000; ++i)
        content += "/A BMC 1 0 9 9 re f ";
    CLossReport losses;
    // The scope has to begin before the page is drawn, because the tags are reported meanwhile.
    const CLossScope scope(&losses);
    // Each group writes one opening brace, so 100 of the 20,000 marks were kept, which leaves
    // 19,900 to report.
    EXPECT_EQ(std::ranges::count(outline(contentOf(*drawTagged(content))), '{'), 100);
    EXPECT_EQ(losses.describe(), std::vector<std::string>{"19900 tags lie within too many others and were left out"});
}

// Looking through all layers for each mark would take minutes.
TEST_F(MarkedContent, layersNestAsDeepAsGraphicsStates) {
    constexpr int depth = 30'000;
    std::string content;
    // Each q comes after the layer's mark, so each level of graphics states holds one mark. The
    // tree becomes layer{1 layer{1 ... 2} 2}, with two squares in each layer.
    for (int i = 0; i < depth; ++i)
        content += "/OC/L BDC q 1 0 9 9 re f ";
    for (int i = 0; i < depth; ++i)
        content += "Q 2 0 9 9 re f EMC ";
    const shared_ptr<IDOMFixedPage> page = drawTagged(content);
    int layers = 0, marks = 0;
    // The second child of a layer is the next layer, except in the innermost one, where it is the
    // second square. A loop follows them because outline calls itself for each level, which could
    // exhaust the stack at a depth of 30,000.
    for (const IDOMNode* node = contentOf(*page).firstChild(); node; node = node->firstChild()->nextSibling()) {
        layers += node->getNodeType() == eNodeGroup;
        for (const IDOMNode* mark = node->firstChild(); mark; mark = mark->nextSibling())
            marks += mark->getNodeType() == eNodePath;
        if (node->firstChild()->nextSibling()->getNodeType() != eNodeGroup)
            break;
    }
    EXPECT_EQ(layers, depth);
    EXPECT_EQ(marks, 2 * depth);
}

// A membership may list thousands of layers, and each mark of a plan name it.
TEST_F(MarkedContent, marksOfTheSameLayersShareWhatTellsOfThem) {
    const shared_ptr<IDOMFixedPage> page = drawTagged("/OC/L BDC @1 EMC /OC/L BDC @2 EMC");
    const auto* first = dynamic_cast<const IDOMGroup*>(contentOf(*page).firstChild());
    const auto* second = dynamic_cast<const IDOMGroup*>(contentOf(*page).lastChild());
    // There must be two groups, or the comparison below would hold for a single group with itself.
    ASSERT_TRUE(first && second && first != second && first->getOptionalContentDetails());
    EXPECT_EQ(first->getOptionalContentDetails(), second->getOptionalContentDetails());
}

TEST_F(MarkedContent, aFormHasItsOwnMarksWhetherItIsRecordedOrRunInPlace) {
    // The EMC at the start has no mark of its own in the form. It must not end P, or 2 would land
    // outside it. The MCID 0 of S is looked up under the form's key 1 and gives 30, although the
    // page's MCID 0 gives 20.
    const std::string group = "/Group<</S/Transparency>>", tagged = "EMC /S<</MCID 0>> BDC @1";
    const struct {
        std::string before, entries, form, outline;
    } cases[] = {
        {"", "/StructParents 1", tagged, "P#20{form{S#30{1}} 2}"},
        {"", "/StructParents 1" + group, tagged, "P#20{form{group{clip{S#30{1}}}} 2}"},
        {"", group, tagged, "P#20{group{clip{S{1}}} 2}"},
        {"", "/StructParent 2", "@1", "P#20{form#12{1} 2}"},
        {"", "/StructParent 2" + group, "@1", "P#20{form#12{group{clip{1}}} 2}"},
    };
    for (const auto& c : cases) {
        const auto page = drawTagged(c.before + " /P<</MCID 0>> BDC /X Do @2 EMC", c.entries, c.form);
        EXPECT_EQ(outline(contentOf(*page)), c.outline) << c.before << c.entries;
        PValue key;
        EXPECT_TRUE(page->getProperty("StructParents", key));
    }
}

TEST_F(MarkedContent, formsKeepTheEntriesThatThePageModelLacks) {
    for (const bool group : {false, true}) {
        const auto page = drawTagged("/X Do",
                                     std::string("/StructParents 1/OPI 7 0 R/Metadata 4 0 R/GTS_Scope/File") +
                                         (group ? "/Group<</S/Transparency>>" : ""),
                                     "@1");
        const shared_ptr<IDOMForm> form = formsOf(*page)[0];
        const auto extra = dynamicCast<IPDFDictionary>(form->getSourceObject());
        EXPECT_EQ(extra->get("OPI")->getType(), ePDFFarReference);
        EXPECT_EQ(extra->get("Metadata")->getType(), ePDFStream);
        EXPECT_EQ(bool(extra->get("GTS_Scope")), !group);
        // The form node has a box of its own, so BBox isn't kept a second time.
        EXPECT_FALSE(extra->get("BBox") || extra->get("PaintProc"));
        PValue value;
        form->getProperty("ObjectRef", value);
        EXPECT_EQ(dynamicCast<IPDFFarReference>(value.getCounted())->getValue().reference.objectNumber, 6u);
        form->getProperty("StructParents", value);
        EXPECT_EQ(value.getInt(), 1);
    }
    // Without such entries there is no dictionary at all, rather than an empty one.
    EXPECT_FALSE(formsOf(*drawTagged("/X Do", "", "@1"))[0]->getSourceObject());
}

TEST_F(MarkedContent, aGroupTellsWhichXObjectItComesFrom) {
    // No form node is made for such a group, so the group itself has to carry the reference to /X,
    // which is object 6.
    const auto page = drawTagged("/X Do", "/Group<</S/Transparency>>", "@1");
    CEDLVector<shared_ptr<IDOMNode>> groups;
    page->findNodesOfType(eNodeTransparencyGroup, groups, false);
    ASSERT_EQ(groups.size(), 1u);
    PValue value;
    groups[0]->getProperty("ObjectRef", value);
    EXPECT_EQ(dynamicCast<IPDFFarReference>(value.getCounted())->getValue().reference, (CPDFReference{6, 0}));
}

TEST_F(MarkedContent, capturesThatComeOutTheSameShareOneForm) {
    // A second form is expected only if the change matters to the content. A width of 5 does
    // nothing to the filled square but alters the stroked one, and red matters to a form that sets
    // no colour, yet not to one that begins with 0 g. The rendering intent counts even for a plain
    // square.
    const struct {
        const char *change, *form;
        bool shared;
    } cases[] = {
        {"1 0 0 rg 3 0 0 3 7 7 cm", "0 g @1 BT /F 9 Tf (a) Tj ET", true},
        {"1 0 0 rg", "@1", false},
        {"5 w", "@1", true},
        {"5 w", "0 0 9 9 re S", false},
        {"/Saturation ri", "@1", false},
        {"BT /F 20 Tf ET", "BT (a) Tj ET", false},
        {"BT 2 Tc ET", "BT (ab) Tj ET", false},
        {"1 0 0 rg", "9 0 0 9 0 0 cm BI /W 1/H 1/IM true ID x EI", false},
    };
    for (const auto& c : cases) {
        const auto forms = formsOf(*drawTagged(std::string("BT /F 9 Tf ET /X Do ") + c.change + " /X Do", "", c.form));
        ASSERT_EQ(forms.size(), 2u);
        EXPECT_EQ(forms[0] == forms[1], c.shared) << c.change << " before " << c.form;
    }
}

TEST_F(MarkedContent, aFormThatFirstHasNoSizeKeepsItsContentForOtherPlaces) {
    // Three of these matrices have the determinant 0, as 1 * 1 - 1 * 1 in the third, so the
    // content can't be got back from what they draw. The last has 1e-12, which is next to nothing.
    for (const char* first : {"0 0 0 0 7 7 cm", "1 0 0 0 0 0 cm", "1 1 1 1 0 0 cm", "1e-6 0 0 1e-6 90 90 cm"}) {
        const auto forms = formsOf(*drawTagged(std::string("q ") + first + " /X Do Q /X Do", "", "2 3 4 5 re f"));
        ASSERT_EQ(forms.size(), 2u) << first;
        // The second placement has to give the rectangle in the form's own units, untouched by the
        // first matrix.
        const Rect drawn = forms[1]->firstChild()->getBounds(true, true);
        EXPECT_NEAR(drawn.x, 2, 0.01) << first;
        EXPECT_NEAR(drawn.y, 3, 0.01) << first;
        EXPECT_NEAR(drawn.width, 4, 0.01) << first;
        EXPECT_NEAR(drawn.height, 5, 0.01) << first;
    }
}

// Large plans have thousands of them.
TEST_F(MarkedContent, thinFormsShareTheirContent) {
    // At a scale of 0.002 a square 9 high comes out 0.018 high. Still these matrices can be
    // undone, and they differ only in where they place the form, so one form has to serve both.
    const auto forms = formsOf(*drawTagged("q 1 0 0 .002 3000 9 cm /X Do Q 1 0 0 .002 2000 9 cm /X Do", "", "@1"));
    ASSERT_EQ(forms.size(), 2u);
    EXPECT_EQ(forms[0], forms[1]);
}

TEST_F(MarkedContent, inlineImagesKeepTheirDepthAndPalette) {
    // A decode array of [1 0] only swaps the two values of a 1-bit sample. One of [0 0.3] takes
    // the top 4-bit value, 15, to 4.5, which 4 bits can't hold, so 8 are expected. The palette has
    // the entries 0 to 3, as many as 2 bits can name.
    const struct {
        const char* entries;
        int bits;
        int32_t space;
    } cases[] = {
        {"/BPC 1/CS/G/D[1 0]", 1, eColorSpaceDeviceGray},
        {"/BPC 2/CS[/I/G 3<00407fff>]", 2, eColorSpaceIndexed},
        {"/BPC 4/CS/G/D[0 0.3]", 8, eColorSpaceDeviceGray},
    };
    for (const auto& c : cases) {
        // One byte of data is enough in each case, since two samples of at most 4 bits fill at
        // most 8.
        const auto page = drawPdf(std::string("9 0 0 9 0 0 cm BI /W 2/H 1") + c.entries + " ID a EI");
        const auto path = dynamicCast<IDOMPathNode>(contentOf(*page).getFirstChild());
        const auto frame = dynamicCast<IDOMImageBrush>(path->getFill())->getImageSource()->getImageFrame(m_root.get());
        EXPECT_EQ(frame->getBitsPerComponent(), c.bits) << c.entries;
        EXPECT_EQ(frame->getColorSpace()->getColorSpaceType(), c.space);
    }
}

} // namespace
