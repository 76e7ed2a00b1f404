// Runs of colours along a shape, as calls of blnd, cblnd and rblnd.
#pragma once

#include "rip/graphics/device.h"

#include <string>
#include <string_view>

namespace rip {

class xlat_canvas;

// Writes the blend as a call of the prolog. Returns `handled` if the prolog has no way to draw it: the engine has to.
rip_status xlat_blend(xlat_canvas& canvas, const blend_params& blend, bool shaped);

// Run-length encodes samples of `size` bytes each. A header byte n up to 127 is followed by n + 1 samples; any other is
// followed by one sample, which is repeated 257 - n times.
std::string xlat_pack_runs(std::string_view samples, size_t size);

} // namespace rip
