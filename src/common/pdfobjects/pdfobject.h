// These are PDF's values, as the document layer and the page model hold them.
#pragma once

#include "controller/edlobject.h"
#include "controller/text/edlstring.h"
#include "controller/values/edlvector.h"

#include <compare>

namespace DIZ {
class IInputStream;
class IOutputStream;
class IRAInputStream;
} // namespace DIZ

namespace DrunVexa {

using DIZ::CEDLString;
using DIZ::shared_ptr;

enum ePDFObjectType : int32_t {
    ePDFInteger = 0,
    ePDFBoolean,
    ePDFReal,
    ePDFString,
    ePDFName,
    ePDFArray,
    ePDFDictionary,
    ePDFNull,
    ePDFReference,
    ePDFFarReference,
    ePDFStream,
    ePDFOperator,
};

// Objects with equal content have equal hashes. The order of a dictionary's entries doesn't count.
class IHashable {
public:
    virtual ~IHashable() = default;
    virtual void updateHash(uint64_t& state) = 0;
    uint64_t hash() {
        uint64_t state = 0;
        updateHash(state);
        return state;
    }
};

// Arrays, dictionaries and streams are containers, and each has a lock. All other values never change, so any thread
// may use them. A container must not hold itself, directly or through others.
class IPDFObject : public DIZ::IRCObject, public IHashable {
public:
    // Makes an integer when the value is a whole number that fits 32 bits, and a real otherwise.
    static shared_ptr<IPDFObject> createNumber(double value);

    virtual ePDFObjectType getType() const = 0;
    // The clone of a container shares its values, while a deep copy also copies the containers inside it. Every other
    // value returns itself.
    virtual shared_ptr<IPDFObject> clone() = 0;
    virtual shared_ptr<IPDFObject> deepCopy() = 0;
    virtual bool isExecutable() const { return false; }
    virtual bool hasReferences() const { return false; }
    // Writes PostScript that makes the same value. References and streams throw errUnsupported.
    virtual void writePostScript(const shared_ptr<DIZ::IOutputStream>& output) = 0;
    // These return false when the value is of another kind or doesn't fit the type.
    virtual bool getInt(int32_t& /*value*/) const { return false; }
    virtual bool getFloat(float& /*value*/) const { return false; }
    virtual bool getDouble(double& /*value*/) const { return false; }
    virtual bool getString(CEDLString& /*value*/) const { return false; }
};

// This is an indirect reference. While all its bits are set, the object has no number yet.
struct CPDFReference {
    uint32_t objectNumber = 0xffffffff;
    uint32_t generation = 0xffffffff;
    auto operator<=>(const CPDFReference&) const = default;
};

// A far reference names an object without saying which store it is in. Stores made from one source share the sourceId.
// The allocatorId tells who chose the number, the source or one of the stores, so that two stores that both add an
// object don't confuse them.
struct CPDFFarReference {
    int64_t sourceId = 0;
    int64_t allocatorId = 0;
    CPDFReference reference;
    auto operator<=>(const CPDFFarReference&) const = default;
};

class IPDFInteger : public IPDFObject {
public:
    static shared_ptr<IPDFInteger> create(int32_t value);
    virtual int32_t getValue() const = 0;
};

class IPDFBoolean : public IPDFObject {
public:
    static shared_ptr<IPDFBoolean> create(bool value);
    virtual bool getValue() const = 0;
};

class IPDFReal : public IPDFObject {
public:
    static shared_ptr<IPDFReal> create(double value);
    virtual double getValue() const = 0;
};

class IPDFNull : public IPDFObject {
public:
    static shared_ptr<IPDFNull> create();
};

class IPDFReference : public IPDFObject {
public:
    static shared_ptr<IPDFReference> create(const CPDFReference& reference);
    virtual const CPDFReference& getValue() const = 0;
};

class IPDFFarReference : public IPDFObject {
public:
    static shared_ptr<IPDFFarReference> create(const CPDFFarReference& reference);
    virtual const CPDFFarReference& getValue() const = 0;
};

// This is an operator of PostScript calculator (type 4) functions.
class IPDFOperator : public IPDFObject {
public:
    static shared_ptr<IPDFOperator> create(const CEDLString& name);
    static shared_ptr<IPDFOperator> create(int32_t code);
    virtual CEDLString getName() const = 0;
    virtual int32_t getCode() const = 0;
};

// With utf8Permitted, as in PDF 2.0, bytes that start with the byte order mark of UTF-8 are read as UTF-8.
class IPDFString : public IPDFObject {
public:
    static shared_ptr<IPDFString> create(CEDLString bytes, bool executable = false, bool utf8Permitted = false);
    // Encodes UTF-8 text as a PDF text string.
    static shared_ptr<IPDFString> createTextString(const CEDLString& text, bool executable = false,
                                                   bool utf8Permitted = false);
    static shared_ptr<IPDFString> createFromStream(const shared_ptr<DIZ::IInputStream>& stream, bool executable,
                                                   bool utf8Permitted, uint64_t skipCount);
    virtual bool isUTF8() const = 0;
    virtual const CEDLString& getValue() const = 0;
    virtual CEDLString getTextString() const = 0; // It decodes the bytes into UTF-8, and repairs what is damaged.
};

// A name's bytes don't include the slash.
class IPDFName : public IPDFObject {
public:
    // When the factory is an ICachedNameProvider, the name may be shared with others.
    static shared_ptr<IPDFName> create(DIZ::IEDLClassFactory* factory, const CEDLString& bytes);
    static shared_ptr<IPDFName> createUncached(const CEDLString& bytes, bool executable = false);
    virtual bool isUTF8() const = 0;
    virtual const CEDLString& getValue() const = 0;
};

// The SDK's root object provides shared names, because documents repeat the same names a million times.
class ICachedNameProvider {
public:
    virtual ~ICachedNameProvider() = default;
    virtual shared_ptr<IPDFName> getCachedName(const CEDLString& bytes) = 0;
};

// These are the edges of a PDF rectangle, in points with y upwards.
struct PDFBox {
    double left = 0, bottom = 0, top = 0, right = 0;
    bool operator==(const PDFBox&) const = default;
};

class IPDFArray : public IPDFObject {
public:
    static shared_ptr<IPDFArray> create(uint32_t count, bool executable = false);
    static shared_ptr<IPDFArray> create(const DIZ::CEDLVector<shared_ptr<IPDFObject>>& objects,
                                        bool executable = false);

    using IPDFObject::getType;
    virtual uint32_t getLength() const = 0;
    virtual shared_ptr<IPDFObject> get(uint32_t index) const = 0;
    virtual ePDFObjectType getType(uint32_t index) const = 0;
    // Setting an index beyond the end grows the array with nulls.
    virtual void set(uint32_t index, const shared_ptr<IPDFObject>& object) = 0;
    virtual void insert(uint32_t index, const shared_ptr<IPDFObject>& object) = 0;
    virtual void remove(uint32_t index) = 0;
    virtual void append(const shared_ptr<IPDFObject>& object) = 0;
    virtual void copyElement(uint32_t index, const shared_ptr<IPDFArray>& other, uint32_t otherIndex) = 0;
    // Returns false for an empty array, and for one that holds anything but numbers.
    virtual bool getNumbers(DIZ::CEDLVector<double>& numbers) const = 0;
    // Returns false unless the array is four numbers.
    bool getRect(PDFBox& box) const;
    virtual int32_t getInteger(uint32_t index) const = 0;
    // Looks for this very container at any depth, without following references.
    virtual bool containsObject(const shared_ptr<IPDFObject>& object) const = 0;
};

// The entries lie in numbered slots. A removed entry leaves a hole, whose key is null, and the next new key fills it.
class IPDFDictionary : public IPDFObject {
public:
    static shared_ptr<IPDFDictionary> create(DIZ::IEDLClassFactory* factory, uint32_t capacity = 0);

    virtual uint32_t getLength() const = 0; // It counts the slots, holes included.
    virtual shared_ptr<IPDFName> getKeyAt(uint32_t index) const = 0;
    virtual shared_ptr<IPDFObject> getValueAt(uint32_t index) const = 0;
    virtual ePDFObjectType getTypeAt(uint32_t index) const = 0;
    virtual shared_ptr<IPDFObject> get(const CEDLString& key) const = 0; // It returns null for an absent key.
    virtual void put(const CEDLString& key, const shared_ptr<IPDFObject>& value) = 0;
    virtual void put(const shared_ptr<IPDFName>& key, const shared_ptr<IPDFObject>& value) = 0;
    virtual void remove(const CEDLString& key) = 0;
    virtual void copyEntry(const shared_ptr<IPDFDictionary>& other, uint32_t index) = 0;
    virtual void putInt(const shared_ptr<IPDFName>& key, int32_t value) = 0;
    virtual void putReal(const shared_ptr<IPDFName>& key, double value) = 0;
    virtual bool containsObject(const shared_ptr<IPDFObject>& object) const = 0;

    shared_ptr<IPDFObject> get(const shared_ptr<IPDFName>& key) const;
    void remove(const shared_ptr<IPDFName>& key);

    // An iterator visits the entries in the order of their slots, and passes over holes. At the end, reading or
    // advancing it throws errIndex.
    class CIterator {
    public:
        CIterator(IPDFDictionary& dictionary, uint32_t index);
        shared_ptr<IPDFName> getKey() const;
        shared_ptr<IPDFObject> operator*() const;
        CIterator& operator++();
        bool operator==(const CIterator& other) const = default;

    private:
        uint32_t getIndex() const;
        void skipHoles();

        shared_ptr<IPDFDictionary> m_dictionary;
        uint32_t m_index, m_count;
    };
    CIterator begin() { return {*this, 0}; }
    CIterator end() { return {*this, getLength()}; }
};

// A stream is a dictionary with data. It neither decodes nor encodes them.
class IPDFStream : public IPDFDictionary {
public:
    static shared_ptr<IPDFStream> create(DIZ::IEDLClassFactory* factory, const shared_ptr<DIZ::IInputStream>& data,
                                         uint32_t capacity = 0);
    // Each call returns a new reader with a position of its own.
    virtual shared_ptr<DIZ::IRAInputStream> getRAInputStream() = 0;
    virtual shared_ptr<DIZ::IInputStream> getInputStream() = 0;
};

} // namespace DrunVexa
