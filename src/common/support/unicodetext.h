// What text is written in, and where its lines may be broken.
#pragma once

#include "controller/text/edlstring.h"
#include "controller/values/edlvector.h"

namespace DIZ {

// A script's number is its place in the alphabetical list of the four-letter codes. These are the ones asked for by
// name.
enum DizScript : int32_t {
    scriptNone = 0, // common to all
    scriptHangul = 26,
    scriptHan = 27,
    scriptHiragana = 30,
    scriptKatakanaOrHiragana = 31,
    scriptKatakana = 34,
    scriptLatin = 39,
    scriptSimplifiedHan = 79, // Han characters that only simplified Chinese has
};

// One number for each code point. False for text that isn't valid.
bool determineScriptsForCodepoints(const CEDLU32String& text, CEDLVector<int32_t>& scripts);

// The positions before which a new line may begin, ascending; one at every line end in the text, too. False for text
// that isn't valid.
bool findLineBreakOpportunities(const CEDLU32String& text, CEDLVector<int32_t>& positions);

} // namespace DIZ
