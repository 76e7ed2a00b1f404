// Values that documents and nodes carry besides their content: metadata, foreign XML attributes, namespaces.
#pragma once

#include "dom/domcollection.h"

namespace DIZ {

// No locks here: filled by the thread that builds the document, then read.
class IDOMMetadata : public IEDLObject {
public:
    enum eCategory : uint32_t {
        eCoreProperties = 0, // lower-case names such as "title"
        ePDFInformation = 1, // names such as "Title"
        eViewerPreferences = 2,
        ePageView = 3,   // "PageLayout", "PageMode"
        ePDFVersion = 4, // "Version", "ExtensionLevel"
        eCategoryCount = 5,
    };
    // False for an absent key and, here and below, for a category that doesn't exist.
    virtual bool getValue(uint32_t category, const CEDLString& key, PValue& value) const = 0;
    virtual bool setValue(uint32_t category, const CEDLString& key, const PValue& value) = 0;
    virtual bool removeValue(uint32_t category, const CEDLString& key) = 0;
    virtual shared_ptr<IInputEnumRC<CEDLString>> getKeyEnumerator(uint32_t category) const = 0; // null when empty
};

// An XML attribute of a namespace that isn't ours, kept to be written back.
class IDOMExtAttr : public IEDLObject {
public:
    struct Data : CClassParams {
        CEDLString namespaceURI;
        CEDLString name;
        CEDLString value;
    };
    virtual CEDLString getNamespaceURI() const = 0;
    virtual CEDLString getName() const = 0;
    virtual CEDLString getAttributeValue() const = 0;
};

// A node holds it as its property "ExtAttributes".
class IDOMExtAttrContainer : public IEDLObject {
public:
    virtual shared_ptr<IInputEnumRC<shared_ptr<IDOMExtAttr>>> createEnumerator() = 0;
    virtual uint32_t getCount() const = 0;
    virtual void clear() = 0;
    virtual bool append(const shared_ptr<IDOMExtAttr>& attribute) = 0;
    // The first with the same namespace and name; the value doesn't count.
    virtual bool remove(const shared_ptr<IDOMExtAttr>& attribute) = 0;
};

class IDOMNodeRel : public IEDLObject {
public:
    struct Data : CClassParams {
        CEDLString firstString;
        CEDLString secondString;
        uint64_t number = 0;
    };
    virtual CEDLString getFirstString() const = 0;
    virtual CEDLString getSecondString() const = 0;
    virtual uint64_t getNumber() const = 0;
    virtual void set(const CEDLString& firstString, const CEDLString& secondString, uint64_t number) = 0;
};

class IDOMNodeRelContainer : public IEDLObject {
public:
    virtual shared_ptr<IInputEnumRC<shared_ptr<IDOMNodeRel>>> createEnumerator() = 0;
    virtual uint32_t getCount() const = 0;
    virtual void clear() = 0;
    virtual bool append(const shared_ptr<IDOMNodeRel>& relation) = 0;
};

class IEDLNamespace : public IEDLObject {
public:
    struct Data : CClassParams {
        CEDLString prefix;
        CEDLString uri;
    };
    virtual CEDLString getPrefix() const = 0;
    virtual void setPrefix(const CEDLString& prefix) = 0;
    virtual CEDLString getURI() const = 0;
    virtual void setURI(const CEDLString& uri) = 0;
};

} // namespace DIZ
