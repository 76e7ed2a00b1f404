// Where finished planes go: files of several formats, or the host's memory. OutputDevice's `format=` option chooses
// one.
#pragma once

#include "rip/kernel/value.h"
#include "rip/raster/band_writer.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

namespace rip {

struct plane_info {
    std::string file_pattern; // with places for the page number, the plate's name and its number
    int32_t page;
    ps_value plate;        // the name of the colorant, or null
    int32_t width, height; // pixels
    int32_t bits_per_pixel;
    float x_resolution, y_resolution;     // pixels per inch
    bool has_opacity = false;             // The fourth channel is the opacity of the other three, which are RGB.
    std::optional<size_t> plate_number{}; // The plates of a raster page count from 0.
};

// A raster plane writes one plane of one page. Destroying it before finish() drops what was written.
class raster_plane {
public:
    virtual ~raster_plane() = default;
    // Writes the band's device rows from y0 up to y1. Bands arrive from the top of the page down.
    virtual rip_status write_rows(rip_context* ctx, const band_writer& band, int32_t y0, int32_t y1) = 0;
    virtual rip_status finish(rip_context* ctx) = 0;
};

class raster_output {
public:
    virtual ~raster_output() = default;
    virtual rip_status begin_plane(rip_context* ctx, const plane_info& info, std::unique_ptr<raster_plane>& plane) = 0;
    // Returns true if pixels that are numbers of colours arrive as they are. Other outputs get the colours.
    virtual bool takes_colour_numbers() const { return false; }
};

// `format` is the option's text, `options` the whole OutputDevice string.
struct raster_backend {
    // The first row whose prefix begins the format text is taken. When none does, it is the first row of all.
    const char* prefix;
    rip_status (*open)(rip_context* ctx, const char* format, const char* options,
                       std::unique_ptr<raster_output>& output);
};
extern const raster_backend raster_backend_table[]; // ended by an empty row

// Returns the host's buffer of this number, or null when it has lent none.
uint8_t* output_host_buffer(const rip_context* ctx, int64_t number);

// Converts rows to the layout of files, in which the first pixel lies in the highest bits and pixels of 24 and 48 bits
// are packed. `target` holds `rows` rows of (bits * width + 7) / 8 bytes without padding.
void rows_to_file_order(const uint8_t* source, int64_t source_stride, uint8_t* target, int32_t bits, int32_t width,
                        int32_t rows);

} // namespace rip
