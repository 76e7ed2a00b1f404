// The values of options that come as text. Whatever is not wholly such a value throws errGeneralConfiguration.
#pragma once

#include "controller/edlstring.h"

#include <cstdint>
#include <initializer_list>
#include <string_view>

namespace DrunVexa {

bool configStringToBool(const DIZ::CEDLString& value); // exactly "true" or "false"
float configStringToFloat(const DIZ::CEDLString& value);
int32_t configStringToInt(const DIZ::CEDLString& value);
uint64_t configStringToUnsigned(const DIZ::CEDLString& value);
// The value's place among words in lower case; its own case doesn't matter.
int32_t configStringToChoice(const DIZ::CEDLString& value, std::initializer_list<std::string_view> words);

} // namespace DrunVexa
