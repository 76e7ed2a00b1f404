// Binary data in markup: Base64.
#pragma once

#include <cstdint>

namespace DIZ {

// Returns the length of the text, which has no terminator, or 0 when the capacity is too small. With a null `out`, only
// the length is computed.
uint32_t dizBase64Encode(const void* data, uint32_t length, char* out, uint32_t capacity);
// Puts CR LF between lines of lineLength characters. tooSmall tells a capacity that is too small from an empty text.
uint32_t dizBase64EncodeLines(const void* data, uint32_t length, char* out, uint32_t capacity, uint32_t lineLength,
                              bool& tooSmall);

// Returns the number of bytes. Characters outside the alphabet are skipped. With a null `out`, the result is an upper
// bound for that number; it is 0 when the capacity is below that bound.
uint32_t dizBase64Decode(const char* text, uint32_t length, uint8_t* out, uint32_t capacity);

} // namespace DIZ
