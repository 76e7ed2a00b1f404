/*
 * Converts between bytes or UTF-16 units and code points, one sequence at a time, and builds
 * measuring and bulk conversion on top. decodeUtf8 tells the kinds of error apart. dizNextUtf8
 * folds them into dizNoCodePoint, while dizUtf8ToUtf16 passes them on and still writes an overlong
 * form. Decoders move the caller's cursor, and encoders move the output's position and shrink its
 * room. No state is kept between calls, so a caller can continue from where the cursor stopped.
 */
#include "controller/text/unicode.h"

#include <bit>

namespace {

// Indexed by sequence length: a smaller value would have fitted into fewer bytes. E0 80 AF decodes
// to 0x2f, which is below 0x800 and therefore overlong.
constexpr char32_t smallestOfLength[5] = {0, 0, 0x80, 0x800, 0x10000};

// Returns 0 for bytes that never start a sequence.
int sequenceLength(uint8_t lead) {
    if (lead < 0x80)
        return 1;
    // 0x80 to 0xbf are continuation bytes, 0xc0 and 0xc1 could only start overlong pairs, and
    // leads above 0xf4 would pass U+10FFFF.
    if (lead < 0xc2 || lead > 0xf4)
        return 0;
    return std::countl_one(lead);
}

uint32_t utf8Length(char32_t c) { return 1u + (c >= 0x80) + (c >= 0x800) + (c >= 0x10000); }
uint32_t utf16Length(char32_t c) { return c < 0x10000 ? 1 : 2; }

// Without an end, the zero stops every sequence, a cut one too: it is neither a continuation byte nor a surrogate.
template<auto next, auto otherLength, class Unit> DizUtfMeasure measureText(const Unit* start, const Unit* end) {
    DizUtfMeasure measure;
    const Unit* cursor = start;
    while (cursor != end) {
        const char32_t c = next(cursor, end);
        measure.invalid += c == dizNoCodePoint;
        // The zero is counted in consumed but not in codePoints. If it cut a sequence short, that
        // sequence has already been counted as invalid.
        if (!end && cursor[-1] == 0)
            break;
        if (c != dizNoCodePoint) {
            ++measure.codePoints;
            measure.otherUnits += otherLength(c);
        }
    }
    measure.consumed = uint64_t(cursor - start);
    return measure;
}

// An overlong form or a value that is no character still gives its code point.
DizUtfResult decodeUtf8(const char*& cursor, const char* end, char32_t& c) {
    const auto lead = uint8_t(*cursor++);
    if (lead < 0x80) [[likely]] {
        c = lead;
        return DizUtfResult::ok;
    }
    const int length = sequenceLength(lead);
    if (length == 0)
        return DizUtfResult::invalidSequence;
    // The mask drops the length bits of the lead. For E2 82 AC it is 0x0f, which leaves 2; the two
    // continuation bytes then make it 0x82 and 0x20ac.
    c = lead & (0x7f >> length);
    for (int i = 1; i < length; ++i) {
        if (cursor == end)
            return DizUtfResult::truncated;
        // The byte is consumed before it is checked, so one that breaks the sequence is skipped
        // with it. measureText relies on this to find a terminating zero at cursor[-1].
        const auto next = uint8_t(*cursor++);
        if ((next & 0xc0) != 0x80)
            return DizUtfResult::invalidSequence;
        c = c << 6 | (next & 0x3f);
    }
    if (!dizIsScalarValue(c))
        return DizUtfResult::invalidCodePoint;
    return c < smallestOfLength[length] ? DizUtfResult::overlong : DizUtfResult::ok;
}

} // namespace

char32_t dizNextUtf8(const char*& cursor, const char* end) {
    char32_t c;
    return decodeUtf8(cursor, end, c) == DizUtfResult::ok ? c : dizNoCodePoint;
}

char32_t dizNextUtf16(const char16_t*& cursor, const char16_t* end) {
    const char16_t first = *cursor++;
    if (first < 0xd800 || first > 0xdfff) [[likely]]
        return first;
    // A low surrogate can't come first, and a high one needs a unit after it.
    if (first >= 0xdc00 || cursor == end)
        return dizNoCodePoint;
    const char16_t second = *cursor++;
    if ((second & 0xfc00) != 0xdc00)
        return dizNoCodePoint;
    // D83D DE00 gives 0x10000 + 0xf400 + 0x200 = 0x1f600.
    return 0x10000 + (char32_t(first & 0x3ff) << 10) + (second & 0x3ff);
}

DizUtfResult dizPutUtf8(char32_t c, DizUtfOutput<char>& output) {
    if (!dizIsScalarValue(c))
        return DizUtfResult::invalidSequence;
    const uint32_t length = utf8Length(c);
    if (output.room < length)
        return DizUtfResult::noRoom;
    constexpr uint8_t marks[5] = {0, 0, 0xc0, 0xe0, 0xf0};
    // Filling from the last byte backwards lets c shrink by six bits a step, so that what remains
    // at the end are the bits of the lead byte.
    for (uint32_t i = length; --i > 0; c >>= 6)
        output.position[i] = char(0x80 | (c & 0x3f));
    output.position[0] = char(marks[length] | c);
    output.position += length;
    output.room -= length;
    return DizUtfResult::ok;
}

DizUtfResult dizPutUtf16(char32_t c, DizUtfOutput<char16_t>& output) {
    if (!dizIsScalarValue(c))
        return DizUtfResult::invalidSequence;
    const uint32_t length = utf16Length(c);
    if (output.room < length)
        return DizUtfResult::noRoom;
    if (length == 1) {
        output.position[0] = char16_t(c);
    } else {
        output.position[0] = char16_t(0xd800 + ((c - 0x10000) >> 10));
        // The low ten bits of 0x10000 are zero, so they need no subtraction here.
        output.position[1] = char16_t(0xdc00 + (c & 0x3ff));
    }
    output.position += length;
    output.room -= length;
    return DizUtfResult::ok;
}

DizUtfMeasure dizMeasureUtf8(const char* start, const char* end) {
    return measureText<dizNextUtf8, utf16Length>(start, end);
}

DizUtfMeasure dizMeasureUtf16(const char16_t* start, const char16_t* end) {
    return measureText<dizNextUtf16, utf8Length>(start, end);
}

DizUtfResult dizUtf8ToUtf16(const char*& cursor, const char* end, DizUtfOutput<char16_t>& output) {
    while (cursor != end) {
        // Decoding works on a copy, so after an error or a full output the cursor still points at
        // the start of the sequence that wasn't written.
        const char* next = cursor;
        char32_t c;
        const DizUtfResult decoded = decodeUtf8(next, end, c);
        if (decoded != DizUtfResult::ok && decoded != DizUtfResult::overlong)
            return decoded;
        const DizUtfResult written = dizPutUtf16(c, output);
        if (written != DizUtfResult::ok)
            return written;
        cursor = next;
        // By now the character is written and the cursor is past it, so a caller that tolerates
        // overlong forms can simply call again.
        if (decoded == DizUtfResult::overlong)
            return decoded;
    }
    return DizUtfResult::ok;
}
