// PDF values as the document layer and the page model hold them.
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

// Objects of the document layer that always have a hash.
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

// Single values never change; containers have a lock.
class IPDFObject : public DIZ::IRCObject, public IHashable {
public:
    // An integer where the number is one.
    static shared_ptr<IPDFObject> createNumber(double value);

    virtual ePDFObjectType getType() const = 0;
    // A container's copy shares its values; a deep one only those that hold nothing. Single values give themselves.
    virtual shared_ptr<IPDFObject> clone() = 0;
    virtual shared_ptr<IPDFObject> deepCopy() = 0;
    virtual bool isExecutable() const { return false; }
    virtual bool hasReferences() const { return false; }
    virtual void writePostScript(const shared_ptr<DIZ::IOutputStream>& output) = 0;
    // False, with the output unchanged, for what can't be read so.
    virtual bool getInt(int32_t& /*value*/) const { return false; }
    virtual bool getFloat(float& /*value*/) const { return false; }
    virtual bool getDouble(double& /*value*/) const { return false; }
    virtual bool getString(CEDLString& /*value*/) const { return false; }
};

// All bits set: no number yet.
struct CPDFReference {
    uint32_t objectNumber = 0xffffffff;
    uint32_t generation = 0xffffffff;
    auto operator<=>(const CPDFReference&) const = default;
};

// An object of a family of stores.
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

// An operator of calculator functions.
class IPDFOperator : public IPDFObject {
public:
    static shared_ptr<IPDFOperator> create(const CEDLString& name);
    static shared_ptr<IPDFOperator> create(int32_t code);
    virtual CEDLString getName() const = 0;
    virtual int32_t getCode() const = 0;
};

class IPDFString : public IPDFObject {
public:
    static shared_ptr<IPDFString> create(const CEDLString& bytes, bool executable = false, bool utf8Permitted = false);
    // Encodes UTF-8 text as a PDF text string.
    static shared_ptr<IPDFString> createTextString(const CEDLString& text, bool executable = false,
                                                   bool utf8Permitted = false);
    static shared_ptr<IPDFString> createFromStream(const shared_ptr<DIZ::IInputStream>& stream, bool executable,
                                                   bool utf8Permitted, uint64_t skipCount);
    virtual bool isUTF8() const = 0;
    virtual const CEDLString& getValue() const = 0;
    virtual CEDLString getTextString() const = 0; // in UTF-8
};

// Without the slash.
class IPDFName : public IPDFObject {
public:
    // A factory that provides cached names gives one that may be shared.
    static shared_ptr<IPDFName> create(DIZ::IEDLClassFactory* factory, const CEDLString& bytes);
    static shared_ptr<IPDFName> createUncached(const CEDLString& bytes, bool executable = false);
    virtual bool isUTF8() const = 0;
    virtual const CEDLString& getValue() const = 0;
};

// The SDK's root object is one: documents repeat the same names a million times.
class ICachedNameProvider {
public:
    virtual ~ICachedNameProvider() = default;
    virtual shared_ptr<IPDFName> getCachedName(const CEDLString& bytes) = 0;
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
    virtual void set(uint32_t index, const shared_ptr<IPDFObject>& object) = 0; // grows the array
    virtual void insert(uint32_t index, const shared_ptr<IPDFObject>& object) = 0;
    virtual void remove(uint32_t index) = 0;
    virtual void append(const shared_ptr<IPDFObject>& object) = 0;
    virtual void copyElement(uint32_t index, const shared_ptr<IPDFArray>& other, uint32_t otherIndex) = 0;
    virtual bool getNumbers(DIZ::CEDLVector<double>& numbers) const = 0;
    virtual int32_t getInteger(uint32_t index) const = 0;
    virtual bool containsObject(const shared_ptr<IPDFObject>& object) const = 0;
};

// Removed entries leave holes: null keys among the slots.
class IPDFDictionary : public IPDFObject {
public:
    static shared_ptr<IPDFDictionary> create(DIZ::IEDLClassFactory* factory, uint32_t capacity = 0);

    virtual uint32_t getLength() const = 0; // slots
    virtual shared_ptr<IPDFName> getKeyAt(uint32_t index) const = 0;
    virtual shared_ptr<IPDFObject> getValueAt(uint32_t index) const = 0;
    virtual ePDFObjectType getTypeAt(uint32_t index) const = 0;
    virtual shared_ptr<IPDFObject> get(const CEDLString& key) const = 0; // null when absent
    virtual void put(const CEDLString& key, const shared_ptr<IPDFObject>& value) = 0;
    virtual void put(const shared_ptr<IPDFName>& key, const shared_ptr<IPDFObject>& value) = 0;
    virtual void remove(const CEDLString& key) = 0;
    virtual void copyEntry(const shared_ptr<IPDFDictionary>& other, uint32_t index) = 0;
    virtual void putInt(const shared_ptr<IPDFName>& key, int32_t value) = 0;
    virtual void putReal(const shared_ptr<IPDFName>& key, double value) = 0;
    virtual bool containsObject(const shared_ptr<IPDFObject>& object) const = 0;
};

class IPDFStream : public IPDFDictionary {
public:
    static shared_ptr<IPDFStream> create(DIZ::IEDLClassFactory* factory, const shared_ptr<DIZ::IInputStream>& data,
                                         uint32_t capacity = 0);
    // Readers of their own.
    virtual shared_ptr<DIZ::IRAInputStream> getRAInputStream() = 0;
    virtual shared_ptr<DIZ::IInputStream> getInputStream() = 0;
};

} // namespace DrunVexa
