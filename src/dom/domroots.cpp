#include "dom/domroots.h"

#include "dom/domform.h"
#include "dom/domregister.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMAnnotationAppearance::Data, Data);

CDOMClasses rootClasses() { return {}; }

} // namespace DIZ
