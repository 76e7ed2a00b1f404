// The stages that an image passes before the devices take it.
#pragma once

#include "rip/graphics/device.h"

namespace rip {

// Puts what the image needs in front of the node that is about to take it: merging, averaging, converters, smoothing.
rip_status dev_insert_image_filters(rip_context* ctx, image_record* image, dev_node* node);

} // namespace rip
