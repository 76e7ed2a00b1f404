// Forms and the cells of tiling patterns: their procedures run once, into a resource.
#pragma once

#include "rip/graphics/device.h"

namespace rip {

struct xlat_job;
struct xlat_resource;

// These devices stand in for the engine's recorders, "@formdisplaylist" and "@patterndisplaylist".
dev_class xlat_form_device();
dev_class xlat_pattern_device();

// Finds the resource that a tiling pattern's cell has become. Fails with undefinedresource if the cell was recorded for
// another device or job; setcolor renews such patterns, so only a graphics state that was kept can bring one.
rip_status xlat_cell_resource(xlat_job& job, const pattern_record& pattern, const xlat_resource*& resource);
// Returns the transfer functions that the cell's marks need, or null for those that were in force from the start.
const xlat_resource* xlat_cell_transfer(xlat_job& job, const pattern_record& pattern);

} // namespace rip
