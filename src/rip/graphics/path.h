// Paths: outlines in device space, as the path operators, text and display lists build them.
//
// A path is shared by saved graphics states and others: change it only through path_current_writable, or while nobody
// else knows it.
#pragma once

#include "rip/graphics/matrix.h"
#include "rip/kernel/value.h"
#include "rip/raster/region.h"

#include <cstdint>
#include <span>
#include <vector>

namespace rip {

// Every segment carries its own start, so nothing marks the start of a subpath: one begins at the first slot, after a
// close and after a break.
enum class path_op : uint8_t {
    close = 0, // line from the last point (x0, y0) back to the subpath's start (x1, y1)
    line = 1,
    curve = 2, // two slots: start and first control point, then second control point and end
    move = 3,  // break: the next slot begins a subpath
    glyph = 4, // marker before and after a glyph's outline; (x0, y0) is its point, the rest is in the path's glyphs
};

struct path_slot {
    float x0, y0, x1, y1;

    bool operator==(const path_slot&) const = default;
};
static_assert(sizeof(path_slot) == 16);

// The k-th glyph marker's values. a and b hold references; the closing marker has 0, 0 and null.
struct path_glyph {
    ps_value a, b, c;
    uint32_t value; // the text code's, kept when the configuration asks for extra path records
    uint32_t code;
};

struct device_box {
    float x0, x1, y0, y1; // minimum and maximum of x, then of y

    bool operator==(const device_box&) const = default;
};

enum path_flags : uint16_t {
    path_box_fixed = 0x1,           // set by setbbox: points must lie inside, 0.1 pixel aside
    path_box_valid = 0x2,           // the box holds every point so far; a curve's box is that of its control points
    path_box_pending = 0x4,         // the subpath's start is not yet in the box: it enters with the next segment
    path_ideographic = 0x8,         // a glyph of a font with LanguageGroup 1, whose thinnest strokes must not drop out
    path_made_as_rect = 0x200,      // by path_seg_alloc
    path_user_cached = 0x400,       // built by a user path that asked for caching; copies never carry it
    path_glyph_outline = 0x800,     // made while glyphs were captured: becomes a region by the rules for glyphs
    path_wants_line_state = 0x1000, // lists write the line state before it
    path_region_first = 0x8000,     // lists make its region when they read it back
};

struct rip_path : ps_object {
    uint16_t flags;
    device_box box;
    rip::region* region; // made from these slots, or standing for them when there are none (a clip); counted
    uint32_t count, capacity;
    path_slot* slots; // one block: the slots, then one op for each
    path_op* ops;
    uint32_t glyph_count, glyph_capacity;
    path_glyph* glyphs;

    // A clip made under dev_keeps_geometry is `clip_outer` narrowed by `clip_shape`; both are counted. It has no
    // segments, and its box and region only enclose it. Copies of a path have no such history.
    rip_path *clip_shape, *clip_outer;
    fill_rule clip_shape_rule;

    bool empty() const { return count == 0; }
    path_op last_op() const { return ops[count - 1]; } // only when not empty
    std::span<path_slot> all_slots() const { return {slots, count}; }
};

// ----- whole paths. Null: out of memory.

rip_path* path_new(rip_context* ctx, uint32_t capacity);
// keep_region shares the region. A null source gives an empty path.
rip_path* path_copy(rip_context* ctx, const rip_path* source, bool keep_region);
// Into an existing empty path with room enough, or a new one when `target` is null; the region is duplicated, not
// shared. A null source makes the target null.
rip_status path_copy_into(rip_context* ctx, const rip_path* source, rip_path*& target, bool copy_region);
// The target's region is left alone: append only where none is in use.
rip_status path_append(rip_context* ctx, rip_path* target, rip_path* source);
bool path_equal(const rip_path* a, const rip_path* b);
// Moves the path, its box and its region.
rip_status path_bbox_add(rip_context* ctx, rip_path* path, float dx, float dy);
// Computes the box from the slots when it isn't valid yet.
void path_stroke_outline(rip_context* ctx, rip_path* path);

// A rectangle through a matrix; its region is made at once when it stays a rectangle.
rip_status path_make_rect(rip_context* ctx, const rip_matrix& m, float x0, float y0, float x1, float y1,
                          rip_path*& result);
// A rectangle in device space, with its region. Null: out of memory.
rip_path* path_seg_alloc(rip_context* ctx, float x0, float y0, float x1, float y1);

// Appends a slot (two for a curve) and answers the first one, to be filled in; null when memory is short. A break on an
// empty path appends nothing: test for it first.
path_slot* path_seg_append_to(rip_context* ctx, rip_path* path, path_op op);
// The same on the current path, made writable; drops its region.
path_slot* path_seg_append(rip_context* ctx, path_op op);
// Gives up what a path holds: its last reference has gone.
bool path_release(rip_context* ctx, ps_object* object);

// ----- the current path of the graphics state

// Copies it first when it is shared; null when memory is short.
rip_path* path_current_writable(rip_context* ctx);
// Takes over the reference; null gives VMerror.
rip_status path_set_current(rip_context* ctx, rip_path* path);

// Construction. The callers make sure that there is a current point where one is needed. Errors: rangecheck for points
// that are not finite or leave a fixed box, VMerror.
rip_status path_moveto(rip_context* ctx, float x, float y);
rip_status path_moveto_dev(rip_context* ctx, float x, float y);
rip_status path_rmoveto(rip_context* ctx, float dx, float dy);
rip_status path_lineto_user(rip_context* ctx, float x, float y);
rip_status path_rlineto(rip_context* ctx, float dx, float dy);
rip_status path_lineto_dev(rip_context* ctx, float x, float y);
rip_status path_curveto_user(rip_context* ctx, float x1, float y1, float x2, float y2, float x3, float y3);
rip_status path_rcurveto(rip_context* ctx, float x1, float y1, float x2, float y2, float x3, float y3);
rip_status path_curveto_dev(rip_context* ctx, float x1, float y1, float x2, float y2, float x3, float y3);
rip_status path_close(rip_context* ctx);
rip_status path_end_subpath(rip_context* ctx);
rip_status path_setbbox(rip_context* ctx, float llx, float lly, float urx, float ury);
// A current path that has only a region (clippath) becomes one rectangle for each of its spans.
rip_status path_from_region(rip_context* ctx);

// Arcs are built in user space, angles in degrees.
rip_status path_arc(rip_context* ctx, float x, float y, float r, float a1, float a2, bool clockwise);
// At most 90 degrees, from the current point.
rip_status path_arc_piece(rip_context* ctx, float cx, float cy, float r, float from, float to);
// Tangent to the lines from the current point to p1 and on to p2; tells the two tangent points.
rip_status path_arct(rip_context* ctx, float x1, float y1, float x2, float y2, float r, device_point& t1,
                     device_point& t2);

// Closed rectangles and quadrilaterals, appended to any path. When it is the current path, the current point follows.
rip_status path_add_rect(rip_context* ctx, rip_path* path, float x, float y, float w, float h);
rip_status path_add_quad(rip_context* ctx, rip_path* path, const device_point (&corners)[4]); // device space
// An array of numbers, or an encoded number string, of x y w h quadruples.
rip_status path_add_rect_list(rip_context* ctx, rip_path* path, ps_value rectangles);
// The runs of set bits in one row of a mask, as quadrilaterals in the current path. `m`: from mask to device space.
rip_status path_add_mask_row(rip_context* ctx, const uint8_t* bits, int32_t count, int32_t row, const rip_matrix& m);
rip_status path_reverse(rip_context* ctx, rip_path* path);
rip_status path_flatten_current(rip_context* ctx);
// What lies outside the box becomes lines along its edges: the same pixels inside are filled. Null: out of memory.
rip_path* path_clip_to_box(rip_context* ctx, const rip_path* path, const device_box& box, bool close_open,
                           float margin = 2);

// User paths: arrays of numbers and operators, or encoded. A new path, or appended to the current one.
rip_status upath_build(rip_context* ctx, ps_value userpath, bool append, rip_path*& result);
// The numbers of an array or an encoded number string; typecheck when it is neither.
rip_status upath_numbers(ps_value source, std::vector<float>& numbers);

// The length of the handles of a Bezier curve that stands for a quarter of the unit circle.
inline constexpr float quarter_circle = 0.5522847498666668F;

inline device_box box_of(const region* r) {
    return {static_cast<float>(r->x0), static_cast<float>(r->x1), static_cast<float>(r->y0), static_cast<float>(r->y1)};
}

} // namespace rip
