/*
 * Generates one stateless class for each of the 256 operation codes and puts a constant instance
 * of each in a table, which getRop indexes by the code. Each class works out at compile time which
 * rows its truth table depends on, and apply reads just those.
 */
#include "common/roprender/rop.h"

#include <stddef.h>
#include <array>
#include <utility>

namespace DrunVexa {

namespace {

template<uint8_t code> class CRop final : public IRop {
public:
    bool usesPattern() const override { return readsPattern; }
    bool usesSource() const override { return readsSource; }
    bool usesDestination() const override { return readsDestination; }

    // The compiler folds the truth table into one expression, and uses vector instructions where the rows lie apart.
    [[gnu::optimize("tree-vectorize", "vect-cost-model=dynamic")]] void
    apply(uint32_t count, uint8_t* result, const uint8_t* pattern, const uint8_t* source,
          const uint8_t* destination) const override {
        for (size_t i = 0; i < count; ++i) {
            const uint8_t p = readsPattern ? pattern[i] : 0;
            const uint8_t s = readsSource ? source[i] : 0;
            const uint8_t d = readsDestination ? destination[i] : 0;
            // Pattern picks the upper or lower four bits of the code, source a pair of them, and
            // destination one. For 0x66, with source 1 and destination 0, that is bit 2, which is
            // set.
            result[i] = choose(p, choose(s, choose(d, bit<7>, bit<6>), choose(d, bit<5>, bit<4>)),
                               choose(s, choose(d, bit<3>, bit<2>), choose(d, bit<1>, bit<0>)));
        }
    }

private:
    // An input is unused if flipping it never changes the result. Both halves of 0x66 are 6, so
    // its pattern is not read.
    static constexpr bool readsPattern = (code >> 4 & 0x0F) != (code & 0x0F);
    static constexpr bool readsSource = (code >> 2 & 0x33) != (code & 0x33);
    static constexpr bool readsDestination = (code >> 1 & 0x55) != (code & 0x55);
    template<int index> static constexpr uint8_t bit = code >> index & 1 ? 0xFF : 0;

    [[gnu::always_inline]] static uint8_t choose(uint8_t selector, uint8_t whereSet, uint8_t whereClear) {
        // Chooses separately for each bit, so one call handles eight positions.
        return uint8_t(whereClear ^ (selector & (whereSet ^ whereClear)));
    }
};

template<uint8_t code> constexpr CRop<code> instance;

template<size_t... codes> constexpr std::array<const IRop*, 256> makeTable(std::index_sequence<codes...>) {
    return {&instance<codes>...};
}

constexpr std::array<const IRop*, 256> table = makeTable(std::make_index_sequence<256>());

} // namespace

const IRop* getRop(uint8_t code) { return table[code]; }

} // namespace DrunVexa
