// The order in which an assembly becomes a package.
#pragma once

#include "drunvexa/output.h"

namespace DrunVexa {

struct CXPSOutputOptions;

// Nothing reaches the stream unless all pages could be written. The monitor may be null.
void writeXPSPackage(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                     const CXPSOutputOptions& options, bool openXPS, const shared_ptr<IDocumentAssembly>& assembly,
                     const shared_ptr<DIZ::IOutputStream>& stream);

} // namespace DrunVexa
