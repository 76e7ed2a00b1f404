/*
 * Keeps numbered objects in an ordered map of the store's own, in front of blocks of constant
 * entries that other stores may hold too. Queries such as hasObject and isDirty read through
 * findEntry, which prefers an own entry to a shared one. Calls that hand out an object or alter an
 * entry go through get once blocks exist, and get first copies a shared entry into the own map.
 * shareObjects moves entries into such a block, and takePartIn attaches a block to another store.
 * A number must be entered, by addReference or setRoot, before setObject can fill it.
 */
#include "common/pdfobjects/pdfobjectstore.h"

#include "common/pdfobjects/pdfobjecttraits.h"

#include "controller/edlerror.h"

#include <algorithm>
#include <map>
#include <vector>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Read as int32_t this is -1, and the sign is what hasUnnumberedRoot and findStoreWithRoot test.
// As an object number it sorts behind the others in the map, which nextNumber relies on.
constexpr uint32_t unnumbered = 0xffffffff;

bool containsObject(const shared_ptr<IPDFObject>& container, const shared_ptr<IPDFObject>& object) {
    if (const auto* array = dynamic_cast<const IPDFArray*>(container.get()))
        return array->containsObject(object);
    if (const auto* dictionary = dynamic_cast<const IPDFDictionary*>(container.get()))
        return dictionary->containsObject(object);
    return false;
}

struct CStoredEntry {
    shared_ptr<IPDFObject> object; // null: the number is reserved
    // Holds the source id, the id of whoever allocated the number, and the reference itself. find
    // compares far references with it, and shareObjects decides by it which entries may move.
    CPDFFarReference identity;
    bool dirty = false;
};
using StoredEntries = std::map<uint64_t, CStoredEntry>; // by number, then generation

// Every entry in here has an object, because shareObjects leaves reserved numbers behind. That is
// why get and takePartIn use the object without testing it.
struct CSharedEntries : CSharedObjects {
    explicit CSharedEntries(StoredEntries stored) : entries(std::move(stored)) {}
    const StoredEntries entries;
};

class CPDFObjectStore : public CObjectStore {
public:
    CPDFObjectStore(IEDLClassFactory* factory, int64_t sourceId) : m_factory(factory), m_sourceId(sourceId) {}

    // Own objects are copied deeply, while shared blocks are just held by both stores. The copy
    // draws a store id of its own, so numbers that the two allocate later differ in identity even
    // when they are equal. A number that is still reserved makes the call throw errUndefined.
    shared_ptr<IPDFObjectStore> clone() override {
        shared_ptr<CPDFObjectStore> copy(new CRCObjectSingle<CPDFObjectStore>(m_factory, m_sourceId));
        for (const auto& [key, entry] : m_entries) {
            if (!entry.object)
                throwError(errUndefined);
            // The entries arrive in ascending order, so the end is always the right hint and no
            // insertion has to search.
            copy->m_entries.emplace_hint(copy->m_entries.end(), key,
                                         Entry{entry.object->deepCopy(), entry.identity, entry.dirty});
        }
        copy->m_root = m_root;
        copy->m_shared = m_shared;
        return copy;
    }

    shared_ptr<IPDFFarReference> getRootReference() override {
        if (!m_root)
            throwError(errUndefined);
        return m_root;
    }
    shared_ptr<IPDFObject> getRoot() override { return resolve(getRootReference()); }

    bool hasObject(const shared_ptr<IPDFObject>& reference) override { return find(reference) != nullptr; }

    shared_ptr<IPDFObject> resolve(const shared_ptr<IPDFObject>& object) override {
        if (!object || (object->getType() != ePDFReference && object->getType() != ePDFFarReference))
            return object;
        const Entry* entry = find(object);
        // A number that is reserved but not yet filled fails here like an unknown one.
        if (!entry || !entry->object) {
            const CPDFReference reference = referenceOf(object);
            throwError(errPDFObjectNotFound, reference.objectNumber, reference.generation);
        }
        // The caller may change what it gets, so with shared blocks about, get supplies an own
        // copy. Without blocks the entry found is already the store's own, and a second lookup is
        // saved.
        return m_shared.empty() ? entry->object : get(referenceOf(object)).object;
    }

    void resolveArray(shared_ptr<IPDFArray>& array) override {
        if (!array)
            throwError(errBadArguments);
        const uint32_t length = array->getLength();
        bool hasReference = false;
        for (uint32_t i = 0; i < length && !hasReference; ++i)
            hasReference = array->getType(i) == ePDFReference || array->getType(i) == ePDFFarReference;
        // Without a reference the caller keeps its very array. Otherwise it gets a new one, and
        // the array it passed, which may be part of a stored object, stays unchanged. Nested
        // arrays keep their references, since resolve is applied to the direct elements alone.
        if (!hasReference)
            return;
        shared_ptr<IPDFArray> resolved = IPDFArray::create(length, array->isExecutable());
        for (uint32_t i = 0; i < length; ++i)
            resolved->set(i, resolve(array->get(i)));
        array = resolved;
    }

    void markDirty(const shared_ptr<IPDFObject>& object) override {
        if (!object)
            throwError(errBadArguments);
        const ePDFObjectType type = object->getType();
        // Going through get gives a shared entry an own copy first, because the flag in a block is
        // constant.
        if (type == ePDFReference || type == ePDFFarReference) {
            get(referenceOf(object)).dirty = true;
            return;
        }
        if (!isPDFContainer(type))
            throwError(errBadArguments);
        // Searching the own entries is enough for a container that came from resolve, which never
        // hands out a block's object. The search is linear and stops at the first entry that is or
        // holds the container. If none does, nothing is marked and nothing is thrown.
        for (auto& [key, entry] : m_entries) {
            if (entry.object && (entry.object == object || containsObject(entry.object, object))) {
                entry.dirty = true;
                return;
            }
        }
    }
    void markRootDirty() override { markDirty(m_root); }

    // The null reference makes addReference choose a number. Until setObject fills it, resolve and
    // clone throw.
    shared_ptr<IPDFReference> newReference() override {
        shared_ptr<IPDFReference> reference;
        addReference(reference);
        return reference;
    }
    void setObject(const shared_ptr<IPDFObject>& object, const shared_ptr<IPDFReference>& reference,
                   bool dirty) override {
        if (!object || !reference)
            throwError(errBadArguments);
        // An unknown number throws errUndefined here. The flag is then overwritten, not combined,
        // so passing false clears an earlier mark.
        Entry& entry = get(reference->getValue());
        entry.object = object;
        entry.dirty = dirty;
    }
    shared_ptr<IPDFReference> addObject(const shared_ptr<IPDFObject>& object) override {
        if (!object)
            throwError(errBadArguments); // before a number is taken
        shared_ptr<IPDFReference> reference = newReference();
        setObject(object, reference, true);
        return reference;
    }
    shared_ptr<IPDFFarReference> getFarReference(const shared_ptr<IPDFReference>& reference) override {
        if (!reference)
            throwError(errBadArguments);
        // The root's far reference is handed out as the one existing object, whereas other
        // references get a new far reference at each call. A number that is merely reserved works
        // as well, since its identity is set from the start.
        if (m_root && m_root->getValue().reference == reference->getValue())
            return m_root;
        const Entry* const entry = findEntry(keyOf(reference->getValue()));
        if (!entry)
            throwError(errUndefined);
        return IPDFFarReference::create(entry->identity);
    }

    void addReference(shared_ptr<IPDFReference>& reference) override {
        // A given number is recorded as allocated by the source, so shareObjects may later share
        // its object. A number chosen here carries m_storeId and stays with this store. In both
        // cases enter throws errUndefined if the key is taken.
        if (reference)
            enter(reference->getValue(), m_sourceId);
        else
            enterNew(reference, {nextNumber(), 0});
    }
    void setRoot(const shared_ptr<IPDFObject>& object, shared_ptr<IPDFReference> reference) override {
        if (!object)
            throwError(errBadArguments);
        // The unnumbered key exists once per store, so a second root without a reference makes
        // enter throw.
        if (!reference)
            enterNew(reference, {unnumbered, unnumbered});
        setObject(object, reference, false);
        // The identity is taken from the entry, so the root keeps the allocator id under which its
        // number was entered.
        m_root = IPDFFarReference::create(get(reference->getValue()).identity);
    }
    bool hasRoot() const override { return bool(m_root); }
    bool isDirty(const shared_ptr<IPDFObject>& reference) override {
        const Entry* entry = find(reference);
        if (!entry)
            throwError(errUndefined);
        return entry->dirty;
    }
    bool isRootDirty() override { return m_root && isDirty(m_root); }
    void clearRootDirty() override {
        if (!m_root)
            throwError(errGeneral, "Being asked to clear dirty flag of root object in store where the root has no "
                                   "reference");
        // Looking in the own entries suffices, because setRoot puts the root there and
        // shareObjects leaves it there.
        const auto found = m_entries.find(keyOf(m_root->getValue().reference));
        if (found == m_entries.end())
            throwError(errGeneral, "Failed to find root object in object store even though reference exists");
        found->second.dirty = false;
    }
    bool hasUnnumberedRoot() const override { return m_root && int32_t(m_root->getValue().reference.objectNumber) < 0; }
    int64_t getSourceId() const override {
        if (!m_sourceId)
            throwError(errUndefined);
        return m_sourceId;
    }
    void forEachObject(ObjectCallback callback, void* context, std::set<uint64_t>* known) override {
        if (!callback)
            throwError(errBadArguments);
        // Holds the store for the length of the walk, in case the callback gives up the last other
        // reference to it. The callback must not call shareObjects or takePartIn on this store, as
        // growing m_shared would invalidate the loop below.
        const shared_ptr<CPDFObjectStore> self(this);
        for (const auto& [key, entry] : m_entries)
            callback(context, entry.identity, entry.object, entry.dirty);
        for (const shared_ptr<const CSharedEntries>& shared : m_shared) {
            // Passing one set to several stores in turn reports a block that they have in common
            // once.
            if (known && !known->insert(shared->id).second)
                continue;
            for (const auto& [key, entry] : shared->entries)
                if (!m_entries.contains(key))
                    callback(context, entry.identity, entry.object, entry.dirty);
        }
    }

    size_t countOwnObjects() const override { return m_entries.size(); }
    // Pointers that callers obtained earlier still lead to the objects that now lie in the block,
    // so these must not be changed through them any more. Resolving the reference again yields an
    // own copy.
    shared_ptr<const CSharedObjects> shareObjects() override {
        StoredEntries shared;
        for (auto next = m_entries.begin(); next != m_entries.end();) {
            // The iterator moves on first, because extract takes the entry out of the map that is
            // being walked.
            const auto entry = next++;
            const CPDFFarReference& identity = entry->second.identity;
            // Reserved numbers stay, as do numbers that this store allocated, which another store
            // of the source may have given to something else. The root stays because
            // clearRootDirty expects it among the own entries.
            if (entry->second.object && identity.allocatorId == m_sourceId &&
                !(m_root && m_root->getValue() == identity))
                shared.insert(shared.end(), m_entries.extract(entry));
        }
        m_shared.emplace_back(new CRCObjectSingle<CSharedEntries>(std::move(shared)));
        return m_shared.back();
    }
    bool takePartIn(const shared_ptr<const CSharedObjects>& objects,
                    const shared_ptr<IPDFReference>& reference) override {
        // The cast relies on the block having been made by shareObjects.
        const shared_ptr<const CSharedEntries> shared(static_cast<const CSharedEntries*>(objects.get()));
        const auto named = shared->entries.find(keyOf(reference->getValue()));
        if (named == shared->entries.end() || named->second.object->getType() == ePDFNull)
            return false;
        // A block that was listed twice would be reported twice by forEachObject.
        if (std::ranges::find(m_shared, shared) == m_shared.end())
            m_shared.push_back(shared);
        return true;
    }

private:
    using Entry = CStoredEntry;

    // Accepts both kinds of reference. Anything else, a null pointer included, throws
    // errUndefined.
    static CPDFReference referenceOf(const shared_ptr<IPDFObject>& object) {
        if (const auto* reference = dynamic_cast<const IPDFReference*>(object.get()))
            return reference->getValue();
        if (const auto* far = dynamic_cast<const IPDFFarReference*>(object.get()))
            return far->getValue().reference;
        throwError(errUndefined);
    }

    const Entry* findShared(uint64_t key) const {
        for (const shared_ptr<const CSharedEntries>& shared : m_shared)
            if (const auto found = shared->entries.find(key); found != shared->entries.end())
                return &found->second;
        return nullptr;
    }
    const Entry* findEntry(uint64_t key) const {
        const auto own = m_entries.find(key);
        return own != m_entries.end() ? &own->second : findShared(key);
    }
    // A far reference of another store doesn't match, though the numbers may.
    const Entry* find(const shared_ptr<IPDFObject>& reference) const {
        const Entry* const found = findEntry(keyOf(referenceOf(reference)));
        if (!found)
            return nullptr;
        // A plain reference matches by number and generation alone. Two stores of one source may
        // both allocate number 12. Their far references then agree in the source id and differ in
        // the allocator id.
        if (const auto* far = dynamic_cast<const IPDFFarReference*>(reference.get())) {
            const CPDFFarReference& identity = found->identity;
            if (far->getValue().sourceId != identity.sourceId || far->getValue().allocatorId != identity.allocatorId)
                return nullptr;
        }
        return found;
    }
    // This is the step that copies on write. The result stays valid while further entries are
    // added, because a map does not move its elements.
    Entry& get(const CPDFReference& reference) {
        const uint64_t key = keyOf(reference);
        const auto found = m_entries.find(key);
        if (found != m_entries.end())
            return found->second;
        const Entry* const shared = findShared(key);
        if (!shared)
            throwError(errUndefined);
        return m_entries.emplace(key, Entry{shared->object->deepCopy(), shared->identity, shared->dirty}).first->second;
    }
    void enter(const CPDFReference& reference, int64_t allocatorId) {
        const uint64_t key = keyOf(reference);
        // The blocks are asked first, since an own entry under the same key would hide the shared
        // object. emplace leaves an existing entry as it is and reports it.
        if (findShared(key) ||
            !m_entries.emplace(key, Entry{nullptr, {m_sourceId, allocatorId, reference}, false}).second)
            throwError(errUndefined);
    }
    void enterNew(shared_ptr<IPDFReference>& reference, const CPDFReference& value) {
        // The caller's pointer is set last, so it stays null if creating or entering the reference
        // throws.
        shared_ptr<IPDFReference> created = IPDFReference::create(value);
        enter(value, m_storeId);
        reference = created;
    }
    uint32_t nextNumber() const {
        uint32_t next = 0;
        const auto countUpTo = [&next](const StoredEntries& entries) {
            // Keys sort by object number, so the last one holds the highest. With the numbers 3, 7
            // and an unnumbered root, the root is stepped over and 7 gives 8. Adding 1 to the
            // root's number would wrap to 0.
            auto last = entries.rbegin();
            if (last != entries.rend() && last->first >> 32 == unnumbered)
                ++last;
            if (last != entries.rend())
                next = std::max(next, uint32_t(last->first >> 32) + 1);
        };
        countUpTo(m_entries);
        // Shared numbers count too, or enter would refuse the number chosen.
        for (const shared_ptr<const CSharedEntries>& shared : m_shared)
            countUpTo(shared->entries);
        return next;
    }

    IEDLClassFactory* const m_factory; // not owned
    const int64_t m_sourceId;
    const int64_t m_storeId = int64_t(dizNewUniqueID());
    shared_ptr<IPDFFarReference> m_root;
    StoredEntries m_entries; // These go before shared objects with their numbers.
    std::vector<shared_ptr<const CSharedEntries>> m_shared;
};

} // namespace

shared_ptr<IPDFObjectStore> IPDFObjectStore::create(IEDLClassFactory* factory, int64_t sourceId) {
    if (!factory)
        throwError(errBadArguments);
    return new CRCObjectSingle<CPDFObjectStore>(factory, sourceId);
}

shared_ptr<IPDFObjectStore> IPDFObjectStore::createWithRoot(IEDLClassFactory* factory) {
    shared_ptr<IPDFObjectStore> store = create(factory, int64_t(dizNewUniqueID()));
    // The cast holds because create makes no other class. The reference must come from this same
    // store, as setRoot looks its number up there.
    static_cast<CPDFObjectStore*>(store.get())->setRoot(IPDFDictionary::create(factory), store->newReference());
    return store;
}

shared_ptr<IPDFObjectStore> CObjectStore::findStoreWithRoot(const shared_ptr<IPDFReference>& reference,
                                                            const CEDLVector<shared_ptr<IPDFObjectStore>>& stores) {
    if (!reference)
        throwError(errBadArguments);
    for (const shared_ptr<IPDFObjectStore>& store : stores) {
        // A store without a root makes this throw errUndefined, so every store in the list needs
        // one. The sign test then passes over unnumbered roots.
        const CPDFReference root = store->getRootReference()->getValue().reference;
        if (int32_t(root.objectNumber) >= 0 && root == reference->getValue())
            return store;
    }
    return nullptr;
}

} // namespace DrunVexa
