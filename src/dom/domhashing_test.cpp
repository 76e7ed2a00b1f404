/*
 * Tests hashNode on trees built in memory. The tests compare a page with its clone under small
 * edits, check that transfer functions count, hash patterns whose content doubles at each step,
 * and make sure that node types without a hash are refused.
 */
#include "dom/domhashing.h"

#include "dom/paint/dombrush.h"
#include "dom/nodes/domcanvas.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "dom/resources/domfontopentype.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domroots.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/domtest.h"

#include "controller/streams/edlstream.h"
#include "common/pdfobjects/pdfobject.h"
#include "controller/values/pvalue.h"

#include <set>

namespace DIZ {
namespace {

using Node = shared_ptr<IDOMNode>;

class HashingTest : public DOMTest {
protected:
    // A grey rectangle with its corner at (1, 2). The size tells one box from another.
    Node box(double size) {
        return IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, {1, 2, size, size}),
                                    IDOMSolidColorBrush::create(factory, createDeviceGrayColor(factory, 0.5f)));
    }
    // Returns the parent, so that calls can be nested into a tree within one expression.
    Node with(const Node& parent, const Node& child) {
        parent->appendChild(child);
        return parent;
    }
};

// Hashes by content and with children, starting from 0, so that two results can be compared
// directly.
uint64_t hashOf(const Node& node) {
    uint64_t hash = 0;
    EXPECT_TRUE(hashNode(*node, true, true, hash));
    return hash;
}

// Edits a node of the kind, or takes the edit back.
struct Edit {
    eDOMNodeType type;
    // With false it must restore the value that the test page was built with, such as width 100 or
    // opacity 1, or the hash won't return to the original.
    void (*apply)(IDOMNode& node, bool edited);
};
// The cast to a reference throws std::bad_cast if the table pairs a type with the wrong edit.
template<class T> T& as(IDOMNode& node) { return dynamic_cast<T&>(node); }

// Each entry changes one value that the hash must notice, for the node types that can be hashed
// and stand in the test page.
constexpr Edit edits[] = {
    {eNodeFixedPage, [](IDOMNode& node, bool edited) { as<IDOMFixedPage>(node).setWidth(edited ? 99 : 100); }},
    {eNodeGroup,
     [](IDOMNode& node, bool edited) {
         as<IDOMGroup>(node).setRenderTransform({1, 0, 0, 1, edited ? 1.0 : 0, 0});
     }},
    {eNodeTransparencyGroup, [](IDOMNode& node, bool edited) { as<IDOMTransparencyGroup>(node).setKnockout(edited); }},
    {eNodeCanvas, [](IDOMNode& node, bool edited) { as<IDOMCanvas>(node).setOpacity(edited ? 0.5f : 1); }},
    {eNodeForm,
     [](IDOMNode& node, bool edited) {
         as<IDOMForm>(node).setMatrix({1, 0, 0, 1, 0, edited ? 1.0 : 0});
     }},
    {eNodeFormInstance,
     [](IDOMNode& node, bool edited) {
         as<IDOMFormInstance>(node).setBlendMode(edited ? eBlendMultiply : eBlendNormal);
     }},
    {eNodeVisualRoot,
     [](IDOMNode& node, bool) { // its two boxes change places
         // The last child goes to the front. Doing it twice restores the order of two boxes, so
         // the flag isn't needed.
         node.insertChild(nullptr, node.extractChild(node.getLastChild()), true);
     }},
    {eNodePath, [](IDOMNode& node, bool edited) { as<IDOMPathNode>(node).setFillOverprint(edited); }},
    {eNodeGlyphs, [](IDOMNode& node, bool edited) { as<IDOMGlyphs>(node).setUnicodeString(edited ? u"b" : u"a"); }},
};

TEST_F(HashingTest, aCopyLooksTheSameUntilOneOfItsNodesIsEdited) {
    Node page = IDOMFixedPage::create(factory, 100, 100);
    shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), {0, 0, 9, 9});
    auto font = IDOMFontOpenType::create(factory, IInputStream::createFromMemory(factory, "font", 4, true, false));
    page->appendChild(with(IDOMGroup::create(factory), box(1)));
    page->appendChild(with(
        IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 0.5f, nullptr, eBlendNormal, nullptr, true, false),
        box(2)));
    page->appendChild(with(createInstance<IDOMCanvas>(factory, classid::CDOMCanvas), box(3)));
    page->appendChild(with(IDOMForm::create(factory, Matrix(), {0, 0, 5, 5}), box(4)));
    page->appendChild(IDOMFormInstance::create(factory, form));
    page->appendChild(with(with(IDOMVisualRoot::create(factory), box(5)), box(6)));
    page->appendChild(IDOMGlyphs::create(factory, u"a", 12, {}, nullptr, font));
    // Completeness is the one mark that the hash leaves out, so the clone needn't agree with the
    // page in it.
    page->markTreeComplete();

    const uint64_t original = hashOf(page);
    Node copy = page->cloneTree(factory);
    EXPECT_EQ(hashOf(copy), original);
    for (const Edit& edit : edits) {
        CEDLVector<Node> nodes;
        copy->findNodesOfType(edit.type, nodes, false);
        // The search looks below the copy and doesn't return the copy itself, so the page is added
        // by hand.
        if (edit.type == eNodeFixedPage)
            nodes.push_back(copy);
        ASSERT_FALSE(nodes.empty()) << edit.type;
        for (const Node& node : nodes) {
            edit.apply(*node, true);
            EXPECT_NE(hashOf(copy), original) << edit.type;
            // The page must not follow an edit of its clone, which shows that the two don't share
            // the edited node.
            EXPECT_EQ(hashOf(page), original) << edit.type;
            edit.apply(*node, false);
            // This also shows that no hash outlives its call: a remembered one would still show
            // the edit.
            EXPECT_EQ(hashOf(copy), original) << edit.type;
        }
    }
    // What several places show is shared with the copy.
    form->appendChild(box(7));
    EXPECT_NE(hashOf(page), original);
    // The instance in the copy places the same form object, so the new box appears in both.
    EXPECT_EQ(hashOf(copy), hashOf(page));
}

TEST_F(HashingTest, transferFunctionsChangeTheLook) {
    std::set<uint64_t> hashes;
    for (const float full : {1.0f, 0.5f, 0.0f}) {
        IDOMExponentialFunction::Data data;
        data.domain = {0, 1};
        data.numOutputs = 1;
        data.c0 = {0};
        // The function runs from 0 to this value, so the three passes give three different curves.
        data.c1 = {full};
        // The same curve under another key must count as another look.
        for (const char* key : {"TR0", "UCR"}) {
            const Node node = box(1);
            node->setProperty(key, PValue(shared_ptr<IEDLObject>(IDOMExponentialFunction::create(factory, data))));
            hashes.insert(hashOf(node));
        }
    }
    hashes.insert(hashOf(box(1)));
    // Three curves under two keys make six, and the plain box is the seventh.
    EXPECT_EQ(hashes.size(), 7u);
}

// A tiny file can show its content a million times.
TEST_F(HashingTest, patternsThatDoubleAreHashedOnce) {
    // Each step paints two paths with one pattern that shows the tower so far. After 100 steps the
    // box at the bottom is shown 2^100 times, so the test ends only if shared content is hashed
    // once.
    const auto makeTower = [&](double size) {
        Node top = box(size);
        // Each pattern nests one more call of hashNode, so 100 of them stay below its limit of
        // 200.
        for (int i = 0; i < 100; ++i) {
            const auto pattern = IDOMTilingPatternBrush::create(
                factory, with(IDOMVisualRoot::create(factory), top), {0, 0, 9, 9}, IDOMTilingPatternBrush::eColored,
                nullptr, 9, 9, IDOMTilingPatternBrush::eConstantSpacing, Matrix());
            const auto square = IDOMPathGeometry::createFromRect(factory, {0, 0, 9, 9});
            const Node filled = IDOMPathNode::create(factory, square, pattern);
            top = with(with(IDOMGroup::create(factory), filled), filled->cloneNode(factory));
        }
        return top;
    };
    // The towers are built separately and share no nodes, so equal hashes must come from the
    // content and not from addresses.
    EXPECT_EQ(hashOf(makeTower(3)), hashOf(makeTower(3)));
    // The change at the very bottom has to pass up through all the patterns.
    EXPECT_NE(hashOf(makeTower(3)), hashOf(makeTower(4)));
}

// Nothing may be cached for a page whose look the hash can't tell.
TEST_F(HashingTest, otherNodesAreCopiedButNotHashed) {
    for (const CClassID& id : {classid::CDOMGlyph, classid::CDOMRefNode, classid::CDOMTile, classid::CDOMFragment,
                               classid::CDOMAnnotationAppearance}) {
        // The page itself can be hashed; the one child of a type that NodeHasher doesn't handle
        // makes the whole fail.
        Node page = IDOMFixedPage::create(factory, 100, 100), node = createInstance<IDOMNode>(factory, id);
        if (auto appearance = dynamicCast<IDOMAnnotationAppearance>(node))
            appearance->getForm(); // makes it
        page->appendChild(node);
        Node copy = page->cloneTree(factory);
        // Stops the test before the next line would use a missing child.
        ASSERT_TRUE(copy->getFirstChild());
        EXPECT_EQ(copy->getFirstChild()->getClassID(), id);
        uint64_t hash = 0;
        EXPECT_FALSE(hashNode(*page, true, true, hash));
        EXPECT_FALSE(hashNode(*copy, true, true, hash));
    }
}

} // namespace
} // namespace DIZ
