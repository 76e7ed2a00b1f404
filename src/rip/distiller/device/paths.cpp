// Paths, and filling and stroking them.
#include "rip/distiller/device/device.h"

#include "rip/distiller/device/groups.h"
#include "rip/distiller/device/repeats.h"
#include "rip/distiller/text/text.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pathuse.h"
#include "rip/graphics/walk.h"

#include <cmath>

namespace rip {
namespace {

// Holds the lines of a subpath back until it is known whether they make a rectangle.
class path_writer {
public:
    path_writer(dist_content& target, path_use how, std::optional<dist_point> shifted_origin = {})
        : content(target), use(how), origin(shifted_origin) {
        const rip_matrix& m = content.from_device;
        // An upright rectangle stays upright in the stream only if the matrix maps axes onto axes,
        // either straight (b and c are zero) or with a quarter turn (a and d are zero). Otherwise
        // `re` can't express it.
        keeps_axes = (m.b == 0 && m.c == 0) || (m.a == 0 && m.d == 0);
    }

    // Returns whether the last subpath is closed and its `h` is still to be written.
    bool write(const rip_path* path) {
        // Filling closes each subpath implicitly, so treating open ones as closed changes nothing
        // there. A stroke would gain a line by it.
        const open_subpaths ends = use == path_use::fill ? open_subpaths::close : open_subpaths::stay_open;
        ps_owner<rip_path*> near;
        // A failure is kept in the state and the walk goes on. While `near` is empty, the given
        // path is walked as it is.
        content.state.fail(path_cut_if_far(content.ctx, path, content.to_device, ends, near));
        if (path->empty() && path->region)
            region_walk(*path->region, *this);
        else
            path_walk(near ? near.get() : path, ends, *this);
        // The operator that follows needs a path to act on, so a rectangle of no size stands in
        // when no subpath was begun.
        if (!wrote)
            dist_emit(content, "0 0 0 0 re\n");
        return close_owed;
    }

    // Overwrites whatever is held, so the subpath before must have been written out by close() or
    // end(). An `h` is written only when another subpath follows. The one after the last subpath
    // is left to the caller, who may have an operator that closes.
    bool begin(device_point start) {
        if (std::exchange(close_owed, false))
            dist_emit(content, "h\n");
        held[0] = start;
        held_count = 1;
        wrote = true;
        return true;
    }
    bool line(device_point, device_point to) {
        // Five points are the most that a rectangle can take, so a sixth shows that this is none.
        // write_held() then leaves nothing held, and this line and those after it go straight to
        // the stream.
        if (held_count == std::size(held))
            write_held();
        if (held_count > 0)
            held[held_count++] = to;
        else
            write_point(to, "l\n");
        return true;
    }
    // A curve rules out a rectangle, and it starts from the last held point, so the held lines go
    // first. `v` leaves out a first control point that equals the start, and `y` a second one that
    // equals the end. If both apply, `v` is used and c2 is still written.
    bool curve(device_point from, device_point c1, device_point c2, device_point to) {
        write_held();
        const bool first_at_start = c1 == from, second_at_end = !first_at_start && c2 == to;
        if (!first_at_start)
            write_coordinates(c1);
        if (!second_at_end)
            write_coordinates(c2);
        if (first_at_start)
            write_point(to, "v\n");
        else
            write_point(to, second_at_end ? "y\n" : "c\n");
        return true;
    }
    bool close(device_point, device_point start) {
        // Closing draws the line back to the start anyway, so a, b, c, d, a shrinks to the four
        // corners that the rectangle test expects. Two equal points are kept, since they make a
        // dot.
        if (held_count > 2 && held[held_count - 1] == start)
            --held_count;
        if (held_count == 1 && use != path_use::fill) // MuPDF 1.21 draws a dot only for a line.
            held[held_count++] = start;
        if (!write_held_as_rectangle()) {
            write_held();
            // `re` closes itself and a fill needs no `h`, so only strokes of other shapes owe one.
            close_owed = use != path_use::fill;
        }
        return true;
    }
    bool end() {
        write_held();
        return true;
    }

private:
    void write_coordinates(device_point point) {
        if (origin)
            dist_emit_difference(content, dist_written_point(content, point), *origin);
        else
            dist_emit_point(content, point);
    }
    void write_point(device_point point, std::string_view name) {
        write_coordinates(point);
        dist_emit(content, name);
    }

    // Leaves nothing held, which is how line() knows that the subpath has already been begun in
    // the stream.
    void write_held() {
        for (size_t i = 0; i < held_count; ++i)
            write_point(held[i], i == 0 ? "m\n" : "l\n");
        held_count = 0;
    }

    // `re` goes from the corner along the stream's x axis first.
    void write_rectangle(device_point corner, device_point opposite) {
        const rip_matrix& m = content.from_device;
        const double dx = double{opposite.x} - corner.x, dy = double{opposite.y} - corner.y;
        const double limit = dist_pdfa_part(content.state) ? 32767 : HUGE_VAL;
        write_coordinates(corner);
        // Sizes are lengths, so only the linear part of the matrix applies, without its offset.
        // After a quarter turn a and d are zero, and the width comes from dy. Sizes may be
        // negative, which keeps the direction of the outline.
        dist_emit_length(content, std::clamp(dx * m.a + dy * m.c, -limit, limit));
        dist_emit_length(content, std::clamp(dx * m.b + dy * m.d, -limit, limit));
        dist_emit(content, "re\n");
    }

    bool write_held_as_rectangle() {
        if (held_count != 4 || !keeps_axes)
            return false;
        // The fifth name is there only because a structured binding must name each element of the
        // array.
        const auto& [a, b, c, d, unused] = held;
        const bool level_first = a.y == b.y && b.x == c.x && c.y == d.y && d.x == a.x;
        const bool upright_first = a.x == b.x && b.y == c.y && c.x == d.x && d.y == a.y;
        if (!level_first && !upright_first)
            return false;
        // If b is zero, the device's x axis is also the stream's. After a quarter turn the two
        // axes are swapped, so an outline that begins upright on the device begins along x in the
        // stream.
        const bool along_x_first = level_first == (content.from_device.b == 0);
        // With a straight matrix, (0,0) (0,2) (3,2) (3,0) begins upright. Written from its second
        // corner as `0 2 3 -2 re`, it runs through the same corners in the same direction, which
        // the nonzero rule depends on.
        if (along_x_first)
            write_rectangle(a, c);
        else if (use == path_use::dashed_stroke) // The dashes would start at another corner.
            return false;
        else
            write_rectangle(b, d);
        held_count = 0;
        return true;
    }

    dist_content& content;
    path_use use;
    std::optional<dist_point> origin;
    bool keeps_axes;
    device_point held[5];
    size_t held_count = 0;
    bool wrote = false, close_owed = false;
};

path_use stroke_use(const gstate& gs) {
    return gs.dash && gs.dash->count > 0 ? path_use::dashed_stroke : path_use::solid_stroke;
}

// The operators that paint a path as it stands, and that close it first.
struct painting_words {
    std::string_view open, closing;
};

void paint_path(dist_content& content, const rip_path* path, path_use use, painting_words paint) {
    // The file of a PostScript job is mostly made to be rendered at once, and is quicker to read as it is.
    dist_repeats* repeats = content.ctx->dom ? &content.part<dist_repeats>() : nullptr;
    // begin_path() must run before anything of the path is written, as it may move the origin to
    // which the coordinates then refer. end_path() notes where the stream ends, so it has to
    // follow the painting operator.
    const bool closes = path_writer(content, use, repeats ? repeats->begin_path(*path) : std::nullopt).write(path);
    dist_emit(content, closes ? paint.closing : paint.open);
    if (repeats)
        repeats->end_path();
}

bool path_clipped_away(dist_content& content, rip_path* path, float margin_x, float margin_y) {
    if (path->empty())
        return !path->region || path->region->empty();
    path_stroke_outline(content.ctx, path);
    const device_box& box = path->box;
    // A stroke reaches beyond its path, so the box grows by the margins before it is compared with
    // the clip.
    return dist_clipped_away(content, {box.x0 - margin_x, box.x1 + margin_x, box.y0 - margin_y, box.y1 + margin_y});
}

bool joins_pending_fill(dist_content& content, const rip_path* path) {
    // Ghostscript 10.0 would paint the line with the opacity of the fill. A knockout group makes the two one object as
    // well.
    if (content.emitted.ext.transparency.fill_alpha != content.transparency.stroke_alpha && !dist_in_object(content))
        return false;
    // An empty path has no segments to compare, so it joins only if it is the pending object
    // itself.
    return content.pending_fill &&
           (content.pending_fill == path || (!path->empty() && path_alike(content.pending_fill, path))) &&
           dist_stroke_joins_fill(content);
}

} // namespace

dist_pen::dist_pen(const dist_content& content) : dist_pen(content, content.ctx->gs->ctm) {}

dist_pen::dist_pen(const dist_content& content, const rip_matrix& to_device) {
    const rip_matrix m = dist_to_stream(content, to_device);
    // The root of the determinant is the mean scale: a matrix 4 0 0 1 gives 2, and the shape below
    // becomes 2 0 0 0.5.
    scale = static_cast<float>(std::sqrt(std::fabs(double{m.a} * m.d - double{m.b} * m.c)));
    const auto alike = [this](float x, float y) { return std::fabs(x - y) <= 1e-4F * scale; };
    // A turn or a mirroring with equal scale on both axes keeps a round pen round, so the line
    // width alone can describe it.
    const bool round = (alike(m.a, m.d) && alike(m.b, -m.c)) || (alike(m.a, -m.d) && alike(m.b, m.c));
    // Dividing by the scale leaves a determinant of 1 or -1, so dist_stroke can invert the shape.
    // A scale of zero can't be divided by.
    if (!round && scale > 0)
        shape = {m.a / scale, m.b / scale, m.c / scale, m.d / scale, 0, 0};
}

// No painting operator that could close the path is chosen here, so an `h` still owed is written
// out.
void dist_emit_path(dist_content& content, const rip_path* path, bool for_fill) {
    if (path_writer(content, for_fill ? path_use::fill : stroke_use(*content.ctx->gs)).write(path))
        dist_emit(content, "h\n");
}

void dist_paint_pending(dist_content& content) {
    const ps_owner path = std::exchange(content.pending_fill, {});
    const std::string_view fill = content.pending_evenodd ? "f*\n" : "f\n";
    // A fill never leaves an `h` owed, so both words are the same.
    paint_path(content, path, path_use::fill, {fill, fill});
}

// Writes no painting operator for an ordinary path but leaves it pending, so that a stroke of the
// same path can still join it in one operator. Otherwise dist_paint_pending paints it.
rip_status dist_fill(dist_content& content, rip_path* path, fill_rule rule) {
    if (path_clipped_away(content, path, 0, 0))
        return rip_status::ok;
    const bool evenodd = rule == fill_rule::evenodd;
    if (const rip_status text = evenodd ? rip_status::ok : dist_fill_glyph_path(content, path); text != rip_status::ok)
        return failed(text) ? text : rip_status::ok;
    RETURN_IF_FAILED(dist_mark_begin(content, dist_paint::fill));
    if (const rip_status special = dist_special_fill(content, path); special != rip_status::ok)
        return failed(special) ? special : content.state.error;
    RETURN_IF_FAILED(dist_paint_colour_sync(content, dist_side::fill));
    // Whoever made the path may go on to change it in place.
    content.pending_fill = path_copy(content.ctx, path, path->empty());
    content.pending_evenodd = evenodd;
    content.marked = true;
    return content.pending_fill ? content.state.error : rip_status::VMerror;
}

rip_status dist_stroke(dist_content& content, rip_path* path) {
    const gstate& gs = *content.ctx->gs;
    if (path_clipped_away(content, path, gs.stroke_margin_x, gs.stroke_margin_y))
        return rip_status::ok;
    const bool fills = joins_pending_fill(content, path);
    if (fills)
        content.pending_fill = {};
    else if (const rip_status joined = dist_stroke_waiting_text(content, path); joined != rip_status::ok)
        return failed(joined) ? joined : rip_status::ok;
    RETURN_IF_FAILED(dist_mark_begin(content, dist_paint::stroke));
    RETURN_IF_FAILED(dist_paint_colour_sync(content, dist_side::stroke));
    const dist_pen pen(content);
    dist_line_style_sync(content, pen.scale);

    const bool shaped = !mtx_is_identity(pen.shape);
    const rip_matrix from_device = content.from_device;
    if (shaped) {
        dist_emit_q(content);
        dist_emit_concat_matrix(content, pen.shape);
        // The stream strokes with a pen distorted by its matrix, so the shape is set with `cm` and
        // its inverse goes into the coordinates. With a shape of 2 0 0 0.5, an x of 100 is written
        // as 50 and lands at 100 again.
        mtx_concat_inverse(content.from_device, pen.shape, from_device);
    }
    const rip_status as_text = fills ? rip_status::ok : dist_stroke_glyph_path(content, path);
    if (as_text == rip_status::ok) {
        painting_words paint{"S\n", "s\n"};
        if (fills)
            paint = content.pending_evenodd ? painting_words{"B*\n", "b*\n"} : painting_words{"B\n", "b\n"};
        paint_path(content, path, stroke_use(gs), paint);
    }
    if (shaped) {
        // The matrix and the `Q` belong together: later coordinates would be misplaced if only one
        // of them were undone.
        content.from_device = from_device;
        dist_emit_Q(content);
    }
    return content.state.error;
}

} // namespace rip
