/*
 * Expands the record bodies of plain and transparency groups and returns a default-made
 * CDOMClasses.
 */
#include "dom/domgroup.h"

#include "dom/dombrush.h"
#include "dom/domcolorspace.h"
#include "dom/domgeometry.h"
#include "dom/domregister.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMGroup::Data, Data);
DOM_RECORD_BODY(IDOMTransparencyGroup::Data, Data);

CDOMClasses groupClasses() { return {}; }

} // namespace DIZ
