// Groups, their usage, and what applies the usage to an event.
#include "drunvexa/pdfdoc/layers/optionalcontentgroup.h"

#include "controller/edlerror.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

// Reads and writes optional content groups, their usage dictionaries, and the usage applications
// that tie groups and categories to an event, with PDF object stores behind them. The helpers turn
// arrays into group lists and back; reading skips entries that are not far references and takes a
// missing array as empty. Usage getters read the dictionary directly, while an application caches
// its groups and categories on first use, so its setters update store and cache together. A group
// keeps its usage as a separate object and links the two stores when it is prepared for writing.
COptionalContentGroupList readGroups(const shared_ptr<IPDFArray>& array) {
    COptionalContentGroupList groups;
    for (uint32_t i = 0; array && i < array->getLength(); ++i) {
        if (const auto reference = dynamicCast<IPDFFarReference>(array->get(i)))
            groups.push_back(IOptionalContentGroupReference::create(reference->getValue()));
    }
    return groups;
}

// The inverse of readGroups(). A null group throws here, before setGroups() has stored anything.
std::vector<shared_ptr<IPDFObject>> toFarReferences(const COptionalContentGroupList& groups) {
    std::vector<shared_ptr<IPDFObject>> references;
    references.reserve(groups.size());
    for (const auto& group : groups) {
        if (!group)
            throwError(errBadArguments);
        references.push_back(IPDFFarReference::create(group->getIdentity()));
    }
    return references;
}

bool contains(const COptionalContentGroupList& groups, const shared_ptr<IOptionalContentGroupReference>& group) {
    return std::any_of(groups.begin(), groups.end(), [&](const auto& other) { return other->equals(group); });
}

// Drops duplicates along with the first match, and tells whether there was a match.
bool remove(COptionalContentGroupList& groups, const shared_ptr<IOptionalContentGroupReference>& group) {
    return std::erase_if(groups, [&](const auto& other) { return other->equals(group); }) > 0;
}

// Intent may be a single name or an array of names. The result has at least one entry: a missing
// Intent, one of another type, or an array without names reads as View. A root that is not a
// dictionary is an error.
std::vector<CEDLString> readIntents(IPDFObjectStore& store) {
    const shared_ptr<IPDFDictionary> dictionary = asDictionary(store.getRoot());
    if (!dictionary)
        throwError(errUndefined);
    std::vector<CEDLString> intents;
    const shared_ptr<IPDFObject> entry = resolveIn(store, dictionary->get("Intent"));
    if (const auto name = dynamicCast<IPDFName>(entry))
        intents.push_back(name->getValue());
    if (const auto array = dynamicCast<IPDFArray>(entry)) {
        for (uint32_t i = 0; i < array->getLength(); ++i)
            if (const auto name = dynamicCast<IPDFName>(resolveIn(store, array->get(i))))
                intents.push_back(name->getValue());
    }
    if (intents.empty())
        intents.push_back("View");
    return intents;
}

namespace {

// Keeps one subdictionary per kind of usage. Setting a neutral value removes that subdictionary
// instead of leaving an empty one. Methods that hold m_lock call others that take it again, so the
// lock has to be reentrant.
class COptionalContentGroupUsage : public IOptionalContentGroupUsage, public CObjectStoreDictImplementation {
public:
    shared_ptr<IOptionalContentGroupUsage> clone() override {
        CEDLLock lock(m_lock);
        return create(getFactory(), copyStore());
    }
    shared_ptr<IPDFObjectStore> prepareStoreForWriting(CObjectStoreList&) override {
        CEDLLock lock(m_lock);
        return copyStore();
    }

    // An empty language removes the whole entry, and the preference with it. Not preferred is
    // passed as an empty name rather than OFF; getState() takes that as Undecided, so
    // isLanguagePreferred() is false.
    void setLanguage(const CEDLString& language, bool preferred) override {
        CEDLLock lock(m_lock);
        if (language.empty())
            return removeKey("Language");
        const shared_ptr<IPDFDictionary> entry = getOrCreate("Language");
        setTextString("Lang", language, entry);
        setNameEntry("Preferred", preferred ? "ON" : "", "", entry);
    }
    CEDLString getLanguage() override {
        const shared_ptr<IPDFDictionary> entry = getDictionaryEntry("Language");
        return entry ? getTextString("Lang", entry) : CEDLString();
    }
    bool isLanguagePreferred() override { return getState("Language", "Preferred") == eUsageOn; }

    void setExportState(eUsageState state) override { setState("Export", "ExportState", state); }
    eUsageState getExportState() override { return getState("Export", "ExportState"); }
    void setViewState(eUsageState state) override { setState("View", "ViewState", state); }
    eUsageState getViewState() override { return getState("View", "ViewState"); }

    // Does not go through setState(), which would drop the subtype whenever the state is
    // Undecided. The entry is removed once neither of the two is set.
    void setPrint(eUsageState state, const CEDLString& subtype) override {
        CEDLLock lock(m_lock);
        if (state == eUsageUndecided && subtype.empty())
            return removeKey("Print");
        const shared_ptr<IPDFDictionary> entry = getOrCreate("Print");
        setNameEntry("Subtype", subtype, "", entry);
        setNameEntry("PrintState", nameOf(state), "", entry);
    }
    eUsageState getPrintState() override { return getState("Print", "PrintState"); }
    CEDLString getPrintSubtype() override { return getSubtype("Print"); }

    void setZoom(float least, float most) override {
        // Written as a negation so that NaN is refused together with negative values; least < 0
        // would let it through.
        if (!(least >= 0))
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        // A negative or NaN upper bound means no limit. So setZoom(0, -1) removes the entry, while
        // setZoom(2, -1) passes 2 as min and a null object as max.
        if (least == 0 && !(most >= 0))
            return removeKey("Zoom");
        const shared_ptr<IPDFDictionary> entry = getOrCreate("Zoom");
        setObject("min", least > 0 ? IPDFReal::create(least) : shared_ptr<IPDFReal>(), entry);
        setObject("max", most >= 0 ? IPDFReal::create(most) : shared_ptr<IPDFReal>(), entry);
    }
    void getZoom(float& least, float& most) override {
        CEDLLock lock(m_lock);
        // These defaults mean no lower and no upper limit. They stay in place for a missing entry
        // or bound, which matches what setZoom() treats as unset.
        least = 0;
        most = -1;
        const shared_ptr<IPDFDictionary> entry = getDictionaryEntry("Zoom");
        if (!entry)
            return;
        if (const shared_ptr<IPDFObject> value = getObject("min", entry))
            value->getFloat(least);
        if (const shared_ptr<IPDFObject> value = getObject("max", entry))
            value->getFloat(most);
    }

    void setUser(const CEDLString& type, const std::vector<CEDLString>& names) override {
        CEDLLock lock(m_lock);
        // Names without a type are refused, as getUser() would not return them: it stops at an
        // empty type.
        if (type.empty()) {
            if (!names.empty())
                throwError(errBadArguments);
            return removeKey("User");
        }
        const shared_ptr<IPDFDictionary> entry = getOrCreate("User");
        setNameEntry("Type", type, "", entry);
        std::vector<shared_ptr<IPDFObject>> texts;
        for (const CEDLString& name : names)
            texts.push_back(IPDFString::createTextString(name));
        setArray("Name", texts, nullptr, entry);
    }
    std::vector<CEDLString> getUser(CEDLString& type) override {
        CEDLLock lock(m_lock);
        std::vector<CEDLString> names;
        const shared_ptr<IPDFDictionary> entry = getDictionaryEntry("User");
        type = entry ? getNameEntry("Type", "", entry) : CEDLString();
        if (type.empty())
            return names;
        // setUser() writes an array, but a single string is read as well. Array items that are not
        // strings are skipped.
        const shared_ptr<IPDFObject> value = getObject("Name", entry);
        if (const auto text = dynamicCast<IPDFString>(value))
            names.push_back(text->getTextString());
        if (const auto array = dynamicCast<IPDFArray>(value)) {
            for (uint32_t i = 0; i < array->getLength(); ++i)
                if (const auto text = dynamicCast<IPDFString>(resolve(array->get(i))))
                    names.push_back(text->getTextString());
        }
        return names;
    }

    void setPageElement(const CEDLString& subtype) override {
        CEDLLock lock(m_lock);
        if (subtype.empty())
            return removeKey("PageElement");
        setNameEntry("Subtype", subtype, "", getOrCreate("PageElement"));
    }
    CEDLString getPageElement() override { return getSubtype("PageElement"); }

    // One Off wins at once, On is remembered, and Undecided changes nothing. View On with Print
    // Off gives Off, View On with Export Undecided gives On, and an empty list gives Undecided.
    eUsageState getStateForCategories(const std::vector<eCategory>& categories) override {
        CEDLLock lock(m_lock);
        eUsageState result = eUsageUndecided;
        for (const eCategory category : categories) {
            eUsageState state = eUsageUndecided;
            switch (category) {
            case eView:
                state = getViewState();
                break;
            case ePrint:
                state = getPrintState();
                break;
            case eExport:
                state = getExportState();
                break;
            case eLanguage:
                // Language cannot be undecided here: unless it is marked as preferred it gives
                // Off, which ends the loop.
                state = isLanguagePreferred() ? eUsageOn : eUsageOff;
                break;
            case eZoom: // no zoom and no user to compare with
            case eUser:
                state = eUsageOn;
                break;
            case eOther:
                break;
            }
            if (state == eUsageOff)
                return state;
            if (state == eUsageOn)
                result = state;
        }
        return result;
    }

private:
    // Undecided becomes the empty name, which getState() reads back as Undecided.
    static CEDLString nameOf(eUsageState state) {
        if (state == eUsageUndecided)
            return {};
        return state == eUsageOn ? "ON" : "OFF";
    }

    // An existing subdictionary is reused, so keys the calling setter does not touch survive. A
    // new one is attached to the root dictionary before the caller fills it.
    shared_ptr<IPDFDictionary> getOrCreate(const CEDLString& key) {
        shared_ptr<IPDFDictionary> entry = getDictionaryEntry(key);
        if (!entry) {
            entry = IPDFDictionary::create(getFactory());
            getDictionary()->put(key, entry);
            markDirty(nullptr);
        }
        return entry;
    }
    // A missing entry and names other than ON and OFF both read as Undecided.
    eUsageState getState(const CEDLString& key, const CEDLString& stateKey) const {
        CEDLLock lock(m_lock);
        const shared_ptr<IPDFDictionary> entry = getDictionaryEntry(key);
        const CEDLString name = entry ? getNameEntry(stateKey, "", entry) : CEDLString();
        if (name == "ON")
            return eUsageOn;
        return name == "OFF" ? eUsageOff : eUsageUndecided;
    }
    // Undecided removes the whole subdictionary, including other keys it may hold.
    void setState(const CEDLString& key, const CEDLString& stateKey, eUsageState state) {
        CEDLLock lock(m_lock);
        if (state == eUsageUndecided)
            return removeKey(key);
        setNameEntry(stateKey, nameOf(state), "", getOrCreate(key));
    }
    CEDLString getSubtype(const CEDLString& key) const {
        CEDLLock lock(m_lock);
        const shared_ptr<IPDFDictionary> entry = getDictionaryEntry(key);
        return entry ? getNameEntry("Subtype", "", entry) : CEDLString();
    }
};

// setEvent() indexes this table by event and getEvent() casts the index back, so the order must
// follow eOptionalContentEvent.
constexpr const char* eventNames[] = {"", "View", "Print", "Export"};
// The order must follow eUsageCategory in the same way. Index 0 stands for a category whose name
// is not in the table.
constexpr const char* categoryNames[] = {"", "View", "Print", "Export", "Zoom", "User", "Language"};

// Returns the index of a name in one of these tables, or 0 if it is unknown.
template<size_t count> int32_t find(const char* const (&names)[count], const CEDLString& name) {
    // The search starts at index 1, so an empty name counts as unknown too. Print is found at 2 in
    // the event names, while Zoom is not among them and gives 0.
    const auto found = std::find(names + 1, names + count, name);
    return found == names + count ? 0 : int32_t(found - names);
}

// Names the groups and usage categories that take part in an event. The two lists are loaded
// separately on first use, then served from the cache under the lock.
class COptionalContentGroupUsageApplication : public IOptionalContentGroupUsageApplication,
                                              public CObjectStoreDictImplementation {
public:
    shared_ptr<IOptionalContentGroupUsageApplication> clone() override {
        CEDLLock lock(m_lock);
        return create(getFactory(), copyStore());
    }
    shared_ptr<IPDFObjectStore> prepareStoreForWriting(CObjectStoreList&) override {
        CEDLLock lock(m_lock);
        return copyStore();
    }
    void setEvent(eOptionalContentEvent event) override {
        if (event < eOptionalContentView || event > eOptionalContentExport)
            throwError(errBadArguments);
        setNameEntry("Event", eventNames[event], "");
    }
    // A missing Event reads as View, whereas an unknown name gives event 0 instead of an error.
    eOptionalContentEvent getEvent() override {
        return eOptionalContentEvent(find(eventNames, getNameEntry("Event", "View")));
    }

    void setGroups(const Groups& groups) override {
        CEDLLock lock(m_lock);
        // Done before the cache is touched, because a null group throws here and the old list must
        // then stay. The flag set below keeps groupsLocked() from reading the array over the new
        // list.
        setArray("OCGs", toFarReferences(groups));
        m_groups = groups;
        m_groupsRead = true;
    }
    Groups getGroups() override {
        CEDLLock lock(m_lock);
        return groupsLocked();
    }
    void addGroup(const shared_ptr<IOptionalContentGroupReference>& group) override {
        CEDLLock lock(m_lock);
        // Besides supplying the list for the duplicate check, groupsLocked() makes sure that
        // m_groups is loaded before it is copied below. Adding a group twice is an error here,
        // unlike in the membership details.
        if (!group || contains(groupsLocked(), group))
            throwError(errBadArguments);
        // The copy is extended, not the cache, so the cached list stays as it was if setGroups()
        // throws.
        Groups groups = m_groups;
        groups.push_back(group);
        setGroups(groups);
    }
    bool containsGroup(const shared_ptr<IOptionalContentGroupReference>& group) override {
        CEDLLock lock(m_lock);
        return contains(groupsLocked(), group);
    }

    void setCategories(const std::vector<eUsageCategory>& categories, bool strict) override {
        std::vector<shared_ptr<IPDFObject>> names;
        for (const eUsageCategory category : categories) {
            // Guards the index into categoryNames. Category 0 is what reading yields for an
            // unknown name: strict refuses it, otherwise it is left out of the array. A bad
            // category throws before anything is stored.
            if (category < 0 || size_t(category) >= std::size(categoryNames) || (category == 0 && strict))
                throwError(errBadArguments);
            if (category != 0)
                names.push_back(IPDFName::create(getFactory(), categoryNames[category]));
        }
        CEDLLock lock(m_lock);
        setArray("Category", names);
        m_categories = categories;
        m_categoriesRead = true;
    }
    std::vector<eUsageCategory> getCategories() override {
        CEDLLock lock(m_lock);
        return categoriesLocked();
    }
    bool hasCategory(eUsageCategory category) override {
        CEDLLock lock(m_lock);
        const auto& categories = categoriesLocked();
        return std::find(categories.begin(), categories.end(), category) != categories.end();
    }
    // True for an empty list. The outer lock keeps the categories from changing between the single
    // checks.
    bool hasCategories(const std::vector<eUsageCategory>& categories) override {
        CEDLLock lock(m_lock);
        return std::all_of(categories.begin(), categories.end(),
                           [this](auto category) { return hasCategory(category); });
    }

private:
    // The result refers to the cache itself, so callers must hold the lock while they use it, or
    // copy it first.
    const Groups& groupsLocked() {
        if (!m_groupsRead) {
            m_groups = readGroups(getArrayEntry("OCGs"));
            m_groupsRead = true;
        }
        return m_groups;
    }
    const std::vector<eUsageCategory>& categoriesLocked() {
        if (!m_categoriesRead) {
            const shared_ptr<IPDFArray> array = getArrayEntry("Category");
            // Unknown names are kept as category 0 instead of being skipped; array items that are
            // not names are skipped.
            for (uint32_t i = 0; array && i < array->getLength(); ++i)
                if (const auto name = dynamicCast<IPDFName>(resolve(array->get(i))))
                    m_categories.push_back(eUsageCategory(find(categoryNames, name->getValue())));
            m_categoriesRead = true;
        }
        return m_categories;
    }

    Groups m_groups;
    std::vector<eUsageCategory> m_categories;
    // Flags are needed because an empty list is a valid result of reading and must not cause
    // another read.
    bool m_groupsRead = false, m_categoriesRead = false;
};

class COptionalContentGroup : public IOptionalContentGroup, public CObjectStoreDictImplementation {
public:
    explicit COptionalContentGroup(const shared_ptr<IOptionalContentGroupUsage>& usage) : m_usage(usage) {}

    // The usage is cloned too, since a shared one would carry later changes into both groups. The
    // cached reference is not passed on; the clone makes its own when asked.
    shared_ptr<IOptionalContentGroup> clone() override {
        CEDLLock lock(m_lock);
        return create(getFactory(), copyStore(), m_usage ? m_usage->clone() : m_usage);
    }
    shared_ptr<IPDFObjectStore> prepareStoreForWriting(CObjectStoreList& stores) override {
        CEDLLock lock(m_lock);
        const shared_ptr<IPDFObjectStore> store = copyStore();
        shared_ptr<IPDFObjectStore> usage;
        // The usage store goes into the list as a store of its own, because the group only refers
        // to it. The link is set on the copy, not on the group's own store, and without a usage a
        // null store is passed.
        if (m_usage) {
            usage = m_usage->prepareStoreForWriting(stores);
            stores.push_back(usage);
        }
        setChildReference("Usage", usage, store);
        return store;
    }
    shared_ptr<IOptionalContentGroupReference> getReference() override {
        CEDLLock lock(m_lock);
        // Made from the root reference on the first call and reused after that, so callers share
        // one object.
        if (!m_reference)
            m_reference = IOptionalContentGroupReference::create(getRootReference()->getValue());
        return m_reference;
    }
    void setName(const CEDLString& name) override {
        if (name.empty())
            throwError(errUndefined);
        setTextString("Name", name);
    }
    CEDLString getName() override { return getTextString("Name"); }
    void setIntents(const std::vector<CEDLString>& intents) override {
        CEDLLock lock(m_lock);
        // None or one intent is stored as a plain name, with View in place of a missing or empty
        // one; several go into an array. readIntents() accepts both forms.
        if (intents.size() <= 1)
            return setNameEntry("Intent", intents.empty() || intents[0].empty() ? "View" : intents[0], "View");
        std::vector<shared_ptr<IPDFObject>> names;
        for (const CEDLString& intent : intents)
            names.push_back(IPDFName::create(getFactory(), intent));
        setArray("Intent", names);
    }
    std::vector<CEDLString> getIntents() override {
        CEDLLock lock(m_lock);
        return readIntents(*getStore());
    }
    // Changes the member alone. The Usage entry is set when the group is prepared for writing.
    void setUsage(const shared_ptr<IOptionalContentGroupUsage>& usage) override {
        CEDLLock lock(m_lock);
        m_usage = usage;
    }
    shared_ptr<IOptionalContentGroupUsage> getUsage() override {
        CEDLLock lock(m_lock);
        return m_usage;
    }

private:
    shared_ptr<IOptionalContentGroupUsage> m_usage;
    shared_ptr<IOptionalContentGroupReference> m_reference;
};

} // namespace

shared_ptr<IOptionalContentGroupUsage> IOptionalContentGroupUsage::create(IEDLClassFactory* factory,
                                                                          const shared_ptr<IPDFObjectStore>& store) {
    // The shared_ptr owns the object before the store is attached, so it is released if that step
    // throws.
    shared_ptr<COptionalContentGroupUsage> usage(new CRCObjectSingle<COptionalContentGroupUsage>);
    usage->setFactoryAndOptionalStore(factory, store);
    return usage;
}

shared_ptr<IOptionalContentGroupUsageApplication>
IOptionalContentGroupUsageApplication::create(IEDLClassFactory* factory, const shared_ptr<IPDFObjectStore>& store) {
    shared_ptr<COptionalContentGroupUsageApplication> application(
        new CRCObjectSingle<COptionalContentGroupUsageApplication>);
    application->setFactoryAndStore(factory, store);
    return application;
}

// Starts with an empty category list and sets no groups; those come from setGroups() or
// addGroup(). An event outside View to Export throws in setEvent().
shared_ptr<IOptionalContentGroupUsageApplication>
IOptionalContentGroupUsageApplication::createNew(IEDLClassFactory* factory, eOptionalContentEvent event) {
    const auto application = create(factory, IPDFObjectStore::createWithRoot(factory));
    application->setEvent(event);
    application->setCategories({});
    return application;
}

shared_ptr<IOptionalContentGroup> IOptionalContentGroup::create(IEDLClassFactory* factory,
                                                                const shared_ptr<IPDFObjectStore>& store,
                                                                const shared_ptr<IOptionalContentGroupUsage>& usage) {
    shared_ptr<COptionalContentGroup> group(new CRCObjectSingle<COptionalContentGroup>(usage));
    group->setFactoryAndStore(factory, store);
    return group;
}

shared_ptr<IOptionalContentGroup> IOptionalContentGroup::createNew(IEDLClassFactory* factory, const CEDLString& name) {
    // Checked before a store is created. setName() would refuse an empty name as well, but with
    // errUndefined.
    if (name.empty())
        throwError(errBadArguments);
    const shared_ptr<IPDFObjectStore> store = IPDFObjectStore::createWithRoot(factory);
    // create() takes the store as it is and adds no type, so a new group gets its Type here. It
    // starts without a usage.
    asDictionary(store->getRoot())->put("Type", IPDFName::create(factory, "OCG"));
    const shared_ptr<IOptionalContentGroup> group = create(factory, store, nullptr);
    group->setName(name);
    return group;
}

} // namespace DrunVexa
