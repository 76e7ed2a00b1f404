#include "rip/images/filters/jpx.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

namespace rip {

namespace {

// Coefficients come in stripes of four rows. Each column of a stripe has a word: three bits for each row from the one
// above to the one below it (significant: the left neighbour, itself, the right one), then four bits each of its own
// coefficients.
constexpr uint32_t all_significant = 0x3ffff, own_significant = 0x2490, around_top = 0x1ff;
constexpr int negative_shift = 18, refined_shift = 22, visited_shift = 26;
constexpr uint32_t all_visited = 15u << visited_shift;
constexpr uint32_t west = 1, self = 2, east = 4;

constexpr int sign_contexts = 9, refinement_contexts = 14, run_context = 17, uniform_context = 18;

// By the nine bits of the coefficient and its neighbours.
constexpr uint8_t zero_context(int bits, int band) {
    const auto count = [bits](int mask) { return std::popcount(static_cast<unsigned>(bits & mask)); };
    int h = count(0x28), v = count(0x82);
    const int d = count(0x145);
    if (band == jpx_hh) {
        const int hv = h + v;
        if (d >= 3)
            return 8;
        if (d == 2)
            return hv ? 7 : 6;
        if (d == 1)
            return static_cast<uint8_t>(3 + std::min(hv, 2));
        return hv >= 2 ? 2 : static_cast<uint8_t>(hv);
    }
    if (band == jpx_hl)
        std::swap(h, v);
    if (h == 2)
        return 8;
    if (h == 1 && v)
        return 7;
    if (h == 1)
        return d ? 6 : 5;
    if (v)
        return v == 2 ? 4 : 3;
    return d >= 2 ? 2 : static_cast<uint8_t>(d);
}
constexpr auto zero_contexts = [] {
    std::array<std::array<uint8_t, 512>, 4> table{};
    for (int band = 0; band < 4; ++band)
        for (int bits = 0; bits < 512; ++bits)
            table[static_cast<size_t>(band)][static_cast<size_t>(bits)] = zero_context(bits, band);
    return table;
}();

// Context, and on top whether the decision is turned round. By the neighbours in the four directions (bits 0 to 3:
// north, west, east, south) and whether they are negative (4 to 7).
constexpr uint8_t sign_context(int bits) {
    const auto one = [bits](int i) { return (bits >> i & 1) * (bits >> (i + 4) & 1 ? -1 : 1); };
    int h = std::clamp(one(1) + one(2), -1, 1), v = std::clamp(one(0) + one(3), -1, 1);
    const bool turned = h < 0 || (h == 0 && v < 0);
    if (turned) {
        h = -h;
        v = -v;
    }
    return static_cast<uint8_t>((h == 0 ? v : 3 + v) + sign_contexts + (turned ? 128 : 0));
}
constexpr auto sign_table = [] {
    std::array<uint8_t, 256> table{};
    for (int i = 0; i < 256; ++i)
        table[static_cast<size_t>(i)] = sign_context(i);
    return table;
}();

// Bits that aren't coded, with a zero behind each 0xff.
class raw_bits {
public:
    raw_bits() = default;
    explicit raw_bits(std::span<const uint8_t> data) : data(data) {}
    int read() {
        if (left == 0) {
            left = last == 0xff ? 7 : 8;
            last = data.empty() ? 0xff : data[0];
            if (!data.empty())
                data = data.subspan(1);
        }
        return last >> --left & 1;
    }

private:
    std::span<const uint8_t> data;
    int left = 0;
    uint8_t last = 0;
};

// Passes work with a copy of their own: contexts are bytes, which otherwise might lie anywhere.
struct block_coder {
    mq_decoder in;
    std::array<mq_context, 19> contexts;

    [[gnu::always_inline]] int decode(size_t context) { return in.decode(contexts[context]); }
};

template<class F> [[gnu::always_inline]] inline void for_each_row(int first, int rows, F&& action) {
    for (int row = first; row < rows; ++row)
        action(row);
}
template<class F> [[gnu::always_inline]] inline void for_each_row(int, std::integral_constant<int, 4>, F&& action) {
    action(0);
    action(1);
    action(2);
    action(3);
}

class block_decoder {
public:
    block_decoder(const jpx_block& block, jpx_band_kind band, uint8_t style, std::vector<int32_t>& values)
        : width(block.area.width()), height(block.area.height()), stride(width + 2),
          causal(style & jpx_vertically_causal), values(values.data()),
          zeros(zero_contexts[static_cast<size_t>(band)]) {
        columns.assign(static_cast<size_t>(stride) * static_cast<size_t>((height + 3) / 4 + 2), 0);
        reset();
    }

    int64_t decode(const jpx_block& block, uint8_t style) {
        int plane = block.bit_planes, kind = 2; // the first pass is a clean-up
        int done = 0;
        int64_t misfit = 0;
        for (const jpx_block::segment& segment : block.segments) {
            const bool raw = (style & jpx_bypass) && done >= 10 && kind < 2;
            if (raw)
                bits = raw_bits(segment.data);
            else
                coded.in = mq_decoder(segment.data);
            int passes_beyond = 0; // These begin behind the segment's data.
            for (int i = 0; i < segment.passes && plane >= 1; ++i, ++done) {
                passes_beyond += !raw && coded.in.bytes_left() < -2;
                one = 1 << plane;
                if (kind == 0)
                    raw ? significance_pass<true>() : significance_pass<false>();
                else if (kind == 1)
                    raw ? refinement_pass<true>() : refinement_pass<false>();
                else
                    clean_up(style & jpx_segmentation_symbols);
                if (style & jpx_reset_contexts)
                    reset();
                if (++kind == 3) {
                    kind = 0;
                    --plane;
                }
            }
            const bool is_ended = plane == 0 || segment.passes == segment.most;
            if (!raw)
                misfit = std::max(misfit, misfit_at_end(segment.data.size(), is_ended, passes_beyond));
        }
        return misfit;
    }

private:
    // Where the encoder ended the segment itself, decoding comes to within two bytes of its end. Where it only left out
    // further passes, it has estimated how many bytes the others need, and some encoders add up to 60 bytes to a short
    // segment and 8 to a long one.
    //
    // Reading on behind the end is no fault by itself. Ones are read there, and an encoder may leave out whatever they
    // stand for, which is hardly ever more than 9 bytes. Some estimates are a byte or two too low, too. The passes that
    // lie in these bytes are then decoded wrongly and may read hundreds of others, but they are the last two or three.
    int64_t misfit_at_end(size_t size, bool is_ended, int passes_beyond) const {
        constexpr int64_t most_left_out = 24;
        const int64_t left = coded.in.bytes_left(), most_added = size < 256 ? 120 : 24;
        if (left < 0)
            return is_ended || passes_beyond > 2 ? -left - most_left_out : 0;
        return is_ended ? left : left - most_added;
    }

    void reset() {
        coded.contexts.fill(0);
        coded.contexts[0] = 4 << 1;
        coded.contexts[run_context] = 3 << 1;
        coded.contexts[uniform_context] = 46 << 1;
    }

    // Calls action(column, its first value, its rows) for each column of each stripe. Mostly there are four rows: known
    // when compiled, their loops are unrolled.
    template<class F> [[gnu::always_inline]] void for_each_column(F&& action) {
        for (int32_t top = 0; top < height; top += 4) {
            uint32_t* column = columns.data() + (top / 4 + 1) * stride + 1;
            int32_t* value = values + static_cast<ptrdiff_t>(top) * width;
            if (height - top >= 4)
                for (int32_t x = 0; x < width; ++x)
                    action(column + x, value + x, std::integral_constant<int, 4>());
            else
                for (int32_t x = 0; x < width; ++x)
                    action(column + x, value + x, height - top);
        }
    }

    template<bool raw>
    [[gnu::always_inline]] void becomes_significant(block_coder& in, uint32_t* column, int32_t& value, int row) {
        const uint32_t here = *column;
        uint32_t negative;
        if constexpr (raw) {
            negative = static_cast<uint32_t>(bits.read());
        } else {
            const uint32_t around = here >> 3 * row;
            const uint32_t above =
                row > 0 ? here >> (negative_shift + row - 1) : column[-stride] >> (negative_shift + 3);
            const uint32_t below = row < 3 ? here >> (negative_shift + row + 1) : column[stride] >> negative_shift;
            const uint32_t left = column[-1] >> (negative_shift + row), right = column[1] >> (negative_shift + row);
            const uint32_t key = (around >> 1 & 1) | (around >> 2 & 2) | (around >> 3 & 4) | (around >> 4 & 8) |
                                 (above & 1) << 4 | (left & 1) << 5 | (right & 1) << 6 | (below & 1) << 7;
            const uint8_t context = sign_table[key];
            negative = static_cast<uint32_t>(in.decode(context & 127) ^ context >> 7);
        }
        const int32_t magnitude = one | one >> 1;
        value = negative ? -magnitude : magnitude;
        const int at = 3 * (row + 1);
        column[0] |= self << at | negative << (negative_shift + row);
        column[-1] |= east << at;
        column[1] |= west << at;
        if (row == 0 && !causal) { // stripes may not look into the next one then
            uint32_t* above = column - stride;
            above[-1] |= east << 15;
            above[0] |= self << 15;
            above[1] |= west << 15;
        } else if (row == 3) {
            uint32_t* below = column + stride;
            below[-1] |= east;
            below[0] |= self;
            below[1] |= west;
        }
    }

    template<bool raw> [[gnu::noinline]] void significance_pass() {
        block_coder in = coded;
        for_each_column([ this, &in ](uint32_t * column, int32_t * value, auto rows) __attribute__((always_inline)) {
            if (!(*column & all_significant))
                return;
            for_each_row(
                0, rows, [&](int row) __attribute__((always_inline)) {
                    const uint32_t around = *column >> 3 * row & around_top;
                    if ((around & 0x10) || !around)
                        return;
                    if (raw ? bits.read() : in.decode(zeros[around]))
                        becomes_significant<raw>(in, column, value[row * width], row);
                    *column |= 1u << (visited_shift + row);
                });
        });
        coded = in;
    }
    template<bool raw> [[gnu::noinline]] void refinement_pass() {
        const int32_t half = one >> 1;
        block_coder in = coded;
        for_each_column([ this, half, &
                          in ](uint32_t * column, int32_t * value, auto rows) __attribute__((always_inline)) {
            const uint32_t here = *column;
            if (!(here & own_significant))
                return;
            for_each_row(
                0, rows, [&](int row) __attribute__((always_inline)) {
                    const uint32_t around = here >> 3 * row & around_top;
                    if (!(around & 0x10) || (here >> (visited_shift + row) & 1))
                        return;
                    const int context = here >> (refined_shift + row) & 1 ? 2 : int{around != 0x10};
                    const int bit = raw ? bits.read() : in.decode(static_cast<size_t>(refinement_contexts + context));
                    int32_t& at = value[row * width];
                    at += (bit != 0) == (at > 0) ? half : -half;
                });
            const uint32_t known = (here >> 4 & 1) | (here >> 6 & 2) | (here >> 8 & 4) | (here >> 10 & 8);
            *column |= (known & ~(here >> visited_shift)) << refined_shift;
        });
        coded = in;
    }
    [[gnu::noinline]] void clean_up(bool has_symbol) {
        block_coder in = coded;
        for_each_column([ this, &in ](uint32_t * column, int32_t * value, auto rows) __attribute__((always_inline)) {
            const auto decode_row = [&](int row) __attribute__((always_inline)) {
                const uint32_t around = *column >> 3 * row & around_top;
                if (!(around & 0x10) && !(*column >> (visited_shift + row) & 1) && in.decode(zeros[around]))
                    becomes_significant<false>(in, column, value[row * width], row);
            };
            if (rows == 4 && !(*column & (all_significant | all_visited))) {
                if (!in.decode(run_context))
                    return;
                int row = in.decode(uniform_context) << 1;
                row |= in.decode(uniform_context);
                becomes_significant<false>(in, column, value[row * width], row);
                for_each_row(row + 1, 4, decode_row);
            } else {
                for_each_row(0, rows, decode_row);
            }
            *column &= ~all_visited;
        });
        if (has_symbol)
            for (int i = 0; i < 4; ++i)
                in.decode(uniform_context);
        coded = in;
    }

    const int32_t width, height, stride;
    const bool causal;
    int32_t* const values;
    const std::array<uint8_t, 512>& zeros;
    std::vector<uint32_t> columns; // with one more all around
    block_coder coded;
    raw_bits bits;
    int32_t one = 0;
};

// ----- synthesis

// Samples with even numbers (low) and odd ones (high) lie apart, each `wide` columns side by side.
template<class T> struct halves {
    T *low, *high;
    int lows, highs;
    int odd; // 1: the first sample is a high one
    int wide;

    // Each low sample with the high ones beside it; at the edges one stands for both.
    template<class F> void lift_low(F&& step) const { lift(low, lows, high, highs, odd, step); }
    template<class F> void lift_high(F&& step) const { lift(high, highs, low, lows, 1 - odd, step); }

private:
    template<class F> void lift(T* to, int count, const T* from, int others, int right, F&& step) const {
        const auto part = [&](int first, int end, int left_place, int right_place) {
            const ptrdiff_t size = static_cast<ptrdiff_t>(end - first) * wide;
            T* at = to + static_cast<ptrdiff_t>(first) * wide;
            const T *a = from + static_cast<ptrdiff_t>(left_place) * wide,
                    *b = from + static_cast<ptrdiff_t>(right_place) * wide;
#pragma GCC ivdep
            for (ptrdiff_t k = 0; k < size; ++k)
                at[k] = step(at[k], a[k] + b[k]);
        };
        const int first = 1 - right, end = std::min(count, others - right); // have two neighbours
        if (first > 0)
            part(0, 1, 0, 0);
        if (first < end)
            part(first, end, first + right - 1, first + right);
        for (int i = std::max(first, end); i < count; ++i)
            part(i, i + 1, others - 1, others - 1);
    }
};

void filter(const halves<int32_t>& a) {
    if (a.lows + a.highs == 1) {
        for (int k = 0; a.odd && k < a.wide; ++k)
            a.high[k] /= 2;
        return;
    }
    a.lift_low([](int32_t v, int32_t around) { return v - ((around + 2) >> 2); });
    a.lift_high([](int32_t v, int32_t around) { return v + (around >> 1); });
}
void filter(const halves<float>& a) {
    if (a.lows + a.highs == 1)
        return;
    for (ptrdiff_t k = 0; k < static_cast<ptrdiff_t>(a.lows) * a.wide; ++k)
        a.low[k] *= 1.230174105f;
    for (ptrdiff_t k = 0; k < static_cast<ptrdiff_t>(a.highs) * a.wide; ++k)
        a.high[k] *= 1.625732422f;
    a.lift_low([](float v, float around) { return v - 0.443506852f * around; });
    a.lift_high([](float v, float around) { return v - 0.882911075f * around; });
    a.lift_low([](float v, float around) { return v + 0.052980118f * around; });
    a.lift_high([](float v, float around) { return v + 1.586134342f * around; });
}

template<class T> void synthesize(T* samples, size_t stride, const jpx_rect& area) {
    constexpr int group = 16; // columns: a line of the cache
    const int width = area.width(), height = area.height();
    std::vector<T> line(std::max(static_cast<size_t>(width), static_cast<size_t>(height) * group));
    const auto split = [](T* data, int32_t first, int count, int wide) {
        const int odd = first & 1, lows = (count + 1 - odd) / 2;
        return halves<T>{data, data + static_cast<ptrdiff_t>(lows) * wide, lows, count - lows, odd, wide};
    };
    for (int y = 0; y < height; ++y) {
        T* row = samples + static_cast<size_t>(y) * stride;
        const halves<T> parts = split(row, area.x0, width, 1);
        filter(parts);
        const T *first = parts.odd ? parts.high : parts.low, *second = parts.odd ? parts.low : parts.high;
        T* to = line.data();
        const int pairs = width / 2;
        for (int i = 0; i < pairs; ++i) {
            to[2 * i] = first[i];
            to[2 * i + 1] = second[i];
        }
        if (width & 1)
            to[width - 1] = first[pairs];
        std::copy_n(to, width, row);
    }
    for (int x = 0; x < width; x += group) {
        const int wide = std::min(group, width - x);
        for (int y = 0; y < height; ++y)
            std::copy_n(samples + static_cast<size_t>(y) * stride + x, wide,
                        line.data() + static_cast<ptrdiff_t>(y) * wide);
        const halves<T> parts = split(line.data(), area.y0, height, wide);
        filter(parts);
        for (int y = 0; y < height; ++y) {
            const T* from = (y & 1) == parts.odd ? parts.low : parts.high;
            std::copy_n(from + static_cast<ptrdiff_t>(y / 2) * wide, wide,
                        samples + static_cast<size_t>(y) * stride + x);
        }
    }
}

} // namespace

int64_t jpx_decode_block(const jpx_block& block, jpx_band_kind band, uint8_t style, std::vector<int32_t>& values) {
    values.assign(static_cast<size_t>(block.area.width()) * static_cast<size_t>(block.area.height()), 0);
    return block_decoder(block, band, style, values).decode(block, style);
}
void jpx_synthesize(int32_t* samples, size_t stride, const jpx_rect& area) { synthesize(samples, stride, area); }
void jpx_synthesize(float* samples, size_t stride, const jpx_rect& area) { synthesize(samples, stride, area); }

} // namespace rip
