/*
 * Chains filters into a job, in which neighbours are joined by a page model and a set of
 * properties. createJob() walks through the filters in the order in which they were added and lets
 * each make its context from a CFilterLink. What is current for one filter becomes previous for
 * the next. A session has to be set before, because the factory for the page models comes from it.
 */
#include "dom/jobs/filterpipeline.h"

#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/documents/domdocument.h"
#include "dom/domregister.h"
#include "dom/nodes/domroots.h"
#include "dom/jobs/filterparams.h"

#include "controller/isession.h"
#include "controller/messages/litemessage.h"
#include "controller/messages/messagehandler.h"
#include "controller/streams/tempstore.h"

namespace DIZ {

bool CFilterProperties::getProperty(std::string_view key, PValue& value) const {
    const PValue* found = m_properties.find(key);
    if (found)
        value = *found;
    return found;
}

CFilterLink::CFilterLink() = default;
CFilterLink::~CFilterLink() = default;

CFilterPipeline::CFilterPipeline() = default;
CFilterPipeline::~CFilterPipeline() = default;

void CFilterPipeline::setSession(const shared_ptr<ISession>& session) {
    m_session = session;
    for (const shared_ptr<IFilter>& filter : m_filters)
        filter->setSession(session);
}

// Null is refused here, so the loops over m_filters can call each filter without a check. The
// session reaches a filter whether it is set before or after the filter is added.
void CFilterPipeline::addFilter(const shared_ptr<IFilter>& filter) {
    if (!filter)
        throwError(errBadArguments);
    m_filters.push_back(filter);
    if (m_session)
        filter->setSession(m_session);
}

shared_ptr<IFilter> CFilterPipeline::getFilter(uint32_t index) const {
    return index < m_filters.size() ? m_filters[index] : nullptr;
}

// Makes an empty page model whose root carries the job's parameters. Returns null if a class is missing.
static shared_ptr<IDOM> makeDOM(const CFilterLink& link) {
    auto dom = createInstance<IDOM>(link.factory, classid::CDOM);
    auto root = createInstance<IDOMContentRoot>(link.factory, classid::CDOMContentRoot);
    auto ticket = createInstance<IDOMJobTk>(link.factory, classid::CDOMJobTk);
    if (!dom || !root || !ticket)
        return nullptr;
    ticket->setContent(link.input);
    root->setJobTicket(ticket);
    return dom->setContentRoot(root) && dom->setCatalog(link.catalog) ? dom : nullptr;
}

shared_ptr<CJob> CFilterPipeline::createJob(const shared_ptr<IDOMJobTkContent>& input,
                                            const shared_ptr<IDOMCatalog>& catalog) {
    CFilterLink link;
    link.factory = m_session ? m_session->getFactory() : nullptr;
    if (!link.factory)
        return nullptr;
    link.catalog = catalog ? catalog : createInstance<IDOMCatalog>(link.factory, classid::CDOMCatalog);
    if (!link.catalog)
        return nullptr;
    shared_ptr<CJob> job = new CRCObjectSingle<CJob>(m_session);
    link.input = input;
    // This is a plain pointer, so the link doesn't keep the job alive.
    link.job = job.get();

    for (uint32_t i = 0; i < m_filters.size(); ++i) {
        bool isLast = i + 1 == m_filters.size();
        // With filters A, B and C, A writes to model 1, B reads 1 and writes to 2, and C reads 2.
        // The last has no successor and gets no model.
        link.currentDOM = isLast ? nullptr : makeDOM(link);
        link.currentProperties = isLast ? nullptr : new CRCObjectSingle<CFilterProperties>;
        if (!isLast && !link.currentDOM)
            return nullptr;
        // The link is local and changes with each round, so a context has to take what it needs
        // during this call.
        shared_ptr<IFilterContext> context = m_filters[i]->createContext(link);
        if (!context)
            return nullptr;
        job->addContext(m_filters[i]->getClassID(), context);
        link.previousDOM = link.currentDOM;
        link.previousProperties = link.currentProperties;
    }
    return job;
}

CDOMClasses filterClasses() {
    static constexpr CClassRow classes[] = {
        {CFilterPipeline::classID, createClass<CFilterPipeline>},
        {CFilterParams::classID, createClass<CFilterParams>},
    };
    return classes;
}

} // namespace DIZ
