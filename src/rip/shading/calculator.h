// Functions written in a small part of PostScript.
#pragma once

#include "rip/shading/function.h"

namespace rip {

// Unknown names and the like are errors of evaluation, as the branch that holds them may never run.
rip_status calculator_compile(const struct ps_array& program, std::vector<float_range> domain,
                              std::vector<float_range> range, std::shared_ptr<const function>& result);

} // namespace rip
