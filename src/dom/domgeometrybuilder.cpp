/*
 * Defines geometryBuilderClasses, which returns a default-made CDOMClasses.
 */
#include "dom/domgeometrybuilder.h"

#include "dom/domregister.h"

namespace DIZ {

CDOMClasses geometryBuilderClasses() { return {}; }

} // namespace DIZ
