#include "rip/fonts/cff/flatten.h"

#include "rip/fonts/cff/type2.h"

#include <algorithm>
#include <cmath>

namespace rip {

namespace {

enum t2_operator : uint8_t {
    no_operator = 0,
    t2_hstem = 1,
    t2_vstem = 3,
    t2_vmoveto = 4,
    t2_rlineto = 5,
    t2_hlineto = 6,
    t2_vlineto = 7,
    t2_rrcurveto = 8,
    t2_escape = 12,
    t2_endchar = 14,
    t2_hstemhm = 18,
    t2_hintmask = 19,
    t2_cntrmask = 20,
    t2_rmoveto = 21,
    t2_hmoveto = 22,
    t2_vstemhm = 23,
    t2_vhcurveto = 30,
    t2_hvcurveto = 31,
    escaped_flex = 35,
};

constexpr int most_pending_operands = 47; // The format allows 48, and the width may need one of them.

int32_t difference(int32_t a, int32_t b) {
    return static_cast<int32_t>(static_cast<uint32_t>(a) - static_cast<uint32_t>(b));
}

template<class Draw> std::optional<float> walk_with(t2_listener& listener, const Draw& draw) {
    t2_machine machine;
    glyph_shape unused;
    machine.listener = &listener;
    return draw(machine, unused) ? std::optional(machine.advance) : std::nullopt;
}

} // namespace

std::optional<float> t2_walk(const cff_font& font, uint32_t glyph, t2_listener& listener) {
    return walk_with(listener, [&](t2_machine& m, glyph_shape& shape) { return m.draw(font, glyph, shape); });
}

std::optional<float> t2_walk(font_bytes charstring, const cff_private& values, t2_listener& listener) {
    return walk_with(listener, [&](t2_machine& m, glyph_shape& shape) { return m.draw(charstring, values, shape); });
}

// ----- writing

void t2_writer::stem(bool vertical, int32_t edge, int32_t width) {
    if (body.empty()) // A later stem would change the length of the masks already written.
        stems[vertical].push_back({edge, width});
}

void t2_writer::mask(bool counter, font_bytes bits) {
    byte_buffer own(bits.begin(), bits.end());
    own.resize((stems[0].size() + stems[1].size() + 7) / 8);
    if (own.empty() || (counter && own == last_counter_mask))
        return;
    end_operator();
    masked = masked || !counter;
    body.push_back(counter ? t2_cntrmask : t2_hintmask);
    body.insert(body.end(), own.begin(), own.end());
    if (counter)
        last_counter_mask = std::move(own);
}

t2_point t2_writer::step_to(t2_point to) {
    const t2_point step{difference(to.x, at.x), difference(to.y, at.y)};
    at = to;
    return step;
}

void t2_writer::end_operator() {
    if (open_op != no_operator)
        body.push_back(static_cast<uint8_t>(open_op));
    open_op = next_op = no_operator;
    operands = 0;
}

// Adds a segment to the open operator where that can take it, and begins a new operator otherwise.
void t2_writer::add(int op, int continued_by, std::initializer_list<int32_t> values) {
    const int count = static_cast<int>(values.size());
    if (op != next_op || operands + count > most_pending_operands) {
        end_operator();
        open_op = op;
    }
    for (int32_t v : values)
        cff_put_fixed(body, v);
    operands += count;
    next_op = continued_by;
}

void t2_writer::move(t2_point to) {
    const t2_point d = step_to(to);
    if (d.y == 0)
        add(t2_hmoveto, no_operator, {d.x});
    else if (d.x == 0)
        add(t2_vmoveto, no_operator, {d.y});
    else
        add(t2_rmoveto, no_operator, {d.x, d.y});
}

void t2_writer::line(t2_point to) {
    const t2_point d = step_to(to);
    if (d.y == 0)
        add(t2_hlineto, t2_vlineto, {d.x});
    else if (d.x == 0)
        add(t2_vlineto, t2_hlineto, {d.y});
    else
        add(t2_rlineto, t2_rlineto, {d.x, d.y});
}

void t2_writer::curve(t2_point first, t2_point second, t2_point to) {
    const t2_point a = step_to(first);
    const t2_point b = step_to(second);
    const t2_point c = step_to(to);
    if (a.y == 0 && c.x == 0)
        add(t2_hvcurveto, t2_vhcurveto, {a.x, b.x, b.y, c.y});
    else if (a.x == 0 && c.y == 0)
        add(t2_vhcurveto, t2_hvcurveto, {a.y, b.x, b.y, c.x});
    else
        add(t2_rrcurveto, t2_rrcurveto, {a.x, a.y, b.x, b.y, c.x, c.y});
}

void t2_writer::flex(std::span<const t2_point, 6> points, int32_t depth) {
    end_operator();
    for (const t2_point& p : points) {
        const t2_point d = step_to(p);
        cff_put_fixed(body, d.x);
        cff_put_fixed(body, d.y);
    }
    cff_put_fixed(body, depth);
    body.insert(body.end(), {t2_escape, escaped_flex});
}

// Each operator counts its edges from 0 again.
void t2_writer::write_stems(byte_buffer& out, bool vertical) const {
    constexpr t2_operator operators[2][2] = {{t2_hstem, t2_vstem}, {t2_hstemhm, t2_vstemhm}};
    constexpr size_t per_operator = most_pending_operands / 2;
    const std::vector<hint>& all = stems[vertical];
    for (size_t first = 0; first < all.size(); first += per_operator) {
        int32_t edge = 0;
        for (size_t i = first; i < std::min(first + per_operator, all.size()); ++i) {
            cff_put_fixed(out, difference(all[i].edge, edge));
            cff_put_fixed(out, all[i].width);
            edge = difference(all[i].edge, difference(0, all[i].width));
        }
        out.push_back(operators[masked][vertical]);
    }
}

byte_buffer t2_writer::finish(float width, const cff_private& values) {
    end_operator();
    byte_buffer out;
    if (width != values.default_width) {
        const double own = std::clamp(double{width} - values.nominal_width, -32767.0, 32767.0);
        cff_put_fixed(out, static_cast<int32_t>(std::lround(own * 65536)));
    }
    write_stems(out, false);
    write_stems(out, true);
    out.insert(out.end(), body.begin(), body.end());
    out.push_back(t2_endchar);
    return out;
}

} // namespace rip
