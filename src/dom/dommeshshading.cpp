#include "dom/dommeshshading.h"

#include "dom/domfunction.h"
#include "dom/domregister.h"

#include "drunvexa/pdfobject.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMShadingPatternType4567Brush::Data, Data);

CDOMClasses meshShadingClasses() { return {}; }

} // namespace DIZ
