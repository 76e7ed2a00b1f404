/*
 * Expands the record bodies of path geometries and figures and returns a default-made CDOMClasses.
 */
#include "dom/domgeometry.h"

#include "dom/domregister.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMPathGeometry::Data, Data);
DOM_RECORD_BODY(IDOMPathFigure::Data, Data);

CDOMClasses geometryClasses() { return {}; }

} // namespace DIZ
