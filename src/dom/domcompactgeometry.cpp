/*
 * Defines compactGeometryClasses, which returns a default-made CDOMClasses.
 */
#include "dom/domcompactgeometry.h"

#include "dom/domregister.h"

namespace DIZ {

CDOMClasses compactGeometryClasses() { return {}; }

} // namespace DIZ
