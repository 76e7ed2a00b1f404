// "@page": the device at the end of a chain that paints the page into the pixels of its planes.
//
// Without a display list the planes hold the whole page, and marks are painted as they come. With one they hold a band
// at a time, and the list paints the page once for each.
#pragma once

#include "rip/page/spotmarks.h"
#include "rip/raster/band_writer.h"
#include "rip/raster/pageoutput.h"
#include "rip/raster/slantedimage.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace rip {

struct band_frame;
class compositor;

// This is the private data of "@page".
struct page_state : page_output {
    page_state();
    ~page_state();

    std::unique_ptr<compositor> composited; // It takes the marks of a page with transparency, and is null for others.

    // The next mark applies to the path or to the region, whichever is set.
    ps_owner<rip_path*> path;
    fill_rule rule = fill_rule::nonzero;
    ps_owner<region*> shape;

    // Under SimulateOverprint this region holds the pixels whose last fill or image had spot colours.
    ps_owner<region*> spot_area;
    spot_marks spots; // Those marks were painted on these.

    struct {
        bool open = false;
        ps_owner<region*> clip;
        slanted_image slanted;                      // It keeps the rows of an image that lies at an angle.
        std::vector<uint8_t> narrow, pixels;        // Rows pass through these on their way to the writers.
        std::vector<band_writer>* planes = nullptr; // The compositor's planes may take the place of the writers.
    } image;

    // This memory holds one band of all planes, and is used again for the next band.
    uint8_t* pixels = nullptr;
    int64_t pixel_bytes = 0;

    // This has the plate mask of each entry of `planes`. When it is empty, all planes take every mark.
    std::vector<uint8_t> format_masks;
    int32_t hard_edges = 0; // This many brackets of control::aliased_begin are open.
};

// Makes the writers for the band that `page.band` describes. Without a band they hold the whole page, or no pixels at
// all if the page is recorded.
rip_status page_build_writers(rip_context* ctx, page_state& page);
void page_free_writers(rip_context* ctx, page_state& page);
rip_status page_move_band(rip_context* ctx, page_state& page, int32_t dx, int32_t dy);

// Returns the pixels that a path covers where marks have hard edges, between control::aliased_begin and aliased_end, as
// a path to clip with. They are known only within the clip. Upright rectangles end at the nearest border of output
// pixels, unless all that they touch is asked for. Returns null when memory is short.
ps_owner<rip_path*> page_hard_shape(rip_context* ctx, rip_path* path, fill_rule rule, bool all_touched);

} // namespace rip
