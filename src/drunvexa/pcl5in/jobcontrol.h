// The commands that act on the job as a whole: reset and exit, copies, duplex, registration and the unit of measure.
#pragma once

#include "drunvexa/pcl5in/handler.h"

namespace DrunVexa::pcl5 {

struct JobCtrlInfo {
    int32_t copies = 1;
    bool duplex = false;
    bool tumble = false; // The sheet is bound at its short edge.
    Point registration;  // This moves the logical page on the sheet.
};

// Both do nothing inside a macro.
PCL5Handler pcl5_reset_command;
PCL5Handler pcl5_universal_exit;

PCL5Handler pcl5_set_copies;
PCL5Handler pcl5_set_duplex;
PCL5Handler pcl5_select_duplex_side;
PCL5Handler pcl5_set_output_bin;
PCL5Handler pcl5_set_left_registration;
PCL5Handler pcl5_set_top_registration;
PCL5Handler pcl5_set_unit_of_measure;

} // namespace DrunVexa::pcl5
