/*
 * Paints paths, strokes, glyphs and images into the planes of a page or band through their
 * writers, or hands them to a compositor while one is active. A mark is first cut to the limits of
 * the clip and band, then mark_flags sets how it merges, and each_writer or the compositor's
 * routes carry it to the planes. All of this shares one page_state, which hangs on the device node
 * from page_open to page_close. Writers must exist before marks have an effect; control requests
 * build them, move the band and start or stop compositing. Under simulated overprint the state
 * also remembers where spot colours lie, so marks there take slower routes.
 */
#include "rip/page/pagerender.h"

#include "rip/colour/colour.h"
#include "rip/colour/overprint.h"
#include "rip/colour/planes.h"
#include "rip/graphics/curve.h"
#include "rip/graphics/displaylist.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/device.h"
#include "rip/graphics/regionbuilder.h"
#include "rip/graphics/stroke.h"
#include "rip/graphics/walk.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/page/bandloop.h"
#include "rip/page/page.h"
#include "rip/graphics/pagerecord.h"
#include "rip/raster/levels.h"
#include "rip/raster/marks.h"
#include "rip/raster/pageoutput.h"
#include "rip/raster/writers.h"
#include "rip/transparency/compositor.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>
#include <vector>

namespace rip {

// Defined here, where compositor is a complete type, as destroying the pointer to it requires.
page_state::page_state() = default;
page_state::~page_state() = default;

namespace {

// Valid between page_open, which sets the node's data, and page_close, which takes it away.
page_state& state_of(const dev_node* node) { return *static_cast<page_state*>(node->data); }

// ----- what may be painted

rip_status use_clip(rip_context* ctx, page_state& page) {
    const gstate* gs = ctx->gs;
    if (!page.band_region)
        return rip_status::ok;
    ps_owner inside = page.band_region;
    // Without a clip path the whole band may be painted. An empty band needs no conversion, since
    // nothing can be left of it.
    if (gs->clip && !inside->empty()) {
        ps_owner<region*> clip;
        RETURN_IF_FAILED(path_to_region(ctx, gs->clip, gs->clip_rule(), inside, inside, clip));
        inside = {ctx, region_intersect(ctx, clip, inside, region_result::owned)};
        if (!inside)
            return rip_status::VMerror;
    }
    // Stored only when everything has worked, so a failure leaves the previous clip in force.
    page.page_clip = std::move(inside);
    return rip_status::ok;
}

// The limits of the next mark; null: nothing can be painted.
region* limits(rip_context* ctx, const page_state& page) {
    // Erasing ignores the clip path and reaches the whole band. The result is borrowed from the
    // page. It is also null while there are no writers, which lets callers use the first writer
    // once they have limits.
    region* all = ctx->gs->erasing() ? page.band_region : page.page_clip;
    return all && !all->empty() && !page.writers.empty() ? all : nullptr;
}

// Sampled images bring their own colour record; a stencil, like any other mark, is painted in the
// current colour.
colour_record& colour_of(const rip_context* ctx, const image_record* image) {
    return image && image->kind != image_kind::stencil && image->colour ? *image->colour : ctx->gs->colour;
}

// Tells the writers through the graphics state and its colour how to paint one mark.
class mark_flags {
public:
    // Lives as long as the painting of one mark, because writers read the bits it sets. The page
    // must have a writer, so callers check limits() or an open image first.
    mark_flags(rip_context* ctx, const page_state& page, bool is_text = false, const image_record* image = nullptr)
        : state(ctx->gs), colour(&colour_of(ctx, image)), colour_flags(colour->flags) {
        // Black overprint applies to all marks, to text alone or to none, as the parameter says.
        const black_overprint black = ctx->params.overprint_black;
        uint32_t flags = black == black_overprint::yes || (black == black_overprint::text_only && is_text)
                             ? uint32_t{paint_black_overprint}
                             : 0;
        // The overprint mode is about the current colour, not about the samples of an image.
        const bool mode = state->overprint_mode() && !(image && image->kind != image_kind::stencil);
        if (ctx->params.simulate_overprint && state->overprint() && !state->erasing()) {
            const uint32_t mask = sep_overprint_mask(ctx, *colour, true, true, mode);
            colour->flags |= mask;             // Colours from a display list have these bits already.
            if (mask & ~colour_overprint_mask) // Marks in all four inks replace what lies beneath.
                flags |= paint_merge;
        }
        // Clears the bits of an earlier mark before the new ones go in. The merge rule is set
        // after this, since its bits are among those cleared.
        state->paint_flags = (state->paint_flags & ~all) | flags;
        // The first writer speaks for all. One-bit planes join their bits, planes of separation or
        // composite formats multiply, and others keep the rule that clearing leaves.
        const band_writer* first = page.writers.front();
        if (first->bpp == 1)
            state->set_merge_rule(merge_rule::join_bits);
        else if (first->format & (bw_separation | bw_composite))
            state->set_merge_rule(merge_rule::multiply);
    }
    // The bits are cleared, not put back to an earlier state. If one mark_flags is nested in
    // another, as when page_image_data calls fill_pixels, the outer one's bits are gone when the
    // inner ends, so nothing may be painted after that.
    ~mark_flags() {
        state->paint_flags &= ~all;
        colour->flags = colour_flags;
    }
    // A copy would put the colour's flags back twice, perhaps while another mark is using them.
    mark_flags(const mark_flags&) = delete;
    mark_flags& operator=(const mark_flags&) = delete;

private:
    // The bits of paint_flags that belong to this class. A new flag set in the constructor must be
    // added here, or it would stay on after the mark.
    static constexpr uint32_t all = paint_black_overprint | paint_merge | paint_merge_rule;
    gstate* state;
    colour_record* colour;
    uint32_t colour_flags;
};

// Simulated overprint mixes inks, but a plate that a mark paints holds the mark's own ink afterwards. Writers of
// several channels see to that themselves. Only colours that name a spot ink paint its plate.
bool replaces_ink(const band_writer& plate, const colour_record& colour) {
    constexpr uint32_t any_untouched =
        colour_cyan_untouched | colour_magenta_untouched | colour_yellow_untouched | colour_black_untouched;
    // Composite planes hold several inks in a pixel, so the question makes no sense for them.
    if (!(plate.format & bw_separation))
        return false;
    const int index = colorant_process_index(plate.colorant);
    // Colorants below cyan are not process inks; of these a spot plate is replaced and the rest
    // are not.
    if (index < colorant_cyan)
        return index == colorant_other;
    // The untouched bits follow the order cyan, magenta, yellow, black, so the shift finds the
    // plate's own bit. For pure magenta the other three bits are set: the magenta plate is
    // replaced, and the cyan plate still merges. A colour that sets all four inks has no such bit
    // and gives false.
    return colour.flags & any_untouched && !(colour.flags & colour_cyan_untouched << (index - colorant_cyan));
}

// Calls paint(writer) for each selected plane and stops at the first failure. The caller's
// mark_flags must be in place, as its paint_merge bit is adjusted here plate by plate.
template<class Paint>
rip_status each_writer(const rip_context* ctx, const page_state& page, const colour_record& colour, Paint&& paint) {
    gstate* gs = ctx->gs;
    const uint32_t flags = gs->paint_flags;
    rip_status status = rip_status::ok;
    for (size_t i = 0; i < page.writers.size() && !failed(status); ++i) {
        // A plate_mask of 0 selects all planes; otherwise a plane needs at least one bit in
        // common. plate_masks runs parallel to writers.
        if (page.plate_mask && !(page.plate_mask & page.plate_masks[i]))
            continue;
        if (flags & paint_merge && replaces_ink(*page.writers[i], colour))
            gs->paint_flags &= ~paint_merge;
        status = paint(page.writers[i]);
        // Put back before the next plane, which may have to merge where this one replaced.
        gs->paint_flags = flags;
    }
    return status;
}

// Who takes the next mark in place of the writers, if somebody does. Erasing goes to the writers: in front of pages
// with opacity it comes as a colour without any.
compositor* compositor_of(const rip_context* ctx, const page_state& page) {
    const colour_record& c = ctx->gs->colour;
    // Looks at the last colorant of a DeviceN colour, and tests the count first because the index
    // would be -1 for an empty list.
    const bool erases =
        ctx->gs->erasing() || (c.flags & cspace_devicen && c.dn_count && c.dn_names[c.dn_count - 1] == alpha_plate &&
                               c.dn_levels_out[c.dn_count - 1] == level_no_light);
    // A borrowed pointer. Null sends the caller to the writers, also when a compositor exists but
    // isn't active.
    return page.composited && page.composited->active && !erases ? page.composited.get() : nullptr;
}

// Calls paint(cover, paint) with a plane that collects a mark's pixels, or for each of the page's planes if the mark
// may go there at once. The graphics state's colour has been taken before: overprint must not count.
template<class Paint>
rip_status paint_through(rip_context* ctx, const page_state& page, const compositor& to, Paint&& paint) {
    const uint32_t flags = std::exchange(ctx->gs->paint_flags, ctx->gs->paint_flags & ~paint_merge);
    rip_status status = rip_status::ok;
    // With a single cover plane the paint is all ones, so the plane records where the mark is and
    // not its colour. Exactly one of this branch and the loop below runs.
    if (!to.paints_planes())
        status = paint(to.cover, solid_paint{~uint64_t{0}, ~uint64_t{0}, false});
    for (size_t i = 0; to.paints_planes() && i < page.writers.size() && !failed(status); ++i)
        status = paint(*page.writers[i], to.paint_of(*page.writers[i]));
    // Reached after a failure as well, so the caller's merge bit is not lost.
    ctx->gs->paint_flags = flags;
    return status;
}
template<class Paint>
rip_status cover(rip_context* ctx, const page_state& page, compositor& to, bool stroke, Paint&& paint) {
    // Takes the colour before painting. It doesn't end the mark: callers fill the cover and call
    // end_mark themselves, perhaps after several of these calls.
    to.set_colour(ctx, stroke);
    return paint_through(ctx, page, to, paint);
}

// Follows where the last mark had spot colours.
rip_status follow_spots(rip_context* ctx, page_state& page, region* shape, const colour_record& colour) {
    // Erasing counts as a mark without spots, so it removes its shape from the area.
    const bool spots = !ctx->gs->erasing() && sep_has_spots(ctx, colour);
    if (!spots && !page.spot_area)
        return rip_status::ok;
    const auto combine = spots ? region_union : region_subtract;
    // A mark with spots adds its shape, and one without cuts it out. If there is no area yet, only
    // a mark with spots gets here, and its shape becomes the area. After a subtraction the area
    // may be empty without being null.
    page.spot_area = {ctx, page.spot_area ? combine(ctx, page.spot_area, shape, region_result::owned)
                                          : region_share(ctx, shape)};
    return page.spot_area ? rip_status::ok : rip_status::VMerror;
}

// Counts the pixels of a mark as work. Those of an image have colours of their own.
rip_status spend_pixels(rip_context* ctx, const page_state& page, int64_t count, bool is_image = false) {
    constexpr uint64_t composited = 10;
    // Image pixels and composited ones cost ten times as much as plain ones: 1000 pixels of an
    // image are charged like 10,000 of a fill.
    const uint64_t price = platform::work_budget::per_pixel * (is_image || compositor_of(ctx, page) ? composited : 1);
    return rip_spend(ctx, static_cast<uint64_t>(count) * price);
}

// Counts a plain area, whose rows are filled whole words at a time.
rip_status spend_area(rip_context* ctx, const page_state& page, const region& shape) {
    constexpr int64_t per_run = 3, pixels_at_once = 64;
    int64_t runs = 0;
    // A run costs again in each row of its band, so runs are multiplied by the band's height. Two
    // runs over 10 rows count 20.
    for (int32_t i = 0; i < shape.band_count(); ++i)
        runs += std::ssize(shape.band(i)) / 2 * (int64_t{shape.rows[i + 1].y} - shape.rows[i].y);
    // Each run costs 3 and each 64 pixels cost 1. Twenty runs of 64 pixels make 60 + 20 = 80 for a
    // plane, and 320 for four planes.
    const int64_t in_plane = runs * per_run + region_pixel_count(shape) / pixels_at_once;
    return rip_spend(ctx, static_cast<uint64_t>(in_plane) * page.writers.size());
}

// True if all planes have 8 bits, and marks replace what they hold. Then they are filled together.
bool replaces_bytes(const rip_context* ctx, const page_state& page) {
    const int64_t stride = page.writers.front()->stride;
    // plate_mask rules this out because the joint fill is given all writers and can't leave one
    // aside. The stride must agree so that one offset serves all planes.
    return !(ctx->gs->paint_flags & paint_merge) && !page.plate_mask &&
           std::ranges::all_of(page.writers,
                               [stride](const band_writer* w) { return w->bpp == 8 && w->stride == stride; });
}

// Chooses one of four routes: straight into the planes with the compositor's paint, through the
// compositor's fill, all byte planes at once, or writer by writer. The shape must already lie
// within the limits.
rip_status paint_shape(rip_context* ctx, const page_state& page, region* shape, bool stroke) {
    compositor* const to = compositor_of(ctx, page);
    // The colour is set before paints_planes() is asked, as in cover().
    if (to)
        to->set_colour(ctx, stroke);
    if (!to || to->paints_planes())
        RETURN_IF_FAILED(spend_area(ctx, page, *shape));
    if (to) {
        if (to->paints_planes())
            return paint_through(ctx, page, *to, [&](const band_writer& w, const solid_paint& paint) {
                paint_region(ctx, w, *shape, paint);
                return rip_status::ok;
            });
        // What fill() returns is charged as work once it has filled the shape, so spend_area is
        // not used on this route.
        RETURN_IF_FAILED(rip_spend(ctx, to->fill(*shape)));
        return to->end_mark(ctx);
    }
    if (replaces_bytes(ctx, page))
        return bw8_fill_region_in_all(ctx, page.writers, shape);
    return each_writer(ctx, page, ctx->gs->colour,
                       [&](band_writer* w) { return w->ops->fill_region(ctx, w, shape, shape); });
}

// Spot colours take the place of older marks in the same ones. paint(area) paints a part of the mark.
template<class Paint>
rip_status paint_over_spots(rip_context* ctx, page_state& page, region* shape, const colour_record& colour,
                            Paint&& paint) {
    // begin_mark splits the shape into parts that merge and parts that replace, and remembers the
    // mark. After a failure the remaining parts are passed over, and the paint flags are restored
    // in any case.
    gstate* gs = ctx->gs;
    const uint32_t flags = gs->paint_flags;
    std::vector<spot_marks::part> parts;
    rip_status status = page.spots.begin_mark(ctx, page.writers, shape, colour, flags & paint_merge, parts);
    for (const spot_marks::part& part : parts) {
        gs->paint_flags = part.merges ? flags | paint_merge : flags & ~paint_merge;
        if (!failed(status) && !part.area->empty())
            status = paint(part.area);
    }
    gs->paint_flags = flags;
    return status;
}

// True if simulated overprint has to know which pixels a mark in this colour covers.
bool meets_spots(rip_context* ctx, const page_state& page, const colour_record& colour) {
    // An area that later marks have emptied still counts, since it isn't null. page_render sets it
    // back to none.
    return ctx->params.simulate_overprint && (page.spot_area || sep_has_spots(ctx, colour));
}

// Marks with hard edges cover whole pixels of an output that averages several of the device's.
bool has_hard_edges(const rip_context* ctx, const page_state& page) {
    // hard_edges counts requests that may be nested. With a granule of 1 an output pixel is a
    // device pixel and there is nothing to round to.
    return page.hard_edges > 0 && ctx->gs->page_device->band_granule > 1 && !ctx->gs->erasing();
}

// Makes a counted region of all output pixels that the shape touches, or returns null when memory is short. They are
// counted from the top left corner of the page.
region* touched_output_pixels(rip_context* ctx, const region& shape) {
    const int32_t side = ctx->gs->page_device->band_granule;
    const pixel_box& box = ctx->gs->page_device->device_box;
    // Finds the start of the output pixel that contains v. Rows count from box.y1, so the
    // difference is negative inside the page and must go down, not toward zero: with side 4 and y1
    // 100, row 97 gives -3, then -4, and so 96.
    const auto before = [side](int32_t v, int32_t origin) {
        return origin + static_cast<int32_t>(round_down_to_multiple(v - origin, side));
    };
    // The shape's y1 is exclusive, so the last row is y1 - 1. With side 4 and origin 0, an end of
    // 8 stays 8; without the subtraction it would become 12. The shape must not be empty.
    const int32_t first = before(shape.y0, box.y1), end = before(shape.y1 - 1, box.y1) + side;
    const auto rows = static_cast<uint32_t>((end - first) / side);
    region_scratch* scratch = region_scratch_begin(ctx, rows, static_cast<uint32_t>(shape.x_count), &shape);
    if (!scratch)
        return nullptr;
    region_builder builder(ctx, *scratch);
    std::vector<std::pair<int32_t, int32_t>> spans;
    int32_t band = 0;
    for (int32_t y = first; y < end; y += side) {
        // Bands and output rows both rise, so this index moves forward and no band is looked at
        // from the start again.
        while (band < shape.band_count() && shape.rows[band + 1].y <= y)
            ++band;
        spans.clear();
        // Uses an index of its own, because a tall band may reach into the next output row and
        // must be found again there.
        for (int32_t i = band; i < shape.band_count() && shape.rows[i].y < y + side; ++i) {
            const std::span<const int32_t> xs = shape.band(i);
            for (size_t k = 0; k < xs.size(); k += 2)
                spans.emplace_back(before(xs[k], box.x0), before(xs[k + 1] - 1, box.x0) + side);
        }
        // Widened runs from several bands come in no order and may overlap. Sorting by start lets
        // one pass join them.
        std::ranges::sort(spans);
        // Room is reserved for the case that no runs join, since the loop below writes through a
        // plain pointer without further tests.
        if (!builder.reserve(1, static_cast<uint32_t>(2 * spans.size())))
            return nullptr;
        int32_t* const start = builder.next_xs();
        int32_t* to = start;
        for (const auto& [x0, x1] : spans) {
            // to[-1] is the end of the last run written. Runs that overlap or just touch are
            // joined: 0 to 4 and 4 to 8 become 0 to 8. The maximum keeps a long run from being cut
            // by a short one inside it.
            if (to != start && x0 <= to[-1]) {
                to[-1] = std::max(to[-1], x1);
                continue;
            }
            *to++ = x0;
            *to++ = x1;
        }
        builder.add_row(y, to);
    }
    return builder.finish(end, fill_rule::any);
}

// Paints a region that is already cut to the limits and rounded if need be. Under simulated
// overprint it first takes away what must not cover older spots, then updates the spot area, then
// paints.
rip_status fill_pixels(rip_context* ctx, page_state& page, region* shape, bool is_text, bool stroke) {
    // Comes before the spot tests, because it adds overprint bits to the colour that they look at.
    const mark_flags flags(ctx, page, is_text);
    const gstate* gs = ctx->gs;
    if (!ctx->params.simulate_overprint)
        return paint_shape(ctx, page, shape, stroke);
    // A colour that the knockout test picks out is not painted under simulated overprint.
    if (!gs->erasing() && sep_knockout_test(ctx, gs->colour))
        return rip_status::ok;
    ps_owner kept(ctx, region_share(ctx, shape));
    // A colour that merges with spots leaves the pixels of the spot area alone, so these are cut
    // out of the shape.
    if (kept && page.spot_area && !gs->erasing() && sep_merges_with_spots(ctx, gs->colour, false))
        kept = {ctx, region_subtract(ctx, kept, page.spot_area, region_result::owned)};
    // One test covers both steps, since a failed share skips the subtraction and stays null.
    if (!kept)
        return rip_status::VMerror;
    RETURN_IF_FAILED(follow_spots(ctx, page, kept, gs->colour));
    if (kept->empty())
        return rip_status::ok;
    const auto paint = [&](region* part) { return paint_shape(ctx, page, part, stroke); };
    // With a compositor the mark goes in one piece. The split into merging and replacing parts is
    // for the writers.
    return compositor_of(ctx, page) ? paint(kept) : paint_over_spots(ctx, page, kept, gs->colour, paint);
}

rip_status fill_shape(rip_context* ctx, page_state& page, region* shape, bool is_text, bool stroke = false) {
    if (shape->empty())
        return rip_status::ok;
    // Text is exempt from hard edges, as widening each stem to whole output pixels would thicken
    // it.
    if (is_text || !has_hard_edges(ctx, page))
        return fill_pixels(ctx, page, shape, is_text, stroke);
    const ps_owner whole(ctx, touched_output_pixels(ctx, *shape));
    // Growing to whole output pixels may have crossed the clip or the band, so the limits are
    // applied again. The caller has made sure that there are some.
    region* inside = whole ? region_intersect(ctx, whole, limits(ctx, page), region_result::borrowed) : nullptr;
    return inside ? fill_pixels(ctx, page, inside, is_text, stroke) : rip_status::VMerror;
}

// Makes the region of an upright rectangle with hard edges, each of which goes to the nearest border of output pixels.
// So rules keep their weight, and rectangles that touch still do. At least one output pixel is left in each direction.
region* hard_rectangle(rip_context* ctx, rip_path* path) {
    // Called before path->box is read, as in page_stroke.
    path_stroke_outline(ctx, path);
    const int32_t side = ctx->gs->page_device->band_granule;
    const pixel_box& page = ctx->gs->page_device->device_box;
    const auto place = [side](float from, float to, int32_t origin) {
        const auto border = [&](double v) { return origin + side * std::round((v - origin) / side); };
        const double first = border(from), last = border(to);
        // Used if both edges go to the same border. With side 4 and origin 0, 5 to 5.5 rounds to 4
        // and 4, so the output pixel holding the middle 5.25 is taken, 4 to 8. In contrast 3 to 9
        // gives 4 to 8 by rounding alone.
        const double middle = origin + side * std::floor(((double{from} + to) / 2 - origin) / side);
        return first < last ? std::pair{first, last} : std::pair{middle, middle + side};
    };
    const auto [x0, x1] = place(path->box.x0, path->box.x1, page.x0);
    // Rows are measured from the top of the page, like those of touched_output_pixels, so both put
    // borders at the same places.
    const auto [y0, y1] = place(path->box.y0, path->box.y1, page.y1);
    return rect_to_region(ctx, static_cast<float>(x0), static_cast<float>(y0), static_cast<float>(x1),
                          static_cast<float>(y1));
}

rip_status fill_path(rip_context* ctx, page_state& page, rip_path* path, fill_rule rule) {
    region* limit = limits(ctx, page);
    if (!limit || !path)
        return rip_status::ok;
    // Strokes and glyph outlines are left out, even if they happen to be rectangles.
    const bool is_shape = rule != fill_rule::stroke && !(path->flags & path_glyph_outline);
    if (is_shape && has_hard_edges(ctx, page) && path_is_rect(path)) {
        const ps_owner shape(ctx, hard_rectangle(ctx, path));
        region* inside = shape ? region_intersect(ctx, shape, limit, region_result::borrowed) : nullptr;
        if (!inside)
            return rip_status::VMerror;
        // Goes past fill_shape, which would widen the rectangle to all output pixels it touches.
        // An empty cut means that it lies outside, which is no error.
        return inside->empty() ? rip_status::ok : fill_pixels(ctx, page, inside, false, false);
    }
    ps_owner<region*> converted;
    RETURN_IF_FAILED(path_to_region(ctx, path, rule, limit, limit, converted));
    region* inside = region_intersect(ctx, converted, limit, region_result::borrowed);
    // Outlines of glyphs are passed on as text, so black overprint for text and the exemption from
    // hard edges apply to them too.
    return inside ? fill_shape(ctx, page, inside, path->flags & path_glyph_outline, rule == fill_rule::stroke)
                  : rip_status::VMerror;
}

// ----- paths and regions

rip_status page_set_path(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node) {
    page_state& page = state_of(node);
    page.path = ps_share(ctx, path);
    // The region must go, because page_fill prefers it to the path.
    page.shape = {};
    page.rule = rule;
    return rip_status::ok;
}

rip_status page_set_region(rip_context* ctx, region* shape, dev_node* node) {
    page_state& page = state_of(node);
    // The reference is taken before the state changes, so a failure leaves the earlier path or
    // region.
    ps_owner kept(ctx, region_share(ctx, shape));
    if (!kept)
        return rip_status::VMerror;
    page.shape = std::move(kept);
    // With the path gone, a stroke after this does nothing.
    page.path = {};
    return rip_status::ok;
}

// A region is painted as it is, while a path is converted with the rule stored beside it.
rip_status page_fill(rip_context* ctx, dev_node* node) {
    page_state& page = state_of(node);
    if (!page.shape)
        return fill_path(ctx, page, page.path, page.rule);
    region* limit = limits(ctx, page);
    if (!limit)
        return rip_status::ok;
    region* inside = region_intersect(ctx, page.shape, limit, region_result::borrowed);
    return inside ? fill_shape(ctx, page, inside, false) : rip_status::VMerror;
}

rip_status page_clip(rip_context* ctx, dev_reason, dev_node* node) {
    page_state& page = state_of(node);
    // The pending path and region are dropped, so the next mark has to be set after a change of
    // clip.
    page.path = {};
    page.shape = {};
    return use_clip(ctx, page);
}

// ----- strokes

// Sends the segments of a path to the writers, a hundred at a time.
struct hairline_collector {
    rip_context* ctx;
    const page_state& page;
    // The region that lines are cut to. Like bounds it is borrowed from page_stroke and must
    // outlive the walk.
    region* clip;
    region* bounds;
    bool adjust;
    hairline lines[100];
    size_t count = 0;
    // Holds the first failure. The walk stops when a callback returns false, and page_stroke reads
    // the reason here.
    rip_status status = rip_status::ok;

    // Turns a coordinate into fixed point with 12 bits of fraction: 1.5 becomes 6144. Clamping
    // comes first, so that huge coordinates don't overflow.
    static int64_t fixed(float v) { return std::llround(double{std::clamp(v, -device_limit, device_limit)} * 4096); }
    // Lines along an axis run through the middle of pixels.
    device_point snapped(device_point p) const {
        // Moves a coordinate to the middle of its pixel: 3.2 becomes 3.5. The tolerance is added
        // before rounding down, so a value just short of a pixel border counts as being on it.
        const auto snap = [](float v) { return std::floor(v + stroke_snap_tolerance) + 0.5F; };
        return adjust ? device_point{snap(p.x), snap(p.y)} : p;
    }
    bool flush() {
        if (count && status == rip_status::ok) {
            // Resets the count while the span keeps the old one. The lines stay in place until
            // line() writes again, which is after the batch has been painted.
            const std::span<const hairline> batch(lines, std::exchange(count, 0));
            // No line is charged for more than the clip's width plus height, so the parts far
            // outside don't use up the budget.
            const int64_t longest = int64_t{clip->x1} - clip->x0 + clip->y1 - clip->y0;
            int64_t length = 0;
            for (const hairline& l : batch)
                length += std::min((std::abs(l.x1 - l.x0) + std::abs(l.y1 - l.y0)) >> 12, longest);
            if (status = spend_pixels(ctx, page, length); failed(status))
                return false;
            if (compositor* to = compositor_of(ctx, page))
                status = cover(ctx, page, *to, true, [&](const band_writer& w, const solid_paint& paint) {
                    paint_hairlines(ctx, w, *clip, batch, paint);
                    return rip_status::ok;
                });
            else
                status = each_writer(ctx, page, ctx->gs->colour, [&](band_writer* w) {
                    return w->ops->draw_hairlines(ctx, w, clip, batch, bounds);
                });
        }
        return !failed(status);
    }
    static bool begin(device_point) { return true; }
    bool line(device_point a, device_point b) {
        a = snapped(a);
        b = snapped(b);
        lines[count++] = {fixed(a.x), fixed(a.y), fixed(b.x), fixed(b.y)};
        // The hundredth line fills the array and is sent at once, so there is room whenever line()
        // is entered.
        return count < std::size(lines) || flush();
    }
    bool curve(device_point a, device_point c1, device_point c2, device_point b) {
        // The pieces of a curve go through line(), so they are snapped and batched like straight
        // segments.
        return curve_flatten(cubic{a, c1, c2, b}, ctx->gs->flatness,
                             [this](device_point p, device_point q) { return line(p, q); });
    }
    bool close(device_point a, device_point b) { return line(a, b); }
    static bool end() { return true; }
};

// Lines of one pixel are too thin for a screen.
bool needs_screen(rip_context* ctx, const band_writer* w) {
    if (!w->halftoned)
        return false;
    const uint16_t level = band_colour_value(ctx, w);
    // Levels at either end are solid or blank on a halftoned plane, and a thin line survives
    // there. Any level between would be broken up by dots.
    return level != level_no_light && level < level_full_light;
}

// True if thin lines may be drawn directly. Dashes, a minimum width and simulated overprint all
// need the stroke as an area, and so does a plane that would screen it.
bool strokes_as_hairlines(rip_context* ctx, const page_state& page) {
    const gstate* gs = ctx->gs;
    const page_params* params = gs->page_device;
    return params && params->stroke_floor == 0 && !gs->dash && !ctx->params.simulate_overprint && stroke_is_thin(ctx) &&
           std::ranges::none_of(page.writers, [ctx](const band_writer* w) { return needs_screen(ctx, w); });
}

rip_status page_stroke(rip_context* ctx, dev_node* node) {
    page_state& page = state_of(node);
    region* limit = limits(ctx, page);
    if (!limit || !page.path)
        return rip_status::ok;
    // Anything but plain hairlines becomes an area and is filled like one.
    if (has_hard_edges(ctx, page) || !strokes_as_hairlines(ctx, page))
        return fill_path(ctx, page, page.path, fill_rule::stroke);
    path_stroke_outline(ctx, page.path);
    const device_box& box = page.path->box;
    // A line one pixel wide reaches half a pixel beyond its path on either side, so the box grows
    // by that much.
    const ps_owner bounds(ctx, rect_to_region(ctx, box.x0 - 0.5F, box.y0 - 0.5F, box.x1 + 0.5F, box.y1 + 0.5F));
    if (!bounds)
        return rip_status::VMerror;
    const mark_flags flags(ctx, page);
    compositor* to = compositor_of(ctx, page);
    // The compositor needs a region of its own to fill after the walk, so the cut with the bounds
    // is made only for it. The writers get limit and bounds apart.
    const ps_owner inside(ctx, to ? region_intersect(ctx, limit, bounds, region_result::owned) : nullptr);
    if (to && !inside)
        return rip_status::VMerror;
    hairline_collector collector{ctx, page, inside ? inside.get() : limit, bounds, ctx->gs->stroke_adjust(), {}};
    // Sends what is left below a hundred, unless the walk was broken off.
    if (path_walk(page.path, open_subpaths::stay_open, collector))
        collector.flush();
    // The whole path makes one mark: the cover is filled once, so crossing lines don't let their
    // colour count twice.
    if (to && !failed(collector.status)) {
        to->fill_cover(*inside, compositor::cover_of::lines);
        return to->end_mark(ctx);
    }
    return collector.status;
}

// Under simulated overprint, text over or in spot colours is painted like any other shape.
rip_status fill_glyph_shapes(rip_context* ctx, page_state& page, region* limit, glyph_run run) {
    for (const placed_glyph& placed : run) {
        // Blank glyphs, such as a space, have no rows to paint.
        if (!placed.glyph || !placed.glyph->height)
            continue;
        const ps_owner shape(ctx, glyph_to_region(ctx, placed.glyph, placed.x, placed.y));
        if (!shape)
            return rip_status::VMerror;
        region* inside = region_intersect(ctx, shape, limit, region_result::borrowed);
        if (!inside)
            return rip_status::VMerror;
        // Each glyph is a mark of its own here, so a later one may replace the spot colour of an
        // earlier one.
        RETURN_IF_FAILED(fill_shape(ctx, page, inside, true));
    }
    return rip_status::ok;
}

rip_status page_glyphs(rip_context* ctx, glyph_run run, dev_node* node) {
    page_state& page = state_of(node);
    region* limit = limits(ctx, page);
    if (!limit || run.empty())
        return rip_status::ok;
    // Asked before mark_flags is made, because fill_pixels makes one for each glyph.
    if (meets_spots(ctx, page, ctx->gs->colour))
        return fill_glyph_shapes(ctx, page, limit, run);
    const mark_flags flags(ctx, page, true);
    if (sep_knockout_test(ctx, ctx->gs->colour))
        return rip_status::ok;
    constexpr int64_t pixels_per_glyph = 100;
    // An estimate of 100 pixels a glyph saves measuring them: a run of 50 is charged as 5000
    // pixels.
    RETURN_IF_FAILED(spend_pixels(ctx, page, static_cast<int64_t>(run.size()) * pixels_per_glyph));
    if (compositor* to = compositor_of(ctx, page)) {
        // If text knocks out, the whole run is one mark and overlapping glyphs don't show through
        // each other. Otherwise each glyph is composited onto those before it.
        const size_t together = to->knocks_out_text() ? run.size() : 1;
        for (; !run.empty(); run = run.subspan(together)) {
            const glyph_run mark = run.first(together);
            const rip_status status = cover(ctx, page, *to, false, [&](const band_writer& w, const solid_paint& paint) {
                return paint_glyphs(ctx, w, *limit, mark, paint);
            });
            // The cover is filled before the status is looked at, so this also happens when only
            // some of the glyphs were painted.
            if (const region* bounds = glyphs_bbox_region(ctx, mark))
                to->fill_cover(*bounds, compositor::cover_of::stencil);
            RETURN_IF_FAILED(status);
            RETURN_IF_FAILED(to->end_mark(ctx));
        }
        return rip_status::ok;
    }
    return each_writer(ctx, page, ctx->gs->colour, [&](band_writer* w) {
        region* bounds = glyphs_bbox_region(ctx, run); // borrowed: made again for each
        return bounds ? w->ops->fill_glyphs(ctx, w, limit, run, bounds) : rip_status::VMerror;
    });
}

// ----- images

void forget_image(page_state& page) {
    // Lets go of the clip region and marks the image as closed; rows that still arrive are then
    // ignored by page_image_data.
    page.image.clip = {};
    page.image.open = false;
}

rip_status page_image_begin(rip_context* ctx, image_record* image, dev_node* node) {
    page_state& page = state_of(node);
    // One image at a time: the clip, the planes and the kept rows exist once in the state.
    if (page.image.open)
        return rip_status::undefined;
    ps_owner inside = ps_share(ctx, limits(ctx, page));
    // An outline on the image narrows the limits further, and the narrowed region serves for all
    // rows.
    if (inside && image->outline) {
        ps_owner<region*> area;
        RETURN_IF_FAILED(path_to_region(ctx, image->outline, fill_rule::nonzero, inside, inside, area));
        inside = {ctx, region_intersect(ctx, inside, area, region_result::owned)};
        if (!inside)
            return rip_status::VMerror;
    }
    // Nothing would be seen, so the sender is told to skip the data. The image is not opened, and
    // page_image_end then finds nothing to do.
    if (!inside || inside->empty()) {
        image->skip_data = true;
        return rip_status::handled;
    }
    page.image.open = true;
    page.image.clip = std::move(inside);
    page.image.slanted.begin(*image);
    // The rows of some stencils, such as the cells of a hatch, already have the pixels' size, and are painted as bits.
    const bool is_bits =
        image->kind == image_kind::stencil && image->orientation == image_orientation::rows && image->matrix.a == 1;
    // The work is charged once here for the whole clip, not row by row. Stencils painted as bits
    // get the lower price.
    RETURN_IF_FAILED(spend_pixels(ctx, page, region_pixel_count(*page.image.clip), !is_bits));
    const mark_flags flags(ctx, page, false, image);
    page.image.planes = nullptr;
    if (compositor* to = compositor_of(ctx, page)) {
        // A sampled image is converted into planes that the compositor provides, whereas a stencil
        // goes through its cover. A null pointer in planes tells the later calls which it is.
        if (image->kind != image_kind::stencil)
            page.image.planes = &to->begin_image(ctx);
        return rip_status::ok;
    }
    const rip_status status = each_writer(ctx, page, colour_of(ctx, image), [&](band_writer* w) {
        return w->ops->begin_image ? w->ops->begin_image(ctx, w, image, page.image.clip) : rip_status::ok;
    });
    // Closes the image again, so a writer that refused it gets no rows.
    if (failed(status))
        forget_image(page);
    return status;
}

// Leave keeps what the plane has; knock_out paints it without ink where the image lies; convert
// gives the plate its own value for each sample; pack writes all channels of a pixel together.
enum class plate_use { leave, knock_out, convert, pack };

// What an image in this colour does to a plane.
plate_use use_of(const rip_context* ctx, const colour_record& colour, const band_writer* w) {
    const plate_use native = w->format & bw_separation ? plate_use::convert : plate_use::pack;
    // What happens to a plate that the image has no ink for: overprinting keeps the old content,
    // otherwise the image clears it.
    const plate_use other = ctx->gs->overprint() ? plate_use::leave : plate_use::knock_out;
    if (colour.flags & cspace_devicen) {
        // If all colorants are None, the image leaves no trace, not even a knockout.
        const bool paints = std::any_of(colour.dn_names, colour.dn_names + colour.dn_count,
                                        [](ps_value name) { return !(name == "None"_n); });
        if (!paints)
            return plate_use::leave;
        const bool is_named = std::find(colour.dn_names, colour.dn_names + colour.dn_count, w->colorant) !=
                              colour.dn_names + colour.dn_count;
        // A packed plane holds several channels in one pixel, so it is written whichever colorants
        // are named.
        return native == plate_use::pack || is_named ? native : other;
    }
    if (colour.flags & cspace_separation) {
        if (colour.colorant == "None"_n)
            return plate_use::leave;
        if (colour.colorant == "All"_n)
            return native;
        const page_params* params = ctx->gs->page_device;
        const auto& names = params->separation_names;
        // A spot with a plate of its own goes to that plate alone. One without falls through and
        // is treated as process colour.
        if (std::find(names.begin(), names.end(), colour.colorant) != names.end())
            return w->colorant == colour.colorant ? native : other;
    }
    // Plates with a process component take part; a spot plate has a negative comp_index here and
    // is left or knocked out.
    return native == plate_use::pack || w->comp_index[0] >= 0 ? native : other;
}

// Brings one row of samples into the form that one plane needs and passes it to the writer. The
// buffers belong to the page and are used again for each plane and row.
rip_status image_row_to(rip_context* ctx, page_state& page, const image_record* image, band_writer* w) {
    const colour_record& colour = colour_of(ctx, image);
    const plate_use use = use_of(ctx, colour, w);
    if (use == plate_use::leave)
        return rip_status::ok;
    // 16-bit samples stay as they are if the writer has a function for them; otherwise they are
    // cut to 8 bits.
    const bool deep = image->bits == 16 && w->ops->image_row16;
    const size_t sample = deep ? 2 : 1;
    const uint8_t* samples = image->row_data;
    const int32_t width = image->width;
    if (image->bits == 16 && !deep) {
        const auto n = static_cast<size_t>(width) * static_cast<size_t>(image->ncomps);
        page.image.narrow.resize(n);
        uint8_t* __restrict narrow = page.image.narrow.data();
        // Takes the second byte of each sample, which is the high one on a little-endian machine:
        // 0x12AB lies in memory as AB 12 and gives 0x12.
        for (size_t i = 0; i < n; ++i)
            narrow[i] = samples[2 * i + 1];
        samples = narrow;
    }
    std::vector<uint8_t>& pixels = page.image.pixels;
    // Enough for four channels a pixel and 8 bytes to spare. A row of 100 pixels with 16 bits
    // takes 100 * 4 * 2 + 8 = 808 bytes.
    pixels.resize(static_cast<size_t>(width) * 4 * sample + 8);
    const int bits = deep ? 16 : 8;
    const uint8_t* values = pixels.data();
    switch (use) {
    case plate_use::knock_out:
        // Filling bytes serves both depths: a high byte of 0xFF gives 0xFFFF for 16-bit samples.
        std::fill(pixels.begin(), pixels.end(),
                  static_cast<uint8_t>(colorant_value_by_name(ctx, w->colorant) >> 8)); // as fills do
        break;
    case plate_use::convert:
        switch (colour_to_device_values(ctx, colour, samples, width, pixels.data(), w->colorant, w->model, bits)) {
        case plane_values::untouched:
            return rip_status::ok;
        // Nothing was converted, so the input row itself is handed on without a copy.
        case plane_values::same_as_input:
            values = samples;
            break;
        case plane_values::written:
            break;
        }
        break;
    default: {
        RETURN_IF_FAILED(colour_pack_pixels(ctx, colour, samples, width, pixels.data(), w->chan_pos, w->model, bits,
                                            w->image_lanes));
        break;
    }
    }
    const image_row_place place = image->row_place();
    return deep ? w->ops->image_row16(ctx, w, page.image.clip, place, reinterpret_cast<const uint16_t*>(values), width)
                : w->ops->image_row(ctx, w, page.image.clip, place, values, width);
}

// True if all planes get the gray samples of this image as they are. Then they are painted together.
bool gray_fits_all(rip_context* ctx, const page_state& page, const image_record& image) {
    const colour_record& colour = colour_of(ctx, &image);
    const band_writer& first = *page.writers.front();
    const auto takes_gray = [&](const band_writer* w) {
        // Calling the conversion for a width of 0 writes nothing and just tells what it would do.
        // Equal inversion is needed because the same bytes go to all planes.
        return w->bpp == 8 && w->invert[0] == first.invert[0] && use_of(ctx, colour, w) == plate_use::convert &&
               colour_to_device_values(ctx, colour, image.row_data, 0, nullptr, w->colorant, w->model, 8) ==
                   plane_values::same_as_input;
    };
    return image.ncomps == 1 && image.bits == 8 && !page.plate_mask && !ctx->params.simulate_overprint &&
           std::ranges::all_of(page.writers, takes_gray);
}

// Under simulated overprint each row of an image is a mark of its own. paint() paints the row inside the image's clip.
template<class Paint>
rip_status paint_row_over_spots(rip_context* ctx, page_state& page, const image_record& image, Paint&& paint) {
    const colour_record& colour = colour_of(ctx, &image);
    region* covered = nullptr;
    // Finds the pixels of this row inside the clip. The result comes as a plain pointer, so the
    // holder below takes care of releasing it.
    RETURN_IF_FAILED(image_row_region(ctx, *page.image.clip, image.row_place(), image.width, covered));
    const ps_holder held(ctx, covered);
    const auto paint_part = [&](region* part) {
        // The row is always painted inside the image's clip, so a part is painted by putting it
        // there for a moment. The old clip comes back after a failure too.
        const ps_owner whole = std::exchange(page.image.clip, ps_share(ctx, part));
        const rip_status status = paint();
        page.image.clip = whole;
        return status;
    };
    const bool merges = page.spot_area && sep_merges_with_spots(ctx, colour, true);
    // The pixels where the row must blend with older spots. If the colour doesn't merge, this is
    // the empty region and the whole row is left in rest.
    region* over = merges ? region_intersect(ctx, covered, page.spot_area, region_result::owned) : region_empty(ctx);
    const ps_holder held_over(ctx, over);
    // A null here covers a failure of either step, so the one test below is enough.
    region* rest = over ? region_subtract(ctx, covered, over, region_result::owned) : nullptr;
    const ps_holder held_rest(ctx, rest);
    if (!rest)
        return rip_status::VMerror;
    if (!over->empty()) {
        // The older marks under these pixels are forgotten before the row merges into them. The
        // spot area stays, as their ink is still there.
        RETURN_IF_FAILED(page.spots.forget(ctx, over));
        const uint32_t flags = std::exchange(ctx->gs->paint_flags, ctx->gs->paint_flags | paint_merge);
        const rip_status status = paint_part(over);
        ctx->gs->paint_flags = flags;
        RETURN_IF_FAILED(status);
    }
    if (rest->empty())
        return rip_status::ok;
    // Outside the older spots the row behaves like a fill: it updates the spot area and is split
    // by paint_over_spots.
    RETURN_IF_FAILED(follow_spots(ctx, page, rest, colour));
    return paint_over_spots(ctx, page, rest, colour, paint_part);
}

// Paints a row of samples that lies along the axes.
rip_status paint_samples(rip_context* ctx, page_state& page, image_record& image) {
    // With a compositor the samples go to its planes without regard to plate_mask, and the cover
    // notes which pixels the row reached. page_image_end composites them all at once.
    if (page.image.planes) {
        for (band_writer& w : *page.image.planes)
            RETURN_IF_FAILED(image_row_to(ctx, page, &image, &w));
        page.composited->cover_image_row(*page.image.clip, image.row_place(), image.width);
        return rip_status::ok;
    }
    // The quick way for gray, which avoids a conversion for each plane. It excludes simulated
    // overprint, so no spots need to be followed.
    if (gray_fits_all(ctx, page, image))
        return bw8_image_row_to_all(ctx, page.writers, page.image.clip, image.row_place(), image.row_data, image.width);
    const auto paint_row = [&] {
        return each_writer(ctx, page, colour_of(ctx, &image),
                           [&](band_writer* w) { return image_row_to(ctx, page, &image, w); });
    };
    return meets_spots(ctx, page, colour_of(ctx, &image)) ? paint_row_over_spots(ctx, page, image, paint_row)
                                                          : paint_row();
}

// Paints the rows that are kept of an image at an angle.
rip_status paint_slanted_rows(rip_context* ctx, page_state& page) {
    slanted_image& slanted = page.image.slanted;
    // Built from the record of the kept rows, because the caller's row may belong to a later part
    // of the image.
    const mark_flags flags(ctx, page, false, &slanted.record());
    return slanted.paint(*page.image.clip, [&](image_record& run) { return paint_samples(ctx, page, run); });
}

// Collects rows of an image at an angle, since one row alone doesn't cover whole pixels. If there
// is no room, the kept rows are painted first; after the last row the rest is painted at once.
rip_status keep_slanted_row(rip_context* ctx, page_state& page, const image_record& image) {
    slanted_image& slanted = page.image.slanted;
    if (!slanted.has_room_for(image))
        RETURN_IF_FAILED(paint_slanted_rows(ctx, page));
    slanted.keep(image, *page.image.clip);
    return slanted.is_complete() ? paint_slanted_rows(ctx, page) : rip_status::ok;
}

rip_status page_image_data(rip_context* ctx, image_record* image, dev_node* node) {
    page_state& page = state_of(node);
    // Covers images that were skipped or failed at the start: their data is taken and ignored.
    if (!page.image.open)
        return rip_status::ok;
    // Leaves before mark_flags is made, because paint_slanted_rows makes its own. Stencils at an
    // angle are not kept but painted row by row below.
    if (image->kind != image_kind::stencil && image->orientation == image_orientation::general)
        return image->has_row ? keep_slanted_row(ctx, page, *image) : rip_status::ok;
    const mark_flags flags(ctx, page, false, image);
    if (image->kind == image_kind::stencil) {
        const mask_row row{image->row_place(), image->mask_width, image->mask_row_data};
        // The row only adds to the cover. page_image_end fills it, so the stencil is composited as
        // one mark.
        if (compositor* to = compositor_of(ctx, page))
            return cover(ctx, page, *to, false, [&](const band_writer& w, const solid_paint& paint) {
                return paint_mask_row(ctx, w, page.image.clip, row, paint);
            });
        // Spot colours need the exact pixels, so the row becomes a region and is painted like a
        // shape. It goes past fill_shape, so hard edges don't widen it.
        if (meets_spots(ctx, page, ctx->gs->colour)) {
            region* covered = nullptr;
            RETURN_IF_FAILED(mask_row_region(ctx, page.image.clip, row, covered));
            const ps_holder held(ctx, covered);
            return covered->empty() ? rip_status::ok : fill_pixels(ctx, page, covered, false, false);
        }
        return each_writer(ctx, page, ctx->gs->colour,
                           [&](band_writer* w) { return w->ops->imagemask_row(ctx, w, page.image.clip, row); });
    }
    if (!image->has_row)
        return rip_status::ok;
    const region& clip = *page.image.clip;
    const device_box seen_box{static_cast<float>(clip.x0), static_cast<float>(clip.x1), static_cast<float>(clip.y0),
                              static_cast<float>(clip.y1)};
    // Rows outside the clip are dropped before any colour is converted.
    if (!image_row_is_seen(seen_box, image->row_place()))
        return rip_status::ok;
    const auto [first, end] = image_seen_columns(seen_box, image->row_place(), image->width);
    if (first == end)
        return rip_status::ok;
    // The record belongs to the caller. This puts back the pointer, origin and width that are
    // changed below.
    const image_record_guard whole_row(*image);
    // Moves to the first visible sample, counted in bytes: column 10 with three 16-bit components
    // is 60 bytes on. The origin moves by the same columns, so the pixels stay where they were.
    image->row_data += first * image->ncomps * (image->bits == 16 ? 2 : 1);
    image->origin.column += first;
    image->width = end - first;
    return paint_samples(ctx, page, *image);
}

rip_status page_image_end(rip_context* ctx, dev_node* node) {
    page_state& page = state_of(node);
    // An image may end before its last row, and a mask may hide that.
    const bool has_rows = page.image.open && !page.image.slanted.is_empty();
    rip_status status = has_rows ? paint_slanted_rows(ctx, page) : rip_status::ok;
    // Only an open image has something to composite. One that was skipped or failed at the start
    // must not end a mark it never began.
    if (compositor* to = page.image.open ? compositor_of(ctx, page) : nullptr) {
        // Non-null planes mean a sampled image, whose colours lie there. Otherwise a stencil's
        // cover is filled with the one colour.
        if (std::exchange(page.image.planes, nullptr))
            to->fill_image(*page.image.clip);
        else
            to->fill_cover(*page.image.clip, compositor::cover_of::stencil);
        // The mark is ended even if painting failed, and the first failure is the one reported.
        const rip_status ended = to->end_mark(ctx);
        status = failed(status) ? status : ended;
    }
    forget_image(page);
    return status;
}

// ----- life

rip_status page_open(rip_context*, dev_node* node) {
    // The node owns this state through a plain pointer until page_close takes it over.
    auto* page = new page_state;
    node->data = page;
    return rip_status::ok;
}

rip_status page_close(rip_context* ctx, dev_node* node) {
    // Clearing the node's pointer first makes a second close harmless, and the state is freed on
    // each way out.
    const std::unique_ptr<page_state> page(static_cast<page_state*>(std::exchange(node->data, nullptr)));
    if (!page)
        return rip_status::ok;
    // The output's own close runs while the writers still exist, since it is given the page's
    // state. They are freed after it.
    if (page->callbacks.close)
        page->callbacks.close(ctx, page.get());
    page_free_writers(ctx, *page);
    return rip_status::ok;
}

// A page with a plate for opacity: "@pagefront" paints it along with the others.
rip_status page_render(rip_context* ctx, dev_node* node) {
    page_state& page = state_of(node);
    // What is known about spots belongs to one rendering of the planes, so each begins with none.
    page.spot_area = {};
    page.spots.clear();
    // Bands without transparency drop the compositor, and marks go straight to the writers. A list
    // that is composited in a band without compositing leaves it as it is.
    if (!page.band || !dl_is_composited(*page.band->list) || page.writers.empty()) {
        page.composited.reset();
    } else if (page.band->compositing != band_compositing::none) {
        if (!page.composited)
            page.composited = std::make_unique<compositor>(ctx, page);
        page.composited->start(ctx, false, page.band->compositing == band_compositing::colours);
    }
    const page_params* params = ctx->gs->page_device;
    if (!params)
        return rip_status::ok;
    const auto& names = params->separation_names;
    // Only pages that have the opacity plate among their separations need the device pushed below.
    if (std::find(names.begin(), names.end(), alpha_plate) == names.end())
        return rip_status::ok;
    // Looks through the devices in front of this one, so that a second rendering doesn't push the
    // same device again.
    for (const dev_node* front = ctx->gs->device_chain; front && front != node; front = front->next)
        if (front->dev.is("@pagefront"))
            return rip_status::ok;
    return dev_push_before(ctx, pagefront_device, node);
}

// ----- control requests

void release_caches(rip_context* ctx, const page_state& page) {
    for (band_writer* w : page.writers)
        if (w->ops->release)
            w->ops->release(ctx, w);
}

rip_status start_page(rip_context* ctx, page_state& page, int32_t argument) {
    // Writers are built if settings have changed, or if an unrecorded page has none yet. A
    // recorded page may go without, as its bands bring their own setup. Clearing the band first
    // makes them serve the page and not an old band.
    if (page.setup_needed || (!page.recorded && page.writers.empty())) {
        page.band = nullptr;
        RETURN_IF_FAILED(page_build_writers(ctx, page));
        RETURN_IF_FAILED(colour_chain_setup(ctx));
    }
    // Follows the building of the writers, because the clip is cut to the band region.
    RETURN_IF_FAILED(use_clip(ctx, page));
    // An output with its own end_page takes over completely. Otherwise a recorded page discards
    // its record and a direct one opens the device chain.
    if (page.callbacks.end_page)
        return page.callbacks.end_page(ctx, &page, argument);
    return page.recorded ? dl_page_discard(ctx, argument != 0) : dev_open_chain(ctx);
}

rip_status ask_compositor(rip_context* ctx, const page_state& page, const control_request& request) {
    return page.composited && page.composited->active ? page.composited->control(ctx, request) : rip_status::ok;
}

// Answers the requests that concern the page and passes the unknown ones to the next device. The
// request's data is read as the type that belongs to its code.
rip_status page_control(rip_context* ctx, const control_request& request, dev_node* node) {
    page_state& page = state_of(node);
    const output_callbacks& device = page.callbacks;
    page_params* params = ctx->gs->page_device;
    switch (request.code) {
    case control::aliased_begin:
        ++page.hard_edges;
        return rip_status::ok;
    case control::aliased_end:
        --page.hard_edges;
        return rip_status::ok;
    case control::marks_end:
        // Set to zero instead of counted down, so a begin without its end doesn't reach the next
        // page's marks.
        page.hard_edges = 0;
        // The compositor finishes into the planes before the writers release what they keep.
        if (page.composited && page.composited->active)
            RETURN_IF_FAILED(page.composited->finish(ctx));
        release_caches(ctx, page);
        return rip_status::ok;
    case control::page_output:
        if (!device.output_page)
            return rip_status::ok;
        return device.output_page(ctx, &page, *request.as<control::page_output>(),
                                  !(params->pd_flags & PD_COPYPAGE_OUTPUT), params->page_count - 1);
    case control::output_over:
        // The band record is borrowed from whoever set it up, so the pointer must not outlast the
        // output.
        page.band = nullptr;
        page.composited.reset();
        return rip_status::ok;
    case control::page_start:
        return start_page(ctx, page, *request.as<control::page_start>());
    case control::device_keys:
        // The writers are not rebuilt at once; start_page does it when it finds this flag. The
        // planes and plane masks below work the same way.
        page.setup_needed = true;
        return device.params_hook ? device.params_hook(ctx, &page, params, request.as<control::device_keys>())
                                  : rip_status::ok;
    case control::make_page_params: {
        ps_owner<ps_dict*>& dict = *request.as<control::make_page_params>();
        if (device.make_params)
            dict = device.make_params(ctx, &page);
        // Without a make_params the request's own dictionary stands. An empty one, from either
        // side, counts as short memory.
        return dict ? rip_status::ok : rip_status::VMerror;
    }
    case control::band_setup:
        // Kept by pointer, so the record must stay alive until output_over or the next setup.
        page.band = request.as<control::band_setup>();
        return page_build_writers(ctx, page);
    case control::band_move: {
        const auto& [right, up] = *request.as<control::band_move>();
        return page_move_band(ctx, page, right, up);
    }
    case control::band_first_again: {
        const region* at = page.band_region;
        if (!page.band || !at || at->empty())
            return rip_status::ok;
        // Works out the way from the present band to the first one, at the top left of the area.
        // With y1 1000 and a height of 100 the first band starts at 900, so a band already there
        // moves by 0.
        return page_move_band(ctx, page, page.band->area.x0 - at->x0,
                              at->y0 - (page.band->area.y1 - page.band->band_height));
    }
    case control::page_clip:
        *request.as<control::page_clip>() = page.page_clip;
        return rip_status::ok;
    case control::output_state:
        *request.as<control::output_state>() = &page;
        return rip_status::ok;
    case control::set_planes:
        page.planes.assign(request.as<control::set_planes>()->begin(), request.as<control::set_planes>()->end());
        page.setup_needed = true;
        return rip_status::ok;
    case control::plane_masks: // Each byte has the bits by which plate_mask selects a plane.
        page.format_masks.assign(request.as<control::plane_masks>()->begin(),
                                 request.as<control::plane_masks>()->end());
        page.setup_needed = true;
        return rip_status::ok;
    case control::plate_mask:
        // Zero lets marks into all planes again, as each_writer reads it.
        page.plate_mask = static_cast<uint8_t>(*request.as<control::plate_mask>());
        return rip_status::ok;
    case control::colorant_query:
        return page.composited && page.composited->active
                   ? page.composited->open_spaces.answer(ctx, *request.as<control::colorant_query>())
                   : rip_status::ok;
    case control::transparency_params:
    case control::group_begin:
    case control::group_end:
    case control::softmask_transfer:
    case control::softmasked_image:
        // A page painted directly gets a compositor only when a request first brings transparency.
        // For a recorded page page_render decides this from the display list.
        if (!page.composited && !page.recorded && !page.writers.empty() &&
            (tr_makes_transparent(request) || tr_begins_apart(request))) {
            page.composited = std::make_unique<compositor>(ctx, page);
            page.composited->start(ctx, true);
        }
        // Without an active compositor the request is accepted and nothing happens.
        return ask_compositor(ctx, page, request);
    case control::cell_picture_query:
        // The cells may have very many marks, none of which is translucent.
        if (!request.as<control::cell_picture_query>()->only_nested && !page.writers.empty() &&
            !(page.composited && page.composited->active)) {
            if (!page.composited)
                page.composited = std::make_unique<compositor>(ctx, page);
            page.composited->start(ctx, true);
        }
        return ask_compositor(ctx, page, request);
    case control::cells_begin:
    case control::cells_end:
    case control::cell_picture_begin:
    case control::cell_picture_end:
    case control::cell_picture_paint:
    case control::cell_picture_box:
    case control::softmask_over:
        return ask_compositor(ctx, page, request);
    case control::softmask_handled:
        return rip_status::handled;
    case control::raster_page:
        if (request.data)
            *request.as<control::raster_page>() = 1;
        return rip_status::ok;
    default:
        return send_control(ctx, request, node->next);
    }
}

} // namespace

// Makes a path whose edges lie on output pixels, by the same rules as painting with hard edges.
// The graphics state must have a clip, whose box bounds the work. An empty result means failure.
ps_owner<rip_path*> page_hard_shape(rip_context* ctx, rip_path* path, fill_rule rule, bool all_touched) {
    ps_owner<region*> shape;
    if (!all_touched && rule != fill_rule::stroke && path_is_rect(path)) {
        shape = {ctx, hard_rectangle(ctx, path)};
    } else {
        const int32_t side = ctx->gs->page_device->band_granule;
        const device_box& clip = ctx->gs->clip->box;
        // The clip's box grows by one output pixel on each side, so that pixels lying across its
        // edge come out whole.
        const ps_owner limit(ctx,
                             rect_to_region(ctx, clip.x0 - static_cast<float>(side), clip.y0 - static_cast<float>(side),
                                            clip.x1 + static_cast<float>(side), clip.y1 + static_cast<float>(side)));
        ps_owner<region*> converted;
        if (!limit || path_to_region(ctx, path, rule, limit, limit, converted) != rip_status::ok)
            return {};
        // touched_output_pixels counts from the shape's last row and needs a shape that isn't
        // empty, so the empty case is answered here.
        shape = {ctx, converted->empty() ? region_empty(ctx) : touched_output_pixels(ctx, *converted)};
    }
    if (shape && !shape->empty()) // The empty one is everybody's.
        shape->rule = fill_rule::any;
    // The region is handed over to the new path, so it is not released here.
    return path_of_region(ctx, shape.release());
}

rip_status pd_output_install(rip_context* ctx, const output_callbacks& callbacks, void* job,
                             const char* const* filters) {
    // If the base device can't be set, no page_state exists to close later. The output's close is
    // called with a temporary record holding the job, so that the job is still given up.
    if (const rip_status status = dev_set_base(ctx, page_device); failed(status)) {
        page_output nowhere;
        nowhere.job = job;
        callbacks.close(ctx, &nowhere);
        return status;
    }
    // The base device has just been set, so it heads the chain and page_open has made its state.
    // This must come before filters are pushed, as they go in front of it.
    page_state& page = state_of(ctx->gs->device_chain);
    page.callbacks = callbacks;
    page.job = job;
    // The list ends with a null pointer, and the list itself may be null. Names whose class
    // carries dev_null are passed over without an error.
    for (; filters && *filters; ++filters)
        if (const dev_class& filter = dev_find_class(ctx, *filters); !(filter.flags & dev_null))
            RETURN_IF_FAILED(dev_push(ctx, filter));
    return rip_status::ok;
}

// The entry points of the base device. state is 0 because page_open allocates the state itself and
// hangs it on the node.
const dev_class page_device = {
    .name = "@page",
    .flags = dev_takes_regions | dev_has_page | dev_base | dev_culls | dev_skips_rows | dev_wants_interpolation |
             dev_wants_masks | dev_filter,
    .state = 0,
    .set_path = page_set_path,
    .set_region = page_set_region,
    .fill = page_fill,
    .stroke = page_stroke,
    .clip = page_clip,
    .glyphs = page_glyphs,
    .image_begin = page_image_begin,
    .image_end = page_image_end,
    .image_data = page_image_data,
    .open = page_open,
    .close = page_close,
    .render_page = page_render,
    .control = page_control,
};

} // namespace rip
