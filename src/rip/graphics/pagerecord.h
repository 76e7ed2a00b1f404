// The record that travels with the page-device dictionary: what devices and marks know of the page.
#pragma once

#include "rip/graphics/matrix.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/value.h"

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace rip {

struct rip_path;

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

    float screen_frequency = 0;   // in lines per inch; 0 until it is known
    float pixels_per_line = 0;    // the resolution divided by it
    int32_t super_cell_limit = 0; // cells below this area may be doubled
    float stroke_floor = 0;       // thinnest stroke in pixels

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

inline page_params* page_params_of(const ps_dict* dict) { return static_cast<page_params*>(dict->represents); }

// A format word describes a plane. Its bits 23 to 29 hold the bits per pixel.
enum bw_format : uint32_t {
    bw_model = 0x1F,      // a process_model
    bw_separation = 0x20, // each pixel holds the level of one colorant
    bw_composite = 0x40,  // additive components
    bw_composite_cmyk = 0x80,
    bw_polarity = 0xC00, // which planes are stored inverted
    bw_band = 0x1000,    // every format has this bit
    bw_fixed_planes = 0x8000,
    bw_register = 0x10000, // the buffer moves with the display list's memory
    bw_alloc = 0x20000,    // the writer makes its own buffer
    bw_interleaved = 0x40000,
    bw_colorant_index = 0x780000, // a separation's place in the colour's levels; 8 if it is found by name
    bw_key = 0xFF8073E0,          // what bw_depth_table compares
};
constexpr int bw_format_bits(uint32_t format) { return static_cast<int>(format >> 23 & 0x7F); }
// Returns the bits per pixel as the field of a band format.
constexpr uint32_t format_depth(int bits) { return static_cast<uint32_t>(bits) << 23; }

// Pixels with this bit in their format grow with the ink, not with the light.
inline constexpr uint32_t format_counts_ink = 0x400;
// NegativePrint doesn't invert planes with this bit in their format.
inline constexpr uint32_t format_ignores_negative = 0x800;
// A format with this in place of a colour model takes the page's.
inline constexpr uint32_t format_model_of_page = 15;

// An output device describes its planes by sending an array of these with control::set_planes.
struct plane_format {
    uint32_t format;   // bw_format
    ps_value colorant; // 0 if it follows from the format
    uint8_t* buffer;   // null if "@page" is to provide the memory
    int64_t stride, size;
};

} // namespace rip
