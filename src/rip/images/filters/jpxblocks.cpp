#include "rip/images/filters/jpx.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace rip {

namespace {

// What a coefficient knows of itself and its neighbours.
enum : uint16_t {
    ne = 1,
    se = 2,
    sw = 4,
    nw = 8,
    n = 0x10,
    e = 0x20,
    s = 0x40,
    w = 0x80,
    neighbours = 0xff,
    n_negative = 0x100,
    e_negative = 0x200,
    s_negative = 0x400,
    w_negative = 0x800,
    significant = 0x1000,
    refined = 0x2000,
    visited = 0x4000
};

constexpr int sign_contexts = 9, refinement_contexts = 14, run_context = 17, uniform_context = 18;

constexpr uint8_t zero_context(int flags, int band) {
    int h = bool(flags & e) + bool(flags & w), v = bool(flags & n) + bool(flags & s);
    const int d = bool(flags & ne) + bool(flags & se) + bool(flags & sw) + bool(flags & nw);
    if (band == 3) {
        const int hv = h + v;
        if (d >= 3)
            return 8;
        if (d == 2)
            return hv ? 7 : 6;
        if (d == 1)
            return hv >= 2 ? 5 : hv ? 4 : 3;
        return hv >= 2 ? 2 : static_cast<uint8_t>(hv);
    }
    if (band == 1)
        std::swap(h, v);
    if (h == 2)
        return 8;
    if (h == 1)
        return v ? 7 : d ? 6 : 5;
    if (v)
        return v == 2 ? 4 : 3;
    return d >= 2 ? 2 : static_cast<uint8_t>(d);
}
constexpr auto zero_contexts = [] {
    std::array<std::array<uint8_t, 256>, 4> table{};
    for (int band = 0; band < 4; ++band)
        for (int flags = 0; flags < 256; ++flags)
            table[static_cast<size_t>(band)][static_cast<size_t>(flags)] = zero_context(flags, band);
    return table;
}();

// Context, and on top whether the decision is turned round. By the neighbours in the four directions and their signs.
constexpr uint8_t sign_context(int flags) {
    const auto one = [flags](int there, int negative) { return flags & there ? (flags & negative ? -1 : 1) : 0; };
    int h = std::clamp(one(e, e_negative) + one(w, w_negative), -1, 1);
    int v = std::clamp(one(n, n_negative) + one(s, s_negative), -1, 1);
    const bool turned = h < 0 || (h == 0 && v < 0);
    if (turned)
        h = -h, v = -v;
    return static_cast<uint8_t>((h == 0 ? v : 3 + v) + sign_contexts + (turned ? 128 : 0));
}
constexpr auto sign_table = [] {
    std::array<uint8_t, 256> table{};
    for (int i = 0; i < 256; ++i)
        table[static_cast<size_t>(i)] = sign_context(i << 4);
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

class block_decoder {
public:
    block_decoder(const jpx_block& block, int band, uint8_t style, std::vector<int32_t>& values)
        : width(block.area.width()), height(block.area.height()), stride(static_cast<size_t>(width) + 2),
          causal(style & 8), values(values), zeros(zero_contexts[static_cast<size_t>(band)]) {
        values.assign(static_cast<size_t>(width) * static_cast<size_t>(height), 0);
        flags.assign(stride * (static_cast<size_t>(height) + 2), 0);
        reset();
    }

    void decode(const jpx_block& block, uint8_t style) {
        int plane = block.bit_planes, kind = 2; // the first pass is a clean-up
        int done = 0;
        for (const jpx_block::segment& segment : block.segments) {
            raw = (style & 1) && done >= 10 && kind < 2;
            if (raw)
                bits = raw_bits(segment.data);
            else
                coded = mq_decoder(segment.data);
            for (int i = 0; i < segment.passes && plane >= 1; ++i, ++done) {
                one = 1 << std::min(plane, 30);
                if (kind == 0)
                    significance_pass();
                else if (kind == 1)
                    refinement_pass();
                else
                    clean_up(style & 32);
                if (style & 2)
                    reset();
                if (++kind == 3) {
                    kind = 0;
                    --plane;
                }
            }
        }
    }

private:
    void reset() {
        contexts.fill(0);
        contexts[0] = 4 << 1;
        contexts[run_context] = 3 << 1;
        contexts[uniform_context] = 46 << 1;
    }

    // Calls action(flags, value) for each coefficient, in stripes of four rows.
    template<class F> [[gnu::always_inline]] void for_each(F&& action) {
        for (int32_t top = 0; top < height; top += 4)
            for (int32_t x = 0; x < width; ++x)
                for (int32_t y = top; y < std::min(top + 4, height); ++y)
                    action(flags.data() + (static_cast<size_t>(y) + 1) * stride + static_cast<size_t>(x) + 1,
                           values[static_cast<size_t>(y) * static_cast<size_t>(width) + static_cast<size_t>(x)], y);
    }
    // Stripes may not look into the next one.
    int seen(const uint16_t* f, int32_t y) const {
        return causal && (y & 3) == 3 ? *f & ~(s | se | sw | s_negative) : *f;
    }

    [[gnu::always_inline]] void becomes_significant(mq_decoder& in, uint16_t* f, int32_t& value, int32_t y) {
        int negative;
        if (raw) {
            negative = bits.read();
        } else {
            const uint8_t context = sign_table[static_cast<size_t>(seen(f, y) >> 4 & 255)];
            negative = in.decode(contexts[context & 127]) ^ context >> 7;
        }
        const int32_t magnitude = one | one >> 1;
        value = negative ? -magnitude : magnitude;
        f[0] |= significant;
        f[-1] |= static_cast<uint16_t>(e | (negative ? e_negative : 0));
        f[1] |= static_cast<uint16_t>(w | (negative ? w_negative : 0));
        uint16_t *above = f - stride, *below = f + stride;
        above[0] |= static_cast<uint16_t>(s | (negative ? s_negative : 0));
        below[0] |= static_cast<uint16_t>(n | (negative ? n_negative : 0));
        above[-1] |= se;
        above[1] |= sw;
        below[-1] |= ne;
        below[1] |= nw;
    }

    // A decoder of their own stays in registers: contexts are bytes, which may lie anywhere.
    void significance_pass() {
        mq_decoder in = coded;
        for_each([this, &in](uint16_t* f, int32_t& value, int32_t y) {
            const int around = seen(f, y);
            if ((around & significant) || !(around & neighbours))
                return;
            if (raw ? bits.read() : in.decode(contexts[zeros[static_cast<size_t>(around & neighbours)]]))
                becomes_significant(in, f, value, y);
            *f |= visited;
        });
        coded = in;
    }
    void refinement_pass() {
        const int32_t half = one >> 1;
        mq_decoder in = coded;
        for_each([this, half, &in](uint16_t* f, int32_t& value, int32_t y) {
            if ((*f & (significant | visited)) != significant)
                return;
            const int context = *f & refined ? 2 : seen(f, y) & neighbours ? 1 : 0;
            const int bit = raw ? bits.read() : in.decode(contexts[static_cast<size_t>(refinement_contexts + context)]);
            value += (bit != 0) == (value > 0) ? half : -half;
            *f |= refined;
        });
        coded = in;
    }
    void clean_up(bool has_symbol) {
        mq_decoder in = coded;
        for (int32_t top = 0; top < height; top += 4)
            for (int32_t x = 0; x < width; ++x) {
                uint16_t* f = flags.data() + (static_cast<size_t>(top) + 1) * stride + static_cast<size_t>(x) + 1;
                int32_t* value = values.data() + static_cast<size_t>(top) * static_cast<size_t>(width) + x;
                int32_t y = top;
                bool known = false; // the next one is significant
                if (top + 4 <= height && !f[0] && !f[stride] && !f[2 * stride] && !(seen(f + 3 * stride, top + 3))) {
                    if (!in.decode(contexts[run_context]))
                        continue;
                    int skip = in.decode(contexts[uniform_context]) << 1;
                    skip |= in.decode(contexts[uniform_context]);
                    y += skip;
                    f += static_cast<size_t>(skip) * stride;
                    value += skip * width;
                    known = true;
                }
                for (; y < std::min(top + 4, height); ++y, f += stride, value += width) {
                    if (known || (!(*f & (significant | visited)) &&
                                  in.decode(contexts[zeros[static_cast<size_t>(seen(f, y) & neighbours)]])))
                        becomes_significant(in, f, *value, y);
                    known = false;
                    *f &= static_cast<uint16_t>(~visited);
                }
            }
        if (has_symbol)
            for (int i = 0; i < 4; ++i)
                in.decode(contexts[uniform_context]);
        coded = in;
    }

    const int32_t width, height;
    const size_t stride;
    const bool causal;
    std::vector<int32_t>& values;
    const std::array<uint8_t, 256>& zeros;
    std::vector<uint16_t> flags;
    std::array<mq_context, 19> contexts;
    mq_decoder coded;
    raw_bits bits;
    bool raw = false;
    int32_t one = 0;
};

// ----- synthesis

// `wide` columns side by side; each n long. odd: the first sample is one of the high half.
template<class T, class F> void lift(T* a, int n, int first, int wide, F&& step) {
    for (int i = first; i < n; i += 2) {
        const T* left = a + static_cast<ptrdiff_t>(i > 0 ? i - 1 : i + 1) * wide;
        const T* right = a + static_cast<ptrdiff_t>(i + 1 < n ? i + 1 : i - 1) * wide;
        T* at = a + static_cast<ptrdiff_t>(i) * wide;
        for (int k = 0; k < wide; ++k)
            at[k] = step(at[k], left[k] + right[k]);
    }
}
void filter(int32_t* a, int n, int odd, int wide) {
    if (n == 1) {
        for (int k = 0; odd && k < wide; ++k)
            a[k] /= 2;
        return;
    }
    lift(a, n, odd, wide, [](int32_t v, int32_t around) { return v - ((around + 2) >> 2); });
    lift(a, n, 1 - odd, wide, [](int32_t v, int32_t around) { return v + (around >> 1); });
}
void filter(float* a, int n, int odd, int wide) {
    if (n == 1)
        return;
    for (int i = 0; i < n; ++i)
        for (int k = 0; k < wide; ++k)
            a[i * wide + k] *= (i & 1) == odd ? 1.230174105f : 1.625732422f;
    lift(a, n, odd, wide, [](float v, float around) { return v - 0.443506852f * around; });
    lift(a, n, 1 - odd, wide, [](float v, float around) { return v - 0.882911075f * around; });
    lift(a, n, odd, wide, [](float v, float around) { return v + 0.052980118f * around; });
    lift(a, n, 1 - odd, wide, [](float v, float around) { return v + 1.586134342f * around; });
}

template<class T> void synthesize(T* samples, size_t stride, const jpx_rect& area) {
    constexpr int group = 16;
    const int width = area.width(), height = area.height();
    std::vector<T> line(static_cast<size_t>(std::max(width, height)) * group);
    // Both halves of a row or column are put together.
    const auto places = [](int32_t first, int n, int i) {
        const int low = (n + 1 - (first & 1)) / 2; // samples with even numbers
        return i < low ? 2 * i + (first & 1) : 2 * (i - low) + 1 - (first & 1);
    };
    for (int y = 0; y < height; ++y) {
        T* row = samples + static_cast<size_t>(y) * stride;
        for (int x = 0; x < width; ++x)
            line[static_cast<size_t>(places(area.x0, width, x))] = row[x];
        filter(line.data(), width, area.x0 & 1, 1);
        std::copy_n(line.data(), width, row);
    }
    for (int x = 0; x < width; x += group) {
        const int wide = std::min(group, width - x);
        for (int y = 0; y < height; ++y)
            std::copy_n(samples + static_cast<size_t>(y) * stride + x, wide,
                        line.data() + static_cast<size_t>(places(area.y0, height, y)) * static_cast<size_t>(wide));
        filter(line.data(), height, area.y0 & 1, wide);
        for (int y = 0; y < height; ++y)
            std::copy_n(line.data() + static_cast<size_t>(y) * static_cast<size_t>(wide), wide,
                        samples + static_cast<size_t>(y) * stride + x);
    }
}

} // namespace

void jpx_decode_block(const jpx_block& block, int band, uint8_t style, std::vector<int32_t>& values) {
    block_decoder(block, band, style, values).decode(block, style);
}
void jpx_synthesize(int32_t* samples, size_t stride, const jpx_rect& area) { synthesize(samples, stride, area); }
void jpx_synthesize(float* samples, size_t stride, const jpx_rect& area) { synthesize(samples, stride, area); }

} // namespace rip
