/*
 * Writes numbers and identifiers as text and reads numbers and colours back. The formatting
 * functions differ in their locale and in what they do when the text is too long: some switch the
 * calling thread to the C locale around vsnprintf, the others leave the locale alone. The number
 * reader handles short decimals itself and hands the rest to strtod_l, with the same C locale
 * object that the formatter switches to.
 */
#include "controller/text/numbertext.h"

#include "controller/edlerror.h"
#include "controller/edlobject.h"
#include "platform/random.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <iterator>
#include <locale.h>

namespace DIZ {

namespace {

locale_t cLocale() {
    // Made once, on first use, and kept until the process ends, because a thread may have it set
    // at any moment.
    static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
    return locale;
}

// The calling thread's locale is "C" while this lives.
class CCLocale {
public:
    // uselocale changes the locale of this thread alone and returns the earlier one, which the
    // destructor puts back.
    CCLocale() : m_before(uselocale(cLocale())) {}
    ~CCLocale() { uselocale(m_before); }
    CCLocale(const CCLocale&) = delete;
    CCLocale& operator=(const CCLocale&) = delete;

private:
    locale_t m_before;
};

int hexDigit(char c) {
    if (c >= '0' && c <= '9')
        return c - '0';
    // Makes capitals small, as 'F' (0x46) becomes 'f' (0x66).
    c |= 0x20;
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

} // namespace

int dizVsnprintf(char* buffer, size_t size, const char* format, va_list arguments) {
    CCLocale locale;
    return std::vsnprintf(buffer, size, format, arguments);
}

int dizSnprintf(char* buffer, size_t size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = dizVsnprintf(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}

int dizSprintf(char* buffer, size_t size, const char* format, ...) {
    if (!buffer || !format)
        throwError(errUndefined);
    va_list arguments;
    va_start(arguments, format);
    const int length = dizVsnprintf(buffer, size, format, arguments);
    va_end(arguments);
    // The length leaves out the terminator, so a length equal to the size is already too long:
    // four characters need five bytes.
    if (length < 0 || size_t(length) >= size)
        throwError(errUndefined);
    return length;
}

int dizVsnprintfCurrentLocale(char* buffer, size_t size, const char* format, va_list arguments) {
    return std::vsnprintf(buffer, size, format, arguments);
}

int dizSnprintfCurrentLocale(char* buffer, size_t size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = dizVsnprintfCurrentLocale(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}

int dizSnprintfTruncate(char* buffer, size_t size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(buffer, size, format, arguments);
    va_end(arguments);
    return length >= 0 && size_t(length) < size ? length : -1;
}

// Most numbers are short decimals. Their digits and the power of ten are exact as doubles, so the quotient is rounded
// just once, as strtod rounds.
double dizStrtod(const char* text, char** end) {
    static constexpr double powers[] = {1,   1e1, 1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                        1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};
    // Fifteen digits stay below 2^53, up to which a double holds every whole number.
    constexpr size_t mostDigits = std::size(powers) - 1;
    const char* at = *text == '-' ? text + 1 : text;
    uint64_t value = 0;
    size_t digits = 0, decimals = 0;
    const auto readDigits = [&] {
        const size_t before = digits;
        // Takes one digit beyond the limit, so that the test below can tell 16 digits from 15.
        for (; *at >= '0' && *at <= '9' && digits <= mostDigits; ++at, ++digits)
            value = value * 10 + uint64_t(*at - '0');
        return digits - before;
    };
    readDigits();
    if (*at == '.') {
        ++at;
        decimals = readDigits();
    }
    const char letter = char(*at | 0x20); // An exponent, or the x of a hexadecimal number, may follow.
    // Without a digit in front, as in " 4", "+3" or "inf", the library decides, from the start of
    // the text.
    if (digits == 0 || digits > mostDigits || letter == 'e' || letter == 'x')
        return strtod_l(text, end, cLocale());
    if (end)
        *end = const_cast<char*>(at);
    // "-12.5" has the value 125 and one decimal, so 125 / 10 gives 12.5; negating last keeps the
    // sign of "-0".
    const double number = double(value) / powers[decimals];
    return *text == '-' ? -number : number;
}

bool dizParseHexColor(const char* text, float& red, float& green, float& blue, float& alpha) {
    if (*text++ != '#')
        return false;
    uint32_t value = 0;
    int digits = 0;
    for (; digits < 8 && hexDigit(text[digits]) >= 0; ++digits)
        value = value << 4 | uint32_t(hexDigit(text[digits]));
    // The components stay untouched on failure. Seven digits fail, while a ninth is never read.
    if (digits != 6 && digits != 8)
        return false;
    red = float(value >> 16 & 0xff) / 255;
    green = float(value >> 8 & 0xff) / 255;
    blue = float(value & 0xff) / 255;
    alpha = digits == 8 ? float(value >> 24) / 255 : 1;
    return true;
}

void dizCreateUuid(uint8_t uuid[16]) { platform::make_uuid(uuid); }

int dizFormatGuid(const uint8_t u[16], char* buffer, size_t size, const char* format) {
    return dizSnprintfCurrentLocale(buffer, size, format, u[0], u[1], u[2], u[3], u[4], u[5], u[6], u[7], u[8], u[9],
                                    u[10], u[11], u[12], u[13], u[14], u[15]);
}

CEDLString CClassID::toString() const {
    char text[64];
    // The bytes go out in memory order: 36 characters and the terminator, which fit.
    dizFormatGuid(reinterpret_cast<const uint8_t*>(words), text, sizeof text,
                  "%02x%02x%02x%02x-%02x%02x-%02x%02x-%02x%02x-%02x%02x%02x%02x%02x%02x");
    return text;
}

void dizStringToLower(const CEDLString& source, CEDLString& lower) {
    lower = source;
    stringToLower(lower);
}

void stringToLower(CEDLString& text) {
    // The parameter is unsigned because tolower is undefined for negative values other than EOF,
    // and a plain char from 0x80 up can be negative.
    std::transform(text.begin(), text.end(), text.begin(), [](unsigned char c) { return char(std::tolower(c)); });
}

void stringToUpper(CEDLString& text) {
    std::transform(text.begin(), text.end(), text.begin(), [](unsigned char c) { return char(std::toupper(c)); });
}

} // namespace DIZ
