// Rendering for transforms, with the engines that the root keeps warm.
#pragma once

#include "drun/renderjob.h"

#include <functional>

namespace DrunVexa {

class IDrunVexa;

// Lends the function a render job for the time of the call. It waits while all jobs are lent, so the function must not
// ask for another.
void withRenderJob(IDrunVexa& root, const std::function<void(DIZ::CRenderJob&)>& function, bool trueTypeNotDef = true);

} // namespace DrunVexa
