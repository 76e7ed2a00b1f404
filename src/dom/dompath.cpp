#include "dom/dompath.h"

#include "dom/dombrush.h"
#include "dom/domgeometry.h"
#include "dom/domregister.h"
#include "dom/domtarget.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMPathNode::Data, Data);

CDOMClasses pathClasses() { return {}; }

} // namespace DIZ
