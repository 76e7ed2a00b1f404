// What a device is told before an appearance stream runs in a page's list of all appearances.
#pragma once

#include "rip/graphics/matrix.h"
#include "rip/pdf/objects.h"

namespace rip {

// The data of control::annotation_begin. A device that answers `handled` doesn't want the stream; otherwise
// control::annotation_end follows its marks. Neither the stream's /Matrix nor its /BBox is applied.
struct appearance_request {
    const pdf_stream* stream;
    rip_matrix placement; // the device's answer: from the stream's space to the page's
};

} // namespace rip
