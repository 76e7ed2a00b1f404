/*
 * Turns blocks of 64 coefficients into samples, and rows of samples into pixels, with 32-bit
 * integers, eight at a time. A block is multiplied by its quantisation factors, transformed by
 * columns, transposed, transformed by rows and packed into bytes. Blocks with nothing but a first
 * coefficient take a shortcut through their mean, and smaller blocks are averaged from whole ones.
 * On x86-64 the work goes to one of two builds of the same inline code, by what the processor
 * supports; as both use integers, their results are equal.
 */
#include "rip/images/filters/jpegidct.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace rip {

namespace {

static_assert(std::endian::native == std::endian::little, "words of samples are stored as they are");

// Factors with 13 fraction bits.
constexpr int32_t c0_298 = 2446, c0_390 = 3196, c0_541 = 4433, c0_765 = 6270, c0_899 = 7373, c1_175 = 9633,
                  c1_501 = 12299, c1_847 = 15137, c1_961 = 16069, c2_053 = 16819, c2_562 = 20995, c3_072 = 25172;

// Eight at once. Functions take them by reference: machines without such registers would pass them differently.
using eight [[gnu::vector_size(32)]] = uint32_t;
using eight_signed [[gnu::vector_size(32)]] = int32_t;
using eight_short [[gnu::vector_size(16)]] = int16_t;
using eight_unsigned_short [[gnu::vector_size(16)]] = uint16_t;

// One test finds both kinds of outlier, because a negative number has high bits set just as one
// above 255 has.
uint8_t clamp(int32_t value) { return static_cast<uint8_t>(value & ~255 ? (value < 0 ? 0 : 255) : value); }

[[gnu::always_inline]] inline void clamp(eight_signed& values) {
    values = values < 0 ? eight_signed{} : values;
    values = values > 255 ? eight_signed{} + 255 : values;
}

// Copying bytes lets the source have any alignment, which a cast to a vector pointer wouldn't.
template<typename T, typename From> [[gnu::always_inline]] inline void load(T& to, const From* from) {
    std::memcpy(&to, from, sizeof to);
}

// The results have 13 fraction bits more. Corrupt data may overflow: only unsigned numbers may.
[[gnu::always_inline]] inline void transform(eight (&x)[8]) {
    // The rotation of x[2] and x[6] shares this product, which saves a multiplication: even3
    // becomes about 1.307 * x[2] + 0.541 * x[6].
    const eight e = (x[2] + x[6]) * c0_541;
    const eight even2 = e - x[6] * c1_847, even3 = e + x[2] * c0_765;
    // These have no factor, so the shift gives them the 13 fraction bits that the products have.
    const eight even0 = (x[0] + x[4]) << 13, even1 = (x[0] - x[4]) << 13;
    const eight a0 = even0 + even3, a3 = even0 - even3, a1 = even1 + even2, a2 = even1 - even2;
    const eight z5 = (x[7] + x[3] + x[5] + x[1]) * c1_175;
    const eight z1 = (x[7] + x[1]) * c0_899, z2 = (x[5] + x[3]) * c2_562;
    const eight z3 = z5 - (x[7] + x[3]) * c1_961, z4 = z5 - (x[5] + x[1]) * c0_390;
    const eight b0 = x[7] * c0_298 - z1 + z3, b1 = x[5] * c2_053 - z2 + z4;
    const eight b2 = x[3] * c3_072 - z2 + z3, b3 = x[1] * c1_501 - z1 + z4;
    // Results i and 7 - i are the sum and the difference of the same even and odd parts.
    x[0] = a0 + b3;
    x[1] = a1 + b2;
    x[2] = a2 + b1;
    x[3] = a3 + b0;
    x[4] = a3 - b0;
    x[5] = a2 - b1;
    x[6] = a1 - b2;
    x[7] = a0 - b3;
}

[[gnu::always_inline]] inline void transpose(eight (&x)[8]) {
    // Numbers first move within the halves of a vector, and only the last step crosses them. With
    // rows a to h, fours[0] is a0 b0 c0 d0 a4 b4 c4 d4; its lower half begins x[0] and its upper
    // half x[4].
    eight pairs[8], fours[8];
    for (int i = 0; i < 8; i += 2) {
        pairs[i] = __builtin_shufflevector(x[i], x[i + 1], 0, 8, 1, 9, 4, 12, 5, 13);
        pairs[i + 1] = __builtin_shufflevector(x[i], x[i + 1], 2, 10, 3, 11, 6, 14, 7, 15);
    }
    for (int i = 0; i < 8; i += 4)
        for (int j = 0; j < 2; ++j) {
            fours[i + 2 * j] = __builtin_shufflevector(pairs[i + j], pairs[i + j + 2], 0, 1, 8, 9, 4, 5, 12, 13);
            fours[i + 2 * j + 1] = __builtin_shufflevector(pairs[i + j], pairs[i + j + 2], 2, 3, 10, 11, 6, 7, 14, 15);
        }
    for (int i = 0; i < 4; ++i) {
        x[i] = __builtin_shufflevector(fours[i], fours[i + 4], 0, 1, 2, 3, 8, 9, 10, 11);
        x[i + 4] = __builtin_shufflevector(fours[i], fours[i + 4], 4, 5, 6, 7, 12, 13, 14, 15);
    }
}

[[gnu::always_inline]] inline void inverse_dct(const int16_t* block, const uint16_t* quantisation, uint8_t* to,
                                               size_t stride) {
    eight x[8];
    for (int y = 0; y < 8; ++y) {
        eight_short coefficients;
        eight_unsigned_short factors;
        load(coefficients, block + 8 * y);
        load(factors, quantisation + 8 * y);
        // Coefficients are widened with their sign, factors without one. The product is unsigned,
        // so that an overflow wraps.
        x[y] = reinterpret_cast<eight>(__builtin_convertvector(coefficients, eight_signed)) *
               __builtin_convertvector(factors, eight);
    }
    transform(x);
    // Of the 13 new fraction bits 11 go. Half a unit is added first, so that the shift rounds, and
    // the shift is of signed numbers to keep the sign.
    for (eight& row : x) // keeps two fraction bits
        row = reinterpret_cast<eight>(reinterpret_cast<eight_signed>(row + (1u << 10)) >> 11);
    transpose(x);
    transform(x);
    for (eight& column : x) {
        // 18 bits go: 13 of this pass, two kept from the first and three for the transform's
        // factor of 8. A lone first coefficient of 80, once multiplied, is 320 after the first
        // pass and 10 here, which gives the sample 138.
        eight_signed samples = (reinterpret_cast<eight_signed>(column + (1u << 17)) >> 18) + 128;
        clamp(samples);
        column = reinterpret_cast<eight>(samples);
    }
    // Clamped numbers fill one byte each, so they can be joined without touching their neighbours.
    // Lane y holds row y, and column 0 is in the lowest byte, which comes first in memory.
    const eight left = x[0] | x[1] << 8 | x[2] << 16 | x[3] << 24, right = x[4] | x[5] << 8 | x[6] << 16 | x[7] << 24;
    for (int y = 0; y < 8; ++y, to += stride) {
        const uint64_t row = left[y] | uint64_t{right[y]} << 32;
        std::memcpy(to, &row, 8);
    }
}

// Eight pixels, each the lower three bytes of a word.
[[gnu::always_inline]] inline void colours(const uint8_t* y, const uint8_t* cb, const uint8_t* cr, uint32_t invert,
                                           uint32_t* to) {
    using eight_bytes [[gnu::vector_size(8)]] = uint8_t;
    eight_bytes bytes[3];
    load(bytes[0], y);
    load(bytes[1], cb);
    load(bytes[2], cr);
    const eight_signed light = __builtin_convertvector(bytes[0], eight_signed);
    const eight_signed b = __builtin_convertvector(bytes[1], eight_signed) - 128;
    const eight_signed r = __builtin_convertvector(bytes[2], eight_signed) - 128;
    // The factors have 16 fraction bits, and 32768 is the half that rounds. A cr of 255 gives r =
    // 127, which adds 178 to red.
    eight_signed red = light + ((r * 91881 + 32768) >> 16);
    eight_signed green = light + ((b * -22554 + r * -46802 + 32768) >> 16);
    eight_signed blue = light + ((b * 116130 + 32768) >> 16);
    clamp(red);
    clamp(green);
    clamp(blue);
    const eight_signed pixels = red | green << 8 | blue << 16;
    const eight made = reinterpret_cast<eight>(pixels) ^ invert;
    std::memcpy(to, &made, sizeof made);
}

[[gnu::always_inline]] inline void colour_row(const uint8_t* y, const uint8_t* cb, const uint8_t* cr,
                                              const uint8_t* black, size_t pixels, uint8_t* to) {
    const size_t step = black ? 4 : 3;
    const uint32_t invert = black ? 0xffffff : 0;
    uint32_t made[8];
    size_t i = 0;
    for (; i + 8 < pixels; i += 8) { // there is a pixel behind them, whose first byte they may overwrite
        colours(y + i, cb + i, cr + i, invert, made);
        for (size_t x = 0; x < 8; ++x, to += step) {
            std::memcpy(to, made + x, 4);
            if (black)
                to[3] = black[i + x];
        }
    }
    // Up to eight pixels are left, even if the row's length is a multiple of 8: of 16 pixels the
    // loop does eight. The padded copy lets eight bytes be read without passing the row's end.
    uint8_t rest[3][8] = {};
    std::copy_n(y + i, pixels - i, rest[0]);
    std::copy_n(cb + i, pixels - i, rest[1]);
    std::copy_n(cr + i, pixels - i, rest[2]);
    colours(rest[0], rest[1], rest[2], invert, made);
    for (size_t x = 0; i < pixels; ++i, ++x, to += step) {
        // The fourth byte of the last pixel may lie beyond the row, so it isn't written.
        std::memcpy(to, made + x, 3);
        if (black)
            to[3] = black[i];
    }
}

#ifdef __x86_64__
// The same for machines that have registers for eight numbers.
[[gnu::target("avx2")]] void inverse_dct_wide(const int16_t* block, const uint16_t* quantisation, uint8_t* to,
                                              size_t stride) {
    inverse_dct(block, quantisation, to, stride);
}
[[gnu::target("avx2")]] void colour_row_wide(const uint8_t* y, const uint8_t* cb, const uint8_t* cr,
                                             const uint8_t* black, size_t pixels, uint8_t* to) {
    colour_row(y, cb, cr, black, pixels, to);
}
const bool wide = __builtin_cpu_supports("avx2");
#endif

// The first coefficient is eight times the block's mean.
uint8_t mean(const int16_t* block, const uint16_t* quantisation) {
    const uint32_t value = static_cast<uint32_t>(block[0] * quantisation[0]);
    // This is what both passes come to without other coefficients: times 4 in the first, divided
    // by 32 with rounding in the second. So 80 gives 336 >> 5 = 10, and again the sample 138.
    return clamp((static_cast<int32_t>(value * 4 + 16) >> 5) + 128);
}

} // namespace

void jpeg_inverse_dct(const int16_t* block, int last, const uint16_t* quantisation, uint8_t* to, size_t stride) {
    // The rest of the block isn't looked at, so the caller's `last` must be right.
    if (last == 0) {
        const uint8_t sample = mean(block, quantisation);
        for (int y = 0; y < 8; ++y)
            std::fill_n(to + static_cast<size_t>(y) * stride, 8, sample);
        return;
    }
#ifdef __x86_64__
    if (wide)
        return inverse_dct_wide(block, quantisation, to, stride);
#endif
    inverse_dct(block, quantisation, to, stride);
}

void jpeg_reduced_dct(const int16_t* block, int last, const uint16_t* quantisation, int width, int height, uint8_t* to,
                      size_t stride) {
    // The other coefficients add nothing to a block's mean, so `last` doesn't matter here.
    if (width * height == 1) {
        *to = mean(block, quantisation);
        return;
    }
    if (last == 0) {
        const uint8_t sample = mean(block, quantisation);
        for (int y = 0; y < height; ++y)
            std::fill_n(to + static_cast<size_t>(y) * stride, width, sample);
        return;
    }
    uint8_t samples[64];
    jpeg_inverse_dct(block, last, quantisation, samples, 8);
    // For a width of 4 and a height of 2, each sample is the mean of 2 * 4 = 8, and the sum starts
    // at 4 to round it.
    const int across = 8 / width, down = 8 / height, count = across * down;
    for (int y = 0; y < height; ++y, to += stride)
        for (int x = 0; x < width; ++x) {
            int sum = count / 2;
            for (int i = 0; i < down; ++i)
                for (int j = 0; j < across; ++j)
                    sum += samples[8 * (y * down + i) + x * across + j];
            to[x] = static_cast<uint8_t>(sum / count);
        }
}

void jpeg_colours(const uint8_t* y, const uint8_t* cb, const uint8_t* cr, const uint8_t* black, size_t pixels,
                  uint8_t* to) {
#ifdef __x86_64__
    if (wide)
        return colour_row_wide(y, cb, cr, black, pixels, to);
#endif
    colour_row(y, cb, cr, black, pixels, to);
}

} // namespace rip
