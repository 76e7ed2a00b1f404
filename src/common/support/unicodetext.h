// The scripts that a text is written in, and the places where its lines may be broken.
#pragma once

#include "controller/text/edlstring.h"
#include "controller/values/edlvector.h"

namespace DIZ {

// A script's number is its place in the alphabetical list of four-letter codes. Only those that callers test for are
// named here.
enum DizScript : int32_t {
    scriptNone = 0, // The character is common to all scripts.
    scriptHangul = 26,
    scriptHan = 27,
    scriptHiragana = 30,
    scriptKatakanaOrHiragana = 31,
    scriptKatakana = 34,
    scriptLatin = 39,
    scriptSimplifiedHan = 79, // Only simplified Chinese has this Han character.
};

// Gives one script number for each code point. Returns false for text that isn't valid.
bool determineScriptsForCodepoints(const CEDLU32String& text, CEDLVector<int32_t>& scripts);

// Gives the positions before which a new line may begin, in ascending order, including those after the text's own line
// ends. Returns false for text that isn't valid.
bool findLineBreakOpportunities(const CEDLU32String& text, CEDLVector<int32_t>& positions);

} // namespace DIZ
