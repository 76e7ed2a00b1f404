// The PDF output's settings as the engine is told them.
#pragma once

#include "drunvexa/pdfoutputsettings.h"

namespace DIZ {

// Bits of rip::dom_job_flags.
uint32_t getPDFJobFlags(const DrunVexa::CPDFOutputSettings& settings);
// The PostScript that sets the user parameters and the distiller's. Values that mean nothing throw
// errGeneralConfiguration.
CEDLString makePDFOutputSetUp(const DrunVexa::CPDFOutputSettings& settings);

} // namespace DIZ
