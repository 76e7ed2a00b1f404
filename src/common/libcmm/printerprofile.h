// Only this folder's sources include this header.
#pragma once

#include "controller/values/edlvector.h"

#include <cstdint>

namespace DIZ {

// Makes the profile of a printer that shows the same colours as the device of the given gray or RGB profile. Throws
// errUndefined for other profiles.
CEDLVector<uint8_t> makePrinterProfile(const uint8_t* profile, size_t size);

} // namespace DIZ
