// The PCL XL input.
#pragma once

#include "drunvexa/printjob/jobsettings.h"

namespace DrunVexa {

// Callers implement this if their jobs give operators attributes that the language doesn't define for them.
class IPxlAttributeFilter {
public:
    virtual ~IPxlAttributeFilter() = default;
    // Returns true if the attribute may be ignored; otherwise it is an error. The operator's name is like "BeginPage".
    virtual bool tolerate(const CEDLString& operatorName, uint16_t attribute) = 0;
};

class IPCLXLInput : public IPrintJobInput {
public:
    static shared_ptr<IPCLXLInput> create(const shared_ptr<CDrunVexa>& root,
                                          const shared_ptr<IProgressMonitor>& monitor);
    // The input doesn't own the filter, which must outlive all that is opened with it.
    virtual void setAttributeFilter(IPxlAttributeFilter* filter) = 0;
};

} // namespace DrunVexa
