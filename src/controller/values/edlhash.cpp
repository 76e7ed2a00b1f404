/*
 * Hashes bytes into two 32-bit words, which either start from given values or continue a 64-bit
 * state. hashlittle2 does the work: it adds the key to three words in blocks of 12 bytes, stirs
 * them after each block but the last, and ends with other steps. hashlittle keeps one of its two
 * results, and hashBytes packs both into the state for the next call.
 */
#include "controller/values/edlhash.h"

#include <bit>
#include <cstring>

namespace DIZ {

// addBlock copies bytes straight into words, so another byte order would give other hashes.
static_assert(std::endian::native == std::endian::little, "keys are read as little-endian words");

namespace {

// One of the six steps that stir the three words between blocks of the key.
inline void mixStep(uint32_t& x, uint32_t& y, uint32_t z, int rotation) {
    x = (x - y) ^ std::rotl(y, rotation);
    y += z;
}

// One of the seven steps that follow the last block.
inline void finalStep(uint32_t& x, uint32_t y, int rotation) { x = (x ^ y) - std::rotl(y, rotation); }

} // namespace

void hashlittle2(const void* key, size_t length, uint32_t& primary, uint32_t& secondary) {
    constexpr size_t blockSize = 12;
    const auto* bytes = static_cast<const unsigned char*>(key);
    // The length is part of the start, so zeros appended to a key change the hash although
    // addBlock also pads with zeros.
    uint32_t a = 0xdeadbeef + uint32_t(length) + primary;
    uint32_t b = a, c = a + secondary;
    const auto addBlock = [&](size_t size) {
        uint32_t words[3] = {};
        std::memcpy(words, bytes, size);
        a += words[0];
        b += words[1];
        c += words[2];
    };
    // The comparison is strict, so that the last 1 to 12 bytes are left for the final steps: a key
    // of 24 bytes takes one round here and one block below.
    for (; length > blockSize; length -= blockSize, bytes += blockSize) {
        addBlock(blockSize);
        mixStep(a, c, b, 4);
        mixStep(b, a, c, 6);
        mixStep(c, b, a, 8);
        mixStep(a, c, b, 16);
        mixStep(b, a, c, 19);
        mixStep(c, b, a, 4);
    }
    // An empty key skips the final steps, but the words still differ from those passed in.
    if (length) {
        addBlock(length);
        finalStep(c, b, 14);
        finalStep(a, c, 11);
        finalStep(b, a, 25);
        finalStep(c, b, 16);
        finalStep(a, c, 4);
        finalStep(b, a, 14);
        finalStep(c, b, 24);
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
    // Seven bytes are hashed as a key of four and then a key of four, made of the last three and a
    // zero. The result therefore differs from that of hashlittle2 on all seven.
    uint32_t whole = length & ~3u;
    hashlittle2(bytes, whole, c, b);
    if (length != whole) {
        char rest[4] = {};
        std::memcpy(rest, static_cast<const char*>(bytes) + whole, length - whole);
        hashlittle2(rest, 4, c, b);
    }
    // The primary word is the low half, matching how the state was split above.
    state = uint64_t(b) << 32 | c;
    return c;
}

} // namespace DIZ
