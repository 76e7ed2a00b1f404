/*
 * Converts text between UTF-8, UTF-16 and UTF-32, and reads and writes the text strings of PDF
 * files. The strict conversions empty their output first; then they either check the input before
 * they write, or clear what they wrote when they meet a bad sequence. The PDF functions build on
 * them: encoding tries one byte per character before UTF-16, and decoding picks the encoding by
 * the mark at the start. Repairing tries the strict decoder first and reads leniently only when
 * that fails.
 */
#include "controller/text/textencoding.h"

#include "controller/text/unicode.h"

#include <algorithm>
#include <cstring>

namespace DIZ {

namespace {

// These are the parts of PDFDocEncoding that differ from Latin-1. A 0 stands for an undefined byte.
constexpr char16_t pdfDocFrom18[8] = {0x02d8, 0x02c7, 0x02c6, 0x02d9, 0x02dd, 0x02db, 0x02da, 0x02dc};
// Index 0 is byte 0x80 and index 32 is byte 0xa0, the euro sign. The 0 at index 31 leaves byte
// 0x9f undefined.
constexpr char16_t pdfDocFrom80[33] = {0x2022, 0x2020, 0x2021, 0x2026, 0x2014, 0x2013, 0x0192, 0x2044, 0x2039,
                                       0x203a, 0x2212, 0x2030, 0x201e, 0x201c, 0x201d, 0x2018, 0x2019, 0x201a,
                                       0x2122, 0xfb01, 0xfb02, 0x0141, 0x0152, 0x0160, 0x0178, 0x017d, 0x0131,
                                       0x0142, 0x0153, 0x0161, 0x017e, 0,      0x20ac};

constexpr char16_t fromPDFDocEncoding(uint8_t byte) {
    if (byte >= 0x18 && byte < 0x20)
        return pdfDocFrom18[byte - 0x18];
    if (byte >= 0x80 && byte <= 0xa0)
        return pdfDocFrom80[byte - 0x80];
    if (byte == '\t' || byte == '\n' || byte == '\r' || (byte >= 0x20 && byte < 0x7f) || (byte > 0xa0 && byte != 0xad))
        return byte;
    return 0;
}

// Returns 0 when the encoding doesn't have the character. U+0000 isn't in it either.
uint8_t toPDFDocEncoding(char16_t c) {
    // A byte may stand for itself only if it decodes to the same character: 0xe9 does, but 0x80
    // decodes to U+2022, so U+0080 goes on to the tables.
    if (c < 0x100 && fromPDFDocEncoding(uint8_t(c)) == c)
        return uint8_t(c);
    const auto* at = std::find(std::begin(pdfDocFrom80), std::end(pdfDocFrom80), c);
    if (at != std::end(pdfDocFrom80) && c)
        return uint8_t(0x80 + (at - pdfDocFrom80));
    at = std::find(std::begin(pdfDocFrom18), std::end(pdfDocFrom18), c);
    return at != std::end(pdfDocFrom18) ? uint8_t(0x18 + (at - pdfDocFrom18)) : 0;
}

// A string shorter than the mark compares unequal, so callers need no length check.
bool startsWith(const CEDLString& bytes, std::string_view mark) { return bytes.compare(0, mark.size(), mark) == 0; }

// Tells whether the text is well-formed up to its first zero.
bool isValidUtf16Text(const CEDLWString& text) { return dizMeasureUtf16(text.c_str(), nullptr).invalid == 0; }

// This character opens and closes a language tag, which is no part of the text.
constexpr char16_t languageEscape = 0x1b;

bool removeLanguageTags(CEDLWString& text) {
    bool inTag = false;
    std::erase_if(text, [&](char16_t c) {
        // The state is read before it is flipped, so the opening and the closing escape are both
        // dropped: escape, e, n, escape, A leaves A.
        const bool drop = inTag || c == languageEscape;
        inTag ^= c == languageEscape;
        return drop;
    });
    // An open tag at the end is a failure, although the text has already been shortened.
    return !inTag;
}

constexpr char16_t replacementCharacter = 0xfffd;

void repairSurrogates(CEDLWString& text) {
    const auto isHalf = [&](size_t i, char16_t first) { return i < text.size() && (text[i] & 0xfc00) == first; };
    for (size_t i = 0; i < text.size(); ++i) {
        // A whole pair is stepped over, or its second half would be taken for a lone one. isHalf
        // is false past the end, so a first half in last place counts as lone.
        if (isHalf(i, 0xd800) && isHalf(i + 1, 0xdc00))
            ++i;
        else if (isHalf(i, 0xd800) || isHalf(i, 0xdc00))
            text[i] = replacementCharacter;
    }
}

} // namespace

CEDLWString repairUtf8(std::string_view bytes) {
    CEDLWString text;
    const auto isContinuation = [](char byte) { return (byte & 0xc0) == 0x80; };
    for (const char *next = bytes.data(), *end = next + bytes.size(); next != end;) {
        const char* const start = next;
        char32_t c = dizNextUtf8(next, end);
        if (c == dizNoCodePoint) {
            c = replacementCharacter;
            // Going on from start + 1 guarantees progress. Continuation bytes go with the bad
            // start, so E2 82 62 becomes one U+FFFD and then b.
            next = std::find_if_not(start + 1, end, isContinuation);
        }
        char16_t units[2];
        DizUtfOutput<char16_t> output{units, 2};
        dizPutUtf16(c, output);
        text.append(units, size_t(output.position - units));
    }
    return text;
}

bool dizUtf8ToWide(const char* text, size_t bytes, CEDLWString& wide) {
    wide.clear();
    if (!text)
        return false;
    // The first pass counts the units and finds errors, so the second can write straight into a
    // string of the right size.
    const DizUtfMeasure measure = dizMeasureUtf8(text, text + bytes);
    if (measure.invalid)
        return false;
    wide.resize(measure.otherUnits);
    char16_t* to = wide.data();
    for (const char *next = text, *end = text + bytes; next != end;) {
        DizUtfOutput<char16_t> output{to, 2};
        dizPutUtf16(dizNextUtf8(next, end), output);
        to = output.position;
    }
    return true;
}

bool dizWideFromUtf8CString(const char* text, CEDLWString& wide) {
    return dizUtf8ToWide(text, text ? std::strlen(text) : 0, wide);
}

bool dizUtf8ToUtf32(const char* text, size_t bytes, CEDLU32String& codePoints) {
    codePoints.clear();
    if (!text)
        return false;
    // A code point takes at least one byte, so this is enough for any text.
    codePoints.reserve(bytes);
    for (const char *next = text, *end = text + bytes; next != end;) {
        const char32_t c = dizNextUtf8(next, end);
        if (c == dizNoCodePoint) {
            codePoints.clear();
            return false;
        }
        codePoints += c;
    }
    return true;
}

bool dizUtf8ToUtf32(const char* text, CEDLU32String& codePoints) {
    return dizUtf8ToUtf32(text, text ? std::strlen(text) : 0, codePoints);
}

bool dizWideToUtf8(const char16_t* text, size_t units, CEDLString& utf8) {
    utf8.clear();
    if (!text)
        return false;
    const DizUtfMeasure measure = dizMeasureUtf16(text, text + units);
    if (measure.invalid)
        return false;
    utf8.resize(measure.otherUnits);
    char* to = utf8.data();
    for (const char16_t *next = text, *end = text + units; next != end;) {
        DizUtfOutput<char> output{to, 4};
        dizPutUtf8(dizNextUtf16(next, end), output);
        to = output.position;
    }
    return true;
}

bool dizWideToUtf32(const char16_t* text, size_t units, CEDLU32String& codePoints) {
    codePoints.clear();
    if (!text)
        return false;
    codePoints.reserve(units);
    for (const char16_t *next = text, *end = text + units; next != end;) {
        const char32_t c = dizNextUtf16(next, end);
        if (c == dizNoCodePoint) {
            codePoints.clear();
            return false;
        }
        codePoints += c;
    }
    return true;
}

bool dizUtf32ToWide(const CEDLU32String& codePoints, CEDLWString& wide) {
    wide.clear();
    // Checked beforehand, so that no surrogate or value above U+10FFFF reaches the writer.
    if (!dizIsValidUtf32(codePoints))
        return false;
    wide.reserve(codePoints.size());
    for (char32_t c : codePoints) {
        char16_t units[2];
        DizUtfOutput<char16_t> output{units, 2};
        dizPutUtf16(c, output);
        wide.append(units, output.position);
    }
    return true;
}

bool dizUtf32ToUtf8(const CEDLU32String& codePoints, CEDLString& utf8) {
    utf8.clear();
    if (!dizIsValidUtf32(codePoints))
        return false;
    utf8.reserve(codePoints.size());
    for (char32_t c : codePoints) {
        char bytes[4];
        DizUtfOutput<char> output{bytes, 4};
        dizPutUtf8(c, output);
        utf8.append(bytes, output.position);
    }
    return true;
}

bool dizUtf16BytesToWide(const void* bytes, size_t count, CEDLWString& wide) {
    wide.clear();
    if (!bytes || count % 2)
        return false;
    const auto* next = static_cast<const uint8_t*>(bytes);
    const uint8_t* end = next + count;
    const bool little = count >= 2 && next[0] == 0xff && next[1] == 0xfe;
    if (little || (count >= 2 && next[0] == 0xfe && next[1] == 0xff))
        next += 2;
    wide.reserve(size_t(end - next) / 2);
    // The count is even and a mark takes two bytes, so next meets end exactly. Little-endian 3D D8
    // gives 0xD83D.
    for (; next != end; next += 2)
        wide += char16_t(little ? next[1] << 8 | next[0] : next[0] << 8 | next[1]);
    if (isValidUtf16Text(wide))
        return true;
    wide.clear();
    return false;
}

CEDLString dizWideToUtf8String(const CEDLWString& text) {
    CEDLString utf8;
    dizWideToUtf8(text, utf8);
    return utf8;
}

CEDLWString dizUtf8ToWideString(const CEDLString& text) {
    CEDLWString wide;
    dizUtf8ToWide(text, wide);
    return wide;
}

bool dizIsValidUtf8(const CEDLString& text) { return dizMeasureUtf8(text.c_str(), nullptr).invalid == 0; }

bool dizIsValidUtf32(const CEDLU32String& text) { return std::all_of(text.begin(), text.end(), dizIsScalarValue); }

bool encodePDFTextString(const CEDLWString& text, CEDLString& bytes) {
    bytes.clear();
    bytes.reserve(text.size());
    for (char16_t c : text) {
        const uint8_t byte = toPDFDocEncoding(c);
        // Stopping early leaves fewer bytes than characters, which is how the test below sees that
        // this encoding won't do.
        if (!byte)
            break;
        bytes += char(byte);
    }
    // Bytes that begin like a mark would be read as one.
    if (bytes.size() == text.size() && !startsWith(bytes, "\xfe\xff") && !startsWith(bytes, "\xef\xbb\xbf"))
        return true;

    bytes.clear();
    if (!isValidUtf16Text(text))
        return false;
    bytes.reserve(2 + 2 * text.size());
    bytes = "\xfe\xff";
    // High byte first, to match the mark: U+4E2D becomes 4E 2D.
    for (char16_t c : text) {
        bytes += char(c >> 8);
        bytes += char(c);
    }
    return true;
}

bool decodePDFTextString(const CEDLString& bytes, CEDLWString& text, bool allowUtf8) {
    text.clear();
    bool decoded;
    if (startsWith(bytes, "\xfe\xff") || startsWith(bytes, "\xff\xfe")) {
        // Drops an odd last byte, for which dizUtf16BytesToWide would fail.
        decoded = dizUtf16BytesToWide(bytes.data(), bytes.size() & ~size_t{1}, text);
    } else if (allowUtf8 && startsWith(bytes, "\xef\xbb\xbf")) {
        decoded = dizWideFromUtf8CString(bytes.c_str() + 3, text);
    } else {
        text.reserve(bytes.size());
        // This can't fail: undefined bytes become U+0000. Byte 0x1b means U+02D9 here, so there
        // are no language tags to remove.
        for (char byte : bytes)
            text += fromPDFDocEncoding(uint8_t(byte));
        return true;
    }
    // The check is repeated because it stops at the first zero: dropping a tag with a zero in it
    // can bring unchecked text in front.
    if (decoded && removeLanguageTags(text) && isValidUtf16Text(text))
        return true;
    text.clear();
    return false;
}

// Forms made with TeX have the defaults of their choice fields encoded twice: a second byte-order mark follows the
// first, and most characters have a third byte, another zero before them.
static CEDLString undoSecondEncoding(const CEDLString& bytes) {
    // Keeps the first mark; the loop starts behind the second.
    CEDLString once(bytes, 0, 2);
    for (size_t i = 4; i + 1 < bytes.size(); i += 2) {
        // Two zeros in a row mean that the extra one is there: 00 00 47 gives 00 47, while 04 14
        // is taken as it is. Two zeros at the very end stay as U+0000.
        if (bytes[i] == 0 && bytes[i + 1] == 0 && i + 2 < bytes.size())
            ++i;
        once.append(bytes, i, 2);
    }
    return once;
}

CEDLWString repairPDFTextString(const CEDLString& given, bool allowUtf8) {
    const CEDLString bytes = startsWith(given, "\xfe\xff\xfe\xff") ? undoSecondEncoding(given) : given;
    CEDLWString text;
    // A failure leaves the text empty, and only strings with a mark can fail, so two cases are
    // left: UTF-8 and UTF-16.
    if (!decodePDFTextString(bytes, text, allowUtf8)) {
        if (startsWith(bytes, "\xef\xbb\xbf")) {
            text = repairUtf8(bytes.c_str() + 3);
        } else {
            // Serves below as an offset of 0 or 1 that picks the high byte of each pair. An odd
            // last byte is left out.
            const bool little = startsWith(bytes, "\xff\xfe");
            for (size_t i = 2; i + 1 < bytes.size(); i += 2)
                text += char16_t(uint8_t(bytes[i + little]) << 8 | uint8_t(bytes[i + !little]));
        }
        // A language tag that is never closed would take the rest of the text with it.
        if (std::ranges::count(text, languageEscape) % 2)
            text.erase(text.rfind(languageEscape), 1);
        // The escapes are now even in number, so just whole tags go.
        removeLanguageTags(text);
    }
    repairSurrogates(text); // those behind a zero, too
    return text;
}

} // namespace DIZ
