// The operator ##_drunblend_## draws a run of colours along a shape as one mark. The PostScript translator writes
// blends as calls of it.
#pragma once

namespace rip {

struct operator_row;

extern const operator_row blend_operators[];

} // namespace rip
