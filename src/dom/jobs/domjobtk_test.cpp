/*
 * Checks job tickets from single nodes up to whole inheritance chains, with small trees built in
 * memory and XML snippets as input. The fixture gives a test an empty `content` to fill, while its
 * helpers attach tickets to owners, wrap XML bodies and reduce a node to an integer. Most expected
 * values depend on order: which level is nearer, which entry came later, or where a replaced
 * setting ends up among its siblings. The tests therefore compare positions and prefixes as well
 * as values.
 */
#include "dom/jobs/domjobtk.h"

#include "dom/domclassid.h"
#include "dom/documents/domdocument.h"
#include "dom/nodes/dompage.h"
#include "dom/jobs/domjobtkreader.h"
#include "dom/domtest.h"

#include "controller/streams/edlstream.h"
#include "controller/text/textencoding.h"

namespace DIZ {

namespace {

class JobTicketTest : public DOMTest {
protected:
    template<class T> shared_ptr<T> make(const CClassID& id) { return createInstance<T>(factory, id); }
    shared_ptr<IDOMJobTkContent> content = make<IDOMJobTkContent>(classid::CDOMJobTkContent);

    // Gives the owner a ticket that sets the parameters in the namespace "uri".
    shared_ptr<IDOMJobTk> giveTicket(IDOMJobTkOwner& owner, const char* prefix, std::map<CEDLString, int> values) {
        auto ticket = make<IDOMJobTk>(classid::CDOMJobTk);
        ticket->setContent(make<IDOMJobTkContent>(classid::CDOMJobTkContent));
        auto ns = ticket->getContent()->declareNamespace(prefix, "uri");
        // The map hands over the names sorted, so "Copies" becomes a child before "Tray", whatever
        // order the caller wrote them in. A later check on the first node of a merged content
        // depends on this.
        for (const auto& [name, value] : values)
            ticket->getContent()->setParameterInit(ns, name, PValue(value));
        // A complete tree is what a ticket read from a package has, so later changes to these
        // tickets also show that completeness doesn't block them.
        ticket->getContent()->markTreeComplete();
        owner.setJobTicket(ticket);
        return ticket;
    }
    // A missing node and a node without a value both give -1, so a comparison with a positive
    // number also proves that the setting was found.
    static int valueOf(const shared_ptr<IDOMJobTkNode>& node) {
        return node && node->getValue() ? node->getValue()->getValue().getInt() : -1;
    }
    // The framework namespace is the default one, so elements without a prefix in the body belong
    // to the print schema. The prefix "k" stands for "uri", which the tests use for setting names.
    shared_ptr<IRAInputStream> ticketWith(const CEDLString& body) {
        const CEDLString xml = CEDLString("<PrintTicket version='1' xmlns:k='uri' xmlns='") + printSchemaFramework +
                               "' xmlns:xsd='" + xmlSchemaNamespace + "' xmlns:xsi='" + xmlSchemaInstanceNamespace +
                               "'>" + body + "</PrintTicket>";
        return IInputStream::createFromMemory(factory, xml.data(), int64_t(xml.size()), true, false);
    }
    static constexpr auto parameter = IDOMJobTkNode::eKindParameterInit;
};

} // namespace

TEST_F(JobTicketTest, eachPrefixIsDeclaredOnce) {
    content->addStandardNamespaces();
    EXPECT_EQ(content->getNamespaceCount(), 4u);
    // The four prefixes are taken by now, so a second call throws instead of being ignored.
    EXPECT_EQ(errorOf([&] { content->addStandardNamespaces(); }), 16);

    auto first = content->declareNamespace("a", "uri");
    EXPECT_EQ(content->declareNamespace("b", "uri"), first); // another name for it
    // A prefix that is in use is refused even when it is declared again for the same URI.
    EXPECT_EQ(content->declareNamespace("b", "uri"), nullptr);
    // There are four standard namespaces plus the one for "uri". The alias "b" adds no namespace
    // of its own.
    EXPECT_EQ(content->getNamespaceCount(), 5u);
    EXPECT_EQ(content->makeQName(u"x", "other").ns, nullptr);

    shared_ptr<IEDLObject> copy;
    ASSERT_TRUE(content->clone(copy, factory));
    auto copied = dynamicCast<IDOMJobTkContent>(copy);
    // The alias survives cloning: "b" leads to the namespace whose own prefix is "a". That
    // namespace is a new object, so clearing the copy's namespaces leaves the five of the source
    // alone.
    EXPECT_EQ(copied->findNamespaceByPrefix("b")->getPrefix(), "a");
    EXPECT_NE(copied->findNamespaceByPrefix("b"), first);
    copied->clearNamespaces();
    EXPECT_EQ(copied->getNamespaceCount(), 0u);
    EXPECT_EQ(content->getNamespaceCount(), 5u);
}

TEST_F(JobTicketTest, nodesKeepTheirKindAndLevel) {
    auto node = make<IDOMJobTkNode>(classid::CDOMJobTkNode);
    node->setKind(IDOMJobTkNode::eKindFeature);
    EXPECT_EQ(errorOf([&] { node->setKind(IDOMJobTkNode::eKindOption); }), 2);
    node->setName({content->declareNamespace("p", "uri"), u"Size"});
    EXPECT_EQ(node->getPrefixedName(), u"p:Size");

    content->setLevel(IDOMJobTkContent::eLevelDocument);
    // A level alone isn't enough. The content becomes valid when the child is appended, and that
    // fixes the level at eLevelDocument.
    EXPECT_FALSE(content->isValid());
    content->appendChild(node);
    EXPECT_TRUE(content->isValid());
    content->setLevel(IDOMJobTkContent::eLevelPage);
    EXPECT_EQ(content->getLevel(), IDOMJobTkContent::eLevelDocument);
    EXPECT_EQ(content->findChild(IDOMJobTkNode::eKindFeature, u"Size", "uri"), node);
    // The name exists, but on a Feature, and the kind has to match as well.
    EXPECT_EQ(content->findChild(IDOMJobTkNode::eKindOption, u"Size", "uri"), nullptr);
    EXPECT_EQ(content->getBounds(true, true), emptyRect);
    const auto option = make<IDOMJobTkNode>(classid::CDOMJobTkNode);
    option->setKind(IDOMJobTkNode::eKindOption);
    option->setName({content->findNamespaceByUri("uri"), u"A4"});
    node->appendChild(option);
    EXPECT_EQ(node->findChild(IDOMJobTkNode::eKindOption, option->getName()), option);
    // A search starts at the children, so the node itself is no candidate, and the Option below it
    // has another name.
    EXPECT_EQ(node->findChild(IDOMJobTkNode::eKindOption, node->getName()), nullptr);
    const auto text = make<IDOMJobTkGenericCharacterData>(classid::CDOMJobTkGenericCharacterData);
    text->setText(u"A");
    text->appendText(u"4");
    EXPECT_EQ(text->getNodeType(), eNodeJobTkGenericCharacterData);
    EXPECT_EQ(text->getText(), u"A4");

    auto generic = make<IDOMJobTkGenericNode>(classid::CDOMJobTkGenericNode);
    generic->addAttribute({nullptr, u"a"}, "1");
    shared_ptr<IEDLObject> copy;
    ASSERT_TRUE(generic->clone(copy, factory));
    QName name;
    EXPECT_EQ(dynamicCast<IDOMJobTkGenericNode>(copy)->getAttribute(0, name), "1");
    // The node has one attribute, so index 1 is just past the end and throws.
    EXPECT_EQ(errorOf([&] { generic->getAttribute(1, name); }), 16);
}

// A caller's node that can't be copied.
class UniqueNode : public IDOMNode {
public:
    // The class ID and the type are borrowed from the visual root, so the ticket code sees neither
    // an element nor a value here.
    const CClassID& getClassID() const override { return classid::CDOMVisualRoot; }
    eDOMNodeType getNodeType() const override { return eNodeVisualRoot; }
    bool clone(shared_ptr<IEDLObject>&, IEDLClassFactory*) override { throwError(errIO); }
};

TEST_F(JobTicketTest, settingsThatCannotBeCopiedAreNotMerged) {
    content->appendChild(new CRCObjectSingle<CDOMNodeSingle<UniqueNode>>);
    shared_ptr<IDOMJobTkContent> merged;
    // With no winning content, `content` is the base that gets cloned, and the error from its
    // child ends the merge. `merged` stays null because it is assigned after the copying has
    // succeeded.
    EXPECT_FALSE(mergeContents(merged, nullptr, content, factory));
    EXPECT_FALSE(merged);
}

TEST_F(JobTicketTest, lowerLevelsWinOverHigherOnes) {
    auto sequence = make<IDOMDocumentSequence>(classid::CDOMDocumentSequence);
    auto document = make<IDOMFixedDocument>(classid::CDOMFixedDocument);
    auto page = make<IDOMFixedPage>(classid::CDOMFixedPage);
    sequence->appendChild(document);
    document->appendChild(page);
    giveTicket(*sequence, "job", {{"Copies", 1}, {"Tray", 2}});
    auto ticket = giveTicket(*page, "page", {{"Copies", 3}});

    // Returns the value of "Paper" as prefix and name, which shows whose namespace object the
    // value refers to.
    const auto prefixOf = [](const IDOMJobTkContent& settings) {
        const CNamedObject name =
            settings.findChild(parameter, u"Paper", "uri")->getValue()->getValue().getObjectString();
        return dynamicCast<IEDLNamespace>(name.object)->getPrefix() + ":" + dizWideToUtf8String(name.name);
    };
    CNamedObject paper;
    paper.object = ticket->getContent()->findNamespaceByUri("uri");
    paper.name = u"A4";
    ticket->getContent()->setParameterInit(ticket->getContent()->findNamespaceByUri("uri"), "Paper", PValue(paper));
    EXPECT_EQ(prefixOf(*ticket->getContent()), "page:A4");

    // The document between them has no ticket.
    EXPECT_EQ(valueOf(ticket->findNodeByName(parameter, u"Copies", "uri")), 3);
    EXPECT_EQ(valueOf(ticket->findNodeByName(parameter, u"Tray", "uri")), 2);
    // The name carries the page ticket's namespace object, but the match is in the sequence's
    // ticket, which has its own object for "uri". It works because names compare by URI.
    EXPECT_EQ(valueOf(ticket->findNode(parameter, {ticket->getContent()->findNamespaceByUri("uri"), u"Tray"})), 2);
    shared_ptr<IDOMJobTkContent> merged;
    ASSERT_TRUE(ticket->mergeWithAncestors(merged, false));
    // The sequence's content is the base, with Copies and Tray. The page's Copies replaces the
    // first of these and goes to the end, so Tray with its 2 is now in front.
    EXPECT_EQ(valueOf(merged->getFirstNode()), 2);
    EXPECT_EQ(valueOf(merged->findChild(parameter, u"Copies", "uri")), 3);
    // The page wrote "page:Copies", but the merged content declares "uri" under the prefix "job".
    // The name inside the Paper value is moved over in the same way.
    EXPECT_EQ(merged->findChild(parameter, u"Copies", "uri")->getPrefixedName(), u"job:Copies");
    EXPECT_EQ(prefixOf(*merged), "job:A4");

    auto clone = cloneJobTicket(ticket, factory);
    // The clone has its own content, so its 4 doesn't reach the original, which still has 3.
    clone->getContent()->setParameterInit(merged->findNamespaceByUri("uri"), "Copies", PValue(4));
    EXPECT_EQ(valueOf(clone->findNodeByName(parameter, u"Copies", "uri")), 4);
    EXPECT_EQ(valueOf(ticket->findNodeByName(parameter, u"Copies", "uri")), 3);

    content = ticket->getContent();
    content->selectFeatureOption(content->declareNamespace("o", "other"), "F", content->qnameFromPrefixedName("o:A"));
    // The Feature "F" is there already, so its Option gets the new name and no second Option is
    // added.
    content->selectFeatureOption(content->findNamespaceByUri("other"), "F", content->qnameFromExpandedName("uri|B"));
    shared_ptr<IDOMJobTkContent> extracted;
    ASSERT_TRUE(ticket->extractNamespace("other", extracted));
    // "F" is the one top-level node in "other"; Copies and Paper are in "uri" and stay behind. The
    // Option comes along although it is in "uri", because names below the top level aren't tested.
    EXPECT_EQ(extracted->firstChild(), extracted->lastChild());
    EXPECT_TRUE(extracted->findChild(IDOMJobTkNode::eKindOption, u"B", "uri"));
    EXPECT_FALSE(extracted->findChild(IDOMJobTkNode::eKindOption, u"A", "other"));
}

TEST_F(JobTicketTest, aPrintTicketIsReadWithAllThatItHolds) {
    ASSERT_TRUE(readPrintTicket(*content, ticketWith(R"(
        <Feature name='k:Size'><Option name='k:Custom'>
          <ScoredProperty name='k:Width'><ParameterRef name='k:W'/></ScoredProperty>
          <ScoredProperty name='k:Kind'><Value xsi:type='xsd:QName'>k:Plain</Value></ScoredProperty>
        </Option></Feature>
        <ParameterInit name='k:W'><Value xsi:type='xsd:integer'> 4&#50; </Value></ParameterInit>
        <ParameterInit name='k:Loop'><ParameterRef name='k:Loop'/></ParameterInit>
        <k:own xmlns:k='other' a='1'>x&amp;y<Property name='k:Hidden'/></k:own>)"),
                                "ticket"));
    const auto scored = [&](const char16_t* name) {
        return content->findChild(IDOMJobTkNode::eKindScoredProperty, name, "uri");
    };
    EXPECT_EQ(content->getVersion(), 1);
    // Width refers to the parameter W, which comes later in the XML. The reference is resolved
    // when the value is asked for, and " 4&#50; " is read as 42.
    EXPECT_EQ(valueOf(scored(u"Width")), 42);
    EXPECT_EQ(scored(u"Kind")->getValue()->getValue().getObjectString().name, u"Plain");
    // Loop refers to itself. One reference is followed, which leads to another reference instead
    // of a value, so the result is null.
    EXPECT_FALSE(content->findChild(parameter, u"Loop", "uri")->getValue());
    const auto generic = dynamicCast<IDOMJobTkGenericNode>(content->getLastChild());
    // The element binds "k" to "other" for itself, which overrides the outer binding to "uri".
    EXPECT_EQ(generic->getName().ns, content->findNamespaceByUri("other"));
    // The text and the character reference are joined in one node. It is the last child, so the
    // Property after it in the XML hasn't been appended behind it.
    EXPECT_EQ(dynamicCast<IDOMJobTkGenericCharacterData>(generic->getLastChild())->getText(), u"x&y");

    const auto other = make<IDOMJobTkContent>(classid::CDOMJobTkContent);
    // The local name of the type is "integer", but "k" isn't bound to the XML Schema namespace, so
    // the type is refused.
    EXPECT_EQ(errorOf([&] { readPrintTicket(*other, ticketWith("<Value xsi:type='k:integer'/>"), "ticket"); }), 1008);
}

TEST_F(JobTicketTest, settingsAreTakenOverFromAStream) {
    EXPECT_TRUE(content->readFromStream(ticketWith(R"(
        <Feature name='k:Outer'><Feature name='k:Inner'><Option name='k:A'/></Feature><Option name='k:B'>
          <ScoredProperty name='k:Dropped'><Value>1</Value></ScoredProperty></Option></Feature>)")));
    // The unclosed element makes the second read fail, yet the parameter N and the new option C
    // that precede it are taken over.
    EXPECT_FALSE(content->readFromStream(ticketWith(R"(
        <ParameterInit name='k:N'><Value xsi:type='xsd:integer'>7</Value></ParameterInit>
        <Feature name='k:Inner'><Option name='k:C'/></Feature><broken>)")));
    CEDLWString settings;
    // Collects the top-level nodes and the first child of each. The first child of a parameter is
    // a value, so the cast gives null and it adds nothing.
    for (IDOMNode* node = content->firstChild(); node; node = node->nextSibling())
        for (IDOMNode* named : {node, node->firstChild()})
            if (auto* element = dynamic_cast<IDOMJobTkNode*>(named))
                settings += element->getPrefixedName() + u" ";
    // The nested Inner has become a top-level feature, and its option A was replaced by C without
    // changing its place.
    EXPECT_EQ(settings, u"k:Inner k:C k:Outer k:B k:N ");
    EXPECT_EQ(valueOf(content->findChild(parameter, u"N", "uri")), 7);
    EXPECT_FALSE(content->readFromFile("/no/such/ticket.xml"));
}

TEST_F(JobTicketTest, optionStringsBecomeFeaturesAndParameters) {
    // In the first case "flate_c" picks an option for colour images and "res_g=150" sets a number
    // for gray ones. Names that aren't recognised, such as "level12" or the upper-case "FLATE",
    // become features with the option ON. A repeated setting keeps its place: "a=1;a=x=y" leaves
    // one parameter with the value "x=y". A backslash keeps the next character from acting as a
    // separator.
    const struct {
        const char* options;
        const char16_t* settings; // features with a colon, parameters with an equals sign
    } cases[] = {
        {"flate_c;average_g;res_g=150;jpegquality=80",
         u"ImageCompressionColor:flate ImageDownsampleModeGray:average ImageDownsampleResGray=150 JPEGQuality=80 "},
        {"level3;level12;FLATE;", u"Level:3 level12:ON FLATE:ON "},
        {"nomask;predictor_m;usebmask", u"MaskedImages:usebmask PredictorMono:ON "},
        {"autorotatepages=Yes", u"autorotatepages:ON "},
        {"autorotatepages=2", u"autorotatepages:OFF "},
        {"a=1;a=x=y;b;b=c", u"a=x=y b:c "},
        {"a\\;b\\\\=c\\", u"a;b\\=c "},
        {";;", u":ON "},
    };
    for (const auto& c : cases) {
        const auto ticket = make<IDOMJobTkContent>(classid::CDOMJobTkContent);
        ASSERT_TRUE(ticket->applyOptionString(c.options));
        CEDLWString settings;
        for (IDOMNode* child = ticket->firstChild(); child; child = child->nextSibling()) {
            // The cast needs children that are print schema elements, which is what the option
            // string adds to an empty content.
            const auto& node = static_cast<IDOMJobTkNode&>(*child);
            EXPECT_EQ(node.getName().ns->getURI(), pipelineNamespace);
            settings += node.getName().localName;
            if (node.getKind() == parameter)
                settings += u"=" + node.getValue()->getValue().getWideString() + u" ";
            else
                settings += u":" + static_cast<IDOMJobTkNode&>(*node.firstChild()).getName().localName + u" ";
        }
        EXPECT_EQ(settings, c.settings) << c.options;
    }
}

} // namespace DIZ
