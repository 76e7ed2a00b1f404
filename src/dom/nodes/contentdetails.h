// What the document layer attaches to groups and forms: layers, marks and places in the structure tree.
#pragma once

#include "common/pdfobjects/pdfobject.h"

#include <vector>

namespace DrunVexa {

class IOptionalContent;

// The event is the purpose for which a document is shown. A layer may be on for one event and off for another.
enum eOptionalContentEvent : int32_t {
    eOptionalContentNone = 0, // The configuration decides alone, whatever the purpose.
    eOptionalContentView,
    eOptionalContentPrint,
    eOptionalContentExport,
};

// The state is undecided if none of the layers in question takes part in the decision.
enum eUsageState : int32_t { eUsageOn = 0, eUsageOff, eUsageUndecided };

// The policy tells which states the layers of some content must have for it to be visible.
enum eMembershipPolicy : int32_t { eMembershipAllOn = 0, eMembershipAnyOn, eMembershipAnyOff, eMembershipAllOff };

// Folds the identity of a layer or of a structure element into a hash.
void hashObjectIdentity(const CPDFFarReference& identity, uint64_t& state);

// Identifies a layer (an optional content group), in whichever document it is. It is immutable.
class IOptionalContentGroupReference : public DIZ::IRCObject, public IHashable {
public:
    static shared_ptr<IOptionalContentGroupReference> create(const CPDFFarReference& identity);
    virtual const CPDFFarReference& getIdentity() const = 0;
    bool equals(const shared_ptr<IOptionalContentGroupReference>& other) const {
        return other && other->getIdentity() == getIdentity();
    }
};

// An immutable Boolean expression over the states of layers.
class IOptionalContentVisibilityExpression : public DIZ::IRCObject, public IHashable {
public:
    enum eType : int32_t { eGroup = 0, eNot, eAnd, eOr };
    using Operands = std::vector<shared_ptr<IOptionalContentVisibilityExpression>>;

    static shared_ptr<IOptionalContentVisibilityExpression>
    create(const shared_ptr<IOptionalContentGroupReference>& group);
    static shared_ptr<IOptionalContentVisibilityExpression> create(eType type, const Operands& operands);
    static shared_ptr<IOptionalContentVisibilityExpression> createAnd(const Operands& operands) {
        return create(eAnd, operands);
    }
    static shared_ptr<IOptionalContentVisibilityExpression> createOr(const Operands& operands) {
        return create(eOr, operands);
    }
    static shared_ptr<IOptionalContentVisibilityExpression>
    createNot(const shared_ptr<IOptionalContentVisibilityExpression>& operand) {
        return create(eNot, {operand});
    }

    virtual shared_ptr<IOptionalContentVisibilityExpression> clone() const = 0;
    virtual eType getType() const = 0;
    // Only an eGroup expression has a group.
    virtual shared_ptr<IOptionalContentGroupReference> getGroup() const = 0;
    virtual const Operands& getOperands() const = 0; // The other types have operands.
    virtual eUsageState evaluate(IOptionalContent& content, eOptionalContentEvent event) const = 0;
};

// Tells which layers a piece of content belongs to. If there is a visibility expression, it alone decides.
class IOptionalContentDetails : public DIZ::IRCObject, public IHashable {
public:
    using Groups = DIZ::CEDLVector<shared_ptr<IOptionalContentGroupReference>>;

    // isVisible uses this `content` when it is given none. If both are null, everything is visible.
    static shared_ptr<IOptionalContentDetails>
    create(const Groups& groups, eMembershipPolicy policy = eMembershipAnyOn,
           const shared_ptr<IOptionalContentVisibilityExpression>& expression = nullptr,
           IOptionalContent* content = nullptr);

    virtual shared_ptr<IOptionalContentDetails> clone() = 0;
    // If `content` is null, the layers count as they were when these details were made.
    virtual bool isVisible(eOptionalContentEvent event, const shared_ptr<IOptionalContent>& content) const = 0;
    // A group is never listed twice.
    virtual void addGroup(const shared_ptr<IOptionalContentGroupReference>& group) = 0;
    virtual void removeGroup(const shared_ptr<IOptionalContentGroupReference>& group) = 0;
    virtual Groups getGroups() const = 0;
    virtual eMembershipPolicy getPolicy() const = 0;
    virtual void setPolicy(eMembershipPolicy policy) = 0;
    // Returns null if there is none.
    virtual shared_ptr<IOptionalContentVisibilityExpression> getVisibilityExpression() const = 0;
    virtual void setVisibilityExpression(const shared_ptr<IOptionalContentVisibilityExpression>& expression) = 0;
};

// Identifies an element of a structure tree, in whichever copy of the tree. It is immutable.
class IStructureElementReference : public DIZ::IRCObject {
public:
    static shared_ptr<IStructureElementReference> create(const CPDFFarReference& identity);
    virtual const CPDFFarReference& getIdentity() const = 0;
    virtual void hash(uint64_t& state) const = 0;
    bool equals(const shared_ptr<IStructureElementReference>& other) const {
        return other && other->getIdentity() == getIdentity();
    }
};

// Describes a marked-content sequence or a marked point. It is immutable.
class IMarkedContentDetails : public DIZ::IRCObject {
public:
    // The tag must not be empty. The properties are usually a dictionary, and may be null.
    static shared_ptr<IMarkedContentDetails> create(DIZ::IEDLClassFactory* factory, const CEDLString& tag,
                                                    const shared_ptr<IPDFObject>& properties, bool point);
    virtual CEDLString getTag() const = 0;
    virtual shared_ptr<IPDFObject> getProperties() const = 0; // Returns null if there are none.
    virtual bool isPoint() const = 0;
};

// An artifact is content that isn't part of what the author wrote, such as page numbers, rules and backgrounds.
class IMarkedContentArtifactDetails : public IMarkedContentDetails {
public:
    static shared_ptr<IMarkedContentArtifactDetails> create(DIZ::IEDLClassFactory* factory, const CEDLString& tag,
                                                            const shared_ptr<IPDFObject>& properties, bool point);
    // These return an empty string if the properties have no such entry.
    virtual CEDLString getArtifactType() const = 0;
    virtual CEDLString getArtifactSubtype() const = 0;
};

// Marks content that belongs to an element of the structure tree. Its properties contain the /MCID.
class IMarkedContentStructureDetails : public IMarkedContentDetails {
public:
    static shared_ptr<IMarkedContentStructureDetails> create(DIZ::IEDLClassFactory* factory, const CEDLString& tag,
                                                             const shared_ptr<IPDFObject>& properties, bool point,
                                                             const shared_ptr<IStructureElementReference>& element);
    virtual shared_ptr<IStructureElementReference> getElementReference() const = 0;
};

} // namespace DrunVexa
