// The input for print files: streams of jobs in any of the printer languages.
#pragma once

#include "drunvexa/input.h"

namespace DrunVexa {

// After setMode(true) the content of each page can be fetched only once.
class IPRNInput : public IInput {
public:
    // Throws errGeneralConfiguration when VEXA_PRNIN_FORCE_TBCP is neither "true" nor "false".
    static shared_ptr<IPRNInput> create(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor);

    // Says whether PCL5 jobs leave PRESCRIBE blocks out of their text.
    virtual void setPCL5Option(bool skipPrescribe) = 0;
};

} // namespace DrunVexa
