// These describe the page model's functions as PostScript function dictionaries, from which a device can write them.
#pragma once

#include "drun/domadapter/enginevalues.h"
#include "rip/functions/function.h"

namespace DIZ {
class IDOMFunction;
}

namespace DIZ::domadapter {

// Puts the function's own entries. It must not be a grouping of functions, which has no dictionary.
void describeFunction(CDictBuilder& entries, IDOMFunction& function);
// Puts the entries of a sampled function that comes close to the given one.
void describeBySamples(CDictBuilder& entries, const rip::function& function);

} // namespace DIZ::domadapter
