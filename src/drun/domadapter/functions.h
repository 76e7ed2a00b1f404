// These make the page model's functions into the engine's.
#pragma once

#include "dom/domtypes.h"
#include "rip/functions/function.h"

namespace DIZ::domadapter {

// The function's outputs are components of `space`. For a three-component ICC space with ranges of its own, such as
// Lab, they are scaled to 0 to 1. With a null space they stay as they are.
std::shared_ptr<const rip::function> engineFunction(const shared_ptr<IDOMFunction>& function,
                                                    const IDOMColorSpace* space = nullptr);
// These return the function as a dictionary, and as the procedure { dictionary execfunction }. The caller owns the
// reference. They throw CEngineFailure. The dictionary has entries only in jobs that write; the engine evaluates the
// function without them.
rip::ps_value functionDictionary(rip::rip_context* ctx, const shared_ptr<IDOMFunction>& function,
                                 const IDOMColorSpace* space = nullptr);
rip::ps_value functionProcedure(rip::rip_context* ctx, const shared_ptr<IDOMFunction>& function,
                                const IDOMColorSpace* space = nullptr);
// Returns a shading's Function entry, which may also be an array with a function for each component.
rip::ps_value shadingFunction(rip::rip_context* ctx, const shared_ptr<IDOMFunction>& function,
                              const IDOMColorSpace* space);

// Gets the ranges that such a space's components are scaled from. It returns false for other spaces.
bool hasOwnRanges(const IDOMColorSpace& space, float (&low)[3], float (&high)[3]);

} // namespace DIZ::domadapter
