// The writer of one PDF file: it prepares documents and pages, and hands them to the engine's job.
#pragma once

#include "drunvexa/pdfout/pdfoutput.h"

namespace DrunVexa {

// Only a writer that is given the whole assembly can append to its source. The stream is closed by finish.
shared_ptr<IOutputWriter> openPDFWriter(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                                        const shared_ptr<IDocumentAssembly>& assembly, bool wholeAssembly,
                                        const CPDFOutputOptions& options, const shared_ptr<DIZ::IOutputStream>& stream);

} // namespace DrunVexa
