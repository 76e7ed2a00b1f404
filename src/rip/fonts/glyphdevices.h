// The devices that take the marks of a glyph's procedure in place of the page.
#pragma once

#include "rip/fonts/font.h"

#include <memory>
#include <vector>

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

// The device "@glyphdots" finds out whether a glyph is one bitmap and nothing else.
struct dots_capture {
    std::vector<uint8_t> rows; // Each has whole bytes, in which a set bit is ink.
    int32_t width = 0, height = 0;
    rip_matrix to_device; // from columns and rows
    bool has_colour_of_text = false, has_more = false;

    // A glyph without marks counts as an empty bitmap.
    bool is_bitmap() const { return has_colour_of_text && !has_more; }
};
// Pushes "@glyphdots" and makes a very large box the clip.
rip_status push_dots_device(rip_context* ctx, std::shared_ptr<dots_capture> capture);

// Pushes "@charpath" or "@charpathstroke". Paths that are filled or stroked are appended to `target`; with
// `outline_strokes` a stroke is appended as its outline.
rip_status push_charpath_device(rip_context* ctx, rip_path* target, bool outline_strokes);

// What is drawn in this graphics state is a glyph in the text's colour. All of it becomes pixels like the outlines of
// other fonts: also the path that the glyph may have begun already, and marks that go to the page.
rip_status begin_letter(rip_context* ctx);

// Appends a path as subpaths of their own.
rip_status append_subpaths(rip_context* ctx, rip_path* target, rip_path* source);

} // namespace rip
