// Numbers as markup writes them, with a decimal point whatever the locale.
#pragma once

#include "controller/text/edlstring.h"

#include <cstdint>

namespace DIZ {

// Writes `precision` digits after the point, at most 9. The text takes up to 22 bytes. Magnitudes above 2147483647 get
// an exponent.
void dizFormatDouble(double value, char* out, int precision);
// Returns the number that it writes. The precision must be from 0 to 9.
double dizRoundToDecimals(double value, int precision);
void dizFormatUnsigned(uint32_t value, char* out);

// Writes at most `precision` significant digits, without trailing zeros.
const char* dizDoubleToString(double value, unsigned precision, CEDLString& out);
// Writes exactly `precision` digits after the point.
const char* dizDoubleToFixedString(double value, unsigned precision, CEDLString& out);

} // namespace DIZ
