#include "rip/raster/average.h"

#include "platform/vectorclones.h"

#include <cstring>

#ifdef __x86_64__
#include <immintrin.h>
#endif

namespace rip {
namespace {

template<int32_t scale>
[[gnu::always_inline]] inline void average_blocks(const uint8_t* const* rows, int32_t from, int32_t count,
                                                  uint8_t* __restrict out) {
    const uint8_t* own[scale];
    std::memcpy(own, rows, sizeof own);
    for (int32_t x = from; x < count; ++x) {
        uint16_t sum = 0;
        for (int32_t row = 0; row < scale; ++row)
            for (int32_t i = 0; i < scale; ++i)
                sum = static_cast<uint16_t>(sum + own[row][x * scale + i]);
        out[x] = static_cast<uint8_t>(sum / (scale * scale));
    }
}

// The compiler makes better vectors of pairs than of single samples.
[[gnu::always_inline]] inline void average_pairs(const uint8_t* upper, const uint8_t* lower, int32_t from,
                                                 int32_t count, uint8_t* __restrict out) {
    for (int32_t x = from; x < count; ++x) {
        uint16_t above, below;
        std::memcpy(&above, upper + 2 * x, 2);
        std::memcpy(&below, lower + 2 * x, 2);
        out[x] = static_cast<uint8_t>(((above & 0xFF) + (above >> 8) + (below & 0xFF) + (below >> 8)) / 4);
    }
}

VEXA_VECTOR_CLONES void average_rest(std::span<const uint8_t* const> rows, int32_t from, int32_t count, uint8_t* out) {
    switch (rows.size()) {
    case 1:
        std::memcpy(out, rows[0], static_cast<size_t>(count));
        return;
    case 2:
        return average_pairs(rows[0], rows[1], from, count, out);
    case 3:
        return average_blocks<3>(rows.data(), from, count, out);
    default:
        return average_blocks<4>(rows.data(), from, count, out);
    }
}

#ifdef __x86_64__
// Eight blocks of a row, each in four bytes. Blocks of three get a 0 behind them.
template<int32_t scale> [[gnu::target("avx2")]] inline __m256i eight_blocks(const uint8_t* row) {
    if constexpr (scale == 4)
        return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(row));
    const __m128i first = _mm_loadu_si128(reinterpret_cast<const __m128i*>(row));
    const __m128i second = _mm_loadu_si128(reinterpret_cast<const __m128i*>(row + 12));
    const __m128i spread = _mm_setr_epi8(0, 1, 2, -1, 3, 4, 5, -1, 6, 7, 8, -1, 9, 10, 11, -1);
    return _mm256_shuffle_epi8(_mm256_set_m128i(second, first), _mm256_broadcastsi128_si256(spread));
}

// The sums of eight blocks of 3 by 3 or 4 by 4, in 32 bits each.
template<int32_t scale> [[gnu::target("avx2")]] inline __m256i sum_blocks(const uint8_t* const* rows, int32_t x) {
    __m256i pairs = _mm256_setzero_si256();
    for (int32_t row = 0; row < scale; ++row) {
        const __m256i samples = eight_blocks<scale>(rows[row] + scale * x);
        pairs = _mm256_add_epi16(pairs, _mm256_maddubs_epi16(samples, _mm256_set1_epi8(1)));
    }
    return _mm256_madd_epi16(pairs, _mm256_set1_epi16(1));
}

// Answers how many samples it has made.
template<int32_t scale>
[[gnu::target("avx2")]] int32_t average_wide(const uint8_t* const* given, int32_t count, uint8_t* out) {
    const uint8_t* rows[scale];
    std::memcpy(rows, given, sizeof rows);
    // A product's upper half is the sum over 16, or over 9: no sum is large enough for a wrong one.
    const __m256i part = _mm256_set1_epi16(scale == 4 ? 65536 / 16 : 65536 / 9 + 1);
    constexpr int32_t read_ahead = scale == 4 ? 0 : 2; // The last four bytes that are read lie in these blocks.
    int32_t x = 0;
    for (; x + 32 + read_ahead <= count; x += 32) {
        const __m256i low = _mm256_packus_epi32(sum_blocks<scale>(rows, x), sum_blocks<scale>(rows, x + 8));
        const __m256i high = _mm256_packus_epi32(sum_blocks<scale>(rows, x + 16), sum_blocks<scale>(rows, x + 24));
        const __m256i means = _mm256_packus_epi16(_mm256_mulhi_epu16(low, part), _mm256_mulhi_epu16(high, part));
        // Packing works on the two halves apart; this puts the groups of four back in their order.
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(out + x),
                            _mm256_permutevar8x32_epi32(means, _mm256_setr_epi32(0, 4, 1, 5, 2, 6, 3, 7)));
    }
    return x;
}
#endif

} // namespace

void average_rows(std::span<const uint8_t* const> rows, int32_t count, uint8_t* out) {
    int32_t done = 0;
#ifdef __x86_64__
    if (rows.size() > 2 && __builtin_cpu_supports("avx2"))
        done = rows.size() == 3 ? average_wide<3>(rows.data(), count, out) : average_wide<4>(rows.data(), count, out);
#endif
    average_rest(rows, done, count, out);
}

} // namespace rip
