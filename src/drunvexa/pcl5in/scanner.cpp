/*
 * Reads an escape sequence piece by piece: first the group character, then one parameter for each
 * call, up to the one marked as last. Characters are looked at before they are taken, so one that
 * ends a malformed parameter early stays for the caller. Two helpers limit the decimal places of
 * numbers.
 */
#include "drunvexa/pcl5in/scanner.h"

#include "drunvexa/printjob/jobreader.h"

namespace DrunVexa::pcl5 {

namespace {

// Rounding to four places needs the last entry, as it scales by one digit more.
constexpr double powersOfTen[] = {1, 10, 100, 1000, 10000, 100000};

bool isSign(int c) { return c == '+' || c == '-'; }
bool isLetter(int c) { return isTerminationCharacter(c) || isParameterCharacter(c); }
// A malformed parameter reaches no further than these.
bool isSeparator(int c) {
    return c == CJobReader::endOfData || c == 0 || (c >= 7 && c <= 13) || c == escape || c == ' ';
}

struct Digits {
    int32_t value = 0;
    double scale = 1; // ten to the number of digits in the value
};

// Digits that don't fit are read and ignored.
Digits scanDigits(CJobReader& input) {
    Digits digits;
    while (input.peek() >= '0' && input.peek() <= '9') {
        // The sum can exceed 32 bits before the check. The scale grows only with digits that
        // count: "25" has the scale 100 and gives the fraction 0.25.
        const int64_t longer = int64_t{digits.value} * 10 + (input.get() - '0');
        if (longer <= INT32_MAX)
            digits = {int32_t(longer), digits.scale * 10};
    }
    return digits;
}

// Returns nothing after a second sign.
std::optional<PCL5ParamValue> scanValue(CJobReader& input) {
    PCL5ParamValue value;
    if (isSign(input.peek()))
        value.sign = input.get() == '-' ? -1 : 1;
    if (isSign(input.peek()))
        return std::nullopt;
    while (input.peek() == ' ' || input.peek() == '\t')
        input.get();
    value.integer = scanDigits(input).value;
    value.real = value.integer;
    if (input.peek() == '.') {
        input.get();
        value.hasPoint = true;
        const Digits fraction = scanDigits(input);
        value.real += fraction.value / fraction.scale;
    }
    if (value.sign < 0) {
        value.integer = -value.integer;
        value.real = -value.real;
    }
    return value;
}

} // namespace

char pcl5_scan_group(CJobReader& input) { return isParameterCharacter(input.peek()) ? char(input.get()) : 0; }

std::optional<PCL5Parameter> pcl5_scan_parameter(CJobReader& input) {
    const std::optional<PCL5ParamValue> value = scanValue(input);
    // After a second sign, the rest of the sequence is skipped up to its upper-case letter,
    // further parameters included. After a value, only stray characters before the next letter
    // are.
    const auto endsParameter = value ? isLetter : isTerminationCharacter;
    while (!endsParameter(input.peek())) {
        // The separator stays unread, so that an escape byte can still begin the next command.
        if (isSeparator(input.peek()))
            return std::nullopt;
        input.get();
    }
    const int letter = input.get();
    if (!value)
        return std::nullopt;
    const bool isLast = isTerminationCharacter(letter);
    return PCL5Parameter{*value, char(isLast ? letter : letter - 'a' + 'A'), isLast};
}

double pcl5_round_to_ndp(double value, int places) {
    // The extra digit decides the rounding: -0.5 at 0 places becomes -5, then -10 and at last -1.
    const double tenths = value * powersOfTen[places + 1];
    return std::trunc((tenths + std::copysign(5, tenths)) / 10) / powersOfTen[places];
}

double pcl5_truncate_to_ndp(double value, int places) {
    // A decimal such as 5.45 may lie just below its value in binary.
    constexpr double tolerance = 1e-6;
    // The tolerance takes the value's sign, as truncation goes towards zero from both sides.
    return std::trunc(value * powersOfTen[places] + std::copysign(tolerance, value)) / powersOfTen[places];
}

} // namespace DrunVexa::pcl5
