// A filter whose work is done by a plug-in object: taking part in a pipeline then needs one small class.
#pragma once

#include "dom/jobs/filterpipeline.h"

#include <memory>

namespace DIZ {

class IGenericFilter;

// An implementation must do its own locking, because the contexts that it serves may run on any thread.
class IFilterImplementation {
public:
    virtual ~IFilterImplementation() = default;
    // Returns false if the filter can't do the job.
    virtual bool accept(IGenericFilter& filter, const CFilterLink& link) = 0;
    // The filter's contexts forward the operations of IFilterContext and IRunnable to these.
    virtual bool prepare() = 0;
    virtual bool finish(int32_t result) = 0;
    virtual int32_t getErrorCode() = 0;
    virtual CEDLWString getErrorMessage() = 0;
    virtual int32_t run() = 0;
    virtual const CClassID& getClassID() const = 0;
};

class IGenericFilter : public IFilter {
public:
    static constexpr CClassID classID{0x8b028210, 0xba0c46a8, 0xbe279814, 0xf08804ce};
    static shared_ptr<IGenericFilter> create();

    virtual shared_ptr<ISession> getSession() const = 0;
    // Existing contexts keep the implementation that they were made with.
    virtual void setImplementation(std::shared_ptr<IFilterImplementation> implementation) = 0;
    virtual IFilterImplementation* getImplementation() const = 0;
};

void registerGenericFilter(IEDLClassFactory& factory);

} // namespace DIZ
