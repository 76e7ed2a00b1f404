// The transforms that make a page fit for the chosen version of PDF.
#pragma once

#include "drunvexa/pdfout/pdfoutput.h"

#include "transforms/fonts/fontprocessor.h"
#include "transforms/framework/transformchain.h"

namespace DrunVexa {

// In their order: names for TrueType glyphs, their hints, downsampling, pictures of what the version can't express,
// colour conversion, and glyphs of their own for invisible characters.
shared_ptr<ITransformChain> buildTransformChain(const shared_ptr<IDrunVexa>& root,
                                                const shared_ptr<IProgressMonitor>& monitor,
                                                const CPDFOutputOptions& options);

// It merges fonts; the distiller subsets them.
shared_ptr<IFontProcessorDeferredTransform> createFontMerger(const shared_ptr<IDrunVexa>& root,
                                                             const shared_ptr<IAbort>& abort,
                                                             const CPDFOutputOptions& options);

} // namespace DrunVexa
