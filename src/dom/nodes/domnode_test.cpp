/*
 * Tests the node tree through its public interface: edits, lifetime, copies, bounds, walks, hashes
 * and properties. Most tests build small trees with the fixture's helpers, give nodes a letter as
 * user data, and compare the resulting string with an expected one, so that order and links are
 * checked together. Others drive nodes from several threads or build trees so deep or so often
 * shared that plain recursion would fail. The property tests at the end also use a property set
 * without a node.
 */
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolorspace.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/domhashing.h"
#include "dom/nodes/dompage.h"
#include "dom/domproperties.h"
#include "dom/domtest.h"

#include "common/pdfobjects/pdfobject.h"

#include <atomic>
#include <mutex>
#include <thread>

namespace DIZ {
namespace {

using Node = shared_ptr<IDOMNode>;

class NodeTest : public DOMTest {
protected:
    Node group() { return IDOMGroup::create(factory); }
    // A node that covers a rectangle.
    Node box(double x, double y, double width, double height) {
        return IDOMForm::create(factory, Matrix(), Rect{x, y, width, height});
    }
    // "abc" has the children a, b and c.
    Node family(const char* names) {
        // The letter goes into the user data, where names() reads it back. An empty string gives a
        // group without children.
        Node parent = group();
        for (; *names; ++names) {
            Node child = group();
            child->setUserData(*names);
            parent->appendChild(child);
        }
        return parent;
    }
};

// The children's names from first to last, checked against the links in the other direction.
std::string names(const Node& parent) {
    // Two walks over the same list: forwards by sibling links, backwards by asking the parent. A
    // link mended in one direction only makes the strings differ, even where the forward order
    // looks right.
    std::string text, backwards;
    for (Node child = parent->getFirstChild(); child; child = child->getNextSibling()) {
        EXPECT_EQ(child->getParentNode(), parent);
        text += char(child->getUserData());
    }
    for (Node child = parent->getLastChild(); child; child = parent->getPreviousChild(child))
        backwards.insert(backwards.begin(), char(child->getUserData()));
    EXPECT_EQ(text, backwards);
    return text;
}

// insertChild puts the new node after the given one, and a null reference means the front: x
// before "abc" gives "xabc", then y after b gives "xabyc".
TEST_F(NodeTest, childrenKeepTheirOrder) {
    Node parent = family("abc"), b = parent->getNextChild(parent->getFirstChild()), x = group(), y = group();
    x->setUserData('x');
    y->setUserData('y');
    parent->insertChild(nullptr, x, true);
    EXPECT_EQ(names(parent), "xabc");
    parent->insertChild(b, y, true);
    EXPECT_EQ(names(parent), "xabyc");
    // An extracted node must lose its parent and sibling links, or it could not be put back by the
    // replaceChild below.
    EXPECT_EQ(parent->extractChild(b), b);
    EXPECT_EQ(b->getParentNode(), nullptr);
    EXPECT_EQ(b->getNextSibling(), nullptr);
    // The first argument leaves and the second takes its place: "xayc" becomes "bayc". That sets x
    // free, so it can replace c in the next step.
    parent->replaceChild(x, b);
    EXPECT_EQ(names(parent), "bayc");
    parent->replaceChild(parent->getLastChild(), x);
    EXPECT_EQ(names(parent), "bayx");
    // With null, extractChild takes the first child, so "bayx" shrinks from the left. On an empty
    // parent it returns null and does not throw.
    for (const char* left : {"ayx", "yx", "x", ""}) {
        EXPECT_NE(parent->extractChild(nullptr), nullptr);
        EXPECT_EQ(names(parent), left);
    }
    EXPECT_EQ(parent->extractChild(nullptr), nullptr);
}

// Each refusal must come before any link is touched. The nodes are therefore shared by all the
// attempts, and their lists are compared only once, after the last one.
TEST_F(NodeTest, refusedEditsChangeNothing) {
    Node parent = family("abc"), other = family("de"), complete = family("f"), free = group();
    Node a = parent->getFirstChild(), d = other->getFirstChild();
    complete->markComplete();
    Node nested = family("g");
    // Puts nested two levels below parent, so the ring check has to climb further than the direct
    // parent.
    a->appendChild(nested);

    EXPECT_EQ(errorOf([&] { parent->appendChild(nullptr); }), errBadArguments);
    // d already has a parent. A node is never moved silently: it has to be extracted first.
    EXPECT_EQ(errorOf([&] { parent->appendChild(d); }), errNode);
    EXPECT_EQ(errorOf([&] { parent->appendChild(a); }), errNode);
    EXPECT_EQ(errorOf([&] { parent->appendChild(parent); }), errNode);
    EXPECT_EQ(errorOf([&] { nested->appendChild(parent); }), errNode) << "a ring";
    // Here d is the reference and not the new child: a reference must be a child of the node being
    // edited.
    EXPECT_EQ(errorOf([&] { parent->insertChild(d, free, true); }), errNode);
    EXPECT_EQ(errorOf([&] { complete->appendChild(free); }), errNode);
    EXPECT_EQ(errorOf([&] { parent->extractChild(d); }), errNode);
    EXPECT_EQ(errorOf([&] { parent->replaceChild(d, free); }), errNode);
    EXPECT_EQ(errorOf([&] { parent->replaceChild(a, d); }), errNode);
    // The four lists are "abc", "de", "f" and "g". A child lost, added or moved by a refused edit
    // would show in the joined string.
    EXPECT_EQ(names(parent) + names(other) + names(complete) + names(nested), "abcdefg");
    EXPECT_EQ(free->getParentNode(), nullptr);
    EXPECT_EQ(parent->getParentNode(), nullptr);

    // With false as the last argument, even a complete parent accepts the child, where appendChild
    // was refused above. The flag does not choose the side: the node still lands after the
    // reference.
    complete->insertChild(complete->getLastChild(), free, false);
    EXPECT_EQ(complete->getLastChild(), free);
    EXPECT_TRUE(parent->isAncestorOf(nested.get()));
    // The relation is strict: a node is not its own ancestor.
    EXPECT_FALSE(parent->isAncestorOf(parent.get()));
    EXPECT_FALSE(nested->isAncestorOf(parent.get()));
}

// The parent's callbacks run before its children go, and a callback added twice runs twice, hence
// "pp". Then a and c die with the parent, while b lives on because the test holds it.
TEST_F(NodeTest, aChildThatSomebodyHoldsSurvivesItsParent) {
    std::string deaths;
    auto die = [](IDOMNode* node, void* text) { *static_cast<std::string*>(text) += char(node->getUserData()); };
    Node parent = family("abc"), b = parent->getNextChild(parent->getFirstChild());
    parent->setUserData('p');
    parent->addDestroyCallback(die, &deaths);
    parent->addDestroyCallback(die, &deaths);
    for (IDOMNode* child = parent->firstChild(); child; child = child->nextSibling())
        child->addDestroyCallback(die, &deaths);
    // A callback is identified by function and context together. If removal looked at the function
    // alone, the pair with the null context could stay behind and write through null when the
    // child dies.
    parent->firstChild()->addDestroyCallback(die, nullptr);
    parent->firstChild()->removeDestroyCallback(die, nullptr);
    parent.reset();
    EXPECT_EQ(deaths, "ppac");
    EXPECT_EQ(b->getParentNode(), nullptr);
    EXPECT_EQ(b->getNextSibling(), nullptr);
    // The survivor must not keep pointers to its dead neighbours or parent.
    EXPECT_EQ(b->getPreviousSibling(), nullptr);
    b->removeDestroyCallback(die, &deaths);
    b.reset();
    EXPECT_EQ(deaths, "ppac");
}

// The list of callbacks changes while it is being run. The first callback adds 1 and removes the
// second, which would add 10, so a count of 11 means that a removed callback still ran.
TEST_F(NodeTest, theCallbacksOfADyingNodeMayBeRemovedByOneOfThem) {
    struct CCalls {
        IDOMNode::DestroyCallback other;
        int count;
    };
    CCalls calls{[](IDOMNode*, void* context) { static_cast<CCalls*>(context)->count += 10; }, 0};
    const auto first = [](IDOMNode* node, void* context) {
        ++static_cast<CCalls*>(context)->count;
        node->removeDestroyCallback(static_cast<CCalls*>(context)->other, context);
    };
    Node node = family("");
    node->addDestroyCallback(first, &calls);
    node->addDestroyCallback(calls.other, &calls);
    node.reset();
    EXPECT_EQ(calls.count, 1);
}

// The lock keeps the node alive for the thread that removes the callback: the callback itself would wait for it.
TEST_F(NodeTest, anotherThreadMayRemoveTheCallbackOfADyingNode) {
    // The owner's pointer is valid only under its lock: the callback clears it there, and the
    // other thread tests it there before use.
    struct COwner {
        std::mutex lock;
        IDOMNode* node;
    };
    const auto forget = [](IDOMNode*, void* context) {
        auto& owner = *static_cast<COwner*>(context);
        const std::lock_guard lock(owner.lock);
        owner.node = nullptr;
    };
    // Either side may win the lock. If the callback wins, the thread finds null and does nothing;
    // if the thread wins, it removes a callback that may already be under way. Many rounds make
    // both orders likely.
    for (int i = 0; i < 300; ++i) {
        Node node = group();
        COwner owner{{}, node.get()};
        node->addDestroyCallback(forget, &owner);
        std::atomic<bool> started = false;
        std::thread other([&] {
            started = true;
            const std::lock_guard lock(owner.lock);
            if (owner.node)
                owner.node->removeDestroyCallback(forget, &owner);
        });
        // Waits until the thread runs, so that the release below competes with it and is not over
        // before it starts.
        while (!started)
            std::this_thread::yield();
        node.reset();
        // The thread uses owner and started by reference, so it must end before they go out of
        // scope.
        other.join();
    }
}

TEST_F(NodeTest, copiesAreIncompleteAndFree) {
    Node parent = family("abc"), grandchild = box(1, 2, 3, 4);
    parent->getLastChild()->appendChild(grandchild);
    parent->setUserData('p');
    parent->getFlags()->setFlag(3, true); // not the caller's
    parent->getFlags()->setFlag(9, true);
    parent->setProperty("key", PValue(7));
    parent->markTreeComplete();
    EXPECT_TRUE(grandchild->isComplete());

    Node copy = parent->cloneTree(factory);
    EXPECT_EQ(names(copy), "abc");
    EXPECT_EQ(copy->getUserData(), uint64_t('p'));
    // The whole word is compared: flag 9 gives 512, and flag 3 must not come along.
    EXPECT_EQ(copy->getFlags()->getWord(), 1u << 9);
    PValue value;
    EXPECT_TRUE(copy->getProperty("key", value));
    EXPECT_EQ(value.getInt(), 7);
    // The group itself covers nothing, so this rectangle shows that the grandchild was copied too.
    EXPECT_EQ(copy->getBounds(true, true), (Rect{1, 2, 3, 4}));
    EXPECT_FALSE(copy->getLastChild()->getFirstChild()->isComplete());
    EXPECT_EQ(copy->getParentNode(), nullptr);

    Node target = family("x");
    // The copy becomes the last child of the target, with its user data: x was there, p follows.
    parent->cloneTreeInto(factory, target);
    EXPECT_EQ(names(target), "xp");
    parent->markTreeIncomplete();
    EXPECT_FALSE(grandchild->isComplete());
    EXPECT_FALSE(parent->isComplete());
}

// The boxes join to 0..6 on both axes. Scaled by 2 and moved by 10 in x, that is 10..22 by 0..12,
// or Rect{10, 0, 12, 12}. With the box of height 20 the parent reaches 22 by 20.
TEST_F(NodeTest, boundsAreTheUnionUnderEachTransform) {
    Node parent = group();
    EXPECT_EQ(parent->getBounds(true, true), emptyRect);
    shared_ptr<IDOMGroup> inner = IDOMGroup::create(factory, Matrix{2, 0, 0, 2, 10, 0});
    inner->appendChild(box(0, 0, 5, 5));
    inner->appendChild(box(5, 5, 1, 1));
    inner->appendChild(group()); // covers nothing
    EXPECT_EQ(inner->getBounds(false, true), (Rect{0, 0, 6, 6}));
    EXPECT_EQ(inner->getBounds(true, true), (Rect{10, 0, 12, 12}));
    parent->appendChild(inner);
    parent->appendChild(box(0, 0, 1, 20));
    EXPECT_EQ(parent->getBounds(true, true), (Rect{0, 0, 22, 20}));
    EXPECT_EQ(getNodeTransformToPage(*inner->getFirstChild()), (Matrix{2, 0, 0, 2, 10, 0}));
    // The node's own matrix is left out: only those of its ancestors count. Inner has a matrix,
    // yet its result is the identity, while its child gets inner's matrix.
    EXPECT_EQ(getNodeTransformToPage(*inner), Matrix());
}

TEST_F(NodeTest, walksEachFormOnceAndStopsWhenTold) {
    // root: a (instance of form), b, c (instance of form); form: f
    shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), emptyRect);
    form->setUserData('F');
    Node f = group(), b = group(), root = group();
    f->setUserData('f');
    b->setUserData('b');
    form->appendChild(f);
    Node a = IDOMFormInstance::create(factory, form), c = IDOMFormInstance::create(factory, form);
    a->setUserData('a');
    c->setUserData('c');
    root->setUserData('r');
    for (const Node& child : {a, b, c})
        root->appendChild(child);

    // Records the letters in the order visited and stops after the one given as last. No node here
    // has the user data 0, so 0 walks to the end.
    auto walk = [&](char last, bool forms) {
        std::string seen;
        root->walkTree(
            [&](const Node& node) {
                seen += char(node->getUserData());
                return seen.back() != last;
            },
            true, forms);
        return seen;
    };
    EXPECT_EQ(walk(0, false), "rabc");
    // The form and its content follow the first instance, a. The second instance, c, is visited
    // but does not lead into the form again.
    EXPECT_EQ(walk(0, true), "raFfbc");
    EXPECT_EQ(walk('f', true), "raFf");
    EXPECT_EQ(walk('r', true), "r");

    CEDLVector<Node> found;
    root->findNodesOfType(eNodeGroup, found, true);
    // Unlike walkTree, the search reports f once for each instance that places it. The root is a
    // group too, but is not among its own results.
    EXPECT_EQ(found, (CEDLVector<Node>{f, b, f}));
    found.clear();
    root->findNodesOfType(eNodeGroup, found, false);
    EXPECT_EQ(found, (CEDLVector<Node>{b}));

    // A callback may take its node out of the tree.
    root->walkTree(
        [&](const Node& node) {
            // extractChild accepts only direct children. As this walk does not enter forms, the
            // nodes other than root are just that.
            if (node != root)
                root->extractChild(node);
            return true;
        },
        false, false);
    EXPECT_FALSE(root->hasChildren());
}

// The form contains an instance of itself. Measuring reports an error, the search finds the
// instance once and ends, and hashing succeeds or returns false depending on its second argument.
TEST_F(NodeTest, aFormThatPlacesItselfIsAnErrorNotAnEnd) {
    shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), emptyRect);
    Node instance = IDOMFormInstance::create(factory, form);
    form->appendChild(instance);
    EXPECT_EQ(errorOf([&] { instance->getBounds(true, true); }), errNodeBounds);
    CEDLVector<Node> found;
    form->findNodesOfType(eNodeFormInstance, found, true);
    EXPECT_EQ(found.size(), 1u);
    uint64_t state = 0;
    EXPECT_TRUE(hashNode(*instance, false, true, state));
    EXPECT_FALSE(hashNode(*instance, true, true, state));
    form->extractChild(instance); // else they keep each other alive
}

// A tiny file can place its content a million times.
TEST_F(NodeTest, formsThatDoubleAreMeasuredAndHashedOnce) {
    // Each level places the one below twice, so the box appears 2 to the power of 200 times. The
    // test can finish only if a form's result is reused.
    constexpr int levels = 200;
    const auto makeTower = [&](double width) {
        Node top = box(0, 0, width, 1);
        for (int i = 0; i < levels; ++i) {
            const shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), emptyRect);
            form->appendChild(top);
            // A node has one parent, so the second placement needs a node of its own.
            form->appendChild(top->cloneNode(factory));
            top = IDOMFormInstance::create(factory, form);
        }
        return top;
    };
    const auto hash = [](const Node& node) {
        uint64_t state = 0;
        EXPECT_TRUE(hashNode(*node, true, true, state));
        return state;
    };
    const Node tower = makeTower(3);
    EXPECT_EQ(tower->getBounds(true, true), (Rect{0, 0, 3, 1}));
    // The towers share no nodes, so equal hashes must come from equal content. The 4 in the next
    // check sits at the very bottom and still has to change the result.
    EXPECT_EQ(hash(tower), hash(makeTower(3)));
    EXPECT_NE(hash(tower), hash(makeTower(4)));
}

// Documents come from anywhere: no depth may exhaust the stack.
TEST_F(NodeTest, nestsAsDeepAsOneLikes) {
    constexpr int depth = 100000;
    Node root = group(), innermost = root;
    for (int i = 0; i < depth; ++i) {
        Node child = group();
        innermost->appendChild(child);
        innermost = child;
    }
    innermost->appendChild(box(1, 2, 3, 4));
    root->markTreeComplete();
    Node copy = root->cloneTree(factory);
    copy->markTreeIncomplete();
    int count = 0;
    // The count is also the return value: it is never zero, so the walk goes on. The sum is the
    // root, 100000 nested groups and the box.
    copy->walkTree([&](const Node&) { return ++count; }, true, true);
    EXPECT_EQ(count, depth + 2);
    EXPECT_EQ(copy->getBounds(true, true), (Rect{1, 2, 3, 4}));
    uint64_t hash = 0, copyHash = 0;
    EXPECT_TRUE(hashNode(*root, true, true, hash));
    EXPECT_TRUE(hashNode(*copy, true, true, copyHash));
    EXPECT_EQ(hash, copyHash);
    CEDLVector<Node> found;
    root->findNodesOfType(eNodeForm, found, true);
    EXPECT_EQ(found.size(), 1u);
    found.clear();

    // Forms hold forms through their instances, outside the tree.
    for (int i = 0; i < depth; ++i) {
        // Each round wraps the previous root in a form and an instance. Dropping the last holder
        // then releases the whole chain, which must not recurse either.
        shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), Rect{0, 0, 1, 1});
        form->appendChild(root);
        root = IDOMFormInstance::create(factory, form);
    }
    root.reset();
    copy.reset();
}

TEST_F(NodeTest, threadsCopyAndReadOnePage) {
    shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 100, 100);
    page->setProperty(nodekey::rotate, PValue(90));
    for (int i = 0; i < 50; ++i) {
        Node canvas = IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 0.5f, nullptr, eBlendMultiply, nullptr,
                                                    false, true);
        canvas->appendChild(box(i, i, 10, 10));
        page->appendChild(canvas);
    }
    page->markTreeComplete();
    uint64_t expected = 0;
    // ASSERT leaves the test at once, so it stands before the threads start: returning with
    // unjoined threads would end the program.
    ASSERT_TRUE(hashNode(*page, false, true, expected));
    std::vector<std::thread> threads;
    for (int t = 0; t < 8; ++t)
        threads.emplace_back([&] {
            for (int i = 0; i < 20; ++i) {
                Node copy = page->cloneTree(factory);
                // The last box starts at 49 and is 10 wide, so the union ends at 59, inside the
                // page of 100.
                EXPECT_EQ(copy->getBounds(true, true), (Rect{0, 0, 59, 59}));
                // Writes to the page while other threads copy and hash it. The hash must stay as
                // expected, so it may not depend on this flag.
                page->getFlags()->setSystemFlag(0, true); // as the renderer does
                uint64_t hash = 0;
                EXPECT_TRUE(hashNode(*page, false, true, hash));
                EXPECT_EQ(hash, expected);
            }
        });
    for (std::thread& thread : threads)
        thread.join();
}

// ---- Properties

std::string keys(const shared_ptr<IInputEnumRC<CEDLString>>& enumerator) {
    // A node without a store returns a null enumerator, which gives an empty string here.
    std::string text;
    for (CEDLString key; enumerator && enumerator->getNext(&key);)
        text += (text.empty() ? "" : " ") + key;
    return text;
}

TEST_F(NodeTest, propertiesKeepTheOrderOfTheFirstSet) {
    Node node = group();
    PValue value(5);
    EXPECT_FALSE(node->getProperty("a", value));
    EXPECT_EQ(value.getInt(), 5) << "untouched while there is no store";
    EXPECT_EQ(node->getPropertyEnumerator(), nullptr);
    // Without a store this key is merely not found. Once a property has been set, reading, setting
    // or removing it in this way is an error, as the end of the test shows.
    EXPECT_FALSE(node->getProperty(nodekey::deviceParams, value));

    node->setProperty("RenderingIntent", PValue(1));
    node->setProperty("a", PValue(u"text"));
    // Keys differ by case, so this is a third entry. The next line changes the value of the first
    // and leaves its position alone.
    node->setProperty("renderingintent", PValue(true));
    node->setProperty("RenderingIntent", PValue(2));
    EXPECT_EQ(keys(node->getPropertyEnumerator()), "RenderingIntent a renderingintent");
    auto enumerator = node->getPropertyEnumerator();
    CEDLString key;
    EXPECT_EQ(enumerator->getCount(), 3u);
    EXPECT_TRUE(enumerator->skip(2));
    EXPECT_TRUE(enumerator->getNext(&key));
    EXPECT_EQ(key, "renderingintent");
    // The enumerator stands at the end after three keys, so there is nothing to skip. After reset,
    // skipping 4 of 3 fails as well.
    EXPECT_FALSE(enumerator->skip(1));
    enumerator->reset();
    EXPECT_FALSE(enumerator->skip(4));
    node->removeProperty("a");
    node->removeProperty("never there");
    EXPECT_EQ(keys(node->getPropertyEnumerator()), "RenderingIntent renderingintent");
    EXPECT_FALSE(node->getProperty("a", value));
    // Now that a store exists, a missing key empties the value, unlike the first read above.
    EXPECT_EQ(value.kind(), PValue::empty);

    EXPECT_EQ(errorOf([&] { node->setProperty(nodekey::deviceParams, value); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { node->getProperty(nodekey::deviceParams, value); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { node->removeProperty(nodekey::deviceParams); }), errBadArguments);
}

// The setters accept bad values and the getters throw. Setting eIntentNone leaves no key behind,
// so it reads the same as a node never set.
TEST_F(NodeTest, colourSettingsAreCheckedWhenRead) {
    Node node = group();
    EXPECT_EQ(getRenderingIntent(*node), eIntentNone);
    setRenderingIntent(*node, eIntentSaturation);
    EXPECT_EQ(getRenderingIntent(*node), eIntentSaturation);
    setRenderingIntent(*node, eIntentNone);
    EXPECT_EQ(keys(node->getPropertyEnumerator()), "");
    for (int32_t bad : {4, -2}) {
        setRenderingIntent(*node, eRenderingIntent(bad));
        EXPECT_EQ(errorOf([&] { getRenderingIntent(*node); }), errGeneral);
    }
    setBlackPointCompensation(*node, eBlackPointCompensation(3));
    EXPECT_EQ(errorOf([&] { getBlackPointCompensation(*node); }), errGeneral);
    // A value of the wrong type is refused like a number out of range.
    node->setProperty(nodekey::blackPointCompensation, PValue(u"on"));
    EXPECT_EQ(errorOf([&] { getBlackPointCompensation(*node); }), errGeneral);
}

// Each key is set twice, with i and then i + 150, and the later value stays: key7 holds 157. Every
// key thus adds 150 to the sum, and a key yielded twice or missed would change it.
TEST(Properties, aSetYieldsEachKeyOnce) {
    CEDLProperties set;
    for (int i = 0; i < 300; ++i)
        set.set("key" + std::to_string(i % 150), PValue(i));
    EXPECT_EQ(set.getCount(), 150u);
    auto enumerator = set.createEnumerator();
    int sum = 0;
    for (CEDLString key; enumerator->getNext(&key);)
        sum += set.find(key)->getInt() - std::stoi(key.substr(3));
    EXPECT_EQ(sum, 150 * 150);
    EXPECT_EQ(set.remove("key7").getInt(), 157);
    EXPECT_EQ(set.find("key7"), nullptr);
}

} // namespace
} // namespace DIZ
