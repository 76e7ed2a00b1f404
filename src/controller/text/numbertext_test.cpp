/*
 * Tests byte order and the text forms of numbers, colours and class IDs. Expected values are
 * written out or, for short decimals, taken from the standard library's strtod. The locale is
 * process-wide, so the test that changes it sets it to "C" again before it ends.
 */
#include "controller/text/numbertext.h"

#include "controller/values/byteorder.h"
#include "controller/edlerror.h"
#include "controller/edlobject.h"

#include <clocale>
#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>

using namespace DIZ;

TEST(ByteOrder, bothWaysAtAnyAddress) {
    // The first byte is padding, so that the numbers start one byte off the array's beginning.
    const uint8_t bytes[] = {0, 0x12, 0x34, 0x56, 0x78, 0x9a, 0xbc, 0xde, 0xf0};
    EXPECT_EQ(dizReadUInt16(bytes + 1, dizLittleEndian), 0x3412);
    EXPECT_EQ(dizReadUInt32(bytes + 1, dizBigEndian), 0x12345678u);
    EXPECT_EQ(dizReadUInt64(bytes + 1, dizBigEndian), 0x123456789abcdef0u);
    for (DizByteOrder order : {dizBigEndian, dizLittleEndian}) {
        uint8_t copy[9] = {};
        dizWriteUInt64(copy + 1, dizReadUInt64(bytes + 1, order), order);
        EXPECT_EQ(std::memcmp(bytes, copy, 9), 0);
    }
}

TEST(NumberText, filesDontFollowTheLocale) {
    // Installed on few machines; without it the test only loses its sting.
    std::setlocale(LC_ALL, "de_DE.UTF-8");
    // Room for exactly three characters and the terminator, so "2.5" just fits and "abcd" doesn't.
    char text[4];
    char* end;
    EXPECT_EQ(dizSprintf(text, sizeof text, "%.1f", 2.5), 3);
    EXPECT_STREQ(text, "2.5");
    // The leading space sends this through strtod_l, which skips it and stops at the x.
    const char* number = " 1.5e3x";
    EXPECT_EQ(dizStrtod(number, &end), 1500);
    EXPECT_STREQ(end, "x");
    std::setlocale(LC_ALL, "C");

    EXPECT_EQ(dizSnprintf(text, sizeof text, "%s", "abcdef"), 6);
    EXPECT_THROW(dizSprintf(text, sizeof text, "%s", "abcd"), IEDLError);
    EXPECT_EQ(dizSnprintfTruncate(text, sizeof text, "%s", "abcd"), -1);
    EXPECT_STREQ(text, "abc");
}

// The cases lie on both sides of the shortcut in dizStrtod: 15 digits still take it, 16 don't, and
// neither do exponents, hexadecimal numbers or a lone sign.
TEST(NumberText, shortDecimalsAreReadAsTheStandardLibraryDoes) {
    for (const char* text : {"0",
                             "-0",
                             "7",
                             "-12.5",
                             "0.1",
                             "34.567,2",
                             "5.",
                             ".25;",
                             ".",
                             "-",
                             "",
                             "+3",
                             " 4",
                             "-.e1",
                             "1e3",
                             "2E-2x",
                             "0x1F",
                             "123456789012345",
                             "1234567890123456",
                             "0.12345678901234567",
                             "99999999999999999999",
                             "1..2",
                             "inf"}) {
        char *end = nullptr, *expectedEnd = nullptr;
        const double expected = std::strtod(text, &expectedEnd), number = dizStrtod(text, &end);
        // Comparing the bytes tells -0 from 0, which == calls equal.
        EXPECT_EQ(std::memcmp(&number, &expected, sizeof number), 0) << text;
        EXPECT_EQ(end, expectedEnd) << text;
    }
}

TEST(NumberText, hexColors) {
    const struct {
        const char* text;
        bool valid;
        float r, g, b, a;
    } cases[] = {
        {"#FF8000", true, 1, 128 / 255.f, 0, 1},
        {"#80ff8000", true, 1, 128 / 255.f, 0, 128 / 255.f},
        {"#FF8000 more", true, 1, 128 / 255.f, 0, 1},
        {"#80FF80009", true, 1, 128 / 255.f, 0, 128 / 255.f},
        {"#FF800", false, 9, 9, 9, 9},
        {"#FF80000", false, 9, 9, 9, 9},
        {"sc#1,1,1", false, 9, 9, 9, 9},
        {"", false, 9, 9, 9, 9},
    };
    for (const auto& c : cases) {
        // No component can be 9, so a 9 left in place shows that a failed call wrote nothing.
        float r = 9, g = 9, b = 9, a = 9;
        EXPECT_EQ(dizParseHexColor(c.text, r, g, b, a), c.valid) << c.text;
        EXPECT_TRUE(r == c.r && g == c.g && b == c.b && a == c.a) << c.text;
    }
}

TEST(ClassID, textBothWays) {
    const char text[] = "00010203-0405-0607-0809-0a0b0c0d0e0f";
    const CClassID id(text);
    // The first byte of the text has the lowest address, so a little-endian machine reads 00 01 02
    // 03 as 0x03020100.
    EXPECT_EQ(id.words[0], 0x03020100u);
    EXPECT_EQ(id.toString(), text);
}
