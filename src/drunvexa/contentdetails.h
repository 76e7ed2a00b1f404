// What the document layer attaches to groups and forms: layers, marks and places in the structure tree.
#pragma once

#include "drunvexa/pdfobject.h"

namespace DrunVexa {

class IOptionalContent;

class IOptionalContentGroupReference : public DIZ::IRCObject {
public:
    virtual bool equals(const shared_ptr<IOptionalContentGroupReference>& other) const = 0;
};

// Which layers a piece of content belongs to.
class IOptionalContentDetails : public DIZ::IRCObject, public IHashable {
public:
    virtual shared_ptr<IOptionalContentDetails> clone() = 0;
    // Event: 0 none, 1 view, 2 print, 3 export. Null content: as it was when these details were made.
    virtual bool isVisible(int32_t event, const shared_ptr<IOptionalContent>& content) const = 0;
    virtual void addGroup(const shared_ptr<IOptionalContentGroupReference>& group) = 0;
    virtual DIZ::CEDLVector<shared_ptr<IOptionalContentGroupReference>> getGroups() const = 0;
};

// Never changes.
class IMarkedContentDetails : public DIZ::IRCObject {
public:
    virtual CEDLString getTag() const = 0;
    virtual shared_ptr<IPDFObject> getProperties() const = 0; // or null
    virtual bool isPoint() const = 0;
};

class IStructureElementReference : public DIZ::IRCObject {
public:
    virtual bool equals(const shared_ptr<IStructureElementReference>& other) const = 0;
    virtual void hash(uint64_t& state) const = 0;
};

} // namespace DrunVexa
