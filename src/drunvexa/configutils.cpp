/*
 * Turns option texts into truth values, numbers and positions in a word list, and throws
 * errGeneralConfiguration for a text that doesn't match as a whole. The numbers share one template
 * over std::from_chars, so the locale has no say in them.
 */
#include "drunvexa/configutils.h"

#include "controller/edlerror.h"
#include "controller/numbertext.h"

#include <algorithm>
#include <charconv>
#include <cmath>

using namespace DIZ;

namespace DrunVexa {

namespace {

template<class T> T parseWhole(std::string_view text) {
    // from_chars takes no plus sign, so one is dropped first. With "+-5" it stays and the text
    // fails, where dropping it would give -5.
    if (text.starts_with('+') && !text.starts_with("+-"))
        text.remove_prefix(1);
    T number{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size())
        throwError(errGeneralConfiguration);
    return number;
}

} // namespace

bool configStringToBool(const CEDLString& value) {
    if (value != "true" && value != "false")
        throwError(errGeneralConfiguration);
    return value == "true";
}

float configStringToFloat(const CEDLString& value) {
    const float number = parseWhole<float>(value);
    // from_chars also reads "inf" and "nan", without an error.
    if (!std::isfinite(number))
        throwError(errGeneralConfiguration);
    return number;
}

int32_t configStringToInt(const CEDLString& value) { return parseWhole<int32_t>(value); }
uint64_t configStringToUnsigned(const CEDLString& value) { return parseWhole<uint64_t>(value); }

int32_t configStringToChoice(const CEDLString& value, std::initializer_list<std::string_view> words) {
    CEDLString lower = value;
    stringToLower(lower);
    const auto found = std::find(words.begin(), words.end(), lower);
    if (found == words.end())
        throwError(errGeneralConfiguration);
    return int32_t(found - words.begin());
}

} // namespace DrunVexa
