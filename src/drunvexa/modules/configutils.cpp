#include "drunvexa/configutils.h"

#include "controller/edlerror.h"
#include "controller/text/numbertext.h"
#include "dom/paint/domcolorspace.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

using namespace DIZ;

namespace DrunVexa {

namespace {

template<class T> T parseWhole(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
    if (text.starts_with('+') && !text.starts_with("+-"))
        text.remove_prefix(1);
    T number{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    const bool saturates = std::is_integral_v<T> && error == std::errc::result_out_of_range;
    if ((error != std::errc() && !saturates) || end != text.data() + text.size() || !std::isfinite(double(number)))
        throwError(errGeneralConfiguration);
    if (saturates)
        return text.starts_with('-') ? std::numeric_limits<T>::lowest() : std::numeric_limits<T>::max();
    return number;
}

} // namespace

void requireSetting(bool isAllowed) {
    if (!isAllowed)
        throwError(errGeneralConfiguration);
}

bool configStringToBool(const CEDLString& value) {
    requireSetting(value == "true" || value == "false");
    return value == "true";
}

double configStringToDouble(const CEDLString& value) { return parseWhole<double>(value); }
float configStringToFloat(const CEDLString& value) { return parseWhole<float>(value); }
int32_t configStringToInt32(const CEDLString& value) { return parseWhole<int32_t>(value); }
uint32_t configStringToUInt32(const CEDLString& value) { return parseWhole<uint32_t>(value); }
int64_t configStringToInt64(const CEDLString& value) { return parseWhole<int64_t>(value); }
uint64_t configStringToUInt64(const CEDLString& value) { return parseWhole<uint64_t>(value); }

uint32_t configStringToResolution(const CEDLString& value) {
    const double resolution = configStringToDouble(value);
    requireSetting(resolution >= 1 && resolution <= INT32_MAX);
    return uint32_t(resolution);
}

eDownsampleMethod configStringToDownsampleMethod(const CEDLString& value) {
    return eDownsampleMethod(configStringToChoice(value, {"subsample", "average", "bicubic"}));
}

shared_ptr<IDOMColorSpace> configStringToColorSpace(IEDLClassFactory* factory, const CEDLString& value) {
    if (value == "sRGB")
        return IDOMColorSpacesRGB::create(factory);
    if (value == "sGray")
        return IDOMColorSpacesGray::create(factory);
    if (value == "DeviceRGB")
        return IDOMColorSpaceDeviceRGB::create(factory);
    if (value == "DeviceCMYK")
        return IDOMColorSpaceDeviceCMYK::create(factory);
    if (value != "DeviceGray")
        throwError(errGeneralConfiguration);
    return IDOMColorSpaceDeviceGray::create(factory);
}

int32_t configStringToChoice(const CEDLString& value, std::initializer_list<std::string_view> words) {
    CEDLString lower = value;
    stringToLower(lower);
    const auto found = std::find(words.begin(), words.end(), lower);
    if (found == words.end())
        throwError(errGeneralConfiguration);
    return int32_t(found - words.begin());
}

} // namespace DrunVexa
