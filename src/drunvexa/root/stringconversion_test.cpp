/*
 * Checks the conversions on short literals, including the fallbacks and the errors.
 */
#include "drunvexa/stringconversion.h"

#include "controller/edlerror.h"

#include <gtest/gtest.h>

using namespace DrunVexa;

TEST(StringConversion, oldEncodings) {
    // Each byte string except C3 A9 is invalid UTF-8, so it gets past the first attempt and
    // reaches the switch on the encoding.
    struct {
        const char* bytes;
        eEncoding encoding;
        std::u16string text;
    } cases[] = {
        {"\x82\xa0\xb1\\", eEncodingShiftJIS, u"\u3042\uff71\\"},
        {"A\x82", eEncodingShiftJIS, u"A"}, // half a character
        {"\x81\x5f\xfc\x4b", eEncodingShiftJIS, u"\uff3c\u9ed1"},
        {"\x80"
         "A",
         eEncodingWindows1252, u"\u20acA"},
        {"\x81", eEncodingWindows1252, u"\u2020"}, // isn't in the encoding: a PDF text string
        {"\xbd\xdb", eEncodingMacRoman, u"\u2126\u00a4"},
        {"\xc3\xa9", eEncodingMacRoman, u"\u00e9"}, // valid UTF-8
        {"\xff", eEncoding(7), u""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(EncodedStringToU16String(c.bytes, c.encoding), c.text) << c.bytes;
    EXPECT_EQ(ShiftJISStringToU8String("\x82\xa0"), "\xe3\x81\x82");
    // The emoji is a surrogate pair in UTF-16, and must become one code point, then four bytes.
    EXPECT_EQ(U32StringToU8String(U16StringToU32String(u"a\U0001F600")), "a\xf0\x9f\x98\x80");
    EXPECT_THROW(ShiftJISStringToU16String(""), DIZ::CEDLError);
    // Both bytes are in range, so the throw comes from a gap in the table, at row 4, column 0.
    EXPECT_THROW(ShiftJISStringToU16String("\x85\x40"), DIZ::CEDLError);
    EXPECT_THROW(U8StringToU16String("\xc3"), DIZ::CEDLError);
}
