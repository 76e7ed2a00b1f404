#include "common/support/numberformat.h"

#include "common/support/base64.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numeric>
#include <vector>

using namespace DIZ;

TEST(NumberFormat, fixedPoint) {
    const struct {
        double value;
        int precision;
        const char* text;
    } cases[] = {
        {12.5, 3, "12.500"},
        {0.25, 1, "0.2"},
        {0.75, 1, "0.8"},
        {2.5, 0, "2"},
        {3.5, 0, "4"},
        {-0.0, 3, "0.000"},
        {-0.0001, 3, "-0.000"},
        {0.999, 2, "1.00"},
        {3e9, 3, "3.000000e+09"},
        {-3e9, 3, "-3.000000e+09"},
        {NAN, 2, "nan"},
        {1.5, 12, "1.500000000"},
        {7.4, -1, "7"},
        {0.05, 2, "0.05"},
        {-2147483647, 9, "-2147483647.000000000"},
        {INFINITY, 1, "inf"},
    };
    for (const auto& c : cases) {
        char text[24];
        dizFormatDouble(c.value, text, c.precision);
        EXPECT_STREQ(text, c.text);
    }
    char whole[11];
    dizFormatUnsigned(UINT32_MAX, whole);
    EXPECT_STREQ(whole, "4294967295");
    CEDLString text;
    EXPECT_STREQ(dizDoubleToString(0.1 + 0.2, 6, text), "0.3");
    EXPECT_STREQ(dizDoubleToString(1234567, 3, text), "1.23e+06");
    EXPECT_STREQ(dizDoubleToFixedString(1e20, 1, text), "100000000000000000000.0");
}

TEST(Base64, lines) {
    std::vector<uint8_t> data(58);
    std::iota(data.begin(), data.end(), uint8_t(200));
    char text[100];
    bool tooSmall;
    EXPECT_EQ(dizBase64EncodeLines(data.data(), 57, nullptr, 0, 76, tooSmall), 76u);
    const uint32_t size = dizBase64EncodeLines(data.data(), 58, text, 82, 76, tooSmall);
    EXPECT_EQ(size, 82u);
    EXPECT_EQ(std::string(text + 76, 6), "\r\nAQ==");
    EXPECT_EQ(dizBase64EncodeLines(data.data(), 58, text, 81, 76, tooSmall), 0u);
    EXPECT_TRUE(tooSmall);

    uint8_t back[100];
    EXPECT_EQ(dizBase64Decode(text, size, back, sizeof back), 58u);
    EXPECT_TRUE(std::equal(data.begin(), data.end(), back));
}

TEST(Base64, decoding) {
    const struct {
        const char *text, *data;
    } cases[] = {{"YWJj", "abc"}, {"YW\nJj", "abc"}, {"YWI=YWJj", "ab"}, {"YQ==", "a"}, {"YWJjYW", "abc"}, {"", ""}};
    for (const auto& c : cases) {
        uint8_t data[32];
        const uint32_t size = dizBase64Decode(c.text, uint32_t(strlen(c.text)), data, sizeof data);
        EXPECT_EQ(std::string(data, data + size), c.data) << c.text;
    }
    EXPECT_EQ(dizBase64Decode("12345", 5, nullptr, 0), 6u);
    uint8_t small[5];
    EXPECT_EQ(dizBase64Decode("12345", 5, small, sizeof small), 0u);
}
