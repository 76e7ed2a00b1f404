#include "dom/domjobtk.h"

namespace DIZ {

void CDOMJobTkHolder::set(const shared_ptr<IDOMJobTk>& ticket) {
    shared_ptr<IDOMJobTk> old = std::exchange(m_ticket, ticket);
    if (old && old != ticket)
        old->forgetOwner(m_owner);
    if (ticket)
        ticket->setOwner(m_owner);
}

shared_ptr<IDOMJobTk> copyJobTicket(const shared_ptr<IDOMJobTk>& ticket, IEDLClassFactory* factory) {
    shared_ptr<IEDLObject> copy;
    if (ticket && factory)
        ticket->clone(copy, factory);
    return dynamicCast<IDOMJobTk>(copy);
}

} // namespace DIZ
