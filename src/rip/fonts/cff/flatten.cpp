/*
 * Replays Type 2 charstrings to a listener and writes new ones from absolute points and hints.
 * Segments go into a body as they come, each as its distance from the last point, and neighbours
 * share an operator where the format lets them. Stems are kept apart until the end, because their
 * operators depend on whether a hint mask was used. All stems must therefore be given before the
 * first mask or segment, and finishing puts the width, the stems and the body together.
 */
#include "rip/fonts/cff/flatten.h"

#include "rip/fonts/cff/type2.h"

#include <algorithm>
#include <cmath>

namespace rip {

namespace {

constexpr int most_pending_operands = 47; // The format allows 48, and the width may need one of them.

// Unsigned arithmetic makes differences that are too large wrap, where signed overflow would be
// undefined.
int32_t difference(int32_t a, int32_t b) {
    return static_cast<int32_t>(static_cast<uint32_t>(a) - static_cast<uint32_t>(b));
}

// What counts is what the listener hears, so the shape is dropped. The result is the advance, or
// nothing if drawing fails.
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
    // A mask has one bit for each stem, so 9 stems need 2 bytes. Missing bytes are filled with 0
    // and surplus ones cut off.
    own.resize((stems[0].size() + stems[1].size() + 7) / 8);
    if (own.empty() || (counter && drops_repeated_counter_masks && own == last_counter_mask))
        return;
    // The operands of the pending operator are already in the body, so it must be written before
    // the mask.
    end_operator();
    masked = masked || !counter;
    put_operator(body, counter ? charstring_op::cntrmask : charstring_op::hintmask);
    body.insert(body.end(), own.begin(), own.end());
    if (counter)
        last_counter_mask = std::move(own);
}

t2_point t2_writer::step_to(t2_point to) {
    const t2_point step{difference(to.x, at.x), difference(to.y, at.y)};
    at = to;
    return step;
}

// Operators follow their operands, which is why the open one can wait here while further segments
// add to it.
void t2_writer::end_operator() {
    if (open_op != charstring_op::none)
        put_operator(body, open_op);
    open_op = next_op = charstring_op::none;
    operands = 0;
}

// Adds a segment to the open operator where that can take it, and begins a new operator otherwise.
void t2_writer::add(charstring_op op, charstring_op continued_by, std::initializer_list<int32_t> values) {
    const int count = static_cast<int>(values.size());
    // rrcurveto takes six operands for each curve: seven curves make 42, and an eighth would
    // exceed 47 and begins a new operator.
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
        add(charstring_op::hmoveto, charstring_op::none, {d.x});
    else if (d.x == 0)
        add(charstring_op::vmoveto, charstring_op::none, {d.y});
    else
        add(charstring_op::rmoveto, charstring_op::none, {d.x, d.y});
}

void t2_writer::line(t2_point to) {
    const t2_point d = step_to(to);
    if (d.y == 0)
        add(charstring_op::hlineto, charstring_op::vlineto, {d.x});
    else if (d.x == 0)
        add(charstring_op::vlineto, charstring_op::hlineto, {d.y});
    else
        add(charstring_op::rlineto, charstring_op::rlineto, {d.x, d.y});
}

void t2_writer::curve(t2_point first, t2_point second, t2_point to) {
    const t2_point a = step_to(first);
    const t2_point b = step_to(second);
    const t2_point c = step_to(to);
    // This curve starts horizontally and ends vertically, so the next one can join if it starts
    // vertically and ends horizontally.
    if (a.y == 0 && c.x == 0)
        add(charstring_op::hvcurveto, charstring_op::vhcurveto, {a.x, b.x, b.y, c.y});
    else if (a.x == 0 && c.y == 0)
        add(charstring_op::vhcurveto, charstring_op::hvcurveto, {a.y, b.x, b.y, c.x});
    else
        add(charstring_op::rrcurveto, charstring_op::rrcurveto, {a.x, a.y, b.x, b.y, c.x, c.y});
}

void t2_writer::flex(std::span<const t2_point, 6> points, int32_t depth) {
    // Flex takes exactly 13 operands, six steps and the depth, so it can't share an operator with
    // its neighbours.
    end_operator();
    for (const t2_point& p : points) {
        const t2_point d = step_to(p);
        cff_put_fixed(body, d.x);
        cff_put_fixed(body, d.y);
    }
    cff_put_fixed(body, depth);
    put_operator(body, escaped_op::flex);
}

// Each operator counts its edges from 0 again.
void t2_writer::write_stems(byte_buffer& out, bool vertical) const {
    constexpr charstring_op operators[2][2] = {{charstring_op::hstem, charstring_op::vstem},
                                               {charstring_op::hstemhm, charstring_op::vstemhm}};
    // Whole pairs must fit, so 23 stems with 46 operands go to one operator.
    constexpr size_t per_operator = most_pending_operands / 2;
    const std::vector<hint>& all = stems[vertical];
    for (size_t first = 0; first < all.size(); first += per_operator) {
        int32_t edge = 0;
        for (size_t i = first; i < std::min(first + per_operator, all.size()); ++i) {
            // Stems at 100 and 300 with widths 20 and 30 become 100 20 180 30: each edge counts
            // from the far side of the stem before.
            cff_put_fixed(out, difference(all[i].edge, edge));
            cff_put_fixed(out, all[i].width);
            edge = difference(all[i].edge, difference(0, all[i].width));
        }
        put_operator(out, operators[masked][vertical]);
    }
}

byte_buffer t2_writer::finish(float width, const cff_private& values) {
    end_operator();
    byte_buffer out;
    if (width != std::round(values.default_width)) { // The file has both values as whole numbers.
        // With a nominal width of 600, a width of 650 is stored as 50. The limits keep the product
        // with 65536 within int32_t.
        const double own = std::clamp(double{width} - std::round(values.nominal_width), -32767.0, 32767.0);
        cff_put_fixed(out, static_cast<int32_t>(std::lround(own * 65536)));
    }
    // Horizontal stems come first because the bits of the masks count them first. The width has to
    // precede even these, as the first operand of the charstring.
    write_stems(out, false);
    write_stems(out, true);
    out.insert(out.end(), body.begin(), body.end());
    put_operator(out, charstring_op::endchar);
    return out;
}

} // namespace rip
