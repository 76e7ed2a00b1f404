// Text in UTF-8, UTF-16 and UTF-32, and in the strings of PDF files. Only repairUtf8 and repairPDFTextString repair
// text: elsewhere one ill-formed sequence makes a conversion return false with an empty result. Null pointers fail;
// zeros inside a text of known length are characters like others.
#pragma once

#include "controller/text/edlstring.h"

#include <cstddef>

namespace DIZ {

bool dizUtf8ToWide(const char* text, size_t bytes, CEDLWString& wide);
inline bool dizUtf8ToWide(const CEDLString& text, CEDLWString& wide) {
    return dizUtf8ToWide(text.data(), text.size(), wide);
}
bool dizWideFromUtf8CString(const char* text, CEDLWString& wide);

bool dizUtf8ToUtf32(const char* text, size_t bytes, CEDLU32String& codePoints);
bool dizUtf8ToUtf32(const char* text, CEDLU32String& codePoints);
inline bool dizUtf8ToUtf32(const CEDLString& text, CEDLU32String& codePoints) {
    return dizUtf8ToUtf32(text.data(), text.size(), codePoints);
}

bool dizWideToUtf8(const char16_t* text, size_t units, CEDLString& utf8);
inline bool dizWideToUtf8(const CEDLWString& text, CEDLString& utf8) {
    return dizWideToUtf8(text.data(), text.size(), utf8);
}
bool dizWideToUtf32(const char16_t* text, size_t units, CEDLU32String& codePoints);
inline bool dizWideToUtf32(const CEDLWString& text, CEDLU32String& codePoints) {
    return dizWideToUtf32(text.data(), text.size(), codePoints);
}

bool dizUtf32ToWide(const CEDLU32String& codePoints, CEDLWString& wide);
bool dizUtf32ToUtf8(const CEDLU32String& codePoints, CEDLString& utf8);

// The bytes are big-endian unless a byte-order mark says otherwise. The mark is dropped.
bool dizUtf16BytesToWide(const void* bytes, size_t count, CEDLWString& wide);

// These return an empty string for ill-formed text.
CEDLString dizWideToUtf8String(const CEDLWString& text);
CEDLWString dizUtf8ToWideString(const CEDLString& text);

// Converts any bytes. U+FFFD stands for what is ill-formed. Messages show file names by it, because those may have been
// written in another encoding.
CEDLWString repairUtf8(std::string_view bytes);

// Tells whether the text is well-formed up to its first zero byte.
bool dizIsValidUtf8(const CEDLString& text);
bool dizIsValidUtf32(const CEDLU32String& text);

// Uses PDFDocEncoding when it has every character, and otherwise UTF-16 with a byte-order mark.
bool encodePDFTextString(const CEDLWString& text, CEDLString& bytes);
// Language tags are dropped. allowUtf8 is for PDF 2.0, which added that encoding.
bool decodePDFTextString(const CEDLString& bytes, CEDLWString& text, bool allowUtf8);
// Decodes any string. U+FFFD stands for what is ill-formed, such as half an emoji where a writer cut off a long text.
CEDLWString repairPDFTextString(const CEDLString& bytes, bool allowUtf8);

} // namespace DIZ
