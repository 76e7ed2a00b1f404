// The command that names fonts, macros and media by strings.
#pragma once

#include "drunvexa/pcl5in/handler.h"

namespace DrunVexa::pcl5 {

PCL5Handler pcl5_alphanumeric_id;

} // namespace DrunVexa::pcl5
