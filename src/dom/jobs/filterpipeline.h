// Filters in a row, each reading the page model that the one before it writes. The pipeline links them into a job.
#pragma once

#include "dom/domproperties.h"
#include "dom/domtypes.h"

#include "controller/messages/job.h"

namespace DIZ {

// The filters on both sides of a page model use these properties to pass information to each other.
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

// A filter makes its context for a job from this record.
struct CFilterLink {
    CFilterLink();
    ~CFilterLink();

    shared_ptr<IDOM> previousDOM; // The filter reads this one. It is null for the first filter.
    shared_ptr<IDOM> currentDOM;  // The filter writes this one. It is null for the last filter.
    shared_ptr<CFilterProperties> previousProperties;
    shared_ptr<CFilterProperties> currentProperties;
    shared_ptr<IDOMCatalog> catalog;    // All filters of the job share the catalogue.
    shared_ptr<IDOMJobTkContent> input; // These are the job's parameters, which CFilterParams reads.
    CJob* job = nullptr;
    IEDLClassFactory* factory = nullptr;
};

class IFilter : public virtual IEDLObject {
public:
    virtual bool setSession(const shared_ptr<ISession>& session) = 0;
    // Returns null if the filter can't do the job.
    virtual shared_ptr<IFilterContext> createContext(const CFilterLink& link) = 0;
};

class CFilterPipeline : public IEDLObject {
public:
    static constexpr CClassID classID{0xd0b71f56, 0x95094951, 0xad24115d, 0xf604f3b6};

    CFilterPipeline();
    ~CFilterPipeline() override;
    const CClassID& getClassID() const override { return classID; }

    // The session is also passed on to the filters.
    void setSession(const shared_ptr<ISession>& session);
    void addFilter(const shared_ptr<IFilter>& filter);
    void removeAllFilters() { m_filters.clear(); }
    shared_ptr<IFilter> getFilter(uint32_t index) const; // Returns null beyond the last filter.

    // Returns null if a page model or a context can't be made. If no catalogue is given, the job gets a new one.
    shared_ptr<CJob> createJob(const shared_ptr<IDOMJobTkContent>& input, const shared_ptr<IDOMCatalog>& catalog);

private:
    shared_ptr<ISession> m_session;
    CEDLVector<shared_ptr<IFilter>> m_filters;
};

} // namespace DIZ
