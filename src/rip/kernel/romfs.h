// The start-up library, the resources and the font stubs are built into the program as read-only devices.
#pragma once

#include "rip/kernel/filesystem.h"

namespace rip {

// Returns the row for %lib%, %font%, %resource%, %ttfont% or %tounicode%, which the host puts into its device table.
// %font% also shows the installed base fonts. Its parameter is their folder, or null for the usual one.
const fs_device& rom_device(const char* name);

} // namespace rip
