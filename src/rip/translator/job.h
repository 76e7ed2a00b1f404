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
    int32_t number;                // Plates count from 1. The keys of their resources end with this number.
    std::optional<size_t> process; // A process colorant has this index in xlat_inks.
};

// What the input's own structuring comments say.
struct xlat_docinfo {
    int32_t depth = 0; // This many embedded documents are open. Their comments don't count.
    std::optional<std::string> title, author;
    std::optional<xlat_box> box, hires_box, page_box;
};

struct xlat_known_shading {
    const xlat_resource* resource;
    device_box area; // The resource may lack what lies beyond.
};

// Display lists of forms and patterns may outlive the job, so they hold it weakly.
struct xlat_job : std::enable_shared_from_this<xlat_job> {
    xlat_job(rip_context* context, xlat_options given);
    ~xlat_job();

    rip_context* const ctx;
    const xlat_options options;
    xlat_injection injection;
    xlat_spool spool; // It is declared before all texts, because it has to outlive them.

    xlat_resources resources{spool};
    xlat_spaces spaces;
    xlat_rendering rendering;
    xlat_fonts fonts;
    std::deque<xlat_plate> plates;
    // The resources of recent shading patterns are found by the pattern's id.
    std::map<uint32_t, xlat_known_shading> shadings;
    // These images may be painted again. They are numbered from 1.
    std::vector<std::shared_ptr<const xlat_kept_image>> images;
    int64_t image_bytes = 0;

    xlat_docinfo docinfo;
    bool from_pdf = false, encrypted_source = false;
    bool page_is_transparent = false; // The PDF page that is being run on the device has transparency.
    bool abandoned = false;           // Nothing more is written.
    // True while the sheet has pages that the job has shown, but that EndPage has kept for a sheet of several pages.
    bool holds_pages = false;

    std::unique_ptr<xlat_canvas> page;          // It is null until the first mark.
    std::unique_ptr<xlat_canvas> included_file; // It takes the page's marks while an EPS file is captured.
    std::string included_name;
    int32_t pages_ended = 0;
    int32_t plates_ended = 0; // Plates are counted only if each is a file of its own.

    std::unique_ptr<xlat_document> document; // It is null until the first bytes are written.
    std::vector<xlat_page> waiting_pages;    // An assembled document keeps its pages until the job ends.
    xlat_uses waiting_uses;
};

// Returns the canvas that marks on the page go to.
xlat_canvas& xlat_page_canvas(xlat_job& job);
// Returns the plates of the current page device in their order. Composite output has none.
std::vector<const xlat_plate*> xlat_current_plates(xlat_job& job);

rip_status xlat_showpage(xlat_job& job, int32_t copies);
void xlat_discard_page(xlat_job& job);
// Completes the document. A page that is still open is left out; a job without pages leaves no file.
rip_status xlat_finish(xlat_job& job);

// The marks between these two calls become a file of their own in the EPS directory, which the page runs.
rip_status xlat_begin_eps_file(xlat_job& job, std::string_view path);
rip_status xlat_end_eps_file(xlat_job& job);

} // namespace rip
