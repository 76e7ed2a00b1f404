// The contours of an Intellifont character, read as polygons through their points. Hints are left aside.
#pragma once

#include "drunvexa/pcl5in/fonts/download.h"

namespace DrunVexa::pcl5 {

// The outline is in design units, with y up, measured from the character's origin.
struct IntellifontOutline {
    std::vector<std::vector<Point>> contours;
    double advance = 0;
};

// Reads the data that follows the character descriptor. It throws for malformed data.
IntellifontOutline readIntellifontOutline(const CDownload& data);

} // namespace DrunVexa::pcl5
