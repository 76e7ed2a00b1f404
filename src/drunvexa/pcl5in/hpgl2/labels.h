// Labels: text that is read from the plot, placed by its origin and drawn line by line.
#pragma once

#include "drunvexa/pcl5in/hpgl2/plotter.h"

namespace DrunVexa::pcl5::hpgl2 {

// Draws one character of the label font, centred on the pen.
void drawSymbol(CPlotter& plotter, uint16_t code);

} // namespace DrunVexa::pcl5::hpgl2
