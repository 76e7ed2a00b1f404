#include "common/support/numberformat.h"

#include "controller/text/numbertext.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace DIZ {

namespace {

const char* format(const char* form, double value, unsigned precision, CEDLString& out) {
    const int length = dizSnprintf(nullptr, 0, form, int(precision), value);
    out.resize(size_t(length));
    dizSnprintf(out.data(), out.size() + 1, form, int(precision), value);
    return out.c_str();
}

} // namespace

namespace {

constexpr uint32_t powers[] = {1, 10, 100, 1000, 10000, 100000, 1000000, 10000000, 100000000, 1000000000};
constexpr double mostWithDecimals = 2147483647;

struct CDecimal {
    uint32_t whole, fraction;
};

// Halves go to the even digit.
CDecimal roundMagnitude(double magnitude, int precision) {
    const uint32_t power = powers[precision];
    auto whole = uint32_t(magnitude);
    const double scaled = (magnitude - whole) * power;
    auto fraction = uint32_t(scaled);
    const double rest = scaled - fraction;
    if (precision == 0) {
        const double half = magnitude - whole;
        whole += half > 0.5 || (half == 0.5 && whole % 2);
    } else if (rest > 0.5 || (rest == 0.5 && (fraction == 0 || fraction % 2))) {
        if (++fraction >= power) {
            fraction = 0;
            ++whole;
        }
    }
    return {whole, fraction};
}

} // namespace

double dizRoundToDecimals(double value, int precision) {
    if (!(std::fabs(value) <= mostWithDecimals))
        return value;
    const CDecimal decimal = roundMagnitude(std::fabs(value), precision);
    const uint32_t power = powers[precision];
    return std::copysign((double(decimal.whole) * power + decimal.fraction) / power, value);
}

void dizFormatDouble(double value, char* out, int precision) {
    constexpr size_t room = 22;
    if (std::isnan(value)) {
        dizSprintf(out, room, "nan");
        return;
    }
    const double magnitude = std::fabs(value);
    if (magnitude > mostWithDecimals) {
        dizSprintf(out, room, "%e", value);
        return;
    }
    precision = std::clamp(precision, 0, 9);
    const auto [whole, fraction] = roundMagnitude(magnitude, precision);

    if (value < 0)
        *out++ = '-';
    out = std::to_chars(out, out + 10, whole).ptr;
    if (precision) {
        *out++ = '.';
        for (uint32_t digit = powers[precision] / 10; digit; digit /= 10)
            *out++ = char('0' + fraction / digit % 10);
    }
    *out = 0;
}

void dizFormatUnsigned(uint32_t value, char* out) { *std::to_chars(out, out + 10, value).ptr = 0; }

const char* dizDoubleToString(double value, unsigned precision, CEDLString& out) {
    return format("%.*g", value, precision, out);
}

const char* dizDoubleToFixedString(double value, unsigned precision, CEDLString& out) {
    return format("%.*f", value, precision, out);
}

} // namespace DIZ
