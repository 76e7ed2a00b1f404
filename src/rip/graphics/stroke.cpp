// Strokes as outlines.
//
// Each subpath (or dash) is gathered as a list of straight pieces. Its outline has two sides, which run along the
// pieces and around the joins between them. A closed subpath gives two contours, an open one a single contour with
// caps.
#include "rip/graphics/stroke.h"

#include "rip/graphics/gstate.h"
#include "rip/graphics/walk.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/shortage.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>
#include <vector>

namespace rip {
namespace {

using vec = device_point;

vec operator+(vec a, vec b) { return {a.x + b.x, a.y + b.y}; }
vec operator-(vec a, vec b) { return {a.x - b.x, a.y - b.y}; }
vec operator-(vec a) { return {-a.x, -a.y}; }
vec operator*(vec a, float s) { return {a.x * s, a.y * s}; }
float dot(vec a, vec b) { return a.x * b.x + a.y * b.y; }
float cross(vec a, vec b) { return a.x * b.y - a.y * b.x; }
float length(vec a) { return fast_hypot(a.x, a.y); }

// Half the width, in points, of lines of width 0. Nobody sees it, but the sides of their outlines don't fall together.
constexpr float thinnest = 0.004F;

// The pen's two axes for a direction, in device space: along it, and across it to the right side.
struct pen {
    vec along, perp;
};

// A straight line, or a part of a flattened curve.
struct piece {
    vec from, to;
    vec raw_from, raw_to; // before they snapped to half pixels
    bool continues;       // a curve: joined to the piece before it without a corner
    // The direction in which the whole segment sets out and arrives: of curves, their tangents.
    vec start, end;
    vec raw_start, raw_end; // the same before its ends snapped
    // set by find_pens
    vec unit{}; // direction in user space, of length 1
    rip::pen pen{};
};

piece straight_piece(vec from, vec to, vec raw_from, vec raw_to, bool continues) {
    const vec along = to - from, raw_along = raw_to - raw_from;
    return {from, to, raw_from, raw_to, continues, along, along, raw_along, raw_along};
}

// One side of the outline: points in order, some reached by curves. A plotted line can have a million points, most of
// them corners, so only curves have room for their control points.
struct side {
    static constexpr uint32_t straight = UINT32_MAX;
    struct step {
        vec to;
        uint32_t curve; // its place in `curves`, or `straight`
    };
    struct control_points {
        vec c1, c2;
    };
    vec first;
    std::vector<step> steps;
    std::vector<control_points> curves;

    vec last() const { return steps.empty() ? first : steps.back().to; }
    void line(vec to) {
        if (!(to == last()))
            steps.push_back({to, straight});
    }
    void curve(vec c1, vec c2, vec to) {
        steps.push_back({to, static_cast<uint32_t>(curves.size())});
        curves.push_back({c1, c2});
    }
    void clear() {
        steps.clear();
        curves.clear();
    }
};

class stroker {
public:
    stroker(rip_context* context, const stroke_options& o, outline_sink& out)
        : ctx(context), gs(*context->gs), options(o), sink(out),
          half(o.half_width > 0 ? o.half_width : thinnest * gs_units_in_point(context->gs)) {
        set_up_matrix();
        set_up_dashes();
        may_snap = options.adjust;
        if (dash && dash->count == 2 && dash->lengths[1] * 0.1F > dash->lengths[0])
            may_snap = false; // short dots far apart: their places matter more than their widths
    }

    bool run(const rip_path* path);

    // ----- from the walk
    bool begin(vec p) {
        clear();
        point = snapped(p);
        restart_dash();
        return true;
    }
    bool line(vec a, vec b) { return segment(straight_piece(snapped(a), snapped(b), a, b, false)); }
    bool curve(vec a, vec c1, vec c2, vec b);
    bool close(vec a, vec start) {
        if (returns_to_start(a, start))
            a = start;
        if (dash)
            return line(a, start) && close_dashes() && finish_dashes(); // a line without length may still be a dot
        return (a == start || line(a, start)) && finish(true);
    }
    bool end() { return dash ? finish_dashes() : finish(false); }

private:
    void set_up_matrix();
    void set_up_dashes();
    void clear() {
        pieces.clear();
        opening.clear();
        unwanted = 0;
        snapped_away.clear();
        first_dash.clear();
    }

    vec snapped(vec p) const {
        const auto snap = [](float v) {
            return v >= -1000000 && v <= 1000000
                       ? static_cast<float>(std::floor(2.0 * (v + stroke_snap_tolerance)) / 2 + 0.25)
                       : v;
        };
        if (snaps)
            p = {snap(p.x), snap(p.y)};
        p.y += options.nudge_y;
        return p;
    }

    vec to_user(vec d) const { return {d.x * inverse.a + d.y * inverse.c, d.x * inverse.b + d.y * inverse.d}; }
    vec to_device(vec d) const { return {d.x * ctm.a + d.y * ctm.c, d.x * ctm.b + d.y * ctm.d}; }

    // Snapped lines lose half a pixel of width, the half that snapping may add.
    vec shortened(vec v) const {
        if (!snaps || options.has_whole_width)
            return v;
        const float n = length(v);
        return n > 0.5F ? v * ((n - 0.5F) / n) : vec{0, 0};
    }
    pen pen_along(vec unit) const {
        const vec u = unit * half;
        return {shortened(to_device(u)), shortened(to_device({-u.y, u.x}))};
    }
    pen pen_for(vec direction) const {
        const vec u = to_user(direction);
        const float n = length(u);
        return pen_along(n != 0 ? u * (1 / n) : u);
    }

    bool keeps_directions(const rip_path& path, uint32_t first, uint32_t end) const;
    bool returns_to_start(vec a, vec start);
    bool segment(const piece& p);
    bool add(const piece& p);
    bool has_room_for_corners(const piece& before, const piece& p, const piece& after) const;
    size_t last_place_to_cut(size_t looked_at) const;
    bool cut(size_t kept);
    bool is_wanted(float low, float high) const {
        return !(high < options.lowest_wanted || low > options.highest_wanted);
    }
    bool pieces_are_wanted() const;
    void find_pens();
    bool finish(bool closed);
    bool finish_cut(bool closed);
    enum class line_end { cap, cut };
    bool begin_sides();
    bool outline_open(line_end at_start, line_end at_end);
    bool outline_closed();
    bool dot_at(vec centre);
    void cap(side& s, vec end, const pen& outward);
    void arc(side& s, vec from_along, vec middle, vec middle_along, vec to, vec to_along, float handle);

    struct corner {
        float cos_interior; // of the angle between the pieces: -1 straight on, 1 back
        bool left_is_outer;
        bool straight, reverses;
    };
    corner corner_between(const piece& a, const piece& b) const;
    static bool leads_on(vec end, vec start);
    bool fits_miter_limit(vec before, vec after) const;
    bool miter_allowed(const piece& a, const piece& b) const;
    pen pen_in_corner(const corner& c, const piece& a, const piece& b) const;
    vec crossing(const piece& a, const piece& b, vec end, vec next, float reach) const;
    struct tangent_corner {
        bool on_left;
        std::vector<vec> points; // There are none where the straight pieces make the corner well enough.
    };
    // A curve may arrive or set out in quite another direction than the straight piece at its end.
    tangent_corner corner_of_tangents(const piece& a, const piece& b, bool has_miter) const;
    void join(side& left, side& right, const piece& a, const piece& b, vec& next_left, vec& next_right);
    void edge(side& left, side& right, vec left_end, vec right_end);
    bool contour_forward(const side& s);
    bool contour_backward(const side& s);

    // ----- dashes
    void restart_dash();
    bool dashed(const piece& p);
    bool draw_dash(const piece& p, vec from, vec to);
    std::optional<std::pair<double, double>> part_with_dashes(const piece& p, double whole);
    std::pair<double, double> visible_part(const piece& p, double whole) const;
    bool end_dash();
    bool close_dashes();
    bool finish_dashes();

    rip_context* const ctx;
    const gstate& gs;
    const stroke_options& options;
    outline_sink& sink;
    const float half;
    bool may_snap; // Whether a subpath does, run() decides.
    bool snaps = false;
    rip_matrix ctm, inverse;

    std::vector<piece> pieces; // of the current subpath or dash
    // These lost their length when they snapped. A subpath that has no others is drawn with them, where they were.
    std::vector<piece> snapped_away;
    // The first pieces of a subpath that was cut. They are drawn at its end, because a closed one leads back to them.
    std::vector<piece> opening;
    size_t unwanted = 0; // This many of the last pieces lie outside the rows that are wanted.
    vec point;           // where it began: a dot is drawn there when it has no pieces
    side left, right;

    const dash_record* dash = nullptr;
    double dash_period = 0;  // after which the pattern repeats
    double periods_told = 0; // of all lines so far, seen or not
    int32_t dash_index = 0;
    float dash_used = 0; // of the current element
    bool dash_on = false;
    bool dash_fresh = true; // nothing of this subpath was drawn yet
    bool dot_due = false;   // A line without length is the subpath's first dash, unless another one follows.
    // The subpath's first dash is held back, because the last one may run into it. Empty while it is still being drawn.
    std::vector<piece> first_dash;
};

// A singular matrix would give strokes no width: take the nearest one that does.
void stroker::set_up_matrix() {
    ctm = gs.ctm;
    if (gs.ctm_inv_det == 0) {
        const double trace = double(ctm.a) + ctm.d;
        const auto null_direction = [](double a, double b, double c, double d) -> std::pair<double, double> {
            if (a != 0)
                return {-c / a, 1};
            if (b != 0)
                return {-d / b, 1};
            return {1, 0};
        };
        const auto u = null_direction(ctm.a, ctm.b, ctm.c, ctm.d);
        const auto v = null_direction(ctm.a - trace, ctm.b, ctm.c, ctm.d - trace);
        if (trace != 0 && u.first * v.second - u.second * v.first != 0) {
            const auto scale = static_cast<float>(1 - 0.001 / trace);
            ctm.a = ctm.a * scale + 0.001F;
            ctm.b *= scale;
            ctm.c *= scale;
            ctm.d = ctm.d * scale + 0.001F;
        } else {
            ctm.a = ctm.d = 0.001F;
            ctm.b = ctm.c = 0;
        }
    }
    mtx_invert(inverse, ctm);
}

// ----- gathering pieces

// Long paths are stroked once for each strip of the page, and most of their subpaths lie in other ones.
bool stroker::run(const rip_path* path) {
    uint32_t first = 0;
    float low = INFINITY, high = -INFINITY;
    for (uint32_t i = 0; i < path->count; ++i) {
        const path_op op = path->ops[i];
        const bool goes_on = op == path_op::line || op == path_op::curve;
        if (goes_on || op == path_op::close) {
            low = std::min({low, path->slots[i].y0, path->slots[i].y1});
            high = std::max({high, path->slots[i].y0, path->slots[i].y1});
        }
        if (goes_on && i + 1 < path->count)
            continue;
        if (is_wanted(low, high)) {
            snaps = may_snap; // keeps_directions looks at where points would snap to.
            if (may_snap && !keeps_directions(*path, first, i + 1))
                snaps = false;
            if (!path_walk_slots(path, first, i + 1, open_subpaths::stay_open, *this))
                return false;
        }
        first = i + 1;
        low = INFINITY;
        high = -INFINITY;
    }
    return true;
}

// A line's ends move by up to a quarter of a pixel when they snap. That turns a short line, and with it a wide pen, so
// far that it shows: at its caps, and as spikes along curves that are made of such lines.
bool stroker::keeps_directions(const rip_path& path, uint32_t first, uint32_t end) const {
    constexpr float shows = 2; // pixels; the sides of thinner lines hardly move
    const float reach = half * std::max(length({ctm.a, ctm.b}), length({ctm.c, ctm.d}));
    if (reach <= shows)
        return true;
    const auto keeps = [reach](vec from, vec to) { return from == to || reach <= shows * length(to - from); };
    for (uint32_t i = first; i < end; ++i) {
        const path_slot& slot = path.slots[i];
        const vec a{slot.x0, slot.y0}, b{slot.x1, slot.y1};
        if (path.ops[i] == path_op::curve) {
            const path_slot& second = path.slots[++i];
            if (!keeps(a, b) || !keeps({second.x0, second.y0}, {second.x1, second.y1}))
                return false;
        } else if ((path.ops[i] == path_op::line || path.ops[i] == path_op::close) && !keeps(a, b) &&
                   !(snapped(a) == snapped(b))) { // Those that lose their length aren't drawn.
            return false;
        }
    }
    return true;
}

bool stroker::curve(vec a, vec c1, vec c2, vec b) {
    const auto first_direction = [](vec from, std::initializer_list<vec> points) {
        for (vec p : points)
            if (!(p == from))
                return p - from;
        return vec{0, 0};
    };
    const vec raw_a = a, raw_b = b;
    const vec raw_start = first_direction(a, {c1, c2, b}), raw_end = -first_direction(b, {c2, c1, a});
    if (snaps) {
        // Control points that lie level with their end stay so.
        const vec sa = snapped(a), sb = snapped(b);
        const auto follow = [](vec& c, vec from, vec to) {
            if (std::fabs(c.x - from.x) < 0.1F)
                c.x = to.x;
            if (std::fabs(c.y - from.y) < 0.1F)
                c.y = to.y;
            else
                return false;
            return true;
        };
        if (!follow(c1, a, sa))
            c1.y += options.nudge_y;
        if (!follow(c2, b, sb))
            c2.y += options.nudge_y;
        a = sa;
        b = sb;
    } else {
        a.y += options.nudge_y;
        b.y += options.nudge_y;
        c1.y += options.nudge_y;
        c2.y += options.nudge_y;
    }
    const vec start = first_direction(a, {c1, c2, b}), end = -first_direction(b, {c2, c1, a});
    bool continues = false;
    const auto add_piece = [&](vec from, vec to) {
        const bool last = to == b;
        const piece p{from,
                      to,
                      continues ? from : raw_a,
                      last ? raw_b : to,
                      continues,
                      continues ? to - from : start,
                      last ? end : to - from,
                      continues ? to - from : raw_start,
                      last ? raw_end : to - from};
        continues = true;
        return segment(p);
    };
    return curve_flatten(cubic{a, c1, c2, b}, options.flatness, add_piece);
}

// A star whose sides a program has worked out comes back to its start but for rounding. The line that closes it would
// then lead anywhere, and make a spike of the corner: instead, the last piece goes on to the start.
bool stroker::returns_to_start(vec a, vec start) {
    constexpr float rounding = 1.0F / 128; // pixels
    constexpr size_t fewest_pieces = 3;    // A shorter way there and back is as thin as the rounding itself.
    const vec there = snapped(start);
    if (!(length(start - a) < rounding) || pieces.size() < (dash ? 1 : fewest_pieces) || pieces.back().from == there)
        return false;
    pieces.back().to = there;
    return true;
}

bool stroker::segment(const piece& p) { return dash ? dashed(p) : add(p); }

bool stroker::add(const piece& p) {
    constexpr uint64_t per_piece = 40; // Large arcs have millions, of which the page may show a few.
    if (failed(rip_spend(ctx, per_piece)))
        return false;
    if (p.from == p.to) {
        if (pieces.empty() && !(p.raw_from == p.raw_to)) {
            const vec nudge{0, options.nudge_y};
            snapped_away.push_back(straight_piece(p.raw_from + nudge, p.raw_to + nudge, p.raw_from, p.raw_to, false));
        }
        return true;
    }
    pieces.push_back(p);
    // They lie outside the instance's memory, but what a source may take of that holds for them, too.
    constexpr size_t counted_at_a_time = size_t{1} << 16;
    if (pieces.size() % counted_at_a_time == 0 && !mem_may_take(ctx, 2 * pieces.size() * sizeof(piece)))
        return false;
    if (!options.may_cut || dash)
        return true;
    // Maps have long lines of which a strip of the page sees little, and plotted lines can have millions of points.
    constexpr size_t most_pieces = 20'000, few_unwanted = 16;
    unwanted = is_wanted(std::min(p.from.y, p.to.y), std::max(p.from.y, p.to.y)) ? 0 : unwanted + 1;
    if (pieces.size() >= most_pieces) {
        const size_t place = last_place_to_cut(most_pieces / 20);
        return cut(place ? place : pieces.size() - 4);
    }
    if (unwanted == 0 || unwanted % few_unwanted != 0)
        return true;
    const size_t place = last_place_to_cut(few_unwanted);
    return place == 0 || cut(place);
}

// True if the inner edges of this piece cross those of both its neighbours. In bends that are tighter than the pen they
// can't all cross, and which of them do depends on the pieces before.
bool stroker::has_room_for_corners(const piece& before, const piece& p, const piece& after) const {
    const vec along = to_user(p.to - p.from);
    const float n = length(along);
    // Returns how much of the edge a corner takes, in halves of the pen's width.
    const auto taken_by = [&](const piece& neighbour) {
        const vec u = to_user(neighbour.to - neighbour.from);
        const float m = length(u) * n, cosine = rip::dot(u, along);
        return cosine > -m ? std::sqrt(std::max(m - cosine, 0.0F) / (m + cosine)) : INFINITY;
    };
    constexpr float margin = 2; // A line that is cut begins in the middle of its piece.
    return n > margin * half * (taken_by(before) + taken_by(after));
}

// Finds the last one of so many pieces behind which the outline is the same whatever lies before. Returns 0 if there is
// none.
size_t stroker::last_place_to_cut(size_t looked_at) const {
    const size_t count = pieces.size();
    for (size_t i = count - 2; i > 0 && i + looked_at >= count; --i)
        if (has_room_for_corners(pieces[i - 1], pieces[i], pieces[i + 1]))
            return i;
    return 0;
}

// Draws the pieces so far, and goes on with those from `kept` on.
bool stroker::cut(size_t kept) {
    unwanted = 0;
    if (opening.empty()) {
        opening.assign(pieces.begin(), pieces.end());
    } else if (!outline_open(line_end::cut, line_end::cut)) {
        return false;
    }
    pieces.erase(pieces.begin(), pieces.begin() + static_cast<std::ptrdiff_t>(kept));
    return true;
}

// A subpath that is wanted may have many dashes that are not.
bool stroker::pieces_are_wanted() const {
    float low = pieces.front().from.y, high = low;
    for (const piece& p : pieces) {
        low = std::min({low, p.from.y, p.to.y});
        high = std::max({high, p.from.y, p.to.y});
    }
    return is_wanted(low, high);
}

void stroker::find_pens() {
    for (piece& p : pieces) {
        const vec u = to_user(p.to - p.from);
        const float n = length(u);
        p.unit = n != 0 ? u * (1 / n) : u;
        p.pen = pen_along(p.unit);
    }
}

// ----- corners

stroker::corner stroker::corner_between(const piece& a, const piece& b) const {
    corner c;
    const float sine = cross(a.unit, b.unit);
    c.cos_interior = std::clamp(-rip::dot(a.unit, b.unit), -1.0F, 1.0F);
    c.left_is_outer = sine > 0;
    c.straight = std::fabs(sine) < 0.00002F && c.cos_interior < 0;
    c.reverses = std::fabs(sine) < 0.00002F && c.cos_interior > 0;
    return c;
}

namespace {

// 1 / sin(half the interior angle): the length of a miter for a pen of width 1.
float miter_length(float cos_interior) {
    return cos_interior >= 1 ? std::numeric_limits<float>::infinity()
                             : static_cast<float>(std::sqrt(2.0 / (1.0 - cos_interior)));
}

} // namespace

// True if one curve goes over into the next without a corner. In tight bends their straight pieces meet in one.
bool stroker::leads_on(vec end, vec start) {
    constexpr float nearly = 0.01F; // radians
    return rip::dot(end, start) > 0 && std::fabs(cross(end, start)) < nearly * rip::dot(end, start);
}

bool stroker::fits_miter_limit(vec before, vec after) const {
    const vec u = to_user(before), v = to_user(after);
    const float n = length(u) * length(v);
    return n == 0 || miter_length(std::clamp(-rip::dot(u, v) / n, -1.0F, 1.0F)) <= gs.miter_limit;
}

// The angle is that of the path as it was given: neither snapping nor the flattening of a curve may turn a corner into
// a spike, or cut one off.
bool stroker::miter_allowed(const piece& a, const piece& b) const {
    return gs.miter_limit != 1 && fits_miter_limit(a.end, b.start) &&
           (!snaps || fits_miter_limit(a.raw_end, b.raw_start));
}

stroker::tangent_corner stroker::corner_of_tangents(const piece& a, const piece& b, bool has_miter) const {
    constexpr float close = 0.02F; // radians
    const vec straight_a = a.to - a.from, straight_b = b.to - b.from;
    const auto differs = [](vec tangent, vec straight) {
        const float along = rip::dot(tangent, straight);
        return !(along > 0 && std::fabs(cross(tangent, straight)) < close * along);
    };
    const bool is_cut_off =
        has_miter && !(a.end == straight_a && b.start == straight_b) && !fits_miter_limit(straight_a, straight_b);
    const bool is_wide = length(a.pen.perp) > 1;
    if (!is_cut_off && !(is_wide && (differs(a.end, straight_a) || differs(b.start, straight_b))))
        return {};
    vec u = to_user(a.end), v = to_user(b.start);
    const float n = length(u), m = length(v);
    if (n == 0 || m == 0)
        return {};
    u = u * (1 / n);
    v = v * (1 / m);
    const float sine = cross(u, v), cos_interior = std::clamp(-rip::dot(u, v), -1.0F, 1.0F);
    if (std::fabs(sine) < 0.01F)
        return {};
    const pen arriving = pen_along(u), leaving = pen_along(v);
    const float side = sine > 0 ? -1 : 1;
    const vec from = b.from + arriving.perp * side, to = b.from + leaving.perp * side;
    if (!has_miter)
        return {sine > 0, {from, to}};
    return {sine > 0, {from, from + arriving.along * std::sqrt((1 + cos_interior) / (1 - cos_interior)), to}};
}

// Two curves by way of the middle point; each turns by the same angle.
void stroker::arc(side& s, vec from_along, vec middle, vec middle_along, vec to, vec to_along, float handle) {
    const vec from = s.last();
    if (!(from == middle))
        s.curve(from + from_along * handle, middle - middle_along * handle, middle);
    if (!(middle == to))
        s.curve(middle + middle_along * handle, to - to_along * handle, to);
}

// The pen halfway through its turn from `a` to `b`.
pen stroker::pen_in_corner(const corner& c, const piece& a, const piece& b) const {
    if (c.reverses) // half a circle beyond the corner
        return c.left_is_outer ? pen{a.pen.perp, -a.pen.along} : pen{-a.pen.perp, a.pen.along};
    const vec u = a.unit + b.unit;
    return pen_along(u * (1 / length(u)));
}

// Where the edge of `a` that ends at `end` crosses that of `b` which begins at `next`. A pen's shape tells how far
// ahead that is, in pens, but snapped lines lose the same width in all directions, and an oval pen with it its shape.
vec stroker::crossing(const piece& a, const piece& b, vec end, vec next, float reach) const {
    const vec u = a.to - a.from, v = b.to - b.from;
    const float sine = cross(u, v); // times both lengths
    if (snaps && std::fabs(sine) > 0.01F * length(u) * length(v))
        return end + u * (cross(next - end, v) / sine);
    return end + a.pen.along * reach;
}

// Ends the edges of `a` and tells where those of `b` begin. The sides end at the start of a's edges.
void stroker::join(side& left_side, side& right_side, const piece& a, const piece& b, vec& next_left, vec& next_right) {
    const corner c = corner_between(a, b);
    const vec at = b.from, along_a = a.pen.along, perp_a = a.pen.perp, perp_b = b.pen.perp;
    const vec left_end = a.to - perp_a, right_end = a.to + perp_a;
    next_left = at - perp_b;
    next_right = at + perp_b;
    if (c.straight) {
        edge(left_side, right_side, left_end, right_end);
        left_side.line(next_left);
        right_side.line(next_right);
        return;
    }
    side &outer = c.left_is_outer ? left_side : right_side, &inner = c.left_is_outer ? right_side : left_side;
    vec outer_end = c.left_is_outer ? left_end : right_end, inner_end = c.left_is_outer ? right_end : left_end;
    vec &outer_next = c.left_is_outer ? next_left : next_right, &inner_next = c.left_is_outer ? next_right : next_left;

    // cot(half the interior angle): how far the edges' crossings lie from their ends, in pen widths.
    const float open = 1 - c.cos_interior, folded = 1 + c.cos_interior;
    const float reach = c.reverses ? 0 : std::sqrt(folded / open);

    const bool within_curve = a.to == at && (b.continues || leads_on(a.end, b.start));
    const bool has_miter = !within_curve && gs.join() == line_join::miter && miter_allowed(a, b);
    tangent_corner tip{};
    if (!within_curve && gs.join() == line_join::miter)
        tip = corner_of_tangents(a, b, has_miter);
    const bool tip_is_inside = !tip.points.empty() && tip.on_left != c.left_is_outer;

    // The inner edges cross, unless they are too short: then the outline goes by way of the corner itself.
    bool crosses = false;
    if (!c.reverses && !tip_is_inside) {
        const vec meet = crossing(a, b, inner_end, inner_next, -reach);
        const auto on = [meet](vec from, vec to) {
            const vec d = to - from;
            const bool wide = std::fabs(d.x) > std::fabs(d.y);
            const float v = wide ? meet.x : meet.y, e0 = wide ? from.x : from.y, e1 = wide ? to.x : to.y;
            return v >= std::min(e0, e1) - 0.05F && v <= std::max(e0, e1) + 0.05F;
        };
        const vec next_inner_end = b.to + (inner_next - at);
        crosses = on(inner.last(), inner_end) && on(inner_next, next_inner_end);
        if (crosses)
            inner_end = inner_next = meet;
    }

    line_join kind = within_curve ? line_join::round : gs.join();
    if (kind == line_join::miter &&
        (!tip.points.empty() || !has_miter || c.reverses || miter_length(c.cos_interior) > gs.miter_limit))
        kind = line_join::bevel;
    // Nobody sees the shape of a join that turns by less than a degree, or is smaller than a pixel.
    if (c.cos_interior < -0.99985F || (kind == line_join::round && length(perp_b - perp_a) < 0.8F))
        kind = line_join::bevel;
    if (kind == line_join::miter)
        outer_end = outer_next = crossing(a, b, outer_end, outer_next, reach);

    if (c.left_is_outer)
        edge(left_side, right_side, outer_end, inner_end);
    else
        edge(left_side, right_side, inner_end, outer_end);
    if (!crosses && !tip_is_inside)
        inner.line(at);
    for (const vec point : tip.points)
        (tip_is_inside ? inner : outer).line(point);
    inner.line(inner_next);
    if (kind == line_join::round) {
        const pen middle = pen_in_corner(c, a, b);
        // Each of the two arcs turns by (180 - interior) / 2 degrees; the handle is 4/3 tan of a quarter of that.
        const float cos_turn = std::sqrt(open / 2);
        const float half_tan = std::sqrt((1 - cos_turn) / (1 + cos_turn));
        const float handle = half_tan == 0 ? 0 : 4.0F / 3 * (std::sqrt(1 + half_tan * half_tan) - 1) / half_tan;
        const vec outward = c.left_is_outer ? -middle.perp : middle.perp;
        arc(outer, along_a, at + outward, middle.along, outer_next, b.pen.along, handle);
        // In a bend that is tighter than the pen, the pen's inner half sweeps a wedge too.
        if (within_curve && !crosses) {
            arc(inner, b.pen.along, at - outward, middle.along, inner_end, along_a, handle);
            inner.line(at);
            inner.line(inner_next);
        }
    }
    outer.line(outer_next);
}

// ----- edges

namespace {

// Half of the difference of the two places within their pixels, by the shorter way round.
int64_t phase_difference(float p, float q) {
    constexpr int64_t pixel = 4096;
    int64_t d = (float_to_fixed12(p) - float_to_fixed12(q)) % pixel;
    if (d > pixel / 2)
        d -= pixel;
    if (d < -pixel / 2)
        d += pixel;
    return d / 2;
}

} // namespace

// Lines along both sides to their new ends. Thin lines would cover now more, now fewer pixels as their edges pass the
// pixels' centres at different places: bring both to the same phase.
void stroker::edge(side& left_side, side& right_side, vec left_end, vec right_end) {
    const vec l0 = left_side.last(), r0 = right_side.last();
    const vec d = left_end - l0;
    if (options.equal_phase && (std::fabs(r0.x - l0.x) < 4 || std::fabs(r0.y - l0.y) < 4) && d.x != 0 && d.y != 0) {
        const bool steep = 2 * std::fabs(d.x) < std::fabs(d.y), shallow = 2 * std::fabs(d.y) < std::fabs(d.x);
        const vec middle = (r0 + right_end) * 0.5F;
        vec shift{0, 0};
        if (steep)
            shift.x = static_cast<float>(phase_difference(l0.x + d.x * (middle.y - l0.y) / d.y, middle.x)) / 4096;
        else if (shallow)
            shift.y = static_cast<float>(phase_difference(l0.y + d.y * (middle.x - l0.x) / d.x, middle.y)) / 4096;
        if (!(shift == vec{0, 0})) {
            left_side.line(l0 - shift);
            left_side.line(left_end - shift);
            right_side.line(r0 + shift);
            right_side.line(right_end + shift);
        }
    }
    left_side.line(left_end);
    right_side.line(right_end);
}

// ----- ends

// From end - perp to end + perp, outward by the pen's `along`.
void stroker::cap(side& s, vec end, const pen& outward) {
    const vec from = end - outward.perp, to = end + outward.perp;
    s.line(from);
    if (gs.cap() == line_cap::square) {
        s.line(from + outward.along);
        s.line(to + outward.along);
    } else if (gs.cap() == line_cap::round) {
        const vec tip = end + outward.along;
        s.curve(from + outward.along * quarter_circle, tip - outward.perp * quarter_circle, tip);
        s.curve(tip + outward.perp * quarter_circle, to + outward.along * quarter_circle, to);
    }
    s.line(to);
}

bool stroker::dot_at(vec c) {
    const vec r1 = shortened(vec{ctm.a, ctm.b} * half), r2 = shortened(vec{ctm.c, ctm.d} * half);
    const vec radius[] = {r1, r2, -r1, -r2, r1};
    if (!sink.begin(c + r1))
        return false;
    for (int i = 0; i < 4; ++i) {
        const vec a = radius[i], b = radius[i + 1];
        if (!sink.curve(c + a + b * quarter_circle, c + b + a * quarter_circle, c + b))
            return false;
    }
    return sink.close();
}

bool stroker::contour_forward(const side& s) {
    for (const side::step& step : s.steps) {
        if (step.curve == side::straight ? !sink.line(step.to)
                                         : !sink.curve(s.curves[step.curve].c1, s.curves[step.curve].c2, step.to))
            return false;
    }
    return true;
}

bool stroker::contour_backward(const side& s) {
    for (size_t i = s.steps.size(); i-- > 0;) {
        const side::step& step = s.steps[i];
        const vec to = i ? s.steps[i - 1].to : s.first;
        if (step.curve == side::straight ? !sink.line(to)
                                         : !sink.curve(s.curves[step.curve].c2, s.curves[step.curve].c1, to))
            return false;
    }
    return true;
}

bool stroker::finish(bool closed) {
    if (pieces.empty())
        pieces.swap(snapped_away);
    if (pieces.empty()) {
        const bool draws = gs.cap() == line_cap::round;
        return !draws || dot_at(point);
    }
    if (!opening.empty())
        return finish_cut(closed);
    return closed && pieces.size() > 1 ? outline_closed() : outline_open(line_end::cap, line_end::cap);
}

// The rest of a subpath that was drawn in parts: from the middle of the first piece that is left to the end, or round
// to the middle of the opening.
bool stroker::finish_cut(bool closed) {
    if (closed) {
        pieces.insert(pieces.end(), opening.begin(), opening.end());
        return outline_open(line_end::cut, line_end::cut);
    }
    if (!outline_open(line_end::cut, line_end::cap))
        return false;
    pieces.swap(opening);
    return outline_open(line_end::cap, line_end::cut);
}

// Returns false if the pieces needn't be drawn.
bool stroker::begin_sides() {
    if (!pieces_are_wanted())
        return false;
    find_pens();
    left.clear();
    right.clear();
    return true;
}

bool stroker::outline_closed() {
    if (!begin_sides())
        return true;
    const size_t count = pieces.size();
    const auto next_of = [&](size_t i) -> const piece& { return pieces[i + 1 < count ? i + 1 : 0]; };
    vec next_left, next_right;
    // The last corner decides where the first edges begin: go round it once without drawing. Where the pen has little
    // room, the corners before it count, too.
    size_t before = count - 1;
    while (before > 0 && !has_room_for_corners(pieces[before - 1], pieces[before], next_of(before)))
        --before;
    if (before == 0)
        before = count - 1;
    left.first = pieces[before].from - pieces[before].pen.perp;
    right.first = pieces[before].from + pieces[before].pen.perp;
    for (size_t i = before; i < count; ++i)
        join(left, right, pieces[i], next_of(i), next_left, next_right);
    left.clear();
    right.clear();
    left.first = next_left;
    right.first = next_right;
    for (size_t i = 0; i < count; ++i)
        join(left, right, pieces[i], next_of(i), next_left, next_right);
    return sink.begin(left.first) && contour_forward(left) && sink.close() && sink.begin_other_side(right.last()) &&
           contour_backward(right) && sink.close();
}

// A line that is cut ends, or begins, in the middle of its piece.
bool stroker::outline_open(line_end at_start, line_end at_end) {
    if (!begin_sides())
        return true;
    const piece &first = pieces.front(), &last = pieces.back();
    const bool starts_cut = at_start == line_end::cut, ends_cut = at_end == line_end::cut;
    const vec from = starts_cut ? (first.from + first.to) * 0.5F : first.from;
    const vec to = ends_cut ? (last.from + last.to) * 0.5F : last.to;
    vec next_left, next_right;

    // A cap stands across the curve's true direction, unless the first straight piece goes quite another way.
    const auto end_direction = [](vec tangent, vec straight) {
        const float n = length(tangent) * length(straight);
        return n != 0 && rip::dot(tangent, straight) / n >= 0.75F ? tangent : straight;
    };
    const pen start = starts_cut ? first.pen : pen_for(end_direction(first.start, first.to - first.from));
    const pen end = ends_cut ? last.pen : pen_for(end_direction(last.end, last.to - last.from));
    left.first = from - start.perp;
    right.first = from + start.perp;
    for (size_t i = 0; i + 1 < pieces.size(); ++i)
        join(left, right, pieces[i], pieces[i + 1], next_left, next_right);
    edge(left, right, to - end.perp, to + end.perp);

    if (ends_cut)
        left.line(to + end.perp);
    else
        cap(left, to, end);
    if (!sink.begin(left.first) || !contour_forward(left) || !contour_backward(right))
        return false;
    left.clear();
    left.first = right.first;
    if (!starts_cut)
        cap(left, from, {-start.along, -start.perp});
    return contour_forward(left) && sink.close();
}

// ----- dashes

void stroker::set_up_dashes() {
    if (!gs.dash)
        return;
    const float scale = std::max({std::fabs(gs.ctm.a), std::fabs(gs.ctm.b), std::fabs(gs.ctm.c), std::fabs(gs.ctm.d)});
    const auto lengths = gs.dash->all();
    // Dashes and gaps of less than a pixel can't be told from a solid line.
    if (*std::max_element(lengths.begin(), lengths.end()) * scale >= 1)
        dash = gs.dash;
    for (float v : lengths)
        dash_period += lengths.size() % 2 ? 2.0 * v : v;
    // With a pen that is wider than any page, each of countless dashes would reach across the whole page.
    constexpr float boundless = 1 << 20; // pixels
    if (half * scale > boundless)
        dash = nullptr;
}

void stroker::restart_dash() {
    if (!dash)
        return;
    dash_index = 0;
    dash_on = true;
    dash_fresh = true;
    dot_due = false;
    auto offset = static_cast<float>(std::fmod(dash->offset, dash_period));
    // Of a dash that ends just here nothing is left, not even its caps.
    while (offset > 0 && dash->lengths[dash_index] <= offset) {
        offset -= dash->lengths[dash_index];
        dash_index = (dash_index + 1) % dash->count;
        dash_on = !dash_on;
    }
    dash_used = offset;
}

// Draws the part of a straight piece that a dash covers.
bool stroker::draw_dash(const piece& p, vec from, vec to) {
    dash_fresh = dot_due = false;
    snapped_away.clear();
    if (pieces.empty())
        point = from;
    piece part = straight_piece(from, to, from, to, p.continues && !pieces.empty());
    if (from == p.from) {
        part.raw_from = p.raw_from;
        part.start = p.start;
        part.raw_start = p.raw_start;
    }
    if (to == p.to) {
        part.raw_to = p.raw_to;
        part.end = p.end;
        part.raw_end = p.raw_end;
    }
    return add(part);
}

// The distances between which the dashes of a line have to be found. There are none for a line that is drawn whole.
std::optional<std::pair<double, double>> stroker::part_with_dashes(const piece& p, double whole) {
    // Far curves are made of many lines that are not so long.
    constexpr double many_periods = 1000, very_many_periods = 20'000;
    periods_told += whole / dash_period;
    const bool is_far = whole > dash_period * many_periods || periods_told > very_many_periods;
    const auto [enters, leaves] = is_far ? visible_part(p, whole) : std::pair{0.0, whole};
    // No page shows this many dashes on one line. They come of a matrix that makes the pen boundless.
    constexpr double most_periods = 200'000;
    // So far from the line's start, the rounding of the distance moves the dashes.
    constexpr double most_periods_before = 1e10;
    // An endless line has no such numbers, for which no comparison holds.
    if (leaves - enters <= dash_period * most_periods && enters <= dash_period * most_periods_before)
        return std::pair{enters, leaves};
    return std::nullopt;
}

bool stroker::dashed(const piece& p) {
    const vec delta = p.to - p.from;
    const double whole = length(to_user(delta));
    if (whole == 0) {
        if (!dash_on || !dash_fresh)
            return true;
        dot_due = true;
        point = p.from;
        return add(p);
    }
    const auto place = [&](double distance) {
        if (distance >= whole)
            return p.to;
        const double t = distance / whole; // in double: far lines have many dashes
        return vec{static_cast<float>(p.from.x + delta.x * t), static_cast<float>(p.from.y + delta.y * t)};
    };
    // Points on the device are rounded. A dash or gap that ends within this part of a pixel from the line's end, here
    // in user space, ends with the line. Under a flat matrix that could be millions of dashes.
    constexpr double part = 1.0 / 128;
    const double rounding = std::min(part * whole / length(delta), dash_period / 2);
    const bool round = gs.cap() == line_cap::round;
    const auto with_dashes = part_with_dashes(p, whole);
    if (!with_dashes) {
        dash_on = true;
        return draw_dash(p, p.from, p.to);
    }
    const auto [enters, leaves] = *with_dashes;
    double done = 0;
    // Far lines may have more dashes than anybody could draw: pass over whole periods that nobody sees.
    const auto pass_over = [&](double until) {
        if (until - done > dash_period)
            done += std::floor((until - done) / dash_period) * dash_period;
    };
    for (;;) {
        // A dash that began on the line before this one is finished first, as the two meet in a corner.
        if (pieces.empty() && done < enters) {
            pass_over(enters);
        } else if (pieces.empty() && done > leaves) {
            pass_over(whole);
            // The end can be so far away, or infinitely far, that no dash brings it nearer.
            if (!(whole - done <= 2 * dash_period)) {
                dash_used = 0;
                return true;
            }
        }
        const double available = dash->lengths[dash_index] - dash_used;
        if (whole - done < available - rounding)
            break;
        const vec at = place(done), to = place(done + available);
        if (dash_on) {
            // A dash without length, or with next to none, has caps all the same, across the line's direction. It gets
            // a length that rounding can't turn aside, but none that would show where the units are inches or more.
            // Far along a banner, the places that numbers can tell apart lie farther from each other.
            const double resolved =
                std::max(std::fabs(at.x), std::fabs(at.y)) * std::numeric_limits<float>::epsilon(); // pixels
            const double shortest = std::max(1.0 / 256, 2 * resolved);
            const bool is_dot = length(to - at) < shortest && !round && pieces.empty();
            vec from = at;
            if (is_dot) {
                const double hair = 0.005 * std::min(gs_units_in_point(&gs), 1.0F);
                from = at - delta * static_cast<float>(std::max(hair / whole, shortest / length(delta)));
            }
            const piece dot{from, to, from, to, false, delta, delta, delta, delta};
            if (!draw_dash(is_dot ? dot : p, from, to) || !end_dash())
                return false;
        }
        dash_on = !dash_on;
        dash_index = (dash_index + 1) % dash->count;
        done += available;
        dash_used = 0;
    }
    // A dash that would begin just where the line ends leaves no mark here.
    const bool begins_at_end = done > 0 && whole - done <= rounding;
    if (dash_on && !begins_at_end && !draw_dash(p, place(done), p.to))
        return false;
    dash_used += static_cast<float>(whole - done);
    return true;
}

// The distances at which the line enters and leaves the box that is seen, with room for the pen and its caps. Dashes
// that lie wholly on the line have no miters, which may be allowed to be of any length.
std::pair<double, double> stroker::visible_part(const piece& p, double whole) const {
    const device_box& box = options.seen;
    const double reach = half * 1.5, rounding = 4; // from the middle of a line to the corners of a projecting cap
    const double reach_x = (std::fabs(ctm.a) + std::fabs(ctm.c)) * reach + rounding;
    const double reach_y = (std::fabs(ctm.b) + std::fabs(ctm.d)) * reach + rounding;
    double enters = 0, leaves = 1;
    const auto cut = [&](double from, double to, double low, double high) {
        const double d = to - from;
        if (d == 0) {
            if (from < low || from > high)
                leaves = 0;
            return;
        }
        enters = std::max(enters, std::min((low - from) / d, (high - from) / d));
        leaves = std::min(leaves, std::max((low - from) / d, (high - from) / d));
    };
    cut(p.from.x, p.to.x, box.x0 - reach_x, box.x1 + reach_x);
    cut(p.from.y, p.to.y, box.y0 - reach_y, box.y1 + reach_y);
    return leaves > enters ? std::pair{enters * whole, leaves * whole} : std::pair{whole, whole};
}

bool stroker::end_dash() {
    if (first_dash.empty() && !pieces.empty()) {
        first_dash.swap(pieces);
        return true;
    }
    const bool done = finish(false);
    pieces.clear();
    return done;
}

// The dash that reaches the start point goes on into the first one, so that they meet in a corner and not in two caps.
bool stroker::close_dashes() {
    if (!dash_on || pieces.empty())
        return true;
    const vec end = pieces.back().to;
    if (first_dash.empty() && end == pieces.front().from) { // one dash goes all the way round
        const bool done = finish(true);
        pieces.clear();
        return done;
    }
    if (!first_dash.empty() && end == first_dash.front().from) {
        pieces.insert(pieces.end(), first_dash.begin(), first_dash.end());
        first_dash.clear();
    }
    return true;
}

bool stroker::finish_dashes() {
    if (dot_due)
        return finish(false);
    if (!pieces.empty() && !finish(false))
        return false;
    pieces.swap(first_dash);
    const bool done = pieces.empty() || finish(false);
    clear();
    return done;
}

// ----- the outline as a path

class path_sink final : public outline_sink {
public:
    path_sink(rip_context* context, rip_path* target) : ctx(context), path(target) {}

    bool begin(vec p) override {
        start = at = p;
        return true;
    }
    bool line(vec to) override { return append(path_op::line, to); }
    bool curve(vec c1, vec c2, vec to) override {
        path_slot* slot = path_seg_append_to(ctx, path, path_op::curve);
        if (!slot)
            return false;
        slot[0] = {at.x, at.y, c1.x, c1.y};
        slot[1] = {c2.x, c2.y, to.x, to.y};
        at = to;
        return true;
    }
    bool close() override { return append(path_op::close, start); }

private:
    bool append(path_op op, vec to) {
        path_slot* slot = path_seg_append_to(ctx, path, op);
        if (slot)
            *slot = {at.x, at.y, to.x, to.y};
        at = to;
        return slot != nullptr;
    }

    rip_context* ctx;
    rip_path* path;
    vec start, at;
};

} // namespace

stroke_options stroke_options_of(const rip_context* ctx) {
    stroke_options options{ctx->gs->half_line_width, ctx->gs->flatness};
    options.adjust = ctx->gs->stroke_adjust();
    if (ctx->gs->clip)
        options.seen = ctx->gs->clip->box;
    return options;
}

bool stroke_outline(rip_context* ctx, const rip_path* path, const stroke_options& options, outline_sink& sink) {
    return stroker(ctx, options, sink).run(path);
}

ps_owner<rip_path*> stroke_to_path(rip_context* ctx, const rip_path* path) {
    ps_owner outline = path_new(ctx, 20);
    if (!outline)
        return outline;
    stroke_options options = stroke_options_of(ctx);
    options.flatness = path_flatness(ctx);
    if (path_is_for_others(ctx)) // Adjusted outlines are right only for the pixels of this device.
        options.adjust = false;
    path_sink sink(ctx, outline);
    if (!stroke_outline(ctx, path, options, sink))
        return {};
    path_stroke_outline(ctx, outline);
    return outline;
}

device_point stroke_pen_extent(const rip_context* ctx) {
    const gstate* gs = ctx->gs;
    return {gs->stroke_margin_x - 2, gs->stroke_margin_y - 2};
}

bool stroke_line_rect(const rip_context* ctx, const rip_path* path, bool hairline, device_rect& rect) {
    const gstate* gs = ctx->gs;
    const rip_matrix& m = gs->ctm;
    if (gs->cap() == line_cap::round || gs->dash || path->count != 1 || path->ops[0] != path_op::line)
        return false;
    const path_slot& s = path->slots[0];
    const bool vertical = s.x0 == s.x1;
    const bool upright = m.b == 0 && m.c == 0 && std::fabs(m.a) == std::fabs(m.d);
    const bool turned = m.a == 0 && m.d == 0 && std::fabs(m.b) == std::fabs(m.c);
    if (vertical == (s.y0 == s.y1) || !(upright || turned))
        return false;

    float half = (m.a == 0 ? std::fabs(m.b) : std::fabs(m.a)) * gs->half_line_width;
    const bool adjust = gs->stroke_adjust();
    if (adjust && half > 0.25F)
        half -= 0.25F;
    half = hairline ? 0 : std::max(half, 0.001F);
    const float centre = vertical ? s.x0 : s.y0;
    float low = centre - half, high = centre + half;
    if (half == 0)
        low = high = std::floor(centre);
    else if (adjust && std::ceil(2 * half) < std::ceil(high) - std::floor(low))
        high = std::trunc(high); // the same number of pixels wherever the line lies
    float from = vertical ? std::min(s.y0, s.y1) : std::min(s.x0, s.x1);
    float to = vertical ? std::max(s.y0, s.y1) : std::max(s.x0, s.x1);
    if (gs->cap() == line_cap::square) {
        from -= half;
        to += half;
    }
    rect = vertical ? device_rect{low, from, high, to} : device_rect{from, low, to, high};
    return true;
}

} // namespace rip
