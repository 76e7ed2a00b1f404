// What the published lists of glyph names say: names to characters and back.
#pragma once

#include "controller/text/edlstring.h"

#include <cstdint>

namespace DIZ {

// Beside the list, "uni0041" and "u0041" have a value of their own. value is written whenever the name has one.
// checkRange: only characters that text may contain count.
// tryDigits: "7" is one.
// stripSuffix: "A.sc" is an A.
// tryDingbats: "a1" ... are the signs of Zapf Dingbats.
bool getUnicodeForGlyphName(const CEDLString& name, uint32_t& value, bool checkRange, bool tryDigits, bool stripSuffix,
                            bool tryDingbats);
// listOnly: characters that the list hasn't have no name, else they are "uni0000" ...
bool getGlyphNameForUnicode(uint32_t value, CEDLString& name, bool listOnly);

} // namespace DIZ
