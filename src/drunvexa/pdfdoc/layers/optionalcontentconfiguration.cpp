// Configurations: which groups are on, and how they are listed.
#include "drunvexa/pdfdoc/layers/optionalcontentgroup.h"

#include "controller/edlerror.h"

#include <algorithm>
#include <set>

using namespace DIZ;

namespace DrunVexa {

namespace {

// The arrays of /Order may contain each other, so reading stops at a depth and a size that no viewer would show.
constexpr int mostOrderLevels = 100;
// Shared by all levels of one reading. Depth alone is no bound: an array that contains itself
// twice doubles with each level, so a hundred levels would never end.
constexpr uint32_t mostOrderEntries = 1 << 18;

// Indexed by eBaseState, so the names must stay in the order of the enumeration.
constexpr const char* baseStateNames[] = {"ON", "OFF", "Unchanged"};

// The groups of ON or OFF, read once. Pages ask for them at every piece of content.
struct CStateList {
    explicit CStateList(const char* key) : key(key) {}
    // Keeps the list as given, with order and duplicates, next to a set of identities for lookup.
    // The set is emptied first, or groups of the former list would still be found.
    void set(const COptionalContentGroupList& list) {
        groups = list;
        identities.clear();
        for (const auto& group : groups)
            identities.insert(group->getIdentity());
        isRead = true;
    }

    // Only the pointer is kept, so the key has to be a literal or something else that outlives the
    // list.
    const char* const key;
    // Separate from the list being empty, so that a missing or empty array isn't read again at
    // each question.
    bool isRead = false;
    COptionalContentGroupList groups;
    std::set<CPDFFarReference> identities;
};

// Most settings live in the dictionary and are read from it on demand. ON, OFF and the intents are
// cached as well, and their setters change dictionary and cache together under m_lock. The usage
// applications are the exception: they are kept as objects and reach the dictionary only in
// prepareStoreForWriting.
class COptionalContentConfiguration : public IOptionalContentConfiguration, public CObjectStoreDictImplementation {
public:
    explicit COptionalContentConfiguration(const Applications& applications) : m_applications(applications) {}

    // Applications are cloned one by one, as they are shared objects and an edit would otherwise
    // show in both configurations. The caches aren't handed over; the clone reads them from its
    // copy of the store, which is complete because setters write there too.
    shared_ptr<IOptionalContentConfiguration> clone() override {
        CEDLLock lock(m_lock);
        Applications applications;
        for (const auto& application : m_applications)
            applications.push_back(application->clone());
        return create(getFactory(), copyStore(), applications);
    }
    // The stores of the applications are added to the list here, while the configuration's own is
    // returned for the caller to add.
    shared_ptr<IPDFObjectStore> prepareStoreForWriting(CObjectStoreList& stores) override {
        CEDLLock lock(m_lock);
        std::vector<shared_ptr<IPDFObject>> roots;
        bool dirty = false;
        for (const auto& application : m_applications) {
            const shared_ptr<IPDFObjectStore> store = application->prepareStoreForWriting(stores);
            stores.push_back(store);
            roots.push_back(store->getRootReference());
            // AS holds only references, which look the same after an application was edited. So a
            // change in any of them is passed on to setArray.
            dirty = dirty || static_cast<CObjectStore&>(*store).isRootDirty();
        }
        // Without applications, AS is removed before the copy is taken, so the copy lacks it too.
        // With some, AS is set on the copy alone and the own dictionary keeps its former entry.
        if (roots.empty())
            removeKey("AS");
        const shared_ptr<IPDFObjectStore> copy = copyStore();
        if (!roots.empty())
            setArray("AS", roots, copy, nullptr, dirty);
        return copy;
    }

    void setName(const CEDLString& name) override { setTextString("Name", name); }
    CEDLString getName() override { return getTextString("Name"); }
    void setCreator(const CEDLString& creator) override { setTextString("Creator", creator); }
    CEDLString getCreator() override { return getTextString("Creator"); }
    void setBaseState(eBaseState state) override {
        // Also guards the index into baseStateNames below.
        if (state < eBaseOn || state > eBaseUnchanged)
            throwError(errUndefined);
        setNameEntry("BaseState", baseStateNames[state], "");
    }
    // A missing or unknown name counts as ON.
    eBaseState getBaseState() override {
        const CEDLString name = getNameEntry("BaseState", "ON");
        if (name == "Unchanged")
            return eBaseUnchanged;
        return name == "OFF" ? eBaseOff : eBaseOn;
    }

    void setOnGroups(const Groups& groups) override { write(m_on, groups); }
    Groups getOnGroups() override {
        CEDLLock lock(m_lock);
        return readLocked(m_on).groups;
    }
    // Tells only whether the ON list names the group. Whether it is visible also depends on the
    // base state, the OFF list and the intents.
    bool isOn(const shared_ptr<IOptionalContentGroupReference>& group) override { return isListed(m_on, group); }
    void setOffGroups(const Groups& groups) override { write(m_off, groups); }
    Groups getOffGroups() override {
        CEDLLock lock(m_lock);
        return readLocked(m_off).groups;
    }
    bool isOff(const shared_ptr<IOptionalContentGroupReference>& group) override { return isListed(m_off, group); }

    // One name alone is written as a name, and "View" not at all; no names are no intent that any group has.
    void setIntents(const std::vector<CEDLString>& intents) override {
        CEDLLock lock(m_lock);
        if (intents.size() == 1) {
            setNameEntry("Intent", intents[0], "View");
        } else {
            std::vector<shared_ptr<IPDFObject>> names;
            for (const CEDLString& intent : intents)
                names.push_back(IPDFName::create(getFactory(), intent));
            setArray("Intent", names);
        }
        // An empty list is a valid setting, so the flag and not the content of m_intents says
        // whether it is known.
        m_intents = intents;
        m_intentsRead = true;
    }
    std::vector<CEDLString> getIntents() override {
        CEDLLock lock(m_lock);
        return intentsLocked();
    }
    // "All" works as a wildcard only on the configuration's side. {"All"} accepts "Design",
    // {"View"} doesn't, and an empty list accepts nothing.
    bool hasIntent(const CEDLString& intent) override {
        if (intent.empty())
            throwError(errUndefined);
        CEDLLock lock(m_lock);
        const std::vector<CEDLString>& intents = intentsLocked();
        return std::any_of(intents.begin(), intents.end(),
                           [&](const CEDLString& own) { return own == "All" || own == intent; });
    }

    void setUsageApplications(const Applications& applications) override {
        CEDLLock lock(m_lock);
        // The objects are shared with the caller, so later edits to them take effect here and are
        // written out.
        m_applications = applications;
    }
    Applications getUsageApplications() override {
        CEDLLock lock(m_lock);
        return m_applications;
    }

    void setOrder(const Order& order) override {
        CEDLLock lock(m_lock);
        if (order.empty())
            return removeKey("Order");
        // The entry is put straight into the dictionary, so the change has to be marked by hand
        // afterwards.
        getDictionary()->put("Order", writeOrder({}, order));
        markDirty(nullptr);
    }
    Order getOrder() override {
        CEDLLock lock(m_lock);
        // Stands in for the outermost list, so that one function reads every level. A label in
        // front of the outermost array ends up here and is dropped.
        COrderEntry list;
        uint32_t room = mostOrderEntries;
        if (const shared_ptr<IPDFArray> array = getArrayEntry("Order"))
            readOrder(array, list, 0, room);
        // A member of a local variable is not moved on return by itself; without the move the
        // whole tree would be copied.
        return std::move(list.children);
    }
    void setListMode(eListMode mode) override {
        if (mode != eAllPages && mode != eVisiblePages)
            throwError(errBadArguments);
        setNameEntry("ListMode", mode == eVisiblePages ? "VisiblePages" : "AllPages", "");
    }
    eListMode getListMode() override { return getNameEntry("ListMode") == "VisiblePages" ? eVisiblePages : eAllPages; }

    void setRadioButtonGroups(const std::vector<Groups>& groups) override {
        CEDLLock lock(m_lock);
        if (groups.empty())
            return removeKey("RBGroups");
        const shared_ptr<IPDFArray> array = IPDFArray::create(0);
        for (const Groups& inner : groups)
            array->append(toArray(inner));
        getDictionary()->put("RBGroups", array);
        markDirty(nullptr);
    }
    std::vector<Groups> getRadioButtonGroups() override {
        CEDLLock lock(m_lock);
        std::vector<Groups> groups;
        const shared_ptr<IPDFArray> array = getArrayEntry("RBGroups");
        // Elements that aren't arrays are skipped, so positions in the result may differ from
        // those in the file. Empty arrays are kept.
        for (uint32_t i = 0; array && i < array->getLength(); ++i)
            if (const auto inner = dynamicCast<IPDFArray>(resolve(array->get(i))))
                groups.push_back(readGroups(inner));
        return groups;
    }
    void setLockedGroups(const Groups& groups) override { setArray("Locked", toFarReferences(groups)); }
    Groups getLockedGroups() override {
        CEDLLock lock(m_lock);
        return readGroups(getArrayEntry("Locked"));
    }

private:
    static shared_ptr<IPDFArray> toArray(const Groups& groups) {
        const shared_ptr<IPDFArray> array = IPDFArray::create(0);
        for (const shared_ptr<IPDFObject>& reference : toFarReferences(groups))
            array->append(reference);
        return array;
    }

    // The references are made before the cache is touched, so if that throws, the cache still
    // matches the dictionary.
    void write(CStateList& list, const Groups& groups) {
        CEDLLock lock(m_lock);
        setArray(list.key, toFarReferences(groups));
        list.set(groups);
    }
    // The caller must hold m_lock for as long as it uses the result, which refers to the cache
    // itself. That is why the getters return a copy made under the lock.
    const CStateList& readLocked(CStateList& list) {
        if (!list.isRead)
            list.set(readGroups(getArrayEntry(list.key)));
        return list;
    }
    bool isListed(CStateList& list, const shared_ptr<IOptionalContentGroupReference>& group) {
        if (!group)
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        // Compared by identity, so different reference objects for the same group are found alike.
        return readLocked(list).identities.contains(group->getIdentity());
    }
    const std::vector<CEDLString>& intentsLocked() {
        if (!m_intentsRead) {
            m_intents = readIntents(*getStore());
            m_intentsRead = true;
        }
        return m_intents;
    }

    // A string in front is the list's label.
    void readOrder(const shared_ptr<IPDFArray>& array, COrderEntry& list, int level, uint32_t& room) {
        uint32_t i = 0;
        const uint32_t length = array->getLength();
        if (length) {
            if (const auto label = dynamicCast<IPDFString>(resolve(array->get(0)))) {
                list.label = label->getTextString();
                ++i;
            }
        }
        // For [["Layers" A [B]]] this takes four from room: the outer entry, A, the inner list and
        // B. The label takes none.
        for (; i < length && room; ++i) {
            --room;
            // Every element gets an entry, even one that is neither group nor list or lies too
            // deep; it stays empty. The reference remains valid during the recursion, which adds
            // to the children of entry and not to this list.
            COrderEntry& entry = list.children.emplace_back();
            const shared_ptr<IPDFObject> element = array->get(i);
            const auto reference = dynamicCast<IPDFFarReference>(element);
            // A list may be stored as an object of its own and then looks like a group at first.
            // What the store holds itself is resolved as an array; any other reference is taken
            // for a group.
            if (reference && !getStore()->hasObject(reference))
                entry.group = IOptionalContentGroupReference::create(reference->getValue());
            else if (const auto inner = dynamicCast<IPDFArray>(resolve(element)); inner && level < mostOrderLevels)
                readOrder(inner, entry, level + 1, room);
        }
    }
    // Mirrors readOrder: the label goes in front, if there is one. An entry with a group becomes
    // just its reference. No depth limit is needed, since an Order holds its children by value and
    // can't contain itself.
    static shared_ptr<IPDFArray> writeOrder(const CEDLString& label, const Order& entries) {
        const shared_ptr<IPDFArray> array = IPDFArray::create(0);
        if (!label.empty())
            array->append(IPDFString::createTextString(label));
        for (const COrderEntry& entry : entries) {
            if (entry.group)
                array->append(IPDFFarReference::create(entry.group->getIdentity()));
            else
                array->append(writeOrder(entry.label, entry.children));
        }
        return array;
    }

    Applications m_applications;
    CStateList m_on{"ON"}, m_off{"OFF"};
    std::vector<CEDLString> m_intents;
    bool m_intentsRead = false;
};

} // namespace

// The store may be null for a new configuration. Applications are not read from AS here; whoever
// opens an existing store has to pass them in.
shared_ptr<IOptionalContentConfiguration>
IOptionalContentConfiguration::create(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store,
                                      const Applications& applications) {
    shared_ptr<COptionalContentConfiguration> configuration(
        new CRCObjectSingle<COptionalContentConfiguration>(applications));
    configuration->setFactoryAndOptionalStore(factory, store);
    return configuration;
}

} // namespace DrunVexa
