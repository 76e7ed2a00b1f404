#include "rip/transparency/blend.h"

#include "platform/vectorclones.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <functional>
#include <numeric>

namespace rip {
namespace {

constexpr float one = 65535, unit = 1 / one;
using row = float[blend_run];

// Whole numbers are limited without branches, so that the compiler does several at once.
uint16_t rounded(float v) { return static_cast<uint16_t>(std::clamp(static_cast<int32_t>(v + 0.5F), 0, 65535)); }

// ----- blend functions: backdrop and source from 0 to 1

float hard_light(float b, float s) { return s <= 0.5F ? 2 * b * s : b + (2 * s - 1) - b * (2 * s - 1); }

// ColorBurn is the same function of the complements.
float color_dodge(float b, float s) {
    if (b <= 0)
        return 0;
    return b >= 1 - s ? 1 : b / (1 - s);
}

// The polynomials below stand for the logarithm of a mantissa and for the power of a fraction. Their errors are less
// than a step of 16 bits, and the compiler can compute many at once.
float fast_log2(float v) { // of a positive number
    const auto bits = std::bit_cast<int32_t>(v);
    const float t = std::bit_cast<float>((bits & 0x7FFFFF) | 0x3F800000) - 1;
    const float mantissa =
        t * (1.4426815F +
             t * (-0.72035877F + t * (0.46865888F + t * (-0.30163801F + t * (0.1444711F - t * 0.033822046F)))));
    return static_cast<float>((bits >> 23) - 127) + mantissa;
}
float fast_exp2(float v) { // of 0 or a negative number
    const auto whole = static_cast<int32_t>(v);
    const float t = static_cast<float>(whole) - v;
    const float fraction = 1 + t * (-0.69313887F + t * (0.2399597F + t * (-0.054143203F + t * 0.0073297875F)));
    return std::bit_cast<float>(std::max(whole + 127, 0) << 23) * fraction;
}

template<class Function> inline void each(const float* b, const float* s, float* __restrict out, int n, Function&& f) {
    for (int i = 0; i < n; ++i)
        out[i] = f(b[i] * unit, s[i] * unit) * one;
}

// SoftLight raises the backdrop to a power, which goes from 2 for a black source to 1/2 for a white one.
VEXA_VECTOR_CLONES [[gnu::flatten]] void soft_light(const float* __restrict b, const float* __restrict s,
                                                    float* __restrict out, int n) {
    for (int i = 0; i < n; ++i) {
        const float dark = 0.5F - s[i] * unit;
        const float exponent = 1 + 1.5F * dark + 0.5F * std::fabs(dark);
        out[i] = fast_exp2(fast_log2(b[i] * unit) * exponent) * one;
    }
}

VEXA_VECTOR_CLONES void separable(blend_mode mode, const float* b, const float* s, float* __restrict out, int n) {
    switch (mode) {
    case blend_mode::multiply:
        return each(b, s, out, n, [](float x, float y) { return x * y; });
    case blend_mode::screen:
        return each(b, s, out, n, [](float x, float y) { return x + y - x * y; });
    case blend_mode::difference:
        return each(b, s, out, n, [](float x, float y) { return std::fabs(x - y); });
    case blend_mode::darken:
        return each(b, s, out, n, [](float x, float y) { return std::min(x, y); });
    case blend_mode::lighten:
        return each(b, s, out, n, [](float x, float y) { return std::max(x, y); });
    case blend_mode::color_dodge:
        return each(b, s, out, n, [](float x, float y) { return color_dodge(x, y); });
    case blend_mode::color_burn:
        return each(b, s, out, n, [](float x, float y) { return 1 - color_dodge(1 - x, 1 - y); });
    case blend_mode::exclusion:
        return each(b, s, out, n, [](float x, float y) { return x + y - 2 * x * y; });
    case blend_mode::hard_light:
        return each(b, s, out, n, hard_light);
    case blend_mode::overlay:
        return each(b, s, out, n, [](float x, float y) { return hard_light(y, x); });
    case blend_mode::soft_light:
        return soft_light(b, s, out, n);
    default:
        std::copy_n(s, n, out);
    }
}

// ----- modes that mix the components

struct triple {
    float r, g, b;
};
float lum(triple c) { return 0.3F * c.r + 0.59F * c.g + 0.11F * c.b; }
float sat(triple c) { return std::max({c.r, c.g, c.b}) - std::min({c.r, c.g, c.b}); }

triple with_lum(triple c, float l) {
    const float d = l - lum(c);
    c = {c.r + d, c.g + d, c.b + d};
    const float low = std::min({c.r, c.g, c.b}), high = std::max({c.r, c.g, c.b});
    const auto scale = [&c, l](float by) { c = {l + (c.r - l) * by, l + (c.g - l) * by, l + (c.b - l) * by}; };
    if (low < 0)
        scale(l / (l - low));
    if (high > 1)
        scale((1 - l) / (high - l));
    return c;
}

triple with_sat(triple c, float s) {
    const float low = std::min({c.r, c.g, c.b}), range = sat(c);
    constexpr float noise = 1.5F / 255; // that a conversion leaves in a gray; it has no hue
    if (range <= noise)
        return {0, 0, 0};
    return {(c.r - low) * s / range, (c.g - low) * s / range, (c.b - low) * s / range};
}

triple mixed(blend_mode mode, triple b, triple s) {
    switch (mode) {
    case blend_mode::hue:
        return with_lum(with_sat(s, sat(b)), lum(b));
    case blend_mode::saturation:
        return with_lum(with_sat(b, sat(s)), lum(b));
    case blend_mode::color:
        return with_lum(s, lum(b));
    default:
        return with_lum(b, lum(s));
    }
}

constexpr bool mixes(blend_mode mode) { return mode >= blend_mode::luminosity && mode <= blend_mode::color; }
constexpr bool keeps_white(blend_mode mode) { // ... and may therefore be used for spots, where white is no ink
    return !mixes(mode) && mode != blend_mode::difference && mode != blend_mode::exclusion;
}

void load(const uint16_t* from, float* to, int n) {
    for (int i = 0; i < n; ++i)
        to[i] = from[i];
}

inline void mix_plane(uint16_t* __restrict colour, const uint16_t* __restrict mark, const uint16_t* __restrict share,
                      int n) {
    for (int i = 0; i < n; ++i)
        colour[i] = blend_mix(colour[i], mark[i], share[i]);
}

// Thin lines cover a pixel or two of each row, and preparing vectors would take longer than these do.
void cover_few_pixels(const blend_layout& layout, const blend_target& t, const blend_source& s, int n) {
    const auto whole = [](float v) { return static_cast<uint16_t>(static_cast<int32_t>(v + 0.5F)); }; // in range
    const auto both = [](float a, float before) { return before + a - before * a; };
    for (int i = 0; i < n; ++i) {
        const float a = s.alpha[i] * unit;
        uint16_t share = s.alpha[i]; // the mark's part of the colour
        if (share && t.alpha[i] != blend_one) {
            const float result = both(a, t.alpha[i] * unit);
            share = whole(a / result * one);
            t.alpha[i] = whole(result * one);
        }
        if (t.group_alpha)
            t.group_alpha[i] = whole(both(a, t.group_alpha[i] * unit) * one);
        for (int c = 0; c < layout.count; ++c)
            t.plane(c)[i] = blend_mix(t.plane(c)[i], s.colour[c][i], share);
    }
}

// Marks that just cover what is there: most of them.
VEXA_VECTOR_CLONES void cover_pixels(const blend_layout& layout, const blend_target& t, const blend_source& s, int n) {
    const auto is_opaque = [](const uint16_t* all_of, int count) {
        return std::accumulate(all_of, all_of + count, blend_one, std::bit_and<uint16_t>()) == blend_one;
    };
    if (is_opaque(s.alpha, n)) {
        for (int c = 0; c < layout.count; ++c)
            std::copy_n(s.colour[c], n, t.plane(c));
        for (uint16_t* plane : {t.alpha, t.group_alpha})
            if (plane)
                std::fill_n(plane, n, blend_one);
        return;
    }
    // Marks of one colour often lie on each other.
    const auto shows = [&t, &s, n](int c) {
        return std::memcmp(t.plane(c), s.colour[c], static_cast<size_t>(n) * sizeof(uint16_t)) == 0;
    };
    int differing = 0;
    while (differing < layout.count && shows(differing))
        ++differing;
    const bool keeps_colour = differing == layout.count;
    const auto whole = [](float v) { return static_cast<uint16_t>(static_cast<int32_t>(v + 0.5F)); }; // in range
    const uint16_t* __restrict alpha = s.alpha;
    uint16_t* __restrict all = t.alpha;
    // This is the mark's share of the colour. Where the pixel is opaque, as the page itself always is, that's its
    // alpha.
    uint16_t shares[blend_run];
    const uint16_t* share = alpha;
    const auto add_alpha = [alpha, n, whole](uint16_t* __restrict present) {
        for (int i = 0; i < n; ++i) {
            const float a = alpha[i] * unit, before = present[i] * unit;
            present[i] = whole((before + a - before * a) * one);
        }
    };
    uint16_t keeps_alpha = blend_one;
    for (int i = 0; i < n; ++i)
        keeps_alpha &= static_cast<uint16_t>(all[i] | (alpha[i] == 0 ? blend_one : 0));
    if (keeps_alpha == blend_one) {
        // Each pixel is opaque and stays so, or the mark leaves it alone.
    } else if (keeps_colour) {
        add_alpha(all);
    } else {
        for (int i = 0; i < n; ++i) {
            const float a = alpha[i] * unit, before = all[i] * unit, result = before + a - before * a;
            shares[i] = whole(a / std::max(result, 1e-9F) * one);
            all[i] = whole(result * one);
        }
        share = shares;
    }
    if (t.group_alpha)
        add_alpha(t.group_alpha);
    for (int c = differing; c < layout.count; ++c)
        mix_plane(t.plane(c), s.colour[c], share, n);
}

} // namespace

VEXA_VECTOR_CLONES [[gnu::flatten]] void blend_pixels(const blend_layout& layout, const blend_target& t,
                                                      const blend_source& s, int n) {
    if (s.mode == blend_mode::normal && !t.knockout && !t.shape &&
        std::all_of(s.colour, s.colour + layout.count, [](const uint16_t* c) { return c; }))
        return n <= blend_few ? cover_few_pixels(layout, t, s, n) : cover_pixels(layout, t, s, n);
    // The result is (kept * what is there + first * what the group started from + fresh * the mark): parts of 1.
    // Without a knockout it is (1 - fresh) * what is there + fresh * the mark.
    row kept, first, fresh, below; // below: alpha of the backdrop that the mark is blended with
    if (!t.knockout) {
        const auto add_alpha = [&s, n](uint16_t* __restrict alpha) {
            for (int i = 0; i < n; ++i) {
                const float a = s.alpha[i] * unit, before = alpha[i] * unit;
                alpha[i] = rounded((before + a - before * a) * one);
            }
        };
        for (int i = 0; i < n; ++i) {
            const float a = s.alpha[i] * unit, before = t.alpha[i] * unit;
            below[i] = before;
            fresh[i] = a / std::max(before + a - before * a, 1e-9F);
        }
        add_alpha(t.alpha);
        if (t.group_alpha)
            add_alpha(t.group_alpha);
    }
    for (int i = 0; t.knockout && i < n; ++i) {
        const float a = s.alpha[i] * unit, before = t.alpha[i] * unit;
        const float f = s.shape ? s.shape[i] * unit : 1, start = t.first_alpha ? t.first_alpha[i] * unit : 0;
        const float group = (1 - f) * (t.group_alpha ? t.group_alpha : t.alpha)[i] * unit + a;
        const float result = start + group - start * group, part = result > 0 ? 1 / result : 0;
        below[i] = start;
        kept[i] = (1 - f) * before * part;
        first[i] = std::max(f - a, 0.0F) * start * part;
        fresh[i] = a * part;
        if (t.group_alpha)
            t.group_alpha[i] = rounded(group * one);
        t.alpha[i] = rounded(result * one);
    }
    if (t.shape)
        for (int i = 0; i < n; ++i) {
            const uint32_t f = s.shape ? s.shape[i] : blend_one;
            t.shape[i] = static_cast<uint16_t>(t.shape[i] + f - blend_times(t.shape[i], f));
        }

    const auto backdrop_of = [&](int c) -> const uint16_t* {
        if (!t.knockout)
            return t.plane(c);
        return t.first_alpha ? t.first_plane(c) : nullptr;
    };
    const int process = layout.process;
    row blended[4];
    // An overprinting mark is blended as if it had the backdrop's colour where it brings none of its own. Only Multiply
    // leaves such inks alone: they would get darker with each shadow.
    const bool mixing =
        mixes(s.mode) && process >= 3 && std::any_of(s.colour, s.colour + process, [](const uint16_t* c) { return c; });
    if (mixing)
        for (int i = 0; i < n; ++i) {
            const auto old = [&](int c) {
                const uint16_t* const p = backdrop_of(c);
                return p ? p[i] * unit : 1;
            };
            const auto own = [&](int c) { return s.colour[c] ? s.colour[c][i] * unit : 1 + below[i] * (old(c) - 1); };
            const triple result = mixed(s.mode, {old(0), old(1), old(2)}, {own(0), own(1), own(2)});
            blended[0][i] = result.r * one;
            blended[1][i] = result.g * one;
            blended[2][i] = result.b * one;
            if (process == 4)
                blended[3][i] = (s.mode == blend_mode::luminosity ? own(3) : old(3)) * one;
        }

    for (int c = 0; c < layout.count; ++c) {
        uint16_t* const colour = t.plane(c);
        const uint16_t* const behind = backdrop_of(c);
        const bool spot = c >= process;
        row mark, back, result;
        load(colour, result, n);
        if (s.colour[c])
            load(s.colour[c], mark, n);
        else
            std::fill_n(mark, n, one); // no ink of its own: what lies behind shows
        const bool blends =
            !s.colour[c] ||
            (mixes(s.mode) ? mixing && !spot : s.mode != blend_mode::normal && (!spot || keeps_white(s.mode)));
        if (blends && behind) {
            if (t.knockout)
                load(behind, back, n);
            else
                std::copy_n(result, n, back);
            const bool stays = !s.colour[c] && (s.mode == blend_mode::normal || s.mode == blend_mode::multiply ||
                                                (spot && !keeps_white(s.mode)));
            if (!s.colour[c] && !stays)
                for (int i = 0; i < n; ++i)
                    mark[i] += below[i] * (back[i] - mark[i]);
            row own;
            const float* function = own;
            if (stays)
                function = back;
            else if (mixing && !spot)
                function = blended[c];
            else
                separable(s.mode, back, mark, own, n);
            for (int i = 0; i < n; ++i)
                mark[i] += below[i] * (function[i] - mark[i]);
        }
        if (!t.knockout) {
            for (int i = 0; i < n; ++i)
                colour[i] = rounded(result[i] + fresh[i] * (mark[i] - result[i]));
            continue;
        }
        for (int i = 0; i < n; ++i)
            result[i] = kept[i] * result[i] + fresh[i] * mark[i];
        if (t.first_alpha)
            for (int i = 0; i < n; ++i)
                result[i] += first[i] * t.first_plane(c)[i];
        for (int i = 0; i < n; ++i)
            colour[i] = rounded(result[i]);
    }
}

VEXA_VECTOR_CLONES [[gnu::flatten]] void blend_remove_backdrop(uint16_t* __restrict colour,
                                                               const uint16_t* __restrict group_alpha,
                                                               const uint16_t* __restrict first_colour,
                                                               const uint16_t* __restrict first_alpha, int n) {
    // Without branches, the compiler does several pixels at once.
    row group;
    uint16_t results[blend_run];
    for (int i = 0; i < n; ++i)
        group[i] = std::max(group_alpha[i] * unit, 1e-6F);
    for (int i = 0; i < n; ++i) {
        const float c = colour[i], g = group[i];
        results[i] = rounded(c + (c - first_colour[i]) * (first_alpha[i] * unit) * (1 - g) / g);
    }
    for (int i = 0; i < n; ++i)
        colour[i] = group_alpha[i] == 0 || group_alpha[i] == blend_one ? colour[i] : results[i];
}

void blend_add_backdrop(uint16_t* colour, const uint16_t* group_alpha, const uint16_t* first_colour,
                        const uint16_t* first_alpha, int n) {
    for (int i = 0; i < n; ++i) {
        const float g = group_alpha[i] * unit, behind = (1 - g) * (first_alpha[i] * unit), all = g + behind;
        colour[i] = all > 0 ? rounded((colour[i] * g + first_colour[i] * behind) / all) : uint16_t{0};
    }
}

void blend_luminosity(const blend_layout& layout, const uint16_t* const* colour, uint16_t* light, int n) {
    if (layout.process < 3) {
        std::copy_n(colour[0], n, light);
        return;
    }
    for (int i = 0; i < n; ++i) {
        float l = 0.3F * colour[0][i] + 0.59F * colour[1][i] + 0.11F * colour[2][i];
        if (layout.process == 4)
            l *= colour[3][i] * unit;
        light[i] = rounded(l);
    }
}

} // namespace rip
