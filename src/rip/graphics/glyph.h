// Glyphs as bitmaps: what the glyph cache keeps, what text hands to the devices, and what they draw.
#pragma once

#include "rip/kernel/value.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace rip {

struct region;

// A cached glyph is this record, followed by its mask. The cache allocates it, and only the cache frees it.
//
// The mask is a bitmap whose rows are 32-bit words, least significant bit first. The top row comes first.
struct glyph_entry {
    uint32_t size; // The record and its mask take this many bytes.
    bool pinned;   // True while the page's display list refers to the glyph.
    bool as_path;  // True when the glyph is too large for a mask, and is drawn as a path.
    uint16_t width, height;
    int32_t x0, y0;             // These are the left column and the lowest row, counted from the glyph's origin.
    float advance_x, advance_y; // The advance is in device space.

    int32_t stride() const { return ((width + 31) >> 5) * 4; }
    uint8_t* mask() { return reinterpret_cast<uint8_t*>(this + 1); }
    const uint8_t* mask() const { return reinterpret_cast<const uint8_t*>(this + 1); }
};

// One glyph of a run. It covers the rows y - height to y - 1; the mask's first row is row y - 1.
struct placed_glyph {
    int32_t x, y;       // These are the left column and the row above the top one.
    glyph_entry* glyph; // This is null where there is nothing to draw.
};
static_assert(sizeof(placed_glyph) == 16, "display lists keep runs as bytes");

using glyph_run = std::span<const placed_glyph>;

// These return the region of one placed glyph, and the box of a run as a borrowed region of one rectangle. They return
// null when memory is short.
region* glyph_to_region(rip_context* ctx, const glyph_entry* glyph, int32_t x, int32_t y);
region* glyphs_bbox_region(rip_context* ctx, glyph_run run);

} // namespace rip
