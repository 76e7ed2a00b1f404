// Tells whether two captures of one form of a document came out the same, though their graphics states differed.
#pragma once

#include "dom/nodes/domnode.h"

namespace DrunVexa {

// The engine works in device space, so the same place differs by its rounding from capture to capture.
bool isNear(const DIZ::Matrix& a, const DIZ::Matrix& b);

// Both come from the same content, so only what that can inherit is looked at. Neither may have inherited a pattern or
// a soft mask: those stay in place while the form moves.
bool compareChildren(const DIZ::IDOMNode& first, const DIZ::IDOMNode& second);

} // namespace DrunVexa
