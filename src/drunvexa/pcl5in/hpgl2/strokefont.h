// The letters that a plotter's pen writes: the stick font with its fixed pitch, and the proportional arc font.
#pragma once

#include "drunvexa/pcl5in/device/path.h"

namespace DrunVexa::pcl5::hpgl2 {

enum class eStrokeFont { stick, arc };

// The stick font's cell is measured in ems. Its letters fill two thirds of both sides.
inline constexpr Point stickCell{2.0 / 3, 0.9605};

// Codes are those of Roman-8; lengths are ems, with y up.
double getStrokeAdvance(eStrokeFont font, uint16_t code);
// Returns the lines of a glyph, mapped by the matrix. The path of a blank glyph has no current point.
CPcl5Path makeStrokeGlyph(eStrokeFont font, uint16_t code, const Matrix& matrix);

} // namespace DrunVexa::pcl5::hpgl2
