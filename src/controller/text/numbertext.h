// Numbers and identifiers as text. What goes into files is written the same way whatever locale the process has set.
#pragma once

#include "controller/text/edlstring.h"

#include <cstdarg>
#include <cstddef>
#include <cstdint>

namespace DIZ {

// printf in the C locale. The length of the whole text; when that isn't below the size, the buffer's content is not to
// be used. -1 for a bad format.
[[gnu::format(printf, 3, 0)]] int dizVsnprintf(char* buffer, size_t size, const char* format, va_list arguments);
[[gnu::format(printf, 3, 4)]] int dizSnprintf(char* buffer, size_t size, const char* format, ...);
// Throws errUndefined when the text and its end don't fit.
[[gnu::format(printf, 3, 4)]] int dizSprintf(char* buffer, size_t size, const char* format, ...);

// The same in the process's locale, for people: a text that is too long is cut, and its whole length given.
[[gnu::format(printf, 3, 0)]] int dizVsnprintfCurrentLocale(char* buffer, size_t size, const char* format,
                                                            va_list arguments);
[[gnu::format(printf, 3, 4)]] int dizSnprintfCurrentLocale(char* buffer, size_t size, const char* format, ...);
// -1 when the text was cut.
[[gnu::format(printf, 3, 4)]] int dizSnprintfTruncate(char* buffer, size_t size, const char* format, ...);

// strtod in the C locale.
double dizStrtod(const char* text, char** end);

// "#RRGGBB" or "#AARRGGBB" to parts from 0 to 1. What follows the digits isn't looked at.
bool dizParseHexColor(const char* text, float& red, float& green, float& blue, float& alpha);

// A new identifier, unique everywhere.
void dizCreateUuid(uint8_t uuid[16]);
// The format takes 16 integers.
int dizFormatGuid(const uint8_t uuid[16], char* buffer, size_t size, const char* format);

void dizStringToLower(const CEDLString& source, CEDLString& lower);
void stringToLower(CEDLString& text);
void stringToUpper(CEDLString& text);

} // namespace DIZ
