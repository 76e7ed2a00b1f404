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

VEXA_VECTOR_CLONES void average_rest(std::span<const uint8_t* const> rows, int32_t from, int32_t count, uint8_t* out) {
    switch (rows.size()) {
    case 1:
        std::memcpy(out, rows[0], static_cast<size_t>(count));
        return;
    case 2:
        return average_blocks<2>(rows.data(), from, count, out);
    case 3:
        return average_blocks<3>(rows.data(), from, count, out);
    default:
        return average_blocks<4>(rows.data(), from, count, out);
    }
}

#ifdef __x86_64__
// The sums of eight blocks of 4 by 4, in 32 bits each.
[[gnu::target("avx2")]] inline __m256i sum_blocks(const uint8_t* const* rows, int32_t x) {
    __m256i pairs = _mm256_setzero_si256();
    for (int row = 0; row < 4; ++row) {
        const __m256i samples = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(rows[row] + 4 * x));
        pairs = _mm256_add_epi16(pairs, _mm256_maddubs_epi16(samples, _mm256_set1_epi8(1)));
    }
    return _mm256_madd_epi16(pairs, _mm256_set1_epi16(1));
}

// Answers how many samples it has made.
[[gnu::target("avx2")]] int32_t average_fours_wide(const uint8_t* const* given, int32_t count, uint8_t* out) {
    const uint8_t* const rows[] = {given[0], given[1], given[2], given[3]};
    int32_t x = 0;
    for (; x + 32 <= count; x += 32) {
        const __m256i low = _mm256_packus_epi32(sum_blocks(rows, x), sum_blocks(rows, x + 8));
        const __m256i high = _mm256_packus_epi32(sum_blocks(rows, x + 16), sum_blocks(rows, x + 24));
        const __m256i means = _mm256_packus_epi16(_mm256_srli_epi16(low, 4), _mm256_srli_epi16(high, 4));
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
    if (rows.size() == 4 && __builtin_cpu_supports("avx2"))
        done = average_fours_wide(rows.data(), count, out);
#endif
    average_rest(rows, done, count, out);
}

} // namespace rip
