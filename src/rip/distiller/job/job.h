// The job as a whole: its requests, its structuring comments, its ticket and its end.
#pragma once

#include "rip/distiller/areas.h"

namespace rip {

// ----- requests.cpp

extern const dist_area dist_job_area;
// handled or again: the name is a request, which was performed. ok: it is none.
rip_status dist_request_dispatch(dist_content& content, ps_value name);

// ----- params.cpp

rip_status dist_op_setdistillerparams(dist_content& content);
rip_status dist_op_currentdistillerparams(dist_content& content);

// ----- dsc.cpp

// The text is that of the comment, with or without its percent signs.
void dist_dsc_comment(dist_state& state, std::string_view text);
void dist_dsc_reset(dist_state& state);
bool dist_dsc_in_embedded_document(dist_state& state);
// The degrees that the comments ask for a page of this size, or -1.
int32_t dist_dsc_rotation(dist_state& state, float width, float height);
int32_t dist_dsc_copies(dist_state& state); // 0: not told

// ----- jobticket.cpp

extern const dist_area dist_job_ticket_area;

// ----- endjob.cpp

// Pushes the frame that ends the last page and the document.
rip_status dist_end_job(dist_content& content);

} // namespace rip
