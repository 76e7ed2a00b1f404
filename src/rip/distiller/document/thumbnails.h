// The small picture of each page that a job with DoThumbnails gets. The distiller draws no pixels: its host does.
#pragma once

#include "rip/distiller/areas.h"

#include <functional>

namespace rip {

// The host puts this record among the parts of the job's state.
struct dist_thumbnail_source {
    // Draws the upright page with this index as 8-bit gray or RGB rows, from the top. The result is empty when the page
    // can't be drawn.
    std::function<std::vector<uint8_t>(int32_t page, int32_t width, int32_t height, int32_t components)> draw;
};

extern const dist_area dist_thumbnails_area;

} // namespace rip
