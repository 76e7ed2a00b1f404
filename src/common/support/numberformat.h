// Numbers as markup has them: always with a point.
#pragma once

#include "controller/text/edlstring.h"

#include <cstdint>

namespace DIZ {

// With precision digits after the point, at most 9. Up to 22 bytes; magnitudes above 2147483647 take an exponent.
void dizFormatDouble(double value, char* out, int precision);
void dizFormatUnsigned(uint32_t value, char* out);

// At most precision significant digits, without zeros at the end.
const char* dizDoubleToString(double value, unsigned precision, CEDLString& out);
// Exactly precision digits after the point.
const char* dizDoubleToFixedString(double value, unsigned precision, CEDLString& out);

} // namespace DIZ
