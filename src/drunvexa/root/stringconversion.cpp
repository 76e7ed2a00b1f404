/*
 * Converts whole strings between Unicode forms and from legacy bytes. The UTF functions share one
 * wrapper that turns a converter's false into errInvalidUnicode. The legacy decoders look bytes up
 * in tables and throw the same error, which EncodedStringToU16String takes as its signal to fall
 * back to PDF text repair.
 */
#include "drunvexa/stringconversion.h"

#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "controller/text/textencoding.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

#include "drunvexa/root/codepages.inc"

// Marks a gap in the tables, and a unit that no branch has set.
constexpr char16_t notAllowed = 0xfffd;

template<class To, class From> To converted(bool (*convert)(const From&, To&), const From& text) {
    To result;
    if (!convert(text, result))
        throwError(errInvalidUnicode);
    return result;
}

CEDLWString fromTable(const CEDLString& bytes, const char16_t* upperHalf) {
    CEDLWString text;
    text.reserve(bytes.size());
    // The unsigned type keeps bytes from 0x80 up from becoming negative indices: 0x80 reads entry
    // 0.
    for (const unsigned char byte : bytes) {
        const char16_t unit = byte < 0x80 ? byte : upperHalf[byte - 0x80];
        if (unit == notAllowed)
            throwError(errInvalidUnicode);
        text += unit;
    }
    return text;
}

} // namespace

CEDLString U16StringToU8String(const CEDLWString& text) { return converted<CEDLString>(dizWideToUtf8, text); }
CEDLWString U8StringToU16String(const CEDLString& text) { return converted<CEDLWString>(dizUtf8ToWide, text); }
CEDLU32String U8StringToU32String(const CEDLString& text) { return converted<CEDLU32String>(dizUtf8ToUtf32, text); }
CEDLU32String U16StringToU32String(const CEDLWString& text) { return converted<CEDLU32String>(dizWideToUtf32, text); }
CEDLWString U32StringToU16String(const CEDLU32String& text) { return converted<CEDLWString>(dizUtf32ToWide, text); }
CEDLString U32StringToU8String(const CEDLU32String& text) { return converted<CEDLString>(dizUtf32ToUtf8, text); }

CEDLWString ShiftJISStringToU16String(const CEDLString& bytes) {
    if (bytes.empty())
        throwError(errInvalidUnicode);
    CEDLWString text;
    for (size_t i = 0; i < bytes.size(); ++i) {
        const unsigned lead = uint8_t(bytes[i]);
        char16_t unit = notAllowed;
        if ((lead >= 0x81 && lead <= 0x9f) || (lead >= 0xe0 && lead <= 0xfc)) {
            // What was decoded so far is still returned, so a lone lead byte gives an empty
            // string, not an error.
            if (++i == bytes.size()) {
                dizDebugMessage("DrunVexa::ShiftJISStringToU16String",
                                "Ignoring first byte of double-byte character at end of Shift-JIS string.");
                break;
            }
            const unsigned trail = uint8_t(bytes[i]);
            // Leads skip 0xa0 to 0xdf and trails skip 0x7f, and the offsets close both gaps: lead
            // 0x9f gives row 30 and 0xe0 row 31, trail 0x7e column 62 and 0x80 column 63. The pair
            // 82 A0 is at row 1, column 95.
            if (trail >= 0x40 && trail <= 0xfc && trail != 0x7f)
                unit = shiftJIS[lead - (lead < 0xa0 ? 0x81 : 0xc1)][trail - (trail < 0x7f ? 0x40 : 0x41)];
        } else if (lead < 0x80) {
            unit = char16_t(lead);
        } else if (lead >= 0xa1 && lead <= 0xdf) {
            // Half-width katakana are single bytes in Unicode's order: 0xb1 becomes U+FF71.
            unit = char16_t(0xff61 + lead - 0xa1);
        }
        if (unit == notAllowed)
            throwError(errInvalidUnicode);
        text += unit;
    }
    return text;
}

CEDLString ShiftJISStringToU8String(const CEDLString& bytes) {
    return U16StringToU8String(ShiftJISStringToU16String(bytes));
}

CEDLWString EncodedStringToU16String(const CEDLString& bytes, eEncoding encoding) {
    CEDLWString text;
    if (dizUtf8ToWide(bytes, text))
        return text;
    try {
        switch (encoding) {
        case eEncodingMacRoman:
        case eEncodingMacRomanToo:
            return fromTable(bytes, macRoman);
        case eEncodingWindows1252:
            return fromTable(bytes, windows1252);
        case eEncodingShiftJIS:
            return ShiftJISStringToU16String(bytes);
        case eEncodingPDFText:
            break;
        // An unknown encoding gives empty text at once, without the repair below.
        default:
            return {};
        }
    } catch (const IEDLError& error) {
        // Only text that doesn't fit its encoding goes on to the repair; other errors are passed
        // on.
        if (error.getErrorCode() != errInvalidUnicode)
            throw;
    }
    return repairPDFTextString(bytes, true);
}

} // namespace DrunVexa
