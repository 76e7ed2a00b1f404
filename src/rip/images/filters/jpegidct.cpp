#include "rip/images/filters/jpegidct.h"

#include <algorithm>
#include <array>

namespace rip {

namespace {

// Factors with 13 fraction bits.
constexpr int32_t c0_298 = 2446, c0_390 = 3196, c0_541 = 4433, c0_765 = 6270, c0_899 = 7373, c1_175 = 9633,
                  c1_501 = 12299, c1_847 = 15137, c1_961 = 16069, c2_053 = 16819, c2_562 = 20995, c3_072 = 25172;

uint8_t clamp(int32_t value) { return static_cast<uint8_t>(value & ~255 ? (value < 0 ? 0 : 255) : value); }

// Eight values, the results with 13 fraction bits more. Corrupt data may overflow: only unsigned numbers may.
struct eight {
    uint32_t v[8];

    int32_t rounded(int i, int fraction_bits) const {
        return static_cast<int32_t>(v[i] + (1u << (fraction_bits - 1))) >> fraction_bits;
    }
};
inline eight transform(uint32_t x0, uint32_t x1, uint32_t x2, uint32_t x3, uint32_t x4, uint32_t x5, uint32_t x6,
                       uint32_t x7) {
    const uint32_t e = (x2 + x6) * c0_541;
    const uint32_t even2 = e - x6 * c1_847, even3 = e + x2 * c0_765;
    const uint32_t even0 = (x0 + x4) << 13, even1 = (x0 - x4) << 13;
    const uint32_t a0 = even0 + even3, a3 = even0 - even3, a1 = even1 + even2, a2 = even1 - even2;
    const uint32_t z5 = (x7 + x3 + x5 + x1) * c1_175;
    const uint32_t z1 = (x7 + x1) * c0_899, z2 = (x5 + x3) * c2_562;
    const uint32_t z3 = z5 - (x7 + x3) * c1_961, z4 = z5 - (x5 + x1) * c0_390;
    const uint32_t b0 = x7 * c0_298 - z1 + z3, b1 = x5 * c2_053 - z2 + z4;
    const uint32_t b2 = x3 * c3_072 - z2 + z3, b3 = x1 * c1_501 - z1 + z4;
    return {{a0 + b3, a1 + b2, a2 + b1, a3 + b0, a3 - b0, a2 - b1, a1 - b2, a0 - b3}};
}

} // namespace

void jpeg_inverse_dct(const int16_t* block, int last, const uint16_t* quantisation, uint8_t* to, size_t stride) {
    const auto value = [&](int i) { return static_cast<uint32_t>(block[i] * quantisation[i]); };
    if (last == 0) {
        const uint8_t sample = clamp((static_cast<int32_t>(value(0) * 4 + 16) >> 5) + 128);
        for (int y = 0; y < 8; ++y)
            std::fill_n(to + static_cast<size_t>(y) * stride, 8, sample);
        return;
    }
    int32_t columns[64]; // two fraction bits
    for (int x = 0; x < 8; ++x) {
        const int16_t* c = block + x;
        if (!(c[8] | c[16] | c[24] | c[32] | c[40] | c[48] | c[56])) {
            const int32_t flat = static_cast<int32_t>(value(x) * 4);
            for (int y = 0; y < 8; ++y)
                columns[8 * y + x] = flat;
            continue;
        }
        const eight made = transform(value(x), value(x + 8), value(x + 16), value(x + 24), value(x + 32), value(x + 40),
                                     value(x + 48), value(x + 56));
        for (int y = 0; y < 8; ++y)
            columns[8 * y + x] = made.rounded(y, 11);
    }
    for (int y = 0; y < 8; ++y, to += stride) {
        const int32_t* r = columns + 8 * y;
        const auto u = [r](int i) { return static_cast<uint32_t>(r[i]); };
        const eight made = transform(u(0), u(1), u(2), u(3), u(4), u(5), u(6), u(7));
        for (int x = 0; x < 8; ++x)
            to[x] = clamp(made.rounded(x, 18) + 128);
    }
}

void jpeg_colours(const uint8_t* y, const uint8_t* cb, const uint8_t* cr, const uint8_t* black, size_t pixels,
                  uint8_t* to) {
    struct chroma {
        int32_t red, blue, green_of_red, green_of_blue;
    };
    static const std::array<chroma, 256> table = [] {
        std::array<chroma, 256> made;
        for (int i = 0; i < 256; ++i) {
            const int32_t x = i - 128;
            made[static_cast<size_t>(i)] = {(91881 * x + 32768) >> 16, (116130 * x + 32768) >> 16, -46802 * x,
                                            -22554 * x + 32768};
        }
        return made;
    }();
    const size_t step = black ? 4 : 3;
    const uint8_t invert = black ? 255 : 0;
    for (size_t i = 0; i < pixels; ++i, to += step) {
        const chroma &b = table[cb[i]], &r = table[cr[i]];
        to[0] = clamp(y[i] + r.red) ^ invert;
        to[1] = clamp(y[i] + ((b.green_of_blue + r.green_of_red) >> 16)) ^ invert;
        to[2] = clamp(y[i] + b.blue) ^ invert;
        if (black)
            to[3] = black[i];
    }
}

} // namespace rip
