// Output types that paint more pixels than they write: each written pixel is an average.
#include "rip/graphics/gstate.h"
#include "rip/kernel/numbers.h"
#include "rip/page/page.h"
#include "rip/graphics/pagerecord.h"
#include "rip/page/rasterjob.h"
#include "rip/raster/average.h"
#include "rip/raster/levels.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace rip {
namespace {

// Averages over `window` rows and columns around each block of `scale` by `scale` painted pixels.
struct reduction_filter {
    int32_t scale, window, before; // pixels of the window that lie above and left of the block
    std::vector<uint32_t> weights; // along one side
    uint64_t total;                // of all weights

    // The triangle spans two blocks along a side. With s = 4 its weights are 1 3 5 7 7 5 3 1,
    // `before` and after() are 2, and `total` is 32 * 32 = 1024. The box gives each pixel of the
    // block the weight 1, so its total is 16.
    reduction_filter(int32_t s, bool triangle) : scale(s), window(triangle ? 2 * s : s) {
        before = triangle ? (s + 1) / 2 : 0;
        uint64_t sum = 0;
        for (int32_t i = 0; i < window; ++i) {
            weights.push_back(triangle ? static_cast<uint32_t>(2 * std::min(i, window - 1 - i) + 1) : 1);
            sum += weights.back();
        }
        total = sum * sum;
    }
    int32_t after() const { return window - scale - before; }
};

// make_planes sets up the smaller planes and resets the row counters, then convert takes the bands
// from the top down and fills those planes. An `aa_factor` of 0 marks the "antialiased" type,
// whose resolution is fixed; the other type needs at least 1.
class reduced_job final : public plane_job {
public:
    reduced_job(job_options given, const char* default_file, int32_t painted, bool triangle)
        : plane_job(std::move(given), default_file), filter(painted, triangle) {
        scale = painted;
    }

    void describe(page_params& page) const override {
        plane_job::describe(page);
        page.samples_per_pixel = scale;
        page.fixed_resolution = options.aa_factor == 0;
        if (page.fixed_resolution)
            return;
        // Shaped blends get as many samples as a screen of this frequency could show.
        const char* text = std::getenv("D_AA_LPICONTROL");
        if (!text)
            return;
        // This counts painted pixels: 300 dpi at a scale of 4 gives 1200. UNSCALED then means a
        // limit of 150, with 8 pixels per line.
        const auto resolution = static_cast<float>(options.dpi * scale);
        float limit = 0;
        if (std::strcmp(text, "UNSCALED") == 0) {
            limit = resolution / static_cast<float>(scale) * 0.5F;
        } else {
            const char* const end = text + std::strlen(text);
            const auto [rest, error] = std::from_chars(text, end, limit); // strtof would follow the host's locale
            // A fraction is dropped, so 60.7 counts as 60. The negated test below also turns away
            // NaN.
            limit = std::trunc(limit);
            if (error != std::errc() || rest != end || !(limit > 0 && limit < resolution))
                return;
        }
        page.screen_frequency = limit;
        page.pixels_per_line = resolution / limit;
    }

    rip_status device_keys(rip_context* ctx, page_output& output, page_params& page, ps_dict* keys) override {
        float asked[2];
        // The page record holds the painted resolution: at a scale of 4, a request for 72 matches
        // 288. Another request returns before the base class sees the keys.
        if (options.aa_factor == 0 && keys && ps_get_float_array(ps_dict_get(keys, "HWResolution"_n), asked, 2)) {
            const auto s = static_cast<float>(scale);
            if (asked[0] * s != page.resolution[0] || asked[1] * s != page.resolution[1])
                return rip_status::ok; // the key stays: refused
            ps_dict_remove(ctx, keys, "HWResolution"_n);
        }
        RETURN_IF_FAILED(plane_job::device_keys(ctx, output, page, keys));
        if (options.aa_factor || options.bits != 32)
            return rip_status::ok;
        // Whether a 32-bit page is RGB or CMYK is settled once the base class has taken the keys.
        // The old kind is cleared from the format, so that ink counting does not stay on for RGB.
        const uint32_t kind =
            page.process_models == model_rgb ? uint32_t{bw_composite} : bw_composite_cmyk | format_counts_ink;
        uint32_t& format = output.planes[0].format;
        format = (format & ~(bw_separation | bw_composite | bw_composite_cmyk | format_counts_ink)) | kind;
        return rip_status::ok;
    }

protected:
    rip_status make_planes(rip_context* ctx, page_output& output) override {
        const int32_t w = (area.x1 - area.x0) / scale;
        // Blocks have to fill the height exactly, while a width that is no multiple of `scale` is
        // rounded down.
        if ((area.y1 - area.y0) % scale)
            return rip_status::rangecheck;
        for (const band_writer* painted : output.writers) {
            // What one strip gives, and rows that had to wait for it.
            const int32_t h = (painted->y1 - painted->y0 + filter.window) / scale + 1;
            // With 100 painted rows, a scale of 4 and a window of 8, `h` is 28: 25 rows for the
            // strip itself and room for those held back before.
            band_writer* made = nullptr;
            RETURN_IF_FAILED(
                bw_create(ctx, {painted->format | bw_alloc, painted->colorant, nullptr, 0, 0, 0, w, 0, h}, made));
            written.push_back(made);
        }
        kept.assign(written.size(), {});
        received = emitted = 0;
        premultiplies =
            options.aa_factor == 0 && options.bits == 32 && ctx->gs->page_device->process_models == model_rgb;
        return rip_status::ok;
    }

    rip_status convert(rip_context*, const page_output& output, int32_t& y0, int32_t& y1) override {
        // Rows of the area are numbered upward, so the band's upper edge y1 gives its first row
        // from the top.
        const int32_t height = area.y1 - area.y0, first = area.y1 - y1; // rows count from the top from here on
        received = area.y1 - y0;
        const int32_t from = emitted, rows = height / scale;
        // A row is made once its window is complete. With a scale of 4 and after() 2, 100 received
        // rows give 24 output rows, since the 25th needs 102. At the end of the page the rest are
        // made too.
        while (emitted < rows && (received == height || (emitted + 1) * scale + filter.after() <= received))
            ++emitted;
        for (size_t i = 0; i < written.size(); ++i) {
            const band_writer& painted = *output.writers[i];
            // Finds a painted row in this band or, if it is older, in the ring. Rows beyond the
            // page repeat its edge row, so windows may reach over the top and bottom.
            const auto row_of = [&](int32_t row) -> const uint8_t* {
                row = std::clamp(row, 0, height - 1);
                if (row >= first)
                    return painted.row(area.y1 - 1 - row);
                return kept[i].data() + static_cast<size_t>(row % filter.window) * static_cast<size_t>(painted.stride);
            };
            for (int32_t row = from; row < emitted; ++row) {
                uint8_t* out = written[i]->buffer + written[i]->stride * (row - from);
                if (painted.bpp == 8 || painted.bpp == 24 || painted.bpp == 32)
                    reduce<uint8_t>(row, painted.bpp == 8 ? 1 : 4, row_of, out);
                else
                    reduce<uint16_t>(row, painted.bpp == 16 ? 1 : 4, row_of, out);
            }
            // Rows that the next band's windows reach back to
            if (filter.window > scale && received < height) {
                // `window` rows are enough: the next output row was not complete yet, so its
                // window starts below row received - window. Slots go by row number, so older rows
                // stay in theirs when a band is shorter than the window. The box keeps nothing and
                // relies on bands that end on a block's edge.
                kept[i].resize(static_cast<size_t>(filter.window) * static_cast<size_t>(painted.stride));
                for (int32_t row = std::max(first, received - filter.window); row < received; ++row)
                    std::memcpy(kept[i].data() +
                                    static_cast<size_t>(row % filter.window) * static_cast<size_t>(painted.stride),
                                row_of(row), static_cast<size_t>(painted.stride));
            }
        }
        // This waits until all planes are reduced, because the opacity may stand anywhere among
        // them.
        const auto opacity = std::find_if(written.begin(), written.end(),
                                          [](const band_writer* w) { return w->colorant == alpha_plate; });
        if (opacity != written.end())
            for (band_writer* w : written)
                if (w != *opacity)
                    for (int32_t row = from; row < emitted; ++row) {
                        const int64_t at = w->stride * (row - from);
                        if (w->bpp == 8)
                            take_paper_out<uint8_t>(w->buffer + at, (*opacity)->buffer + at);
                        else
                            take_paper_out<uint16_t>(w->buffer + at, (*opacity)->buffer + at);
                    }
        // Turns the range back into upward numbers: of 50 rows, the first 24 become 26 to 50. If
        // no row was made, y0 equals y1.
        y1 = rows - from;
        y0 = rows - emitted;
        // Moves each plane so that its top edge is y1, with its height unchanged. y0 is moved
        // first because it needs the old y1.
        for (band_writer* w : written) {
            w->y0 += y1 - w->y1;
            w->y1 = y1;
        }
        return rip_status::ok;
    }

private:
    // Painted colours lie on white paper, also where they are transparent. Written beside the opacity they are the
    // marks' own.
    template<class Sample> void take_paper_out(uint8_t* colours, const uint8_t* opacities) const {
        // In bytes, colour 191 at opacity 128 gives (64 * 255 + 64) / 128 = 128, so 127 is
        // written. Opacity 0 would divide by zero and full opacity changes nothing, so both are
        // skipped. The minimum stops a wrap below 0 when the quotient exceeds `full`.
        constexpr uint64_t full = static_cast<Sample>(~0);
        auto* colour = reinterpret_cast<Sample*>(colours);
        const auto* opacity = reinterpret_cast<const Sample*>(opacities);
        for (int32_t x = 0; x < (area.x1 - area.x0) / scale; ++x)
            if (opacity[x] && opacity[x] != full)
                colour[x] = static_cast<Sample>(
                    full - std::min(full, ((full - colour[x]) * full + opacity[x] / 2) / opacity[x]));
    }

    // Weighs the window's rows into one line of sums, then weighs the columns of that line into
    // output samples.
    template<class Sample, class Rows> void reduce(int32_t row, int32_t channels, Rows&& row_of, uint8_t* target) {
        const int32_t width = area.x1 - area.x0, samples = width * channels;
        if constexpr (sizeof(Sample) == 1)
            if (channels == 1 && filter.window == scale && scale <= 4) {
                std::array<const uint8_t*, 4> rows{};
                for (int32_t i = 0; i < scale; ++i)
                    rows[static_cast<size_t>(i)] = row_of(row * scale + i);
                average_rows(std::span(rows).first(static_cast<size_t>(scale)), width / scale, target);
                return;
            }
        // The sums fit 32 bits: at a scale of 64 the triangle's weights add up to 8192, and 8192 *
        // 65535 is about 537 million. The second pass multiplies again and so needs 64 bits.
        sums.assign(static_cast<size_t>(samples), 0);
        uint32_t* sum = sums.data();
        for (int32_t i = 0; i < filter.window; ++i) {
            const auto* in = reinterpret_cast<const Sample*>(row_of(row * scale - filter.before + i));
            const uint32_t weight = filter.weights[static_cast<size_t>(i)];
            for (int32_t x = 0; x < samples; ++x)
                sum[x] += weight * in[x];
        }
        auto* out = reinterpret_cast<Sample*>(target);
        // The triangle rounds to nearest while the box cuts off: at a scale of 2, a sum of 43 over
        // 4 gives 10.
        const uint64_t half = filter.window > scale ? filter.total / 2 : 0;
        constexpr uint64_t full = static_cast<Sample>(~0);
        for (int32_t x = 0; x < width / scale; ++x, out += channels) {
            for (int32_t c = 0; c < channels; ++c) {
                uint64_t value = half;
                // Columns past the left or right edge repeat the edge column, as row_of does for
                // rows.
                const int32_t left = x * scale - filter.before;
                for (int32_t i = 0; i < filter.window; ++i)
                    value += uint64_t{filter.weights[static_cast<size_t>(i)]} *
                             sum[std::clamp(left + i, 0, width - 1) * channels + c];
                out[c] = static_cast<Sample>(value / filter.total);
            }
            // This has to follow the averaging of all four channels, since it uses the finished
            // opacity: 200 at opacity 128 becomes 100.
            if (premultiplies && channels == 4)
                for (int c = 0; c < 3; ++c)
                    out[c] = static_cast<Sample>(uint64_t{out[c]} * out[3] / full);
        }
    }

    reduction_filter filter;
    std::vector<std::vector<uint8_t>> kept; // of each plane: the last rows, as a ring
    std::vector<uint32_t> sums;
    int32_t received = 0, emitted = 0; // painted and written rows so far
    bool premultiplies = false;        // the fourth channel is the opacity of the others
};

// The text has to give both `aafactor=` and `bits=`, since their defaults of 0 and 1 are turned
// away here.
rip_status open_averaged(rip_context* ctx, const char* text) {
    job_options o;
    if (!job_options_parse(ctx, text,
                           "roll ignorebbox autobbox width= height= dpi= bits= bandsize= bufsize= totalsize= "
                           "filename= format= parallel temp= cc dn aafactor= firstrow= rows= firstcolumn= columns= ",
                           false, o) ||
        o.aa_factor < 1 || o.aa_factor > 64 || (o.bits != 8 && o.bits != 16))
        return rip_status::configurationerror;
    auto job = std::make_unique<reduced_job>(o, "%%os%%drun%03d.%s", o.aa_factor, false);
    job->sep_models = o.devicen ? uint8_t{model_devicen} : uint8_t{model_rgb | model_gray | model_cmyk};
    job->composite_models = model_gray;
    job->process_model = o.devicen ? model_devicen : model_cmyk;
    job->page_flags = PD_HONOUR_ORDER | PD_ANY_SEPARATION_NAMES;
    RETURN_IF_FAILED(job->open(ctx, text));
    const uint32_t format = plates_format(o.bits) | (o.parallel ? uint32_t{bw_fixed_planes} : 0);
    return raster_job_install(ctx, std::move(job), {{format, {}, nullptr, 0, 0}}, false);
}

// Parsing is strict and `aafactor=` is not in the list, so `aa_factor` stays 0, which is how the
// job knows this type.
rip_status open_antialiased(rip_context* ctx, const char* text) {
    job_options o;
    o.dpi = 72;
    o.bits = 24;
    if (!job_options_parse(ctx, text,
                           "roll ignorebbox autobbox width= height= dpi= bits= palette granularity= supersample= "
                           "bandsize= totalsize= bufsize= filename= format= temp= filter= cc ",
                           true, o) ||
        o.supersample < 1 || o.supersample > 64)
        return rip_status::configurationerror;
    // 16 bits with a palette are numbers of colours, which have no average: the colours themselves are painted.
    if (o.bits == 16 && o.palette)
        o.bits = 32;
    // Any filter but "box" selects the triangle.
    auto job = std::make_unique<reduced_job>(o, "%%os%%drun%03d.out", o.supersample, o.filter != "box");
    uint32_t format = format_depth(o.bits) | bw_band | format_model_of_page;
    if (o.bits == 8 || o.bits == 16) {
        job->sep_models = model_rgb | model_gray | model_cmyk;
        job->composite_models = job->process_model = model_gray;
        format = plates_format(o.bits);
    } else if (o.bits == 24 || o.bits == 48) {
        job->composite_models = job->process_model = model_rgb;
        format |= bw_composite;
    } else {
        // CMYK is the starting choice; device_keys turns a 32-bit plane to RGB when the page's
        // process model is RGB.
        job->composite_models = model_rgb | model_cmyk;
        job->process_model = model_cmyk;
        format |= bw_composite_cmyk | format_counts_ink;
    }
    job->page_flags = PD_HONOUR_ORDER;
    RETURN_IF_FAILED(job->open(ctx, text));
    return raster_job_install(ctx, std::move(job), {{format, {}, nullptr, 0, 0}}, false);
}

} // namespace

const output_type reduced_output_types[] = {
    {"filebandseparationaa", open_averaged},
    {"antialiased", open_antialiased},
    {},
};

} // namespace rip
