// The loop that runs HP-GL/2 commands, and the resets that PCL asks of the plotter.
#pragma once

#include "drunvexa/pcl5in/handler.h"

namespace DrunVexa::pcl5::hpgl2 {

// Runs until the data ends or an escape sequence leads back to PCL, and then does what that sequence says.
void hpgl2_run(PCL5Context& context, bool penTakesCursor);

// As the command IN, but the palette stays.
void hpgl2_initialize(PCL5Context& context);
// For a new picture frame: P1 and P2 go to its corners and the pen to its origin, and the window goes.
void hpgl2_reset_for_picture_frame(PCL5Context& context);

} // namespace DrunVexa::pcl5::hpgl2
