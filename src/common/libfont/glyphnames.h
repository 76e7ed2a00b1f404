// What the published lists of glyph names say: names to characters and back.
#pragma once

#include "controller/text/edlstring.h"

#include <cstdint>

namespace DIZ {

// Finds the character of a name in the glyph list, or of one like "uni0041" or "u0041". `value` is written whenever the
// name has one. With `checkRange`, only characters that text may contain count. With `tryDigits`, "7" is a name. With
// `stripSuffix`, "A.sc" is an A. With `tryDingbats`, "a1" and its like are the signs of Zapf Dingbats.
bool getUnicodeForGlyphName(const CEDLString& name, uint32_t& value, bool checkRange, bool tryDigits, bool stripSuffix,
                            bool tryDingbats);
// Finds the name of a character. One that the list lacks gets a name like "uniE000", or none with `listOnly`.
bool getGlyphNameForUnicode(uint32_t value, CEDLString& name, bool listOnly);

} // namespace DIZ
