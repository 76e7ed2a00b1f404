// Paths: building, copying, joining and comparing them, and the current path.
#include "rip/graphics/path.h"

#include "rip/graphics/pathuse.h"

#include "rip/graphics/gstate.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <span>
#include <utility>
#include <vector>

namespace rip {
namespace {

// Points may leave a fixed box by this much.
constexpr float box_tolerance = 0.1F;

// Members of device_box come in the order x0, x1, y0, y1, so a single point is given as {x, x, y,
// y}.
void box_start(device_box& box, float x, float y) { box = {x, x, y, y}; }

void box_extend(device_box& box, float x, float y) {
    box.x0 = std::min(box.x0, x);
    box.x1 = std::max(box.x1, x);
    box.y0 = std::min(box.y0, y);
    box.y1 = std::max(box.y1, y);
}

void box_join(device_box& box, const device_box& other) {
    box = {std::min(box.x0, other.x0), std::max(box.x1, other.x1), std::min(box.y0, other.y0),
           std::max(box.y1, other.y1)};
}

// Written so that a NaN coordinate fails each comparison and is refused. With box.x1 at 100, x =
// 100.05 passes and x = 100.2 doesn't.
bool box_allows(const device_box& box, float x, float y) {
    return x - box.x0 >= -box_tolerance && x - box.x1 <= box_tolerance && y - box.y0 >= -box_tolerance &&
           y - box.y1 <= box_tolerance;
}

// The region caches the pixels of the outline as it stands, so the functions that change the
// current path's points call this before they do so.
void drop_region(rip_context* ctx, rip_path* path) { ps_unref(ctx, std::exchange(path->region, nullptr)); }

// The block holds the slots, then one op for each.
bool resize(rip_context* ctx, rip_path* path, uint32_t capacity) {
    // Growing may move the block, so a path_slot pointer obtained before a reserve or an append
    // must not be used afterwards. On failure the path's fields still hold the old block and
    // capacity.
    auto* block = static_cast<uint8_t*>(
        mem_realloc(ctx, path->slots, static_cast<size_t>(capacity) * (sizeof(path_slot) + sizeof(path_op))));
    if (!block)
        return false;
    // The ops follow the room for slots, not the slots in use, so their place depends on the
    // capacity. With slots of 16 bytes, growing from 20 to 40 moves them from byte 320 to byte
    // 640. Old and new place can overlap, hence memmove. This works for growth alone: a smaller
    // block would have lost the ops before they were moved.
    uint8_t* ops = block + capacity * sizeof(path_slot);
    std::memmove(ops, block + path->capacity * sizeof(path_slot), path->count);
    path->slots = reinterpret_cast<path_slot*>(block);
    path->ops = reinterpret_cast<path_op*>(ops);
    path->capacity = capacity;
    return true;
}

// Most paths are short; a few (flattened text, maps) are very long.
bool reserve(rip_context* ctx, rip_path* path, uint32_t more) {
    const uint32_t needed = path->count + more, old = path->capacity;
    if (needed <= old)
        return true;
    // Small paths grow by 20, those from 200 slots by 200, those from 2000 by a quarter: 20
    // becomes 40, 200 becomes 400, 2000 becomes 2500. A larger request, as from path_append, gets
    // just what it needs.
    uint32_t grown = old + old / 4;
    if (old < 2000)
        grown = old + (old < 200 ? 20 : 200);
    return resize(ctx, path, std::max(needed, grown));
}

bool reserve_glyphs(rip_context* ctx, rip_path* path, uint32_t more) {
    const uint32_t needed = path->glyph_count + more;
    if (needed <= path->glyph_capacity)
        return true;
    // Doubles the room, with at least 16 entries. The capacity is stored after the array has
    // grown, so a failure leaves both as they were.
    const uint32_t capacity = std::max({needed, path->glyph_capacity * 2, 16U});
    if (!mem_resize(ctx, path->glyphs, capacity))
        return false;
    path->glyph_capacity = capacity;
    return true;
}

// The caller must have called reserve_glyphs for the target, since no room is checked here. Each
// copied entry counts both its fonts once more, and path_release gives those counts back for each
// path.
void copy_glyphs(rip_path* target, const rip_path* source) {
    for (uint32_t i = 0; i < source->glyph_count; ++i) {
        const path_glyph& glyph = source->glyphs[i];
        ps_ref(glyph.sized_font);
        ps_ref(glyph.font);
        target->glyphs[target->glyph_count++] = glyph;
    }
}

// A segment begins at the current point: it enters the box now, or must lie in a fixed one.
rip_status enter_start(rip_path* path, const device_point& start) {
    if (path->flags & path_box_fixed) {
        // A fixed box is tested just after a moveto. Otherwise the start is the end of the segment
        // before, which was tested when it was added.
        if (path->flags & path_box_pending && !box_allows(path->box, start.x, start.y))
            return rip_status::rangecheck;
    } else if (!(path->flags & path_box_valid)) {
        // The first segment of a path without a box starts one; lineto and curveto then extend it
        // by their other points.
        box_start(path->box, start.x, start.y);
        path->flags |= path_box_valid;
    } else if (path->flags & path_box_pending) {
        box_extend(path->box, start.x, start.y);
    }
    // Until a segment starts there, a moveto leaves no trace in the box. That is why a trailing
    // moveto doesn't enlarge it.
    path->flags &= ~path_box_pending;
    return rip_status::ok;
}

// Moves, closes and glyphs don't count as segments here. path_lineto_dev uses this to drop a
// repeated point, and path_close to choose between closing a line and making a dot.
bool ends_with_segment(const rip_path* path) {
    return !path->empty() && (path->last_op() == path_op::line || path->last_op() == path_op::curve);
}

} // namespace

// With capacity 0 the path has no block at all; the first append makes one. A null result means
// that memory ran out, and a path whose block couldn't be had is released by its owner on return.
ps_owner<rip_path*> path_new(rip_context* ctx, uint32_t capacity) {
    ps_owner path(ctx, vm_new<rip_path>(ctx, type_path, 0));
    if (!path)
        return path;
    path->attributes = attr_read;
    if (ctx->gs && ctx->gs->device_flags & (dev_glyph_outlines | dev_glyph_cache))
        path->flags = path_glyph_outline;
    else if (ctx->gs && ctx->gs->state_flags & state_keeps_area)
        path->flags = path_keeps_area;
    if (capacity && !resize(ctx, path, capacity))
        return {};
    return path;
}

bool path_release(rip_context* ctx, ps_object* object) {
    auto* path = static_cast<rip_path*>(object);
    for (uint32_t i = 0; i < path->glyph_count; ++i) {
        ps_unref(ctx, path->glyphs[i].sized_font);
        ps_unref(ctx, path->glyphs[i].font);
    }
    mem_free(ctx, path->glyphs);
    mem_free(ctx, path->slots);
    ps_unref(ctx, path->region);
    ps_unref(ctx, path->clip_shape);
    // A clip's history can be too long to be released by recursion.
    rip_path* outer = path->clip_outer;
    // A link with one reference would be destroyed by ps_unref, which would come back here for the
    // next link. So its clip_outer is taken out first, and the loop goes on with that. It stops at
    // the first link that someone else holds too, where the unref below just gives up one count.
    while (outer && outer->refs == 1)
        ps_unref(ctx, std::exchange(outer, std::exchange(outer->clip_outer, nullptr)));
    ps_unref(ctx, outer);
    return true;
}

// A null source gives an empty path with room for 20 slots. The copy takes the source's flags in
// place of those path_new chose, but not path_user_cached, and it leaves out the clip's shape and
// history. The region comes along, shared, if keep_region asks for it; a caller about to change
// the points passes false.
ps_owner<rip_path*> path_copy(rip_context* ctx, const rip_path* source, bool keep_region) {
    ps_owner copy = path_new(ctx, source ? source->count : 20);
    if (!copy || !source)
        return copy;
    if (!reserve_glyphs(ctx, copy, source->glyph_count))
        return {};
    copy->flags = source->flags & ~path_user_cached;
    copy->box = source->box;
    copy->count = source->count;
    if (source->count) {
        std::copy_n(source->slots, source->count, copy->slots);
        std::copy_n(source->ops, source->count, copy->ops);
    }
    copy_glyphs(copy, source);
    if (keep_region)
        copy->region = ps_share(ctx, source->region).release();
    return copy;
}

rip_status path_append(rip_context* ctx, rip_path* target, rip_path* source) {
    if (source->empty())
        return rip_status::ok;
    // Makes sure that the source's box is valid, for the test and the join below.
    path_stroke_outline(ctx, source);
    const device_box& box = source->box;
    // Unlike single points, an appended path gets no tolerance: its box must lie wholly within the
    // fixed one. A source with a fixed box of its own isn't tested; the two boxes are joined
    // instead.
    if (target->flags & path_box_fixed && !(source->flags & path_box_fixed) &&
        !(box.x0 >= target->box.x0 && box.x1 <= target->box.x1 && box.y0 >= target->box.y0 && box.y1 <= target->box.y1))
        return rip_status::rangecheck;
    // Both arrays get their room before anything in the target changes, so a VMerror leaves its
    // contents as they were.
    if (!reserve(ctx, target, source->count) || !reserve_glyphs(ctx, target, source->glyph_count))
        return rip_status::VMerror;

    if (target->empty())
        target->flags |= source->flags & path_glyph_outline;
    // A target that is empty or holds a single glyph has no box worth keeping, so the source's
    // replaces it, unless the target's box is fixed.
    const bool has_marks = target->count > 1 || (target->count == 1 && target->last_op() != path_op::glyph);
    if (has_marks || target->flags & path_box_fixed)
        box_join(target->box, box);
    else
        target->box = box;
    target->flags |= path_box_valid | (source->flags & path_box_fixed);

    std::copy_n(source->slots, source->count, target->slots + target->count);
    std::copy_n(source->ops, source->count, target->ops + target->count);
    target->count += source->count;
    copy_glyphs(target, source);
    // The end of the source is now the end of the target, so whether a moveto is still waiting to
    // enter the box is taken from the source alone.
    target->flags = static_cast<uint16_t>((target->flags & ~path_box_pending) | (source->flags & path_box_pending));
    return rip_status::ok;
}

namespace {

// Compares kind, ops, glyphs and segments; same_slot decides when two segments are the same. Two
// null paths are equal, a null and a real one are not.
template<class SameSlot> bool same_path(const rip_path* a, const rip_path* b, SameSlot same_slot) {
    if (a == b)
        return true;
    constexpr uint32_t kind = path_user_cached | path_glyph_outline | path_region_first;
    if (!a || !b || a->count != b->count || (a->flags & kind) != (b->flags & kind))
        return false;
    // Paths without segments can still stand for pixels, as those from path_of_region do. Their
    // ops can't tell them apart, so the regions decide.
    if (a->empty() && a->region && b->region)
        return region_equal(a->region, b->region);
    if (!std::equal(a->ops, a->ops + a->count, b->ops))
        return false;
    uint32_t glyph = 0;
    for (uint32_t i = 0; i < a->count; ++i) {
        if (a->ops[i] == path_op::glyph) {
            // A glyph op holds no index: the nth glyph op belongs to the nth entry of glyphs. The
            // counter must therefore advance at each glyph op, and at no other.
            const path_glyph &ga = a->glyphs[glyph], &gb = b->glyphs[glyph];
            if (!(ga.sized_font == gb.sized_font && ga.selector == gb.selector))
                return false;
            ++glyph;
        } else if (a->ops[i] != path_op::move && !same_slot(a->slots[i], b->slots[i])) {
            return false;
        }
    }
    return true;
}

} // namespace

bool path_equal(const rip_path* a, const rip_path* b) { return same_path(a, b, std::equal_to<path_slot>()); }

// The tolerance comes from a, so swapping the arguments can change the answer. a must not be null,
// because its box is read before same_path tests for null; b may be.
bool path_alike(const rip_path* a, const rip_path* b) {
    // A form that is tiny where it is first placed may be placed again, and large. Its paths must differ there, too.
    constexpr float share_of_size = 1.0F / 1024;
    const device_box& box = a->box;
    // Without a valid box this is 0, and coordinates must match exactly.
    const float most = a->flags & path_box_valid ? share_of_size * std::max(box.x1 - box.x0, box.y1 - box.y0) : 0;
    const auto alike = [most](float x, float y) {
        constexpr float least = 1e-4F, share = 1e-6F;
        // For a path 100 pixels wide, most is about 0.098, so the other limit rules: 0.0001 at x =
        // 50, and 0.005 at x = 5000. For one 0.05 pixels wide, most is about 0.00005 and takes
        // over.
        return std::fabs(x - y) <= std::min(most, std::max(least, share * std::fabs(x)));
    };
    return same_path(a, b, [alike](const path_slot& p, const path_slot& q) {
        return alike(p.x0, q.x0) && alike(p.y0, q.y0) && alike(p.x1, q.x1) && alike(p.y1, q.y1);
    });
}

// The quad must have the form that fill_quad makes, three lines and a close. Each point of the
// path must lie on the inner side of all four edges. Control points are tested like ends: a curve
// stays within the hull of its points, so if they pass, the curve does too. A path without
// segments passes for a quad that has an area.
bool quad_encloses(const rip_path& quad, const rip_path& path) {
    constexpr float tolerance = 1.0F / 64; // pixels
    constexpr path_op outline[] = {path_op::line, path_op::line, path_op::line, path_op::close};
    if (quad.count != 4 || !std::equal(quad.ops, quad.ops + 4, outline))
        return false;
    // The distance of a point from an edge, times the edge's length. Its sign tells the side.
    const auto offset = [](const path_slot& edge, float x, float y) {
        return (edge.x1 - edge.x0) * (y - edge.y0) - (edge.y1 - edge.y0) * (x - edge.x0);
    };
    // The start of the third edge is the corner opposite the first edge's start. The side it lies
    // on is the inside, so the quad may run either way round.
    const float opposite = offset(quad.slots[0], quad.slots[2].x0, quad.slots[2].y0);
    if (opposite == 0) // Edges without length would have every point inside.
        return false;
    const float inside = std::copysign(1.0F, opposite);
    return std::all_of(quad.slots, quad.slots + 4, [&](const path_slot& edge) {
        // The offset is scaled by the edge's length, so the tolerance is too. For an edge from (0,
        // 0) to (10, 0) with the inside above, the limit is about -0.156: the point (5, -0.01)
        // gives -0.1 and passes, (5, -0.02) gives -0.2 and fails. The floor of 1e-6 keeps the
        // limit below 0 for an edge without length, whose offsets are all 0 and would otherwise
        // fail.
        const float least = -tolerance * std::max(std::hypot(edge.x1 - edge.x0, edge.y1 - edge.y0), 1e-6F);
        for (uint32_t i = 0; i < path.count; ++i) {
            const path_slot& s = path.slots[i];
            if (path.ops[i] == path_op::move || path.ops[i] == path_op::glyph) // They carry points that don't count.
                continue;
            if (!(inside * offset(edge, s.x0, s.y0) > least && inside * offset(edge, s.x1, s.y1) > least))
                return false;
        }
        return true;
    });
}

// Moves the whole path by a distance in pixels: box, slots and region. The current point isn't
// touched.
rip_status path_bbox_add(rip_context* ctx, rip_path* path, float dx, float dy) {
    if (path->flags & path_box_valid)
        path->box = {path->box.x0 + dx, path->box.x1 + dx, path->box.y0 + dy, path->box.y1 + dy};
    for (uint32_t i = 0; i < path->count; ++i) {
        if (path->ops[i] == path_op::move)
            continue;
        path_slot& slot = path->slots[i];
        slot.x0 += dx;
        slot.y0 += dy;
        // A glyph's slot has its position in x0 and y0 alone, so its other two numbers stay.
        if (path->ops[i] != path_op::glyph) {
            slot.x1 += dx;
            slot.y1 += dy;
        }
    }
    if (path->region) {
        // The casts cut off fractions, so the region keeps in step with the slots when dx and dy
        // are whole numbers.
        region* moved = region_translate(ctx, path->region, static_cast<int32_t>(dx), static_cast<int32_t>(dy));
        if (!moved)
            return rip_status::VMerror;
        path->region = moved;
    }
    return rip_status::ok;
}

// Computes path->box unless it is valid already. Both points of each slot go in, for curves the
// control points too, so the box can be larger than the curve itself.
void path_stroke_outline(rip_context* ctx, rip_path* path) {
    if (path->flags & path_box_valid)
        return;
    if (path->empty()) {
        if (const region* shape = path->region; shape && !shape->empty()) {
            path->box = box_of(shape);
            path->flags |= path_box_valid;
        } else {
            // An empty path without pixels gets the current point as its box, or zeros. The box
            // isn't marked valid, because the current point can change without the path.
            const gstate* gs = ctx->gs;
            path->box = {};
            if (gs->has_current_point())
                box_start(path->box, gs->current_point.x, gs->current_point.y);
        }
        return;
    }
    bool first = true;
    auto add = [&](float x, float y) {
        if (first)
            box_start(path->box, x, y);
        else
            box_extend(path->box, x, y);
        first = false;
    };
    // The slots of moves hold no useful point: path_seg_append_to fills them with zeros, which
    // would pull the box to the origin.
    for (uint32_t i = 0; i < path->count; ++i) {
        const path_slot& slot = path->slots[i];
        if (path->ops[i] == path_op::move || path->ops[i] == path_op::glyph)
            continue;
        add(slot.x0, slot.y0);
        add(slot.x1, slot.y1);
    }
    if (first && path->ops[0] == path_op::glyph) // blank glyphs alone
        add(path->slots[0].x0, path->slots[0].y0);
    else if (first)
        path->box = {};
    path->flags |= path_box_valid;
}

ps_owner<rip_path*> path_of_region(rip_context* ctx, region* shape) {
    // Takes over the caller's reference at once, so the region is released if the path can't be
    // made. The result has no segments, just the region and its box; path_from_region can turn
    // such a current path into an outline.
    ps_owner held(ctx, shape);
    if (!shape)
        return {};
    ps_owner path = path_new(ctx, 0);
    if (!path)
        return path;
    path->region = held.release();
    path_stroke_outline(ctx, path);
    return path;
}

namespace {

// (x0, y0) to (x1, y0) to (x1, y1) to (x0, y1) and back, as the caller's corners.
void fill_quad(rip_path* path, const device_point (&corner)[4]) {
    // The path needs room for four slots. The close carries the last side from corner 3 back to
    // corner 0, so each slot is a complete edge and no moveto is needed.
    for (uint32_t i = 0; i < 4; ++i) {
        const device_point &from = corner[i], &to = corner[(i + 1) % 4];
        path->slots[i] = {from.x, from.y, to.x, to.y};
        path->ops[i] = i == 3 ? path_op::close : path_op::line;
    }
    path->count = 4;
}

} // namespace

rip_status path_make_rect(rip_context* ctx, const rip_matrix& m, float x0, float y0, float x1, float y1,
                          ps_owner<rip_path*>& result) {
    ps_owner path = path_new(ctx, 4);
    if (!path)
        return rip_status::VMerror;
    // The corners go round the rectangle, so they stay neighbours under a matrix that rotates,
    // skews or mirrors.
    device_point corner[4] = {{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}};
    for (device_point& p : corner)
        static_cast<void>(mtx_transform(m, p.x, p.y, p.x, p.y)); // callers test their numbers
    fill_quad(path, corner);
    path_stroke_outline(ctx, path);
    path->flags &= ~path_box_valid;
    // Only an outline that is still a rectangle after the matrix gets its pixels now. A rotated
    // one is left with its four edges. The caller's result is set once all of this has succeeded.
    if (path_is_rect(path)) {
        ps_owner<region*> pixels;
        RETURN_IF_FAILED(path_to_region(ctx, path, fill_rule::nonzero, nullptr, nullptr, pixels));
        path->region = pixels.release();
    }
    result = std::move(path);
    return rip_status::ok;
}

// Takes device coordinates, with the corners in either order: x from 30 to 10 becomes 10 to 30.
// The box and region are ready on return, and without a region there is no path. The flags replace
// those that path_new set.
ps_owner<rip_path*> path_seg_alloc(rip_context* ctx, float x0, float y0, float x1, float y1) {
    if (x1 < x0)
        std::swap(x0, x1);
    if (y1 < y0)
        std::swap(y0, y1);
    ps_owner path = path_new(ctx, 4);
    if (!path)
        return path;
    path->flags = path_made_as_rect | path_box_valid;
    fill_quad(path, {{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}});
    path->box = {x0, x1, y0, y1};
    path->region = rect_to_region(ctx, x0, y0, x1, y1);
    if (!path->region)
        return {};
    return path;
}

// Makes room at the end of the path for the caller to fill. It leaves box, region and current
// point alone, so the caller has to keep them in step. The pointer is good until the path grows
// again; null means out of memory, with nothing appended.
path_slot* path_seg_append_to(rip_context* ctx, rip_path* path, path_op op) {
    // A curve has four points and so takes two slots, both marked as curve. Code that walks the
    // ops can treat each slot as a pair of points.
    const uint32_t n = op == path_op::curve ? 2 : 1;
    if (!reserve(ctx, path, n) || (op == path_op::glyph && !reserve_glyphs(ctx, path, 1)))
        return nullptr;
    path_slot* slot = path->slots + path->count;
    std::fill_n(path->ops + path->count, n, op);
    std::fill_n(slot, n, path_slot{});
    path->count += n;
    if (op == path_op::glyph)
        path->glyphs[path->glyph_count++] = {rip_status::ok, rip_status::ok, ps_null, 0, 0};
    return slot;
}

path_slot* path_seg_append(rip_context* ctx, path_op op) {
    // The current path may be replaced by a copy here, so pointers to the old one must be read
    // again from the gstate.
    rip_path* path = path_current_writable(ctx);
    if (!path)
        return nullptr;
    drop_region(ctx, path);
    return path_seg_append_to(ctx, path, op);
}

// ----- the current path

rip_path* path_current_writable(rip_context* ctx) {
    // A path shared with a saved state or another holder is copied before it is changed, so the
    // others keep theirs. The copy comes without a region, because the change would make it out of
    // date.
    gstate* gs = ctx->gs;
    if (gs->path->refs == 1)
        return gs->path;
    ps_owner copy = path_copy(ctx, gs->path, false);
    if (!copy)
        return nullptr;
    copy->flags &= ~path_box_fixed;
    ps_replace(ctx, gs->path, std::move(copy));
    return gs->path;
}

// Takes over the path. Null is reported as VMerror, so a caller can pass on the result of an
// allocation without testing it.
rip_status path_set_current(rip_context* ctx, ps_owner<rip_path*> made) {
    if (!made)
        return rip_status::VMerror;
    gstate* gs = ctx->gs;
    ps_replace(ctx, gs->path, std::move(made));
    rip_path* const path = gs->path;
    if (path->empty()) {
        gs->state_flags &= ~state_current_point;
        return rip_status::ok;
    }
    // The last slot is read before a trailing move is dropped below: that move lives on as the
    // current point, in the way path_moveto_dev would have left it.
    const path_slot& last = path->slots[path->count - 1];
    gs->current_point = {last.x1, last.y1};
    if (path->last_op() == path_op::move)
        --path->count;
    return rip_status::ok;
}

// Call it after the CTM has changed, with the old matrix. It moves the path so that its user
// coordinates stay the same: when a scale of 1 becomes 2, the device point (10, 20) goes to (20,
// 40). The old matrix must be usable, since its inverse is needed; otherwise nothing moves.
rip_status path_follow_ctm(rip_context* ctx, const rip_matrix& before) {
    gstate* gs = ctx->gs;
    if (!gs->has_current_point() || gs->ctm == before || !mtx_is_usable(before))
        return rip_status::ok;
    rip_path* path = path_current_writable(ctx);
    if (!path)
        return rip_status::VMerror;
    drop_region(ctx, path);
    rip_matrix change;
    mtx_concat_inverse_left(change, before, gs->ctm);
    bool finite = true;
    const auto move = [&](float& x, float& y) { finite = finite && mtx_transform(change, x, y, x, y); };
    move(gs->current_point.x, gs->current_point.y);
    move(gs->subpath_start.x, gs->subpath_start.y);
    for (path_slot& slot : path->all_slots()) {
        move(slot.x0, slot.y0);
        move(slot.x1, slot.y1);
    }
    // Some points have moved by now and others haven't, so the path can't be kept. It is emptied
    // before the error is returned.
    if (!finite) {
        RETURN_IF_FAILED(gs_newpath(ctx));
        return rip_status::rangecheck;
    }
    // A box moved by a rotation would no longer fit closely, so it is computed again from the
    // points. An empty path gets its box from the next segment instead.
    path->flags &= ~(path_box_fixed | path_box_valid);
    if (!path->empty()) // What is appended extends the box that is there.
        path_stroke_outline(ctx, path);
    return rip_status::ok;
}

rip_status path_moveto_dev(rip_context* ctx, float x, float y) {
    rip_path* path = path_current_writable(ctx);
    if (!path)
        return rip_status::VMerror;
    if (path->flags & path_box_fixed && !box_allows(path->box, x, y))
        return rip_status::rangecheck;
    // The point is noted as waiting; enter_start or path_close brings it into the box later.
    // Without a box there is nothing to note, because the first segment starts one at its own
    // start.
    if (path->flags & (path_box_fixed | path_box_valid))
        path->flags |= path_box_pending;
    // Two movetos in a row leave one break.
    if (!path->empty() && path->last_op() != path_op::move && path->last_op() != path_op::close &&
        !path_seg_append_to(ctx, path, path_op::move))
        return rip_status::VMerror;
    // The point itself is kept here, not in the path. Thus moveto, lineto, moveto leaves the ops
    // line, move, and a path that begins with a moveto has no op for it.
    gstate* gs = ctx->gs;
    gs->current_point = gs->subpath_start = {x, y};
    gs->state_flags |= state_current_point;
    return rip_status::ok;
}

rip_status path_moveto(rip_context* ctx, float x, float y) {
    if (!mtx_transform(ctx->gs->ctm, x, y, x, y))
        return rip_status::rangecheck;
    return path_moveto_dev(ctx, x, y);
}

namespace {

// A distance in user space as a device point from the current point.
bool relative(const gstate* gs, float dx, float dy, device_point& p) {
    // The distance is transformed without the matrix's translation, which the current point has in
    // it already. There must be a current point; that isn't tested here. Two finite numbers can
    // add up to infinity, hence the last test.
    if (!mtx_dtransform(gs->ctm, dx, dy, p.x, p.y))
        return false;
    p.x += gs->current_point.x;
    p.y += gs->current_point.y;
    return std::isfinite(p.x) && std::isfinite(p.y);
}

} // namespace

rip_status path_rmoveto(rip_context* ctx, float dx, float dy) {
    device_point p;
    return relative(ctx->gs, dx, dy, p) ? path_moveto_dev(ctx, p.x, p.y) : rip_status::rangecheck;
}

rip_status path_lineto_user(rip_context* ctx, float x, float y) {
    if (!mtx_transform(ctx->gs->ctm, x, y, x, y))
        return rip_status::rangecheck;
    return path_lineto_dev(ctx, x, y);
}

rip_status path_rlineto(rip_context* ctx, float dx, float dy) {
    device_point p;
    return relative(ctx->gs, dx, dy, p) ? path_lineto_dev(ctx, p.x, p.y) : rip_status::rangecheck;
}

rip_status path_lineto_dev(rip_context* ctx, float x, float y) {
    gstate* gs = ctx->gs;
    // A repeated point adds nothing; but after a moveto it makes a dot.
    if (gs->current_point == device_point{x, y} && ends_with_segment(gs->path))
        return rip_status::ok;
    rip_path* path = path_current_writable(ctx);
    if (!path)
        return rip_status::VMerror;
    if (path->flags & path_box_fixed && !box_allows(path->box, x, y))
        return rip_status::rangecheck;
    // The start has to enter the box before the end extends it, or a new path's box would have
    // nothing to grow from.
    if (rip_status status = enter_start(path, gs->current_point); status != rip_status::ok)
        return status;
    drop_region(ctx, path);
    path_slot* slot = path_seg_append_to(ctx, path, path_op::line);
    if (!slot)
        return rip_status::VMerror;
    *slot = {gs->current_point.x, gs->current_point.y, x, y};
    gs->current_point = {x, y};
    if (!(path->flags & path_box_fixed))
        box_extend(path->box, x, y);
    return rip_status::ok;
}

rip_status path_curveto_user(rip_context* ctx, float x1, float y1, float x2, float y2, float x3, float y3) {
    const rip_matrix& ctm = ctx->gs->ctm;
    if (!mtx_transform(ctm, x1, y1, x1, y1) || !mtx_transform(ctm, x2, y2, x2, y2) ||
        !mtx_transform(ctm, x3, y3, x3, y3))
        return rip_status::rangecheck;
    return path_curveto_dev(ctx, x1, y1, x2, y2, x3, y3);
}

rip_status path_rcurveto(rip_context* ctx, float x1, float y1, float x2, float y2, float x3, float y3) {
    // All three points count from the same current point, so they are worked out before
    // path_curveto_dev moves it.
    device_point a, b, c;
    if (!relative(ctx->gs, x1, y1, a) || !relative(ctx->gs, x2, y2, b) || !relative(ctx->gs, x3, y3, c))
        return rip_status::rangecheck;
    return path_curveto_dev(ctx, a.x, a.y, b.x, b.y, c.x, c.y);
}

rip_status path_curveto_dev(rip_context* ctx, float x1, float y1, float x2, float y2, float x3, float y3) {
    gstate* gs = ctx->gs;
    const device_point start = gs->current_point;
    // Control points that lie on the two ends make a straight line. It is stored as one, which
    // saves a slot and drops a repeated point as lineto does.
    if (x2 == x3 && y2 == y3 && x1 == start.x && y1 == start.y)
        return path_lineto_dev(ctx, x3, y3);
    rip_path* path = path_current_writable(ctx);
    if (!path)
        return rip_status::VMerror;
    const bool fixed = path->flags & path_box_fixed;
    // With a fixed box the control points must lie inside as well, even where the curve itself
    // wouldn't reach them.
    if (fixed && !(box_allows(path->box, x1, y1) && box_allows(path->box, x2, y2) && box_allows(path->box, x3, y3)))
        return rip_status::rangecheck;
    if (rip_status status = enter_start(path, start); status != rip_status::ok)
        return status;
    drop_region(ctx, path);
    path_slot* slot = path_seg_append_to(ctx, path, path_op::curve);
    if (!slot)
        return rip_status::VMerror;
    // The end comes last in the second slot, so the last slot's x1 and y1 give the end of a curve
    // just as they do for a line.
    slot[0] = {start.x, start.y, x1, y1};
    slot[1] = {x2, y2, x3, y3};
    gs->current_point = {x3, y3};
    if (!fixed) {
        box_extend(path->box, x1, y1);
        box_extend(path->box, x2, y2);
        box_extend(path->box, x3, y3);
    }
    return rip_status::ok;
}

rip_status path_close(rip_context* ctx) {
    gstate* gs = ctx->gs;
    const device_point end = gs->current_point, start = gs->subpath_start;
    if (ends_with_segment(gs->path)) {
        path_slot* slot = path_seg_append(ctx, path_op::close);
        if (!slot)
            return rip_status::VMerror;
        *slot = {end.x, end.y, start.x, start.y};
        return rip_status::ok;
    }
    // A second closepath has no effect. After a moveto, the point is pending.
    const rip_path* before = gs->path;
    // A moveto right after a close adds no op, so the pending flag is what tells a new point from
    // a second closepath.
    const bool is_closed = !before->empty() && before->last_op() == path_op::close;
    if (!gs->has_current_point() || (is_closed && !(before->flags & path_box_pending)))
        return rip_status::ok;
    // Only a point: it paints a dot when it is stroked with round caps.
    path_slot* slot = path_seg_append(ctx, path_op::close);
    if (!slot)
        return rip_status::VMerror;
    *slot = {start.x, start.y, start.x, start.y};
    // Read again, because path_seg_append may have put a copy in place of the path that before
    // points to.
    rip_path* path = gs->path;
    path->flags &= ~path_box_pending;
    if (path->flags & path_box_fixed)
        return rip_status::ok;
    // This close is the path's first op, so its point starts the box. Later dots extend a box that
    // is there.
    if (path->count == 1) {
        box_start(path->box, start.x, start.y);
        path->flags |= path_box_valid;
    } else if (path->flags & path_box_valid) {
        box_extend(path->box, start.x, start.y);
    }
    return rip_status::ok;
}

rip_status path_end_subpath(rip_context* ctx) {
    rip_path* path = path_current_writable(ctx);
    if (!path)
        return rip_status::VMerror;
    if (path->flags & (path_box_fixed | path_box_valid))
        path->flags |= path_box_pending;
    // A glyph at the end is looked past: line, glyph gets a break, but move, glyph or a lone glyph
    // doesn't need one.
    uint32_t last = path->count;
    if (last && path->ops[last - 1] == path_op::glyph)
        --last;
    if (last && path->ops[last - 1] != path_op::move && path->ops[last - 1] != path_op::close)
        return path_seg_append(ctx, path_op::move) ? rip_status::ok : rip_status::VMerror;
    return rip_status::ok;
}

rip_status path_setbbox(rip_context* ctx, float llx, float lly, float urx, float ury) {
    gstate* gs = ctx->gs;
    // The comparisons are negated as a whole so that NaN is refused too. After the transform the
    // four numbers are device coordinates.
    if (!(llx <= urx && lly <= ury) || !mtx_transform_rect(gs->ctm, llx, lly, urx, ury))
        return rip_status::rangecheck;
    device_box box{llx, urx, lly, ury};
    if (gs->has_current_point())
        box_extend(box, gs->current_point.x, gs->current_point.y);
    rip_path* path = gs->path; // saved states that share it get the box too
    // A second setbbox, or one after some segments, widens the box and doesn't shrink it. From
    // then on points are tested against it by box_allows and no longer extend it.
    if (path->flags & (path_box_fixed | path_box_valid))
        box_join(path->box, box);
    else
        path->box = box;
    path->flags |= path_box_fixed | path_box_valid;
    return rip_status::ok;
}

namespace {

// The order of the members matters: the default comparison looks at y first, then at x.
// append_outline relies on it to find edges by their start and to begin each contour at its lowest
// left corner.
struct pixel_corner {
    int32_t y, x;
    auto operator<=>(const pixel_corner&) const = default;
};
struct outline_edge {
    pixel_corner from, to;
};

// The edges between pixels inside and outside, with the inside always on the same hand.
std::vector<outline_edge> region_edges(const region& shape) {
    std::vector<outline_edge> edges;
    std::span<const int32_t> below;
    std::vector<int32_t> ends;
    // Each turn handles the horizontal line at the bottom of band i, with the band beneath it as
    // below. The extra turn at the end has nothing above and closes the top of the last band.
    for (int32_t i = 0; i <= shape.band_count(); ++i) {
        const bool last = i == shape.band_count();
        const std::span<const int32_t> above = last ? std::span<const int32_t>{} : shape.band(i);
        const int32_t y = shape.rows[i].y;
        // Between two neighbouring ends the same pixels lie above and below the line.
        ends.resize(above.size() + below.size());
        std::merge(above.begin(), above.end(), below.begin(), below.end(), ends.begin());
        // a and b count the ends at or before x0; an odd count means inside. With below = [2, 6]
        // and above = [4, 8] the ends are 2, 4, 6, 8: from 2 to 4 is inside only below, from 4 to
        // 6 on both sides, which gives no edge, and from 6 to 8 only above.
        size_t a = 0, b = 0;
        for (size_t k = 0; k + 1 < ends.size(); ++k) {
            const int32_t x0 = ends[k], x1 = ends[k + 1];
            while (a < above.size() && above[a] <= x0)
                ++a;
            while (b < below.size() && below[b] <= x0)
                ++b;
            const bool in_above = a % 2 == 1, in_below = b % 2 == 1;
            if (x0 == x1 || in_above == in_below)
                continue;
            // An edge with the inside above runs towards larger x, one with the inside below runs
            // back. The vertical edges fit this: left sides run towards smaller y, right sides
            // towards larger y. So as many edges end at each corner as start there, and they join
            // into closed contours.
            edges.push_back(in_above ? outline_edge{{y, x0}, {y, x1}} : outline_edge{{y, x1}, {y, x0}});
        }
        if (!last)
            for (size_t k = 0; k < above.size(); k += 2) {
                const int32_t next = shape.rows[i + 1].y;
                edges.push_back({{next, above[k]}, {y, above[k]}});
                edges.push_back({{y, above[k + 1]}, {next, above[k + 1]}});
            }
        below = above;
    }
    return edges;
}

// Appends the region's outline, which runs between the pixels. It can be stroked as well as filled.
rip_status append_outline(rip_context* ctx, const region& shape) {
    if (shape.empty())
        return rip_status::ok;
    // The edges are sorted by their start, so the one that follows can be found by binary search.
    // Each is used once, and a contour ends when it is back at its start; holes and separate parts
    // become contours of their own.
    std::vector<outline_edge> edges = region_edges(shape);
    const auto starts_before = [](const outline_edge& a, const outline_edge& b) { return a.from < b.from; };
    std::sort(edges.begin(), edges.end(), starts_before);
    std::vector<bool> used(edges.size());
    const auto next_of = [&](const outline_edge& e) {
        auto next = std::lower_bound(edges.begin(), edges.end(), outline_edge{e.to, {}}, starts_before);
        while (used[static_cast<size_t>(next - edges.begin())]) // two edges start where two corners touch
            ++next;
        return static_cast<size_t>(next - edges.begin());
    };
    for (size_t first = 0; first < edges.size(); ++first) {
        if (used[first])
            continue;
        // The first edge starts at its contour's lowest left corner, so the contour turns there.
        const pixel_corner start = edges[first].from;
        rip_status status = path_moveto_dev(ctx, static_cast<float>(start.x), static_cast<float>(start.y));
        for (size_t i = first; status == rip_status::ok;) {
            used[i] = true;
            const outline_edge& e = edges[i];
            if (e.to == start)
                break;
            i = next_of(e);
            // Edges are cut at each band and at each end of a neighbouring band, so a long side
            // comes in pieces. A point is added only where the direction turns between horizontal
            // and vertical. A single pixel at (0, 0) gives lines to (1, 0), (1, 1) and (0, 1), and
            // path_close adds the last side.
            const bool straight = (e.from.x == e.to.x) == (edges[i].from.x == edges[i].to.x);
            if (!straight)
                status = path_lineto_dev(ctx, static_cast<float>(e.to.x), static_cast<float>(e.to.y));
        }
        if (status == rip_status::ok)
            status = path_close(ctx);
        if (status != rip_status::ok)
            return status;
    }
    return rip_status::ok;
}

} // namespace

rip_status path_from_region(rip_context* ctx) {
    gstate* gs = ctx->gs;
    // A path with segments has its outline already, and one without a region has nothing to trace.
    if (!gs->path->empty() || !gs->path->region)
        return rip_status::ok;
    ps_owner path = path_new(ctx, 20);
    if (!path)
        return rip_status::VMerror;
    // append_outline draws with the ordinary path functions, which move the current point and set
    // its flag. All three are put back at the end, after an error as well.
    const device_point current = gs->current_point, start = gs->subpath_start;
    const uint32_t had_point = gs->state_flags & state_current_point;
    // The new path has to be the current one while it is drawn. The old one is held until the
    // function returns, because its region is being read.
    const ps_owner old(ctx, std::exchange(gs->path, path.release()));
    const rip_status status = append_outline(ctx, *old->region);
    gs->current_point = current;
    gs->subpath_start = start;
    gs->state_flags = (gs->state_flags & ~state_current_point) | had_point;
    return status;
}

} // namespace rip
