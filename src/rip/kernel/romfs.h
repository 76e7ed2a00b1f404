// The program's own files: the start-up library, resources and fonts.
#pragma once

#include "rip/kernel/filesystem.h"

namespace rip {

// Rows for %lib%, %font%, %resource%, %ttfont% and %tounicode%, as the host puts them into its device table. %font%
// also shows the installed base fonts: its parameter is their folder, null the usual one.
const fs_device& rom_device(const char* name);

} // namespace rip
