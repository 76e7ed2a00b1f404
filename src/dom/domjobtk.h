// Job tickets as their owners see them: pages, documents and sequences.
#pragma once

#include "dom/domnode.h"

namespace DIZ {

// Root of a ticket's tree of features and options.
class IDOMJobTkContent : public IDOMNode {};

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
