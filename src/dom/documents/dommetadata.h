// Values that documents and nodes carry besides their content: metadata, foreign XML attributes, namespaces.
#pragma once

#include "dom/domcollection.h"

namespace DIZ {

class IEDLTime;

// Named values in five categories. It has no lock: the thread that builds the document fills it, and then it is only
// read.
class IDOMMetadata : public IEDLObject {
public:
    enum eCategory : uint32_t {
        eCoreProperties = 0, // The keys are lower-case names such as "title".
        ePDFInformation = 1, // The keys are names such as "Title".
        eViewerPreferences = 2,
        ePageView = 3,   // The keys are "PageLayout" and "PageMode".
        ePDFVersion = 4, // The keys are "Version" and "ExtensionLevel".
        eCategoryCount = 5,
    };
    // All three return false for a category that doesn't exist, and getValue also for an absent key.
    virtual bool getValue(eCategory category, const CEDLString& key, PValue& value) const = 0;
    virtual bool setValue(eCategory category, const CEDLString& key, const PValue& value) = 0;
    virtual bool removeValue(eCategory category, const CEDLString& key) = 0;
    // Returns null if the category never had a value.
    virtual shared_ptr<IInputEnumRC<CEDLString>> getKeyEnumerator(eCategory category) const = 0;
};

// Returns the key in ePDFInformation that means the same as a core property, or null if there is none.
const char* getInformationKeyOf(std::string_view coreProperty);
// Returns the value of an entry in ePDFInformation as one text. An XMP packet gives lists: all the authors count, but
// only the first of a title's or a subject's translations. The text is empty for what is neither text nor a list.
CEDLWString getInformationText(std::string_view key, const PValue& value);
// Returns null for a value that is no date. Dates come as either kind of object.
shared_ptr<IEDLTime> getDateOf(const PValue& value);

// An XML attribute of a foreign namespace. The XPS input keeps it so that the XPS output can write it back.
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

// A node holds its foreign attributes in this container, as its property "ExtAttributes".
class IDOMExtAttrContainer : public IEDLObject {
public:
    virtual shared_ptr<IInputEnumRC<shared_ptr<IDOMExtAttr>>> createEnumerator() = 0;
    virtual uint32_t getCount() const = 0;
    virtual void clear() = 0;
    virtual bool append(const shared_ptr<IDOMExtAttr>& attribute) = 0;
    // Removes the first attribute that has the same namespace and name, whatever its value.
    virtual bool remove(const shared_ptr<IDOMExtAttr>& attribute) = 0;
};

// A node relation holds two strings and a number for the SDK's callers. The SDK doesn't interpret them.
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

// An XML namespace with its prefix, as job tickets use it.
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
