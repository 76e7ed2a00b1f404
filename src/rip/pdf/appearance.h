// What a device is told before an appearance stream runs in a page's list of all appearances.
#pragma once

#include "rip/graphics/matrix.h"
#include "rip/kernel/objects.h"

namespace rip {

// This is the data of control::annotation_begin. A device that returns `handled` doesn't want the stream; otherwise
// control::annotation_end follows its marks. The reader applies neither the stream's /Matrix nor its /BBox.
struct appearance_request {
    const pdf_stream* stream;
    // The device sets this matrix, which maps the stream's space to the page's.
    rip_matrix placement;
};

} // namespace rip
