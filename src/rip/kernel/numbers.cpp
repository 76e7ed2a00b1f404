// Reading numbers out of values, and small arithmetic.
#include "rip/kernel/numbers.h"

#include "rip/kernel/context.h"

#include <algorithm>
#include <bit>
#include <cfloat>
#include <clocale>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <numeric>
#include <string>

namespace rip {

namespace {
constexpr double index_tolerance = 0.001; // computed indices are seldom exact

// The integer nearest to a real that lies within the tolerance.
bool near_integer(float real, double limit, int64_t* out) {
    double rounded = std::round(static_cast<double>(real));
    // The negated comparison also refuses a NaN, and infinity, whose difference from itself is a
    // NaN. The range is half open like that of the integers: with a limit of 2^31, -2^31 passes
    // and 2^31 does not.
    if (!(std::fabs(rounded - static_cast<double>(real)) < index_tolerance) || rounded < -limit || rounded >= limit)
        return false;
    *out = static_cast<int64_t>(rounded);
    return true;
}
} // namespace

bool ps_get_integer(ps_value v, int64_t* out) {
    if (!is_integer(v))
        return false;
    *out = integer_of(v);
    return true;
}

// An integer is cut to its low 32 bits, so 4294967295 gives -1, whereas a real outside the range
// is refused.
bool ps_get_int(ps_value v, int32_t* out) {
    int64_t i;
    if (ps_get_integer(v, &i)) {
        *out = static_cast<int32_t>(i);
        return true;
    }
    if (!v.is_real())
        return false;
    double rounded = std::round(static_cast<double>(v.real()));
    // Written as a negated range so that a NaN, which fails both comparisons, is refused before
    // the cast.
    if (!(rounded >= -2147483648.0 && rounded < 2147483648.0))
        return false;
    *out = static_cast<int32_t>(rounded);
    return true;
}

bool ps_get_int_exact(ps_value v, int32_t* out) {
    int64_t i;
    if (!ps_get_integer(v, &i) && !(v.is_real() && near_integer(v.real(), 2147483648.0, &i)))
        return false;
    *out = static_cast<int32_t>(i);
    return true;
}

bool ps_get_int64_exact(ps_value v, int64_t* out) {
    return ps_get_integer(v, out) || (v.is_real() && near_integer(v.real(), 9223372036854775808.0, out));
}

bool ps_get_int64(rip_context* ctx, ps_value v, int64_t* out) {
    bool narrow = ctx->params.psll3_integer_compatibility;
    if (ps_get_integer(v, out)) {
        // In the narrow mode a wide integer is not refused but loses its upper bits: 4294967301
        // gives 5. A real beyond 32 bits fails below instead.
        if (narrow)
            *out = static_cast<int32_t>(*out);
        return true;
    }
    if (!v.is_real())
        return false;
    double rounded = std::round(static_cast<double>(v.real()));
    double limit = narrow ? 2147483648.0 : 9223372036854775808.0;
    if (!(rounded >= -limit && rounded < limit))
        return false;
    *out = static_cast<int64_t>(rounded);
    return true;
}

bool ps_get_float(ps_value v, float* out) {
    int64_t i;
    if (v.is_real())
        *out = v.real();
    else if (ps_get_integer(v, &i))
        *out = static_cast<float>(i);
    else
        return false;
    return true;
}

bool ps_get_unit_float(ps_value v, float* out) {
    if (!ps_get_float(v, out))
        return false;
    *out = *out > 0 ? std::min(*out, 1.0F) : 0; // a NaN becomes 0
    return true;
}

int32_t ps_number_to_int(ps_value v) {
    int64_t i = 0;
    if (ps_get_integer(v, &i))
        return static_cast<int32_t>(i);
    double rounded = std::round(static_cast<double>(v.real()));
    // A real that doesn't fit, such as 3e9, and a NaN give INT32_MIN, as this function has no way
    // to report failure.
    return rounded >= -2147483648.0 && rounded < 2147483648.0 ? static_cast<int32_t>(rounded) : INT32_MIN;
}

float ps_number_to_float(ps_value v) {
    float f = 0;
    (void)ps_get_float(v, &f);
    return f;
}

bool ps_get_float_array(ps_value v, float* out, int n) {
    if (!ps_is_array(v))
        return false;
    const ps_array* array = v.as<ps_array>();
    // An n of 6 demands six items, and -6 accepts none to six. The number found is not reported.
    if (n >= 0 ? array->length != static_cast<uint32_t>(n) : array->length > static_cast<uint32_t>(-n))
        return false;
    // `out` moves on with each item and the search stops at the first that is no number, so a
    // failed call may have written some of the results.
    return std::all_of(array->begin(), array->end(), [&](ps_value item) { return ps_get_float(item, out++); });
}

rip_status ps_pop_floats(rip_context*, const ps_value* first, float* out, int n) {
    // Runs from the topmost operand down. If the top one is no number, the result is therefore
    // typecheck even when a deeper one is missing.
    while (--n >= 0) {
        if (first[n] == ps_no_value)
            return rip_status::stackunderflow;
        if (!ps_get_float(first[n], &out[n]))
            return rip_status::typecheck;
    }
    return rip_status::ok;
}

rip_status ps_pop_bool(rip_context* ctx, bool& value) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ctx->op->is_bool())
        return rip_status::typecheck;
    // The operand leaves the stack after both checks, so on an error it is still there.
    value = (ctx->op--)->is_true();
    return rip_status::ok;
}

int64_t float_to_fixed12(float x) {
    // 2^51 times 4096 is 2^63, the first value that no longer fits. A NaN also ends here and is
    // sorted by its sign bit.
    if (!(std::fabs(x) < 0x1p51F))
        return std::signbit(x) ? -INT64_MAX : INT64_MAX;
    return static_cast<int64_t>(std::round(static_cast<double>(x) * 4096));
}

int64_t round_down_to_multiple(int64_t a, int64_t b) {
    if (b == 0)
        return a;
    int64_t rest = a % b;
    // `%` takes the sign of a, so a negative rest is lifted first: for -1 and 4 the rest -1
    // becomes 3, and the result is -4.
    return a - (rest < 0 ? rest + std::abs(b) : rest);
}
// Rounding up is rounding down mirrored at zero: 10 and 4 give -(-12) = 12.
int64_t round_up_to_multiple(int64_t a, int64_t b) { return b == 0 ? a : -round_down_to_multiple(-a, b); }

float fast_hypot(float a, float b) { return std::sqrt(a * a + b * b); }

char* format_scaled(char* out, int64_t scaled, int digits) {
    // Negating as unsigned also works for INT64_MIN, which has no positive counterpart in int64_t.
    uint64_t rest = scaled < 0 ? 0 - static_cast<uint64_t>(scaled) : static_cast<uint64_t>(scaled);
    for (; digits > 0 && rest % 10 == 0; --digits)
        rest /= 10;
    char backwards[24];
    int n = 0;
    // Digits come out lowest first. Running until `digits` falls below 0 supplies the leading
    // zeros: 5 with 2 digits yields "50.0" backwards, so 0.05, and 1500 with 3 digits was first
    // cut to 15 with 1, so 1.5.
    for (; rest > 0 || digits >= 0; rest /= 10, --digits) {
        backwards[n++] = static_cast<char>('0' + rest % 10);
        if (digits == 1)
            backwards[n++] = '.';
    }
    if (scaled < 0)
        *out++ = '-';
    while (n > 0)
        *out++ = backwards[--n];
    return out;
}

rip_status rip_vsnprintf(char* buffer, size_t size, const char* format, va_list args) {
    static const locale_t c_locale = newlocale(LC_ALL_MASK, "C", nullptr);
    // uselocale affects the calling thread alone, and the earlier locale must be put back before
    // any return.
    locale_t before = uselocale(c_locale);
    int length = vsnprintf(buffer, size, format, args);
    uselocale(before);
    if (length < 0)
        return rip_status::ioerror;
    // `length` leaves out the closing zero, so a length equal to the size already means the text
    // was cut.
    return static_cast<size_t>(length) >= size ? rip_status::rangecheck : rip_status::ok;
}

rip_status rip_snprintf(char* buffer, size_t size, const char* format, ...) {
    va_list args;
    va_start(args, format);
    rip_status status = rip_vsnprintf(buffer, size, format, args);
    va_end(args);
    return status;
}

void rip_console_write(int stream, std::string_view text) {
    std::string lines;
    lines.reserve(text.size() + text.size() / 16);
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '\r' && text[i] != '\n') {
            lines += text[i];
            continue;
        }
        // A CR LF pair is one line end, so the LF is skipped here. Otherwise it would become a
        // second one.
        if (text[i] == '\r' && i + 1 < text.size() && text[i + 1] == '\n')
            ++i;
        lines += "\r\n";
    }
    // Any stream number other than 2 goes to standard output.
    FILE* file = stream == 2 ? stderr : stdout;
    fwrite(lines.data(), 1, lines.size(), file);
    fflush(file);
}

} // namespace rip
