/*
 * Lists the rows of all areas in one static array and returns a view of it, which stays valid
 * after the call. The order matters: areas are called from the top, so the job comes first and the
 * thumbnails last.
 */
#include "rip/distiller/areas.h"

#include "rip/distiller/device/forms.h"
#include "rip/distiller/device/groups.h"
#include "rip/distiller/document/document.h"
#include "rip/distiller/document/thumbnails.h"
#include "rip/distiller/images/images.h"
#include "rip/distiller/job/job.h"
#include "rip/distiller/text/text.h"

namespace rip {

std::span<const dist_area* const> dist_areas() {
    // One row a line.
    // clang-format off
    static const dist_area* const areas[] = {
        &dist_job_area,
        &dist_job_ticket_area,
        &dist_forms_area,
        &dist_groups_area,
        &dist_document_area,
        &dist_colour_area,
        &dist_images_area,
        &dist_text_area,
        &dist_thumbnails_area,
    };
    // clang-format on
    return areas;
}

} // namespace rip
