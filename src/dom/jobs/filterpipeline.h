// Filters in a row, each reading the page model that the one before it writes. The pipeline links them into a job.
#pragma once

#include "dom/domproperties.h"
#include "dom/domtypes.h"

#include "controller/messages/job.h"

namespace DIZ {

// What the filters on both sides of a page model tell each other.
class CFilterProperties : public IEDLObject {
public:
    static constexpr CClassID classID{0xec12249d, 0x878c45a2, 0xab9e933b, 0xad450871};
    const CClassID& getClassID() const override { return classID; }

    bool getProperty(std::string_view key, PValue& value) const;
    void setProperty(const CEDLString& key, const PValue& value) { m_properties.set(key, value); }
    bool hasProperty(std::string_view key) const { return m_properties.find(key); }
    void removeProperty(std::string_view key) { m_properties.remove(key); }
    shared_ptr<IInputEnumRC<CEDLString>> getEnumerator() const { return m_properties.createEnumerator(); }

private:
    CEDLProperties m_properties;
};

// What a filter is given to make its context from.
struct CFilterLink {
    CFilterLink();
    ~CFilterLink();

    shared_ptr<IDOM> previousDOM; // what it reads: null for the first filter
    shared_ptr<IDOM> currentDOM;  // what it writes: null for the last
    shared_ptr<CFilterProperties> previousProperties;
    shared_ptr<CFilterProperties> currentProperties;
    shared_ptr<IDOMCatalog> catalog;    // one for all
    shared_ptr<IDOMJobTkContent> input; // the job's parameters: see CFilterParams
    CJob* job = nullptr;
    IEDLClassFactory* factory = nullptr;
};

class IFilter : public virtual IEDLObject {
public:
    virtual bool setSession(const shared_ptr<ISession>& session) = 0;
    // Null when the filter can't do the job.
    virtual shared_ptr<IFilterContext> createContext(const CFilterLink& link) = 0;
};

class CFilterPipeline : public IEDLObject {
public:
    static constexpr CClassID classID{0xd0b71f56, 0x95094951, 0xad24115d, 0xf604f3b6};

    CFilterPipeline();
    ~CFilterPipeline() override;
    const CClassID& getClassID() const override { return classID; }

    // The filters get the session, too.
    void setSession(const shared_ptr<ISession>& session);
    void addFilter(const shared_ptr<IFilter>& filter);
    void removeAllFilters() { m_filters.clear(); }
    shared_ptr<IFilter> getFilter(uint32_t index) const; // null beyond the last

    // Null when a page model or a context can't be made. Without a catalogue the job gets a new one.
    shared_ptr<CJob> createJob(const shared_ptr<IDOMJobTkContent>& input, const shared_ptr<IDOMCatalog>& catalog);

private:
    shared_ptr<ISession> m_session;
    CEDLVector<shared_ptr<IFilter>> m_filters;
};

} // namespace DIZ
