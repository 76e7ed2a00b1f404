#include "rip/fonts/cff/type1.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {

namespace {

constexpr int most_type1_calls = 10, most_type1_steps = 400'000;
constexpr size_t deepest_stack = 48; // the format's limit is 24, which some fonts exceed

enum : int {
    hstem = 1,
    vstem = 3,
    vmoveto,
    rlineto,
    hlineto,
    vlineto,
    rrcurveto,
    closepath,
    callsubr,
    subr_return,
    hsbw = 13,
    endchar,
    hintmask = 19,
    cntrmask,
    rmoveto,
    hmoveto,
    rcurveline = 24,
    rlinecurve,
    vvcurveto,
    hhcurveto,
    vhcurveto = 30,
    hvcurveto,
};

constexpr int horizontal = 0, vertical = 1;

int32_t type1_fixed(double v) {
    return static_cast<int32_t>(std::clamp(std::round(v * 65536), double{INT32_MIN}, double{INT32_MAX}));
}

constexpr uint32_t bit_of(size_t stem) { return 0x80000000U >> stem; }

} // namespace

static uint16_t next_key(uint16_t key, uint8_t cipher) {
    return static_cast<uint16_t>((cipher + key) * 52845U + 22719);
}

byte_buffer t1_decrypt(font_bytes text, int skip, uint16_t key) {
    if (skip < 0)
        return {text.begin(), text.end()};
    byte_buffer plain;
    plain.reserve(text.size());
    for (uint8_t cipher : text) {
        if (skip-- <= 0)
            plain.push_back(static_cast<uint8_t>(cipher ^ key >> 8));
        key = next_key(key, cipher);
    }
    return plain;
}

byte_buffer t1_encrypt(font_bytes plain, uint16_t key) {
    byte_buffer text;
    text.reserve(plain.size());
    for (uint8_t byte : plain)
        key = next_key(key, text.emplace_back(static_cast<uint8_t>(byte ^ key >> 8)));
    return text;
}

// ----- runs of like operators

void t1_converter::put(double v) { cff_put_fixed(body, type1_fixed(v)); }

void t1_converter::end_run() {
    if (open_op)
        body.push_back(static_cast<uint8_t>(open_op));
    open_op = operands = 0;
}

// Adds operands to the open run, or to a new one where the operator differs or there is no room. `state` is what the
// next element may follow.
void t1_converter::run(int op, std::initializer_list<double> values, int state) {
    const int n = static_cast<int>(values.size());
    if (open_op != op || operands + n > most_operands)
        end_run();
    open_op = op;
    operands += n;
    run_state = state;
    for (double v : values)
        put(v);
}

void t1_converter::begin_segment() {
    if (hints_changed)
        take_snapshot();
    after_flex = false;
    if (!moving)
        return;
    moving = false;
    end_run();
    const double dx = at.x - written.x, dy = at.y - written.y;
    if (dx || !dy)
        put(dx);
    if (dy)
        put(dy);
    body.push_back(dx && dy ? rmoveto : dy ? vmoveto : hmoveto);
    written = subpath = at;
}

void t1_converter::line(double dx, double dy) {
    begin_segment();
    at = written = {at.x + dx, at.y + dy};
    if (dx && dy) {
        if (open_op == rrcurveto && operands + 2 <= most_operands) {
            put(dx);
            put(dy);
            open_op = rcurveline;
            end_run();
        } else {
            run(rlineto, {dx, dy}, 0);
        }
        return;
    }
    // Horizontal and vertical lines take turns; the operator names the first one.
    const int kind = dx ? hlineto : vlineto;
    const bool turns = (open_op == hlineto || open_op == vlineto) && run_state != kind;
    if (!turns)
        end_run();
    run(turns && operands < most_operands ? open_op : kind, {dx ? dx : dy}, kind);
    if (font->ideographic)
        element(kind == vlineto, kind == vlineto ? at.x : at.y, dx ? dx : dy);
}

void t1_converter::curve(const double (&d)[6]) {
    begin_segment();
    const auto [dx1, dy1, dx2, dy2, dx3, dy3] = d;
    at = written = {at.x + dx1 + dx2 + dx3, at.y + dy1 + dy2 + dy3};
    const auto fits = [&](int n) { return operands + n <= most_operands; };
    const bool alternating = open_op == vhcurveto || open_op == hvcurveto;
    // A run of curves that start along the axes in turn ends with the first that doesn't end along one.
    const auto turn = [&](int op, bool flat) {
        const double last = flat ? dx3 : dy3;
        if (flat)
            run(op, {dx1, dx2, dy2, dy3}, vhcurveto);
        else
            run(op, {dy1, dx2, dy2, dx3}, hvcurveto);
        if (last) {
            put(last);
            end_run();
        }
    };
    if (open_op == rlineto && fits(6)) {
        for (double v : d)
            put(v);
        open_op = rlinecurve;
        end_run();
    } else if (open_op == rrcurveto && fits(6)) {
        run(rrcurveto, {dx1, dy1, dx2, dy2, dx3, dy3}, 0);
    } else if (open_op == vvcurveto && !dx1 && !dx3 && fits(4)) {
        run(vvcurveto, {dy1, dx2, dy2, dy3}, 0);
    } else if (open_op == hhcurveto && !dy1 && !dy3 && fits(4)) {
        run(hhcurveto, {dx1, dx2, dy2, dx3}, 0);
    } else if (alternating && run_state == hvcurveto && !dy1 && fits(5)) {
        turn(open_op, true);
    } else if (alternating && run_state == vhcurveto && !dx1 && fits(5)) {
        turn(open_op, false);
    } else {
        end_run();
        if (!dx1)
            turn(vhcurveto, false);
        else if (dy1 && !dx3)
            run(vvcurveto, {dx1, dy1, dx2, dy2, dy3}, 0);
        else if (dy1 && !dy3)
            run(hhcurveto, {dy1, dx1, dx2, dy2, dx3}, 0);
        else if (dy1)
            run(rrcurveto, {dx1, dy1, dx2, dy2, dx3, dy3}, 0);
        else
            turn(hvcurveto, true);
    }
    if (!font->ideographic)
        return;
    // Nearly straight ones count as edges.
    const auto small = [](double a, double b, double c) {
        return std::abs(a) <= 2 && std::abs(b) <= 2 && std::abs(c) <= 2 && std::abs(a + b + c) <= 4;
    };
    const double dx = dx1 + dx2 + dx3, dy = dy1 + dy2 + dy3;
    if (std::abs(dx) > 4 && small(dy1, dy2, dy3))
        element(false, at.y, dx);
    else if (std::abs(dx) <= 4 && small(dx1, dx2, dx3))
        element(true, at.x, dy);
}

void t1_converter::flex(double height) {
    begin_segment();
    double d[12];
    point last = at;
    for (size_t i = 0; i < 6; ++i) {
        const point p = flexed[i + 1]; // the first one is for reference only
        d[i * 2] = p.x - last.x;
        d[i * 2 + 1] = p.y - last.y;
        last = p;
    }
    end_run();
    const auto write = [&](int op, std::initializer_list<double> values) {
        for (double v : values)
            put(v);
        body.push_back(12);
        body.push_back(static_cast<uint8_t>(op));
    };
    double dx = 0, dy = 0;
    for (int i = 0; i < 10; i += 2) {
        dx += d[i];
        dy += d[i + 1];
    }
    const bool flat = std::abs(dx) > std::abs(dy); // how flex1 is read
    if (height == 50 && !d[5] && !d[7] && dy + d[11] == 0 && !d[1] && !d[11])
        write(34, {d[0], d[2], d[3], d[4], d[6], d[8], d[10]});
    else if (height == 50 && !d[5] && !d[7] && dy + d[11] == 0)
        write(36, {d[0], d[1], d[2], d[3], d[4], d[6], d[8], d[9], d[10]});
    else if (height == 50 && (flat ? dy + d[11] : dx + d[10]) == 0)
        write(37, {d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7], d[8], d[9], flat ? d[10] : d[11]});
    else
        write(35, {d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7], d[8], d[9], d[10], d[11], height});
    at = written = last;
}

// ----- hints

void t1_converter::add_stem(int axis, double low, double width) {
    if (!width)
        return;
    if (axis == horizontal && std::abs(width) > 300) {
        // So high a stem means its two edges.
        const double first = width > 0 ? low : low - 20, second = width > 0 ? low + width - 20 : low + width;
        add_stem(axis, first, width > 0 ? 21 : 20);
        add_stem(axis, second, width > 0 ? 20 : 21);
        return;
    }
    low += axis == vertical ? side.x + origin.x : origin.y;
    const stem s{std::min(low, low + width), std::max(low, low + width)};
    std::vector<stem>& all = stems[axis];
    auto known =
        std::find_if(all.begin(), all.end(), [&](const stem& o) { return o.low == s.low && o.high == s.high; });
    if (known == all.end()) {
        if (all.size() >= most_stems || stems[0].size() + stems[1].size() >= 48)
            return;
        known = all.insert(all.end(), s);
    }
    hints_changed = hints_changed || !known->active;
    known->active = true;
}

void t1_converter::three_stems(int axis) {
    if (stack.size() < 6)
        return;
    const double* s = stack.data();
    for (int i = 0; i < 6; i += 2)
        add_stem(axis, s[i], s[i + 1]);
    if (!s[1] || !s[3] || !s[5])
        return;
    uint32_t mask = 0;
    const double shift = axis == vertical ? side.x + origin.x : origin.y;
    for (size_t i = 0; i < stems[axis].size(); ++i)
        for (int k = 0; k < 6; k += 2)
            if (stems[axis][i].low == std::min(s[k], s[k] + s[k + 1]) + shift)
                mask |= bit_of(i);
    own_counters = true;
    counter_groups.push_back(axis == horizontal ? std::array{mask, 0U} : std::array{0U, mask});
}

void t1_converter::take_snapshot() {
    end_run();
    hints_changed = false;
    snapshot now{body.size(), {}};
    for (int axis : {horizontal, vertical})
        for (size_t i = 0; i < stems[axis].size(); ++i)
            if (stems[axis][i].active)
                now.masks[axis] |= bit_of(i);
    if (snapshots.empty() || !std::equal(now.masks, now.masks + 2, snapshots.back().masks))
        snapshots.push_back(now);
}

// Ideographs rarely say which strokes belong together: those whose edges bound one contour do.
void t1_converter::element(bool upright, double place, double length) {
    if (own_counters)
        return;
    edge_search& s = search[upright];
    std::vector<stem>& all = stems[upright];
    for (size_t i = 0; i < all.size(); ++i)
        for (double edge : {all[i].low, all[i].high})
            if (std::abs(edge - place) <= 2) {
                s.used |= bit_of(i);
                s.matched = static_cast<int>(i);
                s.matched_length = length;
                return;
            }
    if (std::abs(length) > 50 && s.matched < 0 && !s.free_length) {
        s.free_at = place;
        s.free_length = length;
    }
    if (s.matched < 0 || !s.free_length || std::abs(s.matched_length + s.free_length) > 15)
        return;
    const stem& like = all[static_cast<size_t>(s.matched)];
    const double width = like.high - like.low, shift = upright ? side.x + origin.x : origin.y;
    const size_t before = all.size();
    add_stem(upright, s.free_at - shift, width);
    if (all.size() > before)
        s.used |= bit_of(before);
    s.free_length = 0;
}

void t1_converter::end_subpath() {
    if (!font->ideographic || own_counters)
        return;
    const double dx = subpath.x - at.x, dy = subpath.y - at.y;
    if (std::abs(dx) < 2 && std::abs(dy) > 10)
        element(true, subpath.x, dy);
    else if (std::abs(dy) < 2 && std::abs(dx) > 10)
        element(false, subpath.y, dx);
    if ((search[0].used || search[1].used) && counter_groups.size() < 63)
        counter_groups.push_back({search[0].used, search[1].used});
    search[0] = search[1] = {};
}

void t1_converter::write_mask(int op, const uint32_t (&masks)[2]) {
    uint64_t bits = 0;
    int count = 0, set = 0;
    for (int axis : {horizontal, vertical})
        for (size_t i = 0; i < stems[axis].size(); ++i)
            if (stems[axis][i].order >= 0) {
                ++count;
                if (masks[axis] & bit_of(i)) {
                    bits |= uint64_t{1} << (63 - stems[axis][i].order);
                    ++set;
                }
            }
    if (op == cntrmask && set < 2)
        return;
    out.push_back(static_cast<uint8_t>(op));
    for (int i = 0; i < count; i += 8)
        out.push_back(static_cast<uint8_t>(bits >> (56 - i)));
}

// Type 2 declares its stems first and then says which are in force.
void t1_converter::finish() {
    end_run();
    out.clear();
    if (width_x != default_width)
        cff_put_fixed(out, type1_fixed(width_x - nominal_width));

    // The baseline holds letters without a stem near it.
    std::vector<stem>& rows = stems[horizontal];
    if (!font->ideographic && !rows.empty() && rows.size() < most_stems &&
        std::all_of(rows.begin(), rows.end(), [](const stem& s) { return s.low > 50; })) {
        for (snapshot& s : snapshots)
            s.masks[horizontal] |= bit_of(rows.size());
        rows.push_back({0, 21});
    }

    uint32_t used[2] = {};
    for (const snapshot& s : snapshots)
        for (int axis : {horizontal, vertical})
            used[axis] |= s.masks[axis];

    // Counters that the font lists itself: pairs of distance and width, a negative width ends a group.
    size_t next = 0;
    for (int axis = 0; axis < 2 && next < counter_data.size(); ++axis) {
        auto left = static_cast<int>(counter_data[next++]);
        double place = axis == vertical ? side.x : 0;
        std::array<uint32_t, 2> group{};
        while (left > 0 && next + 1 < counter_data.size()) {
            const double edge = place + counter_data[next], other = edge + counter_data[next + 1];
            next += 2;
            for (size_t i = 0; i < stems[axis].size(); ++i)
                if (std::abs(stems[axis][i].low - std::min(edge, other)) <= 0.5 &&
                    std::abs(stems[axis][i].high - std::max(edge, other)) <= 0.5)
                    group[static_cast<size_t>(axis)] |= bit_of(i);
            place = other;
            if (other < edge) {
                counter_groups.push_back(group);
                group = {};
                place = axis == vertical ? side.x : 0;
                --left;
            }
        }
    }
    const bool masks = snapshots.size() > 1 || (!counter_groups.empty() && !snapshots.empty());

    int order = 0;
    for (int axis : {horizontal, vertical}) {
        std::vector<stem*> sorted;
        for (size_t i = 0; i < stems[axis].size(); ++i) {
            stems[axis][i].order = -1;
            if (used[axis] & bit_of(i))
                sorted.push_back(&stems[axis][i]);
        }
        std::sort(sorted.begin(), sorted.end(),
                  [](const stem* a, const stem* b) { return a->low != b->low ? a->low < b->low : a->high < b->high; });
        double last = 0;
        int n = 0;
        const int op = axis == horizontal ? masks ? 18 : hstem : masks ? 23 : vstem;
        for (stem* s : sorted) {
            if (n == 23) {
                out.push_back(static_cast<uint8_t>(op));
                last = n = 0;
            }
            s->order = order++;
            cff_put_fixed(out, type1_fixed(s->low - last));
            cff_put_fixed(out, type1_fixed(s->high - s->low));
            last = s->high;
            ++n;
        }
        if (n)
            out.push_back(static_cast<uint8_t>(op));
    }

    for (size_t axis = 0; axis < 2 && masks; ++axis)
        for (size_t i = 0; i < counter_groups.size(); ++i) {
            uint32_t group = counter_groups[i][axis];
            if (!own_counters)
                for (size_t k = i + 1; k < counter_groups.size(); ++k)
                    if (group & counter_groups[k][axis]) {
                        group |= std::exchange(counter_groups[k][axis], 0);
                        k = i;
                    }
            const uint32_t both[2] = {axis ? 0 : group, axis ? group : 0};
            write_mask(cntrmask, both);
        }

    size_t from = 0;
    if (masks)
        for (const snapshot& s : snapshots) {
            out.insert(out.end(), body.begin() + static_cast<ptrdiff_t>(from),
                       body.begin() + static_cast<ptrdiff_t>(s.at));
            write_mask(hintmask, s.masks);
            from = s.at;
        }
    out.insert(out.end(), body.begin() + static_cast<ptrdiff_t>(from), body.end());
    out.push_back(endchar);
}

// ----- OtherSubrs: what PostScript procedures of the font would do

bool t1_converter::other_subroutine(int number, int n) {
    if (n < 0 || static_cast<size_t>(n) > stack.size())
        return false;
    const std::vector<double> a(stack.end() - n, stack.end());
    stack.resize(stack.size() - static_cast<size_t>(n));
    results.clear();
    if (const t1_font::own_call call = font->call_own(number, a, results); call != t1_font::own_call::unknown) {
        std::ranges::reverse(results);
        return call == t1_font::own_call::answered;
    }
    const int blended = number >= 14 && number <= 17 ? number - 13 : number == 18 ? 6 : 0;
    const auto slot = [&](double index) -> double* {
        return index >= 0 && index < 4096
                   ? &(transient.resize(std::max(transient.size(), static_cast<size_t>(index) + 1)),
                       transient)[static_cast<size_t>(index)]
                   : nullptr;
    };
    if (blended) {
        const size_t masters = font->weights.size(), count = static_cast<size_t>(blended);
        if (!masters || a.size() < count * masters)
            return false;
        for (size_t i = count; i-- > 0;) {
            double v = a[i];
            for (size_t m = 1; m < masters; ++m)
                v += a[count + i * (masters - 1) + m - 1] * font->weights[m];
            results.push_back(v);
        }
        return true;
    }
    switch (number) {
    case 0: // ends a flex
        if (n < 3 || flexed.size() != 7)
            return false;
        flexing = false;
        at = flex_start;
        flex(a[0]);
        flexed.clear();
        after_flex = true;
        results = {a[2], a[1]};
        return true;
    case 1:
        begin_segment();
        flexing = true;
        flexed.clear();
        flex_start = at;
        return true;
    case 2:
        if (!flexing || flexed.size() >= 7)
            return false;
        flexed.push_back(at);
        return true;
    case 3: // new hints follow
        for (std::vector<stem>& all : stems)
            for (stem& s : all)
                s.active = false;
        hints_changed = true;
        results = {n ? a[0] : 3};
        return true;
    case 12:
    case 13:
        if (n > 22)
            return false;
        counter_data.insert(counter_data.begin(), a.begin(), a.end()); // a long list comes from its end
        own_counters = true;
        stack.clear();
        return true;
    case 19:
        for (size_t i = 0; n && i < font->weights.size(); ++i)
            if (double* place = slot(a[0] + static_cast<double>(i)))
                *place = font->weights[i];
        return true;
    case 20:
    case 21:
    case 22:
    case 23:
        if (n != 2)
            return false;
        results = {number == 20   ? a[0] + a[1]
                   : number == 21 ? a[0] - a[1]
                   : number == 22 ? a[0] * a[1]
                   : a[1]         ? a[0] / a[1]
                                  : 0};
        return true;
    case 24:
        if (double* place = n == 2 ? slot(a[1]) : nullptr)
            *place = a[0];
        return n == 2;
    case 25:
        if (const double* place = n == 1 ? slot(a[0]) : nullptr)
            results = {*place};
        return n == 1;
    case 27:
        if (n != 4)
            return false;
        results = {a[2] <= a[3] ? a[0] : a[1]};
        return true;
    case 28:
        results = {0.5};
        return true; // any number does; the same one keeps pages alike
    default:
        results.assign(a.rbegin(), a.rend());
        return true;
    }
}

// ----- the interpreter

bool t1_converter::accents(int depth) {
    if (stack.size() < 5 || accent)
        return false;
    const double asb = stack[0], adx = stack[1], ady = stack[2];
    const int base = static_cast<int>(stack[3]), mark = static_cast<int>(stack[4]);
    const float wx = width_x, wy = width_y;
    const point own = side;
    accent = true;
    const auto part = [&](int code, point from) {
        stack.clear();
        origin = from;
        done = false;
        for (std::vector<stem>& all : stems)
            for (stem& s : all)
                s.active = false;
        const byte_buffer glyph = font->standard_glyph(code);
        return !glyph.empty() && execute(glyph, depth + 1);
    };
    const bool fine = part(mark, {own.x + adx - asb, ady}) && part(base, {0, 0});
    width_x = wx;
    width_y = wy;
    done = true;
    return fine;
}

bool t1_converter::escape(int op, int depth) {
    switch (op) {
    case 0:
        return true; // dotsection
    case 1:
        three_stems(vertical);
        break;
    case 2:
        three_stems(horizontal);
        break;
    case 6:
        return accents(depth);
    case 7: // sbw
        if (stack.size() < 4)
            return false;
        side = {stack[0], stack[1]};
        width_x = static_cast<float>(stack[2]);
        width_y = static_cast<float>(stack[3]);
        at = {origin.x + side.x, origin.y + side.y};
        moving = true;
        break;
    case 12: {
        if (stack.size() < 2)
            return false;
        const double by = top();
        stack.pop_back();
        stack.back() = by ? stack.back() / by : 0;
        return true;
    }
    case 16: {
        if (stack.size() < 2)
            return false;
        const int number = static_cast<int>(std::clamp(top(), -1.0, 1e6)),
                  n = static_cast<int>(std::clamp(top(1), -1.0, 1e6));
        stack.resize(stack.size() - 2);
        return other_subroutine(number, n);
    }
    case 17:
        stack.push_back(results.empty() ? 0 : results.back());
        if (!results.empty())
            results.pop_back();
        return true;
    case 33:
        if (stack.size() < 2)
            return false;
        if (!after_flex) {
            at = {origin.x + top(1), origin.y + top()};
            moving = true;
        }
        break;
    default:
        return false;
    }
    stack.clear();
    return true;
}

bool t1_converter::execute(font_bytes code, int depth) {
    if (depth > most_type1_calls)
        return false;
    const uint8_t *p = code.data(), *const end = p + code.size();
    while (p < end) {
        const int b = *p++;
        if (b >= 32) {
            if (stack.size() >= deepest_stack)
                return false;
            if (b <= 246) {
                stack.push_back(b - 139);
            } else if (b < 255) {
                const int low = p < end ? *p++ : 0;
                stack.push_back(b <= 250 ? (b - 247) * 256 + low + 108 : -(b - 251) * 256 - low - 108);
            } else {
                if (end - p < 4)
                    return false;
                stack.push_back(get_be32(p));
                p += 4;
            }
            continue;
        }
        if (++steps > most_type1_steps)
            return false;
        const size_t n = stack.size();
        const auto s = [&](size_t i) { return i < n ? stack[i] : 0; };
        const auto move = [&](double dx, double dy) {
            at.x += dx;
            at.y += dy;
            moving = moving || !flexing;
        };
        switch (b) {
        case hstem:
            add_stem(horizontal, s(0), s(1));
            break;
        case vstem:
            add_stem(vertical, s(0), s(1));
            break;
        case vmoveto:
            move(0, s(n - 1));
            break;
        case hmoveto:
            move(s(n - 1), 0);
            break;
        case rmoveto:
            move(s(n - 2), s(n - 1));
            break;
        case rlineto:
            line(s(0), s(1));
            break;
        case hlineto:
            line(s(0), 0);
            break;
        case vlineto:
            line(0, s(0));
            break;
        case rrcurveto:
            curve({s(0), s(1), s(2), s(3), s(4), s(5)});
            break;
        case vhcurveto:
            curve({0, s(0), s(1), s(2), s(3), 0});
            break;
        case hvcurveto:
            curve({s(0), 0, s(1), s(2), 0, s(3)});
            break;
        case closepath:
            end_subpath();
            moving = true; // Type 2 closes by itself; the current point stays
            break;
        case hsbw:
            side = {s(0), 0};
            width_x = static_cast<float>(s(1));
            width_y = 0;
            at = {origin.x + side.x, origin.y};
            moving = true;
            break;
        case callsubr: {
            if (!n)
                return false;
            const byte_buffer called = font->subroutine(static_cast<int>(std::clamp(top(), -1.0, 1e6)));
            stack.pop_back();
            if (called.empty() || !execute(called, depth + 1))
                return false;
            if (done)
                return true;
            continue;
        }
        case subr_return:
            return true;
        case endchar:
            done = true;
            return true;
        case 12:
            if (p == end || !escape(*p++, depth))
                return false;
            if (done)
                return true;
            continue;
        default:
            break;
        }
        stack.clear();
    }
    return true;
}

bool t1_converter::convert(t1_font& f, font_bytes charstring) {
    font = &f;
    body.clear();
    stack.clear();
    results.clear();
    transient.clear();
    flexed.clear();
    snapshots.clear();
    counter_data.clear();
    counter_groups.clear();
    for (std::vector<stem>& all : stems)
        all.clear();
    search[0] = search[1] = {};
    at = written = origin = side = subpath = {};
    open_op = run_state = operands = steps = 0;
    moving = true;
    flexing = after_flex = hints_changed = done = accent = own_counters = false;
    width_x = width_y = 0;
    const bool fine = execute(charstring, 0);
    finish();
    return fine;
}

} // namespace rip
