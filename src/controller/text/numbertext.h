// Numbers and identifiers as text. What goes into files is written the same way whatever locale the process has set.
#pragma once

#include "controller/text/edlstring.h"

#include <cstdarg>
#include <cstddef>
#include <cstdint>

namespace DIZ {

// These work like printf in the C locale. They return the length of the whole text, or -1 for a bad format. When that
// length isn't below the size, the buffer's content must not be used.
[[gnu::format(printf, 3, 0)]] int dizVsnprintf(char* buffer, size_t size, const char* format, va_list arguments);
[[gnu::format(printf, 3, 4)]] int dizSnprintf(char* buffer, size_t size, const char* format, ...);
// Throws errUndefined when the text and its terminator don't fit.
[[gnu::format(printf, 3, 4)]] int dizSprintf(char* buffer, size_t size, const char* format, ...);

// Formats in the process's locale, for people to read. A text that is too long is cut, and its whole length is
// returned.
[[gnu::format(printf, 3, 0)]] int dizVsnprintfCurrentLocale(char* buffer, size_t size, const char* format,
                                                            va_list arguments);
[[gnu::format(printf, 3, 4)]] int dizSnprintfCurrentLocale(char* buffer, size_t size, const char* format, ...);
// Returns -1 when the text was cut.
[[gnu::format(printf, 3, 4)]] int dizSnprintfTruncate(char* buffer, size_t size, const char* format, ...);

// Works like strtod in the C locale.
double dizStrtod(const char* text, char** end);

// Reads "#RRGGBB" or "#AARRGGBB" into components from 0 to 1. What follows the digits is ignored.
bool dizParseHexColor(const char* text, float& red, float& green, float& blue, float& alpha);

// Makes a new random UUID.
void dizCreateUuid(uint8_t uuid[16]);
// The format must take 16 integers.
int dizFormatGuid(const uint8_t uuid[16], char* buffer, size_t size, const char* format);

void dizStringToLower(const CEDLString& source, CEDLString& lower);
void stringToLower(CEDLString& text);
void stringToUpper(CEDLString& text);

} // namespace DIZ
