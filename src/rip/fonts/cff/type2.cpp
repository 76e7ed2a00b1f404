/*
 * Runs Type 2 charstrings, and the programs that compute design vectors and blended dictionary
 * operands, on one stack of 16.16 numbers. After the state is reset, execute() pushes numbers and
 * hands operators to the handlers for hints, paths, escapes and calls; a call runs execute() again
 * one level deeper. Path operators end in line, curve and flex, which give a listener the plain
 * coordinates or put mapped points into the glyph shape. A handler that returns false ends the run
 * at every level as damaged, while the flag done ends it at every level as complete.
 */
#include "rip/fonts/cff/type2.h"

#include "rip/fonts/cff/flatten.h"
#include "rip/fonts/cff/hints.h"
#include "rip/fonts/cff/masters.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {

namespace {

// The charstring itself is at depth 0, so ten levels of subroutines can lie below it.
constexpr int most_calls = 10, most_stems = 96;
// No honest glyph comes near. Ten levels of subroutines could call each other for years.
constexpr int most_steps = 400'000;

constexpr int32_t one = 65536;

// Sums go through unsigned numbers because damaged glyphs can exceed the range: unsigned numbers
// wrap, while signed overflow is undefined.
int32_t add(int32_t a, int32_t b) { return static_cast<int32_t>(static_cast<uint32_t>(a) + static_cast<uint32_t>(b)); }
int32_t sub(int32_t a, int32_t b) { return static_cast<int32_t>(static_cast<uint32_t>(a) - static_cast<uint32_t>(b)); }
// Rounds half away from zero.
int32_t fixed(double v) {
    v *= one;
    // The clamp comes before the cast, since casting a double that doesn't fit is undefined. So
    // 40000 becomes INT32_MAX.
    return static_cast<int32_t>(std::clamp(std::trunc(v + (v < 0 ? -0.5 : 0.5)), double{INT32_MIN}, double{INT32_MAX}));
}
double real(int32_t v) { return v / double{one}; }

// Subroutine numbers are stored less this bias, so that the short negative numbers are of use too.
int bias(uint32_t subroutines) {
    if (subroutines < 1240)
        return 107;
    return subroutines < 33900 ? 1131 : 32768;
}

// Counts what must be on the stack before stack_operator() pops anything. Roll needs more than its
// two, but how many is known only after they are popped, so it checks that itself. Reserved
// operators need nothing.
int operands_needed(escaped_op op) {
    using enum escaped_op;
    switch (op) {
    case drop:
    case get:
    case dup:
    case index:
        return 1;
    case put:
    case exch:
    case roll:
        return 2;
    case load:
        return 3;
    case store:
    case ifelse:
        return 4;
    default:
        return 0;
    }
}

} // namespace

// ----- the outline

device_point t2_machine::place(int32_t px, int32_t py) const {
    // Hints map to the device. Without them the shape stays in the units of the charstring.
    if (hints)
        return hints->map_point(px, py);
    return {static_cast<float>(px) * (1.0F / one), static_cast<float>(py) * (1.0F / one)};
}

void t2_machine::move(int32_t dx, int32_t dy) {
    x = add(x, dx);
    y = add(y, dy);
    // Nothing is drawn yet: begin_segment() starts the contour once a line or curve follows. Moves
    // in a row thus leave no empty contours.
    moving = true;
}

// May be called again without harm, as the flag open lets each contour be closed once. Endchar,
// component() and draw() rely on that.
void t2_machine::close() {
    if (open && listener)
        listener->close();
    else if (open)
        shape->close();
    open = false;
}

// Must run before x and y change, because a new contour starts at the current point. It carries on
// with the open contour unless a move came in between.
void t2_machine::begin_segment() {
    // Runs for each segment, also within a contour, and before the points of the segment are
    // mapped.
    if (hints)
        hints->prepare();
    if (!moving && open)
        return;
    close();
    moving = false;
    open = true;
    if (listener) {
        listener->move({x, y});
        return;
    }
    at = place(x, y);
    shape->move(at);
}

void t2_machine::line(int32_t dx, int32_t dy) {
    begin_segment();
    x = add(x, dx);
    y = add(y, dy);
    // A listener gets every line. The shape gets only those that end on another device point than
    // the last one, since mapping can bring both ends together.
    if (listener) {
        listener->line({x, y});
    } else if (const device_point to = place(x, y); !(to == at)) {
        at = to;
        shape->line(to);
    }
}

void t2_machine::curve(int32_t dx1, int32_t dy1, int32_t dx2, int32_t dy2, int32_t dx3, int32_t dy3) {
    begin_segment();
    // Each offset counts from the point before it, not from the start of the curve.
    const int32_t x1 = add(x, dx1), y1 = add(y, dy1), x2 = add(x1, dx2), y2 = add(y1, dy2);
    x = add(x2, dx3);
    y = add(y2, dy3);
    if (listener) {
        listener->curve({x1, y1}, {x2, y2}, {x, y});
        return;
    }
    at = place(x, y);
    shape->curve(place(x1, y1), place(x2, y2), at);
}

// Two shallow curves. Hinted, they become a line where they are too flat to be seen.
void t2_machine::flex(const int32_t (&d)[12], int32_t depth) {
    if (listener) {
        begin_segment();
        // The offsets are summed up here, so the listener gets absolute points, as it does for
        // curves.
        t2_point points[6];
        for (int i = 0; i < 6; ++i) {
            x = add(x, d[2 * i]);
            y = add(y, d[2 * i + 1]);
            points[i] = {x, y};
        }
        listener->flex(points, depth);
        return;
    }
    if (hints && hints->hinting()) {
        // The points below are mapped before line() or curve() is reached, so the contour and the
        // hints must be ready here. The second call from there finds the contour open and adds
        // nothing.
        begin_segment();
        // Sums of six offsets may not fit in 32 bits, and std::abs below needs the true size.
        int64_t width = 0, height = 0;
        for (int i = 0; i < 12; i += 2) {
            width += d[i];
            height += d[i + 1];
        }
        // The joint is where the two curves meet, three offsets from the start.
        const int32_t jx = add(add(add(x, d[0]), d[2]), d[4]), jy = add(add(add(y, d[1]), d[3]), d[5]);
        const int32_t ex = add(x, static_cast<int32_t>(width)), ey = add(y, static_cast<int32_t>(height));
        const device_point joint = place(jx, jy), end = place(ex, ey);
        const bool flat = std::abs(width) > std::abs(height);
        // The depth is measured across the flex: along the device's y if the flex runs flat and
        // the glyph is upright, or if neither holds, otherwise along x.
        const float distance = flat == hints->upright() ? std::abs(joint.y - end.y) : std::abs(joint.x - end.x);
        // The depth is in hundredths of a device unit: the usual 50 gives 0.5, so a joint 0.3 away
        // from the end makes a single line.
        if (distance < real(depth) / 100) {
            line(sub(ex, x), sub(ey, y));
            return;
        }
    }
    curve(d[0], d[1], d[2], d[3], d[4], d[5]);
    curve(d[6], d[7], d[8], d[9], d[10], d[11]);
}

// ----- hints and widths

// The first operator that clears the stack may find the width below its operands.
void t2_machine::take_width(bool given) {
    // Later operators have no width to look for, and programs never have one.
    if (width_known || program)
        return;
    width_known = true;
    // When only the width is wanted, the run ends here.
    done |= measures_only;
    if (!given || !count)
        return;
    // The parts of an accented letter carry widths of their own, which must not replace that of
    // the whole letter.
    if (!in_accent)
        advance = static_cast<float>(priv->nominal_width + real(stack[0]));
    // Operators read their operands from the bottom of the stack, so the rest moves down. With a
    // nominal width of 500, the operands 20 100 0 of rmoveto give a width of 520 and leave 100 0.
    std::copy(stack + 1, stack + count, stack);
    --count;
}

bool t2_machine::stems(bool vertical) {
    // Stems come in pairs, so an odd count means that the width is there.
    take_width(count & 1);
    stem_count += count / 2;
    if (stem_count > most_stems)
        return false;
    if (hints)
        hints->add_stems(vertical, {stack, static_cast<size_t>(count & ~1)});
    if (listener && !hints_muted)
        for (int32_t i = 0, edge = 0; i + 1 < count; i += 2) {
            // Each edge is relative to the end of the stem before it. The operands 10 20 30 40
            // give one stem from 10 to 30 and one from 60 to 100.
            edge = add(edge, stack[i]);
            listener->stem(vertical, edge, stack[i + 1]);
            edge = add(edge, stack[i + 1]);
        }
    count = 0;
    return true;
}

// ----- numbers

bool t2_machine::blend_top(int results) {
    const int masters = static_cast<int>(weights.size());
    // The stack holds one base value for each result, then the differences of the other masters,
    // grouped by result. Two results of three masters use 2 + 4 = 6 numbers and leave 2. The
    // product is taken in 64 bits, as the number of results comes from the font.
    const int64_t used = int64_t{results} * masters;
    if (results < 1 || masters < 1 || used > count)
        return false;
    int32_t* base = stack + count - used;
    for (int i = 0; i < results; ++i) {
        double v = real(base[i]);
        // The first master counts in full, so its weight isn't used. A base of 100 and a
        // difference of 40 at weight 0.25 give 110.
        for (int m = 1; m < masters; ++m)
            v += real(base[results + i * (masters - 1) + m - 1]) * weights[static_cast<size_t>(m)];
        base[i] = fixed(v);
    }
    count += results - static_cast<int>(used);
    return true;
}

// Between the transient array and the weights (0), the normalised design vector (1) or the user's. Glyphs can only
// read, and only the weights.
void t2_machine::move_vector(bool stores) {
    const auto index = [this] { return static_cast<size_t>(static_cast<uint16_t>(pop() >> 16)); };
    // Operands come off in reverse: how many, the slot in the transient array, for a store the
    // first entry of the vector, and then the vector. The 16-bit cast turns a negative number into
    // a large one, which the bounds below catch.
    const size_t n = index();
    const size_t at = index();
    const size_t first = stores ? index() : 0;
    const size_t which = index();
    std::span<float> writable;
    if (design)
        writable = *std::array{&design->weights, &design->normalised, &design->user}[std::min<size_t>(which, 2)];
    // A glyph that names another vector than the weights gets an empty one, so it loads zeros. Its
    // stores go nowhere, since writable is empty without a design program.
    const std::span<const float> vector = design || which != 0 ? writable : weights;
    for (size_t i = 0; i < n && at + i < transient.size(); ++i)
        if (!stores)
            transient[at + i] = i < vector.size() ? fixed(vector[i]) : 0;
        else if (first + i < writable.size())
            writable[first + i] = static_cast<float>(real(transient[at + i]));
}

bool t2_machine::arithmetic(escaped_op op) {
    const auto unary = [this](auto result) {
        if (count < 1)
            return false;
        push(result(pop()));
        return true;
    };
    const auto binary = [this](auto result) {
        if (count < 2)
            return false;
        // The second operand is on top, which matters for sub and div.
        const int32_t b = pop(), a = pop();
        push(result(a, b));
        return true;
    };
    switch (op) {
    case escaped_op::logical_and:
        // Truth is the number 1 in 16.16, so that results can be used in sums.
        return binary([](int32_t a, int32_t b) { return a && b ? one : 0; });
    case escaped_op::logical_or:
        return binary([](int32_t a, int32_t b) { return a || b ? one : 0; });
    case escaped_op::logical_not:
        return unary([](int32_t a) { return a ? 0 : one; });
    case escaped_op::eq:
        return binary([](int32_t a, int32_t b) { return a == b ? one : 0; });
    case escaped_op::abs:
        return unary([](int32_t a) { return a < 0 ? sub(0, a) : a; });
    case escaped_op::neg:
        return unary([](int32_t a) { return sub(0, a); });
    case escaped_op::add:
        return binary(add);
    case escaped_op::sub:
        return binary(sub);
    case escaped_op::mul:
        return binary([](int32_t a, int32_t b) { return fixed(real(a) * real(b)); });
    case escaped_op::div:
        // The scales of both operands cancel out, so the quotient is a plain number that fixed()
        // scales again: 3 by 2 gives 1.5. Division by zero gives 0.
        return binary([](int32_t a, int32_t b) { return b ? fixed(static_cast<double>(a) / b) : 0; });
    case escaped_op::sqrt:
        return unary([](int32_t a) { return a <= 0 ? 0 : static_cast<int32_t>(std::sqrt(real(a)) * one); });
    case escaped_op::random:
        // draw() sets the seed anew, so a glyph comes out the same each time. The low 16 bits plus
        // 1 give a number above 0 and up to 1.
        seed = 907633129U - seed * 1043968403U;
        push(static_cast<int32_t>((seed & 0xffff) + 1));
        return true;
    default:
        return stack_operator(op);
    }
}

// These operators move numbers about, on the stack and in the transient array.
bool t2_machine::stack_operator(escaped_op op) {
    // Returns null for a slot outside the array, which makes put and get fail the glyph.
    const auto slot = [&](int32_t index) -> int32_t* {
        const int32_t i = index >> 16;
        return i >= 0 && static_cast<size_t>(i) < transient.size() ? &transient[static_cast<size_t>(i)] : nullptr;
    };
    if (count < operands_needed(op))
        return false;
    switch (op) {
    case escaped_op::store:
    case escaped_op::load:
        move_vector(op == escaped_op::store);
        return true;
    case escaped_op::drop:
        pop();
        return true;
    case escaped_op::put: {
        // The slot number is on top, and the value lies below it.
        int32_t* place = slot(pop());
        if (place)
            *place = pop();
        return place != nullptr;
    }
    case escaped_op::get: {
        const int32_t* place = slot(pop());
        if (place)
            push(*place);
        return place != nullptr;
    }
    case escaped_op::ifelse: {
        // Of 5 6 1 2, 5 stays, as 1 is not above 2.
        const int32_t v2 = pop(), v1 = pop(), s2 = pop(), s1 = pop();
        push(v1 <= v2 ? s1 : s2);
        return true;
    }
    case escaped_op::dup:
        push(stack[count - 1]);
        return true;
    case escaped_op::exch:
        std::swap(stack[count - 1], stack[count - 2]);
        return true;
    case escaped_op::index: {
        // A negative index copies the top number. One that reaches below the stack is held at the
        // lowest slot.
        const int32_t i = std::max(pop() >> 16, 0);
        push(stack[std::max(count - 1 - i, 0)]);
        return true;
    }
    case escaped_op::roll: {
        const int32_t by = pop() >> 16, n = pop() >> 16;
        if (n <= 0 || !by)
            return true;
        if (n > count)
            return false;
        // Brings any amount into 0 to n - 1, as % keeps the sign. With n = 3, a roll by 1 turns a
        // b c into c a b, and by -1, which becomes 2, into b c a.
        const int32_t shift = ((by % n) + n) % n;
        std::rotate(stack + count - n, stack + count - shift, stack + count);
        return true;
    }
    default: // Reserved operators are passed over.
        return true;
    }
}

// Fonts that were made from Type 1 may call PostScript.
bool t2_machine::call_procedure() {
    const int32_t number = pop() >> 16, n = pop() >> 16;
    if (n < 0 || n > count)
        return false;
    count -= n;
    std::vector<double> values(static_cast<size_t>(n));
    std::transform(stack + count, stack + count + n, values.begin(), real);
    // Without a handler the arguments count as the results.
    if (font && font->call_procedure && !font->call_procedure(number, values))
        return false;
    // Stored in reverse, because pop takes from the back. If 5 6 come back unchanged, two pops
    // push 5 and then 6, in their old order.
    returned.resize(values.size());
    std::transform(values.rbegin(), values.rend(), returned.begin(), fixed);
    return true;
}

bool t2_machine::escape(escaped_op op) {
    switch (op) {
    case escaped_op::callothersubr:
        return call_procedure();
    case escaped_op::pop:
        // A pop with no result left pushes 0, so the operands after it keep their places.
        push(returned.empty() ? 0 : returned.back());
        if (!returned.empty())
            returned.pop_back();
        return true;
    case escaped_op::setcurrentpoint:
        // This sets an absolute position, and the next segment starts a new contour there. The
        // stack isn't cleared.
        y = pop();
        x = pop();
        moving = true;
        return true;
    case escaped_op::hflex: {
        const int32_t* s = stack;
        if (count < 7)
            return false;
        // The short forms leave out what is zero or follows from the rest: here the fifth offset
        // undoes the height of the second, so the flex ends at the height where it began. Only the
        // full flex has a depth of its own, and the others use 50.
        flex({s[0], 0, s[1], s[2], s[3], 0, s[4], 0, s[5], sub(0, s[2]), s[6], 0}, 50 * one);
        break;
    }
    case escaped_op::flex: {
        if (count < 13)
            return false;
        int32_t d[12];
        std::copy(stack, stack + 12, d);
        flex(d, stack[12]);
        break;
    }
    case escaped_op::hflex1: {
        const int32_t* s = stack;
        if (count < 9)
            return false;
        // The last offset cancels the sum of the other heights, so this one ends level with its
        // start, too.
        flex({s[0], s[1], s[2], s[3], s[4], 0, s[5], 0, s[6], s[7], s[8], sub(0, add(add(s[1], s[3]), s[7]))},
             50 * one);
        break;
    }
    case escaped_op::flex1: { // The last operand goes along the longer way, the other one comes back
        if (count < 11)
            return false;
        int32_t d[12] = {}, dx = 0, dy = 0;
        std::copy(stack, stack + 10, d);
        for (int i = 0; i < 10; i += 2) {
            dx = add(dx, d[i]);
            dy = add(dy, d[i + 1]);
        }
        // If the first five offsets add up to 100, 5, the operand is the last x offset and y gets
        // -5. The sizes are compared in 64 bits because the lowest 32-bit number has no positive
        // counterpart.
        const bool flat = std::abs(int64_t{dx}) > std::abs(int64_t{dy});
        d[10] = flat ? stack[10] : sub(0, dx);
        d[11] = flat ? sub(0, dy) : stack[10];
        flex(d, 50 * one);
        break;
    }
    default:
        // Arithmetic leaves its results on the stack, so it must not reach the clearing below.
        return arithmetic(op);
    }
    count = 0;
    return true;
}

// ----- accented letters: two glyphs of StandardEncoding

bool t2_machine::component(uint32_t code, int32_t from_x, int32_t from_y) {
    // Runs one part as a glyph of its own, from the given start. Its stems are counted afresh, as
    // its masks have a bit only for those.
    count = stem_count = 0;
    x = from_x;
    y = from_y;
    moving = true;
    // The part may begin with a width, which must be taken off the stack, and done may still be
    // set by the part before.
    width_known = done = false;
    if (hints)
        hints->begin_glyph(*priv);
    const font_bytes charstring = font->standard_glyph(code);
    const bool fine = !charstring.empty() && execute(charstring, 0);
    close();
    // Whatever called the endchar of the accented letter must stop as well, even if the part ended
    // without an endchar.
    done = true;
    return fine;
}

bool t2_machine::accents() {
    // Parts can't have parts, so two glyphs that name each other don't recurse for ever.
    if (!font || !font->standard_glyph || in_accent)
        return false;
    const uint32_t accent = static_cast<uint32_t>(pop() >> 16), base = static_cast<uint32_t>(pop() >> 16);
    const int32_t dy = pop(), dx = pop();
    in_accent = true;
    if (listener) { // One charstring has one set of stems, and those of the letter matter more.
        // If the accented letter has stems of its own, neither part adds any.
        hints_muted = stem_count > 0;
        const bool fine = component(base, 0, 0);
        hints_muted = true;
        return fine && component(accent, dx, dy);
    }
    // The accent is drawn at the origin and hinted there, and then its points are moved by the
    // mapped offset. It comes first, so that everything from this index on belongs to it when the
    // shift is made.
    const size_t first = shape->points.size();
    if (!component(accent, 0, 0))
        return false;
    const device_point by =
        hints ? hints->displacement(dx, dy) : device_point{static_cast<float>(real(dx)), static_cast<float>(real(dy))};
    for (size_t i = first; i < shape->points.size(); ++i) {
        shape->points[i].x += by.x;
        shape->points[i].y += by.y;
    }
    return component(base, 0, 0);
}

// ----- the interpreter

// Pushes the number that begins with the byte `first`, and takes the rest of it from `code`.
bool t2_machine::read_number(int first, font_bytes& code) {
    constexpr int fixed_point = 255;
    size_t length = 0;
    if (first == static_cast<int>(charstring_op::short_integer)) {
        length = 2;
        push(sbe16_at(code, 0) * one);
    } else if (first == fixed_point) {
        length = 4;
        // These four bytes are 16.16 already, unlike the integers of the other forms.
        push(static_cast<int32_t>(be32_at(code, 0)));
    } else {
        // The second byte is read only if the first one calls for it, so length ends as 0 or 1.
        push(one * cff_small_integer(first, [&] { return static_cast<int>(byte_at(code, length++)); }));
    }
    if (length > code.size())
        return false;
    code = code.subspan(length);
    return true;
}

// A mask operator takes one bit for each stem from `code`. Operands in front of it are vertical stems.
bool t2_machine::hint_operator(charstring_op op, font_bytes& code) {
    using enum charstring_op;
    if (op != hintmask && op != cntrmask) {
        if (hints && (op == hstemhm || op == vstemhm))
            hints->replace();
        // Stems add up over several operators, and their order decides which mask bit each one
        // gets.
        return stems(op == vstem || op == vstemhm);
    }
    if (count && !stems(true))
        return false;
    // Without operands there is no width either, so the default stays. After stems() this does
    // nothing.
    take_width(false);
    // Nine stems take two bytes. These must be skipped exactly, or the rest of the mask would run
    // as operators.
    const auto length = static_cast<size_t>(stem_count + 7) / 8;
    if (code.size() < length)
        return false;
    if (hints)
        hints->mask(op == cntrmask, code.first(length));
    if (listener && !hints_muted)
        listener->mask(op == cntrmask, code.first(length));
    code = code.subspan(length);
    return true;
}

// The curves that start or end along an axis have four operands each, and one of them may have a fifth. In a damaged
// charstring with more, other readers leave out the lowest, too, and a fifth at the end.
constexpr int surplus_operands(int count) { return count & 2; }

bool t2_machine::path_operator(charstring_op op) {
    using enum charstring_op;
    int i = 0;
    const int32_t* const s = stack;
    switch (op) {
    case vmoveto:
        take_width(count > 1);
        // Moves read from the top of the stack, so surplus numbers below are ignored, and hmoveto
        // and vmoveto take a missing operand as 0.
        move(0, count ? s[count - 1] : 0);
        break;
    case rmoveto:
        take_width(count > 2);
        if (count < 2)
            return false;
        move(s[count - 2], s[count - 1]);
        break;
    case hmoveto:
        take_width(count > 1);
        move(count ? s[count - 1] : 0, 0);
        break;
    case rlineto:
        for (; i + 1 < count; i += 2)
            line(s[i], s[i + 1]);
        break;
    case hlineto:
    case vlineto:
        // Lines alternate between the axes, and the operator only names the first.
        for (bool flat = op == hlineto; i < count; ++i, flat = !flat)
            line(flat ? s[i] : 0, flat ? 0 : s[i]);
        break;
    case rrcurveto:
    case rcurveline:
        for (; i + 5 < count; i += 6)
            curve(s[i], s[i + 1], s[i + 2], s[i + 3], s[i + 4], s[i + 5]);
        if (op == rcurveline && i + 1 < count)
            line(s[i], s[i + 1]);
        break;
    case rlinecurve:
        // Stops while six operands are left for the curve: of ten, four make two lines.
        for (; i + 7 < count; i += 2)
            line(s[i], s[i + 1]);
        if (i + 5 < count)
            curve(s[i], s[i + 1], s[i + 2], s[i + 3], s[i + 4], s[i + 5]);
        break;
    case vvcurveto:
    case hhcurveto: {
        i = surplus_operands(count);
        // An odd count means one offset across the starting direction, which comes first and bends
        // the first curve only.
        int32_t extra = count % 2 ? s[i++] : 0;
        for (; i + 3 < count; i += 4, extra = 0)
            if (op == vvcurveto)
                curve(extra, s[i], s[i + 1], s[i + 2], 0, s[i + 3]);
            else
                curve(s[i], extra, s[i + 1], s[i + 2], s[i + 3], 0);
        break;
    }
    case vhcurveto:
    case hvcurveto:
        i = surplus_operands(count);
        for (bool flat = op == hvcurveto; i + 3 < count; i += 4, flat = !flat) {
            // The extra operand belongs to the last curve: of 13, the third curve starts at 8, has
            // five left and takes number 12.
            const int32_t last = count - i == 5 && !surplus_operands(count) ? s[i + 4] : 0;
            if (flat)
                curve(s[i], 0, s[i + 1], s[i + 2], last, s[i + 3]);
            else
                curve(0, s[i], s[i + 1], s[i + 2], s[i + 3], last);
        }
        break;
    default: // Reserved operators are passed over.
        return true;
    }
    count = 0;
    return true;
}

// With 200 subroutines the bias is 107, so the operand -100 calls number 7. A number out of range
// fails the glyph, as does a call that is too deep.
bool t2_machine::call(const cff_index& subroutines, int depth) {
    const int64_t number = int64_t{pop() >> 16} + bias(subroutines.count);
    return depth < most_calls && number >= 0 && number < subroutines.count &&
           execute(subroutines[static_cast<uint32_t>(number)], depth + 1);
}

bool t2_machine::execute(font_bytes whole, int depth) {
    const auto take_byte = [](font_bytes& code) { return std::exchange(code, code.subspan(1))[0]; };
    // `whole` stays as it is, to tell later how many bytes have been read.
    for (font_bytes code = whole; !code.empty() && !done;) {
        const uint8_t first = take_byte(code);
        const charstring_op op{first};
        if (op > charstring_op::hvcurveto || op == charstring_op::short_integer) {
            if (!read_number(first, code))
                return false;
            continue;
        }
        // Numbers aren't counted as steps. The overflow flag is looked at before an operator uses
        // the stack, and once more when draw() ends.
        if (++steps > most_steps || overflow)
            return false;
        bool fine;
        switch (op) {
        case charstring_op::hstem:
        case charstring_op::hstemhm:
        case charstring_op::vstem:
        case charstring_op::vstemhm:
        case charstring_op::hintmask:
        case charstring_op::cntrmask:
            fine = hint_operator(op, code);
            break;
        case charstring_op::callsubr:
            fine = call(priv->subrs, depth);
            break;
        case charstring_op::callgsubr:
            fine = call(*global, depth);
            break;
        case charstring_op::subr_return:
            // Ends this level only, as done isn't set.
            return true;
        case charstring_op::endchar:
            if (!program) {
                // Endchar has no operands or the four of an accented letter, so 1 or 5 means that
                // a width lies below them.
                take_width(count == 1 || count == 5);
                close();
                if (count >= 4)
                    return accents();
            }
            done = true;
            returned.assign(1, static_cast<int32_t>(whole.size() - code.size())); // for blend()
            return true;
        case charstring_op::blend:
            fine = blend_top(pop() >> 16);
            break;
        case charstring_op::escape:
            fine = !code.empty() && escape(escaped_op{take_byte(code)});
            break;
        default:
            fine = path_operator(op);
            break;
        }
        if (!fine)
            return false;
    }
    // A charstring may end without endchar or return. draw() accepts that, while blend() insists
    // on endchar.
    return true;
}

bool t2_machine::draw(font_bytes charstring, const cff_private& values, glyph_shape& out, t2_hints* h,
                      const t2_surroundings& around) {
    // Stands in where there are no global subroutines, so that a call to one fails by its number
    // instead of reading through null.
    static constexpr cff_index none;
    font = &around;
    global = around.global_subrs ? around.global_subrs : &none;
    priv = &values;
    weights = around.weights;
    shape = &out;
    hints = h;
    x = y = steps = stem_count = count = 0;
    seed = values.random_seed;
    moving = true;
    width_known = open = done = in_accent = overflow = hints_muted = false;
    // The same code runs design programs, which have neither a width nor accents.
    program = design != nullptr;
    // At least 32 slots, however few the font asks for.
    transient.assign(static_cast<size_t>(std::max(values.build_char_array, 32)), 0);
    returned.clear();
    advance = values.default_width;
    if (hints)
        hints->begin_glyph(values);
    const bool fine = !charstring.empty() && execute(charstring, 0) && !overflow;
    // Also closes the contour of a damaged glyph, so the shape is never left open.
    close();
    // The surroundings belong to the caller and may be gone after this call.
    font = nullptr;
    return fine;
}

bool t2_machine::draw(const cff_font& f, uint32_t glyph, glyph_shape& out, t2_hints* h) {
    const auto standard_glyph = [&f](uint32_t code) {
        // Fonts keyed by CID have no glyph names to look a part up by. The empty charstring makes
        // component() fail.
        const bool has_part = !f.top().cid_keyed && cff_standard_code(code);
        return has_part ? f.charstring(f.glyph_of_standard_code(code)) : font_bytes();
    };
    return draw(f.charstring(glyph), f.dict_of(glyph).priv, out, h,
                {&f.subroutines(), standard_glyph, f.top().weights});
}

// Takes the operands read so far as the start of the stack, and runs until endchar. Returns how
// many bytes were used, so that the caller can go on behind them. On failure it returns the whole
// size and leaves the operands alone.
size_t t2_machine::blend(font_bytes code, const cff_record& record, double* operands, int& n, int most) {
    static constexpr cff_index none;
    glyph_shape nobody_looks; // damaged ones may draw
    shape = &nobody_looks;
    global = &none;
    priv = &record.priv;
    weights = record.weights;
    hints = nullptr;
    program = true;
    done = overflow = false;
    steps = count = 0;
    for (int i = 0; i < n; ++i)
        push(fixed(operands[i]));
    if (!execute(code, 0) || !done)
        return code.size();
    // Results beyond the room of the caller are dropped from the top.
    n = std::min(count, most);
    for (int i = 0; i < n; ++i)
        operands[i] = real(stack[i]);
    return static_cast<size_t>(returned[0]);
}

bool t2_machine::run_design_program(font_bytes code, const cff_private& values, const cff_index& global_subrs,
                                    design_vectors& vectors) {
    glyph_shape nobody_looks;
    // Set only for this run: it makes draw() treat the code as a program and lets store write to
    // the vectors. It must be reset, or the next glyph would run as a program.
    design = &vectors;
    const bool fine = draw(code, values, nobody_looks, nullptr, {&global_subrs, nullptr, vectors.weights});
    design = nullptr;
    return fine;
}

size_t t2_run_dict(font_bytes program, const cff_record& record, double* operands, int& count, int most) {
    // A fresh machine keeps this run apart from any glyph that is being drawn.
    return t2_machine().blend(program, record, operands, count, most);
}

} // namespace rip
