// Rectangles, filled from the cursor to the right and down.
#pragma once

#include "drunvexa/pcl5in/handler.h"

namespace DrunVexa::pcl5 {

// The size of the next rectangle is kept in internal units.
struct AreaFillInfo {
    double width = 0;
    double height = 0;
};

PCL5Handler pcl5_set_fill_width_in_units;
PCL5Handler pcl5_set_fill_height_in_units;
PCL5Handler pcl5_set_fill_width_in_decipoints;
PCL5Handler pcl5_set_fill_height_in_decipoints;
PCL5Handler pcl5_fill_rectangle;

} // namespace DrunVexa::pcl5
