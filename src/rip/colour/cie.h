// CIE-based colours.
#pragma once

#include "rip/kernel/value.h"

#include <span>

namespace rip {

struct colour_record;

// The dictionary of a CIE-based space is sound; what follows from it is kept with it.
rip_status cie_check_space(rip_context* ctx, ps_value space, int code);
// The levels of a colour by way of the current colour rendering dictionary. No values: the space's initial colour.
// `again` when procedures have to run first.
rip_status cie_colour_render(rip_context* ctx, colour_record& colour, std::span<const float> values, int code,
                             ps_value space, bool overprint, bool overprint_mode);
// (minimum, maximum) of each component.
void cie_component_ranges(rip_context* ctx, ps_value space, int code, float* ranges);

} // namespace rip
