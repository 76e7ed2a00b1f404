/*
 * Runs a font's TrueType instructions to fit glyph outlines to the pixel grid. The constructor
 * runs the font program, which defines functions; `set_size` then scales the control values, runs
 * the CVT program and keeps a copy of the state it leaves; `draw` loads a glyph with its
 * components, and `instruct` puts that copy back before each glyph program. `run` takes one opcode
 * after the other, and `step` hands it to a method from a table. These methods share the stack,
 * the graphics state, the two zones and the place `here`, and stop the program by returning false
 * or setting `failed`. Positions and distances are in 64ths of a pixel. Nothing can be drawn well
 * before a size is set, and nothing at all once the font or CVT program has failed.
 */
#include "rip/fonts/truetype/hinter.h"

#include "rip/fonts/truetype/instructions.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <initializer_list>
#include <span>
#include <utility>

namespace rip {

namespace {

// Function calls may nest this deep. A deeper call ends the program, so a function that calls
// itself can't fill the memory.
constexpr int most_calls = 32;
// A glyph may take this many steps, and so may the font program and the CVT program. No honest one comes near.
constexpr int most_steps = 300'000;
// An instruction that goes over many points, values or bytes takes a further step for each row of so many.
constexpr size_t row_of_work = 8;
constexpr int32_t unit = 0x4000; // of directions
// What fonts are told when they ask who runs them.
constexpr int32_t engine_version = 1;

// Keeps the low 32 bits, so sums that overflow go round instead of being undefined: 0x7fffffff + 1
// becomes -0x80000000. Callers must compute in 64 bits first.
int32_t wrap(int64_t v) { return static_cast<int32_t>(static_cast<uint32_t>(v)); }
// Halves go away from zero, and the clamp keeps huge values within 32 bits before the conversion.
int32_t rounded(double v) { return static_cast<int32_t>(std::clamp(std::round(v), -2e9, 2e9)); }
tt_vector operator-(tt_vector a, tt_vector b) { return {wrap(int64_t{a.x} - b.x), wrap(int64_t{a.y} - b.y)}; }
tt_vector operator+(tt_vector a, tt_vector b) { return {wrap(int64_t{a.x} + b.x), wrap(int64_t{a.y} + b.y)}; }

tt_vector direction(double x, double y) {
    const double length = std::hypot(x, y);
    // A vector without length has no direction, so it gets the x axis.
    if (length == 0)
        return {unit, 0};
    // Rounds to quarters of a unit first, and then the integer division drops the quarters towards
    // zero. The vector (3, 4) becomes (9830, 13107).
    return {rounded(x / length * unit * 4) / 4, rounded(y / length * unit * 4) / 4};
}

// Goes to the nearest whole pixel, with halves going up: 95 becomes 64, 96 becomes 128, and -32
// becomes 0.
int32_t to_grid(int32_t v) { return (v + 32) & ~63; }

} // namespace

// ----- stack and points

void tt_hinter::push(int32_t v) {
    // The stack may grow only to the size that `maxp` promises. A push beyond it fails the
    // program.
    if (stack.size() < font.max.stack)
        stack.push_back(v);
    else
        failed = true;
}

int32_t tt_hinter::pop() {
    if (stack.empty()) {
        // An empty stack gives 0, so that the caller can finish its work. `run` sees `failed`
        // right after the instruction and stops there.
        failed = true;
        return 0;
    }
    const int32_t v = stack.back();
    stack.pop_back();
    return v;
}

// Whether instructions that are repeated find all their points.
bool tt_hinter::enough() {
    failed = failed || stack.size() < static_cast<size_t>(gs.loop);
    return !failed;
}

tt_hinter::point* tt_hinter::at(int zp, int32_t index) {
    // The zone is the one that the given zone pointer selects at this moment. Numbers outside it,
    // negative ones too, give null.
    zone& z = *zones[gs.zp[zp]];
    return index >= 0 && static_cast<size_t>(index) < z.size() ? &z[static_cast<size_t>(index)] : nullptr;
}

// Programs may also name points that the font has room for and the glyph lacks; what they do to them is lost.
tt_hinter::point* tt_hinter::at_or_spare(int zp, int32_t index) {
    if (point* const p = at(zp, index))
        return p;
    // There is one spare point, blank at each request. Two missing points in one instruction are
    // therefore the same object.
    spare = {};
    if (index >= 0 && static_cast<size_t>(index) < room)
        return &spare;
    failed = true;
    return nullptr;
}

int32_t tt_hinter::dot(tt_vector a, tt_vector b) {
    const int64_t v = int64_t{a.x} * b.x + int64_t{a.y} * b.y;
    // The product of a 26.6 position and a 2.14 direction loses its 14 extra bits here. Adding
    // 0x2000 rounds to nearest, and the sign bit takes 1 off negative sums, so that halves go away
    // from zero on both sides.
    return wrap((v + 0x2000 + (v >> 63)) >> 14);
}

void tt_hinter::touch(point& p) const {
    // A point counts as touched on the axes that the freedom vector has a part in.
    // `interpolate_untouched` later leaves such points alone.
    p.touched_x = p.touched_x || gs.freedom.x;
    p.touched_y = p.touched_y || gs.freedom.y;
}

void tt_hinter::displace(point& p, double distance, const double (&along)[2]) const {
    // With hints turned off, points stay where they are, though `move` still marks them as
    // touched.
    if (gs.still)
        return;
    p.now = p.now + tt_vector{rounded(distance * along[0]), rounded(distance * along[1])};
}

// Moves along the freedom vector until the projection has changed by the distance.
void tt_hinter::move(point& p, int32_t distance) const {
    // Even a distance of 0 touches the point, and MDAP without rounding relies on that.
    touch(p);
    displace(p, distance, gs.step);
}

// Distances are rounded alike in both directions. Positions always count as positive, so that the grid goes on below 0.
int32_t tt_hinter::round(int32_t v, bool position) const {
    const bool negative = v < 0 && !position;
    // The mask clears the low bits, which works because the grids used here, 64 and 32, are powers
    // of two. Negative distances add one less, so that halves mirror: 32 becomes 64, and -32
    // becomes -64. As a position, -32 becomes 0.
    const auto floor_to = [v](int32_t add, int32_t grid) { return wrap((int64_t{v} + add) & -int64_t{grid}); };
    switch (gs.rounding) {
    case round_state::half_grid:
        // Goes to the middle of the pixel that the value lies in: 10 becomes 32, and -10 becomes
        // -32.
        return wrap(int64_t{floor_to(negative ? -1 : 0, 64)} + 32);
    case round_state::grid:
        return floor_to(negative ? 31 : 32, 64);
    case round_state::double_grid:
        return floor_to(negative ? 15 : 16, 32);
    case round_state::down:
        // For distances, down means towards zero and up means away from it: -10 becomes 0 here,
        // and -64 in the next case.
        return floor_to(negative ? 63 : 0, 64);
    case round_state::up:
        return floor_to(negative ? 0 : 63, 64);
    case round_state::off:
        break;
    case round_state::super: {
        // To the period's multiples, moved by the phase; the result never changes sides.
        const int64_t t = int64_t{v} - gs.phase + (v > 0 || position ? gs.threshold : -gs.threshold);
        // The remainder has the sign of `t`, so this cuts towards zero. With a period of 64, a
        // phase of 0 and a threshold of 32, the value 40 gives 72 and then 64. The lower bound of
        // 1 prevents a division by zero.
        const int64_t r = t - t % std::max(gs.period, 1) + gs.phase;
        if (v > 0 && r < 0)
            return gs.phase;
        // A negative value that would end above zero gets the nearest step on its own side, one
        // period below the phase, or 0 if there is no phase.
        if (v < 0 && r > 0)
            return gs.phase ? gs.phase - gs.period : 0;
        return wrap(r);
    }
    }
    return v;
}

// Unpacks one byte: two bits for the period, two for the phase in quarters of it, and four for the
// threshold. With a grid of 64, 0x48 means period 64, phase 0 and threshold (8 - 4) * 64 / 8 = 32,
// which is plain rounding to the grid.
void tt_hinter::super_round(uint32_t how, int32_t grid) {
    gs.rounding = round_state::super;
    switch (how >> 6 & 3) {
    case 0:
        gs.period = grid / 2;
        break;
    case 1:
        gs.period = grid;
        break;
    case 2:
        gs.period = grid * 2;
        break;
    // The fourth value of the period bits leaves the period as it was.
    default:
        break;
    }
    gs.phase = gs.period * static_cast<int32_t>(how >> 4 & 3) / 4;
    const auto t = static_cast<int32_t>(how & 15);
    // A threshold of 0 stands for the largest one below a period, so any value past a step goes on
    // to the next.
    gs.threshold = t ? (t - 4) * gs.period / 8 : gs.period - 1;
}

// ----- sizes and control values

// How much longer the projection's axis is drawn than the one that control values are kept for.
double tt_hinter::stretch() const {
    if (scale_x == scale_y)
        return 1;
    // Control values are kept at the larger of the two scales, so the factor is at most about 1.
    // If x is drawn twice as large as y, it is 0.5 for a vertical projection.
    const double longest = std::max(scale_x, scale_y);
    return std::hypot(gs.projection.x * scale_x, gs.projection.y * scale_y) / unit / longest;
}

// Scales are 64ths of a pixel per font unit. At 0.768 with 1000 units per em, this gives 768 / 64
// = 12 pixels per em.
int32_t tt_hinter::ppem() const { return rounded(std::max(scale_x, scale_y) * font.units_per_em() / 64 * stretch()); }

// The value set by SSW is in font units, so it is scaled here, at each use.
int32_t tt_hinter::single_width() const { return rounded(gs.single_value * std::max(scale_x, scale_y) * stretch()); }

// Distances keep their direction; those of 0 take that of `designed`, and stay where it has none either.
int32_t tt_hinter::at_least_minimum(int32_t d, int32_t designed) const {
    const int32_t direction = d ? d : designed;
    if (!direction || std::abs(int64_t{d}) >= gs.minimum)
        return d;
    return direction > 0 ? gs.minimum : -gs.minimum;
}

int32_t tt_hinter::cvt_value(int32_t index) const {
    // An entry that doesn't exist counts as 0. `cvt_move` uses this for entry -1.
    if (index < 0 || static_cast<size_t>(index) >= cvt.size())
        return 0;
    const int32_t v = cvt[static_cast<size_t>(index)];
    return scale_x == scale_y ? v : rounded(v * stretch());
}

tt_vector tt_hinter::scaled(tt_vector v) const { return {rounded(v.x * scale_x), rounded(v.y * scale_y)}; }

// The font is held by reference, and the recorded functions point into its programs, so it must
// outlive the hinter.
tt_hinter::tt_hinter(const tt_font& f) : font(f) {
    zones[0] = &twilight;
    zones[1] = &glyph;
    // Storage and functions get the sizes that `maxp` states. Numbers beyond them are refused or
    // ignored where they are used.
    functions.resize(f.max.functions);
    storage.resize(f.max.storage);
    cvt.resize(f.cvt.size() / 2);
    // Programs may name points up to this number even if a glyph has fewer. The extra places cover
    // the four metrics points that follow the outline.
    room = size_t{std::max(f.max.points, f.max.twilight)} + 5;
    glyph.resize(room);
    // A font that declares no stack can't run any program, so it isn't hinted. The font program
    // runs just once, and its functions stay for all sizes.
    works = f.max.stack && run(f.font_program);
}

void tt_hinter::set_size(double x, double y) {
    // From here on, scales turn font units directly into 64ths of a pixel.
    x *= 64;
    y *= 64;
    // The same size again costs nothing. After a failed program the hinter stays off for all later
    // sizes.
    if (!works || (sized && x == scale_x && y == scale_y))
        return;
    sized = true;
    scale_x = x;
    scale_y = y;
    // The larger scale serves for all control values, and `cvt_value` corrects them for the axis
    // they are read along.
    for (size_t i = 0; i < cvt.size(); ++i)
        cvt[i] = rounded(sbe16_at(font.cvt, i * 2) * std::max(x, y));
    std::fill(storage.begin(), storage.end(), 0);
    point nowhere;
    nowhere.twilight = true;
    // Twilight points all start at the origin. The mark tells the move instructions that they have
    // no outline position of their own yet.
    twilight.assign(font.max.twilight, nowhere);
    glyph.assign(room, point());
    gs = {};
    steps = 0;
    works = run(font.cvt_program);
    // What it leaves is where each glyph starts, but for the vectors and zones.
    const graphics_state fresh;
    // This also computes `step` anew, which would otherwise still belong to the vectors that the
    // program left.
    set_vectors(fresh.projection, true, true);
    std::copy(fresh.zp, fresh.zp + 3, gs.zp);
    // Glyph programs may write to all of these. `instruct` starts from the copies, so one glyph
    // can't change how the next one looks.
    size_gs = gs;
    size_cvt = cvt;
    size_storage = storage;
    size_twilight = twilight;
}

// ----- the run loop

void tt_hinter::count_work(size_t amount) { steps += static_cast<int>(amount / row_of_work); }

bool tt_hinter::push_bytes(size_t count, int width) {
    // The values must lie wholly within the program, which is checked before the first one is
    // pushed.
    if (here.at + count * static_cast<size_t>(width) > here.program.size())
        return false;
    count_work(count);
    // Bytes are pushed as 0 to 255, words with their sign.
    for (; count--; here.at += static_cast<size_t>(width))
        push(width == 1 ? here.program[here.at] : sbe16_at(here.program, here.at));
    return !failed;
}

// Steps over one instruction and what it carries.
bool tt_hinter::skip() {
    using enum tt_op::code;
    if (here.at >= here.program.size())
        return false;
    const uint8_t op = here.program[here.at++];
    // The counted pushes carry a count byte and their values; the short forms have the number of
    // values less one in their low three bits. A PUSHW whose low bits are 2 carries three words,
    // six bytes in all. Without this, pushed data would be taken for opcodes.
    if (op == NPUSHB || op == NPUSHW)
        here.at += 1 + byte_at(here.program, here.at) * size_t{op == NPUSHW ? 2U : 1U};
    else if (op >= PUSHB && op < MDRP)
        here.at += size_t{(op & 7U) + 1} * (op >= PUSHW ? 2 : 1);
    return here.at <= here.program.size();
}

// Passes over the branch not taken and stops just behind its end. `to_else` is set after a failed
// IF, where an ELSE also ends the search; from an ELSE only the EIF does.
bool tt_hinter::skip_branch(bool to_else) {
    using enum tt_op::code;
    const size_t begin = here.at;
    // Each inner IF raises the depth, so the ELSE and EIF of nested conditions don't end the
    // search.
    for (int depth = 1; depth;) {
        if (here.at >= here.program.size())
            return true; // the program ends here
        const uint8_t op = here.program[here.at];
        if (!skip())
            return false;
        if (op == IF)
            ++depth;
        else if (op == EIF || (op == ELSE && to_else && depth == 1))
            --depth;
    }
    count_work(here.at - begin);
    return true;
}

// Records where the body of an FDEF or IDEF begins and passes over it without running it. `here`
// stands right behind the defining instruction at this time, so its copy is the start of the body.
bool tt_hinter::define(bool function) {
    using enum tt_op::code;
    const int32_t number = pop();
    // A function number beyond the table isn't recorded, but its body is still skipped.
    if (function && number >= 0 && static_cast<size_t>(number) < functions.size())
        functions[static_cast<size_t>(number)] = here;
    else if (!function) {
        place& body = definitions[static_cast<uint8_t>(number)];
        const auto known =
            std::count_if(definitions.begin(), definitions.end(), [](const place& d) { return !d.program.empty(); });
        // The limit from `maxp` holds for new opcodes only. One that has a definition may get
        // another at any time.
        if (body.program.empty() && known >= static_cast<int64_t>(font.max.definitions))
            return false;
        body = here;
    }
    for (const size_t begin = here.at; here.at < here.program.size();) {
        const uint8_t op = here.program[here.at];
        // `skip` passes over pushed values as well, so a data byte equal to ENDF doesn't end the
        // body.
        if (!skip())
            return false;
        if (op == ENDF) {
            count_work(here.at - begin);
            return true;
        }
    }
    return false;
}

bool tt_hinter::call(const place& body, int32_t times) {
    // A count of 0 or less is no error: the function just isn't run.
    if (times <= 0)
        return true;
    if (body.program.empty() || calls.size() >= most_calls)
        return false;
    // The frame keeps the place to return to, the start for repeats and how many runs are left.
    // ENDF uses all three.
    calls.push_back({here, body, times});
    here = body;
    return true;
}

bool tt_hinter::jump(int32_t offset) {
    // Offsets count from the jump instruction itself, not from the one behind it, which is why
    // `run` notes the place of each instruction.
    const int64_t to = static_cast<int64_t>(instruction) + offset;
    // An offset of 0 would repeat the jump until the steps run out, so it fails at once. The
    // program's end is a valid target.
    if (!offset || to < 0 || to > static_cast<int64_t>(here.program.size()))
        return false;
    here.at = static_cast<size_t>(to);
    // Jumping to just behind a function leaves it.
    if (here.at && here.program[here.at - 1] == tt_op::ENDF)
        --here.at;
    return true;
}

// Runs a program to its end and tells whether it got there without errors. The steps aren't reset
// here: `set_size` and `draw` do that, so all parts of a composite glyph share one allowance.
bool tt_hinter::run(font_bytes program) {
    here = {program, 0};
    stack.clear();
    calls.clear();
    failed = false;
    while (here.at < here.program.size()) {
        if (++steps > most_steps)
            return false;
        instruction = here.at;
        // Some methods return true although a push or pop has gone wrong, so both signs of failure
        // are looked at.
        if (!step(here.program[here.at++]) || failed)
            return false;
    }
    // A program that ends inside a function hasn't returned from its calls, and counts as failed.
    return calls.empty();
}

// ----- instructions

void tt_hinter::set_vectors(tt_vector v, bool projection, bool freedom) {
    // The dual vector follows the projection. SDPVTL sets it apart afterwards.
    if (projection)
        gs.projection = gs.dual = v;
    if (freedom)
        gs.freedom = v;
    // This is the cosine of the angle between the two vectors, as both are 0x4000 long.
    const double share =
        (double{1} * gs.projection.x * gs.freedom.x + double{1} * gs.projection.y * gs.freedom.y) / unit / unit;
    tt_vector way = gs.freedom;
    double length = 1;
    // A point must go 1 / share along the freedom vector to change its projection by 1. With the
    // projection on x and freedom at 45 degrees, the share is 0.707, `step` becomes about (1, 1),
    // and a distance of 64 moves the point by 64 on both axes.
    if (std::abs(share) >= 0.005) { // otherwise they are at right angles
        length = 1 / share;
        if (std::abs(length) >= 1.5) { // Points would fly off, so they follow the vector that was set last.
            length = 1;
            way = v;
        }
    }
    gs.step[0] = way.x * length / unit;
    gs.step[1] = way.y * length / unit;
}

bool tt_hinter::line_vector(uint8_t op) {
    using enum tt_op::code;
    // The last value pushed comes off first, so the second point is popped before the first.
    const int32_t second = pop(), first = pop();
    const point *b = at_or_spare(2, second), *a = at_or_spare(1, first);
    if (!a || !b)
        return false;
    // Two points in the same place give the x axis, also where a perpendicular was asked for. Odd
    // opcodes turn the line by 90 degrees, from (x, y) to (-y, x).
    const auto along = [&](tt_vector d) {
        if (!d.x && !d.y)
            return tt_vector{unit, 0};
        return op & 1 ? direction(-double{1} * d.y, d.x) : direction(d.x, d.y);
    };
    const tt_vector now = along(a->now - b->now);
    const bool freedom = op == SFVTL_PARALLEL || op == SFVTL_PERPENDICULAR;
    set_vectors(now, !freedom, freedom);
    // The dual vector follows the line in the unhinted outline. It must come after `set_vectors`,
    // which overwrites it.
    if (op == SDPVTL_PARALLEL || op == SDPVTL_PERPENDICULAR)
        gs.dual = along(a->before - b->before);
    return true;
}

// Distances between unhinted points come from the design where both points have one: scaling rounds only once.
int32_t tt_hinter::design_distance(const point& a, const point& b, bool from_design) const {
    // Points of an assembled composite keep design positions from their own parts, which don't fit
    // together, so there the scaled positions are used.
    if (!from_design || assembled)
        return dot(a.before - b.before, gs.dual);
    // At a scale of 1.5, designed positions 1 and 2 round to 2 and 3, a distance of 1, while the
    // scaled difference rounds to 2.
    const tt_vector d = a.design - b.design;
    return dot({rounded(d.x * scale_x), rounded(d.y * scale_y)}, gs.dual);
}

bool tt_hinter::measure(uint8_t op) {
    using enum tt_op::code;
    switch (op) {
    case GC_CURRENT:
    case GC_ORIGINAL: {
        const point* p = at_or_spare(2, pop());
        if (!p)
            return false;
        // The odd form takes the position before hinting and the dual vector, the even one the
        // present position and the projection.
        push(op & 1 ? dot(p->before, gs.dual) : project(p->now));
        return true;
    }
    case SCFS: {
        const int32_t value = pop();
        point* p = at_or_spare(2, pop());
        if (!p)
            return false;
        // Moves by the difference between the wanted coordinate and the present one, so that the
        // projection becomes `value`.
        move(*p, wrap(int64_t{value} - project(p->now)));
        return true;
    }
    default: { // MD: [0] measures the outline as it stands, [1] as it was
        const int32_t second = pop(), first = pop();
        const point *a = at_or_spare(0, first), *b = at_or_spare(1, second);
        if (!a || !b)
            return false;
        // Twilight points have no design, so the design is asked for only if both zone pointers
        // select the glyph.
        push(op & 1 ? project(a->now - b->now) : design_distance(*a, *b, gs.zp[0] && gs.zp[1]));
        return true;
    }
    }
}

// Places a point at its designed distance from reference point 0, after the changes that the low
// bits of the opcode ask for.
bool tt_hinter::relative_move(uint8_t op) {
    const int32_t index = pop();
    point *p = at(1, index), *base = at(0, static_cast<int32_t>(gs.rp[0]));
    if (!p || !base)
        return false;
    int32_t d = design_distance(*p, *base, gs.zp[0] && gs.zp[1]);
    int32_t single = single_width();
    // The exclusive or is negative when the signs differ. The single width then takes the sign of
    // the distance, so that a stem that runs the other way can match it too.
    if (gs.auto_flip && (d ^ single) < 0)
        single = -single;
    if (std::abs(int64_t{d} - single) < gs.single_cut_in)
        d = single;
    // The minimum comes before rounding. With a minimum of 64, a distance of 20 becomes 64;
    // rounded to the grid first, it would be 0, and without a direction that would stay 0.
    if (op & tt_op::keeps_minimum)
        d = at_least_minimum(d, 0);
    if (op & tt_op::rounds_distance)
        d = round(d);
    move(*p, wrap(int64_t{d} - project(p->now - base->now)));
    // Point 1 gets the old reference, so this must happen before point 0 may change.
    gs.rp[1] = gs.rp[0];
    gs.rp[2] = static_cast<uint32_t>(index);
    if (op & tt_op::sets_rp0)
        gs.rp[0] = static_cast<uint32_t>(index);
    return true;
}

// Places a point at a distance taken from a control value, or at the designed one if the two
// differ too much.
bool tt_hinter::cvt_move(uint8_t op) {
    const int32_t entry = pop(), index = pop();
    point *p = at(1, index), *base = at(0, static_cast<int32_t>(gs.rp[0]));
    // The reference points change even if one of the points doesn't exist; the instruction then
    // does nothing else.
    gs.rp[1] = gs.rp[0];
    gs.rp[2] = static_cast<uint32_t>(index);
    if (op & tt_op::sets_rp0)
        gs.rp[0] = static_cast<uint32_t>(index);
    if (!p || !base)
        return true;
    // Entry -1 is allowed and means a distance of 0. Other entries outside the table end the
    // program.
    if (entry < -1 || (entry >= 0 && static_cast<size_t>(entry) >= cvt.size()))
        return false;
    int32_t wanted = cvt_value(entry);
    const int32_t single = wanted >= 0 ? single_width() : -single_width();
    if (std::abs(int64_t{wanted} - single) < gs.single_cut_in)
        wanted = single;
    // A twilight point gets its place here: it starts where the base was before hinting and goes
    // the wanted distance from there. Its old position is set too, because `designed` is measured
    // from it next.
    if (p->twilight) {
        p->now = base->before;
        displace(*p, wanted, gs.step);
        p->before = p->now;
    }
    const int32_t designed = dot(p->before - base->before, gs.dual), now = project(p->now - base->now);
    // The control value takes the direction of the designed distance, so one value can serve stems
    // of both directions.
    if (gs.auto_flip && (designed ^ wanted) < 0)
        wanted = -wanted;
    int32_t d = wanted;
    const bool rounds = op & tt_op::rounds_distance;
    // The cut-in counts only with rounding and within one zone. If it is 68, a wanted 128 and a
    // designed 200 differ by 72, so the designed 200 is kept.
    if (rounds && gs.zp[0] == gs.zp[1] && std::abs(int64_t{wanted} - designed) >= gs.cut_in)
        d = designed;
    if (op & tt_op::keeps_minimum)
        d = at_least_minimum(d, designed);
    if (rounds)
        d = round(d);
    // The move covers only what is missing, as the point or its base may have been moved before.
    move(*p, wrap(int64_t{d} - now));
    return true;
}

// Keeps points where they were between two that have moved.
bool tt_hinter::interpolate_points() {
    // Returning true is enough here, since `enough` has set `failed` and `run` looks at that.
    if (!enough())
        return true;
    const point *first = at(0, static_cast<int32_t>(gs.rp[1])), *second = at(1, static_cast<int32_t>(gs.rp[2]));
    const bool design = gs.zp[0] && gs.zp[1] && gs.zp[2];
    // These are measured once, before the loop. If a reference point is missing, the ranges are 0,
    // and the loop only takes its points off the stack.
    const int32_t old_range = first && second ? design_distance(*second, *first, design) : 0,
                  range = first && second ? project(second->now - first->now) : 0;
    for (; gs.loop > 0; --gs.loop) {
        point* p = at_or_spare(2, pop());
        if (!p || !first || !second)
            continue;
        // With the two references in the same place there is no ratio to keep. The points are
        // touched, but stay.
        if (std::abs(int64_t{old_range}) <= 1) {
            touch(*p);
            continue;
        }
        // If the references were 100 apart and now are 120, a point that was 50 from the first
        // should be 60 from it.
        const double wanted = static_cast<double>(design_distance(*p, *first, design)) * range / old_range;
        move(*p, wrap(int64_t{rounded(wanted)} - project(p->now - first->now)));
    }
    // The loop count holds for one instruction and then falls back to 1.
    gs.loop = 1;
    return true;
}

// Moves the points of each contour that no instruction has touched on this axis. Those that lie between the two touched
// points around them keep their relative place there; the others move as far as the nearer of the two. The last four
// points are the glyph's metrics, and stay.
void tt_hinter::interpolate_untouched(bool x) {
    const auto touched = [x](const point& p) { return x ? p.touched_x : p.touched_y; };
    const auto now = [x](point& p) -> int32_t& { return x ? p.now.x : p.now.y; };
    const auto before = [x](const point& p) { return x ? p.before.x : p.before.y; };
    // The design is finer than scaled positions, so it gives better ratios. Composites have no
    // common design and use the unhinted positions.
    const auto design = [&](const point& p) {
        const tt_vector v = assembled ? p.before : p.design;
        return x ? v.x : v.y;
    };
    const size_t count = glyph.size() < 4 ? 0 : glyph.size() - 4;
    count_work(count);
    for (size_t begin = 0, end; begin < count; begin = end) {
        end = begin;
        while (end < count && !glyph[end].last)
            ++end;
        end = std::min(end + 1, count);
        size_t first = begin;
        while (first < end && !touched(glyph[first]))
            ++first;
        // In a contour without any touched point there is nothing to follow, so it stays.
        if (first == end)
            continue;
        // Goes round the contour, from its end back to its beginning. It ends because at least
        // `first` is touched.
        const auto following = [&](size_t i) {
            do
                i = i + 1 == end ? begin : i + 1;
            while (!touched(glyph[i]));
            return i;
        };
        size_t from = first;
        do {
            const size_t to = following(from);
            point *low = &glyph[from], *high = &glyph[to];
            // The two touched points are sorted by where they were designed, not by their order in
            // the contour.
            if (design(*low) > design(*high))
                std::swap(low, high);
            const int32_t low_move = wrap(int64_t{now(*low)} - before(*low)),
                          high_move = wrap(int64_t{now(*high)} - before(*high));
            const double span = static_cast<double>(design(*high)) - design(*low);
            // If the lower point was designed at 0 and the upper at 100, and they now lie at 0 and
            // 150, the factor is 1.5 and a point designed at 40 goes to 60.
            const double stretched = span > 0 ? (static_cast<double>(now(*high)) - now(*low)) / span : 0;
            // Visits the points strictly between the two. If the contour has a single touched
            // point, `from` equals `to`, and the walk covers all the others, which then move as
            // far as that one.
            for (size_t i = from + 1 == end ? begin : from + 1; i != to; i = i + 1 == end ? begin : i + 1) {
                point& p = glyph[i];
                const int32_t u = design(p), b = before(p);
                if (from == to || u <= design(*low))
                    now(p) = wrap(int64_t{b} + low_move);
                else if (u >= design(*high))
                    now(p) = wrap(int64_t{b} + high_move);
                else
                    now(p) = wrap(int64_t{now(*low)} + rounded((static_cast<double>(u) - design(*low)) * stretched));
            }
            from = to;
        } while (from != first);
    }
}

// SHP, SHC and SHZ follow a reference point.
bool tt_hinter::shift(uint8_t op) {
    using enum tt_op::code;
    // Odd opcodes take reference point 1 through zone pointer 0, even ones reference point 2
    // through zone pointer 1.
    const int which = op & 1 ? 0 : 1; // of the zone pointers
    const int32_t reference = static_cast<int32_t>(gs.rp[op & 1 ? 1 : 2]);
    const point* const r = at(which, reference);
    const int32_t argument = op >= SHC_RP2 ? pop() : 0;
    if (op < SHC_RP2 && !enough())
        return true;
    // Without a reference nothing moves, but SHP must still remove its points from the stack, or
    // later instructions would read them. `enough` has made sure that there are so many.
    if (!r) {
        if (op < SHC_RP2)
            stack.resize(stack.size() - static_cast<size_t>(std::exchange(gs.loop, 1)));
        return true;
    }
    // A twilight reference of SHC counts by its present position alone. The others count by how
    // far they have moved from their unhinted place.
    const bool from_origin = r->twilight && op >= SHC_RP2 && op < SHZ_RP2;
    const int32_t d = project(from_origin ? r->now : r->now - r->before);
    if (op < SHC_RP2) {
        for (; gs.loop > 0; --gs.loop) {
            if (point* p = at_or_spare(2, pop()))
                move(*p, d);
        }
        gs.loop = 1;
        return true;
    }
    if (op >= SHZ_RP2) {
        // The argument names the zone itself, not a zone pointer: 1 is the glyph, whose four
        // metrics points stay, and other values mean the twilight zone.
        zone& z = *zones[argument == 1];
        const size_t count = argument == 1 ? z.size() - std::min<size_t>(z.size(), 4) : z.size();
        count_work(count);
        for (size_t i = 0; i < count; ++i)
            if (&z[i] != r)
                displace(z[i], d, gs.step);
        return true;
    }
    zone& z = *zones[gs.zp[2]];
    count_work(z.size());
    int32_t contour = 0;
    // `contour` counts the ends passed so far, so contour 2 begins behind the second end. The loop
    // stops once that contour is over.
    for (size_t i = 0; i + (gs.zp[2] ? 4 : 0) < z.size() && contour <= argument; ++i) {
        if (contour == std::max(argument, 0) && &z[i] != r)
            move(z[i], d);
        contour += z[i].last;
    }
    return true;
}

bool tt_hinter::intersect() {
    // The point to place was pushed first, so it comes off last.
    const int32_t b1 = pop(), b0 = pop(), a1 = pop(), a0 = pop(), index = pop();
    point *p = at(2, index), *pa0 = at(1, a0), *pa1 = at(1, a1), *pb0 = at(0, b0), *pb1 = at(0, b1);
    if (!p || !pa0 || !pa1 || !pb0 || !pb1)
        return false;
    const auto real = [](tt_vector v) { return std::pair<double, double>(v.x, v.y); };
    const auto [ax, ay] = real(pa1->now - pa0->now);
    const auto [bx, by] = real(pb1->now - pb0->now);
    const auto [dx, dy] = real(pb0->now - pa0->now);
    const double cross = ax * -by + ay * bx, inner = ax * bx + ay * by;
    // Both axes count as touched, whatever the freedom vector is, as the point may move on both.
    p->touched_x = p->touched_y = true;
    if (gs.still)
        return true;
    if (std::abs(cross) * 19 > std::abs(inner)) { // more than three degrees apart
        // `t` tells how far along line a the crossing lies. For a from (0, 0) to (64, 0) and b
        // from (32, -32) to (32, 32), `cross` is -4096 and the upper term -2048, so `t` is 0.5 and
        // the point goes to (32, 0).
        const double t = (dx * -by + dy * bx) / cross;
        p->now = {rounded(pa0->now.x + t * ax), rounded(pa0->now.y + t * ay)};
    } else {
        // Nearly parallel lines would cross far away, so the point goes to the mean of the four
        // ends instead.
        const auto middle = [](int32_t a, int32_t b, int32_t c, int32_t d) {
            return static_cast<int32_t>((int64_t{a} + b + c + d) / 4);
        };
        p->now = {middle(pa0->now.x, pa1->now.x, pb0->now.x, pb1->now.x),
                  middle(pa0->now.y, pa1->now.y, pb0->now.y, pb1->now.y)};
    }
    return true;
}

// Corrections at single sizes.
bool tt_hinter::deltas(uint8_t op) {
    using enum tt_op::code;
    const bool points = op == DELTAP1 || op == DELTAP2 || op == DELTAP3;
    int32_t later = 0; // The second and third instruction of each kind reach 16 and 32 sizes further.
    if (op == DELTAP2 || op == DELTAC2)
        later = 16;
    else if (op == DELTAP3 || op == DELTAC3)
        later = 32;
    const int32_t size = ppem();
    for (int32_t n = pop(); n > 0 && !failed; --n) {
        // Each pair has the point or control value on top and the packed correction below it.
        const int32_t index = pop(), how = pop();
        point* const p = points ? at(0, index) : nullptr;
        if (p)
            touch(*p); // at every size
        // The upper bits of the correction select one size. With a base of 9, a 3 there means 12
        // pixels per em in the first instruction and 28 in the second.
        if (index < 0 || int64_t{how >> 4} + later + gs.delta_base != size)
            continue;
        // The low four bits count steps without a zero: 0 to 7 mean -8 to -1, and 8 to 15 mean 1
        // to 8.
        const int32_t s = (how & 15) - 8, steps_of = s >= 0 ? s + 1 : s;
        // A step is a pixel halved `delta_shift` times. With a shift of 3 it is 8 units, so low
        // bits of 9, two steps, move by 16, a quarter of a pixel.
        const int32_t by = steps_of * (1 << std::clamp(6 - gs.delta_shift, 0, 6));
        if (p) {
            move(*p, by);
        } else if (!points) {
            if (static_cast<size_t>(index) >= cvt.size())
                return false;
            int32_t& v = cvt[static_cast<size_t>(index)];
            // The correction is meant along the projection, while the table is kept at the larger
            // scale, so it is divided by the factor that `cvt_value` multiplies by.
            v = wrap(int64_t{v} + rounded(by / stretch()));
        }
    }
    return true;
}

bool tt_hinter::absolute_move(uint8_t op) {
    using enum tt_op::code;
    switch (op) {
    case MDAP:
    case MDAP_ROUND: {
        const int32_t index = pop();
        point* p = at(0, index);
        if (!p)
            return false;
        const int32_t now = project(p->now);
        // Without rounding the point only gets touched. With it, the coordinate is rounded as a
        // position, so that the grid is even across 0.
        move(*p, op & 1 ? wrap(int64_t{round(now, true)} - now) : 0);
        gs.rp[0] = gs.rp[1] = static_cast<uint32_t>(index);
        return true;
    }
    case MIAP:
    case MIAP_ROUND: {
        const int32_t entry = pop(), index = pop();
        point* p = at_or_spare(0, index);
        if (!p || entry < 0 || static_cast<size_t>(entry) >= cvt.size())
            return false;
        int32_t wanted = cvt_value(entry);
        // A twilight point is made here, at the wanted distance from the origin, and its old
        // position goes with it.
        if (p->twilight) {
            p->now = {};
            displace(*p, wanted, gs.step);
            p->before = p->now;
        }
        const int32_t now = project(p->now);
        if (op & 1) {
            if (gs.auto_flip && now < 0 && wanted > 0)
                wanted = -wanted;
            // A control value too far from where the outline has the point is dropped in favour of
            // the outline. Twilight points have no outline, so for zone 0 the value always holds.
            if (gs.zp[0] && std::abs(int64_t{wanted} - now) > gs.cut_in)
                wanted = now;
            wanted = round(wanted);
        }
        move(*p, wrap(int64_t{wanted} - now));
        gs.rp[0] = gs.rp[1] = static_cast<uint32_t>(index);
        return true;
    }
    default:
        return false;
    }
}

bool tt_hinter::point_instruction(uint8_t op) {
    using enum tt_op::code;
    switch (op) {
    case SHPIX: {
        const int32_t amount = pop();
        // SHPIX moves by the amount along the freedom vector itself, so it doesn't use `step`,
        // which makes up for the angle to the projection.
        const double along[2] = {double{1} * gs.freedom.x / unit, double{1} * gs.freedom.y / unit};
        // The check runs in each round, against the points that are still to come.
        for (; enough() && gs.loop > 0; --gs.loop) {
            point* p = at_or_spare(2, pop());
            if (!p)
                continue;
            touch(*p);
            displace(*p, amount, along);
        }
        gs.loop = 1;
        return true;
    }
    case MSIRP:
    case MSIRP_SET_RP0: {
        const int32_t distance = pop(), index = pop();
        point *p = at(1, index), *base = at(0, static_cast<int32_t>(gs.rp[0]));
        if (!p || !base || (p->twilight && base->metric))
            return true;
        if (p->twilight) {
            // As in `cvt_move`, a twilight point first gets a place relative to the base's
            // unhinted position.
            p->now = base->before;
            displace(*p, distance, gs.step);
            p->before = p->now;
        }
        move(*p, wrap(int64_t{distance} - project(p->now - base->now)));
        gs.rp[1] = gs.rp[0];
        gs.rp[2] = static_cast<uint32_t>(index);
        if (op & 1)
            gs.rp[0] = static_cast<uint32_t>(index);
        return true;
    }
    case ALIGNRP: {
        const point* base = at(0, static_cast<int32_t>(gs.rp[0]));
        for (; enough() && gs.loop > 0; --gs.loop) {
            point* p = at(1, pop());
            // A distance of 0 from the reference is wanted, so the whole present distance is taken
            // back.
            if (p && base)
                move(*p, wrap(-int64_t{project(p->now - base->now)}));
        }
        gs.loop = 1;
        return true;
    }
    case ALIGNPTS: {
        const int32_t second = pop(), first = pop();
        point *a = at_or_spare(1, first), *b = at_or_spare(0, second);
        if (!a || !b)
            return false;
        // The two points meet halfway: at a distance of 64, one goes 32 forward and the other 32
        // back.
        const int32_t half = rounded(project(b->now - a->now) / 2.0);
        move(*a, half);
        move(*b, -half);
        return true;
    }
    case UTP: {
        point* p = at_or_spare(0, pop());
        if (!p)
            return false;
        // Takes the mark off only on the axes of the freedom vector, so that a later IUP moves the
        // point there again.
        p->touched_x = p->touched_x && !gs.freedom.x;
        p->touched_y = p->touched_y && !gs.freedom.y;
        return true;
    }
    case ISECT:
        return intersect();
    case IUP_Y:
    case IUP_X:
        if (!gs.still)
            interpolate_untouched(op == IUP_X);
        return true;
    case IP:
        return interpolate_points();
    default:
        return false;
    }
}

bool tt_hinter::flip_instruction(uint8_t op) {
    using enum tt_op::code;
    switch (op) {
    case FLIPPT:
        for (; enough() && gs.loop > 0; --gs.loop) {
            const int32_t index = pop();
            // Flips name points of the glyph directly, whatever the zone pointers say.
            if (index < 0 || static_cast<size_t>(index) >= glyph.size())
                return false;
            // The exclusive or with 1 turns the flag around. With hints off it is one with 0,
            // which changes nothing.
            glyph[static_cast<size_t>(index)].on_curve ^= !gs.still;
        }
        gs.loop = 1;
        return true;
    case FLIPRGON:
    case FLIPRGOFF: {
        const int32_t last = pop(), first = pop();
        if (first < 0 || last < 0 || static_cast<size_t>(std::max(first, last)) >= glyph.size())
            return false;
        count_work(static_cast<size_t>(std::max(last - first, 0)));
        for (int32_t i = first; i <= last && !gs.still; ++i)
            glyph[static_cast<size_t>(i)].on_curve = op == FLIPRGON;
        return true;
    }
    default:
        return false;
    }
}

bool tt_hinter::vector_instruction(uint8_t op) {
    using enum tt_op::code;
    switch (op) {
    case SVTCA_Y:
    case SVTCA_X:
    case SPVTCA_Y:
    case SPVTCA_X:
    case SFVTCA_Y:
    case SFVTCA_X:
        // This relies on the opcodes' order: the first pair sets both vectors, the second the
        // projection, the third the freedom, and the odd one of each pair means x.
        set_vectors(op & 1 ? tt_vector{unit, 0} : tt_vector{0, unit}, op <= SPVTCA_X, op <= SVTCA_X || op >= SFVTCA_Y);
        return true;
    case SPVTL_PARALLEL:
    case SPVTL_PERPENDICULAR:
    case SFVTL_PARALLEL:
    case SFVTL_PERPENDICULAR:
    case SDPVTL_PARALLEL:
    case SDPVTL_PERPENDICULAR:
        return line_vector(op);
    case SPVFS:
    case SFVFS: {
        // Only the low 16 bits count, as signed 2.14 numbers, and y lies on top. `direction` then
        // makes the length 1 again.
        const auto y = static_cast<int16_t>(pop()), x = static_cast<int16_t>(pop());
        set_vectors(direction(x, y), op == SPVFS, op == SFVFS);
        return true;
    }
    case GPV:
    case GFV: {
        const tt_vector v = op == GPV ? gs.projection : gs.freedom;
        // Here x goes first, so y ends on top, just as SPVFS and SFVFS expect it.
        push(v.x);
        push(v.y);
        return true;
    }
    case SFVTPV:
        set_vectors(gs.projection, false, true);
        return true;
    default:
        return false;
    }
}

bool tt_hinter::state_instruction(uint8_t op) {
    using enum tt_op::code;
    switch (op) {
    case SRP0:
    case SRP1:
    case SRP2:
        // Any number is stored here. `at` and `at_or_spare` check it when the point is used, and a
        // negative one comes out negative again there.
        gs.rp[op - SRP0] = static_cast<uint32_t>(pop());
        return true;
    case SZP0:
    case SZP1:
    case SZP2:
    case SZPS: {
        const int32_t z = pop();
        if (z < 0 || z > 1)
            return false;
        if (op == SZPS)
            std::fill(gs.zp, gs.zp + 3, static_cast<uint32_t>(z));
        else
            gs.zp[op - SZP0] = static_cast<uint32_t>(z);
        return true;
    }
    case SLOOP:
        gs.loop = std::clamp(pop(), 0, 0xffff);
        return true;
    case RTG:
        gs.rounding = round_state::grid;
        return true;
    case RTHG:
        gs.rounding = round_state::half_grid;
        return true;
    case RTDG:
        gs.rounding = round_state::double_grid;
        return true;
    case RDTG:
        gs.rounding = round_state::down;
        return true;
    case RUTG:
        gs.rounding = round_state::up;
        return true;
    case ROFF:
        gs.rounding = round_state::off;
        return true;
    case SROUND:
        super_round(static_cast<uint32_t>(pop()), 64);
        return true;
    case S45ROUND:
        // 45 is about 64 divided by the square root of 2, the grid for lines at 45 degrees.
        super_round(static_cast<uint32_t>(pop()), 45);
        return true;
    case SMD:
        gs.minimum = pop();
        return true;
    case SCVTCI:
        gs.cut_in = pop();
        return true;
    case SSWCI:
        gs.single_cut_in = pop();
        return true;
    case SSW:
        gs.single_value = pop();
        return true;
    case MPPEM:
    case MPS:
        push(ppem());
        return true;
    case FLIPON:
        gs.auto_flip = true;
        return true;
    case FLIPOFF:
        gs.auto_flip = false;
        return true;
    // These instructions have no effect here, but their argument must still leave the stack.
    case DEBUG_CALL:
    case SANGW:
    case AA:
    case SCANCTRL:
    case SCANTYPE:
        pop();
        return true;
    case SDB:
        gs.delta_base = pop();
        return true;
    case SDS:
        // The range fits the shift in `deltas`, from a whole pixel down to a 64th.
        gs.delta_shift = std::clamp(pop(), 0, 6);
        return true;
    case GETINFO: {
        const int32_t asked = pop();
        // Scales that differ by no more than a thousandth count as equal.
        const bool stretched = std::abs(scale_x - scale_y) > scale_x * 0.001;
        // Version, and whether the axes are scaled apart. Text at an angle isn't fitted at all.
        push((asked & 1 ? engine_version : 0) | (asked & 4 && stretched ? 0x200 : 0));
        return true;
    }
    case INSTCTRL: {
        pop(); // Whichever setting is meant, fonts turn hints off with it.
        // Set by the CVT program, this goes into the saved state, and `instruct` then skips glyph
        // programs altogether.
        gs.still = pop() != 0;
        return true;
    }
    default:
        return false;
    }
}

bool tt_hinter::stack_instruction(uint8_t op) {
    using enum tt_op::code;
    // The short pushes have their count in the opcode, so they are handled by range and not by
    // name.
    if (op >= PUSHB)
        return push_bytes((op & 7U) + 1, op >= PUSHW ? 2 : 1);
    switch (op) {
    case DUP: {
        const int32_t v = pop();
        push(v);
        push(v);
        return true;
    }
    case POP:
        pop();
        return true;
    case CLEAR:
        stack.clear();
        return true;
    case SWAP:
        if (stack.size() < 2)
            return false;
        std::swap(stack.back(), stack[stack.size() - 2]);
        return true;
    case DEPTH:
        // The depth is taken before the push, so it doesn't count itself.
        push(static_cast<int32_t>(stack.size()));
        return true;
    case CINDEX:
    case MINDEX: {
        const int32_t k = pop();
        if (!k && op == CINDEX) {
            push(k); // the copy of itself
            return true;
        }
        // Number 1 is the top value once the number itself is gone.
        if (k < 1 || static_cast<size_t>(k) > stack.size())
            return false;
        // Taking a value out moves all those above it, so deep ones cost extra steps. A copy costs
        // none.
        count_work(op == MINDEX ? static_cast<size_t>(k) : 0);
        const auto place_of = stack.end() - k;
        // The value is copied before the stack changes, because `place_of` is no longer valid
        // after that.
        const int32_t v = *place_of;
        if (op == MINDEX)
            stack.erase(place_of);
        push(v);
        return true;
    }
    case ROLL:
        if (stack.size() < 3)
            return false;
        // The third value from the top comes up: a, b, c with c on top becomes b, c, a.
        std::rotate(stack.end() - 3, stack.end() - 2, stack.end());
        return true;
    case NPUSHB:
    case NPUSHW: {
        const size_t n = byte_at(here.program, here.at++);
        return push_bytes(n, op == NPUSHW ? 2 : 1);
    }
    default:
        return false;
    }
}

bool tt_hinter::flow_instruction(uint8_t op) {
    using enum tt_op::code;
    switch (op) {
    case ELSE:
        // An ELSE is run only at the end of a branch that was taken, so everything up to the EIF
        // is passed over.
        return skip_branch(false);
    case JMPR:
        return jump(pop());
    case LOOPCALL: {
        const int32_t f = pop(), times = pop();
        // Numbers beyond the table are ignored, just as `define` ignores them. An empty entry
        // within it makes `call` fail.
        return f >= 0 && (static_cast<size_t>(f) >= functions.size() || call(functions[static_cast<size_t>(f)], times));
    }
    case CALL: {
        const int32_t f = pop();
        return f >= 0 && (static_cast<size_t>(f) >= functions.size() || call(functions[static_cast<size_t>(f)], 1));
    }
    case FDEF:
        return define(true);
    case IDEF:
        return define(false);
    case ENDF: {
        // An ENDF outside a call ends the program as failed.
        if (calls.empty())
            return false;
        frame& f = calls.back();
        // Starts the body again while LOOPCALL has runs left. Otherwise the return place is copied
        // before the frame that holds it is removed.
        if (--f.left > 0) {
            here = f.start;
        } else {
            here = f.back;
            calls.pop_back();
        }
        return true;
    }
    case IF:
        // A true condition simply goes on with the next instruction. A false one continues behind
        // the matching ELSE or EIF.
        return pop() || skip_branch(true);
    case EIF:
        return true;
    case JROT: {
        // The condition is on top and the offset below it, and both are popped even if there is no
        // jump.
        const int32_t e = pop(), offset = pop();
        return !e || jump(offset);
    }
    case JROF: {
        const int32_t e = pop(), offset = pop();
        return e || jump(offset);
    }
    default:
        return false;
    }
}

bool tt_hinter::storage_instruction(uint8_t op) {
    using enum tt_op::code;
    switch (op) {
    case WS: {
        int32_t v = pop();
        const int32_t i = pop();
        if (i < 0 || static_cast<size_t>(i) >= storage.size())
            return false;
        // Fonts that compare the sizes of both axes, to give up when they differ, are told that they agree.
        const size_t at = instruction;
        // The pattern is MPPEM, any one byte, MPPEM and EQ right before this instruction. Only a
        // result of 0 is changed, and only as it is stored.
        if (!v && at >= 4 && here.program[at - 4] == MPPEM && here.program[at - 2] == MPPEM &&
            here.program[at - 1] == EQ)
            v = 1;
        storage[static_cast<size_t>(i)] = v;
        return true;
    }
    case RS: {
        const int32_t i = pop();
        if (i < 0 || static_cast<size_t>(i) >= storage.size())
            return false;
        push(storage[static_cast<size_t>(i)]);
        return true;
    }
    case WCVTP:
    case WCVTF: {
        const int32_t v = pop(), i = pop();
        // WCVTF gives font units, which are scaled. WCVTP gives pixels along the projection, so
        // dividing by the stretch makes RCVT return the same value, save for rounding. Writes
        // outside the table are ignored, while reads there end the program.
        if (i >= 0 && static_cast<size_t>(i) < cvt.size())
            cvt[static_cast<size_t>(i)] = rounded(op == WCVTF ? v * std::max(scale_x, scale_y) : v / stretch());
        return true;
    }
    case RCVT: {
        const int32_t i = pop();
        if (i < 0 || static_cast<size_t>(i) >= cvt.size())
            return false;
        push(cvt_value(i));
        return true;
    }
    default:
        return false;
    }
}

bool tt_hinter::arithmetic_instruction(uint8_t op) {
    using enum tt_op::code;
    // The right operand is on top, so it is popped first: pushing 5 and then 3 makes SUB give 2.
    const auto two = [&](auto f) {
        const int32_t b = pop(), a = pop();
        push(f(a, b));
        return true;
    };
    const auto one = [&](auto f) {
        push(f(pop()));
        return true;
    };
    switch (op) {
    case LT:
        return two([](int32_t a, int32_t b) { return a < b; });
    case LTEQ:
        return two([](int32_t a, int32_t b) { return a <= b; });
    case GT:
        return two([](int32_t a, int32_t b) { return a > b; });
    case GTEQ:
        return two([](int32_t a, int32_t b) { return a >= b; });
    case EQ:
        return two([](int32_t a, int32_t b) { return a == b; });
    case NEQ:
        return two([](int32_t a, int32_t b) { return a != b; });
    case ODD:
        // Bit 6 is the lowest bit of the whole pixels. With rounding to the grid, 70 becomes 64,
        // one pixel, which is odd.
        return one([&](int32_t v) { return round(v) >> 6 & 1; });
    case EVEN:
        return one([&](int32_t v) { return ~round(v) >> 6 & 1; });
    case AND:
        return two([](int32_t a, int32_t b) { return a && b; });
    case OR:
        return two([](int32_t a, int32_t b) { return a || b; });
    case NOT:
        return one([](int32_t v) { return !v; });
    case ADD:
        return two([](int32_t a, int32_t b) { return wrap(int64_t{a} + b); });
    case SUB:
        return two([](int32_t a, int32_t b) { return wrap(int64_t{a} - b); });
    case DIV:
        // The factor 64 keeps the result in 26.6 format: 96 / 32, or 1.5 by 0.5, gives 192, which
        // is 3. Dividing by 0 gives 0 and the program goes on.
        return two([](int32_t a, int32_t b) { return b ? wrap(int64_t{a} * 64 / b) : 0; });
    case MUL:
        return two([](int32_t a, int32_t b) {
            const int64_t v = int64_t{a} * b;
            // Halves go away from zero, as the division cuts towards it: 96 times 96 gives 9248 /
            // 64 = 144, which is 2.25.
            return wrap((v + (v < 0 ? -32 : 32)) / 64);
        });
    case ABS:
        return one([](int32_t v) { return wrap(std::abs(int64_t{v})); });
    case NEG:
        return one([](int32_t v) { return wrap(-int64_t{v}); });
    case FLOOR:
        // Clearing the low six bits goes down for negative values too: -10 becomes -64.
        return one([](int32_t v) { return v & ~63; });
    case CEILING:
        return one([](int32_t v) { return wrap((int64_t{v} + 63) & ~63); });
    case ROUND_0:
    case ROUND_1:
    case ROUND_2:
    case ROUND_3:
        // The four forms differ by the kind of distance they are meant for, which makes no
        // difference here. The NROUND forms therefore leave the value as it is.
        return one([&](int32_t v) { return round(v); });
    case NROUND_0:
    case NROUND_1:
    case NROUND_2:
    case NROUND_3:
        return true;
    case MAXIMUM:
        return two([](int32_t a, int32_t b) { return std::max(a, b); });
    case MINIMUM:
        return two([](int32_t a, int32_t b) { return std::min(a, b); });
    default:
        return false;
    }
}

// Calls what a font has defined for an instruction that the format leaves free.
bool tt_hinter::font_instruction(uint8_t op) { return definitions[op].program.empty() || call(definitions[op], 1); }

bool tt_hinter::step(uint8_t op) {
    using enum tt_op::code;
    // The table is built at compile time, with one entry for each possible opcode, so the call
    // below needs no check.
    static constexpr auto functions = [] {
        std::array<bool (tt_hinter::*)(uint8_t), 256> table;
        // Opcodes that nothing below claims go to the font's own definitions, and do nothing if it
        // has none.
        table.fill(&tt_hinter::font_instruction);
        const auto set = [&table](auto function, std::initializer_list<uint8_t> ops) {
            for (const uint8_t each : ops)
                table[each] = function;
        };
        set(&tt_hinter::vector_instruction, {SVTCA_Y, SVTCA_X, SPVTCA_Y, SPVTCA_X, SFVTCA_Y, SFVTCA_X, SPVTL_PARALLEL,
                                             SPVTL_PERPENDICULAR, SFVTL_PARALLEL, SFVTL_PERPENDICULAR, SPVFS, SFVFS,
                                             GPV, GFV, SFVTPV, SDPVTL_PARALLEL, SDPVTL_PERPENDICULAR});
        set(&tt_hinter::state_instruction,
            {SRP0,   SRP1,     SRP2, SZP0, SZP1,  SZP2,  SZPS,   SLOOP,    RTG,        RTHG,     SMD,
             SCVTCI, SSWCI,    SSW,  RTDG, MPPEM, MPS,   FLIPON, FLIPOFF,  DEBUG_CALL, SDB,      SDS,
             SROUND, S45ROUND, ROFF, RUTG, RDTG,  SANGW, AA,     SCANCTRL, GETINFO,    SCANTYPE, INSTCTRL});
        set(&tt_hinter::stack_instruction, {DUP, POP, CLEAR, SWAP, DEPTH, CINDEX, MINDEX, NPUSHB, NPUSHW, ROLL});
        // The pushes, like MDRP and MIRP further down, fill whole ranges because their low bits
        // are arguments. The methods take them from the opcode.
        std::fill(table.begin() + PUSHB, table.begin() + MDRP, &tt_hinter::stack_instruction);
        set(&tt_hinter::flow_instruction, {ELSE, JMPR, LOOPCALL, CALL, FDEF, ENDF, IF, EIF, JROT, JROF, IDEF});
        set(&tt_hinter::storage_instruction, {WS, RS, WCVTP, RCVT, WCVTF});
        set(&tt_hinter::arithmetic_instruction,
            {LT,      LTEQ,    GT,      GTEQ,     EQ,       NEQ,      ODD,      EVEN,    AND,     OR,
             NOT,     ADD,     SUB,     DIV,      MUL,      ABS,      NEG,      FLOOR,   CEILING, ROUND_0,
             ROUND_1, ROUND_2, ROUND_3, NROUND_0, NROUND_1, NROUND_2, NROUND_3, MAXIMUM, MINIMUM});
        set(&tt_hinter::point_instruction,
            {ALIGNPTS, UTP, SHPIX, MSIRP, MSIRP_SET_RP0, ALIGNRP, ISECT, IUP_Y, IUP_X, IP});
        set(&tt_hinter::flip_instruction, {FLIPPT, FLIPRGON, FLIPRGOFF});
        set(&tt_hinter::shift, {SHP_RP2, SHP_RP1, SHC_RP2, SHC_RP1, SHZ_RP2, SHZ_RP1});
        set(&tt_hinter::measure, {GC_CURRENT, GC_ORIGINAL, SCFS, MD_CURRENT, MD_ORIGINAL});
        set(&tt_hinter::deltas, {DELTAP1, DELTAP2, DELTAP3, DELTAC1, DELTAC2, DELTAC3});
        set(&tt_hinter::absolute_move, {MDAP, MDAP_ROUND, MIAP, MIAP_ROUND});
        std::fill(table.begin() + MDRP, table.begin() + MIRP, &tt_hinter::relative_move);
        std::fill(table.begin() + MIRP, table.end(), &tt_hinter::cvt_move);
        return table;
    }();
    return (this->*functions[op])(op);
}

// ----- glyphs

// Runs a glyph's own program on the points in the glyph zone, of which the last four tell its metrics.
bool tt_hinter::instruct(font_bytes program, bool composite) {
    // The scaled outline is kept as the old position, against which the instructions measure.
    for (point& p : glyph)
        p.before = p.now;
    // Fonts place their last stem from the advance width, and expect that on the grid.
    const auto metrics = std::span(glyph).last(4);
    // Only the present position is rounded. The old one stays exact, and this happens also for
    // glyphs without a program.
    for (point& p : metrics)
        p.now = {to_grid(p.now.x), to_grid(p.now.y)};
    if (program.empty() || size_gs.still)
        return true;
    // The steps aren't restored, only the state, so a glyph of many parts can't get a fresh
    // allowance with each one.
    gs = size_gs;
    cvt = size_cvt;
    storage = size_storage;
    twilight = size_twilight;
    assembled = composite;
    return run(program);
}

// Loads the parts one by one, gathers them in `whole` and then runs the composite's own program on
// all points together. Parts come back already hinted by their own programs.
bool tt_hinter::load_parts(font_bytes data, int level) {
    std::vector<tt_component> parts;
    font_bytes program;
    if (level >= tt_most_levels || !tt_read_components(data, parts, &program))
        return false;
    // `load` overwrites both the glyph zone and `phantoms`, so the points gathered so far and the
    // composite's own metrics are kept here.
    zone whole;
    tt_vector own[4];
    std::copy(phantoms, phantoms + 4, own);
    for (const tt_component& c : parts) {
        if (--parts_left < 0 || !load(c.glyph, level + 1))
            return false;
        // Such a part replaces the composite's metrics with its own, as its program has left them.
        if (c.gives_metrics())
            std::copy(phantoms, phantoms + 4, own);
        // A loaded part ends with its four metrics points, which don't belong in the outline.
        glyph.resize(glyph.size() - 4);
        const bool bent = c.is_transformed();
        if (bent)
            for (point& p : glyph) {
                const tt_vector v = p.now;
                p.now = {rounded(static_cast<double>(c.xx) * v.x + static_cast<double>(c.xy) * v.y),
                         rounded(static_cast<double>(c.yx) * v.x + static_cast<double>(c.yy) * v.y)};
            }
        tt_vector by;
        if (c.is_offset()) {
            double x = c.first, y = c.second;
            if (c.scales_offset() && bent) {
                x *= std::hypot(c.xx, c.yx);
                y *= std::hypot(c.xy, c.yy);
            }
            by = {rounded(x * scale_x), rounded(y * scale_y)};
            // Whole pixels keep the part's hinted stems on the grid.
            if (c.round_offset())
                by = {to_grid(by.x), to_grid(by.y)};
        } else {
            // The parent's number counts through the parts already placed, the child's within this
            // part. For the first part `whole` is empty, so it can't be placed this way.
            const auto parent = static_cast<size_t>(c.first), child = static_cast<size_t>(c.second);
            if (parent >= whole.size() || child >= glyph.size())
                return false;
            by = whole[parent].now - glyph[child].now;
        }
        if (whole.size() + glyph.size() > tt_most_points)
            return false;
        for (point& p : glyph) {
            p.now = p.now + by;
            // The marks come from the part's own program. Left in place, they would stop the
            // composite's IUP from moving these points.
            p.touched_x = p.touched_y = false;
            whole.push_back(p);
        }
    }
    glyph = std::move(whole);
    for (int i = 0; i < 4; ++i) {
        phantoms[i] = own[i];
        point& made = glyph.emplace_back();
        made.now = own[i];
        made.metric = true;
    }
    // Without a program the metrics stay unrounded, because `instruct` isn't called at all.
    const bool fine = program.empty() || instruct(program, true);
    // The results go back into `phantoms` for the composite or the `draw` that asked for this
    // glyph.
    for (size_t i = 0; i < 4; ++i)
        phantoms[i] = glyph[glyph.size() - 4 + i].now;
    return fine;
}

bool tt_hinter::load(uint32_t number, int level) {
    if (font.has_lost(number))
        return false;
    const font_bytes data = font.glyph_data(number);
    // The first metrics point is the origin: a left edge of 50 with a side bearing of 30 puts it
    // at 20. The second lies one advance further, and the two vertical ones stay at 0.
    const int32_t left = data.empty() ? 0 : sbe16_at(data, 2) - font.left_bearing(number);
    const tt_vector design[4] = {{left, 0}, {left + static_cast<int32_t>(font.advance(number)), 0}, {}, {}};
    for (int i = 0; i < 4; ++i)
        phantoms[i] = scaled(design[i]);
    glyph.clear();
    // A negative number of contours marks a composite glyph.
    if (!data.empty() && sbe16_at(data, 0) < 0)
        return load_parts(data, level);
    raw.clear();
    font_bytes program;
    // A blank glyph has no data and is fine: it goes on with the metrics points alone.
    if (!data.empty() && !tt_read_points(data, raw, &program))
        return false;
    glyph.reserve(raw.size() + 4);
    for (const tt_point& p : raw) {
        point& made = glyph.emplace_back();
        made.design = {p.x, p.y};
        made.now = scaled(made.design);
        made.on_curve = p.on_curve;
        made.last = p.last;
    }
    for (int i = 0; i < 4; ++i) {
        point& made = glyph.emplace_back();
        made.design = design[i];
        made.now = phantoms[i];
        made.metric = true;
    }
    // Only the glyph that is drawn is moved to its origin. Parts keep their designed place, since
    // the offsets in the composite count from there.
    if (!level)
        for (point& p : glyph)
            p.now.x = wrap(int64_t{p.now.x} - phantoms[0].x);
    const bool fine = instruct(program, false);
    for (size_t i = 0; i < 4; ++i)
        phantoms[i] = glyph[glyph.size() - 4 + i].now;
    return fine;
}

bool tt_hinter::draw(uint32_t number, glyph_shape& out) {
    // Both allowances are for one glyph with all its parts.
    parts_left = tt_most_parts;
    steps = 0;
    if (!works || number >= font.glyph_count() || !load(number, 0))
        return false;
    raw.clear();
    // The origin moves by whole pixels only, so what the program has put on the grid stays there.
    const int32_t left = to_grid(phantoms[0].x);
    // Adding 4 on the left leaves the metrics points out and can't go below 0, as a subtraction
    // from the size could.
    for (size_t i = 0; i + 4 < glyph.size(); ++i) {
        const point& p = glyph[i];
        raw.push_back({wrap(int64_t{p.now.x} - left), p.now.y, p.on_curve, p.last});
    }
    tt_points_to_shape(raw, 1.0F / 64, out);
    return true;
}

} // namespace rip
