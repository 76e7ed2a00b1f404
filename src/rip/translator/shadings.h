// Shading patterns: as resources at level 3, and else as the images that the engine paints them with.
#pragma once

#include "rip/graphics/region.h"

namespace rip {

struct device_box;
struct pattern_record;
struct xlat_job;
struct xlat_resource;

// Defines a shading pattern as a resource, at least for what lies in the mark's box. `resource` stays null if the
// output can't hold the shading.
rip_status xlat_shading_resource(xlat_job& job, const pattern_record& pattern, const device_box& mark,
                                 const xlat_resource*& resource);

// Has the engine fill the path with the shading. After the answer `again` it does so when the pushed frame runs.
rip_status xlat_draw_shading(rip_context* ctx, pattern_record* pattern, rip_path* path, fill_rule rule);

} // namespace rip
