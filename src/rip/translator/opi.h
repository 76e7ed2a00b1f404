// The comments of the Open Prepress Interface, around the marks that stand in for a picture kept elsewhere.
#pragma once

#include "rip/graphics/matrix.h"
#include "rip/kernel/value.h"

namespace rip {

class xlat_canvas;
struct ps_dict;

// `versions` is an OPI dictionary of PDF, with the entries of each version under the key 1.3 or 2.0. `square` leads
// from the picture's unit square to device space. Each begin needs its end, whatever the options say.
rip_status xlat_opi_begin(xlat_canvas& canvas, const ps_dict* versions, const rip_matrix& square, bool ends_with_image);
// Begins only the picture of version 2.0, for a program that has written the comments itself. `inks` has the form of
// the comment ImageInks.
rip_status xlat_opi_place(xlat_canvas& canvas, ps_value inks, const rip_matrix& square);
void xlat_opi_end(xlat_canvas& canvas);
// Called when an image has ended or was left out. It ends the blocks that were begun with `ends_with_image`.
void xlat_opi_end_image(xlat_canvas& canvas);
void xlat_opi_end_all(xlat_canvas& canvas);

// Writes one comment, such as "%Key: value" for the prefix "%". A long value is continued in further lines.
void xlat_opi_comment(xlat_canvas& canvas, std::string_view prefix, std::string_view key, ps_value value);

} // namespace rip
