// What "@page" (the device at the end of the chain that rasterises the page) shares with output devices, with the
// transparency compositor and with the loop over bands.
#pragma once

#include "rip/graphics/pagerecord.h"
#include "rip/graphics/region.h"
#include "rip/kernel/dict.h"
#include "rip/raster/band_writer.h"

#include <cstdint>
#include <vector>

namespace rip {

struct band_frame;
struct display_list;
struct page_output;

// "@page" answers control requests by calling these functions of the output device. Any of them may be null.
struct output_callbacks {
    // For control::make_page_params it returns the dictionary with its page_params, or null on failure.
    ps_owner<ps_dict*> (*make_params)(rip_context*, page_output*) = nullptr;
    // For control::page_start it finishes what is open and starts the next page. Without it "@page" starts the page.
    rip_status (*end_page)(rip_context*, page_output*, int64_t argument) = nullptr;
    // For control::page_output it renders and writes the page.
    rip_status (*output_page)(rip_context*, page_output*, int32_t copies, bool erase, int32_t page) = nullptr;
    // For control::device_keys it removes the keys of setpagedevice that the device accepts.
    rip_status (*params_hook)(rip_context*, page_output*, page_params*, ps_dict* keys) = nullptr;
    void (*close)(rip_context*, page_output*) = nullptr; // frees `job`
};

// This is the part of the private data of "@page" that the output device, the display list and the band loop see.
// control::output_state returns it.
struct page_output {
    output_callbacks callbacks{};
    void* job = nullptr; // the output device's own

    std::vector<plane_format> planes;
    std::vector<band_writer*> writers; // they paint the current band
    std::vector<uint8_t> plate_masks;  // one for each writer
    uint8_t plate_mask = 0;            // the plates that the next marks go to, or 0 for all
    // Only these rows of a recorded page, counted from its top, are rendered. With `rows` 0 all of them are.
    int32_t first_row = 0, rows = 0;
    bool recorded = false;    // the page is kept in a display list
    bool setup_needed = true; // the writers must be built again before the next erase

    ps_owner<region*> page_clip; // the clip within the band
    ps_owner<region*> band_region;
    band_frame* band = nullptr; // while a band is rendered
};

using dl_band_callback = rip_status(rip_context*, band_frame*);

// Tells what a band has a compositor for.
enum class band_compositing : uint8_t {
    none,
    colours, // The marks are opaque, but their colours pass through the blending space of the page's group.
    marks,
};

// This is the state of the loop over a page's bands.
struct band_frame {
    page_output* output;
    int32_t copies;
    bool erase;
    int32_t page;
    display_list* list;  // The list is counted.
    int32_t band_height; // "@page" sets the height.
    int32_t y0, y1, x0, shift_x;
    int32_t band_index, separation;
    band_compositing compositing; // in the current band
    uint64_t memory;              // The bands' rasters may take this many bytes.
    pixel_box area;               // This part of the page is rendered.
    dl_band_callback* next_band;
};

} // namespace rip
