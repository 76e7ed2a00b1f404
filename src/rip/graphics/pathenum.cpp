// Telling a path back to the program: pathforall and upath.
#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/graphics/path.h"
#include "rip/graphics/walk.h"
#include "rip/kernel/vm.h"

#include <utility>

namespace rip {
namespace {

// Tells a stored path back to the program as moveto, lineto, curveto and closepath elements in
// user space. path_teller reads the device-space slots and gives one element per call, keeping its
// place between calls, so the path must stay unchanged until it is done. pathforall therefore
// works on a copy and keeps the teller in a frame that runs one procedure per element, while upath
// drains a teller in one loop and collects an array. The values of this enum index element_points,
// the four procedures and upath's names, so their orders must agree.
enum element : int { move_element, line_element, curve_element, close_element, no_element };

// Where a telling of the path has got to. Each call of next() gives one element with its points.
struct path_teller {
    // The next slot to read; it stays put when a moveto or joining line is told before the segment
    // itself.
    uint32_t index;
    bool open;      // a subpath has begun
    bool connected; // the next segment's start was told
    bool told_end;
    // Where the last told segment ended, compared with the next one's start to find a gap.
    device_point last;

    // Each segment stores its own start, so a moveto comes from the first segment of a subpath. A
    // lone line from (0,0) to (10,0) takes two calls: the first gives move (0,0) and leaves index
    // at 0, the second gives line (10,0).
    element next(const rip_path* path, const gstate* gs, device_point (&p)[3]) {
        while (index < path->count) {
            const path_slot& slot = path->slots[index];
            const device_point from{slot.x0, slot.y0}, to{slot.x1, slot.y1};
            switch (path->ops[index]) {
            case path_op::line:
            case path_op::curve:
                if (!std::exchange(connected, true)) {
                    p[0] = from;
                    if (!std::exchange(open, true))
                        return move_element;
                    // Inside an open subpath a segment may start away from the last end; a line
                    // bridges the gap. After an end at (10,0), a start at (10.5,0) first gives a
                    // line to (10.5,0).
                    if (!(from == last))
                        return line_element;
                }
                connected = false;
                if (path->ops[index] == path_op::line) {
                    p[0] = last = to;
                    ++index;
                    return line_element;
                }
                // A curve fills two slots: start and first control point, then second control
                // point and end.
                p[0] = to;
                p[1] = {path->slots[index + 1].x0, path->slots[index + 1].y0};
                p[2] = last = {path->slots[index + 1].x1, path->slots[index + 1].y1};
                index += 2;
                return curve_element;
            case path_op::close:
                // A close with nothing told before it gets a moveto first; the next call finds
                // open set and gives the close.
                if (!std::exchange(open, true)) {
                    p[0] = from;
                    return move_element;
                }
                open = false;
                ++index;
                return close_element;
            default:
                // Other ops tell nothing themselves, but make the next segment begin with a
                // moveto.
                open = false;
                ++index;
                break;
            }
        }
        // A moveto that no segment followed.
        if (std::exchange(told_end, true) || !gs->has_current_point())
            return no_element;
        const bool after_glyph = !path->empty() && path->last_op() == path_op::glyph;
        if (!(path->flags & path_box_pending || path->empty() || after_glyph))
            return no_element;
        p[0] = gs->current_point;
        return move_element;
    }
};

// Has no entry for no_element, so callers test for that before indexing.
constexpr int element_points[] = {1, 1, 3, 0};

struct forall_frame {
    ps_owner<rip_path*> path; // a copy
    ps_holder procedures[4];
    path_teller teller;
    device_point point; // the current point when it began
    // Saved with the point, so that the test for a final moveto ignores what the procedures do to
    // the graphics state.
    uint32_t state_flags;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        // Room for the largest element, a curve with three x y pairs, made before the teller moves
        // on.
        if (rip_status status = ps_ostack_reserve(ctx, 6); status != rip_status::ok)
            return status;
        gstate then{};
        then.current_point = point;
        then.state_flags = state_flags;
        device_point p[3];
        const element e = teller.next(path, &then, p);
        if (e == no_element)
            return rip_status::ok;
        for (int i = 0; i < element_points[e]; ++i)
            if (rip_status status = ps_push_user_point(ctx, p[i]); status != rip_status::ok) {
                // A point that fails pushes nothing, so two values for each earlier point go: 4 if
                // the third one fails.
                ps_pop(ctx, 2 * i);
                return status;
            }
        return procedures[e].get();
    }
    // All four procedures must outlive the restore; the path is not asked about.
    bool survives_restore(rip_context* ctx) const {
        return std::ranges::all_of(procedures,
                                   [ctx](const ps_holder& p) { return vm_object_survives_restore(ctx, p.get()); });
    }
};

} // namespace

rip_status op_pathforall(rip_context* ctx, ps_object*) {
    gstate* gs = ctx->gs;
    if (!ps_has_operands(ctx, 4))
        return rip_status::stackunderflow;
    for (int i = 0; i < 4; ++i)
        if (!ps_is_procedure(ctx->op[-i]))
            return rip_status::typecheck;
    if (gs->ctm_inv_det == 0)
        return rip_status::undefinedresult;
    if (!gs->path->readable())
        return rip_status::invalidaccess;
    if (gs->path->empty() && gs->path->region)
        if (rip_status status = path_from_region(ctx); status != rip_status::ok)
            return status;
    // The procedures may build or clear the current path while the telling goes on.
    ps_owner path = path_copy(ctx, gs->path, false);
    if (!path)
        return rip_status::VMerror;
    auto* frame = ps_push_frame<forall_frame>(ctx, frame_loop, "pathforall"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->path = std::move(path);
    frame->point = gs->current_point;
    frame->state_flags = gs->state_flags;
    // The closepath procedure is on top, so filling from 3 down to 0 puts each at its element's
    // value.
    for (int i = 4; i-- > 0;)
        frame->procedures[i] = {ctx, *ctx->op--}; // with their references
    return rip_status::again;
}

rip_status op_upath(rip_context* ctx, ps_object*) {
    gstate* gs = ctx->gs;
    rip_path* path = gs->path;
    if (!path->readable())
        return rip_status::invalidaccess;
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_bool())
        return rip_status::typecheck;
    if (!gs->has_current_point())
        return rip_status::nocurrentpoint;
    if (gs->ctm_inv_det == 0)
        return rip_status::undefinedresult;

    std::vector<ps_value> elements;
    if (ctx->op->is_true())
        elements.push_back("ucache"_xn);
    path_stroke_outline(ctx, path);
    device_box box = path->box;
    const device_point at = gs->current_point;
    // device_box takes both x values before both y values. A lone point gives a box of no size.
    if (path->empty())
        box = {at.x, at.x, at.y, at.y};
    else if (path->flags & path_box_pending)
        box = {std::min(box.x0, at.x), std::max(box.x1, at.x), std::min(box.y0, at.y), std::max(box.y1, at.y)};
    rip_matrix inverse;
    mtx_invert(inverse, gs->ctm);
    if (!mtx_transform_rect(inverse, box.x0, box.y0, box.x1, box.y1))
        return rip_status::rangecheck;
    const auto add = [&elements](float v) {
        ps_value value{};
        const rip_status status = coordinate_value(v, value);
        elements.push_back(value);
        return status;
    };
    for (float edge : {box.x0, box.y0, box.x1, box.y1})
        if (rip_status status = add(edge); status != rip_status::ok)
            return status;
    elements.push_back("setbbox"_xn);

    static constexpr ps_value names[] = {"moveto"_xn, "lineto"_xn, "curveto"_xn, "closepath"_xn};
    path_teller teller{};
    device_point p[3];
    for (element e = teller.next(path, gs, p); e != no_element; e = teller.next(path, gs, p)) {
        for (int i = 0; i < element_points[e]; ++i) {
            device_point user;
            if (!mtx_itransform(gs->ctm, p[i].x, p[i].y, user.x, user.y))
                return rip_status::rangecheck;
            for (float v : {user.x, user.y})
                if (rip_status status = add(v); status != rip_status::ok)
                    return status;
        }
        elements.push_back(names[e]);
    }
    ps_array* array = ps_array_new(ctx, elements.size(), ctx->vm_mode);
    if (!array)
        return rip_status::VMerror;
    // The length was unknown until the telling ended, hence the copy from the vector; the boolean
    // operand is replaced last, so an earlier error leaves it.
    std::copy(elements.begin(), elements.end(), array->items);
    array->attributes |= attr_exec | attr_procedure;
    *ctx->op = array;
    return rip_status::ok;
}

} // namespace rip
