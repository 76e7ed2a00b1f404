// The job as a whole: its requests, its structuring comments, its ticket and its end.
#pragma once

#include "rip/distiller/areas.h"

namespace rip {

// ----- requests.cpp

extern const dist_area dist_job_area;
// Performs the request of this name and returns `handled` or `again`. It returns `ok` when the name is no request.
rip_status dist_request_dispatch(dist_content& content, ps_value name);

// ----- params.cpp

rip_status dist_op_setdistillerparams(dist_content& content);
rip_status dist_op_currentdistillerparams(dist_content& content);

// ----- dsc.cpp

// Takes note of a structuring comment. The text may come with or without its percent signs.
void dist_dsc_comment(dist_state& state, std::string_view text);
void dist_dsc_reset(dist_state& state);
bool dist_dsc_in_embedded_document(dist_state& state);
// Says whether the comments tell of the document's end.
bool dist_dsc_has_end(dist_state& state);
// Says whether the comments tell of pages, but not of the document's end. Some programs write EPS files with neither.
bool dist_dsc_breaks_off(dist_state& state);
// Returns the rotation in degrees that the comments ask for a page of this size, or -1 when they ask for none.
int32_t dist_dsc_rotation(dist_state& state, float width, float height);
// Returns the number of copies that the comments ask for, or 0 when they don't tell.
int32_t dist_dsc_copies(dist_state& state);

// ----- jobticket.cpp

extern const dist_area dist_job_ticket_area;

// ----- endjob.cpp

// Push the frame that ends the last page of a job, the second one with the document.
rip_status dist_end_last_page(dist_content& content);
rip_status dist_end_job(dist_content& content);

} // namespace rip
