// These functions read the values of options that come as text. A text that isn't wholly such a value throws
// errGeneralConfiguration.
#pragma once

#include "controller/edlclassfactory.h"
#include "controller/text/edlstring.h"

#include <cstdint>
#include <initializer_list>
#include <string_view>

namespace DIZ {
class IDOMColorSpace;
}

namespace DrunVexa {

enum class eDownsampleMethod : int32_t { subsample, average, bicubic };

struct CDownsampling {
    float resolution = 0; // It is in pixels per inch; with 0, images stay as they are.
    float threshold = 0;  // Images up to this resolution are not downsampled.
    eDownsampleMethod method = eDownsampleMethod::bicubic;
};

void requireSetting(bool isAllowed);                   // It throws unless the value is allowed.
bool configStringToBool(const DIZ::CEDLString& value); // It takes exactly "true" or "false".
// White space may lead. Reals are finite; an integer beyond its type gives the nearest one that fits.
double configStringToDouble(const DIZ::CEDLString& value);
float configStringToFloat(const DIZ::CEDLString& value);
int32_t configStringToInt32(const DIZ::CEDLString& value);
uint32_t configStringToUInt32(const DIZ::CEDLString& value);
int64_t configStringToInt64(const DIZ::CEDLString& value);
uint64_t configStringToUInt64(const DIZ::CEDLString& value);
// Takes a real of at least 1, and drops its fraction.
uint32_t configStringToResolution(const DIZ::CEDLString& value);
eDownsampleMethod configStringToDownsampleMethod(const DIZ::CEDLString& value);
// Takes exactly "sRGB", "sGray", "DeviceRGB", "DeviceCMYK" or "DeviceGray".
DIZ::shared_ptr<DIZ::IDOMColorSpace> configStringToColorSpace(DIZ::IEDLClassFactory* factory,
                                                              const DIZ::CEDLString& value);
// Returns the index of the value among the words, which are in lower case. The value's own case doesn't matter.
int32_t configStringToChoice(const DIZ::CEDLString& value, std::initializer_list<std::string_view> words);

} // namespace DrunVexa
