/*
 * Keeps a table that leads from IDs to URIs and objects, and from URIs back to IDs. The entries
 * lie in a deque, and two maps point into it, so entries are added but never removed: releasing an
 * object only empties its entry. The public methods that touch the table take the lock, while find
 * and add expect their caller to hold it.
 */
#include "dom/documents/domcatalog.h"

#include "dom/domclassid.h"
#include "dom/domregister.h"

#include "controller/edllock.h"
#include "controller/uniqueid.h"

#include <deque>
#include <unordered_map>

namespace DIZ {

class CDOMCatalog : public IDOMCatalog {
public:
    const CClassID& getClassID() const override { return classid::CDOMCatalog; }

    DOMid registerReference(uint32_t objectNumber, uint32_t generation) override {
        return registerURI(formatReferenceURI(objectNumber, generation));
    }
    DOMid registerURI(const CEDLString& uri) override { return lookupURI(uri, true); }

    bool setObject(DOMid id, const shared_ptr<IEDLObject>& object) override {
        shared_ptr<IEDLObject> old; // goes after the lock: it may call back
        CEDLLock lock(m_lock);
        Entry* entry = find(id);
        if (entry)
            old = std::exchange(entry->object, object);
        return entry;
    }
    bool releaseObject(DOMid id) override { return setObject(id, nullptr); }

    bool bindReference(DOMid id, uint32_t objectNumber, uint32_t generation) override {
        if (!id)
            return false; // The ID 0 stands for no object.
        CEDLString uri = formatReferenceURI(objectNumber, generation);
        // Declared before the lock, as in setObject, so that the object is destroyed only after
        // the lock is released.
        shared_ptr<IEDLObject> old;
        CEDLLock lock(m_lock);
        if (const auto known = m_ids.find(uri); known != m_ids.end()) {
            if (known->second == id)
                return true;
            // find can't return null here, because add puts each ID into both maps. If a reference
            // moves from ID 5 to ID 9, ID 5 loses its object but keeps its entry and URI.
            old = std::exchange(find(known->second)->object, nullptr);
        }
        add(id, uri);
        return true;
    }

    bool getObject(DOMid id, shared_ptr<IEDLObject>& object) const override {
        CEDLLock lock(m_lock);
        const Entry* entry = find(id);
        if (entry)
            object = entry->object;
        return entry;
    }
    bool getURI(DOMid id, CEDLString& uri) const override {
        CEDLLock lock(m_lock);
        const Entry* entry = find(id);
        if (entry)
            uri = entry->uri;
        return entry;
    }

    DOMid lookupURI(const CEDLString& uri, bool create) override {
        // One lock spans both the search and the insertion, so two threads asking for the same new
        // URI get the same ID.
        CEDLLock lock(m_lock);
        auto known = m_ids.find(uri);
        if (known != m_ids.end())
            return known->second;
        if (!create)
            return 0;
        DOMid id = dizNewUniqueID();
        add(id, uri);
        return id;
    }
    DOMid lookupReference(uint32_t objectNumber, uint32_t generation, bool create) override {
        return lookupURI(formatReferenceURI(objectNumber, generation), create);
    }

    DOMid getIDAt(uint32_t index) const override {
        CEDLLock lock(m_lock);
        if (index >= m_entries.size())
            return 0;
        // The ID is looked up by URI, so the entry of a rebound reference yields its present ID.
        auto known = m_ids.find(m_entries[index].uri);
        return known == m_ids.end() ? 0 : known->second;
    }
    uint32_t getEntryCount() const override {
        CEDLLock lock(m_lock);
        return uint32_t(m_entries.size());
    }
    CEDLString formatReferenceURI(uint32_t objectNumber, uint32_t generation) const override {
        // The casts make numbers from 2147483648 upwards negative: 4294967295 is written as -1.
        return "EDLDOMid_" + std::to_string(int32_t(objectNumber)) + "_" + std::to_string(int32_t(generation));
    }

private:
    struct Entry {
        CEDLString uri;
        shared_ptr<IEDLObject> object;
    };

    Entry* find(DOMid id) const {
        auto known = m_byID.find(id);
        return known == m_byID.end() ? nullptr : known->second;
    }
    void add(DOMid id, const CEDLString& uri) {
        Entry& entry = m_entries.emplace_back(uri, nullptr);
        m_byID[id] = &entry;
        // The key must view the entry's string, as the parameter may vanish after the call.
        m_ids[entry.uri] = id;
    }

    mutable CEDLCriticalSection m_lock;
    // emplace_back on a deque leaves existing elements in place. A vector could move them and
    // break both maps.
    std::deque<Entry> m_entries;                       // in order of creation
    std::unordered_map<std::string_view, DOMid> m_ids; // The URIs are those of the entries.
    std::unordered_map<DOMid, Entry*> m_byID;
};

CDOMClasses catalogClasses() {
    static constexpr CClassRow rows[] = {{classid::CDOMCatalog, createClass<CDOMCatalog>}};
    return rows;
}

} // namespace DIZ
