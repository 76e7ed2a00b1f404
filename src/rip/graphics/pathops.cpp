// Operators that build, change and tell the current path, and paint or clip with it; and their PDF counterparts.
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/graphics/stroke.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {

// Reads operands, extends or replaces the current path, and paints or clips with it. Path-building
// operators mostly check their numbers, make the path ready, call a path function and let built()
// drop the operands after success, so an error leaves them on the stack. Operators that paint or
// clip with a path push a frame and return again; the frame's run() does the work and remembers
// that it has, because a device may suspend it and it is then run once more. The tables at the end
// give each operator name a function and, where several names share one, a variant number that
// tells them apart.
rip_status coordinate_value(float v, ps_value& result) {
    if (!std::isfinite(v))
        return rip_status::rangecheck;
    const float whole = std::round(v);
    // Values within 0.0001 of a whole number become integers: 2.99995 gives 3, while 3.0002 stays
    // real. A tiny value such as 0.00005 also stays real, since it would round to 0 and lose its
    // size. The upper limit keeps large values real.
    const bool near = v == 0 || (whole != 0 && std::fabs(v - whole) < 0.0001F && std::fabs(whole) < 1073741824.0F);
    result = near ? ps_value::of_int(static_cast<int64_t>(whole)) : ps_value::of_real(v);
    return rip_status::ok;
}

// Both coordinates are converted before either is pushed, so a failure leaves the stack as it was.
// The caller must have reserved two places.
rip_status ps_push_user_point(rip_context* ctx, device_point p) {
    ps_value x, y;
    if (!mtx_itransform(ctx->gs->ctm, p.x, p.y, p.x, p.y))
        return rip_status::rangecheck;
    if (rip_status status = coordinate_value(p.x, x); status != rip_status::ok)
        return status;
    if (rip_status status = coordinate_value(p.y, y); status != rip_status::ok)
        return status;
    *++ctx->op = x;
    *++ctx->op = y;
    return rip_status::ok;
}

// Without a current point the glyph origin, if there is one, becomes a real moveto, so that
// segments have a start.
rip_status path_need_point(rip_context* ctx) {
    if (ctx->gs->has_current_point())
        return rip_status::ok;
    const device_point* origin = upcalls.glyph_origin(ctx);
    return origin ? path_moveto_dev(ctx, origin->x, origin->y) : rip_status::nocurrentpoint;
}

namespace {

// A clip brought back by clippath becomes segments before it grows.
rip_status ready_to_build(rip_context* ctx, bool needs_point) {
    // Comes before the path is looked at, because it may itself change the path by a moveto.
    if (needs_point)
        if (rip_status status = path_need_point(ctx); failed(status))
            return status;
    const gstate* gs = ctx->gs;
    return gs->path->empty() && gs->path->region ? path_from_region(ctx) : rip_status::ok;
}

// v[0] is the deepest of the N operands and v[N-1] the top one. They stay on the stack until the
// operator has succeeded.
template<int N> rip_status read_numbers(rip_context* ctx, float (&v)[N]) {
    if (!ps_has_operands(ctx, N))
        return rip_status::stackunderflow;
    return ps_pop_floats(ctx, ctx->op - N + 1, v, N);
}

// Operands go when the step has succeeded.
rip_status built(rip_context* ctx, rip_status status, int operands) {
    if (status != rip_status::ok)
        return status;
    // The path has just changed, so the mark no longer fits it.
    ctx->gs->path->flags &= ~path_user_cached;
    ps_pop(ctx, operands);
    return rip_status::ok;
}

// These values index steps[] in op_point and are the variants in the tables, so the three must
// agree.
enum point_step { step_moveto, step_rmoveto, step_lineto, step_rlineto };

rip_status op_point(rip_context* ctx, ps_object* self) {
    const int step = operator_variant(self);
    float v[2];
    if (rip_status status = read_numbers(ctx, v); status != rip_status::ok)
        return status;
    // Of the four steps only moveto can do without a current point.
    if (rip_status status = ready_to_build(ctx, step != step_moveto); status != rip_status::ok)
        return status;
    using step_fn = rip_status(rip_context*, float, float);
    static step_fn* const steps[] = {path_moveto, path_rmoveto, path_lineto_user, path_rlineto};
    return built(ctx, steps[step](ctx, v[0], v[1]), 2);
}

rip_status op_curveto(rip_context* ctx, ps_object* self) {
    float v[6];
    if (rip_status status = read_numbers(ctx, v); status != rip_status::ok)
        return status;
    if (rip_status status = ready_to_build(ctx, true); status != rip_status::ok)
        return status;
    // Variant 1 takes offsets, variant 0 plain user coordinates.
    return built(
        ctx, (operator_variant(self) ? path_rcurveto : path_curveto_user)(ctx, v[0], v[1], v[2], v[3], v[4], v[5]), 6);
}

// One of the control points is the curve's own start (v) or end (y).
rip_status op_curve_short(rip_context* ctx, ps_object* self) {
    float v[4];
    if (rip_status status = read_numbers(ctx, v); status != rip_status::ok)
        return status;
    if (rip_status status = ready_to_build(ctx, true); status != rip_status::ok)
        return status;
    // The current point is read after ready_to_build, which may have just set it from the glyph
    // origin.
    const gstate* gs = ctx->gs;
    device_point a, b;
    if (!mtx_transform(gs->ctm, v[0], v[1], a.x, a.y) || !mtx_transform(gs->ctm, v[2], v[3], b.x, b.y))
        return rip_status::rangecheck;
    // Done in device space, where the current point is kept. From (0,0) with operands 1 1 2 0 and
    // an identity matrix, variant 0 gives control points (0,0) and (1,1), variant 1 gives (1,1)
    // and (2,0); both end at (2,0).
    const device_point c1 = operator_variant(self) ? a : gs->current_point, c2 = operator_variant(self) ? b : a;
    return built(ctx, path_curveto_dev(ctx, c1.x, c1.y, c2.x, c2.y, b.x, b.y), 4);
}

rip_status op_rectangle(rip_context* ctx, ps_object*) { // PDF re
    float v[4];
    if (rip_status status = read_numbers(ctx, v); status != rip_status::ok)
        return status;
    rip_path* path = path_current_writable(ctx);
    if (!path)
        return rip_status::VMerror;
    return built(ctx, path_add_rect(ctx, path, v[0], v[1], v[2], v[3]), 4);
}

// The rectangle at the current point that many prologs build by themselves.
rip_status op_relative_rect(rip_context* ctx, ps_object*) {
    float v[2];
    if (rip_status status = read_numbers(ctx, v); status != rip_status::ok)
        return status;
    const gstate* gs = ctx->gs;
    if (!gs->has_current_point())
        return rip_status::nocurrentpoint;
    // A copy, since adding to the path may move the current point.
    const device_point at = gs->current_point;
    device_point w, h;
    // Width and height are turned into device vectors without the matrix's translation. They need
    // not lie along the axes, so four corners are built: scaled by 2 at device (100,100), 10 and 5
    // give (100,100), (120,100), (120,110) and (100,110).
    if (!mtx_dtransform(gs->ctm, v[0], 0, w.x, w.y) || !mtx_dtransform(gs->ctm, 0, v[1], h.x, h.y))
        return rip_status::rangecheck;
    rip_path* path = path_current_writable(ctx);
    if (!path)
        return rip_status::VMerror;
    return built(
        ctx,
        path_add_quad(ctx, path,
                      {at, {at.x + w.x, at.y + w.y}, {at.x + w.x + h.x, at.y + w.y + h.y}, {at.x + h.x, at.y + h.y}}),
        2);
}

rip_status op_arc(rip_context* ctx, ps_object* self) {
    float v[5];
    if (rip_status status = read_numbers(ctx, v); status != rip_status::ok)
        return status;
    // No current point is asked for, because an arc can begin a path by itself.
    if (rip_status status = ready_to_build(ctx, false); status != rip_status::ok)
        return status;
    return built(ctx, path_arc(ctx, v[0], v[1], v[2], v[3], v[4], operator_variant(self)), 5);
}

// arcto leaves the two tangent points on the stack, arct leaves nothing.
enum tangent_arc { arc_with_results, arc_without };

rip_status op_arct(rip_context* ctx, ps_object* self) {
    float v[5];
    if (rip_status status = read_numbers(ctx, v); status != rip_status::ok)
        return status;
    if (rip_status status = ready_to_build(ctx, true); status != rip_status::ok)
        return status;
    device_point t1, t2;
    // The operands are dropped here, before results are pushed, so the four results take places
    // the five operands held.
    const rip_status status = built(ctx, path_arct(ctx, v[0], v[1], v[2], v[3], v[4], t1, t2), 5);
    if (status == rip_status::ok && operator_variant(self) == arc_with_results)
        for (float result : {t1.x, t1.y, t2.x, t2.y})
            *++ctx->op = ps_value::of_real(result); // five operands made room
    return status;
}

rip_status op_closepath(rip_context* ctx, ps_object*) {
    gstate* gs = ctx->gs;
    const rip_status status = path_close(ctx);
    // After a close the next segment goes on from where the subpath began.
    if (status == rip_status::ok)
        gs->current_point = gs->subpath_start;
    // No operands to drop, but the call still clears the mark of a cached user path.
    return built(ctx, status, 0);
}

// w h written -> . The rectangle of op_relative_rect, where `bind` has found the procedure that builds it; what may
// fail is left to that one.
rip_status op_written_rect(rip_context* ctx, ps_object*) {
    const gstate* gs = ctx->gs;
    float v[2];
    device_point w, h;
    // Any doubt hands over to the procedure on top of the stack, with w and h still beneath it.
    // The sums bound the coordinates the pen passes through: the width counts twice because it is
    // drawn out and back, the height once. If they are finite, no side can overflow halfway
    // through the path.
    if (!ps_has_operands(ctx, 3) || !ps_get_float(ctx->op[-2], &v[0]) || !ps_get_float(ctx->op[-1], &v[1]) ||
        ready_to_build(ctx, true) != rip_status::ok || gs->path->flags & path_box_fixed ||
        !mtx_dtransform(gs->ctm, v[0], 0, w.x, w.y) || !mtx_dtransform(gs->ctm, 0, v[1], h.x, h.y) ||
        !std::isfinite(std::abs(gs->current_point.x) + 2 * std::abs(w.x) + std::abs(h.x)) ||
        !std::isfinite(std::abs(gs->current_point.y) + 2 * std::abs(w.y) + std::abs(h.y)))
        return psop_exec(ctx, nullptr);
    // Side by side, so that the corners are rounded as they would be.
    for (const auto& [dx, dy] : {std::pair{v[0], 0.0F}, {0.0F, v[1]}, {-v[0], 0.0F}})
        if (rip_status status = path_rlineto(ctx, dx, dy); status != rip_status::ok)
            return status;
    // Closing draws the fourth side. With w 10 and h 5 from (0,0), the three lines end at (10,0),
    // (10,5) and (0,5).
    if (rip_status status = op_closepath(ctx, nullptr); status != rip_status::ok)
        return status;
    // The procedure goes together with w and h, since it has not been run.
    ps_pop(ctx, 3);
    return rip_status::ok;
}

rip_status op_newpath(rip_context* ctx, ps_object*) { return gs_newpath(ctx); }

rip_status op_currentpoint(rip_context* ctx, ps_object*) {
    const gstate* gs = ctx->gs;
    // The glyph origin is just reported here; unlike path_need_point, this adds no moveto.
    const device_point* point = gs->has_current_point() ? &gs->current_point : upcalls.glyph_origin(ctx);
    if (!point)
        return rip_status::nocurrentpoint;
    if (gs->ctm_inv_det == 0)
        return rip_status::undefinedresult;
    if (rip_status status = ps_ostack_reserve(ctx, 2); status != rip_status::ok)
        return status;
    return ps_push_user_point(ctx, *point);
}

rip_status op_pathbbox(rip_context* ctx, ps_object*) {
    const gstate* gs = ctx->gs;
    if (gs->ctm_inv_det == 0)
        return rip_status::undefinedresult;
    rip_path* path = gs->path;
    // An error only if there is nothing to measure: no segments, no fixed box, no region and no
    // point.
    if (path->empty() && !(path->flags & path_box_fixed) && !path->region && !gs->has_current_point())
        return rip_status::nocurrentpoint;
    path_stroke_outline(ctx, path);
    device_box box = path->box;
    // The check above ensures that a current point exists in this case; its box has no size.
    if (path->empty() && !(path->flags & path_box_fixed) && !path->region)
        box = {gs->current_point.x, gs->current_point.x, gs->current_point.y, gs->current_point.y};
    if (rip_status status = ps_ostack_reserve(ctx, 4); status != rip_status::ok)
        return status;
    rip_matrix inverse;
    mtx_invert(inverse, gs->ctm);
    if (!mtx_transform_rect(inverse, box.x0, box.y0, box.x1, box.y1))
        return rip_status::rangecheck;
    // All four edges are converted before the first is pushed, so a rangecheck leaves no partial
    // result.
    ps_value v[4];
    const float edges[] = {box.x0, box.y0, box.x1, box.y1};
    for (int i = 0; i < 4; ++i)
        if (rip_status status = coordinate_value(edges[i], v[i]); status != rip_status::ok)
            return status;
    for (ps_value value : v)
        *++ctx->op = value;
    return rip_status::ok;
}

rip_status op_setbbox(rip_context* ctx, ps_object*) {
    float v[4];
    if (rip_status status = read_numbers(ctx, v); status != rip_status::ok)
        return status;
    const rip_status status = path_setbbox(ctx, v[0], v[1], v[2], v[3]);
    // Drops its operands directly, because built() would also clear path_user_cached.
    if (status == rip_status::ok)
        ps_pop(ctx, 4);
    return status;
}

rip_status op_flattenpath(rip_context* ctx, ps_object*) { return path_flatten_current(ctx); }

rip_status op_reversepath(rip_context* ctx, ps_object*) {
    rip_path* path = path_current_writable(ctx);
    if (!path)
        return rip_status::VMerror;
    if (rip_status status = path_reverse(ctx, path); status != rip_status::ok)
        return status;
    gstate* gs = ctx->gs;
    // True for slots that belong to a line or curve; a move, close or glyph ends the run.
    const auto draws = [path](uint32_t i) { return path->ops[i] == path_op::line || path->ops[i] == path_op::curve; };
    uint32_t last = path->count;
    // Moves and glyphs at the end hold no segment to take a point from. If nothing else is there,
    // the current point stays as it is.
    while (last && (path->ops[last - 1] == path_op::move || path->ops[last - 1] == path_op::glyph))
        --last;
    if (!last)
        return rip_status::ok;
    // Walks back to the first segment of the last subpath. For move, line, line, close, last is 4
    // and first goes from 3 to 1: the current point is the end in slot 3, the subpath start is the
    // start in slot 1.
    uint32_t first = last - 1;
    while (first && draws(first - 1))
        --first;
    gs->current_point = {path->slots[last - 1].x1, path->slots[last - 1].y1};
    gs->subpath_start = {path->slots[first].x0, path->slots[first].y0};
    return rip_status::ok;
}

rip_status op_strokepath(rip_context* ctx, ps_object*) {
    gstate* gs = ctx->gs;
    if (rip_status status = path_from_region(ctx); status != rip_status::ok)
        return status;
    // An empty path has no outline and is left alone.
    if (gs->path->empty())
        return rip_status::ok;
    ps_owner outline = stroke_to_path(ctx, gs->path);
    if (!outline)
        return rip_status::VMerror;
    // The old path is replaced once the outline exists, so running out of memory leaves it
    // current.
    ps_replace(ctx, gs->path, std::move(outline));
    return rip_status::ok;
}

// ----- painting. Devices may suspend an operator: it goes on from its frame, which holds the path.

enum paint_kind { by_fill, by_eofill, by_stroke };

// Returns the current path, or null when memory is short. Where it is what clippath made of the current clip,
// a rectangle around that shows the same, and has exact edges.
ps_owner<rip_path*> path_to_paint(rip_context* ctx, int32_t kind) {
    const gstate* gs = ctx->gs;
    // A stroke is excluded, because it has to follow the real edges of the clip and not those of
    // its box.
    if (const device_box& box = gs->clip->box;
        kind != by_stroke && gs->path->empty() && gs->path->clip_outer == gs->clip)
        return path_seg_alloc(ctx, box.x0, box.y0, box.x1, box.y1);
    return ps_share(ctx, gs->path);
}

struct paint_frame {
    ps_owner<rip_path*> path;
    int32_t kind;
    // Set before the work begins, so a run after a suspension ends at once instead of painting
    // twice.
    bool painted;

    ps_value run(cont_frame& frame) {
        if (painted)
            return rip_status::ok;
        painted = true;
        rip_context* ctx = frame.ctx;
        gstate* gs = ctx->gs;
        // Stroking works along segments, so a region is converted before the path is shared.
        if (kind == by_stroke)
            if (rip_status status = path_from_region(ctx); status != rip_status::ok)
                return status;
        // Holds the old path across gs_newpath, so that it can be put back.
        ps_owner given = ps_share(ctx, gs->path);
        path = path_to_paint(ctx, kind);
        if (!path)
            return rip_status::VMerror;
        // The current path is cleared before anything is sent. The frame owns what is painted, so
        // that lives on while a device has the operator suspended.
        if (rip_status status = gs_newpath(ctx); status != rip_status::ok)
            return status;
        const fill_rule rule = kind == by_fill ? fill_rule::nonzero : fill_rule::evenodd;
        const rip_status status =
            kind == by_stroke ? send_stroked_path(ctx, path, fill_rule::stroke) : send_filled_path(ctx, path, rule);
        if (failed(status)) // an error handler finds the path as it was
            ps_replace(ctx, ctx->gs->path, std::move(given));
        return accepted(status);
    }
};

rip_status op_paint(rip_context* ctx, ps_object* self) {
    const int kind = operator_variant(self);
    static constexpr ps_value markers[] = {"fill"_n, "eofill"_n, "stroke"_n};
    // markers[] is in the order of paint_kind, as the kind is its index.
    auto* frame = ps_push_frame<paint_frame>(ctx, 0, markers[kind]);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->kind = kind;
    return rip_status::again;
}

// Paints or clips with a path of its own, made from the operands. These go at the end: an error leaves them there.
struct shape_frame {
    // The values index the marker lists in op_rects and op_userpath. The latter has no entry for
    // clip, which no user path operator asks for.
    enum action : int32_t { fill, eofill, stroke, clip };

    ps_owner<rip_path*> path;
    action what;
    // How many to drop once painted, an optional matrix included.
    int32_t operands;
    // 0 until the first run; later runs drop the operands and paint nothing.
    int32_t stage;
    bool has_matrix;
    rip_matrix matrix; // strokes: for the pen alone

    rip_status paint(rip_context* ctx) const {
        switch (what) {
        case fill:
            return send_filled_path(ctx, path, fill_rule::nonzero);
        case eofill:
            return send_filled_path(ctx, path, fill_rule::evenodd);
        case stroke: {
            gstate* gs = ctx->gs;
            if (!has_matrix)
                return send_stroked_path(ctx, path, fill_rule::stroke);
            // The path was built under the old matrix and keeps its shape; the product of the
            // operand and that matrix shapes the pen. The old matrix comes back even when the
            // stroke fails.
            const rip_matrix before = gs->user_ctm;
            rip_matrix pen;
            mtx_concat(pen, matrix, before);
            gs_set_ctm_of(ctx, gs, pen);
            const rip_status status = send_stroked_path(ctx, path, fill_rule::stroke);
            gs_set_ctm_of(ctx, ctx->gs, before);
            return status;
        }
        default: {
            rip_status status = gs_clip_with_path(ctx, path, fill_rule::nonzero);
            // The device is told of the clip once the graphics state has accepted it.
            if (status == rip_status::ok)
                status = send_clip_path(ctx, path, fill_rule::nonzero);
            if (failed(status))
                return status;
            // The path is cleared even if the device has suspended the operator. An error from
            // clearing takes the place of the clip's own status.
            const rip_status cleared = gs_newpath(ctx);
            return cleared == rip_status::ok ? status : cleared;
        }
        }
    }

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        // When paint() gives again, the operands wait on the stack and the second run, at stage 1,
        // drops them. When it gives ok, this same run goes on to drop them.
        if (stage++ == 0) {
            const rip_status status = paint(ctx);
            if (failed(status))
                return status;
            if (status == rip_status::again)
                return status;
        }
        ps_pop(ctx, operands);
        return rip_status::ok;
    }
};

// The frame takes over the path and copies the matrix, which belongs to the caller's stack and is
// gone by the time run() needs it.
rip_status push_shape(rip_context* ctx, ps_value marker, shape_frame::action what, ps_owner<rip_path*> path,
                      int operands, const rip_matrix* matrix) {
    auto* frame = ps_push_frame<shape_frame>(ctx, 0, marker);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->path = std::move(path);
    frame->what = what;
    frame->operands = operands;
    frame->has_matrix = matrix != nullptr;
    if (matrix)
        frame->matrix = *matrix;
    return rip_status::again;
}

// False means that no matrix was given, which is not an error; m is then untouched. The operand
// stays on the stack.
bool top_matrix(rip_context* ctx, rip_matrix& m) {
    float e[6];
    if (!ps_has_operands(ctx, 1) || !ps_get_float_array(*ctx->op, e, 6))
        return false;
    m = {e[0], e[1], e[2], e[3], e[4], e[5]};
    return true;
}

rip_status op_rects(rip_context* ctx, ps_object* self) {
    const auto what = static_cast<shape_frame::action>(operator_variant(self));
    rip_matrix m;
    // Only a stroke may have a matrix above its rectangles, as it acts on the pen alone.
    const bool matrix = what == shape_frame::stroke && top_matrix(ctx, m);
    if (!ps_has_operands(ctx, 1 + matrix))
        return rip_status::stackunderflow;
    // The flag counts as 1, so this steps over the matrix to the operand beneath, a number or a
    // list of rectangles.
    const ps_value* top = ctx->op - matrix;
    float v[4];
    const bool numbers = top->is_number();
    if (numbers) {
        if (!ps_has_operands(ctx, 4 + matrix))
            return rip_status::stackunderflow;
        if (rip_status status = ps_pop_floats(ctx, top - 3, v, 4); status != rip_status::ok)
            return status;
    }
    ps_owner path = path_new(ctx, numbers ? 4 : 20);
    if (!path)
        return rip_status::VMerror;
    const rip_status status = numbers ? path_add_rect(ctx, path, v[0], v[1], v[2], v[3])
                                      : path_add_rect_list(ctx, path, *top, what != shape_frame::stroke);
    if (status != rip_status::ok)
        return status;
    static constexpr ps_value markers[] = {"rectfill"_n, "rectfill"_n, "rectstroke"_n, "rectclip"_n};
    // Four numbers or one list, plus the matrix: a list with a matrix makes 2, four numbers with
    // one make 5.
    return push_shape(ctx, markers[what], what, std::move(path), (numbers ? 4 : 1) + matrix, matrix ? &m : nullptr);
}

rip_status op_userpath(rip_context* ctx, ps_object* self) {
    const auto what = static_cast<shape_frame::action>(operator_variant(self));
    rip_matrix m;
    // The operand below must be an array too. Otherwise a user path on top that happens to read as
    // six numbers could be taken for the matrix.
    const bool matrix =
        what == shape_frame::stroke && ps_has_operands(ctx, 2) && ps_is_array(ctx->op[-1]) && top_matrix(ctx, m);
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    const ps_value userpath = ctx->op[-int{matrix}];
    if (!ps_is_array(userpath))
        return rip_status::typecheck;
    ps_owner<rip_path*> path;
    // Built before the frame is pushed, so a malformed user path fails with its operands still in
    // place.
    RETURN_IF_FAILED(upath_build(ctx, userpath, path));
    static constexpr ps_value markers[] = {"ufill"_n, "ueofill"_n, "ustroke"_n};
    return push_shape(ctx, markers[what], what, std::move(path), 1 + matrix, matrix ? &m : nullptr);
}

rip_status op_uappend(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_array(*ctx->op))
        return rip_status::typecheck;
    RETURN_IF_FAILED(upath_append(ctx, *ctx->op));
    gstate* gs = ctx->gs;
    rip_path* const path = gs->path;
    if (!path->empty()) {
        // The graphics state must agree with the slots just appended, so the point is the end of
        // the last one.
        gs->current_point = {path->slots[path->count - 1].x1, path->slots[path->count - 1].y1};
        gs->subpath_start = gs->current_point;
        // Goes back to the slot after the nearest earlier move or close. For move, line, line it
        // looks at slot 2, then at slot 1, and stops there because slot 0 is a move. A path that
        // ends in a move skips the loop, and its start is the point itself.
        for (uint32_t i = path->count; i-- > 0 && path->last_op() != path_op::move;) {
            gs->subpath_start = {path->slots[i].x0, path->slots[i].y0};
            if (i == 0 || path->ops[i - 1] == path_op::move || path->ops[i - 1] == path_op::close)
                break;
        }
        gs->state_flags |= state_current_point;
        // A final move leaves the slots. The current point and path_box_pending stand for it,
        // which is how path_teller finds a moveto that no segment followed.
        if (path->flags & path_box_pending && path->last_op() == path_op::move)
            --path->count;
    }
    ps_pop(ctx);
    return rip_status::ok;
}

rip_status op_ustrokepath(rip_context* ctx, ps_object*) {
    rip_matrix m;
    // As in op_userpath, a matrix counts only when another array lies beneath it.
    const bool matrix = ps_has_operands(ctx, 2) && ps_is_array(ctx->op[-1]) && top_matrix(ctx, m);
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_array(ctx->op[-int{matrix}]))
        return rip_status::typecheck;
    ps_owner<rip_path*> path;
    RETURN_IF_FAILED(upath_build(ctx, ctx->op[-int{matrix}], path));
    gstate* gs = ctx->gs;
    // The pen's matrix is in force just while the outline is made, and the old one is back before
    // the current path is replaced.
    const rip_matrix before = gs->user_ctm;
    if (matrix) {
        rip_matrix pen;
        mtx_concat(pen, m, before);
        gs_set_ctm_of(ctx, gs, pen);
    }
    // An empty user path is copied, as there is nothing to stroke, and leaves an empty current
    // path.
    ps_owner outline = path->empty() ? path_copy(ctx, path, false) : stroke_to_path(ctx, path);
    if (matrix)
        gs_set_ctm_of(ctx, gs, before);
    const rip_status status = path_set_current(ctx, std::move(outline));
    // If the path could not be set, the operands remain for the error handler.
    if (status == rip_status::ok)
        ps_pop(ctx, 1 + matrix);
    return status;
}

// ----- clipping

struct clip_frame {
    int32_t rule;
    bool done;

    ps_value run(cont_frame& frame) {
        // A second run means that clipping was suspended and has gone on, so it must not be
        // applied again.
        if (std::exchange(done, true))
            return rip_status::ok;
        const rip_status status = gs_clip(frame.ctx, static_cast<fill_rule>(rule));
        return accepted(status);
    }
};

rip_status op_clip(rip_context* ctx, ps_object* self) {
    const int rule = operator_variant(self);
    auto* frame = ps_push_frame<clip_frame>(ctx, 0, rule ? "eoclip"_n : "clip"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    // clip_frame::run casts this number to fill_rule, so the variants in the table have to be
    // values of that type.
    frame->rule = rule;
    return rip_status::again;
}

rip_status op_initclip(rip_context* ctx, ps_object*) { return gs_initclip(ctx); }
rip_status op_clippath(rip_context* ctx, ps_object*) { return gs_clippath(ctx); }

} // namespace

// The third entry is what operator_variant returns; rows without one lead to functions that do not
// read it. An empty row ends the table.
const operator_row path_operators[] = {
    {"moveto", op_point, step_moveto},
    {"rmoveto", op_point, step_rmoveto},
    {"lineto", op_point, step_lineto},
    {"rlineto", op_point, step_rlineto},
    {"curveto", op_curveto, 0},
    {"rcurveto", op_curveto, 1},
    {"arc", op_arc, 0},
    {"arcn", op_arc, 1},
    {"arcto", op_arct, arc_with_results},
    {"arct", op_arct, arc_without},
    {"closepath", op_closepath},
    {"newpath", op_newpath},
    {"currentpoint", op_currentpoint},
    {"pathbbox", op_pathbbox},
    {"setbbox", op_setbbox},
    {"flattenpath", op_flattenpath},
    {"reversepath", op_reversepath},
    {"strokepath", op_strokepath},
    {"_rr_", op_relative_rect},
    {"##_rr_##", op_written_rect},
    {},
};

// Variants for the rectangle and user path operators are shape_frame actions, those for fill,
// eofill and stroke are paint_kind values. The two lists are separate and should not be mixed.
const operator_row paint_operators[] = {
    {"fill", op_paint, by_fill},
    {"eofill", op_paint, by_eofill},
    {"stroke", op_paint, by_stroke},
    {"rectfill", op_rects, shape_frame::fill},
    {"rectclip", op_rects, shape_frame::clip},
    {"rectstroke", op_rects, shape_frame::stroke},
    {"ufill", op_userpath, shape_frame::fill},
    {"ueofill", op_userpath, shape_frame::eofill},
    {"ustroke", op_userpath, shape_frame::stroke},
    {"uappend", op_uappend},
    {"ustrokepath", op_ustrokepath},
    {"clip", op_clip, 0},
    {"eoclip", op_clip, 1},
    {"initclip", op_initclip},
    {"clippath", op_clippath},
    {},
};

// The PDF names share the functions above, so a change to op_point, op_curveto or op_closepath
// affects both languages.
const operator_row path_pdf_operators[] = {
    {"m", op_point, step_moveto}, {"l", op_point, step_lineto}, {"c", op_curveto, 0}, {"v", op_curve_short, 0},
    {"y", op_curve_short, 1},     {"re", op_rectangle},         {"h", op_closepath},  {},
};

} // namespace rip
