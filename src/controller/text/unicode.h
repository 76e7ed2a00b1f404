// Strict reading and writing of single code points in UTF-8 and UTF-16.
#pragma once

#include <cstdint>

enum class DizUtfResult : int32_t {
    ok = 0,
    invalidCodePoint = 2, // The value is a surrogate or above U+10FFFF.
    invalidSequence = 3,
    overlong = 4,
    truncated = 5,
    noRoom = 6,
};

constexpr char32_t dizNoCodePoint = 0xffffffff;

// An output tells where an encoder writes next, and how many units may follow.
template<class Unit> struct DizUtfOutput {
    Unit* position;
    uint32_t room;
};

constexpr bool dizIsScalarValue(char32_t c) { return c < 0xd800 || (c > 0xdfff && c <= 0x10ffff); }

// These return the next code point, or dizNoCodePoint for an invalid sequence. The cursor must be before the end, and
// moves past the units that were examined.
char32_t dizNextUtf8(const char*& cursor, const char* end);
char32_t dizNextUtf16(const char16_t*& cursor, const char16_t* end);

// Nothing is written unless all of the code point has room.
DizUtfResult dizPutUtf8(char32_t c, DizUtfOutput<char>& output);
DizUtfResult dizPutUtf16(char32_t c, DizUtfOutput<char16_t>& output);

// The counts of what a text holds. When no end is given, measuring stops after the first zero.
struct DizUtfMeasure {
    uint64_t invalid = 0;    // invalid sequences
    uint64_t consumed = 0;   // units read
    uint64_t otherUnits = 0; // The text needs this many units in the other encoding, UTF-16 or UTF-8.
    uint64_t codePoints = 0;
};
DizUtfMeasure dizMeasureUtf8(const char* start, const char* end);
DizUtfMeasure dizMeasureUtf16(const char16_t* start, const char16_t* end);

// Converts until the input is used up or an error occurs. Cursor and output are left where it stopped.
DizUtfResult dizUtf8ToUtf16(const char*& cursor, const char* end, DizUtfOutput<char16_t>& output);
