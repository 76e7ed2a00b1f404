// The flow of pages: where each goes when it ends, and what is written when the job ends.
#include "rip/translator/job.h"

#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/names.h"
#include "rip/raster/backend.h"
#include "rip/raster/backendfiles.h"
#include "rip/translator/canvas.h"
#include "rip/translator/opi.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

// From the space that a page begins with to the device's. What Install has added to it is part of the marks.
rip_matrix page_to_device(const page_params& page) {
    rip_matrix m;
    mtx_concat(m, page.orientation_matrix, {page.resolution[0] / 72, 0, 0, page.resolution[1] / 72, 0, 0});
    return m;
}

xlat_box marked_box(const xlat_canvas& canvas) {
    if (!canvas.marked)
        return {};
    xlat_box box{canvas.marked->x0, canvas.marked->y0, canvas.marked->x1, canvas.marked->y1};
    if (!mtx_transform_rect(canvas.from_device, box.x0, box.y0, box.x1, box.y1))
        return {};
    return box;
}

// The writer's text is taken away, unless the page goes on.
xlat_page take_page(xlat_job& job, const xlat_canvas& canvas, xlat_writer& writer, bool goes_on) {
    const page_params& device = *job.ctx->gs->page_device;
    xlat_page page;
    page.width = static_cast<int32_t>(std::lround(device.requested_size[0]));
    page.height = static_cast<int32_t>(std::lround(device.requested_size[1]));
    page.orientation = device.orientation;
    page.marked = marked_box(canvas);
    page.declared = job.docinfo.page_box;
    // All plates of a page get the same label, because xlat_showpage counts the page only after
    // its last plate. With first_page 5 and two pages ended, the label is 7.
    page.label = job.options.first_page + job.pages_ended;
    page.plate = writer.plate;
    page.overprint_mode = job.ctx->gs->overprint_mode();
    page.body = xlat_text(job.spool);
    writer.close_levels();
    if (goes_on)
        page.body << writer.out;
    else
        page.body.splice(writer.out);
    page.body << "pr\n";
    return page;
}

rip_status write_own_file(xlat_job& job, const std::string& name, const xlat_page& page, const xlat_uses& uses,
                          bool eps) {
    xlat_document document(job, eps);
    RETURN_IF_FAILED(document.open(name));
    return document.write_whole({&page, 1}, uses, false);
}

// "%diz%" in "%diz%page%d.ps", which is no part of the pattern.
std::string_view device_prefix(std::string_view name) {
    const size_t end = name.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789", 1);
    // In "%diz%page%d.ps" the search stops at index 4, a percent sign, so the first 5 characters
    // are the device. In "%d%s.ps" it stops at 2, too near the start, and the whole name stays a
    // pattern.
    const bool is_device = name.starts_with('%') && end != name.npos && end > 2 && name[end] == '%';
    return name.substr(0, is_device ? end + 1 : 0);
}

// The device prefix is cut off before plane_file_name gets the pattern, as its percent signs would
// look like conversions, and is put back afterwards.
rip_status write_page_file(xlat_job& job, const xlat_page& page, const xlat_uses& uses) {
    const std::string device(device_prefix(job.options.file_name));
    plane_info place{};
    place.file_pattern = job.options.file_name.substr(device.size());
    place.page = page.plate ? page.label : job.pages_ended;
    // Without "%s" the plates of one page would share a name. With first_page 1 and four plates on
    // each page, the second page's first plate gets 1 + 4 = 5.
    if (page.plate && place.file_pattern.find("%s") == std::string::npos) // Only the number tells the plates apart.
        place.page = job.options.first_page + job.plates_ended;
    job.plates_ended += page.plate != nullptr;
    if (page.plate)
        place.plate = ps_name_intern(job.ctx, page.plate->name);
    std::string name;
    RETURN_IF_FAILED(place.plate.is_error() ? place.plate.status() : plane_file_name(job.ctx, place, name));
    const std::string prefix = job.options.eps ? job.options.eps_directory.value_or("") : "";
    return write_own_file(job, prefix + device + name, page, uses, job.options.eps);
}

// The job gets the document only after it has been opened, so a failure leaves job.document null
// and a document that is set can be written to.
rip_status open_document(xlat_job& job) {
    auto document = std::make_unique<xlat_document>(job, false);
    RETURN_IF_FAILED(document->open(job.options.file_name));
    job.document = std::move(document);
    return rip_status::ok;
}

// Sends a finished page where the mode wants it: to its own file, to the open document or to the
// waiting list. A body that has already failed is refused before any file is touched.
rip_status deliver(xlat_job& job, xlat_page page, const xlat_uses& uses) {
    RETURN_IF_FAILED(page.body.status());
    switch (job.options.mode) {
    case xlat_mode::file_per_page:
        return write_page_file(job, page, uses);
    case xlat_mode::streamed:
        if (!job.document) {
            RETURN_IF_FAILED(open_document(job));
            RETURN_IF_FAILED(job.document->write_streamed_header());
        }
        return job.document->write_streamed_page(page, uses);
    case xlat_mode::assembled:
        // The body is parked until xlat_finish writes it. Its needs are merged into one set,
        // because the assembled document is written with a single set for all its pages.
        page.body.park();
        job.waiting_uses.add(uses);
        return job.waiting_pages.emplace_back(std::move(page)).body.status();
    }
    return rip_status::configurationerror;
}

} // namespace

// By the time spool is built, `given` has been moved from, so spool reads the member `options`.
// This works because options is declared ahead of spool.
xlat_job::xlat_job(rip_context* context, xlat_options given)
    : ctx(context), options(std::move(given)), spool(ctx, options.temp_prefix, options.body_memory) {}

// It is defined here, where canvas.h is included, since unique_ptr can't delete the xlat_canvas
// that job.h only declares.
xlat_job::~xlat_job() = default;

std::vector<const xlat_plate*> xlat_current_plates(xlat_job& job) {
    std::vector<const xlat_plate*> plates;
    if (!job.options.separations || !job.ctx->gs->page_device)
        return plates;
    // Plates are numbered in the order in which the job first meets them, and keep their numbers
    // on later pages. The returned pointers stay valid as job.plates grows, because emplace_back
    // on a deque doesn't move its elements.
    for (const ps_value colorant : job.ctx->gs->page_device->plate_order) {
        const std::string_view name = ps_name_chars(job.ctx, colorant);
        const auto known = std::ranges::find(job.plates, name, &xlat_plate::name);
        const auto number = static_cast<int32_t>(job.plates.size()) + 1;
        plates.push_back(known != job.plates.end() ? &*known
                                                   : &job.plates.emplace_back(xlat_plate{std::string(name), number,
                                                                                         xlat_process_index(name)}));
    }
    return plates;
}

xlat_canvas& xlat_page_canvas(xlat_job& job) {
    if (job.included_file)
        return *job.included_file;
    if (!job.page) {
        const page_params* device = job.ctx->gs->page_device;
        job.page = std::make_unique<xlat_canvas>(job, xlat_canvas_kind::page,
                                                 device ? page_to_device(*device) : identity_matrix, true);
        if (job.docinfo.box)
            job.page->limit_to(*job.docinfo.box);
        if (device_box box;
            pd_imaging_box(*job.ctx, box) && mtx_transform_rect(job.page->from_device, box.x0, box.y0, box.x1, box.y1))
            job.page->limit_to({box.x0, box.y0, box.x1, box.y1});
    }
    return *job.page;
}

rip_status xlat_showpage(xlat_job& job, int32_t copies) {
    if (job.included_file || job.abandoned) // An encapsulated file's showpage ends no page.
        return rip_status::ok;
    xlat_canvas& canvas = xlat_page_canvas(job);
    const bool goes_on = job.ctx->gs->page_device->pd_flags & PD_COPYPAGE_OUTPUT;
    xlat_opi_end_all(canvas);
    rip_status status = rip_status::ok;
    for (auto writer = canvas.writers.begin(); writer != canvas.writers.end() && !failed(status); ++writer) {
        xlat_page page = take_page(job, canvas, *writer, goes_on);
        page.copies = copies;
        status = deliver(job, std::move(page), writer->uses);
    }
    // A page whose delivery failed is counted too and, unless it goes on, discarded, so its marks
    // can't reach the next page.
    ++job.pages_ended;
    job.docinfo.page_box.reset();
    if (!goes_on)
        xlat_discard_page(job);
    return status;
}

void xlat_discard_page(xlat_job& job) {
    if (job.included_file)
        return;
    job.page.reset();
    job.page_is_transparent = false;
}

rip_status xlat_finish(xlat_job& job) {
    job.included_file.reset();
    job.page.reset();
    // The exchange lets only the first call write. A second call, or a job that was abandoned
    // earlier, ends here with success.
    if (std::exchange(job.abandoned, true))
        return rip_status::ok;
    if (job.document)
        return job.document->write_streamed_trailer();
    if (job.waiting_pages.empty())
        return rip_status::ok;
    RETURN_IF_FAILED(open_document(job));
    return job.document->write_whole(job.waiting_pages, job.waiting_uses, true);
}

rip_status xlat_begin_eps_file(xlat_job& job, std::string_view path) {
    // Only the last part of the path is kept, so "art/logo.eps" becomes "logo.eps". Without a
    // separator, npos + 1 wraps to 0 and the whole path is taken.
    const std::string_view name = path.substr(path.find_last_of("/:\\") + 1);
    // Captures can't be nested, as the job has room for one. Separations are refused because the
    // code below writes to the first writer only.
    if (job.included_file || job.options.separations)
        return rip_status::limitcheck;
    if (name.empty() || name == "." || name == ".." || name.find('\0') != name.npos)
        return rip_status::undefinedfilename;
    job.included_name = *job.options.eps_directory + '/' + std::string(name);

    xlat_canvas& page = xlat_page_canvas(job);
    xlat_writer& writer = page.writers.front();
    RETURN_IF_FAILED(writer.begin_mark());
    writer.out << xlat_string{job.included_name} << page.from_engine(job.ctx->gs->ctm) << "eps\n";
    // From here on xlat_page_canvas returns the new canvas, so the call that runs the file has to
    // be in the page's text before this.
    job.included_file = std::make_unique<xlat_canvas>(job, xlat_canvas_kind::included_file, job.ctx->gs->ctm, true);
    return page.status();
}

rip_status xlat_end_eps_file(xlat_job& job) {
    // The canvas leaves the job first, so that xlat_page_canvas below returns the page again. The
    // page's marked area then grows by that of the file.
    const std::unique_ptr<xlat_canvas> canvas = std::move(job.included_file);
    if (!canvas)
        return rip_status::ok;
    if (canvas->marked)
        xlat_page_canvas(job).mark(*canvas->marked);
    xlat_writer& writer = canvas->writers.front();
    xlat_opi_end_all(*canvas);
    return write_own_file(job, job.included_name, take_page(job, *canvas, writer, false), writer.uses, true);
}

} // namespace rip
