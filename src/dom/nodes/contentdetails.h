// What the document layer attaches to groups and forms: layers, marks and places in the structure tree.
#pragma once

#include "common/pdfobjects/pdfobject.h"

#include <vector>

namespace DrunVexa {

class IOptionalContent;

// What a document is shown for. A layer may be on for one and off for another.
enum eOptionalContentEvent : int32_t {
    eOptionalContentNone = 0, // as the configuration has it, whatever the use
    eOptionalContentView,
    eOptionalContentPrint,
    eOptionalContentExport,
};

// Without a say: the layers in question don't take part.
enum eUsageState : int32_t { eUsageOn = 0, eUsageOff, eUsageUndecided };

// Which of its layers must be how for content to be seen.
enum eMembershipPolicy : int32_t { eMembershipAllOn = 0, eMembershipAnyOn, eMembershipAnyOff, eMembershipAllOff };

// Folds the identity of a layer or of a structure element into a hash.
void hashObjectIdentity(const CPDFFarReference& identity, uint64_t& state);

// Names a layer, in whatever document it is. Never changes.
class IOptionalContentGroupReference : public DIZ::IRCObject, public IHashable {
public:
    static shared_ptr<IOptionalContentGroupReference> create(const CPDFFarReference& identity);
    virtual const CPDFFarReference& getIdentity() const = 0;
    bool equals(const shared_ptr<IOptionalContentGroupReference>& other) const {
        return other && other->getIdentity() == getIdentity();
    }
};

// And, or, not over layers. Never changes.
class IOptionalContentVisibilityExpression : public DIZ::IRCObject, public IHashable {
public:
    enum eType : int32_t { eGroup = 0, eNot, eAnd, eOr };
    using Operands = std::vector<shared_ptr<IOptionalContentVisibilityExpression>>;

    static shared_ptr<IOptionalContentVisibilityExpression>
    create(const shared_ptr<IOptionalContentGroupReference>& group);
    static shared_ptr<IOptionalContentVisibilityExpression> create(eType type, const Operands& operands);

    virtual shared_ptr<IOptionalContentVisibilityExpression> clone() const = 0;
    virtual eType getType() const = 0;
    virtual shared_ptr<IOptionalContentGroupReference> getGroup() const = 0; // of eGroup only
    virtual const Operands& getOperands() const = 0;                         // of the others
    virtual eUsageState evaluate(IOptionalContent& content, int32_t event) const = 0;
};

// Which layers a piece of content belongs to. The expression, where there is one, decides alone.
class IOptionalContentDetails : public DIZ::IRCObject, public IHashable {
public:
    using Groups = DIZ::CEDLVector<shared_ptr<IOptionalContentGroupReference>>;

    // Content: from which isVisible answers when it is given none. Null: all is visible then.
    static shared_ptr<IOptionalContentDetails>
    create(const Groups& groups, int32_t policy = eMembershipAnyOn,
           const shared_ptr<IOptionalContentVisibilityExpression>& expression = nullptr,
           IOptionalContent* content = nullptr);

    virtual shared_ptr<IOptionalContentDetails> clone() = 0;
    // Event: see eOptionalContentEvent. Null content: as it was when these details were made.
    virtual bool isVisible(int32_t event, const shared_ptr<IOptionalContent>& content) const = 0;
    virtual void addGroup(const shared_ptr<IOptionalContentGroupReference>& group) = 0; // once
    virtual void removeGroup(const shared_ptr<IOptionalContentGroupReference>& group) = 0;
    virtual Groups getGroups() const = 0;
    virtual int32_t getPolicy() const = 0;
    virtual void setPolicy(int32_t policy) = 0;
    virtual shared_ptr<IOptionalContentVisibilityExpression> getVisibilityExpression() const = 0; // or null
    virtual void setVisibilityExpression(const shared_ptr<IOptionalContentVisibilityExpression>& expression) = 0;
};

// Names an element of a structure tree, in whatever copy of the tree. Never changes.
class IStructureElementReference : public DIZ::IRCObject {
public:
    static shared_ptr<IStructureElementReference> create(const CPDFFarReference& identity);
    virtual const CPDFFarReference& getIdentity() const = 0;
    virtual void hash(uint64_t& state) const = 0;
    bool equals(const shared_ptr<IStructureElementReference>& other) const {
        return other && other->getIdentity() == getIdentity();
    }
};

// A marked-content sequence, or a marked point. Never changes.
class IMarkedContentDetails : public DIZ::IRCObject {
public:
    // The tag must not be empty. Properties: a dictionary, mostly; or null.
    static shared_ptr<IMarkedContentDetails> create(DIZ::IEDLClassFactory* factory, const CEDLString& tag,
                                                    const shared_ptr<IPDFObject>& properties, bool point);
    virtual CEDLString getTag() const = 0;
    virtual shared_ptr<IPDFObject> getProperties() const = 0; // or null
    virtual bool isPoint() const = 0;
};

// Content that is no part of what the author wrote: page numbers, rules, backgrounds.
class IMarkedContentArtifactDetails : public IMarkedContentDetails {
public:
    static shared_ptr<IMarkedContentArtifactDetails> create(DIZ::IEDLClassFactory* factory, const CEDLString& tag,
                                                            const shared_ptr<IPDFObject>& properties, bool point);
    // Empty when the properties don't tell.
    virtual CEDLString getArtifactType() const = 0;
    virtual CEDLString getArtifactSubtype() const = 0;
};

// Content that belongs to an element of the structure tree. Its properties have the /MCID.
class IMarkedContentStructureDetails : public IMarkedContentDetails {
public:
    static shared_ptr<IMarkedContentStructureDetails> create(DIZ::IEDLClassFactory* factory, const CEDLString& tag,
                                                             const shared_ptr<IPDFObject>& properties, bool point,
                                                             const shared_ptr<IStructureElementReference>& element);
    virtual shared_ptr<IStructureElementReference> getElementReference() const = 0;
};

} // namespace DrunVexa
