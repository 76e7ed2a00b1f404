#include "controller/values/edlhash.h"

#include <bit>
#include <cstring>

namespace DIZ {

static_assert(std::endian::native == std::endian::little, "keys are read as little-endian words");

void hashlittle2(const void* key, size_t length, uint32_t& primary, uint32_t& secondary) {
    using std::rotl;
    const auto* bytes = static_cast<const unsigned char*>(key);
    uint32_t a = 0xdeadbeef + uint32_t(length) + primary;
    uint32_t b = a, c = a + secondary;
    uint32_t words[3];
    for (; length > 12; length -= 12, bytes += 12) {
        std::memcpy(words, bytes, 12);
        a += words[0], b += words[1], c += words[2];
        a -= c, a ^= rotl(c, 4), c += b;
        b -= a, b ^= rotl(a, 6), a += c;
        c -= b, c ^= rotl(b, 8), b += a;
        a -= c, a ^= rotl(c, 16), c += b;
        b -= a, b ^= rotl(a, 19), a += c;
        c -= b, c ^= rotl(b, 4), b += a;
    }
    if (length) {
        std::memset(words, 0, 12);
        std::memcpy(words, bytes, length);
        a += words[0], b += words[1], c += words[2];
        c ^= b, c -= rotl(b, 14);
        a ^= c, a -= rotl(c, 11);
        b ^= a, b -= rotl(a, 25);
        c ^= b, c -= rotl(b, 16);
        a ^= c, a -= rotl(c, 4);
        b ^= a, b -= rotl(a, 14);
        c ^= b, c -= rotl(b, 24);
    }
    primary = c;
    secondary = b;
}

uint32_t hashlittle(const void* key, size_t length, uint32_t initial) {
    uint32_t secondary = 0;
    hashlittle2(key, length, initial, secondary);
    return initial;
}

uint32_t hashBytes(const void* bytes, uint32_t length, uint64_t& state) {
    uint32_t c = uint32_t(state), b = uint32_t(state >> 32);
    uint32_t whole = length & ~3u;
    hashlittle2(bytes, whole, c, b);
    if (length != whole) {
        char rest[4] = {};
        std::memcpy(rest, static_cast<const char*>(bytes) + whole, length - whole);
        hashlittle2(rest, 4, c, b);
    }
    state = uint64_t(b) << 32 | c;
    return c;
}

} // namespace DIZ
