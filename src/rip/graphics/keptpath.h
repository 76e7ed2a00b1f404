// The `set_path` of devices that keep a path until they are told to fill or stroke it.
#pragma once

#include "rip/graphics/device.h"
#include "rip/graphics/path.h"

#include <utility>

namespace rip {

// T is the device's private data. It has the counted reference `path`, and `rule`.
template<class T> rip_status dev_keep_path(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node) {
    T& data = node->state<T>();
    ps_ref(path);
    ps_unref(ctx, std::exchange(data.path, path));
    data.rule = rule;
    return rip_status::ok;
}

} // namespace rip
