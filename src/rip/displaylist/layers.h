// The player can tell the pixels of a cell's marks instead of drawing them, and can draw layers in place of marks. A
// layer is what consecutive marks of one colour paint. They are numbered as the marks follow each other.
#pragma once

#include "rip/graphics/control.h"
#include "rip/graphics/device.h"
#include "rip/graphics/region.h"

#include <cstdint>

namespace rip {

class dl_layer_view {
public:
    virtual rip_status paint(rip_context* ctx, const region& pixels, int32_t layer) = 0;
    virtual void follow(const control_request&) {} // It lies between the marks.

protected:
    ~dl_layer_view() = default;
};

class dl_layer_painter {
public:
    virtual ~dl_layer_painter() = default;
    // The layer's colour is in force. Nothing is painted for a layer that others hide.
    virtual rip_status paint(rip_context* ctx, int32_t number, dev_node* node) = 0;
};

} // namespace rip
