// Halftones as PostScript.
#pragma once

#include "controller/text/edlstring.h"
#include "drunvexa/halftones.h"

#include <vector>

namespace DIZ {

// Makes the halftone current, and leaves it in userdict as TSCHalftone for the pages to begin with. A halftone that
// doesn't fit the process colorants is errGeneral.
CEDLString getHalftoneSetup(const DrunVexa::IHalftone& halftone, const std::vector<CEDLString>& colorants);

} // namespace DIZ
