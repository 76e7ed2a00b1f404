/*
 * Sends fills and strokes to the writers of a canvas and keeps the box of all that was marked. A
 * mark first gets its paint, then its box is cut by the clip and added to `marked`, and only if
 * some of it can be seen does each writer whose plate has a colour write it. A shading that has to
 * be drawn goes to the engine instead. Boxes are in device space, while the text is in the
 * canvas's own.
 */
#include "rip/translator/canvas.h"

#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/stroke.h"
#include "rip/translator/job.h"
#include "rip/translator/shadings.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {
namespace {

// Boxes that don't meet give an inverted result, not an empty flag: 0 to 2 and 5 to 7 give x0 = 5
// and x1 = 2. Callers have to compare the edges.
device_box intersection(const device_box& a, const device_box& b) {
    return {std::max(a.x0, b.x0), std::min(a.x1, b.x1), std::max(a.y0, b.y0), std::min(a.y1, b.y1)};
}

bool is_blank(const rip_path& path) { return path.empty() && (!path.region || path.region->empty()); }

// Control points are included as they are. A curve stays within the hull of its points, so the box
// holds it, though it may be larger than needed.
class outline_box final : public outline_sink {
public:
    bool begin(device_point p) override { return include(p); }
    bool line(device_point p) override { return include(p); }
    bool curve(device_point c1, device_point c2, device_point p) override {
        return include(c1) && include(c2) && include(p);
    }
    bool close() override { return true; }

    // The box starts inverted, so the first point sets all four edges. If no point comes, x0 stays
    // above x1, which mark_stroke tests for.
    device_box box{INFINITY, -INFINITY, INFINITY, -INFINITY};

private:
    bool include(device_point p) {
        box = {std::min(box.x0, p.x), std::max(box.x1, p.x), std::min(box.y0, p.y), std::max(box.y1, p.y)};
        return true;
    }
};

// The graphics state's margins have room for the longest miter, wherever it might point. Only a stroke that would make
// the marked box larger is measured. A glyph keeps the room, since its box clips it. So does a line much thinner than
// a pixel: the pixels that it gets lie around its outline. Those of a million curves could keep it busy for minutes.
bool mark_stroke(xlat_canvas& canvas, rip_path* path) {
    constexpr uint32_t most_measured = 100'000;
    gstate& gs = *canvas.ctx->gs;
    if (is_blank(*path))
        return false;
    path_stroke_outline(canvas.ctx, path);
    device_box box = path->box;
    box = {box.x0 - gs.stroke_margin_x, box.x1 + gs.stroke_margin_x, box.y0 - gs.stroke_margin_y,
           box.y1 + gs.stroke_margin_y};
    const std::optional<device_box>& all = canvas.marked;
    const bool grows = !all || box.x0 < all->x0 || box.x1 > all->x1 || box.y0 < all->y0 || box.y1 > all->y1;
    const device_point pen = stroke_pen_extent(canvas.ctx);
    const bool is_thin = std::max(pen.x, pen.y) < 0.1F;
    if (grows && !is_thin && path->count <= most_measured && canvas.kind != xlat_canvas_kind::glyph) {
        outline_box outline;
        // The line is measured as if it were solid. The dash has to be put back whether or not
        // that works, because the graphics state belongs to the job that goes on.
        dash_record* const dash = std::exchange(gs.dash, nullptr);
        stroke_options options{gs.half_line_width, path_flatness(canvas.ctx)};
        options.may_cut = true; // The box needs no more of a long line at once.
        const bool measured = stroke_outline(canvas.ctx, path, options, outline);
        gs.dash = dash;
        // When measuring fails or yields no point, the wide box with the margins stands.
        if (measured && outline.box.x0 <= outline.box.x1)
            box = outline.box;
    }
    return canvas.mark(box);
}

rip_status fill_with(xlat_canvas& canvas, const xlat_paint& paint, rip_path* path, fill_rule rule) {
    if (paint.drawn_shading)
        return xlat_draw_shading(canvas.ctx, paint.drawn_shading, path, rule);
    for (xlat_writer& writer : canvas.writers)
        if (const std::optional<xlat_colour> colour = xlat_colour_on(paint, writer.plate))
            RETURN_IF_FAILED(writer.fill(path, rule, *colour));
    return rip_status::ok;
}

} // namespace

xlat_canvas::xlat_canvas(xlat_job& owner, xlat_canvas_kind what, const rip_matrix& own_to_device, bool has_own_colours)
    : job(owner), ctx(owner.ctx), kind(what), takes_colour(has_own_colours), to_device(own_to_device) {
    mtx_invert(from_device, to_device);
    // The longer axis tells how many pixels one unit of the canvas covers. If that comes to 1
    // point, `digits` is 3; at 100 points it is 5. The clamp keeps the logarithm between 0 and 4,
    // and so `digits` between 3 and 7.
    const double pixels = std::max(std::hypot(to_device.a, to_device.b), std::hypot(to_device.c, to_device.d));
    const double points = pixels * 72 / (ctx->gs->page_device ? ctx->gs->page_device->resolution[0] : 72);
    digits = 3 + static_cast<int>(std::lround(std::log10(std::clamp(points, 1.0, 1e4))));

    if (takes_colour)
        plates = xlat_current_plates(job);
    // Each writer is handed this canvas, whose matrices, digits and plates are set by now. A deque
    // doesn't move its elements as it grows.
    for (const xlat_plate* plate : plates)
        writers.emplace_back(*this, plate);
    if (writers.empty())
        writers.emplace_back(*this, nullptr);
}

xlat_canvas::~xlat_canvas() = default;

rip_matrix xlat_canvas::from_engine(const rip_matrix& m) const {
    // The difference comes first, so that an origin at the canvas's own is exactly 0.
    rip_matrix result;
    mtx_concat_linear(result, {m.a, m.b, m.c, m.d, m.tx - to_device.tx, m.ty - to_device.ty}, from_device);
    // Elements below a millionth of the largest are rounding errors: a quarter turn may leave 4e-8
    // beside 1, and it becomes 0. The origin is left alone.
    const float noise =
        1e-6F * std::max({std::fabs(result.a), std::fabs(result.b), std::fabs(result.c), std::fabs(result.d)});
    for (float* element : {&result.a, &result.b, &result.c, &result.d})
        if (std::fabs(*element) < noise)
            *element = 0;
    return result;
}

device_box xlat_canvas::seen_part(const device_box& box) const {
    if (kind == xlat_canvas_kind::glyph)
        return box;
    return intersection(limit ? intersection(box, *limit) : box, ctx->gs->clip->box);
}

bool xlat_canvas::mark(device_box box) {
    const rip_path* clip = ctx->gs->clip;
    if (kind != xlat_canvas_kind::glyph) {
        box = seen_part(box);
        constexpr float margin = 1; // The page's own clip is rounded to pixels.
        // A box from 10 to 10.4 beside a clip that starts at 11 is cut to x0 = 11 and x1 = 10.4.
        // It still counts as seen, since the gap is less than the margin.
        if ((clip->region && clip->region->empty()) || box.x0 > box.x1 + margin || box.y0 > box.y1 + margin)
            return false;
    }
    // value_or returns a copy, so `all` keeps the old box while `marked` is assigned. The first
    // mark is joined with itself.
    const device_box& all = marked.value_or(box);
    marked = {std::min(all.x0, box.x0), std::max(all.x1, box.x1), std::min(all.y0, box.y0), std::max(all.y1, box.y1)};
    return true;
}

void xlat_canvas::limit_to(const xlat_box& box) {
    for (xlat_writer& writer : writers)
        writer.out << xlat_number{box.x0} << xlat_number{box.y0} << xlat_number{box.x1} << xlat_number{box.y1}
                   << "rea W\n";
    // The limit can only shrink from call to call, like the clip in the text. If the transform
    // fails, the old limit stays, and boxes are merely larger than what is seen.
    device_box pixels{box.x0, box.x1, box.y0, box.y1};
    if (mtx_transform_rect(to_device, pixels.x0, pixels.y0, pixels.x1, pixels.y1))
        limit = limit ? intersection(*limit, pixels) : pixels;
}

rip_status xlat_canvas::status() const {
    for (const xlat_writer& writer : writers)
        RETURN_IF_FAILED(writer.out.status());
    return rip_status::ok;
}

rip_status xlat_fill(xlat_canvas& canvas, rip_path* path, fill_rule rule) {
    if (is_blank(*path))
        return rip_status::ok;
    path_stroke_outline(canvas.ctx, path);
    xlat_paint paint;
    // The paint is settled before the box is marked, so a failure here leaves `marked` as it was.
    RETURN_IF_FAILED(xlat_current_paint(canvas, paint, path->box));
    return paint.paints && canvas.mark(path->box) ? fill_with(canvas, paint, path, rule) : rip_status::ok;
}

rip_status xlat_stroke(xlat_canvas& canvas, rip_path* path) {
    xlat_paint paint;
    RETURN_IF_FAILED(xlat_current_paint(canvas, paint));
    if (!paint.paints || !mark_stroke(canvas, path))
        return rip_status::ok;
    // Such a paint can't be stroked, so the stroke's outline is filled. Parts of an outline may
    // overlap, and the nonzero rule leaves no holes there. `outline` owns the new path until the
    // fill returns; null means that memory ran out.
    if (paint.only_fills) {
        const ps_owner outline = stroke_to_path(canvas.ctx, path);
        return outline ? fill_with(canvas, paint, outline, fill_rule::nonzero) : rip_status::VMerror;
    }
    for (xlat_writer& writer : canvas.writers)
        if (const std::optional<xlat_colour> colour = xlat_colour_on(paint, writer.plate))
            RETURN_IF_FAILED(writer.stroke(path, *colour));
    return rip_status::ok;
}

} // namespace rip
