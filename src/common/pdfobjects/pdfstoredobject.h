// How arrays and dictionaries keep their values: a word each, in which small values need no object of their own.
// For this folder's sources.
#pragma once

#include "common/pdfobjects/pdfobject.h"

namespace DrunVexa {

// 0 is a null, a word with the top bit set a value with its type, any other a counted pointer.
class CStoredObject {
public:
    CStoredObject() = default;
    explicit CStoredObject(const shared_ptr<IPDFObject>& object); // null throws errBadArguments
    explicit CStoredObject(int32_t value) : m_word(inlined(ePDFInteger, uint32_t(value))) {}
    explicit CStoredObject(double value);
    CStoredObject(const CStoredObject& other) : m_word(other.m_word) {
        if (const IPDFObject* object = pointer())
            object->addRef();
    }
    CStoredObject(CStoredObject&& other) noexcept : m_word(std::exchange(other.m_word, 0)) {}
    CStoredObject& operator=(CStoredObject other) noexcept {
        std::swap(m_word, other.m_word);
        return *this;
    }
    ~CStoredObject() {
        if (const IPDFObject* object = pointer())
            object->release();
    }

    ePDFObjectType getType() const;
    // Small values and nulls come as new objects.
    shared_ptr<IPDFObject> getObject() const;
    // Null for what has no object.
    IPDFObject* pointer() const {
        return m_word & inlineBit ? nullptr : reinterpret_cast<IPDFObject*>(uintptr_t(m_word));
    }
    bool isInteger() const { return m_word >> typeShift == (inlineBit >> typeShift | ePDFInteger); }
    int32_t getInteger() const { return int32_t(m_word); }
    bool hasReferences() const;
    // The container itself, or one that it holds.
    bool contains(const shared_ptr<IPDFObject>& container) const;
    CStoredObject deepCopy() const;

private:
    static constexpr uint64_t inlineBit = uint64_t(1) << 63;
    static constexpr int typeShift = 59; // four bits; the payload lies below
    static constexpr uint64_t payloadMask = (uint64_t(1) << typeShift) - 1;
    static constexpr uint64_t inlined(ePDFObjectType type, uint64_t payload) {
        return inlineBit | uint64_t(type) << typeShift | payload;
    }
    void keep(IPDFObject* object) {
        object->addRef();
        m_word = reinterpret_cast<uintptr_t>(object);
    }

    uint64_t m_word = 0;
};

// Text for the PostScript engine. What can't be written throws errIO.
void writePostScriptText(const shared_ptr<DIZ::IOutputStream>& output, std::string_view text);

// For containsObject: throws errBadArguments for what is no container.
void checkContainer(const shared_ptr<IPDFObject>& object);

} // namespace DrunVexa
