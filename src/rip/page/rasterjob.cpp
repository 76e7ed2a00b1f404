/*
 * Reads the options of an output type and carries raster jobs through their pages.
 * job_options_parse fills the options, the raster_job constructor turns them into a size in
 * pixels, and raster_job_install hands the job to the output chain together with job_callbacks.
 * Each copy of a page then passes through begin, write and finish: next_band spreads this over the
 * bands of a recorded page, while output_page does it in one go for others. The flag page_open
 * ties these steps together, telling whether a page is still to be finished or dropped.
 */
#include "rip/page/rasterjob.h"

#include "rip/colour/cms.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/scanner.h"
#include "rip/page/bandloop.h"
#include "rip/page/page.h"
#include "rip/graphics/pagerecord.h"
#include "rip/raster/pageoutput.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <utility>
#include <variant>

namespace rip {
namespace {

// ----- options

struct length_option {
    // The wrapper gives lengths a type of their own in option_member, so that read_option parses
    // them differently from plain numbers.
    double job_options::*member;
};
using option_member = std::variant<bool job_options::*, double job_options::*, length_option, int32_t job_options::*,
                                   int64_t job_options::*, uint32_t job_options::*, std::string job_options::*>;
struct option_row {
    const char* key;
    option_member member;
};

// The first key that the text begins with is taken.
const option_row option_rows[] = {
    {"roll", &job_options::roll},
    {"ignorebbox", &job_options::ignore_bbox},
    {"autobbox", &job_options::auto_bbox},
    {"width=", length_option{&job_options::width}},
    {"height=", length_option{&job_options::height}},
    {"buffer=", &job_options::buffer},
    {"stride=", &job_options::stride},
    {"pixelstride=", &job_options::pixel_stride},
    {"reversecomponents=", &job_options::reverse_components},
    {"dpi=", &job_options::dpi},
    {"bits=", &job_options::bits},
    {"granularity=", &job_options::granularity},
    {"firstrow=", &job_options::first_row},
    {"firstcolumn=", &job_options::first_column},
    {"columns=", &job_options::columns},
    {"rows=", &job_options::rows},
    {"aafactor=", &job_options::aa_factor},
    {"supersample=", &job_options::supersample},
    {"writewhite=", &job_options::write_white},
    {"palette", &job_options::palette},
    {"bandsize=", &job_options::band_size},
    {"bufsize=", &job_options::buffer_size},
    {"totalsize=", &job_options::total_size},
    {"filename=", &job_options::file_name},
    {"format=", &job_options::format},
    {"interleaved", &job_options::interleaved},
    {"parallel", &job_options::parallel},
    {"temp=", &job_options::temp},
    {"filter=", &job_options::filter},
    {"color_thresh_lo=", length_option{&job_options::threshold_low}},
    {"color_thresh_hi=", length_option{&job_options::threshold_high}},
    {"cc", &job_options::manages_colour},
    {"mask", &job_options::mask},
    {"eds", &job_options::error_diffusion},
    {"dn", &job_options::devicen},
};

// Truncates towards zero: -2.9 becomes -2. NaN and numbers out of range give the minimum of the
// type, so 1e12 as int32_t becomes INT32_MIN. The strict comparison matters for int64_t, whose
// maximum rounds up to 2^63 as a double and would overflow in the cast.
template<class Int> Int whole_number(double v) {
    return std::fabs(v) < static_cast<double>(std::numeric_limits<Int>::max()) ? static_cast<Int>(v)
                                                                               : std::numeric_limits<Int>::min();
}

template<class... Cases> struct overloaded : Cases... { using Cases::operator()...; };
template<class... Cases> overloaded(Cases...) -> overloaded<Cases...>;

// `value` starts right behind the key and runs on to the end of the whole text, later options
// included. A number that can't be parsed leaves the option as it was.
void read_option(rip_context* ctx, const option_row& row, const char* value, job_options& options) {
    double number = 0;
    std::visit(overloaded{[&](bool job_options::*m) { options.*m = true; },
                          [&](double job_options::*m) {
                              if (ps_parse_option_number(ctx, value, &number))
                                  options.*m = number;
                          },
                          [&](length_option length) {
                              if (ps_parse_option_length(ctx, value, &number))
                                  options.*length.member = number;
                          },
                          [&](int32_t job_options::*m) {
                              if (ps_parse_option_number(ctx, value, &number))
                                  options.*m = whole_number<int32_t>(number);
                          },
                          [&](int64_t job_options::*m) {
                              // Negative sizes become 0, and so do those too large for int64_t,
                              // which whole_number turns into its minimum.
                              if (ps_parse_option_number(ctx, value, &number))
                                  options.*m = std::max<int64_t>(whole_number<int64_t>(number), 0);
                          },
                          [&](uint32_t job_options::*m) {
                              options.*m = static_cast<uint32_t>(std::strtoul(value, nullptr, 10));
                          },
                          [&](std::string job_options::*m) {
                              // The value ends at the next semicolon, so a file name can't contain
                              // one, and it is cut at 255 characters.
                              options.*m = std::string(value, std::min<size_t>(std::strcspn(value, ";"), 255));
                          }},
               row.member);
}

// Looks for `key` as a whole word in a list separated by spaces. The list has to end with a space
// too, as the character behind a match is read to tell a whole word.
bool knows(std::string_view known, std::string_view key) {
    for (size_t at = known.find(key); at != std::string_view::npos; at = known.find(key, at + 1))
        if ((at == 0 || known[at - 1] == ' ') && known[at + key.size()] == ' ')
            return true;
    return false;
}

// ----- the callbacks of "@page"

raster_job& job_of(const page_output* output) { return *static_cast<raster_job*>(output->job); }

ps_owner<ps_dict*> make_params(rip_context* ctx, page_output* output) {
    ps_owner dict = page_dict_new(ctx, 16);
    if (dict)
        job_of(output).describe(*page_params_of(dict));
    return dict;
}

// Clearing page_open after a failure keeps end_page and close from finishing or dropping the same
// page again.
rip_status keep_or_drop(rip_context* ctx, raster_job& job, rip_status status) {
    if (failed(status)) {
        job.drop_page(ctx);
        job.page_open = false;
    }
    return status;
}

rip_status begin(rip_context* ctx, page_output* output, const pixel_box& area) {
    raster_job& job = job_of(output);
    if (output->writers.empty())
        return rip_status::configurationerror;
    // Set before begin_page runs; keep_or_drop takes it back if that fails.
    job.page_open = true;
    return keep_or_drop(ctx, job, job.begin_page(ctx, *output, area));
}

rip_status write(rip_context* ctx, page_output* output, int32_t y0, int32_t y1) {
    raster_job& job = job_of(output);
    return y0 < y1 ? keep_or_drop(ctx, job, job.write_rows(ctx, *output, y0, y1)) : rip_status::ok;
}

rip_status finish(rip_context* ctx, page_output* output) {
    raster_job& job = job_of(output);
    const rip_status status = keep_or_drop(ctx, job, job.end_page(ctx, *output));
    job.page_open = false;
    return status;
}

// Finishes a page that is still open before the recorded list is discarded or the chain is opened
// again.
rip_status end_page(rip_context* ctx, page_output* output, int64_t argument) {
    if (job_of(output).page_open)
        RETURN_IF_FAILED(finish(ctx, output));
    return output->recorded ? dl_page_discard(ctx, argument != 0) : dev_open_chain(ctx);
}

// Runs before the first band and after each one.
rip_status next_band(rip_context* ctx, band_frame* frame) {
    page_output* output = frame->output;
    if (frame->copies <= 0)
        return rip_status::ok;
    // The first call has no band to write yet: it begins the page and starts the replay that
    // paints one.
    if (!job_of(output).page_open) {
        RETURN_IF_FAILED(begin(ctx, output, frame->area));
        return dl_replay_begin(ctx);
    }
    // Bands move towards area.y0, and the one that reaches it is the last. With an area from 0, a
    // band from -56 to 200 writes rows 0 to 200 and ends the page. Both values are taken before
    // dl_band_next moves on.
    const int32_t low = std::max(frame->y0, frame->area.y0);
    const bool last = low == frame->area.y0;
    RETURN_IF_FAILED(write(ctx, output, low, frame->y1));
    RETURN_IF_FAILED(keep_or_drop(ctx, job_of(output), dl_band_next(ctx, frame->band_height)));
    if (!last)
        return dl_replay_begin(ctx);
    RETURN_IF_FAILED(finish(ctx, output));
    RETURN_IF_FAILED(dl_band_end(ctx));
    // Tested again after dl_band_end: while copies remain, the same list is replayed into a new
    // page, and the erasing waits for the last one.
    if (frame->copies <= 0)
        return frame->erase ? end_page(ctx, output, 0) : rip_status::ok;
    ++ctx->graphics->pages_output;
    RETURN_IF_FAILED(begin(ctx, output, frame->area));
    return dl_replay_begin(ctx);
}

rip_status output_page(rip_context* ctx, page_output* output, int32_t copies, bool erase, int32_t page) {
    const raster_job& job = job_of(output);
    // Options count unscaled pixels, so they are limited to the page first and multiplied
    // afterwards: 5000 rows on a page of 3300 at scale 4 give 13200. The inner max keeps the upper
    // bound from falling below 0, which std::clamp doesn't allow.
    const auto painted = [&job](int32_t pixels, int32_t most) {
        return std::clamp(pixels, 0, std::max(most, 0)) * job.scale;
    };
    output->first_row = painted(job.options.first_row, job.height);
    output->rows = painted(job.options.rows, job.height);
    if (output->recorded)
        return dl_render_prepare(ctx, output, copies, erase, page, next_band,
                                 painted(job.options.first_column, job.width), painted(job.options.columns, job.width));
    const pixel_box& area = ctx->gs->page_device->device_box;
    for (; copies > 0; --copies) {
        RETURN_IF_FAILED(begin(ctx, output, area));
        RETURN_IF_FAILED(write(ctx, output, area.y0, area.y1));
        RETURN_IF_FAILED(finish(ctx, output));
        // The last copy isn't counted here: three copies add 2, just as in next_band.
        ctx->graphics->pages_output += copies > 1;
    }
    return rip_status::ok;
}

rip_status device_keys(rip_context* ctx, page_output* output, page_params* page, ps_dict* keys) {
    return job_of(output).device_keys(ctx, *output, *page, keys);
}

void close(rip_context* ctx, page_output* output) {
    // Takes back the job that raster_job_install released, so it is deleted on return, after an
    // open page has been dropped.
    const std::unique_ptr<raster_job> job(&job_of(output));
    if (job->page_open)
        job->drop_page(ctx);
}

constexpr output_callbacks job_callbacks = {
    .make_params = make_params,
    .end_page = end_page,
    .output_page = output_page,
    .params_hook = device_keys,
    .close = close,
};

// How much memory the page's list and bands may take.
dl_store_config memory_of(const rip_context* ctx, const raster_job& job) {
    const job_options& o = job.options;
    auto total = static_cast<uint64_t>(o.total_size), band = static_cast<uint64_t>(o.band_size);
    // A total smaller than one band is ignored: a total of 10 with a band of 50 leaves the band at
    // 50 and no total.
    if (total < band)
        total = 0;
    // With neither size given, the context's raster memory is the total, and the job's default
    // band is the last resort. A band that is still unset gets a fifth of the total.
    if (total == 0 && band == 0) {
        total = ctx->raster_memory;
        if (total == 0)
            band = static_cast<uint64_t>(job.default_band);
    }
    if (band == 0)
        band = total / 5;
    dl_store_config config;
    config.total_budget = total;
    config.band_size = band;
    if (total == 0)
        config.buffer_size = static_cast<uint64_t>(std::max<int64_t>(o.buffer_size, 0));
    if (!o.temp.empty())
        config.spool_prefix = o.temp.c_str();
    return config;
}

} // namespace

// What precedes the first semicolon is skipped, and a later option overrides an earlier one.
// Unknown keys are ignored unless `strict` is set; then even an empty option, as after a trailing
// semicolon, fails.
bool job_options_parse(rip_context* ctx, const char* text, std::string_view known, bool strict, job_options& options) {
    for (const char* at = std::strchr(text, ';'); at; at = std::strchr(at + 1, ';')) {
        const char* key = at + 1;
        const option_row* row = std::find_if(std::begin(option_rows), std::end(option_rows), [&](const option_row& r) {
            return std::strncmp(key, r.key, std::strlen(r.key)) == 0 && knows(known, r.key);
        });
        if (row != std::end(option_rows))
            read_option(ctx, *row, key + std::strlen(row->key), options);
        else if (strict)
            return false;
    }
    // describe divides by the resolution, so zero and negative values are refused here.
    return options.dpi > 0;
}

raster_job::raster_job(job_options given) : options(std::move(given)) {
    options.roll |= options.auto_bbox;
    // A positive length is multiplied by the resolution and rounded, a negative one is a number of
    // pixels, and zero takes the default. At 300 dpi the default paper width of 8.5 gives 2550,
    // and -2400 gives 2400.
    const auto pixels = [this](double length, double paper, double roll) {
        if (length == 0)
            length = options.roll ? roll : paper;
        return whole_number<int32_t>(length > 0 ? std::floor(length * options.dpi + 0.5) : -length);
    };
    width = pixels(options.width, 8.5, 18);
    height = pixels(options.height, 11, 99);
}

void raster_job::describe(page_params& page) const {
    // The media size comes from unscaled pixels, so it doesn't depend on `scale`: 2550 pixels at
    // 300 dpi are 612 points. The resolution does include the scale.
    const auto dpi = static_cast<float>(options.dpi);
    const float resolution = dpi * static_cast<float>(scale);
    media_source source;
    source.size[0] = static_cast<float>(width) * 72 / dpi;
    source.size[1] = static_cast<float>(height) * 72 / dpi;
    // On a roll the resolution belongs to the page, where take_resolution can change it; otherwise
    // it is bound to the media source.
    float(&where)[2] = options.roll ? page.resolution : source.source_resolution;
    where[0] = where[1] = resolution;
    page.sources.push_back(source);
    page.pd_flags |= PD_OWN_SOURCES | page_flags;
    if (options.roll)
        page.pd_flags |= PD_ROLL_FED | PD_MEDIA_AT_LEAST;
    if (options.ignore_bbox)
        page.pd_flags |= PD_NO_IMAGING_BBOX;
    if (options.auto_bbox)
        page.pd_flags |= PD_AUTO_BBOX;
    if (options.parallel)
        page.pd_flags |= PD_FIXED_PLANES;
    page.width_granule = options.granularity;
    // Replaces the granularity asked for, so that page and bands divide into whole blocks of
    // `scale` pixels.
    if (scale > 1)
        page.width_granule = page.height_granule = page.band_granule = scale;
    page.sep_models = sep_models;
    page.composite_models = composite_models;
    page.process_models = process_model;
}

// An absent or malformed HWResolution changes nothing. A new one is adopted if the page has
// PD_MEDIA_AT_LEAST, and the matrix and device box are computed again from it; otherwise `handled`
// makes the callers stop. The key is removed once it has been dealt with.
rip_status raster_job::take_resolution(rip_context* ctx, page_params& page, ps_dict* keys) const {
    float asked[2];
    if (!ps_get_float_array(ps_dict_get(keys, "HWResolution"_n), asked, 2))
        return rip_status::ok;
    if (!std::equal(asked, asked + 2, page.resolution)) {
        if (!(page.pd_flags & PD_MEDIA_AT_LEAST))
            return rip_status::handled;
        std::copy_n(asked, 2, page.resolution);
        RETURN_IF_FAILED(pd_default_matrix(ctx, &page));
        RETURN_IF_FAILED(pd_device_box(ctx, &page));
    }
    ps_dict_remove(ctx, keys, "HWResolution"_n);
    return rip_status::ok;
}

rip_status raster_job::device_keys(rip_context* ctx, page_output&, page_params& page, ps_dict* keys) {
    if (!keys)
        return rip_status::ok;
    if (const rip_status status = take_resolution(ctx, page, keys); status != rip_status::ok)
        return accepted(status);
    int32_t converts;
    return cms_setup_from_request(ctx, keys, converts);
}

rip_status raster_job_install(rip_context* ctx, std::unique_ptr<raster_job> job, std::vector<plane_format> planes,
                              bool whole_page, const char* filter) {
    // Two entries at most are filled, so a null ends the list. The given filter stands before
    // "@colourc".
    const char* filters[3] = {};
    int count = 0;
    if (filter)
        filters[count++] = filter;
    if (job->options.manages_colour)
        filters[count] = "@colourc";
    const dl_store_config memory = memory_of(ctx, *job);
    // From here `job` is null, so the options and memory sizes had to be read above; the callback
    // `close` deletes the job.
    raster_job* taken = job.release(); // the chain's
    RETURN_IF_FAILED(whole_page ? pd_output_install(ctx, job_callbacks, taken, filters)
                                : dl_page_output_install(ctx, job_callbacks, taken, memory, filters));
    return dev_ask<control::set_planes>(ctx, std::span<const plane_format>(planes));
}

} // namespace rip
