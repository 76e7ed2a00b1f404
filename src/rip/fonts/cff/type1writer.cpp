/*
 * Turns outline events into a Type 1 charstring. Stems are only collected at first; the first mask
 * or move writes them ahead of the outline, and later masks write their own choice of them. Each
 * drawing call turns absolute points into offsets in hundredths of a unit and appends the shortest
 * operator that fits to the body. finish() comes last and wraps the body between the width and
 * endchar.
 */
#include "rip/fonts/cff/type1writer.h"

#include <cmath>
#include <numeric>
#include <utility>

namespace rip {
namespace {

constexpr int64_t per_unit = 100;

int64_t hundredths_of(int32_t fixed) { return std::llround(fixed / 65536.0 * per_unit); }

// One byte holds -107 to 107, two bytes hold up to 1131 either way, and the rest takes a 255 and
// four bytes. For 1000, beyond is 892, which gives 247 + 3 = 250 and then the low byte 124.
void put_integer(byte_buffer& out, int64_t value) {
    const auto put = [&out](int64_t byte) { out.push_back(static_cast<uint8_t>(byte)); };
    const int64_t beyond = std::abs(value) - 108;
    if (beyond < 0) {
        put(value + 139);
    } else if (beyond < 1024) {
        put((value > 0 ? 247 : 251) + (beyond >> 8));
        put(beyond);
    } else {
        put(255);
        for (const int shift : {24, 16, 8, 0})
            put(value >> shift);
    }
}

// Operands are in hundredths, and fractions are written as a division in lowest terms: 1250 shares
// 50 with 100, so it becomes 25 2 div. Zero shares all of 100 and stays a plain 0.
void put_operator(byte_buffer& out, std::initializer_list<int64_t> operands, charstring_op op) {
    constexpr uint8_t escape = 12, divide = 12;
    for (const int64_t hundredths : operands) {
        const int64_t common = std::gcd(hundredths, per_unit);
        put_integer(out, hundredths / common);
        if (common != per_unit) {
            put_integer(out, per_unit / common);
            out.insert(out.end(), {escape, divide});
        }
    }
    out.push_back(static_cast<uint8_t>(op));
}

} // namespace

// Type 2 gives a ghost stem a negative width.
void t1_writer::stem(bool vertical, int32_t edge, int32_t width) {
    // An edge of 100 with a width of -20 is stored as 80 and 20.
    const int64_t first = hundredths_of(edge), across = hundredths_of(width);
    stems.push_back({vertical, std::min(first, first + across), std::abs(across)});
}

void t1_writer::write_hint(const hint& stem) {
    put_operator(body, {stem.edge, stem.width}, stem.vertical ? charstring_op::vstem : charstring_op::hstem);
}

void t1_writer::mask(bool counter, font_bytes bits) {
    if (counter)
        return;
    // The first set has no older hints to drop, so it needs no call. Operands are scaled because
    // put_operator takes hundredths.
    if (std::exchange(has_hints, true))
        put_operator(body, {3 * per_unit, 4 * per_unit}, charstring_op::callsubr);
    // Bits run from the highest down in the order of the stem() calls: stem 9 is bit 0x40 of byte
    // 1.
    for (size_t i = 0; i < stems.size() && i / 8 < bits.size(); ++i)
        if (bits[i / 8] & 0x80 >> i % 8)
            write_hint(stems[i]);
}

t1_writer::point t1_writer::step_to(t2_point to) {
    const point from = std::exchange(at, {hundredths_of(to.x), hundredths_of(to.y)});
    return {at.x - from.x, at.y - from.y};
}

void t1_writer::move(t2_point to) {
    // Without an earlier mask, all stems hold from the start. The flag is set even if there are
    // none.
    if (!std::exchange(has_hints, true))
        for (const hint& stem : stems)
            write_hint(stem);
    const point d = step_to(to);
    if (d.y == 0)
        put_operator(body, {d.x}, charstring_op::hmoveto);
    else if (d.x == 0)
        put_operator(body, {d.y}, charstring_op::vmoveto);
    else
        put_operator(body, {d.x, d.y}, charstring_op::rmoveto);
}

void t1_writer::line(t2_point to) {
    const point d = step_to(to);
    if (d.y == 0)
        put_operator(body, {d.x}, charstring_op::hlineto);
    else if (d.x == 0)
        put_operator(body, {d.y}, charstring_op::vlineto);
    else
        put_operator(body, {d.x, d.y}, charstring_op::rlineto);
}

void t1_writer::curve(t2_point first, t2_point second, t2_point to) {
    // Each step moves the current point, so the three must be taken in path order.
    const point a = step_to(first);
    const point b = step_to(second);
    const point c = step_to(to);
    if (a.y == 0 && c.x == 0)
        put_operator(body, {a.x, b.x, b.y, c.y}, charstring_op::hvcurveto);
    else if (a.x == 0 && c.y == 0)
        put_operator(body, {a.y, b.x, b.y, c.x}, charstring_op::vhcurveto);
    else
        put_operator(body, {a.x, a.y, b.x, b.y, c.x, c.y}, charstring_op::rrcurveto);
}

void t1_writer::close() { put_operator(body, {}, charstring_op::closepath); }

byte_buffer t1_writer::finish(float width) {
    byte_buffer out;
    // The side bearing is 0 because the first offset is counted from the origin.
    put_operator(out, {0, std::llround(width * per_unit)}, charstring_op::hsbw);
    out.insert(out.end(), body.begin(), body.end());
    put_operator(out, {}, charstring_op::endchar);
    return out;
}

std::span<const byte_buffer> t1_standard_subroutines() {
    static const byte_buffer subroutines[] = {
        {142, 139, 12, 16, 12, 17, 12, 17, 12, 33, 11}, // 3 0 callothersubr pop pop setcurrentpoint return
        {139, 140, 12, 16, 11},                         // 0 1 callothersubr return
        {139, 141, 12, 16, 11},                         // 0 2 callothersubr return
        {11},                                           // return
        {140, 142, 12, 16, 12, 17, 10, 11},             // 1 3 callothersubr pop callsubr return
    };
    return subroutines;
}

} // namespace rip
