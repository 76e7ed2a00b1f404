// These functions read numbers out of values, with the engine's tolerance and rounding, and do small arithmetic.
#pragma once

#include "rip/kernel/value.h"

#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <cstdint>
#include <span>

namespace rip {

// Accepts integers only, however wide.
bool ps_get_integer(ps_value v, int64_t* out);
// Each returns false when the value is no number, or a real that does not fit. Halves are rounded away from zero. An
// integer wider than the result keeps its lowest bits, as files may write flags without their sign.
bool ps_get_int(ps_value v, int32_t* out);
bool ps_get_int_exact(ps_value v, int32_t* out); // A real must lie within 0.001 of an integer.
bool ps_get_int64_exact(ps_value v, int64_t* out);
// The value must fit 32 bits while PSLL3IntegerCompatibility is set.
bool ps_get_int64(rip_context* ctx, ps_value v, int64_t* out);
bool ps_get_float(ps_value v, float* out);
bool ps_get_unit_float(ps_value v, float* out); // The number is clamped to 0 .. 1.

// Integers too wide for a value are boxed; these two see through that.
inline bool is_integer(ps_value v) { return v.is_int() || v.is_object(type_number); }
inline int64_t integer_of(ps_value v) { return v.is_int() ? v.integer() : v.as<ps_number>()->value; }

// The caller of these two has checked that the value is a number.
int32_t ps_number_to_int(ps_value v);
float ps_number_to_float(ps_value v);

// The array must hold exactly n numbers. With a negative n it may hold up to -n.
bool ps_get_float_array(ps_value array, float* out, int n);
// Reads n operands from `first`, the deepest, upwards. It pops nothing, and may fail with stackunderflow or typecheck.
rip_status ps_pop_floats(rip_context* ctx, const ps_value* first, float* out, int n);
// Takes a boolean off the operand stack.
rip_status ps_pop_bool(rip_context* ctx, bool& value);

// An index or a count is an integer, or a real within 0.001 of one.
inline bool ps_get_index(ps_value v, int32_t* out) {
    if (!v.is_int())
        return ps_get_int_exact(v, out);
    *out = static_cast<int32_t>(v.integer());
    return true;
}

// Returns the value of a hexadecimal digit, or -1.
constexpr int hex_digit(int c) {
    if (c >= '0' && c <= '9')
        return c - '0';
    c |= 0x20;
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

// The result has 12 fraction bits, and halves are rounded away from zero. Huge values give INT64_MAX or its negative.
int64_t float_to_fixed12(float x);
int64_t round_down_to_multiple(int64_t a, int64_t b); // When b is 0, both return a.
int64_t round_up_to_multiple(int64_t a, int64_t b);
float fast_hypot(float a, float b);

// Rounds toward minus infinity; what doesn't fit becomes the nearest end.
inline int32_t float_to_int_sat(float x) {
    if (x >= 2147483648.0F || std::isnan(x))
        return 2147483647;
    return x > -2147483648.0F ? static_cast<int32_t>(std::floor(x)) : -2147483647;
}

struct float_range {
    float lo, hi;

    bool operator==(const float_range&) const = default;
    // Tells where a value lies in the range, from 0 at the lower end to 1 at the upper one.
    float share_of(float value) const {
        const float share = (value - lo) / (hi - lo);
        return share > 0 ? std::min(share, 1.0F) : 0; // A NaN gives 0.
    }
};
struct float_scale {
    float offset, scale;
    float operator()(float x) const { return offset + scale * x; }
};

// Writes scaled / 10^digits in decimal, without trailing zeros, and returns the end. It writes at most 24 characters.
char* format_scaled(char* out, int64_t scaled, int digits); // There may be 0 to 18 digits.

// These two print in the "C" locale, whatever the program's is. They return rangecheck when the text was cut.
[[gnu::format(printf, 3, 4)]] rip_status rip_snprintf(char* buffer, size_t size, const char* format, ...);
rip_status rip_vsnprintf(char* buffer, size_t size, const char* format, va_list args);
// Writes to the process's standard output (1) or standard error (2). Each line end becomes CR LF.
void rip_console_write(int stream, std::string_view text);

} // namespace rip
