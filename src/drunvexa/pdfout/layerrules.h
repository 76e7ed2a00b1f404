// What the later standards ask of the configurations of a document's layers.
#pragma once

#include "drunvexa/pdfout/pdfoutput.h"

namespace DrunVexa {

// Bits of CPDFOutputOptions::optionalContentErrorHandling.
enum eLayerRule : uint32_t { eLayerRuleNames = 1, eLayerRuleOrder = 2, eLayerRuleAutoStates = 4 };

// Sees to it that each configuration has a name of its own, lists every layer if it lists any, and changes no state by
// itself.
void checkOptionalContentConfigurations(IOptionalContent& layers, const CPDFOutputOptions& options);

} // namespace DrunVexa
