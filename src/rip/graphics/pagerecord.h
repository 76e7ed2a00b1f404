// The page device: the record that travels with the page-device dictionary, and what output devices give "@page" (the
// device at the end of the chain that rasterises the page).
#pragma once

#include "rip/colour/colour.h"
#include "rip/graphics/device.h"
#include "rip/graphics/matrix.h"
#include "rip/graphics/path.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/value.h"
#include "rip/raster/band_writer.h"

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace rip {

enum page_flags : uint32_t {
    PD_OUTPUT_PAGE = 0x2, // OutputPage is true
    PD_MANUAL_FEED = 0x4,
    PD_ALIGN_TOP = 0x8, // a page that is fed by hand lies at the top, not the bottom
    PD_ALIGN_RIGHT = 0x10,
    PD_COPYPAGE_OUTPUT = 0x20, // the page now output is a copypage
    PD_NO_MARGIN_SHIFT = 0x40, // Margins and PageOffset don't move the device box
    PD_ROLL_FED = 0x80,
    PD_MEDIA_AT_LEAST = 0x100, // a medium fits when it is at least as large as the page
    PD_NO_IMAGING_BBOX = 0x200,
    PD_AUTO_BBOX = 0x400, // the page is cropped to its marks
    PD_MIRROR = 0x800,
    PD_NEGATIVE = 0x1000,
    PD_PLACEMENT_IDENTITY = 0x2000,
    PD_SEPARATIONS = 0x4000,
    PD_FIXED_PLANES = 0x8000, // planes keep their colorants on every page
    PD_ANY_SEPARATION_NAMES = 0x10000,
    PD_CHECK_ORDER = 0x20000, // SeparationOrder is checked against the process model
    PD_HONOUR_ORDER = 0x40000,
    PD_OWN_SOURCES = 0x80000,
    PD_SOURCES_BY_KEY = 0x100000, // a requested InputAttributes may change the trays that exist
    PD_SOURCES_MERGE = 0x200000,  // it may add trays too
    PD_DUPLEX_CAPABLE = 0x400000,
    PD_DUPLEX = 0x800000,
    PD_TUMBLE = 0x1000000,
    PD_BACK_TURNED = 0x2000000, // back sides come turned
    PD_FIRST_SIDE = 0x4000000,  // the next page is a front side
    PD_SIGNATURE = 0x8000000,   // several pages share a sheet, each in a cell of its own
    PD_SIGNATURE_JOG = 0x10000000,
    PD_HALFTONED = 0x20000000, // some plane of the page is screened
    PD_DEFERRED_MEDIA = 0x40000000,
    PD_USE_CIE_COLOR = 0x80000000,
};

struct pixel_box {
    int32_t x0, x1, y0, y1; // ends exclusive

    bool operator==(const pixel_box&) const = default;
};

// A media source is the medium in one input tray. Its lengths are in points.
struct media_source {
    int32_t position = 0; // its key in InputAttributes
    float size[2] = {0, 0};
    float source_resolution[2] = {0, 0}; // 0 stands for the device's own
    pixel_box device_box{}, clip_box{};  // used when x0 < x1
    std::string media_color, media_type, media_class;
    float media_weight = 0; // 0 if none is given
    bool match_all = false, insert_sheet = false;
    int8_t leading_edge = -1; // negative if none is given
    int32_t priority = 0;     // the place in Priority, counted from 1; 0 if it isn't listed
};

// This record is what the engine made of a page-device dictionary. The dictionary holds it (ps_dict::represents), so
// every state that has the dictionary shares it.
struct page_params : ps_object {
    uint32_t pd_flags = 0;
    bool large_pages_follow_policy_3 = false; // pages above 14400 points are scaled to fit
    bool fixed_resolution = false;            // also on a roll, which otherwise takes any HWResolution

    int32_t size_policy = 0;            // the PageSize policy in force, 0 to 7
    int32_t media_position = INT32_MIN; // INT32_MIN if none is asked for
    float page_size[2] = {0, 0};        // the medium's size, after the orientation's swap
    float requested_size[2] = {0, 0};
    float resolution[2] = {0, 0};  // in pixels per inch; 0 until it is known
    pixel_box device_box{};        // the raster
    pixel_box imageable_box{};     // the initial clip
    int32_t samples_per_pixel = 1; // along each axis; pages that are smoothed are painted so much larger

    std::string media_color, media_type, media_class;
    float media_weight = 0;
    bool insert_sheet = false;
    uint8_t leading_edge = 255; // 255 if none is asked for
    std::vector<media_source> sources;
    media_source manual_source;
    std::vector<rip_matrix> signature_matrices;
    int32_t signature_cell = 0;

    float halftone_state[2] = {0, 0}; // the screen's frequency, and the resolution divided by it
    int32_t super_cell_limit = 0;     // cells below this area may be doubled
    float stroke_floor = 0;           // thinnest stroke in pixels

    std::vector<ps_value> separation_names; // SeparationColorNames
    std::vector<ps_value> plate_order;      // planes in output order
    // These are sets of process_model bits.
    uint8_t sep_models = 0, composite_models = 0; // what the device can separate, and render composite
    uint8_t process_models = 0;                   // the one in force
    uint8_t model_override = 0;                   // given to the gstate

    // The default colour spaces are indexed by their number of components (1, 3 or 4). Each is counted, or 0.
    std::array<ps_value, 5> default_spaces{};
    std::array<uint32_t, 5> default_codes{};

    int32_t page_count = 0; // the pages since the device was installed
    int32_t hw_page_count = 0;
    uint8_t orientation = 0, orientation_bias = 0;
    // The sizes of page and bands are multiples of these, unless they are 0.
    int32_t width_granule = 0, height_granule = 0, band_granule = 0;
    float page_offset[2] = {0, 0}, margins[2] = {0, 0}, image_shift[2] = {0, 0};
    int32_t copies = 1;
    int32_t serial = 0;
    int32_t max_separations = 0;

    rip_matrix orientation_matrix; // placement and rotation of the medium, in points
    rip_matrix placement_matrix;   // of the page image, in pixels
    rip_matrix default_matrix;     // points to pixels: what initmatrix sets

    // These are imageable_box and device_box as counted paths. In a signature the first is the current cell.
    rip_path* imaging_clip = nullptr;
    rip_path* device_rect = nullptr;

    page_params() : ps_object{} {}
};

// Makes a dictionary of this capacity with an empty record. Returns null when memory is short.
ps_dict* page_dict_new(rip_context* ctx, uint32_t capacity);
inline page_params* page_params_of(const ps_dict* dict) { return static_cast<page_params*>(dict->represents); }
bool page_params_release(rip_context* ctx, ps_object* object);

// An output device describes its planes by sending an array of these with control::set_planes.
struct plane_format {
    uint32_t format;   // bw_format
    ps_value colorant; // 0 if it follows from the format
    uint8_t* buffer;   // null if "@page" is to provide the memory
    int64_t stride, size;
};

struct page_output;

// "@page" answers control requests by calling these functions of the output device. Any of them may be null.
struct output_callbacks {
    // For control::make_page_params it returns the dictionary with its page_params, or null on failure.
    ps_dict* (*make_params)(rip_context*, page_output*) = nullptr;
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

    region* page_clip = nullptr;       // counted; the clip within the band
    region* band_region = nullptr;     // counted
    struct band_frame* band = nullptr; // while a band is rendered
};

// ----- the page device, for those who install output devices

// Sends control::forget_page: the first step of `restore`.
rip_status pd_flush(rip_context* ctx);
// Tells whether leaving the page device would lose a half-made sheet.
bool pd_page_pending(const gstate& current, const gstate& target);
// Pushes the frame that leaves the current page device and calls `install`. The frame holds a reference to `argument`
// (which may be null). `reinstate` is set when the device of a saved state comes back.
using pd_install = rip_status(rip_context*, ps_object* argument);
rip_status pd_change(rip_context* ctx, pd_install* install, ps_object* argument, bool reinstate, bool force_output);
// Computes the default matrix and makes it the current CTM.
rip_status pd_default_matrix(rip_context* ctx, page_params* page);
// Computes device_box and imageable_box.
rip_status pd_device_box(rip_context* ctx, page_params* page);
// Computes placement_matrix, and from it the CTM of every state that has this record.
rip_status pd_placement(rip_context* ctx, page_params* page);
rip_status pd_initclip(rip_context* ctx);
// Gives the current page's ImagingBBox in pixels, but not rounded to them. Returns false if it leaves out nothing.
bool pd_imaging_box(const rip_context& ctx, device_box& box);

// ----- output devices

// OutputDevice names an output type, and its options follow after semicolons. The open function pushes the device's
// chain and sets the callbacks of "@page". It returns configurationerror when the options make no sense.
struct output_type {
    const char* name;
    rip_status (*open)(rip_context*, const char* options);
};
// rip/tables.cpp defines this list, which ends with null. Each of its tables ends with an empty row.
extern const output_type* const output_type_tables[];
// Replaces the chain by "@page", which paints marks as they come, and pushes the filters in front of it. Their list
// ends with null, and the last one becomes the head. callbacks.close frees `job`, also after an error.
rip_status pd_output_install(rip_context* ctx, const output_callbacks& callbacks, void* job,
                             const char* const* filters);
rip_status pd_install_device(rip_context* ctx, ps_dict* request);

} // namespace rip
