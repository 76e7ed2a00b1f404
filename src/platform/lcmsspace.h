// Colour spaces of PostScript that Little CMS makes of ICC profiles.
#pragma once

#include <cstdint>
#include <string>

namespace platform {

// Writes the space of an open profile as an array of PostScript, or nothing when the library can't. Profiles with
// tables are sampled anew, which takes a while: that counts in this thread's work_scope.
std::string lcms_postscript_space(void* profile, uint32_t intent);

} // namespace platform
