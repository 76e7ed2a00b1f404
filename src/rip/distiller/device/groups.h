// The transparency groups and soft masks of PDF pages that a job runs. The page model's adapter captures its groups as
// forms instead.
#pragma once

#include "rip/distiller/areas.h"

namespace rip {

// Tells whether the file may keep the transparency of such a page.
bool dist_keeps_transparency(dist_state& state);
// Notes that a mark or an image has lost its transparency, because the file may not keep it.
void dist_note_lost_transparency(dist_state& state);

// Tells whether the marks are those of one object that is filled and stroked, which needs no group in the file.
bool dist_in_object(const dist_content& content);

// Ends the group or soft mask that `form` has taken the marks of, and returns `handled`. It returns `ok` when `form` is
// another kind of form.
rip_status dist_group_finish(dist_content& outer, dist_content& form);

// Adds the attributes of the PDF page's group to the page, when that group is the page's own.
void dist_page_group_put(dist_content& page, dist_dict& entries);

extern const dist_area dist_groups_area;

} // namespace rip
