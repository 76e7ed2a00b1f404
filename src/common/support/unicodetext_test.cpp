#include "common/support/unicodetext.h"

#include <gtest/gtest.h>
#include <vector>

using namespace DIZ;

namespace {

std::vector<int32_t> toVector(const CEDLVector<int32_t>& values) { return {values.begin(), values.end()}; }

} // namespace

TEST(UnicodeText, scripts) {
    CEDLVector<int32_t> scripts;
    // Simplified and traditional "country" and "horse"; beyond the first plane, too.
    ASSERT_TRUE(determineScriptsForCodepoints(U"A 国國马馬あカ한\x20000\x2F800é\x0301Я(", scripts));
    EXPECT_EQ(toVector(scripts), (std::vector<int32_t>{39, 0, 79, 27, 79, 27, 30, 34, 26, 27, 27, 39, 55, 16, 0}));
    EXPECT_TRUE(determineScriptsForCodepoints(U"", scripts));
    EXPECT_TRUE(scripts.empty());
    EXPECT_FALSE(determineScriptsForCodepoints(CEDLU32String(1, char32_t(0xd800)), scripts));
}

TEST(UnicodeText, lineBreaks) {
    const struct {
        const char32_t* text;
        std::vector<int32_t> positions;
    } cases[] = {
        {U"Hello world", {6}}, {U"a-b", {2}},       {U"a - b", {2, 4}}, {U" a", {1}},          {U"", {}},
        {U"ab\rc", {2, 3}},    {U"abc\nd", {3, 4}}, {U"(a) b", {4}},    {U"日本。語", {1, 3}}, {U"ไทย", {0, 1, 2}},
        {U"3.14 km", {5}},     {U"a\u00A0b", {}},
    };
    for (const auto& c : cases) {
        CEDLVector<int32_t> positions;
        EXPECT_TRUE(findLineBreakOpportunities(c.text, positions));
        EXPECT_EQ(toVector(positions), c.positions) << testing::PrintToString(c.text);
    }
}
