/*
 * Tests the conversions by tables of input and expected output. Valid text goes through UTF-8,
 * UTF-16 and UTF-32 and must come back the same. Ill-formed text must fail and leave an empty
 * result, except in the repairing function, which must save what is readable. The last test calls
 * the block conversion and the measuring directly.
 */
#include "controller/text/textencoding.h"

#include "controller/text/unicode.h"

#include <cstring>
#include <gtest/gtest.h>

using namespace DIZ;
using namespace std::string_literals;

TEST(TextEncoding, utf8) {
    // Literals with a zero inside carry the s suffix, since a plain literal would end at the zero.
    const struct {
        std::string utf8;
        bool valid;
        std::u16string wide;
    } cases[] = {
        {"", true, u""},
        {"a\xE2\x82\xAC\xF0\x9F\x98\x80", true, u"a\u20AC\xD83D\xDE00"},
        {"a\0b"s, true, u"a\0b"s},
        {"\xEF\xBF\xBF\xED\x9F\xBF", true, u"\xFFFF\xD7FF"},
        {"\xC0\x80", false, u""},         // overlong
        {"\xE0\x9F\xBF", false, u""},     // overlong
        {"\xED\xA0\x80", false, u""},     // a surrogate
        {"\xF4\x90\x80\x80", false, u""}, // above U+10FFFF
        {"a\x80", false, u""},
        {"\xE2\x82", false, u""},
        {"\xE2\x82\x41", false, u""},
    };
    for (const auto& c : cases) {
        // Old content shows that a failed call empties its output.
        CEDLWString wide = u"old";
        CEDLU32String points = U"old";
        EXPECT_EQ(dizUtf8ToWide(c.utf8, wide), c.valid) << c.utf8;
        EXPECT_EQ(wide, c.wide);
        EXPECT_EQ(dizUtf8ToUtf32(c.utf8, points), c.valid);
        if (c.valid) {
            CEDLString back;
            EXPECT_TRUE(dizWideToUtf8(wide, back));
            EXPECT_EQ(back, c.utf8);
            EXPECT_TRUE(dizUtf32ToUtf8(points, back));
            EXPECT_EQ(back, c.utf8);
            CEDLU32String fromWide;
            EXPECT_TRUE(dizWideToUtf32(wide, fromWide));
            EXPECT_EQ(fromWide, points);
            EXPECT_TRUE(dizUtf32ToWide(points, wide));
            EXPECT_EQ(wide, c.wide);
        }
    }
    CEDLWString wide;
    EXPECT_FALSE(dizWideFromUtf8CString(nullptr, wide));
    // The check ends at the first zero, so the bad byte behind it isn't seen.
    EXPECT_TRUE(dizIsValidUtf8("a\0\xFF"s));
    EXPECT_FALSE(dizIsValidUtf8("a\xFF"));
    EXPECT_FALSE(dizIsValidUtf8("\xE2"));
}

TEST(TextEncoding, unpairedSurrogatesFail) {
    // A lone first half, a lone second half, a first half before an ordinary character, and two
    // halves in the wrong order.
    for (const CEDLWString& text : {u"\xD800"s, u"\xDC00"s, u"\xD800x"s, u"x\xDC00\xD800"s}) {
        CEDLString utf8 = "old";
        EXPECT_FALSE(dizWideToUtf8(text, utf8));
        EXPECT_EQ(utf8, "");
        // Surrogates aren't in PDFDocEncoding and aren't valid UTF-16 when alone, so both attempts
        // fail.
        EXPECT_FALSE(encodePDFTextString(text, utf8));
    }
    CEDLString utf8;
    EXPECT_FALSE(dizUtf32ToUtf8(CEDLU32String(1, char32_t(0xDC00)), utf8));
}

TEST(TextEncoding, pdfTextStrings) {
    // Byte 0xAD is undefined in PDFDocEncoding, so the soft hyphen pushes the whole string to
    // UTF-16, even the a.
    const struct {
        std::u16string text;
        std::string bytes;
    } bothWays[] = {
        {u"Caf\u00E9\n", "Caf\xE9\n"},
        {u"\u20AC\u2022\u02D8", "\xA0\x80\x18"},
        {u"\u00FE\u00FF", "\xFE\xFF\0\xFE\0\xFF"s}, // would read as a mark
        {u"\u00EF\u00BB\u00BF", "\xFE\xFF\0\xEF\0\xBB\0\xBF"s},
        {u"\u4E2D", "\xFE\xFF\x4E\x2D"},
        {u"a\u00AD", "\xFE\xFF\0a\0\xAD"s},
        {u"", ""},
    };
    for (const auto& c : bothWays) {
        CEDLString bytes;
        CEDLWString text;
        EXPECT_TRUE(encodePDFTextString(c.text, bytes));
        EXPECT_EQ(bytes, c.bytes);
        EXPECT_TRUE(decodePDFTextString(bytes, text, true));
        EXPECT_EQ(text, c.text);
    }

    // The first literal with \x1B is split in two because the e after it would be read as another
    // hexadecimal digit.
    const struct {
        std::string bytes;
        bool allowUtf8, valid;
        std::u16string text;
    } reading[] = {
        {"\xFF\xFE\x41\0"s, false, true, u"A"},
        {"\xFE\xFF\0A\0"s, false, true, u"A"},
        {"\xFE\xFF\0\x1B"
         "en\0\x1B\0A"s,
         false, true, u"A"},
        {"\xFE\xFF\0\x1B\0A"s, false, false, u""},
        {"\xEF\xBB\xBF\x41", true, true, u"A"},
        {"\xEF\xBB\xBF\x41", false, true, u"\u00EF\u00BB\u00BFA"},
        {"\x7F\x9F\xAD", false, true, u"\0\0\0"s},
        {"\xFE\xFF\xD8\0"s, false, false, u""},
    };
    for (const auto& c : reading) {
        CEDLWString text = u"old";
        EXPECT_EQ(decodePDFTextString(c.bytes, text, c.allowUtf8), c.valid) << c.bytes;
        EXPECT_EQ(text, c.text);
    }
}

TEST(TextEncoding, damagedPdfTextKeepsWhatCanBeRead) {
    // In the third case the third escape has no partner, so it alone goes and B stays. In the
    // fourth, E2 82 becomes one U+FFFD and FF another.
    const struct {
        std::string bytes;
        std::u16string text;
    } cases[] = {
        {"\xFE\xFF\0A\xD8\x3D"s, u"A\uFFFD"}, // cut off within an emoji
        {"\xFF\xFE\x00\xDC\x3D\xD8\x00\xDE"s, u"\uFFFD\U0001F600"},
        {"\xFE\xFF\0\x1B\0e\0n\0\x1B\0A\0\x1B\0B"s, u"AB"},
        {"\xEF\xBB\xBF\x61\xE2\x82\x62\xFF", u"a\uFFFDb\uFFFD"},
        {"\xFE\xFF\0A\0\0\xD8\x3D"s, u"A\0\uFFFD"s},
        {"plain", u"plain"},
        {"\xFE\xFF\xFE\xFF\0\0G\0\0r\0\xFC\0\0n\0 \0\x28\0\0001"s, u"Gr\u00FCn (1"}, // encoded twice
        {"\xFE\xFF\xFE\xFF\x04\x14\x04\x30\0\0"s, u"\u0414\u0430\0"s},
    };
    for (const auto& c : cases)
        EXPECT_EQ(repairPDFTextString(c.bytes, true), c.text) << c.bytes;
}

TEST(Unicode, blockConversionTellsWhatIsWrongAndWhere) {
    // The last number is how far next has moved. The overlong sequence is passed over, while the
    // other failures stop in front of what they couldn't convert; with room for two units, the a
    // fits but the emoji's pair doesn't.
    const struct {
        const char* utf8;
        uint32_t room;
        DizUtfResult result;
        int read;
    } cases[] = {
        {"ab", 9, DizUtfResult::ok, 2},
        {"a\xC0\x80", 9, DizUtfResult::invalidSequence, 1},
        {"\xE0\x80\x80", 9, DizUtfResult::overlong, 3},
        {"\xED\xA0\x80", 9, DizUtfResult::invalidCodePoint, 0},
        {"\xF0\x9F\x98", 9, DizUtfResult::truncated, 0},
        {"a\xF0\x9F\x98\x80", 2, DizUtfResult::noRoom, 1},
    };
    for (const auto& c : cases) {
        char16_t units[9];
        DizUtfOutput<char16_t> output{units, c.room};
        const char* next = c.utf8;
        EXPECT_EQ(dizUtf8ToUtf16(next, next + std::strlen(next), output), c.result) << c.utf8;
        EXPECT_EQ(next - c.utf8, c.read) << c.utf8;
    }
    // The literal is split so that the A isn't taken into the hexadecimal escape. One code point
    // and three units are those of U+20AC, which takes three bytes in UTF-8; the A behind the lone
    // half isn't among them.
    const DizUtfMeasure measure = dizMeasureUtf16(u"\xD800"
                                                  u"A\u20AC",
                                                  nullptr);
    EXPECT_EQ(measure.invalid, 1u);
    EXPECT_EQ(measure.codePoints, 1u);
    EXPECT_EQ(measure.otherUnits, 3u);
    EXPECT_EQ(measure.consumed, 4u);
}
