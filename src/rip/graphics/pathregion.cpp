// The pixels that a path paints: rectangles at once, everything else by scan conversion.
#include "rip/graphics/curve.h"
#include "rip/graphics/dropout.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/path.h"
#include "rip/graphics/scan.h"
#include "rip/graphics/stroke.h"
#include "rip/graphics/subpixel.h"
#include "rip/graphics/upathcache.h"
#include "rip/graphics/walk.h"
#include "rip/kernel/numbers.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <limits>
#include <type_traits>
#include <utility>

namespace rip {
namespace {

constexpr uint32_t centre_rules = path_glyph_outline | path_keeps_area; // Such paths get the pixels of glyphs.
constexpr float next_to_no_width = 0.00005F; // points: half the width of lines that are to be as thin as pixels allow
constexpr float small_glyph = 50;            // rows: below that, thin bars of letters would get lost

int32_t ceil_row(float v) { return float_to_int_sat(std::ceil(v)); }

// Feeds a path's contours, or a stroke's, to the converter.
template<class Converter> class outline_reader final : public outline_sink {
public:
    outline_reader(Converter& target, float curve_flatness, int32_t first, int32_t end)
        : converter(target), flatness(curve_flatness), top(static_cast<float>(first) - 1),
          bottom(static_cast<float>(end) + 1) {}

    // The stroker calls these.
    bool begin(device_point p) override {
        if constexpr (std::is_same_v<Converter, scan_converter>)
            converter.make_room();
        return begin_other_side(p);
    }
    bool begin_other_side(device_point p) override {
        at = p;
        converter.begin(p);
        return true;
    }
    bool line(device_point to) override {
        at = to;
        converter.line_to(to);
        return true;
    }
    bool curve(device_point c1, device_point c2, device_point to) override {
        flatten({at, c1, c2, to});
        at = to;
        return true;
    }
    bool close() override {
        converter.close();
        return true;
    }
    // The path walk calls these.
    bool line(device_point, device_point to) { return line(to); }
    bool curve(device_point, device_point c1, device_point c2, device_point to) { return curve(c1, c2, to); }
    bool close(device_point, device_point) { return close(); }
    static bool end() { return true; }

private:
    // Curves are cut at fixed places, never at the edge of the rows: each band sees the same lines.
    void flatten(const cubic& curve) {
        const auto reaches_rows = [this](const cubic& c) {
            const auto [low, high] = std::minmax({c.p0.y, c.c1.y, c.c2.y, c.p3.y});
            return !(low > bottom || high < top);
        };
        const auto add = [this](device_point, device_point to) {
            converter.line_to(to);
            return true;
        };
        curve_flatten(curve, flatness, add, reaches_rows);
    }

    Converter& converter;
    const float flatness, top, bottom;
    device_point at;
};

// Two coordinates that no pixel edge tells apart.
bool same_place(float a, float b) { return std::floor(a) == std::floor(b) || std::fabs(a - b) <= 0.01F; }
bool same_far_place(float a, float b) { return same_place(-a, -b); }

void set_rule(region* r, fill_rule rule) {
    if (r && !r->empty()) // the empty region is shared
        r->rule = rule;
}

rip_status answer(rip_context* ctx, region* r, fill_rule rule, ps_owner<region*>& result) {
    set_rule(r, rule);
    result = {ctx, r};
    return r ? rip_status::ok : rip_status::VMerror;
}

bool beyond_limits(const device_box& box) {
    return !(box.x0 >= -device_limit && box.x1 <= device_limit && box.y0 >= -device_limit && box.y1 <= device_limit);
}

bool is_thin_solid_stroke(const rip_context* ctx) {
    return ctx->params.use_new_thin_line_rendering && !ctx->gs->dash && stroke_is_thin(ctx);
}

// The box of what can be seen. A pattern's cell has another place than the page's clip, and comes with a region.
device_box seen_box(const rip_context* ctx, const region* clip) {
    if (clip)
        return {static_cast<float>(clip->x0), static_cast<float>(clip->x1), static_cast<float>(clip->y0),
                static_cast<float>(clip->y1)};
    return stroke_options_of(ctx).seen;
}

// How a stroke is outlined for the pixels of the rows [first, end).
stroke_options pixel_stroke_options(const rip_context* ctx, const rip_path* path, int32_t first, int32_t end,
                                    const region* clip) {
    stroke_options options = stroke_options_of(ctx);
    options.seen = seen_box(ctx, clip);
    const float reach = ctx->gs->stroke_margin_y + 2; // the rules for thin shapes may add a row
    options.lowest_wanted = static_cast<float>(first) - reach;
    options.highest_wanted = static_cast<float>(end) + reach;
    options.equal_phase = true;
    options.may_cut = true;
    if (path->flags & path_keeps_area) {
        // Lines that were snapped, or as wide as whole pixels, would be far from their area, and thin ones could
        // vanish. A quarter of a pixel is enough for dropout control to keep them.
        options.adjust = options.equal_phase = false;
        options.half_width = std::max(options.half_width, 0.125F * std::sqrt(std::fabs(ctx->gs->ctm_inv_det)));
    } else if (path->flags & path_glyph_outline) {
        // A hair less than whole pixels, so that all strokes of a letter come out alike.
        options.nudge_y = 0.1F;
        options.has_whole_width = true;
        // The thinnest line becomes a pixel wide, too.
        options.half_width = std::max(options.half_width, next_to_no_width * gs_units_in_point(ctx->gs));
        float x, y;
        if (mtx_dtransform(ctx->gs->ctm, options.half_width, 0, x, y))
            if (const float width = 2 * fast_hypot(x, y); width > 0)
                options.half_width *= width >= 1 ? (std::round(width) - 0.001F) / width : 0.999F / width;
    } else if (options.half_width == 0 || (options.adjust && is_thin_solid_stroke(ctx))) {
        options.half_width = next_to_no_width * gs_units_in_point(ctx->gs);
    }
    return options;
}

// True if both sides of a level line can settle on the same edge between two rows.
bool has_next_to_no_width(const rip_context* ctx, const stroke_options& options) {
    const rip_matrix& m = ctx->gs->ctm;
    return options.half_width * std::hypot(m.b, m.d) * whole_pixel <= settling_distance + 1;
}

} // namespace

bool stroke_is_thin(const rip_context* ctx) {
    const gstate* gs = ctx->gs;
    const float w = gs->half_line_width;
    if (w == 0)
        return true;
    if (!gs->stroke_adjust())
        return false;
    const bool now = ctx->params.use_new_thin_line_rendering;
    const rip_matrix& m = gs->ctm;
    if (mtx_is_conformal(m)) {
        const float inverse = std::fabs(gs->ctm_inv_det);
        return now ? 4 * w * w < 2.25F * inverse : 2 * w * w < inverse;
    }
    const float a = std::fabs(m.a) * w, b = std::fabs(m.b) * w, c = std::fabs(m.c) * w, d = std::fabs(m.d) * w;
    const float widest = std::max({a, b, c, d}), sum = std::max(a + b, c + d);
    return now ? widest < 0.75F && sum < 1.06067034F : widest <= 0.45F && sum <= 0.636402206F;
}

region* rect_to_region(rip_context* ctx, float x0, float y0, float x1, float y1) {
    x0 = std::max(x0, -device_limit);
    y0 = std::max(y0, -device_limit);
    x1 = std::min(x1, device_limit);
    y1 = std::min(y1, device_limit);
    if (!(x0 <= x1 && y0 <= y1))
        return region_empty(ctx);
    const auto place = [](float v) { return settled_on_edge(float_to_fixed12(v)); };
    const int64_t left = place(x0), top = place(y0), right = place(x1), bottom = place(y1);
    const auto cell = [](int64_t v) { return static_cast<int32_t>(v >> 12); };
    return region_new_rect(ctx, cell(left), cell(top), std::max(cell(right + 4095), cell(left) + 1),
                           std::max(cell(bottom + 4095), cell(top) + 1));
}

bool path_is_rect(const rip_path* path) {
    const uint32_t n = path->count;
    const path_slot* s = path->slots;
    const path_op* ops = path->ops;
    if (n < 3 || n > 5 || !std::all_of(ops, ops + 3, [](path_op op) { return op == path_op::line; }))
        return false;
    if (n >= 4 && ops[3] != path_op::line && (n == 5 || ops[3] != path_op::close))
        return false;
    if (n == 5 && ops[4] != path_op::close)
        return false;
    if (n >= 4 && (s[3].x1 != s[0].x0 || s[3].y1 != s[0].y0))
        return false;
    const bool flat = std::fabs(s[0].x1 - s[0].x0) > std::fabs(s[0].y1 - s[0].y0);
    if (path->flags & path_box_valid) { // setbbox may have given a larger box.
        const device_box& box = path->box;
        const auto [low, high] = flat ? std::minmax({s[0].x0, s[0].x1}) : std::minmax({s[0].y0, s[0].y1});
        if (low != (flat ? box.x0 : box.y0) || high != (flat ? box.x1 : box.y1))
            return false;
        const auto [near, far] = flat ? std::minmax({s[0].y0, s[1].y1}) : std::minmax({s[0].x0, s[1].x1});
        if (!same_place(near, flat ? box.y0 : box.x0) || !same_far_place(far, flat ? box.y1 : box.x1))
            return false;
    }
    // Near edges match by floor, far edges by ceiling.
    const auto match = [](float a, float b, float opposite) {
        return a <= opposite ? same_place(a, b) : same_far_place(a, b);
    };
    if (flat)
        return match(s[0].y0, s[0].y1, s[1].y1) && match(s[1].x0, s[1].x1, s[0].x0) &&
               match(s[2].y0, s[2].y1, s[0].y0) && match(s[2].x1, s[0].x0, s[0].x1);
    return match(s[0].x0, s[0].x1, s[1].x1) && match(s[1].y0, s[1].y1, s[0].y0) && match(s[2].x0, s[2].x1, s[0].x0) &&
           match(s[2].y1, s[0].y0, s[0].y1);
}

namespace {

struct row_range {
    int32_t first, end;

    bool operator==(const row_range&) const = default;
};

// Finds the rows that a shape with this box may paint, within those of `clip` and `rows` where these count.
row_range rows_to_convert(const gstate* gs, const device_box& box, float pen, const region* clip, const region* rows) {
    const bool culls = clip && gs->device_flags & dev_culls;
    float top = box.y0 - pen, bottom = box.y1 + pen;
    if (culls) {
        top = std::max(top, static_cast<float>(clip->y0));
        bottom = std::min(bottom, static_cast<float>(clip->y1));
    }
    if (!(top <= bottom))
        return {0, 0};
    const int32_t first = float_to_int_sat(top);
    row_range range{first, std::max(ceil_row(bottom), first == INT32_MAX ? first : first + 1)};
    if (culls)
        range.end = std::min(range.end, clip->y1);
    if (rows)
        range = {std::max(range.first, rows->y0), std::min(range.end, rows->y1)};
    return range;
}

// True if the sides of a quadrangle lie exactly along the axes. Those of path_is_rect may lean within their pixels.
bool is_upright(const rip_path* path) {
    const path_slot* s = path->slots;
    if (path->count != 4)
        return false;
    return (s[0].y0 == s[0].y1 && s[2].y0 == s[2].y1 && s[2].x0 == s[0].x1 && s[2].x1 == s[0].x0) ||
           (s[0].x0 == s[0].x1 && s[2].x0 == s[2].x1 && s[2].y0 == s[0].y1 && s[2].y1 == s[0].y0);
}

// Finds the pixels whose centres lie in a rectangle, such as the box of a form within a letter. The result is false for
// other paths, and for a rectangle so thin that it could pass between the centres.
bool find_centres_in_rect(const rip_path* path, pixel_box& pixels) {
    if (!path_is_rect(path) || !is_upright(path))
        return false;
    const path_slot &first = path->slots[0], &second = path->slots[1];
    const auto [x0, x1] = std::minmax({float_to_fixed12(first.x0), float_to_fixed12(second.x1)});
    const auto [y0, y1] = std::minmax({float_to_fixed12(first.y0), float_to_fixed12(second.y1)});
    const auto centre = [](int64_t v) { return static_cast<int32_t>(first_centre(v)); };
    pixels = {centre(x0), centre(x1), centre(y0), centre(y1)};
    return x1 - x0 >= 2 * whole_pixel && y1 - y0 >= 2 * whole_pixel;
}

// Reads the subpaths that reach these rows, or a row next to them.
template<class Reader> bool walk_rows(const rip_path* path, row_range rows, Reader& reader) {
    constexpr float far = std::numeric_limits<float>::infinity();
    const auto top = static_cast<float>(rows.first) - 1, bottom = static_cast<float>(rows.end) + 1;
    float low = far, high = -far;
    for (uint32_t i = 0, begin = 0; i < path->count; ++i) {
        const path_op op = path->ops[i];
        if (op != path_op::move) { // A break has no point of its own.
            low = std::min({low, path->slots[i].y0, path->slots[i].y1});
            high = std::max({high, path->slots[i].y0, path->slots[i].y1});
        }
        if (op != path_op::move && op != path_op::close && i + 1 < path->count)
            continue;
        if (low <= bottom && high >= top && !path_walk_slots(path, begin, i + 1, open_subpaths::close, reader))
            return false;
        begin = i + 1;
        low = far;
        high = -far;
    }
    return true;
}

constexpr uint32_t long_path = 1 << 20; // slots

// Together, the edges of millions of figures would take several times the memory of their path. So the rows are
// converted in a few parts, one after the other. Returns null when memory is short.
region* scan_long_fill(rip_context* ctx, const rip_path* path, fill_rule rule, row_range range) {
    constexpr uint32_t most_parts = 16; // Each reads the whole path.
    ps_owner all(ctx, region_empty(ctx));
    auto parts = static_cast<int32_t>(std::min(path->count / long_path + 1, most_parts));
    for (int32_t first = range.first; all && parts; --parts) {
        const int32_t end = first + static_cast<int32_t>((int64_t{range.end} - first) / parts);
        scan_converter converter(ctx, pixel_rule::cover, rule, first, end);
        outline_reader reader(converter, ctx->gs->flatness, first, end);
        const ps_owner part(ctx, walk_rows(path, {first, end}, reader) ? converter.finish() : nullptr);
        all = {ctx, part ? region_union(ctx, all, part, region_result::owned) : nullptr};
        first = end;
    }
    return all.release();
}

rip_status scan_path(rip_context* ctx, const rip_path* path, fill_rule rule, row_range range, const region* clip,
                     ps_owner<region*>& result, const pixel_box* cell = nullptr) {
    const auto [first, end] = range;
    if (first >= end)
        return answer(ctx, region_empty(ctx), rule, result);
    const bool stroke = rule == fill_rule::stroke, outline = path->flags & centre_rules;
    if (!stroke && !outline && path->count > long_path)
        return answer(ctx, scan_long_fill(ctx, path, rule, range), rule, result);
    const fill_rule inside = stroke ? fill_rule::nonzero : rule;
    const stroke_options options = stroke ? pixel_stroke_options(ctx, path, first, end, clip) : stroke_options{};
    const auto convert = [&](auto& converter) {
        outline_reader reader(converter, ctx->gs->flatness, range.first, range.end);
        const bool read =
            stroke ? stroke_outline(ctx, path, options, reader) : path_walk(path, open_subpaths::close, reader);
        return read ? answer(ctx, converter.finish(), rule, result) : rip_status::VMerror;
    };
    if (!outline) {
        scan_converter converter(ctx, pixel_rule::cover, inside, first, end);
        converter.is_hairline = stroke && has_next_to_no_width(ctx, options);
        converter.is_stroke = stroke;
        return convert(converter);
    }
    if (pixel_box r; !stroke && !cell && find_centres_in_rect(path, r)) {
        r.y0 = std::max(r.y0, first);
        r.y1 = std::min(r.y1, end);
        return answer(ctx, r.y0 < r.y1 ? region_new_rect(ctx, r.x0, r.y0, r.x1, r.y1) : region_empty(ctx), rule,
                      result);
    }
    constexpr float wide = 16384; // the dropout converter keeps every column that an edge crosses
    const device_box& box = path->box;
    const bool ideographic = path->flags & path_ideographic, badly_hinted = ideographic && ctx->params.cjk_bad_hints;
    const bool keeps_area = path->flags & path_keeps_area;
    dropout_converter converter(ctx, inside, stroke || ideographic || keeps_area, first, end);
    converter.keeps_specks = keeps_area;
    converter.cell = keeps_area ? cell : nullptr;
    converter.joins_edges = !stroke;
    converter.keeps_flat_bars = badly_hinted || path->flags & path_instructed;
    converter.badly_hinted = badly_hinted;
    converter.rows_only = (box.y1 - box.y0 >= small_glyph && !badly_hinted) || box.x1 - box.x0 >= wide;
    const rip_status status = convert(converter);
    if (!converter.is_tangled())
        return status;
    result = {};
    scan_converter plain(ctx, pixel_rule::centre, inside, first, end);
    plain.is_stroke = stroke;
    return convert(plain);
}

// A path whose coordinates don't fit the converter's is cut to the clip first.
rip_status scan_far_path(rip_context* ctx, const rip_path* path, fill_rule rule, device_point pen, const region& clip,
                         const region* rows, ps_owner<region*>& result) {
    const auto limited = [](int32_t v) { return std::clamp(static_cast<float>(v), -device_limit, device_limit); };
    const device_box window{limited(clip.x0) - 2 * pen.x, limited(clip.x1) + 2 * pen.x, limited(clip.y0) - 2 * pen.y,
                            limited(clip.y1) + 2 * pen.y};
    const device_box& box = path->box;
    if (!(box.x0 < window.x1 && box.x1 > window.x0 && box.y0 < window.y1 && box.y1 > window.y0))
        return answer(ctx, region_empty(ctx), rule, result);
    const ps_owner cut = path_clip_to_box(ctx, path, window, rule != fill_rule::stroke);
    if (!cut)
        return rip_status::VMerror;
    return scan_path(ctx, cut, rule, rows_to_convert(ctx->gs, cut->box, pen.y, &clip, rows), &clip, result);
}

bool lies_within(const device_box& box, const device_box& outer) {
    return box.x0 >= outer.x0 && box.x1 <= outer.x1 && box.y0 >= outer.y0 && box.y1 <= outer.y1;
}

// Only whole regions are worth keeping. Long dashed lines lose the dashes that lie outside the clip.
rip_status scan_user_path(rip_context* ctx, rip_path* path, fill_rule rule, row_range range, bool whole,
                          const region* clip, ps_owner<region*>& result) {
    result = {ctx, path_region_cache_lookup(ctx, path, rule)};
    if (result)
        return rip_status::ok;
    RETURN_IF_FAILED(scan_path(ctx, path, rule, range, clip, result));
    const bool dashed = rule == fill_rule::stroke && ctx->gs->dash;
    if (whole && !result->empty() && !(dashed && !lies_within(path->box, seen_box(ctx, clip))))
        path_region_cache_store(ctx, path, result);
    return rip_status::ok;
}

bool has_region_for(const rip_path* path, fill_rule rule) {
    const region* known = path->region;
    if (!known)
        return false;
    const bool filled = rule != fill_rule::stroke && known->rule != fill_rule::stroke;
    return known->rule == rule || known->rule == fill_rule::any || (filled && known->single_rect && path_is_rect(path));
}

} // namespace

rip_status path_to_region(rip_context* ctx, rip_path* path, fill_rule rule, region* clip, const region* rows,
                          ps_owner<region*>& result, const pixel_box* cell) {
    const gstate* gs = ctx->gs;
    path_stroke_outline(ctx, path);
    if (has_region_for(path, rule)) {
        result = ps_share(ctx, path->region);
        return rip_status::ok;
    }
    const device_box& box = path->box;
    const bool stroke = rule == fill_rule::stroke, flat = box.x1 <= box.x0 || box.y1 <= box.y0;
    if (path->empty() || (!stroke && flat && ctx->params.ignore_empty_fills))
        return answer(ctx, region_empty(ctx), rule, result);

    // Its segments are read even where none becomes an edge.
    RETURN_IF_FAILED(rip_spend(ctx, uint64_t{path->count} * platform::work_budget::per_byte));
    const bool outline = path->flags & centre_rules, keeps_area = path->flags & path_keeps_area;
    if (stroke && !keeps_area) {
        if (device_rect r; stroke_line_rect(ctx, path, is_thin_solid_stroke(ctx) || gs->half_line_width == 0, r))
            return answer(ctx, rect_to_region(ctx, r.x0, r.y0, r.x1, r.y1), rule, result);
    } else if (!stroke && !outline && path_is_rect(path)) {
        return answer(ctx, rect_to_region(ctx, box.x0, box.y0, box.x1, box.y1), rule, result);
    }

    device_point pen = stroke ? stroke_pen_extent(ctx) : device_point{};
    if (stroke)
        pen.y = std::max(pen.y, 0.5F); // on the edge between two rows the thinnest lines paint the upper one
    if (beyond_limits(box)) {
        if (clip)
            return scan_far_path(ctx, path, rule, pen, *clip, rows, result);
        return flat ? answer(ctx, region_empty(ctx), rule, result) : rip_status::limitcheck;
    }
    const row_range range =
        keeps_area && cell ? row_range{cell->y0, cell->y1} : rows_to_convert(gs, box, pen.y, clip, rows);
    if (!(path->flags & path_user_cached) || outline)
        return scan_path(ctx, path, rule, range, clip, result, cell);
    return scan_user_path(ctx, path, rule, range, range == rows_to_convert(gs, box, pen.y, nullptr, nullptr), clip,
                          result);
}

rip_status path_to_region_plain(rip_context* ctx, rip_path* path, fill_rule rule, region* clip, const region* rows,
                                ps_owner<region*>& result) {
    if (!(path->flags & path_glyph_outline) ||
        std::find(path->ops, path->ops + path->count, path_op::glyph) != path->ops + path->count)
        return path_to_region(ctx, path, rule, clip, rows, result);
    const ps_owner copy = path_copy(ctx, path, false);
    if (!copy)
        return rip_status::VMerror;
    copy->flags &= static_cast<uint16_t>(~path_glyph_outline);
    return path_to_region(ctx, copy, rule, clip, rows, result);
}

namespace {

// Finds the pixels of these rows whose centres lie inside the path.
rip_status scan_centres(rip_context* ctx, const rip_path* path, row_range rows, ps_owner<region*>& result) {
    ps_owner<rip_path*> cut;
    if (beyond_limits(path->box)) {
        cut = path_clip_to_box(
            ctx, path, {-device_limit, device_limit, static_cast<float>(rows.first), static_cast<float>(rows.end)},
            true);
        if (!cut)
            return rip_status::VMerror;
        path = cut;
    }
    const int32_t first = std::max(float_to_int_sat(path->box.y0), rows.first);
    const int32_t end = std::min(ceil_row(path->box.y1), rows.end);
    if (first >= end)
        return answer(ctx, region_empty(ctx), fill_rule::nonzero, result);
    scan_converter converter(ctx, pixel_rule::centre, fill_rule::nonzero, first, end);
    outline_reader reader(converter, ctx->gs->flatness, first, end);
    return path_walk(path, open_subpaths::close, reader) ? answer(ctx, converter.finish(), fill_rule::nonzero, result)
                                                         : rip_status::VMerror;
}

} // namespace

rip_status path_to_centres(rip_context* ctx, rip_path* path, const region& rows, ps_owner<region*>& result) {
    path_stroke_outline(ctx, path);
    return scan_centres(ctx, path, {rows.y0, rows.y1}, result);
}

rip_status path_make_region(rip_context* ctx, rip_path* path, bool by_centres) {
    if (!(path->flags & path_box_valid))
        path_stroke_outline(ctx, path);
    const device_box& box = path->box;
    ps_owner<region*> made;
    if (path->empty()) {
        made = {ctx, region_empty(ctx)};
    } else if (is_upright(path)) {
        // The page model is drawn in pixels.
        if (by_centres || (ctx->dom && !(ctx->gs->device_flags & dev_keeps_geometry))) {
            const auto edge = [](float v) { return float_to_int_sat(v + 0.4995F); };
            const int32_t x0 = edge(box.x0), y0 = edge(box.y0), x1 = edge(box.x1), y1 = edge(box.y1);
            made = {ctx, x0 < x1 && y0 < y1 ? region_new_rect(ctx, x0, y0, x1, y1) : region_empty(ctx)};
        } else {
            made = {ctx, rect_to_region(ctx, box.x0, box.y0, box.x1, box.y1)};
        }
    } else {
        const render_extent& extent = ctx->graphics->extent;
        constexpr int32_t most_rows = 1 << 22; // no page has more, and each row costs memory
        row_range rows{-most_rows, most_rows};
        if (extent.active && (ctx->gs->device_flags & dev_culls || beyond_limits(box)))
            rows = {extent.y0, extent.y1};
        RETURN_IF_FAILED(scan_centres(ctx, path, rows, made));
    }
    if (!made)
        return rip_status::VMerror;
    set_rule(made, fill_rule::nonzero);
    ps_replace(ctx, path->region, std::move(made));
    return rip_status::ok;
}

// Images that touch have matrices of their own, which place a common corner almost alike. A pixel whose centre lies on
// their common edge would then belong to neither. So corners are rounded to steps of this size. Where that takes a
// common corner to two places, slanted edges still overlap.
static constexpr float corner_step = 1.0F / 256;

static float to_common_place(float coordinate) { return std::round(coordinate / corner_step) * corner_step; }

static void overlap_neighbours(device_point (&corners)[4]) {
    const device_point start = corners[0];
    const float ax = corners[1].x - start.x, ay = corners[1].y - start.y;
    const float bx = corners[3].x - start.x, by = corners[3].y - start.y;
    const float a = std::hypot(ax, ay), b = std::hypot(bx, by);
    if ((ax == 0 || ay == 0) && (bx == 0 || by == 0))
        return;
    for (int i = 0; i < 4; ++i) {
        const float along_a = i == 1 || i == 2 ? corner_step : -corner_step,
                    along_b = i >= 2 ? corner_step : -corner_step;
        corners[i].x += (a > 0 ? along_a * ax / a : 0) + (b > 0 ? along_b * bx / b : 0);
        corners[i].y += (a > 0 ? along_a * ay / a : 0) + (b > 0 ? along_b * by / b : 0);
    }
}

ps_owner<rip_path*> path_make_device_rect(rip_context* ctx, const rip_matrix& m, int32_t x, int32_t y, int32_t w,
                                          int32_t h) {
    ps_owner path = path_new(ctx, 4);
    if (!path)
        return path;
    const auto x0 = static_cast<float>(x), y0 = static_cast<float>(y);
    const float x1 = x0 + static_cast<float>(w), y1 = y0 + static_cast<float>(h);
    const device_point user[4] = {{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}};
    device_point p[4];
    bool good = true;
    for (int i = 0; i < 4; ++i) {
        good &= mtx_transform(m, user[i].x, user[i].y, p[i].x, p[i].y);
        p[i] = {to_common_place(p[i].x), to_common_place(p[i].y)};
    }
    if (good)
        overlap_neighbours(p);
    for (int i = 0; good && i < 4; ++i) {
        path_slot* slot = path_seg_append_to(ctx, path, i < 3 ? path_op::line : path_op::close);
        if (slot)
            *slot = {p[i].x, p[i].y, p[(i + 1) & 3].x, p[(i + 1) & 3].y};
        good = slot;
    }
    path->flags |= path_region_first;
    if (!good || path_make_region(ctx, path) != rip_status::ok)
        return {};
    return path;
}

ps_owner<rip_path*> path_make_device_rect_snap(rip_context* ctx, rip_matrix& m, int32_t x, int32_t y, int32_t w,
                                               int32_t h) {
    ps_owner path = path_make_device_rect(ctx, m, x, y, w, h);
    if (!path)
        return path;
    const path_slot* s = path->slots;
    for (int i = 0; i < 2; ++i)
        if (std::fabs(s[i].x1 - s[i].x0) > 1 && std::fabs(s[i].y1 - s[i].y0) > 1)
            return path;
    // Nearly upright: straighten the matrix, so that later rectangles through it are rectangles.
    if (m.a != 0 && m.b != 0) {
        if (std::fabs(m.a) < std::fabs(m.b))
            m.a = m.d = 0;
        else
            m.b = m.c = 0;
    }
    return path;
}

} // namespace rip
