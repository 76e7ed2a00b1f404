// What the written file says about itself: its information dictionary and its XMP packet.
#pragma once

#include "drunvexa/pdfout/pdfoutput.h"

namespace DIZ {
class IXmp;
}

namespace DrunVexa {

// Both start from what the assembly has, add today's date and the producer, and claim no standard.
shared_ptr<DIZ::IDOMMetadata> makeDocumentInfo(DIZ::IEDLClassFactory* factory, IDocumentAssembly& assembly,
                                               const CEDLString& producer);
shared_ptr<DIZ::IXmp> makeDocumentXmp(const shared_ptr<IDrunVexa>& root, IDocumentAssembly& assembly,
                                      const shared_ptr<DIZ::IDOMMetadata>& information,
                                      const CPDFOutputOptions& options);

} // namespace DrunVexa
