// Forms and the cells of tiling patterns: their procedures run once, into a resource.
#pragma once

#include "rip/graphics/device.h"

namespace rip {

struct xlat_job;
struct xlat_resource;

// They stand in for the engine's recorders, "@formdisplaylist" and "@patterndisplaylist".
dev_class xlat_form_device();
dev_class xlat_pattern_device();

// undefinedresource: the pattern was made for another device or job.
rip_status xlat_cell_resource(xlat_job& job, const pattern_record& pattern, const xlat_resource*& resource);

} // namespace rip
