// Where colour, images, text and the document plug into the distiller. Each exports one row; areas.cpp lists them.
#pragma once

#include "rip/distiller/device/content.h"
#include "rip/graphics/device.h"

#include <optional>

namespace rip {

// A name that the start-up files execute and that no dictionary defines. `run` works like an operator: it takes its
// operands from the stack and returns ok, again or an error. An array of them ends with an empty row.
struct dist_request_row {
    const char* name;
    rip_status (*run)(dist_content&);
};

// A device that stands in for one of the engine's while the distiller is open. An array of them ends with an empty row.
struct dist_device_row {
    const char* name; // This is the name of the engine's device, such as "@patterndisplaylist".
    dev_class (*make)();
};

// Any member may be null. Areas are called in the order of the list.
struct dist_area {
    // Fills the area's operations into "@dist" and the devices that capture forms, cells and glyphs. They find their
    // content with dist_content_of(node), and pass no mark on.
    void (*fill_slots)(dev_class&) = nullptr;
    const dist_device_row* devices = nullptr;
    const dist_request_row* requests = nullptr;
    // Takes a control request that has reached one of those devices. It returns nothing when the request is not this
    // area's.
    std::optional<rip_status> (*control)(dist_content&, const control_request&) = nullptr;

    rip_status (*job_start)(dist_state&) = nullptr;
    // Writes the last words of a content stream, whose text object and clips have been closed.
    void (*content_end)(dist_content&) = nullptr;
    // Adds to the dictionary of a finished page, which is written at the end of the job.
    rip_status (*page_end)(dist_content&, dist_object& page) = nullptr;
    // This is called after the last page, before the page tree and the catalog are written, unless the job has failed.
    rip_status (*job_end)(dist_state&) = nullptr;
};

std::span<const dist_area* const> dist_areas();

} // namespace rip
