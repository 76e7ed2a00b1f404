// Job tickets as their owners see them: pages, documents and sequences.
#pragma once

#include "dom/domnode.h"

#include "controller/pvalue.h"

namespace DIZ {

// An element of the print schema, such as a feature with its options.
class IDOMJobTkNode : public IDOMNode {
public:
    enum eKind : int32_t {
        eKindNone = 0,
        eKindParameterInit = 3,
        eKindParameterRef = 4,
        eKindParameterDef = 5,
        eKindProperty = 6,
        eKindFeature = 7,
        eKindOption = 8,
        eKindScoredProperty = 9,
    };
    virtual int32_t getKind() const = 0;
    // "psk:PageMediaSize"; the bare name without a namespace.
    virtual CEDLWString getPrefixedName() const = 0;
};

class IDOMJobTkValue : public IDOMNode {
public:
    virtual PValue getValue() const = 0;
};

// Root of a ticket's tree.
class IDOMJobTkContent : public IDOMNode {
public:
    // Null when there is none.
    virtual shared_ptr<IDOMJobTkNode> findChild(int32_t kind, const CEDLWString& localName,
                                                const CEDLString& namespaceURI) const = 0;
};

// How a job, a document or a page is to be produced. The owner keeps the ticket, which knows it by a plain pointer.
class IDOMJobTk : public IEDLObject {
public:
    virtual void setOwner(IDOMJobTkOwner* owner) = 0;
    // Called by an owner that dies or takes another ticket. Does nothing when the ticket has a new one already.
    virtual void forgetOwner(IDOMJobTkOwner* owner) = 0;
    virtual shared_ptr<IDOMJobTkOwner> getOwner() const = 0;
    virtual void setContent(const shared_ptr<IDOMJobTkContent>& content) = 0;
    virtual shared_ptr<IDOMJobTkContent> getContent() const = 0;
};

class IDOMJobTkOwner : public IDOMNode {
public:
    virtual shared_ptr<IDOMJobTk> getJobTicket() const = 0;
    virtual void setJobTicket(const shared_ptr<IDOMJobTk>& ticket) = 0;
};

// An owner's ticket; keeps the link back right.
class CDOMJobTkHolder {
public:
    explicit CDOMJobTkHolder(IDOMJobTkOwner* owner) : m_owner(owner) {}
    CDOMJobTkHolder(const CDOMJobTkHolder&) = delete;
    CDOMJobTkHolder& operator=(const CDOMJobTkHolder&) = delete;
    ~CDOMJobTkHolder() { set(nullptr); }
    const shared_ptr<IDOMJobTk>& get() const { return m_ticket; }
    void set(const shared_ptr<IDOMJobTk>& ticket);

private:
    IDOMJobTkOwner* m_owner;
    shared_ptr<IDOMJobTk> m_ticket;
};

// What a copied owner gets: a ticket of its own with the same content. Null without a ticket or its class.
shared_ptr<IDOMJobTk> copyJobTicket(const shared_ptr<IDOMJobTk>& ticket, IEDLClassFactory* factory);

} // namespace DIZ
