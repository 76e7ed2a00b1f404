/*
 * Defines fontType3Classes, which returns a default-made CDOMClasses.
 */
#include "dom/domfonttype3.h"

#include "dom/domregister.h"

namespace DIZ {

CDOMClasses fontType3Classes() { return {}; }

} // namespace DIZ
