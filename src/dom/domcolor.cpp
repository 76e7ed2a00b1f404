/*
 * Defines colorClasses, which returns a default-made CDOMClasses.
 */
#include "dom/domcolor.h"

#include "dom/domregister.h"

namespace DIZ {

CDOMClasses colorClasses() { return {}; }

} // namespace DIZ
