// Which layers are seen, and editing them.
#include "drunvexa/optionalcontent.h"

#include "drunvexa/idrunvexa.h"
#include "common/pdfobjects/pdfobjectstore.h"

#include "controller/testerrors.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"

#include <gtest/gtest.h>

using namespace DIZ;
using namespace DrunVexa;

namespace {

using Configuration = IOptionalContentConfiguration;
using Expression = IOptionalContentVisibilityExpression;

// Each test starts from one document with a single configuration, which is also its default, and
// two layers that no list mentions. Tests change these objects directly and then ask the content
// what is visible, so an edit made through a, b or configuration has to show in content without
// being handed over again.
class OptionalContent : public testing::Test {
protected:
    // Declared first because factory below is a bare pointer into it. Members are built in this
    // order and destroyed in reverse, so the root outlives everything made with the factory.
    shared_ptr<IDrunVexa> root = IDrunVexa::create();
    IEDLClassFactory* const factory = root.get();
    shared_ptr<Configuration> configuration = Configuration::create(factory, nullptr, {});
    // The same configuration is passed twice: as the default and as the only entry in the list of
    // configurations.
    shared_ptr<IOptionalContent> content =
        IOptionalContent::create(factory, nullptr, {}, configuration, {configuration});
    // Two layers with no word said of them yet.
    shared_ptr<IOptionalContentGroup> a = IOptionalContentGroup::createNew(factory, "A");
    shared_ptr<IOptionalContentGroup> b = IOptionalContentGroup::createNew(factory, "B");

    OptionalContent() {
        content->addGroup(a);
        content->addGroup(b);
    }
    // For none, view, print and export.
    CEDLString seen(const shared_ptr<IOptionalContentGroup>& group) {
        // The order of the signs is fixed. "+-+-", for example, means seen without an event and in
        // print, but hidden for view and export.
        CEDLString text;
        for (const eOptionalContentEvent event :
             {eOptionalContentNone, eOptionalContentView, eOptionalContentPrint, eOptionalContentExport})
            text += content->isVisible(group, event) ? "+" : "-";
        return text;
    }
};

} // namespace

TEST_F(OptionalContent, listsCountAgainstTheBaseState) {
    // The last column shows which list wins. With a base of on only the off list matters, so a
    // group in both lists is hidden; with a base of off only the on list matters, so the same
    // group is seen. Unchanged shows a group in both lists or in neither, and hides one that is
    // just in the off list.
    struct {
        Configuration::eBaseState base;
        bool on, off, visible;
    } cases[] = {
        {Configuration::eBaseOn, false, false, true},        {Configuration::eBaseOn, true, true, false},
        {Configuration::eBaseOff, false, false, false},      {Configuration::eBaseOff, true, true, true},
        {Configuration::eBaseUnchanged, false, false, true}, {Configuration::eBaseUnchanged, true, true, true},
        {Configuration::eBaseUnchanged, false, true, false},
    };
    for (const auto& c : cases) {
        configuration->setBaseState(c.base);
        // Both lists are written in every round, even when empty, because all cases share one
        // configuration and would otherwise inherit the groups of the case before.
        configuration->setOnGroups(c.on ? Configuration::Groups{a->getReference()} : Configuration::Groups{});
        configuration->setOffGroups(c.off ? Configuration::Groups{a->getReference()} : Configuration::Groups{});
        // Asked without an event, so that the answer comes from the base state and the lists
        // alone.
        EXPECT_EQ(content->isVisible(a, eOptionalContentNone), c.visible) << c.base << c.on << c.off;
    }
}

TEST_F(OptionalContent, usageDecidesForItsEvent) {
    const auto usage = IOptionalContentGroupUsage::create(factory);
    a->setUsage(usage);
    // An application ties an event to the usage categories that are consulted for it. There is
    // none for export here, so the last sign of each result shows what export does without one.
    const auto forView = IOptionalContentGroupUsageApplication::createNew(factory, eOptionalContentView);
    const auto forPrint = IOptionalContentGroupUsageApplication::createNew(factory, eOptionalContentPrint);
    forView->setCategories({IOptionalContentGroupUsage::eView});
    forPrint->setCategories({IOptionalContentGroupUsage::ePrint});
    // Both layers are named, but just a gets a usage. That makes b the control: being listed in an
    // application must not change a layer with nothing to apply.
    for (const auto& application : {forView, forPrint})
        application->setGroups({a->getReference(), b->getReference()});
    // The configuration keeps these very objects, so the later calls of setCategories on forPrint
    // count at once.
    configuration->setUsageApplications({forView, forPrint});
    EXPECT_EQ(seen(a), "++++");
    usage->setViewState(eUsageOff);
    EXPECT_EQ(seen(a), "+---"); // what isn't seen isn't printed
    // A print state of its own outweighs the hidden view for printing alone; view and export stay
    // hidden.
    usage->setPrint(eUsageOn, "Watermark");
    EXPECT_EQ(seen(a), "+-+-");
    EXPECT_EQ(seen(b), "++++"); // has no usage
    // Undecided takes the view state out of the decision, so view and export fall back to the
    // visible default, while print is now hidden by its own state.
    usage->setViewState(eUsageUndecided);
    usage->setPrint(eUsageOff, "");
    EXPECT_EQ(seen(a), "++-+");
    // The usage says nothing of zoom or user, and its print state no longer counts because ePrint
    // is not among the categories. Nothing is left to hide the layer.
    forPrint->setCategories({IOptionalContentGroupUsage::eZoom, IOptionalContentGroupUsage::eUser});
    EXPECT_EQ(seen(a), "++++");
    // Language differs from zoom and user: a usage with no language set hides the layer for the
    // event, and the preferred language set next shows it again.
    forPrint->setCategories({IOptionalContentGroupUsage::eLanguage});
    EXPECT_EQ(seen(a), "++-+");
    usage->setLanguage("de", true);
    EXPECT_EQ(seen(a), "++++");
    // The clone is asked through the reference, since it is looked up by identity and not by the
    // object a. The same signs show that usage and applications came along.
    EXPECT_EQ(seen(content->clone()->getGroup(a->getReference())), "++++");
}

TEST_F(OptionalContent, groupsOfOtherIntentsDontTakePart) {
    a->setIntent("Design");
    // The off list names a, yet the next check sees it: a group whose intent the configuration
    // doesn't share is not governed by its lists.
    configuration->setOffGroups({a->getReference()});
    EXPECT_TRUE(content->isVisible(a, eOptionalContentView));
    configuration->setIntents({"View", "Design"});
    EXPECT_FALSE(content->isVisible(a, eOptionalContentView));
    configuration->setIntent("All");
    EXPECT_FALSE(content->isVisible(a, eOptionalContentView));
    // With no intents at all, hasIntent finds no match for "Design", so the off list stops
    // counting again.
    configuration->setIntents({});
    EXPECT_TRUE(content->isVisible(a, eOptionalContentView));
}

TEST_F(OptionalContent, membershipAndExpressions) {
    const auto hidden = IOptionalContentGroup::createNew(factory, "hidden");
    const auto foreign = IOptionalContentGroup::createNew(factory, "foreign");
    content->addGroup(hidden);
    content->addGroup(foreign);
    content->setDefaultState(hidden, false);
    foreign->setIntent("Design");
    // Three kinds of member: one that is on, one that is off, and one that takes no part because
    // of its intent. The last is what makes undecided results possible below.
    const auto on = a->getReference(), off = hidden->getReference(), none = foreign->getReference();
    struct {
        // With {on, off} the signs are "-++-": not all are on, one is on, one is off, not all are
        // off. A group that takes no part is left out before the policy is applied, so {none}
        // behaves like an empty list and {off, none} like {off}.
        IOptionalContentDetails::Groups groups;
        const char* visible; // for all on, any on, any off, all off
    } memberships[] = {
        {{}, "++++"}, {{on}, "++--"}, {{off}, "--++"}, {{on, off}, "-++-"}, {{none}, "++++"}, {{off, none}, "--++"},
    };
    for (const auto& c : memberships) {
        CEDLString visible;
        for (const eMembershipPolicy policy :
             {eMembershipAllOn, eMembershipAnyOn, eMembershipAnyOff, eMembershipAllOff}) {
            const auto details = IOptionalContentDetails::create(c.groups, policy);
            visible += details->isVisible(eOptionalContentView, content) ? "+" : "-";
        }
        EXPECT_EQ(visible, c.visible) << c.groups.size();
    }

    const auto isOn = Expression::create(on), isOff = Expression::create(off), isOut = Expression::create(none);
    // Evaluation has three results. Undecided operands are skipped by and and or, so {isOn, isOut}
    // is on and {isOff, isOut} is off; if every operand is undecided, so is the result, and its
    // negation too. Without operands both and and or are on.
    struct {
        Expression::eType type;
        Expression::Operands operands;
        eUsageState state;
    } expressions[] = {
        {Expression::eNot, {isOff}, eUsageOn},
        {Expression::eNot, {isOut}, eUsageUndecided},
        {Expression::eAnd, {}, eUsageOn},
        {Expression::eAnd, {isOn, isOff}, eUsageOff},
        {Expression::eAnd, {isOn, isOut}, eUsageOn},
        {Expression::eOr, {}, eUsageOn},
        {Expression::eOr, {isOff, isOut}, eUsageOff},
        {Expression::eOr, {isOut, isOut}, eUsageUndecided},
        {Expression::eOr, {isOff, isOn, isOut}, eUsageOn},
    };
    for (const auto& c : expressions)
        EXPECT_EQ(Expression::create(c.type, c.operands)->evaluate(*content, eOptionalContentView), c.state)
            << c.type << c.operands.size();
    // Worked from the inside: on and off gives off, its negation gives on, and off or on gives on.
    const auto nested = Expression::createOr({isOff, Expression::createNot(Expression::createAnd({isOn, isOff}))});
    EXPECT_EQ(nested->evaluate(*content, eOptionalContentView), eUsageOn);
    // Negation takes exactly one operand, and that must not be null; both mistakes are reported
    // when the expression is made, not when it is evaluated.
    EXPECT_EQ(errorOf([&] { Expression::create(Expression::eNot, {isOn, isOn}); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { Expression::createNot(nullptr); }), errBadArguments);

    // Made with a document, it remembers how things were.
    const auto details = IOptionalContentDetails::create({off}, eMembershipAnyOn, nullptr, content.get());
    // The layer is turned on only after the details were made. Asked with no content they still
    // answer from the remembered off state; asked with the content they follow the present one.
    content->setDefaultState(hidden, true);
    EXPECT_FALSE(details->isVisible(eOptionalContentView, nullptr));
    EXPECT_TRUE(details->isVisible(eOptionalContentView, content));
    // Groups and policy are equal here, so the hashes can differ only by the expression.
    EXPECT_NE(IOptionalContentDetails::create({}, eMembershipAllOn, isOn)->hash(),
              IOptionalContentDetails::create({}, eMembershipAllOn, isOff)->hash());
}

TEST_F(OptionalContent, membershipIsEditedInEachCopyAlone) {
    content->setDefaultState(b, false);
    const auto details = IOptionalContentDetails::create({}, eMembershipAllOn);
    // The second a adds nothing, which is why two groups are counted and not three. Adding a group
    // twice is not an error, unlike removing one that isn't there.
    for (const auto& group : {a, b, a})
        details->addGroup(group->getReference());
    EXPECT_EQ(details->getGroups().size(), 2u);
    const auto copy = details->clone();
    EXPECT_EQ(copy->hash(), details->hash());
    // Now the copy asks for any group on, which a satisfies, while the original still asks for all
    // on and fails because of b. The policy is part of the hash as well.
    copy->setPolicy(eMembershipAnyOn);
    EXPECT_TRUE(copy->isVisible(eOptionalContentView, content));
    EXPECT_FALSE(details->isVisible(eOptionalContentView, content));
    EXPECT_NE(copy->hash(), details->hash());
    // With b gone, a is the only member left and all on holds.
    details->removeGroup(b->getReference());
    EXPECT_TRUE(details->isVisible(eOptionalContentView, content));
    EXPECT_EQ(errorOf([&] { details->removeGroup(b->getReference()); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { details->addGroup(nullptr); }), errUndefined);
    // The expression takes precedence over the groups: the list holds just a, which is on, but the
    // expression asks b, which is off.
    details->setVisibilityExpression(Expression::create(b->getReference())->clone());
    EXPECT_FALSE(details->isVisible(eOptionalContentView, content));
}

TEST_F(OptionalContent, groupsMoveBetweenDocuments) {
    // A group made by the content itself is also entered in the order of the configuration. The
    // layers from addGroup are not, so the order has one entry and not three.
    const auto made = content->createGroup("Made", false);
    const Configuration::Order order = configuration->getOrder();
    ASSERT_EQ(order.size(), 1u);
    EXPECT_TRUE(order[0].group->equals(made->getReference()));
    const auto forPrint = IOptionalContentGroupUsageApplication::createNew(factory, eOptionalContentPrint);
    forPrint->setGroups({made->getReference()});
    configuration->setUsageApplications({forPrint});

    // The target starts with nothing listed and no usage applications, so all that is found there
    // later came with the group.
    const auto theirs = Configuration::create(factory, nullptr, {});
    const auto other = IOptionalContent::create(factory, nullptr, {}, theirs, {theirs});
    // The off state, the place in the order and the usage application have to follow the group, or
    // it would show up or print differently in the target.
    other->addGroupFrom(made, content);
    EXPECT_FALSE(other->isVisible(made->getReference(), eOptionalContentView));
    EXPECT_EQ(theirs->getOrder().size(), 1u);
    ASSERT_EQ(theirs->getUsageApplications().size(), 1u);
    EXPECT_TRUE(theirs->getUsageApplications()[0]->containsGroup(made->getReference()));
    // A group already present is refused, so moving it again cannot double its entries.
    EXPECT_EQ(errorOf([&] { other->addGroupFrom(made, content); }), errBadArguments);
    // What applies to the groups of both documents is not listed twice.
    const auto more = content->createGroup("More", true);
    forPrint->addGroup(more->getReference());
    configuration->setUsageApplications({forPrint});
    other->addGroupFrom(more, content);
    ASSERT_EQ(theirs->getUsageApplications().size(), 1u);
    EXPECT_TRUE(theirs->getUsageApplications()[0]->containsGroup(more->getReference()));

    // Removing must also clear what addGroupFrom entered, or the off list and the application
    // would name a group the document no longer has. Asking for its visibility is then an error
    // and not a default answer.
    other->removeGroup(made);
    EXPECT_TRUE(theirs->getOffGroups().empty());
    EXPECT_FALSE(theirs->getUsageApplications()[0]->containsGroup(made->getReference()));
    EXPECT_EQ(errorOf([&] { other->isVisible(made->getReference(), eOptionalContentView); }),
              errOptionalContentNotFound);

    // A layer that nobody lists stays as it was where the base state differs.
    configuration->setBaseState(Configuration::eBaseOff);
    // Layer a is in neither list and hidden only by the base state of its source. The target's
    // base is on, so copying list entries alone would make it visible.
    other->addGroupFrom(a, content);
    EXPECT_FALSE(other->isVisible(a, eOptionalContentNone));
    // The reverse case: b is visible only by the base state of its source, and the target would
    // hide whatever it doesn't list as on.
    theirs->setBaseState(Configuration::eBaseOff);
    configuration->setBaseState(Configuration::eBaseOn);
    other->addGroupFrom(b, content);
    EXPECT_TRUE(other->isVisible(b, eOptionalContentNone));
}

TEST_F(OptionalContent, groupsStayHiddenOrSeenAmongOtherIntents) {
    const auto group = content->createGroup("Design", false);
    group->setIntents({"Design"});
    // With "All" the group takes part at the source and is hidden, while a target with "View"
    // would ignore its off state and show it. With "View" it is ignored and seen at the source,
    // while a target with "All" would make it take part.
    for (const char* theirs : {"All", "View"}) {
        configuration->setIntents({theirs});
        const auto own = Configuration::create(factory, nullptr, {});
        // One side has to be a string object, since comparing two character pointers would compare
        // addresses and not text.
        own->setIntents({theirs == CEDLString("All") ? "View" : "All"});
        const auto other = IOptionalContent::create(factory, nullptr, {}, own, {own});
        const bool isSeen = content->isVisible(group, eOptionalContentView);
        // A clone is moved so the group at the source can be asked again afterwards. It keeps the
        // identity, so the reference of the original finds it in both documents.
        const auto moved = group->clone();
        other->addGroupFrom(moved, content);
        EXPECT_EQ(other->isVisible(moved, eOptionalContentView), isSeen) << theirs;
        // What is hidden with the group goes by this, too.
        const auto opposite = Expression::createNot(Expression::create(group->getReference()));
        // Visibility alone can't tell a group that is on from one that takes no part, since both
        // are seen. Negated, the first gives off and the second stays undecided, so this catches a
        // target that merely turned the group on.
        EXPECT_EQ(opposite->evaluate(*other, eOptionalContentView), opposite->evaluate(*content, eOptionalContentView));
    }
}

TEST_F(OptionalContent, nodesGoIntoLayers) {
    const shared_ptr<IDOMGroup> page = IDOMGroup::create(factory), inner = IDOMGroup::create(factory);
    // The node needs its parent before layers are applied, because the second one changes what the
    // parent holds.
    page->appendChild(inner);
    EXPECT_EQ(content->applyGroupToNode(inner, a), inner);
    // A node carries one layer setting, and inner already has that of a. So a new group is wrapped
    // around it for b, takes its place in the page and is returned in its stead.
    const auto outer = dynamicCast<IDOMGroup>(content->applyGroupToNode(inner, b));
    ASSERT_TRUE(outer);
    EXPECT_EQ(page->getFirstChild(), outer);
    EXPECT_EQ(outer->getFirstChild(), inner);
    EXPECT_TRUE(outer->getOptionalContentDetails()->getGroups()[0]->equals(b->getReference()));
}

TEST_F(OptionalContent, anotherConfigurationMayBecomeTheDefault) {
    const auto other = Configuration::create(factory, nullptr, {});
    other->setBaseState(Configuration::eBaseOff);
    other->setOffGroups({b->getReference()});
    // The default can't be removed. It takes setDefaultConfiguration to name another before this
    // one can go.
    EXPECT_EQ(errorOf([&] { content->removeConfiguration(configuration); }), errBadArguments);
    // Base off would hide a, but the new default sees it, as the message below says; b stays
    // hidden because the off list names it. The new default also joins the configurations, so one
    // remains after the removal.
    content->setDefaultConfiguration(other);
    EXPECT_TRUE(content->isVisible(a, eOptionalContentNone)) << "A default configuration starts with all layers on.";
    EXPECT_FALSE(content->isVisible(b, eOptionalContentNone));
    content->removeConfiguration(configuration);
    EXPECT_EQ(content->getConfigurations().size(), 1u);
    EXPECT_EQ(errorOf([&] { content->removeConfiguration(configuration); }), errUndefined);
}

// What is written reads back the same.
TEST_F(OptionalContent, storesForWritingBuildTheSameContent) {
    a->setUsage(IOptionalContentGroupUsage::create(factory));
    a->getUsage()->setPrint(eUsageOff, "Draft");
    a->getUsage()->setZoom(0.5f, 4);
    a->getUsage()->setUser("Ind", {"Ann", "Zo\xc3\xab"});
    a->getUsage()->setPageElement("L");
    a->getUsage()->setLanguage("de-AT", true);
    const auto forPrint = IOptionalContentGroupUsageApplication::createNew(factory, eOptionalContentPrint);
    forPrint->setCategories({IOptionalContentGroupUsage::ePrint});
    forPrint->setGroups({a->getReference()});
    configuration->setUsageApplications({forPrint});
    // Reads as a list labelled "Layers" that holds a and then an unlabelled list with just b,
    // which covers labels, groups and nesting at once.
    configuration->setOrder({{nullptr, "Layers", {{a->getReference(), {}, {}}, {nullptr, "", {{b->getReference()}}}}}});
    // The second set is empty on purpose: it has to survive, so that two sets are read back.
    configuration->setRadioButtonGroups({{a->getReference(), b->getReference()}, {}});
    configuration->setName("Screen");
    configuration->setCreator("Vexa");
    configuration->setListMode(Configuration::eVisiblePages);
    configuration->setLockedGroups({b->getReference()});
    configuration->setIntent("View");
    content->addConfiguration(Configuration::create(factory, nullptr, {}));

    CObjectStoreList all;
    IOptionalContent::CStores stores;
    // The main store is returned, and the stores it depends on are added to the list. They come
    // unsorted, while building content anew wants them by kind.
    stores.properties = content->prepareStoreForWriting(all);
    CObjectStoreList layers;
    content->collectStores(layers);
    EXPECT_EQ(layers.size(), 3u) << "two groups and a usage";
    // The kind is told by keys that this test is sure to have set: the usage is known by Print,
    // for instance, which is there only because setPrint was called above. Configurations are what
    // remains, so a usage without Print would wrongly end up among them.
    for (const auto& store : all) {
        const auto dictionary = dynamicCast<IPDFDictionary>(store->getRoot());
        if (dictionary->get("Type"))
            stores.groups.push_back(store);
        else if (dictionary->get("Print"))
            stores.usages.push_back(store);
        else if (dictionary->get("Event"))
            stores.usageApplications.push_back(store);
        else
            stores.configurations.push_back(store);
    }
    // From here on content is built from the stores alone. The old a and b still serve to look
    // things up, since their references keep the same identity.
    content = IOptionalContent::create(factory, stores);
    EXPECT_EQ(content->getGroups().size(), 2u);
    // Only print is hidden, which takes the usage, the application and its category all to be read
    // back and linked again.
    EXPECT_EQ(seen(content->getGroup(a->getReference())), "++-+");
    const shared_ptr<IOptionalContentGroupUsage> usage = content->getGroup(a->getReference())->getUsage();
    float least = 0, most = 0;
    usage->getZoom(least, most);
    EXPECT_EQ(least, 0.5f);
    EXPECT_EQ(most, 4);
    CEDLString type;
    EXPECT_EQ(usage->getUser(type), (std::vector<CEDLString>{"Ann", "Zo\xc3\xab"}));
    EXPECT_EQ(type, "Ind");
    EXPECT_EQ(usage->getPageElement(), "L");
    EXPECT_EQ(usage->getLanguage() + usage->getPrintSubtype(), "de-ATDraft");
    EXPECT_TRUE(usage->isLanguagePreferred());
    EXPECT_EQ(content->getConfigurations().size(), 2u);
    const shared_ptr<Configuration> read = content->getDefaultConfiguration();
    EXPECT_EQ(read->getName() + read->getCreator(), "ScreenVexa");
    EXPECT_EQ(read->getListMode(), Configuration::eVisiblePages);
    EXPECT_TRUE(read->hasIntent("View"));
    ASSERT_EQ(read->getLockedGroups().size(), 1u);
    EXPECT_TRUE(read->getLockedGroups()[0]->equals(b->getReference()));
    const shared_ptr<IOptionalContentGroupUsageApplication> application = read->getUsageApplications().at(0);
    EXPECT_EQ(application->getEvent(), eOptionalContentPrint);
    EXPECT_TRUE(application->hasCategory(IOptionalContentGroupUsage::ePrint));
    // All the categories asked for must be there; ePrint alone is not enough.
    EXPECT_FALSE(application->hasCategories({IOptionalContentGroupUsage::ePrint, IOptionalContentGroupUsage::eView}));
    const Configuration::Order order = content->getDefaultConfiguration()->getOrder();
    ASSERT_EQ(order.size(), 1u);
    EXPECT_EQ(order[0].label, "Layers");
    ASSERT_EQ(order[0].children.size(), 2u);
    EXPECT_TRUE(order[0].children[1].children.at(0).group->equals(b->getReference()));
    EXPECT_EQ(content->getDefaultConfiguration()->getRadioButtonGroups().size(), 2u);

    // The group still refers to its usage, but the store is no longer supplied. That has to fail
    // and not quietly yield a group without usage.
    stores.usages.clear();
    EXPECT_EQ(errorOf([&] { IOptionalContent::create(factory, stores); }), errInvalidOptionalContent);
}
