// Glyphs as bitmaps: what the glyph cache keeps, what text hands to the devices, and what they draw.
#pragma once

#include "rip/kernel/value.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace rip {

struct region;

// A cached glyph: the record, then its mask. Allocated by the cache, which alone frees it.
//
// The mask is a bitmap: rows of 32-bit words, least significant bit first, the top row first.
struct glyph_entry {
    uint32_t size; // bytes of the block
    bool pinned;   // the page's display list names it
    bool as_path;  // too large for a mask
    uint16_t width, height;
    int32_t x0, y0;             // left column and lowest row, from the glyph's origin
    float advance_x, advance_y; // in device space

    int32_t stride() const { return ((width + 31) >> 5) * 4; }
    uint8_t* mask() { return reinterpret_cast<uint8_t*>(this + 1); }
    const uint8_t* mask() const { return reinterpret_cast<const uint8_t*>(this + 1); }
};

// One glyph of a run. It covers the rows y - height to y - 1; the mask's first row is row y - 1.
struct placed_glyph {
    int32_t x, y;       // left column; one past the top row
    glyph_entry* glyph; // null: nothing to draw here
};
static_assert(sizeof(placed_glyph) == 16, "display lists keep runs as bytes");

using glyph_run = std::span<const placed_glyph>;

// The region of one placed glyph, and the box of a run as a region of one rectangle (borrowed). Null: out of memory.
region* glyph_to_region(rip_context* ctx, const glyph_entry* glyph, int32_t x, int32_t y);
region* glyphs_bbox_region(rip_context* ctx, glyph_run run);

} // namespace rip
