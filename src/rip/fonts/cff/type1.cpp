/*
 * Converts Type 1 charstrings to Type 2, and encrypts and decrypts Type 1 data. convert() resets
 * the state and runs execute(), which interprets the charstring on a stack. Lines, curves and
 * flexes go to `body`, where neighbours that can share an operator are joined in a run, while
 * hints collect in `stems`, and `snapshots` note from which position in `body` a set of them is in
 * force. As Type 2 wants its stems ahead of the path, finish() comes last: it writes the width,
 * the stems and the masks to `out` and copies the pieces of `body` in between.
 */
#include "rip/fonts/cff/type1.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

namespace rip {

namespace {

// These bound the nesting and the work, so that a subroutine that calls itself makes the
// conversion fail instead of running on.
constexpr int most_type1_calls = 10, most_type1_steps = 400'000;
// Handling this many bytes or numbers at once counts as a further step.
constexpr size_t type1_row_of_work = 64;
constexpr size_t deepest_stack = 48; // the format's limit is 24, which some fonts exceed

// The OtherSubrs whose meanings are fixed.
enum other_subr : int {
    end_flex = 0,
    begin_flex,
    flex_point,
    replace_hints,
    more_counters = 12,
    last_counters,
    blend_one, // The next three blend two, three and four values.
    blend_four = 17,
    blend_six,
    // The numbers count on from 18, so this is 19, get_transient is 25 and random_number is 28.
    store_weights,
    add_numbers,
    subtract_numbers,
    multiply_numbers,
    divide_numbers,
    put_transient,
    get_transient,
    choose_number = 27,
    random_number,
};

// The clamp comes before the cast, since converting a double that doesn't fit an int is undefined.
// A count of -5 becomes -1 and can still be refused as negative.
int small_count(double v) { return static_cast<int>(std::clamp(v, -1.0, 1e6)); }

constexpr int horizontal = 0, vertical = 1;

// Rounds to 16.16, so 0.5 becomes 32768, and values out of range stop at the nearest limit.
int32_t type1_fixed(double v) {
    return static_cast<int32_t>(std::clamp(std::round(v * 65536), double{INT32_MIN}, double{INT32_MAX}));
}

// Stem 0 has the highest bit. The index must stay below 32, as a longer shift is undefined.
constexpr uint32_t bit_of(size_t stem) { return 0x80000000U >> stem; }

} // namespace

// The key advances by the encrypted byte, which both directions have at hand, so decryption and
// encryption can share this step.
static uint16_t next_key(uint16_t key, uint8_t cipher) {
    return static_cast<uint16_t>((cipher + key) * 52845U + 22719);
}

byte_buffer t1_decrypt(font_bytes text, int skip, uint16_t key) {
    // A negative skip means that the text isn't encrypted at all.
    if (skip < 0)
        return {text.begin(), text.end()};
    byte_buffer plain;
    plain.reserve(text.size());
    for (uint8_t cipher : text) {
        if (skip-- <= 0)
            plain.push_back(static_cast<uint8_t>(cipher ^ key >> 8));
        // Skipped bytes advance the key too, because the key for a byte depends on the encrypted
        // bytes before it.
        key = next_key(key, cipher);
    }
    return plain;
}

// Adds no leading bytes. If the reader is to skip some, they must already stand at the start of
// `plain`.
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
    // Operators follow their operands, so one that is shared by a run can be written only now.
    // Without an open run this does nothing.
    if (open_op != charstring_op::none)
        put_operator(body, open_op);
    open_op = charstring_op::none;
    operands = 0;
}

// Adds operands to the open run, or to a new one where the operator differs or there is no room. `state` is what the
// next element may follow.
void t1_converter::run(charstring_op op, std::initializer_list<double> values, charstring_op state) {
    const int n = static_cast<int>(values.size());
    // The operands are written at once and the operator when the run ends: the lines (10, 20) and
    // (30, 40) become 10 20 30 40 rlineto.
    if (open_op != op || operands + n > most_operands)
        end_run();
    open_op = op;
    operands += n;
    run_state = state;
    for (double v : values)
        put(v);
}

// Must come before each drawn segment and before `at` changes. Moves are held back until here, so
// that several in a row become a single one, from the last written point to the current one. The
// snapshot is taken ahead of that move, which places a new hint mask before the contour and not
// inside its first operator.
void t1_converter::begin_segment() {
    if (hints_changed)
        take_snapshot();
    after_flex = false;
    if (!moving)
        return;
    moving = false;
    end_run();
    const double dx = at.x - written.x, dy = at.y - written.y;
    // A move by nothing still writes 0 hmoveto, because a contour in Type 2 has to begin with a
    // move.
    if (dx || !dy)
        put(dx);
    if (dy)
        put(dy);
    if (dx && dy)
        put_operator(body, charstring_op::rmoveto);
    else
        put_operator(body, dy ? charstring_op::vmoveto : charstring_op::hmoveto);
    written = subpath = at;
}

void t1_converter::line(double dx, double dy) {
    using enum charstring_op;
    begin_segment();
    at = written = {at.x + dx, at.y + dy};
    if (dx && dy) {
        // A run of curves can take one line at its end, which turns the operator into rcurveline
        // and closes the run.
        if (open_op == rrcurveto && operands + 2 <= most_operands) {
            put(dx);
            put(dy);
            open_op = rcurveline;
            end_run();
        } else {
            run(rlineto, {dx, dy});
        }
        return;
    }
    // Horizontal and vertical lines take turns; the operator names the first one.
    const charstring_op kind = dx ? hlineto : vlineto;
    // `open_op` is the direction of the run's first line and `run_state` that of its latest. Lines
    // of 10 across, 20 up and 30 across become 10 20 30 hlineto, but two horizontal lines in a row
    // need two operators. A line without length counts as vertical.
    const bool turns = (open_op == hlineto || open_op == vlineto) && run_state != kind;
    if (!turns)
        end_run();
    run(turns && operands < most_operands ? open_op : kind, {dx ? dx : dy}, kind);
    if (font->ideographic)
        element(kind == vlineto, kind == vlineto ? at.x : at.y, dx ? dx : dy);
}

void t1_converter::curve(const double (&d)[6]) {
    using enum charstring_op;
    begin_segment();
    const auto [dx1, dy1, dx2, dy2, dx3, dy3] = d;
    at = written = {at.x + dx1 + dx2 + dx3, at.y + dy1 + dy2 + dy3};
    const auto fits = [&](int n) { return operands + n <= most_operands; };
    const bool alternating = open_op == vhcurveto || open_op == hvcurveto;
    // A run of curves that start along the axes in turn ends with the first that doesn't end along one.
    const auto turn = [&](charstring_op op, bool flat) {
        // A flat start leaves out dy1 and expects to end upright, with dx3 at 0; a start straight
        // up leaves out dx1 and expects dy3 to be 0.
        const double last = flat ? dx3 : dy3;
        if (flat)
            run(op, {dx1, dx2, dy2, dy3}, vhcurveto);
        else
            run(op, {dy1, dx2, dy2, dx3}, hvcurveto);
        // The difference that was expected to be 0 follows as a fifth operand. The operator allows
        // this for its last curve alone, so the run must end. This is why the callers ask for room
        // for five.
        if (last) {
            put(last);
            end_run();
        }
    };
    // A run of lines can likewise take one curve at its end, as rlinecurve.
    if (open_op == rlineto && fits(6)) {
        for (double v : d)
            put(v);
        open_op = rlinecurve;
        end_run();
    } else if (open_op == rrcurveto && fits(6)) {
        run(rrcurveto, {dx1, dy1, dx2, dy2, dx3, dy3});
    } else if (open_op == vvcurveto && !dx1 && !dx3 && fits(4)) {
        run(vvcurveto, {dy1, dx2, dy2, dy3});
    } else if (open_op == hhcurveto && !dy1 && !dy3 && fits(4)) {
        run(hhcurveto, {dx1, dx2, dy2, dx3});
    } else if (alternating && run_state == hvcurveto && !dy1 && fits(5)) {
        turn(open_op, true);
    } else if (alternating && run_state == vhcurveto && !dx1 && fits(5)) {
        turn(open_op, false);
    } else {
        end_run();
        // The differences that are 0 decide the operator of a new run. vvcurveto and hhcurveto
        // accept a sideways start, dx1 or dy1, for their first curve, as an extra operand in
        // front. Curves that join such a run above must therefore have a 0 there.
        if (!dx1)
            turn(vhcurveto, false);
        else if (dy1 && !dx3)
            run(vvcurveto, {dx1, dy1, dx2, dy2, dy3});
        else if (dy1 && !dy3)
            run(hhcurveto, {dy1, dx1, dx2, dy2, dx3});
        else if (dy1)
            run(rrcurveto, {dx1, dy1, dx2, dy2, dx3, dy3});
        else
            turn(hvcurveto, true);
    }
    if (!font->ideographic)
        return;
    // Nearly straight ones count as edges.
    const auto small = [](double a, double b, double c) {
        return std::abs(a) <= 2 && std::abs(b) <= 2 && std::abs(c) <= 2 && std::abs(a + b + c) <= 4;
    };
    // A curve with dx of 100 and dy of 1, -1 and 2 passes as a horizontal edge. `at` has already
    // moved, so the edge's place is that of the curve's end.
    const double dx = dx1 + dx2 + dx3, dy = dy1 + dy2 + dy3;
    if (std::abs(dx) > 4 && small(dy1, dy2, dy3))
        element(false, at.y, dx);
    else if (std::abs(dx) <= 4 && small(dx1, dx2, dx3))
        element(true, at.x, dy);
}

void t1_converter::flex(double height) {
    begin_segment();
    double d[12];
    // The caller has put `at` back to where the flex began, so the first difference counts from
    // there.
    point last = at;
    for (size_t i = 0; i < 6; ++i) {
        const point p = flexed[i + 1]; // the first one is for reference only
        d[i * 2] = p.x - last.x;
        d[i * 2 + 1] = p.y - last.y;
        last = p;
    }
    end_run();
    const auto write = [&](escaped_op op, std::initializer_list<double> values) {
        for (double v : values)
            put(v);
        put_operator(body, op);
    };
    // The sums leave out the sixth pair, because flex1 stores just one of its coordinates and its
    // reader derives the other from these five.
    double dx = 0, dy = 0;
    for (int i = 0; i < 10; i += 2) {
        dx += d[i];
        dy += d[i + 1];
    }
    const bool flat = std::abs(dx) > std::abs(dy); // how flex1 is read
    // The shorter forms have no operand for the flex height and imply 50, so another height needs
    // the full operator. They are tried from the shortest on: vertical differences of 0, 5, 0, 0,
    // -5 and 0 end at the starting height and fit hflex.
    if (height == 50 && !d[5] && !d[7] && dy + d[11] == 0 && !d[1] && !d[11])
        write(escaped_op::hflex, {d[0], d[2], d[3], d[4], d[6], d[8], d[10]});
    else if (height == 50 && !d[5] && !d[7] && dy + d[11] == 0)
        write(escaped_op::hflex1, {d[0], d[1], d[2], d[3], d[4], d[6], d[8], d[9], d[10]});
    else if (height == 50 && (flat ? dy + d[11] : dx + d[10]) == 0)
        write(escaped_op::flex1, {d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7], d[8], d[9], flat ? d[10] : d[11]});
    else
        write(escaped_op::flex, {d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7], d[8], d[9], d[10], d[11], height});
    at = written = last;
}

// ----- hints

void t1_converter::add_stem(int axis, double low, double width) {
    if (!width)
        return;
    // A stem from 0 to 700 becomes one from 0 to 21 and one from 680 to 700, whichever end it is
    // given from. write_stems() can recognise edges by these two widths.
    if (axis == horizontal && std::abs(width) > 300) {
        // So high a stem means its two edges.
        const double first = width > 0 ? low : low - 20, second = width > 0 ? low + width - 20 : low + width;
        add_stem(axis, first, width > 0 ? 21 : 20);
        add_stem(axis, second, width > 0 ? 20 : 21);
        return;
    }
    // Hints count from the side bearing, and in an accented character from the part's origin.
    // Stems are stored in the coordinates of the outline, so that element() can compare them with
    // its edges.
    low += axis == vertical ? side.x + origin.x : origin.y;
    const stem s{std::min(low, low + width), std::max(low, low + width)};
    std::vector<stem>& all = stems[axis];
    auto known =
        std::find_if(all.begin(), all.end(), [&](const stem& o) { return o.low == s.low && o.high == s.high; });
    if (known == all.end()) {
        // A stem beyond these limits is dropped, and the glyph goes on without it. The masks have
        // one bit for each stem and depend on the limit.
        if (all.size() >= most_stems || stems[0].size() + stems[1].size() >= 48)
            return;
        known = all.insert(all.end(), s);
    }
    // Declaring a stem that is already in force changes nothing and calls for no new snapshot.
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
    // add_stem() doesn't tell where it put a stem, so the three are found again by their lower
    // edges, with the same shift added.
    for (size_t i = 0; i < stems[axis].size(); ++i)
        for (int k = 0; k < 6; k += 2)
            if (stems[axis][i].low == std::min(s[k], s[k] + s[k + 1]) + shift)
                mask |= bit_of(i);
    // From here on element() and end_subpath() stop guessing, as the font has named its counters
    // itself.
    own_counters = true;
    // Each change of hints repeats the operator.
    const std::array group = axis == horizontal ? std::array{mask, 0U} : std::array{0U, mask};
    if (std::ranges::find(counter_groups, group) == counter_groups.end())
        counter_groups.push_back(group);
}

void t1_converter::take_snapshot() {
    // The run must end before the position is taken, or a mask would come between operands and
    // their operator.
    end_run();
    hints_changed = false;
    snapshot now{body.size(), {}};
    for (int axis : {horizontal, vertical})
        for (size_t i = 0; i < stems[axis].size(); ++i)
            if (stems[axis][i].active)
                now.masks[axis] |= bit_of(i);
    // A replacement of hints that leads to the same stems as before needs no second mask.
    if (snapshots.empty() || !std::equal(now.masks, now.masks + 2, snapshots.back().masks))
        snapshots.push_back(now);
}

// Ideographs rarely say which strokes belong together: those whose edges bound one contour do.
void t1_converter::element(bool upright, double place, double length) {
    if (own_counters)
        return;
    constexpr double near = 2, near_guess = 15, long_edge = 50;
    edge_search& s = search[upright];
    std::vector<stem>& all = stems[upright];
    // A stem found by an edge also joins the latest snapshot, since it may not have been active
    // when that was taken.
    const auto use = [&](size_t i) {
        s.used |= bit_of(i);
        if (!snapshots.empty())
            snapshots.back().masks[upright] |= bit_of(i);
    };
    // The upper edge of a guessed stem is uncertain, so it may lie further off than others.
    const auto found = std::ranges::find_if(all, [&](const stem& o) {
        return std::abs(o.low - place) <= near || std::abs(o.high - place) <= (o.guessed_high ? near_guess : near);
    });
    if (found != all.end()) {
        // The outline corrects the guess: for a stem guessed from 100 to 140, an edge at 150 lies
        // within 15 of the top and moves it to 150.
        if (found->guessed_high && std::abs(found->low - place) > near && place > found->low) {
            found->high = place;
            found->guessed_high = false;
        }
        s.matched = static_cast<int>(found - all.begin());
        s.matched_length = length;
        use(static_cast<size_t>(s.matched));
    } else if (std::abs(length) > long_edge && s.matched < 0 && !s.free_length) {
        s.free_at = place;
        s.free_length = length;
    }
    // Two edges of one length that run in opposite directions are alike.
    if (s.matched < 0 || !s.free_length || std::abs(s.matched_length + s.free_length) > 15)
        return;
    const stem& like = all[static_cast<size_t>(s.matched)];
    // The width is taken before add_stem() is called, because a new element may move the list and
    // leave `like` dangling. The shift is taken off below since add_stem() adds it again.
    const double width = like.high - like.low, shift = upright ? side.x + origin.x : origin.y;
    const size_t before = all.size();
    add_stem(upright, s.free_at - shift, width);
    // The list doesn't grow if the stem was known or there was no room, and then there is nothing
    // to mark as guessed.
    if (all.size() > before) {
        all[before].guessed_high = true;
        use(before);
    }
    s.free_length = 0;
}

void t1_converter::end_subpath() {
    if (!font->ideographic || own_counters)
        return;
    // Closing a contour draws a straight line back to its start, which can be an edge of a stroke
    // like any other.
    const double dx = subpath.x - at.x, dy = subpath.y - at.y;
    if (std::abs(dx) < 2 && std::abs(dy) > 10)
        element(true, subpath.x, dy);
    else if (std::abs(dy) < 2 && std::abs(dx) > 10)
        element(false, subpath.y, dx);
    // The stems that one contour touched form one counter group, and the next contour starts its
    // search afresh.
    if ((search[0].used || search[1].used) && counter_groups.size() < 63)
        counter_groups.push_back({search[0].used, search[1].used});
    search[0] = search[1] = {};
}

// Needs the order that write_stems() gives, as bits follow the order in which stems were written.
// Stems that weren't written have a negative order and take no bit.
void t1_converter::write_mask(charstring_op op, const uint32_t (&masks)[2]) {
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
    // A counter lies between stems, so a group with fewer than two says nothing.
    if (op == charstring_op::cntrmask && set < 2)
        return;
    put_operator(out, op);
    // The mask fills whole bytes from the top: ten stems take two bytes, with the last six bits 0.
    for (int i = 0; i < count; i += 8)
        out.push_back(static_cast<uint8_t>(bits >> (56 - i)));
}

// Counters that the font lists itself: pairs of distance and width, a negative width ends a group.
void t1_converter::read_listed_counters() {
    size_t next = 0;
    for (int axis = 0; axis < 2 && next < counter_data.size(); ++axis) {
        // Each axis begins with its number of groups.
        auto left = small_count(counter_data[next++]);
        double place = axis == vertical ? side.x : 0;
        std::array<uint32_t, 2> group{};
        while (left > 0 && next + 1 < counter_data.size()) {
            // Distances count from the end of the stem before. For horizontal stems, 1, 100, 20,
            // 200, -20 describes one group: 100 to 120, then from 120 on to 320 and back to 300,
            // where the negative width ends it.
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
}

// Only the stems that were in force for some segment are written, in ascending order.
void t1_converter::write_stems(bool with_masks) {
    using enum charstring_op;
    // The second row is for glyphs with masks, which Type 2 announces by these operators.
    constexpr charstring_op operators[2][2] = {{hstem, vstem}, {hstemhm, vstemhm}};
    constexpr int stems_per_operator = 23;
    uint32_t used[2] = {};
    for (const snapshot& s : snapshots)
        for (int axis : {horizontal, vertical})
            used[axis] |= s.masks[axis];

    // The order runs on from the horizontal to the vertical stems, as the bits of a mask do.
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
        const charstring_op op = operators[with_masks][axis];
        for (stem* s : sorted) {
            // These are 46 operands, which together with a width in front stay within the 48 that
            // Type 2 allows.
            if (n == stems_per_operator) {
                put_operator(out, op);
                // Within an operator each stem counts from the edge before it, but the first one
                // counts from 0.
                last = 0;
                n = 0;
            }
            s->order = order++;
            const double width = s->high - s->low;
            // Type 2 marks a single edge by a width of -20 or -21, so such a stem is written from
            // its top down: 680 to 700 becomes 700 -20.
            const bool is_edge = has_edges_by_width && axis == horizontal && (width == 20 || width == 21);
            const double first = is_edge ? s->high : s->low, second = is_edge ? s->low : s->high;
            cff_put_fixed(out, type1_fixed(first - last));
            cff_put_fixed(out, type1_fixed(second - first));
            last = second;
            ++n;
        }
        if (n)
            put_operator(out, op);
    }
}

// Groups that were found in the outline are joined where they share a stem.
void t1_converter::write_counter_masks() {
    for (size_t axis = 0; axis < 2; ++axis)
        for (size_t i = 0; i < counter_groups.size(); ++i) {
            uint32_t group = counter_groups[i][axis];
            if (!own_counters)
                for (size_t k = i + 1; k < counter_groups.size(); ++k)
                    if (group & counter_groups[k][axis]) {
                        group |= std::exchange(counter_groups[k][axis], 0);
                        // The joined group may now touch one that was passed over, so the search
                        // starts again behind i. With groups of stems 1 2, 3 4 and 2 3, the first
                        // takes in the third and only then shares stem 3 with the second. Groups
                        // that were taken in are left at 0, and write_mask() leaves those out.
                        k = i;
                    }
            const uint32_t both[2] = {axis ? 0 : group, axis ? group : 0};
            write_mask(charstring_op::cntrmask, both);
        }
}

// Type 2 declares its stems first and then says which are in force.
void t1_converter::finish() {
    end_run();
    out.clear();
    // A width that equals the default is left out, and another is written as its difference from
    // the nominal width.
    if (width_x != default_width)
        cff_put_fixed(out, type1_fixed(width_x - nominal_width));

    // The baseline holds letters without a stem near it.
    std::vector<stem>& rows = stems[horizontal];
    if (!font->ideographic && !rows.empty() && rows.size() < most_stems &&
        std::all_of(rows.begin(), rows.end(), [](const stem& s) { return s.low > 50; })) {
        // The bit is that of the stem added below, so it must be worked out before the list grows.
        for (snapshot& s : snapshots)
            s.masks[horizontal] |= bit_of(rows.size());
        rows.push_back({0, 21});
    }

    // This may add counter groups, so it precedes the decision about masks. The stems come next
    // because they fix the order of the mask bits.
    read_listed_counters();
    // With a single set of hints and no counters, the stems that are written are in force
    // throughout and need no mask.
    const bool masks = snapshots.size() > 1 || (!counter_groups.empty() && !snapshots.empty());

    write_stems(masks);
    if (masks)
        write_counter_masks();

    size_t from = 0;
    if (masks)
        for (const snapshot& s : snapshots) {
            out.insert(out.end(), body.begin() + static_cast<ptrdiff_t>(from),
                       body.begin() + static_cast<ptrdiff_t>(s.at));
            write_mask(charstring_op::hintmask, s.masks);
            from = s.at;
        }
    out.insert(out.end(), body.begin() + static_cast<ptrdiff_t>(from), body.end());
    put_operator(out, charstring_op::endchar);
}

// ----- OtherSubrs: what PostScript procedures of the font would do

bool t1_converter::other_subroutine(int number, int n) {
    if (n < 0 || static_cast<size_t>(n) > stack.size())
        return false;
    const std::vector<double> a(stack.end() - n, stack.end());
    stack.resize(stack.size() - static_cast<size_t>(n));
    results.clear();
    // The font's own procedures come before the fixed meanings below. `pop` takes from the back of
    // `results`, so the list is reversed to hand out its first number first.
    if (const t1_font::own_call call = font->call_own(number, a, results); call != t1_font::own_call::unknown) {
        std::ranges::reverse(results);
        return call == t1_font::own_call::answered;
    }
    switch (number) {
    case end_flex:
        if (n < 3 || flexed.size() != 7)
            return false;
        flexing = false;
        // The moves inside the flex have carried `at` along, and flex() needs the point where it
        // began.
        at = flex_start;
        flex(a[0]);
        flexed.clear();
        after_flex = true;
        // The arguments are the height and the end point's x and y. The two pops give back x and
        // then y, as setcurrentpoint expects them.
        results = {a[2], a[1]};
        return true;
    case begin_flex:
        // A pending move must be written before the flex starts, because the moves that follow
        // only collect points.
        begin_segment();
        flexing = true;
        flexed.clear();
        flex_start = at;
        return true;
    case flex_point:
        if (!flexing || flexed.size() >= 7)
            return false;
        flexed.push_back(at);
        return true;
    case replace_hints:
        for (std::vector<stem>& all : stems)
            for (stem& s : all)
                s.active = false;
        hints_changed = true;
        // The charstring pops this as the number of the subroutine to call next. By convention
        // subroutine 3 does nothing.
        results = {n ? a[0] : 3};
        return true;
    case more_counters:
    case last_counters:
        if (n > 22)
            return false;
        counter_data.insert(counter_data.begin(), a.begin(), a.end()); // a long list comes from its end
        count_work(counter_data.size());
        own_counters = true;
        stack.clear();
        return true;
    case blend_six:
        return blend(6, a);
    default:
        if (number >= blend_one && number <= blend_four)
            return blend(static_cast<size_t>(number - blend_one + 1), a);
        return calculate(number, a);
    }
}

// The arguments are `count` values of the first master, and then for each value how the other masters differ.
bool t1_converter::blend(size_t count, std::span<const double> a) {
    const size_t masters = font->weights.size();
    if (!masters || a.size() < count * masters)
        return false;
    for (size_t i = count; i-- > 0;) {
        // With weights of 0.25 and 0.75, the arguments 100 200 10 20 give 100 + 7.5 and 200 + 15.
        // The first master's weight isn't needed, as the others are given as differences from it.
        // The last value is stored first, so that pops return them in order.
        double v = a[i];
        for (size_t m = 1; m < masters; ++m)
            v += a[count + i * (masters - 1) + m - 1] * font->weights[m];
        results.push_back(v);
    }
    return true;
}

// The arithmetic of multiple-master fonts. An OtherSubr that nobody knows hands its arguments back.
bool t1_converter::calculate(int number, std::span<const double> a) {
    const auto slot = [this](double index) -> double* {
        // Written this way round, the test refuses NaN as well. The array grows on demand, so a
        // pointer holds only until the next call.
        if (!(index >= 0 && index < 4096))
            return nullptr;
        const auto place = static_cast<size_t>(index);
        transient.resize(std::max(transient.size(), place + 1));
        return &transient[place];
    };
    const auto binary = [&](auto result) {
        if (a.size() == 2)
            results = {result(a[0], a[1])};
        return a.size() == 2;
    };
    switch (number) {
    case store_weights:
        for (size_t i = 0; !a.empty() && i < font->weights.size(); ++i)
            if (double* place = slot(a[0] + static_cast<double>(i)))
                *place = font->weights[i];
        return true;
    case add_numbers:
        return binary(std::plus());
    case subtract_numbers:
        return binary(std::minus());
    case multiply_numbers:
        return binary(std::multiplies());
    case divide_numbers:
        return binary([](double x, double y) { return y ? x / y : 0; });
    case put_transient:
        if (double* place = a.size() == 2 ? slot(a[1]) : nullptr)
            *place = a[0];
        return a.size() == 2;
    case get_transient:
        if (const double* place = a.size() == 1 ? slot(a[0]) : nullptr)
            results = {*place};
        return a.size() == 1;
    case choose_number:
        if (a.size() != 4)
            return false;
        results = {a[2] <= a[3] ? a[0] : a[1]};
        return true;
    case random_number:
        results = {0.5}; // Any number does, and the same one keeps pages alike.
        return true;
    default:
        // For the arguments 1 2 3 the pops return 1, 2 and 3, which restores the stack as it was.
        results.assign(a.rbegin(), a.rend());
        return true;
    }
}

// ----- the interpreter

void t1_converter::count_work(size_t amount) { steps += static_cast<int>(amount / type1_row_of_work); }

bool t1_converter::accents(int depth) {
    // An accented character can't be a part of another one, which also rules out endless nesting
    // here.
    if (stack.size() < 5 || accent)
        return false;
    const double asb = stack[0], adx = stack[1], ady = stack[2];
    const int base = small_count(stack[3]), mark = small_count(stack[4]);
    // Both parts set a width and a side bearing of their own, so those of the whole character are
    // kept aside.
    const float wx = width_x, wy = width_y;
    const point own = side;
    accent = true;
    const auto part = [&](int code, point from) {
        stack.clear();
        origin = from;
        // The endchar of the part before has set this, and execute() would stop at once.
        done = false;
        for (std::vector<stem>& all : stems)
            for (stem& s : all)
                s.active = false;
        const byte_buffer glyph = font->standard_glyph(code);
        return !glyph.empty() && execute(glyph, depth + 1);
    };
    // The accent's own side bearing is added when it runs, so `asb` is taken off first. With a
    // side bearing of 50, adx of 200 and asb of 30, its origin is 220 and its outline starts from
    // 250.
    const bool fine = part(mark, {own.x + adx - asb, ady}) && part(base, {0, 0});
    width_x = wx;
    width_y = wy;
    done = true;
    return fine;
}

bool t1_converter::escape(escaped_op op, int depth) {
    // Cases that break clear the stack at the end. Those for arithmetic and calls return directly,
    // because the numbers they leave are operands of what follows.
    switch (op) {
    case escaped_op::dotsection:
        return true;
    case escaped_op::vstem3:
        three_stems(vertical);
        break;
    case escaped_op::hstem3:
        three_stems(horizontal);
        break;
    case escaped_op::seac:
        return accents(depth);
    case escaped_op::sbw:
        if (stack.size() < 4)
            return false;
        side = {stack[0], stack[1]};
        width_x = static_cast<float>(stack[2]);
        width_y = static_cast<float>(stack[3]);
        at = {origin.x + side.x, origin.y + side.y};
        moving = true;
        break;
    case escaped_op::div: {
        if (stack.size() < 2)
            return false;
        const double by = top();
        stack.pop_back();
        stack.back() = by ? stack.back() / by : 0;
        return true;
    }
    case escaped_op::callothersubr: {
        if (stack.size() < 2)
            return false;
        const int number = small_count(top()), n = small_count(top(1));
        stack.resize(stack.size() - 2);
        return other_subroutine(number, n);
    }
    case escaped_op::pop:
        stack.push_back(results.empty() ? 0 : results.back());
        if (!results.empty())
            results.pop_back();
        return true;
    case escaped_op::setcurrentpoint:
        if (stack.size() < 2)
            return false;
        // After a flex the point is already exact, and setting it would add a move that breaks the
        // contour.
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

// Hint and path operators, all of which clear the stack. Operands that are missing read as 0.
void t1_converter::plain_operator(charstring_op op) {
    using enum charstring_op;
    const size_t n = stack.size();
    // On an empty stack n - 1 wraps round to a huge index, which fails this test and reads as 0
    // too.
    const auto s = [&](size_t i) { return i < n ? stack[i] : 0; };
    const auto move = [&](double dx, double dy) {
        at.x += dx;
        at.y += dy;
        // Moves inside a flex give its points and mustn't start a contour, but a move that was
        // already pending stays so.
        moving = moving || !flexing;
    };
    switch (op) {
    case hstem:
        add_stem(horizontal, s(0), s(1));
        break;
    case vstem:
        add_stem(vertical, s(0), s(1));
        break;
    // Moves take the last numbers on the stack, while the other operators read from its bottom.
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
    default:
        break;
    }
    stack.clear();
}

bool t1_converter::execute(font_bytes code, int depth) {
    constexpr int long_integer = 255;
    if (depth > most_type1_calls)
        return false;
    size_t next = 0;
    const auto next_byte = [&] { return static_cast<uint8_t>(byte_at(code, next++)); };
    while (next < code.size() && !done) {
        const uint8_t first = next_byte();
        const charstring_op op{first};
        // Bytes above the last operator begin a number.
        if (op > charstring_op::hvcurveto) {
            if (stack.size() >= deepest_stack)
                return false;
            if (first == long_integer) {
                // Here these four bytes are a whole number, whereas in Type 2 they would be 16.16.
                // Large values are usually brought down by a div that follows.
                stack.push_back(static_cast<int32_t>(be32_at(code, next)));
                next += 4;
            } else {
                stack.push_back(cff_small_integer(first, next_byte));
            }
            continue;
        }
        // Numbers aren't counted, since the stack's limit already ends a long row of them.
        if (++steps > most_type1_steps)
            return false;
        switch (op) {
        case charstring_op::callsubr: {
            if (stack.empty())
                return false;
            const byte_buffer called = font->subroutine(small_count(top()));
            stack.pop_back();
            count_work(called.size());
            // An endchar in the subroutine sets `done`, which ends the loops of its callers as
            // well.
            if (called.empty() || !execute(called, depth + 1))
                return false;
            break;
        }
        case charstring_op::subr_return:
            return true;
        case charstring_op::endchar:
            done = true;
            break;
        case charstring_op::escape:
            if (next == code.size() || !escape(escaped_op{next_byte()}, depth))
                return false;
            break;
        default:
            plain_operator(op);
            break;
        }
    }
    // Reading past the end moves `next` beyond the size, so a charstring that is cut off within a
    // number fails here.
    return next <= code.size();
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
    open_op = run_state = charstring_op::none;
    operands = steps = 0;
    // The first segment then begins with a move even if the charstring has none.
    moving = true;
    flexing = after_flex = hints_changed = done = accent = false;
    // If no counters are to be found, the glyph is treated as though it had its own, which turns
    // the search off.
    own_counters = !finds_counters;
    width_x = width_y = 0;
    const bool fine = execute(charstring, 0);
    // This runs after a failure too, so `out` then holds a complete charstring of what was read
    // until then.
    finish();
    return fine;
}

} // namespace rip
