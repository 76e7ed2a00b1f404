// The print ticket of a PDF document: what its viewer preferences say about copies and duplex printing.
#pragma once

#include "dom/jobs/domjobtk.h"

namespace DIZ {
class IDOMMetadata;
}

namespace DrunVexa {

// Returns null if the preferences say nothing about either.
DIZ::shared_ptr<DIZ::IDOMJobTk> createPrintTicket(DIZ::IEDLClassFactory* factory, const DIZ::IDOMMetadata& metadata);

} // namespace DrunVexa
