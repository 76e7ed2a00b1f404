// Binary data in markup: Base64.
#pragma once

#include <cstdint>

namespace DIZ {

// The length of the text, which has no terminator. Without out only the length is found; 0 when the capacity is too
// small.
uint32_t dizBase64Encode(const void* data, uint32_t length, char* out, uint32_t capacity);
// With CR LF between lines of lineLength characters; tooSmall tells a small capacity from an empty text.
uint32_t dizBase64EncodeLines(const void* data, uint32_t length, char* out, uint32_t capacity, uint32_t lineLength,
                              int& tooSmall);

// The number of bytes. What isn't Base64 is passed over. Without out an upper bound for it; 0 when the capacity is
// below that bound.
uint32_t dizBase64Decode(const char* text, uint32_t length, uint8_t* out, uint32_t capacity);

} // namespace DIZ
