// The PPML input: reads and plans the package's document when it is opened, and builds each page when it is asked for.
#pragma once

#include "drunvexa/input.h"

namespace DrunVexa {

// This input has no settings: setMode and setParameter accept anything.
class IPPMLInput : public IInput {
public:
    static shared_ptr<IPPMLInput> create(const shared_ptr<CDrunVexa>& root,
                                         const shared_ptr<IProgressMonitor>& monitor);
};

} // namespace DrunVexa
