// XPS and the PDF standards have no transfer functions, so what they do to a mark has to be done before it is written.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// On a screen the functions act on red, green and blue. On a press they make each ink heavier or lighter by itself, so
// that black text stays black alone, and spot inks keep their plates.
enum class eTransferTarget { screen, press };

// The transform takes the transfer functions off the marks whose colours can be replaced by their results, and off
// those whose functions change next to nothing. The marks that still have them afterwards must be rendered.
// A colour converter that comes later would take the results through the inks of the groups around a mark once more.
// With the space that it converts to, they are converted here, and the mark gets the property "Rendered".
shared_ptr<ITransform> createTransferFunctionApplier(const shared_ptr<IDrunVexa>& root, eTransferTarget target,
                                                     const shared_ptr<DIZ::IDOMColorSpace>& finalSpace = nullptr);

bool hasTransferFunctions(const DIZ::IDOMNode& node);

} // namespace DrunVexa
