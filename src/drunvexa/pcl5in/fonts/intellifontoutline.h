// The contours of an Intellifont character, read as polygons through their points. Hints are left aside.
#pragma once

#include "drunvexa/pcl5in/fonts/download.h"

namespace DrunVexa::pcl5 {

// In design units, y up, from the character's origin.
struct IntellifontOutline {
    std::vector<std::vector<Point>> contours;
    double advance = 0;
};

// From the data behind the descriptor. It throws for data that makes no sense.
IntellifontOutline readIntellifontOutline(const CDownload& data);

} // namespace DrunVexa::pcl5
