/*
 * Converts between bytes and Base64 text in buffers that the caller provides. With a null output
 * both directions return the size to allocate, which is exact for encoding and an upper bound for
 * decoding.
 */
#include "common/support/base64.h"

#include <cstring>

namespace DIZ {

namespace {

constexpr char alphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// Returns -1 for characters outside the alphabet.
int symbolValue(char c) {
    if (c >= 'A' && c <= 'Z')
        return c - 'A';
    if (c >= 'a' && c <= 'z')
        return c - 'a' + 26;
    if (c >= '0' && c <= '9')
        return c - '0' + 52;
    if (c == '+')
        return 62;
    return c == '/' ? 63 : -1;
}

} // namespace

uint32_t dizBase64EncodeLines(const void* data, uint32_t length, char* out, uint32_t capacity, uint32_t lineLength,
                              bool& tooSmall) {
    tooSmall = false;
    const uint64_t symbols = (uint64_t(length) + 2) / 3 * 4;
    // Breaks stand between lines and not after the last. Four bytes make 8 symbols, so lines of 4
    // need 7 / 4 = 1 break, and the size is 10.
    const uint64_t breaks = lineLength && symbols ? (symbols - 1) / lineLength : 0;
    const uint64_t size = symbols + 2 * breaks;
    if (size > UINT32_MAX || (out && capacity < size)) {
        tooSmall = true;
        return 0;
    }
    if (!out)
        return uint32_t(size);

    const auto* next = static_cast<const uint8_t*>(data);
    for (uint64_t i = 0; i < symbols; ++i) {
        if (lineLength && i && i % lineLength == 0) {
            *out++ = '\r';
            *out++ = '\n';
        }
        // Each symbol takes six bits, which lie in one or two bytes.
        const uint64_t byte = i * 6 / 8;
        // Two bytes form a 16-bit window, with zeros past the end. Symbol 1 starts at bit 6 of
        // byte 0, so the shift is 10 - 6 = 4.
        const int pair = (byte < length ? next[byte] : 0) << 8 | (byte + 1 < length ? next[byte + 1] : 0);
        *out++ = byte < length ? alphabet[pair >> (10 - i * 6 % 8) & 63] : '=';
    }
    return uint32_t(size);
}

uint32_t dizBase64Encode(const void* data, uint32_t length, char* out, uint32_t capacity) {
    bool tooSmall;
    // The flag is dropped here, so 0 can mean empty input as well as too little room.
    return dizBase64EncodeLines(data, length, out, capacity, 0, tooSmall);
}

uint32_t dizBase64Decode(const char* text, uint32_t length, uint8_t* out, uint32_t capacity) {
    // Skipped characters count too, so capacity must reach this bound even if fewer bytes result.
    const uint64_t bound = (uint64_t(length) + 3) / 4 * 3;
    if (!out)
        return uint32_t(bound);
    if (capacity < bound)
        return 0;
    uint8_t* const start = out;
    uint32_t group = 0;
    int symbols = 0, padding = 0;
    for (const char* end = text + length; text != end; ++text) {
        const int value = *text == '=' ? 0 : symbolValue(*text);
        if (value < 0)
            continue;
        padding = *text == '=' ? padding + 1 : 0;
        group = group << 6 | uint32_t(value);
        if (++symbols < 4)
            continue;
        // "TQ==" has two padding signs, so its group yields one byte, "M".
        const int count = padding <= 2 ? 3 - padding : 3;
        for (int i = 0; i < count; ++i)
            *out++ = uint8_t(group >> (16 - 8 * i));
        // Padding ends the data, and text after it is ignored. Symbols of an incomplete last group
        // yield no bytes.
        if (padding)
            break;
        group = 0;
        symbols = 0;
    }
    return uint32_t(out - start);
}

} // namespace DIZ
