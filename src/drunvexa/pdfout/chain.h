// The transforms that make a page fit for the chosen version of PDF.
#pragma once

#include "drunvexa/pdfout/pdfoutput.h"

#include "transforms/fonts/fontprocessor.h"
#include "transforms/framework/transformchain.h"

namespace DrunVexa {

// The chain's steps are, in this order: naming TrueType glyphs, checking their hints, downsampling, taking the
// smoothing off images for PDF/A-1, applying transfer functions for the standards, rasterising what the version can't
// express, converting colours, and giving invisible characters glyphs of their own.
shared_ptr<ITransformChain> buildTransformChain(const shared_ptr<IDrunVexa>& root,
                                                const shared_ptr<IProgressMonitor>& monitor,
                                                const CPDFOutputOptions& options);

// The transform only merges fonts; the distiller subsets them.
shared_ptr<IFontProcessorDeferredTransform>
createFontMerger(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort, const CPDFOutputOptions& options);

} // namespace DrunVexa
