// Arrays and dictionaries keep each value in one word, so that small values need no object of their own. This header is
// private to the folder.
#pragma once

#include "common/pdfobjects/pdfobject.h"

namespace DrunVexa {

// The word 0 is PDF's null. A word whose top bit is clear is a counted pointer. Any other word holds the value itself:
//
//     bit 63: 1 | bits 59 to 62: ePDFObjectType | bits 0 to 58: payload
//
// Integers, booleans and operators always fit. A real fits when the five lowest bits of its double are 0, and a
// reference when its generation is below 2^27.
class CStoredObject {
public:
    CStoredObject() = default;
    explicit CStoredObject(const shared_ptr<IPDFObject>& object); // A null pointer throws errBadArguments.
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
    // A value that is held in the word is returned as a new object.
    shared_ptr<IPDFObject> getObject() const;
    // Returns null when the word holds the value itself.
    IPDFObject* pointer() const {
        return m_word & inlineBit ? nullptr : reinterpret_cast<IPDFObject*>(uintptr_t(m_word));
    }
    bool isInteger() const { return m_word >> typeShift == (inlineBit >> typeShift | ePDFInteger); }
    int32_t getInteger() const { return int32_t(m_word); }
    bool hasReferences() const;
    // Tells whether the value is this very container, or holds it at any depth.
    bool contains(const shared_ptr<IPDFObject>& container) const;
    CStoredObject deepCopy() const;

private:
    static constexpr uint64_t inlineBit = uint64_t(1) << 63;
    static constexpr int typeShift = 59; // The type has four bits, and the payload lies below them.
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

// Writes text for the PostScript engine. A failure throws errIO.
void writePostScriptText(const shared_ptr<DIZ::IOutputStream>& output, std::string_view text);

// Throws errBadArguments unless the object is an array, a dictionary or a stream.
void checkContainer(const shared_ptr<IPDFObject>& object);

} // namespace DrunVexa
