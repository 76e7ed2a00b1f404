// ##_drunblend_##: a run of colours along a shape, drawn as one mark. The PostScript translator writes blends as calls
// of this operator.
#pragma once

namespace rip {

struct operator_row;

extern const operator_row blend_operators[];

} // namespace rip
