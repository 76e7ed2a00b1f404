// Writing a page's planes through the back-end that `format=` names: for output devices.
#pragma once

#include "rip/graphics/pagerecord.h"
#include "rip/raster/backend.h"
#include "rip/raster/pageoutput.h"

#include <memory>
#include <string>
#include <vector>

namespace rip {

using plane_set = std::vector<std::unique_ptr<raster_plane>>;

// Opens the back-end that `format` names. `options` is the whole OutputDevice string.
rip_status output_open(rip_context* ctx, const char* format, const char* options,
                       std::unique_ptr<raster_output>& output);

// Begins one plane for each band writer of the page. `page_box` is the whole page when the writers hold only a band of
// it. Along each side, `scale` pixels were painted for each one that is written. Destroying planes that have not ended
// drops what they wrote.
rip_status planes_begin_page(rip_context* ctx, const page_output& output, raster_output& target,
                             const std::string& file_pattern, const pixel_box* page_box, plane_set& planes,
                             int32_t scale = 1);
rip_status planes_write_band(rip_context* ctx, const page_output& output, plane_set& planes, int32_t y0, int32_t y1);
rip_status planes_end_page(rip_context* ctx, plane_set& planes);

} // namespace rip
