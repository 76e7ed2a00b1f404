// The loop that runs HP-GL/2 commands, and the resets that PCL asks of the plotter.
#pragma once

#include "drunvexa/pcl5in/handler.h"

namespace DrunVexa::pcl5::hpgl2 {

// Runs until the data ends or an escape sequence leads back to PCL, and then does what that sequence says.
void hpgl2_run(PCL5Context& context, bool penTakesCursor);

// Does what the command IN does, but keeps the palette.
void hpgl2_initialize(PCL5Context& context);
// Call this for a new picture frame. P1 and P2 move to its corners, the pen moves to its origin, and the soft-clip
// window is removed.
void hpgl2_reset_for_picture_frame(PCL5Context& context);

} // namespace DrunVexa::pcl5::hpgl2
