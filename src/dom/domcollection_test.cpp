/*
 * Tests the list and the tree node through their interfaces. The list test follows one enumerator
 * through inserts and removals and compares the text along the way; the node test watches the
 * parent link as children come and go.
 */
#include "dom/domcollection.h"

#include <gtest/gtest.h>

namespace DIZ {
namespace {

std::string content(IEDLCollection<char>& collection) {
    std::string text;
    auto enumerator = collection.createEnumerator();
    for (char item; enumerator->getNext(&item);)
        text += item;
    return text;
}

TEST(Collection, anEnumeratorMarksThePlaceBehindWhatItGaveLast) {
    auto list = CEDLCollectionSinge<char>::create();
    auto fresh = list->createEnumerator();
    // Nothing lies before a fresh position, so there is nothing to remove.
    EXPECT_FALSE(list->removeAt(fresh));
    for (char c : {'a', 'b', 'c'})
        EXPECT_TRUE(list->append(c));

    auto at = list->createEnumerator();
    char item = 0;
    at->getNext(&item);
    // The position stays on 'b': 'x' goes in before it, and getNext still gives 'b'.
    EXPECT_TRUE(list->insertAt(at, 'x'));
    EXPECT_EQ(content(*list), "axbc");
    at->getNext(&item);
    EXPECT_EQ(item, 'b');
    EXPECT_TRUE(list->removeAt(at));
    EXPECT_EQ(content(*list), "axc");
    // With 'b' gone, 'x' lies before the position and is removed, though this enumerator has not
    // returned it.
    EXPECT_TRUE(list->removeAt(at));
    EXPECT_EQ(content(*list), "ac");
    // Only 'c' is left to pass, so this fails, but the position stays at the end and 'd' goes in
    // last.
    EXPECT_FALSE(at->skip(5));
    EXPECT_TRUE(list->insertAt(at, 'd'));
    EXPECT_TRUE(list->insertAt(nullptr, 'e'));
    EXPECT_EQ(content(*list), "acde");
    EXPECT_EQ(at->getCount(), 4u);

    // One of another list moves nothing in either.
    auto other = CEDLCollectionSinge<char>::create();
    other->append('o');
    auto foreign = other->createEnumerator();
    foreign->getNext(nullptr);
    EXPECT_FALSE(list->insertAt(foreign, 'f'));
    EXPECT_FALSE(list->removeAt(foreign));
    EXPECT_EQ(content(*list) + content(*other), "acdeo");

    // This drops the pointer to the list, while the next line rewinds the enumerator.
    other.reset();
    foreign->reset();
    EXPECT_TRUE(foreign->getNext(&item)) << "an enumerator keeps its list";
    EXPECT_EQ(item, 'o');
}

class CNode : public CEDLTreeNodeSingle<int> {
public:
    const CClassID& getClassID() const override {
        static constexpr CClassID id;
        return id;
    }
};

TEST(TreeNode, childrenKnowTheirParentWhileTheyHaveOne) {
    shared_ptr<IEDLTreeNode<int>> root = new CRCObjectSingle<CNode>, a = new CRCObjectSingle<CNode>,
                                  b = new CRCObjectSingle<CNode>, c = new CRCObjectSingle<CNode>;
    EXPECT_TRUE(root->appendChild(a));
    EXPECT_TRUE(root->insertChild(0, b));
    // With two children, index 2 would still append; 3 is refused and leaves c without a parent.
    EXPECT_FALSE(root->insertChild(3, c));
    EXPECT_EQ(c->getParent(), nullptr);
    EXPECT_EQ(root->getChild(0), b);
    EXPECT_EQ(root->getChild(2), nullptr);
    EXPECT_EQ(root->extractChild(0), b);
    EXPECT_EQ(b->getParent(), nullptr);
    a->detach();
    EXPECT_EQ(root->getChildCount(), 0u);
    root->appendChild(c);
    // The root dies here, and its destructor clears the link in c, which the test still holds.
    root.reset();
    EXPECT_EQ(c->getParent(), nullptr);
}

} // namespace
} // namespace DIZ
