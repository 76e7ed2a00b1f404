// Regions: sets of device pixels. Clips, the coverage of filled and stroked paths, glyph boxes and bands are all
// regions.
//
// A region is a list of bands (runs of rows with the same spans), each with sorted spans that never touch. A last
// entry, the terminator, ends the last band:
//
//     y = 2   ##..##      rows: {0, 0} {1, 2} {3, 6}
//     y = 1   ##..##      xs:   0 6  0 2 4 6
//     y = 0   ######
//
// A region that others may hold is never changed: whoever changes it owns the only reference.
#pragma once

#include "rip/kernel/value.h"

#include <cstdint>
#include <span>

namespace rip {

struct pixel_box;
struct rip_path;

enum class fill_rule : uint8_t {
    nonzero = 0,
    evenodd = 1,
    stroke = 2, // the outline of a stroke
    any = 3,    // marks a region that holds under every rule, such as an intersection
};

// A band covers the rows from y up to the next band's y. Its x values are xs[first] up to the next band's first, in
// pairs [start, end). A band without values is a gap.
struct region_row {
    int32_t y;
    uint32_t first;

    bool operator==(const region_row&) const = default;
};

enum region_storage : uint8_t {
    region_in_block, // rows and xs lie behind the header
    region_separate, // rows and xs are blocks of their own
    region_borrowed, // scratch arrays: to keep it, ask region_share
};

struct region : ps_object {
    int32_t x0, x1, y0, y1; // the spans' exact box, ends exclusive; all 0 when empty
    fill_rule rule;
    bool single_rect;       // it has one band with one span, or is the shared empty region
    bool one_span_per_band; // every band has exactly one span
    region_storage storage;
    int32_t row_count; // includes the terminator; 0 if the region is empty
    int32_t x_count;
    region_row* rows;
    int32_t* xs;

    bool empty() const { return row_count == 0; }
    int32_t band_count() const { return row_count ? row_count - 1 : 0; }
    std::span<const int32_t> band(int32_t i) const { return {xs + rows[i].first, xs + rows[i + 1].first}; }
};

// Results are built in these arrays. Each context has three sets, so that two borrowed results can be the operands of
// an operation that writes the third.
struct region_scratch {
    region_row* rows;
    int32_t* xs;
    uint32_t rows_capacity, xs_capacity;
    region shape; // the result, over these arrays
};

// Scan conversions (scan.h) use these arrays one after another.
struct scan_workspace {
    struct scan_edge* edges;
    int32_t* buckets; // first edge of each row, or -1
    struct active_edge* active;
    struct active_column* merged;
    struct level_side_end* side_ends;
    uint32_t edges_capacity, buckets_capacity, active_capacity, merged_capacity, side_ends_capacity;
};

struct region_scratch_sets {
    region_scratch sets[3];
    region glyph_rect; // one rectangle: the box of a run of glyphs; treated as a borrowed result
    region_row glyph_rows[2];
    int32_t glyph_xs[2];
    region* shared_empty;
    scan_workspace scan;
};

// An owned result comes with a reference. A borrowed one may be an operand or a scratch region, which later operations
// overwrite.
enum class region_result : uint8_t { owned, borrowed };

// Operations that answer a region answer null when memory is short (VMerror); their operands are then unchanged.

// Makes a region of one rectangle, which must have x0 < x1 and y0 < y1.
region* region_new_rect(rip_context* ctx, int32_t x0, int32_t y0, int32_t x1, int32_t y1);
// Returns the shared empty region, with one more reference.
region* region_empty(rip_context* ctx);
// Makes a borrowed result one's own. A scratch region is copied; any other gets one more reference.
region* region_share(rip_context* ctx, region* r);
region* region_copy(rip_context* ctx, const region* r);
// Allocates a region in one block. The caller fills its rows and xs, and then calls region_update_bbox.
region* region_alloc(rip_context* ctx, int32_t row_count, int32_t x_count);

// Computes the box, single_rect and one_span_per_band from the bands.
void region_update_bbox(region* r);
bool region_bbox_disjoint(const region* a, const region* b); // boxes that only touch are disjoint
int64_t region_pixel_count(const region& r);
// Tells whether both have the same pixels. Their rules and flags are not compared.
bool region_equal(const region* a, const region* b);

// These two take over the caller's reference and return the changed region, which is the same one when nobody else
// holds it. When memory is short the caller keeps its reference.
region* region_translate(rip_context* ctx, region* r, int32_t dx, int32_t dy);
// Widens the outermost spans of each band by dx, and the first and last band by dy rows.
region* region_grow(rip_context* ctx, region* r, int32_t dx, int32_t dy, bool force_copy);

region* region_intersect(rip_context* ctx, region* a, region* b, region_result result);
region* region_union(rip_context* ctx, region* a, region* b, region_result result);
region* region_subtract(rip_context* ctx, region* a, region* b, region_result result);

// Returns the band that holds row y, or null.
const region_row* region_row_find(const region* r, int32_t y);

// Returns a set of scratch arrays that holds neither of the two regions, or null when memory is short. It has room for
// this many rows, the terminator included, and x values.
region_scratch* region_scratch_begin(rip_context* ctx, uint32_t rows, uint32_t xs, const region* a = nullptr,
                                     const region* b = nullptr);
// These make more room and keep what is there. They return false when memory is short.
[[nodiscard]] bool region_scratch_grow_xs(rip_context* ctx, region_scratch* scratch, uint32_t xs);
[[nodiscard]] bool region_scratch_grow_rows(rip_context* ctx, region_scratch* scratch, uint32_t rows);
// Turns rows 0 to last_row (the terminator) into the result: drops gaps at both ends, sets box and flags.
region* region_finish_scratch(rip_context* ctx, region_scratch* scratch, int32_t last_row, region_result result);
void region_scratch_release(rip_context* ctx); // at the end of the context
bool region_release(rip_context* ctx, ps_object* object);

// ----- scan conversion: the pixels that a path paints

// Device coordinates end here. A path that reaches further is cut to the clip's box, or refused with limitcheck when
// there is no clip.
inline constexpr float device_limit = 2049870720.0F;

// Finds the pixels that a path paints. The path's own region is reused when it was made for
// a compatible rule. `clip` and `rows` may be null. They only save work: the result is right within their rows, but is
// not intersected with them. `cell` has the pixels of the small pattern cell that the path belongs to, if it does:
// thin shapes on its edge are then kept.
rip_status path_to_region(rip_context* ctx, rip_path* path, fill_rule rule, region* clip, const region* rows,
                          ps_owner<region*>& result, const pixel_box* cell = nullptr);
// Does the same, but treats glyph outlines without markers as ordinary outlines.
rip_status path_to_region_plain(rip_context* ctx, rip_path* path, fill_rule rule, region* clip, const region* rows,
                                ps_owner<region*>& result);
// Stores the path's region in the path. It is made by the nonzero rule, and a pixel belongs to it when its centre does.
// An upright rectangle takes every pixel that it touches, except with `by_centres` and when the page model is rendered.
rip_status path_make_region(rip_context* ctx, rip_path* path, bool by_centres = false);
// Finds the pixels whose centres lie inside a path, by the nonzero rule, in the rows that another region spans.
rip_status path_to_centres(rip_context* ctx, rip_path* path, const region& rows, ps_owner<region*>& result);
// Returns the region of every pixel that the rectangle touches.
region* rect_to_region(rip_context* ctx, float x0, float y0, float x1, float y1);
bool path_is_rect(const rip_path* path);
// These make the path of a rectangle that is mapped by a matrix, with its region. The second one also straightens a
// matrix that is nearly upright.
ps_owner<rip_path*> path_make_device_rect(rip_context* ctx, const struct rip_matrix& m, int32_t x, int32_t y, int32_t w,
                                          int32_t h);
ps_owner<rip_path*> path_make_device_rect_snap(rip_context* ctx, rip_matrix& m, int32_t x, int32_t y, int32_t w,
                                               int32_t h);
// Tells whether the current line width is so small that strokes are drawn one pixel wide.
bool stroke_is_thin(const rip_context* ctx);

} // namespace rip
