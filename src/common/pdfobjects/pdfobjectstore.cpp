#include "common/pdfobjects/pdfobjectstore.h"

#include "common/pdfobjects/pdfobjecttraits.h"

#include "controller/edlerror.h"
#include "controller/uniqueid.h"

#include <map>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr uint32_t unnumbered = 0xffffffff;

bool containsObject(const shared_ptr<IPDFObject>& container, const shared_ptr<IPDFObject>& object) {
    if (const auto* array = dynamic_cast<const IPDFArray*>(container.get()))
        return array->containsObject(object);
    if (const auto* dictionary = dynamic_cast<const IPDFDictionary*>(container.get()))
        return dictionary->containsObject(object);
    return false;
}

class CPDFObjectStore : public CObjectStore {
public:
    CPDFObjectStore(IEDLClassFactory* factory, int64_t sourceId) : m_factory(factory), m_sourceId(sourceId) {}

    shared_ptr<IPDFObjectStore> clone() override {
        shared_ptr<CPDFObjectStore> copy(new CRCObjectSingle<CPDFObjectStore>(m_factory, m_sourceId));
        for (const auto& [key, entry] : m_entries) {
            if (!entry.object)
                throwError(errUndefined);
            copy->m_entries.emplace_hint(copy->m_entries.end(), key,
                                         Entry{entry.object->deepCopy(), entry.identity, entry.dirty});
        }
        copy->m_root = m_root;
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
        if (!entry || !entry->object) {
            const CPDFReference reference = referenceOf(object);
            throwError(errPDFObjectNotFound, reference.objectNumber, reference.generation);
        }
        return entry->object;
    }

    void resolveArray(shared_ptr<IPDFArray>& array) override {
        if (!array)
            throwError(errBadArguments);
        const uint32_t length = array->getLength();
        bool hasReference = false;
        for (uint32_t i = 0; i < length && !hasReference; ++i)
            hasReference = array->getType(i) == ePDFReference || array->getType(i) == ePDFFarReference;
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
        if (type == ePDFReference || type == ePDFFarReference) {
            get(referenceOf(object)).dirty = true;
            return;
        }
        if (!isPDFContainer(type))
            throwError(errBadArguments);
        for (auto& [key, entry] : m_entries) {
            if (entry.object && (entry.object == object || containsObject(entry.object, object))) {
                entry.dirty = true;
                return;
            }
        }
    }
    void markRootDirty() override { markDirty(m_root); }

    shared_ptr<IPDFReference> newReference() override {
        shared_ptr<IPDFReference> reference;
        addReference(reference);
        return reference;
    }
    void setObject(const shared_ptr<IPDFObject>& object, const shared_ptr<IPDFReference>& reference,
                   bool dirty) override {
        if (!object || !reference)
            throwError(errBadArguments);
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
        if (m_root && m_root->getValue().reference == reference->getValue())
            return m_root;
        return IPDFFarReference::create(get(reference->getValue()).identity);
    }

    void addReference(shared_ptr<IPDFReference>& reference) override {
        if (reference)
            enter(reference->getValue(), m_sourceId);
        else
            enterNew(reference, {nextNumber(), 0});
    }
    void setRoot(const shared_ptr<IPDFObject>& object, shared_ptr<IPDFReference> reference) override {
        if (!object)
            throwError(errBadArguments);
        if (!reference)
            enterNew(reference, {unnumbered, unnumbered});
        setObject(object, reference, false);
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
    void forEachObject(ObjectCallback callback, void* context) override {
        if (!callback)
            throwError(errBadArguments);
        const shared_ptr<CPDFObjectStore> self(this);
        for (const auto& [key, entry] : m_entries)
            callback(context, entry.identity, entry.object, entry.dirty);
    }

private:
    struct Entry {
        shared_ptr<IPDFObject> object; // null: the number is reserved
        CPDFFarReference identity;
        bool dirty = false;
    };

    static CPDFReference referenceOf(const shared_ptr<IPDFObject>& object) {
        if (const auto* reference = dynamic_cast<const IPDFReference*>(object.get()))
            return reference->getValue();
        if (const auto* far = dynamic_cast<const IPDFFarReference*>(object.get()))
            return far->getValue().reference;
        throwError(errUndefined);
    }

    // A far reference of another store doesn't match, though the numbers may.
    const Entry* find(const shared_ptr<IPDFObject>& reference) const {
        const auto found = m_entries.find(keyOf(referenceOf(reference)));
        if (found == m_entries.end())
            return nullptr;
        if (const auto* far = dynamic_cast<const IPDFFarReference*>(reference.get())) {
            const CPDFFarReference& identity = found->second.identity;
            if (far->getValue().sourceId != identity.sourceId || far->getValue().allocatorId != identity.allocatorId)
                return nullptr;
        }
        return &found->second;
    }
    Entry& get(const CPDFReference& reference) {
        const auto found = m_entries.find(keyOf(reference));
        if (found == m_entries.end())
            throwError(errUndefined);
        return found->second;
    }
    void enter(const CPDFReference& reference, int64_t allocatorId) {
        if (!m_entries.emplace(keyOf(reference), Entry{nullptr, {m_sourceId, allocatorId, reference}, false}).second)
            throwError(errUndefined);
    }
    void enterNew(shared_ptr<IPDFReference>& reference, const CPDFReference& value) {
        shared_ptr<IPDFReference> created = IPDFReference::create(value);
        enter(value, m_storeId);
        reference = created;
    }
    uint32_t nextNumber() const {
        auto last = m_entries.rbegin();
        if (last != m_entries.rend() && last->first >> 32 == unnumbered)
            ++last;
        return last == m_entries.rend() ? 0 : uint32_t(last->first >> 32) + 1;
    }

    IEDLClassFactory* const m_factory; // not owned
    const int64_t m_sourceId;
    const int64_t m_storeId = int64_t(dizNewUniqueID());
    shared_ptr<IPDFFarReference> m_root;
    std::map<uint64_t, Entry> m_entries; // by number, then generation
};

} // namespace

shared_ptr<IPDFObjectStore> IPDFObjectStore::create(IEDLClassFactory* factory, int64_t sourceId) {
    if (!factory)
        throwError(errBadArguments);
    return new CRCObjectSingle<CPDFObjectStore>(factory, sourceId);
}

shared_ptr<IPDFObjectStore> IPDFObjectStore::createWithRoot(IEDLClassFactory* factory) {
    shared_ptr<IPDFObjectStore> store = create(factory, int64_t(dizNewUniqueID()));
    static_cast<CPDFObjectStore*>(store.get())->setRoot(IPDFDictionary::create(factory), store->newReference());
    return store;
}

shared_ptr<IPDFObjectStore> CObjectStore::findStoreWithRoot(const shared_ptr<IPDFReference>& reference,
                                                            const CEDLVector<shared_ptr<IPDFObjectStore>>& stores) {
    if (!reference)
        throwError(errBadArguments);
    for (const shared_ptr<IPDFObjectStore>& store : stores) {
        const CPDFReference root = store->getRootReference()->getValue().reference;
        if (int32_t(root.objectNumber) >= 0 && root == reference->getValue())
            return store;
    }
    return nullptr;
}

} // namespace DrunVexa
