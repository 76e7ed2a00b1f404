// Functions of the page model as the dictionaries of PostScript, from which a device can write them.
#pragma once

#include "drun/domadapter/enginevalues.h"
#include "rip/shading/function.h"

namespace DIZ {
class IDOMFunction;
}

namespace DIZ::domadapter {

// The function's own entries. It is no grouping of functions: those have no dictionary.
void describeFunction(CDictBuilder& entries, IDOMFunction& function);
// The entries of a table of samples that comes close to any function.
void describeBySamples(CDictBuilder& entries, const rip::function& function);

} // namespace DIZ::domadapter
