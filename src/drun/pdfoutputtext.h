// These functions put the PDF output's settings into the form that the engine takes.
#pragma once

#include "drunvexa/pdfoutputsettings.h"

namespace DIZ {

// Returns bits of rip::dom_job_flags.
uint32_t getPDFJobFlags(const DrunVexa::CPDFOutputSettings& settings);
// Returns the PostScript that sets the user parameters and the distiller's. A value that means nothing throws
// errGeneralConfiguration.
CEDLString makePDFOutputSetUp(const DrunVexa::CPDFOutputSettings& settings);

} // namespace DIZ
