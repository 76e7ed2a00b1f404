// The entropy-coded data of JPEG images (ITU-T T.81 annexes F and G).
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <utility>

namespace rip {

// For each coefficient in the file's zigzag order, this is its place in the block.
inline constexpr uint8_t jpeg_natural_order[64] = {0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,
                                                   12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13, 6,  7,  14, 21, 28,
                                                   35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51,
                                                   58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

// Reads the bits up to the next marker. Beyond it, or beyond the data, it invents zeros and counts them.
struct jpeg_bits {
    std::span<const uint8_t> source;
    uint64_t word = 0; // The next bit is the most significant one.
    int count = 0, invented = 0;
    bool at_marker = false;

    // Makes sure of 32 bits, which is enough for a code and the value after it.
    [[gnu::always_inline]] void need() {
        if (count >= 32)
            return;
        // Eight bytes are taken at once, unless one of them may begin a marker.
        if (source.size() >= 8) {
            uint64_t next;
            std::memcpy(&next, source.data(), 8);
            if constexpr (std::endian::native == std::endian::little)
                next = __builtin_bswap64(next);
            if (!((~next - 0x0101010101010101) & next & 0x8080808080808080)) {
                const int bytes = (63 - count) / 8;
                word |= next >> count;
                count += 8 * bytes;
                word &= ~uint64_t{0} << (64 - count);
                source = source.subspan(static_cast<size_t>(bytes));
                return;
            }
        }
        *this = filled(*this);
    }
    // It works by value, because a reader whose address is never taken stays in registers.
    static jpeg_bits filled(jpeg_bits bits);
    uint32_t peek(int n) const { return static_cast<uint32_t>(word >> (64 - n)); }
    void skip(int n) {
        word <<= n;
        count -= n;
    }
    uint32_t take(int n) {
        if (n == 0)
            return 0;
        const uint32_t value = peek(n);
        skip(n);
        return value;
    }
    // The zeros after the end of a piece of input must go before the next piece is read.
    void forget_padding() {
        if (!at_marker && invented <= count)
            count -= std::exchange(invented, 0);
    }
    // True when invented bits have been used.
    bool starved() const { return count < invented; }
};

// The value of this many bits: half of them are negative.
inline int jpeg_value(uint32_t value, int bits) {
    const int half = 1 << bits >> 1;
    return static_cast<int>(value) < half ? static_cast<int>(value) - (1 << bits) + 1 : static_cast<int>(value);
}

struct jpeg_huffman_table {
    static constexpr int quick_bits = 10;
    struct entry {
        uint8_t length, symbol; // The length is 0 when the code is longer, or doesn't exist.
    };
    entry quick[1 << quick_bits] = {};
    // A short code and the coefficient after it are looked up in one step.
    struct coefficient {
        int16_t value;
        uint8_t run, length; // The length is 0 when they don't fit, or when the code has no coefficient.
    };
    coefficient coefficients[1 << quick_bits] = {};
    // For each length, these hold the first code that is longer, left-aligned in 16 bits, and the place of its first
    // symbol.
    uint32_t limit[18] = {};
    int32_t offset[17] = {};
    uint8_t symbols[256] = {};
    struct code {
        uint32_t bits = 0;
        int length = 0;
    };
    code zero; // of symbol 0: no difference of the first coefficients, or no further ones. It may not exist.
    bool defined = false;

    void build(std::span<const uint8_t> counts, std::span<const uint8_t> values);
    // Takes the standard's example table, unless the image has defined its own.
    void use_standard(bool chrominance, bool ac);
    // Returns the next symbol, or -1 when there is no such code.
    int decode(jpeg_bits& bits) const {
        const entry found = quick[bits.peek(quick_bits)];
        if (found.length) {
            bits.skip(found.length);
            return found.symbol;
        }
        const auto [length, symbol] = find_long(bits.peek(16));
        bits.skip(length);
        return symbol;
    }
    struct long_code {
        int length, symbol;
    };
    long_code find_long(uint32_t code) const;
};

// Decodes a sequential block. It returns the zigzag place of the last coefficient, or -1 for codes that make no sense.
// A caller with several blocks at hand gives a copy of its reader, which then stays in registers.
[[gnu::always_inline]] inline int jpeg_decode_block(jpeg_bits& bits, const jpeg_huffman_table& dc,
                                                    const jpeg_huffman_table& ac, int& predictor, int16_t* block) {
    bits.need();
    const int size = dc.decode(bits);
    if (size < 0 || size > 15)
        return -1;
    if (size > 0)
        predictor = static_cast<int16_t>(predictor + jpeg_value(bits.take(size), size));
    block[0] = static_cast<int16_t>(predictor);
    int last = 0;
    for (int k = 1; k < 64; ++k) {
        bits.need();
        const jpeg_huffman_table::coefficient quick = ac.coefficients[bits.peek(jpeg_huffman_table::quick_bits)];
        if (quick.length && k + quick.run < 64) {
            bits.skip(quick.length);
            k += quick.run;
            block[jpeg_natural_order[k]] = quick.value;
            last = k;
            continue;
        }
        const int symbol = ac.decode(bits);
        const int length = symbol & 15;
        if (length == 0) {
            if (symbol != 0xf0)
                return symbol < 0 ? -1 : last;
            k += 15;
            continue;
        }
        k += symbol >> 4;
        if (symbol < 0 || k > 63)
            return -1;
        block[jpeg_natural_order[k]] = static_cast<int16_t>(jpeg_value(bits.take(length), length));
        last = k;
    }
    return last;
}

// A progressive scan adds some bits of the coefficients from `first` to `last`.
struct jpeg_spectrum {
    int first, last;
    int high, low; // This many low bits were unknown before the scan, and are unknown after it.
};
bool jpeg_decode_progressive(jpeg_bits& bits, const jpeg_huffman_table& dc, const jpeg_huffman_table& ac,
                             const jpeg_spectrum& spectrum, int& predictor, int& end_of_band_run, int16_t* block);

} // namespace rip
