// The texts of a font's 'name' table, in the two encodings that readers look for.
#pragma once

#include "common/libfont/tttables.h"

namespace DrunVexa {

// Appends a Macintosh and a Windows record. Throws errInvalidUnicode for a text that isn't UTF-8.
void addNameRecords(DIZ::Font::TTNameTable& table, uint16_t nameID, const DIZ::CEDLString& text);

// Characters that Mac OS Roman lacks are dropped.
DIZ::CEDLString utf8ToMacRoman(const DIZ::CEDLString& text);
// The result is empty if there is a control code among the bytes.
DIZ::CEDLString macRomanToUtf8(const DIZ::CEDLString& bytes);

} // namespace DrunVexa
