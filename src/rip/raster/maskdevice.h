// "@mask": draws an image with a mask as devices can that know none. It stands in the chain for one image, either
// cutting its rows into the runs that the mask shows, or drawing them through clips made of such runs.
#pragma once

namespace rip {

struct dev_class;

extern const dev_class mask_device;

} // namespace rip
