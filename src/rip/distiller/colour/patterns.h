// Patterns and shadings as PDF objects.
#pragma once

#include "rip/distiller/colour/spaces.h"
#include "rip/distiller/device/content.h"
#include "rip/graphics/pattern.h"

namespace rip {

// Gives the pattern's object for marks in this stream. A PDF pattern is placed relative to the stream that uses it, so
// one pattern may have several objects. A null pattern stands for the one that paints nothing.
rip_status dist_pattern_capture(dist_content& content, const pattern_record* pattern, dist_object*& result);
// Gives the object of a shading pattern's shading.
rip_status dist_shading_capture(dist_state& state, const pattern_record& pattern, dist_object*& result);

// Notes that the stream shows the colours of this shading.
rip_status dist_see_shading(dist_content& content, const shading_record& shading);

// Returns the device "@distpattern", which takes the marks of a cell while `makepattern` runs its procedure.
dev_class dist_pattern_device();

// ----- between the files

rip_status dist_shading_write(dist_state& state, const pattern_record& pattern, dist_object*& result);
// Gives the object the vertices of a mesh, and the entries that tell how to read them.
void dist_shading_write_mesh(dist_state& state, const shading_record& shading, const dist_space& space,
                             dist_object& object);

} // namespace rip
