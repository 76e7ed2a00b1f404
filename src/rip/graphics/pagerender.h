// "@page": the device at the end of a chain that paints the page into the pixels of its planes.
//
// Without a display list the planes hold the whole page, and marks are painted as they come. With one they hold a band
// at a time, and the list paints the page once for each.
#pragma once

#include "rip/graphics/page.h"
#include "rip/images/image.h"
#include "rip/raster/band_writer.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace rip {

struct band_frame;
class compositor;

// Its private data.
struct page_state : page_output {
    page_state();
    ~page_state();

    std::unique_ptr<compositor> composited; // marks go there; null: the page has no transparency

    // What the next mark applies to: one of the two, counted.
    rip_path* path = nullptr;
    fill_rule rule = fill_rule::nonzero;
    region* shape = nullptr;

    region* spot_area = nullptr; // counted: under SimulateOverprint, where the last fill or image had spot colours

    struct {
        bool open = false;
        region* clip = nullptr;       // counted
        region* over_spots = nullptr; // counted: the part, taken out of `clip`, where it is merged
        image_orientation orientation = image_orientation::general;
        std::vector<uint8_t> narrow, pixels;        // rows on their way to the writers
        std::vector<band_writer>* planes = nullptr; // the compositor's, in place of the writers
    } image;

    // Pixels of all planes, one band of them; used again for the next one.
    uint8_t* pixels = nullptr;
    int64_t pixel_bytes = 0;

    std::vector<uint8_t> format_masks; // plate_masks for the entries of `planes`; none: all take every mark
    bool keeps_caches = false;         // marks_end means nothing: the band is painted once more
    bool spot_image = false;
    float precise_above = 50; // pixels for each image sample
};

// Makes the writers: for the band that `page.band` tells, else for the whole page, or (recorded, between bands) without
// pixels.
rip_status page_build_writers(rip_context* ctx, page_state& page);
void page_free_writers(rip_context* ctx, page_state& page);
rip_status page_move_band(rip_context* ctx, page_state& page, int32_t dx, int32_t dy);

} // namespace rip
