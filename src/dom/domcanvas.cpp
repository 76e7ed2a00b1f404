#include "dom/domcanvas.h"

#include "dom/dombrush.h"
#include "dom/domgeometry.h"
#include "dom/domregister.h"
#include "dom/domtarget.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMCanvas::Data, Data);

CDOMClasses canvasClasses() { return {}; }

} // namespace DIZ
