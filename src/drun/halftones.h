// A halftone reaches the engine as PostScript.
#pragma once

#include "controller/text/edlstring.h"
#include "drunvexa/halftones.h"

#include <vector>

namespace DIZ {

// The text makes the halftone current, and leaves it in userdict as TSCHalftone, with which each page begins. A
// halftone that doesn't fit the process colorants throws errGeneral.
CEDLString getHalftoneSetup(const DrunVexa::IHalftone& halftone, const std::vector<CEDLString>& colorants);

} // namespace DIZ
