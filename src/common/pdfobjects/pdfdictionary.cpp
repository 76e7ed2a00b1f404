// Dictionaries, and streams, which are dictionaries with data.
#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/edllock.h"
#include "controller/streams/edlstream.h"
#include "common/pdfobjects/pdfstoredobject.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string_view>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Entries stay in their slots: a removed one leaves a hole, which the next new key takes.
class CPDFEntries {
public:
    struct Slot {
        shared_ptr<IPDFName> key; // null: a hole
        CStoredObject value;
    };

    // Reserved room consists of holes, so a new dictionary with a capacity of 10 has 10 slots and
    // 10 holes, and its first 10 keys need no growing.
    explicit CPDFEntries(uint32_t capacity = 0) : m_slots(capacity), m_holes(capacity) {}
    // The index is left out, since its unique_ptr can't be copied. The copy builds its own at its
    // first search, if it is large enough.
    CPDFEntries(const CPDFEntries& other) : m_slots(other.m_slots), m_holes(other.m_holes) {}

    // Counts the holes too; the number of entries is this less m_holes.
    uint32_t size() const { return m_slots.size(); }
    CEDLVector<Slot>& slots() { return m_slots; }
    const CEDLVector<Slot>& slots() const { return m_slots; }
    const Slot* at(uint32_t index) const { return index < size() && m_slots[index].key ? &m_slots[index] : nullptr; }

    // Up to 500 slots are searched one by one. The first search beyond that builds the index,
    // which findOrAdd and remove then keep in step with the slots. The result points into m_slots,
    // so it must not be used after findOrAdd has made them grow.
    Slot* find(const CEDLString& key) {
        if (!m_index && size() > largestUnindexed) {
            m_index = std::make_unique<Index>();
            for (uint32_t i = 0; i < size(); ++i)
                if (m_slots[i].key)
                    m_index->emplace(m_slots[i].key->getValue(), i);
        }
        if (m_index) {
            auto entry = m_index->find(key);
            return entry == m_index->end() ? nullptr : &m_slots[entry->second];
        }
        for (Slot& slot : m_slots)
            if (slot.key && slot.key->getValue() == key)
                return &slot;
        return nullptr;
    }
    // A key that is already there keeps its slot and its name object, and only the value is left
    // for the caller to replace. The key must not be null, as that would mark a hole.
    Slot& findOrAdd(const shared_ptr<IPDFName>& key) {
        if (Slot* slot = find(key->getValue()))
            return *slot;
        uint32_t index = size();
        if (m_holes) {
            index = uint32_t(std::find_if(m_slots.begin(), m_slots.end(), [](auto& slot) { return !slot.key; }) -
                             m_slots.begin());
            --m_holes;
        } else {
            m_slots.resize(index + 1);
        }
        m_slots[index].key = key;
        // Without an index there is nothing to update: the search that builds it will find this
        // slot as well.
        if (m_index)
            m_index->emplace(key->getValue(), index);
        return m_slots[index];
    }
    // What was in the slot.
    Slot remove(const CEDLString& key) {
        Slot* slot = find(key);
        if (!slot)
            return {};
        if (m_index)
            m_index->erase(key);
        ++m_holes;
        // The old entry goes to the caller, who can then destroy it outside the lock.
        return std::exchange(*slot, Slot());
    }

private:
    static constexpr uint32_t largestUnindexed = 500;
    using Index = std::map<CEDLString, uint32_t>;

    CEDLVector<Slot> m_slots;
    // Must match the slots without a key exactly. If it were too high, findOrAdd would search for
    // a hole in vain and use the index just past the last slot.
    uint32_t m_holes;
    // It maps to slot numbers instead of addresses, because growing m_slots may move the slots.
    std::unique_ptr<Index> m_index; // made by the first search of a large dictionary
};

// The operators that the PostScript text of values uses.
bool buildsPostScriptValues(std::string_view name) {
    // Must list each operator name that a writePostScript method puts out: arrays use the
    // brackets, names cvn, executable strings cvx and exec, nested dictionaries the rest. Braces
    // are missing because they are syntax, which no key can redefine.
    constexpr std::string_view operators[] = {"[",   "]",    "<<",   ">>",    "true",        "false", "null", "cvn",
                                              "cvx", "exec", "dict", "begin", "currentdict", "end",   "def"};
    return std::ranges::find(operators, name) != std::end(operators);
}

// Lets a dictionary read another's entries.
class IPDFEntrySource {
public:
    virtual ~IPDFEntrySource() = default;
    // Returns a copy of the entry, so that the caller can work with it after the lock is released.
    virtual CPDFEntries::Slot getEntry(uint32_t index) const = 0;
};

// Holds the entries for dictionaries and streams alike. Since both are also entry sources,
// copyEntry can read from either kind without knowing which Interface the other object has.
template<class Interface> class CPDFDictionaryCommon : public Interface, public IPDFEntrySource {
public:
    // The factory must outlive the object.
    CPDFDictionaryCommon(IEDLClassFactory* factory, uint32_t capacity) : m_factory(factory), m_entries(capacity) {}
    // The other object is locked only while its slots are copied. The deep copies are then made in
    // this object's slots, which nobody else can reach yet. Keys stay shared in both cases, since
    // names never change.
    CPDFDictionaryCommon(const CPDFDictionaryCommon& other, bool deep)
        : m_factory(other.m_factory), m_entries(other.copyEntries()) {
        if (deep)
            for (auto& slot : m_entries.slots())
                slot.value = slot.value.deepCopy();
    }

    ePDFObjectType getType() const override { return ePDFDictionary; }
    bool hasReferences() const override {
        std::lock_guard lock(m_lock);
        return anyValue([](const CStoredObject& value) { return value.hasReferences(); });
    }
    void writePostScript(const shared_ptr<IOutputStream>& output) override {
        std::lock_guard lock(m_lock);
        // Values are built while the dictionary is open, so its keys must not hide the operators that build them. Where
        // they would, the entries are gathered on the operand stack.
        const bool isOpen = std::ranges::none_of(m_entries.slots(), [](const auto& slot) {
            return slot.key && buildsPostScriptValues(slot.key->getValue());
        });
        // The size includes holes, so the dictionary may get more room than it needs, but never
        // too little.
        writePostScriptText(output, isOpen ? std::to_string(m_entries.size()) + " dict begin\n" : "<<\n");
        // Between << and >> the keys and values just stay on the stack in pairs, so nothing is
        // defined one by one.
        const std::string_view entryEnd = isOpen ? "def\n" : "\n";
        for (const auto& slot : m_entries.slots()) {
            if (!slot.key)
                continue;
            slot.key->writePostScript(output);
            auto value = slot.value.getObject();
            // An executable name would run here, unless a procedure holds it.
            bool runs = value->isExecutable() && (value->getType() == ePDFName || value->getType() == ePDFOperator);
            // An executable array needs no extra braces: it writes its own, and a procedure met in
            // the text is pushed, not run.
            writePostScriptText(output, runs ? "{ " : "");
            value->writePostScript(output);
            writePostScriptText(output, runs ? "} " : "");
            writePostScriptText(output, entryEnd);
        }
        writePostScriptText(output, isOpen ? "currentdict end " : ">> ");
    }
    // The same whatever the order of the entries.
    void updateHash(uint64_t& state) override {
        std::lock_guard lock(m_lock);
        // The views point into the key names, which the slots keep alive while the lock is held.
        // Holes are left out, so a dictionary hashes the same before and after an entry is added
        // and removed again.
        std::map<std::string_view, const CStoredObject*> sorted;
        for (const auto& slot : m_entries.slots())
            if (slot.key)
                sorted.emplace(slot.key->getValue(), &slot.value);
        hashBytes("Dict", 4, state);
        for (const auto& [key, value] : sorted) {
            hashBytes(key.data(), uint32_t(key.size()), state);
            value->getObject()->updateHash(state);
        }
        hashBytes("EndDict", 7, state);
    }

    // The number of slots, not of entries. It bounds the index methods below, whose callers must
    // expect holes.
    uint32_t getLength() const override {
        std::lock_guard lock(m_lock);
        return m_entries.size();
    }
    shared_ptr<IPDFName> getKeyAt(uint32_t index) const override {
        std::lock_guard lock(m_lock);
        const auto* slot = m_entries.at(index);
        return slot ? slot->key : nullptr;
    }
    // Null stands for a hole or an index past the end, while getEntry and getTypeAt throw for
    // both.
    shared_ptr<IPDFObject> getValueAt(uint32_t index) const override {
        std::lock_guard lock(m_lock);
        const auto* slot = m_entries.at(index);
        return slot ? slot->value.getObject() : nullptr;
    }
    ePDFObjectType getTypeAt(uint32_t index) const override { return getEntry(index).value.getType(); }
    CPDFEntries::Slot getEntry(uint32_t index) const override {
        std::lock_guard lock(m_lock);
        const auto* slot = m_entries.at(index);
        if (!slot)
            throwError(errIndex);
        return *slot;
    }
    // A missing key gives null. The search may build the index, which is why m_entries is mutable.
    shared_ptr<IPDFObject> get(const CEDLString& key) const override {
        std::lock_guard lock(m_lock);
        const auto* slot = m_entries.find(key);
        return slot ? slot->value.getObject() : nullptr;
    }
    void put(const CEDLString& key, const shared_ptr<IPDFObject>& value) override {
        put(IPDFName::create(m_factory, key), value);
    }
    void put(const shared_ptr<IPDFName>& key, const shared_ptr<IPDFObject>& value) override {
        store(key, CStoredObject(value));
    }
    // putInt and putReal build the stored value straight from the number, without an IPDFObject as
    // a detour.
    void putInt(const shared_ptr<IPDFName>& key, int32_t value) override { store(key, CStoredObject(value)); }
    void putReal(const shared_ptr<IPDFName>& key, double value) override { store(key, CStoredObject(value)); }
    void remove(const CEDLString& key) override {
        CPDFEntries::Slot removed; // dies after the lock is left
        std::lock_guard lock(m_lock);
        removed = m_entries.remove(key);
    }
    void copyEntry(const shared_ptr<IPDFDictionary>& other, uint32_t index) override {
        const auto* source = dynamic_cast<const IPDFEntrySource*>(other.get());
        if (!source || source == this)
            throwError(errBadArguments);
        // Only the source is locked here, and store() locks this object afterwards. The two locks
        // are never held together, so dictionaries copying from each other can't block each other.
        CPDFEntries::Slot entry = source->getEntry(index);
        store(entry.key, std::move(entry.value));
    }
    bool containsObject(const shared_ptr<IPDFObject>& object) const override {
        checkContainer(object);
        std::lock_guard lock(m_lock);
        return anyValue([&](const CStoredObject& value) { return value.contains(object); });
    }

protected:
    IEDLClassFactory* const m_factory;

private:
    // Lets the copy constructor fill m_entries in its initializer list while the lock of the
    // object it copies is held.
    CPDFEntries copyEntries() const {
        std::lock_guard lock(m_lock);
        return m_entries;
    }
    // Every way to add an entry or replace its value ends here. The value is complete before the
    // lock is taken, so a null object has already thrown and left the entries alone.
    void store(const shared_ptr<IPDFName>& key, CStoredObject value) {
        if (!key)
            throwError(errBadArguments);
        std::lock_guard lock(m_lock);
        std::swap(m_entries.findOrAdd(key).value, value); // the old one dies after the lock is left
    }
    template<class F> bool anyValue(F matches) const {
        const auto& slots = m_entries.slots();
        return std::any_of(slots.begin(), slots.end(), [&](auto& slot) { return slot.key && matches(slot.value); });
    }

    mutable CEDLSmallLock m_lock; // taken before those of the containers in this one; guards the entries
    mutable CPDFEntries m_entries;
};

class CPDFDictionary : public CPDFDictionaryCommon<IPDFDictionary> {
public:
    using CPDFDictionaryCommon::CPDFDictionaryCommon;
    // Containers among the values are the same objects in both dictionaries, so a change in one
    // shows in the other; deepCopy separates them.
    shared_ptr<IPDFObject> clone() override { return new CRCObjectSingle<CPDFDictionary>(*this, false); }
    shared_ptr<IPDFObject> deepCopy() override { return new CRCObjectSingle<CPDFDictionary>(*this, true); }
};

class CPDFStream : public CPDFDictionaryCommon<IPDFStream> {
public:
    // The data may be null. The entries then work as usual, but copying the stream, hashing it or
    // asking for its input stream throws.
    CPDFStream(IEDLClassFactory* factory, const shared_ptr<IInputStream>& data, uint32_t capacity)
        : CPDFDictionaryCommon(factory, capacity), m_data(std::make_shared<CData>(data)) {}
    // Even a deep copy shares the data and its hash, for nothing writes to the data through this
    // class.
    CPDFStream(const CPDFStream& other, bool deep) : CPDFDictionaryCommon(other, deep), m_data(other.m_data) {
        if (!m_data->stream)
            throwError(errInvalidPDFObject, "IPDFStream has missing stream");
    }

    ePDFObjectType getType() const override { return ePDFStream; }
    shared_ptr<IPDFObject> clone() override { return new CRCObjectSingle<CPDFStream>(*this, false); }
    shared_ptr<IPDFObject> deepCopy() override { return new CRCObjectSingle<CPDFStream>(*this, true); }
    void writePostScript(const shared_ptr<IOutputStream>&) override { throwError(errUnsupported); }
    void updateHash(uint64_t& state) override {
        hashBytes("Stream", 6, state);
        CPDFDictionaryCommon::updateHash(state);
        // The data is read for its hash once for all copies of the stream. Threads that get here
        // together may each compute it, and they store the same result. Should the hash really be
        // 0, it is computed anew each time.
        uint64_t data = m_data->hash;
        if (!data && !getInputStream()->hash(data))
            throwError(errIO);
        m_data->hash = data;
        hashValue(data, state);
    }

    shared_ptr<IRAInputStream> getRAInputStream() override {
        return IInputStream::createRandomAccess(m_factory, getInputStream());
    }
    // Each call makes a new clone, so the caller can read it without disturbing m_data->stream, on
    // which the other copies rely. A clone that fails or isn't an input stream throws.
    shared_ptr<IInputStream> getInputStream() override {
        if (!m_data->stream)
            throwError(errInvalidPDFObject, "Stream missing from IPDFStream object");
        shared_ptr<IEDLObject> copy;
        shared_ptr<IInputStream> stream;
        if (m_data->stream->clone(copy, m_factory))
            stream = dynamicCast<IInputStream>(copy);
        if (!stream)
            throwError(errUndefined);
        return stream;
    }

private:
    struct CData {
        explicit CData(const shared_ptr<IInputStream>& source) : stream(source) {}
        const shared_ptr<IInputStream> stream; // It is never read itself, so that copies can share it.
        std::atomic<uint64_t> hash = 0;        // It is 0 until somebody has asked for it.
    };
    const std::shared_ptr<CData> m_data;
};

} // namespace

shared_ptr<IPDFDictionary> IPDFDictionary::create(IEDLClassFactory* factory, uint32_t capacity) {
    if (!factory)
        throwError(errBadArguments);
    return new CRCObjectSingle<CPDFDictionary>(factory, capacity);
}
shared_ptr<IPDFStream> IPDFStream::create(IEDLClassFactory* factory, const shared_ptr<IInputStream>& data,
                                          uint32_t capacity) {
    if (!factory)
        throwError(errBadArguments);
    return new CRCObjectSingle<CPDFStream>(factory, data, capacity);
}

shared_ptr<IPDFObject> IPDFDictionary::get(const shared_ptr<IPDFName>& key) const {
    if (!key)
        throwError(errBadArguments);
    return get(key->getValue());
}

void IPDFDictionary::remove(const shared_ptr<IPDFName>& key) {
    if (!key)
        throwError(errBadArguments);
    remove(key->getValue());
}

// The number of slots is taken once, so slots added later aren't visited. Removing the current
// entry during a loop is fine, because the others keep their places.
IPDFDictionary::CIterator::CIterator(IPDFDictionary& dictionary, uint32_t index)
    : m_dictionary(&dictionary), m_index(index), m_count(dictionary.getLength()) {
    skipHoles();
}

shared_ptr<IPDFName> IPDFDictionary::CIterator::getKey() const { return m_dictionary->getKeyAt(getIndex()); }
shared_ptr<IPDFObject> IPDFDictionary::CIterator::operator*() const { return m_dictionary->getValueAt(getIndex()); }

// With slots hole, A, hole, B the iterator starts at 1, goes to 3 and then to 4, the end. Another
// step throws, as getIndex checks the position first.
IPDFDictionary::CIterator& IPDFDictionary::CIterator::operator++() {
    m_index = getIndex() + 1;
    skipHoles();
    return *this;
}

uint32_t IPDFDictionary::CIterator::getIndex() const {
    if (m_index >= m_count)
        throwError(errIndex);
    return m_index;
}

void IPDFDictionary::CIterator::skipHoles() {
    while (m_index < m_count && !m_dictionary->getKeyAt(m_index))
        ++m_index;
}

} // namespace DrunVexa
