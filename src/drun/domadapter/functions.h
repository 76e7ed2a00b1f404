// Functions of the page model, for the engine.
#pragma once

#include "dom/domtypes.h"
#include "rip/shading/function.h"

namespace DIZ::domadapter {

// Its outputs are the components of `space`: three-component ICC spaces with ranges of their own, such as Lab, get them
// as 0 to 1. Null: as they are.
std::shared_ptr<const rip::function> engineFunction(const shared_ptr<IDOMFunction>& function,
                                                    const IDOMColorSpace* space = nullptr);
// As a dictionary, and as { dictionary execfunction }: the caller's reference. They throw CEngineFailure. Only in jobs
// that write does the dictionary have entries; the engine evaluates the function without them.
rip::ps_value functionDictionary(rip::rip_context* ctx, const shared_ptr<IDOMFunction>& function,
                                 const IDOMColorSpace* space = nullptr);
rip::ps_value functionProcedure(rip::rip_context* ctx, const shared_ptr<IDOMFunction>& function,
                                const IDOMColorSpace* space = nullptr);
// For a shading, which also takes an array with a function for each component.
rip::ps_value shadingFunction(rip::rip_context* ctx, const shared_ptr<IDOMFunction>& function,
                              const IDOMColorSpace* space);

// The ranges that such a space's components are scaled from; false for other spaces.
bool hasOwnRanges(const IDOMColorSpace& space, float (&low)[3], float (&high)[3]);

} // namespace DIZ::domadapter
