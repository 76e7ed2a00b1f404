/*
 * Expands the record bodies of gradient stops and of linear and radial gradient brushes, and
 * returns a default-made CDOMClasses.
 */
#include "dom/domgradient.h"

#include "dom/domcolor.h"
#include "dom/domregister.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMGradientStop::Data, Data);
DOM_RECORD_BODY(IDOMLinearGradientBrush::Data, Data);
DOM_RECORD_BODY(IDOMRadialGradientBrush::Data, Data);

CDOMClasses gradientClasses() { return {}; }

} // namespace DIZ
