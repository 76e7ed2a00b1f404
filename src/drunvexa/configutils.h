// The values of options that come as text. Whatever is not wholly such a value throws errGeneralConfiguration.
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
    float resolution = 0; // pixels per inch; 0: images stay as they are
    float threshold = 0;  // images up to this resolution stay, too
    eDownsampleMethod method = eDownsampleMethod::bicubic;
};

bool configStringToBool(const DIZ::CEDLString& value); // exactly "true" or "false"
// White space may lead. Reals are finite; an integer beyond its type gives the nearest one that fits.
double configStringToDouble(const DIZ::CEDLString& value);
float configStringToFloat(const DIZ::CEDLString& value);
int32_t configStringToInt32(const DIZ::CEDLString& value);
uint32_t configStringToUInt32(const DIZ::CEDLString& value);
int64_t configStringToInt64(const DIZ::CEDLString& value);
uint64_t configStringToUInt64(const DIZ::CEDLString& value);
uint32_t configStringToResolution(const DIZ::CEDLString& value); // a real of at least 1, without its fraction
eDownsampleMethod configStringToDownsampleMethod(const DIZ::CEDLString& value);
// Exactly "sRGB", "sGray", "DeviceRGB", "DeviceCMYK" or "DeviceGray".
DIZ::shared_ptr<DIZ::IDOMColorSpace> configStringToColorSpace(DIZ::IEDLClassFactory* factory,
                                                              const DIZ::CEDLString& value);
// The value's place among words in lower case; its own case doesn't matter.
int32_t configStringToChoice(const DIZ::CEDLString& value, std::initializer_list<std::string_view> words);

} // namespace DrunVexa
