// Output types that write each plane through a raster back-end.
#include "rip/graphics/gstate.h"
#include "rip/page/errordiffusion.h"
#include "rip/page/page.h"
#include "rip/graphics/pagerecord.h"
#include "rip/page/rasterjob.h"

#include <algorithm>
#include <utility>

namespace rip {

// ----- planes as they were painted

plane_job::plane_job(job_options given, const char* default_file) : raster_job(std::move(given)) {
    if (options.file_name.empty())
        options.file_name = default_file;
}

// It must run before begin_page, which dereferences the target that it sets. The function install
// calls it before it hands the job over.
rip_status plane_job::open(rip_context* ctx, const char* text) {
    return output_open(ctx, options.format.c_str(), text, target);
}

// By default `written` stays empty, so that the painted planes go out as they are and write_rows
// doesn't call convert.
rip_status plane_job::make_planes(rip_context*, page_output&) { return rip_status::ok; }
rip_status plane_job::convert(rip_context*, const page_output&, int32_t&, int32_t&) { return rip_status::ok; }

namespace {

// The planes that are written stand in for the painted ones.
class stand_in {
public:
    // It swaps the two lists and not the pixels. Nothing happens if no other planes were made. The
    // choice is kept in `on`, because after the swap `b` holds the painted planes.
    stand_in(page_output& output, std::vector<band_writer*>& written) : a(output.writers), b(written), on(!b.empty()) {
        if (on)
            a.swap(b);
    }
    // The painted planes return to the page on each way out of the scope, also after an error.
    ~stand_in() {
        if (on)
            a.swap(b);
    }
    // A copy would swap the lists once more when it ends.
    stand_in(const stand_in&) = delete;
    stand_in& operator=(const stand_in&) = delete;

private:
    std::vector<band_writer*>&a, &b;
    bool on;
};

} // namespace

rip_status plane_job::begin_page(rip_context* ctx, page_output& output, const pixel_box& whole) {
    // make_planes may read the area, as that of screened_job does for the width of its planes, so
    // this comes first.
    area = whole;
    RETURN_IF_FAILED(make_planes(ctx, output));
    const stand_in guard(output, written);
    // The back-end gets a box that starts at zero, in scaled pixels. The division drops a
    // remainder: at a scale of 2, a width of 4961 becomes 2480.
    const pixel_box box{0, (area.x1 - area.x0) / scale, 0, (area.y1 - area.y0) / scale};
    return planes_begin_page(ctx, output, *target, options.file_name, &box, planes, scale);
}

rip_status plane_job::write_rows(rip_context* ctx, page_output& output, int32_t y0, int32_t y1) {
    // convert reads the painted planes from output.writers and fills those in `written`, so it has
    // to run before the guard swaps the two. It gets y0 and y1 by reference and may change them;
    // when no rows remain, nothing is written.
    if (!written.empty())
        RETURN_IF_FAILED(convert(ctx, output, y0, y1));
    const stand_in guard(output, written);
    return y0 < y1 ? planes_write_band(ctx, output, planes, y0, y1) : rip_status::ok;
}

rip_status plane_job::end_page(rip_context* ctx, page_output&) {
    // The page's planes are dropped even if the back-end fails to finish, and its status is still
    // the one returned.
    const rip_status status = planes_end_page(ctx, planes);
    drop_page(ctx);
    return status;
}

void plane_job::drop_page(rip_context* ctx) {
    planes.clear();
    // The list is emptied before its writers are destroyed, so a second call, such as one after
    // end_page, finds nothing to free.
    for (band_writer* w : std::exchange(written, {}))
        bw_destroy(ctx, w);
}

namespace {

// ----- screened by error diffusion

class screened_job final : public plane_job {
public:
    using plane_job::plane_job;

protected:
    rip_status make_planes(rip_context* ctx, page_output& output) override {
        if (!options.error_diffusion)
            return rip_status::ok;
        // The first plane sets the layout for the rest, so there must be at least one, and they
        // must share one depth.
        const band_writer* first = output.writers.front();
        components = first->bpp / 8;
        // Pixels of 24 bits have three components but lie four bytes apart, so the step differs
        // from the number of components there.
        step = first->bpp == 24 ? 4 : components;
        const auto count = static_cast<int32_t>(output.writers.size());
        // Each component of each plane has a channel of its own: four plates of 8 bits need four,
        // and so does one plane of 32 bits. convert counts them in the same way.
        RETURN_IF_FAILED(diffusion.begin(ctx, first->x1 - first->x0, count * components));
        bits = diffusion.levels() == 1 ? 1 : 4;
        // Only planes with one component are packed. Without separation models, more than 4 levels
        // keep their bytes too: 15 levels give 4 bits for plates, but bytes for a composite page.
        if (components > 1 || (!sep_models && diffusion.levels() > 4))
            bits = 0;
        for (const band_writer* w : output.writers) {
            // Packed levels go out as gray of 1 or 4 bits, whatever the painted format was.
            // Otherwise the painted format is kept, so that convert can copy the rows unchanged.
            // No buffer is passed below, hence bw_alloc.
            const uint32_t format =
                bits ? format_depth(bits) | bw_alloc | bw_band | bw_separation | model_gray : w->format | bw_alloc;
            band_writer* made = nullptr;
            RETURN_IF_FAILED(
                bw_create(ctx, {format, w->colorant, nullptr, 0, 0, 0, area.x1 - area.x0, 0, w->y1 - w->y0}, made));
            // Each plane is listed as soon as it exists, so that drop_page can free it if a later
            // one fails.
            written.push_back(made);
        }
        return rip_status::ok;
    }

    rip_status convert(rip_context*, const page_output& output, int32_t& y0, int32_t& y1) override {
        const int32_t rows = y1 - y0;
        for (size_t i = 0; i < written.size(); ++i) {
            const band_writer* w = output.writers[i];
            const int32_t width = w->x1 - w->x0;
            // Memory begins with the highest row of the band, y1 - 1, and goes down from there.
            uint8_t* top = w->row(y1 - 1);
            // The levels replace the painted bytes in place, and the packing or copying below
            // reads them from there.
            diffusion.screen({top, width, rows, w->stride, components, step}, static_cast<int32_t>(i) * components);
            band_writer* out = written[i];
            out->y0 = y0;
            out->y1 = y1;
            // This puts row y1 - 1 at the start of the buffer: for y1 = 700 the bias is -699, and
            // 699 - 699 = 0. The planes are filled from their start for each band, so their
            // position must follow the band.
            out->row_bias = 1 - y1;
            // The copy takes whole strides, and so relies on both planes having the same one.
            if (bits)
                pack_levels(top, w->stride, out->buffer, out->stride, width, rows, bits);
            else
                std::copy_n(top, w->stride * rows, out->buffer);
        }
        // This moves on once for the band, after the last plane, because all planes screen the
        // same rows.
        diffusion.advance(rows);
        return rip_status::ok;
    }

private:
    error_diffusion diffusion;
    int32_t components = 1, step = 1;
    int bits = 0; // of the screened pixels; 0: they keep their bytes
};

// ----- the types

constexpr const char* file_for_plates = "%%os%%drun%03d.%s";
// The doubled percent signs are for a printf-style expansion: the number 7 gives %os%drun007.out.
// The name for plates takes a string as well.
constexpr const char* file_for_pages = "%%os%%drun%03d.out";

// One plane with all components of a pixel; gray up to 16 bits.
uint32_t composite_format(const job_options& o, uint8_t& model) {
    const uint32_t format = format_depth(o.bits) | bw_band;
    // With a palette, 16 bits fall through to CMYK at the end. Gray is a separation without a
    // colorant here, and `settle` gives it the name Gray. Only its 1-bit form counts ink, which
    // makes page_build_writers invert it.
    if (o.bits == 1 || o.bits == 4 || o.bits == 8 || (o.bits == 16 && !o.palette)) {
        model = model_gray;
        return format | bw_separation | model | (o.bits == 1 ? format_counts_ink : 0);
    }
    if (o.bits == 24 || o.bits == 48) {
        model = model_rgb;
        return format | bw_composite | model;
    }
    model = model_cmyk;
    return format | bw_composite_cmyk | model | format_counts_ink;
}

// The target is opened while the job is still owned here; a failure destroys the job and installs
// nothing. The single format names no colorant and no buffer, so the page supplies the pixels.
template<class Job>
rip_status install(rip_context* ctx, const char* text, std::unique_ptr<Job> job, uint32_t format, bool whole_page) {
    RETURN_IF_FAILED(job->open(ctx, text));
    return raster_job_install(ctx, std::move(job), {{format, {}, nullptr, 0, 0}}, whole_page);
}

// The plate of each colorant as a plane of its own.
rip_status open_band_separation(rip_context* ctx, const char* text) {
    job_options o;
    if (!job_options_parse(ctx, text,
                           "roll ignorebbox autobbox width= height= dpi= bits= granularity= palette bandsize= "
                           "bufsize= totalsize= filename= format= interleaved parallel temp= cc eds dn firstrow= rows= "
                           "firstcolumn= columns= ",
                           false, o))
        return rip_status::configurationerror;
    // Screening starts from the depth that contone_bits picks for the one asked for. Zero means
    // that there is none, and a palette can't be combined with it.
    if (o.error_diffusion) {
        o.bits = contone_bits(o.bits);
        if (o.palette || !o.bits)
            return rip_status::configurationerror;
    }
    uint32_t format = plates_format(o.bits);
    // This replaces the plate format altogether: palette pixels of more than 8 bits are composite,
    // RGB at 24 bits and CMYK at other depths.
    if (o.palette && o.bits > 8)
        format = format_depth(o.bits) | bw_band |
                 (o.bits == 24 ? bw_composite | uint32_t{model_rgb} : bw_composite_cmyk | uint32_t{model_cmyk});
    // place_rows then sets the planes' rows side by side: four planes with rows of 104 bytes get a
    // stride of 416 and the offsets 0, 104, 208 and 312.
    if (o.interleaved)
        format |= bw_interleaved;
    if (o.parallel)
        format |= bw_fixed_planes;
    auto job = std::make_unique<screened_job>(o, file_for_plates);
    // These models are not zero, which also lets make_planes pack more than 4 levels into 4 bits.
    job->sep_models = o.devicen ? uint8_t{model_devicen} : uint8_t{model_rgb | model_gray | model_cmyk};
    job->composite_models = model_gray;
    job->process_model = o.devicen ? model_devicen : model_cmyk;
    job->page_flags = PD_HONOUR_ORDER | PD_ANY_SEPARATION_NAMES;
    return install(ctx, text, std::move(job), format, false);
}

rip_status open_page_separation(rip_context* ctx, const char* text) {
    job_options o;
    if (!job_options_parse(ctx, text, "width= height= dpi= bits= granularity= filename= format= cc ", true, o))
        return rip_status::configurationerror;
    auto job = std::make_unique<plane_job>(o, file_for_plates);
    job->sep_models = model_rgb | model_gray | model_cmyk;
    job->composite_models = model_gray;
    job->process_model = model_cmyk;
    job->page_flags = PD_HONOUR_ORDER | PD_ANY_SEPARATION_NAMES | PD_FIXED_PLANES;
    return install(ctx, text, std::move(job), plates_format(o.bits) | bw_fixed_planes, true);
}

rip_status open_band(rip_context* ctx, const char* text) {
    job_options o;
    if (!job_options_parse(ctx, text,
                           "roll ignorebbox autobbox width= height= dpi= bits= granularity= bandsize= bufsize= "
                           "totalsize= filename= format= temp= cc eds ",
                           true, o))
        return rip_status::configurationerror;
    if (o.error_diffusion)
        o.bits = contone_bits(o.bits);
    // This catches a depth that contone_bits has turned down as well as one that was zero from the
    // start.
    if (!o.bits)
        return rip_status::configurationerror;
    auto job = std::make_unique<screened_job>(o, file_for_pages);
    // composite_format also sets process_model, so the next line must come after it.
    const uint32_t format = composite_format(o, job->process_model);
    job->composite_models = job->process_model;
    job->page_flags = PD_HONOUR_ORDER | PD_CHECK_ORDER;
    return install(ctx, text, std::move(job), format, false);
}

class page_job final : public plane_job {
public:
    using plane_job::plane_job;
    void describe(page_params& page) const override {
        plane_job::describe(page);
        // This follows the base class's call so that the value from the options is the one that
        // stays.
        page.stroke_floor = static_cast<float>(options.write_white);
    }
};

rip_status open_page(rip_context* ctx, const char* text) {
    job_options o;
    if (!job_options_parse(ctx, text,
                           "width= height= dpi= bits= granularity= writewhite= palette filename= format= cc ", true, o))
        return rip_status::configurationerror;
    auto job = std::make_unique<page_job>(o, file_for_pages);
    const uint32_t format = composite_format(o, job->process_model);
    job->composite_models = job->process_model;
    return install(ctx, text, std::move(job), format, true);
}

// ----- into memory of the host

class direct_job final : public raster_job {
public:
    // The pixels belong to the host: the job neither allocates nor frees them, and they must last
    // as long as it paints.
    direct_job(const job_options& given, uint8_t* pixels) : raster_job(given), buffer(pixels) {}

    rip_status begin_page(rip_context*, page_output&, const pixel_box& whole) override {
        area = whole;
        return rip_status::ok;
    }
    rip_status write_rows(rip_context*, page_output& output, int32_t y0, int32_t y1) override {
        // open_direct installs a single composite format, so the first writer has the whole pixel.
        const band_writer& w = *output.writers.front();
        const auto width = static_cast<size_t>(area.x1 - area.x0);
        const size_t stride = options.stride, step = options.pixel_stride;
        const bool turned = options.reverse_components;
        for (int32_t y = y1 - 1; y >= y0; --y) {
            const uint8_t* from = w.row(y);
            // The highest row of the page comes first in the host's memory: with area.y1 = 800,
            // row 799 goes to offset 0 and row 790 to 9 strides.
            uint8_t* to = buffer + static_cast<size_t>(area.y1 - 1 - y) * stride;
            switch (w.bpp) {
            case 1:
                rows_to_file_order(from, w.stride, to, 1, static_cast<int32_t>(width), 1);
                break;
            case 8:
                // Packed bytes are cut at the host's stride, so that a shorter row doesn't run
                // into the next one.
                if (step == 1)
                    std::copy_n(from, std::min(stride, width), to);
                else
                    for (size_t x = 0; x < width; ++x)
                        to[x * step] = from[x];
                break;
            case 24:
            case 32: {
                const size_t components = w.bpp / 8;
                // Packed pixels are cut to whole ones: a stride of 300 bytes holds 100 of three
                // components.
                const size_t pixels = step == components ? std::min(width, stride / components) : width;
                // The source has four bytes for each pixel at both depths. Reversed, bytes 0, 1, 2
                // of a 24-bit pixel arrive as 2, 1, 0. With a step of 4, the host's fourth byte is
                // left alone.
                for (size_t x = 0; x < pixels; ++x)
                    for (size_t c = 0; c < components; ++c)
                        to[x * step + c] = from[4 * x + (turned ? components - 1 - c : c)];
                break;
            }
            default:
                return rip_status::configurationerror;
            }
        }
        return rip_status::ok;
    }
    rip_status end_page(rip_context*, page_output&) override { return rip_status::ok; }
    void drop_page(rip_context*) override {}

private:
    uint8_t* const buffer;
    pixel_box area{};
};

rip_status open_direct(rip_context* ctx, const char* text) {
    job_options o;
    if (!job_options_parse(ctx, text,
                           "roll ignorebbox autobbox width= height= buffer= stride= pixelstride= reversecomponents= "
                           "dpi= bits= granularity= bufsize= temp= cc ",
                           true, o) ||
        !o.stride)
        return rip_status::configurationerror;
    uint8_t* const buffer = output_host_buffer(ctx, o.buffer);
    if (!buffer)
        return rip_status::configurationerror;
    auto job = std::make_unique<direct_job>(o, buffer);
    uint32_t format = composite_format(o, job->process_model);
    // Without this flag page_build_writers doesn't invert the plane for ink, so the host gets
    // 1-bit pixels in the opposite sense to those of "fileband".
    if (o.bits == 1)
        format &= ~format_counts_ink;
    job->composite_models = job->process_model;
    job->page_flags = PD_HONOUR_ORDER | PD_CHECK_ORDER;
    // There is no target to open, so this goes round the function install.
    return raster_job_install(ctx, std::move(job), {{format, {}, nullptr, 0, 0}}, false);
}

} // namespace

// The empty entry ends the table, so new types belong before it.
const output_type raster_output_types[] = {
    {"filebandseparation", open_band_separation},
    {"filepageseparation", open_page_separation},
    {"fileband", open_band},
    {"filebanddirect", open_direct},
    {"filepage", open_page},
    {},
};

} // namespace rip
