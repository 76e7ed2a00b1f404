#include "dom/domjobtk.h"

#include "dom/domclassid.h"
#include "dom/domtest.h"

namespace DIZ {

namespace {

class JobTicketTest : public DOMTest {
protected:
    template<class T> shared_ptr<T> make(const CClassID& id) { return createInstance<T>(factory, id); }
    shared_ptr<IDOMJobTkContent> content = make<IDOMJobTkContent>(classid::CDOMJobTkContent);
};

} // namespace

TEST_F(JobTicketTest, eachPrefixIsDeclaredOnce) {
    content->addStandardNamespaces();
    EXPECT_EQ(content->getNamespaceCount(), 4u);
    EXPECT_EQ(errorOf([&] { content->addStandardNamespaces(); }), 16);

    auto first = content->declareNamespace("a", "uri");
    EXPECT_EQ(content->declareNamespace("b", "uri"), first); // another name for it
    EXPECT_EQ(content->declareNamespace("b", "uri"), nullptr);
    EXPECT_EQ(content->getNamespaceCount(), 5u);
    EXPECT_EQ(content->makeQName(u"x", "other").ns, nullptr);

    shared_ptr<IEDLObject> copy;
    ASSERT_TRUE(content->clone(copy, factory));
    auto copied = dynamicCast<IDOMJobTkContent>(copy);
    EXPECT_EQ(copied->findNamespaceByPrefix("b")->getPrefix(), "a");
    EXPECT_NE(copied->findNamespaceByPrefix("b"), first);
}

TEST_F(JobTicketTest, nodesKeepTheirKindAndLevel) {
    auto node = make<IDOMJobTkNode>(classid::CDOMJobTkNode);
    node->setKind(IDOMJobTkNode::eKindFeature);
    EXPECT_EQ(errorOf([&] { node->setKind(IDOMJobTkNode::eKindOption); }), 2);
    node->setName({content->declareNamespace("p", "uri"), u"Size"});
    EXPECT_EQ(node->getPrefixedName(), u"p:Size");

    content->setLevel(IDOMJobTkContent::eLevelDocument);
    EXPECT_FALSE(content->isValid());
    content->appendChild(node);
    EXPECT_TRUE(content->isValid());
    content->setLevel(IDOMJobTkContent::eLevelPage);
    EXPECT_EQ(content->getLevel(), IDOMJobTkContent::eLevelDocument);
    EXPECT_EQ(content->findChild(IDOMJobTkNode::eKindFeature, u"Size", "uri"), node);
    EXPECT_EQ(content->findChild(IDOMJobTkNode::eKindOption, u"Size", "uri"), nullptr);
    EXPECT_EQ(content->getBounds(true, true), emptyRect);

    auto generic = make<IDOMJobTkGenericNode>(classid::CDOMJobTkGenericNode);
    generic->addAttribute({nullptr, u"a"}, "1");
    shared_ptr<IEDLObject> copy;
    ASSERT_TRUE(generic->clone(copy, factory));
    QName name;
    EXPECT_EQ(dynamicCast<IDOMJobTkGenericNode>(copy)->getAttribute(0, name), "1");
    EXPECT_EQ(errorOf([&] { generic->getAttribute(1, name); }), 16);
}

} // namespace DIZ
