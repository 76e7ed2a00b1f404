/*
 * Checks that clusters survive the way from a run's strings and back, and that the short way
 * through CPlainGlyphs ends at the same glyphs. The first test works through a table of strings,
 * with the cluster count, the indices written back and the error expected. The second compares
 * both ways on random runs, then tries runs that have no plain form.
 */
#include "common/support/glyphsclusters.h"

#include "controller/edlerror.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace DIZ {

TEST(GlyphsClusters, readAndWrittenBack) {
    // The text must come back unchanged, but the indices come back in their shortest form, so
    // "(1)4" turns into "4". Rows with an error code check nothing else.
    const struct {
        const char16_t* text;
        const char* indices;
        uint32_t clusters;
        const char* written;
        int32_t error = 0;
    } cases[] = {
        {u"AB", "", 2, ";"},
        {u"fi", "(2:1)17", 1, "(2:1)17"},
        {u"abc", ";;,50", 3, ";;,50.000"},
        {u"\U0001f600", "(2:1)5", 1, "(2:1)5"},
        {u"\U0001f600b", ",80;5", 2, ",80.000;5"},
        {u"a", "(1:2)4;5", 1, "(1:2)4;5"},
        {u"", "(1)4", 1, "4"},
        {u"a", "12,,,0.5", 1, "12,,,0.500"},
        {u"a", "12,nan,1e99", 1, "12"},
        {u"a", "12,,,0.0004", 1, "12"},
        {u"ab", "(0)7;8", 2, ";8"}, // no cluster at all
        {u"ab", "(2:0)7;8", 2, ";8"},
        {u"ab", "3,1.5e1,x;4", 2, "3,15.000;4"},
        {u"ab", "(3)", 0, "", 508},
        {u"", "(1:2)4;5", 0, "", 508},
        {u"ab", "(-1)4", 0, "", 508},
        {u"\xd800", "", 0, "", 19},
    };
    for (const auto& c : cases) {
        int32_t error = 0;
        try {
            auto clusters = IGlyphsClusters::create(c.text, c.indices);
            EXPECT_EQ(clusters->getCount(), c.clusters) << c.indices;
            CEDLWString text;
            CEDLString indices;
            clusters->getStrings(text, indices);
            EXPECT_EQ(indices, c.written) << c.indices;
            EXPECT_EQ(text, c.text) << c.indices;
            EXPECT_TRUE(clusters->equals(clusters->clone(), 0));
        } catch (const IEDLError& thrown) {
            error = thrown.getErrorCode();
        }
        // Standing behind the catch, this notices both an unexpected error and one that fails to
        // come.
        EXPECT_EQ(error, c.error) << c.indices;
    }
    // A promise of many glyphs costs nothing.
    EXPECT_LE(IGlyphsClusters::create(u"a", "(1:2000000000)4;5")->getCluster(0).glyphs.size(), 3u);

    // The advances differ by about 0.01, which lies between the two tolerances.
    auto a = IGlyphsClusters::create(u"a", "1,50"), b = IGlyphsClusters::create(u"a", "1,50.01");
    EXPECT_TRUE(a->equals(b, 0.02f));
    EXPECT_FALSE(a->equals(b, 0.005f));
}

// The strings are the slow way to the same glyphs.
TEST(GlyphsClusters, plainGlyphsAreThoseOfTheStrings) {
    // The fixed seed makes a failure repeatable.
    std::mt19937 random(7);
    const auto any = [&](uint32_t below) { return uint32_t(random() % below); };
    const std::u32string texts[] = {U"a", U"", U" ", U"fi", U"\U0001f600", U"\u4e00"};
    for (int i = 0; i < 2000; ++i) {
        const auto clusters = IGlyphsClusters::create();
        // `texted` is drawn once per run, so some runs have no text at all, while in others single
        // clusters may lack it.
        for (uint32_t count = 1 + any(5), texted = any(2); count > 0; --count) {
            // Sixteenths and ten-thousandths need rounding to three decimals, 2001 / 2000 = 1.0005
            // lies halfway between two steps, and 3e9 exceeds a 32-bit integer.
            const float steps[] = {float(any(4000)) / 16, float(any(1 << 30)) / 10000, float(any(3000)) / 2000, 3e9f};
            // The offset of 0.0004 is too short to be written and mustn't keep the run from being
            // plain.
            clusters->appendCluster(
                {texted ? texts[any(6)] : U"", {{uint16_t(any(65536)), steps[any(4)], 0.0004f, {}}}});
        }
        const auto plain = clusters->getPlainGlyphs();
        ASSERT_TRUE(plain);
        CEDLWString text, sameText;
        CEDLString indices, sameIndices;
        clusters->getStrings(text, indices);
        IGlyphsClusters::create(*plain)->getStrings(sameText, sameIndices);
        EXPECT_EQ(sameIndices, indices);
        EXPECT_EQ(sameText, text);
        // With a tolerance of 0, the rounded advances must be the very floats that reading the
        // digits gives.
        EXPECT_TRUE(IGlyphsClusters::create(*plain)->equals(IGlyphsClusters::create(text, indices), 0)) << indices;
    }
    // Each glyph breaks one condition: no index, no advance, an offset that would be written, and
    // an advance that isn't a number.
    for (const CIndicesGlyph& unusual :
         {CIndicesGlyph{{}, 1, {}, {}}, {1, {}, {}, {}}, {1, 1, 2, {}}, {1, NAN, {}, {}}}) {
        const auto clusters = IGlyphsClusters::create();
        clusters->appendCluster({U"a", {unusual}});
        EXPECT_FALSE(clusters->getPlainGlyphs());
    }
}

} // namespace DIZ
