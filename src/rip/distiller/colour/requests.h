// The requests by which PostScript procedures ask about colour spaces, and hand over functions.
#pragma once

#include "rip/distiller/areas.h"

namespace rip {

extern const dist_request_row dist_colour_requests[];

// Returns the space that dist_set_image_colour_space has given to the images of this stream, or 0 for none.
ps_value dist_image_colour_space(dist_content& content);

} // namespace rip
