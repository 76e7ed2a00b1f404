// Output devices that deliver pixels. "@page" paints into the planes; a job takes their rows, from the top of the page
// down, a band or a whole page at a time.
#pragma once

#include "rip/graphics/colour.h"
#include "rip/graphics/pagerecord.h"
#include "rip/page/output.h"

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

// These are the options that follow an output type's name. A length is in inches, or in pixels if it is negative.
struct job_options {
    bool roll = false, ignore_bbox = false, auto_bbox = false;
    bool palette = false, interleaved = false, parallel = false; // These say which planes there are.
    bool manages_colour = false, error_diffusion = false, devicen = false, mask = false;
    double width = 0, height = 0, dpi = 300;
    int32_t bits = 1, granularity = 0, aa_factor = 0, supersample = 4;
    // Only these output rows, counted from the top, and these columns are made. With `rows` or `columns` 0 all are.
    int32_t first_row = 0, rows = 0, first_column = 0, columns = 0;
    int64_t band_size = 0, buffer_size = 0, total_size = 0;
    std::string file_name, format, temp, filter;
    double write_white = 0, threshold_low = 16384, threshold_high = 49150;
    int32_t buffer = -1; // one of the host's: see output_host_buffer
    uint32_t stride = 0, pixel_stride = 0, reverse_components = 0;
};

// `known` lists the keys that the type has, with a space after each. Returns false when the resolution is not positive,
// or when `strict` is set and the text has another key.
bool job_options_parse(rip_context* ctx, const char* text, std::string_view known, bool strict, job_options& options);

class raster_job {
public:
    explicit raster_job(job_options given);
    virtual ~raster_job() = default;
    raster_job(const raster_job&) = delete;
    raster_job& operator=(const raster_job&) = delete;

    // Fills a new page record with what the device can do.
    virtual void describe(page_params& page) const;
    // Removes the keys that the device accepts. `keys` is null when a saved page device comes back.
    virtual rip_status device_keys(rip_context* ctx, page_output& output, page_params& page, ps_dict* keys);
    virtual rip_status begin_page(rip_context* ctx, page_output& output, const pixel_box& area) = 0;
    virtual rip_status write_rows(rip_context* ctx, page_output& output, int32_t y0, int32_t y1) = 0;
    virtual rip_status end_page(rip_context* ctx, page_output& output) = 0;
    // Gives the page up after an error.
    virtual void drop_page(rip_context* ctx) = 0;

    job_options options;
    int32_t width = 0, height = 0; // The page has this size in output pixels.
    int32_t scale = 1;             // This many pixels are painted for each output pixel and direction.
    int32_t default_band = 2000000;
    uint8_t sep_models = 0, composite_models = 0, process_model = 0;
    uint32_t page_flags = 0;
    bool page_open = false;

protected:
    // Takes HWResolution out of the keys, or answers `handled` when it has to stay.
    rip_status take_resolution(rip_context* ctx, page_params& page, ps_dict* keys) const;
};

// A plane job hands each plane to a raster back-end.
class plane_job : public raster_job {
public:
    plane_job(job_options given, const char* default_file);
    // Opens the back-end that the options name. `text` is the whole OutputDevice string.
    rip_status open(rip_context* ctx, const char* text);

    rip_status begin_page(rip_context* ctx, page_output& output, const pixel_box& area) override;
    rip_status write_rows(rip_context* ctx, page_output& output, int32_t y0, int32_t y1) override;
    rip_status end_page(rip_context* ctx, page_output& output) override;
    void drop_page(rip_context* ctx) override;

protected:
    // Jobs that write other pixels than the painted ones override these. make_planes fills `written`. convert turns
    // painted rows into written ones, and changes y0 and y1 to their range, which may be empty.
    virtual rip_status make_planes(rip_context* ctx, page_output& output);
    virtual rip_status convert(rip_context* ctx, const page_output& output, int32_t& y0, int32_t& y1);

    pixel_box area{}; // This is the area of the page in painted pixels.
    std::vector<band_writer*> written;

private:
    std::unique_ptr<raster_output> target;
    plane_set planes;
};

// Makes the job the current output device. With `whole_page` it works without a display list. `filter`, if given,
// stands in front of "@page", behind the colour management that the options may ask for.
rip_status raster_job_install(rip_context* ctx, std::unique_ptr<raster_job> job, std::vector<plane_format> planes,
                              bool whole_page, const char* filter = nullptr);

// Returns the format that stands for one plane for each plate of the page.
constexpr uint32_t plates_format(int bits) {
    return format_depth(bits) | bw_band | bw_separation | bw_colorant_index | format_model_of_page |
           (bits == 1 ? format_counts_ink : 0);
}

} // namespace rip
