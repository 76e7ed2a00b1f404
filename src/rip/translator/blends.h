// Runs of colours along a shape, as calls of blnd, cblnd and rblnd.
#pragma once

#include "rip/graphics/device.h"

#include <string>
#include <string_view>

namespace rip {

class xlat_canvas;

// `handled`: the prolog has no way to draw this one.
rip_status xlat_blend(xlat_canvas& canvas, const blend_params& blend, bool shaped);

// Run-length codes samples of `size` bytes each. A header up to 127 is followed by one sample more than that; any other
// by one sample, which stands 257 minus the header times.
std::string xlat_pack_runs(std::string_view samples, size_t size);

} // namespace rip
