/*
 * Turns a run of bytes into a 32-bit hash, one byte at a time.
 */
#include "controller/text/edlstring.h"

namespace DIZ {

uint32_t dizHashBytes(const void* bytes, size_t count) {
    static constexpr uint32_t multipliers[16] = {132329, 468683, 877199, 167009, 523031, 182309, 846343, 564593,
                                                 245587, 514357, 671917, 726521, 800731, 86461,  291743, 831043};
    const auto* text = static_cast<const signed char*>(bytes);
    uint32_t hash = 0;
    for (uint32_t i = 0; i < uint32_t(count); ++i) {
        uint32_t c = uint32_t(int32_t(text[i])); // The sign is extended.
        // The position helps to pick the multiplier, so "ab" and "ba" take different ones; an
        // empty run hashes to 0.
        hash = (hash ^ c ^ c << 6) * multipliers[(c ^ i) & 15];
    }
    return hash;
}

} // namespace DIZ
