// The `set_path` of devices that keep a path until they are told to fill or stroke it.
#pragma once

#include "rip/graphics/device.h"
#include "rip/graphics/path.h"

namespace rip {

// T is the device's private data. It has `path`, an owner, and `rule`.
template<class T> rip_status dev_keep_path(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node) {
    T& data = node->state<T>();
    data.path = ps_share(ctx, path);
    data.rule = rule;
    return rip_status::ok;
}

} // namespace rip
