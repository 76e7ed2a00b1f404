#include "dom/dombrush.h"

#include "dom/domcolor.h"
#include "dom/domregister.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMSolidColorBrush::Data, Data);

CDOMClasses brushClasses() { return {}; }

} // namespace DIZ
