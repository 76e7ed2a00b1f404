// XPS and the PDF standards have no transfer functions, so what they do to a mark has to be done before it is written.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// The transform takes the transfer functions off the marks whose colours can be replaced by their results, and off
// those whose functions change next to nothing. The marks that still have them afterwards must be rendered.
shared_ptr<ITransform> createTransferFunctionApplier(const shared_ptr<IDrunVexa>& root);

bool hasTransferFunctions(const DIZ::IDOMNode& node);

} // namespace DrunVexa
