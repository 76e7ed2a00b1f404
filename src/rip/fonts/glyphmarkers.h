// The markers around glyphs in a path, by which devices that keep text tell text that is stroked or clips.
#pragma once

#include "rip/fonts/textrun.h"

namespace rip {

struct dev_node;

// `sized` and `glyph` are null for a closing marker.
rip_status path_append_glyph_marker(rip_context* ctx, rip_path* path, device_point at, font_instance* sized,
                                    const text_glyph* glyph);

// Offers the marked glyphs of a path to the `text` of the devices from `node` on, in one run for each font. A run's
// font is the one that has the glyphs, not a composite font above it.
rip_status dev_text_runs(rip_context* ctx, const rip_path* path, dev_node* node);

} // namespace rip
