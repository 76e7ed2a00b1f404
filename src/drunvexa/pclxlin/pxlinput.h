// The PCL XL input.
#pragma once

#include "drunvexa/printjob/jobsettings.h"

namespace DrunVexa {

// Implemented by callers whose jobs give operators attributes that the language doesn't know for them.
class IPxlAttributeFilter {
public:
    virtual ~IPxlAttributeFilter() = default;
    // True when the attribute may be ignored; else it is an error. The operator's name is like "BeginPage".
    virtual bool tolerate(const CEDLString& operatorName, uint16_t attribute) = 0;
};

class IPCLXLInput : public IPrintJobInput {
public:
    static shared_ptr<IPCLXLInput> create(const shared_ptr<CDrunVexa>& root,
                                          const shared_ptr<IProgressMonitor>& monitor);
    // Not owned: it must outlive what is opened with it.
    virtual void setAttributeFilter(IPxlAttributeFilter* filter) = 0;
};

} // namespace DrunVexa
