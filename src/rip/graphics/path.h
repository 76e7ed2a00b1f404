// Paths: outlines in device space, as the path operators, text and display lists build them.
//
// A path is shared by saved graphics states and others: change it only through path_current_writable, or while nobody
// else knows it.
#pragma once

#include "rip/graphics/matrix.h"
#include "rip/graphics/region.h"
#include "rip/kernel/value.h"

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

enum class open_subpaths : uint8_t {
    stay_open, // as strokes need them
    close,     // as fills need them, with a line back to the start
};

struct path_slot {
    float x0, y0, x1, y1;

    bool operator==(const path_slot&) const = default;
};
static_assert(sizeof(path_slot) == 16);

// The k-th of these tells which glyph follows a path's k-th marker; fonts/glyphmarkers.cpp writes and reads them. A
// closing marker has 0, 0 and null.
struct path_glyph {
    ps_value sized_font, font; // the font at its size, and its dictionary; both are counted
    ps_value selector;         // what the font finds the glyph by
    uint32_t code;             // the character code
    uint32_t details;          // the length of that code in bytes, and more
};

struct device_box {
    float x0, x1, y0, y1; // minimum and maximum of x, then of y

    bool operator==(const device_box&) const = default;
};

enum path_flags : uint16_t {
    path_box_fixed = 0x1,       // setbbox gave the box; points may leave it by 0.1 pixel at most
    path_box_valid = 0x2,       // the box holds every point so far; a curve's box is that of its control points
    path_box_pending = 0x4,     // the subpath's start is not yet in the box: it enters with the next segment
    path_ideographic = 0x8,     // a glyph of a font with LanguageGroup 1, whose thinnest strokes must not drop out
    path_instructed = 0x10,     // a glyph that hints have fitted; a bar that they leave no height is still drawn
    path_keeps_area = 0x20,     // becomes about as many pixels as its area has, not all that it touches
    path_made_as_rect = 0x200,  // path_seg_alloc made it
    path_user_cached = 0x400,   // built by a user path that asked for caching; copies never carry it
    path_glyph_outline = 0x800, // made while glyphs were captured: becomes a region by the rules for glyphs
    path_region_first = 0x8000, // lists make its region when they read it back
};

struct rip_path : ps_object {
    uint16_t flags;
    device_box box;
    // This counted region was made from the slots, or stands for them in a clip that has none. It may be null.
    rip::region* region;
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

// ----- whole paths. The functions that return a path return null when memory is short.

ps_owner<rip_path*> path_new(rip_context* ctx, uint32_t capacity);
// Makes a path that stands for a region, and takes over the reference to that. A null region gives null.
ps_owner<rip_path*> path_of_region(rip_context* ctx, region* shape);
// With `keep_region` the copy shares the source's region. A null source gives an empty path.
ps_owner<rip_path*> path_copy(rip_context* ctx, const rip_path* source, bool keep_region);
// The target's region is left alone: append only where none is in use.
rip_status path_append(rip_context* ctx, rip_path* target, rip_path* source);
bool path_equal(const rip_path* a, const rip_path* b);
// True if `quad` is a quadrilateral, and no point of the path lies outside it.
bool quad_encloses(const rip_path& quad, const rip_path& path);
// Moves the path, its box and its region.
rip_status path_bbox_add(rip_context* ctx, rip_path* path, float dx, float dy);
// Computes the box from the slots when it isn't valid yet.
void path_stroke_outline(rip_context* ctx, rip_path* path);

// Makes the path of a rectangle that is mapped by a matrix. Its region is made at once when it stays upright.
rip_status path_make_rect(rip_context* ctx, const rip_matrix& m, float x0, float y0, float x1, float y1,
                          ps_owner<rip_path*>& result);
// Makes the path of a rectangle in device space, with its region.
ps_owner<rip_path*> path_seg_alloc(rip_context* ctx, float x0, float y0, float x1, float y1);

// Appends a slot, or two for a curve, and returns the first one for the caller to fill in. Returns null when memory is
// short. Don't append a break to an empty path.
path_slot* path_seg_append_to(rip_context* ctx, rip_path* path, path_op op);
// Does the same to the current path, which is made writable and loses its region.
path_slot* path_seg_append(rip_context* ctx, path_op op);
// Frees what a path holds when its last reference has gone.
bool path_release(rip_context* ctx, ps_object* object);

// ----- the current path of the graphics state

// Returns the current path, which is copied first if it is shared. Returns null when memory is short.
rip_path* path_current_writable(rip_context* ctx);
// Makes the path the current one. A null path gives VMerror.
rip_status path_set_current(rip_context* ctx, ps_owner<rip_path*> path);

// These build the current path. Callers make sure that there is a current point where one is needed. A point that is
// not finite or leaves a fixed box gives rangecheck.
rip_status path_moveto(rip_context* ctx, float x, float y);
rip_status path_moveto_dev(rip_context* ctx, float x, float y);
// Makes sure of a current point for what goes on from there, or returns nocurrentpoint.
rip_status path_need_point(rip_context* ctx);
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
// A current path that has only a region (clippath) becomes that region's outline.
rip_status path_from_region(rip_context* ctx);

// Arcs are built in user space, angles in degrees.
rip_status path_arc(rip_context* ctx, float x, float y, float r, float a1, float a2, bool clockwise);
// Appends one curve for an arc of at most 90 degrees that starts at the current point.
rip_status path_arc_piece(rip_context* ctx, float cx, float cy, float r, float from, float to);
// Appends an arc that touches the line from the current point to (x1, y1) and the line from there to (x2, y2). It
// stores the two tangent points in t1 and t2.
rip_status path_arct(rip_context* ctx, float x1, float y1, float x2, float y2, float r, device_point& t1,
                     device_point& t2);

// These append closed rectangles and quadrilaterals to any path. When it is the current path, the current point
// follows.
rip_status path_add_rect(rip_context* ctx, rip_path* path, float x, float y, float w, float h, bool other_way = false);
rip_status path_add_quad(rip_context* ctx, rip_path* path, const device_point (&corners)[4]); // device space
// `rectangles` is an array of numbers, or an encoded number string, of x y w h quadruples. When `one_way` is set, those
// with a negative side run round the same way as the others, so that a nonzero fill takes in all of them.
rip_status path_add_rect_list(rip_context* ctx, rip_path* path, ps_value rectangles, bool one_way);
rip_status path_reverse(rip_context* ctx, rip_path* path);
rip_status path_flatten_current(rip_context* ctx);
// Moves what was built under the matrix `before` to where the present one maps it. PDF content keeps its path in user
// space.
rip_status path_follow_ctm(rip_context* ctx, const rip_matrix& before);
// True when shapes are written down. Then another device draws them, at any resolution.
bool path_is_for_others(const rip_context* ctx);
// Returns how many pixels the lines that a path keeps in place of a curve may be off.
float path_flatness(const rip_context* ctx);
// Returns a copy with lines in place of curves, or null when memory is short.
ps_owner<rip_path*> path_flattened(rip_context* ctx, const rip_path* path, float flatness);
// Returns a path in which what lies outside the box and its margin has become lines along the edges, so that it fills
// the same pixels inside. Curves that reach beyond become lines, which are closer by the factor `detail` than the
// state's flatness asks; with more than 1, their parts inside stay curves. Returns null when memory is short.
ps_owner<rip_path*> path_clip_to_box(rip_context* ctx, const rip_path* path, const device_box& box, bool close_open,
                                     float detail = 1);
// Not all readers of a written document cope with points millions of pixels away. If the path has some, `near` becomes
// a new path, cut well outside any page; otherwise it stays null. `to_device` maps the written coordinates to those of
// the path.
rip_status path_cut_if_far(rip_context* ctx, const rip_path* path, const rip_matrix& to_device, open_subpaths ends,
                           ps_owner<rip_path*>& near);

// Builds a user path, plain or encoded, and appends it to a path, or to the current one.
rip_status upath_build(rip_context* ctx, ps_value userpath, ps_owner<rip_path*>& result);
rip_status upath_append(rip_context* ctx, ps_value userpath);
// Reads the numbers of an array or an encoded number string. Anything else gives typecheck.
rip_status upath_numbers(ps_value source, std::vector<float>& numbers);

// This is the length of the handles of a Bezier curve that stands for a quarter of the unit circle.
inline constexpr float quarter_circle = 0.5522847498666668F;

inline device_box box_of(const region* r) {
    return {static_cast<float>(r->x0), static_cast<float>(r->x1), static_cast<float>(r->y0), static_cast<float>(r->y1)};
}

} // namespace rip
