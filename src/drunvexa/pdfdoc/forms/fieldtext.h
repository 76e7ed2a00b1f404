// The text of form fields: what their default appearance says, and how a value is broken into lines.
#pragma once

#include "drunvexa/form.h"

#include <functional>

namespace DrunVexa {

// The components that the first g, rg or k sets; none when there is no such operator or it lacks operands.
std::vector<double> parseDefaultAppearanceColor(std::string_view appearance);

struct CFieldLine {
    DIZ::CEDLU32String text;
    float width = 0;         // in ems
    float trailingSpace = 0; // the part of the width that white space at its end takes
};
using GlyphAdvances = std::function<float(char32_t)>; // in ems

// All in one line, without the line ends.
CFieldLine layOutSingleLine(const DIZ::CEDLU32String& text, const GlyphAdvances& getAdvance);
// Breaks at line ends and between words; within a word that no line holds. A line takes one character at least.
std::vector<CFieldLine> layOutLines(const DIZ::CEDLU32String& text, const GlyphAdvances& getAdvance, float lineWidth);

} // namespace DrunVexa
