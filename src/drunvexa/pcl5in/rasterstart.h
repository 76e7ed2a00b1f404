// Opens a raster area: finds its place, size and scale, and begins the device's image.
#pragma once

#include "drunvexa/pcl5in/handler.h"

namespace DrunVexa::pcl5 {

struct RasterStart {
    bool isExplicit = false; // The command for it has started the graphics, and not a row.
    bool atCursor = false;   // Rows begin at the cursor, not at the page's edge.
    bool scaled = false;
};

// An area without pixels isn't opened.
void pcl5_start_raster_graphics(PCL5Context& context, const RasterStart& start);
// Returns the move of the cursor from one row to the next, in an area that isn't scaled.
Point pcl5_raster_row_step(const PCL5Context& context);

} // namespace DrunVexa::pcl5
