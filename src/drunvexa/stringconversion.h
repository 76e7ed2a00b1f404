// These functions convert text between the SDK's string types, and from legacy encodings. Invalid text throws
// errInvalidUnicode.
#pragma once

#include "controller/text/edlstring.h"

namespace DrunVexa {

using DIZ::CEDLString;
using DIZ::CEDLU32String;
using DIZ::CEDLWString;

CEDLString U16StringToU8String(const CEDLWString& text);
CEDLWString U8StringToU16String(const CEDLString& text);
CEDLU32String U8StringToU32String(const CEDLString& text);
CEDLU32String U16StringToU32String(const CEDLWString& text);
CEDLWString U32StringToU16String(const CEDLU32String& text);
CEDLString U32StringToU8String(const CEDLU32String& text);

// An empty text is not valid; half a character at the end is dropped.
CEDLWString ShiftJISStringToU16String(const CEDLString& bytes);
CEDLString ShiftJISStringToU8String(const CEDLString& bytes);

enum eEncoding : int32_t {
    eEncodingMacRoman = 0,
    eEncodingWindows1252 = 1,
    eEncodingMacRomanToo = 2, // Fonts have two codes for this encoding.
    eEncodingPDFText = 3,
    eEncodingShiftJIS = 4,
};
// Bytes that are valid UTF-8 are read as that, whatever the encoding. Bytes that don't fit the encoding are read as a
// PDF text string, so this never throws.
CEDLWString EncodedStringToU16String(const CEDLString& bytes, eEncoding encoding);

} // namespace DrunVexa
