// A document's layers as a whole: which are on for an event, and editing them.
#include "drunvexa/optionalcontent.h"

#include "drunvexa/document.h"
#include "drunvexa/pdfdoc/objectstoredict.h"
#include "drunvexa/pdfdoc/layers/optionalcontentgroup.h"

#include "controller/edlerror.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"

#include <algorithm>
#include <map>
#include <set>

using namespace DIZ;

namespace DrunVexa {

namespace {

using Configuration = IOptionalContentConfiguration;

// The groups are held twice, as a list that keeps their order and as an index by identity. Both
// change together in addGroup and removeGroup. Methods call each other while they hold m_lock, so
// it has to be one that a thread can take again.
class COptionalContent : public IOptionalContent, public CObjectStoreDictImplementation {
public:
    void initialise(const Groups& groups, const shared_ptr<Configuration>& defaultConfiguration,
                    const Configurations& configurations) {
        // Going through addGroup fills the index, too, and refuses a group that is given twice.
        for (const auto& group : groups)
            addGroup(group);
        m_defaultConfiguration = defaultConfiguration;
        m_configurations = configurations;
    }

    shared_ptr<IOptionalContent> clone() override {
        CEDLLock lock(m_lock);
        Groups groups;
        for (const auto& group : m_groups)
            groups.push_back(group->clone());
        shared_ptr<Configuration> defaultConfiguration;
        Configurations configurations;
        // The default has to be the very object in the copied list, because it is recognised by
        // its pointer. A separate clone of it would make create throw.
        for (const auto& configuration : m_configurations) {
            configurations.push_back(configuration->clone());
            if (configuration == m_defaultConfiguration)
                defaultConfiguration = configurations.back();
        }
        const shared_ptr<IOptionalContent> copy =
            create(getFactory(), copyStore(), groups, defaultConfiguration, configurations);
        // A new object knows of no removed groups. The cloned configurations may still have them
        // in their order, so the copy must know what to leave out when it is written.
        static_cast<COptionalContent&>(*copy).m_removed = m_removed;
        return copy;
    }

    // ----- visibility

    bool isVisible(const shared_ptr<IOptionalContentGroupReference>& group, eOptionalContentEvent event,
                   const shared_ptr<Configuration>& configuration) override {
        // A reference to an unknown group throws here, and doesn't count as hidden.
        return isVisible(getGroup(group), event, configuration);
    }
    bool isVisible(const shared_ptr<IOptionalContentGroup>& group, eOptionalContentEvent event,
                   const shared_ptr<Configuration>& given) override {
        if (!group)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        const shared_ptr<Configuration> configuration = given ? given : getDefaultConfiguration();
        // A configuration without intents hides nothing, and a group that it ignores can't be
        // hidden. In both cases neither the lists nor the usage are asked.
        if (configuration->getIntents().empty() || isIgnoredByIntent(group, configuration))
            return true;
        const shared_ptr<IOptionalContentGroupReference> reference = group->getReference();
        const bool startsOn = isOnAtFirst(*configuration, reference);
        // Without an event the usage has no say, and the listed state is the answer.
        if (event == eOptionalContentNone)
            return startsOn;
        const Configuration::Applications applications = configuration->getUsageApplications();
        if (applications.empty())
            return startsOn;
        // What is printed or exported is what is seen, unless its usage says otherwise.
        bool on = event == eOptionalContentView ? startsOn : isVisible(group, eOptionalContentView, configuration);
        // Off ends the search at once, while on is only noted, so the order of the applications
        // doesn't matter. A group that is hidden in the view is still printed if its usage says on
        // for printing and no other application for that event says off.
        for (const auto& application : applications) {
            if (application->getEvent() != event || !application->containsGroup(reference))
                continue;
            const shared_ptr<IOptionalContentGroupUsage> usage = group->getUsage();
            // Without a usage an application can't change the state, even if it lists the group.
            if (!usage)
                continue;
            const eUsageState state = usage->getStateForCategories(application->getCategories());
            if (state == eUsageOff)
                return false;
            // A state that is neither on nor off leaves the result as it was.
            on = on || state == eUsageOn;
        }
        return on;
    }
    bool isIgnoredByIntent(const shared_ptr<IOptionalContentGroupReference>& group,
                           const shared_ptr<Configuration>& configuration) override {
        return isIgnoredByIntent(getGroup(group), configuration);
    }
    bool isIgnoredByIntent(const shared_ptr<IOptionalContentGroup>& group,
                           const shared_ptr<Configuration>& given) override {
        if (!group)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        // No configuration given means the default one.
        const shared_ptr<Configuration>& configuration = given ? given : m_defaultConfiguration;
        if (!configuration)
            throwError(errGeneral, "No default configuration present");
        const std::vector<CEDLString> intents = group->getIntents();
        // One intent in common is enough for the group to count. With no intents, or only empty
        // ones, it is ignored.
        return std::none_of(intents.begin(), intents.end(), [&](const CEDLString& intent) {
            return !intent.empty() && configuration->hasIntent(intent);
        });
    }

    // ----- groups

    bool hasGroup(const shared_ptr<IOptionalContentGroupReference>& group) override {
        if (!group)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        return m_index.contains(group->getIdentity());
    }
    shared_ptr<IOptionalContentGroup> getGroup(const shared_ptr<IOptionalContentGroupReference>& group) override {
        // Unlike hasGroup, this throws for a group that isn't in the index, so callers needn't
        // test the result for null.
        if (!group)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        const auto found = m_index.find(group->getIdentity());
        if (found == m_index.end())
            throwError(errOptionalContentNotFound);
        return found->second;
    }
    Groups getGroups() override {
        CEDLLock lock(m_lock);
        return m_groups;
    }
    void addGroup(const shared_ptr<IOptionalContentGroup>& group) override {
        if (!group)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        // The index refuses a second group of the same identity, and this comes first, so that
        // nothing else has changed when it throws.
        if (!m_index.emplace(group->getReference()->getIdentity(), group).second)
            throwError(errGeneral, "Attempted to add a group to optional content that is already present");
        // A removed group may come back. It must then no longer be left out of the written order.
        m_removed.erase(group->getReference()->getIdentity());
        m_groups.push_back(group);
    }

    shared_ptr<IOptionalContentGroup> createGroup(const CEDLString& name, bool visible) override {
        CEDLLock lock(m_lock);
        // This throws if there is no default configuration, and so comes before the new group is
        // added.
        const shared_ptr<Configuration> configuration = getDefaultConfiguration();
        const shared_ptr<IOptionalContentGroup> group = IOptionalContentGroup::createNew(getFactory(), name);
        // setDefaultState refuses groups that aren't in the index, so the group has to be added
        // before it.
        addGroup(group);
        setDefaultState(group, visible);
        appendToOrder(*configuration, group->getReference());
        return group;
    }

    void setDefaultState(const shared_ptr<IOptionalContentGroup>& group, bool on) override {
        if (!group)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        const shared_ptr<IOptionalContentGroupReference> reference = group->getReference();
        // The configurations may list only groups of this document, so a foreign one is refused
        // before its lists are touched.
        if (!hasGroup(reference))
            throwError(errUndefined);
        const shared_ptr<Configuration> configuration = getDefaultConfiguration();
        // The intents follow the configuration's, so the group isn't ignored as long as they don't
        // change.
        list(*configuration, reference, on);
        // Neither its intent nor its usage gets in the way.
        group->setIntents(configuration->getIntents());
        // isVisible passes over applications for a group without usage, so view, print and export
        // all follow the listed state.
        group->setUsage(nullptr);
    }

    void addGroupFrom(const shared_ptr<IOptionalContentGroup>& group,
                      const shared_ptr<IOptionalContent>& source) override {
        if (!group || !source)
            throwError(errBadArguments);
        // The lock is not held here, because two documents may take from each other.
        const shared_ptr<Configuration> theirs = source->getDefaultConfiguration();
        // This depends on the group's intents, which may be rewritten further down, so the answer
        // is taken beforehand.
        const bool wasIgnored = source->isIgnoredByIntent(group, theirs);
        CEDLLock lock(m_lock);
        const shared_ptr<IOptionalContentGroupReference> reference = group->getReference();
        // A group that is here already is refused before its intents or the configuration change.
        if (hasGroup(reference))
            throwError(errBadArguments);
        const shared_ptr<Configuration> own = getDefaultConfiguration();
        // Groups that are ignored are always seen, and expressions pass over them.
        if (wasIgnored)
            keepIgnored(*group, *own);
        // keepIgnored collects the intents of the groups in the list. If this one were among them,
        // its own would be taken in as well, and it would then lose them.
        addGroup(group);
        // This one could have been hidden, and has to stay so.
        if (!wasIgnored && isIgnoredByIntent(group, own)) {
            // The group keeps its intents and gets the configuration's in addition. With "Design"
            // here and "View" there it ends up with both, and is no longer ignored.
            std::vector<CEDLString> intents = group->getIntents();
            for (const CEDLString& intent : own->getIntents())
                intents.push_back(intent);
            group->setIntents(intents);
        }
        // The group first joins the same lists as in the source. It may be in both, where the base
        // state decides.
        if (theirs->isOn(reference)) {
            COptionalContentGroupList groups = own->getOnGroups();
            groups.push_back(reference);
            own->setOnGroups(groups);
        }
        if (theirs->isOff(reference)) {
            COptionalContentGroupList groups = own->getOffGroups();
            groups.push_back(reference);
            own->setOffGroups(groups);
        }
        // What the lists leave open is up to the base state, which may differ.
        const bool on = wasIgnored || isOnAtFirst(*theirs, reference);
        // If the source's base state is off and no list names the group, it was hidden. Under a
        // base state of on it would appear here, so it gets listed as off.
        if (isOnAtFirst(*own, reference) != on)
            list(*own, reference, on);
        // A group that the source didn't put in its order stays out of this one, too. One that had
        // a place there goes to the end, without its former neighbours or heading.
        if (isInOrder(theirs->getOrder(), reference) && !isInOrder(own->getOrder(), reference))
            appendToOrder(*own, reference);

        Configuration::Applications applications = own->getUsageApplications();
        bool created = false;
        for (const auto& application : theirs->getUsageApplications()) {
            // An ignored group is seen whatever its usage says, so it needs no application.
            if (wasIgnored || !application->containsGroup(reference))
                continue;
            const std::vector<eUsageCategory> categories = application->getCategories();
            // New applications are put in the same list, so a later one of the source with the
            // same event and categories finds them and makes no second.
            const auto match = std::find_if(applications.begin(), applications.end(), [&](const auto& other) {
                return other->getEvent() == application->getEvent() && other->hasCategories(categories);
            });
            if (match != applications.end()) {
                if (!(*match)->containsGroup(reference))
                    (*match)->addGroup(reference);
                continue;
            }
            // A new application is made because the source's own one belongs to its configuration
            // and may list further groups, which don't come along.
            applications.push_back(
                IOptionalContentGroupUsageApplication::createNew(getFactory(), application->getEvent()));
            applications.back()->setCategories(categories, false);
            applications.back()->addGroup(reference);
            created = true;
        }
        // A matching application was changed in place. The list itself has to be set only if it
        // has grown.
        if (created)
            own->setUsageApplications(applications);
    }

    void removeGroup(const shared_ptr<IOptionalContentGroup>& group) override {
        if (!group)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        const shared_ptr<IOptionalContentGroupReference> reference = group->getReference();
        // An unknown group throws here, before a list or a configuration has changed.
        if (!m_index.erase(reference->getIdentity()))
            throwError(errBadArguments);
        // The orders of the configurations aren't cleaned below. This record is what keeps the
        // group out of them when they are written.
        m_removed.insert(reference->getIdentity());
        std::erase_if(m_groups, [&](const auto& other) { return other->getReference()->equals(reference); });
        // Not just the default configuration may name the group. Each list is set again only if
        // the group was in it, so the others stay unchanged.
        for (const auto& configuration : m_configurations) {
            COptionalContentGroupList groups = configuration->getOnGroups();
            if (remove(groups, reference))
                configuration->setOnGroups(groups);
            groups = configuration->getOffGroups();
            if (remove(groups, reference))
                configuration->setOffGroups(groups);
            groups = configuration->getLockedGroups();
            if (remove(groups, reference))
                configuration->setLockedGroups(groups);
            std::vector<COptionalContentGroupList> radioButtons = configuration->getRadioButtonGroups();
            bool removed = false;
            // remove stands before the || so that it runs for every list. The other way round, the
            // search would end after the first hit.
            for (COptionalContentGroupList& inner : radioButtons)
                removed = remove(inner, reference) || removed;
            if (removed)
                configuration->setRadioButtonGroups(radioButtons);
            // Applications are shared objects that are changed in place, so the configuration's
            // list of them needn't be set again.
            for (const auto& application : configuration->getUsageApplications()) {
                groups = application->getGroups();
                if (remove(groups, reference))
                    application->setGroups(groups);
            }
        }
    }

    std::vector<CPDFFarReference> getRemovedGroups() override {
        // The result is ordered by identity, not by the time of removal.
        CEDLLock lock(m_lock);
        return {m_removed.begin(), m_removed.end()};
    }

    shared_ptr<IDOMNode> applyGroupToNode(const shared_ptr<IDOMNode>& node,
                                          const shared_ptr<IOptionalContentGroup>& group) override {
        if (!node || !group)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        // The node depends on this one group, and so is seen while the group is on.
        const shared_ptr<IOptionalContentDetails> details =
            IOptionalContentDetails::create({group->getReference()}, eMembershipAnyOn, nullptr, this);
        const shared_ptr<IDOMGroup> own =
            node->getNodeType() == eNodeGroup ? dynamicCast<IDOMGroup>(node) : shared_ptr<IDOMGroup>();
        // A group node can take the details itself only if it has neither layers nor marked
        // content yet, since they would be lost or mixed up. Any other node gets a new parent that
        // carries them.
        if (own && !own->getOptionalContentDetails() && !own->getMarkedContentDetails()) {
            own->setOptionalContentDetails(details);
            return node;
        }
        const shared_ptr<IDOMGroup> parent = IDOMGroup::create(getFactory());
        parent->setOptionalContentDetails(details);
        // The parent has to take the node's place first. If the node were appended before that, it
        // would have left its old parent, and its place among the siblings would be lost. A node
        // without a parent just becomes the child of the new one, which the caller has to insert.
        if (const shared_ptr<IDOMNode> before = node->getParentNode())
            before->replaceChild(node, parent);
        parent->appendChild(node);
        return parent;
    }

    // ----- configurations

    void setDefaultConfiguration(const shared_ptr<Configuration>& configuration) override {
        CEDLLock lock(m_lock);
        // This refuses null before the pointer is used below, and makes sure that the default is
        // in the list. One that is there already isn't added again.
        addConfiguration(configuration);
        // In PDF the default configuration is for viewing and starts from the base state on. The
        // setters are called only where something differs, so a fitting configuration stays as it
        // is.
        if (configuration->getIntents() != std::vector<CEDLString>{"View"})
            configuration->setIntent("View");
        // From here on a group that no list names counts as on, whatever the base state was
        // before.
        if (configuration->getBaseState() != Configuration::eBaseOn)
            configuration->setBaseState(Configuration::eBaseOn);
        m_defaultConfiguration = configuration;
    }
    shared_ptr<Configuration> getDefaultConfiguration() override {
        CEDLLock lock(m_lock);
        // Callers rely on the result not being null, so a missing default throws.
        if (!m_defaultConfiguration)
            throwError(errUndefined);
        return m_defaultConfiguration;
    }
    void addConfiguration(const shared_ptr<Configuration>& configuration) override {
        if (!configuration)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        // Configurations are compared by their pointers. Two objects with the same content are
        // both kept.
        if (std::find(m_configurations.begin(), m_configurations.end(), configuration) == m_configurations.end())
            m_configurations.push_back(configuration);
    }
    void removeConfiguration(const shared_ptr<Configuration>& configuration) override {
        CEDLLock lock(m_lock);
        // The default has to stay one of the list, so another must be made the default before it
        // can be removed.
        if (!configuration || configuration == m_defaultConfiguration)
            throwError(errBadArguments);
        if (!std::erase(m_configurations, configuration))
            throwError(errUndefined);
    }
    Configurations getConfigurations() override {
        CEDLLock lock(m_lock);
        if (m_configurations.empty())
            throwError(errUndefined);
        return m_configurations;
    }

    // ----- for writing

    shared_ptr<IPDFObjectStore> prepareStoreForWriting(CObjectStoreList& stores) override {
        CEDLLock lock(m_lock);
        const shared_ptr<Configuration> defaultConfiguration = getDefaultConfiguration();
        // The entries are set in a copy, so writing doesn't change the object's own store.
        const shared_ptr<IPDFObjectStore> copy = copyStore();
        CObjectStoreList groups, configurations;
        // Each group may add further stores of its own to the list, while its main one is
        // collected here, because its root is needed for the array below.
        for (const auto& group : m_groups)
            groups.push_back(group->prepareStoreForWriting(stores));
        // The default is kept apart, as it goes under /D and the others under /Configs. Both ways
        // lead through prepareConfiguration, so removed groups are dropped from each.
        const shared_ptr<IPDFObjectStore> defaultStore = prepareConfiguration(defaultConfiguration, stores);
        for (const auto& configuration : m_configurations)
            if (configuration != defaultConfiguration)
                configurations.push_back(prepareConfiguration(configuration, stores));
        setRoots("OCGs", groups, copy);
        setChildReference("D", defaultStore, copy);
        setRoots("Configs", configurations, copy);
        // The copy that is returned isn't in the list of stores. The caller gets it only as the
        // result.
        stores.insert(stores.end(), groups.begin(), groups.end());
        stores.insert(stores.end(), configurations.begin(), configurations.end());
        stores.push_back(defaultStore);
        return copy;
    }
    void collectStores(CObjectStoreList& stores) override {
        CEDLLock lock(m_lock);
        CObjectStoreList usages;
        // What the groups add goes to a list of its own first, so that the groups' stores come
        // before it.
        for (const auto& group : m_groups)
            stores.push_back(group->prepareStoreForWriting(usages));
        stores.insert(stores.end(), usages.begin(), usages.end());
    }

private:
    // Lists the group as on or off, and no longer as the opposite.
    static void list(Configuration& configuration, const shared_ptr<IOptionalContentGroupReference>& group, bool on) {
        // Both lists are changed as local copies, and each is set only if it differs. Turning on a
        // group that is listed as off sets both. If it is listed as on and not as off, nothing is
        // set.
        COptionalContentGroupList onGroups = configuration.getOnGroups();
        COptionalContentGroupList offGroups = configuration.getOffGroups();
        COptionalContentGroupList& added = on ? onGroups : offGroups;
        COptionalContentGroupList& removed = on ? offGroups : onGroups;
        const bool isNew = !contains(added, group);
        if (isNew)
            added.push_back(group);
        const bool wasThere = remove(removed, group);
        // The list of the on groups is the one that grows if on is true, and the one that shrinks
        // if it is false. The next test is the reverse.
        if (on ? isNew : wasThere)
            configuration.setOnGroups(onGroups);
        if (on ? wasThere : isNew)
            configuration.setOffGroups(offGroups);
    }
    // The group isn't in the list yet.
    void keepIgnored(IOptionalContentGroup& group, Configuration& configuration) const {
        std::vector<CEDLString> intents = configuration.getIntents();
        if (std::erase(intents, "All")) { // It would take in any group.
            intents.push_back("View");
            // "All" also took in the groups that are here already. Their intents are now named one
            // by one, so that these groups don't become ignored along with the new one.
            for (const auto& other : m_groups)
                for (const CEDLString& intent : other->getIntents())
                    if (!std::ranges::count(intents, intent))
                        intents.push_back(intent);
            configuration.setIntents(intents);
        }
        // A single intent in common would make the group count, so one hit replaces them all. If
        // "All" has become "View" and the new group has only "Design", there is no hit and it
        // keeps its intent.
        for (const CEDLString& intent : group.getIntents())
            if (std::ranges::count(intents, intent))
                return group.setIntent("Ignored");
    }
    // Returns the state that the configuration gives the group before usages are looked at.
    static bool isOnAtFirst(Configuration& configuration, const shared_ptr<IOptionalContentGroupReference>& group) {
        // For a group in both lists the base state decides: under on it is off, under off it is
        // on, and under unchanged it is on.
        switch (configuration.getBaseState()) {
        case Configuration::eBaseOn:
            return !configuration.isOff(group);
        case Configuration::eBaseOff:
            return configuration.isOn(group);
        default: // unchanged: on, unless it is only listed as off
            return configuration.isOn(group) || !configuration.isOff(group);
        }
    }
    static bool isInOrder(const Configuration::Order& order,
                          const shared_ptr<IOptionalContentGroupReference>& reference) {
        return std::any_of(order.begin(), order.end(), [&](const Configuration::COrderEntry& entry) {
            // An entry is either a group or a list. Sublayers stand in a list of their own behind
            // their group, so nothing is searched below an entry that has a group.
            return entry.group ? entry.group->equals(reference) : isInOrder(entry.children, reference);
        });
    }
    static void appendToOrder(Configuration& configuration, const shared_ptr<IOptionalContentGroupReference>& group) {
        Configuration::Order order = configuration.getOrder();
        order.push_back({group, {}, {}});
        configuration.setOrder(order);
    }
    // A configuration goes on listing a group that was removed, which may come back. The file must not.
    shared_ptr<IPDFObjectStore> prepareConfiguration(const shared_ptr<Configuration>& configuration,
                                                     CObjectStoreList& stores) const {
        // If no group was ever removed, the order isn't even fetched. The empty one has nothing to
        // drop, and the configuration itself is written.
        Configuration::Order order = m_removed.empty() ? Configuration::Order() : configuration->getOrder();
        if (!dropRemovedGroups(order))
            return configuration->prepareStoreForWriting(stores);
        // The shortened order goes into a clone. The configuration itself keeps the full one, in
        // which a group that comes back still has its place.
        const shared_ptr<Configuration> copy = configuration->clone();
        copy->setOrder(order);
        return copy->prepareStoreForWriting(stores);
    }
    // Returns true if the list has changed.
    bool dropRemovedGroups(Configuration::Order& order) const {
        Configuration::Order kept;
        bool changed = false, isBehindRemoved = false;
        // If A is removed, the order A, [B, C], D becomes B, C, D: A is left out, its unlabelled
        // list is replaced by what it contains, and D stays. A list with a label is a heading of
        // its own and is kept with it.
        for (Configuration::COrderEntry& entry : order) {
            const bool isRemoved = entry.group && m_removed.contains(entry.group->getIdentity());
            // The call stands first so that || can't skip it, since the children have to be
            // cleaned even if a change is known already.
            changed = dropRemovedGroups(entry.children) || isRemoved || changed;
            // A list without a label holds the sublayers of the group before it. They take the place of that group.
            if (isBehindRemoved && !entry.group && entry.label.empty())
                kept.insert(kept.end(), entry.children.begin(), entry.children.end());
            else if (!isRemoved)
                kept.push_back(entry);
            // This holds for the next entry only. A second list further on no longer belongs to
            // the removed group.
            isBehindRemoved = isRemoved;
        }
        order = std::move(kept);
        return changed;
    }
    void setRoots(const CEDLString& key, const CObjectStoreList& children, const shared_ptr<IPDFObjectStore>& store) {
        std::vector<shared_ptr<IPDFObject>> roots;
        bool created = false;
        for (const shared_ptr<IPDFObjectStore>& child : children) {
            roots.push_back(child->getRootReference());
            auto& objects = static_cast<CObjectStore&>(*child);
            // A child that is changed and whose root has no number yet is reported to setArray,
            // apart from the references themselves. The cast requires that the stores are
            // CObjectStore objects.
            created = created || (objects.hasUnnumberedRoot() && objects.isRootDirty());
        }
        setArray(key, roots, store, nullptr, created);
    }

    // The list keeps the order in which groups were added, and /OCGs is written in it.
    Groups m_groups;
    // It has the same groups as the list, by the identity of their references.
    std::map<CPDFFarReference, shared_ptr<IOptionalContentGroup>> m_index;
    std::set<CPDFFarReference> m_removed;             // These groups were in the document once.
    shared_ptr<Configuration> m_defaultConfiguration; // one of the list
    Configurations m_configurations;
};

// Objects by the roots of their stores.
template<class T> class CStoreIndex {
public:
    void add(IPDFObjectStore& store, const shared_ptr<T>& object) {
        // If two stores have the same root, the later one counts.
        m_objects[store.getRootReference()->getValue()] = object;
    }
    shared_ptr<T> find(const shared_ptr<IPDFFarReference>& reference) const {
        const auto found = m_objects.find(reference->getValue());
        // A reference to an object whose store wasn't given makes the whole content invalid, and
        // isn't passed over.
        if (found == m_objects.end())
            throwError(errInvalidOptionalContent);
        return found->second;
    }

private:
    std::map<CPDFFarReference, shared_ptr<T>> m_objects;
};

} // namespace

void IOptionalContent::addGroupFrom(const shared_ptr<IOptionalContentGroup>& group,
                                    const shared_ptr<IDocument>& source) {
    // A missing source is handed on as null, which the other overload refuses.
    addGroupFrom(group, source ? source->getOptionalContent() : nullptr);
}

shared_ptr<IOptionalContent>
IOptionalContent::create(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store, const Groups& groups,
                         const shared_ptr<IOptionalContentConfiguration>& defaultConfiguration,
                         const Configurations& configurations) {
    // Null is tested on its own, because a list that contains null would pass the search.
    if (std::find(configurations.begin(), configurations.end(), defaultConfiguration) == configurations.end() ||
        !defaultConfiguration)
        throwError(errUndefined);
    shared_ptr<COptionalContent> content(new CRCObjectSingle<COptionalContent>);
    content->setFactoryAndOptionalStore(factory, store);
    content->initialise(groups, defaultConfiguration, configurations);
    return content;
}

shared_ptr<IOptionalContent> IOptionalContent::create(IEDLClassFactory* factory, const CStores& stores) {
    if (!stores.properties)
        throwError(errUndefined);
    // Usages and applications are made first, because groups and configurations refer to them and
    // get the finished objects.
    CStoreIndex<IOptionalContentGroupUsage> usages;
    for (const shared_ptr<IPDFObjectStore>& store : stores.usages)
        usages.add(*store, IOptionalContentGroupUsage::create(factory, store));
    CStoreIndex<IOptionalContentGroupUsageApplication> applications;
    for (const shared_ptr<IPDFObjectStore>& store : stores.usageApplications)
        applications.add(*store, IOptionalContentGroupUsageApplication::create(factory, store));

    Groups groups;
    for (const shared_ptr<IPDFObjectStore>& store : stores.groups) {
        const shared_ptr<IPDFDictionary> dictionary = asDictionary(store->getRoot());
        if (!dictionary)
            throwError(errUndefined);
        // Only a usage that is given by reference can be looked up. In any other case the group is
        // created with null for it.
        const auto usage = dynamicCast<IPDFFarReference>(dictionary->get("Usage"));
        groups.push_back(IOptionalContentGroup::create(
            factory, store, usage ? usages.find(usage) : shared_ptr<IOptionalContentGroupUsage>()));
    }

    const shared_ptr<IPDFDictionary> properties = asDictionary(stores.properties->getRoot());
    // /D has to be a reference, since the default is found by comparing it with the roots of the
    // configurations.
    const auto chosen = properties ? dynamicCast<IPDFFarReference>(properties->get("D")) : nullptr;
    if (!chosen)
        throwError(errInvalidOptionalContent);
    shared_ptr<IOptionalContentConfiguration> defaultConfiguration;
    Configurations configurations;
    for (const shared_ptr<IPDFObjectStore>& store : stores.configurations) {
        const shared_ptr<IPDFDictionary> dictionary = asDictionary(store->getRoot());
        if (!dictionary)
            throwError(errUndefined);
        Configuration::Applications used;
        const auto array = dynamicCast<IPDFArray>(resolveIn(*store, dictionary->get("AS")));
        // Elements of /AS that aren't references are passed over, while a reference without a
        // matching store throws in find.
        for (uint32_t i = 0; array && i < array->getLength(); ++i)
            if (const auto reference = dynamicCast<IPDFFarReference>(array->get(i)))
                used.push_back(applications.find(reference));
        configurations.push_back(IOptionalContentConfiguration::create(factory, store, used));
        // If no root matches /D, the default stays null, and the create call at the end throws.
        if (store->getRootReference()->getValue() == chosen->getValue())
            defaultConfiguration = configurations.back();
    }
    return create(factory, stores.properties, groups, defaultConfiguration, configurations);
}

} // namespace DrunVexa
