// What the back-ends that write files share.
#pragma once

#include "rip/kernel/dict.h"
#include "rip/kernel/file.h"
#include "rip/raster/backend.h"

#include <memory>
#include <span>
#include <utility>
#include <vector>

namespace rip {

// Makes the plane's file name from the device's pattern. In that, "%d" is the page number and may have a width, and
// "%s" is the plate.
rip_status plane_file_name(rip_context* ctx, const plane_info& info, std::string& name);

struct channel_layout {
    int32_t channels;
    int32_t bits; // of each channel
};
channel_layout channels_of(int32_t bits_per_pixel);

// Returns the value of the TIFF tag PhotometricInterpretation for a plane of this depth.
uint16_t tiff_photometric(const plane_info& info);

// A composite plane has its samples in the order of the plates, and may count light where it holds inks. Files want red
// or cyan first, and amounts of ink.
void samples_to_file_order(const band_writer& band, std::span<uint8_t> pixels);

using backend_open = rip_status(rip_context* ctx, const char* format, const char* options,
                                std::unique_ptr<raster_output>& output);
backend_open tiff_output_open, pdf_output_open, libtiff_output_open;

// A file plane converts rows to the layout of files and writes them one after another.
class file_plane : public raster_plane {
public:
    file_plane(rip_context* context, const plane_info& info);
    ~file_plane() override;

    rip_status create_file(const plane_info& info);
    // Everything that is written from now on goes through this encoding filter.
    rip_status add_filter(ps_value name, ps_dict* params);
    rip_status write(const void* data, size_t size);
    // Closes the filter. What is written next goes to the file itself.
    rip_status end_filter();

    rip_status write_rows(rip_context* ctx, const band_writer& band, int32_t y0, int32_t y1) override;
    rip_status finish(rip_context* ctx) override;

protected:
    virtual bool keeps_plate_order() const { return false; }
    // A format may change each row here, just before it is written.
    virtual void finish_row(uint8_t*, int64_t) {}
    rip_context* ctx;
    ps_holder target, filter;
    int32_t width, height, bits;
    std::vector<uint8_t> rows;

private:
    rip_status close(rip_status status);
};

// The output of a format whose planes are made with its options, and write the start of their file in start().
template<class Plane, class Options> class file_output final : public raster_output {
public:
    explicit file_output(const Options& chosen) : options(chosen) {}
    rip_status begin_plane(rip_context* ctx, const plane_info& info, std::unique_ptr<raster_plane>& plane) override {
        auto made = std::make_unique<Plane>(ctx, info, options);
        const rip_status status = made->start(info);
        if (!failed(status))
            plane = std::move(made);
        return status;
    }

private:
    const Options options;
};

} // namespace rip
