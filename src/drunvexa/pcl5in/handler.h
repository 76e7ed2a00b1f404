// The one signature of all commands.
#pragma once

#include "drunvexa/pcl5in/scanner.h"

namespace DrunVexa::pcl5 {

struct PCL5Context;

// Headers declare their handlers with this type. A value out of range is clamped or ignored; what ends the job throws.
// Where the value counts data bytes, the handler reads them from the context's input.
using PCL5Handler = void(PCL5Context& context, const PCL5ParamValue& value);

} // namespace DrunVexa::pcl5
