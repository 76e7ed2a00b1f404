// The comments of the Open Prepress Interface, around the marks that stand in for a picture kept elsewhere.
#pragma once

#include "rip/graphics/matrix.h"
#include "rip/kernel/value.h"

namespace rip {

class xlat_canvas;
struct ps_dict;

// `versions` is an OPI dictionary of PDF: the entries of each version under the key 1.3 or 2.0. `square` leads from
// the picture's unit square to device space. Each begin needs its end, whatever the options say.
rip_status xlat_opi_begin(xlat_canvas& canvas, const ps_dict* versions, const rip_matrix& square, bool ends_with_image);
void xlat_opi_end(xlat_canvas& canvas);
// An image has ended, or was left out.
void xlat_opi_end_image(xlat_canvas& canvas);
void xlat_opi_end_all(xlat_canvas& canvas);

// One comment, "%Key: value" with the prefix "%". Long values go on in further lines.
void xlat_opi_comment(xlat_canvas& canvas, std::string_view prefix, std::string_view key, ps_value value);

} // namespace rip
