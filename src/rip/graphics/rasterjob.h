// Output devices that deliver pixels. "@page" paints into the planes; a job takes their rows, from the top of the page
// down, a band or a whole page at a time.
#pragma once

#include "rip/graphics/output.h"
#include "rip/graphics/page.h"

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

// The options behind an output type's name. Lengths in inches, or negated in pixels.
struct job_options {
    bool roll = false, ignore_bbox = false, auto_bbox = false;
    bool palette = false, interleaved = false, parallel = false; // which planes there are
    bool manages_colour = false, error_diffusion = false, devicen = false, mask = false;
    double width = 0, height = 0, dpi = 300;
    int32_t bits = 1, granularity = 0, aa_factor = 0, supersample = 4;
    int32_t first_row = 0, rows = 0; // output rows from the top: the only ones that are made; no rows: all
    int64_t band_size = 0, buffer_size = 0, total_size = 0;
    std::string file_name, format, temp, filter;
    double write_white = 0, threshold_low = 16384, threshold_high = 49150;
    uintptr_t buffer = 0;
    uint32_t stride = 0, pixel_stride = 0, reverse_components = 0;
};

// `known`: the keys that the type has, a space after each. False: another one was given, and `strict` minds.
bool job_options_parse(rip_context* ctx, const char* text, std::string_view known, bool strict, job_options& options);

class raster_job {
public:
    explicit raster_job(job_options given);
    virtual ~raster_job() = default;
    raster_job(const raster_job&) = delete;
    raster_job& operator=(const raster_job&) = delete;

    // What the device can do, for its page record.
    virtual void describe(page_params& page) const;
    // Takes or leaves device keys (null: none).
    virtual rip_status device_keys(rip_context* ctx, page_output& output, page_params& page, ps_dict* keys);
    virtual rip_status begin_page(rip_context* ctx, page_output& output, const pixel_box& area) = 0;
    virtual rip_status write_rows(rip_context* ctx, page_output& output, int32_t y0, int32_t y1) = 0;
    virtual rip_status end_page(rip_context* ctx, page_output& output) = 0;
    virtual void drop_page(rip_context* ctx) = 0; // after an error

    job_options options;
    int32_t width = 0, height = 0; // of the page, in output pixels
    int32_t scale = 1;             // pixels that are painted for each output pixel and direction
    int32_t default_band = 2000000;
    uint8_t sep_models = 0, composite_models = 0, process_model = 0;
    uint32_t page_flags = 0;
    bool page_open = false;

protected:
    // Takes HWResolution out of the keys, or answers `handled` when it has to stay.
    rip_status take_resolution(rip_context* ctx, page_params& page, ps_dict* keys) const;
};

// Planes that a raster back-end writes.
class plane_job : public raster_job {
public:
    plane_job(job_options given, const char* default_file);
    rip_status open(rip_context* ctx, const char* text); // the back-end that the options name

    rip_status begin_page(rip_context* ctx, page_output& output, const pixel_box& area) override;
    rip_status write_rows(rip_context* ctx, page_output& output, int32_t y0, int32_t y1) override;
    rip_status end_page(rip_context* ctx, page_output& output) override;
    void drop_page(rip_context* ctx) override;

protected:
    // For jobs that write other pixels than the painted ones. make_planes fills `written`; convert turns painted rows
    // into its rows and tells which (none: y0 = y1).
    virtual rip_status make_planes(rip_context* ctx, page_output& output);
    virtual rip_status convert(rip_context* ctx, const page_output& output, int32_t& y0, int32_t& y1);

    pixel_box area{}; // of the page, in painted pixels
    std::vector<band_writer*> written;

private:
    std::unique_ptr<raster_output> target;
    plane_set planes;
};

// Makes the job the current output device. `whole_page`: without a display list. `filter` stands in front of "@page";
// null: none but the colour management that the options ask for.
rip_status raster_job_install(rip_context* ctx, std::unique_ptr<raster_job> job, std::vector<plane_format> planes,
                              bool whole_page, const char* filter = nullptr);

// The field of a band format that holds the bits per pixel.
constexpr uint32_t format_depth(int bits) { return static_cast<uint32_t>(bits) << 23; }

// Pixels with this bit in their format grow with the ink, not with the light.
inline constexpr uint32_t format_counts_ink = 0x400;
// NegativePrint doesn't invert planes with this bit in their format.
inline constexpr uint32_t format_ignores_negative = 0x800;
// A format with this in place of a colour model takes the page's.
inline constexpr uint32_t format_model_of_page = 15;

// Returns the format that stands for one plane for each plate of the page.
constexpr uint32_t plates_format(int bits) {
    return format_depth(bits) | bw_band | bw_separation | bw_colorant_index | format_model_of_page |
           (bits == 1 ? format_counts_ink : 0);
}

} // namespace rip
