// Scan conversion in its plain form: a pixel belongs to the shape when its centre does. The band writers' faster ways
// are tested against it; until they are there it also does their work.
#include "rip/graphics/gstate.h"
#include "rip/graphics/path.h"
#include "rip/graphics/stroke.h"
#include "rip/graphics/walk.h"
#include "rip/kernel/memory.h"
#include "rip/raster/curve.h"
#include "rip/raster/region.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace rip {
namespace {

// Turns paths into regions, that is, rows of pixel runs. path_to_region reuses the region a path
// already has, takes a short way for rectangles, and otherwise has the path walk or the stroker
// fill an edge_list, from which spans builds the runs row by row. Curves are flattened as they
// arrive, so spans meets straight edges only. The functions outside the unnamed namespace are
// weak: an ordinary definition elsewhere in the program replaces them at link time.
struct edge {
    double x0, y0, x1, y1;
};

// Collects edges from two sources. The path walk passes both ends of each segment, while the
// stroker passes only the next point, so `at` and `start` remember the current point and the start
// of the outline for it.
struct edge_list final : outline_sink {
    float flatness;
    std::vector<edge> edges;
    device_point start, at;

    explicit edge_list(float f) : flatness(f) {}
    bool add(device_point a, device_point b) {
        // A horizontal edge cannot cross the centre line of a row, and the neighbouring edges
        // carry its ends.
        if (a.y != b.y)
            edges.push_back({a.x, a.y, b.x, b.y});
        return true;
    }
    // From the path walk
    bool begin(device_point p) override {
        start = at = p;
        return true;
    }
    bool line(device_point a, device_point b) { return add(a, b); }
    bool curve(device_point a, device_point c1, device_point c2, device_point b) {
        return curve_flatten(cubic{a, c1, c2, b}, flatness,
                             [this](device_point p, device_point q) { return add(p, q); });
    }
    bool close(device_point a, device_point b) { return add(a, b); }
    static bool end() { return true; }
    // From the stroker
    bool line(device_point to) override {
        const device_point from = at;
        at = to;
        return add(from, to);
    }
    bool curve(device_point c1, device_point c2, device_point to) override {
        const device_point from = at;
        at = to;
        return curve(from, c1, c2, to);
    }
    bool close() override { return add(at, start); }
};

// Clamps first, because converting a double that int32_t cannot hold is undefined. The bound
// leaves room for the + 1 that callers add.
int32_t whole(double v) { return static_cast<int32_t>(std::clamp(v, -2e9, 2e9)); }

// Intersects the edges with the centre line of each row and keeps the stretches that are inside by
// the rule. Of `limit` only the rows are used to narrow the scan. Returns null when memory runs
// out.
region* spans(rip_context* ctx, const std::vector<edge>& edges, fill_rule rule, const region* limit) {
    if (edges.empty())
        return region_empty(ctx);
    double top = edges[0].y0, bottom = top;
    for (const edge& e : edges) {
        top = std::min({top, e.y0, e.y1});
        bottom = std::max({bottom, e.y0, e.y1});
    }
    int32_t y0 = whole(std::floor(top)), y1 = whole(std::ceil(bottom)) + 1;
    if (limit) {
        y0 = std::max(y0, limit->y0);
        y1 = std::min(y1, limit->y1);
    }
    if (y0 >= y1)
        return region_empty(ctx);
    // One row more than is scanned, for the closing entry that marks where the last row's runs
    // end.
    region_scratch* scratch = region_scratch_begin(ctx, static_cast<uint32_t>(y1 - y0) + 1, 16, limit);
    if (!scratch)
        return nullptr;
    std::vector<std::pair<double, int>> crossings;
    uint32_t used = 0, row = 0;
    for (int32_t y = y0; y < y1; ++y) {
        const double centre = y + 0.5;
        crossings.clear();
        for (const edge& e : edges)
            if ((e.y0 <= centre) != (e.y1 <= centre))
                crossings.emplace_back(e.x0 + (centre - e.y0) * (e.x1 - e.x0) / (e.y1 - e.y0), e.y0 < e.y1 ? 1 : -1);
        std::sort(crossings.begin(), crossings.end());
        // Each gap between neighbouring crossings adds at most one run of two values, so this is
        // enough for the row.
        if (!region_scratch_grow_xs(ctx, scratch, used + static_cast<uint32_t>(crossings.size()) * 2))
            return nullptr;
        scratch->rows[row++] = {y, used};
        const uint32_t first = used;
        int winding = 0;
        for (size_t i = 0; i + 1 < crossings.size(); ++i) {
            winding += crossings[i].second;
            // Each crossing changes the winding by one, so its parity is that of the number of
            // crossings. Other rules than evenodd, stroke included, count as nonzero, which keeps
            // overlapping parts of a stroke outline filled.
            if (rule == fill_rule::evenodd ? winding % 2 == 0 : winding == 0)
                continue;
            // The run takes pixels whose centres lie from the left crossing up to, but not
            // including, the right one. From 1.2 to 3.7 gives 1 to 4, that is, pixels 1, 2 and 3.
            // Shapes that share an edge therefore share no pixel.
            const int32_t from = whole(std::ceil(crossings[i].first - 0.5));
            const int32_t to = whole(std::ceil(crossings[i + 1].first - 0.5));
            if (from >= to)
                continue;
            // Runs that touch or overlap are joined, so 1 to 4 and 4 to 6 become 1 to 6. Comparing
            // with `first` keeps a run from joining one of the row before.
            if (used > first && scratch->xs[used - 1] >= from) {
                scratch->xs[used - 1] = std::max(scratch->xs[used - 1], to);
            } else {
                scratch->xs[used++] = from;
                scratch->xs[used++] = to;
            }
        }
    }
    scratch->rows[row] = {y1, used};
    region* r = region_finish_scratch(ctx, scratch, static_cast<int32_t>(row), region_result::owned);
    // path_to_region compares this rule later to decide whether the region can be reused.
    if (r && !r->empty())
        r->rule = rule;
    return r;
}

// Lets slightly skewed sides pass as straight: 3.2 and 3.9 lie in the same pixel, and 2.995 and
// 3.003 are close enough although they do not.
bool same_place(float a, float b) { return std::floor(a) == std::floor(b) || std::fabs(a - b) <= 0.01F; }

} // namespace

// Accepts four sides, the last drawn by a line or by the close, or four lines and a close. The
// sides must alternate between nearly horizontal and nearly vertical, starting with either, and
// the fourth must end exactly where the first began.
[[gnu::weak]] bool path_is_rect(const rip_path* path) {
    const uint32_t n = path->count;
    if (n != 4 && !(n == 5 && path->ops[3] == path_op::line && path->ops[4] == path_op::close))
        return false;
    const path_slot* s = path->slots;
    for (int i = 0; i < 3; ++i)
        if (path->ops[i] != path_op::line)
            return false;
    if (path->ops[3] != path_op::line && path->ops[3] != path_op::close)
        return false;
    const bool flat = std::fabs(s[0].x1 - s[0].x0) > std::fabs(s[0].y1 - s[0].y0);
    const bool fits = flat ? same_place(s[0].y0, s[0].y1) && same_place(s[1].x0, s[1].x1) &&
                                 same_place(s[2].y0, s[2].y1) && same_place(s[2].x1, s[0].x0)
                           : same_place(s[0].x0, s[0].x1) && same_place(s[1].y0, s[1].y1) &&
                                 same_place(s[2].x0, s[2].x1) && same_place(s[2].y1, s[0].y0);
    return fits && s[3].x1 == s[0].x0 && s[3].y1 == s[0].y0;
}

[[gnu::weak]] region* rect_to_region(rip_context* ctx, float x0, float y0, float x1, float y1) {
    const auto edge_in = [](float v) { return std::clamp(v, -device_limit, device_limit); };
    if (!(x0 <= x1 && y0 <= y1))
        return region_empty(ctx);
    const int32_t left = whole(std::floor(edge_in(x0))), top = whole(std::floor(edge_in(y0)));
    return region_new_rect(ctx, left, top, std::max(left + 1, whole(std::ceil(edge_in(x1)))),
                           std::max(top + 1, whole(std::ceil(edge_in(y1)))));
}

// On success the caller owns a reference to `result`; on failure it is not set. `rows` limits only
// the scan in spans, so a reused region or a rectangle may reach beyond it.
[[gnu::weak]] rip_status path_to_region(rip_context* ctx, rip_path* path, fill_rule rule, region*, const region* rows,
                                        region*& result) {
    region* known = path->region;
    // For a single rectangle the winding and even-odd rules agree, so its region serves though it
    // was made under another rule.
    if (known && (known->rule == rule || known->rule == fill_rule::any || (known->single_rect && path_is_rect(path)))) {
        ps_ref(known);
        result = known;
        return rip_status::ok;
    }
    path_stroke_outline(ctx, path);
    region* made = nullptr;
    if (rule != fill_rule::stroke && path_is_rect(path)) {
        // The box serves whichever corner the path starts at and whichever way it runs.
        made = rect_to_region(ctx, path->box.x0, path->box.y0, path->box.x1, path->box.y1);
    } else {
        edge_list list(ctx->gs->flatness);
        if (rule == fill_rule::stroke)
            stroke_outline(ctx, path, stroke_options_of(ctx), list);
        else
            path_walk(path, open_subpaths::close, list);
        made = spans(ctx, list.edges, rule, rows);
    }
    if (!made)
        return rip_status::VMerror;
    result = made;
    return rip_status::ok;
}

[[gnu::weak]] rip_status path_to_region_plain(rip_context* ctx, rip_path* path, fill_rule rule, region* clip,
                                              const region* rows, region*& result) {
    return path_to_region(ctx, path, rule, clip, rows, result);
}

[[gnu::weak]] rip_path* path_make_device_rect(rip_context* ctx, const rip_matrix& m, int32_t x, int32_t y, int32_t w,
                                              int32_t h) {
    // Floats hold whole numbers exactly only up to 2^24, so larger coordinates may be rounded.
    const auto x0 = static_cast<float>(x), y0 = static_cast<float>(y);
    rip_path* path = nullptr;
    if (failed(path_make_rect(ctx, m, x0, y0, x0 + static_cast<float>(w), y0 + static_cast<float>(h), path)))
        return nullptr;
    return path;
}

[[gnu::weak]] bool stroke_is_thin(const rip_context*) { return false; }

[[gnu::weak]] rip_status path_make_region(rip_context* ctx, rip_path* path) {
    region* made = nullptr;
    const rip_status status = path_to_region(ctx, path, fill_rule::nonzero, nullptr, nullptr, made);
    if (status == rip_status::ok) {
        // The old region is released only after success, so a failure leaves the path as it was.
        // If path_to_region returned that same region, it added a reference, and this drops the
        // surplus one.
        ps_unref(ctx, path->region);
        path->region = made;
    }
    return status;
}

} // namespace rip
