// The output intents of files that meet a standard.
#pragma once

#include "drunvexa/pdfout/pdfoutput.h"

namespace DrunVexa {

// Returns the profile of the one intent among the caller's whose subtype is the standard's.
shared_ptr<DIZ::IDOMICCProfile> findProfileForStandard(const CPDFOutputOptions& options);

// Returns the catalog's OutputIntents: the caller's intents, or one made for the target space. Their profiles go into
// the store. The result is null when the caller wants none and the standard can do without.
shared_ptr<IPDFArray> writeOutputIntents(const shared_ptr<IDrunVexa>& root, const CPDFOutputOptions& options,
                                         IPDFObjectStore& store);

} // namespace DrunVexa
