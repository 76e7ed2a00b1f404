// Devices that are put in front of a node when a mark needs them, and that go when it has ended.
#include "rip/graphics/device.h"

#include "rip/graphics/gstate.h"

namespace rip {

rip_status dev_insert(rip_context* ctx, const char* name, dev_node* node) {
    const dev_class& device = dev_find_class(ctx, name);
    return device.flags & dev_null ? rip_status::ok : dev_push_before(ctx, device, node);
}

rip_status dev_push_pattern(rip_context* ctx, pattern_record* pattern, bool remove, dev_node* node) {
    gstate* gs = ctx->gs;
    if (remove) {
        dev_node* device = gs->device_chain;
        while (device && device->next && !(device->dev.flags & dev_pattern)) {
            if (device->flags & dev_base)
                return rip_status::ok;
            device = device->next;
        }
        if (!device || !device->next || !(device->dev.flags & dev_pattern))
            return rip_status::ok;
        const rip_status status = dev_node_free(ctx, device);
        if (device == gs->device_chain && gs->saved && gs->saved->device_chain == device)
            gs->device_flags |= dev_compares_all;
        return status;
    }

    dev_node* start = nullptr;
    for (dev_node* device = gs->device_chain; device; device = device->next) {
        if (device->dev.flags & dev_pattern) {
            start = device;
            break;
        }
        // A "@pattern" behind a recorder has the colour from outside, for marks that the list doesn't colour itself.
        if (device->dev.flags & dev_recorder)
            break;
        if (!device->next && device->flags & dev_base && !(device->flags & dev_glyph_cache))
            break;
    }
    if (!start && node) {
        if (rip_status status = dev_insert(ctx, "@pattern", node); failed(status))
            return status;
        start = node;
    }
    return send_control(ctx, {control::pattern_colour, pattern, 0}, start);
}

} // namespace rip
