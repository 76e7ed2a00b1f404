// The devices that take the marks of a glyph's procedure in place of the page.
#pragma once

#include "rip/fonts/font.h"

#include <memory>

namespace rip {

// The device "@cache" paints the marks into this mask. The glyph's origin lies on the pixel corner (x, y).
struct mask_capture {
    mask_capture(rip_context* c, glyph_entry* e, int32_t origin_x, int32_t origin_y)
        : ctx(c), entry(e), x(origin_x), y(origin_y) {}
    ~mask_capture();
    mask_capture(const mask_capture&) = delete;
    mask_capture& operator=(const mask_capture&) = delete;

    rip_context* ctx;
    glyph_entry* entry; // The capture owns the entry. It is null once the cache has taken it.
    int32_t x, y;
};
// Pushes "@cache" and makes the mask's box the clip. The capture is shared because a gstate object may keep the device.
rip_status push_cache_device(rip_context* ctx, std::shared_ptr<mask_capture> capture);

// Pushes "@charpath" or "@charpathstroke". Paths that are filled or stroked are appended to `target`; with
// `outline_strokes` a stroke is appended as its outline.
rip_status push_charpath_device(rip_context* ctx, rip_path* target, bool outline_strokes);

// Appends a path as subpaths of their own.
rip_status append_subpaths(rip_context* ctx, rip_path* target, rip_path* source);

} // namespace rip
