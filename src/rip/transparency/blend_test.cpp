/*
 * Tests the compositing arithmetic on tiny inputs whose results can be worked out by hand or by
 * plain division. Some tests paint marks onto a one-pixel gray group through blend_pixels and then
 * read its state, in one case after taking the backdrop out again. Others compare the 16-bit
 * integer helpers with ordinary division, a run of pixels with the same pixels painted singly, and
 * a mode that mixes components with a hand-made sum.
 */
#include "rip/transparency/blend.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

using namespace rip;

namespace {

struct pixel {
    float colour, alpha;
};

// Expects 0 to 1 and rounds to the nearest level, so 0.5 becomes 32768.
uint16_t word(float v) { return static_cast<uint16_t>(std::lround(v * blend_one)); }

// Marks on one gray pixel of a group that starts on `backdrop`; the group's result without it.
struct group {
    // The order matters: first_colour and first_alpha are initialised from colour and alpha, which
    // must therefore be declared before them.
    uint16_t colour, alpha, own_alpha = 0, first_colour, first_alpha;
    bool knockout;

    group(pixel backdrop, bool knocks)
        : colour(word(backdrop.colour)), alpha(word(backdrop.alpha)), first_colour(colour), first_alpha(alpha),
          knockout(knocks) {}
    // Single variables can serve as planes because channel 0 has no offset; a second channel would
    // be sought blend_run values further on. The shape stays null, which means 1, so a knockout
    // mark replaces earlier marks entirely even when it is translucent.
    void paint(pixel mark, blend_mode mode) {
        const uint16_t c = word(mark.colour), a = word(mark.alpha);
        blend_target target{};
        target.colour = &colour;
        target.alpha = &alpha;
        target.group_alpha = &own_alpha;
        target.knockout = knockout;
        target.first_colour = &first_colour;
        target.first_alpha = &first_alpha;
        blend_source source{};
        const uint16_t* const planes[] = {&c};
        source.colour = planes;
        source.alpha = &a;
        source.mode = mode;
        blend_pixels({1, 1}, target, source, 1);
    }
    // Changes colour in place, so call it once, after the last mark.
    pixel result() {
        blend_remove_backdrop(&colour, &own_alpha, &first_colour, &first_alpha, 1);
        return {static_cast<float>(colour) / blend_one, static_cast<float>(own_alpha) / blend_one};
    }
};

} // namespace

TEST(Blend, opaqueBackdropShowsTheFunction) {
    // The dodges and burns at the ends of the range reach the branches that avoid a division by
    // zero: burning 0.5 with 0 gives 1 - color_dodge(0.5, 1) = 0.
    const struct {
        blend_mode mode;
        float backdrop, source, expected;
    } cases[] = {
        {blend_mode::normal, 0.2F, 0.7F, 0.7F},
        {blend_mode::multiply, 0.5F, 0.6F, 0.3F},
        {blend_mode::screen, 0.5F, 0.6F, 0.8F},
        {blend_mode::difference, 0.2F, 0.7F, 0.5F},
        {blend_mode::darken, 0.2F, 0.7F, 0.2F},
        {blend_mode::lighten, 0.2F, 0.7F, 0.7F},
        {blend_mode::color_dodge, 0.2F, 0.5F, 0.4F},
        {blend_mode::color_dodge, 0, 1, 0},
        {blend_mode::color_dodge, 0.5F, 1, 1},
        {blend_mode::color_burn, 0.8F, 0.5F, 0.6F},
        {blend_mode::color_burn, 1, 0, 1},
        {blend_mode::color_burn, 0.5F, 0, 0},
        {blend_mode::exclusion, 0.5F, 0.6F, 0.5F},
        {blend_mode::hard_light, 0.4F, 0.25F, 0.2F},
        {blend_mode::hard_light, 0.4F, 0.75F, 0.7F},
        {blend_mode::overlay, 0.25F, 0.4F, 0.2F},
        {blend_mode::soft_light, 0.5F, 0.25F, 0.35355F},
        {blend_mode::soft_light, 0.25F, 1, 0.5F},
    };
    for (const auto& c : cases) {
        // With both alphas at 1, the mark's share and the backdrop's weight are 1, which leaves
        // the bare function. For SoftLight, a source of 0.25 gives the exponent 1.5, and 0.5 to
        // that power is 0.35355.
        group g({c.backdrop, 1}, false);
        g.paint({c.source, 1}, c.mode);
        EXPECT_NEAR(static_cast<float>(g.colour) / blend_one, c.expected, 3e-5F) << static_cast<int>(c.mode);
    }
}

// A group that is painted whole gives what its marks give one by one, whatever lies below.
TEST(Blend, groupsReturnTheirMarksWithoutTheBackdrop) {
    for (const pixel backdrop : {pixel{0.3F, 0}, pixel{0.3F, 0.5F}, pixel{0.3F, 1}}) {
        group g(backdrop, false);
        g.paint({0.8F, 0.5F}, blend_mode::normal);
        g.paint({0.1F, 0.25F}, blend_mode::normal);
        // Over the opaque backdrop the colour goes from 0.3 to 0.55 to 0.4375, and removal gives
        // 0.4375 + 0.1375 * 0.375 / 0.625 = 0.52. That step also magnifies rounding errors, hence
        // the wider tolerance for the colour.
        const pixel result = g.result();
        EXPECT_NEAR(result.alpha, 0.625F, 3e-5F);
        EXPECT_NEAR(result.colour, (0.8F * 0.5F * 0.75F + 0.1F * 0.25F) / 0.625F, 1e-4F) << backdrop.alpha;
    }
}

TEST(Blend, knockoutMarksSeeOnlyTheFirstBackdrop) {
    group g({0.5F, 1}, true);
    g.paint({0, 1}, blend_mode::normal);
    // The black mark vanishes: half of the result is the first backdrop, 0.5, and half is 0.5 *
    // 0.6 = 0.3, which makes 0.4.
    g.paint({0.6F, 0.5F}, blend_mode::multiply);
    EXPECT_NEAR(static_cast<float>(g.colour) / blend_one, 0.5F * 0.5F + 0.5F * 0.3F, 3e-5F);
    EXPECT_NEAR(static_cast<float>(g.own_alpha) / blend_one, 0.5F, 3e-5F);
}

TEST(Blend, shortArithmeticRoundsAsDivisionDoes) {
    for (uint32_t a = 0; a <= blend_one; ++a) {
        ASSERT_EQ(blend_to_byte(static_cast<uint16_t>(a)), (a + 128) / 257) << a;
        // Even the largest product plus 32767 fits into 32 bits. The divisor is odd, so no
        // quotient lies exactly halfway.
        for (const uint32_t b : {0U, 1U, 257U, 32767U, 32768U, 65534U, 65535U, a, a * 40503 % 65536})
            ASSERT_EQ(blend_times(static_cast<uint16_t>(a), static_cast<uint16_t>(b)), (a * b + 32767) / 65535)
                << a << " * " << b;
    }
    std::mt19937 random(1);
    for (int i = 0; i < 1000000; ++i) {
        const uint32_t numbers = random(), a = numbers & 65535, b = numbers >> 16, w = random() & 65535;
        ASSERT_EQ(blend_mix(static_cast<uint16_t>(a), static_cast<uint16_t>(b), static_cast<uint16_t>(w)),
                  (a * uint64_t{blend_one - w} + b * uint64_t{w} + 32767) / 65535)
            << a << " " << b << " " << w;
    }
}

// Otherwise bands would show where they meet.
TEST(Blend, neighboursDontChangeAPixel) {
    std::mt19937 random(1);
    // About a third of the levels are full, so that opaque and translucent pixels mix within a
    // run.
    const auto level = [&random] { return static_cast<uint16_t>(random() % 3 ? random() : blend_one); };
    for (int round = 0; round < 1000; ++round) {
        // This must exceed blend_few: the run then goes through cover_pixels and the single pixels
        // through cover_few_pixels, and the two must round alike.
        constexpr int count = 8;
        uint16_t planes[2][blend_run], mark[count], opacity[count], apart[count], alphas[count];
        for (int i = 0; i < count; ++i) {
            planes[0][i] = apart[i] = level();
            planes[1][i] = alphas[i] = level();
            mark[i] = level();
            opacity[i] = level();
        }
        const auto paint = [&](uint16_t* colour, uint16_t* alpha, int first, int n) {
            blend_target target{};
            target.colour = colour;
            target.alpha = alpha;
            const uint16_t* const colours[] = {mark + first};
            blend_pixels({1, 1}, target, {colours, opacity + first, nullptr, blend_mode::normal}, n);
        };
        paint(planes[0], planes[1], 0, count);
        for (int i = 0; i < count; ++i) {
            paint(&apart[i], &alphas[i], i, 1);
            ASSERT_EQ(planes[0][i], apart[i]) << round;
            ASSERT_EQ(planes[1][i], alphas[i]) << round;
        }
    }
}

TEST(Blend, luminosityKeepsTheBackdropsHue) {
    const uint16_t gray = word(0.5F), full = blend_one;
    const struct {
        const uint16_t* colour[3]; // An overprinting mark leaves some out.
        float luminosity;
    } cases[] = {
        {{&gray, &gray, &gray}, 0.5F},
        {{nullptr, &gray, nullptr}, 0.3F * 0.8F + 0.59F * 0.5F + 0.11F * 0.4F},
    };
    // Luminosity shifts the channels equally. The backdrop has 0.52, so the gray mark shifts them
    // by -0.02; the overprinting one has 0.579, as its missing channels take the backdrop's
    // colour, and shifts them by 0.059. Nothing leaves the range from 0 to 1, so no scaling
    // interferes.
    for (const auto& c : cases) {
        uint16_t planes[3][blend_run] = {{word(0.8F)}, {word(0.4F)}, {word(0.4F)}}, alpha = blend_one;
        blend_target target{};
        blend_source source{};
        target.colour = planes[0];
        source.colour = c.colour;
        target.alpha = &alpha;
        source.alpha = &full;
        source.mode = blend_mode::luminosity;
        blend_pixels({3, 3}, target, source, 1);
        const float brighter = c.luminosity - (0.3F * 0.8F + 0.7F * 0.4F);
        EXPECT_NEAR(static_cast<float>(*planes[0]) / blend_one, 0.8F + brighter, 5e-5F);
        EXPECT_NEAR(static_cast<float>(*planes[1]) / blend_one, 0.4F + brighter, 5e-5F);
    }
}
