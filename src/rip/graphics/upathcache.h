// Regions of user paths that asked for caching (ucache), kept for paths that are equal but for their place.
#pragma once

#include "rip/graphics/gstate.h"
#include "rip/graphics/path.h"

#include <cstdint>
#include <list>

namespace rip {

struct upath_cache {
    struct entry {
        ps_owner<rip_path*> path;
        ps_owner<region*> shape;
        line_state state; // The region was made under this state.
        int32_t tx, ty;   // The CTM's origin lay here.
        int32_t bytes;
    };
    std::list<entry> entries; // The entry that was used last comes first.
};

// Returns the cached region, moved to the path's place and with a reference for the caller. Returns null when the cache
// has none.
region* path_region_cache_lookup(rip_context* ctx, const rip_path* path, fill_rule rule);
void path_region_cache_store(rip_context* ctx, rip_path* path, region* shape);
void upath_cache_clear(rip_context* ctx);

} // namespace rip
