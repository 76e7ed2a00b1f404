// Input and output modules are chosen by these file formats.
#pragma once

#include <cstdint>

namespace DrunVexa {

// IInput::create and IOutput::create throw errUnsupported for a format that they can't read or write. SVG and IJPDS
// have a code only.
enum eFormat : int32_t {
    eFormatPDF = 0,
    eFormatXPS = 1,
    eFormatPostScript = 2,
    eFormatEPS = 3,
    eFormatSVG = 4,
    eFormatPCL5 = 5,
    eFormatPCLXL = 6,
    eFormatIJPDS = 7,
    eFormatPPML = 8,
    eFormatOpenXPS = 9,
    eFormatPRN = 10,
};

} // namespace DrunVexa
