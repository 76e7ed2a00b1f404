#include "dom/domoutline.h"

#include "dom/domcolor.h"
#include "dom/domregister.h"
#include "dom/domtarget.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMOutlineEntry::Data, Data);

CDOMClasses outlineClasses() { return {}; }

} // namespace DIZ
