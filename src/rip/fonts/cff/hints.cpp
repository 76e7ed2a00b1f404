#include "rip/fonts/cff/hints.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace rip {

namespace {

constexpr double unit = 65536; // charstring coordinates are 16.16
constexpr int most_groups = 9;

} // namespace

// ----- sizes

void t2_hints::set_size(const rip_matrix& m) {
    matrix = m;
    zones_of = nullptr;
    const double tiny = 1e-5 * (std::abs(m.a) + std::abs(m.b) + std::abs(m.c) + std::abs(m.d));
    const auto zero = [&](float v) { return std::abs(v) <= tiny; };
    axes = other;
    if (!zero(m.a) && zero(m.b) && !zero(m.d))
        axes = upright_axes;
    else if (zero(m.a) && !zero(m.b) && !zero(m.c))
        axes = exchanged;
    if (axes == other)
        return;
    const bool kept = axes == upright_axes;
    const auto set = [&](axis which, double factor, double offset) {
        axis_state& a = axis_of[which];
        a.flip = factor < 0;
        a.scale = std::abs(factor) / unit;
        a.offset = a.flip ? -offset : offset;
    };
    set(y_axis, kept ? m.d : m.c, kept ? m.ty : m.tx);
    set(x_axis, kept ? m.a : m.b, kept ? m.tx : m.ty);
    const float lean = kept ? m.c : m.d;
    slant = zero(lean) ? 0 : lean / unit;
}

// The height of the tallest family zone that a zone of very different height is still aligned with.
static int32_t max_alignment_height() {
    const char* setting = std::getenv("D_CFF_HINTS_MAX_ALIGNMENT_HEIGHT");
    char* end = nullptr;
    const long height = setting ? std::strtol(setting, &end, 10) : -1;
    return height >= 0 && height <= INT32_MAX && !*end ? static_cast<int32_t>(height) : 1000;
}

// Flat and round letters of one height share a row, as long as the difference is too small to be seen.
void t2_hints::build_zones() {
    zones.clear();
    zones_of = priv;
    const axis_state& y = axis_of[y_axis];
    const double blue_scale = priv->sound_blue_scale();
    struct zone {
        double bottom, top, align_bottom, align_top;
        bool is_top;
    };
    std::vector<zone> all;
    const auto add = [&](const auto& values, int first_top) {
        for (int i = 0; i + 1 < values.count; i += 2) {
            const double bottom = values[i], top = values[i + 1];
            if (std::abs(bottom) > 4000 || (top - bottom) * blue_scale >= 1 || top < bottom)
                continue;
            const zone z{bottom, top, bottom, top, i >= first_top};
            all.insert(std::find_if(all.begin(), all.end(), [&](const zone& o) { return o.bottom > bottom; }), z);
        }
    };
    add(priv->other_blues, 100);
    add(priv->blue_values, 2);

    // Fonts of a family agree where they differ by less than a pixel.
    const double tallest_alignment = max_alignment_height();
    const auto family = [&](const auto& values, int first_top) {
        for (int i = 0; i + 1 < values.count; i += 2) {
            zone* nearest = nullptr;
            double distance = 2000;
            for (zone& z : all)
                if (z.is_top == (i >= first_top) && std::abs(z.bottom - values[i]) < distance) {
                    distance = std::abs(z.bottom - values[i]);
                    nearest = &z;
                }
            if (nearest && distance * unit * y.scale < 1 &&
                (std::abs(nearest->top - values[i + 1]) / std::max(distance, 1.0) <= 100 ||
                 values[i + 1] - values[i] <= tallest_alignment)) {
                nearest->align_bottom = values[i];
                nearest->align_top = values[i + 1];
            }
        }
    };
    family(priv->family_other_blues, 100);
    family(priv->family_blues, 2);

    const double fuzz = priv->blue_fuzz;
    const auto row = [&](double v) { return std::round(v * unit * y.scale + y.offset); };
    int number = 0;
    for (const zone& z : all) {
        const auto entry = [&](double capture, double device) {
            zones.push_back({capture * unit, device, z.is_top, number});
        };
        if (blue_scale > y.scale * unit) {
            const bool low = (z.align_top - z.align_bottom) * unit * y.scale < 1;
            const double flat_edge = z.is_top ? z.align_bottom : z.align_top;
            const double flat = row(low ? (z.align_bottom + z.align_top) / 2 : flat_edge);
            entry(z.bottom - fuzz, flat);
            entry(z.top + fuzz, flat);
        } else {
            const double shift = std::min<double>(priv->blue_shift, std::round(0.5 / y.scale) / unit);
            const double bottom = row(z.align_bottom), top = row(z.align_top);
            const bool tall = z.top - z.bottom >= shift;
            if (z.is_top) {
                entry(z.bottom - fuzz, bottom);
                if (tall)
                    entry(z.bottom + shift, bottom);
                entry(z.top, top);
            } else {
                entry(z.bottom, bottom);
                if (tall)
                    entry(z.top - shift, top);
                entry(z.top + fuzz, top);
            }
        }
        ++number;
    }
}

// ----- charstrings' part

void t2_hints::begin_glyph(const cff_private& values) {
    priv = &values;
    for (axis_state& a : axis_of) {
        a.stems.clear();
        a.edges.clear();
    }
    groups = 0;
    replacement = prepared = false;
    changed = true;
    if (hinting() && zones_of != priv)
        build_zones();
}

void t2_hints::add_stems(bool vertical, std::span<const int32_t> operands) {
    std::vector<stem>& stems = axis_of[vertical ? x_axis : y_axis].stems;
    int64_t at = 0;
    const auto clamped = [](int64_t v) { return static_cast<int32_t>(std::clamp<int64_t>(v, INT32_MIN, INT32_MAX)); };
    for (size_t i = 0; i + 1 < operands.size(); i += 2) {
        const int64_t first = at + operands[i], second = first + operands[i + 1];
        at = second;
        stem s{clamped(std::min(first, second)), clamped(std::max(first, second))};
        // A stem of -20 units stands for its upper edge only, one of -21 for its lower edge.
        if (!vertical && operands[i + 1] == -20 * 65536)
            s.ghost_low = true;
        if (!vertical && operands[i + 1] == -21 * 65536)
            s.ghost_high = true;
        stems.push_back(s);
    }
    changed = true;
    if (vertical || stems.empty())
        return;
    const auto lowest = std::min_element(stems.begin(), stems.end(), [](auto& a, auto& b) { return a.low < b.low; });
    const auto highest = std::max_element(stems.begin(), stems.end(), [](auto& a, auto& b) { return a.high < b.high; });
    if (lowest->ghost_low) {
        lowest->ghost_low = false;
        lowest->ghost_high = true;
    }
    if (highest->ghost_high && &*highest != &*lowest) {
        highest->ghost_high = false;
        highest->ghost_low = true;
    }
}

void t2_hints::mask(bool counter, font_bytes bits) {
    size_t bit = 0;
    for (axis_state& a : axis_of)
        for (stem& s : a.stems) {
            const bool set = byte_at(bits, bit / 8) >> (7 - bit % 8) & 1;
            ++bit;
            if (!counter)
                s.active = set;
            else if (set && groups < most_groups)
                s.groups = static_cast<uint16_t>(s.groups | 1U << groups);
        }
    if (counter)
        groups = std::min(groups + 1, most_groups);
    else
        replacement = true;
    changed = true;
}

// ----- widths and zones

double t2_stem_pixels(double scale, int32_t width, const short_list<int32_t, 12>& snaps, int32_t standard,
                      int32_t fallback, bool bold, bool ideographic) {
    if (!standard)
        standard = fallback;
    int32_t nearest = standard;
    const auto distance = [&](int32_t w) { return std::abs(double{1} * w - width); };
    for (int32_t snap : snaps)
        if (distance(snap) < distance(nearest))
            nearest = snap;
    const double snap_distance = ideographic ? 0.85 : 0.55; // in pixels
    const double w = scale * (distance(nearest) * scale < snap_distance ? nearest : width);
    if (!bold)
        return std::round(std::max(1.0, w - 0.07));
    return w + 0.33 < 1.2 ? 1 : std::round(std::max(2.0, w + 0.33));
}

double t2_hints::pixels(axis which, const stem& s) const {
    const bool y = which == y_axis;
    const double width = static_cast<double>(s.high) - s.low;
    return t2_stem_pixels(axis_of[which].scale, static_cast<int32_t>(std::min(width, double{INT32_MAX})),
                          y ? priv->stem_snap_h : priv->stem_snap_v, y ? priv->std_hw : priv->std_vw,
                          axis_of[which].fallback, priv->force_bold, priv->language_group != 0);
}

// Finds the row of a horizontal stem, and which of its edges an alignment zone holds there. `position` becomes the row
// of that edge, or of the lower one if none is held.
//
// `zones` is a table of heights and the rows that they go to, with a few entries for each zone. The upper edge is
// looked up in top zones, the lower edge in bottom zones. Between two entries of one zone the row is interpolated, and
// the zone holds the edge. An outermost stem, or any stem of an ideograph, is also interpolated between two
// neighbouring zones.
t2_hints::captured t2_hints::align(const stem& s, double width, int extreme, double& position) const {
    const axis_state& y = axis_of[y_axis];
    const double a = s.low, b = s.high, scale = y.scale;
    position = a * scale + y.offset;
    if (zones.empty())
        return none;
    // Outside of the zones an edge may still be within a pixel of one.
    for (const bool below : {true, false}) {
        const zone_edge& z = below ? zones.front() : zones.back();
        const double sign = below ? -1 : 1, watched = z.top ? b : a;
        if (sign * (watched - z.capture) <= 0)
            continue;
        const double away = sign * (watched - z.capture) * scale;
        position = z.row + sign * std::round(away);
        if (away <= 1)
            return z.top ? high_edge : low_edge;
        if (z.top)
            position = z.row + sign * std::round(sign * (a - z.capture) * scale);
        return none;
    }
    bool found[2] = {}, recorded = false;
    captured result = none;
    double where = 0;
    for (size_t i = 0; i < zones.size(); ++i) {
        const zone_edge& z = zones[i];
        if (found[z.top])
            continue;
        const double watched = z.top ? b : a;
        const captured by = z.top ? high_edge : low_edge;
        if (watched == z.capture) {
            position = z.row;
            return by;
        }
        if (!i || watched > z.capture || watched <= zones[i - 1].capture)
            continue;
        found[z.top] = true;
        const zone_edge& before = zones[i - 1];
        const double p = before.row + (z.row - before.row) * (watched - before.capture) / (z.capture - before.capture);
        if (before.zone == z.zone) {
            position = std::round(p);
            return by;
        }
        if ((extreme || priv->language_group == 1) && !recorded) {
            recorded = true;
            where = std::round(p);
            result = by;
            if (std::abs(p - z.row) > 1 && std::abs(p - before.row) > 1) {
                result = none;
                if (z.top)
                    where -= width;
            }
        }
    }
    if (recorded)
        position = where;
    return result;
}

// Places a horizontal stem; an inner one only where a zone holds it. `extreme`: -1 lowest, 1 highest.
bool t2_hints::place(stem& s, int extreme) const {
    const axis_state& y = axis_of[y_axis];
    s.width = pixels(y_axis, s);
    double row;
    s.by = align(s, s.width, extreme, row);
    if (s.by == high_edge)
        row -= s.width;
    if (s.by == none) {
        if (!extreme)
            return false;
        if (rounds_outer_edges)
            row = extreme < 0 ? std::round(s.low * y.scale + y.offset)
                              : std::round(s.high * y.scale + y.offset) - s.width;
        else
            row = std::round((double{1} * s.low + s.high) / 2 * y.scale + y.offset) - std::trunc(s.width / 2);
    }
    s.at_low = row;
    s.at_high = row + s.width;
    return true;
}

void t2_hints::place_extremes() {
    const auto ends = [](const std::vector<stem>& stems) {
        int32_t low = INT32_MAX, high = INT32_MIN;
        for (const stem& s : stems) {
            low = std::min(low, s.low);
            high = std::max(high, s.high);
        }
        return std::pair(low, high);
    };
    std::vector<stem>& rows = axis_of[y_axis].stems;
    const auto [bottom, top] = ends(rows);
    for (stem& s : rows)
        if (s.low == bottom || s.high == top)
            s.positioned = place(s, s.low == bottom ? -1 : 1);
    find_lean();

    axis_state& x = axis_of[x_axis];
    const auto [left, right] = ends(x.stems);
    for (stem& s : x.stems) {
        if (s.low != left && s.high != right)
            continue;
        s.width = pixels(x_axis, s);
        s.at_low = s.low == left ? std::round(s.low * x.scale + x.offset - 0.25)
                                 : std::round(s.high * x.scale + x.offset) - s.width;
        s.at_high = s.at_low + s.width;
        s.positioned = true;
    }
}

// Between its lowest and its highest stem a slanted glyph leans by whole pixels, so that both ends of a leaning stem
// look alike.
void t2_hints::find_lean() {
    const axis_state& y = axis_of[y_axis];
    lean = {y.offset, 0, slant / y.scale};
    const stem *lowest = nullptr, *highest = nullptr;
    for (const stem& s : y.stems) {
        if (!s.positioned || s.ghost_low || s.ghost_high)
            continue;
        if (!lowest || s.at_low < lowest->at_low)
            lowest = &s;
        if (!highest || s.at_low > highest->at_low)
            highest = &s;
    }
    constexpr double least_rows = 4; // Over fewer rows, whole pixels would change the angle too much.
    const double rows = lowest ? highest->at_low - lowest->at_low : 0;
    if (!slant || rows <= least_rows)
        return;
    const double pixels = std::round((static_cast<double>(highest->low) - lowest->low) * slant);
    lean = {lowest->at_low, std::round(lowest->low * slant), (pixels ? pixels : std::copysign(1, slant)) / rows};
}

// ----- the tables that points are mapped by

void t2_hints::prepare() {
    if (!changed || !hinting())
        return;
    changed = false;
    if (!prepared) {
        prepared = true;
        for (axis_state& a : axis_of) {
            if (a.stems.empty())
                continue;
            std::vector<int32_t> widths;
            for (const stem& s : a.stems)
                widths.push_back(static_cast<int32_t>(std::min<int64_t>(int64_t{s.high} - s.low, INT32_MAX)));
            const auto middle = widths.begin() + static_cast<ptrdiff_t>((widths.size() - 1) / 2);
            std::nth_element(widths.begin(), middle, widths.end());
            a.fallback = *middle;
        }
        place_extremes();
        // Ideographs: each group of counters is spaced on its own before all come together.
        if (priv->language_group == 1) {
            std::vector<bool> active;
            for (const axis_state& a : axis_of)
                for (const stem& s : a.stems)
                    active.push_back(s.active);
            for (current_group = 0; current_group < groups; ++current_group) {
                for (axis_state& a : axis_of)
                    for (stem& s : a.stems)
                        s.active = s.groups >> current_group & 1;
                build_edges(y_axis);
                build_edges(x_axis);
            }
            size_t i = 0;
            for (axis_state& a : axis_of)
                for (stem& s : a.stems)
                    s.active = active[i++];
        }
    }
    current_group = -1;
    if (!replacement)
        for (axis_state& a : axis_of)
            for (stem& s : a.stems)
                s.active = true;
    build_edges(y_axis);
    build_edges(x_axis);
}

// Builds the table that leads from charstring to device coordinates along one axis, for the stems now in force. Stems
// that have got their place before keep it. Of the others, horizontal ones go to their alignment zones first, and the
// rest are spaced in runs between the neighbours that have a place.
void t2_hints::build_edges(axis which) {
    axis_state& a = axis_of[which];
    // Overlapping stems can't both have whole pixels.
    std::vector<stem> kept;
    for (const stem& s : a.stems) {
        if (!s.active)
            continue;
        if (kept.empty() || s.low > kept.back().high) {
            kept.push_back(s);
            continue;
        }
        stem& last = kept.back();
        if (s.positioned && (!last.positioned || !last.groups)) {
            last = s;
        } else if (!s.positioned && !last.positioned) {
            last.low = std::min(last.low, s.low);
            last.high = std::max(last.high, s.high);
        }
    }
    for (stem& s : kept) {
        s.distribute = false;
        if (s.positioned)
            continue;
        if (which == y_axis && place(s, 0))
            continue;
        s.width = pixels(which, s);
        s.distribute = true;
        if (which == x_axis)
            continue;
        for (const stem& o : a.stems)
            if (o.positioned && (o.low == s.low || o.high == s.high)) {
                s.at_low = o.low == s.low ? o.at_low : o.at_high - s.width;
                s.at_high = s.at_low + s.width;
                s.distribute = false;
                break;
            }
    }
    // Runs between stems that have their places.
    for (size_t i = 0; i < kept.size(); ++i) {
        if (!kept[i].distribute)
            continue;
        std::vector<stem*> run;
        if (i)
            run.push_back(&kept[i - 1]);
        for (; i < kept.size() && kept[i].distribute; ++i)
            run.push_back(&kept[i]);
        if (i < kept.size())
            run.push_back(&kept[i]);
        distribute(which, run);
    }
    a.edges.clear();
    for (const stem& s : kept) {
        for (stem& own : a.stems)
            if (own.low == s.low && own.high == s.high && !own.positioned) {
                own.at_low = s.at_low;
                own.at_high = s.at_high;
                own.width = s.width;
                own.by = s.by;
                own.positioned = true;
            }
        if (!s.ghost_low)
            a.edges.push_back({double{1} * s.low, s.at_low, a.scale});
        if (!s.ghost_high)
            a.edges.push_back({double{1} * s.high, s.at_high, a.scale});
    }
    for (size_t i = 1; i < a.edges.size(); ++i) {
        edge& e = a.edges[i];
        const edge& before = a.edges[i - 1];
        e.slope = e.place > before.place ? (e.device - before.device) / (e.place - before.place) : 0;
    }
}

// Where a run has no placed neighbour, its end goes in proportion between the outermost stems of the glyph.
void t2_hints::place_run_ends(axis which, stem& first, stem& last) const {
    const axis_state& a = axis_of[which];
    const stem *lowest = nullptr, *highest = nullptr;
    for (const stem& s : a.stems)
        if (s.positioned) {
            if (!lowest || s.low < lowest->low)
                lowest = &s;
            if (!highest || s.high > highest->high)
                highest = &s;
        }
    const double inset = which == x_axis ? 0.1 : 0.4;
    const auto between = [&](int32_t place) {
        if (!lowest || highest->high <= lowest->low)
            return std::round(place * a.scale + a.offset);
        const double from = lowest->at_low - (lowest->by == low_edge ? 0 : inset),
                     to = highest->at_high + (highest->by == high_edge ? 0 : inset);
        return std::round(from +
                          (to - from) * (double{1} * place - lowest->low) / (double{1} * highest->high - lowest->low));
    };
    if (first.distribute) {
        first.at_low = between(first.low);
        first.at_high = first.at_low + first.width;
    }
    if (last.distribute && &last != &first) {
        last.at_high = between(last.high);
        last.at_low = last.at_high - last.width;
    }
}

// The gaps between the stems of a run, in whole pixels. In ideographs, those that are nearly equal become equal.
std::vector<t2_hints::counter> t2_hints::counters_of(axis which, std::span<stem* const> run) const {
    const double scale = axis_of[which].scale;
    std::vector<counter> counters;
    std::vector<double> sizes;
    for (size_t i = 1; i < run.size(); ++i) {
        sizes.push_back(std::max(0.0, static_cast<double>(run[i]->low) - run[i - 1]->high));
        counters.push_back({sizes.back(), 0, 0});
    }
    std::ranges::sort(sizes);
    const double median = sizes[(sizes.size() - 1) / 2];
    for (counter& c : counters) {
        if (const double off = c.size - median; priv->language_group == 1 && std::abs(off) * scale <= 1)
            c.size = median + (std::abs(off) < 25 * unit ? 0 : off * 1e-4);
        c.pixels = std::round(c.size * scale);
        c.left = c.size * scale - c.pixels;
    }
    return counters;
}

// An ideograph rather grows, or gets other stems, than uneven counters. True when that has settled the `excess` pixels.
bool t2_hints::absorb_in_stems(axis which, std::span<stem* const> run, std::span<const counter> counters,
                               double excess) const {
    const axis_state& a = axis_of[which];
    stem &first = *run.front(), &last = *run.back();
    const std::span<stem* const> inner = run.subspan(1, run.size() - 2);
    if (std::abs(excess) <= std::round(priv->expansion_factor * 500 * unit * a.scale)) {
        // Only an outermost stem of the glyph may give way.
        const bool at_end = last.high == a.stems.back().high;
        if (!at_end && first.low != a.stems.front().low)
            return false;
        stem& outer = at_end ? last : first;
        outer.at_low += at_end ? excess : -excess;
        outer.at_high += at_end ? excess : -excess;
        return true;
    }
    const bool equal_counters =
        std::ranges::all_of(counters, [&](const counter& c) { return c.pixels == counters[0].pixels; });
    if (!std::ranges::all_of(inner, [&](const stem* s) { return s->width == inner[0]->width; }))
        return false;
    if (excess == static_cast<double>(inner.size()) && inner[0]->width > 1 && equal_counters) {
        for (stem* s : inner)
            s->width -= 1;
        return true;
    }
    if (excess == -2 && equal_counters) {
        first.at_high += 1;
        last.at_low -= 1;
    }
    return excess == -2;
}

// Takes or gives one pixel at a time, where rounding was most generous or most mean.
void t2_hints::absorb_in_counters(std::span<counter> counters, double excess) {
    const bool shrink = excess > 0;
    std::vector<size_t> order(counters.size());
    for (size_t i = 0; i < order.size(); ++i)
        order[i] = shrink ? order.size() - 1 - i : i;
    const auto rest = [&](size_t i) { return shrink && counters[i].pixels <= 1 ? 0.999 : counters[i].left; };
    std::stable_sort(order.begin(), order.end(),
                     [&](size_t i, size_t k) { return shrink ? rest(i) < rest(k) : rest(i) > rest(k); });
    for (size_t i : order) {
        if (std::abs(excess) < 0.5)
            break;
        counters[i].pixels -= shrink ? 1 : -1;
        excess -= shrink ? 1 : -1;
    }
}

// Spaces the stems between the first and the last one of a run, so that equal counters stay equal. Stems and counters
// are rounded one by one; `excess` is how many pixels they then take beyond the room that there is.
void t2_hints::distribute(axis which, std::vector<stem*>& run) const {
    stem &first = *run.front(), &last = *run.back();
    place_run_ends(which, first, last);
    const size_t n = run.size();
    if (n < 3)
        return;

    std::vector<counter> counters = counters_of(which, run);
    double excess = first.at_high - last.at_low;
    for (size_t i = 1; i + 1 < n; ++i)
        excess += run[i]->width;
    for (const counter& c : counters)
        excess += c.pixels;
    const double share = std::trunc(excess / static_cast<double>(counters.size()));
    for (counter& c : counters)
        if (share && c.pixels > share) {
            c.pixels -= share;
            excess -= share;
        }

    if (excess && priv->language_group == 1 && current_group >= 0 && absorb_in_stems(which, run, counters, excess))
        excess = 0;
    if (excess && n == 3 && priv->language_group == 0 && (run[1]->groups & last.groups)) {
        const double step = excess > 0 ? 1 : -1;
        if (last.by == low_edge) {
            counter& larger = counters[counters[1].size > counters[0].size ? 1 : 0];
            larger.pixels -= step;
        } else {
            last.at_low += step;
            last.at_high += step;
        }
        excess = 0;
    }
    absorb_in_counters(counters, excess);

    double at = first.at_high;
    for (size_t i = 1; i + 1 < n; ++i) {
        at += counters[i - 1].pixels;
        run[i]->at_low = at;
        at += run[i]->width;
        run[i]->at_high = at;
    }
}

// ----- points

double t2_hints::device(axis which, int32_t place) const {
    const axis_state& a = axis_of[which];
    if (a.edges.empty())
        return place * a.scale + a.offset;
    for (const edge& e : a.edges)
        if (e.place >= place)
            return e.device - (e.place - place) * e.slope;
    return a.edges.back().device + (place - a.edges.back().place) * a.scale;
}

device_point t2_hints::map_point(int32_t x, int32_t y) const {
    if (!hinting()) {
        const double px = x / unit, py = y / unit;
        return {static_cast<float>(matrix.a * px + matrix.c * py + matrix.tx),
                static_cast<float>(matrix.b * px + matrix.d * py + matrix.ty)};
    }
    double dx = device(x_axis, x), dy = device(y_axis, y);
    const axis_state &ax = axis_of[x_axis], &ay = axis_of[y_axis];
    if (ax.flip)
        dx = -dx;
    if (slant)
        dx += lean.offset + (dy - lean.row) * lean.per_row; // leans with the row where the point has come to lie
    if (ay.flip)
        dy = -dy;
    return upright() ? device_point{static_cast<float>(dx), static_cast<float>(dy)}
                     : device_point{static_cast<float>(dy), static_cast<float>(dx)};
}

device_point t2_hints::displacement(int32_t dx, int32_t dy) const {
    const double x = dx / unit, y = dy / unit;
    return {static_cast<float>(matrix.a * x + matrix.c * y), static_cast<float>(matrix.b * x + matrix.d * y)};
}

} // namespace rip
