// What the translator keeps for a job, which becomes one document or one for each page.
#pragma once

#include "rip/translator/document.h"
#include "rip/translator/fonttable.h"
#include "rip/translator/halftones.h"
#include "rip/translator/options.h"
#include "rip/translator/resources.h"
#include "rip/translator/spaces.h"
#include "rip/translator/translator.h"

namespace rip {

class xlat_canvas;
struct xlat_kept_image;

// One ink of a job that is written as separations.
struct xlat_plate {
    std::string name;
    int32_t number;                // from 1; keys of resources end with it
    std::optional<size_t> process; // its place in xlat_inks
};

// What the input's own comments say.
struct xlat_docinfo {
    int32_t depth = 0; // of embedded documents, whose comments don't count
    std::optional<std::string> title, author;
    std::optional<xlat_box> box, hires_box, page_box;
};

// Display lists of forms and patterns may outlive the job, so they hold it weakly.
struct xlat_job : std::enable_shared_from_this<xlat_job> {
    xlat_job(rip_context* context, xlat_options given);
    ~xlat_job();

    rip_context* const ctx;
    const xlat_options options;
    xlat_injection injection;
    xlat_spool spool; // goes after all texts

    xlat_resources resources{spool};
    xlat_spaces spaces;
    xlat_rendering rendering;
    xlat_fonts fonts;
    std::deque<xlat_plate> plates;
    std::map<uint32_t, const xlat_resource*> shadings;          // of recent patterns, by their identity
    std::vector<std::shared_ptr<const xlat_kept_image>> images; // those that may be painted again, numbered from 1
    int64_t image_bytes = 0;

    xlat_docinfo docinfo;
    bool from_pdf = false, encrypted_source = false;
    bool page_is_transparent = false; // of a PDF page that is run on the device
    bool abandoned = false;

    std::unique_ptr<xlat_canvas> page;          // null until the first mark
    std::unique_ptr<xlat_canvas> included_file; // takes the page's marks while an EPS file is captured
    std::string included_name;
    int32_t pages_ended = 0;

    std::unique_ptr<xlat_document> document; // null until it is begun
    std::vector<xlat_page> waiting_pages;    // of an assembled document
    xlat_uses waiting_uses;
};

// Where marks on the page go.
xlat_canvas& xlat_page_canvas(xlat_job& job);
// The plates of the current page device, in their order; empty for composite output.
std::vector<const xlat_plate*> xlat_current_plates(xlat_job& job);

rip_status xlat_showpage(xlat_job& job, int32_t copies);
void xlat_discard_page(xlat_job& job);
// Completes the document. A page that is still open is left out; a job without pages leaves no file.
rip_status xlat_finish(xlat_job& job);

// The marks between these two become a file of their own in the EPS directory, which the page runs.
rip_status xlat_begin_eps_file(xlat_job& job, std::string_view path);
rip_status xlat_end_eps_file(xlat_job& job);

} // namespace rip
