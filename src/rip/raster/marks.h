// Marks in one colour word, or screened: what all writers have in common. Shapes and clips lie inside the band.
#pragma once

#include "rip/colour/halftone.h"
#include "rip/raster/band_writer.h"

#include <cstdint>

namespace rip {

// A plane of 1 or 4 bits shows a level between two of its values by mixing them, as the thresholds of a screen say.
struct screen_pattern {
    halftone_tile* tile;
    int level; // from 1 to 254; it is compared with the thresholds
    int base;  // the lower of the two values, which is 0 in planes of 1 bit
    uint64_t invert;
};

struct solid_paint {
    uint64_t colour;                        // the pixel, repeated
    uint64_t planes;                        // bits of the pixels that change
    bool wide;                              // overprint combines channels of 16 bits, not of 8
    const screen_pattern* screen = nullptr; // if it is set, it replaces the colour
};

void paint_region(rip_context* ctx, const band_writer& w, const region& shape, const solid_paint& paint);
void paint_hairlines(rip_context* ctx, const band_writer& w, const region& clip, std::span<const hairline> lines,
                     const solid_paint& paint);
rip_status paint_glyphs(rip_context* ctx, const band_writer& w, const region& clip, glyph_run run,
                        const solid_paint& paint);
rip_status paint_mask_row(rip_context* ctx, const band_writer& w, region* clip, const mask_row& mask,
                          const solid_paint& paint);

// These two find the pixels inside the clip that a row paints. The caller owns the result.
rip_status mask_row_region(rip_context* ctx, region* clip, const mask_row& mask, region*& result);
rip_status image_row_region(rip_context* ctx, const region& clip, const image_row_place& place, int32_t count,
                            region*& result);

// Adds the runs of a mask row to the current path, as quadrilaterals.
rip_status path_add_mask_row(rip_context* ctx, const mask_row& mask);

// ----- the shapes, for writers that store them in other ways. `paint` gets rectangles (x0, x1, y0, y1).

template<class Paint>
void clip_rect(const region& clip, int32_t x0, int32_t x1, int32_t y0, int32_t y1, Paint&& paint) {
    if (x0 >= x1 || y0 >= y1 || clip.empty() || x0 >= clip.x1 || x1 <= clip.x0)
        return;
    const region_row* row = region_row_find(&clip, y0 > clip.y0 ? y0 : clip.y0);
    for (; row && row < clip.rows + clip.band_count() && row->y < y1; ++row) {
        const int32_t top = row[1].y < y1 ? row[1].y : y1, low = row->y > y0 ? row->y : y0;
        for (const int32_t *xs = clip.xs + row->first, *end = clip.xs + row[1].first; xs != end && xs[0] < x1; xs += 2)
            if (xs[1] > x0)
                paint(xs[0] > x0 ? xs[0] : x0, xs[1] < x1 ? xs[1] : x1, low, top);
    }
}

// A steep line paints one pixel in each row, and a shallow one in each column: that in which it crosses the middle.
template<class Paint> void walk_hairline(const region& clip, hairline line, Paint&& paint);

template<class Paint> void walk_mask_row(const region& clip, const mask_row& mask, Paint&& paint);

// Finds a mask row's runs one after another, as columns [from, to) of the whole mask. Slanted runs come in pieces: see
// mask_piece_columns.
class mask_runs {
public:
    explicit mask_runs(const mask_row& row) : to(row.place.first.column), mask(row), run_end(to) {}
    bool next(); // Returns false when there are no more.

    int32_t from = 0, to;

private:
    const mask_row& mask;
    int32_t run_end;
};

} // namespace rip

#include "rip/raster/marks_walk.h"
