// Whole-path changes: rectangles added, paths reversed, flattened, and cut to a box.
#include "rip/graphics/curve.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/path.h"
#include "rip/graphics/walk.h"
#include "rip/kernel/memory.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

namespace rip {

// ----- rectangles

rip_status path_add_quad(rip_context* ctx, rip_path* path, const device_point (&corners)[4]) {
    gstate* gs = ctx->gs;
    // The box of the corners is worked out first, so that a quadrilateral that leaves a fixed box
    // is refused before anything is appended.
    device_box box{corners[0].x, corners[0].x, corners[0].y, corners[0].y};
    for (const device_point& p : corners)
        box = {std::min(box.x0, p.x), std::max(box.x1, p.x), std::min(box.y0, p.y), std::max(box.y1, p.y)};
    device_box& whole = path->box;
    if (path->flags & path_box_fixed &&
        (box.x0 < whole.x0 || box.x1 > whole.x1 || box.y0 < whole.y0 || box.y1 > whole.y1))
        return rip_status::rangecheck;
    // The quadrilateral must be a subpath of its own. An empty path needs no break and must not
    // begin with one, and a path that ends in a break has it already.
    if (!path->empty() && path->last_op() != path_op::move && !path_seg_append_to(ctx, path, path_op::move))
        return rip_status::VMerror;
    // The sides run 0-1, 1-2, 2-3, and the fourth goes from corner 3 back to corner 0 as the
    // close, so the subpath is closed without a slot of its own for that.
    for (int i = 0; i < 4; ++i) {
        path_slot* slot = path_seg_append_to(ctx, path, i == 3 ? path_op::close : path_op::line);
        if (!slot)
            return rip_status::VMerror;
        const device_point &from = corners[i], &to = corners[(i + 1) % 4];
        *slot = {from.x, from.y, to.x, to.y};
    }
    // A box from setbbox stays as it was given. A valid one grows to take in the corners.
    if (!(path->flags & path_box_fixed))
        whole = path->flags & path_box_valid ? device_box{std::min(whole.x0, box.x0), std::max(whole.x1, box.x1),
                                                          std::min(whole.y0, box.y0), std::max(whole.y1, box.y1)}
                                             : box;
    // A start still waiting to enter the box belonged to a moveto with no segment after it. The
    // quadrilateral begins elsewhere, so that point is dropped and must not widen the box later.
    path->flags = static_cast<uint16_t>((path->flags | path_box_valid) & ~path_box_pending);
    if (path == gs->path) {
        // The region was made from the old slots and no longer fits them. For other paths, this is
        // left to the caller.
        ps_unref(ctx, std::exchange(path->region, nullptr));
        // The current point ends up where the subpath began, as after a closepath.
        gs->current_point = gs->subpath_start = corners[0];
        gs->state_flags |= state_current_point;
    }
    return rip_status::ok;
}

rip_status path_add_rect(rip_context* ctx, rip_path* path, float x, float y, float w, float h, bool other_way) {
    device_point corners[4] = {{x, y}, {x + w, y}, {x + w, y + h}, {x, y + h}};
    // Exchanging the second and fourth corners keeps the start but runs the other way. With x = y
    // = 0, w = 2 and h = 3, the order becomes (0, 0), (0, 3), (2, 3), (2, 0).
    if (other_way)
        std::swap(corners[1], corners[3]);
    // The corners are mapped one by one, so a rotated or skewed matrix gives a true quadrilateral.
    // All are mapped before the first is appended, so a rangecheck here leaves the path alone.
    for (device_point& p : corners)
        if (!mtx_transform(ctx->gs->ctm, p.x, p.y, p.x, p.y))
            return rip_status::rangecheck;
    return path_add_quad(ctx, path, corners);
}

rip_status path_add_rect_list(rip_context* ctx, rip_path* path, ps_value rectangles, bool one_way) {
    std::vector<float> v;
    if (rip_status status = upath_numbers(rectangles, v); status != rip_status::ok)
        return status;
    // An empty array is allowed and adds nothing, while an empty string gives typecheck.
    if (v.size() % 4 || (v.empty() && ps_is_string(rectangles)))
        return rip_status::typecheck;
    for (size_t i = 0; i < v.size(); i += 4) {
        const float w = v[i + 2], h = v[i + 3];
        // One negative side mirrors the rectangle and turns its direction round; two negative
        // sides only rotate it by half a turn. So w = -2, h = 3 is run the other way, and w = -2,
        // h = -3 is not. Rectangles added before one that fails stay in the path.
        RETURN_IF_FAILED(path_add_rect(ctx, path, v[i], v[i + 1], w, h, one_way && (w < 0) != (h < 0)));
    }
    return rip_status::ok;
}

// ----- reversing

rip_status path_reverse(rip_context* ctx, rip_path* path) {
    if (path->empty())
        return rip_status::ok;
    // A break at the end would come first on the way back, and a path must not begin with one.
    uint32_t count = path->count;
    if (path->last_op() == path_op::move)
        --count;
    const std::vector<path_slot> slots(path->slots, path->slots + count);
    const std::vector<path_op> ops(path->ops, path->ops + count);

    // Written into a path of its own, so that running out of memory changes nothing. Each close may need a break.
    const ps_owner result =
        path_new(ctx, count + static_cast<uint32_t>(std::count(ops.begin(), ops.end(), path_op::close)));
    if (!result)
        return rip_status::VMerror;
    // No check for room is needed: every op is written once, and a close adds at most one break,
    // which is just what path_new was asked for.
    const auto write = [&](path_op op, const path_slot& slot) {
        result->ops[result->count] = op;
        result->slots[result->count++] = slot;
    };
    // This also turns curves round. Their slots (start, c1) and (c2, end) are met in reverse, and
    // swapped they read (end, c2) and (c1, start), which is the same curve from its other end.
    const auto swapped = [](const path_slot& s) { return path_slot{s.x1, s.y1, s.x0, s.y0}; };

    // A subpath's close comes first on the way back: it is written last, from where the subpath began.
    const path_slot* pending = nullptr;
    // A triangle A-B, B-C with a close from C to A comes out as C-B, B-A with a close from A to C.
    // It now begins at C, which is why the close has to wait until the lines are written.
    for (uint32_t i = count; i-- > 0;) {
        const path_op op = ops[i];
        // Another close, a break or a glyph's marker shows that the subpath's first segment has
        // been passed, so its close is due now.
        if (pending && op != path_op::line && op != path_op::curve) {
            write(path_op::close, swapped(*pending));
            pending = nullptr;
        }
        if (op == path_op::close) {
            // An open subpath may follow a close without a break between them. On the way back it
            // comes first, and without a break the closed one would run on from it.
            if (result->count && result->last_op() != path_op::close && result->last_op() != path_op::move)
                write(path_op::move, slots[i]);
            pending = &slots[i];
        } else {
            // A marker has its point in (x0, y0) alone, so swapping would lose it.
            write(op, op == path_op::glyph ? slots[i] : swapped(slots[i]));
        }
    }
    // Nothing stands before the first subpath to bring out its close in the loop.
    if (pending)
        write(path_op::close, swapped(*pending));

    // The path object stays the same for those who hold it, and the old arrays go to `result`,
    // which gives them up on return. The points are the same, so the box still holds.
    std::swap(path->slots, result->slots);
    std::swap(path->ops, result->ops);
    std::swap(path->count, result->count);
    std::swap(path->capacity, result->capacity);
    path->flags &= ~path_box_pending;
    // Markers come in pairs: the opening one carries the values and lies at the glyph's origin, now as then.
    std::reverse(path->glyphs, path->glyphs + path->glyph_count);
    // The markers are collected after the exchange, since these pointers must lead into the new
    // slots.
    std::vector<path_slot*> markers;
    for (uint32_t i = 0; i < path->count; ++i)
        if (path->ops[i] == path_op::glyph)
            markers.push_back(&path->slots[i]);
    // Glyphs A and B are listed as A, null, B, null. Reversed, they read null, B, null, A, so
    // within each pair the values and the points change places, to give B, null, A, null.
    for (uint32_t i = 0; i + 1 < markers.size(); i += 2)
        if (!path->glyphs[i].sized_font && path->glyphs[i + 1].sized_font) {
            std::swap(path->glyphs[i], path->glyphs[i + 1]);
            std::swap(*markers[i], *markers[i + 1]);
        }
    return rip_status::ok;
}

// ----- flattening

namespace {

// Builds a path of the segments that it is given.
struct path_builder {
    // The context and the path are borrowed: whoever makes the builder owns the path. The
    // functions here return false when memory is short, which ends the walk, and the caller then
    // drops the unfinished path.
    rip_context* ctx;
    rip_path* path;

    bool segment(path_op op, device_point a, device_point b) {
        path_slot* slot = path_seg_append_to(ctx, path, op);
        if (slot)
            *slot = {a.x, a.y, b.x, b.y};
        return slot != nullptr;
    }
    bool whole_curve(device_point a, device_point c1, device_point c2, device_point b) {
        // The one call gives two slots in a row, and both must be filled in.
        path_slot* slot = path_seg_append_to(ctx, path, path_op::curve);
        if (slot) {
            slot[0] = {a.x, a.y, c1.x, c1.y};
            slot[1] = {c2.x, c2.y, b.x, b.y};
        }
        return slot != nullptr;
    }
    // True where the next segment begins a subpath by itself. After a glyph's marker that is not
    // so.
    bool at_start() const {
        return path->empty() || path->last_op() == path_op::move || path->last_op() == path_op::close;
    }
    bool begin(device_point) { return at_start() || path_seg_append_to(ctx, path, path_op::move); }
};

struct flattener : path_builder {
    float flatness;

    bool line(device_point a, device_point b) { return segment(path_op::line, a, b); }
    bool curve(device_point a, device_point c1, device_point c2, device_point b) {
        // The lines go through line(), and a false from there is passed on as the result for the
        // whole curve.
        return curve_flatten(cubic{a, c1, c2, b}, flatness,
                             [this](device_point from, device_point to) { return line(from, to); });
    }
    // The close stays a close even after a flattened curve, so a stroke still joins the ends there
    // instead of capping them.
    bool close(device_point a, device_point b) { return segment(path_op::close, a, b); }
    static bool end() { return true; }
};

} // namespace

ps_owner<rip_path*> path_flattened(rip_context* ctx, const rip_path* path, float flatness) {
    // The count is only a first guess. Curves usually become more lines than they had slots, and
    // the path grows as needed.
    ps_owner flat = path_new(ctx, path->count);
    if (!flat)
        return flat;
    flattener walker{{ctx, flat}, flatness};
    // Open subpaths are left open, because the result may be stroked, and a line back to the start
    // would show.
    if (!path_walk(path, open_subpaths::stay_open, walker))
        return {};
    path_stroke_outline(ctx, flat);
    // If the path ends in a moveto whose point has not entered the box, it must still do so with
    // the next segment. The other flags are not carried over.
    flat->flags |= path->flags & path_box_pending;
    return flat;
}

bool path_is_for_others(const rip_context* ctx) { return ctx->capture || ctx->gs->device_flags & dev_keeps_geometry; }

float path_flatness(const rip_context* ctx) {
    const gstate* gs = ctx->gs;
    if (!path_is_for_others(ctx) || !gs->page_device)
        return gs->flatness;
    constexpr float least_resolution = 72, finest_resolution = 2400; // Corners would be seen on films and plates.
    // A flatness of 1 on a 600 dpi device becomes 0.25 pixel, which is one pixel at 2400 dpi.
    // Above 2400 the flatness stays as it is, and below 72 it shrinks no further than to 72/2400
    // of it.
    return gs->flatness * std::clamp(gs->page_device->resolution[0], least_resolution, finest_resolution) /
           finest_resolution;
}

rip_status path_flatten_current(rip_context* ctx) {
    gstate* gs = ctx->gs;
    const rip_path* old = gs->path;
    RETURN_IF_FAILED(rip_spend(ctx, uint64_t{old->count})); // It is searched each time, and may be flat already.
    // Without curves the path is left as it is, so no copy is made even when it is shared.
    if (std::find(old->ops, old->ops + old->count, path_op::curve) == old->ops + old->count)
        return rip_status::ok;
    ps_owner path = path_flattened(ctx, old, path_flatness(ctx));
    if (!path)
        return rip_status::VMerror;
    // The path is replaced and not changed in place, so saved states that share the old one keep
    // their curves.
    ps_replace(ctx, gs->path, std::move(path));
    return rip_status::ok;
}

// ----- cutting

namespace {

// Cuts against low <= x <= high, or with `across` against the same in y. Where the outline leaves and comes back, it
// runs along the edge.
struct slab_cutter : path_builder {
    // The cutter works in one direction, and path_clip_to_box runs it for x and then for y. Still,
    // the whole box is needed in both runs, to tell which curves may stay and which parts never
    // come near it.
    device_box box;
    bool across;
    float flatness;
    int halvings; // A curve across the edge may be halved so often to find the parts that can stay curves.
    // `left_at` is where the outline went out and has not yet come back. `entered_at` is where a
    // subpath that began outside first came in. Both are for one subpath only, and begin() clears
    // them.
    std::optional<device_point> left_at, entered_at;

    float low() const { return across ? box.y0 : box.x0; }
    float high() const { return across ? box.y1 : box.x1; }
    float place(device_point p) const { return across ? p.y : p.x; }
    // Gives 1 beyond the high edge, -1 below the low one and 0 between them. Points on an edge are
    // inside.
    int outside(device_point p) const { return (place(p) > high()) - (place(p) < low()); }
    device_point crossing(device_point a, device_point b, int edge) const {
        // Doubles keep the result exact enough when one end is millions of pixels away. The ends
        // lie on different sides of the edge, so the divisor is not zero. From (0, 0) to (10, 20)
        // with the edge at x = 5, t is 0.5 and the point (5, 10).
        const double at = edge < 0 ? low() : high(), t = (at - place(a)) / (double(place(b)) - place(a));
        const auto other = static_cast<float>(across ? a.x + (double(b.x) - a.x) * t : a.y + (double(b.y) - a.y) * t);
        return across ? device_point{other, static_cast<float>(at)} : device_point{static_cast<float>(at), other};
    }

    bool begin(device_point p) {
        left_at.reset();
        entered_at.reset();
        return path_builder::begin(p);
    }
    bool line(device_point a, device_point b) {
        if (a == b)
            return true;
        const int out_a = outside(a), out_b = outside(b);
        // A line beyond one edge is dropped whole. A line from one side to the other isn't, so the
        // outline comes back over the same edge that it left by, and the join made then runs along
        // that edge.
        if (out_a && out_a == out_b)
            return true;
        if (out_a) {
            a = crossing(a, b, out_a);
            // Between x = 0 and 10, the outline (5, 0), (15, 5), (5, 10) leaves at (10, 2.5) and
            // returns at (10, 7.5). The line between these two stands for all that lay outside.
            if (left_at) {
                if (!(*left_at == a) && !segment(path_op::line, *left_at, a))
                    return false;
                left_at.reset();
            } else {
                // There is nothing to join to yet, so the point is kept for close().
                entered_at = a;
            }
        }
        if (out_b) {
            b = crossing(a, b, out_b);
            left_at = b;
        }
        // A line that only touches the edge shrinks to a point and is not written, but `left_at`
        // has been noted all the same.
        return a == b || segment(path_op::line, a, b);
    }
    bool curve(device_point a, device_point c1, device_point c2, device_point b) {
        return part({a, c1, c2, b}, halvings);
    }
    // Only what lies wholly inside stays a curve.
    bool part(const cubic& whole, int halvings_left) {
        const auto bounds = [](const cubic& c) {
            const auto [x0, x1] = std::minmax({c.p0.x, c.c1.x, c.c2.x, c.p3.x});
            const auto [y0, y1] = std::minmax({c.p0.y, c.c1.y, c.c2.y, c.p3.y});
            return device_box{x0, x1, y0, y1};
        };
        const device_box all = bounds(whole);
        // A curve never leaves the box of its control points, so this test is enough. It looks at
        // both directions, so a curve kept in the first run also passes the second one whole.
        if (all.x0 >= box.x0 && all.x1 <= box.x1 && all.y0 >= box.y0 && all.y1 <= box.y1)
            return whole_curve(whole.p0, whole.c1, whole.c2, whole.p3);
        const auto reaches_box = [this, bounds](const cubic& c) {
            const device_box part = bounds(c);
            return !(part.x0 > box.x1 || part.x1 < box.x0 || part.y0 > box.y1 || part.y1 < box.y0);
        };
        // Only parts that may reach the box are halved further, so the work stays near the edge.
        // Ten halvings lead to pieces of 1/1024 of the curve. The first half goes first, because
        // the outline must be built in order.
        if (halvings_left > 0 && reaches_box(whole))
            return part(curve_subdivide(whole, 0, 0.5F), halvings_left - 1) &&
                   part(curve_subdivide(whole, 0.5F, 1), halvings_left - 1);
        // The lines are cut like any others, so those that lie outside vanish or become lines
        // along the edge.
        const auto add = [this](device_point from, device_point to) { return line(from, to); };
        return curve_flatten(whole, flatness, add, reaches_box);
    }
    bool close(device_point a, device_point b) {
        if (!line(a, b))
            return false;
        // The subpath began and ended outside, so its last exit is joined to its first entry.
        // Without this line the close would not run along the edge.
        if (entered_at && left_at && !(*entered_at == *left_at) && !segment(path_op::line, *left_at, *entered_at))
            return false;
        // Everything so far lay outside, so there is nothing to close.
        if (path->empty())
            return true;
        // The curve already ended at the start, so no line was added. A curve cannot be turned
        // into a close, so one without length follows it.
        if (path->last_op() == path_op::curve)
            return segment(path_op::close, a, b);
        // The last line already leads back to the start of what is left, so it becomes the close
        // itself. After a break or an earlier close, nothing of this subpath was kept, and the
        // next one can begin there.
        if (path->last_op() == path_op::line)
            path->ops[path->count - 1] = path_op::close;
        return true;
    }
    static bool end() { return true; }
};

ps_owner<rip_path*> cut(rip_context* ctx, const rip_path* source, const device_box& box, bool across, bool close_open,
                        float flatness, int halvings) {
    ps_owner path = path_new(ctx, source->count);
    if (!path)
        return path;
    slab_cutter cutter{{ctx, path}, box, across, flatness, halvings, {}, {}};
    // For fills the open subpaths are closed during the walk, because the line back to the start
    // may itself cross the box and must be cut too.
    if (!path_walk(source, close_open ? open_subpaths::close : open_subpaths::stay_open, cutter))
        return {};
    return path;
}

} // namespace

ps_owner<rip_path*> path_clip_to_box(rip_context* ctx, const rip_path* source, const device_box& box, bool close_open,
                                     float detail) {
    constexpr float margin = 2;
    const float flatness = ctx->gs->flatness / detail;
    const int halvings = detail > 1 ? 10 : 0; // Fine lines would take a hundred times the room of the curves.
    // The lines along the edges come to lie two pixels outside the box, where they cannot touch
    // its pixels: 5 to 25 becomes 3 to 27.
    const device_box wide{box.x0 - margin, box.x1 + margin, box.y0 - margin, box.y1 + margin};
    const ps_owner between = cut(ctx, source, wide, false, close_open, flatness, halvings);
    if (!between)
        return {};
    ps_owner path = cut(ctx, between, wide, true, close_open, flatness, halvings);
    if (!path)
        return path;
    // A rectangle gets its exact box from its slots, and so does a path whose source has no valid
    // box to start from.
    if (path_is_rect(path) || !(source->flags & path_box_valid)) {
        path_stroke_outline(ctx, path);
        return path;
    }
    // Elsewhere the overlap of both boxes will do. It may be larger than the cut path needs, but
    // it saves going through the slots again.
    path->box = {std::max(source->box.x0, wide.x0), std::min(source->box.x1, wide.x1),
                 std::max(source->box.y0, wide.y0), std::min(source->box.y1, wide.y1)};
    path->flags |= path_box_valid;
    return path;
}

rip_status path_cut_if_far(rip_context* ctx, const rip_path* path, const rip_matrix& to_device, open_subpaths ends,
                           ps_owner<rip_path*>& near) {
    // Ghostscript 10.00 draws shapes wrongly that reach beyond 8 million pixels. That is so far at 4,600 per inch. The
    // largest pages go on all the same. And dashes are told apart before that: those on the page depend on where the
    // line begins.
    const bool is_dashed = ends == open_subpaths::stay_open && ctx->gs->dash && ctx->gs->dash->count > 0;
    float farthest = is_dashed ? 1 << 21 : 1 << 17, pixels_per_point = 1;
    if (const page_params* page = ctx->gs->page_device) {
        // The limits are in points: 131,072, or 2,097,152 with dashes. A page 100,000 points wide
        // raises the first to 200,000.
        farthest = std::max({farthest, 2 * page->page_size[0], 2 * page->page_size[1]});
        pixels_per_point = std::max(page->resolution[0], page->resolution[1]) / 72;
    }
    // Forms may be written in minute units.
    const float scale = std::sqrt(std::fabs(to_device.a * to_device.d - to_device.b * to_device.c));
    // At 600 dpi a point is 8.33 pixels, so the reach is about 1.09 million pixels. The larger
    // factor wins, so tiny units do not shrink it below that.
    const float reach = farthest * std::max(pixels_per_point, scale);
    const device_box box{to_device.tx - reach, to_device.tx + reach, to_device.ty - reach, to_device.ty + reach};
    const auto holds = [&box](float x, float y) { return x >= box.x0 && x <= box.x1 && y >= box.y0 && y <= box.y1; };
    for (uint32_t i = 0; i < path->count; ++i) {
        const path_slot& slot = path->slots[i];
        // Breaks and markers draw nothing, so their points don't count. Control points do, even if
        // the curve itself stays near.
        if (path->ops[i] == path_op::move || path->ops[i] == path_op::glyph ||
            (holds(slot.x0, slot.y0) && holds(slot.x1, slot.y1)))
            continue;
        constexpr float detail = 16; // The document may be enlarged.
        // The first far point settles it, and the whole path is cut in one go. If none is found,
        // `near` is not touched and the caller writes its own path.
        near = path_clip_to_box(ctx, path, box, ends == open_subpaths::close, detail);
        return near ? rip_status::ok : rip_status::VMerror;
    }
    return rip_status::ok;
}

} // namespace rip
