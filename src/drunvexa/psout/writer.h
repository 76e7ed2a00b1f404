// The writer of one PostScript program.
#pragma once

#include "drunvexa/psout/psoutput.h"

namespace DrunVexa {

// Checks the assembly's permissions and begins the engine's job. The monitor may be null.
shared_ptr<IOutputWriter> openPSWriter(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                                       const shared_ptr<IDocumentAssembly>& assembly, const CPSOutputOptions& options,
                                       const shared_ptr<DIZ::IOutputStream>& stream);

} // namespace DrunVexa
